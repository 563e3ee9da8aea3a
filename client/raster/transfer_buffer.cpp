/*
 * Holds a block of tiles on its way between codec and channel. Tiles are put behind each other,
 * packed or raw, until one doesn't fit; flush() then sets the block aside, so that sendx() can
 * send it while the next one fills. The other way, receive() reads a block and the getters take
 * its tiles out in order. A GxRasterBufferLocal takes apart a copy instead, which leaves the
 * buffer free to receive. Threads share the flags and the header, and wait for changes on
 * conditions with a mutex. The end registers the buffer's functions for streams.
 */
#include "client/raster/transfer_buffer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/codec/pixel_word.h"
#include "base/protocol/raster_buffer.h"

namespace {

// Status, last and count, with 4 bytes each.
constexpr int32_t kBlockHeader = 12;

int32_t nothing_left(bool throws) {
  if (throws) throw int{RB_EMPTY};
  return RB_EMPTY;
}

}  // namespace

// The form is settled once, and sending and receiving both follow it. The test for kOld goes
// first, so it wins on an XDR channel as well.
GxRasterBuffer::GxRasterBuffer(int32_t size, CHANLSYS* channel)
    : chObject(channel),
      Serialize(isXdrChannel()),
      size(size),
      form(isBefore(92000, 89101) ? kOld
           : isXdrChannel()       ? kXdr
                                  : kInProcess) {}

// Three areas of equal size, taken at the first use: 0 for the tiles that are put or taken, 1 as
// the codec's scratch, 2 for a block set aside. The product is made in 64 bits, as three times the
// size may not fit into 32.
void GxRasterBuffer::allocate() {
  if (areas.getLength() == 0) areas.alloc(3 * uint64_t(std::max(size, 0)));
}

// Once full, the buffer stays so until the flag is cleared, even for a tile that would fit. With
// 100 bytes left, one that needs 128 is refused, and one of 50 after it too.
bool GxRasterBuffer::checkFull(int32_t needed) {
  is_full |= needed > size - used;
  return is_full;
}

// --- Tiles into the buffer ----------------------------------------------------------------------

// `fill` writes the tile's bytes to a place and gives their length.
template <class Fill>
int32_t GxRasterBuffer::put(const GxRasterTile* tile, bool skip_empty, Fill&& fill) {
  allocate();
  if (skip_empty && tile->length == 0) return 0;
  // Asks for the unpacked length, as the packed one isn't known yet. The minimum keeps the sum
  // from overflowing, and a tile as large as the buffer is refused all the same.
  if (tile->length < 0 || checkFull(kTileHeader + std::min(tile->length, size))) return RB_FULL;
  char* at = area(0) + used;
  // The bytes go in before their header, which needs their length. On failure `used` and the count
  // haven't moved, so what was written doesn't count.
  const int32_t length = fill(at + kTileHeader);
  if (length < 0) return RB_FULL;
  // parse() reads the numbers in this same order, and sendArea() relies on the length being first.
  for (int32_t number : {length, tile->band_id, tile->pixel_type, tile->num_pixels, tile->row,
                         tile->column, tile->level})
    putInt(&at, number);
  used += kTileHeader + length;
  ++header.count;
  return 0;
}

int32_t GxRasterBuffer::putTileRaw(const GxRasterTile* tile, bool skip_empty) {
  return put(tile, skip_empty, [&](char* place) {
    if (tile->length > 0) memcpy(place, tile->pixel_data, tile->length);
    return tile->length;
  });
}

