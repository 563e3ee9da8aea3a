#include "client/files/export_volume.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <utility>

#include "base/geometry/tq.h"
#include "base/system/large_file.h"
#include "base/system/path.h"
#include "base/system/system_reason.h"
#include "kob/status.h"

namespace kob {
namespace {

constexpr int32_t kBufferSize = 65536;
constexpr char kMagic[] = "KOBX";
constexpr ExportVersion kWritten = {3, 0, 2, 10};

// --- Header ---

// Read by what the versions are known to be: 3.0.0 to 3.0.2 go on, 2.1.1 and 8.1.0 to 10.0.0 are
// sound files that nobody can read any more.
int32_t check_version(const ExportVersion& version) {
  const int32_t number = version.number();
  const bool is_late = number >= 810;
  const bool is_known = is_late ? number <= 1000 && (version.variant == 1 || version.variant == 10)
                                : (version.major == 3 && number >= 300 && number <= 302) ||
                                      (version.major == 2 && number == 211);
  return is_known && std::strcmp(variant_name(version.variant), "Invalid_variant_code")
             ? GXE_SUCCESS
             : GXE_INVALID_EXPORT_FILE;
}

// Behind the version: type of the volume, code page, flags, sub-version, 4 bytes of nothing, and
// the number of the volume, which must be that of a single one or of the first.
int32_t check_rest(FILE* stream, const ExportVersion& version) {
  uint8_t rest[12];
  if (GXS_lfread(rest, 1, sizeof rest, stream) != sizeof rest) return GXE_INVALID_EXPORT_FILE;
  const bool is_first = !rest[8] && !rest[9] && !rest[10] && !rest[11];
  if (!is_first) return GXE_INVALID_VOLUME;
  if (rest[0] != 'S' && rest[0] != 'M') return GXE_INVALID_EXPORT_FILE;
  return version.number() * 100 + static_cast<int8_t>(rest[3]) > 100'001 ? GXE_BAD_FILEINFO
                                                                         : GXE_SUCCESS;
}

// The magic is kept without a look: files were told apart by their version before they had one.
int32_t read_header(KBXVOLINFO* volume) {
  char header[8];
  if (GXS_lfread(header, 1, sizeof header, volume->stream) != sizeof header)
    return GXE_INVALID_EXPORT_FILE;
  std::memcpy(&volume->version, header + 4, 4);
  if (int32_t status = check_version(volume->version)) return status;
  return volume->version.number() >= 810 ? check_rest(volume->stream, volume->version)
                                         : GXE_SUCCESS;
}

// --- What the XDR stream calls ---

// Made only now, so that a schema that can't be written leaves no file; and never over another one,
// which may have come meanwhile.
bool make_file(KBXVOLINFO* volume) {
  volume->stream = volume->is_standard() ? stdout : GXS_lfopen(volume->name.c_str(), "wbx");
  if (!volume->stream) {
    std::fprintf(volume->messages, "Unable to %s file %s\n", "create", volume->name.c_str());
    return false;
  }
  return GXS_lfwrite(kMagic, 1, 4, volume->stream) == 4 &&
         GXS_lfwrite(&kWritten, 1, 4, volume->stream) == 4;
}

bool close_file(KBXVOLINFO* volume) {
  FILE* stream = std::exchange(volume->stream, nullptr);
  if (!stream) return true;
  const bool flushed = volume->mode == KBXVOLINFO::kRead || GXS_lfflush(stream) == 0;
  return (volume->is_standard() || GXS_lfclose(stream) == 0) && flushed;
}

bool write_waiting(KBXVOLINFO* volume) {
  const std::string& bytes = volume->waiting;
  const bool done = (volume->stream || make_file(volume)) &&
                    GXS_lfwrite(bytes.data(), 1, bytes.size(), volume->stream) == bytes.size();
  // For the error of the stream that writes: a disk that is full has no status of its own.
  if (!done) TqsSetReason(GXE_FAILED, system_reason(errno).c_str());
  volume->waiting.clear();
  volume->whole = 0;
  volume->has_failed |= !done;
  return done;
}

constexpr uint32_t kEnd = 0xFFFFFFFF;

// A disk that is full is often noticed only when the file is closed.
int32_t KBXVOL_write(void* context, void* bytes, uint32_t count) {
  auto* volume = static_cast<KBXVOLINFO*>(context);
  if (volume->has_failed) return -1;
  if (count != kEnd) {
    volume->waiting.append(static_cast<const char*>(bytes), count);
    return static_cast<int32_t>(count);
  }
  const bool is_written = volume->waiting.empty() || write_waiting(volume);
  volume->has_failed = !close_file(volume) || !is_written;
  return volume->has_failed ? -1 : 0;
}

int32_t KBXVOL_read(void* context, void* bytes, uint32_t count) {
  auto* volume = static_cast<KBXVOLINFO*>(context);
  if (count == kEnd) {
    close_file(volume);
    return 0;
  }
  if (!volume->stream || volume->has_failed) return -1;
  const size_t got = GXS_lfread(bytes, 1, count, volume->stream);
  volume->bytes_read += static_cast<int64_t>(got);
  volume->has_ended = got == 0;
  volume->has_failed = got == 0 && std::ferror(volume->stream);
  return volume->has_failed ? -1 : static_cast<int32_t>(got);
}

int32_t open_for_reading(KBXVOLINFO* volume) {
  volume->stream = volume->is_standard() ? stdin : path::open_file(volume->name);
  if (volume->stream) return read_header(volume);
  std::fprintf(volume->messages, "Unable to open file %s\n", volume->name.c_str());
  return GXE_FAILED;
}

bool exists(const std::string& name) {
  struct stat status {};
  return GXS_lfstat(name.c_str(), &status) == 0;
}

// An ending that is there already is not added once more.
std::string with_ending(const std::string& name, std::string_view ending) {
  const size_t slash = name.find_last_of("/\\"), dot = name.rfind('.');
  const bool has_ending = dot != name.npos && (slash == name.npos || dot > slash);
  if (has_ending && std::string_view(name).substr(dot + 1) == ending) return name;
  if (has_ending && dot + 1 == name.size()) return name + std::string(ending);
  return name + "." + std::string(ending);
}

}  // namespace

const char* variant_name(int32_t code) {
  switch (code) {
    case 1:
      return "Development";
    case 2:
      return "In_House";
    case 3:
      return "Spatial_Index_Order";
    case 4:
      return "Exchange";
    case 10:
      return "Final";
    default:
      return "Invalid_variant_code";
  }
}

std::string find_export_file(const std::string& name) {
  if (exists(name)) return name;
  for (const char* ending : {"000", "kbx", "KBX"})
    if (std::string other = with_ending(name, ending); exists(other)) return other;
  return {};
}

int32_t KBXVOLINFO_create(KBXVOLINFO** volume, const char* name, KBXVOLINFO::Mode mode) {
  *volume = nullptr;
  if (!name || !*name) return GXE_INVALID_PARAMETER;
  auto made = std::make_unique<KBXVOLINFO>();
  made->name = name;
  made->mode = mode;
  const bool writes = mode == KBXVOLINFO::kWrite;
  if (writes) made->version = kWritten;
  if (!writes || !made->is_standard()) made->messages = stdout;
  if (int32_t code = XDRBUF_create(&made->xdr, kBufferSize, writes ? XDRBUF_ENCODE : XDRBUF_DECODE,
                                   made.get(), KBXVOL_read, KBXVOL_write, 0)) {
    std::fprintf(made->messages, "Unable to create XDRBUF. rc %d\n", code);
    return GXE_FAILED;
  }
  *volume = made.release();
  return writes ? GXE_SUCCESS : open_for_reading(*volume);
}

int32_t KBXVOLINFO_flush(KBXVOLINFO* volume) {
  const bool done = !XDRBUF_flush(volume->xdr) && !volume->has_failed && write_waiting(volume);
  return done ? GXE_SUCCESS : GXE_FAILED;
}

int32_t KBXVOLINFO_end_record(KBXVOLINFO* volume) {
  if (XDRBUF_flush(volume->xdr) || volume->has_failed) return GXE_FAILED;
  volume->whole = volume->waiting.size();
  return volume->whole < kBufferSize || write_waiting(volume) ? GXE_SUCCESS : GXE_FAILED;
}

void KBXVOLINFO_drop_record(KBXVOLINFO* volume) {
  XDRBUF_trash(volume->xdr);
  volume->waiting.resize(volume->whole);
}

int32_t KBXVOLINFO_destroy(KBXVOLINFO* volume) {
  if (!volume) return GXE_NULL_POINTER;
  int32_t status = XDRBUF_destroy(volume->xdr) ? GXE_FAILED : GXE_SUCCESS;
  if (status) {
    // The stream frees itself only when its end succeeds: now there is nothing left to fail with.
    XDRBUF_trash(volume->xdr);
    close_file(volume);
    volume->has_failed = false;
    volume->mode = KBXVOLINFO::kRead;
    XDRBUF_destroy(volume->xdr);
  }
  close_file(volume);
  delete volume;
  return status;
}

}  // namespace kob
