#include "own/query_filters.h"

#include <algorithm>
#include <utility>

#include "client/shape/feature/feature.h"
#include "client/shape/feature/sqlite_blob.h"
#include "kob/shape_queries.h"
#include "own/layer_functions.h"
#include "own/sql_function.h"
#include "own/window_search.h"
#include "server/store/session/names.h"
#include "server/store/session/session.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {

int32_t QueryFilters::make(Session& s, Cursor& cursor) {
  const int32_t status = LayerFilters::make(s, cursor);
  if (!status && !filters_.empty()) add_window_search(s, layer_->id());
  return status;
}

int32_t QueryFilters::take_tested(std::string_view shape) {
  return tested_ ? tested_->read(shape) : GXE_INVALID_PARAMETER;  // the client's own SQL asks
}

int32_t QueryFilters::matches(std::string_view shape, int32_t* result) {
  if (int32_t status = take_tested(shape)) return status;
  *result = 1;
  for (const auto& filter : filters_) {
    bool passes = false;
    if (int32_t status = filter->test(*tested_->shape(), &passes)) return status;
    if (!passes) *result = 0;
  }
  return GXE_SUCCESS;
}

int32_t QueryFilters::mask_of(std::string_view shape, size_t filter, int32_t* mask) {
  if (filter >= filters_.size()) return GXE_INVALID_PARAMETER;
  if (int32_t status = take_tested(shape)) return status;
  bool passes = false;
  return filters_[filter]->test(*tested_->shape(), &passes, mask);
}

// Masks are computed with the row, in columns behind those of the client.
std::string QueryFilters::mask_sql() const {
  std::string sql;
  for (int16_t i = 0; i < num_masks(); ++i)
    sql += ", kob_mask(" + filtered_table() + "." + quoted(view(layer_->info.spatial_column)) +
           ", " + std::to_string(stream_) + ", " + std::to_string(i) + ")";
  return sql;
}

bool QueryFilters::is_at_state() const {
  const size_t source = filters_.empty() ? query_.sources.size() : filtered_source();
  return source < query_.sources.size() && bool{query_.sources[source].others};
}

// The index over the rows of a table at a state, or as it was: 0 when its history has none.
int32_t QueryFilters::searched_index() const {
  const OtherRows& others = query_.sources[filtered_source()].others;
  if (!others.archive) return layer_->id();
  for (const auto& [layer, of_history] : others.archive->layers)
    if (layer == layer_->id()) return of_history;
  return 0;
}

std::vector<Window> QueryFilters::windows_of(Session& s, size_t source) const {
  std::vector<Window> windows;
  if (!is_at_state() || source != filtered_source() || !searched_index()) return windows;
  const int32_t rows = searched_index(), changes = -layer_->id();
  const bool has_changes = query_.sources[source].others.versions != nullptr;
  add_window_search(s, rows);
  if (has_changes) add_window_search(s, changes);
  for (size_t i = first_box(); i < filters_.size(); ++i) {
    if (!filters_[i]->has_box()) continue;
    const bool is_small = is_small_window(s, i);
    windows.push_back({window_search(rows, stream_, i, is_small),
                       has_changes ? window_search(changes, stream_, i, is_small) : "",
                       quoted(view(layer_->info.spatial_column)), window_arguments(i)});
  }
  return windows;
}

std::string QueryFilters::side_sql(size_t filter, int side) const {
  return "kob_side(" + std::to_string(stream_) + ", " + std::to_string(filter) + ", " +
         std::to_string(side) + ")";
}

// The rows whose envelopes meet that of a filter, from the index, which calls them `id`.
std::string QueryFilters::box_sql(size_t filter) const {
  return " FROM kob_index_" + std::to_string(layer_->id()) +
         " WHERE maxx >= " + side_sql(filter, 0) + " AND minx <= " + side_sql(filter, 2) +
         " AND maxy >= " + side_sql(filter, 1) + " AND miny <= " + side_sql(filter, 3) + ")";
}

// ... by the shapes themselves: the index has their envelopes rounded outwards.
std::string QueryFilters::exact_box_sql(size_t filter, const std::string& shape) const {
  return "kob_in_window(" + shape + window_arguments(filter) + ")";
}
std::string QueryFilters::window_arguments(size_t filter) const {
  return ", " + std::to_string(layer_->id()) + ", " + std::to_string(stream_) + ", " +
         std::to_string(filter);
}

size_t QueryFilters::first_box() const {
  size_t i = 0;
  while (i < filters_.size() && !filters_[i]->has_box()) ++i;
  return i;
}

// Only other conditions could come before a small window.
bool QueryFilters::is_small_window(Session& s, size_t filter) const {
  return !query_.where.empty() && kob::store::is_small_window(s, layer_->id(), stream_, filter);
}

// To a query for one table the first envelope is joined, which is faster than to look for the rows
// in a list.
size_t QueryFilters::joined_filter() const {
  const bool can_join = query_.can_join && layer_ && !layer_->is_of_view && !is_at_state();
  return can_join ? first_box() : filters_.size();
}

// With the rows that lie within the window, of which nothing more has to be asked.
std::string QueryFilters::joined_sql(size_t filter, bool is_small) const {
  return "(SELECT id AS kob_row, is_inside AS kob_inside FROM " +
         window_search(layer_->id(), stream_, filter, is_small) + ")";
}

