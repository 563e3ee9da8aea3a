// Versions in a PostgreSQL database, where others have rights of their own, and change tables and
// edit at the same time.
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <future>

#include "kob/archive.h"
#include "kob/connection_settings.h"
#include "kob/privileges.h"
#include "kob/table_index.h"
#include "tests/support/archive.h"
#include "tests/support/parcels.h"
#include "tests/support/sleeper.h"

namespace {

using kob::test::Parcel;
using kob::test::Rows;

class PostgresqlVersions : public kob::test::Parcels {
 protected:
  // Works as another user from now on, until it gives back what was there before.
  class As {
   public:
    // The initializers run before the body, so the former pointers are saved by the time
    // GX_connection_create writes the new one over test.handle_. The former connection stays open
    // meanwhile, and so does a transaction begun on it.
    As(PostgresqlVersions& test, const std::string& user)
        : test_(test), handle_(test.handle_), stream_(test.stream_) {
      GX_ERROR_A error{};
      // EXPECT is used because the ASSERT macros of GoogleTest return from the function, which a
      // constructor can't do. A login that fails is therefore reported here, and the test goes on
      // into its scope.
      EXPECT_EQ(GX_connection_create(nullptr, test.store_.instance().c_str(), nullptr, user.c_str(),
                                     nullptr, &error, &test.handle_),
                0)
          << error.err_msg1;
      EXPECT_EQ(GX_stream_create(test.handle_, &test.stream_), 0);
    }
    // Runs also when an ASSERT leaves the test in the middle of the scope, so the fixture has its
    // own connection back in any case. The stream goes before the connection that it was made on.
    ~As() {
      GX_stream_free(test_.stream_);
      GX_connection_free(test_.handle_);
      test_.handle_ = handle_;
      test_.stream_ = stream_;
    }

   private:
    PostgresqlVersions& test_;
    // Borrowed for the time of the scope and not freed here: both belong to whoever had put them
    // into the fixture.
    GX_CONNECTION* const handle_;
    GX_STREAM* const stream_;
  };
  // Roles belong to the whole server and not to one database, hence the name of the database
  // before them: "reader" in a database "x" becomes "x_reader". One that was left by a broken run
  // is dropped first. The name goes into SQL without quotes and is used for the login as it
  // stands, so it has to be in lower case.
  std::string new_user(const std::string& name) {
    const std::string role = store_.database() + "_" + name;
    store_.psql("DROP ROLE IF EXISTS " + role + "; CREATE ROLE " + role + " LOGIN");
    return role;
  }
  // PostgreSQL refuses to drop a role that still owns something or has rights. DROP OWNED takes
  // both away, which means that tables of the role are deleted as well. A test that gave it tables
  // needed later must hand them to somebody else before.
  void drop(const std::string& role) {
    store_.psql("DROP OWNED BY " + role + "; DROP ROLE " + role);
  }
};

// Rights on a table count for its states, whoever has given them.
TEST_F(PostgresqlVersions, AreReadAndEditedByWhoMay) {
  // State 0 is the table as it is without edits. The row gets n = 1 and a place with x = 10, and
  // its id is returned.
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  ASSERT_EQ(run("CREATE TABLE secrets (text varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "secrets", "id", GX_ROWID_ENGINE, true), 0);
  const std::string reader = new_user("reader"), editor = new_user("editor");
  // This right comes after the edit at the state was made, and by a call of the library. That of
  // the editor further down comes by plain SQL. Both have to reach the rows in kob_v1, where the
  // edits of parcels are kept.
  ASSERT_EQ(GX_table_grant_access(handle_, "parcels", GX_SELECT_PRIVILEGE, 0, reader.c_str()), 0);
  {
    const As user(*this, reader);
    EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
    EXPECT_EQ(update(state, a, {3, 30}), GXE_NO_PERMISSION);
    GX_STATEINFO* made = nullptr;
    ASSERT_EQ(GX_stateinfo_create(&made), 0);
    // To read is not enough for beginning a state. The editor, who has all rights on parcels, may
    // do the same below with edit(0).
    EXPECT_EQ(GX_state_new_edit64(handle_, made, 0, made), GXE_NO_PERMISSION);
    GX_stateinfo_free(made);
    // The way round the library is closed too: a plain statement must change neither the tree of
    // states and versions nor the stored edits.
    for (const char* sql : {"DELETE FROM kob_store.kob_states",
                            "DELETE FROM kob_store.kob_versions", "UPDATE kob_v1 SET n = 0"})
      EXPECT_EQ(run(sql), GXE_NO_PERMISSION) << sql;
    // Of what lies beside the table he knows nothing.
    EXPECT_EQ(see(state), 0);
    const char *column = "text", *tables[] = {"secrets"};
    const GX_SQL_CONSTRUCT_A secrets{1, const_cast<char**>(tables), nullptr};
    // The refusal may come from the query or from its execution, so the second is tried where the
    // first gave 0. The message has to name the table that the user asked for and not one that
    // holds its edits.
    int32_t status = GX_stream_query(stream_, 1, &column, &secrets);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(status, GXE_NO_PERMISSION);
    GX_ERROR_A error{};
    GX_stream_get_ext_error(stream_, &error);
    EXPECT_EQ(std::string(error.err_msg1), "permission denied for table secrets");
  }
  store_.psql("GRANT ALL ON parcels TO " + editor);
  {
    const As user(*this, editor);
    // This state starts from 0, beside the one with the first edit. So it shows {1, 10} for the
    // first row, and the other state goes on showing {2, 20} without the row added here.
    const int64_t mine = edit(0);
    const int32_t b = insert(mine, {4, 40});
    ASSERT_GT(b, a);
    EXPECT_EQ(read(mine), (Rows{{a, {1, 10}}, {b, {4, 40}}}));
    EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
    // A table that he may not even read does not keep him from his work.
    ASSERT_EQ(GX_state_close64(handle_, mine), 0);
    // The result of the merge is a state of its own, which state_ describes afterwards. It has two
    // rows: the one from the table and the one that the editor has added.
    ASSERT_EQ(GX_state_merge64(handle_, 0, mine, state_), 0);
    EXPECT_EQ(read(state_->state_id).size(), 2u);
    EXPECT_EQ(GX_state_delete64(handle_, mine), 0);
  }
  drop(reader);
  drop(editor);
}

// A session keeps its plans. Those for no edits would go through all of them for each row of the
// table, for minutes.
TEST_F(PostgresqlVersions, AreReadAtOnceAfterAGreatChange) {
  constexpr int kCount = 12'000;
  const std::string filling =
      "INSERT INTO parcels (n, place) SELECT n, ST_Point(n, 1) FROM generate_series(1, " +
      std::to_string(kCount) + ") n";
  ASSERT_EQ(run(filling.c_str()), 0);
  give_versions();
  const int64_t state = edit(0);
  // The statistics are taken while kob_v1 is empty, so the planner expects no edits at all. The
  // 10,000 that follow come as a surprise to it.
  store_.psql("VACUUM ANALYZE");
  const auto add_numbers = [&] {
    int64_t sum = 0;
    for (const auto& [id, parcel] : read(state)) sum += parcel.n;
    return sum;
  };
  // 12,000 * 12,001 / 2 = 72,006,000. A row that is missing, doubled or read without its edit
  // changes the sum.
  constexpr int64_t kSum = int64_t{kCount} * (kCount + 1) / 2;
  // Makes a bad plan fail after eight seconds, where it would otherwise keep the test busy for
  // minutes.
  ASSERT_EQ(run("SET statement_timeout = '8s'"), 0);
  // This first read is also what gives the session a plan made for no edits, which the next one
  // must not suffer from.
  ASSERT_EQ(add_numbers(), kSum);
  // Also within the transaction in which they are written.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_stream_set_state64(stream_, state, -1, 0), 0);
  const char* columns[] = {"n"};
  // Touches 12,000 - 2,000 = 10,000 rows and sets their n to 0. What is left to add up is 1 to
  // 2,000, which gives 2,001,000.
  ASSERT_EQ(GX_stream_update_table(stream_, "parcels", 1, columns, "n > 2000"), 0);
  const int32_t none = 0;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &none), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(add_numbers(), 2000 * 2001 / 2);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  // The edits have gone with the transaction, and the same session must now read well without them
  // again.
  EXPECT_EQ(add_numbers(), kSum);
}

// While there are no changes PostgreSQL may go through all of them for each row. The statement that
// makes the first ones must not find them there, ever more.
TEST_F(PostgresqlVersions, AreReadBeforeTheFirstChangeIsWritten) {
  ASSERT_EQ(run("INSERT INTO parcels (n, place) SELECT n, ST_Point(n, 1) FROM generate_series(1, "
                "2000) n"),
            0);
  give_versions();
  const int64_t state = edit(0);
  store_.psql("VACUUM ANALYZE");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_stream_set_state64(stream_, state, -1, 0), 0);
  ASSERT_EQ(GX_stream_delete_from_table(stream_, "parcels", "n > 0"), 0);
  // These counters hold what the current transaction has read by sequential scans, so they must be
  // asked on this connection and before the commit. Going through the changes for each of 2,000
  // rows, while they grow to 2,000, would read about 2,000,000 of them; 10,000 leaves room for
  // five per row. A failed ASSERT in the block is an error, which run returns.
  EXPECT_EQ(run("DO $$ BEGIN ASSERT (SELECT seq_tup_read FROM pg_stat_xact_user_tables WHERE "
                "relname = 'kob_v1') < 10000; END $$"),
            0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(read(state).size(), 0u);
}

// By whoever may edit it, once his transaction is over.
TEST_F(PostgresqlVersions, AreAnalyzedAfterAGreatChange) {
  ASSERT_EQ(run("INSERT INTO parcels (n, place) SELECT n, ST_Point(n, 1) FROM generate_series(1, "
                "3000) n"),
            0);
  give_versions();
  const std::string editor = new_user("editor");
  // The first VACUUM ANALYZE sets the count of rows in pg_class to 0, from which the test starts.
  // With autovacuum off for kob_v1, the server can't raise it in the background, so a new count
  // must come from the client's work.
  store_.psql(
      "VACUUM ANALYZE; ALTER TABLE kob_v1 SET (autovacuum_enabled = false); GRANT ALL ON "
      "parcels TO " +
      editor);
  const auto known = [&] {
    return store_.psql("SELECT reltuples FROM pg_class WHERE relname = 'kob_v1'");
  };
  {
    const As user(*this, editor);
    const int64_t state = edit(0);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    ASSERT_EQ(GX_stream_set_state64(stream_, state, -1, 0), 0);
    ASSERT_EQ(GX_stream_delete_from_table(stream_, "parcels", "n <= 2500"), 0);
    // Asked from another session while the deletion is still open: nothing has been counted yet.
    // After the commit it is 2,500, one entry for each deleted row.
    EXPECT_EQ(known(), "0");
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    EXPECT_EQ(known(), "2500");
    // The shapes are what takes longest to analyze. No statistics for that column show that it was
    // left out, though the count of the rows is known.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM pg_stats WHERE tablename = 'kob_v1' AND attname = "
                          "'place'"),
              "0")
        << "the client waits for what takes longest";
    EXPECT_EQ(read(state).size(), 500u);
  }
  drop(editor);
}

