#include "base/protocol/release_record.h"

using namespace kob;

// --- Releases -----------------------------------------------------------------------------------

namespace {

struct Release83 {
  int32_t major, minor, bug;
  char desc[96];
  int32_t release;
};
GX_RECORD_SIZE(Release83, 112);

struct Release30 {
  int32_t major, minor, bug;
  char desc[64];
  int32_t release;
};
GX_RECORD_SIZE(Release30, 80);

template <class Convert, class Block>
void convert(Convert& c, GX_RELEASE& r, Block& b) {
  c(r.major, b.major);
  c(r.minor, b.minor);
  c(r.bug, b.bug);
  c.plain(r.desc, b.desc);
  c(r.release, b.release);
}

// Up to major release 3 the description is an array of 64 characters, later a string.
template <size_t N>
void code_description(XdrFields& f, GX_RELEASE& r, char (&text)[N]) {
  if (r.major < 4) {
    for (int i = 0; i < 64; ++i) {
      int32_t character = static_cast<signed char>(text[i]);
      f(character);
      text[i] = static_cast<char>(character);
    }
    return;
  }
  uint32_t length = static_cast<uint32_t>(strlen(text));
  f(length);
  if (length >= N) return f.fail(GXE_FAILED);
  f.bytes(text, length);
}

struct ReleaseRecord {
  using Record = GX_RELEASE;
  static constexpr Item kItem = Item::kRelease;
  // Old peers post the block of 3.0 for the one of 8.3; over XDR there is no such layout.
  enum Layout { kNow, k83, k30, k83OldPeer };

  static void fields(XdrFields& f, Record& r, Layout layout) {
    const bool is_83 = layout == k83 || layout == k83OldPeer;
    const size_t longest = is_83 ? 96 : 64;
    f.each(r.major, r.minor, r.bug);
    if (!f.ok()) return;
    char text[97] = {};
    if (!f.reading()) {
      const TextView desc = view(r.desc);
      if (r.major >= 4 && desc.size() > longest) return f.fail(GXE_FAILED);
      std::copy_n(desc.begin(), std::min(desc.size(), longest), text);
    }
    code_description(f, r, text);
    if (f.reading() && f.ok()) {
      const size_t length = strlen(text);
      if (length > longest || length >= std::size(r.desc)) return f.fail(GXE_FAILED);
      *std::copy_n(reinterpret_cast<unsigned char*>(text), length, r.desc) = 0;
    }
    if (r.major >= 4 && !is_83) f(r.extension);
    f(r.release);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    if (layout == k83) return blocks.template as<Release83>(r);
    blocks.template as<Release30>(r);
  }
  using Count = int32_t;
};

}  // namespace

int32_t CH_write_release(CHANLSYS* channel, const GX_RELEASE* record) {
  return wire::write<ReleaseRecord>(channel, record, ReleaseRecord::kNow);
}
int32_t CH_read_release(CHANLSYS* channel, GX_RELEASE* record) {
  return wire::read<ReleaseRecord>(
      channel, record, channel->old_protocol ? ReleaseRecord::k30 : ReleaseRecord::kNow);
}
int32_t CH_read_release_30(CHANLSYS* channel, GX_RELEASE* record) {
  return wire::read<ReleaseRecord>(channel, record, ReleaseRecord::k30);
}
int32_t CH_write_release_83(CHANLSYS* channel, const GX_RELEASE* record) {
  return wire::write<ReleaseRecord>(channel, record, ReleaseRecord::k83);
}
int32_t CH_read_release_83(CHANLSYS* channel, GX_RELEASE* record) {
  return wire::read<ReleaseRecord>(
      channel, record, channel->old_protocol ? ReleaseRecord::k83OldPeer : ReleaseRecord::k83);
}

KOB_DEFINE_XDR_RECORD(release, ReleaseRecord, ReleaseRecord::kNow)
KOB_DEFINE_XDR_RECORD(release_83, ReleaseRecord, ReleaseRecord::k83)
KOB_DEFINE_CODER(xdr_RELEASE, ReleaseRecord, ReleaseRecord::kNow)
KOB_DEFINE_CODER(xdr_RELEASE_83, ReleaseRecord, ReleaseRecord::k83)

// --- Server information -------------------------------------------------------------------------

