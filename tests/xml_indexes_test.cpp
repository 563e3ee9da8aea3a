// Descriptions of XML indexes: templates by their names, those of columns, and what documents say.
// Rows by what XPath finds in their documents.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

// Builds descriptions of indexes, tags, columns and documents, hands them to the driver and
// compares what comes back as short texts. Each driver object has a free function of its own,
// which Owned carries along as its deleter; index_of, document_of and column return such owners.
// Tag lists go through told, which turns them into one line and frees them. The tests follow an
// index from template to column and on through renaming, deletion, generated tags, conflicts and
// queries by path.
template <class Info>
using Owned = std::unique_ptr<Info, void (*)(Info*)>;

// The two rows of numbers overlap: 2 is a definition as the type of an index, but a number as the
// type of a tag.
constexpr int32_t kTemplate = 1, kDefinition = 2, kTexts = 4;        // of indexes
constexpr int32_t kText = 1, kNumber = 2, kWholeText = 3, kDay = 4;  // of tags

// Without a name none is set, which one test needs to have a nameless template refused. Failures
// are only noted, since ASSERT cannot leave a function that returns a value.
Owned<GX_XMLINDEXINFO> index_of(int32_t type, const char* name = "") {
  GX_XMLINDEXINFO* made = nullptr;
  EXPECT_EQ(GX_xmlindexinfo_create(&made), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlindexinfo_set_type(made, type), GXE_SUCCESS);
  if (*name) EXPECT_EQ(GX_xmlindexinfo_set_name(made, name), GXE_SUCCESS);
  return {made, GX_xmlindexinfo_free};
}
// The tag is freed once it is added, and tests read it back from the index later, so the index
// cannot depend on the caller's tag.
void add(GX_XMLINDEXINFO* index, const char* name, int32_t type, const char* description = "",
         int32_t alias = 0, bool is_excluded = false) {
  GX_XMLTAGINFO* tag = nullptr;
  ASSERT_EQ(GX_xmltaginfo_create(&tag), GXE_SUCCESS);
  EXPECT_EQ(GX_xmltaginfo_set_name(tag, name), GXE_SUCCESS);
  EXPECT_EQ(GX_xmltaginfo_set_data_type(tag, type), GXE_SUCCESS);
  EXPECT_EQ(GX_xmltaginfo_set_description(tag, description), GXE_SUCCESS);
  EXPECT_EQ(GX_xmltaginfo_set_alias(tag, alias), GXE_SUCCESS);
  EXPECT_EQ(GX_xmltaginfo_set_exclusion(tag, is_excluded), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlindexinfo_add_tag(index, tag), GXE_SUCCESS);
  GX_xmltaginfo_free(tag);
}
// The length goes along, so no terminator is needed. Callers use the result within the same full
// expression, where a temporary text outlives the document made from it.
Owned<GX_XMLDOC> document_of(const std::string& text) {
  GX_XMLDOC* made = nullptr;
  EXPECT_EQ(GX_xmldoc_create(&made), GXE_SUCCESS);
  EXPECT_EQ(GX_xmldoc_set_text(made, static_cast<int32_t>(text.size()), text.data()), GXE_SUCCESS);
  return {made, GX_xmldoc_free};
}

// "title 1, year 2 'printed' #7 out"
std::string told(int32_t count, GX_XMLTAGINFO** tags) {
  std::string all;
  for (int32_t i = 0; i < count; ++i) {
    char name[1024], description[65];
    int32_t type = 0, alias = 0;
    EXPECT_EQ(GX_xmltaginfo_get_name(tags[i], name), GXE_SUCCESS);
    EXPECT_EQ(GX_xmltaginfo_get_description(tags[i], description), GXE_SUCCESS);
    EXPECT_EQ(GX_xmltaginfo_get_data_type(tags[i], &type), GXE_SUCCESS);
    EXPECT_EQ(GX_xmltaginfo_get_alias(tags[i], &alias), GXE_SUCCESS);
    all += (i ? ", " : "") + std::string(name) + " " + std::to_string(type);
    if (*description) all += " '" + std::string(description) + "'";
    if (alias) all += " #" + std::to_string(alias);
    if (GX_xmltaginfo_is_excluded(tags[i])) all += " out";
  }
  // The array ends here, so callers of told must not touch it afterwards.
  GX_xmltaginfo_free_array(count, tags);
  return all;
}
std::string tags(const GX_XMLINDEXINFO* index) {
  GX_XMLTAGINFO** list = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_xmlindexinfo_get_tags(index, &count, &list), GXE_SUCCESS);
  return told(count, list);
}

