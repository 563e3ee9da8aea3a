#include "own/versions/history_sql.h"

namespace kob::store {
namespace {

// `copies` tells what is in each column of the history, by its place there: the place of the
// table's column that it follows, 0 when that has gone; -1, -2 and -3 for its own: since when,
// until when, and the id. Names may change, by any program. But a copy of the database that pg_dump
// has made may have other places, and then `copied_from` is no number of the table.
constexpr char kTables[] =
    "CREATE TABLE kob_archives (reg_id INTEGER PRIMARY KEY, history_table TEXT NOT NULL, "
    "from_column TEXT NOT NULL, to_column TEXT NOT NULL, rowid_column TEXT NOT NULL, "
    "flags INTEGER NOT NULL, start_time INTEGER NOT NULL, "
    "history_id regclass, notes_id regclass, copies smallint[], copied_from oid);"
    "CREATE TABLE kob_archived_states (reg_id INTEGER PRIMARY KEY, state_id INTEGER NOT NULL);"
    "CREATE TABLE kob_clock (last REAL NOT NULL, taken_by xid8);";

// Moments are Julian day numbers for the server, in steps of 1 / 2^31, which is some 40
// microseconds, and dates in tables.
//
// What is written behind RETURN means PostgreSQL's own functions, whatever the path of the session
// is: it was parsed once.
constexpr char kMoments[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_date(julian_day double precision) RETURNS timestamp
LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE
  RETURN TIMESTAMP '2000-01-01' + (julian_day - 2451544.5) * 86400e6 * INTERVAL '1 microsecond';
CREATE OR REPLACE FUNCTION kob_store.kob_julian_day(date timestamp) RETURNS double precision
LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE
  RETURN 2451544.5 + (extract(epoch FROM date - TIMESTAMP '2000-01-01') * 1000000)::float8
    / 86400000000::float8;

-- In whole milliseconds, as clients have it.
CREATE OR REPLACE FUNCTION kob_store.kob_now() RETURNS double precision LANGUAGE sql
  RETURN kob_store.kob_julian_day(date_trunc('milliseconds', clock_timestamp() AT TIME ZONE 'UTC'));

-- That of the next transaction, behind the last one: now, or what its client has asked for. Clocks
-- go back, moments don't.
CREATE OR REPLACE FUNCTION kob_store.kob_next_moment(last double precision) RETURNS double precision
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  now CONSTANT double precision := kob_store.kob_now();
  wanted CONSTANT double precision := nullif(current_setting('kob.wanted_moment', true), '');
BEGIN
  RETURN greatest(last + 1 / 2147483648::float8, CASE WHEN wanted <= now THEN wanted ELSE now END);
END $$;

-- Restored from a dump, the clock may name a transaction that is yet to come. But its row is then
-- older than that.
CREATE OR REPLACE FUNCTION kob_store.kob_has_moment() RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM kob_store.kob_clock WHERE taken_by = pg_current_xact_id()
    AND age(xmin) <= age(pg_current_xact_id()::xid));
END $$;

-- Anybody may take the moment, and has it until his transaction ends. So commits wait for him no
-- longer than for other locks, and tell who it is. First without waiting: to catch a failure takes
-- time.
CREATE OR REPLACE FUNCTION kob_store.kob_wait_for_moment() RETURNS double precision
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE moment double precision;
BEGIN
  SELECT last INTO moment FROM kob_store.kob_clock FOR UPDATE;
  RETURN moment;
EXCEPTION WHEN lock_not_available THEN
  RAISE lock_not_available USING MESSAGE = (SELECT concat('the moment of archives and branches is taken by ',
      coalesce(string_agg(who, ', '), 'others'), ', whose transaction goes on')
    FROM (SELECT DISTINCT pid, virtualtransaction AS id FROM pg_locks WHERE granted
        AND locktype = 'relation' AND relation = 'kob_store.kob_clock'::regclass
        AND mode IN ('RowShareLock', 'RowExclusiveLock')) taken,
      LATERAL (SELECT format('%s (process %s)', usename, pid) FROM pg_stat_activity a
          WHERE a.pid = taken.pid AND pid <> pg_backend_pid()
            AND pid NOT IN (SELECT pid FROM pg_locks WHERE NOT granted)
        -- One that was prepared goes on without a process.
        UNION SELECT format('%s (prepared transaction "%s")', owner, gid) FROM pg_prepared_xacts
          WHERE transaction IN (SELECT transactionid FROM pg_locks WHERE virtualtransaction = id))
        holders (who));
END $$;

-- That of the open transaction. From now on whoever else wants one waits for its end.
CREATE OR REPLACE FUNCTION kob_store.kob_take_moment() RETURNS double precision LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE moment double precision;
BEGIN
  SELECT last INTO moment FROM kob_store.kob_clock FOR UPDATE SKIP LOCKED;
  IF NOT FOUND THEN moment := kob_store.kob_wait_for_moment(); END IF;
  IF kob_store.kob_has_moment() THEN RETURN moment; END IF;
  moment := kob_store.kob_next_moment(moment);
  UPDATE kob_store.kob_clock SET last = moment, taken_by = pg_current_xact_id();
  PERFORM set_config('kob.wanted_moment', '', false);
  RETURN moment;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_moment() RETURNS timestamp LANGUAGE sql
  RETURN kob_store.kob_date(kob_store.kob_take_moment());

-- In place of the moment, until the transaction has one (branch_sql.cpp).
CREATE OR REPLACE FUNCTION kob_store.kob_unsettled() RETURNS bigint LANGUAGE sql STABLE
  RETURN -9223372036854775807 + pg_current_xact_id()::text::bigint;
)";

constexpr char kEntries[] = R"(
-- Entries that know their table by its registration. One whose table has gone is nobody's.
CREATE OR REPLACE FUNCTION kob_store.kob_check_entry(registration bigint, is_new boolean)
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_owns_store() AND NOT coalesce((SELECT pg_has_role(relowner, 'USAGE')
      FROM kob_store.kob_registry JOIN pg_class ON oid = table_id WHERE reg_id = registration),
    NOT is_new)
  THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'only the owner of a table changes what is known of it';
  END IF;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_note_archive() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP <> 'INSERT' THEN PERFORM kob_store.kob_check_entry(OLD.reg_id, false); END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  PERFORM kob_store.kob_check_entry(NEW.reg_id, TG_OP = 'INSERT' OR NEW.reg_id <> OLD.reg_id);
  IF TG_OP = 'INSERT' THEN NEW.history_id := kob_store.kob_find_table(NEW.history_table); END IF;
  IF kob_store.kob_owns_store() THEN RETURN NEW; END IF;
  NEW.history_table := coalesce(kob_store.kob_name_of(NEW.history_id), NEW.history_table);
  IF TG_OP = 'INSERT' OR NEW.history_id IS DISTINCT FROM OLD.history_id THEN
    PERFORM kob_store.kob_check_own(NEW.history_id);
  END IF;
  IF TG_OP = 'INSERT' OR NEW.notes_id IS DISTINCT FROM OLD.notes_id THEN
    PERFORM kob_store.kob_check_own(NEW.notes_id);
  END IF;
  RETURN NEW;
END $$;
)";

