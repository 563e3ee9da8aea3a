// Columns of XML documents: their descriptions, and commands of the server.
#include "kob/xml_column.h"

#include <memory>
#include <utility>

#include "base/protocol/xml_record.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/request.h"
#include "client/table/record_texts.h"
#include "client/table/xml_index_info.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using XmlColumn = GX_XMLCOLUMNINFO;

// Others belong to the server, and stay as it sends them.
enum Flag : int32_t { kUncompress = 0x2, kAltersIndex = 0x20, kStorage2 = 0x40, kStorage1 = 0x80 };
constexpr size_t kMaxXmlColumn = 128, kMaxXmlKeyword = 31, kMaxSchema = 999;

struct FreeIndex {
  void operator()(GX_XMLINDEXINFO* index) const {
    drop_tags(index);
    record::release(index);
  }
};
using OwnIndex = std::unique_ptr<GX_XMLINDEXINFO, FreeIndex>;

int32_t copy_index(const GX_XMLINDEXINFO* index, OwnIndex* copy) {
  GX_XMLINDEXINFO* made = nullptr;
  if (int32_t status = record::create(&made)) return status;
  copy->reset(made);
  const int32_t status = GXS_xmlindexinfo_copy(index, made);
  record::set_tag(made);
  return status;
}

int32_t create(XmlColumn** column) {
  const int32_t status = record::create(column);
  if (!status) (*column)->minimum_id = 1;
  return status;
}
void release(XmlColumn* column) {
  if (!record::is_live(column)) return;
  OwnIndex(std::exchange(column->index, nullptr));
  record::release(column);
}

int32_t get_names(const XmlColumn* column, WChar* table, WChar* name) {
  if (int32_t status = record::check(column)) return status;
  if (!table || !name) return GXE_NULL_POINTER;
  put({table, kMaxTableName + 1}, view(column->table_name));
  return put({name, kMaxXmlColumn + 1}, view(column->column_name));
}
int32_t set_names(XmlColumn* column, const WChar* table, const WChar* name) {
  if (int32_t status = record::check(column)) return status;
  if (!table || !name) return GXE_NULL_POINTER;
  if (int32_t status = check_table_name(table)) return status;
  if (!*name || view(name).size() > kMaxXmlColumn) return GXE_INVALID_PARAMETER;
  put(column->table_name, view(table));
  return put(column->column_name, view(name));
}

int32_t set_minimum_id(XmlColumn* column, int32_t id) {
  if (int32_t status = record::check(column)) return status;
  if (id < 1) return GXE_INVALID_PARAMETER;
  column->minimum_id = id;
  return GXE_SUCCESS;
}

int32_t get_storage(const XmlColumn* column, int32_t* type) {
  if (int32_t status = record::check(column)) return status;
  if (!type) return GXE_NULL_POINTER;
  if (column->flags & (kStorage1 | kStorage2)) *type = column->flags & kStorage1 ? 1 : 2;
  return GXE_SUCCESS;
}
int32_t set_storage(XmlColumn* column, int32_t type) {
  if (int32_t status = record::check(column)) return status;
  if (type != 1 && type != 2) return GXE_INVALID_PARAMETER;
  column->flags |= type == 1 ? kStorage1 : kStorage2;
  return GXE_SUCCESS;
}
int32_t set_uncompress(XmlColumn* column) {
  if (int32_t status = record::check(column)) return status;
  column->flags |= kUncompress;
  return GXE_SUCCESS;
}
int32_t has(const XmlColumn* column, int32_t flag) {
  return record::is_live(column) && (column->flags & flag);
}

int32_t set_index(XmlColumn* column, const GX_XMLINDEXINFO* index) {
  if (int32_t status = record::check(column)) return status;
  if (index)
    if (int32_t status = record::check(index)) return status;
  OwnIndex copy;
  const int32_t status = index ? copy_index(index, &copy) : GXE_SUCCESS;
  if (status) copy.reset();
  OwnIndex(std::exchange(column->index, copy.release()));
  return status;
}
int32_t get_index(const XmlColumn* column, GX_XMLINDEXINFO* index) {
  if (int32_t status = record::check(column)) return status;
  if (int32_t status = record::check(index)) return status;
  return column->index ? GXS_xmlindexinfo_copy(column->index, index) : GXE_SUCCESS;
}

// --- Columns of the database ---

constexpr int32_t kFirstXmlRelease = 90000;

