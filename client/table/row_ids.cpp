// Blocks of row ids, values that the database counts, and columns of UUIDs.
#include "kob/row_ids.h"

#include <cstring>

#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/request.h"
#include "client/layer/registration.h"
#include "client/stream/sql_question.h"
#include "client/table/column_parts.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/database.h"
#include "kob/table.h"

namespace kob {
namespace {

// The limit for column names given as char. The limits of the connection are checked later, by the
// wide functions.
constexpr size_t kMaxColumn = 128;

// Gets a block of ids from the server, which tells the first id and how many it granted. Callers
// must go by the granted number and not by the one they asked for.
int32_t get_ids(GX_CONNECTION* handle, const WChar* table, int64_t count, int64_t* start,
                int64_t* granted) {
  return request(handle, [&](Request& r) {
    if (!start || !granted) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    if (count < 1) return GXE_INVALID_PARAMETER;
    // An older server exchanges these numbers in 32 bits. A count of 2147483648 is one too many
    // for it and is refused here, before anything is sent.
    if (r.needs(kWideIds) && count > INT32_MAX) return GXE_OVERFLOW_32BIT;
    return r.call(Command::RowIdsGetRangeByName, table, sized(count, kWideIds),
                  sized(start, kWideIds), sized(granted, kWideIds));
  });
}

// The counterpart of get_ids: takes the first id and the length of a block. An id of 0 is accepted
// as a start, a length of 0 is not.
int32_t return_ids(GX_CONNECTION* handle, const WChar* table, int64_t start, int64_t count) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    if (start < 0 || count < 1) return GXE_INVALID_PARAMETER;
    // Either number alone can be too wide for an older server, so the greater one decides.
    if (r.needs(kWideIds) && std::max(start, count) > INT32_MAX) return GXE_OVERFLOW_32BIT;
    return r.call(Command::RowIdsReturnRangeByName, table, sized(start, kWideIds),
                  sized(count, kWideIds));
  });
}

// Leaves the target as it was when the number is too great.
int32_t put_narrow_id(int64_t wide, int32_t* id) {
  if (wide > INT32_MAX) return GXE_OVERFLOW_32BIT;
  *id = static_cast<int32_t>(wide);
  return GXE_SUCCESS;
}