constexpr char kGuard[] = R"(
CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_archives
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_archive();
CREATE TRIGGER kob_tell AFTER INSERT OR UPDATE OR DELETE OR TRUNCATE ON kob_store.kob_archives
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_tell();
)";

// --- Columns ---

// kob_follow_history() gives the history the columns of its table, under the same names. Those that
// have gone stay in it, and go on when they come back. `must` is whether the change may be refused:
// what another program has done to the table can't be, and must not keep others from editing. Then
// the column of the history that is in the way stays there under another name.
//
// Types are compared by their names: a column of any geometry may have one of two numbers, and is
// of the same type.
constexpr char kColumnsInHistory[] = R"(
-- The names of the table's columns, or NULL when the history doesn't have them all.
CREATE OR REPLACE FUNCTION kob_store.kob_columns_in_history(registration bigint) RETURNS text[]
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE names text[];
BEGIN
  SELECT CASE WHEN bool_and(h.attname IS NOT NULL AND copied_from = table_id
      AND (SELECT count(*) = 3 FROM pg_attribute WHERE attrelid = history_id
        AND attname IN (from_column, to_column, a.rowid_column)))
    THEN array_agg(quote_ident(t.attname) ORDER BY t.attnum) END INTO names
    FROM kob_store.kob_archives a JOIN kob_store.kob_registry USING (reg_id)
    JOIN pg_attribute t ON t.attrelid = table_id AND t.attnum > 0 AND NOT t.attisdropped
    LEFT JOIN pg_attribute h ON h.attrelid = history_id AND NOT h.attisdropped
      AND h.attnum = array_position(copies, t.attnum) AND h.attname = t.attname
      AND format_type(h.atttypid, h.atttypmod) = format_type(t.atttypid, t.atttypmod)
    WHERE reg_id = registration;
  RETURN names;
END $$;
)";

constexpr char kColumns[] = R"(
-- For a column that stays in the history under another name: "name_2", or "name_2_1" where that is taken.
CREATE FUNCTION kob_store.kob_free_name(history regclass, shared regclass, column_name name, place int)
RETURNS name LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  ending text := '_' || place;
  free text;
BEGIN
  FOR turn IN 1 .. 3201 LOOP  -- two tables have 3200 columns at most
    -- PostgreSQL would cut the end of a name that has more than 63 bytes.
    SELECT left(column_name, letters) || ending INTO free FROM generate_series(0, length(column_name)) letters
      WHERE octet_length(left(column_name, letters) || ending) <= 63 ORDER BY letters DESC LIMIT 1;
    EXIT WHEN NOT EXISTS (SELECT 1 FROM pg_attribute WHERE attrelid IN (history, shared) AND attname = free);
    ending := format('_%s_%s', place, turn);
  END LOOP;
  RETURN free;
END $$;

-- Frees a name in the history for a column of the table.
CREATE FUNCTION kob_store.kob_make_way(history regclass, shared regclass, column_name name,
  copies smallint[], must boolean) RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE place int;
BEGIN
  SELECT attnum INTO place FROM pg_attribute
    WHERE attrelid = history AND attname = column_name AND NOT attisdropped;
  IF NOT FOUND THEN RETURN; END IF;
  IF must AND copies[place] < 0 THEN
    RAISE duplicate_column USING MESSAGE = format('the history has a column "%s"', column_name);
  ELSIF must THEN
    RAISE SQLSTATE 'KOB01' USING MESSAGE =
      format('the history has another column "%s", from before', column_name);
  END IF;
  EXECUTE format('ALTER TABLE %s RENAME COLUMN %I TO %I', history, column_name,
    kob_store.kob_free_name(history, shared, column_name, place));
END $$;
)";

constexpr char kAddColumn[] = R"(
-- What rows that were there before have in a column which another program has added, as a text in SQL. PostgreSQL
-- remembers that until it writes the table anew. Then it is what the column gives new rows, but only when that is a
-- constant: whoever reads the table must run nothing of its owner.
CREATE OR REPLACE FUNCTION kob_store.kob_first_value(shared oid, place int) RETURNS text
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp SET extra_float_digits = 3
SET datestyle = 'ISO, YMD' SET intervalstyle = postgres SET array_nulls = on
SET standard_conforming_strings = on AS $$
DECLARE
  value text;
  written text;
