// The formatters of the trace: one exported function per type, which writes an argument as one line
// or, for a record, as a head line and a line per field. Each takes the argument's name, a pointer
// to the value and the direction word (Direction, traced.h), and writes to the calling thread's
// file.
#ifndef KOB_CLIENT_TRACE_FORMATTERS_H_
#define KOB_CLIENT_TRACE_FORMATTERS_H_

#include "kob.h"

GX_API void GXS_apitrace_long(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_ulong(const char* name, const uint32_t* value, uint32_t direction);
GX_API void GXS_apitrace_short(const char* name, const int16_t* value, uint32_t direction);
GX_API void GXS_apitrace_int64(const char* name, const int64_t* value, uint32_t direction);
GX_API void GXS_apitrace_uint64(const char* name, const uint64_t* value, uint32_t direction);
GX_API void GXS_apitrace_float(const char* name, const float* value, uint32_t direction);
GX_API void GXS_apitrace_lfloat(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_bool(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_log(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_string(const char* name, const WChar* value, uint32_t direction);
GX_API void GXS_apitrace_stringA(const char* name, const char* value, uint32_t direction);
GX_API void GXS_apitrace_uuid(const char* name, const WChar* value, uint32_t direction);
GX_API void GXS_apitrace_table_rowid(const char* name, const GX_TABLE_ROWID* value,
                                     uint32_t direction);
GX_API void GXS_apitrace_grid_sizes(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_oledate(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_juliandn(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_struct_tm(const char* name, const GX_TM* value, uint32_t direction);
GX_API void GXS_apitrace_build_mode(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_rotation_type(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_parametric_type(const char* name, const int32_t* value,
                                         uint32_t direction);
GX_API void GXS_apitrace_cad(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_connection_info(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_file(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_function(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_transforminfo(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_void(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_envelope(const char* name, const GX_ENVELOPE* value, uint32_t direction);
GX_API void GXS_apitrace_zrange(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_mrange(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_point(const char* name, const GX_POINT* value, uint32_t direction);
GX_API void GXS_apitrace_kobpoint(const char* name, const GX_KOBPOINT* value, uint32_t direction);
GX_API void GXS_apitrace_release(const char* name, const GX_RELEASE* value, uint32_t direction);
GX_API void GXS_apitrace_error(const char* name, const GX_ERROR* value, uint32_t direction);
GX_API void GXS_apitrace_stat_desc(const char* name, const GX_STAT_DESC* value, uint32_t direction);
GX_API void GXS_apitrace_blob_info(const char* name, const GX_BLOB_INFO* value, uint32_t direction);
GX_API void GXS_apitrace_clob_info(const char* name, const GX_CLOB_INFO* value, uint32_t direction);
GX_API void GXS_apitrace_nclob_info(const char* name, const GX_NCLOB_INFO* value,
                                    uint32_t direction);
GX_API void GXS_apitrace_connection(const char* name, const GX_CONNECTION* value,
                                    uint32_t direction);
GX_API void GXS_apitrace_string_len(const char* name, const char* bytes, int32_t length,
                                    uint32_t direction);
GX_API void GXS_apitrace_string_array(const char* name, int16_t count, const WChar* const* texts,
                                      uint32_t direction);

// The records of a call.
GX_API void GXS_apitrace_call(const char* function);
GX_API void GXS_apitrace_return(int32_t status);
GX_API void GXS_apitrace_return64(int64_t value);
GX_API void GXS_apitrace_time(void);
// Only an address or NULL, under a type name of the caller's.
GX_API void GXS_apitrace_opaque(const char* name, const char* type, const void* pointer,
                                uint32_t direction);
GX_API void GXS_apitrace_null(const char* name, const char* type, uint32_t direction);
GX_API void GXS_apitrace_io_label(uint32_t direction, char* label);  // 18 bytes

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
KOB_TRACED_TYPE(GX_ENVELOPE, GXS_apitrace_envelope);
KOB_TRACED_TYPE(GX_POINT, GXS_apitrace_point);
KOB_TRACED_TYPE(GX_KOBPOINT, GXS_apitrace_kobpoint);
KOB_TRACED_TYPE(GX_RELEASE, GXS_apitrace_release);
KOB_TRACED_TYPE(GX_TM, GXS_apitrace_struct_tm);
KOB_TRACED_TYPE(GX_STAT_DESC, GXS_apitrace_stat_desc);
KOB_TRACED_TYPE(GX_TABLE_ROWID, GXS_apitrace_table_rowid);

#endif  // KOB_CLIENT_TRACE_FORMATTERS_H_
