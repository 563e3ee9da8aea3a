// The functions of include/kob/sequence.h.
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/sequence.h"

namespace kob {
namespace {

constexpr size_t kMaxNewName = 420, kMaxName = 160;

int32_t check_name(const WChar* name, size_t limit = SIZE_MAX) {
  if (!name) return GXE_NULL_POINTER;
  return view(name).size() > limit ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

int32_t define(GX_CONNECTION* handle, Command command, const WChar* name, size_t name_limit,
               int64_t start, int32_t step) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name, name_limit)) return status;
    if (start < 1 || step < 1) return GXE_INVALID_PARAMETER;
    if (!r.needs(kWideIds)) return r.call(command, name, start, step);
    if (start > INT32_MAX) return GXE_OVERFLOW_32BIT;
    return r.call(command, name, static_cast<int32_t>(start), step);
  });
}

int32_t remove(GX_CONNECTION* handle, const WChar* name) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_name(name);
    return status ? status : r.call(Command::SequenceDelete, name);
  });
}

int32_t exists(GX_CONNECTION* handle, const WChar* name, int32_t* exists) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name)) return status;
    if (!exists) return GXE_NULL_POINTER;
    *exists = 0;
    int16_t answer = 0;
    const int32_t status = r.call(Command::SequenceExists, name, out(&answer));
    if (!status) *exists = answer != 0;
    return status;
  });
}

int32_t draw(GX_CONNECTION* handle, const WChar* name, int64_t* number) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name, kMaxName)) return status;
    if (!number) return GXE_NULL_POINTER;
    if (!r.needs(kWideIds)) return r.call(Command::SequenceGetNextVal, name, out(number));
    int32_t narrow = 0;
    const int32_t status = r.call(Command::SequenceGetNextVal, name, out(&narrow));
    if (!status) *number = narrow;
    return status;
  });
}

int32_t describe(GX_CONNECTION* handle, const WChar* name, int64_t* next, int32_t* step,
                 int64_t* start) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name, kMaxName)) return status;
    if (!next || !step || !start) return GXE_NULL_POINTER;
    return r.call(Command::SequenceGetInfo, name, out(next), out(step), out(start));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_sequence_create64(GX_CONNECTION* handle, const WChar* sequence_name,
                             int64_t starting_point, int32_t increment) {
  return TRACED(define(handle, Command::SequenceCreate, sequence_name, kMaxNewName, starting_point,
                       increment),
                ADR(handle), IN(sequence_name), IN(starting_point), IN(increment));
}
int32_t GX_sequence_create(GX_CONNECTION* handle, const WChar* sequence_name,
                           int32_t starting_point, int32_t increment) {
  return GX_sequence_create64(handle, sequence_name, starting_point, increment);
}

int32_t GX_sequence_reset64(GX_CONNECTION* handle, const WChar* sequence_name,
                            int64_t starting_point, int32_t increment) {
  return TRACED(
      define(handle, Command::SequenceReset, sequence_name, kMaxName, starting_point, increment),
      ADR(handle), IN(sequence_name), IN(starting_point), IN(increment));
}
int32_t GX_sequence_reset(GX_CONNECTION* handle, const WChar* sequence_name, int32_t starting_point,
                          int32_t increment) {
  return GX_sequence_reset64(handle, sequence_name, starting_point, increment);
}

int32_t GX_sequence_delete(GX_CONNECTION* handle, const WChar* sequence_name) {
  return TRACED(remove(handle, sequence_name), ADR(handle), IN(sequence_name));
}
int32_t GX_sequence_exists(GX_CONNECTION* handle, const WChar* sequence_name,
                           int32_t* sequence_exists) {
  return TRACED(exists(handle, sequence_name, sequence_exists), ADR(handle), IN(sequence_name),
                OUT_AS(bool, sequence_exists));
}

int32_t GX_sequence_get_nextval64(GX_CONNECTION* handle, const WChar* sequence_name,
                                  int64_t* nextval) {
  return TRACED(draw(handle, sequence_name, nextval), ADR(handle), IN(sequence_name), OUT(nextval));
}
int32_t GX_sequence_get_nextval(GX_CONNECTION* handle, const WChar* sequence_name,
                                int32_t* nextval) {
  // A frame of its own keeps the failure in the connection's error record.
  return request(handle, [&](Request&) {
    int64_t wide = 0;
    if (!nextval) return GXE_NULL_POINTER;
    if (int32_t status = GX_sequence_get_nextval64(handle, sequence_name, &wide)) return status;
    if (wide > INT32_MAX) return GXE_OVERFLOW_32BIT;
    *nextval = static_cast<int32_t>(wide);
    return GXE_SUCCESS;
  });
}

int32_t GX_sequence_get_info64(GX_CONNECTION* handle, const WChar* sequence_name, int64_t* nextval,
                               int32_t* increment, int64_t* starting_point) {
  return TRACED(describe(handle, sequence_name, nextval, increment, starting_point), ADR(handle),
                IN(sequence_name), OUT(nextval), OUT(increment), OUT(starting_point));
}
int32_t GX_sequence_get_info(GX_CONNECTION* handle, const WChar* sequence_name, int32_t* nextval,
                             int32_t* increment, int32_t* starting_point) {
  return request(handle, [&](Request&) {
    int64_t next = 0, start = 0;
    int32_t step = 0;
    if (!nextval || !increment || !starting_point) return GXE_NULL_POINTER;
    if (int32_t status = GX_sequence_get_info64(handle, sequence_name, &next, &step, &start))
      return status;
    if (next > INT32_MAX || start > INT32_MAX) return GXE_OVERFLOW_32BIT;
    *nextval = static_cast<int32_t>(next);
    *increment = step;
    *starting_point = static_cast<int32_t>(start);
    return GXE_SUCCESS;
  });
}