// Somebody has given a right by SQL, and several come by at once who pass it on to the edits.
TEST_F(PostgresqlVersions, AreEditedByTheFirstWhoComeAfterAGrant) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const std::string editor = new_user("editor");
  store_.psql("GRANT ALL ON parcels TO " + editor);
  {
    // This session passes the rights on and then keeps its transaction open for a second. The
    // editor arrives meanwhile and needs the same rights. PostgreSQL may answer two such changes
    // at once with an error instead of making one wait, and he must not get to see that.
    const kob::test::Sleeper other(store_,
                                   "BEGIN; SELECT kob_store.kob_follow_rights('parcels'); SELECT "
                                   "pg_sleep(1); COMMIT");
    const As user(*this, editor);
    const int64_t mine = edit(0);
    EXPECT_EQ(update(mine, a, {2, 20}), 0);
  }
  drop(editor);
}

// That of the changes has the same name with something before it, which is more than there is room
// for.
TEST_F(PostgresqlVersions, TakeIndexesWithLongNames) {
  give_versions();
  // PostgreSQL cuts names after 63 bytes. With 60 letters there is room for three more, so a
  // longer prefix makes the second name lose its end. The pattern 'iii' finds both indexes, that
  // of the table and that of the changes.
  const std::string index(60, 'i');
  // The second round shows that the deletion has found both under their names and that these are
  // free again.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(GX_table_create_index(handle_, "parcels", "n", 0, 1, index.c_str(), nullptr), 0);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM pg_indexes WHERE indexname ~ 'iii'"), "2");
    ASSERT_EQ(GX_table_delete_index(handle_, "parcels", index.c_str()), 0);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM pg_indexes WHERE indexname ~ 'iii'"), "0");
  }
}

// Who moves DEFAULT to a state without certain edits takes them away from everybody who reads it.
// So he needs rights on the tables that lose something by it, here parcels. Moving on to a state
// that descends from the present one loses nothing and needs no such rights.
TEST_F(PostgresqlVersions, LoseNothingToWhoMayNotChangeIt) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  ASSERT_EQ(run("CREATE TABLE secrets (text varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "secrets", "id", GX_ROWID_ENGINE, true), 0);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  // Reads the version anew before each move, since another user may have moved it in the meantime,
  // and returns what the move gave.
  const auto move = [&](int64_t to) {
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    return GX_version_change_state64(handle_, version_, to);
  };
  ASSERT_EQ(move(state), 0);
  const std::string other = new_user("other");
  // He gets rights on secrets and none on parcels. With these he may begin a state, but the edit
  // that DEFAULT shows is one of parcels.
  store_.psql("GRANT ALL ON secrets TO " + other);
  {
    const As user(*this, other);
    EXPECT_EQ(move(0), GXE_NO_PERMISSION);
    // A child of the state that DEFAULT has, so the edit {2, 20} is still seen there and the move
    // is allowed.
    const int64_t mine = edit(state);
    ASSERT_EQ(GX_state_close64(handle_, mine), 0);
    EXPECT_EQ(move(mine), 0);
  }
  // The owner of parcels may do what was refused to the other user: give up the edit by going back
  // to state 0.
  EXPECT_EQ(move(0), 0);
  drop(other);
}

// Other programs add, convert, drop and rename columns, and at last move the table itself, while
// an edit of it is waiting at a state. After each step the edit must still be readable and can be
// changed, by the same row and the right columns.
TEST_F(PostgresqlVersions, FollowWhatOthersDoToTheTable) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  // The columns come with NOT NULL and defaults. The row that is already stored at the state needs
  // values for them as well, or the next update would fail.
  store_.psql(
      "ALTER TABLE parcels ADD COLUMN gone text NOT NULL DEFAULT 'x';"
      "ALTER TABLE parcels ADD COLUMN kind varchar(20) NOT NULL DEFAULT 'lot', ADD COLUMN area "
      "geometry(Geometry,0)");
  EXPECT_EQ(update(state, a, {3, 30}), 0);
  store_.psql(
      "ALTER TABLE parcels ALTER COLUMN place TYPE geometry(MultiPointZ) USING "
      "ST_Multi(ST_Force3D(place))");
  EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));
  // The same values are written once more, since reading alone doesn't show that the changes
  // accept the new type of the shapes too.
  EXPECT_EQ(update(state, a, {3, 30}), 0);
  // Each name stands for something else in the end. "gone" is now the column that was "kind",
  // "kind" is a new integer, and "parcels" is an empty table that has nothing to do with the
  // edits, while the real one is old.lots. Who went by names would take the wrong column or the
  // wrong table.
  store_.psql(
      "ALTER TABLE parcels DROP COLUMN gone; ALTER TABLE parcels RENAME COLUMN kind TO gone;"
      "ALTER TABLE parcels ADD COLUMN kind integer; CREATE SCHEMA old;"
      "ALTER TABLE parcels SET SCHEMA old; ALTER TABLE old.parcels RENAME TO lots;"
      "CREATE TABLE parcels (id int)");
  GX_stream_free(stream_);  // names are followed by the next connection
  GX_connection_free(handle_);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  ASSERT_EQ(see(state), 0);
  const char* columns[] = {"id", "n", "gone"};
  // Finds a row just if the value 'lot' of the edit has followed its column from "kind" to "gone".
  // The strings are kept in variables because the construct takes pointers to characters that are
  // not const.
  std::string table = "old.lots", where = "old.lots.gone = 'lot'";
  char* tables[] = {table.data()};
  GX_SQL_CONSTRUCT_A construct{1, tables, where.data()};
  ASSERT_EQ(GX_stream_query(stream_, 3, columns, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  int32_t n = 0;
  EXPECT_EQ(GX_stream_get_integer(stream_, 2, &n), 0);
  EXPECT_EQ(n, 3);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// A view in PostgreSQL holds on to its table by its number and not by its name, so it goes on
// working when the table is renamed. At a state it must then still find the edits: n = 2 and not
// the 1 of the table.
TEST_F(PostgresqlVersions, AreSeenByAViewWhoseTableHasAnotherName) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  store_.psql("CREATE VIEW shown AS SELECT n FROM parcels");
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  // The first statement changes nothing and shows that the view works at all. The two renames
  // follow each other, so the edits have to be found under a second new name too.
  for (const char* change :
       {"SELECT 1", "ALTER TABLE parcels RENAME TO lots", "ALTER TABLE lots RENAME TO plots"}) {
    SCOPED_TRACE(change);
    store_.psql(change);
    ASSERT_EQ(see(state), 0);
    const char *column = "n", *view = "shown";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&view), nullptr};
    int32_t n = 0;
    EXPECT_EQ(GX_stream_query(stream_, 1, &column, &construct), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
    EXPECT_EQ(n, 2);
    GX_stream_close(stream_, 1);
  }
}

