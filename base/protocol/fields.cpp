/*
 * Converts texts to and from their encoded bytes and moves them over either transport. A writer
 * has the coder of its stream or end encode the text before it sends a size and the bytes; a
 * reader judges the announced size first, and only then takes the bytes and decodes them. The
 * forms differ in whether the terminator is counted and sent, so each reader has to match its
 * writer.
 */
#include "base/protocol/fields.h"

#include <cstdio>

namespace kob {
namespace {

// SCSU takes two bytes for most units, three for a few, a tag in front of a text in a script such
// as Japanese, and there is the terminator. So a text that fits may come in more than two bytes a
// unit.
size_t largest_encoding(std::span<const WChar> room) {
  // A room of 256 units gives 3 * 255 + 2 = 767 bytes. The room must have at least one unit, for
  // the terminator.
  return 3 * (room.size() - 1) + 2;
}

}  // namespace

// --- XDR ----------------------------------------------------------------------------------------

void XdrFields::write_encoded(TextView text, bool counted, size_t limit) {
  XdrStream* stream = stream_of(xdr_);
  if (!stream) return fail(GXE_FAILED);  // a memory stream has nothing that converts texts
  std::span<const char> bytes;
  if (int32_t status = stream->text.encode(text, &bytes)) return fail(status);
  if (bytes.size() > limit) return fail(GXE_BUFFER_TOO_SMALL);
  // The encoded bytes end with the terminator, which an XDR string leaves off: "towns" has size 6
  // if counted and 5 if not. The limit above applies to the size with terminator in both forms.
  uint32_t size = static_cast<uint32_t>(bytes.size()) - !counted;
  (*this)(size);
  this->bytes(const_cast<char*>(bytes.data()), size);
}

// The bytes come without their terminator, and lie in the stream's coder.
bool XdrFields::read_encoded(bool counted, uint32_t limit, std::span<const char>* bytes) {
  XdrStream* stream = stream_of(xdr_);
  // Needs no return: after a failure the size is not read, and the test of ok() below leaves
  // before the stream is used.
  if (!stream) fail(GXE_FAILED);
  uint32_t size = 0;
  (*this)(size);
  if (!ok()) return false;
  if (size > limit) {
    // Not just fail(): the announced bytes stay unread, so the stream has to count as lost.
    check(false);
    return false;
  }
  if (!can_come(size)) return false;
  char* room = stream->text.room(size);
  if (!room) {
    fail(kNoMemory);
    return false;
  }
  this->bytes(room, size);
  *bytes = {room, size - (counted && size > 0)};
  return ok();
}

void XdrFields::write_text(TextView text) {
  const XdrStream* stream = stream_of(xdr_);
  write_encoded(text, stream && !stream->plain_strings, kXdrTextSize);
}

void XdrFields::read_text(std::span<WChar> room) {
  const XdrStream* stream = stream_of(xdr_);
  std::span<const char> bytes;
  if (read_encoded(stream && !stream->plain_strings, kXdrTextSize, &bytes)) decode(bytes, room);
}

void XdrFields::decode(std::span<const char> bytes, std::span<WChar> room) {
  // The stream is not null here, since read_encoded fails without one.
  if (int32_t status = stream_of(xdr_)->text.decode(bytes, room)) fail(status);
}

void XdrFields::write_string(TextView text) {
  write_encoded(text, !old_strings_, kXdrTextSize);
}

void XdrFields::read_string(std::span<WChar> room) {
  XdrStream* stream = stream_of(xdr_);
  if (!stream) return fail(GXE_FAILED);
  uint32_t size = 0;
  (*this)(size);
  if (!ok()) return;
  // For a room of 256 units that is 255 bytes in the old form and 510 in the new.
  const size_t allowed = old_strings_ ? room.size() - 1 : 2 * (room.size() - 1);
  const auto refuse = [&] {
    std::fprintf(stderr,
                 old_strings_ ? "xdr_read_safe_string_91: String too long (%d read, %d allowed)\n"
                              : "XDR_read_safe_string: String too long (%d read, %d allowed)\n",
                 size, static_cast<int>(allowed));
    fail(GXE_FAILED);  // the rest of the item is skipped
  };
  if (size > (old_strings_ ? allowed : largest_encoding(room))) return refuse();
  char* bytes = stream->text.room(size);
  if (!bytes) return fail(kNoMemory);
  this->bytes(bytes, size);
  if (!ok()) return;
  const int32_t status = stream->text.decode({bytes, size - (!old_strings_ && size > 0)}, room);
  // More than `allowed` bytes are no fault by themselves. In a room of 256, a text of 600 bytes is
  // decoded and accepted if it comes to at most 255 units, and refused only if it does not fit.
  if (status == GXE_BUFFER_TOO_SMALL && size > allowed) return refuse();
  if (status) fail(status);
}

void XdrFields::dynamic(WChar*& x) {
  // After an earlier failure a reader's pointer keeps the value it had; it is not set to null.
  if (!ok()) return;
  int32_t size = 0;  // 0 stands for null
  if (!reading()) {
    if (!x) return (*this)(size);
    if (!old_strings_) return write_encoded(view(x), true, kLargestXdrItem);
    // Old peers get the size of the buffer that they need in front of an XDR string.
    XdrStream* stream = stream_of(xdr_);
    std::span<const char> bytes;
    if (int32_t status = stream ? stream->text.encode(view(x), &bytes) : GXE_FAILED)
      return fail(status);
    // For "abc", 4 bytes when encoded, this sends 5, then the length 3 and three bytes. An empty
    // text sends 1 and 0, which keeps it apart from null.
    size = static_cast<int32_t>(bytes.size()) + (*x != 0);
    (*this)(size);
    uint32_t length = static_cast<uint32_t>(bytes.size()) - 1;
    (*this)(length);
    return this->bytes(const_cast<char*>(bytes.data()), length);
  }
  x = nullptr;
  XdrStream* stream = stream_of(xdr_);
  (*this)(size);
  if (!ok() || size <= 0) return;
  std::span<const char> bytes;
  if (old_strings_) {
    // The buffer size that came first serves as the limit for the string behind it.
    if (!read_encoded(false, static_cast<uint32_t>(size), &bytes)) return;
  } else {
    if (!stream) return fail(GXE_FAILED);
    if (!can_come(size)) return;
    char* room = stream->text.room(size);
    if (!room) return fail(kNoMemory);
    this->bytes(room, size);
    // The size is at least 1 here, so taking off the terminator cannot wrap around.
    bytes = {room, static_cast<size_t>(size) - 1};
  }
  if (!ok()) return;
  if (int32_t status = stream->text.decode(bytes, &x)) fail(status);
}

// --- Within a process ---------------------------------------------------------------------------

void Posts::write_string(TextView text) {
  int32_t size = 0;
  // An empty text is a size of 0 with no post behind it, so dynamic() reads it back as null. Over
  // XDR the two stay distinct.
  if (text.empty()) return number(size);
  std::span<const char> encoded;
  if (int32_t status = end_.text.encode(text, &encoded)) return fail(status);
  size = static_cast<int32_t>(encoded.size());
  number(size);
  bytes(const_cast<char*>(encoded.data()), size);
}

void Posts::read_string(std::span<WChar> room) {
  int32_t size = 0;
  number(size);
  if (!ok()) return;
  const size_t allowed = 2 * (room.size() - 1);
  const auto refuse = [&] {
    GXS_print_koberr(end_.log, 0, "CMEM_read_safe_string: String too long (%d read, %d allowed)\n",
                     size, static_cast<int>(allowed));
    fail(GXE_FAILED);
  };
  if (size < 0) return fail(GXE_FAILED);
  if (static_cast<size_t>(size) > largest_encoding(room)) {
    end_.drop(size);
    return refuse();
  }
  if (size == 0) {
    room[0] = 0;
    return;
  }
  // Stays a failure if there is nothing to take from or the decoder is not reached.
  int32_t status = GXE_FAILED;
  if (end_.in) {
    end_.in->take_with(size, [&](const char* encoded) {
      status = end_.text.decode({encoded, static_cast<size_t>(size) - 1}, room);
    });
  }
  if (status == GXE_BUFFER_TOO_SMALL && static_cast<size_t>(size) > allowed) return refuse();
  if (status != GXE_SUCCESS) fail(status);
}

void Posts::dynamic(WChar*& x) {
  if (!ok()) return;
  if (!reading_) return write_string(view(x));
  x = nullptr;
  int32_t size = 0;
  number(size);
  if (!ok() || size == 0) return;
  int32_t status = GXE_FAILED;
  if (size > 0 && end_.in) {
    end_.in->take_with(size, [&](const char* encoded) {
      status = end_.text.decode({encoded, static_cast<size_t>(size) - 1}, &x);
    });
  }
  if (status != GXE_SUCCESS) fail(status);
}

}  // namespace kob
