// Tables with branches, from end to end: people edit one table, each for himself.
#include "tests/support/branches.h"

#include <sqlite3.h>

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

namespace {

using kob::test::Branches;
using kob::test::Parcel;
using kob::test::Rows;
using kob::test::TestStore;

// The same two rows are looked at from both sides: this connection edits them in a branch while
// another edits the default one. Both change a, and the one removes b while the other updates it,
// so an edit that leaked either way would show up in one of the reads.
TEST_F(Branches, EachShowsTheDefaultBranchWithItsOwnEdits) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  const Rows before = {{a, {1, 10}}, {b, {2, 20}}};
  const GX_BRANCHINFO roads = make_branch(u"roads");
  EXPECT_GT(roads.branch_id, 0);
  ASSERT_EQ(work_in(roads.branch_id), 0);
  const int32_t c = insert(0, {3, 30});
  // A row made in a branch takes its id from behind those of the default branch. If ids were
  // counted for each branch alone, c could get one that a row of the default branch has or will
  // have.
  ASSERT_GT(c, b);
  EXPECT_EQ(update(0, a, {4, 40}), 0);
  EXPECT_EQ(remove(0, b), 0);
  // The second removal must fail although the default branch still has b: what counts is whether
  // the branch shows the row, and there it is gone.
  EXPECT_EQ(remove(0, b), GXE_ROW_NOT_FOUND);
  const Rows edited = {{a, {4, 40}}, {c, {3, 30}}};
  EXPECT_EQ(read(0), edited);
  // The second argument is the least x that is read. Row a was at 10 and now lies at 40, so it is
  // found; c at 30 is not. The window has to go by the edited place, not by the one in the default
  // branch.
  EXPECT_EQ(read(0, 35), (Rows{{a, {4, 40}}}));
  // Nobody else sees it, and it sees nobody else.
  as_other([&] {
    EXPECT_EQ(read(0), before);
    EXPECT_EQ(update(0, b, {5, 50}), 0);
    // For the other connection a still has n = 1, though the branch has set it to 4, so the
    // condition finds the row and replaces n by 6 while the place stays 10.
    EXPECT_EQ(run(replacing("SELECT id, 6, place FROM parcels WHERE n = 1").c_str()), 0);
    EXPECT_EQ(read(0), (Rows{{a, {6, 10}}, {b, {5, 50}}}));
    EXPECT_EQ(read_branch(roads.branch_id), edited);
    // As of the ancestor moment the default branch still has both rows as they were, and as of
    // now() it has the two changes just made. So the older versions must be kept beside the
    // current rows.
    EXPECT_EQ(read_default(roads.ancestor_moment), before);
    EXPECT_EQ(read_default(now()), (Rows{{a, {6, 10}}, {b, {5, 50}}}));
  });
  EXPECT_EQ(read(0), edited);
  // Whoever has read the branch and takes a session again sees what he edits then.
  ASSERT_EQ(work_in(roads.branch_id), 0);
  EXPECT_EQ(update(0, a, {8, 80}), 0);
  EXPECT_EQ(read(0), (Rows{{a, {8, 80}}, {c, {3, 30}}}));
  // SQL that knows nothing of branches must not change the default one.
  EXPECT_EQ(run("DELETE FROM parcels"), GXE_NOT_ALLOWED);
  // Had the refused DELETE reached the table, a and b would be missing here. The branch itself
  // shows a and c, so the two must come from the default one.
  EXPECT_EQ(read_default().size(), 2u);
  ASSERT_EQ(GX_table_create_mv_view(handle_, "parcels", "parcels_now"), 0);
  EXPECT_EQ(number("SELECT sum(n) FROM parcels_now"), 6 + 5);
}

// Also when a definition from before the session would do.
TEST_F(Branches, WhoOnlyReadsChangesNoRow) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const char* columns[] = {"n"};
  EXPECT_EQ(GX_stream_set_row(stream_, "parcels", a, 1, columns), 0);
  EXPECT_EQ(GX_stream_close(stream_, 0), 0);
  ASSERT_EQ(work_in(0, false), 0);
  // Table, row and columns are the same as in the call that went well above. What differs is the
  // session, set with false as its second argument, so the refusal must come from there and not
  // from the definition.
  EXPECT_EQ(GX_stream_set_row(stream_, "parcels", a, 1, columns), GXE_NO_BRANCH_SESSION);
}

// Who reads again and again has at hand what the branch has changed.
TEST_F(Branches, AreReadAnewAfterEachChange) {
  Rows rows;
  for (int32_t i = 0; i < 30; ++i) {
    // The places run from 10 to 39. With a window that begins at 20, the first ten rows stay
    // outside and twenty are inside.
    const Parcel parcel{i, 10. + i};
    rows[insert(0, parcel)] = parcel;
  }
  give_branches();
  const GX_BRANCHINFO mine = make_branch(u"mine");
  ASSERT_EQ(work_in(mine.branch_id), 0);
  const int32_t a = rows.begin()->first, b = a + 1;
  const Parcel first = rows[a];
  // The map rows is the model of what the branch should show. Each step changes the store and the
  // model alike, then calls this. Three rounds read the table both whole and by a window, so an
  // answer kept from the first round has to be as right as a fresh one.
  const auto expect_rows = [&](const char* what) {
    SCOPED_TRACE(what);
    Rows inside = rows;
    std::erase_if(inside, [](const auto& row) { return row.second.x < 20; });
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(read(0), rows);
      EXPECT_EQ(read(0, 20), inside);
    }
  };
  expect_rows("nothing is changed");
  // The assignment inside the call changes the model together with the store. Row a moves from x =
  // 10 to 50, so the window holds 21 rows instead of 20.
  EXPECT_EQ(update(0, a, rows[a] = {100, 50}), 0);
  expect_rows("a row has moved into the window");
  // Row b lies at 11, outside the window, so just the whole read gets shorter. That b is a + 1
  // relies on the ids of the inserts following each other.
  EXPECT_EQ(remove(0, b), 0);
  rows.erase(b);
  expect_rows("one has gone");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // The model's {100, 50} is put aside and {101, 5} takes its place, which is outside the window
  // again. After the rollback the old value is put back by hand, since the model knows nothing of
  // transactions.
  const Parcel before = std::exchange(rows[a], {101, 5});
  EXPECT_EQ(update(0, a, rows[a]), 0);
  expect_rows("within a transaction");
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  rows[a] = before;
  expect_rows("it was undone");
  // The model isn't touched here: the branch has an edit of its own for a, which hides whatever
  // the default branch gets.
  as_other([&] { EXPECT_EQ(update(0, a, {102, 6}), 0); });
  expect_rows("somebody has changed the default branch");
  as_other([&] {
    ASSERT_EQ(work_in(mine.branch_id), 0);
    // This edit comes from another connection but goes into the same branch, so the model takes it
    // up. The stream of the fixture has not made it and must still notice it on its next read.
    EXPECT_EQ(update(0, a + 2, rows[a + 2] = {103, 7}), 0);
  });
  expect_rows("somebody has changed this one");
  const int64_t given_up[] = {a};
  as_other([&] {
    EXPECT_EQ(GX_table_purge_branch_by_id_list(handle_, u"parcels", &mine, given_up, 1), 0);
  });
  // Without its edit the row is again what it was when the branch was made, {0, 10}. The {102, 6}
  // that somebody has put into the default branch since doesn't appear, as the branch has not been
  // reconciled.
  rows[a] = first;
  expect_rows("somebody has given up an edit");
}

// The parcel's new owner is entered in a branch, while somebody corrects its place for all.
TEST_F(Branches, AConflictIsSeenAndSettledForEitherSide) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  const int32_t mine = make_branch(u"mine").branch_id;
  // In the first round the branch keeps its edit of a against the other one, in the second it
  // gives it up. The values differ from round to round, so a row left over from the first can't
  // pass for one of the second.
  for (const bool keeps_mine : {true, false}) {
    SCOPED_TRACE(keeps_mine);
    GX_BRANCHINFO branch = info(mine);
    // The second round would otherwise begin at an old ancestor moment and count the posts of the
    // first one as changes by others.
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    branch = info(mine);
    ASSERT_EQ(work_in(mine), 0);
    const Parcel my_a{keeps_mine ? 7 : 8, 70}, my_b{keeps_mine ? 5 : 6, 50},
        other_a{keeps_mine ? 3 : 4, 30};
    EXPECT_EQ(update(0, a, my_a), 0);
    EXPECT_EQ(update(0, b, my_b), 0);
    as_other([&] { EXPECT_EQ(update(0, a, other_a), 0); });

    // Both lambdas hold branch by reference. They post with whatever record it contains when they
    // are called, which is why it is read again further below before the post that has to succeed.
    const auto post = [&] { return GX_branch_post_rows(handle_, &branch, nullptr, 0, now()); };
    const auto post_table = [&] {
      return GX_table_post_branch(handle_, u"parcels", 0, &branch, now());
    };
    EXPECT_EQ(post(), 0);  // no rows are not all rows
    // Both sides have changed a since the ancestor moment, so the whole post is refused. Row b,
    // which is in no conflict, must not go over by itself either.
    EXPECT_EQ(post_table(), GXE_ROWS_UPDATED_SINCE_RECONCILE);
    EXPECT_EQ(read_default().at(a), other_a);
    // Changed in both, and only here.
    const double since = branch.ancestor_moment;
    EXPECT_EQ(read_branch(mine, since, 0, 3), (Rows{{a, my_a}}));
    EXPECT_EQ(read_branch(mine, since, 0, 2), (Rows{{b, my_b}}));
    // The window is measured against the branch's own place of a, which is 70: a bound of 65 finds
    // the row and 75 doesn't. The default branch has it at 30, which neither bound would let in.
    EXPECT_EQ(read_branch(mine, since, 0, 3, 65), (Rows{{a, my_a}}));
    EXPECT_EQ(read_branch(mine, since, 0, 3, 75), Rows());

    const int64_t conflict[] = {a};
    // To give up the edit is to take the side of the other: after the reconcile below, the branch
    // shows a as the default branch has it.
    if (!keeps_mine)
      ASSERT_EQ(GX_table_purge_branch_by_id_list(handle_, u"parcels", &branch, conflict, 1), 0);
    // Reconciling takes the current state of the default branch as the new ancestor. What the
    // branch still has of its own then counts as settled, and the post below is no longer refused.
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    if (keeps_mine) EXPECT_EQ(read_branch(mine, since, 0, 3), (Rows{{a, my_a}}));
    // Who edits on with what he saw before would put old values over newer ones.
    EXPECT_EQ(update(0, a, {9, 90}), GXE_BRANCH_HAS_MOVED);
    // The variable branch was read before the reconcile and still has the old ancestor moment. A
    // session that names it must be refused as well, or it would edit on top of rows that are no
    // longer shown.
    EXPECT_EQ(work_in(mine, true, branch.ancestor_moment), GXE_BRANCH_HAS_MOVED);
    EXPECT_NE(last_error().find("with a new GX_BRANCHSESSION"), std::string::npos) << last_error();
    const double moved = info(mine).branch_moment;
    branch = info(mine);
    ASSERT_EQ(GX_branch_change_moment(handle_, &branch, now()), 0);
    // If the moment did change, the record in branch is out of date, and a second change by the
    // same record is refused. The check is left out when the call has left the moment as it was.
    if (info(mine).branch_moment != moved)
      EXPECT_EQ(GX_branch_change_moment(handle_, &branch, moved), GXE_BRANCH_HAS_MOVED);

    branch = info(mine);
    EXPECT_EQ(post_table(), 0);
    // In the first round this is a = {7, 70} and b = {5, 50}, in the second a = {4, 30} and b =
    // {6, 50}.
    const Rows posted = {{a, keeps_mine ? my_a : other_a}, {b, my_b}};
    EXPECT_EQ(read_default(), posted);
    EXPECT_EQ(read_branch(mine), posted);
    EXPECT_EQ(post_table(), 0);  // nothing is left
    ASSERT_EQ(work_in(mine), 0);
    EXPECT_EQ(update(0, b, {99, 99}), 0);
    EXPECT_EQ(read_default(), posted);  // not into what was posted
    // The edit {99, 99} was made after the post and would otherwise still lie in the branch when
    // the next round begins.
    ASSERT_EQ(GX_table_purge_branch(handle_, u"parcels", &branch), 0);
  }
}

