// What the database itself has for tables with versions.
#include "own/session/entry_rights.h"
#include "own/versions/kept_columns.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {
namespace {

constexpr char kTables[] =
    "CREATE TABLE kob_states (state_id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "parent_state_id INTEGER NOT NULL, owner TEXT NOT NULL, creation_time INTEGER NOT NULL, "
    "closing_time INTEGER NOT NULL, lineage_name INTEGER NOT NULL);"
    "CREATE INDEX kob_states_parent ON kob_states (parent_state_id);"

    // Names are compared without their case by whoever compares them: people ask for versions by
    // SQL of their own, and LIKE takes no column that does it by itself.
    "CREATE TABLE kob_versions (version_id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "name TEXT NOT NULL, owner TEXT NOT NULL, flags INTEGER NOT NULL, state_id INTEGER NOT NULL, "
    "description TEXT NOT NULL, parent_version_id INTEGER NOT NULL, creation_time INTEGER NOT "
    "NULL);"
    "CREATE UNIQUE INDEX kob_versions_name ON kob_versions (owner COLLATE NOCASE, name COLLATE "
    "NOCASE);"

    // The table with the changes; and that of the registration when its columns were compared last,
    // with the places there of the columns of the changes, behind their own two.
    "ALTER TABLE kob_registry ADD COLUMN changes_id regclass, ADD COLUMN changes_places bigint[];";

// Whoever edits versions also tidies up after others. So the tree is changed by all who may change
// any table, and read by the others.
constexpr char kRights[] = R"(
CREATE FUNCTION kob_store.kob_check_editor() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE has_table_privilege(table_id, 'INSERT, UPDATE, DELETE'))
    AND NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE')
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may change a table changes versions';
  END IF;
  RETURN NULL;
END $$;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_states
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_editor();
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_versions
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_editor();
)";

// kob_line(): a line of show_lines(). Between the look at the tree and the statement others may
// have tidied the state away, and its changes would be missing without a word.
//
// kob_edited(): the state itself, which must be open, and stays so until the transaction ends.
//
// kob_check_base(): the rows of the table itself are those of all versions that have not changed
// them. While there are states only write_to_base() changes them.
constexpr char kLine[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_line(lines text, which text) RETURNS bigint[]
LANGUAGE plpgsql STABLE PARALLEL SAFE AS $$
DECLARE
  state bigint;
BEGIN
  -- One or two. To count them would take five times as long, at each row that somebody asks for.
  FOREACH state IN ARRAY pg_catalog.current_setting('kob.states_' || lines)::bigint[] LOOP
    IF NOT EXISTS (SELECT FROM kob_store.kob_states WHERE state_id = state) THEN
      RAISE SQLSTATE 'KB001' USING MESSAGE = 'kob: the state is not there any more';
    END IF;
  END LOOP;
  RETURN pg_catalog.current_setting('kob.line_' || lines || '_' || which);
END $$;
)";
constexpr char kFunctions[] = R"(
CREATE FUNCTION kob_store.kob_edited(state bigint) RETURNS bigint LANGUAGE plpgsql AS $$
DECLARE
  closed bigint;
BEGIN
  SELECT closing_time INTO closed FROM kob_store.kob_states WHERE state_id = state FOR KEY SHARE;
  IF closed IS NULL THEN
    RAISE SQLSTATE 'KB001' USING MESSAGE = 'kob: the state is not there any more';
  ELSIF closed <> 0 THEN
    RAISE SQLSTATE 'KB002' USING MESSAGE = 'kob: the state is closed';
  END IF;
  RETURN state;
END $$;
)";

constexpr char kCheckBase[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_base() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_states)
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = -1)
    -- One that has come from another store, without its entries, has no versions here.
    AND EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE table_id = TG_RELID AND changes_id IS NOT NULL)
  THEN
    RAISE SQLSTATE 'KB003' USING MESSAGE = format(
      'kob: a state must be set: %I.%I has versions, so its rows are changed by GX_stream_set_state64, '
      'or by anybody after GX_registration_make_single_version', TG_TABLE_SCHEMA, TG_TABLE_NAME);
  END IF;
  RETURN NULL;
END $$;
)";

