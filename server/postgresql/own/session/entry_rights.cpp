/*
 * Builds the SQL by which PostgreSQL itself keeps entries of kob_store from those whom they don't
 * belong to: columns that note the maker, triggers that compare him with the current role, and
 * rights on single columns. Most functions here only return text for others to run; acts_for and
 * has_tables ask the database. Triggers and questions share acts_for_sql, so that they agree on
 * who is an owner. Rights are first taken back by untold_rights_sql, so it must run before
 * anything that grants them to PUBLIC.
 */
#include "own/session/entry_rights.h"

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/session/presence.h"
#include "server/store/versions/access.h"

namespace kob::store {
namespace {

// PostgreSQL fills in who has taken a lock, and when.
constexpr char kLockMakers[] = R"(
ALTER TABLE kob_store.kob_locks
  ADD COLUMN made_by oid DEFAULT to_regrole(quote_ident(current_user))::oid,
  ADD COLUMN taken timestamptz DEFAULT now();)";

}  // namespace

// Others may tidy up behind a lock: when its session has gone, also if another one has the same
// number by now, and when what was locked has gone, or has another name.
std::string check_lock_sql() {
  // The trigger's WHEN lets the maker's own changes pass without a call. For others `counts`
  // starts as whether the session lives, then narrows to whether the thing still exists: a claim
  // of kind 103 gives 3 and is looked up among the layers. Who has the rights of a table's owner
  // may clear its locks, too. The empty ELSE must stay, as PL/pgSQL raises an error when no branch
  // fits, as with kind 6. A deletion returns OLD, because NEW is null there and the row would
  // silently be kept.
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_lock() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE counts boolean := EXISTS (SELECT 1 FROM pg_stat_activity
    WHERE pid = OLD.session AND pg_has_role(usesysid, OLD.made_by, 'MEMBER')) AND )" +
         Presence::is_there_sql("OLD.session::oid") + R"(;
BEGIN
  IF counts AND kob_store.kob_sees_present() THEN
    -- A claim has the kind of what it is on, and 100.
    CASE OLD.kind % 100
      WHEN 1, 2 THEN
        counts := EXISTS (SELECT 1 FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace
          WHERE c.oid = coalesce(nullif(OLD.table_id, 0), kob_store.kob_find_table(OLD.object))
            AND )" +
         kTableNameSql + R"( = OLD.object AND NOT pg_has_role(relowner, 'USAGE'));
      WHEN 3 THEN
        counts := EXISTS (SELECT 1 FROM kob_store.kob_layers WHERE layer_id = OLD.number);
      WHEN 4 THEN
        counts := EXISTS (SELECT 1 FROM kob_store.kob_versions WHERE version_id = OLD.number);
      WHEN 5 THEN
        -- One that is not committed yet can't be seen, and whoever makes it holds it.
        counts := OLD.kind = 5 AND OLD.is_exclusive OR EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = OLD.number);
      ELSE
    END CASE;
  END IF;
  IF counts AND NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE') THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has taken a lock gives it back';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check BEFORE UPDATE OR DELETE ON kob_store.kob_locks FOR EACH ROW
  WHEN (NOT pg_has_role(OLD.made_by, 'USAGE')) EXECUTE FUNCTION kob_store.kob_check_lock();)";
}

// What a log lists comes by the hundred thousand, so that a statement is looked at once. One that
// goes has no entry any more when its list is emptied. One to come has none yet: nobody else fills
// it.
std::string check_log_sql() {
  // `changed` holds all rows of the statement. The LEFT JOIN leaves made_by null where the log
  // file has no entry: an INSERT is then refused by the second condition, while for a DELETE the
  // condition is null and the rows may go.
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_log() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM changed LEFT JOIN kob_store.kob_logfiles l USING (logfile_id)
      WHERE NOT pg_has_role(made_by, 'USAGE') OR TG_OP = 'INSERT' AND l.logfile_id IS NULL)
    AND NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE')
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has made a log file changes it';
  END IF;
  RETURN NULL;
END $$;)";
}

namespace {

// A trigger with a transition table may have only one event, hence two that give theirs the same
// name. UPDATE has none here; withheld_rights_sql takes that right from PUBLIC instead.
constexpr char kLogMakers[] = R"(
ALTER TABLE kob_store.kob_logfiles ADD COLUMN made_by regrole;
CREATE TRIGGER kob_note_maker BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_logfiles
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_maker();

CREATE TRIGGER kob_check_new AFTER INSERT ON kob_store.kob_logfile_data
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_log();
CREATE TRIGGER kob_check_old AFTER DELETE ON kob_store.kob_logfile_data
  REFERENCING OLD TABLE AS changed FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_log();)";

}  // namespace

