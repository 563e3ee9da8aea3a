#include "server/store/streams/query_sql.h"

#include <algorithm>
#include <array>
#include <span>

#include "own/database/columns.h"
#include "own/layers/shape_sql.h"
#include "own/tables/fulltext.h"
#include "own/tables/row_key.h"
#include "own/tables/xml_sql.h"
#include "server/store/database/condition.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/log_files.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

bool is_valid(Session& s, const std::string& sql) {
  return s.database.prepare(sql).ok();
}

// A FROM part as it is built, and the tables in it.
class FromPart {
 public:
  // With a prefix the query may have table expressions of its own.
  FromPart(Session& s, const Seen& seen, bool has_prefix, Query* query)
      : session_(s),
        seen_(seen),
        has_prefix_(has_prefix),
        sources_(query->sources),
        sql_(query->from) {}

  // "table", "table alias" or "table AS alias". A table may have blanks in its own name.
  void add(const char* joint, std::u16string_view text, std::u16string_view alias = {}) {
    const size_t blank = last_unquoted(text, u' ');
    if (blank != text.npos && alias.empty() &&
        !is_valid(session_, "SELECT 1 FROM " + quoted_table(table_name(text)))) {
      alias = text.substr(blank + 1);
      text = text.substr(0, blank);
      const size_t before = last_unquoted(text, u' ');
      if (before != text.npos && is_same_word(text.substr(before + 1), u"AS"))
        text = text.substr(0, before);
    }
    const std::u16string table = table_name(text);
    OtherRows others = other_rows(session_, seen_, table);
    const bool is_expression = has_prefix_ && !exists(session_, table);
    const std::string source = is_expression ? quoted(letters_of_name(text)) : quoted_table(table);
    const std::string name = alias.empty() ? source : quoted(letters_of_name(alias));
    add_sql(joint, others ? at_state(sources_.size()) : source, alias);
    if (alias.empty()) without_alias_.emplace_back(sources_.size(), sql_.size());
    sources_.push_back({table, name, std::move(others)});
  }
  // Rows at a state go by the name of their table. Where two have the same name, in schemas of
  // their own, these go by the name of their expression.
  void give_aliases() {
    const auto last_part = [this](const auto& place) {
      return name_of_expression(sources_[place.first].table);
    };
    for (auto place = without_alias_.rbegin(); place != without_alias_.rend(); ++place) {
      if (!sources_[place->first].others) continue;
      const std::string name = last_part(*place);
      const bool is_alone = std::ranges::count(without_alias_, name, last_part) == 1;
      if (is_alone) sql_.insert(place->second, " AS " + name);
      sources_[place->first].name = is_alone ? name : at_state(place->first);
    }
  }
  void add_sql(const char* joint, const std::string& table, std::u16string_view alias) {
    sql_ += (sql_.empty() ? " FROM " : joint) + table;
    if (!alias.empty()) sql_ += " AS " + quoted(letters_of_name(alias));
  }
  void add(const char* joint, const GX_QUERYTABLE* table) {
    if (!table) return;
    if (table->table_constraint) {
      add_sql(joint, piece_of_sql(view(table->name)), view(table->alias));
    } else {
      add(joint, view(table->name), view(table->alias));
    }
  }
  void add(const GX_QUERY_JOIN& join) {
    constexpr const char* kJoints[] = {", ",           " JOIN ",      " LEFT JOIN ",
                                       " RIGHT JOIN ", " FULL JOIN ", " CROSS JOIN "};
    add(", ", join.left);
    add(kJoints[join.join_type], join.right);
    if (join.constraint_spec) sql_ += " ON " + piece_of_sql(join.constraint_spec);
  }

 private:
  Session& session_;
  const Seen& seen_;
  const bool has_prefix_;
  std::vector<Source>& sources_;
  std::string& sql_;
  std::vector<std::pair<size_t, size_t>> without_alias_;  // sources, and the places behind them
};

