// Has a table edits in some states, or in a branch? And does a command that changes these have to
// change the table, too? To look is to read what belongs to somebody else.
#include "own/guards/guards.h"
#include "own/guards/parts.h"

namespace kob::store {

// Answers have three values, which callers must keep apart: a filled array is what was found, '{}'
// means that there is nothing, and NULL that nobody could tell. RAISE with KB000 is the normal way
// out of kob_ask_table: leaving by an exception undoes the block and releases the locks taken in
// it, while the variable answer keeps its value. A plain RETURN there would hold them until the
// transaction ends. Where the checks before the question fail, answer is still NULL. An empty
// result becomes '{}' only if kob_sees_rows agrees, since rows that are hidden look like none.
std::string asked_tables_sql() {
  // kob_has_changes picks its condition by the name of the edits: for kob_b with the
  // registration's number, {10,19} is a range from 10 to 19, otherwise a list of two states. The
  // condition goes through format in kob_ask_table, so %2$s must stay as it is here. An unknown
  // answer stays NULL, as cardinality(NULL) > 0 is NULL. kob_all_changes lists each state from 0
  // up once, but of the negative ones in its range just the least: 3, 3, 5, -7 and -9 give 3, 5
  // and -9. It works out the caller from the role, because under SECURITY DEFINER current_user is
  // the owner.
  return R"(
-- Numbers from a table. The question is a form: %s is the table, and %2$s are the numbers given. NULL when nobody can know them without running
-- what is in it. Nothing stays locked, or whoever asks could keep its owner from altering it.
CREATE OR REPLACE FUNCTION kob_store.kob_ask_table(relation regclass, question text,
  numbers bigint[], is_of_states boolean DEFAULT false)
RETURNS bigint[] LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp
SET constraint_exclusion = off AS $$  -- or the planner would compute conditions
DECLARE
  asked text;
  answer bigint[];
  is_safe boolean;
BEGIN
  IF is_of_states AND NOT EXISTS (SELECT 1 FROM pg_attribute
    WHERE attrelid = relation AND attname = 'kob_state' AND atttypid = 20)
  THEN
    RETURN '{}';  -- nobody has any edits there
  END IF;
  is_safe := kob_store.kob_hold_safe(relation, false) OR is_of_states AND kob_store.kob_sees_present()
    AND NOT pg_is_in_recovery() AND kob_store.kob_hold_name(relation, 'SHARE UPDATE EXCLUSIVE MODE')
    AND kob_store.kob_tells_states(relation);
  IF is_safe AND (kob_store.kob_is_caller_trusted() OR NOT kob_store.kob_computes_for_plans(relation))
  THEN
    asked := format(question, relation, format('%L::bigint[]', numbers));
    IF kob_store.kob_needs_errand(relation)
      -- He may have taken his own rights away.
      AND has_table_privilege((SELECT relowner FROM pg_class WHERE oid = relation), relation, 'SELECT')
    THEN
      answer := kob_store.kob_run_errand(relation, asked, '{}', '', true);
    ELSE
      EXECUTE asked INTO answer;
    END IF;
    answer := CASE WHEN kob_store.kob_sees_rows(relation) THEN coalesce(answer, '{}') END;
  END IF;
  RAISE SQLSTATE 'KB000';
EXCEPTION
  WHEN SQLSTATE 'KB000' THEN RETURN answer;
  WHEN insufficient_privilege OR read_only_sql_transaction THEN RETURN NULL;
  WHEN query_canceled THEN PERFORM kob_store.kob_tell_slow(relation);
END $$;

-- Has the table edits in these states, or in a branch between two of them? The owner of the store
-- has the right to look (kob_share_rights).
CREATE OR REPLACE FUNCTION kob_store.kob_has_changes(registration bigint, states bigint[])
RETURNS boolean LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  changes regclass;
  chosen text;
BEGIN
  SELECT changes_id, CASE relname WHEN 'kob_b' || reg_id THEN 'BETWEEN (%2$s)[1] AND (%2$s)[2]'
      ELSE '= ANY (%2$s)' END INTO changes, chosen
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  IF NOT FOUND OR cardinality(states) = 0
    -- Most have none, and to look into the table takes a hundred times as long.
    OR chosen LIKE '=%' AND kob_store.kob_sees_present()
      AND registration NOT IN (SELECT kob_store.kob_tables_edited_in(states))
  THEN
    RETURN false;
  END IF;
  RETURN cardinality(kob_store.kob_ask_table(changes,
    'SELECT ARRAY[1] FROM ONLY %s WHERE kob_state ' || chosen || ' LIMIT 1', states, true)) > 0;
END $$;

-- Those of these states that have changed a table with versions. Nobody has to read it to leave them alone.
CREATE OR REPLACE FUNCTION kob_store.kob_changed_in(registration bigint, states bigint[]) RETURNS bigint[]
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT kob_store.kob_ask_table(changes_id, 'SELECT array_agg(DISTINCT kob_state) FROM ONLY %s '
      'WHERE kob_state = ANY (%2$s)', states, true)
    FROM kob_store.kob_registry WHERE reg_id = registration);
END $$;

-- The states that have changed a table; or the edits of branches, and the last change of the default
-- one. Only for who may read it.
CREATE OR REPLACE FUNCTION kob_store.kob_all_changes(registration bigint) RETURNS bigint[]
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE caller CONSTANT name := coalesce(nullif(current_setting('role'), 'none'), session_user);
BEGIN
  RETURN (SELECT kob_store.kob_ask_table(changes_id, 'SELECT array_agg(state) FROM ('
      'SELECT DISTINCT kob_state FROM ONLY %1$s WHERE kob_state >= 0 UNION ALL '
      'SELECT min(kob_state) FROM ONLY %1$s WHERE kob_state < 0 '
      'AND kob_state > -4611686018427387904 HAVING min(kob_state) < 0) changed (state)', NULL)
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id
    WHERE reg_id = registration AND )" +
         may_use_sql("changes_id", {"'SELECT'"}, "caller") + R"();
END $$;
)";
}

