// Which entries in the server's tables does who write? That of a table is its owner's, what belongs
// to no table its maker's, and numbers come from PostgreSQL: whoever chose them could take those
// that others are to get.
#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/guards/parts.h"
#include "own/session/entry_rights.h"

namespace kob::store {
namespace {

// Breaks off in the middle of kob_name_of, after "RETURN (SELECT": the expression for the name has
// to follow at once, and then kOwnEntries, which starts with the FROM that belongs to it.
// kob_owns_store asks for USAGE of the role that owns the schema, so members who inherit its
// rights count as owners, too. The checks below let them pass.
constexpr char kOwnTables[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_owns_store() RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN pg_has_role((SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store'), 'USAGE');
END $$;

-- Entries call a table as the server does (table_path.h), or it could mean another one.
CREATE OR REPLACE FUNCTION kob_store.kob_name_of(relation oid) RETURNS text LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT )";

// Up to which state a history goes tells whoever writes it (default_history.cpp). What was edited
// until then isn't looked at again, so nobody else tells it. Who may change the table may say that
// nobody knows it.
constexpr char kArchivedStates[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_archived_state() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE entry record;
BEGIN
  IF TG_OP = 'DELETE' THEN entry := OLD; ELSE entry := NEW; END IF;
  IF (TG_OP = 'UPDATE' AND NEW.reg_id <> OLD.reg_id OR EXISTS (SELECT 1 FROM kob_store.kob_registry
      JOIN pg_class c ON c.oid = table_id WHERE reg_id = entry.reg_id AND NOT pg_has_role(relowner, 'USAGE')
        AND NOT (kob_store.kob_may_use(table_id, 'INSERT, UPDATE, DELETE')
          AND (TG_OP = 'DELETE' OR entry.state_id = -1))))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who writes a history tells how far it goes';
  END IF;
  RETURN entry;
END $$;
)";

// Goes on with the SELECT that kOwnTables has begun, so it can't stand first. kob_note_side takes
// a new reg_id only if it equals currval, the number this session drew last, and an update must
// keep it. New edits must lie in the schema of their table and bear its number: for registration
// 12, kob_v12 or kob_b12. On INSERT the CASE gives NULL, so any changes_id but 0 counts as new; on
// UPDATE an unchanged one isn't matched by name again. In kob_check_locator a property whose
// locator is gone may still be deleted, but not added or changed: there coalesce falls back to
// TG_OP = 'DELETE'.
constexpr char kOwnEntries[] = R"( FROM pg_class JOIN pg_namespace n ON n.oid = relnamespace
    WHERE pg_class.oid = relation);
END $$;

-- A table that an entry may name: one with rows, which stays, and of whose owner the user has the
-- rights.
CREATE OR REPLACE FUNCTION kob_store.kob_check_own(relation oid) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF relation <> 0 AND NOT EXISTS (SELECT 1 FROM pg_class WHERE oid = relation AND relkind = 'r'
    AND relpersistence <> 't' AND pg_has_role(relowner, 'USAGE'))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'an entry names only tables of who makes it';
  END IF;
END $$;

-- What lies beside a table is known by its name, which has the number of the registration in it. So
-- nobody chooses that number.
CREATE OR REPLACE FUNCTION kob_store.kob_note_side() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NEW; END IF;
  IF NEW.reg_id <> (CASE TG_OP WHEN 'UPDATE' THEN OLD.reg_id
      ELSE currval(pg_get_serial_sequence('kob_store.kob_registry', 'reg_id')) END)
    OR EXISTS (SELECT 1 FROM pg_class WHERE oid = NEW.table_id AND relpersistence = 't')
    OR NEW.changes_id <> 0 AND NEW.changes_id IS DISTINCT FROM
        (CASE TG_OP WHEN 'UPDATE' THEN OLD.changes_id END)
      AND NOT EXISTS (SELECT 1 FROM pg_class c JOIN pg_class t USING (relnamespace)
        WHERE c.oid = NEW.changes_id AND t.oid = NEW.table_id
          AND c.relname IN ('kob_v' || NEW.reg_id, 'kob_b' || NEW.reg_id))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only the server itself enters this';
  END IF;
  PERFORM kob_store.kob_check_own(NEW.changes_id);
  RETURN NEW;
END $$;
-- Triggers come in the order of their names: kob_note has found the table.
CREATE TRIGGER kob_note_side BEFORE INSERT OR UPDATE ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_side();

CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_archived_states
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_archived_state();

-- What belongs to no table is its maker's (makers.h).
ALTER TABLE kob_store.kob_locators ADD COLUMN made_by regrole;
CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_locators
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_maker();

CREATE FUNCTION kob_store.kob_check_locator() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE entry record;
BEGIN
  IF TG_OP = 'DELETE' THEN entry := OLD; ELSE entry := NEW; END IF;
  IF (TG_OP = 'UPDATE' AND NEW.locator_id <> OLD.locator_id
      OR NOT coalesce((SELECT pg_has_role(made_by::oid, 'USAGE') FROM kob_store.kob_locators
        WHERE locator_id = entry.locator_id), TG_OP = 'DELETE'))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has made a locator changes it';
  END IF;
  RETURN entry;
END $$;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_locator_properties
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_locator();
)";

}  // namespace

// Makes columns and triggers without OR REPLACE, so it is for a store that lacks them;
// archived_states_sql() is the part that can be run again.
std::string entries_sql() {
  // The order matters. The trigger in kOwnEntries needs the function from kArchivedStates to
  // exist, and the middle three pieces are one statement cut apart. That kArchivedStates calls
  // kob_owns_store before it is made does no harm, as PL/pgSQL looks up such calls when the
  // function runs.
  return std::string(kArchivedStates) + kOwnTables + kTableNameSql + kOwnEntries;
}

// Replaces the function alone; a trigger that calls it stays and uses the new body.
std::string archived_states_sql() {
  // By its rules who has the rights of the table's owner writes any state, and who may merely
  // change the table deletes the entry or sets it to -1. Moving an entry to another reg_id is left
  // to the owner of the store.
  return kArchivedStates;
}

// One function serves two triggers, told apart by TG_WHEN. Before the insert, a number has to be
// the one this session has just drawn: after 41 from the sequence, 42 is refused. State -1 skips
// that by the WHEN clause and is looked for at the commit instead, so whoever inserts it must
// delete it in the same transaction.
std::string numbers_sql() {
  // The two triggers on metadata share kob_note_maker and must both keep to object_type 4, one by
  // NEW, the other by OLD. With row security on, what no policy allows is refused to all but those
  // exempt from it; none is made here for UPDATE. A DELETE that reads columns in its WHERE must
  // also pass the policy for SELECT, so USING (true) alone doesn't open the rows of others.
  return R"(
-- State -1 is there while the server writes into tables with versions, and never for others.
CREATE OR REPLACE FUNCTION kob_store.kob_check_new_state() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_WHEN = 'AFTER' THEN
    IF EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = -1) THEN
      RAISE insufficient_privilege USING MESSAGE = 'state -1 ends with its transaction';
    END IF;
  ELSIF NEW.state_id <> currval(pg_get_serial_sequence('kob_store.kob_states', 'state_id'))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'nobody chooses the number of a state';
  END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_number BEFORE INSERT ON kob_store.kob_states FOR EACH ROW
  WHEN (NEW.state_id <> -1) EXECUTE FUNCTION kob_store.kob_check_new_state();
CREATE CONSTRAINT TRIGGER kob_check_opening AFTER INSERT ON kob_store.kob_states
  DEFERRABLE INITIALLY DEFERRED FOR EACH ROW WHEN (NEW.state_id = -1)
  EXECUTE FUNCTION kob_store.kob_check_new_state();

-- Metadata of the store itself.
ALTER TABLE kob_store.kob_metadata ADD COLUMN made_by regrole;
CREATE TRIGGER kob_note_maker BEFORE INSERT ON kob_store.kob_metadata FOR EACH ROW
  WHEN (NEW.object_type = 4) EXECUTE FUNCTION kob_store.kob_note_maker();
CREATE TRIGGER kob_check_maker BEFORE UPDATE OR DELETE ON kob_store.kob_metadata FOR EACH ROW
  WHEN (OLD.object_type = 4) EXECUTE FUNCTION kob_store.kob_note_maker();

-- What a log file lists is shown by read_logs_sql().
ALTER TABLE kob_store.kob_logfile_data ENABLE ROW LEVEL SECURITY;
-- A trigger looks at what a statement has added (entry_rights.cpp). But before it does, the key has told
-- whether somebody's log file has an id.
CREATE POLICY kob_add ON kob_store.kob_logfile_data FOR INSERT WITH CHECK (logfile_id IN (
  SELECT l.logfile_id FROM kob_store.kob_logfiles l WHERE pg_has_role(l.made_by::oid, 'USAGE')));
CREATE POLICY kob_end ON kob_store.kob_logfile_data FOR DELETE USING (true);
)";
}

