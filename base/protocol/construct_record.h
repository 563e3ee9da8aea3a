// The tables and the where clause of a statement.
#ifndef KOB_BASE_PROTOCOL_CONSTRUCT_RECORD_H_
#define KOB_BASE_PROTOCOL_CONSTRUCT_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/query.h"

// Null is written as a construct without tables and where clause. The reader allocates the names of
// the tables in one block, and the clause; they are the record's, also after a failure.
KOB_DECLARE_RECORD(construct, GX_SQL_CONSTRUCT);
KOB_DECLARE_XDR_RECORD(construct, GX_SQL_CONSTRUCT);

namespace kob {

// GXE_INVALID_PARAMETER for a table with more text than a server has room for: that would end the
// session.
int32_t check_length_of_tables(const GX_SQL_CONSTRUCT& construct);

}  // namespace kob

namespace kob::wire {

// No statement has so many tables, columns or the like. A peer that announces more is out of step.
constexpr int32_t kMostEntries = 1 << 16;

// Texts with a count that crossed before. `size` is that of a reader's buffers with their
// terminator, `room` what it takes of it. In one block (GXS_allocate_wstring_array), or each by
// itself.
enum class Texts { kOneBlock, kSingle };
template <class Fields>
void texts(Fields& f, int32_t& count, WChar**& texts, int32_t size, size_t room, Texts kind);

// A text or null in the form of peers from before 92007: its size, 0 for null, and as many bytes.
// Some records count one byte more than the text has.
void old_dynamic(XdrFields& f, WChar*& text, int32_t surplus = 0);

}  // namespace kob::wire

#endif  // KOB_BASE_PROTOCOL_CONSTRUCT_RECORD_H_
