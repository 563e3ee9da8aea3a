// Search filters as functions without W or without 64 take them, made into GX_FILTER.
#ifndef KOB_CLIENT_SHAPE_FILTER_FORMS_H_
#define KOB_CLIENT_SHAPE_FILTER_FORMS_H_

#include <vector>

#include "base/system/text.h"
#include "kob/stream.h"

namespace kob {

// A filter with its id made wider.
GX_FILTER with_long_id(const GX_FILTER_32& filter);
GX_FILTER_A with_long_id(const GX_FILTER_32_A& filter);

template <class Filter>
auto with_long_ids(int16_t count, const Filter* filters) {
  std::vector<decltype(with_long_id(*filters))> result(count);
  for (int16_t i = 0; i < count; ++i) result[i] = with_long_id(filters[i]);
  return result;
}

// A filter with its texts in the process code page made wide. It borrows `relation`.
int32_t with_wide_texts(const GX_FILTER_A& from, GX_FILTER* to, Text* relation);

// Is this the number of a search method?
inline bool is_search_method(int32_t method) {
  return method >= SM_ENVP && method <= SM_CBM && method != 14;
}

}  // namespace kob

#endif  // KOB_CLIENT_SHAPE_FILTER_FORMS_H_
