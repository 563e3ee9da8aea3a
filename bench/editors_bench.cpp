// What many editors have left behind costs the next one nothing: a lock beside many others, and an
// edit behind many states. And who changes ten times as many rows at once waits ten times as long,
// whatever PostgreSQL knows of the tables by then.
#include <string>
#include <utility>
#include <vector>

#include "bench/store.h"

#ifdef KOB_CLUSTER
#include "bench/server.h"
#endif

namespace {

using namespace kob::bench;

// Locks count consecutive rows from first on in a single call. The locks stay in place when this
// returns, since nothing here removes them.
void lock_rows(Library& store, int64_t first, int64_t count) {
  std::vector<int64_t> rows(count);
  // A row's id follows from its own position in the vector: with first at 1'000'000, the element
  // at index 3 becomes 1'000'003.
  for (int64_t& row : rows) row = first + (&row - rows.data());
  Library::check(GX_table_add_rowlocks64(store.connection(), "t", count, rows.data(), 0, nullptr));
}

// Takes one lock and gives it back before the next, so a round leaves as many locks behind as it
// found and can be repeated. The ids count up from 1, far below the 1'000'000 at which main() puts
// the locks that stay.
void lock_and_free(Library& store) {
  for (int64_t row = 1; row <= amount(1000); ++row) {
    Library::check(GX_table_add_rowlocks64(store.connection(), "t", 1, &row, 0, nullptr));
    Library::check(GX_table_remove_rowlocks64(store.connection(), "t", 1, &row, 0, nullptr));
  }
}

// Makes a new state whose parent is store.state, then makes it the current one. The same info goes
// in as the request and comes back filled, which is why state_id can be read from it afterwards.
void begin_edit(Library& store) {
  GX_STATEINFO* state = nullptr;
  Library::check(GX_stateinfo_create(&state));
  Library::check(GX_state_new_edit64(store.connection(), state, store.state, state));
  store.state = state->state_id;
  GX_stateinfo_free(state);
}

// As begin_edit() moves store.state on, each new state becomes the parent of the next: count calls
// give one long line, not count siblings. One transaction holds them all.
void begin_edits(Library& store, int count) {
  Library::check(GX_connection_start_transaction(store.connection()));
  for (int i = 0; i < count; ++i) begin_edit(store);
  Library::check(GX_connection_commit_transaction(store.connection()));
}

void edit(Library& store) {
  // Shared by both stores and kept from round to round, so no id is added twice to the same store.
  // The first one is 1001.
  static int32_t row = 1000;
  for (int i = 0; i < amount(50); ++i) {
    begin_edit(store);
    store.add(++row, 1, false);
  }
}

#ifdef KOB_CLUSTER

// How long each step takes for so many rows, of a table that has two and a half times as many. All
// sessions are open from the beginning, and have made their plans when nobody had edited anything.
// Statistics are of that time, too.
class Bulk {
 public:
  // The constructor does all the measuring, in two databases, so that what versions leave behind
  // does not weigh on the branch. A count of 10000 gives bulk_10000 and bulk_10000_b.
  Bulk(const std::string& host, int32_t count) : count_(count) {
    const std::string database = "bulk_" + std::to_string(count);
    run_program("psql -qh " + host + " template1 -c 'CREATE DATABASE " + database + "'");
    analyze_ = "psql -qh " + host + " " + database + " -c 'VACUUM ANALYZE'";
    const std::string instance = "kob:postgresql:" + host + ":" + database;
    edit_versions(Instance{instance});
    run_program("psql -qh " + host + " template1 -c 'CREATE DATABASE " + database + "_b'");
    // Must change before edit_branch() runs it, or the first database would be analyzed again.
    analyze_ = "psql -qh " + host + " " + database + "_b -c 'VACUUM ANALYZE'";
    edit_branch(Instance{instance + "_b"});
  }
  // In their order.
  const std::vector<std::pair<std::string, double>>& times() const { return times_; }

 private:
  // Runs the work once. The place in times_ is what compare_bulks() pairs the two sizes by, so the
  // steps must be the same, in the same order, for any count.
  template <class Work>
  void step(const char* name, Work&& work) {
    times_.emplace_back(name, seconds(work));
  }

  static void draw(Library& store) {
    keep(store.read_windows(amount(50), [](int i) {
      const Place corner = place(i + 1);
      return GX_ENVELOPE{corner.x, corner.y, corner.x + 4, corner.y + 4};
    }));
  }
  // As sessions do that stay open.
  static void look_around(Library& store) {
    for (int i = 0; i < 3; ++i) {
      store.read(nullptr);
      draw(store);
    }
  }
  // Lets DEFAULT point at the store's current state, which is closed first. The info is fetched on
  // every call because an earlier publishing has changed what DEFAULT points at.
  static void move_default(Library& store) {
    GX_VERSIONINFO* version = nullptr;
    Library::check(GX_versioninfo_create(&version));
    Library::check(GX_version_get_info(store.connection(), "DEFAULT", version));
    Library::check(GX_state_close64(store.connection(), store.state));
    Library::check(GX_version_change_state64(store.connection(), version, store.state));
    GX_versioninfo_free(version);
  }

