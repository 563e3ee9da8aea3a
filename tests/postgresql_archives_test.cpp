// The history of a table in PostgreSQL, where many edit at once, with any program, and where others
// change tables without a word to the library.
#include <thread>

#include "kob/archive.h"
#include "kob/privileges.h"
#include "tests/support/archive.h"
#include "tests/support/sleeper.h"
#include "tests/support/store.h"
#include "tests/support/users.h"

namespace {

// A test begins with 20 rows in parcels, ids 1 to 20, with n 0 and the note 'first', and with past
// as their history. Sums and counts in the tests rest on that. The helpers come in two kinds: at()
// only words a query for the columns as SetUp leaves them, while past() and present() also work
// after columns were added, dropped or renamed, and give texts that can be compared.
class PostgresqlArchives : public kob::test::Store {
 protected:
  // The rows are there before the history is, so that they are its first versions, all of one
  // moment. The ids are the user's own, which lets a test insert, change and move them by plain
  // SQL.
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE parcels (id integer PRIMARY KEY, n integer, note text)"), 0);
    ASSERT_EQ(run("INSERT INTO parcels SELECT i, 0, 'first' FROM generate_series(1, 20) i"), 0);
    ASSERT_EQ(register_table(handle_, "parcels", "id", GX_ROWID_USER), 0);
    ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "past"), 0);
  }
  // What the table was at a moment, in the words of another program.
  static std::string at(const std::string& moment, const std::string& what = "sum(n)") {
    // A version holds from since up to, but not including, until. Where a row is changed at a
    // moment, the old version ends and the new one begins there, and exactly one of them is found.
    // This gives the SQL and not its result, so that a caller can put a SET ROLE before it.
    return "SELECT " + what + " FROM past WHERE since <= '" + moment + "' AND until > '" + moment +
           "'";
  }
  // The clock of the store as a text that at() and past() can quote. A test takes it before an
  // edit to look back at what was, and after it to see what the edit has made.
  std::string last_moment() {
    return store_.psql("SELECT kob_store.kob_date(last) FROM kob_store.kob_clock");
  }
  // All rows as texts, with the columns that the table has now.
  std::string present() { return rows("parcels", "true"); }
  // Asks the store for the names of the two columns with the moments, as a test may rename one, or
  // give the table a column with such a name. This works with a single archive in the store: with
  // two, the names would come as two lines.
  std::string past(const std::string& moment) {
    const std::string names = store_.psql(
        "SELECT from_column || ' <= %1$s AND ' || to_column || ' > %1$s' FROM "
        "kob_store.kob_archives");
    // The names hold %1$s twice, and format() puts the one quoted moment in both places. With
    // since and until this becomes: since <= '...' AND until > '...'.
    return rows("past",
                store_.psql("SELECT format('" + names + "', quote_literal('" + moment + "'))"));
  }
  // The columns are those of parcels, even where the rows come from past. The history has more,
  // its moments and former columns, and these have to stay out for the two texts to be equal.
  // Sorting by the whole row makes the order the same for both.
  std::string rows(const std::string& table, const std::string& condition) {
    const std::string columns = store_.psql(
        "SELECT string_agg(quote_ident(attname), ', ' ORDER BY attnum) FROM pg_attribute WHERE "
        "attrelid = 'parcels'::regclass AND attnum > 0 AND NOT attisdropped");
    return store_.psql("SELECT ROW(" + columns + ") FROM " + table + " WHERE " + condition +
                       " ORDER BY 1");
  }
};

