// The commands on versions: names, each with an owner, for states. A store in which nothing was
// ever versioned has one, DEFAULT, at the base state.
#include <algorithm>
#include <ctime>

#include "base/protocol/state_record.h"
#include "base/system/decimal.h"
#include "base/system/record_tags.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/access.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/held_states.h"
#include "server/store/versions/lock_changes.h"
#include "server/store/versions/owned_name.h"
#include "server/store/versions/states.h"

namespace kob::store {
namespace {

using Name = OwnedName;
// The limit is the length of the name field in the record that clients get, so it follows that
// field if its size ever changes.
bool has_room(const Name& name) {
  return name.has_room(std::extent_v<decltype(GX_VERSIONINFO::name)>);
}

// The SQL texts in this file write this id as a plain 1: in kFirstVersion, in the find by name, in
// is_taken and in check_free. They have to change along with it.
constexpr int32_t kDefault = 1;  // the id of the first version
// What a store without the table stands for.
constexpr const char* kFirstVersion =
    "(SELECT 1 AS version_id, 'DEFAULT' AS name, 'kob' AS owner, 1 AS flags, 0 AS state_id, '' AS "
    "description, 0 AS parent_version_id, 0 AS creation_time)";

// The columns stand in the order in which read_row takes them by number, 0 to 9, so a change here
// needs one there. The parent comes by a LEFT JOIN, since a version with parent 0, such as DEFAULT
// in kFirstVersion, has no row to join and would otherwise drop out. Callers append their own
// WHERE and use the alias v in it.
std::string select_sql(Session& s) {
  const std::string versions = has_states(s) ? "kob_versions" : kFirstVersion;
  return "SELECT v.version_id, v.name, v.owner, v.flags, v.state_id, v.description, "
         "v.parent_version_id, v.creation_time, p.name, p.owner FROM " +
         versions + " v LEFT JOIN " + versions + " p ON p.version_id = v.parent_version_id";
}

// The record starts out zeroed, so whatever isn't set here goes out as zeros. Expects a row of
// select_sql, on which step() has succeeded.
GX_VERSIONINFO read_row(const Statement& row) {
  GX_VERSIONINFO v{};
  record::set_tag(&v);
  v.version_id = static_cast<int32_t>(row.number(0));
  put(v.name, Name::told(row.text(1)));
  put(v.owner, Name::told(row.text(2)));
  v.flags = static_cast<uint32_t>(row.number(3));
  v.state_id = row.number(4);
  put(v.description, row.text(5));
  v.parent_version_id = static_cast<int32_t>(row.number(6));
  v.creation_time = static_cast<uint32_t>(row.number(7));
  put(v.parent_name, Name::told(row.text(8)));
  put(v.parent_owner, Name::told(row.text(9)));
  return v;
}

// Reduces a record to what the access checks ask for: the owner, the flags and whether it is
// DEFAULT. The owner passes through Name, as in alter and rename, so that all of them compare the
// same form.
Shared shared(const GX_VERSIONINFO& version) {
  return {Name(view(version.owner), u"").owner, version.flags, version.version_id == kDefault};
}

// The common end of both searches. It takes the first row alone, so a query that can match several
// has to sort the right one to the front; when the use of that one is refused, no other is tried.
// The record is filled even when check_use then refuses, so callers must go by the status.
int32_t find(Session& s, Statement row, GX_VERSIONINFO* version, Use use) {
  if (!row.ok()) return s.dbms_error();
  if (!row.step()) return why_not_found(s, GXE_VERSION_NOT_FOUND);
  *version = read_row(row);
  // All values have been copied into the record, so the row isn't needed while the access is
  // checked.
  row.reset();
  return check_use(s, shared(*version), use);
}

// A statement that couldn't be prepared gets no values, but is still handed on: the find above
// turns it into the error of the database.
int32_t find(Session& s, int32_t id, GX_VERSIONINFO* version, Use use = Use::kSee) {
  Statement row = s.database.prepare(select_sql(s) + " WHERE v.version_id = ?");
  if (row.ok()) row.bind(1, int64_t{id});
  return find(s, std::move(row), version, use);
}

// Anybody finds DEFAULT. Of the others the caller's own comes first, then the oldest of that name.
int32_t find(Session& s, const Name& name, GX_VERSIONINFO* version, Use use = Use::kSee) {
  // A PostgreSQL database without a store knows no NOCASE either.
  if (!has_states(s))
    return is_same_word(name.name, u"DEFAULT") ? find(s, kDefault, version, use)
                                               : why_not_found(s, GXE_VERSION_NOT_FOUND);
  // A comparison that is false sorts before one that is true. With version 5, PLAN of bob, and
  // version 8, plan of anna, a search for "Plan" without an owner gives anna version 8 by the
  // second sort key, and gives carl version 5 by the last. With an owner in the name the first key
  // puts his version ahead, while DEFAULT is found whichever owner was written before it.
  Statement row = s.database.prepare(
      select_sql(s) +
      " WHERE v.name = ?1 COLLATE NOCASE AND (?2 = '' OR v.owner = ?2 COLLATE NOCASE OR "
      "v.version_id = 1) ORDER BY v.owner <> ?2 COLLATE NOCASE, v.owner <> ?3 COLLATE NOCASE, "
      "v.version_id");
  if (row.ok()) row.bind(1, name.name).bind(2, name.owner).bind(3, user_of(s));
  return find(s, std::move(row), version, use);
}

void answer(Session& s, int32_t status, const GX_VERSIONINFO& version) {
  s.answer(status);
  if (!status) s.pass(CH_write_version, &version);
}

// The name of version 1 is taken for every owner, so nobody can have a DEFAULT of his own. Other
// names may repeat, as long as the owners differ.
bool is_taken(Session& s, std::u16string_view owner, std::u16string_view name) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM kob_versions WHERE name = ?1 COLLATE NOCASE AND (owner = ?2 COLLATE NOCASE OR "
      "version_id = 1)");
  return row.bind(1, name).bind(2, owner).step();
}

// With a number behind it, of which there is room in the record.
void make_unique(Session& s, Name* of) {
  // A copy, since the loop overwrites the name in each round and every number has to go behind the
  // original one: plan, plan1, plan2, not plan12.
  const std::u16string name = of->name;
  for (int64_t number = 1; is_taken(s, of->owner, of->name); ++number) {
    const std::u16string end = decimal(number);
    size_t length = name.size();
    // Shortens the original, not the number, until both fit. If eight characters had room,
    // "schedule" would become "schedul1", and with the number 10 "schedu10". Each number starts
    // again from the full length, and the loop ends at the latest with the number alone.
    do {
      of->name = name.substr(0, length) + end;
    } while (!has_room(*of) && length--);
  }
}

// The record serves both ways: it brings the wishes of the caller and, on success, is overwritten
// with the stored row. An empty owner means the user of the session.
int32_t create(Session& s, GX_VERSIONINFO* version, bool wants_unique) {
  if (int32_t status = make_states(s)) return status;
  if (int32_t status = check_state(s, version->state_id)) return status;
  Name of(view(version->owner), view(version->name));
  if (of.owner.empty()) of.owner = user_of(s);
  // Comes before make_unique, which would otherwise quietly shorten a name that is too long
  // instead of refusing it.
  if (!has_room(of)) return s.error(GXE_INVALID_PARAMETER, kMisuse, Name::kHasNoRoom);
  if (wants_unique) make_unique(s, &of);
  if (is_taken(s, of.owner, of.name)) return GXE_VERSION_EXISTS;
  // Stays zeroed when no parent is named, which stores 0 as the parent: no version has that id. A
  // named parent must be one that the caller may see.
  GX_VERSIONINFO parent{};
  if (!view(version->parent_name).empty())
    if (int32_t status =
            find(s, Name(view(version->parent_owner), view(version->parent_name)), &parent))
      return status;
  Statement row = s.database.prepare(
      "INSERT INTO kob_versions (name, owner, flags, state_id, description, parent_version_id, "
      "creation_time) VALUES (?, ?, ?, ?, ?, ?, ?)");
  row.bind(1, of.name)
      .bind(2, of.owner)
      .bind(3, int64_t{version->flags})
      .bind(4, version->state_id);
  row.bind(5, view(version->description)).bind(6, int64_t{parent.version_id});
  row.bind(7, int64_t{std::time(nullptr)});
  if (!row.run()) return s.dbms_error();
  // Reads the new row back, so that the caller gets its id, its creation time, the name it really
  // received and the parent as stored.
  return find(s, static_cast<int32_t>(s.database.last_id()), version, Use::kFind);
}

// What others have locked stays as it is, and until the change is committed nobody else locks it. A
// shared lock keeps the name alone.
int32_t check_locks(Session& s, const GX_VERSIONINFO& version, bool changes_name) {
  Lock change;
  change.kind = LockKind::kVersion;
  change.row = version.version_id;
  // Exclusive for a new owner, a renaming or a deletion. A move, or a change of flags and
  // description, comes with a shared one.
  change.is_exclusive = changes_name;
  const int32_t status = keep_others_off(s, change);
  return status == GXE_LOCK_CONFLICT ? GXE_VERSION_IN_USE : status;
}

// A record that the caller has read, or one that he has filled with a name.
int32_t find_again(Session& s, const GX_VERSIONINFO& given, Use use, GX_VERSIONINFO* version) {
  // The id goes first, as it still fits after a renaming. A record with id 0 was filled by hand
  // and is searched by its name and owner.
  return given.version_id > 0 ? find(s, given.version_id, version, use)
                              : find(s, Name(view(given.owner), view(given.name)), version, use);
}

// For a version that gets another name or owner.
int32_t check_free(Session& s, const Name& name, int64_t id) {
  // Like is_taken, but leaves out the version itself: otherwise plan couldn't be renamed to Plan,
  // which is the same name without regard to case.
  Statement taken = s.database.prepare(
      "SELECT 1 FROM kob_versions WHERE name = ? COLLATE NOCASE AND (owner = ? COLLATE NOCASE OR "
      "version_id = 1) AND version_id <> ?");
  return taken.bind(1, name.name).bind(2, name.owner).bind(3, id).step() ? GXE_VERSION_EXISTS
                                                                         : GXE_SUCCESS;
}

// The name stays: a record may be older than a renaming. The owner is another one only where the
// caller has set him, since only owners get here.
int32_t alter(Session& s, const GX_VERSIONINFO& given) {
  if (int32_t status = make_states(s)) return status;
  GX_VERSIONINFO version{};
  if (int32_t status = find_again(s, given, Use::kOwn, &version)) return status;
  Name name(view(version.owner), view(version.name));
  const Name wanted(view(given.owner), u"");
  // An empty owner in the record means that he stays.
  const bool has_new_owner = !wanted.owner.empty() && wanted.owner != name.owner;
  if (has_new_owner && version.version_id == kDefault)
    return s.error(GXE_NOT_ALLOWED, 0, u"DEFAULT can't get another owner");
  if (int32_t status = check_locks(s, version, has_new_owner)) return status;
  const int64_t id = version.version_id;
  if (has_new_owner) {
    name.owner = wanted.owner;
    if (int32_t status = check_free(s, name, id)) return status;
  }
  // Flags and description are written just as given, so an empty description clears the old one.
  // Name and state in the record are ignored here.
  return change_catalogue(
      s, "UPDATE kob_versions SET owner = ?, flags = ?, description = ? WHERE version_id = ?",
      name.owner, int64_t{given.flags}, view(given.description), id);
}

// Only from where the caller saw the version: this keeps two editors from losing each other's work.
// Whoever moves a version of others takes nothing out of it that he may not change himself.
int32_t check_edits_of_others(Session& s, const GX_VERSIONINFO& version, int64_t state) {
  // The owner himself may move his version to any state as far as this check goes.
  if (is_same_name(view(version.owner), user_of(s))) return GXE_SUCCESS;
  // Has to come before the loop: changed_tables and has_edits_of_others are given no states and
  // depend on the two that the session takes here.
  if (int32_t status = take_lines(s, version.state_id, state)) return status;
  for (const VersionedPtr& table : changed_tables(s))
    if (has_edits_of_others(s, *table))
      return s.error(
          GXE_NO_PERMISSION, kMisuse,
          u"the version would lose edits of " + table->name + u", which this user may not change");
  return GXE_SUCCESS;
}

// DEFAULT has what everybody has published. So it goes along its own line alone: on to what has
// grown from it, or back to where it was. Each state beside that lacks edits of others.
int32_t check_on_line(Session& s, int64_t from, int64_t to) {
  // The older state has to be on the line of the newer one, whichever way the move goes. If the
  // line of 7 is 3, 5, 7, then 5 to 7 and 7 to 5 both pass; if that of 6 is 3, 6, then 5 to 6 is
  // refused. This relies on a state having a higher number than those it grew from, and on a line
  // sorted upwards. The base state 0 is accepted without a search, as everything has grown from
  // it.
  Line line;
  const auto [older, newer] = std::minmax(from, to);
  if (int32_t status = find_line(s, newer, &line)) return status;
  if (older == 0 || std::ranges::binary_search(line, older)) return GXE_SUCCESS;
  return s.error(GXE_VERSION_HAS_MOVED, 0,
                 u"DEFAULT has edits that are missing in this state: merge first");
}

int32_t move(Session& s, const GX_VERSIONINFO& given, int64_t state) {
  if (int32_t status = make_states(s)) return status;
  GX_VERSIONINFO version{};
  if (int32_t status = find_again(s, given, Use::kEdit, &version)) return status;
  if (int32_t status = check_locks(s, version, false)) return status;
  if (int32_t status = check_state(s, state)) return status;
  // If the record says 12 and somebody has moved the version to 15 meanwhile, nothing is written.
  // A record with only a name filled in has state 0, and so moves a version only from the base
  // state.
  if (version.state_id != given.state_id) return GXE_VERSION_HAS_MOVED;
  const bool is_default = version.version_id == kDefault;
  if (is_default)
    if (int32_t status = check_on_line(s, version.state_id, state)) return status;
  if (int32_t status = check_edits_of_others(s, version, state)) return status;
  const int32_t status =
      change_catalogue(s, "UPDATE kob_versions SET state_id = ? WHERE version_id = ?", state,
                       int64_t{version.version_id});
  // The record still holds the state from before the UPDATE, so archive_default gets the old and
  // the new one. It runs only when DEFAULT has really been moved.
  return status || !is_default ? status : archive_default(s, version.state_id, state);
}

// What deleting and renaming have in common. DEFAULT is refused before ownership is looked at, so
// its own owner is refused as well. In a store without the table DEFAULT is the only version to be
// found, so neither caller gets as far as its SQL on kob_versions there.
int32_t check_changeable(Session& s, std::u16string_view name, GX_VERSIONINFO* version) {
  if (int32_t status = find(s, Name(name), version)) return status;
  if (version->version_id == kDefault)
    return s.error(GXE_NOT_ALLOWED, 0, u"DEFAULT can't be deleted or renamed");
  const int32_t status = check_use(s, shared(*version), Use::kOwn);
  return status ? status : check_locks(s, *version, true);
}

int32_t drop(Session& s, std::u16string_view name) {
  GX_VERSIONINFO version{};
  if (int32_t status = check_changeable(s, name, &version)) return status;
  const int64_t id = version.version_id;
  Statement child = s.database.prepare("SELECT 1 FROM kob_versions WHERE parent_version_id = ?");
  // A version that others name as their parent stays until they are gone; otherwise their
  // parent_version_id would point to nothing.
  if (child.bind(1, id).step()) return GXE_VERSION_HAS_CHILDREN;
  const int32_t status = change_catalogue(s, "DELETE FROM kob_versions WHERE version_id = ?", id);
  // Only after the row is gone, so a failed deletion keeps its locks. The state that the version
  // stood at isn't touched here.
  return status ? status : lose_locks(s, LockKind::kVersion, {id});
}

int32_t rename(Session& s, std::u16string_view from, std::u16string_view to) {
  GX_VERSIONINFO version{};
  if (int32_t status = check_changeable(s, from, &version)) return status;
  Name name(to);
  // Without an owner in the new name the version stays with its present owner, who need not be the
  // caller. With one, the renaming also hands it over.
  if (name.owner.empty()) name.owner = Name(view(version.owner), u"").owner;
  if (!has_room(name)) return s.error(GXE_INVALID_PARAMETER, kMisuse, Name::kHasNoRoom);
  const int64_t id = version.version_id;
  if (int32_t status = check_free(s, name, id)) return status;
  return change_catalogue(s, "UPDATE kob_versions SET name = ?, owner = ? WHERE version_id = ?",
                          name.name, name.owner, id);
}

}  // namespace

