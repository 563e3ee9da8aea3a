// Tables whose values move to other storage or other keys, that expire, and whose inserts are
// checked before they are tried.
#include "kob/table_services.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/system/date.h"
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/stream/sql_question.h"
#include "client/table/column_parts.h"
#include "client/table/found_names.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/layer.h"
#include "kob/registration.h"
#include "kob/table_metadata.h"

namespace kob {
namespace {

// Counted in characters without the final zero: a keyword of 31 passes, one of 32 is refused.
constexpr size_t kMaxServedColumn = 128, kMaxServedKeyword = 31;

// Checks the arguments first, then the server's release, and only then sends the command, so a bad
// name is reported as such on an old server too.
int32_t migrate_binary(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                       const WChar* keyword) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 93000;
    if (!table || !column || !keyword) return GXE_NULL_POINTER;
    if (!*keyword || view(keyword).size() > kMaxServedKeyword) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_and_column(table, column, r.connection().column_names.dbms))
      return status;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::MigrateAttributeBinaryStorage, table, column, keyword);
  });
}

// --- Keys between tables ---

struct Side {
  // Borrowed from the caller and first in the struct, since the exported function fills a side by
  // position with just these three. The fields below are filled later by find_known_names and
  // find_added_rows.
  const WChar *table, *objectid, *globalid;
  // Stays empty if the table has no such second table; tables_of and migrate_keys test for that.
  Text adds_table = {};
  ColumnParts object_parts = {}, global_parts = {};
  FoundNames names = {};  // the object ids come first
};

// Nobody may write into the table meanwhile. On SQLite who writes is alone in any case.
Text lock_sql(int32_t dbms, const Text& table) {
  // An empty text means that there is nothing to run, and run_all skips it. With NOWAIT the
  // statement fails at once if somebody else holds the table, instead of waiting.
  switch (dbms) {
    case kSqlite:
      return {};
    case kSqlServer:
      return u"SELECT 1 FROM " + table + u" WITH (TABLOCKX, HOLDLOCK)";
    case kInformix:
    case kDb2:
    case kDb2Zos:
      return u"LOCK TABLE " + table + u" IN EXCLUSIVE MODE";
    default:
      return u"LOCK TABLE " + table + u" IN EXCLUSIVE MODE NOWAIT";
  }
}

// Copies the global id of each origin row into the destination rows that refer to it by object id.
// Both sides must have their names found, with the object id at 0 and the global id at 1.
Text update_sql(int32_t dbms, const Side& origin, const Text& from, const Side& destination,
                const Text& to) {
  const auto name = [dbms](const Text& column) { return as_identifier(NamePart(column), dbms); };
  const Text og = name(origin.names.columns[1]), oo = name(origin.names.columns[0]),
             dg = name(destination.names.columns[1]), key = name(destination.names.columns[0]);
  // The inner join leaves out destination rows without an origin, so this form needs no WHERE.
  if (dbms == kSqlServer)
    return u"UPDATE dest SET dest." + dg + u" = origin." + og + u" FROM " + to +
           u" dest INNER JOIN " + from + u" origin ON   origin." + oo + u" = dest." + key + u" ";
  // Closes the bracket that each of the two subqueries below opens. For origin a(oid, gid) and
  // destination b(foid, fgid) the first is (SELECT DISTINCT origin.gid FROM a origin WHERE
  // origin.oid = dest.foid).
  const Text match = u" FROM " + from + u" origin WHERE origin." + oo + u" = dest." + key + u")";
  // The outer WHERE keeps rows without a match as they are. Otherwise they would be set to null,
  // and the update from the second origin table would wipe what the first had filled in. DISTINCT
  // folds equal rows into one, as a subquery used as a value may give only one.
  return u"UPDATE " + to + (dbms == kSqlite ? u" AS" : u"") + u" dest SET " + dg +
         u" = (SELECT DISTINCT origin." + og + match + u" WHERE dest." + key +
         u" = (SELECT DISTINCT origin." + oo + match;
}

// Stops at the first failure and returns its status; the statements after it are not run.
int32_t run_all(Request& r, const std::vector<Text>& statements) {
  for (const Text& sql : statements)
    if (int32_t status = sql.empty() ? 0 : run_statement(r, sql)) return status;
  return GXE_SUCCESS;
}

