/*
 * Coordinate systems, systems of heights, and transformations between geographic systems, as
 * objects for those functions that take one. Most applications need none: a coordinate reference
 * finds its system by a code or a text (coordref.h).
 *
 * Each function gives null when there is no such object. Objects are given back with the function
 * of their kind; null is ignored there.
 */
#ifndef KOB_PROJECTION_H
#define KOB_PROJECTION_H

#include "kob/types.h"

typedef struct KU_COORDSYS KU_COORDSYS;
typedef struct KU_VERTCS KU_VERTCS;
typedef struct KU_GEOGTRAN KU_GEOGTRAN;

/* By a code that PROJ's database has. */
GX_API KU_COORDSYS* ku_factory_coordsys(int32_t code);
GX_API KU_VERTCS* ku_factory_vertcs(int32_t code);
GX_API KU_GEOGTRAN* ku_factory_geogtran(int32_t code);

/* From well-known text. */
GX_API KU_COORDSYS* ku_coordsys_from_string(const char* text);
GX_API KU_VERTCS* ku_vertcs_from_string(const char* text);
GX_API KU_GEOGTRAN* ku_geogtran_from_string(const char* text);

GX_API void ku_coordsys_del(KU_COORDSYS* coordsys);
GX_API void ku_vertcs_del(KU_VERTCS* vertcs);
GX_API void ku_geogtran_del(KU_GEOGTRAN* geogtran);

#endif
