// Who changes the tree of states, and moves versions in it? Whoever may change any table has states
// and versions, and tidies up after others. But nobody takes edits out of what a version shows that
// he may not change: neither with a state, nor when a state or a version gets another one behind
// it. The library has taken the edits themselves by then. Nor does he show such edits in a version,
// unless others see them there or they were made for him: `made_for` tells who has made the edits
// of a state, and in whose version.
//
// What somebody edits right now counts, too, and what he will in a state that is open: so nobody
// else takes such a state away from a version, or gives it to one that others read.
#include "own/guards/guards.h"
#include "own/guards/parts.h"
#include "own/session/entry_rights.h"
#include "own/session/presence.h"

namespace kob::store {

// kob_check_edits raises at the first table with edits in the given states that the user may not
// use; an unknown answer (null) of kob_has_changes counts as edits. Reading takes SELECT, any
// other fate also one right to change. Without branches, the row locks come before the search, so
// that it waits for editors and then sees what they committed; ordering by state_id keeps two such
// calls from deadlocking. With branches, states holds two ends of a range: 2 << 40 and (3 << 40) -
// 1 both give branch 2. kob_may_change_all lets callers skip this, and takes the lock of
// kob_hold_present first unless kob_owns_store holds.
std::string edits_of_others_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_edits(states bigint[], has_branches boolean,
  fate text) RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE users regclass;
BEGIN
  IF cardinality(states) = 0 THEN RETURN; END IF;
  IF NOT has_branches THEN
    IF EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = ANY (states) AND closing_time = 0
      AND NOT )" +
         acts_for_sql("owner") + R"()
    THEN
      RAISE insufficient_privilege USING MESSAGE = 'somebody else works in the state';
    END IF;
    -- Edits that are not committed yet would not be seen: who makes them holds the state (kob_edited).
    PERFORM 1 FROM kob_store.kob_states WHERE state_id = ANY (states) ORDER BY state_id FOR UPDATE;
  END IF;
  FOR users IN SELECT table_id FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id
    WHERE relname = CASE WHEN has_branches THEN 'kob_b' ELSE 'kob_v' END || reg_id
      -- What lies beside a table may look as if a branch had edits there (kob_concerns).
      AND (NOT has_branches OR reg_id IN (SELECT t.reg_id FROM kob_store.kob_edited_tables t
          WHERE branch_id BETWEEN states[1] >> 40 AND states[2] >> 40))
      AND CASE WHEN )" +
         may_use_sql("table_id",
                     {"'SELECT'",
                      "CASE fate WHEN 'read' THEN 'SELECT' ELSE 'INSERT, UPDATE, DELETE' END"}) +
         R"( THEN false
        ELSE kob_store.kob_has_changes(reg_id, states) IS DISTINCT FROM false END
  LOOP
    RAISE insufficient_privilege USING MESSAGE =
      format('edits of %s would be %s, which this user may not %s', users, fate,
        CASE fate WHEN 'read' THEN fate ELSE 'change' END);
  END LOOP;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_may_change_all() RETURNS boolean LANGUAGE plpgsql VOLATILE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN true; END IF;
  PERFORM kob_store.kob_hold_present();
  RETURN NOT EXISTS (SELECT 1 FROM kob_store.kob_registry
    WHERE changes_id IS NOT NULL AND NOT )" +
         may_use_sql("table_id", {"'SELECT'", "'INSERT, UPDATE, DELETE'"}) + R"();
END $$;
)";
}

