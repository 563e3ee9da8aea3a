#include "own/session/former_tables.h"

#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/versions/branch_tables.h"
#include "server/store/database/texts.h"

namespace kob::store {

std::string renew_tables_sql() {
  return std::string(R"(
-- What a table lacks, as SQL:
-- - the trigger that notes which states have edited it (edited_states.cpp);
-- - triggers of a branch with the present statements (branch_sql.cpp), which need the store;
-- - marks of its columns (followed_columns.cpp);
-- - what the owner of the store needs for its history, when he is no superuser (history_errand.cpp);
-- - the end of indexes and conditions beside it whose functions others could use to get the rights of its
--   owner (kob_has_own_path): for rows of its own the table has them, too;
-- Functions of archives are made anew by the next change (kob_form_of_archive).
CREATE OR REPLACE FUNCTION kob_store.kob_renewals(registration bigint) RETURNS SETOF text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY WITH renewed AS (
    SELECT reg_id, table_id, changes_id, noted_after, relowner FROM kob_store.kob_registry
      JOIN pg_class ON oid = table_id WHERE reg_id = registration)
  SELECT 'DROP INDEX ' || indexrelid::regclass FROM renewed
    JOIN kob_store.kob_branch_tables USING (reg_id) JOIN pg_index ON indrelid = changes_id
    WHERE NOT kob_store.kob_has_own_paths('pg_class'::regclass, indexrelid)
  UNION ALL SELECT format('ALTER TABLE %s DROP CONSTRAINT %I', changes_id, conname) FROM renewed
    JOIN kob_store.kob_branch_tables USING (reg_id) JOIN pg_constraint ON conrelid = changes_id
    WHERE contype = 'c' AND NOT kob_store.kob_has_own_paths('pg_constraint'::regclass, pg_constraint.oid)
  UNION ALL SELECT format('SELECT kob_store.kob_write_branch_trigger(%s)', reg_id) FROM renewed
    JOIN pg_class c ON c.oid = changes_id
    JOIN pg_proc ON pronamespace = relnamespace AND proname = 'kob_branch_' || reg_id
      AND pronargs = 0
    WHERE strpos(prosrc, kob_store.kob_entering_sql(reg_id, 'INSERT', false)) = 0
      OR strpos(prosrc, kob_store.kob_checking_sql(reg_id)) = 0
  UNION ALL SELECT format('SELECT kob_store.kob_watch_states(%s)', reg_id) FROM renewed
    JOIN pg_class c ON c.oid = changes_id WHERE noted_after IS NULL AND relname = 'kob_v' || reg_id
  UNION ALL SELECT replace(replace(pg_get_triggerdef(oid), 'CREATE TRIGGER', 'CREATE OR REPLACE TRIGGER'),
      'EXECUTE FUNCTION', ')") +
         kWithStore + R"(EXECUTE FUNCTION') FROM renewed JOIN pg_trigger ON tgrelid = table_id
    WHERE tgname ~ ('^kob_branch_(insert|update|delete|truncate)_' || reg_id || '$') AND tgqual IS NULL
  UNION ALL SELECT format('SELECT kob_store.%s', following) FROM renewed LEFT JOIN kob_store.kob_archives USING (reg_id),
    LATERAL (VALUES (changes_id, format('kob_follow_columns(%s)', reg_id)),
      (history_id, format('kob_follow_history(%s, false)', reg_id))) besides (beside, following)
    WHERE beside IN (SELECT oid FROM pg_class) AND kob_store.kob_trusts(relowner) AND pg_has_role(relowner, 'USAGE')
      AND NOT EXISTS (SELECT 1 FROM pg_attribute WHERE attrelid = beside AND kob_store.kob_mark_of(attoptions) <> '')
  UNION ALL SELECT format('SELECT kob_store.kob_make_errand(%s)', reg_id) FROM renewed
    JOIN kob_store.kob_archives USING (reg_id), pg_namespace JOIN pg_roles r ON r.oid = nspowner
    WHERE nspname = 'kob_store' AND NOT rolsuper AND r.oid <> relowner AND changes_id <> 0
      AND kob_store.kob_trusts(relowner)
      AND has_function_privilege(r.oid, kob_store.kob_errand_of(reg_id), 'EXECUTE') IS NOT TRUE;
END $$;
-- False for a table that somebody has locked: it can wait for its owner (catch_up_with_others).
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
  WHEN lock_not_available THEN RETURN false;
  WHEN OTHERS THEN RETURN true;
END $$;
)";
}

std::string leftovers_sql() {
  return R"(
-- Before a table gets versions or branches: what lies under the names of its number has come from another store, by a
-- dump of some tables. Somebody's edits may be in it, so it gets other names. Triggers of the table itself go.
CREATE OR REPLACE FUNCTION kob_store.kob_make_room(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET client_min_messages = warning AS $$
DECLARE
  shared CONSTANT regclass := (SELECT table_id FROM kob_store.kob_registry WHERE reg_id = registration);
  former name;
  beside regclass;
  has_rows boolean;
  renaming text;
BEGIN
  PERFORM kob_store.kob_keep_name(shared);
  FOR former IN SELECT tgname FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid
    WHERE tgrelid = shared AND NOT tgisinternal AND (tgname IN ('kob_vbase', 'kob_versions_need_all_changes')
      OR tgname = 'kob_archive_needs_all_changes' AND NOT EXISTS (SELECT 1 FROM kob_store.kob_archives WHERE reg_id = registration)
      OR proname ~ '^kob_branch_[0-9]+$'
      OR proname ~ '^kob_archive_[0-9]+$' AND proname <> 'kob_archive_' || registration)
  LOOP
    EXECUTE format('DROP TRIGGER %I ON %s', former, shared);
  END LOOP;
  FOR beside, has_rows IN SELECT c.oid, NOT kob_store.kob_trusts(c.relowner) FROM kob_store.kob_registry
      JOIN pg_class t ON t.oid = table_id JOIN pg_class c ON c.relnamespace = t.relnamespace
    WHERE reg_id = registration AND c.relkind = 'r' AND pg_has_role(c.relowner, 'USAGE')
      AND c.relname IN ('kob_v' || registration, 'kob_b' || registration, 'kob_unsettled_' || registration)
      AND c.oid NOT IN (SELECT changes_id FROM kob_store.kob_registry WHERE changes_id IS NOT NULL)
  LOOP
    PERFORM kob_store.kob_keep_name(beside);
    IF NOT has_rows THEN EXECUTE format('SELECT EXISTS (SELECT 1 FROM %s)', beside) INTO has_rows; END IF;
    IF NOT has_rows THEN
      EXECUTE format('DROP TABLE %s CASCADE', beside);
      CONTINUE;
    END IF;
    FOR renaming IN SELECT format('ALTER %s %s RENAME TO %I', CASE relkind WHEN 'r' THEN 'TABLE' ELSE 'INDEX' END,
        oid::regclass, format('%s_%s', left(relname, 10), oid)) FROM pg_class  -- a name has room for that
      WHERE oid = beside OR oid IN (SELECT indexrelid FROM pg_index WHERE indrelid = beside)
    LOOP
      EXECUTE renaming;
    END LOOP;
  END LOOP;
END $$;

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
          IF NOT has_edits THEN EXECUTE format('DROP TABLE %s CASCADE', beside); END IF;
        END IF;
      END LOOP;
      FOR function IN SELECT oid FROM pg_proc WHERE pronamespace = former.schema AND proowner = former.owner
        AND proname ~ ('^kob_(branch|archive|write|errand)_' || former.id || '$')
      LOOP
        EXECUTE format('DROP FUNCTION %s CASCADE', function);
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
