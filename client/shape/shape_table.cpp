/*
 * Keeps read-only copies of shapes in numbered places and finds them again by id or by where they
 * lie. An added shape is checked, copied and given a place; the id set, the buckets and the
 * reaches then refer to that place and have to change together. Coordinates are reduced to buckets
 * from 0 to 255 in each direction, so that a search can rule shapes out cheaply. While a search
 * runs, deleted shapes are set aside and freed when the last search ends.
 */
#include "client/shape/shape_table.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "client/shape/shape.h"
#include "client/trace/traced.h"

using namespace kob;

namespace kob {

int32_t check_table(const GX_STABLE* table) {
  return table && std::memcmp(table->tag, "StA", 4) == 0 ? GXE_SUCCESS : GXE_NULL_POINTER;
}

// The tag is checked first, since the lock lies within the table itself. Callers must look at the
// status before they use the table.
TableLock lock_table(GX_STABLE* table) {
  if (int32_t status = check_table(table)) return TableLock(status);
  return TableLock(&table->concurrency, GXE_STABLE_OF_OTHER_THREAD, GXE_STABLE_BUSY);
}

}  // namespace kob

namespace {

// The table's shapes share its reference.
struct FreeCopy {
  void operator()(GX_SHAPE* shape) const {
    clear_attachments(shape);
    std::free(shape->compressed);
    // Taken out first, since the table and its other shapes go on using the reference; the table's
    // destructor frees it once.
    shape->coordref = nullptr;
    TqShapeFree(shape);
  }
};
using Copy = std::unique_ptr<GX_SHAPE, FreeCopy>;

int32_t make_copy(const GX_SHAPE& shape, GX_COORDREF* coordref, Copy* result) {
  // Zeroed memory lets FreeCopy run on a copy that is only half made, as the early returns below
  // need.
  Copy copy(static_cast<GX_SHAPE*>(std::calloc(1, sizeof(GX_SHAPE))));
  if (!copy) return GXE_OUT_OF_MEMORY;
  copy->coordref = coordref;
  TqsShapeSetActive(copy.get());
  if (int32_t code = TqsShapeMemcpy(copy.get(), &shape)) return status_of(code);
  Attachments attachments;
  if (int32_t status = attachments.copy_anno(shape.anno)) return status;
  if (int32_t status = attachments.copy_cad(shape.cad)) return status;
  attachments.give(copy.get());
  if (int32_t code = TqsShapeMakeNonParametric(copy.get())) return status_of(code);
  TqShapeSetReadOnly(copy.get());
  *result = std::move(copy);
  return GXE_SUCCESS;
}

// Counts 8 bytes for each coordinate: two points with z and m add 8 * 4 * 2 = 64. Removing a shape
// subtracts this again, so the result must not change while the shape is filed.
int64_t size_of(const GX_SHAPE& shape) {
  const int64_t values = 2 + (shape.z != nullptr) + (shape.m != nullptr);
  return int64_t{sizeof(GX_SHAPE)} + 8 * values * shape.num_points + GXS_anno_size(shape.anno) +
         (shape.cad ? int64_t{sizeof(GX_CAD)} + shape.cad->data_size : 0);
}

// Buckets are counted in single precision, and a filter can lie far outside of the table.
uint8_t bucket(int64_t value, int64_t origin, float scale) {
  // A larger value never gets a smaller bucket, so boxes that meet in system units also meet in
  // buckets.
  const float number = static_cast<float>(value - origin) * scale;
  // Clamped before the cast, which is undefined for a float outside the range of uint8_t. With an
  // extent from 0 to 1000 the scale is 0.255: 500 gives bucket 127, 5000 gives 255 and -20 gives
  // 0.
  return static_cast<uint8_t>(std::clamp(number, 0.0f, 255.0f));
}

// All lie in the first bucket when the extent has no width in system units.
float scale_for(int64_t min, int64_t max) {
  return max > min ? static_cast<float>(255 / static_cast<double>(max - min)) : 0;
}

bool contains(const GX_SYSTEM_ENVELOPE& outer, const GX_SYSTEM_ENVELOPE& inner) {
  return inner.minx >= outer.minx && inner.miny >= outer.miny && inner.maxx <= outer.maxx &&
         inner.maxy <= outer.maxy;
}

int32_t create(const GX_ENVELOPE* extent, const GX_COORDREF* coordref, GX_STABLE** table) {
  if (!extent || !table) return GXE_NULL_POINTER;
  // Written as a negation so that a NaN in any corner is refused too.
  if (!(extent->minx < extent->maxx && extent->miny < extent->maxy)) return GXE_INVALID_ENVELOPE;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  GX_SYSTEM_ENVELOPE e;
  if (int32_t code = TqsEnvelopeToSystem(coordref, extent, &e)) return status_of(code);
  *table = nullptr;
  auto made = std::make_unique<GX_STABLE>();
  if (int32_t code = TqCoordRefCreate(&made->coordref)) return status_of(code);
  if (int32_t code = TqsCoordRefMemcpy(made->coordref, coordref)) return status_of(code);
  made->envelope = e;
  made->x_scale = scale_for(e.minx, e.maxx);
  made->y_scale = scale_for(e.miny, e.maxy);
  *table = made.release();
  return GXE_SUCCESS;
}

void free_table(GX_STABLE* table) {
  TableLock lock = lock_table(table);
  if (lock.status()) return;
  // The lock refers to the table's own memory, so it has to let go before the table is deleted.
  lock.release();
  std::memcpy(table->tag, "aTs", 4);
  // Keeps the compiler from dropping the write to the tag as a dead store just before the delete.
  asm volatile("" ::: "memory");  // the tag tells a stale pointer from a live one
  delete table;
}

int32_t set_concurrency(GX_STABLE* table, int32_t policy) {
  const TableLock lock = lock_table(table);
  return lock.status() ? lock.status() : set_table_policy(&table->concurrency, policy);
}

void grow(GX_STABLE* table) {
  constexpr int64_t kBytes = 8192;
  const size_t capacity = table->places.size() + GX_STABLE::kGrowth;
  // The reaches get their room last, so testing them alone also notices an earlier attempt that
  // failed halfway.
  if (capacity > table->reaches.capacity()) {
    // Room for both arrays first: one that grew alone would disagree with the other.
    table->places.reserve(2 * capacity);
    table->reaches.reserve(2 * capacity);
  }
  table->places.resize(capacity);
  table->reaches.resize(capacity, GX_STABLE::kNowhere);
  table->bytes_used += kBytes;
}

// Takes the place known to be free, else the first gap, else a new one at the end. If places 1, 3
// and 9 of ten are free and 1 is the known one, the next shapes go to 1, 3, 9 and 10. When add
// fails afterwards, the place just stays free.
int64_t choose_place(GX_STABLE* table) {
  const auto is_free = [](const GX_STABLE::Place& place) { return place.user_id == 0; };
  int64_t place = table->free_place;
  if (place < 0) {
    place = table->count < table->capacity()
                ? std::ranges::find_if(table->places, is_free) - table->places.begin()
                : table->capacity();
    if (place == table->capacity()) grow(table);
  }
  const int64_t next = place + 1;
  table->free_place = next < table->capacity() && is_free(table->places[next]) ? next : -1;
  return place;
}

// What the shape must bring before it can be filed.
int32_t prepare(const GX_STABLE& table, GX_SHAPE* shape) {
  if (shape->anno) {
    if (int32_t status = GXS_anno_info_ok(shape->anno)) return status;
  }
  if (shape->cad) {
    if (int32_t status = GXS_cad_info_ok(shape->cad)) return status;
  }
  if (!TqCoordRefIsEqual(shape->coordref, table.coordref)) return GXE_INCOMPATIBLE_COORDREFS;
  if (!TqsShapeIsExtentFlagSet(shape)) {
    if (int32_t code = TqsNvelop(shape)) return status_of(code);
    TqsShapeSetExtentFlag(shape, 1);
  }
  if (!contains(table.envelope, shape->envelope)) return GXE_INVALID_ENVELOPE;
  return status_of(TqsShapeGenerateParametricPts(shape));
}

// The checks and the copy come before anything is filed, so a refused shape can't be found. An id
// may be added twice, as each copy has its own place.
int32_t add(GX_STABLE* table, GX_SHAPE* shape, int64_t user_id, void* associated) {
  const TableLock lock = lock_table(table);
  if (lock.status()) return lock.status();
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  if (user_id < 1) return GXE_INVALID_PARAMETER;
  if (int32_t status = prepare(*table, shape)) return status;
  const int64_t place = choose_place(table);
  Copy copy;
  if (int32_t status = make_copy(*shape, table->coordref, &copy)) return status;
  const BucketBox box = table->bucket_box(copy->envelope);
  // Both find the shape or neither does, also when there is no memory for one of them.
  decltype(table->by_id) id{{user_id, place}};
  table->buckets.add(place, box);
  // Only relinks the node made above and needs no memory, so it can't fail after the buckets have
  // changed.
  table->by_id.merge(id);
  table->reaches[place] = reach_of(box);
  table->bytes_used += size_of(*copy);
  table->places[place] = {user_id, copy.release(), associated};
  table->highest = std::max(table->highest, place);
  ++table->count;
  // Never goes down, so a running search can tell from it that its list of candidates is out of
  // date.
  ++table->added;
  return GXE_SUCCESS;
}

// The id 0 stands for the shape that the innermost search is reporting. Without a search there is
// none, hence GXE_OUT_OF_CONTEXT.
int32_t remove(GX_STABLE* table, int64_t user_id) {
  const TableLock lock = lock_table(table);
  if (lock.status()) return lock.status();
  if (user_id < 0) return GXE_ROW_NOT_FOUND;
  const int64_t place = user_id ? table->find(user_id) : table->reported;
  if (place < 0) return user_id ? GXE_ROW_NOT_FOUND : GXE_OUT_OF_CONTEXT;
  // The function that a search called may have deleted the reported shape already.
  if (table->places[place].user_id == 0) return GXE_ROW_NOT_FOUND;
  table->remove(place);
  return GXE_SUCCESS;
}

// Hands out the table's own copy, which stays the table's to free. Among shapes with the same id,
// the lowest place wins.
int32_t get_shape(GX_STABLE* table, int64_t user_id, GX_SHAPE** shape, void** associated) {
  const TableLock lock = lock_table(table);
  if (lock.status()) return lock.status();
  if (!shape) return GXE_NULL_POINTER;
  const int64_t place = user_id < 1 ? -1 : table->find(user_id);
  if (place < 0) return GXE_ROW_NOT_FOUND;
  *shape = table->places[place].shape;
  if (associated) *associated = table->places[place].associated;
  return GXE_SUCCESS;
}

int32_t get_extent(GX_STABLE* table, GX_ENVELOPE* extent) {
  const TableLock lock = lock_table(table);
  if (lock.status()) return lock.status();
  if (!extent) return GXE_NULL_POINTER;
  return status_of(TqsEnvelopeToPlane(table->coordref, &table->envelope, extent));
}

int64_t get_number(GX_STABLE* table, int64_t GX_STABLE::*field) {
  const TableLock lock = lock_table(table);
  return lock.status() ? lock.status() : table->*field;
}

// Error codes fit in 32 bits and pass through unchanged; a count of 3000000000 becomes
// GXE_OVERFLOW_32BIT.
int32_t narrowed(int64_t number) {
  return number > INT32_MAX ? GXE_OVERFLOW_32BIT : static_cast<int32_t>(number);
}

[[maybe_unused]] const bool shape_tables_shown = [] {
  trace::handles.stable = [](const GX_STABLE* table) -> trace::ShownTable {
    return {static_cast<int32_t>(table->concurrency.policy()), table->envelope, table->count,
            table->coordref};
  };
  return true;
}();

}  // namespace

