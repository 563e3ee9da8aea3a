/*
 * Calls the public functions for spatial types on scripted connections, whose steps stand for the
 * server's side of the talk and are used up in order. The text in release.desc selects the DBMS,
 * so one connection can play several in turn. Where a test has no step for a call, it also shows
 * that the answer comes from the client's own tables or checks. Outputs often start at 9 or 99 to
 * show whether a call has written them.
 */
#include <gmock/gmock.h>

#include <array>

#include "kob/query.h"
#include "kob/spatial_type.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

using testing::ElementsAre;

// Uses the narrow function, which goes through the wide one, so both are tested. The strings are
// copied before the list is freed.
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
  // Major version 9 is below 10, so the call succeeds with an empty list; the second answer, 15,
  // yields both types.
  EXPECT_TRUE(types_of(connection.handle()).empty());
  EXPECT_THAT(types_of(connection.handle()), ElementsAre("GEOMETRY", "GEOGRAPHY"));
  // No step is scripted for Snowflake, whose types come from the table and in its order.
  put(connection.state().release.desc, u"Snowflake");
  EXPECT_THAT(types_of(connection.handle()), ElementsAre("GEOGRAPHY", "GEOMETRY"));

  // A connection that is lost is no database without types.
  put(connection.state().release.desc, u"Oracle");
  int32_t count = 0;
  WChar** list = nullptr;
  // The script has no answer to Oracle's first question. The error has to come through instead of
  // an empty list with success.
  EXPECT_EQ(GX_connection_get_spatial_typesW(connection.handle(), &count, &list), GXE_NETWORK_IO);
  connection.server.finish();
}

TEST(SpatialTypes, HaveANumberAndAName) {
  struct Case {
    const WChar* dbms;
    const char* name;
    int32_t status, id;
  };
  // The script is empty: names are turned into numbers without asking the server.
  ScriptedConnection connection({});
  for (const Case& c : {Case{u"Redshift", "GEOMETRY", 0, 17}, Case{u"Redshift", "geometry", 0, 17},
                        Case{u"SAP HANA", "st_geometry", 0, 12},
                        Case{u"Oracle", "st_geometry", GXE_INVALID_PARAMETER, 0},
                        Case{u"SQLite", "geometryblob", 0, 11}}) {
    put(connection.state().release.desc, c.dbms);
    // Starts at 99, so the expected 0 for the refused name proves that it was reset.
    int32_t id = 99;
    EXPECT_EQ(GX_connection_get_spatial_type_id(connection.handle(), c.name, &id), c.status);
    EXPECT_EQ(id, c.id);
  }
  // 0 and 9 are in range but have no row. 14 has two rows and gets the name of the first.
  for (const auto& [id, expected] :
       {std::pair{0, "UNKNOWN"}, {9, "UNKNOWN"}, {12, "st_geometry"}, {14, "ST_Geometry"}}) {
    char* name = nullptr;
    ASSERT_EQ(GX_connection_get_spatial_type_name(nullptr, id, &name), GXE_SUCCESS);
    EXPECT_STREQ(name, expected);
    free(name);
  }
  char* none = nullptr;
  // 20 is one above the last type, so it is refused and not called "UNKNOWN".
  EXPECT_EQ(GX_connection_get_spatial_type_name(nullptr, 20, &none), GXE_INVALID_PARAMETER);
}

TEST(SpatialTypes, HoldHeightsFromSomeVersionOn) {
  const struct {
    int32_t type;
    const WChar* version;
    std::array<int32_t, 3> expected;
  } cases[] = {
      {12, u"1.00.097.00.1434", {0, 0, 0}},
      {12, u"1.00.122", {1, 1, 1}},
      {12, u"2.00.1", {1, 1, 1}},
      {10, u"14.10.02", {0, 0, 0}},
      {10, u"15.00", {0, 1, 0}},
      {15, u"", {1, 1, 1}},
      {17, u"", {0, 0, 0}},
      {99, u"", {0, 0, 0}},
  };
  for (const auto& c : cases) {
    // An empty version marks the cases that must be settled without asking for it, so they get no
    // steps.
    const bool is_asked = *c.version;
    ScriptedConnection connection(
        {is_asked ? expects(Command::GetDbmsVersion) : ScriptedPeer::Steps(),
         is_asked ? sends(c.version) : ScriptedPeer::Steps()});
    std::array<int32_t, 3> can{9, 9, 9};
    EXPECT_EQ(GX_connection_get_spatial_type_ZM_support(connection.handle(), c.type, &can[0],
                                                        &can[1], &can[2]),
              GXE_SUCCESS);
    // The difference is computed before the output operator applies, so a failure prints the index
    // of its case.
    EXPECT_EQ(can, c.expected) << &c - cases;
  }
}

TEST(SpatialTypes, ServersTellWhatTheyCanDoWithThem) {
  // In the second request 3 directly follows 7: no keyword is sent for a type other than 0. The
  // calls below that are refused by the client have no steps here.
  ScriptedConnection connection(
      {expects(Command::InstanceWkt2Support, 0, u"roads", 3), sends(0, int16_t{1}, 4095),
       expects(Command::InstanceWkt2Support, 7, 3), sends(GXE_DBMS_UNSUPPORTED),
       expects(Command::GetSpatialFunction, 1, 7, 2), sends(0, u"ST_Buffer"),
       expects(Command::IsSpatialOperationAllowed, u"gis.t", u"shape", 8), sends(0, int16_t{-1})});
  GX_CONNECTION* handle = connection.handle();
  int32_t answer = 9, longest = 9;
  const auto ask = [&](int32_t type, const WChar* keyword) {
    return GX_connection_get_wkt2_support(handle, type, keyword, 3, &answer, &longest);
  };
  // One character above the limit of 32.
  EXPECT_EQ(ask(0, Text(33, u'k').c_str()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask(0, nullptr), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask(0, u"roads"), GXE_SUCCESS);
  EXPECT_EQ(answer, 1);
  EXPECT_EQ(longest, 4095);
  EXPECT_EQ(ask(7, nullptr), GXE_DBMS_UNSUPPORTED);
  // Room for 128 characters and the terminator.
  WChar sql[129];
  EXPECT_EQ(GX_connection_get_spatial_function(handle, 1, 7, 2, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_connection_get_spatial_function(handle, 1, 7, 2, sql), GXE_SUCCESS);
  EXPECT_EQ(view(sql), u"ST_Buffer");
  // The column name is measured against these limits, so they are set before the first call that
  // passes one.
  connection.state().column_names = {128, 128};
  const auto is_allowed = [&](int32_t operation) {
    return GX_connection_is_spatial_operation_allowed(handle, u"gis.t", u"shape", operation,
                                                      &answer);
  };
  // Refused before the request; otherwise it would meet the step that expects operation 8.
  EXPECT_EQ(is_allowed(9), GXE_UNSUPPORTED);
  EXPECT_EQ(is_allowed(8), GXE_SUCCESS);
  EXPECT_EQ(answer, -1);
}

}  // namespace
}  // namespace kob
