// Each statement that the server runs for a call fails once, and memory and the disk end at many
// places. The call is done whole or not at all, and its status says which; a question that fails is
// never taken for "there is none".
#include "tests/support/failing_statements.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <span>

#include "kob/archive.h"
#include "kob/extent.h"
#include "kob/fulltext.h"
#include "kob/layer.h"
#include "kob/log_file.h"
#include "kob/table_upkeep.h"
#include "tests/support/parcels.h"

// Nobody turns the machine off here, and each call would wait for the disk.
extern "C" {
// Default visibility puts this name in the program's dynamic symbol table, where a shared
// library's calls find it before the one of the C library. It returns 0, so the caller takes its
// data for written and goes on.
__attribute__((visibility("default"))) int fsync(int) {
  return 0;
}
__attribute__((visibility("default"))) int fdatasync(int) {
  return 0;
}
}

namespace {

namespace fs = std::filesystem;
namespace statements = kob::test::statements;

// The fixture prepares a store once and keeps a copy of its file. It runs the call unharmed to
// learn how the content looks after it, then runs it from the same copy again and again, with the
// harm one place further each time, until the harm no longer reaches it. Connections are closed
// between the attempts, so the file can be read and replaced.
class FailingStatements : public kob::test::Parcels {
 protected:
  // Both functions go through members of the fixture, as each attempt opens a new connection: a
  // handle kept from prepare would be stale in run.
  struct Call {
    const char* name;
    int32_t status;                 // when nothing fails
    std::function<void()> prepare;  // the store, before the first attempt
    std::function<int32_t()> run;
    bool in_portions = false;  // what is done of it is sound, and the next call does the rest
  };

  // All that is in the store but for the time of the day, and for counters: a number that was given
  // out is not given again.
  std::string content() {
    // SQLite reads the file here through a connection of its own, not the library's, so the caller
    // must have closed the store first.
    std::string all;
    sqlite3* file = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    // If the SQL can't be prepared, the statement stays null, stepping it gives no row, and the
    // failed expectation shows the text.
    const auto ask = [&](const std::string& sql, auto&& take) {
      sqlite3_stmt* row = nullptr;
      EXPECT_EQ(sqlite3_prepare_v2(file, sql.c_str(), -1, &row, nullptr), SQLITE_OK) << sql;
      while (sqlite3_step(row) == SQLITE_ROW) take(row);
      sqlite3_finalize(row);
    };
    const auto text = [](sqlite3_stmt* row, int column) {
      // SQLite gives a null pointer for NULL, from which no string may be made. The word keeps
      // NULL apart from an empty text.
      const auto* start = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
      return std::string(start ? start : "NULL");
    };
    std::vector<std::string> tables;
    // The third column is 1 for the tables whose rows are read. Virtual tables and the three named
    // ones give their definition only. The order by name makes the result independent of the order
    // in which things were created.
    ask("SELECT name, sql, type = 'table' AND sql NOT LIKE 'CREATE VIRTUAL%' AND name NOT IN "
        "('sqlite_sequence', 'kob_clock', 'kob_changes') FROM sqlite_schema ORDER BY name",
        [&](sqlite3_stmt* row) {
          // The definition of everything counts, so an index or trigger left behind is a
          // difference too. Indexes that SQLite makes by itself have no SQL and give "NULL".
          all += text(row, 1) + "\n";
          if (sqlite3_column_int(row, 2)) tables.push_back(text(row, 0));
        });
    for (const std::string& table : tables) {
      all += table + ":\n";
      // There is no ORDER BY, so the same rows in another order of the scan are a difference as
      // well.
      ask("SELECT * FROM \"" + table + "\"", [&](sqlite3_stmt* row) {
        for (int i = 0; i < sqlite3_column_count(row); ++i) {
          // Two attempts run at different moments, so numbers in these ranges all become "now":
          // 1800000000 gives "now|", while 77 gives "77|". Texts that begin with such a number are
          // replaced too. Values that a test stores should stay outside these ranges, or a wrong
          // one would go unseen.
          const double number = sqlite3_column_double(row, i);
          const bool is_moment = (number > 1.7e9 && number < 2.2e9) ||
                                 (number > 2.4e6 && number < 2.5e6) ||
                                 (number < -5e15 && number > -6e15);  // of an entry of a branch
          all += (is_moment ? "now" : text(row, i)) + "|";
        }
        all += "\n";
      });
    }
    // A sound file gives the one row "ok"; otherwise there are rows that tell of damage, and these
    // fail the test.
    ask("PRAGMA integrity_check", [&](sqlite3_stmt* row) { EXPECT_EQ(text(row, 0), "ok"); });
    sqlite3_close(file);
    return all;
  }
  // The first line that is another one.
  static std::string difference(const std::string& a, const std::string& b) {
    // If one text is the beginning of the other, only one of the iterators is at its end, and that
    // is still a difference.
    const auto differs = std::ranges::mismatch(a, b);
    if (differs.in1 == a.end() && differs.in2 == b.end()) return "";
    // Up to the difference both texts are the same, so the start of the line found in one holds
    // for the other. For "x\n12|\n" and "x\n13|\n" they differ at 3, the line break before is at
    // 1, and the line starts at 2. Without a break before it, npos + 1 is 0, the start of the
    // text.
    const size_t start = a.rfind('\n', differs.in1 - a.begin()) + 1;
    return a.substr(start, a.find('\n', start) - start) + " instead of " +
           b.substr(start, b.find('\n', start) - start);
  }
  void restore(const std::string& from) {
    // A write-ahead log left by the last attempt would be applied to the copied file, so the files
    // beside it go first. It is no error if one isn't there.
    for (const char* ending : {"-wal", "-shm", "-sessions", "-locks", "-numbers"})
      fs::remove(path_ + ending);
    fs::copy_file(from, path_, fs::copy_options::overwrite_existing);
  }

