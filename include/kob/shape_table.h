/*
 * Tables of shapes in memory, which can be searched with the filters of a query, without a server.
 */
#ifndef KOB_SHAPE_TABLE_H
#define KOB_SHAPE_TABLE_H

#include "kob/connection.h"
#include "kob/shape.h"
#include "kob/stream.h"

typedef struct GX_STABLE GX_STABLE;

/*
 * A table holds shapes within an extent, all with one coordinate reference. Each is filed under an
 * id above 0 together with a pointer of the caller's. What is no table gives GXE_NULL_POINTER.
 *
 * A new table leaves it to the application that one thread at a time uses it. The policies are
 * those of connections; a refused thread gets GXE_STABLE_OF_OTHER_THREAD or GXE_STABLE_BUSY.
 */
GX_API int32_t GX_stable_create(const GX_ENVELOPE* extent, const GX_COORDREF* coord_ref,
                                GX_STABLE** sHandle);
GX_API void GX_stable_free(GX_STABLE* sHandle);
GX_API int32_t GX_stable_set_concurrency(GX_STABLE* sHandle, int32_t policy);

/*
 * The table keeps a copy of the shape. Two shapes may have one id; the one in the lower place is
 * then found.
 */
GX_API int32_t GX_stable_add_shape64(GX_STABLE* sHandle, GX_SHAPE* shape, int64_t user_id,
                                     void* associated);
GX_API int32_t GX_stable_add_shape(GX_STABLE* sHandle, GX_SHAPE* shape, int32_t user_id,
                                   void* associated);
/* GXE_ROW_NOT_FOUND for an unknown id. Within a search 0 stands for the shape that is reported. */
GX_API int32_t GX_stable_delete_shape64(GX_STABLE* sHandle, int64_t user_id);
GX_API int32_t GX_stable_delete_shape(GX_STABLE* sHandle, int32_t user_id);
/*
 * Lends the table's shape, which can't be changed and lives until it is deleted; one that is
 * deleted within a search, until the outermost search has ended.
 */
GX_API int32_t GX_stable_get_shape64(GX_STABLE* sHandle, int64_t user_id, GX_SHAPE** shape_ptr,
                                     void** associatedptr);
GX_API int32_t GX_stable_get_shape(GX_STABLE* sHandle, int32_t user_id, GX_SHAPE** shape_ptr,
                                   void** associatedptr);

GX_API int32_t GX_stable_get_extent(GX_STABLE* sHandle, GX_ENVELOPE* extent);
/* A negative result is a status. The 32-bit forms give GXE_OVERFLOW_32BIT for a larger one. */
GX_API int64_t GX_stable_get_num_shapes64(GX_STABLE* sHandle);
GX_API int32_t GX_stable_get_num_shapes(GX_STABLE* sHandle);
GX_API int64_t GX_stable_size64(GX_STABLE* sHandle); /* bytes */
GX_API int32_t GX_stable_size(GX_STABLE* sHandle);

/*
 * Reports the shapes that pass all filters, in the order of their places; without filters all
 * shapes. The function gets a word for each filter, which tells for SM_CBM how the shapes lie to
 * each other (the bits of GX_shape_find_relation). It may use the table, and ends the search by
 * returning 0. The filters' shapes have the reference of the table, else the search gives
 * GXE_INCOMPATIBLE_COORDREFS: GX_shape_change_coordref fits others to it.
 */
typedef int32_t (*GX_STABLE_FUNCTION64)(void* argument, GX_SHAPE* shape, int64_t user_id,
                                        void* associated, int16_t num_filters, int32_t* masks);
typedef int32_t (*GX_STABLE_FUNCTION)(void* argument, GX_SHAPE* shape, int32_t user_id,
                                      void* associated, int16_t num_filters, int32_t* masks);

GX_API int32_t GX_stable_search64W(GX_STABLE* sHandle, int16_t num_filters,
                                   const GX_FILTER* filters, GX_STABLE_FUNCTION64 func,
                                   void* argument);
GX_API int32_t GX_stable_search64(GX_STABLE* sHandle, int16_t num_filters,
                                  const GX_FILTER_A* filters, GX_STABLE_FUNCTION64 func,
                                  void* argument);
GX_API int32_t GX_stable_searchW(GX_STABLE* sHandle, int16_t num_filters,
                                 const GX_FILTER_32* filters, GX_STABLE_FUNCTION func,
                                 void* argument);
GX_API int32_t GX_stable_search(GX_STABLE* sHandle, int16_t num_filters,
                                const GX_FILTER_32_A* filters, GX_STABLE_FUNCTION func,
                                void* argument);

#endif
