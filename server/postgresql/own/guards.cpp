/*
 * Makes the SQL of functions and triggers that decide within the database who may change an entry
 * of kob_store, and whether using a table would run code of an owner who is not trusted.
 * kob_is_safe() rests on kob_trusts(), and kob_hold_safe() adds a lock to it. kob_has_changes()
 * asks that one before it reads edits, and kob_check_lost() passes its answer on to the triggers
 * of states, versions and branch edits. entry_guards_sql() joins all pieces to one script, while
 * is_safe_sql() makes an expression for queries. Of the functions written out here only
 * kob_has_changes() runs as its owner; in the others current_user is whoever calls.
 */
#include "own/guards.h"

#include "own/branch_tables.h"
#include "own/catalogue.h"
#include "own/entry_rights.h"
#include "own/history_sql.h"
#include "own/privileges.h"
#include "own/table_path.h"
#include "own/versioned_tables.h"

namespace kob::store {
namespace {

// --- Tables of others ---------------------------------------------------------------------------

// kob_trusts(): can a role do nothing by its functions that it could not do anyway? A superuser
// trusts superusers only.
//
// kob_is_safe(): is there nothing in a table that would run? Expressions may call what is always
// the same for the same values, and some more functions that people put into conditions and
// defaults. Others of PostgreSQL's own run any text that they are given, such as query_to_xml().
// A trigger that waits for kob_is_noted() stays silent while the answer is no. Foreign keys lead to
// other tables, whose owner may put off what he has to do there until the commit: that runs as
// whoever commits, even where all before it ran as the owner.
constexpr char kSafety[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_trusts(role oid) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_roles r, pg_roles me WHERE r.oid = role
    AND me.rolname = current_user AND (r.rolsuper OR r.oid = me.oid
      OR r.oid = (SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store')
      OR (NOT me.rolsuper AND pg_has_role(r.oid, 'USAGE'))));
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_is_noted(registration bigint) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN NOT EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id = registration AND changes_id IS NOT NULL)
    OR NOT EXISTS (SELECT 1 FROM kob_store.kob_states);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_is_safe(relation oid, is_written boolean) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation)) THEN
    RETURN true;
  END IF;
  RETURN EXISTS (SELECT 1 FROM pg_class WHERE oid = relation AND relkind = 'r'
      AND NOT relhasrules AND NOT relrowsecurity AND NOT relhassubclass AND NOT relispartition)
    AND NOT EXISTS (SELECT 1 FROM pg_constraint
      WHERE is_written AND contype = 'f' AND relation IN (conrelid, confrelid))
    AND NOT EXISTS (SELECT 1 FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid
      WHERE is_written AND tgrelid = relation AND NOT tgisinternal
        AND NOT kob_store.kob_trusts(proowner)
        AND coalesce((SELECT kob_store.kob_is_noted(n[2]::bigint + (n[3]::bigint << 8)
            + (n[4]::bigint << 16) + (n[5]::bigint << 24))
          FROM regexp_match(tgqual::text, '^\{FUNCEXPR :funcid (\d+) .*:args \(\{CONST :consttype 20 '
            '.*:constvalue 8 \[ (\d+) (\d+) (\d+) (\d+) 0 0 0 0 \]\}\) :location -?\d+\}$') n
          WHERE n[1]::oid = 'kob_store.kob_is_noted(bigint)'::regprocedure), true))
    AND NOT EXISTS (SELECT 1 FROM pg_attribute JOIN pg_type ON pg_type.oid = atttypid
      WHERE attrelid = relation AND attnum > 0 AND NOT kob_store.kob_trusts(typowner))
    AND NOT EXISTS (
      SELECT 1 FROM (
          SELECT conbin::text AS expression FROM pg_constraint WHERE conrelid = relation
          UNION ALL SELECT adbin::text FROM pg_attrdef WHERE adrelid = relation
          UNION ALL SELECT concat(indexprs, indpred) FROM pg_index WHERE indrelid = relation
          UNION ALL SELECT stxexprs::text FROM pg_statistic_ext WHERE stxrelid = relation) written,
        regexp_matches(expression, ':(\w*func|\w*type)(?:id)? (\d+)', 'g') used
      WHERE CASE WHEN used[1] LIKE '%type'
        THEN EXISTS (SELECT 1 FROM pg_type WHERE oid = used[2]::oid
          AND NOT kob_store.kob_trusts(typowner))
        ELSE EXISTS (SELECT 1 FROM pg_proc WHERE oid = used[2]::oid
          AND (NOT kob_store.kob_trusts(proowner) OR provolatile <> 'i'
            AND NOT (pronamespace = 'pg_catalog'::regnamespace AND proname IN ('now',
              'clock_timestamp', 'statement_timestamp', 'transaction_timestamp', 'timezone', 'date',
              'timestamp', 'time', 'to_char', 'nextval', 'random', 'gen_random_uuid')))) END);