  // Before the library, which would have SQLite count no memory.
  [[maybe_unused]] static inline const int counts_memory_ = sqlite3_initialize();

  // What goes wrong during a call, at one place after the other.
  enum Harm { kNone, kRefused, kStopped, kNoMemory, kNoRoom };
  // Indexed by Harm, so both must keep the same order.
  static constexpr const char* kHarms[] = {"nothing", "refused", "stopped", "memory", "room"};
  // The place is the number of the statement that fails, counted from 1, or how far the limit for
  // memory or pages lies above what is in use. It must be called with the connection open.
  void begin_harm(Harm harm, long place) {
    constexpr int64_t kBytes = 10'000;
    statements::how = harm == kStopped ? statements::How::kStopped : statements::How::kRefused;
    // For the limits of memory and room no statement is chosen, and 0 is the number of none, as
    // places start at 1.
    statements::fails_at = harm == kRefused || harm == kStopped ? place : 0;
    if (harm == kNoRoom) {
      // With pages of 4096 bytes a file of 409600 has 100: place 1 allows 100, so the file can't
      // grow at all, and place 3 allows 102. SQLite keeps this limit for the connection and not in
      // the file, so it ends with the attempt.
      const int64_t pages = static_cast<int64_t>(fs::file_size(path_)) / 4096 + place - 1;
      EXPECT_EQ(run(("PRAGMA max_page_count = " + std::to_string(pages)).c_str()), 0);
    }
    statements::count = 0;
    statements::is_within_call = true;
    // This comes last, so that nothing of the preparation runs into the limit. Place 1 leaves
    // 10,000 bytes above what SQLite holds now, place 2 leaves 20,000.
    if (harm == kNoMemory) sqlite3_hard_heap_limit64(sqlite3_memory_used() + place * kBytes);
  }
  // The count stays as it is, since try_each_harm reads it afterwards to see whether the place was
  // reached.
  static void end_harm() {
    statements::is_within_call = false;
    sqlite3_hard_heap_limit64(0);
  }

