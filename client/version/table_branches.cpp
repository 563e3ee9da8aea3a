/*
 * Carries out the table requests on branches, from posting to pruning, and also finds a table's
 * last edit and the states that changed it. The public functions wrap their work in TRACED; the
 * narrow variant converts its table name and calls the wide one. Behind them, a lambda run by
 * request checks the arguments one at a time, returns the first failure and only then sends its
 * command. The order of those checks decides which status a caller sees when several arguments are
 * wrong, so it must be kept for each request. The state list takes more steps: the registration
 * gives an id, the database kind gives a table of changes, and both go into a where clause.
 */
#include "kob/table_branches.h"

#include <cstdlib>
#include <memory>
#include <utility>

#include "base/system/dbms.h"
#include "base/system/decimal.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/verify.h"
#include "client/connection/dbms_id.h"
#include "client/connection/record_list.h"
#include "client/layer/registration.h"
#include "client/trace/traced.h"
#include "client/version/branch_info.h"
#include "client/version/dates.h"
#include "client/version/sent_branch.h"
#include "kob/connection_names.h"
#include "kob/database.h"
#include "kob/registration.h"

namespace kob {
namespace {

// --- Checks, which come in another order for each request ---

int32_t check_length(const WChar* table, size_t longest = kMaxTableName) {
  // Null has a status of its own and must be ruled out before the next line reads the first
  // character. A name of exactly longest units passes; an empty one or one unit more is
  // GXE_INVALID_PARAMETER.
  if (!table) return GXE_NULL_POINTER;
  return !*table || view(table).size() > longest ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}
// For the purges, which need a branch whose id is not 0. The record is checked first because its
// id is read afterwards.
int32_t check_named_branch(const GX_BRANCHINFO* branch) {
  if (int32_t status = check_branch(branch)) return status;
  return branch->branch_id ? GXE_SUCCESS : GXE_INVALID_BRANCH_ID;
}
// Both ends are excluded. The test is written as what to accept because a NaN fails every
// comparison and so ends up refused; asking for moment <= 0 || moment >= kMomentLimit instead
// would let it through.
int32_t check_moment(double moment) {
  return moment > 0 && moment < kMomentLimit ? GXE_SUCCESS : GXE_INVALID_BRANCH_MOMENT;
}

// --- Requests ---

int32_t post(GX_CONNECTION* handle, Command command, const WChar* table, GX_LOG log,
             const GX_BRANCHINFO* branch, double moment) {
  // Post and prepost share this body and differ only in the command. The log comes first, so a log
  // of -1 with a moment of 0 is reported as GXE_INVALID_PARAMETER, not as a bad moment.
  return request(handle, [&](Request& r) {
    if (log < 0) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = check_branch(branch)) return status;
    if (int32_t status = check_moment(moment)) return status;
    // A further check of the name that runs after the moment, so a bad moment is reported before
    // anything found here.
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return r.call(command, table, log, sent_branch(branch), ole_date(moment));
  });
}

// Makes the checks of post in the same order, but has no log to check or send.
int32_t reconcile(GX_CONNECTION* handle, const WChar* table, const GX_BRANCHINFO* branch,
                  double moment) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = check_branch(branch)) return status;
    if (int32_t status = check_moment(moment)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return r.call(Command::TableReconcileBranch, table, sent_branch(branch), ole_date(moment));
  });
}

int32_t truncate(GX_CONNECTION* handle, const WChar* table, int32_t branch_id, double moment) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_length(table)) return status;
    // Only the sign is checked, so 0 passes here although the purges refuse it. It precedes the
    // moment: id -1 with moment 0 gives GXE_INVALID_BRANCH_ID.
    if (branch_id < 0) return GXE_INVALID_BRANCH_ID;
    if (int32_t status = check_moment(moment)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return r.call(Command::TableTruncateBranch, table, branch_id, ole_date(moment));
  });
}

int32_t purge(GX_CONNECTION* handle, const WChar* table, const GX_BRANCHINFO* branch) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = check_named_branch(branch)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return r.call(Command::TablePurgeBranch, table, sent_branch(branch));
  });
}

