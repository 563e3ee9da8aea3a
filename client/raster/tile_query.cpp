#include "client/raster/tile_query.h"

#include <algorithm>
#include <climits>
#include <condition_variable>
#include <cstring>
#include <map>
#include <mutex>
#include <system_error>
#include <thread>

#include "base/codec/pixel_word.h"
#include "base/protocol/raster_buffer.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/raster/band.h"
#include "client/raster/band_info.h"
#include "client/raster/decoded_tiles.h"
#include "client/raster/record_checks.h"
#include "client/raster/stream_raster.h"
#include "client/raster/tile_sender.h"
#include "client/stream/raster_rows.h"
#include "client/trace/traced.h"
#include "kob/raster_stream.h"

namespace kob::raster {

// --- The order of tiles -------------------------------------------------------------------------

TileOrder::TileOrder(int32_t interleave, int64_t bands, const GX_RASCONSTRAINT& part)
    : interleave_(interleave),
      bands_(bands),
      minx_(part.minx),
      miny_(part.miny),
      maxx_(part.maxx),
      maxy_(part.maxy),
      at_{0, part.miny, part.minx},
      is_through_(bands < 1 || part.maxx < part.minx || part.maxy < part.miny) {}

// Each steps on, and says whether it began anew.
bool TileOrder::next_band() {
  return ++at_.band == bands_ && (at_.band = 0, true);
}
bool TileOrder::next_column() {
  return at_.column++ == maxx_ && (at_.column = minx_, true);
}
bool TileOrder::next_row() {
  return at_.row++ == maxy_ && (at_.row = miny_, true);
}

void TileOrder::advance() {
  switch (interleave_) {
    case kByPixel:
      is_through_ = next_band() && next_column() && next_row();
      return;
    case kByLine:
      is_through_ = next_column() && next_band() && next_row();
      return;
    default:
      is_through_ = next_column() && next_row() && next_band();
  }
}

// --- Memory for callers that have none ----------------------------------------------------------

namespace {

// An application's record keeps the address that it got, and may come with it again when its query
// is long gone. So this memory is used again but never given back.
class OwnPixels {
 public:
  static OwnPixels& of_process() {
    static OwnPixels* pixels = new OwnPixels;
    return *pixels;
  }
  void* take(size_t size) {
    const std::lock_guard guard(mutex_);
    for (auto& [address, block] : blocks_)
      if (!block.is_used && block.size >= size) return block.is_used = true, address;
    void* address = std::malloc(size);
    if (!address) throw int{MemBuffer::kNoMemory};
    blocks_[address] = {size, true};
    return address;
  }
  void give_back(void* address) {
    const std::lock_guard guard(mutex_);
    if (address) blocks_[address].is_used = false;
  }
  bool has(void* address) {
    const std::lock_guard guard(mutex_);
    return blocks_.contains(address);
  }

 private:
  struct Block {
    size_t size;
    bool is_used;
  };
  std::mutex mutex_;
  std::map<void*, Block> blocks_;
};

}  // namespace

// --- Threads that decode ------------------------------------------------------------------------

// Takes blocks of tiles, and gives the tiles out in their order. The caller's own thread decodes
// whenever it would have to wait, so that a few tiles need no other.
class TileDecoder {
 public:
  explicit TileDecoder(int32_t tile_size)
      : tile_size_(tile_size),
        slots_(std::clamp(kMostBytes / size_t(tile_size), 2 * processors(), 16 * processors())) {}
  ~TileDecoder() {
    {
      const std::lock_guard guard(mutex_);
      is_over_ = true;
      work_.notify_all();
    }
    for (std::thread& thread : threads_) thread.join();
  }
  int32_t tile_size() const { return tile_size_; }

  // Forgets all tiles, so that another query can begin. Nobody reads the block then.
  void stop() {
    std::unique_lock lock(mutex_);
    block_.header.count = 0;
    ready_.wait(lock, [&] { return busy_ == 0; });
    for (Slot& slot : slots_) slot.is_ready = false;
    given_ = begun_;
    is_given_ = false;
  }

  // How many tiles of the block nobody has begun with, and whether all of it is decoded.
  int32_t waiting() {
    const std::lock_guard guard(mutex_);
    return block_.header.count;
  }
  bool is_free() {
    const std::lock_guard guard(mutex_);
    return block_.header.count == 0 && busy_ == 0;
  }

