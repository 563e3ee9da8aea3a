// Spatial filters of a query.
#include <deque>

#include "base/geometry/tq.h"
#include "base/protocol/filter_record.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/no_server.h"
#include "client/shape/filter_forms.h"
#include "client/shape/shape.h"
#include "client/stream/stream.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// Table and column name go together: both are given or both are empty, and one alone is
// GXE_INVALID_PARAMETER. The length is tested for a given pair alone.
int32_t check_column(Request& r, const GX_FILTER& filter) {
  const bool has_table = filter.table[0], has_column = filter.column[0];
  if (has_table != has_column) return GXE_INVALID_PARAMETER;
  return has_column
             ? GXS_verify_column_name_length(filter.column, r.connection().column_names.allowed)
             : GXE_SUCCESS;
}

// The first rule that is broken decides the status, so moving a test changes what callers see. The
// null tests also have to stay ahead of the calls that use the pointer.
int32_t check_filter(Request& r, const GX_FILTER& filter) {
  if (int32_t status = check_column(r, filter)) return status;
  if (!is_search_method(filter.method)) return GXE_INVALID_SEARCH_METHOD;
  if (filter.method == SM_CBM) {
    if (CH_check_kob30_protocol(r.channel())) return GXE_RELEASE_UNSUPPORTED;
    if (!filter.cbm_source) return GXE_NULL_POINTER;
  }
  if (filter.filter_type == GX_SHAPE_FILTER) {
    if (!filter.shape) return GXE_NULL_POINTER;
    if (!TqsShapeIsActive(filter.shape)) return GXE_BAD_SHAPE;
    if (r.needs(90001) && !TqShapeIs32bitSafe(filter.shape)) return GXE_COORDINATE_OUT_OF_RANGE;
    // A shape filter is done here, so its id and id_table are not looked at; the tests below
    // concern GX_ID_FILTER alone.
    return GXS_map_shape_error_to_client(TqsShapeGenerateParametricPts(filter.shape));
  }
  if (filter.filter_type != GX_ID_FILTER) return GXE_INVALID_FILTER_TYPE;
  if (filter.id < 1) return GXE_ROW_NOT_FOUND;
  // With 32-bit ids on the other side, 2147483647 still passes and 2147483648 is
  // GXE_OVERFLOW_32BIT.
  if (r.needs(kWideIds) && filter.id > INT32_MAX) return GXE_OVERFLOW_32BIT;
  return filter.id_table[0] ? GXE_SUCCESS : GXE_INVALID_LAYER_NUMBER;
}

// Filters without a table are left out of the comparison; the others must match the first that
// names one. Tables "roads", "", "rivers" fail at the third. As this runs before check_filter, a
// later filter with the same table but no column gives GXE_ONLY_ONE_SPATIAL_COLUMN, not
// GXE_INVALID_PARAMETER.
int32_t check_filters(Request& r, std::span<const GX_FILTER> filters) {
  const GX_FILTER* named = nullptr;
  for (const GX_FILTER& filter : filters) {
    if (filter.table[0]) {
      if (!named) named = &filter;
      if (GXS_wstrcasecmp(filter.table, named->table) ||
          GXS_wstrcasecmp(filter.column, named->column))
        return GXE_ONLY_ONE_SPATIAL_COLUMN;
    }
    if (int32_t status = check_filter(r, filter)) return status;
  }
  return GXE_SUCCESS;
}

// Filters can be set between the set-up of a query and its execution. In kInitialize the operation
// decides, and just layer and log queries pass; states not listed here pass too.
int32_t check_status(const Stream& stream) {
  switch (stream.status) {
    case kInitialize:
      return stream.operation == kLayerQuery || stream.operation == kLogQuery
                 ? GXE_SUCCESS
                 : GXE_INVALID_STREAM_OPERATION;
    case kExecute:
    case kFetch:
      return GXE_STREAM_IN_PROGRESS;
    case kFinished:
      return GXE_OUT_OF_SEQUENCE;
    default:
      return GXE_SUCCESS;
  }
}

// Filters as they travel: with the relation texts as the shape library reads them, and the text of
// each shape's coordinate system. Nothing is written into the caller's, whose shapes other threads
// may just use, too.
class SentFilters {
 public:
  ~SentFilters() {
    for (GX_FILTER& filter : filters_) TqCodeFree(filter.cbm_compiled);
  }
  int32_t prepare(std::span<const GX_FILTER> filters) {
    filters_.assign(filters.begin(), filters.end());
    // The copied pointers are not ours, and the destructor frees what stands here. All are cleared
    // before the first compilation, so that a syntax error in the second relation leaves nothing
    // of the caller's to be freed.
    for (GX_FILTER& filter : filters_) filter.cbm_compiled = nullptr;
    for (GX_FILTER& filter : filters_) {
      if (filter.method != SM_CBM) continue;
      const auto text = narrow(filter.cbm_source);
      if (!text || TqCompareCompile(text->c_str(), &filter.cbm_compiled))
        return GXE_RELATION_SYNTAX;
    }
    // Deques leave their elements in place when they grow at the end. The filters point into
    // shapes_, and the shapes use what coordrefs_ hands out, so vectors could leave earlier
    // filters with dangling pointers.
    for (GX_FILTER& filter : filters_) {
      if (filter.filter_type != GX_SHAPE_FILTER) continue;
      SentCoordref& coordref = coordrefs_.emplace_back(filter.shape->coordref);
      if (coordref.status()) return coordref.status();
      // The structure is copied first and its coordref replaced afterwards, so the replacement
      // lands in the copy.
      filter.shape = &shapes_.emplace_back(*filter.shape);
      filter.shape->coordref = coordref.get();
    }
    return GXE_SUCCESS;
  }
  // Valid as long as this object lives and prepare is not called again; the caller's shapes must
  // last as long, too.
  const GX_FILTER* get() const { return filters_.data(); }

