// Tables get versions or branches, and lose them (server/store/versions/versions_of_tables.h).
#include <optional>
#include <utility>

#include "own/guards/guards.h"
#include "own/layers/layer_index.h"
#include "own/session/catalogue.h"
#include "own/tables/privileges.h"
#include "own/tables/row_id_column.h"
#include "own/versions/branch_tables.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"

namespace kob::store {

namespace {

// What others have made so that an edit does something else, or more: of the table `c`.
constexpr char kHasTriggers[] =
    "EXISTS (SELECT 1 FROM pg_catalog.pg_trigger WHERE tgrelid = c.oid AND NOT tgisinternal AND "
    "tgname !~ '^kob_')";
constexpr char kHasRules[] =
    "EXISTS (SELECT 1 FROM pg_catalog.pg_rewrite WHERE ev_class = c.oid AND ev_type <> '1')";

}  // namespace

int32_t check_can_copy(Session& s, std::u16string_view table, std::u16string_view edited_by) {
  std::string sql =
      "SELECT CASE WHEN relkind NOT IN ('r', 'p') THEN 'its rows in another place' WHEN "
      "relrowsecurity THEN 'row security, which its copies would not have' WHEN relkind = 'p' OR "
      "EXISTS (SELECT 1 FROM pg_catalog.pg_inherits WHERE c.oid IN (inhrelid, inhparent)) THEN "
      "'partitions or inheritance, by which changes pass it by'";
  if (!edited_by.empty())
    sql += std::string(" WHEN ") + kHasTriggers + " THEN 'triggers' WHEN " + kHasRules +
           " THEN 'rules' WHEN EXISTS (SELECT 1 FROM pg_catalog.pg_constraint WHERE contype = 'f' "
           "AND c.oid IN (conrelid, confrelid)) THEN (SELECT format(CASE conrelid WHEN c.oid THEN "
           "'the foreign key \"%s\"' ELSE 'rows to which those of others refer, by the foreign key "
           "\"%s\" of %s' END, conname, conrelid::regclass) FROM pg_catalog.pg_constraint WHERE "
           "contype = 'f' AND c.oid IN (conrelid, confrelid) ORDER BY conrelid <> c.oid, conname "
           "LIMIT 1) WHEN EXISTS (SELECT 1 FROM "
           "pg_catalog.pg_attribute WHERE attrelid = c.oid AND attidentity = 'a' AND attname <> " +
           as_value(edited_by) +
           ") THEN 'a second column that is GENERATED ALWAYS AS IDENTITY' "
           "WHEN EXISTS (SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = c.oid AND NOT "
           "attisdropped AND attname ~ '^kob_') THEN 'columns that are called as those of its "
           "edits, \"kob_...\"'";
  Statement row =
      s.database.prepare(sql + " END FROM pg_catalog.pg_class c WHERE c.oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table)).step()) return s.heed(GXE_TABLE_NOT_FOUND);
  if (row.is_null(0)) return GXE_SUCCESS;
  return s.error(GXE_TABLE_NOT_VERSIONABLE, kMisuse, u"the table has " + row.text(0));
}

namespace {

// Edits at a state would pass these by.
int32_t check_suitable(Session& s, std::u16string_view table, bool has_branches) {
  const std::optional<Relation> found = find_relation(s, table);
  if (found && found->is_view) return GXE_NOT_ON_A_VIEW;
  if (found && found->is_foreign) return check_can_copy(s, table, {});
  const RowIdColumn ids = row_id_column(s, table);
  if (!ids.is_maintained()) return refuse_without_ids(s);
  Statement unique = s.database.prepare(
      "SELECT string_agg(relname, ', ') FROM pg_catalog.pg_index JOIN pg_catalog.pg_class c ON "
      "c.oid = indexrelid JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND "
      "attnum = indkey[0] WHERE indrelid = to_regclass(?1) AND (indisunique OR indisexclusion) AND "
      "NOT (attname = ?2::text AND indnkeyatts = 1)");
  if (unique.bind(1, quoted_table(table)).bind(2, ids.name).step() && !unique.is_null(0))
    return refuse_unique(s, unique.text(0));
  unique.reset();
  if (int32_t status = has_branches ? check_no_archive(s, table) : check_no_history(s, table))
    return status;
  if (!raster_columns_of(s, table).empty()) return GXE_TABLE_NOT_VERSIONABLE;
  return check_can_copy(s, table, ids.name);
}

}  // namespace

bool has_key_of_ids(Session& s, std::u16string_view table, std::u16string_view ids) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_index JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND "
      "attnum = indkey[0] WHERE indrelid = to_regclass(?) AND attname = ?::text AND indisunique "
      "AND indimmediate AND indisvalid AND indnkeyatts = 1 AND indpred IS NULL");
  return row.bind(1, quoted_table(table)).bind(2, ids).step();
}

