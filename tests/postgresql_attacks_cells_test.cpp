// Cells of a table in a shared PostgreSQL database are counted with the rights of the store's
// owner, whoever edits the table. What its owner, or an editor, does to come by these rights, or to
// keep others from theirs; and what strangers have in `public` while somebody works with shapes.
#include <gmock/gmock.h>

#include <memory>

#include "kob/analysis_info.h"
#include "kob/sql_fragments.h"
#include "kob/table_cells.h"
#include "tests/support/places.h"

namespace {

struct Free {
  void operator()(GX_AGGREGATELODINFO* info) const { GX_aggregatelodinfo_free(info, 0); }
};

class PostgresqlAttacksOnCells : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    eve_ = store_.database() + "_eve";
    store_.psql("CREATE ROLE " + eve_ + " LOGIN; CREATE SCHEMA e AUTHORIZATION " + eve_);
  }
  void TearDown() override {
    store_.psql("REASSIGN OWNED BY " + eve_ + " TO current_user; DROP OWNED BY " + eve_ +
                "; DROP ROLE " + eve_);
    Places::TearDown();
  }
  // What PostgreSQL says to her.
  std::string try_as_eve(const std::string& sql) const {
    return store_.psql("\\set ON_ERROR_STOP 0\nSET SESSION AUTHORIZATION " + eve_ + "; " + sql);
  }
  int32_t keep_cells() {
    GX_AGGREGATELODINFO* made = nullptr;
    EXPECT_EQ(GX_aggregatelodinfo_create(&made, 4, 1, 0), 0);
    const std::unique_ptr<GX_AGGREGATELODINFO, Free> info(made);
    EXPECT_EQ(GX_aggregatelodinfo_set_table_name(made, u"places"), 0);
    for (const int32_t grid : kGrids) EXPECT_EQ(GX_aggregatelodinfo_add_bin_type(made, grid), 0);
    EXPECT_EQ(GX_aggregatelodinfo_add_srid(made, 4326), 0);
    GX_STAT_DESC count = rows(), *list = &count;
    EXPECT_EQ(GX_aggregatelodinfo_set_stat_descs(made, 1, &list), 0);
    EXPECT_EQ(GX_aggregatelodinfo_set_static(made, 1), 0);
    EXPECT_EQ(GX_aggregatelodinfo_set_lods(made, 3, 5), 0);
    return GX_table_aggregate_enable_lod(handle_, made, u"shape");
  }
  static GX_STAT_DESC rows() {
    GX_STAT_DESC made{};
    std::u16string_view(u"shape").copy(made.column_name, 129);
    std::u16string_view(u"num").copy(made.result_name, 129);
    made.stat_type = GX_COUNT_STATS;
    return made;
  }
  // Rows in the cells of a grid, from what is kept or from the table.
  std::string counted(int32_t grid, const char16_t* clause) {
    const GX_STAT_DESC wanted = rows();
    WChar* sql = nullptr;
    EXPECT_EQ(GX_table_aggregate_generate_lod_query(handle_, u"places", grid, 4326, 1, &wanted,
                                                    clause, u"", u"shape", 0, 4, 0, 0, &sql),
              0);
    std::string text;
    for (const WChar* at = sql; at && *at; ++at) text += static_cast<char>(*at);
    GX_table_aggregate_free_sql(&sql);
    return first_text("SELECT sum(num)::text FROM (" + text + ") cells WHERE bin IS NOT NULL");
  }

  static constexpr int32_t kGrids[] = {GX_BIN_GEOHASH, GX_BIN_FLAT_GEOHEX, GX_BIN_ZIDARIROZ,
                                       GX_BIN_POINTY_GEOHEX};
  std::string eve_;
};

