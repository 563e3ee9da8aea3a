// The values of a fetched row in the form in which callers want them.
#ifndef KOB_CLIENT_STREAM_READ_VALUES_H_
#define KOB_CLIENT_STREAM_READ_VALUES_H_

#include "base/feature/feature.h"
#include "client/stream/stream.h"

namespace kob {

// Copies a value that is there, of the column counted from 0, to where the caller wants it.
//
// Texts need room for the size of their column and a terminator; as 8-bit text, for as many bytes.
// One that is longer gives GXE_BUFFER_TOO_SMALL and is not copied. The buffers of large objects are
// malloc's and grow.
int32_t read_value(Stream& stream, Request& r, int16_t column, StreamColumn::Form form,
                   void* target);

// A shape that lies in its block, as most are. False for one that read_value() must give.
bool read_sent_shape(const Stream& stream, int16_t column, const SentFeature& feature,
                     GX_SHAPE* shape);

// The whole text of a CLOB or NCLOB column.
int32_t read_long_text(Stream& stream, Request& r, int16_t column, Text* text);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_READ_VALUES_H_