int32_t give_to_owner(Session& s, const VersionedTable& table,
                      const std::vector<std::string>& objects) {
  Statement owner = s.database.prepare(
      "SELECT quote_ident(pg_get_userbyid(relowner)), pg_get_userbyid(relowner) <> current_user "
      "FROM pg_catalog.pg_class WHERE oid = to_regclass(?)");
  if (!owner.bind(1, quoted_table(table.name)).step()) return s.dbms_error();
  if (!owner.number(1)) return GXE_SUCCESS;
  const std::string to = " OWNER TO " + to_utf8(owner.text(0)) + ";";
  owner.reset();
  std::string sql;
  for (const std::string& object : objects) sql += "ALTER " + object + to;
  return s.run(sql.c_str());
}

int32_t give_versions(Session& s, int32_t registration, std::u16string_view name,
                      bool has_branches) {
  if (int32_t status = has_branches ? make_branches(s) : make_states(s)) return status;
  if (int32_t status = check_suitable(s, name, has_branches)) return status;
  for (const LayerPtr& layer : layers_of(s, name))
    if (layer->info.eflags & layer_flag::kLoadMode) return GXE_LOAD_ONLY_CONFLICT;
  const std::string id = std::to_string(registration);
  const VersionedTable table{
      registration,
      std::u16string(name),
      row_id_column(s, name).name,
      {},
      has_branches,
      TablePath{path_of(name).schema, (has_branches ? u"kob_b" : u"kob_v") + from_utf8(id)}.sql()};
  int32_t status = s.run(("SELECT kob_store.kob_make_room(" + id + ")").c_str());
  if (!status)
    status = s.run(("CREATE TABLE " + table.changes() +
                    " (kob_state bigint NOT NULL, kob_gone integer NOT NULL" +
                    (has_branches ? ", kob_post bigint);" : ");") +
                    "UPDATE kob_registry SET changes_id = " + as_value(from_utf8(table.changes())) +
                    "::regclass, changes_places = ARRAY[table_id::oid::bigint], "
                    "changes_demands = NULL WHERE reg_id = " +
                    id)
                       .c_str());
  if (!status) status = follow_columns(s);
  if (!status)
    status = s.run(("ALTER TABLE " + table.changes() + " ADD PRIMARY KEY (" + quoted(table.row_id) +
                    ", kob_state);")
                       .c_str());
  if (!status)
    status = has_branches
                 ? watch_default_branch(s, table)
                 : s.run(("CREATE TRIGGER kob_vbase BEFORE INSERT OR UPDATE OR DELETE OR TRUNCATE "
                          "ON " +
                          quoted_table(name) +
                          " FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_base();" +
                          alone_trigger_sql("kob_versions_need_all_changes", quoted_table(name),
                                            "kob_store.kob_check_base") +
                          "SELECT kob_store.kob_watch_states(" + id + ")")
                             .c_str());
  if (!status) status = copy_indexes(s, table);
  for (const LayerPtr& layer : layers_of(s, name))
    if (!status) status = index_changes(s, table, *layer);
  if (!status) status = give_to_owner(s, table, {"TABLE " + table.changes()});
  if (!status) let_rights_follow(s, name);
  return status;
}

