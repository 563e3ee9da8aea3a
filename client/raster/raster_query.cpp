/*
 * Fills and reads the records that describe a raster query: the constraint, which says what is
 * wanted, and the tile, which carries pixels and their place. It all happens in the client's
 * memory, without a connection. Setters check the record first, then the values, and write last,
 * so a refused call leaves the record as it was. A constraint owns a copy of its band numbers,
 * while a tile merely points to pixels that belong to someone else.
 */
#include "client/raster/raster_query.h"

#include <algorithm>
#include <vector>

#include "client/trace/traced.h"

using namespace kob;
using raster::check;

namespace {

using Constraint = GX_RASCONSTRAINT;
using Tile = GX_RASTILEINFO;

// Stands in num_bands until bands are set. set_bands takes counts from 1 up, so the two can't be
// confused.
constexpr int32_t kAllBands = -1;

// The band numbers are a separate allocation and must go first, while the record that points to
// them still exists.
void free_constraint(Constraint* constraint) {
  if (constraint) std::free(constraint->bands);
  record::release(constraint);
}

// Leaves bands alone, so it must already be null: set_bands, reset and free_constraint all pass it
// to free.
int32_t initialize(Constraint* constraint) {
  if (!constraint) return GXE_NULL_POINTER;
  record::set_tag(constraint);
  constraint->num_bands = kAllBands;
  constraint->interleave = GX_INTERLEAVE_BSQ;
  return GXE_SUCCESS;
}

int32_t create(Constraint** constraint) {
  const int32_t status = record::create(constraint);
  return status ? status : initialize(*constraint);
}

int32_t reset(Constraint* constraint) {
  if (int32_t status = check(constraint)) return status;
  // Freed before the record is cleared, which would lose the pointer. Clearing takes the tag away
  // as well, so initialize has to make the record live again.
  std::free(constraint->bands);
  *constraint = {};
  return initialize(constraint);
}

int32_t set_bands(Constraint* constraint, int32_t count, const int32_t* numbers) {
  if (int32_t status = check(constraint)) return status;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!numbers) return GXE_NULL_POINTER;
  // Sorted for the checks alone; the constraint gets the caller's order. The smallest number comes
  // first, so one look finds any below 1, and equal ones become neighbours: 4, 2, 4 turns into 2,
  // 4, 4 and is refused.
  std::vector<int32_t> sorted(numbers, numbers + count);
  std::sort(sorted.begin(), sorted.end());
  if (sorted.front() < 1) return GXE_INVALID_PARAMETER;
  if (std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end())
    return GXE_BAND_SEQUENCE_EXISTS;
  const size_t size = sorted.size() * sizeof *numbers;
  // The old numbers are freed after the new ones are copied. Without memory the constraint keeps
  // its bands, and numbers may even point to the constraint's own array.
  void* bands = std::malloc(size);
  if (!bands) return GXE_OUT_OF_MEMORY;
  std::memcpy(bands, numbers, size);
  std::free(std::exchange(constraint->bands, static_cast<int32_t*>(bands)));
  constraint->num_bands = count;
  return GXE_SUCCESS;
}

int32_t set_envelope(Constraint* constraint, int32_t minx, int32_t miny, int32_t maxx,
                     int32_t maxy) {
  if (int32_t status = check(constraint)) return status;
  // The corners may coincide: 0, 0, 0, 0 is accepted, while 5, 0, 4, 9 is refused because minx is
  // above maxx.
  if (minx < 0 || miny < 0 || minx > maxx || miny > maxy) return GXE_INVALID_PARAMETER;
  // Needed beside the corners, since four zeros are a valid envelope too and can't mean that none
  // was set.
  constraint->has_envelope = 1;
  constraint->minx = minx;
  constraint->miny = miny;
  constraint->maxx = maxx;
  constraint->maxy = maxy;
  return GXE_SUCCESS;
}

// For fields that count from 0, such as a level or a tile's band id.
template <class Record>
int32_t set_from_0(Record* record, int32_t Record::*field, int32_t value) {
  if (int32_t status = check(record)) return status;
  return value < 0 ? GXE_INVALID_PARAMETER : record::set(record, field, value);
}

// Gives the tile's own pointer, not a copy. For length 0 it gives null, whatever pixel_data holds.
int32_t get_pixels(const Tile* tile, void** pixels, int32_t* length) {
  if (int32_t status = check(tile, pixels, length)) return status;
  *pixels = tile->length ? tile->pixel_data : nullptr;
  *length = tile->length;
  return GXE_SUCCESS;
}
// Stores the address alone, so the caller's buffer must stay alive and unmoved while the tile is
// in use. A length below 1 is refused, so a tile can't be emptied this way.
int32_t set_pixels(Tile* tile, int32_t length, void* pixels) {
  if (int32_t status = check(tile, pixels)) return status;
  if (length < 1) return GXE_INVALID_PARAMETER;
  tile->pixel_data = pixels;
  tile->length = length;
  return GXE_SUCCESS;
}

