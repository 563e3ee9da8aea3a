/*
 * Moves numbers, small records, texts, arrays and blob segments over a channel, with a writer and
 * a reader for each that must agree on order and counts. Where one description of the fields suits
 * every transport, write_fields and read_fields apply it; elsewhere on_transport picks between a
 * function for the XDR stream and one for a CMEM_END, whose posts are laid out differently.
 * Writers show a value to the intercept file before sending it, readers after it came, together
 * with the status. Errors are returned as status codes, and the socket functions near the end
 * return byte counts instead.
 */
#include "base/protocol/primitives.h"

#include <poll.h>
#include <sys/socket.h>

#include <climits>
#include <cstdlib>
#include <utility>
#include <vector>

#include "base/protocol/row_values.h"
#include "base/system/wide_string.h"

using namespace kob;

// --- Numbers ------------------------------------------------------------------------------------

#define KOB_VALUE(name, Type, item)                        \
  int32_t CH_write_##name(CHANLSYS* channel, Type value) { \
    show_write(channel, item, &value);                     \
    return write_value(channel, value);                    \
  }                                                        \
  int32_t CH_read_##name(CHANLSYS* channel, Type* value) { \
    const int32_t status = read_value(channel, value);     \
    show_read(channel, status, item, value);               \
    return status;                                         \
  }

// Each line makes one CH_write_ and one CH_read_ function. An oledate and a juliandn travel as
// plain doubles and differ from lfloat just in the item that is shown.
KOB_VALUE(long, int32_t, Item::kLong)
KOB_VALUE(ulong, uint32_t, Item::kUlong)
KOB_VALUE(short, int16_t, Item::kShort)
KOB_VALUE(int64, int64_t, Item::kInt64)
KOB_VALUE(uint64, uint64_t, Item::kUint64)
KOB_VALUE(float, float, Item::kFloat)
KOB_VALUE(lfloat, double, Item::kLfloat)
KOB_VALUE(oledate, double, Item::kOledate)
KOB_VALUE(juliandn, double, Item::kJuliandn)

// --- Small records ------------------------------------------------------------------------------

namespace {

// The order of the names is the wire order. CH_write_date, CH_read_date and xdr_GX_DATE all use
// it, so a change here reaches them together.
constexpr auto kDateFields = [](auto& f, GX_TM& d) {
  f.each(d.tm_sec, d.tm_min, d.tm_hour, d.tm_mday, d.tm_mon, d.tm_year, d.tm_wday, d.tm_yday,
         d.tm_isdst);
};
// For records that the fields object can code without being told their members.
constexpr auto kItself = [](auto& f, auto& value) { f(value); };

}  // namespace

int32_t CH_write_date(CHANLSYS* channel, const GX_TM* value) {
  show_write(channel, Item::kDate, value);
  return write_whole(channel, *value, kDateFields);
}

// The record is cleared first, so a read that fails half-way leaves zeros behind the fields that
// came, not the caller's old values.
int32_t CH_read_date(CHANLSYS* channel, GX_TM* value) {
  *value = {};
  const int32_t status = read_whole(channel, *value, kDateFields);
  show_read(channel, status, Item::kDate, value);
  return status;
}

int32_t CH_write_envp(CHANLSYS* channel, const GX_SYSTEM_ENVELOPE* value) {
  show_write(channel, Item::kEnvp, value);
  return write_whole(channel, *value, kItself);
}

int32_t CH_read_envp(CHANLSYS* channel, GX_SYSTEM_ENVELOPE* value) {
  const int32_t status = read_whole(channel, *value, kItself);
  show_read(channel, status, Item::kEnvp, value);
  return status;
}

int32_t CH_write_uuid(CHANLSYS* channel, const WChar* uuid) {
  show_write(channel, Item::kUuid, uuid);
  // A uuid has a fixed size and no length in front: a shorter text is filled up with zeros and a
  // longer one is cut.
  char bytes[kUuidLength] = {};
  const TextView text = view(uuid).substr(0, kUuidLength);
  std::copy(text.begin(), text.end(), bytes);
  return write_fields(channel, [&](auto& f) { f.bytes(bytes, kUuidLength); });
}

int32_t CH_read_uuid(CHANLSYS* channel, WChar* uuid) {
  // Without a sign, a byte from 0x80 on widens to the unit of the same value: 0xE9 becomes 0x00E9
  // and not 0xFFE9.
  unsigned char bytes[kUuidLength] = {};
  const int32_t status = read_fields(channel, [&](auto& f) { f.bytes(bytes, kUuidLength); });
  // After a failure the caller's buffer is as it was, and nothing is shown. After a success it
  // receives kUuidLength units and a terminator, so it needs room for one more than kUuidLength.
  if (status != GXE_SUCCESS) return status;
  *std::copy(std::begin(bytes), std::end(bytes), uuid) = 0;
  show_read(channel, status, Item::kUuid, uuid);
  return status;
}

