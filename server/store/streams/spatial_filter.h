// The spatial filters of queries.
#ifndef KOB_SERVER_STORE_STREAMS_SPATIAL_FILTER_H_
#define KOB_SERVER_STORE_STREAMS_SPATIAL_FILTER_H_

#include <memory>
#include <span>
#include <string>

#include "client/shape/shape.h"
#include "kob/stream.h"
#include "platform/shape/tq.h"
#include "server/store/layers/layers.h"

namespace kob::store {

class Sight;

struct FreeFilters {
  size_t count = 0;
  void operator()(GX_FILTER* filters) const;
};

// Filters as a client has sent them, with their shapes.
class GivenFilters {
 public:
  GivenFilters() = default;
  explicit GivenFilters(Session& s);  // off the channel

  std::span<const GX_FILTER> list() const { return {filters_.get(), count()}; }
  // The table and the column of the layer that is searched. Without them it is the first layer of
  // the query.
  std::u16string_view table() const { return named().table; }
  std::u16string_view column() const { return named().column; }

 private:
  struct Named {
    std::u16string_view table, column;
  };
  size_t count() const { return filters_ ? filters_.get_deleter().count : 0; }
  Named named() const;

  std::unique_ptr<GX_FILTER, FreeFilters> filters_;
};

class SpatialFilter {
 public:
  SpatialFilter() = default;
  ~SpatialFilter();
  SpatialFilter(const SpatialFilter&) = delete;

  // Takes the shape, or that of a row as the stream sees it, into the coordinates of the layer that
  // is searched.
  int32_t set(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& layer);

  // Can only rows pass whose envelopes meet that of the shape?
  bool has_box() const;
  // The sides of the envelope: least x, least y, greatest x, greatest y.
  double side(int which) const { return box_[which & 3]; }
  // ... and do all of these pass?
  bool is_box() const { return truth_ && method_ <= SM_ENVP_BY_GRID; }
  // With a place for the mask it is computed, too: 0 for a filter that compares envelopes.
  int32_t test(const GX_SHAPE& stored, bool* passes, int32_t* mask = nullptr);

 private:
  int32_t take(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& layer,
               const GX_COORDREF& to);
  bool meets_box(const GX_SHAPE& stored) const;

  GX_SHAPE* shape_ = nullptr;
  OwnCoordref roomy_;  // of a shape that reaches beyond the layer's own reference
  LibraryShape row_;   // as it is there
  TQ_SEARCH search_{};
  std::string relation_;
  int32_t method_ = SM_ENVP;
  bool truth_ = true;
  double box_[4] = {};
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_SPATIAL_FILTER_H_
