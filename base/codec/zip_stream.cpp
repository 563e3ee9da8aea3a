/*
 * Lets one zlib state serve many independent blocks. A stream goes from begin, which sets zlib up
 * and records the mode, through any number of runs to end, which frees zlib's memory and makes it
 * idle again. The ZIPC functions do this on a struct the caller owns, the GXS ones on a heap
 * object that make creates and release deletes. The mode field ties the steps together: a call for
 * the other direction is refused before zlib is touched. The two functions for a single block keep
 * no state.
 */
#include "base/codec/zip_stream.h"

#include <new>

namespace {

// Idle has to be zero, because ZIPC_init and make set it by clearing the whole struct.
enum ZipMode : int32_t { kZipIdle, kDeflating, kInflating };

int32_t status_of(int result, int wanted = Z_OK) {
  return result == wanted ? GXE_SUCCESS : ZIPC_FAILED;
}

// The struct must be cleared before, since zlib reads its allocator fields during setup. The mode
// changes only on success, so ZIPC_close does not end a stream that never began.
int32_t begin(ZIPC_STREAM* zip, ZipMode mode) {
  const int result = mode == kDeflating ? deflateInit(&zip->stream, Z_DEFAULT_COMPRESSION)
                                        : inflateInit(&zip->stream);
  if (result == Z_OK) zip->mode = mode;
  return status_of(result);
}

int32_t end(ZIPC_STREAM* zip, ZipMode mode) {
  if (zip->mode != mode) return ZIPC_WRONG_MODE;
  // Set whatever zlib answers below, so a second end gets ZIPC_WRONG_MODE instead of freeing
  // twice.
  zip->mode = kZipIdle;
  return status_of(mode == kDeflating ? deflateEnd(&zip->stream) : inflateEnd(&zip->stream));
}

int32_t run(ZIPC_STREAM* zip, ZipMode mode, void* out, uint32_t* out_size, const void* in,
            uint32_t in_size) {
  if (zip->mode != mode) return ZIPC_WRONG_MODE;
  z_stream& stream = zip->stream;
  stream.next_in = const_cast<Bytef*>(static_cast<const Bytef*>(in));
  stream.avail_in = in_size;
  stream.next_out = static_cast<Bytef*>(out);
  stream.avail_out = *out_size;
  const bool is_deflating = mode == kDeflating;
  // Z_FINISH asks for the whole block in one call. Only Z_STREAM_END means that it was completed;
  // with too little room zlib gives another code.
  const int result = is_deflating ? deflate(&stream, Z_FINISH) : inflate(&stream, Z_FINISH);
  const uint32_t written = *out_size - stream.avail_out;
  // Else the next block would go on where this one got stuck.
  const int reset = is_deflating ? deflateReset(&stream) : inflateReset(&stream);
  if (result != Z_STREAM_END || reset != Z_OK) return ZIPC_FAILED;
  *out_size = written;
  return GXE_SUCCESS;
}

int32_t make(ZIPC_STREAM** holder, ZipMode mode) {
  if (!holder) return GXE_NULL_POINTER;
  *holder = new (std::nothrow) ZIPC_STREAM{};
  if (!*holder) return ZIPC_NO_MEMORY;
  const int32_t status = begin(*holder, mode);
  if (status != GXE_SUCCESS) {
    // The caller gets either a stream that has begun or a null handle, never one in between.
    delete *holder;
    *holder = nullptr;
  }
  return status;
}

int32_t release(ZIPC_STREAM* holder, ZipMode mode) {
  if (!holder) return GXE_NULL_POINTER;
  const int32_t status = end(holder, mode);
  // After ZIPC_WRONG_MODE the handle stays alive and still belongs to the caller; after any other
  // status it is gone.
  if (status != ZIPC_WRONG_MODE) delete holder;
  return status;
}

}  // namespace

ZIPC_STREAM* ZIPC_init(ZIPC_STREAM* zip) {
  *zip = {};
  return zip;
}

int32_t ZIPC_deflate_begin(ZIPC_STREAM* zip) {
  return begin(zip, kDeflating);
}

int32_t ZIPC_inflate_begin(ZIPC_STREAM* zip) {
  return begin(zip, kInflating);
}

int32_t ZIPC_deflate(ZIPC_STREAM* zip, void* out, uint32_t* out_size, const void* in,
                     uint32_t in_size) {
  return run(zip, kDeflating, out, out_size, in, in_size);
}

int32_t ZIPC_inflate(ZIPC_STREAM* zip, void* out, uint32_t* out_size, const void* in,
                     uint32_t in_size) {
  return run(zip, kInflating, out, out_size, in, in_size);
}

int32_t ZIPC_deflate_end(ZIPC_STREAM* zip) {
  return end(zip, kDeflating);
}

int32_t ZIPC_inflate_end(ZIPC_STREAM* zip) {
  return end(zip, kInflating);
}

void ZIPC_close(ZIPC_STREAM* zip) {
  // Ends whichever direction is open. An idle stream has nothing to free.
  if (zip->mode != kZipIdle) end(zip, static_cast<ZipMode>(zip->mode));
}

int32_t ZIPC_compress_once(void* out, uint32_t* out_size, const void* in, uint32_t in_size) {
  // zlib wants a pointer to uLongf, which can be wider than 32 bits, so the size goes through a
  // copy.
  uLongf size = *out_size;
  if (compress(static_cast<Bytef*>(out), &size, static_cast<const Bytef*>(in), in_size) != Z_OK)
    return ZIPC_FAILED;
  *out_size = static_cast<uint32_t>(size);
  return GXE_SUCCESS;
}

int32_t ZIPC_uncompress_once(void* out, uint32_t* out_size, const void* in, uint32_t in_size) {
  uLongf size = *out_size;
  if (uncompress(static_cast<Bytef*>(out), &size, static_cast<const Bytef*>(in), in_size) != Z_OK)
    return ZIPC_FAILED;
  *out_size = static_cast<uint32_t>(size);
  return GXE_SUCCESS;
}

int32_t GXS_deflate_init(ZIPC_STREAM** holder) {
  return make(holder, kDeflating);
}

int32_t GXS_inflate_init(ZIPC_STREAM** holder) {
  return make(holder, kInflating);
}

int32_t GXS_deflate(ZIPC_STREAM* holder, void* out, uint32_t* out_size, const void* in,
                    uint32_t in_size) {
  // Both pointers are tested here because run reads through them at once.
  return holder && out_size ? ZIPC_deflate(holder, out, out_size, in, in_size) : GXE_NULL_POINTER;
}

int32_t GXS_inflate(ZIPC_STREAM* holder, void* out, uint32_t* out_size, const void* in,
                    uint32_t in_size) {
  return holder && out_size ? ZIPC_inflate(holder, out, out_size, in, in_size) : GXE_NULL_POINTER;
}

int32_t GXS_deflate_end(ZIPC_STREAM* holder) {
  return release(holder, kDeflating);
}

int32_t GXS_inflate_end(ZIPC_STREAM* holder) {
  return release(holder, kInflating);
}
