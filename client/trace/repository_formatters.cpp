// Formatters of layers, registrations, locks, logs, states, versions and branches.
#include "base/protocol/registration_record.h"
#include "base/system/date.h"
#include "base/system/format.h"
#include "client/trace/lineage.h"
#include "client/trace/record_lines.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

constexpr NamedValue kPrivileges[] = {{GX_SELECT_PRIVILEGE, "SELECT "},
                                      {GX_UPDATE_PRIVILEGE, "UPDATE "},
                                      {GX_INSERT_PRIVILEGE, "INSERT "},
                                      {GX_DELETE_PRIVILEGE, "DELETE "}};
constexpr NamedValue kShapeTypes[] = {
    {GX_NIL_TYPE_MASK, "NIL "},   {GX_POINT_TYPE_MASK, "POINT "},
    {GX_LINE_TYPE_MASK, "LINE "}, {GX_SIMPLE_LINE_TYPE_MASK, "SIMPLE_LINE "},
    {GX_AREA_TYPE_MASK, "AREA "}, {GX_MULTIPART_TYPE_MASK, "MULTI_PART "}};
constexpr NamedValue kLayerLocks[] = {{1, "GX_READ_LOCK"}, {2, "GX_WRITE_LOCK"}};
constexpr NamedValue kTableLocks[] = {{1, "GX_TABLE_SHARED_SCHEMA_LOCK"},
                                      {2, "GX_TABLE_EXCLUSIVE_SCHEMA_LOCK"}};
constexpr NamedValue kVersionLocks[] = {{0, "GX_VERSION_SHARED_LOCK"},
                                        {1, "GX_VERSION_EXCLUSIVE_LOCK"},
                                        {2, "GX_VERSION_EXCLUSIVE_AUTOLOCK"}};
constexpr NamedValue kObjectLocks[] = {{0, "GX_OBJECTLOCK_SHARED_LOCK"},
                                       {1, "GX_OBJECTLOCK_EXCLUSIVE_LOCK"},
                                       {2, "GX_OBJECTLOCK_EXCLUSIVE_AUTOLOCK"},
                                       {99, "GX_OBJECTLOCK_NO_LOCK_SET"}};
constexpr NamedValue kApplications[] = {{1, "User"}, {999, "Gavrik Internal"}, {1001, "Mapvault"}};
constexpr NamedValue kLockModes[] = {
    {0, "GX_LOCKINFO_LOCK_MODE_NO_LOCK_SET"}, {1, "GX_LOCKINFO_LOCK_MODE_SHARED"},
    {2, "GX_LOCKINFO_LOCK_MODE_EXCLUSIVE"},   {3, "GX_LOCKINFO_LOCK_MODE_MARKED"},
    {4, "GX_LOCKINFO_LOCK_MODE_SHARED_AUTO"}, {5, "GX_LOCKINFO_LOCK_MODE_EXCLUSIVE_AUTO"},
    {6, "GX_LOCKINFO_LOCK_MODE_UPDATE"},      {7, "GX_LOCKINFO_LOCK_MODE_SHARED_AREA"},
    {8, "GX_LOCKINFO_LOCK_MODE_UPDATE_AREA"}};
constexpr NamedValue kLockedObjects[] = {
    {0, "GX_LOCKINFO_OBJECT_TYPE_UNKNOWN"}, {1, "GX_LOCKINFO_OBJECT_TYPE_LAYER"},
    {2, "GX_LOCKINFO_OBJECT_TYPE_OBJECT"},  {3, "GX_LOCKINFO_OBJECT_TYPE_SCHEMA"},
    {4, "GX_LOCKINFO_OBJECT_TYPE_STATE"},   {5, "GX_LOCKINFO_OBJECT_TYPE_STATETREE"},
    {6, "GX_LOCKINFO_OBJECT_TYPE_VERSION"}};

// The names of all flags that are set.
template <size_t N>
std::string names_of(const NamedValue (&names)[N], uint32_t flags) {
  std::string text;
  for (const NamedValue& n : names) {
    if (flags & n.value) text += n.name;
  }
  return text;
}

// Moments are told in their parts, months from 0 and years from 1900, as programs hold them.
void parts(const Fields& f, const GX_TM& date) {
  f("sec", date.tm_sec);
  f("min", date.tm_min);
  f("hour", date.tm_hour);
  f("day", date.tm_mday);
  f("month", date.tm_mon);
  f("year", date.tm_year);
}

