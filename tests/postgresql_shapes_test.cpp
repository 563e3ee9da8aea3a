// Shapes in PostgreSQL are those of every other program: what these write is read, found and
// changed, and they read what kob writes.
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "kob/analysis_info.h"
#include "tests/support/store.h"
#include "tests/support/test_shape.h"
#include "tests/support/users.h"

namespace {

using Texts = std::vector<std::string>;

// Tables are made and altered by plain SQL through `store_.psql`, as other programs do it, and
// then used through the library on `handle_` and `stream_`. `read()` gives rows as sorted texts
// and `change()` writes one shape; PostGIS is then asked what is stored. All tests share
// `coordref_` and `shape_`, and a shape belongs to the system it was created from, so the system
// is fetched first and the shape made after it. `PostgresqlLayers` adds columns that are
// registered as layers, and a wait after what others have changed.
class PostgresqlShapes : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal failure in the base only leaves that function. The macro makes this one return too,
    // so that nothing goes on without a connection.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(GX_coordref_create(&coordref_), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_shape_free(shape_);
    GX_coordref_free(coordref_);
    Store::TearDown();
  }

  // "id: shape" of all rows, or of those that a filter lets pass.
  Texts read(const char* table, const char* id, const char* column, const char* filter = nullptr,
             int32_t method = SM_ENVP, const char* where = "") {
    // Queries two columns and turns each row into text. A filter is given as well-known text and
    // read in the column's own system, which stays in `coordref_` afterwards.
    const char* columns[] = {id, column};
    char* tables[] = {const_cast<char*>(table)};
    const GX_SQL_CONSTRUCT_A construct{1, tables, const_cast<char*>(where)};
    EXPECT_EQ(GX_stream_query(stream_, 2, columns, &construct), GXE_SUCCESS);
    if (filter) {
      EXPECT_EQ(GX_table_get_coordref(handle_, table, column, 0, coordref_), GXE_SUCCESS);
      GX_SHAPE* window = nullptr;
      EXPECT_EQ(GX_shape_create(coordref_, &window), GXE_SUCCESS);
      EXPECT_EQ(GX_shape_generate_from_text(filter, window), GXE_SUCCESS);
      GX_FILTER_32_A f{};
      // `f` is all zeros, so the copied names end with a null though none is copied.
      std::copy_n(table, strlen(table), f.table);
      std::copy_n(column, strlen(column), f.column);
      f.filter_type = GX_SHAPE_FILTER;
      f.shape = window;
      f.method = method;
      f.truth = 1;
      EXPECT_EQ(GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &f), GXE_SUCCESS);
      // The window is gone before the query runs, so the stream has to have taken from it all that
      // it needs.
      GX_shape_free(window);
    }
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    Texts rows;
    int32_t status = GXE_SUCCESS;
    while (!(status = GX_stream_fetch(stream_))) {
      int32_t number = 0;
      char text[20000] = "";
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &number), GXE_SUCCESS);
      // A shape that can't be given puts its error number in the place of the text, and the rows
      // after it are still fetched. So a test can name the very row that fails.
      const int32_t got = GX_stream_get_shape(stream_, 2, shape_);
      if (!got) GX_shape_as_text(shape_, sizeof text, text);
      rows.push_back(std::to_string(number) + ": " + (got ? std::to_string(got) : text));
    }
    // The loop ends at any status but success, so an error halfway has to be told apart from the
    // regular end.
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // A query without ORDER BY promises no order. The rows are sorted as texts, so "10: " would
    // stand before "2: ".
    std::ranges::sort(rows);
    return rows;
  }
  // Updates the rows that `where` names with one shape. The first step that fails gives the result
  // and skips the others; shape and stream are given back in any case, so that a refused change
  // doesn't disturb the next call.
  int32_t change(const char* table, const char* column, const char* where, const char* text) {
    EXPECT_EQ(GX_table_get_coordref(handle_, table, column, 0, coordref_), GXE_SUCCESS);
    GX_SHAPE* shape = nullptr;
    EXPECT_EQ(GX_shape_create(coordref_, &shape), GXE_SUCCESS);
    EXPECT_EQ(GX_shape_generate_from_text(text, shape), GXE_SUCCESS);
    int32_t status = GX_stream_update_table(stream_, table, 1, &column, where);
    if (!status) status = GX_stream_set_shape(stream_, 1, shape);
    if (!status) status = GX_stream_execute(stream_);
    GX_shape_free(shape);
    GX_stream_close(stream_, 1);
    return status;
  }

  GX_COORDREF* coordref_ = nullptr;
  GX_SHAPE* shape_ = nullptr;
};

