// A client's statement as SQLite has to get it, so that dates, UUIDs and numbers mean what they
// are.
//
// Its parts stand in several files: what there is (dated_statement.cpp), what is compared
// (compared_dates.cpp), what becomes a date (made_dates.cpp, casts.cpp), what is written into
// columns (written_values.cpp, written_numbers.cpp), and how a file keeps that (kept_values.cpp).
// dates_in_sql.cpp finds the statements that need it.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_DATED_STATEMENT_H_
#define KOB_SERVER_SQLITE_OWN_SQL_DATED_STATEMENT_H_

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "own/database/statement.h"
#include "own/database/uuids.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/standard_forms.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {

// What an expression has of dates: a type for which is_date() holds, or none. UUIDs go along, which
// people write in several ways, too.
struct Dated {
  int32_t type = 0, size = 0;
  bool is_text = false;      // as CURRENT_DATE and date(x) are for SQLite
  bool is_column = false;    // that holds such texts
  bool is_given = false;     // of UUIDs: some may be held as somebody has written them
  int32_t behind_point = 0;  // of numbers that are written into a column, and `size` their digits
  explicit operator bool() const { return type != 0; }
  bool is_held() const { return type == GX_DATE_TYPE && !is_text; }  // as a Julian day
  bool is_half() const { return size == GX_SIZE_DATE_ONLY || size == GX_SIZE_TIME_ONLY; }
  bool is_moment() const { return type == GX_TIMESTAMP_TZ; }
  bool is_uuid() const { return type == GX_UUID_TYPE; }
  NumberType numbers() const { return {type, size, behind_point}; }
};

// Types of markers, of which those at these places are dates.
std::vector<DeclaredType> with_dates(const std::set<int>& places);

class DatedStatement {
 public:
  // What the file keeps has functions that other programs know, too.
  // kReadingAll: all rows of a table are read anyway, also to see whether there are texts.
  enum class For { kNow, kKeeping, kReadingAll };
  DatedStatement(Session& s, const WordedText& text, std::vector<FoundTable> tables,
                 For purpose = For::kNow, const std::set<int>& certain = {})
      : s_(s),
        sql_(text.sql()),
        tables_(std::move(tables)),
        statement_(text.tree()),
        is_kept_(purpose == For::kKeeping || statement_.makes_view()),
        reads_all_(purpose == For::kReadingAll),
        certain_(certain),
        own_types_(certain.empty()
                       ? nullptr
                       : std::make_unique<ExpressionTypes>(s, statement_, with_dates(certain))),
        types_(own_types_ ? *own_types_ : text.types(s)),
        edits_(text.sql()) {}
  Wording word();
  // Are dates of several columns compared, as to join tables by their days?
  bool may_join() const { return may_join_; }
  // "day - ?" is another date, or a number of days: that depends on what is bound. The places of
  // such markers where it can't be a date, beside those that were known.
  const std::set<int>& doubtful() const { return doubtful_; }

 private:
  enum class Use { kComparison, kChoice, kWriting };

  // --- What there is
  void find_names();
  bool may_be_dated(std::string_view text) const;
  bool may_be_dated(const SqlExpression& e) const { return may_be_dated(e.text); }
  Dated dated(const SqlExpression& e);
  Dated first_dated(const Expressions& all);
  Dated date_of_texts(const Expressions& all);
  const TablesInSql::Column* column(const std::string& name) const;
  using Names = std::set<std::string, decltype(&comes_before)>;
  void find_renamed(const SqlQuery& query, const std::vector<std::string_view>& names);
  Names columns_behind(const SqlExpression& name);
  bool may_hold_text(const SqlExpression& name);
  // "day + 30" begins where its name does, and that is counted with.
  void leave(const SqlExpression& e) {
    if (e.kind == SqlExpression::Kind::kName) left_.insert(e.text.data());
  }
  void leave_columns(const SqlQuery& query);

  // --- What is compared
  void join(const SqlSelect& select);
  std::vector<std::string> shared_columns(const SqlSelect& select, const SqlJoin& join);
  void order_by_moments(const SqlSelect& select, const SqlTable& table,
                        const std::set<std::string>& moments);
  void look_at(const SqlExpression& e);
  void look_at_comparison(const SqlExpression& e);
  void look_at_function(const SqlExpression& e);
  void refuse_pattern(const SqlExpression& e);
  bool is_difference(const SqlExpression& e);  // of two dates, in days
  void refuse_difference(const SqlExpression& e);
  void count_days(const Expressions& all);
  void count_bound_days(const SqlExpression& sum);
  bool may_bind_days(const SqlExpression& e);
  void refuse_doubt(const SqlExpression& e);
  void round_to_parts(const SqlExpression& e);
  void look_at_part(const SqlExpression& e);
  void reach_behind_end(const SqlExpression& call, const SqlExpression& date);
  void meet(const SqlExpression& a, const SqlExpression& b, bool is_in);
  void find_by_letters(const SqlExpression& e);
  void find_bound_days(const SqlExpression& e);
  void refuse_texts_in(const SqlExpression& a, const SqlExpression& b);
  void meet(const Expressions& all, Use what = Use::kComparison);
  void look_at_sum(const SqlExpression& e, bool is_told);  // to be a date
  void refuse_unit(const SqlExpression& e);
  void look_at_difference(const SqlExpression& e);
  void unite(const Expressions& all);
  void unite(const SqlQuery& query);
  void unite_uuids(const Expressions& all);
  bool mix_days_and_moments(const Expressions& all);
  void narrow(const SqlExpression& e);
  bool test_texts_apart(const SqlExpression& e);
  bool compare_held_moments(const SqlExpression& e);
  bool compare_moments(const SqlExpression& e);
  void narrow_day(const SqlExpression& e);