// Triggers compare lines of states before and after a change, and hand the difference to
// kob_check_edits. kob_states_apart steps back from whichever end is greater, which works only
// because parents have lower numbers: with 7 behind 5, and 5 and 6 both behind 3, (7, 6) gives
// here {7, 5} and there {6}. A missing state counts as 0, so the loop ends. For a version that
// moves, here is what it gains and there what it loses. kob_give_states runs before the early
// return, so the version's owner gets the states even from somebody who may change all tables.
// Checks call kob_may_change_all first, since its lock keeps the answers true until the
// transaction ends.
std::string states_sql() {
  return edits_of_others_sql() + R"(
-- Who asks whether he may change what all share sees what others have done by now, and they do no
-- more of it until his transaction ends. The library has this right already (Database::keep_others_off).
CREATE OR REPLACE FUNCTION kob_store.kob_hold_present() RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_sees_present() THEN
    RAISE SQLSTATE 'KB007' USING MESSAGE = 'kob: the transaction doesn''t see what others have done '
      'since it began', HINT = 'Begin it at the isolation level "read committed".';
  END IF;
  PERFORM pg_advisory_xact_lock(7040866);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_line_of(state bigint) RETURNS SETOF bigint
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY WITH RECURSIVE line(id) AS (SELECT state
    UNION ALL SELECT parent_state_id FROM line JOIN kob_store.kob_states
      ON state_id = id AND parent_state_id < id) SELECT id FROM line;
END $$;

-- What only one of two lines has, from their ends up to where they meet: mostly that is near, and
-- lines are long. Parents have lower numbers.
CREATE OR REPLACE FUNCTION kob_store.kob_states_apart(one bigint, other bigint,
  OUT here bigint[], OUT there bigint[])
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  here := '{}';
  there := '{}';
  WHILE one <> other AND greatest(one, other) > 0 LOOP  -- somebody may ask with what is no state
    IF one > other THEN
      here := here || one;
      one := coalesce((SELECT parent_state_id FROM kob_store.kob_states
        WHERE state_id = one AND parent_state_id < one), 0);
    ELSE
      there := there || other;
      other := coalesce((SELECT parent_state_id FROM kob_store.kob_states
        WHERE state_id = other AND parent_state_id < other), 0);
    END IF;
  END LOOP;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_check_end_of_states() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- State -1 comes and goes while the server writes into tables.
  IF kob_store.kob_owns_store() OR NOT EXISTS (SELECT 1 FROM gone WHERE state_id > 0) THEN
    RETURN NULL;
  END IF;
  PERFORM kob_store.kob_hold_present();
  IF EXISTS (SELECT 1 FROM gone JOIN kob_store.kob_versions USING (state_id))
    OR EXISTS (SELECT 1 FROM gone JOIN kob_store.kob_states s ON s.parent_state_id = gone.state_id
      WHERE gone.state_id > 0)
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'others need the state';
  END IF;
  -- Whoever has made a state holds it while he is there. Once it is closed it may go into the next one.
  IF EXISTS (SELECT 1 FROM gone JOIN kob_store.kob_locks ON kind = 5 AND number = state_id
    WHERE (is_exclusive OR object <> 'automatic') AND NOT pg_has_role(made_by, 'USAGE') AND )" +
         Presence::is_there_sql("session::oid") + R"()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'somebody else works in the state';
  END IF;
  IF NOT kob_store.kob_may_change_all() THEN
    PERFORM kob_store.kob_check_edits(ARRAY(SELECT state_id FROM gone), false, 'lost');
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
  PERFORM kob_store.kob_check_edits(ARRAY(SELECT id FROM former o LEFT JOIN present n USING (state_id),
    LATERAL (SELECT kob_store.kob_line_of(CASE WHEN n IS NULL THEN o.state_id ELSE o.parent_state_id END)
      EXCEPT SELECT kob_store.kob_line_of(n.parent_state_id)) lost (id)
    WHERE n.parent_state_id IS DISTINCT FROM o.parent_state_id), false, 'lost');
  IF EXISTS (SELECT 1 FROM former o JOIN present n USING (state_id)
    WHERE n.parent_state_id <> o.parent_state_id
      AND n.parent_state_id NOT IN (SELECT kob_store.kob_line_of(o.parent_state_id)))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'a state stays on its line';
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_move AFTER UPDATE ON kob_store.kob_states
  REFERENCING OLD TABLE AS former NEW TABLE AS present FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_move_of_states();

ALTER TABLE kob_store.kob_states ADD COLUMN made_for text[];

-- When a state gets another one behind it, what was between them has gone into it: it is for whom
-- all of that was made.
CREATE OR REPLACE FUNCTION kob_store.kob_check_state() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE problem text;
BEGIN
  IF TG_OP = 'INSERT' THEN
    NEW.made_for := ARRAY[current_user::text];
    RETURN NEW;
  END IF;
  IF (NEW.parent_state_id, NEW.closing_time) <> (OLD.parent_state_id, OLD.closing_time)
    AND NOT kob_store.kob_owns_store()
  THEN
    PERFORM kob_store.kob_hold_present();
  END IF;
  IF NEW.parent_state_id <> OLD.parent_state_id THEN
    NEW.made_for := ARRAY(SELECT r FROM unnest(OLD.made_for) r WHERE NOT EXISTS (
      SELECT 1 FROM kob_store.kob_states WHERE (r = ANY (made_for)) IS NOT TRUE AND state_id = ANY ((
        SELECT here FROM kob_store.kob_states_apart(OLD.parent_state_id, NEW.parent_state_id))::bigint[])));
  ELSIF NEW.made_for IS DISTINCT FROM OLD.made_for
    AND (current_user::text = ANY (OLD.made_for)) IS NOT TRUE
  THEN
    problem := 'only who has made a state gives it to others';
  END IF;
  IF (NEW.owner, NEW.creation_time, NEW.lineage_name)
    IS DISTINCT FROM (OLD.owner, OLD.creation_time, OLD.lineage_name)
  THEN
    problem := 'who has made a state, and when, stays as it is';
  ELSIF OLD.closing_time <> 0 AND NEW.closing_time = 0 AND (
    EXISTS (SELECT 1 FROM kob_store.kob_versions WHERE state_id = OLD.state_id)
    OR EXISTS (SELECT 1 FROM kob_store.kob_states WHERE parent_state_id = OLD.state_id))
  THEN
    problem := 'others need the state as it is';
  ELSIF OLD.closing_time = 0 AND NEW.closing_time <> 0 AND EXISTS (SELECT 1
    FROM kob_store.kob_locks WHERE kind = 5 AND number = OLD.state_id AND is_exclusive
      AND NOT pg_has_role(made_by, 'USAGE') AND )" +
         Presence::is_there_sql("session::oid") + R"()
  THEN
    problem := 'somebody else works in the state';
  END IF;
  IF problem <> '' AND NOT kob_store.kob_owns_store() THEN
    RAISE insufficient_privilege USING MESSAGE = problem;
  END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_state BEFORE INSERT OR UPDATE ON kob_store.kob_states
  FOR EACH ROW WHEN (NEW.state_id > 0) EXECUTE FUNCTION kob_store.kob_check_state();

-- Who edits in a version of somebody else has made the state for him.
CREATE OR REPLACE FUNCTION kob_store.kob_give_states(states bigint[], user_name text) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  UPDATE kob_store.kob_states SET made_for = made_for || r.name
    FROM (SELECT rolname::text AS name FROM pg_roles WHERE rolname::text IN (user_name, lower(user_name COLLATE "C"))
      ORDER BY rolname::text <> user_name LIMIT 1) r
    WHERE state_id = ANY (states) AND r.name <> ALL (made_for)
      AND current_user::text = ANY (made_for);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_check_move_of_version() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  is_default CONSTANT boolean := NEW.version_id = 1;
  has_moved CONSTANT boolean := TG_OP = 'UPDATE' AND NEW.state_id <> OLD.state_id;
  moved record;
  shown bigint := (SELECT state_id FROM kob_store.kob_versions WHERE version_id = 1);
  gained bigint[];
BEGIN
  IF has_moved THEN
    SELECT * INTO moved FROM kob_store.kob_states_apart(NEW.state_id, OLD.state_id);
    IF NOT is_default AND lower(NEW.owner COLLATE "C") <> lower(current_user COLLATE "C") THEN
      PERFORM kob_store.kob_give_states(moved.here, NEW.owner);
    END IF;
  END IF;
  IF kob_store.kob_may_change_all() THEN RETURN NULL; END IF;
  IF has_moved AND NOT )" +
         acts_for_sql("(CASE WHEN is_default THEN '' ELSE OLD.owner END)") + R"( THEN
    PERFORM kob_store.kob_check_edits(moved.there, false, 'lost');
  END IF;
  -- Else it would show what somebody is still to make.
  IF NEW.state_id <> 0 AND NOT EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = NEW.state_id)
  THEN
    RAISE SQLSTATE 'KB001' USING MESSAGE = 'kob: the state is not there any more';
  END IF;
  -- A version of his own alone he reads by views, which he may have without a right to the table.
  IF TG_OP = 'UPDATE' AND (is_default OR OLD.flags & 3 <> 0 OR NEW.flags & 3 = 0) THEN
    shown := OLD.state_id;
  END IF;
  gained := ARRAY(SELECT state_id FROM kob_store.kob_states
    WHERE state_id = ANY ((SELECT here FROM kob_store.kob_states_apart(NEW.state_id, shown))::bigint[])
      AND (NOT EXISTS (SELECT 1 FROM pg_roles
          WHERE rolname = ANY (made_for::name[]) AND pg_has_role(oid, 'USAGE'))
        OR closing_time = 0 AND NOT )" +
         acts_for_sql("owner") + R"());
  -- What others read in another version is no secret. But DEFAULT is everybody's.
  IF NOT is_default AND cardinality(gained) > 0 THEN
    gained := ARRAY(SELECT unnest(gained) EXCEPT SELECT kob_store.kob_line_of(state_id)
      FROM kob_store.kob_versions WHERE version_id <> NEW.version_id
        AND (version_id = 1 OR flags & 3 <> 0));
  END IF;
  PERFORM kob_store.kob_check_edits(gained, false,
    CASE WHEN is_default OR NEW.flags & 3 <> 0 THEN 'shown to others' ELSE 'read' END);
  RETURN NULL;
END $$;
CREATE TRIGGER kob_check_move AFTER INSERT OR UPDATE OF state_id, flags ON kob_store.kob_versions
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_move_of_version();

-- Who makes a version, a branch or a state does it in his own name, or in that of a role that he
-- has. Nobody else's is called DEFAULT, which everybody means by it.
CREATE OR REPLACE FUNCTION kob_store.kob_check_maker() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP = 'UPDATE' THEN
    IF NEW.owner = OLD.owner THEN RETURN NEW; END IF;
  END IF;
  -- "MAL" may be somebody else than mal.
  IF (lower(NEW.owner COLLATE "C") <> lower(session_user COLLATE "C") OR NEW.owner <> session_user
      AND EXISTS (SELECT 1 FROM pg_roles WHERE rolname::text = NEW.owner)) AND NOT )" +
         acts_for_sql("NEW.owner") + R"( THEN
    RAISE insufficient_privilege USING MESSAGE = 'nobody does this in the name of ' || NEW.owner ||
      CASE WHEN EXISTS (SELECT 1 FROM pg_roles WHERE rolname::text IN (NEW.owner, lower(NEW.owner COLLATE "C")))
        THEN '' ELSE ', which is no login any more: who has got another name connects again' END;
  END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_maker BEFORE INSERT OR UPDATE OF owner
  ON kob_store.kob_versions FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_maker();