// For the forms with 32 bits. The id behind the block must fit, too.
template <class GetIds>
int32_t get_narrow_ids(int32_t* start, int32_t* granted, GetIds&& get_wide_ids) {
  // Tested ahead of the call, since get_wide_ids gets the addresses of the locals and would not
  // notice a missing target.
  if (!start || !granted) return GXE_NULL_POINTER;
  int64_t first = 0, count = 0;
  if (int32_t status = get_wide_ids(&first, &count)) return status;
  // The outcome is kept for later, so that the first id is still stored when just the count is too
  // great.
  const int32_t is_too_many = put_narrow_id(count, granted);
  if (int32_t status = put_narrow_id(first, start)) return status;
  // The sum is formed in 64 bits. A block of 7 from 2147483640 ends before 2147483647 and passes;
  // with 8 the id behind it would be 2147483648, which is refused.
  return is_too_many || first + count > INT32_MAX ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

// --- For a session that edits a branch ---

// Parts that one of the names leaves out don't count.
int32_t check_same_table(GX_CONNECTION* handle, const WChar* a, const WChar* b) {
  // The texts begin empty, which is how a part that is missing from the name is recognized below.
  struct Parts {
    WChar database[129] = u"", owner[129] = u"", table[160] = u"", column[129] = u"";
  } of_a, of_b;
  const auto split = [&](const WChar* name, Parts* p) {
    return GX_table_parse_qualified_nameW(handle, name, p->database, p->owner, p->table, p->column,
                                          0);
  };
  if (int32_t status = split(a, &of_a)) return status;
  if (int32_t status = split(b, &of_b)) return status;
  // Says that two parts differ just when both are there. So "t" agrees with "gis.t", while "a.t"
  // and "gis.t" don't agree because of their owners. Case plays no role, and the column is not
  // compared.
  const auto differ = [](const WChar* one, const WChar* other) {
    return *one && *other && !equal_ignoring_case(view(one), view(other));
  };
  return differ(of_a.database, of_b.database) || differ(of_a.owner, of_b.owner) ||
                 differ(of_a.table, of_b.table)
             ? GXE_INVALID_PARAMETER
             : GXE_SUCCESS;
}

// Finds the registration by id or by name. An id from 1 on takes precedence, and a name given with
// it serves as a cross-check: it must mean the same table. Without an id the name alone decides.
int32_t find_table(GX_CONNECTION* handle, const WChar* table, int32_t id, GX_REGINFO* found) {
  if (table)
    if (int32_t status = check_table_name(table)) return status;
  // An id below 1 counts as not given, so here neither of the two is there.
  if (!table && id < 1) return GXE_NULL_POINTER;
  if (id < 1) return GX_registration_get_infoW(handle, table, found);
  if (int32_t status = GX_registration_get_info_by_id(handle, id, found)) return status;
  return table ? check_same_table(handle, table, found->table_name) : GXE_SUCCESS;
}

// What MVL_Locks keeps of the ids that a session got.
struct Reservation {
  // The pointers are borrowed: the texts must live until the row is written.
  int64_t registration_id, branch_id, num_ids, base_id;
  const WChar *session_id, *user, *service;  // which may be empty
};

// Engine tables differ in the types of their columns.
int32_t set_number(GX_STREAM* stream, int16_t column, int64_t number) {
  // The type is asked of the prepared statement, so the insert must have been set up on the stream
  // before.
  GX_COLUMN_DEF definition{};
  if (int32_t status = GX_stream_describe_columnW(stream, column, &definition)) return status;
  // Casts first and compares afterwards: 70000 becomes 4464 in 16 bits, which is no longer the
  // same number, so it is refused instead of stored wrongly.
  const auto small = static_cast<int16_t>(number);
  const auto narrow_number = static_cast<int32_t>(number);
  const auto real = static_cast<double>(number);
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
      return small == number ? GX_stream_set_smallint(stream, column, &small) : GXE_OVERFLOW_32BIT;
    case GX_INT32_TYPE:
      return narrow_number == number ? GX_stream_set_integer(stream, column, &narrow_number)
                                     : GXE_OVERFLOW_32BIT;
    // Not compared like the integers: a double holds whole numbers exactly up to 2^53.
    case GX_FLOAT64_TYPE:
      return GX_stream_set_double(stream, column, &real);
    default:
      return GX_stream_set_int64(stream, column, &number);
  }
}
// Like set_number, picks the setter by the type of the column, as the same column may hold a UUID,
// national characters or plain ones.
int32_t set_text(GX_STREAM* stream, int16_t column, const WChar* text) {
  GX_COLUMN_DEF definition{};
  if (int32_t status = GX_stream_describe_columnW(stream, column, &definition)) return status;
  // From here on an empty text is passed as a null pointer, whichever setter follows. The
  // parameter itself must not be null, since it is read here.
  if (!*text) text = nullptr;
  switch (definition.kob_type) {
    case GX_UUID_TYPE:
      return GX_stream_set_uuidW(stream, column, text);
    case GX_NSTRING_TYPE:
      return GX_stream_set_nstring(stream, column, text);
    default:
      return GX_stream_set_stringW(stream, column, text);
  }
}

