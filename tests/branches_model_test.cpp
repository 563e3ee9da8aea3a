// Random work of several people in branches, compared with plain maps, and people who are killed
// while they work.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>
#include <random>

#include "tests/support/branches.h"

namespace {

using kob::test::Branches;
using kob::test::Parcel;
using kob::test::Rows;
using kob::test::TestStore;

// PostgreSQL keeps its own true.
const char* const kHasTrueIndexes =
    TestStore::is_sqlite()
        ? "SELECT CAST(rtreecheck('kob_index_1') = 'ok' AND rtreecheck('kob_vindex_1') = 'ok' AS "
          "int32)"
        : "SELECT 1";

// What there is, by plain maps.
struct Model {
  struct Edit {
    int32_t row;
    std::optional<Parcel> parcel;  // none: deleted
    double moment;
    double posted = 0;  // or the default branch had the same then
  };
  struct Branch {
    double ancestor = 0;
    std::vector<Edit> edits;
  };
  struct Change {
    double moment;
    int32_t row, by;  // the branch that was posted, or 0
  };

  Rows now() const { return past.rbegin()->second; }
  Rows at(double moment) const {
    const auto next = past.upper_bound(moment);
    return next == past.begin() ? next->second : std::prev(next)->second;
  }
  Rows view(int32_t id, double ancestor, double until = 0) const {
    Rows rows = at(ancestor);
    for (const Edit& edit : branches.at(id).edits) {
      if ((edit.posted && edit.posted <= ancestor) || (until && edit.moment > until)) continue;
      rows.erase(edit.row);
      if (edit.parcel) rows[edit.row] = *edit.parcel;
    }
    return rows;
  }
  // The rows that the branch has for itself, as it has them.
  std::map<int32_t, std::optional<Parcel>> open(int32_t id) const {
    std::map<int32_t, std::optional<Parcel>> rows;
    for (const Edit& edit : branches.at(id).edits)
      if (!edit.posted) rows[edit.row] = edit.parcel;
    return rows;
  }
  bool has_conflict(int32_t id, const std::set<int32_t>& chosen) const {
    const auto mine = open(id);
    const Rows present = now();
    return std::ranges::any_of(changes, [&](const Change& c) {
      return c.moment > branches.at(id).ancestor && c.by != id && chosen.contains(c.row) &&
             mine.contains(c.row) && (mine.at(c.row) || present.contains(c.row));
    });
  }
  void mark(int32_t id, int32_t row, double moment) {
    for (Edit& edit : branches[id].edits)
      if (edit.row == row && !edit.posted) edit.posted = moment;
  }
  void change_default(double moment, const Rows& rows, const std::set<int32_t>& touched,
                      int32_t by = 0) {
    past[moment] = rows;
    for (const int32_t row : touched) changes.push_back({moment, row, by});
  }

  std::map<double, Rows> past;  // of the default branch, from these moments on
  std::map<int32_t, Branch> branches;
  std::vector<Change> changes;
};

class RandomWork : public Branches {
 protected:
  struct View {
    int32_t branch;
    double ancestor, until;
  };
  struct Person {
    int32_t branch = 0;
    double ancestor = 0, moment = 0;
  };

  int32_t below(size_t n) { return static_cast<int32_t>(random_() % n); }
  Parcel any_parcel() { return {below(100), static_cast<double>(below(100))}; }
  double last_change() { return info(0).branch_moment; }

  void expect_view(const View& view) {
    SCOPED_TRACE(testing::Message() << "branch " << view.branch << " from " << view.ancestor
                                    << " until " << view.until);
    const Rows rows = view.branch ? model_.view(view.branch, view.ancestor, view.until)
                                  : model_.at(view.ancestor);
    EXPECT_EQ(read_branch(view.branch, view.ancestor, view.until), rows);
    Rows inside = rows;
    std::erase_if(inside, [](const auto& row) { return row.second.x < 50; });
    EXPECT_EQ(read_branch(view.branch, view.ancestor, view.until, 0, 50), inside);
  }

  // By a stream that reads this branch alone, and remembers what it has seen there.
  template <class Read>
  void as_reader(int32_t branch, Read&& read) {
    GX_STREAM*& reader = readers_[branch];
    if (!reader) ASSERT_EQ(GX_stream_create(handle_, &reader), 0);
    std::swap(stream_, reader);
    read();
    std::swap(stream_, reader);
  }

