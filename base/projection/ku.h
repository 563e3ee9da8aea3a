// The projection library: coordinate systems, vertical systems and the transformations between
// geographic systems, over PROJ.
//
// - x points east and y north in every answer, whatever order an authority gives its axes.
// - Objects may be used on any thread, one thread at a time; none is tied to the thread that made
//   it.
// - Factories, clones and parsers give an object away, to be given back with its _del function.
//   What a getter hands out stays the property of the object it was asked of.
// - Null is taken everywhere: the answer is then null or 0.
// - Nothing is ever fetched from a network.
#ifndef KOB_BASE_PROJECTION_KU_H_
#define KOB_BASE_PROJECTION_KU_H_

#include "kob/coordref.h"
#include "kob/projection.h"
#include "kob/shape.h"
#include "kob/types.h"

// Any object of the library. Each begins with a word for its kind, so that the _p functions can
// also answer for an object of another kind.
typedef struct KU_OBJECT KU_OBJECT;
typedef struct KU_UNIT KU_UNIT;
typedef struct KU_DATUM KU_DATUM;
typedef struct KU_SPHEROID KU_SPHEROID;
typedef struct KU_AUTHORITY KU_AUTHORITY;

enum { KU_CODES_GEOGRAPHIC = 1, KU_CODES_PROJECTED = 2 };

// Where a projected system's plane begins.
typedef struct KU_PCSINFO {
  double central_meridian;  // radians
  double falsex, falsey;    // below every valid coordinate of the system, in its own unit
} KU_PCSINFO;

// --- Making and giving back ---

// What applications may make and give back themselves stands in kob/projection.h.

// The system with a code that PROJ's database has, or null when no geographic one has it.
GX_API KU_COORDSYS* ku_factory_geogcs(int32_t code);

// The code by which the factory makes this object, or 0.
GX_API int32_t ku_factory_code(const void* object);

// The least code whose system is the same as this one, or 0. Only those are compared that PROJ
// finds to be like it: all of them would take ten seconds and more.
GX_API int32_t ku_factory_find(const KU_COORDSYS* system);

// All codes of a kind, ascending; `count` is set. Given back with ku_factory_codelist_del.
GX_API int32_t* ku_factory_object_codelist(int32_t kind, int32_t* count);
GX_API void ku_factory_codelist_del(int32_t* codes);

// From well-known text or any other description that PROJ reads; null for any but a geographic
// system.
GX_API KU_COORDSYS* ku_geogcs_from_string(const char* text);
// The system itself, or the one that a system with heights has for x and y.
GX_API KU_COORDSYS* ku_horizontal_from_string(const char* text);

// Independent copies, for another owner or thread.
GX_API KU_COORDSYS* ku_coordsys_clone(const KU_COORDSYS* coordsys);
GX_API KU_VERTCS* ku_vertcs_clone(const KU_VERTCS* vertcs);
GX_API KU_GEOGTRAN* ku_geogtran_clone(const KU_GEOGTRAN* geogtran);

GX_API void ku_object_del(void* object);
GX_API void ku_geogcs_del(KU_COORDSYS* geogcs);

// --- Questions ---

// Equal by definition: names and codes don't count.
GX_API int32_t ku_object_eq(const void* a, const void* b);
GX_API int32_t ku_coordsys_eq(const KU_COORDSYS* a, const KU_COORDSYS* b);
GX_API int32_t ku_geogcs_eq(const KU_COORDSYS* a, const KU_COORDSYS* b);
GX_API int32_t ku_vertcs_eq(const KU_VERTCS* a, const KU_VERTCS* b);

// What an object is.
GX_API int32_t ku_coordsys_p(const void* object);  // geographic or projected
GX_API int32_t ku_geogcs_p(const void* object);
GX_API int32_t ku_projcs_p(const void* object);
GX_API int32_t ku_vertcs_p(const void* object);
GX_API int32_t ku_geogtran_p(const void* object);

GX_API const char* ku_coordsys_name(const KU_COORDSYS* coordsys);
GX_API const char* ku_geogtran_name(const KU_GEOGTRAN* geogtran);
GX_API const KU_AUTHORITY* ku_object_authority(const void* object);
GX_API int32_t ku_authority_authcode(const KU_AUTHORITY* authority);

// The object as text on one line that the _from_string functions turn back into an equal object.
// Returns the text's length, or -1 when it does not fit into `capacity` bytes with its terminator.
GX_API int32_t ku_coordsys_to_string(const KU_COORDSYS* coordsys, char* text, int32_t capacity);
// The text into 1,024 bytes. What the options ask for, other forms of the text, is not needed here:
// every reader takes this one.
GX_API int32_t ku_coordsys_to_string_ext(const KU_COORDSYS* coordsys, char* text, int32_t options);
GX_API int32_t ku_vertcs_to_string(const KU_VERTCS* vertcs, char* text, int32_t capacity);
GX_API int32_t ku_geogtran_to_string(const KU_GEOGTRAN* geogtran, char* text, int32_t capacity);

