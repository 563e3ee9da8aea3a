/*
 * Rasters in the rows of streams. The column is one that GX_rastercolumn_create has made.
 *
 * Into a row: fill a GX_RASTERATTR (raster_value.h), bind it, execute. Pixels travel behind the
 * row; while they do, the callback gives them, and other programs can read the store but not write
 * it.
 *
 *   GX_rasterattr_set_image_size(image, 3000, 2000, 1);
 *   GX_rasterattr_set_tile_size(image, 128, 128);
 *   GX_rasterattr_set_pixel_type(image, GX_PIXEL_UINT8);
 *   GX_rasterattr_set_compression_type(image, GX_COMPRESSION_LZ77);
 *   GX_rasterattr_set_callback(image, next_lines, file);
 *   GX_stream_insert_table(stream, "photos", 1, columns);          // "image"
 *   GX_stream_bind_input_column(stream, 1, image, &value_present);
 *   GX_stream_execute(stream);
 *
 * A callback that reads from a store needs a connection of its own: on that of the stream every
 * call is GXE_CONNECTION_BUSY until the row is written.
 *
 * Out of a row: query the column, fetch, then ask for tiles.
 *
 *   GX_stream_query_raster_tile(stream, part);                     // or null for all of it
 *   while (!(status = GX_stream_get_raster_tile(stream, tile))) use(tile);
 */
#ifndef KOB_RASTER_STREAM_H
#define KOB_RASTER_STREAM_H

#include "kob/raster_query.h"
#include "kob/raster_value.h"
#include "kob/stream.h"

/* What a fetched row has, into a record that the caller has made. Columns count from 1. */
GX_API int32_t GX_stream_get_raster(GX_STREAM* stream, int16_t column, GX_RASTERATTR* raster_ptr);
/* After an insert with pixels. */
GX_API int32_t GX_stream_last_inserted_raster_id(GX_STREAM* stream, int32_t* raster_id);

/* Begins with the tiles of the row that was fetched last. The list of bands in the constraint comes
 * back sorted. */
GX_API int32_t GX_stream_query_raster_tile(GX_STREAM* stream, GX_RASCONSTRAINT* query_constraint);
/* The next one, decoded: its pixels, and behind them a bit for each that is valid, unless all are.
 * Tiles that the store has not come with length 0. GXE_STREAM_FINISHED behind the last. The pixels
 * go where the tile's record says, which must have room for a whole tile; without a place they stay
 * the library's until the next call. */
GX_API int32_t GX_stream_get_raster_tile(GX_STREAM* stream, GX_RASTILEINFO* tile_ptr);

/* Tiles as they are stored, for programs that hand them on. */
GX_API int32_t GXS_stream_query_raster_tile(GX_STREAM* stream, GX_RASCONSTRAINT* constraint);
GX_API int32_t GXS_stream_get_raster_tile(GX_STREAM* stream, GX_RASTILEINFO* tile);

#endif