int32_t GxRasterBuffer::putTile(const GxRasterTile* tile, int32_t width, int32_t height,
                                int32_t quality, bool skip_empty) {
  return put(tile, skip_empty, [&](char* place) {
    int32_t length = tile->length;
    const int32_t left = size - used - kTileHeader;
    // An empty tile that isn't skipped goes as a header alone.
    if (length == 0) return 0;
    if (!RasterCodec::encodes(tile->pixel_type)) throw int{RasterCodec::kFailed};
    const auto encode = [&](char* to, char* scratch, int32_t room) {
      // Set anew for each attempt, since the first one may have changed it.
      length = tile->length;
      codec.encode(to, static_cast<const char*>(tile->pixel_data), length, tile->num_pixels,
                   tile->raw_length, tile->pixel_type, width, height, quality, scratch, room);
    };
    try {
      encode(place, area(1), left);
      return length;
    } catch (int code) {
      // Only this code may mean a lack of room. Others go to the caller.
      if (code != RasterCodec::kFailed) throw;
    }
    // What does not get smaller may need more room than the tile itself. Whether that was it shows
    // in an empty buffer only by trying with more.
    if (header.count == 0) {
      const int32_t room = RasterCodec::encodedRoom(tile->pixel_type, width, height);
      MemBuffer more;
      // One half for the result, which is thrown away, and one for scratch. If this attempt throws
      // too, room wasn't the reason, and the caller gets the exception.
      more.alloc(2 * uint64_t(room));
      auto* to = static_cast<char*>(more.getAddr());
      encode(to, to + room, room);
    }
    // The tile isn't in the buffer, and can be put again once the block has gone.
    is_full = true;
    return -1;
  });
}

// --- Tiles out of it ----------------------------------------------------------------------------

// Gives the tile's bytes, or null when they are not all there.
const char* GxRasterBuffer::parse(const char* from, int32_t left, GxRasterTile& tile) const {
  if (left < kTileHeader) return nullptr;
  // The reading functions move a pointer to char that isn't const; nothing is written through it.
  auto* at = const_cast<char*>(from);
  for (int32_t* number : {&tile.length, &tile.band_id, &tile.pixel_type, &tile.num_pixels,
                          &tile.row, &tile.column, &tile.level})
    getInt(&at, *number);
  // Compares with what is left instead of adding to the length, which might overflow.
  return tile.length >= 0 && tile.length <= left - kTileHeader ? at : nullptr;
}

// Doesn't move on, so the same tile can be looked at repeatedly. If the count promises a tile
// whose bytes aren't there, that is a broken transfer and not an empty buffer.
const char* GxRasterBuffer::parseNext(GxRasterTile& tile, bool throw_if_empty) const {
  if (header.count < 1) return nothing_left(throw_if_empty), nullptr;
  const char* bytes = parse(area(0) + taken, used - taken, tile);
  if (!bytes) throw int{GXE_NETWORK_IO};
  return bytes;
}

void GxRasterBuffer::readNextTileHeader(GxRasterTile& tile) {
  parseNext(tile, true);
}

int32_t GxRasterBuffer::getTile(GxRasterTile& tile, bool throw_if_empty, bool consume) {
  const char* bytes = parseNext(tile, throw_if_empty);
  if (!bytes) return RB_EMPTY;
  // The step to the next tile needs the packed length, whatever decoding makes of tile.length.
  const int32_t stored = tile.length;
  if (stored > 0) {
    const kob::PixelWord word(tile.pixel_type);
    // raw_length isn't among the numbers that parse() reads: it is the caller's, and above 0 it
    // limits the pixels. The whole tile also has to fit into the scratch area.
    if (!RasterCodec::decodes(tile.pixel_type) || tile.num_pixels < 1 ||
        word.tile_size(tile.num_pixels) > size ||
        (tile.raw_length > 0 && word.pixels_size(tile.num_pixels) > tile.raw_length))
      throw int{RasterCodec::kFailed};
    codec.decode(static_cast<char*>(tile.pixel_data), bytes, tile.length, tile.num_pixels, 0, 0,
                 tile.pixel_type, area(1), size);
  }
  // Comes after decoding, so a tile that fails stays the next one.
  if (consume) {
    taken += kTileHeader + stored;
    --header.count;
  }
  return 0;
}

// pixel_data must have room for the packed bytes; readNextTileHeader() tells their length
// beforehand.
int32_t GxRasterBuffer::getTileRaw(GxRasterTile& tile, bool throw_if_empty) {
  const char* bytes = parseNext(tile, throw_if_empty);
  if (!bytes) return RB_EMPTY;
  if (tile.length > 0) memcpy(tile.pixel_data, bytes, tile.length);
  taken += kTileHeader + tile.length;
  --header.count;
  return 0;
}

// --- Blocks over the channel --------------------------------------------------------------------

