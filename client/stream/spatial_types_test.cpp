#include <gmock/gmock.h>

#include "kob/query.h"
#include "kob/spatial_type.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

using testing::ElementsAre;

std::vector<std::string> types_of(GX_CONNECTION* handle) {
  char** list = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_connection_get_spatial_types(handle, &count, &list), GXE_SUCCESS);
  const std::vector<std::string> types(list, list + count);
  GX_free_string_array(count, list);
  return types;
}

TEST(SpatialTypes, AreThoseThatTheDatabaseTellsOf) {
  ScriptedConnection connection(
      {makes_stream(),
       answers(u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ProductVersion'))", {{u"9.0.5"}}),
       answers(u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ProductVersion'))", {{u"15.0.2"}})});
  put(connection.state().release.desc, u"SQL Server");
  EXPECT_TRUE(types_of(connection.handle()).empty());
  EXPECT_THAT(types_of(connection.handle()), ElementsAre("GEOMETRY", "GEOGRAPHY"));
  put(connection.state().release.desc, u"Snowflake");
  EXPECT_THAT(types_of(connection.handle()), ElementsAre("GEOGRAPHY", "GEOMETRY"));

  // A connection that is lost is no database without types.
  put(connection.state().release.desc, u"Oracle");
  int32_t count = 0;
  WChar** list = nullptr;
  EXPECT_EQ(GX_connection_get_spatial_typesW(connection.handle(), &count, &list), GXE_NETWORK_IO);
  connection.server.finish();
}

TEST(SpatialTypes, HaveANumberAndAName) {
  struct Case {
    const WChar* dbms;
    const char* name;
    int32_t status, id;
  };
  ScriptedConnection connection({});
  for (const Case& c : {Case{u"Redshift", "GEOMETRY", 0, 17}, Case{u"Redshift", "geometry", 0, 17},
                        Case{u"SAP HANA", "st_geometry", 0, 12},
                        Case{u"Oracle", "st_geometry", GXE_INVALID_PARAMETER, 0},
                        Case{u"SQLite", "geometryblob", 0, 11}}) {
    put(connection.state().release.desc, c.dbms);
    int32_t id = 99;
    EXPECT_EQ(GX_connection_get_spatial_type_id(connection.handle(), c.name, &id), c.status);
    EXPECT_EQ(id, c.id);
  }
  for (const auto& [id, expected] :
       {std::pair{0, "UNKNOWN"}, {9, "UNKNOWN"}, {12, "st_geometry"}, {14, "ST_Geometry"}}) {
    char* name = nullptr;
    ASSERT_EQ(GX_connection_get_spatial_type_name(nullptr, id, &name), GXE_SUCCESS);
    EXPECT_STREQ(name, expected);
    free(name);
  }
  char* none = nullptr;
  EXPECT_EQ(GX_connection_get_spatial_type_name(nullptr, 20, &none), GXE_INVALID_PARAMETER);
}

}  // namespace
}  // namespace kob
