/*
 * Tests the C functions that fill the parameter records of an analysis, a field calculation and a
 * spatial join. A record is created, gets good and bad values through its setters, and is freed at
 * the end; the checks look at the status and, in places, at the field left behind. The setters of
 * a test work on one record, so a later step may rest on what an earlier one stored.
 */
#include "kob/analysis_info.h"

#include <gtest/gtest.h>

#include "base/system/text.h"

namespace kob {
namespace {

TEST(AnalysisInfo, ChecksWhatItIsGiven) {
  GX_DBANALYSISINFO* info = nullptr;
  ASSERT_EQ(GX_dbanalysisinfo_create(&info), GXE_SUCCESS);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_table_name(info, u"city"), GXE_SUCCESS);
  // 128 characters pass and 129 don't; five blanks count as no name, just like the empty text.
  const struct {
    Text name;
    int32_t status;
  } names[] = {{Text(128, u'x'), GXE_SUCCESS},
               {Text(129, u'x'), GXE_INVALID_PARAMETER},
               {Text(5, u' '), GXE_INVALID_PARAMETER},
               {u"", GXE_INVALID_PARAMETER}};
  for (const auto& [name, status] : names)
    EXPECT_EQ(GX_dbanalysisinfo_set_src_column_name(info, name.c_str()), status);
  const WChar* columns[] = {u"id", u"name"};
  EXPECT_EQ(GX_dbanalysisinfo_set_column_list(info, 2, columns), GXE_SUCCESS);
  EXPECT_EQ(Text(info->column_list[1]), u"name");
  // One empty name spoils the whole list: the call is refused and the two columns set before are
  // gone too, so the count is back at 0.
  columns[1] = u"";
  EXPECT_EQ(GX_dbanalysisinfo_set_column_list(info, 2, columns), GXE_INVALID_PARAMETER);
  EXPECT_EQ(info->num_columns, 0);
  // An empty clause is kept here as a text, whereas the calculation below turns it into null.
  EXPECT_EQ(GX_dbanalysisinfo_set_src_where_clause(info, u""), GXE_SUCCESS);
  EXPECT_NE(info->src_where, nullptr);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation(info, 2), GXE_UNSUPPORTED);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation(info, 8), GXE_SUCCESS);
  EXPECT_EQ(GX_dbanalysisinfo_set_tgt_spatial_operation(info, 9, 0), GXE_UNSUPPORTED);
  GX_dbanalysisinfo_free(info);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_where_clause(nullptr, u""), GXE_BAD_DBANALYSISINFO);
}

TEST(AnalysisInfo, CalculationsAndJoinsDropEmptyClauses) {
  GX_DBCALCULATEFIELDINFO* calculation = nullptr;
  ASSERT_EQ(GX_dbcalculatefieldinfo_create(&calculation), GXE_SUCCESS);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_column_name(calculation, Text(549, u'x').c_str()), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_column_name(calculation, Text(550, u'x').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_where_clause(calculation, u"id > 1"), GXE_SUCCESS);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_where_clause(calculation, u""), GXE_SUCCESS);
  EXPECT_EQ(calculation->tgt_where, nullptr);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_logfile(calculation, u"log"), GXE_SUCCESS);
  // A refused log file also drops the one that was set before.
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_logfile(calculation, Text(420, u'x').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(calculation->logfile, nullptr);
  GX_dbcalculatefieldinfo_free(calculation);

  GX_DBSPATIALJOININFO* join = nullptr;
  ASSERT_EQ(GX_dbspatialjoininfo_create(&join), GXE_SUCCESS);
  GX_STAT_DESC sums[2] = {}, *columns = sums;
  // A count of 0 is refused even with a good pointer.
  EXPECT_EQ(GX_dbspatialjoininfo_set_aggregated_join_cols(join, 0, &columns),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_dbspatialjoininfo_set_aggregated_join_cols(join, 2, &columns), GXE_SUCCESS);
  EXPECT_EQ(GX_dbspatialjoininfo_set_spatial_join_type(join, 1), GXE_UNSUPPORTED);
  GX_dbspatialjoininfo_free(join);
}

}  // namespace
}  // namespace kob
