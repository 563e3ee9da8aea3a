// Whose functions run with whose rights, when somebody writes into a table? Those of others than
// its owner with the rights of the writer, by triggers and foreign keys; and those of the owner for
// what a caller makes them mean, where the server's triggers run as the owner.
#include "own/guards/parts.h"

namespace kob::store {

std::string called_functions_sql() {
  return R"(
-- May somebody who isn't trusted make it the function of a trigger? PostgreSQL's own do nothing by it.
CREATE OR REPLACE FUNCTION kob_store.kob_is_for_others(function oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_proc, aclexplode(coalesce(proacl, acldefault('f', proowner)))
    WHERE oid = function AND pronamespace NOT IN ('pg_catalog'::regnamespace, 'kob_store'::regnamespace)
      AND grantee <> proowner AND NOT kob_store.kob_trusts_alone(grantee));
END $$;

-- Changes of tables go on to others that refer to them.
CREATE OR REPLACE FUNCTION kob_store.kob_changed_behind(tables oid[]) RETURNS oid[]
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN ARRAY(SELECT conrelid FROM pg_constraint WHERE contype = 'f' AND confrelid = ANY (tables)
      AND concat(confupdtype, confdeltype) ~ '[cnd]' AND conrelid <> ALL (tables)
    UNION SELECT inhrelid FROM pg_inherits WHERE inhparent = ANY (tables) AND inhrelid <> ALL (tables)
    UNION SELECT refobjid FROM pg_rewrite w JOIN pg_depend ON classid = 'pg_rewrite'::regclass AND objid = w.oid
      AND refclassid = 'pg_class'::regclass JOIN pg_class c ON c.oid = refobjid
      WHERE ev_class = ANY (tables) AND relkind IN ('r', 'p', 'v', 'f') AND refobjid <> ALL (tables));
END $$;
-- What is constant in an index, and calls something, PostgreSQL computes with each new plan for the table, as whoever
-- plans: nodes without a column, from within.
CREATE OR REPLACE FUNCTION kob_store.kob_has_constant_calls(expression text) RETURNS boolean
LANGUAGE plpgsql IMMUTABLE SET search_path = pg_catalog, pg_temp SET standard_conforming_strings = on AS $$
DECLARE former text;
BEGIN
  LOOP
    IF expression ~ ('[{](FUNCEXPR|OPEXPR|DISTINCTEXPR|NULLIFEXPR|SCALARARRAYOPEXPR|COERCEVIAIO|ARRAYCOERCEEXPR|'
      'COERCETODOMAIN|MINMAXEXPR|ROWCOMPAREEXPR)[^{}]*[}]')
    THEN
      RETURN true;
    END IF;
    former := expression;
    expression := regexp_replace(expression, '[{](?!VAR )[^{}]*[}]', '', 'g');
    IF expression = former THEN RETURN false; END IF;
  END LOOP;
END $$;
-- It may also put the text of a function in SQL in the place of its call, with constants of its own.
CREATE OR REPLACE FUNCTION kob_store.kob_planned_parts(relation oid, OUT class oid, OUT part oid) RETURNS SETOF record
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY SELECT type, id FROM (
      SELECT 'pg_class'::regclass::oid, indexrelid, concat(indexprs, indpred) FROM pg_index
        WHERE indrelid = relation
      UNION ALL SELECT 'pg_statistic_ext'::regclass, oid, stxexprs::text FROM pg_statistic_ext
        WHERE stxrelid = relation) parts (type, id, expression)
    WHERE expression <> '' AND (kob_store.kob_has_constant_calls(expression)
      OR EXISTS (SELECT 1 FROM unnest(kob_store.kob_functions_of(type, id)) f JOIN pg_proc p ON p.oid = f
        JOIN pg_language l ON l.oid = prolang WHERE lanname = 'sql'));
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_computes_for_plans(relation oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM kob_store.kob_planned_parts(relation)
    WHERE NOT kob_store.kob_has_own_paths(class, part));
END $$;
-- Will nothing run when somebody asks ONLY this table for the states of edits? Conditions and types of other
-- columns don't, whatever functions they have. What the planner would compute is taken away for as long as the
-- transaction lasts: whoever asks undoes that (kob_ask_table).
CREATE OR REPLACE FUNCTION kob_store.kob_tells_states(changes regclass) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp SET lock_timeout = 1000
SET client_min_messages = warning AS $$
DECLARE change text;
BEGIN
  FOR change IN SELECT CASE WHEN class <> 'pg_class'::regclass
        THEN (SELECT format('DROP STATISTICS %I.%I', nspname, stxname) FROM pg_statistic_ext
          JOIN pg_namespace n ON n.oid = stxnamespace WHERE pg_statistic_ext.oid = part)
      ELSE coalesce((SELECT format('ALTER TABLE %s DROP CONSTRAINT %I', changes, conname) FROM pg_constraint
          WHERE conindid = part AND conrelid = changes), format('DROP INDEX %s', part::regclass)) END
    FROM kob_store.kob_planned_parts(changes)
  LOOP
    EXECUTE change || ' CASCADE';
  END LOOP;
  RETURN (SELECT relkind = 'r' AND NOT row_security_active(oid) FROM pg_class WHERE oid = changes)
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_planned_parts(changes));
EXCEPTION WHEN lock_not_available OR object_in_use THEN
  RETURN false;
END $$;

-- May others have made triggers of this table? Those of a table that one's own leads to are its owner's.
CREATE OR REPLACE FUNCTION kob_store.kob_has_other_makers(relation oid, owner oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM (
      SELECT relowner FROM pg_class WHERE oid = relation
      UNION SELECT grantee FROM pg_class, aclexplode(relacl) WHERE oid = relation AND privilege_type = 'TRIGGER')
      makers (maker) WHERE maker <> owner AND NOT kob_store.kob_trusts_alone(maker));
END $$;

-- Does it come with PostgreSQL or an extension, and may run what it is told, as query_to_xml() does? Whoever made
-- a trigger could have told it.
CREATE OR REPLACE FUNCTION kob_store.kob_does_as_told(function oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_proc WHERE oid = function
    AND (pronamespace = 'pg_catalog'::regnamespace OR proname NOT IN ('moddatetime', 'insert_username')
      AND EXISTS (SELECT 1 FROM pg_depend WHERE classid = 'pg_proc'::regclass AND objid = function AND deptype = 'e'))
    AND NOT kob_store.kob_is_harmless(function));
END $$;

-- Who has the right TRIGGER or REFERENCES on a table can let functions run with the rights of whoever
-- changes its rows: his own, some that come with extensions and run what they are told, all that a
-- condition calls, and what is put off until the commit behind a foreign key. It stays when the right
-- is taken back. Nobody adds any from here on until the transaction ends.
--
-- To a function of the owner that anybody may call he tells what to do by its arguments, and one of a
-- group each member can write. In a table of users such things count while others may make triggers
-- there, or all owners who have ever let others read would need to look after their own. What lies beside
-- one is written as its owner, at anybody's command: there they always count.
CREATE OR REPLACE FUNCTION kob_store.kob_strange_trigger(relation regclass) RETURNS text
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  owner CONSTANT oid := (SELECT relowner FROM pg_class WHERE oid = relation);
  is_beside CONSTANT boolean :=
    NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE table_id = relation);
  -- One's own keys lead where each row of one's own goes anyway.
  has_own_keys CONSTANT boolean := NOT is_beside AND kob_store.kob_trusts_alone(owner)
    AND kob_store.kob_is_caller_trusted();
  reached oid[] := ARRAY[relation];
  further oid[] := reached;
