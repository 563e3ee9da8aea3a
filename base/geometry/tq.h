// The shape library: shapes in whole system units, what can be asked of them and made from them,
// and the coordinate references that give the units their meaning. Relations are exact; GEOS does
// overlays and buffers; PROJ, through ku.h, what has to do with the earth.
//
// Rules that hold for every function:
//
// - The status is 0 or one of the codes below. A null shape gives TQ_NULL_SHAPE, another null
//   pointer that must not be one TQ_NULL_POINTER, a value out of range TQ_BAD_VALUE. A predicate
//   answers 0 or 1.
// - Plane coordinates are doubles in the unit of the coordinate system; inside a shape they are
//   whole system units, 0 to 2^53 (2^31 - 1 for a reference of 32 bits): TQ_OUT_OF_RANGE for any
//   other.
// - The points of a shape with several parts lie one part after the other with a separator, the
//   point (-1, 0) with z 0 and m -1, between them; num_points counts it. The rings of one part
//   follow each other without one, each closed on its first point: the shell first, then its holes.
//   Shells run counter-clockwise, holes clockwise.
// - A constructor writes into an existing shape, which keeps its coordinate reference, and computes
//   its envelope. What is derived from other shapes brings the reference of the first of them.
//   Source and target may be the same. A failure leaves the target as it was.
// - Arrays, parametric descriptions and description texts inside the records come from malloc:
//   their owners give them back with free.
// - A shape marked read-only refuses every change with TQ_READ_ONLY.
// - No function throws, and every one may be called on any thread; a shape serves one thread at a
//   time.
#ifndef KOB_BASE_GEOMETRY_TQ_H_
#define KOB_BASE_GEOMETRY_TQ_H_

#include <stdio.h>

#include "kob/coordref.h"
#include "kob/shape.h"
#include "kob/types.h"

// Codes, and the status that the interface gives for one.
#define TQ_CODE(name, number, status) inline constexpr int32_t TQ_##name = number;
#include "base/geometry/tq_codes.inc"
#undef TQ_CODE
GX_API int32_t GXS_map_shape_error_to_kob(int32_t code);
// Answers rather than failures.
inline constexpr int32_t TQ_NOT_RELATED = -2000;
inline constexpr int32_t TQ_NEEDS_REORDERING = -4001;
inline constexpr int32_t TQ_NO_CHANGE = -4002;
inline constexpr int32_t TQ_NO_AREA = -4003;

// The separator of parts.
#define TQ_SEPARATOR_X (-1)
#define TQ_SEPARATOR_Y 0
// A measure that is not there.
#define TQ_NO_MEASURE (-1)

// --- Shape records ---

// Makes a record usable: sets its marker and gives it a coordinate reference of its own, a copy of
// `coordref` or an empty one.
GX_API int32_t TqsShapeInit(const GX_COORDREF* coordref, GX_SHAPE* shape);
GX_API int32_t TqShapeCreate(const GX_COORDREF* coordref, GX_SHAPE** shape);
GX_API void TqShapeFree(GX_SHAPE* shape);  // all of it; null is ignored
// Frees the arrays, the parametric description, the cache and the reference; the record itself
// stays.
GX_API void TqsShapeFree(GX_SHAPE* shape);
GX_API void TqShapeFreeArray(int32_t count, GX_SHAPE** shapes);

// Copies geometry, feature id and reference. Neither the read-only mark nor the compressed feature,
// the annotation or the CAD data is copied. The target is a shape in use; for TqsShapeDuplicate it
// is raw, zero-filled memory.
GX_API int32_t TqShapeDuplicate(const GX_SHAPE* source, GX_SHAPE* target);
GX_API int32_t TqsShapeDuplicate(const GX_SHAPE* source, GX_SHAPE* target);
// Exchanges all that TqShapeDuplicate copies. That takes no memory: so what was made aside comes
// into a shape whole, or not at all.
void TqsShapeExchange(GX_SHAPE* first, GX_SHAPE* second);
// Copies all but the reference and the marker. The TARGET comes first.
GX_API int32_t TqsShapeMemcpy(GX_SHAPE* target, const GX_SHAPE* source);

GX_API int32_t TqsShapeIsActive(const GX_SHAPE* shape);
GX_API int32_t TqsShapeSetActive(GX_SHAPE* shape);
GX_API int32_t TqShapeIsReadOnly(const GX_SHAPE* shape);
GX_API int32_t TqShapeSetReadOnly(GX_SHAPE* shape);

// Makes room for at least `count` points, with z and m arrays where asked for. Arrays that exist
// grow with the rest and keep their contents; none is dropped because its flag is 0.
GX_API int32_t TqsShapeAllocate(GX_SHAPE* shape, int32_t count, int32_t has_z, int32_t has_m);
GX_API int32_t TqShapeAllocate(GX_SHAPE* shape, int32_t count, int32_t has_z, int32_t has_m);
GX_API void TqsShapeSortStoreFree(GX_SHAPE* shape);

