// The indexes of tables. Those that the server has for itself, by names with "kob_", are none of
// them.
#ifndef KOB_SERVER_STORE_TABLES_INDEXES_H_
#define KOB_SERVER_STORE_TABLES_INDEXES_H_

#include <functional>
#include <optional>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

struct Index {
  std::u16string name;
  bool unique;
  std::vector<std::u16string> columns;
  std::vector<int32_t> ascending;
};

std::vector<Index> indexes_of(Session& s, std::u16string_view table);
// Is the name taken for a new index of the table?
bool has_index(Session& s, std::u16string_view table, std::u16string_view index);
// An index with its table, both by the names that the server has for them (own/database/dialect.h).
struct NamedIndex {
  std::u16string table, name;
};
// The index that is meant: one with these very letters comes before those with other capitals.
// Without a table: on whichever it is.
std::optional<NamedIndex> find_index(Session& s, std::u16string_view table,
                                     std::u16string_view given);
// Is it a CREATE INDEX of an application's own? Where the table has versions or branches the index
// is on both tables, as every other.
bool makes_index(std::string_view sql);
int32_t run_create_index(Session& s, std::string_view sql, const std::function<int32_t()>& run);
int32_t remake_indexes(Session& s, std::u16string_view table);
// Runs what makes indexes anew: alone, or where the database can do it, beside all who use them.
int32_t run_remaking(Session& s, const std::function<int32_t()>& work);

// The names of those that allow no two equal values, as a list for people. Another program has
// made them where a table has versions.
std::u16string unique_indexes(Session& s, std::u16string_view table);
// Does an index find the rows with a text in this column?
bool finds_texts_by_index(Session& s, std::u16string_view table, std::u16string_view column);
// Counts anew by what the database plans its queries: for one index, or for all of the table.
int32_t analyze(Session& s, std::u16string_view table, std::u16string_view index);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_INDEXES_H_
