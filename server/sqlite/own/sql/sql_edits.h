// Changes in a text of SQL, within each other as the expressions are that they concern.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_SQL_EDITS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_SQL_EDITS_H_

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "own/sql/sql_tree.h"

namespace kob::store {

class SqlEdits {
 public:
  // Of a text that stays. All parts below are parts of it.
  explicit SqlEdits(std::string_view sql) : sql_(sql) {}

  // What `outer` has in front of `inner` becomes `before`, and what it has behind that, `behind`.
  // The edit of an expression comes before those of its parts.
  void rewrite(std::string_view outer, std::string_view inner, std::string before,
               std::string behind);
  void surround(std::string_view part, std::string before, std::string behind) {
    rewrite(part, part, std::move(before), std::move(behind));
  }
  void replace(std::string_view part, std::string instead) {
    rewrite(part, part.substr(part.size()), std::move(instead), "");
  }
  // SQLite calls what is computed by its text: a column of the result keeps its name.
  void keep_names(const SqlQuery& query);
  void keep_names(const SqlStatement& statement);  // of all its queries

  bool empty() const { return edits_.empty(); }
  std::string text() const;
  // Empty when nothing changes.
  std::string changed_text() const { return empty() ? "" : text(); }

 private:
  struct Edit {
    const char* place;
    size_t length;  // of what goes
    bool is_end;
    std::string text;
  };
  std::string_view sql_;
  std::vector<Edit> edits_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_SQL_EDITS_H_
