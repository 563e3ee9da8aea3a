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
      AND NOT kob_store.kob_trusts(grantee));
END $$;

-- Who has the right TRIGGER or REFERENCES on a table can let functions run with the rights of whoever
-- changes its rows: his own, some that come with extensions and run what they are told, all that a
-- condition calls, and what is put off until the commit behind a foreign key. It stays when the right
-- is taken back. Nobody adds any from here on until the transaction ends. To a function of the owner
-- that anybody may call he tells what to do by its arguments: it counts while he has the right, or all
-- owners who have ever let others read would need to look after their own triggers.
CREATE OR REPLACE FUNCTION kob_store.kob_strange_trigger(relation regclass) RETURNS text
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  reached oid[] := ARRAY[relation];
  further oid[] := reached;
BEGIN
  WHILE cardinality(further) > 0 LOOP  -- changes go on to tables that refer to it
    FOR i IN 1 .. cardinality(further) LOOP
      IF NOT kob_store.kob_hold_name(further[i], 'ROW EXCLUSIVE MODE') THEN
        RETURN further[i]::regclass;
      END IF;
    END LOOP;
    further := ARRAY(SELECT DISTINCT conrelid FROM pg_constraint WHERE contype = 'f' AND confrelid = ANY (reached)
      AND concat(confupdtype, confdeltype) ~ '[cnd]' AND conrelid <> ALL (reached));
    reached := reached || further;
  END LOOP;
  RETURN (SELECT min(name::text) FROM (
    SELECT tgname FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid JOIN pg_class c ON c.oid = tgrelid
      WHERE tgrelid = ANY (reached) AND NOT tgisinternal AND (NOT kob_store.kob_trusts(proowner)
        OR tgnargs > 0 AND kob_store.kob_is_for_others(p.oid) AND EXISTS (SELECT 1 FROM aclexplode(relacl)
          WHERE privilege_type = 'TRIGGER' AND NOT kob_store.kob_trusts(grantee))
        -- The types are those of the table, which is its owner's.
        OR NOT kob_store.kob_calls_nothing(regexp_replace(tgqual::text, 'type [0-9]+', '', 'g'))
        OR EXISTS (SELECT 1 FROM pg_depend WHERE classid = 'pg_proc'::regclass AND objid = p.oid
          AND deptype = 'e'))
    UNION ALL SELECT conname FROM pg_constraint JOIN pg_class c ON c.oid IN (conrelid, confrelid)
      WHERE contype = 'f' AND (conrelid = ANY (reached) OR confrelid = ANY (reached))
        AND NOT kob_store.kob_trusts(relowner))
    strange (name));
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_check_triggers(relation regclass) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  strange CONSTANT text := kob_store.kob_strange_trigger(relation);
  told regprocedure;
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
    RAISE insufficient_privilege USING MESSAGE = format('by "%s" functions of others than the owner '
      'of %s would run with the rights of this user', strange, relation);
  END IF;
END $$;

-- Whoever has a right to a function that writes a table's edits could make it a trigger of his own
-- table, whose types have casts of his: these would run with the rights of the function's owner.
CREATE OR REPLACE FUNCTION kob_store.kob_check_own_trigger(registration bigint, relation oid) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation))
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id = registration AND table_id = relation)
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of another table';
  END IF;
END $$;
-- Triggers of earlier formats call this in its place, until they are made anew: so it does all that they lack.
CREATE OR REPLACE FUNCTION kob_store.kob_check_place(registration bigint, relation oid) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_check_own_trigger(registration, relation);
  PERFORM kob_store.kob_keep_beside(registration);
END $$;

-- The functions in PL/pgSQL and SQL that conditions, defaults, indexes and triggers of a table call. Of
-- one whose columns are followed its types count, too, but no triggers. What SQL was parsed when its
-- function was made looks up no names later on.
CREATE OR REPLACE FUNCTION kob_store.kob_functions_in(relation oid, is_followed boolean) RETURNS text[]
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN ARRAY(WITH RECURSIVE used (class, id) AS (
      SELECT part.* FROM (
        SELECT 'pg_attrdef'::regclass::oid, oid FROM pg_attrdef WHERE adrelid = relation
        UNION ALL SELECT 'pg_proc'::regclass, tgfoid FROM pg_trigger
          WHERE tgrelid = relation AND NOT tgisinternal AND NOT is_followed
        UNION ALL SELECT 'pg_constraint'::regclass, oid FROM pg_constraint
          WHERE conrelid = relation AND contype = 'c'
        UNION ALL SELECT 'pg_class'::regclass, indexrelid FROM pg_index
          WHERE indrelid = relation AND concat(indexprs, indpred) <> ''
        UNION ALL SELECT 'pg_type'::regclass, atttypid FROM pg_attribute
          WHERE attrelid = relation AND attnum > 0 AND NOT attisdropped AND is_followed) part
      UNION SELECT further.* FROM used, LATERAL (
        SELECT refclassid, refobjid FROM pg_depend WHERE classid = class AND objid = used.id
          AND refclassid IN ('pg_proc'::regclass, 'pg_operator'::regclass, 'pg_type'::regclass)
        UNION ALL SELECT 'pg_constraint'::regclass, oid FROM pg_constraint
          WHERE class = 'pg_type'::regclass AND contypid = used.id) further)
    SELECT p.oid::regprocedure::text FROM used JOIN pg_proc p ON p.oid = used.id
      JOIN pg_language l ON l.oid = prolang
      WHERE class = 'pg_proc'::regclass AND lanname IN ('plpgsql', 'sql') AND prosqlbody IS NULL
        AND pronamespace NOT IN ('pg_catalog'::regnamespace, 'kob_store'::regnamespace)
      ORDER BY 1);
