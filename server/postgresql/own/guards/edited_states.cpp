// Which tables with versions has a state edited? Who merges states, or tidies them up, looks only
// into these, however many there are.
//
// Each statement by which the library edits notes it, and for other programs a trigger does. Some
// tables may be named that have no edits any more, or none yet, but never one too few: nobody would
// take its edits along.
#include "own/guards/parts.h"

namespace kob::store {

// Joins two sources of what was edited: rows in kob_edited_states, and noted_after for tables
// whose earlier edits nobody has listed. With noted_after 50, kob_tables_edited_in names the table
// for states {40,60}, since the least, 40, is not above 50; for {51,60} a row must note one of the
// two. NULL in noted_after names it for any array but an empty one, which finds nothing: its min
// is NULL, and coalesce falls back to states <> '{}'. UNION drops the doubles that a table without
// a key may hold. Plain CREATE and ADD COLUMN let the script run just once in a store.
std::string edited_states_sql() {
  // A session remembers one state per table, as hex in a setting: state 255 is 'ff'. Going back
  // and forth between two states costs a lookup each time, but NOT EXISTS adds no second row for
  // what it sees. A rollback takes the setting back along with the row. kob_watch_states makes the
  // trigger before it measures the edits, as CREATE TRIGGER locks out writers until the
  // transaction ends; measured first, a row could slip in between, unnoted. kob_outdated_histories
  // moves a history on only if its table is not among those edited; where array_agg finds none,
  // its NULL leaves kept_up as it was.
  return R"(
-- Without a key: two who edit the same state would wait for each other.
CREATE TABLE kob_store.kob_edited_states (state_id bigint NOT NULL, reg_id bigint NOT NULL);
CREATE INDEX kob_tables_of_state ON kob_store.kob_edited_states (state_id, reg_id);
-- The last state of which nobody knows whether it has edited the table. NULL: of none it is known.
ALTER TABLE kob_store.kob_registry ADD COLUMN noted_after bigint;

CREATE FUNCTION kob_store.kob_tables_edited_in(states bigint[]) RETURNS SETOF bigint
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY SELECT reg_id FROM kob_store.kob_registry WHERE changes_id IS NOT NULL
      AND coalesce(noted_after >= (SELECT min(state) FROM unnest(states) state), states <> '{}')
    UNION SELECT reg_id FROM kob_store.kob_edited_states WHERE state_id = ANY (states);
END $$;

-- A session notes each state once.
CREATE FUNCTION kob_store.kob_has_noted(registration bigint, state bigint) RETURNS boolean
LANGUAGE sql STABLE PARALLEL SAFE
  RETURN current_setting('kob.noted_' || registration::text, true) IS NOT DISTINCT FROM to_hex(state);
CREATE FUNCTION kob_store.kob_note_state(state bigint, registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  INSERT INTO kob_store.kob_edited_states SELECT state, registration WHERE NOT EXISTS (
    SELECT 1 FROM kob_store.kob_edited_states WHERE state_id = state AND reg_id = registration);
  -- A prepared transaction may be undone when the session has long gone on.
  PERFORM set_config('kob.noted_' || registration, to_hex(state),
    current_setting('max_prepared_transactions') <> '0');
END $$;
CREATE FUNCTION kob_store.kob_noted(state bigint, registration bigint) RETURNS bigint LANGUAGE plpgsql AS $$
BEGIN
  IF NOT kob_store.kob_has_noted(registration, state) THEN
    PERFORM kob_store.kob_note_state(state, registration);
  END IF;
  RETURN state;
END $$;
CREATE FUNCTION kob_store.kob_note_others() RETURNS trigger LANGUAGE plpgsql AS $$
BEGIN
  PERFORM kob_store.kob_noted(NEW.kob_state, TG_ARGV[0]::bigint);
  RETURN NULL;
END $$;

-- The histories that DEFAULT has left behind (default_history.cpp). Those of tables that nobody has edited between
-- its former state and the present one go on with it, whoever asks.
CREATE FUNCTION kob_store.kob_outdated_histories() RETURNS SETOF bigint LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  present bigint;
  former bigint;
  edited bigint[];
  kept_up bigint[] := '{}';
BEGIN
  IF kob_store.kob_sees_present() THEN
    PERFORM kob_store.kob_hold_present();
    present := (SELECT state_id FROM kob_store.kob_versions WHERE version_id = 1);
    FOR former IN SELECT DISTINCT state_id FROM kob_store.kob_archived_states JOIN kob_store.kob_states USING (state_id)
    LOOP
      -- One that was open may have got more edits until it was closed.
      edited := ARRAY(SELECT kob_store.kob_tables_edited_in(CASE present WHEN former THEN ARRAY[present]
        ELSE here || there END) FROM kob_store.kob_states_apart(present, former));
      WITH gone_on AS (UPDATE kob_store.kob_archived_states SET state_id = present
          WHERE state_id = former AND reg_id <> ALL (edited) AND kob_store.kob_columns_in_history(reg_id) IS NOT NULL
          RETURNING reg_id)
        SELECT kept_up || array_agg(reg_id) INTO kept_up FROM gone_on;
    END LOOP;
  END IF;
  RETURN QUERY SELECT reg_id FROM kob_store.kob_archives WHERE reg_id <> ALL (kept_up);
END $$;

-- ... from here on. Edits that are there already may be of any state.
CREATE FUNCTION kob_store.kob_watch_states(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE edits CONSTANT regclass := (SELECT changes_id FROM kob_store.kob_registry WHERE reg_id = registration);
BEGIN
  EXECUTE format('CREATE OR REPLACE TRIGGER kob_note_others AFTER INSERT OR UPDATE OF kob_state ON %s FOR EACH ROW '
    'WHEN (NOT kob_store.kob_has_noted(%L, NEW.kob_state)) EXECUTE FUNCTION kob_store.kob_note_others(%2$s)',
    edits, registration);
  UPDATE kob_store.kob_registry SET noted_after = CASE pg_relation_size(edits) WHEN 0 THEN 0
      ELSE (SELECT greatest(last_value, (SELECT max(state_id) FROM kob_store.kob_states))
        FROM kob_store.kob_states_state_id_seq) END
    WHERE reg_id = registration;
END $$;

CREATE FUNCTION kob_store.kob_forget_states() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  DELETE FROM kob_store.kob_edited_states WHERE state_id IN (SELECT state_id FROM gone);
  RETURN NULL;
END $$;
-- Triggers come in the order of their names: kob_check_end has looked for edits of others.
CREATE TRIGGER kob_forget AFTER DELETE ON kob_store.kob_states REFERENCING OLD TABLE AS gone
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_forget_states();
)";
}

}  // namespace kob::store
