/*
 * Each test plays the client against a scripted peer. It hands begin() an ordered list of messages
 * to expect and answers to send, makes the public stream calls, then checks statuses and values.
 * The script fixes the order: a call that sends too much, too little or too early no longer
 * matches its steps. The helpers turn references, input descriptions and rows into such steps. The
 * fixture's columns_ serves both the definitions that are sent and the rows that are packed, so
 * the two must be changed together.
 */
#include "client/stream/analysis.h"

#include <gtest/gtest.h>

#include "base/feature/feature.h"
#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/feature_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/table_record.h"
#include "client/connection/coordsys_text.h"
#include "client/stream/input_shape.h"
#include "kob.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"
#include "tests/support/test_shape.h"

namespace kob {
namespace {

using kob::testing::Coordref;
using kob::testing::Shape;

// It starts zeroed, so that the destructor can run even when nothing was ever read or packed into
// it. It can't be copied, because two copies would free the same buffers.
struct Feature : GX_SHAPE {
  Feature() : GX_SHAPE{} {}
  ~Feature() { GXS_comp_feature_free(this); }
  Feature(const Feature&) = delete;
};

// The step keeps what get() gave and not the Coordref itself, so the caller's object must outlive
// the script.
auto reference(const Coordref& coordref) {
  return by([made = coordref.get()](CHANLSYS* channel) {
    // A reference that can't be prepared ends the step before a byte of it is written.
    const PreparedCoordref text(made);
    return text.status() ? text.status() : CH_write_coordref(channel, made);
  });
}
// Takes one reference off the channel and drops it. Only the status counts: which reference it was
// is not compared.
auto any_reference() {
  return by([](CHANLSYS* channel) {
    const Coordref read = kob::testing::coordref();
    return CH_read_coordref(channel, read.get());
  });
}
// Compares the types alone, in their order; the sizes that come with them are not looked at.
auto types(std::vector<int32_t> expected) {
  return by([expected](CHANLSYS* channel) {
    int16_t count = 0;
    // Null until the read fills it, so that a failed read leaves an empty list and a free of null.
    GX_INPUT_DESC* inputs = nullptr;
    const int32_t status = CH_read_input_desc(channel, &count, &inputs);
    std::vector<int32_t> found;
    for (int16_t i = 0; i < count; ++i) found.push_back(inputs[i].kob_type);
    std::free(inputs);
    EXPECT_EQ(found, expected);
    return status;
  });
}

// All else stays zero, which also ends the one-letter name.
constexpr GX_COLUMN_DEF column(int32_t type, int32_t size) {
  GX_COLUMN_DEF made{};
  made.column_name[0] = u'a';
  made.kob_type = type;
  made.size = size;
  made.nulls_allowed = 1;
  return made;
}

// A number, and a shape.
class Analyses : public ::testing::Test {
 protected:
  // A script must start with makes_stream(), since the stream is created here. The assertion ends
  // only this method, not the test that called it. Calling it again replaces the connection, and
  // the old one is destroyed only after the new one is made.
  void begin(std::initializer_list<ScriptedPeer::Steps> script) {
    connection_ = std::make_unique<ScriptedConnection>(script);
    ASSERT_EQ(GX_stream_create(connection_->handle(), &stream_), GXE_SUCCESS);
  }
  auto columns() {
    return by([this](CHANLSYS* c) { return CH_write_column_def(c, 2, columns_); });
  }
  // The row of an analysis whose shape brings its own reference, or none.
  auto row(int32_t number, const Shape& shape, bool has_reference) {
    // Like reference(), this holds a bare pointer to the shape, which must live until the row is
    // sent.
    return by([this, number, given = shape.get(), has_reference](CHANLSYS* c) {
      int32_t value = number;
      Feature feature;
      uint16_t indicators[] = {GX_VALUE_PRESENT, GX_VALUE_PRESENT};
      void* values[] = {&value, &feature};
      // One entry for each column: the number has no flags, the shape has those of its own parts.
      uint32_t flags[] = {0, features_of(*given)};
      GX_STREAM_ROW row{};
      row.num_columns = 2;
      row.columns = columns_;
      row.indicators = indicators;
      row.values = values;
      row.entity_flags = flags;
      SB_BUFFER* block = nullptr;
      // The feature needs its attachments before the shape is packed into it. From here on each
      // step runs only if all before it succeeded, so the first error is the one returned.
      int32_t status = give_attachments(flags[1], &feature);
      if (!status) status = pack_shape(*given, flags[1], &feature);
      if (!status) status = SB_init(SB_SEND, 4096, 4096, 1000, SB_NATIVE, c, &block);
      const SentCoordref text(given->coordref);
      // The bit for a reference is added to the shape's flags, and tells the reader whether one
      // comes along. Without it the reader must not look for one.
      const int32_t all = static_cast<int32_t>(flags[1]) | (has_reference ? SB_HAS_COORDREF : 0);
      if (!status) status = SB_put_coordref(&row, all, text.get(), 0, block);
      if (!status) status = SB_put_row(&row, 0, block, 0);
      const bool is_alone = status == SB_OUT_OF_BAND;  // it has no room in a block
      // The block is sent in both cases. When the row had no room, the flags, the reference if
      // there is one, and the row itself follow it on the channel in just this order.
      if (is_alone || !status) status = SB_send_buffer(c, block);
      SB_free(block);
      if (!is_alone || status) return status;
      status = CH_write_long(c, all);
      if (!status && has_reference) status = CH_write_coordref(c, text.get());
      return status ? status : GXS_write_out_of_band_row(c, &row, 0);
    });
  }

