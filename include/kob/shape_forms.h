/*
 * Shapes as other programs take them: bytes and texts in the caller's buffers. `alloc_size` is the
 * room of a buffer, with the terminator for texts; the functions that give a size tell what is
 * needed. A buffer that is too small gives GXE_BINARY_BUFFER_TOO_SMALL or GXE_SHAPE_TEXT_TOO_LONG.
 */
#ifndef KOB_SHAPE_FORMS_H
#define KOB_SHAPE_FORMS_H

#include "kob/shape.h"

/* OGC well-known binary. */
GX_API int32_t GX_shape_as_WKB(const GX_SHAPE* shape, int32_t alloc_size, int32_t* binary_size,
                               uint8_t* WKB_type);
GX_API int32_t GX_shape_get_WKB_size(const GX_SHAPE* shape, int32_t* size);
/* The library's own binary form, which keeps curves. */
GX_API int32_t GX_shape_as_binary(const GX_SHAPE* shape, int32_t alloc_size, int32_t* binary_size,
                                  uint8_t* binary_type);
GX_API int32_t GX_shape_get_binary_size(const GX_SHAPE* shape, int32_t* size);
/* Well-known text. An empty shape has none, GXE_NIL_NEEDS_SQL_TYPE: ask GX_shape_is_nil first. */
GX_API int32_t GX_shape_as_textW(const GX_SHAPE* shape, int32_t alloc_size, WChar* text_shape);
GX_API int32_t GX_shape_as_text(const GX_SHAPE* shape, int32_t alloc_size, char* text_shape);
GX_API int32_t GX_shape_get_text_size(const GX_SHAPE* shape, int32_t* size);

/*
 * What a database's spatial type takes: well-known binary, but GeoJSON for BigQuery. Types are
 * numbered from 1 to 19 (there is no 9), as a GX_LAYERINFO has them.
 *
 * A search window for a type that computes on the globe must be an area with more points: the
 * extended form sends such an area in place of the shape for filter types 0 and 1, which are
 * SM_ENVP and SM_ENVP_BY_GRID.
 */
GX_API int32_t GX_shape_as_dbms_WKB(const GX_SHAPE* shape, int32_t spatial_type, int32_t alloc_size,
                                    int32_t* binary_size, uint8_t* WKB_type);
GX_API int32_t GX_shape_as_dbms_WKB_extended(const GX_SHAPE* shape, int32_t spatial_type,
                                             int32_t filter_type, int32_t alloc_size,
                                             int32_t* binary_size, uint8_t* WKB_type);
GX_API int32_t GX_shape_get_dbms_WKB_size(const GX_SHAPE* shape, int32_t spatial_type,
                                          int32_t filter_type, int32_t* size);

/*
 * The value of a shape column in a SQLite database. `shape_sql_type` 0 is computed. The buffer,
 * which may be null, grows by way of realloc and is given back with GX_sqliteblob_free.
 */
GX_API int32_t GX_shape_as_sqliteblob(GX_SHAPE* shape, int32_t shape_sql_type,
                                      int32_t blob_alloc_size, uint8_t** sqlite_blob,
                                      int32_t* blob_len);
GX_API int32_t GX_shape_generate_from_sqliteblob(const uint8_t* sqlite_blob, int32_t blob_len,
                                                 GX_SHAPE* shape);
GX_API void GX_sqliteblob_free(uint8_t* sqlite_blob);

#endif