  // A call can succeed and its transaction still fail to commit; then nothing of it may be in the
  // store. Without a transaction, committed stays 0.
  struct Result {
    int32_t status, committed;
    bool is_done() const { return !status && !committed; }
  };
  // With a connection of its own.
  Result attempt(const Call& call, Harm harm = kNone, long place = 0) {
    // Within the client's transaction, which goes on, or without one, where each statement behind
    // the harm could be committed by itself.
    const bool in_transaction = harm == kRefused || harm == kNoMemory;
    // Named with its class, so that no override in a derived fixture runs and changes the store
    // that restore has put there.
    kob::test::Store::SetUp();
    // Begun before the harm, so that the start of the transaction is neither counted nor refused.
    if (in_transaction) EXPECT_EQ(GX_connection_start_transaction(handle_), 0);
    begin_harm(harm, place);
    Result result{call.run(), 0};
    end_harm();
    // Committed even if the call has failed, as a client might do. What a failed call has left
    // undone within the transaction gets into the file this way, and content() shows it.
    if (in_transaction) result.committed = GX_connection_commit_transaction(handle_);
    kob::test::Store::TearDown();
    return result;
  }

  // Needs the open store of the fixture and leaves one open, with the content that prepare made.
  void try_each_harm(const Call& call) {
    SCOPED_TRACE(call.name);
    ASSERT_NO_FATAL_FAILURE(call.prepare());
    kob::test::Store::TearDown();
    const std::string template_path = path_ + ".before", before = content();
    fs::copy_file(path_, template_path, fs::copy_options::overwrite_existing);
    EXPECT_EQ(attempt(call).status, call.status);
    const std::string after = content();
    // A call that should succeed must change something, and one that should be refused must not.
    // Otherwise "before" and "after" could not be told apart below, and the checks would prove
    // nothing.
    EXPECT_EQ(after == before, call.status != 0);
    for (const Harm harm : {kRefused, kStopped, kNoMemory, kNoRoom}) {
      bool is_harmed = true;
      // The first failure ends the search, as the places behind it would mostly repeat it.
      for (long place = 1; is_harmed && !HasFailure(); ++place) {
        SCOPED_TRACE(kHarms[harm] + std::string(" at ") + std::to_string(place));
        restore(template_path);
        const Result result = attempt(call, harm, place);
        // A call of three statements is harmed at places 1 to 3; at 4 the count is still 3, which
        // ends the loop after a last check of an unharmed run. Memory and room have no such count,
        // so there the loop ends with the first place at which the outcome is the expected one.
        is_harmed = harm == kRefused || harm == kStopped
                        ? statements::count >= place
                        : result.status != call.status || result.committed;
        // Here the content may lie between before and after. A second attempt without harm has to
        // lead to the same end. It counts anew, which is why is_harmed is worked out above.
        if (call.in_portions && result.status && !result.committed) {
          EXPECT_TRUE(attempt(call).is_done());
          EXPECT_EQ(difference(content(), after), "") << result.status;
          continue;
        }
        // Status 0 from both the call and the commit promises the whole change, and anything else
        // promises none of it.
        EXPECT_EQ(difference(content(), result.is_done() ? after : before), "")
            << result.status << ", committed " << result.committed;
        // A call that has to be refused asks the store for the reason. If that question fails, a
        // status of 0 would mean that the failure was taken for "no reason found".
        if (call.status) EXPECT_NE(result.status, 0);
      }
    }
    // The fixture's own TearDown, which runs next, finds an open store again.
    restore(template_path);
    kob::test::Store::SetUp();
  }

  // A call of a row, each of which finds what those before it have prepared.
  void try_each_harm(std::span<const Call> calls, size_t place) {
    // Only prepare of the earlier calls runs, never their run. So an entry that builds on the
    // result of an earlier call has to make it in its own prepare, as "add a column with a
    // history" makes the archive once more.
    for (const Call& before : calls.first(place)) ASSERT_NO_FATAL_FAILURE(before.prepare());
    try_each_harm(calls[place]);
  }

