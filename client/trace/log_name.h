// Names of diagnostic files. KOBLOG_FILEFMT chooses how they are told apart:
//
//   digits   base.001, base.002: at least the number that the digits give
//   s        the base name alone
//   t        gx_1219_082330.4.base, by date and time
//   p        gx_p4120_t7312.base, by process and thread
//   pt       gx_1219_082330.4_p4120_t7312.base
#ifndef KOB_CLIENT_TRACE_LOG_NAME_H_
#define KOB_CLIENT_TRACE_LOG_NAME_H_

#include <cstdio>
#include <string>

#include "kob/types.h"

namespace kob::log_name {

enum Form : uint32_t {
  kUnset = 0,  // each kind of file has its own default
  kPlain = 1,
  kNumbered = 2,
  kTime = 3,
  kProcess = 4,
  kTimeAndProcess = 5
};

struct Format {
  uint32_t form = kUnset;
  int32_t start = 0;
};
Format from_environment();

// Splits a location as GXS_pathsplit does: the base name is empty when all of it is a folder.
int32_t split(const std::string& location, std::string* folder, std::string* base);

// A name for a new file in the folder; empty when no number is left. It may exist already.
std::string next(const Format& format, const std::string& folder, const std::string& base);

// fopen for diagnostic files. They hold SQL, names and values of rows, so a new one is for its
// owner alone.
FILE* open_file(const std::string& path, const char* mode);
// ... in a folder where anybody may write, under a name that everybody knows: only a new file or
// one of one's own is taken, since a link there could lead anywhere.
FILE* open_own_file(const std::string& path, const char* mode);

// A new file, which no other thread or process has or can take over, and its path. Names by time
// and process come again: they then get a number, too. Without a path no name was found; without a
// file it can't be made. `mode` is that of fopen.
struct NewFile {
  FILE* file = nullptr;
  std::string path;
};
NewFile create(const Format& format, const std::string& folder, const std::string& base,
               const char* mode);

}  // namespace kob::log_name

GX_API int32_t GXS_get_log_file_format(uint32_t* form, uint32_t* start);
// The path needs room for the folder, a separator and the name.
GX_API int32_t GXS_next_log_file_name(uint32_t form, const char* folder, const char* base,
                                      int32_t start, char* path);
GX_API int32_t GXS_next_log_file_number(const char* folder, const char* base, int32_t start);

#endif  // KOB_CLIENT_TRACE_LOG_NAME_H_