// The count is not sent as a field, so the reader has to ask for the same number of bytes.
int32_t CH_write_block(CHANLSYS* channel, const void* bytes, uint32_t count) {
  show_write(channel, Item::kBlock, bytes, count);
  return write_fields(channel, [&](auto& f) { f.bytes(const_cast<void*>(bytes), count); });
}

int32_t CH_read_block(CHANLSYS* channel, void* bytes, uint32_t count) {
  const int32_t status = read_fields(channel, [&](auto& f) { f.bytes(bytes, count); });
  show_read(channel, status, Item::kBlock, bytes, count);
  return status;
}

int32_t CH_write_timestamptz_info(CHANLSYS* channel, const GX_DBTIMESTAMPTZINFO* value) {
  // The record is posted as it lies in memory, without a coder for its fields, so an XDR channel
  // is turned down before anything is shown or sent.
  if (channel->transport == CH_XDR) return GXE_RELEASE_UNSUPPORTED;
  show_write(channel, Item::kDbtimestamptzinfo, value);
  return channel->end ? status_of(channel->end->post(*value)) : GXE_FAILED;
}

int32_t CH_read_timestamptz_info(CHANLSYS* channel, GX_DBTIMESTAMPTZINFO* value) {
  if (channel->transport == CH_XDR) return GXE_RELEASE_UNSUPPORTED;
  const int32_t status = channel->end ? status_of(channel->end->take(*value)) : GXE_FAILED;
  show_read(channel, status, Item::kDbtimestamptzinfo, value);
  return status;
}

// --- Texts --------------------------------------------------------------------------------------

namespace {

constexpr size_t kPlainRoom = 4096;  // of a buffer whose size the reader is not told

int32_t write_text_item(CHANLSYS* channel, TextView text) {
  return write_fields(channel, [&](auto& f) { f.write_string(text); });
}

int32_t read_text_item(CHANLSYS* channel, std::span<WChar> room) {
  return read_fields(channel, [&](auto& f) { f.read_string(room); });
}

// Moves an item while the intercept file looks away.
template <class Move>
int32_t unseen(CHANLSYS* channel, Move&& move) {
  // The inner call finds no file and therefore shows nothing. The file is put back whatever status
  // the move returns.
  FILE* const file = std::exchange(channel->intercept_file, nullptr);
  const int32_t status = move();
  channel->intercept_file = file;
  return status;
}

}  // namespace

int32_t CH_write_string(CHANLSYS* channel, const WChar* text) {
  return write_string(channel, view(text));
}

int32_t kob::write_string(CHANLSYS* channel, TextView text) {
  // A view need not end in a terminator, which showing needs, so a copy is made; it is paid for
  // only when there is an intercept file.
  if (channel->intercept_file) [[unlikely]]
    show_write(channel, Item::kString, Text(text).c_str());
  return write_text_item(channel, text);
}

// The intercept file gets the same seven stars for every text, which hides the length too.
// write_text_item shows nothing by itself, so unseen is not needed here.
int32_t kob::write_secret(CHANLSYS* channel, const WChar* text) {
  show_write(channel, Item::kString, u"*******");
  return write_text_item(channel, view(text));
}

// CH_write_astring would show the real text, hence the detour through unseen after the stars.
int32_t kob::write_secret(CHANLSYS* channel, const char* text) {
  show_write(channel, Item::kAstring, "*******");
  return unseen(channel, [&] { return CH_write_astring(channel, text); });
}

// The real read happens unseen; afterwards an entry with stars still records that an item was
// read, and with what status.
int32_t kob::read_secret(CHANLSYS* channel, WChar* text, int32_t limit) {
  const int32_t status = unseen(channel, [&] { return CH_read_safe_string(channel, text, limit); });
  show_read(channel, status, Item::kString, u"*******");
  return status;
}

int32_t kob::read_secret(CHANLSYS* channel, char* text, int32_t limit) {
  const int32_t status =
      unseen(channel, [&] { return CH_read_safe_astring(channel, text, limit); });
  show_read(channel, status, Item::kAstring, "*******");
  return status;
}

// The caller's buffer must have room for 4096 units: 4095 of text and the terminator.
int32_t CH_read_string(CHANLSYS* channel, WChar* text) {
  return CH_read_safe_string(channel, text, kPlainRoom - 1);
}

