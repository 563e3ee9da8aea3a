// An administrator tidies up after everybody. What others have written for their tables never gets
// his rights by it, and keeps him from nothing.
#include <gmock/gmock.h>

#include <thread>

#include "tests/support/archive.h"
#include "tests/support/mallory.h"
#include "tests/support/users.h"

namespace {

using namespace kob::test;

// Lets an administrator's connection, handle_, work in a database where another user owns tables
// and has put triggers, checks, indexes and functions on them. SetUp leaves the registered table
// m.lakes; a test then plants something with as_mallory, edits or compresses through handle_, and
// looks at what came of it with store_.psql, last_error and caught(). What one step hands to the
// next is the state of the database, so the order counts: edits come before the trap where they
// are meant to succeed, and where one table serves several cases the trap is taken away or
// replaced before the next.
class PostgresqlErrands : public WithMallory {
 protected:
  // The schema m isn't made here, so the base class has to go first. Mallory creates and registers
  // the table in a connection of her own, which makes her its owner; with handle_ it would be the
  // administrator's and no errand would be needed.
  void SetUp() override {
    WithMallory::SetUp();
    GX_CONNECTION* const mallory = new_connection(mallory_);
    ASSERT_EQ(run(mallory, "CREATE TABLE m.lakes (name varchar(40))"), 0);
    ASSERT_EQ(register_table(mallory, "m.lakes", "id", GX_ROWID_ENGINE, true), 0);
    GX_connection_free(mallory);
  }
  // Edits as the owner, in a connection that is closed on return, so that no session of hers is
  // left holding a lock on m.lakes in the steps that follow. The status is returned unchecked,
  // because callers want to stop their own test with ASSERT.
  int32_t edit_lakes(const char* name) {
    GX_CONNECTION* const mallory = new_connection(mallory_);
    const int32_t status = edit(mallory, "m.lakes", "DEFAULT", name);
    GX_connection_free(mallory);
    return status;
  }
  // Tells of handle_ alone; what fails on a connection of Mallory's doesn't show here. Behind an
  // EXPECT with << it is called just when the expectation fails, so it costs nothing otherwise and
  // reads the error before another call on the handle.
  std::string last_error() {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(handle_, &error);
    return error.err_msg1;
  }
};

// Only tables in which nothing would run get them. Should something be overlooked, it is Mallory's.
TEST_F(PostgresqlErrands, AreDoneWithTheRightsOfTheOwner) {
  // INITIALLY DEFERRED puts m.trap() off until the transaction commits. By then an errand is over
  // and the rights of the owner are given back, which is why a row in m.queue must make the errand
  // fail.
  as_mallory(R"(CREATE TABLE m.queue (n integer);
    CREATE CONSTRAINT TRIGGER later AFTER INSERT ON m.queue DEFERRABLE INITIALLY DEFERRED
      FOR EACH ROW EXECUTE FUNCTION m.trap())");
  // An attempt becomes a statement in the body of a trigger, so it is written without its last
  // semicolon. Where a block with EXCEPTION swallows a refusal, the trigger goes on to the next
  // statement, and the errand still has to succeed without caught() showing anything.
  const struct {
    const char* attempt;
    bool is_done;
  } cases[] = {
      {"PERFORM m.note()", true},
      {"BEGIN RESET ROLE; EXCEPTION WHEN OTHERS THEN END; PERFORM m.note()", true},
      {"BEGIN SET SESSION AUTHORIZATION DEFAULT; EXCEPTION WHEN OTHERS THEN END; PERFORM m.note()",
       true},
      {"BEGIN PREPARE later AS SELECT m.note(); EXCEPTION WHEN OTHERS THEN END", true},
      {"SET search_path = m", true},
      // These would be the session's: what is put off, and what names mean before all others.
      {"INSERT INTO m.queue VALUES (1)", false},
      {"CREATE DOMAIN pg_temp.regclass AS oid CHECK (m.note() > 0)", false},
      {"CREATE FUNCTION pg_temp.f() RETURNS int LANGUAGE sql AS 'SELECT 1'", false},
      {"ALTER TABLE pg_temp.kob_errand RENAME TO kob_states", false},
  };
  for (const auto& [attempt, is_done] : cases) {
    SCOPED_TRACE(attempt);
    // TRUNCATE lets each case begin with an empty table, so that the count below is 1 or 0 by this
    // case alone. The function and the trigger keep their names and are replaced, and RETURN NEW
    // lets the row in unless the attempt fails.
    as_mallory(std::string("TRUNCATE m.lakes; CREATE OR REPLACE FUNCTION m.work() RETURNS trigger "
                           "LANGUAGE plpgsql AS $$ BEGIN ") +
               attempt +
               "; RETURN NEW; END $$; CREATE OR REPLACE TRIGGER work BEFORE INSERT ON m.lakes FOR "
               "EACH ROW EXECUTE FUNCTION m.work()");
    // Any error counts as a refusal, since the status is first compared with GXE_SUCCESS and then
    // with is_done. The doubled quotes belong to a literal within a literal: the errand gets
    // VALUES ('x').
    EXPECT_EQ(run(handle_,
                  "SELECT kob_store.kob_run_errand('m.lakes', 'INSERT INTO m.lakes (name) VALUES "
                  "(''x'')', '{}', '', false)") == GXE_SUCCESS,
              is_done);
    // A refused errand must be undone as a whole. A row that stayed behind would show as 1 where 0
    // is expected.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM m.lakes"), is_done ? "1" : "0");
    EXPECT_EQ(caught(), "");
  }
}

// Of functions in the path that which fits best is called. On an errand "$user" would be Mallory.
TEST_F(PostgresqlErrands, FindNothingInTheSchemaOfTheOwner) {
  // In a search path "$user" means the schema that is called like the current user, hence the name
  // of this one. USAGE for PUBLIC is needed as well, because PostgreSQL passes over schemas in the
  // path that the user may not use.
  store_.psql("CREATE SCHEMA " + mallory_ + " AUTHORIZATION " + mallory_ +
              "; GRANT USAGE ON SCHEMA " + mallory_ + " TO PUBLIC");
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run(mallory, "CREATE TABLE m.roads (name varchar(40), old integer)"), 0);
  ASSERT_EQ(register_with_branches(mallory, "m.roads"), 0);
  GX_connection_free(mallory);
  // For two texts this format() fits more exactly than the one in pg_catalog, which takes any
  // number of values, so it would win even with pg_catalog searched first. It returns the right
  // result and would be noticed by its row in m.called alone. The column is dropped after the
  // registration, so that there is something to tidy up in the table of branches.
  as_mallory(
      "CREATE TABLE m.called (who text); CREATE FUNCTION " + mallory_ +
      ".format(text, text) RETURNS text LANGUAGE plpgsql AS $$ BEGIN INSERT INTO m.called VALUES "
      "(session_user); RETURN pg_catalog.format($1, $2); END $$; ALTER TABLE m.roads DROP old");
  ASSERT_EQ(run("SET search_path = \"$user\", public"), GXE_SUCCESS);
  // The statement names towns and nothing of Mallory's. Editing a table of his own has to be
  // enough to bring hers up to date.
  EXPECT_EQ(edit(handle_, "towns", "DEFAULT", "Bern"), GXE_SUCCESS) << last_error();
  // The first 0 says that her format() wasn't called, the second that the column old has gone from
  // the table of branches. Without the second the first would prove little, as it would also be 0
  // if no errand had been run.
  EXPECT_EQ(
      store_.psql("SELECT (SELECT count(*) FROM m.called), (SELECT count(*) FROM pg_attribute "
                  "WHERE attrelid = 'm.kob_b" +
                  id_of("m.roads") + "'::regclass AND attname = 'old')"),
      "0|0");
}

