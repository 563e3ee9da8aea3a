// Tables with versions, from end to end: what one edits at a state nobody else sees, until a
// version points there.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <functional>
#include <random>
#include <thread>

#include "kob/table_branches.h"
#include "tests/support/parcels.h"

namespace {

using kob::test::Parcel;
using kob::test::Rows;
using States = kob::test::Parcels;

// What is put in before give_versions() makes up the base, which is read as state 0. A state made
// by edit(0) starts with these rows, and whatever it changes must leave read(0) as it was.
TEST_F(States, EditsAreSeenAtTheirStateAlone) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  const Rows base = {{a, {1, 10}}, {b, {2, 20}}};
  const int64_t state = edit(0);
  const int32_t c = insert(state, {3, 30});
  ASSERT_GT(c, b);
  EXPECT_EQ(update(state, a, {4, 40}), 0);
  EXPECT_EQ(remove(state, b), 0);
  // Row b still stands in the base, so the answer must come from the state, where it is gone
  // already.
  EXPECT_EQ(remove(state, b), GXE_ROW_NOT_FOUND);
  EXPECT_EQ(read(0), base);
  EXPECT_EQ(read(state), (Rows{{a, {4, 40}}, {c, {3, 30}}}));
  // The second argument leaves out rows whose place lies below it. It must go by the place that
  // the state gives: a stands at 40 here and stays, though its 10 in the base would not do, while
  // c at 30 goes.
  EXPECT_EQ(read(state, 35), (Rows{{a, {4, 40}}}));
  EXPECT_EQ(read(0, 15), (Rows{{b, {2, 20}}}));
  // Without a state the edit would show in all versions.
  EXPECT_EQ(insert(0, {5, 50}), GXE_STREAM_HAS_NO_STATE);
  // Nor is it told that a row is not there which only the state has.
  EXPECT_EQ(update(0, c, {5, 50}), GXE_STREAM_HAS_NO_STATE);
  // Row c was made in the state alone. The delete below names no state itself but goes by what the
  // stream has, and must say that there is none before it looks for the row.
  const int64_t only_there = c;
  EXPECT_EQ(GX_stream_delete_by_id_list64(stream_, "parcels", &only_there, 1),
            GXE_STREAM_HAS_NO_STATE);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  EXPECT_EQ(insert(state, {5, 50}), GXE_STATE_IS_CLOSED);
  EXPECT_EQ(see(99), GXE_STATE_NOT_FOUND);
}

// Somebody paints bit by bit on the connection by which he edits.
TEST_F(States, AWindowOutlastsWhatIsRefusedMeanwhile) {
  constexpr int kMany = 20000;  // they don't come all at once
  // Puts in 20000 rows before there are versions. The recursion stops at x = 20000, since only
  // rows with x below that make another one.
  ASSERT_EQ(run(("INSERT INTO parcels (n) WITH RECURSIVE i (x) AS (SELECT 1 UNION ALL SELECT x + 1 "
                 "FROM i WHERE x < " +
                 std::to_string(kMany) + ") SELECT x FROM i")
                    .c_str()),
            0);
  give_versions();
  const int64_t state = edit(0);
  // One row of the many is changed on the line that is read. A query must put the edit in place of
  // the row and not beside it, so the count stays 20000.
  EXPECT_EQ(update(state, 1, {4, 40}), 0);
  // The child is what makes the deletion of its parent fail below.
  const int64_t child = edit(state);
  const char *columns[] = {"n"}, *tables[] = {"parcels"};
  const GX_SQL_CONSTRUCT_A from{1, const_cast<char**>(tables), nullptr};
  for (const bool is_version : {false, true}) {
    ASSERT_EQ(see(child), 0);
    ASSERT_EQ(GX_stream_query(stream_, 1, columns, &from), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    // Comes after the query has begun and before its first row is fetched, on the same connection.
    // Whatever a refused command takes back must not end the query that is still open.
    EXPECT_EQ(is_version ? GX_version_delete(handle_, "nobody") : GX_state_delete64(handle_, state),
              is_version ? GXE_VERSION_NOT_FOUND : GXE_STATE_HAS_CHILDREN);
    int count = 0, status = 0;
    while (!(status = GX_stream_fetch(stream_))) ++count;
    // The loop above ends at any status but 0, so the status is needed to tell the end of the rows
    // from an error half way.
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(count, kMany);
  }
}

TEST_F(States, AFilterOutlastsARowThatIsRefusedMeanwhile) {
  constexpr int kMany = 50000;
  // The only row when the next statement runs. That one joins the numbers 2 to 50000 with it, so
  // 49999 rows are added and all have its place.
  ASSERT_EQ(insert(0, {1, 10}), 1);
  const std::string add =
      "INSERT INTO parcels (n, place) WITH RECURSIVE i (x) AS (SELECT 2 UNION ALL SELECT x + 1 "
      "FROM i WHERE x < " +
      std::to_string(kMany) + ") SELECT x, place FROM i, parcels";
  ASSERT_EQ(run(add.c_str()), 0);
  const char *columns[] = {"n", "place"}, *tables[] = {"parcels"};
  const GX_SQL_CONSTRUCT_A from{1, const_cast<char**>(tables), nullptr};
  // Neither statement changes the number of rows that pass the window: an update adds none, and a
  // row put in without a place has nothing that could lie in the window. What run() answers is not
  // looked at, as only the open query matters here.
  for (const char* sql :
       {"UPDATE parcels SET n = 3 WHERE id = 3", "INSERT INTO parcels (n) VALUES (NULL)"}) {
    ASSERT_EQ(GX_stream_query(stream_, 2, columns, &from), 0);
    // All rows stand at 10, so a window from 5 must let all 50000 through.
    ASSERT_EQ(set_window(5), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    run(handle_, sql);
    int count = 0, status = 0;
    while (!(status = GX_stream_fetch(stream_))) ++count;
    EXPECT_EQ(status, GXE_STREAM_FINISHED) << sql;
    EXPECT_EQ(count, kMany);
    // The stream has to be free again for the query of the next round.
    GX_stream_close(stream_, 1);
  }
}

// Whoever asks for it gets no others in its place.
TEST_F(States, AColumnMayBeCalledLikeAllOfThem) {
  // The quotes make the star the name of a column. Its default of 5 is a value that no other
  // column of the row below has, so it shows which column was read.
  by_another_program("ALTER TABLE parcels ADD \"*\" int32 DEFAULT 5");
  const int32_t a = insert(0, {1, 10});
  give_versions();
  // edit() leaves the new state in state_ too, from where the query further down takes it.
  ASSERT_EQ(see(edit(0)), 0);
  const char* columns[] = {"*"};
  // Were the star taken for all columns, the first would be one that the table had before, and not
  // the 5.
  ASSERT_EQ(GX_stream_fetch_row(stream_, "parcels", a, 1, columns), 0);
  int32_t five = 0;
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &five), 0);
  EXPECT_EQ(five, 5);
  char table[] = "parcels", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A all{1, tables, nullptr};
  ASSERT_EQ(see(state_->state_id), 0);
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &all), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &five), 0);
  EXPECT_EQ(five, 5);
}

