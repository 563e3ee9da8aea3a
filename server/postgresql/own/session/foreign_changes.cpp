#include "own/session/foreign_changes.h"

#include <algorithm>
#include <span>
#include <utility>

#include "own/guards/guards.h"
#include "own/layers/shape_extras.h"
#include "own/layers/shape_sql.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"

namespace kob::store {
namespace {

// Those with the name of a table. The first has each of them once (known_tables_sql).
// Some have one entry for a table, or for a column: `key`, of which the first is the one with the
// least `age`.
struct Named {
  const char *table, *key = "", *age = "";
};
constexpr Named kNamed[] = {{"kob_known_tables"},
                            {"kob_layers", "spatial_column", "layer_id"},
                            {"kob_registry", "table_id", "reg_id"},
                            {"kob_comments", "table_id", "ctid"},
                            {"kob_columns", "column_name", "ctid"},
                            {"kob_metadata"},
                            {"kob_cells", "table_id", "ctid"},
                            {"kob_cell_statistics"},
                            {"kob_raster_columns", "column_name", "column_id"},
                            {"kob_xml_columns", "column_name", "ctid"},
                            {"kob_logfiles"}};

// Of the table that an entry is about.
std::string present_name(const char* number = "table_id") {
  return std::string("(SELECT ") + kTableNameSql +
         " FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE "
         "c.oid = " +
         number + ")";
}
// Of the column with the row ids. None when it is gone: then the entry stays as it is.
constexpr char kPresentRowIds[] =
    "(SELECT attname::text FROM pg_catalog.pg_attribute WHERE attrelid = table_id AND attnum = "
    "rowid_place AND NOT attisdropped)";

// Others that name a column, and know its place.
constexpr struct {
  const char *table, *column;
} kNamedPlaces[] = {{"kob_cells", "spatial_column"}, {"kob_cell_statistics", "column_name"}};
constexpr char kPresentColumn[] =
    "(SELECT attname::text FROM pg_catalog.pg_attribute WHERE attrelid = table_id AND attnum = "
    "named_place AND NOT attisdropped)";

// Tables whose column of row ids was made anew under the same name: its place has to be found
// again.
constexpr char kNewRowIds[] =
    "kob_store.kob_registry JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attname = "
    "rowid_column AND NOT attisdropped AND atttypid IN ('20', '21', '23') WHERE NOT EXISTS (SELECT "
    "1 FROM pg_catalog.pg_attribute known WHERE known.attrelid = table_id AND known.attnum = "
    "rowid_place AND NOT known.attisdropped)";

// Layers whose column has another name by now, even if a new one has the old name.
constexpr char kRenamedShapes[] =
    "kob_store.kob_layers JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attnum = "
    "column_place AND NOT attisdropped AND attname COLLATE \"C\" <> spatial_column";

// Layers whose column, or what lies beside it, was made anew under the same name. That of a column
// which has only another name is none, once that was followed.
constexpr char kMovedShapes[] =
    "kob_store.kob_layers JOIN pg_catalog.pg_attribute ON attrelid = table_id AND NOT attisdropped "
    "AND (attname = spatial_column AND attnum IS DISTINCT FROM column_place OR attname = "
    "(spatial_column || '_kob') AND attnum IS DISTINCT FROM extras_place)";

// Layers that were restored with a name which their column no longer had.
constexpr char kRestoredShapes[] =
    "kob_store.kob_layers JOIN pg_catalog.pg_attribute a ON attrelid = table_id AND attnum = "
    "dumped_place AND NOT attisdropped JOIN pg_catalog.pg_type ON pg_type.oid = atttypid AND "
    "typname IN ('geometry', 'geography') WHERE column_place IS NULL AND NOT EXISTS (SELECT 1 FROM "
    "kob_store.kob_layers other WHERE other.table_id = attrelid AND other.spatial_column = "
    "attname)";

// Layers whose column has gone. Those that have another name by now are no longer among them when
// that was followed.
constexpr char kLostShapes[] =
    "kob_store.kob_layers WHERE table_id <> 0 AND NOT EXISTS (SELECT 1 FROM "
    "pg_catalog.pg_attribute WHERE attrelid = table_id AND attname = spatial_column AND NOT "
    "attisdropped)";

// Columns of rasters that have another name by now. An index knows it (kob_raster_place), and few
// tables have one, while anybody may enter columns by the hundred thousand.
constexpr char kRenamedRasters[] =
    "(SELECT indrelid, indkey[0] AS place, relname, CASE WHEN relname ~ "
    "'^kob_raster_rows_[0-9]{1,18}$' THEN substr(relname, 17)::bigint END AS id FROM "
    "pg_catalog.pg_class JOIN pg_catalog.pg_index ON indexrelid = pg_class.oid WHERE relname "
    "BETWEEN 'kob_raster_rows_0' AND 'kob_raster_rows_:') rows_of JOIN "
    "kob_store.kob_raster_columns c ON c.column_id = id AND c.table_id = indrelid AND relname = "
    "('kob_raster_rows_' || c.column_id::text) JOIN pg_catalog.pg_attribute ON attrelid = indrelid "
    "AND "
    "attnum = place WHERE attname COLLATE \"C\" <> column_name";

// Columns of rasters that have gone, even if a new one has the name. The place of one that was
// restored with a name which it no longer had isn't known, but it has its index. In this form
// PostgreSQL has the question planned in half the time.
constexpr char kLostRasters[] =
    "kob_store.kob_raster_columns WHERE table_id <> 0 AND (SELECT 1 FROM pg_catalog.pg_attribute "
    "WHERE attrelid = table_id AND attnum = column_place AND NOT attisdropped) IS NULL AND (SELECT "
    "1 FROM pg_catalog.pg_class WHERE relname = ('kob_raster_rows_' || column_id::text) LIMIT 1) "
    "IS NULL";

// The tables, by their numbers, whose entries name other columns than they have.
std::string changed_columns_sql(const std::string& of_table = "") {
  std::string sql;
  const auto add = [&](const std::string& from) {
    sql += (sql.empty() ? "SELECT table_id FROM " : " UNION ALL SELECT table_id FROM ") + from +
           of_table;
  };
  add(std::string("kob_store.kob_registry WHERE rowid_column COLLATE \"C\" <> ") + kPresentRowIds);
  add(kRenamedRasters);
  for (const auto& [table, column] : kNamedPlaces)
    add("kob_store." + std::string(table) + " WHERE " + column + " COLLATE \"C\" <> " +
        kPresentColumn);
  for (const char* entries : {kNewRowIds, kRenamedShapes, kMovedShapes, kLostShapes, kLostRasters})
    add(entries);
  return sql;
}
// ... or other names than they have.
std::string changed_tables_sql() {
  return "SELECT table_id FROM kob_store.kob_known_tables WHERE table_name IS DISTINCT FROM " +
         present_name() + " UNION ALL " + changed_columns_sql();
}

// What follow_names_sql() does for some tables, in two steps. Two tables may have taken each
// other's names, and where these are keys none is there twice: so first all give theirs up.
std::string follow_tables_sql() {
  const std::string chosen = " AND table_id = ANY (chosen)";
  std::string first =
                  "DELETE FROM kob_store.kob_raster_columns WHERE column_id IN (SELECT column_id "
                  "FROM " +
                  std::string(kLostRasters) + chosen + "); ",
              second;
  for (const Named& named : kNamed) {
    const std::string table = std::string("kob_store.") + named.table, key = named.key,
                      has_another = " WHERE table_name COLLATE \"C\" <> " + present_name() + chosen;
    first += "DELETE FROM " + table + " WHERE " + present_name() + " IS NULL" + chosen + "; ";
    second += "UPDATE " + table + " SET table_name = " + present_name() + has_another + "; ";
    if (key.empty()) continue;
    // Somebody has made another entry while the one that there was had a former name.
    first += "DELETE FROM " + table + " twin USING " + table +
             " f WHERE twin.table_id = ANY (chosen) AND f.table_id = twin.table_id AND f." + key +
             " = twin." + key + " AND f." + named.age + " < twin." + named.age + "; UPDATE " +
             table + " SET table_name = 'kob ' || table_id::oid" + has_another + "; ";
  }
  // So may two columns of rasters.
  const std::string renamed_rasters =
      std::string(" WHERE column_name COLLATE \"C\" <> ") + kPresentRasterColumn + chosen + "; ";
  first += "UPDATE kob_store.kob_raster_columns c SET column_name = 'kob ' || column_id" +
           renamed_rasters;
  // Layers get the names that their columns have.
  const auto take_names = [&](const char* layers) {
    second += std::string(
                  "UPDATE kob_store.kob_layers l SET spatial_column = renamed.name FROM (SELECT "
                  "layer_id, attname::text AS name FROM ") +
              layers + chosen + ") renamed WHERE l.layer_id = renamed.layer_id; ";
  };
  second += std::string("UPDATE kob_store.kob_registry SET rowid_column = ") + kPresentRowIds +
            " WHERE rowid_column COLLATE \"C\" <> " + kPresentRowIds + chosen +
            "; UPDATE kob_store.kob_registry SET rowid_column = rowid_column WHERE reg_id IN "
            "(SELECT reg_id FROM " +
            kNewRowIds + chosen + "); ";
  for (const auto& [table, column] : kNamedPlaces)
    second += "UPDATE kob_store." + std::string(table) + " SET " + column + " = " + kPresentColumn +
              " WHERE " + column + " COLLATE \"C\" <> " + kPresentColumn + chosen + "; ";
  take_names(kRenamedShapes);
  take_names(kRestoredShapes);
  second += std::string("DELETE FROM ") + kLostShapes + chosen +
            // Their trigger looks for the place.
            "; UPDATE kob_store.kob_layers SET spatial_column = spatial_column WHERE layer_id IN "
            "(SELECT layer_id FROM " +
            kMovedShapes + chosen +
            "); UPDATE kob_store.kob_raster_columns c SET column_name = " + kPresentRasterColumn +
            renamed_rasters;
  return "CREATE OR REPLACE FUNCTION kob_store.kob_follow_tables(chosen oid[], is_first boolean) "
         "RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$ BEGIN IF "
         "is_first THEN " +
         first + "ELSE " + second + "END IF; END $$;";
}

}  // namespace

// What tables are called, with their columns, and what stands in their entries.
static std::string forms_of_names_sql() {
  std::string parts =
      "SELECT oid, relnamespace || ' ' || relname AS part FROM pg_class UNION ALL SELECT attrelid, "
      "attnum || ' ' || attname FROM pg_attribute WHERE attnum > 0";
  for (const Named& named : std::span(kNamed).subspan(1))
    parts += std::string(" UNION ALL SELECT table_id::oid, e::text FROM kob_store.") + named.table +
             " e";
  return "CREATE OR REPLACE FUNCTION kob_store.kob_forms_of_names(chosen oid[]) RETURNS TABLE (id "
         "oid, form text) LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$ "
         "BEGIN RETURN QUERY SELECT oid, md5(string_agg(part, ' ' ORDER BY part)) FROM (" +
         parts + ") parts WHERE oid = ANY (chosen) GROUP BY oid; END $$;";
}

// Locks get the names that their tables have by now, but where somebody has claimed one: he sees to
// them when his transaction ends. Where a session has locked something by two names, whatever it
// has entered, one lock remains: else nobody's would follow.
static std::string follow_locks_sql() {
  const std::string name =
      "CASE WHEN table_id <> 0 AND object NOT IN (SELECT object FROM "
      "kob_store.kob_locks WHERE kind = 101) THEN " +
      present_name() + " ELSE object END";
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_follow_locks() RETURNS void LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  DELETE FROM kob_store.kob_locks WHERE ctid IN (
    SELECT id FROM (
      SELECT *, row_number() OVER (PARTITION BY kind, name, number, session ORDER BY id DESC) AS nth
      FROM (SELECT ctid AS id, kind, object, number, session, )" +
         name + R"( AS name
        FROM kob_store.kob_locks WHERE kind IN (1, 2)) entries) numbered
    WHERE name IS NULL OR nth > 1 OR object LIKE 'kob %');
  -- Two tables may have exchanged their names.
  UPDATE kob_store.kob_locks SET object = 'kob ' || table_id
    WHERE kind IN (1, 2) AND object COLLATE "C" <> )" +
         name + R"(;
  UPDATE kob_store.kob_locks SET object = )" +
         present_name() + R"(
    WHERE kind IN (1, 2) AND object = 'kob ' || table_id;
