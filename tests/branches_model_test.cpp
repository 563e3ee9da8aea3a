// Random work of several people in branches, compared with plain maps, and people who are killed
// while they work.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iomanip>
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
  // One version of a row. A branch's list grows at its end, and of the entries for a row that
  // apply, the last one wins.
  struct Edit {
    int32_t row;
    std::optional<Parcel> parcel;  // none: deleted
    double moment;
    double posted = 0;  // or the default branch had the same then
  };
  struct Branch {
    // previous is the ancestor before the last reconcile. It is kept because pruning spares the
    // history back to it; 0 means that there was none.
    double ancestor = 0, previous = 0, published = 0;
    double trimmed = 0, trimmed_ancestor = 0;  // what lies before can't be read
    std::vector<Edit> edits;
  };
  using Mine = std::map<int32_t, std::optional<Parcel>>;

  // Needs at least one entry in past, as at() does. The test puts the first one in before anything
  // asks.
  Rows now() const { return past.rbegin()->second; }
  // The last state that is not later than the moment. With states at 10 and 20, 15 gives that of
  // 10 and 20 its own; 5, before the first, gives that of 10 too.
  Rows at(double moment) const {
    const auto next = past.upper_bound(moment);
    return next == past.begin() ? next->second : std::prev(next)->second;
  }
  // Lays the branch's edits, in the order of the list, over the default branch as it was at the
  // ancestor. An until of 0 means no limit.
  Rows view(int32_t id, double ancestor, double until = 0) const {
    Rows rows = at(ancestor);
    for (const Edit& edit : branches.at(id).edits) {
      // An edit that was posted by the ancestor's moment is in the base rows already, perhaps with
      // newer changes on top. One posted at 12 still has to be laid over an ancestor of 10, which
      // doesn't have it.
      if ((edit.posted && edit.posted <= ancestor) || (until && edit.moment > until)) continue;
      rows.erase(edit.row);
      if (edit.parcel) rows[edit.row] = *edit.parcel;
    }
    return rows;
  }
  // The rows that the branch has for itself, as it has them.
  Mine open(int32_t id) const {
    // Later edits of a row overwrite earlier ones here, so a row stands once, with its last open
    // edit. An empty parcel is a deletion that is still to be posted.
    Mine rows;
    for (const Edit& edit : branches.at(id).edits)
      if (!edit.posted) rows[edit.row] = edit.parcel;
    return rows;
  }
  // By others than the branch.
  std::set<int32_t> changed(int32_t id, double from) const {
    // The moment itself doesn't count, only what is later. Changes that belong to no single branch
    // have 0 as their author, so they count as foreign for each branch. With -1 as id nobody is
    // left out.
    std::set<int32_t> rows;
    for (const auto& [change, by] : changes)
      if (change.first > from && by != id) rows.insert(change.second);
    return rows;
  }
  // A row conflicts if it is chosen, open in the branch and changed by others since the ancestor.
  // If the branch has deleted it and it is gone from the default branch as well, both agree and
  // there is no conflict.
  bool has_conflict(int32_t id, const std::set<int32_t>& chosen) const {
    const Mine mine = open(id);
    const Rows present = now();
    return std::ranges::any_of(changed(id, branches.at(id).ancestor), [&](int32_t row) {
      return chosen.contains(row) && mine.contains(row) && (mine.at(row) || present.contains(row));
    });
  }
  // How the branch differs from the default one, see GX_stream_set_state64.
  Rows differences(int32_t id, double from, int32_t type) const {
    // Goes through the open rows, as what was posted is no difference any more. "Here" is the
    // branch, "there" the default branch of today, not that of the ancestor.
    const Rows here = view(id, from), there = now();
    const std::set<int32_t> others = changed(id, from);
    Rows rows;
    for (const auto& [row, unused] : open(id)) {
      const bool is_here = here.contains(row), is_there = there.contains(row),
                 is_changed = others.contains(row);
      // A row updated in the branch and untouched by others is 2, or 3 if others changed it, too.
      // One that the branch has deleted is 5 or 6, one that the default branch lacks 1 or 4. Gone
      // from both is 0, which no caller asks for.
      const int32_t unchanged = is_here    ? is_there ? 2 : 1
                                : is_there ? 5
                                           : 0,
                    changed = is_here    ? is_there ? 3 : 4
                              : is_there ? 6
                                         : 0,
                    found = is_changed ? changed : unchanged;
      if (found == type) rows[row] = is_here ? here.at(row) : there.at(row);
    }
    return rows;
  }
  // All open edits of the row get the same moment, not just the last. cut() recognizes by this
  // which edits were posted together.
  void mark(int32_t id, int32_t row, double moment) {
    for (Edit& edit : branches[id].edits)
      if (edit.row == row && !edit.posted) edit.posted = moment;
  }
  // What was edited later goes. Where the default branch has got that, the older edits are open
  // again.
  void cut(int32_t id, double moment) {
    std::vector<Edit>& edits = branches[id].edits;
    // Has to be gathered before the edits are erased, since the erased ones tell whether a post
    // had something later than the cut.
    std::map<std::pair<int32_t, double>, double> last;  // of those that were posted together
    for (const Edit& edit : edits)
      if (edit.posted) last[{edit.row, edit.posted}] = edit.moment;
    std::erase_if(edits, [&](const Edit& edit) { return edit.moment > moment; });
    std::map<int32_t, double> newest;
    for (const Edit& edit : edits) newest[edit.row] = std::max(newest[edit.row], edit.posted);
    // Row 7 was edited at 3 and 5 and posted at 6. A cut to 4 leaves the edit of 3, but the
    // default branch has that of 5, so the edit of 3 is open again. After a cut to 5 nothing of
    // the post is missing, and it stays posted. Older posts of the same row are left as they are.
    for (Edit& edit : edits)
      if (edit.posted && edit.posted == newest[edit.row] && last[{edit.row, edit.posted}] > moment)
        edit.posted = 0;
  }
  void change_default(double moment, const Rows& rows, const std::set<int32_t>& touched,
                      int32_t by = 0) {
    past[moment] = rows;
    for (const int32_t row : touched) {
      // If the same moment already has this row from somebody else, the author becomes 0, so that
      // neither branch takes the change for its own.
      const auto [change, is_new] = changes.emplace(std::pair(moment, row), by);
      if (!is_new && change->second != by) change->second = 0;
    }
  }

  std::map<double, Rows> past;  // of the default branch, from these moments on
  // States before this moment may be gone from the store, so they are no longer compared.
  double pruned = 0;
  std::map<int32_t, Branch> branches;
  std::map<std::pair<double, int32_t>, int32_t> changes;  // moment and row, and whose post it was
};

