/*
 * Reads one column's type, length, scale and nullability from HANA's catalogue and joins them into
 * SQL text. The names are settled first, then a single row is read, and with_size() adds what the
 * type needs in brackets. The caller's text is written only after all of this has succeeded.
 */
#include "client/table/hana_column_type.h"

#include "base/system/dbms.h"
#include "base/system/format.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/stream/sql_question.h"
#include "kob/connection_names.h"
#include "kob/table.h"

namespace kob {
namespace {

bool is_one_of(TextView type, std::initializer_list<TextView> types) {
  for (const TextView known : types)
    if (equal_ignoring_case(type, known)) return true;
  return false;
}

// Without its length a text of HANA has one character, and without its scale a decimal is a
// floating one, which a scale of 0 would make whole.
Text with_size(const Text& type, int32_t length, int32_t scale) {
  if (is_one_of(type, {u"CHAR", u"NCHAR", u"VARCHAR", u"NVARCHAR", u"ALPHANUM", u"SHORTTEXT",
                       u"BINARY", u"VARBINARY"}))
    return type + format_wide("(%d)", length);
  // DECIMAL with length 10 gives DECIMAL(10,2) for scale 2, DECIMAL(10) for scale 0 and plain
  // DECIMAL for -1.
  if (scale < 0 || !is_one_of(type, {u"DECIMAL", u"NUMERIC"})) return type;
  return type + (scale ? format_wide("(%d,%d)", length, scale) : format_wide("(%d)", length));
}

// NULL becomes -1 and not 0, so that with_size() can tell a missing scale from a scale of 0.
int32_t read_number(GX_STREAM* stream, int16_t column, int32_t* number) {
  const int32_t status = GX_stream_get_integer(stream, column, number);
  if (status == GXE_NULL_VALUE) *number = -1;
  return status == GXE_NULL_VALUE ? GXE_SUCCESS : status;
}

Text catalogue_text(const WChar* name) {
  return as_catalogue_text(NamePart(view(name), kHana), kHana, u"UPPER");
}

}  // namespace

int32_t describe_hana_type(GX_CONNECTION* handle, const WChar* name, const WChar* column,
                           Text* type) {
  // `database` and `no_column` only give the parser room to write; the column comes as a parameter
  // of its own.
  WChar database[129] = u"", owner[1025] = u"", table[160] = u"", no_column[129] = u"";
  if (int32_t status =
          GX_table_parse_qualified_nameW(handle, name, database, owner, table, no_column, 0))
    return status;
  if (!*owner)
    if (int32_t status = GX_connection_get_user_nameW(handle, owner)) return status;
  const Text sql =
      u"SELECT data_type_name, length, scale, is_nullable FROM public.table_columns tc WHERE "
      u"tc.schema_name = " +
      catalogue_text(owner) + u" AND tc.table_name = " + catalogue_text(table) +
      u" AND tc.column_name = " + catalogue_text(column);
  OwnStream stream;
  Text found, is_nullable;
  int32_t length = 0, scale = 0;
  int32_t status = run_question(handle, sql.c_str(), &stream);
  // Each step runs only while the status is 0, so the first failure is the one returned, including
  // the end of the rows when no column matches.
  if (!status) status = GX_stream_fetch(stream.get());
  if (!status) status = read_text(stream.get(), 1, &found);
  if (!status) status = read_number(stream.get(), 2, &length);
  if (!status) status = read_number(stream.get(), 3, &scale);
  if (!status) status = read_text(stream.get(), 4, &is_nullable);
  if (status) return status;
  if (is_one_of(found, {u"ST_GEOMETRY", u"ST_POINT"})) return GXE_WRONG_COLUMN_TYPE;
  *type = with_size(found, length, scale);
  // The catalogue answers in words, so the text FALSE is what means NOT NULL.
  if (equal_ignoring_case(is_nullable, u"FALSE")) *type += u" NOT NULL";
  return GXE_SUCCESS;
}

}  // namespace kob
