// Connections from end to end: an application, the library, the SQLite server and a file.
#include <dirent.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "base/system/date.h"
#include "kob.h"
#include "kob/database.h"
#include "tests/support/other_user.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::test::TempFolder;

// What one attempt to open gives. After a failure the handle is null and the record says why.
struct Opened {
  int32_t status;
  GX_CONNECTION* handle;
  GX_ERROR_A error;
};

// The result starts as zeros, so a handle or text found in it later was put there by the library.
Opened open(const std::string& instance) {
  Opened result{};
  result.status = GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr,
                                       &result.error, &result.handle);
  return result;
}

// Each test gets a folder and an open connection to a new store in it. Tests may free or replace
// `handle_` themselves, as long as they leave something that TearDown can pass to
// GX_connection_free.
class Connections : public testing::Test {
 protected:
  // One test also calls this in its middle to open the same store again.
  void SetUp() override {
    const Opened opened = open("kob:sqlite:" + path_);
    ASSERT_EQ(opened.status, GXE_SUCCESS) << opened.error.err_msg1;
    handle_ = opened.handle;
  }
  // The handle may be null or already freed here. The library tells such handles from live ones,
  // as BadHandlesAreTold shows.
  void TearDown() override { GX_connection_free(handle_); }

  // Stands before `path_`, whose initial value is made from it.
  TempFolder folder_;
  const std::string path_ = folder_.file("city, [1];x=y.db");  // all of it is the path
  GX_CONNECTION* handle_ = nullptr;
};

// Includes the entries for the folder itself, its parent and the descriptor that reads the list,
// so only the difference between two calls means something.
int count_descriptors() {
  int count = 0;
  DIR* folder = opendir("/proc/self/fd");
  while (readdir(folder)) ++count;
  closedir(folder);
  return count;
}

TEST_F(Connections, TellWhoTheyTalkTo) {
  GX_RELEASE_A release;
  ASSERT_EQ(GX_connection_get_release(handle_, &release), GXE_SUCCESS);
  EXPECT_EQ(std::string(release.desc).find("SQLITE"), 0u);
  int32_t id = 0;
  int64_t properties = 0;
  ASSERT_EQ(GX_connection_get_dbms_info(handle_, &id, &properties), GXE_SUCCESS);
  EXPECT_EQ(id, 15);
  GX_RELEASE instance;
  ASSERT_EQ(GX_connection_get_instance_releaseW(handle_, &instance), GXE_SUCCESS);
  EXPECT_EQ(instance.release, release.release);
  const auto now = [] { return static_cast<int32_t>(time(nullptr) & INT32_MAX); };
  // The two are set from left to right, so the clock is read before the server is asked.
  const int32_t before = now(), told = GX_connection_get_server_time(handle_);
  EXPECT_GE(told, before);
  EXPECT_LE(told, now() + 1);  // which is some milliseconds behind
  EXPECT_TRUE(std::filesystem::exists(path_));
}

// Clients that name an old release send their login as old clients did.
TEST_F(Connections, TakeTheLoginOfOldReleases) {
  const std::string path = folder_.file("Zürich.db");
  for (const char* prefix : {"kob:", "kob9:", "kob91:", "kob92:"}) {
    // The brackets make a std::string first. Without them two plain character pointers would be
    // added, which doesn't compile.
    const Opened opened = open(prefix + ("sqlite:" + path));
    ASSERT_EQ(opened.status, GXE_SUCCESS) << prefix << opened.error.err_msg1;
    // The mark shows that the empty name was written by the call and wasn't there before.
    char16_t user[130] = u"#";
    EXPECT_EQ(GX_connection_get_user_nameW(opened.handle, user), GXE_SUCCESS);
    EXPECT_EQ(std::u16string(user), u"");
    GX_connection_free(opened.handle);
  }
  EXPECT_TRUE(std::filesystem::exists(path));
}

