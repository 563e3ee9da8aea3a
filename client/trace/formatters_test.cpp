#include <gtest/gtest.h>

#include <cstdlib>
#include <typeinfo>

#include "base/geometry/tq.h"
#include "base/system/text.h"
#include "client/trace/record_lines.h"
#include "kob.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::put;
using kob::test::ScopedVariable;
using kob::test::TempFolder;
using namespace kob::trace;

// What formatters write while `write` runs.
template <class Write>
std::string traced(Write&& write) {
  const TempFolder folder;
  const ScopedVariable plain("KOBLOG_FILEFMT", nullptr);
  EXPECT_EQ(GX_trace_on(folder.path().c_str(), "v"), 0);
  write();
  GX_trace_off();
  return folder.read("gx_trace.001");
}

template <class T>
std::string shown(const T& record, uint32_t direction = kInput) {
  return traced([&] { FormatterOf<T>::format("r", &record, direction); });
}

template <class T>
void show_empty() {
  SCOPED_TRACE(typeid(T).name());
  auto* record = static_cast<T*>(calloc(1, sizeof(T)));
  EXPECT_NE(shown(*record), "");
  EXPECT_EQ(shown(*record, kOutputAddress).find("Output Address:         "), 0u);
  const std::string none =
      traced([] { FormatterOf<T>::format("r", static_cast<T*>(nullptr), kInput); });
  EXPECT_TRUE(none.ends_with(" r NULL\n")) << none;
  free(record);
}
template <class... T>
void show_all_empty() {
  (show_empty<T>(), ...);
}

// A record that was never filled, or whose lists are missing, is what one looks for in a trace.
TEST(Formatters, ShowEmptyRecords) {
  show_all_empty<
      GX_AGGREGATELODINFO, GX_ANNO, GX_ARCHIVEINFO, GX_ATTRIBUTECONSTRAINT, GX_BLOB_INFO,
      GX_BRANCHINFO, GX_BRANCHJOIN, GX_BRANCHSESSION, GX_CBM_INFO, GX_CLOB_INFO, GX_COLUMNINFO,
      GX_COLUMN_DEF, GX_COLUMN_METADATA, GX_COORDREF, GX_DBANALYSISINFO, GX_DBCALCULATEFIELDINFO,
      GX_DBSPATIALJOININFO, GX_DBTIMESTAMPTZINFO, GX_DIZOVAKEYWORD, GX_ERROR, GX_EXTENT_STATS,
      GX_FILEINFO, GX_FILTER, GX_FULLTEXTINDEXINFO, GX_INDEXINFO, GX_INDEX_DEF, GX_INSTANCEINFO,
      GX_INSTANCE_CONFIG, GX_INSTANCE_STATE_LOCK, GX_INSTANCE_USER, GX_LAYERINFO, GX_LAYER_STATS,
      GX_LOCATORINFO, GX_LOCKINFO, GX_LOGINFO, GX_METADATAINFO, GX_MULTIBRANCHTABLE,
      GX_OBJECTLOCKINFO, GX_QUERYINFO, GX_RASBANDINFO, GX_RASTERATTR, GX_REGINFO, GX_SERVERINFO,
      GX_SHAPESOURCE, GX_SI_STATS, GX_SPATIALCONSTRAINT, GX_SPATIALREFINFO, GX_STATECOMPRESSINFO,
      GX_STATEINFO, GX_TABLE_METADATA, GX_TM, GX_VERSIONINFO, GX_XMLCOLUMNINFO, GX_XMLCONSTRAINT,
      GX_XMLDOC, GX_XMLINDEXINFO, GX_XMLSCHEMACOL, GX_XMLSCHEMADOC>();
}

TEST(Formatters, ShowShapes) {
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(TqCoordRefCreate(&coordref), 0);
  TqCoordRefSetXY(coordref, 0, 0, 1000);
  GX_SHAPE* shape = nullptr;
  ASSERT_EQ(TqShapeCreate(coordref, &shape), 0);
  const GX_POINT points[] = {{1, 1}, {4, 5}};
  ASSERT_EQ(TqShapeGenerateLine(2, 1, nullptr, points, nullptr, nullptr, shape), 0);
  const std::string text = shown(*shape);
  for (const char* line : {"                        area:             0.00000\n",
                           "                        extent:           \n"
                           "                            minx:         1.00000\n",
                           "                        length:           5.00000\n",
                           "                        num_pts:          2\n",
                           "                        shape_type:       LINE\n"}) {
    EXPECT_NE(text.find(line), text.npos) << line << "\n" << text;
  }
  // A reference without tolerances has no lines for them.
  EXPECT_EQ(shown(*coordref).find("ClusterTol"), std::string::npos);
  const GX_SHAPE never_made{};
  EXPECT_TRUE(shown(never_made, kInputAddress).ends_with(" is invalid\n"));
  TqShapeFree(shape);
  TqCoordRefFree(coordref);
}

