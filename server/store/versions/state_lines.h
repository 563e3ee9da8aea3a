// Edit states, and which changes a stream sees by them.
//
// States form a tree. Each holds changes of tables with versions (versioned_tables.h), and shows
// the changes on its line: its own, and those of the states from which it grew. The base state, 0,
// is the root: the tables as they lie in the file. Ids only grow, so of two changes on one line the
// one with the greater state is the later.
#ifndef KOB_SERVER_STORE_VERSIONS_STATE_LINES_H_
#define KOB_SERVER_STORE_VERSIONS_STATE_LINES_H_

#include <array>
#include <string>
#include <unordered_set>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

struct VersionedTable;

// A state and all from which it grew, without the base, by their ids.
using Line = std::vector<int64_t>;
// GXE_STATE_NOT_FOUND for one that is not there.
int32_t find_line(Session& s, int64_t state, Line* line);
// The same for whoever needs no line.
int32_t check_state(Session& s, int64_t state);

// The lines of two states, or of one. Number 0 in SQL means the line of the first, 1 that of the
// second, 2 and 3 what only the first or only the second has.
class Lines {
 public:
  Lines() = default;
  Lines(Line here, Line there);
  bool has(int which, int64_t state) const;
  const Line& operator[](int which) const { return lines_[which & 3]; }

 private:
  std::array<Line, 4> lines_;
};

// Which rows a stream sees of tables with versions.
struct Seen {
  int64_t state = 0;        // 0 and less: the tables of the file
  int64_t other = -1;       // for differences
  int32_t differences = 0;  // their type, see stream_table.h
  double moment = 0;        // archived tables are read as of it
  bool operator==(const Seen&) const = default;
  bool is_file() const { return state <= 0 && !differences && !moment; }
};

// Which rows of a table were changed on the line that a stream reads. Few rows are looked up one by
// one; for a whole table it pays to have them all at hand.
class ChangedRows {
 public:
  ChangedRows(Session& s, int32_t stream, const VersionedTable& table);
  bool has(int64_t row);

 private:
  Session& session_;
  const std::string id_, from_;
  Statement one_;
  int64_t looked_up_ = 0;
  std::unordered_set<int64_t> all_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_STATE_LINES_H_
