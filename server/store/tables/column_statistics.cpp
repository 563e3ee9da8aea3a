// Statistics of a column over the rows that a query selects, and those by which SQLite plans.
#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>
#include <variant>

#include "base/protocol/construct_record.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "base/system/date.h"
#include "kob/statistics.h"
#include "own/database/columns.h"
#include "own/streams/client_statements.h"
#include "server/store/database/numbers.h"
#include "server/store/database/summary.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

constexpr int32_t kOfNumbers = GX_STATS_MIN | GX_STATS_AVERAGE | GX_STATS_MAX | GX_STATS_STD_DEV;

// What is asked of which rows. The description of the query goes with it.
struct Asked {
  ~Asked() { release(query); }
  bool wants(int32_t statistic) const { return mask & statistic; }

  std::u16string column;  // empty: only the rows are counted
  int32_t mask = 0;
  GX_QUERYINFO query{};
  int32_t most = 0;  // distinct values; 0 for all of them
};

// Nothing for values of which clients learn only the frequency, such as objects.
using Value = std::variant<std::monostate, int32_t, int64_t, double, GX_TM, std::u16string>;
struct Distinct {
  int32_t frequency;
  Value value;
};

// The most frequent values first, equally frequent ones as they came. No more than `most` are kept,
// unless that is 0.
class MostFrequent {
 public:
  explicit MostFrequent(int32_t most) : most_(static_cast<size_t>(std::max(most, 0))) {}
  void add(Distinct one) {
    constexpr size_t kSpare = 10000;  // not to sort at each value
    all_.push_back(std::move(one));
    if (most_ && all_.size() >= most_ + kSpare) sort();
  }
  // GXE_STATISTICS_TRUNCATED when there were more.
  int32_t finish(std::vector<Distinct>* distinct) {
    sort();
    *distinct = std::move(all_);
    return has_more_ ? GXE_STATISTICS_TRUNCATED : GXE_SUCCESS;
  }

 private:
  void sort() {
    std::ranges::stable_sort(all_, std::greater{}, &Distinct::frequency);
    if (!most_ || all_.size() <= most_) return;
    all_.resize(most_);
    has_more_ = true;
  }
  const size_t most_;
  bool has_more_ = false;
  std::vector<Distinct> all_;
};

struct Found {
  Summary summary;
  int32_t type = 0;
  std::vector<Distinct> distinct;
};

// Values travel in the widest form of their kind.
int32_t sent_type(int32_t type) {
  switch (type) {
    case GX_INT16_TYPE:
      return GX_INT32_TYPE;
    case GX_FLOAT32_TYPE:
      return GX_FLOAT64_TYPE;
    case GX_UUID_TYPE:
      return GX_STRING_TYPE;
    default:
      return type;
  }
}

// The value that take_value() has put into the first column of a row.
Value value_of(const GX_STREAM_ROW& row) {
  const void* value = row.values[0];
  switch (row.columns[0].kob_type) {
    case GX_INT16_TYPE:
      return int32_t{*static_cast<const int16_t*>(value)};
    case GX_INT32_TYPE:
      return *static_cast<const int32_t*>(value);
    case GX_INT64_TYPE:
      return *static_cast<const int64_t*>(value);
    case GX_FLOAT32_TYPE:
      return double{*static_cast<const float*>(value)};
    case GX_FLOAT64_TYPE:
      return *static_cast<const double*>(value);
    case GX_DATE_TYPE: {
      GX_TM date{};
      int32_t milliseconds = 0;
      GXS_TmFromOleDate(*static_cast<const double*>(value), &milliseconds, &date);
      return date;
    }
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
    case GX_UUID_TYPE:
      return std::u16string(static_cast<const WChar*>(value));
    default:
      return {};
  }
}

// Whole numbers that are too long for any type of clients come as texts.
bool has_numbers(int32_t type, const char* declaration) {
  return holds_numbers(type) || type == GX_DATE_TYPE ||
         (declaration && std::string_view(declaration).starts_with("numeric"));
}

int32_t why_unfit(Session& s, int32_t status) {
  if (status != GXE_INVALID_COLUMN_VALUE) return status;
  return s.error(status, kMisuse,
                 u"the column has a value that can't be read, such as 'infinity' or NaN: a where "
                 u"clause can leave it out");
}

// A value that stands in `times` rows.
int32_t add(Cell cell, int64_t times, bool wants_numbers, GX_STREAM_ROW* row, Summary* summary) {
  if (!wants_numbers) {
    summary->add_rows(times);
  } else if (row->columns[0].kob_type != GX_DATE_TYPE && cell.is_number()) {
    summary->add(cell.real(), times);
  } else {
    // Dates have another begin in the store, and a text among numbers is refused as in a query.
    if (int32_t status = take_value(cell, 0, row)) return status;
    summary->add(*static_cast<const double*>(row->values[0]), times);
  }
  return GXE_SUCCESS;
}

