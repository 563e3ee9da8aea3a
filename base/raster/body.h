// The fields of a value's flat form. A value names them once, in their order, and that serves to
// count their bytes, to write them and to read them:
//
//   void RasterColormap::fields(Body& b) {
//     b.each(type, data_type, count);
//     ...
//   }
//
// A reader never runs past the end: after the first field that does not fit nothing moves any more.
#ifndef KOB_BASE_RASTER_BODY_H_
#define KOB_BASE_RASTER_BODY_H_

#include "base/raster/serialize.h"

namespace kob::raster {

class Body {
 public:
  enum Mode { kCount, kWrite, kRead };
  explicit Body(const Serialize& order) : order_(order), mode_(kCount), left_(INT32_MAX) {}
  Body(const Serialize& order, Mode mode, void* bytes, int64_t size)
      : order_(order), mode_(mode), at_(static_cast<char*>(bytes)), left_(size) {}

  bool reading() const { return mode_ == kRead; }
  bool ok() const { return ok_; }
  void fail() { ok_ = false; }
  int64_t moved() const { return moved_; }
  int64_t left() const { return ok_ ? left_ : 0; }

  void operator()(int32_t& x) { array(&x, 1); }
  void operator()(double& x) { array(&x, 1); }
  template <class... X>
  void each(X&... x) {
    ((*this)(x), ...);
  }
  void byte(int32_t& x) {
    if (has(1)) reading() ? void(x = order_.getByte(&at_)) : order_.putByte(&at_, x);
  }
  void array(char* x, int64_t count) {
    move(x, count, &Serialize::getByteArray, &Serialize::putByteArray);
  }
  void array(int16_t* x, int64_t count) {
    move(x, count, &Serialize::getShortArray, &Serialize::putShortArray);
  }
  void array(int32_t* x, int64_t count) {
    move(x, count, &Serialize::getIntArray, &Serialize::putIntArray);
  }
  void array(double* x, int64_t count) {
    move(x, count, &Serialize::getDoubleArray, &Serialize::putDoubleArray);
  }

 private:
  template <class T, class Get, class Put>
  void move(T* x, int64_t count, Get get, Put put) {
    if (!has(count * int64_t{sizeof(T)})) return;
    const auto n = static_cast<int32_t>(count);
    reading() ? (order_.*get)(&at_, x, n) : (order_.*put)(&at_, x, n);
  }
  // Is there room, and anything to move?
  bool has(int64_t size) {
    if (ok_ && (size < 0 || size > left_)) ok_ = false;
    if (!ok_) return false;
    left_ -= size;
    moved_ += size;
    return mode_ != kCount;
  }

  const Serialize& order_;
  const Mode mode_;
  char* at_ = nullptr;
  int64_t left_, moved_ = 0;
  bool ok_ = true;
};

}  // namespace kob::raster

// --- SerializedValue, for the files that make its classes ---

// The length in front of a flat form is that of its fields, too.
template <class Self>
bool SerializedValue<Self>::write(SerializedObject& object) {
  using kob::raster::Body;
  Body count(*this);
  static_cast<Self*>(this)->fields(count);
  if (!count.ok()) return false;
  object.resize(count.moved());
  Body body(*this, Body::kWrite, object.getObject(), count.moved());
  static_cast<Self*>(this)->fields(body);
  return body.ok();
}

template <class Self>
SerializedValue<Self>& SerializedValue<Self>::operator=(const SerializedValue& other) {
  own = other.is_unread ? other.own : SerializedObject();
  is_unread = other.is_unread;
  setSerialized(false);
  setDeserialized(false);
  return *this;
}

template <class Self>
SerializedObject* SerializedValue<Self>::allocSerializedObject(size_t size) {
  own.resize(size);
  is_unread = true;
  setDeserialized(false);
  return &own;
}

template <class Self>
SerializedObject* SerializedValue<Self>::serialize() {
  if (is_unread) return &own;
  if (!write(own)) return nullptr;
  setSerialized(true);
  return &own;
}

template <class Self>
int32_t SerializedValue<Self>::serialize(void** bytes, int32_t* length) {
  constexpr int32_t kCannot = 10;
  if (!bytes || !length) return kCannot;
  *bytes = nullptr;
  *length = 0;
  if (!is_unread && !write(scratch)) return kCannot;
  const SerializedObject& object = is_unread ? own : scratch;
  *bytes = object.getAddr();
  *length = static_cast<int32_t>(object.getLength());
  return 0;
}

template <class Self>
Self* SerializedValue<Self>::deserialize() {
  if (isDeserialized()) return is_unread ? nullptr : static_cast<Self*>(this);
  setDeserialized(true);
  // Some peers send the length within the object, too, where others have the first field. No first
  // field looks like a length: they are small numbers, or begin a double.
  constexpr int32_t kShortest = 12;
  const auto size = static_cast<int32_t>(own.getObjectLength());
  const int32_t first = size >= kShortest ? getSerializedLength(own.getObject()) : 0;
  Self* read = first >= kShortest && first <= size ? deserialize(own.getObject(), size)
                                                   : deserialize(own.getAddr(), size + 4);
  is_unread = !read;  // what is none may still be passed on
  return read;
}

template <class Self>
Self* SerializedValue<Self>::deserialize(const void* bytes, int32_t length) {
  is_unread = false;
  setSerialized(false);
  kob::raster::Body body(*this, kob::raster::Body::kRead, const_cast<void*>(bytes),
                         bytes ? length : 0);
  int32_t stored = 0;
  body(stored);
  if (!body.ok() || stored > length) return nullptr;
  static_cast<Self*>(this)->fields(body);
  return body.ok() && (body.left() == 0 || Self::kMayBePadded) ? static_cast<Self*>(this) : nullptr;
}

#endif  // KOB_BASE_RASTER_BODY_H_
