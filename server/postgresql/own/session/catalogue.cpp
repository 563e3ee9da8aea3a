#include "own/session/catalogue.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>
#include <set>
#include <utility>

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/layers/shape_extras.h"
#include "own/layers/shape_sql.h"
#include "own/rasters/raster_tables.h"
#include "own/session/engine_schema.h"
#include "own/session/entry_rights.h"
#include "own/session/errands.h"
#include "own/session/foreign_changes.h"
#include "own/session/former_tables.h"
#include "own/session/makers.h"
#include "own/session/server_tables.h"
#include "own/streams/log_tables.h"
#include "own/tables/fulltext.h"
#include "own/tables/privileges.h"
#include "own/tables/retyped_columns.h"
#include "own/versions/branch_tables.h"
#include "own/versions/edited_columns.h"
#include "own/versions/history_sql.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/more_tables.h"

namespace kob::store {
namespace {

// A name that doesn't tell upper from lower case, as in every database of the library.
constexpr char kSchema[] =
    "CREATE SCHEMA kob_store;"
    "CREATE COLLATION kob_store.nocase (provider = icu, locale = 'und-u-ks-level2', deterministic "
    "= "
    "false)";

constexpr char kTables[] =
    "CREATE TABLE kob_layers ("
    "layer_id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL, "
    "spatial_column TEXT NOT NULL, description TEXT NOT NULL, "
    "config_keyword TEXT NOT NULL, eflags INTEGER NOT NULL, options INTEGER NOT NULL, "
    "minimum_id INTEGER NOT NULL, creation_date INTEGER NOT NULL, grid1 REAL NOT NULL, "
    "grid2 REAL NOT NULL, grid3 REAL NOT NULL, falsex REAL NOT NULL, falsey REAL NOT NULL, "
    "xyunits REAL NOT NULL, falsez REAL NOT NULL, zunits REAL NOT NULL, falsem REAL NOT NULL, "
    "munits REAL NOT NULL, xy_cluster_tol REAL NOT NULL, z_cluster_tol REAL NOT NULL, "
    "m_cluster_tol REAL NOT NULL, coordsys_id INTEGER NOT NULL, srid INTEGER NOT NULL, "
    "srtext TEXT NOT NULL, "
    // An extent that an application has stored, or NULL.
    "minx REAL, miny REAL, maxx REAL, maxy REAL, minz REAL, maxz REAL, minm REAL, maxm REAL, "
    "index_name TEXT NOT NULL DEFAULT '', UNIQUE (table_name, spatial_column));"

    "CREATE TABLE kob_registry ("
    "reg_id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL UNIQUE, "
    "rowid_column TEXT NOT NULL, description TEXT NOT NULL, object_flags INTEGER NOT NULL, "
    "registration_date INTEGER NOT NULL, config_keyword TEXT NOT NULL, "
    "minimum_id INTEGER NOT NULL);"

    "CREATE TABLE kob_comments (table_name TEXT PRIMARY KEY, comment TEXT NOT NULL);"

    // What columns are described with, and the mark that clients give them. Few have either.
    "CREATE TABLE kob_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL, "
    "description TEXT NOT NULL, mark INTEGER NOT NULL, UNIQUE (table_name, column_name));"

    "CREATE TABLE kob_metadata (record_id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "table_name TEXT NOT NULL COLLATE NOCASE, object_type INTEGER NOT NULL, "
    "class_name TEXT NOT NULL, property TEXT NOT NULL, value TEXT NOT NULL, "
    "description TEXT NOT NULL, date INTEGER NOT NULL);"

    "CREATE TABLE kob_spatial_references ("
    "srid INTEGER PRIMARY KEY AUTOINCREMENT, description TEXT NOT NULL, auth_name TEXT NOT NULL, "
    "auth_srid INTEGER NOT NULL, falsex REAL NOT NULL, falsey REAL NOT NULL, "
    "xyunits REAL NOT NULL, falsez REAL NOT NULL, zunits REAL NOT NULL, falsem REAL NOT NULL, "
    "munits REAL NOT NULL, xy_cluster_tol REAL NOT NULL, z_cluster_tol REAL NOT NULL, "
    "m_cluster_tol REAL NOT NULL, coordsys_id INTEGER NOT NULL, srtext TEXT NOT NULL);"