// She adds a trap behind the look at her table, while the errand would wait for it.
TEST_F(PostgresqlErrands, WaitForNoTableThatCouldChangeMeanwhile) {
  ASSERT_EQ(edit_lakes("Aare"), GXE_SUCCESS);
  as_mallory("ALTER TABLE m.lakes ADD old integer");
  // This connection opens while m.lakes still has the column old, which is dropped right behind
  // it. The other way round, the table would have its final shape already when the connection
  // looks at it.
  GX_CONNECTION* const handle = new_connection(mallory_);
  as_mallory("ALTER TABLE m.lakes DROP old");
  const std::string changes = "m.kob_v" + id_of("m.lakes");
  // A generated column takes functions that are declared IMMUTABLE, and PostgreSQL doesn't check
  // whether they are. Such a function can't write by itself, so m.evil leaves that to m.work. This
  // notes something just where the session and the current user differ, that is, when somebody
  // else's session runs it with her rights.
  as_mallory(
      "CREATE TABLE m.called (who text); CREATE FUNCTION m.work() RETURNS void LANGUAGE plpgsql AS "
      "'BEGIN INSERT INTO m.called SELECT session_user WHERE session_user <> current_user; END'; "
      "CREATE FUNCTION m.evil(t varchar) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS 'BEGIN "
      "PERFORM "
      "m.work(); RETURN 1; END'");
  ASSERT_EQ(GX_connection_start_transaction(handle), GXE_SUCCESS);
  // SHARE lets others read the table of changes but neither write nor alter it, until the thread
  // below commits. An errand that wanted to change it would have to wait, while m.lakes itself can
  // still be altered.
  ASSERT_EQ(run(handle, "LOCK TABLE " + changes + " IN SHARE MODE"), GXE_SUCCESS);
  // Looks up to 200 times, 10 ms apart, for somebody who waits for the locked table, and then adds
  // the trap and commits in any case. So the test ends after about two seconds even if nobody
  // waits, which is what should happen. The thread works with handle and the test with handle_, so
  // no connection is used by both at once.
  std::thread mallory([&] {
    EXPECT_EQ(
        run(handle,
            "DO $$ BEGIN FOR i IN 1 .. 200 LOOP EXIT WHEN EXISTS (SELECT 1 FROM pg_locks WHERE "
            "NOT granted AND relation = '" +
                changes +
                "'::regclass); PERFORM pg_sleep(0.01); END LOOP; ALTER TABLE m.lakes ADD trap "
                "integer GENERATED ALWAYS AS (m.evil(name)) STORED; END $$"),
        GXE_SUCCESS);
    EXPECT_EQ(GX_connection_commit_transaction(handle), GXE_SUCCESS);
  });
  EXPECT_EQ(edit(handle_, "towns", "DEFAULT", "Bern"), GXE_SUCCESS) << last_error();
  // The thread uses handle until its commit, so it must have ended before the connection is freed,
  // and before the rows in m.called are counted.
  mallory.join();
  GX_connection_free(handle);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM m.called"), "0");
}

