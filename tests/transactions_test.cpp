// What a transaction leaves behind when it is undone, and when the server commits by itself.
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/store.h"

namespace {

// Rows are written by begin_rows, then write for each row, then a close of the stream; insert does
// all three. The helpers work on stream_, so a test swaps another stream into it to write beside a
// load or to read as somebody else, and swaps back before anything is freed.
class Transactions : public kob::test::Store {
 protected:
  // Of a new table with versions.
  static int32_t make_versioned(GX_CONNECTION* handle, GX_STREAM* stream, const std::string& name) {
    // The first three steps are only checked here; the status returned is that of the
    // registration.
    EXPECT_EQ(GX_stream_prepare_sql(stream, ("CREATE TABLE " + name + " (n int32)").c_str()), 0);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream, 1), GXE_SUCCESS);
    return register_table(handle, name.c_str(), "id", GX_ROWID_ENGINE, true);
  }
  // A failed ASSERT leaves only this helper, so callers wrap it in ASSERT_NO_FATAL_FAILURE to stop
  // as well.
  void begin_rows(bool buffered) {
    const char* columns[] = {"n"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
  }
  // In buffered mode success means only that the row was taken. A refusal shows later, at a flush
  // or at the start of a transaction.
  void write(int32_t n) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  // So many that one block is sent and another one is not, the first row being refused.
  int32_t write_block(int32_t n) {
    // The count includes the first row. The others are 1001 to 60999, so they clash neither with
    // each other nor with a small n.
    constexpr int32_t kRows = 60'000;
    write(n);
    for (int32_t i = 1; i < kRows; ++i) write(1000 + i);
    return kRows;
  }
  std::string error() {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
    return error.err_msg1;
  }
  // As others see it, while the stream is writing.
  int64_t one_of_others(const std::string& sql) {
    // A connection of its own sees only what is committed.
    GX_CONNECTION* other = new_connection();
    GX_STREAM* reader = nullptr;
    EXPECT_EQ(GX_stream_create(other, &reader), GXE_SUCCESS);
    std::swap(reader, stream_);
    const int64_t found = number(sql);
    std::swap(reader, stream_);
    GX_stream_free(reader);
    GX_connection_free(other);
    return found;
  }
  void insert(int32_t first, int32_t last, bool buffered = false) {
    ASSERT_NO_FATAL_FAILURE(begin_rows(buffered));
    for (int32_t n = first; n <= last; ++n) ASSERT_NO_FATAL_FAILURE(write(n));
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
};

}  // namespace

TEST_F(Transactions, AreCommittedAtAnInterval) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_set_transaction_autocommit(handle_, 3), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // With an interval of 3, rows 3, 6 and 9 each bring a commit, and the rollback finds only row 10
  // to undo.
  insert(1, 10);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT max(n) FROM t"), 9);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // The seven rows are counted together when the stream is closed. That is more than 3, so all are
  // committed, and the rollback takes only 18 and 19, which are too few for a commit.
  insert(11, 17, true);  // a block counts at its end
  insert(18, 19);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT max(n) FROM t"), 17);
  // An interval of 0 turns this off: eleven rows are undone at once and 17 stays the highest.
  ASSERT_EQ(GX_connection_set_transaction_autocommit(handle_, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  insert(20, 30);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT max(n) FROM t"), 17);
}

// A row that is told as stored waits for no load of another stream.
TEST_F(Transactions, OfALoadHaveOnlyItsRows) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  GX_STREAM* load = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &load), GXE_SUCCESS);
  // begin_rows and write now fill the load. After the second swap stream_ is the fixture's own
  // again, while the load stays open with its rows.
  std::swap(load, stream_);
  ASSERT_NO_FATAL_FAILURE(begin_rows(true));
  ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
  for (int32_t n = 1; n <= 50'000; ++n) ASSERT_NO_FATAL_FAILURE(write(n));
  std::swap(load, stream_);
  // On the same connection as the load, but another stream. The other connection must see this row
  // before the load is closed.
  insert(-1, -1);
  GX_CONNECTION* other = new_connection();
  GX_STREAM* reader = nullptr;
  ASSERT_EQ(GX_stream_create(other, &reader), GXE_SUCCESS);
  std::swap(reader, stream_);
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE n = -1"), 1);
  EXPECT_EQ(GX_stream_close(load, 1), GXE_SUCCESS);
  // The 50000 rows of the load and the one beside it.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 50'001);
  std::swap(reader, stream_);
  GX_stream_free(reader);
  GX_stream_free(load);
  GX_connection_free(other);
}

