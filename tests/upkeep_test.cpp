// What administrators and set-up tools ask of a store: within somebody's transaction, which goes
// on.
#include <cstring>

#include "tests/support/store.h"

namespace {

// The table has ids that the database gives out and is not registered with the engine, so calls
// that need versions or branches have to refuse it. The tests that need a second program open
// another connection to the same store.
class Upkeep : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE city (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT)"), 0);
  }
  // What SQLite has no use for.
  static int32_t only_in_postgresql(int32_t status) {
    // Gives the status to expect: the given one on SQLite, success on PostgreSQL.
    return kob::test::TestStore::is_sqlite() ? status : GXE_SUCCESS;
  }
  // Only compare the numbers with each other or with 0. The name is copied without a check of its
  // length, so it has to fit the field.
  uint32_t count_changes(const char* table) {
    GX_MVLTABLE_TIMESTAMP_A count{};
    std::strcpy(count.table_name, table);
    EXPECT_EQ(GX_mvltable_get_timestamp(handle_, &count), 0);
    return count.last_modified_count;
  }
};

// Frees the text at the end of the test, also when an ASSERT leaves it early. Pass the address of
// text to a call that may write a message.
struct Message {
  ~Message() { GX_connection_free_infoMessage(text); }
  WChar* text = nullptr;
};

// The inserted row is the witness. A call that rolled back would lose it, and the commit at the
// end has to find the transaction still open. A new call of this kind belongs between the insert
// and the commit.
TEST_F(Upkeep, NoQuestionEndsTheTransactionOfWhoeverAsks) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("INSERT INTO city (name) VALUES ('Ulm')"), 0);
  GX_BRANCHINFO* branch = nullptr;
  ASSERT_EQ(GX_branchinfo_create(&branch), 0);
  ASSERT_EQ(GX_branchinfo_set_name(branch, u"b"), 0);
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &stream), 0);
  const double moment = 45000, buffer = 1;
  // 7 is not a result that is expected, so a first call that leaves the answer alone is noticed.
  int32_t answer = 7, count = 0;
  WChar** list = nullptr;
  Message message;

  EXPECT_EQ(GX_connection_has_setup_privilegesW(handle_, GX_SETUP_CREATE, &answer, &message.text),
            0);
  EXPECT_EQ(answer, 1);
  EXPECT_EQ(GX_connection_check_setup_configurationW(handle_, GX_SETUP_CREATE, &answer, nullptr),
            only_in_postgresql(GXE_NOT_IMPLEMENTED));
  EXPECT_EQ(GX_connection_can_upgrade_instanceW(handle_, &answer, nullptr),
            only_in_postgresql(GXE_NOT_IMPLEMENTED));
  EXPECT_EQ(
      GX_connection_check_user_schema_configurationW(handle_, GX_SETUP_UPGRADE, &answer, nullptr),
      0);
  EXPECT_EQ(answer, 0);
  EXPECT_EQ(GX_connection_is_instance_upgradable(handle_, &answer), 0);
  EXPECT_EQ(answer, 0);
  EXPECT_EQ(GX_connection_is_mvl_util_upgradable(handle_, &answer), 0);
  EXPECT_EQ(answer, 0);
  EXPECT_EQ(GX_mvl_util_functions_create(handle_), 0);
  EXPECT_EQ(GX_connection_is_storage_type_installedW(handle_, "geometry", &answer),
            only_in_postgresql(GXE_DBMS_UNSUPPORTED));
  EXPECT_EQ(GX_connection_is_instance_xml_enabledW(handle_, &answer, &message.text), 0);
  EXPECT_NE(answer, 0);
  EXPECT_EQ(GX_connection_enable_snapshot(handle_, &message.text), 0);
  EXPECT_EQ(GX_connection_set_inline_cad(handle_, 1), 0);
  // None of the calls that were given this address may leave a message, as they all succeed.
  EXPECT_EQ(message.text, nullptr);

  // This works because a transaction is open; the next test shows the refusal without one.
  EXPECT_EQ(GX_table_lock_wait(handle_, "city", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK, "id = 1", 5), 0);
  // The refusal is the same with a moment and without one.
  EXPECT_EQ(GX_table_nva_truncate(handle_, u"city", &moment), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_table_nva_truncate(handle_, u"city", nullptr), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_table_reset_rowid_sequence(handle_, u"city"), 0);
  EXPECT_EQ(GX_table_set_column_default_value(handle_, u"city", u"name", u"'x'"),
            only_in_postgresql(GXE_NOT_IMPLEMENTED));
  EXPECT_EQ(GX_stream_set_cursor_type(stream, 3), 0);
  EXPECT_EQ(GX_stream_set_schema_edit_mode(stream, 1), 0);
  EXPECT_EQ(GX_stream_set_sync_deletes(stream, 1), 0);

  // The branch itself is well formed. It is the table that has no branches, and that is what the
  // status must say.
  EXPECT_EQ(GX_branch_delete_modified_data(handle_, branch, u"city", 1), GXE_TABLE_NOT_MULTIBRANCH);
  EXPECT_EQ(GX_table_truncate_branch_auto_commit(handle_, u"city", branch, moment, moment),
            GXE_TABLE_NOT_MULTIBRANCH);
  EXPECT_EQ(GX_verify_exists_branch_delete_modified(handle_), 0);
  EXPECT_EQ(GX_mvl_get_replica_ids_for_replica_version(handle_, 0, u"v", &count, &list),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_utility_network_create_dirty_areas_trigger(handle_, u"city", 1, 1, &buffer),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_utility_network_create_dirty_areas_trigger(handle_, u"city", 1, 1, nullptr),
            GXE_DBMS_UNSUPPORTED);

  EXPECT_EQ(GX_stream_free(stream), 0);
  GX_branchinfo_free(branch);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  // One row: the insert was neither lost nor made twice.
  EXPECT_EQ(number("SELECT count(*) FROM city"), 1);
}

