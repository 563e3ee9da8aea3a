// The tables of a GeoPackage that name the others. Other programs find a table by them.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_GEOPACKAGE_NAMES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_GEOPACKAGE_NAMES_H_

#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// The tables that it has before one is renamed or dropped, or one of their columns is.
class GeoPackageNames {
 public:
  explicit GeoPackageNames(Session& s);
  // The entries and spatial indexes follow, or go.
  int32_t follow(Session& s) const;

 private:
  struct Table {
    std::u16string name;
    int64_t page;  // which stays when it gets another name
    std::vector<std::u16string> columns;
  };
  std::vector<Table> tables_;
};

// Has another program made the column for geometries in its own format?
bool has_foreign_geometries(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_GEOPACKAGE_NAMES_H_
