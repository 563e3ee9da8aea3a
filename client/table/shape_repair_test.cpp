// How repaired shapes go back into tables of other databases.
#include <gtest/gtest.h>

#include "base/protocol/column_record.h"
#include "base/system/connect_string.h"
#include "client/table/shape_check.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"
#include "tests/support/test_shape.h"

namespace kob {
namespace {

// The talk between client and server for one UPDATE: prepare, execute, perhaps a question for the
// error, and close. The arguments prepared and executed are the statuses that the server answers
// with. A nonzero prepared ends the steps at that answer.
ScriptedPeer::Steps updates(const Text& sql, int32_t prepared, int32_t executed) {
  ScriptedPeer::Steps steps =
      expects(Command::PrepareSql, kScriptedStream, sql.c_str(), int16_t{0});
  const auto add = [&](const ScriptedPeer::Steps& more) {
    steps.insert(steps.end(), more.begin(), more.end());
  };
  if (prepared) {
    add(sends(prepared));
    return steps;
  }
  // An UPDATE returns no columns, so the answer to the prepare describes zero of them.
  add(sends(0, by([](CHANLSYS* c) { return CH_write_column_def(c, 0, nullptr); })));
  add(expects(Command::ExecuteSql, kScriptedStream));
  add(sends(executed));
  // store_by_text asks for the extended error while its stream is still open, so this comes before
  // the close.
  if (executed) {
    add(expects(Command::GetstreamError, kScriptedStream));
    add(sends(0));  // it has nothing more to say
  }
  add(expects(Command::CloseStream, kScriptedStream, 1));
  add(sends(0));
  return steps;
}

// Holds a summary that the tests fill by add, as a check would have left it, and that TearDown
// frees with its infos.
class ShapeRepair : public ::testing::Test {
 protected:
  void TearDown() override { GX_shapecheckrepairsummary_free(summary_); }
  void SetUp() override {
    ASSERT_EQ(GX_shapecheckrepairsummary_create(&summary_), GXE_SUCCESS);
    summary_->rowsfetched = kMost;
    summary_->infos = static_cast<GX_SHAPECHECKREPAIRINFO**>(calloc(kMost, sizeof(void*)));
  }
  void add(int64_t id, const WChar* text) {
    // A reference to the slot itself, so the create below writes straight into the array. There
    // are only kMost slots, and no test may add more.
    GX_SHAPECHECKREPAIRINFO*& info = summary_->infos[summary_->num_infos++];
    ASSERT_EQ(GX_shapecheckrepairinfo_create(&info), GXE_SUCCESS);
    info->row_id = id;
    free(info->text_id);
    // One unit more than the text, which calloc leaves zero; the copy below writes no closing
    // zero.
    info->text_id = static_cast<WChar*>(calloc(view(text).size() + 1, sizeof(WChar)));
    view(text).copy(info->text_id, view(text).size());
    // With nochange set store_repaired would pass over this info.
    info->nochange = 0;
    const testing::Coordref r = testing::coordref(1e6);
    GX_shape_free(info->repairshape);
    ASSERT_EQ(GX_shape_create(r.get(), &info->repairshape), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_duplicate(testing::shape("POINT (1 2)", r.get()).get(), info->repairshape),
              GXE_SUCCESS);
  }
  static constexpr int kMost = 5;
  GX_SHAPESCHECKREPAIRSUMMARY* summary_ = nullptr;
  GX_ERROR error_{};
};

// The two failures have different codes, so the first can be told from the last: the call returns
// that of row -3, while row 0 keeps its own. Row 7 has to be stored in spite of both.
TEST_F(ShapeRepair, GoesThroughAllRowsAndTellsTheFirstFailure) {
  const Text begin =
      u"UPDATE dbo.towns SET shape = geometry::STGeomFromText('POINT (1 2)', 4326) "
      u"WHERE id = ";
  ScriptedConnection connection({
      makes_stream(),
      updates(begin + u"-3", 0, GXE_NO_ROWS_UPDATED),
      updates(begin + u"0", 0, GXE_DBMS_ERROR),
      updates(begin + u"7", 0, 0),
  });
  for (const int64_t id : {-3, 0, 7}) add(id, u"");
  // Here 2 is the spatial type for geometry of SQL Server, and 4326 is the SRID that shows up in
  // the expected SQL.
  CheckedTable table{connection.handle(),
                     kSqlServer,
                     u"dbo.towns",
                     u"shape",
                     u"id",
                     u"dbo.towns",
                     u"shape",
                     u"id",
                     2,
                     GX_INT64_TYPE,
                     4326,
                     0};
  EXPECT_EQ(store_repaired(table, summary_, &error_), GXE_NO_ROWS_UPDATED);
  EXPECT_EQ(summary_->infos[1]->repairresult, GXE_DBMS_ERROR);
  EXPECT_EQ(summary_->infos[2]->repairresult, GXE_SUCCESS);
}

// Each quote within the id must be doubled, so x' OR 'a'='a arrives as one literal and can't widen
// the WHERE. The row_id of -9999 must not show up, since this table has text ids.
TEST_F(ShapeRepair, KeysThatAreTextsStayTexts) {
  ScriptedConnection connection({
      makes_stream(),
      updates(u"UPDATE t SET s = SDO_GEOMETRY('POINT (1 2)', 8307) WHERE k = 'x'' OR ''a''=''a'", 0,
              0),
  });
  add(-9999, u"x' OR 'a'='a");
  CheckedTable table{connection.handle(), kOracle, u"t", u"s", u"k", u"t", u"s", u"k", 4,
                     GX_STRING_TYPE,      8307,    0};
  EXPECT_EQ(store_repaired(table, summary_, &error_), GXE_SUCCESS);
  // An unknown type fails before a stream is made, so the script needs no steps for this second
  // call. The info is tried again because the first call left its repairresult at zero.
  table.spatial_type = 0;
  EXPECT_EQ(store_repaired(table, summary_, &error_), GXE_INVALID_GEOMETRY_TYPE);
}

}  // namespace
}  // namespace kob
