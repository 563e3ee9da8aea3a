#include "own/session/former_tables.h"

#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "server/store/database/texts.h"

namespace kob::store {

std::string renew_tables_sql() {
  return R"(
-- What a table lacks, as SQL:
-- - triggers of an archive that wait for kob_is_noted(), and of a branch that note what was edited, or
--   have the present statements (branch_sql.cpp);
-- - the end of indexes and conditions beside it whose functions others could use to get the rights of its
--   owner (kob_has_own_path): for rows of its own the table has them, too;
-- - the end of functions that run with the rights of the table's owner for whoever calls them;
-- - numbers for new rows of a version, where a column counts.
-- Functions of archives are made anew by the next change (kob_form_of_archive).
CREATE OR REPLACE FUNCTION kob_store.kob_renewals(registration bigint) RETURNS SETOF text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY WITH renewed AS (
    SELECT reg_id, table_id, changes_id, relowner FROM kob_store.kob_registry
      JOIN pg_class ON oid = table_id WHERE reg_id = registration)
  SELECT format('SELECT kob_store.kob_watch_statements(%s)', reg_id) FROM renewed
    JOIN kob_store.kob_archives USING (reg_id)
    JOIN pg_trigger ON tgrelid = table_id AND tgname = 'kob_archive_insert_' || reg_id
    WHERE tgqual IS NULL
  UNION ALL SELECT format('SELECT kob_store.kob_watch_edits(%s)', reg_id) FROM renewed
    JOIN kob_store.kob_branch_tables USING (reg_id)
    WHERE NOT EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = changes_id AND tgname = 'kob_note_edited'
      AND tgfoid = 'kob_store.kob_note_edited'::regproc)
  UNION ALL SELECT 'DROP INDEX ' || indexrelid::regclass FROM renewed
    JOIN kob_store.kob_branch_tables USING (reg_id) JOIN pg_index ON indrelid = changes_id
    WHERE NOT kob_store.kob_has_own_paths('pg_class'::regclass, indexrelid)
  UNION ALL SELECT format('ALTER TABLE %s DROP CONSTRAINT %I', changes_id, conname) FROM renewed
    JOIN kob_store.kob_branch_tables USING (reg_id) JOIN pg_constraint ON conrelid = changes_id
    WHERE contype = 'c' AND NOT kob_store.kob_has_own_paths('pg_constraint'::regclass, pg_constraint.oid)
  UNION ALL SELECT format('SELECT kob_store.kob_write_branch_trigger(%s)', reg_id) FROM renewed
    JOIN pg_class c ON c.oid = changes_id
    JOIN pg_proc ON pronamespace = relnamespace AND proname = 'kob_branch_' || reg_id
      AND pronargs = 0
    WHERE prosrc !~ 'kob_check_own_trigger'
      OR strpos(prosrc, kob_store.kob_entering_sql(reg_id, 'INSERT', false)) = 0
      OR strpos(prosrc, kob_store.kob_checking_sql(reg_id)) = 0
  UNION ALL SELECT 'DROP FUNCTION ' || p.oid::regprocedure FROM renewed
    JOIN pg_proc p ON proowner = relowner
    WHERE proname = ANY (ARRAY['kob_v' || reg_id || '_has', 'kob_b' || reg_id || '_has'])
  UNION ALL SELECT 'DROP FUNCTION ' || p.oid::regprocedure FROM renewed
    JOIN pg_proc p ON proowner = relowner
    WHERE proname ~ '^kob_follow_[0-9a-f]{12}$' AND prosecdef
  UNION ALL SELECT format('ALTER TABLE %s ALTER %I SET DEFAULT nextval(%L::text)', changes_id,
      c.attname, s.oid::regclass) FROM renewed
    JOIN pg_attribute b ON b.attrelid = table_id AND b.attidentity <> '' AND NOT b.attisdropped
    JOIN pg_attribute c ON c.attrelid = changes_id AND c.attname = b.attname AND NOT c.atthasdef
    JOIN pg_depend ON refclassid = 'pg_class'::regclass AND refobjid = table_id AND refobjsubid = b.attnum
      AND classid = 'pg_class'::regclass JOIN pg_class s ON s.oid = objid AND s.relkind = 'S';
END $$;
-- False for a table that somebody has locked and that can wait for its owner (catch_up_with_others), as it loses
-- nothing as it is. Edits that nobody notes would be lost, and triggers that don't call kob_check_place() be
-- anybody's: for those the whole store waits.
CREATE OR REPLACE FUNCTION kob_store.kob_renew_table(registration bigint) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE renewal text;
BEGIN
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_renewals(registration)) THEN RETURN true; END IF;
  PERFORM kob_store.kob_keep_name(relation) FROM kob_store.kob_registry,
    LATERAL (VALUES (table_id), (changes_id)) named (relation)
    WHERE reg_id = registration AND relation IN (SELECT oid FROM pg_class);
  FOR renewal IN SELECT * FROM kob_store.kob_renewals(registration) LOOP
    BEGIN
      EXECUTE renewal;
    EXCEPTION
      WHEN lock_not_available OR transaction_rollback THEN RAISE;
      WHEN OTHERS THEN  -- what lies in the way of one is no matter to the store
    END;
  END LOOP;
  RETURN true;
