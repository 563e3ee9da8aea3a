// The locators of a table.
#include <cstdlib>
#include <vector>

#include "base/protocol/metadata_record.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/table.h"

namespace kob {
namespace {

int32_t read_ids(GX_CONNECTION* handle, const WChar* table, std::vector<int32_t>* ids) {
  return request(handle, [&](Request& r) {
    if (is_blank(table) || view(table).size() > kMaxTableName) return GXE_TABLE_NOT_FOUND;
    return r.call(Command::TableGetLocator, table, received([&](CHANLSYS* channel) {
                    int32_t count = 0, id = 0;
                    if (int32_t status = CH_read_long(channel, &count)) return status;
                    for (int32_t i = 0; i < count; ++i) {
                      if (int32_t status = CH_read_long(channel, &id)) return status;
                      ids->push_back(id);
                    }
                    return GXE_SUCCESS;
                  }));
  });
}

int32_t get_locator(GX_CONNECTION* handle, int32_t id, GX_LOCATORINFO* locator) {
  return request(handle, [&](Request& r) {
    return r.call(Command::LocatorGetInfoById, id,
                  received([&](CHANLSYS* channel) { return CH_read_locator(channel, locator); }));
  });
}

void free_locators(int32_t count, GX_LOCATORINFO** list) {
  if (!list || count < 1) return;
  for (int32_t i = 0; i < count; ++i) {
    std::free(list[i]->properties);
    std::free(list[i]->values);
  }
  std::free(list);
}

// The records lie behind the pointers to them, in one block.
GX_LOCATORINFO** new_locators(size_t count) {
  const size_t pointers = (count + 1) / 2 * 2;
  auto** list = static_cast<GX_LOCATORINFO**>(
      std::calloc(1, pointers * sizeof(void*) + count * sizeof(GX_LOCATORINFO)));
  auto* records = reinterpret_cast<GX_LOCATORINFO*>(list + (list ? pointers : 0));
  for (size_t i = 0; list && i < count; ++i) record::set_tag(list[i] = records + i);
  return list;
}

int32_t list(GX_CONNECTION* handle, const WChar* table, GX_LOCATORINFO*** locators,
             int32_t* count) {
  if (int32_t status = check_handle(handle)) return status;
  if (!table || !locators || !count) return GXE_NULL_POINTER;
  *locators = nullptr;
  *count = 0;
  std::vector<int32_t> ids;
  if (int32_t status = read_ids(handle, table, &ids)) return status;
  if (ids.empty()) return GXE_SUCCESS;
  const int32_t found = static_cast<int32_t>(ids.size());
  GX_LOCATORINFO** made = new_locators(ids.size());
  if (!made) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < found; ++i) {
    if (int32_t status = get_locator(handle, ids[i], made[i])) {
      free_locators(found, made);
      return status;
    }
  }
  *locators = made;
  *count = found;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_get_locator_listW(GX_CONNECTION* handle, const WChar* table,
                                   GX_LOCATORINFO*** locator_list, int32_t* num_locators) {
  empty_list(num_locators, locator_list);
  return TRACED(told_by(handle, list(handle, table, locator_list, num_locators)), ADR(handle),
                IN(table), OUT(num_locators), OUT_EACH(*locator_list, *num_locators));
}
int32_t GX_table_get_locator_list(GX_CONNECTION* handle, const char* table,
                                  GX_LOCATORINFO*** locator_list, int32_t* num_locators) {
  empty_list(num_locators, locator_list);
  return call_wide(GX_table_get_locator_listW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND}, locator_list,
                   num_locators);
}
void GX_table_free_locator_list(int32_t count, GX_LOCATORINFO** locator_list) {
  TRACED(free_locators(count, locator_list), IN(count), ADR(locator_list));
}

int32_t GX_table_add_locatorW(GX_CONNECTION*, const WChar*, const GX_LOCATORINFO*) {
  return GXE_UNSUPPORTED;
}
int32_t GX_table_add_locator(GX_CONNECTION*, const char*, const GX_LOCATORINFO*) {
  return GXE_UNSUPPORTED;
}
int32_t GX_table_delete_locatorW(GX_CONNECTION*, const WChar*, const GX_LOCATORINFO*) {
  return GXE_UNSUPPORTED;
}
int32_t GX_table_delete_locator(GX_CONNECTION*, const char*, const GX_LOCATORINFO*) {
  return GXE_UNSUPPORTED;
}
