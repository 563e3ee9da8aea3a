// What applications know of a log file: its name, what its row ids belong to, how long it lives.
#include "client/layer/log_info.h"

#include "base/protocol/metadata_record.h"
#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/trace/traced.h"
#include "kob/log_file.h"

namespace kob {
namespace {

using Log = GX_LOGINFO;

using enum log_flag::Flag;
constexpr int32_t kTargets = kTable | kLayer | kUserColumn | kUuidColumn;

// In the order in which a record with several is read.
constexpr struct {
  int32_t type;
  log_flag::Flag flag;
} kTargetTypes[] = {{GX_LOGFILE_LAYER, kLayer},
                    {GX_LOGFILE_TABLE, kTable},
                    {GX_LOGFILE_USER_COLUMN, kUserColumn},
                    {GX_LOGFILE_UUID_COLUMN, kUuidColumn}};

int32_t create(Log** log) {
  if (int32_t status = record::create(log)) return status;
  (*log)->flags = kImmediate;
  return GXE_SUCCESS;
}

int32_t duplicate(const Log* source, Log* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  if (source != target) *target = *source;
  return GXE_SUCCESS;
}

void release(Log* log) {
  if (record::is_live(log)) record::release(log);
}

// The records are one block, to which the first pointer leads.
void free_list(Log** list, int32_t count) {
  if (!list || count < 1 || !record::is_live(list[0])) return;
  for (int32_t i = 1; i < count; ++i) std::memcpy(list[i]->tag, "gOl", 4);
  record::release(list[0]);
  std::free(list);
}

int32_t get_target(const Log* log, int32_t* type, WChar* table, WChar* column) {
  if (int32_t status = record::check(log)) return status;
  if (!type || !table || !column) return GXE_NULL_POINTER;
  for (const auto& target : kTargetTypes) {
    if (!(log->flags & target.flag)) continue;
    *type = target.type;
    break;
  }
  put({table, 420}, view(log->table_name));
  return put({column, 129}, view(log->spatial_column).substr(0, 128));
}

int32_t set_target(Log* log, int32_t type, const WChar* table, const WChar* column) {
  if (int32_t status = record::check(log)) return status;
  if (!table) return GXE_NULL_POINTER;
  int32_t flag = 0;
  for (const auto& target : kTargetTypes)
    if (target.type == type) flag = target.flag;
  const bool is_table = type == GX_LOGFILE_TABLE;
  if (!flag || (!is_table && view(column).empty()) || view(column).size() > 128 ||
      view(table).size() > kMaxTableName)
    return GXE_INVALID_PARAMETER;
  log->flags = (log->flags & (kPersistent | kImmediate)) | flag;
  put(log->table_name, view(table));
  return put(log->spatial_column, is_table ? TextView() : view(column));
}

int32_t get_delete_mode(const Log* log, int32_t* mode) {
  if (int32_t status = record::check(log)) return status;
  if (!mode) return GXE_NULL_POINTER;
  *mode = log->flags & kImmediate ? GX_LOGFILE_DELETE_MODE_IMMEDIATE : GX_LOGFILE_DELETE_MODE_DEFER;
  return GXE_SUCCESS;
}

int32_t set_delete_mode(Log* log, int32_t mode) {
  if (int32_t status = record::check(log)) return status;
  if (mode != GX_LOGFILE_DELETE_MODE_IMMEDIATE && mode != GX_LOGFILE_DELETE_MODE_DEFER)
    return GXE_INVALID_PARAMETER;
  log->flags = mode ? log->flags | kImmediate : log->flags & ~kImmediate;
  return GXE_SUCCESS;
}

// The delete mode by its name, any other value as a number.
void show_mode(int32_t mode, trace::Direction direction) {
  const char* name = mode == GX_LOGFILE_DELETE_MODE_IMMEDIATE ? "GX_LOGFILE_DELETE_MODE_IMMEDIATE"
                     : mode == GX_LOGFILE_DELETE_MODE_DEFER   ? "GX_LOGFILE_DELETE_MODE_DEFER"
                                                              : nullptr;
  const trace::Line line = name ? trace::line("delete_mode", name, direction)
                                : trace::line("delete_mode", mode, direction);
  line.write(line);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_loginfo_get_persistence(const GX_LOGINFO* loginfo, int32_t* persistence) {
  if (int32_t status = record::check(loginfo)) return status;
  if (!persistence) return GXE_NULL_POINTER;
  *persistence = loginfo->flags & kPersistent ? GX_LOGFILE_PERSISTENT : GX_LOGFILE_TEMPORARY;
  return GXE_SUCCESS;
}
int32_t GXS_loginfo_set_persistence(GX_LOGINFO* loginfo, int32_t persistence) {
  if (int32_t status = record::check(loginfo)) return status;
  if (persistence == GX_LOGFILE_PERSISTENT) {
    loginfo->flags |= kPersistent;
  } else if (persistence == GX_LOGFILE_TEMPORARY) {
    loginfo->flags &= kTargets | kImmediate;
  } else {
    return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

int32_t GX_loginfo_create(GX_LOGINFO** loginfo) {
  return TRACED(create(loginfo), NEW(loginfo));
}
int32_t GX_loginfo_duplicate(const GX_LOGINFO* src_loginfo, GX_LOGINFO* dst) {
  return TRACED(duplicate(src_loginfo, dst), IN(src_loginfo), OUT(dst));
}
void GX_loginfo_free(GX_LOGINFO* loginfo) {
  TRACED(release(loginfo), ADR(loginfo));
}
void GX_loginfo_free_list(GX_LOGINFO** loginfo_list, int32_t count) {
  TRACED(free_list(loginfo_list, count), ADR(loginfo_list), IN(count));
}
int32_t GX_loginfo_get_id(const GX_LOGINFO* loginfo, int32_t* log_id) {
  return TRACED(record::get(loginfo, &Log::logfile_id, log_id), ADR(loginfo), OUT(log_id));
}

int32_t GX_loginfo_get_nameW(const GX_LOGINFO* loginfo, WChar* name) {
  return TRACED(record::get(loginfo, &Log::logfile_name, name), ADR(loginfo), OUT(name));
}
int32_t GX_loginfo_get_name(const GX_LOGINFO* loginfo, char* name) {
  return call_narrow<420>(name, [&](WChar* wide) { return GX_loginfo_get_nameW(loginfo, wide); });
}
int32_t GX_loginfo_set_nameW(GX_LOGINFO* loginfo, const WChar* name) {
  return TRACED(record::set(loginfo, &Log::logfile_name, name), ADR(loginfo), IN(name));
}
int32_t GX_loginfo_set_name(GX_LOGINFO* loginfo, const char* name) {
  return call_wide(GX_loginfo_set_nameW, loginfo, NarrowText{name ? name : ""});
}
int32_t GX_loginfo_get_target_objectW(const GX_LOGINFO* loginfo, int32_t* target_type,
                                      WChar* table_specifier, WChar* spatial_column) {
  return TRACED(get_target(loginfo, target_type, table_specifier, spatial_column), ADR(loginfo),
                OUT(target_type), OUT(table_specifier), OUT(spatial_column));
}
int32_t GX_loginfo_get_target_object(const GX_LOGINFO* loginfo, int32_t* target_type,
                                     char* table_specifier, char* spatial_column) {
  if (!table_specifier || !spatial_column) return GXE_NULL_POINTER;
  WChar table[420] = {}, column[129] = {};
  int32_t status = GX_loginfo_get_target_objectW(loginfo, target_type, table, column);
  if (!status) status = put_narrow({table_specifier, 420}, view(table));
  return status ? status : put_narrow({spatial_column, 129}, view(column));
}
int32_t GX_loginfo_set_target_objectW(GX_LOGINFO* loginfo, int32_t target_type,
                                      const WChar* table_specifier, const WChar* spatial_column) {
  return TRACED(set_target(loginfo, target_type, table_specifier, spatial_column), ADR(loginfo),
                IN(target_type), IN(table_specifier), IN(spatial_column));
}
int32_t GX_loginfo_set_target_object(GX_LOGINFO* loginfo, int32_t target_type,
                                     const char* table_specifier, const char* spatial_column) {
  return call_wide(GX_loginfo_set_target_objectW, loginfo, target_type,
                   NarrowText{table_specifier ? table_specifier : ""},
                   NarrowText{spatial_column ? spatial_column : ""});
}

int32_t GX_loginfo_get_delete_mode(const GX_LOGINFO* loginfo, int32_t* delete_mode) {
  return TRACED(get_delete_mode(loginfo, delete_mode), ADR(loginfo),
                trace::after([&] { show_mode(*delete_mode, trace::kOutput); }));
}
int32_t GX_loginfo_set_delete_mode(GX_LOGINFO* loginfo, int32_t delete_mode) {
  return TRACED(set_delete_mode(loginfo, delete_mode), ADR(loginfo),
                trace::before([&] { show_mode(delete_mode, trace::kInput); }));
}
int32_t GX_loginfo_is_persistent(const GX_LOGINFO* loginfo) {
  return TRACED(int32_t{record::is_live(loginfo) && (loginfo->flags & kPersistent)}, ADR(loginfo));
}
int32_t GX_loginfo_set_persistence(GX_LOGINFO* loginfo, int32_t is_persistent) {
  return TRACED(GXS_loginfo_set_persistence(
                    loginfo, is_persistent ? GX_LOGFILE_PERSISTENT : GX_LOGFILE_TEMPORARY),
                ADR(loginfo), IN_AS(bool, is_persistent));
}
