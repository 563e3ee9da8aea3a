// How often the server's own tables were changed. Clients that keep a list of layers, say, read it
// anew only when the number has become another one, whoever has made the change.
#ifndef KOB_SERVER_STORE_TABLES_CHANGE_COUNTS_H_
#define KOB_SERVER_STORE_TABLES_CHANGE_COUNTS_H_

#include <algorithm>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// What clients keep copies of. Pixels, running numbers and logged ids change too often for that.
constexpr const char* kCounted[] = {"kob_layers",         "kob_registry",
                                    "kob_comments",       "kob_columns",
                                    "kob_metadata",       "kob_fulltext",
                                    "kob_locators",       "kob_locator_properties",
                                    "kob_raster_columns", "kob_spatial_references",
                                    "kob_states",         "kob_versions",
                                    "kob_archives",       "kob_storage",
                                    "kob_branches"};
inline bool is_counted(std::string_view table) {
  return std::ranges::find(kCounted, table) != std::end(kCounted);
}

struct ChangeCount {
  std::u16string table;
  uint32_t changes;
};
// Of those that are there. Each database has its own way to know.
int32_t read_counts(Session& s, std::vector<ChangeCount>* counts);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_CHANGE_COUNTS_H_
