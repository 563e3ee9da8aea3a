/*
 * Compares what printers, decoders and the channel trace write, exactly where the text is stable
 * and by pattern where addresses or times vary. printed gives a lambda a stream and returns what
 * was written to it. Records start zeroed, so a test sets just the fields it cares about and the
 * printer meets zeros and null pointers in the others. Tests that open trace files set the
 * environment first and keep the files in a temporary folder.
 */
#include <gmock/gmock.h>

#include <cstdlib>

#include "base/geometry/tq.h"
#include "base/protocol/primitives.h"
#include "base/system/text.h"
#include "client/trace/intercept.h"
#include "client/trace/record_printers.h"
#include "client/trace/text_display.h"
#include "client/trace/value_texts.h"
#include "tests/support/channel_pair.h"
#include "tests/support/printed.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::put;
using kob::test::printed;
using kob::test::ScopedVariable;
using kob::test::TempFolder;
using testing::HasSubstr;
using testing::Not;

// A record in zeroed memory of malloc's, where the sanitizer watches its ends.
template <class T>
std::unique_ptr<T, decltype(&free)> empty() {
  // free matches calloc and runs no destructor: what a record's pointers refer to stays with the
  // test, which frees it itself.
  return {static_cast<T*>(calloc(1, sizeof(T))), free};
}

TEST(ValueTexts, DecodeWords) {
  char text[160];
  struct Flags {
    int32_t mask;
    const char* letters;
  };
  // Each mask goes to letters and back, so the two functions must agree on the bits used here.
  for (const Flags& f : {Flags{0x80011, "naM"}, Flags{0, ""}, Flags{0x6d001f, "npslaAc3+M"}}) {
    GXS_decode_eflags(f.mask, text);
    EXPECT_STREQ(text, f.letters);
    // Starts at 1 so that the empty letters show that 0 is really written.
    uint32_t mask = 1;
    EXPECT_EQ(GXS_encode_eflags(f.letters, &mask), GXE_SUCCESS);
    EXPECT_EQ(mask, static_cast<uint32_t>(f.mask));
  }
  // A refused text leaves the caller's mask as it was, though its first letter, n, is accepted
  // above.
  uint32_t mask = 7;
  EXPECT_EQ(GXS_encode_eflags("nN", &mask), GXE_INVALID_PARAMETER);
  EXPECT_EQ(mask, 7u);
  // 0x1a is 16 + 8 + 2, three bits and three words; 1 is a bit without a word.
  GXS_decode_privileges(0x1a, text);
  EXPECT_STREQ(text, "SELECT, INSERT, DELETE");
  GXS_decode_privileges(1, text);
  EXPECT_STREQ(text, "<None>");

  struct Index {
    int32_t type;
    double grids[3];
    uint8_t flags;
    int32_t keywords;
    const char* text;
  };
  // Names such as GRID0= come with keywords 1, bare numbers with 0. Grids of zero are left out,
  // and in {0, 5, 5} the zero at the front keeps out the two after it as well. The flag 0x20 turns
  // FULL into SPARSE.
  for (const Index& i :
       {Index{1, {100, 0, 0}, 0, 1, "SPIDX_GRID,GRID0=100,FULL"},
        Index{1, {0.5, 2.5, 10}, 0x20, 0, "SPIDX_GRID,0.5,2.5,10,SPARSE"},
        Index{1, {0, 5, 5}, 0, 0, "SPIDX_GRID,FULL"}, Index{-3, {8, 0, 0}, 0, 0, "SPIDX_FIXED,8"},
        Index{-4, {8, 2, 0}, 0, 1, "SPIDX_HYBRID,SDO_LEVEL=8,SDO_NUMTILES=2"},
        Index{-5, {}, 0, 0, "SPIDX_UNKNOWN"}}) {
    GXS_decode_spatial_index_parameters(i.type, i.grids[0], i.grids[1], i.grids[2], i.flags,
                                        i.keywords, text);
    EXPECT_STREQ(text, i.text);
  }

  EXPECT_STREQ(GXS_get_pixel_type_str(66), "8BIT_U");
  EXPECT_STREQ(GXS_get_pixel_type_str(258), "32BIT_REAL");
  EXPECT_STREQ(GXS_get_pixel_type_str(513), "64BIT");
  EXPECT_STREQ(GXS_get_pixel_type_str(INT32_MIN), "Unknown");
  EXPECT_STREQ(GXS_get_col_type_str(18), "");
  EXPECT_STREQ(GXS_get_rowid_type_str(-1), " ?  ");
  EXPECT_STREQ(GXS_get_bin_type_str(INT32_MIN), "Bin type unknown");
}

