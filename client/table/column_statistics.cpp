#include "kob/column_statistics.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "base/protocol/construct_record.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/table_name_checks.h"
#include "client/connection/record_list.h"
#include "client/stream/construct.h"
#include "client/stream/parameters.h"
#include "client/stream/query_info.h"
#include "client/stream/stream.h"
#include "client/trace/traced.h"
#include "kob/connection_user.h"
#include "kob/table.h"

namespace kob {
namespace {

constexpr int32_t kAllStatistics = 63;

bool has_text(const GX_STATS_DISTINCT& distinct) {
  return distinct.type == GX_STRING_TYPE || distinct.type == GX_NSTRING_TYPE;
}

// The texts lie in one buffer, where the first one begins.
void release_texts(GX_STATS_DISTINCT& distinct) {
  if (distinct.num_values > 0 && distinct.values && has_text(distinct))
    std::free(std::exchange(distinct.values[0].value.text, nullptr));
}

void release(GX_STATS* stats) {
  if (!stats) return;
  if (GX_STATS_DISTINCT* distinct = stats->distinct_values) {
    release_texts(*distinct);
    std::free(distinct->values);
    std::free(distinct);
  }
  std::free(stats);
}
struct ReleaseStats {
  void operator()(GX_STATS* stats) const { release(stats); }
};
using OwnStats = std::unique_ptr<GX_STATS, ReleaseStats>;

template <class T>
T* allocate(size_t count = 1) {
  return static_cast<T*>(std::calloc(count, sizeof(T)));
}

// Each text gets a slot with room for the longest one.
template <class Char>
int32_t put_texts(const std::vector<std::basic_string<Char>>& texts, GX_STATS_DISTINCT* distinct) {
  size_t slot = 0;
  for (const auto& text : texts) slot = std::max(slot, text.size() + 1);
  auto* buffer = static_cast<Char*>(std::calloc(texts.size(), slot * sizeof(Char)));
  if (!buffer) return GXE_OUT_OF_MEMORY;
  release_texts(*distinct);
  for (size_t i = 0; i < texts.size(); ++i) {
    texts[i].copy(buffer + i * slot, texts[i].size());
    distinct->values[i].value.text = buffer + i * slot;
  }
  return GXE_SUCCESS;
}

// --- The answer of a server ---

// All of it is read before the caller's record is made: a lack of memory then costs the record, not
// the connection.
struct Answer {
  GX_STATS numbers{};
  int32_t type = 0;
  std::vector<GX_STATS_DISTINCT_VALUE> values;
  std::vector<Text> texts;  // of these values
};

int32_t read_value(CHANLSYS* channel, int32_t type, GX_STATS_DISTINCT_VALUE* value) {
  if (int32_t status = read_number(channel, &value->frequency)) return status;
  switch (type) {
    case GX_INT32_TYPE:
      return read_number(channel, &value->value.int32);
    case GX_INT64_TYPE:
      return read_number(channel, &value->value.int64);
    case GX_FLOAT64_TYPE:
      return read_number(channel, &value->value.float64);
    case GX_DATE_TYPE:
      return CH_read_date(channel, &value->value.date);
    default:
      return GXE_SUCCESS;
  }
}

int32_t read_values(CHANLSYS* channel, Answer* answer) {
  int32_t count = 0, longest = 0;
  if (int32_t status = read_number(channel, &count)) return status;
  if (int32_t status = read_number(channel, &answer->type)) return status;
  if (count == 0) return GXE_SUCCESS;
  const bool is_national = answer->type == GX_NSTRING_TYPE;
  const bool has_text = answer->type == GX_STRING_TYPE || is_national;
  if (has_text)
    if (int32_t status = read_number(channel, &longest)) return status;
  if (count < 0 || longest < 0 || longest == INT32_MAX) return GXE_NETWORK_IO;
  const auto text = std::make_unique_for_overwrite<WChar[]>(size_t{0} + longest + 1);
  const auto read_text = is_national ? CH_read_safe_nstring : CH_read_safe_string;
  for (int32_t i = 0; i < count; ++i) {
    // Made one after the other: the number is only what the peer says.
    if (int32_t status = read_value(channel, answer->type, &answer->values.emplace_back()))
      return status;
    if (!has_text) continue;
    if (int32_t status = read_text(channel, text.get(), longest)) return status;
    answer->texts.emplace_back(text.get());
  }
  return GXE_SUCCESS;
}

int32_t read_answer(CHANLSYS* channel, int32_t mask, Answer* answer) {
  GX_STATS& r = answer->numbers;
  const std::pair<int32_t, double*> numbers[] = {{GX_STATS_MIN, &r.min},
                                                 {GX_STATS_AVERAGE, &r.average},
                                                 {GX_STATS_MAX, &r.max},
                                                 {GX_STATS_STD_DEV, &r.std_dev}};
  for (const auto& [statistic, number] : numbers)
    if (mask & statistic)
      if (int32_t status = read_number(channel, number)) return status;
  if (mask & GX_STATS_COUNT)
    if (int32_t status = sized(&r.count, kWideIds).read(channel)) return status;
  return mask & GX_STATS_FREQUENCIES ? read_values(channel, answer) : GXE_SUCCESS;
}

int32_t make_values(const Answer& answer, GX_STATS_DISTINCT* distinct) {
  distinct->type = answer.type;
  if (answer.values.empty()) return GXE_SUCCESS;
  distinct->values = allocate<GX_STATS_DISTINCT_VALUE>(answer.values.size());
  if (!distinct->values) return GXE_OUT_OF_MEMORY;
  distinct->num_values = static_cast<int32_t>(answer.values.size());
  std::ranges::copy(answer.values, distinct->values);
  return answer.texts.empty() ? GXE_SUCCESS : put_texts(answer.texts, distinct);
}

int32_t make_stats(const Answer& answer, int32_t mask, GX_STATS** stats) {
  OwnStats made(allocate<GX_STATS>());
  if (!made) return GXE_OUT_OF_MEMORY;
  *made = answer.numbers;
  if (mask & GX_STATS_FREQUENCIES) {
    made->distinct_values = allocate<GX_STATS_DISTINCT>();
    if (!made->distinct_values) return GXE_OUT_OF_MEMORY;
    if (int32_t status = make_values(answer, made->distinct_values)) return status;
  }
  *stats = made.release();
  return GXE_SUCCESS;
}

// Statistics follow also when there are more values than were asked for.
template <class... Parts>
int32_t ask(Request& r, int32_t mask, GX_STATS** stats, Command command, const Parts&... parts) {
  if (int32_t status = r.send(command, parts...)) return status;
  int32_t status = GXE_SUCCESS;
  if (int32_t failure = r.receive(out(&status))) return failure;
  if (status && status != GXE_STATISTICS_TRUNCATED) return status;
  Answer answer;
  if (int32_t failure = r.receive(
          received([&](CHANLSYS* channel) { return read_answer(channel, mask, &answer); })))
    return failure;
  return make_stats(answer, mask, stats);
}

// --- Requests ---

// Without a column there are only rows to count.
int32_t check_asked(const WChar* column, int32_t mask, int32_t max_distinct) {
  const bool is_possible = *column ? mask > 0 : mask == GX_STATS_COUNT;
  return is_possible && max_distinct >= 0 && (mask & kAllStatistics) ? GXE_SUCCESS
                                                                     : GXE_INVALID_PARAMETER;
}

int32_t check_construct(const GX_SQL_CONSTRUCT* construct) {
  if (!construct || !construct->tables) return GXE_NULL_POINTER;
  if (construct->num_tables < 1) return GXE_INVALID_PARAMETER;
  for (int32_t i = 0; i < construct->num_tables; ++i) {
    if (!construct->tables[i]) return GXE_NULL_POINTER;
    if (!*construct->tables[i]) return GXE_INVALID_PARAMETER;
  }
  return check_length_of_tables(*construct);
}

int32_t of_stream(GX_STREAM* handle, const WChar* column, int32_t mask, const GX_QUERYINFO* query,
                  int32_t max_distinct, GX_STATS** stats) {
  empty_list(stats);
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (!column || !stats) return GXE_NULL_POINTER;
    // An empty column stands for the rows themselves.
    if (*column)
      if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.dbms))
        return status;
    if (int32_t status = check_asked(column, mask, max_distinct)) return status;
    if (int32_t status = GXS_query_info_ok(query)) return status;
    if (int32_t status = check_construct(query->construct)) return status;
    if (!stream.is_definable()) return GXE_STREAM_IN_PROGRESS;
    ParameterValues values;
    if (int32_t status = values.gather(parameters_of(*query))) return status;
    return ask(r, mask, stats, Command::StreamCalcAttributeStats, stream.id, dynamic(column), mask,
               values.question(query), max_distinct);
  });
}

