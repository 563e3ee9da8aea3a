// The record of include/kob/server.h.
#include <cstdlib>

#include "base/system/text.h"
#include "client/admin/server_programs.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

using Info = GX_SERVERINFO;

// What no server takes tells that a parameter was never set: -1, or -99 where -1 means something.
constexpr Info kNewInfo = [] {
  constexpr int32_t kUnset = -1, kUnsetBelow = -99;
  Info info{};
  for (int32_t Info::*field : {&Info::max_connections,       &Info::child_timeout,
                               &Info::min_net_block_size,    &Info::max_net_block_size,
                               &Info::min_net_obj_count,     &Info::max_mem_blob,
                               &Info::auto_commit_freq,      &Info::max_init_feats,
                               &Info::max_distinct,          &Info::stream_pool_size,
                               &Info::shape_points_buf_size, &Info::attr_buf_size,
                               &Info::raster_buf_size,       &Info::max_array_size,
                               &Info::max_array_bytes,       &Info::logfile_pool_size,
                               &Info::min_standalone_logs,   &Info::max_standalone_logs,
                               &Info::client_count,          &Info::dbms_id,
                               &Info::max_grids_per_feat}) {
    info.*field = kUnset;
  }
  info.dbms_properties = kUnset;
  info.max_blob_size = info.max_time_diff = kUnsetBelow;
  info.status = 1;
  info.state_caching = info.allow_session_logfile = info.hold_log_pool_tables = 1;
  info.default_precision = 32;
  return info;
}();

int32_t create(Info** info) {
  if (!info) return GXE_BAD_SERVERINFO;
  *info = static_cast<Info*>(std::malloc(sizeof **info));
  return *info ? GXS_initialize_serverinfo(*info) : GXE_OUT_OF_MEMORY;
}

// The record has no tag: any but null is taken for one.
int32_t get(const Info* info, int32_t Info::*field, int32_t* value) {
  if (!info) return GXE_BAD_SERVERINFO;
  if (!value) return GXE_NULL_POINTER;
  *value = info->*field;
  return GXE_SUCCESS;
}
template <class Accepts>
int32_t set(Info* info, int32_t Info::*field, int32_t value, Accepts&& accepts) {
  if (!info) return GXE_BAD_SERVERINFO;
  if (!accepts(value)) return GXE_INVALID_PARAMETER;
  info->*field = value;
  return GXE_SUCCESS;
}

template <int32_t least>
bool from(int32_t value) {
  return value >= least;
}
template <int32_t... values>
bool one_of(int32_t value) {
  return ((value == values) || ...);
}
bool any(int32_t) {
  return true;
}

int32_t get_folder(const Info* info, WChar* folder) {
  if (!info) return GXE_BAD_SERVERINFO;
  if (!folder) return GXE_NULL_POINTER;
  constexpr size_t kRoom = std::size(Info{}.tmp_path);
  return put({folder, kRoom}, view(info->tmp_path).substr(0, kRoom - 1));
}
int32_t set_folder(Info* info, const WChar* folder) {
  if (!info) return GXE_BAD_SERVERINFO;
  if (!folder) return GXE_NULL_POINTER;
  if (!*folder) return GXE_INVALID_PARAMETER;
  return put(info->tmp_path, view(folder), GXE_INVALID_PARAMETER);
}

}  // namespace

int32_t GXS_initialize_serverinfo(GX_SERVERINFO* info) {
  if (!info) return GXE_BAD_SERVERINFO;
  *info = kNewInfo;
  return GXE_SUCCESS;
}

int32_t GX_serverinfo_create(GX_SERVERINFO** svrInfo) {
  return TRACED(create(svrInfo), OPAQUE("GX_SERVERINFO", svrInfo), NEW(svrInfo));
}
void GX_serverinfo_free(GX_SERVERINFO* svrInfo) {
  TRACED(std::free(svrInfo), IN(svrInfo));
}

// `type` is the formatter of the trace.
#define PARAMETER(name, field, label, type, accepts)                                             \
  int32_t GX_serverinfo_get_##name(const GX_SERVERINFO* svrInfo, int32_t* value) {               \
    return TRACED_AS("GX_serverinfo_get_" #name, get(svrInfo, &Info::field, value), IN(svrInfo), \
                     ADR(value).as(label), OUT_AS(type, value).as(label));                       \
  }                                                                                              \
  int32_t GX_serverinfo_set_##name(GX_SERVERINFO* svrInfo, int32_t value) {                      \
    return TRACED_AS("GX_serverinfo_set_" #name, set(svrInfo, &Info::field, value, accepts),     \
                     IN(svrInfo), IN_AS(type, value).as(label));                                 \
  }