// A reservation that moves from one table to another needs the rights on both, so an UPDATE looks
// up the old and the new registration.
std::string reservations_sql() {
  // INSERT has no OLD and DELETE no NEW; there CASE puts 0 instead of reading them. Who acts for
  // the owner of a branch may delete its reservations without rights on the table, but just while
  // the row of the branch can still be found. DELETE has to return OLD: NEW is NULL there, and a
  // BEFORE trigger that returns NULL silently skips the row.
  return R"(
-- Ids of rows that somebody has reserved. They go with their branch, too.
CREATE OR REPLACE FUNCTION kob_store.kob_check_reservation() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id IN (CASE TG_OP WHEN 'INSERT' THEN 0 ELSE OLD.registration_id END,
        CASE TG_OP WHEN 'DELETE' THEN 0 ELSE NEW.registration_id END)
      AND NOT kob_store.kob_may_use(table_id, 'INSERT, UPDATE, DELETE'))
    AND NOT (TG_OP = 'DELETE' AND EXISTS (SELECT 1 FROM kob_store.kob_branches
      WHERE branch_id = OLD.branch_id AND branch_id > 0 AND )" +
         acts_for_sql("owner") + R"())
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'only who may change a table reserves ids of its rows';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_row BEFORE INSERT OR UPDATE OR DELETE ON kob_store.mvl_locks
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_reservation();
)";
}