  void edit_versions(const Instance& instance) {
    Library store(instance);
    // With a count of 10'000 there are 25'000 rows: 1 to 10'000 are edited and later deleted,
    // 10'001 to 20'000 are edited in the state that is given up, and the rest stay as they were.
    store.add(1, count_ * 5 / 2);
    store.register_table(true);
    store.keep_history();
    // Has to come before the first edit, so that the statistics know nothing of what the steps
    // below do.
    run_program(analyze_);
    Library colleague(instance, Library::kKnown);
    begin_edit(store);
    // The colleague begins in the same state, and sees what is published only when its state is
    // set again below.
    colleague.state = store.state;
    for (Library* each : {&store, &colleague}) look_around(*each);
    step("edit", [&] { store.edit(1, count_); });
    step("read what was edited", [&] { store.read(nullptr); });
    step("draw windows of it", [&] { draw(store); });
    step("publish", [&] { move_default(store); });
    colleague.state = store.state;
    step("read what a colleague has published", [&] { colleague.read(nullptr); });
    step("draw windows of that", [&] { draw(colleague); });
    // move_default() has closed the published state, so the deletion gets a new one beneath it.
    begin_edit(store);
    step("delete", [&] {
      const std::string rows = "id <= " + std::to_string(count_);
      Library::check(GX_stream_set_state64(store.stream(), store.state, -1, 0));
      Library::check(GX_stream_delete_from_table(store.stream(), "t", rows.c_str()));
    });
    step("publish deletions", [&] { move_default(store); });
    // Not timed: it only gives the next step something to throw away.
    store.edit(count_ + 1, count_);
    step("give up a state",
         [&] { Library::check(GX_state_delete64(store.connection(), store.state)); });
    // The state that was current has just been deleted, so both sessions go back to 0 before the
    // tree is compressed.
    store.state = colleague.state = 0;
    step("tidy up", [&] { Library::check(GX_state_compress_tree(store.connection())); });
  }

  void edit_branch(const Instance& instance) {
    Library store(instance);
    store.add(1, count_ * 5 / 2);
    store.register_table(false);
    store.give_branches();
    run_program(analyze_);
    GX_BRANCHINFO* branch = nullptr;
    int32_t id = 0;
    Library::check(GX_branchinfo_create(&branch));
    Library::check(GX_branchinfo_set_name(branch, u"work"));
    Library::check(GX_branch_create(store.connection(), branch, branch));
    Library::check(GX_branchinfo_get_id(branch, &id));
    // Changes the first count_ rows with one statement. The second timed call meets rows that the
    // branch has already changed, which the first did not.
    const auto update = [&] {
      const std::string rows = "id <= " + std::to_string(count_);
      Library::check(GX_table_update_branch_by_set(store.connection(), u"t", u"number = number + 1",
                                                   std::u16string(rows.begin(), rows.end()).c_str(),
                                                   0, 0, 0));
    };
    // Asks the connection for the time instead of the local clock, for the calls that take a
    // moment.
    const auto now = [&] {
      double moment = 0;
      Library::check(GX_connection_utc_time(store.connection(), &moment));
      return moment;
    };
    // Enters the branch while it is still empty, so that look_around() reads through it before the
    // first edit.
    store.work_in(id);
    look_around(store);
    step("edit in a branch", update);
    step("edit there again", update);
    step("read the branch", [&] { store.read(nullptr); });
    step("draw windows of it", [&] { draw(store); });
    step("post",
         [&] { Library::check(GX_table_post_branch(store.connection(), u"t", 0, branch, now())); });
    step("reconcile", [&] {
      Library::check(GX_branch_reconcile(store.connection(), branch, now()));
      // Fetches the branch again, as part of the timed step, so that the purge below gets the info
      // as it is after reconciling.
      Library::check(GX_branch_get_info_by_id(store.connection(), id, branch));
    });
    store.work_in(id);
    update();
    step("give up what a branch has",
         [&] { Library::check(GX_table_purge_branch(store.connection(), u"t", branch)); });
    GX_branchinfo_free(branch);
  }

  const int32_t count_;
  std::string analyze_;
  std::vector<std::pair<std::string, double>> times_;
};

void compare_bulks() {
  const Server server;
  // Without this, autovacuum could refresh the statistics between two steps, and the plans would
  // no longer rest on those from before the edits.
  run_program("psql -qh " + server.host() +
              " template1 -c 'ALTER SYSTEM SET autovacuum = off' -c 'SELECT pg_reload_conf()' "
              ">/dev/null");
  std::vector<std::pair<std::string, double>> tenth;
  for (const int32_t count : {10'000, 100'000}) {
    const Bulk bulk(server.host(), amount(count));
    // In the first round tenth is empty and nothing is printed. In the second, a step that took
    // 0.2 seconds for the small count is set beside 2 seconds.
    for (size_t i = 0; i < tenth.size(); ++i) {
      const auto& [name, time] = bulk.times()[i];
      print_ratio(("editors: " + name + ", " + std::to_string(amount(count)) + " rows").c_str(),
                  time, "ten times a tenth of them", 10 * tenth[i].second);
    }
    // A copy, since bulk ends with this round.
    tenth = bulk.times();
  }
}

#endif

}  // namespace

int main() {
#ifdef KOB_CLUSTER
  compare_bulks();
#endif
  {
    Library few("few-locks.db"), many("many-locks.db");
    lock_rows(few, 1'000'000, amount(100));
    lock_rows(many, 1'000'000, amount(10'000));
    compare(
        "editors: one more lock beside 10,000", "beside 100", [&] { lock_and_free(many); },
        [&] { lock_and_free(few); });
  }
  Library first("few-states.db"), last("many-states.db");
  first.register_table(true);
  last.register_table(true);
  // Only this store gets the long line of states. The other starts without any, though edit() adds
  // some to both in every round.
  begin_edits(last, amount(20'000));
  compare(
      "editors: an edit behind 20,000 states", "the first", [&] { edit(last); },
      [&] { edit(first); });
}
