#include "own/session/guards.h"

#include "own/database/table_path.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/entry_rights.h"
#include "own/session/makers.h"
#include "own/session/presence.h"
#include "own/tables/privileges.h"
#include "own/versions/branch_tables.h"
#include "own/versions/history_sql.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {
namespace {

// --- Tables of others ---------------------------------------------------------------------------

// kob_trusts(): can a role do nothing by its functions that it could not do anyway? A superuser
// trusts superusers only. Members of a role trust each other.
//
// kob_is_safe(): its owner is trusted, or the table is bare, which means that there is nothing in
// it that would run. All that it may have stands in a list. Nobody can know everything that
// PostgreSQL calls by itself: so a superuser, who has most to lose, works there by errands, too
// (errands.h). What isn't there may call anything: among functions that anybody may use, also those
// of superusers that say they always give the same, some read what a text names, or run it, such as
// query_to_xml() and standardize_address() of address_standardizer. So triggers call what the
// server gives to tables of users, and nothing else. One that waits for kob_is_noted() stays silent
// while the table has states: whoever writes into it then has one of his own. Edits and histories
// are written without. Foreign keys lead to other tables, whose owner may put off what he has to do
// there until the commit: that runs as whoever commits, even where all before it ran as the owner.
//
// kob_hold_safe(): the same, until the transaction ends: nobody gives the table an index, a trigger
// or a condition meanwhile, or its name to another one. Whoever acts on the answer asks this one.
// An owner who has changed his table and not committed yet would else be waited for behind the
// look. What can't be locked is not safe; nor what is looked at as it was when the transaction
// began.
constexpr char kSafety[] = R"(
-- At "repeatable read" and "serializable" a transaction looks at what was there when it began: it
-- can't tell what others have done since.
CREATE OR REPLACE FUNCTION kob_store.kob_sees_present() RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN current_setting('transaction_isolation') LIKE 'read %';
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_trusts(role oid) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_roles r, pg_roles me WHERE r.oid = role
    AND me.rolname = current_user AND (r.rolsuper OR r.oid = me.oid
      OR r.oid = (SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store')
      OR (NOT me.rolsuper AND pg_has_role(r.oid, 'USAGE'))));
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_is_noted(registration bigint) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN NOT EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id = registration AND changes_id IS NOT NULL)
    OR NOT EXISTS (SELECT 1 FROM kob_store.kob_states);
END $$;

-- Types whose values nobody's function computes, but for PostgreSQL's own and those of who is trusted: no
-- domains, rows of tables, or arrays of them.
CREATE OR REPLACE FUNCTION kob_store.kob_is_plain(type oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT bool_and(t.typtype IN ('b', 'e', 'r', 'm')
      AND (t.typnamespace = 'pg_catalog'::regnamespace OR kob_store.kob_trusts(t.typowner)))
    FROM pg_type own JOIN pg_type t ON t.oid = own.oid OR own.typcategory = 'A' AND t.oid = own.typelem
    WHERE own.oid = type);
END $$;

-- What of a type of others could run while its values are copied: nothing in most enums and rows of
-- plain columns. Values are never cast there, nor compared but by their bytes, whatever the owner makes
-- for the type meanwhile. What he has made already tells that he wants it to run.
CREATE OR REPLACE FUNCTION kob_store.kob_strange_type(type oid) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  t pg_catalog.pg_type;
  strange text;
BEGIN
  IF kob_store.kob_is_plain(type) THEN RETURN NULL; END IF;
  SELECT * INTO t FROM pg_type WHERE oid = type;
  IF NOT (t.typtype = 'e' OR t.typinput = 'array_in'::regproc
    OR EXISTS (SELECT 1 FROM pg_class WHERE oid = t.typrelid AND relkind = 'c'))
  THEN
    RETURN format('the type %s', type::regtype);
  END IF;
  SELECT format('the cast from %s to %s', castsource::regtype, casttarget::regtype) INTO strange
    FROM pg_cast WHERE type IN (castsource, casttarget) AND castfunc <> 0 LIMIT 1;
  IF NOT FOUND THEN
    SELECT format('the operator class "%s"', opcname) INTO strange FROM pg_opclass WHERE opcintype = type LIMIT 1;
  END IF;
  IF NOT FOUND THEN
    SELECT name INTO strange FROM (
        SELECT t.typelem AS part WHERE t.typinput = 'array_in'::regproc
        UNION ALL SELECT atttypid FROM pg_attribute
          WHERE attrelid = t.typrelid AND attnum > 0 AND NOT attisdropped) parts,
      kob_store.kob_strange_type(part) name WHERE name <> '' LIMIT 1;
  END IF;
  RETURN strange;
END $$;

-- The texts of expressions are read anew where they are copied, and a cast in them may mean another
-- function by then. Those with enums of others, or arrays of these, have none when they call nothing but
-- operators. A row in them would be read by the types that its columns have by then.
CREATE OR REPLACE FUNCTION kob_store.kob_may_name(type oid, expression text) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN kob_store.kob_is_plain(type) OR strpos(expression, '{FUNCEXPR') = 0
    AND EXISTS (SELECT 1 FROM pg_type own JOIN pg_type e
      ON e.oid = CASE own.typinput WHEN 'array_in'::regproc THEN own.typelem ELSE own.oid END
      WHERE own.oid = type AND e.typtype = 'e')
    AND kob_store.kob_strange_type(type) IS NULL;
END $$;

