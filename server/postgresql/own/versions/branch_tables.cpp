#include "own/versions/branch_tables.h"

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/branches.h"

namespace kob::store {

bool has_branches(Session& s) {
  return has_catalogue(s);
}

int32_t make_branches(Session& s) {
  const int32_t status = make_catalogue(s);
  return status ? status : check_store(s);
}

// --- Tables -------------------------------------------------------------------------------------

namespace {

// "kob_branch_7", which lies beside the table.
std::string name_beside(const VersionedTable& table, const char* kind) {
  const TablePath changes = path_of(from_utf8(table.changes()));
  return TablePath{changes.schema, from_utf8(kind + std::to_string(table.registration))}.sql();
}

std::string triggers_sql(const VersionedTable& table, const std::string& function) {
  const std::string number = std::to_string(table.registration);
  const auto trigger = [&](const std::string& kind, const std::string& event,
                           const std::string& rows) {
    return "CREATE TRIGGER kob_branch_" + kind + "_" + number + " " + event + " ON " +
           quoted_table(table.name) + rows + " FOR EACH STATEMENT " + kWithStore +
           "EXECUTE FUNCTION " + function + "();";
  };
  const std::string before = " OLD TABLE AS kob_old", after = " NEW TABLE AS kob_new";
  return trigger("insert", "AFTER INSERT", " REFERENCING" + after) +
         trigger("update", "AFTER UPDATE", " REFERENCING" + before + after) +
         trigger("delete", "AFTER DELETE", " REFERENCING" + before) +
         trigger("truncate", "BEFORE TRUNCATE", "") +
         alone_trigger_sql("kob_branches_need_all_changes", quoted_table(table.name), function);
}

}  // namespace

// Nobody else changes the table until the transaction ends: all that was done before is no history,
// and all that comes is one.
int32_t watch_default_branch(Session& s, const VersionedTable& table) {
  const std::string number = std::to_string(table.registration),
                    function = name_beside(table, "kob_branch_"),
                    unsettled = name_beside(table, "kob_unsettled_");
  const int32_t status = s.run(
      ("LOCK TABLE " + quoted_table(table.name) + " IN SHARE ROW EXCLUSIVE MODE; CREATE INDEX ON " +
       table.changes() + " (kob_state); CREATE UNLOGGED TABLE " + unsettled +
       " (tx xid8 PRIMARY KEY); SELECT kob_store.kob_write_branch_trigger(" + number + ");" +
       "SELECT kob_store.kob_watch_edits(" + number +
       ");"
       "REVOKE ALL ON FUNCTION " +
       function + "() FROM PUBLIC; CREATE CONSTRAINT TRIGGER kob_settle_" + number +
       " AFTER INSERT ON " + unsettled +
       " DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION " + function + "();" +
       triggers_sql(table, function))
          .c_str());
  if (status) return status;
  const int32_t given =
      give_to_owner(s, table, {"TABLE " + unsettled, "FUNCTION " + function + "()"});
  return given ? given : enter_table_with_branches(s, table.registration);
}

// What the open transaction has changed would keep the tables from going.
int32_t leave_default_branch(Session& s, const VersionedTable& table) {
  const int32_t status = settle_changes(s);
  return status
             ? status
             : s.run(("DROP FUNCTION IF EXISTS " + name_beside(table, "kob_branch_") +
                      "() CASCADE; DROP TABLE IF EXISTS " + name_beside(table, "kob_unsettled_") +
                      " CASCADE; DELETE FROM kob_branch_tables WHERE reg_id = " +
                      std::to_string(table.registration))
                         .c_str());
}

// --- Lines --------------------------------------------------------------------------------------

std::string branches_as_array(const Lines& lines) {
  std::string array;
  for (const BranchLine& line : lines.branches) {
    // Without a branch no edit lies between the two ids.
    const int64_t first = line.branch ? line.branch * kEditsOfABranch : 1,
                  last = line.branch ? first + kEditsOfABranch - 1 : 0;
    add_to(array,
           as_array({-line.since, -line.until, line.except, first, last, line.posted, line.last}),
           ",");
  }
  return "{" + array + "}";
}

// Sub-selects are run once, and not for each row. "+ 0" keeps PostgreSQL from looking for the
// states in their index, which would mostly give it all history where a window has some rows.
std::string sees_entry(ToldLine line, const std::string& row) {
  const auto number = [&](int place) {
    return "(SELECT (current_setting('kob.branches_" + std::to_string(line.stream) +
           "')::bigint[])[" + std::to_string(line.which + 1) + "][" + std::to_string(place) + "])";
  };
  const std::string state = row + "kob_state", post = row + "kob_post",
                    is_edit = " BETWEEN " + number(4) + " AND " + number(5);
  return "(" + state + " + 0 < " + number(1) + " AND " + state + " >= " + number(2) + " AND " +
         post + " IS DISTINCT FROM " + number(3) + " OR " + state + is_edit + " AND (" + post +
         " IS NULL OR " + post + " > " + number(6) + ") AND (" + number(7) + " = 0 OR " + state +
         " IN (SELECT edit_id FROM kob_branch_edits WHERE edit_id" + is_edit +
         " AND moment * 2147483648::float8 <= " + number(7) + "::float8)))";
}

// --- Sessions -----------------------------------------------------------------------------------

int32_t show_edit(Session& s) {
  Statement set = s.database.prepare("SELECT set_config('kob.edit', ?, false)");
  return set.bind(1, std::string_view(std::to_string(s.branch.edit))).run() ? GXE_SUCCESS
                                                                            : s.dbms_error();
}

int64_t last_edit(Session& s, int32_t branch) {
  return branch * kEditsOfABranch + s.database.last_id();
}

namespace {

// Why nobody may change the default branch now, as the triggers raise it (status_of), or nothing.
std::string refusal_of(const BranchSession& session) {
  if (!session.is_set || session.default_is_open) return "";
  return session.id ? "KB005" : session.edits ? "" : "KB006";
}

}  // namespace

bool tell_triggers(Session& s, int32_t posted) {
  Statement set = s.database.prepare(
      "SELECT set_config('kob.default_branch', ?1, false), set_config('kob.posting', ?2, false)");
  const std::string branch = posted ? std::to_string(posted) : "";
  return set.bind(1, std::string_view(refusal_of(s.branch)))
      .bind(2, std::string_view(branch))
      .run();
}

// A rollback may have taken back what they were told.
void guard_default_branch(Session& s) {
  auto& told = s.default_branch;
  const std::string refusal = refusal_of(s.branch);
  if (!told.was_refused && refusal.empty()) return;
  if (told.is_told && told.refusal == refusal) return;
  if (tell_triggers(s, 0)) told = {true, true, refusal};
}

// --- What others do in another way (branches.h) -------------------------------------------------

int32_t keep_branch(Session& s, int32_t id) {
  Statement keep = s.database.prepare("SELECT kob_keep_branch(?)");
  if (!has_branches(s)) return why_not_found(s, GXE_SUCCESS);
  return keep.bind(1, int64_t{id}).run() ? GXE_SUCCESS : s.dbms_error();
}

// What others have changed there is committed then, so that the look for conflicts sees it.
int32_t keep_rows(Session& s, const VersionedTable& table, const std::string& ids) {
  return run_in_table(s, table.registration,
                      "SELECT count(*) FROM (SELECT 1 FROM " + quoted_table(table.name) +
                          " WHERE " + quoted(table.row_id) + " IN " + ids + " FOR UPDATE) kept");
}

int32_t settle_changes(Session& s, double wanted) {
  if (!s.database.in_transaction() || !has_branches(s)) return why_not_found(s, GXE_SUCCESS);
  Statement settle = s.database.prepare("SELECT kob_settle(?)");
  return settle.bind(1, wanted).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t pass_moment(Session& s, double moment) {
  if (int32_t status = settle_changes(s)) return status;
  Statement pass = s.database.prepare("SELECT kob_pass_moment(?)");
  return pass.bind(1, moment).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t take_edited_table(Session& s, int32_t branch, VersionedPtr* table) {
  const int64_t first = branch * kEditsOfABranch;
  const std::string edits = "'" + as_array({first, first + kEditsOfABranch - 1}) + "'";
  if ((*table)->has_former_columns()) {
    if (int32_t status = let_edits_follow(s, **table, edits)) return status;
    *table = multibranch_table(s, (*table)->name);
  }
  if (*table && is_no_concern(s, **table, edits)) table->reset();
  return GXE_SUCCESS;
}

// The list gets the type of the column by itself. One of another type PostgreSQL would go through
// for each row. So it has no ids that don't fit: there are no rows with these.
std::string is_one_of(Session&, const VersionedTable& table, const std::string& row,
                      std::vector<int64_t> ids) {
  table.note_written();
  std::erase_if(ids, [&](int64_t id) { return !table.may_have_id(id); });
  return row + "." + quoted(table.row_id) + " = ANY ('" + as_array(ids) + "')";
}

}  // namespace kob::store
