/*
 * The coordinate reference: how the plane coordinates of shapes become whole system units, and the
 * coordinate system that they lie in.
 *
 *   system value = (plane value - false origin) x units, rounded to the nearest whole number
 */
#ifndef KOB_COORDREF_H
#define KOB_COORDREF_H

#include "kob/projection.h"
#include "kob/types.h"

enum {
  GX_COORDREF_HIGH_PRECISION = 0x3, /* either bit: system units up to 2^53 */
  GX_COORDREF_32_BITS = 0x4,        /* system units up to 2^31 - 1 */
  GX_COORDREF_NO_CLUSTER_TOL = 0x8, /* no cluster tolerances, as older peers send it */
  GX_COORDREF_NOT_SECONDARY = 0x10  /* a layer does not send it as its secondary reference */
};

typedef struct GX_COORDREF {
  char tag[4]; /* "CrS" */
  int32_t reserved4;
  double falsex, falsey, xyunits;
  double xy_round;   /* rounding value of plane coordinates, made from the units */
  double xy_half_su; /* half a system unit in plane coordinates */
  double falsez, zunits, z_round, z_half_su;
  double falsem, munits, m_round, m_half_su;
  KU_COORDSYS* coordsys;
  char* description; /* the coordinate system as text while it crosses a channel, or null */
  int32_t id;        /* of the coordinate system */
  int32_t srid;      /* of the spatial reference that it was stored as */
  uint32_t flags;
  int32_t open; /* what GX_coordref_set_by_id and its like may still choose */
  double xy_cluster_tol, z_cluster_tol, m_cluster_tol;
  KU_VERTCS* vertcs;
} GX_COORDREF;
GX_RECORD_SIZE(GX_COORDREF, 176);
GX_FIELD_AT(GX_COORDREF, falsez, 48);
GX_FIELD_AT(GX_COORDREF, coordsys, 112);
GX_FIELD_AT(GX_COORDREF, flags, 136);
GX_FIELD_AT(GX_COORDREF, vertcs, 168);

typedef struct GX_ENVELOPE GX_ENVELOPE;

/* Sizes of the hierarchical grids of cells, in the unit of a reference. */
typedef struct TqGeoShapeInfo {
  double topEdgeLength;
  int16_t defaultPrecision;
  int16_t defaultGeohexPrecision;
} TqGeoShapeInfo;
GX_RECORD_SIZE(TqGeoShapeInfo, 16);

/*
 * Functions. A status is GXE_SUCCESS or a GXE_ code; what is no live reference gives
 * GXE_BAD_COORDREF.
 *
 * Three ways to a reference, each after GX_coordref_create(&ref):
 *
 *   GX_coordref_set_by_id(ref, 4326);                       degrees of longitude and latitude
 *   GX_coordref_set_by_id(ref, 32633);                      metres, here of UTM zone 33
 *                                                           (5555 and its like: their x and y)
 *   GX_table_get_coordref(connection, table, column, 0, ref);   that of a layer that is there
 *
 * A layer takes only shapes of its own reference; GX_shape_change_coordref fits others to it.
 *
 * A new reference has false origins 0, units 1, no coordinate system and no cluster tolerances: it
 * keeps whole numbers from 0 on. Setting a coordinate system also chooses what the caller has not
 * set himself: 64 bits, a billionth of a degree or a tenth of a millimetre from far beyond the
 * earth on, and heights and measures from -100,000 on in thousandths. With 32 bits it is the earth,
 * as fine as fits.
 *
 * The range that is chosen is far wider than the earth, so that nothing falls off its edge. It also
 * takes metres for degrees, or latitude before longitude, without a word:
 * GX_coordref_set_precision with 32 and then GX_coordref_set_xy_by_envelope narrow it to where the
 * data can be.
 *
 * Whoever takes a reference (a shape, a layer, a table of shapes) copies it, so that the caller's
 * can be freed at once.
 */
GX_API int32_t GX_coordref_create(GX_COORDREF** coordref);
GX_API void GX_coordref_free(GX_COORDREF* coordref);
GX_API int32_t GX_coordref_duplicate(const GX_COORDREF* src_ref, GX_COORDREF* tgt_ref);

/*
 * The coordinate system: as an object, by a code that PROJ's database has, or as well-known text of
 * at most 1,023 characters (the getter's buffer has 1,024 places): WKT1, or a name such as
 * "EPSG:2056". WKT2 is mostly longer and then gives GXE_INVALID_PARAMETER. Of a text with heights,
 * such as a .prj with VERTCS, it is the part for x and y. The getter of the object lends it: it
 * lives until the reference gets another one. The setter takes a copy.
 */
