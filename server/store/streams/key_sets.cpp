// Sets of keys, by which clients select rows: "id IN (SELECT number FROM kob_keys WHERE keyset_id =
// 7)". They are in a table that only this session sees, which its client fills like any other.
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

constexpr char16_t kName[] = u"kob_keys";

void create_key_table(Session& s) {
  s.answer(s.run("CREATE TEMP TABLE IF NOT EXISTS kob_keys (keyset_id int32 NOT NULL, number "
                 "int64, text varchar(255)); CREATE INDEX IF NOT EXISTS temp.kob_keys_by_set ON "
                 "kob_keys (keyset_id, number)"),
           kName);
}

void remove_key_table(Session& s) {
  const std::u16string table = told_name(read_table(s));
  s.answer(is_same_word(table, kName) ? s.run("DROP TABLE temp.kob_keys") : GXE_TABLE_NOT_FOUND);
}

void get_key_set(Session& s) {
  s.answer(GXE_SUCCESS, ++s.last_key_set);
}
void delete_key_set(Session& s) {
  const int64_t id = s.read<int32_t>();
  s.answer(change_catalogue(s, "DELETE FROM temp.kob_keys WHERE keyset_id = ?", id));
}

}  // namespace

const Commands kCommands = {
    {Command::KeysettableCreate, served<create_key_table>},
    {Command::KeysettableRemove, served<remove_key_table>},
    {Command::KeysettableGetKeysetID, served<get_key_set>},
    {Command::KeysettableDeleteKeyset, served<delete_key_set>},
};

}  // namespace kob::store
