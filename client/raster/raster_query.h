// Constraints and tiles for the library's own records, and the classes over them.
#ifndef KOB_CLIENT_RASTER_RASTER_QUERY_H_
#define KOB_CLIENT_RASTER_RASTER_QUERY_H_

#include "client/raster/record_checks.h"
#include "kob/raster_query.h"

GX_API void GXS_rasconstraint_free(GX_RASCONSTRAINT* constraint);
// Live records in the caller's memory. The fields that these leave alone are the caller's to clear.
GX_API int32_t GXS_initialize_rasconstraint(GX_RASCONSTRAINT* constraint);
GX_API int32_t GXS_initialize_rastileinfo(GX_RASTILEINFO* tile);

// Each owns its record. They throw statuses.
class GX_CLASS clntRasterConstraint {
 public:
  // A status thrown here leaves no object behind, so the destructor does not run for it.
  clntRasterConstraint() { kob::raster::throw_status(GX_rasconstraint_create(&constraint)); }
  clntRasterConstraint(const clntRasterConstraint&) = delete;
  clntRasterConstraint& operator=(const clntRasterConstraint&) = delete;
  // Goes through handleFree(), the same path that is open to holders of a bare handle.
  virtual ~clntRasterConstraint() { handleFree(constraint); }

  // A list that is refused throws and leaves the bands set before in place.
  void setBands(int32_t count, const int32_t* numbers) {
    kob::raster::throw_status(GX_rasconstraint_set_bands(constraint, count, numbers));
  }
  void setEnvelope(int32_t minx, int32_t miny, int32_t maxx, int32_t maxy) {
    kob::raster::throw_status(GX_rasconstraint_set_envelope(constraint, minx, miny, maxx, maxy));
  }
  void setInterleave(int32_t interleave) {
    kob::raster::throw_status(GX_rasconstraint_set_interleave(constraint, interleave));
  }
  void setLevel(int32_t level) {
    kob::raster::throw_status(GX_rasconstraint_set_level(constraint, level));
  }
  // The object still owns the record. Freeing the handle elsewhere would make the destructor free
  // it twice.
  GX_RASCONSTRAINT* getHandle() const { return constraint; }
  static void handleFree(GX_RASCONSTRAINT* constraint) { GXS_rasconstraint_free(constraint); }

 private:
  GX_RASCONSTRAINT* constraint = nullptr;
};

// The getters read the live record, so their results change as soon as a stream writes its next
// tile into the handle. Copies are ruled out because two owners would free one record.
class GX_CLASS clntRasterTile {
 public:
  clntRasterTile() { kob::raster::throw_status(GX_rastileinfo_create(&tile)); }
  clntRasterTile(const clntRasterTile&) = delete;
  clntRasterTile& operator=(const clntRasterTile&) = delete;
  virtual ~clntRasterTile() { GX_rastileinfo_free(tile); }

  int32_t getRasterBandID() const { return tile->band_id; }
  int32_t getRow() const { return tile->row; }
  int32_t getCol() const { return tile->column; }
  int32_t getLevel() const { return tile->level; }
  int32_t getSize() const { return tile->length; }
  // A length of 0 counts as no pixels, whatever pointer the record holds, so a caller can test the
  // result for null instead of asking for the size first.
  void* getPixelData() const { return tile->length ? tile->pixel_data : nullptr; }
  GX_RASTILEINFO* getHandle() const { return tile; }

 private:
  GX_RASTILEINFO* tile = nullptr;
};

#endif  // KOB_CLIENT_RASTER_RASTER_QUERY_H_
