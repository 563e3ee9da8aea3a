// Registration records: what a table that the engine knows is, and how it may be used.
#include "client/layer/registration.h"

#include "base/protocol/registration_record.h"
#include "base/system/date.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/trace/accessors.h"

using namespace kob;

namespace {

using enum registration_flag::Flag;

constexpr int32_t kNoRowId = GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE;
constexpr int32_t kPlainApplication = 1;
constexpr int32_t kFlaggedApplication = 1001;

int32_t has(const GX_REGINFO* r, int64_t flags) {
  return record::is_live(r) && (r->object_flags & flags);
}

void put_flag(GX_REGINFO* r, int64_t flag, bool on) {
  r->object_flags = on ? r->object_flags | flag : r->object_flags & ~flag;
}

int32_t set_flag(GX_REGINFO* r, int64_t flag, int32_t on) {
  if (int32_t status = record::check(r)) return status;
  put_flag(r, flag, on);
  return GXE_SUCCESS;
}

int32_t allows_undo_redo(const GX_REGINFO* r) {
  return record::is_live(r) && r->reg_id != 0 &&
         (r->object_flags & (kUndo | kArchiving | kMultiversion)) == (kUndo | kArchiving);
}

bool is_blank(TextView text) {
  return text.find_first_not_of(u' ') == TextView::npos;
}

int32_t create(GX_REGINFO** r) {
  if (int32_t status = record::create(r, GXE_OUT_OF_SERVER_MEMORY)) return status;
  (*r)->minimum_id = 1;
  return GXE_SUCCESS;
}

int32_t duplicate(const GX_REGINFO* from, GX_REGINFO* to) {
  if (!record::is_live(from) || !record::is_live(to)) return GXE_BAD_REGINFO;
  if (from != to) *to = *from;
  return GXE_SUCCESS;
}

Text qualified_name(const GX_REGINFO& r) {
  const TextView database = view(r.database), owner = view(r.owner), table = view(r.table_name);
  Text name;
  if (database.empty()) {
    if (!owner.empty() && owner[0] != u' ') name.append(owner) += u'.';
  } else if (database[0] == u' ') {
    name.append(database.substr(1)) += u':';
    name.append(owner) += u'.';
  } else {
    name.append(database) += u'.';
    if (!owner.empty()) name.append(owner) += u'.';
  }
  return name.append(table);
}

int32_t get_table_name(const GX_REGINFO* r, WChar* name) {
  if (int32_t status = record::check(r)) return status;
  if (!name) return GXE_NULL_POINTER;
  return put({name, 420}, qualified_name(*r), GXE_INVALID_PARAMETER);
}

int32_t set_table_name(GX_REGINFO* r, const WChar* name) {
  if (int32_t status = record::check(r)) return status;
  if (name && is_blank(view(name))) return GXE_INVALID_PARAMETER;
  return record::set(r, &GX_REGINFO::table_name, name);
}

int32_t set_keyword(GX_REGINFO* r, const WChar* keyword) {
  return record::set(r, &GX_REGINFO::config_keyword,
                     keyword && is_blank(view(keyword)) ? u"" : keyword);
}

int32_t get_date(const GX_REGINFO* r, GX_TM* date) {
  if (int32_t status = record::check(r)) return status;
  if (!date) return GXE_NULL_POINTER;
  const int64_t seconds = r->registration_date;
  return GXS_localtime(&seconds, date);
}

template <class Id>
int32_t get_minimum_id(const GX_REGINFO* r, Id* id) {
  if (int32_t status = record::check(r)) return status;
  if (!id) return GXE_NULL_POINTER;
  const uint64_t value = has(r, kMaintained) ? r->minimum_id : 0;
  if (value > Id(-1)) return GXE_OVERFLOW_32BIT;
  *id = static_cast<Id>(value);
  return GXE_SUCCESS;
}

int32_t set_minimum_id(GX_REGINFO* r, uint64_t id) {
  if (int32_t status = record::check(r)) return status;
  return id ? record::set(r, &GX_REGINFO::minimum_id, id) : GXE_INVALID_PARAMETER;
}

int32_t get_allocation(const GX_REGINFO* r, int32_t* method) {
  if (int32_t status = record::check(r)) return status;
  if (!method) return GXE_NULL_POINTER;
  if (!has(r, kMaintained)) return GXE_NO_MANAGED_ROW_ID;
  *method = has(r, kAllocation1) ? 1 : 2;
  return GXE_SUCCESS;
}

int32_t set_allocation(GX_REGINFO* r, int32_t method) {
  if (int32_t status = record::check(r)) return status;
  if (method != 1 && method != 2) return GXE_INVALID_PARAMETER;
  if (!has(r, kMaintained)) return GXE_NO_MANAGED_ROW_ID;
  return set_flag(r, kAllocation1, method == 1);
}

int32_t get_rowid_column(const GX_REGINFO* r, WChar* column, int32_t* type) {
  if (int32_t status = record::check(r)) return status;
  if (!column || !type) return GXE_NULL_POINTER;
  if (!has(r, kRowId)) {
    *column = 0;
    *type = kNoRowId;
    return GXE_SUCCESS;
  }
  *type = (has(r, kMaintained) ? 1 : 2) + (has(r, kRowId64) ? 3 : 0);
  return record::get(r, &GX_REGINFO::rowid_column, column);
}

int32_t set_rowid_column(GX_REGINFO* r, const WChar* column, int32_t type) {
  if (int32_t status = record::check(r)) return status;
  if (type < 1 || type > 5) return GXE_INVALID_PARAMETER;
  if (type == kNoRowId) {
    column = u"";
  } else if (column && is_blank(view(column))) {
    return GXE_INVALID_PARAMETER;
  }
  if (int32_t status = record::set(r, &GX_REGINFO::rowid_column, column)) return status;
  put_flag(r, kRowId, type != kNoRowId);
  put_flag(r, kMaintained, type == 1 || type == 4);
  put_flag(r, kRowId64, type > kNoRowId);
  return GXE_SUCCESS;
}

int32_t get_application(const GX_REGINFO* r, int32_t* id, int32_t* a, int32_t* b) {
  if (int32_t status = record::check(r)) return status;
  if (!id || !a || !b) return GXE_NULL_POINTER;
  *a = has(r, kApplicationA);
  *b = has(r, kApplicationB);
  *id = *a || *b ? kFlaggedApplication : kPlainApplication;
  return GXE_SUCCESS;
}

int32_t set_application(GX_REGINFO* r, int32_t id, int32_t a, int32_t b) {
  if (int32_t status = record::check(r)) return status;
  if (id != kPlainApplication && id != kFlaggedApplication) return GXE_VERSION_EDIT_OPEN;
  put_flag(r, kApplicationA, id == kFlaggedApplication && a);
  put_flag(r, kApplicationB, id == kFlaggedApplication && b);
  return GXE_SUCCESS;
}

}  // namespace