// Whoever begins first may commit last. What was read of a moment stays so all the same, and each
// transaction is in it whole or not at all.
TEST_F(PostgresqlArchives, NeverChangeThePastWhileSeveralEdit) {
  // The four editors begin at rows 1, 6, 11 and 16 and take 25 steps each, so they come to the
  // rows of one another.
  constexpr int kEditors = 4, kSteps = 25;
  std::vector<std::thread> editors;
  for (int i = 0; i < kEditors; ++i)
    editors.emplace_back([this, i] {
      GX_CONNECTION* handle = new_connection();
      GX_STREAM* stream = nullptr;
      EXPECT_EQ(GX_stream_create(handle, &stream), 0);
      const auto add = [&](const char* what, int id) {
        const std::string sql =
            std::string("UPDATE parcels SET n = n ") + what + " WHERE id = " + std::to_string(id);
        EXPECT_EQ(GX_stream_prepare_sql(stream, sql.c_str()), 0);
        EXPECT_EQ(GX_stream_execute(stream), 0);
        GX_stream_close(stream, 1);
      };
      // Moves numbers between rows, so that their sum is always 0.
      for (int step = 0; step < kSteps; ++step) {
        // The first row is 1 to 18 and the second one or two further on, so both exist: for i = 0
        // and step = 17 they are 18 and 20. The second always has the higher id. Locks on rows are
        // thus taken in ascending order, and no two editors can wait for each other in a circle.
        const int row = 1 + (5 * i + step) % 18;
        EXPECT_EQ(GX_connection_start_transaction(handle), 0);
        add("+ 1", row);
        // 0 to 3 milliseconds between the two halves let transactions overlap, and end in another
        // order than they began.
        std::this_thread::sleep_for(std::chrono::milliseconds(step % 4));
        add("- 1", row + 1 + step % 2);
        EXPECT_EQ(GX_connection_commit_transaction(handle), 0);
      }
      GX_stream_free(stream);
      GX_connection_free(handle);
    });
  std::vector<std::pair<std::string, std::string>> seen;
  for (int i = 0; i < 12; ++i) {
    const std::string moment = last_moment();
    // The text holds the sum, the number of rows and a digest of every id with its n. Half a
    // transaction would show as a sum other than 0, and a change that leaves the sum alone still
    // alters the digest.
    seen.push_back({moment, store_.psql(at(moment,
                                           "sum(n), count(*), md5(string_agg(id || ' ' || "
                                           "n, ',' ORDER BY id))"))});
    EXPECT_TRUE(seen.back().second.starts_with("0|20|")) << seen.back().second;
  }
  // The second look at the same moments has to wait until nobody edits any more. A transaction
  // that was entered too late, at a moment already read, would then give another digest.
  for (std::thread& editor : editors) editor.join();
  for (const auto& [moment, rows] : seen)
    EXPECT_EQ(store_.psql(at(moment,
                             "sum(n), count(*), md5(string_agg(id || ' ' || n, ',' ORDER "
                             "BY id))")),
              rows);
  EXPECT_EQ(past(last_moment()), present());
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_changed_1"), "0");
  // One moment for each of the 4 * 25 transactions and one for the rows from SetUp: 101. Two
  // transactions with the same moment would make it fewer, and one spread over two moments more.
  EXPECT_EQ(store_.psql("SELECT count(DISTINCT since) FROM past"),
            std::to_string(kEditors * kSteps + 1));
}

// One transaction with a savepoint taken back, deferred triggers run halfway and a row that comes
// and goes, then a second one that is rolled back altogether. Only the state at the commit of the
// first may reach the history.
TEST_F(PostgresqlArchives, KnowOnlyWhatWasCommitted) {
  const std::string before = last_moment();
  store_.psql(
      "BEGIN; UPDATE parcels SET n = 1; SAVEPOINT a; UPDATE parcels SET n = 2 WHERE id < 3; "
      "ROLLBACK TO a; DELETE FROM parcels WHERE id = 20; INSERT INTO parcels VALUES (21, 1, 'x'); "
      "SET CONSTRAINTS ALL IMMEDIATE; UPDATE parcels SET n = 3 WHERE id = 1; INSERT INTO parcels "
      "VALUES (22, 1, 'y'); DELETE FROM parcels WHERE id = 22; COMMIT; BEGIN; DELETE FROM parcels; "
      "ROLLBACK");
  // 20 versions from SetUp, and 20 of the commit: rows 1 to 19 and the new row 21. Row 20 only
  // ends, row 22 was gone before the commit, and what was done after SET CONSTRAINTS has the same
  // moment as what came before it, hence two moments.
  EXPECT_EQ(store_.psql("SELECT count(*), count(DISTINCT since) FROM past"), "40|2");
  EXPECT_EQ(past(last_moment()), present());
  EXPECT_EQ(store_.psql(at(before)), "0");
  const std::string full = last_moment();
  // TRUNCATE runs no triggers for single rows, so the end of all 20 versions must be noted in
  // another way than for a DELETE.
  store_.psql("TRUNCATE parcels");
  EXPECT_EQ(store_.psql(at(last_moment(), "count(*)")), "0");
  EXPECT_EQ(store_.psql(at(full, "count(*)")), "20");
}

