// Codes of cells for applications.
#include "kob/cell_codes.h"

#include <algorithm>

#include "base/geometry/cell_math.h"
#include "base/projection/ku.h"
#include "base/system/wide_string.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

// Counts the terminating null, so calc_top_edge takes unit names of up to 31 characters.
constexpr size_t kUnitNameSize = 32;

// Buffers that callers size with the GX constants go straight to library functions that write
// codes of the TQ sizes, so the two must agree. The unary plus compares them as plain integers,
// whatever types they are declared with.
static_assert(+GX_GEOHASH_SIZE == +TQ_GEOHASH_SIZE && +GX_CELL_CODE_SIZE == +TQ_CELL_CODE_SIZE);

// Only the low byte of a unit would be left.
bool is_no_letter(WChar unit) {
  // U+0130, for example, would be left as 0x30, the digit 0, and the text could name a cell the
  // caller did not mean.
  return unit > 127;
}

// An argument as the shape library takes it. A code that is too long is refused: cut off, it would
// name another cell. So would one with letters that no code has.
template <size_t N>
class Code {
 public:
  // Construction does not fail but keeps a status. A caller has to look at status() before text(),
  // because after a refusal text() is the empty string.
  explicit Code(const WChar* code) {
    if (!code) {
      status_ = GXE_NULL_POINTER;
    } else if (view(code).size() >= N || std::ranges::any_of(view(code), is_no_letter)) {
      // N includes the terminating null: with N = 40 a code of 39 letters passes and one of 40 is
      // refused.
      status_ = GXE_INVALID_PARAMETER;
    } else {
      // The text has at most N - 1 units here, none above 127, so it fits with its terminator and
      // narrowing loses nothing.
      GXS_ACharsFromWChars(text_, code, -1);
    }
  }
  int32_t status() const { return status_; }
  const char* text() const { return text_; }

 private:
  char text_[N] = "";
  int32_t status_ = GXE_SUCCESS;
};
using Geohash = Code<TQ_GEOHASH_SIZE>;
using CellCode = Code<TQ_CELL_CODE_SIZE>;

// Compares the geographic system beneath the shape's coordinates, not the coordinate system
// itself. Metres in Pseudo-Mercator therefore pass, while longitudes and latitudes on ED50 get
// GXE_INCOMPATIBLE_COORDREFS.
int32_t check_wgs84(const GX_SHAPE& shape) {
  const KU_COORDSYS* system = shape.coordref ? shape.coordref->coordsys : nullptr;
  if (!ku_geogcs_p(system)) system = ku_projcs_geogcs(system);
  return ku_geogcs_eq(system, kob::shape::wgs84()) ? GXE_SUCCESS : GXE_INCOMPATIBLE_COORDREFS;
}

int32_t center_to_geohash(const GX_SHAPE* shape, int16_t precision, const KU_GEOGTRAN* geogtran,
                          int32_t direction, char* geohash) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!geohash) return GXE_NULL_POINTER;
  // Without a transformation the coordinates must already be on WGS 84, since nothing would shift
  // them. The caller's direction means nothing then and is replaced by -1.
  if (!geogtran) {
    if (int32_t status = check_wgs84(*shape)) return status;
    direction = -1;
  }
  return status_of(TqShapeCenterToGeohash(shape, precision, geogtran, direction, geohash));
}

// For the codes that need to know the grid.
template <class Function, class... Arguments>
int32_t center_to_code(const GX_SHAPE* shape, const TqGeoShapeInfo* info, char* code,
                       Function function, Arguments... arguments) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!code || !info) return GXE_NULL_POINTER;
  // The extra arguments go between the grid and the buffer, which suits both library functions
  // used here: squares add the precision, triangles the precision and the orientation.
  return status_of(function(shape, info, arguments..., code));
}

int32_t from_geohash(const Geohash& code, int16_t precision, int32_t option_mask, GX_SHAPE* shape) {
  // A refused code ends here, before the library sees the shape, so the shape keeps its geometry.
  if (code.status()) return code.status();
  return status_of(TqShapeFromGeohash(code.text(), precision, option_mask, shape));
}