bool has_changes(Session& s, const VersionedTable& table) {
  const char* open = table.has_branches ? " WHERE kob_state > 0 AND kob_post IS NULL" : "";
  return s.database.prepare("SELECT 1 FROM " + table.changes() + open + " LIMIT 1").step();
}

// Whoever may read what lies beside a table can make a view of it. That doesn't keep the owner from
// ending it: so CASCADE, here and wherever such a thing goes.
int32_t drop_changes(Session& s, const VersionedTable& table) {
  if (int32_t status = table.has_branches ? leave_default_branch(s, table) : GXE_SUCCESS)
    return status;
  std::string sql;
  for (const char* trigger : {"kob_vbase", "kob_versions_need_all_changes"})
    sql +=
        std::string("DROP TRIGGER IF EXISTS ") + trigger + " ON " + quoted_table(table.name) + ";";
  const std::u16string view = multiversion_view(s, table);
  if (!view.empty()) sql += "DROP VIEW " + quoted_table(view) + ";";
  return s.run(
      (sql + "DROP TABLE " + table.changes() +
       " CASCADE;UPDATE kob_registry SET changes_id = NULL, changes_places = NULL WHERE reg_id = " +
       std::to_string(table.registration))
          .c_str());
}

std::string alone_trigger_sql(const std::string& name, const std::string& table,
                              const std::string& function) {
  return "CREATE TRIGGER " + name + " AFTER DELETE ON " + table +
         " REFERENCING OLD TABLE AS kob_old FOR EACH ROW WHEN (false) EXECUTE FUNCTION " +
         function + "();";
}

int32_t stop_edits(Session& s, const VersionedTable& table) {
  if (!s.database.sees_commits())
    return s.error(GXE_TRANSACTION_IN_PROGRESS, kMisuse,
                   u"the transaction doesn't see what others have edited by now");
  return s.run(("LOCK TABLE " + table.changes() + " IN ACCESS EXCLUSIVE MODE").c_str());
}

int32_t take_versions(Session& s, const VersionedTable& table) {
  if (int32_t status = stop_edits(s, table)) return status;
  return has_changes(s, table) ? GXE_DELTA_TABLES_NOT_EMPTY : drop_changes(s, table);
}

// --- Indexes ---

// The user's name may leave no room for what stands before it.
std::u16string index_of_changes(const VersionedTable& table, std::u16string_view index) {
  TablePath path = path_of(from_utf8(table.changes()));
  path.table += u"_" + path_of(index).table;
  while (is_too_long(path.table)) {
    const bool ends_with_pair = (path.table.back() & 0xFC00) == 0xDC00;
    path.table.resize(path.table.size() - (ends_with_pair ? 2 : 1));
  }
  return path.name();
}

static int32_t copy_index(Session& s, const VersionedTable& table, std::u16string_view index) {
  Statement row = s.database.prepare(
      "SELECT pg_get_indexdef(indexrelid) FROM pg_catalog.pg_index JOIN pg_catalog.pg_class c ON "
      "c.oid = indexrelid WHERE indrelid = to_regclass(?) AND relname = ?::text");
  if (!row.bind(1, quoted_table(table.name)).bind(2, path_of(index).table).step())
    return GXE_INDEX_NOT_FOUND;
  const std::string sql = to_utf8(row.text(0));  // "CREATE INDEX name ON table USING btree (n)"
  row.reset();
  Tokens token(sql);
  while (token && !token.is("USING")) token.next();
  return s.run(("CREATE INDEX " + quoted(path_of(index_of_changes(table, index)).table) + " ON " +
                table.changes() + " " + sql.substr(token.begin()))
                   .c_str());
}

