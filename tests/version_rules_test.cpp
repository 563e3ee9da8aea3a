// What is refused on a store with versions, so that nobody loses an edit or a version its state.
#include <set>

#include "tests/support/parcels.h"

namespace {

// The table parcels starts with four rows at state 0, and rows_ remembers them by the ids they
// got. Most tests call give_versions, make states with edit and then compare what read returns
// with rows_ or with a status.
class Rules : public kob::test::Parcels {
 protected:
  void SetUp() override {
    Parcels::SetUp();
    for (int32_t i = 1; i <= 4; ++i) rows_[insert(0, {i, 10.0 * i})] = {i, 10.0 * i};
  }
  // Reads the registration afresh, changes it and returns what the engine says to it. The reading
  // matters after a refusal, as registration_ then still holds the change that was not made.
  int32_t alter(void (*change)(GX_REGINFO*)) {
    EXPECT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
    change(registration_);
    return GX_registration_alter(handle_, registration_);
  }
  // A state below the parent that is closed at once, so that it can have children.
  int64_t closed(int64_t parent) {
    const int64_t id = edit(parent);
    EXPECT_EQ(GX_state_close64(handle_, id), 0);
    return id;
  }
  // Also leaves the version in version_, which some callers want more than the number.
  int64_t state_of(const char* version) {
    EXPECT_EQ(GX_version_get_info(handle_, version, version_), 0);
    return version_->state_id;
  }
  // What the whole store has locked, by any connection. A multiset, since two locks of one kind
  // must count as two.
  std::multiset<int32_t> kinds_of_locks() {
    GX_INSTANCE_LOCK* locks = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_connection_get_instance_layerlocks(handle_, &locks, &count), 0);
    std::multiset<int32_t> kinds;
    for (int32_t i = 0; i < count; ++i) kinds.insert(locks[i].lock_type);
    GX_instance_free_locks(locks, count);
    return kinds;
  }
  kob::test::Rows rows_;
};

TEST_F(Rules, States) {
  give_versions();
  const int64_t a = edit(0);
  // The plain call refuses an open parent; the helper edit below closes it first.
  EXPECT_EQ(GX_state_create64(handle_, state_, a, state_), GXE_PARENT_STATE_OPEN);
  const int64_t b = edit(a);  // closes its parent
  EXPECT_EQ(GX_state_close64(handle_, a), GXE_STATE_IS_CLOSED);
  EXPECT_EQ(GX_state_open64(handle_, a), GXE_STATE_HAS_CHILDREN);
  EXPECT_EQ(GX_state_delete64(handle_, a), GXE_STATE_HAS_CHILDREN);
  EXPECT_EQ(GX_state_close64(handle_, 99), GXE_STATE_NOT_FOUND);
  EXPECT_EQ(GX_state_close64(handle_, b), 0);
  // Without children and without a version a closed state may be opened again.
  EXPECT_EQ(GX_state_open64(handle_, b), 0);
  EXPECT_EQ(GX_state_close64(handle_, b), 0);
  make_version("work", b);
  EXPECT_EQ(GX_state_open64(handle_, b), GXE_STATE_USED_BY_VERSION);
  EXPECT_EQ(GX_state_delete64(handle_, b), GXE_STATE_USED_BY_VERSION);
  // A sibling of a, not a descendant, so the two are no range.
  const int64_t other = closed(0);
  EXPECT_EQ(GX_state_delete_range64(handle_, a, other), GXE_STATES_ON_OTHER_BRANCHES);
  // A closed state at the end of its branch that no version uses can go.
  EXPECT_EQ(GX_state_delete64(handle_, other), 0);
  EXPECT_EQ(GX_state_save_to_base64(handle_, 99, 0), GXE_STATE_NOT_FOUND);

  // What somebody else has made stays his.
  GX_CONNECTION* const second = new_connection();
  // It is open and belongs to the first connection, so the second can neither build on it nor
  // delete it.
  const int64_t mine = edit(0);
  EXPECT_EQ(GX_state_new_edit64(second, state_, mine, state_), GXE_STATE_IN_USE);
  EXPECT_EQ(GX_state_delete64(second, mine), GXE_STATE_IN_USE);
  EXPECT_EQ(GX_state_lock64(second, b), 0);
  // The version goes first, so that the lock is the one thing left that keeps b.
  EXPECT_EQ(GX_version_delete(handle_, "work"), 0);
  EXPECT_EQ(GX_state_delete64(handle_, b), GXE_STATE_IN_USE);
  EXPECT_EQ(GX_state_free_lock64(second, b), 0);
  // The lock was given back already, and there is no second one.
  EXPECT_EQ(GX_state_free_lock64(second, b), GXE_NO_LOCKS);
  EXPECT_EQ(GX_state_delete64(handle_, b), 0);
  GX_connection_free(second);

  GX_STATEINFO** list = nullptr;
  int32_t count = 0;
  // The text goes behind WHERE and may bring its own order. Of the states that are left, mine is
  // still open, and b and the sibling are deleted, so a and 0 remain.
  ASSERT_EQ(
      GX_state_get_info_list(handle_, "closing_time > 0 ORDER BY state_id DESC", &list, &count), 0);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(list[0]->state_id, a);
  EXPECT_EQ(list[1]->state_id, 0);
  GX_state_free_info_list(count, list);
}

