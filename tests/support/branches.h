// The table of parcels with branches, and two people who edit it.
#ifndef KOB_TESTS_SUPPORT_BRANCHES_H_
#define KOB_TESTS_SUPPORT_BRANCHES_H_

#include <utility>

#include "kob/branch_upkeep.h"
#include "kob/table_branches.h"
#include "tests/support/parcels.h"

namespace kob::test {

class Branches : public Parcels {
 protected:
  void TearDown() override {
    for (auto& [handle, stream] : others_) {
      GX_stream_free(stream);
      GX_connection_free(handle);
    }
    Parcels::TearDown();
  }

  void give_branches() {
    ASSERT_EQ(GX_reginfo_set_multibranch(registration_, 1), 0);
    ASSERT_EQ(GX_registration_alter(handle_, registration_), 0);
  }
  // As somebody else, with a connection of his own.
  template <class Work>
  void as_other(Work&& work) {
    if (others_.empty()) {
      GX_CONNECTION* handle = new_connection();
      GX_STREAM* stream = nullptr;
      EXPECT_EQ(GX_stream_create(handle, &stream), 0);
      others_.push_back({handle, stream});
    }
    const auto change_places = [this] {
      std::swap(handle_, others_[0].first);
      std::swap(stream_, others_[0].second);
    };
    change_places();
    work();
    change_places();
  }

  GX_BRANCHINFO make_branch(const WChar* name) {
    GX_BRANCHINFO branch{};
    memcpy(branch.tag, "BrA", 4);
    EXPECT_EQ(GX_branchinfo_set_name(&branch, name), 0);
    EXPECT_EQ(GX_branchinfo_set_access(&branch, 0), 0);  // as a record of the library's own has it
    EXPECT_EQ(GX_branch_create(handle_, &branch, &branch), 0);
    return branch;
  }
  // As it is by now.
  GX_BRANCHINFO info(int32_t id) {
    GX_BRANCHINFO branch{};
    memcpy(branch.tag, "BrA", 4);
    EXPECT_EQ(GX_branch_get_info_by_id(handle_, id, &branch), 0);
    return branch;
  }
  double now() {
    double time = 0;
    EXPECT_EQ(GX_connection_utc_time(handle_, &time), 0);
    return time;
  }
  // SQL by which rows take the place of those that have their ids. They come from the parcels.
  static std::string replacing(const std::string& select) {
    const std::string into = " INTO parcels (id, n, place) " + select;
    return TestStore::is_sqlite() ? "INSERT OR REPLACE" + into
                                  : "INSERT" + into +
                                        " ON CONFLICT (id) DO UPDATE SET n = excluded.n, place = "
                                        "excluded.place";
  }
  // The client edits this branch from now on, and his streams show it.
  int32_t work_in(int32_t id, bool edits = true, double ancestor = 0, const WChar* user = u"") {
    session_ = {};
    memcpy(session_.tag, "BsE", 4);
    session_.branch_id = id;
    session_.editing = edits;
    session_.ancestor_moment = ancestor;
    EXPECT_EQ(GX_branchsession_set_user_name(&session_, user), 0);
    return GX_connection_set_branch_session_info(handle_, &session_);
  }

  // What a branch shows that grows from the default one as of a moment, with edits until another.
  Rows read_branch(int32_t id, double ancestor, double until = 0, int32_t type = 0,
                   double from = -1) {
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_set_branch_moment(stream_, id, ancestor, until, type), 0);
    keeps_moment_ = true;
    const Rows rows = read(0, from);
    keeps_moment_ = false;
    return rows;
  }
  Rows read_branch(int32_t id) { return read_branch(id, info(id).ancestor_moment); }
  Rows read_default(double moment = 0) { return read_branch(0, moment); }

  GX_BRANCHSESSION session_{};
  std::vector<std::pair<GX_CONNECTION*, GX_STREAM*>> others_;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_BRANCHES_H_
