// The branches of a database. Their moments in a caller's record are the lower bounds of new ones.
#include "base/protocol/state_record.h"
#include "base/protocol/table_record.h"
#include "base/system/dbms.h"
#include "base/system/decimal.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "base/system/verify.h"
#include "client/connection/dbms_id.h"
#include "client/connection/no_server.h"
#include "client/stream/sql_question.h"
#include "client/table/modified_ids.h"
#include "client/trace/traced.h"
#include "client/version/branch_info.h"
#include "client/version/dates.h"
#include "client/version/lists.h"
#include "client/version/missing_name.h"
#include "client/version/sent_branch.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

// The access that alter refuses for the default branch.
constexpr int32_t kPrivate = 2;

// The record stays as it was until all of the answer has come.
auto received_branch(GX_BRANCHINFO* branch) {
  // The lambda keeps the pointer, not a copy, so the record must live until the answer has been
  // read.
  return received([branch](CHANLSYS* channel) {
    GX_BRANCHINFO read{};
    if (int32_t status = CH_read_branch(channel, &read)) return status;
    *branch = read;
    // The assignment above also replaced the tag, so it is set anew. Without this the caller's
    // record might no longer pass the check that comes first in later calls.
    record::set_tag(branch);
    return GXE_SUCCESS;
  });
}

// A request about the branch of a record. `check` has the operation's own rules.
template <class Check, class... More>
int32_t send_branch(GX_CONNECTION* handle, Command command, const GX_BRANCHINFO* branch,
                    Check&& check, const More&... more) {
  // The shared path of the operations that send a branch. check_branch runs first, so `check` may
  // read the record without testing it. The values in `more` are made by the caller beforehand but
  // reach the server only after both checks, in the order given; that is why rename can pass a
  // null name along and still refuse it.
  return request(handle, [&](Request& r) {
    if (int32_t status = check_branch(branch)) return status;
    if (int32_t status = check()) return status;
    return r.call(command, sent_branch(branch), more...);
  });
}
// The check for deletion, which has no rule beyond a sound record.
int32_t allowed() {
  return GXE_SUCCESS;
}

// Used alone where the default branch is allowed too, as in change_moment. The overload below adds
// the rule about the id.
int32_t check_moment(bool is_sound) {
  return is_sound ? GXE_SUCCESS : GXE_INVALID_BRANCH_MOMENT;
}
// For operations that the default branch does not know. A bad moment is told first.
int32_t check_moment(const GX_BRANCHINFO* branch, bool is_sound) {
  if (int32_t status = check_moment(is_sound)) return status;
  return branch->branch_id ? GXE_SUCCESS : GXE_INVALID_BRANCH_ID;
}

// Both records must be live: one is sent, the other is overwritten by the answer. A failure on the
// way leaves the result as it was. The branch also goes through GXS_verify_branch, whose status
// explain_name gets to see before it is returned.
int32_t create(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, GX_BRANCHINFO* result) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_branch_info_ok(branch)) return status;
    if (int32_t status = GXS_branch_info_ok(result)) return status;
    if (int32_t status = explain_name(GXS_verify_branch(branch))) return status;
    return r.call(Command::BranchCreate, sent_branch(branch), received_branch(result));
  });
}

// Keeps the default branch, which has id 0, from becoming private. Other changes to it go to the
// server.
int32_t alter(GX_CONNECTION* handle, const GX_BRANCHINFO* branch) {
  return send_branch(handle, Command::BranchAlter, branch, [&]() {
    int32_t access = 0;
    // The status can be passed over: if the getter failed, access would still be 0, which is not
    // kPrivate.
    GX_branchinfo_get_access(branch, &access);
    return branch->branch_id == 0 && access == kPrivate ? GXE_NOT_ALLOWED : GXE_SUCCESS;
  });
}