  // The shape is column 2 for the public calls, which count from 1, but index 1 here.
  GX_COLUMN_DEF columns_[2] = {column(GX_INT32_TYPE, 4), column(GX_SHAPE_TYPE, 0)};
  std::unique_ptr<ScriptedConnection> connection_;
  GX_STREAM* stream_ = nullptr;
};

// Three references are in play. The columns are announced in degrees, row 1 brings metres, row 2
// brings none and is still expected in metres, and row 3 brings another one. So a reference that
// came with a row holds for later rows until the next comes.
TEST_F(Analyses, GiveShapesInTheirOwnReferences) {
  const Coordref degrees = kob::testing::coordref(1e6, 4326),
                 metres = kob::testing::coordref(1, 3857),
                 others = kob::testing::coordref(10, 3857);
  const Shape input = kob::testing::shape("POINT (1 2)", degrees.get()),
              first = kob::testing::shape("POINT Z (3 4 5)", metres.get()),
              second = kob::testing::shape("POINT (5 6)", metres.get());
  // With 2000 points the line has 4000 ordinates, against the 4096 that row() gives its block,
  // which makes it the row for the way outside the block. Its second ordinates jump about: 0,
  // 1910, 1817 and so on.
  std::string long_text = "LINESTRING (";
  for (int i = 0; i < 2000; ++i)
    long_text += (i ? ", " : "") + std::to_string(i) + " " + std::to_string(i * 7919 % 2003);
  const Shape third = kob::testing::shape((long_text += ")").c_str(), others.get());
  // Plain values go along with the types, while a shape first sends 0 in its place and follows
  // only after the server has answered 0. The name comes behind the last input, then the reference
  // of the shape, which gets an answer too.
  begin({makes_stream(),
         expects(Command::StreamInvokeSsa, 7, int16_t{1}, int16_t{3},
                 types({GX_INT32_TYPE, GX_STRING_TYPE, GX_SHAPE_TYPE}), 5, u"größe", 0),
         sends(0),
         expects(by([&](CHANLSYS* c) {
                   Feature feature;
                   return CH_read_compressed_feature(c, &feature);
                 }),
                 u"buffer", any_reference()),
         sends(0), sends(0, columns(), reference(degrees)), expects(Command::SsaExecute, 7),
         sends(0), expects(Command::NextBuffer, 7), sends(row(1, first, true)),
         expects(Command::NextBuffer, 7), sends(row(2, second, false)),
         expects(Command::NextBuffer, 7), sends(row(3, third, true))});
  GX_INPUT_DESC inputs[] = {{GX_INT32_TYPE, 4, 0}, {GX_STRING_TYPE, 99, 0}, {GX_SHAPE_TYPE, 0, 0}};
  const int32_t number = 5;
  const void* data[] = {&number, "größe", input.get()};
  // Only what is behind the last separator is sent, here "buffer", whether the separators are
  // slashes or backslashes.
  ASSERT_EQ(GX_stream_invoke_ssa(stream_, 1, 3, inputs, data, "C:\\analyses/of shapes/buffer"),
            GXE_SUCCESS);
  // The call writes the true length back over the 99. It counts characters, 5, and neither the 7
  // bytes of the UTF-8 text nor a terminator.
  EXPECT_EQ(inputs[1].size, 5);
  // The script has no steps for these two calls, so they must be refused without a message. A
  // stream that gives rows takes no values.
  EXPECT_EQ(GX_stream_set_integer(stream_, 1, &number), GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(GX_stream_set_ssa_filter(stream_, "x", nullptr), GXE_STREAM_IN_PROGRESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_invoke_ssa(stream_, 1, 0, nullptr, nullptr, "x"), GXE_STREAM_IN_PROGRESS);
  const Shape found = kob::testing::shape();
  // One shape object is used for all fetches, so each must replace the coordinates and the
  // reference of the one before.
  for (const char* expected : {"POINT Z (3 4 5)", "POINT (5 6)"}) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_shape(stream_, 2, found.get()), GXE_SUCCESS);
    EXPECT_EQ(kob::testing::text_of(found), expected);
    EXPECT_TRUE(TqCoordRefIsEqualEx(found->coordref, metres.get(), 0));
  }
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_shape(stream_, 2, found.get()), GXE_SUCCESS);
  EXPECT_EQ(kob::testing::text_of(found), kob::testing::text_of(third));
  EXPECT_TRUE(TqCoordRefIsEqualEx(found->coordref, others.get(), 0));
}