TEST_F(Transactions, KeepTheirRowsWhenASavepointIsNotThere) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  for (const char* wrong : {"ROLLBACK TO nowhere", "RELEASE nowhere"}) {
    ASSERT_EQ(run("INSERT INTO t VALUES (1)"), GXE_SUCCESS);
    EXPECT_EQ(run(wrong), GXE_DBMS_ERROR) << wrong;
  }
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // One row was entered before each wrong statement. A sum of 2 shows that neither failure undid a
  // row or ended the transaction.
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 2);
}

// Also of rows that a stream still holds.
TEST_F(Transactions, UndoOnlyWhatWasWrittenInThem) {
  ASSERT_EQ(run("CREATE TABLE t (n int32 UNIQUE)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(begin_rows(true));
  // Still held by the stream when the transaction starts, so it belongs to the time before and
  // must survive the rollback.
  write(1);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  write(2);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  write(3);
  // The second 3 breaks UNIQUE, but this is noticed only when the rows are sent, at the start of
  // the next transaction, which therefore fails.
  write(3);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Row 1 alone: 2 was undone, and the refused block took the first 3 with it. The close succeeds
  // because the refusal has been told already.
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 1);
}

// Without a transaction there is nothing to undo.
TEST_F(Transactions, ThatAreNotThereTakeNoRowsAlong) {
  ASSERT_EQ(run("CREATE TABLE t (n int32 UNIQUE)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(begin_rows(true));
  write(1);
  // Succeeds though no transaction is open, and must leave the waiting row for the flush.
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_SUCCESS);
  EXPECT_EQ(one_of_others("SELECT sum(n) FROM t"), 1);
  // Nor are rows forgotten that were refused.
  write_block(1);
  // The refusal of the block, whose first row repeats 1, must outlast this rollback and be told by
  // the flush. The stream counts its rows from 1, so the block begins with row 2.
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_ERROR);
  EXPECT_TRUE(error().starts_with("rows 2 to ")) << error();
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// Nobody has lost the rows that were refused in what is undone, and those that were never sent have
// had their numbers.
TEST_F(Transactions, TakeRefusedRowsAlong) {
  ASSERT_EQ(run("CREATE TABLE t (n int32 UNIQUE)"), GXE_SUCCESS);
  for (const bool copies : {false, true}) {
    for (const char* undo : {"", "ROLLBACK"}) {
      SCOPED_TRACE(std::string(undo) + (copies ? " copies" : ""));
      ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      ASSERT_NO_FATAL_FAILURE(begin_rows(true));
      ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, copies), GXE_SUCCESS);
      // write_block starts with 2 again, so this row makes its block fail.
      write(2);
      // 1 + 60000 = 60001 rows have been given to the stream so far.
      const int32_t rows = 1 + write_block(2);
      // The SQL needs a stream of its own, as stream_ is in the middle of writing.
      GX_STREAM* sql = nullptr;
      ASSERT_EQ(GX_stream_create(handle_, &sql), GXE_SUCCESS);
      if (*undo) {
        ASSERT_EQ(GX_stream_prepare_sql(sql, undo), GXE_SUCCESS);
        ASSERT_EQ(GX_stream_execute(sql), GXE_SUCCESS);
      } else {
        ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
      }
      GX_stream_free(sql);
      // Would fail if the refusal from the undone transaction were still waiting to be told.
      EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      // Numbering goes on after the rollback: these are rows 60002 to 60004, and the last one
      // repeats 2.
      for (const int32_t n : {1, 2, 2}) write(n);
      EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_ERROR);
      EXPECT_TRUE(error().starts_with("rows " + std::to_string(rows + 1) + " to " +
                                      std::to_string(rows + 3) + " were not stored; row " +
                                      std::to_string(rows + 3)))
          << error() << rows;
      ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
      // The 1 and the first 2 were refused along with the block, which also leaves the table empty
      // for the next round.
      EXPECT_EQ(number("SELECT count(*) FROM t"), 0);
    }
  }
}