TEST(ValueTexts, WriteDatesWithWhatFits) {
  struct Case {
    const char* pattern;
    int32_t size;
    const char* text;
  };
  // OLE dates count from 1899-12-30, so day 1 is 1899-12-31; 0.25 of a day is 06:00 and 0.25 /
  // 86400 a quarter of a second. With 16 bytes the milliseconds are left out, and 5 bytes hold the
  // four characters of 1899 and the closing zero.
  for (const Case& c : {Case{"%H:%M:%S", 64, "06:00:00.250"}, Case{"%Y-%m-%d", 64, "1899-12-31"},
                        Case{"%H", 64, "06 +250ms"}, Case{"%H:%M:%S", 16, "06:00:00"},
                        Case{"%Y-%m-%d", 5, "1899"}}) {
    char text[64];
    GXS_oledatestr(1.25 + 0.25 / 86400, text, c.size, c.pattern);
    EXPECT_STREQ(text, c.text);
  }
}

TEST(TextDisplay, CutsLongTexts) {
  char buffer[1024];
  EXPECT_STREQ(SSTR_to_buffer(nullptr, buffer), "<null>");
  EXPECT_STREQ(GXS_sstr_to_buffer(u"abc", buffer), "\"abc\"");
  // 1023 units fit. One more brings the cut: 1020 and the three points make 1023 again. The quoted
  // form keeps 1017, which with points and quotes makes 1022.
  EXPECT_EQ(SSTR(kob::Text(1023, u'a').c_str()), std::string(1023, 'a'));
  EXPECT_EQ(SSTR(kob::Text(1024, u'a').c_str()), std::string(1020, 'a') + "...");
  EXPECT_EQ(GXS_sstr(kob::Text(1022, u'a').c_str()), '"' + std::string(1017, 'a') + "...\"");
  // 1017 bytes would end in the middle of an ä, so the cut goes back to 1016, which is 508 whole
  // ones.
  const std::string whole = GXS_sstr(kob::Text(1022, u'ä').c_str());  // each takes two bytes
  EXPECT_THAT(whole, testing::EndsWith("ää...\""));
  // The cut falls between the halves of a pair.
  const kob::Text pairs = kob::Text(1022, u'a') + u"\U0001F600";
  // The first 1023 of the 1024 units end with half a pair. It is dropped before the conversion,
  // which would refuse it, as the next check shows for a half that stands alone.
  EXPECT_EQ(SSTR(pairs.c_str()), std::string(1020, 'a') + "...");
  EXPECT_THAT(SSTR(u"\xd800"), HasSubstr("converting UTF16 to UTF8"));
}

TEST(TextDisplay, ShowsUnitsAndBytesAsNumbers) {
  struct Case {
    uint32_t format;
    int32_t length;
    const char *name, *text;
  };
  // A length of -1 takes the whole text; a cut is marked by points. Bytes of UTF-16 come low byte
  // first, 065 000 for A. The é is c3a9 in UTF-8 and the single byte e9 in SCSU.
  for (const Case& c :
       {Case{0, -1, "UTF8", "ABé"}, Case{0, 2, "UTF8", "AB..."},
        Case{GXS_WSTR_UTF16 | GXS_WSTR_HEX, 2, "UTF16_Hex", "U+0041 U+0042..."},
        Case{GXS_WSTR_UTF16 | GXS_WSTR_BYTE_DECIMAL, 1, "UTF16_ByteDec", "065 000..."},
        Case{GXS_WSTR_UTF8 | GXS_WSTR_HEX, -1, "UTF8_Hex", "4142c3a9"},
        Case{GXS_WSTR_UTF8 | GXS_WSTR_OCTAL, 1, "UTF8_Oct", "\\101..."},
        Case{GXS_WSTR_SCSU | GXS_WSTR_HEX, -1, "SCSU_Hex", "4142e9"},
        Case{GXS_WSTR_UTF16_TEXT | GXS_WSTR_HEX, 1, "UTF16_Hex", "U+0041..."}}) {
    char name[16];
    uint32_t encoding, form;
    GXS_get_wstr_format(c.format, &encoding, &form, name);
    EXPECT_STREQ(name, c.name);
    EXPECT_STREQ(GXS_wsstr(u"ABé", c.length, c.format), c.text);
  }
}

