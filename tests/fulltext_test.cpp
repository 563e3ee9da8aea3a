// Full-text indexes. What a search says means the same in every store.
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

#include "base/system/wide_string.h"
#include "kob/state.h"
#include "tests/support/store.h"

namespace {

using testing::ElementsAre;

// Puts full-text indexes on tables of a fresh store and checks which rows a search then finds.
// create() makes the index under the fixed name words; find() has the library turn a search into
// an SQL condition, puts that into a SELECT and returns the numbers in column n, so a table it
// reads needs such a column. is_indexed() asks whether an index is there. The tests change rows,
// rename and drop tables and columns, store XML documents and try letters, signs and malformed
// searches, and they branch on is_sqlite() where SQLite and PostgreSQL may differ.
class Fulltext : public kob::test::Store {
 protected:
  void SetUp() override {
    // As administrators may have it, who read what pg_dump writes in other databases.
    if (!kob::test::TestStore::is_sqlite())
      store_.psql("ALTER DATABASE " + store_.database() + " SET quote_all_identifiers = on");
    // ALTER DATABASE ... SET holds only for sessions that begin after it, so the base class may
    // not connect before the setting is made.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    // The space in the name makes quotes necessary wherever SQL names this table, also in what the
    // library writes for its index.
    ASSERT_EQ(run("CREATE TABLE \"my notes\" (title text, body text, n int32)"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO \"my notes\" VALUES ('Rivers', 'The Größe of a bridge', 1), "
                  "('Roads', 'it''s a tunnel', 2)"),
              GXE_SUCCESS);
  }
  // Returns the status of the creation instead of checking it, so that tests can expect a refusal.
  // The checks before it do not leave the function, so the index info is freed in either case.
  int32_t create(const WChar* table, std::vector<const WChar*> columns) {
    GX_FULLTEXTINDEXINFO* index = nullptr;
    EXPECT_EQ(GX_fulltextindexinfo_create(&index), GXE_SUCCESS);
    EXPECT_EQ(GX_fulltextindexinfo_set_index_name(index, u"words"), GXE_SUCCESS);
    EXPECT_EQ(GX_fulltextindexinfo_set_columns(index, static_cast<int16_t>(columns.size()),
                                               columns.data()),
              GXE_SUCCESS);
    const int32_t status = GX_table_create_fulltext_index_with_info(handle_, table, index);
    GX_fulltextindexinfo_free(index);
    return status;
  }
  // The numbers of the rows that a search finds.
  std::vector<int32_t> find(const WChar* query, const WChar* table = u"my notes") {
    WChar* condition = nullptr;
    EXPECT_EQ(GX_table_get_fulltext_sql(handle_, table, query, &condition), GXE_SUCCESS);
    // No row has the number -1, so a search that gave no condition differs from one that found
    // nothing, even where a test expects no rows.
    if (!condition) return {-1};
    // The condition is copied into the statement before it is freed. ORDER BY lets the callers
    // compare the numbers with a sorted list.
    const std::u16string sql =
        u"SELECT n FROM \"" + std::u16string(table) + u"\" WHERE " + condition + u" ORDER BY n";
    GX_table_free_fulltext_sql(condition);
    std::vector<int32_t> found;
    EXPECT_EQ(GX_stream_prepare_sqlW(stream_, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    // The read is the body of the loop and push_back its step, so n is added only after it was
    // filled from the row.
    for (int32_t n = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; found.push_back(n))
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return found;
  }
  // Only an answer of 1 counts as indexed; the initial -1, left by a call that wrote nothing, does
  // not. For a name that no table has, SQLite must report success and PostgreSQL may report a
  // missing table, and both come out as false.
  bool is_indexed(const WChar* table = u"my notes") {
    int32_t answer = -1;
    const int32_t status = GX_table_is_fulltext_indexed(handle_, table, &answer);
    // In PostgreSQL a table has a schema, or is none.
    if (status != GXE_TABLE_NOT_FOUND || kob::test::TestStore::is_sqlite()) EXPECT_EQ(status, 0);
    return answer == 1;
  }
};

TEST_F(Fulltext, FollowsItsRows) {
  EXPECT_FALSE(is_indexed());
  // n holds integers and cannot be indexed. Both refusals must leave nothing behind, since the
  // next call makes an index of the same name on the same table.
  EXPECT_EQ(create(u"my notes", {u"title", u"n"}), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(create(u"my notes", {u"title", u"missing"}), GXE_COLUMN_NOT_FOUND);
  ASSERT_EQ(create(u"my notes", {u"title", u"body"}), GXE_SUCCESS);
  EXPECT_EQ(create(u"my notes", {u"title"}), GXE_INDEX_EXISTS);
  EXPECT_TRUE(is_indexed());
  // The table was created in small letters, so names are compared without regard to case.
  EXPECT_TRUE(is_indexed(u"MY NOTES"));
  // Words side by side bind more tightly than OR: "rivers the size OR roads it a tunnel" finds row
  // 2 by its second half, though nothing has "size". A column before a colon covers just the next
  // word or parenthesis: "title: rivers bridge" finds row 1, whose bridge is in the body, but
  // "title: (roads OR bridge)" does not. Common words count too: "a of the tunnel" misses row 2,
  // which has no "of". Signs within quotes only divide words, and a star after them makes the last
  // word a beginning.
  const std::pair<const WChar*, std::vector<int32_t>> searches[] = {
      {u"bridge OR tunnel", {1, 2}},
      {u"\"it's\"", {2}},
      {u"rivers bridge", {1}},  // in different columns
      {u"rivers AND tunnel", {}},
      {u"(rivers OR roads) NOT tunnel", {1}},
      {u"roads OR rivers tunnel", {2}},
      {u"\"a bridge\"", {1}},
      {u"\"bridge a\"", {}},
      {u"\"a brid\"*", {1}},
      {u"brid", {}},
      {u"grö*", {1}},
      {u"body: rivers", {}},
      {u"title: rivers bridge", {1}},
      {u"title: (roads OR bridge)", {2}},
      {u"\"a \\ ' \"\" tunnel\"", {2}},
      {u"rivers the size OR roads it a tunnel", {2}},
      {u"a of the rivers", {1}},
      {u"a of the tunnel", {}},
      {u"title: rivers AND (bridge OR tunnel) AND größe NOT roads NOT \"the bridge\"", {1}},
  };
  for (const auto& [search, rows] : searches) {
    // A search joined to itself by OR means the same, so the rows must not change. Each turn adds
    // the search and eight more characters: "brid" grows from 4 by 12 a turn and stops at 208,
    // after 17 turns, with parentheses nested as deep.
    std::u16string longer = search;  // which PostgreSQL is asked in another way
    while (longer.size() < 200) longer = u"(" + longer + u") OR (" + search + u")";
    EXPECT_EQ(find(search), rows) << testing::PrintToString(std::u16string(search));
    EXPECT_EQ(find(longer.c_str()), rows) << testing::PrintToString(longer);
  }
  ASSERT_EQ(run("INSERT INTO \"my notes\" VALUES ('x', 'another bridge', 3)"), GXE_SUCCESS);
  // Row 1 loses its bridge while row 3 has just come with one. Finding 3 alone shows that the
  // index took in the new row and dropped the old words of the changed one.
  ASSERT_EQ(run("UPDATE \"my notes\" SET body = 'a ferry' WHERE n = 1"), GXE_SUCCESS);
  EXPECT_THAT(find(u"bridge"), ElementsAre(3));
  ASSERT_EQ(run("DELETE FROM \"my notes\" WHERE n = 3"), GXE_SUCCESS);
  EXPECT_THAT(find(u"bridge"), ElementsAre());
  WChar* sql = nullptr;
  // A reader that called itself for each parenthesis without a limit would run out of stack here.
  // The search has to be refused with a status like the shorter mistakes.
  const std::u16string deep(100'000, u'(');
  for (const WChar* mistake :
       {u"AND AND (", u"a OR", u"(a", u"a)", u"nothing: a", u"*", u"\"a", u"\"", deep.c_str()}) {
    EXPECT_NE(GX_table_get_fulltext_sql(handle_, u"my notes", mistake, &sql), GXE_SUCCESS);
    // The same pointer goes through the whole loop, so a refused search must leave it null, and
    // there is nothing to free.
    EXPECT_EQ(sql, nullptr);
  }

  // Without a table the index is found by its name alone, again in any case. Below it is the other
  // way round: a table without an index name.
  ASSERT_EQ(GX_table_delete_fulltext_index(handle_, nullptr, u"WORDS"), GXE_SUCCESS);
  EXPECT_FALSE(is_indexed());
  // A trigger left over from the deleted index would make this insert fail or write to something
  // that is gone.
  ASSERT_EQ(run("INSERT INTO \"my notes\" VALUES ('x', 'a bridge', 4)"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_get_fulltext_sql(handle_, u"my notes", u"x", &sql), GXE_NO_FULLTEXT_INDEX);
  EXPECT_EQ(GX_table_delete_fulltext_index(handle_, u"my notes", nullptr), GXE_INDEX_NOT_FOUND);
}

// PostgreSQL makes them anew for each condition, and strangers may ask for hundreds of words.
TEST_F(Fulltext, MakesTheWordsOfARowFewTimesForALongSearch) {
  ASSERT_EQ(create(u"my notes", {u"title", u"body"}), GXE_SUCCESS);
  // Each ending is added fifty times to "old", so the searches are long chains of plain words, OR,
  // NOT and groups. " OR a", for example, gives 3 + 50 * 5 = 253 characters.
  for (const char16_t* more : {u" a", u" OR a", u" NOT a", u" OR (a b)", u" AND (a OR b) NOT c"}) {
    std::u16string search = u"old";
    for (int i = 0; i < 50; ++i) search += more;
    WChar* condition = nullptr;
    ASSERT_EQ(GX_table_get_fulltext_sql(handle_, u"my notes", search.c_str(), &condition), 0);
    const std::u16string sql = condition, maker = u"to_tsvector(";
    GX_table_free_fulltext_sql(condition);
    int num_times = 0;
    // Counts how often the condition calls the function; stepping on by one character after a find
    // keeps the loop from finding the same place again.
    for (size_t at = 0; (at = sql.find(maker, at)) != sql.npos; ++at) ++num_times;
    // The limit of 6 does not grow with the search. A condition that called the function for each
    // of the fifty repeated parts would exceed it at once, while one that does not use it at all
    // counts 0 and passes.
    EXPECT_LE(num_times, 3 * 2) << testing::PrintToString(search);
  }
}

TEST_F(Fulltext, FollowsItsTable) {
  ASSERT_EQ(create(u"my notes", {u"title", u"body"}), GXE_SUCCESS);
  // The table is renamed here through the library and further down by plain SQL, and the index has
  // to follow in both cases. The old name must no longer count as indexed.
  ASSERT_EQ(GX_table_rename(handle_, "my notes", "notes"), GXE_SUCCESS);
  EXPECT_FALSE(is_indexed());
  EXPECT_TRUE(is_indexed(u"notes"));
  ASSERT_EQ(run("ALTER TABLE notes RENAME COLUMN body TO words"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO notes VALUES ('x', 'an old bridge', 3)"), GXE_SUCCESS);
  EXPECT_THAT(find(u"bridge", u"notes"), ElementsAre(1, 3));
  // The column's new name has to work before the colon of a search as well, not only in the table.
  EXPECT_THAT(find(u"words: bridge", u"notes"), ElementsAre(1, 3));
  // The server keeps more of the table than this index.
  ASSERT_EQ(GX_table_set_comment(handle_, u"notes", u"old ones"), GXE_SUCCESS);
  ASSERT_EQ(run("ALTER TABLE notes RENAME TO papers"), GXE_SUCCESS);
  EXPECT_THAT(find(u"bridge", u"papers"), ElementsAre(1, 3));
  ASSERT_EQ(run("ALTER TABLE papers RENAME TO notes"), GXE_SUCCESS);
  // Registered tables get a new column of ids, and are made anew for it.
  ASSERT_EQ(run("DELETE FROM notes WHERE n = 1"), GXE_SUCCESS);
  ASSERT_EQ(run("ALTER TABLE notes ADD COLUMN id integer"), GXE_SUCCESS);
  // Rows 2 and 3 get the ids 8 and 7, the reverse of their order. An index that still pointed to
  // the rows by their old places after the table is made anew would find the wrong one for
  // "bridge", or none.
  ASSERT_EQ(run("UPDATE notes SET id = 10 - n"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_set_autoincrement(handle_, "notes", "id", 1), GXE_SUCCESS);
  EXPECT_THAT(find(u"bridge", u"notes"), ElementsAre(3));

  int16_t count = 0;
  WChar** columns = nullptr;
  ASSERT_EQ(GX_table_describe_fulltext_indexed_columns(handle_, u"notes", &count, &columns),
            GXE_SUCCESS);
  // Stops the test unless there are two columns, since the second is read next. It must be
  // reported under the name it got by the renaming.
  ASSERT_EQ(count, 2);
  EXPECT_EQ(std::u16string(columns[1]), u"words");
  GX_table_free_fulltext_indexed_columns(columns);
  GX_FULLTEXTINDEXINFO** indexes = nullptr;
  ASSERT_EQ(GX_table_describe_fulltext_indexes(handle_, u"notes", &count, &indexes), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  WChar name[303];
  EXPECT_EQ(GX_fulltextindexinfo_get_index_name(indexes[0], name), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(name), u"words");
  GX_table_free_fulltext_indexes(count, indexes);

  // One of the two indexed columns goes, and the index has to live on with the other, which holds
  // the bridge of row 3.
  ASSERT_EQ(GX_table_drop_column(handle_, "notes", "title"), GXE_SUCCESS);
  EXPECT_THAT(find(u"bridge", u"notes"), ElementsAre(3));
  ASSERT_EQ(GX_table_delete(handle_, "notes"), GXE_SUCCESS);
  EXPECT_FALSE(is_indexed(u"notes"));
  int32_t num_tables = -1;
  char** tables = nullptr;
  // Whatever the index kept in tables of its own must be gone or left out of the list. The count
  // starts at -1, so the 0 has to come from the call.
  EXPECT_EQ(GX_table_list(handle_, GX_SELECT_PRIVILEGE, &num_tables, &tables), GXE_SUCCESS);
  EXPECT_EQ(num_tables, 0);
  GX_table_free_list(num_tables, tables);
  // Asking about a table that is gone is no error here. The count still holds 1 from the list of
  // indexes, so the 0 must have been written by this call.
  EXPECT_EQ(GX_table_describe_fulltext_indexed_columns(handle_, u"notes", &count, &columns),
            GXE_SUCCESS);
  EXPECT_EQ(count, 0);
}

// Its triggers have a number, which must not be that of another index.
// SQLite then writes another name where the triggers of the index say "rowid".
TEST_F(Fulltext, KeepsItsColumnsWhenTheRowIdsGetAnotherName) {
  // In SQLite an INTEGER PRIMARY KEY column is another name for the rowid, so renaming n also
  // touches what the triggers of the index use. The row is inserted after the index is made, and
  // so gets there by a trigger.
  ASSERT_EQ(run("CREATE TABLE towns (n INTEGER PRIMARY KEY, name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(create(u"towns", {u"name"}), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO towns VALUES (7, 'Bern')"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename_column(handle_, "towns", "n", "id"), GXE_SUCCESS);
  // Opening a connection is what does the looking, so it is freed at once. It has to happen
  // between the two renamings, while the column is called id.
  GX_connection_free(new_connection());  // it looks what others have renamed
  ASSERT_EQ(GX_table_rename_column(handle_, "towns", "id", "n"), GXE_SUCCESS);
  EXPECT_THAT(find(u"name: bern", u"towns"), ElementsAre(7));
}

TEST_F(Fulltext, IsMadeWhenTheStoreWasCompacted) {
  KOB_ONLY_SQLITE("PostgreSQL compacts by itself");
  for (const char* sql : {"CREATE TABLE a (title text)", "CREATE TABLE b (title text)"})
    ASSERT_EQ(run(sql), GXE_SUCCESS);
  ASSERT_EQ(create(u"a", {u"title"}), GXE_SUCCESS);
  ASSERT_EQ(create(u"b", {u"title"}), GXE_SUCCESS);
  // Removing the first of two indexes leaves a gap before the store is compacted. The index made
  // afterwards needs a number that b's triggers do not have, and it may be called words like b's,
  // as the name need only be unique within its table.
  ASSERT_EQ(GX_table_delete_fulltext_index(handle_, u"a", u"words"), GXE_SUCCESS);
  ASSERT_EQ(GX_database_compact(handle_), GXE_SUCCESS);
  EXPECT_EQ(create(u"my notes", {u"title"}), GXE_SUCCESS);
  EXPECT_THAT(find(u"rivers"), ElementsAre(1));
}

TEST_F(Fulltext, KnowsWhichColumnsItCouldHave) {
  int16_t count = 0;
  GX_COLUMN_DEF* columns = nullptr;
  ASSERT_EQ(GX_table_describe_fulltext_eligible_columns(handle_, u"my notes", &count, &columns),
            GXE_SUCCESS);
  // Of the three columns only title and body are text; n is left out.
  ASSERT_EQ(count, 2);
  EXPECT_EQ(std::u16string(columns[1].column_name), u"body");
  GX_table_free_fulltext_eligible_columns(columns);
  ASSERT_EQ(run("CREATE VIEW v AS SELECT title FROM \"my notes\""), GXE_SUCCESS);
  // The view's column is text and would do by its type, so the refusal comes from its being a
  // view.
  EXPECT_EQ(create(u"v", {u"title"}), GXE_NOT_ON_A_VIEW);
  int32_t num_catalogs = 7;
  WChar** catalogs = nullptr;
  EXPECT_EQ(GX_fulltext_catalog_list(handle_, &num_catalogs, &catalogs), GXE_SUCCESS);
  EXPECT_EQ(num_catalogs, 0);
}

// A document as catalogues of maps have them.
constexpr char kDocument[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE m [ <!-- nothing > here --> <!ELEMENT internal (#PCDATA)> ]>
<gmd:MD_Metadata xmlns:gmd="http://www.isotc211.org/2005/gmd" note="a > b">
  <!-- forgotten remark -->
  <gmd:title>Rivers &amp; lakes of K&#246;ln</gmd:title>
  <gmd:abstract lang='de'>Fl&#xfc;sse &lt;navigable&gt;</gmd:abstract>
  <gmd:lineage><![CDATA[digitised <by> hand & eye]]></gmd:lineage>
</gmd:MD_Metadata>)";

// Takes the words that xmllint reads from a document and expects the index to find each of them,
// then checks that tags, comments, attributes and names of entities are not found. The last part
// changes the same file through plain SQLite.
TEST_F(Fulltext, FindsTheWordsOfDocuments) {
  const std::string file = folder_.write("document.xml", kDocument);
  ASSERT_EQ(run("CREATE TABLE maps (n int32, doc xmltext, note text)"), GXE_SUCCESS);
  // The document has apostrophes around lang's value, which must be doubled within an SQL string.
  const std::string insert = "INSERT INTO maps VALUES (1, '" +
                             std::regex_replace(kDocument, std::regex("'"), "''") + "', '<tag>')";
  ASSERT_EQ(run(insert.c_str()), GXE_SUCCESS);
  // Row 1 is there before the index and row 2 comes after it, so one is read when the index is
  // built and the other when it is inserted.
  ASSERT_EQ(create(u"maps", {u"doc", u"note"}), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO maps SELECT 2, doc, '' FROM maps"), GXE_SUCCESS);

  std::string text;
  FILE* reader = popen(("xmllint --xpath 'string(/)' '" + file + "'").c_str(), "r");
  for (int c; (c = fgetc(reader)) != EOF;) text += static_cast<char>(c);
  ASSERT_EQ(pclose(reader), 0);
  // These signs come from entities and CDATA and stand for no word. A lone "&" would otherwise
  // become a search of its own, which has no words and is refused.
  std::replace_if(
      text.begin(), text.end(), [](char c) { return std::strchr("&<>\n", c); }, ' ');
  std::istringstream words(text);
  int count = 0;
  for (std::string word; words >> word; ++count) {
    WChar wide[100] = u"";
    int32_t length = 0;
    ASSERT_EQ(GXS_wstrfromUTF8(wide, 100, word.c_str(), static_cast<int32_t>(word.size()), &length),
              0);
    EXPECT_THAT(find(wide, u"maps"), ElementsAre(1, 2)) << word;
  }
  // Four words from the title, two from the abstract and four from the lineage. Without this check
  // an empty output of xmllint would pass, as the loop would then search for nothing.
  EXPECT_EQ(count, 10);
  for (const WChar* tag : {u"title", u"gmd", u"amp", u"remark", u"lang", u"internal", u"246"})
    EXPECT_THAT(find(tag, u"maps"), ElementsAre()) << std::u16string(tag).size();
  // Only row 1 has the note '<tag>'; the copy has an empty one.
  EXPECT_THAT(find(u"tag", u"maps"), ElementsAre(1));  // in a text it is a word

  if (!kob::test::TestStore::is_sqlite()) return;
  // Another program that knows nothing of this can change the rest of a row.
  sqlite3* other = nullptr;
  // SQLite compiles the triggers that a statement fires along with it. Changing n from this plain
  // connection must therefore not need a function that only the library's own connections have.
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  EXPECT_EQ(sqlite3_exec(other, "UPDATE maps SET n = n + 10", nullptr, nullptr, nullptr),
            SQLITE_OK);
  // An index of an earlier release has the tags. It is made anew.
  EXPECT_EQ(
      sqlite3_exec(other,
                   "DROP TRIGGER kob_text_insert_1; CREATE TRIGGER kob_text_insert_1 AFTER "
                   "INSERT ON maps BEGIN INSERT INTO \"MVL_fts_maps\" (rowid, \"doc\", "
                   "\"note\") VALUES (NEW.rowid, NEW.\"doc\", NEW.\"note\"); END; INSERT INTO "
                   "maps SELECT 5, doc, '' FROM maps LIMIT 1",
                   nullptr, nullptr, nullptr),
      SQLITE_OK);
  sqlite3_close(other);
  // The replaced trigger has put the document of row 5 into the index with its tags. That "title"
  // finds nothing shows that the library has noticed the trigger and built the index again by now.
  // Rows 11 and 12 are 1 and 2 after the addition of 10.
  EXPECT_THAT(find(u"title", u"maps"), ElementsAre());
  EXPECT_THAT(find(u"rivers", u"maps"), ElementsAre(5, 11, 12));
}

TEST_F(Fulltext, FindsTheWordsOfDocumentsInAnyCharacterSet) {
  const std::u16string wide = u"\ufeff<?xml version='1.0' encoding='UTF-16'?><a>Z\u00fcrich</a>";
  // The same word in five forms: UTF-8 by declaration and by its mark, two sets with one byte for
  // ü, and UTF-16. The last needs its length in bytes, since its ASCII letters contain zero bytes
  // at which a C string would end.
  const std::string documents[] = {
      "<?xml version='1.0' encoding='UTF-8'?><a>Z\xc3\xbcrich</a>",
      "\xef\xbb\xbf<?xml version='1.0'?><a>Z\xc3\xbcrich</a>",
      "<?xml version='1.0' encoding='ISO-8859-1'?><a>Z\xfcrich</a>",
      "<?xml version='1.0' encoding='windows-1252'?><a>Z\xfcrich \x80</a>",
      {reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(char16_t)}};
  ASSERT_EQ(run("CREATE TABLE maps (n int32, doc xmltext)"), GXE_SUCCESS);
  ASSERT_EQ(create(u"maps", {u"doc"}), GXE_SUCCESS);
  GX_STREAM* stream = nullptr;
  GX_XMLDOC* document = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  ASSERT_EQ(GX_xmldoc_create(&document), GXE_SUCCESS);
  const char* columns[] = {"n", "doc"};
  // The statement is prepared once and executed for each document. The documents are given as
  // bytes with a length, so they reach the library in their own character set and not as SQL text.
  ASSERT_EQ(GX_stream_insert_table(stream, "maps", 2, columns), GXE_SUCCESS);
  int32_t n = 0;
  for (const std::string& text : documents) {
    ++n;
    ASSERT_EQ(GX_xmldoc_set_text(document, static_cast<int32_t>(text.size()), text.data()),
              GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_xml(stream, 2, document), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream), GXE_SUCCESS) << n;
  }
  GX_xmldoc_free(document);
  GX_stream_free(stream);
  EXPECT_THAT(find(u"z\u00fcrich", u"maps"), ElementsAre(1, 2, 3, 4, 5));
}

// Whatever the language of the database: in C it knows no letters and signs beyond ASCII.
TEST_F(Fulltext, FindsWordsOfAllLanguages) {
  // The table has the very name that create() gives to the index, and the two must get along.
  ASSERT_EQ(run("CREATE TABLE words (n int32, body text)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO words VALUES (1, '„Haus“ МОСКВА—Οδός «Preis»… €strasse×')"),
            GXE_SUCCESS);
  ASSERT_EQ(create(u"words", {u"body"}), GXE_SUCCESS);
  // Each word stands in the text next to a sign beyond ASCII, such as „ or × or €, which must not
  // become part of it. Upper and lower case are to be equal beyond ASCII, too: "москва" has to
  // find "МОСКВА".
  std::vector<const WChar*> words = {u"haus",   u"HAUS", u"москва", u"Москва",
                                     u"МОСКВА", u"οδός", u"preis",  u"strasse"};
  // SQLite takes the letter at the end of Greek words for another one.
  if (!kob::test::TestStore::is_sqlite()) words.insert(words.end(), {u"ΟΔΟΣ", u"οδοσ"});
  for (const WChar* word : words)
    EXPECT_THAT(find(word, u"words"), ElementsAre(1))
        << testing::PrintToString(std::u16string(word));
}

// Registers are in capitals, of which ı has I, and people leave out what their keyboard lacks.
TEST_F(Fulltext, FindsLettersForWhichOthersAreWritten) {
  ASSERT_EQ(run("CREATE TABLE places (n int32, \"adı\" text)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO places VALUES (1, 'ÇARŞI'), (2, 'Iğdır'), (3, 'IĞDIR'), (4, 'ığdır'), "
                "(5, 'İZMİR'), (6, 'Łódź'), (7, 'ŁÓDŹ')"),
            GXE_SUCCESS);
  // Letters are compared by their plain form: Iğdır, IĞDIR and ığdır all become igdir, so each
  // spelling finds rows 2, 3 and 4. Taking off accents is not enough for this, since ı and ł are
  // letters of their own in Unicode and do not come apart into a plain letter and a mark.
  const std::pair<const WChar*, std::vector<int32_t>> searches[] = {
      {u"çarşı", {1}},       {u"ığdır", {2, 3, 4}},    {u"IĞDIR", {2, 3, 4}},
      {u"igdir", {2, 3, 4}}, {u"adı: ığ*", {2, 3, 4}}, {u"izmir OR \"ÇARŞI\"", {1, 5}},
      {u"łódź", {6, 7}},     {u"lodz", {6, 7}}};
  ASSERT_EQ(create(u"places", {u"adı"}), GXE_SUCCESS);
  for (const auto& [search, rows] : searches)
    EXPECT_EQ(find(search, u"places"), rows) << testing::PrintToString(std::u16string(search));
}

// As people write names, whatever their signs mean in the language of searches.
TEST_F(Fulltext, FindsNamesWithSigns) {
  ASSERT_EQ(run("CREATE TABLE places (n int32, name text, body text)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO places VALUES (1, 'Café-Weg', ''), (2, 'St. Petri', ''), (3, 'Weg "
                "zum Café', 'Biel/Bienne'), (4, 'Müller & Co', '')"),
            GXE_SUCCESS);
  ASSERT_EQ(create(u"places", {u"name", u"body"}), GXE_SUCCESS);
  // Words joined by a sign must follow each other: "Café-Weg" finds row 1 but not "Weg zum Café".
  // With spaces around the sign they are separate words in any order, so "Weg - Café" finds both.
  // "name: (weg café) NOT (biel)" drops row 3, because the part after NOT looks at the body as
  // well.
  const std::pair<const WChar*, std::vector<int32_t>> searches[] = {
      {u"Café-Weg", {1}},         {u"Weg - Café", {1, 3}},
      {u"St. Petri", {2}},        {u"Petri, St.", {2}},
      {u"Biel/Bi*", {3}},         {u"Müller & Co", {4}},
      {u"name: café-weg", {1}},   {u"(st.) OR (body: biel/bienne)", {2, 3}},
      {u"Weg (Biel, Café)", {3}}, {u"name: (weg café) NOT (biel)", {1}}};
  for (const auto& [search, rows] : searches)
    EXPECT_EQ(find(search, u"places"), rows) << testing::PrintToString(std::u16string(search));
  WChar* sql = nullptr;
  // The first has no word at all. In the second the minus has a space before it but none behind,
  // which is refused, while "Weg - Café" above is accepted.
  for (const WChar* mistake : {u"&", u"café -weg"})
    EXPECT_NE(GX_table_get_fulltext_sql(handle_, u"places", mistake, &sql), GXE_SUCCESS);
}

// It has the letters as they are, and is searched so.
TEST_F(Fulltext, GoesOnAsAnEarlierReleaseHasMadeIt) {
  ASSERT_EQ(create(u"my notes", {u"title"}), GXE_SUCCESS);
  if (kob::test::TestStore::is_sqlite()) {
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(other,
                           "DROP TRIGGER kob_text_insert_1; CREATE TRIGGER kob_text_insert_1 AFTER "
                           "INSERT ON \"my notes\" BEGIN INSERT INTO \"MVL_fts_my notes\" (rowid, "
                           "\"title\") VALUES (NEW.rowid, NEW.\"title\"); END",
                           nullptr, nullptr, nullptr),
              SQLITE_OK);
    sqlite3_close(other);
  } else {
    // PostgreSQL allows the old form to be made directly, once the new index is out of the way.
    // The SQLite branch instead swaps the insert trigger for one that passes the title on
    // unchanged.
    ASSERT_EQ(GX_table_delete_fulltext_index(handle_, u"my notes", nullptr), GXE_SUCCESS);
    store_.psql(
        "CREATE INDEX ON \"my notes\" USING gin (to_tsvector('simple', "
        "kob_store.kob_words(title)))");
  }
  ASSERT_EQ(run("INSERT INTO \"my notes\" VALUES ('Iğdır', '', 3), ('IĞDIR', '', 4)"), GXE_SUCCESS);
  // An index made by the present code finds both spellings, as the test with Iğdır above shows.
  // Here only the row with the very same letters may come.
  EXPECT_THAT(find(u"Iğdır"), ElementsAre(3));
  EXPECT_THAT(find(u"rivers"), ElementsAre(1));
}

// To divide all texts into words once more takes seconds where there are many.
TEST_F(Fulltext, FindsWhatAllRowsHaveByTheIndex) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "its index holds the words alone";
  ASSERT_EQ(run("CREATE TABLE letters (n int32, body text)"), GXE_SUCCESS);
  // Each text is over 200 characters long: "dear sir 7" has 10 and fifty times " and" adds 200.
  // The first two words are in all 300 rows, the number in just one.
  ASSERT_EQ(run("INSERT INTO letters SELECT n, 'dear sir ' || n || repeat(' and', 50) FROM "
                "generate_series(1, 300) n"),
            GXE_SUCCESS);
  ASSERT_EQ(create(u"letters", {u"body"}), GXE_SUCCESS);
  // The replaced function raises an error for a text of 50 characters or more, so a search that
  // divides the text of a row again fails instead of merely being slow. The searches themselves
  // are shorter and pass. It is replaced after create(), so that making the index is not bound by
  // it.
  store_.psql(
      "VACUUM ANALYZE letters; CREATE OR REPLACE FUNCTION kob_store.kob_plain_words(words text) "
      "RETURNS "
      "text LANGUAGE plpgsql IMMUTABLE STRICT COST 1000 AS $$ BEGIN ASSERT length(words) < 50; "
      "RETURN words; END $$");
  EXPECT_EQ(find(u"dear", u"letters").size(), 300u);
  for (const WChar* search : {u"sir 7", u"dear 7 sir", u"dear 7 OR other"})
    EXPECT_THAT(find(search, u"letters"), ElementsAre(7));
}

// So PostgreSQL writes the texts of indexes, too, by which they are known.
TEST_F(Fulltext, IsFoundWhereAllNamesAreInQuotes) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "there they are always as declared";
  store_.psql("ALTER DATABASE " + store_.database() + " SET quote_all_identifiers = on");
  // The setting reaches only new sessions, so the connection is made again, its stream being freed
  // first. The base class's SetUp() is called and not that of this class, which would try to
  // create "my notes" a second time.
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(create(u"my notes", {u"title"}), GXE_SUCCESS);
  EXPECT_THAT(find(u"rivers"), ElementsAre(1));
}

// The store is locked while a text is read, and whoever writes it chooses what it says.
TEST_F(Fulltext, ReadsSignsWithoutAnEndInTime) {
  KOB_ONLY_SQLITE("PostgreSQL has its own reader of documents");
  ASSERT_EQ(run("CREATE TABLE maps (n int32, doc xmltext)"), GXE_SUCCESS);
  ASSERT_EQ(create(u"maps", {u"doc"}), GXE_SUCCESS);
  for (const std::string sign : {"<", "<!--", "<?", "&", "<![CDATA[", "<a \"", "<!-- <? & <"}) {
    SCOPED_TRACE(sign);
    // Keeps the text at about two million characters whatever the sign: "<!--" comes 500,000
    // times. A reader that looked for the missing end from each of them would go through the rest
    // of the text as often.
    const std::string count = std::to_string(2'000'000 / sign.size());
    const auto start = std::chrono::steady_clock::now();
    // zeroblob(N) is N zero bytes, hex() makes "00" of each, and replace() puts the sign there.
    // The long text is thus made within SQLite from a short statement.
    EXPECT_EQ(run(("INSERT INTO maps VALUES (1, 'first <b>word</b> ' || replace(hex(zeroblob(" +
                   count + ")), '00', '" + sign + "') || ' last')")
                      .c_str()),
              GXE_SUCCESS);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // The word behind the signs must still be found, so an opening without an end may not swallow
    // the rest. The tag b, in the same text, must still be taken for a tag.
    EXPECT_THAT(find(u"last", u"maps"), ElementsAre(1));
    EXPECT_THAT(find(u"b", u"maps"), ElementsAre());
    // Without this the row of the last sign would be found along with the next one, and the search
    // would give 1 twice.
    ASSERT_EQ(run("DELETE FROM maps"), GXE_SUCCESS);
  }
}

TEST_F(Fulltext, HasNoTextsOfAState) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "an indexed table has no versions there";
  ASSERT_EQ(run("CREATE TABLE maps (id INTEGER PRIMARY KEY, title varchar(20))"), GXE_SUCCESS);
  ASSERT_EQ(create(u"maps", {u"title"}), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "maps", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  GX_STATEINFO* state = nullptr;
  int64_t id = 0;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  ASSERT_EQ(GX_state_create64(handle_, state, 0, state), GXE_SUCCESS);
  EXPECT_EQ(GX_stateinfo_get_id64(state, &id), GXE_SUCCESS);
  GX_stateinfo_free(state);
  GX_QUERYINFO* query = nullptr;
  const char *columns[] = {"id"}, *tables[] = {"maps"};
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  EXPECT_EQ(GX_queryinfo_set_columns(query, 1, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_queryinfo_set_fulltext_query(query, u"bern"), GXE_SUCCESS);
  // Puts the stream on the new state before the query. Without a state the same full-text query
  // would only concern the table as it is now.
  EXPECT_EQ(GX_stream_set_state64(stream_, id, -1, 0), GXE_SUCCESS);
  // The query has to be refused rather than answered without regard to the state, and the message
  // must name the full-text index as the reason.
  EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_DBMS_UNSUPPORTED);
  GX_queryinfo_free(query);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_THAT(std::string(error.err_msg1), testing::HasSubstr("full-text index"));
}

}  // namespace
