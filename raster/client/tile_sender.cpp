#include "raster/client/tile_sender.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

namespace kob::raster {

// --- The exchange -------------------------------------------------------------------------------

void BlockExchange::refuse(int32_t status) {
  is_over_ = true;
  if (is_insert_ && status != GXE_RELEASE_UNSUPPORTED) readLong();
}

void BlockExchange::take_answer() {
  if (!std::exchange(is_answer_due_, false)) return;
  refusal_ = readLong();
  if (refusal_ != 0) refuse(refusal_);
}

void BlockExchange::send() {
  take_answer();
  if (refusal_) throw TransferFailure{refusal_};
  buffer_.sendx();
  is_answer_due_ = true;
}

int32_t BlockExchange::end(int32_t status) {
  if (!is_over_) take_answer();
  if (is_over_) return refusal_ ? refusal_ : status;
  is_over_ = true;
  buffer_.header.status = status;
  buffer_.header.last = 1;
  buffer_.send();
  if (status) readLong();  // nobody else waits for it then
  return status;
}

// --- The threads --------------------------------------------------------------------------------

TransferFailure failure_of_exception() {
  try {
    throw;
  } catch (TransferFailure& failure) {
    return std::move(failure);
  } catch (int code) {
    return {code == MemBuffer::kNoMemory ? GXE_OUT_OF_MEMORY : code};
  } catch (const std::bad_alloc&) {
    return {GXE_OUT_OF_MEMORY};
  } catch (const std::system_error&) {
    return {GXE_FAILED, "No thread can be started"};
  } catch (...) {
    return {GXE_FAILED, kReadError};
  }
}

namespace {

constexpr int32_t kFullBlock = 1'000'000;  // so the server stores while others compress

class Pipeline {
 public:
  Pipeline(const GX_RASBANDINFO& band, int32_t quality, bool skips_empty, GxRasterBuffer& buffer,
           BlockExchange& exchange)
      : band_(band),
        quality_(quality),
        skips_empty_(skips_empty),
        room_(RasterCodec::encodedRoom(band.band_types, band.tile_width, band.tile_height)),
        buffer_(buffer),
        exchange_(exchange) {}
  ~Pipeline() {
    stop();
    join();
  }

  void run(TileSource& source) {
    threads_.emplace_back([this] { guarded([this] { send_blocks(); }); });
    const int64_t encoders =
        source.is_encoded() ? 0
                            : std::min<int64_t>(std::max(2u, std::thread::hardware_concurrency()),
                                                source.num_tiles());
    for (int64_t i = 0; i < encoders; ++i)
      threads_.emplace_back([this] { guarded([this] { encode_tiles(); }); });
    guarded([&] { source.is_encoded() ? take_encoded(source) : read(source); });
    {
      const std::lock_guard guard(mutex_);
      is_read_ = true;
      changed_.notify_all();
    }
    join();
    if (failure_) throw *failure_;
    const std::string came = source.what_came();
    if (!came.empty()) throw TransferFailure{GXE_INVALID_RASTER, came};
  }

 private:
  // Whatever fails in a thread ends the transfer, and the first failure is its result.
  template <class Work>
  void guarded(Work&& work) {
    try {
      return work();
    } catch (...) {
      TransferFailure failure = failure_of_exception();
      const std::lock_guard guard(mutex_);
      if (!failure_) failure_ = std::move(failure);
      changed_.notify_all();
    }
  }
  void stop() {
    const std::lock_guard guard(mutex_);
    if (!failure_) failure_ = TransferFailure{GXE_FAILED};
    changed_.notify_all();
  }
  void join() {
    for (std::thread& thread : threads_)
      if (thread.joinable()) thread.join();
  }

  // Every wait ends with the transfer. False then.
  template <class Condition>
  bool wait(std::unique_lock<std::mutex>& lock, Condition&& condition) {
    changed_.wait(lock, [&] { return failure_ || condition(); });
    return !failure_;
  }

  // --- The thread of the row

