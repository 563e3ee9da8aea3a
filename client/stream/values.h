// What setters, bindings and getters of values share.
#ifndef KOB_CLIENT_STREAM_VALUES_H_
#define KOB_CLIENT_STREAM_VALUES_H_

#include "client/stream/stream.h"
#include "kob/date.h"

namespace kob {

// May a large object go into the column, counted from 0?
int32_t check_object(const Stream& stream, int16_t column, const GX_BLOB_INFO& object);
void free_object(GX_BLOB_INFO* object);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_VALUES_H_
