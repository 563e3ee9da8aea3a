// What a session knows of the tree of states (state_lines.h).
#ifndef KOB_SERVER_STORE_VERSIONS_KNOWN_STATES_H_
#define KOB_SERVER_STORE_VERSIONS_KNOWN_STATES_H_

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

namespace kob::store {

class Lines;

// A line of the tree, see find_line(), by the version of the file and KnownStates::stamp.
struct KnownLine {
  int64_t version = -1, stamp = -1;
  std::vector<int64_t> ids;
};

// What tidying the tree did last.
struct TreeCompression {
  int64_t begin = 0, states_before = 0, end = 0, states_after = 0;
  bool has_failed = false;
};

struct KnownStates {
  void forget_undone() { ++stamp; }
  void forget_stream(int32_t id) { lines.erase(id); }
  void forget_client() { last_compression = {}; }

  // What streams see of tables with versions, by stream.
  std::unordered_map<int32_t, std::shared_ptr<const Lines>> lines;
  int64_t stamp = 0;  // another one whenever this session has changed the tree
  KnownLine line;
  TreeCompression last_compression;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_KNOWN_STATES_H_
