// The history of a table with versions is that of DEFAULT. No trigger hears when that moves, so
// whoever has moved it asks for its entries here. They are written with the rights of the table's
// owner, as those of other tables are: who moves DEFAULT may have none on the table, and nobody but
// the owner can give the history a column that another program has given the table.
//
// Anybody may ask by SQL, too, whenever he likes. So he says nothing but which table, and what
// DEFAULT has there is looked up by its owner.
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/versions/history_sql.h"
#include "own/versions/history_table.h"
#include "server/store/versions/base_rows.h"

namespace kob::store {
namespace {

// The planner knows nothing of rows that have come since a table was analyzed, and takes hundred
// thousand for a few. So it has no choice: rows are found by their ids, with an index, and sets of
// them are joined by hashing or sorting, which never takes the square of their number.
constexpr char kWrite[] = R"(
-- The rows of DEFAULT as a SELECT in brackets, with the columns of the table. `chosen` is a condition for
-- their ids, and $2 the line of DEFAULT. A row that was edited has in a new column, which its edits don't have
-- yet, what the table has there for it. For all other changes of columns these follow first, and for what only
-- they can tell of rows that are in no table.
CREATE OR REPLACE FUNCTION kob_store.kob_default_sql(registration bigint, chosen text) RETURNS text
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp SET extra_float_digits = 3 SET datestyle = 'ISO, YMD'
SET intervalstyle = postgres SET array_nulls = on AS $$
DECLARE
  t record;
  present text;
  edited text;
  has_new boolean;
  is_told boolean;
BEGIN
  FOR i IN 1 .. 2 LOOP
    SELECT table_id, changes_id, changes_places AS places, attname AS row_id,
        changes_places[1] = table_id::oid::bigint AND rowid_place = ANY (changes_places[2:])
        AND NOT EXISTS (SELECT 1 FROM pg_attribute p LEFT JOIN (
            SELECT attname, format_type(atttypid, atttypmod) AS type,
                changes_places[1 + row_number() OVER (ORDER BY attnum)] AS place FROM pg_attribute
              WHERE attrelid = changes_id AND attnum > 2 AND NOT attisdropped AND attname !~ '^kob_kept_') k
            ON place = p.attnum
          WHERE p.attrelid = table_id AND p.attnum > 0 AND NOT p.attisdropped
            AND CASE WHEN place IS NULL THEN p.attgenerated <> ''
              ELSE (k.attname, k.type) <> (p.attname, format_type(p.atttypid, p.atttypmod)) END) AS is_known
      INTO t FROM kob_store.kob_registry
      JOIN pg_attribute i ON i.attrelid = table_id AND i.attnum = rowid_place WHERE reg_id = registration;
    is_told := NOT EXISTS (SELECT 1 FROM pg_attribute WHERE attrelid = t.table_id AND attnum > 0 AND NOT attisdropped
      AND attnum <> ALL (t.places[2:]) AND attgenerated = '' AND NOT atthasmissing
      AND (atthasdef OR attidentity <> '') AND kob_store.kob_first_value(attrelid, attnum) IS NULL);
    EXIT WHEN t.is_known AND (is_told OR i = 2);
    IF i = 2 THEN
      RAISE SQLSTATE 'KB008' USING MESSAGE = format('columns of %s were changed by SQL, and its versions '
        'still have the former ones: its owner must connect once', t.table_id);
    END IF;
    PERFORM kob_store.kob_follow_columns(registration);
  END LOOP;
  SELECT string_agg(format('b.%I', attname), ', ' ORDER BY attnum), bool_or(attnum <> ALL (t.places[2:])),
      string_agg(CASE WHEN attnum = ANY (t.places[2:]) THEN format('v.%I', attname)
        ELSE format('CASE WHEN b.%I IS NULL THEN %s::%s ELSE b.%I END', t.row_id,
          coalesce(kob_store.kob_first_value(attrelid, attnum), 'NULL'), format_type(atttypid, atttypmod),
          attname) END, ', ' ORDER BY attnum)
    INTO present, has_new, edited
    FROM pg_attribute WHERE attrelid = t.table_id AND attnum > 0 AND NOT attisdropped;
  -- By "+ 0" the line is no condition for the index: it would be looked through for each state there.
  RETURN format('(SELECT %1$s FROM (SELECT DISTINCT ON (%2$I) * FROM %3$s WHERE %4$s AND kob_state + 0 = ANY ($2) '
    'ORDER BY %2$I, kob_state DESC) v %5$s WHERE kob_gone = 0 UNION ALL SELECT %6$s FROM %7$s b WHERE %4$s '
    'AND NOT EXISTS (SELECT 1 FROM %3$s v WHERE v.%2$I = b.%2$I AND %4$s AND kob_state + 0 = ANY ($2)))',
    edited, t.row_id, t.changes_id, chosen, CASE WHEN has_new THEN
      format('LEFT JOIN (SELECT * FROM %s WHERE %s) b ON b.%I = v.%3$I', t.table_id, chosen, t.row_id) END,
    present, t.table_id);
END $$;

-- Ends the open entries of rows that are not so any more, and begins one for each row that has none. These
-- can be rows that were edited between the state up to which the history goes and that of DEFAULT. Any row can
-- differ when nobody knows the first one; or what was edited behind it, which goes from the base into the table.
CREATE OR REPLACE FUNCTION kob_store.kob_write_default(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp SET constraint_exclusion = off SET jit = off
SET enable_nestloop = off SET enable_seqscan = on AS $$
DECLARE
  state CONSTANT bigint := (SELECT state_id FROM kob_store.kob_versions WHERE version_id = 1);
  line CONSTANT bigint[] := ARRAY(SELECT kob_store.kob_line_of(state));
  columns text[] := kob_store.kob_columns_in_history(registration);
  had_others CONSTANT boolean := columns IS NULL;
  a record;
  moved bigint[];
  ids bigint[];
  chosen text := 'true';
  rows text;
  former text[];
  outdated text;
  missing text;
  is_missed boolean;
BEGIN
  IF had_others THEN
    PERFORM kob_store.kob_follow_history(registration, false);
    columns := kob_store.kob_columns_in_history(registration);
  END IF;
  SELECT history_id, from_column, to_column, table_id, changes_id, attname AS row_id,
      format_type(atttypid, NULL) AS id_type, known.state_id AS known INTO a
    FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
    JOIN pg_attribute ON attrelid = table_id AND attnum = rowid_place AND NOT attisdropped
    LEFT JOIN (kob_store.kob_archived_states known JOIN kob_store.kob_states USING (state_id)) USING (reg_id)
    WHERE reg_id = registration;
  IF NOT FOUND THEN
    RETURN;
  ELSIF columns IS NULL THEN
    RAISE object_not_in_prerequisite_state USING MESSAGE =
      format('the history of %s can''t be given its columns', a.table_id);
  END IF;

  IF a.changes_id IS NOT NULL AND a.known > 0 AND NOT had_others THEN
    -- A state that was open when its edits came here may have got more until it was closed.
    moved := (SELECT CASE state WHEN a.known THEN ARRAY[state] ELSE here || there END
      FROM kob_store.kob_states_apart(state, a.known));
    EXECUTE format('SELECT coalesce(array_agg(DISTINCT %I), ''{}'') FROM %s WHERE kob_state = ANY ($1)',
      a.row_id, a.changes_id) INTO ids USING moved;
    -- Of the type of the column, or PostgreSQL would look through the list for each row.
    chosen := format('%I = ANY ($1::%s[])', a.row_id, a.id_type);
    PERFORM set_config('enable_seqscan', 'off', true);
  END IF;
  IF ids <> '{}' OR ids IS NULL THEN  -- a table without edits may be locked by others for long
    PERFORM kob_store.kob_keep_name(a.table_id);
    IF columns IS DISTINCT FROM kob_store.kob_columns_in_history(registration) THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE =
        format('columns of %s were changed by SQL just now: try again', a.table_id);
    END IF;
    rows := CASE WHEN a.changes_id IS NULL THEN a.table_id::text
      ELSE kob_store.kob_default_sql(registration, chosen) END;
  END IF;

  IF rows <> '' THEN
    PERFORM kob_store.kob_check_shown(a.table_id);
    former := kob_store.kob_domains_in(a.history_id, columns);
    outdated := format('%s AND h.%I = ''9999-12-31'' AND NOT EXISTS (SELECT 1 FROM %s r (%s) WHERE r.%I = h.%5$I '
      'AND ROW(r.%6$s)::record *= ROW(h.%7$s)::record)', chosen, a.to_column, rows, array_to_string(columns, ', '),
      a.row_id, array_to_string(columns, ', r.'), array_to_string(columns, ', h.'));
    missing := format('%s r (%s) WHERE NOT EXISTS (SELECT 1 FROM %s h WHERE %s AND h.%I = r.%5$I '
      'AND h.%6$I = ''9999-12-31'')', rows, array_to_string(columns, ', '), a.history_id, chosen, a.row_id, a.to_column);
    IF kob_store.kob_has_moment() THEN  -- what began at this moment was never seen by others
      EXECUTE format('DELETE FROM %s h WHERE %s AND h.%I = (SELECT kob_store.kob_moment())', a.history_id, outdated,
        a.from_column) USING ids, line;
    END IF;
    EXECUTE format('UPDATE %s h SET %I = (SELECT kob_store.kob_moment()) WHERE %s', a.history_id, a.to_column, outdated)
      USING ids, line;
    EXECUTE format('INSERT INTO %s (%s, %I, %I%s) SELECT r.%s, (SELECT kob_store.kob_moment()), ''9999-12-31''%s FROM %s',
      a.history_id, array_to_string(columns, ', '), a.from_column, a.to_column,
      (SELECT string_agg(', ' || name, '') FROM unnest(former) name), array_to_string(columns, ', r.'),
      (SELECT string_agg(format(', (NULL::%s).%s', a.history_id, name), '') FROM unnest(former) name), missing)
      USING ids, line;
    -- They may leave out what nobody will know any more once the states are tidied.
    IF EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = a.history_id AND NOT tgisinternal AND tgname !~ '^kob_')
      OR (SELECT relhasrules FROM pg_class WHERE oid = a.history_id)
    THEN
      EXECUTE format('SELECT EXISTS (SELECT 1 FROM %s) OR EXISTS (SELECT 1 FROM %s h WHERE %s)', missing, a.history_id,
        outdated) INTO is_missed USING ids, line;
      IF is_missed THEN
        RAISE SQLSTATE 'KB012' USING MESSAGE = format('%s has a trigger or a rule that keeps entries from it',
          a.history_id);
      END IF;
    END IF;
    PERFORM kob_store.kob_test_put_off(registration);
  END IF;
  IF EXISTS (SELECT 1 FROM unnest(ARRAY[a.table_id, a.changes_id, a.history_id]::oid[]) id
    WHERE id <> 0 AND NOT kob_store.kob_sees_rows(id))
  THEN
    PERFORM kob_store.kob_hold_present();  -- which fails
  END IF;
  INSERT INTO kob_store.kob_archived_states
    SELECT registration, state WHERE a.changes_id IS NOT NULL
    ON CONFLICT (reg_id) DO UPDATE SET state_id = excluded.state_id;
END $$;
)";

// Whoever has the role of the owner does it with his rights. For everybody else the owner of the
// store does it, whose functions run for all: he sends the owner of the table on an errand
// (errands.h), also when he is no superuser (history_errand.cpp).
//
// As always, nothing that an owner has added to his tables runs for others (guards.h). What he
// keeps from being written so, he writes himself when he comes by: it is noted that any row can
// differ then. But where everybody trusts him nobody moves DEFAULT without its history.
constexpr char kForOthers[] = R"(
-- Can the owner of the store do anything in tables of this one?
CREATE OR REPLACE FUNCTION kob_store.kob_writes_for(owner oid) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_namespace JOIN pg_roles r ON r.oid = nspowner
    WHERE nspname = 'kob_store' AND (rolsuper OR r.oid = owner));
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_write_for_owner(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  shared regclass;
  history regclass;
  owner oid;
  is_done boolean;
  patience CONSTANT text := current_setting('lock_timeout');
BEGIN
  SELECT table_id, history_id, t.relowner INTO shared, history, owner FROM kob_store.kob_archives
    JOIN kob_store.kob_registry USING (reg_id) JOIN pg_class h ON h.oid = history_id
    JOIN pg_class t ON t.oid = table_id WHERE reg_id = registration;
  IF NOT FOUND THEN RETURN; END IF;
  PERFORM pg_advisory_xact_lock(7040866);  -- two at once would both begin entries for the same rows
  -- Members of a role trust each other. But one who owns the store may do it for others.
  IF pg_has_role(owner, 'USAGE') AND (kob_store.kob_trusts_alone(owner)
    OR kob_store.kob_trusts(owner) AND kob_store.kob_is_caller_trusted())
  THEN
    PERFORM kob_store.kob_keep_written(registration, history), kob_store.kob_write_default(registration);
    RETURN;
  END IF;
  BEGIN  -- nobody waits long for others
    PERFORM set_config('lock_timeout', '2000', true);
    IF NOT kob_store.kob_needs_errand(shared) THEN
      is_done := kob_store.kob_send_owner(registration);
    ELSIF kob_store.kob_may_archive(registration) THEN
      PERFORM kob_store.kob_run_errand(shared, format('SELECT set_config(''lock_timeout'', ''2000'', true), '
        'kob_store.kob_keep_written(%s, %L), kob_store.kob_write_default(%1$s)', registration, history), '{}',
        'pg_catalog, pg_temp', false);
      is_done := true;
    END IF;
  EXCEPTION WHEN OTHERS THEN
    IF kob_store.kob_trusts_alone(owner) THEN RAISE; END IF;
  END;
  PERFORM set_config('lock_timeout', patience, true);
  IF is_done THEN RETURN; END IF;
  INSERT INTO kob_store.kob_archived_states SELECT reg_id, -1 FROM kob_store.kob_registry
    WHERE reg_id = registration AND changes_id <> 0
    ON CONFLICT (reg_id) DO UPDATE SET state_id = -1;
END $$;
-- For who may move DEFAULT: it keeps tables of others from being altered until his transaction ends.
CREATE OR REPLACE FUNCTION kob_store.kob_write_as_store(registration bigint) RETURNS void
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE caller CONSTANT name := coalesce(nullif(current_setting('role'), 'none'), session_user);
BEGIN
  PERFORM kob_store.kob_write_for_owner(reg_id) FROM kob_store.kob_registry
    WHERE reg_id = registration AND changes_id <> 0 AND EXISTS (SELECT 1 FROM kob_store.kob_registry
      WHERE has_table_privilege(caller, table_id, 'INSERT, UPDATE, DELETE'));
END $$;

-- Edits in these states get the columns of their table, for who may change it and is about to copy them.
CREATE OR REPLACE FUNCTION kob_store.kob_follow_as_store(registration bigint, states bigint[]) RETURNS void
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  caller CONSTANT name := coalesce(nullif(current_setting('role'), 'none'), session_user);
  shared regclass;
  edits regclass;
  owner oid;
BEGIN
  SELECT table_id, changes_id, relowner INTO shared, edits, owner FROM kob_store.kob_registry
    JOIN pg_class ON oid = table_id WHERE reg_id = registration AND kob_store.kob_writes_for(relowner)
      AND has_table_privilege(caller, table_id, 'INSERT, UPDATE, DELETE');
  IF NOT FOUND OR kob_store.kob_has_changes(registration, states) = false THEN
    RETURN;
  ELSIF kob_store.kob_trusts(owner) THEN
    PERFORM kob_store.kob_follow_columns(registration);
    RETURN;
  END IF;
  PERFORM kob_store.kob_hold_schemas(registration);
  IF kob_store.kob_hold_safe(shared, false) AND kob_store.kob_hold_beside_safe(edits, true) THEN
    PERFORM kob_store.kob_run_errand(shared, format('SELECT kob_store.kob_follow_columns(%s)', registration),
      '{}', 'pg_catalog, pg_temp', false);
  END IF;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_archive_default(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE a record;
BEGIN
  SELECT relowner AS owner, relnamespace AS schema INTO a
    FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id) JOIN pg_class ON oid = table_id
    WHERE reg_id = registration;
  IF NOT FOUND THEN RETURN; END IF;
  -- As long as there were no states, triggers have noted changes. Who may not use the schema has made none.
  IF has_schema_privilege(a.schema, 'USAGE') THEN PERFORM kob_store.kob_settle_archive(registration); END IF;
  IF pg_has_role(a.owner, 'USAGE') THEN
    PERFORM kob_store.kob_write_for_owner(registration);
  ELSE
    PERFORM kob_store.kob_write_as_store(registration);
  END IF;
END $$;
)";

