// Faulty shapes of a SQLite store are found and repaired, whatever the keys of their rows are.
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/places.h"

namespace {

// Puts faulty polygons into a store as raw blobs by SQL, then has the library find and repair
// them. ShapeCheck::call runs either the check or the repair, keeps its code in status and hands
// the result over as a Summary, which this deleter frees. The next call overwrites status, so it
// must be read before that. What was repaired is confirmed by other means as well: a second check,
// ST_IsValid, the state of the spatial index and, for random rings, SpatiaLite.
struct Free {
  void operator()(GX_SHAPESCHECKREPAIRSUMMARY* summary) const {
    GX_shapecheckrepairsummary_free(summary);
  }
};
using Summary = std::unique_ptr<GX_SHAPESCHECKREPAIRSUMMARY, Free>;

// Closed, free of crossings and in the expected order, so a check has nothing to say about it.
constexpr const char* kGood = "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))";

class ShapeCheck : public kob::test::Places {
 protected:
  using Function = int32_t (*)(GX_CONNECTION*, const WChar*, GX_SHAPESCHECKREPAIRSUMMARY**);
  // If the function fails, the Summary is null and status tells why, so tests of failures look at
  // both.
  Summary call(Function function, const WChar* table = u"places") {
    GX_SHAPESCHECKREPAIRSUMMARY* summary = nullptr;
    status = function(handle_, table, &summary);
    return Summary(summary);
  }
  Summary check(const WChar* table = u"places") { return call(GX_table_check_shapes, table); }
  Summary repair(const WChar* table = u"places") { return call(GX_table_repair_shapes, table); }

  int32_t status = 0;
};

// Squares of the layer's grid as another program stored them: the library refuses such shapes. Each
// has its first point and the ways to the next ones.
#define SQUARE(length, ways) \
  "x'64000000050000001008" length "000000010000008090BCFD028090BCFD02" ways "'"
// Crosses itself and counts as corrupt, while kClockwise below is only in the wrong order and
// counts as reordered. A repair rewrites both.
constexpr const char* kBowTie =
    SQUARE("24", "80DAC40980DAC40900C0DAC409C0DAC40980DAC40900C0DAC409");
constexpr const char* kClockwise = SQUARE("1E", "0080DAC40980DAC4090000C0DAC409C0DAC40900");

TEST_F(ShapeCheck, FindsAndRepairs) {
  ASSERT_NO_FATAL_FAILURE(insert(-1, kGood));
  ASSERT_NO_FATAL_FAILURE(insert(7, "POINT EMPTY"));
  // With the two rows above there are six, and their keys include 0 and negative numbers, which a
  // search that starts at 1 would miss.
  ASSERT_EQ(run(("INSERT INTO places VALUES (0, 'a', " + std::string(kBowTie) + "), (-5, 'b', " +
                 kBowTie + "), (3, 'c', " + kClockwise + "), (4, 'd', NULL)")
                    .c_str()),
            GXE_SUCCESS);
  const Summary found = check();
  ASSERT_EQ(status, GXE_SUCCESS);
  EXPECT_EQ(found->rowsfetched, 6);
  EXPECT_EQ(found->invalidcount, 2);
  // Rows -5, -1, 0 and 3. The empty point and the NULL are fetched but not tested.
  EXPECT_EQ(found->shapestested, 4);
  EXPECT_EQ(found->shapescorrupt, 2);
  EXPECT_EQ(found->shapesreordered, 1);
  EXPECT_EQ(found->shapesrepaired, 0);
  // Just the rows with something to report, in the order of their keys: -5, 0 and 3. So infos[2]
  // is the clockwise square.
  ASSERT_EQ(found->num_infos, 3);
  EXPECT_EQ(found->infos[0]->row_id, -5);
  EXPECT_EQ(found->infos[0]->checkresult, GXE_SELF_INTERSECTING);
  EXPECT_EQ(found->infos[2]->shapereordered, 1);

  const Summary repaired = repair();
  ASSERT_EQ(status, GXE_SUCCESS);
  // The two that cross themselves and the one in the wrong order.
  EXPECT_EQ(repaired->shapesrepaired, 3);
  EXPECT_EQ(number("SELECT count(*) FROM places WHERE ST_IsValid(shape) = 0"), 0);
  const Summary clean = check();
  EXPECT_EQ(clean->num_infos, 0);
  // As many as before, so the repair has not turned a shape into an empty one or a NULL.
  EXPECT_EQ(clean->shapestested, 4);
  // The repair changes shapes that the R-tree index covers, and rtreecheck returns 'ok' only if
  // the index is still consistent.
  EXPECT_EQ(number("SELECT rtreecheck('kob_index_1') = 'ok'"), 1);
}

// A number in a blob: 6 bits and the sign, then 7 bits in each byte, the lowest ones first.
void append_number(int64_t number, std::string* hex) {
  uint64_t left = static_cast<uint64_t>(std::abs(number));
  uint32_t byte = (number < 0 ? 0x40 : 0) | (left & 0x3f);
  left >>= 6;
  const auto put = [&](uint32_t value) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", value);
    *hex += digits;
  };
  for (; left; left >>= 7) {
    put(byte | 0x80);
    byte = left & 0x7f;
  }
  put(byte);
}

