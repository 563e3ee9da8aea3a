// The commands on whole tables.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_H_

#include <optional>

#include "server/store/session/session.h"

namespace kob::store {

// What the engine's own tables say of a table that has gone or that has another name.
int32_t forget_what_is_known(Session& s, std::u16string_view table);
int32_t rename_what_is_known(Session& s, std::u16string_view from, std::u16string_view to);
// Only their entries, of whatever table: another program has dropped or renamed it.
int32_t forget_entries(Session& s, std::u16string_view table);
int32_t rename_entries(Session& s, std::u16string_view from, std::u16string_view to);

// A table or a view, as the database has it.
struct Relation {
  std::u16string name;
  bool is_view = false;
};
std::optional<Relation> find_relation(Session& s, std::u16string_view name);
// Is there anything of this name?
bool exists(Session& s, std::u16string_view table);
// A mask of GX_SELECT_PRIVILEGE and its like; 0 for a table that is not there.
int32_t permissions_on(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_H_
