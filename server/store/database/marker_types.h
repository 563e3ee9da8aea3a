// What a client binds to the markers of his statement.
#ifndef KOB_SERVER_STORE_DATABASE_MARKER_TYPES_H_
#define KOB_SERVER_STORE_DATABASE_MARKER_TYPES_H_

#include <cstdint>
#include <vector>

namespace kob::store {

// By their place: GX_INT32_TYPE and its like, or 0 where nobody knows it. Without any, a statement
// is the server's own, or one of which the client tells the types when he runs it.
using MarkerTypes = std::vector<int32_t>;

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_MARKER_TYPES_H_
