// Cells of a table in a shared PostgreSQL database are counted with the rights of the store's
// owner, whoever edits the table. What its owner, or an editor, does to come by these rights, or to
// keep others from theirs.
#include <gmock/gmock.h>

#include <memory>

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
    return store_.psql("SELECT sum(num) FROM (" + text + ") cells WHERE bin IS NOT NULL");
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

}  // namespace