// Programs that deal with a failure ask where they are before they read what it was.
TEST_F(Connections, KeepTheirErrorWhileTheyTellTheirNames) {
  const auto failure = [&] {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
    return error.kob_error;
  };
  // Sets the error that the three calls for names must leave in place, though they succeed
  // themselves.
  ASSERT_EQ(GX_table_truncate(handle_, "missing"), GXE_TABLE_NOT_FOUND);
  char16_t text[1024];
  EXPECT_EQ(GX_connection_get_server_nameW(handle_, text), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_get_instance_nameW(handle_, text), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_get_dbms_version(handle_, text), GXE_SUCCESS);
  EXPECT_EQ(failure(), GXE_TABLE_NOT_FOUND);
  // A call for a name that fails does replace the error.
  EXPECT_EQ(GX_connection_get_server_nameW(handle_, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(failure(), GXE_NULL_POINTER);
}

TEST_F(Connections, KnowTheirNames) {
  char16_t name[1024] = u"#";
  ASSERT_EQ(GX_connection_get_instance_nameW(handle_, name), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(name), u"sqlite");
  // None of these three has a name in a file store, yet each call must succeed and write an empty
  // text over the mark.
  for (const auto get : {GX_connection_get_user_nameW, GX_connection_get_kobdba_nameW,
                         GX_connection_get_default_schemaW}) {
    name[0] = u'#';
    EXPECT_EQ(get(handle_, name), GXE_SUCCESS);
    EXPECT_EQ(std::u16string(name), u"");
  }
  char host[1024] = "", own[1024] = "";
  gethostname(own, sizeof own);
  // SQLite runs in this machine, so its server has the name of this host.
  EXPECT_EQ(GX_connection_get_dbms_server_name(handle_, host), GXE_SUCCESS);
  EXPECT_STREQ(host, own);
  const int32_t session = GX_connection_get_session_id(handle_);
  EXPECT_GT(session, 0);
  // The number belongs to the connection and stays the same from call to call.
  EXPECT_EQ(GX_connection_get_session_id(handle_), session);
  EXPECT_EQ(GX_connection_get_dbms_misc_infoW(handle_, 1, 10, name), GXE_DBMS_UNSUPPORTED);

  int32_t count = 0;
  char** words = nullptr;
  ASSERT_EQ(GX_connection_get_keyword_info(handle_, &count, &words), GXE_SUCCESS);
  EXPECT_NE(std::find(words, words + count, std::string("SELECT")), words + count);
  // The list was allocated by the library and goes back with the count it came with.
  GX_connection_free_keyword_info(count, words);
}

TEST_F(Connections, UseTheDatabaseThatTheyList) {
  int32_t count = 0;
  char** databases = nullptr;
  ASSERT_EQ(GX_database_list(handle_, &count, &databases), 0);
  ASSERT_EQ(count, 1);
  // The name must be used before the list is freed below. Using the only database succeeds
  // although there is nothing to switch, while another name is refused.
  EXPECT_EQ(GX_database_use(handle_, databases[0]), 0);
  EXPECT_EQ(GX_database_use(handle_, "another"), GXE_DBMS_UNSUPPORTED);
  GX_database_free_list(count, databases);
}

TEST_F(Connections, LoadExtensions) {
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  // Closes the stream after a success, since a stream with a prepared statement refuses the next
  // one.
  const auto prepare = [&](const char* sql) {
    const int32_t status = GX_stream_prepare_sql(stream, sql);
    if (!status) GX_stream_close(stream, 0);
    return status;
  };
  // The function must be unknown at first, or its success after loading would prove nothing.
  EXPECT_NE(prepare("SELECT spatialite_version()"), GXE_SUCCESS);
  // The quote in the name must arrive as part of the name and not end a text in SQL. The message
  // repeats it unchanged.
  EXPECT_NE(GX_connection_load_extension(handle_, "no'where", nullptr), GXE_SUCCESS);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg1).find("no'where"), std::string::npos) << error.err_msg1;
  ASSERT_EQ(GX_connection_load_extension(handle_, "mod_spatialite", nullptr), GXE_SUCCESS);
  // Unlike the calls for names, a successful load clears the error of the failed one before it.
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_EQ(error.kob_error, GXE_SUCCESS);
  EXPECT_EQ(prepare("SELECT spatialite_version()"), GXE_SUCCESS);
  // Only the application may do that, not any SQL.
  ASSERT_EQ(GX_stream_prepare_sql(stream, "SELECT load_extension('mod_spatialite')"), GXE_SUCCESS);
  // The refusal may come on execution or on the first row. If execution fails, GXE_FAILED stands
  // for it, otherwise the status of the fetch counts, so only success in both fails the test.
  EXPECT_NE(GX_stream_execute(stream) ? GXE_FAILED : GX_stream_fetch(stream), GXE_SUCCESS);
  GX_stream_free(stream);
}

