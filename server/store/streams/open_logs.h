// The log files that a client has open.
#ifndef KOB_SERVER_STORE_STREAMS_OPEN_LOGS_H_
#define KOB_SERVER_STORE_STREAMS_OPEN_LOGS_H_

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace kob::store {

struct OpenLog {
  int64_t id = 0;
  bool is_read_only = false;
  int64_t place = 0;                  // of the id that was read last
  std::vector<std::u16string> uuids;  // that the client reads
};

struct OpenLogs {
  void forget_undone() { are_in_doubt = !open.empty(); }
  void forget_client() { open.clear(); }

  std::unordered_map<int32_t, OpenLog> open;  // by the handles that he has
  bool are_in_doubt = false;                  // some may have been made in what was undone
  int32_t last_handle = 0;                    // none comes again, since streams may still have it
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_OPEN_LOGS_H_
