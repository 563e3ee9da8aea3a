// What log files list: ids of rows, or their UUIDs.
#include <algorithm>
#include <vector>

#include "base/system/arrays.h"
#include "base/system/empty_list.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/log_file.h"

namespace kob {
namespace {

// Numbers have 32 bits for older servers.
int32_t check_number(const Request& r, int64_t number) {
  return r.needs(kWideIds) && number > INT32_MAX ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

int32_t add_id(GX_CONNECTION* handle, int32_t log, int64_t id) {
  return request(handle, [&](Request& r) {
    if (id < 1) return GXE_ROW_NOT_FOUND;
    if (int32_t status = check_number(r, id)) return status;
    return r.call(Command::LogId, log, sized(id, kWideIds));
  });
}

template <class Id>
int32_t send_ids(GX_CONNECTION* handle, Command command, int32_t log, int64_t num_ids,
                 const Id* ids) {
  return request(handle, [&](Request& r) {
    if (!ids) return GXE_NULL_POINTER;
    if (num_ids < 1) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_number(r, num_ids)) return status;
    for (int64_t i = 0; i < num_ids; ++i)
      if (int32_t status = check_number(r, ids[i])) return status;
    return r.call(command, log, sized(num_ids, kWideIds), sent([&](CHANLSYS* channel) {
                    if constexpr (sizeof(Id) == sizeof(int64_t)) {
                      return CH_write_fid_array(channel, ids, num_ids);
                    } else {
                      if (r.needs(kWideIds))
                        return CH_write_long_array(channel, ids, static_cast<uint32_t>(num_ids));
                      const std::vector<int64_t> wide(ids, ids + num_ids);
                      return CH_write_int64_array(channel, wide.data(), num_ids);
                    }
                  }));
  });
}

int32_t send_uuids(GX_CONNECTION* handle, Command command, int32_t log, int64_t num_ids,
                   const WChar* const* uuids) {
  return request(handle, [&](Request& r) {
    constexpr size_t kLongest = 38;
    if (!uuids) return GXE_NULL_POINTER;
    if (num_ids < 1) return GXE_INVALID_PARAMETER;
    for (int64_t i = 0; i < num_ids; ++i) {
      if (!uuids[i]) return GXE_NULL_POINTER;
      if (!*uuids[i] || view(uuids[i]).size() > kLongest) return GXE_INVALID_PARAMETER;
    }
    if (int32_t status = check_number(r, num_ids)) return status;
    return r.call(command, log, sized(num_ids, kWideIds), sent([&](CHANLSYS* channel) {
                    return CH_write_wcharptr_array(channel, uuids, num_ids);
                  }));
  });
}

int32_t receive_ids(Request& r, int64_t* ids, int64_t count, bool*) {
  return CH_read_fid_array(r.channel(), ids, count);
}
int32_t receive_ids(Request& r, int32_t* ids, int64_t count, bool* is_too_big) {
  if (r.needs(kWideIds)) return CH_read_long_array(r.channel(), ids, static_cast<uint32_t>(count));
  std::vector<int64_t> wide(count);
  if (int32_t status = CH_read_int64_array(r.channel(), wide.data(), count)) return status;
  std::ranges::transform(wide, ids, [&](int64_t id) {
    if (id <= INT32_MAX) return static_cast<int32_t>(id);
    *is_too_big = true;
    return -1;
  });
  return GXE_SUCCESS;
}

// The server sends as many at a time as it likes.
template <class Id>
int32_t get_ids(GX_CONNECTION* handle, int32_t log, Id most, Id* num_ids, Id* ids) {
  return request(handle, [&](Request& r) {
    if (most < 1) return GXE_INVALID_PARAMETER;
    if (!num_ids || !ids) return GXE_NULL_POINTER;
    if (int32_t status = check_number(r, most)) return status;
    bool is_too_big = false;
    int32_t status = GXE_SUCCESS;
    for (*num_ids = 0; !status && *num_ids < most;) {
      const int64_t wanted = int64_t{most} - *num_ids;
      int64_t count = 0;
      status = r.call(Command::LogGetIdList, log, sized(wanted, kWideIds));
      if (status && status != GXE_STREAM_FINISHED) return status;
      if (r.receive(sized(&count, kWideIds))) return GXE_NETWORK_IO;
      if (count < 1) break;
      if (count > wanted || receive_ids(r, ids + *num_ids, count, &is_too_big))
        return GXE_NETWORK_IO;
      *num_ids += static_cast<Id>(count);
    }
    return is_too_big ? GXE_OVERFLOW_32BIT : status;
  });
}

template <class Count>
int32_t get_uuids(GX_CONNECTION* handle, int32_t log, Count* num_ids, WChar*** uuids) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kRoom = 40;
    if (!num_ids || !uuids) return GXE_NULL_POINTER;
    *num_ids = 0;
    const int32_t status = r.call(Command::LogGetuuidList, log);
    if (status && status != GXE_STREAM_FINISHED) return status;
    int64_t count = 0;
    if (r.receive(sized(&count, kWideIds))) return GXE_NETWORK_IO;
    if (count < 1) return status;
    if (count > INT32_MAX) return r.lose();
    *uuids = nullptr;
    std::vector<Text> texts;
    if (read_texts(r.channel(), count, &texts)) return r.lose();
    WChar** made = nullptr;
    const bool has_room = !GXS_allocate_wstring_array(&made, static_cast<int32_t>(count), kRoom);
    std::unique_ptr<WChar*, FreeMemory> list(made);
    int32_t unused = 0;
    for (int64_t i = 0; has_room && i < count; ++i)
      put({made[i], kRoom}, TextView(texts[i]).substr(0, kRoom - 1));
    if (r.receive(out(&unused))) return GXE_NETWORK_IO;
    if (!has_room) return GXE_OUT_OF_MEMORY;
    *uuids = list.release();
    *num_ids = static_cast<Count>(count);
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_log_add_id64(GX_CONNECTION* handle, int32_t fdes, int64_t fid) {
  return TRACED(add_id(handle, fdes, fid), ADR(handle), IN(fdes), IN(fid));
}
int32_t GX_log_add_id(GX_CONNECTION* handle, int32_t fdes, int32_t fid) {
  return GX_log_add_id64(handle, fdes, fid);
}
int32_t GX_log_add_id_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                             const int64_t* idbuf) {
  return TRACED(send_ids(handle, Command::LogIdList, fdes, num_ids, idbuf), ADR(handle), IN(fdes),
                IN(num_ids), IN_EACH(idbuf, num_ids));
}
int32_t GX_log_add_id_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                           const int32_t* idbuf) {
  return TRACED(send_ids(handle, Command::LogIdList, fdes, num_ids, idbuf), ADR(handle), IN(fdes),
                IN(num_ids), IN_EACH(idbuf, num_ids));
}
int32_t GX_log_delete_id_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                                const int64_t* idbuf) {
  return TRACED(send_ids(handle, Command::LogDeleteIdList, fdes, num_ids, idbuf), ADR(handle),
                IN(fdes), IN(num_ids), IN_EACH(idbuf, num_ids));
}
int32_t GX_log_delete_id_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                              const int32_t* idbuf) {
  return TRACED(send_ids(handle, Command::LogDeleteIdList, fdes, num_ids, idbuf), ADR(handle),
                IN(fdes), IN(num_ids), IN_EACH(idbuf, num_ids));
}
int32_t GX_log_get_id_list64(GX_CONNECTION* connection, int32_t log, int64_t max_num_ids,
                             int64_t* num_ids, int64_t* idbuf) {
  return TRACED(get_ids(connection, log, max_num_ids, num_ids, idbuf), ADR(connection), IN(log),
                IN(max_num_ids), OUT(num_ids), OUT_EACH(idbuf, *num_ids));
}
int32_t GX_log_get_id_list(GX_CONNECTION* connection, int32_t log, int32_t max_num_ids,
                           int32_t* num_ids, int32_t* idbuf) {
  return TRACED(get_ids(connection, log, max_num_ids, num_ids, idbuf), ADR(connection), IN(log),
                IN(max_num_ids), OUT(num_ids), OUT_EACH(idbuf, *num_ids));
}

