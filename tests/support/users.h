// What several users of a store do, each with a connection of his own.
#ifndef KOB_TESTS_SUPPORT_USERS_H_
#define KOB_TESTS_SUPPORT_USERS_H_

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "kob.h"
#include "kob/branch.h"
#include "kob/table_branches.h"

namespace kob::test {

// --- Versions -----------------------------------------------------------------------------------

inline int32_t state_of(GX_CONNECTION* handle, const std::string& version, int64_t* state) {
  // If the version can't be read, the second call is skipped and *state keeps what the caller had
  // in it.
  GX_VERSIONINFO* info = nullptr;
  GX_versioninfo_create(&info);
  int32_t status = GX_version_get_info(handle, version.c_str(), info);
  if (!status) status = GX_versioninfo_get_state_id64(info, state);
  GX_versioninfo_free(info);
  return status;
}
inline int32_t move(GX_CONNECTION* handle, const std::string& version, int64_t state) {
  GX_VERSIONINFO* info = nullptr;
  GX_versioninfo_create(&info);
  // The record is read anew right before the change, so the caller needs only the version's name.
  int32_t status = GX_version_get_info(handle, version.c_str(), info);
  if (!status) status = GX_version_change_state64(handle, info, state);
  GX_versioninfo_free(info);
  return status;
}
// Where DEFAULT is.
inline int32_t make_version(GX_CONNECTION* handle, const char* name, int32_t access) {
  GX_VERSIONINFO* info = nullptr;
  GX_versioninfo_create(&info);
  int64_t state = 0;
  int32_t status = state_of(handle, "DEFAULT", &state);
  GX_versioninfo_set_name(info, name);
  GX_versioninfo_set_state_id64(info, state);
  GX_versioninfo_set_access(info, access);
  // Skipped if DEFAULT's state couldn't be read, as `state` would then not be one to start from.
  // The same record is the request and takes the answer.
  if (!status) status = GX_version_create(handle, info, 0, info);
  GX_versioninfo_free(info);
  return status;
}
// A row in a new state, to which the version moves.
inline int32_t edit(GX_CONNECTION* handle, const std::string& table,
                    const std::string& version = "DEFAULT", const char* name = "Thun") {
  // Runs as a chain in which each step needs the one before: find the version's state, open a new
  // state from it, insert the row there, close the state, move the version. The first failure
  // skips the steps after it, while the three records are still freed. As the move comes last, a
  // failure before it leaves the version where it was.
  GX_STATEINFO* state = nullptr;
  GX_STREAM* stream = nullptr;
  GX_stateinfo_create(&state);
  GX_stream_create(handle, &stream);
  const char* columns[] = {"name"};
  // Holds two ids in turn: first the state the version is at, then the new one. If the version is
  // at 5 and the new state is 6, the stream, the close and the move all get 6.
  int64_t id = 0;
  int32_t status = state_of(handle, version, &id);
  if (!status) status = GX_state_new_edit64(handle, state, id, state);
  if (!status) status = GX_stateinfo_get_id64(state, &id);
  if (!status) status = GX_stream_set_state64(stream, id, -1, 0);
  if (!status) status = GX_stream_insert_table(stream, table.c_str(), 1, columns);
  if (!status) status = GX_stream_set_string(stream, 1, name);
  if (!status) status = GX_stream_execute(stream);
  // Freed whatever the status is, and before the state is closed, so that no stream of this
  // function still works in it.
  GX_stream_free(stream);
  if (!status) status = GX_state_close64(handle, id);
  if (!status) status = move(handle, version, id);
  GX_stateinfo_free(state);
  return status;
}

// --- Branches -----------------------------------------------------------------------------------

inline int32_t make_branch(GX_CONNECTION* handle, const WChar* name, int32_t* id) {
  GX_BRANCHINFO* branch = nullptr;
  GX_branchinfo_create(&branch);
  GX_branchinfo_set_name(branch, name);
  // The answer goes into the same record, from which the new id is then read. *id is left alone if
  // the creation fails.
  int32_t status = GX_branch_create(handle, branch, branch);
  if (!status) status = GX_branchinfo_get_id(branch, id);
  GX_branchinfo_free(branch);
  return status;
}
// The client edits this branch from now on, and reads it.
inline int32_t work_in(GX_CONNECTION* user, int32_t branch) {
  GX_BRANCHSESSION* session = nullptr;
  EXPECT_EQ(GX_branchsession_create(&session), 0);
  EXPECT_EQ(GX_branchsession_set_branch_id(session, branch), 0);
  EXPECT_EQ(GX_branchsession_set_editing(session, 1), 0);
  // Only this status is returned, so a test can look for a refusal; the steps before it are plain
  // expectations.
  const int32_t status = GX_connection_set_branch_session_info(user, session);
  GX_branchsession_free(session);
  return status;
}
inline int32_t rename_in_branch(GX_CONNECTION* user, const std::string& table, const WChar* set) {
  // Widens byte by byte, which is right only for table names in ASCII.
  const std::u16string name(table.begin(), table.end());
  return GX_table_update_branch_by_set(user, name.c_str(), set, nullptr, 0, 0, 0);
}

// --- Rows ---------------------------------------------------------------------------------------

// The names of all rows, in their order: at a state, or as the session of the connection has them.
inline std::string names_in(GX_CONNECTION* handle, const std::string& table, int64_t state = -1) {
  GX_STREAM* stream = nullptr;
  GX_stream_create(handle, &stream);
  // Both arrays only point to their texts, so `table` must stay alive while the query is built.
  const char *columns[] = {"name"}, *tables[] = {table.c_str()};
  GX_SQL_CONSTRUCT_A construct{};
  construct.num_tables = 1;
  construct.tables = const_cast<char**>(tables);
  // Any negative state leaves the stream without one of its own; 0 is passed on as a state.
  int32_t status = state < 0 ? GXE_SUCCESS : GX_stream_set_state64(stream, state, -1, 0);
  if (!status) status = GX_stream_query(stream, 1, columns, &construct);
  if (!status) status = GX_stream_execute(stream);
  // Sorts the names, so the order of the rows doesn't matter, and keeps equal ones: Thun, Bern,
  // Thun give "Bern Thun Thun".
  std::multiset<std::string> names;
  // An earlier failure skips the loop and keeps its status. Otherwise the loop ends at the first
  // fetch that doesn't give 0.
  while (!status && !(status = GX_stream_fetch(stream))) {
    // Emptied for each row, so that a name that isn't written can't repeat the one before.
    char name[200] = "";
    GX_stream_get_string(stream, 1, name);
    names.insert(name);
  }
  GX_stream_free(stream);
  // The end of the rows is the one good way out of the loop. Any other status becomes the result
  // as text, so a comparison with the expected names fails and shows it; a table without rows
  // gives an empty text.
  if (status != GXE_STREAM_FINISHED) return "status " + std::to_string(status);
  std::string all;
  for (const std::string& name : names) all += (all.empty() ? "" : " ") + name;
  return all;
}
inline std::string names_in_version(GX_CONNECTION* handle, const std::string& table,
                                    const std::string& version) {
  int64_t state = 0;
  const int32_t status = state_of(handle, version, &state);
  // A version that can't be read gives the same kind of text as a failed query, and no rows are
  // read.
  return status ? "status " + std::to_string(status) : names_in(handle, table, state);
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_USERS_H_
