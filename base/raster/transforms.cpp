/*
 * Copies, releases and serializes coordinate transforms, and keeps lists of them in RasterXform. A
 * transform owns what its type says: projection objects, a block of bytes, or nothing. The flat
 * form is read and written by the same functions, which ask the Body for its direction, so the
 * order of the calls is the format. `fields` goes through the slots and hands each transform that
 * is there to code_transform, which picks the part for its type.
 */
#include "base/raster/transforms.h"

#include <cstring>
#include <new>

#include "base/projection/ku.h"
#include "base/raster/body.h"

using namespace kob::raster;

namespace {

enum { kProjection = 2, kPolynomial = 3, kCustom = 4 };

// The block comes from malloc, and release_transform gives it back with free; the two must stay a
// pair.
void* allocate(int64_t size) {
  void* bytes = std::malloc(size);
  if (!bytes) throw static_cast<int>(MemBuffer::kNoMemory);
  return bytes;
}

}  // namespace

// What the target owned before is not released here; that is up to the caller.
void kob::raster::copy_transform(GX_TRANSFORMINFO& target, const GX_TRANSFORMINFO& source) {
  // Copies the pointers of the source too. Those that are owned must be replaced below, or both
  // would release the same objects.
  target = source;
  if (source.transform_type == kProjection) {
    target.projection.coordsys = ku_coordsys_clone(source.projection.coordsys);
    target.projection.geogtran = ku_geogtran_clone(source.projection.geogtran);
  } else if (source.transform_type == kCustom) {
    // Null before allocating: if that throws, the target does not hold the block of the source.
    target.custom.data = nullptr;
    if (source.custom.length < 1 || !source.custom.data) return;
    target.custom.data = allocate(source.custom.length);
    memcpy(target.custom.data, source.custom.data, source.custom.length);
  }
}

void kob::raster::release_transform(GX_TRANSFORMINFO& transform) {
  if (transform.transform_type == kProjection) {
    ku_coordsys_del(transform.projection.coordsys);
    ku_geogtran_del(transform.projection.geogtran);
  } else if (transform.transform_type == kCustom) {
    std::free(transform.custom.data);
  }
  // Without a type nothing is owned, so a second release does nothing.
  transform.transform_type = 0;
  transform.polynomial = {};
}

namespace {

template <class... Arguments>
RasterXform::Slot make_slot(const Arguments&... arguments) {
  // A failed allocation becomes the integer that callers expect here, not std::bad_alloc.
  RasterXform::Slot slot(new (std::nothrow) RasterXform::Transform(arguments...));
  if (!slot) throw static_cast<int>(MemBuffer::kNoMemory);
  return slot;
}

}  // namespace

RasterXform::RasterXform(int32_t count) {
  for (int32_t i = 0; i < count; ++i) slots.push_back(make_slot());
}

RasterXform::RasterXform(const RasterXform* other) : SerializedValue(*other) {
  // Empty slots are kept, since the place in the list matters: slots are stored in pairs.
  for (const Slot& slot : other->slots) slots.push_back(slot ? make_slot(*slot) : nullptr);
}

// --- The flat form ------------------------------------------------------------------------------

namespace {

// The old form has 128 units, passed on as bytes, the newer one 256, passed on as 16-bit numbers.
// When an old name is read, the rest of the 256 stays zero.
void code_name(Body& b, WChar (&name)[256], bool old) {
  const size_t count = old ? 128 : 256;
  WChar units[256] = {};
  // One unit fewer than there is room for, so that a written name ends with a zero even if it had
  // to be cut.
  if (!b.reading()) memcpy(units, name, (count - 1) * sizeof *units);
  if (old) {
    b.array(reinterpret_cast<char*>(units), count * sizeof *units);
  } else {
    b.array(reinterpret_cast<int16_t*>(units), count);
  }
  if (!b.reading()) return;
  units[count - 1] = 0;
  memcpy(name, units, sizeof name);
}

// An object that is not there is an empty text.
template <class Object, class ToText, class FromText>
void code_object(Body& b, Object*& object, ToText to_text, FromText from_text) {
  char text[1024] = {};
  if (!b.reading() && object && to_text(object, text, sizeof text) < 0) return b.fail();
  b.array(text, sizeof text);
  if (!b.reading() || !b.ok()) return;
  // The stored bytes may lack an end, and from_text gets no length.
  text[sizeof text - 1] = 0;
  object = from_text(text);
}

void code_projection(Body& b, GX_TRANSFORMINFO& transform) {
  auto& [coordsys, geogtran] = transform.projection;
  code_object(b, coordsys, ku_coordsys_to_string, ku_coordsys_from_string);
  // Tells the reader whether a second text follows; the text is there only when this is 1.
  int32_t has_geogtran = geogtran != nullptr;
  b.byte(has_geogtran);
  if (has_geogtran == 1) code_object(b, geogtran, ku_geogtran_to_string, ku_geogtran_from_string);
}

void code_polynomial(Body& b, GX_TRANSFORMINFO& transform) {
  constexpr int32_t kCoefficients[] = {6, 12, 20};
  auto& [order, coefficients] = transform.polynomial;
  b(order);
  // Checked before it serves as an index: orders 0, 1 and 2 have 6, 12 and 20 coefficients.
  if (order < 0 || order > 2) return b.fail();
  b.array(coefficients, kCoefficients[order]);
}

void code_custom(Body& b, GX_TRANSFORMINFO& transform) {
  auto& [type, length, data] = transform.custom;
  // A length without data would make the reader expect bytes that were never written.
  if (!b.reading() && !data) length = 0;
  b.each(type, length);
  if (length < 1) return;
  if (b.reading()) {
    // Compared with what is left before allocating, so that a wrong length can't ask for more
    // memory than the input has bytes.
    if (length > b.left()) return b.fail();
    data = allocate(length);
  }
  b.array(static_cast<char*>(data), length);
}

void code_transform(Body& b, GX_TRANSFORMINFO& transform, bool old) {
  b.array(transform.tag, sizeof transform.tag);
  // Must be known before the switch; types without a case end after the name.
  b(transform.transform_type);
  code_name(b, transform.name, old);
  switch (transform.transform_type) {
    case kProjection:
      return code_projection(b, transform);
    case kPolynomial:
      return code_polynomial(b, transform);
    case kCustom:
      return code_custom(b, transform);
  }
}

}  // namespace

void RasterXform::fields(Body& b) {
  // Slots count in twos, so an odd last one would not be written.
  auto pairs = static_cast<int32_t>(slots.size() / 2);
  b.each(version, pairs);
  if (b.reading()) {
    // Each element has a byte at least.
    if (pairs < 1 || 2 * int64_t{pairs} > b.left()) return b.fail();
    slots.clear();
    slots.resize(2 * size_t{static_cast<uint32_t>(pairs)});
  }
  for (int32_t i = 0; i < 2 * pairs && b.ok(); ++i) {
    Slot& slot = slots[i];
    int32_t is_there = slot != nullptr;
    b.byte(is_there);
    if (!is_there || !b.ok()) continue;
    // code_transform fills an existing object, and after the resize the slots are empty.
    if (b.reading()) slot = make_slot();
    // Version 0 is the one with the short names.
    code_transform(b, *slot, version == 0);
  }
}

template class SerializedValue<RasterXform>;
