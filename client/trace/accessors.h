// Functions that give or set one thing of a record. The whole name of the function comes first,
// where a search finds it. `parameter` is the record's name in the trace; results may use it and
// the name of the other argument:
//
//   KOB_GET(GX_versioninfo_get_id, GX_VERSIONINFO, version, int32_t, id,
//           record::get(version, &GX_VERSIONINFO::version_id, id))
//   KOB_SET_TEXT(GX_versioninfo_set_owner, GX_VERSIONINFO, version, owner, set_owner(version,
//   owner))
#ifndef KOB_CLIENT_TRACE_ACCESSORS_H_
#define KOB_CLIENT_TRACE_ACCESSORS_H_

#include "base/system/narrow_output.h"
#include "client/trace/traced.h"

// A question of yes or no.
#define KOB_TEST(function, Record, parameter, result)             \
  int32_t function(const Record* parameter) {                     \
    return TRACED_AS(#function, int32_t{result}, ADR(parameter)); \
  }
#define KOB_GET(function, Record, parameter, Type, output, result)                 \
  int32_t function(const Record* parameter, Type* output) {                        \
    return TRACED_AS(#function, result, ADR(parameter), ADR(output), OUT(output)); \
  }
#define KOB_SET(function, Record, parameter, Type, value, result)   \
  int32_t function(Record* parameter, Type value) {                 \
    return TRACED_AS(#function, result, ADR(parameter), IN(value)); \
  }
// Texts: the function with W, and the one without over it. `size` is the room that callers have.
#define KOB_GET_TEXT(function, Record, parameter, output, size, result)                        \
  int32_t function##W(const Record* parameter, WChar* output) {                                \
    return TRACED_AS(#function, result, ADR(parameter), ADR(output), OUT(output));             \
  }                                                                                            \
  int32_t function(const Record* parameter, char* output) {                                    \
    return ::kob::get_narrow<size>(output,                                                     \
                                   [&](WChar* wide) { return function##W(parameter, wide); }); \
  }
#define KOB_SET_TEXT(function, Record, parameter, value, result)               \
  int32_t function##W(Record* parameter, const WChar* value) {                 \
    return TRACED_AS(#function, result, ADR(parameter), IN(value));            \
  }                                                                            \
  int32_t function(Record* parameter, const char* value) {                     \
    return ::kob::call_wide(function##W, parameter, ::kob::NarrowText{value}); \
  }

#endif  // KOB_CLIENT_TRACE_ACCESSORS_H_
