// The tree of states on the server.
#include "base/protocol/state_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "client/connection/dbms_id.h"
#include "client/trace/traced.h"
#include "client/version/lists.h"
#include "client/version/state_ids.h"
#include "client/version/state_info.h"

namespace kob {
namespace {

constexpr int32_t kNewEdits = 90001, kCompressInfo = 92008;  // the first releases that have them
constexpr int32_t kSharedLock = 2;
constexpr int32_t kOneTable = 2;  // an option of compression

int32_t check_changeable(int64_t id) {
  if (id == 0) return GXE_BASE_STATE;
  return id < 0 ? GXE_INVALID_STATE_ID : GXE_SUCCESS;
}

// The record keeps what it had, its lineage above all, until the new state has come whole.
auto received_state(GX_STATEINFO* state) {
  return received([state](CHANLSYS* channel) {
    GX_STATEINFO read{};
    if (int32_t status = CH_read_state(channel, &read)) return status;
    std::free(state->lineage);
    *state = read;
    record::set_tag(state);
    return GXE_SUCCESS;
  });
}

template <class... More>
int32_t change(GX_CONNECTION* handle, Command command, int64_t id, const More&... more) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_changeable(id)) return status;
    if (int32_t status = check_range(r, {id})) return status;
    return r.call(command, sized(id, kWideStates), more...);
  });
}

int32_t create(GX_CONNECTION* handle, Command command, const GX_STATEINFO* state, int64_t parent,
               GX_STATEINFO* result) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_state_info_ok(state)) return status;
    if (parent < 0) return GXE_INVALID_STATE_ID;
    if (int32_t status = GXS_state_info_ok(result)) return status;
    if (command == Command::StateNewEdit) {
      if (int32_t status = r.needs(kNewEdits)) return status;
      int32_t dbms = 0;
      if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
      if (dbms == kHana) {  // which has no states
        result->state_id = -1;
        return GXE_SUCCESS;
      }
    }
    if (int32_t status = check_range(r, {parent})) return status;
    return r.call(command, sized(parent, kWideStates),
                  sent([&](CHANLSYS* channel) { return CH_write_state(channel, state); }),
                  received_state(result));
  });
}

int32_t merge(GX_CONNECTION* handle, int64_t parent, int64_t changes, GX_STATEINFO* merged) {
  return request(handle, [&](Request& r) {
    if (parent < 0 || changes < 0) return GXE_INVALID_STATE_ID;
    if (parent == changes) return GXE_SAME_STATE;
    if (int32_t status = GXS_state_info_ok(merged)) return status;
    if (int32_t status = check_range(r, {parent, changes})) return status;
    return r.call(Command::StateMerge, sized(parent, kWideStates), sized(changes, kWideStates),
                  received_state(merged));
  });
}

int32_t get_info(GX_CONNECTION* handle, int64_t id, bool of_base, GX_STATEINFO* state) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_state_info_ok(state)) return status;
    if (id < 0) return GXE_INVALID_STATE_ID;
    if (int32_t status = check_range(r, {id})) return status;
    // A negative id is the question for the base's information.
    const int64_t asked = of_base && !r.needs(kNewEdits) ? ~id : id;
    return r.call(Command::StateGet, sized(asked, kWideStates), received_state(state));
  });
}

int32_t delete_range(GX_CONNECTION* handle, int64_t low, int64_t high) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_changeable(low)) return status;
    if (int32_t status = check_changeable(high)) return status;
    if (high < low) return GXE_INVALID_STATE_ID;
    if (int32_t status = check_range(r, {low, high})) return status;
    return r.call(Command::StateDeleteLayer, sized(low, kWideStates), sized(high, kWideStates));
  });
}

int32_t trim(GX_CONNECTION* handle, int64_t low, int64_t high) {
  return request(handle, [&](Request& r) {
    if (low < 0) return GXE_INVALID_STATE_ID;
    if (int32_t status = check_changeable(high)) return status;
    if (low == high) return GXE_SAME_STATE;
    if (int32_t status = check_range(r, {low, high})) return status;
    return r.call(Command::StateTrimTree, sized(low, kWideStates), sized(high, kWideStates));
  });
}

