// The extended description of a column, with which columns are made and changed.
#include "client/table/column_metadata.h"

#include <algorithm>
#include <cstdlib>

#include "base/protocol/column_record.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/trace/traced.h"
#include "kob/layer.h"

namespace kob {
namespace {

using Column = GX_COLUMN_METADATA;

// Bits of the word that tells more of the type: for shapes what they can be, for dates their half.
using enum column_modifier::Modifier;
// kShapeTypes is what get_shape_types lets through; kShapeBits is what set_shape_types accepts and
// replaces. A new shape bit has to be added here, or the setter refuses it as foreign.
enum ShapeBits : int32_t {
  kSingleShapes = 0x1f,
  kShapeTypes = kSingleShapes | GX_MULTIPART_TYPE_MASK,
  kShapeBits = kShapeTypes | GX_3D_MASK | GX_MEASURE_MASK,
};
// This is a whole value and not a set of bits. It is therefore compared for equality, and
// set_default leaves the word alone when it finds it, as clearing one bit would make it another
// number.
constexpr int32_t kIdentity = -997;  // in its place, for an identity column of Oracle 12c

// The text that it had goes, also when there is no memory for the new one.
int32_t set_default_text(Column* column, const WChar* text) {
  // Copied before the old text is freed, so that the text passed in may be the column's own
  // default.
  WChar* copy = text ? GXS_wstrdup(text) : nullptr;
  std::free(column->default_value);
  column->default_value = copy;
  // A null text is no failure: it leaves the column without a default. Only a text whose copy
  // could not be made counts as lack of memory.
  return text && !copy ? GXE_OUT_OF_MEMORY : GXE_SUCCESS;
}

int32_t duplicate(const Column* source, Column* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  // A column copied onto itself needs no work, but the checks come first, so a bad record is
  // reported even then.
  return source == target ? GXE_SUCCESS : copy_column(*source, target);
}

void release(Column* column) {
  // A record that is not live is left untouched. For a live one the default goes first, while the
  // record that holds its pointer is still whole.
  if (!record::is_live(column)) return;
  std::free(column->default_value);
  record::release(column);
}

int32_t get_name(const Column* column, WChar* name) {
  if (int32_t status = record::check(column)) return status;
  if (!name) return GXE_NULL_POINTER;
  // The caller's buffer must have room for 129 units: the 128 that set_name allows at most, and
  // the terminator.
  return put({name, 129}, view(column->column_name));
}

int32_t get_shape_types(const Column* column, int32_t* types) {
  // The whole word arrives in the output first and is then cut down to the kinds of shape. A
  // stored 0x10002 comes out as 0x2, since the 3D bit has its own question in
  // GX_column_metadata_is_3D.
  if (int32_t status = record::get(column, &Column::shape_types, types)) return status;
  *types &= kShapeTypes;
  return GXE_SUCCESS;
}

int32_t get_original_type(const Column* column, int32_t* type) {
  // An original type of 0 means that none was noted, and the present type answers instead.
  // Liveness is asked first so that the field is not read from a bad record; record::get then
  // reports the error for it.
  const auto field = record::is_live(column) && column->original_kob_type
                         ? &Column::original_kob_type
                         : &Column::kob_type;
  return record::get(column, field, type);
}

int32_t get_precision(const Column* column, int32_t* is_fixed, int32_t* precision,
                      int32_t* decimal_digits) {
  if (int32_t status = record::check(column)) return status;
  // All three outputs are required, and they are looked at before the first is written, so a
  // failed call changes none of them.
  if (!is_fixed || !precision || !decimal_digits) return GXE_NULL_POINTER;
  *is_fixed = column->is_fixed_precision;
  *precision = column->precision;
  *decimal_digits = column->decimal_digits;
  return GXE_SUCCESS;
}

int32_t get_identity(const Column* column, int32_t* is_identity) {
  // The output first holds auto_incrementing and is then narrowed to 0 or 1. An ordinary
  // auto-incrementing column gives 0, because its word is not kIdentity. Reading shape_types
  // afterwards is sound as record::get has already checked the record.
  if (int32_t status = record::get(column, &Column::auto_incrementing, is_identity)) return status;
  *is_identity = *is_identity && column->shape_types == kIdentity;
  return GXE_SUCCESS;
}

int32_t get_grid_size(const Column* column, double* sizes) {
  if (int32_t status = record::check(column)) return status;
  if (!sizes) return GXE_NULL_POINTER;
  if (column->kob_type != GX_SHAPE_TYPE) return GXE_WRONG_COLUMN_TYPE;
  // A shape column without grids succeeds with zeros, even if sizes were set. With {1, 2, 3}
  // stored, spatial type 4 gives 0, 0, 0 and type 5 gives 1, 2, 3.
  for (int i = 0; i < 3; ++i) sizes[i] = has_grids(*column) ? column->grid_sizes[i] : 0;
  return GXE_SUCCESS;
}

// An empty text counts as no default. The text handed out is a copy that the caller owns and gives
// back through GX_column_metadata_free_default_valueW.
int32_t get_default(const Column* column, int32_t* has_default, int32_t* is_virtual, WChar** text) {
  if (int32_t status = record::check(column)) return status;
  if (!has_default || !is_virtual || !text) return GXE_NULL_POINTER;
  *is_virtual = column->is_virtual_column;
  *has_default = !view(column->default_value).empty();
  // is_virtual has been answered by now, but text is not written here. Callers must look at
  // has_default before they use or free the text.
  if (!*has_default) return GXE_SUCCESS;
  *text = GXS_wstrdup(column->default_value);
  return *text ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t get_default_narrow(const Column* column, int32_t* has_default, int32_t* is_virtual,
                           char** text) {
  // Needed although get_default checks its outputs too: it is given the address of wide, so it
  // could not notice that text is null.
  if (!has_default || !is_virtual || !text) return GXE_NULL_POINTER;
  WChar* wide = nullptr;
  if (int32_t status =
          GX_column_metadata_get_default_valueW(column, has_default, is_virtual, &wide))
    return status;
  // wide is still null here, so there is nothing to free.
  if (!*has_default) return GXE_SUCCESS;
  const auto converted = narrow(view(wide));
  // Freed before the outcome of the conversion is looked at, so that a failure does not leak the
  // wide copy.
  GX_column_metadata_free_default_valueW(wide);
  if (!converted) return GXE_CODEPAGE_CONVERSION;
  *text = strdup(converted->c_str());
  return *text ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t set_default(Column* column, int32_t is_virtual, const WChar* text) {
  if (int32_t status = record::check(column)) return status;
  // set_default_text would take null as a wish to drop the default. Callers of this function get
  // an error instead and pass an empty text for that.
  if (!text) return GXE_NULL_POINTER;
  // This and the bit cleared below stay changed even if copying the text then runs out of memory.
  column->is_virtual_column = is_virtual;
  // The new text is not marked as SQL, whatever the old one was. The word of an identity column is
  // spared, or get_identity would no longer know it.
  if (column->shape_types != kIdentity) column->shape_types &= ~kDefaultIsSql;
  return set_default_text(column, text);
}

// --- Answers without a status ---

int32_t flag(const Column* column, int32_t Column::*field) {
  // The field is returned as it is, with no room for a status, so a bad record looks the same as a
  // plain 0.
  return record::is_live(column) ? column->*field : 0;
}

int32_t supports_grids(const Column* column) {
  return record::is_live(column) && has_grids(*column);
}

// Answer and status share one number: 0 or 1 for a live record, otherwise the code of the failed
// check. Callers must not take every nonzero result for a yes.
int32_t has(const Column* column, int32_t modifier) {
  if (int32_t status = record::check(column)) return status;
  return (column->shape_types & modifier) != 0;
}

int32_t is_date_with(const Column* column, int32_t modifier) {
  const int32_t answer = has(column, modifier);
  // Only a yes is corrected, so that an error code passes through. The type has to be asked
  // because the word is shared: a date bit may still be set in a column that has since become a
  // shape.
  return answer == 1 && column->kob_type != GX_DATE_TYPE ? 0 : answer;
}

// --- Setters ---

int32_t set_name(Column* column, const WChar* name) {
  constexpr size_t kLongest = 128;
  if (int32_t status = record::check(column)) return status;
  if (!name) return GXE_NULL_POINTER;
  // 128 units pass and 129 do not. A refused name leaves the old one in place, since nothing has
  // been written yet.
  if (is_blank(name) || view(name).size() > kLongest) return GXE_INVALID_PARAMETER;
  return put(column->column_name, view(name));
}

int32_t set_type(Column* column, int32_t type) {
  if (int32_t status = record::check(column)) return status;
  // Asked before the range, so that rasters get an error of their own wherever their number lies.
  if (type == GX_RASTER_TYPE) return GXE_TYPE_NEEDS_SYSTEM_TABLES;
  if (type < GX_INT16_TYPE || type > GX_TIMESTAMP_TZ) return GXE_INVALID_PARAMETER;
  // Only the type changes. Bits in shape_types from the former type stay, which is why
  // is_date_with looks at the type as well.
  return record::set(column, &Column::kob_type, type);
}

int32_t set_spatial_type(Column* column, int32_t type) {
  constexpr int32_t kNotUsed = 9, kLast = 19;
  if (int32_t status = record::check(column)) return status;
  // 0 to 19 pass except for the gap at 9, so -1, 9 and 20 are refused.
  if (type < 0 || type > kLast || type == kNotUsed) return GXE_INVALID_PARAMETER;
  return record::set(column, &Column::gx_spatial_type, type);
}

int32_t set_shape_types(Column* column, int32_t types) {
  if (int32_t status = record::check(column)) return status;
  // Two demands: no bit outside kShapeBits, and at least one single shape. 0x10002 passes, while
  // 0x10000 fails because it names the 3D bit without any shape.
  if ((types & ~kShapeBits) || !(types & kSingleShapes)) return GXE_INVALID_ENTITY_MASK;
  // The shape bits are replaced and not added to: after 0x10002, a call with 0x2 also takes away
  // 3D. Bits outside kShapeBits survive.
  column->shape_types = (column->shape_types & ~kShapeBits) | types;
  return GXE_SUCCESS;
}

int32_t set_modifier(Column* column, int32_t modifier, int32_t on) {
  if (int32_t status = record::check(column)) return status;
  // Other numbers are refused and not read as yes, so 2 is an error and changes nothing.
  if (on < 0 || on > 1) return GXE_INVALID_PARAMETER;
  column->shape_types = on ? column->shape_types | modifier : column->shape_types & ~modifier;
  return GXE_SUCCESS;
}

int32_t set_date_modifier(Column* column, int32_t modifier, int32_t on) {
  // The type must be set to date before its modifiers. A record that is not live skips this test,
  // and set_modifier then reports what is wrong with the record instead of a wrong parameter.
  if (record::is_live(column) && column->kob_type != GX_DATE_TYPE) return GXE_INVALID_PARAMETER;
  return set_modifier(column, modifier, on);
}

int32_t set_auto_increment(Column* column, int32_t on) {
  if (int32_t status = record::set(column, &Column::auto_incrementing, on)) return status;
  // This goes one way: switching off leaves is_read_only as it is, so after a 1 and then a 0 the
  // column is still read-only.
  if (on) column->is_read_only = 1;
  return GXE_SUCCESS;
}

int32_t set_precision(Column* column, int32_t is_fixed, int32_t precision, int32_t decimal_digits) {
  if (int32_t status = record::check(column)) return status;
  column->is_fixed_precision = is_fixed;
  column->precision = precision;
  column->decimal_digits = decimal_digits;
  return GXE_SUCCESS;
}

int32_t set_grid_size(Column* column, const double* sizes) {
  if (int32_t status = record::check(column)) return status;
  // The type is not asked here, so sizes may be set before the column becomes a shape.
  // get_grid_size decides later whether they are shown.
  if (!sizes) return GXE_NULL_POINTER;
  std::copy_n(sizes, 3, column->grid_sizes);
  return GXE_SUCCESS;
}

}  // namespace

bool has_grids(const Column& column) {
  constexpr int32_t kOracleGeometry = 3, kDb2Geometry = 5;
  // The spatial type counts only for shapes. A column of another type has no grids even if its
  // spatial type is 3 or 5.
  return column.kob_type == GX_SHAPE_TYPE &&
         (column.gx_spatial_type == kOracleGeometry || column.gx_spatial_type == kDb2Geometry);
}

int32_t copy_column(const Column& source, Column* target) {
  // Copied aside first, so that the two fields which stay with the target can be put back before
  // it is overwritten. Were the source's pointer to reach the target, both records would free the
  // same text.
  Column copy = source;
  copy.default_value = target->default_value;
  // A fresh target has none noted, so it later answers with the type it was given, even if the
  // source had another original type.
  copy.original_kob_type = target->original_kob_type;
  *target = copy;
  // Must come last: it frees the target's old text, whose pointer was kept above for this. If
  // memory runs out, the target has the source's other values but no default.
  return set_default_text(target, source.default_value);
}

}  // namespace kob

using namespace kob;

int32_t GX_column_metadata_create(GX_COLUMN_METADATA** column_md) {
  return TRACED(record::create(column_md, GXE_OUT_OF_SERVER_MEMORY), NEW(column_md));
}
int32_t GX_column_metadata_duplicate(const GX_COLUMN_METADATA* src_column_md,
                                     GX_COLUMN_METADATA* tgt_column_md) {
  return TRACED(duplicate(src_column_md, tgt_column_md), IN(src_column_md), OUT(tgt_column_md));
}
void GX_column_metadata_free(GX_COLUMN_METADATA* column_md) {
  TRACED(release(column_md), ADR(column_md));
}
void GX_column_metadata_free_default_valueW(WChar* def_val) {
  TRACED(std::free(def_val), ADR(def_val));
}
void GX_column_metadata_free_default_value(char* def_val) {
  // Takes what get_default_narrow got from strdup. As with free itself, null is allowed.
  std::free(def_val);
}

int32_t GX_column_metadata_get_nameW(const GX_COLUMN_METADATA* column, WChar* column_name) {
  return TRACED(get_name(column, column_name), ADR(column), OUT(column_name));
}
int32_t GX_column_metadata_get_name(const GX_COLUMN_METADATA* column, char* column_name) {
  // 129 has to match the size that get_name assumes for its buffer.
  return call_narrow<129>(column_name,
                          [&](WChar* wide) { return GX_column_metadata_get_nameW(column, wide); });
}
int32_t GX_column_metadata_get_type(const GX_COLUMN_METADATA* column_md, int32_t* gx_type) {
  return TRACED(record::get(column_md, &Column::kob_type, gx_type), ADR(column_md), OUT(gx_type));
}
int32_t GX_column_metadata_get_original_type(const GX_COLUMN_METADATA* column_md,
                                             int32_t* original_kob_type) {
  return TRACED(get_original_type(column_md, original_kob_type), ADR(column_md),
                OUT(original_kob_type));
}
int32_t GX_column_metadata_get_spatial_type(const GX_COLUMN_METADATA* column_md,
                                            int32_t* spatial_type) {
  return TRACED(record::get(column_md, &Column::gx_spatial_type, spatial_type), ADR(column_md),
                OUT(spatial_type));
}
int32_t GX_column_metadata_get_shape_types(const GX_COLUMN_METADATA* column_md,
                                           int32_t* shape_types) {
  return TRACED(get_shape_types(column_md, shape_types), ADR(column_md), OUT(shape_types));
}
int32_t GX_column_metadata_get_precision(const GX_COLUMN_METADATA* column_md,
                                         int32_t* is_fixed_precision, int32_t* precision,
                                         int32_t* decimal_digits) {
  return TRACED(get_precision(column_md, is_fixed_precision, precision, decimal_digits),
                ADR(column_md), OUT(is_fixed_precision), OUT(precision), OUT(decimal_digits));
}
int32_t GX_column_metadata_get_size(const GX_COLUMN_METADATA* column_md,
                                    int32_t* is_fixed_precision, int32_t* byte_size,
                                    int32_t* precision, int32_t* decimal_digits) {
  // The record keeps no byte size, so this is 0 even when the call fails. Unlike the other
  // outputs, byte_size may be null.
  if (byte_size) *byte_size = 0;
  return TRACED(
      GX_column_metadata_get_precision(column_md, is_fixed_precision, precision, decimal_digits),
      ADR(column_md), OUT(is_fixed_precision), OUT(byte_size), OUT(precision), OUT(decimal_digits));
}
int32_t GX_column_metadata_get_auto_increment(const GX_COLUMN_METADATA* column_md,
                                              int32_t* is_auto_increment) {
  return TRACED(record::get(column_md, &Column::auto_incrementing, is_auto_increment),
                ADR(column_md), OUT(is_auto_increment));
}
int32_t GX_column_metadata_get_ora12c_identity(const GX_COLUMN_METADATA* column_md,
                                               int32_t* is_ora12c_identity) {
  return TRACED(get_identity(column_md, is_ora12c_identity), ADR(column_md),
                OUT(is_ora12c_identity));
}
int32_t GX_column_metadata_get_grid_size(const GX_COLUMN_METADATA* column_md, double* grid_size) {
  return TRACED(get_grid_size(column_md, grid_size), ADR(column_md), OUT_EACH(grid_size, 3));
}
int32_t GX_column_metadata_get_default_valueW(const GX_COLUMN_METADATA* col_md,
                                              int32_t* has_default, int32_t* is_virtual,
                                              WChar** default_value) {
  return TRACED(get_default(col_md, has_default, is_virtual, default_value), ADR(col_md),
                OUT(has_default), OUT(is_virtual), trace::after([&] {
                  // get_default leaves the text unwritten when there is none, so the trace asks
                  // has_default before it reads a pointer that the caller may never have set.
                  if (*has_default)
                    trace::write_each("default_value", default_value, 1, trace::kOutput);
                }));
}
int32_t GX_column_metadata_get_default_value(const GX_COLUMN_METADATA* col_md, int32_t* has_default,
                                             int32_t* is_virtual, char** default_value) {
  return trace::detail::guarded(
      [&] { return get_default_narrow(col_md, has_default, is_virtual, default_value); });
}

int32_t GX_column_metadata_get_allows_nulls(const GX_COLUMN_METADATA* column_md) {
  return TRACED(flag(column_md, &Column::nulls_allowed), ADR(column_md));
}
int32_t GX_column_metadata_get_uniqueness(const GX_COLUMN_METADATA* column_md) {
  return TRACED(flag(column_md, &Column::unique), ADR(column_md));
}
int32_t GX_column_metadata_is_read_only(const GX_COLUMN_METADATA* column_md) {
  return TRACED(flag(column_md, &Column::is_read_only), ADR(column_md));
}
int32_t GX_column_metadata_supports_grid_index(const GX_COLUMN_METADATA* column_md) {
  return TRACED(supports_grids(column_md), ADR(column_md));
}
int32_t GX_column_metadata_is_3D(const GX_COLUMN_METADATA* column_md) {
  return TRACED(has(column_md, GX_3D_MASK), ADR(column_md));
}
int32_t GX_column_metadata_is_measured(const GX_COLUMN_METADATA* column_md) {
  return TRACED(has(column_md, GX_MEASURE_MASK), ADR(column_md));
}
int32_t GX_column_metadata_is_date_only(const GX_COLUMN_METADATA* column_md) {
  return TRACED(is_date_with(column_md, kDateOnly), ADR(column_md));
}
int32_t GX_column_metadata_is_time_only(const GX_COLUMN_METADATA* column_md) {
  return TRACED(is_date_with(column_md, kTimeOnly), ADR(column_md));
}

int32_t GX_column_metadata_set_nameW(GX_COLUMN_METADATA* column_md, const WChar* column_name) {
  return TRACED(set_name(column_md, column_name), ADR(column_md), IN(column_name));
}
int32_t GX_column_metadata_set_name(GX_COLUMN_METADATA* column_md, const char* column_name) {
  // The limit is the same 128 as in set_name; the two have to change together.
  return call_wide(GX_column_metadata_set_nameW, column_md, NarrowText{column_name, 128});
}
int32_t GX_column_metadata_set_type(GX_COLUMN_METADATA* column_md, int32_t gx_type) {
  return TRACED(set_type(column_md, gx_type), ADR(column_md), IN(gx_type));
}
int32_t GX_column_metadata_set_spatial_type(GX_COLUMN_METADATA* column_md, int32_t spatial_type) {
  return TRACED(set_spatial_type(column_md, spatial_type), ADR(column_md), IN(spatial_type));
}
int32_t GX_column_metadata_set_shape_types(GX_COLUMN_METADATA* column_md, int32_t shape_types) {
  return TRACED(set_shape_types(column_md, shape_types), ADR(column_md), IN(shape_types));
}
int32_t GX_column_metadata_set_3D(GX_COLUMN_METADATA* column_md, int32_t is_3D) {
  // Works for a column of any type, but belongs after set_shape_types, which replaces this bit and
  // the measure bit with those of its own mask.
  return TRACED(set_modifier(column_md, GX_3D_MASK, is_3D), ADR(column_md), IN(is_3D));
}
int32_t GX_column_metadata_set_measured(GX_COLUMN_METADATA* column_md, int32_t is_measured) {
  return TRACED(set_modifier(column_md, GX_MEASURE_MASK, is_measured), ADR(column_md),
                IN(is_measured));
}
int32_t GX_column_metadata_set_date_only(GX_COLUMN_METADATA* column_md, int32_t is_date_only) {
  // Touches no other modifier. To go from only a date to only a time, a caller has to switch this
  // one off as well as the other on.
  return TRACED(set_date_modifier(column_md, kDateOnly, is_date_only), ADR(column_md),
                IN(is_date_only));
}
int32_t GX_column_metadata_set_time_only(GX_COLUMN_METADATA* column_md, int32_t is_time_only) {
  return TRACED(set_date_modifier(column_md, kTimeOnly, is_time_only), ADR(column_md),
                IN(is_time_only));
}
int32_t GX_column_metadata_set_allows_nulls(GX_COLUMN_METADATA* column_md, int32_t allows_nulls) {
  // Traces carry this name without the final s of the function, so a search through them needs
  // that spelling.
  return TRACED_AS("GX_column_metadata_set_allows_null",
                   record::set(column_md, &Column::nulls_allowed, allows_nulls), ADR(column_md),
                   IN(allows_nulls));
}
int32_t GX_column_metadata_set_uniqueness(GX_COLUMN_METADATA* column_md, int32_t unique) {
  return TRACED(record::set(column_md, &Column::unique, unique), ADR(column_md), IN(unique));
}
int32_t GX_column_metadata_set_auto_increment(GX_COLUMN_METADATA* column_md,
                                              int32_t is_auto_increment) {
  return TRACED(set_auto_increment(column_md, is_auto_increment), ADR(column_md),
                IN(is_auto_increment));
}
int32_t GX_column_metadata_set_precision(GX_COLUMN_METADATA* column_md, int32_t is_fixed_precision,
                                         int32_t precision, int32_t decimal_digits) {
  return TRACED(set_precision(column_md, is_fixed_precision, precision, decimal_digits),
                ADR(column_md), IN(is_fixed_precision), IN(precision), IN(decimal_digits));
}
int32_t GX_column_metadata_set_size(GX_COLUMN_METADATA* column_md, int32_t is_fixed_precision,
                                    int32_t byte_size, int32_t precision, int32_t decimal_digits) {
  // byte_size appears in the trace but is not stored; GX_column_metadata_get_size answers 0 for it
  // whatever was passed here.
  return TRACED(
      GX_column_metadata_set_precision(column_md, is_fixed_precision, precision, decimal_digits),
      ADR(column_md), IN(is_fixed_precision), IN(byte_size), IN(precision), IN(decimal_digits));
}
int32_t GX_column_metadata_set_grid_size(GX_COLUMN_METADATA* column_md, const double* grid_size) {
  return TRACED(set_grid_size(column_md, grid_size), ADR(column_md), IN_EACH(grid_size, 3));
}
int32_t GX_column_metadata_set_default_valueW(GX_COLUMN_METADATA* col_md, int32_t is_virtual,
                                              const WChar* default_val) {
  return TRACED(set_default(col_md, is_virtual, default_val), ADR(col_md), IN(is_virtual),
                IN(default_val));
}
int32_t GX_column_metadata_set_default_value(GX_COLUMN_METADATA* col_md, int32_t is_virtual,
                                             const char* default_val) {
  // No limit is given for the text, as set_default has none either.
  return call_wide(GX_column_metadata_set_default_valueW, col_md, is_virtual,
                   NarrowText{default_val});
}
