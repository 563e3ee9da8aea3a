// What SQLite has of its own for columns of rasters.
#include "server/store/rasters/raster_columns.h"

namespace kob::store {
namespace {

constexpr char kTriggers[] =
    "CREATE TRIGGER IF NOT EXISTS kob_raster_gone AFTER DELETE ON kob_rasters BEGIN "
    "DELETE FROM kob_raster_bands WHERE column_id = OLD.column_id AND raster_id = OLD.raster_id; "
    "END;"
    "CREATE TRIGGER IF NOT EXISTS kob_band_gone AFTER DELETE ON kob_raster_bands BEGIN "
    "DELETE FROM kob_raster_tiles WHERE band_id = OLD.band_id; END;";

// Rows that SQL has copied name one raster: it lives as long as the last of them.
std::string trigger_sql(const RasterColumn& column, const char* name, const std::string& event) {
  const std::string id = std::to_string(column.id), table = quoted_table(column.table),
                    value = "OLD." + quoted(column.name);
  return std::string("CREATE TRIGGER kob_raster_") + name + "_" + id + " AFTER " + event + " ON " +
         table + " WHEN " + value + " IS NOT NULL AND NOT EXISTS (SELECT 1 FROM " + table +
         " WHERE " + quoted(column.name) + " = " + value +
         ") BEGIN DELETE FROM kob_rasters WHERE column_id = " + id + " AND raster_id = " + value +
         "; END;";
}

// The index serves the triggers' question.
std::string watch_sql(const RasterColumn& column) {
  return "CREATE INDEX kob_raster_rows_" + std::to_string(column.id) + " ON " +
         quoted_table(column.table) + " (" + quoted(column.name) + ");" +
         trigger_sql(column, "deleted", "DELETE") +
         trigger_sql(column, "changed", "UPDATE OF " + quoted(column.name));
}

}  // namespace

int32_t make_raster_tables(Session& s) {
  const int32_t status = s.run(kRasterTables);
  return status ? status : s.run(kTriggers);
}

int32_t take_raster_id(Session& s, const RasterColumn& column, int32_t* id) {
  Statement row = s.database.prepare(
      "UPDATE kob_raster_columns SET next_raster = next_raster + 1 WHERE column_id = ? AND "
      "next_raster < 2147483647 RETURNING next_raster - 1");
  if (!row.ok()) return s.dbms_error();
  if (!row.bind(1, column.id).step()) return GXE_OVERFLOW_32BIT;
  *id = static_cast<int32_t>(row.number(0));
  return row.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t watch_raster_column(Session& s, const RasterColumn& column) {
  return s.run(watch_sql(column).c_str());
}

int32_t unwatch_raster_column(Session& s, const RasterColumn& column) {
  const std::string id = std::to_string(column.id);
  return s.run(("DROP TRIGGER IF EXISTS kob_raster_deleted_" + id +
                "; DROP TRIGGER IF EXISTS kob_raster_changed_" + id +
                "; DROP INDEX IF EXISTS kob_raster_rows_" + id)
                   .c_str());
}

// There is one who writes, and whoever reads sees one moment.
int32_t hold_raster(Session&, int64_t /* column */, int64_t /* raster */) {
  return GXE_SUCCESS;
}
bool looks_are_whole() {
  return true;
}

// kob_raster() has noted it (raster_functions.h).
int32_t note_raster_update(Session&) {
  return GXE_SUCCESS;
}

}  // namespace kob::store