// What no row of the table itself has, a state may have.
TEST_F(PostgresqlVersions, KeepTheirValuesWhenColumnsChange) {
  const int32_t a = insert(0, {1, 10});
  store_.psql(
      "ALTER TABLE parcels ADD COLUMN note varchar(40) DEFAULT 'short', ADD COLUMN area float8 "
      "DEFAULT 2, ADD COLUMN kind integer DEFAULT 1");
  give_versions();
  const int64_t state = edit(0);
  const char* columns[] = {"n", "note", "area", "kind"};
  ASSERT_EQ(see(state), 0);
  ASSERT_EQ(GX_stream_update_table(stream_, "parcels", 4, columns, "id = 1"), 0);
  // Each value is chosen so that a narrower type would spoil it: 100,000 exceeds the 32,767 of 16
  // bits, the text has 17 characters, 2.5 is no integer and the last one is null. The row in the
  // table has 1, 'short', 2 and 1, which would fit.
  const int32_t n = 100'000;
  const double area = 2.5;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
  ASSERT_EQ(GX_stream_set_string(stream_, 2, "rather a long one"), 0);
  ASSERT_EQ(GX_stream_set_double(stream_, 3, &area), 0);
  ASSERT_EQ(GX_stream_set_integer(stream_, 4, nullptr), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // The row of the table would pass each of these checks. It is the edit in kob_v1 that must stop
  // them, before anything is converted or cut.
  EXPECT_EQ(declare("n", GX_INT16_TYPE, 0, false), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(declare("note", GX_STRING_TYPE, 10), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(declare("area", GX_INT32_TYPE), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(declare("kind", GX_INT32_TYPE, 0, false), GXE_DBMS_ERROR);  // as for a plain table
  // Nothing is left half done by the four refusals. The last field is empty because psql prints
  // null that way.
  EXPECT_EQ(store_.psql("SELECT n, note, area, kind FROM kob_v1"), "100000|rather a long one|2.5|");
  EXPECT_EQ(read(state), (Rows{{a, {n, 10}}}));
  // Where all values fit, states have no other rules than the table.
  EXPECT_EQ(declare("note", GX_STRING_TYPE, 17), 0);
  EXPECT_EQ(declare("n", GX_INT64_TYPE), 0);
  // An attempt to forbid null for n was refused above, and n has been declared anew without such a
  // rule. So the changes must accept a null as well.
  EXPECT_EQ(store_.psql("UPDATE kob_v1 SET n = NULL; SELECT count(*) FROM kob_v1"), "1");
}

TEST_F(PostgresqlVersions, FollowComputedColumns) {
  const int32_t a = insert(0, {1, 10});
  store_.psql("ALTER TABLE parcels ADD COLUMN twice integer GENERATED ALWAYS AS (n * 2) STORED");
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  // Counts up with the changes: n becomes 3, 4 and 5. While the column is computed, each update
  // makes "twice" follow it.
  int32_t n = 2;
  for (const char* change : {"TYPE bigint", "TYPE text", "DROP EXPRESSION"}) {
    SCOPED_TRACE(change);
    store_.psql(std::string("ALTER TABLE parcels ALTER twice ") + change);
    EXPECT_EQ(update(state, a, {++n, 20}), 0);
    EXPECT_EQ(read(state), (Rows{{a, {n, 20}}}));
  }
  // After TYPE text n was 4, so the column had 8. DROP EXPRESSION makes it a plain column that
  // keeps its value, and the last update to n = 5 no longer touches it. A result of 10 would mean
  // that the changes still compute.
  EXPECT_EQ(store_.psql("SELECT twice FROM kob_v1"), "8");
}

// It can't be refused. The edits wait until their column is again as it was, and meanwhile nobody
// suffers who works with other tables.
TEST_F(PostgresqlVersions, WaitWhenOthersMakeThemUnfit) {
  const int32_t a = insert(0, {1, 10});
  store_.psql("ALTER TABLE parcels ADD COLUMN note varchar(40) DEFAULT '12'");
  give_versions();
  ASSERT_EQ(run("CREATE TABLE others (id INTEGER PRIMARY KEY, n int32)"), 0);
  ASSERT_EQ(register_table(handle_, "others", "id", GX_ROWID_ENGINE, true), 0);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  // The conversion succeeds for the table, whose row has '12'. The edit has 'twelve', which is no
  // integer, so the changes can't follow.
  store_.psql(
      "UPDATE kob_v1 SET note = 'twelve';"
      "ALTER TABLE parcels ALTER note DROP DEFAULT, ALTER note TYPE integer USING note::integer");
  // Returns the first status that isn't 0 and leaves the stream open, so that the caller can still
  // ask it for the error. He has to close it himself.
  const auto count = [&](const char* table) {
    const char* column = "count(*)";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), nullptr};
    EXPECT_EQ(see(state), 0);
    const int32_t status = GX_stream_query(stream_, 1, &column, &construct);
    return status ? status : GX_stream_execute(stream_);
  };
  GX_CONNECTION* const own = handle_;
  GX_STREAM* const stream = stream_;
  // Both are tried: a session that was there before the column changed, and one that connects
  // afterwards. The connection must succeed too although the edits of parcels are unfit.
  for (GX_CONNECTION* handle : {own, new_connection()}) {
    handle_ = handle;
    if (handle != own) ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
    EXPECT_EQ(count("parcels"), GXE_DBMS_ERROR);
    GX_ERROR_A why{};
    GX_stream_get_ext_error(stream_, &why);
    EXPECT_NE(std::string(why.err_msg1).find("edits of public.parcels"), std::string::npos)
        << why.err_msg1;
    GX_stream_close(stream_, 1);
    EXPECT_EQ(count("others"), 0);
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_registration_get_info(handle_, "others", registration_), 0);
    // To change the columns of a table makes the library look after edits, and this must not
    // stumble over those of another table. The second round repeats the statement, which changes
    // nothing then.
    EXPECT_EQ(run("ALTER TABLE others ALTER n TYPE bigint"), 0);
    if (handle == own) continue;
    GX_stream_free(stream_);
    GX_connection_free(handle_);
  }
  handle_ = own;
  stream_ = stream;
  // With its former type the column fits the edit again. That 'twelve' is still there shows that
  // it was kept while it could not be read.
  EXPECT_EQ(declare("note", GX_STRING_TYPE, 40), 0);
  EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
  EXPECT_EQ(store_.psql("SELECT note FROM kob_v1"), "twelve");
}

// Other programs have dropped the key of the ids, or look at it only when a transaction ends.
TEST_F(PostgresqlVersions, ReachTheirRowsWithoutAKey) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20}), c = insert(0, {3, 30});
  give_versions();
  int64_t state = 0;
  const auto begin = [&] {
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    state = edit(version_->state_id);
  };
  // Brings the edits all the way into the table: the state is closed, DEFAULT is moved to it and
  // the tree is compressed. The status of this last step is returned, since it is the one that has
  // to find the rows by their ids.
  const auto save = [&] {
    EXPECT_EQ(GX_state_close64(handle_, state), 0);
    EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0);
    return GX_state_compress_tree(handle_);
  };
  int32_t n = 10;
  // PostgreSQL accepts neither a missing key nor a deferrable one as the target of ON CONFLICT, so
  // the rows must be found in another way. In the first round n is 11, and both the changed and
  // the added row must have it: "11 11".
  for (const char* change : {"DROP CONSTRAINT parcels_pkey", "ADD PRIMARY KEY (id) DEFERRABLE",
                             "DROP CONSTRAINT parcels_pkey"}) {
    store_.psql(std::string("ALTER TABLE parcels ") + change);
    begin();
    ASSERT_EQ(update(state, a, {++n, 10}), 0);
    const int32_t added = insert(state, {n, 40});
    EXPECT_EQ(save(), 0) << change;
    EXPECT_EQ(store_.psql("SELECT string_agg(n::text, ' ' ORDER BY id) FROM parcels WHERE id IN (" +
                          std::to_string(a) + ", " + std::to_string(added) + ")"),
              std::to_string(n) + " " + std::to_string(n));
  }
  // One edit is not to replace two rows.
  begin();
  ASSERT_EQ(update(state, b, {4, 20}), 0);
  ASSERT_EQ(remove(state, c), 0);
  // No key forbids it any more, so the row with n = 2 is put in a second time with the same id.
  // The state has an edit of just this id, which would now apply to both. The triggers are off for
  // this one statement.
  store_.psql(
      "ALTER TABLE parcels DISABLE TRIGGER USER; INSERT INTO parcels SELECT * FROM parcels "
      "WHERE n = 2; ALTER TABLE parcels ENABLE TRIGGER USER");
  EXPECT_EQ(save(), GXE_INVALID_ROW_ID_COLUMN);
  // The table is as it was before the attempt, with both rows unchanged.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM parcels WHERE n = 2"), "2");
}

// A column is narrower now than what somebody has written there at a state.
TEST_F(PostgresqlVersions, TellTheRowThatDoesNotFitItsTable) {
  store_.psql("ALTER TABLE parcels ADD COLUMN note varchar(40)");
  Rows rows;
  for (int32_t id = 1; id <= 9; ++id) ASSERT_EQ(insert(0, rows[id] = {id, 10. * id}), id);
  give_versions();
  const int64_t state = edit(0);
  // Changes n to its negative and notes the same in rows, which serves as the expected result from
  // here on.
  for (auto& [id, parcel] : rows) EXPECT_EQ(update(state, id, parcel = {-id, parcel.x}), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  // 'long' has four characters. It is written straight into the changes, and the notes in the
  // table are all null, so PostgreSQL has no reason to refuse the narrower column.
  store_.psql(
      "UPDATE kob_v1 SET note = 'long' WHERE id = 6; ALTER TABLE parcels ALTER note TYPE "
      "varchar(3)");
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_DBMS_ERROR);
  EXPECT_EQ(last_error(), "parcels: value too long for type character varying(3) (row 6)");
  EXPECT_EQ(read(state), rows);
  // The edits of the rows 1 to 5 have already gone into the table and are no longer in kob_v1; row
  // 6 is the first that is left. Reading the state still gives all nine, some from the table and
  // some from the changes.
  EXPECT_EQ(store_.psql("SELECT min(id) FROM kob_v1"), "6");
  store_.psql("ALTER TABLE parcels ALTER note TYPE varchar(40)");
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  EXPECT_EQ(read(state), rows);
  // The text has reached the table uncut once the column was wide enough again.
  EXPECT_EQ(store_.psql("SELECT string_agg(note, '') FROM parcels"), "long");
}