void GXS_initialize_reginfo(GX_REGINFO* r) {
  record::set_tag(r);
  r->minimum_id = 1;
}
int32_t GXS_reginfo_ok(const GX_REGINFO* r) {
  return record::check(r);
}

int32_t GX_reginfo_create(GX_REGINFO** registration) {
  return TRACED(create(registration), NEW(registration));
}
int32_t GX_reginfo_duplicate(const GX_REGINFO* src_reginfo, GX_REGINFO* tgt_reginfo) {
  return TRACED(duplicate(src_reginfo, tgt_reginfo), IN(src_reginfo), ADR(tgt_reginfo),
                OUT(tgt_reginfo));
}
void GX_reginfo_free(GX_REGINFO* registration) {
  // What is no live record may have been freed already.
  TRACED(record::release(record::is_live(registration) ? registration : nullptr),
         ADR(registration));
}

#define TEST_FLAG(function, flag) \
  KOB_TEST(function, GX_REGINFO, registration, has(registration, flag))
TEST_FLAG(GX_reginfo_allow_rowlocks, kRowLocks)
TEST_FLAG(GX_reginfo_allows_interioredits, kInteriorEdits)
TEST_FLAG(GX_reginfo_has_layer, kLayer)
TEST_FLAG(GX_reginfo_has_replica_cols, kReplicaColumns)
TEST_FLAG(GX_reginfo_has_track_last_edit_time, kTrackLastEdit)
TEST_FLAG(GX_reginfo_has_xml, kXml | kOtherXml)
TEST_FLAG(GX_reginfo_is_archiving, kArchiving)
TEST_FLAG(GX_reginfo_is_base_save, kBaseSave)
TEST_FLAG(GX_reginfo_is_hidden, kHidden)
TEST_FLAG(GX_reginfo_is_history, kHistory)
TEST_FLAG(GX_reginfo_is_in_load_mode, kLoadMode)
TEST_FLAG(GX_reginfo_is_multibranch, kMultibranch)
TEST_FLAG(GX_reginfo_is_multiversion, kMultiversion)
TEST_FLAG(GX_reginfo_is_view, kView)
int32_t GX_reginfo_has_raster(const GX_REGINFO* registration) {
  // Readers of traces know this name.
  return TRACED_AS("GX_reginfo_has_rastser", has(registration, kRaster), ADR(registration));
}
KOB_TEST(GX_reginfo_allows_undo_redo, GX_REGINFO, registration, allows_undo_redo(registration))
KOB_TEST(GX_reginfo_has_locator, GX_REGINFO, registration, 0)

#define SET_FLAG(function, parameter, flag)                       \
  KOB_SET(function, GX_REGINFO, registration, int32_t, parameter, \
          set_flag(registration, flag, parameter))
