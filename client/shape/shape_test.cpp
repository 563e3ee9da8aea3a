#include "client/shape/shape.h"

#include <cstdlib>
#include <cstring>

#include "tests/support/test_shape.h"

using namespace kob::testing;

namespace {

std::string data_of(const GX_CAD* cad) {
  return cad ? std::string(reinterpret_cast<char*>(cad->data), cad->data_size) : "none";
}

TEST(Shape, IsFreedOnceAndOnlyByItsOwner) {
  GX_shape_free(nullptr);
  const Shape owned = shape("POINT (1 2)");
  TqShapeSetReadOnly(owned.get());
  GX_shape_free(owned.get());  // belongs to a table
  EXPECT_EQ(text_of(owned), "POINT (1 2)");
  EXPECT_EQ(GX_shape_set_anno(owned.get(), anno().get()), GXE_SHAPE_IS_READ_ONLY);
  EXPECT_EQ(GX_shape_set_cad(owned.get(), nullptr), GXE_SHAPE_IS_READ_ONLY);
  owned->library_flags = 0;
  EXPECT_EQ(GX_shape_create(nullptr, nullptr), GXE_NULL_POINTER);
}

TEST(Shape, IsDuplicatedWithItsAttachments) {
  const Shape source = shape("LINESTRING (0 0, 1 1)"), target = shape(),
              bare = shape("POINT (1 2)");
  const Anno label = anno();
  GX_anno_set_text(label.get(), "Elm Street");
  EXPECT_EQ(GX_shape_set_anno(source.get(), label.get()), 0);
  EXPECT_EQ(GX_shape_set_cad(source.get(), cad("drawing").get()), 0);

  ASSERT_EQ(GX_shape_duplicate(source.get(), target.get()), 0);
  EXPECT_EQ(text_of(target), "LINESTRING (0 0, 1 1)");
  EXPECT_EQ(data_of(target->cad), "drawing");
  const Anno copy = anno();
  ASSERT_EQ(GX_shape_get_anno(target.get(), copy.get()), 0);
  EXPECT_EQ(std::u16string(copy->text), u"Elm Street");

  ASSERT_EQ(GX_shape_duplicate(target.get(), target.get()), 0);
  EXPECT_EQ(data_of(target->cad), "drawing");
  ASSERT_EQ(GX_shape_duplicate(bare.get(), target.get()), 0);
  EXPECT_FALSE(GX_shape_has_anno(target.get()));
  EXPECT_EQ(target->cad, nullptr);
  EXPECT_EQ(GX_shape_get_anno(target.get(), copy.get()), GXE_NO_ANNOTATION);
  EXPECT_EQ(GX_shape_duplicate(nullptr, target.get()), GXE_BAD_SHAPE);
}

TEST(Shape, KeepsAnEmptyCadRecord) {
  const Shape owner = shape("POINT (1 2)");
  const Cad small = cad("a");
  EXPECT_EQ(GX_shape_get_cad(owner.get(), small.get()), GXE_NO_CAD);
  EXPECT_EQ(GX_shape_set_cad(owner.get(), cad("longer than before").get()), 0);
  EXPECT_EQ(GX_shape_get_cad(owner.get(), small.get()), 0);
  EXPECT_EQ(data_of(small.get()), "longer than before");
  EXPECT_EQ(GX_shape_set_cad(owner.get(), nullptr), 0);
  EXPECT_NE(owner->cad, nullptr);
  EXPECT_FALSE(GX_shape_has_cad(owner.get()));
  EXPECT_EQ(GX_shape_get_cad(owner.get(), small.get()), GXE_NO_CAD);
  GX_CAD never_made{};
  EXPECT_EQ(GX_shape_get_cad(owner.get(), &never_made), GXE_BAD_CAD);
  small->data_size = -5;
  EXPECT_EQ(GX_shape_set_cad(owner.get(), small.get()), GXE_INVALID_PARAMETER);
}

TEST(Shape, RefusesAnAnnotationFromElsewhere) {
  const Shape owner = shape("POINT (1 2)");
  const Anno label = anno();
  ASSERT_EQ(
      GX_anno_set_placement(label.get(), shape("LINESTRING (0 0, 1 1)", coordref(5).get()).get()),
      0);
  EXPECT_EQ(GX_shape_set_anno(owner.get(), label.get()), GXE_INCOMPATIBLE_COORDREFS);
  EXPECT_FALSE(GX_shape_has_anno(owner.get()));
  EXPECT_EQ(GX_shape_set_anno(owner.get(), nullptr), 0);
}

TEST(Shape, ArraysOfResultsAreOneBlock) {
  auto** result = static_cast<GX_SHAPE**>(calloc(2, sizeof(GX_SHAPE*)));
  TqShapeCreate(coordref().get(), &result[0]);
  TqShapeCreate(coordref().get(), &result[1]);
  TqShapeFromText(0, "POINT Z (1 2 3)", nullptr, result[1]);
  GX_SHAPE** shapes = nullptr;
  ASSERT_EQ(GXS_shape_array_from_result(2, result, &shapes), 0);
  EXPECT_EQ(shapes[1], shapes[0] + 1);
  EXPECT_EQ(text_of(shapes[1]), "POINT Z (1 2 3)");
  GX_shape_free_array(0, shapes);  // nothing
  GX_shape_free_array(2, shapes);
  ASSERT_EQ(GXS_shape_array_from_result(0, nullptr, &shapes), 0);
  EXPECT_EQ(shapes, nullptr);
}

TEST(Shape, CodesOfTheLibraryAreTranslated) {
  const int32_t cases[][2] = {
      {-2018, GXE_OUT_OF_MEMORY}, {-2000, -1}, {-2064, -667}, {-2999, -83}, {0, 0}, {5, -1}};
  for (const auto& [code, status] : cases) EXPECT_EQ(GXS_map_shape_error_to_client(code), status);
}

}  // namespace