void GxRasterBuffer::sendArea(char* tiles, int32_t length, const Header& sent) {
  const int32_t numbers[] = {sent.status, sent.last, sent.count};
  if (form == kOld) {
    for (int32_t number : numbers) writeLong(number);
  } else {
    char front[kBlockHeader], *at = front;
    putIntArray(&at, numbers, 3);
    // Goes ahead of the header, because receive() reads it first.
    if (form == kInProcess) writeLong(length);
    writeBlock(front, sizeof front);
  }
  if (form == kInProcess) {
    if (length > 0) writeBlock(tiles, length);
    return chObject::flush();
  }
  // Tiles lie without gaps, so the length in each header leads to the next one.
  for (int32_t i = 0; i < sent.count; ++i) {
    char* at = tiles;
    int32_t tile[kTileHeader / 4];
    getIntArray(&at, tile, std::size(tile));
    if (form == kOld) {
      for (int32_t number : tile) writeLong(number);
    } else {
      writeBlock(tiles, kTileHeader);
    }
    if (tile[0] > 0) writeBlock(at, tile[0]);
    if (form == kXdr) chObject::flush();
    tiles = at + tile[0];
  }
  // In XDR form each tile was flushed above, but a block without tiles still has its header
  // waiting.
  if (form == kOld || sent.count == 0) chObject::flush();
}

void GxRasterBuffer::send() {
  allocate();
  sendArea(area(0), used, header);
  if (form != kOld) is_full = false;
}

// Overwrites the block set aside before, which must have been sent by then: waitWhileSending()
// waits for that. The tiles in area 0 still count until reset().
void GxRasterBuffer::flush() {
  allocate();
  to_send = used;
  sent_header = header;
  memcpy(area(2), area(0), used);
  is_send_pending = true;
  is_full = false;
}

void GxRasterBuffer::sendx() {
  sendArea(area(2), to_send, sent_header);
  // Cleared after the sending, since area 2 is in use until then.
  is_send_pending = false;
}

// Room for bytes that come. A peer that sends more would write beyond the area; it waits for them
// to be taken, so the channel ends.
char* GxRasterBuffer::room(int32_t length) {
  if (length < 0 || length > size - used) {
    kob::close_link(channel);
    throw int{GXE_NETWORK_IO};
  }
  // Gives the place before the move: with 100 bytes used, a request for 28 returns byte 100 and
  // leaves 128 used.
  return area(0) + std::exchange(used, used + length);
}

void GxRasterBuffer::receiveTile() {
  char* front = room(kTileHeader);
  int32_t length = 0;
  if (form == kOld) {
    int32_t numbers[kTileHeader / 4];
    for (int32_t& number : numbers) number = readLong();
    length = numbers[0];
    // Stored as the other forms have it, so that parse() needs to know one layout.
    putIntArray(&front, numbers, std::size(numbers));
  } else {
    readBlock(front, kTileHeader);
    getInt(&front, length);
  }
  char* bytes = room(length);
  if (length > 0) readBlock(bytes, length);
}

void GxRasterBuffer::receive() {
  allocate();
  used = taken = 0;
  const int32_t length = form == kInProcess ? readLong() : 0;
  int32_t numbers[3];
  if (form == kOld) {
    for (int32_t& number : numbers) number = readLong();
  } else {
    char front[kBlockHeader], *at = front;
    readBlock(front, sizeof front);
    getIntArray(&at, numbers, 3);
  }
  // The count stays 0 until the tiles are in, so a transfer that breaks off leaves none to be
  // taken.
  header = {numbers[0], numbers[1], 0};
  if (form == kInProcess) {
    char* tiles = room(length);
    if (length > 0) readBlock(tiles, length);
  } else {
    for (int32_t i = 0; i < numbers[2]; ++i) receiveTile();
  }
  header.count = numbers[2];
}

// Empties the buffer for the next block but keeps `last`, which beginTransfer() clears.
void GxRasterBuffer::reset() {
  header.status = header.count = 0;
  used = taken = 0;
}

// A transfer that failed leaves its flags.
void GxRasterBuffer::beginTransfer() {
  reset();
  header.last = 0;
  is_full = is_send_pending = false;
}

// --- Threads ------------------------------------------------------------------------------------