// What no table with versions has when it is registered, others can give it later.
TEST_F(PostgresqlVersions, HideAndDoubleNothingWhenOthersChangeTheTable) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  const int64_t state = edit(0);
  EXPECT_EQ(update(state, a, {3, 30}), 0);
  EXPECT_EQ(remove(state, b), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  const std::string other = new_user("other");
  store_.psql("GRANT ALL ON parcels TO " + other);
  {
    const As user(*this, other);
    EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));
    // For this user the table would now show the row with n = 2 alone. That is the row which the
    // state has removed, while the one that was edited there would be hidden. So he gets an error
    // in place of a wrong result.
    store_.psql(
        "CREATE POLICY few ON parcels USING (n = 2); ALTER TABLE parcels ENABLE ROW LEVEL "
        "SECURITY");
    usleep(1000);  // the next command looks at the table anew
    const char *column = "n", *table = "parcels";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), nullptr};
    int32_t status = see(state);
    if (!status) status = GX_stream_query(stream_, 1, &column, &construct);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(status, GXE_NO_PERMISSION);
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_state_compress_tree(handle_), GXE_TABLE_NOT_VERSIONABLE);
    EXPECT_EQ(last_error().find("parcels: the table has row security"), 0u) << last_error();
  }
  EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));  // it hides nothing from its owner
  // A query on parcels also returns the rows of a table that inherits from it. These have ids of
  // their own, which could be the same as others, so the edits can't be written into the table
  // until it is gone.
  store_.psql("CREATE TABLE more () INHERITS (parcels)");
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_TABLE_NOT_VERSIONABLE);
  store_.psql("DROP TABLE more");
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));
  // The edited row is left, and the removed one has been deleted from the table itself.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM parcels"), "1");
  drop(other);
}

// Its rows must not pass for those of the table, whose changes have gone with it.
TEST_F(PostgresqlVersions, AreMissedWhenOthersHaveDeletedThem) {
  insert(0, {1, 10});
  give_versions();
  GX_CONNECTION *const own = handle_, *const other = new_connection();
  GX_STREAM *const stream = stream_, *others = nullptr;
  ASSERT_EQ(GX_stream_create(other, &others), 0);
  // Once without a transaction and once inside of one, where the session has read the state just
  // before and might rely on what it knew then.
  for (const bool in_transaction : {false, true}) {
    SCOPED_TRACE(in_transaction);
    const int64_t state = edit(0);
    ASSERT_EQ(remove(state, 1), 0);
    handle_ = other;
    stream_ = others;
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(read(state), Rows());
    // Deleted through the first connection while the second one still works at the state. The row
    // removed there is alive in the table, so a query that simply found no edits would bring it
    // back.
    ASSERT_EQ(GX_state_delete64(own, state), 0);
    const char *column = "n", *table = "parcels";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), nullptr};
    int32_t status = see(state);
    if (!status) status = GX_stream_query(stream_, 1, &column, &construct);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(status, GXE_STATE_NOT_FOUND);
    GX_stream_close(stream_, 1);
    if (in_transaction) ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    handle_ = own;
    stream_ = stream;
  }
  GX_stream_free(others);
  GX_connection_free(other);
}

// Who tidies the tree leaves alone what somebody is at, and does not wait for him.
TEST_F(PostgresqlVersions, AreTidiedWhileOthersEdit) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  int64_t closed[3] = {}, parent = 0;
  // Builds the chain 0, first, second, third, each with an edit of the same row. The number of the
  // state serves as n, so each edit is a different one.
  for (int64_t& state : closed) {
    state = edit(parent);
    ASSERT_EQ(update(state, a, {static_cast<int32_t>(state), 20}), 0);
    ASSERT_EQ(GX_state_close64(handle_, state), 0);
    parent = state;
  }
  const int64_t open = edit(parent);
  // The version keeps the open state, and with it the chain that leads to it, from being tidied
  // away as unused.
  make_version("work", open);
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(update(open, a, {7, 70}), 0);
  // Succeeds at once although the open state has an edit that isn't committed. To close that state
  // is refused at the same time, as its writer isn't done.
  EXPECT_EQ(GX_state_compress_tree(other), 0);
  EXPECT_EQ(GX_state_close64(other, open), GXE_STATE_IN_USE);
  EXPECT_EQ(read(open), (Rows{{a, {7, 70}}}));
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(GX_state_compress_tree(other), 0);
  // The three closed states have been folded into what follows them. Both ends read as before: {7,
  // 70} at the open state and {1, 10} at state 0.
  EXPECT_EQ(states(), (std::set<int64_t>{0, open}));
  EXPECT_EQ(read(open), (Rows{{a, {7, 70}}}));
  EXPECT_EQ(read(0), (Rows{{a, {1, 10}}}));
  GX_connection_free(other);
}

// However many other tables there are: somebody may have locked them for long.
TEST_F(PostgresqlVersions, AreMergedAndTidiedWithoutTablesThatTheyLeaveAlone) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "roads", "id", GX_ROWID_ENGINE, true), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "roads", "roads_past"), 0);
  const auto publish = [&](int64_t state) {
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    return GX_version_change_state64(handle_, version_, state);
  };
  const int64_t first = edit(0);
  ASSERT_EQ(GX_state_close64(handle_, first), 0);
  ASSERT_EQ(publish(first), 0);
  const int64_t mine = edit(first), theirs = edit(first);
  ASSERT_EQ(update(mine, a, {3, 30}), 0);
  // With an edit that is undone goes the note that its state has any.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(update(theirs, b, {5, 50}), 0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  // The first edit at this state was undone. If the store still took the state for one that is
  // known to have edits of parcels, or had forgotten it for good, the merge below could miss {4,
  // 40}.
  ASSERT_EQ(update(theirs, b, {4, 40}), 0);
  for (const int64_t state : {mine, theirs}) ASSERT_EQ(GX_state_close64(handle_, state), 0);
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(other), 0);
  // LOCK TABLE takes the strongest lock, under which even a read has to wait, and the transaction
  // stays open to the end of the test. Whatever follows and touches roads, its archive or its
  // changes would hang here.
  ASSERT_EQ(run(other, "LOCK TABLE roads, roads_past, kob_v2"), 0);
  EXPECT_EQ(publish(mine), 0);
  ASSERT_EQ(GX_state_merge64(handle_, mine, theirs, state_), 0) << last_error();
  const int64_t merged = state_->state_id;
  EXPECT_EQ(publish(merged), 0) << last_error();
  EXPECT_EQ(GX_state_delete64(handle_, theirs), 0) << last_error();
  EXPECT_EQ(GX_state_compress_tree(handle_), 0) << last_error();
  EXPECT_EQ(read(merged), (Rows{{a, {3, 30}}, {b, {4, 40}}}));
  GX_connection_free(other);
}

// Nobody has told the store of these states, also where he has edited in another one.
TEST_F(PostgresqlVersions, AreMergedWithWhatSqlHasWrittenThere) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t mine = edit(0);
  ASSERT_EQ(update(mine, a, {2, 20}), 0);
  // The first statement copies the edit of mine to the new state, the second moves it there. They
  // must come in this order: the copy takes all rows of kob_v1, of which there is one at that
  // time, and the second statement leaves mine empty.
  for (const std::string& writing :
       {std::string("INSERT INTO kob_v1 (id, n, place, kob_gone, kob_state) SELECT id, n, place, "
                    "kob_gone, ? FROM kob_v1"),
        "UPDATE kob_v1 SET kob_state = ? WHERE kob_state = " + std::to_string(mine)}) {
    const int64_t theirs = edit(0);
    // Puts the number of the new state in the place of the question mark. The second text has the
    // number of mine already, as that state exists before the loop.
    ASSERT_EQ(
        run(std::string(writing).replace(writing.find('?'), 1, std::to_string(theirs)).c_str()), 0);
    ASSERT_EQ(GX_state_close64(handle_, theirs), 0);
    ASSERT_EQ(GX_state_merge64(handle_, 0, theirs, state_), 0);
    EXPECT_EQ(read(state_->state_id), (Rows{{a, {2, 20}}})) << writing;
  }
}

