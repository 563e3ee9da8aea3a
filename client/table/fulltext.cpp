// Full-text indexes of tables, and their catalogs.
#include "kob/fulltext.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "base/protocol/table_record.h"
#include "base/system/arrays.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/request.h"
#include "client/layer/registration.h"
#include "client/layer/table_rows.h"
#include "client/stream/sql_question.h"
#include "client/table/found_names.h"
#include "client/table/table_owner.h"
#include "client/trace/traced.h"
#include "kob/connection.h"
#include "kob/connection_names.h"
#include "kob/connection_user.h"
#include "kob/registration.h"
#include "kob/table.h"
#include "kob/table_metadata.h"

namespace kob {
namespace {

using Index = GX_FULLTEXTINDEXINFO;

// Bits of DbmsFacts::flags. Without the first, check_search() refuses the DBMS; the second chooses
// between two catalogue views of HANA in question().
constexpr int64_t kSearchesText = int64_t{1} << 45, kHasFuzzyIndexes = int64_t{1} << 46;

// Filled by ask(). The id picks the rules and the SQL of a DBMS, the flags tell what this
// particular server can do.
struct DbmsFacts {
  int32_t id = 0;
  int64_t flags = 0;
};
int32_t ask(GX_CONNECTION* handle, DbmsFacts* facts) {
  return GX_connection_get_dbms_info(handle, &facts->id, &facts->flags);
}

// Names of columns or catalogs, in one block.
template <class Count>
int32_t receive_names(Request& r, Count count, WChar*** names) {
  // The read below is given one less, which leaves a place for the null at the end of a name.
  constexpr int32_t kRoom = 129;
  WChar** list = nullptr;
  // Nothing follows such a count, so nothing may be read, and the caller's list stays empty.
  if (count < 1) return GXE_SUCCESS;
  // The names are still to come on the channel and have nowhere to go. Going on would leave them
  // in the way of the next reply, so the status is that of a broken connection and not of lacking
  // memory.
  if (GXS_allocate_wstring_array(&list, count, kRoom)) return GXE_NETWORK_IO;  // ends the channel
  const auto read = [&](CHANLSYS* channel) {
    int32_t status = GXE_SUCCESS;
    for (Count i = 0; i < count && !status; ++i)
      status = CH_read_safe_string(channel, list[i], kRoom - 1);
    return status;
  };
  // The pointers and the names share one block, so one free() does for a list read in part. The
  // caller's pointer is set after the last name is in, and so it never shows half a list.
  if (int32_t status = r.receive(received(read))) {
    std::free(list);
    return status;
  }
  *names = list;
  return GXE_SUCCESS;
}

// --- Catalogs ---

int32_t create_catalog(GX_CONNECTION* handle, const WChar* catalog, const WChar* options) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxCatalog = 128;
    DbmsFacts dbms;
    if (int32_t status = ask(handle, &dbms)) return status;
    // Other databases have no such catalogs to make, so the call succeeds there without a request.
    // This comes before the checks of the name, so even a null catalog is fine for them.
    if (dbms.id != kSqlServer) return GXE_SUCCESS;
    if (!catalog) return GXE_NULL_POINTER;
    if (view(catalog).size() > kMaxCatalog) return GXE_INVALID_PARAMETER;
    return r.call(Command::FulltextCatalogCreate, catalog, dynamic(options));
  });
}

// Both results are emptied before the request begins, so a failure at any point leaves an empty
// list. A DBMS other than SQL Server gives that same empty list with success.
int32_t list_catalogs(GX_CONNECTION* handle, int32_t* count, WChar*** catalogs) {
  empty_list(count, catalogs);
  return request(handle, [&](Request& r) {
    if (!count || !catalogs) return GXE_NULL_POINTER;
    DbmsFacts dbms;
    if (int32_t status = ask(handle, &dbms)) return status;
    if (dbms.id != kSqlServer) return GXE_SUCCESS;
    int32_t found = 0;
    if (int32_t status = r.call(Command::FulltextCatalogList, out(&found))) return status;
    const int32_t status = receive_names(r, found, catalogs);
    // The server's count goes to the caller only along with a list. If reading fails, found may be
    // 5 while the caller still sees 0 and null.
    if (*catalogs) *count = found;
    return status;
  });
}

// --- Indexes ---

bool can_index(int32_t dbms) {
  // The same six have their cases in is_eligible() and question(). A DBMS added here needs one in
  // both, or its columns and indexes won't be found.
  return dbms == kOracle || dbms == kSqlServer || dbms == kDb2 || dbms == kPostgresql ||
         dbms == kSqlite || dbms == kHana;
}

