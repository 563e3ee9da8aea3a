// Sets of keys that the server keeps for queries.
#include "kob/key_set.h"

#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

constexpr int32_t kFirstRelease = 92004;

int32_t create(GX_CONNECTION* handle, WChar* table) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::KeysettableCreate, received([&](CHANLSYS* channel) {
                    return CH_read_safe_string(channel, table, kMaxTableName);
                  }));
  });
}
int32_t remove(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    if (!table || view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
    const int32_t status = r.needs(kFirstRelease);
    return status ? status : r.call(Command::KeysettableRemove, table);
  });
}
int32_t get_id(GX_CONNECTION* handle, int32_t* id) {
  return request(handle, [&](Request& r) {
    if (!id) return GXE_NULL_POINTER;
    const int32_t status = r.needs(kFirstRelease);
    return status ? status : r.call(Command::KeysettableGetKeysetID, out(id));
  });
}
int32_t empty(GX_CONNECTION* handle, int32_t id) {
  return request(handle, [&](Request& r) {
    const int32_t status = r.needs(kFirstRelease);
    return status ? status : r.call(Command::KeysettableDeleteKeyset, id);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_keysettable_createW(GX_CONNECTION* handle, WChar* table) {
  return TRACED(create(handle, table), ADR(handle), OUT(table));
}
int32_t GX_keysettable_create(GX_CONNECTION* handle, char* table) {
  if (!table) return told_by(handle, GXE_INVALID_PARAMETER);
  return call_narrow<kMaxTableName + 1>(
      table, [&](WChar* wide) { return GX_keysettable_createW(handle, wide); });
}
int32_t GX_keysettable_removeW(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(remove(handle, table), ADR(handle), IN(table));
}
int32_t GX_keysettable_remove(GX_CONNECTION* handle, const char* table) {
  return call_wide(GX_keysettable_removeW, handle, NarrowText{table, kMaxTableName});
}
int32_t GX_keysettable_get_keyset_id(GX_CONNECTION* handle, int32_t* keyset_id) {
  return TRACED(get_id(handle, keyset_id), ADR(handle), OUT(keyset_id));
}
int32_t GX_keysettable_delete_keyset(GX_CONNECTION* handle, int32_t keyset_id) {
  return TRACED(empty(handle, keyset_id), ADR(handle), IN(keyset_id));
}
