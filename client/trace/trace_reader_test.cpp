#include "client/trace/trace_reader.h"

#include <gtest/gtest.h>

#include "base/system/text.h"
#include "client/trace/traced.h"
#include "kob/trace.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::view;
using kob::test::ScopedVariable;
using kob::test::TempFolder;

uint32_t count_calls(const std::string& path) {
  uint32_t count = 99;
  EXPECT_EQ(GXS_tracefile_read(path.c_str(), nullptr, &count), GXE_SUCCESS);
  return count;
}

TEST(TraceReader, TellsCallsTimesAndRemarks) {
  const TempFolder folder;
  const std::string path = folder.write("trace",
                                        "~~remark: phase two\n"
                                        "\n~~Function: GX_one\n"
                                        "\n~~Time in Sec:1700000000.250\n"
                                        "\n[1:2.3]\nInput Value: LONG x 1\n"
                                        "\n~~Time in Sec:1700000001.750\n"
                                        "\n~~Function: \n\n"
                                        "\n~~Function: GX_two\n"
                                        "~~Time in Sec:9\n"  // the line that is not looked at
                                        "~~REMARK: later\n~~Function: GX_hidden\n"
                                        "Return: 0\n"
                                        "\n~~Function: GX_unfinished\n");
  EXPECT_EQ(count_calls(path), 2u);
  GXS_TRACEFILE_FUNCTION functions[2];
  GXS_TRACEFILE_LIST list{functions, 2}, *place = &list;
  uint32_t count = 0;
  ASSERT_EQ(GXS_tracefile_read(path.c_str(), &place, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(view(functions[0].name), u"GX_one");
  EXPECT_EQ(view(functions[0].remark), u"phase");
  EXPECT_EQ(functions[0].elapsed, 1.5f);
  EXPECT_TRUE(view(functions[0].start).ends_with(u".250"));
  EXPECT_TRUE(view(functions[0].end).ends_with(u".750"));
  EXPECT_EQ(view(functions[1].name), u"GX_two");
  EXPECT_EQ(view(functions[1].remark), u"later");
  EXPECT_EQ(view(functions[1].start), u"");
  EXPECT_EQ(functions[1].elapsed, 0);

  list.num_functions = 1;
  ASSERT_EQ(GXS_tracefile_read(path.c_str(), &place, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 1u);
}

TEST(TraceReader, ReadsWhatTheTraceWrites) {
  const TempFolder folder;
  const ScopedVariable plain("KOBLOG_FILEFMT", nullptr);
  ASSERT_EQ(GX_trace_on(folder.path().c_str(), nullptr), 0);
  for (int i = 0; i < 3; ++i) TRACED_AS("GX_call", 0);
  GX_trace_off();
  EXPECT_EQ(count_calls(folder.file("gx_trace.001")), 3u);
}

TEST(TraceReader, RefusesWhatItCannotOpen) {
  uint32_t count = 9;
  EXPECT_EQ(GXS_tracefile_read("", nullptr, &count), GXE_INVALID_PARAMETER);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(GXS_tracefile_read("/nowhere/at/all", nullptr, &count), GXE_FILE_IO);
}

}  // namespace
