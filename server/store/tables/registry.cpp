// Registered tables, which are rows of kob_registry.
#include <ctime>
#include <utility>
#include <vector>

#include "base/system/wide_string.h"
#include "own/session/foreign_changes.h"
#include "own/tables/row_id_column.h"
#include "server/common/records.h"
#include "server/store/layers/layers.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/catalogue_row.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/held_states.h"
#include "server/store/versions/states.h"

namespace kob::store {

template <class Columns>
void columns(Columns& c, GX_REGINFO& r) {
  c("table_name", r.table_name);
  c("rowid_column", r.rowid_column);
  c("description", r.description);
  c("object_flags", r.object_flags);
  c("registration_date", r.registration_date);
  c("config_keyword", r.config_keyword);
  c("minimum_id", r.minimum_id);
}

namespace {

std::string select_sql() {
  return "SELECT reg_id, " + columns_of<GX_REGINFO>().names + " FROM kob_registry";
}

using enum registration_flag::Flag;
// What the table itself tells better, and what it can't have here. Earlier releases have stored
// these flags all the same.
constexpr int64_t kNotStored = kLayer | kRaster | kMultiversion | kArchiving | kHistory |
                               kMultibranch | kMultibranchWithoutRows;

int32_t check_flags(Session& s, const GX_REGINFO& r) {
  const std::u16string table = table_name(view(r.table_name));
  const bool is_archiving = r.object_flags & kArchiving, is_history = r.object_flags & kHistory;
  if (is_archiving != (archived_table(s, table) != nullptr)) return GXE_ARCHIVING_NOT_SETTABLE;
  // No function sets this flag; what is read of a history has it.
  if (is_history && !archive_in(s, table)) return GXE_ARCHIVING_NOT_SETTABLE;
  if ((r.object_flags & kMultiversion) && (r.object_flags & kLoadMode))
    return GXE_LOAD_ONLY_CONFLICT;
  const bool has_both = (r.object_flags & kMultiversion) && (r.object_flags & kMultibranch);
  return has_both ? GXE_INVALID_MULTIBRANCH_REGISTRATION : GXE_SUCCESS;
}

GX_REGINFO read_row(Session& s, const Statement& row) {
  GX_REGINFO r{};
  memcpy(r.tag, "ReG", 4);
  r.reg_id = static_cast<int32_t>(row.number(0));
  read_columns(row, 1, r);
  const std::u16string table(view(r.table_name));
  put(r.table_name, told_name(table));
  r.object_flags &= ~kNotStored;
  if ((r.object_flags & kRowId) && row_id_column(s, table).type == GX_ROWID_NONE) {
    r.object_flags &= ~(kRowId | kMaintained | kRowId64);
    put(r.rowid_column, u"");
  }
  if (!layers_of(s, table).empty()) r.object_flags |= kLayer;
  if (!raster_columns_of(s, table).empty()) r.object_flags |= kRaster;
  if (const VersionedPtr versions = versioned_table(s, table)) {
    r.object_flags |= versions->has_branches ? kMultibranch : kMultiversion;
    put(r.imv_view_name, told_name(multiversion_view(s, *versions)));
  }
  if (archived_table(s, table)) r.object_flags |= kArchiving;
  if (archive_in(s, table)) r.object_flags |= kHistory;
  r.privileges = permissions_on(s, table);
  return r;
}

int32_t store(Session& s, const std::string& sql, GX_REGINFO r) {
  r.object_flags &= ~kNotStored;
  Statement statement = s.database.prepare(sql);
  if (!statement.ok()) return s.dbms_error();
  bind_columns(statement, r);
  return statement.run() ? GXE_SUCCESS : s.dbms_error();
}

// False when it has gone.
bool add_registration(Session& s, int32_t id, std::vector<GX_REGINFO>* all) {
  Statement row = ask_catalogue(s, select_sql() + " WHERE reg_id = ?");
  if (!row.bind(1, int64_t{id}).step()) return false;
  all->push_back(read_row(s, row));
  return true;
}

void answer(Session& s, const GX_REGINFO* found) {
  if (!found) return s.answer(why_not_found(s, GXE_TABLE_NOT_REGISTERED));
  if (s.has_failed) return s.answer(s.error_status);
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_registration, found);
}

void answer(Session& s, const std::vector<GX_REGINFO>& all) {
  if (s.has_failed) return s.answer(s.error_status);
  s.answer_list(CH_write_registration_list, all);
}

// The names as the database has them: the counter of ids goes by them.
int32_t take_names(Session& s, GX_REGINFO* r, bool* shows_others) {
  if (int32_t status = check_flags(s, *r)) return status;
  const std::u16string table = table_name(view(r->table_name));
  if (int32_t status = check_users_table(s, table)) return status;
  const std::optional<Relation> found = find_relation(s, table);
  if (!found) return refuse_missing(s, table);
  put(r->table_name, found->name);
  *shows_others = found->shows_others();
  put(r->rowid_column, column_name(s, table, view(r->rowid_column)));
  return GXE_SUCCESS;
}

// The next id would be too long for them, and no row could be added any more.
int32_t check_width(Session& s, const GX_REGINFO& r) {
  if ((r.object_flags & kRowId64) || !(r.object_flags & kMaintained)) return GXE_SUCCESS;
  Statement last = s.database.prepare("SELECT max(" + quoted(view(r.rowid_column)) + ") FROM " +
                                      quoted_table(view(r.table_name)));
  if (!last.step()) return s.dbms_error();
  if (last.number(0) < INT32_MAX) return GXE_SUCCESS;
  return s.error(GXE_OVERFLOW_32BIT, 0,
                 u"the table has row ids of more than 32 bits: GX_reginfo_set_rowid_column with "
                 u"type 4");
}

int32_t set_up_row_ids(Session& s, const GX_REGINFO& r, bool shows_others) {
  if (!(r.object_flags & kRowId) || shows_others) return GXE_SUCCESS;
  const std::u16string table(view(r.table_name)), column(view(r.rowid_column));
  const bool counts = (r.object_flags & kMaintained) != 0;
  // Where the type of the column tells how long its ids are, it has to have room for them.
  const bool needs_room =
      !kLongIds && (r.object_flags & kRowId64) && (counts || find_column(s, table, column));
  int32_t status = needs_room ? mark_long_ids(s, table, column) : GXE_SUCCESS;
  if (!status)
    status = make_row_id_column(s, table, column, counts, static_cast<int64_t>(r.minimum_id));
  return status ? status : check_width(s, r);
}

// After the registration itself, by which the changes of the table are named.
int32_t set_versions(Session& s, const GX_REGINFO& r) {
  const VersionedPtr present = versioned_table(s, view(r.table_name));
  const int64_t wanted = r.object_flags & (kMultiversion | kMultibranch),
                found = !present                ? 0
                        : present->has_branches ? int64_t{kMultibranch}
                                                : int64_t{kMultiversion};
  if (wanted == found) return GXE_SUCCESS;
  int32_t status = present ? take_versions(s, *present) : GXE_SUCCESS;
  if (!status && wanted)
    status = give_versions(s, r.reg_id, view(r.table_name), wanted == kMultibranch);
  return status ? status : change_archive(s, view(r.table_name));
}

int32_t create(Session& s, GX_REGINFO* r) {
  if (int32_t status = make_catalogue(s)) return status;
  bool shows_others = false;
  if (int32_t status = take_names(s, r, &shows_others)) return status;
  if (row_id_column(s, view(r->table_name)).registration_id) return GXE_TABLE_ALREADY_REGISTERED;
  if (int32_t status = set_up_row_ids(s, *r, shows_others)) return status;
  r->registration_date = static_cast<uint32_t>(std::time(nullptr));
  const ColumnList& list = columns_of<GX_REGINFO>();
  if (int32_t status = store(
          s, "INSERT INTO kob_registry (" + list.names + ") VALUES (" + list.markers + ")", *r))
    return status;
  r->reg_id = static_cast<int32_t>(s.database.last_id());
  const int32_t status = mark_table(s, r->reg_id, view(r->table_name));
  return status ? status : set_versions(s, *r);
}

int32_t alter(Session& s, GX_REGINFO* r) {
  bool shows_others = false;
  if (int32_t status = take_names(s, r, &shows_others)) return status;
  if (row_id_column(s, view(r->table_name)).registration_id != r->reg_id)
    return GXE_TABLE_NOT_REGISTERED;
  if (int32_t status = set_up_row_ids(s, *r, shows_others)) return status;
  s.row_ids.reserved.erase(r->reg_id);  // they may be below the new least id
  const int32_t status =
      store(s,
            "UPDATE kob_registry SET rowid_column = ?2, description = ?3, object_flags = ?4, "
            "config_keyword = ?6, minimum_id = ?7 WHERE table_name = ?1",
            *r);
  return status ? status : set_versions(s, *r);
}

}  // namespace

