/*
 * Checks flat forms byte by byte, and the colormaps, statistics and transformations that keep one.
 * The make functions each build a filled value, and expect_travels() writes it, reads it back,
 * hands it on unread, cuts it and alters it. The tests after that look at each kind alone: its
 * sizes, copies, sums and exact layout. Failures are thrown as integers, which thrown() turns into
 * results that can be compared.
 */
#include "base/raster/serialize.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/projection/ku.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"

namespace {

// Takes the length from the object and not from a terminator, since flat forms are full of zero
// bytes. The four bytes of the length are part of the result.
std::string bytes_of(const SerializedObject& object) {
  return {static_cast<char*>(object.getAddr()), object.getLength()};
}

// The try block is the whole function body. It catches integers alone, so an exception of another
// type still fails the test; 0 means that nothing was thrown.
int32_t thrown(const std::function<void()>& work) try {
  work();
  return 0;
} catch (int code) {
  return code;
}

// Derives from Serialize to reach putInt(), which is protected.
struct Order : Serialize {
  using Serialize::Serialize;
  std::string put(int32_t value) {
    char bytes[4], *cursor = bytes;
    putInt(&cursor, value);
    EXPECT_EQ(cursor, bytes + 4);
    return {bytes, 4};
  }
};

}  // namespace

TEST(Serialize, HasTheOrderItIsAskedFor) {
  // Without big_endian the machine's own order is kept, so this line expects a little-endian
  // machine.
  EXPECT_EQ(Order(false).put(1), std::string("\1\0\0\0", 4));
  EXPECT_EQ(Order(true).put(1), std::string("\0\0\0\1", 4));
  EXPECT_EQ(Serialize::getSerializedLength(nullptr), 0);
  EXPECT_EQ(Serialize::getSerializedLength("\0\0\1\0"), 256);
}

TEST(SerializedObject, BeginsWithItsLength) {
  SerializedObject object;
  EXPECT_EQ(object.getObject(), nullptr);
  object.setObject("abc", 3);
  // The length counts itself: 4 + 3 = 7. The 7 given to std::string is needed because the literal
  // begins with zeros.
  EXPECT_EQ(bytes_of(object), std::string("\0\0\0\7abc", 7));
  // The source lies in the object's own buffer, which setObject() replaces. The last two bytes of
  // "abc" must survive that.
  object.setObject(static_cast<char*>(object.getObject()) + 1, 2);
  EXPECT_EQ(bytes_of(object), std::string("\0\0\0\6bc", 6));
  SerializedObject copy(object);
  // Done after the copy was made, to show below that the copy has a buffer of its own.
  object.resize(0);
  EXPECT_EQ(object.getObjectLength(), 0);
  EXPECT_EQ(bytes_of(copy), std::string("\0\0\0\6bc", 6));
  // The object still has its four length bytes but nothing behind them, and such an object is
  // copied as no buffer.
  EXPECT_EQ(SerializedObject(&object).getAddr(), nullptr);
}

// --- What all values do -------------------------------------------------------------------------