int32_t store(GX_CONNECTION* handle, Command command, const XmlColumn* column) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(column)) return status;
    if (int32_t status = r.needs(kFirstXmlRelease)) return status;
    if (int32_t status =
            GXS_verify_column_name_length(column->column_name, r.connection().column_names.allowed))
      return status;
    return r.call(command,
                  sent([&](CHANLSYS* channel) { return CH_write_xml_column(channel, column); }));
  });
}
int32_t check_names(const Request& r, const WChar* table, const WChar* column) {
  const int32_t status = check_table_and_column(table, column, r.connection().column_names.dbms);
  return status ? status : r.needs(kFirstXmlRelease);
}
int32_t remove(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(r, table, column);
    return status ? status : r.call(Command::XmlColumnDelete, table, column);
  });
}
int32_t get_info(GX_CONNECTION* handle, const WChar* table, const WChar* column, XmlColumn* info) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(info)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    return r.call(Command::XmlColumnGetInfo, table, column,
                  received([&](CHANLSYS* channel) { return CH_read_xml_column(channel, info); }));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_initialize_xmlcolumn(GX_XMLCOLUMNINFO* xmlcolumn) {
  if (!xmlcolumn) return GXE_NULL_POINTER;
  *xmlcolumn = {};
  record::set_tag(xmlcolumn);
  xmlcolumn->minimum_id = 1;
  return GXE_SUCCESS;
}
int32_t GXS_xmlcolumninfo_duplicate(const GX_XMLCOLUMNINFO* source, GX_XMLCOLUMNINFO* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  if (source == target) return GXE_SUCCESS;
  OwnIndex copy;
  const int32_t status = source->index ? copy_index(source->index, &copy) : GXE_SUCCESS;
  if (status) copy.reset();
  // A target that was copied as bytes has the source's own.
  if (target->index != source->index) OwnIndex(std::exchange(target->index, nullptr));
  *target = *source;
  target->index = copy.release();
  return status;
}

int32_t GX_xmlcolumninfo_create(GX_XMLCOLUMNINFO** xmlcolumn) {
  return TRACED(create(xmlcolumn), NEW(xmlcolumn));
}
void GX_xmlcolumninfo_free(GX_XMLCOLUMNINFO* xmlcolumn) {
  TRACED(release(xmlcolumn), ADR(xmlcolumn));
}
int32_t GX_xmlcolumninfo_get_id(const GX_XMLCOLUMNINFO* xmlcolumn, int32_t* xmlcolumn_id) {
  return TRACED(record::get(xmlcolumn, &GX_XMLCOLUMNINFO::id, xmlcolumn_id), ADR(xmlcolumn),
                OUT(xmlcolumn_id));
}
int32_t GX_xmlcolumninfo_get_creation_keywordW(const GX_XMLCOLUMNINFO* xmlcolumn,
                                               WChar* config_keyword) {
  return TRACED(
      get_name(xmlcolumn, &GX_XMLCOLUMNINFO::config_keyword, config_keyword, kMaxXmlKeyword),
      ADR(xmlcolumn), OUT(config_keyword));
}
int32_t GX_xmlcolumninfo_get_creation_keyword(const GX_XMLCOLUMNINFO* xmlcolumn,
                                              char* config_keyword) {
  return call_narrow<32>(config_keyword, [&](WChar* wide) {
    return GX_xmlcolumninfo_get_creation_keywordW(xmlcolumn, wide);
  });
}
int32_t GX_xmlcolumninfo_set_creation_keywordW(GX_XMLCOLUMNINFO* xmlcolumn,
                                               const WChar* config_keyword) {
  return TRACED(
      set_name(xmlcolumn, &GX_XMLCOLUMNINFO::config_keyword, config_keyword, kMaxXmlKeyword),
      ADR(xmlcolumn), IN(config_keyword));
}
int32_t GX_xmlcolumninfo_set_creation_keyword(GX_XMLCOLUMNINFO* xmlcolumn,
                                              const char* config_keyword) {
  return call_wide(GX_xmlcolumninfo_set_creation_keywordW, xmlcolumn,
                   NarrowText{config_keyword, kMaxXmlKeyword});
}
int32_t GX_xmlcolumninfo_get_xml_columnW(const GX_XMLCOLUMNINFO* xmlcolumn, WChar* table,
                                         WChar* column_name) {
  return TRACED(get_names(xmlcolumn, table, column_name), ADR(xmlcolumn), OUT(table),
                OUT(column_name));
}
int32_t GX_xmlcolumninfo_get_xml_column(const GX_XMLCOLUMNINFO* xmlcolumn, char* table,
                                        char* column_name) {
  if (!table || !column_name) return GXE_NULL_POINTER;
  WChar wide_table[kMaxTableName + 1] = u"", wide_column[kMaxXmlColumn + 1] = u"";
  if (int32_t status = GX_xmlcolumninfo_get_xml_columnW(xmlcolumn, wide_table, wide_column))
    return status;
  const int32_t status = put_narrow({table, kMaxTableName + 1}, view(wide_table));
  return status ? status : put_narrow({column_name, kMaxXmlColumn + 1}, view(wide_column));
}
int32_t GX_xmlcolumninfo_set_xml_columnW(GX_XMLCOLUMNINFO* xmlcolumn, const WChar* table,
                                         const WChar* column_name) {
  return TRACED(set_names(xmlcolumn, table, column_name), ADR(xmlcolumn), IN(table),
                IN(column_name));
}
int32_t GX_xmlcolumninfo_set_xml_column(GX_XMLCOLUMNINFO* xmlcolumn, const char* table,
                                        const char* column_name) {
  return call_wide(GX_xmlcolumninfo_set_xml_columnW, xmlcolumn, NarrowText{table, kMaxTableName},
                   NarrowText{column_name, kMaxXmlColumn});
}
int32_t GX_xmlcolumninfo_get_xml_schemaW(const GX_XMLCOLUMNINFO* xmlcolumn, WChar* schema_name) {
  return TRACED(get_name(xmlcolumn, &GX_XMLCOLUMNINFO::xml_schema, schema_name, kMaxSchema),
                ADR(xmlcolumn), OUT(schema_name));
}
int32_t GX_xmlcolumninfo_get_xml_schema(const GX_XMLCOLUMNINFO* xmlcolumn, char* schema_name) {
  return call_narrow<kMaxSchema + 1>(
      schema_name, [&](WChar* wide) { return GX_xmlcolumninfo_get_xml_schemaW(xmlcolumn, wide); });
}
int32_t GX_xmlcolumninfo_set_xml_schemaW(GX_XMLCOLUMNINFO* xmlcolumn, const WChar* xml_schema) {
  return TRACED(set_name(xmlcolumn, &GX_XMLCOLUMNINFO::xml_schema, xml_schema, kMaxSchema),
                ADR(xmlcolumn), IN(xml_schema));
}
int32_t GX_xmlcolumninfo_set_xml_schema(GX_XMLCOLUMNINFO* xmlcolumn, const char* xml_schema) {
  return call_wide(GX_xmlcolumninfo_set_xml_schemaW, xmlcolumn, NarrowText{xml_schema, kMaxSchema});
}
int32_t GX_xmlcolumninfo_get_minimum_id(const GX_XMLCOLUMNINFO* xmlcolumn, int32_t* minimum_id) {
  return TRACED(record::get(xmlcolumn, &GX_XMLCOLUMNINFO::minimum_id, minimum_id), ADR(xmlcolumn),
                OUT(minimum_id));
}
int32_t GX_xmlcolumninfo_set_minimum_id(GX_XMLCOLUMNINFO* xmlcolumn, int32_t minimum_id) {
  return TRACED(set_minimum_id(xmlcolumn, minimum_id), ADR(xmlcolumn), IN(minimum_id));
}
int32_t GX_xmlcolumninfo_get_storage_type(const GX_XMLCOLUMNINFO* xmlcolumn,
                                          int32_t* storage_type) {
  return TRACED(get_storage(xmlcolumn, storage_type), ADR(xmlcolumn), OUT(storage_type));
}
int32_t GX_xmlcolumninfo_set_storage_type(GX_XMLCOLUMNINFO* xmlcolumn, int32_t storage_type) {
  return TRACED(set_storage(xmlcolumn, storage_type), ADR(xmlcolumn), IN(storage_type));
}
int32_t GX_xmlcolumninfo_set_uncompress_mode(GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(set_uncompress(xmlcolumn), ADR(xmlcolumn));
}
int32_t GX_xmlcolumninfo_is_in_uncompress_mode(const GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(has(xmlcolumn, kUncompress), ADR(xmlcolumn));
}
int32_t GX_xmlcolumninfo_is_in_alter_index_mode(const GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(has(xmlcolumn, kAltersIndex), ADR(xmlcolumn));
}
int32_t GX_xmlcolumninfo_has_index(const GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(int32_t{record::is_live(xmlcolumn) && xmlcolumn->index}, ADR(xmlcolumn));
}
int32_t GX_xmlcolumninfo_set_index(GX_XMLCOLUMNINFO* xmlcolumn, const GX_XMLINDEXINFO* index) {
  return TRACED(set_index(xmlcolumn, index), ADR(xmlcolumn), IN(index));
}
int32_t GX_xmlcolumninfo_get_index(const GX_XMLCOLUMNINFO* xmlcolumn, GX_XMLINDEXINFO* index) {
  return TRACED(get_index(xmlcolumn, index), ADR(xmlcolumn), OUT(index));
}