class XmlIndexes : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    // There is no column about yet: GX_xmlcolumn_create adds it to the table.
    ASSERT_EQ(run("CREATE TABLE maps (id INTEGER PRIMARY KEY, title varchar(9))"), GXE_SUCCESS);
  }
  // Describes a column of maps and does not create it. A null index stands for a column without
  // one.
  Owned<GX_XMLCOLUMNINFO> column(const GX_XMLINDEXINFO* index, const char* name = "about") const {
    GX_XMLCOLUMNINFO* made = nullptr;
    EXPECT_EQ(GX_xmlcolumninfo_create(&made), GXE_SUCCESS);
    EXPECT_EQ(GX_xmlcolumninfo_set_xml_column(made, "maps", name), GXE_SUCCESS);
    EXPECT_EQ(GX_xmlcolumninfo_set_index(made, index), GXE_SUCCESS);
    return {made, GX_xmlcolumninfo_free};
  }
  // The tags that a column is described with, or why there are none.
  std::string tags_in(const char* table, const char* name) {
    // Starts as a description without an index and is filled by the driver. The result is the
    // status as a number, "no index", or the tags, so one comparison covers all three outcomes.
    const auto found = column(nullptr);
    if (int32_t status = GX_xmlcolumn_get_info(handle_, table, name, found.get()))
      return std::to_string(status);
    if (!GX_xmlcolumninfo_has_index(found.get())) return "no index";
    const auto index = index_of(kTexts);
    EXPECT_EQ(GX_xmlcolumninfo_get_index(found.get(), index.get()), GXE_SUCCESS);
    return tags(index.get());
  }
  std::vector<std::string> templates() {
    GX_XMLINDEXINFO** list = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_xmlindex_get_info_list(handle_, &list, &count), GXE_SUCCESS);
    std::vector<std::string> names;
    for (int32_t i = 0; i < count; ++i) {
      char name[162];
      EXPECT_EQ(GX_xmlindexinfo_get_name(list[i], name), GXE_SUCCESS);
      names.push_back(std::string(name) + ": " + tags(list[i]));
    }
    GX_xmlindex_free_info_list(count, list);
    return names;
  }
};

