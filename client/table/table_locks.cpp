// Locks on tables and on their rows.
#include <memory>
#include <utility>

#include "base/protocol/lock_record.h"
#include "base/protocol/wire_record.h"
#include "base/system/arrays.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "client/connection/no_server.h"
#include "client/connection/record_list.h"
#include "client/stream/define.h"
#include "client/table/narrow_forms.h"
#include "client/trace/traced.h"
#include "kob/table_lock.h"

namespace kob {
namespace {

template <class T>
using Own = std::unique_ptr<T, FreeMemory>;

int32_t check_mode(int32_t mode) {
  return mode == GX_TABLE_SHARED_SCHEMA_LOCK || mode == GX_TABLE_EXCLUSIVE_SCHEMA_LOCK
             ? GXE_SUCCESS
             : GXE_INVALID_LOCK_MODE;
}

// --- Tables -------------------------------------------------------------------------------------

int32_t lock(GX_CONNECTION* handle, const WChar* table, int32_t mode) {
  return any_request(handle, [&](Request& r) {
    // Both checks come before the choice between driver and server, so that neither sees a bad
    // name or mode. If both are wrong, the status of the name is returned.
    int32_t status = check_table(table, kMaxTableName);
    if (!status) status = check_mode(mode);
    if (status) return status;
    return r.driver() ? r.driver()->table_lock(table, mode)
                      : r.call(Command::TableLock, table, mode);
  });
}

int32_t free_lock(GX_CONNECTION* handle, const WChar* table) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = check_table(table, kMaxTableName)) return status;
    return r.driver() ? r.driver()->table_free_lock(table) : r.call(Command::TableFreeLock, table);
  });
}

int32_t share(GX_CONNECTION* handle, int32_t count, const WChar* const* tables) {
  return request(handle, [&](Request& r) {
    // The names are all checked before anything is sent, so that one too long at the end of the
    // list leaves nothing locked. While lock and free_lock can also go to a driver, this call goes
    // to the server alone.
    if (!tables || count < 1) return GXE_INVALID_PARAMETER;
    // An empty name is for the server to judge.
    for (int32_t i = 0; i < count; ++i)
      if (int32_t status = GXS_verify_table_name_length(tables[i])) return status;
    // count goes first and tells the server how many names follow. The writer stops at the first
    // failure and hands its status to the call.
    return r.call(Command::TableSharedSchemaLock, count, sent([&](CHANLSYS* channel) {
                    int32_t status = GXE_SUCCESS;
                    for (int32_t i = 0; i < count && !status; ++i)
                      status = CH_write_string(channel, tables[i]);
                    return status;
                  }));
  });
}

