/*
 * Images in the rows of a table. They are stored as tiles, with a pyramid of smaller levels if that
 * is wanted, and read tile by tile: neither side holds a whole image in memory.
 *
 * A table needs a column for them, once:
 *
 *   GX_rascolinfo_create(&column);                                 // raster_column.h
 *   GX_rascolinfo_set_raster_column(column, "photos", "image");
 *   GX_rastercolumn_create(connection, column);
 *
 * Into a row: say what the image is like, bind it, execute. The callback then gives its lines from
 * the top on, all of one band before the next. Until the row is written other programs can read the
 * store but not write it.
 *
 *   int32_t next_line(void* file, void** data, int32_t* length, void** mask, int32_t* mask_size) {
 *     *data = read_line(file);                                     // 3000 bytes, at the end null
 *     *length = *data ? 3000 : 0;
 *     return 0;                                                    // below 0: nothing is stored
 *   }
 *
 *   GX_rasterattr_create(&image, 0);                               // raster_value.h
 *   GX_rasterattr_set_image_size(image, 3000, 2000, 1);            // one band
 *   GX_rasterattr_set_tile_size(image, 128, 128);
 *   GX_rasterattr_set_pixel_type(image, GX_PIXEL_UINT8);           // raster_band.h
 *   GX_rasterattr_set_compression_type(image, GX_COMPRESSION_LZ77);
 *   GX_rasterattr_set_pyramid_info(image, -1, 0, GX_INTERPOLATION_BILINEAR);
 *   GX_rasterattr_set_callback(image, next_line, file);
 *   GX_stream_insert_table(stream, "photos", 1, columns);          // "image"
 *   GX_stream_bind_input_column(stream, 1, image, &value_present); // GX_VALUE_PRESENT
 *   GX_stream_execute(stream);
 *
 * A callback that reads from a store needs a connection of its own: on that of the stream every
 * call is GXE_CONNECTION_BUSY until the row is written.
 *
 * Out of a row: query the column with GX_stream_query_with_info (stream.h), execute, fetch, then
 * ask for tiles. A constraint says which level, bands and tiles; null is all of the image.
 *
 *   GX_rastileinfo_create(&tile);                                  // raster_query.h
 *   GX_rasconstraint_create(&part);
 *   GX_rasconstraint_set_level(part, 2);                           // a quarter of the size
 *   GX_stream_query_raster_tile(stream, part);
 *   while (!(status = GX_stream_get_raster_tile(stream, tile))) {
 *     GX_rastileinfo_get_rowcol(tile, &row, &column);
 *     GX_rastileinfo_get_pixel_data(tile, &pixels, &length);       // 128 x 128 bytes, row by row
 *   }                                                              // then GXE_STREAM_FINISHED
 *
 * Rows that SQL or GX_stream_fetch_row64 has found tell of their images, but have no tiles.
 *
 * To SQL the value of such a column is a number, which no other image of the store has or gets.
 * An image lives as long as a row of its column has its number. In other rows of the same table it
 * is the same image. A row of another table with images gets a copy, whatever program writes it:
 *
 *   INSERT INTO archive (name, image) SELECT name, image FROM photos
 *
 * A column of plain numbers keeps no image alive, as in a table that CREATE TABLE ... AS has made.
 * The number of an image that is gone is GXE_RASTER_NOT_FOUND when it comes back, and the statement
 * does nothing.
 */
#ifndef KOB_RASTER_STREAM_H
#define KOB_RASTER_STREAM_H

#include "kob/raster_band.h"
#include "kob/raster_column.h"
#include "kob/raster_query.h"
#include "kob/raster_value.h"
#include "kob/stream.h"

/* What a fetched row has, into a record that the caller has made. Columns count from 1. In
 * PostgreSQL an image may go while its row comes: GXE_RASTER_NOT_FOUND. */
GX_API int32_t GX_stream_get_raster(GX_STREAM* stream, int16_t column, GX_RASTERATTR* raster_ptr);
/* After an insert with pixels. */
GX_API int32_t GX_stream_last_inserted_raster_id(GX_STREAM* stream, int32_t* raster_id);

/* Begins with the tiles of the row that was fetched last, and sorts the constraint's bands. An
 * image that was changed since is GXE_RASTER_NOT_FOUND, here or in the middle: fetch it again. In
 * PostgreSQL one that is changed while its row comes may be newer than the row. */
GX_API int32_t GX_stream_query_raster_tile(GX_STREAM* stream, GX_RASCONSTRAINT* query_constraint);
/* The next one, decoded: its pixels, and behind them a bit for each that is valid, unless all are.
 * Tiles that the store has not come with length 0. GXE_STREAM_FINISHED behind the last. The pixels
 * go where the tile's record says, which must have room for a whole tile; without a place they stay
 * the library's until the next call.
 *
 * A tile that is damaged in the store is GXE_INVALID_RASTER behind all tiles before it, and
 * err_msg2 names it. A constraint gets the others. Of damaged JPEG and JPEG 2000 the libraries that
 * decode them write a line to the standard error stream besides. */
GX_API int32_t GX_stream_get_raster_tile(GX_STREAM* stream, GX_RASTILEINFO* tile_ptr);

/* As they are stored. One too large for its place is GXE_RASTER_BUFFER_TOO_SMALL, and stays. */
GX_API int32_t GXS_stream_query_raster_tile(GX_STREAM* stream, GX_RASCONSTRAINT* constraint);
GX_API int32_t GXS_stream_get_raster_tile(GX_STREAM* stream, GX_RASTILEINFO* tile);

#endif