END $$;)";
}

// Runs as the owner of the store: whoever comes first finds that a table has another name, and may
// not be its owner. Everybody comes by here when he logs in. So entries that can't follow their
// table, whatever somebody has made of them, keep nobody's else from it; and where there are many
// it takes long to find that out. So it is noted, and they are left alone until they are others.
// But only when a try has left all as it was: else a table may just have got another name, which
// its entries can follow.
std::string follow_names_sql() {
  const std::string history = present_name("history_id"),
                    changed = "ARRAY(SELECT DISTINCT table_id::oid FROM (" + changed_tables_sql() +
                              ") changes WHERE table_id <> 0)";
  return follow_tables_sql() + forms_of_names_sql() + follow_locks_sql() +
         "CREATE OR REPLACE FUNCTION kob_store.kob_follow_names() RETURNS void LANGUAGE plpgsql "
         "SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$ DECLARE changed oid[] := " +
         changed +
         R"(;
  tried text[];
  is_first boolean;
  one oid;
BEGIN
  SELECT coalesce(array_agg(changes), '{}'), array_agg(id || form) INTO changed, tried FROM unnest(changed) changes
    LEFT JOIN kob_store.kob_forms_of_names(changed) ON id = changes
    LEFT JOIN kob_store.kob_known_tables ON table_id = changes WHERE (unfit = form) IS NOT TRUE;
  PERFORM kob_store.kob_note_replaced(changed);
  FOREACH is_first IN ARRAY '{t,f}'::boolean[] LOOP
    BEGIN
      PERFORM kob_store.kob_follow_tables(changed, is_first);
    EXCEPTION
      WHEN lock_not_available OR transaction_rollback OR insufficient_resources THEN RAISE;
      WHEN OTHERS THEN
        FOREACH one IN ARRAY changed LOOP
          BEGIN
            PERFORM kob_store.kob_follow_tables(ARRAY[one], is_first);
          EXCEPTION
            WHEN lock_not_available OR transaction_rollback OR insufficient_resources THEN RAISE;
            WHEN OTHERS THEN
          END;
        END LOOP;
    END;
  END LOOP;
  IF changed <> '{}' THEN
    changed := )" +
         changed + R"(;
    UPDATE kob_store.kob_known_tables SET unfit = form FROM kob_store.kob_forms_of_names(changed)
      WHERE table_id = id AND id || form = ANY (tried) AND unfit IS DISTINCT FROM form;
  END IF;
  -- A later format may have written the entries anew since an older transaction began: then it sees none.
  IF NOT kob_store.kob_sees_rows('kob_store.kob_registry'::regclass) THEN RETURN; END IF;
  -- An archive ends with its table, and with its history. Who asks for a past day then is told so.
  INSERT INTO kob_store.kob_replaced_tables (table_name, has_edits)
    SELECT table_name, false FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) WHERE )" +
         history + R"( IS NULL ON CONFLICT DO NOTHING;
  DELETE FROM kob_store.kob_archives WHERE )" +
         history +
         " IS NULL OR reg_id NOT IN (SELECT reg_id FROM kob_store.kob_registry); UPDATE "
         "kob_store.kob_archives SET history_table = " +
         history + " WHERE history_table COLLATE \"C\" <> " + history +
         "; DELETE FROM kob_store.kob_branch_tables WHERE reg_id NOT IN (SELECT reg_id FROM "
         "kob_store.kob_registry); DELETE FROM kob_store.kob_given_rights WHERE sequence::oid NOT "
         "IN (SELECT oid FROM pg_class); END $$;";
}