// As a plain table would answer.
TEST_F(States, AreAskedForATableTwice) {
  const int32_t a = insert(0, {7, 10}), b = insert(0, {9, 20});
  give_versions();
  ASSERT_EQ(see(edit(0)), 0);
  // The star stands for the columns of one of the two tables only, so they follow z.id as columns
  // 2, 3 and so on.
  const char* columns[] = {"z.id", "parcels.*"};
  char first[] = "parcels", second[] = "parcels z", *tables[] = {first, second};
  // Two rows make four pairs. Only the one of a with b has the smaller id on the left, so a single
  // row is expected.
  char where[] = "parcels.id < z.id";
  const GX_SQL_CONSTRUCT_A pairs{2, tables, where};
  ASSERT_EQ(GX_stream_query(stream_, 2, columns, &pairs), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  int16_t column = 0;
  // Column 1 is z.id, which is b. Then come the id and n of parcels, a and 7. A 9 in place of the
  // 7 would mean that the row of z was taken for that of parcels.
  for (const int32_t expected : {b, a, 7}) {
    int32_t value = 0;
    EXPECT_EQ(GX_stream_get_integer(stream_, ++column, &value), 0);
    EXPECT_EQ(value, expected);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// Who reads meanwhile gets all rows or hears that the table isn't there.
TEST_F(States, AreWholeWhileTheirTableIsRenamed) {
  // One row is in the base and one in the state only, so a whole answer has two. Whoever missed
  // the edits of the state would count one.
  insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  insert(state, {2, 20});
  // Set by this thread and read by the other, hence atomic.
  std::atomic<bool> is_over = false;
  GX_CONNECTION* const other = new_connection();
  std::thread administrator([&] {
    while (!is_over) {
      // A rename that fails is tried again. Once it has succeeded, the inner loop goes on until
      // the old name is back, without looking at is_over, so the table is called parcels again
      // when the thread ends.
      if (GX_table_rename(other, "parcels", "plots")) continue;
      while (GX_table_rename(other, "plots", "parcels")) std::this_thread::yield();
      // Leaves the reader some time in which the table has its name.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  });
  const char* columns[] = {"n"};
  char table[] = "parcels", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A all{1, tables, nullptr};
  for (int i = 0; i < 1000; ++i) {
    // Each step runs only if the one before it went well, since the table may vanish between any
    // two of them. The first status that is not 0 ends the attempt.
    int32_t status = see(state), count = 0;
    if (!status) status = GX_stream_query(stream_, 1, columns, &all);
    if (!status) status = GX_stream_execute(stream_);
    while (!status && !(status = GX_stream_fetch(stream_))) ++count;
    // Only a read that came to its end has to be complete. One that ended with an error says
    // nothing about the number of rows.
    if (status == GXE_STREAM_FINISHED) EXPECT_EQ(count, 2);
  }
  // The flag must be set before join(), or the thread would never end, and the connection may be
  // freed only when the thread has stopped using it.
  is_over = true;
  administrator.join();
  GX_connection_free(other);
}

// Two people edit in turn, so each has every other state, and now and then several that follow.
TEST_F(States, LinesMayHaveGaps) {
  const int32_t a = insert(0, {0, 10}), b = insert(0, {0, 20});
  give_versions();
  int64_t mine = edit(0), others = edit(0);
  Rows my_rows = {{a, {0, 10}}, {b, {0, 20}}}, other_rows = my_rows;
  for (int32_t i = 1; i <= 12; ++i) {
    // Steps 1, 5 and 9 are those of the other editor, and the three steps after each are mine. So
    // my line has runs of states that follow one another, with a gap between the runs.
    const bool is_mine = i % 4 != 1;
    // A reference, so that the new state below moves on the line of whoever edits in this step.
    int64_t& state = is_mine ? mine : others;
    ASSERT_EQ(GX_state_close64(handle_, state), 0);
    state = edit(state);
    const int32_t id = i % 3 ? a : b;
    // The assignment writes the parcel into the expected rows and hands the same one to update().
    // The place changes along with n: step 3 puts row b at 13.
    EXPECT_EQ(update(state, id, (is_mine ? my_rows : other_rows)[id] = {i, 10. + i}), 0);
    // Both lines are read after each step, so an edit that shows in the wrong one is found in the
    // step that made it.
    EXPECT_EQ(read(mine), my_rows);
    EXPECT_EQ(read(others), other_rows);
  }
}

// So a map of the whole layer shows what is new in any version.
TEST_F(States, ALayerReachesAroundAllVersions) {
  ASSERT_GT(insert(0, {1, 10}), 0);
  give_versions();
  // No version points to this state, and its row at 90 must widen the extent all the same.
  ASSERT_GT(insert(edit(0), {2, 90}), 0);
  // The extent has to be the same whether it is asked from the index or not.
  for (const int32_t use_index : {0, 1}) {
    GX_ENVELOPE all{};
    EXPECT_EQ(GX_layer_calculate_extent(handle_, "parcels", "place", use_index, &all, nullptr,
                                        nullptr, nullptr),
              0);
    // The tolerance leaves room for an index that keeps its boxes with less precision than the
    // rows have.
    EXPECT_NEAR(all.minx, 10, 0.01);
    EXPECT_NEAR(all.maxx, 90, 0.01);
  }
}

TEST_F(States, ATableTellsInWhichItWasChanged) {
  GX_STATEINFO** list = nullptr;
  // Starts with a number that no call here should give, so that the 0 below shows that the count
  // is written even when the call fails.
  int32_t count = 7;
  const auto ask = [&](const char* table) {
    return GX_table_get_mvedit_states(handle_, table, &list, &count);
  };
  EXPECT_EQ(ask("parcels"), GXE_TABLE_NOT_MULTIVERSION);
  EXPECT_EQ(ask("nowhere"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(count, 0);
  give_versions();
  EXPECT_EQ(ask("parcels"), 0);
  EXPECT_EQ(count, 0);
  // Both states come from the base, but only one gets an edit. The list must have that one alone,
  // as a state without edits has not changed the table.
  const int64_t changed = edit(0), untouched = edit(0);
  EXPECT_GT(insert(changed, {1, 10}), 0);
  ASSERT_EQ(ask("parcels"), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(list[0]->state_id, changed);
  EXPECT_NE(list[0]->state_id, untouched);
  // The list belongs to the caller, who frees it together with the count that came with it.
  GX_state_free_info_list(count, list);
}

// Rows of a query in plain SQL, as any program would ask.
TEST_F(States, AnyProgramReadsTheVersionDefault) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  // Made while DEFAULT is at the base. The view is not made again after DEFAULT moves, and must
  // follow it by itself.
  ASSERT_EQ(GX_table_create_mv_view(handle_, "parcels", "parcels_now"), 0);
  const int64_t state = edit(0);
  EXPECT_EQ(update(state, a, {7, 70}), 0);
  EXPECT_GT(insert(state, {8, 80}), 0);
  // Reads with no state set, so that what the view shows comes from the version DEFAULT and not
  // from the stream.
  const auto sum = [&] {
    int32_t n = 0;
    EXPECT_EQ(see(0), 0);
    // The cast is there because a sum may have a wider type than the 32 bits that are fetched
    // below.
    EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT CAST(sum(n) AS int32) FROM parcels_now"), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
    GX_stream_close(stream_, 1);
    return n;
  };
  // The state has 7 and 8 by now, but DEFAULT does not point there yet, so only the 1 of the base
  // counts.
  EXPECT_EQ(sum(), 1);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  // DEFAULT is at the state now: 7 for the changed row and 8 for the new one. The 1 that was
  // replaced must not be added.
  EXPECT_EQ(sum(), 15);
  // Somebody else has moved it meanwhile.
  EXPECT_EQ(GX_version_change_state64(handle_, version_, 0), GXE_VERSION_HAS_MOVED);
  ASSERT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
  char view[160];
  ASSERT_EQ(GX_reginfo_get_mv_view_name(registration_, view), 0);
  EXPECT_STREQ(view, "parcels_now");
  // Starts as 1, so that the 0 below must have been written by the call.
  int32_t is_empty = 1;
  EXPECT_EQ(GX_table_is_empty(handle_, u"parcels", &is_empty), 0);
  EXPECT_EQ(is_empty, 0);
  EXPECT_EQ(GX_table_delete_mv_view(handle_, "parcels"), 0);
  // A single version again, as DEFAULT shows the table.
  EXPECT_EQ(GX_registration_make_single_version(handle_, "DEFAULT", "parcels"), 0);
  // There are no versions any more, so the edits have to be in the table itself.
  EXPECT_EQ(read(0).at(a), (Parcel{7, 70}));
  // Of the places 70 and 80 only the second passes. The search by place must know the rows that
  // have just come into the table.
  EXPECT_EQ(read(0, 75).size(), 1u);
}

// An administrator tidies up, while a colleague has been editing since the morning.
TEST_F(States, OfOthersKeepTheVersionsOfATable) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  // Tried at several stages: first the session of the colleague is in the way, then a version, and
  // at last nothing.
  const auto end = [&] {
    return GX_registration_make_single_version(handle_, "DEFAULT", "parcels");
  };
  GX_CONNECTION* const mine = handle_;
  GX_STREAM* const my_stream = stream_;
  GX_CONNECTION* const colleague = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(colleague, &stream), 0);
  // The helpers edit(), update() and read() work with handle_ and stream_, so exchanging these two
  // lets the same helpers act for either person. They must be set back to mine before the test
  // ends, as those of the colleague are freed here.
  const auto work_as = [&](GX_CONNECTION* who) {
    handle_ = who;
    stream_ = who == mine ? my_stream : stream;
  };
  work_as(colleague);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {7, 70}), 0);
  work_as(mine);
  EXPECT_EQ(end(), GXE_STATE_IN_USE);
  EXPECT_NE(last_error().find("works in state " + std::to_string(state)), std::string::npos)
      << last_error();

  // Once it is merged nothing would be lost. Somebody was faster.
  const int64_t faster = edit(0);
  // Made from the base like the state of the colleague, so neither of the two is on the line of
  // the other and they have to be merged.
  insert(faster, {2, 20});
  ASSERT_EQ(GX_state_close64(handle_, faster), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, faster), 0);
  work_as(colleague);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  // The first state is the one to build on, the second the one whose edits are brought in. The
  // result is left in state_.
  ASSERT_EQ(GX_state_merge64(handle_, faster, state, state_), 0);
  const int64_t merged = state_->state_id;
  // He goes home, and has named what is for tomorrow.
  const int64_t tomorrow = edit(merged);
  // Gives tomorrow something that merged has not, so there is an edit that would be lost if the
  // versions of the table ended now.
  ASSERT_EQ(remove(tomorrow, a), 0);
  // The version made next gets its owner from version_, as the message about it shows further
  // down.
  ASSERT_EQ(GX_versioninfo_set_owner(version_, "rita"), 0);
  make_version("hers", tomorrow);
  // With his connection his hold on the states ends too. What refuses the next attempt is
  // therefore the version he has left, and no longer his session.
  GX_stream_free(stream);
  GX_connection_free(colleague);
  work_as(mine);
  // version_ was altered for making the other version, so DEFAULT is read again before it is
  // moved.
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, merged), 0);
  EXPECT_EQ(end(), GXE_STATE_USED_BY_VERSION);
  EXPECT_NE(last_error().find("hers of rita"), std::string::npos) << last_error();
  const Rows rows = read(merged);
  EXPECT_EQ(rows.size(), 2u);
  EXPECT_EQ(rows.at(a), (Parcel{7, 70}));
  ASSERT_EQ(GX_version_delete(handle_, "rita.hers"), 0);
  EXPECT_EQ(end(), 0);
  // The rows seen at merged before must now come from the table itself.
  EXPECT_EQ(read(0), rows);
}

// The library makes no unique index beside versions, but any other program can.
TEST_F(States, GoIntoATableWithAUniqueIndexWhenTheyCan) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  const char* sql = "CREATE UNIQUE INDEX only_one ON parcels (n)";
  EXPECT_EQ(run(sql), GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
  // The index is made past the library, by SQLite itself on the same file or by the client of
  // PostgreSQL.
  if (kob::test::TestStore::is_sqlite()) {
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    ASSERT_EQ(sqlite3_exec(other, sql, nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(other);
  } else {
    store_.psql(sql);
  }
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  // Hands over a state and tidies up. A move is checked against the state in version_, so version_
  // is read again after it, and the calls below find the state of DEFAULT there. Only the status
  // of the tidying is returned.
  const auto save = [&](int64_t state) {
    EXPECT_EQ(GX_state_close64(handle_, state), 0);
    EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0);
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    return GX_state_compress_tree(handle_);
  };
  // The two rows exchange their n, 1 and 2. The outcome has no value twice, but writing row a
  // first would meet the 2 that b still has, so the rows must go in without stumbling over what is
  // only in between.
  const int64_t exchanged = edit(0);
  EXPECT_EQ(update(exchanged, a, {2, 10}), 0);
  EXPECT_EQ(update(exchanged, b, {1, 20}), 0);
  EXPECT_EQ(save(exchanged), 0);
  EXPECT_EQ(read(version_->state_id), (Rows{{a, {2, 10}}, {b, {1, 20}}}));

  // Row b has 1 since the exchange, so setting a to 1 is a real duplicate that no order of writing
  // avoids.
  const int64_t doubled = edit(version_->state_id);
  EXPECT_EQ(update(doubled, a, {1, 10}), 0);
  EXPECT_EQ(save(doubled), GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
  EXPECT_THAT(error.err_msg1, testing::EndsWith(", by the index only_one"));
  // The table could not take the edit, but it is still in its state, where both rows may have a 1.
  EXPECT_EQ(read(version_->state_id), (Rows{{a, {1, 10}}, {b, {1, 20}}}));
  ASSERT_EQ(run("DROP INDEX only_one"), 0);
  // Nothing has to be edited again: the same call that was refused goes through once the index is
  // gone.
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  EXPECT_EQ(read(version_->state_id), (Rows{{a, {1, 10}}, {b, {1, 20}}}));
}

// What others have made since the table has versions keeps a row from it. The edits stay in their
// state, whoever asks is told of the row, and the other tables are tidied all the same.
TEST_F(States, StayWhereARowCanNotGoIntoItsTable) {
  Rows rows;
  // The ids are checked because the cases below name the rows by them.
  for (int32_t id = 1; id <= 6; ++id) ASSERT_EQ(insert(0, rows[id] = {id, 10. * id}), id);
  give_versions();
  // A second table with versions. Its edits are counted in kob_v2 and those of parcels in kob_v1.
  ASSERT_EQ(run("CREATE TABLE zones (id INTEGER PRIMARY KEY, n int32)"), 0);
  ASSERT_EQ(register_table(handle_, "zones", "id", GX_ROWID_ENGINE, true), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  // The first three members say which change another program keeps out, and whether with an error
  // or in silence. Each case has two rows of its own, 1 and 2, 3 and 4, 5 and 6, so none is
  // hindered by what the one before has done to its rows.
  const struct {
    const char *event, *when;
    bool refuses;
    int32_t changed, removed, status;
    const char* told;
  } kCases[] = {
      {"INSERT", "NEW.id = 1", false, 1, 2, GXE_TABLE_NOT_VERSIONABLE, "keeps row 1 "},
      {"DELETE", "OLD.id = 4", false, 3, 4, GXE_TABLE_NOT_VERSIONABLE, "keeps row 4 "},
      {"INSERT", "NEW.id = 5", true, 5, 6, GXE_DBMS_ERROR, "no such row (row 5)"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.told);
    // Starts where DEFAULT is, so the cases build on one another and rows carries the expected
    // outcome along.
    const int64_t state = edit(version_->state_id);
    EXPECT_EQ(update(state, test.changed, rows[test.changed] = {7, 70}), 0);
    EXPECT_EQ(remove(state, test.removed), 0);
    rows.erase(test.removed);
    const char* column = "n";
    const int32_t n = 1;
    ASSERT_EQ(see(state), 0);
    // The edit of the other table in the same state. It has to get into its table even while
    // parcels is held up.
    ASSERT_EQ(GX_stream_insert_table(stream_, "zones", 1, &column), 0);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_state_close64(handle_, state), 0);
    ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
    leave_out(test.event, "parcels", test.when, test.refuses);
    // Twice, since an attempt that failed must leave everything so that the next one gives the
    // same answer.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(GX_state_compress_tree(handle_), test.status);
      EXPECT_THAT(last_error(), testing::StartsWith("parcels: "));
      EXPECT_THAT(last_error(), testing::HasSubstr(test.told));
      EXPECT_EQ(read(state), rows);
      EXPECT_EQ(number("SELECT count(*) FROM kob_v2"), 0);
    }
    // With the hindrance gone the edits kept in the state go into the table, and none are left in
    // kob_v1.
    leave_in("parcels");
    EXPECT_EQ(GX_state_compress_tree(handle_), 0);
    EXPECT_EQ(read(state), rows);
    EXPECT_EQ(number("SELECT count(*) FROM kob_v1"), 0);
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  }
}

// Nobody has named it to the command.
TEST_F(States, TellWhichTableIsDamaged) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  EXPECT_EQ(update(state, a, {3, 30}), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  // Takes away a column that the tidying needs, from the table that holds the edits of parcels.
  // The error must begin with the name of the table that people know, and not with kob_v1.
  by_another_program("ALTER TABLE kob_v1 RENAME COLUMN kob_gone TO gone");
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_COLUMN_NOT_FOUND);
  EXPECT_THAT(last_error(), testing::StartsWith("parcels: "));
  by_another_program("ALTER TABLE kob_v1 RENAME COLUMN gone TO kob_gone");
  // The failed attempt has lost nothing, so the edit arrives once the column has its name again.
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));
}

