// How many of 200,000 points lie in each of 5,000 polygons? A spatial join, beside SpatiaLite.
#include <cmath>

#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kPoints = amount(200'000), kAreas = amount(5'000);

// A star with 30 corners around the place with the number id * 7, so area 3 surrounds place 21.
// Both sides build their polygons from this text.
std::string area(int32_t id) {
  constexpr int kCorners = 30;
  const Place at = place(id * 7);
  std::string text = "POLYGON ((";
  for (int i = 0; i <= kCorners; ++i) {
    // Even corners lie 1.2 from the middle and odd ones 2. The last step, 30, wraps to angle 0 and
    // is even like step 0, so it repeats the first corner exactly and closes the ring. An odd
    // number of corners would not close.
    const double angle = 2 * M_PI * (i % kCorners) / kCorners, radius = i % 2 ? 2 : 1.2;
    text += std::to_string(at.x + radius * std::cos(angle)) + " " +
            std::to_string(at.y + radius * std::sin(angle)) + (i < kCorners ? ", " : "))");
  }
  return text;
}

// The same join written by hand. The constructor fills and indexes the database, so that join()
// times nothing but the query.
class SpatiaLite {
 public:
  SpatiaLite() {
    expect(!sqlite3_open(store_path("kob-bench-hand.db").c_str(), &database_), "open");
    // SQLite refuses to load extensions until this is switched on for the connection.
    sqlite3_enable_load_extension(database_, 1);
    expect(!sqlite3_load_extension(database_, "mod_spatialite", nullptr, nullptr), "SpatiaLite");
    // The journal mode cannot change to WAL inside a transaction, so it comes before BEGIN. The
    // metadata tables must exist before AddGeometryColumn() can enter a column in them.
    run("PRAGMA journal_mode=WAL; SELECT InitSpatialMetaData(1, 'NONE'); BEGIN");
    for (const char* sql :
         {"CREATE TABLE t (id INTEGER PRIMARY KEY)", "CREATE TABLE areas (id INTEGER PRIMARY KEY)",
          "SELECT AddGeometryColumn('t', 'shape', -1, 'POINT')",
          "SELECT AddGeometryColumn('areas', 'shape', -1, 'POLYGON')"})
      run(sql);
    // The -1 is the reference given to AddGeometryColumn() above. A point with another one would
    // be refused by the column.
    sqlite3_stmt* row = prepare("INSERT INTO t VALUES (?, MakePoint(?, ?, -1))");
    for (int32_t id = 1; id <= kPoints; ++id) {
      const Place p = place(id);
      sqlite3_bind_int(row, 1, id);
      sqlite3_bind_double(row, 2, p.x);
      sqlite3_bind_double(row, 3, p.y);
      step(row);
    }
    sqlite3_finalize(row);
    row = prepare("INSERT INTO areas VALUES (?, GeomFromText(?, -1))");
    for (int32_t id = 1; id <= kAreas; ++id) {
      sqlite3_bind_int(row, 1, id);
      // The text is a temporary that is gone after this line, while step() reads it on the next.
      // SQLITE_TRANSIENT makes SQLite take a copy.
      sqlite3_bind_text(row, 2, area(id).c_str(), -1, SQLITE_TRANSIENT);
      step(row);
    }
    sqlite3_finalize(row);
    // The index is built once over all points, after they are in. The areas get none, because the
    // query goes through them one by one and looks up points.
    run("SELECT CreateSpatialIndex('t', 'shape'); COMMIT");
  }
  ~SpatiaLite() { sqlite3_close(database_); }

  int64_t join() {
    // The index gives the points in the box around an area, and ST_Contains() then drops those
    // outside the polygon itself. The left join keeps areas without points, which count as 0.
    sqlite3_stmt* rows = prepare(
        "SELECT a.id, count(t.id) FROM areas a LEFT JOIN t ON t.rowid IN (SELECT rowid FROM "
        "SpatialIndex WHERE f_table_name = 't' AND search_frame = a.shape) AND "
        "ST_Contains(a.shape, t.shape) GROUP BY a.id");
    int64_t sum = 0;
    while (sqlite3_step(rows) == SQLITE_ROW) sum += sqlite3_column_int64(rows, 1);
    sqlite3_finalize(rows);
    return sum;
  }

