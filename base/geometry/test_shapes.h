// Shapes for this folder's tests, from and to well-known text.
#ifndef KOB_BASE_GEOMETRY_TEST_SHAPES_H_
#define KOB_BASE_GEOMETRY_TEST_SHAPES_H_

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "base/geometry/tq.h"

namespace kob::shape {

// Passes shapes back to the library that allocated them, since delete would be wrong for them.
struct FreeTestShape {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};
using TestShape = std::unique_ptr<GX_SHAPE, FreeTestShape>;

// With room from -1000 on; z from -100 on and measures from 0 on, in hundredths.
inline TestShape empty(double units = 1000, int32_t coordsys = 0) {
  GX_COORDREF* coordref = nullptr;
  TqCoordRefCreate(&coordref);
  TqCoordRefSetXY(coordref, -1000, -1000, units);
  TqCoordRefSetZ(coordref, -100, 100);
  TqCoordRefSetM(coordref, 0, 100);
  // Must come before TqShapeCreate, which is given the finished reference; 0 leaves the system
  // unset.
  if (coordsys) EXPECT_EQ(TqCoordRefSetById(coordref, coordsys), 0);
  GX_SHAPE* shape = nullptr;
  EXPECT_EQ(TqShapeCreate(coordref, &shape), 0);
  TqCoordRefFree(coordref);
  return TestShape(shape);
}

inline TestShape shape(const char* text) {
  TestShape made = empty();
  EXPECT_EQ(TqShapeFromText(0, text, nullptr, made.get()), 0) << text;
  return made;
}

inline std::string text_of(const GX_SHAPE* shape) {
  // Nil shapes get a fixed word, so expectations can name them.
  if (TqShapeIsNil(shape)) return "nil";
  // One MiB, kept on the heap because it is large for a stack; a longer text fails the test.
  std::vector<char> text(1 << 20);
  EXPECT_EQ(TqShapeToText(shape, 4, static_cast<int32_t>(text.size()), text.data()), 0);
  return text.data();
}
inline std::string text_of(const TestShape& shape) {
  return text_of(shape.get());
}

// A result array, freed.
inline std::vector<std::string> texts_of(int32_t count, GX_SHAPE** shapes) {
  std::vector<std::string> texts;
  for (int32_t i = 0; i < count; ++i) texts.push_back(text_of(shapes[i]));
  // Takes over the array: the texts are copies, but the caller must not touch shapes afterwards.
  // With a count of 0 the list is empty.
  TqShapeFreeArray(count, shapes);
  return texts;
}

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_TEST_SHAPES_H_