int32_t CH_read_safe_string(CHANLSYS* channel, WChar* text, int32_t limit) {
  if (limit < 0) return GXE_FAILED;
  // Here the limit leaves out the terminator, so a limit of 10 needs 11 units and a limit of 0
  // still allows the empty text. The cast comes before the addition, which would overflow an
  // int32_t at its largest value.
  const int32_t status = read_text_item(channel, {text, static_cast<size_t>(limit) + 1});
  show_read(channel, status, Item::kString, text);
  return status;
}

// Peers without kScsuTexts get a count and plain 16-bit units instead.
int32_t CH_write_nstring(CHANLSYS* channel, const WChar* text) {
  return speaks(channel, kScsuTexts) ? CH_write_string(channel, text)
                                     : CH_write_nstring_91(channel, text);
}

int32_t CH_read_nstring(CHANLSYS* channel, WChar* text) {
  return CH_read_safe_nstring(channel, text, kPlainRoom - 1);
}

int32_t CH_read_nstring_91(CHANLSYS* channel, WChar* text) {
  return CH_read_safe_nstring(channel, text, kPlainRoom);
}

int32_t CH_write_nstring_91(CHANLSYS* channel, const WChar* text) {
  show_write(channel, Item::kNstring, text);
  const TextView units = view(text);
  // The count includes the terminator and must fit an int16_t: 32766 units make a count of 32767,
  // the largest that can be sent.
  if (units.size() >= INT16_MAX) return GXE_FAILED;
  int16_t count = static_cast<int16_t>(units.size() + 1);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) {
          f(count);
          // The loop goes one step past the text to send the terminator, so an empty text is a
          // count of 1 and a single 0.
          for (size_t i = 0; i <= units.size(); ++i) {
            uint16_t unit = i < units.size() ? units[i] : 0;
            f(unit);
          }
        });
      },
      [&](CMEM_END& end) {
        // The post takes the terminator straight from the caller's text, which is why a null
        // pointer is replaced by an empty literal: there must be at least that one unit to copy.
        return status_of(end.post(count) && end.post(text ? text : u"", count * sizeof(WChar)));
      });
}

namespace {

// The count includes the terminator, and so does the limit.
int32_t read_units_91(XDR* xdr, WChar* text, int32_t limit) {
  return read_xdr(xdr, [&](XdrFields& f) {
    int16_t count = 0;
    f(count);
    if (!f.ok()) return;
    // The count is checked before the buffer is touched. The message gives bytes, two for each
    // unit: 300 units against a limit of 256 are printed as 600 and 512.
    if (count > limit) {
      std::fprintf(stderr, "XDR_read_safe_nstring_91: String too long (%d read, %d allowed)\n",
                   2 * count, 2 * limit);
      return f.fail(GXE_FAILED);
    }
    // With a count of zero or less no unit follows and this is the whole result, so the buffer
    // needs room for one unit in any case.
    text[0] = 0;
    for (int16_t i = 0; i < count && f.ok(); ++i) {
      uint16_t unit = 0;
      f(unit);
      text[i] = unit;
    }
    // The last unit becomes the terminator whatever the peer sent, so the text ends within its
    // count.
    if (count > 0) text[count - 1] = 0;
  });
}

int32_t read_units_91(CMEM_END& end, WChar* text, int32_t limit) {
  int16_t count = 0;
  if (!end.take(count)) return GXE_FAILED;
  if (count < 0 || count > limit) {
    GXS_print_koberr(end.log, 0,
                     "CMEM_read_safe_nstring_91: String too long (%d read, %d allowed)\n",
                     2 * count, 2 * limit);
    // The units were posted behind the count. They are dropped so that the next take does not
    // mistake them for the following item; a negative count has none.
    if (count > 0) end.drop(count * sizeof(WChar));
    return GXE_FAILED;
  }
  text[0] = 0;
  if (!end.take(text, count * sizeof(WChar))) return GXE_FAILED;
  if (count > 0) text[count - 1] = 0;
  return GXE_SUCCESS;
}

}  // namespace

// The peer's abilities choose the form, by the same test as in CH_write_nstring, so both sides
// have to agree on kScsuTexts.
int32_t CH_read_safe_nstring(CHANLSYS* channel, WChar* text, int32_t limit) {
  if (speaks(channel, kScsuTexts)) return CH_read_safe_string(channel, text, limit);
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return read_units_91(xdr, text, limit); },
      [&](CMEM_END& end) { return read_units_91(end, text, limit); });
  show_read(channel, status, Item::kNstring, text);
  return status;
}

int32_t CH_write_dynamic_string(CHANLSYS* channel, const WChar* text) {
  show_write(channel, Item::kDynamicString, text);
  WChar* value = const_cast<WChar*>(text);
  return write_fields(channel, [&](auto& f) { f.dynamic(value); });
}