TEST(TextDisplay, MakesIndents) {
  struct Case {
    const char* base;
    int32_t extra, width;
    const char* indent;
  };
  // A tab counts for eight columns wherever it stands: ab and nine more are 2 + 8 + 1 = 11,
  // written as ab, a tab and a blank. A negative extra takes characters from the end.
  for (const Case& c :
       {Case{"\t", 2, 10, "\t  "}, Case{"ab", 9, 11, "ab\t "}, Case{"abc", -1, 2, "ab"},
        Case{"  ", -2, 0, ""}, Case{"    ", 4, 8, "\t"}, Case{nullptr, 3, 3, "   "}}) {
    char indent[32];
    EXPECT_EQ(GXS_make_indent(indent, c.base, c.extra), c.width);
    EXPECT_STREQ(indent, c.indent);
  }
}

TEST(TextDisplay, DumpsBytes) {
  const char bytes[40] = "\x01\x02\xff";
  // The address differs from run to run, so just the text before and after it is compared.
  const std::string text =
      printed([&](FILE* file) { GX_list_hex_buffer(file, bytes, sizeof bytes, 3, "\t"); });
  EXPECT_THAT(text, testing::StartsWith("\tBufferInfo:\t[3/40]  Address@0x"));
  EXPECT_THAT(text, testing::EndsWith(" \n\tBufferInHex:\t\"0102FF...\"\n"));
}

TEST(Printers, ListColumnsInATable) {
  auto columns = std::make_unique<GX_COLUMN_DEF[]>(2);
  put(columns[0].column_name, u"id");
  columns[0].kob_type = GX_INT64_TYPE, columns[0].size = 20;
  columns[0].row_id_type = GX_ROWID_ENGINE;
  put(columns[1].column_name, u"since");
  columns[1].kob_type = GX_DATE_TYPE, columns[1].size = GX_SIZE_DATE_ONLY;
  columns[1].nulls_allowed = 1;
  const auto list = [&](int16_t count) {
    return printed([&](FILE* file) { GX_list_column_defs(file, count, columns.get(), ">"); });
  };
  // The size of a date without time is -2; it stands as the width and brings the word DateOnly in
  // the last column.
  EXPECT_EQ(list(2),
            ">Name                                 Type    Width nDec  NULL?   RowID\n"
            ">-------------------------------- ----------- ----- ---- -------- -----\n"
            ">id                               GX_INT64       20   0  NOT NULL  KOB  \n"
            ">since                            GX_DATE        -2   0      NULL       DateOnly\n"
            ">-------------------------------- ----------- ----- ---- -------- -----\n");
  EXPECT_EQ(list(0), "");
  put(columns[0].column_name, kob::Text(40, u'n'));
  // The name has 50 columns before the type: 40 letters are filled up with 10 blanks, while 60 get
  // a line of their own and the type follows on the next.
  EXPECT_THAT(list(2), HasSubstr(">" + std::string(40, 'n') + std::string(10, ' ') + " GX_INT64"));
  put(columns[0].column_name, kob::Text(60, u'n'));
  EXPECT_THAT(list(2),
              HasSubstr(">" + std::string(60, 'n') + " \n>" + std::string(50, ' ') + " GX_INT64"));
}

TEST(Printers, ShowLayersAndTheirReferences) {
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(TqCoordRefCreate(&coordref), 0);
  TqCoordRefSetXY(coordref, -180, 0, 1000);
  const auto layer = empty<GX_LAYERINFO>();
  layer->coordref = coordref;
  layer->eflags = 0xc010002;
  layer->grid_sizes[0] = 100;
  // The least x, 5, exceeds the greatest, which makes the envelope <EMPTY> below.
  layer->envelope = {5, 0, 1, 0};
  layer->max_z = 7;
  const std::string text =
      printed([&](FILE* file) { GX_list_layer(file, layer.get(), 1, 1, "\t"); });
  // Lines under a heading begin with ten blanks: eight for the caller's tab and two more.
  for (const char* line :
       {"\tSpatial Index:         SPIDX_GRID,GRID0=100,FULL\n", "\tEntity Type:           p3\n",
        "\tStorage Type:          Spatial, SQL_External\n",
        "\tLayer Envelope:\n          <EMPTY>\n",
        "\tZ Extent:\n          MinZ:         0.00000, MaxZ:         7.00000\n",
        "\tCoordRef:\n          XY False Origin:       -180.0, 0.0\n"
        "          XY System Units:       1000.0\n",
        "\tSecondary CoordRef:    <None>\n"}) {
    EXPECT_THAT(text, HasSubstr(line));
  }
  TqCoordRefFree(coordref);
}

