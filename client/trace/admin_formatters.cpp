// Formatters of instances, servers, storage parameters and files.
#include "base/system/format.h"
#include "client/trace/record_lines.h"
#include "kob/dizova.h"
#include "kob/file.h"
#include "kob/instance.h"
#include "kob/server.h"

using namespace kob;
using namespace kob::trace;

namespace {

constexpr NamedValue kInstanceLocks[] = {{0, "GX_INSTANCE_LAYER_READ_LOCK"},
                                         {1, "GX_INSTANCE_LAYER_WRITE_LOCK"},
                                         {2, "GX_INSTANCE_AREA_READ_LOCK"},
                                         {3, "GX_INSTANCE_AREA_WRITE_LOCK"},
                                         {4, "GX_INSTANCE_AUTO_LOCK"}};
constexpr NamedValue kStateLocks[] = {
    {0, "GX_STATE_TREE_SHARED_LOCK"}, {1, "GX_STATE_TREE_EXCLUSIVE_LOCK"},
    {2, "GX_STATE_SHARED_LOCK"},      {3, "GX_STATE_EXCLUSIVE_LOCK"},
    {4, "GX_STATE_SHARED_AUTOLOCK"},  {5, "GX_STATE_EXCLUSIVE_AUTOLOCK"}};
constexpr NamedValue kSystemModes[] = {{GX_INSTANCE_ACCEPTING, "GX_INSTANCE_ACCEPTING"},
                                       {GX_INSTANCE_BLOCKING, "GX_INSTANCE_BLOCKING"}};
constexpr NamedValue kFileTypes[] = {{1, "GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT"},
                                     {2, "GX_FILEINFO_OBJECT_TYPE_QUILLFORM"},
                                     {3, "GX_FILEINFO_OBJECT_TYPE_COVERAGE"}};
constexpr NamedValue kTrimLocking[] = {{GX_TRIM_LOCKING_NONE, "None"},
                                       {GX_TRIM_LOCKING_ALL, "All"},
                                       {GX_TRIM_LOCKING_COMPRESS, "Compress"}};

const char* on(int32_t value) {
  return value ? "ON" : "OFF";
}
const char* bits(int32_t precision) {
  return precision == 32 ? "32-bit" : "64-bit";
}

}  // namespace

KOB_TRACED_LINES(instance_config, GX_INSTANCE_CONFIG) {
  const Fields f(24, 49);
  f("max_connections", r.max_connections);
  f("max_locks", r.max_locks);
  f("child_timeout", r.child_timeout);
  f("min_net_block_size", r.min_net_block_size);
  f("max_net_block_size", r.max_net_block_size);
  f("min_net_obj_count", r.min_net_obj_count);
  f("max_mem_dissolve", r.max_mem_dissolve);
  f("max_blob_size", r.max_blob_size);
  f("max_mem_blob", r.max_mem_blob);
  f("auto_commit_freq", r.auto_commit_freq);
  f("max_init_feats", r.max_init_feats);
  f("max_distinct", r.max_distinct);
  f("max_streams", r.max_streams);
  f("max_layers", r.max_layers);
  f("max_registrations", r.max_registrations);
  f("shape_point_buf_size", r.shape_point_buf_size);
  f("attribute_buf_size", r.attribute_buf_size);
  f("blob_buf_size", r.blob_buf_size);
  f("max_array_size", r.max_array_size);
  f("max_array_bytes", r.max_array_bytes);
  f("max_time_diff", r.max_time_diff);
  f("home_path", r.home_path);
  f("log_path", r.log_path);
  f("tmp_path", r.tmp_path);
  f("dbms_id", r.dbms_id);
  f("client_count", r.client_count);
  f("state_caching", on(r.state_caching));
  f("tcp_keepalive", on(r.tcp_keepalive));
  f("instance_read_only", r.instance_read_only ? "YES" : "NO");
  line("                        default_precision :      ", bits(r.default_precision));
  f("state_autolocking", on(r.state_autolocking));
}

