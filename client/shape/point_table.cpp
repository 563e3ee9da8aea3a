/*
 * Keeps a set of distinct points with bit masks in a grid of cells over a fixed window, and finds
 * the nearest of them or all within a box. Coordinates become integers in the system units of the
 * table's own coordref on the way in, are compared as such, and go back through to_plane on the
 * way out. Adding and deleting share one path, from change_points or change_shape to edit, with
 * insert or remove as the step for a single point. Operations on an existing table begin with
 * lock_points, which checks the handle, and give up if its status isn't 0.
 */
#include "kob/point_table.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "base/geometry/box_tree.h"
#include "client/shape/shape.h"
#include "client/shape/table_lock.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

// Marks a live table. lock_points compares it before it touches anything else in the table.
constexpr uint32_t kTag = 0x54664985;
// At this count insert refuses new points with GXE_OUT_OF_MEMORY, but still adds bits to points
// that are there.
constexpr int32_t kMostPoints = 1001000;
constexpr int64_t kMostCells = 20;  // per side
constexpr size_t kPortion = 1000;

struct Node {
  int64_t x, y, z;
  uint32_t mask;

  // Points are the same only if the height agrees too, so one place can hold several nodes at
  // different heights.
  bool lies_at(const GX_SYSTEM_POINT& p, int64_t height) const {
    return x == p.x && y == p.y && z == height;
  }
  bool lies_in(const GX_SYSTEM_ENVELOPE& e) const {
    return x >= e.minx && x <= e.maxx && y >= e.miny && y <= e.maxy;
  }
};

}  // namespace

// Each cell of the grid keeps its points in the order in which they came.
struct GX_PTABLE {
  // Also runs when create gives up halfway, since a unique_ptr holds the table until then.
  ~GX_PTABLE() {
    tag = 0;
    TqCoordRefFree(coordref);
  }

  // The point must lie in the window, or the index leaves the grid; edit checks this first.
  std::vector<Node>& cell_of(const GX_SYSTEM_POINT& p) { return cells[column(p.x) * n + row(p.y)]; }
  int64_t column(int64_t x) const { return (x - window.minx) / cell_width; }
  int64_t row(int64_t y) const { return (y - window.miny) / cell_height; }

  // All nodes in a part of the window that have one of the bits, column by column.
  template <class Visit>
  void visit(const GX_SYSTEM_ENVELOPE& e, uint32_t mask, Visit&& visit) const {
    // The box must lie within the window, since column and row don't check their range; get and
    // snap cut theirs to fit. Cells at the rim reach beyond the box, hence the second test by
    // lies_in. A mask of 0 takes every node in the box. The visitor must not add or erase nodes,
    // as that would invalidate the loop over the cell.
    for (int64_t c = column(e.minx); c <= column(e.maxx); ++c) {
      for (int64_t r = row(e.miny); r <= row(e.maxy); ++r) {
        for (const Node& node : cells[c * n + r]) {
          if ((mask == 0 || node.mask & mask) && node.lies_in(e)) visit(node);
        }
      }
    }
  }

  uint32_t tag = kTag;
  int64_t n = 0;
  int64_t cell_width = 0, cell_height = 0;
  int32_t count = 0;
  GX_SYSTEM_ENVELOPE window{};
  std::vector<std::vector<Node>> cells;
  GX_COORDREF* coordref = nullptr;
  Concurrency concurrency;
};

