// What lies behind a stream's handle, and the frame of every function that takes one:
//
//   int32_t set_write_mode(GX_STREAM* handle, int32_t buffered) {
//     return stream_call(handle, [&](Stream& stream, Request& r) {
//       if (stream.status != kInitialize) return GXE_OUT_OF_SEQUENCE;
//       return r.call(Command::SetWriteMode, stream.id, buffered);
//     });
//   }
//
// The frame checks the handle, takes the connection's lock, clears the stream's error record, runs
// the body, keeps what it gives with its text, and releases the lock. A handle that is none gives
// GXE_STREAM_NOT_FOUND and touches nothing.
//
// A stream that is freed rests with its connection, with its cursor on the server and its block of
// rows, and is used again by the next one that is created.
#ifndef KOB_CLIENT_STREAM_STREAM_H_
#define KOB_CLIENT_STREAM_STREAM_H_

#include <memory>
#include <span>
#include <vector>

#include "base/codec/zip_stream.h"
#include "base/protocol/row_block.h"
#include "client/connection/request.h"
#include "client/shape/shape.h"
#include "kob/file.h"
#include "kob/projection.h"
#include "kob/stream.h"

namespace kob {

enum StreamOperation : int32_t {
  kDeleteRow = 0,
  kFetchRow = 1,
  kInsertRow = 2,
  kFileQuery = 3,
  kLayerQuery = 4,
  kLogQuery = 5,
  kNoOperation = 6,
  kPreparedSql = 7,
  kSetRow = 8,
  kAnalysis = 9,
  kUpdateRow = 10,
  kUpdateTable = 11,
  kDeleteTable = 12,
  kPredefinedQuery = 13
};

enum StreamStatus : int32_t {
  kClosed = 0,
  kInactive = 1,
  kInitialize = 2,
  kExecute = 3,
  kFetch = 4,
  kFinished = 5
};

// What a column has besides its definition and its value.
struct StreamColumn {
  enum Bind { kUntouched = 0, kSetOrRead = 1, kBound = 2 };
  enum Form { kWide = 0, kNarrow = 1, k32BitId = 2, k64BitId = 3 };

  // Where the caller's value lies, for kBound.
  Bind bind = kUntouched;
  Form form = kWide;
  void* value = nullptr;
  uint16_t* indicator = nullptr;
  bool object_was_read = false;  // a large object is given once per row

  // For a shape column.
  OwnCoordref coordref, second_coordref;
  int32_t shape_flags = 0;  // 8: shapes may be in the second reference
  int32_t spatial_type = 0;

  int32_t raster_column_id = 0;  // where the server told it
};

// What the folder of rasters keeps with a stream.
struct RasterState {
  virtual ~RasterState() = default;
  virtual void end_query() = 0;  // the row that it reads goes
};

struct FreeBlock {
  void operator()(SB_BUFFER* block) const { SB_free(block); }
};

struct DeleteTransformation {
  void operator()(KU_GEOGTRAN* transformation) const { ku_geogtran_del(transformation); }
};
struct EndInflater {
  void operator()(ZIPC_STREAM* inflater) const { GXS_inflate_end(inflater); }
};

// Statements of SQL that begin or end a transaction. Rows that streams gather lie on this side of
// the channel, where the DBMS knows nothing of them: they are sent or dropped with such a statement
// as they are by GX_connection_commit_transaction() and its like.
enum class TransactionSql {
  kNone,
  kBegin,
  kSavepoint,  // or its release
  kCommit,
  kRollback,
  kRollbackToSavepoint
};

// A value bound to a marker of a statement. GX_PARAMETER_SLOT is made from it when it is sent.
struct StreamParameter {
  GX_INPUT_DESC description{};
  void* value = nullptr;
  uint16_t* indicator = nullptr;
  bool narrow = false;  // 8-bit text
};

// A column of a result whose value lies with the caller, see bound_rows.h.
struct BoundColumn {
  int32_t type, size;
  bool is_narrow;  // a text in 8 bits
  void* value;
  uint16_t* indicator;
};

void free_row(GX_STREAM_ROW* row);  // and its columns

// How a row was fetched by its id last. Mostly others of the same kind follow: so its columns rest
// while the stream is closed, and the server tells when they may be others.
struct FetchedRow {
  ~FetchedRow() { forget(); }
  bool is(TextView table, std::span<const WChar* const> names) const;
  void forget();

