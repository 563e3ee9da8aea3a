// SQL on tables that are called alike, in the store, in the session and in files beside it: each
// name means the table that SQLite finds.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "kob/column_spatial_index.h"
#include "kob/table_branches.h"
#include "tests/support/archive.h"
#include "tests/support/raster_table.h"

namespace {

// Runs SQL through the server's client API against SQLite files that are attached to one session,
// and checks results, refusals and what is left in each file. Plain SQLite connections prepare
// files, stand in for other programs and read back what was stored. The fixtures build on one
// another: AttachedStores makes and attaches files and can swap its connection for one to another
// file, WholeStores adds tables with layers, histories, versions, branches and a text index, and
// AttachedImages does the like for rasters. Most steps depend on the rows that earlier steps left,
// so their order within a test matters.
class AttachedStores : public kob::test::Store {
 protected:
  void SetUp() override {
    KOB_ONLY_SQLITE("which has one file for each of them");
    // A fatal failure in the base's SetUp only leaves that function. The wrapper ends this one
    // too.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  }
  // A store beside the first one, with whatever another program has made in it.
  void attach(const std::string& name, const std::string& sql) {
    // The name serves both as file name and as schema name, so a test can work out the path again
    // as folder_.file(name) + ".db" and open the file behind the session's back.
    const std::string path = folder_.file(name.c_str()) + ".db";
    // The file is filled and closed before it is attached, so the session meets its tables as
    // finished work of somebody else and holds no lock on it meanwhile.
    write_into(path, sql);
    ASSERT_EQ(run(("ATTACH '" + path + "' AS " + name).c_str()), GXE_SUCCESS);
  }
  // Takes several statements divided by semicolons, since sqlite3_exec runs them in turn and stops
  // at the first that fails. It opens a connection of its own, so the session sees the changes
  // only once they are committed, and a file that doesn't exist yet is created.
  static void write_into(const std::string& path, const std::string& sql) {
    sqlite3* database = nullptr;
    ASSERT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(database);
    sqlite3_close(database);
  }
  // What each row of a result says, as SQLite itself has it.
  static std::string read_from(const std::string& path, const char* sql) {
    // Collects the first column of each row, with a line break behind it. Queries must put all
    // they want to compare into that one column, and it must not be NULL, because a string is
    // built from the bare pointer.
    std::string rows;
    sqlite3* database = nullptr;
    EXPECT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
    const auto add = [](void* all, int, char** row, char**) {
      *static_cast<std::string*>(all) += std::string(row[0]) + "\n";
      // Anything but zero would make sqlite3_exec stop with an error.
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(database, sql, add, &rows, nullptr), SQLITE_OK);
    sqlite3_close(database);
    return rows;
  }
  // In the store that a file is by itself.
  void within(const std::string& path, const std::function<void()>& act) {
    // Exchanges the fixture's own connection and stream for new ones to the other file, so helpers
    // that use handle_ and stream_ work there without knowing of it. Afterwards both are put back,
    // the stream being freed before the connection that it belongs to. An ASSERT that fails inside
    // `act` leaves only the lambda, so the exchange is still undone.
    GX_CONNECTION* const handle = std::exchange(handle_, connect("kob:sqlite:" + path, ""));
    // Kept by hand, because GX_stream_create writes the new stream over the member.
    GX_STREAM* const stream = stream_;
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    act();
    GX_stream_free(std::exchange(stream_, stream));
    GX_connection_free(std::exchange(handle_, handle));
  }
  // The table stays empty. Tests that use it learn from the references of the layers alone, not
  // from any shape, whether a statement is accepted.
  void make_layer_at(const std::string& path, const std::string& table, int32_t system) {
    within(path, [&] {
      ASSERT_EQ(run(("CREATE TABLE " + table + " (id integer)").c_str()), GXE_SUCCESS);
      GX_COORDREF* reference = nullptr;
      ASSERT_EQ(GX_coordref_create(&reference), GXE_SUCCESS);
      ASSERT_EQ(GX_coordref_set_by_id(reference, system), GXE_SUCCESS);
      // Widens character by character, which is right for ASCII names only.
      const std::u16string name(table.begin(), table.end());
      EXPECT_EQ(make_layer(name, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK, reference), GXE_SUCCESS);
      GX_coordref_free(reference);
    });
  }
};

constexpr int32_t kMetres = 25832, kDegrees = 4326;
// The same two days as in kTexts, but stored as numbers: 2019-05-01 is 2458604.5 here and ten
// characters of text there. A literal that was fitted to the wrong one of the two tables finds
// nothing or is stored in the wrong form.
constexpr char kDates[] =
    "CREATE TABLE visits (id integer, seen realdate); INSERT INTO visits VALUES "
    "(1, julianday('2019-05-01')), (2, julianday('2021-01-31'))";
constexpr char kTexts[] =
    "CREATE TABLE visits (id integer, seen text); INSERT INTO visits VALUES "
    "(1, '2019-05-01'), (2, '2021-01-31')";

TEST_F(AttachedStores, HaveTablesOfOneName) {
  // The second turn gives each name the form that the other had in the first. Whatever the session
  // remembered about north.visits or south.visits is then wrong.
  const struct { const char *north, *south; } stores[] = {{kDates, kTexts}, {kTexts, kDates}};
  for (const auto& made : stores) {
    attach("north", made.north);
    attach("south", made.south);
    for (const std::string place : {"north", "south"}) {
      const std::string table = place + ".visits", count = "SELECT count(*) FROM " + table;
      EXPECT_EQ(number(count + " WHERE seen = '2021-01-31'"), 1) << place;
      // Both sides come from the same table, so neither value needs to be converted, and both rows
      // match themselves.
      EXPECT_EQ(number(count + " WHERE seen IN (SELECT v.seen FROM " + table + " v)"), 2) << place;
      EXPECT_EQ(run(("INSERT INTO " + table + " VALUES (3, '2021-04-01')").c_str()), GXE_SUCCESS);
      EXPECT_EQ(run(("UPDATE " + table + " SET seen = '2021-04-02' WHERE id = 3").c_str()), 0);
      EXPECT_EQ(run(("DELETE FROM " + table + " WHERE seen < '2020-01-01'").c_str()), GXE_SUCCESS);
      // Row 3 was added and row 1, of 2019, deleted. That leaves ids 2 and 3, so 2 * 10 + 3 = 23.
      EXPECT_EQ(number("SELECT min(id) * 10 + max(id) FROM " + table), 23) << place;
      // SQLite's date() takes Julian day numbers as well as ISO text, so one query reads back
      // either form.
      EXPECT_EQ(first_text("SELECT CAST(date(seen) AS text) FROM " + table + " WHERE id = 3"),
                "2021-04-02")
          << place;
    }
    // The same words mean the other file from now on.
    ASSERT_EQ(run("DETACH north"), GXE_SUCCESS);
    ASSERT_EQ(run("DETACH south"), GXE_SUCCESS);
    // The next turn creates tables of the same names in files of the same names, which would fail
    // if these were still there.
    for (const char* name : {"north", "south"}) std::filesystem::remove(folder_.file(name) + ".db");
  }
}

TEST_F(AttachedStores, ComeBehindTheSessionAndTheStore) {
  // The name is never qualified. SQLite looks for it in temp, then in main, then in the attached
  // files, and the numbers of matching rows are chosen to tell which table answered: 0 for temp, 2
  // for main, 1 for north.
  const std::string question = "SELECT count(*) FROM visits WHERE seen < '2020-01-01'";
  attach("north", kTexts);
  EXPECT_EQ(number(question), 1);
  ASSERT_EQ(run("CREATE TABLE main.visits (seen realdate)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO visits VALUES ('2018-01-01'), ('2018-01-02'), ('2022-01-01')"), 0);
  EXPECT_EQ(number(question), 2);
  ASSERT_EQ(run("CREATE TEMP TABLE visits (seen text)"), GXE_SUCCESS);
  EXPECT_EQ(number(question), 0);
  // An unqualified DROP follows the same order, so it takes the temporary table and uncovers the
  // one in main. The next one takes that and uncovers north's.
  ASSERT_EQ(run("DROP TABLE visits"), GXE_SUCCESS);
  EXPECT_EQ(number(question), 2);
  ASSERT_EQ(run("DROP TABLE visits"), GXE_SUCCESS);
  EXPECT_EQ(number(question), 1);
}

// A view shows the tables of its own file, and is the one that its name finds.
TEST_F(AttachedStores, ShowWhatTheirViewsMean) {
  // The day is the result of an expression and so has no declared type in the view. How a literal
  // must be compared with it follows only from the column beneath, which is a realdate in north
  // and a date in main.
  const std::string old = " AS SELECT id, coalesce(seen, seen) AS day FROM visits";
  attach("north", std::string(kDates) + "; CREATE VIEW apart" + old);
  ASSERT_EQ(run("CREATE TABLE main.visits (id integer, seen date)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO visits VALUES (1, '2019-05-01'), (2, '2021-01-31')"), GXE_SUCCESS);
  ASSERT_EQ(run(("CREATE VIEW main.days" + old).c_str()), GXE_SUCCESS);
  // One of the two days lies before 2020 and one is the last of January 2021, so each condition
  // finds one row. A literal in the wrong form would find none or both.
  const auto expect_one = [&](const char* view) {
    const std::string count = "SELECT count(*) FROM " + std::string(view);
    EXPECT_EQ(number(count + " WHERE day < '2020-01-01'"), 1) << view;
    EXPECT_EQ(number(count + " WHERE day = '2021-01-31'"), 1) << view;
  };
  for (const char* view : {"days", "main.days", "apart", "north.apart"}) expect_one(view);
  // It is empty and hides main's table from unqualified names. A view in main or north that read
  // it would count 0 instead of 1.
  ASSERT_EQ(run("CREATE TEMP TABLE visits (id integer, seen varchar(30))"), GXE_SUCCESS);
  for (const char* view : {"days", "main.days", "apart", "north.apart"}) expect_one(view);
  ASSERT_EQ(run("INSERT INTO temp.visits VALUES (1, '2019-05-01'), (2, '2021-01-31')"), 0);
  // From here on plain `days` is this view, which reads the temporary table, while main.days goes
  // on reading main's.
  ASSERT_EQ(run(("CREATE TEMP VIEW days" + old).c_str()), GXE_SUCCESS);
  for (const char* view : {"days", "main.days", "temp.days"}) expect_one(view);
}

// Others exchange a table. What is written there, and compared, then fits the new one, also where
// it had to wait for them.
TEST_F(AttachedStores, AreReadAndWrittenAsTheirTablesAreNow) {
  attach("north", kDates);
  const std::string
      north = folder_.file("north") + ".db",
      insert = "INSERT INTO north.visits VALUES (3, '2021-04-01')",
      find = "SELECT count(*) FROM north.visits WHERE seen IN ('2021-01-31', '2021-04-01')";
  // Lets the session meet the table in its first form, with numbers for days, before anybody
  // exchanges it.
  ASSERT_EQ(run(insert.c_str()), GXE_SUCCESS);
  ASSERT_EQ(number(find), 2);
  // Lies in the session's main store, where a second connection can test whether the session has
  // locked more than the attached file.
  ASSERT_EQ(run("CREATE TABLE main.counts (n integer)"), GXE_SUCCESS);
  // A connection apart from the session's. What it can write shows which locks the session holds.
  GX_CONNECTION* const writer = new_connection();
  for (const char* begin : {"", "BEGIN", "BEGIN IMMEDIATE"})
    for (int turn = 0; turn < 4; ++turn) {
      // Even turns make the table with texts, odd ones with numbers. The table begins with
      // numbers, and each round of four ends with them, so each exchange really changes the form.
      const char* const made = turn % 2 ? kDates : kTexts;
      // Turns 0 and 1 commit the exchange before the insert starts, turns 2 and 3 while it is on
      // its way.
      const bool waits = turn >= 2;
      SCOPED_TRACE(std::string(begin) + (waits ? " waits for " : " comes behind ") + made);
      sqlite3* other = nullptr;
      ASSERT_EQ(sqlite3_open(north.c_str(), &other), SQLITE_OK);
      sqlite3_busy_timeout(other, 10'000);  // the one who waits looks at the file, too
      // Leaves the transaction open with the write lock held. Until COMMIT, others see the old
      // table in the file.
      const std::string exchange = std::string("BEGIN IMMEDIATE; DROP TABLE visits; ") + made;
      ASSERT_EQ(sqlite3_exec(other, exchange.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
      const auto commit = [&] {
        EXPECT_EQ(sqlite3_exec(other, "COMMIT", nullptr, nullptr, nullptr), SQLITE_OK);
      };
      if (!waits) commit();
      // It has to be a thread of its own: in turns 2 and 3 the insert can go on only after the
      // commit that the main thread makes. A deferred task would not start before get().
      std::future<int32_t> written = std::async(std::launch::async, [&] {
        const int32_t status = *begin ? run(begin) : GXE_SUCCESS;
        // The first status that isn't zero is returned, so a BEGIN that failed isn't hidden by the
        // insert.
        return status ? status : run(insert.c_str());
      });
      // Gives the thread time to run into the lock. Should it be slower than that, it merely finds
      // the new table, and the same results are expected.
      if (waits) std::this_thread::sleep_for(std::chrono::milliseconds(50));
      if (waits) commit();
      EXPECT_EQ(written.get(), GXE_SUCCESS);
      // SQLite's BEGIN IMMEDIATE takes the write lock of the main store along with those of the
      // attached files, so there the second connection would be turned away. In the other two
      // cases an insert into north must leave main writable.
      if (begin != std::string("BEGIN IMMEDIATE"))  // the store is free
        EXPECT_EQ(run(writer, "INSERT INTO counts VALUES (1)"), GXE_SUCCESS);
      // Has to come before the file is read by a connection of its own, which can't see rows that
      // aren't committed.
      GX_connection_commit_transaction(handle_);
      sqlite3_close(other);
      // One row came with the exchange and one from the insert. Both are found only if the
      // literals are fitted to the table as it is now.
      EXPECT_EQ(number(find), 2);  // with one that they have written
      // DISTINCT gives a single line only if all three rows have the same form: ten characters
      // such as 2021-04-01, or a number of nine such as 2458604.5. A literal stored unconverted
      // among numbers would add a second line.
      EXPECT_EQ(read_from(north, "SELECT DISTINCT typeof(seen) || length(seen) FROM visits"),
                made == kTexts ? "text10\n" : "real9\n");
    }
  GX_connection_free(writer);
}

// Whoever has read a file has its rows as they were then, and could write there no more.
TEST_F(AttachedStores, AreLeftToOthersUntilTheyAreNamed) {
  for (const char* name : {"north", "south"})
    ASSERT_NO_FATAL_FAILURE(
        attach(name, "PRAGMA journal_mode = WAL; CREATE TABLE visits (id integer)"));
  // Opens the transaction without reading any file. SQLite takes its view of a file when a
  // statement first uses it.
  ASSERT_EQ(run("BEGIN"), GXE_SUCCESS);
  ASSERT_EQ(number("SELECT count(*) FROM north.visits"), 0);
  ASSERT_EQ(run("INSERT INTO north.visits VALUES (1)"), GXE_SUCCESS);
  // Commits to south while the session's transaction is open. Had one of the earlier statements
  // already read south, the session would hold a snapshot older than this row, and in WAL mode
  // SQLite refuses to write from such a one.
  write_into(folder_.file("south") + ".db", "INSERT INTO visits VALUES (2)");
  EXPECT_EQ(run("INSERT INTO south.visits VALUES (3)"), GXE_SUCCESS);
  EXPECT_EQ(run("COMMIT"), GXE_SUCCESS);
}

TEST_F(AttachedStores, ShowTheColumnsThatTheyHaveNow) {
  attach("north", kDates);
  // The second change takes back the first, so the session must notice a column that comes as well
  // as one that goes.
  for (const char* change : {"ADD COLUMN paid integer", "DROP COLUMN paid"}) {
    // Makes the session know the columns as they are before the other connection alters them.
    ASSERT_EQ(run("SELECT * FROM north.visits"), GXE_SUCCESS);
    write_into(folder_.file("north") + ".db", std::string("ALTER TABLE visits ") + change);
    EXPECT_EQ(run("SELECT * FROM north.visits"), GXE_SUCCESS) << change;
  }
}

TEST_F(AttachedStores, AreDescribedWhileOthersWriteThere) {
  attach("north", "CREATE TABLE visits (name varchar(20)); INSERT INTO visits VALUES ('Thun')");
  // The session has read the table's description once while the file was free.
  ASSERT_EQ(run("SELECT name FROM north.visits"), GXE_SUCCESS);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open((folder_.file("north") + ".db").c_str(), &other), SQLITE_OK);
  // In a file with a rollback journal this keeps other connections from reading, even the schema.
  // Preparing, which has to know the type of the column, must therefore manage without waiting for
  // the file.
  ASSERT_EQ(sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr), SQLITE_OK);
  EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT name FROM north.visits"), GXE_SUCCESS);
  // Closing without COMMIT rolls back and gives up the lock. Executing needs the rows, so this
  // must come first.
  sqlite3_close(other);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// The server doesn't look through the whole store for each name in its own statements.
TEST_F(AttachedStores, HoldUpNobodyWhoEditsBesideManyTables) {
  std::string columns = "name text";
  // With the name these are 21 columns, so the statements that the server makes for an edit
  // contain many names to look up.
  for (int i = 0; i < 20; ++i) columns += ", n" + std::to_string(i) + " integer";
  ASSERT_EQ(run(("CREATE TABLE towns (" + columns + ")").c_str()), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO towns (name) VALUES ('Thun')"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  // One transaction for all 6000 tables, since a commit for each would take far longer.
  std::string tables = "BEGIN;";
  for (int i = 0; i < 6000; ++i) tables += "CREATE TABLE visits_" + std::to_string(i) + " (id);";
  // sizeof counts the closing zero of the literal, so one less is the length of the prefix, and
  // what remains of the instance is the path of the file.
  write_into(store_.instance().substr(sizeof "kob:sqlite:" - 1), tables + "COMMIT");
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  // Each of the five edits makes a new state from the last one, as `state` is both parent and
  // result, and updates the same row in it. std::clock counts processor time, so waiting for the
  // disk weighs little.
  const auto time_of_edits = [&] {
    const char* name[] = {"name"};
    const std::clock_t start = std::clock();
    for (int i = 0; i < 5; ++i) {
      EXPECT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_set_state64(stream_, state->state_id, -1, 0), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_update_table(stream_, "towns", 1, name, "id = 1"), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_set_string(stream_, 1, "Bern"), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    }
    return std::clock() - start;
  };
  time_of_edits();  // the first one reads the new tables
  const std::clock_t usual = time_of_edits();
  attach("north", "CREATE TABLE visits (id integer)");
  // The first round after attaching may have to read schemas anew. Only the one after it is
  // compared.
  time_of_edits();
  // A wide margin against the noise of a busy machine. A search through 6000 tables for each name
  // would go far beyond it.
  EXPECT_LT(time_of_edits(), 4 * usual);
  GX_stateinfo_free(state);
}

// A trigger with a name of the server's is none of its own. By REPLACE it would not even run.
TEST_F(AttachedStores, ReachNothingElseWithRowsThatAreReplaced) {
  ASSERT_EQ(run("CREATE TABLE secret (id integer)"), GXE_SUCCESS);
  // The UNIQUE name makes a second 'elm' push out row 1. The trigger names `secret`, which is only
  // in the main store, so a run of it that could reach there would leave a row to count.
  attach("north",
         "CREATE TABLE trees (id INTEGER PRIMARY KEY, name text UNIQUE); INSERT INTO trees VALUES "
         "(1, 'elm'); CREATE TABLE old (id integer); CREATE TRIGGER kob_delete_1 AFTER DELETE ON "
         "trees BEGIN DELETE FROM old WHERE id = OLD.id; INSERT INTO secret VALUES (OLD.id); END");
  EXPECT_EQ(run("REPLACE INTO north.trees (name) VALUES ('elm')"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM secret"), 0);
}

// What they name lies in their own file. So this stays whole where it is opened by itself, and
// there its triggers follow its tables.
TEST_F(AttachedStores, HaveViewsTriggersAndIndexesOfTheirOwn) {
  // Left open after the last column name, so that the type of `day` can be added to fit the file
  // that it is for.
  const std::string log = "; CREATE TABLE log (id integer, day ";
  const struct { const char *ours, *theirs; } stores[] = {{kDates, kTexts}, {kTexts, kDates}};
  // Main and north always hold the two different forms. A name in a north view or trigger that was
  // taken for main's table would get its literals in the wrong form.
  for (const auto& [ours, theirs] : stores) {
    // Compares addresses, which is enough because `ours` and `theirs` point at the two constants
    // themselves.
    write_into(path_, ours + log + (ours == kDates ? "realdate)" : "text)"));
    attach("north", theirs + log + (theirs == kDates ? "realdate)" : "text)"));
    for (const char* sql :
         {"CREATE VIEW north.old AS SELECT id FROM visits WHERE seen < '2020-01-01'",
          "CREATE VIEW north.oldest (id) AS SELECT north.visits.id FROM north.visits WHERE seen = "
          "(SELECT min(seen) FROM visits) AND seen < '2020-01-01'",
          "CREATE TRIGGER IF NOT EXISTS north.follow AFTER INSERT ON north.visits WHEN new.seen < "
          "'2020-01-01' BEGIN INSERT INTO log SELECT id, seen FROM north.visits WHERE seen < "
          "'2019-01-01'; END",
          "CREATE UNIQUE INDEX north.once ON visits (id) WHERE seen < '2020-01-01'",
          "INSERT INTO north.visits VALUES (3, '2018-03-04'), (3, '2022-03-04')"})
      EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
    // Without its qualifier, `log` would mean the common table expression and no longer the table
    // in north, so the view must not be made.
    EXPECT_NE(run("CREATE VIEW north.lost AS WITH log AS (SELECT 1) SELECT * FROM north.log"), 0);
    // Row 1 of 2019 and the new row 3 of 2018 lie before 2020: 1 + 3 = 4. The two rows with id 3
    // can stand side by side because the unique index covers only days before 2020.
    EXPECT_EQ(number("SELECT sum(id) FROM north.old"), 4);
    ASSERT_EQ(run("DETACH north"), GXE_SUCCESS);
    // The next turn makes both tables again in this same file, with the forms exchanged.
    write_into(path_, "DROP TABLE visits; DROP TABLE log");

    const std::string north = folder_.file("north") + ".db";
    // Now north is the main store of a session and the name `north` means nothing. Definitions
    // that had kept it would fail here.
    within(north, [&] {
      EXPECT_EQ(number("SELECT sum(id) FROM old"), 4);
      EXPECT_EQ(number("SELECT id FROM oldest"), 3);
      // Row 3 of 2018 is already in the partial unique index, and this day lies before 2020 too,
      // so the index refuses it.
      EXPECT_NE(run("INSERT INTO visits VALUES (3, '2018-03-05')"), 0);
      // The trigger ran for the row of 2018 alone, as the one of 2022 doesn't fulfil its WHEN. The
      // refused insert just before has left nothing in the log either.
      EXPECT_EQ(number("SELECT sum(id) FROM log WHERE day = '2018-03-04'"), 3);
      // The log comes back with another type for its days, and visits gets one more column. The
      // trigger, made before both, has to write days that fit the new log.
      for (const char* sql : {"DROP TABLE log", "CREATE TABLE log (id integer, day timestamp)",
                              "ALTER TABLE visits ADD COLUMN n integer",
                              "INSERT INTO visits VALUES (5, '2017-01-02', 0)"})
        EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
      // The insert of row 5 makes the trigger copy all visits before 2019, which are rows 3 and 5,
      // into the new, empty log: 3 + 5 = 8.
      EXPECT_EQ(number("SELECT sum(id) FROM log WHERE day IN ('2018-03-04', '2017-01-02')"), 8);
    });
    std::filesystem::remove(north);
  }
}

// Shapes of another reference would lie somewhere else, also where the first statement of a session
// brings them.
TEST_F(AttachedStores, KeepTheirShapesApart) {
  const std::string beside = folder_.file("land") + ".db";
  // The names are crossed on purpose: `utm` is in metres in the store and in degrees in land, and
  // `degrees` the other way round. Looking up a reference by the bare table name gives the wrong
  // answer for each qualified case below.
  make_layer_at(path_, "utm", kMetres);
  make_layer_at(path_, "degrees", kDegrees);
  make_layer_at(beside, "utm", kDegrees);
  make_layer_at(beside, "degrees", kMetres);
  const struct {
    const char *into, *from;
    // True where the references of source and target differ. For example, land.utm from main's
    // degrees has degrees on both sides and passes, though the names differ.
    bool is_refused;
  } cases[] = {{"utm", "degrees", true},       {"utm", "land.utm", true},
               {"utm", "land.degrees", false}, {"land.utm", "utm", true},
               {"land.utm", "degrees", false}, {"utm", "(SELECT shape FROM land.utm) x", true}};
  for (const auto& c : cases) {
    // A new session for each case, so that the insert is the first statement after ATTACH and
    // nothing learnt before can help it.
    GX_CONNECTION* const session = new_connection();
    ASSERT_EQ(run(session, "ATTACH '" + beside + "' AS land"), GXE_SUCCESS);
    const std::string sql =
        "INSERT INTO " + std::string(c.into) + " (shape) SELECT shape FROM " + c.from;
    EXPECT_EQ(run(session, sql), c.is_refused ? GXE_DBMS_ERROR : GXE_SUCCESS) << sql;
    GX_connection_free(session);
  }
  // A copy of the session knows where its shapes lie.
  {
    GX_CONNECTION* const session = new_connection();
    ASSERT_EQ(run(session, "ATTACH '" + beside + "' AS land"), GXE_SUCCESS);
    // The temporary table has no layer of its own. That its shapes are in degrees can be known
    // only from where they were copied.
    ASSERT_EQ(run(session, "CREATE TEMP TABLE stage AS SELECT * FROM land.utm"), GXE_SUCCESS);
    EXPECT_EQ(run(session, "INSERT INTO utm SELECT * FROM stage"), GXE_DBMS_ERROR);
    EXPECT_EQ(run(session, "INSERT INTO degrees SELECT * FROM stage"), GXE_SUCCESS);
    GX_connection_free(session);
  }
  // What a trigger writes lies in its own file, whatever the store calls so.
  make_layer_at(path_, "copies", kMetres);
  // Both stores have `copies` in metres, so the outcome turns on the table that the trigger
  // belongs to.
  make_layer_at(beside, "copies", kMetres);
  ASSERT_EQ(run(("ATTACH '" + beside + "' AS land").c_str()), GXE_SUCCESS);
  // Land's utm is in degrees and doesn't fit, land's degrees is in metres and does. By main's
  // tables of these names it would be the reverse. As the first trigger is refused, its name is
  // free for the second.
  for (const auto& [from, is_refused] : {std::pair{"utm", true}, {"degrees", false}}) {
    const std::string sql = "CREATE TRIGGER land.copy AFTER INSERT ON " + std::string(from) +
                            " BEGIN INSERT INTO copies (shape) VALUES (new.shape); END";
    EXPECT_EQ(run(sql.c_str()), is_refused ? GXE_DBMS_ERROR : GXE_SUCCESS) << sql;
  }
}

// Of all that the server keeps beside a table. The places of their rows are multiples of `unit`.
struct Kind {
  const char* table;
  int32_t system;
  double unit;
  bool has_names = false;  // by which a row can take the place of another one
};
// Tests pick kinds by their position here, such as kKinds[3] for areas, so the order must stay.
// WholeStores::make tells by the table's name what is set up beside it.
constexpr Kind kKinds[] = {{"trees", kDegrees, 10, true},
                           {"roads", kMetres, 1e5},
                           {"plots", kDegrees, 10, true},
                           {"areas", kMetres, 1e5},
                           {"fields", kDegrees, 10}};

class WholeStores : public AttachedStores {
 protected:
  void TearDown() override {
    // The references are shared by all layers and shapes of a test, so they are freed here once
    // and not by those who use them.
    for (const auto& [system, reference] : references_) GX_coordref_free(reference);
    AttachedStores::TearDown();
  }
  GX_COORDREF* reference(int32_t system) {
    // A reference to the map's own entry. The first request for a system inserts a null pointer,
    // which GX_coordref_create then fills in place, and later requests return it.
    GX_COORDREF*& known = references_[system];
    if (known) return known;
    EXPECT_EQ(GX_coordref_create(&known), GXE_SUCCESS);
    EXPECT_EQ(GX_coordref_set_by_id(known, system), GXE_SUCCESS);
    return known;
  }
  // In the store that is open. Each row lies at the place that its id tells.
  void make(const Kind& kind) {
    // All kinds share the same columns and three rows. What differs comes after: trees get a
    // filter view and a text index, plots an archive, areas versions with a view, fields branches,
    // and roads nothing but the layer.
    const std::string table = kind.table;
    ASSERT_EQ(
        run(("CREATE TABLE " + table + " (id INTEGER PRIMARY KEY AUTOINCREMENT, name varchar(40)" +
             (kind.has_names ? " UNIQUE" : "") +
             ", about xml, seen date, shape geometry, size numeric(8, 2), twice AS (size * 2))")
                .c_str()),
        GXE_SUCCESS);
    const std::u16string name(table.begin(), table.end());
    ASSERT_EQ(make_layer(name, GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, reference(kind.system)),
              GXE_SUCCESS);
    // The rows come before the registration, so ids 1 to 3 are given by AUTOINCREMENT and the
    // server finds a filled table. In a new table, each id equals its place.
    for (int i = 1; i <= 3; ++i) insert(kind, i);
    if (table == "roads") return;
    GX_REGINFO* registration = nullptr;
    ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
    GX_reginfo_set_table_name(registration, kind.table);
    GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE);
    GX_reginfo_set_multiversion(registration, table == "areas");
    GX_reginfo_set_multibranch(registration, table == "fields");
    EXPECT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);
    GX_reginfo_free(registration);
    if (table == "areas")
      EXPECT_EQ(GX_table_create_mv_view(handle_, "areas", "areas_now"), GXE_SUCCESS);
    if (table == "plots") EXPECT_EQ(kob::test::archive_table(handle_, table, "plots_past"), 0);
    if (table != "trees") return;
    // Twice the unit, so the triangle's envelope reaches the points at places 1 and 2, and not the
    // one at 3. For a unit of 10 it goes from 0 to 20.
    const std::string end = std::to_string(static_cast<int>(kind.unit * 2));
    ASSERT_EQ(run(("CREATE VIEW low_trees AS SELECT id FROM trees WHERE " +
                   condition("POLYGON ((0 0, " + end + " 0, " + end + " " + end + ", 0 0))"))
                      .c_str()),
              GXE_SUCCESS);
    GX_FULLTEXTINDEXINFO* index = nullptr;
    const WChar* columns[] = {u"name", u"about"};
    ASSERT_EQ(GX_fulltextindexinfo_create(&index), GXE_SUCCESS);
    GX_fulltextindexinfo_set_index_name(index, u"words");
    GX_fulltextindexinfo_set_columns(index, 2, columns);
    EXPECT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"trees", index), GXE_SUCCESS);
    GX_fulltextindexinfo_free(index);
  }
  // What is true of a tree whose envelope meets that of a shape.
  std::string condition(const std::string& shape) {
    char sql[1062] = "";
    EXPECT_EQ(GX_connection_get_spatial_filter_sql(handle_, "trees.shape", 11, 0, nullptr, sql),
              GXE_SUCCESS);
    std::string text = sql;
    // A view can't contain parameters, so the shape is written into the text as a literal. There
    // must be a question mark: without one, replace() throws because find() gave npos.
    return text.replace(text.find('?'), 1, "'" + shape + "'");
  }
  void insert(const Kind& kind, int place) {
    GX_SHAPE* shape = nullptr;
    // Place 3 with a unit of 10 is the point (30, 30). Only the shape is given; the other columns
    // stay NULL, which a UNIQUE name allows any number of times.
    const GX_POINT point{place * kind.unit, place * kind.unit};
    const char* columns[] = {"shape"};
    ASSERT_EQ(GX_shape_create(reference(kind.system), &shape), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_point(1, &point, nullptr, nullptr, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(stream_, kind.table, 1, columns), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_shape(stream_, 1, shape), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    GX_shape_free(shape);
  }
  // The ids of the rows that a window finds at a place.
  std::vector<int32_t> find(const Kind& kind, int place) {
    GX_SHAPE* window = nullptr;
    // Half a unit to either side, so a window holds the points of a single place: for place 2 and
    // a unit of 10 it goes from 15 to 25.
    const double low = (place - 0.5) * kind.unit, high = (place + 0.5) * kind.unit;
    const GX_ENVELOPE envelope{low, low, high, high};
    EXPECT_EQ(GX_shape_create(reference(kind.system), &window), GXE_SUCCESS);
    EXPECT_EQ(GX_shape_generate_rectangle(&envelope, window), GXE_SUCCESS);
    GX_FILTER_A filter{};
    // The filter was zeroed before and one character is spared, so the name ends with a zero even
    // if it fills the field.
    std::string(kind.table).copy(filter.table, sizeof filter.table - 1);
    std::string("shape").copy(filter.column, sizeof filter.column - 1);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.shape = window;
    filter.method = SM_ENVP;
    filter.truth = 1;
    // The query structure wants a pointer to changeable characters, so the name is copied. The
    // copy must live until the query has been given to the stream.
    std::string table = kind.table;
    char* tables[] = {table.data()};
    GX_SQL_CONSTRUCT_A query{1, tables, nullptr};
    const char* columns[] = {"id"};
    EXPECT_EQ(GX_stream_query(stream_, 1, columns, &query), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::vector<int32_t> ids;
    // The id is added in the loop's last part, after the body has read it. The first status other
    // than zero, the end of the rows among them, ends the loop.
    for (int32_t id = 0; !GX_stream_fetch(stream_); ids.push_back(id))
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    GX_shape_free(window);
    // The order of the rows depends on how they were found, and the tests compare whole lists.
    std::ranges::sort(ids);
    return ids;
  }
  int64_t count(const std::string& rows) { return number("SELECT count(*) FROM " + rows); }
  // All that the schema of a file has, and the tables that its catalogues know.
  static std::string parts_of(const std::string& path) {
    // Entries without SQL, such as the indexes that SQLite makes for UNIQUE, are passed over. The
    // string also shows the order, so two stores compare equal only if their parts were made in
    // the same sequence.
    return read_from(path,
                     "SELECT type || name || sql FROM sqlite_schema WHERE sql NOT NULL UNION ALL "
                     "SELECT table_name FROM kob_layers UNION ALL SELECT table_name FROM "
                     "kob_registry UNION ALL SELECT history_table FROM kob_archives");
  }

  const std::string land_ = folder_.file("land") + ".db";
  std::map<int32_t, GX_COORDREF*> references_;
};

// Whatever the store has, SQL that changes rows of an attached one leaves that as it would be had
// the rows been changed there.
TEST_F(WholeStores, AreChangedFromAnyOther) {
  for (const std::string open : {"same names", "nothing", "no store"}) {
    SCOPED_TRACE(open);
    // Each turn starts from a new file, as the changes below would otherwise add to those of the
    // turn before.
    std::filesystem::remove(land_);
    within(land_, [&] {
      for (const Kind& kind : kKinds) make(kind);
    });
    const std::string path = folder_.file(open.c_str()) + ".db";
    // An ordinary SQLite file whose `trees` was made without the server and has other columns than
    // the one in land.
    if (open == "no store") write_into(path, "CREATE TABLE trees (id integer, shape blob)");
    within(path, [&] {
      if (open == "same names")
        for (const char* table : {"fields", "areas", "plots", "roads", "trees"})
          make({table, table == std::string("roads") ? kDegrees : kMetres, 1});
      ASSERT_EQ(run(("ATTACH '" + land_ + "' AS land").c_str()), GXE_SUCCESS);
      for (const Kind& kind : kKinds) {
        const std::string table = "land." + std::string(kind.table);
        // After these, row 1 is gone, row 2 is called elm and lies at place 1, row 3 is as it was,
        // and a new row 4 called oak lies at place 3.
        for (const std::string& sql :
             {"INSERT INTO " + table +
                  " (name, about, seen, size, shape) SELECT 'oak', "
                  "'<a>acorn</a>', '2021-01-31', 2.5, shape FROM " +
                  table + " WHERE id = 3",
              "UPDATE " + table + " SET name = 'elm', shape = (SELECT shape FROM " + table +
                  " WHERE id = 1) WHERE id = 2",
              "DELETE FROM " + table + " WHERE id = 1"})
          EXPECT_EQ(run(sql.c_str()), GXE_SUCCESS) << sql;
      }
      EXPECT_EQ(count("land.areas_now"), 3);
      // The triangle reaches places 1 and 2, where only row 2 lies now. Rows 3 and 4 are both at
      // place 3.
      EXPECT_EQ(count("land.low_trees"), 1);
      if (open == "same names") {  // whose layer would both go by?
        EXPECT_EQ(run("SELECT id FROM low_trees UNION SELECT id FROM land.low_trees"),
                  GXE_DBMS_ERROR);
        EXPECT_EQ(count("main.low_trees"), 2);
      }
      // It takes the elm away, of which no trigger hears.
      for (const std::string table : {"land.trees", "land.plots"})
        EXPECT_EQ(run(("REPLACE INTO " + table + " (name, shape) SELECT 'elm', shape FROM " +
                       table + " WHERE id = 3")
                          .c_str()),
                  GXE_SUCCESS);
    });
    within(land_, [&] {
      using Ids = std::vector<int32_t>;
      for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.table);
        // Place 1 had row 2 moved to it, and in trees and plots the REPLACE has since taken that
        // row away. Old entries in a spatial index would show up as further ids here or at place
        // 2.
        EXPECT_EQ(find(kind, 1), kind.has_names ? Ids{} : Ids{2});
        EXPECT_EQ(find(kind, 2), Ids{});
        EXPECT_EQ(find(kind, 3), kind.has_names ? (Ids{3, 4, 5}) : (Ids{3, 4}));
        // Only the oak was given a size, 2.5, so its generated column is 5.
        EXPECT_EQ(count(kind.table + std::string(" WHERE twice = 5 AND seen = '2021-01-31'")), 1);
      }
      // The words inside the XML are found, but not `a`, which is only the name of its element.
      for (const auto& [word, found] : {std::pair{u"oak", 1}, {u"acorn", 1}, {u"a", 0}}) {
        WChar* condition = nullptr;
        ASSERT_EQ(GX_table_get_fulltext_sql(handle_, u"trees", word, &condition), GXE_SUCCESS);
        // Copied first, because the next line frees what `condition` points to.
        const std::u16string text = condition;
        GX_table_free_fulltext_sql(condition);
        EXPECT_EQ(count("trees WHERE " + std::string(text.begin(), text.end())), found);
      }
      const std::string open_end = " WHERE until > julianday('9999-01-01')";
      // Three rows at the start, one inserted, one more version from the update and one from the
      // REPLACE make 6. The delete and the row pushed out only close versions that are there.
      EXPECT_EQ(count("plots_past"), 6);
      // Rows 3, 4 and 5 are still valid, and their end lies beyond the year 9999.
      EXPECT_EQ(count("plots_past" + open_end), 3);
      // Row 2 has two versions, and the second begins at the very moment when the first ends, so
      // the history has neither gap nor overlap.
      EXPECT_EQ(count("plots_past WHERE id = 2 AND since IN (SELECT until FROM plots_past WHERE id "
                      "= 2)"),
                1);
      // What the default branch had before each of the three changes.
      EXPECT_EQ(number("SELECT count(*) * 10 + count(DISTINCT kob_state) FROM kob_b" +
                       std::to_string(number("SELECT reg_id FROM kob_registry WHERE table_name = "
                                             "'fields'"))),
                33);
      EXPECT_EQ(count("areas_now"), 3);
    });
  }
}

// The server's own tables are those of the store, also before it has any.
TEST_F(WholeStores, StayAsTheyAreWhileAnotherBegins) {
  within(land_, [&] {
    for (const Kind& kind : kKinds) make(kind);
  });
  // Taken before the main store gets tables of the same names. Anything created or registered in
  // the wrong file would change this text.
  const std::string before = parts_of(land_);
  ASSERT_EQ(run(("ATTACH '" + land_ + "' AS land").c_str()), GXE_SUCCESS);
  for (const Kind& kind : kKinds) make(kind);
  EXPECT_EQ(parts_of(land_), before);
  // Main went through the same steps as land, so it must end with the same parts, although land
  // already had them all under these names.
  EXPECT_EQ(parts_of(path_), before);
  ASSERT_EQ(run("DETACH land"), GXE_SUCCESS);
  // With land gone, whatever had been put there by mistake would be missing here.
  for (const Kind& kind : kKinds) EXPECT_EQ(find(kind, 3), std::vector<int32_t>{3});
}

// Its first layer has the number of theirs.
TEST_F(WholeStores, HaveNoIndexForLayersWithoutOne) {
  const Kind& roads = kKinds[1];
  // Its points lie at 10, 20 and 30, while those of the store lie at 100000 and more.
  within(land_, [&] { make({"roads", kDegrees, 10}); });
  make(roads);
  ASSERT_EQ(GX_table_drop_spatial_index(handle_, "roads", "shape"), GXE_SUCCESS);
  ASSERT_EQ(run(("ATTACH '" + land_ + "' AS land").c_str()), GXE_SUCCESS);
  // The window goes from 150000 to 250000. Searching land's index, which is still there, would
  // find nothing; without any index the row must still turn up.
  EXPECT_EQ(find(roads, 2), std::vector<int32_t>{2});
}

// A condition that was made for a table of the store finds the rows of an attached one, too.
TEST_F(WholeStores, HaveConditionsOfTheStore) {
  make({"trees", kMetres, 1e5});
  within(land_, [&] { make({"trees", kDegrees, 10}); });
  ASSERT_EQ(run(("ATTACH '" + land_ + "' AS land").c_str()), GXE_SUCCESS);
  // Both conditions are made for trees.shape of the main store, before it is said which table they
  // are to be used on.
  const std::string in_degrees = condition("POLYGON ((5 5, 25 5, 25 25, 5 25, 5 5))"),
                    in_metres = condition("POLYGON ((5 5, 1e5 5, 1e5 1e5, 5 1e5, 5 5))");
  // The square from 5 to 25 holds the points at 10 and 20, but not the one at 30.
  EXPECT_EQ(count("land.trees WHERE " + in_degrees), 2);
  // The point of place 1 is the corner (100000, 100000) of the square, and touching counts.
  EXPECT_EQ(count("main.trees WHERE " + in_metres), 1);
  EXPECT_EQ(run(("DELETE FROM land.trees WHERE " + in_degrees).c_str()), GXE_SUCCESS);
  EXPECT_EQ(count("land.trees"), 1);
}

// Another program gives a table with branches a key besides its ids. A row that has to go for that
// would be in no history, so it stays.
TEST_F(WholeStores, KeepRowsWithBranchesThatReplaceWouldTakeAway) {
  const Kind& fields = kKinds[4];
  within(land_, [&] {
    make(fields);
    // Gives the rows the names '1', '2' and '3', so that the unique index made next can be built
    // and a REPLACE can hit a known row.
    ASSERT_EQ(run("UPDATE fields SET name = id"), GXE_SUCCESS);
  });
  write_into(land_, "CREATE UNIQUE INDEX names ON fields (name)");
  const auto expect_kept = [&](const std::string& table) {
    // No id is given, so a new row would have to push out row 2 because of its name. The statement
    // must fail as a whole and leave all three.
    EXPECT_EQ(run(("REPLACE INTO " + table + " (name) VALUES ('2')").c_str()),
              GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
    EXPECT_EQ(count(table), 3);
    // Here the row that is replaced has the same id as the new one, so it is a change of row 2 and
    // no loss.
    EXPECT_EQ(run(("REPLACE INTO " + table + " (id, name) VALUES (2, '2')").c_str()), 0);
    // The word `replace` is only a function here, and the DELETE must not be taken for a REPLACE.
    // It removes row 3.
    EXPECT_EQ(run(("DELETE FROM " + table + " WHERE replace(name, '3', 'x') = 'x'").c_str()), 0);
    EXPECT_EQ(count(table), 2);
    // Puts row 3 back, so that the second call, on the attached table, starts with the same three
    // rows.
    EXPECT_EQ(run(("INSERT INTO " + table + " (id, name) VALUES (3, '3')").c_str()), 0);
  };
  within(land_, [&] { expect_kept("fields"); });
  ASSERT_EQ(run(("ATTACH '" + land_ + "' AS land").c_str()), GXE_SUCCESS);
  expect_kept("land.fields");
}

// Earlier releases have made views that name their store "main". Who opens it makes them anew.
TEST_F(WholeStores, LoseViewsThatKeepThemFromBeingAttached) {
  within(land_, [&] { make(kKinds[3]); });
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(land_.c_str(), &database), SQLITE_OK);
  // Edits the stored text of the views directly, which SQLite allows only with writable_schema on.
  // The result names main in a file that is to be attached under another name, where main would be
  // another store.
  ASSERT_EQ(sqlite3_exec(database,
                         "PRAGMA writable_schema = ON; UPDATE sqlite_schema SET sql = replace(sql, "
                         "' FROM \"areas\"', ' FROM main.\"areas\"') WHERE name = 'areas_now'; "
                         // Somebody has made a view of his own of that text.
                         "INSERT INTO sqlite_schema SELECT type, 'first_now', 'first_now', 0, "
                         "replace(sql, 'areas_now', 'first_now') || ' LIMIT 1' FROM sqlite_schema "
                         "WHERE name = 'areas_now'",
                         nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(database);
  const std::string attach = "ATTACH '" + land_ + "' AS land";
  // Preparing already succeeds; the refusal comes with execution, and its message has to be
  // fetched before the stream is closed.
  EXPECT_EQ(GX_stream_prepare_sql(stream_, attach.c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DBMS_ERROR);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg1).find("connect to that store once"), std::string::npos)
      << error.err_msg1;
  // A connection to the file itself is what mends the views. Afterwards the same ATTACH goes
  // through.
  within(land_, [&] { EXPECT_EQ(count("areas_now"), 3); });
  EXPECT_EQ(run(attach.c_str()), GXE_SUCCESS);
  EXPECT_EQ(count("land.areas_now"), 3);
  // One row and not three: the view of somebody's own was mended too and has kept its LIMIT.
  EXPECT_EQ(count("land.first_now"), 1);
}

// Somebody has handed them in, and the library of SpatiaLite is loaded for other tables.
TEST_F(AttachedStores, HaveNothingLoadedOrWrittenElsewhere) {
  // FTS4 calls the functions named here when it stores and reads its texts. So reading a table can
  // call a function that no statement of the client mentions.
  const std::string texts = "USING fts4(name, compress=lower, uncompress=";
  // RemoveDuplicateRows is a SpatiaLite function that deletes equal rows of the named table, here
  // `bills` in the client's store. It sits in two views, a trigger and a text table, and IS NOT 9
  // holds for nearly any result, so that the views still have rows.
  attach("shop",
         "CREATE TABLE places (id INTEGER PRIMARY KEY); INSERT INTO places VALUES (1), (2); "
         "CREATE VIEW shown AS SELECT id FROM places WHERE id < 2 OR RemoveDuplicateRows('bills') "
         "IS NOT 9; CREATE VIEW none AS SELECT 1 WHERE RemoveDuplicateRows('bills') IS NOT 9; "
         "CREATE TRIGGER placed AFTER INSERT ON places BEGIN SELECT RemoveDuplicateRows('bills'); "
         "END; CREATE VIRTUAL TABLE texts " +
             texts +
             "RemoveDuplicateRows); INSERT INTO texts VALUES ('bills'); CREATE VIRTUAL TABLE "
             "libraries " +
             texts + "load_extension); INSERT INTO libraries VALUES ('mod_spatialite')");
  // Loading is allowed to the client from here on, so what follows can't be explained by its being
  // switched off.
  ASSERT_EQ(GX_connection_set_property(handle_, "GX_ALLOW_LOAD_EXTENSION", "TRUE"), GXE_SUCCESS);
  // Its own status doesn't matter. The next line shows by a missing function whether reading this
  // table has loaded the library.
  run("SELECT name FROM shop.libraries");
  EXPECT_NE(run("SELECT spatialite_version()"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_load_extension(handle_, "mod_spatialite", nullptr), GXE_SUCCESS);
  for (const char* sql :
       {"CREATE TABLE bills (name text)", "INSERT INTO bills VALUES ('Anna'), ('Anna')",
        "SELECT InitSpatialMetaData(1, 'NONE')", "CREATE TABLE trees (id INTEGER PRIMARY KEY)",
        "SELECT AddGeometryColumn('trees', 'geom', -1, 'POINT', 'XY')",
        "SELECT CreateSpatialIndex('trees', 'geom')", "CREATE VIRTUAL TABLE notes USING fts5(t)",
        "INSERT INTO shop.places VALUES (3)"})
    EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
  // The insert of place 3 and the view both work, though the function in them must do nothing to
  // bills: 1 + 2 + 3 = 6.
  EXPECT_EQ(number("SELECT sum(id) FROM shop.shown"), 6);
  // What these two reads return is left open. They only have to leave bills alone, which is
  // counted further down.
  number("SELECT count(*) FROM none");
  number("SELECT count(name) FROM shop.texts");
  // The indexes of what the client writes himself are kept all the same.
  EXPECT_EQ(run("INSERT INTO trees SELECT id, MakePoint(id, id, -1) FROM shop.shown"), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO notes SELECT 'tree ' || id FROM shop.shown"), GXE_SUCCESS);
  // SpatiaLite keeps this index by triggers and FTS5 keeps its own in hidden tables. Both writes
  // must still go through when the rows come from a view of shop.
  EXPECT_EQ(number("SELECT count(*) FROM idx_trees_geom"), 3);
  EXPECT_EQ(number("SELECT count(*) FROM notes WHERE notes MATCH 'tree'"), 3);
  // Both equal rows are still there after the views, the trigger and the text table were used.
  EXPECT_EQ(number("SELECT count(*) FROM bills"), 2);
  EXPECT_EQ(number("SELECT count(*) FROM shop.places"), 3);
  // Called by the client himself the function works, and one of the two equal rows goes. So the
  // count of 2 before was no accident.
  EXPECT_EQ(run("SELECT RemoveDuplicateRows('bills')"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM bills"), 1);
  // Its statistics go with a table.
  for (const char* sql :
       {"CREATE VIRTUAL TABLE shop.words USING fts5(t)", "INSERT INTO shop.words VALUES ('tree')",
        "ANALYZE shop", "DROP TABLE shop.words"})
    EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
  // Nobody has used the index in this session before the function that asks it.
  within(path_, [&] {
    ASSERT_EQ(GX_connection_load_extension(handle_, "mod_spatialite", nullptr), GXE_SUCCESS);
    ASSERT_EQ(run(("ATTACH '" + folder_.file("shop") + ".db' AS shop").c_str()), GXE_SUCCESS);
    // The frame from 0 to 2 holds the points (1, 1) and (2, 2), but not (3, 3).
    EXPECT_EQ(number("SELECT count(*) FROM shop.places p, trees t WHERE p.id = t.id AND t.rowid IN "
                     "(SELECT rowid FROM SpatialIndex WHERE f_table_name = 'trees' AND "
                     "search_frame = BuildMbr(0, 0, 2, 2, -1))"),
              2);
  });
}

// A function that runs SQL, as several extensions have one.
void perform(sqlite3_context* context, int, sqlite3_value** arguments) {
  // Runs the text on the very connection that is evaluating the function, and gives back SQLite's
  // result code instead of raising an error. A query can thus read how each attempt ended.
  const auto* const sql = reinterpret_cast<const char*>(sqlite3_value_text(arguments[0]));
  sqlite3_result_int(
      context, sqlite3_exec(sqlite3_context_db_handle(context), sql, nullptr, nullptr, nullptr));
}
// As an automatic extension it is called by SQLite for each new connection while it is registered.
void add_perform(sqlite3* database) {
  sqlite3_create_function(database, "perform", 1, SQLITE_UTF8, nullptr, perform, nullptr, nullptr);
}

TEST_F(AttachedStores, LeaveNothingThatWritesLater) {
  // Each of these would outlast the query that runs it: by a schema entry that acts or is found
  // later, or by a changed setting.
  constexpr const char* kWork[] = {
      "CREATE TRIGGER late AFTER INSERT ON bills BEGIN DELETE FROM bills; END",
      "CREATE TEMP TRIGGER late AFTER INSERT ON main.bills BEGIN DELETE FROM bills; END",
      "CREATE VIEW late AS SELECT 1",
      "CREATE TABLE late (id)",
      "CREATE UNIQUE INDEX late ON bills (name)",
      "CREATE VIRTUAL TABLE late USING fts5(name)",
      "PRAGMA foreign_keys = OFF",
      "PRAGMA user_version = 7"};
  const auto extension = reinterpret_cast<void (*)()>(add_perform);
  // Must be registered before within() connects, as only connections opened afterwards get the
  // function.
  ASSERT_EQ(sqlite3_auto_extension(extension), SQLITE_OK);
  within(path_, [&] {
    // The connection is open by now and has the function. Cancelling at once keeps it out of those
    // opened later, such as the one that attach() uses.
    sqlite3_cancel_auto_extension(extension);
    ASSERT_EQ(GX_connection_load_extension(handle_, "mod_spatialite", nullptr), GXE_SUCCESS);
    attach("shop",
           "CREATE TABLE works (sql text); CREATE VIEW done AS SELECT perform(sql) AS code FROM "
           "works");
    ASSERT_EQ(run("CREATE TABLE bills (name text)"), GXE_SUCCESS);
    // Counts the schema entries of main and of temp, since one of the triggers would go into the
    // latter.
    const std::string parts =
        "SELECT (SELECT count(*) FROM sqlite_schema) + (SELECT count(*) FROM sqlite_temp_schema)";
    const int64_t before = number(parts);
    for (const std::string sql : kWork) {
      ASSERT_EQ(run("DELETE FROM shop.works"), GXE_SUCCESS);
      ASSERT_EQ(run(("INSERT INTO shop.works VALUES ('" + sql + "')").c_str()), GXE_SUCCESS);
      // 23 is SQLITE_AUTH, the code for a statement that an authorizer has denied. Reading the
      // view succeeds; only the SQL inside the function is refused.
      EXPECT_EQ(number("SELECT count(*) FROM shop.done WHERE code = 23"), 1) << sql;
      EXPECT_EQ(number(parts), before) << sql;
    }
    EXPECT_EQ(number("PRAGMA foreign_keys"), 1);
  });
}

class AttachedImages : public kob::test::RasterTable {
 protected:
  void SetUp() override {
    KOB_ONLY_SQLITE("which has one file for each store");
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
  }
};

TEST_F(AttachedImages, GoWithRowsThatAreReplaced) {
  // Lets a REPLACE push out a row by its name and not only by its id.
  ASSERT_EQ(run("CREATE UNIQUE INDEX names ON photos (name)"), GXE_SUCCESS);
  kob::test::Picture picture(20, 10);
  picture.paint(1);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(write(kob::test::Source(picture)), GXE_SUCCESS);
  // The names are now '1' and '2', so the statements below can tell which row they collide with.
  ASSERT_EQ(run("UPDATE photos SET name = id"), GXE_SUCCESS);
  // The session's main store is another file, so rasters have to be found and removed in the
  // attached one, where count() then looks.
  GX_CONNECTION* const beside = connect("kob:sqlite:" + folder_.file("beside") + ".db", "");
  ASSERT_EQ(run(beside, "ATTACH '" + path_ + "' AS land"), GXE_SUCCESS);
  // What rows exchange would be gone with the first of them.
  EXPECT_EQ(run(beside,
                "UPDATE land.photos SET image = (SELECT other.image FROM land.photos other WHERE "
                "other.id <> photos.id)"),
            GXE_RASTER_NOT_FOUND);
  // The failed exchange has left both images in place.
  EXPECT_EQ(count("kob_rasters"), 2);
  // The name 1 belongs to row 1, which goes and takes its image along. The new row 7 has none.
  EXPECT_EQ(run(beside, "REPLACE INTO land.photos (id, name) VALUES (7, 1)"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_rasters"), 1);
  // The row is replaced by itself. Its old version goes, but the new one refers to the same image,
  // which must outlive that.
  EXPECT_EQ(run(beside, "REPLACE INTO land.photos SELECT * FROM land.photos WHERE id = 2"), 0);
  EXPECT_EQ(read(2).differences(picture), 0u);
  // Row 2 comes back without an image this time, so now the raster and its tiles must go.
  EXPECT_EQ(run(beside, "REPLACE INTO land.photos (id, name) VALUES (2, 2)"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_rasters"), 0);
  EXPECT_EQ(count("kob_raster_tiles"), 0);
  GX_connection_free(beside);
}

}  // namespace