-- May an expression call it?
CREATE OR REPLACE FUNCTION kob_store.kob_is_harmless(function oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_proc WHERE oid = function AND CASE pronamespace
    WHEN 'pg_catalog'::regnamespace THEN provolatile = 'i' OR proname IN ('now',
      'clock_timestamp', 'statement_timestamp', 'transaction_timestamp', 'timezone', 'date',
      'timestamp', 'time', 'to_char', 'nextval', 'regclass', 'random', 'gen_random_uuid',
      'pg_trigger_depth')
    WHEN 'kob_store'::regnamespace THEN proname IN ('kob_words', 'kob_is_noted')
    -- Others of PostGIS ask its tables, with operators from the path of the session, also when a
    -- geometry is made of a text.
    ELSE provolatile = 'i' AND prolang = (SELECT oid FROM pg_language WHERE lanname = 'c')
      AND EXISTS (SELECT 1 FROM pg_depend JOIN pg_extension e ON e.oid = refobjid
        WHERE classid = 'pg_proc'::regclass AND objid = function AND deptype = 'e'
          AND refclassid = 'pg_extension'::regclass AND (extname = 'citext' OR extname = 'postgis' AND (proname IN (
            'geometrytype', 'st_geometrytype', 'st_srid', 'st_ndims', 'st_coorddim', 'st_zmflag',
            'st_isvalid', 'st_issimple', 'st_isempty', 'st_npoints', 'st_numgeometries', 'st_x', 'st_y',
            'st_area', 'st_length') OR prosrc IN ('geometry_enforce_typmod', 'geography_enforce_typmod')))) END);
END $$;

-- Has what lies beside a table the columns that the server has given it, as the table has them? For
-- one that is missing its name would call a function, and for other types another operator may fit.
CREATE OR REPLACE FUNCTION kob_store.kob_is_as_made(relation oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN NOT EXISTS (SELECT 1 FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
      WHERE relation IN (table_id, changes_id, history_id) AND kob_registry.rowid_column <> ''
        -- The entry may have been there before the column.
        AND NOT EXISTS (SELECT 1 FROM pg_attribute WHERE attrelid = table_id AND attnum = rowid_place
          AND attname = kob_registry.rowid_column::name AND atttypid IN (20, 21, 23) AND NOT attisdropped))
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives a USING (reg_id),
      LATERAL (SELECT attname::text COLLATE "C", atttypid FROM pg_attribute
          WHERE attrelid = table_id AND attnum > 0 AND NOT attisdropped
        UNION ALL SELECT name COLLATE "C", type::regtype FROM (VALUES (changes_id, 'kob_state', 'bigint'),
            (changes_id, 'kob_gone', 'integer'), (history_id, from_column, 'timestamp'),
            (history_id, to_column, 'timestamp'), (history_id, a.rowid_column, 'bigint')) own (id, name, type)
          WHERE id = relation) wanted (name, type)
    WHERE relation IN (changes_id, history_id) AND NOT EXISTS (SELECT 1 FROM pg_attribute
      WHERE attrelid = relation AND attname = wanted.name::name AND atttypid = type AND NOT attisdropped));
END $$;

-- An expression as PostgreSQL keeps it: what it is made of, and what it calls. Without backslashes: a
-- setting of the session may change what they mean.
CREATE OR REPLACE FUNCTION kob_store.kob_calls_nothing(expression text) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN NOT EXISTS (SELECT 1
    FROM regexp_matches(expression, '[{]([A-Z]+)|:[a-z_]*(func|type|op)(?:id|no)? ([0-9]+)', 'g') part
    WHERE CASE part[2]
      WHEN 'type' THEN EXISTS (SELECT 1 FROM pg_type WHERE oid = part[3]::oid
        AND NOT kob_store.kob_may_name(oid, expression))
      -- The planner may put its negator or commutator in its place, with other functions.
      WHEN 'op' THEN EXISTS (SELECT 1 FROM pg_operator o JOIN pg_operator other
        ON other.oid IN (o.oid, o.oprnegate, o.oprcom)
        WHERE o.oid = part[3]::oid AND NOT kob_store.kob_trusts(other.oprowner))
      WHEN 'func' THEN part[3] <> '0' AND NOT kob_store.kob_is_harmless(part[3]::oid)
      ELSE part[1] !~ '^(VAR|CONST|FUNC|OP|SCALARARRAYOP|DISTINCT|NULLIF|BOOL|CASE|CASEWHEN|WHEN|CASETEST|COALESCE|MINMAX|ARRAY|ARRAYCOERCE|COLLATE|NULLTEST|BOOLEANTEST|RELABELTYPE|SUBSCRIPTINGREF|SQLVALUEFUNCTION)(EXPR)?$' END);
END $$;

-- What there is in a table by which something could run; NULL when it is bare.
CREATE OR REPLACE FUNCTION kob_store.kob_strange_part(relation oid, is_written boolean) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE strange text;
BEGIN
  IF NOT EXISTS (SELECT 1 FROM pg_class WHERE oid = relation AND relkind = 'r'
    AND NOT relhasrules AND NOT relrowsecurity AND NOT relhassubclass AND NOT relispartition)
  THEN
    RETURN 'rules, policies or partitions';
  ELSIF NOT kob_store.kob_is_as_made(relation) THEN
    RETURN 'other columns';
  END IF;
  SELECT format('%s in the column "%s"', name, attname) INTO strange
    FROM pg_attribute, kob_store.kob_strange_type(atttypid) name
    WHERE attrelid = relation AND attnum > 0 AND NOT attisdropped AND name <> '' LIMIT 1;
  IF FOUND THEN RETURN strange; END IF;
  SELECT format('%s "%s"', kind, name) INTO strange FROM (
      SELECT 'the condition' AS kind, conname AS name, conbin::text AS expression
        FROM pg_constraint WHERE conrelid = relation
      UNION ALL SELECT 'the default of', attname, adbin::text
        FROM pg_attrdef JOIN pg_attribute ON attrelid = adrelid AND attnum = adnum WHERE adrelid = relation
      UNION ALL SELECT 'the index', relname, concat(indexprs, indpred)
        FROM pg_index JOIN pg_class c ON c.oid = indexrelid WHERE indrelid = relation
      UNION ALL SELECT 'the statistics', stxname, stxexprs::text
        FROM pg_statistic_ext WHERE stxrelid = relation
      UNION ALL SELECT 'the trigger', tgname, tgqual::text
        FROM pg_trigger WHERE is_written AND tgrelid = relation) written
    WHERE NOT kob_store.kob_calls_nothing(expression) LIMIT 1;
  IF FOUND OR NOT is_written THEN RETURN strange; END IF;
  SELECT format('the foreign key "%s"', conname) INTO strange FROM pg_constraint
    WHERE contype = 'f' AND relation IN (conrelid, confrelid) LIMIT 1;
  IF FOUND THEN RETURN strange; END IF;
  SELECT format('the trigger "%s"', tgname) INTO strange FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid
    WHERE tgrelid = relation AND NOT tgisinternal
      AND NOT (pronamespace = 'kob_store'::regnamespace
        AND proname IN ('kob_check_base', 'kob_note_edited', 'kob_follow_row'))
      AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry own
        WHERE table_id = relation AND NOT kob_store.kob_is_noted(reg_id)
          AND format('kob_store.kob_is_noted(%L::bigint)', reg_id)
            = CASE WHEN tgqual::text !~ '[{]VAR ' THEN pg_get_expr(tgqual, relation) END
          AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE changes_id = relation)
          AND NOT EXISTS (SELECT 1 FROM kob_store.kob_archives WHERE relation IN (history_id, notes_id))) LIMIT 1;
  RETURN strange;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_is_bare(relation oid, is_written boolean) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN kob_store.kob_strange_part(relation, is_written) IS NULL;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_is_safe(relation oid, is_written boolean) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation))
    OR kob_store.kob_is_bare(relation, is_written);
