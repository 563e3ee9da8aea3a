// What a stream sees of the changes of a table with versions or branches, at hand.
//
// A query asks for each row that it comes to. One may look for its changes, or know all of the
// table before. That pays when there are few of them, when a map is drawn again and again, or when
// all rows are read.
//
// What is known holds until anybody has changed anything (Database::moment). Then others have
// mostly committed to other tables or branches, and SQLite has forgotten what it had read of the
// file: so for a table with branches one finds out what is new, which takes no more than to look
// for the changes of a few rows.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_CHANGED_ROWS_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_CHANGED_ROWS_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include "own/versions/versioned_tables.h"

namespace kob::store {

// Ids, of which most have others beside them.
class IdSet {
 public:
  // False when it is there.
  bool add(int64_t id) {
    uint64_t& part = parts_[id >> kBits];
    last_ = kNone;
    return std::exchange(part, part | bit(id)) != part;
  }
  void remove(int64_t id) {
    const auto part = parts_.find(id >> kBits);
    if (part != parts_.end()) part->second &= ~bit(id);
    last_ = kNone;
  }
  bool has(int64_t id) {
    if (const int64_t number = id >> kBits; number != last_) {
      const auto part = parts_.find(number);
      last_ = number;
      bits_ = part == parts_.end() ? 0 : part->second;
    }
    return (bits_ & bit(id)) != 0;
  }

 private:
  static constexpr int kBits = 6;
  static constexpr int64_t kNone = INT64_MIN;  // no part has this number
  static uint64_t bit(int64_t id) { return uint64_t{1} << (id & 63); }

  std::unordered_map<int64_t, uint64_t> parts_;  // of 64 ids, by their number
  int64_t last_ = kNone;                         // the part that was asked for last
  uint64_t bits_ = 0;
};

class ChangedRows {
 public:
  ChangedRows(Session& s, int32_t stream, std::shared_ptr<const Lines> lines, VersionedPtr table);

  int32_t stream() const { return stream_; }
  bool are_of(int32_t stream, int32_t registration) const {
    return stream_ == stream && table_->registration == registration;
  }
  // A query begins for what the stream sees now. False when it must be read anew.
  bool hold(const std::shared_ptr<const Lines>& lines, const VersionedPtr& table);
  // Will it ask of the rows in a window, or in the whole table?
  void begin(bool has_window) { has_window_ = has_window; }

  // Does the stream see a change of this row? Nothing after a failure. `look` is the caller's to
  // keep for his next questions of this kind, as long as his query lasts.
  std::optional<bool> has_change(int64_t row, Statement* look) {
    return knows() ? std::optional(rows_.has(row)) : finds_change(row, look);
  }
  // A change, by its kob_vid: does the stream not see it, or a later one of its row?
  std::optional<bool> is_outdated(int64_t change, Statement* look) {
    return knows() ? std::optional(!latest_.has(change)) : finds_other(change, look);
  }

 private:
  // How far the entries of a table with branches were read.
  struct Mark {
    int64_t edit = 0, last = 0;  // the newest edit of the branch, and its last entry by kob_vid
    // Changes of the default branch, by their kob_state: what follows is less than the newest. The
    // oldest one goes first when its history is pruned.
    int64_t newest = 0, oldest = 0;
  };

  static constexpr int64_t kFirstLook = 8;

  bool knows() { return is_known_ || (++num_asked_ >= next_look_ && look()); }
  std::optional<bool> finds_change(int64_t row, Statement* look);
  std::optional<bool> finds_other(int64_t change, Statement* look);
  enum class By { kRow, kChange };
  bool find(By by, int64_t id, Statement* look);
  enum Column { kRow, kChange, kState, kPost };
  std::string entries_where() const;  // a SELECT of these columns
  bool sees(const Statement& entry) const;
  bool look();
  bool are_few(int64_t most);
  bool read();
  template <class Work>
  bool for_each_range(const std::string& sql, Work&& work);

  bool follow();
  bool has_only_own_edits(Line* own);
  bool set_mark();
  bool enter(Statement& entry);
  bool forget_latest(int64_t row);
  int64_t ask(const std::string& sql, int64_t value);

  Session& session_;
  const int32_t stream_;
  std::shared_ptr<const Lines> lines_;
  const VersionedPtr table_;
  Moment moment_;
  const int64_t num_undone_;
  bool has_window_ = false, is_known_ = false;
  bool is_behind_ = false;  // what is known is from before the moment
  int64_t num_asked_ = 0, next_look_ = kFirstLook;
  int64_t num_counted_ = 0;  // of those before the moment
  struct {
    int64_t row = 0, change = 0;  // which the stream sees of the row, if any
  } found_;                       // that was looked for last
  IdSet rows_, latest_;
  Mark mark_;
};

// For a stream that has begun a query. Null when the table has gone.
std::shared_ptr<ChangedRows> changed_rows(Session& s, int32_t stream, int32_t registration);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_CHANGED_ROWS_H_