// The first entry makes the server's own tables, and its rollback takes them away again.
TEST_F(Transactions, CanUndoTheFirstEntryOfAStore) {
  ASSERT_EQ(run("CREATE TABLE t (n int32, m int32)"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_table_set_comment(handle_, u"t", u"numbers"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "m"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  // Only t itself is left in the schema.
  if (kob::test::TestStore::is_sqlite()) EXPECT_EQ(number("SELECT count(*) FROM sqlite_schema"), 1);
  // Succeeds only if the rollback has brought the column back, also in what the library remembers
  // of the table.
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "m"), GXE_SUCCESS);
}

TEST_F(Transactions, LeaveTheIdsThatTheyGaveOut) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT, n int32)"), GXE_SUCCESS);
  std::set<int64_t> given;
  for (int i = 0; i < 6; ++i) {
    // Rounds 0, 2 and 4 are undone, and 1, 3 and 5 stay. None of the numbers may come twice,
    // though an undone round leaves no row behind to show that they were used.
    const bool in_transaction = i % 2 == 0;
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    int64_t first = 0, count = 0;
    ASSERT_EQ(GX_table_get_ids64(handle_, "t", 5, &first, &count), GXE_SUCCESS);
    ASSERT_EQ(count, 5);
    for (int64_t id = first; id < first + count; ++id) EXPECT_TRUE(given.insert(id).second) << id;
    insert(i, i);
    if (in_transaction) ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  }
  EXPECT_EQ(number("SELECT count(*) FROM t"), 3);
  int64_t first = 0, count = 0;
  // PostgreSQL gives as many as it has in a row.
  EXPECT_EQ(GX_table_get_ids64(handle_, "t", INT64_MAX, &first, &count),
            kob::test::TestStore::is_sqlite() ? GXE_OVERFLOW_32BIT : GXE_SUCCESS);
  // After so large a request a plain entry must still get an id.
  insert(7, 7);
}

// Whoever undoes them, and whatever the table was called meanwhile.
TEST_F(Transactions, LeaveTheIdsHoweverTheyAreUndone) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT, n int32)"), GXE_SUCCESS);
  insert(1, 1);
  const struct {
    const char *begin, *undo;
  } cases[] = {{"BEGIN", "ROLLBACK"},
               {"SAVEPOINT a", "ROLLBACK TO a"},  // two times
               {"SAVEPOINT a", "ROLLBACK TO a"},
               {"SAVEPOINT a", nullptr}};
  std::set<int64_t> given;
  // A savepoint stands after ROLLBACK TO, so the second round opens one of the same name inside
  // the first, and the third another. The last round has no undo of its own and ends them all with
  // the library's rollback.
  for (const auto& [begin, undo] : cases) {
    if (!kob::test::TestStore::is_sqlite() && begin != cases[0].begin)
      break;  // it has none without BEGIN
    ASSERT_EQ(run(begin), GXE_SUCCESS);
    int64_t first = 0, count = 0;
    ASSERT_EQ(GX_table_get_ids64(handle_, "t", 5, &first, &count), GXE_SUCCESS);
    for (int64_t id = first; id < first + count; ++id) EXPECT_TRUE(given.insert(id).second) << id;
    // The numbers were given under the name t, but the table is called u when it is undone.
    ASSERT_EQ(GX_table_rename(handle_, "t", "u"), GXE_SUCCESS);
    if (undo)
      ASSERT_EQ(run(undo), GXE_SUCCESS);
    else
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  }
  insert(2, 2);
  // The new row has the highest id, and it must be none of those handed out in the undone rounds.
  EXPECT_FALSE(given.contains(number("SELECT max(id) FROM t")));
}