// Rows that come in blocks are copied, each with the state, which is asked for once.
TEST_F(PostgresqlVersions, TakeRowsInBlocks) {
  ASSERT_EQ(run("CREATE TABLE lots (n integer, name varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "lots", "id", GX_ROWID_ENGINE, true), 0);
  const int64_t state = edit(0);
  // Sends rows through the buffered way of writing. With it GX_stream_execute may return 0 for a
  // row that has not reached the server, so the result that counts is that of the flush.
  const auto load = [&](int32_t rows) {
    static const char* kColumns[] = {"n", "name"};
    EXPECT_EQ(see(state), 0);
    EXPECT_EQ(GX_stream_insert_table(stream_, "lots", 2, kColumns), 0);
    EXPECT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (int32_t n = 1; n <= rows; ++n) {
      EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
      EXPECT_EQ(GX_stream_set_string(stream_, 2, "lot"), 0);
      EXPECT_EQ(GX_stream_execute(stream_), 0);
    }
    const int32_t status = GX_stream_flush_buffered_writes(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  EXPECT_EQ(load(5000), 0);
  EXPECT_EQ(load(3), 0);
  // 5,000 and 3 rows make 5,003. Counting different ids shows that none was given out twice,
  // neither within a load nor between the two, and the other conditions check that each row
  // carries the state.
  EXPECT_EQ(number("SELECT count(DISTINCT id) FROM kob_v2 WHERE kob_gone = 0 AND name = 'lot' AND "
                   "kob_state = " +
                   std::to_string(state)),
            5003);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  // The hundred calls to execute still return 0, and the flush reports that the state is closed.
  // None of the rows may be left behind.
  EXPECT_EQ(load(100), GXE_STATE_IS_CLOSED);
  EXPECT_EQ(number("SELECT count(*) FROM kob_v2"), 5003);
}

// The columns behind one that was dropped have other places then.
TEST_F(PostgresqlVersions, AreThereAgainAfterADump) {
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN old integer"), 0);
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN kind varchar(20) DEFAULT 'lot'"), 0);
  ASSERT_EQ(run("ALTER TABLE parcels DROP COLUMN old"), 0);
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  make_version("work", state);
  // The name of the instance is "kob:postgresql:", then the host, a colon and the database. The
  // beginning has 15 characters, so for "kob:postgresql:/tmp/s:db" the last colon is at 21 and the
  // host has 21 - 15 = 6 characters: "/tmp/s".
  const std::string host = store_.instance().substr(15, store_.instance().rfind(':') - 15),
                    moved = store_.database() + "_moved", file = folder_.file("dump.sql");
  // An ASSERT in a lambda leaves just the lambda. A command that fails is reported with its text,
  // but the test goes on.
  const auto shell = [&](const std::string& command) {
    const std::string path = "PATH=/usr/lib/postgresql/15/bin:$PATH PGHOST='" + host + "' ";
    ASSERT_EQ(std::system((path + command).c_str()), 0) << command;
  };
  // template0 is the plain database of the server. The dump creates everything itself and would
  // collide with what somebody had added to the usual template.
  shell("createdb --template template0 " + moved);
  shell("pg_dump --file " + file + " " + store_.database());
  // Without ON_ERROR_STOP psql would go on after an error and still return 0.
  shell("psql -Xq -v ON_ERROR_STOP=1 --file " + file + " " + moved + " >/dev/null");
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:postgresql:" + host + ":" + moved).c_str(), nullptr,
                                 nullptr, nullptr, &error, &handle_),
            0)
      << error.err_msg1;
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
  // The column goes by another name and a new one takes its former name. Who found it by a place
  // remembered from before the dump would now rename or fill the wrong one. The edit must have
  // 'lot' in "sort" and null in "kind".
  ASSERT_EQ(run("ALTER TABLE parcels RENAME COLUMN kind TO sort"), 0);
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN kind integer"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM kob_v1 WHERE sort = 'lot' AND kind IS NULL"), 1);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  const int64_t next = edit(state);
  const int32_t b = insert(next, {3, 30});
  EXPECT_EQ(read(next), (Rows{{a, {2, 20}}, {b, {3, 30}}}));
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  // The connection to the copy is closed before; --force ends what else may still be connected,
  // since a database in use can't be dropped. Then the fixture gets a connection to its own
  // database again.
  shell("dropdb --force " + moved);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
}

// Other schemas have tables of the same names, and a word may be a mere text, an alias or a column.
TEST_F(PostgresqlVersions, AreThoseOfTheTableThatSqlMeans) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  // The values tell the tables apart: public.keep has 2 and so has parcels at the state, while the
  // two registered tables in north get 5 there. The views are crossed on purpose: north.lots shows
  // public.parcels, and lots shows north.parcels.
  store_.psql(
      "CREATE TABLE keep AS SELECT 2 AS n; CREATE SCHEMA north; CREATE TABLE north.keep (n int);"
      "CREATE TABLE north.parcels (n int); CREATE VIEW north.lots AS SELECT n FROM public.parcels;"
      "CREATE VIEW lots AS SELECT n FROM north.parcels");
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  for (const char* table : {"north.keep", "north.parcels"}) {
    ASSERT_EQ(register_table(handle_, table, "id", GX_ROWID_ENGINE, true), 0);
    const char* column = "n";
    const int32_t n = 5;
    ASSERT_EQ(see(state), 0);
    ASSERT_EQ(GX_stream_insert_table(stream_, table, 1, &column), 0);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
    // These rows exist at the state alone. A query that took the plain tables in north would find
    // them empty.
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  // Each case gives the tables, a condition and the number of rows that are right. With 2 in one
  // schema and 5 in the other, "n IN (SELECT n FROM keep)" finds one row in parcels. With north
  // first in the path the same word means north.keep, so there it takes n + 3 = 5 to find one.
  const struct {
    std::vector<const char*> tables;
    const char* where;
    int32_t rows;
    std::string path = "public";
  } cases[] = {
      {{"parcels"}, "n IN (SELECT n FROM keep)", 1},
      {{"public.parcels"}, "n + 3 IN (SELECT n FROM keep)", 1, "north, public"},
      {{"parcels"}, "n IN (SELECT n FROM north.keep)", 0},
      {{"parcels"}, "'north.keep' > 'keep' AND n IN (SELECT n FROM public.keep)", 1},
      {{"parcels"}, "n IN (SELECT north.keep FROM (SELECT 2 AS keep) north)", 1},
      {{"parcels"}, "n IN (WITH parcels AS (SELECT 3 AS n) SELECT n FROM parcels)", 0},
      {{"parcels"}, "n IN (SELECT public.parcels.n FROM public.parcels)", 1},
      {{"parcels"}, "n + 3 IN (SELECT keep.n FROM north.parcels p JOIN north.keep USING (n))", 1},
      {{"parcels"}, "n IN (SELECT n FROM north.lots) AND n + 3 IN (SELECT n FROM lots)", 1},
      {{"north.parcels"}, "north.parcels.n = 5 AND n IN (SELECT n FROM north.keep)", 1},
      {{"north.parcels"}, "n IN (SELECT n FROM keep)", 0},
      {{"north.lots"}, "north.lots.n = 2", 1},
      {{"lots"}, "n = 5", 1},
      {{"parcels", "north.parcels"}, "public.parcels.n + 3 = north.parcels.n", 1},
      {{"north.keep", "keep"}, "north.keep.n = public.keep.n + 3", 1},
      {{"parcels", "north.parcels"}, "public.parcels.n IN (SELECT n FROM north.lots)", 1},
  };
  for (const auto& [tables, where, rows, path] : cases) {
    SCOPED_TRACE(std::string(tables[0]) + ": " + where);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(run(("SET search_path = " + path).c_str()), 0);
    // count returns a bigint in PostgreSQL. The cast lets the result be fetched as a 32-bit
    // integer.
    const char* column = "count(*)::integer";
    const GX_SQL_CONSTRUCT_A construct{static_cast<int32_t>(tables.size()),
                                       const_cast<char**>(tables.data()), const_cast<char*>(where)};
    ASSERT_EQ(see(state), 0);
    int32_t found = -1;
    EXPECT_EQ(GX_stream_query(stream_, 1, &column, &construct), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &found), 0);
    EXPECT_EQ(found, rows);
  }
  ASSERT_EQ(see(state), 0);
  // The subquery means public.keep, which has 2, so the row with n = 2 stays. If it were taken for
  // north.keep with its 5, the row would be deleted.
  GX_stream_delete_from_table(stream_, "parcels", "n NOT IN (SELECT n FROM keep)");
  EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
}

// Only the owner gives the changes a column that somebody has added by SQL. Until then others read
// what the rows of the table have got.
TEST_F(PostgresqlVersions, AreReadBeforeTheirOwnerComes) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  const std::string editor = new_user("editor");
  store_.psql("GRANT ALL ON parcels TO " + editor +
              "; ALTER TABLE parcels ADD COLUMN kind int NOT NULL DEFAULT 7, ADD COLUMN note text");
  {
    const As user(*this, editor);
    // A filter for the reads that follow. The edit was stored before the columns came, so its row
    // must be given the same 7 and null as the row in the table.
    where_ = "kind = 7 AND note IS NULL";
    EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
    EXPECT_EQ(update(state, a, {3, 30}), 0);
    EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));
  }
  // Now with the connection of the owner. The result must be the same, with the value that the
  // editor has written in the meantime.
  EXPECT_EQ(read(state), (Rows{{a, {3, 30}}}));
  where_ = nullptr;
  drop(editor);
}