// Each step does one random piece of work in the store and the same in model_, then look() reads
// the store and compares. The methods for work first settle from the model which status has to
// come, and change the model only if the store has accepted the work. Moments are taken from the
// store, as it may give others than were asked for.
class RandomWork : public Branches {
 protected:
  struct View {
    int32_t branch;
    double ancestor, until;
  };
  // ancestor and moment are those of the time when the session entered the branch. session_ is
  // shared by the people, so be() can't bring them back. A branch of -1 means that the session has
  // to enter one again before it edits.
  struct Person {
    GX_CONNECTION* handle = nullptr;
    GX_STREAM* stream = nullptr;
    int32_t branch = 0;
    double ancestor = 0, moment = 0;
    std::map<int32_t, GX_STREAM*> readers;  // which remember what they have seen
  };

  // n must not be 0, so lists have to have an element before any_of() draws from them.
  int32_t below(size_t n) { return static_cast<int32_t>(random_() % n); }
  bool once_in(size_t n) { return below(n) == 0; }
  // Braces evaluate from left to right, so a seed gives the same parcel with each compiler.
  Parcel any_parcel() { return {below(100), static_cast<double>(below(100))}; }
  template <class List>
  auto any_of(const List& list) {
    // Returns a copy, which stays valid when the list changes afterwards.
    return *std::next(list.begin(), below(list.size()));
  }
  // Gives the key for a new state in past, so it has to be asked right after the change, before
  // anyone changes the table again.
  double last_change() {
    double settled = 0;  // what PostgreSQL would leave to the commit
    EXPECT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels", &settled), 0);
    return info(0).branch_moment;
  }
  Person& guest() { return people_[2]; }
  // With SQLite this is one more connection and role_ stays empty. Otherwise the guest gets a role
  // with rights to the rows alone; prune() and the end of the test go by whether role_ is set.
  GX_CONNECTION* connect_guest() {
    if (TestStore::is_sqlite()) return new_connection();
    role_ = store_.database() + "_guest";
    store_.psql("CREATE ROLE " + role_ +
                " LOGIN; GRANT SELECT, INSERT, UPDATE, DELETE ON parcels TO " + role_);
    GX_ERROR_A error{};
    GX_CONNECTION* made = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, role_.c_str(),
                                   nullptr, &error, &made),
              0)
        << error.err_msg2;
    return made;
  }
  // Asks the store's own table, because empty() isn't told which moment its deletions got. The
  // store counts days from an earlier day than clients do: 2460000.5 there is 44982 here.
  double newest_edit(int32_t branch) {
    constexpr double kFirstDay = 2415018.5;  // of clients, as the store counts
    const std::string schema = TestStore::is_sqlite() ? "" : "kob_store.",
                      sql = "SELECT CAST(max(moment) AS double precision) FROM " + schema +
                            "kob_branch_edits WHERE branch_id = " + std::to_string(branch);
    double day = 0;
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_double(stream_, 1, &day), 0);
    GX_stream_close(stream_, 1);
    return day - kFirstDay;
  }
  // The helpers of the base class work with handle_ and stream_, so changing the person means
  // changing these along with me_.
  void be(Person& person) {
    me_ = &person;
    handle_ = person.handle;
    stream_ = person.stream;
  }

  // --- Looks ---

  void expect_view(const Model& model, const View& view) {
    SCOPED_TRACE(testing::Message()
                 << std::setprecision(17) << "branch " << view.branch << " from " << view.ancestor
                 << " until " << view.until << " as " << me_ - people_);
    const Rows rows =
        view.branch ? model.view(view.branch, view.ancestor, view.until) : model.at(view.ancestor);
    // A reference, so that a new stream stays with the person. One stream for each branch sees
    // view after view, and what it remembers of an earlier one must not show in a later one.
    GX_STREAM*& reader = me_->readers[view.branch];
    if (!reader) ASSERT_EQ(GX_stream_create(handle_, &reader), 0);
    // The reading helpers use stream_, so the reader takes its place until the swap at the end.
    std::swap(stream_, reader);
    EXPECT_EQ(read_branch(view.branch, view.ancestor, view.until), rows);
    Rows inside = rows;
    std::erase_if(inside, [](const auto& row) { return row.second.x < 50; });
    // The same view, limited to x from 50 on, must have the same rows as the full one after
    // filtering.
    EXPECT_EQ(read_branch(view.branch, view.ancestor, view.until, 0, 50), inside);
    Rows chosen = rows;
    std::erase_if(chosen, [](const auto& row) {
      return row.first != 3 && row.first != 5 && row.first != 14;
    });
    // read_branch() takes this condition along until it is reset, so it must not stay set for the
    // reads that follow.
    where_ = "id IN (3, 5, 14)";
    EXPECT_EQ(read_branch(view.branch, view.ancestor, view.until), chosen);
    where_ = nullptr;
    // Fetches of single rows go through the view that is set on the stream. Ids from 1 to 20 hit
    // rows that are there as well as some that are not.
    EXPECT_EQ(GX_stream_set_branch_moment(stream_, view.branch, view.ancestor, view.until, 0), 0);
    for (int i = 0; i < 4; ++i) expect_row(rows, 1 + below(20));
    std::swap(stream_, reader);
  }
  void expect_row(const Rows& rows, int32_t id) {
    SCOPED_TRACE(testing::Message() << "row " << id);
    const char* columns[] = {"n"};
    const auto row = rows.find(id);
    // A row that the view lacks must be reported as not found, even if another branch or another
    // moment has it.
    ASSERT_EQ(GX_stream_fetch_row64(stream_, "parcels", id, 1, columns),
              row == rows.end() ? GXE_ROW_NOT_FOUND : 0);
    int32_t n = 0;
    if (row != rows.end()) {
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
      EXPECT_EQ(n, row->second.n);
    }
    GX_stream_close(stream_, 0);
  }
  void expect_differences(const Model& model, int32_t branch) {
    const double from = model.branches.at(branch).ancestor;
    for (int32_t type = 1; type <= 6; ++type) {
      SCOPED_TRACE(testing::Message() << "branch " << branch << " type " << type);
      EXPECT_EQ(read_branch(branch, from, 0, type), model.differences(branch, from, type));
    }
    GX_REGINFO** list = nullptr;
    uint32_t* where = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_registration_get_modified_list(handle_, branch, &list, &where, &count), 0);
    // Without an entry there is no where[0] to read, and nothing differs. Otherwise 1 stands for
    // open edits in the branch and 2 for changes by others since the ancestor, so both together
    // give 3.
    const uint32_t found = count ? where[0] : 0;
    GX_registration_free_info_list(count, list);
    free(where);
    EXPECT_EQ(found, (model.open(branch).empty() ? 0u : 1u) +
                         (model.changed(branch, from).empty() ? 0u : 2u));
  }

  // --- Edits in a branch ---

  void edit(int32_t branch) {
    Model::Branch& model = model_.branches[branch];
    Person& person = *me_;
    // Half of the time the session goes on without entering the branch again. If somebody has
    // moved the ancestor meanwhile, the store has to notice it.
    const bool goes_on = person.branch == branch && below(2);
    if (!goes_on) {
      ASSERT_EQ(work_in(branch), 0);
      person.branch = branch;
      person.ancestor = model.ancestor;
      person.moment = session_.edit_moment;
    }
    const Rows seen = model_.view(branch, model.ancestor);
    const Parcel parcel = any_parcel();
    // In an empty view row 1 is tried, which must fail and leave no edit.
    const int32_t any = seen.empty() ? 1 : any_of(seen).first;
    const int what = below(5);
    if (what == 4) return edit_many(model, seen);
    const int32_t status = what == 0   ? insert(0, parcel)
                           : what == 1 ? remove(0, any)
                                       : update(0, any, parcel);
    // The session entered under another ancestor than the branch has now, so its edit must be
    // refused and the model stays as it is.
    if (person.ancestor != model.ancestor) return expect_moved(status);
    if (what == 0) {
      // A positive result is the id of the new row; errors are negative.
      ASSERT_GT(status, 0);
      model.edits.push_back({status, parcel, person.moment});
    } else {
      EXPECT_EQ(status, seen.contains(any) ? 0
                        : what == 1        ? GXE_ROW_NOT_FOUND
                                           : GXE_NO_ROWS_UPDATED);
      if (!status)
        model.edits.push_back(
            {any, what == 1 ? std::nullopt : std::optional(parcel), person.moment});
    }
  }
  // Or what he has seen was trimmed away.
  void expect_moved(int32_t status) {
    EXPECT_TRUE(status == GXE_BRANCH_HAS_MOVED || status == GXE_INVALID_BRANCH_MOMENT) << status;
    // Makes the next edit enter the branch anew.
    me_->branch = -1;
  }
  void edit_many(Model::Branch& model, const Rows& seen) {
    const int32_t limit = below(100);
    const std::string where = "n < " + std::to_string(limit);
    const std::u16string wide(where.begin(), where.end());
    const int32_t status = GX_table_update_branch_by_set(
        handle_, u"parcels", u"n = (n * 7 + 1) % 100", wide.c_str(), 0, 0, 0);
    if (me_->ancestor != model.ancestor) return expect_moved(status);
    ASSERT_EQ(status, 0);
    // Goes by the rows as they were before, so each changes once: with a limit of 50, an n of 20
    // becomes 141 % 100 = 41 and isn't taken again, though 41 is below 50, too.
    for (const auto& [row, parcel] : seen)
      if (parcel.n < limit)
        model.edits.push_back({row, Parcel{(parcel.n * 7 + 1) % 100, parcel.x}, me_->moment});
  }
  void empty(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    // Behind all other edits, however early the given moment is.
    const double given = once_in(2) ? now() : record.ancestor_moment;
    ASSERT_EQ(GX_table_truncate_branch_auto_commit(handle_, u"parcels", &record, given, given), 0);
    // The given moment may be as early as the ancestor. The model needs the one that the store has
    // really used.
    const double moment = newest_edit(branch);
    EXPECT_GT(moment, record.branch_moment);
    Model::Branch& model = model_.branches[branch];
    // view() returns rows of its own, so the list of edits can grow during the loop.
    for (const auto& [row, parcel] : model_.view(branch, model.ancestor))
      model.edits.push_back({row, std::nullopt, moment});
  }

  // --- The default branch ---

  void work_in_default() {
    if (me_->branch) ASSERT_EQ(work_in(0), 0);
    me_->branch = 0;
  }
  void change_default(int32_t) {
    work_in_default();
    Rows rows = model_.now();
    // Keeps a few rows, so that any_of() has something to draw from.
    if (rows.size() < 3) return;
    const int32_t a = any_of(rows).first, b = any_of(rows).first, n = below(100);
    const std::string from = std::to_string(a), to = std::to_string(b), number = std::to_string(n);
    std::set<int32_t> touched = {a};
    std::string sql;
    const int what = below(8);
    switch (what) {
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
        const bool replaces = TestStore::is_sqlite() && below(2);
        // Free places count down from 1,000,000,000, so none is handed out twice. With a
        // replacement, row b is lost and its place has the values of a; both ids count as changed.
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
      case 4: {
        const Parcel parcel = any_parcel();
        ASSERT_EQ(update(0, a, parcel), 0);
        rows[a] = parcel;
        break;
      }
      case 5: {
        const Parcel parcel = any_parcel();
        const int32_t id = insert(0, parcel);
        ASSERT_GT(id, 0);
        rows[id] = parcel;
        touched = {id};
        break;
      }
      case 6: {  // a row that a branch has, too, or one that has gone
        const int32_t id = below(20) + 1;
        sql = replacing("SELECT " + std::to_string(id) + ", " + number +
                        ", place FROM parcels WHERE id = " + from);
        rows[id] = {n, rows[a].x};
        touched = {id};
        break;
      }
      // Here a and b play no part, so touched is filled anew with the rows below 30. If there are
      // none, the default branch has got no new state.
      default:
        ASSERT_EQ(
            GX_table_update_branch_by_set(handle_, u"parcels", u"n = n + 1", u"n < 30", 0, 0, 0),
            0);
        touched.clear();
        for (auto& [row, parcel] : rows)
          if (parcel.n < 30) ++parcel.n, touched.insert(row);
        if (touched.empty()) return;
    }
    // Empty where the work was done by a call instead of SQL.
    if (!sql.empty()) ASSERT_EQ(run(sql.c_str()), 0) << sql;
    model_.change_default(last_change(), rows, touched);
  }
  void take_default_back(int32_t) {
    work_in_default();
    const double moment = any_of(model_.past).first;
    const int32_t status = GX_table_truncate_branch(handle_, u"parcels", 0, moment);
    // A state that pruning may have removed can't be brought back.
    ASSERT_EQ(status, moment < model_.pruned ? GXE_INVALID_BRANCH_MOMENT : 0);
    if (status) return;
    const Rows present = model_.now(), rows = model_.at(moment);
    std::set<int32_t> touched;
    // Of the rows changed since then, whoever did it, those count that differ between then and
    // now. One that was changed and changed back does not. The old state becomes a new one at a
    // new moment; the history in between stays.
    for (const int32_t row : model_.changed(-1, moment))
      if (rows.contains(row) != present.contains(row) ||
          (rows.contains(row) && rows.at(row) != present.at(row)))
        touched.insert(row);
    if (!touched.empty()) model_.change_default(last_change(), rows, touched);
  }

  // --- Between the two ---

  void post(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    const Model::Mine open = model_.open(branch);
    std::set<int32_t> chosen;
    std::vector<GX_TABLE_ROWID> list;
    // Either the whole table is posted by one call, or a random part of the open rows by their
    // ids, which may also be none.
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
    // On a conflict nothing is posted, not even the rows without one.
    ASSERT_EQ(status, conflicts ? GXE_ROWS_UPDATED_SINCE_RECONCILE : 0);
    if (status || chosen.empty()) return;
    Rows rows = model_.now();
    const double moment = last_change();
    std::set<int32_t> changed;  // what was gone already is not
    for (const int32_t row : chosen) {
      // A row has changed if the default branch had it or gets it now. Deleting what was gone
      // already changes nothing there, but the edit still counts as posted.
      if (rows.erase(row) || open.at(row)) changed.insert(row);
      if (open.at(row)) rows[row] = *open.at(row);
      model_.mark(branch, row, moment);
    }
    // With the branch as author, its own post doesn't count as a foreign change when it posts
    // again without a reconcile.
    model_.change_default(moment, rows, changed, branch);
  }

  void reconcile(int32_t branch) {
    Model::Branch& model = model_.branches[branch];
    double moment = now();
    // Sometimes an earlier state is taken, but none before the present ancestor.
    if (once_in(3)) moment = std::max(model.ancestor, any_of(model_.past).first);
    const GX_BRANCHINFO record = info(branch);
    const int32_t status = GX_branch_reconcile(handle_, &record, moment);
    ASSERT_EQ(status, 0);
    const double taken = info(branch).ancestor_moment;
    // The store may round the moment, by a millisecond at most: a day has 86400e3 of them. The
    // model goes on with what was taken, as comparisons of moments are exact.
    EXPECT_NEAR(taken, moment, 1 / 86400e3);
    // If the ancestor stays where it is, no open edit is closed, even if the default branch has
    // the same.
    if (taken != model.ancestor) count_as_posted(branch, taken);
    model.previous = model.ancestor;
    model.ancestor = taken;
  }
  // Moves the ancestor as reconcile() does and sets the published moment as well, but closes no
  // edits that the default branch has, too.
  void synchronize(int32_t branch) {
    Model::Branch& model = model_.branches[branch];
    const GX_BRANCHINFO record = info(branch);
    const double moment = std::max(model.ancestor, any_of(model_.past).first);
    const double published = once_in(2) ? record.branch_moment : now();
    ASSERT_EQ(GX_branch_synchronize(handle_, &record, published, moment, 1), 0);
    const GX_BRANCHINFO taken = info(branch);
    model.previous = model.ancestor;
    model.ancestor = taken.ancestor_moment;
    model.published = taken.branch_moment;
  }
  // Only what the default branch has, too, counts as posted.
  void reconcile_table(int32_t branch) {
    const Model::Branch& model = model_.branches[branch];
    const double moment = std::max(model.ancestor, any_of(model_.past).first);
    const GX_BRANCHINFO record = info(branch);
    ASSERT_EQ(GX_table_reconcile_branch(handle_, u"parcels", &record, moment), 0);
    // The ancestor stays, as just one table is reconciled. view() therefore goes on laying these
    // edits over it, because they count as posted later.
    if (moment != model.ancestor) count_as_posted(branch, moment);
  }
  bool was_posted_later(int32_t branch, int32_t row, double moment) {
    return std::ranges::any_of(model_.branches[branch].edits, [&](const Model::Edit& edit) {
      return edit.row == row && edit.posted > moment;
    });
  }
  void count_as_posted(int32_t branch, double moment) {
    const Rows there = model_.at(moment);
    for (const auto& [row, parcel] : model_.open(branch)) {
      const auto found = there.find(row);
      // The default branch has got a newer version of this row from the branch since then. That an
      // older state happens to match must not close the edits made after that.
      if (was_posted_later(branch, row, moment)) continue;
      // An edit is closed if the default branch had the same values at the moment, and a deletion
      // if it had no such row.
      if (parcel ? found != there.end() && found->second == *parcel : found == there.end())
        model_.mark(branch, row, moment);
    }
  }
  void prepare_post(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    const Model::Mine open = model_.open(branch);
    std::set<int32_t> rows;
    for (const auto& [row, unused] : open) rows.insert(row);
    GX_LOG log = 0;
    char table[420] = "parcels";
    ASSERT_EQ(GX_log_open(handle_, ("log " + std::to_string(next_name_++)).c_str(), table,
                          GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log),
              0);
    const bool conflicts = model_.has_conflict(branch, rows);
    ASSERT_EQ(GX_table_prepost_branch(handle_, u"parcels", log, &record, now()),
              conflicts ? GXE_ROWS_UPDATED_SINCE_RECONCILE : 0);
    // The log gets one entry for each open row, or none on a conflict. Nothing is posted by this,
    // so the model stays as it is.
    EXPECT_EQ(GX_log_count(handle_, log), conflicts ? 0 : static_cast<int32_t>(rows.size()));
    GX_log_close(handle_, log);
  }
  void move_ancestor(int32_t branch) {
    Model::Branch& model = model_.branches[branch];
    const double moment = any_of(model_.past).first;
    if (moment < model_.pruned) return;
    GX_BRANCHINFO record = info(branch);
    // Unlike a reconcile this may also go back, but not before the ancestor at which the branch
    // was trimmed.
    const bool is_readable = moment >= model.trimmed_ancestor;
    const int32_t status = GX_branch_update_ancestor_moment(handle_, &record, moment);
    ASSERT_EQ(status, is_readable ? 0 : GXE_INVALID_BRANCH_MOMENT);
    // previous moves along, so pruning no longer has to spare the ancestor before.
    if (is_readable) model.ancestor = model.previous = info(branch).ancestor_moment;
  }

  void publish(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    ASSERT_EQ(GX_branch_change_moment(handle_, &record, now()), 0);
    model_.branches[branch].published = info(branch).branch_moment;
  }

  void trim(int32_t branch) {
    const GX_BRANCHINFO record = info(branch);
    Model::Branch& model = model_.branches[branch];
    ASSERT_EQ(GX_branch_trim(handle_, &record, now() + 1e-9), 0);
    // Views from before these two moments have lost their edits. look() leaves them out from now
    // on.
    model.trimmed = record.branch_moment;
    model.trimmed_ancestor = record.ancestor_moment;
  }
  void prune(int32_t) {
    if (me_ == &guest() && !role_.empty()) return;  // that is for the owner of the table
    const double until = any_of(model_.past).first;
    double earliest = until;
    // The history stays as far back as some branch needs it. With until at 20, an ancestor of 15
    // and a previous one of 12, states from 12 on stay. A previous of 0 is skipped, as it would
    // hold back everything.
    for (const auto& [id, branch] : model_.branches) {
      earliest = std::min(earliest, branch.ancestor);
      if (branch.previous) earliest = std::min(earliest, branch.previous);
    }
    int64_t count = 0;
    ASSERT_EQ(GX_table_prune_branch_history(handle_, u"parcels", until, 0, &count), 0);
    model_.pruned = std::max(model_.pruned, earliest);
  }
  void purge(int32_t branch) {
    std::vector<Model::Edit>& edits = model_.branches[branch].edits;
    const GX_BRANCHINFO record = info(branch);
    if (once_in(4)) {
      ASSERT_EQ(GX_table_purge_branch(handle_, u"parcels", &record), 0);
      edits.clear();
      return;
    }
    std::set<int64_t> rows;
    // Purging takes all edits of a row, posted or not, as if they had never been made. The set
    // keeps an id from being listed twice.
    for (const Model::Edit& edit : edits)
      if (once_in(3)) rows.insert(edit.row);
    if (rows.empty()) return;
    const std::vector<int64_t> ids(rows.begin(), rows.end());
    ASSERT_EQ(GX_table_purge_branch_by_id_list(handle_, u"parcels", &record, ids.data(),
                                               static_cast<int64_t>(ids.size())),
              0);
    std::erase_if(edits, [&](const Model::Edit& edit) { return rows.contains(edit.row); });
  }

  void cut_back(int32_t branch) {
    const std::vector<Model::Edit>& edits = model_.branches[branch].edits;
    if (edits.empty()) return;
    const double moment = any_of(edits).moment;
    // As it was made, or as somebody has read it last.
    const GX_BRANCHINFO record = below(2) ? first_records_.at(branch) : info(branch);
    const Model::Branch& model = model_.branches[branch];
    // With a record, a moment before the record's own ancestor is refused, even if the record is
    // outdated. In either case the moment must not lie before the trimmed part or the present
    // ancestor.
    const bool has_record = below(2), is_known = !has_record || moment >= record.ancestor_moment,
               is_allowed = is_known && moment >= std::max(model.trimmed, model.ancestor);
    const int32_t status = has_record
                               ? GX_branch_delete_forward_edits(handle_, &record, moment)
                               : GX_table_truncate_branch(handle_, u"parcels", branch, moment);
    ASSERT_EQ(status, is_allowed ? 0 : GXE_INVALID_BRANCH_MOMENT);
    if (is_allowed) model_.cut(branch, moment);
  }

  // --- Transactions ---

  void begin() {
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    holder_ = me_;
    // The first entry is the model before the transaction. end() returns to it on a rollback, and
    // the other people see it until then.
    saved_.push_back(model_);
  }
  void go_on() {
    if (saved_.size() < 3 && once_in(4)) {
      // The number is the index that the model gets in saved_: after the begin there is one entry,
      // so the first savepoint is s1 and belongs to saved_[1].
      ASSERT_EQ(run(("SAVEPOINT s" + std::to_string(saved_.size())).c_str()), 0);
      saved_.push_back(model_);
    } else if (saved_.size() > 1 && once_in(3)) {
      ASSERT_EQ(run(("ROLLBACK TO s" + std::to_string(saved_.size() - 1)).c_str()), 0);
      // The entry stays in saved_, since ROLLBACK TO leaves the savepoint in place and it can be
      // used again.
      model_ = saved_.back();
    } else if (once_in(4)) {
      end();
    }
  }
  void end() {
    // The test calls this at its end, whether a transaction is open or not.
    if (!holder_) return;
    be(*holder_);
    const bool is_kept = below(3) > 0;
    ASSERT_EQ(is_kept ? GX_connection_commit_transaction(handle_)
                      : GX_connection_rollback_transaction(handle_),
              0);
    if (!is_kept) model_ = saved_.front();
    holder_ = nullptr;
    saved_.clear();
  }

  void make_another() {
    const std::string name = "branch " + std::to_string(next_name_++);
    const GX_BRANCHINFO made = make_branch(std::u16string(name.begin(), name.end()).c_str());
    Model::Branch& branch = model_.branches[made.branch_id];
    branch.ancestor = made.ancestor_moment;
    branch.published = made.branch_moment;
    // Kept as it was made, so that cut_back() can hand in a record that is out of date.
    first_records_[made.branch_id] = made;
  }
  void work() {
    // While a transaction is open its holder alone works; the others just look.
    if (holder_) {
      be(*holder_);
      go_on();
      if (HasFatalFailure()) return;
    } else {
      be(people_[below(std::size(people_))]);
      if (once_in(12)) begin();
    }
    // Not within a transaction, as a rollback would take the branch away but leave its entry in
    // first_records_.
    if (!holder_ && model_.branches.size() < 4 && once_in(30)) make_another();
    const int32_t branch = any_of(model_.branches).first;
    struct {
      int weight;
      void (RandomWork::*work)(int32_t branch);
    } constexpr kWork[] = {{24, &RandomWork::edit},         {10, &RandomWork::change_default},
                           {5, &RandomWork::post},          {4, &RandomWork::reconcile},
                           {2, &RandomWork::cut_back},      {2, &RandomWork::purge},
                           {1, &RandomWork::trim},          {1, &RandomWork::prune},
                           {1, &RandomWork::publish},       {1, &RandomWork::take_default_back},
                           {1, &RandomWork::move_ancestor}, {1, &RandomWork::empty},
                           {1, &RandomWork::synchronize},   {1, &RandomWork::reconcile_table},
                           {1, &RandomWork::prepare_post},  {1, &RandomWork::drop}};
    // 57 is the sum of the weights and has to change with them. A place of 35 becomes 11 after
    // edit, 1 after change_default and -4 at post, which is done. Once it is negative, the rest is
    // passed over.
    int place = below(57);
    for (const auto& kind : kWork)
      if (place >= 0 && (place -= kind.weight) < 0) (this->*kind.work)(branch);
  }
  void drop(int32_t branch) {
    // At least two branches stay, so there is always one to draw. Outside of a transaction no
    // rollback can bring a deleted one back.
    if (holder_ || model_.branches.size() < 3) return;
    be(people_[0]);  // that is for its owner
    const GX_BRANCHINFO record = info(branch);
    ASSERT_EQ(GX_branch_delete(handle_, &record), 0);
    model_.branches.erase(branch);
    // Their sessions are in a branch that is gone, so they have to enter another.
    for (Person& person : people_)
      if (person.branch == branch) person.branch = -1;
  }

  // The default branch is limited by pruning alone. A branch has to exist still, and neither its
  // ancestor nor a given until may lie before what was trimmed.
  bool is_readable(const Model& model, const View& view) {
    if (view.ancestor < model.pruned) return false;
    if (!view.branch) return true;
    const auto branch = model.branches.find(view.branch);
    return branch != model.branches.end() && view.ancestor >= branch->second.trimmed_ancestor &&
           (!view.until || view.until >= branch->second.trimmed);
  }
  void look() {
    Person& worker = *me_;
    be(people_[below(std::size(people_))]);
    // Others than the holder must see nothing of the open transaction, so they are compared with
    // the model from before it.
    const Model& model = holder_ && me_ != holder_ ? saved_.front() : model_;
    for (const auto& [id, branch] : model.branches)
      if (once_in(2)) expect_view(model, {id, branch.ancestor, 0});
    expect_view(model, {0, model.past.rbegin()->first, 0});
    if (once_in(3)) expect_differences(model, any_of(model.branches).first);
    for (int i = 0; i < 2 && !views_.empty(); ++i) {
      const View view = any_of(views_);
      if (is_readable(model, view)) expect_view(model, view);
    }
    const int32_t id = any_of(model.branches).first;
    const Model::Branch& branch = model.branches.at(id);
    // What the session shows without further ado.
    if (me_->branch > 0 && model.branches.contains(me_->branch)) {
      const Model::Branch& shown = model.branches.at(me_->branch);
      // The session keeps the ancestor it entered with, even if the branch has moved on. It is
      // compared as long as trimming and pruning have left that state.
      if (me_->ancestor >= shown.trimmed_ancestor && me_->ancestor >= model.pruned) {
        SCOPED_TRACE(testing::Message() << "session of " << me_ - people_ << " in " << me_->branch);
        GX_stream_close(stream_, 1);
        EXPECT_EQ(read(0), model.view(me_->branch, me_->ancestor));
      }
    }
    // What is seen within a transaction may be rolled back, so it isn't remembered for later.
    if (!holder_) {
      views_.push_back(
          {id, branch.ancestor, branch.edits.empty() ? 0 : any_of(branch.edits).moment});
      views_.push_back({0, model.past.rbegin()->first, 0});
      views_.push_back({id, branch.ancestor, branch.published});
    }
    be(worker);
  }

  std::mt19937 random_{20};
  int32_t next_free_ = 1'000'000'000;
  int next_name_ = 0;
  Model model_;
  std::vector<Model> saved_;  // at the begin of the open transaction, and at its savepoints
  std::vector<View> views_;
  std::map<int32_t, GX_BRANCHINFO> first_records_;
  std::string role_;
  Person people_[3], *me_ = nullptr, *holder_ = nullptr;
};

