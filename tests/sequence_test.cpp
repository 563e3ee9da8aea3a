// Sequences: what they count, what becomes of numbers when work is undone, and several processes
// that draw from one.
#include "kob/sequence.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>

#include "tests/support/store.h"

namespace {

// Draws numbers from sequences through the library's C interface and checks what each call gives
// back, and that no number comes twice after a rollback, a reopening or a killed process. SetUp
// makes the sequence parcels, which begins at 10 in steps of 1, so the literal numbers in the
// tests follow from that and from the draws before them. Most tests use the connection of the
// fixture; the one with processes closes it before it forks, and each child opens its own.
// Reopening keeps the store, so parcels goes on where it was.
class Sequences : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(GX_sequence_create64(handle_, u"parcels", 10, 1), 0);
  }
  // Calls the base class and not the SetUp above, which would try to create parcels a second time
  // and fail, because the store still has it.
  void open_again() { Store::SetUp(); }
  // Expects rather than asserts, because gtest's ASSERT macros can't stand in a function that
  // returns a value. The -1 shows up in the caller's comparison if nothing was written.
  static int64_t draw(GX_CONNECTION* handle) {
    int64_t number = -1;
    EXPECT_EQ(GX_sequence_get_nextval64(handle, u"parcels", &number), 0);
    return number;
  }
  int64_t draw() { return draw(handle_); }
};

TEST_F(Sequences, CountFromTheirStartInTheirSteps) {
  int64_t number = 0, next = 0, start = 0;
  int32_t step = 0, exists = -1, narrow = 0;
  // SetUp has made parcels in small letters, so this clash shows that names are compared without
  // regard to case.
  EXPECT_EQ(GX_sequence_create64(handle_, u"PARCELS", 1, 1), GXE_SEQUENCE_EXISTS);
  EXPECT_EQ(GX_sequence_create64(handle_, u"", 1, 1), GXE_INVALID_PARAMETER);
  // Steps of 5 from here give INT64_MAX - 12, - 7 and - 2; the next would be INT64_MAX + 3, which
  // no int64_t holds. The quotes in the name must survive the way into SQL.
  ASSERT_EQ(GX_sequence_create64(handle_, u"o'neil \"x\"", INT64_MAX - 12, 5), 0);
  ASSERT_EQ(GX_sequence_get_nextval64(handle_, u"o'neil \"x\"", &number), 0);
  EXPECT_EQ(number, INT64_MAX - 12);
  // The number is too large for 32 bits but is drawn all the same: INT64_MAX - 7 is spent here,
  // which is why only one more can follow.
  EXPECT_EQ(GX_sequence_get_nextval(handle_, u"o'neil \"x\"", &narrow), GXE_OVERFLOW_32BIT);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
  EXPECT_EQ(error.kob_error, GXE_OVERFLOW_32BIT);
  // PostgreSQL gives the last number, too.
  if (!kob::test::TestStore::is_sqlite())
    EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"o'neil \"x\"", &number), 0);
  EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"o'neil \"x\"", &number), GXE_NUMERIC_OVERFLOW);

  EXPECT_EQ(draw(), 10);
  EXPECT_EQ(draw(), 11);
  // Asking for the state draws nothing: after 10 and 11 it names 12 as the next number, and the
  // start is still 10.
  ASSERT_EQ(GX_sequence_get_info64(handle_, u"parcels", &next, &step, &start), 0);
  EXPECT_EQ(std::tuple(next, step, start), std::tuple(12, 1, 10));
  // The first draw after a reset gives the new start itself, and the step counts from there: 5,
  // then 8.
  ASSERT_EQ(GX_sequence_reset(handle_, u"parcels", 5, 3), 0);
  EXPECT_EQ(draw(), 5);
  EXPECT_EQ(draw(), 8);
  ASSERT_EQ(GX_sequence_delete(handle_, u"parcels"), 0);
  EXPECT_EQ(GX_sequence_exists(handle_, u"parcels", &exists), 0);
  EXPECT_EQ(exists, 0);
  EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"parcels", &number), GXE_SEQUENCE_NOT_FOUND);
  // Resetting a sequence that was deleted doesn't bring it back.
  EXPECT_EQ(GX_sequence_reset64(handle_, u"parcels", 1, 1), GXE_SEQUENCE_NOT_FOUND);
}