bool has_versions(const std::vector<Source>& sources) {
  return std::ranges::any_of(sources, [](const auto& source) { return bool{source.others}; });
}

// What "*" or "parcels.*" stands for; empty for any other text. Tables whose rows are those of a
// state have a column more.
std::string all_columns(const std::vector<Source>& sources, std::u16string_view text) {
  std::string sql;
  for (const Source& source : sources) {
    if (without_table(table_name(from_utf8(source.name)), text) != u"*") continue;
    if (!source.others)
      add_to(sql, source.name + ".*");
    else
      for (const ColumnOfTable& column : source.others.columns())
        add_to(sql, source.name + "." + quoted(column.name));
  }
  return sql;
}

std::optional<std::u16string> find_column(Session& s, const Source& source,
                                          std::u16string_view given) {
  // The table may go by another name here.
  return find_column(s, source.table, without_table(table_name(from_utf8(source.name)), given));
}

// Who lets others choose a column would hand out all of them.
bool means_rows(Session& s, const std::vector<Source>& sources, std::u16string_view given) {
  if (!kTablesMeanRows) return false;
  const std::u16string letters = letters_of_name(given);
  const auto is_called_so = [&](const Source& source) {
    const std::u16string name = from_utf8(source.name);
    const std::u16string bare = name.substr(last_unquoted(name, u'.') + 1);  // npos + 1 is 0
    // Of a table that the statement itself makes (WITH) nobody knows the columns.
    return letters_of_name(bare) == letters && exists(s, source.table);
  };
  const auto has_it = [&](const Source& source) {
    return find_column(s, source, given).has_value();
  };
  return std::ranges::any_of(sources, is_called_so) && std::ranges::none_of(sources, has_it);
}

// The column of a table that is meant, as the statement calls it.
std::optional<std::string> find_column(Session& s, const std::vector<Source>& sources,
                                       std::u16string_view given) {
  if (means_rows(s, sources, given)) return quoted(u"no column: " + letters_of_name(given));
  if (is_word(given)) return quoted(as_missing(std::u16string(given)));
  for (const Source& source : sources) {
    const auto column = find_column(s, source, given);
    if (!column) continue;
    const bool has_table = last_unquoted(given, u'.') != given.npos;
    return (has_table ? source.name + "." : "") + quoted(*column);
  }
  return std::nullopt;
}

bool has_word(std::string_view sql, std::string_view word) {
  Tokens token(sql);
  while (token && !token.is(word)) token.next();
  return bool{token};
}

// "*", alone or behind a comma, asks for the columns of all tables.
bool has_all_columns(std::string_view sql) {
  bool begins = true;
  for (Tokens token(sql); token; token.next()) {
    if (begins && token.is("*")) return true;
    begins = token.is(",");
  }
  return false;
}

// "COUNT(...)", perhaps with a name.
bool is_count(std::string_view sql) {
  Tokens token(sql);
  if (!token.is("COUNT")) return false;
  token.next();
  if (!token.is("(")) return false;
  token.skip();
  if (token.is("AS")) token.next();
  if (token) token.next();
  return !token;
}

// What is known of the columns without a look at the result.
void note_columns(const GX_QUERYINFO& query, Query& made) {
  if (made.sources.size() != 1 || has_word(made.tail, "SELECT")) return;
  std::vector<std::string> columns;
  for (int32_t i = 0; i < query.num_columns; ++i) columns.push_back(piece_of_sql(query.columns[i]));
  made.can_join = std::ranges::none_of(columns, has_all_columns);
  Tokens token(made.select);  // SELECT COUNT ( *
  for (int i = 0; i < 3; ++i) token.next();
  made.is_count = columns.size() == 1 && is_count(columns[0]) && token.is("*") &&
                  !query.from_info.num_joins && made.tail.empty() && !made.sources[0].others;
}

void add_condition(const std::string& condition, Query* query) {
  add_to(query->where, condition, " AND ");
}

