/*
 * Carries the status, user, lock, statistics and configuration records of an instance between
 * peers, over XDR or within a process. A descriptor struct per record lists its layouts, with
 * `fields` for the order over XDR and, except for Config, `blocks` for the form in memory; the
 * macros are given a descriptor and a layout for the functions they define. Older forms in memory
 * are structs of their own, filled or read by a `convert` that serves both directions. The layout
 * is either fixed in the definition or asked from `layout(channel)`.
 */
#include "base/protocol/instance_record.h"

#include "base/protocol/release_record.h"

using namespace kob;

// --- Status -------------------------------------------------------------------------------------

namespace {

// The sizes are part of the exchange with older peers: 12 + 96 + 8 + 8 bytes make 124, without
// padding.
struct Status91 {
  int32_t major, minor, bug;
  char desc[96];
  int32_t release, extension;
  int32_t connections, system_mode;
};
GX_RECORD_SIZE(Status91, 124);

// The type of `c` decides the direction, so one list of pairs both fills the block and reads it. A
// pair left out would be lost both ways.
template <class Convert>
void convert(Convert& c, GX_INSTANCE_STATUS& r, Status91& b) {
  c(r.version.major, b.major);
  c(r.version.minor, b.minor);
  c(r.version.bug, b.bug);
  c.plain(r.version.desc, b.desc);
  c(r.version.release, b.release);
  c(r.version.extension, b.extension);
  c(r.connections, b.connections);
  c(r.system_mode, b.system_mode);
}

struct Status {
  using Record = GX_INSTANCE_STATUS;
  using Count = int32_t;
  static constexpr Item kItem = Item::kGxInstanceStatus;

  // Over XDR only k83 differs, by its form of the release; within a process only kNow does, as the
  // other two would use Status91. `layout` never gives k83, which is named by the functions for
  // that release.
  enum Layout { kNow, k91, k83 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, kScsuTexts) ? kNow : k91; }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    // The release coders work on the stream itself, so an earlier failure has to be caught here
    // before they touch it.
    if (f.ok())
      f.check(layout == k83 ? xdr_RELEASE_83(f.xdr(), &r.version)
                            : xdr_RELEASE(f.xdr(), &r.version));
    f.each(r.connections, r.system_mode);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<Status91>(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(gx_instance_status, Status, Status::layout(channel))
KOB_DEFINE_RECORD(gx_instance_status_91, Status, Status::k91)
KOB_DEFINE_XDR_RECORD(gx_instance_status, Status, Status::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_status_83, Status, Status::k83)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_STATUS, Status, Status::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_STATUS_83, Status, Status::k83)

// --- Users --------------------------------------------------------------------------------------

namespace {

// 12 bytes of numbers and 130 + 1025 + 131 characters of two bytes each make 2584. Unlike the two
// older forms it has room for a long node name.
struct User93 {
  int32_t server_id, start_time, xdr_needed;
  WChar system_name[130], node_name[1025], user_name[131];
};
GX_RECORD_SIZE(User93, 2584);

// Three names of 130 two-byte characters: 12 + 780 = 792.
struct User92 {
  int32_t server_id, start_time, xdr_needed;
  WChar system_name[130], node_name[130], user_name[130];
};
GX_RECORD_SIZE(User92, 792);

// The same names in single bytes come to 402, which alignment to the numbers rounds up to 404.
struct User91 {
  int32_t server_id, start_time, xdr_needed;
  char system_name[130], node_name[130], user_name[130];
};
GX_RECORD_SIZE(User91, 404);

template <class Convert, class Block>
void convert(Convert& c, GX_INSTANCE_USER& r, Block& b) {
  c(r.server_id, b.server_id);
  c(r.start_time, b.start_time);
  c(r.xdr_needed, b.xdr_needed);
  c(r.system_name, b.system_name);
  c(r.node_name, b.node_name);
  c(r.user_name, b.user_name);
  // None of the older blocks has these two fields, and -1 marks them as unknown. This is done only
  // when reading, since a writer must leave the caller's record alone.
  if (Convert::kReading) r.server_process_id = r.direct_connect = -1;
}

struct User {
  using Record = GX_INSTANCE_USER;
  using Count = int32_t;
  static constexpr Item kItem = Item::kGxInstanceUserList, kList = kItem;

