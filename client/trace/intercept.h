// The intercept file of a channel: every command and item that crosses it, as text.
//
//   KOBINTERCEPTLOC   a folder, for gx_intercept_clnt.001 and so on, or a name that gets "_clnt" or
//                     "_srvr"
//   KOBINTERCEPT      letters: r reads, w writes, c commands; C the client's end, S the server's; t
//                     and T the time, T with hours; f flush after each item. None: reads, writes
//                     and commands of the client
//
//   ========================================
//   [W] Command:      GetDbmsInfo
//   [R] Long:         0
//   [R] Long:         15
#ifndef KOB_CLIENT_TRACE_INTERCEPT_H_
#define KOB_CLIENT_TRACE_INTERCEPT_H_

#include <cstdio>

#include "base/system/error_log.h"
#include "kob.h"

// 0 also when no file is wanted. `path` has 1,024 bytes. What goes wrong is said in the log.
GX_API int32_t CH_intercept_open(FILE** file, uint16_t* mode, char* path, uint32_t client_side,
                                 GXS_ERRLOG* log);
GX_API void CH_intercept_close(FILE** file);
// A letter, "R" or "W", puts the prefix of an item before the line.
GX_API void CH_intercept_print_line(FILE* file, const char* text, const char* letter);
GX_API void CH_intercept_stamp(const char* letter, char* prefix);  // 32 bytes
GX_API void CH_intercept_print_command(FILE* file, int32_t code, const char* letter);

// Records.
#define KOB_ONE(function, item, Record, head, body) \
  GX_API void CH_intercept_print_##function(FILE* file, const Record* r, const char* letter);
#define KOB_LIST(function, item, Record, Count, head, body)                           \
  GX_API void CH_intercept_print_##function(FILE* file, const Record* r, Count count, \
                                            const char* letter);
#include "client/trace/intercept_records.inc"
#undef KOB_ONE
#undef KOB_LIST
GX_API void CH_intercept_print_envp(FILE* file, const GX_SYSTEM_ENVELOPE* r, const char* letter);
GX_API void CH_intercept_print_feature(FILE* file, GX_SHAPE* shape, const char* letter);

// Numbers and dates.
GX_API void CH_intercept_print_long(FILE* file, int32_t value, const char* letter);
GX_API void CH_intercept_print_ulong(FILE* file, uint32_t value, const char* letter);
GX_API void CH_intercept_print_short(FILE* file, int16_t value, const char* letter);
GX_API void CH_intercept_print_int64(FILE* file, int64_t value, const char* letter);
GX_API void CH_intercept_print_uint64(FILE* file, uint64_t value, const char* letter);
GX_API void CH_intercept_print_float(FILE* file, float value, const char* letter);
GX_API void CH_intercept_print_lfloat(FILE* file, double value, const char* letter);
GX_API void CH_intercept_print_oledate(FILE* file, double date, const char* letter);
GX_API void CH_intercept_print_juliandn(FILE* file, double day, const char* letter);
GX_API void CH_intercept_print_date(FILE* file, const GX_TM* date, const char* letter);
GX_API void CH_intercept_print_point3d(FILE* file, const int64_t* xyz, const char* letter);

// Texts.
GX_API void CH_intercept_print_astring(FILE* file, const char* text, const char* letter);
GX_API void CH_intercept_print_dynamic_astring(FILE* file, const char* text, const char* letter);
GX_API void CH_intercept_print_string(FILE* file, const WChar* text, const char* letter);
GX_API void CH_intercept_print_dynamic_string(FILE* file, const WChar* text, const char* letter);
GX_API void CH_intercept_print_nstring(FILE* file, const WChar* text, const char* letter);
GX_API void CH_intercept_print_uuid(FILE* file, const WChar* uuid, const char* letter);

// Arrays and bytes.
GX_API void CH_intercept_print_long_array(FILE* file, const int32_t* values, int64_t count,
                                          const char* letter);
GX_API void CH_intercept_print_short_array(FILE* file, const int16_t* values, int64_t count,
                                           const char* letter);
GX_API void CH_intercept_print_int64_array(FILE* file, const int64_t* values, int64_t count,
                                           const char* letter);
GX_API void CH_intercept_print_fid_array(FILE* file, const int64_t* ids, int64_t count,
                                         const char* letter);
GX_API void CH_intercept_print_lfloat_array(FILE* file, const double* values, int64_t count,
                                            const char* letter);
GX_API void CH_intercept_print_wcharptr_array(FILE* file, const WChar* const* values, int64_t count,
                                              const char* letter);
GX_API void CH_intercept_print_block(FILE* file, const void* bytes, int64_t count,
                                     const char* letter);
// `given` of the bytes are there, of `total`.
GX_API void CH_intercept_print_bytes(FILE* file, const void* bytes, int64_t given, int64_t total,
                                     const char* letter);
GX_API void CH_intercept_print_blob_seg(FILE* file, const void* bytes, int64_t count, int32_t last,
                                        const char* letter);
GX_API void CH_intercept_print_blob_end(FILE* file, int64_t total, int32_t flush,
                                        const char* letter);

#endif  // KOB_CLIENT_TRACE_INTERCEPT_H_
