/*
 * Moves bytes, integers and doubles between memory and a cursor, and keeps the buffer of a flat
 * form. The functions for numbers go through get() or put() to copy_words(), which reverses bytes
 * only if the object's order differs from the machine's, and then the cursor moves on. Nothing
 * here knows where the bytes end, so callers must. In a SerializedObject, setting and copying
 * bytes both pass through resize(), which makes the buffer and writes the length in front.
 */
#include "base/raster/serialize.h"

#include <bit>
#include <cstring>
#include <utility>

// --- Values at a cursor -------------------------------------------------------------------------

namespace {

uint16_t reversed(uint16_t x) {
  return __builtin_bswap16(x);
}
uint32_t reversed(uint32_t x) {
  return __builtin_bswap32(x);
}
uint64_t reversed(uint64_t x) {
  return __builtin_bswap64(x);
}

// Elements of one size between places that may lie anywhere.
template <class Word>
void copy_words(void* target, const void* source, int64_t count, bool swaps) {
  if (!swaps) {
    // memcpy may not get a null pointer even for no bytes, so this test lets an empty array be
    // null.
    if (count > 0) memcpy(target, source, count * sizeof(Word));
    return;
  }
  // Each word passes through a local one, since neither place needs to be aligned. Doubles come as
  // uint64_t, so reversed bits are never held as a floating-point number.
  for (int64_t i = 0; i < count; ++i) {
    Word word;
    memcpy(&word, static_cast<const char*>(source) + i * sizeof word, sizeof word);
    word = reversed(word);
    memcpy(static_cast<char*>(target) + i * sizeof word, &word, sizeof word);
  }
}

template <class Word>
void get(char** cursor, void* values, int64_t count, bool swaps) {
  copy_words<Word>(values, *cursor, count, swaps);
  *cursor += count * sizeof(Word);
}
template <class Word>
void put(char** cursor, const void* values, int64_t count, bool swaps) {
  copy_words<Word>(*cursor, values, count, swaps);
  *cursor += count * sizeof(Word);
}

}  // namespace

Serialize::Serialize(bool big_endian)
    : swaps(big_endian && std::endian::native != std::endian::big) {}

int32_t Serialize::getSerializedLength(const void* bytes) {
  if (!bytes) return 0;
  auto* cursor = static_cast<char*>(const_cast<void*>(bytes));
  int32_t length;
  // A default Serialize is big-endian: the bytes 0 0 1 0 give 256. The cast only suits the
  // cursor's type; nothing is written.
  return Serialize().getInt(&cursor, length);
}

int32_t Serialize::getInt(char** cursor, int32_t& value) const {
  get<uint32_t>(cursor, &value, 1, swaps);
  return value;
}
void Serialize::putInt(char** cursor, int32_t value) const {
  put<uint32_t>(cursor, &value, 1, swaps);
}
void Serialize::getByteArray(char** cursor, void* values, int32_t count) const {
  if (count > 0) memcpy(values, *cursor, count);
  *cursor += count;
}
void Serialize::putByteArray(char** cursor, const void* values, int32_t count) const {
  if (count > 0) memcpy(*cursor, values, count);
  *cursor += count;
}
void Serialize::getShortArray(char** cursor, int16_t* values, int32_t count) const {
  get<uint16_t>(cursor, values, count, swaps);
}
void Serialize::putShortArray(char** cursor, const int16_t* values, int32_t count) const {
  put<uint16_t>(cursor, values, count, swaps);
}
void Serialize::getIntArray(char** cursor, int32_t* values, int32_t count) const {
  get<uint32_t>(cursor, values, count, swaps);
}
void Serialize::putIntArray(char** cursor, const int32_t* values, int32_t count) const {
  put<uint32_t>(cursor, values, count, swaps);
}
double Serialize::getDouble(char** cursor, double& value) const {
  get<uint64_t>(cursor, &value, 1, swaps);
  return value;
}
void Serialize::putDouble(char** cursor, double value) const {
  put<uint64_t>(cursor, &value, 1, swaps);
}
void Serialize::getDoubleArray(char** cursor, double* values, int32_t count) const {
  get<uint64_t>(cursor, values, count, swaps);
}
void Serialize::putDoubleArray(char** cursor, const double* values, int32_t count) const {
  put<uint64_t>(cursor, values, count, swaps);
}
int32_t Serialize::getByte(char** cursor) const {
  // Through unsigned char, so that the byte 0x80 gives 128 and not -128 where char is signed.
  return static_cast<unsigned char>(*(*cursor)++);
}
void Serialize::putByte(char** cursor, int32_t value) const {
  *(*cursor)++ = static_cast<char>(value);
}

// --- Flat forms ---------------------------------------------------------------------------------

namespace {
constexpr size_t kPrefix = 4;
}

SerializedObject::SerializedObject(const SerializedObject* other) {
  // A source with nothing but its four length bytes gives a copy without a buffer.
  if (other && other->getObjectLength() > 0)
    setObject(other->getObject(), other->getObjectLength());
}

SerializedObject& SerializedObject::operator=(const SerializedObject& other) {
  // The copy comes first, so a failure to get memory leaves this object as it was, and assignment
  // to itself works.
  SerializedObject copy(&other);
  Serialize::operator=(other);
  std::swap(buffer, copy.buffer);
  return *this;
}

void* SerializedObject::getObject() const {
  return getAddr() ? static_cast<char*>(getAddr()) + kPrefix : nullptr;
}
size_t SerializedObject::getObjectLength() const {
  // Without a buffer the length is 0, and 0 - 4 would wrap to a huge size_t.
  return getLength() > kPrefix ? getLength() - kPrefix : 0;
}

void SerializedObject::resize(size_t size) {
  // The total must fit the int32_t in front, so 2147483643 bytes are the most. Taking the prefix
  // off the limit avoids an overflow of size + kPrefix.
  if (size > size_t{INT32_MAX} - kPrefix) throw static_cast<int>(MemBuffer::kNoMemory);
  buffer.alloc(size + kPrefix);
  writeTotalLength();
}

void SerializedObject::setObject(const void* data, size_t size) {
  SerializedObject old;  // `data` may lie in the buffer that goes
  // The old bytes live until this function returns, past the memcpy below that may read them.
  std::swap(old.buffer, buffer);
  resize(size);
  if (size > 0) memcpy(getObject(), data, size);
}

void SerializedObject::writeTotalLength() {
  auto* cursor = static_cast<char*>(getAddr());
  putInt(&cursor, static_cast<int32_t>(getLength()));
}