GX_STABLE::~GX_STABLE() {
  for (const Place& place : places) {
    if (place.shape) FreeCopy()(place.shape);
  }
  std::ranges::for_each(deleted, FreeCopy());
  TqCoordRefFree(coordref);
}

BucketBox GX_STABLE::bucket_box(const GX_SYSTEM_ENVELOPE& e) const {
  return {bucket(e.minx, envelope.minx, x_scale), bucket(e.miny, envelope.miny, y_scale),
          bucket(e.maxx, envelope.minx, x_scale), bucket(e.maxy, envelope.miny, y_scale)};
}

// Rules out sixteen places at a time. From place 5, places 5 to 15 are looked at singly; at 16 the
// whole group is tested and, if nothing fits, skipped to 32. A group with a hit is walked singly.
int64_t GX_STABLE::next(int64_t place, const Reach& limit) const {
  // Sixteen places at once, as four registers of sixteen bytes.
  using Bytes [[gnu::vector_size(16)]] = uint8_t;
  using Words [[gnu::vector_size(16)]] = uint32_t;
  constexpr int64_t kGroup = 16;
  // The last group can then be read whole, even where it runs past the highest place in use.
  static_assert(kGrowth % kGroup == 0);
  uint32_t word;
  std::memcpy(&word, &limit, sizeof word);
  const auto limits = reinterpret_cast<Bytes>(Words{word, word, word, word});
  while (place <= highest) {
    if (place % kGroup == 0) {
      Words found{};
      for (int64_t i = 0; i < kGroup; i += 4) {
        Bytes four;
        std::memcpy(&four, &reaches[place + i], sizeof four);
        // A word becomes all ones only if each of its four bytes is within the limit, as one place
        // requires.
        found |= reinterpret_cast<Words>(reinterpret_cast<Words>(four <= limits) == ~0u);
      }
      if (!(found[0] | found[1] | found[2] | found[3])) {
        place += kGroup;
        continue;
      }
    }
    // A free place holds 255 in each byte, which still fits a limit of 255 everywhere, so the id
    // is checked too.
    if (may_touch(place, limit)) return place;
    ++place;
  }
  return -1;
}