// The id is written whatever the status: 0 when nothing was found, but the real one when only the
// use was refused.
int32_t find_version_id(Session& s, std::u16string_view name, int32_t* id, Use use) {
  GX_VERSIONINFO version{};
  const int32_t status = find(s, Name(name), &version, use);
  *id = version.version_id;
  return status;
}

// State 0 is also what a version at the base state has, so only the status tells whether one was
// found.
int32_t find_version_state(Session& s, std::u16string_view name, int64_t* state) {
  GX_VERSIONINFO version{};
  const int32_t status = find(s, Name(name), &version);
  *state = version.state_id;
  return status;
}

void get_version(Session& s, const Text& name) {
  GX_VERSIONINFO version{};
  const int32_t status = find(s, Name(name), &version);
  answer(s, status, version);
}
void get_version_by_id(Session& s, int32_t id) {
  GX_VERSIONINFO version{};
  const int32_t status = find(s, id, &version);
  answer(s, status, version);
}

// Works in two steps: the clause of the client picks ids from the bare table, then each id is read
// with its parent by find. In the joined query a plain column such as name would be ambiguous.
void list_versions(Session& s, const Text& clause) {
  const Condition condition(clause);
  std::vector<GX_VERSIONINFO> versions;
  // The clause stands alone: its columns are those of the table, without an alias.
  const std::string ids = has_states(s) ? "kob_versions" : std::string(kFirstVersion) + " versions";
  Statement row = prepare_clause(s.database, "SELECT version_id FROM " + ids + condition.where() +
                                                 condition.tail_or_order("version_id"));
  if (!row.ok()) return s.answer(s.dbms_error());
  while (row.step()) {
    GX_VERSIONINFO version{};
    // Read with kFind and sifted by may_use below, so that a version which the caller may not see
    // is left out, instead of ending the whole list with an error.
    const int32_t status = find(s, static_cast<int32_t>(row.number(0)), &version, Use::kFind);
    if (status == GXE_VERSION_NOT_FOUND) continue;  // somebody has deleted it since
    if (status) return s.answer(status);
    if (may_use(s, shared(version), Use::kSee)) versions.push_back(version);
  }
  s.answer_list(CH_write_version_list, versions);
}

