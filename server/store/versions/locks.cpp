// The commands on locks: of tables, their rows, layers, versions, states, and objects of
// applications. lock_store.h tells how long they last and for whom they hold.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/protocol/instance_record.h"
#include "base/protocol/lock_record.h"
#include "base/system/record_tags.h"
#include "kob/instance.h"
#include "own/tables/row_id_column.h"
#include "server/common/records.h"
#include "server/store/layers/layers.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/lock_changes.h"
#include "server/store/versions/locked_layer.h"
#include "server/store/versions/states.h"

namespace kob::store {
namespace {

// Whose modes begin with 1 for a shared lock, and whose with 0.
constexpr int32_t kExclusiveSchema = 2, kWriteLayer = 2, kExclusiveVersion = 1, kShareSchema = 1;

// The row, mode and flag may be left out where a lock is named only to free it or to list others
// like it. The area stays as Lock() has it, which lock_layer() passes for a whole layer.
Lock lock_on(LockKind kind, std::u16string_view object, int64_t row = 0, int32_t mode = 0,
             bool is_exclusive = false) {
  Lock lock;
  lock.kind = kind;
  lock.object = object;
  lock.row = row;
  lock.mode = mode;
  lock.is_exclusive = is_exclusive;
  return lock;
}

// The answer with the locks of a kind as records. `convert` gives one, or false for none.
template <class Record, class Convert>
void tell(Session& s, LockKind kind, const Lock* on,
          int32_t (*write)(CHANLSYS*, const Record*, int32_t), Convert&& convert) {
  std::vector<Lock> locks;
  // A failure is not answered here: answer_list() gets the status together with the records.
  const int32_t status = list_locks(s, kind, on, &locks);
  std::vector<Record> records;
  for (const Lock& lock : locks) {
    // Begins as zeros, so a field that `convert` doesn't set carries no stray bytes to the client.
    Record record{};
    if (convert(lock, &record)) records.push_back(record);
  }
  s.answer_list(write, records, status);
}

// `look` tells whether what is to be locked is there. It may go before the lock is taken, and
// nobody would ever free that: so there is a second look with the lock in hand.
template <class Look>
int32_t take(Session& s, Look&& look, const std::vector<Lock>& locks, size_t* failed = nullptr) {
  // When the first look fails, nothing has been locked yet. A refusal by take_locks() ends the
  // call as well, before the second look, since there is no lock to give back.
  int32_t status = look();
  if (!status) status = take_locks(s, locks, failed);
  if (status) return status;
  status = s.heed(look());  // a failure that is told later must not leave a lock behind
  // What free() returns is dropped: the client is to hear why the look failed.
  if (status) s.locks.free(locks);
  return status;
}

// --- Tables -------------------------------------------------------------------------------------

int32_t look_for_table(Session& s, std::u16string_view table) {
  return exists(s, table) ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND;
}

// A shared lock is for readers and writers, an exclusive one, as that of a row, for who changes
// something: PostgreSQL lets the same people lock a table.
int32_t check_may_lock(Session& s, std::u16string_view table, bool is_exclusive) {
  // One of these rights is enough, as a single common bit makes the test true. Who has only
  // GX_SELECT_PRIVILEGE gets a shared lock; for an exclusive one no bit is left, and he gets
  // GXE_NO_PERMISSION.
  constexpr int32_t kChange = GX_UPDATE_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  if (permissions_on(s, table) & (is_exclusive ? kChange : kChange | GX_SELECT_PRIVILEGE))
    return GXE_SUCCESS;
  // Asked only after the rights have failed, so that a table that isn't there is told as
  // GXE_TABLE_NOT_FOUND and not as a missing permission.
  const int32_t status = look_for_table(s, table);
  return status ? status : int32_t{GXE_NO_PERMISSION};
}

}  // namespace

// Mode 2 alone is exclusive. The lock keeps the mode as the client gave it, because
// list_table_locks() tells it back.
int32_t lock_table(Session& s, const TableName& table, int32_t mode) {
  const bool is_exclusive = mode == kExclusiveSchema;
  return take(s, [&] { return check_may_lock(s, table, is_exclusive); },
              {lock_on(LockKind::kTable, table, 0, mode, is_exclusive)});
}
int32_t free_table(Session& s, const TableName& table) {
  // Rights are not asked for, so who has lost them since can still free his lock. Nor does it
  // matter in which mode he took it: lock_on() leaves 0 there.
  return exists(s, table) ? s.locks.free({lock_on(LockKind::kTable, table)}) : GXE_TABLE_NOT_FOUND;
}
void list_table_locks(Session& s, const TableName& table) {
  if (!exists(s, table)) return s.answer(GXE_TABLE_NOT_FOUND);
  const Lock on = lock_on(LockKind::kTable, table);
  tell<GX_TABLE_LOCK>(s, LockKind::kTable, &on, CH_write_gx_table_lock_list,
                      [](const Lock& lock, GX_TABLE_LOCK* record) {
                        put(record->username, lock.owner);
                        record->lock_type = lock.mode;
                        return true;
                      });
}

// Reads its arguments by itself, since a count comes first and as many names follow; a count of 0
// or less reads none. The locks go to take() as one list, so one table that is refused refuses
// them all.
void share_tables(Session& s) {
  std::vector<Lock> locks;
  for (int32_t left = s.read<int32_t>(); left > 0; --left)
    locks.push_back(lock_on(LockKind::kTable, read_table(s), 0, kShareSchema));
  const auto look = [&] {
    int32_t status = GXE_SUCCESS;
    // The first failure stays: once there is a status, the tables behind it are not asked about.
    for (const Lock& lock : locks)
      if (!status) status = check_may_lock(s, lock.object, false);
    return status;
  };
  s.answer(take(s, look, locks));
}

// --- Rows ---------------------------------------------------------------------------------------

namespace {

// A refusal is followed by the row that was in the way, or 0.
template <class Change>
void change_rows(Session& s, bool takes, Change&& change) {
  // The three reads follow the order of the message. They come before the first check, so that a
  // refusal leaves no argument unread.
  const std::u16string table = read_table(s);
  const std::vector<int64_t> ids = read_ids(s);
  const auto state = s.read<int64_t>();
  std::vector<Lock> locks;
  // Row locks have one mode here, 1, and are exclusive. They stand in the order of the ids, which
  // lets `failed` be an index into both lists.
  for (const int64_t id : ids) locks.push_back(lock_on(LockKind::kRow, table, id, 1, true));
  // Taking needs a right to change the table, freeing only that the table is there. With -1 no
  // state is checked; 0 passes check_state() without a query.
  const auto look = [&]() -> int32_t {
    if (int32_t status = takes ? check_may_lock(s, table, true) : look_for_table(s, table))
      return status;
    return state == -1 ? GXE_SUCCESS : check_state(s, state);
  };
  // The size is no index, so it stands for "no single row was to blame". With ids 5, 9, 12 and
  // somebody else on 9, `failed` becomes 1 and 9 follows the status; when the table is missing it
  // stays 3, and 0 follows.
  size_t failed = ids.size();
  const int32_t status = s.heed(change(look, locks, &failed));  // since a number follows a failure
  s.answer(status);
  if (status) s.write(failed < ids.size() ? ids[failed] : int64_t{0});
}

// Without a user the locks of everybody are told, and the owners' names follow the ids in the same
// order. With one, the names are left out, as the client has given the name himself.
void tell_rows(Session& s, const TableName& table, const Text* user) {
  const Lock on = lock_on(LockKind::kRow, table);
  std::vector<Lock> locks;
  int32_t status =
      exists(s, table) ? list_locks(s, LockKind::kRow, &on, &locks) : int32_t{GXE_TABLE_NOT_FOUND};
  // Must come before the ids are gathered: the count, the ids and the owners have to be of the
  // same locks.
  if (user)
    std::erase_if(locks, [&](const Lock& lock) { return !is_same_word(lock.owner, *user); });
  std::vector<int64_t> ids;
  for (const Lock& lock : locks) ids.push_back(lock.row);
  const auto count = static_cast<int64_t>(ids.size());
  s.answer(status, count);
  // After a failure or a count of 0, neither ids nor names follow.
  if (status || !count) return;
  s.pass(CH_write_fid_array, ids.data(), count);
  for (const Lock& lock : locks)
    if (!user) s.pass(CH_write_dynamic_string, lock.owner.c_str());
}

}  // namespace

void lock_rows(Session& s) {
  change_rows(s, true, [&](const auto& look, const auto& locks, size_t* failed) {
    // Goes through take() for its second look; free_rows() makes do with one, since freeing leaves
    // nothing behind if the table goes meanwhile.
    return take(s, look, locks, failed);
  });
}
void free_rows(Session& s) {
  change_rows(s, false, [&](const auto& look, const auto& locks, size_t* failed) {
    const int32_t status = look();
    return status ? status : s.locks.free(locks, failed);
  });
}
void list_locked_rows(Session& s, const TableName& table) {
  tell_rows(s, table, nullptr);
}
void list_locked_rows_of(Session& s, const TableName& table, const Text& user) {
  tell_rows(s, table, &user);
}

// --- Layers -------------------------------------------------------------------------------------

namespace {

// The lock means something only when the status is GXE_SUCCESS; otherwise it is an empty one.
struct LayerLock {
  int32_t status;
  Lock lock;
};
LayerLock on_layer(Session& s, const TableName& table, const Text& column, int32_t mode) {
  const LayerPtr layer = find_layer(s, table, column_name(s, table, column));
  if (!layer) return {why_not_found(s, GXE_LAYER_NOT_FOUND), {}};
  // The number alone names the layer, so table and column are not kept. Mode 2 is exclusive;
  // callers that free or list give 0.
  return {GXE_SUCCESS,
          lock_on(LockKind::kLayer, u"", number_in_locks(s, *layer), mode, mode == kWriteLayer)};
}

GX_ENVELOPE read_area(Session& s) {
  GX_ENVELOPE area{};
  // The order in this list is the order in which the sides are read.
  for (double* side : {&area.minx, &area.miny, &area.maxx, &area.maxy}) *side = s.read<double>();
  return area;
}

}  // namespace

int32_t free_layer(Session& s, const TableName& table, const Text& column) {
  const LayerLock on = on_layer(s, table, column, 0);
  return on.status ? on.status : s.locks.free({on.lock});
}
int32_t free_layers(Session& s) {
  // No layer is looked up, so this also works for locks on layers that the user can't find any
  // more.
  return s.locks.free_all(LockKind::kLayer);
}

namespace {

// A type of its own, so that the Session::read below is specialised for this file alone and not
// for each GX_ENVELOPE. The specialisation has to stand before kCommands, where lock_area() is
// served.
struct Area : GX_ENVELOPE {};

}  // namespace

template <>
Area Session::read<Area>() {
  return {read_area(*this)};
}

int32_t lock_area(Session& s, const TableName& table, const Text& column, int32_t mode,
                  const Area& area) {
  for (const double side : {area.minx, area.miny, area.maxx, area.maxy})
    if (std::isnan(side)) return GXE_INVALID_ENVELOPE;  // SQLite would keep it as 0
  LayerLock on = on_layer(s, table, column, mode);
  on.lock.area = area;
  // Finds the layer anew each time it is called, as take() calls it before and after locking. A
  // layer that is missing from the start is told from here, too.
  const auto look = [&] {
    const int32_t status = on_layer(s, table, column, mode).status;
    // The rights on the table decide, as they do for a lock on the table itself.
    return status ? status : check_may_lock(s, table, on.lock.is_exclusive);
  };
  return take(s, look, {on.lock});
}
int32_t lock_layer(Session& s, const TableName& table, const Text& column, int32_t mode) {
  // The area of a fresh Lock stands for the whole layer.
  return lock_area(s, table, column, mode, {Lock().area});
}
// The lock that the session has gets another area.
int32_t move_area(Session& s, const TableName& table, const Text& column, int32_t mode,
                  const Area& area) {
  const LayerLock on = on_layer(s, table, column, mode);
  if (on.status) return on.status;
  std::vector<Lock> locks;
  // The list is needed because lock_area() would simply give a lock to a session that has none. It
  // holds the locks of other sessions, too, so the place tells which is the session's own.
  if (int32_t status = s.locks.list(LockKind::kLayer, &on.lock, &locks)) return status;
  const bool has_one = std::ranges::any_of(
      locks, [&](const Lock& lock) { return lock.place == s.presence.place(); });
  // lock_area() runs all its checks again for the new area. The mode goes along, so it may change
  // with the area.
  return has_one ? lock_area(s, table, column, mode, area) : GXE_NO_LOCKS;
}

void list_layer_locks(Session& s, const TableName& table, const Text& column) {
  const LayerLock on = on_layer(s, table, column, 0);
  if (on.status) return s.answer(on.status);
  tell<GX_LAYER_LOCKS>(s, LockKind::kLayer, &on.lock, CH_write_gx_layer_locks_list,
                       [](const Lock& lock, GX_LAYER_LOCKS* record) {
                         put(record->username, lock.owner);
                         record->lock_type = lock.mode;
                         record->envelope = lock.area;
                         return true;
                       });
}

// --- Versions and states ------------------------------------------------------------------------

int32_t lock_version(Session& s, const Text& name, int16_t mode) {
  // The exclusive mode is 1 here, not 2 as for tables and layers. It asks for a version that the
  // user may edit, a shared one for a version that he may see.
  const bool is_exclusive = mode == kExclusiveVersion;
  const Use use = is_exclusive ? Use::kEdit : Use::kSee;
  int32_t id = 0, found = 0;
  if (int32_t status = find_version_id(s, name, &id, use)) return status;
  if (!has_tables(s, is_exclusive)) return GXE_NO_PERMISSION;
  // The lock bears the version's id; the name is used only to look.
  return take(s, [&] { return find_version_id(s, name, &found, use); },
              {lock_on(LockKind::kVersion, u"", id, mode, is_exclusive)});
}
int32_t free_version(Session& s, const Text& name) {
  int32_t id = 0;  // also when the version was taken from the user since
  const int32_t status = find_version_id(s, name, &id, Use::kFind);
  return status ? status : s.locks.free({lock_on(LockKind::kVersion, u"", id)});
}
void list_version_locks(Session& s, const Text& name) {
  int32_t id = 0;
  if (int32_t status = find_version_id(s, name, &id)) return s.answer(status);
  const Lock on = lock_on(LockKind::kVersion, u"", id);
  tell<GX_VERSION_LOCK>(s, LockKind::kVersion, &on, CH_write_gx_version_lock_list,
                        [](const Lock& lock, GX_VERSION_LOCK* record) {
                          put(record->username, lock.owner);
                          record->lock_type = lock.mode;
                          return true;
                        });
}

int32_t lock_state(Session& s, int64_t state, int32_t mode) {
  if (!has_tables(s, false)) return GXE_NO_PERMISSION;
  // State 0 can be locked as well, since check_state() accepts it at once.
  return take(s, [&] { return check_state(s, state); },
              {lock_on(LockKind::kState, u"", state, mode)});
}
int32_t free_state(Session& s, int64_t state) {
  const int32_t status = check_state(s, state);
  return status ? status : s.locks.free({lock_on(LockKind::kState, u"", state)});
}

// --- Objects ------------------------------------------------------------------------------------

namespace {

// Application and type share the text and the object's id is the row: application 7, type 3,
// object 40 give "7.3" and row 40. A mode other than 0 makes the lock exclusive; free_object()
// leaves it at 0.
Lock on_object(const GX_OBJECTLOCKINFO& object, int32_t mode = 0) {
  const std::string type =
      std::to_string(object.application_id) + "." + std::to_string(object.object_type);
  return lock_on(LockKind::kObject, from_utf8(type), object.object_id, mode, mode != 0);
}

// What another program has written there is no lock on an object.
bool convert(const Lock& lock, GX_OBJECTLOCKINFO* record) {
  record::set_tag(record);
  record->server_id = lock.session;
  put(record->owner, lock.owner);
  const std::string object = to_utf8(lock.object);
  // Takes "7.3" apart again: the first number ends at the dot, and the second begins one behind
  // it. A text that ends after the first number, such as "7", is given up before that step, which
  // would lead past the end. Numbers too large for their fields fail as well.
  const char* const end = object.data() + object.size();
  const auto first = std::from_chars(object.data(), end, record->application_id);
  if (first.ec != std::errc() || first.ptr == end) return false;
  if (std::from_chars(first.ptr + 1, end, record->object_type).ec != std::errc()) return false;
  record->object_id = static_cast<int32_t>(lock.row);
  record->lock_mode = static_cast<int16_t>(lock.mode);
  return true;
}

}  // namespace

int32_t lock_object(Session& s, const GX_OBJECTLOCKINFO& object, int16_t mode) {
  // No look before or after, as for the other kinds: objects belong to the applications, and the
  // store has nothing to look up.
  return s.locks.take({on_object(object, mode)});
}
int32_t free_object(Session& s, const GX_OBJECTLOCKINFO& object) {
  return s.locks.free({on_object(object)});
}
// Fields of the example that say nothing don't restrict the list. The application always does.
void list_object_locks(Session& s, const GX_OBJECTLOCKINFO& like) {
  // For the mode, 99 is what doesn't restrict. A 0 there is compared like any other mode, unlike a
  // 0 in the fields that go through `fits`.
  constexpr int16_t kAnyMode = 99;
  const auto fits = [](auto wanted, auto is) { return !wanted || wanted == is; };
  tell<GX_OBJECTLOCKINFO>(
      s, LockKind::kObject, nullptr, CH_write_object_lock_list,
      [&](const Lock& lock, GX_OBJECTLOCKINFO* record) {
        // convert() has to come first, because it fills the record that the other conditions read.
        return convert(lock, record) && record->application_id == like.application_id &&
               fits(like.server_id, record->server_id) && fits(like.object_id, record->object_id) &&
               fits(like.object_type, record->object_type) &&
               (view(like.owner).empty() || is_same_word(view(like.owner), lock.owner)) &&
               (like.lock_mode == kAnyMode || like.lock_mode == record->lock_mode);
      });
}

// --- All of a kind ------------------------------------------------------------------------------

// This list numbers the kinds of locks in its own way.
int32_t listed_kind(const Lock& lock) {
  // Whether the lock has an area and whether it is exclusive make four kinds; the lock's own mode
  // is not told.
  if (lock.is_whole())
    return lock.is_exclusive ? GX_INSTANCE_LAYER_WRITE_LOCK : GX_INSTANCE_LAYER_READ_LOCK;
  return lock.is_exclusive ? GX_INSTANCE_AREA_WRITE_LOCK : GX_INSTANCE_AREA_READ_LOCK;
}

void list_all_layer_locks(Session& s) {
  tell<GX_INSTANCE_LOCK>(s, LockKind::kLayer, nullptr, CH_write_gx_instance_layer_lock_list,
                         [](const Lock& lock, GX_INSTANCE_LOCK* record) {
                           // Layers of other programs have numbers below zero, which mean nothing
                           // to the client: -5 becomes -1, while 12 stays 12.
                           const int64_t id =
                               std::max(lock.row, int64_t{-1});  // of others' layers there is none
                           *record = {lock.session, static_cast<int16_t>(id), listed_kind(lock)};
                           return true;
                         });
}
void list_all_object_locks(Session& s) {
  // Here convert() alone decides, so the list has the objects of all applications.
  tell<GX_OBJECTLOCKINFO>(s, LockKind::kObject, nullptr, CH_write_object_lock_list, convert);
}
void list_all_state_locks(Session& s) {
  // The row of such a lock is the state's id, as lock_state() has put it there.
  tell<GX_INSTANCE_STATE_LOCK>(
      s, LockKind::kState, nullptr, CH_write_gx_instance_state_lock_list,
      [](const Lock& lock, GX_INSTANCE_STATE_LOCK* record) {
        *record = {lock.session, lock.row, static_cast<int16_t>(lock.mode)};
        return true;
      });
}
void list_all_table_locks(Session& s) {
  // Locks know tables by name, this list by registration. A table without an entry in kob_registry
  // gets 0 and stays in the list, as it does when the query fails.
  const auto registration = [&s](const std::u16string& table) {
    Statement row = ask_catalogue(s, "SELECT reg_id FROM kob_registry WHERE table_name = ?");
    return row.ok() && row.bind(1, table).step() ? static_cast<int32_t>(row.number(0)) : 0;
  };
  tell<GX_INSTANCE_TABLE_LOCK>(
      s, LockKind::kTable, nullptr, CH_write_gx_instance_table_lock_list,
      [&](const Lock& lock, GX_INSTANCE_TABLE_LOCK* record) {
        *record = {lock.session, registration(lock.object), static_cast<int16_t>(lock.mode)};
        return true;
      });
}
void list_all_version_locks(Session& s) {
  // The row is the version's id, from lock_version().
  tell<GX_INSTANCE_VERSION_LOCK>(
      s, LockKind::kVersion, nullptr, CH_write_gx_instance_version_lock_list,
      [](const Lock& lock, GX_INSTANCE_VERSION_LOCK* record) {
        *record = {lock.session, static_cast<int32_t>(lock.row), static_cast<int16_t>(lock.mode)};
        return true;
      });
}

// Some of these functions return a status, while those that return nothing send the answer
// themselves; served<> takes both.
const Commands kCommands = {
    {Command::TableLock, served<lock_table>},
    {Command::TableFreeLock, served<free_table>},
    {Command::TableGetLocks, served<list_table_locks>},
    {Command::TableSharedSchemaLock, served<share_tables>},
    {Command::RowLockAdd, served<lock_rows>},
    {Command::RowLockRemove, served<free_rows>},
    {Command::RowLockGet, served<list_locked_rows>},
    {Command::RowLockGetByUser, served<list_locked_rows_of>},
    {Command::RowLockSetStream, refuse<int32_t, int32_t>},
    {Command::LockFeatureType, served<lock_layer>},
    {Command::LockFeatureTypeArea, served<lock_area>},
    {Command::ModifyAreaLock, served<move_area>},
    {Command::FreeLock, served<free_layer>},
    {Command::FreeAllLocks, served<free_layers>},
    {Command::GetLayerLocks, served<list_layer_locks>},
    {Command::VersionLock, served<lock_version>},
    {Command::VersionUnlock, served<free_version>},
    {Command::VersionGetLocks, served<list_version_locks>},
    {Command::StateLock, served<lock_state>},
    {Command::StateUnlock, served<free_state>},
    {Command::ObjectLockLock, served<lock_object>},
    {Command::ObjectLockUnlock, served<free_object>},
    {Command::ObjectLockGetList, served<list_object_locks>},
    {Command::GetAllLayerLocks, served<list_all_layer_locks>},
    {Command::GetAllObjectLocks, served<list_all_object_locks>},
    {Command::GetAllStateLocks, served<list_all_state_locks>},
    {Command::GetAllTableLocks, served<list_all_table_locks>},
    {Command::GetAllVersionLocks, served<list_all_version_locks>},
};

}  // namespace kob::store
