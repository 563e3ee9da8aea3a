// What the names of tables that callers give must be.
#ifndef KOB_BASE_SYSTEM_TABLE_NAME_CHECKS_H_
#define KOB_BASE_SYSTEM_TABLE_NAME_CHECKS_H_

#include "base/system/names.h"

namespace kob {

inline int32_t check_table_name(const WChar* table) {
  if (!table) return GXE_NULL_POINTER;
  if (!*table || view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
  return GXS_verify_table_name_length(table);
}

inline bool is_blank(const WChar* name) {
  return view(name).find_first_not_of(u' ') == TextView::npos;
}

// For commands to which a name that can't be one is that of no table.
inline int32_t check_existing_table(const WChar* table) {
  if (!table) return GXE_NULL_POINTER;
  if (is_blank(table) || view(table).size() > kMaxTableName) return GXE_TABLE_NOT_FOUND;
  return GXS_verify_table_name_length(table);
}

// `limit` is that of the DBMS for names of columns, or the one in force.
inline int32_t check_table_and_column(const WChar* table, const WChar* column, int32_t limit) {
  constexpr size_t kMaxColumn = 128;
  if (!table || !column) return GXE_NULL_POINTER;
  if (int32_t status = check_table_name(table)) return status;
  if (!*column || view(column).size() > kMaxColumn) return GXE_INVALID_PARAMETER;
  return GXS_verify_column_name_length(column, limit);
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_TABLE_NAME_CHECKS_H_
