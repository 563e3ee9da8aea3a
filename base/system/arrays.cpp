/*
 * Allocates, copies, compares and frees the plain C arrays and records that cross the library's
 * interface, and reports failures as status codes. Texts, number arrays and the parts of an
 * aggregate record go through the templates in the unnamed namespace, which take zero-filled
 * memory from calloc. No state is shared between calls, and what is made belongs to the caller. An
 * aggregate record is allocated first and initialized after that, since initializing keeps the
 * arrays that allocating put in it.
 */
#include "base/system/arrays.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "base/system/record_tags.h"
#include "base/system/wide_string.h"

namespace {

template <class Unit>
int32_t allocate_texts(Unit*** block, int32_t count, int32_t length) {
  if (!block) return GXE_NULL_POINTER;
  if (count < 1 || length < 1) return GXE_INVALID_PARAMETER;
  // Count and length have 31 bits, so that nothing here leaves 64.
  const size_t size = sizeof(Unit) * static_cast<size_t>(length);
  *block = static_cast<Unit**>(std::calloc(count, sizeof(Unit*) + size));
  if (!*block) return GXE_FAILED;
  // The buffers start right behind the pointers: with 8-byte pointers, 3 texts of 10 bytes take 3
  // * (8 + 10) = 54 bytes, with the buffers at 24, 34 and 44. One free() of the block releases the
  // texts too; none may be freed alone.
  auto* buffer = reinterpret_cast<Unit*>(*block + count);
  for (int32_t i = 0; i < count; ++i, buffer += length) (*block)[i] = buffer;
  return GXE_SUCCESS;
}

template <class From, class To>
int32_t copy_values(int64_t count, const From* from, To* to, int64_t* check) {
  for (int64_t i = 0; i < count; ++i) {
    // Only a narrowing copy with a nonzero check word tests the values: 2147483648 becomes
    // -2147483648 in 32 bits, differs, and ends the copy. Without the word the low 32 bits are
    // stored and the copy goes on.
    if (sizeof(To) < sizeof(From) && check && *check &&
        static_cast<int64_t>(static_cast<To>(from[i])) != from[i]) {
      *check = from[i];
      return GXE_OVERFLOW_32BIT;
    }
    to[i] = static_cast<To>(from[i]);
  }
  return GXE_SUCCESS;
}

template <class From, class To>
int32_t allocate_copy(int64_t count, const From* from, To** to, int64_t* check) {
  // A null source is accepted for count 0 alone. A call refused here or by the size check leaves
  // *to as it was.
  if (!to || (!from && count != 0)) return GXE_NULL_POINTER;
  if (count < 0 || count > INT64_MAX / static_cast<int64_t>(sizeof(To)))
    return GXE_INVALID_PARAMETER;
  *to = nullptr;
  if (count == 0) return GXE_SUCCESS;
  *to = static_cast<To*>(std::calloc(count, sizeof(To)));
  return *to ? copy_values(count, from, *to, check) : GXE_FAILED;
}

template <class Entry>
bool allocate_entries(int16_t count, int16_t* count_field, Entry** entries) {
  // A count of 0 or less keeps the null pointer and zero count of the fresh record. Otherwise the
  // count is stored only once the entries exist, so a record never claims entries it lacks.
  if (count <= 0) return true;
  *entries = static_cast<Entry*>(std::calloc(count, sizeof(Entry)));
  if (!*entries) return false;
  *count_field = count;
  return true;
}

}  // namespace

int32_t GXS_allocate_string_array(char*** block, int32_t count, int32_t size) {
  return allocate_texts(block, count, size);
}
int32_t GXS_allocate_wstring_array(WChar*** block, int32_t count, int32_t length) {
  return allocate_texts(block, count, length);
}

int32_t GXS_column_def_allocate(int16_t count, GX_COLUMN_DEF** columns) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!columns) return GXE_NULL_POINTER;
  *columns = static_cast<GX_COLUMN_DEF*>(std::calloc(count, sizeof(GX_COLUMN_DEF)));
  return *columns ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t GXS_column_def_duplicate(int16_t count, const GX_COLUMN_DEF* source, int16_t* copied,
                                 GX_COLUMN_DEF** columns) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!source || !copied) return GXE_NULL_POINTER;
  // This checks the address of the columns as well; *copied is stored only when there is a copy.
  if (int32_t status = GXS_column_def_allocate(count, columns)) return status;
  std::copy_n(source, count, *columns);
  *copied = count;
  return GXE_SUCCESS;
}

