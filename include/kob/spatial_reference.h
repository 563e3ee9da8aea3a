/*
 * Spatial references: the coordinate references that a database keeps, by their number (srid).
 */
#ifndef KOB_SPATIAL_REFERENCE_H
#define KOB_SPATIAL_REFERENCE_H

#include "kob/coordref.h"
#include "kob/types.h"

/* One entry. What is no live record gives GXE_BAD_SPATIALREFINFO. */
typedef struct GX_SPATIALREFINFO {
  char tag[4]; /* "SrF" */
  int32_t srid;
  WChar description[65];
  WChar auth_name[256];
  int32_t auth_srid;
  GX_COORDREF* coordref; /* its own, never null in a live record */
} GX_SPATIALREFINFO;
GX_RECORD_SIZE(GX_SPATIALREFINFO, 664);
GX_FIELD_AT(GX_SPATIALREFINFO, auth_srid, 652);

/*
 * Stores a reference and gives the record back as it was stored, with its number. An entry that
 * exists already counts as created. The warning GXE_NO_CLUSTER_TOLERANCES tells that an old server
 * did not keep the tolerances.
 */
GX_API int32_t GX_spatialref_create(GX_CONNECTION* handle, GX_SPATIALREFINFO* spatialrefinfo);
/* GXE_SPATIALREF_NOT_FOUND for a number that has no entry. Layers keep references of their own, so
 * none of them needs an entry. */
GX_API int32_t GX_spatialref_alter(GX_CONNECTION* handle, const GX_SPATIALREFINFO* spatialrefinfo);
GX_API int32_t GX_spatialref_delete(GX_CONNECTION* handle, int32_t srid);
GX_API int32_t GX_spatialref_get_info(GX_CONNECTION* handle, int32_t srid,
                                      GX_SPATIALREFINFO* spatialrefinfo);
/* All entries; null when there is none. The list is given back whole. */
GX_API int32_t GX_spatialref_get_info_list(GX_CONNECTION* handle,
                                           GX_SPATIALREFINFO*** spatialrefinfo_list_addr,
                                           int32_t* count_addr);
GX_API void GX_spatialref_free_info_list(int32_t count, GX_SPATIALREFINFO** spatialrefinfo);

/* The system of an entry, or of a number of PostGIS, as text; the buffer has 4,096 places. */
GX_API int32_t GX_connection_get_srtextW(GX_CONNECTION* handle, int32_t srid, WChar* srtext);
GX_API int32_t GX_connection_get_srtext(GX_CONNECTION* handle, int32_t srid, char* srtext);
/* The entry that a column of one of the DBMS's spatial types (1 to 19, but 9) would have. */
GX_API int32_t GX_connection_get_valid_srid(GX_CONNECTION* handle, int32_t native_spatial_type,
                                            GX_COORDREF* coordref, int32_t* srid);

GX_API int32_t GX_spatialrefinfo_create(GX_SPATIALREFINFO** spatialrefinfo);
GX_API void GX_spatialrefinfo_free(GX_SPATIALREFINFO* spatialrefinfo);
GX_API int32_t GX_spatialrefinfo_duplicate(const GX_SPATIALREFINFO* src_spatialrefinfo,
                                           GX_SPATIALREFINFO* tgt_spatialrefinfo);
GX_API int32_t GX_spatialrefinfo_get_srid(const GX_SPATIALREFINFO* spatialrefinfo, int32_t* srid);
/* The number by which the authority knows it. */
GX_API int32_t GX_spatialrefinfo_get_auth_srid(const GX_SPATIALREFINFO* spatialrefinfo,
                                               int32_t* auth_srid);
GX_API int32_t GX_spatialrefinfo_set_auth_srid(GX_SPATIALREFINFO* spatialrefinfo,
                                               int32_t auth_srid);
/* At most 64 characters; a getter's buffer has 65 places. */
GX_API int32_t GX_spatialrefinfo_get_descriptionW(const GX_SPATIALREFINFO* spatialrefinfo,
                                                  WChar* description);
GX_API int32_t GX_spatialrefinfo_get_description(const GX_SPATIALREFINFO* spatialrefinfo,
                                                 char* description);
GX_API int32_t GX_spatialrefinfo_set_descriptionW(GX_SPATIALREFINFO* spatialrefinfo,
                                                  const WChar* description);
GX_API int32_t GX_spatialrefinfo_set_description(GX_SPATIALREFINFO* spatialrefinfo,
                                                 const char* description);
/* At most 255 characters; a getter's buffer has 256 places. */
GX_API int32_t GX_spatialrefinfo_get_auth_nameW(const GX_SPATIALREFINFO* spatialrefinfo,
                                                WChar* auth_name);
GX_API int32_t GX_spatialrefinfo_get_auth_name(const GX_SPATIALREFINFO* spatialrefinfo,
                                               char* auth_name);
GX_API int32_t GX_spatialrefinfo_set_auth_nameW(GX_SPATIALREFINFO* spatialrefinfo,
                                                const WChar* auth_name);
GX_API int32_t GX_spatialrefinfo_set_auth_name(GX_SPATIALREFINFO* spatialrefinfo,
                                               const char* auth_name);
/* Copies between the record and a reference of the caller's. */
GX_API int32_t GX_spatialrefinfo_get_coordref(const GX_SPATIALREFINFO* spatialrefinfo,
                                              GX_COORDREF* coordref);
GX_API int32_t GX_spatialrefinfo_set_coordref(GX_SPATIALREFINFO* spatialrefinfo,
                                              const GX_COORDREF* coordref);

#endif
