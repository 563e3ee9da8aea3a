// The file of an export: a header of 8 bytes, "KOBX", the version 3 0 2 and the variant 10
// ("Final"), and then one stream of XDR (export_records.h).
//
// Later versions have longer headers and may be split into volumes. Such files are only told apart
// from what is no export file.
#ifndef KOB_CLIENT_FILES_EXPORT_VOLUME_H_
#define KOB_CLIENT_FILES_EXPORT_VOLUME_H_

#include <cstdio>
#include <string>

#include "base/protocol/xdr_buffer.h"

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
  std::string waiting;      // of what is written: records of which none is there in part,
  size_t whole = 0;         // up to here, and then the one that is being written
  int64_t bytes_read = 0;   // behind the header
  bool has_ended = false;   // more was to be read than there is
  bool has_failed = false;  // nothing more may follow

  bool is_standard() const { return name == "-"; }
};

// Opens the file and checks its header, or prepares to make it with the first bytes that come.
// After a failure there is a volume all the same when its header could be read.
int32_t KBXVOLINFO_create(KBXVOLINFO** volume, const char* name, KBXVOLINFO::Mode mode);
int32_t KBXVOLINFO_flush(KBXVOLINFO* volume);
// The record that was written is whole, or can't be had: then nothing of it reaches the file.
int32_t KBXVOLINFO_end_record(KBXVOLINFO* volume);
void KBXVOLINFO_drop_record(KBXVOLINFO* volume);
// Writes what is left, closes the file and frees the volume, also when the status is a failure.
int32_t KBXVOLINFO_destroy(KBXVOLINFO* volume);

// "Development" and its like, or "Invalid_variant_code".
const char* variant_name(int32_t code);

// The file that is meant: of this name, or with the endings of first volumes and of export files.
// Empty when there is none.
std::string find_export_file(const std::string& name);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_EXPORT_VOLUME_H_