TEST_F(XmlIndexes, TemplatesAreKeptByTheirNames) {
  EXPECT_EQ(templates(), std::vector<std::string>());
  const auto books = index_of(kTemplate, "books"), found = index_of(kTexts, "other");
  EXPECT_EQ(GX_xmlindex_get_info(handle_, "books", found.get()), GXE_XML_INDEX_NOT_FOUND);
  EXPECT_EQ(GX_xmlindex_alter_template(handle_, books.get()), GXE_XML_INDEX_NOT_FOUND);
  ASSERT_EQ(GX_xmlindexinfo_set_description(books.get(), "What is printed"), GXE_SUCCESS);
  // The description has a real tab and a real line break, and then a backslash followed by an n.
  // All must come back as they were, with the last two still told apart.
  add(books.get(), "title", kText, "a tab\t, a line\n and \\n", -7);
  add(books.get(), "price", kNumber, "", 0, true);
  const std::string known = "title 1 'a tab\t, a line\n and \\n' #-7, price 2 out";
  ASSERT_EQ(GX_xmlindex_create_template(handle_, books.get()), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlindex_create_template(handle_, books.get()), GXE_XML_INDEX_EXISTS);
  EXPECT_EQ(GX_xmlindex_create_template(handle_, index_of(kTemplate).get()), GXE_INVALID_PARAMETER);

  // found was made as "other" and of type kTexts, so the checks below show that the driver
  // replaces what was in it.
  ASSERT_EQ(GX_xmlindex_get_info(handle_, "books", found.get()), GXE_SUCCESS);
  char description[65], name[162];
  int32_t type = 0;
  EXPECT_EQ(GX_xmlindexinfo_get_description(found.get(), description), GXE_SUCCESS);
  EXPECT_STREQ(description, "What is printed");
  EXPECT_EQ(GX_xmlindexinfo_get_type(found.get(), &type), GXE_SUCCESS);
  EXPECT_EQ(type, kTemplate);
  EXPECT_EQ(tags(found.get()), known);
  // It is found by the name that it tells, too.
  EXPECT_EQ(GX_xmlindexinfo_get_name(found.get(), name), GXE_SUCCESS);
  // The name told may differ from "books", as templates can also be named with their owner in
  // front. So the test goes on with what it was told.
  EXPECT_EQ(GX_xmlindex_get_info(handle_, name, found.get()), GXE_SUCCESS);
  EXPECT_EQ(templates(), std::vector{name + (": " + known)});

  ASSERT_EQ(GX_xmlindexinfo_delete_tags(books.get()), GXE_SUCCESS);
  // Altering replaces the whole list of tags, so an empty one leaves the template without any.
  ASSERT_EQ(GX_xmlindex_alter_template(handle_, books.get()), GXE_SUCCESS);
  EXPECT_EQ(templates(), std::vector{name + std::string(": ")});
  EXPECT_EQ(GX_xmlindex_alter_template(handle_, index_of(kDefinition, "books").get()),
            GXE_XML_INDEX_FIELD_FIXED);
  EXPECT_EQ(GX_xmlindex_delete_template(handle_, name), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlindex_delete_template(handle_, name), GXE_XML_INDEX_NOT_FOUND);
}

// Nobody changes what a column refers to, until it is gone or has another index.
TEST_F(XmlIndexes, TemplatesStayWhileColumnsReferToThem) {
  const auto books = index_of(kTemplate, "books"), mine = index_of(kDefinition, "mine");
  // books is not stored yet. The refusal must also leave no column behind, which the next line
  // checks.
  EXPECT_EQ(GX_xmlcolumn_create(handle_, column(books.get()).get()), GXE_XML_INDEX_NOT_FOUND);
  EXPECT_EQ(tags_in("maps", "about"), std::to_string(GXE_XML_COLUMN_NOT_FOUND));
  add(books.get(), "title", kText);
  ASSERT_EQ(GX_xmlindex_create_template(handle_, books.get()), GXE_SUCCESS);
  // The name tells all.
  ASSERT_EQ(GX_xmlcolumn_create(handle_, column(index_of(kTemplate, "books").get()).get()),
            GXE_SUCCESS);
  // The index handed over had a name but no tags, so this one comes from the stored template.
  EXPECT_EQ(tags_in("maps", "about"), "title 1");
  // Tries to alter the template to what it already is. If that is refused, deleting must be
  // refused with the same status. If it succeeds, deleting is not tried, so the template is still
  // there for the next steps.
  const auto is_held = [&] {
    const int32_t status = GX_xmlindex_alter_template(handle_, books.get());
    EXPECT_EQ(status ? GX_xmlindex_delete_template(handle_, "books") : status, status);
    return status == GXE_XML_TEMPLATE_IN_USE;
  };
  EXPECT_TRUE(is_held());

  add(mine.get(), "year", kNumber);
  ASSERT_EQ(GX_xmlcolumn_alter(handle_, column(mine.get()).get()), GXE_SUCCESS);
  EXPECT_EQ(tags_in("maps", "about"), "year 2");
  EXPECT_FALSE(is_held());
  ASSERT_EQ(GX_xmlcolumn_alter(handle_, column(books.get()).get()), GXE_SUCCESS);
  EXPECT_TRUE(is_held());
  ASSERT_EQ(GX_xmlcolumn_delete(handle_, "maps", "about"), GXE_SUCCESS);
  EXPECT_FALSE(is_held());

  ASSERT_EQ(GX_xmlcolumn_create(handle_, column(books.get()).get()), GXE_SUCCESS);
  EXPECT_TRUE(is_held());
  // Deleting the table has to release the template just as deleting the column did.
  ASSERT_EQ(GX_table_delete(handle_, "maps"), GXE_SUCCESS);
  EXPECT_FALSE(is_held());
}