// What there is, by a plain map for each state.
struct Model {
  // A state as one sees it: rows are all that show there, those taken over from the parent too.
  // The ids in changed are only those touched in this state, removed rows included.
  struct State {
    int64_t parent = 0;
    Rows rows;
    std::set<int32_t> changed;
  };

  // The states from this one up to the base, without the base itself, so the line of 0 is empty.
  // Needs each parent to be in the map still, as at() throws otherwise.
  std::set<int64_t> line(int64_t id) const {
    std::set<int64_t> ids;
    for (; id; id = states.at(id).parent) ids.insert(id);
    return ids;
  }
  // The one that is left directly under the base, or -1.
  int64_t only_root(const std::set<int64_t>& alive) const {
    // On each line the smallest id still alive is the one nearest the base, since a state gets its
    // number after its parent. With line {2, 3, 5} and 2 gone, both 3 and 5 give 3. A living state
    // 4 made from the base would be a second root, and the answer -1.
    std::set<int64_t> roots;
    for (const int64_t state : alive) {
      const std::set<int64_t> ids = line(state);
      const auto root = std::ranges::find_if(ids, [&](int64_t id) { return alive.contains(id); });
      if (root != ids.end()) roots.insert(*root);
    }
    return roots.size() == 1 ? *roots.begin() : -1;
  }
  // On the line of one state and not on that of the other.
  std::set<int32_t> changed(int64_t here, int64_t there) const {
    // What both lines have in common is left out. With lines {1, 2} and {1, 3} only the rows that
    // state 2 has changed are found.
    const std::set<int64_t> others = line(there);
    std::set<int32_t> rows;
    for (const int64_t id : line(here))
      if (!others.contains(id))
        rows.insert(states.at(id).changed.begin(), states.at(id).changed.end());
    return rows;
  }
  // The rows of a type of differences, see GX_stream_set_state64.
  Rows differences(int64_t here, int64_t there, int32_t type) const {
    const std::set<int32_t> theirs = changed(there, here);
    const Rows &a = states.at(here).rows, &b = states.at(there).rows;
    Rows rows;
    // Goes over the rows changed here only. To find those changed just on the other side, the two
    // states have to be exchanged.
    for (const int32_t id : changed(here, there)) {
      const bool is_here = a.contains(id), is_there = b.contains(id), both = theirs.contains(id);
      // A row updated here and untouched there is in both and gets 2, or 3 if it was changed there
      // as well. One removed here and updated there gets 6, the reverse gets 4. A row that neither
      // has any more gets 0, which no caller asks for.
      const int32_t found = is_here && is_there ? (both ? 3 : 2)
                            : is_here           ? (both ? 4 : 1)
                            : is_there          ? (both ? 6 : 5)
                                                : 0;
      // Shown as it is here, or, if it was removed here, as it still stands there.
      if (found == type) rows[id] = is_here ? a.at(id) : b.at(id);
    }
    return rows;
  }

