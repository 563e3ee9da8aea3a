// What type an expression of SQL has. It follows from the text and the declared columns alone, and
// never from rows or values: so it is the same with no row and with a million, and the one that
// PostgreSQL has for the same text.
//
// | Expression                                   | Type                                   |
// |----------------------------------------------|----------------------------------------|
// | a column                                     | as declared; of a view as it says      |
// | 5; from 2147483648 on; 1.5; 'a'; x'00'       | int32; int64; float64; text; blob      |
// | NULL, a marker that nobody has bound         | none: the others decide                |
// | + - * / %                                    | the wider; texts and dates are float64 |
// | a date + or - a number                       | a date                                 |
// | a date - a date                              | int32 of two days, else float64        |
// | + or - an INTERVAL                           | a date; of a moment a moment           |
// | comparisons, AND, OR, NOT, IN, LIKE, EXISTS  | int32                                  |
// | CASE, coalesce, UNION, max(a, b)             | the widest number; equal types; a date |
// |                                              | with texts that say one; else text     |
// | min, max, abs, lag, first_value              | as their argument, dates too           |
// | sum                                          | int64 of int16 and int32, else float64 |
// | (SELECT x ...)                               | as x                                   |
// | any other function                           | text; CAST says what it is             |
#ifndef KOB_SERVER_SQLITE_OWN_SQL_EXPRESSION_TYPES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_EXPRESSION_TYPES_H_

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "own/sql/sql_tree.h"
#include "server/store/database/columns.h"
#include "server/store/session/session.h"

namespace kob::store {

using Expressions = std::vector<const SqlExpression*>;

// What values mean besides their type.
enum class Meaning : int16_t {
  kItself,
  // Texts that are dates: CURRENT_DATE, CURRENT_TIMESTAMP, datetime(x); and in columns that hold
  // them as texts, as clients have them, too.
  kDay,
  kMoment,
  kDate,
  kHeldDay,
  kHeldDate,
  // UUIDs that are held as they were given: all, or some.
  kGiven,
  kPartlyGiven,
  // Numbers.
  kPartOfDate,       // EXTRACT(YEAR FROM seen), and what is computed of it
  kDays,             // "ends - begins"
  kNumberOfText,     // what a text is for SQLite where it counts with it
  kMayBeFraction,    // "coalesce(?, 1)": a whole one, unless somebody binds a fraction
  kNumeric,          // with its digits behind the point
  kNumericOfOthers,  // that have declared digits, and may have more
};
inline constexpr int16_t kAnyDigits = 999;  // who knows how many
struct ExpressionType : DeclaredType {
  Meaning meaning = Meaning::kItself;
  bool operator==(const ExpressionType&) const = default;
};

class ExpressionTypes {
 public:
  // Of a statement that stays. `markers` has the types of the bound values, the first one's first;
  // those of which nothing is known have a kob_type of 0.
  ExpressionTypes(Session& s, const SqlStatement& statement,
                  std::vector<DeclaredType> markers = {});
  ~ExpressionTypes();

  // The type of an expression where it stands. A kob_type of 0 when nothing tells it, as for NULL.
  // SQLite is asked for the columns, but nothing is run. See is_text_of_date().
  ExpressionType of(const SqlExpression& expression);
  // How a table declares the column that a name finds, which may be in a statement around it. Empty
  // for what is computed, or comes from a sub-select or a view.
  std::string declaration(const SqlExpression& name);
  // The table and column that a name finds, as above.
  Origin origin(const SqlExpression& name);
  // Is it a column without a type? SQLite compares each of its values as it is, whatever `of` tells
  // by the first rows.
  bool holds_anything(const SqlExpression& name);
  // That of a column of one of the tables; 0 as well when it has no such column.
  ExpressionType of_column(const SqlSelect& select, const SqlTable& table, std::string_view name);
  // What the columns are called for which "*" or "t.*" stands.
  std::vector<std::string> names_of(const SqlSelect& select, std::string_view star);
  // All columns of the table, in quotes.
  std::vector<std::string> columns_of(const SqlSelect& select, const SqlTable& table);
  // The types of the columns that the statement gives.
  std::vector<DeclaredType> of_result();

 private:
  struct Known;
  std::unique_ptr<Known> known_;
};

inline bool has_letters(int32_t type) {
  return type == GX_STRING_TYPE || type == GX_NSTRING_TYPE;
}
inline bool is_date(int32_t type) {
  return type == GX_DATE_TYPE || type == GX_TIMESTAMP_TZ;
}

// CURRENT_DATE, CURRENT_TIMESTAMP, date(x), datetime(x): texts for SQLite, but they mean dates. As
// columns of a result all but the last one are those.
bool is_written_date(const SqlExpression& expression);
// CURRENT_TIMESTAMP, of which the text has no milliseconds, and kob_now(), which has them.
bool is_now(const SqlExpression& expression);
// Has an expression such a text, by whatever names it comes from there?
bool is_text_of_date(const ExpressionType& type);
bool is_text_of_day(const ExpressionType& type);  // without a time
// A column of "date", "timestamp" or "datetime" holds texts. Clients have declared none since these
// words mean more (declared_types.h), but files are full of them, and other programs make them.
// They are dates in SQL, and texts as results.
bool holds_texts_of_dates(std::string_view declaration);
bool is_held_as_text(const ExpressionType& type);
// EXTRACT(YEAR FROM seen), and what is computed of it: a fraction for SQLite, which would write
// 2021.0 into a text.
bool is_part_of_date(const ExpressionType& type);
// "ends - begins", and what is computed of it, by whatever names it comes from there: a number of
// days, and no Julian day.
bool is_number_of_days(const ExpressionType& type);
// "numeric", whose whole numbers are divided as fractions, too. A number with a point is one.
bool is_numeric(const ExpressionType& type);
// How many digits it has behind the point, whatever is computed of it; nothing for a quotient.
std::optional<int32_t> digits_behind_point(const ExpressionType& type);
// SQLite counts with a text as with a number: a whole one if it looks so.
bool is_number_of_text(const ExpressionType& type);
// Columns that are declared as "uuid" alone hold texts as they come, and all others one form of
// them. True where some values may be such texts; `all`: where each is one.
bool has_given_uuids(const ExpressionType& type, bool all = false);
// What a column that is declared so holds of a date, as a text: GX_SIZE_DATE_ONLY for "date",
// GX_SIZE_TIME_ONLY for "time", 0 for all of it.
int32_t size_of_date_text(std::string_view declaration);
// Of CAST(x AS date), and of "time", "timestamp", "timestamptz" and "datetime", for which SQLite
// would make a number of the year. A kob_type of 0 for any other.
DeclaredType date_of_cast(const SqlExpression& expression);

// What may be the value of a CASE, or of a function that chooses one of its arguments.
Expressions choices(const SqlExpression& expression);
// Does a function give one of its arguments as it is, out of one row or of many?
bool gives_argument(std::string_view function);
// Where several SELECTs come together, the values of each column that all of them have.
std::vector<Expressions> united_columns(const SqlQuery& query);
// The arguments that a function takes for texts, whatever they are.
Expressions texts_for(const SqlExpression& function);

// SQLite complains that there is no such table when it is first asked for one with a column of each
// type. Adds that; false for another complaint.
bool add_stand_ins(sqlite3* database, std::string_view complaint);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_EXPRESSION_TYPES_H_
