// The search of a table of shapes: the buckets say which shapes to look at, the shape library
// whether they pass.
#include <algorithm>
#include <deque>
#include <memory>
#include <string>

#include "base/geometry/box_tree.h"
#include "base/geometry/tq.h"
#include "client/shape/byte_text.h"
#include "client/shape/filter_forms.h"
#include "client/shape/shape.h"
#include "client/shape/shape_table.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

// The function to call, in one of its two forms. It belongs to the search and not to the table,
// since a search may run within another one's function.
struct Callback {
  GX_STABLE_FUNCTION64 with_long_id = nullptr;
  GX_STABLE_FUNCTION with_short_id = nullptr;

  explicit operator bool() const { return with_long_id || with_short_id; }
  const void* address() const {
    return with_long_id ? reinterpret_cast<const void*>(with_long_id)
                        : reinterpret_cast<const void*>(with_short_id);
  }
};

// One filter while a search runs.
class Condition {
 public:
  // Keeps a reference to the caller's filter, which therefore has to outlive the search.
  explicit Condition(const GX_FILTER& filter) : filter_(filter), search_{filter.shape, nullptr} {}
  ~Condition() { TqsSrchFree(&search_); }
  Condition(const Condition&) = delete;

  int32_t prepare();
  bool must_hold() const { return filter_.truth != 0; }
  // A relation may hold for shapes that lie anywhere.
  bool is_relation() const { return filter_.method == SM_CBM; }
  // Only shapes that lie within the filter's can pass.
  bool is_containment() const {
    return filter_.method == SM_SC || filter_.method == SM_SC_NO_ET ||
           filter_.method == SM_IDENTICAL;
  }
  const GX_SYSTEM_ENVELOPE& envelope() const { return filter_.shape->envelope; }
  bool passes(const GX_SHAPE& shape, int32_t* mask);

 private:
  const GX_FILTER& filter_;
  TQ_SEARCH search_;
  std::unique_ptr<char, decltype(&TqCodeFree)> relation_{nullptr, TqCodeFree};
};

// Has to succeed before envelope() or passes() is used. It works out a missing envelope in the
// caller's own shape and compiles the text of a relation.
int32_t Condition::prepare() {
  GX_SHAPE* shape = filter_.shape;
  if (!TqsShapeIsExtentFlagSet(shape)) {
    if (int32_t code = TqsNvelop(shape)) return status_of(code);
    TqsShapeSetExtentFlag(shape, 1);
  }
  if (int32_t code = TqsShapeGenerateParametricPts(shape)) return status_of(code);
  if (filter_.method != SM_CBM) return GXE_SUCCESS;
  char* code = nullptr;
  const int32_t fault = TqCompareCompile(to_bytes(view(filter_.cbm_source)).c_str(), &code);
  // Takes ownership before the fault is looked at, so the code is freed on either way out.
  relation_.reset(code);
  if (fault == TQ_OUT_OF_MEMORY) return GXE_OUT_OF_MEMORY;
  return fault ? GXE_RELATION_SYNTAX : GXE_SUCCESS;
}

bool Condition::passes(const GX_SHAPE& shape, int32_t* mask) {
  *mask = 0;
  // The methods up to this one are decided by the envelopes alone, and the mask stays 0.
  if (filter_.method <= SM_ENVP_BY_GRID) {
    return shape::boxes_meet(envelope(), shape.envelope) == must_hold();
  }
  int32_t dimensions[3][3];
  const int32_t status =
      GXS_map_shape_error_to_kob(TqsSrchComp(&search_, &shape, filter_.method, mask, dimensions));
  // A shape that can't be compared passes neither way.
  if (status != GXE_SUCCESS && status != GXE_FAILED) return false;
  bool holds = status == GXE_SUCCESS;
  // For a relation, success so far only means that the shapes could be compared; the compiled
  // relation decides from the mask.
  if (holds && relation_) {
    holds = TqEvaluateRelation(filter_.shape->entity_type, shape.entity_type, *mask, dimensions,
                               relation_.get()) == 1;
  }
  return holds == must_hold();
}

int32_t check(const GX_STABLE& table, const GX_FILTER& filter) {
  if (filter.filter_type != GX_SHAPE_FILTER) return GXE_INVALID_FILTER_TYPE;
  if (!filter.shape) return GXE_INVALID_SHAPE;
  if (!TqCoordRefIsEqual(filter.shape->coordref, table.coordref)) return GXE_INCOMPATIBLE_COORDREFS;
  if (!is_search_method(filter.method)) return GXE_INVALID_SEARCH_METHOD;
  return filter.method == SM_CBM && !filter.cbm_source ? GXE_INVALID_FILTER_TYPE : GXE_SUCCESS;
}