KOB_TRACED_LINES(serverinfo, GX_SERVERINFO) {
  const Fields f(11, 36);
  f("Max_connections ", r.max_connections);
  f("Child_timeout ", r.child_timeout);
  f("Min_net_block_size ", r.min_net_block_size);
  f("Max_net_block_size ", r.max_net_block_size);
  f("Min_net_obj_count ", r.min_net_obj_count);
  f("Max_blob_size ", r.max_blob_size);
  f("Max_mem_blob ", r.max_mem_blob);
  f("Auto_commit_freq ", r.auto_commit_freq);
  f("Max_init_feats ", r.max_init_feats);
  f("Max_distinct ", r.max_distinct);
  f("Stream_pool_size ", r.stream_pool_size);
  f("ShPts_buf_size ", r.shape_points_buf_size);
  f("Attr_buf_size ", r.attr_buf_size);
  f("Raster_buf_size ", r.raster_buf_size);
  f("Max_array_size ", r.max_array_size);
  f("Max_array_bytes ", r.max_array_bytes);
  f("Max_time_diff ", r.max_time_diff);
  f("Status", r.status);
  f("State_caching", truth(r.state_caching));
  f("State_autolocking", truth(r.state_autolocking));
  f("TCP_keepalive", truth(r.tcp_keepalive));
  f("Instance_read_only", truth(r.instance_read_only));
  f("Default_precision", bits(r.default_precision));
  f("Tlm_interval", r.tlm_interval);
  f("log_path", r.log_path);
  f("tmp_path", r.tmp_path);
  f("home_path", r.home_path);
  f("Logfile_pool_size", r.logfile_pool_size);
  f("Min_standalone_logs", r.min_standalone_logs);
  f("Max_standalone_logs", r.max_standalone_logs);
  f("Allow_session_logfile", truth(r.allow_session_logfile));
  f("Hold_log_pool_tables", truth(r.hold_log_pool_tables));
  f("State_autolocking", truth(r.state_autolocking));
  f("client_count", r.client_count);
  f("dbms_id", r.dbms_id);
  f("dbms_properties", r.dbms_properties);
  f("LargeIdBlock", r.large_id_block);
  f("SmallIdBlock", r.small_id_block);
  f("Procstats", r.procstats);
  f("Precision10", truth(r.precision10));
  f("Detect8XNullShape", truth(r.detect_8x_null_shape));
  f("DisableAutoReg", truth(r.disable_auto_reg));
  f("DisableDC", truth(r.disable_dc));
  f("Layer_autolocking", truth(r.layer_autolocking));
  f("TrimLockingType", name_of(kTrimLocking, r.trim_locking_type, "Unknown"));
  f("MaxGridsPerFeat", r.max_grids_per_feat);
}

KOB_TRACED_LINES(instanceinfo, GX_INSTANCEINFO) {
  line("                        instance_id:           ", r.instance_id);
  line("                        instance_name:          ", r.name);
  line("                        owner:     ", r.owner);
  line("                        database:    ", r.database);
  line("                        status:       ", r.status);
  write_moment("                        creation_date:    \n", r.creation_date);
}