int32_t GXS_alloc_copy_i32array_to_i64(int64_t count, const int32_t* from, int64_t** to) {
  return allocate_copy(count, from, to, nullptr);
}
int32_t GXS_alloc_copy_i64array_to_i32(int64_t count, const int64_t* from, int32_t** to) {
  return allocate_copy(count, from, to, nullptr);
}
int32_t GXS_alloc_copy_i64array_to_i32_checked(int64_t count, const int64_t* from, int32_t** to,
                                               int64_t* check) {
  return allocate_copy(count, from, to, check);
}
int32_t GXS_copy_i64array_to_i32_checked(int64_t count, const int64_t* from, int32_t* to,
                                         int64_t* check) {
  if (!from || !to) return GXE_NULL_POINTER;
  if (count < 0) return GXE_INVALID_PARAMETER;
  return copy_values(count, from, to, check);
}

int32_t GXS_allocate_aggregate_lod_struct(GX_AGGREGATELODINFO** info, int16_t num_bin_types,
                                          int16_t num_srids, int16_t num_stats) {
  if (!info) return GXE_NULL_POINTER;
  *info = static_cast<GX_AGGREGATELODINFO*>(std::calloc(1, sizeof(GX_AGGREGATELODINFO)));
  if (!*info) return GXE_OUT_OF_MEMORY;
  GX_AGGREGATELODINFO& made = **info;
  // The first failure ends the chain. The parts after it stay null with zero counts, which
  // GXS_free_aggregate_lod_struct() accepts.
  return allocate_entries(num_bin_types, &made.num_bin_types, &made.bin_types) &&
                 allocate_entries(num_srids, &made.num_srids, &made.srids) &&
                 allocate_entries(num_stats, &made.num_stats, &made.stats)
             ? GXE_SUCCESS
             : GXE_OUT_OF_MEMORY;
}

int32_t GXS_initialize_aggregatelodinfo(GX_AGGREGATELODINFO* info) {
  if (!info) return GXE_NULL_POINTER;
  // The three arrays and their counts are left alone: clearing them after the allocation would
  // leak them.
  kob::record::set_tag(info);
  info->table_name[0] = 0;
  info->is_enabled = -99;
  info->is_static = 0;
  info->static_table[0] = 0;
  info->reserved1108 = info->reserved1976 = 0;
  info->reserved2016[0] = info->reserved2016[1] = nullptr;
  return GXE_SUCCESS;
}

void GXS_free_aggregate_lod_struct(GX_AGGREGATELODINFO* info, int32_t free_parts) {
  if (!info) return;
  std::free(info->bin_types);
  std::free(info->srids);
  std::free(info->stats);
  // Cleared so that a record kept with free_parts can go through here again: the second call frees
  // null pointers, which does nothing.
  info->bin_types = info->srids = nullptr;
  info->stats = nullptr;
  info->num_bin_types = info->num_srids = info->num_stats = 0;
  if (!free_parts) kob::record::release(info);
}

int32_t GXS_aggregate_make_static_shape_name(const GX_AGGREGATELODINFO* info, int32_t srid,
                                             WChar* name) {
  if (!info || !name) return GXE_NULL_POINTER;
  if (!info->srids || info->num_srids < 1) return GXE_INVALID_PARAMETER;
  const std::span srids(info->srids, info->num_srids);
  const bool known = std::ranges::find(srids, srid) != srids.end();
  const bool cloud_type = info->spatial_type >= 16 && info->spatial_type <= 19;
  // Only types 16 to 19 with a listed srid use the spatial column's own name. With srids 4326 and
  // 3857 and type 4, 3857 gives mvl_extent_3857, and the unlisted 2000 falls back to the first,
  // mvl_extent_4326. No size comes in, so the caller must have room for either name.
  if (known && cloud_type) {
    const kob::TextView column = kob::view(info->spatial_column);
    name[column.copy(name, column.size())] = 0;
  } else {
    GXS_wsprintf(name, "mvl_extent_%d", known ? srid : info->srids[0]);
  }
  return GXE_SUCCESS;
}

int32_t GXS_stat_desc_array_equal(int32_t count1, const GX_STAT_DESC* array1, int32_t count2,
                                  const GX_STAT_DESC* array2) {
  if (count1 != count2) return 0;
  // Two empty lists are equal even with null pointers, so this comes before the null check.
  if (count1 <= 0) return 1;
  if (!array1 || !array2) return 0;
  const std::span others(array2, count2);
  return std::ranges::all_of(std::span(array1, count1), [&](const GX_STAT_DESC& one) {
    return std::ranges::any_of(others, [&](const GX_STAT_DESC& other) {
      return one.stat_type == other.stat_type &&
             !GXS_wstrcasecmp(one.column_name, other.column_name);
    });
  });
}

int32_t GXS_initialize_queryinfo(GX_QUERYINFO* query) {
  if (!query) return GXE_SUCCESS;
  char tag[4];
  // The assignment below clears the tag with the rest, so it is set aside and put back.
  std::memcpy(tag, query->tag, sizeof tag);
  *query = {};
  std::memcpy(query->tag, tag, sizeof tag);
  query->query_type = GX_QUERYTYPE_JSFA;
  return GXE_SUCCESS;
}
