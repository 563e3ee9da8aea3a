// Log files from end to end.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <ctime>
#include <functional>
#include <numeric>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "tests/support/elsewhere.h"
#include "tests/support/store.h"

namespace {

using Ids = std::vector<int64_t>;

// Drives log files, which are named lists of row ids or column values, through the GX_ functions
// and checks both the answers and what the store then holds. The fixture gives a test one table,
// city, whose ids 1 to 5 carry n from 10 to 50, so an id and its value are easy to tell apart.
// Logs are filled by hand or from a stream, then read back through a fresh handle or used to
// choose rows. Tests share one connection and one stream, so the stream has to be closed before
// the next statement goes through it. Where a second party matters, it gets a connection of its
// own.
class Logs : public kob::test::Store {
 protected:
  void SetUp() override {
    // A failed ASSERT leaves only the function it stands in, so without this wrapper a broken base
    // set-up would run on into the statements below.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE city (id INTEGER PRIMARY KEY, n integer)"), 0);
    // The ids are left to the store, which counts from 1 in the new table: n = 30 is row 3. The
    // expected ids in the tests rest on this order.
    ASSERT_EQ(run("INSERT INTO city (n) VALUES (10), (20), (30), (40), (50)"), 0);
  }
  // Checks with EXPECT, because ASSERT cannot be used in a function that returns a value. After a
  // failure the caller therefore goes on with handle 0.
  int32_t open(const char* name, int32_t mode, int32_t type = GX_LOGFILE_TEMPORARY) {
    // The name goes in a writable array since the call takes it as a plain char pointer. Comparing
    // it afterwards shows that the log belongs to city.
    char table[420] = "city";
    int32_t log = 0;
    EXPECT_EQ(GX_log_open(handle_, name, table, mode, type, &log), 0) << name;
    EXPECT_STREQ(table, "city");
    return log;
  }
  // Opening for writing starts the log empty, so making a name again replaces what it held. The
  // handle stays open and belongs to the caller, though many tests ignore it and reach the log by
  // its name.
  int32_t make(const char* name, const Ids& ids, int32_t type = GX_LOGFILE_TEMPORARY) {
    const int32_t log = open(name, GX_LOGFILE_WRITE, type);
    EXPECT_EQ(GX_log_add_id_list64(handle_, log, static_cast<int64_t>(ids.size()), ids.data()), 0);
    return log;
  }
  // Reads through a handle of its own, so it also works while the log is still open elsewhere. The
  // type passed by default does not matter for a log that exists: persistent ones are read this
  // way too.
  Ids read(const char* name) {
    const int32_t log = open(name, GX_LOGFILE_READ);
    Ids all;
    int32_t status = 0;
    while (!status) {
      // Room for just two ids makes even short logs come in several portions: {5, 3, 1} needs at
      // least two calls. The count starts at 0 so that a call which fails without setting it adds
      // nothing.
      int64_t buffer[2], count = 0;
      status = GX_log_get_id_list64(handle_, log, 2, &count, buffer);
      // Appending comes before the status is looked at, so ids that arrive together with the end
      // of the list are kept.
      all.insert(all.end(), buffer, buffer + count);
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_log_close(handle_, log), 0);
    // Closing a second time must be refused, which shows that the first close really gave up the
    // handle.
    EXPECT_EQ(GX_log_close(handle_, log), GXE_LOGFILE_NOT_OPEN);
    return all;
  }
  // Collects the first column of an executed query until a fetch or a read gives anything but 0.
  // An error ends the list just as the last row does, so it shows up only as missing numbers. The
  // stream is closed here, and callers need not do it again.
  Ids numbers() {
    Ids all;
    int32_t n = 0;
    while (GX_stream_fetch(stream_) == 0 && GX_stream_get_integer(stream_, 1, &n) == 0)
      all.push_back(n);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return all;
  }
};

// A right that nobody gets is never told as given.
TEST_F(Logs, AreReadByWhoMayReadTheirTable) {
  // SQLite has no users to whom a right could be given, so a grant is answered with 0 there and
  // with GXE_DBMS_UNSUPPORTED elsewhere. Revoking is refused in both cases.
  const int32_t given = kob::test::TestStore::is_sqlite() ? 0 : GXE_DBMS_UNSUPPORTED;
  EXPECT_EQ(GX_log_grant_access(handle_, "owner", "nobody"), given);
  EXPECT_EQ(GX_log_revoke_access(handle_, "owner", "nobody"), GXE_DBMS_UNSUPPORTED);
}

// Temporary logs count in a table beside that in which the store counts its rows.
TEST_F(Logs, TemporaryOnesLetRowsBeInserted) {
  ASSERT_EQ(register_table(handle_, "city", "id"), 0);
  // The log must exist before the row is inserted, or its own counting could not disturb the
  // number asked for below.
  make("a", {1});
  const char* columns[] = {"n"};
  const int32_t n = 60;
  ASSERT_EQ(GX_stream_insert_table(stream_, "city", 1, columns), 0);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  int64_t id = 0;
  EXPECT_EQ(GX_stream_last_inserted_row_id64(stream_, &id), 0);
  // Five rows are there already, so the new one is row 6. A number taken from the log's table
  // would differ.
  EXPECT_EQ(id, 6);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
}

// The inputs are of different kinds, one temporary and one persistent, and overlap only in 3, so
// each of the four operations gives a different set.
TEST_F(Logs, AreCombined) {
  make("a", {5, 3, 1, 3});
  make("b", {3, 4}, GX_LOGFILE_PERSISTENT);
  // The second 3 is dropped and the others keep the order in which they were added, not that of
  // their values.
  EXPECT_EQ(read("a"), (Ids{5, 3, 1}));
  // Results are written in ascending order because they are compared after sorting. With a = {5,
  // 3, 1} and b = {3, 4}, the difference takes 3 from a and leaves {1, 5}, while the symmetrical
  // one also keeps the 4 of b.
  const struct {
    int32_t operation;
    Ids result;
  } cases[] = {{GX_LOGFILE_UNION, {1, 3, 4, 5}},
               {GX_LOGFILE_INTERSECTION, {3}},
               {GX_LOGFILE_DIFFERENCE, {1, 5}},
               {GX_LOGFILE_SYMMETRICAL_DIFFERENCE, {1, 4, 5}}};
  for (const auto& c : cases) {
    // On success the answer is the number of ids in the result, not 0. The first round creates
    // "ab" and the later ones write over it, so leftovers of a round would spoil the next count.
    EXPECT_EQ(GX_log_combine(handle_, "a", "b", "ab", c.operation),
              static_cast<int32_t>(c.result.size()));
    EXPECT_EQ(GX_log_sort(handle_, "ab"), static_cast<int32_t>(c.result.size()));
    EXPECT_EQ(read("ab"), c.result);
  }
  // The result may take the name of one of its inputs: {5, 3, 1} and {3, 4} make four ids, which
  // replace the old content of "a".
  EXPECT_EQ(GX_log_combine(handle_, "a", "b", "a", GX_LOGFILE_UNION), 4);
  EXPECT_EQ(GX_log_combine(handle_, "a", "none", "ab", GX_LOGFILE_UNION), GXE_LOGFILE_NOT_FOUND);
  EXPECT_EQ(GX_log_sort(handle_, "none"), GXE_LOGFILE_NOT_FOUND);
}

// One record is loaded once and then changed again and again, so each alteration has to find the
// log by what the record still knows of it, although the name in it is already the new one.
TEST_F(Logs, AreFoundByTheirRecordAfterEachChange) {
  make("a", {2, 1});
  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), GXE_SUCCESS);
  ASSERT_EQ(GX_log_get_by_name(handle_, "a", info), GXE_SUCCESS);
  const char* name = "a";
  // The steps change one thing at a time: the name twice, then the kind to persistent and back to
  // temporary. The ids must survive the move in both directions.
  for (const auto& [next, is_persistent] : {std::pair{"b", 0}, {"c", 0}, {"c", 1}, {"c", 0}}) {
    SCOPED_TRACE(next);
    ASSERT_EQ(GX_loginfo_set_name(info, next), GXE_SUCCESS);
    ASSERT_EQ(GX_loginfo_set_persistence(info, is_persistent), GXE_SUCCESS);
    EXPECT_EQ(GX_log_alter(handle_, info), GXE_SUCCESS);
    // Counting through the record, and not by name, shows that it still leads to the log after the
    // change.
    EXPECT_EQ(GX_log_count_ids64(handle_, info), 2);
    // The name is kept for after the loop, where the log is called "c" and is temporary again.
    EXPECT_EQ(read(name = next), (Ids{2, 1}));
  }
  EXPECT_EQ(GX_log_set_type(handle_, name, GX_LOGFILE_PERSISTENT), GXE_SUCCESS);
  EXPECT_EQ(read(name), (Ids{2, 1}));
  GX_loginfo_free(info);
}