-- A branch may be given to somebody else later on.
CREATE OR REPLACE TRIGGER kob_check_maker BEFORE INSERT ON kob_store.kob_branches
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_maker();
CREATE OR REPLACE TRIGGER kob_check_maker BEFORE INSERT ON kob_store.kob_states
  FOR EACH ROW WHEN (NEW.state_id > 0) EXECUTE FUNCTION kob_store.kob_check_maker();
-- Each state begins one lineage at most. Behind the greatest number of all nobody could begin another one.
ALTER TABLE kob_store.kob_states ADD CONSTRAINT kob_own_lineage CHECK (state_id < 1 OR lineage_name <= state_id);
-- Lines end at the base, which is 0. In a circle, or below it, whoever follows one would never come to an end.
ALTER TABLE kob_store.kob_states ADD CONSTRAINT kob_older_parent
  CHECK (state_id < 1 OR parent_state_id >= 0 AND parent_state_id < state_id);
ALTER TABLE kob_store.kob_versions ADD CONSTRAINT kob_is_state CHECK (state_id >= 0);
ALTER TABLE kob_store.kob_versions ADD CONSTRAINT kob_one_default CHECK (version_id = 1 OR lower(name) <> 'default');
ALTER TABLE kob_store.kob_branches ADD CONSTRAINT kob_one_default CHECK (branch_id = 0 OR lower(name) <> 'default');
)";
}

}  // namespace kob::store