    // Locks are worth nothing after a crash (lock_store.h).
    "CREATE UNLOGGED TABLE kob_locks (kind bigint, object TEXT, number bigint, session bigint, "
    "owner TEXT, mode bigint, is_exclusive boolean, minx REAL, miny REAL, maxx REAL, maxy REAL, "
    "table_id oid, PRIMARY KEY (kind, object, number, session));"

    // One row for each format that the store has had.
    "CREATE TABLE kob_formats (release integer PRIMARY KEY, description varchar(256) NOT NULL, "
    "last_upgraded timestamp)";

// Beside the name of a table stands the number that PostgreSQL has for it (foreign_changes.h),
// beside that of the column with its row ids the column's, and whoever changes an entry tells all
// sessions (Database::moment).
//
// Everybody may write these tables, since the library does it for its users. So each entry is
// guarded by itself: that of a table is its owner's, that of a spatial reference belongs to whoever
// has made it. The owner of the store may change all. What an entry is about must be there, but for
// metadata of the store. guards.h has the rules.
constexpr char kFunctions[] = R"(
CREATE FUNCTION kob_store.kob_find_table(name text) RETURNS regclass LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN to_regclass(name);
EXCEPTION WHEN OTHERS THEN
  RETURN NULL;
END $$;

ALTER TABLE kob_store.kob_spatial_references ADD COLUMN made_by oid;
CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_spatial_references
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_maker();

CREATE FUNCTION kob_store.kob_tell() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM pg_notify('kob_store', '');
  RETURN NULL;
END $$)";

// An entry stays with its table: its name is looked up when it is made. Else it could come to mean
// the table of somebody else who has that name by now. For a moment one may be called "kob 16400",
// see follow_tables_sql(). A temporary table goes with its session, and a dump with its entry could
// not be restored.
constexpr char kNoteTable[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_note_table() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  named CONSTANT regclass := CASE WHEN TG_OP = 'INSERT' OR TG_OP = 'UPDATE'
    AND NEW.table_name <> OLD.table_name THEN kob_store.kob_find_table(NEW.table_name) END;
  owner CONSTANT oid := (SELECT relowner FROM pg_class
    WHERE oid = CASE TG_OP WHEN 'INSERT' THEN named ELSE OLD.table_id END);
  is_own boolean := coalesce(pg_has_role(owner, 'USAGE'), false);
BEGIN
  IF TG_OP = 'INSERT' THEN
    NEW.table_id := named;
  ELSIF TG_OP = 'UPDATE' THEN
    NEW.table_id := CASE WHEN OLD.table_id <> 0 THEN OLD.table_id ELSE named END;
  END IF;
  IF EXISTS (SELECT 1 FROM pg_class WHERE oid = named AND relpersistence = 't') THEN
    RAISE feature_not_supported USING MESSAGE = 'a temporary table has no entries in the store';
  ELSIF pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE') THEN
    IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
    RETURN NEW;
  ELSIF TG_TABLE_NAME = 'kob_metadata' AND TG_OP <> 'DELETE' AND NEW.table_id IS NULL THEN
    is_own := NEW.object_type = 4;
  ELSIF TG_OP = 'DELETE' OR TG_OP = 'UPDATE' AND NEW.table_name = OLD.table_name THEN
    is_own := is_own OR owner IS NULL;  -- who drops a table goes on with what it had
  ELSIF TG_OP = 'UPDATE' AND named <> NEW.table_id THEN
    is_own := false;
  END IF;
  IF NOT is_own THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'only the owner of a table changes what is known of it';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  NEW.table_name := coalesce(kob_store.kob_name_of(NEW.table_id), NEW.table_name);
  RETURN NEW;
END $$;
)";

// Beside the name of a column with row ids stands its number in the table. A dump gives other ones
// to the columns behind a dropped one, so the new database has to find them: they are computed,
// from names that are true.
constexpr char kPlaces[] = R"(
CREATE FUNCTION kob_store.kob_place_of(users regclass, column_name text) RETURNS smallint
LANGUAGE plpgsql IMMUTABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT attnum FROM pg_attribute
    WHERE attrelid = users AND attname = column_name AND attnum > 0);
END $$;
ALTER TABLE kob_store.kob_registry DROP COLUMN IF EXISTS rowid_place;
ALTER TABLE kob_store.kob_registry ADD COLUMN rowid_place smallint
  GENERATED ALWAYS AS (kob_store.kob_place_of(table_id, rowid_column)) STORED;