int32_t rename(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, const WChar* name) {
  return send_branch(
      handle, Command::BranchRename, branch,
      [&]() {
        // Must come before the view is made, as a string view can't be built from a null pointer.
        if (!name) return GXE_NULL_POINTER;
        const TextView text = name;
        // A dot at the end, as in "ann.", would leave an owner without a name. The 63 characters
        // are counted over the whole text. The caller's record is not changed, so after a success
        // it still has the old name.
        return text.empty() || text.ends_with(u'.') || text.size() > 63 ? GXE_INVALID_BRANCH_NAME
                                                                        : GXE_SUCCESS;
      },
      name);
}

// The default branch cannot change hands, and that is told before a null or bad owner. The owner
// must have 1 to 255 characters.
int32_t change_owner(GX_CONNECTION* handle, GX_BRANCHINFO* branch, const WChar* owner) {
  const int32_t status = send_branch(
      handle, Command::BranchChangeOwner, branch,
      [&]() {
        if (branch->branch_id == 0) return GXE_INVALID_BRANCH_ID;
        if (!owner) return GXE_NULL_POINTER;
        return !*owner || view(owner).size() > 255 ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
      },
      owner);
  // The record follows only after the server has agreed, so on failure it still names the old
  // owner.
  return status ? status : put(branch->owner, view(owner));
}

// There is no lower bound here, so a moment before the one in the record is accepted. NaN fails,
// because comparing it gives false. The default branch is allowed.
int32_t change_moment(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, double moment) {
  return send_branch(
      handle, Command::BranchChangeMoment, branch,
      [&] { return check_moment(moment < kMomentLimit); }, ole_date(moment));
}

// Reconciling, and deleting what was edited later.
int32_t work_from(GX_CONNECTION* handle, Command command, const GX_BRANCHINFO* branch,
                  double moment) {
  // The bound comes from the caller's record, not from the server. With an ancestor moment of
  // 45000.5 that very value passes, and 45000.25 gives GXE_INVALID_BRANCH_MOMENT. A record that
  // was read long ago therefore carries an old bound.
  return send_branch(
      handle, command, branch,
      [&] { return check_moment(branch, is_moment(moment, branch->ancestor_moment)); },
      ole_date(moment));
}

int32_t post_rows(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, const GX_TABLE_ROWID* rows,
                  int64_t count, double moment) {
  return send_branch(
      handle, Command::BranchPostRows, branch,
      [&]() {
        // A null list is fine when there are no rows. A null list with a negative count falls
        // through to the next test and gives GXE_INVALID_PARAMETER.
        if (!rows && count > 0) return GXE_NULL_POINTER;
        if (count < 0) return GXE_INVALID_PARAMETER;
        // The bound is the branch's own moment here, not that of its ancestor as in work_from. A
        // moment equal to it passes.
        return check_moment(branch, is_moment(moment, branch->branch_moment));
      },
      count, sent([&](CHANLSYS* channel) {
        // With a count of zero no list is written at all; the count that goes ahead of it tells as
        // much.
        return count ? CH_write_tablerowid_list(channel, rows, count) : GXE_SUCCESS;
      }),
      ole_date(moment));
}

// Stricter than post_rows: the moment must be later than the branch moment. If that is 45000, then
// 45000 is refused here but accepted there.
int32_t trim(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, double moment) {
  return send_branch(
      handle, Command::BranchTrim, branch,
      [&] { return check_moment(branch, moment > branch->branch_moment && moment < kMomentLimit); },
      ole_date(moment));
}

// Each moment has its own lower bound in the record. One status stands for both, so the caller
// can't tell from it which was refused. The default branch is refused as well, but only after the
// moments have passed.
int32_t synchronize(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, double branch_moment,
                    double ancestor_moment, int16_t is_reconcile) {
  return send_branch(
      handle, Command::BranchSynchronize, branch,
      [&] {
        return check_moment(branch, is_moment(branch_moment, branch->branch_moment) &&
                                        is_moment(ancestor_moment, branch->ancestor_moment));
      },
      ole_date(branch_moment), ole_date(ancestor_moment), is_reconcile);
}