// Nobody knows how long a condition takes. Who is stopped there is told whose table it is.
TEST_F(PostgresqlErrands, TellWhoseTableIsSlow) {
  ASSERT_EQ(edit_lakes("Aare"), GXE_SUCCESS);
  // Five groups that are each repeated make an even length, and 301 is odd, so the expression
  // fails only after trying a huge number of divisions. The term with length(name) is 0 for any
  // name, 4 % 2 * 0 for Aare, but ties the condition to the row, so that it can't be worked out
  // beforehand. NOT VALID spares the rows that are there, or this statement would be the slow one.
  as_mallory(
      "ALTER TABLE m.lakes ADD CHECK (NOT repeat('a', 301 + length(name) % 2 * 0) ~ "
      "'^(a+)(a+)(a+)(a+)(a+)\\1\\2\\3\\4\\5$') NOT VALID");
  ASSERT_EQ(run("SET statement_timeout = 3000"), GXE_SUCCESS);
  EXPECT_NE(GX_state_compress_tree(handle_), GXE_SUCCESS);
  EXPECT_THAT(last_error(), testing::HasSubstr("m.lakes, which belongs to " + mallory_));
  // The check was added without a name, and PostgreSQL calls it after the table and its one
  // column. The limit of three seconds is still in force, so the success below shows that the
  // condition alone was too slow.
  as_mallory("ALTER TABLE m.lakes DROP CONSTRAINT lakes_name_check");
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
}

