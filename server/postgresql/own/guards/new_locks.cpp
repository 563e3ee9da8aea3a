// Who takes which lock? Everybody does in the name of his own sessions, and on what he might lock
// by the library (server/store/versions/locks.cpp): who may read it, exclusive ones and those of
// rows who may change it. Locks of others are only tidied (kob_check_lock).
#include "own/guards/guards.h"
#include "own/guards/parts.h"
#include "own/session/entry_rights.h"
#include "own/session/presence.h"

namespace kob::store {

// Triggers on kob_locks check, after an INSERT or UPDATE, the rows made by roles whose rights the
// user has; DISTINCT folds them, so equal claims are asked about once. One right of the list
// suffices. Exclusive locks, kind 2 and kinds above 100 leave SELECT out: kind 101 is checked as
// kind 1, but takes a right to change. Columns that don't matter for a kind become null, and a
// test that yields null refuses nothing, so a table that isn't found may pass. Yet
// kob_may_lock_number is false for any kind when kob_sees_present is false. Where kob_owns_store
// holds, nothing is refused.
std::string locks_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_may_lock(kind bigint, object text, number bigint,
  rights text)
RETURNS boolean LANGUAGE plpgsql STABLE AS $$
DECLARE users pg_catalog.regclass;
BEGIN
  IF kind IN (4, 5) AND NOT kob_store.kob_owns_store() AND EXISTS (SELECT 1 FROM kob_store.kob_registry)
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE )" +
         may_use_sql("table_id", {"rights"}) + R"()
  THEN
    RETURN false;
  ELSIF kind = 4 THEN
    RETURN NOT EXISTS (SELECT 1 FROM kob_store.kob_versions WHERE version_id = number
      AND flags & CASE WHEN rights LIKE 'SELECT%' THEN 3 ELSE 1 END = 0
      AND NOT (version_id = 1 AND flags & 2 = 0) AND NOT )" +
         acts_for_sql("owner") + R"();
  ELSIF kind = 3 THEN
    SELECT table_id INTO users FROM kob_store.kob_layers WHERE layer_id = number;
  ELSIF kind < 3 THEN
    users := kob_store.kob_find_table(object);
    -- One that can't be found may be still to come, but not where he may not even look.
    IF users IS NULL AND EXISTS (SELECT 1 FROM pg_namespace WHERE NOT has_schema_privilege(oid, 'USAGE')
      AND (starts_with(object, nspname || '.') OR starts_with(object, '"' || replace(nspname, '"', '""') || '".')))
    THEN
      RETURN false;
    END IF;
  END IF;
  RETURN coalesce(kob_store.kob_may_use_part(users, rights), true);
END $$;
-- The layers, versions and states that others are to make are theirs, and so is a state that somebody
-- else has made or opened.
CREATE OR REPLACE FUNCTION kob_store.kob_may_lock_number(kind bigint, wanted bigint, own bigint)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
#variable_conflict use_column
DECLARE
  numbers CONSTANT text := CASE kind WHEN 3 THEN 'layer' WHEN 4 THEN 'version' ELSE 'state' END;
  last bigint := pg_sequence_last_value(
    pg_get_serial_sequence(format('kob_store.kob_%ss', numbers), numbers || '_id')::regclass);
BEGIN
  IF last IS NULL THEN  -- none, or all (kob_find_number)
    EXECUTE format('SELECT max(%1$s_id) FROM kob_store.kob_%1$ss', numbers) INTO last;
  END IF;
  RETURN kob_store.kob_sees_present() AND wanted <= coalesce(last, 0)
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_locks WHERE kind = 5 AND $1 = 5 AND number = wanted
      AND session <> own AND is_exclusive AND )" +
         Presence::is_there_sql("session::oid") + R"();
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_check_new_locks() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET jit = off AS $$
DECLARE
  taken record;
BEGIN
  FOR taken IN SELECT DISTINCT kind % 100 AS kind, session,
      CASE WHEN kind % 100 < 3 THEN object END AS object,
      CASE WHEN kind % 100 IN (3, 4) OR kind = 5 THEN number END AS number,
      CASE WHEN kind % 100 < 3 THEN table_id END AS table_id,
      CASE WHEN is_exclusive OR kind % 100 = 2 OR kind > 100 THEN '' ELSE 'SELECT, ' END
        || 'INSERT, UPDATE, DELETE' AS rights
    FROM changed WHERE pg_has_role(made_by, 'USAGE')
  LOOP
    -- A lock follows its table to another name.
    IF (NOT kob_store.kob_may_lock(taken.kind, taken.object, taken.number, taken.rights)
        OR NOT kob_store.kob_may_use_part(taken.table_id, taken.rights)
        -- Else all locks on the one would follow the other. Who has renamed it sees its name first.
        OR taken.table_id <> coalesce(kob_store.kob_find_table(taken.object)::oid,
          CASE TG_OP WHEN 'INSERT' THEN 0 ELSE taken.table_id END)
        OR TG_OP = 'INSERT' AND NOT EXISTS (SELECT 1
          FROM pg_stat_get_activity(taken.session::integer)
          -- Who works as one of his roles may not be one that this role has.
          WHERE pg_has_role(usesysid, 'USAGE') OR usesysid = to_regrole(quote_ident(session_user)))
        OR NOT kob_store.kob_may_lock_number(taken.kind, taken.number, taken.session))
      AND NOT kob_store.kob_owns_store()
    THEN
      RAISE insufficient_privilege USING MESSAGE = 'only who may use something locks it';
    END IF;
  END LOOP;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_new AFTER INSERT ON kob_store.kob_locks
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_new_locks();
CREATE OR REPLACE TRIGGER kob_check_change AFTER UPDATE ON kob_store.kob_locks
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_new_locks();
)";
}

}  // namespace kob::store