 private:
  void run(const char* sql) { expect(!sqlite3_exec(database_, sql, 0, 0, 0), sql); }
  void step(sqlite3_stmt* row) {
    // An insert gives no rows, so it must be done at once. The reset makes the statement ready for
    // the next values.
    expect(sqlite3_step(row) == SQLITE_DONE, "a row");
    sqlite3_reset(row);
  }
  // The caller has to finalize the statement.
  sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    expect(!sqlite3_prepare_v2(database_, sql, -1, &statement, nullptr), sql);
    return statement;
  }

  sqlite3* database_ = nullptr;
};

// Puts the same polygons as SpatiaLite has into a second table of the store, with the coordinate
// reference of the store itself.
void add_areas(Library& store) {
  store.run("CREATE TABLE areas (id INTEGER PRIMARY KEY)");
  GX_LAYERINFO layer{};
  // Four bytes, as the zero at the end is copied too. The same holds for the names below, where
  // sizeof counts it.
  memcpy(layer.tag, "LaY", 4);
  memcpy(layer.table, u"areas", sizeof u"areas");
  memcpy(layer.spatial_column, u"shape", sizeof u"shape");
  layer.eflags = GX_AREA_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  layer.coordref = store.coordref();
  Library::check(GX_layer_create(store.connection(), &layer, 0, 0));
  const char* columns[] = {"id", "shape"};
  Library::check(GX_stream_insert_table(store.stream(), "areas", 2, columns));
  // One shape and one insert serve all rows: the shape is filled anew, and the values are set
  // again, before each execution. Columns count from 1, in the order of the array above.
  for (int32_t id = 1; id <= kAreas; ++id) {
    Library::check(GX_shape_generate_from_text(area(id).c_str(), store.shape()));
    Library::check(GX_stream_set_integer(store.stream(), 1, &id));
    Library::check(GX_stream_set_shape(store.stream(), 2, store.shape()));
    Library::check(GX_stream_execute(store.stream()));
  }
  Library::check(GX_stream_close(store.stream(), 1));
}

// Lets the library write the SQL for counting points per area. It is asked once, before the
// timing, so that join() measures the query alone.
std::u16string join_sql(Library& store) {
  constexpr int32_t kContains = 7;
  GX_DBSPATIALJOININFO* info = nullptr;
  Library::check(GX_dbspatialjoininfo_create(&info));
  const WChar* columns[] = {u"id"};
  // Asks for the count of id under the name number. It follows the area's id in the result, which
  // is why join() reads column 2.
  GX_STAT_DESC count{u"id", GX_COUNT_STATS, u"number"}, *counts = &count;
  GX_dbspatialjoininfo_set_join_table_name(info, u"t");
  GX_dbspatialjoininfo_set_join_column_name(info, u"shape");
  GX_dbspatialjoininfo_set_tgt_table_name(info, u"areas");
  GX_dbspatialjoininfo_set_tgt_column_name(info, u"shape");
  GX_dbspatialjoininfo_set_tgt_geom_id_column_name(info, u"id");
  GX_dbspatialjoininfo_set_tgt_column_list(info, 1, columns);
  GX_dbspatialjoininfo_set_aggregated_join_cols(info, 1, &counts);
  GX_dbspatialjoininfo_set_join_spatial_operation(info, kContains);
  WChar* sql = nullptr;
  Library::check(GX_connection_get_spatial_join_sql(store.connection(), info, &sql));
  // Copied because the library's own buffer is freed on the next line.
  const std::u16string text = sql;
  GX_spatial_analysis_free_sql(&sql);
  GX_dbspatialjoininfo_free(info);
  return text;
}

int64_t join(Library& store, const std::u16string& sql) {
  Library::check(GX_stream_prepare_sqlW(store.stream(), sql.c_str()));
  Library::check(GX_stream_execute(store.stream()));
  int64_t sum = 0;
  // The body reads a count and the loop's last part adds it. The loop ends at the first fetch that
  // gives something other than GXE_SUCCESS.
  for (int64_t count = 0; GX_stream_fetch(store.stream()) == GXE_SUCCESS; sum += count)
    Library::check(GX_stream_get_int64(store.stream(), 2, &count));
  Library::check(GX_stream_close(store.stream(), 1));
  return sum;
}

}  // namespace

int main() {
  SpatiaLite theirs;
  Library ours;
  ours.load(kPoints);
  add_areas(ours);
  const std::u16string sql = join_sql(ours);
  // Every round overwrites its sum, so the last round of each side is what gets compared below.
  int64_t our_sum = 0, their_sum = 0;
  compare(
      "join", "SpatiaLite", [&] { our_sum = join(ours, sql); }, [&] { their_sum = theirs.join(); });
  // The store rounds places, and one of them may lie on a border.
  expect(std::abs(our_sum - their_sum) <= 5, "the same count");
}