namespace {

// Within a transaction others may know the tables by their old names until it ends, and only the
// session's own locks have followed already. One that doesn't see what is committed now doesn't see
// that either.
RenamedTables find_renamed_tables(Session& s) {
  const bool sees_own = s.database.sees_commits();
  RenamedTables renamed;
  for (const LockTable::Table& table : s.locks.find_tables()) {
    const std::pair names(
        table.is_own && sees_own ? table.in_locks : s.lock_changes.present_name(table.in_locks),
        table.name);
    if (names.first != names.second && std::ranges::find(renamed, names) == renamed.end())
      renamed.push_back(names);
  }
  return renamed;
}

int32_t follow_locks(Session& s, const RenamedTables& renamed, bool is_committed) {
  if (renamed.empty()) return GXE_SUCCESS;
  const int32_t status = s.locks.together([&] {
    if (is_committed) return s.locks.follow_tables();
    return move_locks(renamed, [&s](std::u16string_view from, std::u16string_view to) {
      return to.empty() ? lose_table_locks(s, from) : rename_table_locks(s, from, to);
    });
  });
  return is_committed ? GXE_SUCCESS : status;  // where it fails whoever comes next finds the same
}

}  // namespace

void follow_before_list(Session& s) {
  begin_list(s);
  const int64_t before = s.names_stamp;
  if (!s.database.is_read_only() && follow_foreign_changes(s)) forget_failure(s);
  // One question for all layers: is each column as it was?
  Statement row = ask_catalogue(
      s,
      "SELECT md5(string_agg(ROW(layer_id, atttypid, atttypmod)::text, '' ORDER BY layer_id)) FROM "
      "kob_layers JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attname = spatial_column "
      "AND NOT attisdropped");
  const std::u16string columns = row.ok() && row.step() ? row.text(0) : u"";
  row.reset();
  if (std::exchange(s.columns_of_layers, columns) == columns && s.names_stamp == before) return;
  s.layers.forget();
  s.database.distrust_tables();
}

