// Triggers of clients write what fits the columns of a table (kept_names.h). When these get
// other types the triggers are made anew, in the client's own words:
//
//   const WritingTriggers triggers(s);
//   ...                               // the tables change
//   if (!status) status = triggers.follow();
#ifndef KOB_SERVER_SQLITE_OWN_SQL_RENEWED_TRIGGERS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_RENEWED_TRIGGERS_H_

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace kob::store {

class Session;

class WritingTriggers {
 public:
  explicit WritingTriggers(Session& s) : s_(s), types_(find()) {}
  WritingTriggers(const WritingTriggers&) = delete;
  // Fails when a trigger can't write into the table as it is now.
  int32_t follow() const;

 private:
  struct Trigger {
    std::string sql, types;  // of the tables that it writes; empty where there are none
  };
  std::map<std::string, Trigger> find() const;  // by their names
  int32_t renew(const std::string& name, const std::string& sql) const;

  Session& s_;
  const std::map<std::string, Trigger> types_;
};

// A trigger with a comment by which it is known again: those of other programs stay as they are.
std::string with_mark(std::string_view trigger);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_RENEWED_TRIGGERS_H_
