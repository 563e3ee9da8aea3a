// Spatial indexes of columns: their descriptions, and commands of the server.
#include <algorithm>
#include <memory>

#include "base/geometry/tq.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/spatial_indexinfo_record.h"
#include "base/system/narrow_output.h"
#include "base/system/out_of_memory.h"
#include "base/system/record_tags.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/request.h"
#include "client/layer/name_checks.h"
#include "client/shape/shape.h"
#include "client/table/record_texts.h"
#include "client/trace/traced.h"
#include "kob/column_spatial_index.h"

namespace kob {
namespace {

using SpatialIndex = GX_SPATIAL_INDEXINFO;

// Stands for an envelope that was not given, both in new descriptions and in the command that
// creates an index.
constexpr GX_ENVELOPE kNoEnvelope = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
// The values are in the order min_z, min_m, max_z, max_m, the same in which get_range fills the
// struct.
constexpr GX_ZM_RANGE kNoRange = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
// Lengths without the closing zero; the narrow getters add one for it, so a name needs a buffer of
// 303.
constexpr size_t kMaxName = 302, kMaxKeyword = 31, kMaxColumn = 128;

// --- Descriptions ---

int32_t renew_coordref(SpatialIndex* index) {
  // Gives the index a fresh coordref. The new one is made first, so on failure the index keeps the
  // old one.
  GX_COORDREF* made = nullptr;
  if (int32_t code = TqCoordRefCreate(&made)) return GXS_map_shape_error_to_kob(code);
  // The unnamed owner takes the old coordref and frees it at the end of this statement.
  OwnCoordref(std::exchange(index->coordref, made));
  return GXE_SUCCESS;
}

// The coordref is freed before the record that points to it. A record that isn't live is left
// alone.
void release(SpatialIndex* index) {
  if (!record::is_live(index)) return;
  OwnCoordref(std::exchange(index->coordref, nullptr));
  record::release(index);
}

// Without a range the index goes back to the empty one, so null is a way to reset and not an
// error.
int32_t set_range(SpatialIndex* index, const GX_ZM_RANGE* range) {
  if (int32_t status = record::check(index)) return status;
  const GX_ZM_RANGE& r = range ? *range : kNoRange;
  index->min_z = r.min_z, index->min_m = r.min_m;
  index->max_z = r.max_z, index->max_m = r.max_m;
  return GXE_SUCCESS;
}
int32_t get_range(const SpatialIndex* index, GX_ZM_RANGE* range) {
  if (int32_t status = record::check(index)) return status;
  if (!range) return GXE_NULL_POINTER;
  *range = {index->min_z, index->min_m, index->max_z, index->max_m};
  return GXE_SUCCESS;
}

// Makes a description with a coordref of its own and empty extents. The caller's pointer is set
// only at the end, so a failure leaves it untouched.
int32_t create(SpatialIndex** index) {
  SpatialIndex* made = nullptr;
  if (!index) return GXE_NULL_POINTER;
  if (int32_t status = record::create(&made)) return status;
  if (int32_t status = renew_coordref(made)) {
    // The record exists already but has not been handed out, so it has to be released here.
    release(made);
    return for_client(status);
  }
  made->envelope = kNoEnvelope;
  set_range(made, nullptr);
  *index = made;
  return GXE_SUCCESS;
}

template <size_t N>
int32_t set_text(SpatialIndex* index, WChar (SpatialIndex::*field)[N], const WChar* text,
                 size_t limit) {
  if (int32_t status = record::check(index)) return status;
  // A text that is there but blank is refused here. Null isn't, and goes on to set_name.
  return text && is_blank(text) ? GXE_INVALID_PARAMETER : set_name(index, field, text, limit);
}

// Copies the whole field, with N taken from its declaration. The length of the caller's array
// can't be checked, so it must have room for N values.
template <class T, size_t N>
int32_t get_array(const SpatialIndex* index, T (SpatialIndex::*field)[N], T* values) {
  if (int32_t status = record::check(index)) return status;
  if (!values) return GXE_NULL_POINTER;
  std::copy_n(index->*field, N, values);
  return GXE_SUCCESS;
}
// The reverse of get_array, under the same rule: N values are read from the caller's array,
// whatever its real length.
template <class T, size_t N>
int32_t set_array(SpatialIndex* index, T (SpatialIndex::*field)[N], const T* values) {
  if (int32_t status = record::check(index)) return status;
  if (!values) return GXE_NULL_POINTER;
  std::copy_n(values, N, index->*field);
  return GXE_SUCCESS;
}

// Copies the coordref of the index into the caller's, which must exist and be active already. The
// caller keeps its own object and never gets a pointer into the index.
int32_t get_coordref(SpatialIndex* index, GX_COORDREF* coordref) {
  if (int32_t status = record::check(index)) return status;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  // An index without a usable coordref gets a fresh one first, so there is something to copy from.
  // This is why the index isn't const here.
  if (!TqsCoordRefIsActive(index->coordref))
    if (int32_t status = renew_coordref(index)) return status;
  return GXS_map_shape_error_to_client(TqCoordRefDuplicate(index->coordref, coordref));
}
// The index keeps a copy, so the caller may free its coordref afterwards. A coordref that is null
// or not active resets that of the index and counts as success.
int32_t set_coordref(SpatialIndex* index, const GX_COORDREF* coordref) {
  if (int32_t status = record::check(index)) return status;
  // Given its own coordref, the index must stop here: renewing would free the source before it is
  // copied. Null is excepted, so that it still leads to a reset.
  if (coordref == index->coordref && coordref) return GXE_SUCCESS;
  if (int32_t status = renew_coordref(index)) return status;
  if (!TqsCoordRefIsActive(coordref)) return GXE_SUCCESS;
  return GXS_map_shape_error_to_client(TqCoordRefDuplicate(coordref, index->coordref));
}

// --- Indexes of the database ---

constexpr int32_t kFirstRelease = 101000;

// Old servers know only short names, or give the index one themselves.
int32_t check_index_name(const Request& r, TextView name) {
  // A server with long names allows 174 characters beyond the longest column name. With columns of
  // 128 that is 302, the same as kMaxName. If the connection tells no usable length, 0 is taken
  // and 174 remain.
  constexpr size_t kMaxOldName = 159, kBeyondColumns = 175;
  if (!name.empty()) {
    // What needs returns is a status, so nonzero means that the server lacks the feature.
    const bool is_old = r.needs(kLongNames);
    const int32_t column = std::max<int32_t>(r.connection().column_names.allowed, 0);
    if (name.size() > (is_old ? kMaxOldName : column + kBeyondColumns - 1))
      return GXE_INVALID_PARAMETER;
    if (!is_old) return GXE_SUCCESS;
  }
  // Reached without a name, or with a short one on an old server. Both still need the first
  // release that knows these commands.
  return r.needs(kFirstRelease);
}

// Checks the description and the names before anything is sent, then sends the index as one
// record.
int32_t create_with_info(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                         const SpatialIndex* index) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(index)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    if (int32_t status = check_index_name(r, view(index->index_name))) return status;
    // Holds the form of the coordref that is sent. It must live until the call has returned, since
    // made points into it.
    SentCoordref text(index->coordref);
    if (text.status()) return text.status();
    // The caller's index is const, so the coordref to be sent is put into a shallow copy. The copy
    // owns nothing and must not be released.
    SpatialIndex made = *index;
    made.coordref = text.get();
    return r.call(Command::TableCreateSpatialIndexWithInfo, table, column,
                  sent([&](CHANLSYS* c) { return CH_write_spatial_indexinfo(c, &made); }));
  });
}

