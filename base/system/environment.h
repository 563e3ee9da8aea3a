// The process environment. All of the library reads and writes it here, behind one lock, since the
// C library lets a reader crash while another thread writes. Values that hold already stay. In a
// setuid program the variables that its caller has set are not there.
#ifndef KOB_BASE_SYSTEM_ENVIRONMENT_H_
#define KOB_BASE_SYSTEM_ENVIRONMENT_H_

#include <functional>
#include <optional>
#include <string>

#include "kob/types.h"

namespace kob::environment {

std::optional<std::string> get(const char* name);
// The value, or nothing when it is unset or empty.
std::optional<std::string> get_non_empty(const char* name);
void set(const char* name, const std::string& value);
void unset(const char* name);
// "NAME=value"; without a value the variable is removed. False for a text without a name or "=".
bool put(std::string_view setting);
// Runs what reads the environment by itself, as libraries do, while nobody changes it.
GX_API void while_it_rests(const std::function<void()>& work);
// Within that: is this ("NAME=value") what the caller of a setuid program has set?
bool is_of_caller(std::string_view setting);

}  // namespace kob::environment

// The value, valid until the thread asks for the same variable again; null when it is not set.
GX_API char* GXS_getenv(const char* name);
GX_API WChar* GXS_getenvW(const WChar* name);
// "NAME=value"; "NAME=" removes the variable. -1 for anything else.
GX_API int32_t GXS_putenv(const char* setting);
GX_API int32_t GXS_putenvW(const WChar* setting);

#endif  // KOB_BASE_SYSTEM_ENVIRONMENT_H_