// PostgreSQL would cut a name that is too long. The server has sequences there, too.
TEST_F(Sequences, OfPostgresqlHaveItsNames) {
  if (kob::test::TestStore::is_sqlite()) return;
  // 63 characters are the longest name that is taken; one more is refused instead of being
  // shortened to a name that might belong to another sequence.
  EXPECT_EQ(GX_sequence_create64(handle_, std::u16string(63, u'n').c_str(), 1, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_sequence_create64(handle_, std::u16string(64, u'n').c_str(), 1, 1),
            GXE_INVALID_PARAMETER);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_TRUE(std::string(error.err_msg1).starts_with("PostgreSQL has no names of more than 63"));

  ASSERT_EQ(run("CREATE TABLE towns (id integer)"), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"towns"), GXE_SUCCESS);
  const char16_t* own = u"kob_store.kob_layers_layer_id_seq";
  // Proves that the sequence is really there, so that the "not found" below comes from the library
  // hiding it and not from its absence.
  ASSERT_EQ(number("SELECT count(*) FROM pg_sequences WHERE schemaname = 'kob_store' AND "
                   "sequencename = 'kob_layers_layer_id_seq'"),
            1);
  int64_t next = 0;
  EXPECT_EQ(GX_sequence_get_nextval64(handle_, own, &next), GXE_SEQUENCE_NOT_FOUND);
  EXPECT_EQ(GX_sequence_reset64(handle_, own, 1, 1), GXE_SEQUENCE_NOT_FOUND);
  EXPECT_EQ(GX_sequence_create64(handle_, u"kob_store.mine", 1, 1), GXE_INVALID_PARAMETER);
}

// The usual grant on a sequence is the right to draw from it, not to read it.
TEST_F(Sequences, OfPostgresqlAreDrawnFromByWhoMayUseThem) {
  if (kob::test::TestStore::is_sqlite()) return;
  // Roles belong to the whole PostgreSQL server and not to one database, so the name of the
  // database keeps those of different stores apart.
  const std::string user = "user_of_" + store_.database();
  store_.psql("CREATE ROLE " + user + " LOGIN; GRANT USAGE ON SEQUENCE parcels TO " + user);
  GX_CONNECTION* other = new_connection(user);
  int32_t exists = 0, step = 0;
  int64_t next = 0, start = 0;
  EXPECT_EQ(GX_sequence_exists(other, u"parcels", &exists), GXE_SUCCESS);
  EXPECT_EQ(exists, 1);
  EXPECT_EQ(draw(other), 10);
  EXPECT_EQ(GX_sequence_get_info64(other, u"parcels", &next, &step, &start), GXE_NO_PERMISSION);
  EXPECT_EQ(GX_sequence_reset64(other, u"parcels", 1, 1), GXE_NO_PERMISSION);
  GX_connection_free(other);
  // PostgreSQL doesn't drop a role that still holds privileges, so the grant on parcels has to go
  // first.
  store_.psql("DROP OWNED BY " + user + "; DROP ROLE " + user);
}

TEST_F(Sequences, NeverGiveANumberAgainWhateverIsUndone) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(draw(), 10);
  ASSERT_EQ(run("SAVEPOINT mine"), 0);
  EXPECT_EQ(draw(), 11);
  // This undoes the work since the savepoint, but 11 stays spent and the next draw gives 12.
  ASSERT_EQ(run("ROLLBACK TO mine"), 0);
  EXPECT_EQ(draw(), 12);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(draw(), 13);

  // By the application's own SQL, with a sequence that begins anew and one that is made.
  ASSERT_EQ(run("BEGIN"), 0);
  EXPECT_EQ(draw(), 14);
  ASSERT_EQ(GX_sequence_reset64(handle_, u"parcels", 1, 1), 0);
  EXPECT_EQ(draw(), 1);
  ASSERT_EQ(GX_sequence_create64(handle_, u"roads", 1, 1), 0);
  int64_t road = 0;
  EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"roads", &road), 0);
  ASSERT_EQ(run("ROLLBACK"), 0);
  // The reset to 1 is undone with the transaction, so the count is back in the old series. It goes
  // on behind 14, which was drawn before the reset, and not at 2 or at 14 again.
  EXPECT_EQ(draw(), 15);
  // The rollback has taken roads away, so it can be made again, and as a new sequence it begins at
  // 1 although its namesake had given 1.
  ASSERT_EQ(GX_sequence_create64(handle_, u"roads", 1, 1), 0);
  EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"roads", &road), 0);
  EXPECT_EQ(road, 1);

  // The last thing that this session does is undone, and the next one goes on behind it.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(draw(), 16);
  // Closes the store while the transaction that drew 16 is still open.
  Store::TearDown();
  EXPECT_FALSE(std::filesystem::exists(path_ + "-numbers"));
  open_again();
  EXPECT_EQ(draw(), 17);
}