BEGIN
  SELECT (attmissingval::text::text[])[1], pg_get_expr(adbin, adrelid) INTO value, written
    FROM pg_attribute LEFT JOIN pg_attrdef ON adrelid = attrelid AND adnum = attnum
    WHERE attrelid = shared AND attnum = place AND attgenerated = '';
  IF value IS NULL THEN
    value := coalesce(substring(written FROM '^(-?[0-9.]+|true|false)$'), replace(substring(written
      FROM '^''((?:[^'']|'''')*)''(?:::[a-z ]+(?:[(][0-9,]+[)])?)?$'), '''''', ''''));
  END IF;
  RETURN quote_literal(value);  -- which means the same in all sessions
END $$;

-- How a column of the history is read until it gets the type that its table has by now. Empty: as it is. PostgreSQL may
-- have no way from one to the other, and then there is nothing in the new column for what was before.
CREATE OR REPLACE FUNCTION kob_store.kob_past_value(history oid, column_name name, shared oid, place int)
RETURNS text LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  former record;
  present record;
  value text;
BEGIN
  SELECT atttypid AS id, format_type(atttypid, atttypmod) AS type INTO former
    FROM pg_attribute WHERE attrelid = history AND attname = column_name;
  SELECT atttypid AS id, format_type(atttypid, atttypmod) AS type INTO present
    FROM pg_attribute WHERE attrelid = shared AND attnum = place;
  IF former.type = present.type OR former.id = present.id AND present.id = 'varchar'::regtype THEN
    RETURN '';
  ELSIF present.type LIKE 'character%' THEN
    RETURN quote_ident(column_name) || '::text';
  END IF;
  value := kob_store.kob_retyped(column_name, former.type, present.type);
  EXECUTE format('SELECT %s FROM (SELECT NULL::%s AS %I OFFSET 0) tried WHERE false', value, former.type, column_name);
  RETURN value;
EXCEPTION WHEN cannot_coerce THEN
  RETURN 'NULL::' || present.type;
END $$;

-- The name that edits of a table with versions have for one of its columns. None when they don't have it, or with
-- another type.
CREATE OR REPLACE FUNCTION kob_store.kob_name_in_edits(shared oid, place int) RETURNS name
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT known.attname FROM (
      SELECT attname, format_type(atttypid, atttypmod) AS type,
          changes_places[1 + row_number() OVER (ORDER BY attnum)] AS place
        FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id
        JOIN pg_attribute ON attrelid = changes_id AND attnum > 2 AND NOT attisdropped AND attname !~ '^kob_kept_'
        WHERE table_id = shared AND changes_places[1] = shared::bigint AND relname = 'kob_v' || reg_id) known
    JOIN pg_attribute present ON attrelid = shared AND attnum = known.place
      AND format_type(atttypid, atttypmod) = type WHERE known.place = kob_name_in_edits.place);
END $$;

-- Rows that were there before tell then and now what new ones have in a new column. When that is no
-- constant it is what each of them has now, or its first edit when only versions have the row.
CREATE OR REPLACE FUNCTION kob_store.kob_add_to_history(history regclass, shared regclass, row_id name,
  place int, is_new boolean) RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  c record;
  changed text := format('ALTER TABLE %s ', history);
  value text := '';
  edits regclass;
BEGIN
  SELECT attname, format_type(atttypid, atttypmod) AS type, attgenerated <> '' AS is_computed,
    atthasmissing AND is_new AS is_constant, atthasdef OR attidentity <> '' OR NOT is_new AS has_own,
    (SELECT format(' COLLATE %I.%I', nspname, collname) FROM pg_collation JOIN pg_namespace n
      ON n.oid = collnamespace JOIN pg_type t ON t.oid = atttypid
      WHERE pg_collation.oid = attcollation AND attcollation <> typcollation) AS collation,
    (SELECT pg_get_expr(adbin, adrelid) FROM pg_attrdef WHERE adrelid = shared AND adnum = place)
      AS expression, CASE WHEN is_new THEN kob_store.kob_first_value(shared, place) END AS first
    INTO c FROM pg_attribute WHERE attrelid = shared AND attnum = place;
  IF c.is_computed THEN
    value := format(' GENERATED ALWAYS AS (%s) STORED', c.expression);
  ELSIF c.first <> '' THEN
    value := format(' DEFAULT %s::%s', c.first, c.type);
  END IF;
  EXECUTE changed || format('ADD COLUMN %I %s%s%s', c.attname, c.type, c.collation, value);
  IF c.is_computed THEN
    EXECUTE changed || format('ALTER COLUMN %I DROP EXPRESSION', c.attname);
    RETURN;
  ELSIF value <> '' THEN
    EXECUTE changed || format('ALTER COLUMN %I DROP DEFAULT', c.attname);
  END IF;
  IF c.is_constant OR NOT c.has_own THEN RETURN; END IF;
  PERFORM kob_store.kob_check_shown(shared);
  EXECUTE format('UPDATE %s h SET %I = r.%2$I FROM %s r WHERE r.%I = h.%4$I', history, c.attname,
    shared, row_id);
  IF value <> '' THEN RETURN; END IF;
  SELECT changes_id INTO edits FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id
    WHERE table_id = shared AND relname = 'kob_v' || reg_id;
  IF NOT FOUND THEN RETURN; END IF;
  IF kob_store.kob_name_in_edits(shared, place) IS NULL THEN
    PERFORM kob_store.kob_follow_columns(reg_id) FROM kob_store.kob_registry WHERE table_id = shared;
  END IF;
  EXECUTE coalesce((SELECT format('UPDATE %s h SET %I = v.value FROM (SELECT DISTINCT ON (%I) %3$I AS id, '
        '%I AS value FROM %s ORDER BY %3$I, kob_state) v WHERE v.id = h.%6$I AND NOT EXISTS (SELECT 1 FROM %s r '
        'WHERE r.%6$I = v.id)', history, c.attname, ids, given, edits, row_id, shared)
      FROM (SELECT kob_store.kob_name_in_edits(shared, attnum) AS ids,
          kob_store.kob_name_in_edits(shared, place) AS given
        FROM pg_attribute WHERE attrelid = shared AND attname = row_id) named
      WHERE ids <> '' AND given <> ''), 'SELECT');
END $$;
)";

constexpr char kFollow[] = R"(
-- `copies` as they are then, also for who comes before the owner.
CREATE OR REPLACE FUNCTION kob_store.kob_copies_after_dump(registration bigint) RETURNS smallint[] LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN ARRAY(SELECT CASE attname WHEN from_column THEN -1 WHEN to_column THEN -2 WHEN a.rowid_column THEN -3
      ELSE coalesce(place_in_table, 0) END::smallint
    FROM kob_store.kob_archives a JOIN kob_store.kob_registry USING (reg_id)
    JOIN pg_attribute ON attrelid = history_id AND attnum > 0
    LEFT JOIN kob_store.kob_same_columns(table_id, history_id) ON place_beside = attnum
    WHERE reg_id = registration ORDER BY attnum);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_follow_history(registration bigint, must boolean)
RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp SET constraint_exclusion = off
-- Former values get another type from whoever writes a row first, whatever he has set.
SET extra_float_digits = 3 SET datestyle = 'ISO, YMD' SET intervalstyle = postgres SET timezone = 'UTC'
SET bytea_output = hex SET xmloption = content SET lc_monetary = 'C' AS $$
DECLARE
  archive kob_store.kob_archives;
  shared regclass;
  row_id name;
  c record;
  place int;
  kept name;
  back text[] := '{}';
  has_new_ids boolean;
  comes_back boolean;
BEGIN
  SELECT * INTO archive FROM kob_store.kob_archives WHERE reg_id = registration FOR UPDATE;
  PERFORM kob_store.kob_find_row_ids(registration, archive.history_id, archive.to_column) FROM kob_store.kob_registry
    WHERE reg_id = registration AND archive.copied_from <> table_id::oid;
  SELECT table_id, attname, attnum INTO shared, row_id, place FROM kob_store.kob_registry
    JOIN pg_attribute ON attrelid = table_id AND attnum = rowid_place AND NOT attisdropped
    WHERE reg_id = registration;
  IF NOT FOUND THEN RETURN; END IF;  -- without row ids nothing is written any more
  PERFORM kob_store.kob_keep_written(registration, archive.history_id);
  PERFORM kob_store.kob_check_paths(registration, true), kob_store.kob_keep_type(archive.history_id),
    kob_store.kob_keep_type(archive.notes_id);
  IF archive.copied_from IS DISTINCT FROM shared::oid THEN
    archive.copies := kob_store.kob_copies_after_dump(registration);
  END IF;
  IF (SELECT count(*) < 3 FROM pg_attribute WHERE attrelid = archive.history_id AND attnum > 0
    AND NOT attisdropped AND archive.copies[attnum] < 0)
  THEN  -- another program has taken its dates: it is a mere table now
    DELETE FROM kob_store.kob_archives WHERE reg_id = registration;
    RETURN;
  END IF;

  -- Ids that were made anew belong to other rows. So all entries end, and the rows get new ones.
  has_new_ids := place <> ALL (archive.copies);
  comes_back := has_new_ids;

  -- Columns that have gone.
  archive.copies := ARRAY(SELECT CASE WHEN copy <= 0 OR EXISTS (SELECT 1 FROM pg_attribute
      WHERE attrelid = shared AND attnum = copy AND NOT attisdropped) THEN copy ELSE 0 END::smallint
    FROM unnest(archive.copies) WITH ORDINALITY copied (copy, at) ORDER BY at);

  -- Other types. Texts that become numbers have to be told so, and so have shapes; what doesn't fit is refused.
  FOR c IN SELECT h.attnum, h.attname, format_type(t.atttypid, t.atttypmod) AS type,
      format_type(h.atttypid, h.atttypmod) AS old_type,
      (SELECT typcategory FROM pg_type WHERE oid = h.atttypid) = 'S'
        AND (SELECT typcategory FROM pg_type WHERE oid = t.atttypid) = 'N'
        OR format_type(h.atttypid, h.atttypmod) LIKE '%.geometry%' AS is_read
    FROM pg_attribute h JOIN pg_attribute t ON t.attrelid = shared AND t.attnum > 0
      AND t.attnum = archive.copies[h.attnum] AND NOT t.attisdropped
    WHERE h.attrelid = archive.history_id AND h.attnum > 0 AND NOT h.attisdropped
      AND format_type(h.atttypid, h.atttypmod) <> format_type(t.atttypid, t.atttypmod)
  LOOP
    BEGIN
      BEGIN
        EXECUTE format('ALTER TABLE %s ALTER COLUMN %I TYPE %s USING %s', archive.history_id, c.attname,
          c.type, CASE WHEN c.is_read THEN kob_store.kob_retyped(c.attname, c.old_type, c.type)
            ELSE quote_ident(c.attname) END);
      EXCEPTION WHEN feature_not_supported THEN
        kept := kob_store.kob_free_name(archive.history_id, shared, c.attname, c.attnum);
        PERFORM kob_store.kob_keep_column(archive.history_id, c.attname, kept, c.type,
          CASE WHEN c.is_read THEN kob_store.kob_retyped(kept, c.old_type, c.type) ELSE quote_ident(kept) END);
        SELECT attnum INTO place FROM pg_attribute WHERE attrelid = archive.history_id AND attname = c.attname;
        archive.copies[place] := archive.copies[c.attnum];
        archive.copies[c.attnum] := 0;
      END;
    EXCEPTION
      -- Another time they may fit.
      WHEN lock_not_available OR transaction_rollback OR insufficient_resources THEN RAISE;
      WHEN OTHERS THEN
        IF must THEN RAISE; END IF;
        PERFORM kob_store.kob_make_way(archive.history_id, shared, c.attname, archive.copies, false);
        archive.copies[c.attnum] := 0;
        comes_back := true;  -- what rows have now is their entry from now on
    END;
  END LOOP;

  -- Other names, which two columns may have exchanged.
  FOR c IN SELECT h.attnum, h.attname AS old, t.attname AS new
    FROM pg_attribute h JOIN pg_attribute t ON t.attrelid = shared AND t.attnum > 0
      AND t.attnum = archive.copies[h.attnum] AND NOT t.attisdropped
    WHERE h.attrelid = archive.history_id AND h.attnum > 0 AND NOT h.attisdropped
      AND h.attname <> t.attname
  LOOP
    EXECUTE format('ALTER TABLE %s RENAME COLUMN %I TO %I', archive.history_id, c.old,
      'kob_renamed_' || c.attnum);
    back := back || ARRAY[c.new::text, 'kob_renamed_' || c.attnum];
  END LOOP;
  FOR i IN 1 .. cardinality(back) BY 2 LOOP
    PERFORM kob_store.kob_make_way(archive.history_id, shared, back[i], archive.copies, must);
    EXECUTE format('ALTER TABLE %s RENAME COLUMN %I TO %I', archive.history_id, back[i + 1], back[i]);
  END LOOP;

  -- New columns, and old ones that come back.
  FOR c IN SELECT t.attnum, t.attname, format_type(t.atttypid, t.atttypmod) AS type
    FROM pg_attribute t
    WHERE t.attrelid = shared AND t.attnum > 0 AND NOT t.attisdropped
      AND NOT EXISTS (SELECT 1 FROM pg_attribute h WHERE h.attrelid = archive.history_id
        AND h.attnum > 0 AND NOT h.attisdropped AND archive.copies[h.attnum] = t.attnum)
  LOOP
    SELECT attnum INTO place FROM pg_attribute WHERE attrelid = archive.history_id
      AND attname = c.attname AND NOT attisdropped AND archive.copies[attnum] = 0
      AND format_type(atttypid, atttypmod) = c.type;
    IF FOUND THEN
      comes_back := true;
    ELSE
      PERFORM kob_store.kob_make_way(archive.history_id, shared, c.attname, archive.copies, must);
      PERFORM kob_store.kob_add_to_history(archive.history_id, shared, row_id, c.attnum,
        array_position(archive.copies, c.attnum) IS NULL);
      archive.copies := array_replace(archive.copies, c.attnum, 0::smallint);
      SELECT max(attnum) INTO place FROM pg_attribute WHERE attrelid = archive.history_id;
    END IF;
    archive.copies[place] := c.attnum;
  END LOOP;

  UPDATE kob_store.kob_archives a SET copies = archive.copies, copied_from = shared,
    from_column = own.names[1], to_column = own.names[2], rowid_column = own.names[3]
    FROM (SELECT array_agg(attname::text ORDER BY archive.copies[attnum] DESC) AS names
      FROM pg_attribute WHERE attrelid = archive.history_id AND attnum > 0 AND NOT attisdropped
        AND archive.copies[attnum] < 0) own
    WHERE reg_id = registration;
  PERFORM kob_store.kob_mark_columns(shared, archive.history_id);
  IF has_new_ids THEN
    EXECUTE format('UPDATE %s SET %I = kob_store.kob_moment() WHERE %2$I = ''9999-12-31''',
      archive.history_id, (SELECT to_column FROM kob_store.kob_archives WHERE reg_id = registration));
  END IF;
  IF comes_back THEN
    EXECUTE kob_store.kob_note_sql(registration, 'TRUNCATE');
    UPDATE kob_store.kob_archived_states SET state_id = -1 WHERE reg_id = registration;  -- any row of DEFAULT can differ
  END IF;
END $$;
)";