  // A closed state in which no row was changed.
  int64_t closed(int64_t parent) {
    const int64_t id = edit(parent);
    EXPECT_EQ(GX_state_close64(handle_, id), 0);
    return id;
  }
  // Only the last call gets the connection, so only its status is handed on; the setters must
  // succeed even while the harm lasts.
  int32_t make_archive() {
    GX_ARCHIVEINFO* archive = nullptr;
    EXPECT_EQ(GX_archiveinfo_create(&archive), 0);
    EXPECT_EQ(GX_archiveinfo_set_archiving_table(archive, "parcels"), 0);
    EXPECT_EQ(GX_archiveinfo_set_history_table(archive, "parcels_past"), 0);
    EXPECT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), 0);
    EXPECT_EQ(GX_archiveinfo_set_rowid_column(archive, "entry"), 0);
    const int32_t status = GX_archive_create(handle_, archive);
    GX_archiveinfo_free(archive);
    return status;
  }

  // Persistent, because the connection that writes it is closed before the first attempt, and the
  // call finds the log by its name from another one.
  void make_log(const char* name, const std::vector<int64_t>& ids) {
    char table[420] = "parcels";
    int32_t log = 0;
    EXPECT_EQ(GX_log_open(handle_, name, table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
    EXPECT_EQ(GX_log_add_id_list64(handle_, log, static_cast<int64_t>(ids.size()), ids.data()), 0);
    EXPECT_EQ(GX_log_close(handle_, log), 0);
  }
  // Asking for the layer runs under the harm too, so its status is passed on and not expected to
  // be 0. The two structures are freed on each way out.
  int32_t move_to_other_grid() {
    GX_LAYERINFO* layer = nullptr;
    GX_COORDREF* plane = nullptr;
    EXPECT_EQ(GX_layerinfo_create(nullptr, &layer), 0);
    EXPECT_EQ(GX_coordref_create(&plane), 0);
    EXPECT_EQ(GX_coordref_set_xy(plane, -100, -100, 100), 0);
    int32_t status = GX_layer_get_info(handle_, "parcels", "place", layer);
    if (!status) status = GX_layerinfo_set_coordref(layer, plane);
    if (!status) status = GX_layer_alter(handle_, layer);
    GX_coordref_free(plane);
    GX_layerinfo_free(layer);
    return status;
  }
  int32_t index_words() {
    const WChar* columns[] = {u"words"};
    GX_FULLTEXTINDEXINFO* index = nullptr;
    EXPECT_EQ(GX_fulltextindexinfo_create(&index), 0);
    EXPECT_EQ(GX_fulltextindexinfo_set_index_name(index, u"by_words"), 0);
    EXPECT_EQ(GX_fulltextindexinfo_set_columns(index, 1, columns), 0);
    const int32_t status = GX_table_create_fulltext_index_with_info(handle_, u"notes", index);
    GX_fulltextindexinfo_free(index);
    return status;
  }

  // Set by prepare and read by run, also by that of a later entry, so they live in the fixture and
  // not in a lambda.
  int64_t first_ = 0, second_ = 0;
  int32_t row_ = 0;
};

// Each call is a test of its own, so that they can run beside each other.
class OneFailingStatement : public FailingStatements, public testing::WithParamInterface<size_t> {};

// A class of its own gives these calls their own range of parameters.
class RefusedStatement : public OneFailingStatement {};
TEST_P(RefusedStatement, LetsNothingPass) {
  // Both states change the same row, each starting from state 0 and with another value, so the
  // merge finds a conflict. The later entries use the two states as well.
  const auto edit_twice = [&] {
    row_ = insert(0, {1, 10});
    give_versions();
    first_ = edit(0);
    EXPECT_EQ(update(first_, row_, {2, 20}), 0);
    EXPECT_EQ(GX_state_close64(handle_, first_), 0);
    second_ = edit(0);
    EXPECT_EQ(update(second_, row_, {3, 30}), 0);
    EXPECT_EQ(GX_state_close64(handle_, second_), 0);
  };
  const auto nothing = [] {};
  const Call calls[] = {
      {"merge", GXE_ROWS_UPDATED_SINCE_RECONCILE, edit_twice,
       [&] { return GX_state_merge64(handle_, first_, second_, state_); }},
      {"delete a state with a child", GXE_STATE_HAS_CHILDREN, [&] { closed(first_); },
       [&] { return GX_state_delete64(handle_, first_); }},
      {"delete a state of a version", GXE_STATE_USED_BY_VERSION,
       [&] { make_version("work", second_); }, [&] { return GX_state_delete64(handle_, second_); }},
      {"delete a version with a child", GXE_VERSION_HAS_CHILDREN,
       [&] {
         // "work" exists already, made by the entry before. The parent is put into version_ before
         // make_version uses it.
         GX_versioninfo_set_parent_name(version_, "work");
         make_version("child", second_);
       },
       [&] { return GX_version_delete(handle_, "work"); }},
      {"take versions", GXE_DELTA_TABLES_NOT_EMPTY, nothing,
       [&] {
         // The edits in the two states are still there, so the table can't give up its versions.
         // They come from the first entry, and nothing more has to be prepared.
         GX_reginfo_set_multiversion(registration_, 0);
         return GX_registration_alter(handle_, registration_);
       }},
  };
  try_each_harm(calls, GetParam());
}
// The end is excluded: 0 to 4 for five calls. It must grow with the array, or a new entry would
// not be tried.
INSTANTIATE_TEST_SUITE_P(Each, RefusedStatement, testing::Range<size_t>(0, 5));

// The entries form a row in which each finds the store as all prepares before it have left it, so
// neither their order nor the removal of one is free of consequences.
class FollowingStatement : public OneFailingStatement {};
TEST_P(FollowingStatement, LeavesNothingHalfDone) {
  const auto nothing = [] {};
  const Call calls[] = {
      {"insert", 0,
       [&] {
         // The row is needed by later entries too: without it the truncations would change
         // nothing, and "move DEFAULT" and "tidy" would have no row to update.
         row_ = insert(0, {1, 10});
       },
       [&] { return run("INSERT INTO parcels (id, n) VALUES (77, 2)"); }},
      {"rename", 0, nothing, [&] { return GX_table_rename(handle_, "parcels", "plots"); }},
      {"truncate", 0, nothing, [&] { return GX_table_truncate(handle_, "parcels"); }},
      {"archive", 0, nothing, [&] { return make_archive(); }},
      {"add a column with a history", 0, [&] { EXPECT_EQ(make_archive(), 0); },
       [&] { return run("ALTER TABLE parcels ADD COLUMN height int32 DEFAULT 3"); }},
      {"drop one", 0,
       [&] { EXPECT_EQ(run("ALTER TABLE parcels ADD COLUMN height int32 DEFAULT 3"), 0); },
       [&] { return run("ALTER TABLE parcels DROP COLUMN height"); }},
      {"truncate with a history", 0, nothing,
       [&] { return GX_table_nva_truncate(handle_, u"parcels", nullptr); }},
      {"alter a version", 0,
       [&] {
         ASSERT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
         give_versions();
         make_version("work", 0);
       },
       [&] {
         // The new text differs from what is stored, so that a successful call can be seen in the
         // content.
         GX_versioninfo_set_description(version_, "description 311");
         return GX_version_alter(handle_, version_);
       }},
      {"move DEFAULT with a history", 0,
       [&] {
         first_ = edit(0);
         EXPECT_EQ(update(first_, row_, {5, 50}), 0);
         EXPECT_EQ(GX_state_close64(handle_, first_), 0);
         ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
       },
       [&] {
         // A copy, so that each attempt hands over the version as prepare has read it, whatever
         // the call writes into it.
         GX_VERSIONINFO version = *version_;
         return GX_version_change_state64(handle_, &version, first_);
       }},
      {"tidy", 0,
       [&] {
         EXPECT_EQ(GX_version_delete(handle_, "work"), 0);  // it needs the base as it is
         const int64_t state = edit(0);
         EXPECT_EQ(update(state, row_, {2, 20}), 0);
         EXPECT_EQ(GX_state_close64(handle_, state), 0);
         ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
         // DEFAULT now stands at the new state, and no version uses the state first_ of the entry
         // before, so there is something to tidy.
         ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
       },
       [&] { return GX_state_compress_tree(handle_); }, true},
  };
  try_each_harm(calls, GetParam());
}
INSTANTIATE_TEST_SUITE_P(Each, FollowingStatement, testing::Range<size_t>(0, 10));

// These want different tables.
TEST_P(OneFailingStatement, LeavesNothingHalfDone) {
  const auto nothing = [] {};
  const Call calls[] = {
      {"move a layer to another grid", 0,
       [&] {
         insert(0, {1, 10});
       },
       [&] { return move_to_other_grid(); }},
      {"delete a row", 0,
       [&] {
         row_ = insert(0, {1, 10});
       },
       [&] { return remove(0, row_); }},
      {"delete one at a state", 0,
       [&] {
         row_ = insert(0, {1, 10});
         give_versions();
         first_ = edit(0);
       },
       [&] { return remove(first_, row_); }},
      {"store an extent", 0, nothing,
       [&] {
         const GX_ENVELOPE extent{1, 2, 3, 4};
         const double heights[4] = {0, 1, 0, 1};
         return GX_table_set_stored_spatial_extent(handle_, u"parcels", u"place", &extent, heights);
       }},
      {"combine logs", 0,
       [&] {
         make_log("a", {1, 2});
         make_log("b", {2, 3});
       },
       [&] {
         // The logs hold {1, 2} and {2, 3}, so their union has 3 entries, and the call gives that
         // number instead of a status. Another count must not pass for success: 2 becomes -1,
         // while a negative status such as -5 stays what it is.
         const int64_t count = GX_log_combine64(handle_, "a", "b", "b", GX_LOGFILE_UNION);
         return count == 3 ? 0 : static_cast<int32_t>(std::min<int64_t>(count, -1));
       }},
      {"index words", 0,
       [&] { EXPECT_EQ(run("CREATE TABLE notes (id INTEGER PRIMARY KEY, words clob)"), 0); },
       [&] { return index_words(); }},
      {"edit the default branch", 0,
       [&] {
         row_ = insert(0, {1, 10});
         // Turned on after the insert, so the update meets a row that was there before the table
         // had branches.
         GX_reginfo_set_multibranch(registration_, 1);
         ASSERT_EQ(GX_registration_alter(handle_, registration_), 0);
       },
       [&] {
         return update(0, row_, {2, 20});
       }},
      {"merge", 0,
       [&] {
         give_versions();
         // Two states beside each other without edits, so that this merge has no conflict, unlike
         // the one of RefusedStatement.
         first_ = closed(0);
         second_ = closed(0);
       },
       [&] { return GX_state_merge64(handle_, first_, second_, state_); }},
  };
  // Only the chosen entry is prepared, so these calls are independent of each other.
  try_each_harm(calls[GetParam()]);
}
INSTANTIATE_TEST_SUITE_P(Each, OneFailingStatement, testing::Range<size_t>(0, 8));

// As many descriptors as a process may have, until this object ends.
class NoDescriptors {
 public:
  // dup gives the lowest free number, and the soft limit is set to it. If 0 to 6 are open, first
  // is 7 and the limit 7: all numbers below are taken and none above is allowed, so the next open
  // fails. What is open stays usable. Only the soft limit changes, so the destructor may raise it
  // again.
  NoDescriptors() {
    getrlimit(RLIMIT_NOFILE, &before_);
    const int first = dup(0);
    close(first);
    rlimit none = before_;
    none.rlim_cur = static_cast<rlim_t>(first);
    EXPECT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  }
  ~NoDescriptors() { setrlimit(RLIMIT_NOFILE, &before_); }
  NoDescriptors(const NoDescriptors&) = delete;

 private:
  rlimit before_{};
};

// That they can't be looked at doesn't mean that there are none.
TEST_F(FailingStatements, LocksThatNobodyCanSeeAreRespected) {
  give_versions();
  make_version("work", 0);
  kob::test::Store::TearDown();
  kob::test::Store::SetUp();  // who has no lock has not opened their file
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(GX_version_lock(other, "work", GX_VERSION_EXCLUSIVE_LOCK), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "work", version_), 0);
  GX_versioninfo_set_description(version_, "mine");
  const std::pair<const char*, std::function<int32_t()>> calls[] = {
      {"alter", [&] { return GX_version_alter(handle_, version_); }},
      {"move", [&] { return GX_version_change_state64(handle_, version_, 0); }},
      {"rename", [&] { return GX_version_rename(handle_, "work", "play"); }},
      {"lock", [&] { return GX_version_lock(handle_, "work", GX_VERSION_SHARED_LOCK); }},
  };
  for (const auto& [name, run] : calls) {
    SCOPED_TRACE(name);
    {
      // It ends with this block, so that the checks below and their output have descriptors again.
      const NoDescriptors none;
      EXPECT_EQ(run(), GXE_DBMS_ERROR);
    }
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
    EXPECT_NE(std::string(error.err_msg1).find("Too many open files"), std::string::npos)
        << error.err_msg1;
  }
  // With descriptors the lock is seen by all four calls, so the failures before have left no wrong
  // belief that the version is free.
  for (const auto& [name, run] : calls)
    EXPECT_EQ(run(), name == std::string("lock") ? GXE_LOCK_CONFLICT : GXE_VERSION_IN_USE) << name;
  GX_connection_free(other);
  // Without the other's lock the three changes pass. Rename has to come last of them, as the
  // others need the name "work"; the lock is left out because that name is gone by then.
  for (const auto& [name, run] : calls)
    if (name != std::string("lock")) EXPECT_EQ(run(), 0) << name;
}