TEST_F(Rules, Versions) {
  give_versions();
  const int64_t a = closed(0);
  // DEFAULT is found whatever owner is put before it.
  EXPECT_EQ(GX_version_get_info(handle_, "nobody.DEFAULT", version_), 0);
  EXPECT_EQ(version_->version_id, 1);
  EXPECT_EQ(GX_version_change_state64(handle_, version_, 99), GXE_STATE_NOT_FOUND);
  EXPECT_EQ(GX_version_delete(handle_, "DEFAULT"), GXE_NOT_ALLOWED);
  EXPECT_EQ(GX_version_rename(handle_, "DEFAULT", "first"), GXE_NOT_ALLOWED);
  make_version("work", a);
  // Names differ by more than capitals: WORK is taken while work is there.
  GX_versioninfo_set_name(version_, "WORK");
  // version_ is used again and still has the id of the last version, so it is cleared before a new
  // one is made.
  version_->version_id = 0;
  EXPECT_EQ(GX_version_create(handle_, version_, 0, version_), GXE_VERSION_EXISTS);
  // With 1 in place of 0 the same request succeeds under a name that is still free. That name is
  // read back to delete the version, and work has to be there afterwards.
  EXPECT_EQ(GX_version_create(handle_, version_, 1, version_), 0);
  char name[194];
  EXPECT_EQ(GX_versioninfo_get_name(version_, name), 0);
  EXPECT_EQ(GX_version_delete(handle_, name), 0) << name;
  EXPECT_EQ(GX_version_get_info(handle_, "work", version_), 0);
  GX_versioninfo_set_parent_name(version_, "work");
  GX_versioninfo_set_name(version_, "child");
  version_->version_id = 0;
  EXPECT_EQ(GX_version_create(handle_, version_, 0, version_), 0);
  EXPECT_EQ(GX_version_delete(handle_, "work"), GXE_VERSION_HAS_CHILDREN);
  // The child has this name already. A rename to a free one works even though the version has a
  // child.
  EXPECT_EQ(GX_version_rename(handle_, "work", "child"), GXE_VERSION_EXISTS);
  EXPECT_EQ(GX_version_rename(handle_, "work", "done"), 0);
  EXPECT_EQ(GX_version_get_info(handle_, "work", version_), GXE_VERSION_NOT_FOUND);

  GX_CONNECTION* const second = new_connection();
  // A shared lock still lets others change the description and the state, but not the name, and it
  // keeps out an exclusive lock. An exclusive lock stops each change tried below.
  EXPECT_EQ(GX_version_lock(second, "done", GX_VERSION_SHARED_LOCK), 0);
  EXPECT_EQ(GX_version_lock(handle_, "done", GX_VERSION_EXCLUSIVE_LOCK), GXE_LOCK_CONFLICT);
  // Loads the version under its new name, as the last question found nothing.
  EXPECT_EQ(GX_version_get_info(handle_, "done", version_), 0);
  GX_versioninfo_set_description(version_, "all done");
  EXPECT_EQ(GX_version_alter(handle_, version_), 0);
  EXPECT_EQ(GX_version_rename(handle_, "done", "x"), GXE_VERSION_IN_USE);
  EXPECT_EQ(GX_version_free_lock(second, "done"), 0);
  EXPECT_EQ(GX_version_lock(second, "done", GX_VERSION_EXCLUSIVE_LOCK), 0);
  EXPECT_EQ(GX_version_alter(handle_, version_), GXE_VERSION_IN_USE);
  EXPECT_EQ(GX_version_change_state64(handle_, version_, 0), GXE_VERSION_IN_USE);
  GX_connection_free(second);
  // The lock ended with the connection that held it.
  EXPECT_EQ(GX_version_change_state64(handle_, version_, 0), 0);
}

