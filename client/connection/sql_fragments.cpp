/*
 * Supplies SQL fragments and whole statements for a connection's DBMS: filters, hash expressions,
 * page clauses, spatial analyses and joins. Exported functions add tracing around inner ones,
 * which check their arguments and, in most cases, send a command whose answer goes into the
 * caller's memory. The CTE filter and the bind order come from the DBMS id alone, without a
 * command. Fragments go into buffers that the caller provides, while analysis and join statements
 * are allocated for the caller to free. The narrow variants convert their text, call the wide
 * function and convert the result back.
 */
#include "kob/sql_fragments.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/analysis_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/quiet_request.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// Counted in units with the terminator included. The caller's buffer must have this much room,
// since its real size is not passed in; the hash room is per column.
constexpr int32_t kFilterRoom = 1062, kEntityRoom = 806, kHashRoom = 641;
constexpr int32_t kRelation = 8;  // a filter type
constexpr int32_t kPaging = 103005;

// Chooses between two limits of the connection: the allowed length for filters and hashes, the
// DBMS's own for the names in analyses and joins.
int32_t check_column(const Request& r, const WChar* column, bool by_dbms = false) {
  const Connection::NameLimit& limit = r.connection().column_names;
  return GXS_verify_column_name_length(column, by_dbms ? limit.dbms : limit.allowed);
}

// The last four values are the first four plus 256, for example 260 = 256 + 4. Sums of the small
// ones, such as 3, are refused.
bool is_shape_type(int32_t type) {
  constexpr int32_t kTypes[] = {1, 2, 4, 8, 257, 258, 260, 264};
  return std::ranges::find(kTypes, type) != std::end(kTypes);
}

// The text that a server made, into a buffer with room for `room` units.
auto out_text(WChar* text, int32_t room) {
  // The reader gets one unit less than the buffer holds, 1061 of 1062 for a filter, which leaves a
  // place for the terminating zero.
  return received([text, room](CHANLSYS* c) { return CH_read_safe_string(c, text, room - 1); });
}
// One of any length, for the caller to free.
auto out_statement(WChar** statement) {
  return received([statement](CHANLSYS* c) { return CH_read_dynamic_string(c, statement); });
}

int32_t get_spatial_filter(GX_CONNECTION* handle, const WChar* column, int32_t spatial_type,
                           int32_t filter_type, const WChar* relation, WChar* filter) {
  return quiet_request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 94001;
    constexpr size_t kRelationLength = 9;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (!column || !filter) return GXE_NULL_POINTER;
    // The relation counts for filter type 8 alone: there it must be given and have at most 9
    // units. For other types the argument is ignored and may be null.
    const bool has_relation = filter_type == kRelation;
    if (has_relation && !relation) return GXE_NULL_POINTER;
    if (has_relation && view(relation).size() > kRelationLength) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_column(r, column)) return status;
    return r.call(Command::GetSpatialFilterSql, column, spatial_type, filter_type,
                  sent([&](CHANLSYS* c) {
                    // Writes nothing for other filter types, so the relation is an optional last
                    // part of the message and not an empty string.
                    return has_relation ? CH_write_string(c, relation) : GXE_SUCCESS;
                  }),
                  out_text(filter, kFilterRoom));
  });
}

int32_t get_entity_filter(GX_CONNECTION* handle, const WChar* column, int32_t spatial_type,
                          int32_t shape_type, WChar* filter) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxColumn = 549;
    if (!column || !filter) return GXE_NULL_POINTER;
    // The column is measured against a fixed 549 units here, not against the connection's own
    // limit as in the other filters.
    if (view(column).size() > kMaxColumn || !is_shape_type(shape_type))
      return GXE_INVALID_PARAMETER;
    return r.call(Command::GetEntityFilterSql, column, spatial_type, shape_type,
                  out_text(filter, kEntityRoom));
  });
}

int32_t get_srid_filter(GX_CONNECTION* handle, const WChar* column, int32_t spatial_type,
                        int32_t srid, int32_t shape_type, WChar* filter) {
  return quiet_request(handle, [&](Request& r) {
    if (!column || !filter) return GXE_NULL_POINTER;
    if (int32_t status = check_column(r, column)) return status;
    if (!is_shape_type(shape_type)) return GXE_INVALID_PARAMETER;
    return r.call(Command::GetSRIDShapeTypeFilterSql, column, spatial_type, srid, shape_type,
                  out_text(filter, kFilterRoom));
  });
}

