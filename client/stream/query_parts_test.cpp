/*
 * Tests the query parts through their exported functions, reading the record fields directly to
 * see the result. The cases follow the data upwards: a shape source alone, sources merged into a
 * spatial constraint, constraints gathered in a where list and copied to a query, and finally
 * columns and aliases. Limits are tested on both sides, and builders are freed before the query is
 * read to show that it holds its own copies.
 */
#include "client/stream/query_parts.h"

#include <gtest/gtest.h>

#include "base/system/text.h"
#include "kob.h"

namespace kob {
namespace {

// Gives each test fresh, empty records and one line of three points. A test that frees a member
// early must set it to null, because the destructor frees them all.
class QueryParts : public testing::Test {
 protected:
  QueryParts() {
    GX_coordref_create(&coordref_);
    GX_coordref_set_xy(coordref_, 0, 0, 1000);
    GX_shape_create(coordref_, &shape_);
    GX_shape_generate_from_text("LINESTRING (0 0, 2 2, 4 0)", shape_);
    GX_queryinfo_create(&query_);
    GX_querywhere_create(&where_);
    GX_spatialconstraint_create(&spatial_);
    GX_shapesource_create(&source_);
  }
  ~QueryParts() override {
    GX_shapesource_free(source_);
    GX_spatialconstraint_free(spatial_);
    GX_querywhere_free(where_);
    GX_queryinfo_free(query_);
    GX_shape_free(shape_);
    GX_coordref_free(coordref_);
  }

