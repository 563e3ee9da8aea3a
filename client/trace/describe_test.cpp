/*
 * Checks the text that the listing functions write. Each case builds records in memory, hands a
 * listing function the FILE that `printed` provides, and compares the text that comes back, either
 * whole or by a telling part. Expected strings include blanks, tabs and line ends, so a change of
 * layout shows up here as well as a wrong value. The records are mostly zero-filled and only the
 * fields that matter are set.
 */
#include "client/trace/describe.h"

#include <gmock/gmock.h>

#include <memory>

#include "tests/support/printed.h"

namespace {

using kob::put;
using kob::test::printed;
using testing::HasSubstr;
using testing::Not;

TEST(Describe, ShowsValuesByTheirType) {
  const auto value = [](int32_t type, const void* v) {
    return printed([&](FILE* file) { GXS_list_attr_value(file, type, v, nullptr); });
  };
  // 20 bytes more than are shown, so the heading says 80 of 100 and dots follow the text.
  std::string bytes(100, 'x');
  GX_BLOB_INFO blob{100, bytes.data()};
  EXPECT_EQ(value(GX_BLOB_TYPE, &blob), "size [80/100]\n\t" + std::string(80, 'x') + "...\n");
  // Bytes that are not text come out as two hex digits each: 0, 1 and 255 give 0001FF.
  char binary[] = {0, 1, '\xff'};
  blob = {3, binary};
  EXPECT_EQ(value(GX_BLOB_TYPE, &blob), "size [3/3]\n\t0001FF\n");
  blob = {0, nullptr};
  EXPECT_EQ(value(GX_BLOB_TYPE, &blob), "size [0/0]\n");
  WChar text[] = u"abé";
  // The size counts bytes, not characters: three UTF-16 units make 6. The expected hex has the low
  // byte of each unit first, so 'a' is 6100.
  GX_NCLOB_INFO clob{6, text};
  EXPECT_EQ(value(GX_NCLOB_TYPE, &clob), "size [6/6]\n\t61006200E900\n\tabé  \n");
  EXPECT_EQ(value(GX_NSTRING_TYPE, u"0123456789"), "0123456789          \n");
  // 40 characters are too many: 34 are kept and three dots added.
  EXPECT_EQ(value(GX_NSTRING_TYPE, std::u16string(40, u'n').c_str()),
            std::string(34, 'n') + "...\n");
  // Months count from 0 and years from 1900, so 11 and 126 mean December 2026.
  GX_TM date{30, 23, 8, 19, 11, 126, 6, 352, 0};
  EXPECT_EQ(value(GX_DATE_TYPE, &date), "Sat Dec 19 08:23:30 2026\n");
  // Month 12 lies past December and has no name, so the date falls back to numbers, with the month
  // shown as 12 + 1 = 13.
  date.tm_mon = 12;
  EXPECT_EQ(value(GX_DATE_TYPE, &date), "13/19/2026 08:23:30\n");
  EXPECT_EQ(value(GX_TIMESTAMP_TZ, &date), "<unsupported data type>\n");
  EXPECT_EQ(value(GX_INT32_TYPE, nullptr), "\n");
}

TEST(Describe, ShowsRowsAndColumns) {
  auto columns = std::make_unique<GX_COLUMN_DEF[]>(2);
  put(columns[0].column_name, u"id");
  columns[0].kob_type = GX_INT32_TYPE, columns[0].size = 10;
  put(columns[1].column_name, u"name");
  const int32_t id = 7;
  // The second value is null, which is fine because its indicator says so; NULL is printed without
  // a value to read.
  const void* values[] = {&id, nullptr};
  const int16_t indicators[] = {GX_VALUE_PRESENT, GX_VALUE_NULL};
  EXPECT_EQ(printed([&](FILE* file) {
              EXPECT_EQ(
                  GXS_list_attr_data_record(file, 2, columns.get(), values, indicators, nullptr),
                  GXE_SUCCESS);
            }),
            "id                  = 7\nname                = NULL\n");
  EXPECT_EQ(GXS_list_attr_data_record(nullptr, 2, columns.get(), nullptr, indicators, nullptr), -1);
  EXPECT_EQ(GXS_list_attr_schema_list(nullptr, 2, nullptr, nullptr), -1);
  // With a count of 0 the null array is accepted and the heading printed.
  EXPECT_EQ(printed([&](FILE* file) { GXS_list_attr_schema_list(file, 0, nullptr, nullptr); }),
            "KOB Attribute Columns: 0 \n");
  EXPECT_STREQ(GXS_column_def_str(columns.get()), "id               GX_INT32     10    NOT_NULL");
}

TEST(Describe, ShowsOnlyHowBandsDiffer) {
  GX_RASBANDINFO bands[3]{};
  for (int i = 0; i < 3; ++i) bands[i].band_id = i + 1;
  // The first band has time 0, so these two lie on either side of the limit of 10 seconds: 10 is
  // not reported, 11 is.
  bands[1].modification_date = 10;
  bands[2].modification_date = 11;
  const std::string text =
      printed([&](FILE* file) { GXS_list_rasband_info(file, bands, nullptr, 3, "\t"); });
  // One unbroken string proves that no line stands between the three IDs. The blank after the tab
  // is the extra column for differences.
  EXPECT_THAT(text, HasSubstr("\tBand 1 ID:            1 (Sequence num 0)\n"
                              "\tBand 2 ID:            2 (Sequence num 0)\n"
                              "\tBand 3 ID:            3 (Sequence num 0)\n"
                              "\t Last Modified:        "));
  const std::string one =
      printed([&](FILE* file) { GXS_list_rasband_info(file, bands, nullptr, 1, nullptr); });
  EXPECT_THAT(one, HasSubstr("Band ID:              1\n"));
  EXPECT_THAT(one, Not(HasSubstr("Band 1 ID")));

  GX_RASTERATTR raster{};
  raster.num_bands = 3;
  raster.bands = bands;
  // Packs -7500 into the upper 16 bits and 2 into the lower, 0xE2B40002 in all, which is shown as
  // a bit rate of 7.5. The cast to unsigned comes first so that no negative number is shifted.
  raster.compression = static_cast<int32_t>(static_cast<uint32_t>(-7500) << 16 | 2);
  EXPECT_THAT(printed([&](FILE* file) { GXS_list_rasattr_info(file, &raster, 1, nullptr); }),
              HasSubstr("Compression:          JPEG, bitrate=7.5\n"));
}

TEST(Describe, ShowsXmlTagByTag) {
  // Passes a step of 0, so the expected indent is the default of two blanks.
  const auto shown = [](std::string text) {
    GX_XMLDOC document{{}, 0, static_cast<int32_t>(text.size()), 0, text.data()};
    return printed([&](FILE* file) { GXS_list_xml_document(file, &document, 0, nullptr); });
  };
  EXPECT_EQ(shown("<a><b>x</b></a>"), "\n<a>\n  <b>x</b>\n</a>\n");
  EXPECT_EQ(shown("</a></a><b"), "\n</a>\n</a>\n<b\n");  // broken ones don't matter
  // The empty name equals the empty name of the tag opened last, so no line break comes first.
  EXPECT_EQ(shown("</"), "</>\n");
  EXPECT_EQ(shown(""), "");
}

TEST(Describe, ShowsNothingOfEmptyRecords) {
  const auto layer = std::make_unique<GX_LAYERINFO>();
  const auto stats = std::make_unique<GX_LAYER_STATS>();
  const auto column = std::make_unique<GX_XMLCOLUMNINFO>();
  const auto tag = std::make_unique<GX_XMLTAGINFO>();
  const GX_COORDREF coordref{};
  const GXS_RASTERCOLUMN_STATS rasters{};
  // The calls must cope with null pointers and zero counts inside the records. Only one line is
  // compared: the 3 is the number handed to GXS_list_layer_stats, not a field of the record.
  EXPECT_THAT(printed([&](FILE* file) {
                GXS_list_layer_info(file, layer.get(), nullptr);
                GXS_list_layer_stats(file, stats.get(), 3);
                GXS_list_xmlcolumn_info(file, column.get(), nullptr, nullptr);
                GXS_list_xmltag_list(file, tag.get(), 1, 1, "\t", nullptr);
                GXS_list_coordref_sysunits(file, &coordref, 1, 2);
                GXS_list_rastercolumn_stats(file, &rasters, "");
              }),
              HasSubstr("Num of NULL_VALUE Features:\t         3\n"));
}

}  // namespace
