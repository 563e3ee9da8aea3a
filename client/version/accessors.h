// What the functions of this folder's records have in common.
#ifndef KOB_CLIENT_VERSION_ACCESSORS_H_
#define KOB_CLIENT_VERSION_ACCESSORS_H_

#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/trace/accessors.h"

namespace kob {

// The unit's first occurrence outside of quotes: a name with a dot would be read as two.
inline bool has_dot(const WChar* name) {
  // Only the truth of the result counts, so nothing is written through the cast pointer. A dot
  // between double quotes is passed over: a.b has one, "a.b" in quotes has none.
  return GXS_dstrchr(const_cast<WChar*>(name), u'.', u'"', u'"');
}

// One part of a qualified name.
template <class Record, size_t N>
int32_t set_name(Record* record, WChar (Record::*field)[N], const WChar* name, size_t longest) {
  // The record is checked before the name, so a bad record is reported even when the name is bad,
  // too. `longest` counts units without the terminator, and the field changes only after all
  // checks have passed.
  if (int32_t status = record::check(record)) return status;
  if (!name) return GXE_NULL_POINTER;
  if (!*name || view(name).size() > longest || has_dot(name)) return GXE_INVALID_PARAMETER;
  return record::set(record, field, name);
}

// A text that may be absent.
template <class Record, size_t N>
int32_t set_text(Record* record, WChar (Record::*field)[N], const WChar* text, size_t longest) {
  if (int32_t status = record::check(record)) return status;
  if (view(text).size() > longest) return GXE_INVALID_PARAMETER;
  return put(record->*field, view(text));
}

// The field is longer than the room that callers have.
template <size_t N, class Record, size_t M>
int32_t get_text(const Record* record, WChar (Record::*field)[M], WChar* text) {
  // A text that is longer than N - 1 units is cut without an error, since one unit of the caller's
  // N is kept for the terminator. N is taken on trust from the caller, as a bare pointer carries
  // no size.
  if (int32_t status = record::check(record)) return status;
  if (!text) return GXE_NULL_POINTER;
  return put({text, N}, view(record->*field).substr(0, N - 1));
}

// "owner.name" into a buffer of N units.
template <size_t N>
int32_t put_qualified(WChar* text, TextView owner, TextView name) {
  return put({text, N}, Text(owner) + u'.' + Text(name));
}

// The target must be a live record already, not raw memory. The assignment copies the whole
// structure, so this suits only records that own nothing: a pointer to owned memory would end up
// in both. A failed check leaves the target as it was.
template <class Record>
int32_t duplicate(const Record* from, Record* to) {
  if (int32_t status = record::check(from)) return status;
  if (int32_t status = record::check(to)) return status;
  *to = *from;
  return GXE_SUCCESS;
}

// A caller may try to free a record twice.
template <class Record>
void release_live(Record* record) {
  if (record::is_live(record)) record::release(record);
}

// A getter with 32 bits over its 64-bit twin.
template <class Twin>
int32_t get_low(int32_t* id, Twin&& twin) {
  int64_t wide = 0;
  // A missing `id` goes to the twin as null, and the twin must answer that with an error, because
  // the code below writes through `id` unasked. The twin has done its work by the time the range
  // is checked: an id of 2147483648 gives GXE_OVERFLOW_32BIT and leaves `*id` alone.
  if (int32_t status = twin(id ? &wide : nullptr)) return status;
  if (wide > INT32_MAX) return GXE_OVERFLOW_32BIT;
  *id = static_cast<int32_t>(wide);
  return GXE_SUCCESS;
}

// The bits of a flag word that versions and branches share.
enum Flag : uint32_t { kPublic = 1, kProtected = 2, kHasOwner = 4, kHidden = 8, kReplica = 16 };
// The top eight bits of the flag word, 24 to 31, hold this number. The setter admits 0 to 15 only,
// while the getter returns all eight bits as they are.
constexpr uint32_t kMvlShift = 24, kMvlBits = 0xFFu << kMvlShift, kMostMvl = 15;

// Reads 0 for public, 1 for protected and 2 for neither. Public wins if both bits are set.
template <class Record>
int32_t get_access(const Record* record, int32_t* access) {
  if (int32_t status = record::check(record)) return status;
  if (!access) return GXE_NULL_POINTER;
  *access = record->flags & kPublic ? 0 : record->flags & kProtected ? 1 : 2;
  return GXE_SUCCESS;
}
template <class Record>
int32_t set_access(Record* record, int32_t access) {
  if (int32_t status = record::check(record)) return status;
  if (access < 0 || access > 2) return GXE_INVALID_PARAMETER;
  // Indexed by the number that get_access() returns. Both bits are cleared first, so at most one
  // is set afterwards: flags 6 (protected, has owner) with access 0 become 5 (public, has owner).
  constexpr uint32_t kBits[] = {kPublic, kProtected, 0};
  record->flags = (record->flags & ~(kPublic | kProtected)) | kBits[access];
  return GXE_SUCCESS;
}
// A record that isn't live answers 0 here, not an error code. With several bits in `flags`, one
// that is set is enough for 1.
template <class Record>
int32_t has_flag(const Record* record, uint32_t flags) {
  return record::is_live(record) && (record->flags & flags);
}
template <class Record>
int32_t set_flag(Record* record, Flag flag, int32_t value) {
  if (int32_t status = record::check(record)) return status;
  record->flags = value ? record->flags | flag : record->flags & ~flag;
  return GXE_SUCCESS;
}
// The shift by 24 leaves just the top byte, so the cast loses nothing.
template <class Record>
int32_t get_mvl(const Record* record, uint8_t* flag) {
  if (int32_t status = record::check(record)) return status;
  if (!flag) return GXE_NULL_POINTER;
  *flag = static_cast<uint8_t>(record->flags >> kMvlShift);
  return GXE_SUCCESS;
}
template <class Record>
int32_t set_mvl(Record* record, uint32_t flag) {
  if (int32_t status = record::check(record)) return status;
  if (flag > kMostMvl) return GXE_INVALID_PARAMETER;
  // The shift binds tighter than the bitwise or. A flag of 3 adds 0x03000000, and the lower 24
  // bits stay.
  record->flags = (record->flags & ~kMvlBits) | flag << kMvlShift;
  return GXE_SUCCESS;
}

}  // namespace kob