// What was known of the old table holds for a while, and its degrees are no metres.
TEST_F(PostgresqlShapes, ATableThatWasMadeAnewTakesNoShapesOfTheOldSystem) {
  store_.psql("CREATE TABLE spots (place geometry(Point, 4326))");
  const char* column = "place";
  const auto insert = [&] {
    EXPECT_EQ(GX_shape_generate_from_text("POINT (8 47)", shape_), GXE_SUCCESS);
    int32_t status = GX_stream_insert_table(stream_, "spots", 1, &column);
    if (!status) status = GX_stream_set_shape(stream_, 1, shape_);
    if (!status) status = GX_stream_execute(stream_);
    const int32_t closed = GX_stream_close(stream_, 1);
    // A row can also be refused when the stream closes, so that status counts if nothing failed
    // before.
    return status ? status : closed;
  };
  // The shape from SetUp was made from an empty system. This one carries the degrees of the
  // column.
  ASSERT_EQ(GX_table_get_coordref(handle_, "spots", column, 0, coordref_), GXE_SUCCESS);
  GX_shape_free(shape_);
  ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  ASSERT_EQ(insert(), GXE_SUCCESS);
  // System 32633 counts in metres. Neither `coordref_` nor `shape_` is fetched again, so the
  // insert still brings degrees: stored as they are, 8 and 47 would be a spot a few metres from
  // the origin.
  store_.psql("DROP TABLE spots; CREATE TABLE spots (place geometry(Point, 32633))");
  EXPECT_NE(insert(), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM spots"), "0");
}

// A table that kob never saw, by way of a shape file, whose rings run the other way round.
TEST_F(PostgresqlShapes, TablesOfOthersAreReadSearchedAndChanged) {
  // `which` fails as soon as one of the two programs is missing.
  if (system("which shp2pgsql pgsql2shp >/dev/null")) GTEST_SKIP() << "the package postgis lacks";
  store_.psql(
      "CREATE TABLE made (name text, shape geometry(Polygon,4326)); INSERT INTO made VALUES "
      "('a', ST_MakeEnvelope(0, 0, 10, 10, 4326)), ('b', ST_MakeEnvelope(20, 0, 30, 10, 4326))");
  // The host stands between the prefix of 15 characters and the last colon:
  // "kob:postgresql:/tmp/x:db" gives "/tmp/x". Searching from the end keeps this right if the host
  // has a colon itself.
  const std::string instance = store_.instance(), server = "kob:postgresql:";
  const std::string host = instance.substr(server.size(), instance.rfind(':') - server.size());
  const std::string file = folder_.file("towns");
  // The first program writes `made` to a shape file, the second turns that into SQL with an index
  // and system 4326, and psql runs it. `gid` and `geom` are the names that shp2pgsql gives. The
  // shell reports only the last program of a pipe, so the reads below have to show that rows
  // arrived.
  const std::string load = "pgsql2shp -q -h " + host + " -f " + file + " " + store_.database() +
                           " made >/dev/null 2>&1 && shp2pgsql -D -I -s 4326 " + file +
                           ".shp towns 2>/dev/null | psql -qX -h " + host + " " +
                           store_.database() + " >/dev/null";
  ASSERT_EQ(system(load.c_str()), 0) << load;

  const char *a = "1: POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))",
             *b = "2: POLYGON ((20 0, 30 0, 30 10, 20 10, 20 0))";
  Texts all = read("towns", "gid", "geom");
  ASSERT_EQ(all.size(), 2u);
  // The window reaches over the corner (10 10) of the first area only; the second begins at x =
  // 20. The point (25 5) then lies in the second alone.
  EXPECT_EQ(read("towns", "gid", "geom", "POLYGON ((9 9, 12 9, 12 12, 9 12, 9 9))").size(), 1u);
  EXPECT_EQ(read("towns", "gid", "geom", "POINT (25 5)", SM_ET_OR_AI), Texts{all[1]});
  // `a + 3` skips "1: " and leaves the bare shape, so one text serves for writing and for
  // comparing.
  ASSERT_EQ(change("towns", "geom", "gid = 1", a + 3), GXE_SUCCESS);
  ASSERT_EQ(change("towns", "geom", "gid = 2", b + 3), GXE_SUCCESS);
  EXPECT_EQ(read("towns", "gid", "geom"), (Texts{a, b}));
  // The same area as before keeps its rings.
  EXPECT_EQ(store_.psql("SELECT ST_AsText(geom), ST_IsValid(geom), ST_SRID(geom) FROM towns WHERE "
                        "gid = 1"),
            "MULTIPOLYGON(((0 0,0 10,10 10,10 0,0 0)))|t|4326");
}

// One row is plain, one lies far beyond the grid, one is an arc, one has no shape and one an empty
// shape. A row that can't be given must not end the query for those after it.
TEST_F(PostgresqlShapes, WhatTheGridCantHoldIsToldByRow) {
  store_.psql(
      "CREATE TABLE odd (id integer PRIMARY KEY, shape geometry); INSERT INTO odd VALUES "
      "(1, 'POINT (1 2)'), (2, 'POINT (1e30 0)'), (3, 'CIRCULARSTRING (0 0, 1 1, 2 0)'), "
      "(4, NULL), (5, 'POINT EMPTY')");
  const Texts rows = read("odd", "id", "shape");
  ASSERT_EQ(rows.size(), 5u);
  EXPECT_EQ(rows[0], "1: POINT (1 2)");
  // An error number stands here instead of a point.
  EXPECT_EQ(rows[1].find("POINT"), rows[1].npos) << rows[1];
  // The arc comes as a line of many points. Only its start is compared, since how finely it is
  // divided is not the matter here.
  EXPECT_TRUE(rows[2].starts_with("3: LINESTRING (0 0, ")) << rows[2];
  EXPECT_EQ(read("odd", "id", "shape", "POLYGON ((0 0, 5 0, 5 5, 0 5, 0 0))", SM_ENVP, "id = 1"),
            Texts{"1: POINT (1 2)"});
  store_.psql(
      "CREATE TABLE untyped AS SELECT 1 AS id, ST_SetSRID(ST_MakePoint(1, 2), 4326) AS shape");
  // The type of this column names no system. The new shape has to take that of the shape it
  // replaces, or it would be stored without one.
  ASSERT_EQ(change("untyped", "shape", "id = 1", "POINT (3 4)"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT ST_AsEWKT(shape) FROM untyped"), "SRID=4326;POINT(3 4)");
}

// GDAL declares them so when a file may have arcs, which clients have not.
TEST_F(PostgresqlShapes, AColumnOfCurvesTakesLinesAndAreas) {
  // Each type wants its own wrapping around what a client gives. A line from (0 0) to (4 4)
  // becomes a compound curve or a multicurve with one member, and reading takes the wrapping off
  // again, so the client sees what it wrote.
  const struct {
    const char *type, *given, *stored;
  } cases[] = {
      {"CompoundCurve", "LINESTRING (0 0, 4 4)", "COMPOUNDCURVE((0 0,4 4))"},
      {"CurvePolygon", "POLYGON ((0 0, 9 0, 9 9, 0 0), (5 1, 6 2, 6 1, 5 1))",
       "CURVEPOLYGON((0 0,9 0,9 9,0 0),(5 1,6 2,6 1,5 1))"},
      {"MultiCurve", "LINESTRING (0 0, 4 4)", "MULTICURVE((0 0,4 4))"},
      {"MultiSurface", "POLYGON ((0 0, 9 0, 9 9, 0 0))", "MULTISURFACE(((0 0,9 0,9 9,0 0)))"}};
  for (const auto& [type, given, stored] : cases) {
    SCOPED_TRACE(type);
    store_.psql(std::string("DROP TABLE IF EXISTS curves; CREATE TABLE curves (id integer PRIMARY "
                            "KEY, g geometry(") +
                type + ",25832)); INSERT INTO curves VALUES (1, NULL)");
    EXPECT_EQ(change("curves", "g", "id = 1", given), GXE_SUCCESS);
    EXPECT_EQ(store_.psql("SELECT ST_AsText(g) FROM curves"), stored);
    EXPECT_EQ(read("curves", "id", "g"), (Texts{std::string("1: ") + given}));
  }
}

// A column without a type has shapes of all dimensions and systems beside each other. Each comes as
// it is, and what would lie somewhere else does not come.
TEST_F(PostgresqlShapes, AColumnWithoutATypeHasShapesOfAllKinds) {
  // The first two rows share system 4326 and differ in their dimensions. The third has another
  // system and the fourth has none, so both are refused with a number, while the others come.
  store_.psql(
      "CREATE TABLE mixed (id integer PRIMARY KEY, shape geometry); INSERT INTO mixed VALUES "
      "(1, 'SRID=4326;POINT (7 47)'), (2, 'SRID=4326;POINT Z (7 47 0)'), "
      "(3, 'SRID=2056;POINT (2600000 1200000)'), (4, 'POINT (1 2)')");
  const std::string refused = std::to_string(GXE_INVALID_COLUMN_VALUE);
  Texts rows = {"1: POINT (7 47)", "2: POINT Z (7 47 0)", "3: " + refused, "4: " + refused};
  EXPECT_EQ(read("mixed", "id", "shape"), rows);
  // The two rows exchange their dimensions: the flat one gets a height and the other loses it.
  // ST_AsEWKT writes no Z, so three numbers are the sign of a height.
  ASSERT_EQ(change("mixed", "shape", "id = 1", "POINT Z (1 2 3)"), GXE_SUCCESS);
  ASSERT_EQ(change("mixed", "shape", "id = 2", "POINT (3 4)"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT string_agg(ST_AsEWKT(shape), ', ' ORDER BY id) FROM mixed WHERE "
                        "id < 3"),
            "SRID=4326;POINT(1 2 3), SRID=4326;POINT(3 4)");
  GX_ENVELOPE reach{};
  for (const int32_t by_index : {0, 1}) {
    EXPECT_EQ(GX_layer_calculate_extent(handle_, "mixed", "shape", by_index, &reach, nullptr,
                                        nullptr, nullptr),
              GXE_SUCCESS);
    // The largest x in the column's own system is now that of POINT (3 4). A reach of 2600000
    // would mean that the row of the other system was counted.
    EXPECT_EQ(reach.maxx, 3);
  }
}

// PostGIS compares it with nothing.
TEST_F(PostgresqlShapes, TheSurfaceOfABodyKeepsNobodyFromOtherShapes) {
  store_.psql(
      "CREATE TABLE bodies (id integer PRIMARY KEY, shape geometry(Geometry,4326)); INSERT INTO "
      "bodies VALUES (1, 'SRID=4326;POINT (7.1 47.1)'), (2, 'SRID=4326;POLYHEDRALSURFACE (((7 47, "
      "8 47, 7 48, 7 47)))')");
  char condition[1062] = "";
  // The condition comes back with a question mark where the shape belongs, and the text of an area
  // is put there below. The pattern asks that the insides of the two shapes meet.
  ASSERT_EQ(
      GX_connection_get_spatial_filter_sql(handle_, "bodies.shape", 11, 8, "T********", condition),
      GXE_SUCCESS);
  std::string sql = "SELECT string_agg(id::text, ' ') FROM bodies WHERE " + std::string(condition);
  sql.replace(sql.find('?'), 1, "'POLYGON ((0 0, 80 0, 0 80, 0 0))'");
  // The area holds all points whose x and y are positive and sum to less than 80. The point gives
  // 7.1 + 47.1 = 54.2, so it is found. The surface lies there as well, but must neither match nor
  // make the statement fail.
  EXPECT_EQ(store_.psql(sql), "1");
  GX_DBANALYSISINFO* near = nullptr;
  const WChar* columns[] = {u"id"};
  // The table is compared with itself, so the surface turns up on both sides. Only the point,
  // which meets itself, is left as a result.
  ASSERT_EQ(GX_dbanalysisinfo_create(&near), GXE_SUCCESS);
  GX_dbanalysisinfo_set_src_table_name(near, u"bodies");
  GX_dbanalysisinfo_set_src_column_name(near, u"shape");
  GX_dbanalysisinfo_set_src_spatial_operation(near, 8);
  GX_dbanalysisinfo_set_tgt_table_name(near, u"bodies");
  GX_dbanalysisinfo_set_tgt_column_name(near, u"shape");
  GX_dbanalysisinfo_set_tgt_spatial_operation(near, 2, 1);
  GX_dbanalysisinfo_set_column_list(near, 1, columns);
  WChar* analysis = nullptr;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, near, &analysis), GXE_SUCCESS);
  // Copied before the library's text is freed. Taking each character as one byte works since the
  // statement is plain ASCII.
  const std::u16string found = analysis;
  EXPECT_EQ(store_.psql(std::string(found.begin(), found.end())), "1");
  GX_spatial_analysis_free_sql(&analysis);
  GX_dbanalysisinfo_free(near);
}

// Older programs give a column conditions in place of a type.
TEST_F(PostgresqlShapes, ConditionsOfAColumnAreKept) {
  // The last argument, false, makes PostGIS write CHECK conditions for system, type and dimension
  // instead of a typed column. A single area is given below, and has to arrive as a multipolygon
  // of system 2056 or the conditions refuse it.
  store_.psql(
      "CREATE TABLE lots (id integer PRIMARY KEY); SELECT AddGeometryColumn('lots', 'shape', 2056, "
      "'MULTIPOLYGON', 2, false); INSERT INTO lots VALUES (1, NULL)");
  ASSERT_EQ(change("lots", "shape", "id = 1", "POLYGON ((0 0, 1 0, 1 1, 0 0))"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT ST_AsEWKT(shape) FROM lots"),
            "SRID=2056;MULTIPOLYGON(((0 0,1 0,1 1,0 0)))");
}

// Where rows are counted the ids of those that pass are found first; a table may have none.
TEST_F(PostgresqlShapes, RowsOfAWindowCanBeCounted) {
  // The same 900 points in four forms: without a key, with a key, behind a view, and in a table
  // with an heir. In the last, x below 5 lies in `parts` and the rest in `more`, so a count has to
  // take in both.
  store_.psql(
      "CREATE TABLE grid AS SELECT ST_SetSRID(ST_MakePoint(x, y), 4326) AS place FROM "
      "generate_series(1, 30) x, generate_series(1, 30) y; ALTER TABLE grid ALTER COLUMN place "
      "TYPE geometry(Point,4326); CREATE TABLE keyed AS SELECT row_number() OVER () AS id, place "
      "FROM grid; ALTER TABLE keyed ADD PRIMARY KEY (id); CREATE VIEW seen AS SELECT place FROM "
      "grid; "
      "CREATE TABLE parts (x float8 GENERATED ALWAYS AS (ST_X(place)) STORED, place "
      "geometry(Point,4326)); CREATE TABLE more () INHERITS (parts); INSERT INTO parts (place) "
      "SELECT place FROM grid WHERE ST_X(place) < 5; INSERT INTO more (place) SELECT place FROM "
      "grid WHERE ST_X(place) >= 5");
  for (const char* table : {"grid", "keyed", "seen", "parts"}) {
    const char* columns[] = {"COUNT(*)"};
    char* tables[] = {const_cast<char*>(table)};
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
    ASSERT_EQ(GX_table_get_coordref(handle_, table, "place", 0, coordref_), GXE_SUCCESS);
    GX_SHAPE* triangle = nullptr;
    ASSERT_EQ(GX_shape_create(coordref_, &triangle), GXE_SUCCESS);
    // The slanted side runs through x + y = 10.5, where no whole numbers lie, so no point is on
    // the border and the count can't hang on how borders are treated.
    ASSERT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 10.5 0, 0 10.5, 0 0))", triangle), 0);
    GX_FILTER_32_A f{};
    std::copy_n(table, strlen(table), f.table);
    std::copy_n("place", 5, f.column);
    f.filter_type = GX_SHAPE_FILTER;
    f.shape = triangle;
    f.method = SM_AI;
    f.truth = 1;
    EXPECT_EQ(GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &f), GXE_SUCCESS);
    GX_shape_free(triangle);
    // The second run has to find the filter still in place, and must not take ids left over from
    // the first.
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
      int64_t count = 0;
      EXPECT_EQ(GX_stream_get_int64(stream_, 1, &count), GXE_SUCCESS);
      // Points with x + y of at most 10 are 9 + 8 + ... + 1 = 45. The box around the triangle has
      // 10 * 10 = 100, so a search by boxes alone would show. In `parts` 30 come from the parent
      // and 15 from the heir.
      EXPECT_EQ(count, 45) << table;
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    const std::u16string name(table, table + strlen(table));
    const GX_ENVELOPE window{20.5, 0, 40, 2.5};
    GX_ENVELOPE found{};
    EXPECT_EQ(
        GX_table_get_spatial_selection_extent(handle_, name.c_str(), u"place", &window, &found),
        GXE_SUCCESS)
        << table;
    // The first points to the right of 20.5 stand at x = 21.
    EXPECT_EQ(found.minx, 21);
  }
}

