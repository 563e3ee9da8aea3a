// The locks in a database, as SQL finds them in the engine's tables.
#include <cmath>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/password.h"
#include "client/connection/dbms_id.h"
#include "client/connection/record_list.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "client/version/lock_info.h"
#include "kob/connection_names.h"
#include "kob/connection_settings.h"
#include "kob/database.h"

namespace kob {
namespace {

// What differs between the kinds of databases.
struct Dialect {
  enum Cast { kFunction, kColons, kNone } cast = kFunction;  // kNone: the head converts
  Text prefix = u"kob.";                                     // of the engine's tables
  // The types that the columns are cast to. Short texts hold the words for types and modes, the
  // longest of which, EXCLUSIVE_AUTO, needs 14 of the 16 places.
  const char16_t *short_text = u"VARCHAR(16)", *text = u"VARCHAR(128)", *id = u"BIGINT";
  // Pieces of the column list, pasted in between two others without a separator, so each must end
  // in a comma and yield a column called lock_time.
  const char16_t *lock_time = u"", *no_lock_time = u"";
  // True where the tables of layers and registrations have a database_name column.
  bool names_database = false;      // for tables
  bool has_states = true;           // and versions
  // Empty where names are compared as they are.
  const char16_t* fold = u"UPPER";  // how names are compared
  int32_t dbms = 0;