// What the server knew of a table goes with it. The next one has the same numbers.
TEST_F(Transactions, UndoneToASavepointGoOn) {
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("SAVEPOINT a"), GXE_SUCCESS);
  for (const char* name : {"roads", "rivers", "woods"}) {
    EXPECT_EQ(make_versioned(handle_, stream_, name), GXE_SUCCESS) << name;
    GX_layerinfo_set_spatial_column(layer, name, "shape");
    EXPECT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS) << name;
    // The savepoint stays, so each table is made from the same starting point as the one before.
    ASSERT_EQ(run("ROLLBACK TO a"), GXE_SUCCESS);
  }
  GX_layerinfo_free(layer);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // The commit succeeds but has nothing to store, as each table was undone before it.
  EXPECT_TRUE(tables().empty());
}

// Whoever made a state holds it, but not when the whole tree has come to nothing.
TEST_F(Transactions, FreeTheStatesOfATreeThatIsUndone) {
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(make_versioned(handle_, stream_, "roads"), GXE_SUCCESS);
  // Each state is a child of 0, and this connection holds those it has made.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);

  GX_STREAM* stream = nullptr;
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(GX_stream_create(other, &stream), GXE_SUCCESS);
  EXPECT_EQ(make_versioned(other, stream, "roads"), GXE_SUCCESS);
  // handle_ is still connected, so only its rollback can have freed what it held.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(GX_state_new_edit64(other, state, 0, state), GXE_SUCCESS);
  GX_stream_free(stream);
  GX_connection_free(other);
  GX_stateinfo_free(state);
}

// Whoever tries again has lost nothing.
TEST_F(Transactions, ThatCannotBeginLeaveTheRowsThatWait) {
  KOB_ONLY_SQLITE("nobody waits for all who write");
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  // In milliseconds, so that the expected conflicts come soon.
  ASSERT_EQ(run("PRAGMA busy_timeout = 20"), GXE_SUCCESS);
  GX_CONNECTION* other = new_connection();
  ASSERT_NO_FATAL_FAILURE(begin_rows(true));
  write(1);
  // SQLite has one writer at a time, so from here on handle_ can neither begin nor store its rows.
  ASSERT_EQ(GX_connection_start_transaction(other), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_LOCK_CONFLICT);
  write(2);
  EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_LOCK_CONFLICT);
  ASSERT_EQ(GX_connection_commit_transaction(other), GXE_SUCCESS);
  GX_connection_free(other);
  // Rows 1 and 2 are sent before the transaction begins, so its rollback leaves them: 1 + 2 = 3.
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 3);
}