// It may have values of a column, and its ids tell which rows there are. So it is for others only
// where nothing hides rows from them.
std::string hides_log_sql() {
  // What is unknown counts as hidden. With made_by NULL and no right to read all of the table, the
  // OR gives NULL, coalesce makes it false, and NOT turns that into true.
  return "NOT coalesce(pg_has_role(made_by::oid, 'USAGE') OR " + reads_all_sql("table_id") +
         ", false)";
}

// Can be run again when the condition changes: the function is replaced, and the policy is dropped
// first because CREATE POLICY knows no OR REPLACE.
std::string read_logs_sql() {
  // kob_hidden_logs must not become SECURITY DEFINER: pg_has_role would then ask about the owner
  // of the function instead of the reader. The subquery names no column of the outer row, so the
  // list needn't be made anew for each id. NOT IN bears no NULL in that list, or no row would be
  // shown.
  return R"(
-- A function passes for cheap. With the question itself in the policy PostgreSQL would rather read a log file of a million
-- ids from end to end than look for the few that are wanted.
CREATE OR REPLACE FUNCTION kob_store.kob_hidden_logs() RETURNS SETOF bigint LANGUAGE plpgsql STABLE PARALLEL SAFE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY SELECT logfile_id FROM kob_store.kob_logfiles WHERE )" +
         hides_log_sql() + R"(;
END $$;
DROP POLICY IF EXISTS kob_read ON kob_store.kob_logfile_data;
CREATE POLICY kob_read ON kob_store.kob_logfile_data FOR SELECT USING (logfile_id NOT IN (
  SELECT kob_store.kob_hidden_logs()));
)";
}