GX_API int32_t GX_coordref_get_coordsys(const GX_COORDREF* coordref, KU_COORDSYS** cs);
GX_API int32_t GX_coordref_set_coordsys(GX_COORDREF* coordref, const KU_COORDSYS* cs);
GX_API int32_t GX_coordref_get_id(const GX_COORDREF* coordref, int32_t* coordsys_id);
GX_API int32_t GX_coordref_set_by_id(GX_COORDREF* coordref, int32_t coordsys_id);
GX_API int32_t GX_coordref_get_descriptionW(const GX_COORDREF* coordref, WChar* description);
GX_API int32_t GX_coordref_get_description(const GX_COORDREF* coordref, char* description);
GX_API int32_t GX_coordref_set_by_descriptionW(GX_COORDREF* coordref, const WChar* description);
GX_API int32_t GX_coordref_set_by_description(GX_COORDREF* coordref, const char* description);
/* The system of the heights, in the same way. Databases do not keep it. */
GX_API int32_t GX_coordref_get_vertcs(const GX_COORDREF* coordref, KU_VERTCS** vcs);
GX_API int32_t GX_coordref_set_vertcs(GX_COORDREF* coordref, const KU_VERTCS* vcs);
GX_API int32_t GX_coordref_vertcs_get_id(const GX_COORDREF* coordref, int32_t* vertcs_id);
GX_API int32_t GX_coordref_vertcs_set_by_id(GX_COORDREF* coordref, int32_t vertcs_id);

/*
 * The srid is the number under which the database keeps the whole reference, grid and all; it is no
 * code of a coordinate system. Set when the reference is read from a database or stored in one.
 */
GX_API int32_t GX_coordref_get_srid(const GX_COORDREF* coordref, int32_t* srid);
GX_API int32_t GX_coordref_set_srid(GX_COORDREF* coordref, int32_t srid);
/* 64 for system units up to 2^53, 32 for 2^31 - 1, 0 for the default. */
GX_API int32_t GX_coordref_get_precision(const GX_COORDREF* coordref, int32_t* precision);
GX_API int32_t GX_coordref_set_precision(GX_COORDREF* coordref, int32_t precision);

/*
 * Origins and units (1 to 2147483647), or the range that they cover. Setting a range chooses the
 * finest units with which it fits, of 1, 2 or 5 times a power of ten.
 */
GX_API int32_t GX_coordref_get_xy(const GX_COORDREF* coordref, double* falsex, double* falsey,
                                  double* xyunits);
GX_API int32_t GX_coordref_set_xy(GX_COORDREF* coordref, double falsex, double falsey,
                                  double xyunits);
GX_API int32_t GX_coordref_get_xy_envelope(const GX_COORDREF* coordref, GX_ENVELOPE* extent);
GX_API int32_t GX_coordref_set_xy_by_envelope(GX_COORDREF* coordref, const GX_ENVELOPE* extent);
GX_API int32_t GX_coordref_get_z(const GX_COORDREF* coordref, double* falsez, double* zunits);
GX_API int32_t GX_coordref_set_z(GX_COORDREF* coordref, double falsez, double zunits);
GX_API int32_t GX_coordref_get_z_range(const GX_COORDREF* coordref, double* min_value,
                                       double* max_value);
GX_API int32_t GX_coordref_set_z_by_range(GX_COORDREF* coordref, double min_zvalue,
                                          double max_zvalue);
GX_API int32_t GX_coordref_get_m(const GX_COORDREF* coordref, double* falsem, double* munits);
GX_API int32_t GX_coordref_set_m(GX_COORDREF* coordref, double falsem, double munits);
GX_API int32_t GX_coordref_get_m_range(const GX_COORDREF* coordref, double* min_value,
                                       double* max_value);
GX_API int32_t GX_coordref_set_m_by_range(GX_COORDREF* coordref, double min_mvalue,
                                          double max_mvalue);

/* How near points may lie before they count as one. GXE_NO_CLUSTER_TOLERANCES when it is not set.
 */
GX_API int32_t GX_coordref_get_xy_cluster_tol(const GX_COORDREF* coordref, double* xycluster_tol);
GX_API int32_t GX_coordref_set_xy_cluster_tol(GX_COORDREF* coordref, double xycluster_tol);
GX_API int32_t GX_coordref_get_z_cluster_tol(const GX_COORDREF* coordref, double* zcluster_tol);
GX_API int32_t GX_coordref_set_z_cluster_tol(GX_COORDREF* coordref, double zcluster_tol);
GX_API int32_t GX_coordref_get_m_cluster_tol(const GX_COORDREF* coordref, double* mcluster_tol);
GX_API int32_t GX_coordref_set_m_cluster_tol(GX_COORDREF* coordref, double mcluster_tol);

/* What the functions on cell codes need to know of a reference. */
GX_API int32_t GX_coordref_calc_geoshape_info(const GX_COORDREF* coordref, TqGeoShapeInfo* gsInfo);
/* The width of a geohash cell at the equator; the unit's name has at most 31 characters. */
GX_API int32_t GX_coordref_calc_geohash_topedge(const GX_COORDREF* coordref, int16_t precision,
                                                const WChar* unit_name, double* top_edge_length);

#endif