  // By id, with 0 for the base. States stay in the map after the library has tidied them away,
  // because line() has to walk through them.
  std::map<int64_t, State> states;
};

TEST_F(States, WhatSomebodyWorksOnStays) {
  give_versions();
  const int64_t state = edit(0);
  const int32_t id = insert(state, {1, 10});
  GX_CONNECTION* other = new_connection();
  // Succeeds without taking the state, though no version points there: the session that made it is
  // still at work.
  EXPECT_EQ(GX_state_compress_tree(other), 0);
  EXPECT_EQ(GX_state_delete64(other, state), GXE_STATE_IN_USE);
  EXPECT_EQ(GX_state_lock64(other, state), GXE_LOCK_CONFLICT);
  EXPECT_EQ(read(state), (Rows{{id, {1, 10}}}));
  make_version("work", state);
  // Held by this session, so the other one can't delete the version until the lock is given back.
  // Holding the state alone doesn't prevent that, as the deletion after it shows.
  EXPECT_EQ(GX_version_lock(handle_, "work", GX_VERSION_EXCLUSIVE_LOCK), 0);
  EXPECT_EQ(GX_version_delete(other, "work"), GXE_VERSION_IN_USE);
  EXPECT_EQ(GX_version_free_lock(handle_, "work"), 0);
  EXPECT_EQ(GX_version_delete(other, "work"), 0);
  kob::test::Store::TearDown();  // now nobody needs it
  EXPECT_EQ(GX_state_compress_tree(other), 0);
  // The same tidying that spared the state before takes it now, as neither a session nor a version
  // is left to need it.
  EXPECT_EQ(GX_state_get_info64(other, state, state_), GXE_STATE_NOT_FOUND);
  GX_connection_free(other);
  // The fixture ends its session once more after the test, so there must be one again.
  kob::test::Store::SetUp();
}

// Nobody gets a lock on what is gone a moment later, nor is one left of what was undone.
TEST_F(States, AreNotLockedWhileTheyGo) {
  give_versions();
  const int64_t first = edit(0), second = edit(first);
  make_version("work", first);
  kob::test::Store::TearDown();  // which holds them
  kob::test::Store::SetUp();
  GX_CONNECTION* other = new_connection();
  // Both numbers are the statuses expected from the other connection, first for the state and then
  // for the version.
  const auto lock_both = [&](int32_t state, int32_t version) {
    EXPECT_EQ(GX_state_lock64(other, second), state);
    EXPECT_EQ(GX_version_lock(other, "work", GX_VERSION_SHARED_LOCK), version);
  };
  // The undone round must come first, as after the committed one nothing is left to delete.
  for (const bool is_undone : {true, false}) {
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(GX_state_delete64(handle_, second), 0);
    EXPECT_EQ(GX_version_delete(handle_, "work"), 0);
    // Until the transaction ends nobody can say whether the two will be there, so the answer is a
    // conflict and not that they are missing.
    lock_both(GXE_LOCK_CONFLICT, GXE_LOCK_CONFLICT);
    if (!is_undone) {
      ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
      lock_both(GXE_STATE_NOT_FOUND, GXE_VERSION_NOT_FOUND);
      continue;
    }
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    lock_both(0, 0);
    // The locks of the other connection count again after the rollback, so the same deletions that
    // went well before are refused.
    EXPECT_EQ(GX_state_delete64(handle_, second), GXE_STATE_IN_USE);
    EXPECT_EQ(GX_version_delete(handle_, "work"), GXE_VERSION_IN_USE);
    // Given back, or the second round could not delete either.
    EXPECT_EQ(GX_state_free_lock64(other, second), 0);
    EXPECT_EQ(GX_version_free_lock(other, "work"), 0);
  }
  // Whoever has opened a state in vain doesn't keep it.
  ASSERT_EQ(GX_state_close64(handle_, first), GXE_STATE_IS_CLOSED);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(GX_state_open64(handle_, first), 0);
  // The attempt to open the state holds it until the transaction ends. The rollback must give up
  // that hold too, so that the lock below succeeds.
  EXPECT_EQ(GX_state_lock64(other, first), GXE_LOCK_CONFLICT);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(GX_state_lock64(other, first), 0);
  GX_connection_free(other);
}

// A row is gone in whatever state it was made.
TEST_F(States, TakeOverThatARowIsNotThere) {
  give_versions();
  const int64_t other = edit(0), first = edit(0);
  const int32_t made_before = insert(first, {1, 10});
  const int64_t state = edit(first);
  const int32_t made_here = insert(state, {2, 20});
  // The other state comes straight from the base and has neither row. Taking over its side for
  // both ids therefore means that they are gone.
  ASSERT_EQ(see(state, other, 1), 0);
  const int64_t rows[] = {made_before, made_here};
  EXPECT_EQ(GX_stream_copy_state_rows64(stream_, "parcels", rows, 2), 0);
  // Both are gone, the one made in the parent as well as the one made in this state.
  EXPECT_EQ(read(state), Rows());
  // The removal is noted in the later state only, so the parent keeps its row.
  EXPECT_EQ(read(first).size(), 1u);
}