// By its name a column would be another one there: what an editor writes would be lost when the
// owner comes, or stand in the wrong column.
TEST_F(PostgresqlVersions, TakeNoValuesForColumnsThatTheyDoNotHave) {
  const int32_t a = insert(0, {1, 10});
  store_.psql("ALTER TABLE parcels ADD COLUMN m int");
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  const std::string editor = new_user("editor");
  store_.psql("GRANT ALL ON parcels TO " + editor);
  // After each change the edit is to be found by its value: 2 in the column that was n and is
  // called m or k now, null in the one that is called n. In the first two cases n names another
  // column than in the changes, so even reading is refused. In the third no name has changed its
  // meaning, and reading works at once.
  const struct {
    const char *sql, *value;
    bool is_read;  // before the owner comes
  } cases[] = {
      {"ALTER TABLE parcels RENAME n TO t; ALTER TABLE parcels RENAME m TO n; "
       "ALTER TABLE parcels RENAME t TO m",
       "m = 2 AND n IS NULL", false},
      {"ALTER TABLE parcels DROP n; ALTER TABLE parcels ADD n int", "m = 2 AND n IS NULL", false},
      {"ALTER TABLE parcels RENAME m TO k", "k = 2 AND n IS NULL", true},
  };
  // Gives 0 if a row meets the condition. Otherwise it is the status of the first call that
  // failed, that of the fetch if no row was found.
  const auto count = [&](const char* where) {
    const char *column = "id", *table = "parcels";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), const_cast<char*>(where)};
    EXPECT_EQ(see(state), 0);
    int32_t status = GX_stream_query(stream_, 1, &column, &construct);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  for (const auto& [sql, value, is_read] : cases) {
    // Kept to compare with: an update that is refused must not have stored any part of the edit.
    const std::string before = store_.psql("SELECT * FROM kob_v1");
    store_.psql(sql);
    {
      const As user(*this, editor);
      EXPECT_EQ(count(value), is_read ? 0 : GXE_RELEASE_UNSUPPORTED) << sql;
      EXPECT_NE(update(state, a, {3, 30}), 0) << sql;
      GX_ERROR_A why{};
      GX_stream_get_ext_error(stream_, &why);
      EXPECT_NE(std::string(why.err_msg1).find("its owner must connect once"), std::string::npos)
          << why.err_msg1;
      EXPECT_EQ(store_.psql("SELECT * FROM kob_v1"), before);
    }
    // The owner connects and leaves again, which is enough to bring the columns of the changes in
    // line. From then on the editor works as before.
    GX_connection_free(new_connection());
    const As user(*this, editor);
    EXPECT_EQ(count(value), 0) << sql;
    EXPECT_EQ(update(state, a, {3, 30}), 0) << sql;
    // Makes the edit ready for the next case, as the update has changed it. The first letter of
    // the condition is the name of the column that has to hold 2.
    store_.psql("UPDATE kob_v1 SET n = NULL, " + std::string(value, 1) + " = 2");
  }
  drop(editor);
}

// PostgreSQL takes shapes of two coordinate systems for the same type. Until the edits are led into
// the new one, theirs would be read as places elsewhere on the earth.
TEST_F(PostgresqlVersions, ShowNoShapesOfAFormerSystem) {
  const int32_t a = insert(0, {1, 10});
  // The place is given in metres, and 500,000 is the middle of its zone, which lies at 9 degrees
  // east. After the change to degrees x must therefore be about 9.
  store_.psql(
      "ALTER TABLE parcels ADD COLUMN spot geometry(Point,25832); "
      "UPDATE parcels SET spot = ST_SetSRID(ST_Point(500000, 5400000), 25832)");
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  const std::string reader = new_user("reader");
  store_.psql("GRANT SELECT ON parcels TO " + reader);
  // Each call connects as the reader anew and so learns of the table as it is now. The result is
  // worked out before the user is destroyed and the former connection comes back.
  const auto count = [&](const char* where) {
    const As user(*this, reader);
    const char *column = "id", *table = "parcels";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), const_cast<char*>(where)};
    EXPECT_EQ(see(state), 0);
    int32_t status = GX_stream_query(stream_, 1, &column, &construct);
    if (!status) status = GX_stream_execute(stream_);
    return status ? status : GX_stream_fetch(stream_);
  };
  EXPECT_EQ(count("ST_X(spot) = 500000"), 0);
  // The rows of the table are converted, but the reader can't do that for the edits. Theirs would
  // still be 500,000, now taken for degrees.
  store_.psql(
      "ALTER TABLE parcels ALTER spot TYPE geometry(Point,4326) USING ST_Transform(spot, 4326)");
  EXPECT_EQ(count("true"), GXE_RELEASE_UNSUPPORTED);
  GX_connection_free(new_connection());
  EXPECT_EQ(count("ST_X(spot) BETWEEN 8.9 AND 9.1"), 0);
  // Heights change no place.
  store_.psql("ALTER TABLE parcels ALTER spot TYPE geometry(PointZ,4326) USING ST_Force3D(spot)");
  // Here the owner hasn't connected in between. The coordinate system is the same, so the reader
  // may go on.
  EXPECT_EQ(count("ST_X(spot) BETWEEN 8.9 AND 9.1"), 0);
  drop(reader);
}

// What the rows became by a USING is known to who has changed them. So he is told where to do the
// same for the edits.
TEST_F(PostgresqlVersions, GetATypeThatOnlyTheirOwnerCanGiveThem) {
  const int32_t a = insert(0, {1, 10});
  store_.psql("ALTER TABLE parcels ADD COLUMN since int DEFAULT 3");
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  // Kept in one text because the table and later its changes need precisely the same conversion.
  // The 3 becomes the third day after 2020-01-01, which is the 2020-01-04 that count looks for.
  const std::string change =
      " ALTER since DROP DEFAULT, ALTER since TYPE date USING date '2020-01-01' + since";
  store_.psql("ALTER TABLE parcels" + change);
  // Leaves the stream open, as the message of the failed call is read from it afterwards.
  const auto count = [&] {
    const char *column = "id", *table = "parcels";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table),
                                       const_cast<char*>("since = '2020-01-04'")};
    EXPECT_EQ(see(state), 0);
    int32_t status = GX_stream_query(stream_, 1, &column, &construct);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    return status;
  };
  EXPECT_NE(count(), 0);
  GX_ERROR_A why{};
  GX_stream_get_ext_error(stream_, &why);
  EXPECT_NE(std::string(why.err_msg1).find("Change public.kob_v1 by the ALTER TABLE"),
            std::string::npos)
      << why.err_msg1;
  GX_stream_close(stream_, 1);
  store_.psql("ALTER TABLE kob_v1" + change);
  EXPECT_EQ(count(), 0);
  GX_stream_close(stream_, 1);
}

// Between the look at them and the edit. A name that is another column by now would take its value
// to the former one.
TEST_F(PostgresqlVersions, NoticeColumnsThatChangeUnderAnEdit) {
  int32_t a = insert(0, {1, 10});
  store_.psql("ALTER TABLE parcels ADD COLUMN m int");
  give_versions();
  const int64_t state = edit(0);
  const char* column = "n";
  const int32_t value = 5;
  // The statement is prepared while the names still mean the old columns, then the SQL of another
  // session is run, and just then the edit is executed. This is the gap in which a change could go
  // unnoticed.
  const auto change = [&](const std::string& sql) {
    EXPECT_EQ(see(state), 0);
    EXPECT_EQ(GX_stream_update_row(stream_, "parcels", &a, 1, &column), 0);
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &value), 0);
    store_.psql(sql);
    const int32_t status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  EXPECT_EQ(change("ALTER TABLE parcels RENAME n TO t; ALTER TABLE parcels RENAME m TO n; ALTER "
                   "TABLE parcels RENAME t TO m"),
            GXE_SCHEMA_CHANGED);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_v1"), "0");
  // A new column gives no name another meaning, so the edit goes through. After the exchange above
  // n is the former m and gets 5, while m has the 1 of the row: "5|1".
  EXPECT_EQ(change("ALTER TABLE parcels ADD k int"), 0);  // which takes nothing from anybody
  EXPECT_EQ(store_.psql("SELECT n, m FROM kob_v1"), "5|1");
}

// Nobody has to wait for the owner: the edits get their columns with his rights, whoever merges.
TEST_F(PostgresqlVersions, AreMergedAfterOthersHaveRenamedAColumn) {
  store_.psql("ALTER TABLE parcels ALTER n TYPE integer");  // its domain might run functions
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_versions();
  const std::string editor = new_user("editor"), owner = new_user("owner");
  store_.psql("GRANT ALL ON parcels TO " + editor + "; GRANT CREATE ON SCHEMA public TO " + owner);
  // First the tables belong to the user of the fixture, then to a role without special rights. In
  // both rounds it is the editor who merges, though he owns neither.
  for (const bool is_of_superuser : {true, false}) {
    SCOPED_TRACE(is_of_superuser);
    if (!is_of_superuser)
      store_.psql("ALTER TABLE parcels OWNER TO " + owner + "; ALTER TABLE kob_v1 OWNER TO " +
                  owner);
    const int64_t theirs = edit(0);
    EXPECT_EQ(update(theirs, a, {3, 30}), 0);
    ASSERT_EQ(GX_state_close64(handle_, theirs), 0);
    const int64_t mine = edit(0);
    EXPECT_EQ(update(mine, b, {4, 40}), 0);
    ASSERT_EQ(GX_state_close64(handle_, mine), 0);
    {
      const As user(*this, editor);
      store_.psql("ALTER TABLE parcels RENAME n TO m");
      EXPECT_EQ(GX_state_merge64(handle_, theirs, mine, state_), 0) << last_error();
    }
    // The name is put back before the check, since the helper reads the column as n. The second
    // round needs it too.
    store_.psql("ALTER TABLE parcels RENAME m TO n");
    EXPECT_EQ(read(state_->state_id), (Rows{{a, {3, 30}}, {b, {4, 40}}}));
  }
  // The role owns parcels and its changes by now. DROP OWNED in drop would delete them together
  // with it.
  store_.psql("REASSIGN OWNED BY " + owner + " TO CURRENT_USER");
  drop(owner);
  drop(editor);
}

// Who looks at an older state of the database doesn't know what others have saved since.
TEST_F(PostgresqlVersions, StayWhereOthersHaveSavedThem) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  make_version("plan", 0);
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(run("SET default_transaction_isolation = 'repeatable read'"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // At this level the view of the database is fixed by the first query and not by the start of the
  // transaction. So this read makes sure that what follows is not seen by it.
  EXPECT_EQ(read(0).size(), 1u);
  // With the connections exchanged, the helpers work for the other session. The first stream is
  // put aside with its transaction still open and comes back when the exchange is undone.
  std::swap(handle_, other);
  GX_STREAM* const stream = stream_;
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "plan", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  GX_stream_free(stream_);
  stream_ = stream;
  std::swap(handle_, other);
  // In the old view the version "plan" is still at state 0, so the new state looks as if nobody
  // needed it. The call refuses to work in this transaction rather than delete the edits, and does
  // its work once it is over.
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_TRANSACTION_IN_PROGRESS);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  EXPECT_EQ(read(state), (Rows{{a, {2, 20}}}));
  GX_connection_free(other);
}

