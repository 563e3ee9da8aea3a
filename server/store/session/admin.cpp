// What clients ask of a server's configuration, users and locks. There is no instance behind a
// file: a session tells its own settings, and refuses to change what it does not have.
#include "server/store/session/admin.h"

#include <sys/utsname.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/protocol/instance_record.h"
#include "base/protocol/release_record.h"
#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/text.h"
#include "own/session/release.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/commands.h"

namespace kob::store {
namespace {

// The session keeps how much its client's streams gather. Each of these is also a parameter.
struct SharedSize {
  int32_t GX_SERVERINFO::*parameter;
  int place;
};
constexpr SharedSize kSharedSizes[] = {
    {&GX_SERVERINFO::min_net_block_size, 0}, {&GX_SERVERINFO::max_net_block_size, 1},
    {&GX_SERVERINFO::min_net_obj_count, 2},  {&GX_SERVERINFO::max_array_size, 3},
    {&GX_SERVERINFO::attr_buf_size, 4},      {&GX_SERVERINFO::shape_points_buf_size, 5},
    {&GX_SERVERINFO::stream_pool_size, 8},
};

// The numbers of a record, which lie before and behind its texts.
bool same_parameters(const GX_SERVERINFO& a, const GX_SERVERINFO& b) {
  constexpr size_t kFirst = offsetof(GX_SERVERINFO, log_path);
  constexpr size_t kSecond = offsetof(GX_SERVERINFO, layer_autolocking);
  constexpr size_t kEnd = offsetof(GX_SERVERINFO, reserved3936);
  const auto* left = reinterpret_cast<const char*>(&a);
  const auto* right = reinterpret_cast<const char*>(&b);
  return memcmp(left, right, kFirst) == 0 &&
         memcmp(left + kSecond, right + kSecond, kEnd - kSecond) == 0 &&
         view(a.tmp_path) == view(b.tmp_path);
}

const WChar* temporary_folder() {
  for (const WChar* name : {u"KOBTMP", kFolderVariable, u"TMPDIR"}) {
    const WChar* folder = GXS_getenvW(name);
    if (folder && *folder) return folder;
  }
  return u"/tmp";
}

void describe_system(GX_SERVERINFO* info) {
  utsname system{};
  uname(&system);
  const auto put_ascii = [](std::span<WChar> field, std::string_view text) {
    put(field, std::u16string(text.begin(), text.end()));
  };
  put_ascii(info->os_name, system.sysname);
  put_ascii(info->os_version, system.release);
  put(info->dbms_version, dbms_version());
}

// What holds for the session. A limit of 0 is one that nobody has set.
GX_SERVERINFO configuration_of(const Session& s) {
  GX_SERVERINFO info{};
  info.max_blob_size = -1;
  info.raster_buf_size = kRasterBufferSize;
  info.status = 1;
  info.auto_commit_freq = s.settings.autocommit;
  for (const SharedSize& size : kSharedSizes)
    info.*size.parameter = s.settings.stream_spec[size.place];
  info.instance_read_only = s.database.is_read_only();
  info.default_precision = 64;
  info.int64_types = 1;  // there is no file without them
  info.client_count = 1;
  info.dbms_id = kDbms;
  info.trim_locking_type = GX_TRIM_LOCKING_NONE;
  info.tlm_interval = -1;
  put(info.tmp_path, temporary_folder());
  describe_system(&info);
  return info;
}

GX_SERVERINFO read_configuration(Session& s) {
  GX_SERVERINFO info{};
  s.pass(CH_read_serverInfo, &info);
  return info;
}
void write(Session& s, const GX_SERVERINFO& info) {
  s.pass(CH_write_serverInfo, &info);
}

// Takes over what the session has. False, and nothing is changed, when something else is to change
// that it has not.
bool take(Session& s, const GX_SERVERINFO& wanted) {
  GX_SERVERINFO possible = configuration_of(s);
  possible.auto_commit_freq = wanted.auto_commit_freq;
  if (wanted.int64_types) possible.int64_types = wanted.int64_types;  // any number but 0 is on
  for (const SharedSize& size : kSharedSizes) possible.*size.parameter = wanted.*size.parameter;
  if (!same_parameters(possible, wanted)) return false;
  s.settings.autocommit = wanted.auto_commit_freq;
  for (const SharedSize& size : kSharedSizes)
    s.settings.stream_spec[size.place] = wanted.*size.parameter;
  return true;
}

}  // namespace

void get_configuration(Session& s) {
  s.answer(GXE_SUCCESS);
  write(s, configuration_of(s));
}
void get_session_configuration(Session& s) {
  write(s, configuration_of(s));
}

void alter_configuration(Session& s) {
  const GX_SERVERINFO wanted = read_configuration(s);
  if (s.database.is_read_only()) return s.answer(GXE_READ_ONLY);
  if (same_parameters(configuration_of(s), wanted)) return s.answer(GXE_SUCCESS);
  s.answer(GXE_DBMS_UNSUPPORTED);
  s.write(u"");
  s.write(u"There are sessions only, and no instance that could be configured.");
  s.write(int32_t{0});
}
void alter_session_configuration(Session& s) {
  const GX_SERVERINFO wanted = read_configuration(s);
  s.answer(take(s, wanted) ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED);
}

// --- Who is there, and what they do ---

namespace {

int32_t locks_of(const std::vector<Lock>& locks, int32_t session) {
  return static_cast<int32_t>(std::ranges::count(locks, session, &Lock::session));
}

}  // namespace

void list_users(Session& s) {
  s.answer_list(CH_write_gx_instance_user_list, s.presence.everybody());
}

void list_statistics(Session& s) {
  std::vector<GX_INSTANCE_STATS> all = s.activity.all_of_store();
  std::vector<Lock> locks;
  for (const LockKind kind : {LockKind::kTable, LockKind::kRow, LockKind::kLayer,
                              LockKind::kVersion, LockKind::kState, LockKind::kObject})
    s.locks.list(kind, nullptr, &locks);
  for (GX_INSTANCE_STATS& statistics : all) statistics.locks = locks_of(locks, statistics.pid);
  s.answer_list(CH_write_gx_instance_statistics_lock_list, all);
}

void get_status(Session& s) {
  const GX_INSTANCE_STATUS status{
      server_release(), static_cast<int32_t>(s.presence.everybody().size()), GX_INSTANCE_ACCEPTING};
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_gx_instance_status, &status);
}

