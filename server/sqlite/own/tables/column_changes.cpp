/*
 * Gives columns another type, default or uniqueness, and adds new ones. What SQLite's ALTER TABLE
 * can't do is done on the text of the table: find_definition splits it into parts, one of them is
 * altered, and replace_table makes the table anew and copies the rows. The parts of the columns
 * come first, in the order of columns_of, so that one place serves for both. Values are checked
 * after the copy, so an error may come when the new table already stands; undoing that is left to
 * the caller.
 */
#include "server/store/tables/column_changes.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "base/protocol/column_record.h"
#include "own/database/columns.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/stored_sql.h"
#include "own/layers/layer_index.h"
#include "own/session/catalogue.h"
#include "own/tables/others_catalogues.h"
#include "own/tables/row_id_column.h"
#include "own/tables/table_definition.h"
#include "own/tables/whole_numbers.h"
#include "own/versions/history_table.h"
#include "server/store/database/condition.h"
#include "server/store/tables/column_details.h"

namespace kob::store {
namespace {

// Does SQLite keep the meaning of the values when their column gets the other type?
bool can_become(int32_t from, int32_t to) {
  // Numbers and texts may turn into each other. A type that is neither can only stay what it is.
  return from == to ||
         ((holds_numbers(from) || is_text(from)) && (holds_numbers(to) || is_text(to)));
}

// Which values of a column are none of its type? Empty when all of them fit.
template <class T>
std::string outside(const std::string& name) {
  // For int16_t this finds 40000, which is out of range, and 1.5, which differs from its cast. A
  // NULL makes the condition NULL, so its row isn't found.
  return name + " NOT BETWEEN " + std::to_string(std::numeric_limits<T>::min()) + " AND " +
         std::to_string(std::numeric_limits<T>::max()) + " OR " + name + " <> CAST(" + name +
         " AS INTEGER)";
}
// The condition is meant for the rows after the copy. By then the affinity of the new column has
// made a number of '12', while 'abc' is still a text and is found by its typeof.
std::string misfits(const GX_COLUMN_DEF& column) {
  const std::string name = quoted(view(column.column_name));
  const std::string no_number = "typeof(" + name + ") IN ('text', 'blob')";
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return no_number + " OR " + outside<int16_t>(name);
    case GX_INT32_TYPE:
      return no_number + " OR " + outside<int32_t>(name);
    case GX_INT64_TYPE:
      return no_number + " OR " + outside<int64_t>(name);
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
      return no_number;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      // A size of 0 sets no limit. The empty condition then spares make_anew the search.
      return column.size > 0 ? "length(" + name + ") > " + std::to_string(column.size) : "";
    default:
      return "";
  }
}

// "numeric real(12, 2)" would lose some of 1.005.
std::string other_digits(const std::string& name, std::string_view declaration) {
  // With 12 digits, 2 of them behind the point, it finds 1.005, which differs from its rounding,
  // and anything from 1e10 on, since only 10 digits are left before the point. The result begins
  // with OR, so it needs the condition of misfits in front.
  const NumberType numbers = numbers_in(declaration);
  return " OR (typeof(" + name + ") = 'real' AND " + name + " <> round(" + name + ", " +
         std::to_string(numbers.behind_point) + ")) OR abs(" + name + ") >= 1e" +
         std::to_string(numbers.digits - numbers.behind_point);
}

// 0 for a table that doesn't count its ids. The prepare itself fails where no table has ever done
// so, for then there is no sqlite_sequence.
int64_t last_given_id(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare("SELECT seq FROM main.sqlite_sequence WHERE name = ?");
  return row.ok() && row.bind(1, table).step() ? row.number(0) : 0;
}

// The counter of ids and the spatial indexes go along. `values` are those of the columns that are
// there, if they are to be others.
int32_t replace_table(Session& s, std::u16string_view table, const TableDefinition& definition,
                      const std::string& values = "") {
  const std::string all = names_of_stored(columns_of(s, table));
  // Must be asked before the table is made anew: SQLite deletes the entry of a table that is
  // dropped.
  const int64_t last_id = last_given_id(s, table);
  if (int32_t status = make_table_anew(s, table, definition, all,
                                       (values.empty() ? all : values) + " FROM " + quoted(table)))
    return status;
  // If 10 was the last id given and 7 is the highest still there, the next row gets 11. Without
  // this, the ids of deleted rows would be given again.
  if (int32_t status = last_id ? count_from(s, table, last_id + 1) : 0) return status;
  return fill_indexes(s, table);
}

// Nothing for the type that it has. Numbers whose digits alone change keep the name of their type,
// since SQLite holds those of a DECIMAL in another way than those of a DOUBLE.
std::optional<std::string> new_type(Session& s, std::u16string_view table,
                                    const GX_COLUMN_DEF& present, const GX_COLUMN_DEF& column) {
  const std::string type = declaration_of(column);
  const bool is_declared = declares_numbers(s, table, present);
  if (type == declaration_of(present) && is_declared) return std::nullopt;
  const auto declared = declaration_in(s, table, view(column.column_name));
  if (!declared || !holds_numbers(column.kob_type) || present.kob_type != column.kob_type ||
      !is_declared)
    return in_words_of_others(s, table, type);
  // Of a declared DECIMAL(10, 2) the name before the bracket is kept, and the new digits follow
  // with their bracket. Without a bracket, min makes an empty rest of npos, which substr would not
  // accept.
  const size_t digits = std::min(type.find('('), type.size());
  return declared_type(declared->substr(0, declared->find(u'('))) + type.substr(digits);
}

// As a text, 12 is "12" and not "12.0", which SQLite makes of a real number.
std::string values_with_text(const std::vector<ColumnOfTable>& columns, int place) {
  std::string values;
  for (const ColumnOfTable& column : columns) {
    // A real 12.0 equals its cast and is copied as the integer 12. 12.5 doesn't and stays, as does
    // 1e20, whose cast ends at the largest integer. Computed columns are left out, since nothing
    // can be stored in them; the list has to match names_of_stored in order and number.
    const std::string name = quoted(column.name), whole = "CAST(" + name + " AS INTEGER)";
    if (&column == &columns[place])
      add_to(values, "CASE WHEN typeof(" + name + ") = 'real' AND " + name + " = " + whole +
                         " THEN " + whole + " ELSE " + name + " END");
    else if (!column.is_computed)
      add_to(values, name);
  }
  return values;
}

// Alters one column in the definition, copies the rows and only then looks for values that don't
// fit, because what counts is how the new column holds them.
int32_t make_anew(Session& s, std::u16string_view table, int place, const GX_COLUMN_DEF& present,
                  const GX_COLUMN_DEF& column) {
  TableDefinition definition;
  if (int32_t status = find_definition(s, table, &definition)) return status;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  // Also refused when only the permission for nulls would change.
  if (columns[place].is_key || columns[place].is_computed) return GXE_INVALID_COLUMN_TYPE;
  const std::optional<std::string> type = new_type(s, table, present, column);
  definition.parts[place] = with_type(definition.parts[place], type, column.nulls_allowed);
  const bool becomes_text = holds_numbers(present.kob_type) && is_text(column.kob_type);
  if (int32_t status =
          replace_table(s, table, definition, becomes_text ? values_with_text(columns, place) : ""))
    return status;
  // Without a new type the values are as they were, and there is nothing to look for.
  std::string wrong = type ? misfits(column) : "";
  if (type && is_rounded(*type)) wrong += other_digits(quoted(view(column.column_name)), *type);
  if (wrong.empty()) return GXE_SUCCESS;
  Statement row = s.database.prepare("SELECT 1 FROM " + quoted(table) + " WHERE " + wrong);
  return row.step() ? GXE_INVALID_COLUMN_VALUE : GXE_SUCCESS;
}

}  // namespace

