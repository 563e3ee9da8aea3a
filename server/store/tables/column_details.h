// What the definition of a table says of its columns, besides what a query for them tells.
#ifndef KOB_SERVER_STORE_TABLES_COLUMN_DETAILS_H_
#define KOB_SERVER_STORE_TABLES_COLUMN_DETAILS_H_

#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

struct ColumnDetails {
  std::u16string default_value;  // as SQL
  std::u16string expression;     // by which it is computed
  bool is_unique = false;        // by itself
};
// In the order of the columns. A truth is a number there, as clients have it.
std::vector<ColumnDetails> details_of_columns(Session& s, std::u16string_view table);
// As each database declares them.
std::vector<ColumnDetails> declared_details(Session& s, std::u16string_view table);

// The default of the column at this place as SQL for one of numbers that it becomes. Empty without
// one, and for an expression. GXE_INVALID_COLUMN_VALUE when it is no such number.
int32_t default_as_number(Session& s, std::u16string_view table, int place, int32_t type,
                          std::string* sql);

// An expression that shall be a default, also one that another database has told, as this one has
// it. A status when nobody could have the value.
int32_t fit_default(Session& s, std::string* expression);

struct Key {
  std::u16string name;
  std::vector<std::u16string> columns;  // none for a table without one
};
Key primary_key(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_COLUMN_DETAILS_H_
