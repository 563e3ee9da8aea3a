/*
 * Exercises the table of shapes through its public calls: what it stores and refuses, which shapes
 * a search reports and in what order, and what may happen within the function that a search calls.
 * The helpers make tables and shapes from text and free them through smart pointers. A Search
 * gathers the ids it is given and runs an action at each one, so a test can add, delete or search
 * again in the middle of a search. Expected ids are in the order of places, which can differ from
 * the order of ids.
 */
#include "kob/shape_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/system/format.h"
#include "kob/shape_forms.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

struct FreeTable {
  void operator()(GX_STABLE* table) const { GX_stable_free(table); }
};
using Table = std::unique_ptr<GX_STABLE, FreeTable>;

constexpr GX_ENVELOPE kExtent{0, 0, 256, 256};

Table table(const GX_ENVELOPE& extent = kExtent, const GX_COORDREF* reference = nullptr) {
  GX_STABLE* made = nullptr;
  EXPECT_EQ(GX_stable_create(&extent, reference ? reference : coordref().get(), &made), 0);
  return Table(made);
}

// The shape is freed as soon as the call is over, so the tests that use this depend on the table
// keeping a copy.
int32_t add(const Table& t, const char* text, int64_t id) {
  return GX_stable_add_shape64(t.get(), shape(text).get(), id, nullptr);
}
int32_t add_point(const Table& t, int x, int64_t id) {
  return add(t, ("POINT (" + std::to_string(x) + " 1)").c_str(), id);
}

// What a search reports, and what is done at each report.
struct Search {
  std::vector<int64_t> found;
  // Returning 1 goes on with the search, 0 ends it.
  std::function<int32_t(int64_t)> then = [](int64_t) { return 1; };

  // Serves both widths of the id. Being static, it can be passed as a plain function and gets its
  // Search through the argument.
  template <class Id>
  static int32_t report(void* search, GX_SHAPE*, Id id, void*, int16_t, int32_t*) {
    auto* s = static_cast<Search*>(search);
    s->found.push_back(id);
    return s->then(id);
  }
  int32_t run(const Table& t, const std::vector<GX_FILTER>& filters = {}) {
    return GX_stable_search64W(t.get(), static_cast<int16_t>(filters.size()), filters.data(),
                               report<int64_t>, this);
  }
};
using Ids = std::vector<int64_t>;

class Filters {
 public:
  Filters& add(const char* text, int32_t method, int32_t truth = 1) {
    GX_FILTER f{};
    f.filter_type = GX_SHAPE_FILTER;
    // The vector owns the shapes through handles, so this pointer stays good when the vector
    // grows.
    f.shape = shapes_.emplace_back(shape(text)).get();
    f.method = method;
    f.truth = truth;
    all.push_back(f);
    return *this;
  }
  std::vector<GX_FILTER> all;

 private:
  std::vector<Shape> shapes_;
};

constexpr char kBox[] = "POLYGON ((10 10, 20 10, 20 20, 10 20, 10 10))";
constexpr char kLargeBox[] = "POLYGON ((0 0, 100 0, 100 100, 0 100, 0 0))";

TEST(ShapeTable, CountsItsMemory) {
  const Table t = table();
  EXPECT_EQ(GX_stable_get_num_shapes(t.get()), 0);
  EXPECT_EQ(GX_stable_size(t.get()), 8512);
  for (int i = 1; i <= 256; ++i) ASSERT_EQ(add_point(t, i - 1, i), 0);
  // Each point counts 192 bytes and two coordinates of 8, which makes 208.
  EXPECT_EQ(GX_stable_size(t.get()), 8512 + 256 * 208);
  ASSERT_EQ(add(t, "LINESTRING ZM (1 1 1 1, 2 2 2 2)", 257), 0);
  // The 257th shape finds no free place and adds 8192 for new ones; its two points with four
  // values each take 64. Deleting it gives back its own 256 bytes but not the 8192.
  EXPECT_EQ(GX_stable_size64(t.get()), 8512 + 8192 + 256 * 208 + 192 + 64);
  EXPECT_EQ(GX_stable_delete_shape(t.get(), 257), 0);
  EXPECT_EQ(GX_stable_size64(t.get()), 8512 + 8192 + 256 * 208);
  EXPECT_EQ(GX_stable_get_num_shapes64(t.get()), 256);
}

