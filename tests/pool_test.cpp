// Connections that outlive their handles, with the stand-in server for PostgreSQL.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>
#include <vector>

#include "kob.h"
#include "kob/connection_pool.h"
#include "kob/trace.h"
#include "tests/support/stand_ins.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_connection_info.h"

namespace {

using kob::test::ScopedVariable;

// Gives each test a newly enabled pool with 10 places and one handle that TearDown frees. A test
// that opens more handles frees those itself, and one that needs other limits disables the pool
// and enables it again.
class StandIn : public testing::Test {
 protected:
  void SetUp() override {
    // Switched off first, so that the limits below hold whatever an earlier test in this process
    // left behind.
    GX_connpool_disable();
    ASSERT_EQ(GX_connpool_enable(300, 10), GXE_SUCCESS);
  }
  void TearDown() override {
    // A test that opens nothing still has null here. One that frees its handle itself has to open
    // it again or set it to null, or it would be freed twice.
    GX_connection_free(handle_);
    GX_connpool_disable();
  }
  // Overwrites handle_ without freeing it, so whoever opens twice first frees the old handle or
  // keeps a copy. After a failure handle_ is null, which HaveStandbys checks.
  int32_t open(const char* instance = "kob:postgresql:host", const char* server = nullptr) {
    return GX_connection_create(server, instance, nullptr, "anna", "secret", &error_, &handle_);
  }
  // Asks with the same instance, user and password as open() does by default, so it can be served
  // by a connection that open() made and the test parked. The caller frees the handle.
  GX_CONNECTION* open_another() {
    GX_CONNECTION* handle = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, "kob:postgresql:host", nullptr, "anna", "secret",
                                   &error_, &handle),
              GXE_SUCCESS);
    return handle;
  }
  // Who answers: the host that the server says it is.
  std::string host() const {
    GX_RELEASE_A release{};
    EXPECT_EQ(GX_connection_get_release(handle_, &release), GXE_SUCCESS);
    // "POSTGRESQL " has 11 characters, so "POSTGRESQL host" gives "host". With nothing after the
    // space the result is empty, which OfACallerWithOtherRights counts on; a shorter text would
    // throw.
    return std::string(release.desc).substr(11);
  }

  const kob::test::NoDefaults no_defaults_;
  const ScopedVariable home_{"DUZEDAR", kob::test::stand_in_home().c_str()};
  GX_CONNECTION* handle_ = nullptr;
  GX_ERROR_A error_{};
};

using Pool = StandIn;

// A request that ends early leaves its stream to the connection.
TEST_F(Pool, StreamsOfAUserEndWhenHeParksHisConnection) {
  ASSERT_EQ(open(), GXE_SUCCESS);
  GX_STREAM *stream = nullptr, *next = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  // Parking has to end the stream, because the next line hands the same connection to another
  // user.
  ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
  GX_CONNECTION *other = open_another(), *owner = nullptr;
  EXPECT_EQ(GX_stream_get_connection(stream, &owner), GXE_STREAM_NOT_FOUND);
  // Who frees it only now ends no stream of the next user.
  ASSERT_EQ(GX_stream_create(other, &next), GXE_SUCCESS);
  // The new stream exists before the old one is freed, so a stale handle that hit it by mistake
  // would show in the next two checks.
  EXPECT_EQ(GX_stream_free(stream), GXE_STREAM_NOT_FOUND);
  EXPECT_EQ(GX_stream_get_connection(next, &owner), GXE_SUCCESS);
  EXPECT_EQ(owner, other);
  GX_connection_free(other);
}