// For programs that know nothing of versions, in plain SQL.
TEST_F(PostgresqlVersions, AreChosenForAView) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  ASSERT_EQ(GX_table_create_mv_view(handle_, "parcels", "parcels_now"), 0);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {5, 50}), 0);
  make_version("My edits", state);
  EXPECT_EQ(number("SELECT n FROM parcels_now"), 1);
  EXPECT_EQ(GX_version_set_current_version(handle_, "My edits"), 0);
  EXPECT_EQ(number("SELECT n FROM parcels_now"), 5);
  EXPECT_EQ(GX_version_set_current_version(handle_, "nobody"), GXE_VERSION_NOT_FOUND);
  // The choice holds for the session that made it. This one has made none and sees DEFAULT, with n
  // = 1.
  EXPECT_EQ(store_.psql("SELECT n FROM parcels_now"), "1");
  // The same choice in plain SQL, in a session of its own. The name is found in spite of the
  // capitals, the function returns 0, and the view in the same session then shows 5.
  EXPECT_EQ(
      store_.psql("SELECT kob.kob_set_current_version('\"MY EDITS\"'); SELECT n FROM parcels_now"),
      "0\n5");
  EXPECT_EQ(GX_table_delete(handle_, "parcels"), 0);
  EXPECT_EQ(run("SELECT 1 FROM parcels_now"), GXE_TABLE_NOT_FOUND);
}

// Others may look for them there only as long as nobody has told them of the new name.
TEST_F(PostgresqlVersions, AreNotMissedWhereAClientHasRenamedTheirTable) {
  ASSERT_GT(insert(0, {1, 10}), 0);
  give_versions();
  const int64_t state = edit(0);
  // Hides the helper of the fixture, as here it is the status of the query itself that matters.
  const auto read = [&](const char* table) {
    EXPECT_EQ(see(state), 0);
    const char* column = "n";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), nullptr};
    return GX_stream_query(stream_, 1, &column, &construct);
  };
  ASSERT_EQ(GX_table_rename(handle_, "parcels", "former"), 0);
  // The name is free after the rename, and the new table has no edits. Asked for at a state, it
  // must be taken for the plain table it is and not for the one that had its name.
  store_.psql("CREATE TABLE parcels AS SELECT 7 AS id, 7 AS n");
  EXPECT_EQ(read("parcels"), 0) << last_error();
  // Now the registered name belongs to a table that the store doesn't know, since the right one
  // was dropped. Its rows must not be shown as if they were those of the state.
  store_.psql("DROP TABLE former; CREATE TABLE former AS TABLE parcels");
  EXPECT_EQ(read("former"), GXE_TABLE_NOT_REGISTERED);
}

// At a state the server writes what a view asks into its own SQL.
TEST_F(PostgresqlVersions, AreSeenByViewsWithAllWordsOfSql) {
  insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0);
  ASSERT_GT(insert(state, {2, 20}), 0);
  // There are two rows, and one of them exists just at the state, so a view that misses the edits
  // gives another number. ROLLUP (n) makes two groups and a total, which is 3. CUBE (n, id) makes
  // two for both columns, two for n, two for id and one total, which is 7.
  const std::pair<std::string, int64_t> kViews[] = {
      {"SELECT n, count(*) FROM parcels GROUP BY ROLLUP (n)", 3},
      {"SELECT n, id, count(*) FROM parcels GROUP BY CUBE (n, id)", 7},
      {"SELECT sum(n) OVER (ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW) FROM parcels", 2},
      {"SELECT LOCALTIMESTAMP(0), CURRENT_TIMESTAMP(0), CURRENT_TIME(0) FROM parcels", 2},
      {"SELECT xmlelement(name a, xmlattributes(n AS b)) FROM parcels", 2},
      {"SELECT n FROM parcels WHERE jsonb_build_object('a', n) ? 'a' AND n BETWEEN 2 AND 3", 1},
  };
  const char *columns[] = {"count(*)"}, *tables[] = {"seen"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  for (const auto& [query, rows] : kViews) {
    store_.psql("CREATE VIEW seen AS " + query);
    int64_t count = 0;
    ASSERT_EQ(see(state), 0);
    EXPECT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0) << query;
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_int64(stream_, 1, &count), 0);
    EXPECT_EQ(count, rows) << query;
    GX_stream_close(stream_, 1);
    store_.psql("DROP VIEW seen");
  }
}

// Whoever moves DEFAULT writes the histories of the tables that he may change. The others know of
// it when somebody comes who may.
TEST_F(PostgresqlVersions, HaveTheirPastWhoeverMovesDefault) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  ASSERT_EQ(run("CREATE TABLE secrets (text varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "secrets", "id", GX_ROWID_ENGINE, true), 0);
  for (const std::string table : {"parcels", "secrets"}) {
    ASSERT_EQ(kob::test::archive_table(handle_, table, table + "_past"), 0);
  }
  const int64_t state = edit(0);
  const char* column = "text";
  ASSERT_EQ(see(state), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "secrets", 1, &column), 0);
  ASSERT_EQ(GX_stream_set_string(stream_, 1, "deep"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  const std::string editor = new_user("editor");
  // What was edited in his version he may publish, also where he may not edit himself.
  store_.psql("GRANT ALL ON parcels TO " + editor +
              "; INSERT INTO kob_store.kob_versions (name, owner, flags, state_id, description, "
              "parent_version_id, creation_time) VALUES ('work', '" +
              editor + "', 0, 0, '', 1, 0); UPDATE kob_store.kob_versions SET state_id = " +
              std::to_string(state) + " WHERE name = 'work'");
  const auto move = [&](int64_t to) {
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    return GX_version_change_state64(handle_, version_, to);
  };
  int64_t next = 0;
  {
    const As user(*this, editor);
    // Descends from the state with the edit of secrets, so moving DEFAULT there publishes that
    // edit too, though this user has no right on its table.
    next = edit(state);
    ASSERT_EQ(update(next, a, {2, 20}), 0);
    ASSERT_EQ(GX_state_close64(handle_, next), 0);
    ASSERT_EQ(move(next), 0);
    EXPECT_EQ(run("SELECT 1 FROM secrets_past"), GXE_NO_PERMISSION);
  }
  // The value 1 has ended and 2 is the one that counts now: the first entry has an end before the
  // date that stands for none, the second hasn't.
  EXPECT_EQ(store_.psql("SELECT n, until < '9999-12-31' FROM parcels_past ORDER BY entry"),
            "1|t\n2|f");
  EXPECT_EQ(store_.psql("SELECT text FROM secrets_past"), "deep");
  const int64_t last = edit(next);
  ASSERT_EQ(GX_state_close64(handle_, last), 0);
  // One more move, to a state without new edits. What was written to the archives before must not
  // be written again, so there is still one entry for secrets and two for parcels.
  ASSERT_EQ(move(last), 0);
  EXPECT_EQ(store_.psql("SELECT text FROM secrets_past"), "deep");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM parcels_past"), "2");
  drop(editor);
}

// To an older transaction a table that was written anew since then looks empty, and it reads rights
// that were taken back.
TEST_F(PostgresqlVersions, LoseNothingToWhoSeesThePast) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "past"), 0);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {2, 20}), 0);
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "roads", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "roads", "old_roads"), 0);
  ASSERT_EQ(run("INSERT INTO roads (name) VALUES ('High Street')"), 0);
  const std::string stranger = new_user("stranger"),
                    as_stranger = "SET SESSION AUTHORIZATION " + stranger + "; ";
  store_.psql("GRANT INSERT ON roads TO " + stranger + "; GRANT SELECT ON parcels TO " + stranger +
              "; ALTER TABLE parcels ADD code uuid DEFAULT gen_random_uuid()");
  // A default that gives another value for each row makes PostgreSQL write the whole table anew.
  // Dropping the column leaves it with the columns it had. To a transaction with an older view the
  // table looks empty from then on.
  const auto written_anew = [](const std::string& table) {
    return "ALTER TABLE " + table + " ADD u uuid DEFAULT gen_random_uuid(); ALTER TABLE " + table +
           " DROP u";
  };
  // Each case has the login of the older transaction, what it tries to do, and what happens in
  // between. The work is put behind a SELECT, so the two that begin with "1;" complete it with a
  // number and then change roads.
  const struct {
    std::string user, work, meanwhile;
  } cases[] = {
      {as_stranger, "kob_store.kob_write_as_store(1)", written_anew("parcels")},
      {"", "kob_store.kob_follow_columns(1)", written_anew("parcels")},
      {"", "1; UPDATE roads SET name = 'Main Street'", written_anew("old_roads")},
      {"", "1; TRUNCATE roads", written_anew("roads")},
      {as_stranger, "kob_store.kob_share_as_administrator('parcels')",
       "REVOKE SELECT ON parcels FROM " + stranger},
      {as_stranger, "kob_store.kob_follow_names()", written_anew("kob_store.kob_registry")},
  };
  for (const auto& [user, work, meanwhile] : cases) {
    // pg_sleep is the first query, so the view is fixed before the second session makes its
    // change. With ON_ERROR_STOP at 0 the script goes on after a refusal to its COMMIT, which ends
    // the transaction either way.
    const kob::test::Sleeper older(
        store_, "\\set ON_ERROR_STOP 0\n" + user +
                    "BEGIN ISOLATION LEVEL REPEATABLE READ; SELECT pg_sleep(1); SELECT " + work +
                    "; COMMIT");
    store_.psql(meanwhile);
  }
  EXPECT_EQ(store_.psql("SELECT n FROM past WHERE until = '9999-12-31'"), "1");
  EXPECT_EQ(store_.psql("SELECT name FROM old_roads WHERE until = '9999-12-31'"), "High Street");
  EXPECT_EQ(store_.psql("SELECT name FROM roads"), "High Street");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_archives"), "2");
  // The right was taken back while the older transaction still saw it. It must not have been
  // passed on to the changes again.
  EXPECT_EQ(store_.psql("SELECT has_table_privilege('" + stranger + "', 'kob_v1', 'SELECT')"), "f");
  // With a present view the same call does its work. The new column has a random value in each
  // row, so the edit must have got that of its own row and not one newly made.
  store_.psql("SELECT kob_store.kob_follow_columns(1)");
  EXPECT_EQ(store_.psql("SELECT e.code = p.code FROM parcels p JOIN kob_v1 e USING (id)"), "t");
  drop(stranger);
}