// Streams remember the line of their state, and would go on without the changes of one that is
// gone. That of BaseIsOpen is none.
constexpr char kTellStates[] = R"(
CREATE TRIGGER kob_tell_end AFTER DELETE ON kob_store.kob_states
  FOR EACH ROW WHEN (OLD.state_id > 0) EXECUTE FUNCTION kob_store.kob_tell();
)";

// Gives the changes of a table the columns and conditions that this has now. A column is known by
// its place, which it keeps whatever its name is. A dump gives the table another number, and all
// columns new places: then those of the same name belong together.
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
// What others have forbidden since is not asked of changes that are there. Nor is anything of what
// a default branch was before, or of rows that are gone there. Only the owner of the table can do
// all this.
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
  change record;
BEGIN
  SELECT table_id, changes_id, changes_places, relname = 'kob_b' || reg_id
    INTO base, changes, places, has_branches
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
  SELECT attnum AS place, attname AS name INTO row_id FROM kob_store.kob_registry JOIN pg_attribute
    ON attrelid = table_id AND attnum = rowid_place AND NOT attisdropped WHERE reg_id = registration;
  IF NOT FOUND THEN  -- without it nobody would know the rows that were edited
    RAISE object_not_in_prerequisite_state USING MESSAGE =
      format('%s has lost the column with the ids of its rows', base);
  END IF;
  IF places[1] <> base::oid::bigint THEN
    SELECT base::oid::bigint || array_agg(coalesce(b.attnum, -1)::bigint ORDER BY c.attnum) INTO places
      FROM pg_attribute c LEFT JOIN pg_attribute b
        ON b.attrelid = base AND b.attname = c.attname AND NOT b.attisdropped
      WHERE c.attrelid = changes AND c.attnum > own AND NOT c.attisdropped AND c.attname !~ '^kob_kept_';
  END IF;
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
          CASE WHEN attidentity <> ''
            THEN format('nextval(%L::text)', pg_get_serial_sequence(base::text, attname))
            ELSE replace(pg_get_expr(adbin, adrelid), '::regclass)', '::text)') END AS value
        FROM pg_attribute LEFT JOIN pg_attrdef ON adrelid = attrelid AND adnum = attnum
        WHERE attrelid = base AND attnum > 0 AND NOT attisdropped),
    known AS (
      SELECT attname, format_type(atttypid, atttypmod) AS type, attnotnull, attgenerated = '' AS is_stored,
          places[1 + row_number() OVER (ORDER BY attnum)] AS place,
          format('kob_kept_%s_%s', attrelid::oid, attnum) AS kept
        FROM pg_attribute WHERE attrelid = changes AND attnum > own AND NOT attisdropped
          AND attname !~ '^kob_kept_'),
    new AS (SELECT * FROM present WHERE attnum <> ALL (places[2:])),
    retyped AS (
      SELECT p.*, k.type AS old_type, kept FROM known k JOIN present p ON attnum = place WHERE k.type <> p.type),
    -- Rows get other values, of which no condition is asked meanwhile.
    changed AS (
      SELECT EXISTS (SELECT 1 FROM new) OR EXISTS (SELECT 1 FROM known k LEFT JOIN present p ON attnum = place
        WHERE k.type IS DISTINCT FROM p.type) AS is_anew),
    known_checks AS (SELECT conname FROM pg_constraint WHERE contype = 'c' AND conrelid = changes),
    checks AS (
      SELECT conname, oid::bigint AS place, pg_get_expr(conbin, conrelid) AS condition
        FROM pg_constraint WHERE contype = 'c' AND conrelid = base
          AND (NOT has_branches OR kob_store.kob_has_own_paths('pg_constraint'::regclass, oid))
      UNION ALL SELECT 'kob_there_' || attnum, attnum, format('%I IS NOT NULL', attname)
        FROM present p WHERE attnotnull AND (has_branches OR cardinality(places) > 1
          AND NOT EXISTS (SELECT 1 FROM known k WHERE place = attnum AND k.attnotnull)))
    SELECT step, name, kept, type, value, CASE step WHEN 11 THEN sql ELSE altering || sql END AS sql FROM (
      SELECT 1 AS step, false AS is_later, 0 AS place, conname AS name, NULL AS kept, NULL AS type, NULL AS value,
          format('DROP CONSTRAINT %I', conname) AS sql
        FROM known_checks, changed WHERE is_anew OR conname NOT IN (SELECT conname FROM checks)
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
      UNION ALL SELECT 7, false, attnum, attname, NULL, NULL, NULL,
          format('ALTER COLUMN %I SET DEFAULT %s', attname, value)
        FROM retyped WHERE NOT is_computed AND value <> ''
      UNION ALL SELECT 8, false, place, p.attname, NULL, NULL, NULL,
          format('ALTER COLUMN %I DROP NOT NULL', p.attname)
        FROM known k JOIN present p ON attnum = place WHERE k.attnotnull AND NOT p.attnotnull
      UNION ALL SELECT 9, is_computed, attnum, attname, NULL, NULL, NULL, format('ADD COLUMN %I %s', attname, type)
          || CASE WHEN is_computed THEN ' GENERATED ALWAYS AS (' || value || ') STORED'
            ELSE coalesce(' DEFAULT ' || coalesce(constant, value), '') END
          || CASE WHEN attnotnull AND NOT has_branches AND cardinality(places) = 1 THEN ' NOT NULL' ELSE '' END
        FROM new
      -- New rows may have another default by now than those that were there, or none.
      UNION ALL SELECT 10, false, attnum, attname, NULL, NULL, NULL,
          format('ALTER COLUMN %I ', attname) || coalesce('SET DEFAULT ' || value, 'DROP DEFAULT')
        FROM new WHERE constant <> '' AND NOT is_computed
      UNION ALL SELECT 11, false, attnum, attname, NULL, NULL, NULL,
          format('UPDATE %1$s v SET %2$I = given.%2$I FROM (SELECT '
            'DISTINCT ON (%3$I) %3$I, %2$I FROM (SELECT 0 AS kob_rank, 0 AS kob_state, %3$I, %2$I '
            'FROM %4$s WHERE %3$I IN (SELECT %3$I FROM %1$s) UNION ALL SELECT 1, kob_state, %3$I, %2$I '
            'FROM %1$s) known ORDER BY %3$I, kob_rank, kob_state) given WHERE given.%3$I = v.%3$I AND '
            'ROW(given.%2$I)::record *<> ROW(v.%2$I)::record%5$s', changes, attname, row_id.name, base,
          CASE WHEN NOT has_own_values THEN ' AND v.kob_state > 0' END)
        FROM new WHERE NOT is_computed AND cardinality(places) > 1 AND NOT has_new_ids
      UNION ALL SELECT 12, false, place, conname, NULL, NULL, NULL,
          format('ADD CONSTRAINT %I CHECK (%s%s) NOT VALID', conname, CASE WHEN has_branches
            THEN 'kob_gone = 1 OR kob_state < 0 OR ' WHEN conname ~ '^kob_there_' THEN 'kob_gone = 1 OR ' END, condition)
        FROM checks, changed WHERE is_anew OR conname NOT IN (SELECT conname FROM known_checks)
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
    WHEN OTHERS THEN
      RAISE EXCEPTION USING ERRCODE = SQLSTATE, MESSAGE = format('versions or branches have edits of '
        '%s that don''t fit its columns%s', base,
        -- Where edits are posted it is known already why they don't.
        CASE SQLSTATE WHEN '55006' THEN '' ELSE ': ' || SQLERRM END);
    END;
  END LOOP;
  IF has_new_ids THEN
    EXECUTE format('ALTER TABLE %s ADD PRIMARY KEY (%I, kob_state)', changes, row_id.name);
  END IF;
  SELECT base::oid::bigint || array_agg(b.attnum::bigint ORDER BY c.attnum) INTO places
    FROM pg_attribute c JOIN pg_attribute b
      ON b.attrelid = base AND b.attname = c.attname AND NOT b.attisdropped
    WHERE c.attrelid = changes AND c.attnum > own AND NOT c.attisdropped;
  UPDATE kob_store.kob_registry SET changes_places = places
    WHERE reg_id = registration AND changes_places IS DISTINCT FROM places;
  IF EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = base
    AND tgname = 'kob_branch_insert_' || registration)
  THEN
    PERFORM kob_store.kob_write_branch_trigger(registration);
  END IF;