int32_t CH_read_dynamic_string(CHANLSYS* channel, WChar** text) {
  *text = nullptr;
  // The pointer is null before the read, so after a failure free gets either null or what was
  // allocated on the way. After a success the memory is the caller's.
  const int32_t status = read_fields(channel, [&](auto& f) { f.dynamic(*text); });
  if (status != GXE_SUCCESS) {
    std::free(*text);
    *text = nullptr;
  }
  show_read(channel, status, Item::kDynamicString, *text);
  return status;
}

// --- 8-bit texts --------------------------------------------------------------------------------

namespace {

// `dynamic` puts the length with its terminator in front, 0 for null.
int32_t write_narrow(CHANLSYS* channel, const char* text, bool dynamic) {
  const std::string_view bytes = text ? text : "";
  if (bytes.size() >= INT32_MAX) return GXE_FAILED;
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) {
          // With `dynamic`, "abc" goes as 4, 3 and its bytes, an empty text as 1 and 0, and null
          // as a lone 0. Thus the reader can tell null from empty.
          int32_t size = text ? static_cast<int32_t>(bytes.size()) + 1 : 0;
          if (dynamic) f(size);
          if (dynamic && !text) return;
          uint32_t length = static_cast<uint32_t>(bytes.size());
          // Plain texts are held to kXdrTextSize, because CH_read_astring reads with room for just
          // that many and the terminator.
          if (!dynamic && length > kXdrTextSize) return f.fail(GXE_FAILED);
          f(length);
          f.bytes(const_cast<char*>(bytes.data()), length);
        });
      },
      [&](CMEM_END& end) {
        // The size always goes in front here, so `dynamic` makes no difference. It counts the
        // terminator: "abc" is 4. Null and empty both go as 0, which the dynamic reader gives back
        // as null.
        const int32_t size = bytes.empty() ? 0 : static_cast<int32_t>(bytes.size()) + 1;
        return status_of(end.post(size) && end.post(bytes.data(), size));
      });
}

// `limit` counts the terminator.
int32_t read_narrow(XDR* xdr, char* text, size_t limit) {
  return read_xdr(xdr, [&](XdrFields& f) {
    uint32_t length = 0;
    f(length);
    if (!f.ok()) return;
    // The length from the stream leaves out the terminator, while the limit counts it: with a
    // limit of 10, nine bytes fit and ten are refused.
    if (length >= limit) {
      std::fprintf(stderr, "xdr_read_safe_astring: String too long (%d read, %d allowed)\n", length,
                   static_cast<int>(limit));
      return f.fail(GXE_FAILED);
    }
    f.bytes(text, length);
    text[length] = 0;
  });
}

int32_t read_narrow(CMEM_END& end, char* text, size_t limit) {
  int32_t size = 0;
  if (!end.take(size) || size < 0) return GXE_FAILED;
  // This size already counts the terminator, so it may equal the limit, unlike the length in the
  // XDR form.
  if (static_cast<size_t>(size) > limit) {
    GXS_print_koberr(end.log, 0, "CMEM_read_safe_astring: String too long (%d read, %d allowed)\n",
                     size, static_cast<int>(limit));
    // Taking the text out of the way leaves the channel at the next item, although this one
    // failed.
    end.drop(size);
    return GXE_FAILED;
  }
  // A size of 0 has no bytes and no terminator of its own; this makes it the empty text.
  text[0] = 0;
  if (!end.take(text, size)) return GXE_FAILED;
  if (size > 0) text[size - 1] = 0;
  return GXE_SUCCESS;
}

int32_t read_new_narrow(XDR* xdr, char** text) {
  return read_xdr(xdr, [&](XdrFields& f) {
    int32_t size = 0;
    uint32_t length = 0;
    f(size);
    // Size 0 stands for null: no length follows, and *text stays the null that
    // CH_read_dynamic_astring put there.
    if (!f.ok() || size <= 0) return;
    f(length);
    if (!f.ok()) return;
    // The size has to leave room for the terminator: a size of 4 allows a length of 3 at most.
    if (length >= static_cast<uint32_t>(size)) return f.check(false);
    // The size is only what the peer announced, so it is checked before memory is taken for it.
    if (!f.can_come(size)) return;
    *text = static_cast<char*>(std::calloc(size, 1));
    if (!*text) return f.fail(kNoMemory);
    // No terminator is written, because calloc's zeros behind the bytes already are one; the
    // length is less than the size.
    f.bytes(*text, length);
  });
}

