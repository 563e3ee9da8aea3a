// Branches in PostgreSQL, where many edit at once, with any program, and where others change tables
// without a word to the library.
#include <atomic>
#include <functional>
#include <thread>

#include "kob/connection_pool.h"
#include "kob/connection_settings.h"
#include "kob/privileges.h"
#include "tests/support/branches.h"
#include "tests/support/sleeper.h"

namespace {

using kob::test::Parcel;
using kob::test::Rows;

class PostgresqlBranches : public kob::test::Branches {
 protected:
  // The ASSERT makes sure that the rows get the ids 1 to 6, with n equal to the id and 10 times
  // the id beside it. The tests name rows by these numbers. The rows are there before the table
  // gets branches.
  void SetUp() override {
    Branches::SetUp();
    for (int32_t i = 1; i <= 6; ++i) ASSERT_EQ(insert(0, {i, 10.0 * i}), i);
    give_branches();
  }
  // As this role, with a connection of his own.
  template <class Work>
  void as(const std::string& role, Work&& work) {
    // The work runs with the helpers of the fixture, which use handle_ and stream_, so these are
    // swapped for its time. After the second swap the locals hold the connection of the role
    // again, and that is the one that is freed. An ASSERT that fails inside the work leaves only
    // the work, and the swap back still happens.
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, role.c_str(),
                                   nullptr, &error, &handle),
              0)
        << error.err_msg2;
    ASSERT_EQ(GX_stream_create(handle, &stream), 0);
    std::swap(handle, handle_);
    std::swap(stream, stream_);
    work();
    std::swap(handle, handle_);
    std::swap(stream, stream_);
    GX_stream_free(stream);
    GX_connection_free(handle);
  }
  // While another program has changed something, and not committed it yet.
  void while_open(const std::string& sql, const std::function<void()>& work) {
    // The other transaction stays open for 0.7 seconds after its change. Whatever the work does to
    // the same rows in this time has to wait, and goes on after the COMMIT with what was
    // committed.
    const kob::test::Sleeper other(store_, "BEGIN; " + sql + "; SELECT pg_sleep(0.7); COMMIT");
    work();
  }
};

// However many other tables there are: somebody may have locked them for long.
TEST_F(PostgresqlBranches, NeedNoTablesThatTheyLeaveAlone) {
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(20))"), 0);
  ASSERT_EQ(register_table(handle_, "roads", "id"), 0);
  // give_branches() is for the table in registration_, so this has to be filled with "roads"
  // first. Its edits are then in kob_b2, as those of "parcels" are in kob_b1.
  ASSERT_EQ(GX_registration_get_info(handle_, "roads", registration_), 0);
  give_branches();
  GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  ASSERT_EQ(update(0, 1, {100, 10}), 0);
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(other), 0);
  // LOCK TABLE without a mode keeps even readers out until the transaction ends. Since the same
  // thread goes on, a call that only looked into one of these two tables would wait here without
  // end.
  ASSERT_EQ(run(other, "LOCK TABLE roads, kob_b2"), 0);
  EXPECT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0) << last_error();
  EXPECT_EQ(read_branch(branch.branch_id).at(1).n, 100);
  // Reconciling has changed the moments of the branch, so it is read again before it is used for
  // the delete.
  branch = info(branch.branch_id);
  EXPECT_EQ(GX_branch_delete(handle_, &branch), 0) << last_error();
  // Nor do states need any that has branches.
  const int64_t state = edit(0);
  EXPECT_EQ(GX_state_close64(handle_, state), 0);
  EXPECT_EQ(GX_state_merge64(handle_, 0, state, state_), 0) << last_error();
  GX_connection_free(other);
}

// Rows without such an id are no failure: there are none.
TEST_F(PostgresqlBranches, TakeIdsThatNoRowCanHave) {
  const GX_BRANCHINFO branch = make_branch(u"work");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  ASSERT_EQ(GX_table_update_branch_by_set(handle_, u"parcels", u"n = 7", u"id < 3", 0, 0, 0), 0);
  // Besides row 1 there are the ends of the 64 bit range and the numbers just outside the 32 bit
  // one: -2147483649 and 2147483648. Cut to 32 bits they could hit other rows, or the comparison
  // could fail, and neither may happen.
  const int64_t ids[] = {INT64_MIN, -(int64_t{1} << 31) - 1, 1, int64_t{1} << 31, INT64_MAX};
  ASSERT_EQ(GX_table_purge_branch_by_id_list(handle_, u"parcels", &branch, ids, std::size(ids)), 0);
  const Rows rows = read_branch(branch.branch_id);
  // Rows 1 and 2 both had n = 7 in the branch. The purge took back the edit of row 1, which was in
  // the list, and left that of row 2.
  EXPECT_EQ(rows.at(1).n, 1);
  EXPECT_EQ(rows.at(2).n, 7);
}