// The engine searches no table with versions but those that branches have.
int32_t check_kind(GX_CONNECTION* handle, const WChar* table) {
  GX_REGINFO registration = new_registration();
  const int32_t found = GX_registration_get_infoW(handle, table, &registration);
  // A table without a registration can still have an index, so that status is no failure here. It
  // stays in found, since registration then holds nothing to judge by at the end.
  if (found && found != GXE_TABLE_NOT_REGISTERED) return found;
  GX_TABLE_METADATA* metadata = nullptr;
  if (int32_t status = GX_table_metadata_create(&metadata)) return status;
  const std::unique_ptr<GX_TABLE_METADATA, decltype(&GX_table_metadata_free)> description(
      metadata, GX_table_metadata_free);
  if (int32_t status = GX_table_metadata_getW(handle, table, GX_TABLE_METADATA_COLUMNS, metadata))
    return status;
  // Views are told apart before versions, so a view that is registered with versions is reported
  // as a view.
  if (GX_table_metadata_is_view(metadata)) return GXE_NOT_ON_A_VIEW;
  // Refused is a registered table that is multiversion without being multibranch. No registration,
  // no versions, or versions with branches all pass.
  return !found && GX_reginfo_is_multiversion(&registration) &&
                 !GX_reginfo_is_multibranch(&registration)
             ? GXE_NOT_ON_MULTIVERSION
             : GXE_SUCCESS;
}

// Checks that need no server come first, then the DBMS, then check_kind(), which sends questions
// of its own. The command to make the index goes out last, when nothing is left to refuse on this
// side.
int32_t create(GX_CONNECTION* handle, const WChar* table, const Index* index) {
  return request(handle, [&](Request& r) {
    if (!table || !index) return GXE_NULL_POINTER;
    if (int32_t status = record::check(index)) return status;
    if (view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
    DbmsFacts dbms;
    if (int32_t status = ask(handle, &dbms)) return status;
    if (!can_index(dbms.id)) return GXE_DBMS_UNSUPPORTED;
    if (int32_t status = check_kind(handle, table)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The record is written straight after the table's name, as part of the same command.
    return r.call(Command::TableCreateFulltextIndex, table, sent([&](CHANLSYS* channel) {
                    return CH_write_fulltextindexinfo(channel, index);
                  }));
  });
}

// Either name may be null and is then sent as null, so it is the server that decides what is
// meant. An index name that is there but empty is refused, so that it can't pass for one left out.
int32_t remove(GX_CONNECTION* handle, const WChar* table, const WChar* index) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxIndex = 432;
    if (table) {
      if (view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
      if (int32_t status = GXS_verify_table_name_length(table)) return status;
    }
    if (index && (!*index || view(index).size() > kMaxIndex)) return GXE_INVALID_PARAMETER;
    return r.call(Command::TableDeleteFulltextIndex, table, index);
  });
}

int32_t list_columns(GX_CONNECTION* handle, const WChar* table, int16_t* count, WChar*** columns) {
  empty_list(count, columns);
  return request(handle, [&](Request& r) {
    if (!table || !count || !columns) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    int16_t found = 0;
    const int32_t status = r.call(Command::TableDescribeFulltextIndexedColumns, table, out(&found));
    // A table without an index is an ordinary answer: the caller gets success and the empty list
    // set at the start.
    if (status) return status == GXE_NO_FULLTEXT_INDEX ? GXE_SUCCESS : status;
    const int32_t received = receive_names(r, found, columns);
    if (*columns) *count = found;
    return received;
  });
}

// Takes a null list, whatever the count. After a read that failed, the entries beyond the failure
// are null and are passed on as such.
void free_indexes(int16_t count, Index** indexes) {
  for (int16_t i = 0; indexes && i < count; ++i) GX_fulltextindexinfo_free(indexes[i]);
  std::free(indexes);
}

