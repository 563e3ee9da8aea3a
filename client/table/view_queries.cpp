// What hangs on a table or a view, asked for by SQL.
#include <algorithm>
#include <cctype>
#include <memory>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/host.h"
#include "base/system/table_name_checks.h"
#include "base/system/text_list.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/stream/sql_question.h"
#include "client/table/found_names.h"
#include "client/table/row_count.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/connection_user.h"
#include "kob/table.h"
#include "kob/view.h"

namespace kob {
namespace {

struct TableParts {
  Text owner, table;
};

int32_t split(GX_CONNECTION* handle, const WChar* name, TableParts* parts) {
  WChar database[129] = {}, owner[129] = {}, table[160] = {}, column[129] = {};
  const int32_t status =
      GX_table_parse_qualified_nameW(handle, name, database, owner, table, column, 0);
  *parts = {owner, table};
  return status;
}

// --- Views above a table ---

// One view with its owner in each row. The catalogue has a registered owner without the quotes that
// it may have. A view hangs on itself, too.
Text dependent_views(const Text& of) {
  return u"SELECT distinct kobreg.owner as owner, kobreg.table_name as viewname FROM pg_depend d "
         u"JOIN pg_rewrite r on d.objid = r.oid JOIN pg_class c on r.ev_class = c.oid JOIN "
         u"pg_namespace n on c.relnamespace = n.oid JOIN pg_class t on d.refobjid = t.oid JOIN "
         u"kob.KOB_table_registry kobreg on n.nspname = regexp_replace(regexp_replace("
         u"kobreg.owner, '^\"', ''),'\"$', '') AND c.relname = kobreg.table_name WHERE t.oid = "
         u"to_regclass(" +
         as_literal(of, kPostgresql) + u") AND c.oid <> t.oid AND c.relkind in ('v', 'm')";
}

// `of` is a table or a view as SQL takes it.
int32_t add_views(GX_CONNECTION* handle, const Text& of, std::vector<Text>* views,
                  std::vector<Text>* identifiers) {
  OwnStream stream;
  int32_t status = run_question(handle, dependent_views(of).c_str(), &stream);
  if (lacks_engine_tables(handle, status)) return GXE_SUCCESS;
  while (!status && !(status = GX_stream_fetch(stream.get()))) {
    Text owner, name;
    if (int32_t failed = read_text(stream.get(), 1, &owner)) return failed;
    if (int32_t failed = read_text(stream.get(), 2, &name)) return failed;
    const Text found = owner + u"." + name;
    // Two ways can lead to a view, which is there only once.
    if (std::ranges::find(*views, found) != views->end()) continue;
    NamePart schema(owner), table(name);
    schema.is_exact = table.is_exact = true;
    views->push_back(found);
    identifiers->push_back(as_identifier(schema, kPostgresql) + u"." +
                           as_identifier(table, kPostgresql));
  }
  return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
}

int32_t get_views(GX_CONNECTION* handle, const WChar* table, int32_t* count, WChar*** list) {
  empty_list(count, list);
  return request(handle, [&](Request&) {
    constexpr size_t kRoom = 421;
    if (!table || !count || !list) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kPostgresql) return GXE_SUCCESS;
    if (int32_t status = check_table_name(table)) return status;
    Text known;
    std::vector<Text> views, identifiers;
    if (int32_t status = find_table(handle, dbms, view(table), &known)) return status;
    if (int32_t status = add_views(handle, as_identifiers(known, dbms), &views, &identifiers))
      return status;
    const size_t directly = views.size();
    for (size_t i = 0; i < views.size(); ++i)
      if (int32_t status = add_views(handle, Text(identifiers[i]), &views, &identifiers))
        return status;
    // Views that hang on others come first: that is the order in which they can be dropped.
    if (views.size() > directly) std::ranges::reverse(views);
    return give_texts(views, count, list, kRoom);
  });
}

// --- Anything that hangs on a table ---

// The number of dependent objects; empty where there are none to ask for.
int32_t dependency_question(GX_CONNECTION* handle, const WChar* table, const TableParts& parts,
                            Text* sql) {
  constexpr int32_t kWithFunction = 109504;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  const TextView fold = dbms == kHana ? u"UPPER" : u"";
  const Text owner = as_catalogue_text(NamePart(parts.owner, dbms), dbms, fold),
             name = as_catalogue_text(NamePart(parts.table, dbms), dbms, fold);
  if (dbms == kOracle) {
    int32_t has_tables = 0;
    if (int32_t status = GX_connection_is_mvl(handle, &has_tables)) return status;
    if (has_tables && handle->state->instance_release.release >= kWithFunction)
      *sql = u"SELECT CAST(kob.kob_util.get_table_dependent_objects(" + owner + u", " + name +
             u") AS NUMBER(10)) as fkey_count FROM DUAL";
  } else if (dbms == kSqlServer) {
    const Text whole = as_literal(as_identifiers(view(table), dbms), dbms);
    *sql =
        u"select SUM(cnt) total_count from ( select count(*) cnt from "
        u"sys.dm_sql_referencing_entities (" +
        whole +
        u", 'OBJECT') inner join sys.sql_modules m on referencing_id = m.object_id where "
        u"m.is_schema_bound = 1 UNION ALL select count(*) cnt from sys.foreign_keys where "
        u"referenced_object_id = OBJECT_ID(" +
        whole + u")) a";
  } else if (dbms == kHana) {
    *sql = u"SELECT TO_INT(COUNT(*)) FROM PUBLIC.OBJECT_DEPENDENCIES WHERE BASE_SCHEMA_NAME = " +
           owner + u" AND BASE_OBJECT_NAME = " + name + u" AND DEPENDENCY_TYPE = 5";
  }
  return GXE_SUCCESS;
}

int32_t verify_dependency(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request&) {
    if (int32_t status = check_table_name(table)) return status;
    TableParts parts;
    if (int32_t status = split(handle, table, &parts)) return status;
    if (parts.owner.empty()) {
      WChar user[130] = {};
      if (int32_t status = GX_connection_get_user_nameW(handle, user)) return status;
      parts.owner = user;
    }
    Text sql;
    if (int32_t status = dependency_question(handle, table, parts, &sql)) return status;
    int64_t count = 0;
    if (int32_t status = sql.empty() ? 0 : GXS_table_read_row_count(handle, sql.c_str(), &count))
      return status;
    return count > 0 ? GXE_DEPENDENTS_EXIST : GXE_SUCCESS;
  });
}