int32_t create_registration(Session& s, const GX_REGINFO& wanted) {
  GX_REGINFO r = wanted;
  return s.alone([&] { return create(s, &r); });
}
int32_t alter_registration(Session& s, const GX_REGINFO& wanted) {
  GX_REGINFO r = wanted;
  return s.alone([&] { return alter(s, &r); });
}

// The table stays as it is.
int32_t delete_registration(Session& s, const TableName& table) {
  if (!row_id_column(s, table).registration_id) return why_not_found(s, GXE_TABLE_NOT_REGISTERED);
  return s.alone([&]() -> int32_t {
    keep_table(s, table);
    const int32_t id = row_id_column(s, table).registration_id;
    s.row_ids.reserved.erase(id);
    if (!id) return why_not_found(s, GXE_TABLE_NOT_REGISTERED);
    if (archived_table(s, table)) return GXE_NOT_ON_ARCHIVING_TABLE;  // it goes by this id
    const VersionedPtr versions = versioned_table(s, table);
    const int32_t status = versions ? take_versions(s, *versions) : GXE_SUCCESS;
    if (status) return status;
    if (int32_t failed = unmark_table(s, id)) return failed;
    return change_catalogue(s, "DELETE FROM kob_registry WHERE table_name = ?", table);
  });
}

