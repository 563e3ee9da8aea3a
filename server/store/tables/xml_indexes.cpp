#include "server/store/tables/xml_indexes.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <span>

#include "base/protocol/xml_record.h"
#include "base/system/record_tags.h"
#include "own/tables/fulltext.h"
#include "own/tables/xml_sql.h"
#include "server/common/records.h"
#include "server/store/database/document_tags.h"
#include "server/store/database/documents.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/more_tables.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

constexpr char kXmlTables[] =
    "CREATE TABLE IF NOT EXISTS kob_xml_indexes (name TEXT PRIMARY KEY COLLATE NOCASE, "
    "description TEXT NOT NULL, tags TEXT NOT NULL);"
    "CREATE TABLE IF NOT EXISTS kob_xml_columns (table_name TEXT NOT NULL COLLATE NOCASE, "
    "column_name TEXT NOT NULL COLLATE NOCASE, index_type INTEGER NOT NULL, "
    "index_name TEXT NOT NULL COLLATE NOCASE, description TEXT NOT NULL, tags TEXT NOT NULL, "
    "UNIQUE (table_name, column_name));";

// More than clients take in one description.
constexpr size_t kMostTags = 1 << 16;

// --- Tags, as the store has them ----------------------------------------------------------------

// A line for each, with tabs between its fields. Whatever would end a field has a backslash before
// it.
void add_field(std::u16string_view field, char16_t end, std::u16string* text) {
  for (const char16_t unit : field) {
    if (unit == u'\\' || unit == u'\t' || unit == u'\n') *text += u'\\';
    *text += unit;
  }
  *text += end;
}
std::u16string take_field(std::u16string_view* text) {
  std::u16string field;
  while (!text->empty()) {
    char16_t unit = text->front();
    text->remove_prefix(1);
    if (unit == u'\t' || unit == u'\n') break;
    if (unit == u'\\' && !text->empty()) {
      unit = text->front();
      text->remove_prefix(1);
    }
    field += unit;
  }
  return field;
}
int32_t take_number(std::u16string_view* text) {
  const std::string field = to_utf8(take_field(text));
  int32_t number = 0;
  std::from_chars(field.data(), field.data() + field.size(), number);
  return number;
}

std::u16string as_text(std::span<const GX_XMLTAGINFO> tags) {
  std::u16string text;
  for (const GX_XMLTAGINFO& tag : tags) {
    add_field(view(tag.name), u'\t', &text);
    for (const int32_t number : {tag.data_type, tag.alias, tag.is_excluded})
      add_field(from_utf8(std::to_string(number)), u'\t', &text);
    add_field(view(tag.description), u'\n', &text);
  }
  return text;
}
std::vector<GX_XMLTAGINFO> as_tags(std::u16string_view text) {
  std::vector<GX_XMLTAGINFO> tags;
  while (!text.empty() && tags.size() < kMostTags) {
    GX_XMLTAGINFO& tag = tags.emplace_back();
    record::set_tag(&tag);
    put(tag.name, take_field(&text));
    tag.data_type = take_number(&text);
    tag.alias = take_number(&text);
    tag.is_excluded = take_number(&text);
    put(tag.description, take_field(&text));
  }
  return tags;
}
std::span<const GX_XMLTAGINFO> tags_of(const GX_XMLINDEXINFO& index) {
  return {index.tags, static_cast<size_t>(std::max(index.num_tags, 0))};
}

// Behind the type: name, description, tags, owner.
XmlIndex read_index(const Statement& row, int32_t type, int first) {
  XmlIndex index;
  record::set_tag(&index.info);
  index.info.index_type = type;
  put(index.info.name, row.text(first));
  put(index.info.description, row.text(first + 1));
  index.tags = as_tags(row.text(first + 2));
  put(index.info.owner, row.text(first + 3));
  return index;
}

// --- Templates ----------------------------------------------------------------------------------

std::string select_templates() {
  return std::string("SELECT name, description, tags, ") + kMakerOfIndex + " FROM kob_xml_indexes ";
}

// Also behind the name of its owner.
std::optional<XmlIndex> find_template(Session& s, std::u16string_view name) {
  Statement row = ask_catalogue(s, select_templates() + "WHERE name = ?");
  if (!row.ok()) return std::nullopt;
  if (row.bind(1, name).step()) return read_index(row, kXmlTemplate, 0);
  const size_t dot = name.find(u'.');
  if (dot == name.npos) return std::nullopt;
  row.reset();
  const bool is_there = row.bind(1, name.substr(dot + 1)).step();
  return is_there ? std::optional(read_index(row, kXmlTemplate, 0)) : std::nullopt;
}