// A portion costs what it holds, however many ids come behind it.
TEST_F(Logs, AreReadInPortions) {
  constexpr int64_t kCount = 40'000, kPortion = 200;
  Ids ids(kCount), found;
  // Filling from the back gives 40000 down to 1. A read that went by value instead of by order of
  // adding would return the reverse.
  std::iota(ids.rbegin(), ids.rend(), 1);
  const int32_t log = make("long", ids, GX_LOGFILE_PERSISTENT);
  // Reads through the handle that was opened for writing, which starts at the first id. There are
  // 200 full portions of 200 ids.
  for (int32_t status = 0; !status;) {
    int64_t portion[kPortion], count = 0;
    status = GX_log_get_id_list64(handle_, log, kPortion, &count, portion);
    found.insert(found.end(), portion, portion + count);
  }
  EXPECT_EQ(found, ids);
  if (kob::test::TestStore::is_sqlite()) return;  // which counts nothing
  // PostgreSQL reports a session's counters with some delay. This asks for them to be handed over
  // at once, so that the next query sees the reads made above.
  ASSERT_EQ(run("SELECT pg_stat_force_next_flush()"), 0);
  // The limit is 160000 rows. If each portion went through everything still to come, the 200
  // portions would touch 200 + 400 + ... + 40000, about four million.
  EXPECT_LT(std::stoll(store_.psql("SELECT seq_tup_read + idx_tup_fetch FROM pg_stat_user_tables "
                                   "WHERE relname = 'kob_logfile_data'")),
            4 * kCount);
}

