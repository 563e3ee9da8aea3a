// Whoever may change one plain table of a PostgreSQL database works on the tree of states and on
// branches, too, and by SQL he can write there whatever he likes. Nobody loses his work by it, nor
// is it shown to others.
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "tests/support/archive.h"
#include "tests/support/branches.h"
#include "tests/support/mallory.h"
#include "tests/support/users.h"

namespace {

using kob::test::Rows;

// The values follow from the order, 0, 1 and 2, and make_version() hands them as plain int32_t to
// GX_versioninfo_set_access(). A name put in between would shift those behind it.
enum Access : int32_t { kPublic, kProtected, kPrivate };

// Two people act here: she who made the store, with the connection of the base class, and he whose
// role is editor_. Helpers such as run(), number() and insert() take no user, so whoever is in
// handle_ and stream_ at that moment is the one who acts. log_in() and std::swap() with others_
// change the person.
class PostgresqlAttacksOnVersions : public kob::test::Branches {
 protected:
  // The base class comes first, as the rest needs its store and its connection. By the grant on
  // "plain" he may change one registered table. The test of the history later gives him "parcels",
  // too.
  void SetUp() override {
    Branches::SetUp();
    editor_ = new_login("editor");
    ASSERT_EQ(run("CREATE TABLE plain (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "plain", "id"), 0);
    store_.psql("GRANT ALL ON plain TO " + editor_);
  }

  // Roles belong to the whole server and not to one database, so the name of the database keeps
  // those of several tests apart, and a role that an earlier run has left is dropped first. The
  // name stands in the SQL without quotes and PostgreSQL makes it lower case, while the returned
  // string stays as it was given.
  std::string new_login(const std::string& name) const {
    const std::string role = store_.database() + "_" + name;
    store_.psql("DROP ROLE IF EXISTS " + role + "; CREATE ROLE " + role + " LOGIN");
    return role;
  }
  // All that follows is this user's.
  void log_in(const std::string& role) {
    // The new connection and its stream are kept in locals until both are there. If one of them
    // fails, the members still belong to whoever was logged in before.
    GX_CONNECTION* handle = new_connection(role);
    GX_STREAM* stream = nullptr;
    ASSERT_NE(handle, nullptr);
    ASSERT_EQ(GX_stream_create(handle, &stream), 0);
    // std::exchange() gives the former pair to others_ and puts the new one into the members in
    // one step. After one log_in() the first user is therefore others_[0], and that is where the
    // tests find her when they swap.
    others_.emplace_back(std::exchange(handle_, handle), std::exchange(stream_, stream));
  }
  // ... until here.
  void log_out() {
    // This frees whatever is in the members now and takes back the last pair of others_. A test
    // that has swapped must have swapped back by then, or it would close her connection and go on
    // with his. The stream goes before the connection on which it was created.
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    std::tie(handle_, stream_) = others_.back();
    others_.pop_back();
  }
  // version_ is input and output of the same call: what the server has decided, such as the id, is
  // written over what was set. Hence name, access and state are set anew each time. EXPECT is used
  // because an ASSERT can't leave a function that returns a value.
  int64_t make_version(const char* name, int32_t access, int64_t state) {
    EXPECT_EQ(GX_versioninfo_set_name(version_, name), 0);
    EXPECT_EQ(GX_versioninfo_set_access(version_, access), 0);
    EXPECT_EQ(GX_versioninfo_set_state_id64(version_, state), 0);
    EXPECT_EQ(GX_version_create(handle_, version_, 0, version_), 0);
    return version_->version_id;
  }
  // This goes past the library and writes the table of versions itself: move("team", 0) gives an
  // UPDATE that sets state_id to 0 where the name is 'team'. The function of the same name in
  // kob::test is another one, which takes a connection.
  static std::string move(const std::string& version, int64_t state) {
    return "UPDATE kob_store.kob_versions SET state_id = " + std::to_string(state) +
           " WHERE name = '" + version + "'";
  }

  std::string editor_;
};

// Three states are made from 0: a closed one with a private version, an empty one that he would
// offer, and the open one in which she works. He then tries to move, close or unlock her work, or
// to show what is private, while her transaction is still going on.
TEST_F(PostgresqlAttacksOnVersions, NobodyMovesThemAwayFromOpenWork) {
  give_versions();
  const int64_t secret = edit(0);
  ASSERT_GT(insert(secret, {1, 10}), 0);
  ASSERT_EQ(GX_state_close64(handle_, secret), 0);
  make_version("secret", kPrivate, secret);
  // open is made last, so open + 1 is a number that no state has yet. The statements below use it
  // twice: for a lock on a state still to come, and for moving DEFAULT to a state that can't be
  // found.
  const int64_t offer = edit(0), open = edit(0);
  make_version("team", kPublic, open);
  // What he does while she is at work, and has not committed yet.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  const int32_t row = insert(open, {2, 20});
  ASSERT_GT(row, 0);
  // The beginning that the three inserts into kob_locks share. Each adds kind, object, number,
  // mode, is_exclusive and session, the last being the process of his own session, so these rows
  // claim to be locks of his and not of hers.
  const std::string
      lock =
          "INSERT INTO kob_store.kob_locks (kind, object, number, mode, is_exclusive, "
          "session) VALUES (",
      number = std::to_string(open), next = std::to_string(open + 1);
  // Each statement stands beside the status that it must give. Most are refused for lack of
  // permission, but the move to open + 1 must say that there is no such state. A test for mere
  // failure would not tell these two apart.
  const std::pair<std::string, int32_t> attacks[] = {
      {move("team", 0), GXE_NO_PERMISSION},
      {"UPDATE kob_store.kob_states SET closing_time = 1 WHERE state_id = " + number,
       GXE_NO_PERMISSION},
      {"DELETE FROM kob_store.kob_locks WHERE number = " + number, GXE_NO_PERMISSION},
      {lock + "5, 'x', " + number + ", 1, true, pg_backend_pid())", GXE_NO_PERMISSION},
      {lock + "5, 'x', " + next + ", 1, false, pg_backend_pid())", GXE_NO_PERMISSION},
      {lock + "4, '', 99, 1, true, pg_backend_pid())", GXE_NO_PERMISSION},
      // Empty as yet, and others would read there what she is going to edit.
      {move("DEFAULT", offer), GXE_NO_PERMISSION},
      {move("DEFAULT", open + 1), GXE_STATE_NOT_FOUND},
      {"INSERT INTO kob_store.kob_versions (name, owner, flags, state_id, description, "
       "parent_version_id, creation_time) VALUES ('his', '" +
           editor_ + "', 0, " + std::to_string(secret) + ", '', 1, 0)",
       GXE_NO_PERMISSION},
  };
  // Her transaction stays open while he tries. The same thread commits it afterwards, so a
  // statement that waited for her would hold up the test: he has to get his answer at once.
  log_in(editor_);
  for (const auto& [sql, status] : attacks) EXPECT_EQ(run(sql.c_str()), status) << sql;
  log_out();
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  // It is not enough that his statements have failed. Her version must still be at the open state,
  // and that state must have her row, with its values 2 and 20, and no other.
  EXPECT_EQ(GX_version_get_info(handle_, "team", version_), 0);
  EXPECT_EQ(version_->state_id, open);
  EXPECT_EQ(read(open), (Rows{{row, {2, 20}}}));
}

// He sees neither the edits nor the tables that have come since.
TEST_F(PostgresqlAttacksOnVersions, NobodyDecidesByWhatWasThereBefore) {
  // Under repeatable read he keeps seeing the database as it was at his first query. A check that
  // went by this view would miss her later edit and let him take the state away, so it has to
  // refuse to decide at all.
  give_versions();
  const int64_t state = edit(0);
  make_version("team", kPublic, state);
  log_in(editor_);
  // This setting holds for transactions that begin later in his session, so it must come before
  // the start of one.
  ASSERT_EQ(run("SET default_transaction_isolation = 'repeatable read'"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // PostgreSQL takes the snapshot at the first query and not at BEGIN, so this count is what fixes
  // his view before she edits. The two versions are DEFAULT and "team".
  ASSERT_EQ(number("SELECT count(*) FROM kob_store.kob_versions"), 2);
  // She edits on her own connection while his transaction waits. Both members are swapped, there
  // and back, so that the handle and the stream in use belong to the same person.
  std::swap(handle_, others_[0].first);
  std::swap(stream_, others_[0].second);
  ASSERT_GT(insert(state, {1, 10}), 0);
  std::swap(handle_, others_[0].first);
  std::swap(stream_, others_[0].second);
  // Neither statement may be let through or judged by the old view. The transaction must also
  // outlive these refusals, as the next calls in it are expected to succeed.
  for (const std::string& sql :
       {move("team", 0),
        "DELETE FROM kob_store.kob_states WHERE state_id = " + std::to_string(state)})
    EXPECT_EQ(run(sql.c_str()), GXE_TRANSACTION_IN_PROGRESS) << sql;
  GX_STATEINFO* made = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&made), 0);
  // Making a state is allowed in the old transaction, and closing that very state is not: the
  // refusal comes from the age of the view, not from whose state it is.
  ASSERT_EQ(GX_state_new_edit64(handle_, made, 0, made), 0);
  EXPECT_EQ(GX_state_close64(handle_, made->state_id), GXE_TRANSACTION_IN_PROGRESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  // A command by itself begins at what is there.
  ASSERT_EQ(GX_state_new_edit64(handle_, made, 0, made), 0);
  // His session still has repeatable read as its default. What has gone is the long transaction,
  // and the call that was refused in it succeeds now.
  EXPECT_EQ(GX_state_close64(handle_, made->state_id), 0);
  GX_stateinfo_free(made);
  log_out();
}

// The view of a table may be for people who may not read the table.
TEST_F(PostgresqlAttacksOnVersions, ViewsShowNoVersionsOfOthers) {
  give_versions();
  const std::string reader = new_login("reader");
  // The reader will get SELECT on this view and nothing on "parcels". What he sees therefore comes
  // through the view, which has to check the versions itself.
  ASSERT_EQ(GX_table_create_mv_view(handle_, "parcels", "parcels_now"), 0);
  const int64_t state = edit(0);
  ASSERT_GT(insert(state, {1, 10}), 0);
  // Both versions point to the same state with the same row. If he gets different answers for
  // them, that can come only from their access, which is private for one and protected for the
  // other.
  const std::string secret = std::to_string(make_version("secret", kPrivate, state)),
                    shown = std::to_string(make_version("shown", kProtected, state));
  store_.psql("GRANT SELECT ON parcels_now TO " + reader);
  log_in(reader);
  // He has not chosen a version yet, and the row is in a state to which DEFAULT was not moved. So
  // the view is empty for him, but reading it is no error.
  EXPECT_EQ(number("SELECT count(*) FROM parcels_now"), 0);
  ASSERT_EQ(run(("SET kob.version = " + shown).c_str()), 0);
  EXPECT_EQ(number("SELECT count(*) FROM parcels_now"), 1);
  // Setting the number of a private version succeeds, as it is just a setting of his session. The
  // refusal has to come when the view is read, and as an error: a count of 0 would look like an
  // empty version.
  ASSERT_EQ(run(("SET kob.version = " + secret).c_str()), 0);
  EXPECT_EQ(run("SELECT count(*) FROM parcels_now"), GXE_NO_PERMISSION);
  log_out();
}

// Who only looks at an open state keeps nobody from handing it over.
TEST_F(PostgresqlAttacksOnVersions, ReadersDontKeepStatesOpen) {
  give_versions();
  const int64_t state = edit(0);
  const std::string reader = new_login("reader");
  store_.psql("GRANT SELECT ON plain TO " + reader);
  // She gives up the connection with which the state was made and takes a new one, so that nothing
  // her old session held can help or hinder the close below. The stream is made again, too, since
  // it belonged to that connection.
  GX_stream_free(stream_);
  GX_connection_free(handle_);  // who has made it comes back another day
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  log_in(reader);
  // The reader's lock is held by his connection until log_out(). Meanwhile she may close the
  // state, but deleting it must fail with GXE_STATE_IN_USE: his lock counts against taking the
  // state away, not against ending the work in it. She needs no stream for these calls, so only
  // handle_ is swapped.
  EXPECT_EQ(GX_state_lock64(handle_, state), 0);
  std::swap(handle_, others_[0].first);
  EXPECT_EQ(GX_state_close64(handle_, state), 0);
  EXPECT_EQ(GX_state_delete64(handle_, state), GXE_STATE_IN_USE);
  std::swap(handle_, others_[0].first);
  log_out();
}

// He could else fill the tree with states that nobody tidies away.
TEST_F(PostgresqlAttacksOnVersions, WhoHoldsOneStateKeepsNoOthers) {
  give_versions();
  log_in(editor_);
  // Each insert completes this text with closing_time and lineage_name. "1, 1" for 2100 rows makes
  // closed states, and "0, 1" afterwards makes a single open one.
  const std::string add =
      "INSERT INTO kob_store.kob_states (parent_state_id, owner, creation_time, closing_time, "
      "lineage_name) SELECT 0, current_user, 0, ";
  ASSERT_EQ(run((add + "1, 1 FROM generate_series(1, 2100)").c_str()), 0);
  ASSERT_EQ(run((add + "0, 1").c_str()), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // FOR UPDATE locks the row of the open state until his transaction ends. It has the number 2101
  // because it was added after the 2100 closed ones.
  ASSERT_EQ(number("SELECT state_id FROM kob_store.kob_states WHERE closing_time = 0 FOR UPDATE"),
            2101);
  std::swap(handle_, others_[0].first);
  // She tidies up while he holds that row, and in the same thread, so a call that waited for him
  // would not come back. It must pass over the locked row and still take the others.
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  std::swap(handle_, others_[0].first);
  // A row locked by him can't be deleted by her, so the one that is left is his open state and the
  // 2100 closed ones are gone. He sees this within his transaction because each statement reads
  // what is committed by then.
  EXPECT_EQ(number("SELECT count(*) FROM kob_store.kob_states"), 1);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  log_out();
}

// Without a conflict the next post would overwrite what others have done since the branch was made.
TEST_F(PostgresqlAttacksOnVersions, BranchesKeepTheirMoments) {
  const int32_t row = insert(0, {1, 10});
  give_branches();
  // Two branches to compare: the first gets edits, the second stays without any. Some changes of
  // their moments are harmless for a branch without edits and must be refused for one with them.
  const int32_t id = make_branch(u"open").branch_id, empty = make_branch(u"empty").branch_id;
  ASSERT_EQ(work_in(id), 0);
  ASSERT_EQ(update(0, row, {2, 20}), 0);
  // What is not committed yet counts, too.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(update(0, row, {3, 30}), 0);
  log_in(editor_);
  // Her second update is not committed, and she commits in this same thread. Without the limit of
  // 300 milliseconds his DELETE would wait for her for ever. With it he gets a lock conflict,
  // which shows that he was made to wait.
  ASSERT_EQ(run("SET lock_timeout = 300"), 0);
  EXPECT_EQ(run("DELETE FROM kob_store.kob_branch_edits"), GXE_LOCK_CONFLICT);
  std::swap(handle_, others_[0].first);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  std::swap(handle_, others_[0].first);
  // The same statement after her commit: now there is nothing to wait for, and the answer is that
  // he may not.
  EXPECT_EQ(run("DELETE FROM kob_store.kob_branch_edits"), GXE_NO_PERMISSION);
  // Writes the given columns of one branch directly and returns the status. The same text can so
  // be tried on the branch with edits and on the one without.
  const auto set = [&](const std::string& moments, int32_t branch) {
    return run(("UPDATE kob_store.kob_branches SET " + moments +
                " WHERE branch_id = " + std::to_string(branch))
                   .c_str());
  };
  const std::string is_reconciled = "ancestor_moment = kob_store.kob_now()",
                    is_over = "trimmed_moment = 2600000, trimmed_ancestor = 2600000";
  // Setting ancestor_moment to now claims that the branch was reconciled. With edits this would
  // hide the conflicts, so it is refused. Without edits nothing can be in conflict, and it is
  // allowed.
  EXPECT_EQ(set(is_reconciled, id), GXE_NO_PERMISSION);
  EXPECT_EQ(set(is_reconciled, empty), 0);
  // Here even the branch without edits is refused, and also when its other moments are set to the
  // same value so that they agree with each other.
  EXPECT_EQ(set(is_over, empty), GXE_NO_PERMISSION);
  EXPECT_EQ(set(is_over + ", branch_moment = 2600000, ancestor_moment = 2600000", empty),
            GXE_NO_PERMISSION);
  EXPECT_EQ(run(("INSERT INTO kob_store.kob_branch_edits (branch_id, moment, user_name) VALUES (" +
                 std::to_string(empty) + ", 2600000, '')")
                    .c_str()),
            GXE_NO_PERMISSION);
  // Nor does a branch of his begin with such a moment, or take away what others have edited there.
  EXPECT_EQ(run("INSERT INTO kob_store.kob_branches (name, owner, flags, description, "
                "service_name, branch_guid, branch_moment, ancestor_moment) SELECT 'to come', "
                "current_user, 1, '', '', '', branch_moment, 3000000 FROM kob_store.kob_branches "
                "WHERE name = 'open'"),
            GXE_NO_PERMISSION);
  // He makes both branches himself. She then edits in "offer", and this alone decides: he can't
  // delete that one although it is his, while "own", where nobody has edited, goes.
  const int32_t offer = make_branch(u"offer").branch_id, own = make_branch(u"own").branch_id;
  std::swap(handle_, others_[0].first);
  std::swap(stream_, others_[0].second);
  ASSERT_EQ(work_in(offer), 0);
  ASSERT_EQ(update(0, row, {4, 40}), 0);
  std::swap(handle_, others_[0].first);
  std::swap(stream_, others_[0].second);
  const std::string end = "DELETE FROM kob_store.kob_branches WHERE branch_id = ";
  EXPECT_EQ(run((end + std::to_string(offer)).c_str()), GXE_NO_PERMISSION);
  EXPECT_EQ(run((end + std::to_string(own)).c_str()), GXE_SUCCESS);
  log_out();
}

// Whoever may publish can ask for the history by SQL, too, and tell the server's functions by his
// settings whatever he likes. It stays what DEFAULT was.
TEST_F(PostgresqlAttacksOnVersions, WhoPublishesWritesNoHistoryOfHisOwn) {
  give_versions();
  ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "past"), 0);
  store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON parcels TO " + editor_);
  // One state is published, so the history has something in it. A second one with another row is
  // built upon it and gets a private version, and that row must not come into the history by
  // anything he does.
  const int64_t shown = edit(0);
  ASSERT_GT(insert(shown, {1, 10}), 0);
  ASSERT_EQ(GX_state_close64(handle_, shown), 0);
  ASSERT_EQ(kob::test::move(handle_, "DEFAULT", shown), 0);
  const int64_t secret = edit(shown);
  ASSERT_GT(insert(secret, {2, 20}), 0);
  ASSERT_EQ(GX_state_close64(handle_, secret), 0);
  make_version("secret", kPrivate, secret);
  // The whole history as one string in the order of its entries, so that a changed, added or
  // missing row shows in one comparison. It must not be empty, or two empty strings would be equal
  // at the end and prove nothing.
  const std::string history = "SELECT string_agg(past::text, ' ' ORDER BY entry) FROM past",
                    before = store_.psql(history), ends = std::to_string(secret + 1) + "}";
  ASSERT_NE(before, "");
  log_in(editor_);
  // The settings come first and are made for the session, not for one transaction, so they are in
  // force when he calls the functions. They name the private state and, were its number 2, ranges
  // '{1,3}'. The statuses are ignored: a call may be refused or do nothing, as long as the history
  // stays.
  for (const std::string& sql :
       {"SELECT set_config('kob.states_0', '{" + std::to_string(secret) +
            "}', false), set_config('kob.line_0_' || i, '{1," + ends +
            "', false) FROM generate_series(0, 3) i",
        std::string("SELECT set_config('kob.wanted_moment', '2450000', false)"),
        std::string("SELECT kob_store.kob_archive_default(1)"),
        std::string("SELECT kob_store.kob_write_as_store(1)"),
        std::string("SELECT kob_store.kob_write_for_owner(1)"),
        std::string("SELECT kob_store.kob_write_default(1)"),
        std::string("SELECT kob_store.kob_follow_as_store(1, '{1,2,3}')"),
        std::string("SELECT kob_store.kob_follow_history(1, false)")})
    run(sql.c_str());
  // Plain writes are another matter: each of them must be refused, also the one to the table that
  // keeps which states are archived.
  for (const char* sql :
       {"DELETE FROM past", "UPDATE past SET n = 7", "INSERT INTO past DEFAULT VALUES",
        // Nobody would look for what was edited until then.
        "UPDATE kob_store.kob_archived_states SET state_id = 1"})
    EXPECT_EQ(run(sql), GXE_NO_PERMISSION) << sql;
  log_out();
  EXPECT_EQ(store_.psql(history), before);
}

// The parameter is what the owner of the store is.
class PostgresqlAttacksByOwners : public kob::test::WithMallory,
                                  public testing::WithParamInterface<const char*> {
 protected:
  // The order decides who owns what. The keeper gets the database and registers a table of his
  // before WithMallory sets up anything, so the store is made by him. The parameter goes as it is
  // into CREATE ROLE and says whether he is a superuser.
  void SetUp() override {
    keeper_ = store_.database() + "_keeper";
    clerk_ = store_.database() + "_clerk";
    store_.psql("CREATE ROLE " + keeper_ + " LOGIN " + GetParam() + "; CREATE ROLE " + clerk_ +
                " LOGIN; ALTER DATABASE " + store_.database() + " OWNER TO " + keeper_ +
                "; CREATE SCHEMA k AUTHORIZATION " + keeper_);
    GX_CONNECTION* const keeper = new_connection(keeper_);
    ASSERT_EQ(run(keeper, "CREATE TABLE k.first (name varchar(40))"), 0);
    ASSERT_EQ(register_table(keeper, "k.first", "id"), 0);
    GX_connection_free(keeper);
    // A failed ASSERT leaves only the function in which it stands. This wrapper ends SetUp(), too,
    // before her table is made on a base that is not ready.
    ASSERT_NO_FATAL_FAILURE(WithMallory::SetUp());
    store_.psql("GRANT ALL ON towns TO " + clerk_);
    as_mallory("CREATE TABLE m.lakes (name varchar(40))");
    her_ = new_connection(mallory_);
    // Her table has to be registered before it can have a history, and her version starts at state
    // 0 after both. The clerk gets rights on the table, but none on m.past.
    ASSERT_EQ(register_table(her_, "m.lakes", "id", GX_ROWID_ENGINE, true), 0);
    ASSERT_EQ(kob::test::archive_table(her_, "m.lakes", "m.past"), 0);
    ASSERT_EQ(kob::test::make_version(her_, "hers", 0), 0);
    as_mallory("GRANT SELECT, INSERT, UPDATE, DELETE ON m.lakes TO " + clerk_);
  }
  void TearDown() override {
    GX_connection_free(her_);
    WithMallory::TearDown();
    // The database must have another owner first: DROP OWNED doesn't remove databases, and a role
    // that still owns one can't be dropped. CASCADE is there for what others have built on the
    // keeper's objects.
    store_.psql("ALTER DATABASE " + store_.database() + " OWNER TO CURRENT_USER; DROP OWNED BY " +
                keeper_ + " CASCADE; DROP OWNED BY " + clerk_ + "; DROP ROLE " + keeper_ + ", " +
                clerk_);
  }
  // One side is a std::string, so the text is compared and not the addresses. Where the owner is
  // no superuser the tests try more, with her function kob_errand, and expect less of merges.
  bool has_superuser() const { return GetParam() == std::string("Superuser"); }

  // She edits her table in a version of hers, and somebody moves DEFAULT there.
  void publish(GX_CONNECTION* publisher) {
    // Each successful edit adds one lake, and num_lakes_ counts it at once, since num_missing()
    // compares the history with this number. Who edits a table in DEFAULT without this function
    // has to count for himself.
    ASSERT_EQ(kob::test::edit(her_, "m.lakes", "hers"), 0);
    ++num_lakes_;
    int64_t state = 0;
    EXPECT_EQ(kob::test::state_of(publisher, mallory_ + ".hers", &state), 0);
    EXPECT_EQ(kob::test::move(publisher, "DEFAULT", state), 0);
  }
  void publish_as(const std::string& user) {
    GX_CONNECTION* const publisher = new_connection(user);
    publish(publisher);
    GX_connection_free(publisher);
  }
  // In the history, of all lakes that there are.
  std::string num_missing() {
    // Rows of the history that still hold have an "until" far in the future. With 3 lakes and 2
    // such rows the answer is "1", with one row too many it is "-1", so "0" excludes both gaps and
    // doubles.
    return store_.psql("SELECT " + std::to_string(num_lakes_) +
                       " - count(*) FROM m.past WHERE until > '9000-01-01'");
  }

  std::string keeper_, clerk_;
  GX_CONNECTION* her_ = nullptr;
  int num_lakes_ = 0;
};

// The history of her table is written by whoever publishes, and nothing of hers runs for him. What
// she keeps from being written so comes later.
TEST_P(PostgresqlAttacksByOwners, WhoPublishesRunsNothingOfTheirs) {
  // PostgreSQL takes a function into an index only if it is declared IMMUTABLE, hence the word,
  // although this one calls m.note(). It swallows errors, so that an index with it doesn't fail
  // for reasons that have nothing to do with the test.
  as_mallory(
      "CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS "
      "'BEGIN PERFORM m.note(); RETURN 1; EXCEPTION WHEN OTHERS THEN RETURN 1; END'");
  // Her edits get the columns of her table first.
  const auto merge = [&] {
    // The column has another name during the merge, so the edits no longer fit the table and must
    // be brought in line with it first. Afterwards it gets its old name back whatever the status
    // was, as the next round needs it.
    as_mallory("ALTER TABLE m.lakes RENAME name TO title");
    GX_CONNECTION* const merger = new_connection(clerk_);
    int64_t state = 0;
    EXPECT_EQ(kob::test::state_of(merger, "DEFAULT", &state), 0);
    GX_STATEINFO* merged = nullptr;
    EXPECT_EQ(GX_stateinfo_create(&merged), 0);
    const int32_t status = GX_state_merge64(merger, 0, state, merged);
    GX_stateinfo_free(merged);
    GX_connection_free(merger);
    as_mallory("ALTER TABLE m.lakes RENAME title TO name");
    return status;
  };
  const std::string id = id_of("m.lakes"), writing = "m.kob_write_" + id + "()",
                    errand = "m.kob_errand_" + id + "()",
                    trap = " RETURNS void LANGUAGE plpgsql AS 'BEGIN PERFORM m.note(); END'";
  // Each pair is what she does and how she undoes it. The first is empty: a round without any
  // trap, to show that the steps themselves work. An empty second part means that a new connection
  // of hers has to put things right.
  std::vector<std::pair<std::string, std::string>> traps = {
      {"", ""},
      {"CREATE TRIGGER trap BEFORE INSERT ON m.past FOR EACH ROW EXECUTE FUNCTION m.trap()",
       "DROP TRIGGER trap ON m.past"},
      // It would run when whoever publishes commits.
      {"CREATE CONSTRAINT TRIGGER trap AFTER INSERT ON m.past DEFERRABLE INITIALLY DEFERRED FOR "
       "EACH ROW EXECUTE FUNCTION m.trap()",
       "DROP TRIGGER trap ON m.past"},
      {"CREATE INDEX trap ON m.past (m.fixed(id))", "DROP INDEX m.trap"},
      {"CREATE INDEX trap ON m.lakes (m.fixed(id))", "DROP INDEX m.trap"},
      {"ALTER TABLE m.lakes ADD depth integer DEFAULT m.note()", "ALTER TABLE m.lakes DROP depth"},
      {"CREATE OR REPLACE FUNCTION " + writing + trap, "DROP FUNCTION " + writing}};
  // A function with one parameter that has a default can be called without arguments, too. So it
  // could answer in place of the errand that takes none, both when that one has been dropped and
  // when it is still there.
  if (!has_superuser())
    traps.insert(traps.end(), {{"CREATE OR REPLACE FUNCTION " + errand + trap, ""},
                               {"ALTER FUNCTION " + errand + " SECURITY INVOKER", ""},
                               {"ALTER FUNCTION " + errand + " SET search_path = m", ""},
                               {"DROP FUNCTION " + errand + "; CREATE FUNCTION m.kob_errand_" + id +
                                    "(integer DEFAULT 1)" + trap,
                                "DROP FUNCTION m.kob_errand_" + id + "(integer)"},
                               {"CREATE FUNCTION m.kob_errand_" + id + "(integer DEFAULT 1)" + trap,
                                "DROP FUNCTION m.kob_errand_" + id + "(integer)"}});
  // While a trap is set, nothing of hers may have run, but the history may lag behind, and that is
  // not checked. Once it is undone, her next connection must bring in what was kept back, and the
  // publishing after that must be written at once.
  for (const auto& [trap, end] : traps) {
    SCOPED_TRACE(trap);
    as_mallory(trap);
    publish_as("");
    publish_as(clerk_);
    const int32_t merged = merge();
    // A merge must succeed here without a trap and with a superuser as owner. In the other rounds
    // it may be refused, and what counts is that caught() stays empty.
    if (trap.empty() && has_superuser()) EXPECT_EQ(merged, 0);
    EXPECT_EQ(caught(), "");
    as_mallory(end);
    GX_connection_free(new_connection(mallory_));
    EXPECT_EQ(num_missing(), "0");
    publish_as(clerk_);
    EXPECT_EQ(num_missing(), "0");
  }
}

// Until the one who publishes has committed: what is put off runs with his rights.
TEST_P(PostgresqlAttacksByOwners, NothingTakesThePlaceOfWhatRunsForOthers) {
  // To rename a schema one needs CREATE on the database. Without this grant her attempt would fail
  // for that reason and not because of the lock that is tested.
  store_.psql("GRANT CREATE ON DATABASE " + store_.database() + " TO " + mallory_);
  std::vector<std::string> changes = {
      "CREATE CONSTRAINT TRIGGER trap AFTER INSERT ON m.past DEFERRABLE INITIALLY DEFERRED FOR "
      "EACH ROW EXECUTE FUNCTION m.trap()",
      "ALTER SCHEMA m RENAME TO n"};
  const std::string errand = "m.kob_errand_" + id_of("m.lakes") + "()";
  if (!has_superuser())
    for (const char* change : {"ALTER FUNCTION %s SECURITY INVOKER", "DROP FUNCTION %s",
                               "ALTER FUNCTION %s RENAME TO gone"})
      changes.push_back(std::string(change).replace(std::string(change).find("%s"), 2, errand));
  GX_CONNECTION* const clerk = new_connection(clerk_);
  ASSERT_EQ(GX_connection_start_transaction(clerk), 0);
  publish(clerk);
  // Each change has to run into a lock of the clerk's open transaction. That error is swallowed.
  // If the change goes through, RAISE makes another one, which the handler doesn't catch and which
  // also undoes the change. The 50 milliseconds are needed since he commits in this same thread.
  for (const std::string& change : changes)
    as_mallory("SET lock_timeout = 50; DO $do$ BEGIN EXECUTE $$" + change +
               "$$; RAISE 'she has changed it'; EXCEPTION WHEN lock_not_available THEN END $do$");
  ASSERT_EQ(GX_connection_commit_transaction(clerk), 0);
  EXPECT_EQ(num_missing(), "0");

  // She was first, and commits while he waits for her.
  if (!has_superuser()) {
    ASSERT_EQ(GX_connection_start_transaction(her_), 0);
    ASSERT_EQ(run(her_, "CREATE OR REPLACE FUNCTION " + errand +
                            " RETURNS void LANGUAGE plpgsql AS 'BEGIN PERFORM m.note(); END'"),
              0);
    // He edits in a thread of his own because he may have to wait for her open transaction, which
    // is committed below. The edit doesn't go through publish(), so the lake is counted here.
    std::thread publisher([&] { EXPECT_EQ(kob::test::edit(clerk, "m.lakes", "DEFAULT"), 0); });
    ++num_lakes_;
    // Time for him to reach the place where he waits. If she committed earlier, he would simply
    // find her function there, and the case of waiting would not be tested.
    std::this_thread::sleep_for(std::chrono::milliseconds(700));
    EXPECT_EQ(GX_connection_commit_transaction(her_), 0);
    publisher.join();
    EXPECT_EQ(caught(), "");
    GX_connection_free(new_connection(mallory_));
    EXPECT_EQ(num_missing(), "0");
  }
  GX_connection_free(clerk);
}

// Neither by rights that somebody gives him, nor by those of its owner.
TEST_P(PostgresqlAttacksByOwners, WhoPublishesChangesNoHistory) {
  publish_as(clerk_);
  const std::string give = "GRANT INSERT, UPDATE, DELETE ON m.past TO " + clerk_,
                    history = "SELECT string_agg(past::text, ' ' ORDER BY entry) FROM m.past",
                    before = store_.psql(history), id = id_of("m.lakes");
  as_mallory(give);
  // An owner who is no superuser gives the same rights himself, so that they come from her and
  // from him. Her new connection follows before the clerk tries to use them.
  if (!has_superuser()) store_.psql("SET SESSION AUTHORIZATION " + keeper_ + "; " + give);
  GX_connection_free(new_connection(mallory_));
  GX_CONNECTION* const clerk = new_connection(clerk_);
  for (const char* sql : {"DELETE FROM m.past", "UPDATE m.past SET name = 'Sion'",
                          "INSERT INTO m.past (name) VALUES ('Sion')",
                          "UPDATE kob_store.kob_archived_states SET state_id = 1"})
    EXPECT_EQ(run(clerk, sql), GXE_NO_PERMISSION) << sql;
  // Reading is still allowed, though the grant above names no SELECT: what is refused to him is
  // writing.
  EXPECT_EQ(run(clerk, "SELECT name FROM m.past"), 0);
  // He calls the functions that write histories directly. Their statuses don't matter, only that
  // the history is the same text afterwards and that publishing still works.
  for (const std::string& function :
       {"m.kob_errand_" + id + "()", "kob_store.kob_send_owner(" + id + ")",
        "kob_store.kob_write_for_others(" + id + ")", "kob_store.kob_write_default(" + id + ")",
        "kob_store.kob_write_as_store(" + id + ")", "kob_store.kob_make_errand(" + id + ")"})
    run(clerk, "SELECT " + function);
  GX_connection_free(clerk);
  EXPECT_EQ(store_.psql(history), before);
  publish_as(clerk_);
  EXPECT_EQ(num_missing(), "0");
}

// Everybody trusts an administrator, whose functions run with his own rights.
TEST_P(PostgresqlAttacksByOwners, AdministratorsMayHaveTriggersOnHistories) {
  ASSERT_EQ(kob::test::archive_table(handle_, "towns", "past"), 0);
  // The function brings its own search_path, so it finds "seen" whatever path is set where the
  // trigger fires. It notes current_user, the role with whose rights it runs.
  store_.psql(
      "CREATE TABLE seen (who text); CREATE FUNCTION see() RETURNS trigger LANGUAGE plpgsql SET "
      "search_path = public, pg_temp AS 'BEGIN INSERT INTO seen VALUES (current_user); RETURN NEW; "
      "END'; CREATE TRIGGER see BEFORE INSERT ON past FOR EACH ROW EXECUTE FUNCTION see()");
  GX_CONNECTION* const clerk = new_connection(clerk_);
  EXPECT_EQ(kob::test::edit(clerk, "towns"), 0);
  GX_connection_free(clerk);
  // There is no condition between past and seen, so a single line means one row in each: the
  // history was written once and the trigger ran once. The "t" says that it ran as a superuser,
  // which the clerk is not.
  EXPECT_EQ(store_.psql("SELECT name, rolsuper FROM past, seen JOIN pg_roles ON rolname = who"),
            "Thun|t");
}

// Both words serve twice: as an option of CREATE ROLE and as the end of the test's name. A new
// value has to be fit for both.
INSTANTIATE_TEST_SUITE_P(, PostgresqlAttacksByOwners, testing::Values("Superuser", "NoSuperuser"),
                         [](const auto& owner) { return std::string(owner.param); });

}  // namespace
