// What a table gives to its new rows, and demands of them, by DEFAULT, NOT NULL and CHECK, counts
// for rows that are edited in versions and branches, too, whoever changes it.
#include <functional>
#include <optional>

#include "tests/support/archive.h"
#include "tests/support/branches.h"

namespace {

using kob::test::Rows;

// With versions, and with branches.
class PostgresqlDemands : public kob::test::Branches, public testing::WithParamInterface<bool> {
 protected:
  void SetUp() override {
    Branches::SetUp();
    ASSERT_EQ(insert(0, {1, 10}), 1);
    ASSERT_EQ(insert(0, {2, 20}), 2);
    // Adding a column with a default fills the rows that exist, so rows 1 and 2 keep size 1. New
    // rows get no size by themselves once the default is dropped.
    store_.psql(
        "ALTER TABLE parcels ADD status varchar(20) DEFAULT 'old', ADD gone integer DEFAULT 1, ADD "
        "size integer DEFAULT 1; ALTER TABLE parcels ALTER size DROP DEFAULT");
  }
  bool has_branches() const { return GetParam(); }
  // Comes before any edit. With branches the connection works in the draft from here on and
  // edited_ stays 0; with versions edited_ is a new state on top of state 0, and draft_ stays 0.
  void begin() {
    has_branches() ? give_branches() : give_versions();
    if (has_branches())
      ASSERT_EQ(work_in(draft_ = make_branch(u"draft").branch_id), 0);
    else
      edited_ = edit(0);
  }
  // The table in which PostgreSQL keeps the edited rows of parcels, for tests that look at them or
  // change them by psql.
  std::string edits() const { return has_branches() ? "kob_b1" : "kob_v1"; }

  // The owner of the table changes it by the library, or by another program before he comes by.
  enum By { kLibrary, kPsql };
  // The result tells of the library's own statement; for kPsql it stays 0. An error is read before
  // the stream is closed, and within as_other, where the statement ran.
  int32_t change(By by, const std::string& change) {
    const std::string sql = "ALTER TABLE parcels " + change;
    if (by == kPsql) store_.psql(sql);
    int32_t status = 0;
    as_other([&] {
      if (by == kPsql) return;
      EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
      status = GX_stream_execute(stream_);
      if (status) error_ = last_stream_error();
      GX_stream_close(stream_, 1);
    });
    // The library had no part in a change by psql. A connection that is opened and freed at once
    // gives it an occasion to notice.
    if (by == kPsql) GX_connection_free(new_connection());
    return status;
  }
  std::string last_stream_error() {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
    return error.err_msg1;
  }
  // Binds the values to the columns from 1 on, an empty one as NULL, and runs what put or correct
  // has prepared. A success doesn't clear error_, which keeps the text of the last failure.
  int32_t set(const std::vector<std::optional<int32_t>>& values) {
    for (size_t i = 0; i < values.size(); ++i)
      EXPECT_EQ(GX_stream_set_integer(stream_, static_cast<int16_t>(i + 1),
                                      values[i] ? &*values[i] : nullptr),
                0);
    const int32_t status = GX_stream_execute(stream_);
    if (status) error_ = last_stream_error();
    GX_stream_close(stream_, 1);
    return status;
  }
  // A new row.
  int32_t put(std::optional<int32_t> n, std::optional<int32_t> size = 1) {
    // Status and gone are not named, so they come from the defaults of the table. Size is sent
    // even when it is empty, and then as an explicit NULL.
    const char* columns[] = {"n", "size"};
    EXPECT_EQ(see(edited_), 0);
    EXPECT_EQ(GX_stream_insert_table(stream_, "parcels", 2, columns), 0);
    return set({n, size});
  }
  int32_t correct(int32_t id, int32_t n) {
    const char* columns[] = {"n"};
    EXPECT_EQ(see(edited_), 0);
    const std::string where = "id = " + std::to_string(id);
    EXPECT_EQ(GX_stream_update_table(stream_, "parcels", 1, columns, where.c_str()), 0);
    return set({n});
  }