// A colleague leaves, and another one goes on with his versions.
TEST_F(Rules, VersionsGetOtherOwners) {
  give_versions();
  // The owner is set before the version is made, at state 0.
  const auto own = [&](const char* name, const char* owner) {
    GX_versioninfo_set_owner(version_, owner);
    make_version(name, 0);
  };
  char name[194];
  own("work", "rita");
  // The same name may be used once by each owner. This leaves bert's version in version_.
  own("work", "bert");
  GX_versioninfo_set_owner(version_, "rita");
  // Rita has a version of this name, so bert's cannot become hers.
  EXPECT_EQ(GX_version_alter(handle_, version_), GXE_VERSION_EXISTS);
  GX_versioninfo_set_owner(version_, "olga");
  GX_versioninfo_set_description(version_, "hers now");
  GX_CONNECTION* const reader = new_connection();
  // A change of owner changes the full name, so a reader's shared lock stops it, as it stops a
  // rename.
  EXPECT_EQ(GX_version_lock(reader, "bert.work", GX_VERSION_SHARED_LOCK), 0);
  EXPECT_EQ(GX_version_alter(handle_, version_), GXE_VERSION_IN_USE);
  GX_connection_free(reader);
  EXPECT_EQ(GX_version_alter(handle_, version_), 0);
  // The old full name is free, and the version has moved with its new description.
  EXPECT_EQ(GX_version_get_info(handle_, "bert.work", version_), GXE_VERSION_NOT_FOUND);
  ASSERT_EQ(GX_version_get_info(handle_, "olga.work", version_), 0);
  EXPECT_EQ(GX_versioninfo_get_name(version_, name), 0);
  EXPECT_STREQ(name, "olga.work");
  EXPECT_EQ(GX_versioninfo_get_description(version_, name), 0);
  EXPECT_STREQ(name, "hers now");

  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  // An alteration that changes nothing is fine for DEFAULT; another owner is not.
  EXPECT_EQ(GX_version_alter(handle_, version_), 0);
  GX_versioninfo_set_owner(version_, "olga");
  EXPECT_EQ(GX_version_alter(handle_, version_), GXE_NOT_ALLOWED);
}

// What a record says of a version finds it again.
TEST_F(Rules, NamesOfVersions) {
  char name[3 * 194], parent[3 * 194];
  // A plain name, one with a dot inside quotes, one with an apostrophe, blanks and a character of
  // four bytes, and one with a quote in the middle.
  for (const char* given : {"work", "\"a.b\"", "Ann's \xF0\x9F\x98\x80 plan", "with\"quote"}) {
    ASSERT_EQ(GX_versioninfo_set_name(version_, given), 0);
    ASSERT_EQ(GX_versioninfo_set_parent_name(version_, "DEFAULT"), 0);
    version_->version_id = 0;
    version_->state_id = 0;
    ASSERT_EQ(GX_version_create(handle_, version_, 0, version_), 0) << given;
    const int32_t id = version_->version_id;
    // The name comes back in the form that the other calls take, with its owner and quotes where
    // needed, and must lead to the same id.
    EXPECT_EQ(GX_versioninfo_get_name(version_, name), 0);
    EXPECT_EQ(GX_version_get_info(handle_, name, version_), 0) << name;
    EXPECT_EQ(version_->version_id, id) << name;
    EXPECT_EQ(GX_versioninfo_get_parent_name(version_, parent), 0);
    // The parent was given without an owner and is returned with it.
    EXPECT_STREQ(parent, "kob.DEFAULT");
    // Within quotes the dot is a part of the name and does not part the owner from it.
    EXPECT_EQ(GX_version_rename(handle_, name, "\"x.y\""), 0);
    EXPECT_EQ(GX_version_get_info_by_id(handle_, id, version_), 0);
    EXPECT_EQ(GX_versioninfo_get_name(version_, name), 0);
    // Frees "x.y" for the next round, which renames to it again.
    EXPECT_EQ(GX_version_delete(handle_, name), 0) << name;
  }
}