// Fills an existing description from the server. The index must come from create, since its
// coordref is read into and not made here.
int32_t describe(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                 SpatialIndex* index) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(index)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    const auto read = [&](CHANLSYS* channel) {
      // The coordref may still hold coordinate systems from earlier use; they go before the new
      // ones are read into it.
      forget_systems(index->coordref);
      return CH_read_spatial_indexinfo(channel, index);
    };
    const int32_t status =
        r.call(Command::TableDescribeSpatialIndex, table, column, received(read));
    // The systems need rebuilding from what was transmitted before the coordref can be used. After
    // a failed call there is nothing to rebuild.
    return status ? status : GXS_rebuild_transmitted_coordsys(index->coordref);
  });
}

// A command that needs no more than the names.
int32_t send_names(GX_CONNECTION* handle, Command command, const WChar* table,
                   const WChar* column) {
  // Serves both the dropping and the rebuilding of an index. The release is checked before the
  // names, so an old server gives the same answer whatever the names are.
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    return r.call(command, table, column);
  });
}

// What a caller may leave out when creating an index. Each pointer may be null by itself, and none
// of them is owned.
struct Extents {
  const GX_ENVELOPE* envelope;
  const GX_ZM_RANGE* range;
  const double* grid;
};

// Creates an index from separate values and not from a description. It sends another command than
// create_with_info, and has no name for the index to send.
int32_t create(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t eflags,
               GX_COORDREF* coordref, const Extents& extents) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kKnownFlags = 0xd001e;
    constexpr double kNoGrid[3] = {};
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (!table || !column || !coordref) return GXE_NULL_POINTER;
    // Zero passes, and so does any value that shares at least one bit with the known flags. So 0x1
    // is refused, while 0x3 passes because of its bit 0x2.
    if (eflags && !(eflags & kKnownFlags)) return GXE_INVALID_ENTITY_MASK;
    if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    if (int32_t status = check_names(r, table, column)) return status;
    const SentCoordref text(coordref);
    if (text.status()) return text.status();
    // These bind to the caller's struct or to the constant without a copy, so both must last until
    // the call below is done, which they do.
    const GX_ENVELOPE& e = extents.envelope ? *extents.envelope : kNoEnvelope;
    const GX_ZM_RANGE& range = extents.range ? *extents.range : kNoRange;
    // The grid always goes out as three numbers, so a missing one is sent as three zeros.
    const double* grid = extents.grid ? extents.grid : kNoGrid;
    // Here z comes as a pair before m, unlike in GX_ZM_RANGE, where both minimums come first.
    // Mixing up the two orders would compile without a word, since all are doubles.
    return r.call(Command::DbmsTableCreateSidx, table, dynamic(column), eflags,
                  sent([&](CHANLSYS* channel) { return CH_write_coordref(channel, text.get()); }),
                  e.minx, e.miny, e.maxx, e.maxy, range.min_z, range.max_z, range.min_m,
                  range.max_m, grid[0], grid[1], grid[2]);
  });
}

