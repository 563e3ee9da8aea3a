// An administrator logs in, or tidies up, in a PostgreSQL database where others have tables.
// Nothing that they have written runs with his rights then, and nothing that he makes there is his.
#include <future>
#include <optional>

#include "tests/support/archive.h"
#include "tests/support/mallory.h"
#include "tests/support/sleeper.h"
#include "tests/support/waits.h"

namespace {

using PostgresqlAdministrators = kob::test::WithMallory;

// PostgreSQL lets everybody give his own tables any trigger whose function he may call.
TEST_F(PostgresqlAdministrators, KeepTheTriggersOfTheStoreToThemselves) {
  EXPECT_EQ(store_.psql("SELECT string_agg(proname, ' ' ORDER BY proname) FROM pg_proc WHERE "
                        "pronamespace = 'kob_store'::regnamespace AND prorettype = "
                        "'trigger'::regtype AND has_function_privilege('public', oid, 'EXECUTE')"),
            "kob_check_base kob_count_edit kob_follow_row kob_note_edited kob_note_others");
  // What everybody may call with their rights. Who adds something here asks what a stranger could
  // do by it, with any argument, and in any transaction.
  EXPECT_EQ(store_.psql("SELECT string_agg(proname, ' ' ORDER BY proname) FROM pg_proc WHERE "
                        "pronamespace = 'kob_store'::regnamespace AND prosecdef AND "
                        "has_function_privilege('public', oid, 'EXECUTE')"),
            "kob_all_changes kob_analyze_as_store kob_changed_in kob_count_edit kob_end_unused "
            "kob_follow_as_store kob_follow_locks kob_follow_names "
            "kob_has_changes kob_hold_schemas kob_hold_writing kob_outdated_histories "
            "kob_pass_moment kob_runs_nothing kob_share_as_administrator kob_take_moment "
            "kob_write_as_store");
  // Nor does he keep schemas from another name in which he changes nothing.
  EXPECT_EQ(as_mallory("SELECT kob_store.kob_hold_schemas(reg_id) FROM kob_store.kob_registry"),
            "f");
  // He may have made one before the right was taken back.
  store_.psql("GRANT EXECUTE ON FUNCTION kob_store.kob_check_raster_column() TO " + mallory_);
  as_mallory(R"(
    CREATE TYPE m.number AS ENUM ('one');
    CREATE FUNCTION m.value(m.number) RETURNS bigint IMMUTABLE LANGUAGE plpgsql AS $$ BEGIN
      PERFORM m.note(); RETURN 1; END $$;
    CREATE CAST (m.number AS bigint) WITH FUNCTION m.value(m.number) AS IMPLICIT;
    CREATE TABLE m.bait (column_id m.number);
    CREATE TRIGGER bait BEFORE INSERT ON m.bait FOR EACH ROW
      EXECUTE FUNCTION kob_store.kob_check_raster_column();
    DO $$ BEGIN INSERT INTO m.bait VALUES ('one'); EXCEPTION WHEN insufficient_privilege THEN END $$)");
  EXPECT_EQ(caught(), "");
}

// The archives and branches of others are looked after by those themselves.
TEST_F(PostgresqlAdministrators, LogInWithoutAHandInTablesOfOthers) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  for (const char* table : {"m.parcels", "m.roads"})
    as_mallory(std::string("CREATE TABLE ") + table + " (name varchar(40))");
  ASSERT_EQ(register_table(mallory, "m.parcels", "id"), GXE_SUCCESS);
  ASSERT_EQ(kob::test::archive_table(mallory, "m.parcels", "m.past"), GXE_SUCCESS);
  ASSERT_EQ(register_with_branches(mallory, "m.roads"), GXE_SUCCESS);
  const auto id_of = [&](const std::string& table) {
    return store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = 'm." + table +
                       "'");
  };
  const std::string parcels = id_of("parcels"), roads_id = id_of("roads"),
                    function = "m.kob_branch_" + roads_id;
  for (const std::string& trap : {
           // All of the archive has to be compared, as after a restore, and is noted anew.
           "CREATE TRIGGER trap BEFORE INSERT ON m.kob_changed_" + parcels +
               " FOR EACH ROW EXECUTE FUNCTION m.trap(); ALTER TABLE m.past RENAME COLUMN id TO "
               "old; UPDATE kob_store.kob_archives SET copied_from = 1",
           // The function behind the triggers of a table with branches is missing, and seems old.
           "DROP FUNCTION " + function + "() CASCADE; CREATE FUNCTION " + function +
               "(integer) RETURNS integer LANGUAGE sql AS 'SELECT 1'; GRANT SELECT ON m.kob_b" +
               roads_id + " TO PUBLIC",
           // The same, and the branches lack a column.
           "CREATE TRIGGER kob_branch_insert_" + roads_id +
               " AFTER DELETE ON m.roads FOR EACH STATEMENT EXECUTE FUNCTION m.trap(); ALTER TABLE "
               "m.roads ADD COLUMN width integer",
       }) {
    SCOPED_TRACE(trap);
    as_mallory("INSERT INTO m.parcels (name) VALUES ('x'); " + trap);
    GX_CONNECTION* const admin = new_connection();
    tables();
    int32_t count = 0;
    char** all = nullptr;
    GX_table_list(admin, GX_SELECT_PRIVILEGE, &count, &all);
    GX_table_free_list(count, all);
    EXPECT_EQ(GX_state_compress_tree(admin), GXE_SUCCESS);
    GX_connection_free(admin);
    EXPECT_EQ(caught(), "");
    EXPECT_EQ(store_.psql("SELECT string_agg(oid::regprocedure::text, ' ') FROM pg_proc WHERE "
                          "pronamespace = 'm'::regnamespace AND proowner <> '" +
                          mallory_ + "'::regrole"),
              "");
  }
  GX_connection_free(mallory);
}