END $$;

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
  IF FOUND THEN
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

-- May the user write the history of a table with versions, because he has moved DEFAULT? Nobody who
-- moves it waits long for another owner: the next one who may compares all rows.
CREATE OR REPLACE FUNCTION kob_store.kob_may_archive(registration bigint) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET lock_timeout = 2000 AS $$
DECLARE a record;
BEGIN
  SELECT table_id, changes_id, history_id, relnamespace INTO a FROM kob_store.kob_archives
    JOIN kob_store.kob_registry USING (reg_id) JOIN pg_class c ON c.oid = history_id
    WHERE reg_id = registration;
  IF NOT FOUND OR NOT has_schema_privilege(a.relnamespace, 'USAGE') THEN RETURN false; END IF;
  IF NOT has_table_privilege(a.history_id, 'INSERT')
    AND has_table_privilege(a.table_id, 'INSERT, UPDATE, DELETE')
  THEN  -- he may have got his rights by SQL
    PERFORM kob_store.kob_follow_rights(a.table_id);
  END IF;
  IF NOT has_table_privilege(a.history_id, 'INSERT') THEN RETURN false; END IF;
  PERFORM kob_store.kob_hold_schemas(registration);
  -- They are written by the names in the entries, which stay as they are, too.
  RETURN kob_store.kob_hold_safe(a.table_id, false) AND kob_store.kob_hold_safe(a.changes_id, false)
    AND kob_store.kob_hold_safe(a.history_id, true)
    AND EXISTS (SELECT 1 FROM (SELECT table_id, table_name, history_id, history_table
        FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
        WHERE reg_id = registration FOR SHARE) entry
      WHERE table_id = kob_store.kob_find_table(table_name)
        AND history_id = kob_store.kob_find_table(history_table));
EXCEPTION WHEN lock_not_available OR insufficient_privilege THEN
  RETURN false;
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
      JOIN pg_class c ON c.oid IN (table_id, changes_id, history_id) WHERE reg_id = registration)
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
-- its triggers use with the rights of its owner?
CREATE OR REPLACE FUNCTION kob_store.kob_is_guest(registration bigint) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives USING (reg_id)
    JOIN pg_class c ON c.oid IN (table_id, history_id) JOIN pg_namespace n ON n.oid = relnamespace
    JOIN pg_roles host ON host.oid = CASE pg_get_userbyid(nspowner) WHEN 'pg_database_owner' THEN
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
      JOIN pg_class c ON c.oid = table_id JOIN pg_namespace n ON n.oid = relnamespace,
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

-- An owner of the store who is none takes back from himself what he has never given: that changes
-- nothing, but PostgreSQL writes the entry of the schema anew, and until the transaction ends
-- nobody else does.
CREATE OR REPLACE FUNCTION kob_store.kob_hold_names(registration bigint, users text, changes text)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp
SET client_min_messages = error AS $$
DECLARE schema name;
BEGIN
  IF NOT kob_store.kob_hold_schemas(registration) AND kob_store.kob_owns_store() THEN
    FOR schema IN SELECT DISTINCT nspname FROM kob_store.kob_registry
      JOIN pg_class c ON c.oid IN (table_id, changes_id) JOIN pg_namespace n ON n.oid = relnamespace
      WHERE reg_id = registration AND NOT kob_store.kob_trusts(nspowner) ORDER BY nspname
    LOOP
      EXECUTE format('REVOKE GRANT OPTION FOR USAGE ON SCHEMA %I FROM %I', schema, current_user);
    END LOOP;
  END IF;
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id = registration
    AND kob_store.kob_means(users, table_id) AND kob_store.kob_means(changes, changes_id))
  THEN
    RAISE object_not_in_prerequisite_state USING MESSAGE =
      format('%s has got another name meanwhile', users);
  END IF;
  RETURN true;
END $$;

-- Numbers from a table, which the question calls %s. NULL when nobody can know them without running
-- what is in it. Nothing stays locked, or whoever asks could keep its owner from altering it.
CREATE OR REPLACE FUNCTION kob_store.kob_ask_table(relation regclass, question text,
  numbers bigint[])
RETURNS bigint[] LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp
SET constraint_exclusion = off AS $$  -- or the planner would compute conditions
DECLARE answer bigint[];
BEGIN
  IF kob_store.kob_hold_safe(relation, false) THEN
    IF kob_store.kob_needs_errand(relation) THEN
      answer := kob_store.kob_run_errand(relation,
        replace(format(question, relation), '$1', format('(%L::bigint[])', numbers)), '{}', '', true);
    ELSE
      EXECUTE format(question, relation) INTO answer USING numbers;
    END IF;
    answer := coalesce(answer, '{}');
  END IF;
  RAISE SQLSTATE 'KB000';
