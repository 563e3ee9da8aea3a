// Triggers of clients stand in a file in other words than theirs: what they compare and write goes
// by the types of the tables (dates_in_sql.h). When these get others, so must the triggers. So a
// trigger has the client's own words in a comment:
//
//   CREATE TRIGGER t AFTER INSERT ON visits BEGIN ...; /* kob <hash>: CREATE TRIGGER t ... */ END
//
// The hash is that of all the rest. When another program has given the trigger other names, the
// client's words are out of date, and it stays as it is.
//
//   ClientsTriggers triggers(s, sql);
//   int32_t status = triggers.show();
//   ...                                 // `sql` changes tables
//   if (!status) status = triggers.fit();
#ifndef KOB_SERVER_SQLITE_OWN_SQL_RENEWED_TRIGGERS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_RENEWED_TRIGGERS_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kob::store {

class Session;

class ClientsTriggers {
 public:
  // Those that have a word in common with what is about to change; all of them when it is empty.
  ClientsTriggers(Session& s, std::string_view change);

  // Puts the client's words in place, in which SQLite changes names, too.
  int32_t show() const;
  // Fails when a trigger can't work with the tables as they are now.
  int32_t fit() const;

 private:
  struct Trigger {
    std::u16string name;
    std::string given;
  };
  Session& s_;
  std::vector<Trigger> triggers_;
};

// `trigger` as the file is to have it.
std::string with_given_words(std::string_view trigger, std::string_view given);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_RENEWED_TRIGGERS_H_