int32_t read_new_narrow(CMEM_END& end, char** text) {
  int32_t size = 0;
  if (!end.take(size) || size < 0) return GXE_FAILED;
  if (size == 0) return GXE_SUCCESS;
  if (!end.in) return GXE_FAILED;
  // The callback has no result of its own. This flag tells a failed allocation, where the bytes
  // may well have been taken, from bytes that did not come.
  bool without_memory = false;
  const bool taken = end.in->take_with(size, [&](const char* bytes) {
    *text = static_cast<char*>(std::malloc(size));
    without_memory = !*text;
    if (without_memory) return;
    std::memcpy(*text, bytes, size);
    (*text)[size - 1] = 0;
  });
  return without_memory ? kNoMemory : status_of(taken);
}

}  // namespace

int32_t CH_write_astring(CHANLSYS* channel, const char* text) {
  show_write(channel, Item::kAstring, text);
  return write_narrow(channel, text, false);
}

int32_t CH_read_astring(CHANLSYS* channel, char* text) {
  // The caller's buffer must have kXdrTextSize + 1 bytes.
  return CH_read_safe_astring(channel, text, kXdrTextSize + 1);
}

int32_t CH_read_safe_astring(CHANLSYS* channel, char* text, int32_t limit) {
  // The limit counts the terminator, so 1 is the least that can hold a text, the empty one.
  if (limit < 1) return GXE_FAILED;
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return read_narrow(xdr, text, limit); },
      [&](CMEM_END& end) { return read_narrow(end, text, limit); });
  show_read(channel, status, Item::kAstring, text);
  return status;
}

int32_t CH_write_dynamic_astring(CHANLSYS* channel, const char* text) {
  show_write(channel, Item::kDynamicAstring, text);
  return write_narrow(channel, text, true);
}

int32_t CH_read_dynamic_astring(CHANLSYS* channel, char** text) {
  *text = nullptr;
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return read_new_narrow(xdr, text); },
      [&](CMEM_END& end) { return read_new_narrow(end, text); });
  // The bytes can fail to come after their memory was allocated, so a failure may leave something
  // to free.
  if (status != GXE_SUCCESS) {
    std::free(*text);
    *text = nullptr;
  }
  show_read(channel, status, Item::kDynamicAstring, *text);
  return status;
}

// --- Arrays -------------------------------------------------------------------------------------

namespace {

constexpr int64_t kChunk = 32000;            // elements of an XDR array
constexpr size_t kLargestPost = 2147483647;  // bytes; an array of 64-bit values goes in such pieces

// Every chunk says how many elements it has, and the reader expects the same cut.
template <class T>
void code_chunks(XdrFields& f, T* values, int64_t count) {
  // 70000 elements go as chunks of 32000, 32000 and 6000, each behind its own size. No elements
  // means that nothing is sent, not even a size.
  for (int64_t done = 0; done < count && f.ok(); done += kChunk) {
    const uint32_t expected = static_cast<uint32_t>(std::min(kChunk, count - done));
    uint32_t size = expected;
    f(size);
    // A writer gets its own number back, so this matters when reading: a peer that cuts the array
    // differently is refused before its elements are stored.
    if (size != expected) return f.check(false);
    for (uint32_t i = 0; i < size && f.ok(); ++i) f(values[done + i]);
  }
}

template <class T>
bool move_pieces(CMEM_END& end, T* values, int64_t count, Posts::Direction direction) {
  // Pieces are counted in bytes, as the largest post is not a multiple of the element size and may
  // end inside an element. The next piece goes on at that very byte. The const is taken away for
  // the sake of both directions; posting only reads.
  char* next = reinterpret_cast<char*>(const_cast<std::remove_const_t<T>*>(values));
  for (size_t left = static_cast<size_t>(count) * sizeof(T); left > 0;) {
    const size_t piece = std::min(left, kLargestPost);
    if (!(direction == Posts::kWrite ? end.post(next, piece) : end.take(next, piece))) return false;
    next += piece;
    left -= piece;
  }
  return true;
}

template <class T>
int32_t write_array(CHANLSYS* channel, const T* values, int64_t count) {
  // The upper bound keeps the count times the element size, at most 8 here, from overflowing in
  // move_pieces.
  if (count < 0 || count > INT64_MAX / 8) return GXE_FAILED;
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) { code_chunks(f, const_cast<T*>(values), count); });
      },
      [&](CMEM_END& end) { return status_of(move_pieces(end, values, count, Posts::kWrite)); });
}

template <class T>
int32_t read_array(CHANLSYS* channel, T* values, int64_t count) {
  if (count < 0 || count > INT64_MAX / 8) return GXE_FAILED;
  return on_transport(
      channel,
      [&](XDR* xdr) { return read_xdr(xdr, [&](XdrFields& f) { code_chunks(f, values, count); }); },
      [&](CMEM_END& end) { return status_of(move_pieces(end, values, count, Posts::kRead)); });
}

