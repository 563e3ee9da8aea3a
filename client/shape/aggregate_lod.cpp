/*
 * Creates, fills, reads and frees GX_AGGREGATELODINFO records, which hold lists of bin types,
 * SRIDs and statistics, a table name, a range of levels and two flags. Each GX_ function runs a
 * helper from the unnamed namespace, or record::set(), inside TRACED, which also gets a
 * description of the arguments. Lists that the getters give out are separate heap copies, so a
 * caller returns them through the matching free function with the count it received.
 */
#include "client/shape/aggregate_lod.h"

#include <algorithm>
#include <cstdlib>

#include "base/system/arrays.h"
#include "base/system/record_tags.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

using Info = GX_AGGREGATELODINFO;

// Negative counts are taken as zero, so -1 asks for no slots just as 0 does.
int32_t create(Info** info, int16_t num_bin_types, int16_t num_srids, int16_t num_stats) {
  if (!info) return GXE_NULL_POINTER;
  const int32_t status = GXS_allocate_aggregate_lod_struct(
      info, std::max<int16_t>(num_bin_types, 0), std::max<int16_t>(num_srids, 0),
      std::max<int16_t>(num_stats, 0));
  if (status == GXE_SUCCESS) return GXS_initialize_aggregatelodinfo(*info);
  // Releases whatever the failed allocation left in *info before the pointer is cleared; the other
  // order would lose it.
  GXS_free_aggregate_lod_struct(*info, 0);
  *info = nullptr;
  return status;
}

// Ignores a pointer that is no valid record. With free_parts set to 1 the record itself stays
// usable, and a later call with 0 is still needed to release it.
void free_info(Info* info, int32_t free_parts) {
  if (record::check(info) == GXE_SUCCESS) GXS_free_aggregate_lod_struct(info, free_parts);
}

int32_t set_table_name(Info* info, const WChar* name) {
  if (int32_t status = record::check(info)) return status;
  if (name && !*name) return GXE_INVALID_PARAMETER;
  return record::set(info, &Info::table_name, name);
}

// An array of the record grown or shrunk; it stays as it was without memory.
template <class Value>
int32_t resize(Info* info, int16_t Info::*count, Value* Info::*values, int16_t size) {
  // realloc() keeps the old block when it fails, so pointer and count may change only once the
  // result is known. Callers must pass a size of at least 1, since 0 could free the block and
  // still give null. Slots gained by growing are not set; the caller fills them.
  void* grown = std::realloc(info->*values, size * sizeof(Value));
  if (!grown) return GXE_OUT_OF_MEMORY;
  info->*values = static_cast<Value*>(grown);
  info->*count = size;
  return GXE_SUCCESS;
}

// Adds a value to a list without repeats; the member pointers choose the list. Zero marks a free
// slot. From {0, 0}, adding 3 gives {3, 0}, 3 again changes nothing, 1 gives {3, 1} and 4 grows
// the list to {3, 1, 4}.
int32_t add(Info* info, int16_t Info::*count, int32_t* Info::*values, int32_t value, bool valid) {
  if (int32_t status = record::check(info)) return status;
  if (!valid) return GXE_INVALID_PARAMETER;
  for (int16_t i = 0; i < info->*count; ++i) {
    int32_t& slot = (info->*values)[i];
    // A slot filled here equals the value, so the next line ends the search for it as well as for
    // a repeat.
    if (slot == 0) slot = value;
    if (slot == value) return GXE_SUCCESS;
  }
  const int16_t old = info->*count;
  // At 32767 entries, old + 1 would no longer fit the int16_t count and would turn negative.
  if (old == INT16_MAX) return GXE_INVALID_PARAMETER;
  if (int32_t status = resize(info, count, values, old + 1)) return status;
  (info->*values)[old] = value;
  return GXE_SUCCESS;
}

// Null for none, which free_copy() would not free.
template <class Value>
int32_t copy(const Info* info, int16_t Info::*count, Value* Info::*values, int16_t* copied,
             Value** result) {
  if (!copied || !result) return GXE_NULL_POINTER;
  const int16_t size = info->*count;
  *result = nullptr;
  *copied = 0;
  // The outputs are already null and 0, so an empty list and a failed allocation both leave the
  // caller with something that free_copy() accepts.
  if (size < 1) return GXE_SUCCESS;
  *result = static_cast<Value*>(std::calloc(size, sizeof(Value)));
  if (!*result) return GXE_OUT_OF_MEMORY;
  std::copy_n(info->*values, size, *result);
  *copied = size;
  return GXE_SUCCESS;
}