// He gives away a table, and forgets what lies beside it: its triggers still run with his rights.
TEST_F(PostgresqlAdministrators, LeaveNoRightsBehindWithATable) {
  store_.psql(
      "CREATE TABLE m.deeds (name text); CREATE TABLE m.roads (name text); "
      "CREATE TABLE public.lanes (name text)");
  ASSERT_EQ(register_table(handle_, "m.deeds", "id"), GXE_SUCCESS);
  ASSERT_EQ(kob::test::archive_table(handle_, "m.deeds", "m.past"), GXE_SUCCESS);
  for (const char* table : {"m.roads", "public.lanes"})
    ASSERT_EQ(register_with_branches(handle_, table), GXE_SUCCESS);
  const auto id_of = [&](const std::string& table) {
    return store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = '" + table +
                       "'");
  };
  const std::string deeds = id_of("m.deeds"), roads = id_of("m.roads"),
                    lanes = id_of("public.lanes");
  for (const char* table : {"m.deeds", "m.roads", "public.lanes"})
    store_.psql(std::string("ALTER TABLE ") + table + " OWNER TO " + mallory_);
  const auto branches = [](const std::string& id) {
    return "CREATE TABLE m.kob_b" + id + " (kob_state bigint, kob_gone integer, kob_post bigint, " +
           "name text, id integer, PRIMARY KEY (id, kob_state)); CREATE TRIGGER trap BEFORE INSERT "
           "ON m.kob_b" +
           id +
           " FOR EACH ROW EXECUTE FUNCTION m.trap(); UPDATE "
           "kob_store.kob_registry SET changes_id = 'm.kob_b" +
           id + "'::regclass WHERE reg_id = " + id + ";";
  };
  const struct {
    std::string table, trap;
  } cases[] = {
      {"m.deeds",
       "CREATE TABLE m.notes (tx xid8, is_first boolean, ids bigint[]); CREATE TRIGGER trap BEFORE "
       "INSERT ON m.notes FOR EACH ROW EXECUTE FUNCTION m.trap(); UPDATE kob_store.kob_archives "
       "SET "
       "notes_id = 'm.notes'::regclass"},
      {"m.roads", "DROP TABLE m.kob_b" + roads + ", m.kob_unsettled_" + roads +
                      "; CREATE TABLE m.kob_unsettled_" + roads + " (tx xid8 PRIMARY KEY);" +
                      branches(roads)},
      {"m.lanes", "ALTER TABLE public.lanes SET SCHEMA m;" + branches(lanes)},
  };
  const auto add_to = [&](const std::string& table) {
    GX_CONNECTION* const mallory = new_connection(mallory_);
    GX_STREAM* stream = nullptr;
    GX_stream_create(mallory, &stream);
    GX_stream_prepare_sql(stream, ("INSERT INTO " + table + " (name) VALUES ('x')").c_str());
    const int32_t status = GX_stream_execute(stream);
    GX_stream_free(stream);
    GX_connection_free(mallory);
    return status;
  };
  for (const char* table : {"m.deeds", "m.roads", "public.lanes"})
    EXPECT_EQ(add_to(table), GXE_SUCCESS) << table;
  EXPECT_EQ(store_.psql("SELECT count(*) FROM m.past"), "1");
  for (const auto& [table, trap] : cases) {
    SCOPED_TRACE(trap);
    as_mallory(trap);
    EXPECT_EQ(add_to(table), GXE_NO_PERMISSION);
    EXPECT_EQ(caught(), "");
  }
}