CREATE OR REPLACE FUNCTION kob_store.kob_note_row_ids() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NEW.rowid_column = OLD.rowid_column AND NEW.table_id = OLD.table_id THEN
    NEW.rowid_column := coalesce((SELECT attname FROM pg_attribute
      WHERE attrelid = OLD.table_id AND attnum = OLD.rowid_place AND NOT attisdropped),
      OLD.rowid_column);
  END IF;
  RETURN NEW;
END $$;
DROP TRIGGER IF EXISTS kob_note_row_ids ON kob_store.kob_registry;
-- Triggers come in the order of their names: kob_note has found the table.
CREATE TRIGGER kob_note_row_ids BEFORE UPDATE ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_row_ids();
)";

// Those with the name of a table, which watch_sql() follows, and the format that has brought them.
// Some have one entry for a table, or for a column: `key`, of which the first is the one with the
// least `age`.
struct Named {
  const char* table;
  int32_t format;
  const char *key = "", *age = "";
};
constexpr Named kNamed[] = {{"kob_layers", 1, "spatial_column", "layer_id"},
                            {"kob_registry", 1, "table_id", "reg_id"},
                            {"kob_comments", 1, "table_id", "ctid"},
                            {"kob_columns", 1, "column_name", "ctid"},
                            {"kob_metadata", 1},
                            {"kob_raster_columns", kFormatOfRasters, "column_name", "column_id"},
                            {"kob_logfiles", kFormatOfRights}};

}  // namespace

std::string watch_sql(const std::string& table) {
  return "ALTER TABLE kob_store." + table + " ADD COLUMN table_id regclass;" +
         "CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store." + table +
         " FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_table();" +
         "CREATE TRIGGER kob_tell AFTER INSERT OR UPDATE OR DELETE OR TRUNCATE ON kob_store." +
         table + " FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_tell();";
}

namespace {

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

// Tables whose column of row ids was made anew under the same name: its place has to be found
// again.
constexpr char kNewRowIds[] =
    "kob_store.kob_registry JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attname = "
    "rowid_column AND NOT attisdropped AND atttypid IN (20, 21, 23) WHERE NOT EXISTS (SELECT 1 "
    "FROM pg_catalog.pg_attribute known WHERE known.attrelid = table_id AND known.attnum = "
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
    "spatial_column || '_kob' AND attnum IS DISTINCT FROM extras_place)";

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

// The tables, by their numbers, whose entries have other names than they, or than their columns.
// Has the store these entries?
std::string changed_tables_sql(const std::function<bool(int32_t)>& has) {
  std::string sql =
      std::string(
          "SELECT table_id FROM kob_store.kob_registry WHERE rowid_column COLLATE \"C\" <> ") +
      kPresentRowIds;
  const auto add = [&sql](const std::string& from) {
    sql += " UNION ALL SELECT table_id FROM " + from;
  };
  for (const Named& named : kNamed)
    if (has(named.format))
      add(std::string("kob_store.") + named.table +
          " WHERE table_id <> 0 AND table_name COLLATE \"C\" IS DISTINCT FROM " + present_name());
  if (has(kFormatOfRasters)) {
    add(std::string("kob_store.kob_raster_columns c WHERE column_name COLLATE \"C\" <> ") +
        kPresentRasterColumn);
    add(kNewRowIds);
  }
  if (has(kShapeData))
    for (const char* layers : {kRenamedShapes, kMovedShapes, kLostShapes}) add(layers);
  return sql;
}

// What follow_names_sql() does for some tables, in two steps. Two tables may have taken each
// other's names, and where these are keys none is there twice: so first all give theirs up.
std::string follow_tables_sql() {
  const std::string chosen = " AND table_id = ANY (chosen)";
  std::string first, second;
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
  take_names(kRenamedShapes);
  take_names(kRestoredShapes);
  second += std::string("DELETE FROM ") + kLostShapes + chosen +
            // Their trigger looks for the place.
            "; UPDATE kob_store.kob_layers SET spatial_column = spatial_column WHERE layer_id IN "
            "(SELECT layer_id FROM " +
            kMovedShapes + chosen +
            "); UPDATE kob_store.kob_raster_columns c SET column_name = " + kPresentRasterColumn +
            " WHERE column_name COLLATE \"C\" <> " + kPresentRasterColumn + chosen + "; ";
  return "CREATE OR REPLACE FUNCTION kob_store.kob_follow_tables(chosen oid[], is_first boolean) "
         "RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$ BEGIN IF "
         "is_first THEN " +
         first + "ELSE " + second + "END IF; END $$;";
}

// Runs as the owner of the store: whoever comes first finds that a table has another name, and may
// not be its owner. Everybody comes by here when he logs in. So entries that can't follow their
// table, whatever somebody has made of them, keep nobody's else from it.
std::string follow_names_sql() {
  const std::string history = present_name("history_id");
  return follow_tables_sql() +
         "CREATE OR REPLACE FUNCTION kob_store.kob_follow_names() RETURNS void LANGUAGE plpgsql "
         "SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$ DECLARE changed CONSTANT "
         "oid[] := ARRAY(SELECT DISTINCT table_id::oid FROM (" +
         changed_tables_sql([](int32_t) { return true; }) +
         R"() changes WHERE table_id <> 0);
  is_first boolean;
  one oid;
BEGIN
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
  -- An archive ends with its table, and with its history.
  DELETE FROM kob_store.kob_archives WHERE )" +
         history +
         " IS NULL OR reg_id NOT IN (SELECT reg_id FROM kob_store.kob_registry); UPDATE "
         "kob_store.kob_archives SET history_table = " +
         history + " WHERE history_table COLLATE \"C\" <> " + history +
         "; DELETE FROM kob_store.kob_branch_tables WHERE reg_id NOT IN (SELECT reg_id FROM "
         "kob_store.kob_registry); END $$;";
}