// A row has only what its own flags say.
TEST_F(Analyses, GiveShapesWithAnnotationsAndWithout) {
  const Coordref plane = kob::testing::coordref(1000);
  const Shape plain = kob::testing::shape("POINT (5 6)", plane.get()),
              named = kob::testing::shape("POINT (3 4)", plane.get());
  const kob::testing::Anno anno = kob::testing::anno();
  ASSERT_EQ(GX_anno_set_placement(anno.get(), plain.get()), GXE_SUCCESS);
  ASSERT_EQ(GX_anno_set_textW(anno.get(), u"lake"), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_set_anno(named.get(), anno.get()), GXE_SUCCESS);
  // The analysis has no inputs: the list of types is empty, and the name follows at once.
  begin({makes_stream(),
         expects(Command::StreamInvokeSsa, 7, int16_t{1}, int16_t{0}, types({}), u"cut"),
         sends(0, columns(), reference(plane)), expects(Command::SsaExecute, 7), sends(0),
         expects(Command::NextBuffer, 7), sends(row(1, named, false)),
         expects(Command::NextBuffer, 7), sends(row(2, plain, false)),
         expects(Command::NextBuffer, 7), sends(row(3, named, false))});
  ASSERT_EQ(GX_stream_invoke_ssa(stream_, 1, 0, nullptr, nullptr, "cut"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  const Shape found = kob::testing::shape();
  // The plain shape stands between two named ones and is read into the same object, so an
  // annotation left over from row 1 would show in row 2, and one lost for good would show in row
  // 3.
  for (const Shape* expected : {&named, &plain, &named}) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_shape(stream_, 2, found.get()), GXE_SUCCESS);
    EXPECT_EQ(kob::testing::text_of(found), kob::testing::text_of(*expected));
    EXPECT_EQ(GX_shape_has_anno(found.get()), expected == &named);
  }
}