// Peers from before 83002 take 32-bit ids only as one array of at most a chunk.
bool fits_one_chunk(const CHANLSYS* channel, int64_t count) {
  // The limit concerns the sizes in front of XDR chunks; other transports carry no such sizes.
  return channel->transport != CH_XDR || channel->release >= 83002 || count <= kChunk;
}

}  // namespace

int32_t CH_write_long_array(CHANLSYS* channel, const int32_t* values, uint32_t count) {
  show_write(channel, Item::kLongArray, values, count);
  return write_array(channel, values, count);
}

int32_t CH_read_long_array(CHANLSYS* channel, int32_t* values, uint32_t count) {
  const int32_t status = read_array(channel, values, count);
  show_read(channel, status, Item::kLongArray, values, count);
  return status;
}

int32_t CH_write_int64_array(CHANLSYS* channel, const int64_t* values, int64_t count) {
  show_write(channel, Item::kInt64Array, values, count);
  return write_array(channel, values, count);
}

int32_t CH_read_int64_array(CHANLSYS* channel, int64_t* values, int64_t count) {
  const int32_t status = read_array(channel, values, count);
  show_read(channel, status, Item::kInt64Array, values, count);
  return status;
}

int32_t CH_write_fid_array(CHANLSYS* channel, const int64_t* values, int64_t count) try {
  show_write(channel, Item::kFidArray, values, count);
  if (speaks(channel, k64BitIds)) return write_array(channel, values, count);
  // The count is checked before the vector is built from it, since a negative one would give a
  // range that ends before it begins.
  if (count < 0 || count > INT64_MAX / 8 || !fits_one_chunk(channel, count)) return GXE_FAILED;
  // The copy narrows each id to 32 bits, and with the element type the form on the wire changes
  // too.
  const std::vector<int32_t> low(values, values + count);
  return write_array(channel, low.data(), count);
} catch (const std::bad_alloc&) {
  // The vector is what can throw here; callers get a status and no exception.
  return kNoMemory;
}

int32_t CH_read_fid_array(CHANLSYS* channel, int64_t* values, int64_t count) try {
  int32_t status;
  if (speaks(channel, k64BitIds)) {
    status = read_array(channel, values, count);
  } else {
    if (count < 0 || count > INT64_MAX / 8 || !fits_one_chunk(channel, count)) return GXE_FAILED;
    std::vector<int32_t> low(count);
    status = read_array(channel, low.data(), count);
    // The ids are widened only after the whole array came, so in this form a failed read leaves
    // the caller's values alone.
    if (status == GXE_SUCCESS) std::copy(low.begin(), low.end(), values);
  }
  show_read(channel, status, Item::kFidArray, values, count);
  return status;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t CH_write_short_array(CHANLSYS* channel, int16_t count, const int16_t* values) {
  show_write(channel, Item::kShortArray, values, count);
  // A negative count is sent as it is, but no elements follow it; unclamped, it would turn into a
  // huge size_t.
  const size_t size = std::max<int16_t>(count, 0);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) {
          f(count);
          for (size_t i = 0; i < size && f.ok(); ++i) f(const_cast<int16_t&>(values[i]));
        });
      },
      [&](CMEM_END& end) {
        return status_of(end.post(count) && end.post(values, size * sizeof *values));
      });
}

int32_t kob::read_short_array(CHANLSYS* channel, std::span<int16_t> room, int16_t* count) {
  *count = 0;
  int16_t size = 0;
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        return read_xdr(xdr, [&](XdrFields& f) {
          f(size);
          // The comparison keeps the sign. A negative size passes, reads no elements and reaches
          // the caller as the count.
          if (f.ok() && size > static_cast<int64_t>(room.size())) return f.fail(GXE_FAILED);
          for (int16_t i = 0; i < size && f.ok(); ++i) f(room[i]);
        });
      },
      [&](CMEM_END& end) {
        if (!end.take(size)) return GXE_FAILED;
        const size_t bytes = std::max<int16_t>(size, 0) * sizeof(int16_t);
        if (bytes > room.size_bytes()) {
          // The elements were announced and are waiting, so they are removed before the failure is
          // reported.
          end.drop(bytes);
          return GXE_FAILED;
        }
        return status_of(end.take(room.data(), bytes));
      });
  // The count stays 0 unless every element came, so callers never go through a half-filled room.
  if (status == GXE_SUCCESS) *count = size;
  show_read(channel, status, Item::kShortArray, room.data(), size);
  return status;
}

int32_t CH_read_short_array(CHANLSYS* channel, int16_t* count, int16_t* values) {
  // No room is given, so the caller's array must hold INT16_MAX values, the most that can be
  // announced.
  return read_short_array(channel, {values, INT16_MAX}, count);
}