// Pairs sort by id and then by place. With (7, 3) and (7, 9) filed, the bound for (7, 0) is (7,
// 3), which gives place 3.
int64_t GX_STABLE::find(int64_t user_id) const {
  const auto found = by_id.lower_bound({user_id, 0});
  return found != by_id.end() && found->first == user_id ? found->second : -1;
}

// The place must be in use. It is cleared late, because its id, reach and shape are needed to undo
// the other entries.
void GX_STABLE::remove(int64_t place) {
  GX_SHAPE* const shape = places[place].shape;
  Copy unused;
  // Setting the shape aside may run out of memory, so it comes before any change. Otherwise
  // `unused` frees the shape on return, after size_of has read it.
  if (searches > 0) {
    deleted.push_back(shape);
  } else {
    unused.reset(shape);
  }
  by_id.erase({places[place].user_id, place});
  buckets.remove(place, box_of(reaches[place]));
  bytes_used -= size_of(*shape);
  places[place] = {};
  reaches[place] = kNowhere;
  --count;
  if (free_place < 0 || free_place > place) free_place = place;
  while (highest >= 0 && !places[highest].user_id) --highest;
}

// Runs once for each search that ends. An outer search may still need a deleted shape, so only the
// last one frees them.
void GX_STABLE::end_search() {
  if (--searches > 0) return;
  std::ranges::for_each(deleted, FreeCopy());
  deleted.clear();
}