namespace {

std::unique_ptr<RasterColormap> make_colormap() {
  auto map = std::make_unique<RasterColormap>();
  map->setType(RasterColormap::IRGBA);
  map->setDataType(RasterColormap::DataSHORT);
  map->setCount(3);
  auto* data = static_cast<char*>(map->allocData());
  // Neighbouring bytes differ, so a field that is shifted or swapped on its way shows up in a
  // comparison.
  for (int32_t i = 0; i < map->getColormapSize(); ++i) data[i] = static_cast<char>(i);
  return map;
}

std::unique_ptr<GxStatistics> make_statistics() {
  auto statistics = std::make_unique<GxStatistics>();
  // Their sum is 40, so the mean is 5, and the squared differences from it add up to 32.
  for (int32_t value : {2, 4, 4, 4, 5, 5, 7, 9}) statistics->add(value);
  const double edges[] = {1, 2, 3}, bins[] = {5, 6, 7, 8};
  // Must come before the two arrays: it clears them and sets the number of bins by which they are
  // copied, here 3 edges and 4 bins.
  statistics->setBins(GxStatistics::BinFunction_EXPLICIT, 4);
  statistics->setBinTable(edges);
  statistics->setHistogram(bins);
  // Covariances without values to ignore: the flat form must then hold an empty list in front of
  // them.
  statistics->covarianceAlloc(2)[1] = 1.5;
  return statistics;
}

std::unique_ptr<RasterXform> make_transforms() {
  auto list = std::make_unique<RasterXform>(6);
  auto& polynomial = *list->slots[0];
  polynomial.transform_type = 3;
  polynomial.polynomial.order = 1;
  polynomial.polynomial.coefficients[11] = 2.5;
  // Five characters, with the terminating zero.
  std::copy_n(u"name", 5, polynomial.name);
  // An empty slot between filled ones must stay empty on the way.
  list->slots[1].reset();
  auto& projection = *list->slots[2];
  projection.transform_type = 2;
  projection.projection.coordsys = ku_factory_coordsys(32632);
  projection.projection.geogtran = ku_factory_geogtran(1173);
  auto& custom = *list->slots[3];
  custom.transform_type = 4;
  custom.custom.type = 7;
  // The zero that strdup() adds is not counted.
  custom.custom.length = 3;
  custom.custom.data = strdup("abc");
  return list;
}

// A value that was sent, cut at every length, and changed in every byte.
template <class Value>
void expect_travels(std::unique_ptr<Value> value) {
  SerializedObject* own = value->serialize();
  ASSERT_NE(own, nullptr);
  EXPECT_EQ(value->serialize(), own);
  const std::string bytes = bytes_of(*own);
  void* data = nullptr;
  int32_t length = 0;
  EXPECT_EQ(value->serialize(nullptr, &length), 10);
  ASSERT_EQ(value->serialize(&data, &length), 0);
  EXPECT_EQ(std::string(static_cast<char*>(data), length), bytes);
  EXPECT_EQ(Serialize::getSerializedLength(data), length);

  // Peers send the object without the length, or with it.
  for (const std::string& sent : {bytes.substr(4), bytes}) {
    Value received;
    // The new object puts its own length in front of what was sent. When that already began with a
    // length, there are now two, and deserialize() must cope with both cases.
    memcpy(received.allocSerializedObject(sent.size())->getObject(), sent.data(), sent.size());
    EXPECT_EQ(bytes_of(*received.serialize()).substr(4), sent);
    // Copied before anything was read, so the copy must take the unread form along and be able to
    // read it by itself.
    Value passed_on(received);
    for (Value* read : {&received, &passed_on}) {
      ASSERT_EQ(read->deserialize(), read);
      // Once read, the value is written anew, with one length in front, whichever way it was sent.
      EXPECT_EQ(bytes_of(*read->serialize()), bytes);
    }
  }
  const size_t step = bytes.size() > 1000 ? 41 : 1;  // long texts take their time
  for (size_t size = 0; size < bytes.size(); size += step) {
    // Each cut gets a vector of just its size, so a memory checker can notice a read past the end.
    // Statistics cut at 100 bytes end right behind the histogram, where fields() alone would be
    // content; they must be refused all the same.
    const std::vector<char> cut(bytes.begin(), bytes.begin() + size);
    EXPECT_EQ(Value().deserialize(cut.data(), static_cast<int32_t>(size)), nullptr);
  }
  for (size_t i = 0; i < bytes.size(); i += i < 600 ? 1 : step) {
    // Flips the low seven bits, the top bit or the lowest bit: a byte 0 becomes 127, 128 or 1. In
    // the first byte of a big-endian number the top bit makes it negative.
    for (char change : {'\x7F', '\x80', '\1'}) {
      std::vector<char> changed(bytes.begin(), bytes.end());
      changed[i] ^= change;
      Value read;
      // The result is not compared, as an altered form can still be a valid one, say with another
      // mean. Reading may succeed, give null or throw an integer, but must not crash.
      thrown([&] { read.deserialize(changed.data(), length); });
    }
  }
}

}  // namespace

TEST(SerializedValue, TravelsAndIsReadWithCare) {
  expect_travels(make_colormap());
  expect_travels(make_statistics());
  expect_travels(make_transforms());
}

// --- Colormaps ----------------------------------------------------------------------------------

TEST(RasterColormap, KnowsItsSize) {
  // An entry takes 12, 3, 7 and 3 bytes in these cases: 256 * 12 = 3072, 2 * 3 = 6 and 2 * 7 = 14.
  const struct {
    int32_t type, data_type, count, size;
  } cases[] = {{RasterColormap::IRGBA, 1, 256, 3072},
               {RasterColormap::RGB, 0, 2, 6},
               {RasterColormap::IRGB, 0, 2, 14},
               {0, 0, 2, 6}};
  for (const auto& c : cases) {
    RasterColormap map;
    map.setType(c.type);
    map.setDataType(c.data_type);
    map.setCount(c.count);
    EXPECT_EQ(map.getColormapSize(), c.size);
    // There is no data before allocData(), hence no flat form.
    EXPECT_EQ(map.serialize(), nullptr);
    memset(map.allocData(), 0, c.size);
    // Beside the data there are 16 bytes, four of them the length of the form.
    EXPECT_EQ(map.serialize()->getLength(), 16 + c.size);
  }
  EXPECT_EQ(thrown([] { RasterColormap().allocData(); }), 17);
}

TEST(RasterColormap, CopiesOrSharesItsData) {
  auto map = make_colormap();
  RasterColormap shared, copy(map.get());
  shared.set(map.get());
  EXPECT_EQ(shared.getData(), map->getData());
  const std::string data(static_cast<char*>(map->getData()), map->getColormapSize());
  // The source goes before the copy is read, so a copy that only pointed at its data would be
  // found out.
  map.reset();
  EXPECT_EQ(std::string(static_cast<char*>(copy.getData()), copy.getColormapSize()), data);
}

// --- Statistics ---------------------------------------------------------------------------------

