// Wide strings as the exported helpers handle them: NUL-terminated UTF-16, lengths in units, -1 for
// a length that runs to the terminator. Server libraries and the code at the edges use these;
// inside the library text.h is shorter and safer.
#ifndef KOB_BASE_SYSTEM_WIDE_STRING_H_
#define KOB_BASE_SYSTEM_WIDE_STRING_H_

#include <cstdarg>

#include "base/system/text.h"
#include "kob/types.h"

// As their C library namesakes; GXS_wstrcount counts code points.
GX_API int32_t GXS_wstrlen(const WChar* text);
GX_API WChar* GXS_wstrcpy(WChar* to, const WChar* from);
GX_API WChar* GXS_wstrncpy(WChar* to, const WChar* from, int32_t n);
GX_API WChar* GXS_wstrcat(WChar* to, const WChar* from);
GX_API WChar* GXS_wstrncat(WChar* to, const WChar* from, int32_t n);
GX_API int32_t GXS_wstrcmp(const WChar* a, const WChar* b);
GX_API int32_t GXS_wstrncmp(const WChar* a, const WChar* b, int32_t n);
GX_API int32_t GXS_wstrcasecmp(const WChar* a, const WChar* b);
GX_API int32_t GXS_wstrncasecmp(const WChar* a, const WChar* b, int32_t n);
GX_API WChar* GXS_wstrchr(const WChar* text, WChar unit);
GX_API WChar* GXS_wstrrchr(const WChar* text, WChar unit);
GX_API WChar* GXS_wstrstr(const WChar* text, const WChar* part);
GX_API WChar* GXS_wstrrstr(const WChar* text, const WChar* part);
GX_API int32_t GXS_wstrcspn(const WChar* text, const WChar* set);
GX_API int32_t GXS_wstrcount(const WChar* text, int32_t length);
GX_API WChar* GXS_wstrtok(WChar* text, const WChar* delimiters, WChar** state);
GX_API WChar* GXS_wmemcpy(WChar* to, const WChar* from, int32_t n);
GX_API WChar* GXS_wmemset(WChar* to, WChar unit, int32_t n);
GX_API WChar* GXS_wstrdup(const WChar* text);  // null without memory

// Cuts trailing blanks in place; a text of nothing but blanks keeps one.
GX_API WChar* GXS_wstr_remove_trailing_blank(WChar* text);
// Wide texts are stored as they are, so these do nothing.
GX_API void GXS_wstr_from_storage(WChar* text, int32_t length);
GX_API void GXS_wstr_to_storage(WChar* text, int32_t length);
// Gives ICU's caches back at the end of the process.
GX_API void GXS_wstr_cleanup(void);
GX_API const char* GXS_icu_getDefaultLocaleID(void);

// First and last occurrence without regard to case; null for none.
GX_API WChar* GXS_wstrcasestr(const WChar* text, const WChar* part);
GX_API WChar* GXS_wstrrcasestr(const WChar* text, const WChar* part);
// Compares after NFKC case folding: a ligature equals its letters.
GX_API int32_t GXS_wstrfoldcasecmp(const WChar* a, int32_t a_length, const WChar* b,
                                   int32_t b_length);
// A new text with the first occurrence replaced; null when there is none.
GX_API WChar* GXS_wstrrep(const WChar* text, const WChar* part, const WChar* replacement);
// A new text with all occurrences replaced, without regard to case. GXE_NULL_POINTER, or -999
// without memory.
GX_API int32_t GXS_wstrcaserep(const WChar* text, const WChar* part, const WChar* replacement,
                               WChar** result);

// Decimal digits behind an optional sign; white space is not skipped.
GX_API int32_t GXS_wtoi(const WChar* text);
GX_API int64_t GXS_wtol(const WChar* text);
GX_API int32_t GXS_WCharIsDigit(WChar unit, int32_t base, int32_t* value);