// Tables change while nobody of the library looks.
TEST_F(PostgresqlArchives, FollowWhatOtherProgramsDoToTables) {
  // The changes build upon each other, so their order matters. The fourth exchanges the names of
  // two columns, so that whoever goes by names alone would mix their values. The last renames a
  // column of the history itself, which past() then has to look up.
  const char* changes[] = {
      "ALTER TABLE parcels ADD COLUMN height integer NOT NULL DEFAULT 3",
      "ALTER TABLE parcels ADD COLUMN seen timestamp DEFAULT now(), ADD COLUMN price double "
      "precision "
      "DEFAULT 1954.5",
      "ALTER TABLE parcels RENAME COLUMN n TO number",
      "ALTER TABLE parcels RENAME COLUMN number TO between; ALTER TABLE parcels RENAME COLUMN "
      "height TO number; ALTER TABLE parcels RENAME COLUMN between TO height",
      "ALTER TABLE parcels ADD COLUMN twice integer GENERATED ALWAYS AS (height * 2) STORED",
      "ALTER TABLE parcels ADD COLUMN key uuid DEFAULT gen_random_uuid()",
      "ALTER TABLE parcels ALTER COLUMN number TYPE text",
      "ALTER TABLE parcels ADD COLUMN place geometry(Point,4326) DEFAULT 'SRID=4326;POINT(1 2)'",
      "ALTER TABLE parcels ALTER COLUMN place TYPE geometry(MultiPointZ,4326) USING "
      "ST_Multi(ST_Force3D(place))",
      "ALTER TABLE parcels ADD COLUMN area geometry(Geometry,0)",
      "ALTER TABLE parcels ADD COLUMN border geometry(Polygon,4326) DEFAULT ST_MakeEnvelope(0, 0, "
      "1, 1, 4326)",
      "ALTER TABLE parcels ALTER COLUMN border DROP DEFAULT, ALTER COLUMN border TYPE "
      "geometry(MultiSurface,4326) USING ST_ForceCurve(ST_Multi(border))",
      "ALTER TABLE parcels ALTER COLUMN border TYPE geometry(MultiPolygon,4326) USING "
      "ST_CurveToLine(border)",
      "ALTER TABLE parcels DROP COLUMN note",
      "ALTER TABLE parcels ADD COLUMN note integer",  // which was a text
      "ALTER TABLE parcels ADD COLUMN until integer",
      "ALTER TABLE parcels RENAME COLUMN id TO parcel; ALTER TABLE past RENAME COLUMN since TO "
      "born",
  };
  for (const char* change : changes) {
    SCOPED_TRACE(change);
    // A change by SQL alone, of which the library hears nothing. The deletion after it takes one
    // row in each of the 17 rounds, so 3 of the 20 are left at the end and the comparison never is
    // one of two empty tables.
    store_.psql(change);
    // Whoever comes next has the columns made there, in a session that shows numbers in his way.
    store_.psql(
        "SET extra_float_digits = -15; DELETE FROM parcels WHERE ctid = (SELECT min(ctid) FROM "
        "parcels)");
    EXPECT_EQ(past(last_moment()), present());
  }
  // The text column was dropped and an integer came under its name, so the former one goes on in
  // the history as note_4. It holds 'first' once for each of the 20 first rows, also for those
  // deleted before.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM past WHERE note_4 = 'first'"), "20");
  // ST_Zmflag gives 2 for geometries with Z and without M. IS DISTINCT FROM counts a NULL as well,
  // so even versions of rows that were deleted before the column came must have a place, and one
  // with Z.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM past WHERE ST_Zmflag(place) IS DISTINCT FROM 2"),
            "0");
  // Without its history a table is changed like any other.
  store_.psql("DROP TABLE past; UPDATE parcels SET height = 7");
  GX_CONNECTION* another = new_connection();
  EXPECT_EQ(GX_registration_delete(another, "parcels"), 0);
  GX_connection_free(another);
}