// The declaration of a column has them.
int32_t note_digits(Session&, std::u16string_view, std::span<const GX_COLUMN_DEF>) {
  return GXE_SUCCESS;
}

// The table comes first, then its history, if it has one, so that old and present rows keep the
// same type.
int32_t change_declaration(Session& s, std::u16string_view table, int place,
                           const GX_COLUMN_DEF& present, const GX_COLUMN_DEF& column) {
  if (!can_become(present.kob_type, column.kob_type)) return GXE_INVALID_COLUMN_TYPE;
  std::string value;  // SQLite makes a number of a text by itself
  // Comes before make_anew, so that a default which can't become a number is refused before any
  // row is copied.
  if (holds_numbers(column.kob_type) && present.kob_type != column.kob_type)
    if (int32_t status = default_as_number(s, table, place, column.kob_type, &value)) return status;
  if (int32_t status = make_anew(s, table, place, present, column)) return status;
  const ArchivedPtr archive = archived_table(s, table);
  if (!archive || declaration_of(present) == declaration_of(column))
    return why_not_found(s, GXE_SUCCESS);
  // The history takes nulls even if the column no longer does, since older rows may have them.
  // When only that permission changes, the history is left alone.
  GX_COLUMN_DEF past = column;
  past.nulls_allowed = 1;
  const std::u16string& history = archive->history;
  // Looked up by name, since the column may stand at another place in the history.
  return make_anew(s, history, place_of(columns_of(s, history), view(column.column_name)), present,
                   past);
}