// The caller's buffer must hold 641 units for each column, so 1923 for three. A null list is
// refused before the handle is looked at.
int32_t get_hash(GX_CONNECTION* handle, int16_t count, const WChar* const* columns,
                 WChar* expression) {
  if (!columns) return GXE_NULL_POINTER;
  return quiet_request(handle, [&](Request& r) {
    if (!expression) return GXE_NULL_POINTER;
    if (count < 1) return GXE_INVALID_PARAMETER;
    // Null and empty names skip the length check. A failed check comes back as
    // GXE_INVALID_PARAMETER, whatever its own status was.
    for (int16_t i = 0; i < count; ++i) {
      if (!view(columns[i]).empty() && check_column(r, columns[i])) return GXE_INVALID_PARAMETER;
    }
    // A null name goes out as an empty string, so that the number of names still matches the count
    // sent in front of them. Writing stops at the first failure.
    const auto names = sent([&](CHANLSYS* c) {
      int32_t status = GXE_SUCCESS;
      for (int16_t i = 0; i < count && !status; ++i)
        status = CH_write_dynamic_string(c, columns[i] ? columns[i] : u"");
      return status;
    });
    return r.call(Command::GetOidHashSql, count, names, out_text(expression, kHashRoom * count));
  });
}

int32_t get_cte_filter(GX_CONNECTION* handle, int32_t type, WChar* filter) {
  return quiet_request(handle, [&](Request& r) {
    if (!filter) return GXE_NULL_POINTER;
    if (type != 1) return GXE_INVALID_PARAMETER;
    TextView text;
    // Both texts keep the rows with an even status. SQL Server has no MOD function, so it gets the
    // % operator.
    switch (r.connection().dbms_id) {
      case kOracle:
      case kInformix:
      case kDb2:
      case kPostgresql:
      case kDb2Zos:
      case kHana:
        text = u" MOD(status, 2) = 0 ";
        break;
      case kSqlServer:
        text = u" (status % 2) = 0 ";
        break;
      default:
        return GXE_DBMS_UNSUPPORTED;
    }
    // The room is derived from the text, not from the caller: the MOD form has 20 units and needs
    // 21 with its terminator, which the buffer must hold.
    return put({filter, text.size() + 1}, text);
  });
}

// --- Pages ---

int32_t get_paging(GX_CONNECTION* handle, int32_t* level) {
  // Set ahead of the request, so that the caller finds 0 and no stale level when the request
  // cannot start or a check fails.
  if (level) *level = 0;
  return quiet_request(
      handle,
      [&](Request& r) {
        if (!level) return GXE_NULL_POINTER;
        if (int32_t status = r.needs(kPaging)) return status;
        if (r.driver()) return r.driver()->get_pagination_support(level);
        const int32_t status = r.send(Command::GetPaginationSupport);  // the level comes by itself
        return status ? status : r.receive(out(level));
      },
      kAnyConnection);
}

int32_t get_bind_order(GX_CONNECTION* handle, int32_t* order) {
  if (order) *order = 0;
  return quiet_request(handle, [&](Request& r) {
    constexpr int32_t kNoMarkers = 0, kOffsetFirst = 1, kCountFirst = 2;
    if (!order) return GXE_NULL_POINTER;
    // Answered from the DBMS id alone. An id outside these lists gives an error but leaves 0 in
    // the result, the same number as kNoMarkers, so the caller has to look at the status to tell
    // them apart.
    switch (r.connection().dbms_id) {
      case kOracle:
      case kSqlServer:
      case kDb2:
      case kAltibase:
        *order = kOffsetFirst;
        return GXE_SUCCESS;
      case kInformix:
      case kDb2Zos:
      case kTeradata:
      case kBigquery:
        *order = kNoMarkers;
        return GXE_SUCCESS;
      case kPostgresql:
      case kSqlite:
      case kHana:
      case kDameng:
      case kRedshift:
      case kSnowflake:
        *order = kCountFirst;
        return GXE_SUCCESS;
      default:
        return GXE_INVALID_PARAMETER;
    }
  });
}