std::string first_tables_sql() {
  std::string sql = std::string(kSchema) + ";" + kTables + ";" + kLocatorTables + kStorageTable +
                    ";" + log_tables_sql(false) + makers_sql() + kFunctions + ";" + kNoteTable;
  for (const Named& named : kNamed)
    if (named.format == 1) sql += watch_sql(named.table);
  return sql;
}

// The columns of two layers may have taken each other's names, too.
std::string names_and_places_sql() {
  return kNoteTable + computed_places_sql() +
         "ALTER TABLE kob_store.kob_layers DROP CONSTRAINT "
         "kob_layers_table_name_spatial_column_key, "
         "ADD UNIQUE (table_name, spatial_column) DEFERRABLE;";
}

std::string rasters_and_places_sql() {
  return raster_tables_sql() + kPlaces;
}

std::string guards_and_names_sql() {
  return kNoteTable + retyped_columns_sql() + compared_history_sql() + entry_guards_sql();
}

std::string fitting_edits_sql() {
  return retyped_columns_sql() + ends_of_states_sql();
}

// Tables whose columns other programs have changed, also those with the ids of rows.
std::string owners_and_columns_sql() {
  return owners_of_versions_sql() + follow_columns_sql() + branch_trigger_sql() +
         histories_without_ids_sql();
}

// PostgreSQL tells "Image" from image, and so do the other entries.
std::string rights_and_names_sql() {
  return given_rights_sql() + kNoteTable + log_guards_sql() +
         "ALTER TABLE kob_store.kob_raster_columns ALTER table_name TYPE text COLLATE \"default\", "
         "ALTER column_name TYPE text COLLATE \"default\";";
}

// What changes here comes with the newest format, so that new stores run it once.
std::string functions_of_owners_sql() {
  return edits_and_images_sql() + follow_columns_sql() + shown_values_sql() + edited_columns_sql() +
         errands_sql();
}

// What releases have brought, in the order of their formats. The owner of a store that lacks some
// of it adds it by opening the store.
struct Addition {
  int32_t format;
  const char* description;
  std::string (*sql)();
};
constexpr Addition kAdditions[] = {
    {1, "Format 1 of the store", first_tables_sql},
    {kStatesFormat, "Versions", states_tables_sql},
    {kFormatOfArchives, "Archives", archives_sql},
    {kFormatOfRasters, "Rasters", rasters_and_places_sql},
    {kFormatOfWords, "Words of documents", fulltext_functions_sql},
    {kShapeData, "Places of shapes, functions on them", shape_data_sql},
    {kFormatOfRights, "Rights of locks and log files", entry_rights_sql},
    {8, "Histories without planning at each edit", history_rows_sql},
    {kFormatOfBranches, "Branches", branches_sql},
    {10, "Shapes of other types in states and histories", retyped_columns_sql},
    {11, "Names that were exchanged", names_and_places_sql},
    {kFormatOfAccess, "Access to versions and branches", access_sql},
    {13, "Edits that fit no column, ends of states", fitting_edits_sql},
    {kFormatOfGuards, "Entries and functions of others", guards_and_names_sql},
    {15, "Owners of versions, columns made anew", owners_and_columns_sql},
    {16, "Rights on edits and images", rights_and_names_sql},
    {kFormatOfErrands, "Work in tables of others", [] { return std::string(); }},
    {kFormatOfLeftovers, "Functions in tables, and what is left of them", leftovers_sql},
    {kFormatOfEditedColumns, "Columns that change under an edit, things beside tables",
     [] { return std::string(); }},
    {20, "Functions that groups have written", functions_of_owners_sql},
};
constexpr int32_t kFormat = std::end(kAdditions)[-1].format;

