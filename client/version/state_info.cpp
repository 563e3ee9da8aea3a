// What a state is, and what compressing the tree of states did.
#include "client/version/state_info.h"

#include <memory>
#include <vector>

#include "base/feature/varint.h"
#include "base/system/date.h"
#include "client/connection/record_list.h"
#include "client/version/accessors.h"

namespace kob {
namespace {

using Lineage = std::unique_ptr<uint8_t, FreeMemory>;

int32_t create_state(GX_STATEINFO** state) {
  const int32_t status = record::create(state, GXE_OUT_OF_SERVER_MEMORY);
  if (!status) GXS_initialize_stateinfo(*state);
  return status;
}

// The ids behind the number of their bytes. Whoever read the record from a channel has compared
// that number with what came.
struct PackedIds {
  explicit PackedIds(const uint8_t* lineage) {
    int64_t size = 0;
    begin = varint::read(lineage, lineage + varint::kLongest, &size);
    end = begin + size;
  }
  const uint8_t *begin, *end;
};

int32_t duplicate_state(const GX_STATEINFO* from, GX_STATEINFO* to) {
  if (int32_t status = record::check(from)) return status;
  if (int32_t status = record::check(to)) return status;
  Lineage lineage;
  if (from->lineage) {
    const size_t size = PackedIds(from->lineage).end - from->lineage;
    lineage.reset(static_cast<uint8_t*>(std::malloc(size)));
    if (!lineage) return GXE_OUT_OF_MEMORY;
    std::memcpy(lineage.get(), from->lineage, size);
  }
  const Lineage old(to->lineage);
  *to = *from;
  to->lineage = lineage.release();
  return GXE_SUCCESS;
}

void free_state(GX_STATEINFO* state) {
  if (!record::is_live(state)) return;
  std::free(state->lineage);
  record::release(state);
}

int32_t get_time(int64_t seconds, GX_TM* time) {
  if (!time) return GXE_NULL_POINTER;
  *time = {};
  if (seconds > 0) GXS_localtime(&seconds, time);
  return GXE_SUCCESS;
}

int32_t get_creation_time(const GX_STATEINFO* state, GX_TM* time) {
  if (int32_t status = record::check(state)) return status;
  if (!time) return GXE_NULL_POINTER;
  const int64_t seconds = state->creation_time;
  GXS_localtime(&seconds, time);
  return GXE_SUCCESS;
}

int32_t get_closing_time(const GX_STATEINFO* state, GX_TM* time) {
  const int32_t status = record::check(state);
  return status ? status : get_time(state->closing_time, time);
}

int32_t is_open(const GX_STATEINFO* state) {
  const int32_t status = record::check(state);
  return status ? status : state->closing_time == 0;
}

// The count is the server's word, and the bytes are what there is.
int32_t unpack_lineage(const GX_STATEINFO* state, std::vector<int64_t>* ids) {
  if (!state->lineage) return GXE_NO_LINEAGE;
  const PackedIds packed(state->lineage);
  if (state->lineage_length < 0 || state->lineage_length > packed.end - packed.begin)
    return GXE_FAILED;
  ids->resize(state->lineage_length);
  const uint8_t* at = packed.begin;
  for (int64_t& id : *ids)
    if (!(at = varint::read(at, packed.end, &id))) return GXE_FAILED;
  return GXE_SUCCESS;
}

int32_t get_parent(const GX_STATEINFO* state, int64_t* parent) {
  if (int32_t status = record::check(state)) return status;
  if (!parent) return GXE_NULL_POINTER;
  std::vector<int64_t> ids;
  if (int32_t status = unpack_lineage(state, &ids)) return status;
  if (ids.empty()) return GXE_STATE_NOT_FOUND;
  *parent = ids.back();
  return GXE_SUCCESS;
}

template <class Id>
int32_t get_lineage(const GX_STATEINFO* state, Id** lineage, int32_t* count) {
  if (int32_t status = record::check(state)) return status;
  if (!lineage || !count) return GXE_NULL_POINTER;
  std::vector<int64_t> ids;
  if (int32_t status = unpack_lineage(state, &ids)) return status;
  for (int64_t id : ids)
    if (id != static_cast<Id>(id)) return GXE_OVERFLOW_32BIT;
  // Nobody frees the array of a count of 0.
  auto* copy = ids.empty() ? nullptr : static_cast<Id*>(std::malloc(ids.size() * sizeof(Id)));
  if (!copy && !ids.empty()) return GXE_OUT_OF_MEMORY;
  std::copy(ids.begin(), ids.end(), copy);
  *lineage = copy;
  *count = static_cast<int32_t>(ids.size());
  return GXE_SUCCESS;
}

int32_t get_counts(const GX_STATECOMPRESSINFO* info, int64_t* start, int64_t* end) {
  if (int32_t status = record::check(info)) return status;
  if (!start || !end) return GXE_NULL_POINTER;
  *start = info->start_count;
  *end = info->end_count;
  return GXE_SUCCESS;
}

int32_t get_times(const GX_STATECOMPRESSINFO* info, GX_TM* start, GX_TM* end) {
  if (int32_t status = record::check(info)) return status;
  if (!start || !end) return GXE_NULL_POINTER;
  get_time(info->start_time, start);
  return get_time(info->end_time, end);
}

int32_t used_direct_connect(const GX_STATECOMPRESSINFO* info) {
  const int32_t status = record::check(info);
  return status ? status : info->direct_connect != 0;
}

}  // namespace
}  // namespace kob