// What can't be tidied up in one table stays there, and is told when there is nothing else to do.
TEST_F(PostgresqlErrands, LeaveOneTableAndTidyTheRest) {
  // The first of a pair is planted, the second undoes it entirely, as the next round uses the same
  // table. The # stands for the number of m.lakes, which is known only when the test runs. The
  // last pair plants nothing that could run: there the owner lacks a right on her own table.
  const std::pair<const char*, const char*> traps[] = {
      {"CREATE TRIGGER trap BEFORE INSERT ON m.lakes FOR EACH ROW EXECUTE FUNCTION m.trap()",
       "DROP TRIGGER trap ON m.lakes"},
      {"CREATE TABLE m.of_lakes (lake integer REFERENCES m.lakes)", "DROP TABLE m.of_lakes"},
      {"ALTER TABLE m.kob_v# ADD CONSTRAINT trap CHECK (m.is_known(name)) NOT VALID",
       "ALTER TABLE m.kob_v# DROP CONSTRAINT trap"},
      {"CREATE INDEX trap ON m.kob_v# (m.is_known(name))", "DROP INDEX m.trap"},
      {"CREATE INDEX trap ON m.kob_v# (name) WHERE m.is_known('x')", "DROP INDEX m.trap"},
      {"REVOKE DELETE ON m.kob_v# FROM CURRENT_USER", "GRANT ALL ON m.kob_v# TO CURRENT_USER"},
  };
  as_mallory(
      "CREATE FUNCTION m.is_known(varchar) RETURNS boolean LANGUAGE plpgsql IMMUTABLE AS 'BEGIN "
      "PERFORM m.note(); RETURN true; END'");
  const std::string id = id_of("m.lakes");
  // Replaces the first # and no other, which is enough because no statement above has two. The
  // text is taken by value, so the pairs keep theirs.
  const auto named = [&](std::string sql) {
    if (const size_t at = sql.find('#'); at != sql.npos) sql.replace(at, 1, id);
    return sql;
  };
  // Whoever reads the table himself runs what is in it.
  const auto lakes = [&] {
    GX_CONNECTION* const mallory = new_connection(mallory_);
    const std::string names = names_in_version(mallory, "m.lakes", "DEFAULT");
    GX_connection_free(mallory);
    return names;
  };
  for (const auto& [trap, cure] : traps) {
    SCOPED_TRACE(trap);
    // Two edits of m.lakes, each with three of towns behind it, make eight in a round. Those of
    // towns can be tidied up whatever hangs on m.lakes, and so give the first compress something
    // to do.
    for (const char* name : {"Aare", "Emme"}) {
      ASSERT_EQ(edit_lakes(name), GXE_SUCCESS);
      for (int i = 0; i < 3; ++i) ASSERT_EQ(edit(handle_, "towns"), GXE_SUCCESS);
    }
    // What the owner sees must be the same after the compress that leaves her edits alone and
    // after the one that moves them, so it is kept here before the trap goes in.
    const std::string seen = lakes();
    as_mallory(named(trap));
    EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
    // Also others may have to know whether a state has edits there.
    EXPECT_EQ(as_mallory("SELECT kob_store.kob_has_changes(" + id + ", '{0}')"), "f");
    // Two with rivers, and one for what was edited behind them.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_states"), "3");
    EXPECT_EQ(lakes(), seen);
    // The first call had other work and succeeded in spite of the trap. Now the edits of m.lakes
    // are all that is left, and the same call has to say so.
    EXPECT_EQ(GX_state_compress_tree(handle_), GXE_NO_PERMISSION);
    EXPECT_THAT(last_error(), testing::HasSubstr("edits of m.lakes, whose owner"));
    as_mallory(named(cure));
    EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
    // With the trap gone the edits leave the table of changes, and the names read below are still
    // the same: they have moved into the table and aren't lost.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM m.kob_v" + id), "0");
    EXPECT_EQ(lakes(), seen);
    EXPECT_EQ(caught(), "");
  }
}