SET_FLAG(GX_reginfo_set_base_save, is_base_save, kBaseSave)
SET_FLAG(GX_reginfo_set_has_replica_cols, has_replica_cols, kReplicaColumns)
SET_FLAG(GX_reginfo_set_hidden, is_hidden, kHidden)
SET_FLAG(GX_reginfo_set_interioredits, interioredits_ok, kInteriorEdits)
SET_FLAG(GX_reginfo_set_load_mode, is_in_load_mode, kLoadMode)
SET_FLAG(GX_reginfo_set_multibranch, is_multibranch, kMultibranch)
SET_FLAG(GX_reginfo_set_multiversion, is_multiversion, kMultiversion)
SET_FLAG(GX_reginfo_set_rowlocks, allow_row_lock, kRowLocks)
SET_FLAG(GX_reginfo_set_track_last_edit_time, track_last_edit_time, kTrackLastEdit)
SET_FLAG(GX_reginfo_set_view, is_view, kView)
KOB_SET(GX_reginfo_set_locator, GX_REGINFO, registration, int32_t, has_locator, GXE_UNSUPPORTED)
KOB_SET(GX_reginfo_set_rowid_allocation, GX_REGINFO, registration, int32_t, method,
        set_allocation(registration, method))

KOB_GET(GX_reginfo_get_id, GX_REGINFO, registration, int32_t, reg_id,
        record::get(registration, &GX_REGINFO::reg_id, reg_id))
KOB_GET(GX_reginfo_get_access, GX_REGINFO, registration, int32_t, privileges,
        record::get(registration, &GX_REGINFO::privileges, privileges))
KOB_GET(GX_reginfo_get_reg_date, GX_REGINFO, registration, GX_TM, reg_date,
        get_date(registration, reg_date))
KOB_GET(GX_reginfo_get_minimum_id, GX_REGINFO, registration, uint32_t, minimum_id,
        get_minimum_id(registration, minimum_id))
KOB_GET(GX_reginfo_get_rowid_allocation, GX_REGINFO, registration, int32_t, method,
        get_allocation(registration, method))

int32_t GX_reginfo_get_minimum_id64(const GX_REGINFO* registration, uint64_t* minimum_id) {
  return TRACED(get_minimum_id(registration, minimum_id), ADR(registration), ADR(minimum_id),
                OUT(minimum_id));
}
int32_t GX_reginfo_set_minimum_id64(GX_REGINFO* registration, uint64_t minimum_id) {
  return TRACED(set_minimum_id(registration, minimum_id), ADR(registration), IN(minimum_id));
}
int32_t GX_reginfo_set_minimum_id(GX_REGINFO* registration, uint32_t minimum_id) {
  return TRACED(set_minimum_id(registration, minimum_id), ADR(registration), IN(minimum_id));
}

int32_t GX_reginfo_get_application_id(const GX_REGINFO* registration, int32_t* application_id,
                                      int32_t* flag_a, int32_t* flag_b) {
  return TRACED(get_application(registration, application_id, flag_a, flag_b), ADR(registration),
                OUT(application_id), OUT(flag_a), OUT(flag_b));
}
int32_t GX_reginfo_set_application_id(GX_REGINFO* registration, int32_t application_id,
                                      int32_t flag_a, int32_t flag_b) {
  return TRACED(set_application(registration, application_id, flag_a, flag_b), ADR(registration),
                IN(application_id), IN(flag_a), IN(flag_b));
}

KOB_GET_TEXT(GX_reginfo_get_creation_keyword, GX_REGINFO, registration, config_keyword, 32,
             record::get(registration, &GX_REGINFO::config_keyword, config_keyword))
KOB_GET_TEXT(GX_reginfo_get_description, GX_REGINFO, registration, description, 65,
             record::get(registration, &GX_REGINFO::description, description))
KOB_GET_TEXT(GX_reginfo_get_mv_view_name, GX_REGINFO, registration, mv_view_name, 160,
             record::get(registration, &GX_REGINFO::imv_view_name, mv_view_name))
KOB_GET_TEXT(GX_reginfo_get_table_name, GX_REGINFO, registration, table_name, 420,
             get_table_name(registration, table_name))

KOB_SET_TEXT(GX_reginfo_set_creation_keyword, GX_REGINFO, registration, config_keyword,
             set_keyword(registration, config_keyword))
KOB_SET_TEXT(GX_reginfo_set_description, GX_REGINFO, registration, description,
             record::set(registration, &GX_REGINFO::description, description))
KOB_SET_TEXT(GX_reginfo_set_table_name, GX_REGINFO, registration, table_name,
             set_table_name(registration, table_name))

int32_t GX_reginfo_get_rowid_columnW(const GX_REGINFO* registration, WChar* rowid_column,
                                     int32_t* type) {
  return TRACED(get_rowid_column(registration, rowid_column, type), ADR(registration),
                OUT(rowid_column), OUT(type));
}
int32_t GX_reginfo_get_rowid_column(const GX_REGINFO* registration, char* rowid_column,
                                    int32_t* type) {
  return get_narrow<129>(rowid_column, [&](WChar* wide) {
    return GX_reginfo_get_rowid_columnW(registration, wide, type);
  });
}
int32_t GX_reginfo_set_rowid_columnW(GX_REGINFO* registration, const WChar* rowid_column,
                                     int32_t type) {
  return TRACED(set_rowid_column(registration, rowid_column, type), ADR(registration),
                IN(rowid_column), IN(type));
}
int32_t GX_reginfo_set_rowid_column(GX_REGINFO* registration, const char* rowid_column,
                                    int32_t type) {
  return call_wide(GX_reginfo_set_rowid_columnW, registration, NarrowText{rowid_column}, type);
}