// Zero is let through even when the ancestor moment is later; it is also what a fresh record
// holds. The id must be above zero, which is stricter than check_moment, where a negative one
// would pass.
int32_t set_validation_moment(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, double moment) {
  return send_branch(
      handle, Command::BranchSetValidationMoment, branch,
      [&]() {
        const bool is_sound = moment == 0 || is_moment(moment, branch->ancestor_moment);
        if (int32_t status = check_moment(is_sound)) return status;
        return branch->branch_id > 0 ? GXE_SUCCESS : GXE_INVALID_BRANCH_ID;
      },
      ole_date(moment));
}

// Passing `true` leaves only the rule about the default branch, so the moment is sent without a
// bound. On success the record takes it as both the last and the previous ancestor moment, and
// work_from then measures against the new value.
int32_t update_ancestor_moment(GX_CONNECTION* handle, GX_BRANCHINFO* branch, double moment) {
  const int32_t status = send_branch(
      handle, Command::BranchUpdateAncestorMoment, branch,
      [&] { return check_moment(branch, true); }, ole_date(moment));
  if (!status) branch->ancestor_moment = branch->previous_ancestor_moment = moment;
  return status;
}

// --- Look-ups ---

int32_t check_names(const WChar* name, const WChar* service) {
  // Measures owner and name separately. The longest name accepted is 254 + 1 + 63, which makes 318
  // characters.
  constexpr size_t kLongestName = 63, kLongestOwner = 254;
  if (!name) return GXE_NULL_POINTER;
  const TextView whole = view(name);
  // Dots inside quotes do not split the name. In ann."a.b" the dot is at 3, so the owner has 3
  // characters and the name 9 - 3 - 1 = 5, with the quotes counted. Without such a dot the whole
  // text is the name and the owner's length is 0.
  const size_t dot = find_last_unquoted(whole, u'.');
  const size_t owner = dot == TextView::npos ? 0 : dot;
  const size_t part = dot == TextView::npos ? whole.size() : whole.size() - dot - 1;
  const bool is_sound = !whole.empty() && whole.size() < 320 && part <= kLongestName &&
                        owner <= kLongestOwner && view(service).size() < 512;
  return is_sound ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
}

// The record has to be live before the call although it only takes the answer, and a failure
// leaves its contents alone.
int32_t get_info(GX_CONNECTION* handle, const WChar* name, const WChar* service,
                 GX_BRANCHINFO* branch) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_branch_info_ok(branch)) return status;
    if (int32_t status = check_names(name, service)) return status;
    return r.call(Command::BranchGet, name, service, received_branch(branch));
  });
}

int32_t get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_BRANCHINFO* branch) {
  // Uses any_request where its neighbours use request, because a connection may have a driver that
  // answers in place of a server. The driver then fills the record itself, and received_branch is
  // not involved. The id is checked the same way for both, and 0 is allowed.
  return any_request(handle, [&](Request& r) {
    if (int32_t status = GXS_branch_info_ok(branch)) return status;
    if (id < 0) return GXE_INVALID_BRANCH_ID;
    return r.driver() ? r.driver()->branch_get_by_id(id, branch)
                      : r.call(Command::BranchGetById, id, received_branch(branch));
  });
}

// Fetches the branches with one reader and one initializer for the records; the latter gives each
// its tag and its starting values. No condition is sent as an empty one. The caller gives the list
// back through GX_branch_free_info_list.
int32_t get_list(GX_CONNECTION* handle, const WChar* where, GX_BRANCHINFO*** list, int32_t* count) {
  constexpr RecordReader<GX_BRANCHINFO> kBranches{CH_read_branch_list, GXS_initialize_branchinfo};
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    return get_records(r, kBranches, list, count, Command::BranchGetList,
                       dynamic(where ? where : u""));
  });
}

// --- The last edit ---