TEST_F(XmlIndexes, FollowTheirColumns) {
  const auto mine = index_of(kDefinition);
  add(mine.get(), "year", kNumber);
  ASSERT_EQ(GX_xmlcolumn_create(handle_, column(mine.get()).get()), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename(handle_, "maps", "sheets"), GXE_SUCCESS);
  EXPECT_EQ(tags_in("sheets", "about"), "year 2");
  ASSERT_EQ(run("ALTER TABLE sheets RENAME COLUMN about TO words"), GXE_SUCCESS);
  EXPECT_EQ(tags_in("sheets", "words"), "year 2");
  // A new column with an old name is another one.
  ASSERT_EQ(run("ALTER TABLE sheets DROP COLUMN words"), GXE_SUCCESS);
  const char* type = kob::test::TestStore::is_sqlite() ? "xmltext" : "xml";
  ASSERT_EQ(run((std::string("ALTER TABLE sheets ADD COLUMN words ") + type).c_str()), GXE_SUCCESS);
  EXPECT_EQ(tags_in("sheets", "words"), "no index");
}

TEST_F(XmlIndexes, DocumentsTellTheirTags) {
  // Tags are listed once, in the order they first appear, with a type that suits all their texts:
  // 1 and "one" make b a text, and so does a date beside a moment for seen. 2024-02-30 is no day
  // and stays a text, while 2024-02-29 is one. Literals are split after \xdf because the e that
  // follows would count as another hexadecimal digit.
  struct {
    const char *document, *tags;
  } const cases[] = {
      {"<a/>", "a 1"},
      {"<?xml version='1.0'?>\n<!-- <x> --><!DOCTYPE maps [<!ELEMENT maps ANY> <!-- don't -->]>\n"
       "<maps><g:map id=\"a > b\"><year> 1901 </year><seen>1901-02-03</seen><seen/></g:map>\n"
       "<map><year>1902.5</year><seen>1901-02-03T04:05:06</seen><b><![CDATA[<x>]]></b></map></"
       "maps>",
       "maps 1, g:map 1, year 2, seen 1, map 1, b 1"},
      {"<a><b>1</b><b>one</b><c>2024-02-30</c><d>2024-02-29</d><e>2024-02-29T01:02:03Z</e>"
       "<f>nan</f></a>",
       "a 1, b 1, c 1, d 4, e 5, f 1"},
      {"<?xml version='1.0' encoding='ISO-8859-1'?><stra\xdf"
       "e>5</stra\xdf"
       "e>",
       "straße 2"},
      {"<a>", "-340"},
      {"<a></b>", "-340"},
      {"<a><b></a></b>", "-340"},
      {"<a/><b/>", "-340"},
      {"text", "-340"},
      {"<a/>text", "-340"},
      {"<a b=c/>", "-340"},
      {"<a b='<'/>", "-340"},
      {"<a b='c'd='e'/>", "-340"},
      {"<a <b/>", "-340"},
      {"<!-- <a/>", "-340"},
      {"< a/>", "-340"},
      {"<!DOCTYPE a [", "-340"},
  };
  for (const auto& c : cases) {
    const auto index = index_of(kDefinition, "mine");
    // Generating replaces the tags, so "former" must not show up in any result.
    add(index.get(), "former", kText);
    const int32_t status =
        GX_xmlindexinfo_generate_from_doc(handle_, index.get(), document_of(c.document).get());
    EXPECT_EQ(status ? std::to_string(status) : tags(index.get()), c.tags) << c.document;
  }
  // All are texts where the index has nothing else.
  const auto texts = index_of(kTexts);
  ASSERT_EQ(GX_xmlindexinfo_generate_from_doc(handle_, texts.get(), document_of("<a>1</a>").get()),
            GXE_SUCCESS);
  EXPECT_EQ(tags(texts.get()), "a 1");
}

