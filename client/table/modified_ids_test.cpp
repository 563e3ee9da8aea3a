#include <gtest/gtest.h>

#include <cmath>

#include "base/protocol/column_record.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "base/protocol/row_block.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/state_record.h"
#include "base/system/dbms.h"
#include "kob/registration.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(ModifiedIds, NeedAMomentThatTheBranchHas) {
  GX_BRANCHINFO branch{};
  memcpy(branch.tag, "BrA", 4);
  branch.ancestor_moment = 45000;
  ScriptedConnection connection({
      expects(Command::BranchGetById, 3),
      sends(0, by([&](CHANLSYS* c) { return CH_write_branch(c, &branch); })),
      expects(Command::BranchGetById, 4),
      sends(GXE_BRANCH_NOT_FOUND),
  });
  put(connection.state().release.desc, u"SQLite");
  uint32_t* ids = nullptr;
  int32_t count = 7;
  const auto ask = [&](int32_t branch_id, double moment) {
    return GX_registration_get_modified_ids(connection.handle(), branch_id, moment, &ids, &count);
  };
  EXPECT_EQ(ask(0, -1), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(ask(0, NAN), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(ask(3, 44999), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(ask(4, 0), GXE_BRANCH_NOT_FOUND);
  EXPECT_EQ(count, 0);
}

// Three rows in one block, of a database that counts in doubles.
int32_t send_ids(CHANLSYS* channel) {
  GX_COLUMN_DEF column{};
  column.kob_type = GX_FLOAT64_TYPE;
  uint16_t indicator = GX_VALUE_PRESENT;
  double id = 0;
  void* values[] = {&id};
  GX_STREAM_ROW row{};
  row.num_columns = 1;
  row.columns = &column;
  row.indicators = &indicator;
  row.values = values;
  SB_BUFFER* block = nullptr;
  int32_t status = SB_init(SB_SEND, 1000, 1000, 10, SB_NATIVE, channel, &block);
  for (id = 11; id < 14 && !status; ++id) status = SB_put_row(&row, 0, block, 0);
  SB_set_last_buffer(block);
  if (!status) status = SB_send_buffer(channel, block);
  SB_free(block);
  return status;
}

TEST(ModifiedIds, AreAskedForOfTheEnginesTable) {
  GX_COLUMN_DEF column{};
  put(column.column_name, u"registration_id");
  column.kob_type = GX_FLOAT64_TYPE;
  GX_QUERYINFO query{};
  int32_t branch = -1;
  double moment = 0;
  const auto read_values = by([&](CHANLSYS* c) {
    GX_STREAM_ROW row{};
    row.num_parameters = query.num_markers;
    row.parameter_descs = query.markers;
    int32_t status = GXS_allocate_parameter_pointers(&row);
    if (!status) status = GXS_read_parameter_data(c, &row);
    if (!status && row.num_parameters == 2) {
      branch = *static_cast<int32_t*>(row.parameters[0].value);
      moment = *static_cast<double*>(row.parameters[1].value);
    }
    GXS_free_parameter_pointers(&row);
    return status;
  });
  ScriptedConnection connection({
      expects(Command::CreateStream),
      sends(7, 1000, 1000, 10, 0),
      expects(Command::QueryWithInfo, 7,
              by([&](CHANLSYS* c) { return CH_read_query_info(c, &query); })),
      sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 1, &column); })),
      expects(Command::ExecuteSpatialQuery, 7, read_values),
      sends(0),
      expects(Command::NextBuffer, 7),
      sends(by(send_ids)),
      expects(Command::CloseStream, 7, 1),
      sends(0),
  });
  Connection& state = connection.state();
  put(state.release.desc, u"Oracle");
  state.dbms_id = kOracle;
  state.facts.administrator = u"BOSS";
  state.column_names = {128, 128};
  state.naming_rules = {true, 0x37, u'.', u'.', u'.', false};
  uint32_t* ids = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_registration_get_modified_ids(connection.handle(), 0, 45000.5, &ids, &count), 0);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(ids[2], 13u);
  GX_registration_free_ids(count, ids);
  EXPECT_EQ(view(query.construct->tables[0]), u"BOSS.branch_tables_modified");
  EXPECT_EQ(view(query.construct->where), u"branch_id = ? AND edit_moment > ?");
  EXPECT_EQ(view(query.prefixclause), u"DISTINCT");
  EXPECT_EQ(branch, 0);
  EXPECT_EQ(moment, 45000.5);
  release(query);
}

}  // namespace
}  // namespace kob
