// An R-tree that is written many entries at a time: SQLite finds no fault in it, and each entry
// where it belongs.
#include "own/layers/rtree.h"

#include <gtest/gtest.h>

#include "tests/support/temp_folder.h"

namespace kob::store {
namespace {

class Tree : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(database_.open(folder_.file("tree.db")));
    ASSERT_TRUE(database_.run("CREATE VIRTUAL TABLE t USING rtree(id, minx, maxx, miny, maxy)"));
  }
  static IndexEntry entry(int64_t id) {
    const double x = static_cast<double>(id * 37 % 1009), y = static_cast<double>(id * 91 % 997);
    return index_entry(id, {x, y, x + 1, y + 2});
  }
  void add(int64_t first, int64_t count, RTree::Old old, const std::vector<int64_t>& gone = {}) {
    std::vector<IndexEntry> entries;
    for (int64_t id = first; id < first + count; ++id) entries.push_back(entry(id));
    ASSERT_TRUE(database_.run("BEGIN"));
    ASSERT_TRUE(RTree(database_, u"t").add(entries, old, gone));
    ASSERT_TRUE(database_.run("COMMIT"));
  }
  int64_t ask(const std::string& sql) {
    Statement row = database_.prepare(sql);
    return row.step() ? row.number(0) : -1;
  }
  void expect_sound(int64_t count) {
    Statement check = database_.prepare("SELECT rtreecheck('t')");
    ASSERT_TRUE(check.step());
    ASSERT_EQ(check.text(0), u"ok");
    ASSERT_EQ(ask("SELECT count(*) FROM t"), count);
    ASSERT_EQ(ask("SELECT count(*) FROM t WHERE maxx >= 200 AND minx <= 300"),
              ask("SELECT count(*) FROM t_rowid WHERE rowid * 37 % 1009 BETWEEN 199 AND 300"));
  }

  test::TempFolder folder_;
  Database database_;
};

TEST_F(Tree, TakesNewEntriesBesideTheOldOnes) {
  for (const RTree::Old old : {RTree::Old::kStay, RTree::Old::kSorted}) {
    int64_t count = 0;
    // From nothing to a root alone, to one level below it, and to two; large to small and back.
    for (const int64_t more : {1, 30, 40, 5, 3000, 1, 100, 5000}) {
      SCOPED_TRACE(more);
      ASSERT_NO_FATAL_FAILURE(add(count + 1, more, old));
      count += more;
      ASSERT_NO_FATAL_FAILURE(expect_sound(count));
    }
    // SQLite itself goes on with it.
    ASSERT_TRUE(database_.run("DELETE FROM t WHERE id % 3 = 0"));
    ASSERT_NO_FATAL_FAILURE(expect_sound(count - count / 3));
    ASSERT_TRUE(RTree(database_, u"t").clear());
    ASSERT_NO_FATAL_FAILURE(expect_sound(0));
  }
}

TEST_F(Tree, LeavesOutWhatIsGone) {
  add(1, 3000, RTree::Old::kSorted);
  add(2991, 20, RTree::Old::kSorted,
      {1, 7, 2991, 2992, 2993, 2994, 2995, 2996, 2997, 2998, 2999, 3000});
  expect_sound(3008);
  EXPECT_EQ(ask("SELECT count(*) FROM t WHERE id IN (1, 7)"), 0);
}

TEST_F(Tree, KnowsWhetherMostLeavesAreSorted) {
  const auto is_sorted = [this] { return RTree(database_, u"t").is_mostly_sorted(); };
  EXPECT_FALSE(is_sorted());
  add(1, 3000, RTree::Old::kSorted);
  EXPECT_TRUE(is_sorted());
  add(3001, 1000, RTree::Old::kStay);
  EXPECT_TRUE(is_sorted());
  add(4001, 1000, RTree::Old::kStay);
  EXPECT_FALSE(is_sorted());
  add(5001, 1, RTree::Old::kSorted);
  EXPECT_TRUE(is_sorted());
}

}  // namespace
}  // namespace kob::store
