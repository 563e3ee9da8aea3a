#include "own/versions/followed_columns.h"

namespace kob::store {
namespace {

constexpr char kDemands[] = R"(
-- All that a table gives to its rows and demands of them: another number whenever somebody has changed any of it.
-- Sequences may move along with their table, or get other names.
CREATE OR REPLACE FUNCTION kob_store.kob_demands(shared oid) RETURNS bigint LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT bit_xor(hashtextextended(part, 0)) FROM (
      SELECT concat_ws(' ', attnum, attname, atttypid, atttypmod, attnotnull, attgenerated, attidentity) AS part
        FROM pg_attribute WHERE attrelid = shared AND attnum > 0 AND NOT attisdropped
      UNION ALL SELECT concat_ws(' ', adnum, adbin) FROM pg_attrdef WHERE adrelid = shared
      UNION ALL SELECT concat_ws(' ', conname, conbin) FROM pg_constraint WHERE conrelid = shared AND contype = 'c'
      UNION ALL SELECT concat_ws(' ', relnamespace, relname) FROM pg_depend JOIN pg_class s ON s.oid = objid
        WHERE refclassid = 'pg_class'::regclass AND refobjid = shared AND refobjsubid > 0
          AND classid = refclassid AND deptype IN ('a', 'i') AND relkind = 'S') parts);
END $$;

-- Was a row of the catalogue written by the open transaction? Of others one sees only what is committed, which may be
-- younger than this one.
CREATE OR REPLACE FUNCTION kob_store.kob_is_ours(written xid) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
DECLARE own CONSTANT xid8 := pg_current_xact_id_if_assigned();
BEGIN
  RETURN CASE WHEN age(written) <= age(own::xid) THEN
    pg_xact_status((own::text::bigint + age(own::xid) - age(written))::text::xid8) = 'in progress' ELSE false END;
END $$;
)";