  enum Layout { kNow, k93, k92, k91 };
  static Layout layout(const CHANLSYS* channel) {
    const int32_t release = channel->release;
    // Comes before any look at the number: a peer without these texts can only take the
    // single-byte form.
    if (!speaks(channel, kScsuTexts)) return k91;
    // The numbers do not rise with the abilities: 89302 has the newest form, 90000 to 94002 do
    // not, and 94003 has it again. Those left over are split by the test below, which also looks
    // at the side.
    if (release > 89301 && !(release >= 90000 && release <= 94002)) return kNow;
    return Since{93002, 89202}.reached(channel->side, release) ? k93 : k92;
  }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.server_id, r.start_time, r.xdr_needed, r.system_name);
    // Only a writer shortens the name. A reader takes what comes, whichever layout the peer used.
    if (!f.reading() && (layout == k92 || layout == k91)) {
      // A name of up to 32 characters goes whole, a longer one loses its end without an error.
      if (f.ok()) f.write_text(view(r.node_name).substr(0, kOldNodeName));
    } else {
      f(r.node_name);
    }
    f(r.user_name);
    if (layout == kNow) {
      // These two stand at the end, so the older layouts are the same sequence stopped earlier.
      f.each(r.server_process_id, r.direct_connect);
    } else if (f.reading()) {
      // XDR does not pass through `convert`, so the mark for unknown values has to be set here
      // too.
      r.server_process_id = r.direct_connect = -1;
    }
  }
  // Writing has an overload of its own because k92 needs a check and a cut first. A user name of
  // 129 characters still fits the old field with its terminator; one of 130 is refused before
  // anything is posted.
  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    if (layout != k92) return move(blocks, r, layout);
    // The reader's field has room for a character less than ours.
    if (view(r.user_name).size() >= std::size(User92{}.user_name))
      return blocks.fail(GXE_BUFFER_TOO_SMALL);
    // The cut is made in a copy, as the record belongs to the caller. A zero at index 32 leaves 32
    // characters and does nothing to a shorter name.
    Record cut = r;
    cut.node_name[kOldNodeName] = 0;
    move(blocks, cut, layout);
  }
  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
  }

 private:
  static constexpr size_t kOldNodeName = 32;

  template <class Blocks>
  static void move(Blocks& blocks, Record& r, Layout layout) {
    // All four layouts have a case and there is no default, so a compiler that warns about
    // switches can point out a layout added later.
    switch (layout) {
      case kNow:
        return blocks.whole(r);
      case k93:
        return blocks.template as<User93>(r);
      case k92:
        return blocks.template as<User92>(r);
      case k91:
        return blocks.template as<User91>(r);
    }
  }
};

}  // namespace

KOB_DEFINE_LIST(gx_instance_user, User, int32_t, User::layout(channel))
KOB_DEFINE_LIST_91(gx_instance_user, User, int32_t, User::k91)
KOB_DEFINE_XDR_LIST(gx_instance_user, User, int32_t, User::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_user, User, User::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_user_93, User, User::k93)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_USER, User, User::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_USER_93, User, User::k93)
int32_t XDR_write_gx_instance_user_92(XDR* xdr, const GX_INSTANCE_USER* record) {
  return wire::write_xdr<User>(xdr, record, 1, false, User::k92);
}

// --- Records with one layout --------------------------------------------------------------------

namespace {

// `code` names the fields over XDR.
template <class R, Item item, auto code>
struct Plain {
  using Record = R;
  using Count = int32_t;
  static constexpr Item kItem = item, kList = item;
  // There is nothing to choose, but the shared templates and macros expect a layout from every
  // descriptor.
  enum Layout { kNow };
  static void fields(XdrFields& f, Record& r, Layout) { code(f, r); }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout) {
    // The record crosses as it lies in memory, so a change to its struct also changes what is
    // exchanged with a peer built apart.
    blocks.whole(r);
  }
};

using Instance = Plain<GX_INSTANCEINFO, Item::kInstanceList, [](XdrFields& f, GX_INSTANCEINFO& r) {
  // The order of these calls is the order over XDR, for reading and writing alike. The same holds
  // for the lists below: fields may not be reordered without breaking the exchange with peers.
  f(r.instance_id);
  f(r.owner, 129);
  f(r.name, 129);
  f(r.database, 129);
  f.each(r.status, r.creation_date);
}>;
using LayerLock =
    Plain<GX_INSTANCE_LOCK, Item::kGxInstanceLayerLockList, [](XdrFields& f, GX_INSTANCE_LOCK& r) {
      f.each(r.server_process_id, r.layer_id, r.lock_type);
    }>;
