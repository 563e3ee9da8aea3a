// Layer records: what a column of shapes holds, how it is stored and indexed.
#include "client/layer/layer_info.h"

#include <bit>
#include <cstddef>
#include <memory>

#include "base/protocol/layer_record.h"
#include "base/system/date.h"
#include "base/system/environment.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "base/system/spatial_index.h"
#include "base/system/wide_string.h"
#include "client/connection/coordsys_text.h"
#include "client/shape/shape.h"
#include "client/trace/accessors.h"

using namespace kob;

namespace {

using Layer = GX_LAYERINFO;

using enum layer_flag::Flag;
// Both masks select bits of eflags: kShapeTypes takes bits 0 to 4 and bit 18, kMapvaultType takes
// bits 8 to 14. They share no bit, so changing one group through replace() leaves the other alone.
constexpr uint32_t kShapeTypes = 0x4001F, kMapvaultType = 0x7F00;

// Each pointer is set to null as its handle passes to a temporary owner, which lets go of it at
// the end of the statement. A second call therefore finds nulls and no dangling handles.
void free_coordrefs(Layer* layer) {
  OwnCoordref(std::exchange(layer->coordref, nullptr));
  OwnCoordref(std::exchange(layer->secondary_coordref, nullptr));
}

// Gives 1 or 0, not the masked bits. A record that is not live gives 0 here and in lacks() too, so
// the two are not opposites for such a record.
int32_t has(const Layer* layer, uint32_t Layer::*word, uint32_t flags) {
  return record::is_live(layer) && (layer->*word & flags);
}
int32_t lacks(const Layer* layer, uint32_t Layer::*word, uint32_t flags) {
  return record::is_live(layer) && !(layer->*word & flags);
}

// With inverted, the bit stands for the opposite of what the caller asks. Autolocking with on = 1
// evaluates true != true, so kNoAutolocking is cleared; on = 0 sets it. Values other than 0 and 1
// are refused before the word changes.
int32_t set_flag(Layer* layer, uint32_t Layer::*word, uint32_t flag, int32_t on, bool inverted) {
  if (int32_t status = record::check(layer)) return status;
  if (on != 0 && on != 1) return GXE_INVALID_PARAMETER;
  layer->*word = (on != 0) != inverted ? layer->*word | flag : layer->*word & ~flag;
  return GXE_SUCCESS;
}

// Clears the whole group before setting the new bits. The flags must lie within the mask, as bits
// outside it would be set as well and nothing here would clear them; callers check or build their
// values accordingly.
void replace(Layer* layer, uint32_t mask, uint32_t flags) {
  layer->eflags = (layer->eflags & ~mask) | flags;
}

// Checks the record, then the places for results.
template <class... Places>
int32_t check(const Layer* layer, const Places*... places) {
  // The record's own error comes first, so a bad record together with a null place reports the
  // record. One null among several places is enough for GXE_NULL_POINTER, and callers write
  // results after this test.
  if (int32_t status = record::check(layer)) return status;
  return (places && ...) ? GXE_SUCCESS : GXE_NULL_POINTER;
}

// Reads the tag before it writes anything, which is why the memory must be zeroed or already a
// record: stray bytes could pass for a live tag and have stray pointers freed.
int32_t initialize(Layer* layer) {
  if (!layer) return GXE_NULL_POINTER;
  // The pointers are overwritten below, so the references of a live record would leak if they were
  // not freed here.
  if (record::is_live(layer)) free_coordrefs(layer);
  // The tag is taken away first and set again as the last step. If the coordinate reference cannot
  // be made, what remains does not count as a live record.
  layer->tag[0] = 0;
  layer->options |= GX_LAYER_PRECISION_UNKNOWN;
  // The same pair of values that set_range() stores for an empty range, here for x and y and below
  // for z and m.
  layer->envelope = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  layer->min_z = layer->min_m = GX_EMPTY_MIN;
  layer->max_z = layer->max_m = GX_EMPTY_MAX;
  // Ids start at 1; set_minimum_id() refuses 0.
  layer->minimum_id = 1;
  for (double& size : layer->grid_sizes) size = 0;
  layer->secondary_coordref = nullptr;
  if (int32_t code = TqCoordRefCreate(&layer->coordref)) return status_of(code);
  record::set_tag(layer);
  return GXE_SUCCESS;
}

// Copies the reference into the one the layer already owns, so the caller keeps its own. The
// layer's precision flags then follow the precision of the copy.
int32_t set_coordref(Layer* layer, const GX_COORDREF* coordref) {
  if (int32_t status = record::check(layer)) return status;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  const double* grid = layer->grid_sizes;
  // Grid sizes already in the layer must also suit the new reference. They are verified before the
  // copy, so a refusal leaves the layer as it was. A first size of zero or less is no grid to
  // verify.
  if (grid[0] > 0) {
    if (int32_t status = GXS_verify_grid_sizes(coordref, grid[0], grid[1], grid[2])) return status;
  }
  if (int32_t code = TqCoordRefDuplicate(coordref, layer->coordref)) return status_of(code);
  int32_t bits = 0;
  if (int32_t code = TqCoordRefGetPrecision(layer->coordref, &bits)) return status_of(code);
  // A precision other than 0, 32 or 64 is accepted, but the flags keep their former state.
  if (bits != 0 && bits != 32 && bits != 64) return GXE_SUCCESS;
  // 64 bits sets the high precision mask and clears the unknown option, 32 clears both, and 0
  // clears the mask and sets the option. finish_coordrefs() maps the flags back to the same three
  // numbers.
  replace(layer, GX_HIGH_PRECISION_MASK, bits == 64 ? GX_HIGH_PRECISION_MASK : 0);
  layer->options &= ~GX_LAYER_PRECISION_UNKNOWN;
  if (bits == 0) layer->options |= GX_LAYER_PRECISION_UNKNOWN;
  return GXE_SUCCESS;
}

// The references go first because they are reached through the record, which is given up last.
void release(Layer* layer) {
  if (!record::is_live(layer)) return;  // may have been freed already
  free_coordrefs(layer);
  record::release(layer);
}

// The caller's pointer is null until everything has succeeded, so a failure cannot leave it
// pointing to a half-made record. A null reference is allowed: the layer then keeps the new one
// from initialize(), with its precision unknown.
int32_t create(const GX_COORDREF* coordref, Layer** layer) {
  if (!layer) return GXE_NULL_POINTER;
  *layer = nullptr;
  if (coordref && !TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  // Zeroed memory is required by initialize(), which looks for a live tag first.
  auto* made = static_cast<Layer*>(std::calloc(1, sizeof(Layer)));
  if (!made) return GXE_OUT_OF_MEMORY;
  // After a failed initialize() the record has no tag, and release() would return without doing
  // anything. The memory is therefore freed directly.
  if (int32_t status = initialize(made)) {
    std::free(made);
    return status;
  }
  // From here on the record is live, so release() can free the references along with it.
  if (int32_t status = coordref ? set_coordref(made, coordref) : 0) {
    release(made);
    return status;
  }
  *layer = made;
  return GXE_SUCCESS;
}

// Both records must be live, as the target's references are freed and replaced. The copies are
// made before the target is touched, so a failed copy leaves it unchanged.
int32_t duplicate(const Layer* from, Layer* to) {
  if (!record::is_live(from) || !record::is_live(to)) return GXE_BAD_LAYERINFO;
  // Without this a record copied onto itself would free its own references and then keep working
  // with them.
  if (from == to) return GXE_SUCCESS;
  // These own the copies until the end; an early return frees whatever was already made.
  OwnCoordref coordref, secondary;
  if (int32_t status = copy_coordref(from->coordref, coordref)) return status;
  // A source without an active secondary reference leaves this copy null, and the target then gets
  // null too.
  if (TqsCoordRefIsActive(from->secondary_coordref)) {
    if (int32_t status = copy_coordref(from->secondary_coordref, secondary)) return status;
  }
  // Must come before the assignment of the whole record, which overwrites the target's pointers.
  // After that assignment both records share the source's handles until the next two lines put in
  // the copies.
  free_coordrefs(to);
  *to = *from;
  to->coordref = coordref.release();
  to->secondary_coordref = secondary.release();
  return GXE_SUCCESS;
}

// The first size decides how all three are treated. Above zero they are real grid sizes and must
// suit the layer's reference. The values 0, -1, -2 and -6 are accepted with the other two sizes
// unchecked, while -3 or -0.5 gives GXE_INVALID_INDEX_TYPE. Nothing is stored until the values
// have passed.
int32_t set_grid_sizes(Layer* layer, double g1, double g2, double g3) {
  if (int32_t status = record::check(layer)) return status;
  if (g1 > 0) {
    if (int32_t status = GXS_verify_grid_sizes(layer->coordref, g1, g2, g3)) return status;
  } else if (g1 != 0 && g1 != -1 && g1 != -2 && g1 != -6) {
    return GXE_INVALID_INDEX_TYPE;
  }
  layer->grid_sizes[0] = g1;
  layer->grid_sizes[1] = g2;
  layer->grid_sizes[2] = g3;
  return GXE_SUCCESS;
}

int32_t get_grid_sizes(const Layer* layer, double* g1, double* g2, double* g3) {
  if (int32_t status = check(layer, g1, g2, g3)) return status;
  *g1 = layer->grid_sizes[0];
  *g2 = layer->grid_sizes[1];
  *g3 = layer->grid_sizes[2];
  return GXE_SUCCESS;
}

// The bits stay at their places in eflags and are not shifted down, so results compare directly
// with the flag constants.
int32_t get_flags(const Layer* layer, uint32_t mask, int32_t* flags) {
  if (int32_t status = check(layer, flags)) return status;
  *flags = static_cast<int32_t>(layer->eflags & mask);
  return GXE_SUCCESS;
}

// Tries the kinds in the listed order and returns the first one set as its flag bit. A record
// fresh from create() has none of them, so this fails until a storage is set.
int32_t get_storage(const Layer* layer, int32_t* storage) {
  if (int32_t status = check(layer, storage)) return status;
  for (uint32_t kind : {kBinary, kWkb, kSql, kExternal, kLob, kGeography}) {
    if (layer->eflags & kind) return get_flags(layer, kind, storage);
  }
  return GXE_INVALID_LAYER_STORAGE;
}

int32_t set_storage(Layer* layer, uint32_t storage) {
  if (int32_t status = record::check(layer)) return status;
  // Exactly one kind is allowed: zero and a combination of two both fail the single bit test, and
  // a bit outside kStorage fails the first. The old kind is then cleared as the new one is set.
  if ((storage & ~kStorage) || !std::has_single_bit(storage)) return GXE_INVALID_LAYER_STORAGE;
  replace(layer, kStorage, storage);
  return GXE_SUCCESS;
}

int32_t set_shape_types(Layer* layer, uint32_t types) {
  if (int32_t status = record::check(layer)) return status;
  // At least one of the low five bits is needed. 0x40001 passes, but 0x40000 alone is refused
  // although it lies within the mask.
  if ((types & ~kShapeTypes) || !(types & 0x1F)) return GXE_INVALID_ENTITY_MASK;
  replace(layer, kShapeTypes, types);
  return GXE_SUCCESS;
}

// Shifting by 8 brings bits 8 to 14 down to 0 to 6, so the result is at most 127 and fits the
// byte.
int32_t get_mvltype(const Layer* layer, uint8_t* type) {
  if (int32_t status = check(layer, type)) return status;
  *type = (layer->eflags & kMapvaultType) >> 8;
  return GXE_SUCCESS;
}

// Accepts 0 and 1, although the field has room for seven bits. Type 1 is stored as 0x100, which
// get_mvltype() turns back into 1.
int32_t set_mvltype(Layer* layer, int32_t type) {
  if (int32_t status = record::check(layer)) return status;
  if (type != 0 && type != 1) return GXE_INVALID_PARAMETER;
  replace(layer, kMapvaultType, type << 8);
  return GXE_SUCCESS;
}

// All zero for a date that was never set.
int32_t get_date(const Layer* layer, int32_t Layer::*field, GX_TM* date) {
  if (int32_t status = check(layer, date)) return status;
  *date = {};
  // Widened because GXS_localtime takes the address of a 64-bit count, while the record holds 32
  // bits.
  const int64_t seconds = layer->*field;
  // Zero and negative counts end here as success, with the date left zeroed by the line above.
  return seconds < 1 ? GXE_SUCCESS : GXS_localtime(&seconds, date);
}

// Both places are checked before either is written, so a null date leaves the size untouched. The
// date tells when the size was calculated, and is zeroed if that was never recorded.
int32_t get_array_size(const Layer* layer, int32_t* size, GX_TM* date) {
  if (int32_t status = check(layer, size, date)) return status;
  *size = layer->array_size;
  return get_date(layer, &Layer::stats_date, date);
}

int32_t set_array_size(Layer* layer, int32_t size) {
  if (int32_t status = record::check(layer)) return status;
  // Zero is a valid size; negative ones are refused.
  return size < 0 ? GXE_INVALID_PARAMETER : record::set(layer, &Layer::array_size, size);
}

int32_t set_minimum_id(Layer* layer, uint64_t id) {
  if (int32_t status = record::check(layer)) return status;
  return id ? record::set(layer, &Layer::minimum_id, id) : GXE_INVALID_PARAMETER;
}

int32_t set_envelope(Layer* layer, const GX_ENVELOPE* envelope) {
  if (int32_t status = check(layer, envelope)) return status;
  layer->envelope = *envelope;
  return GXE_SUCCESS;
}

using Bound = double Layer::*;
// The members are passed in, so that z and m share this code and the RANGE macro can choose
// between them.
int32_t get_range(const Layer* layer, Bound low, Bound high, double* min, double* max) {
  if (int32_t status = check(layer, min, max)) return status;
  *min = layer->*low;
  *max = layer->*high;
  return GXE_SUCCESS;
}
int32_t set_range(Layer* layer, Bound low, Bound high, double min, double max) {
  if (int32_t status = record::check(layer)) return status;
  // A maximum below the minimum is no error but means an empty range. For min 5 and max 2 the
  // record gets GX_EMPTY_MIN and GX_EMPTY_MAX, not the numbers given. A NaN on either side fails
  // the comparison and ends the same way.
  const bool valid = max >= min;
  layer->*low = valid ? min : GX_EMPTY_MIN;
  layer->*high = valid ? max : GX_EMPTY_MAX;
  return GXE_SUCCESS;
}

// The caller brings a reference that is already active, and the layer's is copied into it. The
// layer's own handle is not handed out.
int32_t get_coordref(const Layer* layer, GX_COORDREF* coordref) {
  if (int32_t status = check(layer, coordref)) return status;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  return status_of(TqCoordRefDuplicate(layer->coordref, coordref));
}
int32_t get_secondary(const Layer* layer, GX_COORDREF* coordref) {
  if (int32_t status = check(layer, coordref)) return status;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  // Both the option and the pointer are needed. set_high_precision() sets the option for kSql
  // layers too, yet gives them no secondary reference, so such a layer ends here.
  if (!(layer->options & GX_LAYER_HAS_SECONDARY) || !layer->secondary_coordref)
    return GXE_NO_COORDREF;
  return status_of(TqCoordRefDuplicate(layer->secondary_coordref, coordref));
}

// A reference whose precision cannot be read counts as not having the wanted one.
bool has_precision(const GX_COORDREF* coordref, int32_t wanted) {
  int32_t bits = 0;
  return TqCoordRefGetPrecision(coordref, &bits) == 0 && bits == wanted;
}

// Turns a 32-bit layer into a 64-bit one. Except for kSql, the former reference stays on as the
// secondary one. All tests and copies come before the first change, so a refused layer is left as
// it was.
int32_t set_high_precision(Layer* layer, const GX_COORDREF* coordref) {
  if (int32_t status = record::check(layer)) return status;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  // The change can be made once: a layer that is already high or has a secondary reference is
  // refused. Unknown precision is tolerated if the layer has an id, but its reference must still
  // report 32 bits and the new one 64.
  if ((layer->eflags & GX_HIGH_PRECISION_MASK) ||
      ((layer->options & GX_LAYER_PRECISION_UNKNOWN) && layer->layer_id == 0) ||
      (layer->options & GX_LAYER_HAS_SECONDARY) || !has_precision(layer->coordref, 32) ||
      !has_precision(coordref, 64) || layer->secondary_coordref)
    return GXE_PRECISION_NOT_SUFFICIENT;
  // The comparison takes in z and m only for layers that have them.
  if (int32_t code = TqCoordrefHighBasicCompatible(layer->coordref, coordref,
                                                   (layer->eflags & GX_3D_MASK) != 0,
                                                   (layer->eflags & GX_MEASURE_MASK) != 0))
    return status_of(code);
  // Layers stored as kWkb or kGeography alone are refused, as are those with no storage set.
  if (!(layer->eflags & (kBinary | kSql | kExternal | kLob))) return GXE_INVALID_LAYER_STORAGE;
  if (layer->eflags & kSql) {
    // For kSql the environment variable must be exactly TRUE, in capitals. The layer then keeps
    // its reference, and just the flags below change.
    const char* allowed = GXS_getenv("ALLOWSETPRECISIONFORSTGEOM");
    if (!allowed || strcmp(allowed, "TRUE") != 0) return GXE_INVALID_LAYER_STORAGE;
  } else {
    // The copy is complete, with its id set to 0, before the layer takes it. A failure on the way
    // frees the copy and leaves the layer alone.
    OwnCoordref high;
    if (int32_t status = copy_coordref(coordref, high)) return status;
    if (int32_t code = TqCoordRefSetSrId(high.get(), 0)) return status_of(code);
    // Moves two handles without copying: the new reference becomes the layer's, and the old one
    // becomes the secondary. No handle is lost, because the tests above made sure the secondary
    // was null.
    layer->secondary_coordref = std::exchange(layer->coordref, high.release());
  }
  layer->eflags |= GX_HIGH_PRECISION_MASK;
  layer->options = (layer->options & ~GX_LAYER_PRECISION_UNKNOWN) | GX_LAYER_HAS_SECONDARY;
  return GXE_SUCCESS;
}

// Replaces the table and column but leaves the record's database and owner, which
// get_spatial_column() still puts before the table.
int32_t set_spatial_column(Layer* layer, const WChar* table, const WChar* column) {
  if (int32_t status = check(layer, table, column)) return status;
  const TextView t = view(table), c = view(column);
  // A table name may have 1 to 419 characters and a column name 1 to 128. With a terminator these
  // fit the 420 and 129 places that get_spatial_column() fills.
  if (t.empty() || t.size() >= 420 || c.empty() || c.size() > 128) return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  if (GXS_wstrcasecmp(table, column) == 0) return GXE_INVALID_SPATIAL_COLUMN;
  put(layer->table, t);
  return put(layer->spatial_column, c);
}

// Builds the full table name from database, owner and table, leaving out parts that are empty. The
// caller's places must hold 420 and 129 characters.
int32_t get_spatial_column(const Layer* layer, WChar* table, WChar* column) {
  if (int32_t status = check(layer, table, column)) return status;
  const TextView database = view(layer->database), owner = view(layer->owner);
  Text name;
  if (!database.empty()) {
    // A leading blank marks a database that is joined with a colon, and the blank itself is
    // dropped. With owner "own" and table "roads", " node" gives "node:own.roads" and "gis" gives
    // "gis.own.roads".
    const bool blank = database[0] == u' ';
    name.append(database.substr(blank)) += blank ? u':' : u'.';
  }
  // An owner that starts with a blank counts as none.
  if (!owner.empty() && owner[0] != u' ') name.append(owner) += u'.';
  name.append(view(layer->table));
  // The table may be qualified itself, and then all together is longer than any name.
  if (int32_t status = put({table, 420}, name, GXE_INVALID_PARAMETER)) return status;
  return put({column, 129}, view(layer->spatial_column), GXE_INVALID_PARAMETER);
}

}  // namespace

// The layer's flags must have been read already, as they decide both the precision and whether a
// secondary reference is kept.
int32_t kob::finish_coordrefs(GX_LAYERINFO* layer) {
  if (!(layer->options & GX_LAYER_HAS_SECONDARY))
    OwnCoordref(std::exchange(layer->secondary_coordref, nullptr));
  const bool is_known = !(layer->options & GX_LAYER_PRECISION_UNKNOWN);
  // Precision is put back before the rebuild, since the reference arrived without it. The high
  // precision mask wins over the unknown option.
  TqCoordRefSetPrecision(layer->coordref, layer->eflags & GX_HIGH_PRECISION_MASK ? 64
                                          : is_known                             ? 32
                                                                                 : 0);
  int32_t status = GXS_rebuild_transmitted_coordsys(layer->coordref);
  if (layer->secondary_coordref) {
    // A secondary reference is the former basic one, and set_high_precision() accepts only 32 bits
    // for that, so the number need not be sent.
    TqCoordRefSetPrecision(layer->secondary_coordref, 32);
    const int32_t second = GXS_rebuild_transmitted_coordsys(layer->secondary_coordref);
    // Both references are rebuilt even if the first fails, and the first error is the one
    // reported.
    if (!status) status = second;
  }
  return status;
}

int32_t GXS_initialize_layerinfo(GX_LAYERINFO* layer) {
  return initialize(layer);
}
int32_t GXS_layer_info_ok(const GX_LAYERINFO* layer) {
  return record::check(layer);
}

int32_t GX_layerinfo_create(const GX_COORDREF* coordref, GX_LAYERINFO** layer) {
  return TRACED(create(coordref, layer), IN(coordref), NEW(layer));
}
int32_t GX_layerinfo_duplicate(const GX_LAYERINFO* src_layer, GX_LAYERINFO* tgt_layer) {
  return TRACED(duplicate(src_layer, tgt_layer), IN(src_layer), ADR(tgt_layer), OUT(tgt_layer));
}
void GX_layerinfo_free(GX_LAYERINFO* layer) {
  TRACED(release(layer), ADR(layer));
}

// Flags that state a lack, such as kNoAutolocking or GX_LAYER_NO_NULLS, are asked through lacks(),
// so a clear bit answers yes. Their setters below pass inverted as true to match; a new flag needs
// the same sense in both places.
KOB_TEST(GX_layerinfo_is_3D, GX_LAYERINFO, layer, has(layer, &Layer::eflags, GX_3D_MASK))
KOB_TEST(GX_layerinfo_is_measured, GX_LAYERINFO, layer, has(layer, &Layer::eflags, GX_MEASURE_MASK))
KOB_TEST(GX_layerinfo_has_anno, GX_LAYERINFO, layer, has(layer, &Layer::eflags, GX_ANNO_MASK))
KOB_TEST(GX_layerinfo_has_cad, GX_LAYERINFO, layer, has(layer, &Layer::eflags, GX_CAD_MASK))
KOB_TEST(GX_layerinfo_has_autolocking, GX_LAYERINFO, layer,
         lacks(layer, &Layer::eflags, kNoAutolocking))
KOB_TEST(GX_layerinfo_is_in_load_mode, GX_LAYERINFO, layer, has(layer, &Layer::eflags, kLoadMode))
KOB_TEST(GX_layerinfo_has_spatial_index, GX_LAYERINFO, layer,
         lacks(layer, &Layer::eflags, kNoSpatialIndex))
KOB_TEST(GX_layerinfo_has_mvltype, GX_LAYERINFO, layer, has(layer, &Layer::eflags, kMapvaultType))
KOB_TEST(GX_layerinfo_has_allownull, GX_LAYERINFO, layer,
         lacks(layer, &Layer::options, GX_LAYER_NO_NULLS))
KOB_TEST(GX_layerinfo_has_sparse_grids, GX_LAYERINFO, layer,
         has(layer, &Layer::options, GX_LAYER_SPARSE_GRIDS))
KOB_TEST(GX_layerinfo_is_storage_kobbinary, GX_LAYERINFO, layer,
         has(layer, &Layer::eflags, kBinary))
KOB_TEST(GX_layerinfo_is_storage_wkb, GX_LAYERINFO, layer, has(layer, &Layer::eflags, kWkb))
KOB_TEST(GX_layerinfo_is_storage_sql, GX_LAYERINFO, layer, has(layer, &Layer::eflags, kSql))
KOB_TEST(GX_layerinfo_is_storage_external, GX_LAYERINFO, layer,
         has(layer, &Layer::eflags, kExternal))
KOB_TEST(GX_layerinfo_is_storage_lob, GX_LAYERINFO, layer, has(layer, &Layer::eflags, kLob))
KOB_TEST(GX_layerinfo_is_storage_normalized, GX_LAYERINFO, layer,
         0)  // a kind that no server has any more

#define SET_FLAG(function, value, word, flag, inverted)  \
  KOB_SET(function, GX_LAYERINFO, layer, int32_t, value, \
          set_flag(layer, &Layer::word, flag, value, inverted))
SET_FLAG(GX_layerinfo_set_3D, is_3D, eflags, GX_3D_MASK, false)
SET_FLAG(GX_layerinfo_set_measured, is_measured, eflags, GX_MEASURE_MASK, false)
SET_FLAG(GX_layerinfo_set_anno, has_anno, eflags, GX_ANNO_MASK, false)
SET_FLAG(GX_layerinfo_set_cad, has_CAD, eflags, GX_CAD_MASK, false)
SET_FLAG(GX_layerinfo_set_load_mode, is_in_load_mode, eflags, kLoadMode, false)
SET_FLAG(GX_layerinfo_set_autolocking, autolocking_enabled, eflags, kNoAutolocking, true)
SET_FLAG(GX_layerinfo_set_allownull, allownull, options, GX_LAYER_NO_NULLS, true)
SET_FLAG(GX_layerinfo_set_sparse_grids, sparse_grids, options, GX_LAYER_SPARSE_GRIDS, false)
KOB_SET(GX_layerinfo_set_mvltype, GX_LAYERINFO, layer, int32_t, mvltype,
        set_mvltype(layer, mvltype))
KOB_SET(GX_layerinfo_set_shape_types, GX_LAYERINFO, layer, int32_t, shape_types,
        set_shape_types(layer, shape_types))
KOB_SET(GX_layerinfo_set_storage_type, GX_LAYERINFO, layer, int32_t, storage_type,
        set_storage(layer, storage_type))
KOB_SET(GX_layerinfo_set_array_size, GX_LAYERINFO, layer, int32_t, optimal_array_size,
        set_array_size(layer, optimal_array_size))
KOB_SET(GX_layerinfo_set_envelope, GX_LAYERINFO, layer, const GX_ENVELOPE*, envelope,
        set_envelope(layer, envelope))
KOB_SET(GX_layerinfo_set_coordref, GX_LAYERINFO, layer, const GX_COORDREF*, coordref,
        set_coordref(layer, coordref))

KOB_GET(GX_layerinfo_get_id, GX_LAYERINFO, layer, int32_t, layer_id,
        record::get(layer, &Layer::layer_id, layer_id))
KOB_GET(GX_layerinfo_get_envelope, GX_LAYERINFO, layer, GX_ENVELOPE, envelope,
        record::get(layer, &Layer::envelope, envelope))
KOB_GET(GX_layerinfo_get_shape_types, GX_LAYERINFO, layer, int32_t, shape_types,
        get_flags(layer, kShapeTypes, shape_types))
KOB_GET(GX_layerinfo_get_storage_type, GX_LAYERINFO, layer, int32_t, storage_type,
        get_storage(layer, storage_type))
KOB_GET(GX_layerinfo_get_access, GX_LAYERINFO, layer, int32_t, privileges,
        record::get(layer, &Layer::privileges, privileges))
KOB_GET(GX_layerinfo_get_creation_date, GX_LAYERINFO, layer, GX_TM, date,
        get_date(layer, &Layer::creation_date, date))
KOB_GET(GX_layerinfo_get_coordref, GX_LAYERINFO, layer, GX_COORDREF, coordref,
        get_coordref(layer, coordref))
KOB_GET(GX_layerinfo_get_secondary_coordref, GX_LAYERINFO, layer, GX_COORDREF, coordref,
        get_secondary(layer, coordref))

int32_t GX_layerinfo_get_mvltype(const GX_LAYERINFO* layer, uint8_t* mvltype) {
  return TRACED(get_mvltype(layer, mvltype), ADR(layer), OPAQUE("UCHAR", mvltype));
}
int32_t GX_layerinfo_get_array_size(const GX_LAYERINFO* layer, int32_t* optimal_array_size,
                                    GX_TM* last_calculated_date) {
  return TRACED(get_array_size(layer, optimal_array_size, last_calculated_date), ADR(layer),
                OUT(optimal_array_size), OUT(last_calculated_date));
}

int32_t GX_layerinfo_get_minimum_id64(const GX_LAYERINFO* layer, uint64_t* minimum_id) {
  return TRACED(record::get(layer, &Layer::minimum_id, minimum_id), ADR(layer), ADR(minimum_id),
                OUT(minimum_id));
}
// The 32-bit form of the getter above, for callers that cannot take larger ids.
int32_t GX_layerinfo_get_minimum_id(const GX_LAYERINFO* layer, uint32_t* minimum_id) {
  uint64_t id = 0;
  // A missing place is passed on as null, so that the 64-bit getter judges it and not the local
  // variable.
  if (int32_t status = GX_layerinfo_get_minimum_id64(layer, minimum_id ? &id : nullptr))
    return status;
  // 4294967295 still fits; 4294967296 gives the error, and the caller's place is not written
  // rather than given a truncated id.
  if (id > UINT32_MAX) return GXE_OVERFLOW_32BIT;
  *minimum_id = static_cast<uint32_t>(id);
  return GXE_SUCCESS;
}
int32_t GX_layerinfo_set_minimum_id64(GX_LAYERINFO* layer, uint64_t minimum_id) {
  return TRACED(set_minimum_id(layer, minimum_id), ADR(layer), IN(minimum_id));
}
int32_t GX_layerinfo_set_minimum_id(GX_LAYERINFO* layer, uint32_t minimum_id) {
  return GX_layerinfo_set_minimum_id64(layer, minimum_id);
}

// Defines a getter and a setter for one pair of bounds. low and high must be members of the layer
// record, while min and max just name the parameters. The function names are passed to the trace
// as text.
#define RANGE(getter, setter, min, max, low, high)                                               \
  int32_t getter(const GX_LAYERINFO* layer, double* min, double* max) {                          \
    return TRACED_AS(#getter, get_range(layer, &Layer::low, &Layer::high, min, max), ADR(layer), \
                     OUT(min), OUT(max));                                                        \
  }                                                                                              \
  int32_t setter(GX_LAYERINFO* layer, double min, double max) {                                  \
    return TRACED_AS(#setter, set_range(layer, &Layer::low, &Layer::high, min, max), ADR(layer), \
                     IN(min), IN(max));                                                          \
  }
RANGE(GX_layerinfo_get_Zrange, GX_layerinfo_set_Zrange, zmin, zmax, min_z, max_z)
RANGE(GX_layerinfo_get_Mrange, GX_layerinfo_set_Mrange, mmin, mmax, min_m, max_m)

int32_t GX_layerinfo_get_grid_sizes(const GX_LAYERINFO* layer, double* grid_size,
                                    double* grid_size2, double* grid_size3) {
  return TRACED(get_grid_sizes(layer, grid_size, grid_size2, grid_size3), ADR(layer),
                OUT(grid_size), OUT(grid_size2), OUT(grid_size3));
}
int32_t GX_layerinfo_set_grid_sizes(GX_LAYERINFO* layer, double grid_size, double grid_size2,
                                    double grid_size3) {
  return TRACED(set_grid_sizes(layer, grid_size, grid_size2, grid_size3), ADR(layer), IN(grid_size),
                IN(grid_size2), IN(grid_size3));
}
int32_t GX_layerinfo_get_spatial_index(const GX_LAYERINFO* layer, int32_t* type, double* p1,
                                       double* p2, double* p3) {
  // Checked here because the record is handed on to a function outside these helpers.
  if (int32_t status = record::check(layer)) return status;
  return GXS_layerinfo_get_spatial_index(layer, type, p1, p2, p3, 0);
}
int32_t GX_layerinfo_set_spatial_index(GX_LAYERINFO* layer, int32_t type, double p1, double p2,
                                       double p3) {
  if (int32_t status = record::check(layer)) return status;
  double g[3] = {};
  // The index type and its parameters are turned into three numbers that are kept in the grid
  // sizes. Storing them through the public setter applies the same verification as for plain
  // grids, so setting either one replaces the other.
  if (int32_t status = GXS_spatial_index_params_to_array(type, p1, p2, p3, &g[0], &g[1], &g[2]))
    return status;
  return GX_layerinfo_set_grid_sizes(layer, g[0], g[1], g[2]);
}

int32_t GX_layerinfo_set_high_precision(GX_CONNECTION*, GX_LAYERINFO* layer,
                                        const GX_COORDREF* coordref) {
  return TRACED(set_high_precision(layer, coordref), ADR(layer), IN(coordref));
}

// The two setters differ in the error they pass for a text that is refused: a keyword has its own
// code, a description the general one.
KOB_GET_TEXT(GX_layerinfo_get_description, GX_LAYERINFO, layer, description, 65,
             record::get(layer, &Layer::description, description))
KOB_SET_TEXT(GX_layerinfo_set_description, GX_LAYERINFO, layer, description,
             record::set(layer, &Layer::description, description, GXE_INVALID_PARAMETER))
KOB_GET_TEXT(GX_layerinfo_get_creation_keyword, GX_LAYERINFO, layer, config_keyword, 32,
             record::get(layer, &Layer::config_keyword, config_keyword))
KOB_SET_TEXT(GX_layerinfo_set_creation_keyword, GX_LAYERINFO, layer, config_keyword,
             record::set(layer, &Layer::config_keyword, config_keyword, GXE_INVALID_LAYER_KEYWORD))

int32_t GX_layerinfo_get_spatial_columnW(const GX_LAYERINFO* layer, WChar* table, WChar* column) {
  return TRACED(get_spatial_column(layer, table, column), ADR(layer), OUT(table), OUT(column));
}
int32_t GX_layerinfo_get_spatial_column(const GX_LAYERINFO* layer, char* table, char* column) {
  WChar wide_table[420], wide_column[129];
  // Null places are passed on as null, so the wide getter returns GXE_NULL_POINTER and the
  // conversions below are not reached. The buffers have the sizes that getter fills.
  if (int32_t status = GX_layerinfo_get_spatial_columnW(layer, table ? wide_table : nullptr,
                                                        column ? wide_column : nullptr))
    return status;
  const int32_t status = put_narrow({table, 420}, view(wide_table));
  // The column is converted only after the table succeeded, so the first error is returned.
  return status ? status : put_narrow({column, 129}, view(wide_column));
}
int32_t GX_layerinfo_set_spatial_columnW(GX_LAYERINFO* layer, const WChar* table,
                                         const WChar* column) {
  return TRACED(set_spatial_column(layer, table, column), ADR(layer), IN(table), IN(column));
}
int32_t GX_layerinfo_set_spatial_column(GX_LAYERINFO* layer, const char* table,
                                        const char* column) {
  // Goes through the wide setter, so the limits and the test for equal names are kept in one
  // place, set_spatial_column().
  return call_wide(GX_layerinfo_set_spatial_columnW, layer, NarrowText{table, 420},
                   NarrowText{column});
}
