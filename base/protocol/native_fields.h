// Fields as the machine has them, one after the other without padding, within an area.
#ifndef KOB_BASE_PROTOCOL_NATIVE_FIELDS_H_
#define KOB_BASE_PROTOCOL_NATIVE_FIELDS_H_

#include <cstring>
#include <utility>

#include "base/protocol/fields.h"

namespace kob {

// Has the functions of the other fields. Rows go through it by the million, so the direction is a
// part of the type.
template <bool reads>
class NativeFields : public FieldsBase<NativeFields<reads>> {
 public:
  NativeFields(uint8_t* at, uint8_t* end) : at_(at), end_(end) {}
  static constexpr bool reading() { return reads; }
  uint8_t* at() const { return at_; }

  template <class T>
  void number(T& x) {
    bytes(&x, sizeof x);
  }
  void bytes(void* x, size_t size) {
    uint8_t* place = skip(size);
    if (!place || size == 0) return;
    reads ? memcpy(x, place, size) : memcpy(place, x, size);
  }
  // Where the next bytes lie, or null when they would run past the end.
  uint8_t* skip(size_t size) {
    if (!this->ok()) return nullptr;
    if (size > static_cast<size_t>(end_ - at_)) return this->fail(GXE_FAILED), nullptr;
    return std::exchange(at_, at_ + size);
  }

 private:
  uint8_t* at_;
  uint8_t* end_;
};

using NativeReader = NativeFields<true>;
using NativeWriter = NativeFields<false>;

template <class Fields>
concept Native = std::is_same_v<Fields, NativeReader> || std::is_same_v<Fields, NativeWriter>;

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_NATIVE_FIELDS_H_