int32_t limit_shape_types(Session& s, int32_t types, Query* query) {
  LayerPtr layer;
  const std::string column = first_layer(s, *query, &layer);
  if (!layer) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  if (int32_t status = need_shape_functions(s)) return status;
  // All lines of a layer that tells no simple ones apart are lines, whatever a client made of them.
  if (types & GX_LINE_TYPE_MASK && !(layer->info.eflags & GX_SIMPLE_LINE_TYPE_MASK))
    types |= GX_SIMPLE_LINE_TYPE_MASK;
  add_condition(
      "(" + type_mask_sql(*layer, column) + " & " + std::to_string(types & 0x1F) + ") != 0", query);
  return GXE_SUCCESS;
}

// The words are looked for in the first table that is indexed for it.
int32_t limit_to_words(Session& s, std::u16string_view words, Query* query) {
  int32_t status = GXE_NO_FULLTEXT_INDEX;
  for (const Source& source : query->sources) {
    status = GXE_SUCCESS;
    const std::string condition = fulltext_condition(s, source.table, source.name, words, &status);
    if (!status && source.others)
      return s.error(GXE_DBMS_UNSUPPORTED, kMisuse,
                     u"the full-text index has what the default branch shows now, and no other "
                     u"branch, state or moment: use a condition with LIKE");
    if (!status) add_condition(condition, query);
    if (status != GXE_NO_FULLTEXT_INDEX) break;
  }
  return status;
}

// The table that a part of the description names, or the first one.
const Source* find_source(const Query& query, std::u16string_view table) {
  for (const Source& each : query.sources)
    if (table.empty() || is_same_name(each.table, table_name(table))) return &each;
  return nullptr;
}

// Rows with documents in which the expressions find something.
int32_t limit_to_paths(Session& s, const GX_QUERYINFO& given, Query* query) {
  for (int32_t i = 0; i < given.num_xpath_exprs; ++i) {
    const Source* const source = find_source(*query, view(given.xpath_tables[i]));
    if (!source) return GXE_TABLE_NOT_FOUND;
    const auto column = find_column(s, *source, view(given.xpath_columns[i]));
    const auto declaration = column ? declaration_in(s, source->table, *column) : std::nullopt;
    if (!declaration || type_of(to_utf8(*declaration)).kob_type != GX_XML_TYPE)
      return why_not_found(s, GXE_XML_COLUMN_NOT_FOUND);
    const std::string condition =
        has_path(source->name + "." + quoted(*column), as_value(view(given.xpath_exprs[i])));
    if (condition.empty()) return GXE_XPATH_UNSUPPORTED;
    add_condition(condition, query);
  }
  return GXE_SUCCESS;
}

// The members of a set that the client has put into the table of key_sets.cpp.
int32_t limit_to_keys(Session& s, const GX_QUERY_KEYSET& keys, Query* query) {
  const Source* const source = find_source(*query, view(keys.target_table));
  if (!source) return GXE_TABLE_NOT_FOUND;
  const auto column = find_column(s, *source, view(keys.target_column));
  if (!column) return GXE_COLUMN_NOT_FOUND;
  const std::string members =
      "SELECT kob_keys." + quoted(view(keys.keyset_column)) +
      " FROM temp.kob_keys WHERE keyset_id = " + std::to_string(keys.keyset_id);
  if (!is_valid(s, members)) {
    const bool has_table = is_valid(s, "SELECT 1 FROM temp.kob_keys");
    return has_table ? GXE_COLUMN_NOT_FOUND : GXE_NO_KEYSET_FOR_QUERY;
  }
  add_condition(source->name + "." + quoted(*column) + " IN (" + members + ")", query);
  return GXE_SUCCESS;
}

// "SELECT " with what a query wants before it ("WITH ...") or behind it ("DISTINCT").
std::string select_sql(std::u16string_view prefix) {
  const std::string sql = piece_of_sql(prefix);
  if (sql.empty()) return "SELECT ";
  const Tokens first(sql);
  return first.is("DISTINCT") || first.is("ALL") ? "SELECT " + sql + " " : sql + " SELECT ";
}