int32_t describe(GX_CONNECTION* handle, const WChar* table, int16_t* count, Index*** indexes) {
  empty_list(count, indexes);
  return request(handle, [&](Request& r) {
    if (!table || !count || !indexes) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    int16_t found = 0;
    if (int32_t status = r.call(Command::TableDescribeFulltextIndexes, table, out(&found)))
      return status;
    if (found < 1) return GXE_SUCCESS;
    // Zeroed memory matters: free_indexes() goes through all entries, including those the read
    // never reached.
    auto** list = static_cast<Index**>(std::calloc(found, sizeof(Index*)));
    const auto read = [&](CHANLSYS* channel) {
      // Lack of memory is reported from inside the read, so it takes the same way out through
      // receive() as a failure of the channel.
      int32_t status = list ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
      for (int16_t i = 0; i < found && !status; ++i) {
        // The new record is in the list before it is filled, so if reading it fails,
        // free_indexes() frees it with the others.
        status = GX_fulltextindexinfo_create(&list[i]);
        if (!status) status = CH_read_fulltextindexinfo(channel, list[i]);
      }
      return status;
    };
    if (int32_t status = r.receive(received(read))) {
      free_indexes(found, list);
      return status;
    }
    *indexes = list;
    *count = found;
    return GXE_SUCCESS;
  });
}

// The statement is made by the server; the client checks the names and passes the queries on. The
// text comes in memory of its own, which the caller gives back through
// GX_table_free_fulltext_sql().
int32_t get_sql(GX_CONNECTION* handle, const WChar* table, const WChar* queries, WChar** sql) {
  empty_list(sql);
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    if (!queries || !sql) return GXE_NULL_POINTER;
    return r.call(
        Command::TableGetFulltextSql, table, dynamic(queries),
        received([&](CHANLSYS* channel) { return CH_read_dynamic_string(channel, sql); }));
  });
}

// --- What the client finds out by itself ---

bool is_eligible(int32_t dbms, int32_t type) {
  // The wide types are set apart because Oracle refuses them, while the others that are listed
  // take them.
  const bool is_wide = type == GX_NSTRING_TYPE || type == GX_NCLOB_TYPE;
  if (type != GX_STRING_TYPE && type != GX_CLOB_TYPE && type != GX_XML_TYPE && !is_wide)
    return false;
  // For example, GX_NCLOB_TYPE is refused for Oracle and accepted for PostgreSQL, and GX_XML_TYPE
  // is the other way round. SQL Server, Db2 and SQLite take all five types.
  switch (dbms) {
    case kOracle:
      return !is_wide;
    case kSqlServer:
    case kDb2:
    case kSqlite:
      return true;
    case kPostgresql:
    case kHana:
      return type != GX_XML_TYPE;
    default:
      return false;
  }
}

// Fills dbms even when it refuses, and looks at the server's flag rather than at a list of
// databases. The name is checked last, so a server without the feature says so whatever the name
// is.
int32_t check_search(GX_CONNECTION* handle, const WChar* table, DbmsFacts* dbms) {
  if (int32_t status = ask(handle, dbms)) return status;
  return dbms->flags & kSearchesText ? check_table_name(table) : GXE_DBMS_UNSUPPORTED;
}

// Sends no command of its own: the columns come from the ordinary description of the table and are
// sifted here.
int32_t list_eligible(GX_CONNECTION* handle, const WChar* table, int16_t* count,
                      GX_COLUMN_DEF** columns) {
  empty_list(count, columns);
  return request(handle, [&](Request&) {
    if (!count || !columns) return GXE_NULL_POINTER;
    DbmsFacts dbms;
    if (int32_t status = check_search(handle, table, &dbms)) return status;
    int16_t all = 0;
    GX_COLUMN_DEF* described = nullptr;
    if (int32_t status = GX_table_describeW(handle, table, &all, &described)) return status;
    // Columns that can have an index move to the front of the table's own array.
    GX_COLUMN_DEF* const end = std::remove_if(
        described, described + all,
        [&](const GX_COLUMN_DEF& column) { return !is_eligible(dbms.id, column.kob_type); });
    *count = static_cast<int16_t>(end - described);
    // The caller gets the whole array with a smaller count: of 10 columns with 3 eligible, the
    // first 3 count and the rest are leftovers. That does no harm when freeing, which takes the
    // pointer alone. With none left, the array is freed here and the caller keeps the empty list.
    if (*count) {
      *columns = described;
    } else {
      GX_table_free_descriptionsW(described);
    }
    return GXE_SUCCESS;
  });
}

