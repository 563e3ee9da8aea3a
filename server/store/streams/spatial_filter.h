// The spatial filters of queries.
#ifndef KOB_SERVER_STORE_STREAMS_SPATIAL_FILTER_H_
#define KOB_SERVER_STORE_STREAMS_SPATIAL_FILTER_H_

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/geometry/box_tree.h"
#include "base/geometry/earth_search.h"
#include "base/geometry/frame.h"
#include "base/geometry/tq.h"
#include "client/shape/shape.h"
#include "kob/stream.h"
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
  // is searched, which must outlive this. A shape that these can't hold as a whole stays on the
  // earth, and rows are led there.
  int32_t set(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& layer);

  // Can only rows pass whose envelopes meet one of the windows?
  bool has_box() const;
  // ... and do all of these pass?
  bool is_box() const { return truth_ && compares_envelopes() && !earth_; }
  // The first one is mostly the envelope of the shape, and others lie where the plane has the same
  // places once more.
  const std::vector<GX_ENVELOPE>& windows() const { return windows_; }
  bool meets_window(const GX_ENVELOPE& envelope) const {
    return std::ranges::any_of(
        windows_, [&](const auto& window) { return shape::boxes_meet(window, envelope); });
  }
  // May there be shapes by now where no window looks?
  bool is_outdated(const Sight& sight) const {
    return stays_within_ends_ && may_find_beyond_end(sight);
  }
  // With a place for the mask it is computed, too: 0 for a filter that compares envelopes.
  int32_t test(const GX_SHAPE& stored, bool* passes, int32_t* mask = nullptr);

 private:
  bool compares_envelopes() const { return method_ <= SM_ENVP_BY_GRID; }
  int32_t set_shape(const Sight& sight, const GX_SHAPE& shape, const GX_COORDREF& from);
  int32_t take(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to);
  int32_t take_to_earth(const GX_SHAPE& shape, const GX_COORDREF& from);
  bool may_find_beyond_end(const Sight& sight) const;
  bool needs_frame(const GX_SHAPE& stored) const;
  int32_t take_to_frame(const GX_SHAPE& stored);
  int32_t compare(TQ_SEARCH* search, const GX_SHAPE& row, bool* holds, int32_t* mask);
  int32_t compare_on_earth(const GX_SHAPE& stored, bool* holds, int32_t* mask);
  // What the parts of a shape are found to be.
  struct Parts {
    int32_t count = 0, holding = 0;
    int32_t mask = 0;  // of the shape, as far as they tell it
    bool wants_mask = false;
  };
  int32_t compare_part(const GX_SHAPE& stored, int32_t level, Parts* parts);
  int32_t compare_quarters(const GX_SHAPE& stored, const GX_ENVELOPE& extent, int32_t level,
                           Parts* parts);

  Session* session_ = nullptr;
  const Layer* layer_ = nullptr;
  shape::Turn turn_;
  bool stays_within_ends_ = false;  // of the plane, where all shapes of the layer lie
  OwnShape shape_;
  OwnCoordref roomy_;  // of a shape that reaches beyond the layer's own reference, and in the frame
  TQ_SEARCH search_{};
  // For rows that lie elsewhere, though the earth has them there, too.
  std::optional<GX_SYSTEM_ENVELOPE> frame_box_;
  std::unique_ptr<shape::Frame> frame_;
  TQ_SEARCH framed_search_{};
  bool has_open_poles_ = false;
  OwnCoordref system_;  // the layer's, while the shape is on the earth
  std::unique_ptr<shape::EarthSearch> earth_;
  LibraryShape row_;  // as it is there
  std::string relation_;
  int32_t method_ = SM_ENVP;
  bool truth_ = true;
  std::vector<GX_ENVELOPE> windows_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_SPATIAL_FILTER_H_
