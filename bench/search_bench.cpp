// Searches of which little is asked in a large table: some rows of a window, their number, what
// lies in an extent, and which of them a log file lists. They take as long as what they give, not
// as long as what is there.
#include <cmath>
#include <vector>

#include "bench/store.h"

namespace {

using namespace kob::bench;

// Runs the same small searches through the library and through SQLite by hand, and stops the
// program where their answers differ. A Question says what is wanted besides the window; the first
// ask sends it through the library's stream, the second binds the window to a prepared statement,
// and both add up the first column so that one number stands for the rows found. compare_answers
// times the two over the same windows. The log files have no counterpart by hand: there a long log
// is measured against a short one. The last comparison changes the library's table.
const int32_t kCount = amount(300'000);

// A window with about so many of kCount points, none of which lies on its border.
GX_ENVELOPE window(int i, double rows) {
  const Place corner = place(i + 1);
  // Points are spread evenly over 360 by 180 degrees, so the share of the area is the share of the
  // rows. For 100 rows of 300,000 that is 64,800 * 100 / 300,000 = 21.6 square degrees, a side of
  // about 4.65.
  const double side = std::sqrt(360.0 * 180 * rows / kCount);
  // The corner is pulled back where the window would reach beyond 180 or 90, as fewer points would
  // lie in it there. The shift by 1e-4 is smaller than the grid of the points, about 0.0055 by
  // 0.0027 degrees, so the point at the corner falls inside and not on the edge.
  const double x = std::min(corner.x, 180 - side) - 1e-4, y = std::min(corner.y, 90 - side) - 1e-4;
  return {x, y, x + side, y + side};
}

struct Question {
  std::vector<const char*> columns = {"id", "name"};
  // Neither may be null, as ask reads the first character to see whether there is a condition or a
  // log file to set.
  const char *where = "", *log = "";
};

// As an application asks: the query first, then its filter. Gives the sum of the first column.
int64_t ask(Library& ours, const Question& question, const GX_ENVELOPE& e) {
  GX_QUERYINFO* query = nullptr;
  const char* table = "t";
  Library::check(GX_queryinfo_create(&query));
  Library::check(GX_queryinfo_set_columns(query, static_cast<int32_t>(question.columns.size()),
                                          question.columns.data()));
  Library::check(GX_queryinfo_set_tables(query, 1, &table, nullptr));
  if (*question.where) Library::check(GX_queryinfo_set_where_clause(query, question.where));
  if (*question.log) Library::check(GX_queryinfo_set_logfile(query, question.log));
  Library::check(GX_stream_query_with_info(ours.stream(), query));
  GX_FILTER_A filter{};
  filter.table[0] = 't';
  // Six characters are the five letters and the terminator.
  std::copy_n("shape", 6, filter.column);
  filter.filter_type = GX_SHAPE_FILTER;
  filter.truth = 1;
  filter.shape = ours.shape();
  // The filter has only the pointer to this shape. Making the rectangle now, before the filter is
  // handed over, gives it the window of this call instead of the one before.
  Library::check(GX_shape_generate_rectangle(&e, ours.shape()));
  Library::check(GX_stream_set_spatial_constraints64(ours.stream(), 1, 0, 1, &filter));
  Library::check(GX_stream_execute(ours.stream()));
  int64_t sum = 0;
  // A value is added in the step of the loop, after the body has read it. A fetch with any status
  // but zero ends the loop.
  for (int32_t value = 0; !GX_stream_fetch(ours.stream()); sum += value)
    Library::check(GX_stream_get_integer(ours.stream(), 1, &value));
  Library::check(GX_stream_close(ours.stream(), 1));
  GX_queryinfo_free(query);
  return sum;
}

// The same by hand, for a statement whose markers are the window.
int64_t ask(sqlite3_stmt* statement, const GX_ENVELOPE& e) {
  int place = 0;
  // The markers are numbered in this order: ?1 and ?2 are the bounds in x, ?3 and ?4 those in y. A
  // statement given to ask has to use them so.
  for (const double side : {e.minx, e.maxx, e.miny, e.maxy})
    sqlite3_bind_double(statement, ++place, side);
  int64_t sum = 0;
  while (sqlite3_step(statement) == SQLITE_ROW) sum += sqlite3_column_int64(statement, 0);
  // SQLite refuses new values for a statement that is still under way, so without this the next
  // window could not be bound.
  sqlite3_reset(statement);
  return sum;
}

void compare_answers(const std::string& name, const char* their_name, int windows, double rows,
                     Library& ours, const Question& question, sqlite3_stmt* theirs) {
  // Both sums are set to zero within the timed work, not only here, so that each holds one round
  // however often compare repeats it.
  int64_t our_sum = 0, their_sum = 0;
  compare(
      name.c_str(), their_name,
      [&] {
        our_sum = 0;
        for (int i = 0; i < windows; ++i) our_sum += ask(ours, question, window(i, rows));
      },
      [&] {
        their_sum = 0;
        for (int i = 0; i < windows; ++i) their_sum += ask(theirs, window(i, rows));
      });
  expect(our_sum == their_sum, "finding the same");
}

// Half of all rows have the number that is asked for.
void compare_conditions(Library& ours) {
  sqlite3* database = nullptr;
  expect(!sqlite3_open(store_path("kob-bench-lite.db").c_str(), &database), "open");
  // SQLite refuses to load extensions until the connection allows it.
  sqlite3_enable_load_extension(database, 1);
  expect(!sqlite3_load_extension(database, "mod_spatialite", nullptr, nullptr), "mod_spatialite");
  const auto run = [&](const char* sql) {
    expect(!sqlite3_exec(database, sql, nullptr, nullptr, nullptr), sql);
  };
  // The BEGIN at the end stays open over the inserts below, until the COMMIT after them. Otherwise
  // each row would be a transaction of its own.
  run("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; SELECT InitSpatialMetadata(1);"
      "CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, number INTEGER);"
      "SELECT AddGeometryColumn('t', 'shape', 4326, 'POINT', 'XY');"
      "SELECT CreateSpatialIndex('t', 'shape'); CREATE INDEX by_number ON t (number); BEGIN");
  sqlite3_stmt* row = nullptr;
  sqlite3_prepare_v2(database, "INSERT INTO t VALUES (?, ?, ?, MakePoint(?, ?, 4326))", -1, &row,
                     nullptr);
  for (int32_t id = 1; id <= kCount; ++id) {
    const Place p = place(id);
    sqlite3_bind_int(row, 1, id);
    sqlite3_bind_text(row, 2, p.name, -1, SQLITE_STATIC);
    // Not the number that place gives, but 1 for odd ids and 0 for even ones, as the UPDATE of the
    // library's table below does. Both sides then have the same half to find.
    sqlite3_bind_int(row, 3, id % 2);
    sqlite3_bind_double(row, 4, p.x);
    sqlite3_bind_double(row, 5, p.y);
    expect(sqlite3_step(row) == SQLITE_DONE, "a row");
    sqlite3_reset(row);
  }
  sqlite3_finalize(row);
  run("COMMIT");
  sqlite3_stmt* found = nullptr;
  sqlite3_prepare_v2(
      database,
      "SELECT id, name FROM t WHERE number = 1 AND rowid IN (SELECT rowid FROM "
      "SpatialIndex WHERE f_table_name = 't' AND search_frame = BuildMbr(?1, ?3, ?2, "
      "?4))",
      -1, &found, nullptr);
  ours.run("UPDATE t SET number = id % 2");
  ours.run("CREATE INDEX by_number ON t (number)");
  Question question;
  question.where = "number = 1";
  compare_answers("window of 100 rows with a condition", "SpatiaLite", amount(100), amount(100),
                  ours, question, found);
  sqlite3_finalize(found);
  sqlite3_close(database);
}

void compare_counts(Library& ours, ByHand& theirs) {
  // A box overlaps the window if it ends no earlier than the window starts and starts no later
  // than the window ends, in x and in y. The one row of the result has the count in its first
  // column, so the sum that ask gives is the count.
  sqlite3_stmt* count = theirs.prepare(
      "SELECT count(*) FROM i WHERE maxx >= ?1 AND minx <= ?2 AND maxy >= ?3 AND miny <= ?4");
  Question question;
  question.columns = {"COUNT(*)"};
  for (const int rows : {amount(10), amount(1000), amount(50'000)})
    compare_answers("count of " + std::to_string(rows) + " rows", "by hand",
                    amount(rows > 1000 ? 10 : 200), rows, ours, question, count);
  sqlite3_finalize(count);
}

void compare_extents(Library& ours, ByHand& theirs) {
  // The constant 1 in the first column makes the sum of ask the number of rows.
  sqlite3_stmt* shapes = theirs.prepare(
      "SELECT 1, shape FROM t WHERE id IN (SELECT id FROM i WHERE maxx >= ?1 AND minx <= ?2 AND "
      "maxy >= ?3 AND miny <= ?4)");
  GX_QUERYINFO* query = nullptr;
  const char* table = "t";
  Library::check(GX_queryinfo_create(&query));
  Library::check(GX_queryinfo_set_tables(query, 1, &table, nullptr));
  for (const int rows : {amount(10), amount(1000)}) {
    const int kExtents = amount(20);
    int64_t our_sum = 0, their_sum = 0;
    compare(("statistics of " + std::to_string(rows) + " points").c_str(), "by hand",
            [&] {
              our_sum = 0;
              for (int i = 0; i < kExtents; ++i) {
                const GX_EXTENT_STATS_ENVP searched{window(i, rows), 1, 1};
                GX_EXTENT_STATS* found = nullptr;
                int32_t count = 0;
                Library::check(GX_stream_calculate_extent_stats64(ours.stream(), query, 0, 1,
                                                                  &searched, &count, &found));
                // With a count of zero there is no first entry to read.
                if (count) our_sum += found[0].nFeatures;
                GX_extent_stats_free64(found);
              }
            },
            [&] {
              their_sum = 0;
              for (int i = 0; i < kExtents; ++i) their_sum += ask(shapes, window(i, rows));
            });
    expect(our_sum == their_sum, "counting the same");
  }
  GX_queryinfo_free(query);
  sqlite3_finalize(shapes);
}

void compare_logs(Library& ours) {
  // The long log lists more ids than the table has: of 1,000,000 only the first 300,000 are rows.
  // The short one lists ids 1 to 1,000, about one row in 300, so that a window of 1,000 rows has
  // three or four of them.
  const int64_t kLong = amount(1'000'000), kShort = amount(1000);
  char table[420] = "t";
  for (const int64_t size : {kLong, kShort}) {
    std::vector<int64_t> ids(size);
    for (int64_t i = 0; i < size; ++i) ids[i] = i + 1;
    int32_t log = 0;
    Library::check(GX_log_open(ours.connection(), size == kLong ? "long" : "short", table,
                               GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log));
    Library::check(GX_log_add_id_list64(ours.connection(), log, size, ids.data()));
  }
  const auto search = [&](const char* log) {
    Question question;
    question.log = log;
    // The results are kept but not compared, since the two logs let different rows through.
    for (int i = 0; i < amount(20); ++i) keep(ask(ours, question, window(i, amount(1000))));
  };
  compare(
      "window within a log file of a million ids", "of 1,000", [&] { search("long"); },
      [&] { search("short"); });
}

}  // namespace

int main() {
  Library ours;
  ours.load(kCount);
  {
    ByHand theirs;
    theirs.load(kCount);
    compare_counts(ours, theirs);
    compare_extents(ours, theirs);
  }
  compare_logs(ours);
  // Has to stay behind the others, as it overwrites the numbers in t and adds an index, and they
  // would then measure another table.
  compare_conditions(ours);
}