int32_t get_page_clause(GX_CONNECTION* handle, const WChar* order_by, WChar* clause) {
  return quiet_request(handle, [&](Request& r) {
    constexpr size_t kMaxOrder = 559;
    if (!clause) return GXE_NULL_POINTER;
    // PostgreSQL alone may leave the order out. An empty string is not null and passes this test
    // for the others, too.
    if (!order_by && r.connection().dbms_id != kPostgresql) return GXE_INVALID_PAGINATION;
    if (view(order_by).size() > kMaxOrder) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kPaging)) return status;
    return r.call(Command::GetPaginationSql, order_by, out_text(clause, kFilterRoom));
  });
}

// --- Statements ---

struct NamedColumn {
  // Borrows both pointers. Neither may be null, because check_names reads their first unit without
  // a test.
  const WChar *table, *column;
};

int32_t check_names(const Request& r, std::initializer_list<NamedColumn> names) {
  // Two passes, so that an empty name in any pair gives GXE_INVALID_PARAMETER before a length is
  // judged. check_join relies on this for the reason it sets.
  for (const auto& [table, column] : names) {
    if (!*table || !*column) return GXE_INVALID_PARAMETER;
  }
  for (const auto& [table, column] : names) {
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (int32_t status = check_column(r, column, true)) return status;
  }
  return GXE_SUCCESS;
}

int32_t check_list(const Request& r, int32_t count, const WChar* const* columns) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (count > INT16_MAX) return GXE_TOO_MANY_COLUMNS;  // than a server takes
  for (int32_t i = 0; i < count; ++i) {
    if (!columns[i]) return GXE_NULL_POINTER;
    if (!*columns[i]) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_column(r, columns[i], true)) return status;
  }
  return GXE_SUCCESS;
}

int32_t check_analysis(const Request& r, const GX_DBANALYSISINFO* info) {
  constexpr int32_t kLastOperation = 8;
  // Comparing four bytes takes in the terminating zero, so the tag must be exactly "DbA". It is
  // tested before other fields are read, as a structure of another kind would hold something else
  // in their places.
  if (!info || std::memcmp(info->tag, "DbA", 4)) return GXE_BAD_DBANALYSISINFO;
  if (!info->column_list) return GXE_NULL_POINTER;
  if (int32_t status = check_names(r, {{info->src_table_name, info->src_column_name},
                                       {info->tgt_table_name, info->tgt_column_name}})) {
    return status;
  }
  if (int32_t status = check_list(r, info->num_columns, info->column_list)) return status;
  // A well-formed structure with an operation that is not covered, such as source operation 2,
  // gets GXE_UNSUPPORTED. This comes last, so mistakes in the names are reported first.
  const bool is_known = (info->src_operation == 1 || info->src_operation == kLastOperation) &&
                        info->tgt_operation <= kLastOperation &&
                        (info->tgt_predicate == 0 || info->tgt_predicate == 1);
  return is_known ? GXE_SUCCESS : GXE_UNSUPPORTED;
}

int32_t check_join(const Request& r, const GX_DBSPATIALJOININFO* info) {
  if (!info || std::memcmp(info->tag, "DbJ", 4)) return GXE_BAD_DBSPATIALJOININFO;
  if (!info->tgt_column_list || !info->join_columns) return GXE_NULL_POINTER;
  // Sets a reason but does not return: the status comes from check_names, whose third pair holds
  // this column. Its first pass meets the empty name before any length is judged, so the result is
  // the same GXE_INVALID_PARAMETER that the reason is set for.
  if (!*info->tgt_id_column)
    TqsSetReason(GXE_INVALID_PARAMETER,
                 "the join needs a column that tells the rows of its target apart: "
                 "GX_dbspatialjoininfo_set_tgt_geom_id_column_name");
  if (int32_t status = check_names(r, {{info->join_table_name, info->join_column_name},
                                       {info->tgt_table_name, info->tgt_column_name},
                                       {info->tgt_table_name, info->tgt_id_column}})) {
    return status;
  }
  if (int32_t status = check_list(r, info->num_tgt_columns, info->tgt_column_list)) return status;
  if (info->num_join_columns < 1) return GXE_INVALID_PARAMETER;
  for (int16_t i = 0; i < info->num_join_columns; ++i) {
    // Treated as a list of two, so the column and its result name must both be given, not empty
    // and within the DBMS's limit.
    const WChar* names[] = {info->join_columns[i].column_name, info->join_columns[i].result_name};
    if (int32_t status = check_list(r, 2, names)) return status;
  }
  const bool is_known =
      info->join_operation >= 2 && info->join_operation <= 7 && info->join_type == 0;
  return is_known ? GXE_SUCCESS : GXE_UNSUPPORTED;
}