// In PostgreSQL one of the people sees the store as it was when his transaction began, and one owns
// neither the table nor the branches. Another seed than the usual one comes by --gtest_random_seed.
TEST_F(RandomWork, IsWhatPlainMapsSay) {
  random_.seed(20 + GTEST_FLAG_GET(random_seed));
  Rows rows;
  // x goes from 8 to 96 in steps of 8, so the limit at 50 in expect_view() parts the rows in
  // halves: 1 to 6 lie before it, 7 to 12 behind.
  for (int32_t i = 1; i <= 12; ++i) rows[insert(0, {i, 8.0 * i})] = {i, 8.0 * i};
  give_branches();
  model_.past[last_change()] = rows;
  people_[0].handle = handle_;
  people_[0].stream = stream_;
  for (Person* person : {&people_[1], &people_[2]}) {
    person->handle = person == &guest() ? connect_guest() : new_connection();
    ASSERT_EQ(GX_stream_create(person->handle, &person->stream), 0);
  }
  be(people_[1]);
  if (!TestStore::is_sqlite())
    ASSERT_EQ(run("SET default_transaction_isolation = 'repeatable read'"), 0);
  be(people_[0]);
  make_another();
  // Stops at the first failure, since store and model differ from then on and later messages would
  // mislead.
  for (int step = 0; step < 400 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    work();
    if (!HasFailure()) look();
  }
  // The holder's transaction has to end before the indexes are checked by another and connections
  // are freed.
  end();
  EXPECT_EQ(number(kHasTrueIndexes), 1);
  for (Person& person : people_) {
    // The streams go before their connections. The first person's own stream and handle are those
    // of the fixture and are left to it.
    for (const auto& [branch, reader] : person.readers) GX_stream_free(reader);
    if (&person == people_) continue;
    GX_stream_free(person.stream);
    GX_connection_free(person.handle);
  }
  be(people_[0]);
  if (!role_.empty()) store_.psql("DROP OWNED BY " + role_ + "; DROP ROLE " + role_);
}