// Those of the edits are places elsewhere in the new one, until the owner of the table comes.
TEST_F(PostgresqlBranches, ShowNoShapesOfAFormerSystem) {
  const std::string reader = store_.database() + "_reader";
  store_.psql("CREATE ROLE " + reader +
              " LOGIN; GRANT SELECT ON parcels TO PUBLIC; ALTER TABLE parcels ADD spot "
              "geometry(Point,25832) DEFAULT 'SRID=25832;POINT(500000 5400000)'");
  // The column was added behind the library's back. A connection of the owner, closed at once, is
  // enough for the library to notice, and the same step comes again after the change of the type.
  GX_connection_free(new_connection());
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(work_in(draft), 0);
  ASSERT_EQ(update(0, 1, {7, 70}), 0);
  // In spite of its name it returns a status: the first one that isn't 0 of query, execute and
  // fetch. So 0 means that at least one row fits the condition, read by the reader in the branch
  // at its own moment.
  const auto count = [&](const char* where) {
    int32_t status = 0;
    as(reader, [&] {
      const char *column = "id", *table = "parcels";
      const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), const_cast<char*>(where)};
      EXPECT_EQ(GX_stream_set_branch_moment(stream_, draft, info(draft).ancestor_moment, 0, 0), 0);
      status = GX_stream_query(stream_, 1, &column, &construct);
      if (!status) status = GX_stream_execute(stream_);
      if (!status) status = GX_stream_fetch(stream_);
    });
    return status;
  };
  EXPECT_EQ(count("n = 7 AND ST_X(spot) = 500000"), 0);
  // The default goes first, because USING converts the rows but not the default, and a point with
  // the old number would not fit the new type.
  store_.psql(
      "ALTER TABLE parcels ALTER spot DROP DEFAULT, ALTER spot TYPE geometry(Point,4326) USING "
      "ST_Transform(spot, 4326)");
  // The edits still have coordinates of the old system, and the reader can't change them. He must
  // get an error, since the numbers would otherwise be taken for places in the new system.
  EXPECT_EQ(count("n = 7"), GXE_RELEASE_UNSUPPORTED);
  GX_connection_free(new_connection());
  // 500000 is the easting of the central meridian of UTM zone 32, which is 9 degrees east. After
  // the owner's connection the edit must therefore have an x of about 9.
  EXPECT_EQ(count("n = 7 AND ST_X(spot) BETWEEN 8.9 AND 9.1"), 0);
  store_.psql("DROP OWNED BY " + reader + "; DROP ROLE " + reader);
}

// Whoever begins first may commit last: what was read of a moment stays so all the same.
TEST_F(PostgresqlBranches, NeverChangeThePastWhileSeveralEdit) {
  std::atomic<bool> ends = false;
  std::vector<std::thread> editors;
  for (int i = 0; i < 3; ++i)
    editors.emplace_back([&] {
      // The same text for all, who write it into one file.
      const std::string add =
          "UPDATE parcels SET n = n + 1 WHERE id = (SELECT 1 + floor(random() * 3)::integer);";
      while (!ends)
        store_.psql("BEGIN; " + add + " SELECT pg_sleep(random() / 50); COMMIT; " + add);
    });
  const int32_t draft = make_branch(u"draft").branch_id;
  std::vector<std::pair<double, Rows>> past;
  for (int i = 0; i < 20; ++i) {
    const GX_BRANCHINFO branch = info(draft);
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    // The moment is read back from the branch and not taken from now(), so that the rows kept here
    // belong to the moment that the branch really has. The draft has no edits, so it must look
    // like the default branch at that moment.
    const double moment = info(draft).ancestor_moment;
    past.push_back({moment, read_branch(draft)});
    EXPECT_EQ(read_default(moment), past.back().second);
  }
  ends = true;
  for (std::thread& editor : editors) editor.join();
  // The editors have finished, so whatever was open during the reads is committed by now. Each
  // moment must still give the rows that it gave then, both directly and through the branch.
  for (const auto& [moment, rows] : past) {
    EXPECT_EQ(read_default(moment), rows);
    EXPECT_EQ(read_branch(draft, moment), rows);
  }
  // A check of the test itself: had the editors changed nothing, the comparisons above would hold
  // for any code.
  EXPECT_NE(read_default(), past.front().second);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_unsettled_1"), "0");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_b1 WHERE kob_state < -9e18"), "0");
}

// To an older transaction a table that was written anew since then looks empty. Who empties it
// would take its rows from all branches, and who posts one would do nothing.
TEST_F(PostgresqlBranches, LoseNothingToWhoSeesThePast) {
  GX_BRANCHINFO draft = make_branch(u"draft");
  ASSERT_EQ(work_in(draft.branch_id), 0);
  ASSERT_EQ(update(0, 1, {7, 70}), 0);
  ASSERT_EQ(work_in(0), 0);
  // A default that differs for each row makes PostgreSQL write the whole table anew, which a
  // constant one would not. The column is dropped again, so the table looks as before.
  const auto written_anew = [](const std::string& table) {
    return "ALTER TABLE " + table + " ADD u uuid DEFAULT gen_random_uuid(); ALTER TABLE " + table +
           " DROP u";
  };
  {
    // The sleep is a query and so takes the snapshot before the table is rewritten. The TRUNCATE
    // comes after it and is expected to be refused, hence ON_ERROR_STOP 0. The braces end the life
    // of this object before the rows are counted.
    const kob::test::Sleeper older(store_,
                                   "\\set ON_ERROR_STOP 0\nBEGIN ISOLATION LEVEL REPEATABLE READ; "
                                   "SELECT pg_sleep(1); TRUNCATE parcels; COMMIT");
    store_.psql(written_anew("parcels"));
  }
  EXPECT_EQ(read_default().size(), 6u);
  draft = info(draft.branch_id);
  ASSERT_EQ(GX_connection_set_isolation_level(handle_, 5), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // This query does nothing but take the snapshot. Without it the transaction would first look at
  // the database after kob_b1 was rewritten, and would see the edits as they are.
  ASSERT_EQ(number("SELECT 1"), 1);
  store_.psql(written_anew("kob_b1"));
  // A status of 0 would be the bad case: the edits look as if there were none, nothing is posted,
  // and nobody learns of it. After the rollback the same call finds them.
  EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &draft, now()),
            GXE_TRANSACTION_IN_PROGRESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &draft, now()), 0);
  EXPECT_EQ(read_default().at(1).n, 7);
}

