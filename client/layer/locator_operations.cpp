// Locators on the server.
#include <algorithm>

#include "base/protocol/metadata_record.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "base/system/verify.h"
#include "client/layer/locator_info.h"
#include "client/layer/record_requests.h"
#include "client/trace/traced.h"
#include "kob/locator.h"

namespace kob {
namespace {

using Locator = GX_LOCATORINFO;
constexpr size_t kMaxQualifiedName = 161;  // owner, dot, name

auto sent_locator(const Locator* locator) {
  return sent([=](CHANLSYS* channel) { return CH_write_locator(channel, locator); });
}
// The record may have properties from before.
auto received_locator(Locator* locator) {
  return received([=](CHANLSYS* channel) {
    free_properties(locator);
    return CH_read_locator(channel, locator);
  });
}

int32_t check_name(const WChar* name) {
  if (!name) return GXE_NULL_POINTER;
  return is_blank(name) || view(name).size() > kMaxQualifiedName ? GXE_LOCATOR_NOT_FOUND
                                                                 : GXE_SUCCESS;
}

int32_t store(GX_CONNECTION* handle, Command command, const Locator* locator) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(locator)) return status;
    if (int32_t status = GXS_verify_locator(locator)) return status;
    return r.call(command, sent_locator(locator));
  });
}

int32_t remove(GX_CONNECTION* handle, const WChar* name) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name)) return status;
    Locator found{};
    record::set_tag(&found);
    int32_t status = r.call(Command::LocatorGetInfo, name, received_locator(&found));
    if (!status) status = r.call(Command::LocatorDelete, found.locator_id);
    free_properties(&found);
    return status;
  });
}

int32_t get_info(GX_CONNECTION* handle, const WChar* name, Locator* locator) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name)) return status;
    if (int32_t status = record::check(locator)) return status;
    return r.call(Command::LocatorGetInfo, name, received_locator(locator));
  });
}

int32_t get_info_by_id(GX_CONNECTION* handle, int32_t id, Locator* locator) {
  return request(handle, [&](Request& r) {
    const int32_t status = record::check(locator);
    return status ? status : r.call(Command::LocatorGetInfoById, id, received_locator(locator));
  });
}

int32_t get_info_list(GX_CONNECTION* handle, const WChar* where, Locator*** result,
                      int32_t* count) {
  if (count) *count = 0;
  return request(handle, [&](Request& r) {
    if (!result || !count) return GXE_NULL_POINTER;
    int32_t size = 0;
    if (int32_t status = r.call(Command::LocatorGetInfoList, dynamic(where), out(&size)))
      return status;
    if (size < 1) return GXE_SUCCESS;
    RecordList<Locator> list;
    constexpr RecordReaders<Locator> kReaders = {CH_read_locator_list, CH_read_locator};
    if (int32_t status = receive_list(r, size, kReaders, &list)) {
      *result = nullptr;
      return status;
    }
    *result = list.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

void free_list(int32_t count, Locator** list) {
  if (count < 1 || !list) return;
  for (int32_t i = 0; i < count; ++i) free_properties(list[i]);
  std::free(list);
}

// Functions without W.
template <class Call>
int32_t with_name(GX_CONNECTION* handle, const char* name, Call&& wide_twin) {
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(wide_twin, NarrowText{name, kMaxQualifiedName, GXE_LOCATOR_NOT_FOUND});
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_locator_create(GX_CONNECTION* handle, const GX_LOCATORINFO* locator) {
  return TRACED(store(handle, Command::LocatorCreate, locator), ADR(handle), IN(locator));
}
int32_t GX_locator_alter(GX_CONNECTION* handle, const GX_LOCATORINFO* locator) {
  return TRACED(store(handle, Command::LocatorAlter, locator), ADR(handle), IN(locator));
}
int32_t GX_locator_deleteW(GX_CONNECTION* handle, const WChar* locator_name) {
  return TRACED(remove(handle, locator_name), ADR(handle), IN(locator_name));
}
int32_t GX_locator_delete(GX_CONNECTION* handle, const char* locator_name) {
  return with_name(handle, locator_name,
                   [&](auto name) { return GX_locator_deleteW(handle, name); });
}
int32_t GX_locator_get_infoW(GX_CONNECTION* handle, const WChar* locator_name,
                             GX_LOCATORINFO* locator) {
  return TRACED(get_info(handle, locator_name, locator), ADR(handle), IN(locator_name),
                OUT(locator));
}
int32_t GX_locator_get_info(GX_CONNECTION* handle, const char* locator_name,
                            GX_LOCATORINFO* locator) {
  return with_name(handle, locator_name,
                   [&](auto name) { return GX_locator_get_infoW(handle, name, locator); });
}
int32_t GX_locator_get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_LOCATORINFO* locator) {
  return TRACED(get_info_by_id(handle, id, locator), ADR(handle), IN(id), OUT(locator));
}
int32_t GX_locator_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                  GX_LOCATORINFO*** locator_list, int32_t* count_addr) {
  empty_list(count_addr, locator_list);
  return TRACED(get_info_list(handle, where_clause, locator_list, count_addr), ADR(handle),
                IN(where_clause), OUT(count_addr), trace::after([&] {
                  if (*count_addr)
                    trace::write_each("locator_list", *locator_list, *count_addr, trace::kOutput);
                }));
}
int32_t GX_locator_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                 GX_LOCATORINFO*** locator_list, int32_t* count_addr) {
  empty_list(count_addr, locator_list);
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_locator_get_info_listW, handle, NarrowText{where_clause}, locator_list,
                   count_addr);
}
void GX_locator_free_info_list(int32_t count, GX_LOCATORINFO** locator_list) {
  TRACED(free_list(count, locator_list), IN(count), ADR(locator_list));
}
