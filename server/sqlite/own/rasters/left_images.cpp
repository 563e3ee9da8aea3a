#include "own/rasters/left_images.h"

#include <algorithm>
#include <vector>

#include "own/database/sql_function.h"
#include "server/store/rasters/raster_columns.h"

namespace kob::store {
namespace {

// For this session alone: others have no such function.
constexpr char kKeep[] =
    "CREATE TEMP TRIGGER IF NOT EXISTS kob_image_is_left BEFORE DELETE ON main.kob_rasters WHEN "
    "kob_is_left(OLD.column_id, OLD.raster_id) BEGIN SELECT RAISE(IGNORE); END";

void is_left(sqlite3_context* context, int, sqlite3_value** arguments) {
  auto& s = *static_cast<Session*>(sqlite3_user_data(context));
  if (s.left_images)
    s.left_images->push_back({Cell(arguments[0]).number(), Cell(arguments[1]).number()});
  sqlite3_result_int(context, s.left_images != nullptr);
}

int32_t run_noting(Session& s, const std::function<int32_t()>& run,
                   std::vector<LeftImage>* images) {
  struct End {
    ~End() { s.left_images = nullptr; }
    Session& s;
  } const end{s};
  s.left_images = images;
  return run();
}

int32_t delete_unnamed(Session& s, const LeftImage& image) {
  const auto column = find_raster_column(s, image.column);
  if (!column) return s.has_failed ? s.error_status : GXE_SUCCESS;
  Statement gone = s.database.prepare(end_of_image_sql(*column, "main."));
  return gone.ok() && gone.bind(1, image.id).run() ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace

std::string end_of_image_sql(const RasterColumn& column, const std::string& schema) {
  return "DELETE FROM " + schema + "kob_rasters WHERE column_id = " + std::to_string(column.id) +
         " AND raster_id = ?1 AND NOT EXISTS (SELECT 1 FROM " + schema + quoted(column.table) +
         " WHERE " + quoted(column.name) + " = ?1)";
}

// What a stream writes has one image for all of its rows, and asks for it by kob_raster().
bool may_exchange_images(const Statement& statement) {
  // Of the store: those of an attached one go with its own triggers.
  const FoundTable images{"main", "kob_rasters"};
  if (!statement.ok() || !std::ranges::count(statement.prepared().writes, images.name) ||
      !std::ranges::count(statement.prepared().tables, images))
    return false;
  return sqlite3_strlike("%update%", statement.sql(), 0) == 0 &&
         sqlite3_strlike("%kob_raster(%", statement.sql(), 0) != 0;
}

int32_t run_keeping_images(Session& s, const std::function<int32_t()>& run) {
  return s.whole([&] {
    if (int32_t status = s.run(kKeep)) return status;
    std::vector<LeftImage> images;
    int32_t status = run_noting(s, run, &images);
    for (size_t i = 0; !status && i < images.size(); ++i) status = delete_unnamed(s, images[i]);
    return status;
  });
}

void add_left_images(Session& s) {
  add_function<is_left>(s.database.get(), "kob_is_left", 2, SQLITE_UTF8, &s);
}

}  // namespace kob::store
