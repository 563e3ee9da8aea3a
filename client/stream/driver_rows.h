// What streams do where a driver takes the place of the server (client/connection/no_server.h).
#ifndef KOB_CLIENT_STREAM_DRIVER_ROWS_H_
#define KOB_CLIENT_STREAM_DRIVER_ROWS_H_

#include "client/connection/no_server.h"
#include "client/stream/stream.h"

namespace kob {

// The stream's columns, as the driver describes the result of a statement or a query.
int32_t prepare_with_driver(Stream& stream, const NoServerDriver& driver, const WChar* statement);
int32_t query_with_driver(Stream& stream, const NoServerDriver& driver, const GX_QUERYINFO& query);

// What a shape column has of its layer.
int32_t take_layer(const GX_LAYERINFO& layer, uint32_t* entity_flags, StreamColumn* column);

// The next row. Its values stay where the driver has them, but for shapes, whose record is written
// to when it is read.
int32_t fetch_from_driver(Stream& stream, const NoServerDriver& driver);
// A large object of that row.
int32_t read_driver_object(const Stream& stream, const NoServerDriver& driver, int16_t column,
                           GX_BLOB_INFO* object);
int32_t append_object(const char* bytes, int32_t length, GX_BLOB_INFO* object);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_DRIVER_ROWS_H_