// Counts the full-text indexes of a table. Empty for a DBMS that has no such question.
Text question(const DbmsFacts& dbms, const NamePart& owner, const NamePart& table) {
  // PostgreSQL's catalogue holds names written without quotes in small letters, the others asked
  // this way hold them in capitals.
  const auto folded = [&](const NamePart& part) {
    return as_catalogue_text(part, dbms.id, dbms.id == kPostgresql ? u"LOWER" : u"UPPER");
  };
  switch (dbms.id) {
    // The join gives a row for each indexed column, so an index on two columns counts as 2. That
    // is enough, as is_indexed() asks only whether the count is above zero.
    case kOracle:
      return u"SELECT count(*) FROM (SELECT * FROM user_ind_columns WHERE table_name = " +
             folded(table) + u") a INNER JOIN (SELECT * FROM user_indexes WHERE table_owner = " +
             folded(owner) + u" AND table_name = " + folded(table) +
             u"  AND index_type = 'DOMAIN' AND ityp_name IN ('CONTEXT', 'CONTEXT_V2')) b ON "
             u"a.table_name = b.table_name AND a.index_name = b.index_name";
    // object_id() takes the whole name as one text, so there are two layers of quoting: gis and
    // o'x first become gis.[o'x], and that becomes a literal with its quote doubled. For a table
    // that isn't there it gives null, which equals nothing, and the count is 0.
    case kSqlServer:
      return u"SELECT COUNT_BIG(*) FROM sys.fulltext_indexes where object_id = object_id(" +
             as_literal(as_identifier(owner, dbms.id) + u"." + as_identifier(table, dbms.id),
                        dbms.id) +
             u")";
    case kDb2:
      return u"SELECT COUNT(*) FROM SYSIBMTS.TSINDEXES WHERE TABSCHEMA = " + folded(owner) +
             u" AND TABNAME = " + folded(table);
    // pg_indexes lists indexes of every sort, so the definition has to tell: a GIN or GiST index
    // over a call of to_tsvector.
    case kPostgresql:
      return u"select count(*) from pg_indexes where schemaname = " +
             as_literal(owner.is_exact ? owner.letters : lower(owner.letters), dbms.id) +
             u" and tablename = " + folded(table) +
             u" AND (indexdef like '%USING gin%to_tsvector%' OR indexdef like "
             u"'%USING gist%to_tsvector%')";
    // The index is a virtual table of its own, named after the table it serves: for roads the name
    // looked for is MVL_fts_roads. The owner plays no part.
    case kSqlite:
      return u"SELECT COUNT(*) FROM sqlite_schema WHERE name = " +
             as_literal(u"MVL_fts_" + table.letters) +
             u" COLLATE icufoldcase AND sql LIKE '%USING fts5%'";
    // The first piece is made a Text because two plain literals can't be joined with +. Both views
    // are asked by the same two columns, so the flag changes only the name after FROM.
    case kHana:
      return Text(u"SELECT COUNT(*) FROM ") +
             (dbms.flags & kHasFuzzyIndexes ? u"PUBLIC.M_FUZZY_SEARCH_INDEXES"
                                            : u"PUBLIC.FULLTEXT_INDEXES") +
             u" WHERE SCHEMA_NAME = " + folded(owner) + u" AND TABLE_NAME = " + folded(table);
    default:
      return {};
  }
}

