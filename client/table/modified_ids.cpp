/*
 * Lists the registration ids that have rows for a branch in the DBMS table of modified tables, if
 * wanted only those edited after a given moment. The moment is first checked against the branch,
 * then the table's qualified name is made for the DBMS in use, and a query on a stream of its own
 * collects the ids. They are copied to a block that the caller owns and gives back through
 * GX_registration_free_ids. The connection stays locked from the check to the copy.
 */
#include "client/table/modified_ids.h"

#include <memory>
#include <vector>

#include "base/protocol/state_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/layer/table_rows.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/database.h"
#include "kob/registration.h"
#include "kob/table.h"

namespace kob {
namespace {

// A kind that is not listed gives nullptr, which GXS_branch_tables_modified_name turns into
// GXE_DBMS_UNSUPPORTED.
const WChar* table_of(int32_t dbms) {
  switch (dbms) {
    case kOracle:
      return u"branch_tables_modified";
    case kSqlServer:
      return u"KOB_branch_tables_modified";
    case kDb2:
      return u"BRANCH_TABLES_MODIFIED";
    case kPostgresql:
    case kSqlite:
      return u"kob_branch_tables_modified";
    case kHana:
      return u"MVL_BRANCH_TABLES_MODIFIED";
    default:
      return nullptr;
  }
}

// A moment must not lie before the one where the branch begins.
int32_t check_moment(GX_CONNECTION* handle, int32_t branch_id, double moment) {
  GX_BRANCHINFO branch{};
  record::set_tag(&branch);
  // Branch 0 is not looked up. Its ancestor_moment stays 0, so no moment from 0 upwards is too
  // early for it.
  if (branch_id != 0) {
    const int32_t status = request(handle, [&](Request& r) {
      if (branch_id < 0) return GXE_INVALID_BRANCH_ID;
      return r.call(Command::BranchGetById, branch_id,
                    received([&](CHANLSYS* channel) { return CH_read_branch(channel, &branch); }));
    });
    if (status) return status;
  }
  // Moment 0 means no limit and passes for every branch. If a branch begins at 100.5, then 100.5
  // passes, while 100 and -1 are refused.
  const bool is_sound = moment == 0 || (moment > 0 && moment >= branch.ancestor_moment);
  return is_sound ? GXE_SUCCESS : GXE_INVALID_BRANCH_MOMENT;
}

struct FreeQuery {
  void operator()(GX_QUERYINFO* query) const { GX_queryinfo_free(query); }
  void operator()(GX_STREAM* stream) const { GX_stream_free(stream); }
};

// Branch and moment come as pointers because the binds are given their addresses; in
// get_modified_ids both live until the query has run.
int32_t define(GX_QUERYINFO* query, const WChar* table, int32_t* branch, double* moment) {
  // Static, so that the address given to the binds outlasts this call.
  static uint16_t present = GX_VALUE_PRESENT;
  const WChar* columns[] = {u"registration_id"};
  int32_t status = GX_queryinfo_set_columnsW(query, 1, columns);
  if (!status) status = GX_queryinfo_set_tablesW(query, 1, &table, nullptr);
  // Without it a registration with several matching rows would be listed several times.
  if (!status) status = GX_queryinfo_set_prefixclauseW(query, u"DISTINCT");
  // The second placeholder and its bind further down depend on the same condition and must change
  // together. The comparison is strict: an edit at exactly the given moment is not listed.
  if (!status)
    status = GX_queryinfo_set_where_clauseW(
        query, *moment > 0 ? u"branch_id = ? AND edit_moment > ?" : u"branch_id = ?");
  if (!status)
    status = GX_queryinfo_set_dynamic_bindW(query, 1, GX_INT32_TYPE, 4, branch, &present);
  if (!status && *moment > 0)
    status = GX_queryinfo_set_dynamic_bindW(query, 2, GX_DATE_TYPE, 8, moment, &present);
  return status;
}

int32_t fetch_ids(GX_STREAM* stream, const GX_QUERYINFO* query, std::vector<uint32_t>* ids) {
  int32_t status = GX_stream_query_with_info(stream, query);
  if (!status) status = GX_stream_execute(stream);
  // Ends at the first status other than 0. GXE_STREAM_FINISHED is the regular end, also when there
  // are no rows, and becomes success below.
  while (!status && !(status = GX_stream_fetch(stream))) {
    // Read with 64 bits, since an unsigned id such as 3000000000 does not fit in a signed number
    // of 32.
    int64_t id = 0;
    status = get_number(stream, &id);
    if (!status) ids->push_back(static_cast<uint32_t>(id));
  }
  return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
}

int32_t get_modified_ids(GX_CONNECTION* handle, int32_t branch, double moment, uint32_t** list,
                         int32_t* count) {
  empty_list(count, list);
  if (!list || !count) return told_by(handle, GXE_NULL_POINTER);
  // Declared before the owners of stream and query, so it is released only after both have been
  // freed.
  const ConnectionLock lock(handle, kWithServer);
  if (lock.status()) return lock.status();
  clear(&handle->state->error);
  if (int32_t status = check_moment(handle, branch, moment)) return status;
  WChar table[420];
  if (int32_t status = GXS_branch_tables_modified_name(handle, table)) return status;
  GX_STREAM* stream = nullptr;
  GX_QUERYINFO* query = nullptr;
  if (int32_t status = GX_stream_create(handle, &stream)) return status;
  // Takes the stream over at once, so that it is freed even if the query cannot be created.
  const std::unique_ptr<GX_STREAM, FreeQuery> stream_owner(stream);
  if (int32_t status = GX_queryinfo_create(&query)) return status;
  const std::unique_ptr<GX_QUERYINFO, FreeQuery> query_owner(query);
  std::vector<uint32_t> ids;
  int32_t status = define(query, table, &branch, &moment);
  if (!status) status = fetch_ids(stream, query, &ids);
  if (status == GXE_TABLE_NOT_FOUND) return GXE_DBMS_UNSUPPORTED;  // a store without branches
  if (status && status != GXE_OUT_OF_MEMORY) {
    // The stream goes, and what the DBMS said with it.
    GX_ERROR error{};
    // The connection's own error is replaced only if the stream's can be read, which must happen
    // before the stream is freed on return.
    if (!GX_stream_get_ext_errorW(stream, &error)) handle->state->error = error;
  }
  // Success without ids allocates nothing and leaves list and count as empty_list set them.
  if (status || ids.empty()) return status;
  *list = static_cast<uint32_t*>(std::malloc(ids.size() * sizeof(uint32_t)));
  if (!*list) return GXE_OUT_OF_MEMORY;
  std::copy(ids.begin(), ids.end(), *list);
  *count = static_cast<int32_t>(ids.size());
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

// No length is passed, so the caller's buffer must have room for database, owner and table
// together; get_modified_ids brings 420 characters.
int32_t GXS_branch_tables_modified_name(GX_CONNECTION* connection, WChar* qualified_name) {
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(connection, &dbms)) return status;
  const WChar* table = table_of(dbms);
  if (!table) return GXE_DBMS_UNSUPPORTED;
  WChar database[1025] = u"", owner[1025] = u"";
  if (int32_t status = GX_connection_get_admin_databaseW(connection, database)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(connection, owner)) return status;
  return GX_table_make_qualified_nameW(connection, database, owner, table, nullptr, qualified_name);
}

int32_t GX_registration_get_modified_ids(GX_CONNECTION* handle, int32_t branch_id,
                                         double modified_since_moment, uint32_t** reg_id_list_addr,
                                         int32_t* reg_id_count_addr) {
  return TRACED(get_modified_ids(handle, branch_id, modified_since_moment, reg_id_list_addr,
                                 reg_id_count_addr),
                ADR(handle), IN(branch_id), IN(modified_since_moment), ADR(reg_id_list_addr),
                OUT(reg_id_count_addr), OUT_EACH(*reg_id_list_addr, *reg_id_count_addr));
}
// Needs the count that came with the list: with 0 or less nothing is freed, which fits an empty
// result, for which no block was made.
void GX_registration_free_ids(int32_t reg_id_count, uint32_t* reg_id_list) {
  TRACED(reg_id_count > 0 ? std::free(reg_id_list) : void(), IN(reg_id_count), ADR(reg_id_list));
}