// Flags that tell whether extent, area and length are computed.
GX_API int32_t TqsShapeSetCalcFlags(GX_SHAPE* shape, int32_t value);  // all at once
GX_API int32_t TqsShapeIsExtentFlagSet(const GX_SHAPE* shape);
GX_API int32_t TqsShapeSetExtentFlag(GX_SHAPE* shape, int32_t value);
GX_API int32_t TqsShapeSetAreaFlag(GX_SHAPE* shape, int32_t value);
GX_API int32_t TqsShapeSetLengthFlag(GX_SHAPE* shape, int32_t value);

// Compute envelope (with the ranges of z and m), area and length into the record, in system units.
GX_API int32_t TqsNvelop(GX_SHAPE* shape);
GX_API int32_t TqsShapeArea(GX_SHAPE* shape);
GX_API int32_t TqsShapeLength(GX_SHAPE* shape);

// 0, or the rule of validity that the shape breaks.
GX_API int32_t TqsShapeVerify(const GX_SHAPE* shape);
GX_API int32_t TqShapeIs32bitSafe(const GX_SHAPE* shape);
// Writes the description of a parametric shape as lines, each behind `indent`; nothing for another.
GX_API int32_t TqsShapePrintParameters(const GX_SHAPE* shape, const char* indent, FILE* file);

// --- Parametric shapes ---

// Bytes of the description in XDR form, known from its type and flags; -1 for an unknown type.
GX_API int32_t TqsParametricShapeXDRBufferSize(const PARAMETRIC_SHAPE* parametric);
// Number of points that stand for the curve. The shape may hold nothing but its description and the
// parametric flags.
GX_API int32_t TqsShapeGetNumParametricPts(const GX_SHAPE* shape);
// Fill and drop the point arrays; a shape that is not parametric stays as it is.
GX_API int32_t TqsShapeGenerateParametricPts(GX_SHAPE* shape);
GX_API int32_t TqsShapeRemoveParametricPts(GX_SHAPE* shape);
// Points in place of the description.
GX_API int32_t TqsShapeMakeNonParametric(GX_SHAPE* shape);
// The envelope from the description alone.
GX_API int32_t TqsParametricNvelop(GX_SHAPE* shape);

// --- Units and envelopes ---

// (value - false_origin) x units, rounded. Negative results are given; beyond 2^53 TQ_OUT_OF_RANGE.
GX_API int32_t TqsValueToSystem(double false_origin, double units, double value, int64_t* system);
// The way back, tidied with the rounding value, so that 0.1 comes back as 0.1 and turns into the
// same system value again.
GX_API int32_t TqsValueToPlane(double false_origin, double units, double round, double half_su,
                               int64_t system, double* value);
// The rounding value of units: the smallest power of ten that is at least ten times the units.
GX_API double TqsCalcCRound(double units);
// Half a system unit: 0.5 / round.
GX_API double TqsCalcHalfSU(double round);
GX_API int32_t TqsEnvelopeToSystem(const GX_COORDREF* coordref, const GX_ENVELOPE* plane,
                                   GX_SYSTEM_ENVELOPE* system);
GX_API int32_t TqsEnvelopeToPlane(const GX_COORDREF* coordref, const GX_SYSTEM_ENVELOPE* system,
                                  GX_ENVELOPE* plane);
// Rounds as the constructors do. `z`, `m` and their outputs may be null.
GX_API int32_t TqsSimplePointsToSystem(const GX_COORDREF* coordref, int32_t count,
                                       const GX_POINT* points, const double* z, const double* m,
                                       GX_SYSTEM_POINT* system_points, int64_t* system_z,
                                       int64_t* system_m);

// --- Constructors ---

// `z` and `m` hold a value per point, or are null. `part_offsets` holds the index of each part's
// first point; null for one part.
GX_API int32_t TqShapeGeneratePoint(int32_t num_pts, const GX_POINT* points, const double* z,
                                    const double* m, GX_SHAPE* target);
GX_API int32_t TqShapeGenerateLine(int32_t num_pts, int32_t num_parts, const int32_t* part_offsets,
                                   const GX_POINT* points, const double* z, const double* m,
                                   GX_SHAPE* target);
GX_API int32_t TqShapeGenerateSimpleLine(int32_t num_pts, int32_t num_parts,
                                         const int32_t* part_offsets, const GX_POINT* points,
                                         const double* z, const double* m, GX_SHAPE* target);
GX_API int32_t TqShapeGeneratePolygon(int32_t num_pts, int32_t num_parts,
                                      const int32_t* part_offsets, const GX_POINT* points,
                                      const double* z, const double* m, GX_SHAPE* target);
GX_API int32_t TqShapeGenerateRectangle(const GX_ENVELOPE* rect, GX_SHAPE* target);

// Curves kept by their parameters, with num_pts points standing for them. Angles in degrees,
// counter- clockwise from east; a wedge runs counter-clockwise from start to end.
GX_API int32_t TqShapeGenerateCircle(const GX_POINT* center, double radius, int32_t num_pts,
                                     GX_SHAPE* target);
GX_API int32_t TqShapeGenerateCircleZM(const GX_KOBPOINT* center, double radius, int32_t num_pts,
                                       int32_t has_z, int32_t has_m, GX_SHAPE* target);
GX_API int32_t TqShapeGenerateEllipse(const GX_POINT* center, double semi_major_axis,
                                      double semi_minor_axis, double angle, int32_t num_pts,
                                      GX_SHAPE* target);
