// How columns are declared that clients describe.
#ifndef KOB_SERVER_STORE_TABLES_DECLARED_COLUMNS_H_
#define KOB_SERVER_STORE_TABLES_DECLARED_COLUMNS_H_

#include <optional>
#include <string>

#include "kob/column.h"

namespace kob::store {

bool is_number(int32_t type);
bool is_text(int32_t type);  // also a large one
bool has_same_digits(const GX_COLUMN_DEF& a, const GX_COLUMN_DEF& b);

// A default as SQL. It is a value, never SQL itself, but for the words that stand for the time.
// Nothing for a text that is no number where one is needed.
std::optional<std::string> default_literal(int32_t type, std::u16string_view value);
// " DEFAULT ...", or nothing.
int32_t default_sql(const GX_COLUMN_METADATA& column, std::string* sql);
// What stands behind the name of a new column. A status for what no column can be.
int32_t declare(const GX_COLUMN_METADATA& column, std::string* declaration);

// For a date with one half alone.
int32_t size_of_date(bool date_only, bool time_only);
GX_COLUMN_DEF definition_of(const GX_COLUMN_METADATA& column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_DECLARED_COLUMNS_H_