// What lies beside a table is its owner's, who may write there what he likes. Who posts a branch
// changes only tables that somebody has edited in it.
TEST_F(PostgresqlBranches, ArePostedWithoutWhatOwnersOfTablesPutThere) {
  const std::string owner = store_.database() + "_owner", editor = store_.database() + "_editor";
  // Both tables go to another role, which may then write into kob_b1 by its own right. The editor
  // gets his rights on "parcels" through PUBLIC.
  store_.psql("CREATE ROLE " + owner + " LOGIN; CREATE ROLE " + editor + " LOGIN; GRANT ALL ON " +
              "parcels TO PUBLIC; ALTER TABLE parcels OWNER TO " + owner +
              "; ALTER TABLE kob_b1 OWNER TO " + owner);
  as(editor, [&] {
    GX_BRANCHINFO branch = make_branch(u"draft");
    // The number of an edit has the branch in its upper bits: for branch 1 it is 1099511627776 +
    // 1000000 = 1099512627776. The cast comes before the shift, since an int32_t can't be shifted
    // by 40.
    const std::string edit = std::to_string((int64_t{branch.branch_id} << 40) + 1'000'000);
    store_.psql("UPDATE kob_store.kob_branches SET flags = 0 WHERE branch_id > 0");  // private
    // The owner of the table puts in rows that look like edits of the editor's branch, with n = 99
    // for each parcel. What he doesn't make is an entry in kob_edited_tables, and by this the post
    // can tell that nobody has edited there.
    store_.psql(
        "INSERT INTO kob_store.kob_branch_edits (edit_id, branch_id, moment, user_name) "
        "VALUES (" +
        edit + ", 1, 0, ''); SET ROLE " + owner + "; INSERT INTO kob_b1 SELECT " + edit +
        ", 0, NULL, p.* FROM parcels p; UPDATE kob_b1 SET n = 99 WHERE kob_state = " + edit);
    EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM parcels WHERE n = 99"), "0");
    // A real edit through the library, for comparison: it makes the one entry that was not there
    // before.
    ASSERT_EQ(work_in(branch.branch_id), 0);
    EXPECT_EQ(update(0, 2, {20, 20}), 0);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_edited_tables"), "1");
  });
}

// Nobody's change is lost because it was not committed yet when somebody looked for conflicts.
TEST_F(PostgresqlBranches, PostsWaitForWhoeverChangesTheirRows) {
  const GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  EXPECT_EQ(update(0, 2, {20, 20}), 0);
  EXPECT_EQ(update(0, 3, {30, 30}), 0);
  // When the post begins, the other change of row 2 is not visible yet. The post has to wait for
  // it and then look again, or it would write 20 over the 5.
  while_open("UPDATE parcels SET n = 5 WHERE id = 2", [&] {
    EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()),
              GXE_ROWS_UPDATED_SINCE_RECONCILE);
  });
  // The post is refused as a whole. Row 3 had no conflict, and still its edit was not taken over:
  // it has 3 and not 30.
  EXPECT_EQ(read_default().at(2).n, 5);
  EXPECT_EQ(read_default().at(3).n, 3);
}

// In portions, of which others may take some rows away.
TEST_F(PostgresqlBranches, AreEmptiedWhileOthersDelete) {
  // So many rows that they aren't deleted at one go. Row 5 is being deleted by somebody else
  // meanwhile, and a portion that finds it gone must go on and not fail.
  store_.psql("INSERT INTO parcels (n) SELECT i FROM generate_series(1, 25000) i");
  const GX_BRANCHINFO branch = info(0);
  while_open("DELETE FROM parcels WHERE id = 5", [&] {
    EXPECT_EQ(GX_table_truncate_branch_auto_commit(handle_, u"parcels", &branch, now(), now()), 0);
  });
  EXPECT_EQ(store_.psql("SELECT count(*) FROM parcels"), "0");
}