// SQL is told only which history to write, and the database looks up the rest. kob_archive_default
// first settles what triggers have noted, where the user may use the schema. Then it calls
// kob_write_for_owner directly if he has the role of the owner, and otherwise through
// kob_write_as_store, which runs with the rights of whoever owns that function. Success doesn't
// always mean that entries were written: where they can't be written for an owner now, state_id
// can become -1 instead, which is what write_waiting_histories() looks for.
int32_t write_default(Session& s, const std::string& registration, std::u16string_view table) {
  // The id goes into the statement as it is, without quotes, so it must be the plain text of a
  // bigint. The callers here take it from reg_id::text or from the archived table they have found.
  const int32_t status =
      s.run(("SELECT kob_store.kob_archive_default(" + registration + ")").c_str());
  // The name can't be told where the user may not use the schema.
  return status ? told_with_table(s, table, status) : GXE_SUCCESS;
}

}  // namespace

// kob_write_default compares the rows of DEFAULT, which kob_default_sql puts together from the
// edits in its line and from the table, with the entries that end at 9999-12-31. An entry without
// an equal row is ended, and a row without an open entry gets one. So a changed row has both done,
// a deleted one only the first, a new one only the second. The ending must come first: a changed
// row counts as missing only once its former entry is closed.
std::string default_history_sql() {
  // Which rows are compared depends on state_id. If the history goes up to 5 and DEFAULT is at 8,
  // only ids with edits in the states that kob_states_apart gives are taken, say {3,7}. If there
  // are none, `ids` is '{}', no row is compared and state_id just becomes 8. If both are 5, the
  // edits of state 5 are looked through again. With -1, or no state noted, `ids` stays null and
  // all rows are compared. PL/pgSQL looks up the functions a body calls when it runs, so those
  // here may call each other whatever their order.
  return kWrite + history_errands_sql() + kForOthers;
}

