// The file of an export: a header of 8 bytes, "KOBX", the version 3 0 2 and the variant 10
// ("Final"), and then one stream of XDR (export_records.h).
//
// Later versions have longer headers and may be split into volumes. Such files are only told apart
// from what is no export file.
#ifndef KOB_CLIENT_FILES_EXPORT_VOLUME_H_
#define KOB_CLIENT_FILES_EXPORT_VOLUME_H_

#include <cstdio>
#include <string>

#include "client/protocol/xdr_buffer.h"

namespace kob {

struct ExportVersion {
  int8_t major = 0, minor = 0, patch = 0, variant = 0;
  int32_t number() const { return major * 100 + minor * 10 + patch; }
};

struct KBXVOLINFO {
  enum Mode { kRead = 1, kWrite = 2 };

  std::string name;  // "-" is standard input or output
  Mode mode = kRead;
  FILE* stream = nullptr;
  FILE* messages = stderr;
  ExportVersion version;
  XDRBUF* xdr = nullptr;
  int64_t bytes_read = 0;   // behind the header
  bool was_made = false;    // the file is this volume's own work
  bool has_failed = false;  // of what was refused once nothing more may follow

  bool is_standard() const { return name == "-"; }
};

// Opens the file and checks its header, or prepares to make it with the first bytes that come.
// After a failure there is a volume all the same when its header could be read.
int32_t KBXVOLINFO_create(KBXVOLINFO** volume, const char* name, KBXVOLINFO::Mode mode);
int32_t KBXVOLINFO_flush(KBXVOLINFO* volume);
// Writes what is left, closes the file and frees the volume, also when the status is a failure.
int32_t KBXVOLINFO_destroy(KBXVOLINFO* volume);

// "Development" and its like, or "Invalid_variant_code".
const char* variant_name(int32_t code);

// The file that is meant: of this name, or with the endings of first volumes and of export files.
// Empty when there is none.
std::string find_export_file(const std::string& name);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_EXPORT_VOLUME_H_
