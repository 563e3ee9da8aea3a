// The moment of a transaction that changes archived tables, or default branches (archives.h).
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_ARCHIVE_MOMENT_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_ARCHIVE_MOMENT_H_

#include <cstdint>
#include <map>
#include <string>

namespace kob::store {

struct ArchiveMoment {
  void take(double moment) {
    value = moment;
    if (wanted) granted = wanted;
    wanted = 0;
  }
  void end_transaction() {
    if (is_wanted_now) wanted = 0;
    value = granted = 0;
    is_wanted_now = false;
    attached.clear();
  }
  // Who has asked for a moment before the transaction gets it with the next one.
  void forget_undone() {
    if (granted) wanted = granted;
    end_transaction();
  }
  void forget_client() { *this = {}; }

  double value = 0;            // 0 until the transaction has one
  int64_t kept_by = 0;         // the command that has kept it in the store
  double of_post = 0;          // that it gets from the post at work
  double wanted = 0;           // by the client, for the next transaction that gets one
  bool is_wanted_now = false;  // for the open one alone
  double granted = 0;          // what was wanted, while that may be undone
  // Each store has a clock of its own.
  struct Kept {
    double value = 0;
    int64_t by = 0;  // see kept_by
  };
  std::map<std::string, Kept> attached{};
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_ARCHIVE_MOMENT_H_
