// How the record of include/kob/server.h comes from a server and goes back.
#include <memory>
#include <new>

#include "base/protocol/release_record.h"
#include "client/admin/server_programs.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

using Info = GX_SERVERINFO;

// Releases from which servers know the commands.
constexpr int32_t kInstance = 90000, kSession = 103002;

// The parameters that are checked here, since servers take them as they come.
struct Limit {
  const WChar* keyword;
  int32_t Info::*field;
  int32_t least, most = INT32_MAX;
};
constexpr Limit kLimits[] = {
    {u"MINBUFSIZE", &Info::min_net_block_size, 0},
    {u"MAXBUFSIZE", &Info::max_net_block_size, 0},
    {u"MINBUFOBJECTS", &Info::min_net_obj_count, 0},
    {u"MAXBLOBSIZE", &Info::max_blob_size, -1},
    {u"BLOBMEM", &Info::max_mem_blob, 0},
    {u"AUTOCOMMIT", &Info::auto_commit_freq, 0},
    {u"MAXINITIALFEATS", &Info::max_init_feats, 0},
    {u"MAXDISTINCT", &Info::max_distinct, 0},
    {u"STREAMPOOLSIZE", &Info::stream_pool_size, 0},
    {u"SHAPEPTSBUFSIZE", &Info::shape_points_buf_size, 0},
    {u"ATTRBUFSIZE", &Info::attr_buf_size, 0},
    {u"RASTERBUFSIZE", &Info::raster_buf_size, 0},
    {u"MAXARRAYSIZE", &Info::max_array_size, 0},
    {u"MAXARRAYBYTES", &Info::max_array_bytes, 0},
    {u"MAXTIMEDIFF", &Info::max_time_diff, -98},
    {u"STATUS", &Info::status, 1, 2},
};

int32_t check(const Info& info, GX_SERVERCONFIG_ERROR* error) {
  const auto refuse = [&](const WChar* keyword, int32_t value) {
    put(error->keyword, keyword);
    error->message[0] = 0;
    error->value = value;
    return GXE_INVALID_PARAMETER;
  };
  for (const Limit& limit : kLimits) {
    const int32_t value = info.*limit.field;
    if (value < limit.least || value > limit.most) return refuse(limit.keyword, value);
  }
  return info.tmp_path[0] ? GXE_SUCCESS : refuse(u"TEMP", 0);
}

auto received_into(Info* info) {
  return received([info](CHANLSYS* channel) { return CH_read_serverInfo(channel, info); });
}
auto sent_from(const Info* info) {
  return sent([info](CHANLSYS* channel) { return CH_write_serverInfo(channel, info); });
}

int32_t get_info(GX_CONNECTION* handle, Info* info) {
  return request(handle, [&](Request& r) {
    if (!info) return GXE_BAD_SERVERINFO;
    if (int32_t status = r.needs(kInstance)) return status;
    GXS_initialize_serverinfo(info);
    return r.call(Command::TableSvrConfigGetInfo, received_into(info));
  });
}
int32_t get_session_info(GX_CONNECTION* handle, Info* info) {
  return request(handle, [&](Request& r) {
    if (!info) return GXE_BAD_SERVERINFO;
    if (int32_t status = r.needs(kSession)) return status;
    GXS_initialize_serverinfo(info);
    // No status comes before the record.
    const int32_t status = r.send(Command::SessionSvrConfigGetInfo);
    return status ? status : r.receive(received_into(info));
  });
}

int32_t alter(GX_CONNECTION* handle, const Info* info, GX_SERVERCONFIG_ERROR* error) {
  return request(handle, [&](Request& r) {
    if (!info) return GXE_BAD_SERVERINFO;
    if (int32_t status = r.needs(kInstance)) return status;
    GX_SERVERCONFIG_ERROR unwanted;  // what the server says must be taken off the channel
    if (!error) error = &unwanted;
    if (int32_t status = check(*info, error)) return status;
    if (int32_t status = r.send(Command::TableSvrConfigAlter, sent_from(info))) return status;
    int32_t status = 0;
    if (int32_t lost = r.receive(out(&status))) return lost;
    if (status == GXE_SUCCESS || status == GXE_READ_ONLY) return status;
    if (int32_t lost = r.receive(out(error->keyword), out(error->message), out(&error->value)))
      return lost;
    // Said of a number that the DBMS could not read, which tells an administrator nothing.
    if (view(error->message).starts_with(u"Numeric type data")) error->message[0] = 0;
    return status;
  });
}
int32_t alter_session(GX_CONNECTION* handle, const Info* info) {
  return request(handle, [&](Request& r) {
    if (!info) return GXE_BAD_SERVERINFO;
    if (int32_t status = r.needs(kSession)) return status;
    GX_SERVERCONFIG_ERROR error;
    if (int32_t status = check(*info, &error)) return status;
    return r.call(Command::SessionSvrConfigAlter, sent_from(info));
  });
}

}  // namespace

int32_t GX_serverconfig_get_info(GX_CONNECTION* handle, GX_SERVERINFO* svrInfo) {
  return TRACED(get_info(handle, svrInfo), ADR(handle), ADR(svrInfo), OUT(svrInfo));
}
int32_t GX_serverconfig_get_session_info(GX_CONNECTION* handle, GX_SERVERINFO* svrInfo) {
  return TRACED(get_session_info(handle, svrInfo), ADR(handle), ADR(svrInfo), OUT(svrInfo));
}
int32_t GX_serverconfig_alterW(GX_CONNECTION* handle, const GX_SERVERINFO* svrInfo,
                               GX_SERVERCONFIG_ERROR* error) {
  return TRACED(alter(handle, svrInfo, error), ADR(handle), IN(svrInfo));
}
int32_t GX_serverconfig_alter(GX_CONNECTION* handle, const GX_SERVERINFO* svrInfo,
                              GX_SERVERCONFIG_ERROR_A* error) {
  GX_SERVERCONFIG_ERROR wide{};
  const int32_t status = GX_serverconfig_alterW(handle, svrInfo, &wide);
  if (status == GXE_SUCCESS || status == GXE_READ_ONLY || !error) return status;
  error->keyword[0] = error->message[0] = 0;
  put_narrow(error->keyword, view(wide.keyword));
  put_narrow_part(error->message, view(wide.message));
  error->value = wide.value;
  return status;
}
int32_t GX_serverconfig_alter_session(GX_CONNECTION* handle, const GX_SERVERINFO* svrInfo) {
  return TRACED(alter_session(handle, svrInfo), ADR(handle), IN(svrInfo));
}

int32_t GXS_set_int64types(GX_CONNECTION* connection, int32_t on) {
  const std::unique_ptr<GX_SERVERINFO> info(new (std::nothrow) GX_SERVERINFO);
  if (!info) return GXE_OUT_OF_MEMORY;
  if (int32_t status = GX_serverconfig_get_session_info(connection, info.get())) return status;
  if (int32_t status = GX_serverinfo_set_int64types(info.get(), on)) return status;
  return GX_serverconfig_alter_session(connection, info.get());
}
