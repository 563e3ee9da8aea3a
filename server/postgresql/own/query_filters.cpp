#include "own/query_filters.h"

#include <algorithm>
#include <charconv>

#include "own/layer_index.h"
#include "own/row_key.h"
#include "platform/shape/tq.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/streams/cursor.h"

namespace kob::store {
namespace {

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

// Gives each marker of a client's text the number that it has, so that others can follow them.
class Markers {
 public:
  explicit Markers(std::string_view all) {
    for (Tokens token(all); token; token.next()) {
      const std::string_view word = *token;
      if (word.size() > 1 && word[0] == '$' && is_digit(word[1])) see(word.substr(1));
    }
    has_places_ = last_ > 0;
  }
  int last() const { return last_; }

  std::string numbered(std::string_view text) {
    if (has_places_) return std::string(text);  // where "?" is an operator
    std::string sql;
    size_t copied = 0;
    for (Tokens token(text); token;) {
      const size_t begin = token.begin(), end = token.end();
      const bool is_marker = *token == "?";
      token.next();
      if (!is_marker) continue;
      const bool follows = token && token.begin() == end;
      size_t behind = end;
      std::string number = "?";
      if (follows && *token == "?") {
        behind = token.end();
        token.next();
      } else if (follows && is_digit((*token)[0])) {
        behind = token.end();
        number = "$" + std::string(*token);
        see(*token);
        token.next();
      } else {
        number = "$" + std::to_string(++last_);
      }
      sql.append(text.substr(copied, begin - copied)).append(number);
      copied = behind;
    }
    return sql.append(text.substr(copied));
  }

 private:
  void see(std::string_view digits) {
    int number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    last_ = std::max(last_, number);
  }

