#include "own/rasters/lost_images.h"

namespace kob::store {

std::string lost_images_sql() {
  return R"(
-- `since`: when a column still had their numbers, as far as anybody knows. `asked`: when somebody has looked.
CREATE TABLE kob_store.kob_lost_images (column_id bigint PRIMARY KEY, table_name text NOT NULL, column_name text NOT NULL,
  since timestamptz NOT NULL DEFAULT now(), asked timestamptz NOT NULL DEFAULT now());
-- Earlier releases have left them where they were.
INSERT INTO kob_store.kob_lost_images (column_id, table_name, column_name)
  SELECT column_id, '', '' FROM (SELECT column_id FROM kob_store.kob_rasters
    UNION SELECT column_id FROM kob_store.kob_raster_bands
    EXCEPT SELECT column_id FROM kob_store.kob_raster_columns) lost;

CREATE FUNCTION kob_store.kob_end_lost_images() RETURNS trigger LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_RELID <> 'kob_store.kob_lost_images'::regclass THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of the store';
  END IF;
  DELETE FROM kob_store.kob_rasters WHERE column_id = OLD.column_id;
  DELETE FROM kob_store.kob_raster_bands WHERE column_id = OLD.column_id;  -- some are in no image
  RETURN NULL;
END $$;
CREATE TRIGGER kob_gone AFTER DELETE ON kob_store.kob_lost_images
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_end_lost_images();

-- Where the column lies, or lay.
ALTER TABLE kob_store.kob_raster_columns ADD COLUMN column_place smallint
  GENERATED ALWAYS AS (kob_store.kob_place_of(table_id, column_name)) STORED;

-- Has this transaction dropped it, as that of a client has when he comes by here? Another program has done so before.
-- Until the end of the transaction it has the lock of a dropped table, and what it has written about a column is seen
-- by nobody else. Rows have the lower half of its number.
CREATE FUNCTION kob_store.kob_drops_column(users oid, place smallint) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE present CONSTANT bigint := pg_current_xact_id()::text;
BEGIN
  RETURN CASE WHEN EXISTS (SELECT 1 FROM pg_class WHERE oid = users)
    THEN EXISTS (SELECT 1 FROM pg_attribute WHERE attrelid = users AND attnum = place AND attisdropped
      AND pg_xact_status((present - 2147483648 + ((xmin::text::bigint - present + 2147483648) & 4294967295))::text::xid8)
        = 'in progress')
    ELSE EXISTS (SELECT 1 FROM pg_locks WHERE pid = pg_backend_pid() AND relation = users
      AND mode = 'AccessExclusiveLock') END;
END $$;
CREATE FUNCTION kob_store.kob_lose_images() RETURNS trigger LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_RELID <> 'kob_store.kob_raster_columns'::regclass THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of the store';
  ELSIF NOT EXISTS (SELECT 1 FROM kob_store.kob_rasters WHERE column_id = OLD.column_id)
    AND NOT EXISTS (SELECT 1 FROM kob_store.kob_raster_bands WHERE column_id = OLD.column_id)
  THEN
    RETURN NULL;
  END IF;
  INSERT INTO kob_store.kob_lost_images VALUES (OLD.column_id, OLD.table_name, OLD.column_name)
    ON CONFLICT (column_id) DO UPDATE SET since = now();
  IF kob_store.kob_drops_column(OLD.table_id, OLD.column_place) THEN
    DELETE FROM kob_store.kob_lost_images WHERE column_id = OLD.column_id;
  END IF;
  RETURN NULL;
END $$;
CREATE TRIGGER kob_column_gone AFTER DELETE ON kob_store.kob_raster_columns
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_lose_images();

-- Rows may move from one table to another while somebody looks. So he looks several times before images go.
CREATE FUNCTION kob_store.kob_clear_images() RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  lost record;
  are_named boolean;
  is_late boolean := false;
BEGIN
  FOR lost IN SELECT column_id AS id, since FROM kob_store.kob_lost_images ORDER BY asked LOOP
    are_named := NULL;
    IF NOT is_late THEN
      BEGIN
        are_named := kob_store.kob_are_named(
          ARRAY(SELECT raster_id FROM kob_store.kob_rasters WHERE column_id = lost.id));
      EXCEPTION
        WHEN query_canceled THEN is_late := true;  -- PostgreSQL says so only once
        WHEN lock_not_available THEN
      END;
    END IF;
    IF NOT are_named AND lost.since < now() - interval '30 days' THEN
      DELETE FROM kob_store.kob_lost_images WHERE column_id = lost.id;
    ELSE
      UPDATE kob_store.kob_lost_images SET asked = now(), since = CASE WHEN are_named THEN now() ELSE since END
        WHERE column_id = lost.id;
    END IF;
  END LOOP;
END $$;
)";
}

std::string named_images_sql() {
  return R"(
-- Has any column the number of one of these images? NULL when none is found, and not all tables can be asked: those
-- of others may have functions that would run. A domain gives its values as the type does on which it stands in the end.
CREATE OR REPLACE FUNCTION kob_store.kob_are_named(images bigint[]) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  users regclass;
  question text;
  answer bigint[];
  are_named boolean := false;
BEGIN
  FOR users, question IN
    -- The question is a form itself, in which a name may have signs of its own.
    SELECT c.oid, format('SELECT ARRAY[1] FROM ONLY %%1$s WHERE %s LIMIT 1',
        string_agg(replace(quote_ident(attname), '%', '%%') || '::bigint = ANY (%2$s)', ' OR '))
      FROM pg_class c JOIN pg_attribute ON attrelid = c.oid JOIN pg_type t ON t.oid = atttypid
      WHERE relkind = 'r' AND relpersistence <> 't' AND attnum > 0 AND NOT attisdropped
        AND typoutput IN ('int2out'::regproc, 'int4out'::regproc, 'int8out'::regproc)
        AND relnamespace NOT IN (SELECT oid FROM pg_namespace
          WHERE nspname IN ('pg_catalog', 'information_schema', 'kob_store'))
      GROUP BY c.oid
  LOOP
    answer := kob_store.kob_ask_table(users, question, images);
    IF answer <> '{}' THEN RETURN true; END IF;
    IF answer IS NULL THEN are_named := NULL; END IF;
  END LOOP;
  RETURN are_named;
END $$;
)";
}

// All tables may have to be read. An administrator who has many calls the function by himself.
int32_t clear_lost_images(Session& s) {
  return s.whole([&] {
    return s.run("SET LOCAL statement_timeout = 2000; SELECT kob_store.kob_clear_images()");
  });
}

}  // namespace kob::store
