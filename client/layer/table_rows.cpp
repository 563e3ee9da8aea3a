/*
 * Finds out whether a table is empty by running one statement and reading the first column of its
 * first row. The statement depends on the database: some forms return no row for an empty table,
 * the general one returns a count of 0, and both mean empty. The number is read through a chain of
 * types, because databases differ in what they return.
 */
#include "client/layer/table_rows.h"

#include <memory>

#include "base/system/dbms.h"
#include "base/system/names.h"

namespace kob {
namespace {

// Gives a row exactly when the table has one; elsewhere their number.
Text question(int32_t dbms, const Text& table) {
  switch (dbms) {
    case kOracle:
      return u"SELECT 1 AS x FROM dual WHERE EXISTS (SELECT 'x' FROM " + table + u")";
    case kSqlServer:
      return u"SELECT TOP 1 1 AS x FROM " + table;
    case kDb2:
    case kDb2Zos:
      return u"SELECT 1 AS x FROM sysibm.sysdummy1 WHERE EXISTS (SELECT 'x' FROM " + table + u")";
    case kPostgresql:
    case kSqlite:
      return u"SELECT 1 AS x WHERE EXISTS (SELECT 'x' FROM " + table + u" LIMIT 1)";
    default:
      return u"SELECT COUNT(*) FROM " + table;
  }
}

}  // namespace

int32_t get_number(GX_STREAM* stream, int64_t* number) {
  *number = 0;
  int32_t status = GX_stream_get_int64(stream, 1, number);  // also of 32 bits and of doubles
  // Only a wrong type leads on to the next attempt; success and any other error end here.
  if (status != GXE_WRONG_COLUMN_TYPE) return status;
  int16_t small = 0;
  status = GX_stream_get_smallint(stream, 1, &small);
  *number = small;
  if (status != GXE_WRONG_COLUMN_TYPE) return status;
  float real = 0;
  status = GX_stream_get_float(stream, 1, &real);
  // 2^63 itself is excluded, as the largest int64_t is 2^63 - 1. Written as a negation, the
  // condition also catches NaN, which fails both comparisons.
  if (!(real >= -0x1p63f && real < 0x1p63f)) return GXE_OVERFLOW_32BIT;
  *number = static_cast<int64_t>(real);
  return status;
}

}  // namespace kob

using namespace kob;

int32_t GXS_table_check_empty(GX_CONNECTION* handle, const WChar* table, int32_t dbms_id,
                              int32_t* is_empty) {
  if (!table || !is_empty) return GXE_NULL_POINTER;
  // The name becomes part of the SQL text, so it is checked before a statement is built from it.
  if (int32_t status = check_identifiers(view(table), dbms_id)) return status;
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(handle, &made)) return status;
  const std::unique_ptr<GX_STREAM, decltype(&GX_stream_free)> stream(made, GX_stream_free);
  int32_t status =
      GX_stream_prepare_sqlW(made, question(dbms_id, as_identifiers(view(table), dbms_id)).c_str());
  if (!status) status = GX_stream_execute(made);
  if (!status) status = GX_stream_fetch(made);
  int64_t number = 0;
  if (!status) status = get_number(made, &number);
  if (status && status != GXE_STREAM_FINISHED) return status;
  *is_empty = status == GXE_STREAM_FINISHED || number == 0;
  return GXE_SUCCESS;
}
