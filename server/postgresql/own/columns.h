// Columns as the engine knows them, from what PostgreSQL says of their types.
#ifndef KOB_SERVER_POSTGRESQL_OWN_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_COLUMNS_H_

#include <string>
#include <string_view>

#include "client/protocol/row_writer.h"
#include "kob/stream.h"
#include "own/result.h"

namespace kob::store {

// How a column of rasters is declared, and what type_of() says of it. Others may be so, too: which
// ones have rasters only the server's own tables tell.
inline constexpr char kRasterIds[] = "integer";
inline constexpr int32_t kTypeOfRasterIds = GX_INT32_TYPE;

struct DeclaredType {
  int32_t kob_type;
  int32_t size;
  int16_t decimal_digits = 0;
};

// What a type such as "varchar(50)" or "int4" means (result_column.h). Texts without a size may
// have 65,535 units, which is room that a client can have for each of its columns.
DeclaredType type_of(std::string_view type);
// The reverse, for a table that is made. Empty for a type that can't be stored.
std::string declaration_of(const GX_COLUMN_DEF& column);
// PostgreSQL tells the type of each column, also of those that are computed.
inline int32_t type_ahead(const Result&, int /* column */) {
  return 0;
}

// An OLE date, as clients have it, in microseconds since 2000. Before 1899-12-30 its time counts
// away from zero: -1.25 is 1899-12-29 06:00.
int64_t microseconds_of(double ole_date);
// Between OLE dates and Julian day numbers, in which the server has moments (archives.h).
double julian_of(double ole_date);
double ole_of(double julian_day);

// A UUID as log files hold it, whatever the declaration of its column.
std::u16string held_uuid(std::u16string_view uuid, std::string_view declaration);

// Binds a value of a row. It must stay until the statement is reset. False for a type that can't be
// stored. (Without memory the statement fails.) PostgreSQL knows how its columns are declared.
bool bind_value(Statement& statement, int place, const GX_COLUMN_DEF& column, const void* value,
                std::string_view declaration = {});

// Binds a text of so many bytes, which must stay, too.
void bind_text(Statement& statement, int place, const void* text, int32_t length);

// Takes a cell of a statement's current row into a column of the row that is sent, as it is or in
// the row's buffer. Large objects are left to the caller. A status when the value is none of the
// column's.
int32_t take_value(Cell cell, int column, GX_STREAM_ROW* row);

// Writes it into a block instead, and gives its indicator; 0 when it has to be taken. For the types
// that RowWriter knows.
uint16_t write_value(Cell cell, const GX_COLUMN_DEF& column, RowWriter& out);

// A text in 16-bit units.
inline std::u16string whole_text(Cell cell) {
  return cell.units();
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_COLUMNS_H_
