#include "own/sql/known_tables.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/expression_types.h"
#include "own/sql/sql_tree.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

using Columns = TablesInSql::Columns;

// For pragma_table_info(?1, ?2) and its like, which look for a name without a schema as SQL does.
Statement& bind(Statement& question, const FoundTable& table) {
  question.bind(1, std::string_view(table.name));
  return table.schema.empty() ? question.bind_null(2)
                              : question.bind(2, std::string_view(table.schema));
}

// Nothing where the schema has no such table.
std::optional<bool> is_view(Session& s, const std::string& schema, std::string_view name) {
  // Three answers: true for a view, false for a table, nothing for neither. A schema can't be
  // bound as a value, so it is quoted into the text.
  Statement made = s.database.prepare(
      "SELECT type = 'view' FROM " + quoted(from_utf8(schema)) +
      ".sqlite_schema WHERE type IN ('view', 'table') AND name = ?1 COLLATE NOCASE");
  return made.bind(1, name).step() ? std::optional(made.number(0) != 0) : std::nullopt;
}

bool is_view(Session& s, const FoundTable& table) {
  const std::string schema = table.schema.empty() ? schema_of(s, table.name) : table.schema;
  return !schema.empty() && is_view(s, schema, table.name).value_or(false);
}

// Does an index of its tables find the texts that a view shows in a column?
bool has_index(Session& s, const FoundTable& view, const std::string& column) {
  // The plan alone is looked at, no row is read. One SCAN is enough for a no; a search by the
  // lower bound shows as "SEARCH a USING INDEX i (seen>?)", also for >=.
  Statement plan = s.database.prepare("EXPLAIN QUERY PLAN SELECT 1 FROM " + quoted(view) +
                                      " WHERE " + quoted(from_utf8(column)) + " >= ''");
  bool is_searched = false;
  while (plan.step()) {
    constexpr int kDetail = 3;
    const std::string_view detail = plan.bytes(kDetail);
    if (detail.starts_with("SCAN")) return false;
    is_searched |= detail.find(">?") != detail.npos;
  }
  return is_searched;
}

std::shared_ptr<const Columns> ask_for_dates(Session& s, const FoundTable& table) {
  auto dates = std::make_shared<Columns>();
  std::optional<bool> is_of_view;  // looked for when a column has no type
  for (const DeclaredColumn& column : declared_columns(s, table, true)) {
    const DeclaredType type = type_of(column.declaration);
    // Without a declaration, a column of a view is computed and may be a date; one of a table just
    // has no type, and is left out.
    if (column.declaration.empty() && !is_of_view) is_of_view = is_view(s, table);
    const bool may_be_any = column.declaration.empty() && *is_of_view;
    if (is_date(type.kob_type) || holds_uuids(type.kob_type, column.declaration) || may_be_any)
      dates->push_back({column.name, type.kob_type, type.size});
    else if (holds_texts_of_dates(column.declaration))
      dates->push_back({column.name, type.kob_type, size_of_date_text(column.declaration)});
  }
  if (dates->empty()) return dates;
  if (!is_of_view) is_of_view = is_view(s, table);
  for (TablesInSql::Column& column : *dates)
    if (*is_of_view && is_date(column.kob_type) && has_index(s, table, column.name))
      column.index = column.kFirst;
  // An index on (seen, id) has seen at seqno 0, so kFirst, and id at 1, so kBehindOthers; max()
  // keeps the better place where a column is in several. A partial index lacks rows, so it doesn't
  // count.
  Statement indexes = s.database.prepare(
      "SELECT of_index.name, seqno FROM pragma_index_list(?1, ?2) AS list, "
      "pragma_index_info(list.name, ?2) AS of_index WHERE NOT list.partial");
  for (bind(indexes, table); indexes.step();)
    for (TablesInSql::Column& column : *dates)
      if (column.name == indexes.bytes(0))
        column.index =
            std::max(column.index, indexes.number(1) ? column.kBehindOthers : column.kFirst);
  return dates;
}

}  // namespace

// Counted, not just set, so that one may live within another.
AsItStands::AsItStands(Session& s) : session_(s) {
  ++session_.preparing.num_questions;
}
AsItStands::~AsItStands() {
  --session_.preparing.num_questions;
}