// A column has a mark that goes along with a new name and with a dump, and so has what follows it
// beside the table: 20 digits that no other has, at the end of an option which moves nothing. That
// may begin with the digits of a number (digits_sql).
constexpr char kMarks[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_mark_of(options text[]) RETURNS text LANGUAGE sql IMMUTABLE
  RETURN (SELECT substring(option, '^n_distinct_inherited=[-0-9]+[.][0-9]{1,4}([0-9]{20})$')
    FROM unnest(options) option WHERE option LIKE 'n_distinct_inherited=%');

CREATE OR REPLACE FUNCTION kob_store.kob_marking_sql(column_name name, options text[], mark text) RETURNS text
LANGUAGE plpgsql IMMUTABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE digits CONSTANT text := (SELECT substring(option, '^n_distinct_inherited=([0-9]{1,4}[.][0-9]{1,4})(?:[0-9]{20})?$')
  FROM unnest(options) option WHERE option LIKE 'n_distinct_inherited=%');
BEGIN
  RETURN format('ALTER %I ', column_name) || coalesce(
    'SET (n_distinct_inherited = ' || coalesce(coalesce(digits, '-0.1') || mark, digits) || ')', 'RESET (n_distinct_inherited)');
END $$;

-- When what lies beside a table has just got its columns. Where somebody is at work there it is left for another time.
CREATE OR REPLACE FUNCTION kob_store.kob_mark_columns(shared regclass, beside regclass) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE marking text;
BEGIN
  PERFORM kob_store.kob_keep_name(shared);
  SELECT string_agg(kob_store.kob_marking_sql(attname, attoptions,
      (extract(epoch FROM clock_timestamp()) * 1000000)::bigint || to_char(attnum, 'FM0000')), ', ')
    INTO marking FROM pg_attribute JOIN pg_class c ON c.oid = attrelid AND relkind = 'r'
    WHERE attrelid = shared AND attnum > 0 AND NOT attisdropped AND kob_store.kob_mark_of(attoptions) IS NULL
      -- Somebody may have set it for a purpose of his own.
      AND (attoptions::text ~ 'n_distinct_inherited=(?![0-9]{1,4}[.][0-9]{1,4}[,}])') IS NOT TRUE;
  IF marking <> '' THEN
    EXECUTE format('LOCK TABLE ONLY %s IN SHARE UPDATE EXCLUSIVE MODE NOWAIT', shared);
    EXECUTE format('ALTER TABLE ONLY %s %s', shared, marking);
  END IF;
  SELECT string_agg(kob_store.kob_marking_sql(b.attname, b.attoptions, kob_store.kob_mark_of(t.attoptions)), ', ')
    INTO marking FROM pg_attribute b LEFT JOIN pg_attribute t
      ON t.attrelid = shared AND t.attname = b.attname AND t.attnum > 0 AND NOT t.attisdropped
    WHERE b.attrelid = beside AND b.attnum > 0 AND NOT b.attisdropped
      AND kob_store.kob_mark_of(b.attoptions) IS DISTINCT FROM kob_store.kob_mark_of(t.attoptions);
  IF marking <> '' THEN EXECUTE format('ALTER TABLE ONLY %s %s', beside, marking); END IF;
EXCEPTION WHEN object_in_use OR lock_not_available OR insufficient_privilege THEN
END $$;

-- Which column of a table each one beside it follows, after a dump has given all of them other places. Without a mark it
-- is that with the same name.
CREATE OR REPLACE FUNCTION kob_store.kob_same_columns(shared oid, beside oid)
RETURNS TABLE (place_beside smallint, place_in_table smallint) LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY WITH known AS MATERIALIZED (
      SELECT attrelid, attnum, attname, kob_store.kob_mark_of(attoptions) AS mark FROM pg_attribute
        WHERE attrelid IN (shared, beside) AND attnum > 0 AND NOT attisdropped)
    SELECT b.attnum, coalesce(marked.attnum, named.attnum) FROM known b
      LEFT JOIN known marked ON marked.attrelid = shared AND marked.mark = b.mark
      LEFT JOIN known named ON named.attrelid = shared AND named.attname = b.attname AND marked.attnum IS NULL
        AND (named.mark IN (SELECT mark FROM known WHERE attrelid = beside)) IS NOT TRUE
      WHERE b.attrelid = beside;
END $$;

-- `changes_places` as they are then, also for who comes before the owner.
CREATE OR REPLACE FUNCTION kob_store.kob_places_after_dump(registration bigint) RETURNS bigint[] LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT table_id::oid::bigint || array_agg(coalesce(place_in_table, -1)::bigint ORDER BY attnum)
    FROM kob_store.kob_registry JOIN pg_class c ON c.oid = changes_id JOIN pg_attribute ON attrelid = changes_id
    JOIN kob_store.kob_same_columns(table_id, changes_id) ON place_beside = attnum
    WHERE reg_id = registration AND attnum > CASE relname WHEN 'kob_b' || reg_id THEN 3 ELSE 2 END
      AND attname !~ '^kob_kept_' GROUP BY table_id);
END $$;

-- The column with the ids of rows may have got another name before the dump, of which the entry of the table doesn't know,
-- and another column the former one. What lies beside the table has an index by the ids and the column `behind` them.
CREATE OR REPLACE FUNCTION kob_store.kob_find_row_ids(registration bigint, beside regclass, behind text) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE shared CONSTANT oid := (SELECT table_id FROM kob_store.kob_registry WHERE reg_id = registration);
BEGIN
  UPDATE kob_store.kob_registry SET rowid_column = ids.attname FROM pg_index
    JOIN pg_attribute b ON b.attrelid = indrelid AND b.attnum = indkey[1] AND b.attname = behind
    JOIN pg_attribute known ON known.attrelid = indrelid AND known.attnum = indkey[0]
    JOIN kob_store.kob_same_columns(shared, beside) ON place_beside = known.attnum
    JOIN pg_attribute ids ON ids.attrelid = shared AND ids.attnum = place_in_table
    WHERE reg_id = registration AND indrelid = beside AND rowid_column COLLATE "C" <> ids.attname
      AND (rowid_place IS NULL OR rowid_column COLLATE "C" = known.attname);
END $$;
)";

