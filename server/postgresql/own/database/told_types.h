// The types of markers that PostgreSQL is told.
//
// It finds them by what stands around a marker, and that is right where a column does: "id = ?" has
// the type of `id`, so that an index helps whatever kind of number is bound. But it takes
// "pop > ? * 2" for whole numbers, and "? < ?" for texts, of which '9' is greater than '10'. So it
// is told what a client has bound, unless the marker is alone on its side of a comparison.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_TOLD_TYPES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_TOLD_TYPES_H_

#include <postgres_ext.h>

#include <string_view>
#include <vector>

#include "own/database/failure.h"
#include "own/database/values.h"
#include "server/store/database/marker_types.h"

namespace kob::store {

constexpr Oid kInt16 = 21, kInt32 = 23, kInt64 = 20, kFloat32 = 700, kFloat64 = 701, kText = 25;

// What PostgreSQL calls them, by the numbers that the markers have in its text: `present` is as in
// OwnSql. 0 for texts, which it takes as it needs them.
std::vector<Oid> types_of_bound(const MarkerTypes& bound, const std::vector<int>& present);

// Without the types of fractions and moments that are compared with something as they are.
std::vector<Oid> without_compared(std::vector<Oid> types, std::string_view sql);

// How each marker is compared, by its number.
std::vector<Compared> comparisons(std::string_view sql, size_t num_markers);

// Is a statement refused for the types of its markers?
bool is_about_types(const Failure& failure);
// The marker of which PostgreSQL could not find out the type, or 0.
size_t undetermined_marker(const Failure& failure);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_TOLD_TYPES_H_
