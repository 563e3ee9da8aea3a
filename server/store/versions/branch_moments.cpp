// The moments of branches: publishing, reconciling, cutting back, trimming.
#include <algorithm>
#include <cmath>

#include "server/store/session/catalogue.h"
#include "server/store/versions/branch_rows.h"

namespace kob::store {
namespace {

// What a command does to the named branch of a record, all or nothing. Streams of this session look
// anew at what they can still read.
template <class Work>
int32_t change(Session& s, const GX_BRANCHINFO& given, Work&& work) {
  ++s.states.stamp;
  return s.alone([&]() -> int32_t {
    Branch branch;
    const int32_t status = find_named_branch(s, given.branch_id, &branch);
    return status ? status : work(branch);
  });
}

template <class... Values>
int32_t set(Session& s, const Branch& branch, const std::string& columns, const Values&... values) {
  return change_catalogue(
      s, "UPDATE kob_branches SET " + columns + " WHERE branch_id = " + std::to_string(branch.id()),
      values...);
}

int32_t reconcile(Session& s, const Branch& branch, double moment) {
  if (int32_t status = check_given(s, &moment)) return status;
  const double ancestor = branch.info.ancestor_moment;
  if (moment < ancestor) return GXE_INVALID_BRANCH_MOMENT;
  // At the same moment it would change what the branch has shown until now.
  if (moment != ancestor)
    if (int32_t status = for_each_multibranch(s, branch.id(), [&](const VersionedTable& table) {
          return count_as_posted(s, table, branch, moment);
        }))
      return status;
  int32_t status = end_edits(s, branch.id());
  if (!status)
    status = set(s, branch,
                 "previous_ancestor_moment = ancestor_moment, ancestor_moment = ?1, "
                 "reconcile_moment = ?1",
                 moment);
  return status ? status : pass_moment(s, moment);
}

int32_t trim(Session& s, const Branch& branch, double moment) {
  const double ancestor = branch.info.ancestor_moment,
               published = std::min(moment, branch.info.branch_moment);
  const int32_t status = for_each_multibranch(s, branch.id(), [&](const VersionedTable& table) {
    const std::string id = quoted(table.row_id), entries = table.changes(),
                      seen = edits_of(branch.id(), "moment <= ?1"),
                      is_posted = "v.kob_post <= " + std::to_string(whole_moment(ancestor)) +
                                  " AND NOT (" + went_over_later(table, branch.id(), "?1") + ")",
                      is_replaced = "v.kob_post IS NULL AND v.kob_state IN " + seen +
                                    " AND EXISTS (SELECT 1 FROM " + entries + " w WHERE w." + id +
                                    " = v." + id + " AND w.kob_state > v.kob_state AND " +
                                    "w.kob_state IN " + seen + ")";
    return run_in_table(s, table.registration,
                        "DELETE FROM " + entries + " AS v WHERE v.kob_state IN " +
                            edits_of(branch.id()) + " AND ((" + is_posted + ") OR (" + is_replaced +
                            "))",
                        {published});
  });
  return status ? status
                : set(s, branch, "trimmed_moment = ?1, trimmed_ancestor = ?2", published, ancestor);
}

// What the default branch was at a moment is not known any more when the history of one of its
// tables was pruned.
bool is_pruned(Session& s, double moment) {
  Statement row = ask_catalogue(
      s,
      "SELECT 1 FROM kob_branch_tables WHERE last_pruned IS NOT NULL AND start_moment > ? LIMIT 1");
  return row.ok() && row.bind(1, moment).step();
}

// Clients trim with the same date, which must lie behind that of the record. So the branch takes
// the moment before it, unless it has edits of this very one.
double last_published(Session& s, const Branch& branch, double moment) {
  Statement edit =
      ask_catalogue(s, "SELECT 1 FROM kob_branch_edits WHERE branch_id = ? AND moment = ? LIMIT 1");
  const bool has_none =
      edit.ok() && !edit.bind(1, int64_t{branch.id()}).bind(2, moment).step() && edit.is_done();
  return has_none ? std::nextafter(moment, 0.0) : moment;
}

}  // namespace

// Who reads the branch up to its moment sees edits from now on.
int32_t publish_branch(Session& s, const GX_BRANCHINFO& given, const GivenMoment& wanted) {
  if (!given.branch_id) return GXE_SUCCESS;  // there everything is published
  return change(s, given, [&](const Branch& branch) -> int32_t {
    // No change of the default branch is taken along: the record must not have a later moment.
    double checked = wanted.day;
    if (int32_t status = check_given(s, &checked)) return status;
    const double moment = last_published(s, branch, wanted.day);
    const double present = branch.info.branch_moment;
    if (julian_of(given.branch_moment) != present && moment != present) return GXE_BRANCH_HAS_MOVED;
    if (moment < branch.trimmed_moment) return GXE_INVALID_BRANCH_MOMENT;
    return set(s, branch, "branch_moment = ?", moment);
  });
}

int32_t reconcile_branch(Session& s, const GX_BRANCHINFO& given, const GivenMoment& moment) {
  return change(s, given, [&](const Branch& branch) { return reconcile(s, branch, moment.day); });
}

int32_t synchronize_branch(Session& s, const GX_BRANCHINFO& given, const GivenMoment& edited,
                           const GivenMoment& ancestor, int16_t is_reconcile) {
  return change(s, given, [&](const Branch& branch) -> int32_t {
    double published = edited.day, moment = ancestor.day;
    if (int32_t status = check_given(s, &published)) return status;
    if (int32_t status = check_given(s, &moment)) return status;
    if (published < branch.info.branch_moment || moment < branch.info.ancestor_moment)
      return GXE_INVALID_BRANCH_MOMENT;
    const int32_t status =
        set(s, branch,
            std::string("branch_moment = ?1, previous_ancestor_moment = ancestor_moment, "
                        "ancestor_moment = ?2") +
                (is_reconcile ? ", reconcile_moment = ?2" : ""),
            published, moment);
    return status ? status : pass_moment(s, moment);
  });
}

// It may go back, too.
int32_t move_ancestor(Session& s, const GX_BRANCHINFO& given, const GivenMoment& wanted) {
  return change(s, given, [&](const Branch& branch) -> int32_t {
    double moment = wanted.day;
    if (int32_t status = check_given(s, &moment)) return status;
    if (moment <= 0 || moment < branch.trimmed_ancestor || is_pruned(s, moment))
      return GXE_INVALID_BRANCH_MOMENT;
    const int32_t status =
        set(s, branch, "ancestor_moment = ?1, previous_ancestor_moment = ?1", moment);
    return status ? status : pass_moment(s, moment);
  });
}

int32_t set_validation_moment(Session& s, const GX_BRANCHINFO& given, const GivenMoment& moment) {
  return change(s, given, [&](const Branch& branch) {
    return set(s, branch, "validation_moment = nullif(?, 0.0)", moment.day);
  });
}

int32_t cut_branch_back(Session& s, const GX_BRANCHINFO& given, const GivenMoment& moment) {
  return change(s, given, [&](const Branch& branch) -> int32_t {
    if (int32_t status = check_cut(branch, moment.day)) return status;
    int32_t status = for_each_multibranch(s, branch.id(), [&](const VersionedTable& table) {
      return cut_edits(s, table, branch.id(), moment.day);
    });
    if (!status)
      status = change_catalogue(
          s, "DELETE FROM kob_branch_edits WHERE edit_id IN " + edits_of(branch.id(), "moment > ?"),
          moment.day);
    return status ? status : end_edits(s, branch.id());
  });
}

// What nobody sees at present: the moment only says that the caller means no more than that.
int32_t trim_branch(Session& s, const GX_BRANCHINFO& given, const GivenMoment& moment) {
  return change(s, given, [&](const Branch& branch) { return trim(s, branch, moment.day); });
}

const Commands kCommands = {
    {Command::BranchChangeMoment, served<publish_branch>},
    {Command::BranchReconcile, served<reconcile_branch>},
    {Command::BranchSynchronize, served<synchronize_branch>},
    {Command::BranchUpdateAncestorMoment, served<move_ancestor>},
    {Command::BranchSetValidationMoment, served<set_validation_moment>},
    {Command::BranchDeleteForwardEdits, served<cut_branch_back>},
    {Command::BranchTrim, served<trim_branch>},
};

}  // namespace kob::store