// Which tables can have versions, and what they can't do then.
TEST_F(Rules, Tables) {
  // Asks for versions. It is tried against one obstacle after another, and each is removed before
  // the next comes, so that every status has one cause.
  const auto give = [&] { return alter([](auto* r) { GX_reginfo_set_multiversion(r, 1); }); };
  EXPECT_EQ(run("CREATE UNIQUE INDEX one ON parcels (n)"), 0);
  EXPECT_EQ(give(), GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
  // The message has to tell the user why the index is in the way, not just that it is.
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
  EXPECT_NE(std::string(error.err_msg1).find("not allowed by one"), std::string::npos);
  EXPECT_EQ(run("DROP INDEX one"), 0);
  const bool is_sqlite = kob::test::TestStore::is_sqlite();
  // SQLite wants a body in the trigger, PostgreSQL a function, for which one of its own is taken.
  EXPECT_EQ(run(is_sqlite ? "CREATE TRIGGER mine AFTER INSERT ON parcels BEGIN SELECT 1; END"
                          : "CREATE TRIGGER mine AFTER INSERT ON parcels EXECUTE FUNCTION "
                            "suppress_redundant_updates_trigger()"),
            0);
  EXPECT_EQ(give(), GXE_TABLE_NOT_VERSIONABLE);
  EXPECT_EQ(run(is_sqlite ? "DROP TRIGGER mine" : "DROP TRIGGER mine ON parcels"), 0);
  const auto load_only = [&] { return alter([](auto* r) { GX_reginfo_set_load_mode(r, 1); }); };
  EXPECT_EQ(load_only(), 0);
  EXPECT_EQ(give(), GXE_LOAD_ONLY_CONFLICT);
  EXPECT_EQ(alter([](auto* r) { GX_reginfo_set_load_mode(r, 0); }), 0);
  EXPECT_EQ(give(), 0);
  // The two exclude each other in whichever order they are asked for.
  EXPECT_EQ(load_only(), GXE_LOAD_ONLY_CONFLICT);
  EXPECT_EQ(GX_table_create_mv_view(handle_, "parcels", "now"), 0);
  // A table has one such view, so a free name does not help.
  EXPECT_EQ(GX_table_create_mv_view(handle_, "parcels", "again"), GXE_VIEW_EXISTS);
  EXPECT_EQ(GX_table_delete_mv_view(handle_, "parcels"), 0);

  const int64_t a = edit(0);
  // From here on a state holds a row that is not in the table itself. The calls below that would
  // lose it are refused.
  EXPECT_GT(insert(a, {5, 50}), 0);
  // At state 0 there is nowhere to write once the table has versions; the same goes for plain SQL
  // without a state.
  EXPECT_EQ(insert(0, {5, 50}), GXE_STREAM_HAS_NO_STATE);
  EXPECT_EQ(run("DELETE FROM parcels"), GXE_STREAM_HAS_NO_STATE);
  EXPECT_EQ(alter([](auto* r) { GX_reginfo_set_multiversion(r, 0); }), GXE_DELTA_TABLES_NOT_EMPTY);
  EXPECT_EQ(GX_registration_delete(handle_, "parcels"), GXE_DELTA_TABLES_NOT_EMPTY);
  EXPECT_EQ(GX_table_truncate(handle_, "parcels"), GXE_DELTA_TABLES_NOT_EMPTY);
  EXPECT_EQ(GX_layer_delete(handle_, "parcels", "place"), GXE_NOT_ON_MULTIVERSION);
  EXPECT_EQ(GX_table_drop_column(handle_, "parcels", "n"), GXE_NOT_ON_MULTIVERSION);
  // Starts as 1, so the 0 must have been written by the call.
  int32_t is_empty = 1;
  EXPECT_EQ(GX_table_is_empty(handle_, u"parcels", &is_empty), 0);
  EXPECT_EQ(is_empty, 0);

  // New columns are there at every state.
  GX_COLUMN_DEF_A column{};
  // Four letters and the zero at the end.
  std::copy_n("note", 5, column.column_name);
  column.kob_type = GX_STRING_TYPE;
  column.size = 20;
  column.nulls_allowed = 1;
  EXPECT_EQ(GX_table_add_column(handle_, "parcels", &column), 0);
  // One column came through the API, this one comes through SQL and is renamed too. Both have to
  // reach the table with the changes.
  EXPECT_EQ(run("ALTER TABLE parcels ADD COLUMN more TEXT"), 0);
  EXPECT_EQ(run("ALTER TABLE parcels RENAME COLUMN more TO most"), 0);
  EXPECT_GT(insert(a, {6, 60}), 0);
  // Each column is written at state a by name, which fails if the changes lack it.
  for (const char* name : {"note", "most"}) {
    const char* columns[] = {name};
    EXPECT_EQ(see(a), 0);
    EXPECT_EQ(GX_stream_update_table(stream_, "parcels", 1, columns, "n = 6"), 0) << name;
    EXPECT_EQ(GX_stream_set_string(stream_, 1, "x"), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
  }
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  // The four rows of the start and the two inserted at a. State 0 still shows just the four.
  EXPECT_EQ(read(a).size(), 6u);
  EXPECT_EQ(read(0), rows_);

  // The version becomes the table.
  ASSERT_EQ(GX_state_close64(handle_, a), 0);
  // Called to load DEFAULT into version_ for the next line; the number is not used.
  state_of("DEFAULT");
  ASSERT_EQ(GX_version_change_state64(handle_, version_, a), 0);
  EXPECT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
  // The rows that DEFAULT sees at state a are written into the table, and its versions end. So
  // state 0 has six rows afterwards, and an insert without a state works again.
  EXPECT_EQ(GX_registration_make_single_version(handle_, "DEFAULT", "parcels"), 0);
  EXPECT_EQ(read(0).size(), 6u);
  EXPECT_GT(insert(0, {7, 70}), 0);
  EXPECT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
  EXPECT_EQ(GX_reginfo_is_multiversion(registration_), 0);
  EXPECT_EQ(check_indexes(false), 0);
}

TEST_F(Rules, RowsOfAnotherState) {
  const int64_t ids[] = {rows_.begin()->first};
  // copy takes rows from the other state that the stream was given; restore brings them back as
  // they were before the edits of its own state.
  const auto copy = [&] { return GX_stream_copy_state_rows64(stream_, "parcels", ids, 1); };
  const auto restore = [&] { return GX_stream_restore_rows64(stream_, "parcels", ids, 1); };
  EXPECT_EQ(copy(), GXE_TABLE_NOT_MULTIVERSION);
  give_versions();
  EXPECT_EQ(copy(), GXE_STREAM_HAS_NO_STATE);
  // Two siblings: the first changes the row and the second deletes it.
  const int64_t here = edit(0), there = edit(0);
  EXPECT_EQ(update(here, ids[0], {7, 70}), 0);
  EXPECT_EQ(remove(there, ids[0]), 0);
  EXPECT_EQ(see(here), 0);
  // The stream has a state but no other one to copy from.
  EXPECT_EQ(copy(), GXE_INVALID_PARAMETER);
  for (const int32_t type : {7, 11})
    EXPECT_EQ(see(here, there, type), GXE_DBMS_UNSUPPORTED) << type;
  EXPECT_EQ(see(0, 7, 3), GXE_STATE_NOT_FOUND);
  // Just the one row was changed here and deleted there.
  EXPECT_EQ(read(here, -1, there, 4).size(), 1u);
  EXPECT_EQ(see(here, there, 3), 0);
  EXPECT_EQ(copy(), 0);
  // What is copied is that the row is gone, so three of the four are left.
  EXPECT_EQ(read(here).size(), 3u);
  // One that was never there stops them all.
  const int64_t none[] = {rows_.rbegin()->first, 999};
  EXPECT_EQ(see(here, there, 3), 0);
  EXPECT_EQ(GX_stream_copy_state_rows64(stream_, "parcels", none, 2), GXE_ROW_NOT_FOUND);
  EXPECT_EQ(GX_stream_restore_rows_from_lineage_by_rowid64(stream_, "parcels", none, 2),
            GXE_ROW_NOT_FOUND);
  // This one and the delete by ids pass over an unknown id without an error.
  EXPECT_EQ(GX_stream_restore_rows64(stream_, "parcels", none, 2), 0);
  EXPECT_EQ(GX_stream_delete_by_id_list64(stream_, "parcels", none + 1, 1), 0);
  EXPECT_EQ(see(here), 0);
  EXPECT_EQ(restore(), 0);
  // The update and the copied deletion are both undone, so the state looks like its parent again.
  EXPECT_EQ(read(here), rows_);
  EXPECT_EQ(update(here, ids[0], {8, 80}), 0);
  ASSERT_EQ(GX_state_close64(handle_, here), 0);
  EXPECT_EQ(see(here), 0);
  EXPECT_EQ(restore(), GXE_STATE_IS_CLOSED);
  // The refused call has not touched the row, which keeps the last update.
  EXPECT_EQ(read(here).at(ids[0]).n, 8);
}

// Whatever else is done to a table, its changes go along.
TEST_F(Rules, TablesWithIndexesAndOtherNames) {
  give_versions();
  const int64_t a = edit(0);
  // The row lies among the changes before the indexes are made, so these have to cover rows that
  // are there already.
  ASSERT_GT(insert(a, {5, 50}), 0);
  EXPECT_EQ(GX_table_create_index(handle_, "parcels", "n", 0, 1, "by_n", nullptr), 0);
  EXPECT_EQ(run("CREATE INDEX mine ON parcels (n, id)"), 0);
  EXPECT_EQ(GX_table_create_mv_view(handle_, "parcels", "now"), 0);
  // A name with a quote in it, which must be doubled wherever it goes into SQL. The view was made
  // under the old name and is read again at the end.
  EXPECT_EQ(GX_table_rename(handle_, "parcels", "lo\"ts"), 0);
  EXPECT_EQ(see(a), 0);
  EXPECT_EQ(GX_stream_delete_row(stream_, "lo\"ts", rows_.begin()->first), 0);
  // A sub-select sees the state as well.
  std::string table = "lo\"ts", where = "id IN (SELECT id FROM \"lo\"\"ts\" WHERE n = 5)";
  const char* columns[] = {"id"};
  char* tables[] = {table.data()};
  // The struct takes pointers to writable text, so the strings stay in variables that outlive the
  // query.
  GX_SQL_CONSTRUCT_A construct{1, tables, where.data()};
  EXPECT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  // The row with n = 5 exists only at state a. It is found if the inner SELECT looks at that state
  // too.
  EXPECT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(GX_table_rename(handle_, "lo\"ts", "parcels"), 0);
  // Four rows, one more inserted and one deleted under the other name.
  EXPECT_EQ(read(a).size(), 4u);
  EXPECT_EQ(run("SELECT * FROM now"), 0);
  EXPECT_EQ(GX_table_delete_index(handle_, "parcels", "by_n"), 0);
  ASSERT_EQ(GX_state_close64(handle_, a), 0);
  // Here the changes go together with the table, while truncating it is refused as long as there
  // are some. The view and the table of changes must be gone as well.
  EXPECT_EQ(GX_table_delete(handle_, "parcels"), 0);
  EXPECT_EQ(run("SELECT 1 FROM now"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(run("SELECT 1 FROM kob_v1"), GXE_TABLE_NOT_FOUND);
  // State a still exists but its table does not, and tidying the states has to cope with that.
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
}

TEST_F(Rules, ALoadThatIsTakenBack) {
  give_versions();
  const int64_t a = edit(0);
  // The load, its rows and a new state all lie in one transaction, which is then rolled back.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  static const char* kColumns[] = {"n", "place"};
  ASSERT_EQ(see(a), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "parcels", 2, kColumns), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
  for (int32_t i = 0; i < 5000; ++i) ASSERT_EQ(set_values({i, i % 100 + 0.0}), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // The places run from 0 to 99 fifty times over, so the half from 50 on is 2500 rows. The rows of
  // the start end at 40 and do not count.
  EXPECT_EQ(read(a, 50).size(), 2500u);
  // This closes a as well, and the rollback has to open it again, or the insert below would be
  // refused.
  const int64_t made = edit(a);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(see(made), GXE_STATE_NOT_FOUND);
  EXPECT_EQ(read(a), rows_);
  EXPECT_GT(insert(a, {9, 90}), 0);
  // Just the row at 90. Any left from the load would be found here too.
  EXPECT_EQ(read(a, 85).size(), 1u);
  EXPECT_EQ(check_indexes(), 0);
}

TEST_F(Rules, Objects) {
  GX_CONNECTION* const second = new_connection();
  GX_OBJECTLOCKINFO *object = nullptr, **list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_objectlockinfo_create(&object), 0);
  // The application, the type and the id together say which object is meant; both connections use
  // the same three.
  GX_objectlockinfo_set_application_id(object, 1);
  GX_objectlockinfo_set_object_type(object, 4);
  GX_objectlockinfo_set_object_id(object, 77);
  EXPECT_EQ(GX_objectlock_lock(handle_, object, GX_OBJECTLOCK_EXCLUSIVE_LOCK), 0);
  EXPECT_EQ(GX_objectlock_lock(second, object, GX_OBJECTLOCK_SHARED_LOCK), GXE_LOCK_CONFLICT);
  // Nobody can free the lock of another connection; for this one there is none.
  EXPECT_EQ(GX_objectlock_free_lock(second, object), GXE_NO_LOCKS);
  // The list shows what others hold, too.
  ASSERT_EQ(GX_objectlock_get_list(second, object, &list, &count), 0);
  EXPECT_EQ(count, 1);
  GX_objectlock_free_list(count, list);
  EXPECT_EQ(GX_objectlock_free_lock(handle_, object), 0);
  EXPECT_EQ(GX_objectlock_lock(second, object, GX_OBJECTLOCK_SHARED_LOCK), 0);
  // Shared locks of two connections go together.
  EXPECT_EQ(GX_objectlock_lock(handle_, object, GX_OBJECTLOCK_SHARED_LOCK), 0);
  GX_objectlockinfo_free(object);
  GX_connection_free(second);
}

TEST_F(Rules, Areas) {
  GX_CONNECTION* const second = new_connection();
  // Locks a square ten wide that begins at x. Mode 1 is for reading, 2 for writing.
  const auto lock = [](GX_CONNECTION* c, int32_t mode, double x) {
    const GX_ENVELOPE area{x, 0, x + 10, 10};
    return GX_layer_lock_area(c, "parcels", "place", mode, &area);
  };
  EXPECT_EQ(lock(handle_, 2, 0), 0);
  // 5 to 15 overlaps 0 to 10, and a reader is kept out as well. 20 to 30 lies apart, so two
  // writers can work side by side.
  EXPECT_EQ(lock(second, 1, 5), GXE_LOCK_CONFLICT);
  EXPECT_EQ(lock(second, 2, 20), 0);
  EXPECT_EQ(lock(handle_, 1, 25), GXE_LOCK_CONFLICT);
  // The two refused requests have left nothing behind.
  EXPECT_EQ(kinds_of_locks(),
            (std::multiset<int32_t>{GX_INSTANCE_AREA_WRITE_LOCK, GX_INSTANCE_AREA_WRITE_LOCK}));
  EXPECT_EQ(GX_layer_free_lock(handle_, "parcels", "place"), 0);
  EXPECT_EQ(GX_layer_free_lock(handle_, "parcels", "place"), GXE_NO_LOCKS);
  GX_connection_free(second);
  // The same area was refused before. It is free now because the connection that held 20 to 30 is
  // gone.
  EXPECT_EQ(lock(handle_, 1, 25), 0);
  EXPECT_EQ(kinds_of_locks(), std::multiset<int32_t>{GX_INSTANCE_AREA_READ_LOCK});
  for (const auto& [mode, kind] :
       {std::pair{1, GX_INSTANCE_LAYER_READ_LOCK}, std::pair{2, GX_INSTANCE_LAYER_WRITE_LOCK}}) {
    // A lock on the layer takes the place of the one that this connection had: first of the area
    // lock, then the write lock of the read lock. So there is one lock each time.
    EXPECT_EQ(GX_layer_lock(handle_, "parcels", "place", mode), 0);
    EXPECT_EQ(kinds_of_locks(), std::multiset<int32_t>{kind});
  }
}

}  // namespace