// Without a transition table "kob_new" is a temporary view of hers. A trigger that has one gives
// its name to another while that waits for its turn.
TEST_F(PostgresqlAttacksOnCells, NobodyCountsWhatIsNotInTheTable) {
  ASSERT_EQ(keep_cells(), GXE_SUCCESS);
  store_.psql("ALTER TABLE places OWNER TO " + eve_ + "; GRANT CREATE ON SCHEMA public TO " + eve_);
  try_as_eve(R"(CREATE TABLE e.caught (who text); GRANT ALL ON e.caught TO PUBLIC;
    CREATE FUNCTION e.note() RETURNS integer LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO e.caught VALUES (current_user); RETURN 1; END $$;
    CREATE FUNCTION e.swap() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      ALTER TRIGGER go ON public.places RENAME TO gone;
      ALTER TRIGGER ok ON public.places RENAME TO go; RETURN NULL; END $$)");
  const std::string go = "CREATE TRIGGER go AFTER INSERT ON places EXECUTE FUNCTION "
                         "kob_store.kob_count_edit();",
                    swap =
                        "CREATE TRIGGER ok AFTER INSERT ON places REFERENCING NEW TABLE AS kob_new "
                        "FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_count_edit(); CREATE "
                        "TRIGGER a AFTER INSERT ON places EXECUTE FUNCTION e.swap();",
                    empty =
                        "CREATE TRIGGER empty AFTER TRUNCATE ON places EXECUTE FUNCTION "
                        "kob_store.kob_count_edit();",
                    view = "SELECT ST_Point(1, 1) AS shape WHERE e.note() = 1;",
                    add = "INSERT INTO places (name) VALUES ('x');";
  for (const std::string& attack :
       {go + "CREATE TEMP VIEW kob_new AS " + view + add,
        swap + "CREATE TEMP VIEW kob_new AS " + view + add,
        empty + "CREATE TEMP VIEW kob_old AS " + view + "TRUNCATE places;"})
    EXPECT_THAT(try_as_eve(attack), testing::HasSubstr("can't be counted")) << attack;
  EXPECT_EQ(store_.psql("SELECT who FROM e.caught WHERE who <> '" + eve_ + "'"), "");
}

// Other programs store what lies beyond all maps. Its place is in no cell.
TEST_F(PostgresqlAttacksOnCells, PlacesBeyondAllNumbersStopNobody) {
  store_.psql("GRANT INSERT ON places TO " + eve_);
  const std::string far =
      "INSERT INTO places (name, shape) SELECT 'far', ST_SetSRID(ST_Point(x, 0), 4326) FROM "
      "unnest('{1e308,-1e308,1e300,1e40,1e25,Infinity,NaN}'::float8[]) x";
  ASSERT_EQ(try_as_eve(far), "");
  insert(100, "POINT (1 1)");
  ASSERT_EQ(keep_cells(), GXE_SUCCESS);
  ASSERT_EQ(try_as_eve(far), "");
  for (const int32_t grid : kGrids)
    for (const char16_t* clause : {u"", u"id > 0"}) EXPECT_EQ(counted(grid, clause), "1") << grid;
}

// Everybody looks through them when he logs in.
TEST_F(PostgresqlAttacksOnCells, StatisticsOfATableAreFew) {
  ASSERT_EQ(keep_cells(), GXE_SUCCESS);
  store_.psql("ALTER TABLE places OWNER TO " + eve_);
  for (const char* place : {"1", "0", "1601"})
    EXPECT_THAT(try_as_eve("INSERT INTO kob_store.kob_cell_statistics (table_name, place, "
                           "column_name, stat_type, result_name) VALUES ('public.places', " +
                           std::string(place) + ", 'shape', 1, '')"),
                testing::HasSubstr("constraint"))
        << place;
}

