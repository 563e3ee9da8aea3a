// Metadata entries, log files of row ids, and locators.
#ifndef KOB_BASE_PROTOCOL_METADATA_RECORD_H_
#define KOB_BASE_PROTOCOL_METADATA_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/locator.h"
#include "kob/log_file.h"
#include "kob/metadata.h"

KOB_DECLARE_RECORD(metadata, GX_METADATAINFO);
KOB_DECLARE_LIST(metadata, GX_METADATAINFO, int32_t);
KOB_DECLARE_RECORD(metadata_91, GX_METADATAINFO);
KOB_DECLARE_LIST_91(metadata, GX_METADATAINFO, int32_t);

// What a log file is, in its flags.
namespace kob::log_flag {
enum Flag : int32_t {
  kPersistent = 0x1,
  kTable = 0x2,
  kLayer = 0x4,
  kImmediate = 0x8,  // how it is deleted
  kUserColumn = 0x80,
  kUuidColumn = 0x100,
};
}
// Over XDR the fields behind the registration do not travel, and stay as they are.
KOB_DECLARE_RECORD(logfile, GX_LOGINFO);
KOB_DECLARE_LIST(logfile, GX_LOGINFO, int32_t);
KOB_DECLARE_RECORD(logfile_91, GX_LOGINFO);
KOB_DECLARE_LIST_91(logfile, GX_LOGINFO, int32_t);
KOB_DECLARE_XDR_RECORD(logfile, GX_LOGINFO);
KOB_DECLARE_XDR_LIST(logfile, GX_LOGINFO, int32_t);
GX_API bool_t xdr_LOGFILE(XDR* xdr, GX_LOGINFO* record);

// Readers allocate the properties, which are then the record's.
KOB_DECLARE_RECORD(locator, GX_LOCATORINFO);
KOB_DECLARE_LIST(locator, GX_LOCATORINFO, int32_t);
KOB_DECLARE_RECORD(locator_91, GX_LOCATORINFO);
KOB_DECLARE_LIST_91(locator, GX_LOCATORINFO, int32_t);
KOB_DECLARE_XDR_RECORD(locator, GX_LOCATORINFO);
KOB_DECLARE_XDR_LIST(locator, GX_LOCATORINFO, int32_t);

#endif  // KOB_BASE_PROTOCOL_METADATA_RECORD_H_