// Indexes of the user, which would help only the rows that nobody has changed. Where the server
// writes them as the owner of the table they call no functions that others could use for that.
int32_t copy_indexes(Session& s, const VersionedTable& table) {
  std::vector<std::u16string> names;
  const bool can_choose = table.has_branches;
  Statement row = s.database.prepare(
      std::string(
          "SELECT relname FROM pg_catalog.pg_index JOIN pg_catalog.pg_class c ON c.oid = "
          "indexrelid WHERE indrelid = to_regclass(?) AND NOT indisunique AND relname !~ '^kob_'") +
      (can_choose ? " AND kob_store.kob_has_own_paths('pg_catalog.pg_class'::regclass, indexrelid)"
                  : ""));
  row.bind(1, quoted_table(table.name));
  while (row.step()) names.push_back(TablePath{{}, row.text(0)}.name());
  row.reset();
  std::erase_if(names, [&](const auto& name) { return exists(s, index_of_changes(table, name)); });
  for (const std::u16string& name : names)
    if (int32_t status = copy_index(s, table, name)) return status;
  if (names.empty() || !table.has_branches) return GXE_SUCCESS;
  // It knows whether functions run there.
  return s.run(
      ("SELECT kob_store.kob_write_branch_trigger(" + std::to_string(table.registration) + ")")
          .c_str());
}

int32_t index_changes(Session& s, const VersionedTable& table, const Layer& layer) {
  if (!has_spatial_index(layer)) return GXE_SUCCESS;
  const std::u16string_view column = view(layer.info.spatial_column);
  Statement present = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_index JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND "
      "attnum = indkey[0] WHERE indrelid = to_regclass(?) AND attname = ?::text");
  if (present.bind(1, table.changes()).bind(2, column).step()) return GXE_SUCCESS;
  present.reset();
  // No index of a user is called so. A layer that nobody has registered has no number of its own.
  const std::u16string name = TablePath{{}, u"kob_" + std::u16string(column)}.name();
  return s.run(("CREATE INDEX " + quoted(path_of(index_of_changes(table, name)).table) + " ON " +
                table.changes() + " USING gist (" + quoted(column) + ")")
                   .c_str());
}

// --- What others have made of it ---

// Who may see all rows tidies up as ever: row security is nothing to him.
int32_t check_takes_edits(Session& s, const VersionedTable& table) {
  Statement row = s.database.prepare(
      "SELECT CASE WHEN row_security_active(c.oid) THEN 'row security, which hides rows from this "
      "user' WHEN EXISTS (SELECT 1 FROM pg_catalog.pg_inherits WHERE inhparent = c.oid) THEN "
      "'others that inherit from it, whose rows could be there twice' END FROM "
      "pg_catalog.pg_class c WHERE c.oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table.name)).step()) return s.heed(GXE_TABLE_NOT_FOUND);
  if (!row.is_null(0))
    return s.error(GXE_TABLE_NOT_VERSIONABLE, kMisuse, u"the table has " + row.text(0));
  row.reset();
  if (!table.has_branches || (table.new_columns.empty() && !table.has_former_columns()))
    return GXE_SUCCESS;
  // Its triggers give the present columns to the edits, with the rights of the owner, but not while
  // a statement reads these.
  const BaseIsOpen open(s, table);
  return run_in_table(s, table.registration,
                      "DELETE FROM " + stored_table(table.name) + " WHERE false");
}

int32_t test_put_off(Session& s, int32_t registration) {
  return s.run(("SELECT kob_store.kob_test_put_off(" + std::to_string(registration) + ")").c_str());
}

void note_hidden_rows(Session& s, std::u16string_view table) {
  s.database.note(
      {sqlstate("42501"),
       told_name(table) + u" has row security, which its edits and its history don't have"});
}
void check_hides_none(Session& s, const VersionedTable& table) {
  if (table.hides_rows) note_hidden_rows(s, table.name);
}

BaseIsOpen::BaseIsOpen(Session& s, const VersionedTable& table)
    : session_(s),
      has_branches_(table.has_branches),
      was_open_(
          std::exchange(s.branch.default_is_open, s.branch.default_is_open || has_branches_)) {
  if (has_branches_)
    tell_triggers(s, s.branch.posted);
  else
    s.run("INSERT INTO kob_states VALUES (-1, 0, '', 0, 0, 0)");
}
BaseIsOpen::~BaseIsOpen() {
  session_.branch.default_is_open = was_open_;
  if (has_branches_)
    tell_triggers(session_, 0);
  else
    session_.database.run("DELETE FROM kob_states WHERE state_id = -1");
}

}  // namespace kob::store