// It may come back alone from a dump. Who asks for a past day would get the present rows.
TEST_F(PostgresqlArchives, TellThatTheirHistoryWasMadeAnew) {
  ASSERT_EQ(run("CREATE TABLE signs (id integer PRIMARY KEY, n integer)"), 0);
  ASSERT_EQ(make_layer(u"signs", GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK | GX_ANNO_MASK), 0);
  ASSERT_EQ(register_table(handle_, "signs", "id", GX_ROWID_USER), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "signs", "former"), 0);
  double moment = 0;
  ASSERT_EQ(GX_connection_utc_time(handle_, &moment), 0);
  // Asks for signs as it was at the moment taken above, and gives the first status that isn't 0.
  // Closing the stream first lets the same one be used for the next question.
  const auto look_back = [&] {
    const char *columns[] = {"n", "shape"}, *table = "signs";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), nullptr};
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_set_branch_moment(stream_, 0, moment, 0, 0), 0);
    const int32_t status = GX_stream_query(stream_, 2, columns, &construct);
    return status ? status : GX_stream_execute(stream_);
  };
  EXPECT_EQ(look_back(), 0);
  // The copy has the same name and rows, but is another table to PostgreSQL, with another oid.
  // Name and contents therefore can't tell that it isn't the history that was made with the
  // archive.
  store_.psql(
      "CREATE TABLE x AS SELECT * FROM former; DROP TABLE former; ALTER TABLE x RENAME TO former");
  // A new connection takes the place of the old one, so that the answer can't come from what that
  // one remembered. The stream belongs to its connection and goes first.
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  EXPECT_EQ(look_back(), GXE_TABLE_NOT_REGISTERED);
  // Archiving signs once more, under a new name, makes it readable again, and the same question
  // about the same moment is then answered without an error.
  EXPECT_EQ(kob::test::archive_table(handle_, "signs", "anew"), 0);
  EXPECT_EQ(look_back(), 0);
}

// A column stays in the history when the table's own becomes another one, or when somebody looks at
// it. Then it needs a name that nobody has.
TEST_F(PostgresqlArchives, FindNamesForFormerColumns) {
  // The character has three bytes in UTF-8, so 21 of them make 63, the longest name that
  // PostgreSQL keeps whole. Nothing can be appended to such a name: the end would be cut off, and
  // the former name come out again.
  std::string longest;  // in bytes
  while (longest.size() < 63) longest += "語";
  // The $ stands for the name of the column. PostgreSQL refuses another type for a column that a
  // view uses, so with the view the history can't just change its own column and needs a second
  // one. Without it, the column is dropped and a new one of another type takes its name.
  const std::string look = "CREATE VIEW look AS SELECT $ FROM names_past; ",
                    retype = "ALTER TABLE names ALTER $ TYPE text",
                    replace = "ALTER TABLE names DROP $, ADD $ integer";
  for (const std::string& name : {std::string("name"), longest})
    for (std::string sql : {look + retype, replace}) {
      for (size_t at = 0; (at = sql.find('$')) != sql.npos;) sql.replace(at, 1, name);
      SCOPED_TRACE(sql);
      // name_2 and name_2_1 are taken by columns of the table itself, so a number behind the name
      // isn't enough to find a free one.
      store_.psql("CREATE TABLE names (" + name + " varchar(40), name_2 text, name_2_1 text)");
      ASSERT_EQ(register_table(handle_, "names", "id"), 0);
      ASSERT_EQ(kob::test::archive_table(handle_, "names", "names_past"), 0);
      store_.psql("INSERT INTO names VALUES ('12', 'b', 'c'); " + sql);
      EXPECT_EQ(run("ALTER TABLE parcels ALTER n TYPE bigint"), 0);
      EXPECT_EQ(run("ALTER TABLE parcels ALTER n TYPE integer"), 0);
      store_.psql("INSERT INTO names (" + name + ", name_2, name_2_1) VALUES ('34', 'd', 'e')");
      // The column called like that of the table must be the one with the new values. It is an
      // integer after the replacement, hence the cast.
      EXPECT_EQ(store_.psql("SELECT count(*) FROM names_past WHERE " + name + "::text = '34'"),
                "1");
      // The two other columns keep their own values in both versions, so no former column was put
      // in their place.
      EXPECT_EQ(store_.psql("SELECT name_2, name_2_1 FROM names_past ORDER BY 1"), "b|c\nd|e");
      // CASCADE takes the view along. The table goes by SQL, so its registration has to be deleted
      // after it, and the next round can register the same name again.
      store_.psql("DROP TABLE names, names_past CASCADE");
      GX_registration_delete(handle_, "names");
    }
}

// Who changes a row first says nothing of what it was before, also where the table was written anew
// since.
TEST_F(PostgresqlArchives, KeepWhatWasInNewColumns) {
  const char* edits[] = {"UPDATE parcels SET c0 = 'new' WHERE id < 5",
                         "UPDATE parcels SET id = id + 100 WHERE id < 5",
                         "DELETE FROM parcels WHERE id = 6", "TRUNCATE parcels"};
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(edits[i]);
    // Adds a column whose old rows have 'old' in it, then has PostgreSQL write the table anew. As
    // n is an integer at first, bigint in even rounds and integer in odd ones is a real change of
    // type each time.
    store_.psql("ALTER TABLE parcels ADD c" + std::to_string(i) +
                " text DEFAULT 'old'; ALTER TABLE parcels ALTER n TYPE " +
                (i % 2 ? "integer" : "bigint"));
    // Taken after the change of the table but before a row is edited, when the history has yet to
    // learn of the new column.
    const std::string before = present(), moment = last_moment();
    store_.psql(edits[i]);
    // The past must have 'old' in the new column, also for rows that the edit has altered, given
    // another id or removed. In the last round TRUNCATE leaves no row to ask, and 19 have to be
    // known all the same.
    EXPECT_EQ(past(moment), before);
    EXPECT_EQ(past(last_moment()), present());
  }
}