// The filters as conditions: first the envelopes, by the index, then the shapes themselves.
std::string QueryFilters::conditions() const {
  if (filters_.empty()) return "";
  const std::string table = filtered_table(),
                    column = table + "." + quoted(view(layer_->info.spatial_column));
  std::string sql;
  const auto add = [&sql](const std::string& condition) { add_to(sql, condition, " AND "); };
  const size_t joined = joined_filter();
  const bool at_state = is_at_state();  // there its rows are those of the windows
  const size_t exact = at_state && searched_index() ? first_box() : filters_.size();
  const bool is_of_view = layer_->is_of_view;
  if (is_of_view) add(column + " IS NOT NULL");
  for (size_t i = 0; i < filters_.size(); ++i) {
    if (!filters_[i]->has_box() || i == exact) continue;
    if (!at_state && !is_of_view)
      add(table + ".rowid " + (i == joined ? "= kob_row" : "IN (SELECT id" + box_sql(i)));
    if (i == joined || filters_[i]->is_box() || is_of_view)
      add((i == joined ? "(kob_inside OR " : "(") + exact_box_sql(i, column) + ")");
  }
  if (!std::ranges::all_of(filters_, [](const auto& filter) { return filter->is_box(); }))
    add(column + " IS NOT NULL AND kob_matches(" + column + ", " + std::to_string(stream_) + ")");
  return sql;
}

// Only the rows on the border of the window have to be read to be counted.
std::string QueryFilters::count_sql() const {
  const std::string table = filtered_table(),
                    shape = table + "." + quoted(view(layer_->info.spatial_column));
  return query_.select + " FROM " + joined_sql(0, false) + " WHERE kob_inside OR EXISTS (SELECT 1" +
         query_.from + " WHERE " + table + ".rowid = kob_row AND " + exact_box_sql(0, shape) + ")";
}

int32_t QueryFilters::make_sql(Session& s, Cursor&, ReadBy, std::string* sql) const {
  const size_t joined = joined_filter();
  const bool has_conditions = !query_.where.empty() || !query_.logs.empty();
  if (query_.is_count && !has_conditions && filters_.size() == 1 && joined == 0 &&
      filters_[0]->is_box() && !num_masks()) {
    *sql = count_sql();
    return GXE_SUCCESS;
  }
  const bool has_window =
      std::ranges::any_of(filters_, [](const auto& filter) { return filter->has_box(); });
  std::string all = query_.where.empty() ? "" : "(" + query_.where + ")";
  const auto add = [&all](const std::string& condition) {
    all += (all.empty() || condition.empty() ? "" : " AND ") + condition;
  };
  for (const ListedRows& rows : query_.logs) add(has_window ? rows.for_few : rows.sql);
  add(conditions());
  std::string index;
  if (joined < filters_.size()) {
    index = ", " + joined_sql(joined, is_small_window(s, joined));
  }
  *sql = query_.select + mask_sql() + query_.from + index + (all.empty() ? "" : " WHERE " + all) +
         query_.tail;
  return GXE_SUCCESS;
}

// --- SQL functions ---

namespace {

// kob_matches(shape, stream): do the stream's spatial filters let the shape pass?
void matches(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[1]));
  int32_t result = 0;
  if (cursor == s.cursors.end() ||
      cursor->second->filters.matches(Cell(arguments[0]).bytes(), &result))
    return sqlite3_result_error(context, "The shape can't be compared", -1);
  sqlite3_result_int(context, result);
}

// kob_mask(shape, stream, filter): how the shape lies to that of the filter.
void mask(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[1]));
  const std::string_view shape = Cell(arguments[0]).bytes();
  int32_t result = 0;
  if (cursor == s.cursors.end() ||
      (shape.data() &&
       cursor->second->filters.mask_of(shape, sqlite3_value_int(arguments[2]), &result)))
    return sqlite3_result_error(context, "The shape can't be compared", -1);
  sqlite3_result_int(context, result);
}

// kob_side(stream, filter, side): of the envelope of a filter, as in kob_extent. So queries with
// other filters have the same text and are prepared once.
void side(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[0]));
  if (cursor == s.cursors.end()) return;
  sqlite3_result_double(context, cursor->second->filters.side(sqlite3_value_int(arguments[1]),
                                                              sqlite3_value_int(arguments[2])));
}

// kob_in_window(shape, layer, stream, filter): does its envelope meet that of the filter?
void in_window(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[2]));
  double envelope[4];
  if (cursor == s.cursors.end() ||
      !read_extent(s, arguments[0], sqlite3_value_int(arguments[1]), envelope))
    return sqlite3_result_error(context, "This is no shape of the layer", -1);
  const auto side = [&](int which) {
    return cursor->second->filters.side(sqlite3_value_int(arguments[3]), which);
  };
  const bool is_empty = envelope[0] > envelope[2];
  sqlite3_result_int(context, !is_empty && envelope[2] >= side(0) && envelope[0] <= side(2) &&
                                  envelope[3] >= side(1) && envelope[1] <= side(3));
}

}  // namespace

void add_filter_functions(Session& s) {
  // They ask the streams of this session, of which no view or trigger can know.
  constexpr int kForQueries = SQLITE_UTF8 | SQLITE_DIRECTONLY;
  add_function<matches>(s.database.get(), "kob_matches", 2, kForQueries, &s);
  add_function<in_window>(s.database.get(), "kob_in_window", 4, kForQueries, &s);
  add_function<mask>(s.database.get(), "kob_mask", 3, kForQueries, &s);
  // While a statement runs, a filter stays as it is: SQLite asks once, not for each row.
  add_function<side>(s.database.get(), "kob_side", 3, kForQueries | SQLITE_DETERMINISTIC, &s);
}

}  // namespace kob::store