GX_API const KU_COORDSYS* ku_projcs_geogcs(const KU_COORDSYS* projcs);
GX_API const KU_DATUM* ku_geogcs_datum(const KU_COORDSYS* geogcs);
GX_API const KU_SPHEROID* ku_datum_spheroid(const KU_DATUM* datum);
GX_API double ku_spheroid_axis(const KU_SPHEROID* spheroid);        // semi-major, metres
GX_API double ku_spheroid_flattening(const KU_SPHEROID* spheroid);  // 0 for a sphere
GX_API const KU_UNIT* ku_geogcs_unit(const KU_COORDSYS* geogcs);
GX_API const KU_UNIT* ku_projcs_unit(const KU_COORDSYS* projcs);
GX_API double ku_unit_factor(const KU_UNIT* unit);  // radians or metres in one unit

// Metres in a linear unit by its name ("meters", "feet", "miles" ...), or 0.
GX_API double ku_linear_unit_factor(const char* name);
// Square metres in an areal unit ("acres", "square miles") or in the square of a linear one.
GX_API double ku_areal_unit_factor(const char* name);

GX_API KU_PCSINFO* ku_pcsinfo_generate(const KU_COORDSYS* projcs);
GX_API void ku_pcsinfo_del(KU_PCSINFO* info);

// The part of a projected system's plane, widely around the area it is made for, where every place
// is one of the earth and lies on the same side of poles and the 180th meridian. Farther out planes
// fold, end or begin again. `on_earth` gets the longitudes and latitudes of that part, in radians;
// either may be null. False when there is no such part: the system is made for a pole, say.
GX_API int32_t ku_projcs_places(const KU_COORDSYS* projcs, struct GX_ENVELOPE* places,
                                struct GX_ENVELOPE* on_earth);
// The longitudes and latitudes of such a part that may lie on both sides of the 180th meridian,
// beyond which they go on.
GX_API int32_t ku_projcs_reach(const KU_COORDSYS* projcs, struct GX_ENVELOPE* on_earth);
// A box of a system's plane in which every place is one of the earth, and none is there twice. It
// is wider than the part above, and poles may lie in it. False when there is none.
GX_API int32_t ku_coordsys_chart(const KU_COORDSYS* system, struct GX_ENVELOPE* chart);
// Does a projected system have a place of the earth, and a different one, all over a box?
GX_API int32_t ku_projcs_fills(const KU_COORDSYS* projcs, const struct GX_ENVELOPE* box);

// --- Work ---

// The shortest way on a spheroid with semi-major axis a and squared eccentricity e2, in metres and
// radians. The azimuths are those at the first and at the second point; either may be null.
GX_API void ku_geodesic_distance(double a, double e2, double lat1, double lon1, double lat2,
                                 double lon2, double* distance, double* azimuth1, double* azimuth2);
// The point that lies a distance away in a direction.
GX_API void ku_geodesic_coordinate(double a, double e2, double lon1, double lat1, double distance,
                                   double azimuth, double* lon2, double* lat2);

// The area of a closed ring on the spheroid in square metres, which may reach up to poles and have
// more than half of the earth: all that lies within it in longitudes and latitudes, in which its
// edges are straight. `unit` is the points' in radians.
GX_API double ku_area_on_spheroid(double a, double e2, double unit, int32_t count,
                                  const struct GX_POINT* ring);

// Does the transformation lead from the geographic system under `from` to the one under `to` (1),
// back (0), or is it for others (-1)?
GX_API int32_t ku_geogtran_direction(const KU_GEOGTRAN* geogtran, const KU_COORDSYS* from,
                                     const KU_COORDSYS* to);
// Moves points from one system into another, in place, coordinates in the units of each system. `z`
// may be null. A null transformation leaves the choice between geographic systems to PROJ;
// `forward` 0 runs a given one backwards. -1 when a point has no place in the target system, and
// KU_NOT_NOW when nobody knows: PROJ lacks its database, descriptors or memory.
enum { KU_NOT_NOW = -2 };
GX_API int32_t ku_transform(const KU_COORDSYS* from, const KU_COORDSYS* to,
                            const KU_GEOGTRAN* geogtran, int32_t forward, int32_t count,
                            struct GX_POINT* points, double* z);

// Does PROJ find its database, without which there are no codes?
int32_t ku_has_database(void);
GX_API int32_t ku_is_little_endian(void);

#endif  // KOB_BASE_PROJECTION_KU_H_
