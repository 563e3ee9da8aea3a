#include "platform/sqlite/versions.h"

#include <cstdlib>

#include "client/base/system/record_tags.h"
#include "client/protocol/lock_record.h"
#include "client/protocol/state_record.h"
#include "client/protocol/table_record.h"

namespace kob::sqlite {

template <>
void skip<DynamicText>(Session& s) {
  s.read_dynamic_text();
}

namespace {

template <class Record>
void skip_record(Session& s, int32_t (*read)(CHANLSYS*, Record*)) {
  Record record{};
  if (!s.is_lost()) s.check(read(s.channel(), &record));
  if constexpr (requires { record.lineage; }) std::free(record.lineage);
}

}  // namespace

template <>
void skip<GX_STATEINFO>(Session& s) {
  skip_record(s, CH_read_state);
}
template <>
void skip<GX_VERSIONINFO>(Session& s) {
  skip_record(s, CH_read_version);
}
template <>
void skip<GX_BRANCHINFO>(Session& s) {
  skip_record(s, CH_read_branch);
}
template <>
void skip<GX_ARCHIVEINFO>(Session& s) {
  skip_record(s, CH_read_archive);
}
template <>
void skip<GX_OBJECTLOCKINFO>(Session& s) {
  skip_record(s, CH_read_object_lock);
}
template <>
void skip<GX_MULTIBRANCHTABLE>(Session& s) {
  skip_record(s, CH_read_mbtable);
}

// -1 asks for the base state, too: negative ids are those of states whose base information is
// wanted, less one.
void get_state(Session& s) {
  const auto id = s.read<int64_t>();
  if (id != 0 && id != -1) return s.answer(GXE_STATE_NOT_FOUND);
  s.answer(GXE_SUCCESS);
  GX_STATEINFO state{};
  record::set_tag(&state);
  state.closing_time = 1;  // it is never open
  if (!s.is_lost()) s.check(CH_write_state(s.channel(), &state));
}

// There is nothing that the tree could do without.
void compress_states(Session& s) {
  constexpr int32_t kOneTable = 2;
  if (s.read<int32_t>() & kOneTable) s.read_text();
  s.answer(GXE_SUCCESS);
}

void post_to_branch(Session& s) {
  skip<GX_BRANCHINFO>(s);
  const auto count = s.read<int64_t>();
  if (count > 0) {  // and once more with the list
    const auto listed = s.read<int64_t>();
    for (int64_t i = 0; i < listed && !s.is_lost(); ++i) {
      GX_TABLE_ROWID row;
      s.check(CH_read_tablerowid(s.channel(), &row));
    }
  }
  s.read<double>();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void begin_archive_differences(Session& s) {
  const auto count = s.read<int32_t>();
  for (int32_t i = 0; i < count && !s.is_lost(); ++i) s.read_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

}  // namespace kob::sqlite