// Whoever may read the file can open it, and nobody can be kept from it.
int32_t control_instance(Session&, int32_t mode) {
  return mode == GX_INSTANCE_ACCEPTING ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}

// The store itself. When it was made is not known.
void list_instances(Session& s) {
  GX_INSTANCEINFO instance{};
  put(instance.name, u"main");
  put(instance.owner, u"main");
  put(instance.database, u"main");
  instance.status = 1;
  s.answer_list(CH_write_instance_list, std::vector{instance});
}

const Commands kCommands = {
    {Command::DIZovaExport, refuse<Text>},
    {Command::TableSvrConfigGetInfo, served<get_configuration>},
    {Command::TableSvrConfigAlter, served<alter_configuration>},
    {Command::SessionSvrConfigGetInfo, served<get_session_configuration>},
    {Command::SessionSvrConfigAlter, served<alter_session_configuration>},
    {Command::GetAllUserStatistics, served<list_statistics>},
    {Command::GetAllUsersList, served<list_users>},
    {Command::GetInstanceStatus, served<get_status>},
    {Command::InstanceControl, served<control_instance>},
    {Command::InstanceGetList, served<list_instances>},
};

}  // namespace kob::store

void GXS_get_release(GX_RELEASE* release) {
  *release = kob::store::server_release();
}