// --- People who are killed ---

class Killed : public Branches {
 protected:
  static void check(int32_t status) {
    // Makes a negative status an exit code below 128: -5 becomes 5. The parent shows it if the
    // child ended by itself.
    if (status) _exit(-status & 0x7f);
  }
  // Counts on in two tables of a branch, and hands both over, each time in one transaction.
  void work(int32_t branch, int told) {
    GX_BRANCHINFO record = info(branch);
    // Never returns: the process is killed, or check() ends it.
    for (;;) {
      check(GX_connection_start_transaction(handle_));
      check(work_in(branch));
      for (const WChar* table : {u"parcels", u"owners"})
        check(GX_table_update_branch_by_set(handle_, table, u"n = n + 1", nullptr, 0, 0, 0));
      // Read again, as the edits have moved the branch; after the reconcile its ancestor is new as
      // well. Each call gets the record as it is then.
      record = info(branch);
      check(GX_branch_reconcile(handle_, &record, now()));
      record = info(branch);
      for (const WChar* table : {u"parcels", u"owners"})
        check(GX_table_post_branch(handle_, table, 0, &record, now()));
      check(GX_connection_commit_transaction(handle_));
      // Comes after the commit, so each byte stands for a transaction that must not be lost.
      if (::write(told, "x", 1) != 1) _exit(126);
    }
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
  // Seeded anew on each run, so the kills come at other points.
  std::mt19937 random{std::random_device()()};
  int32_t done = 0;
  for (int round = 0; round < 8 && !HasFailure(); ++round) {
    // The connection has to be closed before the fork, so that the child doesn't inherit it.
    kob::test::Store::TearDown();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      kob::test::Store::SetUp();
      work(branch, ends[1]);
    }
    // Without this the loop that reads the rest would never see the end of the pipe.
    close(ends[1]);
    char told = 0;
    int32_t count = 0;
    // Waits until one transaction is through, so that the kill strikes in the midst of work, not
    // at the start.
    if (::read(ends[0], &told, 1) == 1) ++count;
    usleep(random() % 100'000);
    kill(child, SIGKILL);
    int state = 0;
    waitpid(child, &state, 0);
    EXPECT_TRUE(WIFSIGNALED(state)) << "ended by itself with " << WEXITSTATUS(state);
    while (::read(ends[0], &told, 1) == 1) ++count;
    close(ends[0]);
    kob::test::Store::SetUp();
    const int32_t found = number("SELECT CAST(sum(n) AS int32) FROM parcels");
    EXPECT_EQ(found % kRows, 0);
    EXPECT_GE(found / kRows, done + count);
    // One transaction more is possible, if the kill came between its commit and the byte. With 4
    // done before and 3 told, the sum is 210 or 240, and nothing in between.
    EXPECT_LE(found / kRows, done + count + 1);
    EXPECT_EQ(number("SELECT CAST(sum(n) AS int32) FROM owners"), found);
    // Each transaction posts what it has edited, so after any number of whole ones the branch and
    // the default branch are alike.
    EXPECT_EQ(read_branch(branch), read_default());
    EXPECT_EQ(number(kHasTrueIndexes), 1);
    done = found / kRows;
  }
}

}  // namespace
