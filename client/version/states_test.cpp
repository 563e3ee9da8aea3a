/*
 * Checks the client's state calls against a scripted connection that lists, in order, the requests
 * it expects and the answers it gives. The tests cover who owns a lineage, which arguments are
 * refused before a request goes out, how ids are sent to servers of different releases, and what a
 * caller holds after an answer breaks off. Records that play the server's part come from
 * sent_state and borrow a static lineage, while OwnState holds a record that the library allocates
 * and frees.
 */
#include <gtest/gtest.h>

#include <functional>

#include "base/protocol/release_record.h"
#include "base/protocol/state_record.h"
#include "client/version/state_info.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// 2147483648, the smallest positive id that no longer fits in 32 bits.
constexpr int64_t kBig = int64_t{INT32_MAX} + 1;

// 7 grew from 0 and 5.
struct OwnState {
  // The new record has an id but no lineage yet, so asking for its parent fails until a record has
  // been copied or read into it.
  explicit OwnState(int64_t id = 7) {
    GX_stateinfo_create(&state);
    state->state_id = id;
  }
  ~OwnState() { GX_stateinfo_free(state); }
  GX_STATEINFO* state = nullptr;
};
uint8_t lineage_of_7[] = {2, 0, 5};
// The lineage points at a static array shared by all these records, so none of them may go to
// GX_stateinfo_free. Whatever the id, the parent is 5.
GX_STATEINFO sent_state(int64_t id = 7) {
  GX_STATEINFO state{};
  GXS_initialize_stateinfo(&state);
  state.state_id = id;
  state.lineage_length = 2;
  state.lineage = lineage_of_7;
  return state;
}

