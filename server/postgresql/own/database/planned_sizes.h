// PostgreSQL keeps the plan of a statement until it hears of new statistics, a minute after a
// change or later. One for a table that was empty goes through all of it for each row of another
// table. So a statement that joins the rows of a table with its edits says for what sizes it was
// prepared, and fails for others before it has begun. Then it is prepared anew.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_PLANNED_SIZES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_PLANNED_SIZES_H_

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "own/database/failure.h"

namespace kob::store {

class PlannedSizes {
 public:
  // In bytes, of a table and of what lies beside it. A plan serves until one of them is four times
  // as large, or a quarter.
  struct Sizes {
    int64_t rows = 0, edits = 0;
  };
  bool knows(int32_t registration) const { return sizes_.contains(registration); }
  void note(int32_t registration, Sizes sizes) { sizes_[registration] = sizes; }

  // The condition in a statement. `rows` and `edits` are the tables, as SQL calls them.
  std::string condition(int32_t registration, const std::string& rows,
                        const std::string& edits) const;
  // Has a statement failed for it? Then `sql` gets the present sizes.
  bool follow(const Failure& failure, std::string* sql);

 private:
  std::map<int32_t, Sizes> sizes_;  // by registration
};

// How large a table is, as SQL asks for it.
std::string size_sql(const std::string& table);
// The function of the store by which statements look at that.
std::string planned_sizes_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_PLANNED_SIZES_H_