int32_t get_locks(GX_CONNECTION* handle, const WChar* table, int32_t* count,
                  GX_TABLE_LOCK** locks) {
  // Must come first: a bad argument, a failed call and a table without locks all return without
  // writing the outputs, so what is set here is what the caller then sees.
  empty_list(count, locks);
  return request(handle, [&](Request& r) {
    if (!count || !locks) return GXE_NULL_POINTER;
    if (int32_t status = check_table(table, kMaxTableName)) return status;
    int32_t size = 0;
    if (int32_t status = r.call(Command::TableGetLocks, table, out(&size))) return status;
    if (size < 1) return GXE_SUCCESS;
    Own<GX_TABLE_LOCK> list(static_cast<GX_TABLE_LOCK*>(std::calloc(size, sizeof(GX_TABLE_LOCK))));
    // The server has announced records that will now stay unread, so this failure and the next go
    // through r.lose() instead of a plain return.
    if (!list) return r.lose(GXE_OUT_OF_MEMORY);
    int32_t got = size;
    // got goes in as the room in the list and comes back as the number of records read. Another
    // number than announced means the two sides no longer agree, and the list is dropped.
    if (CH_read_gx_table_lock_list(r.channel(), list.get(), &got) || got != size) return r.lose();
    *locks = list.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

int32_t get_narrow_locks(GX_CONNECTION* handle, const char* table, int32_t* count,
                         GX_TABLE_LOCK_A** locks) {
  empty_list(count, locks);
  if (!count || !locks) return GXE_NULL_POINTER;
  GX_TABLE_LOCK* wide = nullptr;
  int32_t size = 0;
  if (int32_t status =
          call_wide(GX_table_get_locksW, handle, NarrowText{table, kMaxTableName}, &size, &wide))
    return status;
  const Own<GX_TABLE_LOCK> owner(wide);
  return give_narrow_records(size, wide, count, locks,
                             [](const GX_TABLE_LOCK& from, GX_TABLE_LOCK_A* lock) {
                               lock->lock_type = from.lock_type;
                               return put_narrow_part(lock->username, view(from.username));
                             });
}

// --- Rows ---------------------------------------------------------------------------------------

// A refusal is followed by the row that was in the way.
template <class Id>
int32_t change_rows(GX_CONNECTION* handle, Command command, const WChar* table, int64_t count,
                    const Id* ids, int64_t state, Id* failed) {
  // Set before any check, so that 0 stands for a call that failed for another reason than a row in
  // the way.
  if (failed) *failed = 0;
  return request(handle, [&](Request& r) {
    if (!ids) return GXE_NULL_POINTER;
    if (int32_t status = check_table(table, kMaxTableName)) return status;
    if (count < 1) return GXE_INVALID_PARAMETER;
    // needs() gives a status when the server is older than kWideStates. The state then has to
    // cross in 32 bits, where 2147483648 would not fit, so such a state is refused here.
    if (r.needs(kWideStates) && state > INT32_MAX) return GXE_INVALID_ID_RANGE;
    if (int32_t status = check_ids(r, ids, count)) return status;
    int32_t answer = 0;
    if (int32_t status = r.send(command, table, row_ids(ids, count), sized(state, kWideStates)))
      return status;
    if (int32_t status = r.receive(out(&answer))) return status;
    if (!answer) return GXE_SUCCESS;
    int64_t wide = 0;
    // Read even when the caller gave no place for it; left on the channel, the id would be taken
    // for the start of the next answer.
    if (int32_t status = r.receive(sized(&wide, kWideIds))) return status;
    if (!failed) return answer;
    // Matters for 32-bit ids: row 4294967297 would become 1 and name the wrong row. The caller
    // then gets GXE_OVERFLOW_32BIT instead of the server's answer, and *failed stays 0. With
    // 64-bit ids the cast changes nothing.
    if (wide != static_cast<Id>(wide)) return GXE_OVERFLOW_32BIT;
    *failed = static_cast<Id>(wide);
    return answer;
  });
}

// Room for a user name of 128 units and its terminator. get_rows_of checks against the same limit,
// and the narrow lists derive their room from it.
constexpr int32_t kUserRoom = 129;

// The ids behind the status, and with `names` who has them.
int32_t read_rows(Request& r, int64_t* count, int64_t** ids, WChar*** names) {
  int64_t size = 0;
  if (int32_t status = r.receive(sized(&size, kWideIds))) return status;
  if (size < 1) return GXE_SUCCESS;
  // The array of names and the 32-bit forms count in int32_t. Refusing larger numbers here makes
  // the later casts of the size exact.
  if (size > INT32_MAX) return r.lose();
  Own<int64_t> list(static_cast<int64_t*>(std::malloc(size * sizeof(int64_t))));
  if (!list) return r.lose(GXE_OUT_OF_MEMORY);
  if (CH_read_fid_array(r.channel(), list.get(), size)) return r.lose();
  if (names) {
    WChar** made = nullptr;
    if (GXS_allocate_wstring_array(&made, static_cast<int32_t>(size), kUserRoom))
      return r.lose(GXE_OUT_OF_MEMORY);
    // Frees the pointer array alone, as free_rows does later for the caller; both rely on the
    // texts lying in the same allocation. It is released after the last name, so that a failure
    // midway gives the caller neither ids nor names.
    Own<WChar*> users(made);
    for (int64_t i = 0; i < size; ++i) {
      WChar* name = nullptr;
      const int32_t status = CH_read_dynamic_string(r.channel(), &name);
      // Takes the name before the status is looked at, so that one read in part is freed too.
      const Own<WChar> owner(name);
      if (status) return r.lose(status);
      // A longer name is cut to 128 units, which leaves the last of the 129 for the terminator.
      put({made[i], kUserRoom}, view(name).substr(0, kUserRoom - 1));
    }
    *names = users.release();
  }
  *ids = list.release();
  *count = size;
  return GXE_SUCCESS;
}

int32_t get_rows(GX_CONNECTION* handle, const WChar* table, int64_t* count, int64_t** ids,
                 WChar*** names) {
  empty_list(count, ids);
  if (names) *names = nullptr;
  return request(handle, [&](Request& r) {
    if (!count || !ids || !names) return GXE_NULL_POINTER;
    if (int32_t status = check_table(table, kMaxTableName)) return status;
    const int32_t status = r.call(Command::RowLockGet, table);
    return status ? status : read_rows(r, count, ids, names);
  });
}

int32_t get_rows_of(GX_CONNECTION* handle, const WChar* table, const WChar* user, int64_t* count,
                    int64_t** ids) {
  empty_list(count, ids);
  return request(handle, [&](Request& r) {
    if (!count || !ids) return GXE_NULL_POINTER;
    if (int32_t status = check_table(table, kMaxTableName)) return status;
    if (int32_t status = check_table(user, kUserRoom - 1)) return status;
    const int32_t status = r.call(Command::RowLockGetByUser, table, user);
    // Without a place for names read_rows stops after the ids, so the answer to this command must
    // end there.
    return status ? status : read_rows(r, count, ids, nullptr);
  });
}

// The names in 8 bits, each as long as it may be there.
int32_t make_narrow(int64_t count, const WChar* const* wide, char*** narrow) {
  // A UTF-16 unit takes at most three bytes in UTF-8, so 129 units, terminator included, need no
  // more than 387 bytes.
  constexpr int32_t kLongest = 3 * kUserRoom;
  return for_client(GXS_string_array_wide_to_narrow(nullptr, static_cast<int32_t>(count), wide,
                                                    kLongest, narrow));
}

int32_t make_low(int64_t count, const int64_t* wide, int32_t* low_count, int32_t** low) {
  if (count > INT32_MAX) return GXE_OVERFLOW_32BIT;
  int64_t check = 1;
  if (count > 0)
    if (int32_t status = GXS_alloc_copy_i64array_to_i32_checked(count, wide, low, &check)) {
      std::free(std::exchange(*low, nullptr));  // what was copied until an id did not fit
      return status == GXE_FAILED ? GXE_OUT_OF_MEMORY : status;
    }
  *low_count = static_cast<int32_t>(count);
  return GXE_SUCCESS;
}

// All other forms of the two lists: `get` fills the wide one. Nothing is given after a failure.
template <class Count, class Id, class Unit, class Get>
int32_t convert(Count* count, Id** ids, Unit*** names, bool has_names, Get&& get) {
  empty_list(count, ids);
  if (names) *names = nullptr;
  // The form by user has no names: it passes a typed null pointer, from which Unit is deduced,
  // with has_names false. The other form insists on a place for names.
  if (!count || !ids || (has_names && !names)) return GXE_NULL_POINTER;
  int64_t size = 0, *wide_ids = nullptr;
  WChar** wide_names = nullptr;
  if (int32_t status = get(&size, &wide_ids, &wide_names)) return status;
  Own<int64_t> own_ids(wide_ids);
  Own<WChar*> own_names(wide_names);
  if (size < 1) return GXE_SUCCESS;
  Unit** text = nullptr;
  // The steps that can fail come first. The texts are made while no output is set, then make_low
  // sets ids and count together or not at all, and handing over the names at the end can't fail.
  if constexpr (sizeof(Unit) == 1)
    if (int32_t status = has_names ? make_narrow(size, wide_names, &text) : 0) return status;
  Own<Unit*> own_text(text);
  if constexpr (sizeof(Id) == 8) {
    *ids = own_ids.release();
    *count = size;
  } else if (int32_t status = make_low(size, wide_ids, count, ids)) {
    return status;
  }
  if (!has_names) return GXE_SUCCESS;
  // Narrow callers get the converted texts and wide ones the array from `get`. What isn't released
  // is freed on return.
  if constexpr (sizeof(Unit) == 1) {
    *names = own_text.release();
  } else {
    *names = own_names.release();
  }
  return GXE_SUCCESS;
}

template <class Id, class Unit>
void free_rows(int64_t count, Id* ids, Unit** names) {
  // Empty lists were never allocated, so a count below 1 frees nothing; callers must pass the
  // count they were given. The names are one block with their pointers and need a single free.
  if (count < 1) return;
  std::free(ids);
  std::free(names);
}

// --- Streams ------------------------------------------------------------------------------------

// Bits that mean the contrary of each other, or nothing without others.
int32_t check_actions(int32_t mask) {
  // True if at least one of the bits is set, not all of them: has(0x1 | 0x8) asks for either.
  const auto has = [mask](int32_t bits) { return (mask & bits) != 0; };
  if (mask <= 0 || mask >= 0x200) return GXE_INVALID_PARAMETER;
  // Bits that exclude each other are 0x1 and 0x8, 0x4 and 0x10, and 0x40 with either 0x1 or 0x8.
  // 0x1 with 0x20 needs 0x80 too, so 0x21 is a conflict and 0xa1 is not. 0x8 with 0x80 needs 0x20
  // too, so 0x88 is a conflict and 0xa8 is not; 0x40 can't help there, as it already conflicts
  // with 0x8.
  const bool conflict = (has(0x1) && has(0x8)) || (has(0x4) && has(0x10)) ||
                        (has(0x1 | 0x8) && has(0x40)) || (has(0x1) && has(0x20) && !has(0x80)) ||
                        (has(0x8) && has(0x80) && !has(0x20 | 0x40));
  if (conflict) return GXE_ROW_LOCKING_MASK_CONFLICT;
  // 0x100 needs 0x1 or 0x8 beside it: alone it is invalid, while 0x101 passes. Conflicts are found
  // first, so 0x114 gives GXE_ROW_LOCKING_MASK_CONFLICT.
  return has(0x100) && !has(0x1 | 0x8) ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

int32_t set_actions(GX_STREAM* handle, int32_t mask) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    // Only a stream in the state kInactive takes the setting, and this is checked before the mask.
    if (stream.status != kInactive) return GXE_OUT_OF_SEQUENCE;
    if (int32_t status = check_actions(mask)) return status;
    const int32_t status = r.call(Command::RowLockSetStream, stream.id, mask);
    // The setting can't be undone, and the server's stream would keep it for whoever uses it next.
    if (!status) stream.is_stale = true;
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_lockW(GX_CONNECTION* handle, const WChar* table, int32_t lock_mode) {
  return TRACED(lock(handle, table, lock_mode), ADR(handle), IN(table), IN(lock_mode));
}
// The narrow form widens its text and calls the W form, which does the checks and the tracing, so
// that both behave alike.
int32_t GX_table_lock(GX_CONNECTION* handle, const char* table, int32_t lock_mode) {
  return call_wide(GX_table_lockW, handle, NarrowText{table, kMaxTableName}, lock_mode);
}
int32_t GX_table_free_lockW(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(free_lock(handle, table), ADR(handle), IN(table));
}
int32_t GX_table_free_lock(GX_CONNECTION* handle, const char* table) {
  return call_wide(GX_table_free_lockW, handle, NarrowText{table, kMaxTableName});
}
int32_t GX_table_shared_schema_lock(GX_CONNECTION* handle, int32_t num_tables,
                                    const WChar* const* tables) {
  return TRACED(share(handle, num_tables, tables), ADR(handle), IN(num_tables), ADR(tables));
}
int32_t GX_table_get_locksW(GX_CONNECTION* handle, const WChar* table, int32_t* lock_count,
                            GX_TABLE_LOCK** locks) {
  return TRACED(get_locks(handle, table, lock_count, locks), ADR(handle), IN(table),
                OUT(lock_count), ADR(locks));
}
// A count of 0 still frees the list here, unlike in free_rows; only a negative count leaves it.
void GX_table_free_locksW(GX_TABLE_LOCK* lock_list, int32_t lock_count) {
  if (lock_count >= 0) std::free(lock_list);
}
int32_t GX_table_get_locks(GX_CONNECTION* handle, const char* table, int32_t* lock_count,
                           GX_TABLE_LOCK_A** locks) {
  return told_by(handle, get_narrow_locks(handle, table, lock_count, locks));
}
void GX_table_free_locks(GX_TABLE_LOCK_A* lock_list, int32_t lock_count) {
  if (lock_count >= 0) std::free(lock_list);
}

// The functions that lock rows, and those that free them.
#define CHANGE_ROWS(name, command)                                                               \
  int32_t GX_table_##name##64W(GX_CONNECTION * handle, const WChar* table, int64_t num_locks,    \
                               const int64_t* row_ID, int64_t state_ID, int64_t* failed_rowID) { \
    return TRACED_AS(                                                                            \
        "GX_table_" #name,                                                                       \
        change_rows(handle, Command::command, table, num_locks, row_ID, state_ID, failed_rowID), \
        ADR(handle), IN(table), IN(num_locks), ADR(row_ID), IN(state_ID), OUT(failed_rowID));    \
  }                                                                                              \
  int32_t GX_table_##name##W(GX_CONNECTION* handle, const WChar* table, int32_t num_locks,       \
                             const int32_t* row_ID, int32_t state_ID, int32_t* failed_rowID) {   \
    return TRACED_AS(                                                                            \
        "GX_table_" #name,                                                                       \
        change_rows(handle, Command::command, table, num_locks, row_ID, state_ID, failed_rowID), \
        ADR(handle), IN(table), IN(num_locks), ADR(row_ID), IN(state_ID), OUT(failed_rowID));    \
  }                                                                                              \
  int32_t GX_table_##name##64(GX_CONNECTION * handle, const char* table, int64_t num_locks,      \
                              const int64_t* row_ID, int64_t state_ID, int64_t* failed_rowID) {  \
    return call_wide(GX_table_##name##64W, handle, NarrowText{table, kMaxTableName}, num_locks,  \
                     row_ID, state_ID, failed_rowID);                                            \
  }                                                                                              \
  int32_t GX_table_##name(GX_CONNECTION* handle, const char* table, int32_t num_locks,           \
                          const int32_t* row_ID, int32_t state_ID, int32_t* failed_rowID) {      \
    return call_wide(GX_table_##name##W, handle, NarrowText{table, kMaxTableName}, num_locks,    \
                     row_ID, state_ID, failed_rowID);                                            \
  }
