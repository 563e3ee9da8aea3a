// Spatial references from end to end.
#include <gtest/gtest.h>

#include <string>

#include "kob.h"
#include "tests/support/temp_folder.h"

namespace {

// Stores spatial references in a new SQLite file in a temporary folder and reads them back by id,
// as a list and as text. A single record goes through each test: describe fills it, creating
// writes it to the store and sets its srid, and altering finds the entry by that srid. Tests that
// need an earlier id therefore copy it before they describe the next reference. Missing entries,
// damaged entries and texts that are too long are tried as well.
class SpatialReferences : public testing::Test {
 protected:
  void SetUp() override {
    GX_ERROR_A error{};
    const std::string instance = "kob:sqlite:" + folder_.file("references.db");
    ASSERT_EQ(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                                   &handle_),
              0)
        << error.err_msg1;
    ASSERT_EQ(GX_spatialrefinfo_create(&info_), 0);
  }
  void TearDown() override {
    GX_spatialrefinfo_free(info_);
    GX_connection_free(handle_);
  }

  void describe(int32_t coordsys, double units, const char* description) {
    GX_COORDREF* coordref = nullptr;
    ASSERT_EQ(GX_coordref_create(&coordref), 0);
    // With 0 no system is set, so the reference has only its offsets, units and tolerance.
    if (coordsys) ASSERT_EQ(GX_coordref_set_by_id(coordref, coordsys), 0);
    GX_coordref_set_xy(coordref, -400, -400, units);
    GX_coordref_set_xy_cluster_tol(coordref, 0.001);
    ASSERT_EQ(GX_spatialrefinfo_set_coordref(info_, coordref), 0);
    ASSERT_EQ(GX_spatialrefinfo_set_description(info_, description), 0);
    GX_coordref_free(coordref);
  }

  kob::test::TempFolder folder_;
  GX_CONNECTION* handle_ = nullptr;
  GX_SPATIALREFINFO* info_ = nullptr;
};

TEST_F(SpatialReferences, AreStoredOnce) {
  describe(4326, 1e9, "degrées");
  ASSERT_EQ(GX_spatialref_create(handle_, info_), 0);
  // Kept aside, since the next create puts another id into the same record.
  const int32_t srid = info_->srid;
  EXPECT_GT(srid, 0);
  describe(25832, 1000, "metres");
  ASSERT_EQ(GX_spatialref_create(handle_, info_), 0);
  EXPECT_NE(info_->srid, srid);

  // The entry that is there comes back, whatever the new one is called.
  describe(4326, 1e9, "again");
  // System, offsets, units and tolerance equal those of the first entry, and only the description
  // differs. No second entry is made, and the record takes over the id and the description of the
  // stored one.
  ASSERT_EQ(GX_spatialref_create(handle_, info_), 0);
  EXPECT_EQ(info_->srid, srid);
  // Room for 64 bytes, the longest description, and the terminator.
  char description[65] = "";
  ASSERT_EQ(GX_spatialrefinfo_get_description(info_, description), 0);
  EXPECT_STREQ(description, "degrées");
  int32_t valid = 0;
  // Finds the same entry by its coordinate reference alone. The storage type is checked too, as
  // the refused 9 below shows.
  EXPECT_EQ(GX_connection_get_valid_srid(handle_, 4, info_->coordref, &valid), 0);
  EXPECT_EQ(valid, srid);
  EXPECT_EQ(GX_connection_get_valid_srid(handle_, 9, info_->coordref, &valid),
            GXE_INVALID_LAYER_STORAGE);
}

TEST_F(SpatialReferences, ComeBackWhole) {
  describe(25832, 1000, "metres");
  ASSERT_EQ(GX_spatialref_create(handle_, info_), 0);
  const int32_t srid = info_->srid;
  // Into a record that holds another system.
  describe(4326, 1e9, "degrees");
  // Must replace all that the record held, so the values checked below differ from those just
  // described, apart from the tolerance.
  ASSERT_EQ(GX_spatialref_get_info(handle_, srid, info_), 0);
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), 0);
  ASSERT_EQ(GX_spatialrefinfo_get_coordref(info_, coordref), 0);
  int32_t id = 0;
  double falsex = 0, falsey = 0, units = 0, tolerance = 0;
  EXPECT_EQ(GX_coordref_get_id(coordref, &id), 0);
  EXPECT_EQ(id, 25832);
  EXPECT_EQ(GX_coordref_get_xy(coordref, &falsex, &falsey, &units), 0);
  EXPECT_EQ(units, 1000);
  EXPECT_EQ(GX_coordref_get_xy_cluster_tol(coordref, &tolerance), 0);
  // Compared without tolerance: the number has to survive being stored without any rounding.
  EXPECT_EQ(tolerance, 0.001);
  GX_coordref_free(coordref);

  char text[4096] = "";
  ASSERT_EQ(GX_connection_get_srtext(handle_, srid, text), 0);
  EXPECT_NE(std::string(text).find("UTM zone 32N"), std::string::npos);
}

