/*
 * Wraps the C library's stream and path calls and copies errno into GXS_lf_errno, one cell for the
 * whole process. Calls with a status go through keep_after; opening, reading and writing decide
 * for themselves when to store. Nothing here sets the cell back to zero, so a caller should look
 * at it only after a failure.
 */
#include "base/system/large_file.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>

int32_t GXS_lf_errno = 0;

namespace {

int32_t keep_after(int32_t result) {
  // A nonzero errno is stored even with a result of 0. That is why stat and unlink clear errno
  // first: a leftover number would otherwise be recorded for a call that succeeded.
  if (result != 0 || errno != 0) GXS_lfkeep_errno();
  return result;
}

}  // namespace

// Files of several threads may fail at the same time: the last one stays.
int32_t GXS_lfkeep_errno(void) {
  const int32_t number = errno;
  std::atomic_ref(GXS_lf_errno).store(number, std::memory_order_relaxed);
  return number;
}

FILE* GXS_lfopen(const char* path, const char* mode) {
  FILE* stream = std::fopen(path, mode);
  if (!stream) GXS_lfkeep_errno();
  return stream;
}

int32_t GXS_lfclose(FILE* stream) {
  return keep_after(std::fclose(stream));
}

size_t GXS_lfread(void* buffer, size_t size, size_t count, FILE* stream) {
  if (size == 0 || count == 0) return 0;
  const size_t read = std::fread(buffer, size, count, stream);
  // Only a read without one whole item stores errno, and the end of the file counts as that too. A
  // short read leaves the cell alone.
  if (read < 1) GXS_lfkeep_errno();
  return read;
}

size_t GXS_lfwrite(const void* buffer, size_t size, size_t count, FILE* stream) {
  errno = 0;
  if (size == 0 || count == 0) return 0;
  const size_t written = std::fwrite(buffer, size, count, stream);
  if (written < 1) GXS_lfkeep_errno();
  return written;
}

int32_t GXS_lfgetpos(FILE* stream, int64_t* position) {
  *position = ftello(stream);
  return keep_after(*position < 0 ? -1 : 0);
}

int32_t GXS_lfsetpos(FILE* stream, const int64_t* position) {
  return keep_after(fseeko(stream, *position, SEEK_SET));
}

int32_t GXS_lfstat(const char* path, struct stat* status) {
  errno = 0;
  return keep_after(stat(path, status));
}

int32_t GXS_lfunlink(const char* path) {
  errno = 0;
  return keep_after(unlink(path));
}

int32_t GXS_lfflush(FILE* stream) {
  return keep_after(std::fflush(stream));
}

int32_t GXS_lffileno(FILE* stream) {
  const int32_t descriptor = fileno(stream);
  keep_after(descriptor == -1 ? -1 : 0);
  return descriptor;
}

void GXS_lfrewind(FILE* stream) {
  std::rewind(stream);
  // rewind returns nothing, so errno is the only sign of a failure.
  keep_after(0);
}

int32_t GXS_lfscanf(FILE* stream, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int32_t assigned = std::vfscanf(stream, format, arguments);
  va_end(arguments);
  return assigned;
}
