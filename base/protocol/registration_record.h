// Registered tables and their columns.
#ifndef KOB_BASE_PROTOCOL_REGISTRATION_RECORD_H_
#define KOB_BASE_PROTOCOL_REGISTRATION_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/column.h"
#include "kob/registration.h"

KOB_DECLARE_RECORD(registration, GX_REGINFO);
KOB_DECLARE_LIST(registration, GX_REGINFO, uint32_t);
KOB_DECLARE_RECORD(registration_91, GX_REGINFO);
KOB_DECLARE_LIST_91(registration, GX_REGINFO, uint32_t);
KOB_DECLARE_XDR_RECORD(registration, GX_REGINFO);
KOB_DECLARE_XDR_LIST(registration, GX_REGINFO, uint32_t);
GX_API bool_t xdr_REGISTRATION(XDR* xdr, GX_REGINFO* record);

KOB_DECLARE_RECORD(registered_column, GX_COLUMNINFO);
KOB_DECLARE_LIST(registered_column, GX_COLUMNINFO, int16_t);
KOB_DECLARE_RECORD(registered_column_91, GX_COLUMNINFO);
KOB_DECLARE_LIST_91(registered_column, GX_COLUMNINFO, int16_t);
KOB_DECLARE_XDR_RECORD(registered_column, GX_COLUMNINFO);
KOB_DECLARE_XDR_LIST(registered_column, GX_COLUMNINFO, int16_t);
GX_API bool_t xdr_REGISTERED_COLUMN(XDR* xdr, GX_COLUMNINFO* record);

// What a registration says of its table, in object_flags.
namespace kob::registration_flag {
enum Flag : int64_t {
  kRowId = 0x1,
  kMaintained = 0x2,  // the engine gives the row ids
  kLayer = 0x4,
  kMultiversion = 0x8,
  kRowId64 = 0x10,
  kRowLocks = 0x20,
  kRaster = 0x40,
  kView = 0x80,
  kLocator = 0x100,
  kApplicationA = 0x200,
  kApplicationB = 0x400,
  kHidden = 0x800,
  kAllocation1 = 0x1000,
  kXml = 0x2000,
  kInteriorEdits = 0x8000,
  kBaseSave = 0x10000,
  kArchiving = 0x40000,
  kLoadMode = 0x80000,
  kHistory = 0x100000,
  kOtherXml = 0x400000,
  kMultibranch = 0x2000000,
  kUndo = 0x4000000,
  kTrackLastEdit = 0x8000000,
  kReplicaColumns = 0x10000000,
  kMultibranchWithoutRows = 0x20000000,
};
}  // namespace kob::registration_flag

// What is known of a column, in the flags of GX_COLUMNINFO.
namespace kob::column_flag {
enum Flag : int64_t {
  kRowId = 0x1,
  kMaintained = 0x2,  // by the engine
  kNulls = 0x4,
  kMvl = 0xf00,  // a mark of the application
  kLoadMode = 0x80000,
  kDateOnly = 0x400000,
  kTimeOnly = 0x800000,
};
constexpr int kMvlShift = 8;
}  // namespace kob::column_flag

namespace kob::wire {

// The blocks that old peers have for a registration, also within a log file.
struct Registration102 {
  char tag[4];
  int32_t reg_id;
  WChar database[129], owner[129], table_name[160], rowid_column[32], description[65];
  int32_t object_flags;
  uint32_t registration_date;
  int32_t privileges;
  WChar config_keyword[32];
  uint32_t minimum_id;
  WChar imv_view_name[160];
};
GX_RECORD_SIZE(Registration102, 1440);
GX_FIELD_AT(Registration102, object_flags, 1040);

struct Registration91 {
  char tag[4];
  int32_t reg_id;
  char database[129], owner[129], table_name[160], rowid_column[32], description[65];
  int32_t object_flags;
  uint32_t registration_date;
  int32_t privileges;
  char config_keyword[32];
  uint32_t minimum_id;
  char imv_view_name[160];
};
GX_RECORD_SIZE(Registration91, 732);
GX_FIELD_AT(Registration91, object_flags, 524);

// All but the tag.
template <class Convert, class Block>
void convert_registration(Convert& c, GX_REGINFO& r, Block& b) {
  c(r.reg_id, b.reg_id);
  c(r.database, b.database);
  c(r.owner, b.owner);
  c(r.table_name, b.table_name);
  c(r.rowid_column, b.rowid_column);
  c(r.description, b.description);
  c(r.object_flags, b.object_flags);
  c(r.registration_date, b.registration_date);
  c(r.privileges, b.privileges);
  c(r.config_keyword, b.config_keyword);
  c(r.minimum_id, b.minimum_id);
  c(r.imv_view_name, b.imv_view_name);
}

// The fields over XDR; `old` for a peer with 32-bit ids.
void registration(XdrFields& f, GX_REGINFO& r, bool old);

}  // namespace kob::wire

#endif  // KOB_BASE_PROTOCOL_REGISTRATION_RECORD_H_
