// What lies beside a table, and stands there only for it? Where triggers write that with the rights
// of the table's owner, whoever changes a row, nobody else has functions that would run by it.
//
// Who has the right TRIGGER or REFERENCES there, by GRANT ALL ON ALL TABLES or default privileges,
// could add some at any time. So whoever writes first takes a lock by which nobody adds any until
// his transaction ends, and then looks.
#include "own/guards/parts.h"

namespace kob::store {

std::string beside_tables_sql() {
  return R"(
-- May the server write it as its owner? At "repeatable read" and "serializable" a transaction doesn't see
-- triggers that others have made since it began. But who may make some PostgreSQL always tells as of now.
CREATE OR REPLACE FUNCTION kob_store.kob_check_written(registration bigint, relation regclass) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  written pg_class;
  strange text;
BEGIN
  SELECT * INTO written FROM pg_class WHERE oid = relation AND kob_store.kob_trusts(relowner);
  IF NOT FOUND THEN
    RAISE insufficient_privilege USING MESSAGE = format('somebody has put another table in the place of one '
      'beside %s', (SELECT table_id FROM kob_store.kob_registry WHERE reg_id = registration));
  END IF;
  IF NOT kob_store.kob_sees_present() THEN
    SELECT string_agg(quote_ident(rolname), ', ') INTO strange FROM pg_roles r
      WHERE NOT rolsuper AND has_table_privilege(r.oid, relation, 'TRIGGER, REFERENCES')
        AND NOT pg_has_role(r.oid, written.relowner, 'USAGE') AND NOT kob_store.kob_trusts(r.oid);
    IF strange <> '' THEN
      RAISE insufficient_privilege USING MESSAGE = format('at this isolation level nobody knows which triggers '
        'others have given %1$s: REVOKE TRIGGER, REFERENCES ON %1$s FROM %2$s, or from their groups', relation,
        strange);
    END IF;
  END IF;
  -- The owner may have triggers, too; but where open transactions are noted they work for nobody else.
  strange := CASE WHEN written.relname IN ('kob_unsettled_' || registration, 'kob_changed_' || registration)
      AND NOT kob_store.kob_is_caller_trusted()
    THEN (SELECT min(tgname::text) FROM pg_trigger WHERE tgrelid = relation AND tgname <>
        CASE WHEN written.relname ~ 'unsettled' THEN 'kob_settle_' ELSE 'kob_archive_' END || registration)
    ELSE kob_store.kob_strange_trigger(relation) END;
  IF strange IS NULL THEN
    PERFORM kob_store.kob_check_paths(registration, false);
    RETURN;
  END IF;
  RAISE insufficient_privilege USING MESSAGE = format('others could get the rights of %s by "%s": %s',
    pg_get_userbyid(written.relowner), strange, CASE
      WHEN EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = relation AND tgname = strange AND NOT tgisinternal)
        THEN format('DROP TRIGGER %I ON %s', strange, relation)
      ELSE coalesce((SELECT format('ALTER TABLE %s DROP CONSTRAINT %I', conrelid::regclass, conname)
        FROM pg_constraint WHERE contype = 'f' AND relation IN (confrelid, conrelid) LIMIT 1),
        format('it belongs to a table that changes with %s', relation)) END);
END $$;

-- The same as a part of functions in PL/pgSQL that write `tables`, since it takes time at each edit. Those of
-- the server's own are known: nobody has another one of that name, or replaces one that is a constraint, and
-- the last table has that.
CREATE OR REPLACE FUNCTION kob_store.kob_keeping_sql(registration bigint, own_constraint text,
  VARIADIC tables text[]) RETURNS text LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT format('LOCK TABLE ONLY %1$s IN ROW EXCLUSIVE MODE; '
      'IF current_setting(''transaction_isolation'') NOT LIKE ''read %%'' OR EXISTS (SELECT 1 FROM pg_class '
      'WHERE oid IN (%2$s) AND (relhassubclass OR relhasrules)) OR EXISTS (SELECT 1 FROM pg_trigger '
      'WHERE tgrelid IN (%2$s) AND NOT (tgfoid = ''kob_store.kob_note_edited''::regproc AND tgqual IS NULL) '
      'AND NOT (tgname = %3$L AND tgrelid = %4$L::regclass)) THEN PERFORM %5$s; END IF;', string_agg(name, ', '),
      string_agg(format('%L::regclass', name), ', '), own_constraint || '_' || registration, tables[cardinality(tables)],
      string_agg(format('kob_store.kob_check_written(%s, %L)', registration, name), ', '))
    FROM unnest(tables) name);