void ole_moment(const char* name, double date) {
  GX_TM moment{};
  int32_t milliseconds = 0;
  GXS_TmFromOleDate(date, &milliseconds, &moment);
  write("%s", name);
  const Fields f(28, 42);
  f("fsecs", milliseconds);
  parts(f, moment);
}

void bounds(const char* name, const GX_ENVELOPE& e, const Fields& f, const char* after = "\n") {
  write("%s", name);
  f("minx", e.minx, after);
  f("miny", e.miny, after);
  f("maxx", e.maxx, after);
  f("maxy", e.maxy, after);
}

std::string time_text(int64_t seconds, const char* pattern) {
  char text[64];
  GXS_timestr(seconds, text, sizeof text, pattern);
  return text;
}

}  // namespace

void kob::trace::write_moment(const char* name, int64_t seconds, bool utc) {
  GX_TM moment{};
  utc ? GXS_gmtime(&seconds, &moment) : GXS_localtime(&seconds, &moment);
  write("%s", name);
  parts(Fields(28, 42), moment);
}
const char* kob::trace::table_lock_name(int32_t type) {
  return name_of(kTableLocks, type);
}
const char* kob::trace::version_lock_name(int32_t type) {
  return name_of(kVersionLocks, type);
}

KOB_TRACED_LINES(layerinfo, GX_LAYERINFO) {
  const Fields f(24, 47);
  f("layer_id", r.layer_id);
  f("description", r.description);
  f("privileges", names_of(kPrivileges, r.privileges));
  f("optimal array size", r.array_size);
  f("coordref", static_cast<const void*>(r.coordref));
  bounds("                        envelope:              \n", r.envelope, Fields(28, 47), " \n");
  f("grid_sizes", format("%.5f %.5f %.5f", r.grid_sizes[0], r.grid_sizes[1], r.grid_sizes[2]));
  f("sparse grids", r.options & GX_LAYER_SPARSE_GRIDS ? "Yes" : "No");
  f("minimum_id", r.minimum_id);
  f("shape_types", names_of(kShapeTypes, r.eflags));
  f("eflags", format("0x%8x", r.eflags));
  f("table", r.table);
  f("spatial_column", r.spatial_column);
  f("secondary_coordref", static_cast<const void*>(r.secondary_coordref));
}

KOB_TRACED_LINES(layer_stats, GX_LAYER_STATS) {
  const Fields f(24, 46);
  f("layer_id", r.layer_id);
  f("NILs", r.NILs);
  f("POINTs", r.POINTs);
  f("MultiPOINTs", r.MultiPOINTs);
  f("LINEs", r.LINEs);
  f("MultiLINEs", r.MultiLINEs);
  f("SIMPLE_LINEs", r.SIMPLE_LINEs);
  f("MultiSIMPLE_LINEs", r.MultiSIMPLE_LINEs);
  f("AREAs", r.AREAs);
  f("MultiAREAs", r.MultiAREAs);
  f("TotalFeatures", r.TotalFeatures);
  bounds("                        bounds:               \n", r.bounds, Fields(28, 46));
  f("lastModified", r.lastModified);
  f("minFid", r.minFid);
  f("maxFid", r.maxFid);
  f("minPoints", r.minPoints);
  f("maxPoints", r.maxPoints);
  f("minArea", r.minArea);
  f("maxArea", r.maxArea);
  f("minLength", r.minLength);
  f("maxLength", r.maxLength);
  f("averagePoints", r.averagePoints);
  f("averageArea", r.averageArea);
  f("averageLength", r.averageLength);
}

KOB_TRACED_LINES(layer_locks, GX_LAYER_LOCKS) {
  const Fields f(24, 38);
  f("username", r.username);
  f("lock_type", name_of(kLayerLocks, r.lock_type));
  bounds("                        bounds:       \n", r.envelope, Fields(28, 38));
}
KOB_TRACED_LINES(table_lock, GX_TABLE_LOCK) {
  const Fields f(24, 38);
  f("username", r.username);
  f("lock_type", table_lock_name(r.lock_type));
}
KOB_TRACED_LINES(version_lock, GX_VERSION_LOCK) {
  const Fields f(24, 38);
  f("username", r.username);
  f("lock_type", version_lock_name(r.lock_type));
}

