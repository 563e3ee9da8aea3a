// Records that applications hold by a pointer: GX_LAYERINFO, GX_REGINFO, GX_QUERYINFO and their
// like. Each begins with a tag of three letters that tells a live record from a freed or a foreign
// one. What all of them do, to be made, checked and given back, is written here once; a record
// brings its facts:
//
//   KOB_RECORD(GX_VERSIONINFO, "VeR", GXE_BAD_VERSIONINFO);
//
//   int32_t get_state_id(const GX_VERSIONINFO* version, int64_t* state_id) {
//     return record::get(version, &GX_VERSIONINFO::state_id, state_id);
//   }
#ifndef KOB_BASE_SYSTEM_RECORD_H_
#define KOB_BASE_SYSTEM_RECORD_H_

#include <cstdlib>
#include <cstring>
#include <type_traits>
#include <utility>

#include "base/system/text.h"
#include "kob/types.h"

namespace kob::record {

// The tag of a live record, and the status of a call that is given anything else.
template <class Record>
struct Facts;

#define KOB_RECORD(Record, letters, not_initialized)       \
  struct Record;                                           \
  template <>                                              \
  struct kob::record::Facts<Record> {                      \
    static constexpr char tag[4] = letters;                \
    static constexpr int32_t bad_record = not_initialized; \
  }

template <class Record>
bool is_live(const Record* record) {
  return record && std::memcmp(record, Facts<Record>::tag, 4) == 0;
}

// GXE_SUCCESS, or the record's own code for null and for what is no live record.
template <class Record>
int32_t check(const Record* record) {
  return is_live(record) ? GXE_SUCCESS : Facts<Record>::bad_record;
}

template <class Record>
void set_tag(Record* record) {
  std::memcpy(static_cast<void*>(record), Facts<Record>::tag, 4);
}

// A new record, all zero but for its tag. Records are given back with free(), also by callers who
// got them from the channel, so they come from malloc's family.
template <class Record>
int32_t create(Record** record, int32_t out_of_memory = GXE_OUT_OF_MEMORY) {
  static_assert(std::is_trivially_copyable_v<Record>);
  if (!record) return GXE_NULL_POINTER;
  *record = static_cast<Record*>(std::calloc(1, sizeof(Record)));
  if (!*record) return out_of_memory;
  set_tag(*record);
  return GXE_SUCCESS;
}

// Turns the tag round and its letters into the other case ("VeR" into "rEv"), so that a stale
// pointer is told from a live one, and gives the memory back. What the record owns must be gone
// already. Null is ignored.
template <class Record>
void release(Record* record) {
  if (!record) return;
  char* tag = reinterpret_cast<char*>(record);
  std::swap(tag[0], tag[2]);
  for (int i = 0; i < 3; ++i) tag[i] ^= 0x20;
  asm volatile("" ::: "memory");  // the compiler drops stores to memory that is about to be freed
  std::free(record);
}

// Getters and setters of a plain field: the record is checked first, then the pointer.
template <class Record, class Field, class Value>
int32_t get(const Record* record, Field Record::*field, Value* value) {
  if (int32_t status = check(record)) return status;
  if (!value) return GXE_NULL_POINTER;
  *value = record->*field;
  return GXE_SUCCESS;
}

template <class Record, class Field, class Value>
int32_t set(Record* record, Field Record::*field, Value value) {
  if (int32_t status = check(record)) return status;
  record->*field = value;
  return GXE_SUCCESS;
}

// Texts of a record. The caller's buffer has the size of the field, as the public header says.
template <class Record, size_t N>
int32_t get(const Record* record, WChar (Record::*field)[N], WChar* text) {
  if (int32_t status = check(record)) return status;
  if (!text) return GXE_NULL_POINTER;
  return put({text, N}, view(record->*field).substr(0, N - 1));
}

template <class Record, size_t N>
int32_t set(Record* record, WChar (Record::*field)[N], const WChar* text,
            int32_t too_long = GXE_INVALID_PARAMETER) {
  if (int32_t status = check(record)) return status;
  if (!text) return GXE_NULL_POINTER;
  return put(record->*field, view(text), too_long);
}

}  // namespace kob::record

#endif  // KOB_BASE_SYSTEM_RECORD_H_
