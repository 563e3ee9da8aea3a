// The items of which every request is made: numbers, texts, arrays, blobs. All return 0 or a
// status: GXE_FAILED when the transport failed or the peer sent more than there is room for,
// kNoMemory, or that of a text that cannot be converted.
#ifndef KOB_BASE_PROTOCOL_PRIMITIVES_H_
#define KOB_BASE_PROTOCOL_PRIMITIVES_H_

#include "base/protocol/channel.h"
#include "base/protocol/fields.h"
#include "kob/date.h"

GX_API int32_t CH_write_long(CHANLSYS* channel, int32_t value);
GX_API int32_t CH_read_long(CHANLSYS* channel, int32_t* value);
GX_API int32_t CH_write_ulong(CHANLSYS* channel, uint32_t value);
GX_API int32_t CH_read_ulong(CHANLSYS* channel, uint32_t* value);
GX_API int32_t CH_write_short(CHANLSYS* channel, int16_t value);
GX_API int32_t CH_read_short(CHANLSYS* channel, int16_t* value);
GX_API int32_t CH_write_int64(CHANLSYS* channel, int64_t value);
GX_API int32_t CH_read_int64(CHANLSYS* channel, int64_t* value);
GX_API int32_t CH_write_uint64(CHANLSYS* channel, uint64_t value);
GX_API int32_t CH_read_uint64(CHANLSYS* channel, uint64_t* value);
GX_API int32_t CH_write_float(CHANLSYS* channel, float value);
GX_API int32_t CH_read_float(CHANLSYS* channel, float* value);
GX_API int32_t CH_write_lfloat(CHANLSYS* channel, double value);
GX_API int32_t CH_read_lfloat(CHANLSYS* channel, double* value);
GX_API int32_t CH_write_oledate(CHANLSYS* channel, double value);
GX_API int32_t CH_read_oledate(CHANLSYS* channel, double* value);
GX_API int32_t CH_write_juliandn(CHANLSYS* channel, double value);
GX_API int32_t CH_read_juliandn(CHANLSYS* channel, double* value);
GX_API int32_t CH_write_date(CHANLSYS* channel, const GX_TM* value);
GX_API int32_t CH_read_date(CHANLSYS* channel, GX_TM* value);
GX_API int32_t CH_write_envp(CHANLSYS* channel, const GX_SYSTEM_ENVELOPE* value);
GX_API int32_t CH_read_envp(CHANLSYS* channel, GX_SYSTEM_ENVELOPE* value);
// 38 characters and their terminator.
GX_API int32_t CH_write_uuid(CHANLSYS* channel, const WChar* uuid);
GX_API int32_t CH_read_uuid(CHANLSYS* channel, WChar* uuid);
GX_API int32_t CH_write_block(CHANLSYS* channel, const void* bytes, uint32_t count);
GX_API int32_t CH_read_block(CHANLSYS* channel, void* bytes, uint32_t count);
// Only within a process; else GXE_RELEASE_UNSUPPORTED.
int32_t CH_write_timestamptz_info(CHANLSYS* channel, const GX_DBTIMESTAMPTZINFO* value);
int32_t CH_read_timestamptz_info(CHANLSYS* channel, GX_DBTIMESTAMPTZINFO* value);

// Texts. The plain readers are for server programs: their buffer must hold 4,096 units, or 4,097
// bytes. The safe ones take `limit` units and a terminator, which counts in for 8-bit text.
GX_API int32_t CH_write_string(CHANLSYS* channel, const WChar* text);
GX_API int32_t CH_read_string(CHANLSYS* channel, WChar* text);
GX_API int32_t CH_read_safe_string(CHANLSYS* channel, WChar* text, int32_t limit);
GX_API int32_t CH_write_nstring(CHANLSYS* channel, const WChar* text);
GX_API int32_t CH_read_nstring(CHANLSYS* channel, WChar* text);
GX_API int32_t CH_read_safe_nstring(CHANLSYS* channel, WChar* text, int32_t limit);
GX_API int32_t CH_write_nstring_91(CHANLSYS* channel, const WChar* text);
GX_API int32_t CH_read_nstring_91(CHANLSYS* channel, WChar* text);
GX_API int32_t CH_write_astring(CHANLSYS* channel, const char* text);
GX_API int32_t CH_read_astring(CHANLSYS* channel, char* text);
GX_API int32_t CH_read_safe_astring(CHANLSYS* channel, char* text, int32_t limit);
// Null or a text, which the reader allocates. Within a process an empty text arrives as null.
GX_API int32_t CH_write_dynamic_string(CHANLSYS* channel, const WChar* text);
GX_API int32_t CH_read_dynamic_string(CHANLSYS* channel, WChar** text);
GX_API int32_t CH_write_dynamic_astring(CHANLSYS* channel, const char* text);
GX_API int32_t CH_read_dynamic_astring(CHANLSYS* channel, char** text);

