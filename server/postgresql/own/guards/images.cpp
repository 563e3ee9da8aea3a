// Who changes the images of a table? An image is held by who may change rows with it, which needs
// no right to the image itself.
#include "own/guards/parts.h"

namespace kob::store {

std::string check_raster_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_raster() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- Else it could take a number that another column is to get.
  IF (NEW.column_id, NEW.raster_id) <> (OLD.column_id, OLD.raster_id) AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'an image stays in its column';
  ELSIF (OLD.made, OLD.begun) IS DISTINCT FROM (pg_current_xact_id(), now())
    AND NOT kob_store.kob_may_use((SELECT table_id
      FROM kob_store.kob_raster_columns WHERE column_id = OLD.column_id), 'UPDATE')
    AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may change a table changes its images';
  END IF;
  RETURN NEW;
END $$;

-- A dump may bring images before their columns.
CREATE OR REPLACE TRIGGER kob_check BEFORE INSERT OR UPDATE OF column_id ON kob_store.kob_raster_columns
  FOR EACH ROW WHEN (NOT kob_store.kob_owns_store()) EXECUTE FUNCTION kob_store.kob_check_raster_column();

-- Whoever may change a table but not read it could else take the images to his own.
CREATE OR REPLACE FUNCTION kob_store.kob_check_band() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_owns_store() THEN
    RAISE insufficient_privilege USING MESSAGE = 'a band stays in its image';
  END IF;
  RETURN NEW;
END $$;
CREATE OR REPLACE TRIGGER kob_check BEFORE UPDATE ON kob_store.kob_raster_bands FOR EACH ROW
  WHEN ((OLD.band_id, OLD.column_id, OLD.raster_id) <> (NEW.band_id, NEW.column_id, NEW.raster_id))
  EXECUTE FUNCTION kob_store.kob_check_band();
)";
}

std::string held_images_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_hold_raster(id bigint, image bigint) RETURNS boolean
LANGUAGE plpgsql SECURITY INVOKER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF image <> 0 AND row_security_active((SELECT table_id::oid
    FROM kob_store.kob_raster_columns WHERE column_id = id))
  THEN
    RAISE insufficient_privilege
      USING MESSAGE = 'the table has row security, which hides its images from this user';
  END IF;
  UPDATE kob_store.kob_rasters SET description = description WHERE column_id = id AND raster_id = image;
  RETURN FOUND;
END $$;
CREATE OR REPLACE TRIGGER kob_check BEFORE UPDATE ON kob_store.kob_rasters FOR EACH ROW
  WHEN (OLD.* IS DISTINCT FROM NEW.*) EXECUTE FUNCTION kob_store.kob_check_raster();
)";
}

}  // namespace kob::store
