#include "base/system/text.h"

#include <unicode/ustring.h>

#include <algorithm>

#include "base/system/is_ascii.h"
#include "base/system/whole_characters.h"

namespace kob {
namespace {

void copy_ascii(TextView text, char* bytes) {
  for (size_t i = 0; i < text.size(); ++i) bytes[i] = static_cast<char>(text[i]);
}

}  // namespace

std::optional<Text> widen(std::string_view text) {
  if (text.size() > INT32_MAX) return std::nullopt;
  if (is_ascii(text)) return Text(text.begin(), text.end());
  // UTF-16 never needs more units than UTF-8 has bytes.
  Text wide(text.size(), u'\0');
  int32_t length = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(wide.data(), static_cast<int32_t>(wide.size()), &length, text.data(),
                static_cast<int32_t>(text.size()), &error);
  if (U_FAILURE(error)) return std::nullopt;
  wide.resize(length);
  return wide;
}

std::optional<std::string> narrow(TextView text) {
  // A unit takes up to three bytes; a surrogate pair, two units, takes four.
  if (text.size() > INT32_MAX / 3) return std::nullopt;
  const bool has_units_as_bytes = is_ascii(text);
  std::string bytes(text.size() * (has_units_as_bytes ? 1 : 3), '\0');
  if (has_units_as_bytes) {
    copy_ascii(text, bytes.data());
    return bytes;
  }
  int32_t length = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strToUTF8(bytes.data(), static_cast<int32_t>(bytes.size()), &length, text.data(),
              static_cast<int32_t>(text.size()), &error);
  if (U_FAILURE(error)) return std::nullopt;
  bytes.resize(length);
  return bytes;
}

// What follows throws nothing: functions without W use it outside of any guard.

int32_t put_narrow(std::span<char> buffer, TextView text) try {
  if (text.size() < buffer.size() && is_ascii(text)) {
    copy_ascii(text, buffer.data());
    buffer[text.size()] = '\0';
    return GXE_SUCCESS;
  }
  const std::optional<std::string> bytes = narrow(text);
  if (!bytes) return GXE_CODEPAGE_CONVERSION;
  if (bytes->size() >= buffer.size()) return GXE_BUFFER_TOO_SMALL;
  bytes->copy(buffer.data(), bytes->size());
  buffer[bytes->size()] = '\0';
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t put_narrow_part(std::span<char> buffer, TextView text) try {
  const std::optional<std::string> bytes = narrow(text);
  if (!bytes) return GXE_CODEPAGE_CONVERSION;
  const std::string_view part = whole_characters(*bytes, buffer.size() - 1);
  part.copy(buffer.data(), part.size());
  buffer[part.size()] = '\0';
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

Widened::Widened(NarrowText argument) {
  if (!argument.text) return;
  // Longer than the limit is told without looking for the end of what may be no text at all.
  const size_t length = argument.limit == SIZE_MAX ? strlen(argument.text)
                                                   : strnlen(argument.text, argument.limit + 1);
  if (length > argument.limit) {
    status_ = argument.too_long;
    return;
  }
  try {
    std::optional<Text> wide = widen({argument.text, length});
    present_ = wide.has_value();
    if (wide) text_ = std::move(*wide);
    if (!wide) status_ = GXE_CODEPAGE_CONVERSION;
  } catch (const std::bad_alloc&) {
    status_ = GXE_OUT_OF_MEMORY;
  }
}

WidenedArray::WidenedArray(int64_t count, const char* const* texts) : present_(texts != nullptr) {
  if (!texts) return;
  count = std::max<int64_t>(count, 0);
  try {
    texts_.reserve(count);
    pointers_.reserve(count + 1);
  } catch (const std::bad_alloc&) {
    status_ = GXE_OUT_OF_MEMORY;
    return;
  }
  for (int64_t i = 0; i < count; ++i) {
    texts_.emplace_back(NarrowText{texts[i]});
    if (status_ == GXE_SUCCESS) status_ = texts_.back().status();
    pointers_.push_back(texts_.back().get());
  }
  pointers_.push_back(nullptr);  // an array without texts is no missing one
}

}  // namespace kob
