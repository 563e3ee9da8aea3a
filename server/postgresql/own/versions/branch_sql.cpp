// What the database itself has for tables with branches.
#include "own/versions/branch_tables.h"

namespace kob::store {
namespace {

// The moments are Julian days, as that of kob_clock. `kept_by` is the transaction that has changed
// the branch last.
constexpr char kTables[] =
    "CREATE TABLE kob_branches (branch_id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL, "
    "owner TEXT NOT NULL, flags INTEGER NOT NULL, description TEXT NOT NULL, "
    "service_name TEXT NOT NULL, branch_guid TEXT NOT NULL, creation_time REAL, "
    "branch_moment REAL, ancestor_moment REAL, previous_ancestor_moment REAL, "
    "reconcile_moment REAL, validation_moment REAL, trimmed_moment REAL, trimmed_ancestor REAL, "
    "kept_by xid8);"
    "CREATE UNIQUE INDEX kob_branches_name ON kob_branches (owner COLLATE NOCASE, name COLLATE "
    "NOCASE);"
    "CREATE TABLE kob_branch_edits (edit_id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "branch_id INTEGER NOT NULL, moment REAL NOT NULL, user_name TEXT NOT NULL);"
    "CREATE INDEX kob_edits_of_branch ON kob_branch_edits (branch_id, edit_id);"
    "CREATE TABLE kob_branch_tables (reg_id INTEGER PRIMARY KEY, start_moment REAL NOT NULL, "
    "last_pruned REAL, behavior_0 INTEGER NOT NULL, behavior_1 INTEGER NOT NULL);"
    // Clients note there which ids of rows they have reserved for a session.
    "CREATE TABLE kob_store.mvl_locks (type integer, registration_id integer, branch_id integer, "
    "num_ids integer, base_id_64 bigint, session_id varchar(40), user_identity varchar(255), "
    "service_name varchar(512));";

constexpr char kEntries[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_branch_table() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP <> 'INSERT' THEN PERFORM kob_store.kob_check_entry(OLD.reg_id, false); END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  PERFORM kob_store.kob_check_entry(NEW.reg_id, TG_OP = 'INSERT' OR NEW.reg_id <> OLD.reg_id);
  RETURN NEW;
END $$;
)";

constexpr char kBranches[] = R"(
-- The branch belongs to the present transaction until it ends. Its row changes with the first call,
-- so that transactions that look at an older state of the database are told that theirs has been
-- overtaken: their edits would lie under those of others. Restored from a dump, it may name a
-- transaction that is yet to come, but is then older than that.
CREATE FUNCTION kob_store.kob_keep_branch(branch bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  UPDATE kob_store.kob_branches SET kept_by = pg_current_xact_id() WHERE branch_id = branch
    AND (kept_by IS DISTINCT FROM pg_current_xact_id()
      OR age(xmin) > age(pg_current_xact_id()::xid));
END $$;

-- Those that come from a dump have their place.
CREATE FUNCTION kob_store.kob_place_edit() RETURNS trigger LANGUAGE plpgsql AS $$
BEGIN
  IF NEW.edit_id < 1099511627776 THEN
    NEW.edit_id := NEW.branch_id * 1099511627776 + NEW.edit_id;
  END IF;
  RETURN NEW;
END $$;
CREATE TRIGGER kob_place BEFORE INSERT ON kob_store.kob_branch_edits
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_place_edit();

-- Nobody remembers anything of branches but streams: that what they read is there.
CREATE TRIGGER kob_tell_trim AFTER UPDATE OF trimmed_moment, trimmed_ancestor
  ON kob_store.kob_branches FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_tell();
CREATE TRIGGER kob_tell_end AFTER DELETE ON kob_store.kob_branches
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_tell();

-- Whoever may change any table has branches, and reserves ids for them.
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_branches
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_editor();
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_branch_edits
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_editor();
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.mvl_locks
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_editor();

CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_branch_tables
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_branch_table();
)";

// --- The history of the default branch ---

// What a row was before the first change of a transaction is entered with kob_unsettled() in place
// of the moment. That comes with the commit: whoever took it earlier would keep all others from
// committing until then. It is another one for each transaction: in the index what the others have
// had there before stays until a VACUUM, and whoever looked for his own would pass by all of it.
constexpr char kHistory[] = R"(
-- By what the server has told (guard_default_branch).
CREATE OR REPLACE FUNCTION kob_store.kob_check_default_branch() RETURNS void LANGUAGE plpgsql AS $$
DECLARE refusal CONSTANT pg_catalog.text := coalesce(current_setting('kob.default_branch', true), '');
BEGIN
  IF refusal = 'KB005' THEN
    RAISE SQLSTATE 'KB005' USING MESSAGE = 'kob: the connection edits another branch';
  ELSIF refusal <> '' THEN
    RAISE SQLSTATE 'KB006' USING MESSAGE = 'kob: the branch session only reads';
  END IF;
END $$;

-- After the moment was given to entries of the open transaction there may be new ones for the same
-- rows. The first ones count: they tell what the rows were before all of it.
CREATE OR REPLACE FUNCTION kob_store.kob_join_entries(registration bigint, settled bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  unsettled CONSTANT bigint := kob_store.kob_unsettled();
  entries regclass;
  row_id text;
BEGIN
  PERFORM kob_store.kob_check_former_owner(registration);
  PERFORM kob_store.kob_keep_beside(registration);
  SELECT changes_id, quote_ident(attname) INTO entries, row_id
    FROM kob_store.kob_registry JOIN pg_index ON indrelid = changes_id AND indisprimary
    JOIN pg_attribute ON attrelid = indrelid AND attnum = indkey[0] WHERE reg_id = registration;
  EXECUTE format('UPDATE %1$s earlier SET kob_post = NULL FROM %1$s later '
    'WHERE earlier.kob_state = $1 AND later.kob_state = $2 AND later.%2$s = earlier.%2$s '
    'AND earlier.kob_post IS NOT NULL AND earlier.kob_post IS DISTINCT FROM later.kob_post',
    entries, row_id) USING settled, unsettled;
  EXECUTE format('DELETE FROM %1$s later USING %1$s earlier WHERE earlier.kob_state = $1 '
    'AND later.kob_state = $2 AND later.%2$s = earlier.%2$s', entries, row_id)
    USING settled, unsettled;
END $$;
)";

constexpr char kEntering[] = R"(
-- The statement that enters what another one has changed. Is a row changed otherwise in the
-- transaction in which it was posted, then that is no mere post. `follows`: the entries get the
-- columns that the table has by now. Their types are compared by their names, as
-- kob_follow_columns() does it. Behind it stands who owns the schema: when that is somebody else by now it
-- is another statement, too.
CREATE OR REPLACE FUNCTION kob_store.kob_entering_sql(registration bigint, operation text,
  follows boolean DEFAULT true) RETURNS text LANGUAGE plpgsql AS $$
DECLARE
  shared pg_catalog.regclass;
  entries pg_catalog.regclass;
  row_id pg_catalog.text;
  columns pg_catalog.text;
  nothing pg_catalog.text;  -- of a row that was not there, but its id
  known pg_catalog.text[];
  changed pg_catalog.text;
  is_given boolean;  -- to another owner
  host pg_catalog.text;
BEGIN
  FOR i IN 1 .. 2 LOOP
    SELECT table_id, changes_id, quote_ident(i.attname),
        string_agg(quote_ident(t.attname), ', ' ORDER BY t.attnum) FILTER (WHERE t.attgenerated = ''),
        -- NULL::type would have a domain test it.
        string_agg(CASE WHEN t.attnum = i.attnum THEN 'kob_row.' || quote_ident(t.attname)
          ELSE format('(NULL::%s).%I', changes_id, t.attname) END, ', ' ORDER BY t.attnum)
          FILTER (WHERE t.attgenerated = ''),
        array_agg(ROW(t.attname, format_type(t.atttypid, t.atttypmod))::text ORDER BY t.attnum),
        (SELECT pg_get_userbyid(relowner) <> current_user FROM pg_class WHERE oid = table_id),
        -- A dump brings the name, whose letters could end the comment. Elsewhere he may be no superuser.
        (SELECT md5(pg_get_userbyid(nspowner)) || pg_has_role(nspowner, relowner, 'USAGE')
          FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace WHERE c.oid = changes_id)
      INTO shared, entries, row_id, columns, nothing, known, is_given, host
      FROM kob_store.kob_registry JOIN pg_attribute i
        ON i.attrelid = table_id AND i.attnum = rowid_place AND NOT i.attisdropped
      JOIN pg_attribute t ON t.attrelid = table_id AND t.attnum > 0 AND NOT t.attisdropped
      WHERE reg_id = registration GROUP BY table_id, changes_id, i.attname;
    IF follows AND is_given THEN PERFORM kob_store.kob_check_former_owner(registration); END IF;
    EXIT WHEN NOT follows OR known = (
      SELECT array_agg(ROW(attname, format_type(atttypid, atttypmod))::text ORDER BY attnum)
      FROM pg_attribute WHERE attrelid = entries AND attnum > 3 AND NOT attisdropped)
      OR kob_store.kob_has_all_columns(registration);
    IF i = 2 THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE =
        format('the branches of %s can''t be given its columns', shared);
    END IF;
    -- Another program has changed the table since.
    PERFORM kob_store.kob_follow_columns(registration);
  END LOOP;
  -- All rows are entered then, and not only those that an older transaction sees.
  IF operation = 'TRUNCATE' AND NOT kob_store.kob_sees_rows(shared) THEN
    PERFORM kob_store.kob_hold_present();  -- which fails
  END IF;
  changed := CASE operation
    WHEN 'INSERT' THEN format('SELECT 1, %s FROM kob_new kob_row', nothing)
    WHEN 'DELETE' THEN format('SELECT 0, %s FROM kob_old', columns)
    WHEN 'UPDATE' THEN format('SELECT 0, %s FROM kob_old UNION ALL SELECT 1, %s FROM '
      '(SELECT %3$s FROM kob_new EXCEPT SELECT %3$s FROM kob_old) kob_row', columns, nothing, row_id)
    ELSE format('SELECT 0, %s FROM %s', columns, shared) END;
  RETURN format('INSERT INTO %s AS entry (kob_state, kob_post, kob_gone, %s) '
    'SELECT kob_store.kob_unsettled(), nullif(current_setting(''kob.posting'', true), '''')::bigint, '
    'changed.* FROM (%s) changed ON CONFLICT (%s, kob_state) DO UPDATE SET kob_post = NULL '
    'WHERE entry.kob_post IS NOT NULL AND entry.kob_post IS DISTINCT FROM excluded.kob_post /* %s */',
    entries, columns, changed, row_id, host);
END $$;
)";

constexpr char kBranchTrigger[] = R"(
-- Makes the function behind all triggers of a table: those for each statement, and the one that
-- comes with the commit and gives the entries its moment. Statements in its text are planned once,
-- but any program may change names at any time: so it runs them only while they are the right ones.
-- An owner who may make no functions any more goes on with the one that he has.
--
-- It runs with the rights of the owner, so what it names must be his. Who owns the schema could put
-- other tables there, with triggers, or give its name to another schema.
CREATE OR REPLACE FUNCTION kob_store.kob_check_unsettled(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_check_former_owner(registration);
  PERFORM kob_store.kob_hold_beside(registration);
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_registry JOIN pg_class e ON e.oid = changes_id
    JOIN pg_class u USING (relnamespace, relowner)
    WHERE reg_id = registration AND u.relname = 'kob_unsettled_' || registration)
  THEN
    RAISE insufficient_privilege USING MESSAGE =
      format('kob_unsettled_%s belongs to somebody else than its table', registration);
  END IF;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_note_unsettled(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_check_unsettled(registration);
  PERFORM kob_store.kob_keep_beside(registration);
  EXECUTE (SELECT format('INSERT INTO %I.kob_unsettled_%s VALUES (pg_current_xact_id()) '
      'ON CONFLICT DO NOTHING', nspname, registration)
    FROM kob_store.kob_registry JOIN pg_class c ON c.oid = changes_id
    JOIN pg_namespace n ON n.oid = relnamespace WHERE reg_id = registration);
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_settle_entries(registration bigint, unsettled regclass,
  settled bigint) RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_check_former_owner(registration);
  PERFORM kob_store.kob_keep_beside(registration);
  EXECUTE (SELECT format('UPDATE %s SET kob_state = $1 WHERE kob_state = kob_store.kob_unsettled()',
      changes_id) FROM kob_store.kob_registry WHERE reg_id = registration) USING settled;
  EXECUTE format('DELETE FROM %s WHERE tx = pg_current_xact_id()', unsettled);
END $$;

-- It takes time at each edit, and mostly there are no functions to look at.
CREATE OR REPLACE FUNCTION kob_store.kob_checking_sql(registration bigint) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE functions CONSTANT text[] := kob_store.kob_functions_beside(registration, false)::regprocedure[]::text[];
BEGIN
  IF functions = '{}' THEN RETURN ''; END IF;
  RETURN format('PERFORM kob_store.kob_check_functions(%s, %L);', registration, functions);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_write_branch_trigger(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  schema text;
  owner name;
  checking text;  -- where somebody else owns the schema
  known text := '';
  keeping text;
  entering text;
  function text;
  former regprocedure;
BEGIN
  PERFORM kob_store.kob_keep_name(changes_id) FROM kob_store.kob_registry WHERE reg_id = registration;
  SELECT quote_ident(nspname), CASE WHEN rolsuper OR s.oid = relowner THEN ''
      ELSE format('PERFORM kob_store.kob_check_unsettled(%s);', registration) END,
      (SELECT pg_get_userbyid(relowner) FROM pg_class WHERE oid = table_id)
    INTO schema, checking, owner FROM kob_store.kob_registry
    JOIN pg_class c ON c.oid = changes_id JOIN pg_namespace n ON n.oid = relnamespace
    JOIN pg_roles s ON s.oid = CASE pg_get_userbyid(nspowner) WHEN 'pg_database_owner' THEN
      (SELECT datdba FROM pg_database WHERE datname = current_database()) ELSE nspowner END
    WHERE reg_id = registration;
  PERFORM kob_store.kob_keep_type(to_regclass(format('%s.kob_unsettled_%s', schema, registration)));
  keeping := kob_store.kob_keeping_sql(registration, 'kob_settle',
    format('%s.kob_b%s', schema, registration), format('%s.kob_unsettled_%s', schema, registration));
  FOR entering IN SELECT kob_store.kob_entering_sql(registration, operation, false)
    FROM unnest('{INSERT,UPDATE,DELETE}'::text[]) operation
  LOOP
    known := known || format('WHEN %L THEN %s %s; INSERT INTO %s.kob_unsettled_%s VALUES '
      '(pg_current_xact_id()) ON CONFLICT DO NOTHING; ', entering, keeping, entering, schema, registration);
  END LOOP;
  function := format('%s.kob_branch_%s()', schema, registration);
  former := to_regprocedure(function);
  EXECUTE format('CREATE OR REPLACE FUNCTION %s RETURNS trigger LANGUAGE plpgsql '
    'SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS %L', function,
    format('#variable_conflict use_column
    DECLARE
      kob_entering text;
      kob_had_moment boolean;
      kob_settled bigint;
      kob_unsettled bigint;
    BEGIN
      IF NOT kob_store.kob_check_own_trigger(%1$s, TG_RELID) THEN RETURN NULL; END IF;
      IF TG_LEVEL = ''STATEMENT'' THEN
        PERFORM kob_store.kob_check_default_branch();
        %6$s %8$s
        kob_entering := kob_store.kob_entering_sql(%1$s, TG_OP);
        CASE kob_entering %2$s
        ELSE
          PERFORM kob_store.kob_note_unsettled(%1$s);  -- looks whose all of it is by now
          EXECUTE kob_entering;
        END CASE;
        IF coalesce(current_setting(''kob.changed_since'', true), '''') = '''' THEN
          PERFORM set_config(''kob.changed_since'', kob_store.kob_now()::text, true);
        END IF;
        RETURN NULL;
      END IF;
      kob_had_moment := kob_store.kob_has_moment();
      kob_settled := -round(kob_store.kob_take_moment() * 2147483648)::bigint;
      %6$s
      IF kob_had_moment THEN PERFORM kob_store.kob_join_entries(%1$s, kob_settled); END IF;
      IF (SELECT changes_id = to_regclass(%4$L) AND TG_RELID = to_regclass(%5$L)
        FROM kob_store.kob_registry WHERE reg_id = %1$s)
      THEN
        %7$s
        kob_unsettled := kob_store.kob_unsettled();
        UPDATE %3$s.kob_b%1$s SET kob_state = kob_settled WHERE kob_state = kob_unsettled;
        DELETE FROM %3$s.kob_unsettled_%1$s WHERE tx = pg_current_xact_id();
      ELSE
        PERFORM kob_store.kob_settle_entries(%1$s, TG_RELID, kob_settled);
      END IF;
      RETURN NULL;
    END', registration, known, schema, format('%s.kob_b%s', schema, registration),
    format('%s.kob_unsettled_%s', schema, registration), checking, keeping,
    kob_store.kob_checking_sql(registration)));
  -- Somebody may have made it just now, and keep the rights that he has given on it.
  PERFORM kob_store.kob_check_function(registration, function);
  -- A new one would run with the rights of whoever comes by, for all who give it to their tables.
  IF to_regprocedure(function) IS DISTINCT FROM former THEN
    EXECUTE format('REVOKE ALL ON FUNCTION %s FROM PUBLIC', function);
    EXECUTE format('ALTER FUNCTION %s OWNER TO %I', function, owner);
  END IF;
EXCEPTION WHEN insufficient_privilege THEN
  -- Where several may create functions somebody may have been there first.
  IF NOT EXISTS (SELECT 1 FROM pg_proc JOIN kob_store.kob_registry ON reg_id = registration
    JOIN pg_class c ON c.oid = table_id
    WHERE pg_proc.oid = to_regprocedure(function)
      AND proowner = relowner)
  THEN
    RAISE;
  END IF;
END $$;
)";

constexpr char kSettle[] = R"(
-- The same for all tables, before the transaction ends. `wanted` is the moment that it shall have when
-- it has none, and has changed nothing behind that: who takes up "now" means to see his own changes,
-- too. Whoever has a moment keeps the others from committing. So he has the right to change as well
-- (Database::keep_others_off), which is taken first, else two could wait for each other.
CREATE OR REPLACE FUNCTION kob_store.kob_settle(wanted double precision) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  since CONSTANT double precision := nullif(current_setting('kob.changed_since', true), '');
  triggers text;
  gives_moment CONSTANT boolean := wanted >= since
    AND coalesce(current_setting('kob.wanted_moment', true), '') = '';
BEGIN
  IF since IS NULL THEN RETURN; END IF;
  PERFORM pg_advisory_xact_lock(7040866);
  -- A name means all constraints in its schema that have it, also those of others who may create
  -- some there. One that can't be put off would make the statement fail.
  SELECT string_agg(format('%I.%I', nspname, conname), ', ') INTO triggers
    FROM pg_constraint c JOIN pg_namespace n ON n.oid = connamespace
    WHERE contype = 't' AND conname ~ '^kob_settle_[0-9]+$' AND has_schema_privilege(n.oid, 'USAGE')
      AND NOT EXISTS (SELECT 1 FROM pg_constraint o WHERE o.connamespace = c.connamespace
        AND o.conname = c.conname AND NOT o.condeferrable);
  IF triggers IS NULL THEN RETURN; END IF;  -- he may not look there, and has his moment at the end
  IF gives_moment THEN PERFORM set_config('kob.wanted_moment', wanted::text, false); END IF;
  EXECUTE format('SET CONSTRAINTS %s IMMEDIATE', triggers);
  EXECUTE format('SET CONSTRAINTS %s DEFERRED', triggers);
  IF gives_moment THEN PERFORM set_config('kob.wanted_moment', '', false); END IF;
  PERFORM set_config('kob.changed_since', '', true);
END $$;

-- All changes that follow are later than this moment, also those of the open transaction. It is none
-- to come, but for the rest of a millisecond: a table as of now would lack what others do until then.
-- Where the clock was ahead once, it is the next one at most. That takes longer than the time by which the
-- clock goes on, or whoever calls this without end would drive it ahead.
CREATE OR REPLACE FUNCTION kob_store.kob_pass_moment(moment double precision) RETURNS void
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  UPDATE kob_store.kob_clock SET
    last = greatest(last, least(moment, greatest(kob_store.kob_now() + 1 / 86400e3::float8,
      last + 1 / 2147483648::float8))),
    taken_by = CASE WHEN last > moment THEN taken_by END;
  IF (SELECT last > kob_store.kob_now() + 1 / 86400e3::float8 FROM kob_store.kob_clock) THEN
    PERFORM pg_sleep(0.001);
  END IF;
END $$;
)";

// --- What clients ask for ---

constexpr char kViews[] = R"(
CREATE OR REPLACE VIEW kob.kob_branches AS
  SELECT branch_id::integer, name::varchar(64), owner::varchar(256), flags::integer,
    description::varchar(67), service_name::varchar(512), branch_guid::varchar(42),
    kob_store.kob_date(creation_time) AS creation_time,
    kob_store.kob_date(branch_moment) AS branch_moment,
    kob_store.kob_date(ancestor_moment) AS ancestor_moment,
    kob_store.kob_date(previous_ancestor_moment) AS previous_ancestor_moment,
    kob_store.kob_date(reconcile_moment) AS reconcile_moment,
    kob_store.kob_date(validation_moment) AS validation_moment
  FROM kob_store.kob_branches;

CREATE OR REPLACE VIEW kob.mvl_locks AS SELECT * FROM kob_store.mvl_locks;

-- Nothing of tables that the user may not read.
CREATE OR REPLACE FUNCTION kob_store.kob_last_edits(entries regclass)
RETURNS TABLE (branch bigint, day double precision) LANGUAGE plpgsql VOLATILE
SET search_path = pg_catalog, pg_temp AS $$
DECLARE edits bigint[];
BEGIN
  SELECT kob_store.kob_all_changes(reg_id) INTO edits FROM kob_store.kob_registry
    WHERE changes_id = entries AND kob_store.kob_may_use(entries, 'SELECT');
  RETURN QUERY SELECT branch_id, max(moment) FROM kob_store.kob_branch_edits
      WHERE edit_id = ANY (edits) GROUP BY branch_id
    UNION ALL SELECT 0, min(edit) / -2147483648::float8 FROM unnest(edits) edit WHERE edit < 0
      HAVING min(edit) < 0;
END $$;
CREATE OR REPLACE VIEW kob.kob_branch_tables_modified AS
  SELECT branch::integer AS branch_id, reg_id::integer AS registration_id,
    kob_store.kob_date(day) AS edit_moment
  FROM kob_store.kob_branch_tables JOIN kob_store.kob_registry USING (reg_id),
    kob_store.kob_last_edits(changes_id);
)";

}  // namespace

std::string entered_rows_sql() {
  return kEntering;
}

std::string branches_sql() {
  return std::string(kTables) + kEntries + kBranches + kHistory + kBranchTrigger + kSettle;
}

std::string branches_views_sql() {
  return kViews;
}

}  // namespace kob::store
