// The formatters of the trace: one exported function per type, which writes an argument as one line
// or, for a record, as a head line and a line per field. Each takes the argument's name, a pointer
// to the value and the direction word (Direction, traced.h), and writes to the calling thread's
// file.
#ifndef KOB_CLIENT_TRACE_FORMATTERS_H_
#define KOB_CLIENT_TRACE_FORMATTERS_H_

#include "kob/error.h"
#include "kob/types.h"

GX_API void GXS_apitrace_long(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_ulong(const char* name, const uint32_t* value, uint32_t direction);
GX_API void GXS_apitrace_short(const char* name, const int16_t* value, uint32_t direction);
GX_API void GXS_apitrace_int64(const char* name, const int64_t* value, uint32_t direction);
GX_API void GXS_apitrace_uint64(const char* name, const uint64_t* value, uint32_t direction);
GX_API void GXS_apitrace_float(const char* name, const float* value, uint32_t direction);
GX_API void GXS_apitrace_lfloat(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_bool(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_string(const char* name, const WChar* text, uint32_t direction);
GX_API void GXS_apitrace_stringA(const char* name, const char* text, uint32_t direction);
GX_API void GXS_apitrace_error(const char* name, const GX_ERROR* error, uint32_t direction);
GX_API void GXS_apitrace_connection(const char* name, const GX_CONNECTION* connection,
                                    uint32_t direction);

namespace kob::trace {

// The formatter that a C type has unless an entry point names another. A type without one does not
// compile.
template <class T>
struct FormatterOf;

#define KOB_TRACED_TYPE(Type, formatter)      \
  template <>                                 \
  struct kob::trace::FormatterOf<Type> {      \
    static constexpr auto format = formatter; \
  }

}  // namespace kob::trace

KOB_TRACED_TYPE(int32_t, GXS_apitrace_long);
KOB_TRACED_TYPE(uint32_t, GXS_apitrace_ulong);
KOB_TRACED_TYPE(int16_t, GXS_apitrace_short);
KOB_TRACED_TYPE(int64_t, GXS_apitrace_int64);
KOB_TRACED_TYPE(uint64_t, GXS_apitrace_uint64);
KOB_TRACED_TYPE(float, GXS_apitrace_float);
KOB_TRACED_TYPE(double, GXS_apitrace_lfloat);
KOB_TRACED_TYPE(WChar, GXS_apitrace_string);
KOB_TRACED_TYPE(char, GXS_apitrace_stringA);
KOB_TRACED_TYPE(GX_ERROR, GXS_apitrace_error);
KOB_TRACED_TYPE(GX_CONNECTION, GXS_apitrace_connection);

#endif  // KOB_CLIENT_TRACE_FORMATTERS_H_