// One with each execution, with all that its shape has.
TEST_F(Analyses, TakeRows) {
  const Coordref plane = kob::testing::coordref(1000);
  const Shape shape = kob::testing::shape("POINT Z (3 4 5)", plane.get());
  // The server's end of a row that goes without a block. The same step is used for both
  // executions, so both must send the same values.
  const auto row = by([&](CHANLSYS* c) {
    GX_STREAM_ROW read{};
    read.num_columns = 2;
    read.columns = columns_;
    int32_t status = GXS_allocate_row_pointers(&read, 0);
    if (!status) status = GXS_read_out_of_band_row(c, &read, 1);
    const auto* feature = static_cast<GX_SHAPE*>(read.buffers[1]);
    EXPECT_EQ(*static_cast<int32_t*>(read.buffers[0]), 8);
    // The third ordinate must have come along, not just the point.
    EXPECT_TRUE(GXS_comp_feature_get_eflags(feature) & GX_3D_MASK);
    // The values lie in the row's buffers, so this has to wait until they are checked.
    GXS_free_row_pointers(&read);
    return status;
  });
  // A stream that takes rows sends 2 where one that gives them sends 1. Each execution carries its
  // row with it, and the server answers each one.
  begin({makes_stream(),
         expects(Command::StreamInvokeSsa, 7, int16_t{2}, int16_t{0}, types({}), u"cut"),
         sends(0, columns(), reference(plane)), expects(Command::SsaExecute, 7, row), sends(0),
         expects(Command::SsaExecute, 7, row), sends(GXE_DBMS_ERROR)});
  ASSERT_EQ(GX_stream_invoke_ssa(stream_, 0, 0, nullptr, nullptr, "cut"), GXE_SUCCESS);
  const int32_t number = 8;
  // The values are set anew for each execution. The second time the server refuses the row, and
  // the execution itself returns that status.
  for (const int32_t status : {GXE_SUCCESS, GXE_DBMS_ERROR}) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &number), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape.get()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), status);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_INVALID_STREAM_OPERATION);
}

// Wherever the link breaks, the call ends with a status and the stream has no columns.
TEST_F(Analyses, EndWithTheLink) {
  const Coordref plane = kob::testing::coordref(1000);
  const Shape shape = kob::testing::shape("POINT (3 4)", plane.get());
  // All steps of a full call in one flat list, so that it can be cut after any of them. With two
  // shapes, each waits for its own answer, and their references follow the name one by one.
  ScriptedPeer::Steps whole;
  for (const ScriptedPeer::Steps& part :
       {expects(Command::StreamInvokeSsa, 7, int16_t{1}, int16_t{2},
                types({GX_SHAPE_TYPE, GX_SHAPE_TYPE}), 0),
        sends(0),
        expects(by([](CHANLSYS* c) {
                  Feature feature;
                  return CH_read_compressed_feature(c, &feature);
                }),
                0),
        sends(0),
        expects(by([](CHANLSYS* c) {
                  Feature feature;
                  return CH_read_compressed_feature(c, &feature);
                }),
                u"x", any_reference()),
        sends(0), expects(any_reference()), sends(0, 0, columns(), reference(plane))})
    whole.insert(whole.end(), part.begin(), part.end());
  const GX_INPUT_DESC inputs[] = {{GX_SHAPE_TYPE, 0, 0}, {GX_SHAPE_TYPE, 0, 0}};
  const void* data[] = {shape.get(), shape.get()};
  // From no step at all up to the whole list, the last pass being the only one that succeeds.
  for (size_t length = 0; length <= whole.size(); ++length) {
    begin({makes_stream(), {whole.begin(), whole.begin() + static_cast<long>(length)}});
    const int32_t status = GX_stream_invoke_ssaW(stream_, 1, 2, inputs, data, u"x");
    EXPECT_EQ(status, length < whole.size() ? GXE_NETWORK_IO : GXE_SUCCESS) << length;
    // A value that no result here has, so that a count left untouched isn't taken for 2.
    int16_t count = 9;
    // Both sides must agree: two columns after a success, and no such answer after a broken link.
    EXPECT_EQ(GX_stream_num_result_columns(stream_, &count) == GXE_SUCCESS && count == 2, !status);
    // The server's end must be done before the next pass replaces the connection.
    connection_->server.finish();
  }
}