// The history follows a changed table with the next row that somebody changes. Who reads its past
// before is mostly somebody else.
TEST_F(PostgresqlArchives, ShowOthersThePastOfChangedTables) {
  // Roles belong to the whole server and not to one database, so the name of the database keeps
  // this one apart from those of other tests.
  const std::string reader = store_.database() + "_reader";
  store_.psql("CREATE ROLE " + reader + " LOGIN; GRANT SELECT ON parcels, past TO " + reader +
              "; UPDATE parcels SET n = id, note = '1' || id");
  double moment = 0;
  const WChar* archived[] = {u"parcels"};
  ASSERT_EQ(GX_archive_differences_init(handle_, 1, archived, &moment), 0);
  // Nothing of what is expected below is in the table any more: row 2 is gone, and the others have
  // n = 0. With n < 3 the present would give 19 rows, the past gives rows 1 and 2, whose notes are
  // '11' and '12'.
  store_.psql("DELETE FROM parcels WHERE id = 2; UPDATE parcels SET n = 0, note = 'second'");
  GX_CONNECTION* others = new_connection(reader);
  GX_STREAM* stream = nullptr;
  GX_stream_create(others, &stream);
  // Gives the rows as one text, or the status with its message when reading ends otherwise than
  // with the last row. A failed comparison thus shows the error itself.
  const auto execute = [&] {
    std::string rows;
    int32_t status = GX_stream_execute(stream);
    while (!status && !(status = GX_stream_fetch(stream))) {
      char value[200] = "";
      GX_stream_get_string(stream, 1, value);
      rows += (rows.empty() ? "" : ", ") + std::string(value);
    }
    GX_ERROR_A error{};
    GX_stream_get_ext_error(stream, &error);
    return status == GXE_STREAM_FINISHED ? rows : std::to_string(status) + " " + error.err_msg1;
  };
  // concat_ws leaves out NULLs, so a column that was added without a default adds nothing: note
  // and depth give '11', not '11 '. The condition carries the order of the rows with it.
  const auto ask = [&](const std::string& columns) {
    const std::string values = "concat_ws(' ', " + columns + ")";
    const char* column = values.c_str();
    char table[] = "parcels", where[] = "n < 3 ORDER BY n", *tables[] = {table};
    GX_SQL_CONSTRUCT_A from = {1, tables, where};
    EXPECT_EQ(GX_stream_set_branch_moment(stream, 0, moment, 0, 0), 0);
    return GX_stream_query(stream, 1, &column, &from);
  };
  const auto read = [&](const std::string& columns) {
    const int32_t status = ask(columns);
    std::string rows = status ? std::to_string(status) : execute();
    GX_stream_close(stream, 1);
    return rows;
  };
  // Each change finds the table as the ones before have left it, so the names follow the
  // renamings. USING 7 gives the present rows a 7, while the past keeps 11 and 12: remark + 1 is
  // 12 and 13, and not 8.
  const struct {
    const char *change, *columns, *rows;
  } cases[] = {
      {"ADD depth integer", "note, depth", "11, 12"},
      {"ADD height integer NOT NULL DEFAULT 3", "note, height", "11 3, 12 3"},
      {"RENAME note TO remark", "remark, n", "11 1, 12 2"},
      {"RENAME id TO parcel", "parcel, remark", "1 11, 2 12"},
      {"ALTER n TYPE bigint", "n, height", "1 3, 2 3"},  // written anew, without what it adds
      {"ADD twice integer GENERATED ALWAYS AS (n * 2) STORED", "n, twice", "1, 2"},
      {"ALTER remark TYPE varchar(9)", "remark", "11, 12"},
      {"ALTER remark TYPE integer USING 7", "remark + 1", "12, 13"},
      {"DROP remark", "n", "1, 2"},
      {"ADD note text", "n, note", "1 11, 2 12"},  // it goes on where it has ended
  };
  for (const auto& [change, columns, rows] : cases) {
    SCOPED_TRACE(change);
    // No row is edited after the change, so nothing has made the history follow it when the reader
    // asks.
    store_.psql(std::string("ALTER TABLE parcels ") + change);
    EXPECT_EQ(read(columns), rows);
  }
  store_.psql("ALTER TABLE past RENAME since TO born");
  EXPECT_EQ(read("n"), "1, 2");
  // Somebody has asked before the change, and reads after it.
  ASSERT_EQ(ask("n"), 0);
  // The query was defined for the table as it was before, and is executed only now. It has to give
  // its rows and not an error.
  store_.psql("ALTER TABLE parcels ADD width integer");
  EXPECT_EQ(execute(), "1, 2");
  GX_stream_free(stream);
  GX_connection_free(others);
  // PostgreSQL drops no role that still has rights somewhere, so these go first.
  store_.psql("DROP OWNED BY " + reader + "; DROP ROLE " + reader);
}

