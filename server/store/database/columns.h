// Columns and their values as the engine knows them, from what a database keeps. Each has its own
// types (own/database/columns.h).
#ifndef KOB_SERVER_STORE_DATABASE_COLUMNS_H_
#define KOB_SERVER_STORE_DATABASE_COLUMNS_H_

#include <optional>
#include <string>
#include <string_view>

#include "base/protocol/row_writer.h"
#include "kob/stream.h"
#include "own/database/result.h"

namespace kob::store {

struct DeclaredType {
  int32_t kob_type;
  int32_t size;
  int16_t decimal_digits = 0;
  bool operator==(const DeclaredType&) const = default;
};

// What the declaration of a column means, such as "varchar(50)". Texts without a size may have
// 65,535 units, which is room that a client can have for each of its columns.
DeclaredType type_of(std::string_view declaration);
// The reverse, for a table that is made. Empty for a type that can't be stored.
std::string declaration_of(const GX_COLUMN_DEF& column);

// Between OLE dates, which clients have, and Julian day numbers, in which the server has moments.
// Before 1899-12-30 the time of an OLE date counts away from zero: -1.25 is 1899-12-29 06:00.
// Julian days go on as on any other day.
double julian_of(double ole_date);
double ole_of(double julian_day);

// The default of a column of dates is "2020-05-01 12:30:00" for clients, or a word such as
// CURRENT_DATE. As SQL that gives what rows hold; nothing for a text that is no date. And back.
std::optional<std::string> held_default(std::u16string_view date, int32_t size);
std::optional<std::u16string> told_default(std::u16string_view sql, int32_t size);

// A UUID as a column holds it that is declared so.
std::u16string held_uuid(std::u16string_view uuid, std::string_view declaration);

inline std::string_view bytes_of(const GX_BLOB_INFO& object) {
  return {object.blob_buffer, static_cast<size_t>(object.blob_length)};
}

// Binds a value of a row, for a column that may be declared. It must stay until the statement is
// reset. GXE_INVALID_COLUMN_TYPE for a type that can't be stored, GXE_INVALID_DATE for a moment
// that the database doesn't know. (Without memory the statement fails.)
int32_t bind_value(Statement& statement, int place, const GX_COLUMN_DEF& column, const void* value,
                   std::string_view declaration = {});

// What a changed row gets for a marker: a column whose numbers have more digits than clients see
// keeps them all when one comes back as it was read.
std::string changed_value(std::string_view declaration, const std::string& column,
                          const std::string& marker);

// Binds a text of so many bytes, which must stay, too.
void bind_text(Statement& statement, int place, const void* text, int32_t length);

// Takes a cell of a statement's current row into a column of the row that is sent, as it is or in
// the row's buffer. Large objects are left to the caller. A status when the value is none of the
// column's.
int32_t take_value(Cell cell, int column, GX_STREAM_ROW* row);

// Writes it into a block instead, and gives its indicator; 0 when it has to be taken. For the types
// that RowWriter knows.
uint16_t write_value(Cell cell, const GX_COLUMN_DEF& column, RowWriter& out);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_COLUMNS_H_