  int64_t edited_ = 0;
  int32_t draft_ = 0;
  std::string error_;
};

TEST_P(PostgresqlDemands, DefaultsAreThoseOfTheTable) {
  begin();
  const auto given = [&] {
    EXPECT_EQ(put(7), 0);
    // concat_ws leaves out NULLs, so a column without a default makes the text shorter: "it's new
    // 1" is status and size with no gone, and "3 1" is gone from 1 + 2 and size with no status.
    return store_.psql("SELECT concat_ws(' ', status::text, gone::text, size::text) FROM " +
                       edits() + " WHERE kob_state > 0 ORDER BY id DESC LIMIT 1");
  };
  EXPECT_EQ(given(), "old 1 1");
  EXPECT_EQ(change(kLibrary, "ALTER status SET DEFAULT 'it''s new', ALTER gone DROP DEFAULT"), 0);
  EXPECT_EQ(given(), "it's new 1");
  change(kPsql, "ALTER status DROP DEFAULT, ALTER gone SET DEFAULT 1 + 2");
  EXPECT_EQ(given(), "3 1");
}

TEST_P(PostgresqlDemands, ConditionsAreThoseOfTheTable) {
  constexpr std::string_view kMissing = "null value in column \"";
  // The rows go into the table of edits, yet the messages have to name parcels, as PostgreSQL
  // would for the table itself.
  const std::string has_no_n = std::string(kMissing) + "n\" of relation \"parcels\" violates",
                    has_no_size = std::string(kMissing) + "size\" of relation \"parcels\" violates",
                    is_large = "relation \"parcels\" violates check constraint \"small\"";
  const std::optional<int32_t> none;
  // The cases build on each other and can't be reordered. With n < 70 OR size > 5, a row of 60
  // passes; the third case changes just a default, so 80 with size 1 is still refused until small
  // is dropped.
  struct {
    const char* change;
    std::optional<int32_t> n, size;
    std::string refusal;  // empty when the row is taken
  } const cases[] = {
      {"ADD CONSTRAINT small CHECK (n < 50)", 60, 1, is_large},
      {"DROP CONSTRAINT small, ADD CONSTRAINT small CHECK (n < 70 OR size > 5)", 60, 1, ""},
      {"ALTER gone SET DEFAULT 5", 80, 1, is_large},
      {"DROP CONSTRAINT small", 80, 1, ""},
      {"ALTER n DROP NOT NULL", none, 1, ""},
      {"ADD CONSTRAINT filled CHECK (size IS NOT NULL) NOT VALID", 1, 1, ""},
      {"DROP CONSTRAINT filled, ADD length integer NOT NULL DEFAULT 3", 1, none, ""},
  };
  begin();
  EXPECT_NE(put(none), 0);
  EXPECT_NE(error_.find(has_no_n), error_.npos) << error_;
  By by = kPsql;
  for (const auto& [sql, n, size, refusal] : cases) {
    SCOPED_TRACE(sql);
    // Flips before its first use, so the library makes the first change, psql the second, and so
    // on in turn.
    EXPECT_EQ(change(by = by == kPsql ? kLibrary : kPsql, sql), 0);
    EXPECT_EQ(put(n, size) != 0, !refusal.empty()) << error_;
    if (!refusal.empty()) EXPECT_NE(error_.find(refusal), error_.npos) << error_;
  }
  // The last case left an edit without a size, which would stand in the way of SET NOT NULL. The
  // same is done at the end of each round for the row that was just put.
  store_.psql("UPDATE " + edits() + " SET size = 1");
  for (const By who : {kPsql, kLibrary}) {
    EXPECT_EQ(change(who, "ALTER size SET NOT NULL"), 0) << error_;
    EXPECT_NE(put(1, none), 0);
    EXPECT_NE(error_.find(has_no_size), error_.npos) << error_;
    EXPECT_EQ(change(who, "ALTER size DROP NOT NULL"), 0);
    EXPECT_EQ(put(1, none), 0) << error_;
    store_.psql("UPDATE " + edits() + " SET size = 1");
  }
}

// The library refuses it as PostgreSQL does for rows of the table, and tells where they are.
TEST_P(PostgresqlDemands, ConditionsWaitForEditsThatDoNotSatisfyThem) {
  begin();
  ASSERT_EQ(correct(1, 100), 0);
  ASSERT_EQ(correct(2, 200), 0);
  // A message names the place of an edit by its version, so the state needs one.
  if (!has_branches()) make_version("mine", edited_);
  const std::string place = has_branches() ? "branch \"draft\"" : "version \"",
                    add = "ADD CONSTRAINT small CHECK (n < 50)";
  EXPECT_EQ(change(kLibrary, add), GXE_DBMS_ERROR);
  EXPECT_NE(error_.find("edits of public.parcels that don't fit its columns: the condition "
                        "\"small\" is not satisfied by row 1 in " +
                        place),
            error_.npos)
      << error_;
  EXPECT_NE(error_.find("row 2 in " + place), error_.npos) << error_;
  EXPECT_EQ(put(60), 0);  // and no condition has come
  // The row with 60 was taken, and would itself violate the condition when it is added again
  // below.
  ASSERT_EQ(remove(edited_, std::stoi(store_.psql("SELECT max(id) FROM " + edits()))), 0);
  // Edits that later ones have taken the place of matter to nobody.
  if (!has_branches()) {
    // The new state follows the one with 100 and 200, and "mine" moves on to it. Those edits are
    // still stored, but the version sees the later ones made here.
    edited_ = edit(edited_);
    ASSERT_EQ(GX_versioninfo_set_name(version_, "mine"), 0);
    ASSERT_EQ(GX_version_get_info(handle_, "mine", version_), 0);
    ASSERT_EQ(GX_version_change_state64(handle_, version_, edited_), 0);
  }
  ASSERT_EQ(correct(1, 10), 0);
  ASSERT_EQ(remove(edited_, 2), 0);
  EXPECT_EQ(change(kLibrary, add), 0) << error_;
  EXPECT_NE(put(60), 0);
}

// What another program demands can't be refused. It counts from then on, and nothing is lost.
TEST_P(PostgresqlDemands, ConditionsOfOtherProgramsCountFromThenOn) {
  begin();
  ASSERT_EQ(correct(1, 100), 0);
  ASSERT_EQ(correct(2, 200), 0);
  // PostgreSQL checks the rows of parcels itself, which still have n 1 and 2, and so accepts this.
  // The edits with 100 and 200 are in a table of their own.
  change(kPsql, "ADD CONSTRAINT small CHECK (n < 50)");
  EXPECT_NE(put(60), 0);
  EXPECT_NE(correct(1, 101), 0);
  const auto seen = [&] { return has_branches() ? read_branch(draft_) : read(edited_); };
  // The refused 101 has left the earlier edit as it was, and that one can still be read although
  // it violates the condition.
  EXPECT_EQ(seen().at(1).n, 100);
  EXPECT_EQ(correct(1, 11), 0) << error_;
  EXPECT_EQ(remove(edited_, 2), 0);
  EXPECT_EQ(seen(), (Rows{{1, {11, 10}}}));
  // The former edit of row 1 is not in the way.
  if (has_branches()) {
    ASSERT_EQ(work_in(0), 0);
    GX_BRANCHINFO branch = info(draft_);
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    // Reconciling changes what is known of the branch, so its description is read anew before
    // posting.
    branch = info(draft_);
    EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0) << last_error();
  } else {
    // With versions the edits reach the table another way: DEFAULT moves to the closed state, and
    // compressing brings its rows into parcels, where the real CHECK applies to them.
    ASSERT_EQ(GX_state_close64(handle_, edited_), 0);
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    ASSERT_EQ(GX_version_change_state64(handle_, version_, edited_), 0);
    EXPECT_EQ(GX_state_compress_tree(handle_), 0) << last_error();
  }
  // Row 1 arrives with 11 and not with 100, and row 2 is deleted.
  EXPECT_EQ(store_.psql("SELECT id, n FROM parcels"), "1|11");
}