// A column takes a document in other texts than its index expects.
TEST_F(XmlIndexes, DocumentsAreComparedWithThem) {
  const auto index = index_of(kDefinition);
  // Only a filled tag that the index knows and does not exclude can conflict: an empty seen, the
  // unknown other and the excluded secret pass. A whole text takes 1901 as well. A conflict tells
  // the type that was found and not the one expected, so 1901 in seen gives "seen 2", and year
  // comes without its alias 7.
  add(index.get(), "year", kNumber, "", 7);
  add(index.get(), "seen", kDay);
  add(index.get(), "title", kWholeText);
  add(index.get(), "secret", kNumber, "", 0, true);
  const auto conflicts = [&](const char* document) {
    GX_XMLTAGINFO** list = nullptr;
    int32_t count = -1;
    const int32_t status = GX_xmldoc_get_tag_conflicts(handle_, document_of(document).get(),
                                                       index.get(), &count, &list);
    return status ? std::to_string(status) : told(count, list);
  };
  EXPECT_EQ(conflicts("<m><year>1901</year><seen/><title>1901</title><secret>x</secret></m>"), "");
  EXPECT_EQ(conflicts("<m><year>old</year><seen>1901</seen><other>1</other></m>"),
            "year 1, seen 2");
  EXPECT_EQ(conflicts("<m>"), "-340");
}

TEST_F(XmlIndexes, WordsOfDocumentsAreAlwaysUpToDate) {
  ASSERT_EQ(GX_xmlcolumn_create(handle_, column(nullptr).get()), GXE_SUCCESS);
  // An XML column brings no full-text index along. One has to be made before this call succeeds,
  // and it serves only its own column.
  EXPECT_EQ(GX_xmlindex_update_text_index(handle_, "maps", "about"), GXE_NO_FULLTEXT_INDEX);
  GX_FULLTEXTINDEXINFO* words = nullptr;
  ASSERT_EQ(GX_fulltextindexinfo_create(&words), GXE_SUCCESS);
  const WChar* columns[] = {u"about"};
  ASSERT_EQ(GX_fulltextindexinfo_set_columns(words, 1, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"maps", words), GXE_SUCCESS);
  GX_fulltextindexinfo_free(words);
  EXPECT_EQ(GX_xmlindex_update_text_index(handle_, "maps", "about"), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlindex_update_text_index(handle_, "maps", "title"), GXE_NO_FULLTEXT_INDEX);
}