  // Copies the block, once all of the one before is decoded.
  void take(GxRasterBuffer& buffer) {
    const std::lock_guard guard(mutex_);
    block_.receive(&buffer);
    // They stay for all queries on the row: who asks for many windows soon has them all.
    came_bytes_ += int64_t{block_.header.count} * tile_size_;
    if (block_.header.count < kWorthWaking) return;
    const auto wanted = std::min<int64_t>(processors(), came_bytes_ / kWorthAThread);
    try {
      while (std::ssize(threads_) < wanted) threads_.emplace_back([this] { work(); });
    } catch (const std::system_error&) {  // no more threads to be had: those that run will do
    }
    work_.notify_all();
  }

  // Null when all tiles that came were given out. The tile is valid until the next call. One that
  // can't be decoded, or isn't there, is a failure when its turn comes, and from then on: so all
  // before it are given out, whichever thread was faster.
  const GxRasterTile* next() {
    std::unique_lock lock(mutex_);
    if (is_given_) {
      slots_[given_ % slots_.size()].is_ready = false;
      ++given_;
      is_given_ = false;
    }
    if (has_work() && begun_ - given_ <= std::ssize(slots_) / 2) work_.notify_all();
    Slot& slot = slots_[given_ % slots_.size()];
    while (!slot.is_ready && given_ != came())
      has_work() ? decode_next(lock, own_) : ready_.wait(lock);
    if (!slot.is_ready) return nullptr;
    if (slot.failure == RasterCodec::kNoMemory || slot.failure < 0) throw int{slot.failure};
    if (slot.failure) throw failure_of_tile(slot.tile, "unpacked", slot.failure);
    is_given_ = true;
    return &slot.tile;
  }

 private:
  struct Slot {
    GxRasterTile tile{};
    DecodedTilePtr decoded;  // which has the tile's pixels
    bool is_ready = false;
    int32_t failure = 0;  // what the codec has thrown, or the status of a tile that isn't there
  };
  struct Worker {
    RasterCodec codec;
    std::unique_ptr<char[]> scratch;
  };
  static constexpr size_t kMostBytes = 64 << 20;  // of decoded tiles, unless these are very large
  static constexpr int32_t kWorthWaking = 8;      // tiles of a block, for threads that are there
  // Bytes that take longer to decode than a thread to start and to end.
  static constexpr int64_t kWorthAThread = 512 << 10;

  static size_t processors() { return std::max(2u, std::thread::hardware_concurrency()); }
  int64_t came() const { return begun_ + block_.header.count; }
  bool has_work() const { return block_.header.count > 0 && begun_ < given_ + std::ssize(slots_); }

  void work() try {
    Worker worker;
    std::unique_lock lock(mutex_);
    while (true) {
      work_.wait(lock, [&] { return is_over_ || has_work(); });
      if (is_over_) return;
      decode_next(lock, worker);
    }
  } catch (const std::bad_alloc&) {  // no memory for its codec: the others will do
  }

  // The next one of the block. Where that has fewer than it tells of, the first one that is missing
  // is its last.
  int32_t take_stored(GxRasterTile* tile) try {
    int32_t ignored;
    *tile = *block_.nextTile(&ignored);
    return 0;
  } catch (int status) {
    block_.header.count = 0;
    return status;
  }

  void decode_next(std::unique_lock<std::mutex>& lock, Worker& worker) {
    Slot& slot = slots_[begun_++ % slots_.size()];
    GxRasterTile stored{};
    slot.failure = take_stored(&stored);
    if (!slot.failure) {
      ++busy_;
      lock.unlock();
      try {
        decode(worker, stored, slot);
      } catch (int code) {
        slot.failure = code;
      } catch (const std::bad_alloc&) {
        slot.failure = MemBuffer::kNoMemory;
      }
      lock.lock();
      --busy_;
    }
    slot.is_ready = true;
    const bool is_next = &slot == &slots_[given_ % slots_.size()];
    if (is_next || busy_ == 0) ready_.notify_one();
  }