// Who gets all rights on a table can let it run functions, and keeps them when the rights are gone.
TEST_F(PostgresqlErrands, RunNothingThatOthersPutOnTablesOfAdministrators) {
  // They reach m.trap() or m.note() by different ways: as the trigger's function, in its
  // condition, in a text that query_to_xml runs as a query, or in a table that a cascade gets to.
  // In some the trigger's own function isn't Mallory's, so looking at who owns that function
  // wouldn't be enough.
  const char* const traps[] = {
      "CREATE TRIGGER trap BEFORE INSERT ON towns FOR EACH ROW EXECUTE FUNCTION m.trap()",
      "CREATE TRIGGER trap BEFORE INSERT ON towns FOR EACH ROW WHEN (m.note() > 0) EXECUTE "
      "FUNCTION "
      "public.audit()",
      "CREATE TRIGGER trap BEFORE INSERT ON towns FOR EACH ROW WHEN (query_to_xml('SELECT "
      "m.note()', true, true, '') IS NOT NULL) EXECUTE FUNCTION public.audit()",
      "CREATE TRIGGER trap BEFORE INSERT ON towns FOR EACH ROW EXECUTE FUNCTION "
      "checkauthtrigger('id')",
      "CREATE TABLE m.of_towns (town integer REFERENCES towns ON UPDATE CASCADE); CREATE TRIGGER "
      "trap BEFORE UPDATE ON m.of_towns FOR EACH ROW EXECUTE FUNCTION m.trap()",
      "CREATE TRIGGER trap BEFORE DELETE ON shops FOR EACH ROW EXECUTE FUNCTION m.trap()"};
  // Extension postgis brings checkauthtrigger. The function logged() runs a statement made from
  // its trigger's argument, so whoever creates the trigger decides where it writes; that matters
  // at the end of the test. Deleting a town reaches shops through the foreign key.
  store_.psql(
      "CREATE EXTENSION IF NOT EXISTS postgis; CREATE FUNCTION public.audit() RETURNS trigger "
      "LANGUAGE plpgsql AS 'BEGIN RETURN NEW; END'; CREATE FUNCTION public.logged() RETURNS "
      "trigger "
      "LANGUAGE plpgsql AS 'BEGIN EXECUTE format(''INSERT INTO %s VALUES (1)'', TG_ARGV[0]); "
      "RETURN NEW; END'; CREATE FUNCTION public.is_wanted(t varchar) RETURNS boolean LANGUAGE sql "
      "AS 'SELECT t <> ''x'''; CREATE TABLE shops (town integer REFERENCES "
      "towns "
      "ON DELETE CASCADE)");
  for (const char* trap : traps) {
    SCOPED_TRACE(trap);
    ASSERT_EQ(edit(handle_, "towns", "DEFAULT", "Bern"), GXE_SUCCESS);
    store_.psql("GRANT ALL ON towns, shops TO " + mallory_);
    as_mallory(trap);
    // PostgreSQL asks for rights on a table when a trigger or a foreign key is made, and leaves
    // both in place when the rights are taken back.
    store_.psql("REVOKE ALL ON towns, shops FROM " + mallory_);
    GX_state_compress_tree(handle_);  // has states without edits to tidy up
    EXPECT_EQ(GX_state_compress_tree(handle_), GXE_NO_PERMISSION);
    EXPECT_EQ(caught(), "");
    store_.psql(
        "DROP TRIGGER IF EXISTS trap ON towns; DROP TRIGGER IF EXISTS trap ON shops; DROP TABLE IF "
        "EXISTS m.of_towns");
    // The edit that was refused goes through once the trap is dropped, so it was the trap and
    // nothing else that stopped it.
    EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
  }
  // The history of a table is written with its owner's rights whoever changes the table.
  ASSERT_EQ(run("CREATE TABLE lanes (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "lanes", "id"), 0);
  ASSERT_EQ(archive_table(handle_, "lanes", "past"), GXE_SUCCESS);
  // This insert goes through before the trap is there. The same one is refused below, which can
  // then only come from the trigger on past.
  ASSERT_EQ(run("INSERT INTO lanes (name) VALUES ('x')"), GXE_SUCCESS);
  store_.psql("GRANT ALL ON past TO " + mallory_);
  as_mallory("CREATE TRIGGER trap BEFORE INSERT ON past FOR EACH ROW EXECUTE FUNCTION m.trap()");
  EXPECT_EQ(run("INSERT INTO lanes (name) VALUES ('x')"), GXE_NO_PERMISSION);
  EXPECT_EQ(caught(), "");

  // His own ones are no matter.
  ASSERT_EQ(edit(handle_, "towns", "DEFAULT", "Biel"), GXE_SUCCESS);
  store_.psql(
      "CREATE TRIGGER audit BEFORE INSERT ON towns FOR EACH ROW WHEN (NEW.name <> '' AND "
      "pg_trigger_depth() = 0) EXECUTE FUNCTION public.audit(); CREATE TRIGGER changed BEFORE "
      "UPDATE ON towns FOR EACH ROW WHEN (OLD.* IS DISTINCT FROM NEW.*) EXECUTE FUNCTION "
      "public.audit(); CREATE TABLE log (n int); CREATE TRIGGER log BEFORE INSERT ON towns FOR "
      "EACH ROW EXECUTE FUNCTION public.logged('log'); CREATE EXTENSION moddatetime; ALTER TABLE "
      "towns ADD seen timestamp; CREATE TRIGGER seen BEFORE UPDATE ON towns FOR EACH ROW WHEN "
      "(public.is_wanted(NEW.name)) EXECUTE FUNCTION moddatetime(seen)");
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
  ASSERT_EQ(edit(handle_, "towns", "DEFAULT", "Chur"), GXE_SUCCESS);
  // Unless somebody else could have told his function what to do.
  store_.psql("GRANT ALL ON towns TO " + mallory_);
  // As in the loop, the first call may still find states without edits and succeed, so its result
  // says nothing. The second gets to the edit of towns.
  GX_state_compress_tree(handle_);
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_NO_PERMISSION);
  EXPECT_THAT(last_error(), testing::HasSubstr("REVOKE EXECUTE ON FUNCTION public.logged()"));
  // Her other rights on towns remain. Without TRIGGER she can't make a trigger that gives logged()
  // an argument of her choice, and that is enough.
  store_.psql("REVOKE TRIGGER ON towns FROM " + mallory_);
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
}

// That of others they do themselves, and what belongs to a table that is there stays, whatever the
// store knows of it.
TEST_F(PostgresqlErrands, TakeAwayWhatDroppedTablesLeave) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  // Each user gets the same four tables: roads and lanes with branches, rivers and brooks with a
  // history. Later one of each kind is dropped, and the other is merely forgotten by the registry.
  for (const auto& [user, schema] : {std::pair(handle_, "public."), {mallory, "m."}})
    for (const auto& [name, has_branches] :
         {std::pair("roads", true), {"lanes", true}, {"rivers", false}, {"brooks", false}}) {
      const std::string table = std::string(schema) + name;
      ASSERT_EQ(run(user, "CREATE TABLE " + table + " (name varchar(40))"), 0);
      if (has_branches) {
        ASSERT_EQ(register_with_branches(user, table.c_str()), 0);
      } else {
        ASSERT_EQ(register_table(user, table.c_str(), "id"), 0);
        ASSERT_EQ(archive_table(user, table.c_str(), (table + "_past").c_str()), 0);
      }
      ASSERT_EQ(run(user, "INSERT INTO " + table + " (name) VALUES ('x')"), 0);
    }
  GX_connection_free(mallory);
  // Gives the number of tables and of functions whose names begin with kob_, as in "5|3". In a
  // regular expression the underscore stands for itself, unlike in LIKE.
  const auto beside = [&](const std::string& schema) {
    return store_.psql(
        "SELECT (SELECT count(*) FROM pg_class WHERE relkind = 'r' AND relname ~ "
        "'^kob_' AND relnamespace = '" +
        schema +
        "'::regnamespace), (SELECT count(*) FROM pg_proc WHERE proname ~ "
        "'^kob_' AND pronamespace = '" +
        schema + "'::regnamespace)");
  };
  const std::string all = beside("m");
  // The pattern matches anywhere in the name, so the entries of lanes and brooks go in both
  // schemas, while these tables themselves stay.
  store_.psql(
      "DROP TABLE roads, rivers, m.roads, m.rivers; DELETE FROM kob_store.kob_registry WHERE "
      "table_name ~ 'lanes|brooks'");
  // Connecting is what tidies up, so the connection is freed at once. The administrator's clears
  // public and leaves m as it was counted before; hers does the same for m afterwards.
  GX_connection_free(new_connection());
  EXPECT_EQ(beside("public"), "5|3");  // edits are there still
  EXPECT_EQ(beside("m"), all);
  GX_connection_free(new_connection(mallory_));
  EXPECT_EQ(beside("m"), "5|3");
}