// No transaction is open here, so the statuses also show what is looked at first: a missing table,
// an unknown mode and a negative wait are each reported before the missing transaction.
TEST_F(Upkeep, ALockThatCantLastIsNone) {
  EXPECT_EQ(GX_table_lock_wait(handle_, "city", GX_TABLE_SHARED_SCHEMA_LOCK, nullptr, 0),
            GXE_NEEDS_TRANSACTION);
  EXPECT_EQ(GX_table_lock_wait(handle_, "town", GX_TABLE_SHARED_SCHEMA_LOCK, nullptr, 0),
            GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_lock_wait(handle_, "city", 3, nullptr, 0), GXE_INVALID_LOCK_MODE);
  EXPECT_EQ(GX_table_lock_wait(handle_, "city", 1, nullptr, -1), GXE_INVALID_PARAMETER);
}

// In PostgreSQL others go on with their work, but for the table.
TEST_F(Upkeep, ALockKeepsOthersFromEditingTheTable) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "who writes has the whole file";
  ASSERT_EQ(run("INSERT INTO city (name) VALUES ('Ulm')"), 0);
  GX_CONNECTION* const other = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(other, &stream), 0);
  // Runs one statement for the other connection and returns the first status that is not 0. The
  // stream is closed in either case, so that it can take the next statement.
  const auto do_at_once = [&](const char* sql) {
    int32_t status = GX_stream_prepare_sql(stream, sql);
    if (!status) status = GX_stream_execute(stream);
    GX_stream_close(stream, 1);
    return status;
  };
  // PostgreSQL counts this in milliseconds. Without a limit a DELETE that meets the lock would
  // wait for a commit that comes later in this same thread, and the test would hang.
  ASSERT_EQ(do_at_once("SET lock_timeout = 50"), 0);
  constexpr int32_t kShared = GX_TABLE_SHARED_SCHEMA_LOCK,
                    kExclusive = GX_TABLE_EXCLUSIVE_SCHEMA_LOCK;
  // mine is the lock that the first connection holds; the others are what the second one gets for
  // an edit, a shared and an exclusive lock. A shared lock lets edits and other shared locks
  // through, an exclusive one none of the three.
  constexpr struct {
    int32_t mine, edit, shared, exclusive;
  } kCases[] = {{kShared, 0, 0, GXE_LOCK_CONFLICT},
                {kExclusive, GXE_LOCK_CONFLICT, GXE_LOCK_CONFLICT, GXE_LOCK_CONFLICT}};
  // The changes of a table with versions lie beside it.
  for (const bool has_versions : {false, true}) {
    // The plain table comes first, and the same table then gets versions for the second pass.
    if (has_versions) ASSERT_EQ(register_table(handle_, "city", "id", GX_ROWID_ENGINE, true), 0);
    for (const auto& [mine, edit, shared, exclusive] : kCases) {
      SCOPED_TRACE(testing::Message() << has_versions << " " << mine);
      ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      ASSERT_EQ(GX_table_lock_wait(handle_, "city", mine, nullptr, 1), 0);
      // Reading goes on even under the exclusive lock.
      EXPECT_EQ(do_at_once("SELECT name FROM city"), 0);
      // The name of the table with the changes is looked up, and the pattern has to match just
      // one, as the answer goes straight into the DELETE.
      const std::string changed =
          has_versions ? store_.psql("SELECT relname FROM pg_class WHERE relname ~ '^kob_v[0-9]+$'")
                       : "city";
      // Where this is allowed it empties the table, which does no harm, as the rest asks for locks
      // and not for rows.
      EXPECT_EQ(do_at_once(("DELETE FROM " + changed).c_str()), edit);
      // The DELETE before ran by itself, but a lock needs a transaction to last in.
      ASSERT_EQ(GX_connection_start_transaction(other), 0);
      EXPECT_EQ(GX_table_lock_wait(other, "city", kShared, nullptr, 0), shared);
      EXPECT_EQ(GX_table_lock_wait(other, "city", kExclusive, nullptr, 1), exclusive);
      ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
      // The commit has released the first lock, so the exclusive one is granted without waiting.
      // The rollback after it frees the table for the next case.
      EXPECT_EQ(GX_table_lock_wait(other, "city", kExclusive, nullptr, 0), 0);
      ASSERT_EQ(GX_connection_rollback_transaction(other), 0);
      // The next DELETE depends on this limit again.
      ASSERT_EQ(do_at_once("SET lock_timeout = 50"), 0);
    }
  }
  GX_stream_free(stream);
  GX_connection_free(other);
}