  void decode(Worker& worker, const GxRasterTile& stored, Slot& slot) {
    slot.tile = stored;
    if (stored.length == 0) return;
    // The number of pixels comes from the other end of the channel.
    const PixelWord word(stored.pixel_type);
    if (!RasterCodec::decodes(stored.pixel_type) || stored.num_pixels < 1 ||
        word.tile_size(stored.num_pixels) > tile_size_)
      throw int{RasterCodec::kFailed};
    DecodedTilePtr tile = decoded_.find(stored);
    if (!tile) {
      tile = decoded_.make();
      unpack(worker, stored, *tile);
      decoded_.keep(stored, tile);
    }
    slot.decoded = std::move(tile);
    slot.tile.pixel_data = slot.decoded->pixels.get();
    slot.tile.length = slot.decoded->length;
    slot.tile.raw_length = static_cast<int32_t>(word.pixels_size(stored.num_pixels));
  }

  void unpack(Worker& worker, const GxRasterTile& stored, DecodedTile& tile) const {
    if (!worker.scratch) worker.scratch.reset(new char[tile_size_]);
    tile.length = stored.length;
    worker.codec.decode(tile.pixels.get(), static_cast<const char*>(stored.pixel_data), tile.length,
                        stored.num_pixels, 0, 0, stored.pixel_type, worker.scratch.get(),
                        tile_size_);
  }

