/*
 * Cuts and joins paths as text, asks the file system what stands at a path, and reads whole files.
 * The functions in the namespace work on views and strings; the exported ones below write into
 * buffers of the caller, partly by way of the former, and check no sizes. Those that build strings
 * turn a lack of memory into a status, so that no exception reaches a C caller. Views returned by
 * the cutting functions point into the path given and live no longer than it.
 */
#include "base/system/path.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

#include "base/system/text.h"

namespace kob::path {
namespace {

size_t last_separator(std::string_view path) {
  return path.find_last_of("/\\");
}

// A regular file, or the character device 1:3, which is /dev/null on Linux. Other devices, pipes,
// sockets and folders are refused.
bool is_file(const struct stat& found) {
  const dev_t null = makedev(1, 3);
  return S_ISREG(found.st_mode) || (S_ISCHR(found.st_mode) && found.st_rdev == null);
}

}  // namespace

std::string join(std::string_view folder, std::string_view name) {
  std::string path(folder);
  if (!path.empty() && !is_separator(path.back())) path.push_back('/');
  return path.append(name);
}

// A separator in first place is kept, since it is the root itself: "/b.txt" gives "/", while
// "/a/b.txt" gives "/a".
std::string_view folder(std::string_view path) {
  const size_t at = last_separator(path);
  if (at == std::string_view::npos) return {};
  return path.substr(0, at == 0 ? 1 : at);
}

std::string_view file_name(std::string_view path) {
  // Without a separator the position is npos, and adding 1 wraps it to 0, so the whole path is the
  // name.
  return path.substr(last_separator(path) + 1);
}

bool exists(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0;
}

bool is_folder(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

bool is_file(const std::string& path) {
  struct stat found {};
  return stat(path.c_str(), &found) == 0 && is_file(found);
}

FILE* open_file(const std::string& path) {
  // Without O_NONBLOCK, opening a pipe for reading would wait here for a writer, before its kind
  // could be checked.
  const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return nullptr;
  struct stat found {};
  // The kind is asked of the open descriptor, not of the path, so what was checked is what gets
  // read. Once fdopen succeeds, the stream owns the descriptor; until then it must be closed by
  // hand.
  FILE* stream = fstat(file, &found) == 0 && is_file(found) ? fdopen(file, "rb") : nullptr;
  if (stream) return stream;
  close(file);
  // Set after close, which may change errno itself. When open fails, its own errno stays.
  errno = EINVAL;
  return nullptr;
}

// The contents stay as they were when the file can't be opened. After a read error they hold what
// came before it.
bool read_file(const std::string& path, std::string* contents) {
  std::unique_ptr<FILE, int (*)(FILE*)> file(open_file(path), std::fclose);
  if (!file) return false;
  contents->clear();
  char block[8192];
  while (const size_t n = std::fread(block, 1, sizeof block, file.get()))
    contents->append(block, n);
  // fread gives 0 at the end and on an error alike; only this tells them apart.
  return !std::ferror(file.get());
}

}  // namespace kob::path

namespace {

int hex_digit(WChar unit) {
  if (unit >= u'0' && unit <= u'9') return unit - u'0';
  if (unit >= u'a' && unit <= u'f') return unit - u'a' + 10;
  if (unit >= u'A' && unit <= u'F') return unit - u'A' + 10;
  return -1;
}

// The value of a "%XX" at the start of the text, or -1 where there is none: "%41" gives 4 * 16 + 1
// = 65.
int escaped_byte(kob::TextView text) {
  if (text.size() < 3 || text[0] != u'%') return -1;
  const int high = hex_digit(text[1]), low = hex_digit(text[2]);
  return high < 0 || low < 0 ? -1 : high * 16 + low;
}

}  // namespace

char* GXS_pathcat(char* path, const char* component) {
  const size_t length = strlen(path);
  // An empty path gets no separator, else a relative component would become an absolute one.
  if (length > 0 && !kob::path::is_separator(path[length - 1])) strcat(path, "/");
  return strcat(path, component);
}

WChar* GXS_wpathcat(WChar* path, const char* component) {
  WChar* end = path + kob::view(path).size();
  if (end > path && end[-1] != u'/' && end[-1] != u'\\') *end++ = u'/';
  // Each byte becomes one unit of the same value. The cast keeps bytes above 127 from turning
  // negative where char is signed.
  for (const char* c = component; *c; ++c) *end++ = static_cast<unsigned char>(*c);
  *end = 0;
  return path;
}

char* GXS_pathdir(const char* path, char* folder) {
  const std::string_view whole = path ? path : "";
  const std::string_view cut = kob::path::folder(whole);
  // Unlike folder(), a path without a separator comes back whole: "b.txt" stays "b.txt". A null
  // path counts as empty.
  const std::string_view result = cut.empty() ? whole : cut;
  // memmove allows the result to be written over the path it was cut from.
  memmove(folder, result.data(), result.size());
  folder[result.size()] = '\0';
  return folder;
}

const char* GXS_parse_pathname(const char* path, int32_t level) {
  if (level < 0) return path;
  for (size_t i = strlen(path); i > 1; --i) {
    // Level counts down at each separator from the end. For "/a/b\c" and level 1, the backslash
    // lowers it to 0 and the slash before "b" then matches, giving "b\c".
    if (kob::path::is_separator(path[i - 1]) && level-- == 0) return path + i;
  }
  return path;
}

// Both outputs are emptied first and filled only on success, so an error leaves them empty. The
// location must therefore not share a buffer with either.
int32_t GXS_pathsplit(const char* location, char* folder, char* file_name) try {
  if (!location || !folder || !file_name) return GXE_NULL_POINTER;
  *folder = *file_name = '\0';
  if (!*location) return GXE_SUCCESS;

  const std::string whole(location);
  std::string directory(kob::path::folder(whole)), file(kob::path::file_name(whole));
  if (directory.empty()) directory = ".";
  if (file.empty()) directory = whole;  // with its separator
  if (!kob::path::exists(directory)) return GXE_INVALID_PATH;
  if (!kob::path::is_folder(directory)) return GXE_FAILED;
  const std::string joined = kob::path::join(directory, file);
  // The last part may itself name a folder; then it moves over to the folder and no file name is
  // left.
  if (!file.empty() && kob::path::is_folder(joined)) {
    directory = joined;
    file.clear();
  }
  strcpy(folder, directory.c_str());
  strcpy(file_name, file.c_str());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_url_unescape(WChar* text) try {
  const kob::Text source(text);
  kob::Text result;
  size_t i = 0;
  while (i < source.size() && source[i] != u'#' && source[i] != u'?') {
    // A run of escapes is one piece of UTF-8.
    std::string bytes;
    // Bytes are gathered until the escapes stop, since one character may span several: "%C3%A9" is
    // a single "é". A malformed escape such as "%zz" gathers nothing, and its "%" is copied as it
    // stands.
    for (int byte; (byte = escaped_byte(kob::TextView(source).substr(i))) >= 0; i += 3) {
      bytes.push_back(static_cast<char>(byte));
    }
    if (bytes.empty()) {
      result.push_back(source[i++]);
    } else if (std::optional<kob::Text> characters = kob::widen(bytes)) {
      result += *characters;
    } else {
      // Where the bytes can't be widened as a whole, each becomes a unit of its own value.
      for (char byte : bytes) result.push_back(static_cast<unsigned char>(byte));
    }
  }
  // Takes over the rest from "#" or "?" unchanged. Only the source is tested for these, so an
  // escaped "%23" does not end the work.
  result.append(source, i);
  result.copy(text, result.size());  // never longer than before
  text[result.size()] = 0;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

char* GXS_getcwd(char* buffer, int32_t) {
  // The size argument is not used; the buffer is taken to hold 512 bytes, and a longer path gives
  // null.
  return getcwd(buffer, 512);
}

int32_t GXS_chdir(const char* path) {
  // The working folder belongs to the process, so relative paths change their meaning in all its
  // threads.
  return chdir(path) == 0 ? GXE_SUCCESS : GXE_INVALID_PATH;
}