// Parts of a query that need what no store here has.
int32_t check_support(const GX_QUERYINFO& query) {
  if (query.num_doc_properties > 0) return GXE_XPATH_UNSUPPORTED;
  for (const GX_QUERY_JOIN* join = query.from_info.joins;
       join != query.from_info.joins + query.from_info.num_joins; ++join)
    if (join->join_type < 0 || join->join_type > GX_JOIN_WITHOUT_CONSTRAINT)
      return GXE_INVALID_PARAMETER;
  const bool walks_further = query.query_type > GX_QUERYTYPE_RECURSIVE ||
                             (query.query_type == GX_QUERYTYPE_RECURSIVE &&
                              (query.cte_filter_type != 0 || !view(query.cte_attribute).empty()));
  return walks_further ? GXE_DBMS_UNSUPPORTED : GXE_SUCCESS;
}

// --- From row to row ---

// The two fields by which rows are reached, as SQL has them, in the first table that has both.
struct WalkFields {
  const Source* source = nullptr;
  std::string first, second;
};
WalkFields find_walk_fields(Session& s, const GX_QUERYINFO& given, const Query& query) {
  for (const Source& source : query.sources) {
    const auto first = find_column(s, source, given.traversal_field1),
               second = find_column(s, source, given.traversal_field2);
    if (first && second) return {&source, quoted(*first), quoted(*second)};
  }
  return {};
}

// " AND (...)", or nothing.
std::string also(const WChar* filter) {
  return view(filter).empty() ? "" : " AND (" + piece_of_sql(filter) + ")";
}

// A table as a question within the statement reads it, under the name that it has there.
std::string rows_of(const Source& source) {
  const std::string table = quoted_table(source.table);
  return source.name == table ? table : table + " AS " + source.name;  // it may have a schema
}

// Leaves only rows that are reached from the root rows. The filters may call the columns of the
// table by their names alone, so those of the walk have names that nobody else has.
int32_t limit_to_walk(Session& s, const GX_QUERYINFO& given, Query* query) {
  for (const WChar* text : {given.root_guids, given.traversal_field1, given.traversal_field2})
    if (view(text).empty()) return GXE_INVALID_PARAMETER;
  const WalkFields fields = find_walk_fields(s, given, *query);
  if (!fields.source) return GXE_COLUMN_NOT_FOUND;
  std::string key;
  if (int32_t status = find_row_key(s, fields.source->table, &key)) return status;
  const std::string &row = fields.source->name, reached = row + "." + key,
                    select = "SELECT " + reached + ", " + row + "." + fields.first + " FROM " +
                             rows_of(*fields.source),
                    roots =
                        select + " WHERE true" + also(given.root_guids) + also(given.root_filter),
                    next = select + " JOIN kob_walk ON " + row + "." + fields.second +
                           " = kob_next WHERE true" + also(given.traversal_filter);
  add_condition(reached + " IN (WITH RECURSIVE kob_walk (kob_reached, kob_next) AS (" + roots +
                    " UNION " + next + ") SELECT kob_reached FROM kob_walk)",
                query);
  return GXE_SUCCESS;
}

// --- Branch joins ---

bool has_branch_join(const GX_QUERYINFO& query) {
  return !view(query.branch_join.primary_table).empty();
}

const Source* find_table(const Query& query, const WChar* name) {
  const std::u16string table = table_name(view(name));
  const auto is_it = [&](const Source& source) { return is_same_name(source.table, table); };
  const auto found = std::ranges::find_if(query.sources, is_it);
  return found == query.sources.end() ? nullptr : &*found;
}