// Other units, or codes: all rows get them, or none.
TEST_P(PostgresqlDemands, UsingChangesEditsAsItDoesTheTable) {
  begin();
  change(kLibrary, "ADD CONSTRAINT small CHECK (n < 500)");
  ASSERT_EQ(correct(1, 100), 0);
  const auto values = [&] {
    return store_.psql(
        "SELECT string_agg(n::text, ' ' ORDER BY n) FROM (SELECT n FROM parcels "
        "UNION ALL SELECT n FROM " +
        edits() + ") all_of_them");
  };
  ASSERT_EQ(values(), "1 2 100");
  // PostgreSQL counts array elements from 1, so the factor is 1000, and the comma between the
  // brackets doesn't end the clause. The new CHECK is judged by the new values: 1 would fail, 1000
  // passes. The old one has to go, as 1000 is above its limit.
  EXPECT_EQ(change(kLibrary,
                   "DROP CONSTRAINT small, ADD CHECK (n >= 1000), ALTER COLUMN n TYPE integer "
                   "USING n * (ARRAY[1, 1000])[2], ALTER n SET DEFAULT 2000 -- in millimetres"),
            0)
      << error_;
  EXPECT_EQ(values(), "1000 2000 100000");
  EXPECT_NE(put(7), 0);  // and what they have to satisfy is there again
  // There is no cast that could do it.
  EXPECT_EQ(change(kLibrary,
                   "DROP CONSTRAINT parcels_n_check, ALTER n DROP DEFAULT, ALTER n SET DATA TYPE "
                   "date USING date '2020-01-01' + n / 1000"),
            0)
      << error_;
  // Whole days after the first of January: 1000 / 1000 gives 1, 2000 gives 2 and 100000 gives 100,
  // which is 10 April in a leap year.
  EXPECT_EQ(values(), "2020-01-02 2020-01-03 2020-04-10");
  // Nobody knows what this means for them.
  EXPECT_EQ(change(kLibrary, "ALTER n TYPE integer USING parcels.n - date '2020-01-01'"),
            GXE_DBMS_ERROR);
  // The expression names parcels itself, but the edits are rows of another table.
  EXPECT_NE(error_.find("edits of public.parcels that can't be changed by the same USING"),
            error_.npos)
      << error_;
  // Neither the table nor the edits have changed after the refusal.
  EXPECT_EQ(values(), "2020-01-02 2020-01-03 2020-04-10");
}