// Goes from the caller's name to the name that is there, then to its parts and its owner, and puts
// these into the SQL of question(). The answer is 0 from the start, so a failure on the way leaves
// it at no.
int32_t is_indexed(GX_CONNECTION* handle, const WChar* name, int32_t* answer) {
  return request(handle, [&](Request&) {
    if (!answer) return GXE_NULL_POINTER;
    *answer = 0;
    DbmsFacts dbms;
    if (int32_t status = check_search(handle, name, &dbms)) return status;
    WChar database[129] = u"", owner[1025] = u"", table[160] = u"", column[129] = u"";
    Text known;
    // This must come before the name is split, since for PostgreSQL it may change the letters and
    // add quotes, and the catalogue is searched by the result.
    if (int32_t status = find_table(handle, dbms.id, view(name), &known)) return status;
    if (int32_t status = GX_table_parse_qualified_nameW(handle, known.c_str(), database, owner,
                                                        table, column, 0))
      return status;
    NamePart schema;
    // The owner's part is empty if the name has none, so the SQL uses the schema found here and
    // not the part itself.
    if (int32_t status = find_owner(handle, dbms.id, known.c_str(), view(owner), &schema))
      return status;
    const Text sql = question(dbms, schema, NamePart(view(table), dbms.id));
    // A DBMS without a question counts as having no index, with success.
    if (sql.empty()) return GXE_SUCCESS;
    OwnStream stream;
    int64_t count = 0;
    // Each step runs only if the one before succeeded. Otherwise count stays 0, and the status
    // tells the caller that the answer is none.
    int32_t status = run_question(handle, sql.c_str(), &stream);
    if (!status) status = GX_stream_fetch(stream.get());
    if (!status) status = get_number(stream.get(), &count);
    *answer = count > 0;
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_fulltext_catalog_create(GX_CONNECTION* handle, const WChar* catalog,
                                   const WChar* catalog_options) {
  return TRACED(create_catalog(handle, catalog, catalog_options), ADR(handle), IN(catalog),
                IN(catalog_options));
}
int32_t GX_fulltext_catalog_list(GX_CONNECTION* handle, int32_t* num_catalogs, WChar*** catalogs) {
  return TRACED(list_catalogs(handle, num_catalogs, catalogs), ADR(handle), OUT(num_catalogs),
                OUT_EACH(*catalogs, *num_catalogs));
}
// One free() is enough, as the names lie in the same block as the pointers to them.
void GX_fulltext_catalog_free(WChar** catalogs) {
  TRACED(std::free(catalogs), ADR(catalogs));
}
int32_t GX_table_create_fulltext_index_with_info(GX_CONNECTION* handle, const WChar* table_name,
                                                 const GX_FULLTEXTINDEXINFO* index_info) {
  return TRACED(create(handle, table_name, index_info), ADR(handle), IN(table_name),
                IN(index_info));
}
int32_t GX_table_delete_fulltext_index(GX_CONNECTION* handle, const WChar* table_name,
                                       const WChar* index) {
  return TRACED(remove(handle, table_name, index), ADR(handle), IN(table_name), IN(index));
}
int32_t GX_table_describe_fulltext_indexed_columns(GX_CONNECTION* handle, const WChar* table_name,
                                                   int16_t* num_columns, WChar*** columns) {
  return TRACED(list_columns(handle, table_name, num_columns, columns), ADR(handle), IN(table_name),
                OUT(num_columns), OUT_EACH(*columns, *num_columns));
}
void GX_table_free_fulltext_indexed_columns(WChar** columns) {
  TRACED(std::free(columns), ADR(columns));
}
int32_t GX_table_describe_fulltext_indexes(GX_CONNECTION* handle, const WChar* table_name,
                                           int16_t* num_indexes,
                                           GX_FULLTEXTINDEXINFO*** index_info) {
  return TRACED(describe(handle, table_name, num_indexes, index_info), ADR(handle), IN(table_name),
                OUT(num_indexes), OUT_EACH(*index_info, *num_indexes));
}
// The count must be the one that came with the list: each record is memory of its own and is freed
// one by one before the list.
void GX_table_free_fulltext_indexes(int16_t num_indexes, GX_FULLTEXTINDEXINFO** index_info) {
  TRACED(free_indexes(num_indexes, index_info), IN(num_indexes), ADR(index_info));
}
int32_t GX_table_get_fulltext_sql(GX_CONNECTION* handle, const WChar* table_name,
                                  const WChar* fulltext_queries, WChar** fulltext_sql) {
  // The statement exists only once the call has returned, so it is written to the trace
  // afterwards, as a list of one.
  return TRACED(get_sql(handle, table_name, fulltext_queries, fulltext_sql), ADR(handle),
                IN(table_name), IN(fulltext_queries), trace::after([&] {
                  trace::write_each("fulltext_sql", fulltext_sql, 1, trace::kOutput);
                }));
}
void GX_table_free_fulltext_sql(WChar* sql_stmt) {
  TRACED(std::free(sql_stmt), ADR(sql_stmt));
}
int32_t GX_table_describe_fulltext_eligible_columns(GX_CONNECTION* handle, const WChar* table_name,
                                                    int16_t* num_columns,
                                                    GX_COLUMN_DEF** column_defs) {
  return TRACED(list_eligible(handle, table_name, num_columns, column_defs), ADR(handle),
                IN(table_name), OUT(num_columns), OUT_EACH(*column_defs, *num_columns));
}
// This is the array that GX_table_describeW() made, merely rearranged, so it goes back through the
// function for such descriptions and not through free().
void GX_table_free_fulltext_eligible_columns(GX_COLUMN_DEF* column_defs) {
  TRACED(GX_table_free_descriptionsW(column_defs), ADR(column_defs));
}
int32_t GX_table_is_fulltext_indexed(GX_CONNECTION* handle, const WChar* table_name,
                                     int32_t* support_fulltext_search) {
  return TRACED(is_indexed(handle, table_name, support_fulltext_search), ADR(handle),
                IN(table_name), OUT_AS(bool, support_fulltext_search));
}