// Two programs that write logs wait for each other, as all writers do.
TEST_F(Logs, AreWrittenByTwoAtOnce) {
  // Each thread makes its own connection and shares none with the other. The lambda returns
  // nothing, as ASSERT requires, and a failure ends only that thread's work.
  const auto write = [this](const char* name) {
    GX_CONNECTION* other = new_connection();
    char table[420] = "city";
    for (int64_t i = 0; i < 60; ++i) {
      int32_t log = 0;
      // Every round opens the same name for writing and so empties it again. After 60 rounds only
      // the last number, 59, is left.
      ASSERT_EQ(GX_log_open(other, name, table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
      ASSERT_EQ(GX_log_add_id_list64(other, log, 1, &i), 0);
      ASSERT_EQ(GX_log_close(other, log), 0);
    }
    GX_connection_free(other);
  };
  std::thread first(write, "first"), second(write, "second");
  first.join();
  second.join();
  EXPECT_EQ(read("first"), Ids{59});
}

// Whoever waits for another writer finds what that one has made.
TEST_F(Logs, TakeNoNameThatOthersHaveTakenMeanwhile) {
  make("first", {1}, GX_LOGFILE_PERSISTENT);
  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_log_get_by_name(handle_, "first", info), 0);
  // Only the record is changed here. The store hears of the new name when the second call below
  // alters the log.
  ASSERT_EQ(GX_loginfo_set_name(info, "renamed"), 0);
  // The calls under test need another connection, because handle_ holds the open transaction they
  // are to wait for.
  GX_CONNECTION* other = new_connection();
  const std::pair<const char*, std::function<int32_t()>> kCalls[] = {
      {"copy", [&] { return GX_log_copy(other, "first", "copy"); }},
      {"renamed", [&] { return GX_log_alter(other, info); }},
  };
  for (const auto& [name, call] : kCalls) {
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    // The name is taken inside the transaction, so others cannot see it until the commit.
    make(name, {2, 3}, GX_LOGFILE_PERSISTENT);
    int32_t status = 0;
    // A structured binding cannot be captured by a default capture everywhere, so call gets a
    // reference of its own by name.
    std::thread waits([&, &call = call] { status = call(); });
    // Gives the other thread time to run into the lock. Should it start later than the commit, it
    // would meet the finished log and get the same answer, only without having waited.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    waits.join();
    // The status is read after the join, when the thread has written it. The content is checked
    // too, since a refused call must not have touched the log of the same name.
    EXPECT_EQ(status, GXE_LOGFILE_EXISTS) << name;
    EXPECT_EQ(read(name), (Ids{2, 3})) << name;
  }
  GX_loginfo_free(info);
  GX_connection_free(other);
}

// Covers two sessions: the first makes logs of both kinds and mixes them, the second looks at what
// is left.
TEST_F(Logs, LiveAsLongAsTheirKindSays) {
  make("short", {1});
  make("long", {2}, GX_LOGFILE_PERSISTENT);
  make("kept", {3});
  EXPECT_EQ(GX_log_set_type(handle_, "kept", GX_LOGFILE_PERSISTENT), 0);
  // A result written over an existing log keeps the kind of that log. "kept" becomes {1, 3} and
  // stays persistent though "short" is temporary; the next line writes three ids to "short", which
  // stays temporary though both its sources last.
  EXPECT_EQ(GX_log_combine(handle_, "short", "kept", "kept", GX_LOGFILE_UNION), 2);
  EXPECT_EQ(GX_log_combine(handle_, "long", "kept", "short", GX_LOGFILE_UNION), 3);
  EXPECT_EQ(GX_log_copy(handle_, "long", "copy"), 0);
  EXPECT_EQ(GX_log_copy(handle_, "long", "copy"), GXE_LOGFILE_EXISTS);
  EXPECT_EQ(GX_log_delete(handle_, "copy"), 0);
  // Ends the session and begins another by hand. The base's SetUp is called, not the fixture's
  // own, because city is still there and creating it again would fail.
  TearDown();
  Store::SetUp();
  char table[420] = "";
  int32_t log = 0;
  EXPECT_EQ(GX_log_open(handle_, "short", table, GX_LOGFILE_READ, 1, &log), GXE_LOGFILE_NOT_FOUND);
  EXPECT_EQ(read("long"), Ids{2});
  EXPECT_EQ(read("kept"), (Ids{1, 3}));
  GX_LOGINFO** list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_log_get_by_table(handle_, nullptr, "city", &list, &count), 0);
  // These are "long" and "kept": "copy" was deleted, and "short" went with its session.
  EXPECT_EQ(count, 2);
  GX_loginfo_free_list(list, count);
  ASSERT_EQ(run("DROP TABLE city"), 0);
  // Dropping the table takes its logs with it, the persistent ones too.
  ASSERT_EQ(GX_log_get_by_owner(handle_, nullptr, &list, &count), 0);
  EXPECT_EQ(count, 0);
}