bool holds_uuids(int32_t type, std::string_view declaration) {
  return type == GX_UUID_TYPE && !is_same_word(declaration, "uuid");
}

// "char(3)" and "character(3)" are padded. "varchar(3)" is another word, and "character
// varying(3)" is told by its second one.
bool is_padded(std::string_view declaration) {
  Tokens word(declaration);
  const bool is_it = word.is("char") || word.is("character") || word.is("bpchar");
  word.next();
  return is_it && !word.is("varying");
}

FoundTable name_of(const SqlTable& table) {
  return {unquoted(table.schema), unquoted(table.name)};
}

std::string quoted(const FoundTable& table) {
  const std::string name = quoted(from_utf8(table.name));
  return table.schema.empty() ? name : quoted(from_utf8(table.schema)) + "." + name;
}

// SQLite lists main before temp, but looks for a name in temp first: so temp is put in by hand.
std::vector<std::string> schemas_in_order(Session& s) {
  std::vector<std::string> schemas = {"temp"};
  Statement all =
      s.database.prepare("SELECT name FROM pragma_database_list WHERE name <> 'temp' ORDER BY seq");
  while (all.step()) schemas.emplace_back(all.bytes(0));
  return schemas;
}

std::string schema_of(Session& s, std::string_view name) {
  return s.tables_in_sql->schemas.get(s, from_utf8(name), [&]() -> std::string {
    // The optional is asked whether it has a value, not whether that is true: a table ends the
    // search as a view does.
    for (std::string& schema : schemas_in_order(s))
      if (is_view(s, schema, name)) return std::move(schema);
    return {};
  });
}

// Numbers sort below '' and texts don't, while NULL meets neither condition. For 'a' and 5,
// `alone` gives no row, and the other form gives 1. For 5 by itself both give no row, for NULLs or
// an empty table both give 0. Without `alone`, texts without numbers give their 1s and a 0 behind
// them, so the first row is what counts.
std::string question_for_texts(const std::string& table, std::string_view column, bool alone) {
  const std::string rows = " FROM " + table + " WHERE " + quoted(from_utf8(column)),
                    no_number = " WHERE NOT EXISTS (SELECT 1" + rows + " < '')";
  return alone ? "SELECT EXISTS (SELECT 1" + rows + " >= '')" + no_number
               : "SELECT 1" + rows + " >= '' UNION ALL SELECT 0" + no_number;
}

std::vector<DeclaredColumn> declared_columns(Session& s, const FoundTable& table,
                                             bool with_computed) {
  // Computed columns have 2 or 3 as `hidden`, and can't be written.
  std::vector<DeclaredColumn> columns;
  // Of virtual tables 1 marks what isn't shown.
  Statement all = s.database.prepare("SELECT name, type FROM pragma_table_xinfo(?1, ?2) WHERE " +
                                     std::string(with_computed ? "hidden <> 1" : "hidden = 0"));
  for (bind(all, table); all.step();)
    columns.push_back({std::string(all.bytes(0)), std::string(all.bytes(1))});
  return columns;
}

const Columns& dates_of(Session& s, const FoundTable& table) {
  const auto found = s.tables_in_sql->tables.find(table);
  if (found != s.tables_in_sql->tables.end()) return *found->second;
  // The right side is evaluated first, so no empty pointer stays in the map if asking throws.
  return *(s.tables_in_sql->tables[table] = ask_for_dates(s, table));
}

// What `size` means depends on the type: the digits of a number, the part of a date or kInUtc, and
// for texts kPadded or the size of the date they hold. A type of 0 leaves what is written as it
// comes, as for "uuid" alone.
static TablesInSql::Written taken_by(const DeclaredColumn& column) {
  const NumberType numbers =
      may_grow(column.declaration) ? GX_INT64_TYPE : numbers_in(column.declaration);
  if (numbers.kob_type)
    return {column.name, numbers.kob_type, numbers.digits, numbers.behind_point};
  const DeclaredType type = type_of(column.declaration);
  TablesInSql::Written written{column.name, type.kob_type, type.size};
  if (type.kob_type == GX_UUID_TYPE && !holds_uuids(type.kob_type, column.declaration))
    written.kob_type = 0;
  if (is_same_word(column.declaration, kMomentsInUtc)) written.size = kInUtc;
  if (has_letters(type.kob_type))
    written.size = is_padded(column.declaration) ? kPadded : size_of_date_text(column.declaration);
  // As SQLite does, also for a type that it doesn't know.
  const bool holds_texts =
      makes_texts(column.declaration) || holds_texts_of_dates(column.declaration) || written.size;
  if (has_letters(type.kob_type) && !holds_texts) written.kob_type = 0;
  return written;
}