// The type goes to the server as it is; only the names are checked here.
int32_t alter(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t type) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(r, table, column);
    return status ? status : r.call(Command::TableAlterSpatialIndex, table, column, type);
  });
}

// Shared by the functions that take char names. It converts both names, each with its own limit,
// and passes them to a twin that calls the W function. Checks and the trace so happen in one
// place, for both kinds of text.
template <class Call>
int32_t call_with_column(const char* table, const char* column, Call&& wide_twin) {
  return call_wide(wide_twin, NarrowText{table, kMaxTableName}, NarrowText{column, kMaxColumn});
}

// Applications have this text only without W.
int32_t get_keyword(const GX_SPATIAL_INDEXINFO* index, WChar* config_keyword) {
  return TRACED_AS("GX_spatial_indexinfo_get_config_keyword",
                   get_name(index, &SpatialIndex::config_keyword, config_keyword, kMaxKeyword),
                   ADR(index), OUT(config_keyword));
}
int32_t set_keyword(GX_SPATIAL_INDEXINFO* index, const WChar* config_keyword) {
  return TRACED_AS("GX_spatial_indexinfo_set_config_keyword",
                   set_text(index, &SpatialIndex::config_keyword, config_keyword, kMaxKeyword),
                   ADR(index), IN(config_keyword));
}

}  // namespace
}  // namespace kob

using namespace kob;