// The log lists rows 2, 4 and 5, that is n = 20, 40 and 50. Each statement adds a condition of its
// own or none, and only rows that meet both may be touched.
TEST_F(Logs, ChooseTheRowsOfQueriesDeletesAndUpdates) {
  const int32_t log = make("some", {2, 4, 5});
  // The condition carries its ORDER BY along, so the log's own condition cannot simply be put
  // behind the whole text.
  WChar n[] = u"n", table[] = u"city", where[] = u"n > 20 ORDER BY n";
  const WChar* columns[] = {n};
  WChar* tables[] = {table};
  GX_SQL_CONSTRUCT construct{};
  construct.num_tables = 1;
  construct.tables = tables;
  construct.where = where;
  ASSERT_EQ(GX_stream_query_logfileW(stream_, u"some", 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(numbers(), (Ids{40, 50}));

  // Row 1 has n = 10 but is not in the log, so it must stay. If the OR were joined to the log's
  // condition without brackets, it would be deleted as well; only row 5 may go.
  ASSERT_EQ(GX_stream_delete_table_by_logfile(stream_, log, u"city", u"n = 50 OR n = 10"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  // Without a condition all logged rows are meant. The log still lists row 5, which is gone by
  // now, and that does no harm: rows 2 and 4 become 0.
  ASSERT_EQ(GX_stream_update_table_by_logfile(stream_, log, u"city", 1, columns, nullptr), 0);
  const int32_t zero = 0;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &zero), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM city ORDER BY id"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(numbers(), (Ids{10, 0, 30, 0}));
}

// Other rows have the same ids there.
TEST_F(Logs, ChooseNoRowsOfOtherTables) {
  ASSERT_EQ(run("CREATE TABLE town (id INTEGER PRIMARY KEY, n integer)"), 0);
  ASSERT_EQ(run("CREATE VIEW cities AS SELECT id, n FROM city"), 0);
  ASSERT_EQ(register_table(handle_, "city", "id"), 0);
  make("some", {2, 4});
  // The log belongs to city. A table of the same shape is refused, while a view that shows the
  // rows of city is accepted.
  for (const auto& [table, status] :
       {std::pair{"town", int32_t{GXE_INVALID_PARAMETER}}, {"cities", 0}}) {
    const char *n = "n", *tables[] = {table};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    // Nothing is executed: the refusal has to come when the query is built.
    EXPECT_EQ(GX_stream_query_logfile(stream_, "some", 1, &n, &construct), status) << table;
    GX_stream_close(stream_, 1);
  }
}

// Somebody else gives the name of the log's table to another one.
TEST_F(Logs, StayWithTheirTable) {
  GX_CONNECTION* other = new_connection();
  const auto numbers_of = [&](const std::string& table) {
    const std::string sql = "SELECT n FROM " + table + " ORDER BY n";
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    return numbers();
  };
  // Passes on the first failure, from building the statement or from running it, and closes the
  // stream either way so that the next statement can use it.
  const auto delete_logged = [&](int32_t log, const WChar* table) {
    int32_t status = GX_stream_delete_table_by_logfile(stream_, log, table, nullptr);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return status;
  };
  for (const int32_t type : {GX_LOGFILE_TEMPORARY, GX_LOGFILE_PERSISTENT})
    for (const bool is_dropped : {false, true}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", dropped " << is_dropped);
      ASSERT_EQ(run("DROP TABLE city"), 0);
      // Both tables get the same ids and values. A log that followed the name would thus find rows
      // to delete in the wrong table and be noticed.
      for (const std::string table : {"city", "town"}) {
        ASSERT_EQ(run(("CREATE TABLE " + table + " (id INTEGER PRIMARY KEY, n integer)").c_str()),
                  0);
        ASSERT_EQ(run(("INSERT INTO " + table + " (n) VALUES (1), (2), (3)").c_str()), 0);
        ASSERT_EQ(register_table(handle_, table.c_str(), "id"), 0);
      }
      const int32_t log = make("some", {2, 3}, type);
      // The change comes through another connection, so nothing this one has done itself can tell
      // it that the name now means another table.
      ASSERT_EQ(run(other, is_dropped ? "DROP TABLE city" : "ALTER TABLE city RENAME TO old"), 0);
      ASSERT_EQ(run(other, "ALTER TABLE town RENAME TO city"), 0);
      // With its table dropped the log is gone and the handle with it. After a mere renaming the
      // log lives on, but city is no longer its table.
      EXPECT_EQ(delete_logged(log, u"city"),
                is_dropped ? GXE_LOGFILE_NOT_OPEN : GXE_INVALID_PARAMETER);
      EXPECT_EQ(numbers_of("city"), (Ids{1, 2, 3}));
      if (!is_dropped) {
        // Under its new name the table still answers to the log: rows 2 and 3 go and 1 remains.
        EXPECT_EQ(delete_logged(log, u"old"), 0);
        EXPECT_EQ(numbers_of("old"), Ids{1});
        ASSERT_EQ(run("DROP TABLE old"), 0);
      }
      make("some", {1}, type);  // the name is free
      EXPECT_EQ(GX_log_delete(handle_, "some"), 0);
    }
  GX_connection_free(other);
}

// Somebody else gives the name of the log's column to another one.
TEST_F(Logs, StayWithTheirColumn) {
  GX_CONNECTION* other = new_connection();
  for (const int32_t type : {GX_LOGFILE_TEMPORARY, GX_LOGFILE_PERSISTENT}) {
    SCOPED_TRACE(type);
    ASSERT_EQ(run("CREATE TABLE pole (id INTEGER PRIMARY KEY, a integer, no integer, b integer)"),
              0);
    // Columns no and b hold the same numbers in opposite order. The logged value 1 is row 1 by no
    // but row 3 by b, so mistaking one for the other would delete a wrong row.
    ASSERT_EQ(run("INSERT INTO pole (no, b) VALUES (1, 3), (2, 2), (3, 1)"), 0);
    GX_LOGINFO* info = nullptr;
    ASSERT_EQ(GX_loginfo_create(&info), 0);
    ASSERT_EQ(GX_loginfo_set_name(info, "numbers"), 0);
    ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_USER_COLUMN, "pole", "no"), 0);
    ASSERT_EQ(GX_loginfo_set_persistence(info, type == GX_LOGFILE_PERSISTENT), 0);
    ASSERT_EQ(GX_log_create(handle_, info), 0);
    int32_t log = 0;
    // Opened through the record, which unlike opening by name needs no table given.
    ASSERT_EQ(GX_log_open_log(handle_, info, GX_LOGFILE_WRITE, &log), 0);
    GX_loginfo_free(info);
    const int64_t value = 1;
    ASSERT_EQ(GX_log_add_id_list64(handle_, log, 1, &value), 0);
    const auto delete_logged = [&] {
      int32_t status = GX_stream_delete_table_by_logfile(stream_, log, u"pole", nullptr);
      if (!status) status = GX_stream_execute(stream_);
      EXPECT_EQ(GX_stream_close(stream_, 1), 0);
      return status;
    };
    const auto rename = [&](const std::vector<std::string>& names) {
      for (const std::string& name : names)
        ASSERT_EQ(run(other, "ALTER TABLE pole RENAME COLUMN " + name), 0);
    };
    // Two names can be exchanged only by way of a third. Running the same three steps again
    // restores the first state, so the list serves for both directions.
    const std::vector<std::string> kExchange = {"no TO x", "b TO no", "x TO b"};
    // The other two cases give the name away for good, once to the column before it and once to
    // the one behind it, and then take it back.
    for (const auto& [away, back] : {std::pair{kExchange, kExchange},
                                     {{"no TO old", "a TO no"}, {"no TO a", "old TO no"}},
                                     {{"no TO old", "b TO no"}, {"no TO b", "old TO no"}}}) {
      rename(away);
      EXPECT_EQ(delete_logged(), GXE_INVALID_PARAMETER) << away.back();
      // All three rows must still be there: a refused statement may not have deleted any.
      EXPECT_EQ(number("SELECT count(*) FROM pole"), 3) << away.back();
      rename(back);
    }
    // Dropping a column that stands before no changes the table but not which column is meant, so
    // the log must go on working.
    ASSERT_EQ(run(other, "ALTER TABLE pole DROP COLUMN a"), 0);
    // In SQLite nobody can tell this from other names for the same columns.
    if (!kob::test::TestStore::is_sqlite())
      ASSERT_EQ(run(other, "ALTER TABLE pole ADD COLUMN c integer"), 0);
    EXPECT_EQ(delete_logged(), 0);
    // The row with no = 1 was deleted, which leaves 2 as the smallest.
    EXPECT_EQ(number("SELECT min(no) FROM pole"), 2);
    EXPECT_EQ(GX_log_delete(handle_, "numbers"), 0);
    ASSERT_EQ(run("DROP TABLE pole"), 0);
  }
  GX_connection_free(other);
}