// A branch has a moment of its own up to which it is published, and edits may lie behind it. Three
// edits set n to 2, 3 and 4, the second is published, and then trimming and deleting are tried
// against that boundary.
TEST_F(Branches, PublishEditsAndShowOlderOnes) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  GX_BRANCHINFO draft = make_branch(u"draft");
  const double ancestor = draft.ancestor_moment;
  std::vector<std::pair<double, Rows>> past;
  for (int32_t i = 2; i < 5; ++i) {
    // Each round sets the session anew, as the edit moment belongs to the session. With a single
    // one, all three edits would share one moment and could not be told apart below.
    ASSERT_EQ(work_in(draft.branch_id), 0);
    EXPECT_EQ(update(0, a, {i, 10}), 0);
    past.push_back({session_.edit_moment, {{a, {i, 10}}}});
    // Dates have milliseconds, also the one by which tables are asked for below.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  for (const auto& [moment, rows] : past)
    EXPECT_EQ(read_branch(draft.branch_id, ancestor, moment), rows);
  // The branch moment is still the one from its creation, before the first edit, so the published
  // state is the untouched row.
  EXPECT_EQ(read_branch(draft.branch_id, ancestor, draft.branch_moment), (Rows{{a, {1, 10}}}));
  ASSERT_EQ(GX_branch_change_moment(handle_, &draft, past[1].first), 0);
  draft = info(draft.branch_id);
  EXPECT_EQ(read_branch(draft.branch_id, ancestor, draft.branch_moment), past[1].second);

  double last = 0;
  EXPECT_EQ(GX_branch_get_last_edit_moment(handle_, &draft, &last), 0);
  // Moments count in days, and a day has 86400e3 milliseconds, so the tolerance is a single
  // millisecond.
  EXPECT_NEAR(last, past[2].first, 1 / 86400e3);
  uint32_t* ids = nullptr;
  int32_t count = 0;
  // Asked from the second edit on, the third one still counts, so the table is listed once.
  EXPECT_EQ(GX_registration_get_modified_ids(handle_, draft.branch_id, past[1].first, &ids, &count),
            0);
  EXPECT_EQ(count, 1);
  GX_registration_free_ids(count, ids);

  // What is published is trimmed to what it shows, and what is not stays.
  ASSERT_EQ(GX_branch_trim(handle_, &draft, now()), 0);
  // The trim keeps n = 3, which is published, and n = 4, which is newer than that. The edit n = 2
  // is shown by neither and is gone, which is why its moment is refused below.
  EXPECT_EQ(read_branch(draft.branch_id, ancestor, draft.branch_moment), past[1].second);
  EXPECT_EQ(read_branch(draft.branch_id), past[2].second);
  EXPECT_EQ(GX_stream_set_branch_moment(stream_, draft.branch_id, ancestor, past[0].first, 0),
            GXE_INVALID_BRANCH_MOMENT);
  // What lies behind the published moment is dropped, so the newest state, read without a moment,
  // falls back from n = 4 to n = 3.
  ASSERT_EQ(GX_branch_delete_forward_edits(handle_, &draft, draft.branch_moment), 0);
  EXPECT_EQ(read_branch(draft.branch_id), past[1].second);
  // One more is a day ahead, and a branch can't take up a state of the default one that is still
  // to come.
  EXPECT_EQ(GX_branch_reconcile(handle_, &draft, now() + 1), GXE_INVALID_BRANCH_MOMENT);

  ASSERT_EQ(GX_branch_delete(handle_, &draft), 0);
  EXPECT_EQ(GX_branch_get_info_by_id(handle_, draft.branch_id, &draft), GXE_BRANCH_NOT_FOUND);
  // The session still points at the branch that was just deleted. The update must fail instead of
  // falling through to the default branch.
  EXPECT_EQ(update(0, a, {9, 10}), GXE_BRANCH_NOT_FOUND);
}