TEST_F(SpatialReferences, AreListedAlteredAndDeleted) {
  GX_SPATIALREFINFO** list = nullptr;
  // Starts at -1, so that the 0 expected below must have been written by the call.
  int32_t count = -1;
  ASSERT_EQ(GX_spatialref_get_info_list(handle_, &list, &count), 0);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(list, nullptr);

  for (const double units : {10.0, 100.0, 1000.0}) {
    // The first reference has no system; the other two share one and differ only in their units,
    // which is enough to make them separate entries.
    describe(units == 10 ? 0 : 25832, units, "metres");
    ASSERT_EQ(GX_spatialref_create(handle_, info_), 0);
  }
  GX_spatialrefinfo_set_auth_name(info_, "survey");
  GX_spatialrefinfo_set_auth_srid(info_, 77);
  // The record still has the id of the reference created last, so this changes the third entry of
  // the list.
  ASSERT_EQ(GX_spatialref_alter(handle_, info_), 0);
  ASSERT_EQ(GX_spatialref_get_info_list(handle_, &list, &count), 0);
  ASSERT_EQ(count, 3);
  int32_t id = -1;
  EXPECT_EQ(GX_coordref_get_id(list[0]->coordref, &id), 0);
  EXPECT_EQ(id, 0);
  EXPECT_EQ(GX_coordref_get_id(list[1]->coordref, &id), 0);
  EXPECT_EQ(id, 25832);
  char name[256] = "";
  EXPECT_EQ(GX_spatialrefinfo_get_auth_name(list[2], name), 0);
  EXPECT_STREQ(name, "survey");
  EXPECT_EQ(list[2]->auth_srid, 77);
  GX_spatialref_free_info_list(count, list);

  const int32_t srid = info_->srid;
  EXPECT_EQ(GX_spatialref_delete(handle_, srid), 0);
  // Once the entry is gone, deleting, altering and reading it all report that it isn't found,
  // though the record still carries its id.
  EXPECT_EQ(GX_spatialref_delete(handle_, srid), GXE_SPATIALREF_NOT_FOUND);
  EXPECT_EQ(GX_spatialref_alter(handle_, info_), GXE_SPATIALREF_NOT_FOUND);
  EXPECT_EQ(GX_spatialref_get_info(handle_, srid, info_), GXE_SPATIALREF_NOT_FOUND);
}

// Other programs may write there, too.
TEST_F(SpatialReferences, AreListedThoughOneIsDamaged) {
  for (const int32_t id : {4326, 25832}) {
    describe(id, 1000, "good");
    ASSERT_EQ(GX_spatialref_create(handle_, info_), 0);
  }
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), 0);
  // Cuts off the text of the entry with id 1, the first one made, so that it can't be read as a
  // system.
  ASSERT_EQ(GX_stream_prepare_sql(stream,
                                  "UPDATE kob_spatial_references SET srtext = 'PROJCS[' "
                                  "WHERE srid = 1"),
            0);
  ASSERT_EQ(GX_stream_execute(stream), 0);
  GX_stream_free(stream);
  GX_SPATIALREFINFO** list = nullptr;
  int32_t count = 0, id = 0;
  ASSERT_EQ(GX_spatialref_get_info_list(handle_, &list, &count), 0);
  // The damaged entry still counts, and the whole one after it keeps its place and its system.
  ASSERT_EQ(count, 2);
  EXPECT_EQ(GX_coordref_get_id(list[1]->coordref, &id), 0);
  EXPECT_EQ(id, 25832);
  GX_spatialref_free_info_list(count, list);
}

TEST_F(SpatialReferences, KeepTheirLimits) {
  // 64 bytes are the most for a description, and 255 UTF-16 units for the name of an authority;
  // one more is refused in both cases.
  EXPECT_EQ(GX_spatialrefinfo_set_description(info_, std::string(64, 'x').c_str()), 0);
  EXPECT_EQ(GX_spatialrefinfo_set_description(info_, std::string(65, 'x').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_spatialrefinfo_set_auth_nameW(info_, std::u16string(255, u'x').c_str()), 0);
  EXPECT_EQ(GX_spatialrefinfo_set_auth_nameW(info_, std::u16string(256, u'x').c_str()),
            GXE_INVALID_PARAMETER);
  // This record lies on the stack and wasn't made by GX_spatialrefinfo_create. Creating from it
  // must fail, and freeing it must do no harm, just as freeing an empty list that is null.
  GX_SPATIALREFINFO no_record{};
  EXPECT_EQ(GX_spatialref_create(handle_, &no_record), GXE_BAD_SPATIALREFINFO);
  GX_spatialrefinfo_free(&no_record);
  GX_spatialref_free_info_list(0, nullptr);
}

}  // namespace
