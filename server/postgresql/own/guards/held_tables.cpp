// What stays as it was looked at, until the transaction ends? Whoever acts on the answer to a
// question about a table asks one of these.
//
// kob_hold_safe() is kob_is_safe() for him: nobody gives the table an index, a trigger or a
// condition meanwhile, or its name to another one. An owner who has changed his table and not
// committed yet would else be waited for behind the look. What can't be locked is not safe; nor
// what is looked at as it was when the transaction began.
#include "own/guards/parts.h"

namespace kob::store {

std::string held_tables_sql() {
  return R"(
-- What a session remembers of names may be older than what it reads, for a moment after others have
-- changed them. A name stands for a table when both agree, and whoever could change it is kept off.
CREATE OR REPLACE FUNCTION kob_store.kob_means(name text, relation regclass) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN coalesce(to_regclass(name) = relation, false) AND EXISTS (SELECT 1 FROM pg_class c
    JOIN pg_namespace n ON n.oid = relnamespace
    WHERE c.oid = relation AND parse_ident(name) = ARRAY[nspname::text, relname::text]);
END $$;

-- Can somebody who isn't trusted give the name of a schema to another one? He has the rights of its
-- owner, and that to make schemas, maybe from another role.
CREATE OR REPLACE FUNCTION kob_store.kob_may_move(schema oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_namespace n, pg_roles r WHERE n.oid = schema
    AND pg_has_role(r.oid, nspowner, 'USAGE')
    AND has_database_privilege(r.oid, current_database(), 'CREATE') AND NOT kob_store.kob_trusts(r.oid));
END $$;

-- What lies beside a table that has got another owner, and is still the former one's: who it is, and what
-- an administrator can do. NULL when there is nothing.
CREATE OR REPLACE FUNCTION kob_store.kob_left_behind(registration bigint) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (
    WITH known AS (SELECT t.oid, t.relowner, c.oid AS beside, c.relowner AS former, c.relnamespace AS schema
        FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
        JOIN pg_class t ON t.oid = table_id JOIN pg_class c ON c.oid IN (changes_id, notes_id, history_id)
        WHERE reg_id = registration AND c.relowner <> t.relowner),
    things AS (
      SELECT format('TABLE %s', beside::regclass) AS thing, former FROM known
      UNION SELECT format('TABLE %s', c.oid::regclass), c.relowner FROM known JOIN pg_class c
        ON relnamespace = schema AND c.relowner = former AND relname = 'kob_unsettled_' || registration
      UNION SELECT format('FUNCTION %s', p.oid::regprocedure), proowner FROM known JOIN pg_proc p
        ON pronamespace = schema AND proowner = former AND pronargs = 0
          AND proname ~ ('^kob_(branch|archive|write|errand)_' || registration || '$'))
    SELECT format('what lies beside %s still belongs to %I: %s',
        known.oid::regclass, pg_get_userbyid(known.former), (SELECT string_agg(format('ALTER %s OWNER TO %I', thing,
          pg_get_userbyid(known.relowner)), '; ' ORDER BY thing DESC) FROM things))
      FROM known ORDER BY beside LIMIT 1);
END $$;

-- A table that has got another owner leaves behind, with the former one, what lies beside it. Its
-- triggers run with his rights, for what the new one has made of the table and of its entries. So
-- they write only what is still the former one's.
CREATE OR REPLACE FUNCTION kob_store.kob_check_former_owner(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE strange regclass;
BEGIN
  IF pg_trigger_depth() = 0 THEN RETURN; END IF;
  SELECT c.oid INTO strange FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
    JOIN pg_class c ON c.oid IN (table_id, changes_id, notes_id, history_id)
    WHERE reg_id = registration AND NOT kob_store.kob_trusts(relowner)
      AND NOT (c.oid = table_id AND kob_store.kob_is_bare(c.oid, false)) LIMIT 1;
  IF FOUND AND kob_store.kob_left_behind(registration) <> '' THEN
    RAISE insufficient_privilege USING MESSAGE = kob_store.kob_left_behind(registration);
  ELSIF FOUND THEN
    RAISE insufficient_privilege USING MESSAGE = format('triggers of its table would use %s with the '
      'rights of %s, to whom it doesn''t belong', strange, current_user);
  END IF;
END $$;

-- Tables are looked at by their numbers, and used by their names, which PostgreSQL looks up again
-- when it has waited for a lock. Until the transaction ends the name is that of this table. No if it
-- has become that of another one.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_name(relation regclass, how text) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  schema CONSTANT oid := (SELECT relnamespace FROM pg_class WHERE oid = relation);
  known text;
BEGIN
  -- Who can give the name of the schema to another one is kept from it, as in kob_hold_schemas().
  IF (SELECT rolsuper FROM pg_roles WHERE rolname = current_user) AND kob_store.kob_may_move(schema) THEN
    IF current_setting('transaction_read_only')::boolean THEN RETURN false; END IF;
    PERFORM 1 FROM pg_namespace WHERE oid = schema FOR KEY SHARE;
  END IF;
  known := relation;
  IF to_regclass(known) IS NULL THEN
    RETURN false;
  ELSIF (SELECT relkind FROM pg_class WHERE oid = relation) = 'S' THEN
    PERFORM pg_sequence_last_value(relation);  -- it locks one, as LOCK TABLE does not
  ELSE
    EXECUTE format('LOCK TABLE ONLY %s IN %s', known, how);
  END IF;
  RETURN kob_store.kob_means(known, relation);
EXCEPTION WHEN undefined_table OR invalid_schema_name THEN
  RETURN false;
END $$;

-- Who makes something for a table, or gives rights to it, does so by its name, too.
CREATE OR REPLACE FUNCTION kob_store.kob_keep_name(relation regclass) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_hold_name(relation, 'ACCESS SHARE MODE') THEN
    RAISE insufficient_privilege USING MESSAGE =
      format('%s has got another name meanwhile', relation);
  END IF;
END $$;

-- Who looks after tables by himself doesn't wait for others, and does it another time.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_safe(relation regclass, is_written boolean,
  waits boolean DEFAULT true)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  owner oid;
  host oid;
BEGIN
  SELECT relowner, nspowner INTO owner, host
    FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace WHERE c.oid = relation;
  IF kob_store.kob_trusts(owner) THEN
    -- Who owns the schema could drop the table, and put his own there.
    RETURN CASE WHEN is_written THEN kob_store.kob_strange_trigger(relation) IS NULL
      ELSE host = owner OR kob_store.kob_trusts(host)
        OR kob_store.kob_hold_name(relation, 'ACCESS SHARE MODE') END;
  ELSIF pg_is_in_recovery() THEN  -- where nobody can lock more
    RETURN kob_store.kob_hold_name(relation, 'ACCESS SHARE MODE')
      AND kob_store.kob_is_safe(relation, is_written);
  ELSIF NOT kob_store.kob_sees_present()
    OR NOT has_table_privilege(relation, 'UPDATE, DELETE, TRUNCATE')
    OR NOT kob_store.kob_hold_name(relation, 'SHARE UPDATE EXCLUSIVE MODE'
      || CASE WHEN waits THEN '' ELSE ' NOWAIT' END)
  THEN
    RETURN false;
  END IF;
  -- By this its owner could wake triggers that wait for kob_is_noted().
  IF is_written THEN
    PERFORM 1 FROM kob_store.kob_registry WHERE table_id = relation FOR SHARE;
  END IF;
  RETURN kob_store.kob_is_safe(relation, is_written);
EXCEPTION WHEN lock_not_available THEN
  IF waits THEN RAISE; END IF;
  RETURN false;
END $$;

-- The same for what lies beside a table. It may lack columns that another program has given the table: then it
-- gets them first, by who looks for them.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_beside_safe(beside regclass, is_written boolean) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN kob_store.kob_hold_safe(beside, is_written) OR kob_store.kob_sees_present()
    AND kob_store.kob_hold_name(beside, 'SHARE UPDATE EXCLUSIVE MODE')
    AND kob_store.kob_strange_addition(beside, is_written) IS NULL;
END $$;

-- May the server write the history of a table with versions for its owner, because somebody else has moved
-- DEFAULT? Until the transaction ends nothing of his would run there, unless everybody trusts him. He may ask
-- that himself, and would trust himself: so the owner of the store answers.
CREATE OR REPLACE FUNCTION kob_store.kob_runs_nothing(registration bigint) RETURNS boolean
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT kob_store.kob_trusts_alone(relowner) OR kob_store.kob_is_bare(table_id, false)
      AND kob_store.kob_strange_addition(changes_id, kob_store.kob_has_all_columns(reg_id) IS NOT TRUE) IS NULL
      AND kob_store.kob_strange_addition(history_id, true) IS NULL
    FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) JOIN pg_class ON oid = table_id
    WHERE reg_id = registration);
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_may_archive(registration bigint) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  tables oid[];
  schemas oid[];
  relation regclass;