// Purges only the listed rows. The ids stay the caller's and are read while the request is being
// sent, so they must last until the call returns.
int32_t purge_rows(GX_CONNECTION* handle, const WChar* table, const GX_BRANCHINFO* branch,
                   const int64_t* ids, int64_t count) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = check_named_branch(branch)) return status;
    // A missing list is reported before a bad count, and a count below 1 is refused, so an empty
    // list is never sent.
    if (!ids) return GXE_NULL_POINTER;
    if (count < 1) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return r.call(Command::TablePurgeBranchByIdList, table, sent_branch(branch), count,
                  sent([=](CHANLSYS* channel) { return CH_write_fid_array(channel, ids, count); }));
  });
}

// Sends and receives in separate steps instead of using r.call, because the status in the answer
// decides whether a count follows it.
int32_t prune(GX_CONNECTION* handle, const WChar* table, double moment, bool counts_only,
              int64_t* count) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = check_moment(moment)) return status;
    if (!count) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (int32_t status =
            r.send(Command::TablePruneBranchHistory, table, ole_date(moment), int16_t{counts_only}))
      return status;
    // answer is what the server says of the request; failure, below, is a fault in reading it. The
    // two are kept apart so that a refusal can still be followed by a count.
    int32_t answer = GXE_SUCCESS;
    if (int32_t failure = r.receive(out(&answer))) return failure;
    // To count, a server needs nothing of what it would delete with.
    const bool has_count = !answer || (counts_only && answer == GXE_FUNCTION_NOT_FOUND);
    // Reading a count that was not sent would run into whatever comes next, and leaving one unread
    // would upset the next answer. With counts_only, GXE_FUNCTION_NOT_FOUND followed by 12 stores
    // 12 and still returns GXE_FUNCTION_NOT_FOUND. Where no count follows, *count stays as it was.
    const int32_t failure = has_count ? r.receive(out(count)) : GXE_SUCCESS;
    return failure ? failure : answer;
  });
}

// Sets columns in the rows that where selects. It differs from the other branch requests in its
// limits: the table name has a maximum of its own, and a moment of 0 is accepted.
int32_t update(GX_CONNECTION* handle, const WChar* table, const WChar* set, const WChar* where,
               double moment, GX_LOG log, int32_t all_others) {
  // Used in place of the default kMaxTableName; a name of exactly 290 units still passes.
  constexpr size_t kMaxTable = 290;
  return request(handle, [&](Request& r) {
    if (log < 0) return GXE_INVALID_PARAMETER;
    if (!set) return GXE_NULL_POINTER;
    if (int32_t status = check_length(table, kMaxTable)) return status;
    // check_moment would refuse 0, which is valid for this request.
    if (!is_moment(moment, 0)) return GXE_INVALID_BRANCH_MOMENT;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The three texts go out as dynamic strings, and a null where is sent as an empty one.
    return r.call(Command::TableUpdateBranchBySet, dynamic(table), dynamic(set),
                  dynamic(where ? where : u""), ole_date(moment), log, all_others);
  });
}

// --- The last edit ---

constexpr int32_t kMomentOnly = 0, kWithExtent = 1;  // what command 421 is asked for

// Uses the same command as get_last_extent but asks for the moment alone, so no extents may be
// read from the answer.
int32_t get_last_edit(GX_CONNECTION* handle, const WChar* table, double* moment) {
  return request(handle, [&](Request& r) {
    // The pointers are tested before *moment is cleared, and the name is measured after it, so a
    // table name that is too long still leaves 0 behind.
    if (!table || !moment) return GXE_NULL_POINTER;
    *moment = 0;
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The ole_date given a value is sent, while the one given a pointer receives the answer.
    return r.call(Command::TableLastEditTimeQuery, table, kMomentOnly, ole_date(0.0),
                  ole_date(moment));
  });
}

// One optional extent of an answer. It is read into this object first and copied to the heap by
// give only after the whole answer has arrived, so a broken answer leaves nothing to free.
template <class Extent>
struct MaybeExtent {
  int32_t is_there = 0;
  Extent extent{};

