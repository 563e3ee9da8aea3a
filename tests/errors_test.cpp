// Mistakes that users make: each has its status and a text that helps, leaves nothing half done,
// and the connection goes on.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::HasSubstr;

// Makes mistakes on purpose through the C interface and checks the status, the text and the state
// that is left behind. The fixture gives each test a table t with one row and a layer of points.
// Most tests keep their mistakes in an array of lambdas with the status and a part of the text
// that is expected, and one loop runs them all. Errors of statements are read from the stream,
// those of administrative calls from the connection. FullDisk builds on the same fixture, limits
// the size of the database and fills it until rows are refused.
class Mistakes : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer, s varchar(2000) UNIQUE)"), 0);
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    layer.eflags = GX_POINT_TYPE_MASK;
    // copy writes no closing zero; the record was zeroed above, so what follows the name ends it.
    std::u16string_view(u"t").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    coordref_ = coordref(4326);
    layer.coordref = coordref_;
    ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), 0);
    ASSERT_EQ(run("INSERT INTO t (id, n, s) VALUES (1, 1, 'first')"), 0);
  }
  void TearDown() override {
    GX_coordref_free(coordref_);
    Store::TearDown();
  }
  static GX_COORDREF* coordref(int32_t id) {
    GX_COORDREF* made = nullptr;
    EXPECT_EQ(GX_coordref_create(&made), 0);
    EXPECT_EQ(GX_coordref_set_xy(made, -400, -400, 1000), 0);
    EXPECT_EQ(GX_coordref_set_by_id(made, id), 0);
    return made;
  }

  // Only defines the insert; the values are set afterwards by their place in this list, counted
  // from 1. The status goes back unchecked, because some mistakes are found here already.
  int32_t insert_into(const char* table, std::vector<const char*> columns) {
    return GX_stream_insert_table(stream_, table, static_cast<int16_t>(columns.size()),
                                  columns.data());
  }
  // Needs an insert that was defined with id first and a text second, as fill does it. The first
  // call that fails ends it, and its status is what the caller sees.
  int32_t insert(int32_t id, const std::string& text) {
    int32_t status = GX_stream_set_integer(stream_, 1, &id);
    if (!status) status = GX_stream_set_string(stream_, 2, text.c_str());
    return status ? status : GX_stream_execute(stream_);
  }
  // Tries a shape on the column of t and gives the status of the setter: what the layer doesn't
  // take is refused there, so nothing is executed. The shape gets a coordinate reference of its
  // own, which lets a test pass another system than the layer's 4326.
  int32_t set_shape(const char* text, int32_t system = 4326) {
    GX_COORDREF* reference = coordref(system);
    GX_SHAPE* shape = nullptr;
    EXPECT_EQ(GX_shape_create(reference, &shape), 0);
    EXPECT_EQ(GX_shape_generate_from_text(text, shape), 0);
    EXPECT_EQ(insert_into("t", {"shape"}), 0);
    const int32_t status = GX_stream_set_shape(stream_, 1, shape);
    GX_shape_free(shape);
    GX_coordref_free(reference);
    return status;
  }
  // Runs a statement to its end and gives the first status that isn't 0, whether it comes from
  // preparing, executing or fetching. Success is therefore GXE_STREAM_FINISHED and never 0.
  int32_t fetch(const char* sql) {
    int32_t status = GX_stream_prepare_sql(stream_, sql);
    if (!status) status = GX_stream_execute(stream_);
    while (!status) status = GX_stream_fetch(stream_);
    return status;
  }
  // Joins both parts of the stream's last error. Each unit is cut down to one char, which keeps
  // ASCII as it is but not other letters, so expected texts have to be ASCII.
  std::string message() {
    GX_ERROR error{};
    EXPECT_EQ(GX_stream_get_ext_errorW(stream_, &error), 0);
    std::string text;
    for (const WChar* part : {error.err_msg1, error.err_msg2})
      for (const WChar* c = part; *c; ++c) text += static_cast<char>(*c);
    return text;
  }
  // A bare 1 is true for SQLite, while PostgreSQL asks for a boolean there. The tests that count
  // run on SQLite alone.
  int64_t count(const std::string& where = "1") {
    return number("SELECT count(*) FROM t WHERE " + where);
  }

  GX_COORDREF* coordref_ = nullptr;
};

