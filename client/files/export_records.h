// What lies in an export file behind its header, in XDR, where a "long" has 4 bytes:
//
//   LAYER      id (long), description (text), three grid sizes (doubles), envelope (4 doubles),
//              entity flags (long), database, table, owner, spatial column (texts), date of
//              creation, privileges (longs), keyword (text), size of arrays, date of statistics,
//              least id (longs)
//   COORDREF   false x, y, z, m; units of xy, z, m; their rounding values; their half system units
//              (13 doubles); length of the description (long) and, unless it is 0, the description
//   COLUMNS    number (short), and for each: name (text), type, size (longs), decimal digits
//              (short), whether it takes nulls (int)
//   ROW        one byte for each column, 1 for null; then the values of the others. To the end.
//
// A text is its length (long) and UTF-8. Other programs wrote the code page of their machine: what
// is no UTF-8 is read as such.
//
//   value of     is
//   int16, int32, float32, float64, int64   the number; int16 takes 4 bytes
//   string       a text
//   nstring      length (long) and SCSU, without blanks at the end
//   clob, nclob  length (long) and UTF-8 or SCSU
//   blob         length (long) and bytes
//   date         the nine numbers of a GX_TM; all 0 is null
//   uuid         38 characters
//   xml          a reserved number (long), length (long) and the document
//   shape        id, number of points (longs), entity type (short), length and bytes of the
//                compressed feature (long), whether a text follows (long), the text of its
//                annotation
//   raster       nothing
#ifndef KOB_CLIENT_FILES_EXPORT_RECORDS_H_
#define KOB_CLIENT_FILES_EXPORT_RECORDS_H_

#include <vector>

#include "base/protocol/row_values.h"
#include "client/files/export_volume.h"
#include "kob/layer.h"
#include "kob/stream.h"

struct GXW_strcnv;

namespace kob {

// One direction of the XDR stream of a volume. All functions give GXE_FAILED when it breaks off or
// holds what can't be; GXE_CODEPAGE_CONVERSION for a text that is none.
int32_t GXS_kobxfile_XDR_write_layer(KBXVOLINFO& volume, const GX_LAYERINFO& layer);
int32_t GXS_kobxfile_XDR_write_coordref(KBXVOLINFO& volume, const GX_COORDREF& coordref);
int32_t GXS_kobxfile_XDR_write_column_defs(KBXVOLINFO& volume, int16_t count,
                                           const GX_COLUMN_DEF* columns);
int32_t GXS_kobxfile_XDR_read_layer(KBXVOLINFO& volume, GX_LAYERINFO* layer);
int32_t GXS_kobxfile_XDR_read_coordref(KBXVOLINFO& volume, GX_COORDREF* coordref);
int32_t GXS_kobxfile_XDR_read_column_defs(KBXVOLINFO& volume, std::vector<GX_COLUMN_DEF>* columns);

// Where the columns of a file lie in the row of a stream; kNowhere for those that the stream lacks:
// they are written as null and read past.
constexpr int16_t kNowhere = -1;
using ColumnMap = std::vector<int16_t>;

int32_t GXS_kobxfile_XDR_write_row(KBXVOLINFO& volume, const std::vector<GX_COLUMN_DEF>& columns,
                                   const ColumnMap& map, const GX_STREAM_ROW& row);
// Into the row's own buffers. GXE_STREAM_FINISHED behind the last row.
int32_t GXS_kobxfile_XDR_read_row(KBXVOLINFO& volume, const std::vector<GX_COLUMN_DEF>& columns,
                                  const ColumnMap& map, GX_STREAM_ROW* row);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_EXPORT_RECORDS_H_