// Behind the tables that it is about, old and new.
std::string finish_sql() {
  return follow_names_sql() + renew_tables_sql() + engine_schema_sql() + states_views_sql() +
         branches_views_sql() + untold_rights_sql() +
         "GRANT USAGE ON SCHEMA kob, kob_store TO PUBLIC;"
         "GRANT SELECT ON ALL TABLES IN SCHEMA kob TO PUBLIC;"
         "GRANT INSERT, UPDATE, DELETE ON kob.mvl_locks TO PUBLIC;"
         "GRANT SELECT, INSERT, UPDATE, DELETE ON ALL TABLES IN SCHEMA kob_store TO PUBLIC;"
         // Who has made an entry asks for its number.
         "GRANT SELECT ON ALL SEQUENCES IN SCHEMA kob_store TO PUBLIC;"
         "GRANT USAGE ON SEQUENCE kob_store.kob_raster_ids TO PUBLIC;" +
         withheld_rights_sql() + withheld_triggers_sql() + plain_backslashes_sql() +
         "REVOKE INSERT, UPDATE, DELETE ON kob_store.kob_formats, kob_store.kob_clock, "
         "kob_store.kob_storage FROM PUBLIC; NOTIFY kob_store";
}

std::string addition_sql(const Addition& addition) {
  return addition.sql() + ";INSERT INTO kob_formats VALUES (" + std::to_string(addition.format) +
         ", '" + addition.description + "', now());";
}

}  // namespace

// What is declared now keeps the functions that it finds now.
std::string in_own_path(const std::string& sql) {
  return "SELECT pg_catalog.set_config('kob.path', pg_catalog.current_setting('search_path'), "
         "true); SET "
         "LOCAL "
         "search_path = pg_catalog, pg_temp;" +
         sql +
         ";SELECT pg_catalog.set_config('search_path', pg_catalog.current_setting('kob.path'), "
         "true)";
}

namespace {

// What is added changes most tables of the store. Whoever has a transaction open keeps those that
// he has read, and all others wait behind whoever wants them: so that lasts for a second at most.
constexpr char kWithoutPatience[] =
    "SET LOCAL lock_timeout = 1000; SET LOCAL statement_timeout = 1000";
constexpr char kTakeTables[] =
    "DO $$ BEGIN EXECUTE (SELECT 'LOCK TABLE ' || string_agg(oid::regclass::text, ', ' ORDER BY "
    "oid) "
    "FROM pg_class WHERE relnamespace = 'kob_store'::regnamespace AND relkind = 'r'); END $$; SET "
    "LOCAL statement_timeout = DEFAULT";

// Whoever may not change the store goes on with what it has, and so does its owner while others
// work with it: his next login tries again.
int32_t complete_store(Session& s) {
  Statement row = s.database.prepare(
      "SELECT pg_has_role(nspowner, 'USAGE') FROM pg_catalog.pg_namespace WHERE nspname = "
      "'kob_store'");
  if (!row.step()) return s.dbms_error();
  if (!row.number(0)) return GXE_SUCCESS;
  row.reset();
  const int32_t status = s.whole(
      [&]() -> int32_t {
        if (!s.database.run(kWithoutPatience) || !s.database.keep_others_off() ||
            !s.database.run(in_own_path(kTakeTables).c_str()))
          return s.dbms_error();
        std::string sql;
        for (const Addition& addition : kAdditions)
          if (!has_format(s, addition.format)) sql += addition_sql(addition);
        if (sql.empty()) return GXE_SUCCESS;
        return s.run(in_own_path(strange_functions_sql() + sql + finish_sql()).c_str());
      },
      Database::kBeginAlone);
  const Failure why = {s.error_number, {}};
  const bool is_in_use = why.is("55P03") || why.is("57014") || why.is("40P01");
  if (!status || !is_in_use) return status;
  s.has_failed = false;
  s.forget_error();
  return GXE_SUCCESS;
}

}  // namespace

