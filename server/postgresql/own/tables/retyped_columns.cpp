#include "own/tables/retyped_columns.h"

#include "own/versions/history_sql.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {
namespace {

// Types are those that format_type() gives, with the schema of PostGIS, which no path leads to
// here. A column that gets another system has most likely been transformed.
constexpr char kRetyped[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_retyped(column_name name, old_type text, new_type text) RETURNS text
LANGUAGE plpgsql IMMUTABLE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  gis text := substring(new_type FROM '^(.*\.)geometry\(');
  kind text := lower(substring(new_type FROM '\((\w+)'));
  old_srid text := coalesce(substring(old_type FROM ',(\d+)\)$'), '0');
  new_srid text := coalesce(substring(new_type FROM ',(\d+)\)$'), '0');
  value text := quote_ident(column_name);
BEGIN
  IF gis IS NULL OR old_type !~ '\.geometry(\(|$)' THEN
    -- A cast cuts what is too long for its type; without one it is refused.
    RETURN value || CASE WHEN new_type ~ '^(character|bit)' THEN '' ELSE '::' || new_type END;
  END IF;
  IF old_type ~* '\(multi(surface|curve)' AND kind !~ '^multi(surface|curve)' THEN
    value := format('%sst_curvetoline(%s)', gis, value);
  END IF;
  IF kind ~ '^multi(surface|curve)' THEN
    value := format('%1$sst_forcecurve(%1$sst_multi(%2$s))', gis, value);
  ELSIF kind LIKE 'multi%' THEN
    value := format('%sst_multi(%s)', gis, value);
  ELSIF kind ~ '^(point|linestring|polygon)' THEN
    value := format('CASE WHEN %1$sst_numgeometries(%2$s) = 1 THEN %1$sst_geometryn(%2$s, 1) '
      'ELSE %2$s END', gis, value);
  END IF;
  value := format('%s%s(%s)', gis, CASE WHEN kind LIKE '%zm' THEN 'st_force4d'
    WHEN kind LIKE '%z' THEN 'st_force3dz' WHEN kind LIKE '%m' THEN 'st_force3dm'
    ELSE 'st_force2d' END, value);
  IF old_srid <> new_srid THEN
    value := format('%s%s(%s, %s)', gis,
      CASE WHEN '0' IN (old_srid, new_srid) THEN 'st_setsrid' ELSE 'st_transform' END, value,
      new_srid);
  END IF;
  RETURN value;
END $$;
)";

}  // namespace

std::string retyped_columns_sql() {
  return kRetyped;
}

int32_t retype(Session& s, const std::string& sql) {
  const int32_t status = s.run(sql.c_str());
  const bool is_needed = status && s.error_number == kUnsupported;
  return is_needed ? s.error(GXE_OBJECT_HAS_DEPENDENTS, s.error_number, s.error_message) : status;
}

}  // namespace kob::store