// Each row has one, in all states.
TEST_F(States, GetUuids) {
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN key uuid"), 0);
  const int32_t id = insert(0, {1, 10});
  give_versions();
  const int64_t first = edit(0);
  EXPECT_EQ(update(first, id, {2, 20}), 0);
  ASSERT_GT(insert(first, {3, 30}), 0);
  const int64_t second = edit(first);
  EXPECT_EQ(update(second, id, {4, 40}), 0);
  ASSERT_EQ(GX_table_populate_uuid_column(handle_, "parcels", "key"), 0);
  // Starts with -1, so that a query that fails can't pass for a count of 0.
  const auto count = [&](const char* what) {
    int32_t n = -1;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, what), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
    GX_stream_close(stream_, 1);
    return n;
  };
  // Four rows are looked at: the first one in the base and as changed in two states, and the
  // second one in its state. They must share two keys. DISTINCT passes over NULL, so the query
  // after this one checks that no key is missing.
  EXPECT_EQ(count("SELECT CAST(count(DISTINCT key) AS int32) FROM (SELECT key FROM parcels UNION "
                  "ALL SELECT key FROM kob_v1) every"),
            2);
  EXPECT_EQ(count("SELECT CAST(count(*) AS int32) FROM kob_v1 WHERE key IS NULL"), 0);
  EXPECT_EQ(insert(0, {5, 50}), GXE_STREAM_HAS_NO_STATE);
}

// By hand, or by a fault of the disk. PostgreSQL refuses it.
TEST_F(States, MayStandInACircle) {
  give_versions();
  const int64_t first = edit(0), second = edit(first);
  const auto put_under = [&](int64_t parent) {
    return run(("UPDATE kob_states SET parent_state_id = " + std::to_string(parent) +
                " WHERE state_id = " + std::to_string(first))
                   .c_str());
  };
  if (!kob::test::TestStore::is_sqlite()) {
    // Under itself, under its own child, and under a state that does not exist.
    for (const int64_t parent : {first, second, int64_t{-1}}) EXPECT_NE(put_under(parent), 0);
    return;
  }
  // Now each is the parent of the other, and a walk upwards never comes to the base. The calls
  // below must come to an end nevertheless.
  ASSERT_EQ(put_under(second), 0);
  EXPECT_EQ(GX_state_get_info64(handle_, second, state_), 0);
  EXPECT_EQ(read(second), Rows());
  EXPECT_EQ(GX_state_delete_range64(handle_, first, second), GXE_STATE_HAS_CHILDREN);
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
}

TEST_F(States, AreClosedByWhoeverEditsThere) {
  give_versions();
  const int64_t state = edit(0);
  GX_CONNECTION* other = new_connection();
  // While a state is open, only the session that edits there may close it.
  EXPECT_EQ(GX_state_close64(other, state), GXE_STATE_IN_USE);
  EXPECT_GT(insert(state, {1, 10}), 0);
  EXPECT_EQ(GX_state_close64(handle_, state), 0);
  EXPECT_EQ(GX_state_lock64(other, state), 0);  // nobody changes it any more
  GX_connection_free(other);
}