// Takes over once a sequence has passed the limit for its table. The name kob_a_number sorts
// before kob_check_number and kob_note_side, which compare the number with currval and so must see
// the one put in here.
std::string free_numbers_sql() {
  // Candidates are least and the successor of each number in use from there on. With least 1 and
  // 1, 2 and 4 taken, these are 1, 2, 3 and 5, and 3 is the smallest free one. The first setval
  // makes currval 3, as if the session had drawn it. The second, with false, leaves currval alone
  // and makes the next draw most + 1, so that the trigger fires again; swapped, the sequence would
  // go on from 3. Of NEW, jsonb_populate_record changes just the id.
  return R"(
-- Whoever draws numbers and makes no entries has soon drawn all that clients have room for. From then on each
-- entry gets one that is free. The session takes it for the one that it has drawn.
CREATE OR REPLACE FUNCTION kob_store.kob_find_number() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  id CONSTANT name := TG_ARGV[0];
  least CONSTANT bigint := TG_ARGV[1];
  most CONSTANT bigint := TG_ARGV[2];
  drawn CONSTANT regclass := pg_get_serial_sequence(TG_RELID::regclass::text, id);
  number bigint;
BEGIN
  EXECUTE format('SELECT min(n) FROM (SELECT %3$s UNION ALL SELECT %2$I + 1 FROM %1$s WHERE %2$I >= %3$s) free (n) '
    'WHERE n NOT IN (SELECT %2$I FROM %1$s)', TG_RELID::regclass, id, least) INTO number;
  PERFORM setval(drawn, number);
  PERFORM setval(drawn, most + 1, false);
  RETURN jsonb_populate_record(NEW, jsonb_build_object(id, number));
END $$;
DO $$
DECLARE
  entries text;
  id text;
  least bigint;
  most bigint;
BEGIN
  FOR entries, id, least, most IN VALUES ('registry', 'reg_id', 1, 2147483647), ('layers', 'layer_id', 1, 2147483647),
    ('versions', 'version_id', 1, 2147483647), ('locators', 'locator_id', 1, 2147483647),
    ('metadata', 'record_id', 1, 2147483647), ('raster_columns', 'column_id', 1, 2147483647),
    ('spatial_references', 'srid', 1000000, 2147483647), ('logfiles', 'logfile_id', 1, 1073741823),
    ('branches', 'branch_id', 1, 8388607)
  LOOP
    -- Triggers come in the order of their names: the others see this number.
    EXECUTE format('CREATE OR REPLACE TRIGGER kob_a_number BEFORE INSERT ON kob_store.kob_%s FOR EACH ROW '
      'WHEN (NEW.%s > %s) EXECUTE FUNCTION kob_store.kob_find_number(%2$s, %4$s, %3$s)', entries, id, most, least);
  END LOOP;
END $$;
)";
}

// Clients find metadata of the store by its class and property, and would take one for the other.
// Users may say the same of it among themselves.
std::string twins_sql() {
  // An entry clashes only with one whose maker is unknown or has the rights of the store's owner;
  // two users may both enter the same class and property. Comparing record_id keeps an update from
  // clashing with its own row. The owner of the store returns before the search, so he may enter
  // what a user already has. The index covers the same object_type = 4 as the search, which lets
  // PostgreSQL use it.
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_twin() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NEW; END IF;
  PERFORM kob_store.kob_hold_present();
  IF EXISTS (SELECT 1 FROM kob_store.kob_metadata, pg_namespace WHERE object_type = 4
    AND record_id <> NEW.record_id AND (class_name, property) = (NEW.class_name, NEW.property)
    AND nspname = 'kob_store' AND (made_by IS NULL OR pg_has_role(made_by::oid, nspowner, 'USAGE')))
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('an administrator has entered "%s" of class "%s" for the '
      'store, and nobody else does', NEW.property, NEW.class_name);
  END IF;
  RETURN NEW;
END $$;
CREATE INDEX kob_of_store ON kob_store.kob_metadata (property, class_name) WHERE object_type = 4;
CREATE OR REPLACE TRIGGER kob_check_twin BEFORE INSERT OR UPDATE OF class_name, property, object_type
  ON kob_store.kob_metadata FOR EACH ROW WHEN (NEW.object_type = 4)
  EXECUTE FUNCTION kob_store.kob_check_twin();
)";
}

}  // namespace kob::store
