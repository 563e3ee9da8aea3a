#include "client/shape/filter_forms.h"

#include <algorithm>

namespace kob {
namespace {

template <class Long, class Short>
Long lengthen(const Short& from) {
  Long to{};
  std::ranges::copy(from.table, to.table);
  std::ranges::copy(from.column, to.column);
  to.filter_type = from.filter_type;
  if (from.filter_type == GX_ID_FILTER) {
    to.id = from.row.id;
    std::ranges::copy(from.row.id_table, to.id_table);
  } else {
    to.shape = from.shape;
  }
  to.method = from.method;
  to.truth = from.truth;
  to.cbm_source = from.cbm_source;
  return to;
}

}  // namespace

GX_FILTER with_long_id(const GX_FILTER_32& filter) {
  return lengthen<GX_FILTER>(filter);
}
GX_FILTER_A with_long_id(const GX_FILTER_32_A& filter) {
  return lengthen<GX_FILTER_A>(filter);
}

}  // namespace kob