// Brings one history up to date without relying on the state up to which it is said to go. It
// costs a comparison of the whole table with its open entries, where write_default() alone may
// look at a few ids.
int32_t catch_up(Session& s, std::u16string_view name) {
  const ArchivedPtr table = archived_table(s, name);
  // Without an archived table of this name it ends here, before a state is marked or anything is
  // written.
  if (!table) return why_not_found(s, GXE_SUCCESS);
  // This has to come before the writing. kob_write_default takes a known state above 0 as proof
  // that only rows edited since can differ: with 8 noted and DEFAULT at 8, it would look just at
  // edits in state 8. With -1 that condition fails, `chosen` stays 'true' and every row is
  // compared. If there is no line to update, the LEFT JOIN there gives null, which does the same.
  // After the writing, the state of DEFAULT replaces the mark for a table that has edits.
  const int32_t status =
      change_catalogue(s, "UPDATE kob_archived_states SET state_id = -1 WHERE reg_id = ?",
                       int64_t{table->registration});
  // If the mark failed nothing is written, since the history would then be compared only in part
  // and still pass for complete.
  return status ? status : write_default(s, table->id(), name);
}

// Writes what could not be written while others moved DEFAULT, now that somebody with the rights
// of the owner is here. The mark is state_id -1, set by kob_write_for_owner or by catch_up(), and
// a successful writing replaces it.
int32_t write_waiting_histories(Session& s) {
  if (!has_archives(s)) return why_not_found(s, GXE_SUCCESS);
  // The ids are gathered first, because each writing changes state_id in the very table that the
  // query reads.
  std::vector<std::string> waiting;
  // pg_has_role with 'USAGE' is true only if the user has the rights of the owner without changing
  // his role. It is the same condition as in kob_archive_default, so for these tables that
  // function calls kob_write_for_owner directly and not by way of kob_write_as_store. Tables
  // without edits are left out: kob_write_default notes no state for them, so a mark there would
  // never go away by writing.
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id::text FROM kob_archived_states JOIN kob_archives USING (reg_id) JOIN "
      "kob_registry USING (reg_id) JOIN pg_catalog.pg_class c ON c.oid = table_id WHERE changes_id "
      "IS NOT NULL AND pg_has_role(relowner, 'USAGE') AND " +
          trusts_sql(s, "table_id") + " AND state_id = -1");
  while (row.ok() && row.step()) waiting.push_back(to_utf8(row.text(0)));
  row.reset();
  // One history that fails doesn't keep the next from being tried, and the last failure is what
  // the caller gets. If the first of three fails with one status and the third with another, the
  // latter is returned.
  int32_t failed = GXE_SUCCESS;
  // This doesn't go through write_default(), which needs the name of the table for its message:
  // only ids were read here.
  for (const std::string& id : waiting)
    if (int32_t status = s.run(("SELECT kob_store.kob_archive_default(" + id + ")").c_str()))
      failed = status;
  // Also GXE_SUCCESS when nothing was waiting.
  return failed;
}