// Another program exchanges the histories of two tables, or puts a copy in the place of one: the
// past stays that of the table, also for who has read it before.
TEST_F(PostgresqlArchives, AreKnownWhateverTheirHistoriesAreCalled) {
  store_.psql("CREATE TABLE lots (n integer, note text); INSERT INTO lots VALUES (7)");
  ASSERT_EQ(register_table(handle_, "lots", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "lots", "lots_past"), 0);
  double moment = 0;
  const WChar* archived[] = {u"parcels"};
  ASSERT_EQ(GX_archive_differences_init(handle_, 1, archived, &moment), 0);
  // From here on the sum tells whose rows were read: 0 is the past of parcels, 20 its present, 7
  // the past of lots and 1 the present of lots.
  store_.psql("UPDATE parcels SET n = 1; UPDATE lots SET n = 1");
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), 0);
  const auto define = [&] {
    const char *sum = "sum(n)", *tables[] = {"parcels"};
    const GX_SQL_CONSTRUCT_A parcels{1, const_cast<char**>(tables), nullptr};
    EXPECT_EQ(GX_stream_set_branch_moment(stream, 0, moment, 0, 0), 0);
    return GX_stream_query(stream, 1, &sum, &parcels);
  };
  const auto read = [&] {
    int32_t sum = -1;
    int32_t status = GX_stream_execute(stream);
    if (!status) status = GX_stream_fetch(stream);
    return status ? status : GX_stream_get_integer(stream, 1, &sum) + sum;
  };
  ASSERT_EQ(define(), 0);
  EXPECT_EQ(read(), 0);
  for (const char* change :
       {"ALTER TABLE past RENAME TO x; ALTER TABLE lots_past RENAME TO past; ALTER TABLE x RENAME "
        "TO lots_past",
        "ALTER TABLE lots_past RENAME TO kept; CREATE TABLE lots_past AS SELECT * FROM past"}) {
    SCOPED_TRACE(change);
    // After the first change the history of parcels is called lots_past, and that of lots is
    // called past. After the second the history of parcels is called kept, and lots_past is a mere
    // copy of that of lots.
    store_.psql(change);
    // A query defined before the change is refused instead of reading the table that now has the
    // name. Once it is defined again, it finds the right history under its new name.
    EXPECT_EQ(read(), GXE_SCHEMA_CHANGED);
    GX_stream_close(stream, 1);
    ASSERT_EQ(define(), 0);
    EXPECT_EQ(read(), 0);
  }
  GX_stream_free(stream);
  // While somebody asks when the table was changed.
  double last = 0, later = 0;
  ASSERT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels", &last), 0);
  // Makes the last edit of lots later than that of parcels, so that an answer from the wrong
  // history would differ.
  store_.psql("UPDATE lots SET n = 2");
  {
    // Until this commits, kept is the history of parcels. Afterwards it is that of lots, so a name
    // looked up before and used after would lead to the wrong table.
    const kob::test::Sleeper other(
        store_,
        "BEGIN; ALTER TABLE kept RENAME TO x; ALTER TABLE past RENAME TO kept; SELECT "
        "pg_sleep(0.3); COMMIT");
    EXPECT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels", &later), GXE_SCHEMA_CHANGED);
  }
  EXPECT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels", &later), 0);
  EXPECT_EQ(later, last);
}