END $$;

-- ... and for those who look up by themselves what they write.
CREATE OR REPLACE FUNCTION kob_store.kob_keep_written(registration bigint, relation regclass) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  EXECUTE format('LOCK TABLE ONLY %s IN ROW EXCLUSIVE MODE', relation);
  PERFORM kob_store.kob_check_written(registration, relation);
END $$;
-- What is written with each statement. The history is so only with the commit: whoever had locked it before could
-- keep those from committing who give it new columns, while he waits for them.
CREATE OR REPLACE FUNCTION kob_store.kob_keep_beside(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_keep_written(reg_id, id) FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
    LEFT JOIN pg_class e ON e.oid = changes_id AND relname = 'kob_b' || reg_id
    LEFT JOIN pg_namespace n ON n.oid = relnamespace,
    unnest(ARRAY[e.oid, to_regclass(quote_ident(nspname) || '.kob_unsettled_' || registration),
      notes_id]) id
    WHERE reg_id = registration AND id IN (SELECT oid FROM pg_class);
END $$;

-- ALTER TABLE ... SET SCHEMA moves a table alone. What the server has made for it follows when its owner
-- comes by, but for the history, whose place he has chosen. Until then it is held where it is.
CREATE OR REPLACE FUNCTION kob_store.kob_follow_schema(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  shared record;
  beside text;
BEGIN
  SELECT t.relowner, t.relnamespace, nspname INTO shared
    FROM kob_store.kob_registry JOIN pg_class t ON t.oid = table_id JOIN pg_namespace n ON n.oid = t.relnamespace
    WHERE reg_id = registration AND kob_store.kob_trusts(relowner);
  IF NOT FOUND THEN RETURN; END IF;
  PERFORM kob_store.kob_keep_name(c.oid) FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
    JOIN pg_class c ON c.oid IN (changes_id, notes_id) WHERE reg_id = registration;
  FOR beside IN
    WITH former AS (SELECT DISTINCT c.relnamespace AS schema FROM kob_store.kob_registry
        LEFT JOIN kob_store.kob_archives USING (reg_id) JOIN pg_class c ON c.oid IN (changes_id, notes_id)
        WHERE reg_id = registration AND c.relnamespace <> shared.relnamespace)
    SELECT format('TABLE %s', oid::regclass) FROM pg_class JOIN former ON schema = relnamespace
      WHERE relkind = 'r' AND relowner = shared.relowner
        AND relname ~ ('^kob_(v|b|unsettled_|changed_)' || registration || '$')
    UNION ALL SELECT format('FUNCTION %s', oid::regprocedure) FROM pg_proc JOIN former ON schema = pronamespace
      WHERE pronargs = 0 AND proowner = shared.relowner
        AND proname ~ ('^kob_(branch|archive|write|errand)_' || registration || '$')
  LOOP
    EXECUTE format('ALTER %s SET SCHEMA %I', beside, shared.nspname);
  END LOOP;
  PERFORM pg_notify('kob_store', '');  -- sessions know it by its name
  PERFORM kob_store.kob_renew_table(registration);
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_follow_schemas() RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE registration bigint;
BEGIN
  FOR registration IN SELECT DISTINCT reg_id FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
      JOIN pg_class t ON t.oid = table_id JOIN pg_class c ON c.oid IN (changes_id, notes_id)
    WHERE c.relnamespace <> t.relnamespace AND c.relowner = t.relowner AND pg_has_role(t.relowner, 'USAGE')
  LOOP
    BEGIN
      PERFORM kob_store.kob_follow_schema(registration);
    EXCEPTION
      WHEN transaction_rollback THEN RAISE;
      WHEN lock_not_available THEN PERFORM set_config('lock_timeout', '1', true);  -- nobody waits for many
      WHEN OTHERS THEN
    END;
  END LOOP;
END $$;
)";
}

}  // namespace kob::store