TEST_F(XmlIndexes, RowsAreFoundByPathsInTheirDocuments) {
  ASSERT_EQ(GX_xmlcolumn_create(handle_, column(nullptr).get()), GXE_SUCCESS);
  // Gives the titles found, each with a space behind it, or the failing status as a number. The
  // order by id makes the result comparable as one text.
  const auto titles = [&](const char* path, const char* where = nullptr) {
    GX_QUERYINFO* query = nullptr;
    EXPECT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
    const char *columns[] = {"title"}, *tables[] = {"maps"};
    EXPECT_EQ(GX_queryinfo_set_columns(query, 1, columns), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
    if (where) EXPECT_EQ(GX_queryinfo_set_where_clause(query, where), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_by_clause(query, "ORDER BY id"), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_xpath_constraint(query, "maps", "about", path), GXE_SUCCESS);
    int32_t status = GX_stream_query_with_info(stream_, query);
    GX_queryinfo_free(query);
    if (!status) status = GX_stream_execute(stream_);
    std::string found;
    // Nine characters of the column and the closing zero.
    char title[10];
    // Stops at the first status that is not 0. Having run out of rows is such a status, too, and
    // the only one that counts as success.
    while (!status && !(status = GX_stream_fetch(stream_)))
      found += GX_stream_get_string(stream_, 1, title) ? "-" : std::string(title) + " ";
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status == GXE_STREAM_FINISHED ? found : std::to_string(status);
  };
  if (kob::test::TestStore::is_sqlite()) {
    EXPECT_EQ(titles("/m"), std::to_string(GXE_XPATH_UNSUPPORTED));
    return;
  }
  // Two rows must neither be found nor make a query fail: one has no document, the other has text
  // around its element and so is no whole document.
  ASSERT_EQ(run("INSERT INTO maps (title, about) VALUES ('old', '<m><year>1901</year></m>'), "
                "('new', '<m><year>2001</year><note>it''s</note></m>'), ('none', NULL), "
                "('pieces', 'a text <m/> and more')"),
            GXE_SUCCESS);
  EXPECT_EQ(titles("/m"), "old new ");
  EXPECT_EQ(titles("/m/year[. < 2000]"), "old ");
  EXPECT_EQ(titles("//note[. = \"it's\"]"), "new ");
  // A path may also yield a truth value or a number. count(//note) is 1 for "new" and 0 for "old",
  // and 0 means not found.
  EXPECT_EQ(titles("/m/year = 1901"), "old ");
  EXPECT_EQ(titles("count(//note)"), "new ");
  // The path has to hold for both sides of the OR. Joined by a bare AND it would bind to one side
  // only, and "none" could slip through.
  EXPECT_EQ(titles("/m", "title = 'none' OR title = 'new'"), "new ");
  EXPECT_EQ(titles("/m["), std::to_string(GXE_DBMS_ERROR));
  // Whatever backslashes mean in texts of the client.
  ASSERT_EQ(run("SET standard_conforming_strings = off"), GXE_SUCCESS);
  // With the setting off, a backslash before a quote would escape it and the SQL text would run
  // on. The path holds one backslash and both kinds of quotes.
  EXPECT_EQ(titles("//note[. != '\\' and . = \"it's\"]"), "new ");
}

TEST_F(XmlIndexes, TemplatesBelongToWhoMadeThem) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "a file has no users";
  // Roles belong to the whole server and not to one database, so the name includes that of the
  // database, and the test drops the role itself.
  const std::string user = "reader_" + store_.database();
  const auto books = index_of(kTemplate, "books");
  ASSERT_EQ(GX_xmlindex_create_template(handle_, books.get()), GXE_SUCCESS);
  store_.psql("CREATE ROLE " + user + " LOGIN");
  GX_CONNECTION* reader = new_connection(user);
  ASSERT_NE(reader, nullptr);
  const auto found = index_of(kTexts);
  EXPECT_EQ(GX_xmlindex_get_info(reader, "books", found.get()), GXE_SUCCESS);
  // Others may read a template, as the line before shows, but neither change nor delete it.
  EXPECT_EQ(GX_xmlindex_alter_template(reader, books.get()), GXE_NOT_XML_INDEX_OWNER);
  EXPECT_EQ(GX_xmlindex_delete_template(reader, "books"), GXE_NOT_XML_INDEX_OWNER);
  const auto own = index_of(kTemplate, "own");
  EXPECT_EQ(GX_xmlindex_create_template(reader, own.get()), GXE_SUCCESS);
  // Seen from another user, the template needs its owner's name in front; its owner deletes it by
  // the bare name.
  EXPECT_EQ(GX_xmlindex_get_info(handle_, (user + ".own").c_str(), found.get()), GXE_SUCCESS);
  EXPECT_EQ(GX_xmlindex_delete_template(reader, "own"), GXE_SUCCESS);
  // The same holds for SQL.
  for (const char* change :
       {"DELETE FROM kob_store.kob_xml_indexes",
        "INSERT INTO kob_store.kob_xml_columns (table_name, column_name, index_type, index_name, "
        "description, tags) VALUES ('public.maps', 'title', 1, 'books', '', '')"})
    EXPECT_EQ(run(reader, change), GXE_NO_PERMISSION) << change;
  GX_connection_free(reader);
  store_.psql("DROP ROLE " + user);
}

}  // namespace