void GxRasterBuffer::abort(int32_t code) {
  // The caller must hold the mutex, which is released here. Setting `last` ends the wait in
  // waitUntilFull().
  header.status = code;
  header.last = 1;
  is_full = false;
  conditions[0].signal();
  mutex.unlock();
}

void GxRasterBuffer::abort() {
  // Takes the mutex itself, unlike the one with a code. The flag is cleared before the broadcast,
  // or those who wait to add data would go on waiting.
  mutex.lock();
  header = {};
  used = taken = 0;
  is_full = false;
  conditions[1].broadcast();
  mutex.unlock();
}

void GxRasterBuffer::checkError() const {
  if (header.status != 0) throw int{header.status};
}

// These waits need the mutex held, and test again after waking, as a thread may wake without a
// change.
void GxRasterBuffer::waitToAddData() {
  while (is_full) conditions[1].wait(mutex);
}
// `last` ends it as well, since the final block is rarely a full one.
void GxRasterBuffer::waitUntilFull() {
  while (!is_full && header.last == 0) conditions[0].wait(mutex);
}
void GxRasterBuffer::waitUntilReceived() {
  while (!is_received) conditions[2].wait(mutex);
}
void GxRasterBuffer::waitWhileSending() {
  while (is_send_pending) conditions[4].wait(mutex);
}
void GxRasterBuffer::waitUntilSendPending() {
  while (!is_send_pending) conditions[5].wait(mutex);
}

// --- Blocks that are taken apart ----------------------------------------------------------------

void GxRasterBufferLocal::receive(GxRasterBuffer* buffer) {
  // The copy goes to area 2, the one that flush() fills, so a buffer can't serve both ways at
  // once.
  source = buffer;
  header = buffer->header;
  at = 0;
  end = buffer->used;
  if (header.count >= 1) memcpy(buffer->area(2), buffer->area(0), end);
}

GxRasterTile* GxRasterBufferLocal::nextTile(int32_t* number) {
  if (header.count < 1) return nullptr;
  const char* bytes = source->parse(source->area(2) + at, end - at, tile);
  if (!bytes) throw int{GXE_NETWORK_IO};
  // Points into the copy, and the tile itself is a member: both hold until the next tile or block
  // is asked for.
  tile.pixel_data = const_cast<char*>(bytes);
  at += GxRasterBuffer::kTileHeader + tile.length;
  --header.count;
  *number = index;
  // Runs from 0 to kIndexes - 1 and begins again, across blocks too.
  index = (index + 1) % kIndexes;
  return &tile;
}

// Gives the bytes as they came, without decoding, in the caller's memory.
int32_t GxRasterBufferLocal::getTile(GxRasterTile& result, bool throw_if_empty) {
  if (header.count < 1) return nothing_left(throw_if_empty);
  const char* bytes = source->parse(source->area(2) + at, end - at, result);
  if (!bytes) throw int{GXE_NETWORK_IO};
  if (result.length > 0) memcpy(result.pixel_data, bytes, result.length);
  at += GxRasterBuffer::kTileHeader + result.length;
  --header.count;
  return 0;
}

// The block must be used up before another replaces it.
void GxRasterBufferLocal::waitToAddData() {
  while (header.count != 0) conditions[1].wait(mutex);
}
void GxRasterBufferLocal::waitToRemoveData() {
  while (header.count == 0 && header.last <= 0) conditions[3].wait(mutex);
}

// --- For streams --------------------------------------------------------------------------------

namespace {

constexpr kob::RasterBuffers kBuffers{
    [](uint32_t size, CHANLSYS* channel) {
      // The buffer counts in signed numbers, so larger sizes are refused before the cast would
      // make them negative.
      if (size > INT32_MAX) throw int{MemBuffer::kNoMemory};
      return new GxRasterBuffer(static_cast<int32_t>(size), channel);
    },
    [](GxRasterBuffer* buffer) { delete buffer; },
    [](GxRasterBuffer* buffer) { buffer->beginTransfer(); },
    [](GxRasterBuffer* buffer) { return static_cast<uint32_t>(buffer->getSize()); }};
// The assignment happens as a side effect of initialising this constant, without a call from
// anywhere.
[[maybe_unused]] const bool is_set = (kob::raster_buffers = &kBuffers, true);

}  // namespace
