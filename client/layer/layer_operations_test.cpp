/*
 * Runs the layer calls against a scripted connection, which holds the commands that should arrive
 * and the answers to give. Where the script is empty, the call has to end with its status before
 * it sends anything. The fixture makes a layer that passes the client's checks, and a test then
 * spoils the part it is about. The extents are tested for the order of their values, and the
 * narrowing of statistics without any connection.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/geometry/tq.h"
#include "base/protocol/construct_record.h"
#include "base/protocol/layer_record.h"
#include "base/protocol/release_record.h"
#include "client/layer/layer_info.h"
#include "client/layer/layer_statistics.h"
#include "kob/extent.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// A layer of a table "city", and a connection to some DBMS.
struct LayerTest : testing::Test {
  LayerTest() {
    EXPECT_EQ(GX_layerinfo_create(nullptr, &layer), 0);
    TqCoordRefSetXY(layer->coordref, 0, 0, 1000);
    EXPECT_EQ(GX_layerinfo_set_spatial_column(layer, "city", "shape"), 0);
    EXPECT_EQ(GX_layerinfo_set_shape_types(layer, 2), 0);
    // Takes away the mark of an unknown precision, so that checking the index needs no question to
    // the server that a script would have to answer.
    layer->options = 0;
  }
  ~LayerTest() override { GX_layerinfo_free(layer); }

  // Puts the kind of DBMS, its name and the longest column name into the connection's state, where
  // the checks look for them. The instance gets the same release number as the server.
  static void connect_to(ScriptedConnection& connection, int32_t dbms, const WChar* name) {
    connection.state().dbms_id = dbms;
    put(connection.state().release.desc, view(name));
    connection.state().column_names.allowed = 128;
    connection.state().instance_release.release = connection.state().release.release;
  }
  auto expects_layer() {
    return by([this](CHANLSYS* channel) {
      GX_LAYERINFO* read = nullptr;
      GX_layerinfo_create(nullptr, &read);
      const int32_t status = CH_read_layer(channel, read);
      grid_size = read->grid_sizes[0];
      GX_layerinfo_free(read);
      return status;
    });
  }

  GX_LAYERINFO* layer = nullptr;
  double grid_size = 0;
};

TEST_F(LayerTest, ItsIndexMustSuitTheDatabase) {
  const struct {
    int32_t dbms;
    const WChar* name;
    double grid_sizes[3];
    int32_t status;
  } cases[] = {
      {5, u"SQL Server", {0.1, 0, 0}, GXE_INVALID_GRID_SIZE},
      {8, u"DB2", {0.1, 0, 0}, GXE_INVALID_GRID_SIZE},
      {14, u"Teradata", {-2, 0, 0}, GXE_INVALID_INDEX_TYPE},
      {11, u"PostgreSQL", {0.1, 0, 0}, GXE_INVALID_ENTITY_MASK},  // which is looked at later
  };
  // Without shape types a layer can't pass, but that is checked after the index.
  // GXE_INVALID_ENTITY_MASK thus shows that PostgreSQL let the cell size of 0.1 through.
  layer->eflags = 0;
  for (const auto& c : cases) {
    ScriptedConnection connection({});
    connect_to(connection, c.dbms, c.name);
    std::copy(c.grid_sizes, c.grid_sizes + 3, layer->grid_sizes);
    EXPECT_EQ(GX_layer_alter(connection.handle(), layer), c.status) << c.dbms;
  }
}

TEST_F(LayerTest, CanHaveOneReferenceAtFirst) {
  ScriptedConnection connection({});
  connect_to(connection, 11, u"PostgreSQL");
  // 2147483648, one more than a signed 32-bit id can be.
  layer->minimum_id = uint64_t{1} << 31;
  EXPECT_EQ(GX_layer_create(connection.handle(), layer, 0, 0), GXE_OVERFLOW_32BIT);
  // Now two things are wrong with the layer, and the second reference is reported because create
  // looks at it before the id.
  ASSERT_EQ(TqCoordRefCreate(&layer->secondary_coordref), 0);
  EXPECT_EQ(GX_layer_create(connection.handle(), layer, 0, 0), GXE_PRECISION_NOT_SUFFICIENT);
  EXPECT_EQ(GX_layer_get_info_by_id(connection.handle(), 0, layer), GXE_LAYER_NOT_FOUND);
}

TEST_F(LayerTest, TheListIsKeptWhileNothingChanges) {
  // Plain copies that share the fixture's references. They are only written to the channel, so
  // nothing here frees them.
  const GX_LAYERINFO all[] = {*layer, *layer, *layer};
  const auto list = by([&](CHANLSYS* c) { return CH_write_layer_list(c, all, 3); });
  // The first call gets stamp 0 and three layers; the second gets stamp 0 again and needs no list.
  // Stamp 1 makes the third ask anew, which fails. The fourth sees 1 as well but must ask again,
  // since nothing was kept.
  ScriptedConnection connection({
      expects(Command::LayersTableLastModified),
      sends(0),
      expects(Command::GetAllFeatureTypes),
      sends(0, 3, list),
      expects(Command::LayersTableLastModified),
      sends(0),
      expects(Command::LayersTableLastModified),
      sends(1),
      expects(Command::GetAllFeatureTypes),
      sends(GXE_NO_PERMISSION),
      expects(Command::LayersTableLastModified),
      sends(1),
      expects(Command::GetAllFeatureTypes),
      sends(0, 0),
  });
  GX_LAYERINFO** layers = nullptr;
  int32_t count = 0;
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(GX_layer_get_info_list(connection.handle(), &layers, &count), 0);
    ASSERT_EQ(count, 3);
    EXPECT_EQ(view(layers[2]->table), u"city");
    // The client makes a second reference to read into, yet a layer sent without one has to arrive
    // without one.
    EXPECT_EQ(layers[2]->secondary_coordref, nullptr);
    // Freeing the first list must not harm the kept one, from which the second pass is answered.
    GX_layer_free_info_list(count, layers);
  }
  EXPECT_EQ(GX_layer_get_info_list(connection.handle(), &layers, &count), GXE_NO_PERMISSION);
  EXPECT_EQ(layers, nullptr);
  EXPECT_EQ(GX_layer_get_info_list(connection.handle(), &layers, &count), 0);
  EXPECT_EQ(count, 0);
}

TEST_F(LayerTest, ExtentsTravelByDimension) {
  ScriptedConnection connection({
      expects(Command::TableGetEnvelope, u"city", u"shape", 1, 2),
      sends(0, 10.0, 20.0, 30.0, 40.0, 1.0, 2.0, 3.0, 4.0),
      expects(Command::TableSetStoredEnvelope, u"city", u"shape", 10.0, 20.0, 30.0, 40.0, 1.0, 2.0,
              3.0, 4.0),
      sends(0),
      expects(Command::LayerGetEnvelope, u"city", u"shape", 1, by([](CHANLSYS* c) {
                // Takes the query off the channel unseen; it only has to be readable.
                GX_SQL_CONSTRUCT none{};
                return CH_read_construct(c, &none);
              })),
      sends(0, 10.0, 20.0, 30.0, 40.0, 1.0, 2.0),
  });
  connect_to(connection, 11, u"PostgreSQL");
  GX_ENVELOPE e{};
  double zm[4];
  ASSERT_EQ(GX_table_get_spatial_extent(connection.handle(), "city", "shape", 1, 2, &e, zm), 0);
  EXPECT_EQ(e.maxx, 30);
  // On the wire z comes as 1 and 2 and the measure as 3 and 4. The array has both least values
  // first, so the middle two change places, and storing the extent turns them back.
  const double expected[] = {1, 3, 2, 4};  // least z and measure, greatest z and measure
  EXPECT_TRUE(std::equal(zm, zm + 4, expected));
  EXPECT_EQ(GX_table_set_stored_spatial_extent(connection.handle(), u"city", u"shape", &e, zm), 0);
  EXPECT_EQ(GX_layer_calculate_extent(connection.handle(), "city", "shape", 1, &e, nullptr, nullptr,
                                      nullptr),
            0);
  // The script has run out by now, so the name of 100 characters must be refused before anything
  // is sent.
  EXPECT_EQ(GX_log_calculate_extent(connection.handle(), std::string(100, 'l').c_str(), &e, nullptr,
                                    nullptr, nullptr),
            GXE_INVALID_PARAMETER);

  // The release is looked at before the names: a null table on a server of 100000 is still
  // reported as an unsupported release.
  ScriptedConnection old({}, {.server = 100000});
  EXPECT_EQ(GX_table_get_spatial_extentW(old.handle(), nullptr, u"shape", 1, 2, &e, zm),
            GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(GX_layer_migrate_storage(connection.handle(), "city", "shape", ""),
            GXE_INVALID_PARAMETER);
}

TEST(ExtentStats, HaveNoCountWithoutAList) {
  // From calloc, because narrow_extents takes the list over and frees it.
  auto* wide = static_cast<GX_EXTENT_STATS*>(std::calloc(2, sizeof(GX_EXTENT_STATS)));
  // The second record is the one that doesn't fit, so the first has already been converted when
  // the call gives up. The caller must see nothing of it.
  wide[1].nFeatures = int64_t{1} << 40;
  GX_EXTENT_STATS_32* narrow = nullptr;
  int32_t count = 2;
  EXPECT_EQ(narrow_extents(&count, wide, &narrow), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(narrow, nullptr);
}

}  // namespace
}  // namespace kob
