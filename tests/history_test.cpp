// The history of a table whose rows come, change and go many at a time, beside what a map knows.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <set>
#include <vector>

#include "tests/support/places.h"

namespace {

// Changes a table at random and makes the same changes in a map, so that the recorded history can
// be compared with what the map held at each moment. insert(), update() and remove() work on both;
// after a transaction has ended, keep_moment() stores the time and a copy of the map under the
// same number, and rows_at() reads the history for that number. The fixed seed repeats the same
// changes in each run. The tests of full disks, savepoints and triggers leave the map aside and
// count rows in the table and its history.
class History : public kob::test::Places {
 protected:
  struct Place {
    std::string name;
    double x = 0;  // 0 has no shape
    bool operator==(const Place&) const = default;
  };
  using Rows = std::map<int32_t, Place>;

  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(register_table(handle_, "places", "id"), 0);
    // Random names may repeat, but "single" may stand in one row only. That gives update() a sure
    // way to have a block refused.
    ASSERT_EQ(run("CREATE UNIQUE INDEX one ON places (name) WHERE name = 'single'"), 0);
    keep_history("places", "past");
  }
  void keep_history(const char* table, const char* history) {
    GX_ARCHIVEINFO* archive = nullptr;
    ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
    EXPECT_EQ(GX_archiveinfo_set_archiving_table(archive, table), 0);
    EXPECT_EQ(GX_archiveinfo_set_history_table(archive, history), 0);
    EXPECT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), 0);
    EXPECT_EQ(GX_archiveinfo_set_rowid_column(archive, "entry"), 0);
    ASSERT_EQ(GX_archive_create(handle_, archive), 0);
    GX_archiveinfo_free(archive);
  }

  int32_t below(size_t n) { return static_cast<int32_t>(random_() % n); }
  // Gives at most as many ids as there are rows, without duplicates. They are in random order or,
  // about half the time, ascending, so that rows are changed in both ways.
  std::vector<int32_t> some_ids(size_t count) {
    std::vector<int32_t> ids;
    for (const auto& [id, place] : rows_) ids.push_back(id);
    std::ranges::shuffle(ids, random_);
    ids.resize(std::min(ids.size(), count));
    if (below(2)) std::ranges::sort(ids);
    return ids;
  }

  // The values of a row behind those that the caller has set.
  int32_t write(Place& place, int16_t name, int16_t shape) {
    // A position of 0 means that the statement lacks this column. The first failing status is
    // returned and the later steps are skipped. A place with x = 0 passes a null shape, so that
    // the shape of the row before does not stay in the reused stream.
    int32_t status = name ? GX_stream_set_string(stream_, name, place.name.c_str()) : 0;
    const GX_POINT point{place.x, 1};
    if (shape && place.x && !status)
      status = GX_shape_generate_point(1, &point, nullptr, nullptr, shape_);
    if (shape && !status) status = GX_stream_set_shape(stream_, shape, place.x ? shape_ : nullptr);
    return status ? status : GX_stream_execute(stream_);
  }
  Place any_place() {
    return {"place " + std::to_string(below(1000)), static_cast<double>(below(100))};
  }
  void insert(size_t count) {
    const char* columns[] = {"id", "name", "shape"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 3, columns), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (; count; --count) {
      // The last id is not set back after a rollback, so a new row does not get an id that was
      // used before.
      const int32_t id = ++last_id_;
      rows_[id] = any_place();
      touched_.insert(id);
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), 0);
      ASSERT_EQ(write(rows_[id], 2, 3), 0);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  // Names, places or both. In a refused block two rows get the name that only one may have.
  void update(size_t count, bool is_refused = false) {
    const char* columns[] = {"name", "shape"};
    // 0 changes the name, 1 the shape and 2 both. For 1 the list of columns begins at its second
    // entry, so the shape is in position 1; for 2 it is in position 2. The statement keeps the
    // address of id, which the loop sets for each row.
    const int what = is_refused ? 0 : below(3);
    int32_t id = 0, failures = 0;
    ASSERT_EQ(
        GX_stream_update_row(stream_, "places", &id, what == 2 ? 2 : 1, columns + (what == 1)), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (const int32_t each : some_ids(count)) {
      id = each;
      Place place = any_place();
      if (what == 0) place.x = rows_[id].x;
      if (what == 1) place.name = rows_[id].name;
      // The map is left as it was, so none of the block may remain changed, not even the first
      // row, whose name alone would be allowed. The table needs two rows or more for the refusal.
      if (is_refused) {
        place.name = "single";
      } else {
        rows_[id] = place;
        touched_.insert(id);
      }
      failures += write(place, what != 1, what == 0 ? 0 : what) != 0;
    }
    // In write mode an error may show only when the stream is closed, so closing counts as a
    // possible failure.
    failures += GX_stream_close(stream_, 1) != 0;
    EXPECT_EQ(failures != 0, is_refused);
  }
  // The first rows, all with one name.
  int32_t rename(const char* name, int32_t count) {
    const char* column = "name";
    int32_t id = 0;
    int32_t status = GX_stream_update_row(stream_, "places", &id, 1, &column);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    for (id = 1; id <= count && !status; ++id) {
      status = GX_stream_set_string(stream_, 1, name);
      if (!status) status = GX_stream_execute(stream_);
    }
    // The stream is closed even after an error, and the earlier error is the one returned.
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  void remove(size_t count) {
    const std::vector<int32_t> ids = some_ids(count);
    for (const int32_t id : ids) rows_.erase(id);
    ASSERT_EQ(GX_stream_delete_by_id_list(stream_, "places", ids.data(),
                                          static_cast<int32_t>(ids.size())),
              0);
  }
  void change() {
    // Draws 3, 150 or 900 rows. Of seven cases one inserts, one removes a third of that number,
    // one has a block of 150 refused, and the other four update.
    const size_t count = std::array{3, 150, 900}[below(3)];
    switch (below(7)) {
      case 0:
        return insert(count);
      case 1:
        return remove(count / 3);
      case 2:
        return update(150, true);
      default:
        return update(count);
    }
  }

  Rows rows_at(size_t moment) {
    // An entry holds from since up to, but not including, until. At the moment of a change the old
    // entry has ended and the new one begun, so an id can come only once. The x is rounded because
    // it is compared exactly with whole numbers.
    const std::string sql =
        "SELECT id, name, CASE WHEN shape IS NULL THEN 0.0 ELSE round(kob_extent(shape, 0, 2)) END "
        "FROM past, "
        "(SELECT moment FROM moments WHERE number = " +
        std::to_string(moment) + ") WHERE since <= moment AND until > moment";
    Rows rows;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    int32_t id = 0;
    char name[100] = "";
    int32_t status = 0;
    while (!(status = GX_stream_fetch(stream_))) {
      Place place;
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), 0);
      EXPECT_EQ(GX_stream_get_string(stream_, 2, name), 0);
      EXPECT_EQ(GX_stream_get_double(stream_, 3, &place.x), 0);
      place.name = name;
      EXPECT_TRUE(rows.emplace(id, place).second) << id << " is there twice";
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return rows;
  }
  void keep_moment() {
    // The number is taken before the copy is added, so moment 0 belongs to known_[0].
    ASSERT_EQ(run(("INSERT INTO moments SELECT " + std::to_string(known_.size()) +
                   ", last FROM kob_clock")
                      .c_str()),
              0);
    known_.push_back(rows_);
    // Each row that a transaction has left changed has one new entry, and no other has one.
    num_entries_ += std::ranges::count_if(touched_, [&](int32_t id) { return rows_.contains(id); });
    // Emptied only after the count above. Removed ids stay in the set until then, but are not
    // counted, as the map no longer has them: a removal ends an entry and adds none.
    touched_.clear();
    EXPECT_EQ(number("SELECT count(*) FROM past"), num_entries_);
    // This and the next check look both ways: a shape in the history has its entry in the spatial
    // index, and no entry is left without a row. rtreecheck() then tests the tree itself.
    EXPECT_EQ(
        number("SELECT count(*) FROM past WHERE shape IS NOT NULL AND rowid NOT IN (SELECT id "
               "FROM kob_index_2)"),
        0);
    EXPECT_EQ(number("SELECT count(*) FROM kob_index_2 WHERE id NOT IN (SELECT rowid FROM past)"),
              0);
    EXPECT_EQ(number("SELECT rtreecheck('kob_index_2') = 'ok'"), 1);
  }

  std::mt19937 random_{11};
  Rows rows_;
  std::set<int32_t> touched_;  // by the transaction
  std::vector<Rows> known_;    // at each moment
  int64_t num_entries_ = 0;
  int32_t last_id_ = 0;
};

}  // namespace