EXCEPTION
  WHEN SQLSTATE 'KB000' THEN RETURN answer;
  WHEN insufficient_privilege OR read_only_sql_transaction THEN RETURN NULL;
END $$;

-- Has the table edits in these states, or in a branch between two of them? The owner of the store
-- has the right to look (kob_share_rights).
CREATE OR REPLACE FUNCTION kob_store.kob_has_changes(registration bigint, states bigint[])
RETURNS boolean LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  changes regclass;
  chosen text;
BEGIN
  SELECT changes_id, CASE relname WHEN 'kob_b' || reg_id THEN 'BETWEEN $1[1] AND $1[2]'
      ELSE '= ANY ($1)' END INTO changes, chosen
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  IF NOT FOUND OR cardinality(states) = 0 THEN RETURN false; END IF;
  RETURN cardinality(kob_store.kob_ask_table(changes,
    'SELECT ARRAY[1] FROM ONLY %s WHERE kob_state ' || chosen || ' LIMIT 1', states)) > 0;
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
    WHERE reg_id = registration AND has_table_privilege(caller, changes_id, 'SELECT'));
END $$;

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
CREATE OR REPLACE FUNCTION kob_store.kob_check_place(registration bigint, relation oid) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation))
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE reg_id = registration AND table_id = relation)
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of another table';
  END IF;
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

-- Does a command that changes states, or a branch, have to change the table, too? It may have to,
-- and the user not be allowed to, or not want to run what is in it: then the command fails.
CREATE OR REPLACE FUNCTION kob_store.kob_concerns(registration bigint, states bigint[])
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  users regclass;
  changes regclass;
  may_change boolean;
  has_branches boolean;
BEGIN
  SELECT table_id, changes_id, has_table_privilege(changes_id, 'DELETE')
      AND has_table_privilege(table_id, 'INSERT, UPDATE, DELETE'), relname = 'kob_b' || reg_id
    INTO users, changes, may_change, has_branches
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration;
  -- A table that has got another owner leaves behind, with the former one, what lies beside it.
  IF may_change AND (SELECT bool_and(kob_store.kob_trusts(relowner)) FROM pg_class
    WHERE oid IN (users, changes))
  THEN
    PERFORM kob_store.kob_check_triggers(users), kob_store.kob_check_triggers(changes);
    RETURN true;
  ELSIF has_branches AND NOT EXISTS (SELECT 1 FROM kob_store.kob_edited_tables
      WHERE reg_id = registration AND branch_id = states[1] >> 40)
    AND EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = changes AND tgname = 'kob_note_edited')
  THEN
    RETURN false;  -- whatever the owner of the table has put there
  ELSIF kob_store.kob_has_changes(registration, states) = false THEN
    RETURN false;
  ELSIF NOT may_change THEN
    RAISE insufficient_privilege USING MESSAGE =
      format('there are edits of %s, which this user may not change', users);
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
)";

// --- Entries ------------------------------------------------------------------------------------

constexpr char kEntries[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_owns_store() RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN pg_has_role((SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store'), 'USAGE');
END $$;

-- Entries call a table as the server does (table_path.h), or it could mean another one.
CREATE OR REPLACE FUNCTION kob_store.kob_name_of(relation oid) RETURNS text LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT )";

constexpr char kMoreEntries[] = R"( FROM pg_class JOIN pg_namespace n ON n.oid = relnamespace
    WHERE pg_class.oid = relation);
END $$;

-- A table that an entry may name: one with rows, which stays, and of whose owner the user has the
-- rights.
CREATE OR REPLACE FUNCTION kob_store.kob_check_own(relation oid) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF relation <> 0 AND NOT EXISTS (SELECT 1 FROM pg_class WHERE oid = relation AND relkind = 'r'
    AND relpersistence <> 't' AND pg_has_role(relowner, 'USAGE'))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'an entry names only tables of who makes it';
  END IF;
END $$;

-- What lies beside a table is known by its name, which has the number of the registration in it. So
-- nobody chooses that number.
CREATE OR REPLACE FUNCTION kob_store.kob_note_side() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NEW; END IF;
  IF NEW.reg_id <> (CASE TG_OP WHEN 'UPDATE' THEN OLD.reg_id
      ELSE currval(pg_get_serial_sequence('kob_store.kob_registry', 'reg_id')) END)
    OR EXISTS (SELECT 1 FROM pg_class WHERE oid = NEW.table_id AND relpersistence = 't')
    OR NEW.changes_id <> 0 AND NEW.changes_id IS DISTINCT FROM
        (CASE TG_OP WHEN 'UPDATE' THEN OLD.changes_id END)
      AND NOT EXISTS (SELECT 1 FROM pg_class c JOIN pg_class t USING (relnamespace)
        WHERE c.oid = NEW.changes_id AND t.oid = NEW.table_id
          AND c.relname IN ('kob_v' || NEW.reg_id, 'kob_b' || NEW.reg_id))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only the server itself enters this';
  END IF;
  PERFORM kob_store.kob_check_own(NEW.changes_id);
  RETURN NEW;
END $$;
DROP TRIGGER IF EXISTS kob_note_side ON kob_store.kob_registry;
-- Triggers come in the order of their names: kob_note has found the table.
CREATE TRIGGER kob_note_side BEFORE INSERT OR UPDATE ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_side();

-- Up to which state a history goes tells whoever writes it: he may change the table.
CREATE OR REPLACE FUNCTION kob_store.kob_check_archived_state() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE entry record;
BEGIN
  IF TG_OP = 'DELETE' THEN entry := OLD; ELSE entry := NEW; END IF;
  IF (TG_OP = 'UPDATE' AND NEW.reg_id <> OLD.reg_id OR EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id = entry.reg_id AND NOT has_table_privilege(table_id, 'INSERT, UPDATE, DELETE')))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may change a table writes its history';
  END IF;
  RETURN entry;