int32_t GX_xmlcolumn_create(GX_CONNECTION* handle, const GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(store(handle, Command::XmlColumnCreate, xmlcolumn), ADR(handle), IN(xmlcolumn));
}
int32_t GX_xmlcolumn_alter(GX_CONNECTION* handle, const GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(store(handle, Command::XmlColumnAlter, xmlcolumn), ADR(handle), IN(xmlcolumn));
}
int32_t GX_xmlcolumn_deleteW(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return TRACED(remove(handle, table, column), ADR(handle), IN(table), IN(column));
}
int32_t GX_xmlcolumn_delete(GX_CONNECTION* handle, const char* table, const char* column) {
  return call_wide(GX_xmlcolumn_deleteW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{column, kMaxXmlColumn});
}
int32_t GX_xmlcolumn_get_infoW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                               GX_XMLCOLUMNINFO* xmlcolumn) {
  return TRACED(get_info(handle, table, column, xmlcolumn), ADR(handle), IN(table), IN(column),
                OUT(xmlcolumn));
}
int32_t GX_xmlcolumn_get_info(GX_CONNECTION* handle, const char* table, const char* column,
                              GX_XMLCOLUMNINFO* xmlcolumn) {
  return call_wide(GX_xmlcolumn_get_infoW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{column, kMaxXmlColumn}, xmlcolumn);
}
