#include "server/common/rows.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "base/protocol/row_block_state.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/row_values.h"

namespace kob::server {
namespace {

Block make_block(CHANLSYS* channel, uint16_t type) {
  SB_BUFFER* block = nullptr;
  SB_init(type, kBlockSize, kBlockSize, kBlockRows, SB_NATIVE, channel, &block);
  return Block(block);
}

bool is_object(const GX_STREAM_ROW& row, int16_t column) {
  return is_large_object(row.columns[column].kob_type);
}
bool has_objects(const GX_STREAM_ROW& row) {
  return std::ranges::any_of(std::span(row.columns, row.num_columns),
                             [](const auto& c) { return is_large_object(c.kob_type); });
}

}  // namespace

// --- Rows that are read -------------------------------------------------------------------------

RowsOut::RowsOut(CHANLSYS* channel, const GX_STREAM_ROW& row)
    : row_(row), block_(make_block(channel, SB_SEND)) {}

void RowsOut::begin() {
  SB_reset(block_.get());
  rows_in_block_ = kFirstRows;
  block_is_ready_ = row_was_sent_ = false;
}

// Objects that don't fit are asked for, while the result is still at their row.
void RowsOut::put_objects(Rows& rows) {
  for (int16_t i = 0; i < row_.num_columns; ++i) {
    if (!is_object(row_, i) || row_.indicators[i] != GX_VALUE_PRESENT) continue;
    const GX_BLOB_INFO object = rows.object_of(i);
    if (SB_put_blob(object.blob_length, object.blob_buffer, i, 3, block_.get()) != GXE_SUCCESS) {
      objects_are_missing_ = true;
      return;
    }
  }
}

// Gives SB_FULL, SB_OUT_OF_BAND or a failure when the block is to be sent.
int32_t RowsOut::put_row(Rows& rows) {
  if (int32_t status = rows.take_row()) return status;
  const int32_t status = SB_put_row(&row_, 0, block_.get(), 0);
  row_was_sent_ = status == GXE_SUCCESS || status == SB_OBJECTS_FOLLOW;
  if (status != SB_OBJECTS_FOLLOW) return status;
  put_objects(rows);
  return objects_are_missing_ ? int32_t{SB_FULL} : GXE_SUCCESS;
}

void RowsOut::fill_block(Rows& rows) {
  SB_BUFFER* block = block_.get();
  SB_reset(block);
  objects_are_missing_ = false;
  const auto step = [&] {
    rows.step();
    row_was_sent_ = false;
  };
  int32_t status = GXE_SUCCESS;
  if (rows.is_at_row() && row_was_sent_) step();
  const bool can_write = RowWriter::knows(row_);
  for (int32_t i = 0; rows.is_at_row() && i < rows_in_block_; ++i) {
    if (can_write) {
      RowWriter out(block, row_);
      i += rows.write_to(out, rows_in_block_ - i);
    }
    if (!rows.is_at_row() || i == rows_in_block_) break;
    if ((status = put_row(rows))) break;
    step();
  }
  rows_in_block_ = std::min(rows_in_block_ + rows_in_block_ / 4, kBlockRows);
  const bool has_ended = !rows.is_at_row();
  if (has_ended) status = rows.failure();
  // Rows that went well are given first; the failure comes when the client wants more.
  if (SB_is_empty(block) && !SB_is_out_of_band(block)) {
    SB_set_error(block, status == GXE_SUCCESS ? GXE_STREAM_FINISHED : status);
  } else if (has_ended && status == GXE_SUCCESS) {
    SB_set_last_buffer(block);
  }
}

void RowsOut::send_block(Session& s, Rows& rows) {
  SB_BUFFER* block = block_.get();
  if (!std::exchange(block_is_ready_, false)) fill_block(rows);
  s.activity.count_block(SB_get_object_count(block), SB_get_bytes_used(block));
  s.check(SB_send_buffer(s.channel(), block));
  if (SB_is_out_of_band(block)) {
    const int32_t sent = GXS_write_out_of_band_row(s.channel(), &row_, 0);
    s.check(sent == SB_OBJECTS_FOLLOW ? GXE_SUCCESS : sent);
    row_was_sent_ = true;
    return;
  }
  read_ahead(s, rows);
}

// Large objects may still be asked for, and the result must stay at their row.
void RowsOut::read_ahead(Session& s, Rows& rows) {
  constexpr int32_t kMany = 500;  // fewer are read before another thread has woken up
  if (has_objects(row_) || !rows.is_at_row() ||
      !CH_may_work_beside(s.channel(), rows_in_block_ >= kMany)) {
    return;
  }
  fill_block(rows);
  block_is_ready_ = true;
}

// An error has no other form than an empty object.
void RowsOut::send_object(Session& s, Rows& rows, int16_t column) {
  const bool is_there = rows.is_at_row() && column >= 0 && column < row_.num_columns;
  const GX_BLOB_INFO object = is_there ? rows.object_of(column) : GX_BLOB_INFO{};
  s.pass(GXS_write_direct_blob, &object);
}

// --- Rows that are written ----------------------------------------------------------------------

RowsIn::RowsIn(CHANLSYS* channel, GX_STREAM_ROW& row)
    : row_(row), block_(make_block(channel, SB_RECEIVE)) {}

void RowsIn::clear() {
  for (GX_BLOB_INFO& buffer : buffers_) std::free(buffer.blob_buffer);
  buffers_.clear();
  SB_reset(block_.get());
  row_follows_ = false;
}

int32_t RowsIn::read_objects(Session& s, bool from_block) {
  buffers_.resize(row_.num_columns);
  int32_t result = GXE_SUCCESS;
  for (int16_t i = 0; i < row_.num_columns; ++i) {
    if (!is_object(row_, i) || row_.indicators[i] != GX_VALUE_PRESENT) continue;
    GX_BLOB_INFO& object = buffers_[i];
    int32_t status = from_block ? SB_get_blob(block_.get(), &row_, i, &object) : SB_NOT_IN_BLOCK;
    if (status == SB_NOT_IN_BLOCK) {
      const int32_t length = s.read<int32_t>();
      object.blob_length = 0;
      // An object is read to its end also when there is no room for it.
      status = GXS_read_direct_blob(s.channel(), 0, 0, -1, &object);
      // An object that lacks a piece must not be stored as if it were whole.
      if (!status && object.blob_length != length) status = GXE_NETWORK_IO;
      if (status == GXE_NETWORK_IO) s.check(status);
    } else {
      s.check(status);  // perhaps its end follows behind the block, and perhaps not
    }
    if (!result) result = status;
    row_.values[i] = &object;
  }
  return result;
}

int32_t RowsIn::read_row(Session& s) {
  s.check(GXS_read_out_of_band_row(s.channel(), &row_, 1));  // or it has stopped within the row
  return read_objects(s, false);
}

void RowsIn::receive_block(Session& s) {
  SB_reset(block_.get());
  s.check(SB_receive_buffer(s.channel(), block_.get()));
  row_follows_ = SB_is_out_of_band(block_.get());
}

bool RowsIn::look_ahead(const std::function<void()>& see) {
  const int32_t at = block_->at, rows = block_->row_count;
  while (!SB_is_empty(block_.get()) && !SB_get_row(block_.get(), &row_)) see();
  const bool has_all = SB_is_empty(block_.get()) && !row_follows_;
  block_->at = at;
  block_->row_count = rows;
  return has_all;
}

bool RowsIn::next_row(Session& s, int32_t* status) {
  if (std::exchange(row_follows_, false)) {
    *status = read_row(s);
    return true;
  }
  if (SB_is_empty(block_.get())) return false;
  *status = SB_get_row(block_.get(), &row_);
  if (*status) {
    // Only the rows tell which objects follow behind the block.
    if (has_objects(row_)) s.check(*status);
    SB_reset(block_.get());
  } else {
    *status = read_objects(s, true);
  }
  return true;
}

}  // namespace kob::server
