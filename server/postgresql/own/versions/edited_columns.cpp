/*
 * Gives the SQL by which PostgreSQL checks, while an edit is written, that the columns beside a
 * table still match the table's own as the editor believes. kob_has_columns is the quick way in:
 * it returns at once if this transaction has already checked the same `former` under a lock.
 * Otherwise kob_hold_columns tries to lock the table, compares the columns and fails if they
 * differ from what was expected. Without the lock nothing is noted for the transaction, so the
 * next call checks again.
 */
#include "own/versions/edited_columns.h"

namespace kob::store {

// The comparison itself is remembered for the session, with the xmin of each column's line in
// pg_attribute. A change to a column writes a new line there, so the remembered text no longer
// fits and the columns are compared again.
std::string edited_columns_sql() {
  // Columns are matched by place, not by name. With changes_places {16400,1,3} for table 16400,
  // the first column after the changes' own belongs to place 1, the second to place 3. If the
  // column at place 3 was renamed or dropped, the list found is '3': an editor who passed '3' may
  // go on, one who passed '' gets the error.
  return R"(
-- True, or it fails. `former`: the places of columns that the edits have otherwise, as the editor knows.
-- While the table is locked nobody changes it, and it is asked once in a transaction.
CREATE OR REPLACE FUNCTION kob_store.kob_has_columns(registration bigint, former text) RETURNS boolean
LANGUAGE plpgsql AS $$
BEGIN
  IF (pg_catalog.current_setting(pg_catalog.concat('kob.columns_', registration), true)
    = pg_catalog.concat('held ', former)) IS NOT TRUE
  THEN
    PERFORM kob_store.kob_hold_columns(registration, former);
  END IF;
  RETURN true;
END $$;

-- Nobody waits for the lock: who changes the table at this moment comes behind the edit, and may himself
-- wait for what lies beside it.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_columns(registration bigint, former text) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  shared regclass;
  changes regclass;
  places bigint[];
  own int;  -- columns of the changes, before those of the table
  name text;
  is_held boolean := false;
  compared text;  -- by the session, until somebody changes one of them
BEGIN
  SELECT table_id, changes_id, changes_places, CASE relname WHEN 'kob_b' || reg_id THEN 3 ELSE 2 END
    INTO shared, changes, places, own
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  name := shared;
  IF has_table_privilege(shared, 'SELECT') THEN
    BEGIN
      EXECUTE format('LOCK TABLE ONLY %s IN ACCESS SHARE MODE NOWAIT', name);
      is_held := name = shared::text;
    EXCEPTION WHEN lock_not_available OR insufficient_privilege OR undefined_table OR invalid_schema_name THEN
    END;
  END IF;
  compared := concat(former, ARRAY(SELECT xmin FROM pg_attribute WHERE attrelid IN (shared, changes) AND attnum > 0));
  IF current_setting('kob.compared_' || registration, true) IS DISTINCT FROM compared THEN
    IF places[1] = shared::oid::bigint AND former IS DISTINCT FROM (
      SELECT coalesce(string_agg(place::text, ',' ORDER BY place), '') FROM (
          SELECT attname, atttypid, atttypmod, places[1 + row_number() OVER (ORDER BY attnum)] AS place
            FROM pg_attribute WHERE attrelid = changes AND attnum > own AND NOT attisdropped
              AND attname !~ '^kob_kept_') k
        LEFT JOIN pg_attribute p ON p.attrelid = shared AND p.attnum = place AND NOT p.attisdropped
        WHERE p.attname IS DISTINCT FROM k.attname OR (p.atttypid, p.atttypmod) <> (k.atttypid, k.atttypmod)
          AND format_type(p.atttypid, p.atttypmod) <> format_type(k.atttypid, k.atttypmod))
    THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE =
        format('columns of %s were changed by SQL just now: try again', shared);
    END IF;
    PERFORM set_config('kob.compared_' || registration, compared, false);
  END IF;
  IF NOT kob_store.kob_sees_present() THEN
    PERFORM kob_store.kob_keep_name(changes);
    IF NOT (kob_store.kob_sees_rows(changes) AND kob_store.kob_sees_rows(shared)) OR EXISTS (SELECT 1
      FROM pg_attribute, pg_identify_object_as_address('pg_class'::regclass, attrelid, attnum) present
      WHERE attrelid IN (shared, changes) AND attnum > 0 AND NOT attisdropped AND object_names[3] <> attname)
    THEN
      PERFORM kob_store.kob_hold_present();  -- which fails
    END IF;
  END IF;
  IF is_held THEN PERFORM set_config('kob.columns_' || registration, 'held ' || former, true); END IF;
END $$;
)";
}

}  // namespace kob::store
