#include "own/versions/kept_columns.h"

namespace kob::store {

std::string kept_columns_sql() {
  return R"(
-- While somebody else has a column whose type is the row of a table, PostgreSQL writes that table anew for nobody,
-- nor drops it by itself.
CREATE FUNCTION kob_store.kob_keep_type(beside regclass) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE row_type CONSTANT regtype := (SELECT reltype FROM pg_class WHERE oid = beside);
BEGIN
  IF has_type_privilege('public', row_type, 'USAGE') THEN
    EXECUTE format('REVOKE USAGE ON TYPE %s FROM PUBLIC', row_type);
  END IF;
END $$;

-- Has what lies beside a table the columns that this has now, in whatever order?
CREATE FUNCTION kob_store.kob_has_all_columns(registration bigint) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT changes_places[1] = table_id::oid::bigint
      AND (SELECT array_agg(ROW(attnum::bigint, attname, format_type(atttypid, atttypmod), attgenerated)
            ORDER BY attnum)
          FROM pg_attribute WHERE attrelid = table_id AND attnum > 0 AND NOT attisdropped)
        = (SELECT array_agg(ROW(place, attname, type, attgenerated) ORDER BY place) FROM (
          SELECT changes_places[1 + row_number() OVER (ORDER BY attnum)] AS place, attname,
              format_type(atttypid, atttypmod) AS type, attgenerated FROM pg_attribute
            WHERE attrelid = changes_id AND attnum > CASE relname WHEN 'kob_b' || reg_id THEN 3 ELSE 2 END
              AND NOT attisdropped AND attname !~ '^kob_kept_') known)
    FROM kob_store.kob_registry JOIN pg_class ON oid = changes_id WHERE reg_id = registration);
END $$;

-- `type`: of the column that takes its place, with its expression when it is computed; without any there is
-- none. `value`: what that has for each row. Indexes and keys go over to it, and the entry of a layer.
CREATE FUNCTION kob_store.kob_keep_column(beside regclass, column_name name, kept name, type text, value text)
RETURNS void LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp SET client_min_messages = warning AS $$
DECLARE
  altering CONSTANT text := format('ALTER TABLE %s ', beside);
  place smallint;
  is_needed boolean;
  part record;
  parts text[] := '{}';
BEGIN
  SELECT attnum, attnotnull INTO place, is_needed FROM pg_attribute
    WHERE attrelid = beside AND attname = column_name;
  FOR part IN
    -- Views that group by a key need it.
    SELECT altering || format('DROP CONSTRAINT %I CASCADE', conname) AS dropping,
        altering || format('ADD CONSTRAINT %I ', conname) || pg_get_constraintdef(oid) AS making
      FROM pg_constraint WHERE conrelid = beside AND place = ANY (conkey)
    UNION ALL SELECT format('DROP INDEX %s', indexrelid::regclass), pg_get_indexdef(indexrelid)
      FROM pg_index WHERE indrelid = beside
        AND NOT EXISTS (SELECT 1 FROM pg_constraint WHERE conrelid = beside AND conindid = indexrelid)
        AND EXISTS (SELECT 1 FROM pg_depend WHERE classid = 'pg_class'::regclass AND objid = indexrelid
          AND refclassid = classid AND refobjid = beside AND refobjsubid = place)
  LOOP
    EXECUTE part.dropping;
    parts := parts || part.making;
  END LOOP;
  EXECUTE altering || format('ALTER %1$I DROP NOT NULL, ALTER %1$I DROP EXPRESSION IF EXISTS', column_name);
  EXECUTE altering || format('ALTER %I DROP DEFAULT', column_name);
  EXECUTE altering || format('RENAME %I TO %I', column_name, kept);
  IF type = '' THEN RETURN; END IF;

  EXECUTE altering || format('ADD %I %s', column_name, type);
  IF value <> '' THEN
    -- Unlike an UPDATE this asks no condition that rows were spared, and runs no triggers.
    EXECUTE altering || format('ALTER %I TYPE %s USING %s', column_name, type, value);
  END IF;
  IF is_needed THEN EXECUTE altering || format('ALTER %I SET NOT NULL', column_name); END IF;
  FOR i IN 1 .. cardinality(parts) LOOP EXECUTE parts[i]; END LOOP;
  -- An entry that keeps its name stays with its column.
  UPDATE kob_store.kob_layers SET spatial_column = kept WHERE table_id = beside AND column_place = place;
  UPDATE kob_store.kob_layers SET spatial_column = column_name
    WHERE table_id = beside AND column_place = place;
END $$;
)";
}

}  // namespace kob::store