  // The stream has one of which the server has told all. There it is closed by that.
  bool is_whole = false;
  Text table;  // empty when nothing is known
  std::vector<Text> names;
  GX_STREAM_ROW row{};
  std::vector<StreamColumn> columns;
};

struct Stream {
  explicit Stream(GX_CONNECTION* handle) : connection(handle) {}
  ~Stream() { forget_definition(); }
  Stream(const Stream&) = delete;

  GX_CONNECTION* connection;
  int32_t id = 0;  // the server's
  StreamOperation operation = kNoOperation;
  StreamStatus status = kInactive;
  GX_ERROR error{};

  GX_STREAM_ROW row{};
  std::vector<StreamColumn> columns;       // as many as the row has
  std::vector<BoundColumn> bound_columns;  // the same, while the rows of a result need no record
  FetchedRow fetched;
  std::vector<StreamParameter> parameters;
  std::vector<int32_t> masks;  // per spatial filter, when they were asked for

  std::unique_ptr<SB_BUFFER, FreeBlock> block;
  bool buffered_write = false;
  int32_t refused = 0;           // the status of a block that was sent, while nobody knows of it
  bool has_new_filters = false;  // that no query has used yet
  bool logfile_only = false;
  bool reads_state = false;  // the server was told of another than the base state
  int64_t reset_at = -1;     // Connection::num_requests, while the server has no setting of it
  bool is_stale = false;     // the stream specification has changed: not to be used again
  int32_t predefined_query = 0;
  // What a prepared statement is.
  TransactionSql transaction_sql = TransactionSql::kNone;
  int32_t invalid_shapes = 0;   // 1: faulty shapes come, too
  bool gives_analysis = false;  // a stream of an analysis, which else takes rows
  bool is_analysed = false;     // a query whose rows come through one

  int32_t raster_buffer_size = 0;  // for tiles, as the server wants it
  int32_t last_raster_id = 0;      // of the row that was inserted last
  std::unique_ptr<RasterState> raster;

  // Row ids that the server has reserved for rows to come.
  int32_t registration_id = 0;
  int64_t ids_left = 0;
  uint64_t next_id = 0;
  bool tells_ids = false;  // of rows in blocks, and the server was told of it

  // How shapes come back. Without a reference they keep that of their column.
  OwnCoordref output_coordref;
  std::unique_ptr<KU_GEOGTRAN, DeleteTransformation> output_transformation;
  OwnShape stored_shape;                               // as it was before it was projected
  bool converts_dimensions = false;                    // to those of the column's entity flags
  std::unique_ptr<ZIPC_STREAM, EndInflater> inflater;  // once there was a compressed document

  GX_FILEINFO* file = nullptr;  // whose rows it writes or reads, see file_rows.h

  bool is_definable() const { return status == kClosed || status == kInactive; }
  bool writes_rows() const {
    return operation == kInsertRow || operation == kSetRow || operation == kUpdateRow ||
           operation == kUpdateTable || (operation == kAnalysis && !gives_analysis);
  }
  // One with each execution, or many in a block.
  bool can_buffer_rows() const {
    return writes_rows() && operation != kSetRow && operation != kUpdateTable;
  }
  const GX_COLUMN_DEF& definition(int16_t column) const { return row.columns[column]; }