// The caller owns the new description and gives it back with GX_spatial_indexinfo_free.
int32_t GX_spatial_indexinfo_create(GX_SPATIAL_INDEXINFO** index) {
  return TRACED(create(index), NEW(index));
}
// Frees the coordref of the index too, but none that was passed to the setter, since that was
// copied.
void GX_spatial_indexinfo_free(GX_SPATIAL_INDEXINFO* index) {
  TRACED(release(index), ADR(index));
}
// The buffer must hold 303 characters, the longest name and its closing zero.
int32_t GX_spatial_indexinfo_get_nameW(const GX_SPATIAL_INDEXINFO* index, WChar* index_name) {
  return TRACED(get_name(index, &SpatialIndex::index_name, index_name, kMaxName), ADR(index),
                OUT(index_name));
}
// Reads the name into a wide buffer first and converts it from there, so the W function does the
// checks and the trace.
int32_t GX_spatial_indexinfo_get_name(const GX_SPATIAL_INDEXINFO* index, char* index_name) {
  return call_narrow<kMaxName + 1>(
      index_name, [&](WChar* wide) { return GX_spatial_indexinfo_get_nameW(index, wide); });
}
// A blank name is refused. How long a name may really be depends on the server, and is checked
// only when the index is created.
int32_t GX_spatial_indexinfo_set_nameW(GX_SPATIAL_INDEXINFO* index, const WChar* name) {
  return TRACED(set_text(index, &SpatialIndex::index_name, name, kMaxName), ADR(index), IN(name));
}
int32_t GX_spatial_indexinfo_set_name(GX_SPATIAL_INDEXINFO* index, const char* name) {
  return call_wide(GX_spatial_indexinfo_set_nameW, index, NarrowText{name, kMaxName});
}
int32_t GX_spatial_indexinfo_get_config_keyword(const GX_SPATIAL_INDEXINFO* index,
                                                char* config_keyword) {
  return call_narrow<kMaxKeyword + 1>(config_keyword,
                                      [&](WChar* wide) { return get_keyword(index, wide); });
}
// set_keyword takes the place of a W function here, since there is no public one for keywords.
int32_t GX_spatial_indexinfo_set_config_keyword(GX_SPATIAL_INDEXINFO* index,
                                                const char* config_keyword) {
  return call_wide(set_keyword, index, NarrowText{config_keyword, kMaxKeyword});
}
int32_t GX_spatial_indexinfo_get_envelope(const GX_SPATIAL_INDEXINFO* index,
                                          GX_ENVELOPE* envelope) {
  return TRACED(record::get(index, &SpatialIndex::envelope, envelope), ADR(index), OUT(envelope));
}
// A null envelope sets the empty one, as null does for the z and m range.
int32_t GX_spatial_indexinfo_set_envelope(GX_SPATIAL_INDEXINFO* index,
                                          const GX_ENVELOPE* envelope) {
  return TRACED(record::set(index, &SpatialIndex::envelope, envelope ? *envelope : kNoEnvelope),
                ADR(index), IN(envelope));
}
int32_t GX_spatial_indexinfo_get_zmextent(const GX_SPATIAL_INDEXINFO* index,
                                          GX_ZM_RANGE* zmextent) {
  // The range is one struct, but goes into the trace as two values, one for z and one for m.
  return TRACED(get_range(index, zmextent), ADR(index), OUT_AS(zrange, zmextent),
                OUT_AS(mrange, zmextent));
}
int32_t GX_spatial_indexinfo_set_zmextent(GX_SPATIAL_INDEXINFO* index,
                                          const GX_ZM_RANGE* zmextent) {
  // The name in the trace has one underscore more than that of the function, so TRACED would not
  // give it.
  return TRACED_AS("GX_spatial_indexinfo_set_zm_extent", set_range(index, zmextent), ADR(index),
                   IN_AS(zrange, zmextent), IN_AS(mrange, zmextent));
}
// The array must have room for as many numbers as the grid_sizes of the index has.
int32_t GX_spatial_indexinfo_get_grid_size(const GX_SPATIAL_INDEXINFO* index, double* grid_size) {
  return TRACED(get_array(index, &SpatialIndex::grid_sizes, grid_size), ADR(index),
                OUT_AS(grid_sizes, grid_size));
}
int32_t GX_spatial_indexinfo_set_grid_size(GX_SPATIAL_INDEXINFO* index, const double* grid_size) {
  return TRACED(set_array(index, &SpatialIndex::grid_sizes, grid_size), ADR(index),
                IN_AS(grid_sizes, grid_size));
}
// Copies four numbers, so the array must have room for four.
int32_t GX_spatial_indexinfo_get_SS_grids(const GX_SPATIAL_INDEXINFO* index, int32_t* grids) {
  return TRACED(get_array(index, &SpatialIndex::SS_grids, grids), ADR(index), OUT_EACH(grids, 4));
}
int32_t GX_spatial_indexinfo_set_SS_grids(GX_SPATIAL_INDEXINFO* index, const int32_t* grids) {
  return TRACED(set_array(index, &SpatialIndex::SS_grids, grids), ADR(index), IN_EACH(grids, 4));
}
int32_t GX_spatial_indexinfo_get_cells_per_object(const GX_SPATIAL_INDEXINFO* index,
                                                  int32_t* cells_per_object) {
  return TRACED(record::get(index, &SpatialIndex::SS_cells_per_object, cells_per_object),
                ADR(index), OUT(cells_per_object));
}
int32_t GX_spatial_indexinfo_set_cells_per_object(GX_SPATIAL_INDEXINFO* index,
                                                  int32_t cells_per_object) {
  return TRACED(record::set(index, &SpatialIndex::SS_cells_per_object, cells_per_object),
                ADR(index), IN(cells_per_object));
}
int32_t GX_spatial_indexinfo_get_eflags(const GX_SPATIAL_INDEXINFO* index, int32_t* eflags) {
  return TRACED(record::get(index, &SpatialIndex::eflags, eflags), ADR(index), OUT(eflags));
}
// Takes any flags as they are; the mask of known ones is applied only by
// GX_table_create_spatial_indexW.
int32_t GX_spatial_indexinfo_set_eflags(GX_SPATIAL_INDEXINFO* index, int32_t eflags) {
  return TRACED(record::set(index, &SpatialIndex::eflags, eflags), ADR(index), IN(eflags));
}
// The caller's coordref must have been created before, as it is filled and not replaced.
int32_t GX_spatial_indexinfo_get_coordref(GX_SPATIAL_INDEXINFO* index, GX_COORDREF* coordref) {
  return TRACED(get_coordref(index, coordref), ADR(index), OUT(coordref));
}
int32_t GX_spatial_indexinfo_set_coordref(GX_SPATIAL_INDEXINFO* index,
                                          const GX_COORDREF* coordref) {
  return TRACED(set_coordref(index, coordref), ADR(index), IN(coordref));
}