namespace {

// The fields at the end came with two releases, which both lines of numbers have; what lies between
// them is a line of its own without those fields.
struct Tail {
  bool trim_locking_type, max_grids_per_feat;
};
Tail tail_of(int32_t release) {
  return {release > 89103 && !(release >= 90000 && release <= 92007),
          release > 89104 && !(release >= 90000 && release <= 92008)};
}
constexpr int32_t kFirstFullRelease = 89002;
constexpr int32_t kDefaultGridsPerFeat = 8000;

template <class Fields>
void code(Fields& f, GX_SERVERINFO& r, Tail tail) {
  f.each(r.max_connections, r.child_timeout, r.min_net_block_size, r.max_net_block_size,
         r.min_net_obj_count, r.max_blob_size, r.max_mem_blob, r.auto_commit_freq, r.max_init_feats,
         r.max_distinct);
  f.flag(r.layer_autolocking);
  f.each(r.stream_pool_size, r.shape_points_buf_size, r.attr_buf_size, r.raster_buf_size,
         r.max_array_size, r.max_array_bytes, r.max_time_diff, r.status);
  f.flag(r.state_caching);
  f.flag(r.tcp_keepalive);
  f.flag(r.instance_read_only);
  f.each(r.default_precision, r.tlm_interval, r.logfile_pool_size, r.min_standalone_logs,
         r.max_standalone_logs);
  f.flag(r.allow_session_logfile);
  f.flag(r.hold_log_pool_tables);
  f.flag(r.state_autolocking);
  f.each(r.log_path, r.tmp_path, r.home_path);
  f.each(r.client_count, r.dbms_id, r.dbms_properties);
  f.each(r.dbms_version, r.os_name, r.os_version);
  f.flag(r.int64_types);
  f.each(r.large_id_block, r.small_id_block, r.errlog_mode, r.procstats);
  f.flag(r.precision10);
  f.flag(r.detect_8x_null_shape);
  f.flag(r.disable_auto_reg);
  f.flag(r.disable_dc);
  if (tail.trim_locking_type) f(r.trim_locking_type);
  if (tail.max_grids_per_feat) f(r.max_grids_per_feat);
}

void set_absent(GX_SERVERINFO& r, Tail tail) {
  if (!tail.trim_locking_type) r.trim_locking_type = GX_TRIM_LOCKING_NONE;
  if (!tail.max_grids_per_feat) r.max_grids_per_feat = kDefaultGridsPerFeat;
}

void code_old(XdrFields& f, GX_SERVERINFO& r) {
  f.each(r.max_connections, r.child_timeout, r.min_net_block_size, r.max_net_block_size,
         r.min_net_obj_count, r.max_blob_size, r.max_mem_blob, r.auto_commit_freq, r.max_init_feats,
         r.max_distinct, r.reserved68, r.stream_pool_size, r.shape_points_buf_size, r.attr_buf_size,
         r.raster_buf_size, r.max_array_size, r.max_array_bytes, r.max_time_diff, r.status,
         r.default_precision, r.tlm_interval);
  f.each(r.log_path, r.tmp_path, r.home_path);
}

// The numbers at the beginning of the record as they lie there, then the paths.
struct OldServerInfo {
  int32_t numbers[38];
  char log_path[512], tmp_path[512], home_path[512];
};
GX_RECORD_SIZE(OldServerInfo, 1688);
static_assert(offsetof(GX_SERVERINFO, log_path) == sizeof OldServerInfo::numbers);

void copy_numbers(wire::ToBlock&, GX_SERVERINFO& r, OldServerInfo& b) {
  memcpy(b.numbers, &r, sizeof b.numbers);
}
void copy_numbers(wire::FromBlock&, GX_SERVERINFO& r, OldServerInfo& b) {
  memcpy(static_cast<void*>(&r), b.numbers, sizeof b.numbers);
}
template <class Convert>
void convert(Convert& c, GX_SERVERINFO& r, OldServerInfo& b) {
  copy_numbers(c, r, b);
  c(r.log_path, b.log_path);
  c(r.tmp_path, b.tmp_path);
  c(r.home_path, b.home_path);
}

GX_SERVERINFO& writable(const GX_SERVERINFO* record) {
  return const_cast<GX_SERVERINFO&>(*record);
}

int32_t write_server_info(XDR* xdr, const GX_SERVERINFO* record, Tail tail) {
  return write_xdr(xdr, [&](XdrFields& f) { code(f, writable(record), tail); });
}
int32_t read_server_info(XDR* xdr, GX_SERVERINFO* record, Tail tail) {
  return read_xdr(xdr, [&](XdrFields& f) { code(f, *record, tail); });
}

}  // namespace