// Searches report in the order of places, so they show where a shape went.
TEST(ShapeTable, FillsGapsFirst) {
  const Table t = table();
  for (int i = 0; i < 10; ++i) ASSERT_EQ(add_point(t, i, i + 1), 0);
  ASSERT_EQ(GX_stable_delete_shape(t.get(), 4), 0);
  ASSERT_EQ(GX_stable_delete_shape(t.get(), 2), 0);
  ASSERT_EQ(GX_stable_delete_shape(t.get(), 10), 0);
  // The deletions freed places 3, 1 and 9. Id 20 takes 1, 21 takes 3, 22 takes 9, and 23 goes
  // behind them to place 10.
  for (const int id : {20, 21, 22, 23}) ASSERT_EQ(add_point(t, 1, id), 0);
  Search s;
  EXPECT_EQ(s.run(t), 0);
  EXPECT_EQ(s.found, (Ids{1, 20, 3, 21, 5, 6, 7, 8, 9, 22, 23}));
}

TEST(ShapeTable, KeepsWholeCopies) {
  const Table t = table();
  Shape s = shape("POINT (3 4)");
  const Anno a = anno();
  GX_anno_set_text(a.get(), "three");
  GX_shape_set_anno(s.get(), a.get());
  GX_shape_set_cad(s.get(), cad("cad").get());
  int application = 0;
  ASSERT_EQ(GX_stable_add_shape(t.get(), s.get(), 7, &application), 0);
  // Frees the original, so what is read below can only come from the copy.
  s.reset();
  GX_SHAPE* kept = nullptr;
  void* associated = nullptr;
  ASSERT_EQ(GX_stable_get_shape(t.get(), 7, &kept, &associated), 0);
  EXPECT_EQ(associated, &application);
  EXPECT_EQ(text_of(kept), text_of(shape("POINT (3 4)")));
  EXPECT_TRUE(GX_shape_has_anno(kept) && GX_shape_has_cad(kept));
  EXPECT_EQ(GX_shape_set_anno(kept, a.get()), GXE_SHAPE_IS_READ_ONLY);
  uint8_t* blob = nullptr;
  int32_t length = 0;
  EXPECT_EQ(GX_shape_as_sqliteblob(kept, 0, 0, &blob, &length), 0);
  GX_sqliteblob_free(blob);
  GX_shape_free(kept);  // is not the caller's to free
  EXPECT_EQ(GX_stable_get_shape64(t.get(), 7, &kept, nullptr), 0);
}