// By an older transaction an edit would bring back what others that were written anew since then
// have changed, and a merge would leave these out.
TEST_F(PostgresqlVersions, LoseNoEditsToWhoDoesntSeeThem) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const int64_t state = edit(0), next = edit(state);
  ASSERT_EQ(GX_state_create64(handle_, state_, 0, state_), 0);
  const int64_t other = state_->state_id;
  ASSERT_EQ(GX_state_close64(handle_, other), 0);
  // Gives the state an edit with n = 2, while the table has n = 1. The next state inherits it,
  // which makes it visible from where an update there has taken the rest of its row.
  store_.psql("INSERT INTO kob_v1 SELECT " + std::to_string(state) +
              ", 0, id, 2, place FROM parcels");
  ASSERT_EQ(GX_connection_set_isolation_level(handle_, 5), 0);
  const char* column = "place";
  for (const bool are_seen : {false, true}) {
    const int32_t wanted = are_seen ? 0 : GXE_TRANSACTION_IN_PROGRESS;
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    // The query fixes what this transaction sees. In the first round the changes are written anew
    // right after it, so they look empty; in the second they are left alone and the same calls
    // must succeed.
    ASSERT_EQ(number("SELECT 1"), 1);
    if (!are_seen)
      store_.psql(
          "ALTER TABLE kob_v1 ADD u uuid DEFAULT gen_random_uuid(); ALTER TABLE kob_v1 DROP u");
    ASSERT_EQ(see(next), 0);
    // Changes the place alone, so n has to come from what the state shows. Without the edit it
    // would be the 1 of the table, stored as if somebody had set it back.
    ASSERT_EQ(GX_stream_update_table(stream_, "parcels", 1, &column, nullptr), 0);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, nullptr), 0);
    EXPECT_EQ(GX_stream_execute(stream_), wanted);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    EXPECT_EQ(GX_state_merge64(handle_, other, state, state_), wanted);
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  }
  EXPECT_EQ(store_.psql("SELECT DISTINCT id, n FROM kob_v1"), std::to_string(a) + "|2");
  // One edit at the first state, one from the update at the next and one at the merged state. The
  // refused round has left nothing, and all three have n = 2.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_v1"), "3");
}

// While the state is read and changed another program exchanges the table with a second one: nobody
// gets rows of both, or stores those of one in the other.
TEST_F(PostgresqlVersions, AreNeverMixedWithThoseOfAnotherTable) {
  const int32_t a = insert(0, {1, 10});
  insert(0, {2, 20});
  give_versions();
  store_.psql(
      "CREATE TABLE lots (LIKE parcels INCLUDING ALL); INSERT INTO lots SELECT * FROM parcels");
  // Marks the rows of this table: they have the same ids and numbers as those of parcels, but no
  // place. An edit that was made from one of them can be told by that.
  store_.psql("UPDATE lots SET place = NULL");
  ASSERT_EQ(register_table(handle_, "lots", "id", GX_ROWID_ENGINE, true), 0);
  const int64_t state = edit(0);
  ASSERT_EQ(update(state, a, {3, 30}), 0);
  // Exchanges the names of the two tables by way of a third. Run a second time, it puts them back.
  const std::string exchange =
      "ALTER TABLE parcels RENAME TO x; ALTER TABLE lots RENAME TO parcels; ALTER TABLE x RENAME "
      "TO "
      "lots; ";
  const char *column = "n", *tables[] = {"parcels"};
  const GX_SQL_CONSTRUCT_A parcels{1, const_cast<char**>(tables), nullptr};
  ASSERT_EQ(see(state), 0);
  ASSERT_EQ(GX_stream_query(stream_, 1, &column, &parcels), 0);
  store_.psql(exchange);
  // The name led to one table when the query was prepared and to another by now. The call reports
  // that and returns no rows.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SCHEMA_CHANGED);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  store_.psql(exchange);
  {
    // Back again when the edit has waited: it is one of the right table, or refused.
    const kob::test::Sleeper other(
        store_,
        "BEGIN; " + exchange + "SELECT pg_sleep(0.3); COMMIT; BEGIN; " + exchange + "COMMIT");
    const int32_t n = 4;
    ASSERT_EQ(see(state), 0);
    // May have to wait for the other session, which keeps the tables locked while they are
    // exchanged. Depending on the moment it succeeds or is refused, and both are right.
    int32_t status = GX_stream_update_table(stream_, "parcels", 1, &column, "id > 1");
    if (!status) status = GX_stream_set_integer(stream_, 1, &n);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_TRUE(status == 0 || status == GXE_SCHEMA_CHANGED) << status;
    GX_stream_close(stream_, 1);
  }
  // What matters in either case: no row of the second table, which would have no place, was stored
  // among the edits of the first.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_v1 WHERE place IS NULL"), "0");
}

// A login gets another name while its program is connected, and then its private work.
TEST_F(PostgresqlVersions, FollowALoginThatIsRenamed) {
  const int32_t a = insert(0, {1, 10});
  give_versions();
  const std::string bert = new_user("bert"), berta = bert + "a";
  // new_user clears the first name only. A role with the second one may be left from an earlier
  // run and would make the rename fail.
  store_.psql("DROP ROLE IF EXISTS " + berta + "; GRANT ALL ON parcels TO " + bert);
  int64_t state = 0;
  {
    const As user(*this, bert);
    state = edit(0);
    ASSERT_EQ(update(state, a, {2, 20}), 0);
    ASSERT_EQ(GX_state_close64(handle_, state), 0);
    ASSERT_EQ(GX_versioninfo_set_access(version_, 2), 0);
    make_version("work", state);
    // To hand a version to somebody else is not up to its owner, so this is refused. The
    // administrator does it below.
    GX_versioninfo_set_owner(version_, "postgres");
    EXPECT_EQ(GX_version_alter(handle_, version_), GXE_NO_PERMISSION);
    store_.psql("ALTER ROLE " + bert + " RENAME TO " + berta);
    // The session was opened under the former name, and what it wrote now would belong to a login
    // that no longer exists. It is told to connect again.
    EXPECT_EQ(GX_state_new_edit64(handle_, state_, state, state_), GXE_NO_PERMISSION);
    EXPECT_NE(last_error().find("connects again"), std::string::npos) << last_error();
  }
  // The version is still listed under the former name of its owner. Once it has been given to the
  // new one, the login finds it as "work" again.
  ASSERT_EQ(GX_version_get_info(handle_, (bert + ".work").c_str(), version_), 0);
  GX_versioninfo_set_owner(version_, berta.c_str());
  ASSERT_EQ(GX_version_alter(handle_, version_), 0);
  {
    const As user(*this, berta);
    ASSERT_EQ(GX_version_get_info(handle_, "work", version_), 0);
    const int64_t next = edit(version_->state_id);
    EXPECT_EQ(read(next).at(a), (Parcel{2, 20}));
    ASSERT_EQ(update(next, a, {3, 30}), 0);
    ASSERT_EQ(GX_state_close64(handle_, next), 0);
    EXPECT_EQ(GX_version_change_state64(handle_, version_, next), 0);
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    EXPECT_EQ(GX_version_change_state64(handle_, version_, next), 0) << last_error();
  }
  drop(berta);
}

// What a colleague is just writing can't be seen before he commits.
TEST_F(PostgresqlVersions, EndWithWhatOthersAreWriting) {
  give_versions();
  const int64_t state = edit(0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  // A connection of its own, because the first one is kept by the open transaction while the
  // second thread does its work.
  GX_CONNECTION* const admin = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  insert(state, {1, 10});
  // With launch::async the call starts in a thread of its own at once. Left to the library it
  // might be put off until get, and wait_for would not return a timeout.
  auto end = std::async(std::launch::async, [&] {
    return GX_registration_make_single_version(admin, "DEFAULT", "parcels");
  });
  // Still running after 300 ms means that it waits for the writer. If it went on without him, the
  // row that he commits afterwards would belong to a state that has been done away with.
  EXPECT_EQ(end.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(end.get(), 0);
  // The row was committed while the call was waiting, and it has found its way into the table
  // itself.
  EXPECT_EQ(read(0).size(), 1u);
  GX_connection_free(admin);
}

}  // namespace