TEST_F(States, OthersCanEditAfterARollback) {
  give_versions();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // The rollback takes the state back while the session that made it goes on and still knows the
  // number.
  const int64_t undone = edit(0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  GX_CONNECTION* other = new_connection();
  EXPECT_EQ(GX_state_new_edit64(other, state_, 0, state_), 0);
  // Were the number given again, the insert below would go into the state of the other editor.
  EXPECT_NE(state_->state_id, undone);
  EXPECT_EQ(insert(undone, {1, 10}), GXE_STATE_NOT_FOUND);  // not into the work of the other
  GX_connection_free(other);
}

// An editor may stay for months. What he has not handed over is his all the same.
TEST_F(States, WhatWasHandedOverIsTidiedWhileItsEditorStays) {
  give_versions();
  int64_t mine = 0;
  // Each round builds on DEFAULT, adds a row and moves DEFAULT on. Afterwards mine is the last of
  // three states in a line, and all three are handed over.
  for (int32_t i = 1; i <= 3; ++i) {
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    mine = edit(version_->state_id);
    EXPECT_GT(insert(mine, {i, 10.0 * i}), 0);
    ASSERT_EQ(GX_state_close64(handle_, mine), 0);
    ASSERT_EQ(GX_version_change_state64(handle_, version_, mine), 0);
  }
  const int64_t first = edit(mine), second = edit(first);
  ASSERT_EQ(GX_state_compress_tree(handle_), 0);
  // The two older states are gone although their editor is still connected. The last one stays
  // because DEFAULT is there, and the two after it because they are still his.
  EXPECT_EQ(states(), (std::set<int64_t>{0, mine, first, second}));
  EXPECT_EQ(read(second).size(), 3u);
  // Everything that is left builds on mine, so its three rows can go into the table without
  // anybody seeing others than before.
  EXPECT_EQ(read(0).size(), 3u);
}

// Others take back what was published, go on from there, and tidy up.
TEST_F(States, AnEditorKnowsWhatHeHasChangedSinceHeBegan) {
  give_versions();
  GX_CONNECTION* other = new_connection();
  // Makes a closed state under the given one on the connection of the others, and moves DEFAULT
  // there. version_ is read first, since the move is checked against it.
  const auto hand_over = [&](int64_t parent) {
    EXPECT_EQ(GX_version_get_info(other, "DEFAULT", version_), 0);
    EXPECT_EQ(GX_state_new_edit64(other, state_, parent, state_), 0);
    EXPECT_EQ(GX_state_close64(other, state_->state_id), 0);
    EXPECT_EQ(GX_version_change_state64(other, version_, state_->state_id), 0);
    return state_->state_id;
  };
  const int64_t oldest = hand_over(0), begun = hand_over(oldest), mine = edit(begun);
  const int32_t id = insert(mine, {1, 10});
  ASSERT_EQ(GX_version_get_info(other, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(other, version_, 0), 0);
  const int64_t last = hand_over(0);
  // Ends the hold of this session on its states, so only what DEFAULT or the editor needs can
  // stay.
  GX_connection_free(other);
  ASSERT_EQ(GX_state_compress_tree(handle_), 0);
  // The oldest is gone. No version points to begun any more, yet it stays, since the edits in mine
  // are told by comparing with it.
  EXPECT_EQ(states(), (std::set<int64_t>{0, begun, mine, last}));
  EXPECT_EQ(read(mine, -1, begun, 1), (Rows{{id, {1, 10}}}));
}

// Clerks work in versions for days, and the head publishes one after the other.
TEST_F(States, PublishTheWorkOfDaysWithoutLosingThatOfOthers) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  // Makes a version with a closed state of its own from the base. A row of 0 stands for no edit at
  // all.
  const auto work = [&](const char* name, int32_t row, const Parcel& parcel) {
    const int64_t state = edit(0);
    if (row) EXPECT_EQ(update(state, row, parcel), 0);
    EXPECT_EQ(GX_state_close64(handle_, state), 0);
    make_version(name, state);
  };
  work("anna", a, {3, 30});
  work("bert", b, {4, 40});
  work("idle", 0, {});
  const auto state_of = [&](const char* version) {
    EXPECT_EQ(GX_version_get_info(handle_, version, version_), 0);
    return version_->state_id;
  };
  // state_of() leaves the version in version_, which the move then needs. A state_of() among the
  // arguments has run before this one, so version_ ends up with the version that is to move.
  const auto move = [&](const char* version, int64_t state) {
    state_of(version);
    return GX_version_change_state64(handle_, version_, state);
  };
  ASSERT_EQ(move("DEFAULT", state_of("anna")), 0);
  for (const char* other : {"bert", "idle"}) {
    // These states come from the base and know nothing of what anna has changed. Moving DEFAULT
    // there would take her work back out of it.
    EXPECT_EQ(move("DEFAULT", state_of(other)), GXE_VERSION_HAS_MOVED);
    EXPECT_THAT(last_error(), testing::HasSubstr("merge first"));
  }
  EXPECT_EQ(read(state_of("DEFAULT")), (Rows{{a, {3, 30}}, {b, {2, 20}}}));
  // The way that kob/state.h tells.
  Rows all = {{a, {3, 30}}, {b, {4, 40}}};
  // Builds a state on that of DEFAULT with the edits of the version, then moves both there. The
  // expected rows are the same each time, since anna is in DEFAULT already and idle brings
  // nothing.
  const auto publish = [&](const char* version) {
    const int64_t mine = state_of(version), theirs = state_of("DEFAULT");
    ASSERT_EQ(GX_state_merge64(handle_, theirs, mine, state_), 0) << version;
    const int64_t merged = state_->state_id;
    EXPECT_EQ(move("DEFAULT", merged), 0);
    EXPECT_EQ(move(version, merged), 0);
    EXPECT_EQ(read(merged), all);
    EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  };
  for (const char* version : {"bert", "idle", "anna"}) publish(version);  // hers once more
  // After being published both point to the same state, which leaves nothing to merge.
  EXPECT_EQ(GX_state_merge64(handle_, state_of("DEFAULT"), state_of("anna"), state_),
            GXE_SAME_STATE);
  const int64_t later = edit(state_of("bert"));
  EXPECT_EQ(update(later, b, all[b] = {6, 60}), 0);
  EXPECT_EQ(GX_state_close64(handle_, later), 0);
  EXPECT_EQ(move("bert", later), 0);
  publish("bert");
  // Other versions go anywhere, and DEFAULT back to where it was.
  work("beside", a, {5, 50});
  // This state is on another line than the one idle points to. Only DEFAULT is kept from such
  // moves.
  EXPECT_EQ(move("idle", state_of("beside")), 0);
  // Keeps the present state of DEFAULT by name, so that there is something to go back to after the
  // next edit.
  make_version("before", state_of("DEFAULT"));
  const int64_t next = edit(state_of("DEFAULT"));
  EXPECT_EQ(remove(next, a), 0);
  EXPECT_EQ(GX_state_close64(handle_, next), 0);
  EXPECT_EQ(move("DEFAULT", next), 0);
  EXPECT_EQ(move("DEFAULT", state_of("before")), 0);
  EXPECT_EQ(read(state_of("DEFAULT")), all);
}

// For programs that know no states. Nobody sees other rows by it, or else it is refused.
TEST_F(States, GoIntoTheTablesWhenNobodyElseWouldSeeThem) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  ASSERT_EQ(run("CREATE TABLE zones (id INTEGER PRIMARY KEY, n int32)"), 0);
  ASSERT_EQ(register_table(handle_, "zones", "id", GX_ROWID_ENGINE, true), 0);
  const auto move = [&](const char* version, int64_t state) {
    ASSERT_EQ(GX_version_get_info(handle_, version, version_), 0);
    ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  };
  const auto add_zone = [&](int64_t state) {
    const char* column = "n";
    const int32_t n = 7;
    ASSERT_EQ(see(state), 0);
    ASSERT_EQ(GX_stream_insert_table(stream_, "zones", 1, &column), 0);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  };
  int64_t begin = 0;
  Rows rows = {{a, {1, 10}}, {b, {2, 20}}};
  // With 0 all tables are saved together or none, with 1 each by itself. The second round starts
  // from the state that the first has saved.
  for (const int32_t by_table : {0, 1}) {
    SCOPED_TRACE(by_table);
    const auto save = [&](int64_t state) {
      return GX_state_save_to_base64(handle_, state, by_table);
    };
    const Rows before = rows;
    const int64_t first = edit(begin);
    // Edits row a in two states of the line. Only the later parcel may reach the base: n is 3 and
    // then 5 in the first round, 4 and then 6 in the second.
    EXPECT_EQ(update(first, a, {3 + by_table, 30}), 0);
    const int64_t last = edit(first);
    EXPECT_EQ(update(last, a, rows[a] = {5 + by_table, 50}), 0);
    if (by_table) {
      EXPECT_EQ(remove(last, b), 0);
      rows.erase(b);
    }
    add_zone(last);
    EXPECT_EQ(save(last), GXE_PARENT_STATE_OPEN);
    ASSERT_EQ(GX_state_close64(handle_, last), 0);
    // DEFAULT is still at the state before. It would show other rows if the base were changed
    // below it.
    EXPECT_EQ(save(last), GXE_STATE_USED_BY_VERSION);
    EXPECT_THAT(last_error(), testing::HasSubstr("the version DEFAULT "));
    move("DEFAULT", last);
    // Made from the state in the middle, so it sees the earlier parcel of a. Saving the later one
    // would change what is read there.
    const int64_t beside = edit(first);
    EXPECT_EQ(save(last), GXE_STATE_IN_USE);
    EXPECT_THAT(last_error(), testing::HasSubstr("state " + std::to_string(beside) + " "));
    EXPECT_EQ(read(beside).at(a), (Parcel{3 + by_table, 30}));
    EXPECT_EQ(read(0), before);
    ASSERT_EQ(GX_state_delete64(handle_, beside), 0);
    GX_CONNECTION* const reader = new_connection();
    // A mere lock on a state further up is enough to refuse, even if nothing was edited beside the
    // line.
    ASSERT_EQ(GX_state_lock64(reader, first), 0);
    EXPECT_EQ(save(last), GXE_STATE_IN_USE);
    GX_connection_free(reader);

    // A state that builds on the saved one sees the same rows before and after, so it is no
    // obstacle. Its own edit must still be there at the end.
    const int64_t next = edit(last);
    EXPECT_EQ(update(next, a, {8, 80}), 0);
    leave_out("INSERT", "zones", "NEW.n = 7", true);
    EXPECT_EQ(save(last), GXE_DBMS_ERROR);
    EXPECT_THAT(last_error(), testing::HasSubstr("no such row"));
    // In the first round the failure at zones must undo parcels too. In the second parcels is in
    // the base already when zones fails.
    EXPECT_EQ(read(0), by_table ? rows : before);  // the other table is done, or none
    leave_in("zones");
    EXPECT_EQ(save(last), 0) << last_error();
    // Saving once more finds nothing to do, which is no error.
    EXPECT_EQ(save(last), 0);
    EXPECT_EQ(read(0), rows);
    EXPECT_EQ(read(last), rows);
    EXPECT_EQ(read(next).at(a), (Parcel{8, 80}));
    // Each round adds one zone.
    EXPECT_EQ(number("SELECT count(*) FROM zones"), 1 + by_table);
    EXPECT_EQ(number("SELECT count(*) FROM kob_v2"), 0);
    // The one edit left is that of next, which was not to be saved.
    EXPECT_EQ(number("SELECT count(*) FROM kob_v1"), 1);
    EXPECT_EQ(check_indexes(), 0);
    // The next round tells which state is in its way, so this one must not remain.
    ASSERT_EQ(GX_state_delete64(handle_, next), 0);
    begin = last;
  }
}