  // For the caller to free; null for none.
  int32_t give(std::unique_ptr<Extent, FreeMemory>* copy) const {
    // Having no extent counts as success and leaves copy untouched, so the caller's pointer has to
    // start out null.
    if (!is_there) return GXE_SUCCESS;
    // The block is handed to callers of a C interface, so it comes from malloc and must not be
    // deleted.
    copy->reset(static_cast<Extent*>(std::malloc(sizeof(Extent))));
    if (!*copy) return GXE_OUT_OF_MEMORY;
    **copy = extent;
    return GXE_SUCCESS;
  }
};

// Builds a receiver for r.call that reads a flag and then the bounds, in the order the member
// pointers are listed. That list is the order on the wire, so it must not be rearranged. answer is
// held by reference and has to outlive the call.
template <class Extent, class... Bounds>
auto maybe(MaybeExtent<Extent>& answer, Bounds Extent::*... bounds) {
  return received([&answer, bounds...](CHANLSYS* channel) {
    int32_t status = read_number(channel, &answer.is_there);
    // After a flag of 0 no bounds follow, and reading on would take the next value for one. If the
    // answer goes 0, 1, 5, 6, 7, 8, the envelope is absent and the range gets min_z 5, max_z 6,
    // min_m 7 and max_m 8.
    if (!answer.is_there) return status;
    ((status = status ? status : read_number(channel, &(answer.extent.*bounds))), ...);
    // This is the first failure, as the fold above skips the remaining reads once status is set.
    return status;
  });
}