 private:
  std::vector<GX_FILTER> filters_;
  std::deque<SentCoordref> coordrefs_;
  std::deque<GX_SHAPE> shapes_;  // their points are the caller's
};

int32_t set_constraints(GX_STREAM* handle, int16_t order, int32_t calc_masks, int16_t count,
                        const GX_FILTER* filters) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    if (count < 0 || calc_masks < 0 || calc_masks > 1) return GXE_INVALID_PARAMETER;
    if (count > 0 && !filters) return GXE_NULL_POINTER;
    if (order < 1 || order > 3) return GXE_INVALID_PARAMETER;
    const std::span all(filters, count);
    if (int32_t status = check_filters(r, all)) return status;
    // The state comes after the filters: a bad filter is told as such even while the stream is in
    // progress.
    if (int32_t status = check_status(stream)) return status;
    SentFilters filters_sent;
    if (int32_t status = filters_sent.prepare(all)) return status;
    // Refers to filters_sent, so it may run only while that is alive, as it is during r.call.
    const auto write = [&](CHANLSYS* channel) {
      return CH_write_filter_array(channel, count, filters_sent.get());
    };
    const int32_t status = r.driver() ? r.driver()->stream_set_spatial_constraints(
                                            stream.id, order, calc_masks, count, filters_sent.get())
                                      : r.call(Command::SetSpatialConstraints, stream.id, order,
                                               calc_masks, sent(write));
    // A failure also drops the masks of earlier filters. Three filters with calc_masks 1 give
    // three zero masks on success; with calc_masks 0, or after an error, there are none.
    stream.has_new_filters = status == GXE_SUCCESS && count > 0;
    stream.masks.assign(status == GXE_SUCCESS && calc_masks ? count : 0, 0);
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_set_spatial_constraints64W(GX_STREAM* stream, int16_t search_order,
                                             int32_t calc_masks, int16_t num_filters,
                                             const GX_FILTER* filters) {
  return TRACED(set_constraints(stream, search_order, calc_masks, num_filters, filters),
                ADR(stream), IN(search_order), IN_AS(bool, calc_masks), IN(num_filters),
                IN_EACH(filters, num_filters));
}
// The count is tested before the conversion reads the array. The converted filters are a temporary
// that lives until the call has returned, and the try block covers their allocation, which happens
// outside the traced call.
int32_t GX_stream_set_spatial_constraintsW(GX_STREAM* stream, int16_t search_order,
                                           int32_t calc_masks, int16_t num_filters,
                                           const GX_FILTER_32* filters) try {
  if (num_filters < 0) return GXE_INVALID_PARAMETER;
  if (num_filters > 0 && !filters) return GXE_NULL_POINTER;
  return GX_stream_set_spatial_constraints64W(stream, search_order, calc_masks, num_filters,
                                              with_long_ids(num_filters, filters).data());
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

// A negative count would become a huge vector size, hence the test up front. Each filter has its
// own Text in relations, which must outlive the call just as wide does.
int32_t GX_stream_set_spatial_constraints64(GX_STREAM* stream, int16_t search_order,
                                            int32_t calc_masks, int16_t num_filters,
                                            const GX_FILTER_A* filters) try {
  if (num_filters < 0) return GXE_INVALID_PARAMETER;
  if (num_filters > 0 && !filters) return GXE_NULL_POINTER;
  std::vector<GX_FILTER> wide(num_filters);
  std::vector<Text> relations(num_filters);
  for (int16_t i = 0; i < num_filters; ++i)
    if (int32_t status = with_wide_texts(filters[i], &wide[i], &relations[i])) return status;
  return GX_stream_set_spatial_constraints64W(stream, search_order, calc_masks, num_filters,
                                              wide.data());
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
// Widens the ids here and leaves the texts to the 64-bit variant, so two copies are made on the
// way.
int32_t GX_stream_set_spatial_constraints(GX_STREAM* stream, int16_t search_order,
                                          int32_t calc_masks, int16_t num_filters,
                                          const GX_FILTER_32_A* filters) try {
  if (num_filters < 0) return GXE_INVALID_PARAMETER;
  if (num_filters > 0 && !filters) return GXE_NULL_POINTER;
  return GX_stream_set_spatial_constraints64(stream, search_order, calc_masks, num_filters,
                                             with_long_ids(num_filters, filters).data());
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