// ... of which nobody knows where it will stand.
TEST_F(Logs, StayWithTheColumnOfAView) {
  KOB_ONLY_SQLITE("in PostgreSQL they go with the view");
  ASSERT_EQ(run("CREATE VIEW big AS SELECT id, n FROM city WHERE n > 10"), 0);
  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_loginfo_set_name(info, "numbers"), 0);
  ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_USER_COLUMN, "big", "n"), 0);
  ASSERT_EQ(GX_log_create(handle_, info), 0);
  int32_t log = 0;
  ASSERT_EQ(GX_log_open_log(handle_, info, GX_LOGFILE_WRITE, &log), 0);
  GX_loginfo_free(info);
  const int64_t value = 40;
  ASSERT_EQ(GX_log_add_id_list64(handle_, log, 1, &value), 0);
  // The view is made anew with n in second, first and third place. The log has to find its column
  // by name each time, and the value 40 must select the same row.
  for (const char* columns : {"id, n", "n, id", "id, n + 1 AS more, n"}) {
    ASSERT_EQ(run("DROP VIEW big"), 0);
    const std::string view = "CREATE VIEW big AS SELECT " + std::string(columns) + " FROM city";
    ASSERT_EQ(run(view.c_str()), 0);
    const char* wanted = "n";
    char table[] = "big";
    char* tables[] = {table};
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    EXPECT_EQ(GX_stream_query_logfile(stream_, "numbers", 1, &wanted, &construct), 0) << columns;
    EXPECT_EQ(GX_stream_execute(stream_), 0) << columns;
    EXPECT_EQ(numbers(), Ids{40}) << columns;
  }
}

