// What others may have added to the server's own tables.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_STRANGE_PARTS_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_STRANGE_PARTS_H_

#include <cstdint>

namespace kob::store {

class Session;

// The server asks and changes its own tables at every opening. What else computes there, a view in
// the place of a table, say, or a trigger, runs whatever its maker wants, for as long as he wants.
// So a file with such a part is refused.
int32_t refuse_strange_parts(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_STRANGE_PARTS_H_
