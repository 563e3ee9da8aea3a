// Connections without a server thread, from an application to a driver library.
#include <gtest/gtest.h>

#include "kob.h"
#include "kob/shape_forms.h"
#include "tests/support/stand_ins.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_connection_info.h"

namespace {

using kob::test::ScopedVariable;

// Connects an application straight to a driver library and tests which calls the driver answers,
// and which end with GXE_NOT_WITHOUT_SERVER. The tests get their connection in handle_ and the
// details of a failure in error_, mostly through open(), and then call the library with that
// handle. home_ is built before a test's body runs, so it is in place when open() is called. The
// destructor frees the connection, so a test frees only what it has made besides.
class NoServer : public testing::Test {
 protected:
  // This body runs before the members are destroyed, so the connection ends while home_ is still
  // in place. After a refused open() the handle is null here.
  ~NoServer() override { GX_connection_free(handle_); }
  // Returns the status instead of asserting it, since some tests expect a refusal or a warning. It
  // overwrites handle_ without freeing it, so call it again only after a failure.
  int32_t open(const char16_t* instance) {
    return GX_connection_create_noserver(nullptr, instance, nullptr, u"anna", u"secret", &error_,
                                         &handle_);
  }

  const ScopedVariable home_{"DUZEDAR", kob::test::stand_in_home().c_str()};
  GX_CONNECTION* handle_ = nullptr;
  GX_ERROR error_{};
};

TEST_F(NoServer, TheDriverServesWhatItCan) {
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  GX_RELEASE release;
  ASSERT_EQ(GX_connection_get_releaseW(handle_, &release), GXE_SUCCESS);
  EXPECT_EQ(release.release, 109504);
  int32_t interval = 0;
  EXPECT_EQ(GX_connection_set_transaction_autocommit(handle_, 5), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
  EXPECT_EQ(interval, 5);
  // It has no entry for this one, and goes on.
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_FAILED);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // A call that the driver can't serve has a status of its own, other than the GXE_FAILED of the
  // missing entry above.
  EXPECT_EQ(GX_table_deleteW(handle_, u"city"), GXE_NOT_WITHOUT_SERVER);
  EXPECT_EQ(GX_connection_set_concurrency(handle_, 0), GXE_NOT_WITHOUT_SERVER);
}

TEST_F(NoServer, RowsComeFromTheDriver) {
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  int16_t count = 0;
  GX_COLUMN_DEF* columns = nullptr;
  ASSERT_EQ(GX_table_describeW(handle_, u"city", &count, &columns), GXE_SUCCESS);
  EXPECT_EQ(count, 5);
  // The array belongs to the caller once the call has succeeded, and goes back through the
  // function made for it.
  GX_table_free_descriptionsW(columns);
  GX_LAYERINFO* layer = nullptr;
  int32_t types = 0;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  // The record stays usable after this failure: the next call fills the same one.
  EXPECT_EQ(GX_layer_get_infoW(handle_, u"none", nullptr, layer), GXE_LAYER_NOT_FOUND);
  ASSERT_EQ(GX_layer_get_infoW(handle_, u"city", u"shape", layer), GXE_SUCCESS);
  EXPECT_EQ(GX_layerinfo_get_shape_types(layer, &types), GXE_SUCCESS);
  EXPECT_EQ(types, GX_POINT_TYPE_MASK);

  GX_STREAM* stream = nullptr;
  GX_SHAPE* shape = nullptr;
  // The shape takes the coordinate reference of the layer, so the layer must have been read
  // before.
  ASSERT_EQ(GX_shape_create(layer->coordref, &shape), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
  // A failed prepare leaves the stream usable. Its error is read at once, before the next prepare
  // on the same stream.
  EXPECT_EQ(GX_stream_prepare_sqlW(stream, u"SELECT * FROM none"), GXE_TABLE_NOT_FOUND);
  ASSERT_EQ(GX_stream_get_ext_errorW(stream, &error_), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(error_.err_msg1), u"only cities");
  ASSERT_EQ(GX_stream_prepare_sqlW(stream, u"SELECT * FROM city"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
  GX_BLOB_INFO photo{};
  for (int32_t row = 1; row <= 2; ++row) {
    ASSERT_EQ(GX_stream_fetch(stream), GXE_SUCCESS);
    int32_t id = 0;
    char16_t name[21] = u"";
    char text[100] = "";
    EXPECT_EQ(GX_stream_get_integer(stream, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(id, row);
    EXPECT_EQ(GX_stream_get_stringW(stream, 2, name), row == 1 ? GXE_SUCCESS : GXE_NULL_VALUE);
    EXPECT_EQ(std::u16string(name), row == 1 ? u"Aachen" : u"");
    // A piece of just 60,000 bytes isn't the last. The record still holds that of the row before.
    EXPECT_EQ(GX_stream_get_blob(stream, 3, &photo), GXE_SUCCESS);
    // The first row is one byte short of a full piece. The second is just two full pieces, so the
    // end can't be told from the size of the last one.
    EXPECT_EQ(photo.blob_length, row == 1 ? 59'999 : 120'000);
    EXPECT_EQ(GX_stream_get_shape(stream, 4, shape), GXE_SUCCESS);
    EXPECT_EQ(GX_shape_as_text(shape, sizeof text, text), GXE_SUCCESS);
    EXPECT_EQ(text, "POINT (" + std::to_string(row) + " 1)");
    GX_XMLDOC* deed = nullptr;
    ASSERT_EQ(GX_xmldoc_create(&deed), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_xml(stream, 5, deed), GXE_SUCCESS);
    // The text is taken by its length and not up to a terminator.
    EXPECT_EQ(std::string(deed->text, deed->length), "<a/>");
    GX_xmldoc_free(deed);
  }
  GX_blob_free(&photo);
  EXPECT_EQ(GX_stream_fetch(stream), GXE_STREAM_FINISHED);
  EXPECT_EQ(GX_stream_close(stream, 1), GXE_SUCCESS);
  const char16_t* names[] = {u"id"};
  EXPECT_EQ(GX_stream_insert_tableW(stream, u"city", 1, names), GXE_NOT_WITHOUT_SERVER);
  EXPECT_EQ(GX_stream_free(stream), GXE_SUCCESS);
  GX_shape_free(shape);
  GX_layerinfo_free(layer);
}

TEST_F(NoServer, PropertiesOfAQueryComeWithAWarning) {
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  int32_t count = 0, *types = nullptr, facts[6] = {};
  GX_COLUMN_DEF* columns = nullptr;
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  // The status is a warning, not a failure: the counts, arrays and facts are filled all the same,
  // and the checks below read them.
  EXPECT_EQ(GX_query_get_properties_ex(handle_, u"SELECT * FROM city", &count, &columns, &types,
                                       &facts[0], &facts[1], &facts[2], &facts[3], coordref,
                                       &facts[4], &facts[5]),
            GXE_ONLY_ONE_SPATIAL_COLUMN);
  // This must stop the test, as index 3 below would lie outside of shorter arrays.
  ASSERT_EQ(count, 5);
  EXPECT_EQ(types[3], 4);
  EXPECT_EQ(columns[3].kob_type, GX_SHAPE_TYPE);
  EXPECT_EQ(facts[0], GX_POINT_TYPE_MASK);
  EXPECT_STREQ(coordref->description, "text");
  // These arrays are released with plain free(), unlike those of GX_table_describeW.
  free(columns);
  free(types);
  GX_coordref_free(coordref);
}

TEST_F(NoServer, ErrorsAreTheDrivers) {
  EXPECT_EQ(open(u"kob:sqlite:/refused"), GXE_DBMS_ERROR);
  EXPECT_EQ(handle_, nullptr);
  EXPECT_EQ(error_.ext_error, 14);
  EXPECT_EQ(std::u16string(error_.err_msg1), u"no such database");
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // The first transaction is still open, so the driver refuses a second. The status is the general
  // one, and the driver's own words come from the connection.
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_connection_get_ext_errorW(handle_, &error_), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(error_.err_msg1), u"a transaction has begun");
}

TEST_F(NoServer, APasswordThatEndsSoonIsTold) {
  // This status comes with an open connection, as the transaction at the end shows. A caller who
  // took each status but GXE_SUCCESS for a failure would leak the handle.
  EXPECT_EQ(open(u"kob:sqlite:/expires"), GXE_PASSWORD_EXPIRES_SOON);
  EXPECT_EQ(error_.kob_error, GXE_PASSWORD_EXPIRES_SOON);
  EXPECT_EQ(error_.ext_error, 3);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
}

TEST_F(NoServer, AReconnectFindsTheDriverAgain) {
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // Reconnecting drops the open transaction: otherwise the start below would be refused as a
  // second one. The refused delete shows that the connection still has no server.
  ASSERT_EQ(GX_connection_reconnectW(handle_, &error_), GXE_SUCCESS);
  EXPECT_EQ(GX_table_deleteW(handle_, u"city"), GXE_NOT_WITHOUT_SERVER);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
}

TEST_F(NoServer, ADescriptionCanAskForIt) {
  kob::test::ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_SQLITE);
  // Type and connection string together stand for the "kob:sqlite:/city" of the other tests.
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, u"/city"), GXE_SUCCESS);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_NOSERVER, u"T"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_create_extendedW(info.handle(), &error_, &handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_table_deleteW(handle_, u"city"), GXE_NOT_WITHOUT_SERVER);
}

TEST_F(NoServer, WithoutADriverThereIsNoConnection) {
  EXPECT_EQ(open(u"kob:oracle:orcl"), GXE_DBMS_CLIENT_NOT_LOADED);
  EXPECT_EQ(open(u"kob:netezza:x"), GXE_NOT_IMPLEMENTED);
  EXPECT_EQ(handle_, nullptr);
}

}  // namespace