GX_API int32_t TqShapeGenerateEllipseZM(const GX_KOBPOINT* center, double semi_major_axis,
                                        double semi_minor_axis, double angle, int32_t num_pts,
                                        int32_t has_z, int32_t has_m, GX_SHAPE* target);
GX_API int32_t TqShapeGenerateWedge(const GX_POINT* center, double start_angle, double end_angle,
                                    double outer_radius, double inner_radius, int32_t num_pts,
                                    GX_SHAPE* target);
GX_API int32_t TqShapeGenerateWedgeZM(const GX_KOBPOINT* center, double start_angle,
                                      double end_angle, double outer_radius, double inner_radius,
                                      int32_t num_pts, int32_t has_z, int32_t has_m,
                                      GX_SHAPE* target);

// One part, counted from 1.
GX_API int32_t TqShapeGenerateFromPart(const GX_SHAPE* source, int32_t part, GX_SHAPE* target);

// From outside forms. `length` receives what was read. Well-known binary carries no length of its
// own, so only its reader can tell where it ends: the bytes must be whole. Use the bounded form for
// others. With `try_clean` a shape that breaks a rule is repaired as by TqShapeRepair.
GX_API int32_t TqShapeFromWkb(const uint8_t* wkb, int32_t* length, GX_SHAPE* shape);
GX_API int32_t TqShapeFromWkbBounded(const uint8_t* wkb, int32_t size, int32_t try_clean,
                                     int32_t* length, GX_SHAPE* shape);
GX_API int32_t TqShapeFromBinaryEx(const uint8_t* binary, int32_t* length, GX_SHAPE* shape,
                                   int32_t reserved, int32_t check, int32_t try_clean);
// `sql_type` is the type that the text must have, 0 for any; `found_type` receives the one it has.
GX_API int32_t TqShapeFromText(int32_t sql_type, const char* text, int32_t* found_type,
                               GX_SHAPE* shape);

// --- Accessors ---

// Parts and subparts (the rings of an area) count from 1; part 0 is the whole shape.

GX_API int32_t TqShapeGetType(const GX_SHAPE* shape, int32_t* type);
GX_API int32_t TqShapeGetNumParts(const GX_SHAPE* shape, int32_t* num_parts, int32_t* num_subparts);
GX_API int32_t TqShapeGetNumSubParts(const GX_SHAPE* shape, int32_t part, int32_t* num_subparts);
// Points without the separators: what TqShapeGetAllPoints writes.
GX_API int32_t TqShapeGetNumPoints(const GX_SHAPE* shape, int32_t part, int32_t subpart,
                                   int32_t* num_pts);

// The direction in which rings are handed out.
enum { TQ_DEFAULT_ROTATION = 0, TQ_LEFT_HAND_ROTATION = 1, TQ_RIGHT_HAND_ROTATION = 2 };
// Offsets are indexes of first points; any output but the points may be null.
GX_API int32_t TqShapeGetPoints(const GX_SHAPE* shape, int32_t part, int32_t rotation,
                                int32_t* subpart_offsets, GX_POINT* points, double* z, double* m);
GX_API int32_t TqShapeGetAllPoints(const GX_SHAPE* shape, int32_t rotation, int32_t* part_offsets,
                                   int32_t* subpart_offsets, GX_POINT* points, double* z,
                                   double* m);

GX_API int32_t TqShapeGetExtent(const GX_SHAPE* shape, int32_t part, GX_ENVELOPE* extent);
GX_API int32_t TqShapeGetArea(const GX_SHAPE* shape, int32_t part, double* area);
GX_API int32_t TqShapeGetLength(const GX_SHAPE* shape, int32_t part, double* length);
GX_API int32_t TqShapeGet3DLength(const GX_SHAPE* shape, int32_t part, double* length);
GX_API int32_t TqShapeGetZRange(const GX_SHAPE* shape, int32_t part, double* min, double* max);
GX_API int32_t TqShapeGetMRange(const GX_SHAPE* shape, int32_t part, double* min, double* max);
// In a named unit, on the spheroid for a geographic system. TQ_BAD_UNIT for a name nobody knows.
GX_API int32_t TqShapeGetAreaLU(const GX_SHAPE* shape, const char* unit_name, double* area);
GX_API int32_t TqShapeGetLengthLU(const GX_SHAPE* shape, const char* unit_name, double* length);
GX_API int32_t TqShapeGetCoordRef(const GX_SHAPE* shape, GX_COORDREF* coordref);

GX_API int32_t TqShapeGetParametricType(const GX_SHAPE* shape, int32_t* type);
GX_API int32_t TqShapeGetCircle(const GX_SHAPE* shape, GX_KOBPOINT* center, double* radius,
                                int32_t* num_pts, int32_t* has_z, int32_t* has_m);
GX_API int32_t TqShapeGetEllipse(const GX_SHAPE* shape, GX_KOBPOINT* center, double* angle,
                                 double* semi_major_axis, double* semi_minor_axis, int32_t* num_pts,
                                 int32_t* has_z, int32_t* has_m);
GX_API int32_t TqShapeGetWedge(const GX_SHAPE* shape, GX_KOBPOINT* center, double* start_angle,
                               double* end_angle, double* outer_radius, double* inner_radius,
                               int32_t* num_pts, int32_t* has_z, int32_t* has_m);