int32_t get_place(const Tile* tile, int32_t* row, int32_t* column) {
  if (int32_t status = check(tile, row, column)) return status;
  *row = tile->row;
  *column = tile->column;
  return GXE_SUCCESS;
}
int32_t set_place(Tile* tile, int32_t row, int32_t column) {
  if (int32_t status = check(tile)) return status;
  // Rows and columns are counted from 1, unlike levels. Both are checked before either is written,
  // so a place is never half set.
  if (row < 1 || column < 1) return GXE_INVALID_PARAMETER;
  tile->row = row;
  tile->column = column;
  return GXE_SUCCESS;
}

}  // namespace

// --- Constraints --------------------------------------------------------------------------------

int32_t GX_rasconstraint_create(GX_RASCONSTRAINT** constraint) {
  return TRACED(create(constraint), ADR(constraint), NEW(constraint));
}
void GX_rasconstraint_free(GX_RASCONSTRAINT* handle) {
  return TRACED(free_constraint(handle), ADR(handle));
}
// Does the same as GX_rasconstraint_free, but without a trace entry.
void GXS_rasconstraint_free(GX_RASCONSTRAINT* constraint) {
  free_constraint(constraint);
}
int32_t GXS_initialize_rasconstraint(GX_RASCONSTRAINT* constraint) {
  return initialize(constraint);
}
int32_t GX_rasconstraint_reset(GX_RASCONSTRAINT* handle) {
  return TRACED(reset(handle), ADR(handle));
}
int32_t GX_rasconstraint_set_bands(GX_RASCONSTRAINT* handle, int32_t num_bands,
                                   const int32_t* band_nbr) {
  return TRACED(set_bands(handle, num_bands, band_nbr), ADR(handle), IN(num_bands),
                IN_EACH(band_nbr, num_bands));
}
int32_t GX_rasconstraint_set_envelope(GX_RASCONSTRAINT* handle, int32_t minx, int32_t miny,
                                      int32_t maxx, int32_t maxy) {
  return TRACED(set_envelope(handle, minx, miny, maxx, maxy), ADR(handle), IN(minx), IN(miny),
                IN(maxx), IN(maxy));
}
int32_t GX_rasconstraint_set_interleave(GX_RASCONSTRAINT* handle, int32_t interleave) {
  return TRACED(record::set(handle, &Constraint::interleave, interleave), ADR(handle));
}
int32_t GX_rasconstraint_set_level(GX_RASCONSTRAINT* handle, int32_t level) {
  return TRACED(set_from_0(handle, &Constraint::level, level), ADR(handle), IN(level));
}

// --- Tiles --------------------------------------------------------------------------------------

int32_t GX_rastileinfo_create(GX_RASTILEINFO** tile) {
  return TRACED(record::create(tile), ADR(tile), NEW(tile));
}
void GX_rastileinfo_free(GX_RASTILEINFO* tile) {
  return TRACED(record::release(tile), ADR(tile));
}
// Sets the tag alone; length, pixel_data and the rest keep what the memory held, so it should be
// zeroed first.
int32_t GXS_initialize_rastileinfo(GX_RASTILEINFO* tile) {
  if (!tile) return GXE_NULL_POINTER;
  record::set_tag(tile);
  return GXE_SUCCESS;
}
int32_t GX_rastileinfo_get_band_id(const GX_RASTILEINFO* tile, int32_t* band_id) {
  return TRACED(record::get(tile, &Tile::band_id, band_id), ADR(tile), OUT(band_id));
}
int32_t GX_rastileinfo_get_level(const GX_RASTILEINFO* tile, int32_t* level) {
  return TRACED(record::get(tile, &Tile::level, level), ADR(tile), OUT(level));
}
// The trace is given the length but not the pixels.
int32_t GX_rastileinfo_get_pixel_data(const GX_RASTILEINFO* tile, void** pixels, int32_t* length) {
  return TRACED(get_pixels(tile, pixels, length), ADR(tile), OUT(length));
}
int32_t GX_rastileinfo_get_rowcol(const GX_RASTILEINFO* tile, int32_t* row, int32_t* column) {
  return TRACED(get_place(tile, row, column), ADR(tile), OUT(row), OUT(column));
}
int32_t GX_rastileinfo_set_band_id(GX_RASTILEINFO* tile, int32_t band_id) {
  return TRACED(set_from_0(tile, &Tile::band_id, band_id), ADR(tile), IN(band_id));
}
int32_t GX_rastileinfo_set_level(GX_RASTILEINFO* tile, int32_t level) {
  return TRACED(set_from_0(tile, &Tile::level, level), ADR(tile), IN(level));
}
int32_t GX_rastileinfo_set_pixel_data(GX_RASTILEINFO* tile, int32_t length, void* pixels) {
  return TRACED(set_pixels(tile, length, pixels), ADR(tile), IN(length));
}
int32_t GX_rastileinfo_set_rowcol(GX_RASTILEINFO* tile, int32_t row, int32_t column) {
  return TRACED(set_place(tile, row, column), ADR(tile), IN(row), IN(column));
}