using TableLock = Plain<GX_INSTANCE_TABLE_LOCK, Item::kGxInstanceTableLockList,
                        [](XdrFields& f, GX_INSTANCE_TABLE_LOCK& r) {
                          f.each(r.server_process_id, r.registration_id, r.lock_type);
                        }>;
using VersionLock = Plain<GX_INSTANCE_VERSION_LOCK, Item::kGxInstanceVersionLockList,
                          [](XdrFields& f, GX_INSTANCE_VERSION_LOCK& r) {
                            f.each(r.server_process_id, r.version_id, r.lock_type);
                          }>;
using Stats = Plain<GX_INSTANCE_STATS, Item::kGxInstanceStatisticsLockList,
                    [](XdrFields& f, GX_INSTANCE_STATS& r) {
                      f.each(r.pid, r.reads, r.writes, r.operations, r.locks, r.partial_shapes,
                             r.buffers, r.buffered_shapes, r.buffered_kilobytes);
                    }>;

}  // namespace

KOB_DEFINE_LIST(instance, Instance, int32_t, Instance::kNow)
KOB_DEFINE_XDR_LIST(instance, Instance, int32_t, Instance::kNow)

KOB_DEFINE_LIST(gx_instance_layer_lock, LayerLock, int32_t, LayerLock::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_lock, LayerLock, LayerLock::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_LOCK, LayerLock, LayerLock::kNow)
int32_t XDR_write_gx_instance_lock_list(XDR* xdr, const GX_INSTANCE_LOCK* records, int32_t count) {
  // The two list functions differ in name, `lock_list` for writing and `layer_lock_list` for
  // reading, so they are written out where the other lists use one macro with a single name.
  return wire::write_xdr<LayerLock>(xdr, records, count, true, LayerLock::kNow);
}
int32_t XDR_read_gx_instance_layer_lock_list(XDR* xdr, GX_INSTANCE_LOCK* records, int32_t* count) {
  // The template works on a 64-bit count, so the caller's goes in through a local one. The result
  // is copied back after a failure too.
  int64_t size = *count;
  const int32_t status = wire::read_xdr<LayerLock>(xdr, records, &size, true, LayerLock::kNow);
  *count = static_cast<int32_t>(size);
  return status;
}

KOB_DEFINE_LIST(gx_instance_table_lock, TableLock, int32_t, TableLock::kNow)
KOB_DEFINE_XDR_LIST(gx_instance_table_lock, TableLock, int32_t, TableLock::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_table_lock, TableLock, TableLock::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_TABLE_LOCK, TableLock, TableLock::kNow)

KOB_DEFINE_LIST(gx_instance_version_lock, VersionLock, int32_t, VersionLock::kNow)
KOB_DEFINE_XDR_LIST(gx_instance_version_lock, VersionLock, int32_t, VersionLock::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_version_lock, VersionLock, VersionLock::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_VERSION_LOCK, VersionLock, VersionLock::kNow)

KOB_DEFINE_LIST(gx_instance_statistics_lock, Stats, int32_t, Stats::kNow)
KOB_DEFINE_XDR_LIST(gx_instance_stats_lock, Stats, int32_t, Stats::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_stats, Stats, Stats::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_STATS, Stats, Stats::kNow)

// --- Locks on states ----------------------------------------------------------------------------

namespace {

// The fields take 10 bytes, padded to 12. The state id has only 32 bits here.
struct StateLock91 {
  int32_t server_process_id, state_id;
  int16_t lock_type;
};
GX_RECORD_SIZE(StateLock91, 12);

template <class Convert>
void convert(Convert& c, GX_INSTANCE_STATE_LOCK& r, StateLock91& b) {
  c(r.server_process_id, b.server_process_id);
  c(r.state_id, b.state_id);
  c(r.lock_type, b.lock_type);
}

struct StateLock {
  using Record = GX_INSTANCE_STATE_LOCK;
  using Count = int32_t;
  static constexpr Item kItem = Item::kGxInstanceStateLockList, kList = kItem;