// kob_concerns takes the short way first: who may change both tables, trusts their owners and
// passes the trigger check gets true without a look for edits. A refusal by the trigger check is
// kept in strange and raised only if edits may be there, so that a table without any stops nobody.
// For branches the number is in the upper bits: 5497558138883 >> 40 is 5. The test is "= false" on
// purpose: NULL from kob_has_changes, nobody knows, goes on to the refusals below as if there were
// edits. A registration without a table of edits ends there with false.
std::string concerned_tables_sql() {
  // kob_has_named gives true or raises, but has no false: with names {a,b} and edits that have
  // just a, EXCEPT leaves b and the statement must not be run. Who lacks the owner's rights is
  // told who must connect; who has them is told to try again. kob_test_put_off sets constraints to
  // IMMEDIATE, which tests at once all that the transaction has put off, then to DEFERRED again,
  // so that later rows can wait as before. A failure keeps its SQLSTATE but gets a message that
  // names the table and its owner. The LEFT JOIN keeps tables that have no history.
  return R"(
-- Does a command that changes states, or a branch, have to change the table, too? It may have to,
-- and the user not be allowed to, or not want to run what is in it: then the command fails.
CREATE OR REPLACE FUNCTION kob_store.kob_concerns(registration bigint, states bigint[])
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  users regclass;
  changes regclass;
  may_change boolean;
  has_branches boolean;
  strange text;
BEGIN
  SELECT table_id, changes_id, has_table_privilege(changes_id, 'DELETE') AND )" +
         may_use_sql("table_id", {"'INSERT, UPDATE, DELETE'"}) +
         R"(, relname = 'kob_b' || reg_id
    INTO users, changes, may_change, has_branches
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  -- A table that has got another owner leaves behind, with the former one, what lies beside it.
  IF may_change AND (SELECT bool_and(kob_store.kob_trusts(relowner)) FROM pg_class
    WHERE oid IN (users, changes))
  THEN
    BEGIN
      PERFORM kob_store.kob_check_triggers(users), kob_store.kob_check_triggers(changes);
      RETURN true;
    EXCEPTION WHEN insufficient_privilege THEN
      strange := SQLERRM;
    END;
  END IF;
  IF has_branches AND NOT EXISTS (SELECT 1 FROM kob_store.kob_edited_tables
      WHERE reg_id = registration AND branch_id = states[1] >> 40)
  THEN
    RETURN false;  -- whatever the owner of the table has put there
  ELSIF kob_store.kob_has_changes(registration, states) = false THEN
    RETURN false;
  ELSIF strange <> '' THEN
    RAISE insufficient_privilege USING MESSAGE = strange;
  ELSIF NOT kob_store.kob_is_as_made(changes) THEN
    RAISE SQLSTATE 'KB008' USING MESSAGE = format('columns of %s were changed by SQL, and its versions or '
      'branches still have the former ones: its owner must connect once', users);
  ELSIF NOT may_change THEN
    RAISE insufficient_privilege USING MESSAGE = concat(format('there are edits of %s, which this user may '
      'not change', users), ', since ' || kob_store.kob_left_behind(registration));
  ELSIF NOT (kob_store.kob_hold_safe(changes, true)
    AND kob_store.kob_hold_safe(users, NOT has_branches))
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('there are edits of %s, whose owner has given it '
      '%s: functions could run by that with the rights of this user', users,
      coalesce(kob_store.kob_strange_part(changes, true),
        kob_store.kob_strange_part(users, NOT has_branches), 'functions'));
  END IF;
  RETURN true;
