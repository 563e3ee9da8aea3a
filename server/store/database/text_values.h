// Texts, UUIDs and documents of a database, in UTF-8, on their way to a client: into the record of
// a row, or straight into the block in which it travels.
#ifndef KOB_SERVER_STORE_DATABASE_TEXT_VALUES_H_
#define KOB_SERVER_STORE_DATABASE_TEXT_VALUES_H_

#include <cstdlib>
#include <string_view>

#include "base/feature/varint.h"
#include "base/protocol/row_values.h"
#include "base/protocol/row_writer.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "kob/status.h"
#include "kob/xml.h"
#include "server/store/database/plain_text.h"

namespace kob::store {

// Into the column's buffer, which grows. A text has at most as many units as bytes.
// GXE_CODEPAGE_CONVERSION for bytes that are no UTF-8.
inline int32_t put_text(const unsigned char* bytes, size_t length, int column, GX_STREAM_ROW* row) {
  const auto size = static_cast<int32_t>(length);
  if (!make_text_room(row->buffers[column], row->columns[column].size, size))
    return GXE_OUT_OF_MEMORY;
  auto* text = static_cast<WChar*>(row->buffers[column]);
  row->values[column] = text;
  int32_t units = 0;
  const bool is_there =
      widen_ascii(bytes, length, text) ||
      !GXS_wstrfromUTF8(text, size + 1, reinterpret_cast<const char*>(bytes), size, &units);
  return is_there ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

// Into a block, behind the number of its units, the terminator among them. False for a text that is
// not plain ASCII, or has no room.
inline bool put_ascii(const unsigned char* bytes, size_t length, RowWriter& out) {
  const int32_t units = static_cast<int32_t>(length) + 1;
  if (out.left() < sizeof units + sizeof(WChar) * (length + 1) ||
      !widen_ascii(bytes, length, out.at() + sizeof units))
    return false;
  out.number(units);
  out.add(sizeof(WChar) * (length + 1));
  return true;
}
// Any text. Gives the indicator, or 0 for one that must go another way.
inline uint16_t put_text(const unsigned char* bytes, size_t length, RowWriter& out) {
  if (put_ascii(bytes, length, out)) return GX_VALUE_PRESENT;
  int32_t units = static_cast<int32_t>(length) + 1;
  if (out.left() < sizeof units + sizeof(WChar) * (length + 2)) return 0;
  // It needs an even address at first.
  uint8_t* const place = out.at() + sizeof units;
  uint8_t* const even = place + reinterpret_cast<uintptr_t>(place) % alignof(WChar);
  if (GXS_wstrfromUTF8(reinterpret_cast<WChar*>(even), units, reinterpret_cast<const char*>(bytes),
                       static_cast<int32_t>(length), &units) ||
      GXS_wstrlen(reinterpret_cast<WChar*>(even)) != units)
    return 0;
  memmove(place, even, sizeof(WChar) * ++units);
  out.number(units);
  out.add(sizeof(WChar) * units);
  return GX_VALUE_PRESENT;
}

// Of a UUID. Letters from `first` on become those from `to` on.
inline std::u16string in_letters(std::u16string_view uuid, char16_t first, char16_t to) {
  std::u16string text(uuid);
  for (char16_t& c : text)
    if (c >= first && c < first + 26) c = static_cast<char16_t>(c - first + to);
  return text;
}
inline std::u16string in_capitals(std::u16string_view uuid) {
  return in_letters(uuid, u'a', u'A');
}

// With its braces, without which one may be sent. Nothing for a text that is no UUID.
inline std::u16string whole_uuid(std::u16string_view text) {
  std::u16string uuid(text);
  if (!text.starts_with(u'{')) uuid = u'{' + uuid + u'}';
  return GXS_is_uuid_string(uuid.c_str()) ? uuid : u"";
}

// In 8 bits, as it travels.
inline uint16_t put_uuid(const unsigned char* text, size_t length, RowWriter& out) {
  if (length > kUuidLength || out.left() < kUuidLength ||
      std::any_of(text, text + length, [](unsigned char c) { return c == 0 || c >= 0x80; }))
    return 0;
  memset(out.at(), 0, kUuidLength);
  out.bytes(text, length);
  out.add(kUuidLength - length);
  return GX_VALUE_PRESENT;
}

// Clients read documents with a head: the length in 5 bytes (varint), flags (2: not compressed),
// and 2 that mean nothing.
inline int32_t put_document(std::string_view text, GX_XMLDOC* document) {
  constexpr int32_t kHead = 8;
  if (text.size() > INT32_MAX - kHead) return GXE_BLOB_TOO_LARGE;
  const auto length = static_cast<int32_t>(text.size());
  if (length + kHead > document->capacity) {
    void* buffer = std::realloc(document->capacity > 0 ? document->text : nullptr,
                                static_cast<size_t>(length) + kHead);
    if (!buffer) return GXE_OUT_OF_MEMORY;
    document->text = static_cast<char*>(buffer);
    document->capacity = length + kHead;
  }
  auto* bytes = reinterpret_cast<uint8_t*>(document->text);
  memset(bytes, 0, kHead);
  varint::write(bytes, length);
  bytes[5] = 2;
  if (length > 0) memcpy(bytes + kHead, text.data(), text.size());
  document->length = length + kHead;
  return GXE_SUCCESS;
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_TEXT_VALUES_H_
