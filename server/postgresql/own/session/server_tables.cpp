#include "own/session/server_tables.h"

#include <iterator>

#include "own/guards/guards.h"
#include "own/layers/shape_sql.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/engine_schema.h"
#include "own/session/entry_rights.h"
#include "own/session/errands.h"
#include "own/session/foreign_changes.h"
#include "own/session/former_tables.h"
#include "own/session/makers.h"
#include "own/streams/log_tables.h"
#include "own/tables/fulltext.h"
#include "own/tables/kept_cells.h"
#include "own/tables/privileges.h"
#include "own/tables/retyped_columns.h"
#include "own/versions/branch_tables.h"
#include "own/versions/edited_columns.h"
#include "own/versions/history_sql.h"
#include "server/store/session/more_tables.h"

namespace kob::store {
namespace {

// A name that doesn't tell upper from lower case, as in every database of the library.
constexpr char kSchema[] =
    "CREATE SCHEMA kob_store;"
    "CREATE COLLATION kob_store.nocase (provider = icu, locale = 'und-u-ks-level2', deterministic "
    "= false)";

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
    "index_name TEXT NOT NULL DEFAULT '', UNIQUE (table_name, spatial_column) DEFERRABLE);"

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

    "CREATE TABLE kob_cells (table_name TEXT PRIMARY KEY, spatial_column TEXT NOT NULL, "
    "bin_types TEXT NOT NULL, srids TEXT NOT NULL, is_static INTEGER NOT NULL, "
    "side_table TEXT NOT NULL, min_lod INTEGER NOT NULL, max_lod INTEGER NOT NULL);"
    "CREATE TABLE kob_cell_statistics (table_name TEXT NOT NULL, place INTEGER NOT NULL, "
    "column_name TEXT NOT NULL, stat_type INTEGER NOT NULL, result_name TEXT NOT NULL);"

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

ALTER TABLE kob_store.kob_spatial_references ADD COLUMN made_by regrole;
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
CREATE FUNCTION kob_store.kob_note_table() RETURNS trigger LANGUAGE plpgsql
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
ALTER TABLE kob_store.kob_registry ADD COLUMN rowid_place smallint
  GENERATED ALWAYS AS (kob_store.kob_place_of(table_id, rowid_column)) STORED;

CREATE FUNCTION kob_store.kob_note_row_ids() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NEW.rowid_column = OLD.rowid_column AND NEW.table_id = OLD.table_id THEN
    NEW.rowid_column := coalesce((SELECT attname FROM pg_attribute
      WHERE attrelid = OLD.table_id AND attnum = OLD.rowid_place AND NOT attisdropped),
      OLD.rowid_column);
  END IF;
  RETURN NEW;
END $$;
-- Triggers come in the order of their names: kob_note has found the table.
CREATE TRIGGER kob_note_row_ids BEFORE UPDATE ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_row_ids();
)";

}  // namespace

std::string watch_sql(const std::string& table) {
  return "ALTER TABLE kob_store." + table + " ADD COLUMN table_id regclass;" +
         "CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store." + table +
         " FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_table();" +
         "CREATE TRIGGER kob_tell AFTER INSERT OR UPDATE OR DELETE OR TRUNCATE ON kob_store." +
         table + " FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_tell();";
}

