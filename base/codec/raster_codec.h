// Turns tiles of a raster into their stored form and back. A decoded tile is its pixels row by row,
// numbers as the host has them, and behind them a bitmap of which pixels are valid, unless all are.
//
// Failures are thrown as integers. A codec keeps what it sets up for a method and is for one
// thread.
#ifndef KOB_BASE_CODEC_RASTER_CODEC_H_
#define KOB_BASE_CODEC_RASTER_CODEC_H_

#include <memory>

#include "kob/types.h"

class GX_CLASS RasterCodec {
 public:
  enum Failure {
    kBadLength = 1,  // what was stored is no tile of this size; or zlib can't start
    kNoMemory = 2,
    kFailed = 8,  // damaged, does not fit, or the method can't have such pixels
    kBadPrefix = 9,
    kNullPointer = 10,
  };
  // How tiles are stored: the value in their pixel type word.
  enum Compression {
    kNone = 0,        // numbers in big-endian order
    kZip = 1,         // that as one zlib stream
    kJpeg = 2,        // 8-bit samples; standard Huffman tables, which are left out
    kJpeg2000 = 3,    // 8- or 16-bit samples
    kZipPixels = 4,   // like kZip, without the bitmap
    kPlainJpeg = 6,   // a JPEG file, without the bitmap
    kJpegForOld = 7,  // kJpeg with its tables, for servers that need them
  };

  RasterCodec();
  ~RasterCodec();

  // Whether encode and decode do anything for a compression. They leave others alone, and what lay
  // in the buffer would pass for the tile.
  static bool encodes(int pixelTypeWord);
  static bool decodes(int pixelTypeWord);
  static bool checkCompression(int kind) { return kind >= 0 && kind <= 6; }
  static const char* getCompressionName(int type);
  // The quality that asks JPEG 2000 for a size.
  static int bitrateToQuality(double bitsPerPixel);
  static bool isBigEndian() { return false; }
  // Room for the zlib stream of n bytes that don't get smaller.
  static int safeZipBufSize(int n);
  // Room for the stored form of any tile of this size, with its bitmap. Noise gets larger.
  static int encodedRoom(int pixelTypeWord, int width, int height);

  // n numbers with their bytes in reverse order; dst and src are distinct.
  static void swap_2byte(char* buf, int n);
  static void swap_2byte(char* dst, const char* src, int n);
  static void swap_4byte(char* dst, const char* src, int n);
  static void swap_8byte(char* dst, const char* src, int n);

  // Between the decoded form and kNone, both ways. dataSize is the pixels' part of size.
  void encodeNone(char* dst, const char* src, int size, int count, int dataSize, int sampleBytes);

  // `size` brings the tile's length, dataSize or that and the bitmap, and receives the stored one.
  // count is width x height. dst has room for size and for scratchSize, which limits the stored
  // form: encodedRoom() will do. JPEG's quality is 0 (default) to 100, JPEG 2000's that of
  // jp2_stream.h. A compression that is none of those above leaves everything as it was.
  void encode(char* dst, const char* src, int& size, int count, int dataSize, int pixelTypeWord,
              int width, int height, int quality, char* scratch, int scratchSize);

  // `size` brings the stored length and receives dataSize, or total when there is a bitmap. Where
  // one of these is 0, both are worked out. dst and scratch have room for total. Anything may be in
  // src. A compression that is none of those above leaves everything as it was, and so does
  // kJpegForOld.
  void decode(char* dst, const char* src, int& size, int count, int total, int dataSize,
              int pixelTypeWord, char* scratch, int scratchSize);

 private:
  struct Methods;
  std::unique_ptr<Methods> methods;
};

#endif  // KOB_BASE_CODEC_RASTER_CODEC_H_
