#include "client/raster/tile_sender.h"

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
    // Statuses are never above 0: to the application that would pass for a success.
    return {code == MemBuffer::kNoMemory ? GXE_OUT_OF_MEMORY : code > 0 ? GXE_FAILED : code};
  } catch (const std::bad_alloc&) {
    return {GXE_OUT_OF_MEMORY};
  } catch (...) {
    return {GXE_FAILED, kReadError};
  }
}

namespace {

constexpr int32_t kFullBlock = 1'000'000;  // so the server stores while others compress
// Bytes of pixels that take longer to compress than a thread to start and to end.
constexpr int64_t kWorthAThread = 64 << 10;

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
  // What a thread needs to compress tiles.
  struct Packer {
    RasterCodec codec;
    MemBuffer memory;
  };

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
    for (std::thread& helper : helpers_)
      if (helper.joinable()) helper.join();
    if (sender_.joinable()) sender_.join();  // which helpers may have started
  }

  // False when no thread is to be had.
  bool start(std::thread& thread, void (Pipeline::*work)()) try {
    thread = std::thread([this, work] { guarded([this, work] { (this->*work)(); }); });
    return true;
  } catch (const std::system_error&) {
    return false;
  }

  // Every wait ends with the transfer. False then.
  template <class Condition>
  bool wait(std::unique_lock<std::mutex>& lock, Condition&& condition) {
    changed_.wait(lock, [&] { return failure_ || condition(); });
    return !failure_;
  }

  // --- The thread of the row

  // Reads the next tiles while others compress those before.
  void read(TileSource& source) {
    Packer packer;
    for (int i = 0; source.next(batches_[i]); i = 1 - i) {
      std::unique_lock lock(mutex_);
      // The memory of the other one is used again.
      if (!finish(lock, packer)) return;
      unfinished_ = batches_[i].tiles.size();
      waiting_.assign(batches_[i].tiles.begin(), batches_[i].tiles.end());
      if (helpers_.empty()) get_help(source.num_tiles());
      changed_.notify_all();
    }
    std::unique_lock lock(mutex_);
    finish(lock, packer);
  }

  // Helps the others until no tile is left. False when the transfer is over.
  bool finish(std::unique_lock<std::mutex>& lock, Packer& packer) {
    while (!failure_ && !waiting_.empty()) pack_next(lock, packer);
    return wait(lock, [&] { return unfinished_ == 0; });
  }

  void get_help(int64_t num_tiles) {
    const int64_t most = std::max(1u, std::thread::hardware_concurrency()),
                  worth =
                      std::min<int64_t>(num_tiles, INT32_MAX) * tile_size(band_) / kWorthAThread;
    helpers_.resize(std::clamp<int64_t>(std::min(num_tiles - 1, worth), 0, most));
    for (std::thread& helper : helpers_)
      if (!start(helper, &Pipeline::help)) return;  // those that run will do
  }

  void take_encoded(TileSource& source) {
    TileBatch batch;
    while (source.next(batch)) {
      std::unique_lock lock(mutex_);
      for (const GxRasterTile& tile : batch.tiles)
        if (!put(lock, tile, true)) return;
    }
  }

  // --- All threads

  void help() {
    Packer packer;
    std::unique_lock lock(mutex_);
    while (wait(lock, [&] { return !waiting_.empty() || is_read_; })) {
      if (waiting_.empty()) return;
      pack_next(lock, packer);
    }
  }

  void pack_next(std::unique_lock<std::mutex>& lock, Packer& packer) {
    GxRasterTile tile = waiting_.front();
    waiting_.pop_front();
    lock.unlock();
    pack(packer, tile);
    lock.lock();
    put(lock, tile, skips_empty_);
    if (--unfinished_ == 0) changed_.notify_all();
  }

  void pack(Packer& packer, GxRasterTile& tile) const {
    if (tile.length == 0) return;
    if (!packer.memory.getAddr()) packer.memory.alloc(2 * uint64_t(room_));
    auto* to = static_cast<char*>(packer.memory.getAddr());
    try {
      if (!RasterCodec::encodes(tile.pixel_type)) throw int{RasterCodec::kFailed};
      packer.codec.encode(to, static_cast<const char*>(tile.pixel_data), tile.length,
                          tile.num_pixels, tile.raw_length, tile.pixel_type, band_.tile_width,
                          band_.tile_height, quality_, to + room_, room_);
    } catch (int code) {
      if (code == RasterCodec::kNoMemory) throw;
      throw failure_of_tile(tile, "packed", code);
    }
    tile.pixel_data = to;
  }

  // False when the transfer is over.
  bool put(std::unique_lock<std::mutex>& lock, const GxRasterTile& tile, bool skips_empty) {
    while (wait(lock, [&] { return !is_full_; })) {
      const bool is_there = buffer_.putTileRaw(&tile, skips_empty) != RB_FULL;
      if (!is_there && buffer_.header.count == 0)
        throw TransferFailure{GXE_RASTER_BUFFER_TOO_SMALL};
      if (!is_there || buffer_.checkFull(buffer_.getSize() - kFullBlock)) have_sent();
      if (is_there) return true;
    }
    return false;
  }

  // --- Blocks that are full. What is left at the end goes with the last one.

  // A thread does that while the others go on; without one to be had they wait for it.
  void have_sent() {
    is_full_ = true;
    if (sender_.joinable() || start(sender_, &Pipeline::send_blocks)) return changed_.notify_all();
    take_block();
    exchange_.send();
  }

  void send_blocks() {
    std::unique_lock lock(mutex_);
    while (wait(lock, [&] { return is_full_ || is_read_; })) {
      if (!is_full_) return;
      take_block();
      lock.unlock();
      exchange_.send();
      lock.lock();
    }
  }

  void take_block() {
    buffer_.flushAndReset();
    is_full_ = false;
    changed_.notify_all();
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
  std::vector<std::thread> helpers_;
  std::thread sender_;
};

}  // namespace

void send_tiles(TileSource& source, const GX_RASBANDINFO& band, int32_t quality, bool skips_empty,
                GxRasterBuffer& buffer, BlockExchange& exchange) {
  Pipeline(band, quality, skips_empty, buffer, exchange).run(source);
}

}  // namespace kob::raster