// The client's condition calls the columns of the primary table by their names alone, which joined
// tables may have, too. So it chooses rows where there is no other table.
int32_t limit_primary_rows(Session& s, const WChar* where, const Source& primary, Query* query) {
  const Condition condition(view(where));
  if (condition.sql().empty()) return GXE_SUCCESS;
  std::string key;
  if (int32_t status = find_row_key(s, primary.table, &key)) return status;
  const std::string id = primary.name + "." + key;
  add_condition(id + " IN (SELECT " + id + " FROM " + rows_of(primary) + condition.where() +
                    condition.tail() + ")",
                query);
  return GXE_SUCCESS;
}

int32_t limit_to_joined(Session& s, const GX_BRANCHJOIN& given, Query* query) {
  const Source* const primary = find_table(*query, given.primary_table);
  if (!primary) return GXE_TABLE_NOT_FOUND;
  for (const GX_BRANCH_JOIN_TABLE& join : std::span(given.tables, given.num_tables)) {
    const Source* const joined = find_table(*query, join.join_table);
    if (!joined) return GXE_TABLE_NOT_FOUND;
    if (joined == primary)
      return s.error(GXE_DBMS_UNSUPPORTED, kMisuse,
                     u"a branch join has no second name for its primary table");
    const auto from = find_column(s, *primary, view(join.primary_column)),
               to = find_column(s, *joined, view(join.join_column));
    if (!from || !to) return why_not_found(s, GXE_COLUMN_NOT_FOUND);
    add_condition(primary->name + "." + quoted(*from) + " = " + joined->name + "." + quoted(*to),
                  query);
  }
  return limit_primary_rows(s, given.primary_where, *primary, query);
}

}  // namespace

std::string column_to_read(Session& s, const std::vector<Source>& sources,
                           std::u16string_view given) {
  return find_column(s, sources, given).value_or(piece_of_sql(given));
}

bool limits_rows(std::string_view tail) {
  return has_word(tail, "LIMIT");
}

std::string first_layer(Session& s, const Query& query, LayerPtr* layer) {
  for (const Source& source : query.sources) {
    const std::vector<LayerPtr> layers = shown_layers(s, source.table);
    if (layers.empty()) continue;
    *layer = layers[0];
    return source.name + '.' + quoted(view(layers[0]->info.spatial_column));
  }
  return {};
}

Source* source_of(const Layer& layer, Query& query) {
  const auto found = std::ranges::find_if(query.sources, [&](const Source& source) {
    return is_same_name(source.table, view(layer.info.table));
  });
  return found == query.sources.end() ? nullptr : &*found;
}