TEST_F(Branches, AreFoundByTheirNames) {
  GX_BRANCHINFO found{}, *branch = &found;
  // The record is made on the stack and not by the library, so its tag is put in by hand. The four
  // bytes include the closing zero.
  memcpy(found.tag, "BrA", 4);
  EXPECT_EQ(GX_branch_get_info(handle_, u"DEFAULT", nullptr, branch), 0);
  EXPECT_EQ(found.branch_id, 0);
  double last = 0;
  EXPECT_EQ(GX_branch_get_last_edit_moment(handle_, branch, &last),
            TestStore::is_sqlite() ? GXE_DBMS_UNSUPPORTED : GXE_NULL_VALUE);
  EXPECT_EQ(GX_branch_get_info(handle_, u"roads", nullptr, branch), GXE_BRANCH_NOT_FOUND);

  GX_BRANCHINFO** list = nullptr;
  int32_t count = 0;
  // The condition goes to the store as it stands, so it has to be in the dialect of each: SQLite
  // counts a day as 1 in its julian days, PostgreSQL wants an interval.
  const WChar* of_today = TestStore::is_sqlite()
                              ? u"owner = 'ann' AND creation_time > julianday('now') - 1"
                              : u"owner = 'ann' AND creation_time > now() - interval '1 day'";
  EXPECT_EQ(GX_branch_get_info_list(handle_, of_today, &list, &count), 0);
  EXPECT_EQ(count, 0);

  // A dot otherwise parts the owner from the name, as in ann.rails below. The quotes make it a
  // piece of the name.
  GX_BRANCHINFO roads = make_branch(u"\"roads.north\"");
  GX_BRANCHINFO again = roads;
  EXPECT_EQ(GX_branch_create(handle_, &again, &again), GXE_BRANCH_EXISTS);
  WChar name[320];
  ASSERT_EQ(GX_branchinfo_get_name(&roads, name), 0);
  // The name is asked with the text that the record itself gives out, so that text must be in a
  // form the lookup understands, even with a dot inside the name.
  ASSERT_EQ(GX_branch_get_info(handle_, name, nullptr, branch), 0);
  EXPECT_EQ(found.branch_id, roads.branch_id);
  ASSERT_EQ(GX_branch_rename(handle_, &roads, u"rails"), 0);
  ASSERT_EQ(GX_branch_change_owner(handle_, &roads, u"ann"), 0);
  ASSERT_EQ(GX_branchinfo_set_description(&roads, u"by train"), 0);
  // The description is at first changed just in the record, and this call writes it to the store.
  // The lookups below read a fresh record, so they would not see it otherwise.
  ASSERT_EQ(GX_branch_alter(handle_, &roads), 0);
  for (const WChar* called : {u"ann.rails", u"ANN.RAILS"}) {  // which is "raıls" in Turkish
    ASSERT_EQ(GX_branch_get_info(handle_, called, nullptr, branch), 0);
    EXPECT_EQ(std::u16string_view(found.description), u"by train");
  }
  EXPECT_EQ(GX_branch_get_info(handle_, u"rails", u"tiles", branch), GXE_BRANCH_NOT_FOUND);

  // The same condition found nothing before. Now the branch belongs to ann and was created within
  // the last day, so it is the one in the list.
  ASSERT_EQ(GX_branch_get_info_list(handle_, of_today, &list, &count), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(list[0]->branch_id, roads.branch_id);
  GX_branch_free_info_list(count, list);
  const GX_BRANCHINFO first = info(0);
  EXPECT_EQ(GX_branch_delete(handle_, &first), GXE_NOT_ALLOWED);
}

TEST_F(Branches, ATableGetsThemWhenItCanHaveThem) {
  // The table has what is hard to keep when rows get versions: an id that counts up, NOT NULL,
  // checks on a column and on the table, a default and a generated column.
  ASSERT_EQ(run("CREATE TABLE notes (id INTEGER PRIMARY KEY AUTOINCREMENT, title varchar(20) NOT "
                "NULL CHECK (title <> ''), n int32 DEFAULT 4 CHECK (n > 0), twice int32 GENERATED "
                "ALWAYS AS (2 * n) STORED, CHECK (n < 100))"),
            0);
  ASSERT_EQ(register_table(handle_, "notes", "id"), 0);
  ASSERT_EQ(GX_registration_get_info(handle_, "notes", registration_), 0);
  GX_MULTIBRANCHTABLE* table = nullptr;
  ASSERT_EQ(GX_multibranchtable_create(&table), 0);
  EXPECT_EQ(GX_mbtable_get_by_id(handle_, registration_->reg_id, table), GXE_TABLE_NOT_MULTIBRANCH);
  ASSERT_EQ(run("CREATE UNIQUE INDEX one ON notes (title)"), 0);
  ASSERT_EQ(GX_reginfo_set_multibranch(registration_, 1), 0);
  // A unique index stands in the way, since versions of one row may have the same title side by
  // side. Once it is dropped, the table can have branches.
  EXPECT_EQ(GX_registration_alter(handle_, registration_), GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
  ASSERT_EQ(run("DROP INDEX one"), 0);
  give_branches();
  // The record was loaded for notes above, and it is notes that has branches now. Reading it again
  // shows what was stored, not what was set in memory.
  ASSERT_EQ(GX_registration_get_info(handle_, "notes", registration_), 0);
  EXPECT_TRUE(GX_reginfo_is_multibranch(registration_));
  EXPECT_FALSE(GX_reginfo_is_multiversion(registration_));
  ASSERT_EQ(GX_mbtable_get_by_id(handle_, registration_->reg_id, table), 0);
  EXPECT_NEAR(table->start_moment, now(), 1);
  const uint64_t bits[] = {~0ull, 5};
  ASSERT_EQ(GX_multibranchtable_set_behavior_map(table, bits), 0);
  ASSERT_EQ(GX_mbtable_alter(handle_, table), 0);
  *table->behavior_map = 0;
  // The first word was cleared in memory just before, so all its bits being set can come from
  // nowhere but the store.
  ASSERT_EQ(GX_mbtable_get_by_id(handle_, registration_->reg_id, table), 0);
  EXPECT_EQ(table->behavior_map[0], ~0ull);
  GX_multibranchtable_free(table);

  // Rows that come and go keep what the table demands of those that are there.
  EXPECT_EQ(run("INSERT INTO notes (title) VALUES ('a'), ('b')"), 0);
  EXPECT_NE(run("INSERT INTO notes (title) VALUES (NULL)"), 0);
  EXPECT_EQ(run("ALTER TABLE notes ADD COLUMN page int32 NOT NULL DEFAULT 1"), 0);
  EXPECT_EQ(run("ALTER TABLE notes RENAME COLUMN n TO number"), 0);
  EXPECT_EQ(run("UPDATE notes SET page = 2 WHERE title = 'a'"), 0);
  EXPECT_EQ(run("DELETE FROM notes WHERE title = 'b'"), 0);
  if (TestStore::is_sqlite())
    EXPECT_EQ(run("ALTER TABLE notes DROP COLUMN page"), GXE_NOT_ON_MULTIVERSION);
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(work_in(draft), 0);
  const char* columns[] = {"title", "number"};
  const auto write = [&](const char* title, int32_t number) {
    EXPECT_EQ(GX_stream_insert_table(stream_, "notes", 2, columns), 0);
    EXPECT_EQ(GX_stream_set_string(stream_, 1, title), 0);
    EXPECT_EQ(GX_stream_set_integer(stream_, 2, &number), 0);
    const int32_t status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  EXPECT_EQ(write("c", 8), 0);
  // The check n < 100 holds for rows of a branch, too, though the column was renamed meanwhile.
  // The same call with 8 goes through.
  EXPECT_EQ(write("c", 100), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_reginfo_set_multibranch(registration_, 0), 0);
  // While the draft has a row that isn't posted, the table must keep its branches, or that row
  // would be lost. After the post the very same record is accepted.
  EXPECT_EQ(GX_registration_alter(handle_, registration_), GXE_DELTA_TABLES_NOT_EMPTY);
  const GX_BRANCHINFO branch = info(draft);
  ASSERT_EQ(GX_table_post_branch(handle_, u"notes", 0, &branch, now()), 0);
  EXPECT_EQ(GX_registration_alter(handle_, registration_), 0);
  ASSERT_EQ(work_in(0), 0);
  EXPECT_EQ(run("INSERT INTO notes (title) VALUES ('d')"), 0);
}

// The number that comes with a table in the list is made of two bits: 1 when the branch has
// changed it and 2 when the default one has since. It goes from 0 by 1 to 3 here.
TEST_F(Branches, TellWhichTablesTheyHaveChangedAndWhere) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  const auto modified = [&]() -> uint32_t {
    GX_REGINFO** list = nullptr;
    uint32_t* where = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_registration_get_modified_list(handle_, branch.branch_id, &list, &where, &count),
              0);
    const uint32_t found = count ? where[0] : 0;
    GX_registration_free_info_list(count, list);
    free(where);
    return found;
  };
  // It begins at 1, so that the 0 expected below must have been written by the call.
  double last = 1;
  EXPECT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels", &last), 0);
  EXPECT_EQ(last, 0);
  EXPECT_EQ(modified(), 0u);
  ASSERT_EQ(work_in(branch.branch_id), 0);
  EXPECT_EQ(update(0, a, {3, 30}), 0);
  EXPECT_EQ(modified(), 1u);
  as_other([&] {
    EXPECT_EQ(update(0, b, {4, 90}), 0);
    EXPECT_EQ(remove(0, a), 0);
  });
  EXPECT_EQ(modified(), 3u);
  GX_ENVELOPE* envelope = nullptr;
  GX_ZM_RANGE* range = nullptr;
  // The extent covers the places from both before and after. Row b has moved from 20 to 90, and a
  // was removed at 10, so it reaches from 10 to 90: whoever redraws it also has to clear where a
  // was.
  ASSERT_EQ(GX_table_get_last_edit_time_extent(handle_, u"parcels", branch.creation_time, &last,
                                               &envelope, &range),
            0);
  EXPECT_EQ(last, info(0).branch_moment);
  ASSERT_TRUE(envelope);
  EXPECT_NEAR(envelope->minx, 10, 0.01);
  EXPECT_NEAR(envelope->maxx, 90, 0.01);
  EXPECT_EQ(range, nullptr);
  free(envelope);
}

// The default branch has no row throughout. A table that looks empty from there may still hold
// edits of a branch, and whoever wants to drop or alter it has to know that.
TEST_F(Branches, ATableIsNotEmptyWhileOneHasRowsOfIt) {
  give_branches();
  const GX_BRANCHINFO draft = make_branch(u"draft");
  int32_t is_empty = 0;
  EXPECT_EQ(GX_table_is_empty(handle_, u"parcels", &is_empty), 0);
  EXPECT_TRUE(is_empty);
  ASSERT_EQ(work_in(draft.branch_id), 0);
  ASSERT_GT(insert(0, {1, 10}), 0);
  EXPECT_EQ(GX_table_is_empty(handle_, u"parcels", &is_empty), 0);
  EXPECT_FALSE(is_empty);
}

// Row a has two old versions: {1, 10}, which nobody shows after the first update, and {3, 30},
// which the branch shows, as it was made before the removal. Pruning, cutting back and emptying
// each have to respect that.
TEST_F(Branches, AreTidied) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  const double start = info(0).branch_moment;
  EXPECT_EQ(update(0, a, {3, 30}), 0);
  const double middle = info(0).branch_moment;
  GX_BRANCHINFO branch = make_branch(u"draft");
  EXPECT_EQ(remove(0, a), 0);
  const Rows shown = {{a, {3, 30}}, {b, {2, 20}}};
  int64_t count = 0;
  // The one version counted is {1, 10}. Both calls report it, with 1 and with 0 as the last
  // number, and afterwards the branch and the default branch as of middle still find {3, 30}.
  ASSERT_EQ(GX_table_prune_branch_history(handle_, u"parcels", now(), 1, &count), 0);
  EXPECT_EQ(count, 1);  // the branch needs the other
  ASSERT_EQ(GX_table_prune_branch_history(handle_, u"parcels", now(), 0, &count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(read_branch(branch.branch_id), shown);
  EXPECT_EQ(read_default(middle), shown);
  GX_BRANCHINFO moved = branch;
  // What was there at start has been pruned, so neither a branch nor the default one can go back
  // to it.
  EXPECT_EQ(GX_branch_update_ancestor_moment(handle_, &moved, start), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(GX_table_truncate_branch(handle_, u"parcels", 0, start), GXE_INVALID_BRANCH_MOMENT);

  // The default branch gets back what it had, and can lose it again.
  const double without = info(0).branch_moment;
  // Cutting back the default branch to an earlier moment is itself a change and doesn't wipe out
  // what came later. That is why the next call can return to the moment without a.
  ASSERT_EQ(GX_table_truncate_branch(handle_, u"parcels", 0, branch.ancestor_moment), 0);
  EXPECT_EQ(read_default(), shown);
  ASSERT_EQ(GX_table_truncate_branch(handle_, u"parcels", 0, without), 0);
  EXPECT_EQ(read_default(), (Rows{{b, {2, 20}}}));

  const double empties = now();
  ASSERT_EQ(GX_table_truncate_branch_auto_commit(handle_, u"parcels", &branch, empties, empties),
            0);
  // Emptying hides the rows that come from the default branch as well, so nothing is left to show,
  // while the default one keeps its row b.
  EXPECT_EQ(read_branch(branch.branch_id), Rows());
  EXPECT_EQ(read_default().size(), 1u);
  // What the branch knows of b is that it is gone. With that taken away, the row of the default
  // branch shows through again; nothing is written back.
  ASSERT_EQ(GX_branch_delete_modified_data(handle_, &branch, u"parcels", b), 0);
  EXPECT_EQ(read_branch(branch.branch_id), (Rows{{b, {2, 20}}}));
  EXPECT_EQ(GX_table_delete(handle_, "parcels"), 0);
  // The table with the edits of the branches goes together with the one it belongs to.
  EXPECT_EQ(run("SELECT * FROM kob_b1"), GXE_TABLE_NOT_FOUND);
}

// Six rows have n from 1 to 6, and the log file has the ids of the first three. The last argument
// of the change turns the choice round: false takes the rows of the log, true takes the others.
TEST_F(Branches, ChangeManyRowsByAClause) {
  std::vector<int32_t> ids;
  for (int32_t i = 1; i <= 6; ++i) ids.push_back(insert(0, {i, 10.0 * i}));
  give_branches();
  const int32_t draft = make_branch(u"draft").branch_id;
  GX_LOG log = 0;
  char table[420] = "parcels";
  ASSERT_EQ(GX_log_open(handle_, "some", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
  ASSERT_EQ(GX_log_add_id_list(handle_, log, 3, ids.data()), 0);
  const auto change = [&](const WChar* set, const WChar* where, GX_LOG rows, bool others) {
    return GX_table_update_branch_by_set(handle_, u"parcels", set, where, 0, rows, others);
  };
  const auto numbers = [&](const Rows& rows) {
    std::vector<int32_t> all;
    for (const auto& [id, parcel] : rows) all.push_back(parcel.n);
    return all;
  };
  ASSERT_EQ(work_in(draft), 0);
  EXPECT_EQ(update(0, ids[5], {60, 60}), 0);
  // Of the rows 1, 2 and 3 in the log, the condition leaves out the first, so 2 and 3 become 12
  // and 13.
  EXPECT_EQ(change(u"n = n + 10", u"n > 1", log, false), 0);
  // The others are 4, 5 and the 60 that the branch already had. The subquery counts the six rows,
  // which gives 10, 11 and 66.
  EXPECT_EQ(change(u"n = n + (SELECT count(*) FROM parcels)", nullptr, log, true), 0);
  EXPECT_EQ(numbers(read(0)), (std::vector<int32_t>{1, 12, 13, 10, 11, 66}));
  EXPECT_EQ(change(u"id = 7", nullptr, 0, false), GXE_COLUMN_IS_READ_ONLY);
  EXPECT_EQ(change(u"kob_gone = 1", nullptr, 0, false), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(change(u"n = 1; DROP TABLE parcels", nullptr, 0, false), GXE_DBMS_ERROR);
  EXPECT_NE(change(u"n = 3000000000", u"n = 1", 0, false), 0);  // which nobody could read
  // The sum is 1.2, but the column has whole numbers, so 1 has to come out again and not a
  // fraction that an integer read would stumble on.
  EXPECT_EQ(change(u"n = n + 0.2", u"n = 1", 0, false), 0);
  EXPECT_EQ(numbers(read(0))[0], 1);
  const WChar* columns[] = {u"n"};
  // The rows outside the log have 10, 11 and 66. The condition n > 10 leaves the first alone, and
  // the other two become 7.
  ASSERT_EQ(
      GX_stream_update_branch_by_logfile(stream_, log, u"parcels", 1, columns, u"n > 10", 0, 1), 0);
  const int32_t seven = 7;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &seven), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  GX_stream_close(stream_, 1);
  EXPECT_EQ(numbers(read(0)), (std::vector<int32_t>{1, 12, 13, 10, 7, 7}));
  EXPECT_EQ(numbers(read_default()), (std::vector<int32_t>{1, 2, 3, 4, 5, 6}));

  // Only some rows go over, by a log file or by their ids.
  const GX_BRANCHINFO branch = info(draft);
  // The log has the first three rows, so just 12 and 13 arrive in the default branch. The edits of
  // the last three wait in the draft.
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", log, &branch, now()), 0);
  EXPECT_EQ(numbers(read_default()), (std::vector<int32_t>{1, 12, 13, 4, 5, 6}));
  // The log gets the rows that a post would still take over: the last three are added to the three
  // it had, which makes six.
  ASSERT_EQ(GX_table_prepost_branch(handle_, u"parcels", log, &branch, now()), 0);
  EXPECT_EQ(GX_log_count(handle_, log), 6);  // those, and what is left
  const GX_TABLE_ROWID row = {ids[4], registration_->reg_id};
  // A single row is named by its id and that of its table. Row 5 goes over with n = 7, while rows
  // 4 and 6 remain edits of the draft.
  ASSERT_EQ(GX_branch_post_rows(handle_, &branch, &row, 1, now()), 0);
  EXPECT_EQ(numbers(read_default()), (std::vector<int32_t>{1, 12, 13, 4, 7, 6}));
  EXPECT_EQ(GX_log_close(handle_, log), 0);
}

// SQLite changes a block of rows without triggers: so their index is made anew, and their history
// has them as they were.
TEST_F(Branches, KeepWhatManyRowsWereThatAreChangedAtOnce) {
  constexpr int32_t kCount = 3000;
  const char* columns[] = {"n", "place"};
  Rows before, after;
  int32_t id = 0;
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "parcels", 2, columns), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
  for (int32_t i = 0; i < kCount; ++i) {
    ASSERT_EQ(set_values({i, i / 4.0}), 0);
    ASSERT_EQ(GX_stream_last_inserted_row_id(stream_, &id), 0);
    before[id] = {i, i / 4.0};
    // As 7 and 3000 have no common divisor, the places are the same as before but belong to other
    // rows: row 1 goes from 0.25 to 1.75, row 429 from 107.25 to 0.75. An index that kept old
    // entries would give wrong rows for a window.
    after[id] = {-i, (i * 7 % kCount) / 4.0};
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  give_branches();
  const GX_BRANCHINFO draft = make_branch(u"draft");
  // Some of them twice, and then one that is not there.
  const auto change = [&](bool has_stranger) {
    // The stream gets the address of id, not its value. The loop below writes the next id there
    // before each row, so the variable has to live until the stream is closed.
    EXPECT_EQ(GX_stream_update_row(stream_, "parcels", &id, 2, columns), 0);
    EXPECT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (const auto& [row, parcel] : after) {
      id = row;
      // Every tenth row is written twice within the same block. The later values have to win, and
      // {7, 7} must not turn up in any result.
      if (parcel.n % 10 == 0) EXPECT_EQ(set_values({7, 7}), 0);
      EXPECT_EQ(set_values(parcel), 0);
    }
    id = after.rbegin()->first + 1;
    // Setting the values of a row that doesn't exist still gives 0, because rows are collected
    // first. The error comes when the stream is closed.
    if (has_stranger) EXPECT_EQ(set_values({1, 1}), 0);
    return GX_stream_close(stream_, 1);
  };
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(change(true), GXE_ROW_NOT_FOUND);
  // Rows of the block may have been written before the missing one was noticed, so the caller
  // undoes them all with his transaction.
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(read_default(), before);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(change(false), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(read_default(), after);
  // The draft was made before the change, so each of the 3000 rows must have its old version in
  // the history.
  EXPECT_EQ(read_branch(draft.branch_id), before);
  EXPECT_EQ(check_indexes(), 0);
  for (const double from : {0.0, 400.1, 700.1}) {
    const auto lies_there = [from](const auto& row) { return row.second.x >= from; };
    // The places go up to 749.75 in steps of 0.25. From 400.1 on there are 1399 rows and from
    // 700.1 on 199, whichever rows they now belong to.
    EXPECT_EQ(read(0, from).size(), std::ranges::count_if(after, lies_there));
  }
  if (!TestStore::is_sqlite()) return;
  // Nodes that were filled one by one have some 30 entries.
  int32_t nodes = 0;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT CAST(count(*) AS int32) FROM kob_index_1_node"),
            0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &nodes), 0);
  // The bound is 3000 / 40 + 10 = 85. With some 30 entries each, 3000 rows would need about 100
  // nodes, so a tree that was filled row by row fails here.
  EXPECT_LT(nodes, kCount / 40 + 10);
}

// The index has the words of the default branch.
TEST_F(Branches, AreSearchedByTheirOwnWords) {
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN name varchar(20)"), 0);
  std::vector<int32_t> ids;
  for (int32_t i = 1; i <= 4; ++i) ids.push_back(insert(0, {i, 10.0 * i}));
  const char* const names[] = {"an oak", "an elm", "an elm", "an ash"};
  for (size_t i = 0; i < 4; ++i)
    ASSERT_EQ(run(("UPDATE parcels SET name = '" + std::string(names[i]) +
                   "' WHERE id = " + std::to_string(ids[i]))
                      .c_str()),
              0);
  GX_FULLTEXTINDEXINFO* index = nullptr;
  const WChar *columns[] = {u"name"}, *search = u"name: elm";
  ASSERT_EQ(GX_fulltextindexinfo_create(&index), 0);
  ASSERT_EQ(GX_fulltextindexinfo_set_index_name(index, u"words"), 0);
  ASSERT_EQ(GX_fulltextindexinfo_set_columns(index, 1, columns), 0);
  ASSERT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"parcels", index), 0);
  GX_fulltextindexinfo_free(index);
  give_branches();
  const GX_BRANCHINFO draft = make_branch(u"draft");
  ASSERT_EQ(work_in(draft.branch_id), 0);
  const auto rename = [&](int32_t id, const char* name) {
    const char* changed[] = {"name"};
    const std::string where = "id = " + std::to_string(id);
    EXPECT_EQ(GX_stream_update_table(stream_, "parcels", 1, changed, where.c_str()), 0);
    EXPECT_EQ(GX_stream_set_string(stream_, 1, name), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  };
  // The branch now has elm in rows 1 and 3, the default one in 2 and 3. A search that asks the
  // index alone would find row 2 in the branch and miss row 1.
  rename(ids[0], "elm and oak");
  rename(ids[1], "an oak");
  WChar* condition = nullptr;
  ASSERT_EQ(GX_table_get_fulltext_sql(handle_, u"parcels", search, &condition), 0);
  // The condition belongs to the library and is freed two lines below, so it is copied first.
  // Copying it character by character into a narrow string is enough as long as it is plain ASCII.
  const std::u16string wide = condition;
  const std::string where(wide.begin(), wide.end());
  GX_table_free_fulltext_sql(condition);
  const auto numbers = [&](const Rows& rows) {
    std::vector<int32_t> all;
    for (const auto& [id, parcel] : rows) all.push_back(parcel.n);
    return all;
  };
  using Numbers = std::vector<int32_t>;
  // The fixture adds this condition to each read. It points into the local string, so it is reset
  // to null before that string ends and before the reads that want all rows.
  where_ = where.c_str();
  EXPECT_EQ(numbers(read(0)), (Numbers{1, 3}));
  EXPECT_EQ(numbers(read_default()), (Numbers{2, 3}));
  // As of its own beginning the branch had no edits, so its words are those of the default one,
  // with row 2 and without row 1.
  EXPECT_EQ(numbers(read_branch(draft.branch_id, draft.ancestor_moment, draft.ancestor_moment)),
            (Numbers{2, 3}));
  // In the branch the words are found in rows 1 and 3, and those go. Row 2, which the index knows
  // as an elm, has to stay.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "parcels", where_), 0);
  where_ = nullptr;
  EXPECT_EQ(numbers(read(0)), (Numbers{2, 4}));
  EXPECT_EQ(numbers(read_default()), (Numbers{1, 2, 3, 4}));
}

// What a session has read went by what the branch had then: older values are no answer.
TEST_F(Branches, SessionsFromBeforeATrimMustBeSetAnew) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  ASSERT_EQ(update(0, a, {2, 20}), 0);
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
  const Rows edited = {{a, {2, 20}}};
  EXPECT_EQ(read(0), edited);
  // The post and the reconcile change the stored record of the branch, so it is read again before
  // it is handed to the next command.
  branch = info(branch.branch_id);
  ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
  EXPECT_EQ(read(0), edited);
  branch = info(branch.branch_id);
  ASSERT_EQ(GX_branch_trim(handle_, &branch, now()), 0);
  const char* column = "n";
  char parcels[] = "parcels", *table = parcels;
  const GX_SQL_CONSTRUCT_A from = {1, &table, nullptr};
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  int32_t status = GX_stream_query(stream_, 1, &column, &from);
  // The refusal may come when the query is defined or when it is run; either will do, as long as
  // no rows of an older state come out.
  if (!status) status = GX_stream_execute(stream_);
  EXPECT_EQ(status, GXE_INVALID_BRANCH_MOMENT);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(work_in(branch.branch_id), 0);
  EXPECT_EQ(read(0), edited);
}

// Whoever reads the default branch as of the moment of a post sees what was posted.
TEST_F(Branches, WhoWorksInADeletedOneIsToldWhatToDo) {
  give_branches();
  ASSERT_EQ(run("CREATE TABLE plain (a integer)"), 0);
  GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  as_other([&] { ASSERT_EQ(GX_branch_delete(handle_, &branch), 0); });
  const char* column = "a";
  char plain[] = "plain", *table = plain;
  const GX_SQL_CONSTRUCT_A from = {1, &table, nullptr};
  const auto query = [&] {
    // The stream is closed first, so the lambda can be used again after a query that failed.
    GX_stream_close(stream_, 1);
    const int32_t status = GX_stream_query(stream_, 1, &column, &from);
    return status ? status : GX_stream_execute(stream_);
  };
  // The table has no branches at all, and still the query fails: the session is checked, not the
  // table.
  EXPECT_EQ(query(), GXE_BRANCH_NOT_FOUND);
  GX_ERROR_A error{};
  GX_stream_get_ext_error(stream_, &error);
  // The message must name the call that helps, as the caller may have no idea that somebody has
  // deleted his branch.
  EXPECT_NE(strstr(error.err_msg1, "GX_connection_set_branch_session_info"), nullptr)
      << error.err_msg1 << error.err_msg2;
  ASSERT_EQ(work_in(0), 0);
  EXPECT_EQ(query(), 0);
}

TEST_F(Branches, ArePostedAtTheGivenMoment) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  ASSERT_EQ(update(0, a, {2, 20}), 0);
  // 0.05 / 86400 of a day is 50 milliseconds. The post itself comes some 200 milliseconds after
  // the given moment, so a read as of later finds the row just when the post is dated by what was
  // given and not by the clock.
  const double given = now(), later = given + 0.05 / 86400;
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, given), 0);
  EXPECT_EQ(read_default(later), (Rows{{a, {2, 20}}}));
}