namespace {

// The caller has to keep the returned lock for as long as it uses the table, and to look at its
// status first. A null or untagged handle yields a lock that carries just an error.
TableLock lock_points(GX_PTABLE* table) {
  if (!table) return TableLock(GXE_NULL_POINTER);
  if (table->tag != kTag) return TableLock(GXE_FAILED);
  return TableLock(&table->concurrency, GXE_PTABLE_OF_OTHER_THREAD, GXE_PTABLE_BUSY);
}

int32_t create(const GX_ENVELOPE* window, const GX_COORDREF* coordref, GX_PTABLE** table) {
  if (!window || !table) return GXE_NULL_POINTER;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  GX_SYSTEM_ENVELOPE w;
  if (int32_t code = TqsEnvelopeToSystem(coordref, window, &w)) return status_of(code);
  const int64_t width = w.maxx - w.minx, height = w.maxy - w.miny;
  // A flat or inverted window is refused, which also keeps n at 1 or more and so the divisions
  // below valid.
  if (width < 1 || height < 1) return GXE_INVALID_ENVELOPE;
  *table = nullptr;
  // The caller's pointer is null by now and stays so if a later step fails.
  auto made = std::make_unique<GX_PTABLE>();
  made->window = w;
  // A narrow window gets fewer cells, so that each is at least one unit wide.
  made->n = std::min({kMostCells, width, height});
  // The 1 added keeps the upper edge inside the grid. For a width of 100000 and n = 20 a cell is
  // 5001 wide, and the edge falls in column 100000 / 5001 = 19; with 5000 it would be column 20,
  // one too many.
  made->cell_width = width / made->n + 1;
  made->cell_height = height / made->n + 1;
  made->cells.resize(made->n * made->n);
  if (int32_t code = TqCoordRefCreate(&made->coordref)) return status_of(code);
  // The table has its own copy, so the caller may free or change the coordref after this.
  if (int32_t code = TqsCoordRefMemcpy(made->coordref, coordref)) return status_of(code);
  *table = made.release();
  return GXE_SUCCESS;
}

void free_table(GX_PTABLE* table) {
  // A table that is busy or belongs to another thread isn't freed; the call returns without a
  // word.
  TableLock lock = lock_points(table);
  if (lock.status()) return;
  // The lock refers to the concurrency inside the table, so it has to let go before the table is
  // deleted.
  lock.release();
  // The barrier after this store stops the compiler from dropping it as dead, which it could do
  // because the object ends right away.
  table->tag = 0;
  asm volatile("" ::: "memory");  // the tag tells a stale pointer from a live one
  delete table;
}

int32_t set_concurrency(GX_PTABLE* table, int32_t policy) {
  const TableLock lock = lock_points(table);
  // The lock is taken under the old policy, so a thread that this policy shuts out can't change
  // it.
  return lock.status() ? lock.status() : set_table_policy(&table->concurrency, policy);
}

// Points in system units; without heights they lie at 0.
struct Points {
  int32_t count;
  const GX_SYSTEM_POINT* xy;
  const int64_t* z;
};
using Change = int32_t (*)(GX_PTABLE* table, const Points& points, uint32_t mask);

// Calls for each point with its cell and its node there, if it has one already.
template <class Edit>
int32_t edit(GX_PTABLE* table, const Points& points, Edit&& edit) {
  const GX_SYSTEM_ENVELOPE& w = table->window;
  for (int32_t i = 0; i < points.count; ++i) {
    const GX_SYSTEM_POINT& p = points.xy[i];
    const int64_t z = points.z ? points.z[i] : 0;
    // Points outside the window are passed over without an error; its edges belong to it.
    if (p.x < w.minx || p.x > w.maxx || p.y < w.miny || p.y > w.maxy) continue;
    std::vector<Node>& cell = table->cell_of(p);
    // A linear search. A full table spread evenly over 400 cells has about 2500 nodes in each.
    const auto node =
        std::ranges::find_if(cell, [&](const Node& other) { return other.lies_at(p, z); });
    // A status other than 0 ends the loop, and the points before this one stay changed.
    if (int32_t status = edit(cell, node, Node{p.x, p.y, z, 0})) return status;
  }
  return GXE_SUCCESS;
}

int32_t insert(GX_PTABLE* table, const Points& points, uint32_t mask) {
  // A node always has a bit set, since remove takes a mask of 0 to mean that the node is gone.
  if (mask == 0) mask = 1;
  return edit(table, points, [&](std::vector<Node>& cell, auto node, Node added) {
    if (node != cell.end()) {
      // A known point gathers bits and isn't counted again: mask 1 and then 2 make 3.
      node->mask |= mask;
      return GXE_SUCCESS;
    }
    if (table->count == kMostPoints) return GXE_OUT_OF_MEMORY;
    added.mask = mask;
    cell.push_back(added);
    ++table->count;
    return GXE_SUCCESS;
  });
}

int32_t remove(GX_PTABLE* table, const Points& points, uint32_t mask) {
  return edit(table, points, [&](std::vector<Node>& cell, auto node, const Node&) {
    if (node == cell.end()) return GXE_SUCCESS;
    // A mask of 0 deletes the point whatever its bits. Otherwise the named bits go, and the node
    // with them once none is left: 3 without 1 leaves 2, and 2 without 2 erases it.
    node->mask = mask ? node->mask & ~mask : 0;
    if (node->mask == 0) {
      cell.erase(node);
      --table->count;
    }
    return GXE_SUCCESS;
  });
}

int32_t change_points(GX_PTABLE* table, const GX_POINT* points, const double* z, int32_t count,
                      uint32_t mask, Change change) {
  const TableLock lock = lock_points(table);
  if (lock.status()) return lock.status();
  // Has to come before the vectors, whose size a negative count would turn into a huge number.
  if (count < 1) return GXE_INVALID_PARAMETER;
  std::vector<GX_SYSTEM_POINT> xy(count);
  std::vector<int64_t> heights(z ? count : 0);
  // All points are converted before the first is stored, so a failed conversion leaves the table
  // as it was.
  if (int32_t code = TqsSimplePointsToSystem(table->coordref, count, points, z, nullptr, xy.data(),
                                             heights.data(), nullptr)) {
    return status_of(code);
  }
  return change(table, {count, xy.data(), z ? heights.data() : nullptr}, mask);
}

int32_t change_shape(GX_PTABLE* table, GX_SHAPE* shape, uint32_t mask, Change change) {
  const TableLock lock = lock_points(table);
  if (lock.status()) return lock.status();
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  // The vertices are used as the integers they are, without conversion, which is right only if
  // both coordrefs are equal.
  if (!TqCoordRefIsEqual(shape->coordref, table->coordref)) return GXE_INCOMPATIBLE_COORDREFS;
  // The test against the window below reads the envelope, so it has to be up to date.
  if (!TqsShapeIsExtentFlagSet(shape)) {
    if (int32_t code = TqsNvelop(shape)) return status_of(code);
  }
  if (!shape::boxes_meet(shape->envelope, table->window)) return GXE_SUCCESS;
  // Curves may have only a description; this gives them points to store.
  if (int32_t code = TqsShapeGenerateParametricPts(shape)) return status_of(code);
  // Separators of parts have a negative x and so lie outside of every window.
  return change(table, {shape->points ? shape->num_points : 0, shape->points, shape->z}, mask);
}

GX_SNAPPED_POINT to_plane(const GX_COORDREF& c, const Node& node) {
  GX_SNAPPED_POINT result{0, 0, 0, node.mask};
  TqsValueToPlane(c.falsex, c.xyunits, c.xy_round, c.xy_half_su, node.x, &result.x);
  TqsValueToPlane(c.falsey, c.xyunits, c.xy_round, c.xy_half_su, node.y, &result.y);
  TqsValueToPlane(c.falsez, c.zunits, c.z_round, c.z_half_su, node.z, &result.z);
  return result;
}

int32_t get(GX_PTABLE* table, const GX_ENVELOPE* window, uint32_t mask, GX_PTABLE_FUNCTION function,
            void* argument) {
  const TableLock lock = lock_points(table);
  if (lock.status()) return lock.status();
  if (!function) return GXE_NULL_POINTER;
  // Without a window of the caller's the whole table is searched.
  GX_SYSTEM_ENVELOPE e = table->window;
  if (window) {
    if (int32_t code = TqsEnvelopeToSystem(table->coordref, window, &e)) return status_of(code);
    const GX_SYSTEM_ENVELOPE& w = table->window;
    // An inverted box, or one beside the window, finds nothing and is no error.
    if (e.minx > e.maxx || e.miny > e.maxy || !shape::boxes_meet(e, w)) return 0;
    // Cut to the window, as visit requires. A box up to 50000 in a window that ends at 3 is
    // searched up to 3.
    e = {std::max(e.minx, w.minx), std::max(e.miny, w.miny), std::min(e.maxx, w.maxx),
         std::min(e.maxy, w.maxy)};
  }
  // All are gathered before the function runs, since it may change the table.
  std::vector<GX_SNAPPED_POINT> found;
  try {
    table->visit(e, mask,
                 [&](const Node& node) { found.push_back(to_plane(*table->coordref, node)); });
  } catch (const std::bad_alloc&) {
    // The function hasn't run yet, so a lack of memory here can't leave the caller with half of
    // the points.
    return GXE_FAILED;
  }
  // 2500 points arrive as 1000, 1000 and 500. The portions lie in found, so the function must copy
  // what it wants to keep. Its return value is ignored, and the lock is still held while it runs.
  for (size_t i = 0; i < found.size(); i += kPortion) {
    function(argument, &found[i], static_cast<int32_t>(std::min(kPortion, found.size() - i)));
  }
  return static_cast<int32_t>(found.size());
}

int32_t snap(GX_PTABLE* table, const GX_POINT* point, double height, double radius, uint32_t mask,
             GX_SNAPPED_POINT* snapped, int32_t mode) {
  const TableLock lock = lock_points(table);
  if (lock.status()) return lock.status();
  if (!point || !snapped) return GXE_NULL_POINTER;
  *snapped = {point->x, point->y, height, 0};
  // The result already holds the place asked for, with mask 0. The caller gets just that when
  // nothing is near or the conversion fails.
  GX_SYSTEM_POINT p;
  int64_t z = 0;
  if (int32_t code =
          TqsSimplePointsToSystem(table->coordref, 1, point, &height, nullptr, &p, &z, nullptr)) {
    return status_of(code);
  }
  const GX_SYSTEM_ENVELOPE& w = table->window;
  const double r = radius * table->coordref->xyunits;
  // Written as !(r >= 0) so that a radius that isn't a number is refused along with negative ones.
  if (!Node{p.x, p.y, z, 0}.lies_in(w) || !(r >= 0)) return 0;
  // A radius can reach beyond what an integer holds.
  const auto limit = [r](int64_t center, double direction, int64_t low, int64_t high) {
    const double end = static_cast<double>(center) + direction * r;
    return static_cast<int64_t>(
        std::clamp(end, static_cast<double>(low), static_cast<double>(high)));
  };
  // The square only picks the cells and is cut to the window for visit; the distance decides
  // afterwards.
  const GX_SYSTEM_ENVELOPE square{limit(p.x, -1, w.minx, w.maxx), limit(p.y, -1, w.miny, w.maxy),
                                  limit(p.x, 1, w.minx, w.maxx), limit(p.y, 1, w.miny, w.maxy)};
  const Node* nearest = nullptr;
  // Distances are compared as squares, in units of x and y. Starting at r * r lets a node exactly
  // at the radius count. The height starts so high that such a first node passes the test for
  // ties.
  double best = r * r, best_height = 1e45;
  // Brings heights to the units of x and y. With 10000 units for x and y and 1000 for z, a
  // difference of 8 is 8000 and becomes 80000.
  const double z_scale = table->coordref->xyunits / table->coordref->zunits;
  table->visit(square, mask, [&](const Node& node) {
    const auto dx = static_cast<double>(p.x - node.x), dy = static_cast<double>(p.y - node.y);
    const double dz = static_cast<double>(z - node.z) * z_scale;
    double distance = dx * dx + dy * dy;
    if (mode == GX_SNAP_2D) {
      // In 2D the height only settles ties: of two nodes equally far away the one nearer in height
      // wins.
      if (distance > best || (distance == best && dz * dz > best_height)) return;
      best_height = dz * dz;
    } else if (mode == GX_SNAP_3D) {
      distance += dz * dz;
      if (distance > best) return;
    }
    best = distance;
    // The pointer stays good until the end, as nothing changes the cells while the lock is held.
    nearest = &node;
  });
  if (!nearest) return 0;
  *snapped = to_plane(*table->coordref, *nearest);
  return 1;
}

// Exists for its initializer, which tells the trace how to show a table before any call is made
// from main.
[[maybe_unused]] const bool point_tables_shown = [] {
  trace::handles.ptable = [](const GX_PTABLE* table) -> trace::ShownTable {
    return {static_cast<int32_t>(table->concurrency.policy()), table->window, table->count,
            table->coordref};
  };
  return true;
}();

}  // namespace

