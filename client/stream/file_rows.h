// What the folder of files does for streams whose rows lie in a file. It lies above this one, and
// sets the functions at start. Nothing of such a stream reaches a server.
#ifndef KOB_CLIENT_STREAM_FILE_ROWS_H_
#define KOB_CLIENT_STREAM_FILE_ROWS_H_

#include "client/stream/stream.h"

namespace kob {

struct FileRows {
  int32_t (*begin)(Stream& stream);  // a query
  int32_t (*read)(Stream& stream);   // its next row, into the stream's own buffers
  int32_t (*write)(Stream& stream);  // the row that was gathered
};
inline const FileRows* file_rows = nullptr;

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_FILE_ROWS_H_