  const int32_t tile_size_;
  DecodedTiles decoded_{static_cast<size_t>(tile_size_)};
  std::mutex mutex_;                      // for all that follows
  std::condition_variable work_, ready_;  // for threads, and for the caller
  GxRasterBufferLocal block_;
  std::vector<Slot> slots_;        // by the number of the tile, again and again
  int64_t begun_ = 0, given_ = 0;  // tiles
  int64_t came_bytes_ = 0;         // when they are decoded
  int32_t busy_ = 0;
  bool is_given_ = false;  // the caller still reads the tile `given_`
  bool is_over_ = false;
  Worker own_;  // the caller's
  std::vector<std::thread> threads_;
};

StreamRaster::StreamRaster(int32_t size, CHANLSYS* channel) : buffer(size, channel) {}
StreamRaster::~StreamRaster() = default;

void StreamRaster::end_query() {
  query.reset();
  decoder.reset();
}

// --- What is wanted -----------------------------------------------------------------------------

namespace {

// Older servers have other numbers for them, and none for any order.
constexpr int32_t kKnowsInterleaves = 92000;
// Rows of older servers tell the raster's id and nothing of its bands.
constexpr int32_t kTellsBands = 90000;

}  // namespace

int32_t TileQuery::choose_bands(const GX_RASTERATTR& raster) {
  const std::span all(raster.bands, static_cast<size_t>(raster.num_bands));
  const auto by_number = [&](int32_t number) {
    return std::ranges::find_if(all, [&](const auto& b) { return b.sequence_number == number; });
  };
  const int32_t named = wanted_.bands ? std::max(wanted_.num_bands, 0) : 0;
  if (named) std::sort(wanted_.bands, wanted_.bands + named);  // the caller's own list
  for (int32_t i = 0; i < named; ++i)
    if (by_number(wanted_.bands[i]) == all.end()) return GXE_BAND_SEQUENCE_NOT_FOUND;
  if (named != 1)
    for (const GX_RASBANDINFO& band : all)
      if (!share_grid(band, all[0])) return GXE_NOT_ALLOWED;
  chosen_ = named == 1 ? &*by_number(wanted_.bands[0]) : &all[0];

  const bool shares_tiles = PixelWord(chosen_->band_types).conversion() == TileOrder::kByPixel;
  if (shares_tiles) {
    // One tile has all bands, and goes by the first one's name.
    if (named > 1 && named != raster.num_bands) return GXE_NOT_ALLOWED;
    const auto first = std::ranges::min_element(all, {}, &GX_RASBANDINFO::sequence_number);
    first_number_ = first->sequence_number;
    bands_ = {{first->band_id, first->sequence_number}};
    if (named == 1) wanted_.bands = &first_number_;
  } else if (named) {
    for (int32_t i = 0; i < named; ++i)
      bands_.push_back({by_number(wanted_.bands[i])->band_id, wanted_.bands[i]});
  } else {
    for (const GX_RASBANDINFO& band : all) bands_.push_back({band.band_id, band.sequence_number});
  }
  if (named == raster.num_bands && named >= 2) {  // none named means all
    wanted_.bands = nullptr;
    wanted_.num_bands = 0;
  }
  return GXE_SUCCESS;
}

void TileQuery::measure(const GX_RASBANDINFO& band, int32_t level) {
  tile_size_ = tile_size(band);
  largest_ = std::min(RasterCodec::encodedRoom(band.band_types, band.tile_width, band.tile_height),
                      INT32_MAX - 8) +
             8;
  RasterBand view(static_cast<const GxRasterBand*>(&band));
  // From the raster's first tile on, but for a band whose grid has an origin of its own.
  const ENVELOPE* tiles = view.getBlockExtentByLevel(level);
  across_ = static_cast<int32_t>(tiles->maxx - tiles->minx + 1);
  down_ = static_cast<int32_t>(tiles->maxy - tiles->miny + 1);
  if (band.band_flags & kOriginSet) {
    first_column_ = static_cast<int32_t>(tiles->minx);
    first_row_ = static_cast<int32_t>(tiles->miny);
  } else if (level == 0) {
    const ENVELOPE* stored = view.getBlockExtent();
    first_column_ = static_cast<int32_t>(stored->minx);
    first_row_ = static_cast<int32_t>(stored->miny);
  }
}

// The server's numbers for orders, and the band's grid's for places.
GX_RASCONSTRAINT TileQuery::sent_part(const Request& r) const {
  GX_RASCONSTRAINT part = wanted_;
  if (r.needs(kKnowsInterleaves)) part.interleave = (wanted_.interleave + 2) % 3;
  part.minx += first_column_;
  part.maxx += first_column_;
  part.miny += first_row_;
  part.maxy += first_row_;
  return part;
}

int32_t TileQuery::choose_places() {
  if (!wanted_.has_envelope) {
    wanted_.minx = wanted_.miny = 0;
    wanted_.maxx = across_ - 1;
    wanted_.maxy = down_ - 1;
  }
  if (wanted_.minx < 0 || wanted_.miny < 0 || wanted_.maxx >= across_ || wanted_.maxy >= down_)
    return GXE_INVALID_ENVELOPE;
  order_ = TileOrder(wanted_.interleave, static_cast<int64_t>(bands_.size()), wanted_);
  return GXE_SUCCESS;
}

// The answer tells what will come: the number of bands, of tiles across and down, then the id and
// the number of each band.
int32_t TileQuery::open_old(Stream& stream, Request& r, int32_t raster_id) {
  if (raster_id < 1) return GXE_RASTER_OUT_OF_RANGE;
  const GX_RASCONSTRAINT asked = sent_part(r);
  const auto part =
      sent([&](CHANLSYS* channel) { return CH_write_rasconstraint(channel, &asked); });
  int32_t count = 0;
  if (int32_t status = r.call(Command::StreamQueryRasterTile, stream.id, raster_id, part,
                              out(&count), out(&across_), out(&down_)))
    return status;
  if (count < 0 || count > kMostBands || across_ < 0 || down_ < 0) return r.lose();
  bands_.resize(count);
  for (Band& band : bands_)
    if (int32_t status = r.receive(out(&band.id), out(&band.number))) return status;
  tile_size_ = largest_ = buffer_.getSize();  // nobody tells the size of a tile
  return choose_places();
}

int32_t TileQuery::open(Stream& stream, Request& r, GX_RASCONSTRAINT* constraint,
                        const GX_RASTERATTR& raster) {
  wanted_.num_bands = -1;
  if (constraint) wanted_ = *constraint;
  if (r.needs(kKnowsInterleaves) && wanted_.interleave == TileOrder::kAny)
    wanted_.interleave = TileOrder::kByBand;
  if (r.needs(kTellsBands)) return open_old(stream, r, id_of_fetched(raster));
  if (raster.num_bands < 1 || !raster.bands) return GXE_RASTER_BAND_NOT_FOUND;
  const int32_t id = raster.bands[0].raster_id;
  if (id < 1) return GXE_RASTER_OUT_OF_RANGE;
  if (wanted_.num_bands > raster.num_bands)
    return refuse(stream, {GXE_INVALID_PARAMETER, "Invalid number of bands in raster constraint",
                           wanted_.num_bands});
  if (int32_t status = choose_bands(raster)) return status;
  measure(*chosen_, wanted_.level);
  if (int32_t status = choose_places()) return status;
  const GX_RASCONSTRAINT asked = sent_part(r);
  const auto part =
      sent([&](CHANLSYS* channel) { return CH_write_rasconstraint(channel, &asked); });
  return r.call(Command::StreamQueryRasterTile, stream.id, id, part, first_column_, first_row_,
                largest_);
}

int32_t TileQuery::start(Stream& stream, Request& r, GX_RASCONSTRAINT* constraint,
                         StreamRaster& state, const GX_RASTERATTR& raster) {
  state.query.reset();
  std::unique_ptr<TileQuery> made(new TileQuery(state));
  RB_reset(&state.buffer);
  if (int32_t status = made->open(stream, r, constraint, raster)) return status;
  state.query = std::move(made);
  return GXE_SUCCESS;
}

TileQuery::TileQuery(StreamRaster& state) : buffer_(state.buffer), decoder_(state.decoder) {}
TileQuery::~TileQuery() {
  if (decoder_) decoder_->stop();
  OwnPixels::of_process().give_back(own_pixels_);
}

// --- Tiles --------------------------------------------------------------------------------------

// GXE_STREAM_FINISHED when the last block has come.
int32_t TileQuery::fetch_block(Stream& stream, Request& r) {
  if (failure_ || is_last_block_) return failure_ ? failure_ : GXE_STREAM_FINISHED;
  if (int32_t status = r.send(Command::StreamNextRasterBuffer, stream.id)) return failure_ = status;
  buffer_.reset();
  try {
    buffer_.receive();
  } catch (int) {
    return failure_ = r.lose();
  }
  is_last_block_ = buffer_.header.last;
  return failure_ = buffer_.header.status;
}

// The next block is fetched while half of the present one is still to be decoded.
int32_t TileQuery::next_decoded(Stream& stream, Request& r, const GxRasterTile** tile) {
  if (!decoder_ || decoder_->tile_size() < tile_size_)
    decoder_ = std::make_unique<TileDecoder>(tile_size_);
  while (true) {
    if (!has_block_ && decoder_->waiting() <= last_count_ / 2) {
      const int32_t status = fetch_block(stream, r);
      if (status && status != GXE_STREAM_FINISHED) return status;
      has_block_ = status == GXE_SUCCESS;
    }
    if (has_block_ && decoder_->is_free()) {
      last_count_ = buffer_.header.count;
      decoder_->take(buffer_);
      has_block_ = false;
      continue;
    }
    *tile = decoder_->next();
    if (*tile || (is_last_block_ && !has_block_)) return GXE_SUCCESS;
  }
}

int32_t TileQuery::give(const GxRasterTile& from, GX_RASTILEINFO& tile) {
  char tag[sizeof tile.tag];
  memcpy(tag, tile.tag, sizeof tag);
  void* pixels = tile.pixel_data;
  // What this library gave for "none" is none.
  if (!pixels || OwnPixels::of_process().has(pixels)) {
    // Programs that encode tiles themselves may have stored more than the codec would.
    const size_t size = std::max({largest_, tile_size_, from.length});
    if (own_size_ < size) {
      OwnPixels::of_process().give_back(std::exchange(own_pixels_, nullptr));
      own_pixels_ = OwnPixels::of_process().take(size);
      own_size_ = size;
    }
    pixels = own_pixels_;
  } else if (from.length > tile_size_) {
    return GXE_RASTER_BUFFER_TOO_SMALL;  // the caller has room for a decoded one
  }
  tile = from;
  memcpy(tile.tag, tag, sizeof tag);
  tile.pixel_data = pixels;
  if (from.length > 0) memcpy(pixels, from.pixel_data, from.length);
  return GXE_SUCCESS;
}

void TileQuery::give_empty(GX_RASTILEINFO& tile) {
  GxRasterTile empty{};
  empty.band_id = bands_[order_.place().band].id;
  empty.row = order_.place().row;
  empty.column = order_.place().column;
  empty.level = wanted_.level;
  give(empty, tile);
}

int32_t TileQuery::next(Stream& stream, Request& r, GX_RASTILEINFO& tile) try {
  if (broken_) return refuse(stream, *broken_);
  const bool is_ordered = wanted_.interleave != TileOrder::kAny;
  if (!held_)
    if (int32_t status = next_decoded(stream, r, &held_)) return status;
  // A tile that is left came out of its order, and an empty one was given in its place.
  if (is_ordered && order_.is_through()) return held_ ? GXE_INVALID_RASTER : GXE_STREAM_FINISHED;
  if (!is_ordered) {
    if (!held_) return GXE_STREAM_FINISHED;
    return give(*std::exchange(held_, nullptr), tile);
  }
  const TilePlace& place = order_.place();
  const bool is_here = held_ && held_->row == place.row && held_->column == place.column &&
                       held_->band_id == bands_[place.band].id;
  if (is_here) {
    give(*std::exchange(held_, nullptr), tile);
  } else {
    give_empty(tile);
  }
  order_.advance();
  return GXE_SUCCESS;
} catch (...) {
  broken_ = failure_of_exception();
  return refuse(stream, *broken_);
}

int32_t TileQuery::next_raw(Stream& stream, Request& r, GX_RASTILEINFO& tile) try {
  if (broken_) return refuse(stream, *broken_);
  while (!raw_ && local_.header.count < 1) {
    if (int32_t status = fetch_block(stream, r)) return status;
    local_.receive(&buffer_);
  }
  int32_t ignored;
  if (!raw_) raw_ = local_.nextTile(&ignored);
  GxRasterTile stored = *raw_;
  stored.row += first_row_;
  stored.column += first_column_;
  if (int32_t status = give(stored, tile)) return status;  // it waits for a place with more room
  raw_ = nullptr;
  return GXE_SUCCESS;
} catch (...) {
  broken_ = failure_of_exception();
  return refuse(stream, *broken_);
}

// --- For streams --------------------------------------------------------------------------------

namespace {

// Why there is no raster in the row.
int32_t tell_missing(Stream& stream, Request& r) {
  int32_t status = r.needs(kTellsBands) ? GXE_RASTER_OUT_OF_RANGE : GXE_NULL_VALUE;
  for (int16_t i = 0; i < stream.row.num_columns; ++i) {
    if (stream.definition(i).kob_type != GX_RASTER_TYPE) continue;
    status = check_value(stream, i);
    if (status != GXE_NULL_VALUE) return status;
  }
  return status;
}

int32_t start(GX_STREAM* handle, GX_RASCONSTRAINT* constraint) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (constraint)
      if (int32_t status = check(constraint)) return status;
    if (stream.status != kFetch) return GXE_OUT_OF_SEQUENCE;
    const int16_t column = find_raster(stream);
    if (column < 0) return tell_missing(stream, r);
    StreamRaster* state = nullptr;
    if (int32_t status = open_raster(stream, r, &state)) return status;
    return TileQuery::start(stream, r, constraint, *state,
                            *static_cast<const GX_RASTERATTR*>(stream.row.buffers[column]));
  });
}