TEST_F(Pool, AParkedConnectionServesTheNextWhoAsks) {
  ASSERT_EQ(open(), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
  // Parking takes the connection away from the handle, but the handle itself remains and can
  // acquire one again below.
  EXPECT_EQ(GX_connection_get_server_time(handle_), GXE_BAD_CONNECTION);
  GX_CONNECTION* other = open_another();
  EXPECT_GT(GX_connection_get_server_time(other), 0);
  GX_CONNPOOLINFO* info = nullptr;
  int32_t added = 0;
  ASSERT_EQ(GX_connpoolinfo_create(&info), GXE_SUCCESS);
  ASSERT_EQ(GX_connpool_get_info(info), GXE_SUCCESS);
  EXPECT_EQ(GX_connpoolinfo_get_num_added_connections(info, &added), GXE_SUCCESS);
  // Two openings but one connection added: the second was served by the parked one.
  EXPECT_EQ(added, 1);
  GX_connpoolinfo_free(info);
  // All are in use, so the first handle gets a new one.
  ASSERT_EQ(GX_connection_acquire_from_pool(handle_), GXE_SUCCESS);
  EXPECT_GT(GX_connection_get_server_time(handle_), 0);
  GX_connection_free(other);
}

// PostgreSQL's library takes from the environment what a program leaves out.
TEST_F(Pool, AConnectionIsForWhomTheEnvironmentIsTheSame) {
  // PGHOST is set only while the connection is opened and asked. By the time the caller goes on it
  // has its former value, which the reconnect below depends on.
  const auto host_at = [&](const char* variable) {
    const ScopedVariable at("PGHOST", variable);
    EXPECT_EQ(open("kob:postgresql:"), GXE_SUCCESS);
    return host();
  };
  EXPECT_EQ(host_at("one"), "one");
  ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
  // The next host_at() overwrites handle_, so the parked handle is kept here to be freed at the
  // end.
  GX_CONNECTION* const parked = handle_;
  EXPECT_EQ(host_at("two"), "two");
  // Opened anew it is where it was.
  EXPECT_EQ(GX_connection_reconnect(handle_, &error_), GXE_SUCCESS);
  // PGHOST is no longer "two" at this point, so the host must come from what the connection kept
  // when it was first opened.
  EXPECT_EQ(host(), "two");
  GX_connection_free(handle_);
  EXPECT_EQ(host_at("one"), "one");
  GX_connection_free(parked);
}

// Threads wait for the lock of a connection while another parks it, takes it back or frees it.
TEST_F(Pool, WhoWaitedForAConnectionIsToldThatItIsGone) {
  // Even rounds free the handle under the working threads, odd rounds park it. Either way each
  // thread must end with GXE_BAD_CONNECTION.
  for (int round = 0; round < 30; ++round) {
    GX_CONNECTION* handle = open_another();
    ASSERT_EQ(GX_connection_set_concurrency(handle, GX_LOCK_POLICY), GXE_SUCCESS);
    std::atomic<int> working{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        // A limit, so that a thread which is never told fails the check below with a positive
        // status instead of hanging the test.
        const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        int32_t status = GX_connection_get_server_time(handle);
        // Counted after the first call, so the main thread takes the connection away only when all
        // four have been through it once.
        ++working;
        while (status > 0 && std::chrono::steady_clock::now() < patience)
          status = GX_connection_get_server_time(handle);
        EXPECT_EQ(status, GXE_BAD_CONNECTION);
      });
    }
    while (working < 4) std::this_thread::yield();
    if (round % 2) {
      EXPECT_EQ(GX_connection_release_to_pool(handle), GXE_SUCCESS);
    } else {
      GX_connection_free(handle);
    }
    for (std::thread& thread : threads) thread.join();
    // A parked handle still has to be freed, but only after the threads are done with it. In even
    // rounds that has already happened.
    if (round % 2) GX_connection_free(handle);
  }
}