END $$;
DROP TRIGGER IF EXISTS kob_check ON kob_store.kob_archived_states;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_archived_states
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_archived_state();

-- What belongs to no table is its maker's (makers.h). What is older is left to the owner of the store.
ALTER TABLE kob_store.kob_spatial_references ALTER made_by TYPE regrole;
ALTER TABLE kob_store.kob_logfiles ALTER made_by TYPE regrole, ALTER table_id TYPE regclass;
ALTER TABLE kob_store.kob_locators ADD COLUMN made_by regrole;
CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_locators
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_maker();

CREATE FUNCTION kob_store.kob_check_locator() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE entry record;
BEGIN
  IF TG_OP = 'DELETE' THEN entry := OLD; ELSE entry := NEW; END IF;
  IF (TG_OP = 'UPDATE' AND NEW.locator_id <> OLD.locator_id
      OR NOT coalesce((SELECT pg_has_role(made_by::oid, 'USAGE') FROM kob_store.kob_locators
        WHERE locator_id = entry.locator_id), TG_OP = 'DELETE'))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has made a locator changes it';
  END IF;
  RETURN entry;
END $$;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_locator_properties
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_locator();
)";

// --- What belongs to no table, or to a session --------------------------------------------------

// Everybody takes locks in the name of his own sessions, and of what he might lock by the library
// (server/store/versions/locks.cpp): who may read it, exclusive ones and those of rows who may
// change it. Locks of others are only tidied (kob_check_lock).
std::string locks_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_may_lock(kind bigint, object text, number bigint,
  rights text)
RETURNS boolean LANGUAGE plpgsql STABLE AS $$
DECLARE users pg_catalog.regclass;
BEGIN
  IF kind IN (4, 5) AND NOT kob_store.kob_owns_store() AND EXISTS (SELECT 1 FROM kob_store.kob_registry)
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE has_table_privilege(table_id, rights))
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
  RETURN coalesce(has_table_privilege(users, rights), true)
    OR has_any_column_privilege(users, replace(rights, ', DELETE', ''));
END $$;
-- The layers, versions and states that others are to make are theirs, and so is a state that somebody
-- else has made or opened.
CREATE OR REPLACE FUNCTION kob_store.kob_may_lock_number(kind bigint, wanted bigint, own bigint)
RETURNS boolean LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
#variable_conflict use_column
DECLARE
  numbers CONSTANT text := CASE kind WHEN 3 THEN 'layer' WHEN 4 THEN 'version' ELSE 'state' END;
BEGIN
  RETURN kob_store.kob_sees_present() AND wanted <= coalesce(pg_sequence_last_value(
      pg_get_serial_sequence(format('kob_store.kob_%ss', numbers), numbers || '_id')::regclass), 0)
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
        OR NOT (has_table_privilege(taken.table_id, taken.rights)
          OR has_any_column_privilege(taken.table_id, replace(taken.rights, ', DELETE', '')))
        -- Else all locks on the one would follow the other. Who has renamed it sees its name first.
        OR taken.table_id <> coalesce(kob_store.kob_find_table(taken.object)::oid,
          CASE TG_OP WHEN 'INSERT' THEN 0 ELSE taken.table_id END)
        OR TG_OP = 'INSERT' AND NOT EXISTS (SELECT 1
          FROM pg_stat_get_activity(taken.session::integer) WHERE pg_has_role(usesysid, 'USAGE'))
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

// Numbers come from PostgreSQL: whoever chose them could take those that others are to get.
std::string numbers_sql() {
  return R"(
-- State -1 is there while the server writes into tables with versions, and never for others.
CREATE OR REPLACE FUNCTION kob_store.kob_check_new_state() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_WHEN = 'AFTER' THEN
    IF EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = -1) THEN
      RAISE insufficient_privilege USING MESSAGE = 'state -1 ends with its transaction';
    END IF;
  ELSIF NEW.state_id <> currval(pg_get_serial_sequence('kob_store.kob_states', 'state_id'))
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'nobody chooses the number of a state';
  END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_number BEFORE INSERT ON kob_store.kob_states FOR EACH ROW
  WHEN (NEW.state_id <> -1) EXECUTE FUNCTION kob_store.kob_check_new_state();
DROP TRIGGER IF EXISTS kob_check_opening ON kob_store.kob_states;
CREATE CONSTRAINT TRIGGER kob_check_opening AFTER INSERT ON kob_store.kob_states
  DEFERRABLE INITIALLY DEFERRED FOR EACH ROW WHEN (NEW.state_id = -1)
  EXECUTE FUNCTION kob_store.kob_check_new_state();

-- Metadata of the store itself.
ALTER TABLE kob_store.kob_metadata ADD COLUMN made_by regrole;
CREATE TRIGGER kob_note_maker BEFORE INSERT ON kob_store.kob_metadata FOR EACH ROW
  WHEN (NEW.object_type = 4) EXECUTE FUNCTION kob_store.kob_note_maker();
CREATE TRIGGER kob_check_maker BEFORE UPDATE OR DELETE ON kob_store.kob_metadata FOR EACH ROW
  WHEN (OLD.object_type = 4) EXECUTE FUNCTION kob_store.kob_note_maker();

