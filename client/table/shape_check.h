// The check of all shapes of a table, and how repaired ones get back into it.
#ifndef KOB_CLIENT_TABLE_SHAPE_CHECK_H_
#define KOB_CLIENT_TABLE_SHAPE_CHECK_H_

#include "base/system/text.h"
#include "kob/connection.h"
#include "kob/shape_check.h"

namespace kob {

// A table whose shapes are checked, and the column by which its rows are found again.
struct CheckedTable {
  GX_CONNECTION* handle = nullptr;
  int32_t dbms = 0;
  Text table, shape_column, id_column;  // their names
  Text table_sql, shape_sql, id_sql;    // as SQL takes them
  int32_t spatial_type = 0;             // of the DBMS
  int32_t id_type = 0;                  // 0: there is none that could be used
  int32_t srid = 0, dimensions = 0;

  bool has_text_ids() const;
};

// GXE_NO_ROW_ID_OR_SHAPE for a table without a shape column or a way to find its rows again.
int32_t describe_checked_table(GX_CONNECTION* handle, const WChar* table, CheckedTable* checked);

// The id of a row as a value of SQL.
Text id_as_sql(const CheckedTable& table, int64_t row_id, TextView text_id);

// The first column of the first row. `error` gets what the DBMS said of a failure.
int32_t ask_text(const CheckedTable& table, const WChar* sql, Text* answer, GX_ERROR* error);
// Where PostgreSQL has its geometry type, as SQL takes it. GXE_NO_POSTGIS_GEOMETRY without one.
int32_t find_geometry_schema(const CheckedTable& table, Text* schema, GX_ERROR* error);

// Stores the repaired shapes. What becomes of each is told in its entry; the first failure is the
// result, and the others are stored all the same. `error` gets what the DBMS said of it.
int32_t store_repaired(const CheckedTable& table, GX_SHAPESCHECKREPAIRSUMMARY* summary,
                       GX_ERROR* error);

}  // namespace kob

// `repair` 1: faulty shapes are repaired as well. The summary is there when the check came to its
// end, also when the result is a failure.
GX_API int32_t GXS_table_check_shapes(GX_CONNECTION* connection, const WChar* table, int32_t repair,
                                      GX_SHAPESCHECKREPAIRSUMMARY** summary);
GX_API int32_t GXS_table_repair_shape_sql(GX_CONNECTION* connection, const WChar* table,
                                          GX_SHAPESCHECKREPAIRSUMMARY* summary);

#endif  // KOB_CLIENT_TABLE_SHAPE_CHECK_H_
