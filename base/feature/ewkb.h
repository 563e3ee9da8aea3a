// Between the compressed feature and the geometry of PostGIS, which is well-known binary with flags
// in its type. It comes from whoever may write to a table, so nothing about it is believed.
//
//   byte order 1 (1 little-endian, 0 big) | type 4, with 0x80000000 for z, 0x40000000 for measures,
//   0x20000000 when the srid follows (4 bytes, only of the outermost geometry)
//     1 point        x 8, y 8 [z 8] [m 8]; an empty one has no numbers there
//     2 line         number of points 4, points
//     3 polygon      number of rings 4; for each the number of its points 4, points
//     4, 5, 6        several of these: their number 4, each as a geometry by itself
//     9, 10          a line of pieces, a polygon of rings that may be curves: their number 4, each
//                    as a geometry by itself
//     11, 12         the same as 5 and 6, with curves among the members
//
// A measure that is not there is no number, and so are heights of a shape that has none.
#ifndef KOB_BASE_FEATURE_EWKB_H_
#define KOB_BASE_FEATURE_EWKB_H_

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "base/feature/sqlite_blob.h"
#include "kob/coordref.h"

namespace kob {

// Memory that grows and keeps nothing.
class GX_CLASS FeatureBytes {
 public:
  uint8_t* with_room(size_t size);

 private:
  std::unique_ptr<uint8_t[]> bytes_;
  size_t room_ = 0;
};

struct GX_CLASS FreeFeatureShape {
  void operator()(GX_SHAPE* shape) const;
};
using FeatureShape = std::unique_ptr<GX_SHAPE, FreeFeatureShape>;

// Reads one shape after the other, by the coordinate reference and the flags of a layer, of which
// the reference must stay.
//
// Coordinates are taken to the nearest unit. Rings are turned as the library has them, and what of
// them rounds onto itself is left out; otherwise shapes that break its rules come as they are.
class GX_CLASS EwkbReader {
 public:
  EwkbReader(const GX_COORDREF& coordref, uint32_t eflags)
      : coordref_(&coordref), eflags_(eflags) {}

  // The feature, with its envelope, lasts until the next one is read. Of its geometry type only z
  // and measures are told. GXE_COORDINATE_OUT_OF_RANGE
  // for a shape that leaves the reference (TqsGetReason tells where), GXE_INVALID_GEOMETRY_TYPE for
  // collections and whatever has curves, and others for damaged bytes.
  int32_t read(std::string_view ewkb, StoredFeature* feature);

 private:
  // Points that follow each other in the bytes.
  struct Run {
    const char* points;
    int32_t count;
    bool begins_part;
    bool is_backwards = false;
    int32_t first = 0;  // which of them comes first
  };
  struct Input;
  struct Ring;
  struct Written;

  template <class F>
  void for_each_point(const Input& in, const Run& run, F&& f) const;
  int32_t take(Input& in, StoredFeature* feature);
  int32_t take_members(Input& in, uint32_t* type, Written* to);
  int32_t take_member(Input& in, uint32_t type, Written* to);
  void set_entity_type(uint32_t type, bool has_parts, StoredFeature* feature);
  int32_t find_points(const Input& in, const Run& run);
  void write_points(const Input& in, const Run& run, Written* to);
  int32_t take_ring(const Input& in, Run run, Written* to);
  bool settle(Run* run);
  int32_t take_values(const Input& in, size_t offset, bool are_measures, Written* to) const;
  bool has_values(const Input& in, size_t offset) const;
  int32_t refuse(const Input& in, const char* point) const;
  bool is_simple(const StoredFeature& line);

  const GX_COORDREF* coordref_;
  uint32_t eflags_;
  std::vector<Run> runs_;
  std::vector<GX_SYSTEM_POINT> points_, sorted_;  // of the run that is taken
  FeatureBytes bytes_;
  FeatureShape line_;
};

// What a column takes.
struct EwkbColumn {
  uint32_t type = 0;        // of the geometry: 1 to 6 or 9 to 12; 0 for all
  uint32_t dimensions = 0;  // that all shapes have: GX_3D_MASK, GX_MEASURE_MASK
  int32_t srid = 0;         // 0 where the column gives its own
  bool has_parts = false;   // takes all, but single parts as one of several
};

// Writes one after the other. Curves are written as the points that stand for them; annotation and
// CAD data are left out.
class GX_CLASS EwkbWriter {
 public:
  EwkbWriter(const GX_COORDREF& coordref, EwkbColumn column)
      : coordref_(&coordref), column_(column) {}

  // Takes a compressed feature with its number of points and its type. The bytes last until the
  // next one is written. A single part becomes one of several where the column wants that. For a
  // shape of which the column takes none the status is GXE_INVALID_GEOMETRY_TYPE.
  int32_t write(const GX_SHAPE& feature, std::string_view* ewkb);

 private:
  class Output;
  int32_t uncompress(const GX_SHAPE& feature);
  int32_t put(Output& out) const;

  const GX_COORDREF* coordref_;
  EwkbColumn column_;
  FeatureShape shape_;
  FeatureBytes bytes_;
};

}  // namespace kob

#endif  // KOB_BASE_FEATURE_EWKB_H_
