#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "client/trace/log_name.h"
#include "client/trace/record_lines.h"
#include "tests/support/temp_folder.h"

// The connection's formatter lives with the connection.
void GXS_apitrace_connection(const char* name, const GX_CONNECTION* value, uint32_t direction) {
  kob::trace::begin_record("GX_CONNECTION", name, value, direction);
}

namespace {

using kob::test::ScopedVariable;
using kob::test::TempFolder;

int32_t divide(int32_t a, int32_t b, int32_t* result) {
  return TRACED_AS("GX_divide", b ? (*result = a / b, 0) : throw 17, IN(a), IN(b), OUT(result));
}

int32_t greet(const WChar* name, GX_ENVELOPE* box) {
  return TRACED_AS("GX_greet", box ? (*box = {1, 2, 3, 4}, 0) : GXE_NULL_POINTER, IN(name),
                   ADR(box), OUT(box));
}

TEST(Trace, WritesCallsArgumentsAndResults) {
  const TempFolder folder;
  const ScopedVariable plain("KOBLOG_FILEFMT", nullptr);
  int32_t result = 0;
  GX_ENVELOPE box;
  EXPECT_EQ(divide(7, 2, &result), 0);  // not traced
  ASSERT_EQ(GX_trace_on(folder.path().c_str(), "v"), 0);
  EXPECT_EQ(GX_trace_on(folder.path().c_str(), "v"), GXE_TRACE_ALREADY_ON);
  EXPECT_EQ(divide(7, 2, &result), 0);
  EXPECT_EQ(result, 3);
  EXPECT_EQ(divide(7, 0, &result), GXE_FAILED);  // the exception became a status
  EXPECT_EQ(greet(u"Zoë", &box), 0);
  EXPECT_EQ(greet(nullptr, &box), 0);
  ASSERT_EQ(GX_trace_off(), 0);
  EXPECT_EQ(GX_trace_off(), GXE_TRACE_ALREADY_OFF);
  const std::string text = folder.read("gx_trace.001");
  EXPECT_EQ(std::filesystem::status(folder.file("gx_trace.001")).permissions(),
            std::filesystem::perms(0600));
  EXPECT_TRUE(
      text.starts_with("\n~~Function: GX_divide\n"
                       "Input Value:            LONG a 7\n"
                       "Input Value:            LONG b 2\n"
                       "Output Value:           LONG result 3\n"
                       "Return:                 0 \n"))
      << text;
  EXPECT_NE(text.find("Return:                 -1 \n"), text.npos);
  EXPECT_NE(text.find("STRING name 'Zoë'\nInput Address:          GX_ENVELOPE box 0x"), text.npos)
      << text;
  EXPECT_NE(text.find("Output Value:           GX_ENVELOPE box\n"
                      "                        minx:    1.00000\n"),
            text.npos)
      << text;
  EXPECT_NE(text.find("STRING name NULL\n"), text.npos);
}

TEST(Trace, LettersChooseTheMode) {
  const TempFolder folder;
  struct Case {
    const char* letters;
    uint32_t mode;
  };
  for (const Case& c : {Case{nullptr, 0x3a}, Case{"", 0x3a}, Case{"v", 0x22}, Case{"x", 0x20},
                        Case{"hm", 0x2c}, Case{"a", 0x60}}) {
    ASSERT_EQ(GX_trace_on(folder.path().c_str(), c.letters), 0);
    GXS_TRACEINFO info;
    EXPECT_EQ(GXS_traceinfo_get_trace_info(&info), 0);
    EXPECT_EQ(info.mode, c.mode);
    GX_trace_off();
    EXPECT_EQ(GXS_traceinfo_get_trace_info(&info), -1);
  }
  EXPECT_EQ(GX_trace_onW(u"x", u"0123456789"), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(GX_trace_on("/nowhere/at/all", nullptr), 0);  // the application goes on
  EXPECT_EQ(GX_trace_off(), GXE_TRACE_ALREADY_OFF);
}

TEST(LogNames, FollowTheirFormat) {
  const TempFolder folder;
  for (const char* name : {"base.001", "base.007", "base.abc", "base.005.old", "other.900"}) {
    folder.write(name, "");
  }
  struct Case {
    const char* format;
    uint32_t form;
    int32_t start;
    const char* name;
  };
  for (const Case& c :
       {Case{nullptr, 0, 0, "base"}, Case{"x", 1, 0, "base"}, Case{"12", 2, 12, "base.012"},
        Case{"p5", 2, 5, "base.008"}, Case{"s5", 1, 5, "base"}, Case{"5p", 4, 5, nullptr},
        Case{"pt", 5, 0, nullptr}, Case{"tp", 5, 0, nullptr}, Case{"t", 3, 0, nullptr}}) {
    const ScopedVariable variable("KOBLOG_FILEFMT", c.format);
    const kob::log_name::Format format = kob::log_name::from_environment();
    EXPECT_EQ(format.form, c.form);
    EXPECT_EQ(format.start, c.start);
    if (c.name) EXPECT_EQ(kob::log_name::next(format, folder.path(), "base"), folder.file(c.name));
  }
}

// Two processes that start at once must not write into one file, and nobody may lead a log astray.
TEST(LogNames, BelongToWhoMadeTheFile) {
  const TempFolder folder;
  using namespace kob::log_name;
  for (const Format& format : {Format{kNumbered, 5}, Format{kProcess, 0}, Format{kTime, 0}}) {
    std::set<std::string> paths;
    for (int i = 0; i < 3; ++i) {
      const NewFile made = create(format, folder.path(), "base", "w");
      ASSERT_NE(made.file, nullptr);
      fclose(made.file);
      paths.insert(made.path);
    }
    EXPECT_EQ(paths.size(), 3u);
  }
  // A link that leads out of the folder, under the name that comes next.
  const std::string victim = folder.file("victim");
  std::filesystem::create_symlink(victim, folder.file("base.008"));
  const NewFile made = create({kNumbered, 8}, folder.path(), "base", "w");
  EXPECT_EQ(made.path, folder.file("base.009"));
  fclose(made.file);
  EXPECT_FALSE(std::filesystem::exists(victim));
  EXPECT_EQ(create({kNumbered, INT32_MAX}, folder.path(), "last", "w").path,
            folder.file("last.2147483647"));
  EXPECT_EQ(create({kNumbered, 0}, folder.path(), "last", "w").path, "");
}

// What a thread leaves behind is written and closed.
TEST(Trace, EndsWithItsThread) {
  const TempFolder folder;
  const ScopedVariable plain("KOBLOG_FILEFMT", nullptr);
  const auto descriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  const auto before = descriptors();
  std::thread([&] {
    GX_trace_on(folder.path().c_str(), "c");
    greet(nullptr, nullptr);
  }).join();
  EXPECT_EQ(descriptors(), before);
  EXPECT_EQ(folder.read("gx_trace.001"), "\n~~Function: GX_greet\n");
}

}  // namespace
