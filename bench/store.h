// A table of points in a store, through the library and by a program written by hand with prepared
// statements, WAL, one transaction and an R-tree beside the table.
#ifndef KOB_BENCH_STORE_H_
#define KOB_BENCH_STORE_H_

#include <sqlite3.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "bench/bench.h"
#include "kob.h"

namespace kob::bench {

// Fills and reads a table t of points in two ways that can be compared: ByHand with SQLite
// statements, Library through streams of the library. Both take their rows from place, which
// computes a row from its id alone, so that equal ids mean equal rows in either store. store_path
// gives each store a fresh file in a folder that goes when the program ends. Whatever fails on the
// way ends in expect, which prints what it was and exits, so callers need no handling of errors.
inline void expect(bool fine, const char* what) {
  if (fine) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

struct Place {
  // These have to stay first: ByHand stores the first 16 bytes of a Place as the shape and copies
  // them back when reading.
  double x, y;
  char name[20];
  int32_t number;
};
inline Place place(int32_t id) {
  // Scattered, but the same each time.
  const uint32_t mixed = static_cast<uint32_t>(id) * 2654435761u;
  // x runs from -180 to just below 180 and y from -90 to just below 90; id 1 gives about (42.49,
  // -4.44). The values are multiples of 1/8192 and 1/16384 and fit a 32-bit float exactly, so the
  // R-tree, which stores such floats, does not round them.
  Place result{(mixed >> 16) / 65536.0 * 360 - 180, (mixed & 0xffff) / 65536.0 * 180 - 90, "",
               id % 1000};
  std::snprintf(result.name, sizeof result.name, "place %d", id);
  return result;
}

// In a folder of this run alone, which goes with it: somebody else may be measuring, too.
inline std::string store_path(const char* name) {
  // Made at the first call and destroyed at the end of the program, also when expect exits. The
  // process id in the name keeps runs at the same time apart.
  static const struct Folder {
    Folder() { std::filesystem::create_directories(path); }
    ~Folder() { std::filesystem::remove_all(path); }
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("kob-bench-" + std::to_string(getpid()));
  } folder;
  const std::string path = folder.path / name;
  // SQLite keeps its log and shared memory beside the database, and these must not outlive it. A
  // second call with the same name removes what the first store has there, so each open store
  // needs its own.
  for (const char* end : {"", "-wal", "-shm"}) std::filesystem::remove(path + end);
  return path;
}

class ByHand {
 public:
  ByHand() {
    expect(!sqlite3_open(store_path("kob-bench-hand.db").c_str(), &database_), "open");
    run("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;"
        "CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, number INTEGER, shape BLOB);"
        "CREATE VIRTUAL TABLE i USING rtree(id, minx, maxx, miny, maxy)");
  }
  // One that is there, for another thread.
  explicit ByHand(const std::string& path) {
    // Without the flag for creating, a missing file is an error and not a new, empty store. SQLite
    // does not lock this connection for us, so one thread at a time may use it.
    expect(!sqlite3_open_v2(path.c_str(), &database_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX,
                            nullptr),
           "open");
    // Another connection may be writing: waits up to ten seconds for its lock instead of failing
    // at once.
    sqlite3_busy_timeout(database_, 10'000);
    // This setting belongs to the connection and has to be made again, whereas WAL is recorded in
    // the file.
    run("PRAGMA synchronous=NORMAL");
  }
  // SQLite does not close a connection that still has statements, so those from prepare have to be
  // finalized before.
  ~ByHand() { sqlite3_close(database_); }
  std::string path() const { return sqlite3_db_filename(database_, "main"); }
  void run(const char* sql) { expect(!sqlite3_exec(database_, sql, 0, 0, 0), sql); }
  sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    expect(!sqlite3_prepare_v2(database_, sql, -1, &statement, nullptr), sql);
    return statement;
  }

  void load(int32_t count) {
    // Both tables are emptied, as they belong together by their ids.
    run("DELETE FROM t; DELETE FROM i");
    add(1, count);
  }
  // Rows from `first` on, in one transaction.
  void add(int32_t first, int32_t count) {
    run("BEGIN");
    sqlite3_stmt* row = prepare("INSERT INTO t VALUES (?,?,?,?)");
    sqlite3_stmt* entry = prepare("INSERT INTO i VALUES (?,?,?,?,?)");
    for (int32_t id = first; id < first + count; ++id) {
      const Place p = place(id);
      sqlite3_bind_int(row, 1, id);
      // SQLite keeps the pointer and makes no copy. That will do, as p lives until the row has
      // been stepped and reset.
      sqlite3_bind_text(row, 2, p.name, -1, SQLITE_STATIC);
      sqlite3_bind_int(row, 3, p.number);
      // The 16 bytes are the two doubles x and y at the start of p.
      sqlite3_bind_blob(row, 4, &p, 16, SQLITE_STATIC);
      sqlite3_step(row);
      sqlite3_reset(row);
      sqlite3_bind_int(entry, 1, id);
      // A point is a box without size: x goes into minx and maxx, and below y into miny and maxy.
      for (int i = 0; i < 2; ++i) sqlite3_bind_double(entry, 2 + i, p.x);
      for (int i = 0; i < 2; ++i) sqlite3_bind_double(entry, 4 + i, p.y);
      sqlite3_step(entry);
      sqlite3_reset(entry);
    }
    sqlite3_finalize(row);
    sqlite3_finalize(entry);
    run("COMMIT");
  }

  // Reads every value of the rows and gives their number.
  int64_t read(sqlite3_stmt* statement) {
    int64_t count = 0;
    for (; sqlite3_step(statement) == SQLITE_ROW; ++count) {
      Place p;
      // The statement has to give id, name, number and shape in this order, with a shape of at
      // least 16 bytes.
      keep(sqlite3_column_int(statement, 0));
      keep(sqlite3_column_text(statement, 1)[0]);
      keep(sqlite3_column_int(statement, 2));
      memcpy(&p, sqlite3_column_blob(statement, 3), 16);
      keep(p.x);
    }
    // Makes the statement ready to run again. The values bound to it stay.
    sqlite3_reset(statement);
    return count;
  }

 private:
  sqlite3* database_ = nullptr;
};

struct Instance {
  std::string text;  // as applications name it
};

class Library {
 public:
  enum Store { kNew, kKnown };  // kKnown: another one has made it
  explicit Library(const char* name = "kob-bench.db")
      : Library(Instance{"kob:sqlite:" + store_path(name)}) {}
  explicit Library(const Instance& instance, Store store = kNew) {
    GX_ERROR_A error{};
    check(GX_connection_create(nullptr, instance.text.c_str(), nullptr, nullptr, nullptr, &error,
                               &connection_));
    check(GX_stream_create(connection_, &stream_));
    check(GX_coordref_create(&coordref_));
    check(GX_coordref_set_xy(coordref_, -400, -400, 1e6));
    check(GX_shape_create(coordref_, &shape_));
    // The table and its layer are there already, and making them again would fail.
    if (store == kKnown) return;
    // The shape is not among these columns: it is named in the layer below.
    run("CREATE TABLE t (id INTEGER PRIMARY KEY, name varchar(20), number integer)");
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    layer.table[0] = u't';
    // The size is in bytes and includes the terminator: six characters of two bytes are 12.
    memcpy(layer.spatial_column, u"shape", sizeof u"shape");
    layer.eflags = GX_POINT_TYPE_MASK | GX_AREA_TYPE_MASK | GX_HIGH_PRECISION_MASK;
    layer.coordref = coordref_;
    check(GX_layer_create(connection_, &layer, 0, 0));
  }
  // Frees in the reverse order of the constructor, so that the stream goes before the connection
  // it works on.
  ~Library() {
    GX_shape_free(shape_);
    GX_coordref_free(coordref_);
    GX_stream_free(stream_);
    GX_connection_free(connection_);
  }
  static void check(int32_t status) {
    // Printed ahead of the message from expect, which does not know the number.
    if (status) std::fprintf(stderr, "Status %d: ", status);
    expect(status == GXE_SUCCESS, "a call of the library");
  }
  void run(const char* sql) {
    check(GX_stream_prepare_sql(stream_, sql));
    check(GX_stream_execute(stream_));
    check(GX_stream_close(stream_, 1));
  }

  void register_table(bool has_versions) {
    GX_REGINFO* registration = nullptr;
    check(GX_reginfo_create(&registration));
    check(GX_reginfo_set_table_name(registration, "t"));
    check(GX_reginfo_set_rowid_column(registration, "id", 1));
    check(GX_reginfo_set_multiversion(registration, has_versions));
    check(GX_registration_create(connection_, registration));
    GX_reginfo_free(registration);
  }

  // All that the registered table has had, in t_past.
  void keep_history() {
    GX_ARCHIVEINFO* archive = nullptr;
    check(GX_archiveinfo_create(&archive));
    check(GX_archiveinfo_set_archiving_table(archive, "t"));
    check(GX_archiveinfo_set_history_table(archive, "t_past"));
    check(GX_archiveinfo_set_date_columns(archive, "since", "until"));
    check(GX_archiveinfo_set_rowid_column(archive, "oid"));
    check(GX_archive_create(connection_, archive));
    GX_archiveinfo_free(archive);
  }
  void give_branches() {
    GX_REGINFO* registration = nullptr;
    check(GX_reginfo_create(&registration));
    // Starts from what is registered for the table, so that the change below alters one property
    // and leaves the others. The table has to be registered before.
    check(GX_registration_get_info(connection_, "t", registration));
    check(GX_reginfo_set_multibranch(registration, 1));
    check(GX_registration_alter(connection_, registration));
    GX_reginfo_free(registration);
  }
  // Edits go to this branch from now on.
  void work_in(int32_t branch) {
    GX_BRANCHSESSION* session = nullptr;
    check(GX_branchsession_create(&session));
    check(GX_branchsession_set_branch_id(session, branch));
    check(GX_branchsession_set_editing(session, 1));
    check(GX_connection_set_branch_session_info(connection_, session));
    GX_branchsession_free(session);
  }

  void load(int32_t count) {
    run("DELETE FROM t");
    add(1, count);
  }
  // Rows from `first` on, in one transaction.
  void add(int32_t first, int32_t count, bool buffered = true) {
    check(GX_connection_start_transaction(connection_));
    const char* columns[] = {"id", "name", "number", "shape"};
    // Says anew at which state the rows are written, since `state` may have changed since the
    // stream was last used.
    check(GX_stream_set_state64(stream_, state, -1, 0));
    check(GX_stream_insert_table(stream_, "t", 4, columns));
    check(GX_stream_set_bulk_copy_mode(stream_, copies));
    check(GX_stream_set_write_mode(stream_, buffered));
    int32_t id = 0;
    uint16_t present = GX_VALUE_PRESENT;
    Place p;
    // The stream is given addresses, once for all rows. Each execution then takes what the
    // variables hold at that moment, so they must stay in place until the stream is closed.
    check(GX_stream_bind_input_column(stream_, 1, &id, &present));
    check(GX_stream_bind_input_column(stream_, 2, p.name, &present));
    check(GX_stream_bind_input_column(stream_, 3, &p.number, &present));
    check(GX_stream_bind_input_column(stream_, 4, shape_, &present));
    // The counter is the bound id itself, so counting on also sets the first column of the next
    // row.
    for (id = first; id < first + count; ++id) {
      p = place(id);
      const GX_POINT point{p.x, p.y};
      check(GX_shape_generate_point(1, &point, nullptr, nullptr, shape_));
      check(GX_stream_execute(stream_));
    }
    check(GX_stream_close(stream_, 1));
    check(GX_connection_commit_transaction(connection_));
  }

  // Each `step`-th row gets the number of the one that is so far away, and perhaps its place. In
  // blocks, in one transaction.
  void change(int32_t first, int32_t last, int32_t step, int32_t distance, bool moves) {
    const char* columns[] = {"number", "shape"};
    int32_t id = 0, number = 0;
    uint16_t present = GX_VALUE_PRESENT;
    check(GX_connection_start_transaction(connection_));
    // The row is chosen through the address of id, which the loop moves on. Without moves just the
    // first of the two columns is named, and the shape is neither bound nor made.
    check(GX_stream_update_row(stream_, "t", &id, moves ? 2 : 1, columns));
    check(GX_stream_set_write_mode(stream_, 1));
    check(GX_stream_bind_input_column(stream_, 1, &number, &present));
    if (moves) check(GX_stream_bind_input_column(stream_, 2, shape_, &present));
    // Unlike in add, the end is given by an id and is included. With first 1, step 10 and distance
    // 5, row 1 gets the number of place 6 and row 11 that of place 16.
    for (id = first; id <= last; id += step) {
      const Place p = place(id + distance);
      const GX_POINT point{p.x, p.y};
      number = p.number;
      if (moves) check(GX_shape_generate_point(1, &point, nullptr, nullptr, shape_));
      check(GX_stream_execute(stream_));
    }
    check(GX_stream_close(stream_, 1));
    check(GX_connection_commit_transaction(connection_));
  }

  // A new state under the present one, which becomes that, and in which some rows change.
  void edit(int32_t first, int32_t count) {
    GX_STATEINFO* made = nullptr;
    check(GX_stateinfo_create(&made));
    // `made` is passed twice, as the description of the new state and as the place for the result.
    // The present state is its parent.
    check(GX_state_new_edit64(connection_, made, state, made));
    // Set before the update, so that the change lands in the new state, and the next call of edit
    // builds on this one.
    state = made->state_id;
    GX_stateinfo_free(made);
    check(GX_connection_start_transaction(connection_));
    check(GX_stream_set_state64(stream_, state, -1, 0));
    const char* columns[] = {"number"};
    // The end is excluded: first 1 and count 500 change ids 1 to 500.
    const std::string where =
        "id >= " + std::to_string(first) + " AND id < " + std::to_string(first + count);
    check(GX_stream_update_table(stream_, "t", 1, columns, where.c_str()));
    const int32_t number = 7;
    check(GX_stream_set_integer(stream_, 1, &number));
    check(GX_stream_execute(stream_));
    check(GX_stream_close(stream_, 1));
    check(GX_connection_commit_transaction(connection_));
  }

  // The rows of many windows, each by its number from 0 on.
  template <class Window>
  int64_t read_windows(int count, Window&& window) {
    int64_t rows = 0;
    for (int i = 0; i < count; ++i) {
      const GX_ENVELOPE w = window(i);
      rows += read(&w);
    }
    return rows;
  }
  // Defines a query for all rows, or for those whose shapes touch the window, which `shape`
  // becomes.
  static void query(GX_STREAM* stream, const GX_ENVELOPE* window, GX_SHAPE* shape) {
    // The order matters to callers: read binds its variables to columns 1 to 4 in just this order,
    // and others fetch the id as column 1.
    const WChar* columns[] = {u"id", u"name", u"number", u"shape"};
    WChar table[] = u"t";
    WChar* tables[] = {table};
    const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
    check(GX_stream_queryW(stream, 4, columns, &construct));
    // Without a window there is no filter, and `shape` is not touched.
    if (!window) return;
    GX_FILTER filter{};
    filter.table[0] = u't';
    memcpy(filter.column, u"shape", sizeof u"shape");
    filter.filter_type = GX_SHAPE_FILTER;
    filter.truth = 1;
    filter.shape = shape;
    // The filter already points to this shape, which has to become the window before the
    // constraints are set.
    check(GX_shape_generate_rectangle(window, shape));
    check(GX_stream_set_spatial_constraints64W(stream, 1, 0, 1, &filter));
  }
  // How many there are.
  int64_t read(const GX_ENVELOPE* window) {
    check(GX_stream_set_state64(stream_, state, -1, 0));
    // shape_ serves twice here: first as the window of the filter, then as the variable for column
    // 4. After a row has been fetched it no longer holds the window.
    query(stream_, window, shape_);
    int32_t id = 0, number = 0;
    // Room for the 20 characters of the column and the terminator.
    char name[21];
    uint16_t indicators[4];
    check(GX_stream_bind_output_column(stream_, 1, &id, &indicators[0]));
    check(GX_stream_bind_output_column(stream_, 2, name, &indicators[1]));
    check(GX_stream_bind_output_column(stream_, 3, &number, &indicators[2]));
    check(GX_stream_bind_output_column(stream_, 4, shape_, &indicators[3]));
    check(GX_stream_execute(stream_));
    int64_t count = 0;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) ++count;
    check(GX_stream_close(stream_, 1));
    return count;
  }

  GX_CONNECTION* connection() { return connection_; }
  GX_STREAM* stream() { return stream_; }
  GX_SHAPE* shape() { return shape_; }
  GX_COORDREF* coordref() { return coordref_; }
  // Moved on by edit, and may be set from outside. add, edit and read hand it to the stream before
  // they work; change and query do not, and use the state that the stream has.
  int64_t state = 0;    // at which rows are read and written
  bool copies = false;  // they are written in bulk

 private:
  GX_CONNECTION* connection_ = nullptr;
  GX_STREAM* stream_ = nullptr;
  GX_COORDREF* coordref_ = nullptr;
  GX_SHAPE* shape_ = nullptr;
};

}  // namespace kob::bench

#endif  // KOB_BENCH_STORE_H_