PARAMETER(maxconnections, max_connections, "conns", long, from<0>)
PARAMETER(minbufsize, min_net_block_size, "bufsize", long, from<0>)
PARAMETER(maxbufsize, max_net_block_size, "bufsize", long, from<0>)
PARAMETER(minbufobjects, min_net_obj_count, "bufobjects", long, from<0>)
PARAMETER(maxblobsize, max_blob_size, "blobsize", long, from<-1>)
PARAMETER(blobmem, max_mem_blob, "blobmem", long, from<0>)
PARAMETER(autocommit, auto_commit_freq, "autocommit", long, from<0>)
PARAMETER(maxinitialfeats, max_init_feats, "initfeats", long, from<0>)
PARAMETER(maxdistinct, max_distinct, "distinct", long, from<0>)
PARAMETER(streampoolsize, stream_pool_size, "streampool", long, from<0>)
PARAMETER(shapeptsbufsize, shape_points_buf_size, "ptsbufsize", long, from<0>)
PARAMETER(attrbufsize, attr_buf_size, "attrbuf", long, from<0>)
PARAMETER(rasterbufsize, raster_buf_size, "rasterbuf", long, from<0>)
PARAMETER(maxarraysize, max_array_size, "maxarray", long, from<0>)
PARAMETER(maxarraybytes, max_array_bytes, "arraybytes", long, from<0>)
PARAMETER(maxtimediff, max_time_diff, "timediff", long, from<-98>)
PARAMETER(tcpkeepalive, tcp_keepalive, "tcpkeepalive", bool, any)
PARAMETER(readonly, instance_read_only, "readonly", bool, any)
PARAMETER(defaultprecision, default_precision, "precision", long, (one_of<32, 64>))
PARAMETER(tlm_interval, tlm_interval, "tlm_interval", long,
          [](int32_t v) { return v == -1 || v > 0; })
PARAMETER(logfilepoolsize, logfile_pool_size, "logfilepoolsize", long, from<0>)
PARAMETER(maxstandalonelogs, max_standalone_logs, "maxstandalonelogs", long,
          [&](int32_t v) { return v >= 0 && v >= svrInfo->min_standalone_logs; })
PARAMETER(allowsessionlogfile, allow_session_logfile, "allowsessionlogfile", bool, (one_of<0, 1>))
PARAMETER(holdlogpooltables, hold_log_pool_tables, "holdlogpooltables", bool, (one_of<0, 1>))
PARAMETER(stateautolocking, state_autolocking, "stateautolock", bool, any)
PARAMETER(layerautolocking, layer_autolocking, "layerautolock", bool, any)
PARAMETER(int64types, int64_types, "int64types", bool, any)
PARAMETER(largeidblock, large_id_block, "LargeIdBlock", long, from<0>)
PARAMETER(smallidblock, small_id_block, "SmallIdBlock", long, from<0>)
PARAMETER(errlogmode, errlog_mode, "ErrlogMode", long, from<-1>)
PARAMETER(procstats, procstats, "Procstats", long, from<-1>)
PARAMETER(precision10, precision10, "Precision10", bool, any)
PARAMETER(detect8Xnullshape, detect_8x_null_shape, "Detect8XNullShape", bool, any)
PARAMETER(disableautoreg, disable_auto_reg, "DisableAutoReg", bool, any)
PARAMETER(trimlocking, trim_locking_type, "trimLocking", long,
          (one_of<GX_TRIM_LOCKING_NONE, GX_TRIM_LOCKING_ALL, GX_TRIM_LOCKING_COMPRESS>))
PARAMETER(maxgridsperfeat, max_grids_per_feat, "maxGrids", long, from<1000>)

int32_t GXS_serverinfo_get_timeout(const GX_SERVERINFO* info, int32_t* seconds) {
  return get(info, &Info::child_timeout, seconds);
}
int32_t GXS_serverinfo_set_timeout(GX_SERVERINFO* info, int32_t seconds) {
  return set(info, &Info::child_timeout, seconds, from<0>);
}
int32_t GXS_serverinfo_get_statecaching(const GX_SERVERINFO* info, int32_t* on) {
  return get(info, &Info::state_caching, on);
}
int32_t GXS_serverinfo_set_statecaching(GX_SERVERINFO* info, int32_t on) {
  return set(info, &Info::state_caching, on, any);
}
int32_t GXS_serverinfo_get_disabledc(const GX_SERVERINFO* info, int32_t* on) {
  return get(info, &Info::disable_dc, on);
}
int32_t GXS_serverinfo_set_disabledc(GX_SERVERINFO* info, int32_t on) {
  return set(info, &Info::disable_dc, on, any);
}

int32_t GX_serverinfo_get_tempdirW(const GX_SERVERINFO* svrInfo, WChar* tempdir) {
  return TRACED(get_folder(svrInfo, tempdir), IN(svrInfo), ADR(tempdir), OUT(tempdir));
}
int32_t GX_serverinfo_get_tempdir(const GX_SERVERINFO* svrInfo, char* tempdir) {
  if (!tempdir) return GXE_NULL_POINTER;
  constexpr size_t kRoom = std::size(Info{}.tmp_path);
  WChar folder[kRoom];
  const int32_t status = GX_serverinfo_get_tempdirW(svrInfo, folder);
  return status ? status : put_narrow({tempdir, kRoom}, view(folder));
}
int32_t GX_serverinfo_set_tempdirW(GX_SERVERINFO* svrInfo, const WChar* tempdir) {
  return TRACED(set_folder(svrInfo, tempdir), IN(svrInfo), IN(tempdir));
}
int32_t GX_serverinfo_set_tempdir(GX_SERVERINFO* svrInfo, const char* tempdir) {
  return call_wide(GX_serverinfo_set_tempdirW, svrInfo, NarrowText{tempdir});
}