// The name that SQL gives a row which is there already.
TEST_F(States, ATableMayBeCalledExcluded) {
  const int32_t id = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  EXPECT_EQ(update(state, id, {2, 20}), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  // ON CONFLICT in SQL knows a row by the name excluded. The table gets this name just before its
  // edits are written into it, and is named back afterwards, as read() asks for parcels.
  ASSERT_EQ(GX_table_rename(handle_, "parcels", "excluded"), 0);
  ASSERT_EQ(GX_state_compress_tree(handle_), 0);
  ASSERT_EQ(GX_table_rename(handle_, "excluded", "parcels"), 0);
  EXPECT_EQ(read(0), (Rows{{id, {2, 20}}}));
}

TEST_F(States, RandomTreesAreWhatAPlainModelSays) {
  Model model;
  for (int32_t i = 1; i <= 12; ++i) model.states[0].rows[insert(0, {i, 8.0 * i})] = {i, 8.0 * i};
  give_versions();
  // A fixed seed, so a step that fails can be run again just the same.
  std::mt19937 random(20);
  // The remainder is taken by hand, since the distributions of the standard library may give other
  // numbers elsewhere.
  const auto below = [&](size_t n) { return static_cast<int32_t>(random() % n); };
  // alive has the states that the library should know, and open those among them that can still be
  // edited.
  std::set<int64_t> alive = {0}, open;
  const auto any_of = [&](const std::set<int64_t>& ids) {
    return *std::next(ids.begin(), below(ids.size()));
  };
  int versions = 0;
  // Stops at the first failure, as model and store have parted by then and all that follows would
  // fail too.
  for (int step = 0; step < 1500 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const int64_t here = any_of(alive), there = any_of(alive);
    // Below 2 makes a state, below 12 edits, below 14 reads, below 17 compares, below 19 merges,
    // and 19 tidies up. A number whose other condition fails goes on to the next branch that takes
    // it: with nine states alive, a 0 becomes an insert.
    const int what = below(20);
    if (what < 2 && alive.size() < 9) {
      const int64_t id = edit(here);
      ASSERT_GT(id, 0);
      // A state can't be edited any more once another builds on it.
      open.erase(here);
      open.insert(id);
      alive.insert(id);
      model.states[id] = {here, model.states[here].rows, {}};
      // Without a version the state would go with its session at the next tidying.
      make_version("v" + std::to_string(++versions), id);
    } else if (what < 12 && !open.empty()) {
      Model::State& state = model.states[any_of(open)];
      const int64_t id = std::ranges::find_if(model.states, [&](const auto& s) {
                           return &s.second == &state;
                         })->first;
      const Parcel parcel{below(100), static_cast<double>(below(100))};
      // From 1 to 15, while the table starts with 12 rows, so some updates and removals meet a row
      // that isn't there.
      int32_t row = below(15) + 1;
      if (what < 6) {
        row = insert(id, parcel);
        ASSERT_GT(row, 0);
        state.rows[row] = parcel;
      } else if (what < 9) {
        const bool is_there = state.rows.contains(row);
        EXPECT_EQ(update(id, row, parcel), is_there ? 0 : GXE_NO_ROWS_UPDATED);
        // Nothing was changed, so the row must not get into changed either.
        if (!is_there) continue;
        state.rows[row] = parcel;
      } else {
        const bool is_there = state.rows.erase(row);
        EXPECT_EQ(remove(id, row), is_there ? 0 : GXE_ROW_NOT_FOUND);
        if (!is_there) continue;
      }
      state.changed.insert(row);
    } else if (what < 14) {
      const double from = below(100);
      Rows inside = model.states[here].rows;
      std::erase_if(inside, [&](const auto& row) { return row.second.x < from; });
      EXPECT_EQ(read(here), model.states[here].rows);
      EXPECT_EQ(read(here, from), inside);
    } else if (what < 17 && here != there) {
      const int32_t type = below(6) + 1;
      Rows differing = model.differences(here, there, type);
      // Places are never below 0, so -1 leaves no row out.
      EXPECT_EQ(read(here, -1, there, type), differing) << type;
      const double from = below(100);
      std::erase_if(differing, [&](const auto& row) { return row.second.x < from; });
      EXPECT_EQ(count(here, from, there, type), differing.size()) << type;
    } else if (what < 19 && here != there && !open.contains(there)) {
      Rows conflicts;
      // The three types in which both sides have changed the row. One that both have removed is
      // none of them and doesn't hinder a merge.
      for (const int32_t type : {3, 4, 6}) conflicts.merge(model.differences(here, there, type));
      const int32_t status = GX_state_merge64(handle_, there, here, state_);
      EXPECT_EQ(status, conflicts.empty() ? 0 : GXE_ROWS_UPDATED_SINCE_RECONCILE);
      if (status) continue;
      // Starts with the rows of the state to build on. For each row changed on the other line the
      // loop below then puts in what is there, or leaves it out if it is gone there.
      Model::State merged{there, model.states[there].rows, model.changed(here, there)};
      for (const int32_t id : merged.changed) {
        merged.rows.erase(id);
        const auto row = model.states[here].rows.find(id);
        if (row != model.states[here].rows.end()) merged.rows.insert(*row);
      }
      const int64_t id = state_->state_id;
      model.states[id] = merged;
      // Not added to open, as a merged state takes no edits. It has no version either, so it may
      // go when the session ends.
      alive.insert(id);
    } else if (what == 19) {
      // A session holds the states that it has made.
      kob::test::Store::TearDown();
      kob::test::Store::SetUp();
      // Tries three of the newest nine numbers. Some may be deleted already or have never existed,
      // so the status is not looked at.
      for (int i = 0; i < 3 && versions; ++i)
        GX_version_delete(handle_, ("v" + std::to_string(versions - below(9))).c_str());
      // What all versions have in common goes into the table when none needs the base.
      ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
      const int64_t from = version_->state_id;
      // DEFAULT may go to the base and from it, and up or down its own line, but not across to
      // another.
      const bool is_on_line =
          !from || !here || model.line(here).contains(from) || model.line(from).contains(here);
      ASSERT_EQ(GX_version_change_state64(handle_, version_, here),
                is_on_line ? 0 : GXE_VERSION_HAS_MOVED);
      if (!is_on_line && below(2)) {
        // By way of the base it gets everywhere.
        ASSERT_EQ(GX_version_change_state64(handle_, version_, 0), 0);
        ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
        ASSERT_EQ(GX_version_change_state64(handle_, version_, here), 0);
      }
      ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
      ASSERT_EQ(GX_state_compress_tree(handle_), 0);
      // Which states remain is taken from the library. The test checks what they contain and not
      // which were tidied away.
      alive = states();
      std::erase_if(open, [&](int64_t id) { return !alive.contains(id); });
      const int64_t root = model.only_root(alive);
      // The base changes only if a single closed state is left under it and DEFAULT is not at the
      // base itself. In all other cases the model stays as it is.
      if (version_->state_id == 0 || root < 0 || open.contains(root)) continue;
      model.states[0].rows = model.states[root].rows;
      // These edits are part of the base now, so no comparison may count them as changes any
      // longer.
      for (const int64_t id : model.line(root)) model.states[id].changed.clear();
    }
  }
  EXPECT_EQ(check_indexes(), 0);
  for (const int64_t id : alive) EXPECT_EQ(read(id), model.states[id].rows) << id;
}

// A process that is killed lets its files go one after the other: while the store is free again,
// its session may still seem to be there.
TEST_F(States, OfWhoIsJustBeingKilledGiveTheirNumbersBack) {
  KOB_ONLY_SQLITE("PostgreSQL gives no number twice");
  give_versions();
  // Ends the session before the fork, since an open SQLite connection must not be carried into
  // another process.
  kob::test::Store::TearDown();
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t child = fork();
  if (child == 0) {
    kob::test::Store::SetUp();
    GX_connection_start_transaction(handle_);
    // The transaction is never committed, so the number of this state is known only to the child,
    // which sends it through the pipe.
    const int64_t state = edit(0);
    (void)!write(ends[1], &state, sizeof state);
    while (true) pause();
  }
  int64_t undone = 0;
  // Waits until the child has made its state. The colons are needed because read() is a helper of
  // the fixture.
  ASSERT_EQ(::read(ends[0], &undone, sizeof undone), int{sizeof undone});
  kob::test::Store::SetUp();
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  const int sessions = open((path_ + "-sessions").c_str(), O_RDWR);
  int num_held = 0;
  // Tries to lock the places 1 to 8 in the file of sessions, so that those that are free look as
  // if somebody were there. Locks of this kind belong to the open file and not to the process, so
  // they also meet the lock of this test's own session.
  for (off_t place = 1; place < 9; ++place) {
    struct flock there {};
    there.l_type = F_WRLCK;
    there.l_start = place;
    there.l_len = 1;
    num_held += fcntl(sessions, F_OFD_SETLK, &there) == 0;
  }
  EXPECT_EQ(num_held, 7);  // all but that of this test
  EXPECT_EQ(GX_state_new_edit64(handle_, state_, 0, state_), 0);
  // The number is given again although the session of the killed process still seems to be there.
  EXPECT_EQ(state_->state_id, undone);
  EXPECT_EQ(GX_state_close64(handle_, undone), 0);
  close(sessions);
  close(ends[0]);
  close(ends[1]);
}

// Several editors at once, each with a process of his own. Every edit that was told as done counts.
class Editors : public States {
 protected:
  // 48 edits on 8 rows, so the editors are bound to meet on the same ones.
  static constexpr int kEditors = 4, kEdits = 12, kRows = 8;

  // Who has waited in vain tries again, since others take long on a busy machine. But nobody is
  // refused at once: all wait for 10 seconds, and for the locks of others for two.
  static int32_t patiently(const std::function<int32_t()>& work) {
    using std::chrono::steady_clock;
    const auto begin = steady_clock::now(), end = begin + std::chrono::minutes(2);
    int32_t status = work();
    // Measured for the first try only. A conflict that comes within a second is returned as it is,
    // and the check of the caller fails.
    const bool has_waited = steady_clock::now() - begin > std::chrono::seconds(1);
    while (status == GXE_LOCK_CONFLICT && has_waited && steady_clock::now() < end) status = work();
    return status;
  }

  // One more for a row, from the state where DEFAULT is to wherever it has gone meanwhile. False
  // when it must be done again on what is there now: somebody else has changed the row, or has
  // moved DEFAULT on and tidied away the state that was read a moment ago.
  bool count_up(int32_t id) {
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    int32_t status =
        patiently([&] { return GX_state_new_edit64(handle_, state_, version_->state_id, state_); });
    if (status == GXE_STATE_NOT_FOUND) return false;
    EXPECT_EQ(status, 0);
    const int64_t mine = state_->state_id;
    // The new state shows the rows of its parent, so this is the count that DEFAULT had when it
    // was read.
    Parcel parcel = read(mine).at(id);
    ++parcel.n;
    EXPECT_EQ(patiently([&] { return update(mine, id, parcel); }), 0);
    EXPECT_EQ(patiently([&] { return GX_state_close64(handle_, mine); }), 0);
    // First the editor's own state, later the merged one. move() takes it by reference, so it uses
    // whatever is here at the time.
    int64_t result = mine;
    const auto move = [&] { return GX_version_change_state64(handle_, version_, result); };
    while ((status = patiently(move)) == GXE_VERSION_HAS_MOVED) {
      // Must be read again, or the next move would be checked against the same old state and
      // refused once more.
      EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
      // It is mine that gets merged each time and not the last result, so the state brings one
      // edit however often DEFAULT has moved.
      status =
          patiently([&] { return GX_state_merge64(handle_, version_->state_id, mine, state_); });
      if (status == GXE_ROWS_UPDATED_SINCE_RECONCILE || status == GXE_STATE_NOT_FOUND) return false;
      EXPECT_EQ(status, 0);
      result = state_->state_id;
    }
    EXPECT_EQ(status, 0);
    return true;
  }
  // Within a transaction. In SQLite DEFAULT stays where it is. In PostgreSQL others may move it
  // until the transaction has changed the tree, and it must be done again.
  bool count_up_at_once(int32_t id) {
    // True when the whole transaction has to be repeated, which is then rolled back. With SQLite
    // any status but 0 fails the test.
    const auto has_moved = [&](int32_t status) {
      if (!status) return false;
      const bool is_sqlite = kob::test::TestStore::is_sqlite();
      EXPECT_TRUE(!is_sqlite && (status == GXE_VERSION_HAS_MOVED || status == GXE_STATE_NOT_FOUND))
          << status;
      EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
      return true;
    };
    EXPECT_EQ(patiently([&] { return GX_connection_start_transaction(handle_); }), 0);
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    if (has_moved(GX_state_new_edit64(handle_, state_, version_->state_id, state_))) return false;
    const int64_t mine = state_->state_id;
    Parcel parcel = read(mine).at(id);
    ++parcel.n;
    EXPECT_EQ(update(mine, id, parcel), 0);
    EXPECT_EQ(GX_state_close64(handle_, mine), 0);
    // There is no merging here. If DEFAULT has moved, the count is read and raised anew in another
    // transaction.
    if (has_moved(GX_version_change_state64(handle_, version_, mine))) return false;
    EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
    return true;
  }
};

TEST_F(Editors, LoseNoEdit) {
  std::vector<int32_t> ids;
  for (int32_t i = 0; i < kRows; ++i) ids.push_back(insert(0, {0, 10.0 * i}));
  give_versions();
  // The children must not inherit an open session. Each of them and the parent begin one of their
  // own.
  kob::test::Store::TearDown();
  std::vector<pid_t> children;
  for (int editor = 0; editor < kEditors; ++editor) {
    children.push_back(fork());
    // The parent goes on to start the next editor. A child gets past this line and leaves by
    // _exit(), so it never comes back to the loop.
    if (children.back()) continue;
    kob::test::Store::SetUp();
    for (int i = 0; i < kEdits && !HasFailure(); ++i) {
      // Editor 0 takes the rows in turn, editor 1 goes 0, 2, 4, 6 and editor 3 only 0 and 4. All
      // begin with row 0 and so compete from the start.
      const int32_t id = ids[(i * (editor + 1)) % kRows];
      while (!(editor ? count_up(id) : count_up_at_once(id)) && !HasFailure()) continue;
      // Tidying after each edit takes away states that others have just read, which is what
      // count_up() must cope with.
      EXPECT_EQ(patiently([&] { return GX_state_compress_tree(handle_); }), 0);
    }
    kob::test::Store::TearDown();
    // What fails in a child is unknown to the parent, so it is handed over as the exit code.
    _exit(HasFailure());
  }
  for (const pid_t child : children) {
    int state = 0;
    waitpid(child, &state, 0);
    EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 0);
  }
  kob::test::Store::SetUp();
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  // All rows begin with 0 and each edit adds 1, so the sum is the number of edits that arrived: 4
  // times 12.
  int32_t edits = 0;
  for (const auto& [id, parcel] : read(version_->state_id)) edits += parcel.n;
  EXPECT_EQ(edits, kEditors * kEdits);
  ASSERT_EQ(GX_state_compress_tree(handle_), 0);
  EXPECT_EQ(states(), (std::set<int64_t>{0, version_->state_id}));
}

