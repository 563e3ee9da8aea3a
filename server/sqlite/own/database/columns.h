// Columns (server/store/database/columns.h) as SQLite has them.
//
// Tables that the engine makes declare their types by the engine's names, so that they are found
// again whoever copies the table; other declarations are taken as SQLite's users mean them. Values
// are stored so that SQL can work with them: texts as text, dates as Julian day numbers.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_COLUMNS_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_COLUMNS_H_

#include <string>
#include <string_view>

#include "server/store/database/columns.h"
#include "server/store/database/text_values.h"

namespace kob::store {

// How a column of rasters is declared, and what type_of() says of it.
inline constexpr char kRasterIds[] = "raster";
inline constexpr int32_t kTypeOfRasterIds = GX_RASTER_TYPE;

// "numeric(12, 2)" means in PostgreSQL that numbers are rounded to two digits behind the point, and
// have ten before it. So columns that clients declare have another name in a file, by which SQLite
// divides them as fractions, too: "numeric real(12, 2)" and, of whole numbers, "numeric int(18)".
// What other programs have declared as "numeric(12, 2)" holds whatever it is given.
bool is_rounded(std::string_view declaration);
// Is it "numeric", whoever has declared it?
bool is_numeric(std::string_view declaration);
// That name for what a client writes; empty for what needs no other.
std::string rounded_type(std::string_view type);

// Does a declaration say a type that the library knows? "IMAGE" and "MONEY" don't, and those of
// dates mean texts of them.
bool tells_type(std::string_view declaration);

// Does SQLite make texts of numbers that are written into such a column?
bool makes_texts(std::string_view declaration);

// A column that is declared as something else must not become one of shapes by a slip of the pen.
bool can_be_shapes(std::string_view declaration);
// The least type that holds a value as well as those of `type`, which is 0 while there was none: of
// columns that nobody has declared.
int32_t common_type(int32_t type, Cell value);

uint16_t write_other_value(Cell cell, const GX_COLUMN_DEF& column, RowWriter& out);
// Most values are texts and numbers of 32 bits. Tables are read by the million of them, and a call
// for each takes longer than to write it.
inline uint16_t write_value(Cell cell, const GX_COLUMN_DEF& column, RowWriter& out) {
  const int type = cell.type();
  if (type == SQLITE_NULL) return GX_VALUE_NULL;
  if (type == SQLITE_INTEGER && column.kob_type == GX_INT32_TYPE && out.left() >= 4) {
    const int64_t number = cell.number();
    if (number != static_cast<int32_t>(number)) return kUnfitValue;
    out.number(static_cast<int32_t>(number));
    return GX_VALUE_PRESENT;
  }
  const bool is_text = column.kob_type == GX_STRING_TYPE || column.kob_type == GX_NSTRING_TYPE;
  if (type == SQLITE_TEXT && is_text) {
    const unsigned char* text = sqlite3_value_text(cell.get());
    const int length = sqlite3_value_bytes(cell.get());
    if (text && put_ascii(text, static_cast<size_t>(length), out)) return GX_VALUE_PRESENT;
  }
  return write_other_value(cell, column, out);
}

// A text in 16-bit units. Cell::units() lets SQLite convert it, which knows no U+FFFE and U+FFFF.
std::u16string whole_text(Cell cell);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_COLUMNS_H_