// Inserts one row into MVL_Locks, whose full name is put together from the administrative database
// and the owner that the connection reports. The caller provides the stream and the transaction.
int32_t write(GX_CONNECTION* handle, GX_STREAM* stream, const Reservation& row, bool is_wide) {
  WChar database[1025] = u"", owner[1025] = u"", table[420] = u"";
  if (int32_t status = GX_connection_get_admin_databaseW(handle, database)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(handle, owner)) return status;
  if (int32_t status =
          GX_table_make_qualified_nameW(handle, database, owner, u"MVL_Locks", nullptr, table))
    return status;
  // The order is that of the two loops below: five numbers, then three texts. A name added here
  // needs its value at the same place there, as values are bound by position.
  const WChar* names[] = {u"type",
                          u"registration_id",
                          u"branch_id",
                          u"num_ids",
                          is_wide ? u"base_id_64" : u"base_id",
                          u"session_id",
                          u"user_identity",
                          u"service_name"};
  // Goes into the column "type".
  constexpr int64_t kReservesIds = 1;
  int32_t status = GX_stream_insert_tableW(stream, table, std::size(names), names);
  // Columns count from 1, so it is raised before each use, and it runs on from the numbers to the
  // texts: type is 1, session_id is 6.
  int16_t column = 0;
  // After a failure the remaining values are passed over, and the first status is the one
  // returned.
  for (const int64_t number :
       {kReservesIds, row.registration_id, row.branch_id, row.num_ids, row.base_id})
    if (!status) status = set_number(stream, ++column, number);
  for (const WChar* text : {row.session_id, row.user, row.service})
    if (!status) status = set_text(stream, ++column, text);
  return status ? status : GX_stream_execute(stream);
}

// Writes the reservation in a transaction, so that the status tells whether the row was kept.
int32_t store(Request& r, const Reservation& row, bool is_wide) {
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(r.handle(), &made)) return status;
  // Declared ahead of the transaction, and thus freed when in_transaction has returned.
  const OwnStream stream(made);
  return in_transaction(r, [&] { return write(r.handle(), made, row, is_wide); });
}

// The session id is required. The service may be null and is then stored like an empty one.
struct SessionTexts {
  const WChar *session_id, *service;
};

// No id is greater than `greatest`, which may be what the caller has room for.
int32_t get_session_ids(GX_CONNECTION* handle, const WChar* table, int32_t registration_id,
                        const SessionTexts& texts, int32_t branch_id, int64_t count,
                        int64_t greatest, int64_t* start, int64_t* granted) {
  // Reserves ids and records who holds them. The order matters: whatever can be refused without
  // the server's ids is refused first, then the block is fetched, then the row is stored. From the
  // moment the block is there, every failure has to go through give_back. The calls on `handle` in
  // here enter request a second time on the same connection.
  return request(handle, [&](Request& r) {
    // The first release of the instance whose table has the column base_id_64.
    constexpr int32_t kWideBaseIds = 109256;
    constexpr size_t kMaxSession = 39, kMaxService = 512;
    if (!texts.session_id || !start || !granted) return GXE_NULL_POINTER;
    // What has no room in the record is told before ids are lost for it.
    if (view(texts.session_id).size() > kMaxSession || view(texts.service).size() > kMaxService)
      return GXE_INVALID_PARAMETER;
    // An own copy, because the row below holds a plain pointer to it until store has returned.
    const Text user(view(r.connection().branch_session.user_name));
    if (user.empty()) return GXE_NO_SESSION_USER;
    GX_REGINFO found = new_registration();
    if (int32_t status = find_table(handle, table, registration_id, &found)) return status;
    if (count < 1) return GXE_INVALID_PARAMETER;
    // Holds for the 64-bit form, too: the first id may be wider than 32 bits, the number of ids
    // may not.
    if (count > INT32_MAX) return GXE_OVERFLOW_32BIT;
    // From here on the name in the registration is used, since the caller may have given nothing
    // but an id.
    if (int32_t status = GX_table_get_ids64W(handle, found.table_name, count, start, granted))
      return status;
    // This goes by the release of the instance, not by that of the server: the table belongs to
    // the instance.
    const bool is_wide = r.connection().instance_release.release >= kWideBaseIds;
    // Returns the block and passes the caller's status through; whether the return itself worked
    // is not told. The numbers stay in start and granted, so a caller must go by the status.
    const auto give_back = [&](int32_t status) {
      GX_table_return_ids64W(handle, found.table_name, *start, *granted);
      return status;
    };
    // Nothing is stored yet, so returning the block undoes everything. With 8589934592 as first
    // id, the 32-bit form fails on the first condition and an instance of release 109255 on the
    // second.
    if (*start > greatest || (!is_wide && *start > INT32_MAX)) return give_back(GXE_OVERFLOW_32BIT);
    const Reservation row{found.reg_id,
                          branch_id,
                          *granted,
                          *start,
                          texts.session_id,
                          user.c_str(),
                          texts.service ? texts.service : u""};
    // Without its row the block would be held by nobody, so it goes back when the row can't be
    // stored.
    const int32_t status = store(r, row, is_wide);
    return status ? give_back(status) : status;
  });
}