// --- Queries for views that store their rows ---

// The view of a trial, as SQL names it. Without a name of the caller's each trial has its own.
int32_t name_trial(GX_CONNECTION* handle, int32_t dbms, const WChar* wanted, Text* sql) {
  WChar name[420] = {};
  if (wanted) {
    WChar database[129] = {}, owner[129] = {}, table[160] = {}, column[129] = {};
    if (int32_t status =
            GX_table_parse_qualified_nameW(handle, wanted, database, owner, table, column, 0))
      return status;
    if (int32_t status =
            GX_table_make_qualified_nameW(handle, database, owner, table, nullptr, name))
      return status;
  } else {
    Text made = u"____ovra_test_materialized_view_name____";
    for (const char c : host::new_uuid())
      if (std::isalnum(static_cast<uint8_t>(c))) made += static_cast<WChar>(c);
    put(name, made);
  }
  *sql = as_identifiers(name, dbms);
  // BigQuery takes a path in one pair of backquotes, which may stand there already.
  if (dbms != kBigquery || view(name).find(u'"') != TextView::npos) return GXE_SUCCESS;
  TextView path = name;
  if (path.size() > 2 && path.starts_with(u'`') && path.ends_with(u'`'))
    path = path.substr(1, path.size() - 2);
  if (path.empty() || path.find_first_of(u"`\\") != TextView::npos) return GXE_INVALID_PARAMETER;
  *sql = u'`' + Text(path) + u'`';
  return GXE_SUCCESS;
}

// Tries the query in a statement that is only prepared. Snowflake makes the view at once; what was
// there before, and made the trial fail, is not ours to drop.
int32_t validate(GX_CONNECTION* handle, const WChar* view_name, const WChar* query) {
  return request(handle, [&](Request& r) {
    if (!query) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kBigquery && dbms != kRedshift && dbms != kSnowflake) return GXE_NOT_IMPLEMENTED;
    Text name;
    if (int32_t status = name_trial(handle, dbms, view_name, &name)) return status;
    GX_STREAM* made = nullptr;
    if (int32_t status = GX_stream_create(handle, &made)) return status;
    OwnStream stream(made);
    const int32_t status = GX_stream_prepare_sqlW(
        made, (u"CREATE MATERIALIZED VIEW " + name + u" AS " + query).c_str());
    if (status) keep_error(r, made);
    stream.reset();
    if (!status && dbms == kSnowflake)
      run_question(handle, (u"DROP MATERIALIZED VIEW " + name).c_str(), &stream);
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_get_registered_views_of_table(GX_CONNECTION* handle, const WChar* table,
                                               int32_t* count, WChar*** view_list) {
  return TRACED(get_views(handle, table, count, view_list), ADR(handle), IN(table), OUT(count),
                OUT_EACH(*view_list, *count));
}
void GX_table_free_registered_views(int32_t count, WChar** view_list) {
  TRACED(free_texts(count, view_list), IN(count), ADR(view_list));
}
int32_t GX_table_verify_exists_hard_dependency(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(verify_dependency(handle, table), ADR(handle), IN(table));
}
int32_t GX_query_validate_for_materialized_view(GX_CONNECTION* handle, const WChar* view_name,
                                                const WChar* query) {
  return TRACED(validate(handle, view_name, query), ADR(handle), IN(view_name), IN(query));
}