END $$;

-- Do the edits have the columns that a statement is about to name? A name that they lack would call a
-- function with the row. From here on nobody changes them (kob_concerns).
CREATE OR REPLACE FUNCTION kob_store.kob_has_named(registration bigint, names text[]) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  users regclass;
  owner oid;
BEGIN
  SELECT table_id, relowner INTO users, owner FROM kob_store.kob_registry JOIN pg_class ON oid = table_id
    WHERE reg_id = registration
    AND EXISTS (SELECT unnest(names) EXCEPT SELECT attname::text FROM pg_attribute
      WHERE attrelid = changes_id AND attnum > 0 AND NOT attisdropped);
  IF NOT FOUND THEN RETURN true; END IF;
  IF NOT pg_has_role(owner, 'USAGE') THEN
    RAISE SQLSTATE 'KB008' USING MESSAGE = format('columns of %s were changed by SQL, and its versions or '
      'branches still have the former ones: %s must connect once', users, pg_get_userbyid(owner));
  END IF;
  RAISE object_not_in_prerequisite_state USING MESSAGE =
    format('columns of %s were changed by SQL just now: try again', users);
END $$;

-- What the owner of a table has put off until the commit is tested now, for the table, its edits and its
-- history: then it keeps nobody from all else that his transaction does.
CREATE OR REPLACE FUNCTION kob_store.kob_test_put_off(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  relation regclass;
  owner name;
  put_off text;
BEGIN
  FOR relation, owner, put_off IN
    SELECT c.oid, pg_get_userbyid(relowner), string_agg(format('%I.%I', nspname, conname), ', ')
      FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
      JOIN pg_class c ON c.oid IN (table_id, changes_id, history_id)
      JOIN pg_constraint ON conrelid = c.oid AND condeferred AND contype IN ('u', 'p', 'x', 'f')
      JOIN pg_namespace n ON n.oid = connamespace WHERE reg_id = registration GROUP BY c.oid
  LOOP
    BEGIN
      EXECUTE format('SET CONSTRAINTS %s IMMEDIATE', put_off);
      EXECUTE format('SET CONSTRAINTS %s DEFERRED', put_off);
    EXCEPTION WHEN integrity_constraint_violation OR wrong_object_type THEN
      RAISE EXCEPTION USING ERRCODE = SQLSTATE,
        MESSAGE = format('%s, which belongs to %s, refuses its rows: %s', relation, owner, SQLERRM);
    END;
  END LOOP;
END $$;
)";
}

}  // namespace kob::store