TEST_F(FailingStatements, RowsAreLockedOrNot) {
  GX_CONNECTION* const other = new_connection();
  const int64_t rows[] = {1, 2, 3};
  int64_t failed = 0;
  for (const Harm harm : {kRefused, kStopped}) {
    long place = 0;
    do {
      SCOPED_TRACE(kHarms[harm] + std::string(" at ") + std::to_string(++place));
      // A new connection for each place, so that no row lock of the last round is held by it.
      kob::test::Store::TearDown();
      kob::test::Store::SetUp();
      begin_harm(harm, place);
      const int32_t status = GX_table_add_rowlocks64(handle_, "parcels", 3, rows, 0, &failed);
      const bool is_harmed = statements::count >= place;
      end_harm();
      if (is_harmed) {
        // A harmed statement need not make the call fail. Status 0 is accepted here, and what it
        // promises is checked through the other connection.
        EXPECT_TRUE(status == 0 || status == GXE_OUT_OF_SERVER_MEMORY || status == GXE_DBMS_ERROR)
            << status;
      } else {
        EXPECT_EQ(status, 0);
      }
      // Row 3 is the last of the three. If the call failed, the other connection must get it; if
      // it succeeded, the row must be locked.
      const int32_t theirs = GX_table_add_rowlocks64(other, "parcels", 1, rows + 2, 0, &failed);
      EXPECT_EQ(theirs, status ? 0 : GXE_LOCK_CONFLICT);
      if (!theirs)
        EXPECT_EQ(GX_table_remove_rowlocks64(other, "parcels", 1, rows + 2, 0, &failed), 0);
      // The session goes on.
      EXPECT_EQ(GX_table_add_rowlocks64(handle_, "parcels", 3, rows, 0, &failed), 0);
    } while (statements::count >= place && !HasFailure());
    // The last place is one behind the last statement, so 6 means that five were harmed. It guards
    // against a test that passes because nothing was counted.
    EXPECT_GT(place, 5);
  }
  GX_connection_free(other);
}

}  // namespace