TEST(StateInfo, KeepsALineageOfItsOwn) {
  GX_TM closing{};
  // Set to 9 so that the 0 expected later proves the call wrote the time of a state that is still
  // open.
  closing.tm_sec = 9;
  int64_t parent = 0;
  GX_STATEINFO state = sent_state();
  OwnState copy;
  EXPECT_EQ(GX_stateinfo_get_parent64(copy.state, &parent), GXE_NO_LINEAGE);
  ASSERT_EQ(GX_stateinfo_duplicate(&state, copy.state), 0);
  // A shared pointer would make OwnState free the static array.
  EXPECT_NE(copy.state->lineage, lineage_of_7);
  ASSERT_EQ(GX_stateinfo_duplicate(&state, copy.state), 0);  // the first copy is freed
  EXPECT_EQ(GX_stateinfo_get_parent64(copy.state, &parent), 0);
  EXPECT_EQ(parent, 5);
  int32_t *ids = nullptr, count = 0;
  ASSERT_EQ(GX_stateinfo_get_lineage(copy.state, &ids, &count), 0);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(ids[0], 0);
  EXPECT_EQ(ids[1], 5);
  GX_stateinfo_free_lineage(count, ids);
  EXPECT_EQ(GX_stateinfo_is_open(copy.state), 1);
  EXPECT_EQ(GX_stateinfo_get_closing_time(copy.state, &closing), 0);
  EXPECT_EQ(closing.tm_sec, 0);

  // With a length of 0 but a pointer that is not null, the parent is GXE_STATE_NOT_FOUND, not
  // GXE_NO_LINEAGE, and the list succeeds with null. ids still holds the freed address from above,
  // so the null must have been written by the call.
  state.lineage_length = 0;
  EXPECT_EQ(GX_stateinfo_get_parent64(&state, &parent), GXE_STATE_NOT_FOUND);
  EXPECT_EQ(GX_stateinfo_get_lineage(&state, &ids, &count), 0);
  EXPECT_EQ(ids, nullptr);
  state.lineage_length = 9;  // more than there are
  EXPECT_NE(GX_stateinfo_get_parent64(&state, &parent), 0);

  int32_t id = 0;
  // The 32-bit getter has to refuse this id instead of cutting it short.
  state.state_id = kBig;
  EXPECT_EQ(GX_stateinfo_get_id(&state, &id), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_stateinfo_get_id(&state, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_stateinfo_is_open(nullptr), GXE_BAD_STATEINFO);
}

// Every connection here has an empty script, so the expected status has to come from the client's
// own checks.
TEST(States, ArgumentsAreCheckedBeforeAnythingIsSent) {
  OwnState state;
  using Call = std::function<int32_t(GX_CONNECTION*)>;
  GX_STATECOMPRESSINFO* compression = nullptr;
  ASSERT_EQ(GX_statecompressinfo_create(&compression), 0);
  // The release belongs to the case because some refusals depend on it: asking for compress info
  // with 1 is refused at 92007 for the release, while 3 at 105000 is refused for the parameter.
  const struct {
    int32_t release, status;
    Call call;
  } cases[] = {
      {105000, GXE_BASE_STATE, [](auto c) { return GX_state_open64(c, 0); }},
      {105000, GXE_INVALID_STATE_ID, [](auto c) { return GX_state_close(c, -1); }},
      {92003, GXE_INVALID_ID_RANGE, [](auto c) { return GX_state_lock64(c, kBig); }},
      {105000, GXE_BASE_STATE, [](auto c) { return GX_state_delete_range64(c, 0, 5); }},
      {105000, GXE_INVALID_STATE_ID, [](auto c) { return GX_state_delete_range64(c, 5, 4); }},
      {105000, GXE_SAME_STATE, [](auto c) { return GX_state_trim_tree64(c, 5, 5); }},
      {105000, GXE_SAME_STATE, [&](auto c) { return GX_state_merge64(c, 5, 5, state.state); }},
      {105000, GXE_BAD_STATEINFO, [](auto c) { return GX_state_get_info64(c, 0, nullptr); }},
      {90000, GXE_RELEASE_UNSUPPORTED,
       [&](auto c) { return GX_state_new_edit64(c, state.state, 0, state.state); }},
      {105000, GXE_INVALID_PARAMETER,
       [](auto c) { return GX_state_compress_tree_with_options(c, 2, u""); }},
      {105000, GXE_INVALID_PARAMETER,
       [](auto c) { return GX_state_compress_tree_with_options(c, 0, u"t"); }},
      {105000, GXE_INVALID_PARAMETER,
       [&](auto c) { return GX_state_tree_get_compress_info(c, 3, compression); }},
      {92007, GXE_RELEASE_UNSUPPORTED,
       [&](auto c) { return GX_state_tree_get_compress_info(c, 1, compression); }},
  };
  for (const auto& c : cases) {
    ScriptedConnection connection({}, {.server = c.release});
    // The pointer difference prints the index of the failing case, counted from 0.
    EXPECT_EQ(c.call(connection.handle()), c.status) << &c - cases;
  }
  GX_statecompressinfo_free(compression);
}

TEST(States, IdsHaveTheWidthThatTheServerKnows) {
  OwnState state;
  const GX_STATEINFO answer = sent_state();
  const auto record = by([&](CHANLSYS* c) { return CH_write_state(c, &answer); });
  {
    // Ids travel as int64_t here. The request for base info sends state 7 as -8, which is -7 - 1,
    // whereas GX_state_get_info64 sends a plain 7.
    ScriptedConnection connection({
        expects(Command::StateTrimTree, int64_t{0}, kBig),
        sends(0),
        expects(Command::StateGet, int64_t{-8}),
        sends(0, record),
        expects(Command::StateLock, int64_t{7}, 2),
        sends(GXE_STATE_IN_USE),
    });
    EXPECT_EQ(GX_state_trim_tree64(connection.handle(), 0, kBig), 0);
    EXPECT_EQ(GX_state_get_base_info64(connection.handle(), 7, state.state), 0);
    EXPECT_EQ(GX_state_lock64(connection.handle(), 7), GXE_STATE_IN_USE);
  }
  // A server at 90000 gets the same request with a plain 32-bit 7, neither widened nor negated.
  ScriptedConnection old({expects(Command::StateGet, 7), sends(GXE_STATE_NOT_FOUND)},
                         {.server = 90000});
  EXPECT_EQ(GX_state_get_base_info64(old.handle(), 7, state.state), GXE_STATE_NOT_FOUND);
}

TEST(States, AnAnswerWithoutItsTagIsALiveRecord) {
  // answer is only zeroed, not made by the create function, yet the getter must accept the record
  // read from it.
  GX_STATECOMPRESSINFO *info = nullptr, answer{};
  ASSERT_EQ(GX_statecompressinfo_create(&info), 0);
  answer.server_id = 7;
  ScriptedConnection connection({
      expects(Command::StateTreeGetCompressInfo, 1),
      sends(0, by([&](CHANLSYS* c) { return CH_write_statecompressinfo(c, &answer); })),
  });
  EXPECT_EQ(GX_state_tree_get_compress_info(connection.handle(), 1, info), 0);
  int64_t id = 0;
  EXPECT_EQ(GX_statecompressinfo_get_server_id(info, &id), 0);
  EXPECT_EQ(id, 7);
  GX_statecompressinfo_free(info);
}

// A record that a failed answer half filled would lose its lineage, or free that of the server.
TEST(States, ARecordKeepsItsLineageWhenTheAnswerIsCutOff) {
  const GX_STATEINFO first = sent_state(), second = sent_state(8);
  OwnState state;
  // The second answer posts the bare structure of state 8 and no lineage after it, so reading
  // fails midway.
  ScriptedConnection connection({
      expects(Command::StateGet, int64_t{7}),
      sends(0, by([&](CHANLSYS* c) { return CH_write_state(c, &first); })),
      expects(Command::StateGet, int64_t{8}),
      sends(0, by([&](CHANLSYS* c) { return c->end->post(second) ? 0 : -1; })),
  });
  EXPECT_EQ(GX_state_get_info64(connection.handle(), 7, state.state), 0);
  EXPECT_EQ(GX_state_get_info64(connection.handle(), 8, state.state), GXE_NETWORK_IO);
  int64_t parent = 0;
  // The failed read must leave id and lineage as the first answer set them, not a mix of 8 and the
  // old lineage.
  EXPECT_EQ(state.state->state_id, 7);
  EXPECT_EQ(GX_stateinfo_get_parent64(state.state, &parent), 0);
  EXPECT_EQ(parent, 5);
}

TEST(States, ListsAreWholeOrNotThere) {
  const GX_STATEINFO all[] = {sent_state(7), sent_state(8), sent_state(9)};
  const auto list = [&](int32_t count) {
    return by([&all, count](CHANLSYS* c) { return CH_write_state_list(c, all, count); });
  };
  // Plays the server's side of the request: it reads the clause that was sent, compares it and
  // frees it. A failed read is returned as it is, and a different text gives -1.
  const auto clause = [](const WChar* expected) {
    return by([expected](CHANLSYS* c) {
      WChar* text = nullptr;
      const int32_t status = CH_read_dynamic_string(c, &text);
      const bool is_same = view(text) == view(expected);
      std::free(text);
      return status ? status : is_same ? 0 : -1;
    });
  };
  // The last answer announces 3 records but carries only 2.
  ScriptedConnection connection({
      expects(Command::StateGetList, clause(u"state_id > 6")),
      sends(0, 3, list(3)),
      expects(Command::StateGetList, clause(nullptr)),
      sends(0, 0),
      expects(Command::StateGetList, clause(nullptr)),
      sends(0, 3, list(2)),
  });
  GX_STATEINFO** states = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_state_get_info_list(connection.handle(), "state_id > 6", &states, &count), 0);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(states[2]->state_id, 9);
  int64_t parent = 0;
  EXPECT_EQ(GX_stateinfo_get_parent64(states[2], &parent), 0);
  EXPECT_EQ(parent, 5);
  GX_state_free_info_list(count, states);

  // states and count still hold the freed list of 3, so the null and 0 checked below must come
  // from this call.
  EXPECT_EQ(GX_state_get_info_listW(connection.handle(), nullptr, &states, &count), 0);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(states, nullptr);
  EXPECT_EQ(GX_state_get_info_listW(connection.handle(), nullptr, &states, &count), GXE_NETWORK_IO);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(states, nullptr);
}

}  // namespace
}  // namespace kob