int32_t get_last_extent(GX_CONNECTION* handle, const WChar* table, double since, double* moment,
                        GX_ENVELOPE** envelope, GX_ZM_RANGE** range) {
  // Emptied before the request begins, so that each failure below leaves both pointers null.
  // Blocks from an earlier call are not freed here.
  empty_list(envelope, range);
  return request(handle, [&](Request& r) {
    if (!table || !moment || !envelope || !range) return GXE_NULL_POINTER;
    *moment = 0;
    if (int32_t status = check_length(table)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The answer goes into locals, and the caller's outputs are filled only when everything has
    // succeeded.
    double last = 0;
    MaybeExtent<GX_ENVELOPE> xy;
    MaybeExtent<GX_ZM_RANGE> zm;
    if (int32_t status = r.call(Command::TableLastEditTimeQuery, table, kWithExtent,
                                ole_date(since), ole_date(&last),
                                maybe(xy, &GX_ENVELOPE::minx, &GX_ENVELOPE::miny,
                                      &GX_ENVELOPE::maxx, &GX_ENVELOPE::maxy),
                                maybe(zm, &GX_ZM_RANGE::min_z, &GX_ZM_RANGE::max_z,
                                      &GX_ZM_RANGE::min_m, &GX_ZM_RANGE::max_m)))
      return status;
    // Both copies are made before either is handed over. If the second allocation fails, the first
    // is freed by its owner and the caller still sees two nulls.
    std::unique_ptr<GX_ENVELOPE, FreeMemory> new_envelope;
    std::unique_ptr<GX_ZM_RANGE, FreeMemory> new_range;
    if (int32_t status = xy.give(&new_envelope)) return status;
    if (int32_t status = zm.give(&new_range)) return status;
    *moment = last;
    *envelope = new_envelope.release();
    *range = new_range.release();
    return GXE_SUCCESS;
  });
}

// --- States in which a table was changed ---

int32_t find_versioned(Request& r, const WChar* table, int32_t* id) {
  // Gives the registration id of a table, provided the table is multiversion. An unregistered
  // table costs one more request, to tell a table that is missing from one that is merely not
  // registered.
  GX_REGINFO registration = new_registration();
  if (int32_t status = GX_registration_get_infoW(r.handle(), table, &registration)) {
    // Received because the answer carries it, but only the status of the call matters.
    int32_t permissions = 0;
    if (status != GXE_TABLE_NOT_REGISTERED) return status;
    // Who may not see the table is told that there is none.
    return r.call(Command::TableGetPermissions, table, out(&permissions)) == GXE_TABLE_NOT_FOUND
               ? GXE_TABLE_NOT_FOUND
               : status;
  }
  if (!GX_reginfo_is_multiversion(&registration)) return GXE_TABLE_NOT_MULTIVERSION;
  return GX_reginfo_get_id(&registration, id);
}

// The engine's table, or view, of the states that have changed a table.
int32_t name_changes(Request& r, int32_t dbms, Text* name) {
  // Quotes a part in the way the database wants: my-kob becomes [my-kob] on SQL Server and
  // "my-kob" on PostgreSQL, while gis needs no quotes.
  const auto identifier = [dbms](TextView part) { return as_identifier(NamePart(part), dbms); };
  switch (dbms) {
    case kSqlite:
      *name = u"kob_mvtables_modified";
      return GXE_SUCCESS;
    // Both name the administrator as the owner, and SQL Server puts the admin database in front,
    // as in gis.[my-kob].KOB_mvtables_modified.
    case kSqlServer:
    case kPostgresql: {
      WChar database[1025] = u"", administrator[1025] = u"";
      int32_t status = GXE_SUCCESS;
      if (dbms == kSqlServer) status = GX_connection_get_admin_databaseW(r.handle(), database);
      // Skipped once the database name has failed; the name is then still put together, but the
      // status returned tells the caller not to use it.
      if (!status) status = GX_connection_get_kobdba_nameW(r.handle(), administrator);
      // The two leading blanks matter: get_states looks for them to choose its spacing. PostgreSQL
      // skips this line and appends to name as it came in, so the caller must pass an empty text.
      if (dbms == kSqlServer) *name = u"  " + identifier(view(database)) + u".";
      *name += identifier(view(administrator)) + u".KOB_mvtables_modified";
      return status;
    }
    // Other databases use the owner known to the connection and another table name, as in
    // owner.mvtables_modified, again after two blanks.
    default:
      *name = u"  " + identifier(r.connection().owner) + u".mvtables_modified";
      return GXE_SUCCESS;
  }
}

// Lists the states that changed a table by turning the question into a where clause for
// GX_state_get_info_listW. That function allocates the list, so it is freed with
// GX_state_free_info_list.
int32_t get_states(GX_CONNECTION* handle, const WChar* table, GX_STATEINFO*** states,
                   int32_t* count) {
  empty_list(count, states);
  return request(handle, [&](Request& r) {
    int32_t dbms = 0, id = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (int32_t status = find_versioned(r, table, &id)) return status;
    Text changes;
    if (int32_t status = name_changes(r, dbms, &changes)) return status;
    // For id 7 and owner.mvtables_modified this gives "state_id IN (SELECT state_id FROM
    // owner.mvtables_modified WHERE  registration_id = 7)". A name that begins with blanks also
    // gets two after WHERE; the PostgreSQL and SQLite names get one.
    const Text where = u"state_id IN (SELECT state_id FROM " + changes +
                       (changes.starts_with(u' ') ? u" WHERE  " : u" WHERE ") +
                       u"registration_id = " + decimal(id) + u")";
    return GX_state_get_info_listW(handle, where.c_str(), states, count);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_post_branch(GX_CONNECTION* handle, const WChar* table_name, GX_LOG fdes,
                             const GX_BRANCHINFO* branch, double post_moment) {
  return TRACED(post(handle, Command::TablePostBranch, table_name, fdes, branch, post_moment),
                ADR(handle), IN(table_name), IN(fdes), IN(branch), IN_AS(oledate, post_moment));
}
int32_t GX_table_prepost_branch(GX_CONNECTION* handle, const WChar* table_name, GX_LOG fdes,
                                const GX_BRANCHINFO* branch, double post_moment) {
  return TRACED(post(handle, Command::TablePrePostBranch, table_name, fdes, branch, post_moment),
                ADR(handle), IN(table_name), IN(fdes), IN(branch), IN_AS(oledate, post_moment));
}
int32_t GX_table_reconcile_branch(GX_CONNECTION* handle, const WChar* table_name,
                                  const GX_BRANCHINFO* branch, double reconcile_moment) {
  return TRACED(reconcile(handle, table_name, branch, reconcile_moment), ADR(handle),
                IN(table_name), IN(branch), IN_AS(oledate, reconcile_moment));
}
int32_t GX_table_truncate_branch(GX_CONNECTION* handle, const WChar* table_name, int32_t branch_id,
                                 double retire_moment) {
  // Qualified to keep it apart from the truncate that POSIX declares in the global namespace.
  return TRACED(kob::truncate(handle, table_name, branch_id, retire_moment), ADR(handle),
                IN(table_name), IN(branch_id), IN_AS(oledate, retire_moment));
}
int32_t GX_table_purge_branch(GX_CONNECTION* handle, const WChar* table_name,
                              const GX_BRANCHINFO* branch) {
  return TRACED(purge(handle, table_name, branch), ADR(handle), IN(table_name), IN(branch));
}
int32_t GX_table_purge_branch_by_id_list(GX_CONNECTION* handle, const WChar* table_name,
                                         const GX_BRANCHINFO* branch, const int64_t* id_list,
                                         int64_t id_count) {
  return TRACED(purge_rows(handle, table_name, branch, id_list, id_count), ADR(handle),
                IN(table_name), IN(branch), IN_EACH(id_list, id_count), IN(id_count));
}
int32_t GX_table_prune_branch_history(GX_CONNECTION* handle, const WChar* table_name,
                                      double prune_moment, int32_t diagnose_only,
                                      int64_t* num_rows_deleted) {
  // Any value but 0 means counting only, so 5 is sent as 1.
  return TRACED(prune(handle, table_name, prune_moment, diagnose_only != 0, num_rows_deleted),
                ADR(handle), IN(table_name), IN_AS(oledate, prune_moment),
                IN_AS(bool, diagnose_only), OUT(num_rows_deleted));
}
int32_t GX_table_update_branch_by_set(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* set_clause, const WChar* where, double to_moment,
                                      GX_LOG fdes, int32_t exclude_logfile) {
  // exclude_logfile is traced as a bool but sent to the server with the value it was given.
  return TRACED(update(handle, table, set_clause, where, to_moment, fdes, exclude_logfile),
                ADR(handle), IN(table), IN(set_clause), IN(where), IN_AS(oledate, to_moment),
                IN(fdes), IN_AS(bool, exclude_logfile));
}
int32_t GX_table_get_last_edit_moment(GX_CONNECTION* handle, const WChar* table,
                                      double* last_edit_moment) {
  return TRACED(get_last_edit(handle, table, last_edit_moment), ADR(handle), IN(table),
                OUT_AS(oledate, last_edit_moment));
}
int32_t GX_table_get_last_edit_time_extent(GX_CONNECTION* handle, const WChar* table,
                                           double last_query_moment, double* last_edit_moment,
                                           GX_ENVELOPE** xy_envp, GX_ZM_RANGE** zm_extent) {
  return TRACED(
      get_last_extent(handle, table, last_query_moment, last_edit_moment, xy_envp, zm_extent),
      ADR(handle), IN(table), IN_AS(oledate, last_query_moment), OUT_AS(oledate, last_edit_moment),
      OUT_EACH(xy_envp, 1), OPAQUE("GX_ZM_RANGE", zm_extent));
}
int32_t GX_table_get_mvedit_statesW(GX_CONNECTION* handle, const WChar* table,
                                    GX_STATEINFO*** state_list, int32_t* count) {
  return TRACED(get_states(handle, table, state_list, count), ADR(handle), IN(table),
                ADR(state_list), OUT(count), OUT_EACH(*state_list, *count));
}
int32_t GX_table_get_mvedit_states(GX_CONNECTION* handle, const char* table,
                                   GX_STATEINFO*** state_list, int32_t* count) {
  // Comes before the handle check, so even a bad handle leaves an empty list and a count of 0.
  empty_list(count, state_list);
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_table_get_mvedit_statesW, handle, NarrowText{table, kMaxTableName + 1},
                   state_list, count);
}
