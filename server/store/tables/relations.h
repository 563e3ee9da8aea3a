// Tables and views themselves, without what the server keeps of them.
#ifndef KOB_SERVER_STORE_TABLES_RELATIONS_H_
#define KOB_SERVER_STORE_TABLES_RELATIONS_H_

#include <optional>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// A table or a view, as the database has it.
struct Relation {
  std::u16string name;
  bool is_view = false, is_materialized = false;
  bool is_foreign = false;     // its rows lie on another server
  const char* kind = "TABLE";  // what SQL calls it

  // Others give its rows their ids, and have the indexes.
  bool shows_others() const { return is_view || is_foreign; }
};
std::optional<Relation> find_relation(Session& s, std::u16string_view name);
// Is there anything of this name?
bool exists(Session& s, std::u16string_view table);
// A mask of GX_SELECT_PRIVILEGE and its like; 0 for a table that is not there.
int32_t permissions_on(Session& s, std::u16string_view table);
// Asked before each change of rows, so the answer is remembered.
bool may_read(Session& s, std::u16string_view table);
// May new rows have a value of the user's in this column? He may have a right on others alone.
bool may_fill(Session& s, std::u16string_view table, std::u16string_view column);
// The tables of users, in the order of their names, on which this one has one of the privileges.
// Views are there by the right to read them alone.
std::vector<std::u16string> list_relations(Session& s, int32_t privileges);

// Takes all rows away, and what the spatial indexes have of them.
int32_t empty_table(Session& s, std::u16string_view table);
int32_t rename_relation(Session& s, const std::u16string& from, const std::u16string& to);

// What a view shows, as SQL; nothing for a table.
std::optional<std::string> query_of_relation(Session& s, std::u16string_view view);
// The view whose definition has this comment, or nothing.
std::u16string find_marked_view(Session& s, const std::string& comment);
// Gives a view another query, which has further columns behind those of the present one. What
// others have on the view stays.
int32_t replace_view(Session& s, std::u16string_view view, const std::string& query);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_RELATIONS_H_