// Rights to what lies beside a table follow those to the table, one after the other. Meanwhile the
// history could get another name, and its own one go to a table of somebody else.
TEST_F(PostgresqlAdministrators, GiveRightsToTheTablesThatTheyMean) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  as_mallory("CREATE TABLE m.decoy (name varchar(40))");
  ASSERT_EQ(register_table(mallory, "m.decoy", "id"), GXE_SUCCESS);
  ASSERT_EQ(kob::test::archive_table(mallory, "m.decoy", "m.wages"), GXE_SUCCESS);
  GX_connection_free(mallory);
  as_mallory("GRANT SELECT, INSERT ON m.decoy TO PUBLIC");
  std::optional<kob::test::Sleeper> keeper(  // ... the first one waiting
      std::in_place, store_,
      "SET SESSION AUTHORIZATION " + mallory_ +
          "; BEGIN; GRANT SELECT ON SEQUENCE m.decoy_id_seq TO " + mallory_ +
          "; SELECT pg_sleep(2); ROLLBACK");
  const auto sharer = std::async(std::launch::async, [&] {
    as_mallory("SET enable_hashagg = off; SELECT kob_store.kob_share_as_administrator('m.decoy')");
  });
  kob::test::waits(sharer, store_);
  as_mallory("ALTER TABLE m.wages RENAME TO past");
  store_.psql("CREATE TABLE m.wages (pay integer)");
  keeper.reset();
  sharer.wait();
  EXPECT_EQ(store_.psql("SELECT relacl FROM pg_class WHERE oid = 'm.wages'::regclass"), "");
  EXPECT_EQ(store_.psql("SELECT has_table_privilege('public', 'm.past', 'SELECT')"), "t");
}

// Functions of theirs in triggers of others do what a row of these tells them.
TEST_F(PostgresqlAdministrators, TidyNothingThatCallsTheirOwnFunctionsForOthers) {
  const struct {
    std::string function;
    const char* is_safe;
  } cases[] = {{"kob_store.kob_empty_log()", "f"},
               {"kob_store.kob_check_base()", "t"},
               {"public.audit()", "f"},
               {"public.own_audit()", "f"}};
  for (const char* name : {"audit", "own_audit"})
    store_.psql(std::string("CREATE FUNCTION public.") + name +
                "() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END'");
  store_.psql("REVOKE EXECUTE ON FUNCTION own_audit() FROM PUBLIC");
  for (const auto& [function, is_safe] : cases) {
    as_mallory("DROP TABLE IF EXISTS m.lakes; CREATE TABLE m.lakes (logfile_id bigint)");
    store_.psql("CREATE TRIGGER act AFTER DELETE ON m.lakes FOR EACH ROW EXECUTE FUNCTION " +
                function);
    EXPECT_EQ(store_.psql("SELECT kob_store.kob_is_bare('m.lakes'::regclass, true)"), is_safe)
        << function;
  }
}

}  // namespace
