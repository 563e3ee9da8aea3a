/*
 * Sends records through a pair of connected channels and compares what arrives, in process and
 * over XDR, for current and older releases. One test looks at the bytes themselves, so that a
 * change which both sides make alike is still noticed. The others run writer and reader together
 * through exchange, and free what the readers allocated.
 */
#include "base/protocol/column_record.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "base/system/arrays.h"
#include "base/system/wide_string.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
// The releases are the server's and the client's. Those of k30 are higher than those of k91, so
// only its third value, the flag of the old protocol, can lead to the 3.0 layout.
constexpr Releases kNow{}, k91{92006, 89102}, k30{103002, 89312, 1};

// The values differ from one another and the size is negative, so a swapped field or a lost sign
// shows.
GX_COLUMN_DEF column(const std::u16string& name, int32_t type) {
  GX_COLUMN_DEF column{{}, type, -5, 3, 1, GX_ROWID_USER_64};
  put(column.column_name, name);
  return column;
}

TEST(ColumnDefRecord, ArraysCross) {
  // A name of 128 characters fills the field up to its terminator. The other has letters outside
  // ASCII, which the older layouts carry as bytes, signed when widened to integers.
  const GX_COLUMN_DEF written[] = {column(std::u16string(128, u'n'), 8), column(u"größe", 2)};
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91, k30}) {
      ChannelPair pair(kind, releases);
      int16_t count = 0;
      GX_COLUMN_DEF* read = nullptr;
      ASSERT_EQ(pair.exchange([&] { return CH_write_column_def(pair.client, 2, written); },
                              [&] { return CH_read_column_def(pair.server, &count, &read); }),
                GXE_SUCCESS);
      ASSERT_EQ(count, 2);
      EXPECT_EQ(view(read[0].column_name), view(written[0].column_name));
      EXPECT_EQ(view(read[1].column_name), u"größe");
      EXPECT_EQ(read[1].kob_type, 2);
      EXPECT_EQ(read[1].size, -5);
      EXPECT_EQ(read[1].decimal_digits, 3);
      // 3.0 does not carry the field, so its reader reports none although the writer had
      // GX_ROWID_USER_64.
      EXPECT_EQ(read[1].row_id_type, releases.old_protocol ? GX_ROWID_NONE : GX_ROWID_USER_64);
      free(read);
      // Nothing but the count for an empty one.
      EXPECT_EQ(pair.exchange([&] { return CH_write_column_def(pair.client, 0, nullptr); },
                              [&] { return CH_read_column_def(pair.server, &count, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(read, nullptr);
    }
  }
}

// Pins the layouts byte by byte, for one column to each in-process peer and over XDR.
TEST(ColumnDefRecord, HasItsForm) {
  const GX_COLUMN_DEF id = column(u"id", 2);
  const std::string count = Bytes().add(int16_t{1});
  ChannelPair now(CH_KIND_IN_PROCESS), old(CH_KIND_IN_PROCESS, k91),
      oldest(CH_KIND_IN_PROCESS, k30);
  const auto write = [&](ChannelPair& pair) {
    return pair.posts([&] { return CH_write_column_def(pair.client, 1, &id); });
  };
  // The 9.1 block of 152 bytes: the name in 132, then the numbers, with two zero bytes after each
  // int16_t. The 5 is GX_ROWID_USER_64.
  const std::string element = Bytes()
                                  .text("id", 132)
                                  .add(2)
                                  .add(-5)
                                  .add(int16_t{3})
                                  .zeros(2)
                                  .add(1)
                                  .add(int16_t{5})
                                  .zeros(2);
  // The current layout posts the record as it lies in memory. The name takes 130 units of two
  // bytes here, which puts the type at 260.
  EXPECT_THAT(write(now), ElementsAre(count, Bytes()
                                                 .wide(u"id", 130)
                                                 .add(2)
                                                 .add(-5)
                                                 .add(int16_t{3})
                                                 .zeros(2)
                                                 .add(1)
                                                 .add(int16_t{5})
                                                 .zeros(2)
                                                 .str()));
  EXPECT_THAT(write(old), ElementsAre(count, element));
  // The same block without its last four bytes, which are row_id_type and padding.
  EXPECT_THAT(write(oldest), ElementsAre(count, element.substr(0, 148)));
  ChannelPair far(CH_KIND_XDR);
  // XDR gives each number four bytes, also the int16_t ones, and the name goes as a string without
  // filling up to 129.
  EXPECT_THAT(
      far.records([&] { return CH_write_column_def(far.client, 1, &id); }),
      ElementsAre(Bytes().xdr(1).record_string("id").xdr(2).xdr(-5).xdr(3).xdr(1).xdr(5).str()));
}

TEST(ColumnMetadataRecord, CrossesWithItsDefault) {
  WChar default_value[] = u"'new'", own[] = u"mine";
  GX_COLUMN_METADATA written{};
  put(written.column_name, u"status");
  written.kob_type = 5;
  written.grid_sizes[1] = 2.5;
  written.unique = 1;
  written.default_value = default_value;
  written.shape_types = 9;
  for (int32_t kind : kKinds) {
    // 101008 and 89306 lie one below the limits for the current layout, so they test its edge.
    for (const Releases& releases : {kNow, Releases{101008, 89306}}) {
      const bool is_now = releases.server == kNow.server;
      ChannelPair pair(kind, releases);
      GX_COLUMN_METADATA one{}, list[2] = {};
      // The current reader frees the default it replaces, so that one must come from the heap. The
      // old layout leaves it alone, and an array on the stack will do.
      one.default_value = is_now ? static_cast<WChar*>(calloc(5, 2)) : own;
      int16_t count = 2;
      ASSERT_EQ(pair.exchange(
                    [&] {
                      // The single record and the list go through one channel, so the server must
                      // read them in this order.
                      CH_write_column_metadata(pair.client, &written);
                      return CH_write_column_metadata_list(pair.client, &written, 1);
                    },
                    [&] {
                      EXPECT_EQ(CH_read_column_metadata(pair.server, &one), GXE_SUCCESS);
                      return CH_read_column_metadata_list(pair.server, list, &count);
                    }),
                GXE_SUCCESS);
      EXPECT_EQ(count, 1);
      EXPECT_EQ(view(list[0].column_name), u"status");
      EXPECT_EQ(list[0].grid_sizes[1], 2.5);
      EXPECT_EQ(list[0].unique, 1);
      if (is_now) {
        EXPECT_EQ(view(one.default_value), u"'new'");
        EXPECT_EQ(one.shape_types, 9);
        free(one.default_value);
        free(list[0].default_value);
      } else {
        // The old layout has none; that of the peer would be a foreign pointer.
        EXPECT_EQ(one.default_value, own);
        // The list began zeroed, and the old reader left the pointer that way.
        EXPECT_EQ(list[0].default_value, nullptr);
      }
    }
  }
}

TEST(IndexDefRecord, ArraysCross) {
  // Longer than the 31 characters that old peers take, so that the cut shows.
  const std::u16string long_name(40, u'i');
  // The second index stays zeroed: it has no columns, and its reader must cope without arrays.
  GX_INDEX_DEF written[2] = {};
  ASSERT_EQ(GXS_allocate_wstring_array(&written[0].column_names, 2, 129), GXE_SUCCESS);
  GXS_wstrcpy(written[0].column_names[0], u"town");
  GXS_wstrcpy(written[0].column_names[1], u"street");
  int32_t ascending[] = {1, 0};
  written[0].num_columns = 2;
  written[0].ascending = ascending;
  written[0].unique = 1;
  put(written[0].index_name, long_name);
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91}) {
      ChannelPair pair(kind, releases);
      int16_t count = 0;
      GX_INDEX_DEF* read = nullptr;
      ASSERT_EQ(pair.exchange([&] { return CH_write_index_def(pair.client, 2, written); },
                              [&] { return CH_read_index_def(pair.server, &count, &read); }),
                GXE_SUCCESS);
      ASSERT_EQ(count, 2);
      EXPECT_EQ(view(read[0].column_names[1]), u"street");
      EXPECT_EQ(read[0].ascending[0], 1);
      EXPECT_EQ(read[0].ascending[1], 0);
      EXPECT_EQ(read[0].unique, 1);
      EXPECT_EQ(view(read[0].index_name).size(), releases.server == k91.server ? 31 : 40);
      EXPECT_EQ(read[1].column_names, nullptr);
      // The names of all columns lie in the block of column_names, so one free is enough for them.
      // The array of indexes goes last, because it holds the other pointers.
      free(read[0].column_names);
      free(read[0].ascending);
      free(read);
    }
  }
  // Only the names were allocated; the flags are a local array.
  free(written[0].column_names);
}

}  // namespace
}  // namespace kob