// Whoever goes on with the plan that he made while it was small.
TEST_F(PostgresqlArchives, AreWrittenWithoutALookAtAllOfThem) {
  // 4980 more rows, then 20 single updates of one row. All of it goes in one call with the update
  // that comes first, when the table has only 20 rows.
  std::string edits = "INSERT INTO parcels SELECT i, 0, 'x' FROM generate_series(21, 5000) i; ";
  for (int i = 0; i < 20; ++i) edits += "UPDATE parcels SET n = n + 1 WHERE id = 1; ";
  store_.psql("UPDATE parcels SET n = 1 WHERE id = 2; " + edits);
  const std::string read = store_.psql(
      "SELECT sum(idx_tup_read) FROM pg_stat_user_indexes WHERE relname IN ('parcels', 'past')");
  // If each of the 20 updates went through all 5000 entries of an index, that alone would be 100
  // 000, twice the limit.
  EXPECT_LT(std::stoll(read), 50'000);
}

// The history stays, with what the transaction itself has changed. Nothing else does.
TEST_F(PostgresqlArchives, LeaveNothingElseBehind) {
  // Counts relations and functions whose names begin with kob_ and have the number 1 as a part of
  // their own, such as kob_changed_1 and kob_archive_1. A 12 at the end wouldn't match.
  const std::string beside =
      "SELECT count(*) FROM (SELECT relname FROM pg_class WHERE relnamespace = "
      "'public'::regnamespace UNION ALL SELECT proname FROM pg_proc WHERE pronamespace = "
      "'public'::regnamespace) known (name) WHERE name ~ '^kob_.*_1(_|$)'";
  // Something must be there at first, or the 0 after the deletion would prove nothing.
  EXPECT_NE(store_.psql(beside), "0");
  // The edit and the deletion of the table share a transaction, so the 7 has to reach the history
  // although the table is gone at the commit.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(run("UPDATE parcels SET n = 7 WHERE id = 1"), 0);
  ASSERT_EQ(GX_table_delete(handle_, "parcels"), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(store_.psql(beside), "0");
  EXPECT_EQ(store_.psql("SELECT n FROM past WHERE id = 1 ORDER BY since DESC LIMIT 1"), "7");
  EXPECT_EQ(GX_table_delete(handle_, "past"), 0);
}

// Who edits a table needs no right to its history, and can't write another one.
TEST_F(PostgresqlArchives, GiveTheRightsOfTheirTables) {
  const std::string editor = store_.database() + "_editor";
  store_.psql("CREATE ROLE " + editor + "; GRANT UPDATE ON parcels TO " + editor);
  // The right to change comes by SQL and the one to read by the library. The latter also opens the
  // history to the editor, who reads it below without a grant of its own.
  ASSERT_EQ(GX_table_grant_access(handle_, "parcels", GX_SELECT_PRIVILEGE, 0, editor.c_str()), 0);
  const std::string as_editor = "SET ROLE " + editor + "; ";
  const std::string before = last_moment();
  store_.psql(as_editor + "UPDATE parcels SET n = 7 WHERE id = 1");
  EXPECT_EQ(store_.psql(as_editor + at(last_moment())), "7");
  EXPECT_EQ(store_.psql(as_editor + at(before)), "0");
  for (const char* forbidden :
       {"UPDATE past SET n = 1", "DELETE FROM past", "DELETE FROM kob_changed_1",
        "UPDATE kob_store.kob_clock SET last = last + 100",
        "UPDATE kob_store.kob_archives SET flags = 0",
        "CREATE TEMP TABLE mine (id integer); CREATE TRIGGER t AFTER INSERT ON mine EXECUTE "
        "FUNCTION kob_archive_1()"}) {
    SCOPED_TRACE(forbidden);
    // If the statement succeeds, RAISE ends the block with an error that the handler doesn't
    // catch. Only a lack of rights gives the empty answer. The statement stands between single
    // quotes, so it can't hold any itself.
    EXPECT_EQ(store_.psql("DO $$ BEGIN SET ROLE " + editor + "; EXECUTE '" + forbidden +
                          "'; RAISE 'it may'; EXCEPTION WHEN insufficient_privilege THEN END $$"),
              "");
  }
  // Also when the right comes by SQL.
  const std::string reader = store_.database() + "_reader";
  // This one gets a right to parcels alone, and by SQL, so the library isn't told. Reading a
  // moment through it must nevertheless give the 7 that the editor wrote.
  store_.psql("CREATE ROLE " + reader + " LOGIN; GRANT SELECT ON parcels TO " + reader);
  GX_ERROR_A error{};
  GX_CONNECTION* handle = nullptr;
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, reader.c_str(),
                                 nullptr, &error, &handle),
            0);
  ASSERT_EQ(GX_stream_create(handle, &stream), 0);
  const WChar* archived[] = {u"parcels"};
  double now = 0;
  ASSERT_EQ(GX_archive_differences_init(handle, 1, archived, &now), 0);
  ASSERT_EQ(GX_stream_set_branch_moment(stream, 0, now, 0, 0), 0);
  const char *columns[] = {"n"}, *tables[] = {"parcels"};
  char where[] = "id = 1";
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), where};
  ASSERT_EQ(GX_stream_query(stream, 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream), 0);
  ASSERT_EQ(GX_stream_fetch(stream), 0);
  int32_t n = 0;
  EXPECT_EQ(GX_stream_get_integer(stream, 1, &n), 0);
  EXPECT_EQ(n, 7);
  GX_stream_free(stream);
  GX_connection_free(handle);
  store_.psql("DROP OWNED BY " + editor + ", " + reader + "; DROP ROLE " + editor + ", " + reader);
}