// The box outside of which nothing passes; false when nothing passes at all. Containments hold
// together and narrow each other. Of the other filters the one with the smallest box is enough.
bool find_box(const GX_STABLE& table, const std::deque<Condition>& conditions, BucketBox* box) {
  BucketBox smallest;
  int32_t smallest_size = INT32_MAX;
  for (const Condition& condition : conditions) {
    // A negated filter passes the shapes away from it, so its box doesn't say where to look.
    if (!condition.must_hold() || condition.is_relation()) continue;
    // Shapes in the table lie within its envelope, so a filter outside of it can't be met.
    if (!shape::boxes_meet(condition.envelope(), table.envelope)) return false;
    const BucketBox own = table.bucket_box(condition.envelope());
    // Boxes that shapes only have to touch can't be combined: a line across buckets 0 to 60
    // touches both 0 to 10 and 50 to 60, which share nothing. A shape that lies within two boxes
    // also lies within their shared part.
    if (condition.is_containment()) {
      *box = box->shared_with(own);
    } else if (const int32_t size = (own.maxx - own.minx) * (own.maxy - own.miny);
               size < smallest_size) {
      // The size is at most 255 * 255, and 0 for a box within one column or row, so the first such
      // filter is below INT32_MAX and gets taken.
      smallest = own;
      smallest_size = size;
    }
  }
  *box = box->shared_with(smallest);
  // Containment in buckets 9 to 19 and also in 199 to 199 leaves nothing, and the search ends
  // without a comparison.
  return !box->is_empty();
}

// The places whose shapes may touch a box, one after the other, while functions that are called
// in between add and delete shapes.
class Candidates {
 public:
  Candidates(const GX_STABLE& table, const BucketBox& box)
      : table_(table), box_(box), limit_(limit_of(box)) {}

  // The first from `place` on, or -1.
  int64_t next(int64_t place) {
    // An added shape isn't in the list, so the list is made anew; starting at -1 makes the first
    // call collect. Deletions need no new list, as may_touch fails for a free place.
    if (seen_ != table_.added) collect();
    if (!listed_) return table_.next(place, limit_);
    while (at_ < places_.size()) {
      const int64_t candidate = places_[at_++];
      // A new list starts over from the front, and the places before `place` have had their turn.
      if (candidate >= place && table_.may_touch(candidate, limit_)) return candidate;
    }
    return -1;
  }

 private:
  void collect() {
    seen_ = table_.added;
    at_ = 0;
    places_.clear();
    // When this is false there is no list, and next() scans the reaches instead.
    listed_ = table_.buckets.find(box_, &places_);
    // Shapes are reported in the order of places, whichever way they are found.
    std::ranges::sort(places_);
  }

  const GX_STABLE& table_;
  const BucketBox box_;
  const Reach limit_;
  std::vector<int64_t> places_;
  size_t at_ = 0;
  int64_t seen_ = -1;
  bool listed_ = false;
};

// Stops at the first filter that fails, so the masks are complete only when it returns true, which
// is when they are reported.
bool pass(std::deque<Condition>& conditions, const GX_SHAPE& shape, std::span<int32_t> masks) {
  auto mask = masks.begin();
  for (Condition& condition : conditions) {
    if (!condition.passes(shape, &*mask++)) return false;
  }
  return true;
}

int32_t report(const GX_STABLE::Place& place, const Callback& callback, void* argument,
               std::span<int32_t> masks, bool* go_on) {
  const auto count = static_cast<int16_t>(masks.size());
  if (callback.with_long_id) {
    *go_on = callback.with_long_id(argument, place.shape, place.user_id, place.associated, count,
                                   masks.data()) != 0;
    return GXE_SUCCESS;
  }
  // The short form can't express this id. Shapes in earlier places may have been reported by then.
  if (place.user_id > INT32_MAX) return GXE_OVERFLOW_32BIT;
  *go_on = callback.with_short_id(argument, place.shape, static_cast<int32_t>(place.user_id),
                                  place.associated, count, masks.data()) != 0;
  return GXE_SUCCESS;
}

int32_t search(GX_STABLE* table, int16_t num_filters, const GX_FILTER* filters,
               const Callback& callback, void* argument) {
  // Held until the search ends, also while the function runs, which may itself call the table from
  // this thread.
  const TableLock lock = lock_table(table);
  if (lock.status()) return lock.status();
  if (num_filters < 0) return GXE_INVALID_PARAMETER;
  if ((num_filters > 0 && !filters) || !callback) return GXE_NULL_POINTER;
  const std::span all(filters, num_filters);
  for (const GX_FILTER& filter : all) {
    // All filters are checked before the first is prepared, since preparing can change a filter's
    // shape.
    if (int32_t status = check(*table, filter)) return status;
  }
  // A deque, because a Condition can be neither copied nor moved, which a growing vector would
  // have to do.
  std::deque<Condition> conditions;
  for (const GX_FILTER& filter : all) {
    if (int32_t status = conditions.emplace_back(filter).prepare()) return status;
  }
  BucketBox box;
  if (!find_box(*table, conditions, &box)) return GXE_SUCCESS;

  // A search within the function of another one gives that one's place back.
  struct Running {
    // Tied to the scope, so that an error or an exception also restores the reported place and
    // ends the search.
    explicit Running(GX_STABLE* t) : table(t), reported(t->reported) { ++table->searches; }
    ~Running() {
      table->reported = reported;
      table->end_search();
    }
    GX_STABLE* const table;
    const int64_t reported;
  } const running(table);
  std::vector<int32_t> masks(num_filters);
  Candidates candidates(*table, box);
  bool go_on = true;
  for (int64_t i = 0; go_on && (i = candidates.next(i)) >= 0; ++i) {
    // A copy, since the function may grow the table and move the places, or delete this shape and
    // clear its place. The shape itself stays until the searches end.
    const GX_STABLE::Place place = table->places[i];
    if (!pass(conditions, *place.shape, masks)) continue;
    // Deleting the id 0 refers to this place, so it is set just before the function is called.
    table->reported = i;
    if (int32_t status = report(place, callback, argument, masks, &go_on)) return status;
  }
  return GXE_SUCCESS;
}