bool is_in_use(Session& s, std::u16string_view name) {
  Statement row = ask_catalogue(
      s, "SELECT 1 FROM kob_xml_columns WHERE index_type = 1 AND index_name = ? AND " +
             std::string(kHasXmlColumn));
  return row.ok() && row.bind(1, name).step();
}

// The template that is to be changed, by its name in the store.
int32_t find_unused(Session& s, std::u16string_view given, std::u16string* name) {
  const std::optional<XmlIndex> known = find_template(s, given);
  if (!known) return why_not_found(s, GXE_XML_INDEX_NOT_FOUND);
  *name = view(known->info.name);
  return is_in_use(s, *name) ? GXE_XML_TEMPLATE_IN_USE : GXE_SUCCESS;
}

int32_t why_not_changed(int32_t status) {
  return status == GXE_NO_PERMISSION ? GXE_NOT_XML_INDEX_OWNER : status;
}

int32_t check_texts(const GX_XMLINDEXINFO& index, std::u16string_view tags) {
  for (const std::u16string_view text : {view(index.name), view(index.description), tags})
    if (int32_t status = check_text(text)) return status;
  return GXE_SUCCESS;
}

}  // namespace

int32_t create_xml_template(Session& s, const GX_XMLINDEXINFO& index) {
  const std::u16string tags = as_text(tags_of(index));
  if (int32_t status = check_new_name(view(index.name))) return status;
  if (int32_t status = check_texts(index, tags)) return status;
  return s.alone([&]() -> int32_t {
    if (int32_t status = make_catalogue(s)) return status;
    if (int32_t status = make_more_tables(s, kXmlTables)) return status;
    if (find_template(s, view(index.name))) return GXE_XML_INDEX_EXISTS;
    return change_catalogue(
        s, "INSERT INTO kob_xml_indexes (name, description, tags) VALUES (?, ?, ?)",
        view(index.name), view(index.description), tags);
  });
}

int32_t alter_xml_template(Session& s, const GX_XMLINDEXINFO& index) {
  const std::u16string tags = as_text(tags_of(index));
  if (int32_t status = check_texts(index, tags)) return status;
  return s.alone([&]() -> int32_t {
    std::u16string name;
    if (int32_t status = find_unused(s, view(index.name), &name)) return status;
    if (index.index_type != kXmlTemplate) return GXE_XML_INDEX_FIELD_FIXED;
    return why_not_changed(
        change_catalogue(s, "UPDATE kob_xml_indexes SET description = ?, tags = ? WHERE name = ?",
                         view(index.description), tags, name));
  });
}

int32_t delete_xml_template(Session& s, const Text& given) {
  return s.alone([&]() -> int32_t {
    std::u16string name;
    if (int32_t status = find_unused(s, given, &name)) return status;
    return why_not_changed(change_catalogue(s, "DELETE FROM kob_xml_indexes WHERE name = ?", name));
  });
}

void get_xml_template(Session& s, const Text& name) {
  std::optional<XmlIndex> index = find_template(s, name);
  s.answer(index ? GXE_SUCCESS : why_not_found(s, GXE_XML_INDEX_NOT_FOUND));
  if (index) s.pass(CH_write_xml_index, index->record());
}

void list_xml_templates(Session& s) {
  std::vector<XmlIndex> all;
  {
    Statement row = ask_catalogue(s, select_templates() + "ORDER BY name");
    while (row.ok() && row.step()) all.push_back(read_index(row, kXmlTemplate, 0));
  }
  s.answer(GXE_SUCCESS, static_cast<int32_t>(all.size()));
  for (XmlIndex& index : all) s.pass(CH_write_xml_index, index.record());
}

// --- Indexes of columns -------------------------------------------------------------------------

GX_XMLINDEXINFO* XmlIndex::record() {
  info.tags = tags.data();
  info.num_tags = static_cast<int32_t>(tags.size());
  return &info;
}

std::optional<XmlIndex> index_of_column(Session& s, std::u16string_view table,
                                        std::u16string_view column) {
  Statement row = ask_catalogue(
      s,
      "SELECT index_type, index_name, description, tags, '' FROM kob_xml_columns WHERE table_name "
      "= ? AND column_name = ?");
  if (!row.ok() || !row.bind(1, table).bind(2, column).step()) return std::nullopt;
  return read_index(row, static_cast<int32_t>(row.number(0)), 1);
}