// --- Rows ---

// What has no search_path of its own is called by functions that have one: to set it takes time at
// each edit. There variables have types of PostgreSQL's own by their full names: these are looked
// up once, when somebody first calls the function, who may have others of that name in his path.
// What statements name is looked up again.
constexpr char kRows[] = R"(
-- The statement that notes the rows that another one has changed, or all. Only the first note of a
-- transaction has the history written.
CREATE FUNCTION kob_store.kob_noting_sql(notes regclass, shared regclass, row_id name,
  operation text) RETURNS text LANGUAGE sql STABLE AS $$
  SELECT format('INSERT INTO %s SELECT pg_current_xact_id(), NOT EXISTS (SELECT 1 FROM %1$s '
    'WHERE tx = pg_current_xact_id()), ids FROM (SELECT array_agg(id::bigint) AS ids FROM (',
    notes) || format(CASE operation
      WHEN 'INSERT' THEN 'SELECT %I AS id FROM kob_new'
      WHEN 'DELETE' THEN 'SELECT %I AS id FROM kob_old'
      WHEN 'UPDATE' THEN 'SELECT %I AS id FROM kob_new UNION SELECT %1$I FROM kob_old'
      ELSE 'SELECT %I AS id FROM %s' END, row_id, shared)
    || ') changed) all_changed WHERE ids IS NOT NULL'
