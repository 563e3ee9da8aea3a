// The description of a query that applications fill (query.h), as streams use it.
#ifndef KOB_CLIENT_STREAM_QUERY_INFO_H_
#define KOB_CLIENT_STREAM_QUERY_INFO_H_

#include <cstdlib>
#include <utility>

#include "base/system/wide_string.h"
#include "kob/query.h"
#include "kob/stream.h"

// GXE_BAD_QUERYINFO for null and for what is no live record.
GX_API int32_t GXS_query_info_ok(const GX_QUERYINFO* query);
// 0 for a query that lacks something. 1, or -1 for a traversal of which only the server can tell.
GX_API int32_t GXS_query_info_is_prepared(const GX_QUERYINFO* query);

namespace kob {

// Puts a copy of a text, or null, in the place of one that a record owns.
inline int32_t replace(WChar*& owned, const WChar* text) {
  WChar* copy = text ? GXS_wstrdup(text) : nullptr;
  if (text && !copy) return GXE_OUT_OF_MEMORY;
  std::free(std::exchange(owned, copy));
  return GXE_SUCCESS;
}

// Puts one more entry behind the others of an array from malloc. False without memory.
template <class T>
bool append(T*& entries, int32_t count, const T& entry) {
  auto* longer = static_cast<T*>(std::realloc(entries, (size_t{0} + count + 1) * sizeof(T)));
  if (!longer) return false;
  entries = longer;
  entries[count] = entry;
  return true;
}

// Puts a value for a marker at its position, from 1. Those before it that have none stay empty.
inline int32_t bind_value(int16_t& count, GX_INPUT_DESC*& markers, GX_PARAMETER_SLOT*& values,
                          int16_t position, const GX_INPUT_DESC& marker,
                          const GX_PARAMETER_SLOT& value) {
  for (; count < position; ++count)
    if (!append(markers, count, {}) || !append(values, count, {})) return GXE_OUT_OF_MEMORY;
  markers[position - 1] = marker;
  values[position - 1] = value;
  return GXE_SUCCESS;
}

// A FROM part with copies of its own in place of the one that `to` has.
int32_t copy_from(const GX_QUERYFROM& from, GX_QUERYFROM& to);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_QUERY_INFO_H_
