// Columns: what the server reports of them, and definitions of dates.
#include "client/table/column_info.h"

#include "base/protocol/registration_record.h"
#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/trace/traced.h"
#include "kob/column.h"

namespace kob {
namespace {

using Column = GX_COLUMNINFO;

using column_flag::Flag;
using enum column_flag::Flag;
using column_flag::kMvlShift;

// The target has to be a live record already: this overwrites one, it doesn't make one. Both are
// checked before the copy, so a refusal leaves the target as it was.
int32_t duplicate(const Column* source, Column* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  *target = *source;
  return GXE_SUCCESS;
}

// There is no status to return, so a record that isn't live is passed over in silence.
void release(Column* column) {
  if (record::is_live(column)) record::release(column);
}

int32_t get_name(const Column* column, WChar* name) {
  if (int32_t status = record::check(column)) return status;
  if (!name) return GXE_NULL_POINTER;
  // The length of the caller's buffer isn't known here. It must have room for 129 units.
  return put({name, 129}, view(column->column_name));
}

int32_t get_table_name(const Column* column, WChar* name) {
  if (int32_t status = record::check(column)) return status;
  if (!name) return GXE_NULL_POINTER;
  // Room for 420 units is required of the caller, as the name is joined from database, owner and
  // table.
  return put({name, 420},
             join_name(view(column->database), view(column->owner), view(column->table_name)));
}

// Two flags give three answers. Without kRowId the column is no row id, whatever kMaintained says.
// With kRowId, kMaintained decides between the engine's ids and the user's.
int32_t get_rowid_type(const Column* column, int32_t* type) {
  if (int32_t status = record::check(column)) return status;
  if (!type) return GXE_NULL_POINTER;
  *type = !(column->flags & kRowId)       ? GX_ROWID_NONE
          : (column->flags & kMaintained) ? GX_ROWID_ENGINE
                                          : GX_ROWID_USER;
  return GXE_SUCCESS;
}

int32_t get_mvlflag(const Column* column, int32_t* flag) {
  if (int32_t status = record::check(column)) return status;
  if (!flag) return GXE_NULL_POINTER;
  *flag = static_cast<int32_t>((column->flags & kMvl) >> kMvlShift);
  return GXE_SUCCESS;
}

// The old value is cleared before the new one is put in, since an OR alone could never turn 1 back
// into 0. Values above 1 are refused, as shifted they would reach into bits beside the flag.
int32_t set_mvlflag(Column* column, uint8_t flag) {
  if (int32_t status = record::check(column)) return status;
  if (flag > 1) return GXE_INVALID_PARAMETER;
  column->flags = (column->flags & ~kMvl) | (int64_t{flag} << kMvlShift);
  return GXE_SUCCESS;
}

// Gives the flag's own bit, not 1, so callers should test for nonzero. A record that isn't live
// gives 0, the same as a flag that is off, because these questions have no way to report a status.
int32_t has(const Column* column, Flag flag) {
  return record::is_live(column) ? static_cast<int32_t>(column->flags & flag) : 0;
}

// Each value of `on` but 0 sets the flag, so 2 or -1 count as yes. The other flags stay.
int32_t set_flag(Column* column, Flag flag, int32_t on) {
  if (int32_t status = record::check(column)) return status;
  column->flags = on ? column->flags | flag : column->flags & ~flag;
  return GXE_SUCCESS;
}

// Types are accepted in two runs of numbers, the plain types and the geometry types. A new type
// outside both has to be added here, or it is refused with GXE_INVALID_PARAMETER.
int32_t set_type(Column* column, int32_t type) {
  if (int32_t status = record::check(column)) return status;
  const bool known = (type >= GX_INT16_TYPE && type <= GX_TIMESTAMP_TZ) ||
                     (type >= GX_POINT_TYPE && type <= GX_GEOMETRY_TYPE);
  return known ? record::set(column, &Column::kob_type, type) : GXE_INVALID_PARAMETER;
}

// Shared by size and decimal digits, with the field passed as a pointer to member. Zero is
// accepted despite the name, and a negative value leaves the field unchanged.
int32_t set_positive(Column* column, int32_t Column::*field, int32_t value) {
  if (int32_t status = record::check(column)) return status;
  return value < 0 ? GXE_INVALID_PARAMETER : record::set(column, field, value);
}

// What a date column holds is told by its size.
int32_t set_date_size(GX_COLUMN_DEF* column, int32_t size, int32_t on) {
  if (!column) return GXE_NULL_POINTER;
  if (on < 0 || on > 1) return GXE_INVALID_PARAMETER;
  // Since one size field holds both meanings, setting one takes the other's place: a column made
  // date-only and then time-only is time-only.
  if (on) {
    column->kob_type = GX_DATE_TYPE;
    column->size = size;
  } else if (column->size == size) {  // callers clear the flag of texts too, which keep their size
    // Only the meaning that is being cleared goes away. Clearing time-only on a date-only column
    // changes nothing, as the sizes differ. The type stays GX_DATE_TYPE, so what is left is a date
    // column without either restriction.
    column->size = 0;
  }
  return GXE_SUCCESS;
}

// Both type and size must match, since a text column may happen to have the same size. A null
// column gives the status GXE_NULL_POINTER and not 0.
int32_t has_date_size(const GX_COLUMN_DEF* column, int32_t size) {
  if (!column) return GXE_NULL_POINTER;
  return column->kob_type == GX_DATE_TYPE && column->size == size;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_column_info_ok(const GX_COLUMNINFO* column) {
  return record::check(column);
}
// For records that callers hold themselves instead of getting them from GX_columninfo_create().
// The functions here check for the tag and refuse a record without it.
int32_t GXS_initialize_columninfo(GX_COLUMNINFO* column) {
  record::set_tag(column);
  return GXE_SUCCESS;
}

int32_t GX_column_def_set_date_only(GX_COLUMN_DEF* column_def, int32_t is_date_only) {
  return TRACED(set_date_size(column_def, GX_SIZE_DATE_ONLY, is_date_only), ADR(column_def),
                IN(is_date_only));
}
int32_t GX_column_def_set_time_only(GX_COLUMN_DEF* column_def, int32_t is_time_only) {
  return TRACED(set_date_size(column_def, GX_SIZE_TIME_ONLY, is_time_only), ADR(column_def),
                IN(is_time_only));
}
int32_t GX_column_def_is_date_only(const GX_COLUMN_DEF* column_def) {
  return TRACED(has_date_size(column_def, GX_SIZE_DATE_ONLY), ADR(column_def));
}
int32_t GX_column_def_is_time_only(const GX_COLUMN_DEF* column_def) {
  return TRACED(has_date_size(column_def, GX_SIZE_TIME_ONLY), ADR(column_def));
}

int32_t GX_columninfo_create(GX_COLUMNINFO** column) {
  return TRACED(record::create(column, GXE_OUT_OF_SERVER_MEMORY), NEW(column));
}
int32_t GX_columninfo_duplicate(const GX_COLUMNINFO* src_columninfo,
                                GX_COLUMNINFO* tgt_columninfo) {
  return TRACED(duplicate(src_columninfo, tgt_columninfo), IN(src_columninfo), OUT(tgt_columninfo));
}
void GX_columninfo_free(GX_COLUMNINFO* column) {
  TRACED(release(column), ADR(column));
}

int32_t GX_columninfo_get_nameW(const GX_COLUMNINFO* column, WChar* name) {
  return TRACED(get_name(column, name), ADR(column), OUT(name));
}
int32_t GX_columninfo_get_name(const GX_COLUMNINFO* column, char* name) {
  // The 129 is the size get_name() assumes for its output, so the two have to change together.
  return call_narrow<129>(name, [&](WChar* wide) { return GX_columninfo_get_nameW(column, wide); });
}
int32_t GX_columninfo_get_table_nameW(const GX_COLUMNINFO* column, WChar* table_name) {
  return TRACED(get_table_name(column, table_name), ADR(column), OUT(table_name));
}
int32_t GX_columninfo_get_table_name(const GX_COLUMNINFO* column, char* table_name) {
  // Must stay equal to the 420 in get_table_name(), which writes into this wide buffer without
  // knowing its real size.
  return call_narrow<420>(table_name,
                          [&](WChar* wide) { return GX_columninfo_get_table_nameW(column, wide); });
}
int32_t GX_columninfo_get_descriptionW(const GX_COLUMNINFO* column, WChar* description) {
  return TRACED(record::get(column, &Column::description, description), ADR(column),
                OUT(description));
}
int32_t GX_columninfo_get_description(const GX_COLUMNINFO* column, char* description) {
  // 64 characters and the terminator, which agrees with the limit in
  // GX_columninfo_set_description().
  return call_narrow<65>(description,
                         [&](WChar* wide) { return GX_columninfo_get_descriptionW(column, wide); });
}

int32_t GX_columninfo_get_type(const GX_COLUMNINFO* column, int32_t* type) {
  return TRACED(record::get(column, &Column::kob_type, type), ADR(column), OUT(type));
}
int32_t GX_columninfo_get_size(const GX_COLUMNINFO* column, int32_t* size) {
  return TRACED(record::get(column, &Column::size, size), ADR(column), OUT(size));
}
int32_t GX_columninfo_get_decimal_digits(const GX_COLUMNINFO* column, int32_t* decimal_digits) {
  return TRACED(record::get(column, &Column::decimal_digits, decimal_digits), ADR(column),
                OUT(decimal_digits));
}
int32_t GX_columninfo_get_object_id(const GX_COLUMNINFO* column, int32_t* object_id) {
  return TRACED(record::get(column, &Column::object_id, object_id), ADR(column), OUT(object_id));
}
int32_t GX_columninfo_get_rowid_type(const GX_COLUMNINFO* column, int32_t* rowid_type) {
  return TRACED(get_rowid_type(column, rowid_type), ADR(column), OUT(rowid_type));
}
int32_t GX_columninfo_get_mvlflag(const GX_COLUMNINFO* column, uint8_t* mvlflag) {
  int32_t number = 0;  // the trace shows numbers, and a byte would be a character
  // A null output is passed on as null, so that get_mvlflag() refuses it and the refusal appears
  // in the trace.
  int32_t* const flag = mvlflag ? &number : nullptr;
  const int32_t status = TRACED(get_mvlflag(column, flag), ADR(column), OUT(flag).as("mvlflag"));
  // Reached only with a status of success, which a null `mvlflag` can't have, so the pointer needs
  // no test of its own.
  if (!status) *mvlflag = static_cast<uint8_t>(number);
  return status;
}

int32_t GX_columninfo_allows_nulls(const GX_COLUMNINFO* column) {
  // The result is the bit of kNulls or 0, so compare it with 0 and not with 1.
  return TRACED(has(column, kNulls), ADR(column));
}
int32_t GX_columninfo_is_date_only(const GX_COLUMNINFO* column) {
  return TRACED(has(column, kDateOnly), ADR(column));
}
int32_t GX_columninfo_is_time_only(const GX_COLUMNINFO* column) {
  return TRACED(has(column, kTimeOnly), ADR(column));
}
int32_t GX_columninfo_has_mvlflag(const GX_COLUMNINFO* column) {
  // Unlike its neighbours this gives exactly 1 or 0. The value of the flag itself comes from
  // GX_columninfo_get_mvlflag().
  return TRACED(int32_t{has(column, kMvl) != 0}, ADR(column));
}

int32_t GX_columninfo_set_type(GX_COLUMNINFO* column, int32_t type) {
  return TRACED(set_type(column, type), ADR(column), IN(type));
}
int32_t GX_columninfo_set_size(GX_COLUMNINFO* column, int32_t size) {
  return TRACED(set_positive(column, &Column::size, size), ADR(column), IN(size));
}
int32_t GX_columninfo_set_decimal_digits(GX_COLUMNINFO* column, int32_t decimal_digits) {
  return TRACED(set_positive(column, &Column::decimal_digits, decimal_digits), ADR(column),
                IN(decimal_digits));
}
int32_t GX_columninfo_set_descriptionW(GX_COLUMNINFO* column, const WChar* description) {
  return TRACED(record::set(column, &Column::description, description), ADR(column),
                IN(description));
}
int32_t GX_columninfo_set_description(GX_COLUMNINFO* column, const char* description) {
  // Refused before the conversion, so this failure leaves no line in the trace, which only the
  // wide function writes.
  if (!description) return GXE_NULL_POINTER;
  return call_wide(GX_columninfo_set_descriptionW, column, NarrowText{description, 64});
}
int32_t GX_columninfo_set_allows_nulls(GX_COLUMNINFO* column, int32_t allows_nulls) {
  // The trace has the name without the final "s", so whoever searches a trace for this call has to
  // look for that spelling.
  return TRACED_AS("GX_columninfo_set_allows_null", set_flag(column, kNulls, allows_nulls),
                   ADR(column), IN(allows_nulls));
}
int32_t GX_columninfo_set_date_only(GX_COLUMNINFO* column, int32_t date_only) {
  // Changes this flag alone. Unlike the sizes of GX_COLUMN_DEF, date-only and time-only are
  // separate bits here, and setting one doesn't clear the other.
  return TRACED(set_flag(column, kDateOnly, date_only), ADR(column), IN(date_only));
}
int32_t GX_columninfo_set_time_only(GX_COLUMNINFO* column, int32_t time_only) {
  return TRACED(set_flag(column, kTimeOnly, time_only), ADR(column), IN(time_only));
}
int32_t GX_columninfo_set_mvlflag(GX_COLUMNINFO* column, uint8_t mvlflag) {
  // Widened so that the trace shows a number. The byte itself goes on to set_mvlflag(), which
  // refuses 2 and above.
  const int32_t flag = mvlflag;
  return TRACED(set_mvlflag(column, mvlflag), ADR(column), IN(flag).as("mvlflag"));
}
