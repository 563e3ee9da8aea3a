#include "base/system/verify.h"

#include <span>

#include "base/system/names.h"

bool kob::is_expression(TextView name) {
  if (name.empty() || name.front() == u'"' || name.back() == u'"') return false;
  const size_t open = name.find(u'(');
  return (open != TextView::npos && name.find(u')', open) != TextView::npos) ||
         name.find(u' ') != TextView::npos;
}

namespace {

using kob::TextView;
using kob::view;

int32_t check_selected_column(const WChar* name, int32_t limit) {
  const int32_t status = GXS_verify_column_name_length(name, limit);
  if (status == GXE_SUCCESS) return GXE_SUCCESS;
  if (status != GXE_IRREGULAR_NAME && status != GXE_INVALID_PARAMETER) {
    return GXE_INVALID_COLUMN_DEFINITION;
  }
  return kob::is_expression(view(name)) ? GXE_SUCCESS : status;
}

class ColumnNames {
 public:
  explicit ColumnNames(int32_t limit) : limit_(limit) {}
  void need(const WChar* name) { good_ = good_ && !GXS_verify_column_name_length(name, limit_); }
  void need_if_set(const WChar* name) {
    if (*name) need(name);
  }
  void need_all(int32_t count, WChar** names) {
    for (int32_t i = 0; names && i < count; ++i) need(names[i]);
  }
  int32_t status() const { return good_ ? GXE_SUCCESS : GXE_INVALID_COLUMN_DEFINITION; }

 private:
  int32_t limit_;
  bool good_ = true;
};

bool is_column_type(int32_t type) {
  return type >= GX_INT16_TYPE && type <= GX_TIMESTAMP_TZ && type != GX_RASTER_TYPE;
}

bool is_column_size(const GX_COLUMN_DEF& column) {
  return column.size >= 0 ||
         (column.kob_type == GX_DATE_TYPE &&
          (column.size == GX_SIZE_DATE_ONLY || column.size == GX_SIZE_TIME_ONLY));
}

}  // namespace

int32_t GXS_queryinfo_verify_column_names(const GX_QUERYINFO* query, int32_t limit) {
  if (!query) return GXE_NULL_POINTER;
  if (limit < 30 || limit > 128) return GXE_INVALID_PARAMETER;
  for (int32_t i = 0; query->columns && i < query->num_columns; ++i) {
    if (int32_t status = check_selected_column(query->columns[i], limit)) return status;
  }
  ColumnNames names(limit);
  if (query->keyset) {
    names.need_if_set(query->keyset->keyset_column);
    names.need_if_set(query->keyset->target_column);
  }
  names.need_all(query->num_xpath_exprs, query->xpath_columns);
  names.need_all(query->num_doc_properties, query->doc_property_columns);
  const GX_BRANCHJOIN& join = query->branch_join;
  if (join.num_tables > 0 && join.tables) {
    names.need(join.primary_table);
    for (const GX_BRANCH_JOIN_TABLE& table : std::span(join.tables, join.num_tables)) {
      names.need(table.primary_column);
      names.need(table.join_column);
    }
  }
  return names.status();
}

int32_t GXS_verify_column_def(int32_t count, const GX_COLUMN_DEF* columns) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!columns) return GXE_NULL_POINTER;
  for (const GX_COLUMN_DEF& column : std::span(columns, count)) {
    const size_t length = view(column.column_name).size();
    if (length < 1 || length > 128 || !is_column_size(column)) return GXE_INVALID_COLUMN_DEFINITION;
    if (!is_column_type(column.kob_type)) return GXE_INVALID_COLUMN_TYPE;
  }
  return GXE_SUCCESS;
}

int32_t GXS_verify_registration(const GX_REGINFO* registration, int32_t limit) {
  constexpr int64_t kHasRowIdColumn = 1;
  if (!registration) return GXE_NULL_POINTER;
  if (!registration->table_name[0]) return GXE_TABLE_NOT_FOUND;
  if (!(registration->object_flags & kHasRowIdColumn)) return GXE_SUCCESS;
  if (!registration->rowid_column[0]) return GXE_COLUMN_NOT_FOUND;
  return GXS_verify_column_name_length(registration->rowid_column, limit);
}

int32_t GXS_verify_locator(const GX_LOCATORINFO* locator) {
  constexpr int32_t kLastType = 2;
  if (!locator) return GXE_NULL_POINTER;
  if (!locator->name[0]) return GXE_INVALID_LOCATOR_NAME;
  if (!locator->category[0]) return GXE_LOCATOR_HAS_NO_CATEGORY;
  if (locator->type > kLastType) return GXE_INVALID_LOCATOR_TYPE;
  for (int32_t i = 0; i < locator->num_properties; ++i) {
    if (!locator->properties || !locator->properties[i] || !*locator->properties[i] ||
        !locator->values || !locator->values[i]) {
      return GXE_INVALID_PARAMETER;
    }
  }
  return GXE_SUCCESS;
}

int32_t GXS_verify_branch(const GX_BRANCHINFO* branch) {
  if (!branch) return GXE_NULL_POINTER;
  return branch->name[0] ? GXE_SUCCESS : GXE_INVALID_BRANCH_NAME;
}

int32_t GXS_verify_version(const GX_VERSIONINFO* version) {
  if (!version) return GXE_NULL_POINTER;
  if (!version->name[0]) return GXE_INVALID_VERSION_NAME;
  return version->state_id < 0 ? GXE_INVALID_STATE_ID : GXE_SUCCESS;
}
