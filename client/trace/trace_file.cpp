#include "client/trace/trace_file.h"

#include <cstdio>
#include <cstring>
#include <string>

#include "base/protocol/turn.h"
#include "base/system/codepage.h"
#include "base/system/environment.h"
#include "base/system/process_mutex.h"
#include "base/system/text.h"
#include "base/thread/kept_by_thread.h"
#include "client/trace/log_name.h"
#include "client/trace/output.h"
#include "client/trace/traced.h"

namespace kob::trace {

thread_local constinit uint32_t mode = 0;

namespace {

const bool mode_is_known = [] {
  mode_of_trace = [] { return &mode; };
  return true;
}();

constexpr uint32_t kDefaultMode = kCalls | kValues | kFlush | kLongClock;

// What the thread's trace has beside its mode.
struct Trace {
  FILE* file = nullptr;
  std::string name = "EMPTY";  // empty once a trace was switched off
  std::string converted;

  // What the thread still calls on its way out finds the trace off.
  ~Trace() {
    mode = 0;
    if (file) std::fclose(file);
    file = nullptr;
  }
};
Trace& own() {
  return kept_by_thread<Trace>();
}

// Held while a file is named and opened: two threads never take the same number.
ProcessMutex& switch_mutex() {
  static ProcessMutex mutex;
  return mutex;
}

uint32_t parse_mode(const char* letters) {
  if (!letters || !*letters) return kDefaultMode;
  uint32_t bits = kCalls;
  for (; *letters; ++letters) {
    switch (*letters | 0x20) {
      case 'v':
        bits |= kValues;
        break;
      case 'f':
        bits |= kFlush;
        break;
      case 'h':
        bits |= kLongClock;
        break;
      case 'm':
        bits |= kShortClock;
        break;
      case 'a':
        bits |= kLevelA;
        break;
      case 'b':
        bits |= kLevelB;
        break;
      default:
        break;
    }
  }
  return bits;
}

struct Settings {
  uint32_t mode = 0;  // 0: there is no location
  std::string folder, base;
  log_name::Format format;
};

int32_t parse_settings(const char* location, const char* letters, Settings* settings) {
  if (!location) return GXE_NULL_POINTER;
  if (!*location) {
    std::fputs("Trace file not set/provided.\n", stderr);
    return GXE_SUCCESS;
  }
  if (int32_t status = log_name::split(location, &settings->folder, &settings->base)) return status;
  if (settings->base.empty()) settings->base = "gx_trace";
  settings->mode = parse_mode(letters);
  settings->format = log_name::from_environment();
  if (settings->format.form <= log_name::kPlain) settings->format.form = log_name::kNumbered;
  return GXE_SUCCESS;
}

int32_t open_file(const Settings& settings) {
  const std::lock_guard guard(switch_mutex());
  if (mode) return GXE_TRACE_ALREADY_ON;
  log_name::NewFile made = log_name::create(settings.format, settings.folder, settings.base, "w+");
  if (!made.file) return GXE_FILE_IO;
  if (made.path.size() >= sizeof GXS_TRACEINFO::name) {
    std::fclose(made.file);
    std::remove(made.path.c_str());
    return GXE_FILE_IO;
  }
  own().name = std::move(made.path);
  own().file = made.file;
  mode = settings.mode;
  return GXE_SUCCESS;
}

int32_t open_at(const char* location, const char* letters) {
  Settings settings;
  if (int32_t status = parse_settings(location, letters, &settings)) {
    // An application does not fail because nobody can watch it.
    std::fprintf(stderr, "Unable to create client trace file, error = %d\n", status);
    return GXE_SUCCESS;
  }
  return settings.mode ? open_file(settings) : GXE_SUCCESS;
}

}  // namespace

void write(const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  print(own().file, pattern, arguments);
  va_end(arguments);
}

void flush() {
  if (own().file) std::fflush(own().file);
}

FILE* stream() {
  return own().file;
}

const char* to_ansi(TextView text) {
  constexpr const char* kFailed = "ERROR converting string from UTF16 to ansi";
  try {
    const auto narrow_text = narrow(text);
    if (!narrow_text) return kFailed;
    own().converted = *narrow_text;
    return own().converted.c_str();
  } catch (const std::bad_alloc&) {
    return kFailed;
  }
}

int32_t start_from_environment() {
  if (mode & kCalls) return GXE_SUCCESS;
  const auto location = environment::get("KOBTRACELOC");
  if (!location) return GXE_SUCCESS;
  if (location->empty()) return GXE_TRACE_LOCATION_NOT_SET;
  const auto letters = environment::get("KOBTRACEMODE");
  return GXS_trace_open_file(location->c_str(), letters ? letters->c_str() : nullptr);
}

}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;

int32_t GXS_trace_start_from_env(void) {
  return detail::guarded(start_from_environment);
}

int32_t GXS_trace_parse_settings(const char* location, const char* letters, uint32_t* out_mode,
                                 char* folder, char* base, int32_t* start, uint32_t* form) {
  if (!location || !out_mode || !folder || !base || !start || !form) return GXE_NULL_POINTER;
  return detail::guarded([&] {
    Settings settings;
    const int32_t status = parse_settings(location, letters, &settings);
    *out_mode = settings.mode;
    std::strcpy(folder, settings.folder.c_str());
    std::strcpy(base, settings.base.c_str());
    *start = settings.format.start;
    *form = settings.format.form;
    return status;
  });
}

int32_t GXS_trace_open_file(const char* location, const char* letters) {
  return detail::guarded([&] { return open_at(location, letters); });
}

int32_t GX_trace_on(const char* location, const char* letters) {
  return GXS_trace_open_file(location, letters);
}

int32_t GX_trace_onW(const WChar* location, const WChar* letters) {
  if (mode) return GXE_TRACE_ALREADY_ON;
  return detail::guarded([&] {
    char narrow_location[1024], narrow_letters[10];
    int32_t status = location ? put_narrow(narrow_location, view(location)) : GXE_SUCCESS;
    if (!status && letters) status = put_narrow(narrow_letters, view(letters));
    if (status) return status;
    return open_at(location ? narrow_location : nullptr, letters ? narrow_letters : nullptr);
  });
}

int32_t GX_trace_off(void) {
  const std::lock_guard guard(switch_mutex());
  if (!mode) return GXE_TRACE_ALREADY_OFF;
  mode = 0;
  std::fclose(own().file);
  own().file = nullptr;
  own().name.clear();
  return GXE_SUCCESS;
}

int32_t GXS_traceinfo_get_filename(char** name) {
  if (!name || !*name) return GXE_NULL_POINTER;
  return detail::guarded([&] {
    const std::string_view own_name = own().name;
    if (own_name.empty()) return GXE_FAILED;
    (*name)[own_name.copy(*name, sizeof GXS_TRACEINFO::name - 1)] = 0;
    return GXE_SUCCESS;
  });
}

int32_t GXS_traceinfo_get_trace_info(GXS_TRACEINFO* info) {
  if (!info) return GXE_NULL_POINTER;
  *info = {mode ? own().file : nullptr, mode, 0, {}};
  char* name = info->name;
  return GXS_traceinfo_get_filename(&name);
}

const char* GXS_apitrace_to_ansi(const WChar* text) {
  return to_ansi(view(text));
}