BEGIN
  WHILE cardinality(further) > 0 LOOP
    FOR i IN 1 .. cardinality(further) LOOP
      IF NOT kob_store.kob_hold_name(further[i], 'ROW EXCLUSIVE MODE') THEN
        RETURN further[i]::regclass;
      END IF;
    END LOOP;
    further := kob_store.kob_changed_behind(reached);
    reached := reached || further;
  END LOOP;
  RETURN (SELECT min(name::text) FROM (
    SELECT tgname FROM pg_trigger t JOIN pg_proc p ON p.oid = tgfoid JOIN pg_class c ON c.oid = tgrelid
      WHERE tgrelid = ANY (reached) AND NOT tgisinternal AND (NOT kob_store.kob_trusts(proowner)
        -- Of what its condition calls, PostgreSQL notes all that is not its own.
        OR EXISTS (SELECT 1 FROM pg_depend WHERE classid = 'pg_trigger'::regclass AND objid = t.oid
          AND NOT kob_store.kob_trusts(CASE refclassid
            WHEN 'pg_proc'::regclass THEN (SELECT f.proowner FROM pg_proc f WHERE f.oid = refobjid)
            WHEN 'pg_operator'::regclass THEN (SELECT oprowner FROM pg_operator WHERE oid = refobjid)
            WHEN 'pg_type'::regclass THEN (SELECT typowner FROM pg_type WHERE oid = refobjid)
            ELSE c.relowner END))
        OR kob_store.kob_does_as_told(p.oid) AND p.pronamespace <> 'pg_catalog'::regnamespace
        OR EXISTS (SELECT 1 FROM regexp_matches(tgqual::text, 'funcid ([0-9]+)', 'g') part
          WHERE kob_store.kob_does_as_told(part[1]::oid))
        OR (tgnargs > 0 AND kob_store.kob_is_for_others(p.oid)
          OR proowner <> owner AND NOT kob_store.kob_trusts_alone(proowner)
          -- The types are those of the table, which is its owner's.
          OR NOT kob_store.kob_calls_nothing(regexp_replace(tgqual::text, 'type [0-9]+', '', 'g')))
          AND (is_beside OR kob_store.kob_has_other_makers(c.oid, owner)))
    UNION ALL SELECT conname FROM pg_constraint JOIN pg_class c ON c.oid IN (conrelid, confrelid)
      WHERE contype = 'f' AND (conrelid = ANY (reached) OR confrelid = ANY (reached))
        AND (NOT kob_store.kob_trusts(relowner)
          OR is_beside AND relowner <> owner AND NOT kob_store.kob_trusts_alone(relowner))
        AND NOT (has_own_keys AND conrelid = relation))
    strange (name));
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_check_triggers(relation regclass) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  strange CONSTANT text := kob_store.kob_strange_trigger(relation);
  told regprocedure;
  cure text;