-- Ids of rows that somebody has reserved. They go with their branch, too.
CREATE OR REPLACE FUNCTION kob_store.kob_check_reservation() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE reg_id IN (CASE TG_OP WHEN 'INSERT' THEN 0 ELSE OLD.registration_id END,
        CASE TG_OP WHEN 'DELETE' THEN 0 ELSE NEW.registration_id END)
      AND NOT has_table_privilege(table_id, 'INSERT, UPDATE, DELETE'))
    AND NOT (TG_OP = 'DELETE' AND EXISTS (SELECT 1 FROM kob_store.kob_branches
      WHERE branch_id = OLD.branch_id AND branch_id > 0 AND )" +
         acts_for_sql("owner") + R"())
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'only who may change a table reserves ids of its rows';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check_row BEFORE INSERT OR UPDATE OR DELETE ON kob_store.mvl_locks
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_reservation();

-- A log file may list what is in a column.
ALTER TABLE kob_store.kob_logfile_data ENABLE ROW LEVEL SECURITY;
CREATE POLICY kob_read ON kob_store.kob_logfile_data FOR SELECT USING (logfile_id NOT IN (
  SELECT l.logfile_id FROM kob_store.kob_logfiles l WHERE NOT coalesce(
    pg_has_role(l.made_by::oid, 'USAGE') OR has_table_privilege(l.table_id, 'SELECT'), false)));
CREATE POLICY kob_add ON kob_store.kob_logfile_data FOR INSERT WITH CHECK (true);
CREATE POLICY kob_end ON kob_store.kob_logfile_data FOR DELETE USING (true);
)";
}

// --- Branches -----------------------------------------------------------------------------------

// Whoever posts a branch writes into all tables that were edited there, and runs their triggers.
// What lies beside a table is its owner's, who could make it look as if a branch had edits of it.
// So only those count that were made by somebody who may edit the branch: he runs this trigger.
constexpr char kNoteEdited[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_note_edited() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- Mostly it is the default branch, and to ask no more than that is faster.
  IF NOT EXISTS (SELECT 1 FROM kob_new WHERE kob_state > 0) THEN RETURN NULL; END IF;
  INSERT INTO kob_store.kob_edited_tables SELECT branch, TG_ARGV[0]::bigint
    FROM (SELECT DISTINCT kob_state >> 40 AS branch FROM kob_new WHERE kob_state > 0) edited
    WHERE NOT EXISTS (SELECT 1 FROM kob_store.kob_edited_tables
        WHERE branch_id = branch AND reg_id = TG_ARGV[0]::bigint)
      -- Another table could have been given this trigger, with any number.
      AND EXISTS (SELECT 1 FROM kob_store.kob_registry
        WHERE reg_id = TG_ARGV[0]::bigint AND changes_id = TG_RELID)
      AND kob_store.kob_may_edit(branch)
    ON CONFLICT DO NOTHING;
  RETURN NULL;
END $$;
)";
std::string edited_tables_sql() {
  return std::string(kNoteEdited) + R"(
CREATE TABLE kob_store.kob_edited_tables (
  branch_id bigint REFERENCES kob_store.kob_branches ON DELETE CASCADE,
  reg_id bigint REFERENCES kob_store.kob_registry ON DELETE CASCADE, PRIMARY KEY (branch_id, reg_id));

CREATE FUNCTION kob_store.kob_may_edit(branch bigint) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM kob_store.kob_branches WHERE branch_id = branch AND (flags & 1 <> 0 OR )" +
         acts_for_sql("owner") + R"());
END $$;
CREATE FUNCTION kob_store.kob_check_edited() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_may_edit(NEW.branch_id) THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may edit a branch does this';
  END IF;
  RETURN NEW;
END $$;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE ON kob_store.kob_edited_tables
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_edited();

-- What was edited before somebody noted it. This is done once for a table, or anybody could have his own
-- noted so.
ALTER TABLE kob_store.kob_branch_tables ADD COLUMN notes_edits boolean DEFAULT true;
UPDATE kob_store.kob_branch_tables SET notes_edits = false;
CREATE FUNCTION kob_store.kob_note_former_edits(registration bigint) RETURNS void LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  UPDATE kob_store.kob_branch_tables SET notes_edits = true
    WHERE reg_id = registration AND NOT notes_edits;
  IF NOT FOUND THEN RETURN; END IF;
  INSERT INTO kob_store.kob_edited_tables SELECT branch_id, registration
    FROM kob_store.kob_branches WHERE branch_id > 0 AND kob_store.kob_has_changes(registration,
      ARRAY[branch_id << 40, (branch_id + 1 << 40) - 1]) IS DISTINCT FROM false
    ON CONFLICT DO NOTHING;
END $$;
CREATE FUNCTION kob_store.kob_watch_edits(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  EXECUTE (SELECT format('CREATE OR REPLACE TRIGGER kob_note_edited AFTER INSERT ON %s REFERENCING '
      'NEW TABLE AS kob_new FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_note_edited(%s)',
      changes_id, registration)
    FROM kob_store.kob_registry WHERE reg_id = registration);
  PERFORM kob_store.kob_note_former_edits(registration);
END $$;
)";
}

// --- Images and views ---------------------------------------------------------------------------

constexpr char kCheckRaster[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_raster() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- Else it could take a number that another column is to get.
  IF (NEW.column_id, NEW.raster_id) <> (OLD.column_id, OLD.raster_id) AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'an image stays in its column';
  ELSIF (OLD.made, OLD.begun) IS DISTINCT FROM (pg_current_xact_id(), now())
    AND NOT has_table_privilege((SELECT table_id
      FROM kob_store.kob_raster_columns WHERE column_id = OLD.column_id), 'UPDATE')
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may change a table changes its images';
  END IF;
  RETURN NEW;
END $$;
)";
// An image is held by who may change rows with it, which needs no right to the image itself.
constexpr char kRenewedFunctions[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_text_of_view(shown oid) RETURNS text LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN pg_get_viewdef(shown);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_hold_raster(id bigint, image bigint) RETURNS void
LANGUAGE plpgsql SECURITY INVOKER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  UPDATE kob_store.kob_rasters SET raster_id = raster_id WHERE column_id = id AND raster_id = image;
  IF NOT FOUND AND image <> 0 AND row_security_active((SELECT table_id::oid
    FROM kob_store.kob_raster_columns WHERE column_id = id))
  THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'the table has row security, which hides its images from this user';
  END IF;
END $$;
CREATE OR REPLACE TRIGGER kob_check BEFORE UPDATE ON kob_store.kob_rasters FOR EACH ROW
  WHEN (OLD.* IS DISTINCT FROM NEW.*) EXECUTE FUNCTION kob_store.kob_check_raster();

-- What the server has made beside a table lies in its schema, where others may have been first with
-- a function of that name. That would stay theirs.
CREATE OR REPLACE FUNCTION kob_store.kob_check_function(registration bigint, function text)
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry JOIN pg_class c ON c.oid = table_id
    JOIN pg_proc ON pg_proc.oid = to_regprocedure(function)
      AND proowner NOT IN (relowner, current_user::regrole)
    WHERE reg_id = registration)
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('%s belongs to somebody else than its table',
      function);
  END IF;
