// Descriptions of indexes that an application wants to have.
#include <cstdlib>
#include <memory>
#include <utility>

#include "base/system/arrays.h"
#include "base/system/record_tags.h"
#include "base/system/wide_string.h"
#include "client/trace/traced.h"
#include "kob/table_index.h"

namespace kob {
namespace {

using Index = GX_INDEXINFO;

// Pointers and count are cleared together, so the description has either whole lists or none, and
// a second call only frees null.
void drop_columns(Index* index) {
  std::free(std::exchange(index->column_names, nullptr));
  std::free(std::exchange(index->ascending, nullptr));
  index->num_columns = 0;
}

// Does nothing for a record that is not live. The members go first, since they are reached through
// the record that is released last.
void release(Index* index) {
  if (!record::is_live(index)) return;
  drop_columns(index);
  std::free(index->filter_expr);
  record::release(index);
}

// The old columns go before the new ones are looked at, so any failure leaves the index without
// columns. A count below 1 is the way to clear them and needs no lists.
int32_t set_columns(Index* index, int16_t count, const WChar* const* names,
                    const int32_t* ascending) {
  constexpr size_t kMaxColumn = 128;
  if (int32_t status = record::check(index)) return status;
  drop_columns(index);
  if (count < 1) return GXE_SUCCESS;
  if (!names || !ascending) return GXE_NULL_POINTER;
  for (int16_t i = 0; i < count; ++i) {
    if (!names[i]) return GXE_NULL_POINTER;
    // A name of 128 characters still passes, because each text gets 129 with its end.
    if (!*names[i] || view(names[i]).size() > kMaxColumn) return GXE_INVALID_PARAMETER;
  }
  // Held by a guard until both lists exist, so the flags are freed if there is no memory for the
  // names.
  std::unique_ptr<int32_t, decltype(&std::free)> flags(
      static_cast<int32_t*>(std::calloc(count, sizeof(int32_t))), std::free);
  if (!flags) return GXE_OUT_OF_MEMORY;
  if (int32_t status = GXS_allocate_wstring_array(&index->column_names, count, kMaxColumn + 1))
    return status;
  for (int16_t i = 0; i < count; ++i) {
    put({index->column_names[i], kMaxColumn + 1}, view(names[i]));
    // Any value but 0 is stored as 1, so -5 means ascending as well.
    flags.get()[i] = ascending[i] != 0;
  }
  index->ascending = flags.release();
  index->num_columns = count;
  return GXE_SUCCESS;
}

int32_t set_filter(Index* index, const WChar* expression) {
  if (int32_t status = record::check(index)) return status;
  // The old filter is gone even if the copy fails for want of memory. A null expression stops here
  // and so removes the filter.
  std::free(std::exchange(index->filter_expr, nullptr));
  if (!expression) return GXE_SUCCESS;
  index->filter_expr = GXS_wstrdup(expression);
  return index->filter_expr ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t set_name(Index* index, const WChar* name) {
  if (int32_t status = record::check(index)) return status;
  // Emptied first, so that the old name does not outlive a new one that is refused.
  index->index_name[0] = 0;
  return put(index->index_name, view(name), GXE_INVALID_PARAMETER);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_indexinfo_create(GX_INDEXINFO** index_info) {
  return TRACED(record::create(index_info), NEW(index_info));
}
void GX_indexinfo_free(GX_INDEXINFO* index_info) {
  TRACED(release(index_info), ADR(index_info));
}
int32_t GX_indexinfo_set_columns(GX_INDEXINFO* index_info, int16_t num_columns,
                                 const WChar* const* column_names, const int32_t* ascending) {
  return TRACED(set_columns(index_info, num_columns, column_names, ascending), ADR(index_info),
                IN(num_columns), IN_EACH(column_names, num_columns),
                IN_EACH(ascending, num_columns));
}
int32_t GX_indexinfo_set_filter_expression(GX_INDEXINFO* index_info, const WChar* expression) {
  return TRACED(set_filter(index_info, expression), ADR(index_info), IN(expression));
}
int32_t GX_indexinfo_set_index_name(GX_INDEXINFO* index_info, const WChar* index_name) {
  return TRACED(set_name(index_info, index_name), ADR(index_info), IN(index_name));
}
int32_t GX_indexinfo_set_unique(GX_INDEXINFO* index_info, int32_t unique) {
  // Stores 0 or 1, whatever number the caller uses for true.
  return TRACED(record::set(index_info, &Index::unique, int32_t{unique != 0}), ADR(index_info),
                IN(unique));
}
