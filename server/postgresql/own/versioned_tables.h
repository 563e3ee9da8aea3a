// Tables with versions or branches. This server does not make any yet.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONED_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONED_TABLES_H_

#include <memory>

#include "server/store/layers/layers.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/versions/state_lines.h"

namespace kob::store {

struct VersionedTable {
  int32_t registration = 0;
  std::u16string name, row_id;
  std::vector<ColumnOfTable> columns;
  bool has_branches = false;

  std::string changes() const { return "kob_v" + std::to_string(registration); }
  std::string sees(int32_t lines, int which, const std::string& row = "") const {
    return "kob_sees(" + std::to_string(lines) + ", " + row + (row.empty() ? "" : ".") +
           "kob_state, " + std::to_string(which) + ")";
  }
  bool is_row_id(std::u16string_view column) const { return is_same_name(column, row_id); }
};
using VersionedPtr = std::shared_ptr<const VersionedTable>;

// Refuses, so that there is nothing behind it.
inline int32_t make_states(Session&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline const std::vector<VersionedPtr>& versioned_tables(Session& s) {
  return s.versioned;
}
inline VersionedPtr versioned_table(Session&, std::u16string_view) {
  return nullptr;
}
inline VersionedPtr multiversion_table(Session&, std::u16string_view) {
  return nullptr;
}
inline VersionedPtr multibranch_table(Session&, std::u16string_view) {
  return nullptr;
}
inline int32_t give_versions(Session&, int32_t, std::u16string_view, bool) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t take_versions(Session&, const VersionedTable&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline bool has_changes(Session&, const VersionedTable&) {
  return false;
}
inline int32_t drop_changes(Session&, const VersionedTable&) {
  return GXE_SUCCESS;
}
inline std::u16string index_of_changes(const VersionedTable&, std::u16string_view index) {
  return std::u16string(index);
}
inline int32_t copy_index(Session&, const VersionedTable&, std::u16string_view) {
  return GXE_SUCCESS;
}
std::u16string multiversion_view(Session& s, const VersionedTable& table);
inline int32_t index_changes(Session&, const VersionedTable&, const Layer&) {
  return GXE_SUCCESS;
}
inline int32_t follow_versioned_tables(Session&) {
  return GXE_SUCCESS;
}

// While it lives, the tables of the store can be changed although there are states.
class BaseIsOpen {
 public:
  BaseIsOpen(Session&, const VersionedTable&) {}
  ~BaseIsOpen() {}
  BaseIsOpen(const BaseIsOpen&) = delete;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONED_TABLES_H_