// The trace has no line for single bytes.
#define KOB_MVL_FLAG(getter, setter, Record, parameter)                                       \
  int32_t getter(const Record* parameter, uint8_t* mvlflag) {                                 \
    return TRACED_AS(#getter, get_mvl(parameter, mvlflag), ADR(parameter), trace::after([&] { \
                       const int32_t value = *mvlflag;                                        \
                       GXS_apitrace_long("mvlflag", &value, trace::kOutput);                  \
                     }));                                                                     \
  }                                                                                           \
  int32_t setter(Record* parameter, uint8_t mvlflag) {                                        \
    const int32_t value = mvlflag;                                                            \
    return TRACED_AS(#setter, set_mvl(parameter, mvlflag), ADR(parameter),                    \
                     IN(value).as("mvlflag"));                                                \
  }
// Creating, copying and freeing a record that owns nothing.
#define KOB_CREATE(function, Record, parameter, result)  \
  int32_t function(Record** parameter) {                 \
    return TRACED_AS(#function, result, NEW(parameter)); \
  }
// `result` is pasted in as an expression, so it has to use the very parameter names that are given
// to the macro.
#define KOB_DUPLICATE(function, Record, source, target, result)                \
  int32_t function(const Record* source, Record* target) {                     \
    return TRACED_AS(#function, result, IN(source), ADR(target), OUT(target)); \
  }
#define KOB_FREE(function, Record, parameter)                      \
  void function(Record* parameter) {                               \
    TRACED_AS(#function, release_live(parameter), ADR(parameter)); \
  }

#endif  // KOB_CLIENT_VERSION_ACCESSORS_H_
