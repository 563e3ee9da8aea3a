// Against servers that have what SQLite hasn't.
#include <gtest/gtest.h>

#include "base/feature/feature.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/feature_record.h"
#include "client/stream/stream.h"
#include "kob/stream_shapes.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"
#include "tests/support/test_shape.h"

namespace kob {
namespace {

// Runs the shape settings and the 8-bit errors against a scripted server. Each script lists the
// commands that the client should send, with their arguments, and the replies to them. Calls that
// the client must refuse or answer by itself have no entry there. The scripted stream has the id
// 7, which the later entries expect.
GX_STREAM* stream_of(const ScriptedConnection& connection) {
  GX_STREAM* stream = nullptr;
  EXPECT_EQ(GX_stream_create(connection.handle(), &stream), 0);
  return stream;
}

// The next user of the server's stream must not have the mode.
TEST(ShapeSettings, FaultyShapesComeForOneUserOfAStream) {
  // The mode is expected once, though the test sets it four times: the first call changes nothing
  // and the last two are refused. DeleteStream is there because the stream has become stale and is
  // not kept for another user.
  ScriptedConnection connection({makes_stream(), expects(Command::SetInvalidShapeMode, 7, 1),
                                 sends(0), expects(Command::DeleteStream, 7), sends(0)});
  GX_STREAM* stream = stream_of(connection);
  // Neither 0 nor 1, so the check below shows that the getter wrote to it.
  int32_t mode = 5;
  EXPECT_EQ(GX_stream_set_invalidshape_mode(stream, 0), 0);  // as it is
  EXPECT_EQ(GX_stream_set_invalidshape_mode(stream, 1), 0);
  EXPECT_EQ(GX_stream_get_invalidshape_mode(stream, &mode), 0);
  EXPECT_EQ(mode, 1);
  EXPECT_EQ(GX_stream_get_invalidshape_mode(stream, nullptr), GXE_NULL_POINTER);
  // The state is set by hand to reach the refusals without running a query.
  stream->state->status = kFinished;
  EXPECT_EQ(GX_stream_set_invalidshape_mode(stream, 0), GXE_OUT_OF_SEQUENCE);
  stream->state->status = kInitialize;
  stream->state->operation = kInsertRow;
  EXPECT_EQ(GX_stream_set_invalidshape_mode(stream, 0), GXE_INVALID_STREAM_OPERATION);
  stream->state->status = kInactive;
  stream->state->operation = kNoOperation;
  EXPECT_EQ(GX_stream_free(stream), 0);
}

TEST(ShapeSettings, AFilterGoesWithItsReference) {
  const testing::Shape line =
      testing::shape("LINESTRING (0 0, 10 10, 20 0)", testing::coordref(1000, 4326).get());
  GX_SHAPE received{};
  // Reads the reference off the channel so that the shape behind it can be read. Its contents are
  // not compared.
  const auto reference = by([](CHANLSYS* channel) {
    GX_COORDREF* made = nullptr;
    TqCoordRefCreate(&made);
    const int32_t status = CH_read_coordref(channel, made);
    TqCoordRefFree(made);
    return status;
  });
  const auto shape =
      by([&](CHANLSYS* channel) { return CH_read_compressed_feature(channel, &received); });
  // The limits that stand for no envelope and no range, since the test passes null for both.
  constexpr double kMin = GX_EMPTY_MIN, kMax = GX_EMPTY_MAX;
  ScriptedConnection connection(
      {makes_stream(),
       expects(Command::SetSpatialFilterShp, 7, 4, 1, 8307, 0, 2, 2, kMin, kMin, kMax, kMax, kMin,
               kMax, kMin, kMax, reference, shape),
       sends(GXE_DBMS_ERROR)});
  GX_STREAM* stream = stream_of(connection);
  const auto set = [&](int32_t type, const GX_SHAPE* filter) {
    return GX_stream_set_spatial_filter_shape(stream, type, 1, 8307, 0, 2, 2, nullptr, nullptr,
                                              filter);
  };
  // The first three calls fail before anything is sent, each for its own reason. Only the fourth
  // meets the scripted command, and its error is the server's reply, so it must have got there.
  EXPECT_EQ(set(4, nullptr), GXE_BAD_SHAPE);
  EXPECT_EQ(set(9, line.get()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(set(5, line.get()), GXE_NOT_IMPLEMENTED);
  EXPECT_EQ(set(4, line.get()), GXE_DBMS_ERROR);
  EXPECT_EQ(received.num_points, line->num_points);
  // The feature was filled from the channel and belongs to the test.
  GXS_comp_feature_free(&received);
}

TEST(ShapeSettings, ErrorsComeIn8Bits) {
  ScriptedConnection connection({makes_stream(), expects(Command::GetstreamError, 7),
                                 sends(GXE_DBMS_ERROR, 942, u"таблицы нет", u"")});
  GX_STREAM* stream = stream_of(connection);
  GX_ERROR_A error{};
  // The stream holds no error yet, so the server is not asked and the code is 0.
  EXPECT_EQ(GX_stream_get_ext_error(stream, &error), 0);
  EXPECT_EQ(error.kob_error, 0);
  // An error on the stream makes the next call fetch the details, 942 and the text, from the
  // server.
  stream->state->error.kob_error = GXE_DBMS_ERROR;
  EXPECT_EQ(GX_stream_get_ext_error(stream, &error), 0);
  EXPECT_EQ(error.ext_error, 942);
  // The text is Cyrillic, so a conversion that only handled ASCII would fail here.
  EXPECT_STREQ(error.err_msg1, "таблицы нет");
  EXPECT_EQ(GX_stream_get_ext_error(stream, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_stream_get_ext_error(nullptr, &error), GXE_NULL_POINTER);
}

}  // namespace
}  // namespace kob