// A computed number has no declared digits, so its size and behind_point stay 0.
static TablesInSql::Written taken_as(const std::string& name, const ExpressionType& type) {
  const int32_t size = is_date(type.kob_type) ? type.size
                       : is_text_of_day(type) ? GX_SIZE_DATE_ONLY
                                              : 0;
  return {name, has_given_uuids(type) ? 0 : type.kob_type, size};
}

// What a view computes has no declaration. Its triggers see what is written there as NEW, beside
// OLD: so it has to be what the view shows.
static void take_as_shown(Session& s, const FoundTable& view,
                          const std::vector<DeclaredColumn>& declared,
                          std::vector<TablesInSql::Written>* columns) {
  const std::string sql = "SELECT * FROM " + quoted(view);
  const SqlStatement shown(sql);
  const SqlSelect& select = *shown.query().selects[0];
  ExpressionTypes types(s, shown);
  for (size_t i = 0; i < declared.size(); ++i) {
    const std::string& name = declared[i].name;
    // Relies on `columns` having one entry for each of `declared`, in the same order. Declared
    // columns keep what taken_by() said.
    if (declared[i].declaration.empty())
      (*columns)[i] =
          taken_as(name, types.of_column(select, select.tables[0], quoted(from_utf8(name))));
  }
}

const std::vector<TablesInSql::Written>& written_columns(Session& s, const FoundTable& table) {
  const auto [found, is_new] = s.tables_in_sql->written.try_emplace(table);
  if (!is_new) return found->second;
  const std::vector<DeclaredColumn> declared = declared_columns(s, table);
  for (const DeclaredColumn& column : declared) found->second.push_back(taken_by(column));
  const bool is_computed = std::ranges::any_of(
      declared, [](const DeclaredColumn& column) { return column.declaration.empty(); });
  // The declarations are at hand, so they are looked at before SQLite is asked for the view. In a
  // table, a column without a type keeps the answer of taken_by().
  if (is_computed && is_view(s, table)) take_as_shown(s, table, declared, &found->second);
  return found->second;
}

static const TablesInSql::Held& held_in(Session& s, const FoundTable& table) {
  const auto [found, is_new] = s.tables_in_sql->held.try_emplace(table);
  if (!is_new) return found->second;
  for (const DeclaredColumn& column : declared_columns(s, table, true)) {
    const NumberType numbers = numbers_in(column.declaration);
    found->second.has_amounts |= numbers.behind_point > 0 || numbers.kob_type == GX_FLOAT32_TYPE;
    found->second.has_padded |= is_padded(column.declaration);
  }
  return found->second;
}

bool has_amounts(Session& s, const FoundTable& table) {
  return held_in(s, table).has_amounts;
}

bool has_padded(Session& s, const FoundTable& table) {
  return held_in(s, table).has_padded;
}

// What others do to tables is noticed before each definition (Results::schema). What this session
// is about to do is looked for until it is done.
void forget_old_tables(Session& s, const Prepared& statement) {
  TablesInSql& known = *s.tables_in_sql;
  bool is_old = std::exchange(known.schema, statement.schema) != statement.schema;
  const int64_t temporary = s.database.temporary_changes();
  is_old |= std::exchange(known.temporary, temporary) != temporary;
  // The version is asked for just while a change is awaited. If CREATE TABLE is prepared at
  // version 7, may_change is set; a SELECT that still finds 7 leaves it set, as the table isn't
  // made yet; the next one finds 8, forgets all and stops asking. A negative version counts as a
  // change.
  if (known.may_change || statement.changes_everything) {
    const int64_t version = s.database.version_of_tables();
    const bool has_changed = std::exchange(known.version, version) != version || version < 0;
    is_old |= has_changed;
    known.may_change = statement.changes_everything || !has_changed;
  }
  if (!is_old) return;
  known.tables.clear(), known.written.clear(), known.held.clear();
  known.told = {}, known.schemas = {};
}

}  // namespace kob::store