// The rows that all states have in common can be changed only while this one is there, which must
// be gone before anybody else can write.
int32_t run_with_open_base(Request& r, int32_t dbms, const std::vector<Text>& statements) {
  const Text states = dbms == kPostgresql ? u"kob_store.kob_states" : u"kob_states";
  return in_transaction(r, [&] {
    int32_t status = run_statement(r, u"INSERT INTO " + states + u" VALUES (-1, 0, '', 0, 0, 0)");
    if (status) return status;
    status = run_all(r, statements);
    // The DELETE below runs even after a failure and may overwrite the connection's error. It is
    // kept here and put back, so that the caller sees why the statements failed. The status of the
    // DELETE counts only if they succeeded.
    const GX_ERROR error = r.connection().error;
    const int32_t closed = run_statement(r, u"DELETE FROM " + states + u" WHERE state_id = -1");
    if (status) r.connection().error = error;
    return status ? status : closed;
  });
}

int32_t split_columns(GX_CONNECTION* handle, Side* side) {
  const int32_t status = split_column(handle, side->globalid, &side->global_parts);
  return status ? status : split_column(handle, side->objectid, &side->object_parts);
}

// The names that the database has for the table and its columns.
int32_t find_known_names(GX_CONNECTION* handle, int32_t dbms, Side* side) {
  if (int32_t status = split_columns(handle, side)) return status;
  // This order decides the places in names.columns, on which update_sql relies. The views point
  // into the side's own parts, which must not change while they are used.
  const TextView columns[] = {view(side->object_parts.column), view(side->global_parts.column)};
  // All three names are checked before the catalogue is asked about any of them.
  for (const TextView name : {view(side->table), columns[0], columns[1]})
    if (int32_t status = check_identifiers(name, dbms)) return status;
  return find_names(handle, dbms, view(side->table), {columns[0], columns[1]}, &side->names);
}

// The table, and the one with the rows that were added to its versions.
std::vector<Text> tables_of(const Side& side, int32_t dbms) {
  // One name or two, with the table itself first. They are ready to be put into SQL.
  std::vector<Text> names = {as_identifiers(side.names.table, dbms)};
  if (!side.adds_table.empty()) names.push_back(as_identifiers(side.adds_table, dbms));
  return names;
}

// Finds the names of both sides, then builds all statements before it runs the first. The sides
// are taken by value because they are filled in here.
int32_t migrate_keys(GX_CONNECTION* handle, Side origin, Side destination) {
  return request(handle, [&](Request& r) {
    for (const Side& side : {origin, destination})
      if (!side.table || !side.objectid || !side.globalid) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    // Pointers, because a braced list copies its elements: a loop over the sides themselves would
    // fill copies that are then lost.
    for (Side* side : {&origin, &destination})
      if (int32_t status = find_known_names(handle, dbms, side)) return status;
    for (Side* side : {&origin, &destination})
      if (int32_t status = find_added_rows(handle, dbms, side->table, &side->adds_table))
        return status;
    std::vector<Text> statements;
    // All locks come before the first update. Only destination tables are locked, as the origin is
    // just read.
    for (const Text& to : tables_of(destination, dbms)) statements.push_back(lock_sql(dbms, to));
    // Every destination table is updated from every origin table, since rows of either may refer
    // to rows of either. If both sides have added rows, that makes 2 locks and 4 updates.
    for (const Text& to : tables_of(destination, dbms))
      for (const Text& from : tables_of(origin, dbms))
        statements.push_back(update_sql(dbms, origin, from, destination, to));
    if (is_our_server(dbms) && !destination.adds_table.empty())
      return run_with_open_base(r, dbms, statements);
    // PostgreSQL locks a table within a transaction only.
    return dbms == kPostgresql ? in_transaction(r, [&] { return run_all(r, statements); })
                               : run_all(r, statements);
  });
}

// --- Expiration ---

bool is_bigquery(GX_CONNECTION* handle) {
  // If the DBMS can't be told, the answer is no, and callers return GXE_DBMS_UNSUPPORTED rather
  // than the status of this question.
  int32_t dbms = 0;
  return !GXS_get_dbms_id(handle, &dbms) && dbms == kBigquery;
}

