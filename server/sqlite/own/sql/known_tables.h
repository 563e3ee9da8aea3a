// What is known of the tables that have dates or UUIDs, so that a statement on others costs a look.
//
// Two files may have tables of one name. So each is known by its schema, too, and a name alone
// means what it means to SQLite: a table of the session, else one of the store, else of what is
// attached.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_KNOWN_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_KNOWN_TABLES_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "own/database/numbers_in_sql.h"
#include "own/database/statement.h"
#include "server/store/session/remembered.h"

namespace kob::store {

class Session;
struct SqlTable;
struct ToldColumn;

// The `size` of a text in a column of "char(3)", where blanks at the end say nothing: they are not
// kept.
inline constexpr int32_t kPadded = 1;
bool is_padded(std::string_view declaration);

struct TablesInSql {
  struct Column {
    std::string name;
    int32_t kob_type = 0, size = 0;
    enum Index { kNone, kBehindOthers, kFirst } index = kNone;
  };
  using Columns = std::vector<Column>;

  int64_t schema = -1, version = -1;  // Results::schema, Database::version_of_tables()
  int64_t temporary = 0;              // Results::temporary_changes
  bool may_change = false;            // by a statement of this session
  std::map<FoundTable, std::shared_ptr<const Columns>> tables;
  // All columns of tables that clients write, and what each of them takes.
  struct Written {
    std::string name;
    int32_t kob_type = 0, size = 0;
    int32_t behind_point = 0;  // of numbers, whose `size` are their digits (numbers_in_sql.h)

    NumberType numbers() const { return {kob_type, size, behind_point}; }
  };
  std::map<FoundTable, std::vector<Written>> written;
  struct Held {
    bool has_amounts = false, has_padded = false;
  };
  std::map<FoundTable, Held> held;  // see has_amounts() and has_padded()
  // What SQLite tells of the columns that names mean, by the question (expression_types.cpp).
  Remembered<std::shared_ptr<const std::vector<ToldColumn>>, 200> told;
  Remembered<std::string, 200> schemas;  // what schema_of() answers
};

// While one of them lives, statements are prepared as they stand: the server asks for what it wants
// to know of a client's.
class AsItStands {
 public:
  explicit AsItStands(Session& s);
  ~AsItStands();
  AsItStands(const AsItStands&) = delete;

 private:
  Session& session_;
};

// Columns that are declared as "uuid" alone hold texts as they come (own/database/columns.cpp).
bool holds_uuids(int32_t type, std::string_view declaration);

// The columns of a table that hold dates or UUIDs, and those of a view that may.
const TablesInSql::Columns& dates_of(Session& s, const FoundTable& table);
// What clients can write into a table: dates, UUIDs, numbers, and texts that dates may become.
const std::vector<TablesInSql::Written>& written_columns(Session& s, const FoundTable& table);
// Has it numbers whose texts have other digits than SQLite gives them, "numeric(12,2)" or "float4"?
// Also where it computes them.
bool has_amounts(Session& s, const FoundTable& table);
// Has it texts whose blanks at the end say nothing?
bool has_padded(Session& s, const FoundTable& table);
// Forgets what may be otherwise by now, before a statement is worded.
void forget_old_tables(Session& s, const Prepared& statement);

// As a statement names it.
FoundTable name_of(const SqlTable& table);
std::string quoted(const FoundTable& table);
// Its columns as they are declared, by their names: those that can be written, or all.
struct DeclaredColumn {
  std::string name, declaration;
};
std::vector<DeclaredColumn> declared_columns(Session& s, const FoundTable& table,
                                             bool with_computed = false);

// Finds 1 where the column holds a text, whatever it is declared for; `alone`: unless there are
// numbers, too. Finds 0 where it holds nothing, so that nobody knows. `table` is in quotes.
std::string question_for_texts(const std::string& table, std::string_view column, bool alone);

// All that SQL can name, in the order in which SQLite looks for a table without one.
std::vector<std::string> schemas_in_order(Session& s);
// The first of them that has a table or view of this name; or empty.
std::string schema_of(Session& s, std::string_view name);

// The server compares what it keeps with numbers.
inline bool is_servers(std::string_view table) {
  return table.starts_with("kob_");
}
inline bool is_sqlites(std::string_view table) {
  return table.starts_with("sqlite_") || table.starts_with("pragma_");
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_KNOWN_TABLES_H_