// Scattered rings, most of which cross themselves, as other programs may store them. Another
// library judges them before and after.
TEST_F(ShapeCheck, AgreesWithAnotherLibrary) {
  constexpr int kRings = 100, kCorners = 5;
  // Stored units in one unit of the text, so a step from 1 to 3 is written as 2,000,000.
  constexpr int64_t kUnits = 1'000'000;
  std::mt19937 random(7);  // the same rings each time
  ASSERT_EQ(run("CREATE TABLE texts (id INTEGER PRIMARY KEY, text varchar(500))"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  for (int id = 1; id <= kRings; ++id) {
    // Each ring is built in two forms from the same corners: as text for the other library and as
    // a blob for this one.
    std::string text = "POLYGON((", points;
    // Each point is stored as its distance from the one before, and the first as its distance from
    // the false origin: x = 7 becomes 407 times kUnits.
    int64_t first[2]{}, last[2] = {-400, -400};  // the false origin
    // One round more than there are corners; the last repeats the first point and so closes the
    // ring.
    for (int corner = 0; corner <= kCorners; ++corner) {
      const int64_t place[] = {corner < kCorners ? int64_t(random() % 20) : first[0],
                               corner < kCorners ? int64_t(random() % 20) : first[1]};
      if (!corner) std::copy_n(place, 2, first);
      text += (corner ? "," : "") + std::to_string(place[0]) + " " + std::to_string(place[1]);
      for (int i : {0, 1})
        append_number((place[i] - std::exchange(last[i], place[i])) * kUnits, &points);
    }
    char head[40];
    // The head holds the number of points, 6 with the closing one, and the length in bytes. points
    // has two hex digits for each byte, hence the half.
    std::snprintf(head, sizeof head, "64000000%02X0000001008%02X00000001000000", kCorners + 1,
                  static_cast<int>(points.size() / 2));
    const std::string row = std::to_string(id);
    ASSERT_EQ(
        run(("INSERT INTO places VALUES (" + row + ", '', x'" + head + points + "')").c_str()),
        GXE_SUCCESS);
    ASSERT_EQ(run(("INSERT INTO texts VALUES (" + row + ", '" + text + "))')").c_str()),
              GXE_SUCCESS);
  }
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);

  sqlite3* opened = nullptr;
  ASSERT_EQ(sqlite3_open(":memory:", &opened), SQLITE_OK);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> other(opened, sqlite3_close);
  // SQLite refuses to load extensions until a connection allows it, so this must come before the
  // loading.
  sqlite3_db_config(opened, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 1, nullptr);
  ASSERT_EQ(sqlite3_load_extension(opened, "mod_spatialite", nullptr, nullptr), SQLITE_OK);
  ASSERT_EQ(
      sqlite3_exec(opened, ("ATTACH '" + path_ + "' AS store").c_str(), nullptr, nullptr, nullptr),
      SQLITE_OK);
  // Gives the ids for which the query finds a fault. The queries ask for IS NOT 1 and not for = 0,
  // so that a NULL, as for a text that can't be read, counts as a fault too.
  const auto faulty = [&](const char* sql) {
    std::set<int64_t> ids;
    sqlite3_stmt* row = nullptr;
    testing::internal::CaptureStderr();  // where it tells of each fault
    EXPECT_EQ(sqlite3_prepare_v2(opened, sql, -1, &row, nullptr), SQLITE_OK);
    while (sqlite3_step(row) == SQLITE_ROW) ids.insert(sqlite3_column_int64(row, 0));
    sqlite3_finalize(row);
    testing::internal::GetCapturedStderr();
    return ids;
  };
  // One repair is enough to learn both things: each info holds what was wrong before and whether
  // the repair failed.
  const Summary found = repair();
  std::set<int64_t> corrupt, not_repaired;
  for (int64_t i = 0; i < found->num_infos; ++i) {
    const GX_SHAPECHECKREPAIRINFO& info = *found->infos[i];
    if (info.checkresult) corrupt.insert(info.row_id);
    if (info.repairresult) not_repaired.insert(info.row_id);
  }
  // Not just the number but the very ids must agree. The table texts keeps the rings as they were,
  // so it can be asked after the repair.
  EXPECT_EQ(corrupt,
            faulty("SELECT id FROM store.texts WHERE IsValid(GeomFromText(text)) IS NOT 1"));
  EXPECT_EQ(found->invalidcount, static_cast<int64_t>(corrupt.size()));
  EXPECT_THAT(not_repaired, testing::IsEmpty());
  EXPECT_EQ(status, GXE_SUCCESS);
  EXPECT_EQ(check()->num_infos, 0);
  EXPECT_EQ(number("SELECT rtreecheck('kob_index_1') = 'ok'"), 1);

  std::string text(20'000, '\0');
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, shape FROM places"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  while (!GX_stream_fetch(stream_)) {
    ASSERT_EQ(GX_stream_get_shape(stream_, 2, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_as_text(shape_, static_cast<int32_t>(text.size()), text.data()),
              GXE_SUCCESS);
    // This query gives a row only if the repaired shape is faulty, so an empty set is the good
    // outcome. c_str cuts the buffer, which keeps its full 20,000 characters, at the end of the
    // text.
    EXPECT_THAT(faulty(("SELECT 1 WHERE IsValid(GeomFromText('" + std::string(text.c_str()) +
                        "')) IS NOT 1")
                           .c_str()),
                testing::IsEmpty())
        << text.c_str();
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// A row whose blob is damaged hides no other row.
TEST_F(ShapeCheck, GoesOnBehindWhatCanNotBeRead) {
  ASSERT_NO_FATAL_FAILURE(insert(1, kGood));
  ASSERT_EQ(run(("INSERT INTO places VALUES (3, 'c', " + std::string(kBowTie) + ")").c_str()),
            GXE_SUCCESS);
  // Rows 1 and 3 went in with the trigger in place; it is dropped so that it doesn't run on the
  // damaged blob.
  ASSERT_EQ(run("DROP TRIGGER kob_insert_1"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO places VALUES (2, 'b', x'0102')"), GXE_SUCCESS);
  const char* columns[] = {"name", "shape"};
  GX_ERROR_A error{};
  ASSERT_EQ(GX_stream_fetch_row(stream_, "places", 2, 2, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_shape(stream_, 2, shape_), GXE_INVALID_COLUMN_VALUE);
  ASSERT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_STREQ(error.err_msg1, "shape: Invalid column value");
  EXPECT_THAT(error.err_msg2, testing::StartsWith("the value in the store can't be read: it is "));
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  const Summary repaired = repair();
  // The call as a whole succeeds although row 2 can't be repaired; that failure stands in the
  // row's own info.
  EXPECT_EQ(status, GXE_SUCCESS);
  ASSERT_EQ(repaired->num_infos, 2);
  EXPECT_EQ(repaired->infos[0]->row_id, 2);
  EXPECT_NE(repaired->infos[0]->repairresult, 0);
  EXPECT_EQ(repaired->shapesrepaired, 1);
  EXPECT_EQ(number("SELECT ST_IsValid(shape) FROM places WHERE id = 3"), 1);
  // What can't be read is left byte for byte as it was.
  EXPECT_EQ(number("SELECT shape = x'0102' FROM places WHERE id = 2"), 1);
}

// Keys are values, whatever they hold, and each finds its own row.
TEST_F(ShapeCheck, TakesTextsForKeys) {
  ASSERT_EQ(
      run("CREATE TABLE \"o'brien \"\"x\"\"\" (\"the key\" varchar(40) PRIMARY KEY NOT NULL)"),
      GXE_SUCCESS);
  // The fixture's layer is for another table, so its name is cleared first. The new one has 11
  // characters and a terminator of 2 bytes each, which makes 24.
  memset(layer_.table, 0, sizeof layer_.table);
  memcpy(layer_.table, u"o'brien \"x\"", 24);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  // Put into a statement as text, the second key would make a condition that is true for every
  // row. The empty text is a key like any other.
  ASSERT_EQ(
      run(("INSERT INTO \"o'brien \"\"x\"\"\" VALUES ('O''Hara', " + std::string(kBowTie) +
           "), ('x'' OR ''a''=''a', " + kClockwise + "), ('', " + kBowTie + "), ('none', NULL)")
              .c_str()),
      GXE_SUCCESS);
  const Summary repaired = repair(u"o'brien \"x\"");
  ASSERT_EQ(status, GXE_SUCCESS);
  EXPECT_EQ(repaired->shapesrepaired, 3);
  EXPECT_EQ(number("SELECT count(*) FROM \"o'brien \"\"x\"\"\" WHERE ST_IsValid(shape) = 1"), 3);
  // Both bow ties end as the same shape and the clockwise square as another, and NULL is not
  // counted. An update that hit the wrong row would change this number.
  EXPECT_EQ(number("SELECT count(DISTINCT shape) FROM \"o'brien \"\"x\"\"\""), 2);
}

// The usual table: registered, with row ids that the store gives, and shapes with heights.
TEST_F(ShapeCheck, KeepsHeightsInRegisteredTables) {
  ASSERT_EQ(run("CREATE TABLE hills (name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "hills", "oid"), GXE_SUCCESS);
  layer_.table[0] = 0;
  memcpy(layer_.table, u"hills", 12);
  layer_.eflags |= GX_3D_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  const char* columns[] = {"shape"};
  // The library first stores a good shape, so that the row gets its row id in the usual way; the
  // update below then replaces just the blob.
  ASSERT_EQ(GX_stream_insert_table(stream_, "hills", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(
      GX_shape_generate_from_text("POLYGON Z ((0 0 5, 10 0 5, 10 10 5, 0 10 5, 0 0 5))", shape_),
      GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Two of its corners change places.
  ASSERT_EQ(
      run("UPDATE hills SET shape = x'640000000500000012082C000000010100008090BCFD028090BCFD02"
          "80DAC40980DAC40900C0DAC409C0DAC40980DAC40900C0DAC40988D2AF5F00000000'"),
      GXE_SUCCESS);
  const Summary found = repair(u"hills");
  ASSERT_EQ(status, GXE_SUCCESS);
  EXPECT_EQ(found->invalidcount, 1);
  EXPECT_EQ(found->shapesrepaired, 1);
  EXPECT_EQ(check(u"hills")->num_infos, 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM hills"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  char text[1000] = "";
  ASSERT_EQ(GX_shape_as_text(shape_, sizeof text, text), GXE_SUCCESS);
  // With two corners exchanged the square crosses itself in its middle, at 5 5, and falls into two
  // parts. The new corner there must get a height too, and it is 5 like that of all the others.
  EXPECT_THAT(text,
              testing::AllOf(testing::StartsWith("MULTIPOLYGON Z"), testing::HasSubstr("(5 5 5")));
}

TEST_F(ShapeCheck, LeavesTheCallersTransactionOpen) {
  ASSERT_EQ(run(("INSERT INTO places VALUES (1, 'a', " + std::string(kBowTie) + ")").c_str()),
            GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(repair()->shapesrepaired, 1);
  EXPECT_EQ(status, GXE_SUCCESS);
  // Succeeds only if the transaction is still open, so the repair can't have committed it. The
  // check below then finds the old fault again.
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(check()->shapescorrupt, 1);
}

TEST_F(ShapeCheck, NeedsShapesAndWaysToFindThem) {
  ASSERT_EQ(run("CREATE TABLE plain (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  EXPECT_EQ(check(u"plain"), nullptr);
  EXPECT_EQ(status, GXE_NO_ROW_ID_OR_SHAPE);
  EXPECT_EQ(check(nullptr), nullptr);
  EXPECT_EQ(status, GXE_NULL_POINTER);
  EXPECT_EQ(check(u"missing"), nullptr);
  EXPECT_EQ(status, GXE_TABLE_NOT_FOUND);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "places"), GXE_SUCCESS);
  // Registers the table as one without row ids, so there is no key by which a faulty row could be
  // named.
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "", GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE),
            GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);
  GX_reginfo_free(registration);
  // An empty table has no row that would need a key, so the check succeeds; the first row makes it
  // fail.
  EXPECT_EQ(check()->rowsfetched, 0);
  EXPECT_EQ(status, GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(insert(1, kGood));
  EXPECT_EQ(check(), nullptr);
  EXPECT_EQ(status, GXE_INVALID_COLUMN_TYPE);
}

TEST_F(ShapeCheck, CompactingGivesRoomBack) {
  // 1000 rows of 2000 random bytes make the file grow to about 2 MB. Dropping the table only marks
  // its pages as free, so the small size below is due to the compacting.
  ASSERT_EQ(run("CREATE TABLE t AS WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < "
                "1000) SELECT randomblob(2000) AS b FROM n"),
            GXE_SUCCESS);
  ASSERT_EQ(run("DROP TABLE t"), GXE_SUCCESS);
  ASSERT_EQ(GX_database_compact(handle_), GXE_SUCCESS);
  EXPECT_LT(std::filesystem::file_size(path_), 200'000u);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_STREQ(error.err_msg1, "Success");
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // SQLite can't rebuild a file inside a transaction, so the call fails, but the transaction stays
  // open and can be rolled back.
  EXPECT_EQ(GX_database_compact(handle_), GXE_DBMS_ERROR);
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
}

}  // namespace