int32_t CH_write_lfloat_array(CHANLSYS* channel, const double* values, uint32_t count) {
  show_write(channel, Item::kLfloatArray, values, count);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) {
          // The XDR form is one array with its count in front, not cut into chunks as in
          // code_chunks. The other form posts the bare values, so its reader must know the exact
          // count.
          f(count);
          for (uint32_t i = 0; i < count && f.ok(); ++i) f(const_cast<double&>(values[i]));
        });
      },
      [&](CMEM_END& end) { return status_of(end.post(values, size_t{count} * sizeof *values)); });
}

int32_t CH_read_lfloat_array(CHANLSYS* channel, double* values, uint32_t count) {
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        return read_xdr(xdr, [&](XdrFields& f) {
          uint32_t size = 0;
          f(size);
          // Fewer values than the caller asked for are accepted; the rest of the array then keeps
          // its contents.
          if (f.ok() && size > count) return f.fail(GXE_FAILED);
          for (uint32_t i = 0; i < size && f.ok(); ++i) f(values[i]);
        });
      },
      [&](CMEM_END& end) { return status_of(end.take(values, size_t{count} * sizeof *values)); });
  show_read(channel, status, Item::kLfloatArray, values, count);
  return status;
}

int32_t CH_write_wcharptr_array(CHANLSYS* channel, const WChar* const* values, int64_t count) {
  show_write(channel, Item::kWcharptrArray, values, count);
  // The pointers themselves are sent, not the texts, and they mean something only within one
  // process.
  if (channel->transport != CH_IN_PROCESS || count < 0) return GXE_FAILED;
  Slot& out = *channel->end->out;
  bool sent = true;
  for (int64_t piece = 0; sent && count > 0; count -= piece, values += piece) {
    // The division rounds down to whole pointers, so no piece ends in the middle of one.
    piece = std::min<int64_t>(count, kLargestPost / sizeof *values);
    sent = out.lend(values, piece * sizeof *values);
  }
  // This is done after a failed piece as well, hence the flag in place of an early return.
  out.settle_next();
  return status_of(sent);
}

int32_t CH_read_wcharptr_array(CHANLSYS* channel, const WChar** values, int64_t count) {
  if (channel->transport != CH_IN_PROCESS || count < 0) return GXE_FAILED;
  // What arrives are the writer's own pointers. The texts still belong to the writer and can be
  // used only while it keeps them.
  const int32_t status = status_of(move_pieces(*channel->end, values, count, Posts::kRead));
  show_read(channel, status, Item::kWcharptrArray, values, count);
  return status;
}

int32_t kob::read_texts(CHANLSYS* channel, int64_t count, std::vector<Text>* texts) {
  constexpr int64_t kPiece = 1 << 12;  // there is memory for what came, not for what was announced
  if (channel->transport != CH_IN_PROCESS || count < 0) return GXE_FAILED;
  for (int64_t piece = 0; count > 0; count -= piece) {
    // 10000 pointers are taken as 4096, 4096 and 1808, so a large count alone does not make the
    // vector grow.
    piece = std::min(count, kPiece);
    const bool is_there = channel->end->take_with(piece * sizeof(WChar*), [&](const char* bytes) {
      const auto* pointers = reinterpret_cast<const WChar* const*>(bytes);
      for (int64_t i = 0; i < piece; ++i) texts->emplace_back(view(pointers[i]));
      show_read(channel, GXE_SUCCESS, Item::kWcharptrArray, pointers, piece);
    });
    // Texts are appended, and those of earlier pieces stay in the vector after a failure.
    if (!is_there) return GXE_FAILED;
  }
  return GXE_SUCCESS;
}

// --- Blobs --------------------------------------------------------------------------------------

int32_t CH_write_blob_seg(CHANLSYS* channel, const char* bytes, int32_t length, int32_t last) {
  show_write(channel, Item::kBlobSeg, bytes, length, last);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        XdrStream* stream = stream_of(xdr);
        // The segments of a blob share one record.
        if (!stream->in_blob || xdr->x_op != XDR_ENCODE) {
          // The first segment begins the record and sets in_blob, so the following ones skip this
          // and go on in it. A stream that is not set to encode has to begin again even if the
          // mark is still there.
          if (!begin_write(xdr)) return GXE_FAILED;
          stream->in_blob = true;
        }
        return status_of(XDR_blob_seg(xdr, const_cast<char*>(bytes), &length, &last));
      },
      [&](CMEM_END& end) {
        // The length and the mark go in one post, the bytes in a second one that is left out when
        // there are none.
        const int32_t head[2] = {length, last};
        return status_of(end.post(head) && (length < 1 || end.post(bytes, length)));
      });
}