void follow_since_login(Session& s) {
  if (s.has_followed_names || s.database.is_read_only()) return;
  if (follow_foreign_changes(s)) forget_failure(s);
}

void notice_other_names(Session& s, std::u16string_view table) {
  if (!has_catalogue(s) || s.database.is_read_only()) return;
  static const auto& changed = *new std::string(
      "SELECT 1 FROM kob_store.kob_known_tables WHERE table_id = to_regclass(?2) AND table_name <> "
      "?1::text UNION ALL SELECT 1 FROM kob_store.kob_known_tables WHERE table_name = ?1::text AND "
      "table_id::oid IS DISTINCT FROM to_regclass(?2)::oid UNION ALL SELECT 1 FROM "
      "kob_store.kob_locks WHERE table_id <> 0 AND (table_id = coalesce(to_regclass(?2)::oid, 0)) "
      "<> (object COLLATE \"C\" = ?1) UNION ALL " +
      changed_columns_sql(" AND table_id = to_regclass(?2) AND table_name = ?1") + " LIMIT 1");
  Statement row = s.database.prepare(changed);
  row.keep_plan();
  const bool has_changed = row.bind(1, table).bind(2, quoted_table(table)).step();
  row.reset();
  if (has_changed) follow_foreign_changes(s);
}

int32_t look_for_foreign_changes(Session& s) {
  s.database.distrust_tables();
  return s.database.is_read_only() ? GXE_SUCCESS : follow_foreign_changes(s);
}

