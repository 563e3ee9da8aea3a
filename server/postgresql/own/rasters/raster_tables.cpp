#include "own/rasters/raster_tables.h"

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/session/server_tables.h"
#include "server/store/rasters/raster_columns.h"

namespace kob::store {
namespace {

// --- Who may do what ----------------------------------------------------------------------------

// Of the table to which the images of a row's column belong. The questions are scalar: PostgreSQL
// answers one by a key, for each row, where it would read all rasters for an EXISTS.
std::string of_column(const std::string& row, const std::string& what) {
  return "(SELECT " + what + " FROM kob_store.kob_raster_columns c WHERE c.column_id = " + row +
         ".column_id)";
}
std::string may(const std::string& row, const char* rights) {
  return of_column(row, may_use_sql("c.table_id", {rights}));
}
// A dump brings the numbers of transactions along, and another cluster comes to them once more. But
// no transaction begins in the past.
constexpr char kIsNew[] = "made = pg_current_xact_id_if_assigned() AND begun = now()";
std::string or_is_new(const std::string& band) {
  return std::string(" OR (SELECT ") + kIsNew +
         " FROM kob_store.kob_rasters r WHERE r.column_id = " + band +
         ".column_id AND r.raster_id = " + band + ".raster_id)";
}
// A table may get row security when it has images already. Whoever writes there could give a row of
// his the number of any image. So they are hidden from everybody from whom rows may be.
std::string may_see(const std::string& row) {
  return of_column(row, reads_all_sql("c.table_id"));
}
std::string of_band(const std::string& what) {
  return "(SELECT " + what +
         " FROM kob_store.kob_raster_bands b WHERE b.band_id = kob_raster_tiles.band_id)";
}

std::string guard(const std::string& table, const char* act, const std::string& condition) {
  const bool is_new = std::string_view(act) == "INSERT";
  const std::string policy = std::string("kob_") + act + " ON " + table;
  return "DROP POLICY IF EXISTS " + policy + ";CREATE POLICY " + policy + " FOR " + act +
         (is_new ? " WITH CHECK (" : " USING (") + condition + ");";
}

}  // namespace

std::string raster_rights_sql() {
  const std::string rasters = "kob_rasters", bands = "kob_raster_bands", tiles = "kob_raster_tiles",
                    or_new = std::string(" OR ") + kIsNew;
  std::string sql = guard(rasters, "SELECT", may_see(rasters) + or_new) +
                    guard(rasters, "INSERT", may(rasters, "'INSERT, UPDATE'")) +
                    guard(rasters, "UPDATE", may(rasters, "'INSERT, UPDATE, DELETE'") + or_new) +
                    guard(rasters, "DELETE", may(rasters, "'UPDATE, DELETE'") + or_new) +
                    guard(bands, "SELECT", may_see(bands) + or_is_new(bands)) +
                    guard(tiles, "SELECT", of_band("true"));
  for (const char* act : {"INSERT", "UPDATE", "DELETE"})
    sql += guard(bands, act, may(bands, "'UPDATE'") + or_is_new(bands)) +
           guard(tiles, act, of_band(may("b", "'UPDATE'") + or_is_new("b")));
  for (const std::string& table : {rasters, bands, tiles})
    sql += "ALTER TABLE " + table + " ENABLE ROW LEVEL SECURITY;";
  return sql;
}

namespace {

// --- Images that go with their rows -------------------------------------------------------------

// What is left of a table that another program has dropped belongs to nobody. Else whoever has any
// table could make it his own.
//
// On a table of somebody else `column_id` could be of any type, whose owner compares it by a
// function of his, with the rights of this one.
constexpr char kOwnTriggers[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_raster_column() RETURNS trigger LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_RELID <> 'kob_store.kob_raster_columns'::regclass THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of the store';
  ELSIF EXISTS (SELECT 1 FROM kob_store.kob_raster_bands WHERE column_id = NEW.column_id)
    OR EXISTS (SELECT 1 FROM kob_store.kob_rasters WHERE column_id = NEW.column_id)
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'another column has had this number';
  END IF;
  RETURN NEW;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_end_raster() RETURNS trigger LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_RELID <> 'kob_store.kob_rasters'::regclass THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of the store';
  END IF;
  DELETE FROM kob_store.kob_raster_bands
    WHERE column_id = OLD.column_id AND raster_id = OLD.raster_id;
  RETURN NULL;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_end_band() RETURNS trigger LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_RELID <> 'kob_store.kob_raster_bands'::regclass THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of the store';
  END IF;
  DELETE FROM kob_store.kob_raster_tiles WHERE band_id = OLD.band_id;
  RETURN NULL;
END $$;
)";

// Several sessions may add and delete rows with one image. Each of them changes the image's own row
// before it looks who else has it, so that one waits for the other, and a transaction that sees the
// rows of an earlier moment fails instead of deleting what somebody needs.
constexpr char kFunctions[] = R"(
-- Else anybody could call them from a table of his own.
REVOKE EXECUTE ON FUNCTION kob_store.kob_end_raster(), kob_store.kob_end_band() FROM PUBLIC;
CREATE TRIGGER kob_raster_gone AFTER DELETE ON kob_store.kob_rasters
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_end_raster();
CREATE TRIGGER kob_band_gone AFTER DELETE ON kob_store.kob_raster_bands
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_end_band();

-- The table of a column, and what the column is called now: its index knows it.
CREATE FUNCTION kob_store.kob_raster_place(id bigint, OUT users regclass, OUT column_name text)
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  SELECT c.table_id, coalesce(attname::text, c.column_name) INTO users, column_name
    FROM kob_store.kob_raster_columns c LEFT JOIN (pg_index
      JOIN pg_class i ON i.oid = indexrelid
      JOIN pg_attribute ON attrelid = indrelid AND attnum = indkey[0])
    ON indrelid = c.table_id AND relname = 'kob_raster_rows_' || id
    WHERE c.column_id = id;
END $$;

-- What UPDATE puts into a column of rasters. A row keeps the id that it has, and so its raster,
-- unless other rows have it, too; NULL takes it away. Which it was stands in a setting, for
-- note_raster_update(): the id that the row had, below 0 when others have it.
CREATE FUNCTION kob_store.kob_raster(given bigint, former bigint, id bigint) RETURNS integer
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  place record;
  is_shared boolean;
BEGIN
  PERFORM set_config('kob.raster', '0', true);
  IF given IS NULL OR former IS NULL THEN RETURN given; END IF;
  PERFORM kob_store.kob_hold_raster(id, former);
  place := kob_store.kob_raster_place(id);
  is_shared := kob_store.kob_has_rows(place.users, place.column_name, former, 2);
  PERFORM set_config('kob.raster', (CASE WHEN is_shared THEN -former ELSE former END)::text, true);
  RETURN CASE WHEN is_shared THEN given ELSE former END;
END $$;
)";

// Others could give the trigger to their own tables, with the number of a column that is not
// theirs.
constexpr char kFollowRow[] = R"(
-- Whoever doesn't see all rows can't know, and leaves the image where it is.
CREATE OR REPLACE FUNCTION kob_store.kob_has_rows(users regclass, column_name text, image bigint, wanted bigint)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE found bigint;
BEGIN
  IF row_security_active(users) OR NOT has_column_privilege(users, column_name, 'SELECT')
    OR NOT kob_store.kob_may_use_part(users, 'SELECT')
  THEN
    RETURN true;
  END IF;
  EXECUTE format('SELECT count(*) FROM (SELECT 1 FROM %s WHERE %I = $1 LIMIT $2) known',
    users, column_name) INTO found USING image, wanted;
  RETURN found = wanted OR NOT kob_store.kob_sees_rows(users);
END $$;

-- An image goes with its last row also when that is deleted through a view, by somebody who may not look into
-- the table. Anybody may call this by himself, and images without rows may wait for these, as while a table is
-- restored. So it is only for who has just taken rows from there, which PostgreSQL counts, or has made the image.
-- One with rows stays, and is not locked.
CREATE OR REPLACE FUNCTION kob_store.kob_end_unused(id bigint, image bigint) RETURNS void
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  place CONSTANT record := kob_store.kob_raster_place(id);
  has_left_rows CONSTANT boolean := EXISTS (
    SELECT 1 FROM (SELECT place.users::oid UNION SELECT relid FROM pg_partition_tree(place.users)) parts (part)
      WHERE pg_stat_get_xact_tuples_deleted(part) + pg_stat_get_xact_tuples_updated(part) > 0);
BEGIN
  PERFORM 1 FROM kob_store.kob_rasters WHERE column_id = id AND raster_id = image
    AND (has_left_rows OR made = pg_current_xact_id_if_assigned() AND begun = now()) FOR UPDATE;
  IF FOUND AND NOT row_security_active(place.users)
    -- Types of the owner could have casts of his.
    AND EXISTS (SELECT 1 FROM pg_attribute
      WHERE attrelid = place.users AND attname = place.column_name AND atttypid IN (20, 21, 23))
    AND kob_store.kob_ask_table(place.users,
    -- The question is a form itself, in which a name may have signs of its own.
    format('SELECT ARRAY[1] FROM %%s WHERE %s = (%%2$s)[1] LIMIT 1',
      replace(quote_ident(place.column_name), '%', '%%')), ARRAY[image]) = '{}'
  THEN
    DELETE FROM kob_store.kob_rasters WHERE column_id = id AND raster_id = image;
  ELSE
    RAISE SQLSTATE 'KB000';
  END IF;
EXCEPTION WHEN SQLSTATE 'KB000' THEN
END $$;

-- A row has gone, or never came.
CREATE OR REPLACE FUNCTION kob_store.kob_leave_image(id bigint, image bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE place CONSTANT record := kob_store.kob_raster_place(id);
BEGIN
  -- Who may not see all rows leaves the image where it is.
  IF row_security_active(place.users) OR kob_store.kob_waits_for_copies(image) THEN RETURN; END IF;
  PERFORM kob_store.kob_hold_raster(id, image);
  IF NOT kob_store.kob_has_rows(place.users, place.column_name, image, 1) THEN
    DELETE FROM kob_store.kob_rasters WHERE column_id = id AND raster_id = image;
  END IF;
  IF NOT (kob_store.kob_may_use(place.users, 'SELECT') AND kob_store.kob_may_use(place.users, 'UPDATE, DELETE')) THEN
    PERFORM kob_store.kob_end_unused(id, image);
  END IF;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_follow_row() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  id CONSTANT bigint := TG_ARGV[0];
  place CONSTANT record := kob_store.kob_raster_place(id);
  image bigint;
  own bigint;
BEGIN
  IF (place.users = TG_RELID OR place.users IN (SELECT pg_partition_ancestors(TG_RELID))) IS NOT TRUE THEN
    RETURN NEW;
  END IF;
  IF TG_OP = 'TRUNCATE' THEN
    DELETE FROM kob_store.kob_rasters WHERE column_id = id;
    RETURN NULL;
  ELSIF TG_LEVEL = 'STATEMENT' THEN
    PERFORM kob_store.kob_leave_image(id, raster_id), kob_store.kob_end_original(copy_of)
      FROM kob_store.kob_rasters WHERE column_id = id AND copy_of IS NOT NULL;
    -- The statement may go on with another table.
    IF NOT EXISTS (SELECT 1 FROM kob_store.kob_rasters WHERE copy_of IS NOT NULL
      AND made = pg_current_xact_id_if_assigned() AND begun = now())
    THEN
      PERFORM set_config('kob.copies', 'off', true), set_config('kob.moves', 'off', true);
    END IF;
    RETURN NULL;
  END IF;
  IF TG_OP <> 'DELETE' THEN
    EXECUTE format('SELECT ($1).%I', place.column_name) INTO image USING NEW;
    IF TG_WHEN = 'BEFORE' THEN
      own := kob_store.kob_take_image(id, image);
      IF own = image THEN RETURN NEW; END IF;
      RETURN jsonb_populate_record(NEW, jsonb_build_object(place.column_name, own));
    END IF;
    PERFORM kob_store.kob_keep_image(id, image);
  END IF;
  IF TG_OP <> 'INSERT' THEN
    EXECUTE format('SELECT ($1).%I', place.column_name) INTO image USING OLD;
    PERFORM kob_store.kob_leave_image(id, image);
  END IF;
  RETURN NULL;
END $$;
)";

// SQL may bring rows of another store along, whose ids mean nothing here. So each store begins
// somewhere below 2^29, where hardly any of these is found.
constexpr char kFirstIds[] = R"(
DO $$ BEGIN
  PERFORM setval(pg_get_serial_sequence('kob_store.kob_rasters', 'raster_id'), (random() * 536870911)::bigint + 1),
    setval(pg_get_serial_sequence('kob_store.kob_raster_bands', 'band_id'), (random() * 536870911)::bigint + 1);
END $$;
)";