// Works on 64-bit locals and narrows them at the end. The limit INT32_MAX lets get_session_ids
// refuse a wide first id while the block can still be returned.
int32_t get_narrow_session_ids(GX_CONNECTION* handle, const WChar* table, int32_t registration_id,
                               const SessionTexts& texts, int32_t branch_id, int32_t count,
                               int32_t* start, int32_t* granted) {
  // A target that is null is passed on as null, so that the check in get_session_ids finds it.
  // Otherwise the locals would hide it.
  int64_t first = 0, num_ids = 0;
  if (int32_t status =
          get_session_ids(handle, table, registration_id, texts, branch_id, count, INT32_MAX,
                          start ? &first : nullptr, granted ? &num_ids : nullptr))
    return status;
  if (int32_t status = put_narrow_id(num_ids, granted)) return status;
  // Can't overflow any more, as greater first ids were refused above.
  return put_narrow_id(first, start);
}

// --- Columns that the database fills ---

int32_t get_next_id(GX_CONNECTION* handle, const WChar* table, int64_t* id) {
  // Asks the server for the next value of the column that counts by itself. As with blocks of ids,
  // the width of the answer depends on the server's release.
  return request(handle, [&](Request& r) {
    if (!id) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    return r.call(Command::GetNextAincrId, table, sized(id, kWideIds));
  });
}
template <class GetId>
int32_t get_narrow_id(int32_t* id, GetId&& get_wide_id) {
  // Tested first, so that the server is not asked for a value that has nowhere to go.
  if (!id) return GXE_NULL_POINTER;
  int64_t wide = 0;
  const int32_t status = get_wide_id(&wide);
  return status ? status : put_narrow_id(wide, id);
}

// Turns the counting of a column on or off. The flag goes to the server as it is, hence no other
// numbers than 0 and 1 are let through.
int32_t set_counting(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t on) {
  return request(handle, [&](Request& r) {
    if (!table || !column) return GXE_NULL_POINTER;
    if (on != 0 && on != 1) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.allowed))
      return status;
    return r.call(Command::TableSetAutoIncrement, table, column, on);
  });
}

// Builds the definition of a UUID column and leaves the rest to GX_table_add_columnW. Unlike its
// neighbours it doesn't run inside request, which is why its caller hands the status to told_by.
int32_t add_uuids(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  constexpr int32_t kSize = 40;
  if (!table || !column) return GXE_NULL_POINTER;
  int16_t limit = 0;
  {
    // Covers nothing but the reading of the limit and is released before the column is added. Its
    // status comes first, since the state may be read only once the handle has been accepted.
    const ConnectionLock lock(handle, kWithServer);
    if (lock.status()) return lock.status();
    limit = handle->state->column_names.allowed;
  }
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  if (int32_t status = GXS_verify_column_name_length(column, limit)) return status;
  // What is not set below stays zero.
  GX_COLUMN_DEF definition{};
  // The name has to fit the field of the definition as well, whatever limit the connection allows.
  if (int32_t status = put(definition.column_name, view(column), GXE_INVALID_PARAMETER))
    return status;
  definition.kob_type = GX_UUID_TYPE;
  definition.size = kSize;
  definition.row_id_type = GX_ROWID_NONE;
  return GX_table_add_columnW(handle, table, &definition);
}