$$;

)";

constexpr char kNote[] = R"(
-- A row that is hidden from who writes the history would look there like one that has gone.
CREATE OR REPLACE FUNCTION kob_store.kob_check_shown(shared regclass) RETURNS void LANGUAGE plpgsql STABLE AS $$
BEGIN
  IF row_security_active(shared::pg_catalog.oid) THEN
    RAISE insufficient_privilege USING MESSAGE = format('row security hides rows of %s from %s, who writes its '
      'history: ALTER TABLE %1$s NO FORCE ROW LEVEL SECURITY', shared, current_user);
  END IF;
END $$;

-- That of an archive as it is now. Nothing is noted any more when another program has dropped the
-- history, or the ids of the rows; nor of a table with versions while there are states: its rows change then only when the
-- tree is tidied, and nobody sees a difference.
--
-- A column that another program has added is mostly given to the history with the commit: what rows that were
-- there have in it PostgreSQL knows. But a table that was written anew since has only the values themselves. Those of
-- changed rows are lost by then, so the history gets such a column before, and what these rows had in it.
CREATE OR REPLACE FUNCTION kob_store.kob_note_sql(registration bigint, operation text) RETURNS text
LANGUAGE plpgsql AS $$
DECLARE
  notes pg_catalog.regclass;
  shared pg_catalog.regclass;
  row_id pg_catalog.name;
  is_guest boolean;  -- in a schema of somebody else
  is_given boolean;  -- to another owner
  has_new boolean;
  entries pg_catalog.text := '';
BEGIN
  SELECT notes_id, table_id, attname, CASE WHEN copied_from = table_id
      AND (SELECT relnatts <> ALL (copies) FROM pg_class t WHERE t.oid = table_id)
    THEN EXISTS (SELECT 1 FROM pg_attribute n WHERE n.attrelid = table_id AND n.attnum > 0
      AND NOT n.attisdropped AND n.attnum <> ALL (copies) AND NOT n.atthasmissing
      AND (n.atthasdef OR n.attidentity <> '')) END, EXISTS (SELECT 1 FROM pg_class t
      JOIN pg_namespace n ON n.oid = relnamespace
      WHERE t.oid IN (table_id, notes_id, history_id) AND nspowner <> relowner),
      (SELECT pg_get_userbyid(relowner) <> current_user FROM pg_class t WHERE t.oid = table_id)
    INTO notes, shared, row_id, has_new, is_guest, is_given
    FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
    JOIN pg_attribute ON attrelid = table_id AND attnum = rowid_place AND NOT attisdropped
    JOIN pg_class c ON c.oid = history_id WHERE reg_id = registration
      AND (changes_id IS NULL OR NOT EXISTS (SELECT 1 FROM kob_store.kob_states));
  IF NOT FOUND THEN RETURN 'SELECT'; END IF;
  IF is_given THEN
    PERFORM kob_store.kob_check_former_owner(registration);
    -- The commit will read the changed rows.
    IF NOT has_table_privilege(shared, 'SELECT') OR row_security_active(shared::oid) THEN
      RAISE insufficient_privilege USING MESSAGE = kob_store.kob_left_behind(registration);
    END IF;
  END IF;
  IF is_guest THEN PERFORM kob_store.kob_hold_beside(registration); END IF;
  PERFORM kob_store.kob_check_shown(shared);  -- as with the commit
  IF has_new AND operation <> 'INSERT' THEN
    entries := kob_store.kob_former_values_sql(registration, operation);
  END IF;
  -- All rows are noted then, and not only those that an older transaction sees.
  IF operation = 'TRUNCATE' AND NOT kob_store.kob_sees_rows(shared) THEN
    PERFORM kob_store.kob_hold_present();  -- which fails
  END IF;
  RETURN entries || kob_store.kob_noting_sql(notes, shared, row_id, operation);