  // Wraps an expression in the cast of the database. With kFunction, NULL becomes CAST(NULL AS
  // VARCHAR(128)); with kColons it becomes (NULL)::VARCHAR(128). The parentheses make the cast
  // apply to the whole expression: -1::INTEGER would cast the 1 and then negate it.
  Text as(const Text& value, const char16_t* type) const {
    switch (cast) {
      case kFunction:
        return u"CAST(" + value + u" AS " + type + u")";
      case kColons:
        return u"(" + value + u")::" + type;
      default:
        return value;
    }
  }
};

// Describes one kind of lock as pieces of SQL, in which l stands for the table of locks and t for
// the joined table. The name does double duty: it is written into the query as a literal and
// looked up again by type_of when the rows come back.
struct Member {
  int32_t type;
  const char16_t *name, *locks, *table, *join;  // the joined table and on what; null for none
  // Appended directly to what precedes it, so a condition that is not empty starts with a space.
  const char16_t *id, *mode, *where;
  const char16_t *object_owner, *object_name, *object_column;
};
// The first matching WHEN wins, so the automatic case has to stand before the plain 'E', which
// would otherwise swallow it.
constexpr const char16_t* kPlainMode =
    u"CASE WHEN l.lock_type = 'E' AND l.autolock = 'Y' THEN 'EXCLUSIVE_AUTO' "
    u"WHEN l.lock_type = 'E' THEN 'EXCLUSIVE' ELSE 'SHARED' END";
// The table object_locks feeds three entries, divided by object_type: 1 for versions, 2 for state
// trees and the rest for other objects. Their conditions must stay disjoint, because UNION ALL
// would list a lock twice. The modes must be words that kModes knows.
constexpr Member kMembers[] = {
    {GX_LOCKINFO_OBJECT_TYPE_LAYER, u"LAYER", u"layer_locks", u"layers", u"l.layer_id = t.layer_id",
     u"l.layer_id",
     u"CASE WHEN l.autolock = 'N' THEN 'SHARED_AUTO' "
     u"WHEN l.lock_type = 'E' AND l.minx IS NOT NULL THEN 'SHARED_AREA' "
     u"WHEN l.lock_type = 'E' THEN 'SHARED' "
     u"WHEN l.minx IS NOT NULL THEN 'UPDATE_AREA' ELSE 'UPDATE' END",
     u"", u"t.owner", u"t.table_name", u"t.spatial_column"},
    {GX_LOCKINFO_OBJECT_TYPE_SCHEMA, u"SCHEMA", u"table_locks", u"table_registry",
     u"l.registration_id = t.registration_id", u"l.registration_id",
     u"CASE WHEN l.lock_type = 'E' THEN 'EXCLUSIVE' ELSE 'SHARED' END", u"", u"t.owner",
     u"t.table_name", u"NULL"},
    {GX_LOCKINFO_OBJECT_TYPE_STATE, u"STATE", u"state_locks", u"states", u"l.state_id = t.state_id",
     u"l.state_id",
     u"CASE WHEN l.lock_type = 'E' AND l.autolock = 'Y' THEN 'EXCLUSIVE_AUTO' "
     u"WHEN l.lock_type = 'E' THEN 'EXCLUSIVE' "
     u"WHEN l.lock_type = 'S' AND l.autolock = 'Y' THEN 'SHARED_AUTO' "
     u"WHEN l.lock_type = 'S' THEN 'SHARED' ELSE 'MARKED' END",
     u"", u"t.owner", u"NULL", u"NULL"},
    {GX_LOCKINFO_OBJECT_TYPE_VERSION, u"VERSION", u"object_locks", u"versions",
     u"l.object_id = t.version_id", u"l.object_id", kPlainMode, u" WHERE l.object_type = 1",
     u"t.owner", u"t.name", u"NULL"},
    {GX_LOCKINFO_OBJECT_TYPE_STATETREE, u"STATETREE", u"object_locks", nullptr, nullptr,
     u"l.object_id", kPlainMode, u" WHERE l.object_type = 2", u"NULL", u"NULL", u"NULL"},
    {GX_LOCKINFO_OBJECT_TYPE_OBJECT, u"OBJECT", u"object_locks", nullptr, nullptr, u"l.object_id",
     kPlainMode, u" WHERE l.object_type NOT IN (1, 2)", u"NULL", u"NULL", u"NULL"},
};

// Builds the SELECT for one kind of lock. The results are joined by UNION ALL, so each must have
// the same nine columns in the same order and with matching types, which is why even NULL is cast.
Text member_sql(const Dialect& d, const Member& m, bool has_time) {
  const bool is_table =
      m.type == GX_LOCKINFO_OBJECT_TYPE_LAYER || m.type == GX_LOCKINFO_OBJECT_TYPE_SCHEMA;
  // Adds the comma as well, so the last column is written out without this helper.
  const auto named = [](const Text& value, const char16_t* name) {
    return value + u" AS " + name + u",";
  };
  // Without a cast the column is named in the form "lock_mode = ...", and head_sql does the
  // conversion later.
  const Text mode = d.cast == Dialect::kNone ? u"lock_mode = " + Text(m.mode) + u","
                                             : named(d.as(m.mode, d.short_text), u"lock_mode");
  // Locks on state trees report -1 in place of the kob_id of their row.
  const bool is_tree = m.type == GX_LOCKINFO_OBJECT_TYPE_STATETREE;
  Text sql =
      u"SELECT " + named(d.as(u"'" + Text(m.name) + u"'", d.short_text), u"lock_object_type") +
      named(d.as(is_tree ? u"-1" : u"l.kob_id", u"INTEGER"), u"kob_id") +
      named(d.as(m.id, d.id), u"object_id") + mode + (has_time ? d.lock_time : d.no_lock_time) +
      named(d.as(is_table && d.names_database ? u"t.database_name" : u"NULL", d.text),
            u"object_database") +
      named(d.as(m.object_owner, d.text), u"object_owner") +
      named(d.as(m.object_name, d.text), u"object_name") + d.as(m.object_column, d.text) +
      u" AS object_column FROM " + d.prefix + m.locks + u" l";
  // The inner join leaves out locks whose object is no longer in its table. Kinds without a table
  // have null here and in join, and give NULL for owner, name and column.
  if (m.table) sql += u" INNER JOIN " + d.prefix + m.table + u" t ON " + m.join;
  return sql + m.where;
}

// Opens the outer query and its parenthesis, which list_sql closes. read_lock fetches these ten
// columns by number, so their order must change in both places together. The owner of the lock
// comes from p, the sessions, and all the others from j, the united locks.
Text head_sql(const Dialect& d) {
  if (d.cast == Dialect::kNone)
    return u"SELECT convert(varchar(16),j.lock_object_type) lock_object_type,"
           u"convert(nvarchar(128),p.owner) lock_owner,j.kob_id,"
           u"convert(bigint,j.object_id) object_id,convert(varchar(16),j.lock_mode) lock_mode,"
           u"convert(datetime, j.lock_time) lock_time,"
           u"convert(nvarchar(128),j.object_database) object_database,"
           u"convert(nvarchar(128),j.object_owner) object_owner,"
           u"convert(nvarchar(128),j.object_name) object_name,"
           u"convert(nvarchar(128),j.object_column) object_column FROM (";
  return u"SELECT j.lock_object_type," + d.as(u"p.owner", d.text) +
         u" AS lock_owner,j.kob_id,j.object_id,j.lock_mode,j.lock_time,j.object_database,"
         u"j.object_owner,j.object_name,j.object_column FROM (";
}

// Turns the texts of the filter into a WHERE clause. Its object type is not handled here but by
// list_sql, which leaves out whole members.
Text conditions_sql(const Dialect& d, const GX_LOCKINFO& filter) {
  Text sql;
  const auto add = [&](const Text& column, const NamePart& value) {
    // An empty text in the filter means no restriction, so a zeroed filter yields no clause at
    // all.
    if (value.letters.empty()) return;
    sql += (sql.empty() ? u" WHERE " : u" AND ") + column + u" = " +
           as_catalogue_text(value, d.dbms, d.fold);
  };
  const Text fold = d.fold;
  const NamePart object(view(filter.object_name));
  add(u"p.owner", NamePart(view(filter.lock_owner)));
  add(u"j.object_owner", NamePart(view(filter.object_owner)));
  // The column is folded only for names that are not exact. Object owner and name on Oracle, for
  // example, give WHERE j.object_owner = ... AND UPPER(j.object_name) = ..., while an exact name
  // is compared with the bare column.
  add(fold.empty() || object.is_exact ? Text(u"j.object_name") : fold + u"(j.object_name)", object);
  return sql;
}

Text list_sql(const Dialect& d, const GX_LOCKINFO& filter, bool has_time) {
  // A database without states keeps just the layers, schemas and other objects, since the
  // remaining kinds concern states and versions.
  const auto is_known = [&](const Member& m) {
    return d.has_states || m.type == GX_LOCKINFO_OBJECT_TYPE_LAYER ||
           m.type == GX_LOCKINFO_OBJECT_TYPE_SCHEMA || m.type == GX_LOCKINFO_OBJECT_TYPE_OBJECT;
  };
  // A type that matches none of the known kinds does not restrict the list. Asking for STATE on a
  // database without states therefore gives the locks on layers, schemas and objects.
  const bool has_one = std::any_of(std::begin(kMembers), std::end(kMembers), [&](const Member& m) {
    return is_known(m) && m.type == filter.object_type;
  });
  Text members;
  for (const Member& m : kMembers) {
    if (!is_known(m) || (has_one && m.type != filter.object_type)) continue;
    members += (members.empty() ? u"" : u" UNION ALL ") + member_sql(d, m, has_time);
  }
  // The outer join keeps locks that have no session in process_information; their lock_owner is
  // NULL. A filter on the lock owner drops them, because NULL equals nothing.
  return head_sql(d) + members + u") j LEFT OUTER JOIN " + d.prefix +
         u"process_information p ON (j.kob_id = p.kob_id)" + conditions_sql(d, filter);
}

// Needs the connection, because the names of the tables depend on the administrator and on the
// database that holds them. The prefix is made of both, each followed by a dot, and KOB_; without
// a database it starts with the administrator.
int32_t get_sql_server_dialect(Request& r, Dialect* d) {
  constexpr int64_t kNoDatabaseNames = 0x80000000;
  WChar database[513] = {}, administrator[130] = {};
  if (int32_t status = GX_connection_get_admin_databaseW(r.handle(), database)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(r.handle(), administrator)) return status;
  int32_t dbms = 0;
  int64_t properties = 0;
  if (int32_t status = GX_connection_get_dbms_info(r.handle(), &dbms, &properties)) return status;
  const auto part = [](const WChar* name) {
    return as_identifier(NamePart(view(name)), kSqlServer) + u".";
  };
  *d = {.cast = Dialect::kNone,
        .prefix = (*database ? part(database) : Text()) + part(administrator) + u"KOB_",
        .lock_time = u"lock_time,",
        .no_lock_time = u"NULL AS lock_time,",
        .names_database = !(properties & kNoDatabaseNames),
        .fold = u""};
  return GXE_SUCCESS;
}

// Each branch assigns a whole new Dialect, so fields that it does not name return to their
// defaults. For Oracle that means the prefix kob. and folding by UPPER.
int32_t get_dialect(Request& r, int32_t dbms, Dialect* d) {
  switch (dbms) {
    case kOracle:
      *d = {.short_text = u"VARCHAR2(16)",
            .text = u"VARCHAR2(128)",
            .id = u"NUMBER",
            .lock_time = u"CAST(lock_time AS DATE) AS lock_time,",
            .no_lock_time = u"CAST(NULL AS DATE) AS lock_time,"};
      return GXE_SUCCESS;
    case kInformix:
      *d = {.cast = Dialect::kColons,
            .id = u"INT8",
            .lock_time = u"lock_time::DATETIME YEAR TO SECOND AS lock_time,",
            .no_lock_time = u"NULL::DATETIME YEAR TO SECOND AS lock_time,",
            .names_database = true,
            .fold = u"LOWER"};
      return GXE_SUCCESS;
    case kPostgresql:
      *d = {.cast = Dialect::kColons,
            .prefix = u"kob.kob_",
            .lock_time = u"lock_time::TIMESTAMP,",
            .no_lock_time = u"NULL::TIMESTAMP AS lock_time,",
            .names_database = true,
            .fold = u"LOWER"};
      return GXE_SUCCESS;
    case kDb2:
    case kDb2Zos:
    case kHana:
      *d = {.prefix = dbms == kHana ? u"kob.mvl_" : u"kob.",
            .lock_time = u"CAST( lock_time AS TIMESTAMP ) AS lock_time,",
            .no_lock_time = u"CAST( NULL AS TIMESTAMP ) AS lock_time,",
            .has_states = dbms != kHana};
      return GXE_SUCCESS;
    case kSqlServer:
      return get_sql_server_dialect(r, d);
    default:
      return GXE_NOT_IMPLEMENTED;
  }
}

// Sessions that ended without a word still have their locks. Whether the server can do something
// about them does not matter to the listing.
void purge_sessions(Request& r) {
  // Servers that lack the first release are left alone, those with the second have a command of
  // their own, and those between are asked by TerminateProcess with process 0 and a packed word.
  constexpr int32_t kPurgesByMark = 100000, kPurges = 101004;
  if (r.needs(kPurgesByMark)) return;
  if (!r.needs(kPurges)) {
    r.call(Command::PurgeUnusedConnections);
    return;
  }
  char packed[1024] = {};
  const int32_t length = GXS_string_repack("purge_idle", r.connection().release.release, packed);
  // At most 1023 characters leave room for the terminator in the 1024 of the buffer.
  if (length < 0 || length > 1023) return;
  r.call(Command::TerminateProcess, int32_t{0},
         sent([&](CHANLSYS* channel) { return write_secret(channel, packed); }));
}

// --- The rows ---

struct Word {
  const char16_t* text;
  int32_t value;
};
// The words that the CASE expressions of kMembers produce. They must agree letter for letter, or
// mode_of reports NO_LOCK_SET.
constexpr Word kModes[] = {{u"SHARED", GX_LOCKINFO_LOCK_MODE_SHARED},
                           {u"EXCLUSIVE", GX_LOCKINFO_LOCK_MODE_EXCLUSIVE},
                           {u"MARKED", GX_LOCKINFO_LOCK_MODE_MARKED},
                           {u"SHARED_AUTO", GX_LOCKINFO_LOCK_MODE_SHARED_AUTO},
                           {u"EXCLUSIVE_AUTO", GX_LOCKINFO_LOCK_MODE_EXCLUSIVE_AUTO},
                           {u"UPDATE", GX_LOCKINFO_LOCK_MODE_UPDATE},
                           {u"SHARED_AREA", GX_LOCKINFO_LOCK_MODE_SHARED_AREA},
                           {u"UPDATE_AREA", GX_LOCKINFO_LOCK_MODE_UPDATE_AREA}};

int32_t mode_of(const Text& text) {
  for (const Word& word : kModes)
    if (text == word.text) return word.value;
  return GX_LOCKINFO_LOCK_MODE_NO_LOCK_SET;
}
int32_t type_of(const Text& text) {
  for (const Member& m : kMembers)
    if (text == m.name) return m.type;
  return GX_LOCKINFO_OBJECT_TYPE_UNKNOWN;
}

// Databases have their own ideas of what an integer is.
int32_t read_whole(GX_STREAM* stream, int16_t column, int64_t* value) {
  GX_COLUMN_DEF definition{};
  if (int32_t status = GX_stream_describe_columnW(stream, column, &definition)) return status;
  int32_t low = 0, status = GXE_FAILED;
  double real = 0;
  // The same column may arrive as a 32-bit, 64-bit or floating-point number depending on the
  // database, so the type is asked for each value. Other types are an error.
  switch (definition.kob_type) {
    case GX_INT32_TYPE:
      status = GX_stream_get_integer(stream, column, &low);
      *value = low;
      return status;
    case GX_INT64_TYPE:
      return GX_stream_get_int64(stream, column, value);
    case GX_FLOAT64_TYPE:
      status = GX_stream_get_double(stream, column, &real);
      // The limit lies just under 2^63, about 9.223e18, beyond which the cast would be undefined.
      // The negated comparison also catches NaN, for which every comparison is false.
      if (!status && !(std::abs(real) < 9.2e18)) return GXE_FAILED;
      *value = static_cast<int64_t>(real);
      return status;
    default:
      return GXE_FAILED;
  }
}

// Reads a text into a field of fixed size and cuts it to N - 1 characters, which leaves room for
// the terminator. NULL counts as success and leaves the field empty, as for the owner of a state
// tree.
template <size_t N>
int32_t read_part(GX_STREAM* stream, int16_t column, WChar (&field)[N]) {
  Text text;
  const int32_t status = read_text(stream, column, &text);
  put(field, TextView(text).substr(0, N - 1));
  return status == GXE_NULL_VALUE ? GXE_SUCCESS : status;
}

// The numbers are positions in the column list of head_sql. Each step runs only if those before it
// succeeded, and the caller discards the record when the result is an error.
int32_t read_lock(GX_STREAM* stream, GX_LOCKINFO* lock) {
  Text type, mode;
  int64_t process = 0;
  int32_t status = read_text(stream, 1, &type);
  if (!status) status = read_text(stream, 5, &mode);
  if (!status) status = read_part(stream, 2, lock->lock_owner);
  if (!status) status = read_whole(stream, 3, &process);
  if (!status) status = read_whole(stream, 4, &lock->object_id);
  if (!status) status = GX_stream_get_date(stream, 6, &lock->lock_time);
  // Has to stand right behind the reading of the time, while status still tells whether there was
  // one. The next line then forgives a NULL, so a lock without a time stays in the list.
  lock->has_lock_time = !status;
  if (status == GXE_NULL_VALUE) status = GXE_SUCCESS;
  if (!status) status = read_part(stream, 7, lock->object_database);
  if (!status) status = read_part(stream, 8, lock->object_owner);
  if (!status) status = read_part(stream, 9, lock->object_name);
  if (!status) status = read_part(stream, 10, lock->object_column);
  lock->lock_process_id = static_cast<int32_t>(process);
  lock->object_type = type_of(type);
  lock->lock_mode = mode_of(mode);
  return status;
}

int32_t read_locks(GX_STREAM* stream, std::vector<GX_LOCKINFO>* locks) {
  int32_t status = GXE_SUCCESS;
  while (!(status = GX_stream_fetch(stream))) {
    // A fresh record for each row, so nothing carries over from the row before.
    GX_LOCKINFO lock{};
    GXS_initialize_lockinfo(&lock);
    if (int32_t failed = read_lock(stream, &lock)) return failed;
    // Marked locks, which come from the states, are read but not listed.
    if (lock.lock_mode != GX_LOCKINFO_LOCK_MODE_MARKED) locks->push_back(lock);
  }
  // The loop ends on any status but success, and running out of rows is the regular one.
  return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
}

int32_t get_list(GX_CONNECTION* handle, const GX_LOCKINFO* filter, GX_LOCKINFO*** result,
                 int32_t* count) {
  // Comes before all checks, so that a failure on the way does not leave the caller with an old
  // list or count.
  empty_list(count, result);
  return request(handle, [&](Request& r) {
    constexpr int32_t kLockTimes = 101002;
    if (!result || !count) return GXE_NULL_POINTER;
    if (filter)
      if (int32_t status = GXS_lock_info_ok(filter)) return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms == kSqlite) return GXE_SUCCESS;  // which has no tables of locks
    Dialect dialect;
    if (int32_t status = get_dialect(r, dbms, &dialect)) return status;
    // Set only now because get_dialect overwrites the whole structure.
    dialect.dbms = dbms;
    // Both the server and the instance must have reached release 101002. Otherwise the query must
    // not mention the lock_time column, and no_lock_time puts a NULL in its place.
    const bool has_time =
        !r.needs(kLockTimes) && r.connection().instance_release.release >= kLockTimes;
    const Text sql = list_sql(dialect, filter ? *filter : GX_LOCKINFO{}, has_time);
    // Precedes the question so that locks of ended sessions are gone before the rows are read.
    purge_sessions(r);

    OwnStream stream;
    std::vector<GX_LOCKINFO> locks;
    int32_t status = run_question(handle, sql.c_str(), &stream);
    // A PostgreSQL database without the engine's tables has no locks to show, so the failed
    // question becomes an empty list.
    if (dbms == kPostgresql && lacks_engine_tables(handle, status)) return GXE_SUCCESS;
    if (!status) status = read_locks(stream.get(), &locks);
    // The details of the error hang on the stream, so they are saved while it still exists.
    if (status) keep_error(r, stream.get());
    if (status || locks.empty()) return status;
    // Rows are gathered in a vector first because their number is unknown until the last fetch.
    // The list gets one block of exactly that size, whose records lie side by side, so the copy
    // can start at the first one.
    auto list = make_record_list<GX_LOCKINFO>(locks.size());
    if (!list) return GXE_OUT_OF_MEMORY;
    std::copy(locks.begin(), locks.end(), *list.get());
    *result = list.release();
    *count = static_cast<int32_t>(locks.size());
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

// The caller owns the list and returns it, with the same count, to GX_lockinfo_free_list.
int32_t GX_lockinfo_get_list(GX_CONNECTION* handle, const GX_LOCKINFO* filter,
                             GX_LOCKINFO*** lockinfo_list, int32_t* lockinfo_count) {
  return TRACED(kob::get_list(handle, filter, lockinfo_list, lockinfo_count), ADR(handle),
                IN(filter), ADR(lockinfo_list), ADR(lockinfo_count), OUT(lockinfo_count),
                OUT_EACH(*lockinfo_list, *lockinfo_count));
}