TEST_F(Connections, TellTheServerOfTheApplication) {
  const int32_t ids[] = {1001}, others[] = {1001, 1000};
  EXPECT_EQ(GX_connection_set_application_ids(handle_, ids, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_set_application_ids(handle_, nullptr, 0), GXE_SUCCESS);
  // One id that isn't accepted spoils the whole list, although 1001 alone was taken above.
  EXPECT_EQ(GX_connection_set_application_ids(handle_, others, 2), GXE_VERSION_EDIT_OPEN);
  EXPECT_EQ(GX_connection_set_replica_guid(handle_, u"{01234567-89ab-cdef-0123-456789abcdef}"), 0);
  // An id has to have its full form, as in the line before.
  EXPECT_EQ(GX_connection_set_replica_guid(handle_, u"01234567"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_set_service_owner(handle_, u"anna"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_disable_tlm_check(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_export_dizova(handle_, "file"), GXE_NOT_ALLOWED);
  GX_DIZOVA_IMPORT_ERROR_A error;
  EXPECT_EQ(GX_connection_import_dizova(handle_, "no such file", &error),
            GXE_DIZOVA_FILE_UNREADABLE);
  GX_ERROR_A told;
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &told), GXE_SUCCESS);
  // The reason, with the name of the file, is in the record of the connection, not only in the
  // status.
  EXPECT_STREQ(told.err_msg1, "no file to read: no such file");
  EXPECT_EQ(GX_connection_test_server(handle_, 0), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_test_server(handle_, 60), GXE_SUCCESS);
}

TEST_F(Connections, TellErrorsInTheLanguageOfTheServer) {
  char text[512] = "";
  // With no language chosen the English texts need no connection.
  EXPECT_EQ(GX_connection_get_error_string(nullptr, GXE_BAD_CONNECTION, text), GXE_SUCCESS);
  EXPECT_STREQ(text, "Bad connection handle");
  // From here to the end of the test a language is chosen, and the same call without a connection
  // fails.
  const kob::test::ScopedVariable language("KOB_LANG", "de");
  EXPECT_EQ(GX_connection_get_error_string(nullptr, GXE_BAD_CONNECTION, text), GXE_BAD_CONNECTION);
  EXPECT_EQ(GX_connection_get_error_string(handle_, -700, text), GXE_INVALID_PARAMETER);
  char16_t wide[512] = u"";
  // The status only tells that there is no translation. The English text is written all the same,
  // so a caller can still show it.
  EXPECT_EQ(GX_connection_get_error_stringW(handle_, GXE_BAD_CONNECTION, wide),
            GXE_NO_LOCALIZED_MESSAGES);
  EXPECT_EQ(std::u16string(wide), u"Bad connection handle");
  EXPECT_EQ(GX_connection_get_error_string(handle_, GXE_TABLE_NOT_FOUND, text),
            GXE_NO_LOCALIZED_MESSAGES);
  EXPECT_STREQ(text, "DBMS table not found");
}

TEST_F(Connections, TellTheTimeInUtc) {
  // 25569 is the number of days from 1899-12-30 to 1970-01-01, where time() begins, and a day has
  // 86400 seconds.
  const double now = 25569 + time(nullptr) / 86400.0;  // as an OLE date
  double ole_date = 0, whole_date = 0;
  GX_TM date{};
  ASSERT_EQ(GX_connection_utc_time(handle_, &ole_date), GXE_SUCCESS);
  // 1e-4 of a day is 8.64 seconds, which leaves room for a slow machine but not for a time zone.
  EXPECT_NEAR(ole_date, now, 1e-4);
  ASSERT_EQ(GX_connection_get_database_time_in_utc(handle_, &date), GXE_SUCCESS);
  GXS_OleDateFromTm(&date, 0, &whole_date);
  EXPECT_NEAR(whole_date, now, 1e-4);
  // Starts as 1, so the 0 below must come from the call.
  int32_t count = 1;
  char16_t** schemas = nullptr;
  EXPECT_EQ(GX_database_schema_list(handle_, &count, &schemas), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
}

TEST_F(Connections, HoldTheFileWhileTheyWrite) {
  // A second connection that goes past the library and sees the locks on the file as another
  // program would.
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  const auto write = [&] {
    return sqlite3_exec(other, "CREATE TABLE IF NOT EXISTS t (a)", 0, 0, 0);
  };
  EXPECT_EQ(write(), SQLITE_OK);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // Nothing has been written yet, so the transaction must take the lock for writing when it
  // starts, not at its first change.
  EXPECT_EQ(sqlite3_exec(other, "INSERT INTO t VALUES (1)", 0, 0, 0), SQLITE_BUSY);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(sqlite3_exec(other, "INSERT INTO t VALUES (1)", 0, 0, 0), SQLITE_OK);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  // A rollback has to release the lock as well as a commit does.
  EXPECT_EQ(sqlite3_exec(other, "INSERT INTO t VALUES (1)", 0, 0, 0), SQLITE_OK);
  sqlite3_close(other);
}

TEST_F(Connections, KeepTheirInterval) {
  int32_t interval = -1;
  EXPECT_EQ(GX_connection_set_transaction_autocommit(handle_, 500), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
  EXPECT_EQ(interval, 500);
  // A negative interval is refused, and the record then has the general text for that status.
  EXPECT_EQ(GX_connection_set_transaction_autocommit(handle_, -1), GXE_INVALID_PARAMETER);
  GX_ERROR_A error;
  ASSERT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_EQ(error.kob_error, GXE_INVALID_PARAMETER);
  EXPECT_STREQ(error.err_msg1, "Invalid parameter value passed to function");
}

TEST_F(Connections, AreOpenedAnewInTheSameHandle) {
  GX_ERROR error;
  GX_CONNECTION* before = handle_;
  ASSERT_EQ(GX_connection_reconnectW(handle_, &error), GXE_SUCCESS);
  EXPECT_EQ(handle_, before);
  // The old handle works on the new connection, so a program needn't replace the copies of it that
  // it keeps.
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
}

TEST_F(Connections, StayWithTheirFileWhenTheProcessGoesToAnotherFolder) {
  const std::filesystem::path before = std::filesystem::current_path(),
                              folder = folder_.file("a b");
  std::filesystem::create_directories(folder / "inner");
  std::filesystem::current_path(folder);
  // The relative name comes once within the instance and once as the database, with an instance
  // that ends after its prefix.
  const struct {
    const char *instance, *database, *file;
  } cases[] = {{"kob:sqlite:here.db", nullptr, "here.db"}, {"kob:sqlite:", "there.db", "there.db"}};
  for (const auto& [instance, database, file] : cases) {
    std::filesystem::current_path(folder);
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, instance, database, nullptr, nullptr, &error, &handle),
              GXE_SUCCESS);
    // The folder changes between opening and reconnecting. If the relative name were looked up
    // again, a new store would appear in `inner`, which must stay empty.
    std::filesystem::current_path(folder / "inner");
    EXPECT_EQ(GX_connection_reconnect(handle, &error), GXE_SUCCESS) << error.err_msg1;
    GX_connection_free(handle);
    EXPECT_TRUE(std::filesystem::exists(folder / file)) << file;
    EXPECT_TRUE(std::filesystem::is_empty(folder / "inner")) << file;
  }
  // The current folder belongs to the whole process, and this one goes away with the test.
  std::filesystem::current_path(before);
}

// Programs wait for a server that way.
TEST_F(Connections, CanBeTriedAgainWhenTheyCouldNotBeOpenedAnew) {
  GX_ERROR_A error;
  const std::string moved = folder_.file("moved");
  std::filesystem::rename(path_, moved);
  // A folder in the place of the store makes every attempt fail with EISDIR, also for root, whom
  // missing rights wouldn't stop.
  std::filesystem::create_directory(path_);
  // The second attempt shows that the first failure has not used up the handle.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(GX_connection_reconnect(handle_, &error), GXE_DBMS_ERROR);
    EXPECT_NE(std::string(error.err_msg1).find(strerrordesc_np(EISDIR)), std::string::npos);
  }
  // Between a failed attempt and a good one the handle has no connection, but it must still be
  // valid for reconnecting.
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_BAD_CONNECTION);
  std::filesystem::remove(path_);
  std::filesystem::rename(moved, path_);
  EXPECT_EQ(GX_connection_reconnect(handle_, &error), GXE_SUCCESS) << error.err_msg1;
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
}

// Otherwise the rows would be stored where nobody ever finds them.
TEST_F(Connections, WriteNothingIntoAFileThatIsGone) {
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  // Closes the stream whatever happened, so the next statement can be prepared after a failure.
  const auto run = [&](const char* sql) {
    int32_t status = GX_stream_prepare_sql(stream, sql);
    if (!status) status = GX_stream_execute(stream);
    GX_stream_close(stream, 1);
    return status;
  };
  ASSERT_EQ(run("CREATE TABLE t (id integer)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE counted (n integer)"), GXE_SUCCESS);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "counted"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);
  GX_reginfo_free(registration);
  // The connection keeps its descriptor, so the system would still let it write into the moved
  // file. The library has to compare the path with what it has open.
  std::filesystem::rename(path_, folder_.file("moved"));
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), GXE_DBMS_ERROR);
  const char* column = "n";
  ASSERT_EQ(GX_stream_insert_table(stream, "counted", 1, &column), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream, 1, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream), GXE_DBMS_ERROR);  // it gets no id
  EXPECT_EQ(GX_stream_close(stream, 1), GXE_SUCCESS);
  // Within a transaction the insert itself succeeds and the commit is refused, so a program that
  // ignores the status of the commit would lose the row unnoticed.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_DBMS_ERROR);
  GX_ERROR_A error;
  ASSERT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg1).find("removed or replaced"), std::string::npos)
      << error.err_msg1;
  const char* id = "id";
  const int32_t one = 1;
  ASSERT_EQ(GX_stream_insert_table(stream, "t", 1, &id), GXE_SUCCESS);
  // With buffered writes execution only collects the row. The failure comes with the flush, and
  // the record of the stream tells which rows are concerned, here 1 to 1.
  ASSERT_EQ(GX_stream_set_write_mode(stream, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream, 1, &one), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_flush_buffered_writes(stream), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_stream_get_ext_error(stream, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg1).find("rows 1 to 1 were not stored"), std::string::npos)
      << error.err_msg1;
  GX_stream_free(stream);
}

