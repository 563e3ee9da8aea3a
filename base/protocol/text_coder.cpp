#include "base/protocol/text_coder.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "base/system/names.h"

namespace kob {
namespace {

constexpr WChar kFirstPlain = 0x20, kLastPlain = 0x7E;

template <class Unit>
bool is_plain_unit(Unit unit) {
  return unit >= kFirstPlain && unit <= kLastPlain;
}

}  // namespace

int32_t TextCoder::use(void* converter, FromWide from_wide, ToWide to_wide, Rules rules) try {
  converter_ = converter;
  from_wide_ = from_wide;
  to_wide_ = to_wide;
  rules_ = rules;
  ascii_is_plain_ = false;
  // Nearly all texts are names in ASCII, and the converter costs more than the rest of an item. So
  // it is asked once whether it would change any of them.
  Text all;
  std::string same;
  for (WChar unit = kFirstPlain; unit <= kLastPlain; ++unit) {
    all += unit;
    same += static_cast<char>(unit);
  }
  std::span<const char> bytes;
  ascii_is_plain_ = encode(all, &bytes) == GXE_SUCCESS && bytes.size() == same.size() + 1 &&
                    std::equal(same.begin(), same.end(), bytes.begin());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

char* TextCoder::room(size_t size) try {
  if (buffer_.size() < size) buffer_.resize(std::max<size_t>(size, 1024));
  return buffer_.data();
} catch (const std::exception&) {  // bad_alloc or length_error
  return nullptr;
}

int32_t TextCoder::encode(TextView text, std::span<const char>* bytes) {
  if (!from_wide_) return GXE_FAILED;
  if (text.size() > INT_MAX / 4 - 4) return GXE_FAILED;
  if (ascii_is_plain_ && std::all_of(text.begin(), text.end(), is_plain_unit<WChar>)) {
    char* to = room(text.size() + 1);
    if (!to) return kNoMemory;
    std::copy(text.begin(), text.end(), to);
    to[text.size()] = 0;
    *bytes = {to, text.size() + 1};
    return GXE_SUCCESS;
  }
  if (rules_.strict && has_half_character(text)) return GXE_CODEPAGE_CONVERSION;
  // SCSU and UTF-8 take at most 3 bytes a unit; other converters tell when they want more.
  size_t size = 3 * text.size() + 4;
  for (int attempt = 0;; ++attempt) {
    char* to = room(size);
    if (!to) return kNoMemory;
    int32_t count = 0;
    const int32_t status = from_wide_(converter_, to, static_cast<int32_t>(size) - 1, text.data(),
                                      static_cast<int32_t>(text.size()), &count);
    if (status == GXE_BUFFER_TOO_SMALL && attempt == 0 && count > 0) {
      size = static_cast<size_t>(count) + 2;
      continue;
    }
    if (status != GXE_SUCCESS) return status;
    to[count] = 0;
    *bytes = {to, static_cast<size_t>(count) + 1};
    return GXE_SUCCESS;
  }
}

int32_t TextCoder::encode(TextView text, std::span<char> slot) {
  std::span<const char> bytes;
  if (int32_t status = encode(text, &bytes)) return status;
  if (bytes.size() > slot.size()) return GXE_BUFFER_TOO_SMALL;
  std::copy(bytes.begin(), bytes.end(), slot.begin());
  return GXE_SUCCESS;
}

int32_t TextCoder::decode(std::span<const char> bytes, std::span<WChar> field) {
  if (!to_wide_) return GXE_FAILED;
  if (field.empty()) return GXE_BUFFER_TOO_SMALL;
  if (bytes.empty()) {
    field[0] = 0;
    return GXE_SUCCESS;
  }
  if (ascii_is_plain_ && std::all_of(bytes.begin(), bytes.end(), is_plain_unit<char>)) {
    if (bytes.size() >= field.size()) return GXE_BUFFER_TOO_SMALL;
    *std::copy(bytes.begin(), bytes.end(), field.begin()) = 0;
    return GXE_SUCCESS;
  }
  int32_t count = 0;
  const int32_t status = to_wide_(converter_, field.data(),
                                  static_cast<int32_t>(std::min<size_t>(field.size(), INT_MAX)),
                                  bytes.data(), static_cast<int32_t>(bytes.size()), &count);
  if (status != GXE_SUCCESS) return status;
  // A converter is content with a text that leaves no room for the terminator.
  if (static_cast<size_t>(count) >= field.size()) return GXE_BUFFER_TOO_SMALL;
  field[count] = 0;
  return GXE_SUCCESS;
}

int32_t TextCoder::decode(std::span<const char> bytes, WChar** text) {
  *text = nullptr;
  // Nothing that a byte stands for takes more than two units. ASCII, which nearly all texts are,
  // takes one.
  const bool is_plain = ascii_is_plain_ && std::ranges::all_of(bytes, is_plain_unit<char>);
  const size_t units = (is_plain ? 1 : 2) * bytes.size() + 1;
  auto* made = static_cast<WChar*>(std::malloc(units * sizeof(WChar)));
  if (!made) return kNoMemory;
  const int32_t status = decode(bytes, std::span(made, units));
  if (status == GXE_SUCCESS) {
    *text = made;
  } else {
    std::free(made);
  }
  return status;
}

int32_t TextCoder::decode_slot(std::span<const char> slot, std::span<WChar> field) try {
  const auto end = std::find(slot.begin(), slot.end(), '\0');
  if (!rules_.zeros_inside) return decode(slot.first(end - slot.begin()), field);
  // The whole slot is decoded, and the text ends at its first unit 0.
  Text wide(2 * slot.size() + 1, u'\0');
  if (int32_t status = decode(slot, std::span(wide.data(), wide.size()))) return status;
  return put(field, view(wide.c_str()));
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace kob
