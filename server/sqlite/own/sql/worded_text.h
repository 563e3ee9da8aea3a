// A statement that gets other words one step after the other. Most steps leave it alone, so it is
// taken apart once for all of them.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_WORDED_TEXT_H_
#define KOB_SERVER_SQLITE_OWN_SQL_WORDED_TEXT_H_

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "own/database/statement.h"
#include "own/sql/expression_types.h"
#include "own/sql/sql_tree.h"

namespace kob::store {

class WordedText {
 public:
  // Both texts stay. `rows_around`: see SqlStatement. `is_kept`: a part of a definition.
  explicit WordedText(std::string_view sql, std::string_view rows_around = {}, bool is_kept = false)
      : given_(sql), rows_around_(rows_around), is_kept_(is_kept) {}
  WordedText(const WordedText&) = delete;

  bool is_kept() const { return is_kept_ || tree().makes_view(); }
  std::string_view sql() const { return own_.empty() ? given_ : std::string_view(own_); }
  // Of what stands behind EXPLAIN.
  const SqlStatement& tree() const {
    if (!tree_) tree_ = std::make_unique<SqlStatement>(explained(sql()), rows_around_);
    return *tree_;
  }
  // With markers of which nothing is known.
  ExpressionTypes& types(Session& s) const {
    if (!types_) types_ = std::make_unique<ExpressionTypes>(s, tree());
    return *types_;
  }

  // What a step makes of it; it gives "" where it leaves it alone.
  void take(std::string sql) {
    if (sql.empty()) return;
    types_ = nullptr;
    tree_ = nullptr;
    own_ = std::move(sql);
  }
  // All that has come of it, with what the last step gives.
  Wording wording(Wording last = {}) {
    if (last.sql.empty()) last.sql = std::move(own_);
    return last;
  }

 private:
  const std::string_view given_, rows_around_;
  const bool is_kept_;
  std::string own_;
  mutable std::unique_ptr<const SqlStatement> tree_;
  mutable std::unique_ptr<ExpressionTypes> types_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_WORDED_TEXT_H_