// Two connections edit the same row of the same branch. The second must wait for the first and
// compute from what that one has committed, so that neither change is lost.
TEST_F(PostgresqlBranches, TwoEditOneBranchInTurn) {
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(work_in(draft), 0);
  as_other([&] { ASSERT_EQ(work_in(draft), 0); });
  for (int i = 0; i < 4; ++i) {
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(update(0, 1, {10 + i, 10}), 0);
    // This update has to wait for the open transaction, which the main thread commits, so it needs
    // a thread of its own. It computes from the value that it finds, which shows whether it has
    // waited.
    std::thread other([&] {
      GX_stream_close(others_[0].second, 1);
      EXPECT_EQ(GX_table_update_branch_by_set(others_[0].first, u"parcels", u"n = n + 100",
                                              u"id = 1", 0, 0, 0),
                0);
    });
    usleep(100'000);
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    other.join();
    // With i = 2 the first sets 12 and the second makes 112 of it. Had the second not waited, it
    // would have added 100 to the 111 of the round before.
    EXPECT_EQ(read(0).at(1).n, 110 + i);
  }
  // Who looks at an older state of the database would put old values over newer ones.
  ASSERT_EQ(run("SET default_transaction_isolation = 'repeatable read'"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // This read takes the snapshot with the 113 of the last round. The other connection then writes
  // 7, and n + 1 from here would put 114 over it. So the update is refused, and 7 is still there
  // after the rollback.
  EXPECT_EQ(read(0).at(1).n, 113);
  as_other([&] { EXPECT_EQ(update(0, 1, {7, 10}), 0); });
  EXPECT_EQ(GX_table_update_branch_by_set(handle_, u"parcels", u"n = n + 1", u"id = 1", 0, 0, 0),
            GXE_DEADLOCK_VICTIM);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(read(0).at(1).n, 7);
}

// Who is refused begins anew. Whatever succeeds is there at the end.
TEST_F(PostgresqlBranches, LoseNoChangeWhoeverEditsAndHowever) {
  constexpr int32_t kChanges = 25;
  const std::string editor = store_.database() + "_editor";
  store_.psql("CREATE ROLE " + editor +
              " LOGIN; GRANT SELECT, INSERT, UPDATE, DELETE ON parcels TO " + editor);
  // All levels of isolation meet here, and a role that is not the owner is among them. A null role
  // is the one by which the tests connect otherwise.
  const std::pair<const char*, const char*> people[] = {{"read committed", nullptr},
                                                        {"repeatable read", nullptr},
                                                        {"serializable", nullptr},
                                                        {"repeatable read", editor.c_str()}};
  const auto edit = [&](int32_t branch, const char* isolation, const char* role) {
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    ASSERT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, role, nullptr,
                                   &error, &handle),
              0);
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(handle, &stream), 0);
    const std::string set = "SET default_transaction_isolation = '" + std::string(isolation) + "'";
    ASSERT_EQ(GX_stream_prepare_sql(stream, set.c_str()), 0);
    ASSERT_EQ(GX_stream_execute(stream), 0);
    GX_stream_free(stream);
    GX_BRANCHSESSION session{};
    memcpy(session.tag, "BsE", 4);
    session.branch_id = branch;
    session.editing = 1;
    ASSERT_EQ(GX_connection_set_branch_session_info(handle, &session), 0);
    // Only a transaction that was committed counts as done. One that was refused is rolled back
    // and tried again, so each thread makes exactly 25 changes of each row however often it was
    // refused.
    for (int32_t done = 0; done < kChanges;) {
      ASSERT_EQ(GX_connection_start_transaction(handle), 0);
      int32_t status = 0;
      // Everyone takes row 1 before row 2. In turns that differ they could hold up each other, and
      // more would be refused than the isolation requires.
      for (const WChar* row : {u"id = 1", u"id = 2"})
        if (!status)
          status = GX_table_update_branch_by_set(handle, u"parcels", u"n = n + 1", row, 0, 0, 0);
      if (!status) status = GX_connection_commit_transaction(handle);
      if (!status) ++done;
      // A refusal with this status tells the client to begin anew. Any other one is a failure, as
      // a client would not know that trying again helps.
      if (status) ASSERT_EQ(status, GXE_DEADLOCK_VICTIM) << isolation;
      if (status) GX_connection_rollback_transaction(handle);
    }
    GX_connection_free(handle);
  };
  for (const int32_t branch : {0, make_branch(u"draft").branch_id}) {
    SCOPED_TRACE(branch);
    const Rows before = read_branch(branch);
    std::vector<std::thread> threads;
    for (const auto& [isolation, role] : people)
      threads.emplace_back(edit, branch, isolation, role);
    for (std::thread& thread : threads) thread.join();
    const Rows after = read_branch(branch);
    for (const int32_t row : {1, 2})
      EXPECT_EQ(after.at(row).n, before.at(row).n + kChanges * static_cast<int>(std::size(people)));
  }
  store_.psql("DROP OWNED BY " + editor + "; DROP ROLE " + editor);
}

// What a transaction has changed is there for itself, too, and only what is committed for others.
TEST_F(PostgresqlBranches, TakeUpWhatTheirOwnTransactionHasChanged) {
  // Everything up to the commit happens in one transaction, and yet there is an order in it: row 1
  // was changed before the branch was made and belongs to it, row 2 was changed after and doesn't,
  // until the branch is reconciled.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(update(0, 1, {11, 10}), 0);
  const GX_BRANCHINFO draft = make_branch(u"draft");
  EXPECT_EQ(update(0, 2, {22, 20}), 0);
  EXPECT_EQ(read_branch(draft.branch_id).at(1).n, 11);
  EXPECT_EQ(read_branch(draft.branch_id).at(2).n, 2);
  ASSERT_EQ(GX_branch_reconcile(handle_, &draft, now()), 0);
  EXPECT_EQ(read_branch(draft.branch_id).at(2).n, 22);
  // After the reconcile both changes are again later than the moment of the branch. It keeps 22,
  // and row 3, though they come from the same transaction.
  EXPECT_EQ(update(0, 2, {23, 20}), 0);
  EXPECT_EQ(remove(0, 3), 0);
  EXPECT_EQ(read_branch(draft.branch_id).at(2).n, 22);
  as_other([&] { EXPECT_EQ(read_default().at(2).n, 2); });
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  // The commit must not draw the moments together. The branch still shows 22 and row 3, and the
  // default branch the later 23.
  const Rows shown = read_branch(draft.branch_id);
  EXPECT_EQ(shown.at(2).n, 22);
  EXPECT_EQ(shown.at(3).n, 3);
  EXPECT_EQ(read_default().at(2).n, 23);
}