  // Reads the next tiles while those before are compressed.
  void read(TileSource& source) {
    for (int i = 0; source.next(batches_[i]); i = 1 - i) {
      std::unique_lock lock(mutex_);
      // The memory of the other one is used again.
      if (!wait(lock, [&] { return unfinished_ == 0; })) return;
      unfinished_ = batches_[i].tiles.size();
      waiting_.assign(batches_[i].tiles.begin(), batches_[i].tiles.end());
      changed_.notify_all();
    }
    std::unique_lock lock(mutex_);
    wait(lock, [&] { return unfinished_ == 0; });
  }

  void take_encoded(TileSource& source) {
    TileBatch batch;
    while (source.next(batch))
      for (const GxRasterTile& tile : batch.tiles)
        if (!put(tile, true)) return;
  }

  // --- Threads that compress

  void encode_tiles() {
    RasterCodec codec;
    MemBuffer memory;
    auto* to = static_cast<char*>(memory.alloc(2 * uint64_t(room_)));
    std::unique_lock lock(mutex_);
    while (wait(lock, [&] { return !waiting_.empty() || (is_read_ && unfinished_ == 0); })) {
      if (waiting_.empty()) return;
      GxRasterTile tile = waiting_.front();
      waiting_.pop_front();
      lock.unlock();
      encode(codec, tile, to);
      put(tile, skips_empty_);
      lock.lock();
      if (--unfinished_ == 0) changed_.notify_all();
    }
  }

  void encode(RasterCodec& codec, GxRasterTile& tile, char* to) const {
    if (tile.length == 0) return;
    try {
      if (!RasterCodec::encodes(tile.pixel_type)) throw int{RasterCodec::kFailed};
      codec.encode(to, static_cast<const char*>(tile.pixel_data), tile.length, tile.num_pixels,
                   tile.raw_length, tile.pixel_type, band_.tile_width, band_.tile_height, quality_,
                   to + room_, room_);
    } catch (int code) {
      if (code == RasterCodec::kNoMemory) throw;
      throw failure_of_tile(tile, "packed", code);
    }
    tile.pixel_data = to;
  }

  // False when the transfer is over.
  bool put(const GxRasterTile& tile, bool skips_empty) {
    std::unique_lock lock(mutex_);
    while (wait(lock, [&] { return !is_full_; })) {
      if (buffer_.putTileRaw(&tile, skips_empty) != RB_FULL) {
        is_full_ = buffer_.checkFull(buffer_.getSize() - kFullBlock);
        if (is_full_) changed_.notify_all();
        return true;
      }
      if (buffer_.header.count == 0) throw TransferFailure{GXE_RASTER_BUFFER_TOO_SMALL};
      is_full_ = true;
      changed_.notify_all();
    }
    return false;
  }

  // --- The thread that sends

  void send_blocks() {
    std::unique_lock lock(mutex_);
    while (wait(lock, [&] { return is_full_ || (is_read_ && unfinished_ == 0); })) {
      if (!is_full_) return;  // what is left goes with the last block
      buffer_.flushAndReset();
      is_full_ = false;
      changed_.notify_all();
      lock.unlock();
      exchange_.send();
      lock.lock();
    }
  }

  const GX_RASBANDINFO& band_;
  const int32_t quality_;
  const bool skips_empty_;
  const int32_t room_;  // for an encoded tile
  GxRasterBuffer& buffer_;
  BlockExchange& exchange_;
  TileBatch batches_[2];  // live as long as the threads that compress them, also after a failure

  std::mutex mutex_;  // for all that follows, and for the buffer
  std::condition_variable changed_;
  std::deque<GxRasterTile> waiting_;  // for somebody to compress them
  size_t unfinished_ = 0;             // tiles that wait or are being compressed
  bool is_full_ = false;              // the buffer
  bool is_read_ = false;              // the source
  std::optional<TransferFailure> failure_;
  std::vector<std::thread> threads_;
};

}  // namespace

void send_tiles(TileSource& source, const GX_RASBANDINFO& band, int32_t quality, bool skips_empty,
                GxRasterBuffer& buffer, BlockExchange& exchange) {
  Pipeline(band, quality, skips_empty, buffer, exchange).run(source);
}

}  // namespace kob::raster