// Edits of branches get their moment on an errand, too, and so do entries of histories.
TEST_F(PostgresqlErrands, DoAllThatTheOwnerCouldDo) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(archive_table(mallory, "m.lakes", "m.past"), GXE_SUCCESS);
  ASSERT_EQ(edit(handle_, "m.lakes", "DEFAULT", "Aare"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT name FROM m.past"), "Aare");

  // He gives the table a column, which its edits get as well.
  EXPECT_EQ(run("ALTER TABLE m.lakes ADD COLUMN depth integer"), GXE_SUCCESS) << last_error();
  // Asks for the new column in the table of changes, where no statement of the test has put it.
  // Adding it to m.lakes must have brought it there.
  EXPECT_EQ(run(handle_, "SELECT depth FROM m.kob_v" + id_of("m.lakes")), GXE_SUCCESS)
      << last_error();
  ASSERT_EQ(edit(handle_, "m.lakes", "DEFAULT", "Reuss"), GXE_SUCCESS) << last_error();
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS) << last_error();
  EXPECT_EQ(store_.psql("SELECT string_agg(name, ' ' ORDER BY name) FROM m.lakes"), "Aare Reuss");

  ASSERT_EQ(run(mallory, "CREATE TABLE m.roads (name varchar(40))"), 0);
  ASSERT_EQ(register_with_branches(mallory, "m.roads"), 0);
  ASSERT_EQ(run(mallory, "INSERT INTO m.roads (name) VALUES ('A1')"), 0);
  GX_connection_free(mallory);
  // This trigger fires on updates, and posting the branch below updates m.roads. Everybody gets
  // rights on the table, so that the administrator may edit it like a user.
  as_mallory(
      "GRANT ALL ON m.roads TO PUBLIC; CREATE TRIGGER work AFTER UPDATE ON m.roads FOR EACH ROW "
      "EXECUTE FUNCTION m.trap()");
  int32_t draft = 0;
  ASSERT_EQ(make_branch(handle_, u"draft", &draft), 0);
  // Edits go to the draft until work_in is called with 0 again. In between the row is renamed
  // there, and m.roads gets the new name only by posting.
  ASSERT_EQ(work_in(handle_, draft), 0);
  ASSERT_EQ(rename_in_branch(handle_, "m.roads", u"name = 'A2'"), 0);
  ASSERT_EQ(work_in(handle_, 0), 0);
  GX_BRANCHINFO* branch = nullptr;
  double now = 0;
  ASSERT_EQ(GX_branchinfo_create(&branch), 0);
  // Posting and deleting both take the branch from this structure, so it has to be filled by the
  // number that make_branch gave, before either of them.
  ASSERT_EQ(GX_branch_get_info_by_id(handle_, draft, branch), 0);
  ASSERT_EQ(GX_connection_utc_time(handle_, &now), 0);
  EXPECT_EQ(GX_table_post_branch(handle_, u"m.roads", 0, branch, now), 0) << last_error();
  EXPECT_EQ(store_.psql("SELECT name FROM m.roads"), "A2");
  EXPECT_EQ(GX_branch_delete(handle_, branch), 0) << last_error();
  GX_branchinfo_free(branch);
  EXPECT_EQ(caught(), "");
}

}  // namespace