BEGIN
  IF NOT kob_store.kob_sees_present() THEN RETURN false; END IF;
  SELECT ARRAY[table_id, changes_id, history_id] INTO tables
    FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) WHERE reg_id = registration;
  schemas := ARRAY(SELECT DISTINCT relnamespace FROM pg_class WHERE oid = ANY (tables) ORDER BY relnamespace);
  PERFORM kob_store.kob_hold_schemas(registration);
  IF NOT (SELECT rolsuper FROM pg_roles WHERE rolname = current_user) THEN
    PERFORM kob_store.kob_hold_schema(schema) FROM unnest(schemas) schema;
  END IF;
  FOREACH relation IN ARRAY tables LOOP
    IF NOT kob_store.kob_hold_name(relation, 'SHARE UPDATE EXCLUSIVE MODE') THEN RETURN false; END IF;
  END LOOP;
  RETURN NOT EXISTS (SELECT 1 FROM pg_class WHERE oid = ANY (tables) AND relnamespace <> ALL (schemas))
    AND kob_store.kob_runs_nothing(registration);
END $$;

-- What was asked about by its number is changed by its name. Who owns a schema could give that name
-- to another one meanwhile, with other tables in it. Only superusers can keep him from it without
-- being in each other's way, so the store's owner does it for all, when he is one: for who may change
-- the table, or does so by a view, which only matters where it is a guest.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_schemas(registration bigint) RETURNS boolean
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE caller CONSTANT name := coalesce(nullif(current_setting('role'), 'none'), session_user);
BEGIN
  IF NOT (SELECT rolsuper FROM pg_roles WHERE rolname = current_user)
    OR NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id = registration
      AND (has_table_privilege(caller, table_id, 'INSERT, UPDATE, DELETE')
        OR kob_store.kob_is_guest(registration)))
  THEN
    RETURN false;
  END IF;
  PERFORM 1 FROM pg_namespace n WHERE n.oid IN (SELECT relnamespace FROM kob_store.kob_registry
      LEFT JOIN kob_store.kob_archives USING (reg_id)
      JOIN pg_class c ON c.oid IN (table_id, changes_id, notes_id, history_id) WHERE reg_id = registration)
    FOR KEY SHARE OF n;
  RETURN true;
