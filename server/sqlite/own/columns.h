// Columns as the engine knows them, from what SQLite keeps of them.
//
// Tables that the engine makes declare their types by the engine's names, so that they are found
// again whoever copies the table; other declarations are taken as SQLite's users mean them. Values
// are stored so that SQL can work with them: texts as text, dates as Julian day numbers.
#ifndef KOB_SERVER_SQLITE_OWN_COLUMNS_H_
#define KOB_SERVER_SQLITE_OWN_COLUMNS_H_

#include <string>
#include <string_view>

#include "client/protocol/row_writer.h"
#include "kob/stream.h"
#include "own/result.h"

namespace kob::store {

// How a column of rasters is declared, and what type_of() says of it.
inline constexpr char kRasterIds[] = "raster";
inline constexpr int32_t kTypeOfRasterIds = GX_RASTER_TYPE;

struct DeclaredType {
  int32_t kob_type;
  int32_t size;
  int16_t decimal_digits = 0;
};

// Between OLE dates, which clients have, and Julian day numbers, which SQL works with. Before
// 1899-12-30 the time of an OLE date counts away from zero: -1.25 is 1899-12-29 06:00. For SQL it
// goes on as on any other day.
double julian_of(double ole_date);
double ole_of(double julian_day);

// What a declaration such as "varchar(50)" means. Texts without a size may have 65,535 units, which
// is room that a client can have for each of its columns.
DeclaredType type_of(std::string_view declaration);
// A column that is declared as something else must not become one of shapes by a slip of the pen.
bool can_be_shapes(std::string_view declaration);
// The reverse, for a table that is made. Empty for a type that can't be stored.
std::string declaration_of(const GX_COLUMN_DEF& column);
// The least type that holds a value as well as those of `type`, which is 0 while there was none: of
// columns that are computed.
int32_t common_type(int32_t type, Cell value);
// ... for all that a result has read ahead of its time, or 0.
int32_t type_ahead(const Result& result, int column);

// A UUID as a column of them holds it that is declared so.
std::u16string held_uuid(std::u16string_view uuid, std::string_view declaration);

// Binds a value of a row, for a column that may be declared. It must stay until the statement is
// reset. False for a type that can't be stored. (Without memory the statement fails.)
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

// A text in 16-bit units. Cell::units() lets SQLite convert it, which knows no U+FFFE and U+FFFF.
std::u16string whole_text(Cell cell);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_COLUMNS_H_