// A stream can write the rows of its result to a log. The test does so for a plain query and for
// one with bound values, and last for free SQL, which is refused.
TEST_F(Logs, TakeTheRowsOfAResult) {
  const int32_t log = open("result", GX_LOGFILE_WRITE);
  WChar n[] = u"n", table[] = u"city", where[] = u"n > 20";
  const WChar* columns[] = {n};
  WChar* tables[] = {table};
  GX_SQL_CONSTRUCT construct{};
  construct.num_tables = 1;
  construct.tables = tables;
  construct.where = where;
  ASSERT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), 0);
  // With 0 as the last argument the caller still gets the rows, as the numbers below show, while
  // the log takes their ids.
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 0), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(numbers(), (Ids{30, 40, 50}));
  EXPECT_EQ(read("result"), (Ids{3, 4, 5}));
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);

  // Values are bound for each run, those of the columns first.
  WChar with_markers[] = u"n = ?", expression[] = u"n + ?";
  columns[0] = expression;
  construct.where = with_markers;
  int32_t more = 1, wanted = 20;
  uint16_t present = GX_VALUE_PRESENT;
  // Opened once before the loop, so that both runs add to the same log.
  const int32_t bound = open("bound", GX_LOGFILE_WRITE);
  for (; wanted <= 40; wanted += 20) {
    // The first marker belongs to the column n + ? and the second to n = ?. Were they exchanged,
    // the condition would be n = 1 and no row would be found.
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &more, &present), 0);
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 2, GX_INT32_TYPE, 4, &wanted, &present), 0);
    ASSERT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), 0);
    // Closing the stream with 1 also takes the log from it, so it must be set again for each run.
    ASSERT_EQ(GX_stream_set_logfile(stream_, bound, 0), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
  // The runs look for n = 20 and n = 40, which are rows 2 and 4.
  EXPECT_EQ(read("bound"), (Ids{2, 4}));

  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 0), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM city"), 0);
  // Setting the log and preparing the text both succeed; only execution refuses, and the error
  // text must name the log file as the cause.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DBMS_UNSUPPORTED);
  GX_ERROR error{};
  ASSERT_EQ(GX_stream_get_ext_errorW(stream_, &error), 0);
  EXPECT_NE(std::u16string_view(error.err_msg1).find(u"log file"), std::u16string_view::npos);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
}

// One for a column lists its values, whatever the rows' ids are, and takes them from its own table.
TEST_F(Logs, ListWhatTheyAreFor) {
  ASSERT_EQ(run("CREATE TABLE land (id INTEGER PRIMARY KEY, least int32)"), 0);
  ASSERT_EQ(run("INSERT INTO land VALUES (70, 30)"), 0);
  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_loginfo_set_name(info, "numbers"), 0);
  ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_USER_COLUMN, "city", "n"), 0);
  ASSERT_EQ(GX_log_create(handle_, info), 0);
  int32_t log = 0;
  ASSERT_EQ(GX_log_open_log(handle_, info, GX_LOGFILE_WRITE, &log), 0);
  GX_loginfo_free(info);

  // Neither the selected value nor the row id is what the log should list. Row 5 gives -50 as back
  // and comes first, and the log must receive 50, read from city although land is named before it.
  const char *columns[] = {"-n AS back"}, *tables[] = {"land", "city"};
  char where[] = "n > least ORDER BY back";
  GX_SQL_CONSTRUCT_A construct{2, const_cast<char**>(tables), where};
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  // With 1 the rows go to the log alone, and the test fetches none of them.
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 1), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  // Closing with 0 leaves the log on the stream, so the next statement writes to it as well.
  ASSERT_EQ(GX_stream_close(stream_, 0), 0);
  EXPECT_EQ(read("numbers"), (Ids{50, 40}));

  const char* n = "n";
  ASSERT_EQ(GX_stream_fetch_row(stream_, "city", 2, 1, &n), 0);  // of which only the log hears
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_OUT_OF_SEQUENCE);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 0), 0);
  // An inserted row counts as a result too: the log gets its value 60, not its id.
  ASSERT_EQ(GX_stream_insert_table(stream_, "city", 1, &n), 0);
  const int32_t number = 60;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &number), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 0), 0);
  EXPECT_EQ(read("numbers"), (Ids{50, 40, 20, 60}));
  construct = {1, const_cast<char**>(tables), nullptr};
  columns[0] = "id";
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  // The log is still on the stream since the last close was made with 0. The query names only
  // land, which has no column of city to offer.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_INVALID_PARAMETER);  // no row of a city
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);

  // The values 50, 40, 20 and 60 choose the rows here, which leaves 10 and 30.
  ASSERT_EQ(GX_stream_delete_table_by_logfile(stream_, log, u"city", nullptr), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM city ORDER BY id"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(numbers(), (Ids{10, 30}));
}