END $$;
-- Somebody else may have been first. A column that has come back has values there already.
CREATE OR REPLACE FUNCTION kob_store.kob_former_values_sql(registration bigint, operation text) RETURNS text
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE former smallint[];
BEGIN
  SELECT copies INTO former FROM kob_store.kob_archives WHERE reg_id = registration FOR UPDATE;
  PERFORM kob_store.kob_follow_history(registration, false);
  IF operation = 'TRUNCATE' THEN RETURN ''; END IF;
  RETURN coalesce((SELECT format('UPDATE %s h SET %s FROM kob_old WHERE h.%I = kob_old.%3$I; ', history_id,
        string_agg(format('%1$I = kob_old.%1$I', n.attname), ', '), i.attname)
      FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
      JOIN pg_attribute i ON i.attrelid = table_id AND i.attnum = rowid_place
      JOIN pg_attribute n ON n.attrelid = table_id AND array_position(copies, n.attnum) > cardinality(former)
      WHERE reg_id = registration GROUP BY history_id, i.attname), '');
END $$;
)";

constexpr char kWriteHistory[] = R"(
-- The columns of a history whose types are domains, but for `columns`: an entry without a value there would
-- be refused by what they demand.
CREATE OR REPLACE FUNCTION kob_store.kob_domains_in(history regclass, columns text[]) RETURNS text[]
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN ARRAY(SELECT quote_ident(attname) FROM pg_attribute JOIN pg_type t ON t.oid = atttypid
    WHERE attrelid = history AND attnum > 0 AND NOT attisdropped AND typtype = 'd'
      AND attgenerated = '' AND quote_ident(attname) <> ALL (columns));
END $$;

-- All that the functions of an archive have in them: names, places and types, and what an owner has added
-- to the history that may call functions. The number in front
-- is that of their text: another one has them made again. None when kob_write_7 is not the owner's,
-- or the table is somebody else's by now; or when somebody else owns the schema and can't be kept
-- from putting his own in its place: that would run with the rights of the owner. Nor while there is
-- another kob_write_7 with arguments: when these have defaults, a call could mean it, too.
CREATE OR REPLACE FUNCTION kob_store.kob_form_of_archive(registration bigint) RETURNS text
LANGUAGE plpgsql AS $$
BEGIN
  RETURN (SELECT md5(ROW(9, table_id, rowid_place, history_id, notes_id, copied_from, copies,
      from_column, to_column, a.rowid_column, ARRAY(SELECT
        ROW(attrelid, attnum, attname, atttypid, atttypmod) FROM pg_attribute
        WHERE attrelid IN (table_id, history_id) AND attnum > 0 AND NOT attisdropped
        ORDER BY attrelid, attnum), ARRAY(SELECT objid FROM pg_depend
        WHERE refclassid = 'pg_class'::regclass AND (refobjid = history_id OR refobjid = table_id AND classid = refclassid)
          AND deptype IN ('a', 'i')
        ORDER BY objid))::text)
    FROM kob_store.kob_archives a JOIN kob_store.kob_registry USING (reg_id)
    JOIN pg_class n ON n.oid = notes_id JOIN pg_proc ON pronamespace = n.relnamespace
      AND proname = 'kob_write_' || reg_id AND pronargs = 0 AND proowner = n.relowner
    JOIN pg_namespace s ON s.oid = n.relnamespace
    JOIN pg_class t ON t.oid = table_id AND t.relowner = n.relowner
    WHERE reg_id = registration AND NOT EXISTS (SELECT 1 FROM pg_proc other
        WHERE other.pronamespace = s.oid AND other.proname = 'kob_write_' || reg_id AND other.pronargs > 0)
      AND (nspowner = n.relowner OR NOT kob_store.kob_is_guest(reg_id)
      OR kob_store.kob_hold_writing(pg_proc.oid)));
END $$;

