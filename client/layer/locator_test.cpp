#include "kob/locator.h"

#include <gtest/gtest.h>

#include "kob/layer_attributes.h"
#include "kob/shape_check.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(Locator, AssigningAPropertyReplacesAllItsValues) {
  GX_LOCATORINFO *locator = nullptr, *copy = nullptr;
  ASSERT_EQ(GX_locatorinfo_create(&locator), 0);
  ASSERT_EQ(GX_locatorinfo_create(&copy), 0);
  const char *names[] = {"zone", "Field", "FIELD"}, *values[] = {"z", "a", "b"};
  ASSERT_EQ(GX_locatorinfo_set_property_values(locator, 3, names, values), 0);
  const std::string long_name(33, 'n');
  const char* too_long[] = {long_name.c_str()};
  EXPECT_EQ(GX_locatorinfo_set_property_values(locator, 1, too_long, values),
            GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_locatorinfo_set_single_property(locator, "field", "c"), 0);
  locator->locator_id = 5;
  ASSERT_EQ(GX_locatorinfo_duplicate(locator, copy), 0);
  EXPECT_EQ(copy->locator_id, 0);
  char **found = nullptr, **texts = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_locatorinfo_get_property_values(copy, &count, &found, &texts), 0);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(found[0], "zone");
  EXPECT_STREQ(found[1], "field");
  EXPECT_STREQ(texts[1], "c");
  GX_locatorinfo_free_property_values(count, found, texts);
  EXPECT_EQ(GX_locatorinfo_set_name(locator, "a.b"), GXE_INVALID_LOCATOR_NAME);
  GX_locatorinfo_free(locator);
  GX_locatorinfo_free(copy);
}

TEST(ShapeAttributes, TemplatesTakeOnlyTheColumn) {
  ScriptedConnection connection({
      expects(Command::LayerShapeAttributeName),
      sends(0, 0, 3, by([](CHANLSYS* c) { return CH_write_dynamic_string(c, u"f(%s)%%%n"); }),
            by([](CHANLSYS* c) { return CH_write_dynamic_string(c, u""); }),
            by([](CHANLSYS* c) { return CH_write_dynamic_string(c, nullptr); })),
      expects(Command::LayerShapeAttrNameResolve, u"t", u"shape", 1),
      sends(0, by([](CHANLSYS* c) { return CH_write_dynamic_string(c, u"other"); })),
  });
  connection.state().column_names.allowed = 128;
  char name[160];
  EXPECT_EQ(GX_layer_shape_attribute_name(connection.handle(), "t", "shape", 14, name),
            GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_layer_shape_attribute_name(connection.handle(), "t", "shape", 0, name), 0);
  EXPECT_STREQ(name, "f(shape)%shape");
  ASSERT_EQ(GX_layer_shape_attribute_name(connection.handle(), "t", "shape", 1, name), 0);
  EXPECT_STREQ(name, "other");
}

TEST(ShapeCheck, ACopyHasTextsAndShapeOfItsOwn) {
  GX_SHAPECHECKREPAIRINFO *from = nullptr, *to = nullptr;
  ASSERT_EQ(GX_shapecheckrepairinfo_create(&from), 0);
  ASSERT_EQ(GX_shapecheckrepairinfo_create(&to), 0);
  from->row_id = 9;
  from->nochange = 0;
  ASSERT_EQ(GX_shapecheckrepairinfo_duplicate(from, to), 0);
  GX_shapecheckrepairinfo_free(from);
  int64_t row = 0;
  WChar text[512] = u"old";
  EXPECT_EQ(GX_shapecheckrepairinfo_get_row_id(to, &row), 0);
  EXPECT_EQ(row, 9);
  EXPECT_EQ(GX_shapecheckrepairinfo_get_geominfo(to, text), 0);
  EXPECT_EQ(text[0], 0);
  GX_SHAPESCHECKREPAIRSUMMARY* summary = nullptr;
  ASSERT_EQ(GX_shapecheckrepairsummary_create(&summary), 0);
  summary->infos = static_cast<GX_SHAPECHECKREPAIRINFO**>(calloc(1, sizeof(void*)));
  summary->infos[0] = to;
  summary->num_infos = summary->rowsfetched = 1;
  GX_shapecheckrepairsummary_free(summary);
}

}  // namespace
}  // namespace kob