int32_t from_square(const CellCode& code, const TqGeoShapeInfo* info, int16_t precision,
                    int32_t option_mask, GX_SHAPE* shape) {
  if (code.status()) return code.status();
  return status_of(TqShapeFromZidariroz(code.text(), info, precision, option_mask, shape));
}

int32_t square_envelope(const CellCode& code, const TqGeoShapeInfo* info, int16_t precision,
                        GX_ENVELOPE* envelope) {
  if (code.status()) return code.status();
  if (!info || !envelope) return GXE_NULL_POINTER;
  return status_of(TqZidarirozGetEnvelope(code.text(), info, precision, envelope));
}

// The envelope is taken from geometry: the triangle is built in a temporary shape on `coordref`
// and then measured. `envelope` is handed over in the last call, so a failure on the way leaves it
// as it was.
int32_t triangle_envelope(const CellCode& code, const TqGeoShapeInfo* info,
                          const GX_COORDREF* coordref, int16_t precision, int16_t orientation,
                          GX_ENVELOPE* envelope) {
  if (code.status()) return code.status();
  if (!info || !envelope) return GXE_NULL_POINTER;
  GX_SHAPE* made = nullptr;
  if (int32_t fault = TqShapeCreate(coordref, &made)) return status_of(fault);
  // Takes ownership at once, so that the early return below and the normal one both free the
  // shape.
  const std::unique_ptr<GX_SHAPE, void (*)(GX_SHAPE*)> triangle(made, TqShapeFree);
  if (int32_t fault =
          TqShapeFromGeohexTriangleTri(code.text(), info, precision, orientation, 1, made)) {
    return status_of(fault);
  }
  return status_of(TqShapeGetExtent(made, 0, envelope));
}

int32_t triangles_from_hex(const Code<GX_HEX_CODE_SIZE>& code, const TqGeoShapeInfo* info,
                           int16_t precision, int32_t orientation, WChar* triangles) {
  if (code.status()) return code.status();
  if (!info || !triangles) return GXE_NULL_POINTER;
  char found[GX_TRIANGLE_LIST_SIZE] = "";
  const int32_t fault =
      TqTriangleCodeFromGeohexCodeTri(code.text(), info, precision, orientation, found);
  // Copied on success only: after a failure the caller's list still has its former contents. The
  // buffer behind `triangles` needs room for the whole list, as no size is passed.
  if (!fault) GXS_WCharsFromAChars(triangles, found, -1);
  return status_of(fault);
}

int32_t calc_top_edge(const GX_COORDREF* coordref, int16_t precision, const WChar* unit_name,
                      double* length) {
  if (!unit_name) return GXE_NULL_POINTER;
  // A name of 32 units would need 33 with its terminator and is refused rather than cut.
  if (view(unit_name).size() >= kUnitNameSize) return GXE_INVALID_PARAMETER;
  char unit[kUnitNameSize];
  GXS_ACharsFromWChars(unit, unit_name, -1);
  // The library takes the precision unsigned, so -1 would arrive as 65535.
  return status_of(
      TqCoordRefCalcGeohashTopEdge(coordref, static_cast<uint16_t>(precision), unit, length));
}

}  // namespace