// Row a is deleted on both sides and b in the draft alone. As both sides agree about a, there is
// nothing to settle and the post goes through, leaving c.
TEST_F(Branches, DeletedOnBothSidesIsNoConflict) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20}), c = insert(0, {3, 30});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  for (const int32_t id : {a, b}) EXPECT_EQ(remove(0, id), 0);
  as_other([&] { EXPECT_EQ(remove(0, a), 0); });
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
  EXPECT_EQ(read_default(), (Rows{{c, {3, 30}}}));
  EXPECT_EQ(read_branch(branch.branch_id), read_default());
  // Who changes what others delete, or the other way round, still has to settle it.
  ASSERT_EQ(work_in(branch.branch_id), 0);
  EXPECT_EQ(update(0, c, {4, 40}), 0);
  as_other([&] { EXPECT_EQ(remove(0, c), 0); });
  EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()),
            GXE_ROWS_UPDATED_SINCE_RECONCILE);
}

TEST_F(Branches, EditsBehindASavepointOfTheClientCanBeTakenBack) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(work_in(draft), 0);
  // The three words are how to begin, how to undo and how to end. ROLLBACK TO leaves the savepoint
  // open, so it needs a RELEASE; ROLLBACK has ended the transaction already, and a harmless SELECT
  // fills the place.
  for (const auto& [begin, undo, end] :
       {std::array{"SAVEPOINT mine", "ROLLBACK TO mine", "RELEASE mine"},
        std::array{"BEGIN", "ROLLBACK", "SELECT 1"}}) {
    if (!TestStore::is_sqlite() && begin[0] == 'S') continue;  // there it needs a transaction
    SCOPED_TRACE(begin);
    ASSERT_EQ(run(begin), 0);
    EXPECT_EQ(update(0, a, {2, 10}), 0);
    EXPECT_GT(insert(0, {3, 30}), 0);
    EXPECT_EQ(run(undo), 0);
    EXPECT_EQ(run(end), 0);
    // Another connection looks, so what counts is what the store has and not what this one
    // remembers. Neither the update nor the new row may be left.
    as_other([&] { EXPECT_EQ(read_branch(draft), (Rows{{a, {1, 10}}})); });
  }
}