// --- Compression ---

int32_t compress(GX_CONNECTION* handle, int32_t options, const WChar* table) {
  return request(handle, [&](Request& r) {
    const bool one_table = options & kOneTable;
    if (one_table == view(table).empty()) return GXE_INVALID_PARAMETER;
    if (!options) return r.call(Command::StateCompressTree, options);
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kOracle) return GXE_NOT_IMPLEMENTED;
    return one_table ? r.call(Command::StateCompressTree, options, table)
                     : r.call(Command::StateCompressTree, options);
  });
}

int32_t get_compress_info(GX_CONNECTION* handle, int32_t type, GX_STATECOMPRESSINFO* info) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_statecompress_info_ok(info)) return status;
    if (type != 1 && type != 2) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kCompressInfo)) return status;
    return r.call(Command::StateTreeGetCompressInfo, type, received([&](CHANLSYS* channel) {
                    const int32_t status = CH_read_statecompressinfo(channel, info);
                    record::set_tag(info);  // some servers send none
                    return status;
                  }));
  });
}

// --- Lists ---

// The lineages come behind the last record, each after its size.
int32_t skip_states(CHANLSYS* channel) {
  uint32_t count = 0;
  if (!channel->end || CH_read_ulong(channel, &count)) return GXE_FAILED;
  CMEM_END& end = *channel->end;
  GX_STATEINFO state;
  for (uint32_t i = 0; i < count; ++i)
    if (!end.take(&state, sizeof state)) return GXE_FAILED;
  for (uint32_t i = 0; i < count; ++i) {
    int32_t size = 0;
    if (!end.take(&size, sizeof size)) return GXE_FAILED;
    if (size > 0 && !end.drop(size)) return GXE_FAILED;
  }
  return GXE_SUCCESS;
}

void free_lineage(GX_STATEINFO* state) {
  std::free(state->lineage);
}

int32_t get_list(GX_CONNECTION* handle, const WChar* where, GX_STATEINFO*** list, int32_t* count) {
  constexpr RecordReader<GX_STATEINFO> kStates{CH_read_state_list, GXS_initialize_stateinfo,
                                               skip_states, free_lineage};
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    return get_records(r, kStates, list, count, Command::StateGetList, dynamic(where));
  });
}

void free_list(int32_t count, GX_STATEINFO** list) {
  if (count < 1 || !list) return;
  for (int32_t i = 0; i < count; ++i)
    if (!GXS_state_info_ok(list[i])) free_lineage(list[i]);
  free_records(count, list);
}

}  // namespace
}  // namespace kob

using namespace kob;

// Ids of 64 bits, and of 32. The trace knows the functions without 64.
#define CHANGE(name, command, ...)                                                          \
  int32_t GX_state_##name##64(GX_CONNECTION * handle, int64_t state_id) {                   \
    return TRACED_AS("GX_state_" #name,                                                     \
                     change(handle, Command::command, state_id __VA_OPT__(, ) __VA_ARGS__), \
                     ADR(handle), IN(state_id));                                            \
  }                                                                                         \
  int32_t GX_state_##name(GX_CONNECTION* handle, int32_t state_id) {                        \
    return GX_state_##name##64(handle, state_id);                                           \
  }
CHANGE(open, StateOpen)
CHANGE(close, StateClose)
CHANGE(delete, StateDelete)
CHANGE(lock, StateLock, kSharedLock)
CHANGE(free_lock, StateUnlock)

int32_t GX_state_save_to_base64(GX_CONNECTION* handle, int64_t high_state_id,
                                int32_t commit_each_table) {
  return TRACED(change(handle, Command::StateSaveToBase, high_state_id, commit_each_table),
                ADR(handle), IN(high_state_id), IN(commit_each_table));
}
int32_t GX_state_save_to_base(GX_CONNECTION* handle, int32_t high_state_id,
                              int32_t commit_each_table) {
  return GX_state_save_to_base64(handle, high_state_id, commit_each_table);
}