namespace {

// SQLite adds no column whose default is an expression to a table with rows.
int32_t add_with_expression(Session& s, std::u16string_view table, std::u16string_view column,
                            const std::string& declaration) {
  TableDefinition definition;
  if (int32_t status = find_definition(s, table, &definition)) return status;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  // ALTER TABLE would refuse a second column of that name by itself; here it has to be asked.
  if (place_of(columns, column) >= 0) return GXE_COLUMN_EXISTS;
  // Behind the last column and before the constraints, as CREATE TABLE demands. With three columns
  // and one constraint, the new part gets place 3. The copy doesn't name the new column, so each
  // row gets its default.
  definition.parts.insert(definition.parts.begin() + static_cast<ptrdiff_t>(columns.size()),
                          quoted(column) + " " + declaration);
  return replace_table(s, table, definition);
}

}  // namespace

int32_t add_declared(Session& s, std::u16string_view table, std::u16string_view column,
                     const std::string& given) {
  const std::string declaration = in_words_of_others(s, table, given);
  const int32_t status =
      s.run(("ALTER TABLE " + quoted(table) + " ADD COLUMN " + quoted(column) + " " + declaration)
                .c_str());
  // Only this complaint, compared word for word, leads to the slower way. It comes when the table
  // has rows.
  if (!status || s.error_message != u"Cannot add a column with non-constant default") return status;
  // The first attempt was no failure of the whole, so its mark must go before the second one.
  s.has_failed = false;
  return add_with_expression(s, table, column, declaration);
}

// Takes the slower way at once, since its default is an expression. That is worked out for each
// row, so those already there get different values.
int32_t add_uuids(Session& s, std::u16string_view table, std::u16string_view column) {
  GX_COLUMN_DEF uuids{};
  uuids.kob_type = GX_UUID_TYPE;
  const int32_t status = add_with_expression(
      s, table, column, declaration_of(uuids) + " NOT NULL DEFAULT (" + kNewUuid + ")");
  return status ? status : follow_archives(s);
}

// SQLite adds no column that is declared as unique, but takes an index for it.
int32_t make_unique(Session& s, std::u16string_view table, std::u16string_view column) {
  // Fails if two rows have the same value, while several NULLs are no obstacle. end_unique finds
  // the index by its column and not by this name.
  const std::u16string index = u"unique_" + std::u16string(table) + u"_" + std::u16string(column);
  return s.run(("CREATE UNIQUE INDEX " + quoted(index) + " ON " + quoted(table) + " (" +
                quoted(column) + ")")
                   .c_str());
}

int32_t end_unique(Session& s, std::u16string_view table, std::u16string_view column) {
  // A foreign key needs the uniqueness of the column it refers to, so the column keeps it while
  // one does.
  Statement reference = s.database.prepare(
      "SELECT 1 FROM sqlite_schema t, pragma_foreign_key_list(t.name) f WHERE t.type = 'table' AND "
      "f.\"table\" = ? COLLATE NOCASE AND f.\"to\" = ? COLLATE NOCASE");
  if (reference.bind(1, table).bind(2, column).step()) return GXE_DEPENDENT_OBJECTS;
  // SQLite drops no index while a statement is still reading. For the same reason the DROPs are
  // gathered in the loop and run after it.
  reference.reset();
  std::string drop;
  bool is_declared = false;
  // Only indexes of this one column count: one of (a, b) doesn't make a unique. The origin is c
  // for CREATE INDEX, u for a UNIQUE in the declaration and pk for the primary key.
  Statement index = s.database.prepare(
      "SELECT i.name, origin FROM pragma_index_list(?) i, pragma_index_info(i.name) c WHERE "
      "i.\"unique\" AND c.name = ? COLLATE NOCASE AND (SELECT count(*) FROM "
      "pragma_index_info(i.name)) = 1");
  index.bind(1, table).bind(2, column);
  while (index.step()) {
    if (index.text(1) == u"pk") return GXE_DBMS_UNSUPPORTED;
    if (index.text(1) == u"c") drop += "DROP INDEX " + quoted(index.text(0)) + ";";
    is_declared |= index.text(1) == u"u";
  }
  index.reset();
  const int32_t status = s.run(drop.c_str());
  if (status || !is_declared) return status;
  // The index of a declared UNIQUE can't be dropped alone. The words have to leave the definition.
  TableDefinition definition;
  if (int32_t failed = find_definition(s, table, &definition)) return failed;
  release_column(&definition, columns_of(s, table), column);
  return replace_table(s, table, definition);
}

// Rows that are there keep their values, since replace_table copies them; only later ones get the
// new default.
int32_t change_default(Session& s, std::u16string_view table, const GX_COLUMN_METADATA& column) {
  std::string value;
  if (int32_t status = default_sql(s, column, &value)) return status;
  TableDefinition definition;
  if (int32_t status = find_definition(s, table, &definition)) return status;
  const int place = place_of(columns_of(s, table), view(column.column_name));
  if (place < 0) return GXE_COLUMN_NOT_FOUND;
  definition.parts[place] = with_default(definition.parts[place], value);
  return replace_table(s, table, definition);
}

}  // namespace kob::store