// What a stream remembers of a branch goes by its edits, and those that were undone give their ids
// to others.
TEST_F(Branches, ShowWhatIsLeftBehindARollback) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO draft = make_branch(u"draft");
  ASSERT_EQ(work_in(draft.branch_id), 0);
  EXPECT_EQ(update(0, a, {2, 20}), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_GT(insert(0, {3, 30}), a);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(read_branch(draft.branch_id), (Rows{{a, {2, 20}}}));
  // The same stream has just read {2, 20}. It has to notice that this edit was taken away from
  // elsewhere and show the row of the default branch.
  as_other([&] { EXPECT_EQ(GX_table_purge_branch(handle_, u"parcels", &draft), 0); });
  EXPECT_EQ(read_branch(draft.branch_id), (Rows{{a, {1, 10}}}));
}

// Of the edits of a row only the last one goes over to the default branch.
TEST_F(Branches, WhoCutsBackGetsTheEditsUntilThen) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const int32_t id = make_branch(u"draft").branch_id;
  const Rows first = {{a, {2, 20}}}, second = {{a, {3, 30}}};
  for (const bool is_posted : {true, false}) {
    SCOPED_TRACE(is_posted);
    ASSERT_EQ(work_in(id), 0);
    EXPECT_EQ(update(0, a, first.at(a)), 0);
    const double moment = session_.edit_moment;
    // A new session gives the second edit a later moment than the first. It is this gap that the
    // branch is cut back into.
    ASSERT_EQ(work_in(id), 0);
    EXPECT_EQ(update(0, a, second.at(a)), 0);
    GX_BRANCHINFO branch = info(id);
    if (is_posted)
      EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
    else  // somebody else has the same
      as_other([&] { EXPECT_EQ(update(0, a, second.at(a)), 0); });
    ASSERT_EQ(GX_table_reconcile_branch(handle_, u"parcels", &branch, now()), 0);
    ASSERT_EQ(GX_branch_trim(handle_, &branch, now()), 0);
    EXPECT_EQ(read_branch(id), second);
    // After the trim the branch still has to know its first edit, although the default one has the
    // second, be it by the post or by somebody else's update. Cut back to moment, it shows {2, 20}
    // again.
    ASSERT_EQ(GX_table_truncate_branch(handle_, u"parcels", id, moment), 0);
    EXPECT_EQ(read_branch(id), first);
    // If the branch has posted the row itself, the change counts as its own, 2. If somebody else
    // wrote the same values, both sides have changed it, 3.
    EXPECT_EQ(read_branch(id, branch.ancestor_moment, 0, is_posted ? 2 : 3), first);
    EXPECT_EQ(read_default(), second);
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    EXPECT_EQ(read_branch(id), first);
    branch = info(id);
    EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
    // The default branch ends with {2, 20} in both rounds. The second one thus begins with an edit
    // that changes no value, which must be kept as an edit all the same.
    EXPECT_EQ(read_default(), first);
  }
}