void create_version(Session& s, const GX_VERSIONINFO& given, int16_t unique_name) {
  GX_VERSIONINFO version = given;
  // All of create goes through s.alone, because the search for a free name and the INSERT that
  // relies on it belong together. The same holds for the checks and writes of the commands below.
  const int32_t status = s.alone([&] { return create(s, &version, unique_name != 0); });
  answer(s, status, version);
}
int32_t alter_version(Session& s, const GX_VERSIONINFO& version) {
  return s.alone([&] { return alter(s, version); });
}
int32_t move_version(Session& s, const GX_VERSIONINFO& version, int64_t state) {
  return s.alone([&] { return move(s, version, state); });
}
int32_t delete_version(Session& s, const Text& name) {
  return s.alone([&] { return drop(s, name); });
}
int32_t rename_version(Session& s, const Text& from, const Text& to) {
  return s.alone([&] { return rename(s, from, to); });
}

// Handlers without a return value send their own answer, since a record or a list goes with it;
// the others return just a status.
const Commands kCommands = {
    {Command::VersionGet, served<get_version>},
    {Command::VersionGetById, served<get_version_by_id>},
    {Command::VersionGetList, served<list_versions>},
    {Command::VersionCreate, served<create_version>},
    // Within a transaction everything is part of it: a second handle would wait for its end.
    {Command::VersionCreateInTrans, served<create_version>},
    {Command::VersionAlter, served<alter_version>},
    {Command::VersionChangeState, served<move_version>},
    {Command::VersionChangeStateInTrans, served<move_version>},
    {Command::VersionDelete, served<delete_version>},
    {Command::VersionRename, served<rename_version>},
};

}  // namespace kob::store