END $$;

-- Has the table edits in these states, or in a branch between two of them? NULL when nobody can
-- know without running what is in it. The owner of the store has the right to look (kob_share_rights).
-- Nobody puts anything into the table before the transaction ends.
CREATE OR REPLACE FUNCTION kob_store.kob_has_changes(registration bigint, states bigint[])
RETURNS boolean LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  changes regclass;
  chosen text;
  has_some boolean;
BEGIN
  SELECT changes_id, CASE relname WHEN 'kob_b' || reg_id THEN 'BETWEEN $1[1] AND $1[2]'
      ELSE '= ANY ($1)' END INTO changes, chosen
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  IF NOT FOUND THEN RETURN false; END IF;
  IF NOT kob_store.kob_hold_safe(changes, false) THEN RETURN NULL; END IF;
  EXECUTE format('SELECT EXISTS (SELECT 1 FROM ONLY %s WHERE kob_state %s)', changes, chosen)
    INTO has_some USING states;
  RETURN has_some;
EXCEPTION WHEN insufficient_privilege THEN
  RETURN NULL;
END $$;

-- The same as kob_is_safe(), until the transaction ends: nobody gives the table an index, a trigger
-- or a condition meanwhile.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_safe(relation regclass, is_written boolean)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation)) THEN
    RETURN true;
  END IF;
  EXECUTE format('LOCK TABLE ONLY %s IN SHARE UPDATE EXCLUSIVE MODE', relation);
  RETURN kob_store.kob_is_safe(relation, is_written);
END $$;

-- Does a command that changes states, or a branch, have to change the table, too? It may have to,
-- and the user not be allowed to, or not want to run what is in it: then the command fails.
CREATE OR REPLACE FUNCTION kob_store.kob_concerns(registration bigint, states bigint[])
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  users regclass;
  changes regclass;
  may_change boolean;
  has_branches boolean;
BEGIN
  SELECT table_id, changes_id, has_table_privilege(changes_id, 'DELETE')
      AND has_table_privilege(table_id, 'INSERT, UPDATE, DELETE'), relname = 'kob_b' || reg_id
    INTO users, changes, may_change, has_branches
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  IF may_change AND kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = users)) THEN
    RETURN true;
  ELSIF kob_store.kob_has_changes(registration, states) = false THEN
    RETURN false;
  ELSIF NOT may_change THEN
    RAISE insufficient_privilege USING MESSAGE =
      format('there are edits of %s, which this user may not change', users);
  ELSIF NOT (kob_store.kob_hold_safe(changes, true)
    AND (has_branches OR kob_store.kob_hold_safe(users, true)))
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('there are edits of %s, whose owner has '
      'given it functions: they would run with the rights of this user', users);
  END IF;
  RETURN true;
END $$;
)";

// --- Entries ------------------------------------------------------------------------------------

constexpr char kEntries[] = R"(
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

// Goes on in the middle of kob_name_of(): kTableNameSql stands between the halves, so that entries
// are quoted as TablePath::name() does it, and it needs nspname and relname from this FROM. The
// row triggers run BEFORE and have to return NEW or OLD, as NULL would skip the row without an
// error. In kob_check_entry() a registration without a table finds no row, and coalesce() then
// answers NOT is_new: an old entry may be changed or deleted, a new one is refused. An UPDATE of
// reg_id from 5 to 7 is checked as an old entry of 5 and a new one of 7.
constexpr char kMoreEntries[] = R"( FROM pg_class JOIN pg_namespace n ON n.oid = relnamespace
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

