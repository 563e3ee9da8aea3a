// How columns are declared that clients describe.
#ifndef KOB_SERVER_STORE_TABLES_DECLARED_COLUMNS_H_
#define KOB_SERVER_STORE_TABLES_DECLARED_COLUMNS_H_

#include <optional>
#include <string>

#include "kob/column.h"
#include "server/store/database/numbers.h"
#include "server/store/session/session.h"

namespace kob::store {

// As clients have the empty text for a default: an empty one means that there is none.
constexpr std::u16string_view kEmptyText = u"''";

bool is_text(int32_t type);  // also a large one
bool has_same_digits(const GX_COLUMN_DEF& a, const GX_COLUMN_DEF& b);

// A default as SQL. It is a value, never SQL itself, but for the words that stand for the time.
// Nothing for a text that is no number where one is needed.
std::optional<std::string> default_literal(int32_t type, std::u16string_view value);
// " DEFAULT ...", or nothing. A status, with its reason, for one that the column can't have.
int32_t default_sql(Session& s, const GX_COLUMN_METADATA& column, std::string* sql);
// What stands behind the name of a new column. A status for what no column can be.
int32_t declare(Session& s, const GX_COLUMN_METADATA& column, std::string* declaration);

// For a date with one half alone.
int32_t size_of_date(bool date_only, bool time_only);
GX_COLUMN_DEF definition_of(const GX_COLUMN_METADATA& column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_DECLARED_COLUMNS_H_
