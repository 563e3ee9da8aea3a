/*
 * The coordinate reference: how the plane coordinates of shapes become whole system units, and the
 * coordinate system that they lie in.
 *
 *   system value = (plane value - false origin) x units, rounded to the nearest whole number
 */
#ifndef KOB_COORDREF_H
#define KOB_COORDREF_H

#include "kob/types.h"

/* Objects of the projection library. */
typedef struct KU_COORDSYS KU_COORDSYS;
typedef struct KU_VERTCS KU_VERTCS;
typedef struct KU_GEOGTRAN KU_GEOGTRAN;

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
  int32_t reserved140;
  double xy_cluster_tol, z_cluster_tol, m_cluster_tol;
  KU_VERTCS* vertcs;
} GX_COORDREF;
GX_RECORD_SIZE(GX_COORDREF, 176);
GX_FIELD_AT(GX_COORDREF, falsez, 48);
GX_FIELD_AT(GX_COORDREF, coordsys, 112);
GX_FIELD_AT(GX_COORDREF, flags, 136);
GX_FIELD_AT(GX_COORDREF, vertcs, 168);

#endif
