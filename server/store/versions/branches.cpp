// The records of branches: made, found, changed and deleted.
#include "server/store/versions/branches.h"

#include "base/system/host.h"
#include "base/system/record_tags.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/catalogue_row.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/branch_rows.h"
#include "server/store/versions/held_states.h"
#include "server/store/versions/owned_name.h"

namespace kob::store {

// The order of these pairs is the order in which select_sql names the columns and find reads them
// back. The id is missing on purpose, since select_sql puts it in front. A column that is added
// here must also get a value in kFirstBranch, or the same SELECT fails in a store without the
// table.
template <class Columns>
void columns(Columns& c, Branch& b) {
  c("name", b.info.name);
  c("owner", b.info.owner);
  c("flags", b.info.flags);
  c("description", b.info.description);
  c("service_name", b.info.service_name);
  c("branch_guid", b.info.branch_guid);
  c("creation_time", b.info.creation_time);
  c("branch_moment", b.info.branch_moment);
  c("ancestor_moment", b.info.ancestor_moment);
  c("previous_ancestor_moment", b.info.previous_ancestor_moment);
  c("reconcile_moment", b.info.reconcile_moment);
  c("validation_moment", b.info.validation_moment);
  c("trimmed_moment", b.trimmed_moment);
  c("trimmed_ancestor", b.trimmed_ancestor);
}

namespace {

// What a store without the table stands for. Clients compare its moments with dates.
constexpr const char* kFirstBranch =
    "(SELECT *, unset AS creation_time, unset AS branch_moment, unset AS ancestor_moment, unset AS "
    "previous_ancestor_moment, unset AS reconcile_moment, unset AS validation_moment, unset AS "
    "trimmed_moment, unset AS trimmed_ancestor FROM (SELECT 0 AS branch_id, 'DEFAULT' AS name, "
    "'kob' AS owner, 1 AS flags, '' AS description, '' AS service_name, '' AS branch_guid, "
    "CAST(NULL AS timestamp) AS unset) named) first_branch";

std::string table_of_branches(Session& s) {
  return has_branches(s) ? "kob_branches" : kFirstBranch;
}
// The id is column 0, so the columns of Branch begin at 1, which find relies on.
std::string select_sql(Session& s) {
  return "SELECT branch_id, " + columns_of<Branch>().names + " FROM " + table_of_branches(s);
}

// The last value is true for the default branch, whose id is 0.
Shared shared(const Branch& branch) {
  return {std::u16string(view(branch.info.owner)), branch.info.flags, !branch.id()};
}

// Takes a statement that is prepared and bound, and reads its first row; where several match,
// their order decides. A statement that failed to prepare may come here, too, and becomes the
// error of the database. When no row is found, `branch` stays as it was.
int32_t find(Session& s, Statement row, Branch* branch, Use use) {
  if (!row.ok()) return s.dbms_error();
  if (!row.step()) return why_not_found(s, GXE_BRANCH_NOT_FOUND);
  *branch = {};
  branch->info.branch_id = static_cast<int32_t>(row.number(0));
  read_columns(row, 1, *branch);
  // The one row has been read, so the statement is ended before check_use and last_moment go on
  // with the session.
  row.reset();
  // By now `branch` is filled, even if the use is refused: callers must look at the status before
  // they use it.
  if (int32_t status = check_use(s, shared(*branch), use)) return status;
  // Whatever others commit to the default branch is published.
  if (!branch->id()) branch->info.branch_moment = last_moment(s);
  return GXE_SUCCESS;
}

// Anybody finds DEFAULT. Of the others the caller's own comes first, then the oldest of that name.
int32_t find(Session& s, const OwnedName& name, std::u16string_view service, Branch* branch) {
  // A PostgreSQL database without a store knows no NOCASE either.
  if (!has_branches(s))
    return is_same_word(name.name, u"DEFAULT") && service.empty()
               ? find_branch(s, 0, branch)
               : why_not_found(s, GXE_BRANCH_NOT_FOUND);
  // A comparison in ORDER BY gives 0 where the owner matches, so matches come first. Say ann asks
  // for "plan" without an owner, and there are 3 of bob and 5 of ann: the first key is 1 for both,
  // the second is 1 for bob and 0 for ann, so 5 is found in spite of its higher id. With the owner
  // bob, the WHERE leaves just 3. An empty service name leaves that condition out.
  Statement row = s.database.prepare(
      select_sql(s) +
      " WHERE name = ?1 COLLATE NOCASE AND (?2 = '' OR owner = ?2 COLLATE NOCASE OR branch_id = 0) "
      "AND (?4 = '' OR service_name = ?4) ORDER BY owner <> ?2 COLLATE NOCASE, owner <> ?3 COLLATE "
      "NOCASE, branch_id");
  if (row.ok()) row.bind(1, name.name).bind(2, name.owner).bind(3, user_of(s)).bind(4, service);
  return find(s, std::move(row), branch, Use::kSee);
}

// As clients know it.
GX_BRANCHINFO told(const Branch& branch) {
  // A copy, so that the caller's record keeps its Julian days.
  GX_BRANCHINFO b = branch.info;
  record::set_tag(&b);
  put(b.name, OwnedName::told(view(b.name)));
  put(b.owner, OwnedName::told(view(b.owner)));
  // 0 means that there is no such moment and must stay 0; date_of would make a date far in the
  // past of it. Others are shifted by julian_of(0): a moment 45000.5 days behind that becomes the
  // date 45000.5.
  for (double* moment : {&b.creation_time, &b.branch_moment, &b.ancestor_moment,
                         &b.previous_ancestor_moment, &b.reconcile_moment, &b.validation_moment})
    if (*moment) *moment = date_of(*moment);
  return b;
}

// The status goes first and the record follows on success alone, so `branch` may be empty or half
// filled when there is an error.
void answer(Session& s, int32_t status, const Branch& branch) {
  s.answer(status);
  if (status) return;
  const GX_BRANCHINFO info = told(branch);
  s.pass(CH_write_branch, &info);
}

std::u16string new_guid() {
  GXS_UUID_generator* generator = nullptr;
  if (GXS_UUID_create_generator(&generator)) throw std::bad_alloc();
  // Frees the generator on each way out, also when the calls below throw.
  const std::unique_ptr<GXS_UUID_generator, decltype(&GXS_UUID_free_generator)> owner(
      generator, GXS_UUID_free_generator);
  uint8_t uuid[1][16];
  int32_t count = 0;
  // Room for the 36 characters of a UUID, two braces around them and the final zero.
  char text[40] = "";
  if (GXS_UUID_generate(generator, 1, uuid, &count) || GXS_UUID_to_string(uuid[0], text))
    throw std::bad_alloc();
  return from_utf8(text);
}

// Another one than `id`. Nobody may pass off his branch as the default one.
bool is_taken(Session& s, const OwnedName& of, int32_t id) {
  // A name is also taken if the default branch bears it, whoever the owner is. `id` keeps a branch
  // from being in its own way: "Plan" can become "plan", though both are the same without regard
  // to case.
  Statement row = s.database.prepare(
      "SELECT 1 FROM kob_branches WHERE name = ? COLLATE NOCASE AND (owner = ? COLLATE NOCASE OR "
      "branch_id = 0) AND branch_id <> ?");
  return row.bind(1, of.name).bind(2, of.owner).bind(3, int64_t{id}).step();
}

// The limit is the name field of the record that clients get.
bool has_room(const OwnedName& of) {
  return of.has_room(std::extent_v<decltype(GX_BRANCHINFO::name)>);
}

// make_branches comes first, since the statements below need the table. The row is read back at
// the end, so the caller gets the branch as the store has it, with its new id.
int32_t create(Session& s, const GX_BRANCHINFO& given, Branch* branch) {
  if (int32_t status = make_branches(s)) return status;
  OwnedName of(view(given.owner), view(given.name));
  // Before the checks, which both depend on the owner.
  if (of.owner.empty()) of.owner = user_of(s);
  if (!has_room(of)) return s.error(GXE_INVALID_BRANCH_NAME, kMisuse, OwnedName::kHasNoRoom);
  // There is no branch to leave out yet, and -1 stands for none.
  if (is_taken(s, of, -1)) return GXE_BRANCH_EXISTS;
  // 0 is no moment but a failure.
  const double moment = take_moment(s);
  if (!moment) return s.dbms_error();
  // Later changes get later moments from here on, so none of them falls at or before the moment at
  // which the branch begins.
  if (int32_t status = pass_moment(s, moment)) return status;
  // ?7 stands three times: a new branch is created, last changed and split from the default one at
  // the same moment.
  Statement row = s.database.prepare(
      "INSERT INTO kob_branches (name, owner, flags, description, service_name, branch_guid, "
      "creation_time, branch_moment, ancestor_moment) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7, ?7)");
  if (!row.ok()) return s.dbms_error();
  row.bind(1, of.name).bind(2, of.owner).bind(3, int64_t{given.flags});
  row.bind(4, view(given.description)).bind(5, view(given.service_name)).bind(6, new_guid());
  if (!row.bind(7, moment).run()) return s.dbms_error();
  // last_id belongs to the INSERT just above, so no other one may come between them.
  return find_branch(s, static_cast<int32_t>(s.database.last_id()), branch, Use::kFind);
}

// With its edits in all tables.
int32_t drop(Session& s, int32_t id) {
  Branch branch;
  // Refuses the default branch, and keeps other editors away until the transaction ends, so no new
  // edits turn up behind the deletions.
  if (int32_t status = find_named_branch(s, id, &branch, Use::kOwn)) return status;
  // The rows in the tables go while the records of the branch and its edits are still there. The
  // first failure ends the work.
  if (int32_t status = for_each_multibranch(s, id, [&](const VersionedTable& table) {
        return run_in_table(
            s, table.registration,
            "DELETE FROM " + table.changes() + " WHERE kob_state IN " + edits_of(id));
      }))
    return status;
  ++s.states.stamp;  // streams of this session see that it has gone
  // The record of the branch itself goes last.
  for (const char* of_branch : {"kob_branch_edits", "MVL_Locks", "kob_branches"})
    if (int32_t status = change_catalogue(
            s, std::string("DELETE FROM ") + of_branch + " WHERE branch_id = ?", int64_t{id}))
      return status;
  return GXE_SUCCESS;
}

}  // namespace

int32_t find_branch(Session& s, int32_t id, Branch* branch, Use use) {
  Statement row = s.database.prepare(select_sql(s) + " WHERE branch_id = ?");
  if (row.ok()) row.bind(1, int64_t{id});
  return find(s, std::move(row), branch, use);
}

// The branch is kept before it is read. The other way round, somebody could still edit it in
// between, and the moments in `branch` would be out of date.
int32_t find_named_branch(Session& s, int32_t id, Branch* branch, Use use) {
  if (!id) return GXE_NOT_ALLOWED;
  const int32_t status = keep_branch(s, id);
  return status ? status : find_branch(s, id, branch, use);
}

// The default branch is not kept, so several sessions can edit it at a time; both ways ask for the
// right to edit.
int32_t find_edited_branch(Session& s, int32_t id, Branch* branch) {
  return id ? find_named_branch(s, id, branch) : find_branch(s, id, branch, Use::kEdit);
}

int32_t enter_table_with_branches(Session& s, int32_t registration) {
  const double moment = take_moment(s);
  if (!moment) return s.dbms_error();
  return change_catalogue(s,
                          "INSERT INTO kob_branch_tables (reg_id, start_moment, behavior_0, "
                          "behavior_1) VALUES (?, ?, 0, 0)",
                          int64_t{registration}, moment);
}

void get_branch(Session& s, const Text& name, const Text& service) {
  Branch branch;
  const int32_t status = find(s, OwnedName(name), service, &branch);
  answer(s, status, branch);
}
void get_branch_by_id(Session& s, int32_t id) {
  Branch branch;
  const int32_t status = find_branch(s, id, &branch);
  answer(s, status, branch);
}

// Works in two steps: the client's clause picks ids, then find_branch reads each branch, which
// gives the default one its present moment. The clause runs on moments as dates, since that is how
// clients write them.
void list_branches(Session& s, const Text& clause) {
  const Condition condition(clause);
  const OneLook look(s.database);
  std::vector<int32_t> ids;
  Statement row =
      prepare_clause(s.database, std::string("SELECT branch_id FROM ") +
                                     (has_branches(s) ? kBranchesWithDates : kFirstBranch) +
                                     condition.where() + condition.tail_or_order("branch_id"));
  if (!row.ok()) return s.answer(s.dbms_error());
  while (row.step()) ids.push_back(static_cast<int32_t>(row.number(0)));
  std::vector<GX_BRANCHINFO> branches;
  for (const int32_t id : ids) {
    Branch branch;
    // kFind goes before may_use so that a branch the user may not see is left out below, instead
    // of ending the whole list with an error.
    const int32_t status = find_branch(s, id, &branch, Use::kFind);
    if (status == GXE_BRANCH_NOT_FOUND) continue;  // somebody has deleted it since
    if (status) return s.answer(status);
    if (may_use(s, shared(branch), Use::kSee)) branches.push_back(told(branch));
  }
  s.answer_list(CH_write_branch_list, branches);
}

void create_branch(Session& s, const GX_BRANCHINFO& given) {
  Branch branch;
  // The client is answered after `alone` has returned, with the status of the whole work.
  const int32_t status = s.alone([&] { return create(s, given, &branch); });
  answer(s, status, branch);
}

// All three columns are overwritten, so the client has to send the values that it wants to keep,
// too. Unlike the other changes, this one is open to the default branch.
int32_t alter_branch(Session& s, const GX_BRANCHINFO& given) {
  return s.alone([&] {
    // The default branch is there before anything has branches.
    int32_t status = given.branch_id ? GXE_SUCCESS : make_branches(s);
    Branch branch;
    if (!status) status = find_branch(s, given.branch_id, &branch, Use::kOwn);
    return status ? status
                  : change_catalogue(s,
                                     "UPDATE kob_branches SET flags = ?, description = ?, "
                                     "service_name = ? WHERE branch_id = ?",
                                     int64_t{given.flags}, view(given.description),
                                     view(given.service_name), int64_t{given.branch_id});
  });
}

int32_t rename_branch(Session& s, const GX_BRANCHINFO& given, const Text& name) {
  return s.alone([&]() -> int32_t {
    Branch branch;
    if (int32_t status = find_named_branch(s, given.branch_id, &branch, Use::kOwn)) return status;
    OwnedName to(u"", name);
    // The owner comes from the record, not from the caller, who may be somebody else with the
    // right to do this.
    to.owner = view(branch.info.owner);
    if (!has_room(to)) return s.error(GXE_INVALID_BRANCH_NAME, kMisuse, OwnedName::kHasNoRoom);
    if (is_taken(s, to, branch.id())) return GXE_BRANCH_EXISTS;
    return change_catalogue(s, "UPDATE kob_branches SET name = ? WHERE branch_id = ?", to.name,
                            int64_t{branch.id()});
  });
}

int32_t give_branch(Session& s, const GX_BRANCHINFO& given, const Text& owner) {
  return s.alone([&]() -> int32_t {
    Branch branch;
    if (int32_t status = find_named_branch(s, given.branch_id, &branch, Use::kOwn)) return status;
    // The name stays and the owner changes, so the pair must be free at the new owner: ann can't
    // give her "plan" to bob if he has a "Plan".
    OwnedName to(owner, u"");
    to.name = view(branch.info.name);
    if (is_taken(s, to, branch.id())) return GXE_BRANCH_EXISTS;
    return change_catalogue(s, "UPDATE kob_branches SET owner = ? WHERE branch_id = ?", to.owner,
                            int64_t{branch.id()});
  });
}

int32_t delete_branch(Session& s, const GX_BRANCHINFO& given) {
  return s.alone([&] { return drop(s, given.branch_id); });
}

const Commands kCommands = {
    {Command::BranchGet, served<get_branch>},
    {Command::BranchGetById, served<get_branch_by_id>},
    {Command::BranchGetList, served<list_branches>},
    {Command::BranchCreate, served<create_branch>},
    {Command::BranchAlter, served<alter_branch>},
    {Command::BranchRename, served<rename_branch>},
    {Command::BranchChangeOwner, served<give_branch>},
    {Command::BranchDelete, served<delete_branch>},
};

}  // namespace kob::store
