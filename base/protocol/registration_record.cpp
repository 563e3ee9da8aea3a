#include "base/protocol/registration_record.h"

using namespace kob;
using wire::Registration102;
using wire::Registration91;

// --- Tables -------------------------------------------------------------------------------------

void kob::wire::registration(XdrFields& f, GX_REGINFO& r, bool old) {
  f.each(r.reg_id, r.database, r.table_name, r.owner);
  f(r.rowid_column, 128);
  f.each(r.description, r.config_keyword);
  if (old) {
    f.low(r.object_flags);
  } else {
    f(r.object_flags);
  }
  f.each(r.registration_date, r.privileges);
  if (old) {
    f.low(r.minimum_id);
  } else {
    f(r.minimum_id);
  }
  f(r.imv_view_name);
}

namespace kob::wire {

template <class Convert>
static void convert(Convert& c, GX_REGINFO& r, Registration102& b) {
  c.out(r.tag, b.tag);
  convert_registration(c, r, b);
}
template <class Convert>
static void convert(Convert& c, GX_REGINFO& r, Registration91& b) {
  c.tag(r.tag, b.tag);
  convert_registration(c, r, b);
}

}  // namespace kob::wire

namespace {

struct Registration {
  using Record = GX_REGINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kRegistration, kList = Item::kRegistrationList;

  enum Layout { kNow, k102, k91 };
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, k64BitIds) ? kNow : speaks(channel, kScsuTexts) ? k102 : k91;
  }
  static void fields(XdrFields& f, Record& r, Layout layout) {
    wire::registration(f, r, layout != kNow);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    if (layout == k102) return blocks.template as<Registration102>(r);
    blocks.template as<Registration91>(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(registration, Registration, Registration::layout(channel))
KOB_DEFINE_LIST(registration, Registration, uint32_t, Registration::layout(channel))
KOB_DEFINE_RECORD(registration_91, Registration, Registration::k91)
KOB_DEFINE_LIST_91(registration, Registration, uint32_t, Registration::k91)
KOB_DEFINE_XDR_RECORD(registration, Registration, Registration::kNow)
KOB_DEFINE_XDR_LIST(registration, Registration, uint32_t, Registration::kNow)
KOB_DEFINE_CODER(xdr_REGISTRATION, Registration, Registration::kNow)

// --- Columns ------------------------------------------------------------------------------------

namespace {

struct RegisteredColumn91 {
  char tag[4];
  char database[129], owner[129], table_name[160], column_name[32];
  int32_t kob_type, size, decimal_digits;
  int32_t flags;
  int32_t object_id;
  char description[65];
};
GX_RECORD_SIZE(RegisteredColumn91, 544);
GX_FIELD_AT(RegisteredColumn91, kob_type, 456);

template <class Convert>
void convert(Convert& c, GX_COLUMNINFO& r, RegisteredColumn91& b) {
  c.tag(r.tag, b.tag);
  c(r.database, b.database);
  c(r.owner, b.owner);
  c(r.table_name, b.table_name);
  c(r.column_name, b.column_name);
  c(r.kob_type, b.kob_type);
  c(r.size, b.size);
  c(r.decimal_digits, b.decimal_digits);
  c(r.flags, b.flags);
  c(r.object_id, b.object_id);
  c(r.description, b.description);
}

struct RegisteredColumn {
  using Record = GX_COLUMNINFO;
  using Count = int16_t;
  static constexpr Item kItem = Item::kRegisteredColumn, kList = Item::kRegisteredColumnList;

  enum Layout { kNow, k91 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, kScsuTexts) ? kNow : k91; }

  static void fields(XdrFields& f, Record& r, Layout) {
    f.each(r.database, r.owner, r.table_name);
    f(r.column_name, 128);
    f.each(r.kob_type, r.size, r.decimal_digits, r.flags, r.object_id, r.description);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<RegisteredColumn91>(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(registered_column, RegisteredColumn, RegisteredColumn::layout(channel))
KOB_DEFINE_LIST(registered_column, RegisteredColumn, int16_t, RegisteredColumn::layout(channel))
KOB_DEFINE_RECORD(registered_column_91, RegisteredColumn, RegisteredColumn::k91)
KOB_DEFINE_LIST_91(registered_column, RegisteredColumn, int16_t, RegisteredColumn::k91)
KOB_DEFINE_XDR_RECORD(registered_column, RegisteredColumn, RegisteredColumn::kNow)
KOB_DEFINE_XDR_LIST(registered_column, RegisteredColumn, int16_t, RegisteredColumn::kNow)
KOB_DEFINE_CODER(xdr_REGISTERED_COLUMN, RegisteredColumn, RegisteredColumn::kNow)
