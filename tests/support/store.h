// A test with a new store, a connection to it and a stream.
#ifndef KOB_TESTS_SUPPORT_STORE_H_
#define KOB_TESTS_SUPPORT_STORE_H_

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kob.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_store.h"

namespace kob::test {

// Gives each test a store made afresh, with one connection to it and one stream on that
// connection. GoogleTest builds a new object for every test: the members make the folder and the
// store first, then SetUp connects through the store's instance text. TearDown frees the stream
// before its connection. Only after that are the members destroyed, in reverse order, so the
// connection is given up before the store and its folder go.
class Store : public testing::Test {
 protected:
  void SetUp() override {
    handle_ = new_connection();
    // A fatal failure in SetUp keeps GoogleTest from running the test's body, so no test body
    // starts with a null connection.
    ASSERT_NE(handle_, nullptr);
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
  }
  // To the same store, for the caller to free.
  GX_CONNECTION* new_connection() {
    GX_ERROR_A error{};
    GX_CONNECTION* made = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &made),
              GXE_SUCCESS)
        << error.err_msg1 << " " << error.err_msg2;
    return made;
  }
  // By the column of its row ids, which are the engine's if nothing else is said.
  static int32_t register_table(GX_CONNECTION* handle, const char* table, const char* ids,
                                int32_t type = GX_ROWID_ENGINE, bool has_versions = false) {
    GX_REGINFO* registration = nullptr;
    EXPECT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
    EXPECT_EQ(GX_reginfo_set_table_name(registration, table), GXE_SUCCESS);
    EXPECT_EQ(GX_reginfo_set_rowid_column(registration, ids, type), GXE_SUCCESS);
    EXPECT_EQ(GX_reginfo_set_multiversion(registration, has_versions), GXE_SUCCESS);
    // Not expected to succeed here, unlike the steps before it: the status goes to the caller,
    // after the description is freed.
    const int32_t status = GX_registration_create(handle, registration);
    GX_reginfo_free(registration);
    return status;
  }
  int32_t run(const char* sql) {
    int32_t status = GX_stream_prepare_sql(stream_, sql);
    if (!status) status = GX_stream_execute(stream_);
    // Closed after a failure too, since the next run uses the same stream. The first failure wins:
    // the status of the close counts only if preparing and executing gave 0.
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }

  std::vector<std::string> tables(int32_t privileges = GX_SELECT_PRIVILEGE) {
    int32_t count = 0;
    char** tables = nullptr;
    EXPECT_EQ(GX_table_list(handle_, privileges, &count, &tables), GXE_SUCCESS);
    // Copied into strings before the list is freed. With a count of 0 the range is empty.
    const std::vector<std::string> names(tables, tables + count);
    GX_table_free_list(count, tables);
    return names;
  }

  // The order matters: the path is made from the folder, and the store from the path.
  TempFolder folder_;
  const std::string path_ = folder_.file("city.db");  // of a SQLite store
  const TestStore store_{path_};
  GX_CONNECTION* handle_ = nullptr;
  GX_STREAM* stream_ = nullptr;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_STORE_H_
