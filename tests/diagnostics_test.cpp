// What the library writes for those who look for a fault: traces, intercept files.
#include <gmock/gmock.h>

#include <thread>

#include "client/trace/describe.h"
#include "client/trace/trace_reader.h"
#include "kob.h"
#include "tests/support/printed.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::test::ScopedVariable;
using kob::test::TempFolder;
using testing::HasSubstr;

int32_t run_session(const std::string& path) {
  GX_ERROR_A error;
  GX_CONNECTION* handle = nullptr;
  const int32_t status = GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr,
                                              "hidden1", "hidden2", &error, &handle);
  if (!handle) return status;
  GX_connection_start_transaction(handle);
  int32_t interval = 0;
  GX_connection_get_transaction_autocommit(handle, &interval);
  GX_connection_commit_transaction(handle);
  GX_connection_free(handle);
  return status;
}

class Diagnostics : public testing::Test {
 protected:
  const TempFolder folder_, files_;
  const ScopedVariable format_{"KOBLOG_FILEFMT", nullptr}, mode_{"KOBTRACEMODE", nullptr},
      trace_{"KOBTRACELOC", files_.path().c_str()},
      intercept_{"KOBINTERCEPTLOC", files_.path().c_str()}, letters_{"KOBINTERCEPT", "CSrwcT"};
};

TEST_F(Diagnostics, TellTheStoryOfASession) {
  ASSERT_EQ(run_session(folder_.file("city.db")), GXE_SUCCESS);
  const std::string trace = files_.read("gx_trace.001");
  EXPECT_THAT(trace, HasSubstr("~~Function: GX_connection_create\n"));
  EXPECT_THAT(trace, HasSubstr("STRING username '*******'\n"));
  EXPECT_THAT(trace, HasSubstr("                        user:              *******\n"));
  EXPECT_THAT(trace, HasSubstr("~~Function: GX_connection_commit_transaction\n"));

  uint32_t count = 0;
  ASSERT_EQ(GXS_tracefile_read(files_.file("gx_trace.001").c_str(), nullptr, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 5u);

  const std::string client = files_.read("gx_intercept_clnt.001");
  EXPECT_THAT(client, HasSubstr("\tSQLite Database Path " + folder_.file("city.db") + "\n"));
  EXPECT_THAT(client,
              testing::ContainsRegex("\\[W ..:..:..\\....\\] Command:      BeginTransaction"));
  EXPECT_THAT(
      client,
      testing::ContainsRegex(
          "GetAutoCommit\n.R ..:..:..\\....\\] Long:         0\n.R ..:..:..\\....\\] Long: "));
  EXPECT_THAT(client, HasSubstr("Release:\n\tRelease_Ver:  "));
  EXPECT_THAT(files_.read("gx_intercept_srvr.001"), HasSubstr("] Command:      CommitTransaction"));

  for (const auto& file : std::filesystem::directory_iterator(files_.path()))
    EXPECT_THAT(files_.read(file.path().filename()), testing::Not(HasSubstr("hidden")));
}

TEST_F(Diagnostics, GiveEachThreadItsOwnFile) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back(
        [&, i] { EXPECT_EQ(run_session(folder_.file(std::to_string(i) + ".db")), GXE_SUCCESS); });
  }
  for (std::thread& thread : threads) thread.join();
  for (int i = 1; i <= 8; ++i) {
    uint32_t count = 0;
    const std::string trace = files_.file("gx_trace.00" + std::to_string(i));
    EXPECT_EQ(GXS_tracefile_read(trace.c_str(), nullptr, &count), GXE_SUCCESS) << trace;
    EXPECT_EQ(count, 5u);
  }
}

// Nobody's application fails because somebody wants to watch it.
TEST_F(Diagnostics, DoWithoutAPlaceToWrite) {
  for (const char* place : {"/no/where", "/proc/version/x"}) {
    const ScopedVariable trace("KOBTRACELOC", place), intercept("KOBINTERCEPTLOC", place);
    EXPECT_EQ(run_session(folder_.file("city.db")), GXE_SUCCESS);
  }
}

// The folder of a service whose user may not write there: all of its connections fail.
TEST_F(Diagnostics, SayWhatKeepsAConnectionFromItsTrace) {
  const ScopedVariable trace("KOBTRACELOC", "/proc/");
  GX_ERROR error;
  memset(static_cast<void*>(&error), 1, sizeof error);
  auto* handle = reinterpret_cast<GX_CONNECTION*>(&error);
  const std::u16string path = u"kob:sqlite:/no/where/x.db";
  EXPECT_EQ(
      GX_connection_createW(nullptr, path.c_str(), nullptr, nullptr, nullptr, &error, &handle),
      GXE_FILE_IO);
  EXPECT_EQ(handle, nullptr);
  EXPECT_EQ(error.kob_error, GXE_FILE_IO);
  EXPECT_NE(std::u16string(error.err_msg2).find(u"KOBTRACELOC"), std::u16string::npos);
}

TEST(Descriptions, ShowThatANilFeatureLiesNowhere) {
  GX_COORDREF* degrees = nullptr;
  GX_SHAPE* shape = nullptr;
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(degrees, &shape), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_create(degrees, &layer), GXE_SUCCESS);
  EXPECT_THAT(
      kob::test::printed([&](FILE* file) { GXS_list_feature(file, shape, layer, nullptr); }),
      HasSubstr("Feature Envelope      ........... <EMPTY>\n"));
  GX_layerinfo_free(layer);
  GX_shape_free(shape);
  GX_coordref_free(degrees);
}

}  // namespace
