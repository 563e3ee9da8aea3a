#include "base/system/names.h"

#include <gtest/gtest.h>

#include "base/geometry/tq.h"
#include "base/system/dbms.h"
#include "base/system/spatial_index.h"
#include "base/system/verify.h"

namespace {

using kob::Text;

TEST(Names, TheLengthOfEachPartIsLimited) {
  struct Case {
    Text name;
    int32_t table, column;  // with a limit of 30 for columns
  };
  const Case cases[] = {
      {u"", GXE_SUCCESS, GXE_INVALID_PARAMETER},
      {u"db.owner.t", GXE_SUCCESS, GXE_SUCCESS},
      {u"db:owner.t", GXE_SUCCESS, GXE_SUCCESS},
      {Text(419, u't'), GXE_INVALID_PARAMETER, GXE_IRREGULAR_NAME},
      {Text(159, u't'), GXE_SUCCESS, GXE_IRREGULAR_NAME},
      {u"o." + Text(160, u't'), GXE_INVALID_PARAMETER, GXE_IRREGULAR_NAME},
      {Text(129, u'o') + u".t", GXE_INVALID_PARAMETER, GXE_SUCCESS},
      {Text(129, u'd') + u".o.t", GXE_INVALID_PARAMETER, GXE_INVALID_PARAMETER},
      {u"\"" + Text(100, u'a') + u"." + Text(100, u'b') + u"\"", GXE_INVALID_PARAMETER,
       GXE_IRREGULAR_NAME},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(GXS_verify_table_name_length(c.name.c_str()), c.table) << c.name.size();
    EXPECT_EQ(GXS_verify_column_name_length(c.name.c_str(), 30), c.column) << c.name.size();
  }
}

TEST(Names, ACharacterInQuotesIsNotFound) {
  const WChar* dotted = u"a.b.\"c.d\"";
  EXPECT_EQ(GXS_dstrrchr(dotted, u'.', u'"', u'"') - dotted, 3);
  const WChar* unclosed = u"x\"a.b.c";
  EXPECT_EQ(GXS_dstrchr(unclosed, u'.', u'"', u'"') - unclosed, 5);
  EXPECT_EQ(GXS_dstrchrA("\"a.b\"", '.', '"', '"'), nullptr);
}

TEST(Names, LettersChangeTheirCaseInAnyLanguage) {
  char upper[] = "sites", lower[] = "SITES";
  EXPECT_STREQ(GXS_UpperCase(upper), "SITES");
  EXPECT_STREQ(GXS_LowerCase(lower), "sites");
}

// A name stays one, and a usual one as it was written.
TEST(Names, AreWrittenAsTheDbmsReadsThem) {
  struct Case {
    int32_t dbms;
    Text name, identifiers;
  };
  const Case cases[] = {
      {kob::kOracle, u"gis.city", u"gis.city"},
      {kob::kOracle, u"gis.\"My Table\"", u"gis.\"My Table\""},
      {kob::kOracle, u"gis.My Table", u"gis.\"My Table\""},
      {kob::kPostgresql, u"\"Anna\"", u"\"Anna\""},
      {kob::kPostgresql, u"\"a.b\".\"o\"\"x\"", u"\"a.b\".\"o\"\"x\""},
      {kob::kPostgresql, u"\"t\" WHERE 1 --\"", u"\"\"\"t\"\" WHERE 1 --\"\"\""},
      {kob::kPostgresql, u"a\"b.c", u"\"a\"\"b\".c"},
      {kob::kPostgresql, u"2x.größe", u"\"2x\".größe"},
      {kob::kPostgresql, u"gis.Order", u"gis.\"order\""},
      {kob::kSqlServer, u"my-gis.dbo.x]y", u"[my-gis].dbo.[x]]y]"},
      {kob::kBigquery, u"my-project.ds.t", u"`my-project`.ds.t"},
      {kob::kBigquery, u"a`; DROP", u"`a\\`; DROP`"},
      {kob::kInformix, u"db:gis.city", u"db:gis.city"},
      {kob::kSqlite, u"main.t", u"\"t\""},
      {kob::kSqlite, u"x.y", u"\"x.y\""},
      {kob::kSqlite, u"\"q u\"", u"\"q u\""},
      {kob::kSqlite, u"\"t\" WHERE 1 --\"", u"\"\"\"t\"\" WHERE 1 --\"\"\""},
  };
  for (const Case& c : cases) EXPECT_EQ(kob::as_identifiers(c.name, c.dbms), c.identifiers);
  EXPECT_EQ(kob::check_identifiers(u"db:gis.city", kob::kInformix), GXE_SUCCESS);
  EXPECT_EQ(kob::check_identifiers(u"gis.\"City\"", kob::kInformix), GXE_IRREGULAR_NAME);
  EXPECT_EQ(kob::check_identifiers(u"gis.\"City\"", kob::kOracle), GXE_SUCCESS);
}

TEST(Names, LiteralsEndWhereTheyShould) {
  struct Case {
    int32_t dbms;
    Text text, literal;
  };
  const Case cases[] = {{0, u"o'neil\\", u"'o''neil\\'"},
                        {kob::kPostgresql, u"o'neil", u"'o''neil'"},
                        {kob::kPostgresql, u"\\' or 1", u"E'\\\\'' or 1'"},
                        {kob::kSqlServer, u"anna", u"'anna'"},
                        {kob::kSqlServer, u"Łukasz", u"N'Łukasz'"},
                        {kob::kSnowflake, u"\\'", u"'\\\\'''"},
                        {kob::kBigquery, u"\\'", u"'\\\\\\''"}};
  for (const Case& c : cases) EXPECT_EQ(kob::as_literal(c.text, c.dbms), c.literal);
  const kob::NamePart plain(u"city"), quoted(u"\"My Table\"");
  EXPECT_EQ(kob::as_catalogue_text(plain, kob::kHana, u"UPPER"), u"UPPER('city')");
  EXPECT_EQ(kob::as_catalogue_text(quoted, kob::kHana, u"UPPER"), u"'My Table'");
  EXPECT_EQ(kob::as_catalogue_text(kob::NamePart(u"CITY"), kob::kPostgresql, u"LOWER"),
            u"LOWER('city')");
}

TEST(Names, TextsAreTrimmedInPlace) {
  WChar blanks[] = u"   ", text[] = u"\t ab ", quote[] = u"\"", quoted[] = u"\"a b\"";
  GXS_RemoveSpaces(blanks);
  GXS_RemoveSpaces(text);
  GXS_strip_delimiters(quote);
  GXS_strip_delimiters(quoted);
  EXPECT_EQ(Text(blanks), u"");
  EXPECT_EQ(Text(text), u"ab");
  EXPECT_EQ(Text(quote), u"");
  EXPECT_EQ(Text(quoted), u"a b");
}

TEST(Names, OnlyWholeItemsLeaveAList) {
  struct Case {
    const WChar *list, *item, *rest;
  };
  for (const Case& c : {Case{u"AB1;AB", u"AB", u"AB1"}, Case{u"AB;CD;AB", u"AB", u"CD;AB"},
                        Case{u"AB;", u"X", u"AB"}, Case{u"AB", u"AB", u""}}) {
    Text list = c.list;
    GXS_wstr_remove_list_item(list.data(), c.item);
    EXPECT_EQ(Text(list.c_str()), c.rest);
  }
}

TEST(Names, IdentifiersHaveTheirForms) {
  EXPECT_TRUE(GXS_is_uuid_string(u"{01234567-89ab-CDEF-0123-456789abcdef}"));
  EXPECT_FALSE(GXS_is_uuid_string(u"{01234567-89ab-CDEF-0123-456789abcdeg}"));
  EXPECT_FALSE(GXS_is_uuid_string(u"01234567-89ab-CDEF-0123-456789abcdef"));
  EXPECT_EQ(GXS_name_check("abcdefgh_12-34", 0), 0);
  EXPECT_EQ(GXS_name_check("abcdefgh_12-345", 0), -1);
  EXPECT_EQ(GXS_name_check("gr\xc3\xbc\x66", 1), 0);
  EXPECT_EQ(GXS_name_check("gr\xc3\xbc\x66", 0), -1);
}

GX_COORDREF* with_units(double units) {
  GX_COORDREF* coordref = nullptr;
  TqCoordRefCreate(&coordref);
  TqCoordRefSetXY(coordref, 0, 0, units);
  return coordref;
}

TEST(SpatialIndex, GridLevelsGrowByThree) {
  GX_COORDREF* coordref = with_units(1000);
  EXPECT_EQ(GXS_verify_grid_sizes(coordref, 10, 20, 0), GXE_INVALID_GRID_SIZE);
  EXPECT_EQ(GXS_verify_grid_sizes(coordref, 10, 30, 0), GXE_SUCCESS);
  EXPECT_EQ(GXS_verify_grid_sizes(coordref, 10, 0, 40), GXE_INVALID_GRID_SIZE);
  EXPECT_EQ(GXS_verify_grid_sizes(coordref, 0.1, 0, 0), GXE_INVALID_GRID_SIZE);
  EXPECT_EQ(GXS_verify_grid_sizes(coordref, 2147483.648, 0, 0), GXE_SUCCESS);
  EXPECT_EQ(GXS_verify_grid_sizes_nbits(coordref, 2147483.648, 0, 0, 32), GXE_INVALID_GRID_SIZE);
  EXPECT_EQ(GXS_verify_spatial_index_parameters(0, 0, 1, 0, coordref), GXE_INVALID_INDEX_PARAMETER);
  EXPECT_EQ(GXS_verify_spatial_index_parameters(-3, 0, 0, 0, coordref), GXE_INVALID_INDEX_TYPE);
  EXPECT_EQ(GXS_verify_spatial_index_parameters(1, 256, 0, 0, nullptr), GXE_SUCCESS);
  TqCoordRefFree(coordref);
}

TEST(SpatialIndex, TheArrayNamesTypeAndParameters) {
  struct Case {
    double array[3];
    int32_t status, type;
    double parameters[3];
  };
  for (const Case& c :
       {Case{{-4, 8, 16}, 0, -4, {8, 16, 0}}, Case{{0.5, 0, 0}, 0, 1, {0.5, 0, 0}},
        Case{{-7, 1, 1}, 0, -7, {0, 0, 0}}, Case{{-5, 0, 0}, GXE_INVALID_INDEX_TYPE, -5, {}},
        Case{{-1e30, 0, 0}, GXE_INVALID_INDEX_TYPE, -5, {}}}) {
    int32_t type = 99;
    double p[3];
    EXPECT_EQ(GXS_spatial_index_array_to_params(c.array[0], c.array[1], c.array[2], &type, &p[0],
                                                &p[1], &p[2]),
              c.status);
    EXPECT_EQ(type, c.type);
    EXPECT_TRUE(std::equal(p, p + 3, c.parameters));
  }
  double g[3];
  EXPECT_EQ(GXS_spatial_index_params_to_array(-7, 0, 0, 0, &g[0], &g[1], &g[2]),
            GXE_INVALID_INDEX_TYPE);
}

TEST(SpatialIndex, CellsDivideTheExtent) {
  GX_LAYERINFO layer{};
  layer.envelope = {0, 0, 1000, 500};
  layer.coordref = with_units(1000);
  ASSERT_EQ(GXS_layerinfo_calculate_grid_sizes(&layer, 256, 4), GXE_SUCCESS);
  EXPECT_EQ(layer.grid_sizes[0], 250);
  ASSERT_EQ(GXS_layerinfo_calculate_grid_sizes(&layer, 300000, 4), GXE_SUCCESS);
  EXPECT_EQ(layer.grid_sizes[0], 1);
  TqCoordRefFree(layer.coordref);
}

TEST(SpatialIndex, DefaultsSuitTheCoordinateSystem) {
  GX_COORDREF* c = with_units(1);
  ASSERT_EQ(GXS_coordref_get_default_offsets_units(25832, 0x10080, c), GXE_SUCCESS);
  EXPECT_NEAR(c->xyunits, 10000, 1e-6);
  EXPECT_EQ(c->xy_cluster_tol, 0.001);
  EXPECT_NEAR(c->zunits, 10000, 0.001);
  ASSERT_EQ(GXS_coordref_get_default_offsets_units(4326, 0, c), GXE_SUCCESS);
  EXPECT_NEAR(c->falsex, -400, 1e-9);
  EXPECT_NEAR(c->xyunits, 1e9, 1);
  EXPECT_NEAR(c->xy_cluster_tol, 8.983e-9, 1e-11);
  EXPECT_EQ(GXS_coordref_get_default_offsets_units(-1, 0, c), GXE_INVALID_COORDSYS_ID);
  TqCoordRefFree(c);
}

TEST(Verify, ASelectedColumnMayBeAnExpression) {
  WChar plain[] = u"name", call[] = u"UPPER(a_very_long_column_name_indeed)",
        alias[] = u"a_column_name_of_more_than_thirty AS n",
        longer[] = u"a_column_name_of_more_than_thirty";
  GX_QUERYINFO query{};
  for (const auto& [column, status] : {std::pair{plain, GXE_SUCCESS},
                                       {call, GXE_SUCCESS},
                                       {alias, GXE_SUCCESS},
                                       {longer, GXE_IRREGULAR_NAME}}) {
    WChar* columns[] = {column};
    query.columns = columns;
    query.num_columns = 1;
    EXPECT_EQ(GXS_queryinfo_verify_column_names(&query, 30), status);
  }
  EXPECT_EQ(GXS_queryinfo_verify_column_names(&query, 129), GXE_INVALID_PARAMETER);
}

TEST(Verify, ColumnDefinitionsNeedANameASizeAndAType) {
  GX_COLUMN_DEF column{};
  EXPECT_EQ(GXS_verify_column_def(1, &column), GXE_INVALID_COLUMN_DEFINITION);
  column.column_name[0] = u'a';
  column.kob_type = GX_RASTER_TYPE;
  EXPECT_EQ(GXS_verify_column_def(1, &column), GXE_INVALID_COLUMN_TYPE);
  column.kob_type = GX_DATE_TYPE;
  column.size = GX_SIZE_TIME_ONLY;
  EXPECT_EQ(GXS_verify_column_def(1, &column), GXE_SUCCESS);
  column.size = -3;
  EXPECT_EQ(GXS_verify_column_def(1, &column), GXE_INVALID_COLUMN_DEFINITION);
}

}  // namespace