int32_t GX_log_add_uuid_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                               const WChar* const* uuid_list) {
  return TRACED(send_uuids(handle, Command::LogAdduuidList, fdes, num_ids, uuid_list), ADR(handle),
                IN(fdes), IN(num_ids), IN_EACH(uuid_list, num_ids));
}
int32_t GX_log_add_uuid_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                             const WChar* const* uuid_list) {
  return GX_log_add_uuid_list64(handle, fdes, num_ids, uuid_list);
}
int32_t GX_log_delete_uuid_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                                  const WChar* const* uuid_list) {
  return TRACED(send_uuids(handle, Command::LogDeleteuuidList, fdes, num_ids, uuid_list),
                ADR(handle), IN(fdes), IN(num_ids), IN_EACH(uuid_list, num_ids));
}
int32_t GX_log_delete_uuid_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                                const WChar* const* uuid_list) {
  return GX_log_delete_uuid_list64(handle, fdes, num_ids, uuid_list);
}
int32_t GX_log_get_uuid_list64(GX_CONNECTION* connection, int32_t log, int64_t* num_ids,
                               WChar*** uuid_list) {
  empty_list(num_ids, uuid_list);
  return TRACED(
      get_uuids(connection, log, num_ids, uuid_list), ADR(connection), IN(log), OUT(num_ids),
      trace::after([&] { trace::write_each("uuid", *uuid_list, *num_ids, trace::kOutput); }));
}
int32_t GX_log_get_uuid_list(GX_CONNECTION* connection, int32_t log, int32_t* num_ids,
                             WChar*** uuid_list) {
  empty_list(num_ids, uuid_list);
  return TRACED(
      get_uuids(connection, log, num_ids, uuid_list), ADR(connection), IN(log), OUT(num_ids),
      trace::after([&] { trace::write_each("uuid", *uuid_list, *num_ids, trace::kOutput); }));
}