// Though its record names the column of shapes.
TEST_F(Logs, ForALayerListItsRows) {
  ASSERT_EQ(make_layer(u"city"), 0);
  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_loginfo_set_name(info, "places"), 0);
  ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_LAYER, "city", "shape"), 0);
  ASSERT_EQ(GX_log_create(handle_, info), 0);
  GX_loginfo_free(info);
  // Opened for appending, so that both the id added by hand and the one from the query are kept,
  // in that order.
  const int32_t log = open("places", GX_LOGFILE_APPEND);
  EXPECT_EQ(GX_log_add_id(handle_, log, 4), 0);

  const char *columns[] = {"n"}, *tables[] = {"city"};
  char where[] = "n = 20";
  GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), where};
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 1), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(read("places"), (Ids{4, 2}));
  construct.where = nullptr;
  ASSERT_EQ(GX_stream_query_logfile(stream_, "places", 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  Ids found = numbers();
  // The query has no ORDER BY, so the order of its rows is open and must not decide the test.
  std::sort(found.begin(), found.end());
  EXPECT_EQ(found, (Ids{20, 40}));
}

// Views have no ids of their own, but can show some that are registered.
TEST_F(Logs, TakeRowsOfViewsByTheirRegisteredIds) {
  ASSERT_EQ(run("CREATE VIEW tall AS SELECT n, id FROM city WHERE n > 30"), 0);
  char table[420] = "tall";
  const char *columns[] = {"n"}, *tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  // Both stores refuse a view whose ids are not registered, but each with a code of its own.
  const int32_t refused =
      kob::test::TestStore::is_sqlite() ? GXE_NO_ROW_ID_OR_SHAPE : GXE_INVALID_ROW_ID_COLUMN;
  for (const bool is_registered : {false, true}) {
    if (is_registered) ASSERT_EQ(register_table(handle_, "tall", "id", GX_ROWID_USER), 0);
    int32_t log = 0;
    ASSERT_EQ(GX_log_open(handle_, "rows", table, GX_LOGFILE_WRITE, 2, &log), 0);
    ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
    ASSERT_EQ(GX_stream_set_logfile(stream_, log, 1), 0);
    // Opening the log, building the query and setting the log work without the registration; the
    // lack of ids shows only at execution. The view has two rows, n = 40 and 50, and a refused run
    // logs none.
    EXPECT_EQ(GX_stream_execute(stream_), is_registered ? 0 : refused);
    EXPECT_EQ(GX_log_count64(handle_, log), is_registered ? 2 : 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
}

// Wrong input has to be refused early, and a refused call must leave the existing logs as they
// were.
TEST_F(Logs, RefuseWhatNoQueryCouldUse) {
  ASSERT_EQ(run("CREATE TABLE land (id INTEGER PRIMARY KEY, n integer)"), 0);
  int32_t log = 0;
  // Writes the handle to the shared log variable, so the checks further down use the one opened
  // last.
  const auto open_as = [&](const char* name, const char* for_table, int32_t mode, int32_t type) {
    char table[420];
    strcpy(table, for_table);
    return GX_log_open(handle_, name, table, mode, type, &log);
  };
  EXPECT_EQ(open_as("a", "none", GX_LOGFILE_WRITE, 2), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(open_as("", "city", GX_LOGFILE_WRITE, 2), GXE_INVALID_PARAMETER);
  EXPECT_EQ(open_as("a", "city", GX_LOGFILE_WRITE, 9), GXE_INVALID_PARAMETER);
  EXPECT_EQ(open_as("a", "city", GX_LOGFILE_READ, 2), GXE_LOGFILE_NOT_FOUND);
  make("a", {1});
  make("b", {2});
  EXPECT_EQ(open_as("a", "city", 9, 2), GXE_INVALID_PARAMETER);
  // The log exists but for city, and a log cannot take ids of two tables. For the same reason the
  // combination with "other" is refused below.
  EXPECT_EQ(open_as("a", "land", GX_LOGFILE_APPEND, 2), GXE_INVALID_PARAMETER);
  ASSERT_EQ(open_as("other", "land", GX_LOGFILE_WRITE, 2), 0);
  EXPECT_EQ(GX_log_combine(handle_, "a", "other", "ab", GX_LOGFILE_UNION), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_log_combine(handle_, "a", "b", "", GX_LOGFILE_UNION), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_log_copy(handle_, "a", ""), GXE_INVALID_PARAMETER);

  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_loginfo_set_name(info, "c"), 0);
  ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_USER_COLUMN, "city", "none"), 0);
  // The record accepts any column name; whether the column exists is looked up when the log is
  // created.
  EXPECT_EQ(GX_log_create(handle_, info), GXE_COLUMN_NOT_FOUND);
  ASSERT_EQ(GX_log_get_by_name(handle_, "a", info), 0);
  // Both ways of opening for reading must give a handle that refuses writing. By name, an empty
  // table name is accepted for a log that exists.
  for (const bool by_name : {true, false}) {
    const int64_t id = 3;
    ASSERT_EQ(by_name ? open_as("a", "", GX_LOGFILE_READ, 2)
                      : GX_log_open_log(handle_, info, GX_LOGFILE_READ, &log),
              0);
    EXPECT_EQ(GX_log_add_id64(handle_, log, id), GXE_LOGFILE_NO_ACCESS);
    EXPECT_EQ(GX_log_delete_id_list64(handle_, log, 1, &id), GXE_LOGFILE_NO_ACCESS);
    // A stream would write to the log as well, so it is refused already when the log is set and
    // not only at execution.
    EXPECT_EQ(GX_stream_set_logfile(stream_, log, 0), GXE_LOGFILE_NO_ACCESS);
  }
  GX_loginfo_free(info);
  EXPECT_EQ(read("a"), Ids{1});
}

// A log can list the values of a UUID column. Different spellings of a UUID must count as the same
// value, and plain ids do not fit in.
TEST_F(Logs, HoldUuids) {
  GX_COLUMN_DEF_A column{};
  strcpy(column.column_name, "uuid");
  column.kob_type = GX_UUID_TYPE;
  column.nulls_allowed = 1;
  ASSERT_EQ(GX_table_add_column(handle_, "city", &column), 0);
  ASSERT_EQ(run("UPDATE city SET uuid = '{0000000B-0000-4000-8000-00000000ABCD}' WHERE n = 20"), 0);
  GX_LOGINFO* info = nullptr;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_loginfo_set_name(info, "uuids"), 0);
  EXPECT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_UUID_COLUMN, "city", ""),
            GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_UUID_COLUMN, "city", "uuid"), 0);
  ASSERT_EQ(GX_log_create(handle_, info), 0);
  EXPECT_EQ(GX_log_create(handle_, info), GXE_LOGFILE_EXISTS);
  int32_t log = 0, count = 0;
  ASSERT_EQ(GX_log_open_log(handle_, info, GX_LOGFILE_WRITE, &log), 0);
  // Without braces, in capitals, and in small letters with braces: all three spellings are
  // accepted. The second is taken out again, which leaves those beginning with 0000000B and
  // 0000000C.
  const WChar* uuids[] = {u"0000000b-0000-4000-8000-00000000abcd",
                          u"{0000000A-0000-4000-8000-00000000ABCD}",
                          u"{0000000c-0000-4000-8000-00000000abcd}"};
  ASSERT_EQ(GX_log_add_uuid_list(handle_, log, 3, uuids), 0);
  ASSERT_EQ(GX_log_delete_uuid_list(handle_, log, 1, uuids + 1), 0);
  const WChar* nonsense[] = {u"nonsense", uuids[0]};
  EXPECT_EQ(GX_log_add_uuid_list(handle_, log, 1, nonsense), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_log_add_id(handle_, log, 1), GXE_INVALID_PARAMETER);
  WChar** found = nullptr;
  ASSERT_EQ(GX_log_get_uuid_list(handle_, log, &count, &found), 0);
  ASSERT_EQ(count, 2);
  // Whatever the spelling on the way in, UUIDs come back in capitals and with braces.
  EXPECT_EQ(std::u16string(found[0]), u"{0000000B-0000-4000-8000-00000000ABCD}");
  EXPECT_EQ(std::u16string(found[1]), u"{0000000C-0000-4000-8000-00000000ABCD}");
  free(found);
  EXPECT_EQ(GX_log_count_ids(handle_, info), 2);
  GX_loginfo_free(info);

  const char *n = "n", *tables[] = {"city"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  ASSERT_EQ(GX_stream_query_logfile(stream_, "uuids", 1, &n, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  // Only the row with n = 20 has a UUID, and the log lists it. The other entry matches no row and
  // is passed over.
  EXPECT_EQ(numbers(), Ids{20});
  int64_t rows[2] = {-1, -1};
  // Here, unlike in a log, text that is no UUID is no error: its place gets 0 and the search goes
  // on, so the second entry still finds row 2. Starting from -1 shows that both places were
  // written.
  EXPECT_EQ(GX_stream_query_rowid_by_uuid_array64W(stream_, u"city", u"uuid", nonsense, 2, rows),
            0);
  EXPECT_EQ((Ids{rows[0], rows[1]}), (Ids{0, 2}));
}

// What a log lists says nothing about tables: so nobody looks for its own one at each id.
TEST_F(Logs, TakeSingleIdsAsSoonBesideManyTables) {
  KOB_ONLY_SQLITE("which goes through all of them");
  const auto time_of_ids = [&](const char* name) {
    const int32_t log = open(name, GX_LOGFILE_WRITE);
    const std::clock_t start = std::clock();
    // One call for each id, so that work done per call adds up. Most of these ids have no row in
    // city, and the log takes them all the same.
    for (int64_t id = 1; id <= 300; ++id) EXPECT_EQ(GX_log_add_id64(handle_, log, id), 0);
    return std::clock() - start;
  };
  ASSERT_EQ(register_table(handle_, "city", "id"), 0);
  const std::clock_t usual = time_of_ids("few");
  std::string tables = "BEGIN;";
  // All the tables are made in one transaction, as committing each of the 5000 by itself would
  // take far longer.
  for (int i = 0; i < 5000; ++i) tables += "CREATE TABLE street_" + std::to_string(i) + " (id);";
  // The instance begins with a prefix that is cut off here. The size of the literal includes its
  // closing zero, hence the minus one.
  kob::test::run_elsewhere(store_.instance().substr(sizeof "kob:sqlite:" - 1), tables + "COMMIT");
  ASSERT_EQ(GX_table_delete(handle_, "city"), 0);
  ASSERT_EQ(run("CREATE TABLE city (id INTEGER PRIMARY KEY)"), 0);  // behind all others
  ASSERT_EQ(register_table(handle_, "city", "id"), 0);
  // A search through the tables at each id would make the cost grow with their number. The limit
  // is relative to the first run, so it does not depend on how fast the machine is.
  EXPECT_LT(time_of_ids("many"), 2 * usual);
}

// The next log may get the id of one that was undone.
TEST_F(Logs, AreClosedWhenTheirMakingIsUndone) {
  const int64_t ids[] = {1, 2};
  for (const int32_t type : {GX_LOGFILE_TEMPORARY, GX_LOGFILE_PERSISTENT}) {
    // Made outside the transaction, so its handle has to outlive the rollback.
    const int32_t before = make("before", {5}, type);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    const int32_t undone = make("undone", {3}, type);
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    make("after", {4}, type);
    // Were the old handle still open, and had "after" got the same id, 1 and 2 would end up in a
    // log they were never meant for. The next line checks that it holds nothing but 4.
    EXPECT_EQ(GX_log_add_id_list64(handle_, undone, 2, ids), GXE_LOGFILE_NOT_OPEN);
    EXPECT_EQ(read("after"), (Ids{4}));
    EXPECT_EQ(GX_log_add_id_list64(handle_, before, 2, ids), 0);
    // The earlier log keeps its content and takes new ids behind it, through the handle it had
    // before the transaction.
    EXPECT_EQ(read("before"), (Ids{5, 1, 2}));
  }
}

}  // namespace