namespace {

constexpr char kLateChanges[] =
    // PostgreSQL tells "Image" from image, and so do the other entries.
    "ALTER TABLE kob_store.kob_raster_columns ALTER table_name TYPE text COLLATE \"default\", "
    "ALTER column_name TYPE text COLLATE \"default\";"
    // PostGIS has numbers up to 998999, and clients ask for the text of either kind. So nobody's
    // own reference comes to have the number of a common one.
    "SELECT setval(own, 999999) FROM pg_get_serial_sequence('kob_store.kob_spatial_references', "
    "'srid') own;";

// All that a store has, each part once: tables first, then who may change what in them. A part
// needs the tables and the triggers' functions of those before it.
std::string first_format_sql() {
  std::string sql = std::string(kSchema) + ";" + kTables + ";" + kLocatorTables + kStorageTable +
                    ";" + log_tables_sql(false) + makers_sql() + kFunctions + ";" + kNoteTable;
  for (const char* table : {"kob_layers", "kob_registry", "kob_comments", "kob_columns",
                            "kob_metadata", "kob_cells", "kob_cell_statistics"})
    sql += watch_sql(table);
  for (const std::string& part :
       {states_tables_sql(), archives_sql(), raster_tables_sql() + kPlaces,
        fulltext_functions_sql(), shape_data_sql(), entry_rights_sql(), branches_sql(),
        retyped_columns_sql(), access_sql(), store_guards_sql(), given_rights_sql(),
        leftovers_sql(), std::string(kLateChanges), shown_values_sql(), edited_columns_sql(),
        errands_sql(), kept_cells_sql()})
    sql += ";" + part;
  return sql;
}

// What releases have brought, in the order of their formats. The owner of a store that lacks some
// of it adds it by opening the store, and until then nobody else uses it. People have views of
// their own on all that stands here, so nothing is dropped or gets another type.
struct Addition {
  int32_t format;
  const char* description;
  std::string (*sql)();
};
constexpr Addition kAdditions[] = {{kFirstFormat, "Format 21 of the store", first_format_sql}};

// Behind the tables that it is about, old and new.
std::string finish_sql() {
  return follow_names_sql() + renew_tables_sql() + engine_schema_sql() + states_views_sql() +
         branches_views_sql() + untold_rights_sql() +
         "GRANT USAGE ON SCHEMA kob, kob_store TO PUBLIC;"
         "GRANT SELECT ON ALL TABLES IN SCHEMA kob TO PUBLIC;"
         "GRANT INSERT, UPDATE, DELETE ON kob.mvl_locks TO PUBLIC;"
         "GRANT SELECT, INSERT, UPDATE, DELETE ON ALL TABLES IN SCHEMA kob_store TO PUBLIC;"
         // Who has made an entry asks for its number.
         "GRANT SELECT ON ALL SEQUENCES IN SCHEMA kob_store TO PUBLIC;" +
         withheld_rights_sql() + withheld_triggers_sql() + plain_backslashes_sql() +
         "REVOKE INSERT, UPDATE, DELETE ON kob_store.kob_formats, kob_store.kob_clock, "
         "kob_store.kob_storage FROM PUBLIC; NOTIFY kob_store";
}

// What comes behind a format, 0 for a new store.
std::string additions_sql(int32_t format) {
  std::string sql;
  for (const Addition& addition : kAdditions)
    if (addition.format > format)
      sql += addition.sql() + ";INSERT INTO kob_formats VALUES (" +
             std::to_string(addition.format) + ", '" + addition.description + "', now());";
  sql += finish_sql();
  // One that somebody has locked can wait for its owner.
  if (format)
    sql +=
        ";SET LOCAL lock_timeout = 100; SELECT kob_store.kob_renew_table(reg_id) FROM "
        "kob_store.kob_registry";
  return sql;
}

}  // namespace

// What is declared now keeps the functions that it finds now.
std::string in_own_path(const std::string& sql) {
  return "SELECT pg_catalog.set_config('kob.path', pg_catalog.current_setting('search_path'), "
         "true); SET LOCAL search_path = pg_catalog, pg_temp;" +
         sql +
         ";SELECT pg_catalog.set_config('search_path', pg_catalog.current_setting('kob.path'), "
         "true)";
}

bool make_server_tables(Database& database) {
  return database.define(in_own_path(additions_sql(0)));
}

namespace {

// What is added changes most tables of the store. Whoever has a transaction open keeps those that
// he has read, and all others wait behind whoever wants them: so that lasts for a second at most.
constexpr char kWithoutPatience[] =
    "SET LOCAL lock_timeout = 1000; SET LOCAL statement_timeout = 1000";
constexpr char kTakeTables[] =
    "DO $$ BEGIN EXECUTE (SELECT 'LOCK TABLE ' || string_agg(oid::regclass::text, ', ' ORDER BY "
    "oid) FROM pg_class WHERE relnamespace = 'kob_store'::regnamespace AND relkind = 'r'); END $$; "
    "SET LOCAL statement_timeout = DEFAULT";

}  // namespace

int32_t newest_format() {
  return std::end(kAdditions)[-1].format;
}

int32_t complete_store(Session& s) {
  const int32_t status = s.whole(
      [&]() -> int32_t {
        if (!s.database.run(kWithoutPatience) || !s.database.keep_others_off() ||
            !s.database.run(in_own_path(kTakeTables).c_str()))
          return s.dbms_error();
        // Somebody else may have done it meanwhile.
        Statement row = s.database.prepare("SELECT max(release) FROM kob_formats");
        if (!row.step()) return s.dbms_error();
        const auto format = static_cast<int32_t>(row.number(0));
        row.reset();
        const bool is_done =
            format >= newest_format() || s.database.define(in_own_path(additions_sql(format)));
        return is_done ? GXE_SUCCESS : s.dbms_error();
      },
      Database::kBeginAlone);
  const Failure why = {s.error_number, {}};
  const bool is_in_use = why.is("55P03") || why.is("57014") || why.is("40P01");
  return status && is_in_use
             ? s.error(GXE_DBMS_ERROR, s.error_number,
                       u"the store gets the format of this release, and waits for those who work "
                       u"there: " +
                           s.error_message)
             : status;
}

}  // namespace kob::store