// Whatever is refused leaves both ends in step.
TEST_F(Analyses, CanBeRefused) {
  const Coordref plane = kob::testing::coordref(1000);
  const Shape shape = kob::testing::shape("POINT (3 4)", plane.get());
  // Passes one input, whose value is the only entry of the data array. The size is 4 whatever the
  // type.
  const auto invoke = [&](int32_t type, const void* value, const WChar* name) {
    const GX_INPUT_DESC input{type, 4, 0};
    return GX_stream_invoke_ssaW(stream_, 1, 1, &input, &value, name);
  };
  GX_COLUMN_DEF number = column(GX_INT32_TYPE, 4);
  // Only two invocations are scripted, though ten are made below: the first eight must be refused
  // by the client before anything is sent. One message too many would put the query that follows
  // out of step.
  begin({makes_stream(),
         expects(Command::StreamInvokeSsa, 7, int16_t{1}, int16_t{1}, types({GX_SHAPE_TYPE}), 0),
         sends(GXE_DBMS_UNSUPPORTED),
         expects(Command::StreamInvokeSsa, 7, int16_t{1}, int16_t{1}, types({GX_INT32_TYPE}), 5,
                 u"x"),
         sends(GXE_NOT_ALLOWED), expects(Command::PrepareSql, 7, u"SELECT 1", int16_t{0}),
         sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 1, &number); })),
         expects(Command::StreamSetSsaFilter, 7, u"x", u""), sends(GXE_DBMS_UNSUPPORTED),
         expects(Command::ExecuteSql, 7), sends(0), expects(Command::NextBuffer, 7),
         sends(by([](CHANLSYS* c) { return script::write_rows(c, {{3}}); }))});
  const int32_t five = 5;
  GX_BLOB_INFO object{-1, nullptr};
  EXPECT_EQ(invoke(GX_INT32_TYPE, nullptr, u"x"), GXE_NULL_POINTER);
  EXPECT_EQ(invoke(GX_RASTER_TYPE, &five, u"x"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(invoke(GX_BLOB_TYPE, &object, u"x"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(invoke(GX_INT32_TYPE, &five, u""), GXE_INVALID_PARAMETER);
  EXPECT_EQ(invoke(GX_INT32_TYPE, &five, Text(512, u'x').c_str()), GXE_INVALID_PARAMETER);
  // The first half of a surrogate pair without its second, which has no form in UTF-8. It is
  // refused as a value and as a name alike.
  const WChar half_a_letter[] = {0xd800, 0};
  EXPECT_EQ(invoke(GX_STRING_TYPE, half_a_letter, u"x"), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(invoke(GX_INT32_TYPE, &five, half_a_letter), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_stream_invoke_ssa(stream_, 1, 1, nullptr, nullptr, "x"), GXE_NULL_POINTER);
  // The server refuses as soon as it has the types, so neither the shape nor the name may follow.
  EXPECT_EQ(invoke(GX_SHAPE_TYPE, shape.get(), u"x"), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(invoke(GX_INT32_TYPE, &five, u"x"), GXE_NOT_ALLOWED);
  // A query goes on without the filter.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT 1"), GXE_SUCCESS);
  // The missing second text goes out as an empty one.
  EXPECT_EQ(GX_stream_set_ssa_filter(stream_, "x", nullptr), GXE_DBMS_UNSUPPORTED);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
}

}  // namespace
}  // namespace kob
