// What streams are told of their rows, and what they ask for without a definition.
#include <unordered_map>

#include "base/protocol/coordref_record.h"
#include "base/protocol/metadata_record.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "own/tables/row_key.h"
#include "server/store/database/text_values.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/streams.h"
#include "server/store/streams/uuids.h"
#include "server/store/tables/indexes.h"
#include "server/store/versions/branches.h"

namespace kob::store {

void StreamSettings::reset(const Session& s) {
  sight.seen = {};
  see_branch_of_session(s, &sight.seen);
  filters.forget();
  log = 0;
  only_logs = buffered = false;
}

namespace {

void answer_whether(Session& s, bool is_possible) {
  s.answer(is_possible ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED);
}

}  // namespace

void set_state(Session& s) {
  Sight& sight = cursor_of(s).settings.sight;
  const auto state = s.read<int64_t>(), other = s.read<int64_t>();
  const auto differences = s.read<int32_t>();
  if (differences > kLastDifference) return answer_whether(s, false);
  const Seen before = sight.seen;
  sight.seen.state = state;
  sight.seen.other = other;
  sight.seen.differences = differences;
  const int32_t status = sight.look(s);
  if (status) sight.seen = before;
  s.answer(status);
}

namespace {

// The default branch as of a moment, or a named one, perhaps only where it differs from that.
int32_t choose_branch(Session& s, int32_t id, double from, double to, int32_t type, Seen* seen) {
  if (type > kLastDifference) return GXE_DBMS_UNSUPPORTED;
  if (!id && type) return GXE_SAME_BRANCH;
  seen->has_own_branch = true;
  seen->branch = id;
  seen->branch_differences = type;
  seen->moment = id ? 0 : to ? to : from;
  seen->ancestor = seen->until = 0;
  if (!id) return GXE_SUCCESS;
  Branch branch;
  if (int32_t status = find_branch(s, id, &branch)) return status;
  seen->ancestor = from ? from : branch.info.ancestor_moment;
  seen->until = to;
  return GXE_SUCCESS;
}

}  // namespace

void set_branch_moment(Session& s) {
  Sight& sight = cursor_of(s).settings.sight;
  const auto branch = s.read<int32_t>();
  const Argument<GivenMoment> from(s), to(s);
  const auto type = s.read<int32_t>();
  const Seen before = sight.seen;
  // Of the default branch and of archives one asks what was there after a change.
  const auto day = branch ? &GivenMoment::day : &GivenMoment::nearest;
  int32_t status = choose_branch(s, branch, from.get().*day, to.get().*day, type, &sight.seen);
  if (!status) status = sight.look(s);
  if (status) sight.seen = before;
  s.answer(status);
}

// All shapes of a column are in one reference.
void set_srid_filter(Session& s) {
  cursor_of(s);
  answer_whether(s, s.read<int32_t>() == -1);
}

namespace {

// The reference of a layer has its system only as a text while nobody has needed more of it.
bool is_reference_of(const GX_COORDREF* stored, const GX_COORDREF* wanted) {
  GX_COORDREF* made = nullptr;
  if (!stored || TqCoordRefCreate(&made)) return false;
  const std::unique_ptr<GX_COORDREF, decltype(&TqCoordRefFree)> whole(made, TqCoordRefFree);
  if (TqCoordRefDuplicate(stored, made)) return false;
  if (!made->coordsys && stored->description)
    if (TqCoordRefSetByDescription(made, stored->description)) return false;
  return TqCoordRefIsEqualEx(wanted, made, 0);
}

}  // namespace

// Shapes are stored in the reference of their layer, and only there.
void set_column_coordref(Session& s) {
  const Cursor& cursor = cursor_of(s);
  const GX_COORDREF* stored = cursor.coordref_of(s.read<int16_t>());
  GX_COORDREF* wanted = nullptr;
  s.check(TqCoordRefCreate(&wanted));
  const std::unique_ptr<GX_COORDREF, decltype(&TqCoordRefFree)> owner(wanted, TqCoordRefFree);
  s.pass(CH_read_coordref, wanted);
  const bool is_same = is_reference_of(stored, wanted);
  s.answer(is_same ? GXE_SUCCESS : GXE_INCOMPATIBLE_COORDREFS);
}

void refuse_dimensions(Session& s) {
  cursor_of(s);
  s.read<int16_t>();
  s.read<int32_t>();
  answer_whether(s, false);
}

void refuse_predefined_query(Session& s) {
  cursor_of(s);
  for (int32_t left = s.read<int32_t>(); left > 0; --left) s.read_text();
  s.read<int32_t>();
  answer_whether(s, false);
}

// --- Rows by UUID ---

namespace {

struct UuidSearch {
  explicit UuidSearch(Session& s)
      : table(read_table(s)),
        column(read_column(s, table)),
        uuids(held_uuids(s, table, column, s.read<Uuids>())) {}