// Arrays. Both sides know the count, but for short arrays, whose reader stores it; inside the
// library read_short_array knows the room as well.
GX_API int32_t CH_write_long_array(CHANLSYS* channel, const int32_t* values, uint32_t count);
GX_API int32_t CH_read_long_array(CHANLSYS* channel, int32_t* values, uint32_t count);
GX_API int32_t CH_write_short_array(CHANLSYS* channel, int16_t count, const int16_t* values);
GX_API int32_t CH_read_short_array(CHANLSYS* channel, int16_t* count, int16_t* values);
GX_API int32_t CH_write_lfloat_array(CHANLSYS* channel, const double* values, uint32_t count);
GX_API int32_t CH_read_lfloat_array(CHANLSYS* channel, double* values, uint32_t count);
GX_API int32_t CH_write_fid_array(CHANLSYS* channel, const int64_t* values, int64_t count);
GX_API int32_t CH_read_fid_array(CHANLSYS* channel, int64_t* values, int64_t count);
int32_t CH_write_int64_array(CHANLSYS* channel, const int64_t* values, int64_t count);
int32_t CH_read_int64_array(CHANLSYS* channel, int64_t* values, int64_t count);
// The pointers themselves, within a process. The texts must live until the writer's next item is
// written, and the reader copies them before it takes that one.
GX_API int32_t CH_write_wcharptr_array(CHANLSYS* channel, const WChar* const* values,
                                       int64_t count);
GX_API int32_t CH_read_wcharptr_array(CHANLSYS* channel, const WChar** values, int64_t count);

// Blobs: segments, then an end with the total length.
GX_API int32_t CH_write_blob_seg(CHANLSYS* channel, const char* bytes, int32_t length,
                                 int32_t last);
GX_API int32_t CH_read_blob_seg(CHANLSYS* channel, char* bytes, int32_t* length, int32_t* last);
GX_API int32_t CH_write_blob_end(CHANLSYS* channel, int32_t total, int32_t end_record);
GX_API int32_t CH_read_blob_end(CHANLSYS* channel, int32_t total, int32_t end_record);

// Exactly n bytes on a socket: n, what came before the peer closed it, or -1.
GX_API int32_t CH_readn(int32_t socket, void* buffer, int32_t n);
GX_API int32_t CH_writen(int32_t socket, const void* buffer, int32_t n);

GX_API bool_t xdr_GX_DATE(XDR* xdr, GX_TM* date);
GX_API bool_t xdr_ENVELOPE(XDR* xdr, GX_SYSTEM_ENVELOPE* envelope);
GX_API bool_t xdr_GX_ENVELOPE(XDR* xdr, GX_ENVELOPE* envelope);

