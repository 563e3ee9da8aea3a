// XML documents lie in columns like any other. No database here has schemas for them: these
// commands are refused, with what comes with them.
#include "base/protocol/xml_record.h"
#include "base/system/record_tags.h"
#include "own/database/columns.h"
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/schema_changes.h"
#include "server/store/tables/table_columns.h"
#include "server/store/tables/tables.h"
#include "server/store/tables/xml_indexes.h"

namespace kob::store {

namespace {

constexpr int32_t kLeastId = 1;  // of documents, which have none here

// What a client says of a column. `name` is the column that is there, or as it would be made.
struct XmlColumn {
  XmlColumn(Session& s, const GX_XMLCOLUMNINFO& info)
      : table(table_name(view(info.table_name))),
        name(column_name(s, table, view(info.column_name))),
        index(info.index),
        has_schema(info.xml_schema[0]) {}
  const std::u16string table, name;
  const GX_XMLINDEXINFO* const index;  // or null
  const bool has_schema;
};

// The place of a column of documents in its table, from 1. 0 for none, or for one of another type.
int32_t place_of_xml(Session& s, std::u16string_view table, std::u16string_view name) {
  const auto declaration = declaration_in(s, table, name);
  const bool is_there = declaration && type_of(to_utf8(*declaration)).kob_type == GX_XML_TYPE;
  return is_there ? place_of(columns_of(s, table), name) + 1 : 0;
}

int32_t create(Session& s, const XmlColumn& column) {
  if (!exists(s, column.table)) return GXE_TABLE_NOT_FOUND;
  if (place_of(columns_of(s, column.table), column.name) >= 0) return GXE_XML_COLUMN_EXISTS;
  GX_COLUMN_DEF definition{};
  definition.kob_type = GX_XML_TYPE;
  if (int32_t status = add_column(s, column.table, column.name, declaration_of(definition)))
    return status;
  return set_index_of_column(s, column.table, column.name, column.index);
}

// An index can become another, and nothing else.
int32_t alter(Session& s, const XmlColumn& column, int32_t minimum_id) {
  if (!place_of_xml(s, column.table, column.name)) return GXE_XML_COLUMN_NOT_FOUND;
  if (minimum_id != kLeastId) return GXE_XML_COLUMN_PROPERTY_FIXED;
  return set_index_of_column(s, column.table, column.name, column.index);
}

int32_t drop(Session& s, std::u16string_view table, std::u16string_view name) {
  if (!place_of_xml(s, table, name)) return GXE_XML_COLUMN_NOT_FOUND;
  {
    Statement row = s.database.prepare("SELECT 1 FROM " + quoted_table(table) + " WHERE " +
                                       quoted(name) + " IS NOT NULL LIMIT 1");
    if (row.step()) return GXE_XML_COLUMN_HAS_VALUES;
  }
  return drop_column(s, table, name);
}

}  // namespace

int32_t create_xml_column(Session& s, const GX_XMLCOLUMNINFO& info) {
  const XmlColumn column(s, info);
  if (column.has_schema) return GXE_DBMS_UNSUPPORTED;
  return s.alone([&] { return create(s, column); });
}

int32_t alter_xml_column(Session& s, const GX_XMLCOLUMNINFO& info) {
  const XmlColumn column(s, info);
  if (column.has_schema) return GXE_DBMS_UNSUPPORTED;
  return s.alone([&] { return alter(s, column, info.minimum_id); });
}

int32_t delete_xml_column(Session& s, const ColumnName& column) {
  return change_schema(s, [&] { return drop(s, column.table, column.column); });
}

void describe_xml_column(Session& s, const ColumnName& column) {
  const auto& [table, name] = column;
  GX_XMLCOLUMNINFO info{};
  record::set_tag(&info);
  info.id = place_of_xml(s, table, name);
  info.minimum_id = kLeastId;
  put(info.table_name, told_name(table));
  put(info.column_name, name);
  std::optional<XmlIndex> index;
  if (info.id) index = index_of_column(s, table, name);
  if (index) info.index = index->record();
  s.answer(info.id ? GXE_SUCCESS : GXE_XML_COLUMN_NOT_FOUND);
  if (info.id) s.pass(CH_write_xml_column, &info);
}

const Commands kCommands = {
    {Command::XmlColumnCreate, served<create_xml_column>},
    {Command::XmlColumnAlter, served<alter_xml_column>},
    {Command::XmlColumnDelete, served<delete_xml_column>},
    {Command::XmlColumnGetInfo, served<describe_xml_column>},
    {Command::XmlSchemaCreateKOB, refuse<GX_XMLSCHEMAINFO>},
    {Command::XmlSchemaGetInfo, refuse<Text>},
    {Command::XmlSchemaDelete, refuse<Text, int32_t>},
};

}  // namespace kob::store
