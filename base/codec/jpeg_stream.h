// JPEG images of 8-bit samples, from one buffer to another: grey, or RGB with the three samples of
// a pixel side by side. The state is set up once and serves image after image, also after one that
// failed. What the library has to say about an image goes to the standard error stream.
//
// Tiles may leave out their Huffman tables, which are the standard's and would be a good part of a
// small tile. Reading starts from those tables every time.
#ifndef KOB_BASE_CODEC_JPEG_STREAM_H_
#define KOB_BASE_CODEC_JPEG_STREAM_H_

#include <csetjmp>
#include <cstdint>
#include <cstdio>

// jpeglib.h needs what the headers above declare.
#include <jpeglib.h>

// Statuses of all functions here, beside 0 for success.
enum {
  JPGC_FAILED = 1,  // too little room, a damaged image
  JPGC_NO_MEMORY = 2,
  JPGC_REFUSED = 6,  // not in the mode for it, or a quality that there is not
};

struct JPGC_STATE {
  int32_t mode;  // 0 idle, 1 compressing, 2 decompressing
  jpeg_error_mgr errors;
  jmp_buf failed;  // where the library's errors lead
  jpeg_compress_struct compressor;
  jpeg_decompress_struct decompressor;
};

void JPGC_init(JPGC_STATE* jpeg);
int32_t JPGC_encode_begin(JPGC_STATE* jpeg);
int32_t JPGC_decode_begin(JPGC_STATE* jpeg);
// `out_size` brings the room and receives what was written; it stays as it was after a failure.
// Quality is 1 to 100, or 0 for the library's own choice.
int32_t JPGC_encode(JPGC_STATE* jpeg, void* out, uint32_t* out_size, const void* in,
                    int32_t components, int32_t width, int32_t height, int32_t quality,
                    bool leave_out_tables);
int32_t JPGC_decode(JPGC_STATE* jpeg, void* out, uint32_t* out_size, const void* in,
                    uint32_t in_size);
int32_t JPGC_encode_end(JPGC_STATE* jpeg);
int32_t JPGC_decode_end(JPGC_STATE* jpeg);
void JPGC_close(JPGC_STATE* jpeg);

#endif  // KOB_BASE_CODEC_JPEG_STREAM_H_