-- Writes the history of the rows that were noted: entries of what is not so any more end, and each
-- row that has none gets one. What began at this moment was never seen by others.
--
-- To plan that anew each time would take longer than all the rest. So this makes a function with the
-- present names in it, kob_write_7, and another kob_archive_7, which calls that one for as long as
-- the archive keeps its form. Plans of kob_write_7 stay, for one row or a million, so they go by the
-- indexes, however small the tables were: behind "OFFSET 0" a question is asked for each row, and
-- not joined with all that there are. An owner who may make no functions any more goes without.
CREATE OR REPLACE FUNCTION kob_store.kob_write_history(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  a record;
  columns text[];
  former text[];
  form text;
  differs text;
  writing text;
  body text;
BEGIN
  FOR i IN 1 .. 2 LOOP
    SELECT kob_archives.*, table_id, i.attname AS row_id, nspname AS schema,
        pg_get_userbyid(n.relowner) AS owner, t.relowner <> n.relowner AS is_given INTO a
      FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
      JOIN pg_attribute i ON i.attrelid = table_id AND i.attnum = rowid_place AND NOT i.attisdropped
      JOIN pg_class h ON h.oid = history_id JOIN pg_class n ON n.oid = notes_id
      JOIN pg_namespace ON pg_namespace.oid = n.relnamespace JOIN pg_class t ON t.oid = table_id
      WHERE reg_id = registration;
    IF NOT FOUND THEN RETURN; END IF;
    PERFORM kob_store.kob_check_former_owner(registration);
    columns := kob_store.kob_columns_in_history(registration);
    EXIT WHEN columns IS NOT NULL;
    IF i = 2 THEN
      RAISE object_not_in_prerequisite_state USING MESSAGE =
        format('the history of %s can''t be given its columns', a.table_id);
    END IF;
    PERFORM kob_store.kob_follow_history(registration, false);
  END LOOP;
  former := kob_store.kob_domains_in(a.history_id, columns);
  differs := format('h.%1$I = ANY (kob_ids) AND h.%2$I = ''9999-12-31'' AND NOT EXISTS (SELECT 1 '
    'FROM %3$s r WHERE r.%1$I = h.%1$I AND ROW(r.%4$s)::record *= ROW(h.%5$s)::record '
    'OFFSET 0)', a.row_id,
    a.to_column, a.table_id, array_to_string(columns, ', r.'), array_to_string(columns, ', h.'));
  body := format('#variable_conflict use_variable
    DECLARE
      kob_ids bigint[];
      kob_had_moment CONSTANT boolean := kob_store.kob_has_moment();
      kob_now CONSTANT timestamp := kob_store.kob_moment();
    BEGIN
      -- Whoever has changed the table, this runs with the rights of its owner.
      %10$s
      %13$s
      PERFORM kob_store.kob_check_shown(%8$L::regclass);
      WITH gone AS (DELETE FROM %1$s WHERE tx = pg_current_xact_id() RETURNING ids)
        SELECT array_agg(DISTINCT id) INTO kob_ids FROM gone, unnest(gone.ids) id;
      IF kob_had_moment THEN
        DELETE FROM %2$s h WHERE h.%3$I = kob_now AND %4$s;
      END IF;
      UPDATE %2$s h SET %5$I = kob_now WHERE %4$s;
      INSERT INTO %2$s (%6$s, %3$I, %5$I%11$s) SELECT r.%7$s, kob_now, ''9999-12-31''%12$s FROM %8$s r
        WHERE r.%9$I = ANY (kob_ids) AND NOT EXISTS (SELECT 1 FROM %2$s h
          WHERE h.%9$I = r.%9$I AND h.%5$I = ''9999-12-31'' OFFSET 0);
      IF NOT kob_store.kob_sees_rows(%2$L::regclass) THEN PERFORM kob_store.kob_hold_present(); END IF;  -- which fails
    END', a.notes_id, a.history_id, a.from_column, differs, a.to_column,
    array_to_string(columns, ', '), array_to_string(columns, ', r.'), a.table_id, a.row_id,
    kob_store.kob_keeping_sql(registration, 'kob_archive', a.history_id::text, a.notes_id::text),
    (SELECT string_agg(', ' || name, '') FROM unnest(former) name),
    (SELECT string_agg(format(', (NULL::%s).%s', a.history_id, name), '') FROM unnest(former) name),
    kob_store.kob_checking_sql(registration));
  IF a.is_given OR EXISTS (SELECT 1 FROM pg_proc JOIN pg_namespace n ON n.oid = pronamespace
      WHERE nspname = a.schema AND proname = 'kob_write_' || registration AND pronargs > 0)
    OR kob_store.kob_is_guest(registration)
    AND NOT kob_store.kob_hold_schemas(registration)
  THEN
    EXECUTE format('DO %L', body);
    RETURN;
  END IF;
  writing := format('%I.kob_write_%s()', a.schema, registration);
  BEGIN
    PERFORM kob_store.kob_take_moment();  -- two can't make the functions at once
    EXECUTE format('CREATE OR REPLACE FUNCTION %s RETURNS void LANGUAGE plpgsql '
      'SET search_path = pg_catalog, pg_temp SET plan_cache_mode = force_generic_plan '
      'SET enable_seqscan = off SET jit = off SET constraint_exclusion = off AS %L', writing, body);
    EXECUTE format('ALTER FUNCTION %s OWNER TO %I', writing, a.owner);
    form := kob_store.kob_form_of_archive(registration);
    EXECUTE kob_store.kob_watching_sql(registration, form, a.schema, a.notes_id, a.table_id,
      a.row_id);
  EXCEPTION WHEN insufficient_privilege OR invalid_function_definition THEN  -- or there is another one
    EXECUTE format('DO %L', body);
    RETURN;
  END;
  EXECUTE 'SELECT ' || writing;
END $$;
)";

constexpr char kWatchRows[] = R"(
-- The function behind all triggers of an archive. Statements in its text are planned once, but any
-- program may change names at any time. So it runs them only while they are still the right ones.
CREATE OR REPLACE FUNCTION kob_store.kob_watching_sql(registration bigint, form text, schema name,
  notes regclass, shared regclass, row_id name) RETURNS text LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  known text := '';
  noting text;