// Has the server fill a UUID column. The names are checked before the release, so a bad name gives
// the same status on an old server as on a new one.
int32_t fill_uuids(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 90000;
    if (!table || !column) return GXE_NULL_POINTER;
    if (int32_t status = check_existing_table(table)) return status;
    // Uses the limit of the DBMS, not the one for new columns, and turns whatever the check says
    // into one status.
    if (GXS_verify_column_name_length(column, r.connection().column_names.dbms))
      return GXE_INVALID_COLUMN_DEFINITION;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::TablePopulateUUIDColumn, table, column);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_get_ids64W(GX_CONNECTION* handle, const WChar* table, int64_t num_ids,
                            int64_t* start_id, int64_t* id_count) {
  return TRACED(get_ids(handle, table, num_ids, start_id, id_count), ADR(handle), IN(table),
                IN(num_ids), OUT(start_id), OUT(id_count));
}
int32_t GX_table_get_ids64(GX_CONNECTION* handle, const char* table, int64_t num_ids,
                           int64_t* start_id, int64_t* id_count) {
  return call_wide(GX_table_get_ids64W, handle, NarrowText{table, kMaxTableName}, num_ids, start_id,
                   id_count);
}
// Takes the way through the 64-bit function and narrows afterwards. The checks in get_narrow_ids
// happen outside of request, so told_by gets their outcome together with the handle.
int32_t GX_table_get_idsW(GX_CONNECTION* handle, const WChar* table, int32_t num_ids,
                          int32_t* start_id, int32_t* id_count) {
  return told_by(handle, get_narrow_ids(start_id, id_count, [&](int64_t* start, int64_t* count) {
                   return GX_table_get_ids64W(handle, table, num_ids, start, count);
                 }));
}
int32_t GX_table_get_ids(GX_CONNECTION* handle, const char* table, int32_t num_ids,
                         int32_t* start_id, int32_t* id_count) {
  return call_wide(GX_table_get_idsW, handle, NarrowText{table, kMaxTableName}, num_ids, start_id,
                   id_count);
}

int32_t GX_table_return_ids64W(GX_CONNECTION* handle, const WChar* table, int64_t start_id,
                               int64_t ids_returned) {
  return TRACED(return_ids(handle, table, start_id, ids_returned), ADR(handle), IN(table),
                IN(start_id), IN(ids_returned));
}
int32_t GX_table_return_ids64(GX_CONNECTION* handle, const char* table, int64_t start_id,
                              int64_t ids_returned) {
  return call_wide(GX_table_return_ids64W, handle, NarrowText{table, kMaxTableName}, start_id,
                   ids_returned);
}
// Widening loses nothing, so no check is needed here, unlike on the way from 64 bits to 32.
int32_t GX_table_return_idsW(GX_CONNECTION* handle, const WChar* table, int32_t start_id,
                             int32_t ids_returned) {
  return GX_table_return_ids64W(handle, table, start_id, ids_returned);
}
int32_t GX_table_return_ids(GX_CONNECTION* handle, const char* table, int32_t start_id,
                            int32_t ids_returned) {
  return GX_table_return_ids64(handle, table, start_id, ids_returned);
}