END $$;

-- The same for a function that writes a history: whoever owns its schema could drop it.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_writing(writing oid) RETURNS boolean
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT (SELECT rolsuper FROM pg_roles WHERE rolname = current_user) THEN RETURN false; END IF;
  PERFORM 1 FROM pg_proc WHERE oid = writing AND proname ~ '^kob_write_' FOR KEY SHARE;
  RETURN FOUND;
END $$;

-- Does a table lie in a schema of somebody who could gain by it to put others in the place of what
-- its triggers use with the rights of its owner? Or something beside it: other programs may have moved the
-- table alone.
CREATE OR REPLACE FUNCTION kob_store.kob_is_guest(registration bigint) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
    JOIN pg_class c ON c.oid IN (table_id, changes_id, notes_id, history_id)
    JOIN pg_namespace n ON n.oid = relnamespace JOIN pg_roles host ON host.oid = CASE pg_get_userbyid(nspowner) WHEN 'pg_database_owner' THEN
      (SELECT datdba FROM pg_database WHERE datname = current_database()) ELSE nspowner END
    WHERE reg_id = registration AND NOT rolsuper AND host.oid <> relowner);
END $$;
-- From here on that stays what it is, until the transaction ends.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_beside(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE beside regclass;
BEGIN
  IF NOT kob_store.kob_is_guest(registration) THEN RETURN; END IF;
  PERFORM kob_store.kob_hold_schemas(registration);
  FOR beside IN SELECT id FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
      JOIN pg_class c ON c.oid = coalesce(changes_id, table_id) JOIN pg_namespace n ON n.oid = relnamespace,
      unnest(ARRAY[changes_id, notes_id, history_id,
        to_regclass(format('%I.kob_unsettled_%s', nspname, registration))]) id
    WHERE reg_id = registration AND id IS NOT NULL
  LOOP
    IF NOT kob_store.kob_hold_name(beside, 'ACCESS SHARE MODE') THEN
      RAISE insufficient_privilege USING MESSAGE =
        format('somebody has put another table in the place of one beside %s',
          (SELECT table_id FROM kob_store.kob_registry WHERE reg_id = registration));
    END IF;
  END LOOP;
END $$;

-- Who is no superuser takes back from himself what he has never given: that changes nothing, but PostgreSQL
-- writes the entry of the schema anew, and until the transaction ends nobody else does.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_schema(schema oid) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET client_min_messages = error AS $$
DECLARE known CONSTANT text := schema::regnamespace;
BEGIN
  IF (SELECT NOT rolsuper AND r.oid <> store.nspowner FROM pg_namespace n JOIN pg_roles r ON r.oid = n.nspowner,
    pg_namespace store WHERE n.oid = schema AND store.nspname = 'kob_store')
  THEN
    EXECUTE format('REVOKE GRANT OPTION FOR USAGE ON SCHEMA %s FROM %I', known, current_user);
    IF to_regnamespace(known) IS DISTINCT FROM schema::regnamespace THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE = format('%s has got another name meanwhile', known);
    END IF;
  END IF;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_hold_names(registration bigint, users text, changes text)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_hold_schemas(registration) AND kob_store.kob_owns_store() THEN
    PERFORM kob_store.kob_hold_schema(schema) FROM (SELECT DISTINCT n.oid FROM kob_store.kob_registry
      JOIN pg_class c ON c.oid IN (table_id, changes_id) JOIN pg_namespace n ON n.oid = relnamespace
      WHERE reg_id = registration AND NOT kob_store.kob_trusts(nspowner) ORDER BY n.oid) held (schema);
  END IF;
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id = registration
    AND kob_store.kob_means(users, table_id) AND kob_store.kob_means(changes, changes_id))
  THEN
    RAISE object_not_in_prerequisite_state USING MESSAGE =
      format('%s has got another name meanwhile', users);
  END IF;
  RETURN true;
END $$;
)";
}

}  // namespace kob::store