EXCEPTION
  WHEN transaction_rollback THEN RAISE;
  WHEN lock_not_available THEN
    IF EXISTS (SELECT 1 FROM kob_store.kob_renewals(registration) wanted WHERE wanted ~ 'kob_watch_')
      OR EXISTS (SELECT 1 FROM pg_proc WHERE proname = 'kob_branch_' || registration
        AND prosrc !~ 'kob_check_(place|own_trigger)')
    THEN
      RAISE;
    END IF;
    RETURN false;
  WHEN OTHERS THEN RETURN true;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_renew_tables(registrations bigint[]) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE registration bigint;
BEGIN
  FOREACH registration IN ARRAY registrations LOOP
    IF NOT kob_store.kob_renew_table(registration) THEN
      PERFORM set_config('lock_timeout', '1', true);  -- nobody waits for all that others have locked
    END IF;
  END LOOP;
END $$;
SELECT kob_store.kob_renew_tables(ARRAY(SELECT reg_id FROM kob_store.kob_registry));
-- Whatever owners have put there, nothing of it is left to be noted when they like. But for a superuser they do
-- it by themselves.
SELECT kob_store.kob_note_former_edits(reg_id) FROM kob_store.kob_branch_tables, pg_roles
  WHERE NOT notes_edits AND rolname = current_user AND rolsuper;
DROP FUNCTION IF EXISTS kob_store.kob_has_former_trigger(bigint),
  kob_store.kob_check_owner(bigint, oid), kob_store.kob_settle_entries(bigint),
  kob_store.kob_functions_in(oid, boolean), kob_store.kob_checking_sql(bigint, oid),
  kob_store.kob_has_strange_types(), kob_store.kob_hides_names(), kob_store.kob_has_own_path(oid);
)";
}

void renew_own_tables(Session& s) {
  if (!has_format(s, kFormatOfPaths)) return;
  Statement former = s.database.prepare(
      "SELECT string_agg(substring(proname FROM '[0-9]+$'), ',') FROM pg_catalog.pg_proc WHERE "
      "proname ~ '^kob_branch_[0-9]+$' AND strpos(prosrc, 'kob_check_place') > 0 AND "
      "pg_has_role(proowner, 'USAGE') AND kob_store.kob_trusts(proowner)");
  if (!former.step() || former.is_null(0)) return;
  const std::string tables = to_utf8(former.text(0));
  former.reset();
  s.run(("SELECT kob_store.kob_renew_tables('{" + tables + "}')").c_str());
}

std::string leftovers_sql() {
  return R"(
-- What lay beside a table that was dropped by SQL. That its triggers have gone tells that it has: the
-- store may know nothing of one that is there, when a dump was restored in part.
CREATE OR REPLACE FUNCTION kob_store.kob_clear_leftovers() RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET client_min_messages = warning SET lock_timeout = 1 AS $$
DECLARE
  former record;
  beside regclass;
  has_edits boolean;  -- which may be all that is left of somebody's work
  function regprocedure;
BEGIN
  FOR former IN SELECT id, pronamespace AS schema, proowner AS owner
    FROM pg_proc p, substring(proname FROM '[0-9]+$') id
    WHERE proname ~ '^kob_(branch|archive)_[0-9]+$' AND prorettype = 'trigger'::regtype
      AND pg_has_role(proowner, 'USAGE') AND kob_store.kob_trusts(proowner)
      AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id::text = id)
      AND (SELECT bool_and(relname IN ('kob_unsettled_' || id, 'kob_changed_' || id)
          AND relnamespace = pronamespace AND relowner = proowner)
        FROM pg_trigger JOIN pg_class c ON c.oid = tgrelid WHERE tgfoid = p.oid)
  LOOP
    BEGIN
      FOR beside, has_edits IN SELECT oid, relname = 'kob_b' || former.id FROM pg_class
        WHERE relname IN ('kob_unsettled_' || former.id, 'kob_changed_' || former.id, 'kob_b' || former.id)
          AND relnamespace = former.schema AND relowner = former.owner AND relkind = 'r'
      LOOP
        IF kob_store.kob_hold_name(beside, 'ACCESS EXCLUSIVE MODE') THEN
          IF has_edits THEN
            EXECUTE format('SELECT EXISTS (SELECT 1 FROM %s)', beside) INTO has_edits;
          END IF;
          IF NOT has_edits THEN EXECUTE format('DROP TABLE %s', beside); END IF;
        END IF;
      END LOOP;
      FOR function IN SELECT oid FROM pg_proc WHERE pronamespace = former.schema AND proowner = former.owner
        AND proname IN ('kob_branch_' || former.id, 'kob_archive_' || former.id, 'kob_write_' || former.id)
      LOOP
        EXECUTE format('DROP FUNCTION %s', function);
      END LOOP;
    EXCEPTION
      WHEN transaction_rollback THEN RAISE;
      WHEN OTHERS THEN  -- somebody uses it: another time
    END;
  END LOOP;
END $$;
)";
}

}  // namespace kob::store