int32_t GX_stable_create(const GX_ENVELOPE* extent, const GX_COORDREF* coord_ref,
                         GX_STABLE** sHandle) {
  return TRACED(create(extent, coord_ref, sHandle), IN(extent), ADR(coord_ref),
                OPAQUE("GX_STABLE", sHandle), NEW(sHandle));
}
void GX_stable_free(GX_STABLE* sHandle) {
  TRACED(free_table(sHandle), ADR(sHandle));
}
int32_t GX_stable_set_concurrency(GX_STABLE* sHandle, int32_t policy) {
  return TRACED(set_concurrency(sHandle, policy), ADR(sHandle), IN(policy));
}

int32_t GX_stable_add_shape64(GX_STABLE* sHandle, GX_SHAPE* shape, int64_t user_id,
                              void* associated) {
  return TRACED(add(sHandle, shape, user_id, associated), ADR(sHandle), IN(shape), IN(user_id),
                OPAQUE("VOID", associated));
}
int32_t GX_stable_add_shape(GX_STABLE* sHandle, GX_SHAPE* shape, int32_t user_id,
                            void* associated) {
  return GX_stable_add_shape64(sHandle, shape, user_id, associated);
}
int32_t GX_stable_delete_shape64(GX_STABLE* sHandle, int64_t user_id) {
  return TRACED(remove(sHandle, user_id), ADR(sHandle), IN(user_id));
}
int32_t GX_stable_delete_shape(GX_STABLE* sHandle, int32_t user_id) {
  return GX_stable_delete_shape64(sHandle, user_id);
}
int32_t GX_stable_get_shape64(GX_STABLE* sHandle, int64_t user_id, GX_SHAPE** shape_ptr,
                              void** associatedptr) {
  return TRACED(get_shape(sHandle, user_id, shape_ptr, associatedptr), ADR(sHandle), IN(user_id),
                OPAQUE("GX_SHAPE", shape_ptr), OPAQUE("VOID", associatedptr), NEW(shape_ptr));
}
int32_t GX_stable_get_shape(GX_STABLE* sHandle, int32_t user_id, GX_SHAPE** shape_ptr,
                            void** associatedptr) {
  return GX_stable_get_shape64(sHandle, user_id, shape_ptr, associatedptr);
}

int32_t GX_stable_get_extent(GX_STABLE* sHandle, GX_ENVELOPE* extent) {
  return TRACED(get_extent(sHandle, extent), ADR(sHandle), ADR(extent), OUT(extent));
}
int64_t GX_stable_get_num_shapes64(GX_STABLE* sHandle) {
  return TRACED(get_number(sHandle, &GX_STABLE::count), ADR(sHandle));
}
int32_t GX_stable_get_num_shapes(GX_STABLE* sHandle) {
  return narrowed(GX_stable_get_num_shapes64(sHandle));
}
int64_t GX_stable_size64(GX_STABLE* sHandle) {
  return TRACED(get_number(sHandle, &GX_STABLE::bytes_used), ADR(sHandle));
}
int32_t GX_stable_size(GX_STABLE* sHandle) {
  return narrowed(GX_stable_size64(sHandle));
}