// Case mapping in place. GXE_BUFFER_TOO_SMALL when the result is longer than the capacity;
// `needed`, if given, receives its length. GXS_internal_wtoupper keeps the sharp s, which is "SS"
// otherwise; a null locale is that of the process.
GX_API int32_t GXS_wtolower(WChar* text, int32_t capacity, int32_t* needed);
GX_API int32_t GXS_wtoupper(WChar* text, int32_t capacity, int32_t* needed);
GX_API int32_t GXS_internal_wtolower(WChar* text, int32_t capacity, const char* locale,
                                     int32_t* needed);
GX_API int32_t GXS_internal_wtoupper(WChar* text, int32_t capacity, const char* locale,
                                     int32_t* needed);
// How GXS_wtolower and GXS_wtoupper map: with 1 as in "en_US_POSIX", which they begin with,
// otherwise as in the process's locale. To be called once, before other threads use them. Searches,
// and what the library does with names, never depend on the locale.
GX_API int32_t GXS_set_caseoption(int32_t option);

// Byte for unit, without a code page. A count of -1 runs through the terminator.
GX_API int32_t GXS_WCharsFromAChars(WChar* to, const char* from, int32_t count);
GX_API int32_t GXS_ACharsFromWChars(char* to, const WChar* from, int32_t count);

GX_API int32_t GXS_wstrtoUTF8(char* to, int32_t capacity, const WChar* from, int32_t from_length,
                              int32_t* length);
GX_API int32_t GXS_wstrfromUTF8(WChar* to, int32_t capacity, const char* from, int32_t from_length,
                                int32_t* length);

// Formatted text (format.h). The buffer must hold the result; inside the library use format_wide.
GX_API int32_t GXS_wsprintf(WChar* to, const char* pattern, ...);
GX_API int32_t GXS_wbigsprintf(WChar* to, const char* pattern, ...);
GX_API int32_t GXS_wvsprintf_chars(WChar* to, const char* pattern, va_list arguments);
GX_API int32_t GXS_wswprintf(WChar* to, const WChar* pattern, ...);
GX_API int32_t GXS_wsscanf(const WChar* from, const char* pattern, ...);

// A wide text and a narrow one. With `invariant` not 0 the narrow text is widened byte for unit,
// else from the process code page. Without memory compares give -1, the others null or -999.
GX_API int32_t GXS_wa_strcmp(const WChar* a, const char* b, void* reserved, int32_t invariant);
GX_API int32_t GXS_wa_strcasecmp(const WChar* a, const char* b, void* reserved, int32_t invariant);
GX_API int32_t GXS_wa_strncmp(const WChar* a, const char* b, int32_t n, void* reserved,
                              int32_t invariant);
GX_API int32_t GXS_wa_strncasecmp(const WChar* a, const char* b, int32_t n, void* reserved,
                                  int32_t invariant);
GX_API int32_t GXS_wa_strcat(WChar* to, const char* from, void* reserved, int32_t invariant);
GX_API WChar* GXS_wa_strstr(const WChar* text, const char* part, void* reserved, int32_t invariant);
GX_API WChar* GXS_wa_strrstr(const WChar* text, const char* part, void* reserved,
                             int32_t invariant);
GX_API WChar* GXS_wa_strcasestr(const WChar* text, const char* part, void* reserved,
                                int32_t invariant);
GX_API WChar* GXS_wa_strrcasestr(const WChar* text, const char* part, void* reserved,
                                 int32_t invariant);

namespace kob {

// What the library's own code needs of the above, on views.
bool equal_ignoring_case(TextView a, TextView b);
// Where `part` stands in `text` without regard to case: offset and length there, since a letter may
// have another length in the other case.
struct Found {
  size_t offset, length;
};
std::optional<Found> find_ignoring_case(TextView text, TextView part, size_t from = 0);
Text upper(TextView text);
Text lower(TextView text);

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_WIDE_STRING_H_