// Six threads hold at most one connection each, which fits the 10 places, so no opening may fail
// for want of room.
TEST_F(Pool, ManyThreadsShareIt) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < 20; ++n) {
        // Error and handle are local, because the fixture's own would be shared by all the
        // threads.
        GX_ERROR_A error;
        GX_CONNECTION* handle = nullptr;
        ASSERT_EQ(GX_connection_create(nullptr, "kob:postgresql:host", nullptr, "anna", "secret",
                                       &error, &handle),
                  GXE_SUCCESS);
        EXPECT_GT(GX_connection_get_server_time(handle), 0);
        EXPECT_EQ(GX_connection_release_to_pool(handle), GXE_SUCCESS);
        // Seven of the 20 rounds (0, 3, up to 18) take a connection back and free it while in use;
        // the other 13 free a handle whose connection is parked.
        if (n % 3 == 0) {
          EXPECT_EQ(GX_connection_acquire_from_pool(handle), GXE_SUCCESS);
          EXPECT_GT(GX_connection_get_server_time(handle), 0);
        }
        GX_connection_free(handle);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// Users who share a full pool don't lose their connections to each other.
TEST_F(Pool, MakesRoomByTheOneThatWaitsLongest) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 3), GXE_SUCCESS);
  const char* users[] = {"anna", "bert", "carl", "dora"};
  const auto connect = [&](const char* user) {
    GX_CONNECTION* handle = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, "kob:postgresql:host", nullptr, user, "secret", &error_,
                                   &handle),
              GXE_SUCCESS);
    return handle;
  };
  std::vector<GX_CONNECTION*> handles;
  // Three different users fill the three places, and none can be served by another's connection.
  for (int i = 0; i < 3; ++i) handles.push_back(connect(users[i]));
  // Bert is parked first though he was opened second, so removing by order of opening would pick
  // anna and fail the checks below.
  for (const int i : {1, 0, 2})
    ASSERT_EQ(GX_connection_release_to_pool(handles[i]), GXE_SUCCESS) << users[i];
  handles.push_back(connect(users[3]));
  GX_CONNPOOLINFO info{};
  ASSERT_EQ(GX_connpool_get_info(&info), GXE_SUCCESS);
  EXPECT_EQ(info.num_connections, 3);
  EXPECT_EQ(info.num_removed, 1);
  EXPECT_EQ(GX_connection_acquire_from_pool(handles[0]), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_acquire_from_pool(handles[2]), GXE_SUCCESS);
  // Dora, anna and carl now use all three places, so bert's handle can't get a new connection
  // either, as a handle could in a pool with room.
  EXPECT_EQ(GX_connection_acquire_from_pool(handles[1]), GXE_NO_POOLED_CONNECTION);
  for (GX_CONNECTION* handle : handles) GX_connection_free(handle);
}

// Nobody logs in for a place that he doesn't get.
TEST_F(Pool, IsFullBeforeAConnectionIsOpened) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  // Without this the second attempt could be answered from the remembered failure and wouldn't
  // show that the first gave its place back.
  GX_instance_set_failed_connection_cache_timeout(0);
  const ScopedVariable down("KOB_TEST_DOWN", "away");
  GX_CONNECTION* none = nullptr;
  const auto open_away = [&] {
    return GX_connection_create(nullptr, "kob:postgresql:away", nullptr, "anna", "secret", &error_,
                                &none);
  };
  for (int i = 0; i < 2; ++i) EXPECT_EQ(open_away(), GXE_DBMS_UNREACHABLE);  // which keeps no place
  ASSERT_EQ(open(), GXE_SUCCESS);
  // The host is still down, so this error shows that the place is checked before the server is
  // tried.
  EXPECT_EQ(open_away(), GXE_POOL_FULL);
  ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
  // The parked connection makes room, so the server is tried again and its own error comes back.
  EXPECT_EQ(open_away(), GXE_DBMS_UNREACHABLE);
  GX_instance_set_failed_connection_cache_timeout(5);
}

// Each request takes a connection, and parks it.
TEST_F(Pool, GivesAThreadOneTrace) {
  const kob::test::TempFolder folder;
  const ScopedVariable trace("KOBTRACELOC", folder.path().c_str());
  for (int i = 0; i < 3; ++i) {
    GX_CONNECTION* const handle = open_another();
    EXPECT_GT(GX_connection_get_server_time(handle), 0);
    ASSERT_EQ(GX_connection_release_to_pool(handle), GXE_SUCCESS);
    GX_connection_free(handle);
  }
  const auto files = std::filesystem::directory_iterator(folder.path());
  EXPECT_EQ(std::distance(begin(files), end(files)), 1);
  // Freed while in use, not parked as in the loop, so no connection is left to keep the trace
  // open.
  GX_connection_free(open_another());  // which ends it
  EXPECT_EQ(GX_trace_off(), GXE_TRACE_ALREADY_OFF);
}

