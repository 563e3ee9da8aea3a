// A store that was made anew from what `sqlite3 city.db .dump` says: rows that no column numbers
// have other numbers there.
#include "kob/fulltext.h"
#include "tests/support/parcels.h"

namespace {

// Builds a table plots with a spatial and a full-text index, moves its row numbers behind the
// library's back and checks what a new connection makes of that. The fixture leaves rows with n
// from 2 to 5, and number_anew shifts their numbers as a dump that is read back would. The tests
// then connect again and ask found_rows, plots_from and open_list whether indexes and stored lists
// still speak of the same rows. The helpers work on the fixture's handle_, stream_ and path_, so
// whoever exchanges the connection changes what they look at.
class Dump : public kob::test::Parcels {
 protected:
  void SetUp() override {
    if (!kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "see postgresql_dump_test";
    Parcels::SetUp();
    for (int32_t i = 1; i <= 5; ++i) insert(0, {i, 10.0 * i});
    ASSERT_EQ(run("CREATE TABLE plots (n int32, told text, place geometry)"), 0);
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(plane_, &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "plots", "place"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), 0);
    ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
    GX_layerinfo_free(layer);
    GX_FULLTEXTINDEXINFO* index = nullptr;
    const WChar* columns[] = {u"told"};
    ASSERT_EQ(GX_fulltextindexinfo_create(&index), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_index_name(index, u"words"), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_columns(index, 1, columns), 0);
    ASSERT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"plots", index), 0);
    GX_fulltextindexinfo_free(index);
    ASSERT_EQ(run("INSERT INTO plots SELECT n, 'plot ' || n, place FROM parcels"), 0);
    // The gap at the front is what a dump loses: the four rows that stay have the numbers 2 to 5,
    // and inserted afresh they would get 1 to 4.
    ASSERT_EQ(run("DELETE FROM plots WHERE n = 1"), 0);
  }
  void TearDown() override {
    // A skipped SetUp returns before it connects, yet GoogleTest calls TearDown all the same.
    if (handle_) Parcels::TearDown();
  }
  // Those that a window and a search find.
  int64_t found_rows() {
    // Both joins go by rowid, and the row's own n and told show whether they met the right entry:
    // n = 3 lies at 30, so minx must be between 29 and 31. A neighbour's entry is off by 10 and
    // doesn't count.
    return number(
        "SELECT count(*) FROM plots p JOIN kob_index_2 i ON i.id = p.rowid JOIN MVL_fts_plots t ON "
        "t.rowid = p.rowid WHERE i.minx BETWEEN 10 * n - 1 AND 10 * n + 1 AND t.told = p.told");
  }
  // As the dump does it to all tables without such a column, whose triggers come later.
  void number_anew(const std::string& table) {
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    // With triggers on, the indexes could follow the new numbers and nothing would be stale. The
    // setting holds for this connection alone.
    sqlite3_db_config(other, SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);
    EXPECT_EQ(sqlite3_exec(other, ("UPDATE " + table + " SET rowid = rowid - 1").c_str(), nullptr,
                           nullptr, nullptr),
              SQLITE_OK);
    sqlite3_close(other);
  }
  void connect_anew() {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    Store::SetUp();
  }
  // The numbers of plots in a window from x to 1000.
  std::set<int32_t> plots_from(double x) {
    std::set<int32_t> found;
    const char *columns[] = {"n"}, *tables[] = {"plots"};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(tables);
    EXPECT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
    GX_FILTER_32_A filter{};
    const GX_ENVELOPE envelope{x, 0, 1000, 10};
    GX_shape_create(plane_, &filter.shape);
    GX_shape_generate_rectangle(&envelope, filter.shape);
    // Six characters: the five letters and the closing zero.
    std::copy_n("plots", 6, filter.table);
    std::copy_n("place", 6, filter.column);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.method = SM_ENVP;
    filter.truth = 1;
    EXPECT_EQ(GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &filter), 0);
    GX_shape_free(filter.shape);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    int32_t n = 0;
    while (!GX_stream_fetch(stream_) && !GX_stream_get_integer(stream_, 1, &n)) found.insert(n);
    GX_stream_close(stream_, 1);
    return found;
  }
  void list_plots() {
    char name[] = "some", table[] = "plots";
    int32_t log = 0;
    ASSERT_EQ(GX_log_open(handle_, name, table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
    EXPECT_EQ(GX_log_add_id64(handle_, log, 3), 0);
    EXPECT_EQ(GX_log_close(handle_, log), 0);
  }
  int32_t open_list() {
    char name[] = "some", table[200] = "";
    int32_t log = 0;
    const int32_t status =
        GX_log_open(handle_, name, table, GX_LOGFILE_READ, GX_LOGFILE_PERSISTENT, &log);
    return status ? status : GX_log_close(handle_, log);
  }
};

TEST_F(Dump, HasItsRowsInTheIndexes) {
  EXPECT_EQ(found_rows(), 4);
  by_another_program("VACUUM");  // which changes no numbers
  connect_anew();
  EXPECT_EQ(found_rows(), 4);
  list_plots();
  connect_anew();
  EXPECT_EQ(open_list(), 0);
  number_anew("plots");
  EXPECT_EQ(found_rows(), 0);
  number_anew("kob_row_numbers");
  // Who can't write goes without them. The log would list other rows.
  GX_CONNECTION* reader = connect("kob:sqlite:file:" + path_ + "?mode=ro", "");
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(reader, &stream), 0);
  // plots_from and open_list use the members, so the reader takes their place for a while. It has
  // to be swapped back before the frees below, or the fixture would lose its own connection.
  std::swap(handle_, reader);
  std::swap(stream_, stream);
  EXPECT_EQ(plots_from(35), (std::set<int32_t>{4, 5}));
  EXPECT_EQ(open_list(), GXE_LOGFILE_NOT_FOUND);
  std::swap(handle_, reader);
  std::swap(stream_, stream);
  GX_stream_free(stream);
  GX_connection_free(reader);
  connect_anew();
  EXPECT_EQ(plots_from(35), (std::set<int32_t>{4, 5}));
  EXPECT_EQ(open_list(), GXE_LOGFILE_NOT_FOUND);
  EXPECT_EQ(found_rows(), 4);
  // number_anew had made this 1; the connection that can write has put it back to 2.
  EXPECT_EQ(number("SELECT rowid FROM kob_row_numbers"), 2);
}

// One of an earlier release can't tell until somebody has worked with it.
TEST_F(Dump, OfAnOlderStoreWillTellToo) {
  by_another_program("DROP TABLE kob_row_numbers");
  connect_anew();
  connect_anew();
  EXPECT_EQ(number("SELECT rowid FROM kob_row_numbers"), 2);
}

}  // namespace