TEST(ShapeTable, RefusesWhatDoesNotFit) {
  const Table t = table();
  EXPECT_EQ(add(t, "POINT (300 1)", 1), GXE_INVALID_ENVELOPE);
  // An id of 0 marks a free place, so no shape can have it.
  EXPECT_EQ(add(t, "POINT (3 1)", 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stable_add_shape(t.get(), shape("POINT (1 1)", coordref(7).get()).get(), 1, nullptr),
            GXE_INCOMPATIBLE_COORDREFS);
  EXPECT_EQ(GX_stable_add_shape(t.get(), nullptr, 1, nullptr), GXE_BAD_SHAPE);
  EXPECT_EQ(GX_stable_delete_shape(t.get(), 0), GXE_OUT_OF_CONTEXT);
  EXPECT_EQ(GX_stable_delete_shape(t.get(), 5), GXE_ROW_NOT_FOUND);
  EXPECT_EQ(GX_stable_get_num_shapes64(t.get()), 0);
  char no_table[64] = "";
  EXPECT_EQ(GX_stable_size64(reinterpret_cast<GX_STABLE*>(no_table)), GXE_NULL_POINTER);
  GX_STABLE* made = nullptr;
  const GX_ENVELOPE inside_out{5, 0, 1, 9};
  EXPECT_EQ(GX_stable_create(&inside_out, coordref().get(), &made), GXE_INVALID_ENVELOPE);
}

TEST(ShapeTable, FindsShapesInAnExtentWithoutWidth) {
  const GX_ENVELOPE narrow{5, 0, 5.0001, 9};  // one system unit
  const Table t = table(narrow);
  ASSERT_EQ(add(t, "POINT (5 4)", 1), 0);
  Search s;
  // The filter spans 0 to 100 around an extent 0.0001 wide, and its buckets must still take in
  // that of the point.
  EXPECT_EQ(s.run(t, Filters().add(kLargeBox, SM_AI).all), 0);
  EXPECT_EQ(s.found, Ids{1});
}

TEST(ShapeTableSearch, AppliesEveryFilter) {
  const Table t = table();
  const char* shapes[] = {"POINT (15 15)",
                          "POINT (10 10)",
                          "POINT (50 50)",
                          "POINT (250 250)",
                          "POLYGON ((12 12, 18 12, 18 18, 12 18, 12 12))",
                          "LINESTRING (5 15, 25 15)"};
  for (int i = 0; i < 6; ++i) ASSERT_EQ(add(t, shapes[i], i + 1), 0);
  Filters relation;
  relation.add(kBox, SM_CBM);
  char16_t interiors_meet[] = u"T********";
  relation.all[0].cbm_source = interiors_meet;
  const auto found = [&](const Filters& f) {
    Search s;
    EXPECT_EQ(s.run(t, f.all), 0);
    return s.found;
  };
  EXPECT_EQ(found(Filters()), (Ids{1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(found(Filters().add(kBox, SM_ENVP)), (Ids{1, 2, 5, 6}));
  EXPECT_EQ(found(Filters().add(kBox, SM_ENVP, 0)), (Ids{3, 4}));
  EXPECT_EQ(found(Filters().add(kBox, SM_SC)), (Ids{1, 5}));
  EXPECT_EQ(found(Filters().add(kBox, SM_SC).add("POINT (200 200)", SM_SC)), Ids{});
  // The large box leaves out 4, and the negated filter then takes away 1, 5 and 6, which reach
  // into the small box.
  EXPECT_EQ(found(Filters().add(kLargeBox, SM_AI).add(kBox, SM_AI, 0)), (Ids{2, 3}));
  EXPECT_EQ(found(Filters().add("POINT (-5 -5)", SM_ENVP)), Ids{});
  // Id 2 shows up under neither relation: it touches the boundary, so it isn't disjoint, yet no
  // interiors meet.
  EXPECT_EQ(found(relation), (Ids{1, 5, 6}));
  char16_t are_disjoint[] = u"FF*FF****";
  relation.all[0].cbm_source = are_disjoint;
  EXPECT_EQ(found(relation), (Ids{3, 4}));  // however far away
}

TEST(ShapeTableSearch, MissesNothingInLargeTables) {
  const Table t = table();
  std::vector<GX_ENVELOPE> boxes;
  uint32_t random = 1;
  const auto next = [&](uint32_t limit) {
    // The fixed start gives the same numbers in each run; overflow just wraps in uint32_t.
    random = random * 1664525 + 1013904223;
    return static_cast<double>((random >> 8) % limit);
  };
  const Shape s = shape();
  for (int i = 0; i < 20000; ++i) {
    // One shape in fifty is between 5 and 204 wide before it is cut off at the extent, so it can
    // cross many buckets, while the others span one or two in each direction.
    const double x = next(250), y = next(250), size = i % 50 ? 0.3 : 5 + next(200);
    const GX_ENVELOPE& b =
        boxes.emplace_back(x, y, std::min(x + size, 256.0), std::min(y + size, 256.0));
    ASSERT_EQ(TqShapeGenerateRectangle(&b, s.get()), 0);
    ASSERT_EQ(GX_stable_add_shape(t.get(), s.get(), i + 1, nullptr), 0);
  }
  // New shapes that a function adds behind the reported one are found too.
  constexpr int64_t kAdded = 90000;
  // The sides go from a single point to most of the table, since candidates may come from a list
  // or from a scan of the reaches.
  for (const double side : {0.0, 1.0, 20.0, 200.0}) {
    const GX_ENVELOPE w{50.1, 30.1, 50.1 + side, 30.1 + side};
    Ids expected;
    for (size_t i = 0; i < boxes.size(); ++i) {
      const GX_ENVELOPE& b = boxes[i];
      if (b.minx <= w.maxx && b.maxx >= w.minx && b.miny <= w.maxy && b.maxy >= w.miny)
        expected.push_back(static_cast<int64_t>(i) + 1);
    }
    expected.push_back(kAdded);
    Filters f;
    const std::string corners =
        kob::format("LINESTRING (50.1 30.1, %f %f)", 50.1 + side + 1e-4, 30.1 + side);
    // A line will do as a filter, since SM_ENVP looks at its envelope only. With a side of 0 it
    // would have almost no length, so a point takes its place.
    f.add(side > 0 ? corners.c_str() : "POINT (50.1 30.1)", SM_ENVP);
    Search search;
    search.then = [&](int64_t id) {
      // Adds just once in each run. The 20000 shapes fill places 0 to 19999, so the new one goes
      // to 20000 and is expected last.
      if (search.found.size() == 1 && id != kAdded)
        EXPECT_EQ(add(t, "POINT (50.1 30.1)", kAdded), 0);
      return 1;
    };
    EXPECT_EQ(search.run(t, f.all), 0);
    EXPECT_EQ(search.found, expected) << side;
    EXPECT_EQ(GX_stable_delete_shape64(t.get(), kAdded), 0);
  }
}

TEST(ShapeTableSearch, LetsItsFunctionUseTheTable) {
  const Table t = table();
  for (int i = 1; i <= 300; ++i) ASSERT_EQ(add_point(t, i % 200, i), 0);
  Search one;
  one.then = [](int64_t) { return 0; };
  EXPECT_EQ(one.run(t), 0);
  EXPECT_EQ(one.found, Ids{1});

  Search odd;
  odd.then = [&](int64_t id) {
    Search inner;  // leaves the place of the outer one alone
    inner.then = [](int64_t) { return 0; };
    // Reports id 1 in place 0 and stops. If that place stayed the reported one, deleting the id 0
    // below would remove id 1 and not the even id.
    EXPECT_EQ(inner.run(t), 0);
    if (id % 2 == 0) EXPECT_EQ(GX_stable_delete_shape(t.get(), 0), 0);
    return 1;
  };
  EXPECT_EQ(odd.run(t), 0);
  EXPECT_EQ(odd.found.size(), 300u);
  EXPECT_EQ(GX_stable_get_num_shapes(t.get()), 150);
  EXPECT_EQ(GX_stable_delete_shape(t.get(), 0), GXE_OUT_OF_CONTEXT);
}

TEST(ShapeTableSearch, KeepsAFilterThatItsFunctionDeletes) {
  const Table t = table();
  ASSERT_EQ(add(t, kBox, 1), 0);
  for (int i = 2; i <= 9; ++i) ASSERT_EQ(add(t, "POINT (15 15)", i), 0);
  GX_FILTER filter{};
  filter.filter_type = GX_SHAPE_FILTER;
  filter.method = SM_SC;
  filter.truth = 1;
  // The filter's shape is the table's own copy. The first report deletes it, yet the eight points
  // are still compared with it, which works because the table keeps deleted shapes until the
  // search ends.
  ASSERT_EQ(GX_stable_get_shape(t.get(), 1, &filter.shape, nullptr), 0);
  Search s;
  s.then = [&](int64_t id) {
    if (id == 1) EXPECT_EQ(GX_stable_delete_shape(t.get(), 1), 0);
    return 1;
  };
  EXPECT_EQ(s.run(t, {filter}), 0);
  EXPECT_EQ(s.found, (Ids{1, 2, 3, 4, 5, 6, 7, 8, 9}));
}

TEST(ShapeTableSearch, TakesOlderFilters) {
  const Table t = table();
  ASSERT_EQ(add(t, "POINT (15 15)", 1), 0);
  ASSERT_EQ(add(t, "POINT (16 16)", 3000000000), 0);
  const Shape box = shape(kBox);
  GX_FILTER_32_A f{};
  f.filter_type = GX_SHAPE_FILTER;
  f.shape = box.get();
  f.method = SM_CBM;
  f.truth = 1;
  const auto run = [&](Search& s) {
    return GX_stable_search(t.get(), 1, &f, Search::report<int32_t>, &s);
  };
  Search s;
  EXPECT_EQ(run(s), GXE_INVALID_FILTER_TYPE);  // no relation
  char relation[] = "T********", no_relation[] = "T";
  f.cbm_source = no_relation;
  EXPECT_EQ(run(s), GXE_RELATION_SYNTAX);
  f.cbm_source = relation;
  // The first shape was reported before the second one's id failed to fit, so one id is found.
  EXPECT_EQ(run(s), GXE_OVERFLOW_32BIT);  // the second id
  EXPECT_EQ(s.found, Ids{1});
  for (const int32_t method : {14, 17}) {
    f.method = method;
    EXPECT_EQ(run(s), GXE_INVALID_SEARCH_METHOD);
  }
  f.shape = nullptr;
  EXPECT_EQ(run(s), GXE_INVALID_SHAPE);
  EXPECT_EQ(GX_stable_search(t.get(), -1, &f, nullptr, &s), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stable_search(nullptr, 1, &f, nullptr, &s), GXE_NULL_POINTER);
}

TEST(ShapeTable, IsSharedByItsPolicy) {
  const Table t = table();
  const auto from_other_thread = [&] {
    int64_t result = 0;
    // Joined at once, so the other thread's call is over before its result is read.
    std::thread([&] { result = GX_stable_get_num_shapes64(t.get()); }).join();
    return result;
  };
  EXPECT_EQ(GX_stable_set_concurrency(t.get(), 4), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stable_set_concurrency(t.get(), GX_ONE_THREAD_POLICY), 0);
  EXPECT_EQ(from_other_thread(), GXE_STABLE_OF_OTHER_THREAD);
  EXPECT_EQ(GX_stable_set_concurrency(t.get(), GX_TRYLOCK_POLICY), 0);
  EXPECT_EQ(from_other_thread(), 0);
  ASSERT_EQ(add_point(t, 1, 1), 0);
  Search s;
  s.then = [&](int64_t) {
    // The search holds the lock while its function runs, so the other thread is turned away and
    // doesn't wait.
    EXPECT_EQ(from_other_thread(), GXE_STABLE_BUSY);
    return 1;
  };
  EXPECT_EQ(s.run(t), 0);
  EXPECT_EQ(GX_stable_set_concurrency(t.get(), GX_LOCK_POLICY), 0);
  EXPECT_EQ(from_other_thread(), 1);
}

}  // namespace
}  // namespace kob::testing
