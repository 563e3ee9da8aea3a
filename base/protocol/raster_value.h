// The value of a raster column: one of four forms, as peers know them.
//
//   blob flag 1          length and bytes of the raster's blob, and nothing else
//   serialised flag 1    length and bytes of a function raster, and nothing else
//   pixel-block flag 1   length and bytes of the block of pixels, and the bands
//   all 0                number of bands (long) and their records
//
// Old peers know fewer flags, then only bands; the oldest send the raster's id (long) and no more.
// A record of a band has its fields as they travel, its name with all 65 units. New peers get the
// band's objects behind it, each with its length, as the band's flags say: colormap, statistics,
// geodata transform or transformations, function raster, key properties, metadata, and always
// compression properties (length 0: none). Bands after the first bring nothing but statistics:
//
//   0                    none
//   1, length            their flat form
//   2 to 5, or 1, 0      no values, but how the server is to find them: function and number of the
//                        bins, edges between them (for 5), number of values to ignore and these
//   above                the length of a flat form that an application set
//
// In a row the first word of the record is the room of its array of bands, or the id that came in
// place of them.
#ifndef KOB_BASE_PROTOCOL_RASTER_VALUE_H_
#define KOB_BASE_PROTOCOL_RASTER_VALUE_H_

#include "base/protocol/channel.h"
#include "kob/raster.h"

namespace kob {

int64_t room_for_raster(const GX_RASTERATTR& raster, int32_t release);

// For native fields and XdrFields. `most` is what the bytes of an object can't exceed.
template <class Fields>
void put_raster(Fields& f, const GX_RASTERATTR& raster, int32_t release);
template <class Fields>
void get_raster(Fields& f, GX_RASTERATTR& raster, uint32_t side, int32_t release, int64_t most);

// The peer owns now what went to it. The block of pixels stays.
void drop_sent_objects(GX_RASTERATTR& raster, int32_t release);

// A raster as an item of its own, for rows that fit into no block:
//   -1, length, bytes    a function raster, from servers only
//   -2, length, bytes    the block of pixels, from servers only; number and list of bands follow
//   -3, length, bytes    the raster's blob
//   0 or more            the number of bands; their list follows when there are any
int32_t write_raster(CHANLSYS* channel, const GX_RASTERATTR& raster);
int32_t read_raster(CHANLSYS* channel, GX_RASTERATTR& raster);

// What a row's raster holds: gone, but for the room for its bands; gone with that; and room for
// more.
GX_CLASS void empty_raster(GX_RASTERATTR& raster);
void free_raster(GX_RASTERATTR& raster);
GX_CLASS bool make_band_room(GX_RASTERATTR& raster, int32_t count);
// 0 when the row told none.
int32_t id_of_fetched(const GX_RASTERATTR& raster);

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_RASTER_VALUE_H_