  // One edit by a stream, as either of two people.
  void edit(Person& person, int32_t branch) {
    Model::Branch& model = model_.branches[branch];
    const bool goes_on = person.branch == branch && below(2);
    if (!goes_on) {
      ASSERT_EQ(work_in(branch), 0);
      person = {branch, model.ancestor, session_.edit_moment};
    }
    const Rows seen = model_.view(branch, model.ancestor);
    const Parcel parcel = any_parcel();
    const int32_t any = seen.empty() ? 1 : std::next(seen.begin(), below(seen.size()))->first;
    const int what = below(4);
    const bool is_undone = below(8) == 0;
    if (is_undone) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    const int32_t status = what == 0   ? insert(0, parcel)
                           : what == 1 ? remove(0, any)
                                       : update(0, any, parcel);
    if (is_undone) ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    if (person.ancestor != model.ancestor) {
      // Or what he has seen was trimmed away.
      EXPECT_TRUE(status == GXE_BRANCH_HAS_MOVED || status == GXE_INVALID_BRANCH_MOMENT) << status;
      person = {};
    } else if (what == 0) {
      ASSERT_GT(status, 0);
      if (!is_undone) model.edits.push_back({status, parcel, person.moment});
    } else {
      EXPECT_EQ(status, seen.contains(any) ? 0
                        : what == 1        ? GXE_ROW_NOT_FOUND
                                           : GXE_NO_ROWS_UPDATED);
      if (!status && !is_undone)
        model.edits.push_back(
            {any, what == 1 ? std::nullopt : std::optional(parcel), person.moment});
    }
  }

  // By plain SQL, which knows no branches.
  void change_default() {
    Rows rows = model_.now();
    if (rows.size() < 3) return;
    const auto any = [&] { return std::next(rows.begin(), below(rows.size()))->first; };
    const int32_t a = any(), b = any(), n = below(100);
    const std::string from = std::to_string(a), to = std::to_string(b), number = std::to_string(n);
    std::set<int32_t> touched = {a};
    std::string sql;
    switch (below(5)) {
      case 0:
        sql = replacing("SELECT " + to + ", " + number + ", place FROM parcels WHERE id = " + from);
        rows[b] = {n, rows[a].x};
        touched = {b};
        break;
      case 1:
        sql = "DELETE FROM parcels WHERE id = " + from;
        rows.erase(a);
        break;
      case 2: {  // the row goes, and takes the place of another, where it can
        if (a == b) return;
        const bool replaces = TestStore::is_sqlite();
        const int32_t place = replaces ? b : next_free_--;
        sql = std::string(replaces ? "UPDATE OR REPLACE" : "UPDATE") +
              " parcels SET id = " + std::to_string(place) + " WHERE id = " + from;
        rows[place] = rows[a];
        rows.erase(a);
        touched = {a, place};
        break;
      }
      case 3:
        sql = "UPDATE parcels SET n = " + number + " WHERE id IN (" + from + ", " + to + ")";
        rows[a].n = rows[b].n = n;
        touched = {a, b};
        break;
      default:
        sql = "INSERT INTO parcels (n, place) SELECT " + number +
              ", place FROM parcels WHERE id = " + from;
        ASSERT_EQ(run_plain(sql), 0);
        touched = {ask_plain("SELECT CAST(max(id) AS int32) FROM parcels")};
        rows[*touched.begin()] = {n, rows[a].x};
        sql.clear();
    }
    if (!sql.empty()) ASSERT_EQ(run_plain(sql), 0) << sql;
    model_.change_default(last_change(), rows, touched);
  }

  void post(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    const auto open = model_.open(branch);
    std::set<int32_t> chosen;
    std::vector<GX_TABLE_ROWID> list;
    const bool is_all = below(2);
    for (const auto& [row, parcel] : open)
      if (is_all || below(2)) {
        chosen.insert(row);
        list.push_back({row, registration_->reg_id});
      }
    const bool conflicts = model_.has_conflict(branch, chosen);
    const int32_t status = is_all ? GX_table_post_branch(handle_, u"parcels", 0, &record, now())
                                  : GX_branch_post_rows(handle_, &record, list.data(),
                                                        static_cast<int64_t>(list.size()), now());
    ASSERT_EQ(status, conflicts ? GXE_ROWS_UPDATED_SINCE_RECONCILE : 0);
    if (status || chosen.empty()) return;
    Rows rows = model_.now();
    const double moment = last_change();
    std::set<int32_t> changed;  // what was gone already is not
    for (const int32_t row : chosen) {
      if (rows.erase(row) || open.at(row)) changed.insert(row);
      if (open.at(row)) rows[row] = *open.at(row);
      model_.mark(branch, row, moment);
    }
    model_.change_default(moment, rows, changed, branch);
  }