// Between the triggers' names and the id of their column.
constexpr const char* kKinds[] = {"given",   "replaced", "named",    "changed",
                                  "deleted", "emptied",  "inserted", "updated"};

// Each statement would ask for copies that nobody needs, where hardly any makes some.
constexpr char kHasCopies[] = "pg_catalog.current_setting('kob.copies', true) = 'on'";

std::string trigger_sql(const RasterColumn& column, const char* kind, const std::string& event,
                        const std::string& condition, const char* each = "ROW") {
  const std::string id = std::to_string(column.id);
  return std::string("CREATE TRIGGER kob_raster_") + kind + "_" + id + " " + event + " ON " +
         quoted_table(column.table) +
         (condition.empty() ? "" : std::string(" FOR EACH ") + each + " WHEN (" + condition + ")") +
         " EXECUTE FUNCTION kob_store.kob_follow_row(" + id + ");";
}

}  // namespace

std::string followed_rows_sql() {
  return kFollowRow;
}

std::string raster_tables_sql() {
  // PostgreSQL tells "Image" from image, and so do the other entries.
  constexpr std::string_view kTellsNoCase = " COLLATE NOCASE";
  std::string tables = kRasterTables;
  for (size_t at; (at = tables.find(kTellsNoCase)) != tables.npos;)
    tables.erase(at, kTellsNoCase.size());
  return tables + watch_sql("kob_raster_columns") +
         // Tiles are packed, and PostgreSQL would try to pack them once more.
         "ALTER TABLE kob_raster_tiles ALTER data SET STORAGE EXTERNAL;"
         "ALTER TABLE kob_rasters ADD COLUMN made xid8 DEFAULT pg_current_xact_id(), "
         "ADD COLUMN begun timestamptz DEFAULT now();" +
         kOwnTriggers + kFunctions + copied_images_sql() + kFirstIds;
}

