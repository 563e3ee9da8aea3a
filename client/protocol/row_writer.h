// A row on its way into a block in native packing, value by value, as row_block.h describes it. For
// servers: what a database gives goes straight to where it travels, without a record in between.
// That way most rows go. Those that it can't take are for SB_put_row: seldom types, peers that know
// less, and rows at the end of a block, whose room must be counted.
#ifndef KOB_CLIENT_PROTOCOL_ROW_WRITER_H_
#define KOB_CLIENT_PROTOCOL_ROW_WRITER_H_

#include <cstring>
#include <span>

#include "client/protocol/row_block.h"

namespace kob {

class GX_CLASS RowWriter {
 public:
  // Can the values of such rows be written so, as far as the columns tell?
  static bool knows(const GX_STREAM_ROW& row);

  // Room for the next row, if it can be written so.
  RowWriter(SB_BUFFER* block, const GX_STREAM_ROW& row)
      : block_(block), room_(room_in(block, row)), at_(room_.data() + 2 * row.num_columns) {}
  bool has_room() const { return !room_.empty(); }

  void indicate(int16_t column, uint16_t indicator) {
    std::memcpy(&room_[2 * static_cast<size_t>(column)], &indicator, sizeof indicator);
  }
  // Where the next value lies, at any address. Who writes there looks for the room first.
  uint8_t* at() const { return at_; }
  size_t left() const { return static_cast<size_t>(room_.data() + room_.size() - at_); }
  void add(size_t size) { at_ += size; }
  template <class T>
  void number(T x) {
    bytes(&x, sizeof x);
  }
  void bytes(const void* x, size_t size) {
    std::memcpy(at_, x, size);
    at_ += size;
  }

  // The row is whole, and the block has it from now on.
  void finish();

 private:
  static std::span<uint8_t> room_in(SB_BUFFER* block, const GX_STREAM_ROW& row);

  SB_BUFFER* const block_;
  const std::span<uint8_t> room_;
  uint8_t* at_;
};

}  // namespace kob

#endif  // KOB_CLIENT_PROTOCOL_ROW_WRITER_H_