int32_t set_index_of_column(Session& s, std::u16string_view table, std::u16string_view column,
                            const GX_XMLINDEXINFO* index) {
  std::optional<XmlIndex> known;
  if (index && index->index_type == kXmlTemplate) {
    known = find_template(s, view(index->name));
    if (!known) return why_not_found(s, GXE_XML_INDEX_NOT_FOUND);
    index = known->record();
  }
  if (int32_t status = change_catalogue(
          s, "DELETE FROM kob_xml_columns WHERE table_name = ? AND column_name = ?", table, column))
    return status;
  if (!index) return GXE_SUCCESS;
  const std::u16string tags = as_text(tags_of(*index));
  int32_t status = check_texts(*index, tags);
  if (!status) status = make_catalogue(s);
  if (!status) status = make_more_tables(s, kXmlTables);
  if (status) return status;
  return change_catalogue(
      s,
      "INSERT INTO kob_xml_columns (table_name, column_name, index_type, index_name, description, "
      "tags) VALUES (?, ?, ?, ?, ?, ?)",
      table, column, int64_t{index->index_type}, view(index->name), view(index->description), tags);
}

// --- Documents ----------------------------------------------------------------------------------

namespace {

using DocumentTags = std::vector<DocumentTag>;

int32_t read_tags(Session& s, const GX_XMLDOC& document, DocumentTags* tags) {
  const std::string_view text(document.text, static_cast<size_t>(std::max(document.length, 0)));
  std::optional<DocumentTags> found = tags_of_document(document_in_utf8(text));
  if (!found) return GXE_XML_SYNTAX;
  *tags = *std::move(found);
  if (tags->size() > kMostTags)
    return s.error(GXE_INVALID_PARAMETER, kMisuse, u"the document has more than 65536 tags");
  for (const DocumentTag& tag : *tags)
    if (from_utf8(tag.name).size() >= std::size(GX_XMLTAGINFO{}.name)) return GXE_TAG_NAME_TOO_LONG;
  return GXE_SUCCESS;
}

GX_XMLTAGINFO describe(const DocumentTag& tag, TagType type) {
  GX_XMLTAGINFO info{};
  record::set_tag(&info);
  put(info.name, from_utf8(tag.name));
  info.data_type = static_cast<int32_t>(type);
  return info;
}

// Can a tag that is described so have what the document has there?
bool holds(const GX_XMLTAGINFO& described, TagType type) {
  const auto takes = static_cast<TagType>(described.data_type);
  return described.is_excluded || type == TagType::kNone || takes == type ||
         takes == TagType::kText || takes == TagType::kWholeText;
}

}  // namespace

void describe_document(Session& s, const GX_XMLDOC& document, const GX_XMLINDEXINFO& index) {
  constexpr int32_t kAllTexts = 4;
  DocumentTags tags;
  const int32_t status = read_tags(s, document, &tags);
  XmlIndex made{index, {}};
  for (const DocumentTag& tag : tags) {
    const bool is_text = tag.type == TagType::kNone || index.index_type == kAllTexts;
    made.tags.push_back(describe(tag, is_text ? TagType::kText : tag.type));
  }
  s.answer(status);
  if (!status) s.pass(CH_write_xml_index, made.record());
}

void find_conflicts(Session& s, const GX_XMLDOC& document, const GX_XMLINDEXINFO& index) {
  DocumentTags tags;
  const int32_t status = read_tags(s, document, &tags);
  std::vector<GX_XMLTAGINFO> conflicts;
  std::map<std::u16string_view, const GX_XMLTAGINFO*> described;
  for (const GX_XMLTAGINFO& tag : tags_of(index)) described[view(tag.name)] = &tag;
  for (const DocumentTag& tag : tags) {
    const auto known = described.find(from_utf8(tag.name));
    if (known != described.end() && !holds(*known->second, tag.type))
      conflicts.push_back(describe(tag, tag.type));
  }
  s.answer_list(CH_write_xml_tag_array, conflicts, status);
}

// Databases keep these indexes true by themselves.
int32_t update_text_index(Session& s, const ColumnName& column) {
  const std::vector<std::u16string> indexed = find_fulltext_index(s, column.table).columns;
  const bool is_there = std::ranges::any_of(
      indexed, [&](const std::u16string& name) { return is_same_name(name, column.column); });
  return is_there ? GXE_SUCCESS : why_not_found(s, GXE_NO_FULLTEXT_INDEX);
}

const Commands kCommands = {
    {Command::XmlIndexCreate, served<create_xml_template>},
    {Command::XmlIndexAlter, served<alter_xml_template>},
    {Command::XmlIndexDelete, served<delete_xml_template>},
    {Command::XmlIndexGetByName, served<get_xml_template>},
    {Command::XmlIndexGetList, served<list_xml_templates>},
    {Command::XmlIndexUpdTextIndex, served<update_text_index>},
    {Command::GenerateXmlIndexFromDoc, served<describe_document>},
    {Command::XmlGetTagConflicts, served<find_conflicts>},
};

}  // namespace kob::store
