// What the database itself has for tables with versions.
#include "own/guards/guards.h"
#include "own/guards/parts.h"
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

}  // namespace

std::string check_editor_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_editor() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE )" +
         may_use_sql("table_id", {"'INSERT, UPDATE, DELETE'"}) + R"()
    AND NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE')
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may change a table changes versions';
  END IF;
  RETURN NULL;
END $$;
)";
}

std::string states_tables_sql() {
  return kTables + check_editor_sql() + kRights + kLine + kFunctions + kCheckBase +
         kept_columns_sql() + kTellStates;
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
    WHERE changes_id = changes AND kob_store.kob_may_use(changes, 'SELECT')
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
    WHERE kob_set_current_version.name COLLATE kob_store.nocase IN (v.name, v.owner || '.' || v.name,
      '"' || v.name || '"', '"' || v.owner || '"."' || v.name || '"', v.owner || '."' || v.name || '"',
      '"' || v.owner || '".' || v.name)
    -- Somebody may have called his own one "owner.name".
    ORDER BY strpos(v.name, '.') > 0 AND kob_set_current_version.name = v.name COLLATE kob_store.nocase,
      v.owner <> current_user::text COLLATE kob_store.nocase, version_id LIMIT 1;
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
