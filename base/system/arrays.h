// Arrays and records that callers get and give back with free().
#ifndef KOB_BASE_SYSTEM_ARRAYS_H_
#define KOB_BASE_SYSTEM_ARRAYS_H_

#include "kob/aggregate_lod.h"
#include "kob/column.h"
#include "kob/query.h"
#include "kob/statistics.h"

// `count` pointers with a zero-filled buffer for each, all in one block. GXE_FAILED without memory.
GX_API int32_t GXS_allocate_string_array(char*** block, int32_t count, int32_t size);
GX_API int32_t GXS_allocate_wstring_array(WChar*** block, int32_t count, int32_t length);

GX_API int32_t GXS_column_def_allocate(int16_t count, GX_COLUMN_DEF** columns);
GX_API int32_t GXS_column_def_duplicate(int16_t count, const GX_COLUMN_DEF* source, int16_t* copied,
                                        GX_COLUMN_DEF** columns);

// Between the array types of the 32-bit and the 64-bit interface. An empty array is null. Where a
// check word is given and not 0, a value that 32 bits don't hold ends the copy: it is stored in the
// word, GXE_OVERFLOW_32BIT comes back, and the array made so far is the caller's.
GX_API int32_t GXS_alloc_copy_i32array_to_i64(int64_t count, const int32_t* from, int64_t** to);
GX_API int32_t GXS_alloc_copy_i64array_to_i32(int64_t count, const int64_t* from, int32_t** to);
GX_API int32_t GXS_alloc_copy_i64array_to_i32_checked(int64_t count, const int64_t* from,
                                                      int32_t** to, int64_t* check);
GX_API int32_t GXS_copy_i64array_to_i32_checked(int64_t count, const int64_t* from, int32_t* to,
                                                int64_t* check);

// After GXE_OUT_OF_MEMORY the part that was made is at the address, to be freed like a whole one.
GX_API int32_t GXS_allocate_aggregate_lod_struct(GX_AGGREGATELODINFO** info, int16_t num_bin_types,
                                                 int16_t num_srids, int16_t num_stats);
GX_API int32_t GXS_initialize_aggregatelodinfo(GX_AGGREGATELODINFO* info);
// With `free_parts` the record itself stays.
GX_API void GXS_free_aggregate_lod_struct(GX_AGGREGATELODINFO* info, int32_t free_parts);
// The column or table that holds the cells of an srid. GXE_INVALID_PARAMETER without any srid.
GX_API int32_t GXS_aggregate_make_static_shape_name(const GX_AGGREGATELODINFO* info, int32_t srid,
                                                    WChar* name);
GX_API int32_t GXS_stat_desc_array_equal(int32_t count1, const GX_STAT_DESC* array1, int32_t count2,
                                         const GX_STAT_DESC* array2);
// All zero but for the query type; the tag stays.
GX_API int32_t GXS_initialize_queryinfo(GX_QUERYINFO* query);

#endif  // KOB_BASE_SYSTEM_ARRAYS_H_