// Its functions run for all who use it. So a superuser doesn't, when the store belongs to somebody
// who came first and had the right to create schemas. The owner of the database may be trusted.
std::optional<bool> has_store(Database& database) {
  Statement row = database.prepare(
      "SELECT to_regclass('kob_store.kob_formats') IS NOT NULL, (SELECT rolname FROM "
      "pg_catalog.pg_namespace JOIN pg_catalog.pg_roles r ON r.oid = nspowner WHERE nspname = "
      "'kob_store' AND NOT rolsuper AND nspowner <> (SELECT datdba FROM pg_catalog.pg_database "
      "WHERE "
      "datname = current_database()) AND (SELECT rolsuper FROM pg_catalog.pg_roles WHERE rolname = "
      "current_user))");
  if (!row.step()) return {};
  if (row.is_null(1)) return row.number(0) != 0;
  database.note({sqlstate("42501"), u"the store belongs to " + row.text(1) +
                                        u", who is no superuser and doesn't own the database"});
  return {};
}

namespace {

bool is_there(Session& s) {
  auto& store = s.database.store;
  if (store.is_there && store.num_undone == s.num_undone) return true;
  const Moment now = s.database.moment();
  const bool is_known = std::exchange(store.since, now) == now && !store.is_there;
  if (is_known) return false;
  store.num_undone = s.num_undone;
  const std::optional<bool> is_usable = has_store(s.database);
  if (!is_usable) store.since = {};  // a failure is no answer, so the next one asks again
  return store.is_there = is_usable.value_or(false);
}

}  // namespace

bool has_format(Session& s, int32_t format) {
  if (s.formats.contains(format)) return true;
  Statement row = ask_catalogue(s, "SELECT 1 FROM kob_formats WHERE release = ?");
  const bool is_there = row.ok() && row.bind(1, int64_t{format}).step();
  if (is_there) s.formats.insert(format);
  return is_there;
}

int32_t check_format(Session& s, int32_t format, std::u16string_view what) {
  if (has_format(s, format)) return GXE_SUCCESS;
  if (s.has_failed) return s.error_status;
  // Every store has the first one, unless it was made since the transaction began.
  if (!has_format(s, 1) && !s.database.sees_commits())
    return s.error(GXE_DEADLOCK_VICTIM, sqlstate("40001"),
                   u"the transaction doesn't see the store, which is newer: begin it anew");
  return s.error(
      GXE_DBMS_UNSUPPORTED, kUnsupported,
      u"the store has no " + std::u16string(what) + u" yet: its owner adds them by opening it");
}

bool make_server_tables(Database& database) {
  std::string sql;
  for (const Addition& addition : kAdditions) sql += addition_sql(addition);
  return database.run(in_own_path(sql + finish_sql()).c_str());
}

int32_t listen_for_changes(Session& s) {
  return s.database.is_standby() ? GXE_SUCCESS : s.run("LISTEN kob_store");
}

void forget_failure(Session& s) {
  s.has_failed = false;
  s.forget_error();
  s.database.forget_failure();
}

// What other programs have done since somebody last looked. Nobody stays outside for what could not
// be followed: somebody at work may have noticed the same and keep the entries until his
// transaction ends, or what belongs to a table of others be such that it can't be done. Commands
// look for themselves.
static void catch_up_with_others(Session& s, bool needs_rights) {
  const auto attempt = [&s](int32_t status) {
    if (s.heed(status)) forget_failure(s);
  };
  attempt(follow_foreign_changes(s));
  if (needs_rights && has_format(s, kFormatOfGuards))
    attempt(s.run("SELECT kob_store.kob_let_administrator_share()"));
  if (has_format(s, kFormatOfMoves)) attempt(s.run("SELECT kob_store.kob_follow_schemas()"));
  attempt(follow_versioned_tables(s));  // nobody else can do it for the user's own
  attempt(follow_restored_archives(s));
  if (has_format(s, kFormatOfMakers)) attempt(s.run("SELECT kob_store.kob_inherit_entries()"));
  take_back_rights(s);
  renew_own_tables(s);
  forget_failure(s);
  if (!has_format(s, kFormatOfLeftovers)) return;
  // Mostly there is nothing, which is soon known.
  Statement former = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_proc WHERE proname ~ '^kob_(branch|archive)_[0-9]+$' AND "
      "pg_has_role(proowner, 'USAGE') AND "
      "substring(proname FROM '[0-9]+$') NOT IN (SELECT reg_id::text FROM kob_registry) LIMIT 1");
  const bool is_left = former.step();
  former.reset();
  attempt(is_left ? s.run("SELECT kob_store.kob_clear_leftovers()") : GXE_SUCCESS);
}