END $$;
)";

// --- The tree of states -------------------------------------------------------------------------

// Whoever may change any table has states and versions, and tidies up after others. But nobody
// takes edits out of what a version shows that he may not change: neither with a state, nor when a
// state or a version gets another one behind it. The library has taken the edits themselves by
// then. Nor does he show such edits in a version, unless others see them there or they were made
// for him: `made_for` tells who has made the edits of a state, and in whose version.
//
// What somebody edits right now counts, too, and what he will in a state that is open: so nobody
// else takes such a state away from a version, or gives it to one that others read.
std::string states_sql() {
  return R"(
DROP FUNCTION IF EXISTS kob_store.kob_check_lost(bigint[], boolean);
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
          WHERE branch_id BETWEEN states[1] >> 40 AND states[2] >> 40)
        OR NOT EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = changes_id AND tgname = 'kob_note_edited'))
      AND CASE WHEN has_table_privilege(table_id, 'SELECT')
          AND (fate = 'read' OR has_table_privilege(table_id, 'INSERT, UPDATE, DELETE')) THEN false
        ELSE kob_store.kob_has_changes(reg_id, states) IS DISTINCT FROM false END
  LOOP
    RAISE insufficient_privilege USING MESSAGE =
      format('edits of %s would be %s, which this user may not %s', users, fate,
        CASE fate WHEN 'read' THEN fate ELSE 'change' END);
  END LOOP;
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
  WHILE one <> other LOOP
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

CREATE OR REPLACE FUNCTION kob_store.kob_may_change_all() RETURNS boolean LANGUAGE plpgsql VOLATILE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN true; END IF;
  PERFORM kob_store.kob_hold_present();
  RETURN NOT EXISTS (SELECT 1 FROM kob_store.kob_registry
    WHERE changes_id IS NOT NULL AND NOT (has_table_privilege(table_id, 'SELECT')
      AND has_table_privilege(table_id, 'INSERT, UPDATE, DELETE')));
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

ALTER TABLE kob_store.kob_states ADD COLUMN IF NOT EXISTS made_for text[];
-- Of former states nobody has noted it: they are for their maker, and for the first version there.
UPDATE kob_store.kob_states s SET made_for = ARRAY(SELECT rolname::text FROM pg_roles
    WHERE lower(rolname) IN (lower(s.owner), first.owner))
  FROM (SELECT state_id, min(lower(v.owner)) AS owner FROM kob_store.kob_states LEFT JOIN (
      SELECT DISTINCT ON (id) id, owner
        FROM kob_store.kob_versions, kob_store.kob_line_of(state_id) id
        WHERE version_id > 1 ORDER BY id, version_id) v ON id = state_id GROUP BY state_id) first
  WHERE first.state_id = s.state_id AND made_for IS NULL;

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
    FROM (SELECT rolname::text AS name FROM pg_roles WHERE rolname::text IN (user_name, lower(user_name))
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
    IF NOT is_default AND lower(NEW.owner) <> lower(current_user) THEN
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
DROP TRIGGER IF EXISTS kob_check_move ON kob_store.kob_versions;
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
  IF lower(NEW.owner) <> lower(session_user) AND NOT )" +
         acts_for_sql("NEW.owner") + R"( THEN
    RAISE insufficient_privilege USING MESSAGE = 'nobody does this in the name of ' || NEW.owner;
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
ALTER TABLE kob_store.kob_versions DROP CONSTRAINT IF EXISTS kob_one_default,
  ADD CONSTRAINT kob_one_default CHECK (version_id = 1 OR lower(name) <> 'default') NOT VALID;
ALTER TABLE kob_store.kob_branches DROP CONSTRAINT IF EXISTS kob_one_default,
  ADD CONSTRAINT kob_one_default CHECK (branch_id = 0 OR lower(name) <> 'default') NOT VALID;

-- A moment to come, behind which nobody else could edit or publish a branch. Clocks differ a little.
CREATE OR REPLACE FUNCTION kob_store.kob_is_to_come(moment double precision) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN moment > (SELECT greatest(last, kob_store.kob_now()) FROM kob_store.kob_clock) + 1 / 86400::float8;
END $$;

-- What others have done in the default branch since the ancestor moment is no conflict any more when
-- that moves on: then it would be overwritten.
CREATE OR REPLACE FUNCTION kob_store.kob_check_moments() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NULL; END IF;
  IF NEW.trimmed_moment > NEW.branch_moment OR NEW.trimmed_ancestor > NEW.ancestor_moment
    OR kob_store.kob_is_to_come(greatest(NEW.branch_moment, NEW.ancestor_moment))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'the branch would have a moment that is yet to come';
  ELSIF (NEW.ancestor_moment, NEW.trimmed_moment, NEW.trimmed_ancestor)
      IS DISTINCT FROM (OLD.ancestor_moment, OLD.trimmed_moment, OLD.trimmed_ancestor)
    AND NOT kob_store.kob_may_change_all()
  THEN
    PERFORM kob_store.kob_check_edits(ARRAY[NEW.branch_id << 40, (NEW.branch_id + 1 << 40) - 1], true,
      'posted over those of others');
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_moments AFTER UPDATE OF branch_moment, ancestor_moment,
  trimmed_moment, trimmed_ancestor ON kob_store.kob_branches
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_moments();

