// A store with a table of parcels, each a number and a place, that can be given versions.
#ifndef KOB_TESTS_SUPPORT_PARCELS_H_
#define KOB_TESTS_SUPPORT_PARCELS_H_

#include <sqlite3.h>

#include <algorithm>
#include <map>
#include <set>

#include "tests/support/store.h"

namespace kob::test {

// Keeps a table of numbered points in a test store and gives tests short ways to change and read
// it under a chosen state. SetUp() creates the table, its layer and its registration, and
// give_versions() then makes it multiversioned. edit() opens a state, insert(), update() and
// remove() write under it, and read() and count() give what a state shows, by rows or by the
// database's own count. They all share one stream, which see() points at a state before each use.
// Other methods change the table from outside the library, to test how it takes that.
struct Parcel {
  int32_t n = 0;
  double x = 0;
  // x is compared exactly, without a tolerance, so tests need values that come back from the store
  // unchanged.
  bool operator==(const Parcel&) const = default;
};
using Rows = std::map<int32_t, Parcel>;

class Parcels : public Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(
        run("CREATE TABLE parcels (id INTEGER PRIMARY KEY, n int32 NOT NULL, place geometry)"), 0);
    GX_COORDREF* plane = nullptr;
    ASSERT_EQ(GX_coordref_create(&plane), 0);
    ASSERT_EQ(GX_coordref_set_xy(plane, 0, 0, 1000), 0);
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(plane, &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "parcels", "place"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK), 0);
    ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
    GX_layerinfo_free(layer);
    plane_ = plane;
    ASSERT_EQ(GX_reginfo_create(&registration_), 0);
    ASSERT_EQ(GX_reginfo_set_table_name(registration_, "parcels"), 0);
    ASSERT_EQ(GX_reginfo_set_rowid_column(registration_, "id", 1), 0);
    ASSERT_EQ(GX_registration_create(handle_, registration_), 0);
    // Reads the registration back, so that give_versions() alters what the store holds and not
    // just what was set above.
    ASSERT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
    ASSERT_EQ(GX_stateinfo_create(&state_), 0);
    ASSERT_EQ(GX_versioninfo_create(&version_), 0);
  }
  void TearDown() override {
    GX_coordref_free(plane_);
    GX_reginfo_free(registration_);
    GX_stateinfo_free(state_);
    GX_versioninfo_free(version_);
    Store::TearDown();
  }

  void give_versions() {
    ASSERT_EQ(GX_reginfo_set_multiversion(registration_, 1), 0);
    ASSERT_EQ(GX_registration_alter(handle_, registration_), 0);
  }
  // A new edit under a state.
  int64_t edit(int64_t parent) {
    // state_ takes the result as well, so each edit overwrites what the last one left there.
    EXPECT_EQ(GX_state_new_edit64(handle_, state_, parent, state_), 0);
    return state_->state_id;
  }
  // Must come before the statement is set up, since it closes the stream first. While
  // keeps_moment_ is set the stream stays open and only its state changes. The defaults, -1 and 0,
  // ask for the state alone, with no other to compare it with.
  int32_t see(int64_t state, int64_t other = -1, int32_t differences = 0) {
    if (!keeps_moment_) GX_stream_close(stream_, 1);
    return GX_stream_set_state64(stream_, state, other, differences);
  }

  // The positions 1 and 2 follow the column lists of insert() and update(), so the three must
  // change together. Only the status of the execute is given.
  int32_t set_values(const Parcel& parcel) {
    GX_SHAPE* point = nullptr;
    // y is always 1, which lies inside the 0 to 10 of set_window(), so x alone decides whether a
    // window has the point.
    const GX_POINT at{parcel.x, 1};
    GX_shape_create(plane_, &point);
    GX_shape_generate_point(1, &at, nullptr, nullptr, point);
    GX_stream_set_integer(stream_, 1, &parcel.n);
    GX_stream_set_shape(stream_, 2, point);
    GX_shape_free(point);
    return GX_stream_execute(stream_);
  }
  // Gives the id of the new row, or the status of the step that failed.
  int32_t insert(int64_t state, const Parcel& parcel) {
    static const char* kColumns[] = {"n", "place"};
    if (int32_t status = see(state)) return status;
    if (int32_t status = GX_stream_insert_table(stream_, "parcels", 2, kColumns)) return status;
    const int32_t status = set_values(parcel);
    int32_t id = 0;
    if (!status) EXPECT_EQ(GX_stream_last_inserted_row_id(stream_, &id), 0);
    GX_stream_close(stream_, 1);
    return status ? status : id;
  }
  int32_t update(int64_t state, int32_t id, const Parcel& parcel) {
    static const char* kColumns[] = {"n", "place"};
    // An early return leaves the stream as it is; the see() of the next call closes it.
    if (int32_t status = see(state)) return status;
    const std::string where = "id = " + std::to_string(id);
    if (int32_t status = GX_stream_update_table(stream_, "parcels", 2, kColumns, where.c_str()))
      return status;
    const int32_t status = set_values(parcel);
    GX_stream_close(stream_, 1);
    return status;
  }
  int32_t remove(int64_t state, int32_t id) {
    const int32_t status = see(state);
    return status ? status : GX_stream_delete_row(stream_, "parcels", id);
  }

  // The stream's query gives only what lies in a window from x to 1000.
  int32_t set_window(double from) {
    // Belongs between the query and the execute, as in read() and count().
    GX_FILTER_32_A filter{};
    GX_SHAPE* window = nullptr;
    const GX_ENVELOPE envelope{from, 0, 1000, 10};
    GX_shape_create(plane_, &window);
    GX_shape_generate_rectangle(&envelope, window);
    // The counts include the terminator: 7 letters and 1 for the table, 5 and 1 for the column.
    std::copy_n("parcels", 8, filter.table);
    std::copy_n("place", 6, filter.column);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.shape = window;
    filter.method = SM_ENVP;
    filter.truth = 1;
    const int32_t status = GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &filter);
    GX_shape_free(window);
    return status;
  }

  // All rows that the stream sees, or those in a window from x to 1000.
  Rows read(int64_t state, double from = -1, int64_t other = -1, int32_t differences = 0) {
    Rows rows;
    EXPECT_EQ(see(state, other, differences), 0);
    const char *columns[] = {"id", "n", "place"}, *tables[] = {"parcels"};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(tables);
    construct.where = const_cast<char*>(where_);
    EXPECT_EQ(GX_stream_query(stream_, 3, columns, &construct), 0);
    // A negative start means no window at all. With 0 the window goes from 0 to 1000, and a point
    // at x = -5 is left out.
    if (from >= 0) EXPECT_EQ(set_window(from), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    GX_SHAPE* shape = nullptr;
    GX_shape_create(nullptr, &shape);
    int32_t status = 0;
    while (!(status = GX_stream_fetch(stream_))) {
      int32_t id = 0;
      Parcel parcel;
      GX_ENVELOPE at{};
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), 0);
      EXPECT_EQ(GX_stream_get_integer(stream_, 2, &parcel.n), 0);
      EXPECT_EQ(GX_stream_get_shape(stream_, 3, shape), 0);
      EXPECT_EQ(GX_shape_get_extent(shape, 0, &at), 0);
      // The extent of a point has no width, so its lower edge is the point's x: a parcel stored at
      // 20.5 comes back as 20.5.
      parcel.x = at.minx;
      // Rows are keyed by id, so one that the stream gave twice would appear once here. count()
      // would show the difference.
      rows[id] = parcel;
    }
    // The loop stops at any status but success. Without this check an error halfway would pass for
    // a shorter result.
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    GX_shape_free(shape);
    GX_stream_close(stream_, 1);
    return rows;
  }

  // How many these are, by the count of the database.
  size_t count(int64_t state, double from, int64_t other = -1, int32_t differences = 0) {
    // Unlike read(), this always sets a window, for a negative start too.
    EXPECT_EQ(see(state, other, differences), 0);
    const char *columns[] = {"count(*)"}, *tables[] = {"parcels"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), const_cast<char*>(where_)};
    EXPECT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
    EXPECT_EQ(set_window(from), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    int32_t count = 0;
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &count), 0);
    GX_stream_close(stream_, 1);
    return static_cast<size_t>(count);
  }

  // Gives a column of the parcels another declaration.
  int32_t declare(const std::string& column, int32_t type, int32_t size = 0,
                  bool nulls_allowed = true) {
    GX_COLUMNINFO** columns = nullptr;
    int16_t count = 0;
    EXPECT_EQ(GX_table_get_column_list(handle_, "parcels", &columns, &count), 0);
    // Stays the result if no column has the name; otherwise the status of the alteration replaces
    // it.
    int32_t status = GXE_COLUMN_NOT_FOUND;
    for (int16_t i = 0; i < count; ++i) {
      char name[420] = "";
      EXPECT_EQ(GX_columninfo_get_name(columns[i], name), 0);
      if (name != column) continue;
      EXPECT_EQ(GX_columninfo_set_type(columns[i], type), 0);
      // A size of 0 keeps the one that the column has.
      if (size) EXPECT_EQ(GX_columninfo_set_size(columns[i], size), 0);
      EXPECT_EQ(GX_columninfo_set_allows_nulls(columns[i], nulls_allowed), 0);
      status = GX_table_alter_column(handle_, "parcels", columns[i]);
    }
    GX_table_free_column_list(count, columns);
    return status;
  }

  // What SQLite itself says of the indexes for the layer's windows. PostgreSQL keeps its own true.
  int32_t check_indexes(bool has_versions = true) {
    // On PostgreSQL this reports success without a look at anything.
    if (!TestStore::is_sqlite()) return 0;
    return run(has_versions ? "SELECT rtreecheck('kob_index_1'), rtreecheck('kob_vindex_1')"
                            : "SELECT rtreecheck('kob_index_1')");
  }

  // With SQL of the database alone.
  void by_another_program(const std::string& sql) {
    if (!TestStore::is_sqlite()) {
      store_.psql(sql);
      return;
    }
    // A connection of its own to the same file, so that the change goes past the library and its
    // stream. The message is read before the close, as it belongs to this connection.
    sqlite3* other = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(other, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK)
        << sql << ": " << sqlite3_errmsg(other);
    sqlite3_close(other);
  }
  // Somebody has given a table a trigger that silently leaves such changes out, or refuses them.
  void leave_out(const std::string& event, const std::string& table, const std::string& when,
                 bool refuses = false) {
    // For example, "DELETE", "parcels" and "OLD.id = 3" give "CREATE TRIGGER left_out BEFORE
    // DELETE ON parcels", with the condition behind it. The name is fixed so that leave_in() can
    // find it. SQLite allows a trigger name once in a database, so there leave_in() must come
    // before the next leave_out().
    const std::string trigger = "CREATE TRIGGER left_out BEFORE " + event + " ON " + table;
    // In SQLite RAISE(IGNORE) skips the row without an error and RAISE(ABORT) fails the statement.
    // In PostgreSQL a row trigger that returns NULL before the change does the skipping, and an
    // exception the refusing. The quotes are doubled there because the function's body is itself a
    // quoted string.
    if (TestStore::is_sqlite())
      by_another_program(trigger + " WHEN " + when + " BEGIN SELECT " +
                         (refuses ? "RAISE(ABORT, 'no such row')" : "RAISE(IGNORE)") + "; END");
    else
      by_another_program(
          std::string("CREATE OR REPLACE FUNCTION left_out() RETURNS trigger LANGUAGE plpgsql AS "
                      "'BEGIN ") +
          (refuses ? "RAISE ''no such row''; " : "") + "RETURN NULL; END'; " + trigger +
          " FOR EACH ROW WHEN (" + when + ") EXECUTE FUNCTION left_out()");
  }
  void leave_in(const std::string& table) {
    // PostgreSQL wants the table in DROP TRIGGER, as names count per table there; SQLite takes the
    // name alone.
    by_another_program("DROP TRIGGER left_out" +
                       (TestStore::is_sqlite() ? std::string() : " ON " + table));
  }
  std::string last_error() {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
    return error.err_msg1;
  }

  void make_version(const std::string& name, int64_t state) {
    ASSERT_EQ(GX_versioninfo_set_name(version_, name.c_str()), 0);
    ASSERT_EQ(GX_versioninfo_set_state_id64(version_, state), 0);
    // version_ also receives the result of the creation, so without this it could still carry the
    // id of the version made before.
    version_->version_id = 0;
    ASSERT_EQ(GX_version_create(handle_, version_, 0, version_), 0);
  }
  std::set<int64_t> states() {
    GX_STATEINFO** list = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_state_get_info_list(handle_, nullptr, &list, &count), 0);
    std::set<int64_t> ids;
    // The ids are copied out before the list is freed. The set orders them and makes comparing
    // easy.
    for (int32_t i = 0; i < count; ++i) ids.insert(list[i]->state_id);
    GX_state_free_info_list(count, list);
    return ids;
  }

  // While true, see() doesn't close the stream between uses. The other methods still close it when
  // they are done.
  bool keeps_moment_ = false;
  const char* where_ = nullptr;  // limits what is read
  GX_COORDREF* plane_ = nullptr;
  GX_REGINFO* registration_ = nullptr;
  GX_STATEINFO* state_ = nullptr;
  GX_VERSIONINFO* version_ = nullptr;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_PARCELS_H_