// An edit that a later one has taken the place of, for all who see it, is asked nothing: it goes
// when the tree is tidied, or is the past of its branch.
constexpr char kTest[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_test_edits(registration bigint, demand text, meaning text) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  edits regclass;
  row_id name;
  has_branches boolean;
  unfit text[];
BEGIN
  SELECT changes_id, attname, relname = 'kob_b' || reg_id INTO edits, row_id, has_branches FROM kob_store.kob_registry
    JOIN pg_class c ON c.oid = changes_id JOIN pg_attribute ON attrelid = table_id AND attnum = rowid_place
    WHERE reg_id = registration;
  EXECUTE format(CASE WHEN has_branches THEN
      'SELECT ARRAY(SELECT format(''row %%s in branch "%%s"'', v.%1$I, b.name) FROM (SELECT * FROM %2$s '
          'WHERE kob_state > 0 AND kob_gone = 0 AND kob_post IS NULL AND %3$s IS FALSE) v '
        'JOIN kob_store.kob_branches b ON b.branch_id = v.kob_state >> 40 WHERE NOT EXISTS (SELECT 1 FROM %2$s later '
          'WHERE later.%1$I = v.%1$I AND later.kob_state > v.kob_state AND later.kob_state >> 40 = v.kob_state >> 40) '
        'ORDER BY v.%1$I LIMIT 6)'
    ELSE
      'WITH RECURSIVE unfit AS MATERIALIZED (SELECT %1$I AS id, kob_state FROM %2$s WHERE kob_gone = 0 AND %3$s IS FALSE), '
        'line (seen, state) AS (SELECT state_id, state_id FROM kob_store.kob_states s WHERE state_id > 0 '
          'AND EXISTS (SELECT 1 FROM unfit) AND (state_id IN (SELECT state_id FROM kob_store.kob_versions) '
            'OR NOT EXISTS (SELECT 1 FROM kob_store.kob_states WHERE parent_state_id = s.state_id AND state_id > 0)) '
          'UNION ALL SELECT seen, parent_state_id FROM line JOIN kob_store.kob_states ON state_id = state '
            'WHERE parent_state_id BETWEEN 1 AND state_id - 1) '
      'SELECT ARRAY(SELECT format(''row %%s in %%s'', v.id, coalesce((SELECT format(''version "%%s.%%s"'', owner, name) '
            'FROM kob_store.kob_versions WHERE state_id = min(l.seen) ORDER BY version_id LIMIT 1), '
            '''state '' || min(l.seen))) '
        'FROM unfit v JOIN line l ON l.state = v.kob_state WHERE NOT EXISTS (SELECT 1 FROM %2$s later '
          'JOIN line o ON o.state = later.kob_state AND o.seen = l.seen '
          'WHERE later.%1$I = v.id AND later.kob_state > v.kob_state) '
        'GROUP BY v.id ORDER BY v.id LIMIT 6)'
    END, row_id, edits, demand) INTO unfit;
  IF unfit <> '{}' THEN
    RAISE check_violation USING MESSAGE = format('%s is not satisfied by %s%s', meaning,
      array_to_string(unfit[:5], ', '), CASE WHEN cardinality(unfit) > 5 THEN ', and others' END);
  END IF;
END $$;
)";

// Gives the changes of a table the columns and conditions that this has now. A column is known by
// its place, which it keeps whatever its name is. A dump gives the table another number, and all
// columns new places: then their marks tell which belong together.
//
// Edited rows have in a new column what the table has there for them: a UUID or a number that each
// row got when another program added the column is that row's. What a default branch was before had
// no such column, and gets it only where each row got a value of its own. Rows that are not in the
// table have one value in all states.
//
// Row ids that were made anew belong to other rows, so the changes take them only while they are
// empty.
//
// Expressions of the table go there as texts, which are the same in all sessions.
//
// What another program has forbidden since is not asked of changes that are there. Who does it here
// is refused while somebody sees such an edit, as he is for rows of the table. Nothing is asked of
// rows that are gone, of what a default branch was before, or of edits that were posted there. Only
// the owner of the table can do all this.
//
// Conditions and defaults are compared as PostgreSQL writes them. One that it writes otherwise each
// time is only made anew.
constexpr char kFollow[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_follow_columns(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp SET constraint_exclusion = off
SET extra_float_digits = 3 SET datestyle = 'ISO, YMD' SET intervalstyle = postgres SET timezone = 'UTC'
SET bytea_output = hex SET xmloption = content SET lc_monetary = 'C' AS $$
DECLARE
  base regclass;
  changes regclass;
  places bigint[];
  has_branches boolean;
  own int;  -- columns of the changes, before those of the table
  row_id record;
  has_new_ids boolean;
  has_edits boolean;
  altering text;
  demands bigint;  -- as they are before the look at them: somebody may change them meanwhile
  change record;
BEGIN
  SELECT table_id, changes_id, changes_places, relname = 'kob_b' || reg_id, kob_store.kob_demands(table_id)
    INTO base, changes, places, has_branches, demands
    FROM kob_store.kob_registry JOIN pg_class c ON c.oid = changes_id WHERE reg_id = registration;
  own := CASE WHEN has_branches THEN 3 ELSE 2 END;
  altering := format('ALTER TABLE %s ', changes);
  IF NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = changes), 'USAGE')
    OR NOT kob_store.kob_hold_safe(base, false, false)
    OR NOT kob_store.kob_hold_safe(changes, true, false)
  THEN
    RETURN;
  END IF;
  PERFORM kob_store.kob_check_paths(registration, true), kob_store.kob_keep_type(changes);
  IF places[1] <> base::oid::bigint THEN PERFORM kob_store.kob_find_row_ids(registration, changes, 'kob_state'); END IF;
  SELECT attnum AS place, attname AS name INTO row_id FROM kob_store.kob_registry JOIN pg_attribute
    ON attrelid = table_id AND attnum = rowid_place AND NOT attisdropped WHERE reg_id = registration;
  IF NOT FOUND THEN  -- without it nobody would know the rows that were edited
    RAISE object_not_in_prerequisite_state USING MESSAGE =
      format('%s has lost the column with the ids of its rows', base);
  END IF;
  IF places[1] <> base::oid::bigint THEN places := kob_store.kob_places_after_dump(registration); END IF;
  has_new_ids := cardinality(places) > 1 AND row_id.place <> ALL (places[2:]);
  IF has_new_ids THEN
    EXECUTE format('SELECT EXISTS (SELECT 1 FROM %s)', changes) INTO has_edits;
    IF has_edits THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE = format('the ids of rows in column "%s" '
        'of %s are new ones, and versions or branches have edits of its rows by the former ones',
        row_id.name, base);
    ELSIF NOT EXISTS (SELECT 1 FROM pg_index WHERE indrelid = base AND indisunique
      AND indnkeyatts = 1 AND indkey[0] = row_id.place AND indpred IS NULL)
    THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE = format('column "%s" of %s has the ids of '
        'its rows, but is no key: add a primary key', row_id.name, base);
    END IF;
  END IF;
  FOR change IN
    WITH present AS (
      SELECT attnum, attname, format_type(atttypid, atttypmod) AS type, attnotnull, attgenerated <> '' AS is_computed,
          atthasdef AND NOT atthasmissing OR attidentity <> '' AS has_own_values,
          CASE WHEN atthasmissing THEN quote_literal((attmissingval::text::text[])[1]) END AS constant,
          -- Without a tie to the sequence, which would keep that from being dropped.
          CASE WHEN attidentity <> ''
            THEN format('nextval((%L::text)::regclass)', pg_get_serial_sequence(base::text, attname))
            ELSE regexp_replace(pg_get_expr(adbin, adrelid), '(''(?:[^'']|'''')*'')::regclass', '(\1::text)::regclass', 'g')
          END AS value, kob_store.kob_is_ours(pg_attribute.xmin) AS is_ours
        FROM pg_attribute LEFT JOIN pg_attrdef ON adrelid = attrelid AND adnum = attnum
        WHERE attrelid = base AND attnum > 0 AND NOT attisdropped),
    known AS (
      SELECT attname, format_type(atttypid, atttypmod) AS type, attnotnull, attgenerated = '' AS is_stored,
          pg_get_expr(adbin, adrelid) AS value, places[1 + row_number() OVER (ORDER BY attnum)] AS place,
          format('kob_kept_%s_%s', attrelid::oid, attnum) AS kept
        FROM pg_attribute LEFT JOIN pg_attrdef ON adrelid = attrelid AND adnum = attnum
        WHERE attrelid = changes AND attnum > own AND NOT attisdropped AND attname !~ '^kob_kept_'),
    new AS (SELECT * FROM present WHERE attnum <> ALL (places[2:])),
    retyped AS (
      SELECT p.*, k.type AS old_type, kept FROM known k JOIN present p ON attnum = place WHERE k.type <> p.type),
    -- Rows get other values, of which no condition is asked meanwhile.
    changed AS (
      SELECT EXISTS (SELECT 1 FROM new) OR EXISTS (SELECT 1 FROM known k LEFT JOIN present p ON attnum = place
        WHERE k.type IS DISTINCT FROM p.type) AS is_anew),
    conditions AS (
      SELECT conname AS name, oid::bigint AS place, pg_get_expr(conbin, conrelid) AS condition,
          format('the condition "%s"', conname) AS meaning, convalidated AND kob_store.kob_is_ours(xmin) AS is_ours
        FROM pg_constraint WHERE contype = 'c' AND conrelid = base
          AND (NOT has_branches OR kob_store.kob_has_own_paths('pg_constraint'::regclass, oid))
      UNION ALL SELECT 'kob_there_' || attnum, attnum, format('(%I IS NOT NULL)', attname),
          format('NOT NULL of column "%s"', attname), is_ours
        FROM present p WHERE attnotnull AND (has_branches OR cardinality(places) > 1
          AND NOT EXISTS (SELECT 1 FROM known k WHERE place = attnum AND k.attnotnull))),
    checks AS (
      SELECT *, format('((kob_gone = 1) OR %s%s)', CASE WHEN has_branches
          THEN '(kob_state < 0) OR (kob_post IS NOT NULL) OR ' END, condition) AS demand FROM conditions),
    known_checks AS (
      SELECT conname AS name, pg_get_expr(conbin, conrelid) AS demand
        FROM pg_constraint WHERE contype = 'c' AND conrelid = changes),
    new_checks AS (
      SELECT c.* FROM changed, checks c LEFT JOIN known_checks k USING (name, demand) WHERE is_anew OR k.name IS NULL)
    SELECT step, name, kept, type, value, CASE WHEN step IN (11, 13) THEN sql ELSE altering || sql END AS sql FROM (
      SELECT 1 AS step, false AS is_later, 0 AS place, k.name, NULL AS kept, NULL AS type, NULL AS value,
          format('DROP CONSTRAINT %I', k.name) AS sql
        FROM changed, known_checks k LEFT JOIN checks c USING (name, demand) WHERE is_anew OR c.name IS NULL
      -- What is computed of others goes before them.
      UNION ALL SELECT 2, is_stored, place, attname, kept, '', '', format('DROP COLUMN %I', attname)
        FROM known WHERE place NOT IN (SELECT attnum FROM present)
      UNION ALL SELECT 3, false, place, k.attname, NULL, NULL, NULL,
          format('RENAME COLUMN %I TO kob_renamed_%s', k.attname, place)
        FROM known k JOIN present p ON attnum = place WHERE k.attname <> p.attname
      UNION ALL SELECT 4, false, place, p.attname, NULL, NULL, NULL,
          format('RENAME COLUMN kob_renamed_%s TO %I', place, p.attname)
        FROM known k JOIN present p ON attnum = place WHERE k.attname <> p.attname
      UNION ALL SELECT 5, false, place, p.attname, NULL, NULL, NULL,
          format('ALTER COLUMN %I DROP EXPRESSION', p.attname)
        FROM known k JOIN present p ON attnum = place WHERE NOT k.is_stored AND NOT p.is_computed
      UNION ALL SELECT 5, true, attnum, attname, NULL, NULL, NULL, format('ALTER COLUMN %I DROP DEFAULT', attname)
        FROM retyped WHERE NOT is_computed
      UNION ALL SELECT 6, is_computed, attnum, attname, kept,
          type || CASE WHEN is_computed THEN ' GENERATED ALWAYS AS (' || value || ') STORED' ELSE '' END,
          CASE WHEN is_computed THEN '' ELSE kob_store.kob_retyped(kept, old_type, type) END,
          format('ALTER COLUMN %I TYPE %s', attname, type) || CASE WHEN is_computed THEN ''
            ELSE ' USING ' || kob_store.kob_retyped(attname, old_type, type) END
        FROM retyped
      UNION ALL SELECT 8, false, place, p.attname, NULL, NULL, NULL,
          format('ALTER COLUMN %I DROP NOT NULL', p.attname)
        FROM known k JOIN present p ON attnum = place WHERE k.attnotnull AND NOT p.attnotnull
      UNION ALL SELECT 9, is_computed, attnum, attname, NULL, NULL, NULL, format('ADD COLUMN %I %s', attname, type)
          || CASE WHEN is_computed THEN ' GENERATED ALWAYS AS (' || value || ') STORED'
            ELSE coalesce(' DEFAULT ' || coalesce(constant, value), '') END
          || CASE WHEN attnotnull AND NOT has_branches AND cardinality(places) = 1 THEN ' NOT NULL' ELSE '' END
        FROM new
      -- A new column has what the rows got that were there. New ones may have another default by now, or none.
      UNION ALL SELECT 10, false, attnum, p.attname, NULL, NULL, NULL,
          format('ALTER COLUMN %I ', p.attname) || coalesce('SET DEFAULT ' || p.value, 'DROP DEFAULT')
        FROM present p LEFT JOIN known k ON place = attnum
        WHERE NOT is_computed AND CASE WHEN place IS NULL THEN constant <> ''
          WHEN k.type <> p.type THEN p.value <> '' ELSE k.value IS DISTINCT FROM p.value END
      UNION ALL SELECT 11, false, attnum, attname, NULL, NULL, NULL,
          format('UPDATE %1$s v SET %2$I = given.%2$I FROM (SELECT '
            'DISTINCT ON (%3$I) %3$I, %2$I FROM (SELECT 0 AS kob_rank, 0 AS kob_state, %3$I, %2$I '
            'FROM %4$s WHERE %3$I IN (SELECT %3$I FROM %1$s) UNION ALL SELECT 1, kob_state, %3$I, %2$I '
            'FROM %1$s) known ORDER BY %3$I, kob_rank, kob_state) given WHERE given.%3$I = v.%3$I AND '
            'ROW(given.%2$I)::record *<> ROW(v.%2$I)::record%5$s', changes, attname, row_id.name, base,
          CASE WHEN NOT has_own_values THEN ' AND v.kob_state > 0' END)
        FROM new WHERE NOT is_computed AND cardinality(places) > 1 AND NOT has_new_ids
      UNION ALL SELECT 12, false, place, name, NULL, NULL, NULL,
          format('ADD CONSTRAINT %I CHECK %s NOT VALID', name, demand) FROM new_checks
      UNION ALL SELECT 13, false, place, name, NULL, NULL, NULL,
          format('SELECT kob_store.kob_test_edits(%s, %L, %L)', registration, condition, meaning)
        FROM new_checks WHERE is_ours AND cardinality(places) > 1
      ) steps ORDER BY step, is_later, place
  LOOP
    BEGIN
      BEGIN
        EXECUTE change.sql;
      EXCEPTION WHEN feature_not_supported OR dependent_objects_still_exist THEN
        IF change.kept IS NULL THEN RAISE; END IF;
        PERFORM kob_store.kob_keep_column(changes, change.name, change.kept, change.type, change.value);
      END;
    EXCEPTION WHEN transaction_rollback THEN
      RAISE;  -- as of a deadlock with somebody who edits
    WHEN object_in_use THEN  -- by a statement of this very session
      RAISE SQLSTATE 'KB008' USING MESSAGE = format('columns of %s were changed by SQL, and its versions or '
        'branches still have the former ones: its owner must connect once', base);
    WHEN OTHERS THEN
      RAISE EXCEPTION USING ERRCODE = SQLSTATE, MESSAGE = format('versions or branches have edits of '
        '%s that don''t fit its columns: %s', base, SQLERRM);
    END;
  END LOOP;
  -- Edits would have got nothing from there.
  IF FOUND AND NOT kob_store.kob_sees_rows(base) THEN PERFORM kob_store.kob_hold_present(); END IF;  -- which fails
  IF has_new_ids THEN
    EXECUTE format('ALTER TABLE %s ADD PRIMARY KEY (%I, kob_state)', changes, row_id.name);
  END IF;
  SELECT base::oid::bigint || array_agg(b.attnum::bigint ORDER BY c.attnum) INTO places
    FROM pg_attribute c JOIN pg_attribute b
      ON b.attrelid = base AND b.attname = c.attname AND NOT b.attisdropped
    WHERE c.attrelid = changes AND c.attnum > own AND NOT c.attisdropped;
  UPDATE kob_store.kob_registry SET changes_places = places, changes_demands = demands
    WHERE reg_id = registration AND (changes_places, changes_demands) IS DISTINCT FROM (places, demands);
  PERFORM kob_store.kob_mark_columns(base, changes);
  IF EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = base
    AND tgname = 'kob_branch_insert_' || registration)
  THEN
    PERFORM kob_store.kob_write_branch_trigger(registration);
  END IF;
END $$;
)";

}  // namespace

std::string followed_columns_sql() {
  return std::string(kDemands) + kMarks + kTest + kFollow;
}

}  // namespace kob::store