int32_t of_tables(GX_CONNECTION* handle, const WChar* column, int32_t mask,
                  const GX_SQL_CONSTRUCT* construct, int32_t max_distinct, GX_STATS** stats) {
  empty_list(stats);
  return request(handle, [&](Request& r) {
    if (!column || !stats) return GXE_NULL_POINTER;
    if (int32_t status = check_construct(construct)) return status;
    if (int32_t status = check_asked(column, mask, max_distinct)) return status;
    const auto record =
        sent([construct](CHANLSYS* channel) { return CH_write_construct(channel, construct); });
    return ask(r, mask, stats, Command::AttributeStats, dynamic(column), mask, record,
               max_distinct);
  });
}

// --- The other forms ---

// Takes the record from the caller again when it can't have the form that he wants.
template <class Convert>
int32_t convert(int32_t status, GX_STATS** stats, Convert&& to_form) {
  if (status) return status;
  OwnStats owned(std::exchange(*stats, nullptr));
  status = trace::detail::guarded([&] { return to_form(*owned); });
  if (!status) *stats = owned.release();
  return status;
}

int32_t narrow_values(GX_STATS& stats) {
  GX_STATS_DISTINCT* distinct = stats.distinct_values;
  if (!distinct || distinct->type != GX_STRING_TYPE || distinct->num_values < 1) return GXE_SUCCESS;
  std::vector<std::string> texts;
  for (int32_t i = 0; i < distinct->num_values; ++i) {
    auto text = narrow(static_cast<const WChar*>(distinct->values[i].value.text));
    if (!text) return GXE_CODEPAGE_CONVERSION;
    texts.push_back(std::move(*text));
  }
  return put_texts(texts, distinct);
}