-- Edits of a branch are for those who may edit it. They don't change.
CREATE OR REPLACE FUNCTION kob_store.kob_check_branch_edits() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NULL; END IF;
  IF TG_OP = 'UPDATE' THEN
    RAISE insufficient_privilege USING MESSAGE = 'edits of branches stay as they are';
  END IF;
  IF EXISTS (SELECT 1 FROM (SELECT DISTINCT branch_id FROM changed) c
      LEFT JOIN kob_store.kob_branches b USING (branch_id)
      -- One that the transaction doesn't see may be somebody's who has made it since.
      WHERE b.branch_id IS NULL AND TG_OP = 'INSERT' OR flags & 1 = 0 AND NOT )" +
         acts_for_sql("owner") + R"()
    OR TG_OP = 'INSERT' AND kob_store.kob_is_to_come((SELECT max(moment) FROM changed))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may edit a branch does this';
  END IF;
  IF TG_OP = 'DELETE' AND EXISTS (SELECT 1 FROM changed) AND NOT kob_store.kob_may_change_all() THEN
    -- Whoever edits there and has not committed yet holds the branch (kob_keep_branch).
    PERFORM 1 FROM kob_store.kob_branches WHERE branch_id IN (SELECT branch_id FROM changed)
      ORDER BY branch_id FOR UPDATE;
    PERFORM kob_store.kob_check_edits((SELECT ARRAY[min(edit_id), max(edit_id)] FROM changed), true,
      'lost');
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_new AFTER INSERT ON kob_store.kob_branch_edits
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_branch_edits();
CREATE OR REPLACE TRIGGER kob_check_old AFTER DELETE ON kob_store.kob_branch_edits
  REFERENCING OLD TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_branch_edits();
CREATE OR REPLACE TRIGGER kob_check_change AFTER UPDATE ON kob_store.kob_branch_edits
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_branch_edits();
)";
}

}  // namespace

std::string edits_and_images_sql() {
  return kSafety + makers_sql() + share_rights_sql() + check_lock_sql() + locks_sql() +
         states_sql() + kNoteEdited + check_raster_column_sql() + hidden_images_sql() +
         follow_row_sql() + check_base_sql() + kRenewedFunctions + moments_sql() +
         watch_archive_sql() + branch_trigger_sql() + settle_sql() + histories_without_ids_sql();
}

// PostgreSQL asks for the right to a trigger's function only when the trigger is made. Of the
// store's, owners of tables make three. The others do for their own tables what a row tells them,
// and some with the rights of the owner of the store.
std::string withheld_triggers_sql() {
  return R"(
DO $$ BEGIN EXECUTE (SELECT format('REVOKE EXECUTE ON FUNCTION %s FROM PUBLIC',
      string_agg(oid::regprocedure::text, ', '))
    FROM pg_catalog.pg_proc WHERE pronamespace = 'kob_store'::regnamespace
      AND prorettype = 'trigger'::regtype
      AND proname NOT IN ('kob_check_base', 'kob_note_edited', 'kob_follow_row')); END $$;
)";
}

// In the texts of a session that wants it so, a backslash takes away the meaning of what follows.
std::string plain_backslashes_sql() {
  return R"(
DO $$
DECLARE function regprocedure;
BEGIN
  FOR function IN SELECT oid FROM pg_catalog.pg_proc
    WHERE pronamespace IN ('kob_store'::regnamespace, 'kob'::regnamespace) AND strpos(prosrc, chr(92)) > 0
  LOOP
    EXECUTE format('ALTER FUNCTION %s SET standard_conforming_strings = on', function);
  END LOOP;
END $$;
)";
}

std::string entry_guards_sql() {
  return kSafety + follow_row_sql() + follow_columns_sql() + share_rights_sql() +
         watch_archive_sql() + branch_trigger_sql() + kEntries + kTableNameSql + kMoreEntries +
         archive_entries_sql() + branch_entries_sql() + new_images_sql() + moments_sql() +
         kCheckRaster + kRenewedFunctions + edited_tables_sql() + locks_sql() + numbers_sql() +
         states_sql();
}

std::string owners_of_versions_sql() {
  return kSafety + makers_sql() + share_rights_sql() + check_lock_sql() + locks_sql() +
         settle_sql() + states_sql() + access_sql() + compared_history_sql() +
         branch_trigger_sql() + kCheckRaster + check_log_sql();
}

namespace {

std::string safety_sql(Session& s, const std::string& relation, const std::string& call) {
  if (has_format(s, kFormatOfGuards)) return "kob_store." + call;
  return "(SELECT o.rolsuper OR NOT me.rolsuper FROM pg_catalog.pg_class c JOIN "
         "pg_catalog.pg_roles "
         "o ON o.oid = c.relowner JOIN pg_catalog.pg_roles me ON me.rolname = current_user WHERE "
         "c.oid = " +
         relation + ")";
}

}  // namespace

std::string is_safe_sql(Session& s, const std::string& relation, bool is_written) {
  return safety_sql(s, relation, "kob_is_safe(" + relation + (is_written ? ", true)" : ", false)"));
}
std::string hold_safe_sql(Session& s, const std::string& relation, bool is_written) {
  return safety_sql(
      s, relation,
      "kob_hold_safe(" + relation + (is_written ? ", true, false)" : ", false, false)"));
}

std::string trusts_sql(Session& s, const std::string& relation) {
  if (!has_format(s, kFormatOfGuards)) return is_safe_sql(s, relation, false);
  return "kob_store.kob_trusts((SELECT relowner FROM pg_catalog.pg_class WHERE oid = " + relation +
         "))";
}

void begin_list(Session& s) {
  s.lists_in = s.num_commands;
}

bool keeps_off_rows(Session& s, std::u16string_view table) {
  if (s.lists_in != s.num_commands) return false;
  const std::string trusts = has_format(s, kFormatOfGuards) ? "kob_store.kob_trusts(relowner)"
                                                            : is_safe_sql(s, "pg_class.oid", false);
  Statement row = s.database.prepare("SELECT " + trusts +
                                     " FROM pg_catalog.pg_class WHERE oid = to_regclass(?)");
  return !row.bind(1, quoted_table(table)).step() || !row.number(0);
}

}  // namespace kob::store
