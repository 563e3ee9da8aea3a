// Ids of images that SQL puts into rows. A row that gets one of another column gets a copy of that
// image, with the rights of who runs the statement: he must be allowed to read the one and to write
// the other.
//
// The copy has its id before the row is there, and its pixels behind the statement. So whoever may
// only add rows can copy, and rows that don't come (ON CONFLICT DO NOTHING) take no time.
#include "own/rasters/raster_tables.h"
#include "server/store/rasters/raster_columns.h"

namespace kob::store {
namespace {

// All columns draw from one counter, and what one of them draws below its least id is counted down
// from 2^31. So no two ids meet before the counter is at 2^30: that takes somebody who draws and
// makes nothing, and then there are still free ones. A dump brings its ids along.
constexpr char kIds[] = R"(
CREATE FUNCTION kob_store.kob_number_raster() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  lowest CONSTANT bigint := (SELECT minimum_id FROM kob_store.kob_raster_columns
    WHERE column_id = NEW.column_id);
BEGIN
  IF TG_RELID <> 'kob_store.kob_rasters'::regclass THEN
    RAISE insufficient_privilege USING MESSAGE = 'this is a trigger of the store';
  ELSIF NEW.raster_id >= 1073741824 THEN
    NEW.raster_id := (SELECT id FROM (
        SELECT floor(2147483648 - random() * (2147483648 - least(lowest, 1073741824)))::bigint
        FROM generate_series(1, 100)) tried (id)
      WHERE id < 2147483648 AND NOT EXISTS (SELECT 1 FROM kob_store.kob_rasters WHERE raster_id = id) LIMIT 1);
  ELSIF NEW.raster_id < lowest THEN
    NEW.raster_id := 2147483648 - NEW.raster_id;
  END IF;
  RETURN NEW;
END $$;
CREATE TRIGGER kob_number BEFORE INSERT ON kob_store.kob_rasters FOR EACH ROW
  WHEN (NEW.begun = now()) EXECUTE FUNCTION kob_store.kob_number_raster();
)";

// A copy that waits for its row and its pixels names the image from which it comes.
constexpr char kTake[] = R"(
ALTER TABLE kob_store.kob_rasters ADD COLUMN copy_of bigint;
CREATE INDEX kob_waiting_copies ON kob_store.kob_rasters (column_id) WHERE copy_of IS NOT NULL;

-- Gives the id that the row is to have. Who restores a dump has turned row security off, and his rows may come
-- before their images.
CREATE FUNCTION kob_store.kob_take_image(id bigint, image bigint) RETURNS bigint LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  present CONSTANT bigint := (SELECT column_id FROM kob_store.kob_rasters WHERE raster_id = image);
  copy bigint;
BEGIN
  IF present = id OR present IS NULL AND NOT current_setting('row_security')::boolean THEN
    RETURN image;
  END IF;
  PERFORM kob_store.kob_hold_raster(id, image);  -- which refuses tables with row security
  IF present IS NULL THEN
    RAISE SQLSTATE 'KB009' USING
      MESSAGE = format('the row names image %s, which is gone, or which this user may not read', image);
  END IF;
  PERFORM set_config('kob.copies', 'on', true);
  INSERT INTO kob_store.kob_rasters (column_id, copy_of) VALUES (id, image) RETURNING raster_id INTO copy;
  RETURN copy;
END $$;

-- "WITH gone AS (DELETE FROM photos RETURNING *) INSERT INTO archive SELECT * FROM gone": the images of rows that have
-- gone stay until the last copy has their pixels. Others can't see what waits.
CREATE FUNCTION kob_store.kob_waits_for_copies(image bigint) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF current_setting('kob.copies', true) = 'on' AND EXISTS (SELECT 1 FROM kob_store.kob_rasters
    WHERE copy_of = image AND made = pg_current_xact_id_if_assigned() AND begun = now())
  THEN
    PERFORM set_config('kob.moves', 'on', true);
    RETURN true;
  END IF;
  RETURN false;
END $$;
CREATE FUNCTION kob_store.kob_end_original(image bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_leave_image(column_id, raster_id) FROM kob_store.kob_rasters
    WHERE raster_id = image AND current_setting('kob.moves', true) = 'on';
END $$;

-- The row is there. Only who has asked for a copy gets it: with the rights of others it could be one of what he may
-- not read.
CREATE FUNCTION kob_store.kob_keep_image(id bigint, image bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  original CONSTANT bigint := (SELECT copy_of FROM kob_store.kob_rasters WHERE raster_id = image
    AND made = pg_current_xact_id_if_assigned() AND begun = now());
BEGIN
  IF original IS NOT NULL THEN
    UPDATE kob_store.kob_rasters SET copy_of = NULL WHERE raster_id = image;
    PERFORM kob_store.kob_copy_raster(original, image);
    PERFORM kob_store.kob_end_original(original);
  ELSIF image IS NOT NULL AND NOT kob_store.kob_hold_raster(id, image) THEN
    -- Somebody has deleted it meanwhile, or a trigger of the table has come behind that of the store.
    IF kob_store.kob_take_image(id, image) <> image THEN
      RAISE SQLSTATE 'KB009' USING MESSAGE = format('a trigger names image %s, which is another table''s', image);
    END IF;
  END IF;
END $$;

-- Each statement sees what is committed when it begins, and whoever may only read an image can't hold it. But each
-- change gives its bands a later time.
CREATE FUNCTION kob_store.kob_image_stamp(image bigint) RETURNS text LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT concat(column_id, (SELECT string_agg(format(' %s %s', band_id, modified), '' ORDER BY band_id)
      FROM kob_store.kob_raster_bands b WHERE (b.column_id, b.raster_id) = (r.column_id, r.raster_id)))
    FROM kob_store.kob_rasters r WHERE raster_id = image);
END $$;
)";

}  // namespace

std::string copied_images_sql() {
  return std::string(kIds) + kTake;
}

std::string copy_raster_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_copy_raster(source bigint, target bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE stamp CONSTANT text := kob_store.kob_image_stamp(source);
BEGIN
  IF stamp IS NOT NULL THEN
    )" + copy_sql("source", "target", "kob_store.") +
         R"(
    IF stamp = kob_store.kob_image_stamp(source) THEN RETURN; END IF;
  END IF;
  RAISE serialization_failure USING
    MESSAGE = format('somebody has changed or deleted image %s while it was copied', source);
END $$;
)";
}

}  // namespace kob::store
