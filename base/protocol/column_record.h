// Columns and indexes of tables. The readers of definitions give a new array, which is the caller's
// to free, also when the read failed on the way; null for a count below 1.
#ifndef KOB_BASE_PROTOCOL_COLUMN_RECORD_H_
#define KOB_BASE_PROTOCOL_COLUMN_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/column.h"

GX_API int32_t CH_write_column_def(CHANLSYS* channel, int16_t count, const GX_COLUMN_DEF* columns);
GX_API int32_t CH_read_column_def(CHANLSYS* channel, int16_t* count, GX_COLUMN_DEF** columns);
GX_API int32_t CH_write_column_def_91(CHANLSYS* channel, int16_t count,
                                      const GX_COLUMN_DEF* columns);
GX_API int32_t CH_read_column_def_91(CHANLSYS* channel, int16_t* count, GX_COLUMN_DEF** columns);
GX_API int32_t XDR_write_column_def(XDR* xdr, int16_t count, const GX_COLUMN_DEF* columns);
GX_API int32_t XDR_read_column_def(XDR* xdr, int16_t* count, GX_COLUMN_DEF** columns);

// In the word of GX_COLUMN_METADATA that tells for shapes what they can be.
namespace kob::column_modifier {
enum Modifier : int32_t {
  kDateOnly = 0x2,
  kTimeOnly = 0x4,
  kHalfDate = kDateOnly | kTimeOnly,
  // From a server that describes a column: the default is SQL, not a value. It lasts until a caller
  // sets another default.
  kDefaultIsSql = 0x40000000,
};
}
KOB_DECLARE_RECORD(column_metadata, GX_COLUMN_METADATA);
KOB_DECLARE_LIST(column_metadata, GX_COLUMN_METADATA, int16_t);

GX_API int32_t CH_write_index_def(CHANLSYS* channel, int16_t count, const GX_INDEX_DEF* indexes);
// Each index has its column names in one block and its flags in another.
GX_API int32_t CH_read_index_def(CHANLSYS* channel, int16_t* count, GX_INDEX_DEF** indexes);
GX_API int32_t XDR_write_index_def(XDR* xdr, int16_t count, const GX_INDEX_DEF* indexes);
GX_API int32_t XDR_read_index_def(XDR* xdr, int16_t* count, GX_INDEX_DEF** indexes);

#endif  // KOB_BASE_PROTOCOL_COLUMN_RECORD_H_
