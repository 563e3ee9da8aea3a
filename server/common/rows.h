// The rows of a stream between its record, GX_STREAM_ROW, and the channel, in both directions. They
// travel in blocks (row_block.h); a row that fits into none goes by itself, and so do large
// objects.
#ifndef KOB_SERVER_COMMON_ROWS_H_
#define KOB_SERVER_COMMON_ROWS_H_

#include <functional>
#include <memory>
#include <vector>

#include "base/protocol/row_writer.h"
#include "server/common/session.h"

namespace kob::server {

// Client and server have blocks of this size. A threshold of the same size lets them fill.
constexpr int32_t kBlockSize = 256 * 1024, kBlockRows = 100000;

struct FreeBlock {
  void operator()(SB_BUFFER* block) const { SB_free(block); }
};
using Block = std::unique_ptr<SB_BUFFER, FreeBlock>;

// What a database gives of a result, row by row.
class Rows {
 public:
  virtual bool is_at_row() const = 0;
  // Takes the row into the record of the stream. A value that its column can't carry keeps back
  // neither its row nor those behind it.
  virtual int32_t take_row() = 0;
  // Writes rows straight into a block, and goes on behind them. Gives their number: `most`, or less
  // at the end, and in front of a row that must be taken: it has no room there, or holds what only
  // the record can carry.
  virtual int32_t write_to(RowWriter& out, int32_t most) = 0;
  // The bytes of a large object in the row. They stay the database's.
  virtual GX_BLOB_INFO object_of(int16_t column) = 0;
  virtual void step() = 0;
  // Why there are no more rows, or 0 at their end.
  virtual int32_t failure() = 0;

 protected:
  ~Rows() = default;
};

// Rows that the client reads.
class RowsOut {
 public:
  RowsOut(CHANLSYS* channel, const GX_STREAM_ROW& row);

  void begin();  // with another result
  void send_block(Session& s, Rows& rows);
  // Makes the next block while the client works on its last answer.
  void read_ahead(Session& s, Rows& rows);
  // A large object that the last block had no room for.
  void send_object(Session& s, Rows& rows, int16_t column);

 private:
  // The client works on the first rows of a result while the next ones are read, and has few left
  // to do when the last ones come. So blocks begin small and grow slowly.
  static constexpr int32_t kFirstRows = 64;

  void fill_block(Rows& rows);
  int32_t put_row(Rows& rows);
  void put_objects(Rows& rows);

  const GX_STREAM_ROW& row_;
  const Block block_;
  int32_t rows_in_block_ = kFirstRows;
  bool block_is_ready_ = false;       // filled before it was asked for
  bool row_was_sent_ = false;         // the client has the row at which the result is
  bool objects_are_missing_ = false;  // of that row, which ends a block
};

// Rows that the client writes. What he has sent is taken off the channel whole, whatever becomes of
// it: the rest of a row would be read as commands. Where its end can't be found the session is
// lost.
class RowsIn {
 public:
  RowsIn(CHANLSYS* channel, GX_STREAM_ROW& row);
  ~RowsIn() { clear(); }
  RowsIn(const RowsIn&) = delete;

  // A row that comes by itself, with its large objects.
  int32_t read_row(Session& s);

  // A block. Its rows follow by next_row(), which gives the status of each, and false at the end.
  void receive_block(Session& s);
  bool next_row(Session& s, int32_t* status);
  bool has_next() const { return row_follows_ || !SB_is_empty(block_.get()); }
  int32_t num_left() const { return SB_get_object_count(block_.get()); }  // of the block
  // Shows the rows of the block in the record, without their large objects, before they are read.
  // False when not all of them lie there.
  bool look_ahead(const std::function<void()>& see);

  // The buffer of a column, which is malloc's and grows: it has the value of a large object, and
  // for others it is the database's to use until the next row.
  GX_BLOB_INFO& buffer(int16_t column) { return buffers_[column]; }
  void clear();  // before the columns are others

 private:
  int32_t read_objects(Session& s, bool from_block);

  GX_STREAM_ROW& row_;
  const Block block_;
  bool row_follows_ = false;  // by itself, behind the block
  std::vector<GX_BLOB_INFO> buffers_;
};

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_ROWS_H_