  void reconcile(int32_t branch) {
    Model::Branch& model = model_.branches[branch];
    double moment = now();
    if (below(3) == 0)
      moment = std::max(model.ancestor,
                        std::next(model_.past.begin(), below(model_.past.size()))->first);
    const GX_BRANCHINFO record = info(branch);
    ASSERT_EQ(GX_branch_reconcile(handle_, &record, moment), 0);
    const double taken = info(branch).ancestor_moment;
    EXPECT_NEAR(taken, moment, 1 / 86400e3);
    if (taken != model.ancestor) {
      const Rows there = model_.at(taken);
      for (const auto& [row, parcel] : model_.open(branch)) {
        const auto found = there.find(row);
        if (parcel ? found != there.end() && found->second == *parcel : found == there.end())
          model_.mark(branch, row, taken);
      }
    }
    model.ancestor = taken;
  }

  // What tidies may make old views unreadable, but none that is still promised.
  void tidy(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    if (below(2)) {
      ASSERT_EQ(GX_branch_trim(handle_, &record, now() + 1e-9), 0);
      trimmed_[branch] = record.branch_moment;
      std::erase_if(views_, [&](const View& view) {
        return view.branch == branch && (view.ancestor < record.ancestor_moment ||
                                         (view.until && view.until < record.branch_moment));
      });
      return;
    }
    const double until = std::next(model_.past.begin(), below(model_.past.size()))->first;
    double earliest = until;
    for (const auto& [id, unused] : model_.branches) {
      const GX_BRANCHINFO other = info(id);
      earliest = std::min(earliest, other.ancestor_moment);
      if (other.previous_ancestor_moment)
        earliest = std::min(earliest, other.previous_ancestor_moment);
    }
    int64_t count = 0;
    ASSERT_EQ(GX_table_prune_branch_history(handle_, u"parcels", until, 0, &count), 0);
    std::erase_if(views_, [&](const View& view) { return view.ancestor < earliest; });
  }

  void cut_back(int32_t branch) {
    std::vector<Model::Edit>& edits = model_.branches[branch].edits;
    if (edits.empty()) return;
    const double moment = std::max(edits[below(edits.size())].moment, info(branch).ancestor_moment);
    const GX_BRANCHINFO record = info(branch);
    const bool is_readable = moment >= trimmed_[branch];
    ASSERT_EQ(GX_branch_delete_forward_edits(handle_, &record, moment),
              is_readable ? 0 : GXE_INVALID_BRANCH_MOMENT);
    if (is_readable)
      std::erase_if(edits, [&](const Model::Edit& edit) { return edit.moment > moment; });
  }

  int32_t run_plain(const std::string& sql) {
    std::swap(plain_, stream_);
    const int32_t status = run(sql.c_str());
    std::swap(plain_, stream_);
    return status;
  }
  int32_t ask_plain(const char* sql) {
    int32_t number = -1;
    EXPECT_EQ(GX_stream_prepare_sql(plain_, sql), 0);
    EXPECT_EQ(GX_stream_execute(plain_), 0);
    EXPECT_EQ(GX_stream_fetch(plain_), 0);
    EXPECT_EQ(GX_stream_get_integer(plain_, 1, &number), 0);
    GX_stream_close(plain_, 1);
    return number;
  }

