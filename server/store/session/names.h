// Names of tables and columns, as clients send them and as the store has them.
//
// Within the server a table goes by its bare name. A command reads it by read_table(), and takes
// that of a record through table_name(); SQL gets it by quoted_table(), always. So no name can
// become a piece of SQL, and each hits its own table alone.
#ifndef KOB_SERVER_STORE_SESSION_NAMES_H_
#define KOB_SERVER_STORE_SESSION_NAMES_H_

#include <optional>

#include "server/store/session/session.h"

namespace kob::store {

// Quotes around a name go when each one within is doubled, else they belong to it. `main.` before
// it says where every table is. Other dots are letters of the name.
std::u16string table_name(std::u16string_view given);
std::u16string read_table(Session& s);
// A table that is the argument of a command.
struct TableName : std::u16string {};
template <>
inline TableName Session::read<TableName>() {
  return {read_table(*this)};
}
// A column that is the argument of a command, behind its table.
struct ColumnName {
  std::u16string table, column;
};
template <>
ColumnName Session::read<ColumnName>();
// Within Session::whole(), for who changes a table or its rows by what is known of it: from now on
// the name means the same table until the transaction ends, and nobody else changes that. What is
// known of it is looked at anew.
void keep_table(Session& s, std::u16string_view table);
// What clients are told, so that table_name() gives the table again.
std::u16string told_name(std::u16string_view table);
// What `read` makes of entries that nobody has found by the names of their tables: in telling these
// it may find that some are former ones. Then all entries get the present names, and it reads
// again.
template <class Read>
auto with_present_names(Session& s, Read&& read) {
  const int64_t names = s.names_stamp;
  auto found = read();
  if (s.names_stamp != names) found = read();
  return found;
}

// The text without its quotes, unless they are a part of it.
std::u16string without_quotes(std::u16string_view text);
// What SQL takes a name for that is no table: in quotes it is meant to the letter.
std::u16string letters_of_name(std::u16string_view given);
std::u16string folded_name(std::u16string_view given);  // ... without quotes, which some fold

// A text as a value of SQL.
std::string as_value(std::u16string_view text);

// For commands that make, change, empty, rename or drop tables: what the server keeps for itself is
// not there for them, and nobody can take such a name.
int32_t check_users_table(Session& s, std::u16string_view table);
int32_t check_new_table(std::u16string_view table);
// The same for the letters of a new column, or of an index, for which a name that is too long has a
// status of its own.
int32_t check_new_part(std::u16string_view letters, int32_t too_long = GXE_INVALID_PARAMETER);
bool is_new_part(std::u16string_view letters);  // ... for who can do without it
// GXE_INVALID_PARAMETER, since names that begin so are the server's own.
int32_t refuse_own_name(std::u16string_view beginning);
// GXE_TABLE_NOT_FOUND, with the name that was looked for.
int32_t refuse_missing(Session& s, std::u16string_view table);
// Half a character can't be stored: a name with one would become an empty one.
int32_t check_text(std::u16string_view name);
// GXE_INVALID_PARAMETER for a thing that would have no name at all.
int32_t check_new_name(std::u16string_view name);

// The column that is meant, as the table has it: by its name as it stands, in quotes, or as
// `table.column`. One that has these very letters comes before those with other capitals.
std::optional<std::u16string> find_column(Session& s, std::u16string_view table,
                                          std::u16string_view given);
// What stands behind the table, when it is this one.
std::u16string_view without_table(std::u16string_view table, std::u16string_view given);
// The name of a column that is to be made, without quotes and table.
std::u16string new_column_name(std::u16string_view table, std::u16string_view given);
// For commands that take no expressions: the column that is there, or as it would be made. What
// would be made of it never is the name of another column (as_missing).
std::u16string column_name(Session& s, std::u16string_view table, std::u16string_view given);
std::u16string read_column(Session& s, std::u16string_view table);
// For commands that change a column of a user's table: the one that is there, or why none is.
int32_t find_changed_column(Session& s, std::u16string_view table, std::u16string_view given,
                            std::u16string* column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_NAMES_H_