END $$;
)";

}  // namespace

std::string states_tables_sql() {
  return std::string(kTables) + kRights + kLine + kFunctions + kCheckBase + kept_columns_sql() +
         kFollow + kTellStates;
}

// A version is chosen by its name, or by "owner.name", either in double quotes or not.
std::string states_views_sql() {
  return std::string(R"(
CREATE OR REPLACE VIEW kob.kob_states AS
  SELECT state_id, parent_state_id, owner::varchar(128), creation_time, closing_time, lineage_name
  FROM kob_store.kob_states WHERE state_id > 0;
CREATE OR REPLACE VIEW kob.kob_versions AS
  SELECT version_id::integer, name::varchar(64), owner::varchar(128), flags::integer AS status, state_id,
    description::varchar(64), parent_version_id::integer, creation_time
  FROM kob_store.kob_versions;

-- The line of the current version, as of whatever asks for it: the id of that version is a setting
-- of the session, which anybody can change. A view of a table may be read by who may not read the
-- table.
CREATE OR REPLACE FUNCTION kob_store.kob_current_line() RETURNS bigint[] LANGUAGE plpgsql
STABLE PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  version bigint := coalesce(nullif(current_setting('kob.version', true), ''), '1');
BEGIN
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_versions WHERE version_id = version) THEN
    RAISE SQLSTATE 'KB004' USING MESSAGE = 'kob: the current version is not there any more';
  ELSIF version > 1 AND EXISTS (SELECT 1 FROM kob_store.kob_versions
    WHERE version_id = version AND flags & 3 = 0 AND NOT )") +
         acts_for_sql("owner") + R"()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only the owner of the current version sees it';
  END IF;
  RETURN ARRAY(WITH RECURSIVE line(id) AS (
      SELECT state_id FROM kob_store.kob_versions WHERE version_id = version
      UNION ALL SELECT parent_state_id FROM line JOIN kob_store.kob_states
        ON state_id = id AND parent_state_id < id)
    SELECT id FROM line);
END $$;

-- Nothing of tables that the user may not read.
CREATE OR REPLACE FUNCTION kob_store.kob_changing_states(changes regclass) RETURNS SETOF bigint
LANGUAGE plpgsql VOLATILE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN QUERY SELECT unnest(kob_store.kob_all_changes(reg_id)) FROM kob_store.kob_registry
    WHERE changes_id = changes AND has_table_privilege(changes, 'SELECT')
      AND reg_id NOT IN (SELECT reg_id FROM kob_store.kob_branch_tables);
END $$;
CREATE OR REPLACE VIEW kob.kob_mvtables_modified AS
  SELECT state_id, reg_id::integer AS registration_id
  FROM kob_store.kob_registry, kob_store.kob_changing_states(changes_id) state_id;

CREATE OR REPLACE FUNCTION kob.kob_set_current_version(name text) RETURNS integer LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  version bigint;
BEGIN
  SELECT version_id INTO version FROM kob_store.kob_versions v
    WHERE lower(kob_set_current_version.name) IN (lower(v.name), lower(v.owner || '.' || v.name),
      lower('"' || v.name || '"'), lower('"' || v.owner || '"."' || v.name || '"'),
      lower(v.owner || '."' || v.name || '"'), lower('"' || v.owner || '".' || v.name))
    -- Somebody may have called his own one "owner.name".
    ORDER BY strpos(v.name, '.') > 0 AND lower(kob_set_current_version.name) = lower(v.name),
      lower(v.owner) <> lower(current_user), version_id LIMIT 1;
  IF version IS NULL THEN RETURN -126; END IF;
  IF EXISTS (SELECT 1 FROM kob_store.kob_versions v WHERE version_id = version AND version > 1
    AND flags & 3 = 0 AND NOT )" +
         acts_for_sql("owner") + R"() THEN
    RETURN -25;
  END IF;
  PERFORM set_config('kob.version', version::text, false);
  RETURN 0;
END $$;
)";
}

}  // namespace kob::store