// A point for a label: inside an area, on a line.
GX_API int32_t TqShapeGenerateLabelPoint(const GX_SHAPE* shape, GX_POINT* point);
// With inside_test 0 the distance from an area's boundary counts also for what lies inside it.
GX_API int32_t TqShapeCalculateDistance(const GX_SHAPE* first, const GX_SHAPE* second,
                                        double* distance, int32_t inside_test);
GX_API int32_t TqShapeCalculateDistanceLU(const GX_SHAPE* first, const GX_SHAPE* second,
                                          const char* unit_name, double* distance,
                                          int32_t inside_test);

GX_API int32_t TqShapeIs3D(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsMeasured(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsNil(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsParametric(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsPoint(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsLine(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsSimpleLine(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsPolygon(const GX_SHAPE* shape);
GX_API int32_t TqShapeIsMultipart(const GX_SHAPE* shape);

// --- Relations ---

GX_API int32_t TqShapeIsContaining(const GX_SHAPE* first, const GX_SHAPE* second);
GX_API int32_t TqShapeIsCrossing(const GX_SHAPE* first, const GX_SHAPE* second);
GX_API int32_t TqShapeIsDisjoint(const GX_SHAPE* first, const GX_SHAPE* second);
GX_API int32_t TqShapeIsEqual(const GX_SHAPE* first, const GX_SHAPE* second);
GX_API int32_t TqShapeIsOverlapping(const GX_SHAPE* first, const GX_SHAPE* second);
GX_API int32_t TqShapeIsTouching(const GX_SHAPE* first, const GX_SHAPE* second);
GX_API int32_t TqShapeIsWithin(const GX_SHAPE* first, const GX_SHAPE* second);

// What TqShapeFindRelation says in its mask.
enum {
  TQ_RELATION_DISJOINT = 0x1,
  TQ_RELATION_TOUCHES = 0x2,
  TQ_RELATION_CROSSES = 0x4,
  TQ_RELATION_OVERLAPS = 0x8,
  TQ_RELATION_CONTAINS = 0x10,
  TQ_RELATION_WITHIN = 0x20,
  TQ_RELATION_EQUALS = 0x40
};
// `dimensions` receives the dimension (-1 for none, 0, 1, 2) of the intersections of interior,
// boundary and exterior of the first shape with those of the second, row by row.
GX_API int32_t TqShapeFindRelation(const GX_SHAPE* first, const GX_SHAPE* second,
                                   int32_t dimensions[3][3], int32_t* mask);

// Relation texts: patterns of nine characters, T, F, *, 0, 1 or 2, for the matrix above, joined by
// AND, OR and NOT and grouped by brackets: "T*F**F*** OR NOT FF*FF****". Case does not matter.
// TqCompareCompile makes the tidied text, at most 255 bytes, so that it can travel.
GX_API int32_t TqCompareCompile(const char* text, char** code);
GX_API int32_t TqCodeRelease(const char* code);  // release of the language that the code needs: 1
GX_API void TqCodeFree(char* code);
// 1 when the relation holds, 0 when not, else a code.
GX_API int32_t TqEvaluateRelation(int32_t first_type, int32_t second_type, int32_t mask,
                                  const int32_t dimensions[3][3], const char* code);
GX_API int32_t TqShapeRelation(const GX_SHAPE* first, const GX_SHAPE* second, int32_t strict_2d,
                               const char* text, int32_t* result);

// Testing many shapes against one filter. F is the filter, S the shape that is tested.
enum {
  TQ_SM_CP = 2,            // F and S have a vertex in common
  TQ_SM_LCROSS = 3,        // their lines or boundaries cross
  TQ_SM_COMMON = 4,        // they have a segment in common
  TQ_SM_CP_OR_LCROSS = 5,  // 2 or 3
  TQ_SM_ET_OR_AI = 6,      // they have any point in common
  TQ_SM_AI = 7,            // their interiors meet
  TQ_SM_AI_NO_ET = 8,      // their interiors meet, their boundaries don't
  TQ_SM_PC = 9,            // F lies in S
  TQ_SM_SC = 10,           // S lies in F
  TQ_SM_PC_NO_ET = 11,     // F lies in S and their boundaries don't meet
  TQ_SM_SC_NO_ET = 12,     // S lies in F and their boundaries don't meet
  TQ_SM_PIP = 13,          // the first point of F lies in the area S
  TQ_SM_IDENTICAL = 15,    // they are equal
  TQ_SM_CBM = 16           // only the matrix is wanted
};
// One filter, prepared at its first use; zero-fill it but for `filter`.
typedef struct TQ_SEARCH {
  const GX_SHAPE* filter;
  void* prepared;
} TQ_SEARCH;
// 0 when the relation holds, TQ_NOT_RELATED when it does not, else a code. `mask` and `dimensions`
// (only filled for TQ_SM_CBM) may be null.
GX_API int32_t TqsSrchComp(TQ_SEARCH* search, const GX_SHAPE* shape, int32_t method, int32_t* mask,
                           int32_t dimensions[3][3]);
GX_API void TqsSrchFree(TQ_SEARCH* search);
// Does the relation hold for all shapes that lie within the filter's area and don't touch its
// edges?
GX_API int32_t TqsHoldsWithin(int32_t method);

// --- Overlay and derivation ---

// Results lie on whole system units and are valid. A point that a source has too keeps its z and m;
// the others get the z of the nearest place on a source's outline, and no measure. Nothing left is
// a nil shape. Both sources have the same coordinate reference: TQ_INCOMPATIBLE_COORDREFS. Result
// arrays go back with TqShapeFreeArray.

GX_API int32_t TqShapeDifference(const GX_SHAPE* first, const GX_SHAPE* second, GX_SHAPE* target);
// These two join only shapes of the same dimension: TQ_INCOMPATIBLE_TYPES.
GX_API int32_t TqShapeSymmetricalDifference(const GX_SHAPE* first, const GX_SHAPE* second,
                                            GX_SHAPE* target);
GX_API int32_t TqShapeUnion(const GX_SHAPE* first, const GX_SHAPE* second, GX_SHAPE* target);
// A shape for each kind that the intersection holds: areas, lines, points.
GX_API int32_t TqShapeIntersect(const GX_SHAPE* first, const GX_SHAPE* second, int32_t* count,
                                GX_SHAPE*** shapes);
// The intersection, and what each shape has for itself. TQ_ALL_SLIVERS when two areas overlap by
// less than a system unit.
GX_API int32_t TqShapeOverlay(const GX_SHAPE* first, const GX_SHAPE* second, int32_t* count,
                              GX_SHAPE* first_remainder, GX_SHAPE*** common,
                              GX_SHAPE* second_remainder);
// What lies in the window, as far as it has the source's dimension.
GX_API int32_t TqShapeClip(const GX_SHAPE* source, const GX_ENVELOPE* window, GX_SHAPE* target);

// Another type with the same points. Areas become their rings and closed lines areas; a point
// becomes nothing else: TQ_INCOMPATIBLE_TYPES.
GX_API int32_t TqShapeAsLine(const GX_SHAPE* source, GX_SHAPE* target);
GX_API int32_t TqShapeAsPoint(const GX_SHAPE* source, GX_SHAPE* target);
GX_API int32_t TqShapeAsPolygon(const GX_SHAPE* source, GX_SHAPE* target);
GX_API int32_t TqShapeAsSimpleLine(const GX_SHAPE* source, GX_SHAPE* target);

// What TqShapeBuild makes of the lines of a shape, or of the rings of an area.
enum {
  TQ_BUILD_SIMPLE_LINES = 1,       // split where they cross, joined where just two ends meet
  TQ_BUILD_FROM_ALL_RINGS = 2,     // areas of all faces; what lies within an area is a hole
  TQ_BUILD_COUNTER_CLOCKWISE = 3,  // areas of counter-clockwise rings less the clockwise ones
  TQ_BUILD_FROM_COUNTER_CLOCKWISE_RINGS = 4,  // areas of these rings, without holes
  TQ_BUILD_FROM_CLOCKWISE_RINGS = 5
};
// Without `dissolve` lines are not joined, and rings of one direction that overlap or share a
// border, which one shape can't hold, give TQ_PARTS_OVERLAP; with it they become one. `match_mask`
// keeps lines apart whose ends meet in x and y only: 1 where their z differs, 2 where their measure
// does.
GX_API int32_t TqShapeBuild(const GX_SHAPE* source, int32_t mode, int32_t dissolve,
                            int32_t match_mask, GX_SHAPE* target);
// Leaves points out that lie nearer than `distance` to the last one kept. Ends stay; rings that
// lose their area go.
GX_API int32_t TqShapeFilterCoordinates(const GX_SHAPE* source, double distance, GX_SHAPE* target);
// Everything within the distance; a negative one makes an area smaller. Round corners get as many
// points as `max_pts`, 0 for any number, allows. TQ_CORRIDOR_OUT_OF_RANGE beyond the system units.
GX_API int32_t TqShapeGenerateBuffer(const GX_SHAPE* source, double distance, int32_t max_pts,
                                     GX_SHAPE* target);
// The distance in a named unit, on the spheroid for a geographic system, with so many segments to a
// full circle. Exact around the middle of each part; 500 km from there it errs by a thousandth.
GX_API int32_t TqShapeGenerateBufferLU(const GX_SHAPE* source, const char* unit_name,
                                       double distance, int32_t num_segments, int32_t max_pts,
                                       GX_SHAPE* target);
// An area, or a line or point when there is no more to it.
GX_API int32_t TqShapeGenerateConvexHull(const GX_SHAPE* source, GX_SHAPE* target);

// Routes: lines, or rings, whose measures tell how far along one is. TQ_NO_MEASURES when a point
// has none, or the shape has none at all.
//
// The route with a point added wherever its measure is a multiple of `delta`.
GX_API int32_t TqShapeInterpolateByMeasures(const GX_SHAPE* source, double delta, GX_SHAPE* target);
// The places with a measure, and the stretches between two: a shape of lines, when there are any,
// and one of points.
GX_API int32_t TqShapeFindAlong(const GX_SHAPE* shape, double measure, int32_t* count,
                                GX_SHAPE*** shapes);
GX_API int32_t TqShapeFindBetween(const GX_SHAPE* shape, double from, double to, int32_t* count,
                                  GX_SHAPE*** shapes);

// Grows the envelope of a shape to whole cells of a grid, at a level as the `precision` of the
// functions on cells below.
enum { TQ_BIN_GEOHASH = 1, TQ_BIN_FLAT_GEOHEX = 2, TQ_BIN_ZIDARIROZ = 3, TQ_BIN_POINTY_GEOHEX = 4 };
GX_API int32_t TqShapeExtendFilterToBin(const GX_SHAPE* envelope, int32_t bin_type, int32_t level,
                                        GX_SHAPE* target);

// --- Editing ---

// Points are found by x and y, and by measure and height where a line has several there. What comes
// out keeps the rules of its type, or the shape stays as it was. Shapes that are put together have
// the same type, reference, and z and measures or not.

// Cuts a hole into the part that the ring lies in; it may be closed or not.
GX_API int32_t TqShapeAddIsland(GX_SHAPE* shape, const GX_KOBPOINT* points, int32_t num_pts);
GX_API int32_t TqShapeDeleteIsland(GX_SHAPE* shape, const GX_POINT* point);  // the one around it
GX_API int32_t TqShapeAddPart(const GX_SHAPE* source, GX_SHAPE* target, int32_t check);
GX_API int32_t TqShapeInsertPart(const GX_SHAPE* source, int32_t part, GX_SHAPE* target);
GX_API int32_t TqShapeReplacePart(const GX_SHAPE* source, int32_t part, GX_SHAPE* target);
GX_API int32_t TqShapeDeletePart(GX_SHAPE* shape, int32_t part);
GX_API int32_t TqShapeDeletePoint(GX_SHAPE* shape, const GX_KOBPOINT* point);
GX_API int32_t TqShapeMovePoint(GX_SHAPE* shape, const GX_KOBPOINT* from, const GX_KOBPOINT* to);
// A path runs from the first over the middle to the last point, all of them vertices. These replace
// what lies between its ends: by nothing, by other points, by an arc on the side of the middle.
GX_API int32_t TqShapeDeletePath(GX_SHAPE* shape, const GX_KOBPOINT* first, const GX_KOBPOINT* mid,
                                 const GX_KOBPOINT* last);
GX_API int32_t TqShapeChangePath(GX_SHAPE* shape, const GX_KOBPOINT* first, const GX_KOBPOINT* mid,
                                 const GX_KOBPOINT* last, const GX_KOBPOINT* points,
                                 int32_t num_pts);
GX_API int32_t TqShapeReplacePathWithArc(GX_SHAPE* shape, const GX_KOBPOINT* first,
                                         const GX_KOBPOINT* mid, const GX_KOBPOINT* last,
                                         double radius, int32_t arc_segs);
// Adds `points` to the line beyond the end that lies at `endpoint`.
GX_API int32_t TqShapeExtendLine(GX_SHAPE* shape, const GX_KOBPOINT* endpoint,
                                 const GX_KOBPOINT* points, int32_t num_pts);
GX_API int32_t TqShapeMakeNil(GX_SHAPE* shape);
// Another reference, the same system units.
GX_API int32_t TqShapeSetCoordRef(GX_SHAPE* shape, const GX_COORDREF* coordref);

// 0, TQ_NEEDS_REORDERING when only rings run the wrong way, else the rule that is broken.
GX_API int32_t TqShapeTest(const GX_SHAPE* shape, int32_t* needs_reordering);
// 0, TQ_NO_CHANGE when the shape is valid, TQ_NO_AREA when nothing would be left.
GX_API int32_t TqShapeRepair(const GX_SHAPE* source, GX_SHAPE* target);

// Moves the shape into another reference, projecting it when the systems differ; without a system
// at either end the plane coordinates are taken as they are. The number of points stays the same,
// but for areas that hold a pole or are mended, and heights and measures are only rescaled. A
// transformation that leads neither from one system to the other nor back gives TQ_NOT_PROJECTED.
GX_API int32_t TqShapeChangeCoordRef(const GX_SHAPE* source, const GX_COORDREF* coordref,
                                     const KU_GEOGTRAN* geogtran, GX_SHAPE* target);
// Moves plane points as those of a shape, and rounds nothing.
GX_API int32_t TqsProjectPoints(const GX_COORDREF* from, const GX_COORDREF* to,
                                const KU_GEOGTRAN* geogtran, int32_t count, GX_POINT* points);
// How many metres on the earth one unit along the y axis is long at a place. TQ_NOT_PROJECTED where
// that can't be known, and for a reference without a system.
GX_API int32_t TqsMetresAlongY(const GX_COORDREF* coordref, const GX_POINT* place, double* metres);

// --- Export forms ---

// `room` is the size of the buffer; too small gives a code and the size that is needed.
GX_API int32_t TqShapeToWkb(const GX_SHAPE* shape, int32_t room, int32_t* size, uint8_t* wkb);
GX_API int32_t TqShapeGetWkbSize(const GX_SHAPE* shape, int32_t* size);
// Form 1 is little-endian, form 2 big-endian.
GX_API int32_t TqShapeToWkbEx(const GX_SHAPE* shape, int32_t room, int32_t reserved1, int32_t form,
                              int32_t reserved2, int32_t* size, uint8_t* wkb);
GX_API int32_t TqShapeToBinary(const GX_SHAPE* shape, int32_t room, int32_t* size, uint8_t* binary);
GX_API int32_t TqShapeGetBinarySize(const GX_SHAPE* shape, int32_t* size);
// SQL types: 4 point, 8 multipoint, 12 line, 16 polygon, 20 multiline, 24 multipolygon; + 2 with z,
// + 1 with m. A nil shape needs one to be told as an empty text of that type.
GX_API int32_t TqShapeToText(const GX_SHAPE* shape, int32_t sql_type, int32_t room, char* text);
GX_API int32_t TqShapeGetTextSize(const GX_SHAPE* shape, int32_t* size);
GX_API int32_t TqShapeToTextEx(const GX_SHAPE* shape, int32_t sql_type, int32_t room, int32_t form,
                               char* text);
GX_API int32_t TqShapeToGeoJSON(const GX_SHAPE* shape, int32_t spatial_type, char** text);
GX_API void TqJSONStringFree(char* text);

// --- Coordinate references ---

// A new reference: false origins 0, units 1, no coordinate system, no tolerances.
GX_API int32_t TqCoordRefCreate(GX_COORDREF** coordref);
GX_API void TqCoordRefFree(GX_COORDREF* coordref);
// Copies everything but the transmission text.
GX_API int32_t TqCoordRefDuplicate(const GX_COORDREF* source, GX_COORDREF* target);
GX_API int32_t TqsCoordRefMemcpy(GX_COORDREF* target, const GX_COORDREF* source);  // TARGET first
GX_API int32_t TqsCoordRefIsActive(const GX_COORDREF* coordref);

// Equal origins and units, for x and y, z and m. They come out of divisions, in each program a
// little different, so a part in 10^12 does not count.
GX_API int32_t TqsHasSameGrid(const GX_COORDREF* first, const GX_COORDREF* second);
// Equal grids, systems and tolerances; `older` leaves the tolerances out, as old peers do.
GX_API int32_t TqCoordRefIsEqual(const GX_COORDREF* first, const GX_COORDREF* second);
GX_API int32_t TqCoordRefIsEqualEx(const GX_COORDREF* first, const GX_COORDREF* second,
                                   int32_t older);
// 0, or TQ_INCOMPATIBLE_COORDREFS with what differs between the shape's reference (here) and that
// of where it is to go.
GX_API int32_t TqsCompareCoordRefs(const GX_COORDREF* here, const GX_COORDREF* there,
                                   int32_t older);

// What the calling thread's last refusal was about, when it led to this status of the interface: "x
// is 5000; the reference keeps -400 to 1747.48". Empty when that is not known.
GX_API int32_t TqsGetReason(int32_t status, char* text, int32_t capacity);
// For a status that somebody else's library explains. Of long texts it keeps the beginning.
GX_API void TqsSetReason(int32_t status, const char* text);
// At the start of a request, so that an old refusal does not explain a new one.
GX_API void TqsForgetReason();

// 0 when both have the same system and the basic range fits into that of the high-precision one.
GX_API int32_t TqCoordrefHighBasicCompatible(const GX_COORDREF* basic, const GX_COORDREF* high,
                                             int32_t has_z, int32_t has_m);

// Getters lend the object, setters take a copy.
GX_API int32_t TqCoordRefGetCoordSys(const GX_COORDREF* coordref, KU_COORDSYS** coordsys);
GX_API int32_t TqCoordRefSetCoordSys(GX_COORDREF* coordref, const KU_COORDSYS* coordsys);
GX_API int32_t TqCoordRefGetVertCs(const GX_COORDREF* coordref, KU_VERTCS** vertcs);
GX_API int32_t TqCoordRefSetVertCs(GX_COORDREF* coordref, const KU_VERTCS* vertcs);
GX_API int32_t TqCoordRefGetId(const GX_COORDREF* coordref, int32_t* id);
GX_API int32_t TqCoordRefSetById(GX_COORDREF* coordref, int32_t id);
GX_API int32_t TqCoordRefGetVertCsId(const GX_COORDREF* coordref, int32_t* id);
GX_API int32_t TqCoordRefSetVertCsById(GX_COORDREF* coordref, int32_t id);

// The coordinate system as text, empty for none. A text that does not fit into `capacity` bytes
// gives way to its short form; when that is too long too: TQ_BAD_DESCRIPTION. It is never cut.
GX_API int32_t TqCoordRefGetDescription(const GX_COORDREF* coordref, char* description,
                                        int32_t capacity);
GX_API int32_t TqCoordRefSetByDescription(GX_COORDREF* coordref, const char* description);

GX_API int32_t TqCoordRefGetSrId(const GX_COORDREF* coordref, int32_t* srid);
GX_API int32_t TqCoordRefSetSrId(GX_COORDREF* coordref, int32_t srid);
GX_API int32_t TqCoordRefGetPrecision(const GX_COORDREF* coordref,
                                      int32_t* precision);  // 0, 32 or 64
GX_API int32_t TqCoordRefSetPrecision(GX_COORDREF* coordref, int32_t precision);

GX_API int32_t TqCoordRefGetXY(const GX_COORDREF* coordref, double* falsex, double* falsey,
                               double* units);
GX_API int32_t TqCoordRefSetXY(GX_COORDREF* coordref, double falsex, double falsey, double units);
GX_API int32_t TqCoordRefGetZ(const GX_COORDREF* coordref, double* falsez, double* units);
GX_API int32_t TqCoordRefSetZ(GX_COORDREF* coordref, double falsez, double units);
GX_API int32_t TqCoordRefGetM(const GX_COORDREF* coordref, double* falsem, double* units);
GX_API int32_t TqCoordRefSetM(GX_COORDREF* coordref, double falsem, double units);
// The range that the system units cover. Setters choose origin and units so that it fits.
GX_API int32_t TqCoordRefGetXYEnvelope(const GX_COORDREF* coordref, GX_ENVELOPE* envelope);
GX_API int32_t TqCoordRefSetXYByEnvelope(GX_COORDREF* coordref, const GX_ENVELOPE* envelope);
GX_API int32_t TqCoordRefGetZRange(const GX_COORDREF* coordref, double* min, double* max);
GX_API int32_t TqCoordRefSetZByRange(GX_COORDREF* coordref, double min, double max);
GX_API int32_t TqCoordRefGetMRange(const GX_COORDREF* coordref, double* min, double* max);
GX_API int32_t TqCoordRefSetMByRange(GX_COORDREF* coordref, double min, double max);
// TQ_NO_CLUSTER_TOLERANCE when the reference has none.
GX_API int32_t TqCoordRefGetXYClusterTol(const GX_COORDREF* coordref, double* tolerance);
GX_API int32_t TqCoordRefSetXYClusterTol(GX_COORDREF* coordref, double tolerance);
GX_API int32_t TqCoordRefGetZClusterTol(const GX_COORDREF* coordref, double* tolerance);
GX_API int32_t TqCoordRefSetZClusterTol(GX_COORDREF* coordref, double tolerance);
GX_API int32_t TqCoordRefGetMClusterTol(const GX_COORDREF* coordref, double* tolerance);
GX_API int32_t TqCoordRefSetMClusterTol(GX_COORDREF* coordref, double tolerance);

// --- Cells of the earth ---

// Three grids of cells that lie in each other. A cell's code has one character for each level, so
// the first n characters name the enclosing cell n levels down, and `precision` is the number of
// levels.
//
// - Geohash: rectangles of longitude and latitude on WGS 84, 32 in each. Up to 20 levels.
// - Zidariroz: squares of the reference's plane, 4 in each: 0 and 1 above, 2 and 3 below, from the
//   west. Up to 50 levels.
// - Geohex: equilateral triangles of the plane, 4 in each: 0 in the middle, 1 to 3 at the corners.
//   Six around a point make a hexagon. Orientation 0 gives hexagons with flat tops, 1 with points
//   on top. Up to 45 levels.
//
// A code longer than `precision` is taken up to there. A shape's centre is that of its envelope.

// The buffers for codes, terminators included.
enum { TQ_GEOHASH_SIZE = 40, TQ_CELL_CODE_SIZE = 56, TQ_TRIANGLE_CODES_SIZE = 360 };

GX_API int32_t TqCoordRefCalcGeoShapeInfo(const GX_COORDREF* coordref, TqGeoShapeInfo* info);
// The edge of a geohash cell along the equator, in a named unit.
GX_API int32_t TqCoordRefCalcGeohashTopEdge(const GX_COORDREF* coordref, uint32_t precision,
                                            const char* unit_name, double* length);

// `direction` says how a transformation is run: 1 forwards, 0 backwards, -1 as it fits.
GX_API int32_t TqShapeCenterToGeohash(const GX_SHAPE* shape, int32_t precision,
                                      const KU_GEOGTRAN* geogtran, int32_t direction, char* code);
// The cell as an area, or its centre as a point when bit 1 of `option_mask` is set.
GX_API int32_t TqShapeFromGeohash(const char* code, int32_t precision, int32_t option_mask,
                                  GX_SHAPE* shape);
GX_API int32_t TqShapeCenterToZidariroz(const GX_SHAPE* shape, const TqGeoShapeInfo* info,
                                        int32_t precision, char* code);
GX_API int32_t TqShapeFromZidariroz(const char* code, const TqGeoShapeInfo* info, int32_t precision,
                                    int32_t option_mask, GX_SHAPE* shape);
GX_API int32_t TqZidarirozGetEnvelope(const char* code, const TqGeoShapeInfo* info,
                                      int32_t precision, GX_ENVELOPE* envelope);
GX_API int32_t TqShapeCenterToGeohexTriangleTri(const GX_SHAPE* shape, const TqGeoShapeInfo* info,
                                                int32_t precision, int32_t orientation, char* code);
// With `check` the code must have exactly `precision` characters.
GX_API int32_t TqShapeFromGeohexTriangleTri(const char* code, const TqGeoShapeInfo* info,
                                            int32_t precision, int32_t orientation, int32_t check,
                                            GX_SHAPE* shape);
// The codes of a hexagon's six triangles with commas between them. A hexagon has the code of the
// one whose first corner is its centre.
GX_API int32_t TqTriangleCodeFromGeohexCodeTri(const char* hexagon, const TqGeoShapeInfo* info,
                                               int32_t precision, int32_t orientation,
                                               char* triangles);

#endif  // KOB_BASE_GEOMETRY_TQ_H_