TEST(GxStatistics, AddsValuesButThoseToIgnore) {
  auto statistics = make_statistics();
  EXPECT_EQ(statistics->getMean(), 5);
  EXPECT_DOUBLE_EQ(statistics->getStdDev(), std::sqrt(32.0 / 7));
  for (int32_t i = 0; i < 21; ++i) statistics->addIgnoreValue(100 + i);
  // The loop ignores 100 to 120, so this is the last of the 21 and the maximum stays 9.
  statistics->add(120);
  EXPECT_EQ(statistics->getMax(), 9);
  GxStatistics sum(*statistics);
  // Twice the same values leave the mean alone, and the values to ignore are not joined.
  sum.add(*statistics);
  EXPECT_EQ(sum.getMean(), 5);
  EXPECT_EQ(sum.getNumIgnoreValues(), 21);

  GxStatistics one;
  one.setMean(3);
  EXPECT_EQ(one.getMean(), 3);
  // The first added value displaces the mean that was set: 7, not the 5 between 3 and 7.
  one.add(7);
  EXPECT_EQ(one.getMean(), 7);
  EXPECT_EQ(one.getStdDev(), 0);
  EXPECT_EQ(one.serialize(), nullptr);  // no histogram
}

// The square of 123456789 is about 1.5e16, more than a double holds to the unit. Sums of squares
// would lose the small spread looked for here.
TEST(GxStatistics, KeepsTheDigitsOfLargeNumbers) {
  GxStatistics statistics, rest;
  statistics.add(123456789);
  rest.add(123456789);
  rest.add(123456790);
  rest.add(std::nan(""));  // a cell without a value
  statistics.add(rest);
  EXPECT_NEAR(statistics.getStdDev(), std::sqrt(1 / 3.0), 1e-6);
}

TEST(GxStatistics, PassesOnWhatNobodyCouldRead) {
  GxStatistics statistics;
  // Shorter than the 40 bytes that statistics begin with, so no reading can succeed.
  memset(statistics.allocSerializedObject(20)->getObject(), 'x', 20);
  EXPECT_FALSE(statistics.read());
  // The second call must fail like the first, and not take the failed attempt for a value.
  EXPECT_FALSE(statistics.read());
  EXPECT_EQ(statistics.serialize()->getObjectLength(), 20u);
  statistics.setBins(GxStatistics::BinFunction_LINEAR, 2);  // the value counts from now on
  statistics.histogramAlloc(2);
  // 40 bytes and two bins of 8; linear bins have no edges, and both lists are empty.
  EXPECT_EQ(statistics.serialize()->getObjectLength(), 56u);
}

TEST(GxStatistics, HasTheBytesOfItsPeers) {
  auto statistics = make_statistics();
  // Length, 4 numbers, function and number of bins, edges, histogram; 0 to ignore, 2 covariances.
  EXPECT_EQ(statistics->serialize()->getLength(), 4 + 32 + 8 + 24 + 32 + 4 + 4 + 16);
}

// --- Transformations ----------------------------------------------------------------------------

TEST(RasterXform, KeepsWhatItHolds) {
  const auto list = make_transforms();
  const SerializedObject sent(*list->serialize());
  RasterXform read;
  ASSERT_EQ(read.deserialize(sent.getAddr(), static_cast<int32_t>(sent.getLength())), &read);
  // A copy of what was read and a copy of what was built must pass the same checks.
  for (const RasterXform& copy : {RasterXform(&read), RasterXform(list.get())}) {
    ASSERT_EQ(copy.slots.size(), 6);
    EXPECT_EQ(std::u16string(copy.slots[0]->name), u"name");
    EXPECT_EQ(copy.slots[0]->polynomial.coefficients[11], 2.5);
    EXPECT_EQ(copy.slots[1], nullptr);
    EXPECT_TRUE(
        ku_coordsys_eq(copy.slots[2]->projection.coordsys, list->slots[2]->projection.coordsys));
    EXPECT_TRUE(
        ku_object_eq(copy.slots[2]->projection.geogtran, list->slots[2]->projection.geogtran));
    // Three bytes are compared, as no terminating zero was sent.
    EXPECT_EQ(memcmp(copy.slots[3]->custom.data, "abc", 3), 0);
  }
}

TEST(RasterXform, WritesWhatOldPeersRead) {
  RasterXform list(2);
  list.slots[0]->transform_type = 3;
  list.slots[1].reset();
  std::copy_n(u"AB", 3, list.slots[0]->name);
  EXPECT_EQ(list.serialize()->getLength(), 586);
  list.version = 0;
  // The version is a plain field, so setting it marks nothing as stale. Without this call
  // serialize() would give the form written above.
  list.setSerialized(false);
  const std::string bytes = bytes_of(*list.serialize());
  EXPECT_EQ(bytes.size(), 586 - 256);
  // The characters stand low byte first: A, 0, B, 0, and then the first byte of the terminating
  // zero.
  EXPECT_EQ(bytes.substr(21, 5), std::string("A\0B\0\0", 5));
  RasterXform read;
  ASSERT_NE(read.deserialize(bytes.data(), static_cast<int32_t>(bytes.size())), nullptr);
  EXPECT_EQ(std::u16string(read.slots[0]->name), u"AB");
}