// Old edits that were open again would win over them.
TEST_F(Branches, WhoCutsBackKeepsWhatHeHasTakenUpOfOthers) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO made = make_branch(u"draft");
  const int32_t id = made.branch_id;
  ASSERT_EQ(work_in(id), 0);
  EXPECT_EQ(update(0, a, {10, 10}), 0);
  const double moment = session_.edit_moment;
  ASSERT_EQ(work_in(id), 0);
  EXPECT_EQ(update(0, a, {20, 10}), 0);
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &made, now()), 0);
  as_other([&] { EXPECT_EQ(update(0, a, {99, 10}), 0); });
  ASSERT_EQ(GX_branch_reconcile(handle_, &made, now()), 0);
  // The branch has posted 20 and then taken up the 99 of somebody else. Back at moment it would
  // show 10 as an edit of its own, and the next post would put that over the 99. So both commands
  // refuse.
  EXPECT_EQ(GX_table_truncate_branch(handle_, u"parcels", id, moment), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(GX_branch_delete_forward_edits(handle_, &made, moment), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(read_branch(id).at(a).n, 99);
  const GX_BRANCHINFO branch = info(id);
  // Back to the ancestor moment is allowed, as nothing older is opened by it. The post that
  // follows has nothing to carry over, and 99 stays.
  EXPECT_EQ(GX_table_truncate_branch(handle_, u"parcels", id, branch.ancestor_moment), 0);
  EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
  EXPECT_EQ(read_default().at(a).n, 99);
}

// However early the moment is that the caller gives.
TEST_F(Branches, WhoEmptiesOneLeavesWhatIsPublished) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO made = make_branch(u"draft");
  const int32_t id = made.branch_id;
  // This is from before the edit and before the publishing below. Emptying is then asked for with
  // this old moment.
  const double early = made.branch_moment;
  as_other([&] {
    ASSERT_EQ(work_in(id), 0);
    EXPECT_EQ(update(0, a, {2, 10}), 0);
  });
  ASSERT_EQ(GX_branch_change_moment(handle_, &made, now()), 0);
  const double published = info(id).branch_moment;
  ASSERT_EQ(GX_table_truncate_branch_auto_commit(handle_, u"parcels", &made, early, early), 0);
  // Read without a moment, the branch is empty; as of the published moment it still has {2, 10}.
  // So the emptying is placed behind what is published, however early the given moment is.
  EXPECT_EQ(read_branch(id), Rows());
  EXPECT_EQ(read_branch(id, made.ancestor_moment, published), (Rows{{a, {2, 10}}}));
  const std::string schema = TestStore::is_sqlite() ? "" : "kob_store.";
  EXPECT_EQ(number("SELECT count(*) FROM " + schema + "kob_branch_edits WHERE user_name = ''"), 0);
}

// A condition may go on with an order and a limit, and a log file of another table has ids that
// rows of this one have, too.
TEST_F(Branches, OnlyRowsThatAreMeantAreChanged) {
  // A round runs at most seven commands, and each takes one row out of those below 1000, so nine
  // rows are enough.
  constexpr int32_t kRows = 9;
  std::vector<int64_t> ids;
  for (int32_t i = 1; i <= kRows; ++i) ids.push_back(insert(0, {i, 1}));
  ASSERT_EQ(run("CREATE TABLE others (id INTEGER PRIMARY KEY, n int32)"), 0);
  const auto make_log = [&](const char* of) {
    GX_LOG log = 0;
    char table[420] = "";
    std::strcpy(table, of);
    EXPECT_EQ(GX_log_open(handle_, of, table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
    EXPECT_EQ(GX_log_add_id_list64(handle_, log, kRows, ids.data()), 0);
    return log;
  };
  const GX_LOG own = make_log("parcels"), of_others = make_log("others");
  const WChar *table = u"parcels", *n = u"n";
  const auto delete_defined = [&](int32_t status) {
    return status ? status : GX_stream_execute(stream_);
  };
  const auto update_defined = [&](int32_t status) {
    const int32_t value = 1000;
    if (!status) status = GX_stream_set_integer(stream_, 1, &value);
    return status ? status : GX_stream_execute(stream_);
  };
  // Each entry is one way to change or delete rows by a condition. They are all run alike, so what
  // is expected of them is written once, below.
  const struct {
    const char* name;
    bool takes_log, needs_branches;
    std::function<int32_t(const WChar* where, GX_LOG)> change;
  } kChanges[] = {
      {"delete_from_table", false, false,
       [&](auto where, GX_LOG) { return GX_stream_delete_from_tableW(stream_, table, where); }},
      {"delete_table", false, false,
       [&](auto where, GX_LOG) {
         return delete_defined(GX_stream_delete_tableW(stream_, table, where));
       }},
      {"update_table", false, false,
       [&](auto where, GX_LOG) {
         return update_defined(GX_stream_update_tableW(stream_, table, 1, &n, where));
       }},
      {"delete_table_by_logfile", true, false,
       [&](auto where, GX_LOG log) {
         return delete_defined(GX_stream_delete_table_by_logfile(stream_, log, table, where));
       }},
      {"update_table_by_logfile", true, false,
       [&](auto where, GX_LOG log) {
         return update_defined(
             GX_stream_update_table_by_logfile(stream_, log, table, 1, &n, where));
       }},
      {"update_branch_by_logfile", true, false,
       [&](auto where, GX_LOG log) {
         return update_defined(
             GX_stream_update_branch_by_logfile(stream_, log, table, 1, &n, where, now(), 0));
       }},
      {"update_branch_by_set", true, true,
       [&](auto where, GX_LOG log) {
         return GX_table_update_branch_by_set(handle_, table, u"n = 1000", where, 0, log, 0);
       }},
  };
  for (const char* kind : {"a plain table", "the default branch", "a named one"}) {
    // The kinds are told apart by single letters: the third one is p for the plain table and n for
    // the named branch, and a first t means the default branch. Other texts have to keep to that.
    const bool is_plain = kind[2] == 'p';
    if (kind[0] == 't') give_branches();
    if (kind[2] == 'n') ASSERT_EQ(work_in(make_branch(u"draft").branch_id), 0);
    for (const auto& c : kChanges) {
      if (c.needs_branches && is_plain) continue;
      SCOPED_TRACE(kind + std::string(": ") + c.name);
      const Rows before = read(0);
      ASSERT_EQ(see(0), 0);
      // The ids in this log also exist in parcels, so a command that looked at the ids alone would
      // change nine wrong rows. It has to compare the table of the log.
      if (c.takes_log) EXPECT_EQ(c.change(nullptr, of_others), GXE_INVALID_PARAMETER);
      EXPECT_EQ(read(0), before);
      ASSERT_EQ(see(0), 0);
      // Of the rows below 1000, the one with the highest id is meant. If the order or the limit
      // were lost, other rows or all of them would change.
      EXPECT_EQ(c.change(u"n < 1000 ORDER BY id DESC LIMIT 1", c.takes_log ? own : 0), 0);
      const Rows after = read(0);
      // The map is sorted by id, so the first match from behind is the row that ORDER BY id DESC
      // LIMIT 1 picks.
      const auto last = std::ranges::find_if(before.rbegin(), before.rend(),
                                             [](const auto& row) { return row.second.n < 1000; });
      ASSERT_NE(last, before.rend());
      Rows expected = before;
      if (std::string_view(c.name).starts_with("delete"))
        expected.erase(last->first);
      else
        expected[last->first].n = 1000;
      EXPECT_EQ(after, expected);
    }
    // The next ones begin with all rows again.
    ASSERT_EQ(see(0), 0);
    for (int32_t i = 1; i <= kRows; ++i) ids.push_back(insert(0, {i, 1}));
    // The last nine ids are those just inserted. They are the highest, so the next round picks
    // from them, and the commands with a log would find other rows if they were not in it.
    EXPECT_EQ(GX_log_add_id_list64(handle_, own, kRows, ids.data() + ids.size() - kRows), 0);
  }
}

// At a moment before a row was posted, the default branch has it as little as whoever has deleted
// it since.
TEST_F(Branches, ADeletedRowStaysAwayWhenTheyTakeUpAnEarlierMoment) {
  const Rows rows = {{insert(0, {1, 10}), {1, 10}}};
  give_branches();
  const int32_t id = make_branch(u"draft").branch_id;
  const double early = now();
  ASSERT_EQ(work_in(id), 0);
  const int32_t b = insert(0, {2, 20});
  GX_BRANCHINFO branch = info(id);
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
  ASSERT_EQ(remove(0, b), 0);
  // As of early the default branch has no b yet, as it was posted later. As of now() it has b, but
  // the branch has deleted it. Both ways the branch must show the first row alone.
  for (const double moment : {early, now()}) {
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, moment), 0);
    branch = info(id);
    EXPECT_EQ(read_branch(id), rows);
  }
}

// A stream that has read the branch finds what its own connection has edited since.
TEST_F(Branches, AreReadAnewAfterEditsOfTheSameConnection) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  const double ancestor = branch.ancestor_moment;
  ASSERT_EQ(work_in(branch.branch_id), 0);
  const double moment = session_.edit_moment;
  as_other([&] {
    ASSERT_EQ(work_in(branch.branch_id), 0);
    EXPECT_EQ(update(0, a, {2, 20}), 0);
  });
  GX_STREAM* reader = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &reader), 0);
  // The helpers of the fixture read by stream_, so the second stream is put in its place for one
  // read and then taken out again. Both belong to the same connection.
  const auto shown = [&](double until) {
    std::swap(stream_, reader);
    const Rows rows = read_branch(branch.branch_id, ancestor, until);
    std::swap(stream_, reader);
    return rows;
  };
  EXPECT_EQ(shown(moment), (Rows{{a, {1, 10}}}));
  // This edit has the moment of the session, the very one that was asked for before. The reader
  // gets the same question again and must give another answer.
  EXPECT_EQ(update(0, a, {3, 30}), 0);
  EXPECT_EQ(shown(moment), (Rows{{a, {3, 30}}}));
  ASSERT_EQ(work_in(0), 0);
  // The other connection's {2, 20} came from a session that was set later, but {3, 30} was written
  // after it and is what remains.
  EXPECT_EQ(shown(0), (Rows{{a, {3, 30}}}));
  ASSERT_EQ(GX_table_truncate_branch_auto_commit(handle_, u"parcels", &branch, now(), now()), 0);
  EXPECT_EQ(shown(0), Rows());
  GX_stream_free(reader);
}