TEST_F(History, KnowsTheTableAtEachMoment) {
  ASSERT_EQ(run("CREATE TABLE moments (number integer, moment double precision)"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // These 2000 inserts and 500 updates are one transaction and must leave 2000 entries, not 2500.
  ASSERT_NO_FATAL_FAILURE(insert(2000));
  ASSERT_NO_FATAL_FAILURE(update(500));
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  ASSERT_NO_FATAL_FAILURE(keep_moment());
  for (int step = 0; step < 25 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const Rows before = rows_;
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    // Makes one to five changes, as the count runs down to 0 inclusive.
    for (int i = below(5); i >= 0; --i) ASSERT_NO_FATAL_FAILURE(change());
    const int end = below(6);
    if (end == 0) {
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    } else if (end == 1) {  // the connection is gone
      // Closing the connection drops the open transaction. The base class's methods are used
      // because SetUp() of this class would register the table and start its history again.
      Store::TearDown();
      ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    } else {
      ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    }
    if (end < 2) {
      rows_ = before;
      touched_.clear();
    }
    ASSERT_NO_FATAL_FAILURE(keep_moment());
  }
  // The moments are read only after the last transaction, so a later one that spoilt an earlier
  // entry is noticed.
  for (size_t moment = 0; moment < known_.size(); ++moment) {
    SCOPED_TRACE(moment);
    const Rows rows = rows_at(moment);
    EXPECT_EQ(rows.size(), known_[moment].size());
    const auto [is, should] = std::ranges::mismatch(rows, known_[moment]);
    if (is == rows.end() || should == known_[moment].end()) continue;
    ADD_FAILURE() << is->first << " " << is->second.name << " " << is->second.x << ", not "
                  << should->first << " " << should->second.name << " " << should->second.x;
  }
}

// The disk becomes full, sooner or later: in the rows, in their history, in the commit. However the
// transaction is ended then, there is no change without its history.
TEST_F(History, IsWrittenWithTheRowsOrTheyAreNot) {
  ASSERT_NO_FATAL_FAILURE(insert(3000));
  const int64_t pages = number("PRAGMA page_count");
  bool has_failed = false, has_changed = false;
  // Steps of 9 make the allowance odd and even in turn. In the odd rounds a COMMIT in SQL comes
  // before the library's own, so both ways of ending are tried with a full disk.
  for (int more = 0; more < 300 && !has_changed; more += 9) {
    SCOPED_TRACE(more);
    ASSERT_EQ(run(("PRAGMA max_page_count = " + std::to_string(pages + more)).c_str()), 0);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    const int32_t status = rename("changed", 3000);
    if (more % 2) run("COMMIT");
    const int32_t committed = GX_connection_commit_transaction(handle_);
    if (committed) GX_connection_rollback_transaction(handle_);
    has_failed |= status || committed;
    const int64_t changed = number("SELECT count(*) FROM places WHERE name = 'changed'");
    // Whether the round failed or not, the history must name as many changed rows as the table
    // has. The next check wants one entry that has not ended for each of the 3000 rows.
    EXPECT_EQ(number("SELECT count(*) FROM past WHERE name = 'changed'"), changed);
    EXPECT_EQ(number("SELECT count(*) FROM past WHERE until > 5000000"), 3000);
    has_changed = changed == 3000;
  }
  // The test must have met both a full disk and a success; otherwise the checks in the loop would
  // have shown only one side.
  EXPECT_TRUE(has_failed);
  EXPECT_TRUE(has_changed);
}

// The application's own savepoint may be the whole transaction.
TEST_F(History, IsWrittenBeforeASavepointEnds) {
  ASSERT_NO_FATAL_FAILURE(insert(300));
  // Lets the history take just one entry with the name "changed", so writing that of 300 renamed
  // rows must fail. The renaming itself succeeds, as the history is written later: the error comes
  // when a savepoint is begun or released, and the rollback then takes back both.
  ASSERT_EQ(run("CREATE UNIQUE INDEX once ON past (name) WHERE name = 'changed'"), 0);
  ASSERT_EQ(run("SAVEPOINT mine"), 0);
  ASSERT_EQ(rename("changed", 300), 0);
  EXPECT_NE(run("SAVEPOINT inner"), 0);
  EXPECT_NE(run("RELEASE mine"), 0);
  ASSERT_EQ(run("ROLLBACK"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM places WHERE name = 'changed'"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM past WHERE until > 5000000"), 300);
}

// Rows of another table that are changed along have a history of their own.
TEST_F(History, HearsOfWhatForeignKeysAndTemporaryTriggersChange) {
  const char* ways[][2] = {
      {"CREATE TABLE signs (id INTEGER PRIMARY KEY, name varchar(30))",
       "CREATE TEMP TRIGGER follow AFTER UPDATE ON main.places BEGIN UPDATE signs SET name = "
       "NEW.name WHERE id = NEW.id; END"},
      {"CREATE TABLE marks (id INTEGER PRIMARY KEY, name varchar(30) REFERENCES places (name) ON "
       "UPDATE CASCADE)",
       "DROP TRIGGER temp.follow"},
  };
  const std::string tables[] = {"signs", "marks"};
  constexpr int32_t kCount = 300;
  // A foreign key may only refer to columns that are unique, and marks refers to the name.
  ASSERT_EQ(run("CREATE UNIQUE INDEX names ON places (name)"), 0);
  ASSERT_EQ(run("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 300) "
                "INSERT INTO places (id, name) SELECT i, 'old ' || i FROM n"),
            0);
  for (int way = 0; way < 2; ++way) {
    const std::string& table = tables[way];
    SCOPED_TRACE(table);
    ASSERT_EQ(run(ways[way][0]), 0);
    ASSERT_EQ(register_table(handle_, table.c_str(), "id"), 0);
    ASSERT_NO_FATAL_FAILURE(keep_history(table.c_str(), ("old_" + table).c_str()));
    ASSERT_EQ(run(("INSERT INTO " + table + " SELECT id, name FROM places").c_str()), 0);
    // Comes after the copying, so the trigger sees only the renaming. For marks it removes the
    // trigger of the first round, which leaves the foreign key as the only way for the change to
    // pass on.
    ASSERT_EQ(run(ways[way][1]), 0);
    const std::string name = "new " + table + " ";
    const char* column = "name";
    int32_t id = 0;
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    ASSERT_EQ(GX_stream_update_row(stream_, "places", &id, 1, &column), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (id = 1; id <= kCount; ++id) {
      ASSERT_EQ(GX_stream_set_string(stream_, 1, (name + std::to_string(id)).c_str()), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    const std::string changed = " WHERE name LIKE '" + name + "%'";
    EXPECT_EQ(number("SELECT count(*) FROM " + table + changed), kCount);
    EXPECT_EQ(number("SELECT count(*) FROM old_" + table + changed), kCount);
    // 300 entries from the copying and 300 from the change that came along with places.
    EXPECT_EQ(number("SELECT count(*) FROM old_" + table), 2 * kCount);
  }
}
