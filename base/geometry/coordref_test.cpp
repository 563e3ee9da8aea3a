/*
 * Tests coordinate references through their public functions: conversion to system units and back,
 * range limits at each precision, copying, comparison and error codes. Most tests build references
 * with make, which hands them to a smart pointer, so they are freed even when an assertion ends
 * the test early. Tests that depend on the range set the precision first, because it decides which
 * numbers fit.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "base/geometry/tq.h"

namespace {

// Lets unique_ptr release references through the library, as they come from calloc and own further
// objects.
struct Free {
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
};
using Coordref = std::unique_ptr<GX_COORDREF, Free>;

// Uses EXPECT because an ASSERT returns without a value and does not compile in a function that
// has a result. If creation fails, the null pointer just yields a second failed expectation.
Coordref make(double falsex = 0, double falsey = 0, double units = 1) {
  GX_COORDREF* coordref = nullptr;
  EXPECT_EQ(TqCoordRefCreate(&coordref), 0);
  EXPECT_EQ(TqCoordRefSetXY(coordref, falsex, falsey, units), 0);
  return Coordref(coordref);
}

TEST(Units, DecimalNumbersComeBackAsTheyWere) {
  for (double units : {1.0, 1000.0, 10000.0, 1e9, 3048.0, 2147483647.0}) {
    const double round = TqsCalcCRound(units), half = TqsCalcHalfSU(round);
    for (double value : {0.0, 0.1, 0.7, 12.3, 123.456, 179.9}) {
      // Skips values that do not fall on a unit of a coarse grid: 0.1 with units of 1 is off by
      // 0.1, and with 3048 it scales to 304.8. From 10000 units on, every value is tried.
      if (std::abs(value * units - std::round(value * units)) > 1e-3 && units < 1e4) continue;
      int64_t system = 0, again = 0;
      double back = 0;
      ASSERT_EQ(TqsValueToSystem(-400, units, value, &system), 0);
      ASSERT_EQ(TqsValueToPlane(-400, units, round, half, system, &back), 0);
      ASSERT_EQ(TqsValueToSystem(-400, units, back, &again), 0);
      // Every grid has to be stable: once a value is rounded to a unit, going out and back must
      // hit the same unit.
      EXPECT_EQ(system, again) << units << " " << value;
      // The double itself must return bit for bit only on these decimal grids, where each value
      // tried has an exact number of units.
      if (units == 1e9 || units == 1000) EXPECT_EQ(back, value) << units;
    }
  }
}

TEST(Units, ValuesBeyondTheRangeAreRefused) {
  int64_t system = 0;
  // Scales to 1e18, which lies beyond even the larger limit.
  EXPECT_EQ(TqsValueToSystem(0, 1e9, 1e9, &system), TQ_OUT_OF_RANGE);
  EXPECT_EQ(TqsValueToSystem(0, 1, NAN, &system), TQ_OUT_OF_RANGE);
  EXPECT_EQ(TqsValueToSystem(0, 10, -2.5, &system), 0);
  EXPECT_EQ(system, -25);

  const Coordref coordref = make(0, 0, 1);
  GX_SYSTEM_ENVELOPE box{};
  // One box starts a unit below the origin. The other ends at 3e9, above the 32-bit limit of
  // 2147483647, so it fits at first and fails once the precision is 32.
  const GX_ENVELOPE left{-1, 0, 5, 5}, large{0, 0, 3e9, 5};
  EXPECT_EQ(TqsEnvelopeToSystem(coordref.get(), &left, &box), TQ_OUT_OF_RANGE);
  EXPECT_EQ(TqsEnvelopeToSystem(coordref.get(), &large, &box), 0);
  ASSERT_EQ(TqCoordRefSetPrecision(coordref.get(), 32), 0);
  EXPECT_EQ(TqsEnvelopeToSystem(coordref.get(), &large, &box), TQ_OUT_OF_RANGE);
}

// Its last unit as a plane number may lie a little beyond.
TEST(Units, TheEdgeOfTheRangeComesBack) {
  const Coordref coordref = make(-400, 12345.678, 123456.789);
  ASSERT_EQ(TqCoordRefSetPrecision(coordref.get(), 32), 0);
  const GX_SYSTEM_ENVELOPE edge{0, 0, INT32_MAX, INT32_MAX};
  GX_ENVELOPE plane{};
  GX_SYSTEM_POINT back{};
  ASSERT_EQ(TqsEnvelopeToPlane(coordref.get(), &edge, &plane), 0);
  // At these units 1e-5 is about 1.23 units, enough to leave the range, while the corner itself
  // may be off only by the noise of the way back.
  const GX_POINT corner{plane.maxx, plane.maxy}, beyond{plane.maxx + 1e-5, plane.maxy};
  EXPECT_EQ(TqsSimplePointsToSystem(coordref.get(), 1, &corner, nullptr, nullptr, &back, nullptr,
                                    nullptr),
            0);
  EXPECT_EQ(back.x, INT32_MAX);
  EXPECT_EQ(back.y, INT32_MAX);
  EXPECT_EQ(TqsSimplePointsToSystem(coordref.get(), 1, &beyond, nullptr, nullptr, &back, nullptr,
                                    nullptr),
            TQ_OUT_OF_RANGE);
}

TEST(CoordRef, AnEnvelopeThatIsSetFits) {
  for (int32_t precision : {0, 32, 64}) {
    const Coordref coordref = make();
    TqCoordRefSetPrecision(coordref.get(), precision);
    // The wider side of 360 decides the units, and both corners have to convert at each precision.
    const GX_ENVELOPE envelope{-180, -90, 180, 90};
    ASSERT_EQ(TqCoordRefSetXYByEnvelope(coordref.get(), &envelope), 0);
    GX_SYSTEM_ENVELOPE system{};
    EXPECT_EQ(TqsEnvelopeToSystem(coordref.get(), &envelope, &system), 0) << precision;
    EXPECT_EQ(TqCoordRefSetZByRange(coordref.get(), 5, 4), TQ_BAD_ENVELOPE);
  }
}

TEST(CoordRef, CopiesAreEqualAndTheirOwn) {
  const Coordref source = make(-400, -400, 1e9), target = make();
  ASSERT_EQ(TqCoordRefSetById(source.get(), 4326), 0);
  // They differ in grid and in system, so the equality after the copy is not there by chance.
  EXPECT_FALSE(TqCoordRefIsEqual(source.get(), target.get()));
  ASSERT_EQ(TqCoordRefDuplicate(source.get(), target.get()), 0);
  EXPECT_TRUE(TqCoordRefIsEqual(source.get(), target.get()));
  // Different tolerances on the two show that the copy has fields of its own. They break strict
  // equality but not the comparison that ignores tolerances.
  ASSERT_EQ(TqCoordRefSetXYClusterTol(source.get(), 0.1), 0);
  ASSERT_EQ(TqCoordRefSetXYClusterTol(target.get(), 0.2), 0);
  EXPECT_FALSE(TqCoordRefIsEqual(source.get(), target.get()));
  EXPECT_TRUE(TqCoordRefIsEqualEx(source.get(), target.get(), 1));
  EXPECT_EQ(TqCoordRefDuplicate(target.get(), target.get()), 0);

  char text[1024];
  ASSERT_EQ(TqCoordRefGetDescription(target.get(), text, sizeof text), 0);
  const Coordref read = make(-400, -400, 1e9);
  ASSERT_EQ(TqCoordRefSetByDescription(read.get(), text), 0);
  // The id was never set on this reference, so it has to come out of the parsed text.
  EXPECT_EQ(read->id, 4326);
  EXPECT_TRUE(TqCoordRefIsEqualEx(read.get(), target.get(), 1));
  EXPECT_EQ(TqCoordRefSetByDescription(read.get(), "nonsense"), TQ_BAD_DESCRIPTION);
  // The refused text before this left the system in place, so there is still a description, and it
  // is too long for 20 bytes.
  EXPECT_EQ(TqCoordRefGetDescription(read.get(), text, 20), TQ_BAD_DESCRIPTION);
}

// Origins and units come out of divisions, which end differently in each program.
TEST(CoordRef, ForgivesTheNoiseOfDoubles) {
  // The noisy origin and units are off in about the sixteenth digit and must pass as equal. The
  // third reference differs by one unit in 1e9, a real difference.
  const Coordref even = make(-400, -400, 1e9),
                 noisy = make(-400.00000000000006, -400, 999999999.9999999),
                 other = make(-400, -400, 999999999);
  EXPECT_TRUE(TqCoordRefIsEqual(even.get(), noisy.get()));
  EXPECT_EQ(TqsCompareCoordRefs(even.get(), noisy.get(), 0), 0);
  EXPECT_FALSE(TqCoordRefIsEqual(even.get(), other.get()));
}

TEST(CoordRef, FaultsHaveTheirCodes) {
  const Coordref coordref = make();
  double tolerance = 0;
  // A new reference has no tolerances until one is set.
  EXPECT_EQ(TqCoordRefGetXYClusterTol(coordref.get(), &tolerance), TQ_NO_CLUSTER_TOLERANCE);
  // No system has this id, so the second lookup by EPSG text has to fail too.
  EXPECT_EQ(TqCoordRefSetById(coordref.get(), 1), TQ_BAD_COORDSYS_ID);
  EXPECT_EQ(TqCoordRefSetXY(coordref.get(), 0, 0, 0), TQ_BAD_UNITS);
  EXPECT_EQ(TqCoordRefSetXY(nullptr, 0, 0, 1), TQ_BAD_COORDREF);
  EXPECT_EQ(TqCoordRefGetId(coordref.get(), nullptr), TQ_NULL_POINTER);
}

}  // namespace