void get_registration(Session& s, const TableName& table) {
  Statement row = ask_catalogue(s, select_sql() + " WHERE table_name = ?");
  if (!row.ok() || !row.bind(1, table).step()) return answer(s, nullptr);
  const GX_REGINFO found = read_row(s, row);
  answer(s, &found);
}
void get_registration_by_id(Session& s, int32_t id) {
  const auto found = with_present_names(s, [&] {
    std::vector<GX_REGINFO> found;
    add_registration(s, id, &found);
    return found;
  });
  answer(s, found.empty() ? nullptr : &found[0]);
}

void list_registrations(Session& s) {
  follow_before_list(s);
  std::vector<GX_REGINFO> all;
  // Another program may have dropped a table.
  Statement row =
      ask_catalogue(s, select_sql() + " WHERE table_name COLLATE NOCASE IN (SELECT name FROM " +
                           kOpenTables + ") ORDER BY reg_id");
  while (row.ok() && row.step()) all.push_back(read_row(s, row));
  answer(s, all);
}

// Tables with a change on the line of one state that the other does not see.
void list_differing_registrations(Session& s, int64_t first, int64_t second) {
  if (int32_t status = take_lines(s, first, second)) return s.answer(status);
  std::vector<GX_REGINFO> all;
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) {
    if (!table->has_branches &&
        is_changed(s, *table, table->sees(kOnlyHere) + " OR " + table->sees(kOnlyThere)))
      add_registration(s, table->registration, &all);
  }
  answer(s, all);
}

// Tables that were changed in a branch (1), by others in the default branch since its ancestor
// moment (2), or in both (3), where conflicts may be.
void list_modified_registrations(Session& s, int32_t id) {
  const OneLook look(s.database);
  std::vector<GX_REGINFO> all;
  std::vector<int32_t> changed_in;
  Branch branch;
  int32_t status = find_branch(s, id, &branch);
  if (!status) status = take_branch_lines(s, seen_of(branch));
  if (status) return s.answer(status);
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) {
    if (!table->has_branches) continue;
    const auto has = [&](const char* states, ToldLine line) {
      return is_changed(s, *table,
                        std::string("kob_state ") + states + " 0 AND " + table->sees(line));
    };
    const int32_t where = (has(">", kOnlyHere) ? 1 : 0) + (has("<", kOnlyThere) ? 2 : 0);
    if (where && add_registration(s, table->registration, &all)) changed_in.push_back(where);
  }
  answer(s, all);
  if (!all.empty() && !s.has_failed)
    s.pass(CH_write_long_array, changed_in.data(), static_cast<uint32_t>(changed_in.size()));
}

// The tables that the engine keeps beside it. Not every database has spatial indexes as tables.
void list_dependent_tables(Session& s, const TableName& table) {
  if (!row_id_column(s, table).registration_id)
    return s.answer(why_not_found(s, GXE_TABLE_NOT_REGISTERED));
  std::vector<std::u16string> tables;
  for (const LayerPtr& layer : layers_of(s, table)) {
    std::u16string index = from_utf8("kob_index_" + std::to_string(layer->id()));
    if (find_relation(s, index)) tables.push_back(std::move(index));
  }
  if (const VersionedPtr versions = versioned_table(s, table))
    tables.push_back(told_name(table_name(from_utf8(versions->changes()))));
  if (s.has_failed) return s.answer(s.error_status);
  s.answer(GXE_SUCCESS, static_cast<int32_t>(tables.size()));
  for (const std::u16string& name : tables) s.write(name.c_str());
}

// The client takes the flag of versions off the registration by itself.
int32_t make_single_version(Session& s, const Text& version, const GX_REGINFO& r) {
  return s.alone([&] {
    const std::u16string table = table_name(view(r.table_name));
    keep_table(s, table);
    const VersionedPtr versions = multiversion_table(s, table);
    if (!versions) return why_not_found(s, GXE_TABLE_NOT_MULTIVERSION);
    int64_t state = 0;
    if (int32_t status = find_version_state(s, version, &state)) return status;
    int32_t status = stop_edits(s, *versions);
    if (!status) status = check_none_lost(s, *versions, state);
    if (!status) status = save_to_base(s, *versions, state);
    if (!status) status = drop_changes(s, *versions);
    return status ? status : change_archive(s, versions->name);
  });
}

const Commands kCommands = {
    {Command::RegistrationCreate, served<create_registration>},
    {Command::RegistrationAlter, served<alter_registration>},
    {Command::RegistrationDelete, served<delete_registration>},
    {Command::RegistrationGetByName, served<get_registration>},
    {Command::RegistrationGetById, served<get_registration_by_id>},
    {Command::RegistrationGetList, served<list_registrations>},
    {Command::RegistrationGetDiffList, served<list_differing_registrations>},
    {Command::RegistrationGetDependentTab, served<list_dependent_tables>},
    {Command::RegistrationGetModList, served<list_modified_registrations>},
    {Command::RegistrationMakeSingleVersion, served<make_single_version>},
};

}  // namespace kob::store
