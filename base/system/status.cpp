#include <algorithm>
#include <array>
#include <string_view>

#include "kob/error.h"

namespace {

constexpr int kErrors = 668;   // 0 to -667
constexpr int kWarnings = 30;  // -1000 to -1029
constexpr std::string_view kNoText = "Invalid Error Code";

struct Texts {
  std::array<std::string_view, kErrors> errors;
  std::array<std::string_view, kWarnings> warnings;

  constexpr Texts() {
    errors.fill(kNoText);
    warnings.fill(kNoText);
#define KOB_STATUS(name, number, text) at(number) = text;
#include "kob/status_codes.inc"
#undef KOB_STATUS
  }

  constexpr std::string_view& at(int code) {
    return code > -1000 ? errors[-code] : warnings[-1000 - code];
  }
};

constexpr Texts kTexts;

static_assert(std::ranges::all_of(kTexts.errors,
                                  [](auto text) { return text.size() < GX_ERROR_TEXT_SIZE; }));

template <class Char>
int32_t copy_text(int32_t code, Char* buffer) {
  if (!buffer) return GXE_NULL_POINTER;
  const bool error = code <= 0 && code > -kErrors;
  const bool warning = code <= -1000 && code > -1000 - kWarnings;
  if (!error && !warning) return GXE_INVALID_PARAMETER;

  const std::string_view text = error ? kTexts.errors[-code] : kTexts.warnings[-1000 - code];
  *std::ranges::copy(text, buffer).out = 0;
  return text == kNoText ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

}  // namespace

int32_t GX_error_get_string(int32_t code, char* text) {
  return copy_text(code, text);
}

int32_t GX_error_get_stringW(int32_t code, WChar* text) {
  return copy_text(code, text);
}
