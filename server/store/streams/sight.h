// Which rows a stream sees of tables with versions, branches and archives.
#ifndef KOB_SERVER_STORE_STREAMS_SIGHT_H_
#define KOB_SERVER_STORE_STREAMS_SIGHT_H_

#include <string>
#include <utility>

#include "server/store/versions/state_lines.h"
#include "server/store/versions/versions_of_tables.h"

namespace kob::store {

class Sight {
 public:
  explicit Sight(int32_t stream = 0) : stream(stream) {}
  Sight(const Sight&) = delete;

  // Reads what there is by now of the state or the branch, for SQL that asks for its lines.
  // GXE_STATE_NOT_FOUND when it has gone.
  int32_t look(Session& s);
  // ... since this session has changed the tree of states? Others may have done so all the same.
  bool has_looked(const Session& s) const { return looked_at_stamp_ == s.states.stamp; }

  const int32_t stream;  // by which SQL knows the lines, see KnownStates
  Seen seen;             // it counts from the next definition on
  // How SQL reads the rows of the table that was asked for last (OtherRows). To write it takes as
  // long as to read a row by its id.
  mutable std::pair<VersionedPtr, std::string> sql_of_rows;

 private:
  Seen looked_at_;  // when the lines were read, and what the store was then
  int64_t looked_at_version_ = -1, looked_at_stamp_ = -1;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_SIGHT_H_