int32_t get_bin_types(const Info* info, int16_t* count, int32_t** types) {
  if (int32_t status = record::check(info)) return status;
  // copy() tests these too, but testing here lets a null argument win over
  // GXE_TABLE_NOT_AGGREGATED.
  if (!count || !types) return GXE_NULL_POINTER;
  // Only an exact 0 is refused; the -99 of a new record passes, so its bin types can be read
  // before the flag is set.
  if (info->is_enabled == 0) return GXE_TABLE_NOT_AGGREGATED;
  return copy(info, &Info::num_bin_types, &Info::bin_types, count, types);
}
int32_t get_srids(const Info* info, int16_t* count, int32_t** srids) {
  if (int32_t status = record::check(info)) return status;
  return copy(info, &Info::num_srids, &Info::srids, count, srids);
}
int32_t get_stats(const Info* info, int16_t* count, GX_STAT_DESC** stats) {
  if (int32_t status = record::check(info)) return status;
  return copy(info, &Info::num_stats, &Info::stats, count, stats);
}

// Replaces the whole list, where add() extends one. stats is the address of a pointer to count
// descriptors in a row, not an array of count pointers. A refused count or a failed resize leaves
// the old list in place.
int32_t set_stats(Info* info, int16_t count, GX_STAT_DESC* const* stats) {
  if (int32_t status = record::check(info)) return status;
  if (!stats || !*stats) return GXE_NULL_POINTER;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (int32_t status = resize(info, &Info::num_stats, &Info::stats, count)) return status;
  std::copy_n(*stats, count, info->stats);
  return GXE_SUCCESS;
}

template <class Value>
void free_copy(int16_t count, Value* values) {
  // Uses the same limit as copy(), which gives a null pointer with a count of 0. Passing 0 with a
  // real list would leak it.
  if (count >= 1) std::free(values);
}

int32_t get_lods(const Info* info, int32_t* min, int32_t* max) {
  if (int32_t status = record::check(info)) return status;
  if (!min || !max) return GXE_NULL_POINTER;
  *min = info->min_lod;
  *max = info->max_lod;
  return GXE_SUCCESS;
}
int32_t set_lods(Info* info, int16_t min, int16_t max) {
  if (int32_t status = record::check(info)) return status;
  // A single level is a valid range, so 1 to 1 passes while 0 to 5 and 6 to 5 are refused. Testing
  // before either field is written keeps the old range whole.
  if (min < 1 || min > max) return GXE_INVALID_PARAMETER;
  info->min_lod = min;
  info->max_lod = max;
  return GXE_SUCCESS;
}

// Flag and error code share one return value: a bad record gives its status, a good one the stored
// number, which need not be 0 or 1.
int32_t is_enabled(const Info* info) {
  const int32_t status = record::check(info);
  return status ? status : info->is_enabled;
}
// Gives 0 for a bad record as well, so unlike is_enabled() it does not report an error.
int32_t is_static(const Info* info) {
  return record::check(info) == GXE_SUCCESS && info->is_static != 0;
}

}  // namespace

int32_t GXS_aggregatelod_info_ok(const GX_AGGREGATELODINFO* agg_lod) {
  return record::check(agg_lod);
}

int32_t GX_aggregatelodinfo_create(GX_AGGREGATELODINFO** agg_lod, int16_t num_bin_types,
                                   int16_t num_srids, int16_t num_stat_descs) {
  return TRACED(create(agg_lod, num_bin_types, num_srids, num_stat_descs),
                OPAQUE("GX_AGGREGATELODINFO", agg_lod), IN(num_bin_types), IN(num_srids),
                IN(num_stat_descs), NEW(agg_lod));
}
void GX_aggregatelodinfo_free(GX_AGGREGATELODINFO* agg_lod, int32_t free_parts) {
  TRACED(free_info(agg_lod, free_parts), ADR(agg_lod), IN(free_parts));
}
int32_t GX_aggregatelodinfo_set_table_name(GX_AGGREGATELODINFO* agg_lod, const WChar* table_name) {
  return TRACED(set_table_name(agg_lod, table_name), ADR(agg_lod), IN(table_name));
}