// `leaves_out`: the histories that have to get columns first, when there is a later moment for
// them.
static int32_t write_histories(Session& s, bool leaves_out) {
  if (!has_archives(s)) return why_not_found(s, GXE_SUCCESS);
  // Id and name of each history to be written now. The name serves only to tell of an error.
  std::vector<std::pair<std::string, std::u16string>> tables;
  // The third column says whether a history has to get columns first. It is NULL-proof on purpose:
  // kob_columns_in_history gives null exactly where kob_write_default would call
  // kob_follow_history, and by IS NOT TRUE an unknown answer of kob_has_all_columns counts as
  // lacking some. When nothing may be left out the column is a plain false, and neither function
  // is asked. The ARRAY around the outdated histories doesn't depend on the row, so PostgreSQL
  // works it out once for the whole query.
  Statement row = ask_catalogue(
      s, std::string("SELECT reg_id::text, table_name, ") +
             (leaves_out ? "kob_store.kob_columns_in_history(reg_id) IS NULL OR "
                           "kob_store.kob_has_all_columns(reg_id) IS NOT TRUE"
                         : "false") +
             " FROM kob_archives JOIN kob_registry USING (reg_id) WHERE changes_id IS NOT NULL AND "
             "reg_id = ANY (ARRAY(SELECT kob_store.kob_outdated_histories())) "
             "ORDER BY reg_id");
  while (row.ok() && row.step()) {
    // Only the fact that something waits is kept, not which histories. write_put_off_histories()
    // asks the catalogue again, so it writes what is outdated then, and skips what has been
    // brought up to date in between.
    if (row.number(2))
      s.put_off_histories.are_waiting = true;
    else
      tables.push_back({to_utf8(row.text(0)), row.text(1)});
  }
  // The loop ends at an error just as at the last row. Without this check a list that was cut
  // short would pass for the whole, and the histories missing from it would stay behind unnoticed.
  // Nothing has been written up to here.
  if (!row.is_done()) return s.dbms_error();
  row.reset();
  // Unlike in write_waiting_histories(), the first failure ends it: of three tables, the third
  // isn't tried when the second fails, and the caller hears of it at once.
  for (const auto& [registration, name] : tables)
    if (int32_t status = write_default(s, registration, name)) return status;
  // Success can also mean that some were put off, which only `are_waiting` tells.
  return GXE_SUCCESS;
}

// Nobody reads a table while it gets columns, until the transaction ends: so in one of the client
// that comes last. But who asks up to which moment the histories go needs them now.
int32_t archive_default(Session& s, int64_t /* from */, int64_t /* to */) {
  // Both must hold for a history to be left out: with `can_wait` set, StateArchiveTables still
  // gets all of them written at once. The two states in the parameters aren't needed, as
  // kob_write_default reads for itself where DEFAULT is and how far each history goes.
  return write_histories(s,
                         s.put_off_histories.can_wait && s.command != Command::StateArchiveTables);
}

// The second half of archive_default(): writes the histories it has left out because they need
// columns. It has to be called while the transaction that put them off can still be written in.
int32_t write_put_off_histories(Session& s) {
  // In a lost transaction there is nothing left to write for, and the flag stays as it is.
  if (!s.put_off_histories.are_waiting || s.database.has_lost_transaction()) return GXE_SUCCESS;
  // With `false` nothing is left out again, so this call can't set `are_waiting` anew.
  const int32_t status = s.whole([&] { return write_histories(s, false); });
  // Cleared only after success, so that after a failure another call tries again and doesn't take
  // the histories for written.
  if (!status) s.put_off_histories.are_waiting = false;
  return status;
}

}  // namespace kob::store
