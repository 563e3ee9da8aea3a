/*
 * Carries lock records between peers, either field by field over XDR or as blocks of memory. A
 * struct for each kind of lock names its record and item and offers both ways, fields() and
 * blocks(). layout_of() asks the channel which layout the peer understands; for the 91 layout, a
 * convert() overload pairs the members of the record with those of the old block. The macros at
 * the end turn these structs into the functions that callers use.
 */
#include "base/protocol/lock_record.h"

using namespace kob;

namespace {

enum LockLayout { kNow, k91 };
LockLayout layout_of(const CHANLSYS* channel) {
  return speaks(channel, kScsuTexts) ? kNow : k91;
}

// The memory image is the wire format, padding included: owner ends at 137, so object_id starts at
// 140, and two bytes behind lock_mode at 152 round the size up to 156.
struct ObjectLock91 {
  char tag[4];
  int32_t server_id;
  char owner[129];
  int32_t object_id, object_type, application_id;
  int16_t lock_mode;
};
GX_RECORD_SIZE(ObjectLock91, 156);

template <class Convert>
void convert(Convert& c, GX_OBJECTLOCKINFO& r, ObjectLock91& b) {
  c.tag(r.tag, b.tag);
  c(r.server_id, b.server_id);
  c(r.owner, b.owner);
  c(r.object_id, b.object_id);
  c(r.object_type, b.object_type);
  c(r.application_id, b.application_id);
  c(r.lock_mode, b.lock_mode);
}

struct ObjectLock {
  using Record = GX_OBJECTLOCKINFO;
  using Count = int32_t;
  using Layout = LockLayout;
  static constexpr Item kItem = Item::kObjectLockList, kList = kItem;

  // The layout plays no part here: over XDR the same members travel in the same order for old and
  // new peers.
  static void fields(XdrFields& f, Record& r, Layout) {
    f.each(r.server_id, r.owner, r.object_id, r.object_type, r.application_id, r.lock_mode);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<ObjectLock91>(r);
  }
};

// Tables and versions have the same record.
struct UserLock91 {
  char username[133];
  int32_t lock_type;
};
GX_RECORD_SIZE(UserLock91, 140);

struct LayerLocks91 {
  char username[133];
  int32_t lock_type;
  GX_ENVELOPE envelope;
};
GX_RECORD_SIZE(LayerLocks91, 176);

// Serves table, version and layer locks. For an ObjectLock91 the overload above is chosen, as it
// is more specialised. The envelope is copied only if the block has one, which lets UserLock91
// share this code.
template <class Convert, class Record, class Block>
void convert(Convert& c, Record& r, Block& b) {
  c(r.username, b.username);
  c(r.lock_type, b.lock_type);
  if constexpr (requires { b.envelope; }) c(r.envelope, b.envelope);
}

template <class Lock, class Block, Item item>
struct UserLock {
  using Record = Lock;
  using Count = int32_t;
  using Layout = LockLayout;
  static constexpr Item kItem = item, kList = item;

  static void fields(XdrFields& f, Record& r, Layout) {
    f(r.username, 36);
    f(r.lock_type);
    if constexpr (requires { r.envelope; }) f(r.envelope);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<Block>(r);
  }
};
using TableLock = UserLock<GX_TABLE_LOCK, UserLock91, Item::kGxTableLockList>;
using VersionLock = UserLock<GX_VERSION_LOCK, UserLock91, Item::kGxVersionLockList>;
using LayerLocks = UserLock<GX_LAYER_LOCKS, LayerLocks91, Item::kGxLayerLocksList>;

}  // namespace

// The layout argument is an expression on the channel of the generated function. The _91 functions
// pass k91 instead, whatever the peer speaks.
KOB_DEFINE_RECORD(object_lock, ObjectLock, layout_of(channel))
KOB_DEFINE_LIST(object_lock, ObjectLock, int32_t, layout_of(channel))
KOB_DEFINE_RECORD(object_lock_91, ObjectLock, k91)
KOB_DEFINE_LIST_91(object_lock, ObjectLock, int32_t, k91)
KOB_DEFINE_XDR_RECORD(object_lock, ObjectLock, kNow)
KOB_DEFINE_XDR_LIST(object_lock, ObjectLock, int32_t, kNow)
KOB_DEFINE_CODER(xdr_GX_OBJECT_LOCK, ObjectLock, kNow)

KOB_DEFINE_LIST(gx_table_lock, TableLock, int32_t, layout_of(channel))
KOB_DEFINE_LIST_91(gx_table_lock, TableLock, int32_t, k91)
KOB_DEFINE_CODER(xdr_GX_TABLE_LOCK, TableLock, kNow)

KOB_DEFINE_LIST(gx_version_lock, VersionLock, int32_t, layout_of(channel))
KOB_DEFINE_CODER(xdr_GX_VERSION_LOCK, VersionLock, kNow)

KOB_DEFINE_LIST(gx_layer_locks, LayerLocks, int32_t, layout_of(channel))
KOB_DEFINE_LIST_91(gx_layer_locks, LayerLocks, int32_t, k91)
KOB_DEFINE_XDR_LIST(gx_layer_locks, LayerLocks, int32_t, kNow)
KOB_DEFINE_CODER(xdr_GX_LAYER_LOCKS, LayerLocks, kNow)
