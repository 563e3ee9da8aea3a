// Archives: the history of a table. This server does not make any yet.
#ifndef KOB_SERVER_POSTGRESQL_OWN_ARCHIVES_H_
#define KOB_SERVER_POSTGRESQL_OWN_ARCHIVES_H_

#include <memory>

#include "own/table_definition.h"

namespace kob::store {

struct ArchivedTable {
  int32_t registration = 0;
  std::u16string name, row_id, history, from, to, history_id;
  std::vector<ColumnOfTable> columns;
  std::vector<std::pair<int32_t, int32_t>> layers;  // of the table, and of the history
  int64_t start_time = 0, flags = 0;
};
using ArchivedPtr = std::shared_ptr<const ArchivedTable>;

inline ArchivedPtr archived_table(Session&, std::u16string_view) {
  return nullptr;
}
inline std::vector<std::u16string> archived_tables(Session&) {
  return {};
}
inline ArchivedPtr archive_in(Session&, std::u16string_view) {
  return nullptr;
}
inline int32_t follow_archives(Session&) {
  return GXE_SUCCESS;
}
inline int32_t change_archive(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t archive_default(Session&, int64_t, int64_t) {
  return GXE_SUCCESS;
}
inline int32_t empty_archived_table(Session&, const ArchivedTable&) {
  return GXE_SUCCESS;
}
inline double last_moment(Session&) {
  return 0;
}
inline int64_t unix_time(double) {
  return 0;
}
inline int32_t check_no_history(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t check_no_archive(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t forget_archive(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_ARCHIVES_H_