int32_t GX_ptable_create(const GX_ENVELOPE* window, const GX_COORDREF* coord_ref,
                         GX_PTABLE** table) {
  return TRACED(create(window, coord_ref, table), IN(window), ADR(coord_ref),
                OPAQUE("GX_PTABLE", table), NEW(table));
}
void GX_ptable_free(GX_PTABLE* table) {
  TRACED(free_table(table), ADR(table));
}
int32_t GX_ptable_set_concurrency(GX_PTABLE* table, int32_t policy) {
  return TRACED(set_concurrency(table, policy), ADR(table), IN(policy));
}

// Without zed the points lie at height 0. All of them get the same mask.
int32_t GX_ptable_add_point(GX_PTABLE* table, const GX_POINT* pt, const double* zed, int32_t count,
                            uint32_t mask) {
  return TRACED(change_points(table, pt, zed, count, mask, insert), ADR(table), IN_EACH(pt, count),
                IN_EACH(zed, count), IN(count), IN(mask));
}
// The height has to match as well: a point added at height 5 isn't found without zed.
int32_t GX_ptable_delete_point(GX_PTABLE* table, const GX_POINT* pt, const double* zed,
                               int32_t count, uint32_t mask) {
  return TRACED(change_points(table, pt, zed, count, mask, remove), ADR(table), IN_EACH(pt, count),
                IN_EACH(zed, count), IN(count), IN(mask));
}
// The shape isn't const because its envelope and the points of its curves may be worked out on the
// way.
int32_t GX_ptable_add_shape(GX_PTABLE* table, GX_SHAPE* shape, uint32_t mask) {
  return TRACED(change_shape(table, shape, mask, insert), ADR(table), IN(shape), IN(mask));
}
int32_t GX_ptable_delete_shape(GX_PTABLE* table, GX_SHAPE* shape, uint32_t mask) {
  return TRACED(change_shape(table, shape, mask, remove), ADR(table), IN(shape), IN(mask));
}

// Returns 1 with the node in spt, or 0 if none is within the radius.
int32_t GX_ptable_snap(GX_PTABLE* table, const GX_POINT* pt, double zed, double radius,
                       uint32_t mask, GX_SNAPPED_POINT* spt, int32_t snapmode) {
  return TRACED(snap(table, pt, zed, radius, mask, spt, snapmode), ADR(table), IN(pt), IN(zed),
                IN(radius), IN(mask), ADR(spt), IN(snapmode), OUT(spt));
}
int32_t GX_ptable_get(GX_PTABLE* table, const GX_ENVELOPE* userwin, uint32_t mask,
                      GX_PTABLE_FUNCTION user_function, void* argument) {
  return TRACED(get(table, userwin, mask, user_function, argument), ADR(table), IN(userwin),
                IN_AS(function, user_function), OPAQUE("VOID", argument));
}