// Who tidies up may not know what the log is for. Nobody works beside those who still have it, and
// its rows get into the store when they leave.
TEST_F(Connections, LoseNoRowsWithTheirLog) {
  GX_ERROR_A error{};
  // Uses a stream of its own each time and copies its error before freeing it, so `error` tells
  // about the latest statement.
  const auto run = [&](const std::string& sql) {
    GX_STREAM* stream = nullptr;
    EXPECT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
    int32_t status = GX_stream_prepare_sql(stream, sql.c_str());
    if (!status) status = GX_stream_execute(stream);
    GX_stream_get_ext_error(stream, &error);
    GX_stream_free(stream);
    return status;
  };
  // The bytes of the store file alone. Rows that are still in the log don't show up here.
  const auto contents = [&] { return folder_.read(std::filesystem::path(path_).filename()); };
  // UNIQUE is what later proves that a row was kept: inserting it a second time must fail.
  ASSERT_EQ(run("CREATE TABLE t (name text UNIQUE)"), GXE_SUCCESS);
  for (const std::string ending : {"-wal", "-shm"}) {
    const std::string file = path_ + ending, insert = "INSERT INTO t VALUES ('" + ending + "')";
    ASSERT_EQ(run(insert), GXE_SUCCESS);
    // The connection is still open, so the file loses its name but not its contents.
    ASSERT_TRUE(std::filesystem::remove(file));
    EXPECT_EQ(run("INSERT INTO t VALUES ('lost')"), GXE_DBMS_ERROR);
    EXPECT_THAT(error.err_msg1, testing::StartsWith(file + " was removed"));
    const std::string store = contents();
    // The checkpoint gives success, yet not a byte of the store may have changed, which is why the
    // contents are compared.
    EXPECT_EQ(run("PRAGMA wal_checkpoint"), GXE_SUCCESS);
    EXPECT_TRUE(contents() == store) << "others may have begun a log of their own";
    // A newcomer is refused when the file is missing and also when an empty one has taken its
    // place, since the first connection still works with the removed one.
    for (const bool has_reader : {false, true}) {
      if (has_reader) std::ofstream(file) << "";  // so another program leaves it that has only read
      const Opened other = open("kob:sqlite:" + path_);
      EXPECT_EQ(other.status, GXE_DBMS_ERROR);
      EXPECT_THAT(std::string(other.error.err_msg1) + other.error.err_msg2,
                  testing::HasSubstr("was removed while the store was open"));
    }
    // Freeing the connection brings the rows of the log into the store. SetUp then opens it again
    // as a new connection.
    GX_connection_free(handle_);
    SetUp();
    EXPECT_EQ(run(insert), GXE_DBMS_ERROR) << "the row is gone";
  }
  // A program that knows nothing of that begins a log of its own. With what it brings into the
  // store the pages of the first one make no sense.
  for (const std::string ending : {"-wal", "-shm"}) std::filesystem::remove(path_ + ending);
  // It has to be another process, since the locks that SQLite takes on files belong to a process
  // and wouldn't hold off a connection within this one.
  const pid_t program = fork();
  if (!program) {
    sqlite3* store = nullptr;
    sqlite3_open(path_.c_str(), &store);
    // Ends without running the clean-up of the test, which belongs to the parent. The exit code is
    // the result of SQLite, so 0 means that the rows were deleted.
    _exit(sqlite3_exec(store, "DELETE FROM t", nullptr, nullptr, nullptr));
  }
  int state = 0;
  waitpid(program, &state, 0);
  EXPECT_EQ(state, 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(110));  // nobody looks more often
  // Even reading is refused, as the old log no longer fits the store.
  EXPECT_EQ(run("SELECT name FROM t"), GXE_DBMS_ERROR);
  EXPECT_THAT(error.err_msg1, testing::HasSubstr("was removed while the store was open"));
}

TEST_F(Connections, ServeThreadsByTheirPolicy) {
  // The thread is joined before the status is read, so the two never use the connection at the
  // same time. Only the identity of the thread matters.
  const auto from_another_thread = [&] {
    int32_t status = 0, interval = 0;
    std::thread([&] {
      status = GX_connection_get_transaction_autocommit(handle_, &interval);
    }).join();
    return status;
  };
  // This thread makes the connection its own, and any other is refused even though nothing else is
  // running.
  ASSERT_EQ(GX_connection_set_concurrency(handle_, GX_ONE_THREAD_POLICY), GXE_SUCCESS);
  EXPECT_EQ(from_another_thread(), GXE_CONNECTION_OF_OTHER_THREAD);
  ASSERT_EQ(GX_connection_set_concurrency(handle_, GX_LOCK_POLICY), GXE_SUCCESS);
  std::vector<std::thread> threads;
  // Under this policy threads wait for each other, so each of the 4 * 500 calls must succeed.
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < 500; ++n) {
        int32_t interval = -1;
        ASSERT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
        ASSERT_EQ(interval, 0);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();

  // The thread that kept a connection for itself has ended.
  std::thread([&] { GX_connection_set_concurrency(handle_, GX_ONE_THREAD_POLICY); }).join();
  // A connection kept by a thread that has ended would otherwise be lost to everybody.
  EXPECT_EQ(from_another_thread(), GXE_SUCCESS);
}