  enum Layout { kNow, k91 };
  // By the number alone, whatever side it comes from.
  static Layout layout(const CHANLSYS* channel) {
    const int32_t release = channel->release;
    // So 89099 gives k91 and 89100 gives kNow, while 90000 to 92003 give k91 again and 92004 gives
    // kNow. A plain comparison with one number would put the middle range on the wrong side.
    return release < 89100 || (release >= 90000 && release <= 92003) ? k91 : kNow;
  }
  static void fields(XdrFields& f, Record& r, Layout layout) {
    f(r.server_process_id);
    // The state id is the only field whose coding depends on the layout; its neighbours must keep
    // their places around it.
    if (layout == kNow) {
      f(r.state_id);
    } else {
      f.low(r.state_id);
    }
    f(r.lock_type);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<StateLock91>(r);
  }
};

}  // namespace

KOB_DEFINE_LIST(gx_instance_state_lock, StateLock, int32_t, StateLock::layout(channel))
KOB_DEFINE_LIST_91(gx_instance_state_lock, StateLock, int32_t, StateLock::k91)
KOB_DEFINE_XDR_LIST(gx_instance_state_lock, StateLock, int32_t, StateLock::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_state_lock, StateLock, StateLock::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_STATE_LOCK, StateLock, StateLock::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_STATE_LOCK_91, StateLock, StateLock::k91)
int32_t XDR_write_gx_instance_state_lock_91(XDR* xdr, const GX_INSTANCE_STATE_LOCK* record) {
  return wire::write_xdr<StateLock>(xdr, record, 1, false, StateLock::k91);
}

// --- Configuration ------------------------------------------------------------------------------

namespace {

// Travels over XDR only: it has no `blocks` and no item, which the definitions for a channel would
// need.
struct Config {
  using Record = GX_INSTANCE_CONFIG;
  // Each layout lacks more than the one before: k83 the last two fields, k801 also
  // `instance_read_only`, and k30 several more from the middle of the sequence.
  enum Layout { kNow, k83, k801, k30 };

  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.max_connections, r.max_locks);
    // What k30 lacks lies between fields it has, so the test is repeated at each gap. Gathering
    // these fields in one place would shift all that follows for the other layouts.
    if (layout != k30) f(r.reserved8);
    f.each(r.child_timeout, r.min_net_block_size, r.max_net_block_size, r.min_net_obj_count,
           r.max_mem_dissolve, r.max_blob_size, r.max_mem_blob, r.auto_commit_freq,
           r.max_init_feats, r.max_distinct, r.max_streams);
    if (layout != k30) f(r.reserved64);
    f(r.max_layers);
    if (layout != k30) f.each(r.max_registrations, r.reserved76);
    f.each(r.shape_point_buf_size, r.attribute_buf_size, r.blob_buf_size);
    if (layout != k30) f(r.reserved92);
    f.each(r.max_array_size, r.max_array_bytes, r.max_time_diff);
    f.each(r.home_path, r.log_path, r.tmp_path);
    f.each(r.dbms_id, r.client_count);
    if (layout != k30) f.each(r.reserved3184, r.state_caching, r.tcp_keepalive);
    if (layout == kNow || layout == k83) f(r.instance_read_only);
    if (layout == kNow) f(r.default_precision);
    if (layout == kNow) f.flag(r.state_autolocking);
    // Runs last and only for a reader; when writing, the caller's record stays as it is.
    if (f.reading()) set_absent(r, layout);
  }

 private:
  static void set_absent(Record& r, Layout layout) {
    // The returns make the steps add up: k83 gets only the precision, k801 also
    // `instance_read_only`, and k30 goes on to the end.
    if (layout == kNow) return;
    r.default_precision = 32;
    if (layout != k83) r.instance_read_only = 0;
    if (layout != k30) return;
    r.reserved8[0] = r.reserved8[1] = r.reserved64 = r.max_registrations = 0;
    r.reserved3184 = r.state_caching = 0;
  }
};

}  // namespace

KOB_DEFINE_XDR_RECORD(gx_instance_config, Config, Config::kNow)
KOB_DEFINE_XDR_RECORD(gx_instance_config_83, Config, Config::k83)
KOB_DEFINE_XDR_RECORD(gx_instance_config_801, Config, Config::k801)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_CONFIG, Config, Config::kNow)
KOB_DEFINE_CODER(xdr_GX_INSTANCE_CONFIG_83, Config, Config::k83)
int32_t XDR_read_gx_instance_config_30(XDR* xdr, GX_INSTANCE_CONFIG* record) {
  // The template takes the count by address, for lists as well; for a single record it is 1 and
  // the result is dropped.
  int64_t count = 1;
  return wire::read_xdr<Config>(xdr, record, &count, false, Config::k30);
}