int32_t open_catalogue(Session& s) {
  if (int32_t status = listen_for_changes(s)) return status;
  if (!is_there(s)) {
    const int32_t status = s.heed(GXE_SUCCESS);
    return status ? s.error(GXE_DBMS_ERROR, s.error_number, s.error_message) : status;
  }
  Statement row = s.database.prepare(
      "SELECT max(release), count(*), (SELECT NOT rolsuper FROM pg_catalog.pg_namespace JOIN "
      "pg_catalog.pg_roles r ON r.oid = nspowner WHERE nspname = 'kob_store') FROM kob_formats");
  if (!row.step()) return s.dbms_error();
  const bool needs_rights = row.number(2) != 0;  // its owner, for what belongs to others
  if (row.number(0) > kFormat)
    return s.error(GXE_RELEASE_UNSUPPORTED, kMisuse,
                   u"the store was made or changed by a later release");
  const bool is_complete = row.number(1) >= static_cast<int64_t>(std::size(kAdditions));
  row.reset();
  if (s.database.is_read_only()) return GXE_SUCCESS;
  int32_t status = is_complete ? GXE_SUCCESS : complete_store(s);
  if (!status) status = s.run("SET lock_timeout = 1000");
  if (status) return status;
  catch_up_with_others(s, needs_rights);
  return s.run(("SET lock_timeout = " + std::to_string(Database::kPatience)).c_str());
}

namespace {

// Over a connection of its own: the client's transaction may go on for long, and until then neither
// others nor the locks of this session (lock_store.h) would have the tables. When it is undone they
// stay, without an entry.
bool make_tables_for_all(const Database& of_session) {
  Database other;
  return !other.open_like(of_session) && other.run("BEGIN") && make_server_tables(other) &&
         other.run("COMMIT");
}

}  // namespace

// Within Session::alone(): else two sessions would make them at once, and one of them fail.
int32_t make_catalogue(Session& s) {
  if (is_there(s)) return GXE_SUCCESS;
  if (s.database.has_failure()) return s.heed(GXE_SUCCESS);
  // A name is looked up as of the transaction's begin, which may lie before the end of whoever was
  // alone before and has made them. A question to the table of schemas sees them.
  Statement row =
      s.database.prepare("SELECT 1 FROM pg_catalog.pg_namespace WHERE nspname = 'kob_store'");
  bool are_there = row.step();
  row.reset();
  // Somebody may have made it since the session has last looked, whoever he is.
  if (are_there && !has_store(s.database)) return s.dbms_error();
  are_there = are_there || make_tables_for_all(s.database);
  // Of what comes by another connection the session hears later.
  if (are_there) s.database.store = {true, s.database.moment(), s.num_undone};
  return are_there || make_server_tables(s.database) ? GXE_SUCCESS : s.dbms_error();
}

int32_t make_more_tables(Session&, const char* /* sql */) {
  return GXE_SUCCESS;
}

Statement ask_catalogue(Session& s, std::string_view sql) {
  // What is temporary is there without a store. Most sessions have nothing of the kind, and each
  // statement that fails leaves a line in the log of PostgreSQL.
  const bool is_of_session = sql.find("kob_temp_") != sql.npos || sql.find("temp.kob_") != sql.npos;
  if (is_of_session) {
    Statement schema = s.database.prepare("SELECT pg_my_temp_schema() <> 0");
    if (!schema.step() || !schema.number(0)) return {};
  } else if (!is_there(s)) {
    return {};
  }
  Statement statement = s.database.prepare(sql);
  if (!statement.ok() && !statement.lacks_table()) s.note_dbms_error();
  return statement;
}

int32_t why_not_found(const Session& s, int32_t status) {
  return s.has_failed ? s.error_status : status;
}

// --- What other programs have done --------------------------------------------------------------

