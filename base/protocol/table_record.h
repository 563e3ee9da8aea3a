// Smaller records of tables and statements.
#ifndef KOB_BASE_PROTOCOL_TABLE_RECORD_H_
#define KOB_BASE_PROTOCOL_TABLE_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/column.h"
#include "kob/query.h"
#include "kob/registration.h"
#include "kob/statistics.h"

// Readers allocate the names of the columns, which are the record's, also after a failure.
KOB_DECLARE_RECORD(fulltextindexinfo, GX_FULLTEXTINDEXINFO);

// The next three only within a process, else GXE_RELEASE_UNSUPPORTED.
GX_API int32_t CH_read_tablerowid(CHANLSYS* channel, GX_TABLE_ROWID* row);
KOB_DECLARE_LIST(tablerowid, GX_TABLE_ROWID, int64_t);
KOB_DECLARE_RECORD(mbtable, GX_MULTIBRANCHTABLE);

// New arrays for the caller to free; null for a count below 1.
GX_API int32_t CH_write_stat_desc(CHANLSYS* channel, int16_t count, const GX_STAT_DESC* stats);
GX_API int32_t CH_read_stat_desc(CHANLSYS* channel, int16_t* count, GX_STAT_DESC** stats);
// On both transports; over XDR without the flags.
GX_API int32_t CH_write_input_desc(CHANLSYS* channel, int16_t count, const GX_INPUT_DESC* inputs);
GX_API int32_t CH_read_input_desc(CHANLSYS* channel, int16_t* count, GX_INPUT_DESC** inputs);

namespace kob::wire {

// Input descriptors within another record.
void inputs(XdrFields& f, int16_t& count, GX_INPUT_DESC*& inputs);

}  // namespace kob::wire

#endif  // KOB_BASE_PROTOCOL_TABLE_RECORD_H_
