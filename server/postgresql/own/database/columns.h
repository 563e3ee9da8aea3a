// Columns (server/store/database/columns.h) as PostgreSQL has them. It says of each value what it
// is (result_column.h), and the declaration of its column needs no look.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_COLUMNS_H_

#include <string>
#include <string_view>

#include "server/store/database/columns.h"

namespace kob::store {

// How a column of rasters is declared, and what type_of() says of it. Others may be so, too: which
// ones have rasters only the server's own tables tell.
inline constexpr char kRasterIds[] = "integer";
inline constexpr int32_t kTypeOfRasterIds = GX_INT32_TYPE;

// Decimals up to here are numbers of 64 bits for clients. Those with more are texts, in which none
// is lost.
inline constexpr int32_t kDigitsInInt64 = 18;

// An OLE date, as clients have it, in microseconds since 2000.
int64_t microseconds_of(double ole_date);

// A text in 16-bit units.
inline std::u16string whole_text(Cell cell) {
  return cell.units();
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_COLUMNS_H_