KOB_TRACED_LINES(instance_user, GX_INSTANCE_USER) {
  const Fields f(24, 39);
  f("svr_id", r.server_id);
  if (r.server_process_id == -1) {
    f("svr_pid", "Not_Set");
    f("DirectConnect", "Not_Set");
  } else {
    f("svr_pid", r.server_process_id);
    f("DirectConnect", truth(r.direct_connect));
  }
  f("xdr_needed", truth(r.xdr_needed));
  f("cstime", r.start_time);
  f("sysname", r.system_name);
  f("nodename", r.node_name);
  f("username", r.user_name);
}
KOB_TRACED_LINES(instance_stats, GX_INSTANCE_STATS) {
  const Fields f(24, 39);
  f("pid", r.pid);
  f("rcount", r.reads);
  f("wcount", r.writes);
  f("opcount", r.operations);
  f("numlocks", r.locks);
  f("fb_partial", r.partial_shapes);
  f("fb_count", r.buffers);
  f("fb_kbytes", r.buffered_kilobytes);
}
KOB_TRACED_LINES(instance_status, GX_INSTANCE_STATUS) {
  const Fields f(24, 40);
  f("connections", r.connections);
  f("system_mode", name_of(kSystemModes, r.system_mode));
}
KOB_TRACED_LINES(instance_lock, GX_INSTANCE_LOCK) {
  const Fields f(24, 38);
  f("pid", r.server_process_id);
  f("layer_id", r.layer_id);
  f("lock_type", name_of(kInstanceLocks, r.lock_type));
}
KOB_TRACED_LINES(instance_table_lock, GX_INSTANCE_TABLE_LOCK) {
  line("                        pid:          ", r.server_process_id);
  line("                        registration_id:    ", r.registration_id);
  line("                        lock_type:    ", table_lock_name(r.lock_type));
}
KOB_TRACED_LINES(instance_version_lock, GX_INSTANCE_VERSION_LOCK) {
  line("                        pid:          ", r.server_process_id);
  line("                        version_id:    ", r.version_id);
  line("                        lock_type:    ", version_lock_name(r.lock_type));
}
void GXS_apitrace_instance_state_lock(const char* name, const GX_INSTANCE_STATE_LOCK* lock,
                                      uint32_t direction) {
  // The absent one goes by another name, which readers of traces know.
  const char* type = lock ? "GX_INSTANCE_STATE_LOCK" : "GX_STATE_INSTANCE_LOCK";
  if (!begin_record(type, name, lock, direction)) return;
  line("                        pid:          ", lock->server_process_id);
  line("                        state_id:    ", lock->state_id);
  line("                        lock_type:    ", name_of(kStateLocks, lock->lock_type));
}

void GXS_apitrace_dizovakeyword(const char* name, const GX_DIZOVAKEYWORD* keywords, int32_t count,
                                uint32_t direction) {
  if (!begin_record("GX_DIZOVAKEYWORD", name, keywords, direction)) return;
  for (const GX_DIZOVAKEYWORD& r : items(keywords, count)) {
    line("               keyword:            ", r.keyword);
    GXS_apitrace_dizovaparam("paramInfoList", r.parameters, r.num_parameters, direction);
  }
}
void GXS_apitrace_dizovaparam(const char* name, const GX_DIZOVAPARAM* parameters, int32_t count,
                              uint32_t direction) {
  if (!begin_record("GX_DIZOVAPARAM", name, parameters, direction)) return;
  for (const GX_DIZOVAPARAM& r : items(parameters, count)) {
    line("               parameter:   ", r.parameter_name);
    if (r.config_string) line("               config string:   ", r.config_string);
  }
}

KOB_TRACED_LINES(fileinfo, GX_FILEINFO) {
  const Fields f(24, 47);
  f("name", r.name);
  f("io_mode", r.io_mode);
  f("file_type", name_of(kFileTypes, r.file_type, "GX_FILEINFO_OBJECT_TYPE *Unknown*"));
  f("file_version", r.file_version);
  f("feat_class", r.feat_class);
  f("lyr_eflags", r.lyr_eflags);
  line("                ADDR of extfile_handle:        ",
       static_cast<const void*>(r.extfile_handle));
  f("num_columns", r.num_columns);
  for (int32_t i = 0; r.column_defs && i < r.num_columns; ++i)
    GXS_apitrace_column_def(format("column_defs[%d]", i).c_str(), &r.column_defs[i], kInput);
  f("num_key_values", r.num_key_values);
  for (const GX_FILE_KEY_VALUE& pair : items(r.key_values, r.num_key_values)) {
    line("                        key/value:             ", pair.key, " = ");
    line("", pair.value);
  }
}
