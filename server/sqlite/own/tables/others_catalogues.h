// The tables in which GeoPackages and SpatiaLite name all others. Their programs find a table by
// them.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_OTHERS_CATALOGUES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_OTHERS_CATALOGUES_H_

#include <string>
#include <string_view>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// What they name before a table is renamed or dropped, or one of its columns is.
class OthersNames {
 public:
  explicit OthersNames(Session& s);
  // The entries, spatial indexes and triggers follow, or go.
  int32_t follow(Session& s) const;

 private:
  struct Table {
    std::u16string name;
    int64_t page;  // which stays when it gets another name; 0 for a view, which gets none
    std::vector<std::u16string> columns;
  };
  std::vector<Table> tables_;
};

// Does a file belong to a GeoPackage or to SpatiaLite? It is named as SQL names it: "main".
bool is_file_of_others(Session& s, std::string_view schema);
// Do they name the table?
bool is_named_by_others(Session& s, std::u16string_view table);
// A new column's type and what stands behind it, as their programs know it. These leave out columns
// with our own words, and take "geometry" for a second one of theirs, which no table can have.
// Where no word of theirs has the same meaning here, as for dates, it stays as it is.
std::string in_words_of_others(Session& s, std::u16string_view table,
                               const std::string& declaration);
// Has another program made the column for geometries in its own format?
bool has_foreign_geometries(Session& s, std::u16string_view table, std::u16string_view column);
// The triggers that another program has for such a column would keep it from being dropped.
int32_t drop_geometry_triggers(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_OTHERS_CATALOGUES_H_
