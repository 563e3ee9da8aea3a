// Formatted text. One engine writes every formatted text of the library: SQL, trace, logs and the
// exported GXS_wsprintf. It is the C library's printf with these differences:
//
//   - "l" and no size mean a 32-bit integer; "ll" and "I64" a 64-bit one
//   - %s takes 8-bit text in the process code page, %S and %U wide text, %K the address of one
//     unit; a null text prints as an empty one
//   - the precision of a text counts characters, not bytes
//   - the result never depends on the process's locale
#ifndef KOB_BASE_SYSTEM_FORMAT_H_
#define KOB_BASE_SYSTEM_FORMAT_H_

#include <cstdarg>
#include <string>

#include "base/system/text.h"

namespace kob {

std::string format(const char* pattern, ...);
std::string format(const char* pattern, va_list arguments);

Text format_wide(const char* pattern, ...);
Text format_wide(const char* pattern, va_list arguments);
Text format_wide(const WChar* pattern, va_list arguments);

// For the exported functions, whose callers bring a buffer without its size: it must hold the
// result. Returns the length.
int32_t format_into(WChar* to, const char* pattern, va_list arguments);
int32_t format_into(WChar* to, const WChar* pattern, va_list arguments);

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_FORMAT_H_
