// Which entries in the server's tables does who write? That of a table is its owner's, what belongs
// to no table its maker's, and numbers come from PostgreSQL: whoever chose them could take those
// that others are to get.
#include "own/database/table_path.h"
#include "own/guards/parts.h"
#include "own/session/entry_rights.h"

namespace kob::store {
namespace {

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
DROP TRIGGER IF EXISTS kob_note_side ON kob_store.kob_registry;
-- Triggers come in the order of their names: kob_note has found the table.
CREATE TRIGGER kob_note_side BEFORE INSERT OR UPDATE ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_side();

-- Up to which state a history goes tells whoever writes it: he may change the table.
CREATE OR REPLACE FUNCTION kob_store.kob_check_archived_state() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE entry record;
BEGIN
  IF TG_OP = 'DELETE' THEN entry := OLD; ELSE entry := NEW; END IF;
  IF (TG_OP = 'UPDATE' AND NEW.reg_id <> OLD.reg_id OR EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id = entry.reg_id AND NOT has_table_privilege(table_id, 'INSERT, UPDATE, DELETE')))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may change a table writes its history';
  END IF;
  RETURN entry;
END $$;
DROP TRIGGER IF EXISTS kob_check ON kob_store.kob_archived_states;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_archived_states
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_archived_state();

-- What belongs to no table is its maker's (makers.h). What is older is left to the owner of the store.
ALTER TABLE kob_store.kob_spatial_references ALTER made_by TYPE regrole;
ALTER TABLE kob_store.kob_logfiles ALTER made_by TYPE regrole, ALTER table_id TYPE regclass;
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

std::string entries_sql() {
  return std::string(kOwnTables) + kTableNameSql + kOwnEntries;
}

std::string numbers_sql() {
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
DROP TRIGGER IF EXISTS kob_check_opening ON kob_store.kob_states;
CREATE CONSTRAINT TRIGGER kob_check_opening AFTER INSERT ON kob_store.kob_states
  DEFERRABLE INITIALLY DEFERRED FOR EACH ROW WHEN (NEW.state_id = -1)
  EXECUTE FUNCTION kob_store.kob_check_new_state();

-- Metadata of the store itself.
ALTER TABLE kob_store.kob_metadata ADD COLUMN made_by regrole;
CREATE TRIGGER kob_note_maker BEFORE INSERT ON kob_store.kob_metadata FOR EACH ROW
  WHEN (NEW.object_type = 4) EXECUTE FUNCTION kob_store.kob_note_maker();
CREATE TRIGGER kob_check_maker BEFORE UPDATE OR DELETE ON kob_store.kob_metadata FOR EACH ROW
  WHEN (OLD.object_type = 4) EXECUTE FUNCTION kob_store.kob_note_maker();

-- Ids of rows that somebody has reserved. They go with their branch, too.
CREATE OR REPLACE FUNCTION kob_store.kob_check_reservation() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id IN (CASE TG_OP WHEN 'INSERT' THEN 0 ELSE OLD.registration_id END,
        CASE TG_OP WHEN 'DELETE' THEN 0 ELSE NEW.registration_id END)
      AND NOT has_table_privilege(table_id, 'INSERT, UPDATE, DELETE'))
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

-- A log file may list what is in a column.
ALTER TABLE kob_store.kob_logfile_data ENABLE ROW LEVEL SECURITY;
CREATE POLICY kob_read ON kob_store.kob_logfile_data FOR SELECT USING (logfile_id NOT IN (
  SELECT l.logfile_id FROM kob_store.kob_logfiles l WHERE NOT coalesce(
    pg_has_role(l.made_by::oid, 'USAGE') OR has_table_privilege(l.table_id, 'SELECT'), false)));
CREATE POLICY kob_add ON kob_store.kob_logfile_data FOR INSERT WITH CHECK (true);
CREATE POLICY kob_end ON kob_store.kob_logfile_data FOR DELETE USING (true);
)";
}

}  // namespace kob::store
