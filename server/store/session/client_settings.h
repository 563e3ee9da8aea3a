// What a client has set for his connection, and what became of his transactions.
#ifndef KOB_SERVER_STORE_SESSION_CLIENT_SETTINGS_H_
#define KOB_SERVER_STORE_SESSION_CLIENT_SETTINGS_H_

#include <cstdint>

namespace kob::store {

struct ClientSettings {
  void forget_client() { *this = {}; }

  int32_t autocommit = 0;  // after so many changed rows the server commits by itself
  int32_t stream_spec[10] = {0, 0, 0, 0, 0, 0, 0, 0, 16, 0};
};

struct ClientTransaction {
  void forget_client() { *this = {}; }

  int64_t changed_rows = 0;  // since the last commit
  int32_t lost_commit = 0;   // until the client begins anew or rolls back
  bool has_undone = false;   // the last rollback anything
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_CLIENT_SETTINGS_H_