namespace kob {

// As CH_write_string, for a field of a record, which may lack its terminator.
int32_t write_string(CHANLSYS* channel, TextView text);
// Texts that nobody may see, as CH_write_string, CH_write_astring and their safe readers: the
// intercept file shows "*******" in their place.
int32_t write_secret(CHANLSYS* channel, const WChar* text);
int32_t write_secret(CHANLSYS* channel, const char* text);
int32_t read_secret(CHANLSYS* channel, WChar* text, int32_t limit);
int32_t read_secret(CHANLSYS* channel, char* text, int32_t limit);

// The texts of CH_write_wcharptr_array, whose writer waits until they are copied. When the link is
// closed meanwhile he gets them back only then, too.
GX_API int32_t read_texts(CHANLSYS* channel, int64_t count, std::vector<Text>* texts);

// A segment into a buffer whose room is known. A longer one, or a negative length, is GXE_FAILED.
int32_t read_blob_segment(CHANLSYS* channel, std::span<char> room, int32_t* length, int32_t* last);

int32_t read_short_array(CHANLSYS* channel, std::span<int16_t> room, int16_t* count);

// The form of strings for peers from before 92007.
inline bool has_old_strings(const CHANLSYS* channel) {
  return !speaks(channel, kScsuTexts);
}

// One item of an XDR stream. `fields` gets an XdrFields.
template <class Fields>
int32_t write_xdr(XDR* xdr, Fields&& fields, bool old_strings = false) {
  if (!begin_write(xdr)) return GXE_FAILED;
  XdrFields f(xdr, old_strings);
  fields(f);
  return f.status();
}
// What the item still holds is skipped, also after a failure that left the stream in step.
template <class Fields>
int32_t read_xdr(XDR* xdr, Fields&& fields, bool old_strings = false) {
  if (!begin_read(xdr)) return GXE_FAILED;
  XdrFields f(xdr, old_strings);
  fields(f);
  if (!f.is_lost()) f.check(xdrrec_skiprecord(xdr));
  return f.status();
}

// One item of fields on whichever transport: `fields` gets an XdrFields or a Posts.
template <class Fields>
int32_t write_fields(CHANLSYS* channel, Fields&& fields) {
  return on_transport(
      channel, [&](XDR* xdr) { return write_xdr(xdr, fields, has_old_strings(channel)); },
      [&](CMEM_END& end) {
        Posts f(end, Posts::kWrite);
        fields(f);
        return f.status();
      });
}
template <class Fields>
int32_t read_fields(CHANLSYS* channel, Fields&& fields) {
  return on_transport(
      channel, [&](XDR* xdr) { return read_xdr(xdr, fields, has_old_strings(channel)); },
      [&](CMEM_END& end) {
        Posts f(end, Posts::kRead);
        fields(f);
        return f.status();
      });
}

inline int32_t status_of(bool moved) {
  return moved ? GXE_SUCCESS : GXE_FAILED;
}

// One item that goes in its fields over XDR, and as it lies in memory within a process.
template <class T, class Fields>
int32_t write_whole(CHANLSYS* channel, const T& value, Fields&& fields) {
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) { fields(f, const_cast<T&>(value)); });
      },
      [&](CMEM_END& end) { return status_of(end.post(value)); });
}
template <class T, class Fields>
int32_t read_whole(CHANLSYS* channel, T& value, Fields&& fields) {
  return on_transport(
      channel, [&](XDR* xdr) { return read_xdr(xdr, [&](XdrFields& f) { fields(f, value); }); },
      [&](CMEM_END& end) { return status_of(end.take(value)); });
}

template <class T>
int32_t write_value(CHANLSYS* channel, T value) {
  return write_fields(channel, [&](auto& f) { f(value); });
}
template <class T>
int32_t read_value(CHANLSYS* channel, T* value) {
  return read_fields(channel, [&](auto& f) { f(*value); });
}

// A number as the item of its type, which the intercept file then shows.
inline int32_t write_number(CHANLSYS* channel, int16_t value) {
  return CH_write_short(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, int16_t* value) {
  return CH_read_short(channel, value);
}
inline int32_t write_number(CHANLSYS* channel, int32_t value) {
  return CH_write_long(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, int32_t* value) {
  return CH_read_long(channel, value);
}
inline int32_t write_number(CHANLSYS* channel, uint32_t value) {
  return CH_write_ulong(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, uint32_t* value) {
  return CH_read_ulong(channel, value);
}
inline int32_t write_number(CHANLSYS* channel, int64_t value) {
  return CH_write_int64(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, int64_t* value) {
  return CH_read_int64(channel, value);
}
inline int32_t write_number(CHANLSYS* channel, uint64_t value) {
  return CH_write_uint64(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, uint64_t* value) {
  return CH_read_uint64(channel, value);
}
inline int32_t write_number(CHANLSYS* channel, float value) {
  return CH_write_float(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, float* value) {
  return CH_read_float(channel, value);
}
inline int32_t write_number(CHANLSYS* channel, double value) {
  return CH_write_lfloat(channel, value);
}
inline int32_t read_number(CHANLSYS* channel, double* value) {
  return CH_read_lfloat(channel, value);
}

// The status with which a server begins its answer. None is positive: where one is, the two sides
// are out of step.
inline int32_t read_status(CHANLSYS* channel, int32_t* status) {
  if (CH_read_long(channel, status)) return GXE_FAILED;
  if (*status <= 0) return GXE_SUCCESS;
  close_link(channel);
  return GXE_FAILED;
}

int32_t data_waiting(XDR* xdr);

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_PRIMITIVES_H_