using namespace kob;

void GXS_initialize_stateinfo(GX_STATEINFO* state) {
  record::set_tag(state);
  state->state_id = -1;
}
int32_t GXS_state_info_ok(const GX_STATEINFO* state) {
  return record::check(state);
}
int32_t GXS_statecompress_info_ok(const GX_STATECOMPRESSINFO* compressinfo) {
  return record::check(compressinfo);
}

KOB_CREATE(GX_stateinfo_create, GX_STATEINFO, state, create_state(state))
KOB_DUPLICATE(GX_stateinfo_duplicate, GX_STATEINFO, src_state, tgt_state,
              duplicate_state(src_state, tgt_state))
void GX_stateinfo_free(GX_STATEINFO* state) {
  TRACED(free_state(state), ADR(state));
}

int32_t GX_stateinfo_get_id64(const GX_STATEINFO* state, int64_t* id) {
  return TRACED(record::get(state, &GX_STATEINFO::state_id, id), ADR(state), ADR(id), OUT(id));
}
int32_t GX_stateinfo_get_id(const GX_STATEINFO* state, int32_t* id) {
  return get_low(id, [&](int64_t* wide) { return GX_stateinfo_get_id64(state, wide); });
}
KOB_GET_TEXT(GX_stateinfo_get_owner, GX_STATEINFO, state, owner, 129,
             record::get(state, &GX_STATEINFO::owner, owner))
KOB_GET(GX_stateinfo_get_creation_time, GX_STATEINFO, state, GX_TM, created_time,
        get_creation_time(state, created_time))
KOB_GET(GX_stateinfo_get_closing_time, GX_STATEINFO, state, GX_TM, closing_time,
        get_closing_time(state, closing_time))
KOB_TEST(GX_stateinfo_is_open, GX_STATEINFO, state, is_open(state))

int32_t GX_stateinfo_get_parent64(const GX_STATEINFO* state, int64_t* parent_id) {
  return TRACED(get_parent(state, parent_id), ADR(state), ADR(parent_id), OUT(parent_id));
}
int32_t GX_stateinfo_get_parent(const GX_STATEINFO* state, int32_t* parent_id) {
  return get_low(parent_id, [&](int64_t* wide) { return GX_stateinfo_get_parent64(state, wide); });
}
int32_t GX_stateinfo_get_lineage64(const GX_STATEINFO* state, int64_t** lineage, int32_t* count) {
  return TRACED(get_lineage(state, lineage, count), ADR(state), ADR(lineage), ADR(count),
                OUT(count), OUT_EACH(*lineage, *count));
}
int32_t GX_stateinfo_get_lineage(const GX_STATEINFO* state, int32_t** lineage, int32_t* count) {
  return TRACED(get_lineage(state, lineage, count), ADR(state), ADR(lineage), ADR(count),
                OUT(count), OUT_EACH(*lineage, *count));
}
void GX_stateinfo_free_lineage64(int32_t count, int64_t* lineage) {
  TRACED(count > 0 ? std::free(lineage) : void(), IN(count), ADR(lineage));
}
void GX_stateinfo_free_lineage(int32_t count, int32_t* lineage) {
  TRACED(count > 0 ? std::free(lineage) : void(), IN(count), ADR(lineage));
}

// --- Compression ---

KOB_CREATE(GX_statecompressinfo_create, GX_STATECOMPRESSINFO, compressinfo,
           record::create(compressinfo))
KOB_DUPLICATE(GX_statecompressinfo_duplicate, GX_STATECOMPRESSINFO, src_compressinfo,
              tgt_compressinfo, duplicate(src_compressinfo, tgt_compressinfo))
KOB_FREE(GX_statecompressinfo_free, GX_STATECOMPRESSINFO, compressinfo)
KOB_GET(GX_statecompressinfo_get_kob_id, GX_STATECOMPRESSINFO, compressinfo, int64_t, kob_id,
        record::get(compressinfo, &GX_STATECOMPRESSINFO::kob_id, kob_id))
KOB_GET(GX_statecompressinfo_get_server_id, GX_STATECOMPRESSINFO, compressinfo, int64_t, server_id,
        record::get(compressinfo, &GX_STATECOMPRESSINFO::server_id, server_id))
KOB_GET_TEXT(GX_statecompressinfo_get_status, GX_STATECOMPRESSINFO, compressinfo, status, 20,
             record::get(compressinfo, &GX_STATECOMPRESSINFO::status, status))
KOB_TEST(GX_statecompressinfo_used_direct_connect, GX_STATECOMPRESSINFO, compressinfo,
         used_direct_connect(compressinfo))
int32_t GX_statecompressinfo_get_state_counts(const GX_STATECOMPRESSINFO* compressinfo,
                                              int64_t* start_count, int64_t* end_count) {
  return TRACED(get_counts(compressinfo, start_count, end_count), ADR(compressinfo),
                ADR(start_count), ADR(end_count), OUT(start_count), OUT(end_count));
}
int32_t GX_statecompressinfo_get_times(const GX_STATECOMPRESSINFO* compressinfo, GX_TM* start_time,
                                       GX_TM* end_time) {
  return TRACED(get_times(compressinfo, start_time, end_time), ADR(compressinfo), ADR(start_time),
                ADR(end_time), OUT(start_time), OUT(end_time));
}