-- Entries that know their table by its registration. One whose table has gone is nobody's.
CREATE OR REPLACE FUNCTION kob_store.kob_check_entry(registration bigint, is_new boolean)
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_owns_store() AND NOT coalesce((SELECT pg_has_role(relowner, 'USAGE')
      FROM kob_store.kob_registry JOIN pg_class ON oid = table_id WHERE reg_id = registration),
    NOT is_new)
  THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'only the owner of a table changes what is known of it';
  END IF;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_check_branch_table() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP <> 'INSERT' THEN PERFORM kob_store.kob_check_entry(OLD.reg_id, false); END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  PERFORM kob_store.kob_check_entry(NEW.reg_id, TG_OP = 'INSERT' OR NEW.reg_id <> OLD.reg_id);
  RETURN NEW;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_note_archive() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP <> 'INSERT' THEN PERFORM kob_store.kob_check_entry(OLD.reg_id, false); END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  PERFORM kob_store.kob_check_entry(NEW.reg_id, TG_OP = 'INSERT' OR NEW.reg_id <> OLD.reg_id);
  IF TG_OP = 'INSERT' THEN NEW.history_id := kob_store.kob_find_table(NEW.history_table); END IF;
  IF kob_store.kob_owns_store() THEN RETURN NEW; END IF;
  NEW.history_table := coalesce(kob_store.kob_name_of(NEW.history_id), NEW.history_table);
  IF TG_OP = 'INSERT' OR NEW.history_id IS DISTINCT FROM OLD.history_id THEN
    PERFORM kob_store.kob_check_own(NEW.history_id);
  END IF;
  IF TG_OP = 'INSERT' OR NEW.notes_id IS DISTINCT FROM OLD.notes_id THEN
    PERFORM kob_store.kob_check_own(NEW.notes_id);
  END IF;
  RETURN NEW;
END $$;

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

-- What belongs to no table is its maker's. A dump writes him as a name, and the table of a log file. What is older, and whose
-- maker has gone, is left to the owner of the store.
CREATE OR REPLACE FUNCTION kob_store.kob_note_maker() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP = 'INSERT' THEN
    NEW.made_by := (SELECT oid FROM pg_roles WHERE rolname = current_user);
    RETURN NEW;
  END IF;
  IF NOT coalesce(pg_has_role(OLD.made_by::oid, 'USAGE'), false) AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has made an entry changes it';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  NEW.made_by := OLD.made_by;
  RETURN NEW;
END $$;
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

// --- The tree of states -------------------------------------------------------------------------