int32_t summarize(Session& s, Cursor& cursor, const Asked& asked, Summary* summary) {
  Statement& rows = cursor.statement;
  rows.reset();  // it may have run ahead to describe its column
  while (rows.step()) {
    if (rows.is_null(0)) continue;
    if (int32_t status = add(rows.cell(0), 1, asked.wants(kOfNumbers), &cursor.row, summary))
      return why_unfit(s, status);
  }
  return rows.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// The frequencies of the values tell all the rest as well.
int32_t find_distinct(Session& s, Cursor& cursor, const Asked& asked, Found* found) {
  const std::string query = cursor.statement.sql();
  Statement row = prepare_for(s,
                              "WITH kob_values (value) AS (" + query +
                                  ") SELECT value, count(*) FROM kob_values WHERE value IS NOT "
                                  "NULL GROUP BY 1 ORDER BY 1",
                              marker_types(cursor));
  if (!row.ok()) return s.dbms_error();
  if (int32_t status = cursor.bind_parameters(s, row)) return status;
  MostFrequent distinct(asked.most);
  while (row.step()) {
    const Cell cell = row.cell(0);
    const int64_t times = row.number(1);
    int32_t status = add(cell, times, asked.wants(kOfNumbers), &cursor.row, &found->summary);
    if (!status) status = take_value(cell, 0, &cursor.row);
    if (status) return why_unfit(s, status);
    distinct.add({static_cast<int32_t>(std::min<int64_t>(times, INT32_MAX)), value_of(cursor.row)});
  }
  return row.is_done() ? distinct.finish(&found->distinct) : s.dbms_error();
}

int32_t calculate(Session& s, Cursor& cursor, const Asked& asked, Found* found) {
  const OneLook look(s.database);
  if (asked.column.empty() && asked.mask != GX_STATS_COUNT) return GXE_INVALID_PARAMETER;
  Query query;
  int32_t status = take_query(s, asked.query, cursor.settings.sight.seen, &query);
  if (status) return status;
  ask_instead(view(asked.query.prefixclause),
              asked.column.empty() ? "1" : column_to_read(s, query.sources, asked.column), &query);
  status = prepare_question(s, cursor, std::move(query));
  if (!status) status = cursor.describe_result(s);
  if (status) return status;
  const int32_t type = cursor.row.columns[0].kob_type;
  if (asked.wants(kOfNumbers) && !has_numbers(type, cursor.statement.declaration(0)))
    return GXE_INVALID_COLUMN_TYPE;
  found->type = sent_type(type);
  return asked.wants(GX_STATS_FREQUENCIES) ? find_distinct(s, cursor, asked, found)
                                           : summarize(s, cursor, asked, &found->summary);
}

// --- The answer ---

void write_value(Session&, std::monostate, int32_t) {}
void write_value(Session& s, const GX_TM& date, int32_t) {
  s.pass(CH_write_date, &date);
}
void write_value(Session& s, const std::u16string& text, int32_t type) {
  const auto write = type == GX_NSTRING_TYPE ? CH_write_nstring : CH_write_string;
  s.pass(write, text.c_str());
}
template <class Number>
void write_value(Session& s, Number number, int32_t) {
  s.write(number);
}

// Behind the number and the type of the values stands how long the longest text is.
void write_distinct(Session& s, const Found& found) {
  s.write(static_cast<int32_t>(found.distinct.size()));
  s.write(found.type);
  if (found.distinct.empty()) return;
  if (found.type == GX_STRING_TYPE || found.type == GX_NSTRING_TYPE) {
    size_t longest = 0;
    for (const Distinct& one : found.distinct)
      longest = std::max(longest, std::get<std::u16string>(one.value).size());
    s.write(static_cast<int32_t>(longest));
  }
  for (const Distinct& one : found.distinct) {
    s.write(one.frequency);
    std::visit([&](const auto& value) { write_value(s, value, found.type); }, one.value);
  }
}

// Only what was asked for, in this order.
void answer(Session& s, Cursor& cursor, const Asked& asked) {
  Found found;
  int32_t status = s.at_one_moment(cursor.settings.has_filters(),
                                   [&] { return calculate(s, cursor, asked, &found); });
  status = end_question(s, cursor, status);
  s.answer(status);
  if (status && status != GXE_STATISTICS_TRUNCATED) return;
  if (asked.wants(GX_STATS_MIN)) s.write(found.summary.min());
  if (asked.wants(GX_STATS_AVERAGE)) s.write(found.summary.mean());
  if (asked.wants(GX_STATS_MAX)) s.write(found.summary.max());
  if (asked.wants(GX_STATS_STD_DEV)) s.write(found.summary.deviation());
  if (asked.wants(GX_STATS_COUNT)) s.write(found.summary.count());
  if (asked.wants(GX_STATS_FREQUENCIES)) write_distinct(s, found);
}

}  // namespace

void calculate_of_tables(Session& s) {
  Asked asked;
  asked.column = s.read_dynamic_text();
  asked.mask = s.read<int32_t>();
  asked.query.construct = static_cast<GX_SQL_CONSTRUCT*>(std::calloc(1, sizeof(GX_SQL_CONSTRUCT)));
  if (!asked.query.construct) s.check(GXE_OUT_OF_MEMORY);
  s.pass(CH_read_construct, asked.query.construct);
  asked.most = s.read<int32_t>();
  Cursor cursor(s.channel());
  answer(s, cursor, asked);
}

// With the spatial filters and the state of the stream.
void calculate_of_stream(Session& s) {
  Cursor& cursor = cursor_of(s);
  Asked asked;
  asked.column = s.read_dynamic_text();
  asked.mask = s.read<int32_t>();
  read_question(s, cursor, &asked.query);
  asked.most = s.read<int32_t>();
  answer(s, cursor, asked);
}

// There is one kind of statistics, whatever the mode and the mask say.
int32_t count_anew(Session& s, const TableName& table, const Text& index, const Text&, int32_t) {
  return exists(s, table) ? analyze(s, table, table_name(index)) : GXE_TABLE_NOT_FOUND;
}

const Commands kCommands = {
    {Command::AttributeStats, served<calculate_of_tables>},
    {Command::StreamCalcAttributeStats, served<calculate_of_stream>},
    {Command::TableUpdateDbmsStats, served<count_anew>},
};

}  // namespace kob::store