  std::u16string table, column;
  std::vector<std::u16string> uuids;
};

// An index knows texts only as they are. Who writes a UUID in letters of both cases must ask so.
// The column may also be one of UUIDs, for which SQL has no letters: so they are changed here.
int32_t ask_for_each(Session& s, const UuidSearch& search, const std::string& key,
                     const std::string& rows, std::vector<int64_t>* ids) {
  const std::string is = quoted(search.column) + " = ";
  Statement row = s.database.prepare("SELECT min(" + key + ") FROM " + rows + " WHERE " + is +
                                     "?1 OR " + is + "?2 OR " + is + "?3");
  for (const std::u16string_view uuid : search.uuids) {
    if (uuid.empty()) {
      ids->push_back(0);
      continue;
    }
    row.bind(1, uuid).bind(2, in_capitals(uuid)).bind(3, in_letters(uuid, u'A', u'a'));
    if (!row.step()) return s.dbms_error();
    ids->push_back(row.number(0));
    row.reset();
  }
  return GXE_SUCCESS;
}

// Once through the table, however many UUIDs there are.
int32_t look_through(Session& s, const UuidSearch& search, const std::string& key,
                     const std::string& rows, std::vector<int64_t>* ids) {
  std::unordered_map<std::u16string, int64_t> wanted;
  for (const std::u16string_view uuid : search.uuids)
    if (!uuid.empty()) wanted.emplace(in_capitals(uuid), 0);  // what is none would find NULL
  Statement row =
      s.database.prepare("SELECT " + key + ", " + quoted(search.column) + " FROM " + rows);
  while (row.step()) {
    const auto found = wanted.find(in_capitals(row.text(1)));
    if (found != wanted.end() && !found->second) found->second = row.number(0);
  }
  if (!row.is_done()) return s.dbms_error();
  for (const std::u16string_view uuid : search.uuids) ids->push_back(wanted[in_capitals(uuid)]);
  return GXE_SUCCESS;
}

// 0 for a UUID that no row has.
int32_t find_rows(Session& s, Cursor& cursor, const UuidSearch& search, std::vector<int64_t>* ids) {
  if (int32_t status = cursor.settings.sight.look(s)) return status;
  std::string key;
  if (int32_t status = find_row_key(s, search.table, &key)) return status;
  const std::string rows = rows_seen(s, cursor.settings.sight, search.table);
  constexpr size_t kFew = 8;  // for which looking through the table each time takes no longer
  return search.uuids.size() < kFew || finds_texts_by_index(s, search.table, search.column)
             ? ask_for_each(s, search, key, rows, ids)
             : look_through(s, search, key, rows, ids);
}

}  // namespace

void list_rows_by_uuid(Session& s) {
  Cursor& cursor = cursor_of(s);
  const UuidSearch search(s);
  std::vector<int64_t> ids;
  const int32_t status = find_rows(s, cursor, search, &ids);
  s.answer(status);
  if (!status) s.pass(CH_write_fid_array, ids.data(), static_cast<int64_t>(ids.size()));
}

// The log gets the rows, and the client a bit for each UUID that none has.
void log_rows_by_uuid(Session& s) {
  Cursor& cursor = cursor_of(s);
  const UuidSearch search(s);
  std::vector<int64_t> ids;
  GX_LOGINFO log{};
  int32_t status = find_rows(s, cursor, search, &ids);
  if (!status) status = log_rows(s, search.table, ids, &log);
  s.answer(status);
  if (status) return;
  s.pass(CH_write_logfile, &log);
  std::vector<uint32_t> missing((ids.size() + 31) / 32);
  for (size_t i = 0; i < ids.size(); ++i)
    if (!ids[i]) missing[i / 32] |= 1u << (i % 32);
  for (const uint32_t word : missing) s.pass(CH_write_ulong, word);
}

const Commands kCommands = {
    {Command::StreamSetState, served<set_state>},
    {Command::StreamSetBranchMoment, served<set_branch_moment>},
    {Command::SetSridFilter, served<set_srid_filter>},
    {Command::StreamSetCoordref, served<set_column_coordref>},
    {Command::StreamSetShpDims, served<refuse_dimensions>},
    {Command::SetInvalidShapeMode, allow<int32_t, int32_t>},  // faulty shapes always come
    {Command::QueryUsingPredefined, served<refuse_predefined_query>},
    {Command::QueryRowidByUuid, served<log_rows_by_uuid>},
    {Command::QueryRowidByUuidArray, served<list_rows_by_uuid>},
};

}  // namespace kob::store