// The index is only read, and stays the caller's.
int32_t GX_table_create_spatial_index_with_infoW(GX_CONNECTION* handle, const WChar* table,
                                                 const WChar* column,
                                                 const GX_SPATIAL_INDEXINFO* index) {
  return TRACED(create_with_info(handle, table, column, index), ADR(handle), IN(table), IN(column),
                IN(index));
}
// Only the two names need converting. The description holds wide text already and passes through
// unchanged.
int32_t GX_table_create_spatial_index_with_info(GX_CONNECTION* handle, const char* table,
                                                const char* column,
                                                const GX_SPATIAL_INDEXINFO* index) {
  return call_with_column(table, column, [&](auto name, auto of) {
    return GX_table_create_spatial_index_with_infoW(handle, name, of, index);
  });
}
// The index must have been created before. What it held is overwritten by the answer of the
// server.
int32_t GX_table_describe_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                         const WChar* column, GX_SPATIAL_INDEXINFO* index) {
  return TRACED(describe(handle, table, column, index), ADR(handle), IN(table), IN(column),
                OUT(index));
}
int32_t GX_table_describe_spatial_index(GX_CONNECTION* handle, const char* table,
                                        const char* column, GX_SPATIAL_INDEXINFO* index) {
  return call_with_column(table, column, [&](auto name, auto of) {
    return GX_table_describe_spatial_indexW(handle, name, of, index);
  });
}
// Takes only the names of table and column, so the caller need not know what the index is called.
int32_t GX_table_drop_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                     const WChar* column) {
  return TRACED(send_names(handle, Command::TableDropSpatialIndex, table, column), ADR(handle),
                IN(table), IN(column));
}
int32_t GX_table_drop_spatial_index(GX_CONNECTION* handle, const char* table, const char* column) {
  return call_with_column(table, column, [&](auto name, auto of) {
    return GX_table_drop_spatial_indexW(handle, name, of);
  });
}
// The envelope, the range and the grid may each be null and are then sent as empty values. The
// coordref is required and must be active.
int32_t GX_table_create_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                       const WChar* column, int32_t eflags, GX_COORDREF* coordref,
                                       const GX_ENVELOPE* xy_envp, const GX_ZM_RANGE* zm_extent,
                                       const double* grid_size) {
  return TRACED(create(handle, table, column, eflags, coordref, {xy_envp, zm_extent, grid_size}),
                ADR(handle), IN(table), IN(column), IN(eflags), IN(coordref), IN(xy_envp),
                IN_AS(zrange, zm_extent).as("z_extent"), IN_AS(mrange, zm_extent).as("m_extent"),
                IN_AS(grid_sizes, grid_size));
}
int32_t GX_table_create_spatial_index(GX_CONNECTION* handle, const char* table, const char* column,
                                      int32_t eflags, GX_COORDREF* coordref,
                                      const GX_ENVELOPE* xy_envp, const GX_ZM_RANGE* zm_extent,
                                      const double* grid_size) {
  return call_with_column(table, column, [&](auto name, auto of) {
    return GX_table_create_spatial_indexW(handle, name, of, eflags, coordref, xy_envp, zm_extent,
                                          grid_size);
  });
}
// Takes wide names although its own name has no W, and has no twin for char.
int32_t GX_table_alter_spatial_index(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                     int32_t indexType) {
  return TRACED(alter(handle, table, column, indexType), ADR(handle), IN(table), IN(column),
                IN(indexType));
}
// Differs from dropping only in the command that is sent; the checks are the same.
int32_t GX_table_rebuild_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                        const WChar* column) {
  return TRACED(send_names(handle, Command::DbmsTableRebuildSidx, table, column), ADR(handle),
                IN(table), IN(column));
}
int32_t GX_table_rebuild_spatial_index(GX_CONNECTION* handle, const char* table,
                                       const char* column) {
  return call_with_column(table, column, [&](auto name, auto of) {
    return GX_table_rebuild_spatial_indexW(handle, name, of);
  });
}
