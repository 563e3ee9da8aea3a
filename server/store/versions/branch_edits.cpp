// What streams see of branches, and the edits that clients make there.
#include <algorithm>
#include <cmath>

#include "server/store/database/condition.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/tables/written_clauses.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/branch_rows.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/held_states.h"

namespace kob::store {
namespace {

// Only what is new: a branch may have a hundred thousand edits, and a session asks for them again
// and again.
int32_t add_edits(Session& s, int32_t branch, double until, Line* edits) {
  Statement row = s.database.prepare(
      "SELECT edit_id FROM kob_branch_edits WHERE branch_id = ?1 AND edit_id > ?2 AND (?3 = 0 OR "
      "moment <= ?3) ORDER BY edit_id");
  if (!row.ok()) return s.dbms_error();
  row.bind(1, int64_t{branch}).bind(2, edits->empty() ? 0 : edits->back()).bind(3, until);
  while (row.step()) edits->push_back(row.number(0));
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// Behind a list of all that were there until a moment.
bool has_more_edits(Session& s, int32_t branch, double until, const Line& edits) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM kob_branch_edits WHERE branch_id = ? AND edit_id > ? AND moment <= ? LIMIT 1");
  row.bind(1, int64_t{branch}).bind(2, edits.empty() ? 0 : edits.back()).bind(3, until);
  return row.step() || !row.is_done();
}

KnownEdits::OfBranch& known_edits(Session& s, int32_t branch) {
  constexpr size_t kMost = 8;
  KnownEdits& known = s.known_edits;
  if (known.num_undone != s.num_undone) known = {{}, {}, s.num_undone};
  if (known.of_branches.size() == kMost && !known.of_branches.contains(branch))
    known.of_branches.clear();
  return known.of_branches[branch];
}

int32_t find_edits(Session& s, int32_t branch, double until, const BranchLine* before,
                   std::shared_ptr<const Line>* edits) {
  if (!kListsEdits) return GXE_SUCCESS;
  if (until && before && before->edits && !has_more_edits(s, branch, until, *before->edits)) {
    *edits = before->edits;
    return GXE_SUCCESS;
  }
  const std::shared_ptr<Line> all = until ? std::make_shared<Line>() : known_edits(s, branch).ids;
  *edits = all;
  return add_edits(s, branch, until, all.get());
}

// The one that counts as the edit of the session as long as nobody has entered another.
int64_t newest_edit(Session& s, int32_t branch, double moment) {
  Statement row = s.database.prepare(
      "SELECT edit_id, moment FROM kob_branch_edits WHERE branch_id = ? ORDER BY edit_id DESC "
      "LIMIT 1");
  return row.ok() && row.bind(1, int64_t{branch}).step() && row.real(1) == moment ? row.number(0)
                                                                                  : 0;
}

int32_t is_outdated(Session& s) {
  return s.error(GXE_BRANCH_HAS_MOVED, 0,
                 u"reconciled since the session was set: set another, with a new GX_BRANCHSESSION");
}

// Whoever goes on with an old ancestor moment would copy old values into his edits, where nobody
// sees a conflict any more.
int32_t take_edit(Session& s) {
  BranchSession& session = s.branch;
  if (!session.id || !session.edits) return GXE_NO_BRANCH_SESSION;
  if (session.edit && session.edit_kept == s.num_commands && session.edit_undone == s.num_undone)
    return GXE_SUCCESS;
  Branch branch;
  if (int32_t status = find_named_branch(s, session.id, &branch)) return status;
  if (branch.info.ancestor_moment != session.ancestor) return is_outdated(s);
  const bool is_known = session.edit && session.edit_undone == s.num_undone;
  if (!is_known || newest_edit(s, session.id, session.moment) != session.edit) {
    int32_t status = enter_edit(s, session.id, session.moment, session.user, &session.edit);
    if (!status) status = show_edit(s);
    if (status) return status;
    known_edits(s, session.id);  // forgets what was undone
    s.known_edits.own.push_back(session.edit);
  }
  session.edit_kept = s.num_commands;
  session.edit_undone = s.num_undone;
  return GXE_SUCCESS;
}

// --- Sessions ---

bool is_same_moment(double a, double b) {
  return std::fabs(a - b) < kMillisecond;
}

// The moment is that of the next change. One that has been overtaken by others is moved.
int32_t begin_default(Session& s, double moment, BranchSession* session) {
  const int32_t status = moment ? want_moment(s, moment) : GXE_SUCCESS;
  session->moment = next_moment(s);
  return status == GXE_INVALID_DATE ? GXE_SUCCESS : status;
}

int32_t find_newest_moment(Session& s, int32_t branch, double* moment) {
  KnownEdits::OfBranch& known = known_edits(s, branch);
  Statement newer = s.database.prepare(
      "SELECT max(edit_id), max(moment) FROM kob_branch_edits WHERE branch_id = ? AND edit_id > ?");
  if (!newer.ok() || !newer.bind(1, int64_t{branch}).bind(2, known.newest_until).step())
    return s.dbms_error();
  if (!newer.is_null(0)) {
    known.newest_until = newer.number(0);
    known.newest = std::max(known.newest, newer.real(1));
  }
  *moment = known.newest;
  return GXE_SUCCESS;
}

int32_t begin_named(Session& s, double moment, double ancestor, BranchSession* session) {
  Branch branch;
  if (int32_t status =
          find_branch(s, session->id, &branch, session->edits ? Use::kEdit : Use::kSee))
    return status;
  session->ancestor = branch.info.ancestor_moment;
  if (ancestor && !is_same_moment(ancestor, session->ancestor)) return is_outdated(s);
  // Who publishes the millisecond that it is now means this session, too (moment_of_date).
  session->moment = moment ? moment : std::nextafter(now(), 0.0);
  return lift_moment(s, branch, &session->moment);
}

int32_t begin_session(Session& s, GX_BRANCHSESSION* given) {
  BranchSession session;
  session.is_set = true;
  session.id = given->branch_id;
  session.edits = given->editing != 0;
  session.user = view(given->user_name);
  if (!view(given->realm).empty()) (session.user += u'@') += view(given->realm);
  if (session.user.empty()) session.user = user_of(s);
  double moment = given->edit_moment ? moment_of_date(given->edit_moment) : 0;
  const double ancestor = given->ancestor_moment ? moment_of_date(given->ancestor_moment) : 0;
  if (int32_t status = check_given(s, &moment)) return status;
  if (int32_t status = session.id ? begin_named(s, moment, ancestor, &session)
                                  : begin_default(s, moment, &session))
    return status;
  given->edit_moment = date_of(session.moment);
  given->ancestor_moment = session.ancestor ? date_of(session.ancestor) : 0;
  s.branch = std::move(session);
  return GXE_SUCCESS;
}

// What streams know of the branch would not grow by the edits of another session.
void show_branch_of_session(Session& s) {
  ++s.states.stamp;
  for (const auto& [id, cursor] : s.cursors) see_branch_of_session(s, &cursor->settings.sight.seen);
}

}  // namespace

int32_t check_given(Session& s, double* moment) {
  if (int32_t status = settle_changes(s, *moment)) return status;
  const double last = last_moment(s);
  if (*moment > std::max(now() + kMillisecond, last)) return GXE_INVALID_BRANCH_MOMENT;
  if (*moment && last > *moment && last - *moment < kMillisecond) *moment = last;
  return GXE_SUCCESS;
}

int32_t lift_moment(Session& s, const Branch& branch, double* moment) {
  double newest = 0;
  const int32_t status = find_newest_moment(s, branch.id(), &newest);
  *moment =
      std::max(*moment, std::nextafter(std::max(newest, branch.info.branch_moment), HUGE_VAL));
  return status;
}

int32_t enter_edit(Session& s, int32_t branch, double moment, std::u16string_view user,
                   int64_t* id) {
  // Behind moments of a clock that was ahead: "now" comes from the last one of the store.
  if (moment > now() + kMillisecond)
    if (int32_t status = pass_moment(s, moment)) return status;
  ++s.states.stamp;  // streams of this session look at it, too, whatever they show of the branch
  Statement row = s.database.prepare(
      "INSERT INTO kob_branch_edits (branch_id, moment, user_name) VALUES (?, ?, ?)");
  if (!row.ok() || !row.bind(1, int64_t{branch}).bind(2, moment).bind(3, user).run())
    return s.dbms_error();
  *id = last_edit(s, branch);
  return GXE_SUCCESS;
}

int32_t end_edits(Session& s, int32_t branch) {
  return change_catalogue(s,
                          "INSERT INTO kob_branch_edits (branch_id, moment, user_name) SELECT "
                          "branch_id, moment, user_name FROM kob_branch_edits WHERE branch_id = ? "
                          "ORDER BY edit_id DESC LIMIT 1",
                          int64_t{branch});
}

// The lines are those of differing_rows(): "here" is the branch, which alone has its open edits,
// and "there" the default branch, which alone has what others have changed since the ancestor
// moment.
int32_t find_branch_lines(Session& s, const Seen& seen, Lines* lines, const BranchLine* before) {
  auto& [here, there, only_here, only_there] = lines->branches;
  if (!seen.branch) {
    if (seen.moment) here.since = whole_moment(seen.moment);
    return GXE_SUCCESS;
  }
  Branch branch;
  if (int32_t status = find_branch(s, seen.branch, &branch)) return status;
  if (seen.ancestor < branch.trimmed_ancestor || (seen.until && seen.until < branch.trimmed_moment))
    return GXE_INVALID_BRANCH_MOMENT;
  std::shared_ptr<const Line> edits;
  if (int32_t status = find_edits(s, seen.branch, seen.until, before, &edits)) return status;
  const int64_t ancestor = whole_moment(seen.ancestor),
                until = seen.until ? whole_moment(seen.until) : BranchLine::kNever;
  here.edits = only_here.edits = edits;
  here.branch = only_here.branch = seen.branch;
  here.last = only_here.last = seen.until ? whole_moment(seen.until) : 0;
  here.posted = here.since = only_there.since = ancestor;
  there.since = only_here.posted = only_there.until = until;
  only_there.except = seen.branch;
  return GXE_SUCCESS;
}

int32_t take_branch_lines(Session& s, const Seen& seen) {
  auto lines = std::make_shared<Lines>();
  const int32_t status = find_branch_lines(s, seen, lines.get());
  return status ? status : show_lines(s, kOfCommand, std::move(lines));
}

Seen seen_of(const Branch& branch, double until) {
  Seen seen;
  seen.branch = branch.id();
  seen.ancestor = branch.info.ancestor_moment;
  seen.until = until;
  return seen;
}

void see_branch_of_session(const Session& s, Seen* seen) {
  if (seen->has_own_branch) return;
  seen->branch = s.branch.id;
  seen->ancestor = s.branch.ancestor;
}

int32_t begin_edit(Session& s, Sight& sight) {
  const int32_t status = take_edit(s);
  return status ? status : sight.look(s);
}

void end_branch_session(Session& s) {
  if (!s.branch.is_set) return;
  s.branch = {};
  show_branch_of_session(s);
}

void set_branch_session(Session& s) {
  GX_BRANCHSESSION session{};
  s.pass(CH_read_branch_session, &session);
  const int32_t status = begin_session(s, &session);
  if (!status) show_branch_of_session(s);
  s.answer(status);
  if (!status) s.pass(CH_write_branch_session, &session);
}

// --- Edits by a clause of SQL ---

namespace {

// "a = 1, b = b + 1": the ids of rows stay, and so does what the server itself keeps of an entry.
int32_t check_set_clause(Session& s, const VersionedTable& table, const std::string& clause) {
  bool begins = true;
  for (Tokens token(clause); token;) {
    const std::u16string name = begins ? column_name(s, table.name, from_utf8(*token)) : u"";
    if (begins && (table.is_row_id(name) || is_same_word(name.substr(0, 4), u"kob_") ||
                   place_of(table.columns, name) < 0))
      return place_of(table.columns, name) < 0 ? GXE_COLUMN_NOT_FOUND : GXE_COLUMN_IS_READ_ONLY;
    begins = token.is(",");
    if (begins)
      token.next();
    else
      token.skip();
  }
  return s.has_failed ? s.error_status : GXE_SUCCESS;
}

int32_t choose_ids(Session& s, const std::string& query, std::vector<int64_t>* ids) {
  Statement row = prepare_clause(s.database, query);
  if (!row.ok()) return s.dbms_error();
  forget_plan(row);
  while (row.step()) ids->push_back(row.number(0));
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// The chosen rows get entries as they are, which are then changed. The clauses know the table by
// its name alone, and its rows are those of the branch.
int32_t update_branch(Session& s, const VersionedTable& table, const std::string& clause,
                      const Condition& condition) {
  Sight sight;
  see_branch_of_session(s, &sight.seen);
  if (int32_t status = begin_edit(s, sight)) return status;
  if (int32_t status = take_branch_lines(s, sight.seen)) return status;
  const auto with_tables = [&](const std::string& sql) { return with_states(s, sight, sql); };
  const std::string id = quoted(table.row_id), name = quoted_table(table.name),
                    columns = names_in_changes(table), entries = table.changes(),
                    edit = std::to_string(s.branch.edit);
  // The entries are no layer, and would take shapes of any: the table itself tells whether it does.
  if (int32_t status = check_clause(s, "UPDATE " + name + " SET " + clause)) return status;
  std::vector<int64_t> ids;
  const std::string where = condition.where() + condition.tail();
  if (int32_t status = choose_ids(s, with_tables("SELECT " + id + " FROM " + name + where), &ids))
    return status;
  const std::string chosen = choose_rows(s, table, std::move(ids));
  const int32_t status = s.run(
      with_tables("INSERT INTO " + entries + " (kob_state, kob_gone, " + columns + ") SELECT " +
                  edit + ", 0, " + columns + " FROM " + name + " v WHERE " + chosen +
                  table.all_before_writing() + " ON CONFLICT (" + id + ", kob_state) DO NOTHING")
          .c_str());
  return status ? status
                : run_clause(s, with_tables("UPDATE " + entries + " AS v SET " + clause +
                                            " WHERE v.kob_state = " + edit + " AND " + chosen));
}

}  // namespace

// The rows are those that the branch shows now, whatever moment the caller has seen.
int32_t update_by_clause(Session& s, const TableName& name, const Text& set, const Text& where,
                         const GivenMoment& seen, int32_t handle, int32_t all_others) {
  return s.whole([&]() -> int32_t {
    VersionedPtr table;
    double moment = seen.day;
    if (int32_t status = find_multibranch(s, name, &table)) return status;
    if (int32_t status = check_given(s, &moment)) return status;
    const std::string clause = piece_of_sql(set);
    if (int32_t status = check_set_clause(s, *table, clause)) return status;
    Condition condition(where);
    if (handle) {
      std::string logged;
      if (int32_t status =
              find_logged_rows(s, handle, table->name, quoted_table(table->name), &logged))
        return status;
      condition.also(all_others ? "NOT (" + logged + ")" : logged);
    }
    if (s.branch.id) return update_branch(s, *table, clause, condition);
    return run_clause(s, "UPDATE " + quoted_table(table->name) + " SET " + clause +
                             where_to_change(s, table->name, condition));
  });
}

const Commands kCommands = {
    {Command::SetBranchSessionInfo, served<set_branch_session>},
    {Command::TableUpdateBranchBySet, served<update_by_clause>},
};

}  // namespace kob::store