// An owner of the store who is no superuser sends those of tables, whatever these have done to
// them.
TEST(PostgresqlArchivesOfOthers, HaveWhatIsPublishedWhereTheStoresOwnerIsNoSuperuser) {
  const kob::test::TestStore store("");
  const std::string keeper = store.database() + "_keeper", owner = store.database() + "_owner",
                    editor = store.database() + "_editor";
  store.psql("CREATE ROLE " + keeper + " LOGIN; CREATE ROLE " + owner + " LOGIN; CREATE ROLE " +
             editor + " LOGIN; ALTER DATABASE " + store.database() + " OWNER TO " + keeper +
             "; CREATE SCHEMA k AUTHORIZATION " + keeper + "; CREATE SCHEMA a AUTHORIZATION " +
             owner + "; GRANT USAGE ON SCHEMA a TO " + editor);
  // Makes helpers of the fixture callable from outside it. The test has no fixture and creates no
  // Users: they are called as static functions, with a connection of whichever role is needed.
  struct Users : kob::test::Store {
    using Store::connect, Store::register_table, Store::run;
  };
  for (const auto& [user, table] : {std::pair{keeper, "k.towns"}, {owner, "a.roads"}}) {
    GX_CONNECTION* const handle = Users::connect(store.instance(), user);
    ASSERT_EQ(Users::run(handle, std::string("CREATE TABLE ") + table + " (name varchar(40))"), 0);
    ASSERT_EQ(Users::register_table(handle, table, "id", GX_ROWID_ENGINE, true), 0);
    if (user == owner) ASSERT_EQ(kob::test::archive_table(handle, table, "a.past"), 0);
    GX_connection_free(handle);
  }
  const auto as_owner = [&](const std::string& sql) {
    return store.psql("SET SESSION AUTHORIZATION " + owner + "; " + sql);
  };
  // Versions that still hold have an end far in the future, so this lists the present rows as the
  // history knows them.
  const std::string names =
      "SELECT string_agg(name, ' ' ORDER BY entry) FROM a.past WHERE until > '9000-01-01'";
  as_owner("GRANT SELECT, INSERT, UPDATE, DELETE ON a.roads TO " + editor);
  GX_CONNECTION* const handle = Users::connect(store.instance(), editor);
  const auto publish = [&](const char* name) {
    return kob::test::edit(handle, "a.roads", "DEFAULT", name);
  };
  EXPECT_EQ(publish("Thun"), 0);
  // The owner changes the table by SQL, and the next to add a row is the editor, who owns neither
  // the table nor the store. His edit has to succeed and to reach the history all the same.
  as_owner("ALTER TABLE a.roads ADD lanes integer NOT NULL DEFAULT 2");
  EXPECT_EQ(publish("Bern"), 0);
  EXPECT_EQ(store.psql(names), "Thun Bern");
  as_owner("ALTER TABLE a.roads RENAME lanes TO tracks");
  EXPECT_EQ(publish("Biel"), 0);
  EXPECT_EQ(store.psql(names), "Thun Bern Biel");
  // A single value for all three rows: Thun, published before the column was there, has its
  // default too, and the column goes by its new name in the history.
  EXPECT_EQ(store.psql("SELECT DISTINCT tracks FROM a.past"), "2");
  GX_connection_free(handle);
  // The database gets another owner before its keeper is dropped, as DROP OWNED doesn't remove a
  // database, and a role that owns one can't be dropped.
  store.psql("DROP OWNED BY " + owner + ", " + editor + " CASCADE; ALTER DATABASE " +
             store.database() + " OWNER TO CURRENT_USER; DROP OWNED BY " + keeper +
             " CASCADE; DROP ROLE " + keeper + ", " + owner + ", " + editor);
}

}  // namespace