// The former values are the past, in the units of that time.
class PostgresqlHistoryDemands : public kob::test::Parcels {};
TEST_F(PostgresqlHistoryDemands, UsingChangesRowsOfWhichTheHistoryTells) {
  ASSERT_EQ(insert(0, {1, 10}), 1);
  ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "past"), 0);
  for (const char* type : {"integer", "bigint"})
    EXPECT_EQ(
        run(("ALTER TABLE parcels ALTER n TYPE " + std::string(type) + " USING n * 10").c_str()),
        0);
  // The row went from 1 to 10 to 100. Each step adds a row to the history and leaves the former
  // values unscaled.
  EXPECT_EQ(store_.psql("SELECT string_agg(n::text, ' ' ORDER BY since) FROM past"), "1 10 100");
  EXPECT_EQ(store_.psql("SELECT n FROM past WHERE until > now()"), "100");
  // 1.5 would become 2 there.
  ASSERT_EQ(run("ALTER TABLE parcels ALTER n TYPE numeric(8, 1) USING n / 100 + 0.5"), 0);
  // The new value, 15, would fit an integer. It is the former 1.5 in the history that wouldn't,
  // while float8 below can hold both.
  EXPECT_EQ(run("ALTER TABLE parcels ALTER n TYPE integer USING n * 10"), GXE_DBMS_ERROR);
  EXPECT_EQ(store_.psql("SELECT n FROM parcels"), "1.5");
  EXPECT_EQ(run("ALTER TABLE parcels ALTER n TYPE float8 USING n * 10"), 0);
  EXPECT_EQ(store_.psql("SELECT string_agg(n::text, ' ' ORDER BY since) FROM past"),
            "1 10 100 1.5 15");
}

// Another program has dropped a column, and made it anew: its former values are the past.
TEST_F(PostgresqlHistoryDemands, AColumnThatComesBackHasItsNewValuesInTheHistoryOfDefault) {
  store_.psql("ALTER TABLE parcels ADD size integer DEFAULT 1");
  ASSERT_EQ(insert(0, {1, 10}), 1);
  ASSERT_EQ(insert(0, {2, 20}), 2);
  give_versions();
  ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "past"), 0);
  const auto publish = [&](int32_t n) {
    // Each call moves DEFAULT, so its present state is asked for every time, and the new state is
    // put on top of it.
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    const int64_t state = edit(version_->state_id);
    ASSERT_EQ(update(state, 1, {n, 10}), 0);
    ASSERT_EQ(GX_state_close64(handle_, state), 0);
    ASSERT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  };
  const auto present = [&] {
    return store_.psql(
        "SELECT string_agg(size::text, ' ' ORDER BY id) FROM past WHERE until > now()");
  };
  publish(11);
  store_.psql("ALTER TABLE parcels DROP size");
  publish(12);
  store_.psql("ALTER TABLE parcels ADD size integer DEFAULT 7");
  // Who reads the past has it followed, before DEFAULT moves.
  double now = 0;
  ASSERT_EQ(GX_connection_utc_time(handle_, &now), 0);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, now, 0, 0), 0);
  // Set for this one read, so that it looks at the moment chosen above.
  keeps_moment_ = true;
  EXPECT_EQ(read(0).at(1).n, 12);
  keeps_moment_ = false;
  // Both rows have the 7 of the new column, row 2 as well, which was never edited. No 1 of the
  // dropped column counts as present.
  EXPECT_EQ(present(), "7 7");
  publish(13);
  EXPECT_EQ(present(), "7 7");
}

// Runs each TEST_P twice: testing::Bool gives false for versions and true for branches, which
// has_branches passes on. The names have to follow that meaning.
INSTANTIATE_TEST_SUITE_P(, PostgresqlDemands, testing::Bool(),
                         [](const auto& kind) { return kind.param ? "OfBranches" : "OfVersions"; });

}  // namespace