namespace {

// What has another name than its table. Few have ever changed, and nobody has to be told when none
// has.
struct Outdated {
  bool has_entries = false;
  RenamedTables locked;
  explicit operator bool() const { return has_entries || !locked.empty(); }
};
Outdated find_outdated(Session& s) {
  // A table that this transaction has renamed may have its old name back, and its locks not yet.
  static const auto& question = *new std::string(
      "SELECT EXISTS (" + changed_tables_sql() +
      "), EXISTS (SELECT 1 FROM kob_store.kob_locks WHERE table_id <> 0 AND (object COLLATE \"C\" "
      "IS DISTINCT FROM " +
      present_name() +
      " OR object IN (SELECT object FROM kob_store.kob_locks WHERE kind = 101 AND session = "
      "pg_catalog.pg_backend_pid())))");
  Statement row = s.database.prepare(question);
  if (!row.step()) return {};
  const bool has_entries = row.number(0) != 0, may_have_locks = row.number(1) != 0;
  row.reset();
  return {has_entries, may_have_locks ? find_renamed_tables(s) : RenamedTables()};
}

constexpr char
    kFollow[] = "SELECT kob_store.kob_follow_names()",
    // Others who have noticed it, too, may keep the entries until their transaction ends.
    kSoon[] = "SET LOCAL lock_timeout = 1000";

// A transaction may go on for long, and whoever wants to read the same tables would wait for the
// entries until then. So they are written over a connection of its own. False when that sees other
// names than the transaction, as when this has renamed tables itself.
bool follow_for_all(Session& s) {
  Database other;
  return !s.database.has_changed_tables() && !other.open_like(s.database) && other.run("BEGIN") &&
         other.run(kSoon) && other.run(kFollow) && other.run("COMMIT") &&
         !find_outdated(s).has_entries;
}

}  // namespace

int32_t follow_foreign_changes(Session& s) {
  if (!has_catalogue(s)) return GXE_SUCCESS;
  int32_t status = GXE_SUCCESS;
  if (const Outdated outdated = find_outdated(s)) {
    const auto follow_soon = [&] {
      const int32_t failed = s.run(kSoon);
      return failed ? failed : s.run(kFollow);
    };
    const bool is_inside = s.database.in_transaction(),
               is_for_all = !is_inside || follow_for_all(s);
    if (!is_inside)
      status = s.whole(follow_soon);
    else if (!is_for_all)
      status = s.run(kFollow);
    if (!status) status = follow_locks(s, outdated.locked, is_for_all);
    s.forget_names();
    s.database.distrust_tables();  // a transaction isn't told of what others have changed
  }
  if (!status) status = follow_extras(s);
  s.has_followed_names = !status;
  return status;
}

}  // namespace kob::store