KOB_TRACED_LINES(reginfo, GX_REGINFO) {
  const Fields f(24, 45);
  f("table_name", r.table_name);
  f("privileges", r.privileges);
  f("config_keyword", r.config_keyword);
  f("description", r.description);
  f("reg_id", r.reg_id);
  f("minimum_id", r.minimum_id);
  f("registration_date", time_text(r.registration_date, "%a %Y-%m-%d %I:%M:%S %p"), " \n");
  f("Object_Flags", format("%llX", r.object_flags));
  if (r.object_flags & registration_flag::kRowId) f("rowid_column", r.rowid_column);
  if ((r.object_flags & registration_flag::kMultiversion) && r.imv_view_name[0])
    line("                        imv_view_name:        ", r.imv_view_name);
}

KOB_TRACED_LINES(metadatainfo, GX_METADATAINFO) {
  const Fields f(24, 47);
  f("record_id", r.record_id);
  f("object_name", r.object_name);
  f("object_owner", r.object_owner);
  f("object_type", r.object_type);
  line("                        class_name:             ", r.class_name);
  f("property", r.property);
  f("value", r.value);
  f("description", r.description);
  write("                        date:    \n");
  const int64_t seconds = r.date;
  GX_TM date{};
  GXS_localtime(&seconds, &date);
  f("sec", date.tm_sec);
  f("min", date.tm_min);
  f("hour", date.tm_hour);
  f("day", date.tm_mday);
}

KOB_TRACED_LINES(locatorinfo, GX_LOCATORINFO) {
  const Fields f(24, 40);
  f("locator_id", r.locator_id);
  f("name", r.name);
  f("owner", r.owner);
  f("type", r.type);
  f("category", r.category);
  if (r.description[0]) f("description", r.description);
  f("num_properties", r.num_properties);
  for (int32_t i = 0; r.properties && r.values && i < r.num_properties; ++i) {
    f("properties", r.properties[i]);
    f("values", r.values[i]);
  }
}

KOB_TRACED_LINES(lockinfo, GX_LOCKINFO) {
  line("                   lock_process_id: ", r.lock_process_id);
  line("                        lock_owner: ", r.lock_owner);
  line("                        lock_mode: ", name_of(kLockModes, r.lock_mode));
  line("                      has_lock_time: ", truth(r.has_lock_time));
  if (r.has_lock_time) {
    write("                     lock_time:\n");
    parts(Fields(24, 34), r.lock_time);
  }
  line("                        object_type: ", name_of(kLockedObjects, r.object_type));
  line("                         object_id: ", r.object_id);
  line("                    object_database: ", r.object_database);
  line("                       object_owner: ", r.object_owner);
  line("                        object_name: ", r.object_name);
  line("                      object_column: ", r.object_column);
}

KOB_TRACED_LINES(objectlockinfo, GX_OBJECTLOCKINFO) {
  line("                        pid:          ", r.server_id);
  const Fields f(24, 37);
  f("owner", r.owner);
  f("object_id", r.object_id);
  f("object_type", r.object_type);
  f("application", name_of(kApplications, r.application_id, "Other"));
  line("                        lock_type:    ", name_of(kObjectLocks, r.lock_mode));
}

KOB_TRACED_LINES_AS(logfile, GX_LOGINFO, "GX_LOGFILE") {
  const Fields f(24, 46);
  f("logfile_name", r.logfile_name);
  f("table_name", r.table_name);
  f("spatial_column", r.spatial_column);
  f("registration_id", r.registration_id);
  f("logfile_id", r.logfile_id);
  f("flags", r.flags);
  f("session_tag", static_cast<int32_t>(r.session_tag));
}

KOB_TRACED_LINES(statecompressinfo, GX_STATECOMPRESSINFO) {
  const Fields f(24, 41);
  f("kob_id", r.kob_id, " \n");
  f("server_id", r.server_id, " \n");
  f("direct_connect", r.direct_connect ? "Yes" : "No", " \n");
  f("compress_start", time_text(r.start_time, "%c"), " \n");
  f("start_state_cnt", r.start_count, " \n");
  f("compress_end", time_text(r.end_time, "%c"), " \n");
  f("end_state_cnt", r.end_count, " \n");
  f("compress_status", r.status, " \n");
}