END $$;

-- Could others than those who are trusted have types in the session? Whoever has any could give it
-- functions at any time, also while others work with it. Temporary tables are everybody's.
CREATE OR REPLACE FUNCTION kob_store.kob_has_strange_types() RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE here CONSTANT oid := (SELECT oid FROM pg_database WHERE datname = current_database());
BEGIN
  RETURN NOT kob_store.kob_sees_present() OR EXISTS (SELECT 1 FROM (
      SELECT oid FROM pg_roles r WHERE NOT rolsuper AND EXISTS (SELECT 1 FROM pg_shdepend
        WHERE refclassid = 'pg_authid'::regclass AND refobjid = r.oid AND dbid = here AND deptype = 'o'
          AND CASE classid
            WHEN 'pg_type'::regclass THEN EXISTS (SELECT 1 FROM pg_type
              WHERE oid = objid AND NOT pg_is_other_temp_schema(typnamespace))
            WHEN 'pg_class'::regclass THEN EXISTS (SELECT 1 FROM pg_class
              WHERE oid = objid AND reltype <> 0 AND relpersistence <> 't') END OFFSET 0)
      UNION ALL SELECT proowner FROM pg_cast c JOIN pg_proc p ON p.oid = castfunc
        JOIN pg_roles r ON r.oid = proowner WHERE c.oid >= 16384 AND NOT rolsuper
      OFFSET 0) owners (id) WHERE NOT kob_store.kob_trusts(id));
END $$;

-- Has the session something temporary that a function of others could take for what it means? Such a
-- table would need the name of another one. A type may get that at any time, from another session.
CREATE OR REPLACE FUNCTION kob_store.kob_hides_names() RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN pg_my_temp_schema() <> 0 AND EXISTS (SELECT 1 FROM pg_type t LEFT JOIN pg_class c ON c.oid = typrelid
    WHERE typnamespace = pg_my_temp_schema() AND typtype <> 'b' AND NOT kob_store.kob_trusts(typowner)
      AND (coalesce(relkind, 'c') = 'c' OR EXISTS (SELECT 1 FROM pg_type other WHERE other.typname = t.typname
        AND other.oid <> t.oid AND NOT pg_is_other_temp_schema(other.typnamespace))));
END $$;

-- PL/pgSQL looks up the types of variables when somebody first calls a function in his session, by his
-- path, and they may be his. Where PostgreSQL runs it as him that is his own affair. But what lies beside
-- a table is written with the rights of its owner: there the function needs a path of its own. What is
-- temporary comes first in it, unless it stands there, behind all others; and "$user" is the owner then.
-- `functions` were found when the trigger was made.
CREATE OR REPLACE FUNCTION kob_store.kob_check_functions(registration bigint, functions text[])
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  function text;
  path text;
  declares boolean;
BEGIN
  IF pg_has_role(coalesce(nullif(current_setting('role'), 'none'), session_user)::name, current_user, 'USAGE')
  THEN
    RETURN;
  END IF;
  FOREACH function IN ARRAY functions LOOP
    SELECT (SELECT setting FROM unnest(proconfig) setting WHERE setting ~ '^search_path='),
        prosrc ~* 'declare' AND lanname = 'plpgsql' INTO path, declares
      FROM pg_proc p JOIN pg_language l ON l.oid = prolang WHERE p.oid = to_regprocedure(function);
    IF NOT FOUND THEN  -- it has got another name
      PERFORM kob_store.kob_check_functions(registration, kob_store.kob_functions_in(changes_id, false)
          || kob_store.kob_functions_in(history_id, false))
        FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
        WHERE reg_id = registration;
      RETURN;
    ELSIF (path ~ '(=|, *)pg_temp$') IS NOT TRUE AND kob_store.kob_hides_names()
      OR path IS NULL AND declares AND kob_store.kob_has_strange_types()
      OR path ~ '[$]user' AND EXISTS (SELECT 1 FROM pg_namespace
        WHERE nspname = current_user AND NOT kob_store.kob_trusts(nspowner))
    THEN
      RAISE insufficient_privilege USING MESSAGE = format('%1$s has no search path of its own that ends with '
        'pg_temp, so others could get the rights of %2$s by it. Its owner can help: ALTER FUNCTION %1$s SET '
        'search_path = pg_catalog, pg_temp', function, current_user);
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
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry JOIN pg_class c ON c.oid = table_id
    JOIN pg_proc ON pg_proc.oid = to_regprocedure(function)
      AND proowner NOT IN (relowner, (SELECT oid FROM pg_roles WHERE rolname = current_user))
    WHERE reg_id = registration)
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('%s belongs to somebody else than its table',
      function);
  END IF;
END $$;
)";
}

}  // namespace kob::store