int32_t limit_to_log(Session& s, std::u16string_view name, Query* query) {
  const LogFile log = find_log(s, name);
  if (!log.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  if (query->sources.empty()) return GXE_INVALID_PARAMETER;
  const Source* named = source_of(log, *query);
  const Source& source = named ? *named : query->sources[0];
  if (int32_t status = check_log_for(s, log, source.table)) return status;
  return make_condition(s, log, source.table, source.name, &query->logs.emplace_back());
}

void ask_instead(std::u16string_view prefix, const std::string& columns, Query* query) {
  query->select = select_sql(prefix) + columns;
  query->has_row_ids = query->is_count = false;
}

namespace {

// The tables, with the rows that the stream sees of each.
void take_tables(Session& s, const GX_QUERYINFO& given, const Seen& seen, Query* query) {
  FromPart from(s, seen, !view(given.prefixclause).empty(), query);
  const GX_SQL_CONSTRUCT none{}, &construct = given.construct ? *given.construct : none;
  for (int32_t i = 0; i < construct.num_tables; ++i) from.add(", ", view(construct.tables[i]));
  for (int32_t i = 0; i < given.from_info.num_joins; ++i) from.add(given.from_info.joins[i]);
  if (has_branch_join(given)) {
    const GX_BRANCHJOIN& branch = given.branch_join;
    // The client may have named them already.
    const auto add = [&](const WChar* table) {
      if (!find_table(*query, table)) from.add(", ", view(table));
    };
    add(branch.primary_table);
    for (const GX_BRANCH_JOIN_TABLE& join : std::span(branch.tables, branch.num_tables))
      add(join.join_table);
  }
  from.give_aliases();
}

// What stands behind them: the client's own conditions, and the rest.
void take_clauses(const GX_QUERYINFO& given, Query* query) {
  const Condition condition(given.construct ? view(given.construct->where) : u"");
  query->where = condition.sql();
  query->tail = condition.tail();
  for (const WChar* clause : {given.by_clause, given.postfixclause})
    if (!view(clause).empty()) query->tail += " " + piece_of_sql(clause);
  if (given.has_pagination)
    query->tail +=
        " LIMIT " + std::to_string(given.limit) + " OFFSET " + std::to_string(given.offset);
}

// Mostly the client asks for them himself. Behind "*" nobody knows where they are.
void add_row_ids(Session& s, const std::vector<std::string>& columns, Query* query) {
  const Source& source = query->sources[0];
  const VersionedPtr& versions = source.others.versions;
  const std::string id = row_id_of(s, source.table),
                    column =
                        versions ? quoted(versions->row_id) : column_of_row_ids(s, source.table);
  const auto known =
      std::ranges::find_first_of(columns, std::array<std::string, 3>{id, column, "*"});
  query->has_row_ids = known == columns.end() || *known == "*";
  if (query->has_row_ids)
    query->select += ", " + source.name + "." + id;
  else
    query->row_ids_at = static_cast<int16_t>(known - columns.begin());
}

void take_columns(Session& s, const GX_QUERYINFO& given, Query* query) {
  const std::vector<Source>& sources = query->sources;
  query->select = select_sql(view(given.prefixclause));
  bool is_plain = !(query->select.starts_with("SELECT ") && has_word(query->select, "DISTINCT"));
  std::vector<std::string> columns;
  for (int32_t i = 0; i < given.num_columns; ++i) {
    const std::u16string_view text = given.columns[i];
    const auto column = find_column(s, sources, text);
    columns.push_back(column.value_or("*"));
    const std::string all =
        column || !has_versions(sources) ? std::string() : all_columns(sources, text);
    query->select += (i ? ", " : "") + (all.empty() ? column.value_or(piece_of_sql(text)) : all);
    is_plain &= column || text == u"*";
  }
  note_columns(given, *query);
  // A shape tells the id of its row. A second SELECT that follows has no column for it, and rows
  // that are to differ would do so by their ids.
  is_plain &= !has_word(query->tail, "SELECT");
  if (is_plain && sources.size() == 1 && !layers_of(s, sources[0].table).empty() &&
      has_row_ids(s, sources[0].table))
    add_row_ids(s, columns, query);
}

// What else the rows must have.
int32_t take_limits(Session& s, const GX_QUERYINFO& given, Query* query) {
  if (!view(given.logfile).empty())
    if (int32_t status = limit_to_log(s, view(given.logfile), query)) return status;
  if (!view(given.fulltext_queries).empty())
    if (int32_t status = limit_to_words(s, view(given.fulltext_queries), query)) return status;
  if (int32_t status = limit_to_paths(s, given, query)) return status;
  if (given.query_type == GX_QUERYTYPE_RECURSIVE)
    if (int32_t status = limit_to_walk(s, given, query)) return status;
  if (has_branch_join(given))
    if (int32_t status = limit_to_joined(s, given.branch_join, query)) return status;
  if (given.keyset)
    if (int32_t status = limit_to_keys(s, *given.keyset, query)) return status;
  return given.entity_type ? limit_shape_types(s, given.entity_type, query) : GXE_SUCCESS;
}

}  // namespace

int32_t take_query(Session& s, const GX_QUERYINFO& given, const Seen& seen, Query* query) {
  s.database.notice_changed_tables();
  if (int32_t status = check_support(given)) return status;
  take_tables(s, given, seen, query);
  take_clauses(given, query);
  take_columns(s, given, query);
  return take_limits(s, given, query);
}

}  // namespace kob::store
