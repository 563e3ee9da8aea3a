/*
 * Takes one tile at a time through a codec, in a buffer cut into three equal parts: putTile copies
 * the pixels into the first, encode or decode fills the second with the third as scratch, and
 * getTile hands out the second. The busy flag, set in putTile and cleared in readyForNext under
 * the same mutex, reserves the place, so the calls in between take no lock. initialize has to come
 * first, for the codec and the room.
 */
#include "base/codec/codec_worker.h"

#include <cstring>
#include <new>

#include "base/codec/pixel_word.h"

RasterCodecThreaded* RasterCodecThreaded::createArray(int n) {
  return n < 0 ? nullptr : new (std::nothrow) RasterCodecThreaded[static_cast<size_t>(n)];
}

void RasterCodecThreaded::initialize(int size) {
  if (!codec) codec.reset(new (std::nothrow) RasterCodec);
  if (!codec) throw int{RasterCodec::kNoMemory};
  partSize = 0;
  reset(size);
}

void RasterCodecThreaded::reset(int size) {
  if (partSize >= size) return;
  const auto part = static_cast<size_t>(size);
  partSize = 0;  // while there is no buffer no tile fits
  // A size of 1000 takes 3000 bytes, with output at 1000 and scratch at 2000.
  input = static_cast<char*>(buffer.alloc(3 * part));
  output = input + part;
  scratch = output + part;
  partSize = size;
  busy = false;
}

void RasterCodecThreaded::putTile(const GxRasterTile* from, int tileWidth, int tileHeight,
                                  int tileQuality) {
  const std::lock_guard guard(mutex);
  waitToAddData();
  // Thrown before busy is set, so a refused tile does not block the next one.
  if (from->length > partSize) throw int{kNoRoom};
  tile = *from;
  if (tile.length > 0) std::memcpy(input, tile.pixel_data, static_cast<size_t>(tile.length));
  width = tileWidth;
  height = tileHeight;
  quality = tileQuality;
  busy = true;
}

void RasterCodecThreaded::encode() {
  if (tile.length <= 0) return;
  if (!RasterCodec::encodes(tile.pixel_type)) throw int{RasterCodec::kFailed};
  codec->encode(output, input, tile.length, tile.num_pixels, tile.raw_length, tile.pixel_type,
                width, height, quality, scratch, partSize);
}

void RasterCodecThreaded::decode() {
  if (tile.length <= 0) return;
  // The number of pixels comes with the tile, from the other end of a channel.
  if (!RasterCodec::decodes(tile.pixel_type) ||
      kob::PixelWord(tile.pixel_type).tile_size(tile.num_pixels) > partSize)
    throw int{RasterCodec::kFailed};
  codec->decode(output, input, tile.length, tile.num_pixels, 0, 0, tile.pixel_type, scratch,
                partSize);
}

const GxRasterTile* RasterCodecThreaded::getTile() {
  // Until here the tile carries the pointer it came with, even when it is empty.
  tile.pixel_data = output;
  return &tile;
}

void RasterCodecThreaded::readyForNext() {
  const std::lock_guard guard(mutex);
  busy = false;
  conditions[1].signal();
}

void RasterCodecThreaded::waitToAddData() {
  while (busy) conditions[1].wait(mutex);
}
