// A row on its way out of a block in native packing, value by value, as row_block.h describes it.
// For those who want values at places of their own, without a record in between. Nothing happens to
// the block before finish(): a row that can't be read so is there for SB_get_row.
#ifndef KOB_BASE_PROTOCOL_ROW_READER_H_
#define KOB_BASE_PROTOCOL_ROW_READER_H_

#include <cstring>
#include <span>
#include <utility>

#include "base/protocol/row_block_state.h"

namespace kob {

class RowReader {
 public:
  // The next row, if it can be read so.
  RowReader(SB_BUFFER* block, int16_t num_columns)
      : block_(block), bytes_(bytes_in(block, num_columns)), at_(bytes_.data() + 2 * num_columns) {}
  bool has_row() const { return !bytes_.empty(); }

  uint16_t indicator(size_t column) const {
    uint16_t indicator;
    std::memcpy(&indicator, &bytes_[2 * column], sizeof indicator);
    return indicator;
  }
  // The next bytes, at any address; null when they would run past the end.
  const uint8_t* take(size_t size) {
    const auto left = static_cast<size_t>(bytes_.data() + bytes_.size() - at_);
    return size > left ? nullptr : std::exchange(at_, at_ + size);
  }
  template <class T>
  bool number(T* x) {
    const uint8_t* place = take(sizeof *x);
    if (place) std::memcpy(x, place, sizeof *x);
    return place != nullptr;
  }

  // The row was read, and the block goes on behind it.
  void finish() {
    block_->at = static_cast<int32_t>(at_ - &block_->bytes[0]);
    --block_->row_count;
  }

 private:
  static std::span<const uint8_t> bytes_in(SB_BUFFER* block, int16_t num_columns) {
    if (block->packing != SB_NATIVE || !block->wide_ids || check_receive(*block)) return {};
    const std::span<const uint8_t> bytes(&block->bytes[block->at],
                                         &block->bytes[block->bytes_used]);
    return bytes.size() < 2 * static_cast<size_t>(num_columns) ? std::span<const uint8_t>() : bytes;
  }

  SB_BUFFER* const block_;
  const std::span<const uint8_t> bytes_;
  const uint8_t* at_;
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_ROW_READER_H_