// The parts of a table have their rows at the same places.
TEST_F(PostgresqlShapes, ACalculationChangesTheRowsThatItNames) {
  // Each part holds one row, and both rows have the same ctid, since each is the first of its own
  // part. A change that went by the ctid alone would hit both and give "c,c".
  store_.psql(
      "CREATE TABLE parts (id integer, name text) PARTITION BY LIST (id); CREATE TABLE one "
      "PARTITION OF parts FOR VALUES IN (1); CREATE TABLE two PARTITION OF parts FOR VALUES IN "
      "(2); INSERT INTO parts VALUES (1, 'a'), (2, 'b')");
  GX_DBCALCULATEFIELDINFO* info = nullptr;
  ASSERT_EQ(GX_dbcalculatefieldinfo_create(&info), GXE_SUCCESS);
  GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"parts");
  GX_dbcalculatefieldinfo_set_tgt_column_name(info, u"name");
  GX_dbcalculatefieldinfo_set_tgt_where_clause(info, u"id = 1");
  // The expression is SQL, so a text needs its own quotes inside the string.
  GX_dbcalculatefieldinfo_set_field_value_expression(info, u"'c'");
  EXPECT_EQ(GX_connection_calculate_field_value(handle_, info), GXE_SUCCESS);
  GX_dbcalculatefieldinfo_free(info);
  EXPECT_EQ(store_.psql("SELECT string_agg(name, ',' ORDER BY id) FROM parts"), "c,b");
}

// An administrator may have put its functions where no path leads, and where not everybody may use
// them. He gives the schema another name while a connection rests.
TEST_F(PostgresqlShapes, PostgisMayLieInAnySchema) {
  // `gis` is not in the search path, so functions and types are found only with their schema. The
  // column has a domain as its type, which bears the column's own name; what lies beneath it has
  // to be looked up.
  store_.psql(
      "DROP EXTENSION postgis CASCADE; CREATE SCHEMA IF NOT EXISTS gis; CREATE EXTENSION postgis "
      "SCHEMA gis; "
      "CREATE DOMAIN place AS gis.geometry(Point,4326); CREATE TABLE wells (id integer PRIMARY "
      "KEY, place place); INSERT INTO wells VALUES (1, gis.ST_GeomFromEWKT('SRID=4326;POINT(1 "
      "2)'))");
  // The connection from SetUp knew PostGIS in its former place. A pool is switched on before the
  // next one is made, so that this one can rest there later.
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  const auto find = [this] { return read("wells", "id", "place", "POINT (1 2)", SM_ET_OR_AI); };
  EXPECT_EQ(find(), Texts{"1: POINT (1 2)"});
  // The capital letter makes quotes necessary wherever the schema is named. The connection has
  // already searched once, so what it knows of the old name is outdated when it comes back from
  // the pool.
  store_.psql("ALTER SCHEMA gis RENAME TO \"Shapes\"");
  GX_stream_free(stream_);
  EXPECT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
  GX_connection_free(handle_);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  EXPECT_EQ(find(), Texts{"1: POINT (1 2)"});
  GX_connpool_disable();
  const std::string anna = store_.database() + "_anna";
  store_.psql("CREATE ROLE " + anna +
              " LOGIN; CREATE TABLE names (name text); INSERT INTO names "
              "VALUES ('Bern'); GRANT SELECT ON names TO " +
              anna);
  // `anna` has no right to use the schema of PostGIS, which must not keep her from connecting and
  // reading a table without shapes.
  GX_CONNECTION* const without_shapes = new_connection(anna);
  EXPECT_EQ(kob::test::names_in(without_shapes, "names"), "Bern");
  GX_connection_free(without_shapes);
  // PostgreSQL refuses to drop a role that still holds rights, and DROP OWNED takes away the one
  // on `names`.
  store_.psql("DROP OWNED BY " + anna + "; DROP ROLE " + anna);
}