int32_t check_expiring(const WChar* table) {
  if (!table) return GXE_NULL_POINTER;
  return !*table || view(table).size() > kMaxTableName ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// A dataset, which may be that of another project.
Text in_project(const WChar* project, const WChar* dataset) {
  // Each part becomes an identifier by itself, so that the dot between them stays a separator. An
  // empty project leaves the dataset alone.
  const Text name = as_identifier(NamePart(view(dataset)), kBigquery);
  return *project ? as_identifier(NamePart(view(project)), kBigquery) + u"." + name : name;
}

// TIMESTAMP "2030-01-31T00:00:00.000Z", as the option is kept.
int32_t parse_expiration(Text text, double* expiration) {
  constexpr TextView kWord = u"TIMESTAMP ";
  // Leaves the quoted date, from which the first and last characters are cut below:
  // "2030-01-31T00:00:00.000Z" becomes 2030-01-31T00:00:00.000Z. The loop ends because each round
  // shortens the text.
  for (size_t i; (i = text.find(kWord)) != Text::npos;) text.erase(i, kWord.size());
  // With fewer than two characters the unsigned size() - 2 would wrap around.
  if (text.size() < 2) return GXE_INVALID_DATE;
  text = text.substr(1, text.size() - 2);
  GX_TM date{};
  int32_t milliseconds = 0;
  if (int32_t status = GXS_ISO8601_date_to_kob_date(text.c_str(), &date, &milliseconds))
    return status;
  GXS_OleDateFromTm(&date, milliseconds, expiration);
  return GXE_SUCCESS;
}

int32_t get_expiration(GX_CONNECTION* handle, const WChar* name, double* expiration) {
  if (!is_bigquery(handle)) return GXE_DBMS_UNSUPPORTED;
  // The end of the stream means that nothing was found, so it is told as GXE_OBJECT_NOT_FOUND,
  // both for the name and for the option. Other statuses pass unchanged.
  const auto missing = [](int32_t status) {
    return status == GXE_STREAM_FINISHED ? GXE_OBJECT_NOT_FOUND : status;
  };
  return request(handle, [&](Request& r) {
    if (!expiration) return GXE_NULL_POINTER;
    if (int32_t status = check_expiring(name)) return status;
    WChar database[129] = u"", owner[1025] = u"", table[160] = u"", column[129] = u"";
    if (int32_t status =
            GX_table_parse_qualified_nameW(handle, name, database, owner, table, column, 0))
      return missing(status);
    // A name without an owner is looked for in the dataset named like the user.
    if (!*owner)
      if (int32_t status = GX_connection_get_user_nameW(handle, owner)) return status;
    Text text;
    // The table is compared as a literal, while project and dataset are part of the path. Both
    // sides are normalized, so that an accented letter matches whether it is stored as one
    // character or as a letter with a combining mark.
    const Text sql = u"SELECT option_value FROM " + in_project(database, owner) +
                     u".INFORMATION_SCHEMA.TABLE_OPTIONS WHERE option_name = "
                     u"'expiration_timestamp' AND NORMALIZE(table_name,NFKC) = NORMALIZE(" +
                     as_literal(NamePart(view(table)).letters, kBigquery) + u",NFKC)";
    const int32_t status = ask_text(r, sql.c_str(), &text);
    return status ? missing(status) : parse_expiration(text, expiration);
  });
}

// Turns the date into text, looks up the table's full name and kind, and sends one ALTER
// statement.
int32_t set_expiration(GX_CONNECTION* handle, const WChar* name, double expiration) {
  if (!is_bigquery(handle)) return GXE_DBMS_UNSUPPORTED;
  return request(handle, [&](Request& r) {
    if (int32_t status = check_expiring(name)) return status;
    // NaN and the infinities have no calendar date and must not reach the conversion.
    if (!std::isfinite(expiration)) return GXE_INVALID_DATE;
    GX_TM date{};
    int32_t milliseconds = 0;
    WChar time[64] = u"";
    GXS_TmFromOleDate(expiration, &milliseconds, &date);
    if (int32_t status = GXS_kob_date_to_ISO8601_date(&date, milliseconds, 0, time)) return status;
    GX_TABLE_METADATA* made = nullptr;
    // From here on the record is owned by the pointer below, which frees it on every return.
    if (int32_t status = GX_table_metadata_create(&made)) return status;
    const std::unique_ptr<GX_TABLE_METADATA, decltype(&GX_table_metadata_free)> metadata(
        made, GX_table_metadata_free);
    if (int32_t status = GX_table_metadata_getW(handle, name, GX_TABLE_METADATA_COLUMNS, made))
      return status;
    // BigQuery wants the kind of object in the ALTER statement. The materialized flag is tested
    // first, so it wins if both flags are set.
    const Text kind = made->is_materialized_view ? u"MATERIALIZED VIEW"
                      : made->is_view            ? u"VIEW"
                                                 : u"TABLE";
    return run_statement(r, u"ALTER " + kind + u" " + in_project(made->database, made->owner) +
                                u"." + as_identifier(NamePart(view(made->table_name)), kBigquery) +
                                u" SET OPTIONS(expiration_timestamp = TIMESTAMP \"" + time +
                                u"\")");
  });
}

// --- Inserts ---

bool needs_value(const GX_COLUMN_METADATA& column) {
  // True if the database has nothing to put in by itself: no null, no generated number, no
  // default. An empty default counts as none.
  return !column.nulls_allowed && !column.auto_incrementing && view(column.default_value).empty();
}

// Works on the record alone and asks no server, so its answer is as good as the record's
// permissions and columns. The whole list of names is checked before the record is looked at.
int32_t check_insert(const GX_TABLE_METADATA* table, int32_t count, const WChar* const* names) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!names) return GXE_NULL_POINTER;
  for (int32_t i = 0; i < count; ++i) {
    if (!names[i]) return GXE_NULL_POINTER;
    if (!*names[i]) return GXE_INVALID_PARAMETER;
  }
  // Must come before any field of the record is read.
  if (int32_t status = record::check(table)) return status;
  if (!table->columns || table->num_columns < 1) return GXE_BAD_TABLE_METADATA;
  if (!(table->permissions & GX_INSERT_PRIVILEGE)) return GXE_NO_PERMISSION;
  const std::span columns(table->columns, static_cast<size_t>(table->num_columns));
  // Runs parallel to the columns. A name given twice marks the same place twice and is no error.
  std::vector<bool> is_given(columns.size());
  for (int32_t i = 0; i < count; ++i) {
    const auto found = std::ranges::find_if(columns, [&](const GX_COLUMN_METADATA& column) {
      return equal_ignoring_case(view(column.column_name), view(names[i]));
    });
    if (found == columns.end()) return GXE_COLUMN_NOT_FOUND;
    if (found->is_read_only) return GXE_INSERT_WOULD_FAIL;
    is_given[found - columns.begin()] = true;
  }
  // With id auto-incrementing, name neither nullable nor with a default, and note nullable, an
  // insert of note alone fails on name, while one of name alone passes.
  for (size_t i = 0; i < columns.size(); ++i)
    if (!is_given[i] && needs_value(columns[i])) return GXE_INSERT_WOULD_FAIL;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_migrate_attribute_binaryW(GX_CONNECTION* handle, const WChar* table,
                                           const WChar* column, const WChar* config_keyword) {
  return TRACED(migrate_binary(handle, table, column, config_keyword), ADR(handle), IN(table),
                IN(column), IN(config_keyword));
}
int32_t GX_table_migrate_attribute_binary(GX_CONNECTION* handle, const char* table,
                                          const char* column, const char* config_keyword) {
  // Each text goes with the greatest length allowed for it, the same limits that the wide path
  // checks.
  return call_wide(GX_table_migrate_attribute_binaryW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{column, kMaxServedColumn},
                   NarrowText{config_keyword, kMaxServedKeyword});
}
// Takes wide text although its name has no W at the end.
int32_t GX_table_migrate_relationship_class_key(
    GX_CONNECTION* handle, const WChar* origin_table_name, const WChar* origin_objectid_column,
    const WChar* origin_globalid_column, const WChar* destination_table_name,
    const WChar* destination_objectid_fk_column, const WChar* destination_globalid_fk_column) {
  return TRACED(
      migrate_keys(
          handle, {origin_table_name, origin_objectid_column, origin_globalid_column},
          {destination_table_name, destination_objectid_fk_column, destination_globalid_fk_column}),
      ADR(handle), IN(origin_table_name), IN(origin_objectid_column), IN(origin_globalid_column),
      IN(destination_table_name), IN(destination_objectid_fk_column),
      IN(destination_globalid_fk_column));
}
int32_t GX_table_get_expiration(GX_CONNECTION* connection, const WChar* table, double* expiration) {
  return TRACED(told_by(connection, get_expiration(connection, table, expiration)), ADR(connection),
                IN(table), OUT_AS(oledate, expiration));
}
int32_t GX_table_set_expiration(GX_CONNECTION* connection, const WChar* table,
                                double new_expiration) {
  return TRACED(told_by(connection, set_expiration(connection, table, new_expiration)),
                ADR(connection), IN(table), IN_AS(oledate, new_expiration));
}
int32_t GX_table_validate_insertW(const GX_TABLE_METADATA* table_md, int32_t num_columns,
                                  const WChar* const* columns) {
  return TRACED(check_insert(table_md, num_columns, columns), ADR(table_md), IN(num_columns),
                IN_EACH(columns, num_columns));
}
int32_t GX_table_validate_insert(const GX_TABLE_METADATA* table_md, int32_t num_columns,
                                 const char* const* columns) try {
  // Checked before the array is made, because its size comes from this count.
  if (num_columns < 1) return GXE_INVALID_PARAMETER;
  const WidenedArray wide(num_columns, columns);
  return wide.status() ? wide.status()
                       : GX_table_validate_insertW(table_md, num_columns, wide.get());
} catch (const std::bad_alloc&) {
  // Widening the names allocates memory; the exception is turned into a status here so that it
  // doesn't leave a function called from C.
  return GXE_OUT_OF_MEMORY;
}
