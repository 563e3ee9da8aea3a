// Shapes for tests, from and to well-known text.
#ifndef KOB_TESTS_SUPPORT_TEST_SHAPE_H_
#define KOB_TESTS_SUPPORT_TEST_SHAPE_H_

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "base/geometry/tq.h"
#include "kob/shape.h"

namespace kob::testing {

// Makes shapes, coordinate references, annotations and CAD records for tests, each held by a
// unique_ptr with this one deleter, whose overload for the pointer's type picks the matching free
// function. A shape is created on a coordinate reference and then filled from text; text_of goes
// the other way, so that tests can compare shapes as strings. Failed calls are reported as
// expectations, which do not stop the helper.
struct FreeTestShape {
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
  void operator()(GX_ANNO* anno) const { GX_anno_free(anno); }
  void operator()(GX_CAD* cad) const { GX_cad_free(cad); }
};
using Shape = std::unique_ptr<GX_SHAPE, FreeTestShape>;
using Coordref = std::unique_ptr<GX_COORDREF, FreeTestShape>;
using Anno = std::unique_ptr<GX_ANNO, FreeTestShape>;
using Cad = std::unique_ptr<GX_CAD, FreeTestShape>;

// With room from -1000 on; a coordinate system when `id` is one.
inline Coordref coordref(double units = 1000, int32_t id = 0) {
  GX_COORDREF* made = nullptr;
  EXPECT_EQ(TqCoordRefCreate(&made), 0);
  TqCoordRefSetXY(made, -1000, -1000, units);
  TqCoordRefSetZ(made, -100, 100);
  TqCoordRefSetM(made, 0, 100);
  if (id) EXPECT_EQ(TqCoordRefSetById(made, id), 0);
  return Coordref(made);
}

// Nil without a text.
inline Shape shape(const char* text = nullptr, const GX_COORDREF* reference = nullptr) {
  GX_SHAPE* made = nullptr;
  // The default reference is a temporary: it lives until the end of this expression, so through
  // the call, but no longer.
  EXPECT_EQ(GX_shape_create(reference ? reference : coordref().get(), &made), 0);
  if (text) EXPECT_EQ(TqShapeFromText(0, text, nullptr, made), 0) << text;
  return Shape(made);
}

inline std::string text_of(const GX_SHAPE* shape) {
  int32_t size = 0;
  // Asked first, so that a nil shape gives this word and is never converted.
  if (TqShapeIsNil(shape)) return "nil";
  EXPECT_EQ(TqShapeGetTextSize(shape, &size), 0);
  // The extra byte keeps the text closed: the vector starts as zeros, and a size of 10 makes 11
  // bytes.
  std::vector<char> text(size + 1);
  EXPECT_EQ(TqShapeToText(shape, 4, size, text.data()), 0);
  return text.data();
}
inline std::string text_of(const Shape& shape) {
  return text_of(shape.get());
}

inline Anno anno() {
  GX_ANNO* made = nullptr;
  EXPECT_EQ(GX_anno_create(&made), 0);
  return Anno(made);
}

inline Cad cad(std::string_view data) {
  GX_CAD* made = nullptr;
  EXPECT_EQ(GX_cad_create(&made), 0);
  // The record gets its own copy, so `data` need not outlive this call. Its length is counted, not
  // found by a closing zero, so zero bytes within it are kept.
  made->data = static_cast<uint8_t*>(malloc(data.size()));
  made->data_size = made->capacity = static_cast<int32_t>(data.size());
  data.copy(reinterpret_cast<char*>(made->data), data.size());
  return Cad(made);
}

}  // namespace kob::testing

#endif  // KOB_TESTS_SUPPORT_TEST_SHAPE_H_