// The common path of analysis and join: `check` judges the structure, `write` puts it on the
// channel, and the statement comes back in memory of its own.
template <class Info, class Check, class Write>
int32_t get_statement(GX_CONNECTION* handle, const Info* info, WChar** statement, Command command,
                      Check&& check, Write&& write) {
  // Stands outside the request, so it takes effect even when the request cannot start or the
  // structure is refused.
  empty_list(statement);
  return request(handle, [&](Request& r) {
    if (int32_t status = check(r, info)) return status;
    if (!statement) return GXE_NULL_POINTER;
    const int32_t status = r.call(command, sent([&](CHANLSYS* c) { return write(c, info); }),
                                  out_statement(statement));
    // A statement may have arrived before the failure. It is freed here and the pointer set to
    // null, so the caller has nothing to free after a failed call.
    if (status) std::free(std::exchange(*statement, nullptr));
    return status;
  });
}

int32_t materialize(GX_CONNECTION* handle, const WChar* statement, const WChar* table, bool view) {
  return request(handle, [&](Request& r) {
    if (!statement || !table) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The inner call is an argument, so it has finished before changes_tables runs, which gets its
    // status together with the table concerned.
    return changes_tables(
        r, {table},
        r.call(Command::MaterializeSpatialAnalysisSql, dynamic(statement), table, int16_t{view}));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_spatial_filter_sqlW(GX_CONNECTION* handle, const WChar* column_name,
                                              int32_t native_spatial_type, int32_t filter_type,
                                              const WChar* cbm_matrix, WChar* sql_filter) {
  return TRACED(get_spatial_filter(handle, column_name, native_spatial_type, filter_type,
                                   cbm_matrix, sql_filter),
                ADR(handle), IN(column_name), IN(native_spatial_type), IN(filter_type),
                IN(cbm_matrix), ADR(sql_filter), OUT(sql_filter));
}
int32_t GX_connection_get_spatial_filter_sql(GX_CONNECTION* handle, const char* column_name,
                                             int32_t native_spatial_type, int32_t filter_type,
                                             const char* cbm_matrix, char* sql_filter) {
  // Null must be caught here: the wide function sees the local buffer below and could not notice
  // that sql_filter is missing.
  if (!column_name || !sql_filter) return GXE_NULL_POINTER;
  // For filter types other than 8, cbm_matrix is replaced by null and not read, just as the wide
  // function would ignore it.
  return call_wide(
      [&](const WChar* column, const WChar* matrix) {
        WChar wide[kFilterRoom] = u"";
        const int32_t status = GX_connection_get_spatial_filter_sqlW(
            handle, column, native_spatial_type, filter_type, matrix, wide);
        // The caller's buffer is written only after success and must have room for 1062 chars.
        return status ? status : put_narrow({sql_filter, kFilterRoom}, view(wide));
      },
      NarrowText{column_name, 549}, NarrowText{filter_type == kRelation ? cbm_matrix : nullptr});
}

int32_t GX_connection_get_entity_filter_sql(GX_CONNECTION* handle, const WChar* shape_col,
                                            int32_t native_spatial_type, int32_t tq_shape_type,
                                            WChar* sql_filter) {
  return TRACED(
      get_entity_filter(handle, shape_col, native_spatial_type, tq_shape_type, sql_filter),
      ADR(handle), IN(shape_col), IN(native_spatial_type), IN(tq_shape_type), ADR(sql_filter),
      OUT(sql_filter));
}
int32_t GX_connection_get_srid_shapetype_filter_sql(GX_CONNECTION* handle, const WChar* column_name,
                                                    int32_t native_spatial_type, int32_t srid,
                                                    int32_t tq_shape_type, WChar* sql_filter) {
  return TRACED(
      get_srid_filter(handle, column_name, native_spatial_type, srid, tq_shape_type, sql_filter),
      ADR(handle), IN(column_name), IN(native_spatial_type), IN(srid), IN(tq_shape_type),
      ADR(sql_filter), OUT(sql_filter));
}
int32_t GX_connection_get_oid_hash_sql(GX_CONNECTION* handle, int16_t num_columns,
                                       const WChar* const* columns, WChar* sql_expression) {
  return TRACED(get_hash(handle, num_columns, columns, sql_expression), ADR(handle),
                IN(num_columns), IN_EACH(columns, num_columns), ADR(sql_expression),
                OUT(sql_expression));
}
int32_t GX_connection_get_cte_filter(GX_CONNECTION* handle, int32_t cte_filter_type,
                                     WChar* cte_filter) {
  return TRACED(get_cte_filter(handle, cte_filter_type, cte_filter), IN(cte_filter_type),
                ADR(cte_filter), OUT(cte_filter));
}

int32_t GX_connection_get_pagination_support(GX_CONNECTION* handle, int32_t* support_level) {
  return TRACED(get_paging(handle, support_level), ADR(support_level), OUT(support_level));
}
int32_t GX_connection_get_pagination_bind_order(GX_CONNECTION* handle, int32_t* bind_order) {
  return TRACED(get_bind_order(handle, bind_order), ADR(bind_order), OUT(bind_order));
}
int32_t GX_connection_get_pagination_sqlW(GX_CONNECTION* handle, const WChar* order_by,
                                          WChar* paginate_clause) {
  return TRACED(get_page_clause(handle, order_by, paginate_clause), ADR(handle),
                IN(order_by).as("order by clause"), ADR(paginate_clause), OUT(paginate_clause));
}
int32_t GX_connection_get_pagination_sql(GX_CONNECTION* handle, const char* order_by,
                                         char* paginate_clause) {
  // order_by is not tested here, because null has a meaning that the wide function judges by DBMS.
  if (!paginate_clause) return GXE_NULL_POINTER;
  return call_wide(
      [&](const WChar* order) {
        WChar wide[kFilterRoom] = u"";
        const int32_t status = GX_connection_get_pagination_sqlW(handle, order, wide);
        return status ? status : put_narrow({paginate_clause, kFilterRoom}, view(wide));
      },
      NarrowText{order_by, 559});
}

// Looks behind the caller's pointer only after a call that has filled it.
static auto show_statement(WChar** statement) {
  // Captures the address and not the text, so *statement is read when the lambda runs, not when it
  // is built.
  return [statement] { GXS_apitrace_string("*sql_stmt", *statement, trace::kOutput); };
}

int32_t GX_connection_get_spatial_analysis_sql(GX_CONNECTION* handle,
                                               const GX_DBANALYSISINFO* db_analysisinfo,
                                               WChar** sql_stmt) {
  return TRACED(
      get_statement(handle, db_analysisinfo, sql_stmt, Command::GenerateSpatialAnalysisSql,
                    check_analysis, CH_write_dbanalysis_info),
      ADR(handle), ADR(db_analysisinfo), IN(db_analysisinfo),
      trace::after(show_statement(sql_stmt)));
}
int32_t GX_connection_get_spatial_join_sql(GX_CONNECTION* handle,
                                           const GX_DBSPATIALJOININFO* db_spatialjoininfo,
                                           WChar** sql_stmt) {
  return TRACED(get_statement(handle, db_spatialjoininfo, sql_stmt, Command::GenerateSpatialJoinSql,
                              check_join, CH_write_dbspatialjoin_info),
                ADR(handle), IN(db_spatialjoininfo), trace::after(show_statement(sql_stmt)));
}
int32_t GX_connection_materialize_spatial_analysis_sql(GX_CONNECTION* handle, const WChar* sql_stmt,
                                                       const WChar* table_name,
                                                       int32_t create_view) {
  // Any nonzero flag counts as true and is sent as 1, so a create_view of 5 has the same effect as
  // 1.
  return TRACED(materialize(handle, sql_stmt, table_name, create_view != 0), ADR(handle),
                IN(sql_stmt), IN(table_name), IN_AS(bool, &create_view).as("create_view?"));
}