// What everybody has as before was written all the same. All commands agree on that.
TEST_F(Branches, ARowThatWasChangedAndRestoredIsAConflict) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  EXPECT_EQ(update(0, b, {3, 30}), 0);
  EXPECT_EQ(update(0, b, {2, 20}), 0);
  // Row b was changed and put back before this moment, so it is nobody's change for the draft. Row
  // a is changed and put back after it.
  const double start = make_branch(u"early").ancestor_moment;
  const GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  for (const int32_t row : {a, b}) EXPECT_EQ(update(0, row, {5, 50}), 0);
  as_other([&] {
    EXPECT_EQ(update(0, a, {4, 40}), 0);
    // The first call sets a back to {1, 10}. The second finds everything as it should be and must
    // succeed, too.
    for (int i = 0; i < 2; ++i)
      EXPECT_EQ(GX_table_truncate_branch(handle_, u"parcels", 0, start), 0);
    EXPECT_EQ(read_default(), (Rows{{a, {1, 10}}, {b, {2, 20}}}));
  });
  const double since = branch.ancestor_moment;
  // The values of a in the default branch are those of the ancestor moment again, but it has been
  // written since, so it counts as changed in both. Row b counts as changed in the draft only.
  EXPECT_EQ(read_branch(branch.branch_id, since, 0, 3), (Rows{{a, {5, 50}}}));
  EXPECT_EQ(read_branch(branch.branch_id, since, 0, 2), (Rows{{b, {5, 50}}}));
  // Row b comes first, so a count of 1 posts it alone, while a count of 2 also takes in the
  // conflict about a.
  const GX_TABLE_ROWID rows[] = {{b, registration_->reg_id}, {a, registration_->reg_id}};
  EXPECT_EQ(GX_branch_post_rows(handle_, &branch, rows, 2, now()),
            GXE_ROWS_UPDATED_SINCE_RECONCILE);
  EXPECT_EQ(GX_branch_post_rows(handle_, &branch, rows, 1, now()), 0);
}

// The history is written by a statement within the one that changes the table, while somebody else
// waits for the right to write.
TEST_F(Branches, NobodyWaitsForWhoWaitsForHim) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  GX_CONNECTION* other = new_connection();
  std::atomic<bool> has_ended = false;
  int32_t status = 0;
  std::thread reconciles([&] {
    // The thread writes again and again until the long statement is done or a call fails. The
    // status is looked at after the join, so it needs no protection of its own.
    while (!has_ended && !status)
      status = GX_branch_set_validation_moment(other, &branch, branch.ancestor_moment);
  });
  // Counting to 500000 keeps the statement busy for a while, so that the thread surely wants to
  // write in the middle of it.
  EXPECT_EQ(run("UPDATE parcels SET n = (WITH RECURSIVE c(i) AS (SELECT 1 UNION ALL SELECT i + 1 "
                "FROM c WHERE i < 500000) SELECT max(i) FROM c)"),
            0);
  has_ended = true;
  reconciles.join();
  EXPECT_EQ(status, 0);
  EXPECT_EQ(read_default(), (Rows{{a, {500000, 10}}}));
  GX_connection_free(other);
}

// A session goes on after somebody has tidied the branch, though it must be set anew to edit there.
TEST_F(Branches, TheClockDoesNotDependOnThem) {
  insert(0, {1, 10});
  give_branches();
  GX_BRANCHINFO branch = make_branch(u"draft");
  ASSERT_EQ(work_in(branch.branch_id), 0);
  as_other([&] {
    ASSERT_EQ(GX_branch_reconcile(handle_, &branch, now()), 0);
    branch = info(branch.branch_id);
    ASSERT_EQ(GX_branch_trim(handle_, &branch, now()), 0);
  });
  // The other connection's block has read branch again, so this is the ancestor moment after the
  // reconcile. The clock of the older session must not be behind it.
  EXPECT_GE(now(), branch.ancestor_moment);
  EXPECT_EQ(run("SELECT n FROM parcels"), 0);
}

// It was a day ahead until now. What is done meanwhile comes later all the same, and "now" behind
// it.
TEST_F(Branches, GoOnWhenTheClockIsPutBack) {
  const int32_t a = insert(0, {1, 10});
  give_branches();
  GX_BRANCHINFO old = make_branch(u"old");
  // A day is added to the last moment that was given out. The real clock is now a day behind it,
  // just as if it had been put back.
  ASSERT_EQ(run("UPDATE kob_clock SET last = last + 1"), 0);
  ASSERT_EQ(update(0, a, {2, 10}), 0);
  double before = now();
  EXPECT_EQ(read_default(before), (Rows{{a, {2, 10}}}));
  ASSERT_EQ(update(0, a, {3, 10}), 0);
  // The second update comes after before was taken and must be dated later than it, though the
  // real time is far behind both.
  EXPECT_EQ(read_default(before), (Rows{{a, {2, 10}}}));
  EXPECT_EQ(GX_branch_reconcile(handle_, &old, now()), 0);
  EXPECT_EQ(read_branch(old.branch_id), (Rows{{a, {3, 10}}}));

  GX_BRANCHINFO made = make_branch(u"new");
  for (const int32_t n : {4, 5}) {
    ASSERT_EQ(work_in(made.branch_id), 0);
    ASSERT_EQ(update(0, a, {n, 10}), 0);
    // The edit is made in a session that was just set, and now() has to lie behind it. Otherwise
    // the read would show the row from before.
    before = now();
    EXPECT_EQ(read_branch(made.branch_id, made.ancestor_moment, before), (Rows{{a, {n, 10}}}));
  }
  EXPECT_EQ(GX_branch_change_moment(handle_, &made, now()), 0);
  as_other([&] { EXPECT_EQ(read_branch(made.branch_id), (Rows{{a, {5, 10}}})); });
  EXPECT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &made, now()), 0);
  EXPECT_EQ(read_default(now()), (Rows{{a, {5, 10}}}));
}

// Clients know whole milliseconds, and many changes fit into one.
TEST_F(Branches, ATimeLiesBetweenWhatIsDoneBeforeAndBehindIt) {
  const int32_t a = insert(0, {0, 10});
  give_branches();
  for (int32_t i = 1; i < 50; ++i) {
    const double time = now();
    EXPECT_EQ(update(0, a, {i, 10}), 0);
    // The moment was taken just before the update, so it has to show i - 1, and one taken just
    // after it shows i. If two moments fell together within a millisecond, one of these reads
    // would be wrong.
    EXPECT_EQ(read_default(time), (Rows{{a, {i - 1, 10}}}));
    EXPECT_EQ(read_default(now()), (Rows{{a, {i, 10}}}));
  }
}

TEST_F(Branches, TakeUpMomentsOfBothSidesAndGoBack) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  const GX_BRANCHINFO made = make_branch(u"draft");
  ASSERT_EQ(work_in(made.branch_id), 0);
  EXPECT_EQ(update(0, a, {3, 30}), 0);
  const double edited = session_.edit_moment;
  as_other([&] { EXPECT_EQ(update(0, b, {4, 40}), 0); });
  const double changed = info(0).branch_moment;
  // Both moments are set at once: the branch goes up to its own edit, and the default one is taken
  // up as of its last change. With 0 at the end the reconcile moment stays, with 1 further below
  // it becomes the ancestor moment.
  ASSERT_EQ(GX_branch_synchronize(handle_, &made, edited, changed, 0), 0);
  GX_BRANCHINFO branch = info(made.branch_id);
  EXPECT_EQ(branch.branch_moment, edited);
  EXPECT_EQ(branch.ancestor_moment, changed);
  EXPECT_EQ(branch.previous_ancestor_moment, made.ancestor_moment);
  EXPECT_EQ(branch.reconcile_moment, made.reconcile_moment);
  const Rows both = {{a, {3, 30}}, {b, {4, 40}}};
  EXPECT_EQ(read_branch(made.branch_id, changed, edited), both);
  ASSERT_EQ(GX_branch_synchronize(handle_, &branch, edited, changed, 1), 0);
  EXPECT_EQ(info(made.branch_id).reconcile_moment, changed);
  for (const double moment : {changed, 0.}) {
    EXPECT_EQ(GX_branch_set_validation_moment(handle_, &branch, moment), 0);
    EXPECT_EQ(info(made.branch_id).validation_moment, moment);
  }
  // By an old record the branch would go back.
  EXPECT_EQ(GX_branch_synchronize(handle_, &made, made.branch_moment, made.ancestor_moment, 0),
            GXE_INVALID_BRANCH_MOMENT);

  // The ancestor moment goes back, so b shows {2, 20} again, while the edit of a belongs to the
  // branch and stays.
  ASSERT_EQ(GX_branch_update_ancestor_moment(handle_, &branch, made.ancestor_moment), 0);
  branch = info(made.branch_id);
  EXPECT_EQ(branch.ancestor_moment, made.ancestor_moment);
  EXPECT_EQ(branch.previous_ancestor_moment, made.ancestor_moment);
  EXPECT_EQ(read_branch(made.branch_id), (Rows{{a, {3, 30}}, {b, {2, 20}}}));
  ASSERT_EQ(GX_branch_update_ancestor_moment(handle_, &branch, changed), 0);
  ASSERT_EQ(GX_branch_trim(handle_, &branch, now()), 0);
  // This worked before the trim. Now the branch has given up what it needs to show that earlier
  // state, so the same step back is refused.
  EXPECT_EQ(GX_branch_update_ancestor_moment(handle_, &branch, made.ancestor_moment),
            GXE_INVALID_BRANCH_MOMENT);
}