// --- Servers that are down ---

class DownServers : public StandIn {
 protected:
  // The timeout holds for the whole process, so it is set before SetUp and put back after
  // TearDown. Zero lets a server be tried again at once: HaveStandbys needs "one" right after a
  // case in which it was down.
  DownServers() { GX_instance_set_failed_connection_cache_timeout(0); }
  ~DownServers() override { GX_instance_set_failed_connection_cache_timeout(5); }
};

TEST_F(DownServers, AreNotTriedAgainAtOnce) {
  GX_instance_set_failed_connection_cache_timeout(60);
  {
    const ScopedVariable down("KOB_TEST_DOWN", "away");
    EXPECT_EQ(open("kob:postgresql:away"), GXE_DBMS_UNREACHABLE);
  }
  // It is there again, but nobody asks.
  EXPECT_EQ(open("KOB:postgresql:AWAY"), GXE_DBMS_UNREACHABLE);
  // A remembered failure has to fill in the error just as a real one does.
  EXPECT_EQ(error_.kob_error, GXE_DBMS_UNREACHABLE);
  EXPECT_STREQ(error_.err_msg1, "Failure to access the DBMS server");
  ASSERT_EQ(open("kob:postgresql:other"), GXE_SUCCESS);
  GX_connection_free(handle_);
  GX_instance_set_failed_connection_cache_timeout(0);
  EXPECT_EQ(open("kob:postgresql:away"), GXE_SUCCESS);
}

// A program that goes over to its standby by PGHOST.
TEST_F(DownServers, AreThoseOfTheirEnvironment) {
  GX_instance_set_failed_connection_cache_timeout(60);
  const ScopedVariable down("KOB_TEST_DOWN", "one");
  // In the second round the failure of "one" is already remembered under the same instance string,
  // and "two" must open nevertheless.
  for (int i = 0; i < 2; ++i) {
    const ScopedVariable first("PGHOST", "one");
    EXPECT_EQ(open("kob:postgresql:"), GXE_DBMS_UNREACHABLE);
    const ScopedVariable standby("PGHOST", "two");
    EXPECT_EQ(open("kob:postgresql:"), GXE_SUCCESS);
    GX_connection_free(handle_);
    handle_ = nullptr;
  }
}

TEST_F(DownServers, HaveStandbys) {
  const kob::test::TempFolder folder;
  folder.write("dsconnections.lst",
               "p = SERVER=\"one,two,three\";INSTANCE=\"kob:postgresql:one\"\n");
  const ScopedVariable list("DATASOURCEDIR", folder.path().c_str());
  const struct {
    // The standby word starts at the second server and comes to the first last: with "two" down it
    // is "three", with "two three" down it is "one".
    const char *down, *answers;
  } cases[] = {
      {nullptr, "two"}, {"two", "three"}, {"two three", "one"}, {"one two three", nullptr}};
  for (const auto& c : cases) {
    const ScopedVariable down("KOB_TEST_DOWN", c.down);
    const int32_t status = open("DSID=p", "use_standby");
    if (!c.answers) {
      EXPECT_EQ(status, GXE_DBMS_UNREACHABLE);
      EXPECT_EQ(handle_, nullptr);
      continue;
    }
    ASSERT_EQ(status, GXE_SUCCESS) << c.answers;
    EXPECT_EQ(host(), c.answers);
    GX_connection_free(handle_);
  }
  // Without the word it is the first of the list's own instance string.
  ASSERT_EQ(open("DSID=p"), GXE_SUCCESS);
  EXPECT_EQ(host(), "one");
}

// --- Settings ---

