// Indexes that only SQL can make: of some rows, or in an order of their own.
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/stream/sql_question.h"
#include "client/table/found_names.h"
#include "client/table/indexes.h"
#include "client/trace/traced.h"
#include "kob/table_index.h"

namespace kob {
namespace {

Text column_list(const FoundNames& names, const GX_INDEXINFO& index, int32_t dbms) {
  Text list;
  for (int16_t i = 0; i < index.num_columns; ++i)
    list.append(i ? u", " : u"")
        .append(as_identifier(NamePart(names.columns[i]), dbms))
        .append(index.ascending[i] ? u" ASC" : u" DESC");
  return list;
}

// Where an index can't leave rows out it has NULL for them, which it does not keep.
Text statement(int32_t dbms, const FoundNames& names, const GX_INDEXINFO& index) {
  const Text begin = Text(u"CREATE ") + (index.unique ? u"UNIQUE" : u"") + u" INDEX " +
                     as_identifiers(view(index.index_name), dbms) + u" ON " +
                     as_identifiers(names.table, dbms) + u" (";
  if (!index.filter_expr) return begin + column_list(names, index, dbms) + u") ";
  const Text column = as_identifier(NamePart(names.columns[0]), dbms), filter = index.filter_expr;
  switch (dbms) {
    case kDb2:
      return begin + u"CASE WHEN (" + filter + u") THEN " + column +
             u" ELSE NULL END) EXCLUDE NULL KEYS";
    case kOracle:
      return begin + u"CASE WHEN ((" + filter + u") AND 1=1) THEN " + column + u" END) ";
    default:
      return begin + column + u") WHERE (" + filter + u")";
  }
}

// PostgreSQL cuts a longer name, and takes whatever is called by the rest.
bool is_cut(int32_t dbms, const WChar* name) {
  constexpr size_t kMostBytes = 63;
  return dbms == kPostgresql && narrow(view(name)).value_or("").size() > kMostBytes;
}

int32_t check(const Request& r, int32_t dbms, const GX_INDEXINFO* index) {
  if (int32_t status = record::check(index)) return status;
  if (int32_t status = check_index_name(r, index->index_name)) return status;
  if (index->filter_expr && (!*index->filter_expr || index->num_columns > 1))
    return GXE_INVALID_PARAMETER;
  if (is_cut(dbms, index->index_name)) return GXE_INDEX_NAME_TOO_LONG;
  if (int32_t status =
          check_index_columns(r, index->num_columns, index->column_names, index->ascending))
    return status;
  for (int16_t i = 0; i < index->num_columns; ++i)
    if (is_cut(dbms, index->column_names[i])) return GXE_COLUMN_NOT_FOUND;
  return GXE_SUCCESS;
}

int32_t create_all(GX_CONNECTION* handle, const WChar* table, int16_t count,
                   const GX_INDEXINFO* const* indexes) {
  return request(handle, [&](Request& r) {
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kOracle && dbms != kSqlServer && dbms != kDb2 && dbms != kPostgresql &&
        dbms != kSqlite)
      return GXE_NOT_IMPLEMENTED;
    if (!table || !indexes) return GXE_NULL_POINTER;
    if (int32_t status = check_existing_table(table)) return status;
    if (count < 1) return GXE_INVALID_PARAMETER;
    for (int16_t i = 0; i < count; ++i)
      if (int32_t status = check(r, dbms, indexes[i])) return status;
    OwnStream stream;
    int32_t status = GXE_SUCCESS;
    for (int16_t i = 0; i < count && !status; ++i) {
      std::vector<TextView> columns;
      for (int16_t j = 0; j < indexes[i]->num_columns; ++j)
        columns.push_back(view(indexes[i]->column_names[j]));
      FoundNames names;
      status = find_names(handle, dbms, view(table), columns, &names);
      if (!status) status = check_identifiers(view(indexes[i]->index_name), dbms);
      if (!status)
        status = run_question(handle, statement(dbms, names, *indexes[i]).c_str(), &stream);
    }
    if (status) keep_error(r, stream.get());
    return status;
  });
}

int32_t create(GX_CONNECTION* handle, const WChar* table, const WChar* column, bool unique,
               bool ascending, const WChar* collation, const WChar* index, bool if_missing) {
  return any_request(handle, [&](Request& r) {
    if (!table || !column || !index) return GXE_NULL_POINTER;
    if (!*table || view(table).size() > kMaxTablePart) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.allowed))
      return status;
    if (int32_t status = check_index_name(r, index)) return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kSqlite) return GXE_DBMS_UNSUPPORTED;
    const auto name = [](const WChar* text) {
      return as_identifier(NamePart(view(text)), kSqlite);
    };
    Text sql = Text(u"CREATE ") + (unique ? u"UNIQUE " : u"") + u"INDEX " +
               (if_missing ? u"IF NOT EXISTS " : u"") + name(index) + u" ON " +
               as_identifiers(view(table), kSqlite) + u" (" + name(column);
    if (!view(collation).empty()) sql += u" COLLATE " + name(collation);
    OwnStream stream;
    return run_question(handle, (sql + (ascending ? u" ASC)" : u" DESC)")).c_str(), &stream);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_create_indexes_with_info(GX_CONNECTION* handle, const WChar* table,
                                          int16_t num_indexes,
                                          GX_INDEXINFO* const* index_info_list) {
  return TRACED(create_all(handle, table, num_indexes, index_info_list), ADR(handle), IN(table),
                IN(num_indexes), IN_EACH(index_info_list, num_indexes));
}
int32_t GX_table_create_index_with_collation(GX_CONNECTION* handle, const WChar* table,
                                             const WChar* column, int32_t unique, int32_t ascending,
                                             const WChar* collation, const WChar* index_name,
                                             int32_t ifnotexists) {
  return TRACED(
      create(handle, table, column, unique, ascending, collation, index_name, ifnotexists),
      ADR(handle), IN(table), IN(column), IN_AS(bool, unique), IN_AS(bool, ascending),
      IN(collation), IN(index_name), IN_AS(bool, ifnotexists));
}