int32_t last_edit_sql(GX_CONNECTION* handle, int32_t branch_id, Text* sql) {
  // Builds the question for the last edit in one of three forms. Oracle from this release on calls
  // a function in the administrator's package. Other databases, and an older Oracle, read the
  // table of modified branches: for branch 5 they ask for MAX (edit_moment) with branch_id = 5,
  // while SQLite sorts downwards and takes one row. *sql is written only on success.
  constexpr int32_t kPackageRelease = 106100;
  const Text id = decimal(branch_id);
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  if (dbms == kOracle && handle->state->instance_release.release >= kPackageRelease) {
    WChar administrator[130] = {};
    if (int32_t status = GX_connection_get_kobdba_nameW(handle, administrator)) return status;
    *sql = u"SELECT " + as_identifier(NamePart(view(administrator)), dbms) +
           u".branch_util.branch_get_last_edit_moment(" + id + u") from dual";
    return GXE_SUCCESS;
  }
  WChar table[420] = {};
  // The server's own name for the table is needed here; its parts are then quoted for the database
  // at hand.
  if (int32_t status = GXS_branch_tables_modified_name(handle, table)) return status;
  const Text from = u" FROM " + as_identifiers(view(table), dbms) + u" WHERE branch_id = " + id;
  // What SQLite computes has no type, not even that of a date.
  *sql = dbms == kSqlite ? u"SELECT edit_moment" + from + u" ORDER BY edit_moment DESC LIMIT 1"
                         : u"SELECT MAX (edit_moment)" + from;
  return GXE_SUCCESS;
}