// Up to 32 bits the count is the first half of the field in either form.
int32_t check_count(GX_STATS& stats) {
  return stats.count > INT32_MAX ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

// --- Statistics of the DBMS ---

constexpr int32_t kAllOfDbms = 246, kAnyOfDbms = 0x1f6;

// What a server knows of them.
int32_t all_of_release(int32_t release) {
  if (release < 81000) return 62;
  if (release < 81200) return 126;
  return release < 90000 ? 118 : kAllOfDbms;
}

// Without tables of the engine there is no more than the table itself.
int32_t limit_to_users_table(Request& r, int32_t* keyword) {
  constexpr int32_t kOfTable = 32;
  int32_t has_engine = 0;
  if (int32_t status = GX_connection_is_mvl(r.handle(), &has_engine)) return status;
  if (has_engine) return GXE_SUCCESS;
  const int32_t wanted = *keyword & kAllOfDbms;
  if (wanted != kAllOfDbms && wanted != kOfTable) return GXE_UNSUPPORTED;
  *keyword &= ~(kAllOfDbms & ~kOfTable);
  return GXE_SUCCESS;
}

bool is_missing(GX_CONNECTION* handle, const WChar* table) {
  int16_t count = 0;
  GX_COLUMN_DEF* columns = nullptr;
  const int32_t status = GX_table_describeW(handle, table, &count, &columns);
  if (!status) GX_table_free_descriptionsW(columns);
  return status == GXE_TABLE_NOT_FOUND;
}

int32_t update_dbms_stats(GX_CONNECTION* handle, const WChar* table, const WChar* index,
                          const WChar* mode, int32_t keyword) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_NULL_POINTER;
    const bool is_possible = keyword >= 0 && (keyword & kAnyOfDbms);
    if (!is_possible && view(index).empty()) return GXE_INVALID_PARAMETER;
    if (keyword == kAllOfDbms) keyword = all_of_release(r.connection().release.release);
    if (int32_t status = limit_to_users_table(r, &keyword)) return status;
    if (int32_t status = check_existing_table(table)) return status;
    if (is_missing(handle, table)) return GXE_TABLE_NOT_FOUND;
    const size_t room = r.needs(kLongNames) ? 160 : 303;
    if (view(index).size() >= room) return GXE_INVALID_PARAMETER;
    return r.call(Command::TableUpdateDbmsStats, table, dynamic(index), dynamic(mode), keyword);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_calculate_table_statistics64W(GX_STREAM* stream, const WChar* column,
                                                int32_t mask, const GX_QUERYINFO* query_info,
                                                int32_t max_distinct, GX_STATS** stats) {
  return TRACED(of_stream(stream, column, mask, query_info, max_distinct, stats), ADR(stream),
                IN(column), IN(mask), IN(query_info), IN(max_distinct), NEW(stats));
}
int32_t GX_stream_calculate_table_statistics64(GX_STREAM* stream, const char* column, int32_t mask,
                                               const GX_QUERYINFO* query_info, int32_t max_distinct,
                                               GX_STATS** stats) {
  empty_list(stats);
  return convert(call_wide(GX_stream_calculate_table_statistics64W, stream, NarrowText{column},
                           mask, query_info, max_distinct, stats),
                 stats, narrow_values);
}
int32_t GX_stream_calculate_table_statisticsW(GX_STREAM* stream, const WChar* column, int32_t mask,
                                              const GX_QUERYINFO* query_info, int32_t max_distinct,
                                              GX_STATS** stats) {
  empty_list(stats);
  return stream_call(stream, [&](Stream&, Request&) {
    return convert(GX_stream_calculate_table_statistics64W(stream, column, mask, query_info,
                                                           max_distinct, stats),
                   stats, check_count);
  });
}
int32_t GX_stream_calculate_table_statistics(GX_STREAM* stream, const char* column, int32_t mask,
                                             const GX_QUERYINFO* query_info, int32_t max_distinct,
                                             GX_STATS** stats) {
  empty_list(stats);
  return stream_call(stream, [&](Stream&, Request&) {
    return convert(GX_stream_calculate_table_statistics64(stream, column, mask, query_info,
                                                          max_distinct, stats),
                   stats, check_count);
  });
}

int32_t GX_table_calculate_stats64W(GX_CONNECTION* handle, const WChar* column, int32_t mask,
                                    const GX_SQL_CONSTRUCT* construct, int32_t max_distinct,
                                    GX_STATS** stats) {
  return TRACED(of_tables(handle, column, mask, construct, max_distinct, stats), ADR(handle),
                IN(column), IN(mask), IN(construct), IN(max_distinct), NEW(stats));
}
int32_t GX_table_calculate_stats64(GX_CONNECTION* handle, const char* column, int32_t mask,
                                   const GX_SQL_CONSTRUCT_A* construct, int32_t max_distinct,
                                   GX_STATS** stats) {
  empty_list(stats);
  return request(handle, [&](Request&) {
    if (!column || !construct || !stats) return GXE_NULL_POINTER;
    if (!construct->tables) return GXE_NULL_POINTER;
    if (construct->num_tables < 1) return GXE_INVALID_PARAMETER;
    GX_SQL_CONSTRUCT* wide = nullptr;
    if (int32_t status = for_client(GXS_sql_construct_narrow_to_wide(nullptr, construct, &wide)))
      return status;
    const std::unique_ptr<GX_SQL_CONSTRUCT, decltype(&GXS_sql_construct_free_wide)> owned(
        wide, GXS_sql_construct_free_wide);
    return convert(call_wide(GX_table_calculate_stats64W, handle, NarrowText{column}, mask,
                             const_cast<const GX_SQL_CONSTRUCT*>(wide), max_distinct, stats),
                   stats, narrow_values);
  });
}
int32_t GX_table_calculate_statsW(GX_CONNECTION* handle, const WChar* column, int32_t mask,
                                  const GX_SQL_CONSTRUCT* construct, int32_t max_distinct,
                                  GX_STATS** stats) {
  empty_list(stats);
  return request(handle, [&](Request&) {
    return convert(
        GX_table_calculate_stats64W(handle, column, mask, construct, max_distinct, stats), stats,
        check_count);
  });
}
int32_t GX_table_calculate_stats(GX_CONNECTION* handle, const char* column, int32_t mask,
                                 const GX_SQL_CONSTRUCT_A* construct, int32_t max_distinct,
                                 GX_STATS** stats) {
  empty_list(stats);
  return request(handle, [&](Request&) {
    return convert(GX_table_calculate_stats64(handle, column, mask, construct, max_distinct, stats),
                   stats, check_count);
  });
}

void GX_table_free_stats64W(GX_STATS* stats) {
  TRACED(kob::release(stats), ADR(stats));
}
void GX_table_free_stats64(GX_STATS* stats) {
  GX_table_free_stats64W(stats);
}
void GX_table_free_statsW(GX_STATS* stats) {
  GX_table_free_stats64W(stats);
}
void GX_table_free_stats(GX_STATS* stats) {
  GX_table_free_stats64W(stats);
}

int32_t GX_table_update_dbms_statsW(GX_CONNECTION* handle, const WChar* table, const WChar* index,
                                    const WChar* mode, int32_t keyword) {
  return TRACED(update_dbms_stats(handle, table, index, mode, keyword), ADR(handle), IN(table),
                IN(index), IN(mode), IN(keyword));
}
int32_t GX_table_update_dbms_stats(GX_CONNECTION* handle, const char* table, const char* index,
                                   const char* mode, int32_t keyword) {
  return call_wide(GX_table_update_dbms_statsW, handle, NarrowText{table, 419, GXE_TABLE_NOT_FOUND},
                   NarrowText{index, 302}, NarrowText{mode}, keyword);
}