int32_t kob::read_blob_segment(CHANLSYS* channel, std::span<char> room, int32_t* length,
                               int32_t* last) {
  // This reads the length through the caller's pointer, so it is meaningful only once the length
  // has come. The sign is tested before the cast to size_t.
  const auto fits = [&] { return *length >= 0 && static_cast<size_t>(*length) <= room.size(); };
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        // The order of the conditions matters: the length must have come and must fit before any
        // byte is put in the room.
        return status_of(
            begin_read(xdr) && xdr_int32_t(xdr, length) && xdr_int32_t(xdr, last) && fits() &&
            (*length == 0 || XDR_GETBYTES(xdr, room.data(), static_cast<uint32_t>(*length))));
      },
      [&](CMEM_END& end) {
        int32_t head[2];
        if (!end.take(head)) return GXE_FAILED;
        *length = head[0];
        *last = head[1];
        if (fits()) return status_of(end.take(room.data(), *length));
        // The bytes of a segment that is too long are removed, so that the next read starts at a
        // new head.
        if (*length > 0) end.drop(*length);
        return GXE_FAILED;
      });
  show_read(channel, status, Item::kBlobSeg, room.data(), *length, *last);
  return status;
}

int32_t CH_read_blob_seg(CHANLSYS* channel, char* bytes, int32_t* length, int32_t* last) {
  // The length is not known beforehand, so the caller's buffer must hold the longest segment the
  // peer sends; read_blob_segment takes the real room.
  return read_blob_segment(channel, {bytes, INT32_MAX}, length, last);
}

int32_t CH_write_blob_end(CHANLSYS* channel, int32_t total, int32_t end_record) {
  show_write(channel, Item::kBlobEnd, nullptr, total, end_record);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        if (!XDR_blob_end(xdr, total)) return GXE_FAILED;
        // Flushing is left to the caller's choice, so that more items can follow the blob in the
        // same record. On the other transport the end of a blob sends nothing, and its reader
        // takes nothing.
        return end_record ? XDR_flush(xdr) : GXE_SUCCESS;
      },
      [](CMEM_END&) { return GXE_SUCCESS; });
}

int32_t CH_read_blob_end(CHANLSYS* channel, int32_t total, int32_t end_record) {
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        // With end_record the stream moves on to the start of the next record, passing over
        // whatever is left in this one.
        return status_of(XDR_blob_end(xdr, total) && (!end_record || xdrrec_skiprecord(xdr)));
      },
      [](CMEM_END&) { return GXE_SUCCESS; });
  show_read(channel, status, Item::kBlobEnd, nullptr, total, end_record);
  return status;
}

// --- Sockets ------------------------------------------------------------------------------------

int32_t CH_readn(int32_t socket, void* buffer, int32_t n) {
  int32_t done = 0;
  while (done < n) {
    // One recv may return fewer bytes than asked for, hence the loop. A result below n means that
    // the peer closed the connection first; after an error the bytes already received are not
    // counted, and the result is -1.
    const ssize_t count =
        recv(socket, static_cast<char*>(buffer) + done, std::min(n - done, 65535), 0);
    if (count < 0) return -1;
    if (count == 0) break;
    done += static_cast<int32_t>(count);
  }
  return done;
}

int32_t CH_writen(int32_t socket, const void* buffer, int32_t n) {
  int32_t done = 0;
  while (done < n) {
    // MSG_NOSIGNAL turns writing to a closed connection into an error here; otherwise SIGPIPE
    // could end the process.
    const ssize_t count =
        send(socket, static_cast<const char*>(buffer) + done, n - done, MSG_NOSIGNAL);
    if (count < 0) return -1;
    if (count == 0) break;
    done += static_cast<int32_t>(count);
  }
  return done;
}

int32_t kob::data_waiting(XDR* xdr) {
  pollfd socket{stream_of(xdr)->socket, POLLIN, 0};
  // The timeout of 0 makes this return at once: 0 when nothing is there, 1 when the socket has
  // something to report, which includes a hangup or an error, and -1 when poll fails. Bytes that
  // the stream has already buffered are not seen.
  return poll(&socket, 1, 0);
}

// --- Coders -------------------------------------------------------------------------------------

bool_t xdr_GX_DATE(XDR* xdr, GX_TM* date) {
  // The coders from here on leave records to their caller, and the stream sets the direction. This
  // one shares kDateFields with the channel functions, so a date has the same fields in the same
  // order either way.
  XdrFields f(xdr);
  kDateFields(f, *date);
  return f.ok();
}

bool_t xdr_ENVELOPE(XDR* xdr, GX_SYSTEM_ENVELOPE* envelope) {
  XdrFields f(xdr);
  f(*envelope);
  return f.ok();
}

bool_t xdr_GX_ENVELOPE(XDR* xdr, GX_ENVELOPE* envelope) {
  XdrFields f(xdr);
  f(*envelope);
  return f.ok();
}