#define CREATE(name, command)                                                                      \
  int32_t GX_state_##name##64(GX_CONNECTION * handle, const GX_STATEINFO* state,                   \
                              int64_t parent_state_id, GX_STATEINFO* result_state) {               \
    return TRACED_AS(                                                                              \
        "GX_state_" #name, create(handle, Command::command, state, parent_state_id, result_state), \
        ADR(handle), IN(state), IN(parent_state_id), ADR(result_state), OUT(result_state));        \
  }                                                                                                \
  int32_t GX_state_##name(GX_CONNECTION* handle, const GX_STATEINFO* state,                        \
                          int32_t parent_state_id, GX_STATEINFO* result_state) {                   \
    return GX_state_##name##64(handle, state, parent_state_id, result_state);                      \
  }
CREATE(create, StateCreate)
CREATE(new_edit, StateNewEdit)

int32_t GX_state_merge64(GX_CONNECTION* handle, int64_t parent_state_id, int64_t changes_state_id,
                         GX_STATEINFO* merged_state) {
  return TRACED(merge(handle, parent_state_id, changes_state_id, merged_state), ADR(handle),
                IN(parent_state_id), IN(changes_state_id), ADR(merged_state), OUT(merged_state));
}
int32_t GX_state_merge(GX_CONNECTION* handle, int32_t parent_state_id, int32_t changes_state_id,
                       GX_STATEINFO* merged_state) {
  return GX_state_merge64(handle, parent_state_id, changes_state_id, merged_state);
}

#define GET_INFO(name, of_base)                                                                  \
  int32_t GX_state_##name##64(GX_CONNECTION * handle, int64_t state_id, GX_STATEINFO * state) {  \
    return TRACED_AS("GX_state_" #name, get_info(handle, state_id, of_base, state), ADR(handle), \
                     IN(state_id), ADR(state), OUT(state));                                      \
  }                                                                                              \
  int32_t GX_state_##name(GX_CONNECTION* handle, int32_t state_id, GX_STATEINFO* state) {        \
    return GX_state_##name##64(handle, state_id, state);                                         \
  }
GET_INFO(get_info, false)
GET_INFO(get_base_info, true)

#define CHANGE_RANGE(name, result)                                                                \
  int32_t GX_state_##name##64(GX_CONNECTION * handle, int64_t low_state_id,                       \
                              int64_t high_state_id) {                                            \
    return TRACED_AS("GX_state_" #name, result(handle, low_state_id, high_state_id), ADR(handle), \
                     IN(low_state_id), IN(high_state_id));                                        \
  }                                                                                               \
  int32_t GX_state_##name(GX_CONNECTION* handle, int32_t low_state_id, int32_t high_state_id) {   \
    return GX_state_##name##64(handle, low_state_id, high_state_id);                              \
  }
CHANGE_RANGE(delete_range, delete_range)
CHANGE_RANGE(trim_tree, trim)

int32_t GX_state_compress_tree(GX_CONNECTION* handle) {
  return TRACED(compress(handle, 0, nullptr), ADR(handle));
}
int32_t GX_state_compress_tree_with_options(GX_CONNECTION* handle, int32_t options,
                                            const WChar* table) {
  return TRACED(compress(handle, options, table), ADR(handle), IN(options), IN(table));
}
int32_t GX_state_tree_get_compress_info(GX_CONNECTION* handle, int32_t result_type,
                                        GX_STATECOMPRESSINFO* compressinfo) {
  return TRACED(get_compress_info(handle, result_type, compressinfo), ADR(handle), IN(result_type),
                ADR(compressinfo), OUT(compressinfo));
}

int32_t GX_state_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                GX_STATEINFO*** state_list, int32_t* count) {
  return TRACED(get_list(handle, where_clause, state_list, count), ADR(handle), IN(where_clause),
                ADR(state_list), ADR(count), OUT(count), OUT_EACH(*state_list, *count));
}
int32_t GX_state_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                               GX_STATEINFO*** state_list, int32_t* count) {
  empty_list(count, state_list);
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_state_get_info_listW, handle, NarrowText{where_clause}, state_list, count);
}
void GX_state_free_info_list(int32_t count, GX_STATEINFO** state_list) {
  TRACED(free_list(count, state_list), IN(count), ADR(state_list));
}