namespace {

// Within a transaction others know the tables by their old names until it ends.
int32_t follow_locks(Session& s) {
  const bool is_committed = !s.database.in_transaction();
  for (const auto& [from, to] : s.locks.find_renamed_tables()) {
    if (is_committed) {
      // At login, which needs no locks: where it fails whoever comes next finds the same.
      to.empty() ? s.locks.forget_table(from, LockStore::kOthers)
                 : s.locks.rename_table(from, to, LockStore::kOthers);
      continue;
    }
    // A session that doesn't see what is committed now doesn't see its own claims either.
    if (s.lock_changes.has_changed(from)) continue;
    const int32_t status = to.empty() ? lose_table_locks(s, from) : rename_table_locks(s, from, to);
    if (status) return status;
  }
  return GXE_SUCCESS;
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

void notice_other_names(Session& s, std::u16string_view table) {
  if (!is_there(s) || s.database.is_read_only()) return;
  std::string changed =
      "SELECT 1 FROM kob_store.kob_locks WHERE table_id = to_regclass(?2)::oid AND object COLLATE "
      "\"C\" <> ?1";
  for (const char* entries : {"kob_registry", "kob_layers"})
    changed += std::string(" UNION ALL SELECT 1 FROM kob_store.") + entries +
               " WHERE (table_name = ?1 AND table_id <> 0 AND table_id::oid IS DISTINCT FROM "
               "to_regclass(?2)::oid) OR (table_id = to_regclass(?2) AND table_name <> ?1)";
  if (has_format(s, kFormatOfRasters))
    changed += std::string(
                   " UNION ALL SELECT 1 FROM kob_store.kob_registry WHERE table_id = "
                   "to_regclass(?2) AND rowid_column COLLATE \"C\" <> ") +
               kPresentRowIds + " UNION ALL SELECT 1 FROM " + kNewRowIds +
               " AND table_id = to_regclass(?2)"
               " UNION ALL SELECT 1 FROM kob_store.kob_raster_columns c WHERE table_id = "
               "to_regclass(?2) AND column_name COLLATE \"C\" <> " +
               kPresentRasterColumn;
  if (has_format(s, kShapeData))
    changed += std::string(" UNION ALL SELECT 1 FROM ") + kRenamedShapes +
               " WHERE table_id = to_regclass(?2)";
  Statement row = s.database.prepare(changed + " LIMIT 1");
  const bool has_changed = row.bind(1, table).bind(2, quoted_table(table)).step();
  row.reset();
  if (!has_changed || follow_foreign_changes(s)) return;
  s.layers.forget();
  s.database.distrust_tables();
}

int32_t look_for_foreign_changes(Session& s) {
  s.database.distrust_tables();
  return s.database.is_read_only() ? GXE_SUCCESS : follow_foreign_changes(s);
}

int32_t follow_foreign_changes(Session& s) {
  if (!is_there(s)) return GXE_SUCCESS;
  std::set<int64_t> formats;
  Statement format = s.database.prepare("SELECT release FROM kob_formats");
  while (format.step()) {
    formats.insert(format.number(0));
    s.formats.insert(static_cast<int32_t>(format.number(0)));
  }
  const auto has = [&formats](int32_t format) { return formats.contains(format); };
  std::string changed =
      changed_tables_sql(has) +
      " UNION ALL SELECT table_id FROM kob_store.kob_locks WHERE table_id <> 0 AND object COLLATE "
      "\"C\" IS DISTINCT FROM " +
      present_name();
  if (has(kFormatOfArchives))
    changed +=
        " UNION ALL SELECT history_id FROM kob_store.kob_archives WHERE history_table COLLATE "
        "\"C\" IS DISTINCT FROM " +
        present_name("history_id");
  // Few have ever changed, and nobody has to be told when none has.
  Statement row = s.database.prepare(changed + " LIMIT 1");
  const bool has_changed = row.step();
  row.reset();
  int32_t status = GXE_SUCCESS;
  if (has_changed) {
    const auto follow = [&] { return s.run("SELECT kob_store.kob_follow_names()"); };
    // Others who have noticed it, too, may keep the entries until their transaction ends.
    const auto follow_soon = [&] {
      const int32_t failed = s.run("SET LOCAL lock_timeout = 1000");
      return failed ? failed : follow();
    };
    status = s.database.in_transaction() ? follow() : s.whole(follow_soon);
    if (!status) status = follow_locks(s);
    s.forget_names();
  }
  return status || !has(kShapeData) ? status : follow_extras(s);
}

}  // namespace kob::store