  int last_ = 0;
  bool has_places_ = false;
};

// By which rows are found again, and its type. Where the table has neither ids nor places it is the
// shape itself: all rows that have this one pass. `before` is what the statement calls the table,
// with its dot.
struct RowKey {
  std::string sql, type;
};
RowKey key_of(Session& s, const Layer& layer, const std::string& before) {
  const std::u16string_view table = view(layer.info.table);
  if (has_row_ids(s, table)) return {before + row_id_of(s, table), "bigint"};
  if (has_places(s, table)) return {before + "ctid", "tid"};
  return {"md5(ST_AsEWKB(" + before + quoted(view(layer.info.spatial_column)) + "::geometry))",
          "text"};
}

bool meets(const SpatialFilter& filter, const GX_ENVELOPE& e) {
  return e.maxx >= filter.side(0) && e.maxy >= filter.side(1) && e.minx <= filter.side(2) &&
         e.miny <= filter.side(3);
}

}  // namespace

// Is each row of the table one of the result? What has parentheses may be an aggregate.
bool QueryFilters::takes_each_row() const {
  Tokens token(query_.select);
  if (!token.is("SELECT")) return false;
  token.next();
  if (token.is("DISTINCT")) return false;
  for (; token; token.next())
    if (*token == "(") return false;
  Tokens tail(query_.tail);
  if (tail && !tail.is("ORDER")) return false;
  for (; tail; tail.next())
    if (tail.is("LIMIT") || tail.is("OFFSET") || tail.is("FETCH")) return false;
  return true;
}

// The column with the shape, if the client has asked for it, or -1.
int QueryFilters::shape_in_select() const {
  if (layer_->info.eflags & layer_flag::kGeography) return -1;  // see plane_sql()
  const std::string shape = filtered_column(), name = quoted(view(layer_->info.spatial_column));
  const auto is_shape = [&](std::string_view selected) {
    return selected == shape || (query_.sources.size() == 1 && selected == name);
  };
  int column = 0;
  size_t begin = sizeof "SELECT";
  for (Tokens token(query_.select); token; token.next()) {
    if (*token == "*") return -1;
    if (*token != ",") continue;
    if (is_shape(query_.select.substr(begin, token.begin() - begin))) return column;
    begin = token.end() + 1;
    ++column;
  }
  return begin < query_.select.size() && is_shape(query_.select.substr(begin)) ? column : -1;
}

// Where windows alone choose the rows of a table, their index finds them whatever the windows are.
// Other conditions, and the tables behind a view, want another plan for a window that holds all.
bool QueryFilters::has_one_plan(const Statement& statement, int shape) const {
  return query_.sources.size() == 1 && query_.where.empty() && query_.logs.empty() &&
         statement.origin(shape).is_stored;
}

// What rows must have to pass, for the index.
std::string QueryFilters::windows_sql(const std::string& shape, int first_marker) const {
  std::string sql;
  for (const auto& filter : filters_) {
    if (!filter->has_box()) continue;
    std::string sides;
    for (int i = 0; i < 4; ++i) add_to(sides, "$" + std::to_string(first_marker++), ", ");
    add_to(sql, meets_window(*layer_, shape, sides), " AND ");
  }
  return sql.empty() ? shape + " IS NOT NULL" : sql;
}
int32_t QueryFilters::bind_windows(Statement& statement, int first_marker) const {
  for (const auto& filter : filters_)
    for (int i = 0; filter->has_box() && i < 4; ++i)
      statement.bind(first_marker++, filter->side(i));
  return first_marker;
}

int32_t QueryFilters::make_sql(Session& s, Cursor& cursor, ReadBy reader, std::string* sql) {
  Markers markers(query_.select + query_.from + query_.where + query_.tail);
  std::string select = markers.numbered(query_.select), from = markers.numbered(query_.from),
              where = query_.where.empty() ? "" : "(" + markers.numbered(query_.where) + ")";
  for (const ListedRows& rows : query_.logs)
    add_to(where, markers.numbered(filters_.empty() ? rows.sql : rows.for_few), " AND ");
  const std::string tail = markers.numbered(query_.tail);

  num_markers_ = 0;
  tests_rows_ = has_own_shape_ = false;
  if (!filters_.empty()) {
    const bool is_for_result = reader == ReadBy::kResult, has_masks = num_masks() > 0;
    first_marker_ = markers.last() + 1;
    tests_rows_ = is_for_result && takes_each_row();
    if (tests_rows_ || has_masks) {
      shape_ = shape_in_select();
      has_own_shape_ = shape_ < 0;
      if (has_own_shape_) select += ", " + plane_sql(*layer_, filtered_column());
    }
    if (tests_rows_) {
      add_to(where, windows_sql(filtered_column(), first_marker_), " AND ");
      const auto has_box = [](const auto& filter) { return filter->has_box(); };
      num_markers_ = 4 * static_cast<int>(std::ranges::count_if(filters_, has_box));
    } else {
      const RowKey key = key_of(s, *layer_, filtered_table() + ".");
      std::string ids = "$" + std::to_string(first_marker_);
      num_markers_ = is_for_result;
      if (!is_for_result) {
        if (int32_t status = find_ids(s, cursor, &ids)) return status;
        ids = "'" + ids + "'";
      }
      add_to(where, key.sql + " = ANY (" + ids + "::" + key.type + "[])", " AND ");
    }
  }
  *sql = select + from + (where.empty() ? "" : " WHERE " + where) + tail;
  return GXE_SUCCESS;
}

int32_t QueryFilters::begin(Session& s, Cursor& cursor, Result& result) {
  result.test_rows(nullptr);
  if (!has_query()) return GXE_SUCCESS;
  masks_.assign(static_cast<size_t>(num_masks()), 0);
  if (tests_rows_) {
    bind_windows(cursor.statement, first_marker_);
  } else {
    std::string ids;
    if (int32_t status = find_ids(s, cursor, &ids)) return status;
    cursor.statement.bind(first_marker_, ids);
  }
  if (!tests_rows_ && masks_.empty()) return GXE_SUCCESS;
  const int shape = has_own_shape_ ? cursor.statement.num_columns() - 1 : shape_;
  if (tests_rows_ && has_one_plan(cursor.statement, shape)) cursor.statement.keep_plan();
  result.test_rows([this, shape](const Statement& row) { return let_pass(row.cell(shape)); });
  return GXE_SUCCESS;
}

// As PostgreSQL writes an array: {1,2}.
int32_t QueryFilters::find_ids(Session& s, const Cursor& cursor, std::string* ids) {
  const RowKey key = key_of(s, *layer_, "");
  const std::string shape = quoted(view(layer_->info.spatial_column));
  Statement row = s.database.prepare("SELECT " + key.sql + ", " + plane_sql(*layer_, shape) +
                                     " FROM " + rows_seen(s, cursor, view(layer_->info.table)) +
                                     " WHERE " + windows_sql(shape, 1));
  if (!row.ok()) return s.dbms_error();
  bind_windows(row, 1);
  std::string found;
  while (row.step())
    if (let_pass(row.cell(1))) add_to(found, "\"" + row.cell(0).text() + "\"", ",");
  if (!row.is_done()) return s.dbms_error();
  *ids = "{" + found + "}";
  return GXE_SUCCESS;
}

// A shape that can't be read passes: the client is to hear of it, and not to take it for another
// place.
bool QueryFilters::let_pass(Cell value) {
  if (value.is_null()) return false;
  StoredFeature feature;
  GX_ENVELOPE envelope{};
  if (tested_->find(value.bytes(), &feature) ||
      TqsEnvelopeToPlane(layer_->info.coordref, &feature.envelope, &envelope))
    return true;
  const bool is_nil = feature.header.num_points == 0;
  bool are_boxes = masks_.empty();
  for (const auto& filter : filters_) {
    if (filter->has_box() && (is_nil || !meets(*filter, envelope))) return false;
    are_boxes &= filter->is_box();
  }
  if (are_boxes) return true;
  if (tested_->take(feature)) return true;
  for (size_t i = 0; i < filters_.size(); ++i) {
    bool passes = true;
    const int32_t status =
        filters_[i]->test(*tested_->shape(), &passes, masks_.empty() ? nullptr : &masks_[i]);
    if (!status && !passes) return false;
  }
  return true;
}

}  // namespace kob::store
