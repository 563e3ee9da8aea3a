// SQL that clients give as a part of a statement: conditions, expressions, orders.
//
// Such a piece may hold whatever SQL allows at its place, but must not reach beyond it: no end of a
// parenthesis that others have opened, no second statement, no quote or comment that swallows what
// follows. One that tries becomes a mistake of SQL, with which no statement can be prepared. So
// nobody has to ask whether a piece is sound, and nobody can forget to.
#ifndef KOB_SERVER_STORE_DATABASE_CONDITION_H_
#define KOB_SERVER_STORE_DATABASE_CONDITION_H_

#include <string>
#include <string_view>

namespace kob::store {

class Database;
class Statement;

// An expression, an order, or any other piece, as it can stand within a statement.
std::string piece_of_sql(std::u16string_view text);

// A where clause, which may go on with an order and the like: "n > 1 ORDER BY n LIMIT 9".
class Condition {
 public:
  Condition() = default;  // holds for every row, as an empty text does
  explicit Condition(std::u16string_view text);
  // On entries of the catalogue, where names are the same in capitals and small letters.
  static Condition on_names(std::u16string_view text);

  // One more that must hold, in the server's own SQL.
  Condition& also(std::string_view condition);

  // " WHERE (...)", or nothing. What ends the statement is tail().
  std::string where() const { return sql_.empty() ? "" : " WHERE " + sql_; }
  // "(...)", or nothing.
  const std::string& sql() const { return sql_; }
  // " ORDER BY ...", or nothing.
  const std::string& tail() const { return tail_; }
  // The same for a list that has an order also when nobody asks for one.
  std::string tail_or_order(std::string_view by) const {
    return tail_.empty() ? " ORDER BY " + std::string(by) : tail_;
  }

 private:
  std::string sql_, tail_;
};

// What a clause stands in, where nobody can bind a value for it: with more markers than the
// server's own it is refused like a mistake of SQL. One that writes what the clause says goes by
// run_clause() (server/store/tables/written_clauses.h).
Statement prepare_clause(Database& database, const std::string& sql, int own_markers = 0);
// The same for one that is prepared.
Statement without_markers(Database& database, Statement statement, int own_markers = 0);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_CONDITION_H_