BEGIN
  IF strange <> '' THEN
    SELECT tgfoid INTO told FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid
      WHERE tgrelid = relation AND tgname = strange AND tgnargs > 0 AND kob_store.kob_trusts(proowner)
        AND kob_store.kob_is_for_others(p.oid);
    IF FOUND THEN
      RAISE insufficient_privilege USING MESSAGE = format('others may have given %s the trigger "%s" with '
        'arguments of theirs. If it is the owner''s: REVOKE TRIGGER ON %s FROM them, or REVOKE EXECUTE ON '
        'FUNCTION %s FROM PUBLIC', relation, strange, relation, told);
    END IF;
    -- A member of the group that owns the table may have written it for all of them.
    SELECT format('. If it is no trap: ALTER FUNCTION %s OWNER TO %I', p.oid::regprocedure, pg_get_userbyid(relowner))
      INTO cure FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid JOIN pg_class c ON c.oid = tgrelid
      WHERE tgrelid = relation AND tgname = strange AND NOT kob_store.kob_trusts(proowner);
    RAISE insufficient_privilege USING MESSAGE = format('by "%s" functions of others than the owner '
      'of %s would run with the rights of this user%s', strange, relation, cure);
  END IF;
END $$;

-- Whoever has a right to a function that writes a table's edits could make it a trigger of his own
-- table, whose types have casts of his: these would run with the rights of the function's owner.
--
-- False for a table that has come here from another store, without its entries: its triggers have nothing to
-- do, and its number is that of another table, or will be.
CREATE OR REPLACE FUNCTION kob_store.kob_check_own_trigger(registration bigint, relation oid) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id = registration AND table_id = relation) THEN
    RETURN true;
  ELSIF NOT kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation)) THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of another table';
  END IF;
  RETURN (SELECT relname IN ('kob_unsettled_' || registration, 'kob_changed_' || registration)
    FROM pg_class WHERE oid = relation);