// By mistake, without a policy. Nobody gets an answer that was meant for another, and the
// connection still serves whoever comes later, and ends.
TEST_F(Connections, RefuseAThreadThatComesWhileAnotherWorks) {
  GX_STREAM* streams[4];
  for (GX_STREAM*& stream : streams) ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  std::atomic<int> served{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The stream is copied into the lambda, because `i` goes on changing while the thread runs.
    // Each thread has its own stream, and only the connection is shared.
    threads.emplace_back([&, stream = streams[i]] {
      for (int n = 0; n < 2000; ++n) {
        int32_t interval = -1;
        int32_t status = GX_connection_get_transaction_autocommit(handle_, &interval);
        if (status == GXE_SUCCESS) ++served;
        // Either the call is refused as busy or it has its own answer. An interval other than 0
        // would be the answer to another call.
        ASSERT_TRUE(status == GXE_CONNECTION_BUSY || interval == 0) << status;
        status = GX_stream_close(stream, 1);
        ASSERT_TRUE(status == GXE_CONNECTION_BUSY || status == GXE_SUCCESS) << status;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Being refused every time would also pass the checks in the threads, so at least one call must
  // have been served.
  EXPECT_GT(served, 0);
  int32_t interval = -1;
  EXPECT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
  for (GX_STREAM* stream : streams) EXPECT_EQ(GX_stream_free(stream), GXE_SUCCESS);
  // Frees the connection within the test and leaves null for TearDown.
  GX_connection_free(std::exchange(handle_, nullptr));
}

// A stream goes with its connection, also for threads that wait to use it.
TEST_F(Connections, EndBesideThreadsThatUseTheirStreams) {
  ASSERT_EQ(GX_connection_set_concurrency(handle_, GX_LOCK_POLICY), GXE_SUCCESS);
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  std::atomic<int> working{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // All four threads use one stream and drive it round: prepare, find it in progress, close,
    // prepare again. The loop ends only with a status that isn't part of this round, which comes
    // when the connection is freed.
    threads.emplace_back([&] {
      int32_t status = GXE_SUCCESS, in_progress = 0;
      while (status == GXE_SUCCESS) {
        status = GX_stream_in_progress(stream, &in_progress);
        if (status == GXE_SUCCESS) status = GX_stream_prepare_sql(stream, "SELECT 1");
        if (status == GXE_STREAM_IN_PROGRESS) status = GX_stream_close(stream, 0);
        ++working;
      }
      // A thread may find the connection gone or only its stream, depending on where it was. Both
      // are right, but touching freed memory is not.
      EXPECT_TRUE(status == GXE_BAD_CONNECTION || status == GXE_STREAM_NOT_FOUND) << status;
    });
  }
  while (working < 100) std::this_thread::yield();
  // At least 100 rounds are over, so the threads are in the middle of their calls or waiting for
  // their turn.
  GX_connection_free(handle_);
  for (std::thread& thread : threads) thread.join();
}

// No policy keeps the two threads apart.
TEST_F(Connections, EndWhileAnotherThreadWaitsForTheServer) {
  GX_ERROR_A error{};
  // Reconnecting comes first, since the handle is gone after it is freed. Each round needs a new
  // stream, because the old one goes with its connection.
  for (const bool is_freed : {false, true}) {
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
    std::atomic<bool> begins = false;
    std::thread other([&] {
      begins = true;
      // The query counts without end, so the thread can only come back when its connection is
      // taken away.
      int32_t status =
          GX_stream_prepare_sql(stream,
                                "WITH RECURSIVE i(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i) "
                                "SELECT count(*) FROM i");
      if (!status) status = GX_stream_execute(stream);
      if (!status) status = GX_stream_fetch(stream);
      // The waiting call must return with an error of the network instead of hanging, or join()
      // below would never end.
      EXPECT_EQ(status, GXE_NETWORK_IO);
    });
    while (!begins) std::this_thread::yield();
    // `begins` is set before the statement is sent, so this gives the query time to get to the
    // server.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    if (is_freed)
      GX_connection_free(handle_);
    else
      EXPECT_EQ(GX_connection_reconnect(handle_, &error), GXE_SUCCESS);
    other.join();
  }
}

TEST_F(Connections, TakeTheIsolationThatTheyHave) {
  int32_t level = 0;
  ASSERT_EQ(GX_connection_get_current_isolation_level(handle_, &level), GXE_SUCCESS);
  for (const int32_t other : {1, 2, 3, 5, 6, 7}) {
    // Starts as -1, so an answer of 0 must have been written by the call.
    int32_t allowed = -1;
    EXPECT_EQ(GX_connection_is_isolation_allowed(handle_, other, &allowed), GXE_SUCCESS);
    EXPECT_EQ(allowed, other == level);
    // Setting the level that is there already succeeds and any other is refused, just as the
    // question before has told.
    EXPECT_EQ(GX_connection_set_isolation_level(handle_, other),
              allowed ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED);
  }
}

TEST_F(Connections, WhoWaitsForOthersWaitsForANewConnection) {
  ASSERT_EQ(GX_connection_set_concurrency(handle_, GX_LOCK_POLICY), GXE_SUCCESS);
  std::atomic<bool> is_over = false;
  std::thread other([&] {
    // Calls without a pause, so that many of them fall into a reconnect. Each must wait for the
    // new connection and succeed, and none may see the state between the two.
    for (int32_t interval; !is_over;)
      ASSERT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
  });
  GX_ERROR_A error;
  for (int i = 0; i < 20; ++i) EXPECT_EQ(GX_connection_reconnect(handle_, &error), GXE_SUCCESS);
  is_over = true;
  other.join();
}

TEST_F(Connections, BadHandlesAreTold) {
  EXPECT_EQ(GX_connection_start_transaction(nullptr), GXE_BAD_CONNECTION);
  // An address that never was a connection. The library must recognize it without reading there,
  // as this would crash.
  EXPECT_EQ(GX_connection_start_transaction(reinterpret_cast<GX_CONNECTION*>(0x1234)),
            GXE_BAD_CONNECTION);
  GX_CONNECTION* freed = handle_;
  GX_connection_free(handle_);
  EXPECT_EQ(GX_connection_start_transaction(freed), GXE_BAD_CONNECTION);
  // Freeing a second time must do no harm. TearDown does it once more.
  GX_connection_free(freed);
}

TEST(ConnectionFailures, AreToldAndLeaveNothingBehind) {
  const TempFolder folder;
  // The store must be long enough for a header, so that it is refused for its contents and not for
  // its length.
  folder.write("text.db",
               "this is no database, whatever its name says, and it is long enough to be one");
  // The message must stand at the beginning of the first text, while the reason may be in either
  // of the two.
  struct Case {
    std::string instance;
    int32_t status;
    const char* message;
    std::string reason = "";  // anywhere in the record
  };
  // The last two cases meet different limits: 510 letters are too many for a path, while 1024 are
  // refused as a parameter before any path is looked at.
  const std::vector<Case> cases = {
      {"kob:sqlite:/nowhere/at/all.db", GXE_DBMS_ERROR, "unable to open database file",
       std::string("/nowhere/at/all.db: ") + strerrordesc_np(ENOENT)},
      {"kob:sqlite:" + folder.file("text.db"), GXE_DBMS_ERROR, "file is not a database",
       folder.file("text.db")},
      {"kob:sqlite:" + folder.path(), GXE_DBMS_ERROR, "unable to open database file",
       strerrordesc_np(EISDIR)},
      {"kob:sqlite:file:" + folder.file("misspelt.db") + "?mode=rw", GXE_DBMS_ERROR,
       "unable to open database file", "misspelt.db"},
      {"kob:sqlite:/proc/version", GXE_DBMS_ERROR, "unable to open database file",
       "/proc/version: no other file can be made beside it"},
      {"kob:sqlite:/dev/null", GXE_DBMS_ERROR, "disk I/O error", "/dev/null is no file"},
      {"kob:oracle:orcl", GXE_DBMS_CLIENT_NOT_LOADED, "Only SQLite and PostgreSQL are served",
       "vektaora.so does not exist"},
      {"6400", GXE_NOT_ALLOWED, "This operation is not allowed", "kob:sqlite:/data/x.db"},
      {folder.file("x.db"), GXE_NOT_ALLOWED, "This operation is not allowed",
       "kob:sqlite:/data/x.db"},
      {"kob:sqlite:/" + std::string(510, 'x'), GXE_INVALID_PATH, ""},
      {std::string(1024, 'x'), GXE_INVALID_PARAMETER, "Invalid parameter"},
  };
  for (const Case& c : cases) {
    const Opened opened = open(c.instance);
    EXPECT_EQ(opened.status, c.status) << c.instance;
    EXPECT_EQ(opened.handle, nullptr);
    EXPECT_EQ(opened.error.kob_error, c.status);
    EXPECT_EQ(std::string(opened.error.err_msg1).find(c.message), 0u) << opened.error.err_msg1;
    // The line break keeps a reason from being found across the end of one text and the start of
    // the other. An empty reason is found in any text.
    const std::string texts = std::string(opened.error.err_msg1) + "\n" + opened.error.err_msg2;
    EXPECT_NE(texts.find(c.reason), texts.npos) << texts;
  }
  // Counted after each case has run once, so what is loaded only once is already included.
  const int before = count_descriptors();
  // Alternates between a file that can't be opened and one that is no database. Descriptors left
  // behind by either would add up over 300 attempts.
  for (int i = 0; i < 300; ++i) open(cases[i % 2].instance);
  for (int i = 0; i < 50; ++i)
    GX_connection_free(open("kob:sqlite:" + folder.file("good.db")).handle);
  // Fewer when the server of an earlier test, whose query was given up, has ended only now.
  EXPECT_LE(count_descriptors(), before);
}

TEST(ConnectionFailures, OfAProcessWithoutDescriptorsEndWithTheLack) {
  const TempFolder folder;
  const std::string instance = "kob:sqlite:" + folder.file("good.db");
  GX_connection_free(open(instance).handle);  // now the server is loaded
  rlimit before{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  // The lowest free descriptor, which is what dup() gives.
  const int next = dup(0);
  close(next);
  // The limit is one above the highest number allowed. If `next` is 5, the limit is 7, and only 5
  // and 6 can still be opened.
  const rlimit few{static_cast<rlim_t>(next + 2), before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
  const Opened refused = open(instance);
  // The limit is lifted before anything is checked, since the checks and later tests need
  // descriptors too.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &before), 0);
  EXPECT_EQ(refused.status, GXE_FAILED);
  EXPECT_STREQ(refused.error.err_msg2, "Too many open files");
  // The same call now succeeds, so the failed one has left nothing that stands in the way.
  const Opened opened = open(instance);
  EXPECT_EQ(opened.status, GXE_SUCCESS);
  GX_connection_free(opened.handle);
}

// Opens a store as another user, in a process of his own, and makes a table if he is to write.
// Gives the status and what was said.
std::pair<int32_t, std::string> open_as(uid_t user, const std::string& instance, bool writes) {
  int ends[2];
  if (pipe(ends)) return {};
  // A process can't take back a change from root to another user, so a child makes it.
  if (const pid_t child = fork()) {
    // As long as the parent held this end open, reading would wait forever for a child that died
    // without a word.
    close(ends[1]);
    std::string told(4096, '\0');
    int32_t status = 1;
    // The status comes first and has a fixed size. If it doesn't arrive whole, 1 is given, so a
    // broken child isn't taken for a success.
    if (read(ends[0], &status, sizeof status) != sizeof status) status = 1;
    // A failed read gives -1, which becomes an empty text here.
    told.resize(static_cast<size_t>(std::max<ssize_t>(read(ends[0], told.data(), 4096), 0)));
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return {status, told};
  }
  kob::test::keep_libraries();
  // Without the new user the checks would run as root, who may do everything, so the child gives
  // up.
  if (setuid(user)) _exit(1);
  Opened opened = open(instance);
  GX_STREAM* stream = nullptr;
  // Making a table is the first real write. A store that can only be read opens without an error,
  // so opening alone wouldn't show the difference.
  if (!opened.status && writes) {
    GX_stream_create(opened.handle, &stream);
    opened.status = GX_stream_prepare_sql(stream, "CREATE TABLE t (id integer)");
    if (!opened.status) opened.status = GX_stream_execute(stream);
    GX_ERROR error{};
    GX_stream_get_ext_errorW(stream, &error);
    const std::u16string_view text = error.err_msg1;
    std::copy(text.begin(), text.end(), opened.error.err_msg1);
  }
  GX_connection_free(opened.handle);
  const std::string told = opened.error.err_msg1;
  const bool sent = write(ends[1], &opened.status, sizeof opened.status) > 0 &&
                    write(ends[1], told.data(), told.size()) >= 0;
  // The child must end here. If it returned, it would go on with the rest of the test beside its
  // parent.
  _exit(!sent);
}

TEST(ConnectionFailures, TellWhatKeepsAUserFromAStore) {
  if (getuid() != 0) GTEST_SKIP() << "only root can be several users";
  constexpr uid_t kOwner = 12345, kReader = 12346;
  const TempFolder folder;
  const std::string path = folder.file("city.db");
  GX_connection_free(open("kob:sqlite:" + path).handle);
  // Others may enter the folder and read there, but only root can make files in it.
  ASSERT_EQ(chmod(folder.path().c_str(), 0755), 0);
  ASSERT_EQ(chown(path.c_str(), kOwner, kOwner), 0);
  // The reader has no right to write the store, yet reading alone must work.
  EXPECT_EQ(open_as(kReader, "kob:sqlite:" + path, false).first, 0);
  EXPECT_THAT(open_as(kReader, "kob:sqlite:" + path, true).second,
              testing::HasSubstr("belongs to 12345 and can't be written"));
  EXPECT_EQ(open_as(kReader, "kob:sqlite:file:" + path + "?immutable=1", false).first, 0);
  EXPECT_THAT(open_as(kReader, "kob:sqlite:file:" + path + "?immutable=1", true).second,
              testing::EndsWith("it is open with ?immutable=1"));
  // What a killed program has left beside it would be missing.
  std::ofstream(path + "-wal") << std::string(4096, 'x');
  // With ?immutable=1 SQLite takes no notice of a log, so its rows would be missing without a
  // word. Opening is refused instead.
  EXPECT_THAT(open_as(kReader, "kob:sqlite:file:" + path + "?immutable=1", false).second,
              testing::HasSubstr("-wal has rows"));
  ASSERT_EQ(std::remove((path + "-wal").c_str()), 0);
  // Whoever looks first leaves files beside the store that are his.
  ASSERT_EQ(chmod(folder.path().c_str(), 0777), 0);
  // Now the folder is open to all, and the files that SQLite makes beside the store belong to the
  // reader who came first.
  EXPECT_EQ(open_as(kReader, "kob:sqlite:" + path, false).first, 0);
  const auto [status, told] = open_as(kOwner, "kob:sqlite:" + path, true);
  // The owner may write the store itself but not the reader's files beside it, so the message has
  // to name the reader and not the owner.
  EXPECT_EQ(status, GXE_READ_ONLY);
  EXPECT_NE(told.find("belongs to 12346"), told.npos) << told;
  // Who asks for it needs no reason.
  EXPECT_EQ(open_as(0, "kob:sqlite:file:" + path + "?mode=ro", true).second,
            "attempt to write a readonly database");
}

// As for a read-only medium: with a journal SQLite needs nothing beside a file that it reads.
TEST(ConnectionFailures, KeepNobodyFromReadingInAClosedFolder) {
  if (getuid() != 0) GTEST_SKIP() << "only root can be several users";
  constexpr uid_t kOwner = 12345;
  const TempFolder folder;
  const std::string path = folder.file("city.db");
  GX_CONNECTION* const maker = open("kob:sqlite:" + path).handle;
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path.c_str(), &other), SQLITE_OK);
  ASSERT_EQ(sqlite3_exec(other, "CREATE TABLE towns (id integer PRIMARY KEY)", 0, 0, 0), 0);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  GX_reginfo_set_table_name(registration, "towns");
  // The ids come from the user here, and the table has a column for them as its primary key.
  GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_USER);
  ASSERT_EQ(GX_registration_create(maker, registration), GXE_SUCCESS);
  GX_reginfo_free(registration);
  GX_connection_free(maker);
  // SQLite can leave its log mode only when no other connection has the store open, so the maker
  // is freed before this line.
  ASSERT_EQ(sqlite3_exec(other, "PRAGMA journal_mode = delete", 0, 0, 0), SQLITE_OK);
  sqlite3_close(other);
  ASSERT_EQ(chown(path.c_str(), kOwner, kOwner), 0);
  // Nobody but root can make a file in this folder now.
  ASSERT_EQ(chmod(folder.path().c_str(), 0555), 0);
  // With 0644 the owner may write the file and with 0444 he may not. Both must give the same,
  // since a write also needs a journal beside the store.
  for (const mode_t rights : {0644, 0444}) {
    ASSERT_EQ(chmod(path.c_str(), rights), 0);
    EXPECT_EQ(open_as(kOwner, "kob:sqlite:" + path, false),
              std::pair(int32_t{GXE_SUCCESS}, std::string()));
    EXPECT_EQ(open_as(kOwner, "kob:sqlite:" + path, true).first, GXE_READ_ONLY);
  }
  // A store that doesn't exist would have to be made in the closed folder, so here even opening
  // fails.
  const auto [status, told] = open_as(kOwner, "kob:sqlite:" + folder.file("new.db"), false);
  EXPECT_EQ(status, GXE_DBMS_ERROR);
  EXPECT_THAT(told, testing::EndsWith(std::string("new.db: ") + strerrordesc_np(EACCES)));
}

// A colleague makes the store for all in his group, and his program doesn't close it.
TEST(ConnectionFailures, TellThatAGroupNeedsTheRightToWrite) {
  if (getuid() != 0) GTEST_SKIP() << "only root can be several users";
  constexpr uid_t kOwner = 12345, kColleague = 12346;
  const TempFolder folder;
  const std::string path = folder.file("city.db"), instance = "kob:sqlite:" + path;
  ASSERT_EQ(chmod(folder.path().c_str(), 0777), 0);
  if (const pid_t child = fork()) {
    waitpid(child, nullptr, 0);
  } else {
    kob::test::keep_libraries();
    if (!setuid(kOwner)) open(instance);
    // Leaves without closing the connection, so the log files of the owner stay beside the store
    // as after a crash.
    _exit(0);
  }
  // The message ends with the command that helps, including the path to use it on.
  EXPECT_THAT(
      open_as(kColleague, instance, true).second,
      testing::EndsWith("city.db belongs to 12345 and can't be written. A group that shares "
                        "it needs the right: chmod g+w " +
                        path));
  // What is there already keeps its rights.
  ASSERT_EQ(chmod(path.c_str(), 0666), 0);
  // The store may be written by all now, but the log was made earlier with narrower rights, so the
  // message moves on to that file.
  EXPECT_THAT(open_as(kColleague, instance, true).second,
              testing::HasSubstr("city.db-wal belongs to 12345 and can't be written. It gets"));
  // The owner opens and closes the store properly, which removes the old log files. Those made
  // next take the rights of the store, and so the colleague succeeds below.
  EXPECT_EQ(open_as(kOwner, instance, false).first, 0);
  EXPECT_EQ(open_as(kColleague, instance, true).first, 0);
}

// Whoever reads a store that nobody may write leaves the files of SQLite there, which have its
// rights.
TEST(ConnectionFailures, EndWhenAStoreMayBeWrittenAgain) {
  if (getuid() != 0) GTEST_SKIP() << "root may write everything";
  constexpr uid_t kOwner = 12345;
  const TempFolder folder;
  const std::string path = folder.file("city.db"), instance = "kob:sqlite:" + path;
  ASSERT_EQ(chmod(folder.path().c_str(), 0777), 0);
  ASSERT_EQ(open_as(kOwner, instance, true).first, 0);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path.c_str(), &other), SQLITE_OK);
  // open_as makes the same table again at the end, which would fail if it were still there.
  ASSERT_EQ(sqlite3_exec(other, "DROP TABLE t", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(other);
  ASSERT_EQ(chmod(path.c_str(), 0444), 0);
  // Reading makes the log files while the store has the rights 0444.
  EXPECT_EQ(open_as(kOwner, instance, false).first, 0);
  ASSERT_EQ(chmod(path.c_str(), 0644), 0);
  // The owner must get past files that were made when writing was forbidden.
  EXPECT_EQ(open_as(kOwner, instance, true).first, GXE_SUCCESS);
}

// A text of 8 bits has room for fewer letters. The first ones are told, none of them by half.
TEST(ConnectionFailures, AreToldInLongTexts) {
  std::string path;
  // Each round adds 7 letters in 14 bytes, so the path has 420 letters but 840 bytes.
  for (int i = 0; i < 60; ++i) path += "/\u0119\u00e9\u20ac\u00df\u0119\u00e9";
  const Opened opened = open("kob:sqlite:" + path);
  EXPECT_EQ(opened.status, GXE_DBMS_ERROR);
  const std::string_view told = opened.error.err_msg1;
  EXPECT_GT(told.size(), 508u);
  const size_t start = told.find('/');
  ASSERT_NE(start, told.npos) << told;
  // What is told of the path must be its beginning, unchanged up to the cut.
  EXPECT_TRUE(path.starts_with(told.substr(start))) << told;
  // The first byte that was left out. In UTF-8 the bytes within a letter have the form 10xxxxxx,
  // so one of these here would mean that the cut went through a letter.
  EXPECT_NE(path[told.size() - start] & 0xc0, 0x80) << told;  // where a letter begins
}

TEST(ConnectionFailures, OfLongTextsComeBeforeAMissingRecord) {
  // An invalid address, so the null checked below must have been written by the failing call.
  GX_CONNECTION* handle = reinterpret_cast<GX_CONNECTION*>(0x1234);
  // A user name of 128 letters passes and the missing record is told. With 129 the name is told,
  // although the record is missing there too, so lengths are checked first.
  for (const auto& [length, status] :
       {std::pair{128, GXE_NULL_POINTER}, {129, GXE_INVALID_PARAMETER}}) {
    EXPECT_EQ(GX_connection_create(nullptr, "kob:sqlite", nullptr, std::string(length, 'u').c_str(),
                                   nullptr, nullptr, &handle),
              status);
    EXPECT_EQ(handle, nullptr);
  }
}

TEST(ConnectionFailures, NameTheLibraryThatIsChosenForSqlServer) {
  // The driver may be written in small or capital letters. The third case has a host in the cloud,
  // for which another variable decides.
  for (const auto& [variable, place, driver, library] :
       {std::array{"KOBSQLSERVERDRIVER", "h", "ODBC", "vektamssql.so"},
        std::array{"KOBSQLSERVERDRIVER", "h", "oledb", "vektasql.so"},
        std::array{"KOBSQLAZUREDRIVER", "h.database.windows.net", "OLEDB", "vektasql.so"}}) {
    // Set for one round only, so a choice doesn't reach into the next case.
    const kob::test::ScopedVariable chosen(variable, driver);
    const Opened opened = open(std::string("kob:sqlserver:") + place);
    EXPECT_EQ(opened.status, GXE_DBMS_CLIENT_NOT_LOADED);
    EXPECT_NE(std::string(opened.error.err_msg2).find(library), std::string::npos)
        << opened.error.err_msg2;
  }
}

TEST(ConnectionTrace, ShowsNoPassword) {
  const TempFolder folder;
  ASSERT_EQ(GX_trace_on(folder.path().c_str(), "v"), GXE_SUCCESS);
  GX_ERROR_A error;
  GX_CONNECTION* handle = nullptr;
  const std::string instance = "kob:sqlite:" + folder.file("a.db");
  ASSERT_EQ(GX_connection_create(nullptr, instance.c_str(), "", "anna", "secret", &error, &handle),
            GXE_SUCCESS);
  GX_connection_free(handle);
  EXPECT_EQ(GX_trace_off(), GXE_TRACE_ALREADY_OFF);
  const std::string text = folder.read("gx_trace.001");
  // The password must not be anywhere in the trace, not only missing from its own line.
  EXPECT_EQ(text.find("secret"), text.npos);
  EXPECT_NE(text.find("~~Function: GX_connection_create\n"), text.npos);
  // Seven stars stand for a password of six letters, so the trace doesn't give away its length.
  EXPECT_NE(text.find("STRING password '*******'"), text.npos) << text;
  EXPECT_NE(text.find("~~Function: GX_connection_free\n"), text.npos);
}

}  // namespace
