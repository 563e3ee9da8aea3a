// Rectangles: of cells or tiles, and of map units.
#ifndef KOB_BASE_RASTER_ENVELOPE_H_
#define KOB_BASE_RASTER_ENVELOPE_H_

#include "kob/shape.h"

// A rectangle of cells or tiles, in 64 bits. Its ends belong to it.
typedef GX_SYSTEM_ENVELOPE ENVELOPE;

// A rectangle of cells or tiles in 32 bits. Empty when a minimum is above its maximum.
class GX_CLASS IntEnvelope {
 public:
  IntEnvelope() { setEmpty(); }
  IntEnvelope(int32_t minx, int32_t miny, int32_t maxx, int32_t maxy)
      : minx(minx), miny(miny), maxx(maxx), maxy(maxy) {}
  explicit IntEnvelope(const ENVELOPE& other);
  explicit IntEnvelope(const ENVELOPE* other) : IntEnvelope(*other) {}

  bool isEmpty() const { return minx > maxx || miny > maxy; }
  void setEmpty() { *this = {1, 1, 0, 0}; }
  bool contains(int32_t x, int32_t y) const {
    return minx <= x && x <= maxx && miny <= y && y <= maxy;
  }
  bool disjoint(const IntEnvelope& other) const;
  IntEnvelope intersection(const IntEnvelope& other) const;
  // The tiles of a higher level of the pyramid that cover these.
  IntEnvelope& getByLevel(int32_t level, IntEnvelope& result) const;
  // From 0, 0 on, with a power of two on each side.
  IntEnvelope square() const;

  int32_t minx, miny, maxx, maxy;
};

// An envelope in map units, y upwards. It ends either at the centres of the outer cells or at their
// corners; the functions take the number of columns and rows.
class GX_CLASS GxEnvelope : public GX_ENVELOPE {
 public:
  GxEnvelope() : GX_ENVELOPE{} {}
  GxEnvelope(double minx, double miny, double maxx, double maxy)
      : GX_ENVELOPE{minx, miny, maxx, maxy} {}
  GxEnvelope(const GX_ENVELOPE& other) : GX_ENVELOPE(other) {}

  bool isEmpty() const { return !(minx <= maxx && miny <= maxy); }
  void getCellSizeCenter(int32_t columns, int32_t rows, double& dx, double& dy) const;
  void getCellSizeCorner(int32_t columns, int32_t rows, double& dx, double& dy) const;
  // From corners to centres, and back. What is empty gets a corner for each cell.
  void toCellCenter(int32_t columns, int32_t rows);
  void toCellCorner(int32_t columns, int32_t rows);
  // The centres again, and with a single column or row its middle.
  void getByCenter(int32_t columns, int32_t rows);
  void getByCenter(int32_t columns, int32_t rows, double& minx, double& miny, double& maxx,
                   double& maxy) const;

  // By RasterMisc::compare.
  bool contains(const GxEnvelope& other) const;
  bool equals(const GxEnvelope& other) const;
  // These change this one and `result`. What two envelopes apart have in common is empty.
  void intersects(GxEnvelope& result, const GxEnvelope& other);
  void unions(GxEnvelope& result, const GxEnvelope& other);
};

#endif  // KOB_BASE_RASTER_ENVELOPE_H_