// Runs the question and reads column 1 of its single row. The moment is set to zero only once the
// statement has been built, so earlier refusals leave the caller's value alone.
int32_t get_last_edit(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, double* moment) {
  return request(handle, [&](Request& r) {
    if (!moment) return GXE_NULL_POINTER;
    if (int32_t status = check_branch(branch)) return status;
    Text sql;
    if (int32_t status = last_edit_sql(handle, branch->branch_id, &sql)) return status;
    *moment = 0;
    OwnStream stream;
    int32_t status = run_question(handle, sql.c_str(), &stream);
    // A fetch makes sense only if the question ran; otherwise the first failure is kept for the
    // steps below.
    if (!status) status = GX_stream_fetch(stream.get());
    // MAX gives a row with a null when a branch has no edits, but the sorted form for SQLite gives
    // no row at all. Turning that end into GXE_NULL_VALUE tells the caller that there is no
    // moment. This must come before the next test, which would make a success of it.
    if (int32_t dbms = 0; !GXS_get_dbms_id(handle, &dbms) && dbms == kSqlite) {
      if (status == GXE_STREAM_FINISHED) return GXE_NULL_VALUE;
      if (status == GXE_TABLE_NOT_FOUND) return GXE_DBMS_UNSUPPORTED;  // the store has no branches
    }
    // Elsewhere an answer without rows is a success, and the moment stays at the zero set above.
    if (status == GXE_STREAM_FINISHED) return GXE_SUCCESS;
    if (!status) status = GX_stream_get_oledate(stream.get(), 1, moment);
    // Has to happen while the stream still exists, since it goes out of scope on return.
    if (status) keep_error(r, stream.get());
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_branch_create(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                         GX_BRANCHINFO* result_branch) {
  return TRACED(create(handle, branch, result_branch), ADR(handle), IN(branch), ADR(result_branch),
                OUT(result_branch));
}
int32_t GX_branch_alter(GX_CONNECTION* handle, const GX_BRANCHINFO* branch) {
  return TRACED(alter(handle, branch), ADR(handle), IN(branch));
}
// The caller's record is not altered, so it still holds the id of the deleted branch.
int32_t GX_branch_delete(GX_CONNECTION* handle, const GX_BRANCHINFO* branch) {
  return TRACED(send_branch(handle, Command::BranchDelete, branch, allowed), ADR(handle),
                IN(branch));
}
int32_t GX_branch_rename(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                         const WChar* new_name) {
  return TRACED(rename(handle, branch, new_name), ADR(handle), IN(branch), IN(new_name));
}
int32_t GX_branch_change_owner(GX_CONNECTION* handle, GX_BRANCHINFO* branch,
                               const WChar* new_owner) {
  return TRACED(change_owner(handle, branch, new_owner), ADR(handle), IN(branch), IN(new_owner));
}

// Makes the exported functions that take a branch and one moment. Branch is an argument because
// update_ancestor_moment writes to the record and the others don't. The name of the moment is one
// too, so that `result` can use it and the trace can show it.
#define WITH_MOMENT(name, Branch, moment, result)                                                  \
  int32_t GX_branch_##name(GX_CONNECTION* handle, Branch* branch, double moment) {                 \
    return TRACED_AS("GX_branch_" #name, result, ADR(handle), IN(branch), IN_AS(oledate, moment)); \
  }
WITH_MOMENT(change_moment, const GX_BRANCHINFO, moment, change_moment(handle, branch, moment))
WITH_MOMENT(reconcile, const GX_BRANCHINFO, reconcile_moment,
            work_from(handle, Command::BranchReconcile, branch, reconcile_moment))
WITH_MOMENT(delete_forward_edits, const GX_BRANCHINFO, delete_moment,
            work_from(handle, Command::BranchDeleteForwardEdits, branch, delete_moment))
WITH_MOMENT(trim, const GX_BRANCHINFO, trim_moment, trim(handle, branch, trim_moment))
WITH_MOMENT(set_validation_moment, const GX_BRANCHINFO, validation_moment,
            set_validation_moment(handle, branch, validation_moment))
WITH_MOMENT(update_ancestor_moment, GX_BRANCHINFO, ancestor_moment,
            update_ancestor_moment(handle, branch, ancestor_moment))

int32_t GX_branch_post_rows(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                            const GX_TABLE_ROWID* table_rowid_list, int64_t count,
                            double post_moment) {
  return TRACED(post_rows(handle, branch, table_rowid_list, count, post_moment), ADR(handle),
                IN(branch), IN_EACH(table_rowid_list, count), IN(count),
                IN_AS(oledate, post_moment));
}
int32_t GX_branch_synchronize(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                              double branch_moment, double ancestor_moment, int16_t is_reconcile) {
  return TRACED(synchronize(handle, branch, branch_moment, ancestor_moment, is_reconcile),
                ADR(handle), IN(branch), IN_AS(oledate, branch_moment),
                IN_AS(oledate, ancestor_moment), IN(is_reconcile));
}

int32_t GX_branch_get_info(GX_CONNECTION* handle, const WChar* branch_name,
                           const WChar* service_name, GX_BRANCHINFO* branch) {
  return TRACED(get_info(handle, branch_name, service_name, branch), ADR(handle), IN(branch_name),
                IN(service_name), ADR(branch), OUT(branch));
}
int32_t GX_branch_get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_BRANCHINFO* branch) {
  return TRACED(get_info_by_id(handle, id, branch), ADR(handle), IN(id), ADR(branch), OUT(branch));
}
int32_t GX_branch_get_info_list(GX_CONNECTION* handle, const WChar* where_clause,
                                GX_BRANCHINFO*** branch_list, int32_t* count) {
  // Cleared ahead of the tracing, whose last arguments refer to *count, so an old value in the
  // caller's variable is not taken for a length.
  if (count) *count = 0;
  return TRACED(get_list(handle, where_clause, branch_list, count), ADR(handle), IN(where_clause),
                ADR(branch_list), ADR(count), OUT(count), OUT_EACH(*branch_list, *count));
}
// The count must be the one that came with the list, as the list itself doesn't carry its length.
void GX_branch_free_info_list(int32_t count, GX_BRANCHINFO** branch_list) {
  TRACED(free_records(count, branch_list), IN(count), ADR(branch_list));
}
// Success with a moment of zero and GXE_NULL_VALUE can both mean that nothing was found, depending
// on the database; callers should be ready for either.
int32_t GX_branch_get_last_edit_moment(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                       double* last_edit_moment) {
  return TRACED(get_last_edit(handle, branch, last_edit_moment), ADR(handle), IN(branch),
                ADR(last_edit_moment), OUT_AS(oledate, last_edit_moment));
}