int32_t XDR_write_serverInfo(XDR* xdr, const GX_SERVERINFO* record) {
  return write_server_info(xdr, record, tail_of(stream_of(xdr)->release));
}
int32_t XDR_read_serverInfo(XDR* xdr, GX_SERVERINFO* record) {
  const Tail tail = tail_of(stream_of(xdr)->release);
  const int32_t status = read_server_info(xdr, record, tail);
  if (status == GXE_SUCCESS) set_absent(*record, tail);
  return status;
}

int32_t XDR_write_serverInfo_TechPrv(XDR* xdr, const GX_SERVERINFO* record) {
  return write_xdr(xdr, [&](XdrFields& f) { code_old(f, writable(record)); });
}
int32_t XDR_read_serverInfo_TechPrv(XDR* xdr, GX_SERVERINFO* record) {
  const int32_t status = read_xdr(xdr, [&](XdrFields& f) { code_old(f, *record); });
  if (status == GXE_SUCCESS) record->trim_locking_type = GX_TRIM_LOCKING_NONE;
  return status;
}

int32_t XDR_write_serverInfo_ByRelease(XDR* xdr, const GX_SERVERINFO* record, int32_t release) {
  const bool both = tail_of(release).trim_locking_type;
  return write_server_info(xdr, record, {both, both});
}
int32_t XDR_read_serverInfo_ByRelease(XDR* xdr, GX_SERVERINFO* record, int32_t release) {
  const bool both = tail_of(release).trim_locking_type;
  const int32_t status = read_server_info(xdr, record, {both, both});
  if (status == GXE_SUCCESS && !both) record->trim_locking_type = GX_TRIM_LOCKING_NONE;
  return status;
}

int32_t CH_write_serverInfo_TechPrv(CHANLSYS* channel, const GX_SERVERINFO* record) {
  show_write(channel, Item::kServerInfo, record);
  return on_transport(
      channel, [&](XDR* xdr) { return XDR_write_serverInfo_TechPrv(xdr, record); },
      [&](CMEM_END& end) {
        wire::WriteBlocks blocks(end);
        blocks.as<OldServerInfo>(writable(record));
        return blocks.status();
      });
}
int32_t CH_read_serverInfo_TechPrv(CHANLSYS* channel, GX_SERVERINFO* record) {
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return XDR_read_serverInfo_TechPrv(xdr, record); },
      [&](CMEM_END& end) {
        wire::ReadBlocks blocks(end);
        blocks.as<OldServerInfo>(*record);
        if (blocks.status() == GXE_SUCCESS) record->trim_locking_type = GX_TRIM_LOCKING_NONE;
        return blocks.status();
      });
  show_read(channel, status, Item::kServerInfo, record);
  return status;
}

int32_t CH_write_serverInfo(CHANLSYS* channel, const GX_SERVERINFO* record) {
  if (channel->release < kFirstFullRelease) return CH_write_serverInfo_TechPrv(channel, record);
  show_write(channel, Item::kServerInfo, record);
  return on_transport(
      channel, [&](XDR* xdr) { return XDR_write_serverInfo(xdr, record); },
      [&](CMEM_END& end) {
        return wire::write_posts(
            end, [&](Posts& f) { code(f, writable(record), tail_of(channel->release)); });
      });
}
int32_t CH_read_serverInfo(CHANLSYS* channel, GX_SERVERINFO* record) {
  if (channel->release < kFirstFullRelease) return CH_read_serverInfo_TechPrv(channel, record);
  const Tail tail = tail_of(channel->release);
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return XDR_read_serverInfo(xdr, record); },
      [&](CMEM_END& end) {
        return wire::read_posts(end, [&](Posts& f) { code(f, *record, tail); });
      });
  if (status == GXE_SUCCESS) set_absent(*record, tail);
  show_read(channel, status, Item::kServerInfo, record);
  return status;
}
