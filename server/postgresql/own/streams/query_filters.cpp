#include "own/streams/query_filters.h"

#include <algorithm>
#include <charconv>

#include "base/geometry/tq.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_type.h"
#include "own/tables/row_key.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/streams/query_plan.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {
namespace {

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

// Gives each marker of a client's text the number that it has, so that others can follow them.
class Markers {
 public:
  explicit Markers(std::string_view all) {
    if (all.find('$') == all.npos) return;
    for (Tokens token(all); token; token.next()) {
      const std::string_view word = *token;
      if (word.size() > 1 && word[0] == '$' && is_digit(word[1])) see(word.substr(1));
    }
    has_places_ = last_ > 0;
  }
  int last() const { return last_; }

  void number(std::string* part) {
    const std::string_view text = *part;
    if (has_places_ || text.find('?') == text.npos) return;  // in the first case it is an operator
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
    *part = sql.append(text.substr(copied));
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
  return {"md5(kob_gis.ST_AsEWKB(" + before + quoted(view(layer.info.spatial_column)) +
              "::kob_gis.geometry))",
          "text"};
}

// Is each row of the table one of the result? What has parentheses may be an aggregate.
bool takes_each_row(const Query& query) {
  Tokens token(query.select);
  if (!token.is("SELECT")) return false;
  token.next();
  if (token.is("DISTINCT")) return false;
  for (; token; token.next())
    if (*token == "(") return false;
  Tokens tail(query.tail);
  if (tail && !tail.is("ORDER")) return false;
  for (; tail; tail.next())
    if (tail.is("LIMIT") || tail.is("OFFSET") || tail.is("FETCH")) return false;
  return true;
}

// The column with the shape, if the client has asked for it, or -1.
int shape_in_select(const Query& query, const Layer& layer, const std::string& shape) {
  if (layer.info.eflags & layer_flag::kGeography) return -1;  // see plane_sql()
  const std::string name = quoted(view(layer.info.spatial_column));
  const auto is_shape = [&](std::string_view selected) {
    return selected == shape || (query.sources.size() == 1 && selected == name);
  };
  int column = 0, depth = 0;  // what stands in parentheses or brackets has commas of its own
  size_t begin = sizeof "SELECT";
  for (Tokens token(query.select); token; token.next()) {
    depth += (*token == "(" || *token == "[") - (*token == ")" || *token == "]");
    if (depth > 0) continue;
    if (*token == "*") return -1;
    if (*token != ",") continue;
    if (is_shape(query.select.substr(begin, token.begin() - begin))) return column;
    begin = token.end() + 1;
    ++column;
  }
  return begin < query.select.size() && is_shape(query.select.substr(begin)) ? column : -1;
}

// A condition by which the index of a `geography` finds what may lie in a window, of which the
// sides are $number and the next three. Empty for columns that need none, or can't have one.
//
// The index has boxes in the space around the earth. That of a window holds its corners, and where
// it reaches the equator or a quarter of it. Of other shapes than points a part may meet the window
// in the plane alone, where edges run elsewhere.
std::string may_meet_window(Session& s, const Layer& layer, const std::string& shape, int number) {
  if (!(layer.info.eflags & layer_flag::kGeography)) return {};
  constexpr uint32_t kPoint = 1;
  const std::optional<ShapeType> type = shape_type_of(s, layer.info);
  if (!type || type->type != kPoint) return {};
  const auto within = [&](const char* place, int side) {
    return "greatest($" + std::to_string(number + side) + "::float8, least($" +
           std::to_string(number + side + 2) + "::float8, " + place + "))";
  };
  return shape +
         "::kob_gis.geography OPERATOR(kob_gis.&&) (SELECT "
         "kob_gis.ST_Collect(kob_gis.ST_MakePoint(" +
         within("x", 0) + ", " + within("y", 1) +
         "))::kob_gis.geography FROM (VALUES (-180::float8), (-90), (0), (90), (180)) meridians "
         "(x), (VALUES (-90::float8), (0), (90)) parallels (y))";
}

// What rows must have to pass, for the index.
std::string windows_sql(Session& s, const LayerFilters& filters, const std::string& shape,
                        int first_marker) {
  std::string sql;
  for (const auto& filter : filters.list()) {
    if (!filter->has_box()) continue;
    std::string any;
    for (size_t i = 0; i < filter->windows().size(); ++i) {
      std::string window = may_meet_window(s, *filters.layer(), shape, first_marker);
      SidesSql sides;
      for (std::string& side : sides) side = "$" + std::to_string(first_marker++);
      add_to(window, meets_window(*filters.layer(), shape, sides), " AND ");
      add_to(any, window, " OR ");
    }
    add_to(sql, filter->windows().size() > 1 ? "(" + any + ")" : any, " AND ");
  }
  return sql.empty() ? shape + " IS NOT NULL" : sql;
}
void bind_windows(const LayerFilters& filters, int first_marker, Statement& statement) {
  for (const auto& filter : filters.list()) {
    if (!filter->has_box()) continue;
    for (const GX_ENVELOPE& e : filter->windows())
      for (const double side : {e.minx, e.miny, e.maxx, e.maxy})
        statement.bind(first_marker++, side);
  }
}

// Has something failed that was done for the test of a row? Without memory for it nobody knows
// whether the row passes.
bool has_failed(int32_t status, Failure* failure) {
  if (lacks_memory(status)) *failure = {kNoMemory, u"there is no memory to compare a shape"};
  return status != 0;
}

// A shape that can't be read passes: the client is to hear of it, and not to take it for another
// place. Computes the masks when there is room for them.
bool let_pass(const LayerFilters& filters, Cell value, std::vector<int32_t>* masks, ReadShape* read,
              Failure* failure) {
  if (value.is_null()) return false;
  StoredShape& tested = *filters.tested();
  const GX_COORDREF* const coordref = filters.layer()->info.coordref;
  StoredFeature& feature = read->feature;
  GX_ENVELOPE envelope{};
  if (has_failed(tested.find(value.bytes(), &feature), failure)) return true;
  read->value = value.bytes().data();
  read->coordref = coordref;
  if (TqsEnvelopeToPlane(coordref, &feature.envelope, &envelope)) return true;
  const bool is_nil = feature.header.num_points == 0;
  bool are_boxes = masks->empty();
  for (const auto& filter : filters.list()) {
    if (filter->has_box() && (is_nil || !filter->meets_window(envelope))) return false;
    are_boxes &= filter->is_box();
  }
  if (are_boxes) return true;
  if (has_failed(tested.take(feature), failure)) return true;
  for (size_t i = 0; i < filters.list().size(); ++i) {
    bool passes = true;
    const int32_t status =
        filters.list()[i]->test(*tested.shape(), &passes, masks->empty() ? nullptr : &(*masks)[i]);
    if (!has_failed(status, failure) && !passes) return false;
  }
  return true;
}

// Those of all rows that pass, as PostgreSQL writes an array: {1,2}.
int32_t find_ids(Session& s, const StreamSettings& stream, std::string* ids) {
  const LayerFilters& filters = stream.filters;
  const Layer& layer = *filters.layer();
  const RowKey key = key_of(s, layer, "");
  const std::string shape = quoted(view(layer.info.spatial_column));
  // Where the query looks: rows that differ from another state need not be there in this one.
  const std::u16string_view table = view(layer.info.table);
  const OtherRows others = other_rows(s, stream.sight.seen, table);
  const std::string rows =
      others ? "(" + others.select(stream.sight) + ") seen" : rows_seen(s, stream.sight, table);
  Statement row =
      s.database.prepare("SELECT " + key.sql + ", " + plane_sql(layer, shape) + " FROM " + rows +
                         " WHERE " + windows_sql(s, filters, shape, 1));
  if (!row.ok()) return s.dbms_error();
  bind_windows(filters, 1, row);
  std::string found;
  std::vector<int32_t> no_masks;
  ReadShape read;
  Failure failure;
  while (row.step()) {
    if (let_pass(filters, row.cell(1), &no_masks, &read, &failure))
      add_to(found, "\"" + row.cell(0).text() + "\"", ",");
    if (failure) return s.dbms_error(failure);
  }
  if (!row.is_done()) return s.dbms_error();
  *ids = "{" + found + "}";
  return GXE_SUCCESS;
}

bool has_shapes(const Statement& statement, int column) {
  if (column >= statement.num_columns()) return false;
  const std::string_view type = statement.declaration(column);
  return type == "geometry" || type == "geography";
}

}  // namespace

int32_t add_filters(Session& s, StreamSettings& stream, ReadBy reader, QueryPlan* plan,
                    QueryText* text) {
  Query& query = plan->query;
  RowTest& test = plan->test;
  const LayerFilters& filters = stream.filters;
  const Layer& layer = *filters.layer();
  const Source* source = source_of(layer, query);
  const std::string called = source ? source->name : quoted_table(view(layer.info.table)),
                    shape = called + "." + quoted(view(layer.info.spatial_column));

  const bool is_for_result = reader == ReadBy::kResult,
             tests_rows = is_for_result && takes_each_row(query);
  if (is_for_result) {
    test.how = tests_rows ? RowTest::kEachRow : RowTest::kIdsFirst;
    test.num_own_markers = tests_rows ? 0 : 1;
    for (const auto& filter : filters.list())
      if (tests_rows && filter->has_box())
        test.num_own_markers += 4 * static_cast<int>(filter->windows().size());
  }
  if (test.num_own_markers) {
    Markers markers(text->select + text->from + text->where + text->tail);
    for (std::string* part : {&text->select, &text->from, &text->where, &text->tail})
      markers.number(part);
    test.first_marker = markers.last() + 1;
  }
  if (tests_rows || test.num_masks) {
    test.shape = shape_in_select(query, layer, shape);
    test.has_own_shape = test.shape < 0;
    // Where nothing else is in FROM a bare name says enough, and calls no function of this name: so
    // the statement can be a plain one (plain_statement.h).
    const bool is_alone = text->from == " FROM " + called;
    const std::string selected = is_alone ? quoted(view(layer.info.spatial_column)) : shape;
    if (test.has_own_shape) text->select += ", " + plane_sql(layer, selected);
  }
  if (tests_rows) {
    // Where windows alone choose the rows of a table, their index finds them whatever the windows
    // are. Other conditions, and the tables behind a view, want another plan for a window that
    // holds all.
    test.has_one_plan = query.sources.size() == 1 && text->where.empty();
    add_to(text->where, windows_sql(s, filters, shape, test.first_marker), " AND ");
    return GXE_SUCCESS;
  }
  const RowKey key = key_of(s, layer, called + ".");
  std::string ids = "$" + std::to_string(test.first_marker);
  if (!is_for_result) {
    if (int32_t status = find_ids(s, stream, &ids)) return status;
    ids = "'" + ids + "'";
  }
  add_to(text->where, key.sql + " = ANY (" + ids + "::" + key.type + "[])", " AND ");
  return GXE_SUCCESS;
}

int32_t RowTest::begin(Session& s, StreamSettings& stream, Statement& statement, Result& result) {
  result.test_rows(nullptr);
  if (how == kNothing) return GXE_SUCCESS;
  const LayerFilters& filters = stream.filters;
  masks.assign(static_cast<size_t>(num_masks), 0);
  if (how == kEachRow) {
    bind_windows(filters, first_marker, statement);
  } else {
    std::string ids;
    if (int32_t status = find_ids(s, stream, &ids)) return status;
    statement.bind(first_marker, ids);
    if (masks.empty()) return GXE_SUCCESS;
  }
  const int column = has_own_shape ? statement.num_columns() - 1 : shape;
  if (!has_shapes(statement, column))
    return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged, u"the column of the layer has no shapes");
  if (has_one_plan && statement.origin(column).is_stored) statement.keep_plan();
  result.test_rows(
      [this, &filters, column](const Statement& row, ReadShape* read, Failure* failure) {
        return let_pass(filters, row.cell(column), &masks, read, failure);
      });
  return GXE_SUCCESS;
}

}  // namespace kob::store
