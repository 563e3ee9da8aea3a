/* What becomes of faulty shapes in a stream, and filters that a database applies in its own spatial
 * types. */
#ifndef KOB_STREAM_SHAPES_H
#define KOB_STREAM_SHAPES_H

#include "kob/shape_properties.h"
#include "kob/stream.h"

/* Whether shapes that are no sound ones come as well (1). A SQLite store always gives them. */
GX_API int32_t GX_stream_get_invalidshape_mode(GX_STREAM* stream, int32_t* fetchinvalid);
GX_API int32_t GX_stream_set_invalidshape_mode(GX_STREAM* stream, int32_t fetchinvalid);

/*
 * A shape by which Oracle and HANA filter the rows of a statement themselves, for their spatial
 * types 3, 4 and 12. The extents may be null. Other types give GXE_NOT_IMPLEMENTED.
 */
GX_API int32_t GX_stream_set_spatial_filter_shape(GX_STREAM* handle, int32_t native_spatial_type,
                                                  int32_t filter_type, int32_t srid,
                                                  int32_t srid_type, int32_t shape_dims,
                                                  int32_t sidx_dims, const GX_ENVELOPE* XYExtent,
                                                  const GX_ZM_RANGE* zm_extent,
                                                  const GX_SHAPE* in_shape);

/* The error of a stream with 8-bit texts, of which as much comes as has room. */
GX_API int32_t GX_stream_get_ext_error(GX_STREAM* stream, GX_ERROR_A* error);

#endif