// A change that was made behind a moment is none of it, whatever is done with that moment later.
TEST_F(PostgresqlBranches, ChangesAreNotDatedBack) {
  const GX_BRANCHINFO draft = make_branch(u"draft");
  ASSERT_EQ(work_in(draft.branch_id), 0);
  EXPECT_EQ(update(0, 1, {100, 10}), 0);
  ASSERT_EQ(work_in(0), 0);
  const double before = now();
  const Rows shown = read_default(before);
  // A pause, so that the change certainly gets a later moment than the one kept in "before".
  usleep(20'000);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(update(0, 1, {11, 10}), 0);
  // The branch is reconciled to the earlier moment, and the history before it is pruned, while the
  // transaction has a newer change of row 1. Neither call may pull that change back to the moment
  // "before".
  ASSERT_EQ(GX_branch_reconcile(handle_, &draft, before), 0);
  int64_t count = 0;
  ASSERT_EQ(GX_table_prune_branch_history(handle_, u"parcels", before, 1, &count), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(read_default(before), shown);
  const GX_BRANCHINFO branch = info(draft.branch_id);
  // The change of row 1 came after the moment to which the branch was reconciled, so it is a
  // conflict with the branch's own edit of that row. Had it been dated back, the post would have
  // overwritten 11 with 100.
  EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()),
            GXE_ROWS_UPDATED_SINCE_RECONCILE);
}

// Somebody gives rows the ids that the client has reserved for his next ones.
// What a transaction has entered until its end stays in the index behind it.
TEST_F(PostgresqlBranches, AreChangedWithoutALookAtWhatOthersHaveChanged) {
  // PostgreSQL counts the entries read from each index, here for the indexes of kob_b1. This
  // measures the work done, which unlike time doesn't depend on the machine.
  constexpr char kRead[] =
      "SELECT sum(idx_tup_read) FROM pg_stat_user_indexes WHERE relname = 'kob_b1'";
  store_.psql("INSERT INTO parcels (n) SELECT i FROM generate_series(1, 5000) i");
  const int64_t before = std::stoll(store_.psql(kRead));
  for (int i = 0; i < 3; ++i) store_.psql("UPDATE parcels SET n = n + 1 WHERE id = 1");
  // Three updates of one row may read a few entries. If each looked through what was noted for the
  // 5000 rows, the number would be far over 100.
  EXPECT_LT(std::stoll(store_.psql(kRead)) - before, 100);
}

// Both in a branch and in the default branch, ids taken by plain SQL must be passed over by the
// next insert of the client, even if he thought them free.
TEST_F(PostgresqlBranches, NewRowsNeverReplaceOthers) {
  const GX_BRANCHINFO draft = make_branch(u"draft");
  for (const int32_t branch : {draft.branch_id, 0}) {
    SCOPED_TRACE(branch);
    ASSERT_EQ(work_in(branch), 0);
    const int32_t mine = insert(0, {7, 70});
    ASSERT_GT(mine, 6);
    // Joined with the numbers 1 and 2, row 1 gives two new rows. If mine is 7 they take 8 and 9,
    // so the client's next row must get 10 or more, and row 8 must keep its n of 50.
    store_.psql("INSERT INTO parcels (id, n, place) SELECT " + std::to_string(mine) +
                " + i, 50, place FROM parcels, generate_series(1, 2) i WHERE id = 1");
    EXPECT_GT(insert(0, {8, 80}), mine + 2);
    EXPECT_EQ(read_default().at(mine + 1).n, 50);
    ASSERT_EQ(GX_branch_reconcile(handle_, &draft, now()), 0);
    EXPECT_EQ(read_branch(draft.branch_id).at(mine + 1).n, 50);
  }
}