// `gt_direction` counts only together with a transformation; with a null `geog_tran_WGS84` it is
// ignored.
int32_t GX_shape_center_to_geohash(const GX_SHAPE* shape, int16_t precision,
                                   const KU_GEOGTRAN* geog_tran_WGS84, int32_t gt_direction,
                                   char* geohash) {
  return TRACED(center_to_geohash(shape, precision, geog_tran_WGS84, gt_direction, geohash),
                IN(shape), IN(precision), IN(geog_tran_WGS84), IN(gt_direction), ADR(geohash),
                OUT(geohash));
}
int32_t GX_shape_center_to_zidariroz(const GX_SHAPE* shape, const TqGeoShapeInfo* gs_info,
                                     int16_t precision, char* zidariroz) {
  return TRACED(center_to_code(shape, gs_info, zidariroz, TqShapeCenterToZidariroz, precision),
                IN(shape), IN(gs_info), IN(precision), ADR(zidariroz), OUT(zidariroz));
}
int32_t GX_shape_center_to_triangle(const GX_SHAPE* shape, const TqGeoShapeInfo* gs_info,
                                    int16_t precision, int16_t orientation, char* triangle) {
  return TRACED(center_to_code(shape, gs_info, triangle, TqShapeCenterToGeohexTriangleTri,
                               precision, orientation),
                IN(shape), IN(gs_info), IN(precision), IN(orientation), ADR(triangle),
                OUT(triangle));
}

// The temporary Geohash outlives the call it is passed to, so the pointer from text() stays valid
// while the library reads it.
int32_t GX_shape_from_geohash(const WChar* geohash, int16_t precision, int32_t option_mask,
                              GX_SHAPE* shape) {
  return TRACED(from_geohash(Geohash(geohash), precision, option_mask, shape), IN(geohash),
                IN(precision), IN(option_mask), ADR(shape), OUT(shape));
}
int32_t GX_shape_from_zidariroz(const WChar* zidariroz, const TqGeoShapeInfo* gsInfo,
                                int16_t precision, int32_t option_mask, GX_SHAPE* shape) {
  return TRACED(from_square(CellCode(zidariroz), gsInfo, precision, option_mask, shape),
                IN(zidariroz), IN(gsInfo), IN(precision), IN(option_mask), ADR(shape), OUT(shape));
}

int32_t GX_zidariroz_get_envelope(const WChar* zidariroz, const TqGeoShapeInfo* gs_info,
                                  int16_t precision, GX_ENVELOPE* p_ext) {
  return TRACED(square_envelope(CellCode(zidariroz), gs_info, precision, p_ext), IN(zidariroz),
                IN(gs_info), IN(precision), ADR(p_ext), OUT(p_ext));
}
// Needs `coord_ref` beside the grid because the triangle becomes a shape before its extent is
// known; squares do without.
int32_t GX_triangle_get_envelope(const WChar* triangle, const TqGeoShapeInfo* gs_info,
                                 const GX_COORDREF* coord_ref, int16_t precision,
                                 int16_t orientation, GX_ENVELOPE* p_ext) {
  return TRACED(
      triangle_envelope(CellCode(triangle), gs_info, coord_ref, precision, orientation, p_ext),
      IN(triangle), IN(gs_info), IN(coord_ref), IN(precision), IN(orientation), ADR(p_ext),
      OUT(p_ext));
}

// Makes the grid description that the square, triangle and hexagon functions take as `gs_info`, so
// callers need it before those.
int32_t GX_coordref_calc_geoshape_info(const GX_COORDREF* coordref, TqGeoShapeInfo* gsInfo) {
  return TRACED(status_of(TqCoordRefCalcGeoShapeInfo(coordref, gsInfo)), ADR(coordref), ADR(gsInfo),
                OUT(gsInfo));
}
int32_t GX_coordref_calc_geohash_topedge(const GX_COORDREF* coordref, int16_t precision,
                                         const WChar* unit_name, double* top_edge_length) {
  return TRACED(calc_top_edge(coordref, precision, unit_name, top_edge_length), ADR(coordref),
                IN(precision), IN(unit_name), ADR(top_edge_length), OUT(top_edge_length));
}

int32_t GX_lod_triangles_from_hex(const WChar* hex_bin, const TqGeoShapeInfo* gs_info,
                                  int16_t precision, int32_t orientation, WChar* triangle_bins) {
  return TRACED(triangles_from_hex(Code<GX_HEX_CODE_SIZE>(hex_bin), gs_info, precision, orientation,
                                   triangle_bins),
                IN(hex_bin), IN(gs_info), IN(precision), IN(orientation), OUT(triangle_bins));
}
