/*
 * Brings filters into the forms with long ids or wide texts. In each conversion filter_type
 * decides whether the id with its table or the shape is carried over, and the other stays zero.
 */
#include "client/shape/filter_forms.h"

#include <algorithm>

#include "client/shape/byte_text.h"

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

int32_t widen_field(const char* text, size_t size, std::span<WChar> field) {
  // A field filled to its end has no terminator, so the length is capped at the field's size.
  const auto wide = widen({text, strnlen(text, size)});
  return wide ? put(field, *wide) : GXE_CODEPAGE_CONVERSION;
}

}  // namespace

int32_t with_wide_texts(const GX_FILTER_A& from, GX_FILTER* to, Text* relation) {
  *to = {};
  int32_t status = widen_field(from.table, sizeof from.table, to->table);
  // The first error is kept and later texts are skipped, but the other members are still filled
  // in.
  if (!status) status = widen_field(from.column, sizeof from.column, to->column);
  to->filter_type = from.filter_type;
  if (from.filter_type == GX_ID_FILTER) {
    to->id = from.id;
    if (!status) status = widen_field(from.id_table, sizeof from.id_table, to->id_table);
  } else {
    to->shape = from.shape;
  }
  to->method = from.method;
  to->truth = from.truth;
  if (from.method == SM_CBM && from.cbm_source) {
    *relation = from_bytes(from.cbm_source);
    // The filter points into relation, so the caller must keep that text alive and unchanged while
    // the filter is in use.
    to->cbm_source = relation->data();
  }
  return status;
}

GX_FILTER with_long_id(const GX_FILTER_32& filter) {
  return lengthen<GX_FILTER>(filter);
}
GX_FILTER_A with_long_id(const GX_FILTER_32_A& filter) {
  return lengthen<GX_FILTER_A>(filter);
}

}  // namespace kob