// The type of the column says what the layer takes, and its system is the one that others know.
TEST_F(PostgresqlShapes, LayersAreColumnsThatOthersKnow) {
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE roads (id integer PRIMARY KEY)"), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "roads", "way"), GXE_SUCCESS);
  // Lines that may have several parts become MULTILINESTRING, and the height set below gives the
  // column its third dimension.
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK |
                                                    GX_MULTIPART_TYPE_MASK | GX_NIL_TYPE_MASK),
            GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_3D(layer, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
  // A second layer on the same column is refused, not taken as a change of the first.
  EXPECT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_LAYER_EXISTS);
  GX_layerinfo_free(layer);
  // PostGIS tells the type in the capitals of the database's language.
  EXPECT_EQ(
      store_.psql("SELECT translate(type, 'İ', 'I'), coord_dimension, srid FROM geometry_columns"),
      "MULTILINESTRING|3|4326");
  char system[4096] = "";
  EXPECT_EQ(GX_connection_get_srtext(handle_, 4326, system), GXE_SUCCESS);
  EXPECT_EQ(std::string(system).substr(0, 15), "GEOGCS[\"WGS 84\"");
  EXPECT_EQ(GX_connection_get_srtext(handle_, 1, system), GXE_SPATIALREF_NOT_FOUND);
  // Creating the layer has made its index as well; a search without it would read the whole table.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM pg_indexes WHERE indexdef LIKE '%gist (way)'"), "1");
  store_.psql("INSERT INTO roads VALUES (1, 'SRID=4326;MULTILINESTRING Z ((1 2 3, 4 5 6))')");
  // One part alone comes as a simple line, and the change below is wrapped up again, because the
  // column takes nothing else.
  EXPECT_EQ(read("roads", "id", "way"), Texts{"1: LINESTRING Z (1 2 3, 4 5 6)"});
  ASSERT_EQ(change("roads", "way", "id = 1", "LINESTRING Z (7 8 9, 0.1 0.2 0.3)"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT ST_AsText(way) FROM roads"),
            "MULTILINESTRING Z ((7 8 9,0.1 0.2 0.3))");
  // The column goes without the library's knowledge. Once the caches are cleared the layer must no
  // longer be listed, and `count` starts at -1 so that a list that was never filled can't pass for
  // an empty one.
  store_.psql("ALTER TABLE roads DROP way");
  EXPECT_EQ(GX_table_clear_caches(handle_, u"roads"), GXE_SUCCESS);
  GX_LAYERINFO** layers = nullptr;
  int32_t count = -1;
  EXPECT_EQ(GX_layer_get_info_list(handle_, &layers, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
}

// The index of an empty table is made anew when all rows are there, and never lacks for others.
TEST_F(PostgresqlShapes, ALoadEndsWithItsIndex) {
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE wells (id integer PRIMARY KEY)"), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "wells", "place"), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
  GX_layerinfo_free(layer);
  // The shape is made from the system as the table gives it back, since it is to be stored there.
  ASSERT_EQ(GX_table_get_coordref(handle_, "wells", "place", 0, coordref_), GXE_SUCCESS);
  GX_shape_free(shape_);
  ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (1 2)", shape_), GXE_SUCCESS);
  // Writes 5000 rows from `first` on and leaves the stream open, so that the caller decides what
  // comes first, the close or the end of the transaction.
  const auto load = [&](int32_t first) {
    const char* columns[] = {"id", "place"};
    EXPECT_EQ(GX_stream_insert_table(stream_, "wells", 2, columns), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t id = first; id < first + 5000; ++id) {  // several blocks
      EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_set_shape(stream_, 2, shape_), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
  };
  // The oid tells whether the index is still the same one: an index that was dropped and made
  // again has another number, even under its old name.
  const auto index = [&] {
    return store_.psql("SELECT oid FROM pg_class WHERE relname LIKE 'kob_index_%'");
  };
  const auto rows = [&] { return store_.psql("SELECT count(*) FROM wells"); };

  const std::string first = index();  // another one has another number
  // Rolled back once after the close and once with the stream still open. Either way no row stays
  // and the old index is back, so its removal has to belong to the same transaction as the rows.
  for (const bool is_closed : {true, false}) {
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    load(1);
    if (is_closed) EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
    EXPECT_EQ(rows(), "0");
    EXPECT_EQ(index(), first);
    GX_stream_close(stream_, 1);
  }
  load(1);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(rows(), "5000");
  // Now the load into the empty table is kept, and another oid shows that the index was built
  // anew.
  const std::string second = index();
  EXPECT_FALSE(second.empty());
  EXPECT_NE(second, first);
  // Others may be reading what is there now.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  load(5001);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(rows(), "10000");
  // The table had rows this time, so the index stayed and took up the new ones.
  EXPECT_EQ(index(), second);
}

// Here the library keeps an entry for the column, and the question is whether the entry still fits
// after others have altered, renamed or dropped what it speaks of. `make_layer()` also replaces
// `coordref_` and `shape_`, so whatever a test put into them before is lost.
class PostgresqlLayers : public PostgresqlShapes {
 protected:
  // A table with one layer, in degrees.
  void make_layer(const char* table, const char* column, uint32_t more_flags = 0) {
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e6), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, table, column), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK), 0);
    // The further flags join what the setters have put there, and have to be in before the layer
    // is created.
    layer->eflags |= more_flags;
    ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
    GX_layerinfo_free(layer);
    // From here on both members have the system that the library gives for the column, not the one
    // asked for above.
    ASSERT_EQ(GX_table_get_coordref(handle_, table, column, 0, coordref_), GXE_SUCCESS);
    GX_shape_free(shape_);
    ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  }
  // What others do to tables is seen after a second.
  void others(const std::string& sql) {
    store_.psql(sql);
    usleep(1'100'000);
  }
  int32_t extent_of(const char* table, const char* column, GX_ENVELOPE* extent) {
    // Asks by way of the index. The two further bounds are asked for too, but not handed on.
    double low = 0, high = 0;
    return GX_layer_calculate_extent(handle_, table, column, 1, extent, &low, &high, nullptr);
  }
  // "1: Hof, 2: -" of all rows, whose shapes are the last column.
  std::string texts(const char* sql, int16_t column = 2) {
    // Reads into a shape of its own, so `shape_` keeps what a test has prepared there.
    const kob::testing::Shape read = kob::testing::shape(nullptr, coordref_);
    std::string all;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int32_t id = 0;
      char text[256] = "-";
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_get_shape(stream_, column, read.get()), GXE_SUCCESS);
      if (GX_shape_has_anno(read.get())) EXPECT_EQ(GX_anno_get_text(read->anno, text), GXE_SUCCESS);
      // In these tests a row has both additions or neither, so each one vouches for the other.
      EXPECT_EQ(GX_shape_has_cad(read.get()), GX_shape_has_anno(read.get()));
      if (GX_shape_has_cad(read.get()))
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(read->cad->data),
                              static_cast<size_t>(read->cad->data_size)),
                  "layer 7");
      all += (all.empty() ? "" : ", ") + std::to_string(id) + ": " + text;
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return all;
  }
};