// Another program has given a row an id by itself.
TEST_F(Upkeep, NewRowsComeBehindAllOthers) {
  int64_t reserved = 0, count = 0;
  ASSERT_EQ(run("INSERT INTO city VALUES (1, 'Ulm')"), 0);
  // An UPDATE does not move the counter of SQLite, so the next id would still be 2.
  ASSERT_EQ(run("UPDATE city SET id = 500"), 0);
  ASSERT_EQ(GX_table_reset_rowid_sequence(handle_, u"CITY"), 0);
  // The counter has followed the greatest id, although the call wrote the name in capitals.
  if (kob::test::TestStore::is_sqlite())
    EXPECT_EQ(number("SELECT seq FROM sqlite_sequence WHERE name = 'city'"), 500);
  // Takes 501 to 600, which no row has yet.
  ASSERT_EQ(GX_table_get_ids64(handle_, "city", 100, &reserved, &count), 0);
  // The greatest id in the table is still 500. A reset that looked at the rows alone would go
  // back, and Bonn would get 501.
  ASSERT_EQ(GX_table_reset_rowid_sequence(handle_, u"city"), 0);  // must not give them out again
  ASSERT_EQ(run("INSERT INTO city (name) VALUES ('Bonn')"), 0);
  // 500 in the table, 100 reserved, and the next one.
  EXPECT_EQ(number("SELECT max(id) FROM city"), 601);
  EXPECT_EQ(GX_table_reset_rowid_sequence(handle_, u"town"), GXE_TABLE_NOT_FOUND);
}

// A program keeps its list of layers as long as the number stands still.
TEST_F(Upkeep, ChangesOfTheEnginesTablesAreSeenFromElsewhere) {
  EXPECT_EQ(count_changes("kob_layers"), 0u);  // there is no such table yet
  GX_CONNECTION* other = new_connection();
  // Writes through the second connection, while count_changes asks through the first.
  const auto comment = [&](const WChar* text) {
    EXPECT_EQ(GX_table_set_comment(other, u"city", text), 0);
  };
  comment(u"a");
  const uint32_t first = count_changes("KOB_COMMENTS"), layers = count_changes("kob_layers");
  EXPECT_GT(first, 0u);
  // Asking does not move the number, and capitals in the name make no difference.
  EXPECT_EQ(count_changes("kob_comments"), first);
  comment(u"b");
  EXPECT_NE(count_changes("kob_comments"), first);
  // Each table has its own number: a comment does not make programs read the layers again.
  EXPECT_EQ(count_changes("kob_layers"), layers);

  // What is rolled back has changed nothing.
  const uint32_t before = count_changes("kob_comments");
  ASSERT_EQ(GX_connection_start_transaction(other), 0);
  comment(u"c");
  ASSERT_EQ(GX_connection_rollback_transaction(other), 0);
  // The number has to return to its old value as well, or programs would reload for nothing.
  EXPECT_EQ(count_changes("kob_comments"), before);
  GX_connection_free(other);

  GX_MVLTABLE_TIMESTAMP_A* all = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_mvltable_get_timestamp_list(handle_, &all, &count), 0);
  bool is_listed = false;
  // The list must give the same number for the table as the single question did.
  for (int32_t i = 0; i < count; ++i)
    is_listed |=
        !std::strcmp(all[i].table_name, "kob_comments") && all[i].last_modified_count == before;
  EXPECT_TRUE(is_listed);
  GX_mvltable_free_timestamp_list(all);

  // The table city exists but is none of the engine's, and that is an error. An engine's table
  // that is not there yet counts as 0 instead.
  GX_MVLTABLE_TIMESTAMP own{u"city", 7};
  EXPECT_EQ(GX_mvltable_get_timestampW(handle_, &own), GXE_TABLE_NOT_FOUND);
}

}  // namespace