END $$;

-- What is written beside a table is written with the rights of its owner, whoever changes a row. A function
-- in PL/pgSQL or SQL that runs there means what the session has under its names: by the path, in which what is
-- temporary comes first unless it stands there, or by what somebody has called before. So it has a path of
-- its own, which ends with pg_temp, and makes nothing temporary. PostgreSQL leaves out schemas that the caller may
-- not use, and names would be looked up behind them: so all may use each. What SQL was parsed when its function
-- was made looks up no names later on. And it belongs to the owner or a superuser: anybody else could write it anew,
-- and then change a row.
CREATE OR REPLACE FUNCTION kob_store.kob_has_own_path(function oid, owner oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_proc WHERE oid = function
    AND proowner IN (SELECT r.oid FROM pg_roles r WHERE rolsuper OR r.oid = owner
      OR r.oid = (SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store'))
    AND (prosqlbody IS NOT NULL
    OR prosrc !~* 'temp(orary)?[[:space:]]+(table|view|sequence)|pg_temp' AND EXISTS (SELECT 1
      FROM unnest(proconfig) setting WHERE setting ~ '^search_path=(.*, *)?pg_temp$' AND NOT EXISTS (SELECT 1
        -- Of a name with a comma in it no part is the name of a schema.
        FROM regexp_split_to_table(substring(setting FROM '=(.*), *pg_temp$'), ', *') name
        WHERE NOT EXISTS (SELECT 1 FROM pg_namespace
          WHERE quote_ident(nspname) = name AND nspname <> '$user' AND has_schema_privilege('public', pg_namespace.oid, 'USAGE'))))));
END $$;

-- The functions that a part of a table leads to, such as an index or a trigger, by all that PostgreSQL has noted
-- of it, but to no other table. Those that they call by themselves stand in their texts, and nobody knows them.
CREATE OR REPLACE FUNCTION kob_store.kob_functions_of(class oid, part oid) RETURNS oid[]
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN ARRAY(WITH RECURSIVE used (type, id) AS (
      SELECT class, part
      UNION SELECT further.* FROM used, LATERAL (
        SELECT refclassid, refobjid FROM pg_depend WHERE classid = type AND objid = id AND deptype <> 'e'
          AND NOT (refclassid = 'pg_class'::regclass
            AND (SELECT relkind NOT IN ('c', 'v') FROM pg_class WHERE oid = refobjid))
        UNION ALL SELECT classid, objid FROM pg_depend
          WHERE refclassid = type AND refobjid = id AND deptype IN ('a', 'i')
        -- Values are compared by what their types bring with them, as ranges do. What a domain asks of them it
        -- has asked before.
        UNION ALL SELECT 'pg_type'::regclass, coalesce(nullif(typbasetype, 0), t.oid) FROM pg_depend
          JOIN pg_attribute ON attrelid = refobjid AND attnum = refobjsubid JOIN pg_type t ON t.oid = atttypid
          WHERE classid = type AND objid = id AND refclassid = 'pg_class'::regclass AND refobjsubid > 0
        UNION ALL SELECT 'pg_opclass'::regclass, o.oid FROM pg_opclass o JOIN pg_am a ON a.oid = opcmethod
          WHERE type = 'pg_type'::regclass AND opcintype = id AND opcdefault AND amname IN ('btree', 'hash')
        -- The planner may put them in its place.
        UNION ALL SELECT type, other FROM pg_operator o, unnest(ARRAY[oprcom, oprnegate]::oid[]) other
          WHERE type = 'pg_operator'::regclass AND o.oid = id AND other <> 0) further)
    SELECT id FROM used JOIN pg_proc p ON p.oid = id JOIN pg_language l ON l.oid = prolang
      WHERE type = 'pg_proc'::regclass AND lanname NOT IN ('internal', 'c')
        AND pronamespace NOT IN ('pg_catalog'::regnamespace, 'kob_store'::regnamespace));
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_has_own_paths(class oid, part oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN NOT EXISTS (SELECT 1 FROM unnest(kob_store.kob_functions_of(class, part)) id
    WHERE NOT kob_store.kob_has_own_path(id, (SELECT relowner FROM pg_class WHERE oid = CASE class
      WHEN 'pg_constraint'::regclass THEN (SELECT conrelid FROM pg_constraint WHERE oid = part) ELSE part END)));
END $$;

-- The types of a table's columns, and those that they are made of.
CREATE OR REPLACE FUNCTION kob_store.kob_types_in(relation oid) RETURNS oid[]
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN ARRAY(WITH RECURSIVE used (id) AS (
      SELECT atttypid FROM pg_attribute WHERE attrelid = relation AND attnum > 0 AND NOT attisdropped
      UNION SELECT further FROM used JOIN pg_type t ON t.oid = id, unnest(ARRAY[typbasetype, typelem]) further
        WHERE further <> 0)
    SELECT id FROM used);
END $$;

-- Those that run in the history of a table and in the edits of its branches; `is_followed`: or as these get the
-- columns of the table. Editors of versions write edits as themselves, and what is written for others in
-- those of branches needs no defaults.
CREATE OR REPLACE FUNCTION kob_store.kob_functions_beside(registration bigint, is_followed boolean)
RETURNS oid[] LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  shared oid;
  entries oid;
  history oid;
  written oid[];
  further oid[];
BEGIN
  SELECT table_id, c.oid, history_id INTO shared, entries, history
    FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
    LEFT JOIN pg_class c ON c.oid = changes_id AND relname = 'kob_b' || reg_id WHERE reg_id = registration;
  written := array_remove(ARRAY[entries, history], NULL);
  LOOP
    further := kob_store.kob_changed_behind(written);
    EXIT WHEN further = '{}';
    written := written || further;
  END LOOP;
  RETURN ARRAY(SELECT DISTINCT id FROM (
      SELECT classid, objid FROM pg_depend
        WHERE refclassid = 'pg_class'::regclass AND refobjid = ANY (written) AND deptype IN ('a', 'i')
          AND NOT (classid = 'pg_attrdef'::regclass AND refobjid = entries AND EXISTS (SELECT 1
            FROM pg_attribute WHERE attrelid = refobjid AND attnum = refobjsubid AND attgenerated = ''))
      -- Computed columns depended on functions by themselves before PostgreSQL 15.
      UNION SELECT refclassid, refobjid FROM pg_depend WHERE classid = 'pg_class'::regclass
        AND objid = ANY (written) AND objsubid > 0 AND deptype = 'a' AND refclassid <> classid
      -- The history is written from the table's rows.
      UNION SELECT 'pg_class'::regclass, indexrelid FROM pg_index WHERE indrelid = shared
        AND (is_followed OR history IS NOT NULL) AND kob_store.kob_has_constant_calls(concat(indexprs, indpred))
      UNION SELECT 'pg_attrdef'::regclass, oid FROM pg_attrdef WHERE adrelid = shared AND is_followed
      UNION SELECT 'pg_type'::regclass, atttypid FROM pg_attribute
        WHERE attrelid = shared AND attnum > 0 AND NOT attisdropped AND is_followed
      -- Former values may get the type of any column by a cast.
      UNION SELECT 'pg_proc'::regclass, castfunc FROM pg_cast WHERE is_followed AND castfunc <> 0
        AND castsource = ANY (kob_store.kob_types_in(entries) || kob_store.kob_types_in(history))
        AND casttarget = ANY (kob_store.kob_types_in(shared))) parts (class, part),
    unnest(kob_store.kob_functions_of(class, part)) id ORDER BY id);
END $$;

-- UNLISTEN does nothing, but PostgreSQL refuses it where it runs functions of a table's owner by itself, as in
-- ANALYZE: then the session is that of somebody whom they only use.
CREATE OR REPLACE FUNCTION kob_store.kob_is_caller_trusted() RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT pg_has_role(coalesce(nullif(current_setting('role'), 'none'), session_user)::name, current_user, 'USAGE')
  THEN
    RETURN false;
  END IF;
  UNLISTEN kob_nothing;
  RETURN true;
EXCEPTION WHEN insufficient_privilege OR feature_not_supported THEN
  RETURN false;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_check_paths(registration bigint, is_followed boolean) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  function regprocedure;
  writer oid;
BEGIN
  IF kob_store.kob_is_caller_trusted() THEN RETURN; END IF;
  SELECT id, proowner INTO function, writer
    FROM unnest(kob_store.kob_functions_beside(registration, is_followed)) id JOIN pg_proc ON oid = id
    WHERE NOT kob_store.kob_has_own_path(id, to_regrole(quote_ident(current_user))) LIMIT 1;
  IF FOUND AND NOT kob_store.kob_trusts_alone(writer) THEN
    RAISE insufficient_privilege USING MESSAGE = format('%1$s belongs to %2$s, who could get the rights of %3$I by '
      'it: ALTER FUNCTION %1$s OWNER TO %3$I', function, pg_get_userbyid(writer), current_user);
  ELSIF FOUND THEN
    RAISE insufficient_privilege USING MESSAGE = format('%1$s has no search path of its own, of schemas '
      'that everybody may use and pg_temp at the end, or makes something temporary, so others could get the rights '
      'of %2$s by it. Its owner can help: '
      'ALTER FUNCTION %1$s SET search_path = pg_catalog, pg_temp', function, current_user);
  END IF;
END $$;
-- The same at each edit, where to find the functions would take ten times as long as the edit: `functions`
-- were there when the trigger was made. One that isn't has got another name.
CREATE OR REPLACE FUNCTION kob_store.kob_check_functions(registration bigint, functions text[]) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE function text;
BEGIN
  IF kob_store.kob_is_caller_trusted() THEN RETURN; END IF;
  FOREACH function IN ARRAY functions LOOP
    IF NOT kob_store.kob_has_own_path(to_regprocedure(function), to_regrole(quote_ident(current_user))) THEN
      PERFORM kob_store.kob_check_paths(registration, false);
      RETURN;
    END IF;
  END LOOP;
END $$;
)";
}

std::string functions_beside_sql() {
  return R"(
-- What the server has made beside a table lies in its schema, where others may have been first with
-- a function of that name. That would stay theirs.
CREATE OR REPLACE FUNCTION kob_store.kob_check_function(registration bigint, function text)
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE other oid;
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry JOIN pg_class c ON c.oid = table_id
    JOIN pg_proc ON pg_proc.oid = to_regprocedure(function)
      AND proowner NOT IN (relowner, (SELECT oid FROM pg_roles WHERE rolname = current_user))
    WHERE reg_id = registration)
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('%s belongs to somebody else than its table',
      function);
  END IF;
  -- By default privileges others may have it from the beginning.
  FOR other IN SELECT DISTINCT grantee FROM pg_proc, aclexplode(proacl)
    WHERE pg_proc.oid = to_regprocedure(function) AND grantee NOT IN (0, proowner)
  LOOP
    EXECUTE format('REVOKE ALL ON FUNCTION %s FROM %I CASCADE', function, pg_get_userbyid(other));
  END LOOP;
END $$;
)";
}

}  // namespace kob::store