std::string entry_rights_sql() {
  // Each trigger needs its column and function first: made_by before the WHEN of kob_check,
  // kob_check_log before the triggers on its table. The columns are added without IF NOT EXISTS,
  // so this runs once for a store; the two check functions can be replaced alone.
  return kLockMakers + check_lock_sql() + check_log_sql() + kLogMakers;
}

// A client may have given the owner in other letters than the role has, which has small ones as SQL
// makes them in any language.
std::string acts_for_sql(const std::string& owner) {
  // `owner` is an SQL expression and is repeated three times, so a parameter must be numbered. For
  // 'Anna' a role "Anna" wins over "anna", as false sorts first; "anna" alone is found by lower().
  // Without a role, coalesce gives false: a null would let the IF in the access triggers pass
  // without an error.
  return "(coalesce((SELECT pg_has_role(oid, 'USAGE') FROM pg_catalog.pg_roles WHERE rolname::text "
         "IN (" +
         owner + ", lower(" + owner + " COLLATE \"C\")) ORDER BY rolname::text <> " + owner +
         " LIMIT 1), false) OR pg_has_role((SELECT nspowner FROM pg_catalog.pg_namespace WHERE "
         "nspname = 'kob_store'), 'USAGE'))";
}

std::string any_language_sql() {
  // Defines stored functions anew with lower(x) turned into lower(x COLLATE "C"), since other
  // collations may change letters differently, as Turkish does with I. The pattern takes one level
  // of inner parentheses, as in lower(f(x)). Functions that already have a COLLATE are passed
  // over, so a second run changes nothing.
  return R"(
DO $$ DECLARE function text; BEGIN
  FOR function IN
    SELECT regexp_replace(pg_get_functiondef(oid), '\mlower\(((?:[^()]|\([^()]*\))+)\)', 'lower(\1 COLLATE "C")', 'g')
    FROM pg_proc WHERE pronamespace = 'kob_store'::regnamespace AND prosrc ~ '\mlower\(' AND prosrc !~ 'COLLATE'
  LOOP
    EXECUTE function;
  END LOOP;
END $$;
)";
}

namespace {

// `is_owners`: what else only the owner changes.
std::string check_access_sql(const std::string& table, const std::string& is_default,
                             const std::string& is_owners) {
  const std::string function = "kob_store.kob_check_access_of_" + table;
  // `is_default` is put behind "OLD." and so must begin with a column. With flags 0 others may
  // change the remaining columns of the default entry, but of no other; with flags 2 not of that
  // either; with flags 1 of any, unless `is_owners` holds. IS DISTINCT FROM lets a description
  // that stays null count as unchanged.
  return "CREATE OR REPLACE FUNCTION " + function + R"(() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  is_default boolean := OLD.)" +
         is_default + R"(;
  may_change boolean := OLD.flags & 1 <> 0 OR is_default AND OLD.flags & 2 = 0;
BEGIN
  IF TG_OP = 'DELETE' THEN
    may_change := false;
  ELSIF (NEW.name, NEW.owner, NEW.flags, NEW.description, NEW.creation_time)
    IS DISTINCT FROM (OLD.name, OLD.owner, OLD.flags, OLD.description, OLD.creation_time) OR )" +
         is_owners + R"(
  THEN
    may_change := false;
  END IF;
  IF NOT may_change AND NOT )" +
         acts_for_sql("(CASE WHEN is_default THEN '' ELSE OLD.owner END)") + R"( THEN
    RAISE insufficient_privilege USING MESSAGE = 'only the owner may do this: ' || OLD.owner;
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_access BEFORE UPDATE OR DELETE ON kob_store.)" +
         table + " FOR EACH ROW EXECUTE FUNCTION " + function + "();";
}

}  // namespace

std::string access_sql() {
  // For branches the last argument is the trigger's own variable: every update of branch 0 needs
  // the rights of the store's owner, whatever its flags.
  return check_access_sql("kob_versions", "version_id = 1",
                          "NEW.parent_version_id <> OLD.parent_version_id") +
         check_access_sql("kob_branches", "branch_id = 0", "is_default");
}

// False also when the question itself fails.
bool acts_for(Session& s, std::u16string_view owner) {
  Statement row = s.database.prepare("SELECT " + acts_for_sql("?1::text"));
  return row.ok() && row.bind(1, owner).step() && row.number(0);
}

// Where nothing is registered yet there is nobody to be kept from anything.
bool has_tables(Session& s, bool to_change) {
  Statement row =
      ask_catalogue(s,
                    "SELECT NOT EXISTS (SELECT 1 FROM kob_registry) OR EXISTS (SELECT 1 FROM "
                    "kob_registry WHERE " +
                        may_use_sql("table_id", {to_change ? "'INSERT, UPDATE, DELETE'"
                                                           : "'SELECT, INSERT, UPDATE, DELETE'"}) +
                        ") OR " + acts_for_sql("''"));
  // Unlike in acts_for, a question that fails counts as true, so false is always an answer of the
  // database.
  return !row.ok() || !row.step() || row.number(0);
}

