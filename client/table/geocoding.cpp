// Rules of geocoding, which are files in a table of the engine's; and what no server does any more.
#include "client/table/geocoding.h"

#include <memory>

#include "base/system/names.h"
#include "client/connection/handles.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/database.h"
#include "kob/locator.h"
#include "kob/query.h"
#include "kob/stream.h"
#include "kob/table.h"

namespace kob {
namespace {

struct Rule {
  Text style, type;
};

Text lowered(TextView text) {
  Text lower(text);
  for (WChar& unit : lower)
    if (unit >= u'A' && unit <= u'Z') unit += u'a' - u'A';
  return lower;
}

// "C:\rules\us_addr.stn" is of the style "us_addr" and the type "stn".
Rule rule_of(TextView file) {
  file = file.substr(file.find_last_of(u"/\\") + 1);
  const size_t dot = file.rfind(u'.');
  const TextView type = dot == file.npos ? TextView() : file.substr(dot + 1);
  return {lowered(file.substr(0, dot)), lowered(type)};
}

int32_t define(GX_STREAM* stream, const Text& table, const Rule& rule) {
  GX_QUERYINFO* made = nullptr;
  if (int32_t status = GX_queryinfo_create(&made)) return status;
  const std::unique_ptr<GX_QUERYINFO, decltype(&GX_queryinfo_free)> query(made, GX_queryinfo_free);
  const WChar *tables[] = {table.c_str()}, *columns[] = {u"DATA"};
  const Text where = u"STYLE = " + as_literal(rule.style) + u" AND TYPE = " + as_literal(rule.type);
  int32_t status = GX_queryinfo_set_tablesW(made, 1, tables, nullptr);
  if (!status) status = GX_queryinfo_set_columnsW(made, 1, columns);
  if (!status) status = GX_queryinfo_set_where_clauseW(made, where.c_str());
  return status ? status : GX_stream_query_with_info(stream, made);
}

int32_t export_rule(GX_CONNECTION* handle, const WChar* file, GXS_RULE_WRITER writer,
                    void* context) {
  if (!file || !writer) return GXE_NULL_POINTER;
  WChar table[1024] = {};
  if (int32_t status = GXS_connection_get_gcdrule_table_name(handle, table)) return status;
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(handle, &made)) return status;
  const std::unique_ptr<GX_STREAM, decltype(&GX_stream_free)> stream(made, GX_stream_free);
  int32_t status = define(made, table, rule_of(view(file)));
  if (!status) status = GX_stream_execute(made);
  if (!status) status = GX_stream_fetch(made);
  if (status) return status == GXE_STREAM_FINISHED ? GXE_GEOCODING_RULE_NOT_FOUND : status;
  GX_BLOB_INFO blob{};
  status = GX_stream_get_blob(made, 1, &blob);
  const std::unique_ptr<GX_BLOB_INFO, decltype(&GX_blob_free)> owner(&blob, GX_blob_free);
  if (!status) status = GX_stream_fetch(made);
  if (!status) return GXE_FAILED;  // which of the two is meant?
  if (status != GXE_STREAM_FINISHED) return status;
  const int32_t written = writer(blob.blob_buffer, 1, blob.blob_length, context);
  return written < blob.blob_length ? GXE_FILE_IO : GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_connection_get_gcdrule_table_name(GX_CONNECTION* connection, WChar* table_name) {
  WChar database[420] = {}, owner[420] = {};
  if (int32_t status = GX_connection_get_admin_databaseW(connection, database)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(connection, owner)) return status;
  return GX_table_make_qualified_nameW(connection, database, owner, u"GCDRULES", nullptr,
                                       table_name);
}
int32_t GXS_connection_export_gcdrule_file_proc(GX_CONNECTION* connection, const WChar* file_name,
                                                GXS_RULE_WRITER writer, void* context) {
  return trace::detail::guarded(
      [&] { return export_rule(connection, file_name, writer, context); });
}

// Callers from before still find these functions.
#define UNSUPPORTED(name)   \
  int32_t name(...) {       \
    return GXE_UNSUPPORTED; \
  }
#define WITHOUT_WORK(name) \
  void name(...) {}
KOB_GONE_FUNCTIONS(UNSUPPORTED, WITHOUT_WORK)
