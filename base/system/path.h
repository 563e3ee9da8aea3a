// File paths as texts. They are joined with "/"; on input both separators count.
#ifndef KOB_BASE_SYSTEM_PATH_H_
#define KOB_BASE_SYSTEM_PATH_H_

#include <cstdio>
#include <string>
#include <string_view>

#include "kob/types.h"

namespace kob::path {

inline bool is_separator(char c) {
  return c == '/' || c == '\\';
}
std::string join(std::string_view folder, std::string_view name);
// What stands before and behind the last separator. Without one the folder is empty.
std::string_view folder(std::string_view path);
std::string_view file_name(std::string_view path);
bool exists(const std::string& path);
bool is_folder(const std::string& path);
// To be read. Null for what is no file: a pipe in its place would keep us waiting for whoever
// writes there. /dev/null is an empty file.
FILE* open_file(const std::string& path);
bool is_file(const std::string& path);
// The whole file, or nothing when it can't be read.
bool read_file(const std::string& path, std::string* contents);

}  // namespace kob::path

// The buffers of these must hold the result; inside the library use the functions above.
GX_API char* GXS_pathcat(char* path, const char* component);
GX_API WChar* GXS_wpathcat(WChar* path, const char* component);
GX_API char* GXS_pathdir(const char* path, char* folder);
// The text behind the (level + 1)-th separator from the end; the whole path when there are fewer.
GX_API const char* GXS_parse_pathname(const char* path, int32_t level);
// Splits a location into a folder that exists and a file name, which is empty when the whole
// location is a folder. -1 when the folder is none, GXE_INVALID_PATH when it does not exist.
GX_API int32_t GXS_pathsplit(const char* location, char* folder, char* file_name);
// Turns percent escapes into their characters, in place, up to a "#" or "?".
GX_API int32_t GXS_url_unescape(WChar* text);
GX_API char* GXS_getcwd(char* buffer, int32_t size);  // 512 bytes at least
GX_API int32_t GXS_chdir(const char* path);

#endif  // KOB_BASE_SYSTEM_PATH_H_
