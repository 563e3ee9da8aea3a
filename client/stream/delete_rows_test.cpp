/*
 * Plays a scripted server against the public stream functions and checks which commands they send,
 * in which order and with which status they return. A test lists the commands it expects and the
 * answers to them, creates a stream, and then drives that stream through the calls. Where the form
 * of a message depends on the server's release, the same steps run once below the threshold and
 * once at it. A call that must be refused by the client has no step in the script, so sending
 * something for it would not match.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "base/protocol/column_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/table_record.h"
#include "base/system/environment.h"
#include "client/stream/stream.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// The answer to CreateStream. The 7 is the stream's id, which the later expectations name as the
// first argument of their commands, so the two must be changed together.
auto creates_stream() {
  return sends(7, 1000, 1000, 10, 0);
}

TEST(DeleteRows, TellIdsAsWideAsTheServerTakesThem) {
  // 1 << 31 is 2147483648, one more than INT32_MAX, and so the smallest positive id that needs
  // more than 32 bits. The 1 beside it fits either width.
  const int64_t ids[] = {1, int64_t{1} << 31};
  // The last release that takes 32-bit ids and the first that takes 64-bit ones.
  for (int32_t release : {103001, 103002}) {
    Releases releases{};
    releases.server = release;
    const bool is_old = release < 103002;
    ScriptedConnection connection(
        {expects(Command::CreateStream), creates_stream(),
         is_old ? expects(Command::StreamDeleteByIds, 7, u"t", 1, by([&](CHANLSYS* c) {
                            // The old form has a narrow count and narrow ids. The lambda returns a
                            // status, so a failed read and a wrong id both come out as non-zero
                            // and fail the step.
                            int32_t id = 0;
                            return CH_read_long_array(c, &id, 1) || id != 1;
                          }))
                : expects(Command::StreamDeleteByIds, 7, u"t", int64_t{2}, by([&](CHANLSYS* c) {
                            // Here the count is 64 bits wide as well. The second id is the one
                            // compared, because it is the one that narrowing would change.
                            int64_t read[2];
                            return CH_read_fid_array(c, read, 2) || read[1] != ids[1];
                          })),
         sends(0)},
        releases);
    connection.state().column_names = {128, 128};
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    if (is_old) {
      // The list is refused as a whole: the script has no step in which the 1 ahead of the wide id
      // could be sent by itself. The stream stays usable, as the narrow call after it shows.
      EXPECT_EQ(GX_stream_delete_by_id_list64W(stream, u"t", ids, 2), GXE_OVERFLOW_32BIT);
      const int32_t narrow = 1;
      EXPECT_EQ(GX_stream_delete_by_id_listW(stream, u"t", &narrow, 1), GXE_SUCCESS);
    } else {
      EXPECT_EQ(GX_stream_delete_by_id_list64W(stream, u"t", ids, 2), GXE_SUCCESS);
    }
  }
}

// The script ends once the stream exists, so all of these refusals must come from the client's own
// checks.
TEST(DeleteRows, IsRefusedBeforeAnythingIsSent) {
  ScriptedConnection connection({expects(Command::CreateStream), creates_stream()});
  connection.state().column_names = {128, 128};
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
  const int64_t none[] = {0};
  // One letter more than the 419 that a table name may have.
  const Text longest(420, u't');
  const WChar* columns[] = {u"a"};
  EXPECT_EQ(GX_stream_delete_by_id_list64W(stream, longest.c_str(), none, 1),
            GXE_INVALID_PARAMETER);
  // An empty list is an error here, not a deletion of nothing.
  EXPECT_EQ(GX_stream_delete_by_id_list64W(stream, u"t", none, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stream_delete_by_id_list64W(stream, u"t", nullptr, 1), GXE_NULL_POINTER);
  // Zero does not pass for a row id, neither within a list nor alone.
  EXPECT_EQ(GX_stream_copy_state_rows64W(stream, u"t", none, 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stream_restore_rows64W(stream, u"t", none, 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stream_delete_row64W(stream, u"t", 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stream_delete_table_by_logfile(stream, -1, u"t", nullptr), GXE_INVALID_PARAMETER);
  // NAN needs its own case: it compares false with every number, so a plain test for moments below
  // zero would let it through.
  for (double moment : {-1.0, double(NAN)}) {
    EXPECT_EQ(GX_stream_update_branch_by_logfile(stream, 1, u"t", 1, columns, nullptr, moment, 0),
              GXE_INVALID_BRANCH_MOMENT);
  }
}

// Below 103008 a date travels as a broken-down time, from there on as one double. The step for
// ExecuteSql fills either parts or whole, and the other keeps its zeros.
TEST(Parameters, DatesGoInPartsToServersThatKnowNoOthers) {
  for (const int32_t release : {103007, 103008}) {
    GX_TM parts{};
    double whole = 0;
    Releases releases{};
    releases.server = release;
    ScriptedConnection connection(
        {expects(Command::CreateStream), creates_stream(),
         expects(Command::PrepareSql, 7, u"DELETE FROM t WHERE d < ?", by([](CHANLSYS* c) {
                   int16_t count = 0;
                   GX_INPUT_DESC* markers = nullptr;
                   const int32_t status = CH_read_input_desc(c, &count, &markers);
                   // The read allocates the descriptions and the reader has to free them. If it
                   // failed first, markers is still null, which free accepts.
                   std::free(markers);
                   return status;
                 })),
         sends(0, by([](CHANLSYS* c) { return CH_write_column_def(c, 0, nullptr); })),
         expects(Command::ExecuteSql, 7, int16_t{GX_VALUE_PRESENT}, by([&](CHANLSYS* c) {
                   return release < 103008 ? CH_read_date(c, &parts) : CH_read_oledate(c, &whole);
                 })),
         sends(0)},
        releases);
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    double date = 45000.5;  // noon of 15 March 2023
    uint16_t present = GX_VALUE_PRESENT;
    // Bound ahead of the prepare, because PrepareSql already carries the descriptions of the
    // markers, which the script reads there.
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream, 1, GX_DATE_TYPE, 8, &date, &present), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_prepare_sql(stream, "DELETE FROM t WHERE d < ?"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    // An old server is sent no double, so whole must still be 0.
    EXPECT_EQ(whole, release < 103008 ? 0 : date);
    // Years count from 1900, so 2023 is 123: 1230000 + 15 * 100 + 12 gives 1231512.
    if (release < 103008)
      EXPECT_EQ(parts.tm_year * 10000 + parts.tm_mday * 100 + parts.tm_hour, 1231512);
  }
}

// Old servers take the row alone.
TEST(Parameters, AreDescribedToServersThatKnowThem) {
  // read_row goes by releases.server: below 90000 it reads the row and nothing else, from 90000 on
  // it reads the marker descriptions first.
  for (const Releases& releases : {Releases{89000, 89000}, Releases{90000, 89102}}) {
    GX_COLUMN_DEF column{};
    put(column.column_name, u"a");
    column.kob_type = GX_INT32_TYPE;
    column.size = 4;
    int32_t value = 0;
    // Reads what execute sent, from the server's side. A step runs only if those before it
    // succeeded, while both frees run in either case.
    const auto read_row = [&](CHANLSYS* c) {
      int16_t count = 0;
      GX_INPUT_DESC* markers = nullptr;
      GX_STREAM_ROW row{};
      row.num_columns = 1;
      row.columns = &column;
      int32_t status = releases.server < 90000 ? 0 : CH_read_input_desc(c, &count, &markers);
      if (!status) status = GXS_allocate_row_pointers(&row, 0);
      if (!status) status = GXS_read_out_of_band_row(c, &row, 1);
      // Copied out here because the buffers are freed before the lambda returns.
      if (!status) value = *static_cast<int32_t*>(row.buffers[0]);
      GXS_free_row_pointers(&row);
      std::free(markers);
      return status;
    };
    // The column's definition comes with the answer to UpdateTable, and the client needs it before
    // it can take a value for column 1 and write the row.
    ScriptedConnection connection(
        {expects(Command::CreateStream), creates_stream(),
         expects(Command::UpdateTable, 7, u"t", int16_t{1}, u"a", u"b > 1"),
         sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 1, &column); })),
         expects(Command::ExecuteUpdateTable, 7, by(read_row)), sends(0)},
        releases);
    connection.state().column_names = {128, 128};
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    const char* names[] = {"a"};
    const int32_t five = 5;
    ASSERT_EQ(GX_stream_update_table(stream, "t", 1, names, "b > 1"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream, 1, &five), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    EXPECT_EQ(value, 5);
  }
}

// Only some servers copy in bulk, and those that can't take the rows all the same.
TEST(BulkCopy, IsAskedForWhereItHelps) {
  // is_sent tells whether the server is asked at all, answer is what it replies, and status is
  // what the caller must get. The two refusals for want of support become success, but a real
  // failure is passed on.
  const struct {
    const WChar* dbms;
    bool is_disabled, is_sent;
    int32_t answer, status;
  } cases[] = {{u"Oracle", false, false, 0, GXE_SUCCESS},
               {u"PostgreSQL", true, false, 0, GXE_SUCCESS},
               {u"PostgreSQL", false, true, GXE_UNSUPPORTED, GXE_SUCCESS},
               {u"SQLite", false, true, GXE_NOT_IMPLEMENTED, GXE_SUCCESS},
               {u"SQLite", false, true, GXE_FAILED, GXE_FAILED}};
  GX_COLUMN_DEF column{};
  put(column.column_name, u"a");
  column.kob_type = GX_INT32_TYPE;
  for (const auto& c : cases) {
    // Where nothing may be sent, the last two steps are empty lists, and the script ends with the
    // answer to InsertTable.
    ScriptedConnection connection(
        {expects(Command::CreateStream), creates_stream(),
         expects(Command::InsertTable, 7, u"t", int16_t{1}, u"a"),
         sends(0, 0, by([&](CHANLSYS* s) { return CH_write_column_def(s, 1, &column); })),
         c.is_sent ? expects(Command::SetBulkCopyMode, 7, 1) : ScriptedPeer::Steps{},
         c.is_sent ? sends(c.answer) : ScriptedPeer::Steps{}});
    // The client tells the database by this text, so it must be in place before the mode is set.
    put(connection.state().release.desc, c.dbms);
    connection.state().column_names = {128, 128};
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    // No table has been named yet, so the stream is not ready and the call is refused without a
    // command.
    EXPECT_EQ(GX_stream_set_bulk_copy_mode(stream, 1), GXE_OUT_OF_SEQUENCE);
    const char* names[] = {"a"};
    ASSERT_EQ(GX_stream_insert_table(stream, "t", 1, names), GXE_SUCCESS);
    if (c.is_disabled) environment::set("KOB_DISABLE_BULK_COPY", "1");
    // EXPECT and not ASSERT, so that a failure still reaches the unset below. The environment
    // belongs to the whole process, and a variable left behind would disable the cases that
    // follow.
    EXPECT_EQ(GX_stream_set_bulk_copy_mode(stream, 1), c.status);
    environment::unset("KOB_DISABLE_BULK_COPY");
  }
}

}  // namespace
}  // namespace kob
