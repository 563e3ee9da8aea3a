// The flat form in which the values of rasters travel and are stored: big-endian, with its length
// in front. Failures are thrown as integers: 2 without memory, 17 for nothing where something must
// be.
#ifndef KOB_BASE_RASTER_SERIALIZE_H_
#define KOB_BASE_RASTER_SERIALIZE_H_

#include "base/system/mem_buffer.h"

namespace kob::raster {
class Body;
}

// Base of all that has such a form. Its functions move values at a cursor, and the cursor behind
// them. They check no end: kob::raster::Body does.
class GX_CLASS Serialize {
 public:
  // Big-endian, or as the machine has them.
  explicit Serialize(bool big_endian = true);
  virtual ~Serialize() = default;

  // The length that a flat form begins with, or 0 for null.
  static int32_t getSerializedLength(const void* bytes);

  // The flat form is up to date. Blocks of pixels keep theirs until this is cleared; other values
  // are written anew each time.
  bool isSerialized() const { return is_serialized; }
  void setSerialized(bool value) { is_serialized = value; }
  // The value was read from its flat form; it is tried once.
  bool isDeserialized() const { return is_deserialized; }
  void setDeserialized(bool value) { is_deserialized = value; }

 protected:
  int32_t getInt(char** cursor, int32_t& value) const;
  void putInt(char** cursor, int32_t value) const;
  void getByteArray(char** cursor, void* values, int32_t count) const;
  void putByteArray(char** cursor, const void* values, int32_t count) const;
  void getShortArray(char** cursor, int16_t* values, int32_t count) const;
  void putShortArray(char** cursor, const int16_t* values, int32_t count) const;
  void getIntArray(char** cursor, int32_t* values, int32_t count) const;
  void putIntArray(char** cursor, const int32_t* values, int32_t count) const;
  double getDouble(char** cursor, double& value) const;
  void putDouble(char** cursor, double value) const;
  void getDoubleArray(char** cursor, double* values, int32_t count) const;
  void putDoubleArray(char** cursor, const double* values, int32_t count) const;
  int32_t getByte(char** cursor) const;
  void putByte(char** cursor, int32_t value) const;  // its low 8 bits

 private:
  friend class kob::raster::Body;
  bool swaps;
  bool is_serialized = false;
  bool is_deserialized = false;
};

// A flat form: its length with the four bytes of the length itself, then the object's bytes.
class GX_CLASS SerializedObject : public Serialize {
 public:
  SerializedObject() = default;
  explicit SerializedObject(size_t size) { resize(size); }  // of the object
  // A copy, empty for null.
  explicit SerializedObject(const SerializedObject* other);
  SerializedObject(const SerializedObject& other) : SerializedObject(&other) {}
  SerializedObject& operator=(const SerializedObject& other);

  void* getAddr() const { return buffer.getAddr(); }
  size_t getLength() const { return buffer.getLength(); }
  void* getObject() const;
  size_t getObjectLength() const;

  void resize(size_t size);  // what it held is gone
  void setObject(const void* data, size_t size);

 protected:
  void writeTotalLength();

 private:
  MemBuffer buffer;
};

// What all values have that keep a flat form of their own.
template <class Self>
class GX_CLASS SerializedValue : public Serialize {
 public:
  SerializedObject* getSerializedObject() { return &own; }
  // To be filled with the flat form that came from elsewhere. Until the value is read from it, it
  // is what serialize() gives.
  SerializedObject* allocSerializedObject(size_t size);
  // Null for a value that can't have a flat form yet.
  SerializedObject* serialize();
  // The flat form for callers without these classes, in memory of the value: 0, or 10.
  int32_t serialize(void** bytes, int32_t* length);
  // From its own flat form, once. Null when that is none.
  Self* deserialize();
  // From other bytes. Null when they are none; what was read stays.
  Self* deserialize(const void* bytes, int32_t length);
  // Must come before a getter is believed: takes the value out of a flat form that came from
  // elsewhere and that nobody has read yet. False when it is none.
  bool read() { return !is_unread || deserialize(); }

 protected:
  // For whatever changes the value, or hands out memory through which it can be changed: from now
  // on the value counts, not the flat form that came.
  void change() {
    if (!is_unread) return;
    deserialize();
    is_unread = false;
  }

  bool is_unread = false;  // the flat form counts, not the value

  SerializedValue() = default;
  SerializedValue(const SerializedValue& other) : Serialize() { *this = other; }
  // A copy begins without a flat form, but for one that nobody has read yet.
  SerializedValue& operator=(const SerializedValue& other);

 private:
  bool write(SerializedObject& object);

  SerializedObject own, scratch;
};

#endif  // KOB_BASE_RASTER_SERIALIZE_H_