int32_t GX_aggregatelodinfo_add_bin_type(GX_AGGREGATELODINFO* agg_lod, int32_t bin_type) {
  return TRACED(add(agg_lod, &Info::num_bin_types, &Info::bin_types, bin_type,
                    bin_type >= GX_BIN_GEOHASH && bin_type <= GX_BIN_POINTY_GEOHEX),
                ADR(agg_lod), IN(bin_type));
}
// Requiring at least 1 keeps 0 out of the list, where add() would read it as a free slot.
int32_t GX_aggregatelodinfo_add_srid(GX_AGGREGATELODINFO* agg_lod, int32_t srid) {
  return TRACED(add(agg_lod, &Info::num_srids, &Info::srids, srid, srid >= 1), ADR(agg_lod),
                IN(srid));
}
int32_t GX_aggregatelodinfo_set_stat_descs(GX_AGGREGATELODINFO* agg_lod, int16_t num_stat_descs,
                                           GX_STAT_DESC** stat_desc) {
  return TRACED(set_stats(agg_lod, num_stat_descs, stat_desc), ADR(agg_lod), IN(num_stat_descs),
                OPAQUE("GX_STAT_DESC", stat_desc));
}

int32_t GX_aggregatelodinfo_get_bin_types(const GX_AGGREGATELODINFO* agg_lod,
                                          int16_t* num_bin_types, int32_t** bin_types) {
  return TRACED(get_bin_types(agg_lod, num_bin_types, bin_types), ADR(agg_lod), ADR(num_bin_types),
                OPAQUE("LONG", bin_types), OUT(num_bin_types),
                OUT_EACH(*bin_types, *num_bin_types));
}
int32_t GX_aggregatelodinfo_get_srids(const GX_AGGREGATELODINFO* agg_lod, int16_t* num_srids,
                                      int32_t** srid_array) {
  return TRACED(get_srids(agg_lod, num_srids, srid_array), ADR(agg_lod), ADR(num_srids),
                OPAQUE("LONG", srid_array), OUT(num_srids), OUT_EACH(*srid_array, *num_srids));
}
int32_t GX_aggregatelodinfo_get_stat_descs(const GX_AGGREGATELODINFO* agg_lod, int16_t* num_stats,
                                           GX_STAT_DESC** stat_desc) {
  return TRACED(get_stats(agg_lod, num_stats, stat_desc), ADR(agg_lod), ADR(num_stats),
                OPAQUE("GX_STAT_DESC", stat_desc), OUT(num_stats),
                OUT_EACH(*stat_desc, *num_stats));
}
void GX_aggregatelodinfo_free_bin_types(int16_t num_bin_types, int32_t* bin_types) {
  TRACED(free_copy(num_bin_types, bin_types), IN(num_bin_types), OPAQUE("LONG", bin_types));
}
void GX_aggregatelodinfo_free_srids(int16_t num_srids, int32_t* srid_array) {
  TRACED(free_copy(num_srids, srid_array), IN(num_srids), OPAQUE("LONG", srid_array));
}
void GX_aggregatelodinfo_free_stat_descs(int16_t num_stats, GX_STAT_DESC* stat_descs) {
  TRACED(free_copy(num_stats, stat_descs), IN(num_stats), OPAQUE("GX_STAT_DESC", stat_descs));
}

int32_t GX_aggregatelodinfo_get_lods(const GX_AGGREGATELODINFO* agg_lod, int32_t* min_lod,
                                     int32_t* max_lod) {
  return TRACED(get_lods(agg_lod, min_lod, max_lod), ADR(agg_lod), ADR(min_lod), ADR(max_lod),
                OUT(min_lod), OUT(max_lod));
}
int32_t GX_aggregatelodinfo_set_lods(GX_AGGREGATELODINFO* agg_lod, int16_t min_lod,
                                     int16_t max_lod) {
  return TRACED(set_lods(agg_lod, min_lod, max_lod), ADR(agg_lod), IN(min_lod), IN(max_lod));
}

int32_t GX_aggregatelodinfo_is_enabled(const GX_AGGREGATELODINFO* agg_lod) {
  return TRACED(is_enabled(agg_lod), ADR(agg_lod));
}
// Any non-zero argument is stored as 1.
int32_t GX_aggregatelodinfo_set_enabled(GX_AGGREGATELODINFO* agg_lod, int32_t is_enabled) {
  return TRACED(record::set(agg_lod, &Info::is_enabled, int32_t{is_enabled != 0}), ADR(agg_lod),
                IN_AS(bool, is_enabled));
}
int32_t GX_aggregatelodinfo_is_static(const GX_AGGREGATELODINFO* agg_lod) {
  return TRACED(is_static(agg_lod), ADR(agg_lod));
}
int32_t GX_aggregatelodinfo_set_static(GX_AGGREGATELODINFO* agg_lod, int32_t is_static) {
  return TRACED(record::set(agg_lod, &Info::is_static, int32_t{is_static != 0}), ADR(agg_lod),
                IN_AS(bool, is_static));
}
