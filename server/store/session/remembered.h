// Answers about tables that are asked for again and again, by their names. They hold as long as
// nobody, in this session or outside, can have changed any table (Database::moment_of_tables).
#ifndef KOB_SERVER_STORE_SESSION_REMEMBERED_H_
#define KOB_SERVER_STORE_SESSION_REMEMBERED_H_

#include <cstddef>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "own/database/database.h"

namespace kob::store {

// A client may ask for any name: so there is a limit for them.
template <class Answer, size_t kMost = 1000>
class Remembered {
 public:
  // `ask` gives the answer. After a failure, which the session has, it is not kept.
  template <class Session, class Ask>
  Answer get(Session& s, std::u16string_view name, Ask&& ask) {
    const Moment now = s.database.moment_of_tables();
    if (std::exchange(moment_, now) != now || answers_.size() == kMost) answers_.clear();
    if (const auto known = answers_.find(name); known != answers_.end()) return known->second;
    Answer answer = ask();
    if (!s.has_failed && !s.database.has_failure()) answers_.emplace(name, answer);
    return answer;
  }

 private:
  Moment moment_;
  std::map<std::u16string, Answer, std::less<>> answers_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_REMEMBERED_H_