// A store has less digits of it than a date.
TEST_F(Branches, AMomentThatWasTakenUpCanBeGivenAgain) {
  give_branches();
  const int32_t id = make_branch(u"draft").branch_id;
  for (int i = 0; i < 20; ++i) {
    const double moment = now();
    GX_BRANCHINFO branch = info(id);
    ASSERT_EQ(GX_branch_change_moment(handle_, &branch, moment), 0);
    branch = info(id);
    // What is stored is a little less than what was given. Trimming, reconciling and deleting get
    // the given moment again, and a plain comparison would take it for one that lies ahead of the
    // branch.
    EXPECT_LT(branch.branch_moment, moment);
    EXPECT_EQ(GX_branch_trim(handle_, &branch, moment), 0);
    EXPECT_EQ(GX_branch_reconcile(handle_, &branch, moment), 0);
    branch = info(id);
    EXPECT_EQ(GX_branch_delete_forward_edits(handle_, &branch, moment), 0);
  }
}

// What is known of their edits is kept from one session to the next.
TEST_F(Branches, ShowTheirEditsToSessionsThatFollowEachOther) {
  const int32_t a = insert(0, {0, 10});
  give_branches();
  const int32_t branches[] = {make_branch(u"roads").branch_id, make_branch(u"rivers").branch_id};
  Parcel known[] = {{0, 10}, {0, 10}};
  for (int32_t i = 1; i <= 12; ++i) {
    SCOPED_TRACE(i);
    // Every third round works in the second branch, every fourth is undone, and every fifth gets
    // one more edit from another connection. In the end the first branch has 11, while the second
    // keeps 9, as round 12 was rolled back.
    const int which = i % 3 == 0;
    ASSERT_EQ(work_in(branches[which]), 0);
    const bool is_undone = i % 4 == 0;
    if (is_undone) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(update(0, a, {i, 20}), 0);
    if (is_undone)
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    else
      known[which] = {i, 20};
    if (i % 5 == 0) {
      as_other([&] {
        ASSERT_EQ(work_in(branches[which]), 0);
        EXPECT_EQ(update(0, a, {-i, 30}), 0);
      });
      known[which] = {-i, 30};
    }
    EXPECT_EQ(read(0), (Rows{{a, known[which]}}));
    // The branch that isn't worked in is read by the same stream, so what is remembered of one
    // must not be taken for the other.
    EXPECT_EQ(read_branch(branches[!which]), (Rows{{a, known[!which]}}));
  }
}

TEST_F(Branches, ReserveRowIdsForASession) {
  insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  int64_t first = 0, count = 0;
  const auto reserve = [&] {
    return GX_table_session_get_ids64(handle_, u"parcels", 0, u"s1", nullptr, branch.branch_id, 10,
                                      &first, &count);
  };
  // Ids are reserved for a user, and no session has named one so far.
  EXPECT_EQ(reserve(), GXE_NO_SESSION_USER);
  ASSERT_EQ(work_in(branch.branch_id, true, 0, u"ann"), 0);
  ASSERT_EQ(reserve(), 0);
  EXPECT_EQ(count, 10);
  // Nobody else gets them, in whatever branch.
  EXPECT_GE(insert(0, {2, 20}), first + count);
  as_other([&] { EXPECT_GE(insert(0, {3, 30}), first + count); });
  // The reservation is written down with its user, its first id and how many there are. It lasts
  // as long as the branch and goes when that is deleted.
  const std::string noted =
      "SELECT count(*) FROM MVL_Locks WHERE user_identity = 'ann' AND "
      "num_ids = 10 AND base_id_64 = " +
      std::to_string(first);
  EXPECT_EQ(number(noted), 1);
  EXPECT_EQ(std::ranges::count(tables(), "MVL_Locks"), 0);
  if (TestStore::is_sqlite()) {  // PostgreSQL takes none back
    int64_t next = 0, again = 0;
    // The trigger keeps the reservation from being written down. The ten ids must then be given
    // back as well, so the next one follows directly on the one taken before.
    ASSERT_EQ(run("CREATE TRIGGER no BEFORE INSERT ON MVL_Locks BEGIN SELECT RAISE(ABORT, 'no'); "
                  "END"),
              0);
    ASSERT_EQ(GX_table_get_ids64(handle_, "parcels", 1, &next, &count), 0);
    EXPECT_NE(reserve(), 0);
    ASSERT_EQ(GX_table_get_ids64(handle_, "parcels", 1, &again, &count), 0);
    EXPECT_EQ(again, next + 1);
  }
  ASSERT_EQ(work_in(0), 0);
  ASSERT_EQ(GX_branch_delete(handle_, &branch), 0);
  EXPECT_EQ(number(noted), 0);
}

// A trigger changes the row of which it hears, and the default branch knows what was there before.
TEST_F(Branches, RememberRowsThatTriggersChange) {
  KOB_ONLY_SQLITE("the order of its triggers");
  const int32_t a = insert(0, {1, 10});
  give_branches();
  // Both triggers add 100 to n. Their own update sets n and not the place, so it doesn't set off
  // the second trigger again.
  for (const std::string event : {"INSERT", "UPDATE OF place"})
    ASSERT_EQ(run(("CREATE TRIGGER \"after " + event + "\" AFTER " + event +
                   " ON parcels BEGIN UPDATE parcels SET n = NEW.n + 100 WHERE id = NEW.id; END")
                      .c_str()),
              0);
  std::vector<std::pair<double, Rows>> past;
  const auto remember = [&] {
    // The pauses keep the remembered moment some milliseconds away from the change before it and
    // the one behind it.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    past.push_back({now(), read(0)});
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  };
  remember();
  const int32_t b = insert(0, {2, 20});
  remember();
  EXPECT_EQ(update(0, b, {3, 30}), 0);
  EXPECT_EQ(update(0, a, {4, 40}), 0);
  remember();
  EXPECT_EQ(remove(0, b), 0);
  for (const auto& [moment, rows] : past) EXPECT_EQ(read_default(moment), rows);
  // The new row was inserted with 2 and has 102, which shows that the trigger has run and that the
  // history has the row as it was after it.
  EXPECT_EQ(past[1].second, (Rows{{a, {1, 10}}, {b, {102, 20}}}));
}

// Others have given the table a trigger that leaves rows out. What it can't take isn't posted.
TEST_F(Branches, KeepEditsThatTheTableDoesNotTake) {
  const int32_t a = insert(0, {1, 10}), b = insert(0, {2, 20});
  give_branches();
  const Rows before = read_default();
  const int32_t draft = make_branch(u"draft").branch_id;
  ASSERT_EQ(work_in(draft), 0);
  EXPECT_EQ(update(0, a, {3, 30}), 0);
  EXPECT_EQ(remove(0, b), 0);
  const Rows edited = {{a, {3, 30}}};
  // The record is read anew for each attempt, so a post is judged by the present state of the
  // branch.
  const auto post = [&] {
    const GX_BRANCHINFO branch = info(draft);
    return GX_table_post_branch(handle_, u"parcels", 0, &branch, now());
  };
  for (const char* event : {"INSERT", "DELETE"}) {
    SCOPED_TRACE(event);
    // The first trigger leaves out the new version of a with n = 3, the second the removal of b
    // with n = 2. Each time the other row could go through.
    leave_out(event, "parcels", *event == 'I' ? "NEW.n = 3" : "OLD.n = 2");
    EXPECT_EQ(post(), GXE_TABLE_NOT_VERSIONABLE);
    EXPECT_EQ(last_error().find("parcels: a trigger"), 0u) << last_error();
    // One row that is left out stops the whole post. Neither side may change, or the draft would
    // lose an edit that the table has not taken.
    EXPECT_EQ(read_default(), before);
    EXPECT_EQ(read_branch(draft), edited);
    leave_in("parcels");
  }
  EXPECT_EQ(post(), 0);
  EXPECT_EQ(read_default(), edited);
}

// To another program the table is one like any other, and the branches are rows with dates.
TEST_F(Branches, OtherProgramsReadTheDefaultBranch) {
  if (!TestStore::is_sqlite()) GTEST_SKIP();
  const int32_t a = insert(0, {1, 10});
  give_branches();
  const GX_BRANCHINFO branch = make_branch(u"draft");
  // The file is opened by plain SQLite, as any other program would do it, with nothing of the
  // library in between. This also proves that the table can be read without its functions.
  const auto ask = [&](const char* sql) {
    sqlite3* other = nullptr;
    std::string printed;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    // A lambda without captures can serve as the callback, so the text is handed in by the
    // pointer. Values are parted by a bar, null prints as nothing, and 0 tells SQLite to go on
    // with the next row.
    const auto print = [](void* to, int count, char** values, char**) {
      for (int i = 0; i < count; ++i)
        *static_cast<std::string*>(to) += std::string(i ? "|" : "") + (values[i] ? values[i] : "");
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(other, sql, print, &printed, nullptr), SQLITE_OK)
        << sqlite3_errmsg(other);
    sqlite3_close(other);
    return printed;
  };
  ASSERT_EQ(work_in(branch.branch_id), 0);
  EXPECT_EQ(update(0, a, {2, 20}), 0);
  EXPECT_EQ(ask("SELECT id, n FROM parcels"), "1|1");
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, &branch, now()), 0);
  EXPECT_EQ(ask("SELECT id, n FROM parcels"), "1|2");
  // SQLite's own datetime has to understand how the moment is stored. It reckons in UTC, as does
  // 'now', so a moment in local time would mostly fall outside the last hour.
  EXPECT_EQ(ask("SELECT name, datetime(branch_moment) BETWEEN datetime('now', '-1 hour') AND "
                "datetime('now') FROM kob_branches WHERE branch_id > 0"),
            "draft|1");
}

}  // namespace
