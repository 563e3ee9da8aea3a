// A question about what lies in extents: gathered first, then asked on a stream of its own.
#include "kob/extent_stats_query.h"

#include <memory>
#include <vector>

#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/record.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/layer/layer_statistics.h"
#include "client/trace/traced.h"
#include "kob/stream.h"

// Records come from malloc, so what this one owns lies behind a pointer.
struct GX_EXTENT_STATS_QUERY {
  char tag[4];
  struct Question* question;
};
struct Question {
  GX_CONNECTION* connection = nullptr;
  uint32_t method = 0;
  std::vector<kob::Text> tables;
  int64_t state = -1;  // none
  uint32_t depth = 0;
  GX_ENVELOPE extent = {9.999e35, 9.999e35, -9.999e35, -9.999e35};  // empty: everything
};
KOB_RECORD(GX_EXTENT_STATS_QUERY, "EsQ", GXE_BAD_EXTENT_STATS_QUERY);

namespace kob {
namespace {

using Query = GX_EXTENT_STATS_QUERY;
constexpr uint32_t kByDepth = 2, kDeepest = 10;
constexpr size_t kTableRoom = 454;

int32_t create(Query** query) {
  if (int32_t status = record::create(query)) return status;
  (*query)->question = new (std::nothrow) Question;
  if ((*query)->question) return GXE_SUCCESS;
  record::release(std::exchange(*query, nullptr));
  return GXE_OUT_OF_MEMORY;
}
void release(Query* query) {
  if (!record::is_live(query)) return;
  delete query->question;
  record::release(query);
}

template <class Value, class Output>
int32_t get(const Query* query, Value Question::*field, Output* value) {
  if (int32_t status = record::check(query)) return status;
  if (!value) return GXE_NULL_POINTER;
  *value = query->question->*field;
  return GXE_SUCCESS;
}

int32_t set_connection(Query* query, GX_CONNECTION* connection) {
  if (int32_t status = record::check(query)) return status;
  if (!connection) return GXE_BAD_CONNECTION;
  query->question->connection = connection;
  return GXE_SUCCESS;
}
int32_t set_method(Query* query, uint32_t method) {
  if (int32_t status = record::check(query)) return status;
  if (method > kByDepth) return GXE_INVALID_PARAMETER;
  query->question->method = method;
  return GXE_SUCCESS;
}
int32_t set_extent(Query* query, const GX_ENVELOPE* extent, uint32_t depth) {
  if (int32_t status = record::check(query)) return status;
  if (!extent) return GXE_NULL_POINTER;
  if (depth > kDeepest) return GXE_INVALID_PARAMETER;
  query->question->extent = *extent;
  query->question->depth = depth;
  return GXE_SUCCESS;
}
int32_t get_extent(const Query* query, GX_ENVELOPE* extent, uint32_t* depth) {
  if (int32_t status = record::check(query)) return status;
  if (!extent || !depth) return GXE_NULL_POINTER;
  *extent = query->question->extent;
  *depth = query->question->depth;
  return GXE_SUCCESS;
}
int32_t set_state(Query* query, int64_t state) {
  if (int32_t status = record::check(query)) return status;
  query->question->state = state;
  return GXE_SUCCESS;
}
int32_t get_state(const Query* query, int32_t* state) {
  int64_t id = 0;
  if (int32_t status = get(query, &Question::state, state ? &id : nullptr)) return status;
  if (id > INT32_MAX) return GXE_OVERFLOW_32BIT;
  *state = static_cast<int32_t>(id);
  return GXE_SUCCESS;
}

int32_t set_tables(Query* query, int32_t count, const WChar* const* tables) {
  if (int32_t status = record::check(query)) return status;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!tables) return GXE_NULL_POINTER;
  std::vector<Text>& names = query->question->tables;
  names.clear();
  for (int32_t i = 0; i < count; ++i) {
    if (!tables[i]) return GXE_NULL_POINTER;
    if (!*tables[i] || view(tables[i]).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(tables[i])) return status;
  }
  names.assign(tables, tables + count);
  return GXE_SUCCESS;
}

int32_t get_tables(const Query* query, int32_t* count, WChar*** tables) {
  if (int32_t status = record::check(query)) return status;
  if (!count || !tables) return GXE_NULL_POINTER;
  const std::vector<Text>& names = query->question->tables;
  *count = static_cast<int32_t>(names.size());
  *tables = nullptr;
  if (names.empty()) return GXE_SUCCESS;
  if (int32_t status = GXS_allocate_wstring_array(tables, *count, kTableRoom)) return status;
  for (int32_t i = 0; i < *count; ++i) put({(*tables)[i], kTableRoom}, names[i]);
  return GXE_SUCCESS;
}
int32_t get_tables(const Query* query, int32_t* count, char*** tables) {
  if (int32_t status = record::check(query)) return status;
  if (!count || !tables) return GXE_NULL_POINTER;
  WChar** wide = nullptr;
  if (int32_t status = GX_extent_stats_query_get_tablesW(query, count, &wide)) return status;
  const std::unique_ptr<WChar*, FreeMemory> owner(wide);
  return give_narrow_block(*count, wide, count, tables, kTableRoom);
}

struct FreeQuery {
  void operator()(GX_QUERYINFO* query) const { GX_queryinfo_free(query); }
};

int32_t ask(const Question& q, int32_t* count, GX_EXTENT_STATS** extents) {
  // Each level halves the cells of the one above.
  std::vector<GX_EXTENT_STATS_ENVP> searched(q.method == kByDepth ? q.depth + 1 : 1);
  for (size_t i = 0; i < searched.size(); ++i) searched[i] = {q.extent, 1 << i, 1 << i};
  GX_QUERYINFO* made = nullptr;
  if (int32_t status = GX_queryinfo_create(&made)) return status;
  const std::unique_ptr<GX_QUERYINFO, FreeQuery> query(made);
  std::vector<const WChar*> tables;
  for (const Text& table : q.tables) tables.push_back(table.c_str());
  if (int32_t status = GX_queryinfo_set_tablesW(made, static_cast<int32_t>(tables.size()),
                                                tables.data(), nullptr))
    return status;
  GX_STREAM* stream = nullptr;
  int32_t status = GX_stream_create(q.connection, &stream);
  if (status) return status;
  if (q.state >= 0) status = GX_stream_set_state64(stream, q.state, -1, 0);
  if (!status)
    status = GX_stream_calculate_extent_stats64(stream, made, 1u << q.method,
                                                static_cast<int32_t>(searched.size()),
                                                searched.data(), count, extents);
  const int32_t freed = GX_stream_free(stream);
  return status ? status : freed;
}

int32_t execute(const Query* query, int32_t* count, GX_EXTENT_STATS** extents) {
  if (int32_t status = record::check(query)) return status;
  if (!count || !extents) return GXE_NULL_POINTER;
  const Question& question = *query->question;
  if (!question.connection) return GXE_BAD_CONNECTION;
  if (question.tables.empty()) return GXE_LAYER_NOT_FOUND;
  return request(question.connection, [&](Request&) { return ask(question, count, extents); });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_extent_stats_query_create(GX_EXTENT_STATS_QUERY** extentStatsQuery) {
  return TRACED(create(extentStatsQuery), trace::after([&] {
                  trace::line_opaque("GX_EXTENT_STATS_QUERY", "extentStatsQuery", *extentStatsQuery,
                                     trace::kOutputAddress);
                }));
}
#define QUERY OPAQUE("GX_EXTENT_STATS_QUERY", extentStatsQuery)
void GX_extent_stats_query_free(GX_EXTENT_STATS_QUERY* extentStatsQuery) {
  TRACED(release(extentStatsQuery), QUERY);
}
int32_t GX_extent_stats_query_set_connection(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                             GX_CONNECTION* connection) {
  return TRACED(set_connection(extentStatsQuery, connection), QUERY, ADR(connection));
}
int32_t GX_extent_stats_query_get_connection(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                             GX_CONNECTION** connection) {
  return TRACED(get(extentStatsQuery, &Question::connection, connection), QUERY);
}
int32_t GX_extent_stats_query_set_estimation_method(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                    uint32_t extentStatsMethod) {
  return TRACED(set_method(extentStatsQuery, extentStatsMethod), QUERY, IN(extentStatsMethod));
}
int32_t GX_extent_stats_query_get_estimation_method(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                    uint32_t* extentStatsMethod) {
  return TRACED(get(extentStatsQuery, &Question::method, extentStatsMethod), QUERY,
                OUT(extentStatsMethod));
}
int32_t GX_extent_stats_query_set_tablesW(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                          int32_t num_tables, const WChar* const* tables) {
  return TRACED(set_tables(extentStatsQuery, num_tables, tables), QUERY, IN(num_tables),
                IN_EACH(tables, num_tables));
}
int32_t GX_extent_stats_query_set_tables(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                         int32_t num_tables, const char* const* tables) {
  if (int32_t status = record::check(extentStatsQuery)) return status;
  if (num_tables < 1) return GXE_INVALID_PARAMETER;
  if (!tables) return GXE_NULL_POINTER;
  const WidenedArray wide(num_tables, tables);
  return wide.status()
             ? wide.status()
             : GX_extent_stats_query_set_tablesW(extentStatsQuery, num_tables, wide.get());
}
int32_t GX_extent_stats_query_get_tablesW(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                          int32_t* num_tables, WChar*** tables) {
  return TRACED(get_tables(extentStatsQuery, num_tables, tables), QUERY, OUT(num_tables),
                OUT_EACH(*tables, *num_tables));
}
int32_t GX_extent_stats_query_get_tables(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                         int32_t* num_tables, char*** tables) {
  return get_tables(extentStatsQuery, num_tables, tables);
}
void GX_extent_stats_query_free_tablesW(WChar** tables) {
  TRACED(std::free(tables), ADR(tables));
}
void GX_extent_stats_query_free_tables(char** tables) {
  std::free(tables);
}
int32_t GX_extent_stats_query_set_search_extent(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                const GX_ENVELOPE* envelope, uint32_t maxDepth) {
  return TRACED(set_extent(extentStatsQuery, envelope, maxDepth), QUERY, IN(envelope),
                IN(maxDepth));
}
int32_t GX_extent_stats_query_get_search_extent(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                GX_ENVELOPE* envelope, uint32_t* maxDepth) {
  return TRACED(get_extent(extentStatsQuery, envelope, maxDepth), QUERY, OUT(envelope),
                OUT(maxDepth));
}
int32_t GX_extent_stats_query_set_state(GX_EXTENT_STATS_QUERY* extentStatsQuery, int32_t state_id) {
  return TRACED(set_state(extentStatsQuery, state_id), QUERY, IN(state_id));
}
int32_t GX_extent_stats_query_get_state(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                        int32_t* state_id) {
  return TRACED(get_state(extentStatsQuery, state_id), QUERY, OUT(state_id));
}
int32_t GX_extent_stats_query_execute64(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                        int32_t* nExtents, GX_EXTENT_STATS** extentStats) {
  return TRACED(execute(extentStatsQuery, nExtents, extentStats), QUERY, OUT(nExtents),
                trace::after([&] {
                  GXS_apitrace_extent_stats("extentStats", *extentStats, *nExtents, trace::kOutput);
                }));
}
int32_t GX_extent_stats_query_execute(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                      int32_t* nExtents, GX_EXTENT_STATS_32** extentStats) {
  GX_EXTENT_STATS* wide = nullptr;
  const int32_t status =
      GX_extent_stats_query_execute64(extentStatsQuery, nExtents, extentStats ? &wide : nullptr);
  return status ? status : narrow_extents(nExtents, wide, extentStats);
}