  std::mt19937 random_{20};
  int32_t next_free_ = 1'000'000'000;
  Model model_;
  std::vector<View> views_;
  std::map<int32_t, double> trimmed_;  // until then nobody can read a branch
  GX_STREAM* plain_ = nullptr;
  std::map<int32_t, GX_STREAM*> readers_;  // by their branches
};

TEST_F(RandomWork, IsWhatPlainMapsSay) {
  Rows rows;
  for (int32_t i = 1; i <= 12; ++i) rows[insert(0, {i, 8.0 * i})] = {i, 8.0 * i};
  give_branches();
  model_.past[last_change()] = rows;
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(GX_stream_create(other, &plain_), 0);
  Person people[2];
  for (int step = 0; step < 1200 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    if (model_.branches.empty() || (model_.branches.size() < 4 && below(60) == 0)) {
      const GX_BRANCHINFO made =
          make_branch((u"b" + std::u16string(1, u'0' + model_.branches.size())).c_str());
      model_.branches[made.branch_id].ancestor = made.ancestor_moment;
    }
    const int32_t branch = std::next(model_.branches.begin(), below(model_.branches.size()))->first;
    const int what = below(40);
    if (what < 10) {
      edit(people[0], branch);
    } else if (what < 20) {
      as_other([&] { edit(people[1], branch); });
    } else if (what < 28) {
      change_default();
    } else if (what < 32) {
      post(branch);
    } else if (what < 35) {
      reconcile(branch);
    } else if (what == 35) {
      tidy(branch);
    } else if (what == 36) {
      cut_back(branch);
    } else if (what == 37) {
      const GX_BRANCHINFO record = info(branch);
      ASSERT_EQ(GX_branch_change_moment(handle_, &record, now()), 0);
    }
    const Model::Branch& model = model_.branches[branch];
    as_reader(branch, [&] { expect_view({branch, model.ancestor, 0}); });
    const double last = model.edits.empty() ? 0 : model.edits.back().moment;
    if (last >= trimmed_[branch]) views_.push_back({branch, model.ancestor, last});
    views_.push_back({0, model_.past.rbegin()->first, 0});
    if (step % 4 == 0) expect_view(views_[below(views_.size())]);
  }
  for (size_t i = 0; i < views_.size() && !HasFailure(); i += 5) expect_view(views_[i]);
  EXPECT_EQ(read_default(), model_.now());
  EXPECT_EQ(ask_plain(kHasTrueIndexes), 1);
  for (const auto& [branch, reader] : readers_) GX_stream_free(reader);
  GX_stream_free(plain_);
  GX_connection_free(other);
}

// --- People who are killed ---

class Killed : public Branches {
 protected:
  static void check(int32_t status) {
    if (status) _exit(-status & 0x7f);
  }
  // Counts on in two tables of a branch, and hands both over, each time in one transaction.
  void work(int32_t branch, int told) {
    GX_BRANCHINFO record = info(branch);
    for (;;) {
      check(GX_connection_start_transaction(handle_));
      check(work_in(branch));
      for (const WChar* table : {u"parcels", u"owners"})
        check(GX_table_update_branch_by_set(handle_, table, u"n = n + 1", nullptr, 0, 0, 0));
      record = info(branch);
      check(GX_branch_reconcile(handle_, &record, now()));
      record = info(branch);
      for (const WChar* table : {u"parcels", u"owners"})
        check(GX_table_post_branch(handle_, table, 0, &record, now()));
      check(GX_connection_commit_transaction(handle_));
      if (::write(told, "x", 1) != 1) _exit(126);
    }
  }
  int32_t ask(const char* sql) {
    int32_t number = -1;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &number), 0);
    GX_stream_close(stream_, 1);
    return number;
  }
};

TEST_F(Killed, WhilePostingLeavesAllTablesOrNone) {
  constexpr int32_t kRows = 30;
  for (int32_t i = 0; i < kRows; ++i) ASSERT_GT(insert(0, {0, 3.0 * i}), 0);
  ASSERT_EQ(run("CREATE TABLE owners (id INTEGER PRIMARY KEY AUTOINCREMENT, n int32)"), 0);
  ASSERT_EQ(register_table(handle_, "owners", "id"), 0);
  ASSERT_EQ(run("INSERT INTO owners (n) SELECT 0 FROM parcels"), 0);
  give_branches();
  ASSERT_EQ(GX_registration_get_info(handle_, "owners", registration_), 0);
  give_branches();
  const int32_t branch = make_branch(u"work").branch_id;
  std::mt19937 random{std::random_device()()};
  int32_t done = 0;
  for (int round = 0; round < 8 && !HasFailure(); ++round) {
    kob::test::Store::TearDown();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      kob::test::Store::SetUp();
      work(branch, ends[1]);
    }
    close(ends[1]);
    char told = 0;
    int32_t count = 0;
    if (::read(ends[0], &told, 1) == 1) ++count;
    usleep(random() % 100'000);
    kill(child, SIGKILL);
    int state = 0;
    waitpid(child, &state, 0);
    EXPECT_TRUE(WIFSIGNALED(state)) << "ended by itself with " << WEXITSTATUS(state);
    while (::read(ends[0], &told, 1) == 1) ++count;
    close(ends[0]);
    kob::test::Store::SetUp();
    const int32_t found = ask("SELECT CAST(sum(n) AS int32) FROM parcels");
    EXPECT_EQ(found % kRows, 0);
    EXPECT_GE(found / kRows, done + count);
    EXPECT_LE(found / kRows, done + count + 1);
    EXPECT_EQ(ask("SELECT CAST(sum(n) AS int32) FROM owners"), found);
    EXPECT_EQ(read_branch(branch), read_default());
    EXPECT_EQ(ask(kHasTrueIndexes), 1);
    done = found / kRows;
  }
}

}  // namespace
