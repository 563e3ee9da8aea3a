// What SQLite has of its own for columns of rasters.
#include "own/rasters/former_triggers.h"
#include "own/tables/trigger_order.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/catalogue.h"

namespace kob::store {
namespace {

// The id that was drawn last. None comes twice, also when its column has gone: somebody may have
// kept it in a table of his own.
//
// SQL may bring rows of another store along, whose ids mean nothing here. So each store begins
// somewhere below 2^29, where hardly any of these is found, and so do the ids of bands.
constexpr char kIds[] =
    "CREATE TABLE IF NOT EXISTS kob_raster_ids (drawn INTEGER NOT NULL);"
    "INSERT INTO sqlite_sequence (name, seq) SELECT 'kob_raster_bands', random() & 536870911 WHERE "
    "NOT EXISTS (SELECT 1 FROM kob_raster_ids) AND NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE "
    "name = 'kob_raster_bands');"
    "INSERT INTO kob_raster_ids SELECT random() & 536870911 WHERE NOT EXISTS (SELECT 1 FROM "
    "kob_raster_ids);";

constexpr char kTriggers[] =
    "CREATE TRIGGER IF NOT EXISTS kob_raster_gone AFTER DELETE ON kob_rasters BEGIN "
    "DELETE FROM kob_raster_bands WHERE column_id = OLD.column_id AND raster_id = OLD.raster_id; "
    "END;"
    "CREATE TRIGGER IF NOT EXISTS kob_band_gone AFTER DELETE ON kob_raster_bands BEGIN "
    "DELETE FROM kob_raster_tiles WHERE band_id = OLD.band_id; END;";

constexpr char kDrawId[] = "UPDATE kob_raster_ids SET drawn = drawn + 1;";

// The id that was drawn last. All columns draw from one counter, and what one of them draws below
// its least id it counts down from 2^31. So no two ids meet before the counter is at 2^30.
std::string drawn_id(const std::string& column) {
  return "(SELECT CASE WHEN drawn < minimum_id THEN 2147483648 - drawn ELSE drawn END FROM "
         "kob_raster_ids, kob_raster_columns WHERE column_id = " +
         column + ")";
}

// Between the triggers' names and the id of their column.
constexpr const char* kKinds[] = {"deleted", "changed", "added", "replaced"};

std::string trigger_sql(const RasterColumn& column, const char* kind, const std::string& event,
                        const std::string& condition, const std::string& work) {
  return std::string("CREATE TRIGGER kob_raster_") + kind + "_" + std::to_string(column.id) +
         " AFTER " + event + " ON " + quoted_table(column.table) + " WHEN " + condition +
         " BEGIN " + work + " END;";
}

// Rows that SQL has copied within the table name one raster: it lives as long as the last of them.
std::string end_sql(const RasterColumn& column, const char* kind, const std::string& event) {
  const std::string value = "OLD." + quoted(column.name);
  return trigger_sql(column, kind, event,
                     value + " IS NOT NULL AND NOT EXISTS (SELECT 1 FROM " +
                         quoted_table(column.table) + " WHERE " + quoted(column.name) + " = " +
                         value + ")",
                     "DELETE FROM kob_rasters WHERE column_id = " + std::to_string(column.id) +
                         " AND raster_id = " + value + ";");
}

// The last statement finds the row by what is in no other one, since tables may have any key.
std::string take_sql(const RasterColumn& column, const char* kind, const std::string& event) {
  const std::string id = std::to_string(column.id), name = quoted(column.name),
                    value = "NEW." + name, copy = drawn_id(id),
                    is_named = "(SELECT 1 FROM kob_rasters WHERE raster_id = " + value;
  return trigger_sql(
      column, kind, event,
      value + " IS NOT NULL AND NOT EXISTS " + is_named + " AND column_id = " + id + ")",
      "SELECT RAISE(ABORT, 'kob: the image that the row names is gone') WHERE NOT EXISTS " +
          is_named + ");" + kDrawId + "INSERT INTO kob_rasters (raster_id, column_id) VALUES (" +
          copy + ", " + id + ");" + copy_sql(value, copy) + "UPDATE " + quoted(column.table) +
          " SET " + name + " = " + copy + " WHERE " + name + " = " + value + ";");
}

std::string update_of(const RasterColumn& column) {
  return "UPDATE OF " + quoted(column.name);
}

std::string take_all_sql(const RasterColumn& column) {
  return take_sql(column, "added", "INSERT") + take_sql(column, "replaced", update_of(column));
}

// The index serves the triggers' questions.
std::string watch_sql(const RasterColumn& column) {
  return "CREATE INDEX kob_raster_rows_" + std::to_string(column.id) + " ON " +
         quoted_table(column.table) + " (" + quoted(column.name) + ");" +
         end_sql(column, "deleted", "DELETE") + end_sql(column, "changed", update_of(column)) +
         take_all_sql(column);
}

}  // namespace

int32_t make_raster_tables(Session& s) {
  int32_t status = s.run(kRasterTables);
  if (!status) status = s.run(kIds);
  return status ? status : s.run(kTriggers);
}

int32_t make_raster(Session& s, const RasterColumn& column, int32_t* id) {
  if (int32_t status = s.run(kDrawId)) return status;
  Statement row = s.database.prepare("INSERT INTO kob_rasters (raster_id, column_id) VALUES (" +
                                     drawn_id("?1") + ", ?1) RETURNING raster_id");
  if (!row.ok() || !row.bind(1, column.id).step()) return s.dbms_error();
  *id = static_cast<int32_t>(row.number(0));
  if (row.number(0) > INT32_MAX) return GXE_OVERFLOW_32BIT;
  return row.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t copy_raster(Session& s, int32_t from, int32_t to) {
  return s.run(copy_sql(std::to_string(from), std::to_string(to)).c_str());
}

int32_t watch_raster_column(Session& s, const RasterColumn& column) {
  const int32_t status = s.run(watch_sql(column).c_str());
  return status ? status : run_own_triggers_first(s);
}

int32_t unwatch_raster_column(Session& s, const RasterColumn& column) {
  const std::string id = std::to_string(column.id);
  std::string sql = "DROP INDEX IF EXISTS kob_raster_rows_" + id;
  for (const char* kind : kKinds)
    sql += std::string("; DROP TRIGGER IF EXISTS kob_raster_") + kind + "_" + id;
  return s.run(sql.c_str());
}

bool needs_new_sqlite(std::string_view trigger) {
  return trigger.find("row_number() OVER") != trigger.npos;
}

std::string renewed_triggers_sql(Session& s) {
  std::vector<int64_t> columns;
  Statement row =
      ask_catalogue(s,
                    "SELECT column_id, sql FROM kob_raster_columns JOIN sqlite_schema ON name = "
                    "'kob_raster_added_' || column_id");
  while (row.ok() && row.step())
    if (needs_new_sqlite(row.bytes(1))) columns.push_back(row.number(0));
  row.reset();
  std::string sql;
  for (const int64_t id : columns)
    if (const auto column = find_raster_column(s, id))
      sql += "DROP TRIGGER kob_raster_added_" + std::to_string(id) +
             "; DROP TRIGGER IF EXISTS kob_raster_replaced_" + std::to_string(id) + ";" +
             take_all_sql(*column);
  return sql;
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
