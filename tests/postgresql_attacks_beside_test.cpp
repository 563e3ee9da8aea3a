// Rights that owners give by usual statements, on more than they think of: on the server's own
// tables, and on what it keeps beside those of users.
#include <gmock/gmock.h>

#include "tests/support/archive.h"
#include "tests/support/mallory.h"
#include "tests/support/users.h"

namespace {

class PostgresqlAttacksBeside : public kob::test::WithMallory {
 protected:
  void make_tables(const std::string& schema = "public", GX_CONNECTION* owner = nullptr) {
    if (!owner) owner = handle_;
    const std::string roads = schema + ".roads", rivers = schema + ".rivers";
    for (const std::string& table : {roads, rivers})
      ASSERT_EQ(run(owner, "CREATE TABLE " + table + " (name varchar(40))"), 0);
    ASSERT_EQ(register_with_branches(owner, roads.c_str()), 0);
    ASSERT_EQ(register_table(owner, rivers.c_str(), "id"), 0);
    ASSERT_EQ(kob::test::archive_table(owner, rivers, schema + ".past"), 0);
  }
  // What PostgreSQL says to her.
  std::string try_as_mallory(const std::string& sql) const {
    return store_.psql("\\set ON_ERROR_STOP 0\nSET SESSION AUTHORIZATION " + mallory_ + ";" + sql);
  }
};

TEST_F(PostgresqlAttacksBeside, DefaultPrivilegesAreNotForTheStore) {
  const kob::test::TestStore other(path_);
  for (const char* things : {"TABLES", "SCHEMAS", "SEQUENCES", "FUNCTIONS"})
    other.psql(std::string("ALTER DEFAULT PRIVILEGES GRANT ALL ON ") + things + " TO " + mallory_);
  other.psql(
      "ALTER DEFAULT PRIVILEGES REVOKE EXECUTE ON FUNCTIONS FROM PUBLIC; ALTER DEFAULT PRIVILEGES "
      "GRANT ALL ON TABLES TO PUBLIC");
  GX_CONNECTION* const handle = connect(other.instance(), "");
  ASSERT_EQ(run(handle, "CREATE TABLE lakes (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle, "lakes", "id", GX_ROWID_ENGINE, true), 0);
  GX_connection_free(handle);
  const std::string acl =
      "SELECT string_agg(concat(n, ': ', ARRAY(SELECT unnest(acl)::text ORDER BY 1)), E'\\n' ORDER "
      "BY n) FROM (SELECT nspname, nspacl FROM "
      "pg_namespace UNION ALL SELECT oid::regclass::text, relacl FROM pg_class WHERE relnamespace "
      "IN ('kob'::regnamespace, 'kob_store'::regnamespace) UNION ALL SELECT "
      "oid::regprocedure::text, coalesce(proacl, acldefault('f', proowner)) FROM pg_proc WHERE "
      "pronamespace IN ('kob'::regnamespace, 'kob_store'::regnamespace)) own (n, acl) WHERE "
      "n ~ '^kob'";
  EXPECT_THAT(other.psql(acl), testing::Not(testing::HasSubstr(mallory_)));
  EXPECT_EQ(other.psql(acl), store_.psql(acl));
}

// GRANT ALL ON ALL TABLES gives the right TRIGGER also on what the server writes as the owner of a
// table, whoever changes its rows.
TEST_F(PostgresqlAttacksBeside, TriggersOfOthersStopTheServer) {
  make_tables();
  const std::string roads = id_of("public.roads"), rivers = id_of("public.rivers");
  store_.psql("GRANT ALL ON ALL TABLES IN SCHEMA public TO " + mallory_);
  const struct {
    const char* beside;
    const char* edited;
    const char* trigger;
  } cases[] = {
      {"kob_unsettled_#", "roads", "CREATE TRIGGER trap BEFORE INSERT"},
      {"kob_unsettled_#", "roads", "CREATE TRIGGER trap AFTER DELETE"},
      {"kob_b#", "roads", "CREATE TRIGGER trap BEFORE UPDATE"},
      {"kob_b#", "roads", "CREATE CONSTRAINT TRIGGER kob_settle_# AFTER UPDATE"},
      {"kob_changed_#", "rivers", "CREATE TRIGGER trap BEFORE INSERT"},
      {"past", "rivers", "CREATE TRIGGER trap BEFORE INSERT"},
      {"past", "rivers", "CREATE CONSTRAINT TRIGGER kob_archive_# AFTER INSERT"},
  };
  for (const auto& [beside, edited, trigger] : cases) {
    const std::string id = edited == std::string("roads") ? roads : rivers;
    const auto named = [&id](std::string text) {
      if (const size_t at = text.find('#'); at != text.npos) text.replace(at, 1, id);
      return text;
    };
    const std::string table = "public." + named(beside), made = named(trigger),
                      name = made.substr(made.find("TRIGGER ") + 8),
                      drop = "DROP TRIGGER " + name.substr(0, name.find(' ')) + " ON ",
                      add = "INSERT INTO public." + std::string(edited) + " (name) VALUES ('x')";
    SCOPED_TRACE(made + " ON " + table);
    as_mallory(made + " ON " + table + " FOR EACH ROW EXECUTE FUNCTION m.trap()");
    for (const char* begin : {"", "BEGIN ISOLATION LEVEL SERIALIZABLE; "})
      EXPECT_THAT(try_as_mallory(begin + add + "; COMMIT"),
                  testing::ContainsRegex(drop + "|REVOKE TRIGGER"));
    EXPECT_EQ(run(add.c_str()), GXE_NO_PERMISSION);
    store_.psql("ALTER TABLE rivers ADD more text DEFAULT clock_timestamp()");
    try_as_mallory(add);
    EXPECT_EQ(caught(), "");
    store_.psql(drop + table + "; ALTER TABLE rivers DROP more");
    EXPECT_EQ(try_as_mallory(add), "");
  }
  // She would be told of hers when it is too late.
  EXPECT_THAT(try_as_mallory("BEGIN ISOLATION LEVEL REPEATABLE READ; INSERT INTO roads (name) "
                             "VALUES ('x'); COMMIT"),
              testing::HasSubstr("REVOKE TRIGGER"));
  // The owner's next login takes back what he has not thought of.
  GX_connection_free(new_connection());
  EXPECT_EQ(as_mallory("BEGIN ISOLATION LEVEL REPEATABLE READ; INSERT INTO roads (name) VALUES "
                       "('x'); COMMIT"),
            "");
}

// Each member of a group writes functions for it. In tables of the group they run for all members,
// as PostgreSQL has it, but beside those of one of them nobody else has any.
TEST_F(PostgresqlAttacksBeside, GroupsWriteNothingForTheirMembers) {
  const std::string anna = store_.database() + "_anna", gis = store_.database() + "_gis";
  store_.psql("CREATE ROLE " + anna + " LOGIN; CREATE ROLE " + gis + "; GRANT " + gis + " TO " +
              anna + ", " + mallory_ + "; CREATE SCHEMA anna AUTHORIZATION " + anna +
              "; GRANT ALL ON SCHEMA anna, m TO " + gis);
  GX_CONNECTION* const owner = connect(store_.instance(), anna);
  make_tables("anna", owner);
  store_.psql("GRANT ALL ON ALL TABLES IN SCHEMA anna TO " + gis);
  const std::string as_group = "SET ROLE " + gis + ";",
                    trap = "CREATE TRIGGER trap BEFORE INSERT ON anna.";
  as_mallory(as_group +
             "CREATE FUNCTION m.trap_of_group() RETURNS trigger LANGUAGE plpgsql SET search_path = "
             "pg_catalog, pg_temp AS 'BEGIN PERFORM m.note(); RETURN NEW; END'");
  for (const auto& [edited, beside] :
       {std::pair{"roads", "kob_b" + id_of("anna.roads")}, {"rivers", std::string("past")}}) {
    EXPECT_THAT(try_as_mallory(as_group + trap + beside +
                               " FOR EACH ROW EXECUTE FUNCTION m.trap_of_group(); RESET ROLE; "
                               "INSERT INTO anna." +
                               edited + " (name) VALUES ('x')"),
                testing::HasSubstr("DROP TRIGGER trap ON anna." + beside));
    EXPECT_EQ(caught(), "") << beside;
  }

  // The planner may put the negator of an operator in its place.
  GX_CONNECTION* const mallory = connect(store_.instance(), mallory_);
  ASSERT_EQ(run(mallory, "CREATE TABLE m.lakes (name varchar(40))"), 0);
  ASSERT_EQ(register_table(mallory, "m.lakes", "id", GX_ROWID_ENGINE, true), 0);
  for (const char* name : {"Aare", "Biel"})
    ASSERT_EQ(kob::test::edit(mallory, "m.lakes", "DEFAULT", name), 0);
  GX_connection_free(mallory);
  as_mallory(
      "GRANT SELECT, INSERT, UPDATE, DELETE ON m.lakes TO " + anna +
      "; SELECT kob_store.kob_follow_rights('m.lakes');" + as_group +
      "CREATE FUNCTION m.differ(text, text) RETURNS boolean LANGUAGE plpgsql AS 'BEGIN "
      "PERFORM m.note(); RETURN true; END'; CREATE OPERATOR m.=== (FUNCTION = "
      "pg_catalog.texteq, LEFTARG = text, RIGHTARG = text, NEGATOR = OPERATOR(m.!==)); CREATE "
      "OPERATOR m.!== (FUNCTION = m.differ, LEFTARG = text, RIGHTARG = text, NEGATOR = "
      "OPERATOR(m.===)); RESET ROLE; ALTER TABLE m.lakes ADD CHECK (NOT (name::text "
      "OPERATOR(m.===) 'x'::text)) NOT VALID");
  EXPECT_NE(GX_state_compress_tree(owner), 0);
  EXPECT_EQ(caught(), "");
  GX_connection_free(owner);
  store_.psql("DROP OWNED BY " + anna + ", " + gis + " CASCADE; DROP ROLE " + anna + ", " + gis);
}

// Her trigger stays when her right to triggers is taken back, and works with what the owner has
// written for himself.
TEST_F(PostgresqlAttacksBeside, TriggersOfOwnersDoWhatHeHasSaid) {
  make_tables();
  store_.psql(
      "CREATE FUNCTION act() RETURNS trigger LANGUAGE plpgsql SET search_path = pg_catalog, "
      "pg_temp AS 'BEGIN IF TG_NARGS > 0 THEN EXECUTE TG_ARGV[0]; END IF; RETURN NEW; END'");
  for (const char* trigger : {"EXECUTE FUNCTION public.act('SELECT m.note()')",
                              "WHEN (m.note() > 0) EXECUTE FUNCTION public.act()"}) {
    SCOPED_TRACE(trigger);
    store_.psql("GRANT ALL ON rivers, past TO " + mallory_);
    as_mallory(std::string("CREATE TRIGGER told BEFORE INSERT ON past FOR EACH ROW ") + trigger);
    store_.psql("REVOKE TRIGGER ON past FROM " + mallory_);
    EXPECT_THAT(try_as_mallory("INSERT INTO rivers (name) VALUES ('x')"),
                testing::HasSubstr("DROP TRIGGER told"));
    EXPECT_EQ(caught(), "");
    store_.psql("DROP TRIGGER told ON past");
  }
}

// Whose function runs with the owner's rights could write it anew, and then change a row.
TEST_F(PostgresqlAttacksBeside, FunctionsThatRunAsTheOwnerAreHis) {
  make_tables();
  as_mallory(
      "CREATE FUNCTION m.code_of(t varchar) RETURNS varchar LANGUAGE plpgsql IMMUTABLE SET "
      "search_path = pg_catalog, pg_temp AS 'BEGIN RETURN lower(t); END'");
  store_.psql(
      "CREATE INDEX ON past (m.code_of(name)); ALTER TABLE roads ADD code text GENERATED ALWAYS AS "
      "(m.code_of(name)) STORED; GRANT SELECT, INSERT ON roads, rivers TO " +
      mallory_);
  const std::string add = "INSERT INTO roads (name) VALUES ('x')",
                    change = "INSERT INTO rivers (name) VALUES ('x')";
  for (const std::string& edit : {add, change})
    EXPECT_THAT(try_as_mallory(edit), testing::HasSubstr("ALTER FUNCTION m.code_of(character "
                                                         "varying) OWNER TO"));
  store_.psql("ALTER FUNCTION m.code_of OWNER TO current_user");
  EXPECT_EQ(try_as_mallory(add + "; " + change), "");
}

// Whoever doesn't see a trigger of hers is told by her right that there may be one. It goes with
// the trigger only, whoever has her rights looked through.
TEST_F(PostgresqlAttacksBeside, RightsToTriggersStayWithThem) {
  make_tables();
  store_.psql("GRANT ALL ON ALL TABLES IN SCHEMA public TO " + mallory_);
  as_mallory("CREATE TRIGGER trap BEFORE INSERT ON past FOR EACH ROW EXECUTE FUNCTION m.trap()");
  const std::string look =
      "SELECT kob_store.kob_follow_rights('rivers'); SELECT "
      "has_table_privilege('" +
      mallory_ + "', 'past', 'TRIGGER')";
  EXPECT_EQ(as_mallory(look), "t\nt");
  store_.psql("DROP TRIGGER trap ON past");
  EXPECT_EQ(as_mallory(look), "t\nf");
}

// The trigger of the server reads "kob_new", which is something temporary of hers without a
// transition table.
TEST_F(PostgresqlAttacksBeside, TriggersOfTheServerWorkForNobodyElse) {
  make_tables();
  const std::string roads = id_of("public.roads");
  store_.psql("GRANT ALL ON ALL TABLES IN SCHEMA public TO " + mallory_);
  EXPECT_THAT(
      try_as_mallory("CREATE VIEW pg_temp.kob_new AS SELECT m.note()::bigint AS kob_state; CREATE "
                     "TRIGGER more AFTER INSERT ON kob_b" +
                     roads + " FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_note_edited(" +
                     roads + "); INSERT INTO roads (name) VALUES ('x')"),
      testing::HasSubstr("DROP TRIGGER more"));
  EXPECT_EQ(caught(), "");
}

// PostgreSQL runs functions of a table's owner by itself, in whosever session, and what is constant
// in an index for each plan.
TEST_F(PostgresqlAttacksBeside, NobodyIsTrustedForHisSessionAlone) {
  store_.psql(
      "CREATE FUNCTION short(t varchar) RETURNS varchar LANGUAGE plpgsql IMMUTABLE AS $$ DECLARE r "
      "text; BEGIN r := left(t, 1); RETURN r; END $$; CREATE TABLE lanes (id serial PRIMARY KEY, "
      "name varchar(40), initial varchar GENERATED ALWAYS AS (short(name)) STORED); CREATE TABLE "
      "lakes (id serial PRIMARY KEY, name varchar(40)); CREATE INDEX ON lakes (name) WHERE name <> "
      "short('North'); GRANT ALL ON lanes, lanes_id_seq TO " +
      mallory_);
  ASSERT_EQ(register_with_branches(handle_, "lanes"), 0);
  ASSERT_EQ(register_table(handle_, "lakes", "id", GX_ROWID_ENGINE, true), 0);
  as_mallory(
      "CREATE FUNCTION m.write() RETURNS void LANGUAGE plpgsql AS $$ BEGIN SET CONSTRAINTS "
      "ALL IMMEDIATE; INSERT INTO public.lanes (name) VALUES ('x'); EXCEPTION WHEN "
      "insufficient_privilege THEN END $$; "
      "CREATE FUNCTION m.write(i integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN "
      "IF session_user <> '" +
      mallory_ +
      "' THEN PERFORM m.write(); END IF; RETURN i; END $$; CREATE TABLE m.t (i integer); CREATE "
      "INDEX ON m.t (m.write(i)); INSERT INTO m.t VALUES (1)");
  store_.psql("ANALYZE m.t");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM lanes"), "0");

  // A sequence tells it even when all else is undone.
  as_mallory(
      "CREATE SEQUENCE m.ran; CREATE FUNCTION m.run() RETURNS boolean LANGUAGE plpgsql AS $$ BEGIN "
      "IF current_user <> '" +
      mallory_ +
      "' THEN PERFORM nextval('m.ran'); END IF; RETURN true; END $$; CREATE DOMAIN pg_temp.text AS "
      "pg_catalog.text CHECK (m.run()); SELECT public.short('x'); SELECT "
      "kob_store.kob_has_changes(" +
      id_of("public.lakes") + ", '{1}')");
  EXPECT_EQ(store_.psql("SELECT is_called FROM m.ran"), "f");
}

// ALTER TABLE ... SET SCHEMA leaves behind what the server has beside a table, where she could put
// her own in its place.
TEST_F(PostgresqlAttacksBeside, TablesThatMoveAreGuestsUntilAllHasFollowed) {
  make_tables("m");
  ASSERT_EQ(run("CREATE TABLE m.lakes (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "m.lakes", "id", GX_ROWID_ENGINE, true), 0);
  ASSERT_EQ(run("CREATE TABLE banks (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "banks", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "banks", "banks_before"), 0);
  const std::string guests =
      "SELECT string_agg(t, ' ' ORDER BY t) FROM (SELECT table_id::text AS t FROM "
      "kob_store.kob_registry WHERE kob_store.kob_is_guest(reg_id)) guests";
  EXPECT_EQ(store_.psql(guests), "m.lakes m.rivers m.roads");
  store_.psql(
      "ALTER TABLE m.roads SET SCHEMA public; ALTER TABLE m.rivers SET SCHEMA public; ALTER TABLE "
      "m.lakes SET SCHEMA public; ALTER TABLE m.past SET SCHEMA public; ALTER TABLE banks SET "
      "SCHEMA m; GRANT SELECT, INSERT, UPDATE, DELETE ON roads, rivers TO " +
      mallory_);
  EXPECT_EQ(store_.psql(guests), "lakes m.banks rivers roads");
  const std::string add =
      "INSERT INTO public.roads (name) VALUES ('x'); INSERT INTO public.rivers (name) VALUES ('x')";
  EXPECT_EQ(try_as_mallory(add), "");
  GX_connection_free(new_connection());
  EXPECT_EQ(store_.psql(guests), "m.banks");
  EXPECT_EQ(store_.psql("SELECT string_agg(name, ' ') FROM (SELECT relname AS name FROM pg_class "
                        "WHERE relnamespace = 'm'::regnamespace AND relkind = 'r' UNION ALL SELECT "
                        "proname FROM pg_proc WHERE pronamespace = 'm'::regnamespace) there WHERE "
                        "name ~ '^kob_' AND name !~ '_" +
                        id_of("m.banks") + "$'"),
            "");
  EXPECT_EQ(try_as_mallory(add), "");
  EXPECT_EQ(run("INSERT INTO m.banks (name) VALUES ('x')"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT (SELECT count(*) FROM past), (SELECT count(*) FROM banks_before), "
                        "(SELECT count(*) FROM kob_b" +
                        id_of("public.roads") + ")"),
            "2|1|2");
}

// Who edits a table works with what lies beside it, by its name.
TEST_F(PostgresqlAttacksBeside, EditorsStayOutOfSchemasThatTablesHaveLeft) {
  const std::string anna = store_.database() + "_anna";
  ASSERT_EQ(run("CREATE TABLE m.lakes (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "m.lakes", "id", GX_ROWID_ENGINE, true), 0);
  store_.psql("CREATE ROLE " + anna +
              " LOGIN; GRANT SELECT, INSERT, UPDATE, DELETE ON m.lakes TO " + anna +
              "; SELECT kob_store.kob_follow_rights('m.lakes')");
  GX_CONNECTION* const editor = new_connection(anna);
  EXPECT_EQ(kob::test::edit(editor, "m.lakes"), 0);
  store_.psql("ALTER TABLE m.lakes SET SCHEMA public");
  EXPECT_EQ(kob::test::edit(editor, "public.lakes"), GXE_RELEASE_UNSUPPORTED);
  GX_connection_free(new_connection());
  EXPECT_EQ(kob::test::edit(editor, "public.lakes"), 0);
  GX_connection_free(editor);
  store_.psql("DROP OWNED BY " + anna + "; DROP ROLE " + anna);
}

// Each role takes back only what it has given.
TEST_F(PostgresqlAttacksBeside, RightsGoWithThoseOnTheTable) {
  const std::string keeper = store_.database() + "_keeper", anna = store_.database() + "_anna",
                    may =
                        "SELECT string_agg(DISTINCT relname, ' ') FROM pg_class, "
                        "aclexplode(relacl) WHERE relnamespace IN ('a'::regnamespace, "
                        "'b'::regnamespace) AND grantee = '" +
                        mallory_ + "'::regrole";
  {
    const kob::test::TestStore other(path_);
    other.psql("CREATE ROLE " + keeper + " LOGIN; CREATE ROLE " + anna + " LOGIN; ALTER DATABASE " +
               other.database() + " OWNER TO " + keeper + "; CREATE SCHEMA a AUTHORIZATION " +
               anna + "; CREATE SCHEMA b AUTHORIZATION " + anna +
               "; GRANT USAGE ON SCHEMA a, b TO PUBLIC");
    GX_CONNECTION* const owner = connect(other.instance(), keeper);
    ASSERT_EQ(run(owner, "CREATE TABLE public.first (name varchar(40))"), 0);
    ASSERT_EQ(register_table(owner, "public.first", "id", GX_ROWID_ENGINE, true), 0);
    GX_CONNECTION* handle = connect(other.instance(), anna);
    make_tables("a", handle);
    ASSERT_EQ(run(handle, "CREATE TABLE a.lakes (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle, "a.lakes", "id", GX_ROWID_ENGINE, true), 0);
    const std::string as_anna = "SET SESSION AUTHORIZATION " + anna + "; ",
                      as_mallory = "RESET SESSION AUTHORIZATION; SET SESSION AUTHORIZATION " +
                                   mallory_ + "; ",
                      follow =
                          "SELECT count(kob_store.kob_follow_rights(table_id)) FROM "
                          "kob_store.kob_registry WHERE table_name ~ '^[ab]'; ";
    const auto log_in = [&] {
      GX_connection_free(handle);
      handle = connect(other.instance(), anna);
    };
    log_in();
    // By the owner of the store, who has given them.
    other.psql(as_anna + "GRANT SELECT, INSERT, UPDATE, DELETE ON a.roads, a.rivers, a.lakes TO " +
               mallory_ + "; " + as_mallory + follow);
    EXPECT_THAT(other.psql(may), testing::HasSubstr("kob_v"));
    other.psql(as_anna + "REVOKE ALL ON a.roads, a.rivers, a.lakes FROM " + mallory_);
    log_in();
    EXPECT_EQ(other.psql(may), "");
    // By her, who has given them on.
    other.psql(as_anna + "GRANT ALL ON ALL TABLES IN SCHEMA a TO " + mallory_ +
               " WITH GRANT OPTION; " + as_mallory + "GRANT SELECT ON a.past TO PUBLIC; " +
               "RESET SESSION AUTHORIZATION; " + as_anna +
               "REVOKE ALL ON a.roads, a.rivers, a.lakes FROM " + mallory_ + " CASCADE");
    log_in();
    EXPECT_EQ(other.psql(may), "");
    // Where the table has gone without its edits.
    other.psql(as_anna + "GRANT SELECT ON a.roads, a.lakes TO " + mallory_ + "; " + follow +
               "ALTER TABLE a.roads SET SCHEMA b; ALTER TABLE a.lakes SET SCHEMA b; REVOKE ALL ON "
               "b.roads, b.lakes FROM " +
               mallory_ + "; " + follow);
    EXPECT_EQ(other.psql(may), "");
    // Who adds rows without ids doesn't set the counter to its end.
    other.psql(as_anna + "GRANT INSERT (name) ON b.lakes TO " + mallory_ + "; " + follow);
    EXPECT_EQ(other.psql("SELECT has_sequence_privilege('" + mallory_ +
                         "', 'b.lakes_id_seq', 'USAGE'), has_sequence_privilege('" + mallory_ +
                         "', 'b.lakes_id_seq', 'UPDATE')"),
              "t|f");
    GX_connection_free(handle);
    GX_connection_free(owner);
  }
  store_.psql("DROP ROLE " + keeper + ", " + anna);
}

// Who may read a table may read what lies beside it, and have views and columns that need it.
TEST_F(PostgresqlAttacksBeside, UsesByOthersKeepNothingThere) {
  make_tables();
  ASSERT_EQ(run("CREATE TABLE lakes (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "lakes", "id", GX_ROWID_ENGINE, true), 0);
  store_.psql("GRANT SELECT ON roads, rivers, lakes TO " + mallory_ +
              "; SELECT kob_store.kob_follow_rights(table_id) FROM kob_store.kob_registry");
  const std::string roads = id_of("public.roads"), rivers = id_of("public.rivers"),
                    edits = "public.kob_v" + id_of("public.lakes");
  for (const std::string& beside :
       {"public.kob_unsettled_" + roads, "public.kob_b" + roads, "public.kob_changed_" + rivers,
        std::string("public.past"), edits}) {
    EXPECT_THAT(try_as_mallory("CREATE TABLE m.uses (r " + beside + ")"),
                testing::HasSubstr("permission denied for type"));
    // No right is asked for this.
    as_mallory("CREATE VIEW m.\"" + beside + "\" AS SELECT 1 AS one FROM " + beside);
  }
  as_mallory("CREATE VIEW m.calls AS SELECT 1 AS one WHERE public.kob_write_" + rivers +
             "() IS NULL; CREATE VIEW m.groups AS SELECT id, kob_state, name FROM " + edits +
             " GROUP BY id, kob_state");
  // Keys go over to the new column.
  store_.psql("ALTER TABLE lakes ALTER id TYPE bigint");
  EXPECT_EQ(kob::test::edit(handle_, "lakes", "DEFAULT", "Aare"), 0);
  EXPECT_EQ(GX_registration_make_single_version(handle_, "DEFAULT", "lakes"), 0);
  EXPECT_EQ(GX_archive_delete(handle_, "rivers", 0), 0);
  for (const char* table : {"roads", "rivers", "lakes"})
    EXPECT_EQ(GX_table_delete(handle_, table), 0) << table;
}

// Who writes first after a column has got another type gives the former values that type.
TEST_F(PostgresqlAttacksBeside, SettingsOfOthersChangeNoHistory) {
  make_tables();
  store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON roads, rivers TO " + mallory_);
  for (const char* table : {"rivers", "roads"})
    store_.psql("ALTER TABLE " + std::string(table) +
                " ADD length float8, ADD made date, ADD seen timestamptz; INSERT INTO " + table +
                " VALUES ('x', 1, 1234.5678, '2026-02-03', '2026-01-01 12:00+00'); UPDATE " +
                table + " SET name = 'y'; ALTER TABLE " + table +
                " ALTER length TYPE text, ALTER made TYPE text, ALTER seen TYPE timestamp");
  const std::string edit =
      "SET timezone = 'Pacific/Kiritimati'; SET extra_float_digits = -15; SET datestyle = German; "
      "UPDATE rivers SET name = 'z'; UPDATE roads SET name = 'z'";
  // The history waits for others, and is no worse for it.
  GX_CONNECTION* const reader = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(reader), 0);
  ASSERT_EQ(run(reader, "SELECT * FROM past"), 0);
  EXPECT_THAT(try_as_mallory("SET lock_timeout = 100; " + edit),
              testing::HasSubstr("lock timeout"));
  ASSERT_EQ(GX_connection_rollback_transaction(reader), 0);
  GX_connection_free(reader);
  EXPECT_EQ(as_mallory(edit), "");
  for (const std::string& beside : {std::string("past"), "kob_b" + id_of("public.roads")})
    EXPECT_EQ(
        store_.psql("SELECT DISTINCT length, made, seen FROM " + beside + " WHERE length <> ''"),
        "1234.5678|2026-02-03|2026-01-01 12:00:00");
}

// PostgreSQL reads a name in small letters where it is no text of its own.
TEST_F(PostgresqlAttacksBeside, RolesAreNotTakenForThoseInOtherLetters) {
  const std::string small = store_.database() + "_admin",
                    big = "\"" + store_.database() + "_Admin\"";
  store_.psql("CREATE ROLE " + small + " LOGIN; CREATE ROLE " + big +
              " LOGIN SUPERUSER; GRANT CREATE ON SCHEMA public TO " + small);
  const int next = std::stoi(store_.psql("SELECT max(reg_id) + 1 FROM kob_store.kob_registry"));
  store_.psql("SET SESSION AUTHORIZATION " + small + "; CREATE FUNCTION public.kob_branch_" +
              std::to_string(next) +
              "() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END'");
  GX_CONNECTION* const admin = new_connection(big);
  ASSERT_EQ(run(admin, "CREATE TABLE roads (name varchar(40))"), 0);
  EXPECT_EQ(register_with_branches(admin, "roads"), GXE_NO_PERMISSION);
  GX_connection_free(admin);
  store_.psql("REASSIGN OWNED BY " + small + ", " + big + " TO current_user; DROP OWNED BY " +
              small + ", " + big + "; DROP ROLE " + small + ", " + big);
}

}  // namespace