int32_t get_tile(GX_STREAM* handle, GX_RASTILEINFO* tile,
                 int32_t (TileQuery::*next)(Stream&, Request&, GX_RASTILEINFO&)) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    auto* state = static_cast<StreamRaster*>(stream.raster.get());
    if (!state || !state->query || stream.status != kFetch) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kLayerQuery) return GXE_STREAM_NOT_FOUND;
    if (!tile) return GXE_NULL_POINTER;
    return (state->query.get()->*next)(stream, r, *tile);
  });
}

}  // namespace
}  // namespace kob::raster

using namespace kob::raster;

int32_t GX_stream_query_raster_tile(GX_STREAM* stream, GX_RASCONSTRAINT* query_constraint) {
  return TRACED(start(stream, query_constraint), ADR(stream), IN(query_constraint));
}
int32_t GXS_stream_query_raster_tile(GX_STREAM* stream, GX_RASCONSTRAINT* constraint) {
  return kob::trace::detail::guarded([&] { return start(stream, constraint); });
}
int32_t GX_stream_get_raster_tile(GX_STREAM* stream, GX_RASTILEINFO* tile_ptr) {
  return TRACED(get_tile(stream, tile_ptr, &TileQuery::next), ADR(stream), OUT(tile_ptr));
}
int32_t GXS_stream_get_raster_tile(GX_STREAM* stream, GX_RASTILEINFO* tile) {
  return kob::trace::detail::guarded([&] { return get_tile(stream, tile, &TileQuery::next_raw); });
}
