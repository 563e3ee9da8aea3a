/*
 * Runs the JPEG functions on two states, one compressing and one decompressing, which the fixture
 * begins before each test and closes after it. Its encode and decode helpers leave the returned
 * status in a member, since what they return is the image or the pixels. The tests compare whole
 * images and pixels byte by byte, so a state that carried anything over from one image to the next
 * would show.
 */
#include "base/codec/jpeg_stream.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr int kSide = 64;

class JpegStream : public testing::Test {
 protected:
  JpegStream() {
    JPGC_init(&encoder);
    JPGC_init(&decoder);
    EXPECT_EQ(JPGC_encode_begin(&encoder), 0);
    EXPECT_EQ(JPGC_decode_begin(&decoder), 0);
    // The cast keeps the low 8 bits of each number. A grey image takes only the first 4096 of the
    // 12288 samples.
    for (int i = 0; i < kSide * kSide * 3; ++i) picture += static_cast<char>(i * i / 97);
  }
  ~JpegStream() override {
    JPGC_close(&encoder);
    JPGC_close(&decoder);
  }

  std::string encode(int components, int quality, bool leave_out_tables, uint32_t room = 100000) {
    std::string out(room, '\0');
    status = JPGC_encode(&encoder, out.data(), &room, picture.data(), components, kSide, kSide,
                         quality, leave_out_tables);
    // After a failure `room` is what it was, so the whole buffer comes back and only status tells.
    return out.substr(0, room);
  }
  std::string decode(const std::string& image) {
    uint32_t size = kSide * kSide * 3;
    std::string out(size, '\0');
    status = JPGC_decode(&decoder, out.data(), &size, image.data(), image.size());
    return status ? "" : out.substr(0, size);
  }

  JPGC_STATE encoder, decoder;
  std::string picture;
  int status = 0;
};

// A tile without tables means the standard ones, not those of the tile before.
TEST_F(JpegStream, TablesAreTheStandardsUnlessTheImageBringsSome) {
  const std::string without = encode(1, 90, true), with = encode(1, 90, false);
  const std::string pixels = decode(without);
  EXPECT_EQ(pixels.size(), size_t{kSide * kSide});
  EXPECT_EQ(decode(with), pixels);

  // The image again, with tables made for it.
  jpeg_compress_struct& c = encoder.compressor;
  unsigned char* own = nullptr;
  unsigned long own_size = 0;
  // jpeg_mem_dest allocates a manager of its own only where dest is null. Size, components and
  // quality are still those of the last encode.
  c.dest = nullptr;
  jpeg_mem_dest(&c, &own, &own_size);
  c.optimize_coding = TRUE;
  jpeg_start_compress(&c, TRUE);
  for (int y = 0; y < kSide; ++y) {
    auto* row = reinterpret_cast<JSAMPLE*>(picture.data()) + y * kSide;
    jpeg_write_scanlines(&c, &row, 1);
  }
  jpeg_finish_compress(&c);
  const std::string optimal(reinterpret_cast<char*>(own), own_size);
  free(own);
  c.dest = nullptr;
  EXPECT_LT(optimal.size(), with.size());
  EXPECT_EQ(decode(optimal), pixels);
  EXPECT_EQ(decode(without), pixels);
}

TEST_F(JpegStream, ColoursKeepTheirResolution) {
  const std::string image = encode(3, 0, true);
  const size_t frame = image.find("\xff\xc0");
  ASSERT_NE(frame, std::string::npos);
  // The marker, length, precision, height, width and component count take 10 bytes. Then come 3
  // bytes per component, the second being its sampling factors: 0x11 is 1 by 1, nothing halved.
  for (const size_t component : {0, 1, 2}) EXPECT_EQ(image[frame + 11 + 3 * component], 0x11);
  EXPECT_EQ(image, encode(3, 75, true)) << "75 is the library's choice";
}

TEST_F(JpegStream, FailuresLeaveItReady) {
  const std::string image = encode(3, 50, true), pixels = decode(image);
  testing::internal::CaptureStderr();
  encode(3, 50, true, 700);
  EXPECT_EQ(status, JPGC_FAILED);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("mem_empty_output_buffer: full\n"),
            std::string::npos);
  EXPECT_EQ(encode(3, 50, true), image);
  testing::internal::CaptureStderr();
  // Nothing at all, a cut within the headers, half an image, and one that lacks just its 2-byte
  // end marker.
  for (const size_t size : {size_t{0}, size_t{30}, image.size() / 2, image.size() - 2}) {
    decode(image.substr(0, size));
    EXPECT_EQ(status, JPGC_FAILED) << size;
    EXPECT_EQ(decode(image), pixels);
  }
  testing::internal::GetCapturedStderr();
  encode(3, 101, true);
  EXPECT_EQ(status, JPGC_REFUSED);
  encode(3, -1, true);
  EXPECT_EQ(status, JPGC_REFUSED);
  EXPECT_EQ(JPGC_encode_end(&decoder), JPGC_REFUSED);
}

}  // namespace