// INT64_MAX sets no limit of its own, so just the width of the column in MVL_Locks can make a
// first id too great.
int32_t GX_table_session_get_ids64(GX_CONNECTION* handle, const WChar* table,
                                   int32_t registration_id, const WChar* session_id,
                                   const WChar* service_name, int32_t branch_id, int64_t num_ids,
                                   int64_t* start_id, int64_t* id_count) {
  return TRACED(get_session_ids(handle, table, registration_id, {session_id, service_name},
                                branch_id, num_ids, INT64_MAX, start_id, id_count),
                ADR(handle), IN(table), IN(registration_id), IN(session_id), IN(service_name),
                IN(branch_id), IN(num_ids), OUT(start_id), OUT(id_count));
}
int32_t GX_table_session_get_ids(GX_CONNECTION* handle, const WChar* table, int32_t registration_id,
                                 const WChar* session_id, const WChar* service_name,
                                 int32_t branch_id, int32_t num_ids, int32_t* start_id,
                                 int32_t* id_count) {
  return TRACED(get_narrow_session_ids(handle, table, registration_id, {session_id, service_name},
                                       branch_id, num_ids, start_id, id_count),
                ADR(handle), IN(table), IN(registration_id), IN(session_id), IN(service_name),
                IN(branch_id), IN(num_ids), OUT(start_id), OUT(id_count));
}

int32_t GX_table_get_next_AutoIncrement_Id64W(GX_CONNECTION* handle, const WChar* table,
                                              int64_t* next_id) {
  return TRACED(get_next_id(handle, table, next_id), ADR(handle), IN(table), OUT(next_id));
}
int32_t GX_table_get_next_AutoIncrement_Id64(GX_CONNECTION* handle, const char* table,
                                             int64_t* next_id) {
  return call_wide(GX_table_get_next_AutoIncrement_Id64W, handle, NarrowText{table, kMaxTableName},
                   next_id);
}
int32_t GX_table_get_next_AutoIncrement_IdW(GX_CONNECTION* handle, const WChar* table,
                                            int32_t* next_id) {
  return told_by(handle, get_narrow_id(next_id, [&](int64_t* id) {
                   return GX_table_get_next_AutoIncrement_Id64W(handle, table, id);
                 }));
}
// Goes through the 64-bit form for char, which converts the name; here only the number is
// narrowed.
int32_t GX_table_get_next_AutoIncrement_Id(GX_CONNECTION* handle, const char* table,
                                           int32_t* next_id) {
  return told_by(handle, get_narrow_id(next_id, [&](int64_t* id) {
                   return GX_table_get_next_AutoIncrement_Id64(handle, table, id);
                 }));
}

int32_t GX_table_set_autoincrementW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                    int32_t autoincrement_on) {
  return TRACED(set_counting(handle, table, column, autoincrement_on), ADR(handle), IN(table),
                IN(column), IN_AS(bool, autoincrement_on));
}
int32_t GX_table_set_autoincrement(GX_CONNECTION* handle, const char* table, const char* column,
                                   int32_t autoincrement_on) {
  return call_wide(GX_table_set_autoincrementW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{column, kMaxColumn}, autoincrement_on);
}

int32_t GX_table_add_uuid_columnW(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return TRACED(told_by(handle, add_uuids(handle, table, column)), ADR(handle), IN(table),
                IN(column));
}
int32_t GX_table_add_uuid_column(GX_CONNECTION* handle, const char* table, const char* column) {
  return call_wide(GX_table_add_uuid_columnW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{column, kMaxColumn});
}
int32_t GX_table_populate_uuid_columnW(GX_CONNECTION* handle, const WChar* table,
                                       const WChar* column) {
  return TRACED(fill_uuids(handle, table, column), ADR(handle), IN(table), IN(column));
}
// Each name brings the status for its own failure along. That of the column is the one fill_uuids
// gives for a bad length, so both forms of the call agree.
int32_t GX_table_populate_uuid_column(GX_CONNECTION* handle, const char* table,
                                      const char* column) {
  return call_wide(GX_table_populate_uuid_columnW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   NarrowText{column, kMaxColumn, GXE_INVALID_COLUMN_DEFINITION});
}
