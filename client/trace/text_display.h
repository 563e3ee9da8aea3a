// Texts, bytes and envelopes on a listing, for programs that write one of their own.
#ifndef KOB_CLIENT_TRACE_TEXT_DISPLAY_H_
#define KOB_CLIENT_TRACE_TEXT_DISPLAY_H_

#include <stdio.h>

#include "kob/shape.h"
#include "kob/types.h"

// A wide text as UTF-8, "<null>" for none, cut with "..." behind it. The second two put it between
// double quotes. A buffer has 1,024 bytes; what the others return is valid until the thread's next
// call.
GX_API char* SSTR_to_buffer(const WChar* text, char* buffer);
GX_API const char* SSTR(const WChar* text);
GX_API char* GXS_sstr_to_buffer(const WChar* text, char* buffer);
GX_API const char* GXS_sstr(const WChar* text);

// How a text is displayed: an encoding, and its units or bytes as numbers.
enum {
  GXS_WSTR_UTF8 = 0x1,
  GXS_WSTR_UTF16 = 0x2,
  GXS_WSTR_ANSI = 0x4,
  GXS_WSTR_SCSU = 0x8,
  GXS_WSTR_OCTAL = 0x100,
  GXS_WSTR_DECIMAL = 0x400,
  GXS_WSTR_HEX = 0x10000,
  GXS_WSTR_BYTE_OCTAL = 0x20000,
  GXS_WSTR_BYTE_DECIMAL = 0x40000,
  GXS_WSTR_BYTE_HEX = 0x80000,
  GXS_WSTR_UTF8_TEXT = 0x100000,
  GXS_WSTR_UTF16_TEXT = 0x200000,
  GXS_WSTR_ANSI_TEXT = 0x400000,
  GXS_WSTR_SCSU_TEXT = 0x800000
};
// What a format means; `name`, of 16 bytes, may be null. Always 0.
GX_API int32_t GXS_get_wstr_format(uint32_t format, uint32_t* encoding, uint32_t* form, char* name);
// At most so many units, all for a negative length. Valid until the thread's next call.
GX_API const char* GXS_wsstr(const WChar* text, int32_t length, uint32_t format);
GX_API void GX_list_wstr(FILE* file, const char* label, const WChar* text, int32_t length,
                         uint32_t format, int32_t show_format, const char* indent);

GX_API void GX_list_hex_buffer(FILE* file, const void* bytes, uint32_t length, uint32_t limit,
                               const char* indent);
GX_API void GX_list_text_buffer(FILE* file, const char* text, uint32_t length, uint32_t limit,
                                const char* indent);
// With `check` an empty one is said to be so.
GX_API void GX_list_envelope(FILE* file, const GX_ENVELOPE* envelope, int32_t check,
                             const char* indent);
GX_API void GX_list_range(FILE* file, double min, double max, const char* axis, const char* indent);

// An indent so many columns wider than another, or narrower, in tabs and blanks. Returns its width;
// at most 95 tabs are written.
GX_API int32_t GXS_make_indent(char* indent, const char* base, int32_t extra);

#endif  // KOB_CLIENT_TRACE_TEXT_DISPLAY_H_
