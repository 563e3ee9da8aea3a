// Rows on their way into a block in native packing, value by value, as row_block.h describes it.
// For servers: what a database gives goes straight to where it travels, without a record in
// between. That way most rows go. Those that it can't take are for SB_put_row: seldom types, peers
// that know less, and rows at the end of a block, whose room must be counted.
//
//   while (out.begin() && write(values of the next row, out)) out.finish();
#ifndef KOB_BASE_PROTOCOL_ROW_WRITER_H_
#define KOB_BASE_PROTOCOL_ROW_WRITER_H_

#include <cstring>

#include "base/protocol/row_block.h"

namespace kob {

class GX_CLASS RowWriter {
 public:
  // Can the values of such rows be written so, as far as the columns tell?
  static bool knows(const GX_STREAM_ROW& row);

  // The block has the rows that are whole once this is gone.
  RowWriter(SB_BUFFER* block, const GX_STREAM_ROW& row);
  ~RowWriter();
  RowWriter(const RowWriter&) = delete;

  // Is there room for another row? It takes the place of one that was begun and not finished.
  bool begin() {
    at_ = row_ + indicators_;
    return row_ && front_ <= end_ - row_;
  }
  // The row is whole.
  void finish() {
    row_ = at_;
    ++num_rows_;
  }

  void indicate(int16_t column, uint16_t indicator) {
    std::memcpy(row_ + 2 * column, &indicator, sizeof indicator);
  }
  // Where the next value lies, at any address. Who writes there looks for the room first.
  uint8_t* at() const { return at_; }
  size_t left() const { return static_cast<size_t>(end_ - at_); }
  void add(size_t size) { at_ += size; }
  template <class T>
  void number(T x) {
    bytes(&x, sizeof x);
  }
  void bytes(const void* x, size_t size) {
    std::memcpy(at_, x, size);
    at_ += size;
  }

 private:
  SB_BUFFER* const block_;
  const ptrdiff_t indicators_, front_;  // bytes of these, and of all in front of the values
  uint8_t *row_ = nullptr, *at_ = nullptr, *end_ = nullptr;
  int32_t num_rows_ = 0;
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_ROW_WRITER_H_
