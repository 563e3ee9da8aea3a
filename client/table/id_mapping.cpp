// Object ids and global ids that should belong to each other one to one.
#include <vector>

#include "base/system/decimal.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/text_list.h"
#include "client/connection/dbms_id.h"
#include "client/layer/table_rows.h"
#include "client/stream/sql_question.h"
#include "client/table/column_parts.h"
#include "client/table/found_names.h"
#include "client/trace/traced.h"
#include "kob/table_services.h"

namespace kob {
namespace {

// Both are already written as identifiers for the DBMS, because find_sql() puts them into the SQL
// just as they are.
struct Columns {
  Text object, global;
};

// Rows whose value in `repeated` has several partners in `other`.
Text find_sql(const Columns& columns, const Text& table, const Text& repeated, const Text& other) {
  // Works from the inside out: distinct pairs, then the number of partners for each value, then
  // the rows of values with more than one. With the rows (1,A), (1,B), (2,C), (2,C) and the object
  // id as `repeated`, 1 has two partners and both its rows come back; 2 has one, as its equal rows
  // count once.
  return u"  SELECT " + columns.object + u", " + columns.global + u" FROM " + table + u"   WHERE " +
         repeated + u" IN (     SELECT v1." + repeated + u" FROM (       SELECT v." + repeated +
         u", COUNT(v." + other + u") AS ID_COUNT FROM         (SELECT DISTINCT " + columns.object +
         u", " + columns.global + u" FROM " + table + u") v      GROUP BY v." + repeated +
         u" ) v1    WHERE v1.ID_COUNT > 1 ) ";
}
Text find_in_all_sql(const Columns& columns, const std::vector<Text>& tables, const Text& repeated,
                     const Text& other) {
  // The list must have a first entry, the table itself. A second one, if there, is the table of
  // added rows; nothing behind it is read.
  const Text first = find_sql(columns, tables[0], repeated, other);
  if (tables.size() < 2) return first;
  return u"SELECT DISTINCT " + columns.object + u", " + columns.global + u" FROM (" + first +
         u" UNION " + find_sql(columns, tables[1], repeated, other) + u") v2";
}

// NULL is an id, too: an empty text.
int32_t without_null(int32_t status) {
  // The text that the caller passes in stays empty on NULL, so it has to be empty beforehand.
  return status == GXE_NULL_VALUE ? GXE_SUCCESS : status;
}
int32_t read_object_id(GX_STREAM* stream, Text* id) {
  int64_t number = 0;
  const int32_t status = get_number(stream, &number);
  // The test must see the status before NULL is turned into success; otherwise a NULL id would be
  // written as 0.
  if (!status) *id = decimal(number);
  return without_null(status);
}

// The limit holds for both searches together, as they fill the same list. If the first one finds
// 500 pairs, the second still runs its question but fetches no row.
constexpr size_t kMostPairs = 500;

// "global id, tab, object id", or the other way round.
int32_t add_pairs(GX_CONNECTION* handle, const Text& sql, bool global_first,
                  std::vector<Text>* pairs) {
  OwnStream stream;
  int32_t status = run_question(handle, sql.c_str(), &stream);
  // The room is checked before the fetch, so no row is read only to be dropped. The loop ends with
  // GXE_STREAM_FINISHED when the rows run out, which is turned into success below.
  while (!status && pairs->size() < kMostPairs && !(status = GX_stream_fetch(stream.get()))) {
    Text object, global;
    status = read_object_id(stream.get(), &object);
    if (!status) status = without_null(read_text(stream.get(), 2, &global));
    if (!status) pairs->push_back(global_first ? global + u"\t" + object : object + u"\t" + global);
  }
  return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
}

int32_t find_invalid(GX_CONNECTION* handle, const WChar* table, const WChar* object_column,
                     const WChar* global_column, int32_t* count, WChar*** list) {
  // Comes ahead of the checks, so that an early return leaves no old list with the caller.
  empty_list(count, list);
  return request(handle, [&](Request&) {
    constexpr size_t kRoom = 49;
    if (!table || !object_column || !global_column || !count || !list) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    ColumnParts object, global;
    Text adds_table;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (int32_t status = split_column(handle, global_column, &global)) return status;
    if (int32_t status = split_column(handle, object_column, &object)) return status;
    if (int32_t status = find_added_rows(handle, dbms, table, &adds_table)) return status;
    // All three names are checked before any of them is used to look up the real ones.
    for (const WChar* name : {table, view(object.column).data(), view(global.column).data()})
      if (int32_t status = check_identifiers(view(name), dbms)) return status;
    FoundNames names;
    if (int32_t status = find_names(handle, dbms, view(table),
                                    {view(object.column), view(global.column)}, &names))
      return status;
    // The order follows the list given to find_names(): object id first, global id second.
    // Swapping one without the other would search the wrong way round.
    const Columns columns = {as_identifier(NamePart(names.columns[0]), dbms),
                             as_identifier(NamePart(names.columns[1]), dbms)};
    std::vector<Text> tables = {as_identifiers(names.table, dbms)}, pairs;
    if (!adds_table.empty()) tables.push_back(as_identifiers(adds_table, dbms));
    // Looks for global ids with several object ids, then for the reverse, and the id that repeats
    // stands in front. A pair can turn up in both forms: with (1,A), (1,B) and (2,A), the row
    // (1,A) is listed once as A, 1 and once as 1, A.
    int32_t status = add_pairs(
        handle, find_in_all_sql(columns, tables, columns.global, columns.object), true, &pairs);
    if (!status)
      status = add_pairs(handle, find_in_all_sql(columns, tables, columns.object, columns.global),
                         false, &pairs);
    // Pairs from the first search are not handed out when the second one fails.
    return status ? status : give_texts(pairs, count, list, kRoom);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_validate_objectid_to_globalid_mapping(
    GX_CONNECTION* handle, const WChar* table_name, const WChar* objectid_column,
    const WChar* globalid_column, int32_t* num_invalid_ids, WChar*** invalid_ids) {
  return TRACED(find_invalid(handle, table_name, objectid_column, globalid_column, num_invalid_ids,
                             invalid_ids),
                ADR(handle), IN(table_name), IN(objectid_column), IN(globalid_column),
                OUT(num_invalid_ids), OUT_EACH(*invalid_ids, *num_invalid_ids));
}
