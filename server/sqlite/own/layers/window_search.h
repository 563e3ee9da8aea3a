// The rows of a layer whose envelopes meet that of a stream's spatial filter, as a table for SQL:
//
//   SELECT id, is_inside FROM kob_index_3_found(stream, filter, is_small)
//
// It reads the leaves of the R-tree (index_leaves.h), and says of a row whether it is inside the
// window, so that its shape needs no look. The shapes of all others do: the tree has their
// envelopes rounded outwards, and SQLite may also ask for a row by its id, which comes unseen.
//
// Whether SQLite begins with the window or with another condition of the query must not be left to
// its guesses: a small window has few rows however large the table is, and a value of an index may
// be that of half of them. So the one who asks tells it.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_WINDOW_SEARCH_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_WINDOW_SEARCH_H_

#include <cstdint>
#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// Before a statement of the session names the table. Its name begins with that of the index, so
// that a result is known to read it (Results). An index is that of a layer, by its id, or below 0
// that of its changes in a table with versions.
void add_window_search(Session& s, int32_t index);
std::string window_search(int32_t index, int32_t stream, size_t filter, bool is_small);
// Does the window of the filter meet only few leaves of the index? False without an index.
bool is_small_window(Session& s, int32_t layer, int32_t stream, size_t filter);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_WINDOW_SEARCH_H_