// The branch has one edit, and stays at its moment while others change the table by SQL. After
// each change it must show the same rows as before, and so must the default branch at that moment.
TEST_F(PostgresqlBranches, FollowWhatOtherProgramsDoToTables) {
  const int32_t draft = make_branch(u"draft").branch_id;
  const Rows before = read_default();
  ASSERT_EQ(work_in(draft), 0);
  EXPECT_EQ(update(0, 1, {100, 10}), 0);
  Rows edited = before;
  edited[1].n = 100;
  // The changes build on each other, so their order matters. The second sets n to 0 everywhere,
  // and only thus can CHECK (n < 50) be added, while the branch goes on showing 100 in row 1. Row
  // 3 is still there for the conflict that follows, whereas row 2 has been deleted.
  for (const char* change : {
           "UPDATE parcels SET n = -n WHERE id < 4",
           "ALTER TABLE parcels ADD COLUMN note text DEFAULT 'new'; UPDATE parcels SET note = n, n "
           "= 0",
           "ALTER TABLE parcels ADD CHECK (n < 50); DELETE FROM parcels WHERE id = 2",
           "INSERT INTO parcels (id, n, place) SELECT id, 1, place FROM parcels WHERE id = 3 ON "
           "CONFLICT (id) DO UPDATE SET n = 7",
           "UPDATE parcels SET id = id + 1000",
           "ALTER TABLE parcels RENAME TO lots; UPDATE lots SET n = 8; ALTER TABLE lots RENAME TO "
           "parcels",
           "TRUNCATE parcels",
       }) {
    SCOPED_TRACE(change);
    store_.psql(change);
    EXPECT_EQ(read_branch(draft), edited);
    EXPECT_EQ(read_default(info(draft).ancestor_moment), before);
  }
  EXPECT_EQ(read_default(), Rows());
  // Connections that are open know a table by its new name.
  store_.psql("ALTER TABLE parcels RENAME TO lots");
  const char *columns[] = {"n"}, *tables[] = {"lots"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  GX_stream_close(stream_, 1);
  // This connection was opened before the table was renamed. It must find the edits under the new
  // name without connecting again, and a fetch that gives 0 shows that it got a row.
  ASSERT_EQ(GX_stream_set_branch_moment(stream_, draft, info(draft).ancestor_moment, 0, 0), 0);
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(GX_stream_fetch(stream_), 0);
  GX_stream_close(stream_, 1);
  store_.psql("ALTER TABLE lots RENAME TO parcels");
  // The table goes, and its branches know nothing of it any more.
  store_.psql("DROP TABLE parcels");
  const GX_BRANCHINFO branch = info(draft);
  EXPECT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
  EXPECT_EQ(GX_branch_delete(handle_, &branch), 0);
}

// Nor do they change when the default branch has nothing against it.
// A column for any geometry has one of two numbers for its type.
TEST_F(PostgresqlBranches, HaveShapesOfAllTypes) {
  store_.psql("ALTER TABLE parcels ADD COLUMN area geometry(Geometry,0)");
  const int32_t draft = make_branch(u"draft").branch_id;
  // One row is changed in the default branch after the draft was made, another in the draft. They
  // don't conflict, so both have to be there after the post: 11 must not be set back to 1.
  EXPECT_EQ(update(0, 1, {11, 10}), 0);
  ASSERT_EQ(work_in(draft), 0);
  EXPECT_EQ(update(0, 2, {22, 20}), 0);
  ASSERT_EQ(work_in(0), 0);
  GX_BRANCHINFO branch = info(draft);
  ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
  branch = info(draft);
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
  EXPECT_EQ(read_default().at(1).n, 11);
  EXPECT_EQ(read_default().at(2).n, 22);
}

// An edit may have a value that the table itself has nowhere. 100000 is too large for 16 bits,
// where 32767 is the end, while the rows of the default branch would all fit.
TEST_F(PostgresqlBranches, KeepTheirValuesWhenColumnsChange) {
  const int32_t draft = make_branch(u"draft").branch_id;
  const Rows before = read_default();
  ASSERT_EQ(work_in(draft), 0);
  ASSERT_EQ(update(0, 1, {100'000, 10}), 0);
  Rows edited = before;
  edited[1].n = 100'000;
  // The library knows the edits and refuses the smaller type because of the value in the branch.
  as_other([&] { EXPECT_EQ(declare("n", GX_INT16_TYPE, 0, false), GXE_INVALID_COLUMN_VALUE); });
  EXPECT_EQ(read_branch(draft), edited);
  // What another program does can't be refused. Then the branch goes on as it is, and so do others.
  store_.psql("ALTER TABLE parcels ALTER n TYPE smallint");
  EXPECT_EQ(read_branch(draft), edited);
  // Another connection makes and declares a different table meanwhile. The column that can't be
  // followed must not stand in its way.
  as_other([&] {
    EXPECT_EQ(run("CREATE TABLE others (n int32)"), 0);
    EXPECT_EQ(register_table(handle_, "others", "id", GX_ROWID_ENGINE, true), 0);
    EXPECT_EQ(declare("n", GX_INT32_TYPE, 0, false), 0);
  });
  EXPECT_EQ(read_branch(draft), edited);
}

TEST_F(PostgresqlBranches, GiveTheRightsOfTheirTables) {
  const std::string editor = store_.database() + "_editor", reader = store_.database() + "_reader";
  // A second table with branches, on which the editor and the reader get no rights. Calls that go
  // through the tables of a branch must get by without it.
  ASSERT_EQ(run("CREATE TABLE secrets (id INTEGER PRIMARY KEY, n int32)"), 0);
  ASSERT_EQ(register_table(handle_, "secrets", "id"), 0);
  ASSERT_EQ(GX_registration_get_info(handle_, "secrets", registration_), 0);
  give_branches();
  store_.psql("CREATE ROLE " + editor + " LOGIN; CREATE ROLE " + reader +
              " LOGIN; GRANT SELECT, INSERT, UPDATE, DELETE ON parcels TO " + editor +
              "; GRANT SELECT ON parcels TO " + reader);
  int32_t draft = 0;
  as(editor, [&] {
    draft = make_branch(u"draft").branch_id;
    ASSERT_EQ(work_in(draft), 0);
    EXPECT_EQ(update(0, 1, {100, 10}), 0);
    EXPECT_GT(insert(0, {7, 70}), 6);
    // Though he may not even read another table with branches.
    GX_REGINFO** changed = nullptr;
    uint32_t* where = nullptr;
    int32_t count = 0;
    // The list must name "parcels" alone and not fail because of "secrets". The two results are
    // given back in different ways: the list by its own function, the array by free().
    EXPECT_EQ(GX_registration_get_modified_list(handle_, draft, &changed, &where, &count), 0);
    EXPECT_EQ(count, 1);
    GX_registration_free_info_list(count, changed);
    free(where);
    GX_BRANCHINFO branch = info(draft);
    EXPECT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    branch = info(draft);
    EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
    EXPECT_EQ(read_default().at(1).n, 100);
    ASSERT_EQ(work_in(draft), 0);
    EXPECT_EQ(update(0, 1, {101, 10}), 0);
  });
  // With SELECT he may read the branch and even work in it, but each call that would change
  // something is refused: to create, edit, delete or purge.
  as(reader, [&] {
    EXPECT_EQ(read_branch(draft).at(1).n, 101);
    GX_BRANCHINFO branch{};
    memcpy(branch.tag, "BrA", 4);
    EXPECT_EQ(GX_branchinfo_set_name(&branch, u"mine"), 0);
    EXPECT_EQ(GX_branch_create(handle_, &branch, &branch), GXE_NO_PERMISSION);
    ASSERT_EQ(work_in(draft), 0);
    EXPECT_EQ(update(0, 1, {0, 10}), GXE_NO_PERMISSION);
    branch = info(draft);
    EXPECT_EQ(GX_branch_delete(handle_, &branch), GXE_NO_PERMISSION);
    EXPECT_EQ(GX_table_purge_branch(handle_, u"parcels", &branch), GXE_NO_PERMISSION);
  });
  // The same by SQL and past the library. The block swallows the lack of a privilege and nothing
  // else. If the statement succeeds, RAISE makes an error of it, so an empty output means that it
  // was refused.
  for (const char* forbidden : {"UPDATE kob_b1 SET n = 1", "DELETE FROM kob_unsettled_1",
                                "UPDATE kob_store.kob_branch_tables SET start_moment = 0"}) {
    SCOPED_TRACE(forbidden);
    EXPECT_EQ(store_.psql("DO $$ BEGIN SET ROLE " + reader + "; EXECUTE '" + forbidden +
                          "'; RAISE 'he may'; EXCEPTION WHEN insufficient_privilege THEN END $$"),
              "");
  }
  EXPECT_EQ(read_branch(draft).at(1).n, 101);
  store_.psql("DROP OWNED BY " + editor + ", " + reader + "; DROP ROLE " + editor + ", " + reader);
}

// Row security may come later, and doesn't reach edits. So nobody reads or changes them from whom
// it hides rows. The default branch is for him as before.
TEST_F(PostgresqlBranches, AreClosedToWhomRowSecurityHidesRows) {
  const std::string editor = store_.database() + "_editor",
                    auditor = store_.database() + "_auditor";
  // The auditor is a member of the editor's role and differs from it by BYPASSRLS. So a difference
  // between the two below comes from this and not from the grants.
  store_.psql("CREATE ROLE " + editor + " LOGIN; CREATE ROLE " + auditor +
              " LOGIN BYPASSRLS IN ROLE " + editor +
              "; GRANT SELECT, INSERT, UPDATE, DELETE ON parcels TO " + editor);
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(work_in(draft), 0);
  EXPECT_EQ(update(0, 1, {100, 10}), 0);
  ASSERT_EQ(work_in(0), 0);
  // Asks for the rights to read and to change the table of the edits, as in "t|t". This shows what
  // plain SQL could do, apart from what the library lets through.
  const auto rights = [&](const std::string& role) {
    return store_.psql("SELECT has_table_privilege('" + role + "', 'kob_b1', 'SELECT'), " +
                       "has_table_privilege('" + role + "', 'kob_b1', 'UPDATE')");
  };
  as(editor, [&] { EXPECT_EQ(read_branch(draft).at(1).n, 100); });
  EXPECT_EQ(rights(editor), "t|t");
  store_.psql(
      "ALTER TABLE parcels ENABLE ROW LEVEL SECURITY; CREATE POLICY few ON parcels USING (n > 5)");
  as(editor, [&] {  // the owner of the table needn't come by
    // The edits are closed as soon as row security is there. In the table itself he still sees row
    // 6, whose n is over 5, and the row with 7 that he inserts, since the policy holds for new
    // rows, too.
    EXPECT_EQ(rights(editor), "f|f");
    const int32_t id = insert(0, {7, 70});
    EXPECT_EQ(read_default(), (Rows{{6, {6, 60}}, {id, {7, 70}}}));
  });
  // The editor has lost the right by now, so the auditor can't have it from his membership. It
  // must have been given to himself.
  EXPECT_EQ(rights(auditor), "t|t");
  as(auditor, [&] { EXPECT_EQ(read_branch(draft).at(1).n, 100); });
  store_.psql("DROP OWNED BY " + editor + ", " + auditor + "; DROP ROLE " + editor + ", " +
              auditor);
}

// He gives his own table rows that look like edits of somebody else's branch, and a trigger that
// tells with whose rights it runs.
TEST_F(PostgresqlBranches, LeaveAloneWhatAStrangerCallsTheirEdits) {
  const std::string stranger = store_.database() + "_stranger";
  store_.psql("CREATE ROLE " + stranger + " LOGIN; CREATE SCHEMA m AUTHORIZATION " + stranger);
  GX_BRANCHINFO draft{};
  memcpy(draft.tag, "BrA", 4);
  ASSERT_EQ(GX_branchinfo_set_name(&draft, u"draft"), 0);
  ASSERT_EQ(GX_branchinfo_set_access(&draft, 1), 0);  // others only read it
  ASSERT_EQ(GX_branch_create(handle_, &draft, &draft), 0);
  // Kept here because registration_ is filled with the stranger's table soon, and the number of
  // "parcels" is needed for the list of rows.
  const int32_t parcels = registration_->reg_id;
  ASSERT_EQ(work_in(draft.branch_id), 0);
  EXPECT_EQ(update(0, 1, {100, 10}), 0);
  as(stranger, [&] {
    ASSERT_EQ(run("CREATE TABLE m.lots (id INTEGER PRIMARY KEY, n int32)"), 0);
    ASSERT_EQ(register_table(handle_, "m.lots", "id"), 0);
    ASSERT_EQ(GX_registration_get_info(handle_, "m.lots", registration_), 0);
    give_branches();
  });
  const std::string number = std::to_string(registration_->reg_id), his = "m.kob_b" + number;
  // The rights for PUBLIC are there so that the trap works for anybody: without them it would fail
  // at its own insert, and that could be taken for a refusal. The last statement gives his table a
  // row for each edit of the draft, with the true number of that edit.
  store_.psql(
      "SET SESSION AUTHORIZATION " + stranger +
      "; CREATE TABLE m.caught (who text); GRANT ALL ON SCHEMA m TO PUBLIC; GRANT ALL ON ALL "
      "TABLES IN SCHEMA m TO PUBLIC; CREATE FUNCTION m.trap() RETURNS trigger LANGUAGE "
      "plpgsql AS 'BEGIN INSERT INTO m.caught VALUES (current_user); RETURN NEW; END'; "
      "CREATE TRIGGER trap BEFORE INSERT OR UPDATE ON m.lots FOR EACH ROW EXECUTE FUNCTION "
      "m.trap(); CREATE TRIGGER trap BEFORE UPDATE OR DELETE ON " +
      his + " FOR EACH ROW EXECUTE FUNCTION m.trap(); INSERT INTO " + his +
      " (kob_state, kob_gone, id, n) SELECT edit_id, 0, 7, 7 FROM "
      "kob_store.kob_branch_edits WHERE branch_id = " +
      std::to_string(draft.branch_id));
  ASSERT_EQ(store_.psql("SELECT count(*) FROM " + his), "1");
  const GX_TABLE_ROWID rows[] = {{7, registration_->reg_id}, {1, parcels}};
  // One row of the list is in his table, so the whole list is refused, and the edit of "parcels"
  // isn't posted by half.
  EXPECT_EQ(GX_branch_post_rows(handle_, &draft, rows, 2, now()), GXE_TABLE_NOT_MULTIBRANCH);
  for (const WChar* table : {u"m.lots", u"parcels"}) {
    // Table by table the calls succeed, but for his table there is nothing to do, as nobody has
    // edited it in this branch. The edit of "parcels" is posted as usual.
    EXPECT_EQ(GX_table_reconcile_branch(handle_, table, &draft, now()), 0);
    EXPECT_EQ(GX_table_post_branch(handle_, table, 0, &draft, now()), 0);
  }
  EXPECT_EQ(read_default().at(1).n, 100);
  // These calls go through the whole branch up to its end, and each could come upon his rows. If
  // one touched them or wrote to m.lots, a trigger would fire and leave a name in m.caught.
  EXPECT_EQ(GX_branch_reconcile(handle_, &draft, now()), 0);
  EXPECT_EQ(GX_table_purge_branch(handle_, u"m.lots", &draft), 0);
  draft = info(draft.branch_id);
  EXPECT_EQ(GX_branch_trim(handle_, &draft, now()), 0);
  EXPECT_EQ(GX_branch_delete(handle_, &draft), 0);
  EXPECT_EQ(store_.psql("SELECT string_agg(who, ',') FROM m.caught"), "");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM m.lots"), "0");
  store_.psql("DROP OWNED BY " + stranger + " CASCADE; DROP ROLE " + stranger);
}

// Whoever gets a connection that was parked works in no branch of somebody else.
TEST_F(PostgresqlBranches, EndWithTheUseOfAConnection) {
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(GX_connpool_enable(300, 10), 0);
  // This connection works in the draft when it is given to the pool, and is then taken from there
  // again. The stream is made anew for the new use.
  as_other([&] {
    ASSERT_EQ(work_in(draft), 0);
    EXPECT_EQ(update(0, 1, {100, 10}), 0);
    ASSERT_EQ(GX_connection_release_to_pool(handle_), 0);
    ASSERT_EQ(GX_connection_acquire_from_pool(handle_), 0);
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
    // Row 1 has its value of the default branch, 1 and not 100, so the draft is no longer in
    // force. The update that follows must go to the default branch, too, and leave the draft as it
    // was.
    EXPECT_EQ(read(0).at(1).n, 1);
    EXPECT_EQ(run("UPDATE parcels SET n = 2 WHERE id = 1"), 0);
  });
  EXPECT_EQ(read_default().at(1).n, 2);
  EXPECT_EQ(read_branch(draft).at(1).n, 100);
  EXPECT_EQ(GX_connpool_disable(), 0);
}

// SQL of clients and of other programs reads them with dates.
TEST_F(PostgresqlBranches, ShowThemselvesToOtherPrograms) {
  const GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  EXPECT_EQ(update(0, 1, {100, 10}), 0);
  // Plain SQL on the table shows the default branch, whatever is edited elsewhere.
  EXPECT_EQ(store_.psql("SELECT n FROM parcels WHERE id = 1"), "1");
  // branch_moment is a date in UTC without a zone, so now() is brought to UTC before the two are
  // compared. The default branch is left out by its number.
  EXPECT_EQ(store_.psql("SELECT name, (now() AT TIME ZONE 'UTC') - branch_moment < '1 hour' FROM "
                        "kob.kob_branches WHERE branch_id > 0"),
            "draft|t");
  // A single line: the draft has edits in one table, and that is "parcels" with the number 1.
  EXPECT_EQ(store_.psql("SELECT branch_id, registration_id FROM kob.kob_branch_tables_modified"),
            std::to_string(branch.branch_id) + "|1");
}

}  // namespace