int32_t make_raster_tables(Session& s) {
  return check_store(s);
}

int32_t make_raster(Session& s, const RasterColumn& column, int32_t* id) {
  Statement row =
      s.database.prepare("INSERT INTO kob_rasters (column_id) VALUES (?) RETURNING raster_id");
  if (!row.bind(1, column.id).step()) {
    // PostgreSQL names the table that it guards, of which users know nothing.
    const Failure why = s.database.take_failure();
    return why.is("42501") ? s.error(GXE_NO_PERMISSION, why.number,
                                     u"permission denied for table " + column.table)
                           : s.dbms_error(why);
  }
  *id = static_cast<int32_t>(row.number(0));
  return GXE_SUCCESS;
}

int32_t copy_raster(Session& s, int32_t from, int32_t to) {
  Statement row = s.database.prepare("SELECT kob_store.kob_copy_raster(?, ?)");
  return row.bind(1, int64_t{from}).bind(2, int64_t{to}).run() ? GXE_SUCCESS : s.dbms_error();
}

namespace {

// Images lie in tables of the server. Which rows of the user's table somebody sees could be asked
// only by reading that, and so everybody who reads some images would run what the owners of all
// tables have put into their policies.
int32_t check_shows_all_rows(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT relrowsecurity FROM pg_catalog.pg_class WHERE oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table)).step()) return s.dbms_error();
  return row.number(0) ? s.error(GXE_NOT_ALLOWED, kMisuse,
                                 u"the table has row security, which its images would not have")
                       : GXE_SUCCESS;
}

}  // namespace

