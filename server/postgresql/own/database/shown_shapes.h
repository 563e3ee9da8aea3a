// The shapes that a query computes have no column of a table from which their reference would follow.
// So the server writes it behind its own queries.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_SHOWN_SHAPES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_SHOWN_SHAPES_H_

#include <string>
#include <string_view>

namespace kob::store {

inline constexpr std::string_view kShapesOf = " /*kob shapes of ", kShapesEnd = "*/";

// They are such as the column `shape` of this table has.
inline std::string shapes_are_of(const std::string& table) {
  return std::string(kShapesOf) + table + std::string(kShapesEnd);
}
// That table, or nothing.
inline std::string_view table_of_shapes(std::string_view sql) {
  const size_t place = sql.rfind(kShapesOf);
  if (place == sql.npos) return {};
  sql.remove_prefix(place + kShapesOf.size());
  return sql.substr(0, sql.find(kShapesEnd));
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_SHOWN_SHAPES_H_
