/*
 * Tables of points in memory, for snapping: which stored point lies nearest to a place?
 */
#ifndef KOB_POINT_TABLE_H
#define KOB_POINT_TABLE_H

#include "kob/connection.h"
#include "kob/shape.h"

typedef struct GX_PTABLE GX_PTABLE;

/*
 * A table holds up to 1,001,000 points within a window; others are passed over. A null table gives
 * GXE_NULL_POINTER, what is none GXE_FAILED.
 *
 * A new table leaves it to the application that one thread at a time uses it. The policies are
 * those of connections; a refused thread gets GXE_PTABLE_OF_OTHER_THREAD or GXE_PTABLE_BUSY.
 */
GX_API int32_t GX_ptable_create(const GX_ENVELOPE* window, const GX_COORDREF* coord_ref,
                                GX_PTABLE** table);
GX_API void GX_ptable_free(GX_PTABLE* table);
GX_API int32_t GX_ptable_set_concurrency(GX_PTABLE* table, int32_t policy);

/*
 * Each point has a mask of bits that the application gives a meaning. Adding sets bits (0 stands
 * for 1), deleting clears them (0 stands for all); a point without bits is gone. `zed` may be null.
 * GXE_OUT_OF_MEMORY when the table is full: what was added before stays.
 */
GX_API int32_t GX_ptable_add_point(GX_PTABLE* table, const GX_POINT* pt, const double* zed,
                                   int32_t count, uint32_t mask);
GX_API int32_t GX_ptable_delete_point(GX_PTABLE* table, const GX_POINT* pt, const double* zed,
                                      int32_t count, uint32_t mask);
/* Adds or deletes all vertices of a shape. */
GX_API int32_t GX_ptable_add_shape(GX_PTABLE* table, GX_SHAPE* shape, uint32_t mask);
GX_API int32_t GX_ptable_delete_shape(GX_PTABLE* table, GX_SHAPE* shape, uint32_t mask);

/*
 * The point nearest to a place within a radius, of those that have one of the bits (0: of all). 1
 * when there is one, 0 when not; `spt` is then the place itself, with mask 0. A place outside of
 * the table's window has none: make it wider than the points by the radius.
 */
enum {
  GX_SNAP_2D = 0, /* the distance in the plane; of equal ones the nearer height decides */
  GX_SNAP_3D = 1
};
GX_API int32_t GX_ptable_snap(GX_PTABLE* table, const GX_POINT* pt, double zed, double radius,
                              uint32_t mask, GX_SNAPPED_POINT* spt, int32_t snapmode);

/*
 * Hands the points of a window (null: of the whole table) to a function, at most 1,000 at a time,
 * and returns their number. The function may use the table; its result is ignored.
 */
typedef int32_t (*GX_PTABLE_FUNCTION)(void* argument, GX_SNAPPED_POINT* points, int32_t count);
GX_API int32_t GX_ptable_get(GX_PTABLE* table, const GX_ENVELOPE* userwin, uint32_t mask,
                             GX_PTABLE_FUNCTION user_function, void* argument);

#endif