  // Takes the columns that a definition read, with a buffer for each and what annotations and CAD
  // data need. -999 becomes GXE_OUT_OF_MEMORY.
  int32_t allocate_row();
  void use_block_for(uint16_t type);
  void forget_row();  // and its columns
  void rest_row();    // before that, for the next one that is fetched by its id
  void forget_definition() {
    forget_row();
    file = nullptr;
    gives_analysis = is_analysed = tells_ids = false;
    parameters.clear();
  }
};

// 0 when the server has taken the rows that wait in the block.
int32_t flush_pending_writes(Stream& stream, Request& r);
// After a rollback: rows that wait in any stream of the connection were a part of what is undone,
// unless the server had nothing to undo. For use within a request.
void drop_undone_rows(GX_CONNECTION* handle);
int32_t return_row_ids(Stream& stream, Request& r);
// With `reset` the settings go as well. While others write, the server may refuse the rows that
// wait: with kKeepRows the stream then stays as it was, so that the close can be repeated.
enum WaitingRows { kKeepRows, kDropRows };
int32_t close_stream(Stream& stream, Request& r, bool reset, WaitingRows rows);

constexpr uint32_t kLiveStream = 'O' | 'u' << 8 | 'i' << 16;
bool is_live(const GX_STREAM* handle);  // and not null
// The stream behind a handle, or null.
Stream* find_stream(const GX_STREAM* handle);

// The connection of a live stream, or null, also while that one is parked. A stream may only be
// looked at with its lock.
GX_CONNECTION* connection_of(const GX_STREAM* handle);
// The stream behind a handle if it still belongs to the connection whose lock this thread waited
// for, or null.
Stream* find_stream_of(const GX_CONNECTION* connection, const GX_STREAM* handle);
void end_stream_call(Stream* stream, int32_t status);

template <class Body>
int32_t stream_call(GX_STREAM* handle, Body&& body, uint32_t kinds = kWithServer) {
  GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return GXE_STREAM_NOT_FOUND;
  const ConnectionLock lock(connection, kinds);
  if (lock.status()) return lock.status();
  Stream* stream = find_stream_of(connection, handle);
  if (!stream) return GXE_STREAM_NOT_FOUND;
  clear(&stream->error);
  struct End {
    Stream* stream;
    int32_t status = GXE_OUT_OF_MEMORY;  // when an exception ends the body
    ~End() { end_stream_call(stream, status); }
  } end{stream};
  Request r(stream->connection);
  return end.status = r.end(body(*stream, r));
}
// A call that a driver serves, too.
template <class Body>
int32_t any_stream_call(GX_STREAM* handle, Body&& body) {
  return stream_call(handle, body, kAnyConnection);
}

}  // namespace kob

// Never freed, so that a handle of long ago can still be asked whether it lives.
struct GX_STREAM {
  std::atomic<uint32_t> tag;  // kob::kLiveStream while an application has it
  std::atomic<GX_CONNECTION*> connection;
  std::unique_ptr<kob::Stream> state;
};

namespace kob {

inline bool is_live(const GX_STREAM* handle) {
  return handle->tag.load(std::memory_order_acquire) == kLiveStream;
}
inline Stream* find_stream(const GX_STREAM* handle) {
  return handle && is_live(handle) ? handle->state.get() : nullptr;
}
inline GX_CONNECTION* connection_of(const GX_STREAM* handle) {
  return handle && is_live(handle) ? handle->connection.load() : nullptr;
}
inline Stream* find_stream_of(const GX_CONNECTION* connection, const GX_STREAM* handle) {
  return connection_of(handle) == connection ? find_stream(handle) : nullptr;
}

}  // namespace kob

// For server libraries: 0 when the stream lives, and then its connection is locked until
// GXS_concurrency_unlock().
GX_API int32_t GXS_stream_ok(GX_STREAM* stream);

// Sends the rows that wait in any stream of the connection, or drops them. For use within a
// request. `stop`: the first failure is the result, else failures are ignored. `return_ids`: the
// server also gets back the row ids that it reserved and nobody took.
GX_API int32_t GXS_flush_write_streams(GX_CONNECTION* connection, int32_t stop, int32_t return_ids);
GX_API int32_t GXS_reset_write_streams(GX_CONNECTION* connection);

#endif  // KOB_CLIENT_STREAM_STREAM_H_