// Every mistake is made twice, outside and inside a transaction, and has to leave t as it was and
// the stream usable.
TEST_F(Mistakes, AreNamed) {
  KOB_ONLY_SQLITE("the texts are SQLite's own");
  ASSERT_EQ(run("CREATE TABLE loose (n integer, d realdate)"), 0);
  // A comment behind the semicolon is no second statement, unlike the DELETE in the mistake with
  // two statements below.
  ASSERT_EQ(run("INSERT INTO loose VALUES (1, NULL); -- and nothing more"), 0);
  sqlite3* other = nullptr;  // a program that takes care of no types
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  // SQLite keeps a text in an integer column if it can't be turned into a number. The getter for
  // integers meets this value below.
  EXPECT_EQ(sqlite3_exec(other, "UPDATE loose SET n = 'many'", nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(other);
  const struct {
    const char* what;
    std::function<int32_t()> make;
    int32_t status;
    const char* text;
  } kMistakes[] = {
      {"a column in an insert",
       [&] {
         return insert_into("t", {"id", "nme"});
       },
       GXE_COLUMN_NOT_FOUND, "no such column: nme"},
      {"a column in a query", [&] { return fetch("SELECT nme FROM t"); }, GXE_COLUMN_NOT_FOUND,
       "no such column: nme"},
      {"a column in SQL", [&] { return fetch("INSERT INTO t (nme) VALUES (1)"); },
       GXE_COLUMN_NOT_FOUND, "table t has no column named nme"},
      {"a table in an insert", [&] { return insert_into("tt", {"id"}); }, GXE_TABLE_NOT_FOUND,
       "no such table: tt"},
      {"a table in SQL", [&] { return fetch("DROP TABLE tt"); }, GXE_TABLE_NOT_FOUND,
       "no such table: tt"},
      {"SQL", [&] { return fetch("SELECT * FORM t"); }, GXE_DBMS_ERROR,
       "near \"FORM\": syntax error"},
      {"an unfinished statement", [&] { return fetch("SELECT (1"); }, GXE_DBMS_ERROR,
       "incomplete input"},
      {"two statements", [&] { return fetch("INSERT INTO t (id) VALUES (5); DELETE FROM t"); },
       GXE_DBMS_ERROR, "more than one statement"},
      {"no statement", [&] { return fetch("-- later"); }, GXE_DBMS_ERROR, "there is no statement"},
      {"a value of another type",
       [&] {
         const double number = 1;
         // Here the insert has to succeed; if it doesn't, its status is returned and the
         // comparison fails on that instead of hiding it.
         const int32_t status = insert_into("t", {"n"});
         return status ? status : GX_stream_set_double(stream_, 1, &number);
       },
       GXE_WRONG_COLUMN_TYPE, "n: Wrong column type"},
      {"a stored value of another type",
       [&] {
         int32_t n = 0;
         EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM loose"), 0);
         EXPECT_EQ(GX_stream_execute(stream_), 0);
         EXPECT_EQ(GX_stream_fetch(stream_), 0);
         return GX_stream_get_integer(stream_, 1, &n);
       },
       GXE_INVALID_COLUMN_VALUE, "Invalid column value"},
      {"a shape in another coordinate reference", [&] { return set_shape("POINT (1 1)", 3857); },
       GXE_INCOMPATIBLE_COORDREFS,
       "the coordinate system is WGS 84 / Pseudo-Mercator here and WGS 84 there"},
      {"a shape of another kind", [&] { return set_shape("LINESTRING (1 1, 2 2)"); },
       GXE_ENTITY_TYPE_NOT_ALLOWED, "the layer takes points, no lines"},
      {"a shape of several parts", [&] { return set_shape("MULTIPOINT (1 1, 2 2, 3 3)"); },
       GXE_ENTITY_TYPE_NOT_ALLOWED, "the layer takes points of one part; this one has 3"},
      {"a shape with heights", [&] { return set_shape("POINT Z (1 1 1)"); },
       GXE_ENTITY_TYPE_NOT_ALLOWED, "the layer takes no heights"},
      {"a getter of another type",
       [&] {
         double number = 0;
         EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM t"), 0);
         EXPECT_EQ(GX_stream_execute(stream_), 0);
         EXPECT_EQ(GX_stream_fetch(stream_), 0);
         return GX_stream_get_double(stream_, 1, &number);
       },
       GXE_WRONG_COLUMN_TYPE, "n: Wrong column type"},
      {"a buffer for characters that take two bytes",
       [&] {
         // Room for the 10 characters that the column declares and a zero, but in UTF-8 each of
         // these letters takes two bytes: 20 are needed, so the getter must refuse and not write
         // past the end.
         char text[11];
         // The mistake is made once in each pass of the outer loop, so the table is there the
         // second time.
         EXPECT_EQ(run("CREATE TABLE IF NOT EXISTS short (s varchar(10))"), 0);
         EXPECT_EQ(run("INSERT INTO short VALUES ('сельсоветы')"), 0);
         EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT s FROM short"), 0);
         EXPECT_EQ(GX_stream_execute(stream_), 0);
         EXPECT_EQ(GX_stream_fetch(stream_), 0);
         return GX_stream_get_string(stream_, 1, text);
       },
       GXE_BUFFER_TOO_SMALL, "10 characters are 20 bytes: GX_stream_get_stringW"},
      {"a computed text that is longer than any buffer for a column",
       [&] {
         // 65535 characters and a zero, the most that a caller would provide after asking for the
         // column's length. hex gives two digits for each of the 40000 bytes, which makes 80000.
         std::vector<char> text(65536);
         EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT hex(zeroblob(40000)) AS digits"), 0);
         EXPECT_EQ(GX_stream_execute(stream_), 0);
         EXPECT_EQ(GX_stream_fetch(stream_), 0);
         return GX_stream_get_string(stream_, 1, text.data());
       },
       GXE_BUFFER_TOO_SMALL,
       "80000 characters are more than the 65535 that the column tells: "
       "GX_stream_get_dynamic_string"},
      {"a text that is no shape", [&] { return fetch("UPDATE t SET shape = 'POINT (1 1)'"); },
       GXE_DBMS_ERROR, "no shape"},
      {"a value that is there", [&] { return fetch("INSERT INTO t (s) VALUES ('first')"); },
       GXE_DBMS_ERROR, "UNIQUE constraint failed: t.s"},
  };
  // The second pass shows that a mistake doesn't end the transaction around it: the row that is
  // inserted afterwards must still be committed.
  for (const bool in_transaction : {false, true}) {
    for (const auto& mistake : kMistakes) {
      SCOPED_TRACE(mistake.what);
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      EXPECT_EQ(mistake.make(), mistake.status);
      // Read before the stream is used again, as later calls may have errors of their own to tell.
      EXPECT_THAT(message(), HasSubstr(mistake.text));
      // Some mistakes leave a statement open, and the next one couldn't define its own on this
      // stream before that is closed.
      EXPECT_EQ(GX_stream_close(stream_, 1), 0);
      EXPECT_EQ(run("INSERT INTO t (id) VALUES (2)"), 0);
      if (in_transaction) EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
      // The row of SetUp and the one just inserted. Had the first of the two statements been run
      // alone, row 5 would make it 3; had both been run, only row 2 would be left.
      EXPECT_EQ(count(), 2);
      EXPECT_EQ(run("DELETE FROM t WHERE id = 2"), 0);
    }
  }
}

// Databases count characters, and some take two units here.
TEST_F(Mistakes, LeaveALongTextToTheGetterForAll) {
  ASSERT_EQ(run("CREATE TABLE places (name nvarchar(5))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO places VALUES ('𠮷𠮷𠮷𠮷')"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT name FROM places"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  // Five units and a zero, as nvarchar(5) suggests. Each of the four characters lies beyond the
  // first 65536 code points and takes two units in UTF-16, so 8 are needed.
  WChar name[6];
  // PostgreSQL has one type for all texts.
  const auto get =
      kob::test::TestStore::is_sqlite() ? GX_stream_get_nstring : GX_stream_get_stringW;
  EXPECT_EQ(get(stream_, 1, name), GXE_BUFFER_TOO_SMALL);
  EXPECT_THAT(message(), HasSubstr("name: "));
  EXPECT_THAT(message(), HasSubstr("8 characters are more than the 5"));
  WChar* whole = nullptr;
  // The refusal above doesn't use up the value: the same column of the same row can still be read
  // whole. The library allocates this text, so it goes back through its own function.
  ASSERT_EQ(GX_stream_get_dynamic_string(stream_, 1, &whole), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(whole), u"𠮷𠮷𠮷𠮷");
  GX_stream_free_dynamic_string(whole);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// The entries build on each other and can't be reordered: each finds the stream as the one before
// left it, from no definition through prepared, executed and fetched to finished and closed.
TEST_F(Mistakes, SayWhatHasToComeFirst) {
  const auto query = [&] { EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, n FROM t"), 0); };
  int32_t n = 0;
  const struct {
    std::function<int32_t()> make;
    int32_t status;
    const char* text;
  } kMistakes[] = {
      {[&] { return GX_stream_execute(stream_); }, GXE_OUT_OF_SEQUENCE, "another definition first"},
      {[&] { return GX_stream_fetch(stream_); }, GXE_OUT_OF_SEQUENCE, "another definition first"},
      {[&] { return GX_stream_set_integer(stream_, 1, &n); }, GXE_OUT_OF_SEQUENCE,
       "another definition first"},
      {[&] { return GX_stream_get_integer(stream_, 1, &n); }, GXE_OUT_OF_SEQUENCE,
       "another definition first"},
      {[&] { return query(), GX_stream_fetch(stream_); }, GXE_OUT_OF_SEQUENCE,
       "GX_stream_execute first"},
      {[&] { return GX_stream_prepare_sql(stream_, "SELECT n FROM t"); }, GXE_STREAM_IN_PROGRESS,
       "GX_stream_close first"},
      {[&] {
         EXPECT_EQ(GX_stream_execute(stream_), 0);
         return GX_stream_get_integer(stream_, 1, &n);
       },
       GXE_OUT_OF_SEQUENCE, "GX_stream_fetch first"},
      {[&] {
         // The one row of t is current now, so the call fails for its column number alone: the
         // query has two columns.
         EXPECT_EQ(GX_stream_fetch(stream_), 0);
         return GX_stream_get_integer(stream_, 3, &n);
       },
       GXE_INVALID_PARAMETER, "column 3 of 2, counted from 1"},
      {[&] {
         // There is no second row, so this fetch ends the result, and the getter has nothing to
         // read from.
         EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
         return GX_stream_get_integer(stream_, 1, &n);
       },
       GXE_OUT_OF_SEQUENCE, "no more rows"},
      {[&] {
         EXPECT_EQ(GX_stream_close(stream_, 1), 0);
         EXPECT_EQ(insert_into("t", {"id", "n"}), 0);
         return GX_stream_set_integer(stream_, 0, &n);
       },
       GXE_INVALID_PARAMETER, "column 0 of 2, counted from 1"},
  };
  for (const auto& mistake : kMistakes) {
    SCOPED_TRACE(&mistake - kMistakes);
    EXPECT_EQ(mistake.make(), mistake.status);
    EXPECT_THAT(message(), HasSubstr(mistake.text));
  }
}

// What an instance, a layer or a registration lacks.
TEST_F(Mistakes, SayWhatIsMissing) {
  ASSERT_EQ(run("CREATE TABLE plain (n integer)"), 0);
  GX_LAYERINFO* layer = nullptr;
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), 0);
  ASSERT_EQ(GX_reginfo_create(&registration), 0);
  // With 0 the types aren't set at all. The record keeps what was set once, so the entry without
  // types has to come before those that have some.
  const auto make_layer = [&](const char* table, int32_t types) {
    EXPECT_EQ(GX_layerinfo_set_spatial_column(layer, table, "shape"), 0);
    if (types) EXPECT_EQ(GX_layerinfo_set_shape_types(layer, types), 0);
    return GX_layer_create(handle_, layer, 0, 0);
  };
  const auto make_registration = [&](const char* table) {
    EXPECT_EQ(GX_reginfo_set_table_name(registration, table), 0);
    return GX_registration_create(handle_, registration);
  };
  const struct {
    std::function<int32_t()> make;
    int32_t status;
    const char* text;
  } kMistakes[] = {
      {[&] { return make_layer("plain", 0); }, GXE_INVALID_ENTITY_MASK,
       "GX_layerinfo_set_shape_types"},
      {[&] { return make_layer("plane", GX_POINT_TYPE_MASK); }, GXE_TABLE_NOT_FOUND, "plane"},
      {[&] { return GX_registration_create(handle_, registration); }, GXE_TABLE_NOT_FOUND,
       "names no table"},
      {[&] { return make_registration("plane"); }, GXE_TABLE_NOT_FOUND, "plane"},
      {[&] {
         // This stays set in the shared record, hence it comes after the registrations that should
         // fail for their table name.
         EXPECT_EQ(GX_reginfo_set_multiversion(registration, 1), 0);
         return make_registration("plain");
       },
       GXE_NO_MANAGED_ROW_ID, "GX_reginfo_set_rowid_column with type 1"},
      {[&] { return GX_version_delete(handle_, "DEFAULT"); }, GXE_NOT_ALLOWED, "can't be deleted"},
      {[&] { return GX_table_drop_column(handle_, "plain", "nope"); }, GXE_COLUMN_NOT_FOUND,
       "\"nope\""},
  };
  for (const auto& mistake : kMistakes) {
    SCOPED_TRACE(&mistake - kMistakes);
    GX_ERROR_A error{};
    EXPECT_EQ(mistake.make(), mistake.status);
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
    const std::string told = std::string(error.err_msg1) + error.err_msg2;
    EXPECT_THAT(told, HasSubstr(mistake.text));
    // An empty pair of quotes would mean that the message names something that nobody has given.
    EXPECT_EQ(told.find("\"\""), told.npos) << told;
  }
  GX_layerinfo_free(layer);
  GX_reginfo_free(registration);

  for (const char* instance : {"kob:postgres:h:d", "postgresql://h/d"}) {
    GX_CONNECTION* none = nullptr;
    GX_ERROR_A error{};
    // There is no connection that could be asked afterwards, so the error comes through the record
    // that is passed in.
    EXPECT_EQ(GX_connection_create(nullptr, instance, nullptr, nullptr, nullptr, &error, &none),
              GXE_NOT_ALLOWED);
    EXPECT_THAT(error.err_msg2, HasSubstr("kob:postgresql:host:database"));
  }
}

// Before the server is asked, too.
TEST_F(Mistakes, InTextsAreToldByTheHandle) {
  GX_ERROR error{};
  EXPECT_EQ(GX_table_delete(handle_, std::string(500, 't').c_str()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_get_ext_errorW(handle_, &error), 0);
  EXPECT_EQ(error.kob_error, GXE_INVALID_PARAMETER);
  // The byte 0xFF occurs nowhere in UTF-8, so the text can't be converted. This one is told by the
  // stream, the long name above by the connection.
  EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT '\xff'"), GXE_CODEPAGE_CONVERSION);
  EXPECT_THAT(message(), HasSubstr("Codepage"));
}

// --- A full disk ---

class FullDisk : public Mistakes {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Mistakes::SetUp());
    KOB_ONLY_SQLITE("nobody can limit a database of PostgreSQL");
    ASSERT_EQ(fetch("PRAGMA max_page_count = 100"), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  // Until there is no more room. Gives the status that tells so.
  int32_t fill(const char* table, bool buffered, int32_t* rows) {
    // Ids go up from 100, away from the row of SetUp, and each text begins with its number because
    // s is UNIQUE in t.
    EXPECT_EQ(insert_into(table, {"id", "s"}), 0);
    EXPECT_EQ(GX_stream_set_write_mode(stream_, buffered), 0);
    int32_t status = 0;
    // rows grows after a failed insert too, so it includes the refused row: if the 51st is
    // refused, rows is 51 and 50 were accepted. The bound of 1000 ends the loop should the disk
    // never be full.
    for (*rows = 0; !status && *rows < 1000; ++*rows)
      status = insert(100 + *rows, std::to_string(*rows) + std::string(1900, 'x'));
    // Buffered rows may be written only now, so the lack of room can show here first. An earlier
    // failure takes precedence.
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  // Lifts the limit on the same connection and checks that one more row goes in, which shows that
  // the failure left no lasting damage to the connection.
  void expect_room_again() {
    EXPECT_EQ(fetch("PRAGMA max_page_count = 100000"), GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    const int32_t before = count();
    EXPECT_EQ(run("INSERT INTO t (id) VALUES (9000)"), 0);
    EXPECT_EQ(count(), before + 1);
    EXPECT_EQ(count("rowid NOT IN (SELECT id FROM kob_index_1) AND shape IS NOT NULL"), 0);
  }
};

TEST_F(FullDisk, RefusesTheRowThatHasNoRoom) {
  int32_t rows = 0;
  EXPECT_EQ(fill("t", false, &rows), GXE_DATABASE_FULL);
  EXPECT_EQ(count(), rows);  // the first one is counted, the last one was refused
  expect_room_again();
}

TEST_F(FullDisk, RefusesABlockWhole) {
  int32_t rows = 0;
  EXPECT_EQ(fill("t", true, &rows), GXE_DATABASE_FULL);
  const int32_t kept = count();
  // The rows that are kept must follow each other without a gap. With 51 kept, these are id 1 and
  // 100 to 149, all below 100 + 50; a hole would push an id past that bound and make the count
  // smaller.
  EXPECT_EQ(count("id = 1 OR id < 100 + " + std::to_string(kept - 1)), kept);
  expect_room_again();
}

// SQLite undoes one row of a table with triggers, but gives up the transaction for others.
TEST_F(FullDisk, NeverKeepsHalfATransaction) {
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // Unlike t, this table has no layer, and so it is the kind for which SQLite gives up the whole
  // transaction.
  ASSERT_EQ(run("CREATE TABLE plain (id INTEGER PRIMARY KEY, s varchar(2000))"), 0);
  for (const bool buffered : {false, true}) {
    int32_t rows = 0;
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(run("INSERT INTO t (id) VALUES (7000)"), 0);
    EXPECT_EQ(fill("plain", buffered, &rows), GXE_DATABASE_FULL);
    // What comes after the failure must not be all that is kept.
    EXPECT_EQ(run("INSERT INTO t (id) VALUES (8000)"), 0);
    // Another try doesn't store it either.
    for (int i = 0; i < 2; ++i)
      EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_DATABASE_FULL);
    // Only the row of SetUp: 7000 from before the failure and 8000 from after it are both gone.
    // The rows in plain must be gone as well, since the second pass uses the same ids again.
    EXPECT_EQ(count(), 1);
    // The failed commit has ended the old transaction, so a new one can start without a rollback,
    // and its own rollback works as usual.
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(run("INSERT INTO t (id) VALUES (8000)"), 0);
    EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
    EXPECT_EQ(count(), 1);
  }
  expect_room_again();
}

}  // namespace
