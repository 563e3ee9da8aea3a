// What in a table would run for whoever reads or writes it? kob_is_safe(): its owner is trusted, or
// the table is bare, which means that there is nothing in it that would run.
//
// All that it may have stands in a list. Nobody can know everything that PostgreSQL calls by
// itself: so a superuser, who has most to lose, works there by errands, too (errands.h). What isn't
// there may call anything: among functions that anybody may use, also those of superusers that say
// they always give the same, some read what a text names, or run it, such as query_to_xml() and
// standardize_address() of address_standardizer.
//
// So triggers call what the server gives to tables of users, and nothing else. One that waits for
// kob_is_noted() stays silent while the table has states: whoever writes into it then has one of
// his own. Edits and histories are written without. Foreign keys lead to other tables, whose owner
// may put off what he has to do there until the commit: that runs as whoever commits, even where
// all before it ran as the owner.
#include "own/guards/parts.h"

namespace kob::store {

// Returns the SQL script that creates the functions which judge a table; running it needs the
// schema kob_store, while plpgsql looks up the tables and functions named in the bodies only when
// they are called. kob_is_safe() asks for the owner first, then kob_strange_part() compares the
// server's own columns before kob_strange_addition() searches the catalogs. The answer travels as
// text: the first finding is named, and NULL means bare, so a relation that doesn't exist counts
// as strange. Stored expressions are judged by the node names and OIDs in their text. With
// is_written false, triggers, foreign keys and the owner's rights aren't looked at.
std::string bare_tables_sql() {
  return R"(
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
      AND (t.typnamespace = 'pg_catalog'::regnamespace OR kob_store.kob_trusts_alone(t.typowner)))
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
    WHEN 'kob_store'::regnamespace THEN proname IN ('kob_words', 'kob_plain_words', 'kob_is_noted', 'kob_has_noted')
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
-- one that is missing its name would call a function, and for other types another operator may fit. Edits
-- may lack columns that are new in the table, which nobody names there then (kob_has_named).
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
            AND (relation = changes_id AND changes_places[1] = table_id::oid::bigint
              AND attnum <> ALL (changes_places[2:])) IS NOT TRUE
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
        WHERE o.oid = part[3]::oid AND NOT kob_store.kob_trusts_alone(other.oprowner))
      WHEN 'func' THEN part[3] <> '0' AND NOT kob_store.kob_is_harmless(part[3]::oid)
      ELSE part[1] !~ '^(VAR|CONST|FUNC|OP|SCALARARRAYOP|DISTINCT|NULLIF|BOOL|CASE|CASEWHEN|WHEN|CASETEST|COALESCE|MINMAX|ARRAY|ARRAYCOERCE|COLLATE|NULLTEST|BOOLEANTEST|RELABELTYPE|SUBSCRIPTINGREF|SQLVALUEFUNCTION)(EXPR)?$' END);
END $$;

-- What its owner has added to a table by which something could run.
CREATE OR REPLACE FUNCTION kob_store.kob_strange_addition(relation oid, is_written boolean) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE strange text;
BEGIN
  IF NOT EXISTS (SELECT 1 FROM pg_class WHERE oid = relation AND relkind = 'r'
    AND NOT relhasrules AND NOT relrowsecurity AND NOT relhassubclass AND NOT relispartition)
  THEN
    RETURN 'rules, policies or partitions';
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
  IF EXISTS (SELECT 1 FROM pg_class, unnest('{SELECT,INSERT,UPDATE,DELETE}'::text[]) act
    WHERE oid = relation AND NOT (has_table_privilege(relowner, oid, act)
      AND has_schema_privilege(relowner, relnamespace, 'USAGE')))
  THEN
    RETURN 'no rights for himself';  -- with which a superuser would work there
  END IF;
  SELECT format('the foreign key "%s"', conname) INTO strange FROM pg_constraint
    WHERE contype = 'f' AND relation IN (conrelid, confrelid) LIMIT 1;
  IF FOUND THEN RETURN strange; END IF;
  -- Not kob_follow_row: it copies whatever image a row names, with the rights of who writes that.
  SELECT format('the trigger "%s"', tgname) INTO strange FROM pg_trigger JOIN pg_proc p ON p.oid = tgfoid
    WHERE tgrelid = relation AND NOT tgisinternal
      AND NOT (pronamespace = 'kob_store'::regnamespace
        AND proname IN ('kob_check_base', 'kob_note_edited', 'kob_note_others', 'kob_count_edit'))
      AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry own
        WHERE table_id = relation AND NOT kob_store.kob_is_noted(reg_id)
          AND format('kob_store.kob_is_noted(%L::bigint)', reg_id)
            = CASE WHEN tgqual::text !~ '[{]VAR ' THEN pg_get_expr(tgqual, relation) END
          AND NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE changes_id = relation)
          AND NOT EXISTS (SELECT 1 FROM kob_store.kob_archives WHERE relation IN (history_id, notes_id))) LIMIT 1;
  RETURN strange;
END $$;

-- The same with what is missing there; NULL when the table is bare.
CREATE OR REPLACE FUNCTION kob_store.kob_strange_part(relation oid, is_written boolean) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN CASE WHEN kob_store.kob_is_as_made(relation) THEN kob_store.kob_strange_addition(relation, is_written)
    ELSE 'other columns' END;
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
)";
}

}  // namespace kob::store