// Default privileges of the owner count for what he makes here, too, or keep others from using it.
// So all rights are told anew.
std::string untold_rights_sql() {
  // An acl that is null still has PostgreSQL's defaults and yields no rows, so nothing is revoked.
  // aclexplode gives a row for each right: a role with SELECT and INSERT appears twice, and
  // DISTINCT leaves one REVOKE. PUBLIC keeps its EXECUTE on functions, or gets it back where an
  // acl lacks it.
  return R"(
DO $$ DECLARE change text; BEGIN
  FOR change IN
    WITH own (kind, name, acl, owner) AS (
      SELECT 'SCHEMA', quote_ident(nspname), nspacl, nspowner FROM pg_namespace
        WHERE nspname IN ('kob_store', 'kob')
      UNION ALL SELECT CASE relkind WHEN 'S' THEN 'SEQUENCE' ELSE 'TABLE' END, oid::regclass::text, relacl,
          relowner FROM pg_class
        WHERE relnamespace IN ('kob_store'::regnamespace, 'kob'::regnamespace) AND relkind IN ('r', 'v', 'S')
      UNION ALL SELECT 'FUNCTION', oid::regprocedure::text, proacl, proowner FROM pg_proc
        WHERE pronamespace IN ('kob_store'::regnamespace, 'kob'::regnamespace))
    SELECT DISTINCT format('REVOKE ALL ON %s %s FROM %s CASCADE', kind, name,
        CASE grantee WHEN 0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(grantee)) END)
      FROM own, aclexplode(acl) WHERE grantee <> owner AND (grantee <> 0 OR kind <> 'FUNCTION')
    UNION ALL SELECT format('GRANT EXECUTE ON FUNCTION %s TO PUBLIC', name) FROM own
      WHERE kind = 'FUNCTION' AND acl IS NOT NULL
        AND NOT EXISTS (SELECT 1 FROM aclexplode(acl) WHERE grantee = 0)
  LOOP
    EXECUTE change;
  END LOOP;
END $$;
)";
}

// What an entry doesn't name it needs no right to: numbers, and what triggers enter.
std::string withheld_rights_sql() {
  // A right to the whole table outweighs what is revoked for a column, so the loop replaces it by
  // rights to the columns that remain; at least one must, as GRANT takes no empty list. Revoking
  // for the table also drops column rights, so the single grants have to follow. UPDATE (session)
  // can be revoked alone only because the loop has already split the rights of kob_locks, for its
  // made_by and taken.
  return R"(
DO $$ DECLARE own record; BEGIN
  FOR own IN SELECT attrelid::regclass AS entries,
      string_agg(quote_ident(attname), ', ') FILTER (WHERE NOT is_ours) AS columns
    FROM pg_catalog.pg_attribute JOIN pg_catalog.pg_class c ON c.oid = attrelid,
      LATERAL (SELECT attidentity <> '' AND relname NOT IN ('kob_archives', 'kob_archived_states',
          'kob_branch_tables') OR attname IN ('made_by', 'taken')
          -- Nor is one that is temporary: a dump with its number could not be restored.
          OR relname = 'kob_logfiles' AND attname = 'table_id'
          -- By these an image is known to be new, and shown to who has made it.
          OR relname = 'kob_rasters' AND attname IN ('made', 'begun')) own (is_ours)
    WHERE relnamespace = 'kob_store'::regnamespace AND relkind = 'r' AND attnum > 0
      AND NOT attisdropped
    GROUP BY attrelid HAVING bool_or(is_ours)
  LOOP
    EXECUTE format('REVOKE INSERT, UPDATE ON %1$s FROM PUBLIC; GRANT INSERT (%2$s), UPDATE (%2$s) '
      'ON %1$s TO PUBLIC', own.entries, own.columns);
  END LOOP;
END $$;
GRANT INSERT (state_id) ON kob_store.kob_states TO PUBLIC;  -- guards.cpp
REVOKE UPDATE ON kob_store.kob_logfile_data FROM PUBLIC;
REVOKE UPDATE ON kob_store.kob_raster_tiles FROM PUBLIC;  -- a tile stays in its band
GRANT UPDATE (pixels, data) ON kob_store.kob_raster_tiles TO PUBLIC;
REVOKE UPDATE (session) ON kob_store.kob_locks FROM PUBLIC;  -- a lock stays in the one that took it
REVOKE UPDATE, DELETE ON kob_store.kob_edited_tables, kob_store.kob_edited_states FROM PUBLIC;
)";
}

}  // namespace kob::store