KOB_TRACED_LINES(stateinfo, GX_STATEINFO) {
  constexpr const char* kClosing = "                        closing_time:   \n";
  if (r.closing_time) {
    write_moment(kClosing, r.closing_time);
  } else {
    write("%s", kClosing);
    parts(Fields(28, 42), GX_TM{});
  }
  write_moment("                        creation_time:    \n", r.creation_time);
  const Fields f(24, 42);
  f("id", r.state_id);
  f("owner", r.owner);
  int64_t parent = 0;
  each_ancestor(r, 1, [&](int64_t id) { parent = id; });
  f("parent_id", parent);
}

KOB_TRACED_LINES(versioninfo, GX_VERSIONINFO) {
  const Fields f(24, 40);
  f("name", r.name);
  f("owner", r.owner);
  f("version_id", r.version_id);
  f("description", r.description);
  f("state_id", r.state_id);
  f("parent name", r.parent_name);
  f("parent owner", r.parent_owner);
  line("                        parent_version_id:", r.parent_version_id);
  write_moment("                        creation_time:    \n", r.creation_time);
}

KOB_TRACED_LINES(versionhistoryinfo, GX_VERSIONHISTORYINFO) {
  line("                        description:          ", r.description);
  GXS_apitrace_oledate("date_upgraded", &r.date_upgraded, kInput);
}
void GXS_apitrace_versionhistoryinfo_list(const char* name, int32_t count,
                                          const GX_VERSIONHISTORYINFO* const* records,
                                          uint32_t direction) {
  if (!records) return GXS_apitrace_null(name, "STRING", direction);
  for (int32_t i = 0; i < count; ++i)
    GXS_apitrace_versionhistoryinfo(format("%s[%d]", name, i).c_str(), records[i], kInput);
}

KOB_TRACED_LINES(multibranchtable, GX_MULTIBRANCHTABLE) {
  line("                        registration_id: ", r.registration_id);
  ole_moment("                        start_moment:     \n", r.start_moment);
  write("                        behavior map:   %16llx%16llx\n", r.behavior_map[0],
        r.behavior_map[1]);
}

KOB_TRACED_LINES(branchinfo, GX_BRANCHINFO) {
  const Fields f(24, 40);
  f("name", r.name);
  f("owner", r.owner);
  f("branch_id", r.branch_id);
  f("description", r.description);
  ole_moment("                        creation_time:    \n", r.creation_time);
  ole_moment("                        branch_moment:    \n", r.branch_moment);
  ole_moment("                      ancestor_moment:   \n", r.ancestor_moment);
  if (r.previous_ancestor_moment == 0) {
    write("             previous_ancestor_moment:   NULL\n");
  } else {
    ole_moment("             previous_ancestor_moment:   \n", r.previous_ancestor_moment);
  }
  ole_moment("                     reconcile_moment:   \n", r.reconcile_moment);
  ole_moment("                    validation_moment:   \n", r.validation_moment);
  line("                        service name  : ",
       r.service_name[0] ? to_ansi(view(r.service_name)) : "None");
  line("                        branch guid:    ", r.branch_guid);
}

KOB_TRACED_LINES(branchsession, GX_BRANCHSESSION) {
  line("                        branch_id:      ", r.branch_id);
  ole_moment("                        edit_moment:      \n", r.edit_moment);
  line("                        editing:          ", r.editing ? "true" : "false");
  line("                        user name:      ", r.user_name);
  line("                        realm:          ", r.realm);
}

KOB_TRACED_LINES(branchjoin, GX_BRANCHJOIN) {
  line("     Primary Table: ", r.primary_table);
  line("     Primary Where: ", r.primary_where);
  line("Num of join tables:       ", r.num_tables);
  write("       join tables:         \n");
  for (const GX_BRANCH_JOIN_TABLE& joined : items(r.tables, r.num_tables)) {
    line("      Joined Table: ", joined.join_table);
    line("Primary Tab Column: ", joined.primary_column);
    line(" Joined Tab Column: ", joined.join_column);
  }
}

KOB_TRACED_LINES(archiveinfo, GX_ARCHIVEINFO) {
  line("         archiving_table: ", r.archiving_table);
  line("         history_table: ", r.history_table);
  line("         from_date_name: ", r.from_date);
  line("         to_date_name: ", r.to_date);
  line("         rowid_column: ", r.rowid_column);
  line("         archive_flags: ", r.flags);
  const bool has_history = r.history_table[0] && view(r.history_table) != view(r.archiving_table);
  write_moment("                        start_time:    \n", r.start_time, !has_history);
}
