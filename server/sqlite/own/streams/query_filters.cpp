#include "own/streams/query_filters.h"

#include <algorithm>
#include <string>
#include <vector>

#include "own/database/sql_function.h"
#include "own/layers/layer_functions.h"
#include "own/layers/window_search.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/session/session.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {
namespace {

// A clause may call the ids of rows `rowid` without their table only while that stands alone in
// FROM.
bool names_row_ids_alone(std::string_view sql) {
  bool has_table = false;
  for (Tokens token(sql); token; token.next()) {
    const std::string name = unquoted(*token);
    for (const char* id : {"rowid", "oid", "_rowid_"})
      if (!has_table && is_same_word(name, id)) return true;
    has_table = *token == ".";
  }
  return false;
}

// The filters of a stream as SQL for its query, which asks for them by the number of the stream.
class FilterSql {
 public:
  FilterSql(const StreamSettings& stream, Query& query)
      : query_(query),
        filters_(stream.filters.list()),
        layer_(*stream.filters.layer()),
        stream_(stream.sight.stream),
        source_(source_of(layer_, query)),
        has_others_(source_ && source_->others),
        table_(source_ ? source_->name : quoted_table(view(layer_.info.table))),
        shape_(table_ + "." + quoted(view(layer_.info.spatial_column))) {}

  void add(Session& s, int16_t num_masks, QueryText* text) {
    for (int16_t i = 0; i < num_masks; ++i)
      text->select +=
          ", kob_mask(" + shape_ + ", " + std::to_string(stream_) + ", " + std::to_string(i) + ")";
    if (has_others_) {
      source_->windows = find_windows(s);
      // The first of them holds exactly.
      const size_t known = source_->windows.empty() ? filters_.size() : first_box();
      // But an outer join may bring rows to which none of the layer belongs.
      const bool may_be_outer = known < filters_.size() && query_.sources.size() > 1;
      if (may_be_outer) add_to(text->where, shape_ + " IS NOT NULL", " AND ");
      return add_conditions(filters_.size(), known, text);
    }
    // To a query for one table the first envelope is joined, which is faster than to look for the
    // rows in a list.
    const bool can_join = query_.can_join && !layer_.is_of_view &&
                          !names_row_ids_alone(query_.select) &&
                          !names_row_ids_alone(query_.where) && !names_row_ids_alone(query_.tail);
    const size_t joined = can_join ? first_box() : filters_.size();
    if (joined == filters_.size()) return add_conditions(joined, joined, text);
    add_window_search(s, layer_.id());
    const bool only_counts = query_.is_count && text->where.empty() && filters_.size() == 1 &&
                             filters_[0]->is_box() && !num_masks;
    if (only_counts) return count(text);
    text->from += ", " + joined_sql(joined, is_small(s, joined));
    add_conditions(joined, filters_.size(), text);
  }

 private:
  size_t first_box() const {
    size_t i = 0;
    while (i < filters_.size() && !filters_[i]->has_box()) ++i;
    return i;
  }
  // Only other conditions could come before a small window.
  bool is_small(Session& s, size_t filter) const {
    return !query_.where.empty() && is_small_window(s, layer_.id(), stream_, filter);
  }

  // The index over the rows of a table at a state, or as it was: 0 when its history has none.
  int32_t index_of_others() const {
    if (!source_->others.archive) return layer_.id();
    for (const auto& [layer, of_history] : source_->others.archive->layers)
      if (layer == layer_.id()) return of_history;
    return 0;
  }
  std::vector<Window> find_windows(Session& s) const {
    std::vector<Window> windows;
    const int32_t rows = index_of_others(), changes = -layer_.id();
    const bool has_changes = source_->others.versions != nullptr;
    if (!rows) return windows;
    add_window_search(s, rows);
    if (has_changes) add_window_search(s, changes);
    for (size_t i = first_box(); i < filters_.size(); ++i) {
      if (!filters_[i]->has_box()) continue;
      const bool small = is_small(s, i);
      windows.push_back({window_search(rows, stream_, i, small),
                         has_changes ? window_search(changes, stream_, i, small) : "",
                         quoted(view(layer_.info.spatial_column)), window_arguments(i)});
    }
    return windows;
  }

  // The rows whose envelopes meet that of a filter, from the index, which calls them `id`.
  std::string box_sql(size_t filter) const {
    const auto side = [&](int which) {
      return "kob_side(" + std::to_string(stream_) + ", " + std::to_string(filter) + ", " +
             std::to_string(which) + ")";
    };
    return "(SELECT id FROM kob_index_" + std::to_string(layer_.id()) +
           " WHERE maxx >= " + side(0) + " AND minx <= " + side(2) + " AND maxy >= " + side(1) +
           " AND miny <= " + side(3) + ")";
  }
  // ... by the shapes themselves: the index has their envelopes rounded outwards.
  std::string exact_box_sql(size_t filter) const {
    return "kob_in_window(" + shape_ + window_arguments(filter) + ")";
  }
  std::string window_arguments(size_t filter) const {
    return ", " + std::to_string(layer_.id()) + ", " + std::to_string(stream_) + ", " +
           std::to_string(filter);
  }
  // With the rows that lie within the window, of which nothing more has to be asked.
  std::string joined_sql(size_t filter, bool is_small) const {
    return "(SELECT id AS kob_row, is_inside AS kob_inside FROM " +
           window_search(layer_.id(), stream_, filter, is_small) + ")";
  }

