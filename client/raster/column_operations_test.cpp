/*
 * Drives the raster column calls, C functions and class alike, against a scripted connection. Each
 * test lists the requests it expects and the replies to them, in order, and then makes the calls.
 * A callback in expects reads what the client sent, one in sends writes what the server would.
 * Calls that must be refused on the client have no entry in the script.
 */
#include <gtest/gtest.h>

#include <string>

#include "base/geometry/tq.h"
#include "base/protocol/raster_record.h"
#include "client/raster/column_info.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// A live column record that owns its coordref. Copied as a Column it would free the same coordref
// twice, so the list test copies into plain GX_RASCOLINFO records.
struct Column : GX_RASCOLINFO {
  Column() : GX_RASCOLINFO{} { GXS_initialize_rascolinfo(this); }
  Column(int32_t id, bool has_coordref) : Column() {
    column_id = id;
    if (has_coordref) TqCoordRefCreate(&coordref);
  }
  ~Column() {
    if (coordref) TqCoordRefFree(coordref);
  }
};

TEST(RasterColumn, IsSentWithItsCoordinateReference) {
  Column got, column;
  ScriptedConnection connection({expects(Command::RasterColumnCreate, by([&](CHANLSYS* c) {
                                           return CH_read_rastercolumn(c, &got);
                                         })),
                                 sends(0)});
  // The table name is looked at before the column name. The script holds a single request, so
  // neither refusal may use it up.
  EXPECT_EQ(GX_rastercolumn_create(connection.handle(), &column), GXE_TABLE_NOT_FOUND);
  put(column.table_name, u"tab");
  EXPECT_EQ(GX_rastercolumn_create(connection.handle(), &column), GXE_COLUMN_NOT_FOUND);
  put(column.column_name, u"image");
  TqCoordRefCreate(&column.coordref);
  TqCoordRefSetById(column.coordref, 4326);
  EXPECT_EQ(GX_rastercolumn_create(connection.handle(), &column), GXE_SUCCESS);
  // The reference was set by its id alone. The one that arrives has a description, but the
  // caller's own must not gain it.
  EXPECT_EQ(column.coordref->description, nullptr);
  ASSERT_NE(got.coordref, nullptr);
  EXPECT_NE(got.coordref->description, nullptr);
}

TEST(RasterColumn, GoesWithOrWithoutItsRasters) {
  // Delete and truncate send the same command and differ in the last number, 1 against 0.
  ScriptedConnection connection(
      {expects(Command::RasterColumnDelete, u"tab", u"image", 1), sends(0),
       expects(Command::RasterColumnDelete, u"tab", u"image", 0), sends(-226),
       expects(Command::MigrateRasterStorage, u"tab", u"image", u"DEFAULTS"), sends(0)});
  GX_CONNECTION* handle = connection.handle();
  EXPECT_EQ(GX_rastercolumn_delete(handle, "tab", "image"), GXE_SUCCESS);
  EXPECT_EQ(GX_rastercolumn_truncate(handle, "tab", "image"), GXE_RASTER_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_rastercolumn_migrate_storage(handle, "tab", "image", "DEFAULTS"), GXE_SUCCESS);
  // The script is used up here, so the keyword of 32 characters, the empty table name and the one
  // of 420 must be refused without a request.
  EXPECT_EQ(GX_rastercolumn_migrate_storage(handle, "tab", "image", std::string(32, 'k').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rastercolumn_delete(handle, "", "image"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rastercolumn_deleteW(handle, std::u16string(420, 't').c_str(), u"image"),
            GXE_INVALID_PARAMETER);
}

TEST(RasterColumn, IsListedWithTheOthers) {
  const Column first(4, true), second(9, false);
  GX_RASCOLINFO both[] = {first, second};
  ScriptedConnection connection(
      {expects(Command::RasterColumnGetList), sends(0, 0), expects(Command::RasterColumnGetList),
       sends(0, 2, by([&](CHANLSYS* c) { return CH_write_rastercolumn_list(c, both, 2); }))});
  GX_RASCOLINFO** list = nullptr;
  // Not 0 at the start, so that the empty answer has to write it.
  int32_t count = 7;
  EXPECT_EQ(GX_rastercolumn_get_info_list(connection.handle(), &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  ASSERT_EQ(GX_rastercolumn_get_info_list(connection.handle(), &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_NE(list[0]->coordref, nullptr);
  EXPECT_EQ(list[1]->column_id, 9);
  GX_rastercolumn_free_info_list(count, list);
}

TEST(RasterColumn, IsReadIntoTheClassesOwnRecord) {
  Column stored(4, true);
  // Of 0x130000 the storage type is the digit 3; the 1 above it must not get into the result.
  stored.column_mask = 0x130000;
  ScriptedConnection connection(
      {expects(Command::RasterColumnGetById, 4),
       sends(0, by([&](CHANLSYS* c) { return CH_write_rastercolumn(c, &stored); }))});
  clntRasterColumn column(connection.handle());
  EXPECT_THROW(column.getStorageType(), int32_t);
  column.getByID(4);
  EXPECT_EQ(column.getStorageType(), 3);
  EXPECT_NE(column.getCoordref(), nullptr);
  EXPECT_THROW(column.getByID(0), int32_t);
}

}  // namespace
}  // namespace kob