  GX_COORDREF* coordref_ = nullptr;
  GX_SHAPE* shape_ = nullptr;
  GX_QUERYINFO* query_ = nullptr;
  GX_QUERYWHERE* where_ = nullptr;
  GX_SPATIALCONSTRAINT* spatial_ = nullptr;
  GX_SHAPESOURCE* source_ = nullptr;
};

TEST_F(QueryParts, ShapeSourcesAreWhatWasSetLast) {
  // An inverted envelope is how a new source says that it has none.
  EXPECT_GT(source_->envelope.minx, source_->envelope.maxx);
  EXPECT_EQ(GX_shapesource_set_id(source_, "roads", "shape", -1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_shapesource_set_column(source_, std::string(160, 't').c_str(), "shape"),
            GXE_INVALID_PARAMETER);
  // One character less than the refused name, which leaves room for the closing zero.
  EXPECT_EQ(GX_shapesource_set_column(source_, std::string(159, 't').c_str(), "shape"),
            GXE_SUCCESS);
  // Zero is a valid id for the setter; only negative ones are refused.
  EXPECT_EQ(GX_shapesource_set_id(source_, "roads", "shape", 0), GXE_SUCCESS);
  EXPECT_EQ(source_->source_type, GX_SOURCE_SHAPE_ID);
  ASSERT_EQ(GX_shapesource_set_shape(source_, shape_), GXE_SUCCESS);
  EXPECT_EQ(source_->source_type, GX_SOURCE_SHAPE);
  EXPECT_EQ(GX_shapesource_set_shape(source_, shape_), GXE_SHAPESOURCE_HAS_SHAPE);
  // The refused second call has left the first shape in place, with its three points.
  EXPECT_EQ(source_->shapes[0]->num_points, 3);
}

TEST_F(QueryParts, SpatialConstraintsTakeWhatASourceHas) {
  const GX_ENVELOPE box{0, 0, 5, 5};
  ASSERT_EQ(GX_shapesource_set_column(source_, "roads", "shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_spatialconstraint_set_shapesource(spatial_, source_), GXE_SUCCESS);
  // This second source has only an envelope, so what it lacks must survive from the first one.
  GX_SHAPESOURCE* other = nullptr;
  ASSERT_EQ(GX_shapesource_create(&other), GXE_SUCCESS);
  ASSERT_EQ(GX_shapesource_set_envelope(other, &box), GXE_SUCCESS);
  ASSERT_EQ(GX_spatialconstraint_set_shapesource(spatial_, other), GXE_SUCCESS);
  // The table is still there from the first source, while the type follows the envelope, which was
  // set last.
  EXPECT_EQ(view(spatial_->primary_filter->table), u"roads");
  EXPECT_EQ(spatial_->primary_filter->source_type, GX_SOURCE_ENVELOPE);
  GX_shapesource_free(other);

  // 14 and 17 are no search methods. SM_CBM is one, but it needs a relation, so the same predicate
  // fails without the text and passes with it.
  const struct {
    int32_t predicate;
    const char* relation;
    int32_t status;
  } cases[] = {{14, nullptr, GXE_INVALID_SEARCH_METHOD},
               {17, nullptr, GXE_INVALID_SEARCH_METHOD},
               {SM_CBM, nullptr, GXE_NULL_POINTER},
               {SM_CBM, "T********", GXE_SUCCESS}};
  for (const auto& c : cases)
    EXPECT_EQ(GX_spatialconstraint_set_predicate(spatial_, c.predicate, c.relation, source_),
              c.status);
  // Bit 2 is a shape type, and 0x40000 may accompany it but not stand alone. 0x10000 is not
  // allowed at all.
  EXPECT_EQ(GX_spatialconstraint_set_entity_type(spatial_, 0x40002), GXE_SUCCESS);
  EXPECT_EQ(GX_spatialconstraint_set_entity_type(spatial_, 0x40000), GXE_INVALID_ENTITY_MASK);
  EXPECT_EQ(GX_spatialconstraint_set_entity_type(spatial_, 0x10002), GXE_INVALID_ENTITY_MASK);
}

TEST_F(QueryParts, AQueryHasCopiesOfItsOwn) {
  ASSERT_EQ(GX_shapesource_set_shape(source_, shape_), GXE_SUCCESS);
  // The second round must overwrite the spatial entry of the first, since a where list holds just
  // one.
  for (int32_t predicate : {SM_AI, SM_PC}) {
    ASSERT_EQ(GX_spatialconstraint_set_predicate(spatial_, predicate, nullptr, source_), 0);
    ASSERT_EQ(GX_querywhere_set_spatial_constraint(where_, spatial_), GXE_SUCCESS);
  }
  GX_XMLCONSTRAINT* xml = nullptr;
  ASSERT_EQ(GX_xmlconstraint_create(&xml), GXE_SUCCESS);
  // The second "a" finds the entry of the first, so three calls make two entries.
  for (const char* column : {"a", "b", "a"}) {
    ASSERT_EQ(GX_xmlconstraint_set_xml_column(xml, "docs", column), GXE_SUCCESS);
    ASSERT_EQ(GX_xmlconstraint_set_xpath_constraint(xml, "/x"), GXE_SUCCESS);
    ASSERT_EQ(GX_querywhere_set_xml_constraint(where_, xml), GXE_SUCCESS);
  }
  GX_xmlconstraint_free(xml);
  GX_ATTRIBUTECONSTRAINT* attribute = nullptr;
  uint16_t present = GX_VALUE_PRESENT;
  int32_t value = 3;
  ASSERT_EQ(GX_attributeconstraint_create(&attribute), GXE_SUCCESS);
  ASSERT_EQ(GX_attributeconstraint_set_where_clause(attribute, "a > ?"), GXE_SUCCESS);
  EXPECT_EQ(
      GX_attributeconstraint_set_dynamic_bind(attribute, 1, GX_BLOB_TYPE, 4, &value, &present),
      GXE_INVALID_COLUMN_TYPE);
  // Position 1 was refused above and stays unbound, so this shows that a later position can be
  // bound first.
  ASSERT_EQ(
      GX_attributeconstraint_set_dynamic_bind(attribute, 2, GX_INT32_TYPE, 4, &value, &present),
      GXE_SUCCESS);
  ASSERT_EQ(GX_querywhere_set_attribute_constraint(where_, attribute), GXE_SUCCESS);
  GX_attributeconstraint_free(attribute);
  // The answer is a constant, so even a null constraint gives it.
  EXPECT_EQ(GX_querywhere_set_raster_constraint(where_, nullptr), GXE_NOT_IMPLEMENTED);

  ASSERT_EQ(GX_queryinfo_set_where(query_, where_), GXE_SUCCESS);
  // Setting the same where list again replaces the entries; if it added them, there would be 8.
  ASSERT_EQ(GX_queryinfo_set_where(query_, where_), GXE_SUCCESS);
  // The query must stand without the list it was copied from. The null keeps the destructor from
  // freeing it again.
  GX_querywhere_free(std::exchange(where_, nullptr));
  // One spatial entry, two XML entries and one attribute entry, in the order in which they were
  // first set.
  ASSERT_EQ(query_->where_info.num_constraints, 4);
  const GX_QUERY_CONSTRAINT* parts = query_->where_info.constraints;
  EXPECT_EQ(parts[0].spatial.predicate, SM_PC);
  // The shape has come through source, constraint and where list into the query, copied each time.
  EXPECT_EQ(parts[0].spatial.secondary_filter->shapes[0]->num_points, 3);
  EXPECT_EQ(view(parts[2].xml.column), u"b");
  EXPECT_EQ(view(parts[3].attribute.where_clause), u"a > ?");
  // Position 2 is at index 1, and it is the address of the variable that was kept, not a copy of
  // its value.
  EXPECT_EQ(parts[3].attribute.values[1].value, &value);
}

TEST_F(QueryParts, ColumnsAndAliases) {
  GX_QUERYCOLUMN* column = nullptr;
  GX_QUERYSELECT* select = nullptr;
  GX_QUERYTABLE* table = nullptr;
  ASSERT_EQ(GX_querycolumn_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_queryselect_create(&select), GXE_SUCCESS);
  ASSERT_EQ(GX_querytable_create(&table), GXE_SUCCESS);
  // Letters outside ASCII show that the narrow text is really converted and not just widened byte
  // by byte.
  ASSERT_EQ(GX_querycolumn_set_name(column, "größe"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryselect_add_column(select, column), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_select(query_, select), GXE_SUCCESS);
  // Both builders go before the name is read, so it can only come from the query's own copy.
  GX_queryselect_free(select);
  GX_querycolumn_free(column);
  EXPECT_EQ(view(query_->select_info.columns[0].name), u"größe");
  EXPECT_EQ(GX_querytable_set_aliasW(table, Text(32, u'a').c_str()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_querytable_set_aliasW(table, Text(31, u'a').c_str()), GXE_SUCCESS);
  // Null clears the alias of 31 characters that was just set.
  EXPECT_EQ(GX_querytable_set_aliasW(table, nullptr), GXE_SUCCESS);
  EXPECT_EQ(table->alias[0], 0);
  GX_querytable_free(table);
}

}  // namespace
}  // namespace kob