BEGIN
  FOR noting IN SELECT kob_store.kob_noting_sql(notes, shared, row_id, operation)
    FROM unnest('{INSERT,UPDATE,DELETE}'::text[]) operation
  LOOP
    known := known || format('WHEN %L THEN %s %s; ', noting,
      kob_store.kob_keeping_sql(registration, 'kob_archive', notes::text), noting);
  END LOOP;
  RETURN format('CREATE OR REPLACE FUNCTION %I.kob_archive_%s() RETURNS trigger LANGUAGE plpgsql '
    'SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS %L', schema, registration,
    format('#variable_conflict use_column
    DECLARE kob_noting text;
    BEGIN
      IF NOT kob_store.kob_check_own_trigger(%1$s, TG_RELID) THEN RETURN NULL; END IF;
      IF TG_LEVEL = ''STATEMENT'' THEN
        kob_noting := kob_store.kob_note_sql(%1$s, TG_OP);
        CASE kob_noting %2$s ELSE
          PERFORM kob_store.kob_keep_beside(%1$s);
          EXECUTE kob_noting;
        END CASE;
      ELSIF kob_store.kob_form_of_archive(%1$s) = %3$L THEN
        PERFORM %4$I.kob_write_%1$s();
      ELSE
        PERFORM kob_store.kob_write_history(%1$s);
      END IF;
      RETURN NULL;
    END', registration, known, form, schema));
END $$;
)";

// --- Beginning and end ---

// Triggers of the table itself wait for kob_is_noted(): who tidies up states of a table that
// belongs to others must not run its functions (guards.h).
constexpr char kWatch[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_watch_statements(registration bigint) RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  event record;
  shared regclass;
  schema name;
BEGIN
  SELECT table_id, nspname INTO shared, schema FROM kob_store.kob_registry
    LEFT JOIN kob_store.kob_archives USING (reg_id)
    JOIN pg_class c ON c.oid = coalesce(notes_id, table_id) JOIN pg_namespace n ON n.oid = relnamespace
    WHERE reg_id = registration;
  PERFORM kob_store.kob_keep_name(shared);
  FOR event IN SELECT * FROM (VALUES ('insert', 'AFTER INSERT', 'REFERENCING NEW TABLE AS kob_new'),
    ('update', 'AFTER UPDATE', 'REFERENCING NEW TABLE AS kob_new OLD TABLE AS kob_old'),
    ('delete', 'AFTER DELETE', 'REFERENCING OLD TABLE AS kob_old'),
    ('truncate', 'BEFORE TRUNCATE', '')) events (kind, moment, rows)
  LOOP
    EXECUTE format('CREATE OR REPLACE TRIGGER kob_archive_%s_%s %s ON %s %s FOR EACH STATEMENT '
      'WHEN (kob_store.kob_is_noted(%2$L::bigint)) EXECUTE FUNCTION %6$I.kob_archive_%2$s()',
      event.kind, registration, event.moment, shared, event.rows, schema);
  END LOOP;
  -- It keeps the table from becoming a part of another one (alone_trigger_sql).
  EXECUTE format('CREATE OR REPLACE TRIGGER kob_archive_needs_all_changes AFTER DELETE ON %s REFERENCING OLD TABLE '
    'AS kob_old FOR EACH ROW WHEN (false) EXECUTE FUNCTION kob_store.kob_check_base()', shared);
END $$;

-- Writes what was noted until now, before anybody else changes the history. By its name it would also mean
-- one of somebody else in the schema that can't be put off, and fail (kob_settle).
CREATE OR REPLACE FUNCTION kob_store.kob_settle_archive(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  noting text;
  is_alone boolean;
BEGIN
  SELECT format('%I.kob_archive_%s', nspname, registration), NOT EXISTS (SELECT 1 FROM pg_constraint
      WHERE connamespace = n.oid AND conname = 'kob_archive_' || registration AND NOT condeferrable)
    INTO noting, is_alone FROM kob_store.kob_archives
    JOIN pg_class c ON c.oid = notes_id JOIN pg_namespace n ON n.oid = relnamespace
    WHERE reg_id = registration;
  IF NOT FOUND THEN
    RETURN;
  ELSIF is_alone THEN
    EXECUTE format('SET CONSTRAINTS %s IMMEDIATE', noting);
    EXECUTE format('SET CONSTRAINTS %s DEFERRED', noting);
  ELSE
    SET CONSTRAINTS ALL IMMEDIATE;
  END IF;
END $$;

-- All that belongs to an archive lies beside its table, and has its owner.
CREATE OR REPLACE FUNCTION kob_store.kob_watch_archive(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  shared regclass;
  schema name;
  owner name;
  notes text;
  noting text;
BEGIN
  SELECT table_id, nspname, pg_get_userbyid(relowner) INTO shared, schema, owner
    FROM kob_store.kob_registry JOIN pg_class c ON c.oid = table_id
    JOIN pg_namespace n ON n.oid = relnamespace WHERE reg_id = registration;
  PERFORM kob_store.kob_keep_name(shared);
  notes := format('%I.kob_changed_%s', schema, registration);
  noting := format('%I.kob_archive_%s()', schema, registration);
  EXECUTE format('DROP TABLE IF EXISTS %s CASCADE', notes);
  EXECUTE format('CREATE UNLOGGED TABLE %s (tx xid8 NOT NULL, is_first boolean NOT NULL, '
    'ids bigint[] NOT NULL)', notes);
  EXECUTE format('CREATE INDEX ON %s (tx)', notes);
  EXECUTE format('ALTER TABLE %s OWNER TO %I', notes, owner);
  EXECUTE format('CREATE OR REPLACE FUNCTION %s RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER '
    'SET search_path = pg_catalog, pg_temp AS $archive$ BEGIN '
    'IF NOT kob_store.kob_check_own_trigger(%s, TG_RELID) THEN RETURN NULL; END IF; '
    'PERFORM kob_store.kob_keep_beside(%2$s); '
    'IF TG_LEVEL = ''ROW'' THEN PERFORM kob_store.kob_write_history(%2$s); '
    'ELSE EXECUTE kob_store.kob_note_sql(%2$s, TG_OP); END IF; RETURN NULL; END $archive$',
    noting, registration);
  PERFORM kob_store.kob_check_function(registration, noting);
  EXECUTE format('REVOKE ALL ON FUNCTION %s FROM PUBLIC', noting);
  EXECUTE format('ALTER FUNCTION %s OWNER TO %I', noting, owner);
  EXECUTE format('CREATE CONSTRAINT TRIGGER kob_archive_%s AFTER INSERT ON %s DEFERRABLE INITIALLY '
    'DEFERRED FOR EACH ROW WHEN (NEW.is_first) EXECUTE FUNCTION %s', registration, notes, noting);
  PERFORM kob_store.kob_watch_statements(registration);
  UPDATE kob_store.kob_archives SET notes_id = notes::regclass WHERE reg_id = registration;
  PERFORM kob_store.kob_follow_history(registration, true);
  PERFORM kob_store.kob_write_history(registration);
END $$;
)";

constexpr char kLeave[] = R"(
-- The history stays, with all that was changed until now.
CREATE OR REPLACE FUNCTION kob_store.kob_leave_archive(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  notes regclass;
  schema name;
BEGIN
  SELECT c.oid, nspname INTO notes, schema FROM kob_store.kob_archives
    JOIN pg_class c ON c.oid = notes_id JOIN pg_namespace n ON n.oid = relnamespace
    WHERE reg_id = registration;
  IF NOT FOUND THEN RETURN; END IF;
  PERFORM kob_store.kob_settle_archive(registration);
  EXECUTE format('DROP FUNCTION %I.kob_archive_%s() CASCADE', schema, registration);
  EXECUTE coalesce((SELECT format('DROP TRIGGER IF EXISTS kob_archive_needs_all_changes ON %s', table_id::regclass)
    FROM kob_store.kob_registry JOIN pg_class ON oid = table_id WHERE reg_id = registration), 'SELECT');
  EXECUTE format('DROP FUNCTION IF EXISTS %I.kob_write_%s() CASCADE', schema, registration);
  EXECUTE format('DROP FUNCTION IF EXISTS %I.kob_errand_%s()', schema, registration);
  EXECUTE format('DROP TABLE %s CASCADE', notes);
END $$;
)";

}  // namespace

std::string write_history_sql() {
  return std::string(kAddColumn) + kFollow + kNote + kWriteHistory + kLeave;
}

std::string archives_sql() {
  return std::string(kTables) + kMoments + kEntries + kGuard + kColumnsInHistory + kColumns +
         kWatch + kRows + kWatchRows;
}

}  // namespace kob::store