int32_t watch_raster_column(Session& s, const RasterColumn& column) {
  if (int32_t status = check_shows_all_rows(s, column.table)) return status;
  const std::string name = quoted(column.name), before = "OLD." + name, after = "NEW." + name,
                    is_there = after + " IS NOT NULL",
                    is_other = before + " IS DISTINCT FROM " + after;
  return s.run(("CREATE INDEX kob_raster_rows_" + std::to_string(column.id) + " ON " +
                quoted_table(column.table) + " (" + name + ");" +
                trigger_sql(column, "given", "BEFORE INSERT", is_there) +
                // Of any column: a trigger of the table may change this one.
                trigger_sql(column, "replaced", "BEFORE UPDATE", is_there + " AND " + is_other) +
                trigger_sql(column, "named", "AFTER INSERT", is_there) +
                trigger_sql(column, "changed", "AFTER UPDATE", is_other) +
                trigger_sql(column, "deleted", "AFTER DELETE", before + " IS NOT NULL") +
                trigger_sql(column, "emptied", "AFTER TRUNCATE", "") +
                trigger_sql(column, "inserted", "AFTER INSERT", kHasCopies, "STATEMENT") +
                trigger_sql(column, "updated", "AFTER UPDATE", kHasCopies, "STATEMENT"))
                   .c_str());
}

int32_t unwatch_raster_column(Session& s, const RasterColumn& column) {
  const std::string id = std::to_string(column.id), table = quoted_table(column.table);
  std::string sql;
  for (const char* kind : kKinds)
    sql +=
        std::string("DROP TRIGGER IF EXISTS kob_raster_") + kind + "_" + id + " ON " + table + ";";
  const TablePath index{path_of(column.table).schema, u"kob_raster_rows_" + from_utf8(id)};
  return s.run((sql + "DROP INDEX IF EXISTS " + index.sql()).c_str());
}

int32_t hold_raster(Session& s, int64_t column, int64_t raster) {
  Statement row = s.database.prepare("SELECT kob_store.kob_hold_raster(?, ?)");
  return row.bind(1, column).bind(2, raster).run() ? GXE_SUCCESS : s.dbms_error();
}
bool looks_are_whole() {
  return false;
}

int32_t note_raster_update(Session& s) {
  Statement row = s.database.prepare("SELECT current_setting('kob.raster')::integer");
  if (!row.step()) return s.dbms_error();
  const auto former = static_cast<int32_t>(row.number(0));
  s.rasters.update.kept = std::max(former, 0);
  s.rasters.update.shared = std::max(-former, 0);
  return GXE_SUCCESS;
}

}  // namespace kob::store