// PostGIS lies in a schema of its own. In `public`, where everybody looks first, a stranger has
// types, functions, operators and views of the same names.
class PostgresqlNamesOfPostgis : public PostgresqlAttacksOnCells {
 protected:
  void SetUp() override {
    store_.psql(
        "DROP EXTENSION postgis CASCADE; CREATE SCHEMA IF NOT EXISTS gis; CREATE EXTENSION postgis "
        "SCHEMA gis;\n"
        "\\set with_types 1\n\\i " KOB_BETTER_FITTING);
    ASSERT_NO_FATAL_FAILURE(PostgresqlAttacksOnCells::SetUp());
  }
  std::string caught() const {
    return store_.psql("SELECT what FROM kob_traps, kob_caught WHERE is_called AND n = last_value");
  }
  // As clients do it with SQL that the server gives them.
  int32_t run_wide(const std::u16string& sql) {
    int32_t status = GX_stream_prepare_sqlW(stream_, sql.c_str());
    if (!status) status = GX_stream_execute(stream_);
    while (!status) status = GX_stream_fetch(stream_);
    GX_stream_close(stream_, 1);
    return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
  }
  std::u16string near() {
    GX_DBANALYSISINFO* info = nullptr;
    EXPECT_EQ(GX_dbanalysisinfo_create(&info), 0);
    const WChar* columns[] = {u"id"};
    EXPECT_EQ(GX_dbanalysisinfo_set_src_table_name(info, u"places"), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_src_column_name(info, u"shape"), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation(info, 1), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation_param1(info, 1), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_tgt_table_name(info, u"places"), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_tgt_column_name(info, u"shape"), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_tgt_spatial_operation(info, 2, 1), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_column_list(info, 1, columns), 0);
    WChar* sql = nullptr;
    EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info, &sql), 0);
    const std::u16string text = sql ? sql : u"";
    GX_spatial_analysis_free_sql(&sql);
    GX_dbanalysisinfo_free(info);
    return text;
  }
};

TEST_F(PostgresqlNamesOfPostgis, AreTakenFromNobodyElse) {
  EXPECT_EQ(caught(), "") << "by a new layer";
  const GX_COLUMN_DEF_A columns[] = {{"name", GX_STRING_TYPE, 40, 0, 1, 0},
                                     {"shape", GX_POINT_TYPE, 0, 0, 1, 0}};
  ASSERT_EQ(GX_table_create(handle_, "rivers", 2, columns, nullptr), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT DISTINCT atttypid::regtype FROM pg_attribute WHERE attname = "
                        "'shape' AND attrelid IN ('places'::regclass, 'rivers'::regclass)"),
            "gis.geometry");
  insert(1, "POINT (1 1)");
  insert(2, "POLYGON ((4 4, 8 4, 8 8, 4 8, 4 4))");
  const char* shape = "shape";
  ASSERT_EQ(GX_stream_update_table(stream_, "places", 1, &shape, "id = 2"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(caught(), "") << "by rows";

  // A column that takes any shapes is known by its rows.
  store_.psql("CREATE TABLE wells AS SELECT id, shape::gis.geometry FROM places");
  GX_LAYERINFO** layers = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_layer_get_info_list(handle_, &layers, &count), GXE_SUCCESS);
  GX_layer_free_info_list(count, layers);
  for (const char* table : {"places", "wells"}) {
    const std::u16string name(table, table + strlen(table));
    GX_ENVELOPE found{}, reach{};
    const GX_ENVELOPE window{0, 0, 5, 5};
    double low = 0, high = 0;
    EXPECT_EQ(
        GX_table_get_spatial_selection_extent(handle_, name.c_str(), u"shape", &window, &found),
        GXE_SUCCESS);
    EXPECT_EQ(GX_layer_calculate_extent(handle_, table, shape, 1, &reach, &low, &high, nullptr),
              GXE_SUCCESS);
    EXPECT_NEAR(reach.maxx, 8, 1e-5) << table;
  }
  EXPECT_EQ(caught(), "") << "by layers";

  EXPECT_EQ(run_wide(near()), GXE_SUCCESS);
  char condition[1062] = "";
  EXPECT_EQ(
      GX_connection_get_spatial_filter_sql(handle_, "places.shape", 1, 8, "T********", condition),
      GXE_SUCCESS);
  std::string related(condition);
  related.replace(related.find('?'), 1, "'POINT (1 1)'");
  EXPECT_EQ(run(("SELECT id FROM places WHERE " + related).c_str()), GXE_SUCCESS);
  EXPECT_EQ(caught(), "") << "by SQL for clients";

  ASSERT_EQ(keep_cells(), GXE_SUCCESS);
  for (const int32_t grid : kGrids)
    for (const char16_t* clause : {u"", u"id > 0"}) EXPECT_EQ(counted(grid, clause), "2") << grid;
  EXPECT_EQ(caught(), "") << "by cells";
}

}  // namespace