  // --- What becomes a date
  void convert(const SqlExpression& e, Dated to, Use what);
  void refuse_column(const SqlExpression& name, Use what);
  void refuse_text(const SqlExpression& e);
  bool tells_dates(const SqlExpression& e);
  void refuse_number(const SqlExpression& e);
  bool may_be_number(const SqlExpression& e);
  void refuse_uuid(std::string_view text) { refuse(why_no_uuid(text)); }
  void convert_uuid(const SqlExpression& text, Use what);
  void convert_text(const SqlExpression& e, Dated to, Use what);
  void convert_column(const SqlQuery& query, size_t column, Dated to, Use what);
  void convert_held(const SqlExpression& name);
  void convert_markers();
  void check_text(const SqlExpression& e, Dated to);
  void convert_cast(const SqlExpression& e);
  void convert_to_moment(const SqlExpression& cast);
  void convert_to_uuid(const SqlExpression& cast);
  void convert_to_text(const SqlExpression& e, int32_t size = 0);
  void wrap(const SqlExpression& e, Dated to, Use what);
  void wrap_kept(const SqlExpression& e, Dated to, Use what);
  void put_around(const SqlExpression& e, const std::string& words);
  void surround(std::string_view text, std::string before, std::string behind) {
    edits_.surround(text, std::move(before), std::move(behind));
  }

  // --- What is put in order, and written
  // Now, as the client says: so all of it has to be sure.
  bool changes_rows() const { return statement_.writes() && !is_kept_ && s_.preparing.is_clients; }
  void order(const SqlQuery& query);
  void order_united(const SqlQuery& query);
  void order_by(const SqlExpression& term, const SqlExpression& value);
  void write();
  std::vector<Dated> held_by(const std::vector<std::string_view>& names);
  void write_value(const SqlExpression& value, Dated column);
  void convert_value(const SqlExpression& value, Dated column);
  void write_text(const SqlExpression& value, int32_t size);
  void write_number(const SqlExpression& value, Dated column);
  void write_number_kept(const SqlExpression& value, const NumberType& type);
  bool is_sure_number(const SqlExpression& e, const NumberType& type);
  bool is_decimal(const SqlExpression& e);
  void refuse_image(const SqlExpression& value);
  void refuse_image_of(const Statement& row, int column);
  void check_cast(const SqlExpression& e);
  void check_texts_among_numbers(const SqlExpression& e);
  void check_returned(const SqlExpression& value);
  void write_rows(const SqlQuery& rows, const std::vector<Dated>& columns);
  void doubt_markers(const SqlExpression& refused);
  void refuse(const std::string& why) {
    if (!wording_.refused) wording_.refused = {kWrongSql, from_utf8(why)};
  }

  Session& s_;
  const std::string_view sql_;
  const std::vector<FoundTable> tables_;  // that have dates
  const SqlStatement& statement_;
  const bool is_kept_, reads_all_;
  bool may_join_ = false;
  bool keeps_time_ = false;  // what is bound now beside a day
  const std::set<int> certain_;
  std::set<int> doubtful_ = certain_;
  const std::unique_ptr<ExpressionTypes> own_types_;  // where some markers are certain
  ExpressionTypes& types_;
  std::vector<const SqlQuery*> queries_;
  std::vector<const char*> names_;  // that may be those of dates: where they begin
  std::optional<std::vector<std::pair<std::string, std::string>>> renamed_;  // once it is wanted
  SqlEdits edits_;
  std::set<const char*> texts_;       // that are dates now
  std::set<const char*> by_letters_;  // texts beside dates, which stay what they are
  // Names that may stay, even where the column has texts, and CURRENT_TIMESTAMP.
  std::set<const char*> left_;
  struct Marker {
    const SqlExpression* e;
    Dated to;
    Use what;
  };
  std::vector<Marker> markers_;
  Wording wording_;
};

// Words by which SQL itself makes dates.
bool names_date(std::string_view word);

inline bool is_null(const SqlExpression& e) {
  return e.kind == SqlExpression::Kind::kConstant && is_same_word(e.word, "NULL");
}
// What a column holds for a text of a UUID, and NULL for another one.
constexpr char kUuidOfText[] =
    "CASE WHEN trim(kob_v, '{}') LIKE '________-____-____-____-____________' THEN '{' || "
    "upper(trim(kob_v, '{}')) || '}' END";
// What a column of GX_TIMESTAMP_TZ holds for a date, in the words of SQLite alone.
constexpr char kMomentOfDate[] = "strftime('%Y-%m-%dT%H:%M:%f+00:00', ";

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_DATED_STATEMENT_H_