// Whoever may change any table has states and versions, and tidies up after others. But nobody
// takes edits out of what a version shows that he may not change: neither with a state, nor when a
// state or a version gets another one behind it. The library has taken the edits themselves by
// then.
std::string states_sql() {
  // These triggers run AFTER the statement, so their result is ignored and only an exception
  // undoes it. kob_line_of() lists a state and those before it; "parent_state_id < id" ends the
  // walk even where a state is its own parent. With parents 3, 2, 1, 0, a version that goes from 3
  // to 1 has the lines {3,2,1,0} and {1,0}, so kob_check_lost() gets {3,2}. There a NULL of
  // kob_has_changes(), "nobody can know", counts as edits, hence IS DISTINCT FROM false. For
  // branches the array is no list but the lowest and highest edit, which become the bounds of a
  // BETWEEN.
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_lost(states bigint[], has_branches boolean)
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE users regclass;
BEGIN
  FOR users IN SELECT table_id FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id
    WHERE relname = CASE WHEN has_branches THEN 'kob_b' ELSE 'kob_v' END || reg_id
      AND CASE WHEN has_table_privilege(table_id, 'INSERT, UPDATE, DELETE') THEN false
        ELSE kob_store.kob_has_changes(reg_id, states) IS DISTINCT FROM false END
  LOOP
    RAISE insufficient_privilege USING MESSAGE =
      format('edits of %s would be lost, which this user may not change', users);
  END LOOP;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_line_of(state bigint) RETURNS SETOF bigint
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY WITH RECURSIVE line(id) AS (SELECT state
    UNION ALL SELECT parent_state_id FROM line JOIN kob_store.kob_states
      ON state_id = id AND parent_state_id < id) SELECT id FROM line;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_may_change_all() RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN kob_store.kob_owns_store() OR NOT EXISTS (SELECT 1 FROM kob_store.kob_registry
    WHERE changes_id IS NOT NULL AND NOT has_table_privilege(table_id, 'INSERT, UPDATE, DELETE'));
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_check_end_of_states() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NULL; END IF;
  IF EXISTS (SELECT 1 FROM gone JOIN kob_store.kob_versions USING (state_id))
    OR EXISTS (SELECT 1 FROM gone JOIN kob_store.kob_states s ON s.parent_state_id = gone.state_id
      WHERE gone.state_id > 0)
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'others need the state';
  END IF;
  IF NOT kob_store.kob_may_change_all() THEN
    PERFORM kob_store.kob_check_lost(ARRAY(SELECT state_id FROM gone), false);
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_end AFTER DELETE ON kob_store.kob_states
  REFERENCING OLD TABLE AS gone FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_end_of_states();

CREATE OR REPLACE FUNCTION kob_store.kob_check_move_of_states() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_may_change_all() THEN RETURN NULL; END IF;
  PERFORM kob_store.kob_check_lost(ARRAY(SELECT id FROM former o LEFT JOIN present n USING (state_id),
    LATERAL (SELECT kob_store.kob_line_of(CASE WHEN n IS NULL THEN o.state_id ELSE o.parent_state_id END)
      EXCEPT SELECT kob_store.kob_line_of(n.parent_state_id)) lost (id)
    WHERE n.parent_state_id IS DISTINCT FROM o.parent_state_id), false);
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_move AFTER UPDATE ON kob_store.kob_states
  REFERENCING OLD TABLE AS former NEW TABLE AS present FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_move_of_states();

CREATE OR REPLACE FUNCTION kob_store.kob_check_move_of_version() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_may_change_all()
    AND NOT )" +
         acts_for_sql("(CASE OLD.version_id WHEN 1 THEN '' ELSE OLD.owner END)") + R"( THEN
    PERFORM kob_store.kob_check_lost(ARRAY(SELECT kob_store.kob_line_of(OLD.state_id)
      EXCEPT SELECT kob_store.kob_line_of(NEW.state_id)), false);
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_move AFTER UPDATE ON kob_store.kob_versions
  FOR EACH ROW WHEN (OLD.state_id <> NEW.state_id)
  EXECUTE FUNCTION kob_store.kob_check_move_of_version();

-- Edits of a branch are for those who may edit it. They don't change.
CREATE OR REPLACE FUNCTION kob_store.kob_check_branch_edits() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NULL; END IF;
  IF TG_OP = 'UPDATE' THEN
    RAISE insufficient_privilege USING MESSAGE = 'edits of branches stay as they are';
  END IF;
  IF EXISTS (SELECT 1 FROM kob_store.kob_branches
    WHERE branch_id IN (SELECT branch_id FROM changed) AND flags & 1 = 0 AND NOT )" +
         acts_for_sql("owner") + R"()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may edit a branch does this';
  END IF;
  IF TG_OP = 'DELETE' AND EXISTS (SELECT 1 FROM changed) AND NOT kob_store.kob_may_change_all() THEN
    PERFORM kob_store.kob_check_lost((SELECT ARRAY[min(edit_id), max(edit_id)] FROM changed), true);
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_new AFTER INSERT ON kob_store.kob_branch_edits
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_branch_edits();
CREATE OR REPLACE TRIGGER kob_check_old AFTER DELETE ON kob_store.kob_branch_edits
  REFERENCING OLD TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_branch_edits();
CREATE OR REPLACE TRIGGER kob_check_change AFTER UPDATE ON kob_store.kob_branch_edits
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_branch_edits();
)";
}

// --- Stores that were there before --------------------------------------------------------------

