// What SQLite can't do is refused, or has nothing to tell, and an open transaction goes on.
#include <gtest/gtest.h>

#include "kob.h"
#include "kob/grantees.h"
#include "kob/spatial_type.h"
#include "kob/stream_shapes.h"
#include "kob/table_constraint.h"
#include "tests/support/places.h"

namespace {

using Refusals = kob::test::Places;

// Calls are made inside one transaction, some refused and some answered with success, and the
// commit at the end of the list must still work. The row inserted at the start is the one that the
// stream fetches near the end, so the refusals in between have cost neither the row nor the
// stream.
TEST_F(Refusals, LeaveTheTransactionOpen) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  insert(1, "POINT (1 1)");
  const WChar* columns[] = {u"name"};
  const WChar* names[] = {u"anna"};
  int32_t count = 9, other = 9, another = 9, *masks = nullptr;
  int16_t* kinds = nullptr;
  WChar **texts = nullptr, sql[129] = u"";
  const int32_t number = 5;
  const GX_INPUT_DESC inputs[] = {
      {GX_INT32_TYPE, 4, 0}, {GX_SHAPE_TYPE, 0, 0}, {GX_INT32_TYPE, 4, 0}};
  const void* data[] = {&number, shape_, &number};
  // Sends none, one or three of the same inputs, so the refusal is seen not to depend on how many
  // there are.
  const auto invoke = [&](int16_t inputs_sent) {
    return GX_stream_invoke_ssaW(stream_, 1, inputs_sent, inputs, data, u"buffer");
  };
  // The calls run while the array is being filled. A braced list is evaluated from left to right,
  // so preparing, executing, fetching and closing happen in the order written, and the checks come
  // after the commit. Moving an entry changes what the later ones meet.
  const struct {
    int32_t status, expected;
  } cases[] = {
      {GX_table_create_check_constraintW(handle_, u"places", u"c", u"id > 0"),
       GXE_DBMS_UNSUPPORTED},
      {GX_table_create_primarykey_constraintW(handle_, u"places", 1, columns, u"p", u""),
       GXE_DBMS_UNSUPPORTED},
      {GX_table_create_unique_constraintW(handle_, u"places", 1, columns, u"u", u""),
       GXE_DBMS_UNSUPPORTED},
      {GX_table_delete_constraintW(handle_, u"places", u"c"), GXE_DBMS_UNSUPPORTED},
      {GX_table_get_grantee_privilege_listW(handle_, u"places", &count, &masks, &texts), 0},
      {GX_table_get_grantee_typesW(handle_, 1, names, &kinds), 0},
      {GX_connection_get_grantee_targetsW(handle_, &texts, &masks, &count), GXE_DBMS_UNSUPPORTED},
      {GX_connection_get_spatial_function(handle_, 1, 11, 0, sql), GXE_DBMS_UNSUPPORTED},
      {GX_connection_get_wkt2_support(handle_, 0, u"DEFAULTS", 0, &count, &other), 0},
      {GX_connection_is_spatial_operation_allowed(handle_, u"places", u"shape", 1, &another), 0},
      {invoke(0), GXE_DBMS_UNSUPPORTED},
      {invoke(1), GXE_DBMS_UNSUPPORTED},
      {invoke(3), GXE_DBMS_UNSUPPORTED},
      {GX_stream_set_invalidshape_mode(stream_, 1), 0},
      {GX_stream_prepare_sql(stream_, "SELECT id, shape FROM places"), 0},
      {GX_stream_set_spatial_filter_shape(stream_, 12, 1, 0, 0, 2, 2, nullptr, nullptr, shape_),
       GXE_DBMS_UNSUPPORTED},
      {GX_stream_set_ssa_filterW(stream_, u"buffer", nullptr), GXE_DBMS_UNSUPPORTED},
      {GX_stream_execute(stream_), 0},
      {GX_stream_fetch(stream_), 0},
      {GX_stream_get_shape(stream_, 2, shape_), 0},
      {GX_stream_close(stream_, 1), 0},
      {GX_connection_commit_transaction(handle_), 0},
  };
  // The difference of the addresses is the index of the entry, which tells which call failed.
  for (const auto& c : cases) EXPECT_EQ(c.status, c.expected) << &c - cases;
  // These started as null, so a call with nothing to tell leaves the caller nothing to free.
  EXPECT_EQ(masks, nullptr);
  EXPECT_EQ(kinds, nullptr);
}

}  // namespace