// Editors end in the middle of whatever they do, and others go on.
TEST_F(Editors, LoseNoEditWhenTheyAreKilled) {
  constexpr int kRounds = 12;
  std::vector<int32_t> ids;
  for (int32_t i = 0; i < kRows; ++i) ids.push_back(insert(0, {0, 10.0 * i}));
  give_versions();
  kob::test::Store::TearDown();
  // Shared with the children and filled with zeros by the system. What an editor has counted here
  // remains when it is killed.
  auto* const told = static_cast<std::atomic<int32_t>*>(
      mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  // A 0 stands for a place without an editor, which the next round fills.
  std::vector<pid_t> editors(kEditors, 0);
  std::mt19937 random(7);
  for (int round = 0; round < kRounds; ++round) {
    for (pid_t& editor : editors) {
      if (editor || (editor = fork())) continue;
      kob::test::Store::SetUp();
      // Starting from the process id, editors begin at different rows, and each takes the two ways
      // of counting in turn.
      for (int i = getpid(); !HasFailure(); ++i) {
        const int32_t id = ids[i % kRows];
        while (!(i % 2 ? count_up(id) : count_up_at_once(id)) && !HasFailure()) continue;
        if (HasFailure()) break;
        // Comes after the edit is done. An editor killed between the two has made an edit that is
        // not told.
        ++*told;
        if (i % 3 == 0) EXPECT_EQ(patiently([&] { return GX_state_compress_tree(handle_); }), 0);
      }
      // Reached only after a failure. The editor then ends by itself and not by the signal, which
      // the parent notices.
      _exit(1);
    }
    // Waits for two more edits by whomever, but no longer than about 30 seconds.
    for (int i = 0, goal = *told + 2; i < 3000 && *told < goal; ++i) usleep(10'000);
    // Up to 50 milliseconds more, so that the signal arrives at any point of the work.
    usleep(random() % 50'000);
    pid_t& killed = editors[random() % kEditors];
    int state = 0;
    kill(killed, SIGKILL);
    // Empties the place as well, so a new editor starts there in the next round.
    waitpid(std::exchange(killed, 0), &state, 0);
    EXPECT_TRUE(WIFSIGNALED(state));
  }
  // One edit for each editor that is killed: 12 in the rounds and the 3 still running after the
  // last one, 15 in all.
  int unsure = kRounds;  // what each was at when it ended
  for (const pid_t editor : editors) {
    int state = 0;
    if (!editor) continue;
    kill(editor, SIGKILL);
    waitpid(editor, &state, 0);
    EXPECT_TRUE(WIFSIGNALED(state));
    ++unsure;
  }
  kob::test::Store::SetUp();
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  int32_t edits = 0;
  for (const auto& [id, parcel] : read(version_->state_id)) edits += parcel.n;
  // No edit that was told may be missing. There may be more, but at most one for each that was
  // killed.
  EXPECT_GE(edits, *told);
  EXPECT_LE(edits, *told + unsure);
  // Each round waited for two more, so fewer than 24 would mean that the editors got stuck.
  EXPECT_GE(*told, 2 * kRounds);
  ASSERT_EQ(GX_state_compress_tree(handle_), 0);
  // States that the killed editors left behind must go as well, since none of their sessions is
  // there any more.
  EXPECT_EQ(states(), (std::set<int64_t>{0, version_->state_id}));
  EXPECT_EQ(check_indexes(), 0);
  munmap(told, 4096);
}

}  // namespace
