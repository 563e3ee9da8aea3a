// JPEG 2000 images (ISO/IEC 15444-1) of 8- or 16-bit samples, from one buffer to another. An image
// of one component becomes a bare codestream. One of three, with the samples of a pixel side by
// side, becomes a JP2 file whose colours are sRGB. What the library has to say about an image goes
// to the standard error stream.
#ifndef KOB_BASE_CODEC_JP2_STREAM_H_
#define KOB_BASE_CODEC_JP2_STREAM_H_

#include <cstdint>

// Statuses of all functions here, beside 0 for success.
enum {
  JP2C_FAILED = 1,   // too little room, a damaged image, no memory
  JP2C_REFUSED = 7,  // not in the mode for it, or a quality that there is not
};

// The library keeps nothing from one image to the next, so there is only the mode.
struct JP2C_STATE {
  int32_t mode;  // 0 idle, 1 encoding, 2 decoding
};

void JP2C_init(JP2C_STATE* jp2);
int32_t JP2C_encode_begin(JP2C_STATE* jp2);
int32_t JP2C_decode_begin(JP2C_STATE* jp2);
// `out_size` brings the room and receives what was written; it stays as it was after a failure.
// Quality 0 loses nothing, 1 to 255 is how good it shall look (255 best), and -1 to -16000 is the
// size in thousandths of a bit per pixel.
int32_t JP2C_encode(JP2C_STATE* jp2, void* out, uint32_t* out_size, const void* in,
                    int32_t components, int32_t width, int32_t height, int32_t pixel_type,
                    int32_t quality);
int32_t JP2C_decode(JP2C_STATE* jp2, void* out, uint32_t* out_size, const void* in,
                    uint32_t in_size);
int32_t JP2C_encode_end(JP2C_STATE* jp2);
int32_t JP2C_decode_end(JP2C_STATE* jp2);
void JP2C_close(JP2C_STATE* jp2);

#endif  // KOB_BASE_CODEC_JP2_STREAM_H_