TEST(Printers, ShowShapesPointByPoint) {
  GX_SHAPE* shape = nullptr;
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(TqCoordRefCreate(&coordref), 0);
  TqCoordRefSetXY(coordref, 0, 0, 1000);
  TqCoordRefSetZ(coordref, 0, 1000);
  ASSERT_EQ(TqShapeCreate(coordref, &shape), 0);
  // 3 across and 4 up make the length 5. The z values differ too and would make it longer if they
  // counted, so 5.000 shows that they don't.
  const GX_POINT points[] = {{1, 1}, {4, 5}};
  const double z[] = {2, 3};
  ASSERT_EQ(TqShapeGenerateLine(2, 1, nullptr, points, z, nullptr, shape), 0);
  const std::string text = printed([&](FILE* file) { GX_list_feature(file, shape, 1, ""); });
  EXPECT_THAT(text, HasSubstr("Line Length:                   5.00000\n" + std::string(78, '-') +
                              "\nPoint          X                Y               Z              "
                              "2D Distance \n"));
  EXPECT_THAT(
      text, testing::EndsWith("    1          1.00000          1.00000          2.00000\n"
                              "    2          4.00000          5.00000          3.00000            "
                              "5.000\n\n"));
  TqShapeFree(shape);
  TqCoordRefFree(coordref);
}

TEST(Printers, ShowStatesAndRegistrations) {
  uint8_t lineage[] = {2, 5, 3, 0x81};  // two bytes: the states 5 and 3
  const auto state = empty<GX_STATEINFO>();
  state->lineage = lineage;
  state->lineage_length = 9;
  std::string text =
      printed([&](FILE* file) { GX_list_state_list(file, state.get(), 1, nullptr); });
  // The leading 2 bounds the list: it ends after 5 and 3, though a fourth byte follows and
  // lineage_length says 9.
  EXPECT_THAT(text, HasSubstr("\nLineage:        5, 3\n"));
  EXPECT_THAT(text, Not(HasSubstr("ClosingTime")));

  const auto table = empty<GX_REGINFO>();
  const auto objects = [&](int64_t flags) {
    table->object_flags = flags;
    text = printed([&](FILE* file) { GX_list_registration(file, table.get(), 1, nullptr); });
    const size_t begin = text.find("Dependent_Obj:    ") + 18;
    return text.substr(begin, text.find('\n', begin) - begin);
  };
  EXPECT_EQ(objects(0), "None");
  EXPECT_EQ(objects(0x40 | 0x8 | 0x4), "Layer, Multiversion Table, Image");
  // 0x8 is set here as in the line before, yet Hybrid Table is all that is shown.
  EXPECT_EQ(objects(0x18008), "Hybrid Table");
}

// Each item of a channel in every form that it may have when it is shown.
TEST(Intercept, ShowsEveryItem) {
  // One block of zeros serves as the value of every item, so a record's pointers are null.
  const std::vector<char> nothing(8192);
  // An item added after kXmlTagArray has to become the bound here, or it isn't tested.
  for (int item = 0; item <= static_cast<int>(kob::Item::kXmlTagArray); ++item) {
    const auto show = [&](const void* value, int64_t count) {
      return printed([&](FILE* file) {
        kob::intercept->show(file, static_cast<kob::Item>(item), value, count, 1, "R");
      });
    };
    EXPECT_THAT(show(nothing.data(), 1), HasSubstr("[R] ")) << item;
    if (item != static_cast<int>(kob::Item::kFeature)) show(nothing.data(), 0);
  }
  EXPECT_EQ(printed([](FILE* file) { CH_intercept_print_long(file, 42, "W"); }),
            "[W] Long:         42\n");
  EXPECT_EQ(printed([](FILE* file) { CH_intercept_print_command(file, 470, "W"); }),
            "========================================\n"
            "[W] Command:      Invalid_Command_Code 470\n");
  const std::vector<int64_t> values(40, 7);
  EXPECT_THAT(
      printed([&](FILE* file) { CH_intercept_print_int64_array(file, values.data(), 40, "R"); }),
      testing::MatchesRegex("\\[R\\] Int64Array:    \\[16/40\\]\n7(, 7)*, \\.\\.\\.\n"));
  // Twenty units are 40 bytes; the hex line stops after 30, which are the letters a to o with the
  // low byte first. The line below still has all twenty.
  EXPECT_EQ(
      printed([](FILE* file) { CH_intercept_print_nstring(file, u"abcdefghijklmnopqrst", "R"); }),
      "[R] Nstring:      [30/40]\n"
      "\t\"6100620063006400650066006700680069006A006B006C006D006E006F00...\"\n"
      "\t\"abcdefghijklmnopqrst\"\n");
}