TEST(SequenceInMemory, NeverGivesANumberAgain) {
  GX_CONNECTION* handle = nullptr;
  GX_ERROR_A error{};
  int64_t number = 0;
  ASSERT_EQ(GX_connection_create(nullptr, "kob:sqlite::memory:", nullptr, nullptr, nullptr, &error,
                                 &handle),
            0);
  // Made before the transaction begins, or the rollback would undo the sequence itself and not
  // just the draw.
  ASSERT_EQ(GX_sequence_create64(handle, u"s", 1, 1), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle), 0);
  EXPECT_EQ(GX_sequence_get_nextval64(handle, u"s", &number), 0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle), 0);
  EXPECT_EQ(GX_sequence_get_nextval64(handle, u"s", &number), 0);
  EXPECT_EQ(number, 2);
  GX_connection_free(handle);
}

// Each process writes down what it gets at once, works in transactions, undoes many of them, and is
// killed at some moment; another takes its place.
TEST_F(Sequences, AreSharedByProcessesThatRollBackAndDie) {
  constexpr int kProcesses = 4, kLives = 5;
  Store::TearDown();  // a child can't go on with what its parent has open
  // Never returns: it loops until the process is killed or a call fails. A child thus can't fall
  // through into the parent's loop and fork children of its own.
  const auto work = [&](int seed) {
    open_again();
    std::mt19937 random(seed);
    const std::string list = folder_.file("numbers" + std::to_string(seed));
    std::ofstream numbers(list);
    while (true) {
      const bool inside = random() % 4 != 0;
      if (inside && GX_connection_start_transaction(handle_)) _exit(1);
      for (auto left = inside ? random() % 100 : 1; left > 0; --left) {
        int64_t number = 0;
        if (GX_sequence_get_nextval64(handle_, u"parcels", &number)) _exit(2);
        // The flush hands the number to the system before the next draw, so a kill can't take it
        // back. Numbers of transactions that are rolled back later stay in the list, since they
        // must not come again either.
        numbers << number << std::endl;
      }
      if (inside && (random() % 2 ? GX_connection_rollback_transaction(handle_)
                                  : GX_connection_commit_transaction(handle_)))
        _exit(3);
    }
  };
  std::mt19937 random(7);
  std::vector<pid_t> children(kProcesses);
  for (int life = 0; life < kLives; ++life) {
    for (int i = 0; i < kProcesses; ++i)
      if ((children[i] = fork()) == 0) work(life * kProcesses + i);
    for (int i = 0; i < kProcesses; ++i) {
      const pid_t child = children[i];
      // It may take a while to log in.
      const std::filesystem::path list =
          folder_.file("numbers" + std::to_string(life * kProcesses + i));
      std::error_code none;
      // Waits up to about 20 seconds for the first number, so that the child is killed at work and
      // not while it starts.
      for (int wait = 0; wait < 20'000; ++wait) {
        const auto size = std::filesystem::file_size(list, none);
        if (!none && size > 0) break;
        usleep(1000);
      }
      usleep(100'000 + random() % 200'000);
      kill(child, SIGKILL);
      int state = 0;
      waitpid(child, &state, 0);
      // A child that ended by itself had a call fail; its exit code, 1 to 3, tells which.
      EXPECT_TRUE(WIFSIGNALED(state)) << WEXITSTATUS(state);
    }
  }
  std::vector<int64_t> all;
  for (int i = 0; i < kProcesses * kLives; ++i) {
    std::ifstream numbers(folder_.file("numbers" + std::to_string(i)));
    for (int64_t number; numbers >> number;) all.push_back(number);
  }
  // Without enough numbers the search for duplicates would pass while proving nothing.
  ASSERT_GT(all.size(), 100u);
  std::ranges::sort(all);
  EXPECT_EQ(std::ranges::adjacent_find(all), all.end());
  open_again();
  EXPECT_GT(draw(), all.back());
}

}  // namespace