  // First the envelopes, by the index, but for that of which the rows are known to meet it; then
  // the shapes themselves.
  void add_conditions(size_t joined, size_t known, QueryText* text) const {
    const auto add = [&](const std::string& condition) { add_to(text->where, condition, " AND "); };
    if (layer_.is_of_view) add(shape_ + " IS NOT NULL");
    for (size_t i = 0; i < filters_.size(); ++i) {
      if (!filters_[i]->has_box() || i == known) continue;
      if (!has_others_ && !layer_.is_of_view && (i == joined || filters_[i]->windows().size() == 1))
        add(table_ + ".rowid " + (i == joined ? "= kob_row" : "IN " + box_sql(i)));
      if (i == joined || filters_[i]->is_box() || layer_.is_of_view)
        add((i == joined ? "(kob_inside OR " : "(") + exact_box_sql(i) + ")");
    }
    if (!std::ranges::all_of(filters_, [](const auto& filter) { return filter->is_box(); }))
      add(shape_ + " IS NOT NULL AND kob_matches(" + shape_ + ", " + std::to_string(stream_) + ")");
  }
  // Only the rows on the border of the window have to be read to be counted.
  void count(QueryText* text) const {
    text->where = "kob_inside OR EXISTS (SELECT 1" + query_.from + " WHERE " + table_ +
                  ".rowid = kob_row AND " + exact_box_sql(0) + ")";
    text->from = " FROM " + joined_sql(0, false);
  }

  const Query& query_;
  const std::vector<std::unique_ptr<SpatialFilter>>& filters_;
  const Layer& layer_;
  const int32_t stream_;
  Source* const source_;   // that has the layer, or null
  const bool has_others_;  // whose rows are not those of the file
  const std::string table_, shape_;
};

}  // namespace

int32_t add_filters(Session& s, StreamSettings& stream, ReadBy, QueryPlan* plan, QueryText* text) {
  FilterSql(stream, plan->query).add(s, plan->test.num_masks, text);
  return GXE_SUCCESS;
}

// --- SQL functions ---

namespace {

// Of a stream of this session, or null.
const LayerFilters* filters_of(const Session& s, sqlite3_value* stream) {
  const auto cursor = s.cursors.find(sqlite3_value_int(stream));
  return cursor == s.cursors.end() ? nullptr : &cursor->second->settings.filters;
}

const SpatialFilter* filter_of(const Session& s, sqlite3_value* stream, sqlite3_value* filter) {
  const LayerFilters* filters = filters_of(s, stream);
  return filters ? filters->find(static_cast<size_t>(sqlite3_value_int(filter))) : nullptr;
}

// Reads shapes of the layer that is searched. Null, and the function has failed, for a stream
// without filters, of which the client's own SQL may ask.
StoredShape* reader_of(sqlite3_context* context, const LayerFilters* filters) {
  StoredShape* reader = filters ? filters->tested() : nullptr;
  if (!reader) sqlite3_result_error(context, "The stream has no such filters", -1);
  return reader;
}

// Without memory nobody knows how a shape lies. All else is the fault of a single row, which must
// not end the query for the others.
void tell(sqlite3_context* context, int32_t status, int32_t result) {
  lacks_memory(status) ? sqlite3_result_error_nomem(context) : sqlite3_result_int(context, result);
}

// kob_matches(shape, stream): do the stream's spatial filters let the shape pass? One that can't be
// compared does, so that the client hears of it.
void matches(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const LayerFilters* filters = filters_of(s, arguments[1]);
  StoredShape* const shape = reader_of(context, filters);
  if (!shape) return;
  if (int32_t status = shape->read(Cell(arguments[0]).bytes())) return tell(context, status, true);
  bool pass = true;
  for (const auto& filter : filters->list()) {
    bool passes = false;
    const int32_t status = filter->test(*shape->shape(), &passes);
    if (lacks_memory(status)) return tell(context, status, false);
    pass &= passes || status;
  }
  tell(context, GXE_SUCCESS, pass);
}

// kob_mask(shape, stream, filter): how the shape lies to that of the filter.
void mask(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const LayerFilters* filters = filters_of(s, arguments[1]);
  const std::string_view value = Cell(arguments[0]).bytes();
  if (filters && !value.data()) return sqlite3_result_int(context, 0);
  StoredShape* const shape = reader_of(context, filters);
  const auto filter = static_cast<size_t>(sqlite3_value_int(arguments[2]));
  if (!shape || filter >= filters->list().size()) return;
  int32_t result = 0;
  bool passes = false;
  int32_t status = shape->read(value);
  if (!status) status = filters->list()[filter]->test(*shape->shape(), &passes, &result);
  tell(context, status, result);
}

// kob_side(stream, filter, side): of the window of a filter that has one, as in kob_extent. So
// queries with other filters have the same text and are prepared once.
void side(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const SpatialFilter* filter = filter_of(s, arguments[0], arguments[1]);
  if (!filter || filter->windows().empty()) return;
  constexpr double GX_ENVELOPE::*kSides[] = {&GX_ENVELOPE::minx, &GX_ENVELOPE::miny,
                                             &GX_ENVELOPE::maxx, &GX_ENVELOPE::maxy};
  sqlite3_result_double(context,
                        filter->windows().front().*kSides[sqlite3_value_int(arguments[2]) & 3]);
}

// kob_in_window(shape, layer, stream, filter): does its envelope meet a window of the filter?
void in_window(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return;
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const SpatialFilter* filter = filter_of(s, arguments[2], arguments[3]);
  double envelope[4];
  if (!filter ||
      !read_extent(layer_by_id(s, sqlite3_value_int(arguments[1])), arguments[0], envelope))
    return sqlite3_result_error(context, "This is no shape of the layer", -1);
  const bool is_empty = envelope[0] > envelope[2];
  sqlite3_result_int(context, !is_empty && filter->meets_window({envelope[0], envelope[1],
                                                                 envelope[2], envelope[3]}));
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