TEST(Intercept, DoesNotShowSecrets) {
  const TempFolder folder;
  // The variables must stand before the pair is made, since opening a trace depends on them.
  const ScopedVariable location("KOBINTERCEPTLOC", folder.path().c_str()),
      letters("KOBINTERCEPT", "rw"), format("KOBLOG_FILEFMT", nullptr);
  {
    kob::ChannelPair pair(CH_KIND_IN_PROCESS);
    char packed[32] = "";
    WChar plain[32] = u"";
    EXPECT_EQ(pair.exchange(
                  [&] {
                    const int32_t status = kob::write_secret(pair.client, "hidden1");
                    return status ? status : kob::write_secret(pair.client, u"hidden2");
                  },
                  [&] {
                    const int32_t status = kob::read_secret(pair.server, packed, 32);
                    return status ? status : kob::read_secret(pair.server, plain, 31);
                  }),
              GXE_SUCCESS);
    // The other end gets the secrets as they were sent; it is the listing that hides them.
    EXPECT_STREQ(packed, "hidden1");
    EXPECT_EQ(kob::view(plain), u"hidden2");
  }
  for (const char* name : {"gx_intercept_clnt.001", "gx_intercept_clnt.002"}) {
    const std::string text = folder.read(name);
    EXPECT_THAT(text, HasSubstr("] String:       *******\n"));
    EXPECT_THAT(text, HasSubstr("] NString:      \"*******\"\n"));
    EXPECT_THAT(text, Not(HasSubstr("hidden")));
  }
}

TEST(Intercept, OpensWhatTheEnvironmentAsksFor) {
  const TempFolder folder;
  const ScopedVariable format("KOBLOG_FILEFMT", nullptr);
  struct Case {
    const char *base, *letters;
    uint32_t client;
    uint16_t mode;
    const char* file;  // null: none
  };
  // The order of the cases counts: the first takes .001, so the same request again gets .002. With
  // S alone a client gets no file, and without letters a server gets none. The last base lies in a
  // folder that doesn't exist, and even then the result is success, with an empty path.
  for (const Case& c :
       {Case{"", nullptr, 1, 7, "gx_intercept_clnt.001"},
        Case{"", nullptr, 1, 7, "gx_intercept_clnt.002"}, Case{"", nullptr, 0, 7, nullptr},
        Case{"", "S", 1, 4, nullptr}, Case{"", "CSr", 0, 1, "gx_intercept_srvr.001"},
        Case{"/trace", "Tt", 1, 0x1c, "trace_clnt.001"},
        Case{"/no/where", nullptr, 1, 0, nullptr}}) {
    const ScopedVariable location("KOBINTERCEPTLOC", (folder.path() + c.base).c_str());
    const ScopedVariable letters("KOBINTERCEPT", c.letters);
    FILE* file = nullptr;
    // None of the cases expects 99, so a mode that isn't written shows up.
    uint16_t mode = 99;
    char path[1024];
    EXPECT_EQ(CH_intercept_open(&file, &mode, path, c.client, nullptr), GXE_SUCCESS);
    EXPECT_EQ(mode, c.mode);
    EXPECT_EQ(std::string(path), c.file ? folder.file(c.file) : "");
    EXPECT_EQ(file != nullptr, c.file != nullptr);
    CH_intercept_close(&file);
  }
  // The first three bytes are UTF-8's byte order mark, and mode 7 is spelled out as three words.
  EXPECT_THAT(folder.read("gx_intercept_clnt.001"),
              testing::StartsWith("\xEF\xBB\xBF\nFile:  " + folder.file("gx_intercept_clnt.001") +
                                  "\nMode:  Command Name, Read, Write\nTime:  "));
  // The last mode rules the clock of every file.
  EXPECT_THAT(printed([](FILE* file) { CH_intercept_print_short(file, 1, "W"); }),
              testing::MatchesRegex("\\[W ..:..:..\\....\\] Short:        1\n"));
}

}  // namespace