// What a statement changes is noted, first in memory and then in a file, as often as it is tried.
TEST_F(Transactions, GoOnBehindALargeStatementThatFails) {
  KOB_ONLY_SQLITE("what PostgreSQL notes is its own");
  ASSERT_EQ(run("CREATE TABLE t (n INTEGER PRIMARY KEY, s text)"), GXE_SUCCESS);
  // Each row has its number and 2000 zeros as text, about 12 MB in all, so that much must be noted
  // to undo a change of the whole table.
  ASSERT_EQ(run("INSERT INTO t WITH RECURSIVE r (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM r "
                "WHERE i < 6000) SELECT i, i || hex(zeroblob(1000)) FROM r"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(run("UPDATE t SET s = 'x' WHERE n = 17"), GXE_SUCCESS);
  for (int i = 0; i < 2; ++i) {
    // Row 6000 is given the key 1, which is taken, so the statement fails and its work on the
    // other rows must be undone.
    EXPECT_EQ(run("UPDATE t SET s = replace(s, '0', '1'), n = CASE n WHEN 6000 THEN 1 ELSE n END"),
              GXE_DBMS_ERROR);
    // All but row 17, which was changed before. The failure undoes the statement, not the
    // transaction, and a second try must end the same way.
    EXPECT_EQ(number("SELECT count(*) FROM t WHERE s = n || hex(zeroblob(1000))"), 5999);
  }
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE s = n || hex(zeroblob(1000))"), 5999);
  EXPECT_EQ(number("SELECT n FROM t WHERE s = 'x'"), 17);
}

// The statement reaches the DBMS, but the rows that a stream holds are not there yet.
TEST_F(Transactions, OfSqlHaveTheRowsThatWait) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  GX_STREAM* sql = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &sql), GXE_SUCCESS);
  // A stream of its own, so that stream_ can stay open with its rows. Returns the status of the
  // first step that fails.
  const auto run_beside = [&](const std::string& statement) {
    int32_t status = GX_stream_prepare_sql(sql, statement.c_str());
    if (!status) status = GX_stream_execute(sql);
    GX_stream_close(sql, 1);
    return status;
  };
  const struct {
    // With two statements, the first runs before row 1 is written. The last one runs between rows
    // 1 and 10.
    std::vector<std::string> before;  // the last one stands between the rows
    std::vector<std::string> after;
    // What remains of 1 and 10: 11 if both are kept, 1 if only the later row is undone, and 0 if
    // the whole transaction is. The odd spellings must have the same effect as the plain ones.
    int32_t sum;
  } cases[] = {
      {{"BEGIN"}, {"ROLLBACK"}, 1},
      {{"BEGIN"}, {"/* all */ rollback transaction;"}, 1},
      {{"BEGIN"}, {"COMMIT"}, 11},
      {{"BEGIN"}, {"-- all\nEND"}, 11},
      {{"SAVEPOINT a"}, {"RELEASE a"}, 11},
      {{"BEGIN", "SAVEPOINT a"}, {"ROLLBACK TO a", "COMMIT"}, 1},
      {{"BEGIN", "SAVEPOINT a"}, {"ROLLBACK TRANSACTION TO SAVEPOINT a", "ROLLBACK"}, 0},
  };
  GX_CONNECTION* other = new_connection();
  GX_STREAM* reader = nullptr;
  ASSERT_EQ(GX_stream_create(other, &reader), GXE_SUCCESS);
  for (const auto& c : cases) {
    // PostgreSQL has no savepoint outside a transaction.
    if (!kob::test::TestStore::is_sqlite() && c.before.front() == "SAVEPOINT a") continue;
    SCOPED_TRACE(c.before.back() + ", " + c.after.front());
    ASSERT_EQ(run_beside("DELETE FROM t"), GXE_SUCCESS);
    ASSERT_NO_FATAL_FAILURE(begin_rows(true));
    if (c.before.size() > 1) ASSERT_EQ(run_beside(c.before.front()), GXE_SUCCESS);
    write(1);
    ASSERT_EQ(run_beside(c.before.back()), GXE_SUCCESS);
    write(10);
    for (const std::string& statement : c.after) EXPECT_EQ(run_beside(statement), GXE_SUCCESS);
    std::swap(reader, stream_);  // as others see it
    // Asked while stream_ is still open: a commit must have sent the waiting rows with it.
    EXPECT_EQ(number("SELECT ifnull(sum(n), 0) FROM t"), c.sum);
    std::swap(reader, stream_);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The close must not bring back a row that was undone.
    EXPECT_EQ(number("SELECT ifnull(sum(n), 0) FROM t"), c.sum);
  }
  // There is nothing to undo: the row is wanted.
  ASSERT_EQ(run_beside("DELETE FROM t"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(begin_rows(true));
  write(5);
  // No transaction is open, so the statement fails, and the row that waits must not be thrown away
  // with it.
  EXPECT_NE(run_beside("ROLLBACK"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 5);
  GX_stream_free(reader);
  GX_connection_free(other);
  GX_stream_free(sql);
}
