#include "server/store/tables/change_counts.h"

#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

void write(Session& s, uint32_t number) {
  s.pass(CH_write_ulong, number);
}

}  // namespace

// 0 for a table of the server's that is yet to come.
void tell_changes(Session& s, const TableName& table) {
  const std::u16string asked = told_name(table);
  const auto is_meant = [&](const char* name) { return is_same_word(asked, from_utf8(name)); };
  if (std::ranges::none_of(kCounted, is_meant)) return s.answer(GXE_TABLE_NOT_FOUND);
  std::vector<ChangeCount> counts;
  const int32_t status = read_counts(s, &counts);
  s.answer(status);
  if (status) return;
  const auto found = std::ranges::find_if(
      counts, [&](const ChangeCount& c) { return is_same_word(asked, c.table); });
  write(s, found == counts.end() ? 0 : found->changes);
}

void tell_all_changes(Session& s) {
  std::vector<ChangeCount> counts;
  const int32_t status = read_counts(s, &counts);
  s.answer(status, static_cast<int32_t>(counts.size()));
  for (const ChangeCount& count : counts) {
    if (status) return;
    s.write(count.table.c_str());
    write(s, count.changes);
  }
}

const Commands kCommands = {
    {Command::MVLTableGetTimestamp, served<tell_changes>},
    {Command::MVLTableGetTimestampList, served<tell_all_changes>},
};

}  // namespace kob::store