TEST(Formatters, ShowLayers) {
  auto* layer = static_cast<GX_LAYERINFO*>(calloc(1, sizeof(GX_LAYERINFO)));
  layer->eflags = 0x40012;
  layer->privileges = GX_SELECT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  layer->options = GX_LAYER_SPARSE_GRIDS;
  put(layer->table, u"straße");
  const std::string text = shown(*layer);
  for (const char* line :
       {"                        privileges:            SELECT DELETE \n",
        "                            minx:              0.00000 \n",
        "                        sparse grids:          Yes\n",
        "                        shape_types:           POINT AREA MULTI_PART \n",
        "                        eflags:                0x   40012\n",
        "                        table:                 straße\n"}) {
    EXPECT_NE(text.find(line), text.npos) << line << "\n" << text;
  }
  free(layer);
}

TEST(Formatters, ShowWhatIsBoundToMarkers) {
  WChar city[] = u"New York  \t";
  int32_t number = 7;
  uint16_t is_null = GX_VALUE_NULL;
  GX_INPUT_DESC descriptions[] = {
      {GX_STRING_TYPE, 40, 0}, {GX_INT32_TYPE, 4, 0}, {GX_INT32_TYPE, 4, 0}};
  GX_PARAMETER_SLOT slots[] = {
      {city, nullptr, nullptr, 0}, {&number, nullptr, nullptr, 0}, {&number, nullptr, &is_null, 0}};
  GX_ATTRIBUTECONSTRAINT constraint{{}, nullptr, 3, descriptions, slots};
  const std::string text = shown(constraint);
  EXPECT_NE(text.find("                   value:       New York\n"), text.npos) << text;
  EXPECT_NE(text.find("                   value:       7\n"), text.npos) << text;
  EXPECT_TRUE(text.ends_with("                   value:       \n")) << text;
}

TEST(Formatters, ReadLineagesOnlyAsFarAsTheyGo) {
  uint8_t lineage[] = {2, 5, 3, 0x81};  // two bytes: the states 5 and 3
  GX_STATEINFO state{};
  state.lineage = lineage;
  state.lineage_length = 1000;
  EXPECT_NE(shown(state).find("parent_id:        5\n"), std::string::npos) << shown(state);
}

TEST(Formatters, ShowBranches) {
  GX_BRANCHINFO branch{};
  branch.creation_time = 1.5;  // noon of 1899-12-31
  const std::string text = shown(branch);
  EXPECT_NE(text.find("                        creation_time:    \n"
                      "                            fsecs:        0\n"
                      "                            sec:          0\n"
                      "                            min:          0\n"
                      "                            hour:         12\n"
                      "                            day:          31\n"
                      "                            month:        11\n"
                      "                            year:         -1\n"),
            text.npos)
      << text;
  EXPECT_NE(text.find("previous_ancestor_moment:   NULL\n"), text.npos);
  EXPECT_NE(text.find("service name  : None\n"), text.npos);
}

int32_t list_types(GX_COLUMN_DEF** columns, int32_t* count) {
  static GX_COLUMN_DEF known[2]{};
  return TRACED_AS("GX_list_types", (*columns = known, *count = 2, 0), ADR(columns),
                   OUT_EACH(*columns, *count), OUT(count));
}
TEST(Traced, ShowsListsElementByElement) {
  GX_COLUMN_DEF* columns = nullptr;
  int32_t count = 0;
  const std::string text = traced([&] { list_types(&columns, &count); });
  EXPECT_NE(text.find("GX_COLUMN_DEF columns[1]\n"), text.npos) << text;
}

TEST(Traced, KeepsPasswordsOfConnectionTextsToItself) {
  struct Case {
    const WChar *text, *shown;
  };
  for (const Case& c :
       {Case{u"kob:postgresql:h;PGPASSWORD=a=b;PGUSER=u",
             u"kob:postgresql:h;PGPASSWORD=*******;PGUSER=u"},
        Case{u"$Driver=x;pwd = secret", u"$Driver=x;pwd =*******"}, Case{u"Pwd=", u"Pwd=*******"},
        Case{u"Pwd={ge;h}};eim};Uid=a", u"Pwd=*******;Uid=a"}, Case{u"pwd= {a;b", u"pwd=*******"},
        Case{u"kob:postgresql:h;KOBPASSWORD=x", u"kob:postgresql:h;KOBPASSWORD=*******"},
        Case{u"pwdc=1;=;", u"pwdc=1;=;"}, Case{u"", u""}}) {
    EXPECT_EQ(without_secrets(c.text), c.shown);
  }
}

}  // namespace