TEST_F(StandIn, SettingsOfPostgresqlAreForOneConnection) {
  const ScopedVariable database("PGDATABASE", "usual");
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([i] {
      const std::string own = i % 2 ? "db" + std::to_string(i) : "usual";
      // Thread 3 asks for "kob:postgresql:h;PGDATABASE=db3" and expects "POSTGRESQL h/db3"; thread
      // 4 names no database and expects "POSTGRESQL h/usual". A setting that leaked into the
      // common environment would turn up in a neighbour's answer.
      const std::string instance = "kob:postgresql:h" + (i % 2 ? ";PGDATABASE=" + own : "");
      for (int n = 0; n < 10; ++n) {
        GX_ERROR_A error;
        GX_RELEASE_A release{};
        GX_CONNECTION* handle = nullptr;
        ASSERT_EQ(GX_connection_create(nullptr, instance.c_str(), nullptr, "anna", nullptr, &error,
                                       &handle),
                  GXE_SUCCESS);
        EXPECT_EQ(GX_connection_get_release(handle, &release), GXE_SUCCESS);
        EXPECT_EQ(std::string(release.desc), "POSTGRESQL h/" + own);
        GX_connection_free(handle);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_STREQ(getenv("PGDATABASE"), "usual");
  ASSERT_EQ(open("kob:postgresql:h;PGPASSWORD=x"), GXE_SUCCESS);
  EXPECT_EQ(getenv("PGPASSWORD"), nullptr);
}

// Runs in a process of its own, see below.
TEST_F(StandIn, DISABLED_OfACallerWithOtherRights) {
  setenv("PGHOST", "evil", 1);  // as it came
  // An empty host means that the caller's PGHOST wasn't used.
  bool is_right = open("kob:postgresql:") == GXE_SUCCESS && host().empty();
  GX_connection_free(handle_);
  is_right &= getenv("PGHOST") && getenv("HOME");  // they are back
  // A value that the program sets itself after the start does count, unlike the one it was started
  // with.
  const ScopedVariable own("PGHOST", "own");
  is_right &= open("kob:postgresql:") == GXE_SUCCESS && host() == "own";
  GX_connection_free(handle_);
  // Leaves at once with a number that the test runner doesn't return by itself, so the parent can
  // tell this result from a run in which no test matched the filter.
  _exit(is_right ? 42 : 1);
}

// Who starts a setuid program doesn't choose who gets its password.
TEST_F(StandIn, VariablesOfACallerWithOtherRightsAreNone) {
  if (getuid() != 0) GTEST_SKIP() << "only root can be several users";
  // The changed variables and user ids stay in the child; the parent goes on with its own.
  const pid_t child = fork();
  if (child == 0) {
    setenv("PGHOST", "evil", 1);
    setenv("HOME", "/evil", 1);
    unsetenv("DUZEDAR");  // which it sets by itself
    // A program that starts with the rights of another user than its caller's.
    if (setreuid(12345, 0) == 0)
      execl("/proc/self/exe", "pool_test", "--gtest_also_run_disabled_tests",
            "--gtest_filter=*OfACallerWithOtherRights", nullptr);
    // Reached only if changing the user or starting the program failed. It also keeps the child
    // from running the rest of the parent's tests.
    _exit(2);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(WEXITSTATUS(status), 42);
}

// --- Descriptions ---

TEST_F(StandIn, ADescriptionOpensAConnection) {
  GX_ERROR error{};
  kob::test::ConnectionInfo info(u"kob:postgresql:host");
  info.set(GX_CONNECTION_INFO_USER_NAME, u"anna");
  info.set(GX_CONNECTION_INFO_PASSWORD, u"secret");
  ASSERT_EQ(GX_connection_create_extendedW(info.handle(), &error, &handle_), GXE_SUCCESS);
  EXPECT_EQ(host(), "host");
  GX_CONNECTION* none = nullptr;
  // A missing description and a missing error structure have different codes, and neither call may
  // touch the handle.
  EXPECT_EQ(GX_connection_create_extendedW(nullptr, &error, &none), GXE_NOT_INITIALIZED);
  EXPECT_EQ(GX_connection_create_extendedW(info.handle(), nullptr, &none), GXE_NULL_POINTER);
  EXPECT_EQ(none, nullptr);
}

}  // namespace