// The four public forms all end here and are traced under one name.
int32_t traced_search(GX_STABLE* sHandle, int16_t num_filters, const GX_FILTER* filters,
                      const Callback& callback, void* argument) {
  const void* func = callback.address();
  return TRACED_AS("GX_stable_search", search(sHandle, num_filters, filters, callback, argument),
                   ADR(sHandle), IN(num_filters), OPAQUE("GX_FILTER", filters),
                   IN_EACH(filters, num_filters), OPAQUE("FUNCTION", func),
                   OPAQUE("VOID", argument));
}

// --- Filters without W or without 64 ---

int32_t check_array(int16_t num_filters, const void* filters) {
  // Runs before filters are converted, as a negative count would turn into a huge vector size.
  if (num_filters < 0) return GXE_INVALID_PARAMETER;
  return num_filters > 0 && !filters ? GXE_NULL_POINTER : GXE_SUCCESS;
}

int32_t widen_filter(const GX_FILTER_A& from, GX_FILTER* to, Text* relation) {
  if (from.filter_type != GX_SHAPE_FILTER && from.filter_type != GX_ID_FILTER) {
    return GXE_INVALID_FILTER_TYPE;
  }
  if (from.filter_type == GX_SHAPE_FILTER && !from.shape) return GXE_INVALID_SHAPE;
  if (!is_search_method(from.method)) return GXE_INVALID_SEARCH_METHOD;
  if (from.method == SM_CBM && !from.cbm_source) return GXE_INVALID_FILTER_TYPE;
  return with_wide_texts(from, to, relation);
}

int32_t search_narrow(GX_STABLE* table, int16_t num_filters, const GX_FILTER_A* filters,
                      const Callback& callback, void* argument) {
  if (int32_t status = check_array(num_filters, filters)) return status;
  if (!callback) return GXE_NULL_POINTER;
  std::vector<GX_FILTER> wide(num_filters);
  // Both vectors have their full size before the loop and live until the search returns, so what
  // the wide filters point to stays in place.
  std::vector<Text> relations(num_filters);
  for (int16_t i = 0; i < num_filters; ++i) {
    if (int32_t status = widen_filter(filters[i], &wide[i], &relations[i])) return status;
  }
  return traced_search(table, num_filters, wide.data(), callback, argument);
}

template <class Filter, class Search>
int32_t search_short(GX_STABLE* table, int16_t num_filters, const Filter* filters,
                     GX_STABLE_FUNCTION func, void* argument, Search search) try {
  if (int32_t status = check_array(num_filters, filters)) return status;
  if (int32_t status = check_table(table)) return status;
  // The converted filters are a temporary that lives until the call has returned.
  return search(table, num_filters, with_long_ids(num_filters, filters).data(),
                Callback{.with_short_id = func}, argument);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace

int32_t GX_stable_search64W(GX_STABLE* sHandle, int16_t num_filters, const GX_FILTER* filters,
                            GX_STABLE_FUNCTION64 func, void* argument) {
  return traced_search(sHandle, num_filters, filters, {.with_long_id = func}, argument);
}
int32_t GX_stable_search64(GX_STABLE* sHandle, int16_t num_filters, const GX_FILTER_A* filters,
                           GX_STABLE_FUNCTION64 func, void* argument) try {
  return search_narrow(sHandle, num_filters, filters, {.with_long_id = func}, argument);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
int32_t GX_stable_searchW(GX_STABLE* sHandle, int16_t num_filters, const GX_FILTER_32* filters,
                          GX_STABLE_FUNCTION func, void* argument) {
  return search_short(sHandle, num_filters, filters, func, argument, traced_search);
}
// Converts twice: search_short lengthens the ids, then search_narrow widens the texts and goes on
// to traced_search.
int32_t GX_stable_search(GX_STABLE* sHandle, int16_t num_filters, const GX_FILTER_32_A* filters,
                         GX_STABLE_FUNCTION func, void* argument) {
  return search_short(sHandle, num_filters, filters, func, argument, search_narrow);
}