// Functions by which owners of tables let others share their rights: anybody could call them for
// his own tables. And archives whose triggers wait for nothing.
constexpr char kFormerStores[] = R"(
CREATE FUNCTION kob_store.kob_renew() RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  former regprocedure;
  registration bigint;
BEGIN
  FOR former IN SELECT oid FROM pg_catalog.pg_proc WHERE prosecdef AND proname ~ '^kob_follow_[0-9a-f]{12}$'
  LOOP
    BEGIN
      EXECUTE 'DROP FUNCTION ' || former;
    EXCEPTION WHEN insufficient_privilege OR dependent_objects_still_exist THEN
    END;
  END LOOP;
  FOR registration IN SELECT reg_id FROM kob_store.kob_archives WHERE notes_id IS NOT NULL LOOP
    BEGIN
      PERFORM kob_store.kob_watch_statements(registration);
    EXCEPTION WHEN insufficient_privilege THEN
    END;
  END LOOP;
END $$;
SELECT kob_store.kob_renew();
DROP FUNCTION kob_store.kob_renew();
)";

}  // namespace

// For a store that has not had this script yet: most functions are replaced, but kob_locators gets
// its column made_by by a plain ADD COLUMN, which fails the second time. Whoever changes
// kob_concerns() has to keep the order of its branches. A user with all privileges on a table of a
// trusted owner gets true without a look at the edits. Otherwise only a plain false of
// kob_has_changes() ends it; NULL is not "= false" and goes on to the checks, so that doubt leads
// to an error or to true, never to edits that are passed over.
std::string entry_guards_sql() {
  // The order matters only where something runs at once, since PL/pgSQL looks up the functions in
  // a body when it is called. CREATE TRIGGER needs its function before it, and kFormerStores comes
  // last because it calls kob_renew(), which in turn calls kob_watch_statements(). In there each
  // function and each archive has a block of its own: an exception that is caught undoes just that
  // block, so one that this user may not touch doesn't stop the others. Errors of other kinds
  // still end the script. kTableNameSql has to stay between kEntries and kMoreEntries, which are
  // two halves of one function.
  return kSafety + follow_columns_sql() + share_rights_sql() + watch_archive_sql() +
         branch_trigger_sql() + kEntries + kTableNameSql + kMoreEntries + states_sql() +
         kFormerStores;
}

// `relation` is put into the text as it is, so it has to be an SQL expression for an oid, not the
// name of a table. The form for older stores reads it inside a subquery with the aliases c, o and
// me, which would hide the same aliases of the query around it. The answer holds for the moment
// only, since nothing is locked; kob_hold_safe() takes its lock first and asks afterwards, so that
// the table can't get a trigger or an index between the answer and its use.
std::string is_safe_sql(Session& s, const std::string& relation, bool is_written) {
  // Without `is_written` foreign keys and triggers don't count, since reading fires neither;
  // rules, row security, types and expressions count both ways. With it, a trigger of an owner who
  // is not trusted passes only if its condition is kob_is_noted() alone, with a constant.
  // kob_is_safe() reads that constant from the stored condition, lowest byte first: "44 1 0 0" is
  // 44 + (1 << 8) = registration 300. If the upper four bytes are not 0, or the condition has
  // another shape, nothing matches, and coalesce() takes the trigger for one that would run.
  if (has_format(s, kFormatOfGuards))
    return "kob_store.kob_is_safe(" + relation + (is_written ? ", true)" : ", false)");
  // Goes by the two roles alone, whatever the table contains and whether it is written. An
  // ordinary user gets true for any table that exists, a superuser only for tables of superusers.
  // For an oid that is not in pg_class the subquery has no row and gives NULL, where kob_is_safe()
  // gives false. A WHERE treats both alike, but a NOT in front of it would not: NOT NULL is still
  // NULL.
  return "(SELECT o.rolsuper OR NOT me.rolsuper FROM pg_catalog.pg_class c JOIN "
         "pg_catalog.pg_roles "
         "o ON o.oid = c.relowner JOIN pg_catalog.pg_roles me ON me.rolname = current_user WHERE "
         "c.oid = " +
         relation + ")";
}

}  // namespace kob::store