// What PostGIS can't hold lies in a column of its own, which only the shapes know.
TEST_F(PostgresqlLayers, AnnotationGoesWithItsShape) {
  ASSERT_EQ(run("CREATE TABLE notes (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("notes", "place", GX_ANNO_MASK | GX_CAD_MASK));
  ASSERT_EQ(run("ALTER TABLE notes ADD COLUMN name varchar(9)"), GXE_SUCCESS);
  const auto anno = kob::testing::anno();
  const auto cad = kob::testing::cad("layer 7");
  // The first round sends rows one by one, the second as a copied block. The ids follow from i + 2
  // * copies: 1 and 2, then 3 and 4, of which the odd ones have a text.
  for (const bool copies : {false, true}) {
    const char* columns[] = {"place", "id"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "notes", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, copies), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, copies), GXE_SUCCESS);
    for (int32_t i = 1; i <= 2; ++i) {
      const int32_t id = i + 2 * copies;
      ASSERT_EQ(GX_shape_generate_from_text("POINT (1 2)", shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_anno_set_text(anno.get(), "Höfe 😀"), GXE_SUCCESS);
      // One shape serves for all rows, so nullptr has to take off again what the row before had.
      ASSERT_EQ(GX_shape_set_anno(shape_, i == 1 ? anno.get() : nullptr), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_set_cad(shape_, i == 1 ? cad.get() : nullptr), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_integer(stream_, 2, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  constexpr char kAll[] = "1: Höfe 😀, 2: -, 3: Höfe 😀, 4: -";
  // count() of a column passes over nulls: two of the four rows have something in `place_kob`.
  EXPECT_EQ(store_.psql("SELECT count(place_kob), count(*) FROM notes"), "2|4");
  // With an alias for the table and another for the column, the second column has to be found all
  // the same; then once more behind a star.
  EXPECT_EQ(texts("SELECT id, n.place AS p, name FROM notes n ORDER BY id"), kAll);
  EXPECT_EQ(texts("SELECT * FROM notes ORDER BY id"), kAll);
  // Views show it, too, and whoever writes there keeps it.
  const char *shown[] = {"id", "place"}, *names[] = {"id", "site"};
  char notes[] = "notes", made[] = "made", *tables[] = {notes}, *views[] = {made};
  const GX_SQL_CONSTRUCT_A from_table{1, tables, nullptr}, from_view{1, views, nullptr};
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT * FROM notes"), GXE_SUCCESS);
  // Three kinds of view: one made in SQL, one by the library with new names for the columns, and
  // one on top of that. The annotation has to find its way through all of them.
  ASSERT_EQ(GX_table_create_view(handle_, "made", 2, 2, names, shown, &from_table), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_view(handle_, "above", 0, 2, nullptr, names, &from_view), GXE_SUCCESS);
  for (const char* sql :
       {"SELECT id, place FROM shown ORDER BY id", "SELECT id, site FROM made ORDER BY id",
        "SELECT * FROM above ORDER BY id"})
    EXPECT_EQ(texts(sql), kAll) << sql;
  const kob::testing::Shape read = kob::testing::shape(nullptr, coordref_);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT site FROM made WHERE id = 1"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_shape(stream_, 1, read.get()), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The shape read from row 1 is written to row 2 by way of the view, where the column is called
  // `site`. That its text turns up in `notes` shows that the view passes on both columns.
  ASSERT_EQ(GX_stream_update_table(stream_, "made", 1, &names[1], "id = 2"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, read.get()), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(texts("SELECT id, place FROM notes WHERE id = 2"), "2: Höfe 😀");
  // Who lacks the right to it has a view without it.
  const std::string guest = store_.database() + "_guest";
  // The guest may read `id` and `place`, but not `place_kob`. His view has to leave that column
  // out, or PostgreSQL would refuse it when it is read.
  store_.psql("CREATE ROLE " + guest + " LOGIN; GRANT CREATE ON SCHEMA public TO " + guest +
              "; GRANT SELECT (id, place) ON notes TO " + guest);
  GX_CONNECTION* const user = new_connection(guest);
  EXPECT_EQ(GX_table_create_view(user, "his", 0, 2, nullptr, shown, &from_table), GXE_SUCCESS);
  EXPECT_EQ(run(user, "SELECT * FROM his"), GXE_SUCCESS);
  store_.psql("GRANT SELECT (id, place) ON shown TO " + guest);
  // He may name just two columns of `shown`. The query has to succeed without the third, not fail
  // for want of a right that he never asked to use.
  EXPECT_EQ(run(user, "SELECT id, place FROM shown"), GXE_SUCCESS);
  // Who reads nothing there still writes all of it.
  store_.psql("REVOKE ALL ON shown FROM " + guest + "; GRANT INSERT ON shown TO " + guest);
  GX_STREAM* stream = nullptr;
  const int32_t id = 50;
  ASSERT_EQ(GX_stream_create(user, &stream), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream, "shown", 2, shown), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream, 1, &id), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_shape(stream, 2, read.get()), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
  GX_stream_free(stream);
  // True means that the annotation was stored, though the guest may not read it. The row is taken
  // away again in the same step.
  EXPECT_EQ(store_.psql("DELETE FROM notes WHERE id = 50 RETURNING place_kob IS NOT NULL"), "t");
  GX_connection_free(user);
  // Back to two annotated rows, 1 and 3. CASCADE is needed for `above`, which rests on `made`.
  store_.psql("UPDATE notes SET place_kob = NULL WHERE id = 2; DROP VIEW shown, made, his CASCADE");
  int16_t count = 0;
  GX_COLUMN_DEF_A* described = nullptr;
  ASSERT_EQ(GX_table_describe(handle_, "notes", &count, &described), GXE_SUCCESS);
  // `place_kob` lies between `place` and `name` in the table, but is not described: the third
  // column is `name`.
  EXPECT_EQ(count, 3);
  EXPECT_STREQ(described[2].column_name, "name");
  GX_table_free_descriptions(described);

  char name[160] = "";
  ASSERT_EQ(GX_layer_shape_attribute_name(handle_, "notes", "place", 12, name), GXE_SUCCESS);
  // What comes back can be put into a SELECT. string_agg leaves out nulls, so the two rows without
  // a text don't show.
  EXPECT_EQ(store_.psql("SELECT string_agg(" + std::string(name) + ", ',') FROM notes"),
            "Höfe 😀,Höfe 😀");
  // So it does when rows are changed in a block.
  store_.psql("INSERT INTO notes SELECT generate_series(5, 12)");
  const char* place = "place";
  int32_t changed = 0;
  // The stream is given the address of `changed`, not a value, and the loop below moves it from
  // row to row. It has to live until the stream is closed.
  ASSERT_EQ(GX_stream_update_row(stream_, "notes", &changed, 1, &place), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  for (changed = 5; changed <= 12; ++changed) {
    ASSERT_EQ(GX_shape_set_anno(shape_, changed % 2 ? anno.get() : nullptr), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_set_cad(shape_, changed % 2 ? cad.get() : nullptr), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(texts("SELECT id, place FROM notes WHERE id > 8 ORDER BY id"),
            "9: Höfe 😀, 10: -, 11: Höfe 😀, 12: -");
  store_.psql("DELETE FROM notes WHERE id > 4");

  // Another program moves a shape, and gives the column another name.
  others(
      "UPDATE notes SET name = 'x', place = CASE id WHEN 1 THEN ST_Translate(place, 1, 0) ELSE "
      "place END; ALTER TABLE notes RENAME place TO site");
  GX_CONNECTION* next = new_connection();
  GX_connection_free(next);
  // Row 1 was moved by somebody who knows nothing of `place_kob`, so its annotation no longer
  // belongs to the shape and isn't shown. Row 3 was written again with the same shape and keeps
  // its text, under the new name of the column.
  EXPECT_EQ(texts("SELECT id, site FROM notes ORDER BY id"), "1: -, 2: -, 3: Höfe 😀, 4: -");
  EXPECT_EQ(GX_layer_delete(handle_, "notes", "site"), GXE_SUCCESS);
  // Only id and name are left, so deleting the layer has removed both of its columns.
  EXPECT_EQ(store_.psql("SELECT * FROM notes WHERE id = 1"), "1|x");
}

// The same layer goes through three systems and two dimensions while `handle_` stays open. Then
// the table is dropped and another one takes its name.
TEST_F(PostgresqlLayers, FollowWhatOthersDoToTheirColumns) {
  ASSERT_EQ(run("CREATE TABLE wells (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  store_.psql("INSERT INTO wells VALUES (1, 'SRID=4326;POINT(9 50)')");
  EXPECT_EQ(read("wells", "id", "place"), Texts{"1: POINT (9 50)"});
  others("ALTER TABLE wells ALTER place TYPE geometry(Point,3857) USING ST_Transform(place, 3857)");
  // The old shape belongs to degrees, so it is made again from the system that the column has now.
  GX_shape_free(shape_);
  ASSERT_EQ(GX_table_get_coordref(handle_, "wells", "place", 0, coordref_), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  // Nine degrees of longitude are 9 * 111319.49 = 1001875 metres in system 3857.
  EXPECT_TRUE(read("wells", "id", "place")[0].starts_with("1: POINT (100187"));
  others(
      "ALTER TABLE wells ALTER place TYPE geometry(PointZM,5555) USING 'SRID=5555;POINT ZM "
      "(500000.123 5700000.456 -2.75 1.234)'");
  const char *row = "SELECT ST_AsEWKT(place) FROM wells",
             *shape = "POINT ZM (500000.123 5700000.456 -2.75 1.234)";
  EXPECT_EQ(read("wells", "id", "place"), Texts{std::string("1: ") + shape});
  // The text that was read is written back. Three decimals and a negative height have to survive
  // both ways, so the grid must fit the new system.
  EXPECT_EQ(change("wells", "place", "id = 1", shape), GXE_SUCCESS);
  EXPECT_EQ(store_.psql(row), "SRID=5555;POINT(500000.123 5700000.456 -2.75 1.234)");
  // Not even the name is left of the layer.
  others("DROP TABLE wells; CREATE TABLE wells (id integer PRIMARY KEY)");
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  // The entry of the dropped table must not be taken for one of its namesake, and must not hinder
  // a new layer under the same names either.
  EXPECT_EQ(GX_layer_get_info(handle_, "wells", "place", layer), GXE_LAYER_NOT_FOUND);
  GX_layerinfo_free(layer);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
}

// They are the same layers under their new names at once, whoever has the old ones by now.
TEST_F(PostgresqlLayers, KeepTheirEntriesWhateverOthersCallThem) {
  // Gives the id of a layer, or the error, which is negative and so can't be mistaken for an id.
  const auto id_of = [&](const char* table, const char* column) {
    GX_LAYERINFO* layer = nullptr;
    EXPECT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
    const int32_t status = GX_layer_get_info(handle_, table, column, layer);
    const int32_t id = status ? status : layer->layer_id;
    GX_layerinfo_free(layer);
    return id;
  };
  // The dropped column keeps its number in PostgreSQL. So `id` has number 2 though it is the
  // first, and a column's number is not its place in the table.
  ASSERT_EQ(run("CREATE TABLE wells (old integer, id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_EQ(run("ALTER TABLE wells DROP COLUMN old"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE mills (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "area"));
  ASSERT_NO_FATAL_FAILURE(make_layer("mills", "place"));
  for (const char* table : {"wells", "mills"}) {
    GX_ERROR_A error{};
    const int32_t status = register_table(handle_, table, "id");
    GX_connection_get_ext_error(handle_, &error);
    ASSERT_EQ(status, 0) << error.err_msg1;
  }
  const int32_t place = id_of("wells", "place"), area = id_of("wells", "area"),
                mill = id_of("mills", "place");
  store_.psql("ALTER TABLE wells RENAME place TO site");
  EXPECT_EQ(id_of("wells", "site"), place);
  EXPECT_EQ(id_of("wells", "place"), GXE_LAYER_NOT_FOUND);
  store_.psql(
      "ALTER TABLE wells RENAME site TO spot; ALTER TABLE wells ADD site geometry(Point, 4326)");
  // The new column has a name that the layer bore a moment ago, but it is no layer.
  EXPECT_LT(id_of("wells", "site"), 0);
  EXPECT_EQ(id_of("wells", "spot"), place);
  // In `wells` the names `spot` and `area` change places by way of `x`, and then the two tables
  // exchange theirs. The layer first called `place` is now `area` in `mills`, so a search by name
  // alone would give the entry of another.
  store_.psql(
      "ALTER TABLE wells RENAME spot TO x; ALTER TABLE wells RENAME area TO spot; ALTER TABLE "
      "wells RENAME x TO area; ALTER TABLE wells RENAME TO x; ALTER TABLE mills RENAME TO wells; "
      "ALTER TABLE x RENAME TO mills");
  GX_connection_free(new_connection());
  EXPECT_EQ(id_of("mills", "area"), place);
  EXPECT_EQ(id_of("mills", "spot"), area);
  EXPECT_EQ(id_of("wells", "place"), mill);
  store_.psql("ALTER TABLE mills RENAME TO dams");
  // This time no new connection was opened in between; the old one has to find the name by itself.
  EXPECT_EQ(id_of("dams", "area"), place);
}

// Other programs change what a column takes while connections are open.
TEST_F(PostgresqlLayers, FollowTheTypesOfTheirColumns) {
  ASSERT_EQ(run("CREATE TABLE wells (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  store_.psql("INSERT INTO wells VALUES (1, 'SRID=4326;POINT(1 2)')");
  EXPECT_EQ(read("wells", "id", "place"), Texts{"1: POINT (1 2)"});
  // The cases build on each other, as each conversion starts from what the one before has written.
  // MULTIPOINT ((1 2), (3 4)) has the box from (1 2) to (3 4), which is the area that the last
  // case reads.
  const struct {
    const char *type, *shape, *read, *written;
  } cases[] = {
      {"PointZ", "ST_Force3D(place)", "1: POINT Z (1 2 0)", "POINT Z (1 2 3)"},
      {"MultiPoint", "ST_Multi(ST_Force2D(place))", "1: POINT (1 2)", "MULTIPOINT ((1 2), (3 4))"},
      {"Polygon", "ST_Envelope(place)", "1: POLYGON ((1 2, 3 2, 3 4, 1 4, 1 2))",
       "POLYGON ((0 0, 1 0, 1 1, 0 0))"}};
  for (const auto& c : cases) {
    others(std::string("ALTER TABLE wells ALTER place TYPE geometry(") + c.type + ",4326) USING " +
           c.shape);
    EXPECT_EQ(read("wells", "id", "place"), Texts{c.read});
    EXPECT_EQ(change("wells", "place", "id = 1", c.written), GXE_SUCCESS) << c.type;
    EXPECT_EQ(read("wells", "id", "place"), Texts{std::string("1: ") + c.written});
  }
}

// The table has three columns: one in metres, one in degrees and one of any system. A layer must
// not claim a system that contradicts the type of its column.
TEST_F(PostgresqlLayers, HaveTheSystemOfTheirColumns) {
  store_.psql(
      "CREATE TABLE wells (id integer PRIMARY KEY, metres geometry(Point,3857), place "
      "geometry(Point,4326), first geometry)");
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "wells", "metres"), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_INCOMPATIBLE_COORDREFS);
  GX_layerinfo_free(layer);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  // One that takes any has that of its first shape as soon as this is there.
  const auto system_of = [&](const char* column) {
    int32_t id = 0;
    EXPECT_EQ(GX_table_get_coordref(handle_, "wells", column, 0, coordref_), GXE_SUCCESS);
    EXPECT_EQ(GX_coordref_get_id(coordref_, &id), GXE_SUCCESS);
    return id;
  };
  // With no shape and no type to tell it, the system is 0.
  EXPECT_EQ(system_of("first"), 0);
  store_.psql("INSERT INTO wells VALUES (1, NULL, 'SRID=4326;POINT(1 2)', 'SRID=3857;POINT(1 2)')");
  // On a busy machine the look that found none took long, and is good for a second.
  for (int i = 0; i < 20 && !system_of("first"); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(system_of("first"), 3857);
  // Another program may change its mind.
  for (const char* system : {"4326", "3857", "4326"}) {
    const std::string now = system;
    others("ALTER TABLE wells ALTER place TYPE geometry(Point," + now +
           ") USING ST_Transform(place, " + now + ")");
    EXPECT_EQ(std::to_string(system_of("place")), now);
    // The window covers the point in both systems: at (1 2) in degrees, and at about (111319
    // 222684) in metres. If the window were taken in the system before, the search would fail or
    // find nothing.
    EXPECT_EQ(read("wells", "id", "place", "POLYGON ((0 0, 1e6 0, 1e6 1e6, 0 1e6, 0 0))").size(),
              1);
  }
}

// What the layer knows of its system is not lost where the column tells none.
TEST_F(PostgresqlLayers, KnowASystemThatTheirColumnsDoNot) {
  store_.psql(
      "CREATE TABLE wells (id integer PRIMARY KEY, place geometry(Point)); INSERT INTO wells "
      "VALUES (1, 'POINT(1 2)')");
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  int32_t id = 0;
  EXPECT_EQ(GX_coordref_get_id(coordref_, &id), GXE_SUCCESS);
  // The type of the column names no system, so this one can only come from the entry of the layer.
  EXPECT_EQ(id, 4326);
  ASSERT_EQ(run("INSERT INTO wells (id) VALUES (2)"), GXE_SUCCESS);
  // Row 1 was stored without a system, and this one has to be stored so too, though the library
  // knows of 4326.
  ASSERT_EQ(change("wells", "place", "id = 2", "POINT (3 4)"), GXE_SUCCESS);
  EXPECT_EQ(read("wells", "id", "place"), (Texts{"1: POINT (1 2)", "2: POINT (3 4)"}));
  // PostGIS refuses to compare shapes of two systems.
  EXPECT_EQ(store_.psql("SELECT ST_AsText(ST_Collect(place)) FROM wells"),
            "MULTIPOINT((1 2),(3 4))");
}

// Whatever has become of some of them, the others are listed.
TEST_F(PostgresqlLayers, AreListedWhateverOthersDo) {
  // Gives "table column reach;" for each layer. The reach is the largest x cut to a whole number,
  // and is left out where the layer has no shapes.
  const auto list = [&] {
    GX_LAYERINFO** layers = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_layer_get_info_list(handle_, &layers, &count), GXE_SUCCESS);
    std::string all;
    for (int32_t i = 0; i < count; ++i) {
      char table[1300] = "", column[400] = "";
      EXPECT_EQ(GX_layerinfo_get_spatial_column(layers[i], table, column), GXE_SUCCESS);
      const double reach = layers[i]->envelope.maxx;
      all += std::string(table) + " " + column +
             (reach == GX_EMPTY_MAX ? "" : " " + std::to_string(static_cast<int>(reach))) + ";";
    }
    GX_layer_free_info_list(count, layers);
    return all;
  };
  // The last table has a quote in its name, which is doubled inside quotes.
  store_.psql(
      "CREATE TABLE a (id integer); CREATE TABLE b (id integer); CREATE TABLE c (id integer); "
      "CREATE TABLE \"d\"\"\" (id integer)");
  for (const char* table : {"a", "b", "c", "\"d\"\"\""})
    ASSERT_NO_FATAL_FAILURE(make_layer(table, "place"));
  store_.psql(
      "INSERT INTO a VALUES (1, 'SRID=4326;POINT(5 6)'); INSERT INTO \"d\"\"\" SELECT * FROM a");
  sleep(1);
  EXPECT_EQ(list(), "a place 5;b place;c place;\"d\"\"\" place 5;");
  others(
      "ALTER TABLE a DROP place; ALTER TABLE a ADD place bytea; DROP TABLE b; ALTER TABLE c RENAME "
      "place TO spot");
  // In `a` a column of the same name is there, but it holds bytes, so it is no layer any more. `b`
  // is gone, and `c` is listed under its new name.
  EXPECT_EQ(list(), "c spot;\"d\"\"\" place 5;");
}

// The index remembers all rows that it ever had.
TEST_F(PostgresqlLayers, ReachAsFarAsTheirRows) {
  ASSERT_EQ(run("CREATE TABLE wells (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  // The row at (-170 -80) is rolled back, but its entry stays in the index until a vacuum. Taken
  // from the top of the index alone, the extent would begin at -170. The empty point must not
  // count either.
  store_.psql(
      "INSERT INTO wells SELECT i, ST_SetSRID(ST_MakePoint(i, i / 2.0), 4326) FROM "
      "generate_series(1, 80) i; BEGIN; INSERT INTO wells VALUES (0, 'SRID=4326;POINT(-170 -80)'); "
      "ROLLBACK; INSERT INTO wells VALUES (99, 'POINT EMPTY')");
  GX_ENVELOPE extent{};
  ASSERT_EQ(extent_of("wells", "place", &extent), GXE_SUCCESS);
  EXPECT_NEAR(extent.minx, 1, 1e-5);
  EXPECT_NEAR(extent.miny, 0.5, 1e-5);
  EXPECT_NEAR(extent.maxx, 80, 1e-4);
  EXPECT_NEAR(extent.maxy, 40, 1e-4);
  // The index keeps its boxes in single precision, rounded outwards. So the extent may be a little
  // too wide, but never so narrow that it cuts off a row.
  EXPECT_LE(extent.minx, 1);
  EXPECT_GE(extent.maxx, 80);
  // A table in parts has no index of its own.
  store_.psql(
      "CREATE TABLE parts (id integer) PARTITION BY RANGE (id); CREATE TABLE first "
      "PARTITION OF parts FOR VALUES FROM (0) TO (9)");
  ASSERT_NO_FATAL_FAILURE(make_layer("parts", "place"));
  store_.psql("INSERT INTO parts VALUES (1, 'SRID=4326;POINT(3 4)')");
  GX_LAYERINFO** layers = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_layer_get_info_list(handle_, &layers, &count), GXE_SUCCESS);
  // The partitioned table is listed beside `wells`, though its rows lie in `first`.
  EXPECT_EQ(count, 2);
  GX_layer_free_info_list(count, layers);
}

// Others store what no query can give, and have indexes of other kinds.
TEST_F(PostgresqlLayers, ReachAsFarAsTheShapesThatAreRead) {
  ASSERT_EQ(run("CREATE TABLE wells (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("wells", "place"));
  // Asks once without and once with the index, and both have to give the same. The smallest x
  // stays 1 throughout.
  const auto extents = [&](double maxx) {
    for (const int32_t by_index : {0, 1}) {
      GX_ENVELOPE reach{};
      EXPECT_EQ(GX_layer_calculate_extent(handle_, "wells", "place", by_index, &reach, nullptr,
                                          nullptr, nullptr),
                GXE_SUCCESS);
      EXPECT_NEAR(reach.minx, 1, 1e-5) << by_index;
      EXPECT_NEAR(reach.maxx, maxx, 1e-3) << by_index;
    }
  };
  store_.psql(
      "INSERT INTO wells SELECT i, ST_SetSRID(ST_MakePoint(i, 2), 4326) FROM generate_series(1, "
      "80) "
      "i; ANALYZE wells");
  extents(80);
  // Row 40 lies in the middle, so its loss doesn't move the ends at 1 and 80. Each of these values
  // would spoil a plain maximum or minimum.
  for (const char* x : {"'NaN'", "1e15", "'Infinity'"}) {
    SCOPED_TRACE(x);
    store_.psql(std::string("UPDATE wells SET place = ST_SetSRID(ST_MakePoint(") + x +
                ", 2), 4326) WHERE id = 40");
    extents(80);
  }
  // The layer's own index gives way to one of kind brin, which has no box at its top to read. The
  // new row at 99 shows that the reach is still found.
  store_.psql(
      "DROP INDEX kob_index_1; CREATE INDEX ON wells USING brin (place); INSERT INTO wells VALUES "
      "(99, 'SRID=4326;POINT(99 2)')");
  extents(99);
}

// The shortest way between two places far in the north leads over the pole's side.
TEST_F(PostgresqlLayers, AreSearchedAsOthersMeanThem) {
  store_.psql(
      "CREATE TABLE flights (id integer PRIMARY KEY, \"Way\" geography(LineString,4326)); INSERT "
      "INTO flights VALUES (1, 'LINESTRING(0 50, 90 50)'), (2, 'LINESTRING(0 40, 90 40)')");
  // On the globe the way from (0 50) to (90 50) rises to about 59 degrees in the middle, since tan
  // 50 / cos 45 = 1.69, and so crosses the window. The other reaches only about 50. On a plane
  // both would run level and miss it. The column has a capital letter, so its quotes go along.
  EXPECT_EQ(
      read("flights", "id", "\"Way\"", "POLYGON ((40 58, 50 58, 50 61, 40 61, 40 58))").size(), 1u);
}

// Their index knows the earth, and no plane.
TEST_F(PostgresqlLayers, OfPointsOnTheGlobeAreSearchedByTheirIndex) {
  // One point every 5 degrees makes 73 * 37 = 2701, among them the poles and both edges at 180
  // degrees, where a plane and a globe differ most.
  store_.psql(
      "CREATE TABLE valves (id serial PRIMARY KEY, place geography(Point,4326)); INSERT INTO "
      "valves "
      "(place) SELECT ST_MakePoint(x, y)::geography FROM generate_series(-180, 180, 5) x, "
      "generate_series(-90, 90, 5) y; CREATE INDEX ON valves USING gist (place); ANALYZE valves");
  // Some windows go round the whole earth, touch a pole or reach beyond 180 and 90 degrees. The
  // one from (0 50) to (90 51) would lose the points at latitude 50 if its lower side were drawn
  // as the shortest way, which rises far above them.
  for (const char* sides :
       {"-180, -90, 180, 90", "-180, -90, 180, -85", "-100, -7, 100, 7", "1, 1, 179, 89",
        "88, 40, 92, 60", "-200, 84, 200, 100", "5, 5, 6, 6", "-1, -1, 1, 1", "170, 0, 179, 1",
        "0, 50, 90, 51", "-95, -70, 95, -60"}) {
    const std::string window = "ST_MakeEnvelope(" + std::string(sides) + ", 4326)";
    // PostgreSQL counts by the flat boxes, and the library has to find just as many.
    EXPECT_EQ(std::to_string(read("valves", "id", "place",
                                  store_.psql("SELECT ST_AsText(" + window + ")").c_str())
                                 .size()),
              store_.psql("SELECT count(*) FROM valves WHERE place::geometry && " + window))
        << sides;
  }
  // A session reports its counts with some delay. This makes the one of `handle_` do so now,
  // before psql looks at them.
  EXPECT_EQ(run("SELECT pg_stat_force_next_flush()"), GXE_SUCCESS);
  // Eleven windows, so at least eleven scans: the right counts alone could also come from reading
  // the whole table.
  EXPECT_EQ(store_.psql("SELECT idx_scan >= 11 FROM pg_stat_user_indexes WHERE indexrelname = "
                        "'valves_place_idx'"),
            "t");
}

// Of what is computed nothing has to be a table.
TEST_F(PostgresqlLayers, MayBeViews) {
  // The points of the view are computed from a number, so there is neither a stored shape nor an
  // index. The cast gives the column a type and a system that can be looked up.
  store_.psql(
      "CREATE TABLE ends (id serial PRIMARY KEY, x integer); INSERT INTO ends (x) VALUES (1), (5); "
      "CREATE VIEW reach AS SELECT id, ST_SetSRID(ST_MakePoint(x, x), 4326)::geometry(Point,4326) "
      "AS place FROM ends");
  ASSERT_NO_FATAL_FAILURE(make_layer("reach", "place"));
  EXPECT_EQ(read("reach", "id", "place", "POLYGON ((4 4, 6 4, 6 6, 4 6, 4 4))"),
            (Texts{"2: POINT (5 5)"}));
}

// What lies behind them gives the ids and has the index.
TEST_F(PostgresqlLayers, MayLieOnAnotherServer) {
  // The other server is this same database, reached by way of its socket, so psql can check in
  // `wells` what was written through `far`. The statement is put together with format() because
  // host, database and user are known only when it runs.
  store_.psql(
      "CREATE TABLE wells (id serial PRIMARY KEY, place geometry(Point,4326)); INSERT INTO wells "
      "(place) VALUES ('SRID=4326;POINT(1 1)'), ('SRID=4326;POINT(5 5)'); CREATE EXTENSION "
      "postgres_fdw; DO $$ BEGIN EXECUTE format('CREATE SERVER other FOREIGN DATA WRAPPER "
      "postgres_fdw OPTIONS (host %L, dbname %L); CREATE USER MAPPING FOR CURRENT_USER SERVER "
      "other OPTIONS (user %L)', current_setting('unix_socket_directories'), current_database(), "
      "current_user); END $$; CREATE FOREIGN TABLE far (id integer, place geometry(Point,4326)) "
      "SERVER other OPTIONS (table_name 'wells'); CREATE VIEW near AS SELECT * FROM wells");
  for (const char* table : {"far", "near"}) {
    SCOPED_TRACE(table);
    ASSERT_EQ(register_table(handle_, table, "id"), GXE_SUCCESS);
    ASSERT_NO_FATAL_FAILURE(make_layer(table, "place"));
    EXPECT_EQ(read(table, "id", "place", "POLYGON ((4 4, 6 4, 6 6, 4 6, 4 4))"),
              (Texts{"2: POINT (5 5)"}));
    const char* columns[] = {"place"};
    int32_t id = 1;
    ASSERT_EQ(GX_shape_generate_from_text("POINT (2 2)", shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_update_row(stream_, table, &id, 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The id that comes back proves that row 1 was changed. The same statement puts the point
    // back, so that the second round starts from the same rows.
    EXPECT_EQ(store_.psql("UPDATE wells SET place = 'SRID=4326;POINT(1 1)' WHERE ST_X(place) = 2 "
                          "RETURNING id"),
              "1");
  }
  const char* columns[] = {"place"};
  // No id is given. The view hands the row on to `wells`, whose sequence has the 3 next; `shape_`
  // still holds POINT (2 2) from the loop.
  ASSERT_EQ(GX_stream_insert_table(stream_, "near", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT id FROM wells WHERE ST_X(place) = 2"), "3");
  for (const char* table : {"far", "near"})
    EXPECT_EQ(GX_layer_delete(handle_, table, "place"), GXE_SUCCESS);
  // Here the layer goes but the column stays, as neither a foreign table nor a view owns what it
  // shows.
  EXPECT_EQ(store_.psql("SELECT count(place) FROM far"), "3");
}

// The column is declared for the shapes of its layer, and has to become another one with it.
TEST_F(PostgresqlLayers, TakeMoreShapesWhenTheyAreAltered) {
  ASSERT_EQ(run("CREATE TABLE ways (id integer PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(make_layer("ways", "way"));
  store_.psql("INSERT INTO ways VALUES (1, 'SRID=4326;POINT(1 2)'), (2, 'SRID=4326;POINT(3 4)')");
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  // Fills `layer` with what is stored, so that the later calls alter this layer and set only what
  // is to be different.
  ASSERT_EQ(GX_layer_get_info(handle_, "ways", "way", layer), GXE_SUCCESS);
  EXPECT_NE(change("ways", "way", "id = 1", "LINESTRING (0 0, 1 1)"), GXE_SUCCESS);
  // Each case starts from the column that the one before has left: first several points, then
  // lines as well, then a height for all.
  const struct {
    int32_t types, has_z;
    const char *column, *line, *rest;
  } cases[] = {{GX_POINT_TYPE_MASK | GX_MULTIPART_TYPE_MASK, 0, "MultiPoint",
                "MULTIPOINT ((0 0), (1 1))", "2: POINT (3 4)"},
               {GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK, 0, "Geometry", "LINESTRING (0 0, 1 1)",
                "2: POINT (3 4)"},
               {GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK, 1, "GeometryZ",
                "LINESTRING Z (0 0 5, 1 1 5)", "2: POINT Z (3 4 0)"}};
  for (const auto& c : cases) {
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, c.types | GX_NIL_TYPE_MASK), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_set_3D(layer, c.has_z), GXE_SUCCESS);
    // By now row 1 has two parts, and the layer's new types no longer allow several. It is made a
    // single point first, so that the stored rows fit.
    if (c.column == std::string("Geometry"))
      ASSERT_EQ(change("ways", "way", "id = 1", "POINT (5 5)"), GXE_SUCCESS);
    ASSERT_EQ(GX_layer_alter(handle_, layer), GXE_SUCCESS) << c.column;
    EXPECT_EQ(store_.psql("SELECT postgis_typmod_type(atttypmod) FROM pg_attribute WHERE attname = "
                          "'way' AND attrelid = 'ways'::regclass"),
              c.column);
    EXPECT_EQ(change("ways", "way", "id = 1", c.line), GXE_SUCCESS) << c.line;
    // Row 2 is never written here. It has to come through each change of the column, and in the
    // last one gets the height 0.
    EXPECT_EQ(read("ways", "id", "way"), (Texts{std::string("1: ") + c.line, c.rest}));
  }
  GX_layerinfo_free(layer);
}

// Other programs store what breaks the library's rules.
TEST_F(PostgresqlLayers, HaveTheirShapesCheckedAndRepaired) {
  // Row 1 is a plain square, row 2 crosses itself in the middle like a bow tie, and row 3 has no
  // shape but still counts as fetched.
  store_.psql(
      "CREATE TABLE fields (id integer PRIMARY KEY, shape geometry(Polygon,4326)); INSERT INTO "
      "fields VALUES (1, 'SRID=4326;POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))'), (2, 'SRID=4326;POLYGON "
      "((0 0, 9 9, 9 0, 0 9, 0 0))'), (3, NULL)");
  GX_SHAPESCHECKREPAIRSUMMARY* globe = nullptr;
  store_.psql(
      "CREATE TABLE seas (id integer PRIMARY KEY, shape geography(Polygon)); INSERT INTO seas "
      "VALUES (1, 'POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))')");
  // A column on the globe is checked as well, and a correct area there must not be reported.
  ASSERT_EQ(GX_table_check_shapes(handle_, u"seas", &globe), GXE_SUCCESS);
  EXPECT_EQ(globe->invalidcount, 0);
  GX_shapecheckrepairsummary_free(globe);
  // The first pass finds one bad shape and repairs it; the second only checks that none is left.
  for (const int32_t invalid : {1, 0}) {
    GX_SHAPESCHECKREPAIRSUMMARY* summary = nullptr;
    ASSERT_EQ(GX_table_check_shapes(handle_, u"fields", &summary), GXE_SUCCESS);
    EXPECT_EQ(summary->rowsfetched, 3);
    EXPECT_EQ(summary->invalidcount, invalid);
    EXPECT_EQ(summary->shapescorrupt, invalid);
    GX_shapecheckrepairsummary_free(summary);
    if (!invalid) break;
    // Its halves are two areas, which the column can't take until it is another one.
    store_.psql(
        "ALTER TABLE fields ALTER shape TYPE geometry(MultiPolygon,4326) USING "
        "ST_Multi(shape)");
    // The library may still remember the old type for a second, and would then hold the two halves
    // to be too many for it.
    usleep(1'100'000);
    ASSERT_EQ(GX_table_repair_shapes(handle_, u"fields", &summary), GXE_SUCCESS);
    EXPECT_EQ(summary->shapesrepaired, 1);
    GX_shapecheckrepairsummary_free(summary);
  }
}

// A column for several parts takes no single one, and one for all has both.
TEST_F(PostgresqlLayers, KeepTheirPartsInARepair) {
  for (const char* type :
       {"geometry(MultiPolygon,4326)", "geometry(Geometry,4326)", "geography(MultiPolygon,4326)"}) {
    SCOPED_TRACE(type);
    // The first shape has a point twice and a spike up to (5 12), and is one area once these are
    // gone. The second falls into two halves. Both have to be stored as a multipolygon, even the
    // one with a single part.
    store_.psql(
        std::string("DROP TABLE IF EXISTS lots; CREATE TABLE lots (id integer PRIMARY KEY, "
                    "shape ") +
        type +
        "); INSERT INTO lots VALUES (1, 'SRID=4326;MULTIPOLYGON (((0 0, 9 0, 9 0, 9 9, 5 9, "
        "5 12, 5 9, 0 9, 0 0)))'), (2, 'SRID=4326;MULTIPOLYGON (((0 0, 9 9, 9 0, 0 9, 0 "
        "0)))')");
    GX_SHAPESCHECKREPAIRSUMMARY* summary = nullptr;
    EXPECT_EQ(GX_table_repair_shapes(handle_, u"lots", &summary), GXE_SUCCESS);
    EXPECT_EQ(summary->shapesrepaired, 2);
    GX_shapecheckrepairsummary_free(summary);
    EXPECT_EQ(store_.psql("SELECT string_agg(ST_IsValid(shape::geometry) || ' ' || "
                          "GeometryType(shape::geometry), ', ' ORDER BY id) FROM lots"),
              "true MULTIPOLYGON, true MULTIPOLYGON");
  }
}

// The trigger is somebody who corrects a shape between its check and its repair.
TEST_F(PostgresqlLayers, KeepWhatOthersCorrectDuringARepair) {
  // Three bow ties. As soon as row 1 is repaired the trigger gives row 2 a correct triangle. Its
  // own change is to row 2, so the condition on id 1 keeps it from firing again.
  store_.psql(
      "CREATE TABLE fields (id integer PRIMARY KEY, shape geometry(Geometry,4326)); INSERT INTO "
      "fields SELECT id, 'SRID=4326;POLYGON ((0 0, 9 9, 9 0, 0 9, 0 0))' FROM generate_series(1, "
      "3) id; CREATE FUNCTION correct() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN UPDATE fields "
      "SET shape = ''SRID=4326;POLYGON ((0 0, 5 0, 5 5, 0 0))'' WHERE id = 2; RETURN NULL; END'; "
      "CREATE TRIGGER correct AFTER UPDATE ON fields FOR EACH ROW WHEN (NEW.id = 1) EXECUTE "
      "FUNCTION correct()");
  GX_SHAPESCHECKREPAIRSUMMARY* summary = nullptr;
  // The call reports that a row wasn't updated, but still hands over the summary, and row 3 was
  // repaired after the miss.
  EXPECT_EQ(GX_table_repair_shapes(handle_, u"fields", &summary), GXE_NO_ROWS_UPDATED);
  ASSERT_EQ(summary->num_infos, 3);
  EXPECT_EQ(summary->shapesrepaired, 2);
  for (int i = 0; i < 3; ++i)
    EXPECT_EQ(summary->infos[i]->repairresult, i == 1 ? GXE_NO_ROWS_UPDATED : GXE_SUCCESS);
  GX_shapecheckrepairsummary_free(summary);
  // A repaired bow tie has two halves of 9 * 4.5 / 2 = 20.25 each, together 40.5. Row 2 has 5 * 5
  // / 2 = 12.5, the area of the other's triangle, so his correction was not overwritten.
  EXPECT_EQ(store_.psql("SELECT string_agg(ST_IsValid(shape) || ' ' || ST_Area(shape), ', ' ORDER "
                        "BY id) FROM fields"),
            "true 40.5, true 12.5, true 40.5");
}

}  // namespace