// Each use makes four functions: 64W and W call change_rows with 64-bit or 32-bit ids, and the two
// narrow forms call those. Locking and freeing differ in the command alone, so both tell the
// failed row in the same way. The trace shows the same name for 64W and W.
CHANGE_ROWS(add_rowlocks, RowLockAdd)
CHANGE_ROWS(remove_rowlocks, RowLockRemove)

int32_t GX_table_get_rowlocks64W(GX_CONNECTION* handle, const WChar* table, int64_t* num_locks,
                                 int64_t** row_ids, WChar*** user_names) {
  return TRACED(get_rows(handle, table, num_locks, row_ids, user_names), ADR(handle), IN(table),
                OUT(num_locks), ADR(row_ids), ADR(user_names));
}
int32_t GX_table_get_rowlocks_by_user64W(GX_CONNECTION* handle, const WChar* table,
                                         const WChar* user_name, int64_t* num_locks,
                                         int64_t** row_ids) {
  return TRACED(get_rows_of(handle, table, user_name, num_locks, row_ids), ADR(handle), IN(table),
                IN(user_name), OUT(num_locks), ADR(row_ids));
}

// The other forms of these functions: with 32-bit ids, and with 8-bit texts.
#define GET_ROWS(suffix, Id, Unit, text)                                                         \
  int32_t GX_table_get_rowlocks##suffix(GX_CONNECTION* handle, const Unit* table, Id* num_locks, \
                                        Id** row_ids, Unit*** user_names) {                      \
    const auto get = [&](auto count, auto ids, auto names) {                                     \
      return call_wide(GX_table_get_rowlocks64W, handle, text(table), count, ids, names);        \
    };                                                                                           \
    return told_by(handle, convert(num_locks, row_ids, user_names, true, get));                  \
  }                                                                                              \
  int32_t GX_table_get_rowlocks_by_user##suffix(GX_CONNECTION* handle, const Unit* table,        \
                                                const Unit* user_name, Id* num_locks,            \
                                                Id** row_ids) {                                  \
    Unit*** none = nullptr;                                                                      \
    const auto get = [&](auto count, auto ids, auto) {                                           \
      return call_wide(GX_table_get_rowlocks_by_user64W, handle, text(table), text(user_name),   \
                       count, ids);                                                              \
    };                                                                                           \
    return told_by(handle, convert(num_locks, row_ids, none, false, get));                       \
  }                                                                                              \
  void GX_table_free_rowlocks_list##suffix(Id num_locks, Id* row_id, Unit** user_name) {         \
    free_rows(num_locks, row_id, user_name);                                                     \
  }
#define ITSELF(text) text
#define NARROW(text) \
  NarrowText {       \
    text             \
  }
// Forms with 64-bit ids and narrow texts, 32-bit ids and narrow texts, and 32-bit ids and wide
// texts. 64W is left out because the others are built on it, so its free function is written by
// hand below.
GET_ROWS(64, int64_t, char, NARROW)
GET_ROWS(, int32_t, char, NARROW)
GET_ROWS(W, int32_t, WChar, ITSELF)
void GX_table_free_rowlocks_list64W(int64_t num_locks, int64_t* row_id, WChar** user_name) {
  TRACED(free_rows(num_locks, row_id, user_name), IN(num_locks), ADR(row_id), ADR(user_name));
}

int32_t GX_stream_set_rowlocking(GX_STREAM* stream, int32_t rowlock_actions) {
  return TRACED(set_actions(stream, rowlock_actions), ADR(stream), IN(rowlock_actions));
}
