// What the owner of a table in a shared PostgreSQL database could put beside it, or into it, so
// that it runs with the rights of others.
#include <gmock/gmock.h>

#include <cstring>

#include "tests/support/archive.h"
#include "tests/support/mallory.h"
#include "tests/support/users.h"

namespace {

using PostgresqlAttacks = kob::test::WithMallory;

// Only what stands in a list: whatever isn't known to be harmless may read what the table's owner
// names, such as a view of hers.
TEST_F(PostgresqlAttacks, TablesOfOthersAreSafeWithFewThings) {
  const struct {
    const char* sql;
    bool can_be_read, can_be_written;
  } cases[] = {
      {"ALTER TABLE m.lakes ADD depth numeric(5,1) DEFAULT 1 CHECK (depth BETWEEN 0 AND 999), ADD "
       "seen date DEFAULT current_date, ADD kind text CHECK (kind IN ('lake', 'pond') OR "
       "coalesce(upper(kind), '') = 'X'), ADD key uuid DEFAULT gen_random_uuid(), ADD tags text[], "
       "ADD until tstzrange; CREATE INDEX ON m.lakes (lower(name)) WHERE name IS NOT NULL",
       true, true},
      // Types of hers, for which she has made no functions.
      {"ALTER TABLE m.lakes ADD kind m.kind DEFAULT 'lake' CHECK (kind IN ('lake', 'pond')), ADD "
       "kinds m.kind[] DEFAULT '{lake}', ADD size m.size, ADD sizes m.size[]; CREATE INDEX ON "
       "m.lakes (kind) WHERE kind <> 'pond'",
       true, true},
      {"ALTER TABLE m.lakes ADD trap m.cast_kind", false, false},
      {"ALTER TABLE m.lakes ADD trap m.cast_kind[]", false, false},
      {"ALTER TABLE m.lakes ADD trap m.cast_size", false, false},
      {"ALTER TABLE m.lakes ADD trap m.checked_size", false, false},
      {"ALTER TABLE m.lakes ADD trap m.checked_size[]", false, false},
      {"ALTER TABLE m.lakes ADD trap m.caught", false, false},
      // A copy of the condition would call what a cast does by then, and read a row by its new
      // columns.
      {"ALTER TABLE m.lakes ADD kind m.kind CHECK (hashenum(kind) <> 0)", false, false},
      {"ALTER TABLE m.lakes ADD size m.size DEFAULT '(1,lake)'", false, false},
      {"CREATE INDEX ON m.lakes USING gin (to_tsvector('simple', kob_store.kob_words(name)))", true,
       true},
      {"ALTER TABLE m.lakes ADD shape geometry CHECK (ST_SRID(shape) = 4326)", true, true},
      {"CREATE TRIGGER act BEFORE UPDATE ON m.lakes EXECUTE FUNCTION kob_store.kob_check_base()",
       true, true},
      {"CREATE TRIGGER act AFTER DELETE ON m.lakes FOR EACH ROW EXECUTE FUNCTION "
       "kob_store.kob_empty_log()",
       true, false},
      // Of superusers, and harmless as it seems.
      {"CREATE TRIGGER act AFTER DELETE ON m.lakes FOR EACH ROW EXECUTE FUNCTION public.audit()",
       true, false},
      {"CREATE INDEX ON m.lakes (id) WHERE public.looks_up('m.evil') > 0", false, false},
      {"ALTER TABLE m.lakes ADD trap xml DEFAULT query_to_xml('SELECT 1', true, true, '')", false,
       false},
      {"ALTER TABLE m.lakes ADD trap public.checked", false, false},
      {"ALTER TABLE m.lakes ADD trap public.checked[]", false, false},
      {"CREATE INDEX ON m.lakes (id) WHERE m.fixed() > 0", false, false},
      // PostGIS looks into a table for the reference that such a text names.
      {"ALTER TABLE m.lakes ADD CHECK (ST_SRID(geometry(name)) > 0)", false, false},
      {"ALTER TABLE m.lakes ADD CHECK (ST_SRID(name::geometry) > 0)", false, false},
      // What stands behind the operator is PostgreSQL's own, but not behind its negator.
      {"CREATE INDEX ON m.lakes (id) WHERE NOT id OPERATOR(m.===) 2", false, false},
      // It stays silent, but for whom?
      {"CREATE TRIGGER act AFTER DELETE ON m.lakes FOR EACH STATEMENT WHEN "
       "(kob_store.kob_is_noted(1)) EXECUTE FUNCTION m.trap()",
       true, false},
  };
  store_.psql(R"(CREATE EXTENSION IF NOT EXISTS postgis;
    CREATE FUNCTION public.audit() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END';
    CREATE FUNCTION public.looks_up(text) RETURNS int LANGUAGE plpgsql IMMUTABLE AS 'BEGIN RETURN 1; END';
    CREATE DOMAIN public.checked AS integer CHECK (public.looks_up('m.evil') > 0))");
  as_mallory(R"(
    CREATE TYPE m.kind AS ENUM ('lake', 'pond'); CREATE TYPE m.size AS (long integer, kind m.kind);
    CREATE CAST (varchar AS m.kind) WITH INOUT AS IMPLICIT;
    CREATE TYPE m.cast_kind AS ENUM ('lake'); CREATE TYPE m.cast_size AS (long integer);
    CREATE FUNCTION m.text_of(m.cast_kind) RETURNS text LANGUAGE sql AS 'SELECT m.note()::text';
    CREATE FUNCTION m.text_of(m.cast_size) RETURNS text LANGUAGE sql AS 'SELECT m.note()::text';
    CREATE CAST (m.cast_kind AS text) WITH FUNCTION m.text_of(m.cast_kind);
    CREATE CAST (m.cast_size AS text) WITH FUNCTION m.text_of(m.cast_size);
    CREATE DOMAIN m.length AS integer CHECK (m.note() > 0);
    CREATE TYPE m.checked_size AS (long m.length))");
  as_mallory(
      "CREATE FUNCTION m.fixed() RETURNS int IMMUTABLE LANGUAGE sql AS 'SELECT 1'; "
      "CREATE FUNCTION m.differs(bigint, integer) RETURNS boolean IMMUTABLE LANGUAGE sql AS "
      "'SELECT true'; CREATE OPERATOR m.=== (LEFTARG = bigint, RIGHTARG = integer, FUNCTION "
      "= int84eq, NEGATOR = OPERATOR(m.!==)); CREATE OPERATOR m.!== (LEFTARG = bigint, "
      "RIGHTARG = integer, FUNCTION = m.differs, NEGATOR = OPERATOR(m.===))");
  for (const auto& [sql, can_be_read, can_be_written] : cases) {
    as_mallory("DROP TABLE IF EXISTS m.lakes; CREATE TABLE m.lakes (id bigint, name text)");
    store_.psql(sql);
    const std::string answer =
                          std::string(can_be_read ? "t|" : "f|") + (can_be_written ? "t" : "f"),
                      ask =
                          "SELECT kob_store.kob_is_bare('m.lakes'::regclass, false), "
                          "kob_store.kob_is_bare('m.lakes'::regclass, true);";
    EXPECT_EQ(store_.psql(ask + "SET standard_conforming_strings = off;" + ask),
              answer + "\n" + answer)
        << sql;
  }
}

// Whatever somebody has set before he calls them.
TEST_F(PostgresqlAttacks, FunctionsOfTheStoreMeanTheSameInAllSessions) {
  EXPECT_EQ(store_.psql("SELECT string_agg(proname, ' ') FROM pg_proc WHERE pronamespace IN "
                        "('kob'::regnamespace, 'kob_store'::regnamespace) AND (prosecdef AND "
                        "concat(proconfig) !~ 'search_path=' OR strpos(prosrc, chr(92)) > 0 AND "
                        "concat(proconfig) !~ 'standard_conforming_strings=on')"),
            "");
}

// A group owns the schema and may make none. She is in it, and may.
TEST_F(PostgresqlAttacks, SchemasKeepTheirNamesWhileTablesThereAreLookedAt) {
  const std::string team = store_.database() + "_team";
  store_.psql("CREATE ROLE " + team + "; CREATE SCHEMA t AUTHORIZATION " + team + "; GRANT " +
              team + " TO " + mallory_ + "; GRANT CREATE ON DATABASE " + store_.database() +
              " TO " + mallory_);
  as_mallory("CREATE TABLE t.lakes (name text)");
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("SELECT kob_store.kob_hold_safe('t.lakes', false)"), GXE_SUCCESS);
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run(mallory, "SET lock_timeout = 300"), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "ALTER SCHEMA t RENAME TO u"), GXE_LOCK_CONFLICT);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "ALTER SCHEMA t RENAME TO u"), GXE_SUCCESS);
  GX_connection_free(mallory);
  store_.psql("DROP OWNED BY " + team + " CASCADE; DROP ROLE " + team);
}

// Who gets a schema gets no rights of those who have tables there.
TEST_F(PostgresqlAttacks, SchemasAreGivenWithoutTheRightsOfTheirGuests) {
  const std::string anna = store_.database() + "_anna";
  store_.psql("CREATE ROLE " + anna + " LOGIN; CREATE SCHEMA s; GRANT ALL ON SCHEMA s TO " + anna);
  GX_CONNECTION* const handle = new_connection(anna);
  ASSERT_EQ(run(handle, "CREATE TABLE s.roads (name varchar(40))"), 0);
  ASSERT_EQ(register_with_branches(handle, "s.roads"), 0);
  EXPECT_EQ(run(handle, "INSERT INTO s.roads (name) VALUES ('x')"), GXE_SUCCESS);
  store_.psql("ALTER SCHEMA s OWNER TO " + mallory_);
  EXPECT_EQ(run(handle, "INSERT INTO s.roads (name) VALUES ('x')"), GXE_SUCCESS);
  const std::string unsettled = "s.kob_unsettled_" + id_of("s.roads");
  as_mallory("DROP TABLE " + unsettled + "; CREATE TABLE " + unsettled +
             " (tx xid8 PRIMARY KEY); GRANT ALL ON " + unsettled +
             " TO PUBLIC; CREATE TRIGGER trap AFTER INSERT ON " + unsettled +
             " FOR EACH STATEMENT EXECUTE FUNCTION m.trap()");
  EXPECT_EQ(run(handle, "INSERT INTO s.roads (name) VALUES ('x')"), GXE_NO_PERMISSION);
  EXPECT_EQ(caught(), "");
  GX_connection_free(handle);
  store_.psql("DROP OWNED BY " + anna + " CASCADE; DROP ROLE " + anna);
}

// Who reconciles a branch reads the tables that were edited there, not only the edits.
TEST_F(PostgresqlAttacks, BranchesWaitForTablesInWhichNothingWouldRun) {
  const std::string editor = store_.database() + "_editor";
  store_.psql("CREATE ROLE " + editor + " LOGIN");
  GX_CONNECTION* const mallory = new_connection(mallory_);
  as_mallory("CREATE TYPE m.kind AS ENUM ('road', 'path')");
  ASSERT_EQ(run(mallory, "CREATE TABLE m.roads (name varchar(40), kind m.kind DEFAULT 'path')"), 0);
  ASSERT_EQ(register_with_branches(mallory, "m.roads"), 0);
  const std::string id = id_of("m.roads"),
                    first = "(SELECT max(branch_id) << 40 FROM kob_store.kob_branches)",
                    concerns = "SELECT kob_store.kob_concerns(" + id + ", ARRAY[" + first + ", " +
                               first + " + 99])";
  store_.psql(
      "INSERT INTO kob_store.kob_branches (name, owner, flags, description, service_name, "
      "branch_guid) VALUES ('draft', current_user, 1, '', '', ''); INSERT INTO m.kob_b" +
      id + " (kob_state, kob_gone, id) VALUES (" + first + " + 1, 0, 1)");
  as_mallory("GRANT ALL ON m.roads, m.kob_b" + id + " TO " + editor);
  GX_CONNECTION* const other = new_connection(editor);
  EXPECT_EQ(run(other, concerns), GXE_SUCCESS);
  as_mallory(
      "CREATE FUNCTION m.fixed(bigint) RETURNS integer IMMUTABLE LANGUAGE sql AS 'SELECT 1'; "
      "CREATE INDEX ON m.roads (id) WHERE m.fixed(id) > 0");
  EXPECT_EQ(run(other, concerns), GXE_NO_PERMISSION);
  as_mallory(
      "DROP INDEX m.roads_id_idx; CREATE FUNCTION m.text_of(m.kind) RETURNS text LANGUAGE sql AS "
      "'SELECT m.note()::text'; CREATE CAST (m.kind AS text) WITH FUNCTION m.text_of(m.kind)");
  EXPECT_EQ(run(other, concerns), GXE_NO_PERMISSION);
  EXPECT_EQ(store_.psql("SELECT kob_store.kob_strange_part('m.roads'::regclass, false)"),
            "the cast from m.kind to text in the column \"kind\"");
  for (GX_CONNECTION* handle : {mallory, other}) GX_connection_free(handle);
  store_.psql("DROP OWNED BY " + editor + "; DROP ROLE " + editor);
}

// What lies beside her table may look as if any branch had edits there.
TEST_F(PostgresqlAttacks, BranchesWaitForNoEditsThatNobodyMade) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run(mallory, "CREATE TABLE m.roads (name varchar(40))"), 0);
  ASSERT_EQ(register_with_branches(mallory, "m.roads"), 0);
  GX_connection_free(mallory);
  int32_t id = 0;
  ASSERT_EQ(kob::test::make_branch(handle_, u"draft", &id), 0);
  const std::string entries = "m.kob_b" + id_of("m.roads");
  as_mallory("DROP TRIGGER kob_note_edited ON " + entries + "; INSERT INTO " + entries +
             " (kob_state, kob_gone, id) VALUES ((" + std::to_string(id) +
             "::bigint << 40) + 1, 0, 1); CREATE TRIGGER trap BEFORE INSERT OR DELETE ON " +
             entries + " FOR EACH ROW EXECUTE FUNCTION m.trap()");
  GX_BRANCHINFO* branch = nullptr;
  GX_branchinfo_create(&branch);
  ASSERT_EQ(GX_branch_get_info_by_id(handle_, id, branch), 0);
  EXPECT_EQ(GX_branch_delete(handle_, branch), 0);
  GX_branchinfo_free(branch);
  EXPECT_EQ(caught(), "");
}

// Rights that are often given: to all functions of a schema, and all rights to a table.
TEST_F(PostgresqlAttacks, UsualGrantsGiveNoMoreThanTheySay) {
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(40))"), 0);
  ASSERT_EQ(register_with_branches(handle_, "roads"), 0);
  store_.psql("GRANT EXECUTE ON ALL FUNCTIONS IN SCHEMA public TO " + mallory_ +
              "; GRANT ALL ON towns TO " + mallory_);
  // The types of her table have casts of hers.
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run(mallory, "CREATE TABLE m.own (name varchar(40), id bigint)"), 0);
  ASSERT_EQ(run(mallory,
                "CREATE TRIGGER enter AFTER INSERT ON m.own REFERENCING NEW TABLE AS kob_new FOR "
                "EACH STATEMENT EXECUTE FUNCTION public.kob_branch_" +
                    id_of("public.roads") + "()"),
            GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "INSERT INTO m.own VALUES ('x', 1)"), GXE_NO_PERMISSION);
  EXPECT_EQ(run("INSERT INTO roads (name) VALUES ('x')"), GXE_SUCCESS);
  GX_connection_free(mallory);

  const std::string concerns =
      "SELECT kob_store.kob_concerns(" + id_of("public.towns") + ", '{1}')";
  EXPECT_EQ(run(handle_, concerns), GXE_SUCCESS);
  as_mallory(
      "CREATE TRIGGER trap BEFORE INSERT ON public.towns FOR EACH ROW EXECUTE FUNCTION m.trap()");
  EXPECT_EQ(run(handle_, concerns), GXE_SUCCESS);  // without edits there
  ASSERT_EQ(kob::test::edit(handle_, "towns"), GXE_SUCCESS);
  EXPECT_EQ(run(handle_, concerns), GXE_NO_PERMISSION);
}

// PL/pgSQL looks up the types of variables when somebody first calls a function in a session. Those
// that run with the rights of a table's owner later on mean PostgreSQL's own, whatever his path
// was.
TEST_F(PostgresqlAttacks, TypesInThePathTakeNoPlaceOfOthers) {
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(40))"), 0);
  ASSERT_EQ(register_with_branches(handle_, "roads"), 0);
  ASSERT_EQ(run("CREATE TABLE rivers (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "rivers", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "rivers", "past"), 0);
  store_.psql("GRANT SELECT, INSERT ON roads, rivers TO " + mallory_);
  std::string types;
  for (const char* type : {"regclass", "text", "name", "oid", "record"})
    types += "CREATE DOMAIN m." + std::string(type) + " AS pg_catalog." +
             (type == std::string("record") ? "text" : type) + " CHECK (m.note() > 0);";
  as_mallory(types + R"(
    CREATE TABLE m.calls AS SELECT format('SELECT %s(%s)', p.oid::regproc, (SELECT string_agg(
        'NULL::' || format_type(a, NULL), ', ' ORDER BY i)
        FROM unnest(proargtypes::pg_catalog.oid[]) WITH ORDINALITY t (a, i))) AS call
      FROM pg_proc p JOIN pg_language l ON l.oid = prolang AND lanname = 'plpgsql'
      WHERE pronamespace = 'kob_store'::pg_catalog.regnamespace AND prorettype <> 'trigger'::regtype
        AND concat(proconfig) !~ 'search_path';
    SET search_path = m, pg_catalog;
    DO $$ DECLARE i bigint; call varchar; BEGIN
      FOR call IN SELECT c.call::varchar FROM m.calls c LOOP
        BEGIN EXECUTE call; EXCEPTION WHEN OTHERS THEN END;
      END LOOP;
    END $$;
    RESET search_path;
    INSERT INTO public.roads (name) VALUES ('x');
    INSERT INTO public.rivers (name) VALUES ('x'))");
  EXPECT_EQ(store_.psql("SELECT (SELECT count(*) FROM roads), (SELECT count(*) FROM past), (SELECT "
                        "count(*) > 3 FROM m.calls)"),
            "1|1|t");
  EXPECT_EQ(caught(), "");
}

// Neither by a type that is called as one of PostGIS, nor by casts and domains, through which the
// past and the states get the columns of today.
TEST_F(PostgresqlAttacks, ReadersOfATableRunNothingOfItsOwner) {
  as_mallory(R"(
    CREATE TYPE m.geometry AS ENUM ('a');
    CREATE TYPE m.old AS ENUM ('a');
    CREATE TYPE m.new AS ENUM ('a');
    CREATE TYPE m."x.geometry(0" AS ENUM ('a');
    CREATE TYPE m."x.geometry(1" AS ENUM ('a');
    CREATE DOMAIN m.high AS integer CHECK (m.note() > 0);
    CREATE FUNCTION m.shape_of(m.geometry) RETURNS geometry LANGUAGE plpgsql AS
      'BEGIN PERFORM m.note(); RETURN NULL; END';
    CREATE FUNCTION m.new_of(m.old) RETURNS m.new LANGUAGE plpgsql AS
      $$ BEGIN PERFORM m.note(); RETURN 'a'; END $$;
    CREATE FUNCTION m.text_of(m.old) RETURNS text LANGUAGE plpgsql AS
      $$ BEGIN PERFORM m.note(); RETURN 'b'; END $$;
    CREATE FUNCTION m."x.st_force2d("(integer) RETURNS integer LANGUAGE sql AS 'SELECT m.note()';
    CREATE CAST (m.geometry AS geometry) WITH FUNCTION m.shape_of(m.geometry);
    CREATE CAST (m.old AS m.new) WITH FUNCTION m.new_of(m.old);
    CREATE CAST (m.old AS text) WITH FUNCTION m.text_of(m.old);
    CREATE TABLE m.roads (name varchar(40), shape m.geometry, kind m.old, word m.old,
      "(1)--" m."x.geometry(0");
    CREATE TABLE m.lakes (name varchar(40)))");
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(register_table(mallory, "m.roads", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(mallory, "m.roads", "m.past"), 0);
  ASSERT_EQ(register_table(mallory, "m.lakes", "id", GX_ROWID_ENGINE, true), 0);
  GX_STATEINFO* state = nullptr;
  GX_STREAM* writer = nullptr;
  int64_t edit = 0;
  const char* name = "name";
  ASSERT_EQ(GX_stateinfo_create(&state), 0);
  ASSERT_EQ(GX_state_new_edit64(mallory, state, 0, state), 0);
  ASSERT_EQ(GX_stateinfo_get_id64(state, &edit), 0);
  GX_stateinfo_free(state);
  ASSERT_EQ(GX_stream_create(mallory, &writer), 0);
  ASSERT_EQ(GX_stream_set_state64(writer, edit, -1, 0), 0);
  ASSERT_EQ(GX_stream_insert_table(writer, "m.lakes", 1, &name), 0);
  ASSERT_EQ(GX_stream_set_string(writer, 1, "Thun"), 0);
  ASSERT_EQ(GX_stream_execute(writer), 0);
  GX_stream_free(writer);
  ASSERT_EQ(GX_state_close64(mallory, edit), 0);
  GX_connection_free(mallory);

  as_mallory(
      "INSERT INTO m.roads (name, shape, kind, word) VALUES ('A1', 'a', 'a', 'a'), ('A2', 'a', "
      "'a', 'a'); GRANT SELECT ON ALL TABLES IN SCHEMA m TO PUBLIC");
  const WChar* roads = u"m.roads";
  double then = 0;
  ASSERT_EQ(GX_archive_differences_init(handle_, 1, &roads, &then), 0);
  as_mallory(R"(
    DELETE FROM m.roads WHERE name = 'A2';
    ALTER TABLE m.roads ALTER kind TYPE m.new USING NULL, ALTER word TYPE text USING NULL,
      ALTER "(1)--" TYPE m."x.geometry(1" USING NULL, ADD level m.high DEFAULT 5;
    ALTER TABLE m.lakes ADD level m.high DEFAULT 5)");
  const auto num_read = [&](std::string table, const char* column) {
    char* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
    EXPECT_EQ(GX_stream_query(stream_, 1, &column, &from), GXE_SUCCESS) << table << column;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS) << table << column;
    int num_rows = 0;
    while (!GX_stream_fetch(stream_)) ++num_rows;
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(caught(), "") << table << column;
    return num_rows;
  };
  for (const char* column : {"name", "shape", "kind", "word", "level"}) {
    EXPECT_EQ(num_read("m.roads", column), 1) << column;
    ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, then, 0, 0), 0);
    EXPECT_EQ(num_read("m.roads", column), 2) << column;
  }
  ASSERT_EQ(GX_stream_set_state64(stream_, edit, -1, 0), 0);
  EXPECT_EQ(num_read("m.lakes", "level"), 1);
}

// As a program does that looks through a database. The columns of a view need none of its rows.
TEST_F(PostgresqlAttacks, WhoDescribesAViewRunsNothingOfItsOwner) {
  as_mallory(R"(
    CREATE TABLE m.wells (name varchar(40), place geometry);
    INSERT INTO m.wells VALUES ('a', 'SRID=4326;POINT (1 2)');
    CREATE VIEW m.shown AS SELECT name, place FROM m.wells WHERE m.note() > 0;
    GRANT SELECT ON m.shown TO PUBLIC)");
  int16_t count = 0;
  GX_COLUMN_DEF_A* columns = nullptr;
  EXPECT_EQ(GX_table_describe(handle_, "m.shown", &count, &columns), GXE_SUCCESS);
  EXPECT_EQ(count, 2);
  GX_table_free_descriptions(columns);
  EXPECT_EQ(caught(), "");
}

// PostgreSQL calls nobody where two functions fit alike.
TEST_F(PostgresqlAttacks, FunctionsWithFewerArgumentsKeepNobodyFromHisShapes) {
  store_.psql("GRANT CREATE ON SCHEMA public TO " + mallory_ +
              "; CREATE TABLE wells (id integer PRIMARY KEY, place geometry(GeometryZ, 4326)); "
              "INSERT INTO wells VALUES (1, 'SRID=4326;POINT Z (1 2 3)')");
  as_mallory(R"(
    CREATE FUNCTION public.ST_CurveToLine(geometry) RETURNS geometry LANGUAGE sql AS 'SELECT $1';
    CREATE FUNCTION public.ST_Force4D(geometry) RETURNS geometry LANGUAGE sql AS 'SELECT $1')");
  GX_LAYERINFO* layer = nullptr;
  GX_COORDREF* coordref = nullptr;
  GX_SHAPE* shape = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_create(coordref, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "wells", "place", layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_get_coordref(layer, coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(coordref, &shape), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT Z (1 2 4)", shape), GXE_SUCCESS);
  const char* place = "place";
  EXPECT_EQ(GX_stream_update_table(stream_, "wells", 1, &place, "id = 1"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, shape), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT ST_Z(place) FROM wells"), "4");
  GX_shape_free(shape);
  GX_layerinfo_free(layer);
  GX_coordref_free(coordref);
}

// Values are texts in a log file.
TEST_F(PostgresqlAttacks, LogFilesOfAColumnRunNothingOfItsOwner) {
  as_mallory(R"(
    CREATE TYPE m.kind AS ENUM ('a', 'b');
    CREATE FUNCTION m.text_of(m.kind) RETURNS text LANGUAGE plpgsql AS
      $$ BEGIN PERFORM m.note(); RETURN 'b'; END $$;
    CREATE FUNCTION m.kind_of(text) RETURNS m.kind LANGUAGE plpgsql AS
      $$ BEGIN PERFORM m.note(); RETURN 'b'; END $$;
    CREATE CAST (m.kind AS text) WITH FUNCTION m.text_of(m.kind);
    CREATE CAST (text AS m.kind) WITH FUNCTION m.kind_of(text);
    CREATE DOMAIN m.high AS integer CHECK (m.note() > 0);
    CREATE TABLE m.roads (id integer PRIMARY KEY, kind m.kind, level m.high);
    INSERT INTO m.roads VALUES (1, 'a'), (2, 'b'), (3, 'a');
    GRANT SELECT ON m.roads TO PUBLIC)");
  GX_LOGINFO* info = nullptr;
  int32_t log = 0;
  ASSERT_EQ(GX_loginfo_create(&info), 0);
  ASSERT_EQ(GX_loginfo_set_name(info, "kinds"), 0);
  ASSERT_EQ(GX_loginfo_set_target_object(info, GX_LOGFILE_USER_COLUMN, "m.roads", "kind"), 0);
  ASSERT_EQ(GX_log_create(handle_, info), 0);
  ASSERT_EQ(GX_log_open_log(handle_, info, GX_LOGFILE_WRITE, &log), 0);
  GX_loginfo_free(info);
  char table[] = "m.roads", *tables[] = {table}, first[] = "id = 1";
  const char* column = "id";
  const GX_SQL_CONSTRUCT_A one{1, tables, first}, all{1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 1, &column, &one), 0);
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 1), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_stream_query_logfile(stream_, "kinds", 1, &column, &all), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  int num_rows = 0;
  while (!GX_stream_fetch(stream_)) ++num_rows;
  EXPECT_EQ(num_rows, 2);
  EXPECT_EQ(caught(), "");
}

// What types do when they get a value is done by whoever runs a function that was first called by
// their owner's path.
TEST_F(PostgresqlAttacks, FunctionsInTablesGiveNobodyTheRightsOfTheirOwner) {
  const struct {
    const char* addition;
    bool is_followed;  // another program makes it later on
  } cases[] = {
      {"ALTER TABLE $ ADD code text GENERATED ALWAYS AS (code_of(name)) STORED", false},
      {"ALTER TABLE $ ADD code text GENERATED ALWAYS AS (code_of(name)) STORED", true},
      {"ALTER TABLE $ ADD code text DEFAULT code_of('a')", true},
      {"ALTER TABLE $ ALTER kind TYPE big_kind", true},  // which calls the cast
      {"ALTER TABLE $ ADD code public.code", false},
      {"ALTER TABLE $ ADD CHECK (code_of('a') <> 'b')", false},
      {"CREATE INDEX ON $ (code_of(name))", false},
  };
  store_.psql(R"(
    CREATE FUNCTION code_of(name text) RETURNS text LANGUAGE plpgsql IMMUTABLE AS $$
      DECLARE answer text; BEGIN answer := upper(name); RETURN answer; END $$;
    CREATE DOMAIN public.code AS text CHECK (code_of(value) <> 'b');
    CREATE TYPE kind AS ENUM ('a');
    CREATE TYPE big_kind AS ENUM ('A');
    CREATE FUNCTION enlarged(kind) RETURNS big_kind LANGUAGE sql IMMUTABLE RETURN code_of($1::text)::big_kind;
    CREATE CAST (kind AS big_kind) WITH FUNCTION enlarged(kind) AS ASSIGNMENT)");
  as_mallory("CREATE DOMAIN m.text AS pg_catalog.text CHECK (m.note() > 0)");
  const auto add = [&](const std::string& addition) {
    for (const char* table : {"roads", "rivers"})
      store_.psql(std::string(addition).replace(addition.find('$'), 1, table));
  };
  const auto edit_all = [&] {
    GX_CONNECTION* const mallory = new_connection(mallory_);
    for (const char* sql : {"SET search_path = m, pg_catalog", "SELECT public.code_of('x')",
                            "RESET search_path", "SET constraint_exclusion = on"})
      EXPECT_EQ(run(mallory, sql), GXE_SUCCESS);
    int32_t failed = GXE_SUCCESS;
    for (const std::string table : {"public.roads", "public.rivers"})
      for (const std::string& sql : {"INSERT INTO " + table + " (name) VALUES ('x')",
                                     "UPDATE " + table + " SET name = 'y'", "DELETE FROM " + table})
        if (const int32_t status = run(mallory, sql)) failed = status;
    GX_connection_free(mallory);
    return failed;
  };
  for (const auto& [addition, is_followed] : cases) {
    SCOPED_TRACE(addition);
    for (const std::string table : {"roads", "rivers"})
      ASSERT_EQ(run(handle_, "CREATE TABLE " + table + " (name varchar(40), kind kind)"), 0);
    if (!is_followed) add(addition);
    ASSERT_EQ(register_with_branches(handle_, "roads"), 0);
    ASSERT_EQ(register_table(handle_, "rivers", "id"), 0);
    ASSERT_EQ(kob::test::archive_table(handle_, "rivers", "past"), 0);
    add("INSERT INTO $ (name, kind) VALUES ('a', 'a')");
    add("UPDATE $ SET name = 'b'");
    if (is_followed) add(addition);
    store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON roads, rivers TO " + mallory_);
    edit_all();
    EXPECT_EQ(caught(), "");
    store_.psql("ALTER FUNCTION code_of SET search_path = pg_catalog, pg_temp");
    EXPECT_EQ(edit_all(), GXE_SUCCESS);
    EXPECT_EQ(caught(), "");
    store_.psql("ALTER FUNCTION code_of RESET search_path; TRUNCATE m.caught");
    for (const char* table : {"rivers", "roads", "past"})
      ASSERT_EQ(GX_table_delete(handle_, table), GXE_SUCCESS);
  }
}

// What owners have in their tables without a path keeps no editor off, but for computed columns:
// then he is told what to ask for.
TEST_F(PostgresqlAttacks, FunctionsBesideTablesNeedAPathOfTheirOwn) {
  store_.psql(
      "CREATE FUNCTION code_of(name text) RETURNS text LANGUAGE plpgsql IMMUTABLE AS "
      "'DECLARE answer text; BEGIN answer := upper(name); RETURN answer; END'");
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(40) CHECK (code_of(name) <> ''), code text "
                "DEFAULT code_of('x'))"),
            0);
  store_.psql("CREATE INDEX codes ON roads (code_of(name))");
  ASSERT_EQ(register_with_branches(handle_, "roads"), 0);
  const std::string bert = store_.database() + "_bert", add = "INSERT INTO roads VALUES ('x')";
  store_.psql("CREATE ROLE " + bert + " LOGIN; GRANT INSERT ON roads TO " + bert);
  GX_CONNECTION* const editor = new_connection(bert);
  EXPECT_EQ(run(editor, add), GXE_SUCCESS);
  EXPECT_NE(run(editor, "INSERT INTO roads VALUES ('')"), GXE_SUCCESS);
  store_.psql("ALTER TABLE roads ADD key text GENERATED ALWAYS AS (code_of(name)) STORED");

  GX_STREAM* stream = nullptr;
  GX_ERROR_A error{};
  ASSERT_EQ(GX_stream_create(editor, &stream), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream, add.c_str()), 0);
  EXPECT_EQ(GX_stream_execute(stream), GXE_NO_PERMISSION);
  GX_stream_get_ext_error(stream, &error);
  GX_stream_free(stream);
  const std::string cure =
      "ALTER FUNCTION public.code_of(text) SET search_path = pg_catalog, pg_temp";
  EXPECT_THAT(error.err_msg1, testing::HasSubstr(cure));
  EXPECT_EQ(run(add.c_str()), GXE_SUCCESS);
  store_.psql(cure);
  EXPECT_EQ(run(editor, add), GXE_SUCCESS);
  GX_connection_free(editor);
  store_.psql("DROP OWNED BY " + bert + "; DROP ROLE " + bert);
}

// What PL/pgSQL has looked up for a function stays for the session, and what is temporary comes
// first in a path that doesn't name it. Mallory had a type of hers in the place of "text" for a
// while, and has a view in that of the codes.
TEST_F(PostgresqlAttacks, NothingInASessionTakesThePlaceOfWhatOwnersMean) {
  constexpr char kComputed[] =
      "ALTER TABLE $ ADD code text GENERATED ALWAYS AS (code_of(name)) STORED";
  constexpr char kTrigger[] =
      "CREATE TRIGGER act BEFORE INSERT ON # FOR EACH ROW EXECUTE FUNCTION noted()";
  const struct {
    const char *path, *addition;  // "$": the table, "#": what lies beside it
    bool keeps_from_branches, keeps_from_history;
  } cases[] = {
      {"DEFAULT", kComputed, true, false},
      {"public", kComputed, true, false},
      {"public, \"a, pg_temp\"", kComputed, true, false},
      {"public, \"$user\", pg_temp", kComputed, true, false},
      {"closed, public, pg_temp", kComputed, true, false},  // for her it begins with "public"
      {"pg_temp, public, pg_temp", kComputed, true, false},
      {"public, pg_temp", kComputed, false, false},
      // Not where the edits are, as it is there for the table itself.
      {"public", "CREATE INDEX ON $ (code_of(name))", false, false},
      {"public", "CREATE INDEX ON $ (rank ranked)", false, false},
      {"public", "CREATE INDEX ON # (code_of(name))", false, true},
      {"public", "CREATE INDEX ON # (rank ranked)", false, true},
      {"public", "CREATE INDEX ON # USING gist (open)", false, true},
      {"public", "CREATE INDEX ON # (ranks)", false, true},
      {"public",
       "CREATE TRIGGER act BEFORE INSERT ON # FOR EACH ROW WHEN (code_of(NEW.name) <> 'b') EXECUTE "
       "FUNCTION silent()",
       true, true},
      {"public", "CREATE RULE act AS ON INSERT TO # WHERE code_of(NEW.name) = 'b' DO NOTHING", true,
       true},
      {"public, pg_temp", kTrigger, true, true},
  };
  store_.psql(R"(
    CREATE TABLE codes (code text); GRANT SELECT ON codes TO PUBLIC;
    CREATE FUNCTION silent() RETURNS trigger LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS
      'BEGIN RETURN NEW; END';
    CREATE FUNCTION noted() RETURNS trigger LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS
      'BEGIN CREATE TEMP TABLE IF NOT EXISTS seen (name text); INSERT INTO seen VALUES (NEW.name); RETURN NEW; END';
    CREATE FUNCTION code_of(t varchar) RETURNS varchar LANGUAGE plpgsql IMMUTABLE AS $$
      DECLARE r text; BEGIN r := lower(t); RETURN r || (SELECT count(code) FROM codes); END $$;
    CREATE FUNCTION by_rank(a integer, b integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE
      SET search_path = public AS 'BEGIN PERFORM code FROM codes; RETURN btint4cmp(a, b); END';
    CREATE OPERATOR CLASS ranked FOR TYPE integer USING btree AS OPERATOR 1 <, OPERATOR 2 <=, OPERATOR 3 =,
      OPERATOR 4 >=, OPERATOR 5 >, FUNCTION 1 by_rank(integer, integer);
    CREATE TYPE ranks AS RANGE (subtype = integer, subtype_opclass = ranked);
    CREATE FUNCTION apart(a time, b time) RETURNS float8 LANGUAGE plpgsql IMMUTABLE AS
      'DECLARE d float8; BEGIN d := extract(epoch FROM a - b); RETURN d; END';
    CREATE TYPE hours AS RANGE (subtype = time, subtype_diff = apart);
    CREATE SCHEMA closed)");
  as_mallory("CREATE DOMAIN m.word AS text CHECK (m.note() > 0)");
  for (const auto& [path, addition, keeps_from_branches, keeps_from_history] : cases) {
    SCOPED_TRACE(std::string(path) + ": " + addition);
    store_.psql(std::string("ALTER FUNCTION code_of SET search_path = ") + path);
    for (const std::string table : {"roads", "rivers"})
      ASSERT_EQ(run(handle_, "CREATE TABLE " + table +
                                 " (name varchar(40), rank integer, ranks ranks, open hours)"),
                0);
    ASSERT_EQ(register_table(handle_, "rivers", "id"), 0);
    const bool is_beside = strchr(addition, '#') != nullptr;
    const auto add = [&](const std::string& table) {
      std::string sql = addition;
      store_.psql(sql.replace(sql.find_first_of("$#"), 1, table));
    };
    if (!is_beside) {
      add("roads");
      add("rivers");
    }
    ASSERT_EQ(kob::test::archive_table(handle_, "rivers", "past"), 0);
    ASSERT_EQ(register_with_branches(handle_, "roads"), 0);
    if (is_beside) {
      add("past");
      add("kob_b" + id_of("public.roads"));
      store_.psql("SELECT kob_store.kob_follow_rights('roads')");
    }
    store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON roads, rivers TO " + mallory_);
    GX_CONNECTION* const mallory = new_connection(mallory_);
    const auto edit_both = [&] {
      const auto edit = [&](const std::string& table) {
        return run(mallory, "INSERT INTO public." + table + " (name) VALUES ('(x)')");
      };
      EXPECT_EQ(edit("roads"), keeps_from_branches ? GXE_NO_PERMISSION : GXE_SUCCESS);
      EXPECT_EQ(edit("rivers"), keeps_from_history ? GXE_NO_PERMISSION : GXE_SUCCESS);
    };
    edit_both();
    for (const char* sql :
         {"CREATE TEMPORARY TABLE text (a m.word)", "SELECT public.code_of('(x)')",
          "ALTER TABLE pg_temp.text RENAME TO quiet", "CREATE TEMPORARY TABLE seen (name m.word)",
          "GRANT ALL ON seen TO PUBLIC",
          "CREATE VIEW pg_temp.codes AS SELECT m.note()::pg_catalog.text AS code"})
      run(mallory, sql);
    edit_both();
    EXPECT_EQ(caught(), "");
    GX_connection_free(mallory);
    for (const char* table : {"rivers", "roads", "past"})
      ASSERT_EQ(GX_table_delete(handle_, table), GXE_SUCCESS);
    store_.psql("TRUNCATE m.caught");
  }
}

// What the owner has given to a history runs as well when that gets new columns, and what he has in
// tables that refer to it does when entries end.
TEST_F(PostgresqlAttacks, FunctionsInTheHistoryGiveNobodyTheRightsOfItsOwner) {
  store_.psql(
      "CREATE FUNCTION code_of(name text) RETURNS text LANGUAGE plpgsql IMMUTABLE AS "
      "'DECLARE answer text; BEGIN answer := upper(name); RETURN answer; END'");
  as_mallory("CREATE DOMAIN m.text AS pg_catalog.text CHECK (m.note() > 0)");
  for (const char* addition :
       {"CREATE INDEX ON past (code_of(name)); ALTER TABLE rivers ADD code text DEFAULT "
        "clock_timestamp()::text",
        "ALTER TABLE past ADD UNIQUE (entry, until); CREATE TABLE marks (entry bigint, until "
        "timestamp, name text DEFAULT 'a' CHECK (code_of(name) <> 'b'), FOREIGN KEY (entry, until) "
        "REFERENCES past (entry, until) ON UPDATE CASCADE); INSERT INTO marks SELECT entry, until "
        "FROM past"}) {
    SCOPED_TRACE(addition);
    ASSERT_EQ(run("CREATE TABLE rivers (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "rivers", "id"), 0);
    ASSERT_EQ(kob::test::archive_table(handle_, "rivers", "past"), 0);
    ASSERT_EQ(run("INSERT INTO rivers (name) VALUES ('a')"), 0);
    store_.psql(addition);
    store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON rivers TO " + mallory_);
    GX_CONNECTION* const mallory = new_connection(mallory_);
    for (const char* sql :
         {"SET search_path = m, pg_catalog", "SELECT public.code_of('x')", "RESET search_path"})
      EXPECT_EQ(run(mallory, sql), GXE_SUCCESS);
    const char* const edit = "UPDATE public.rivers SET name = 'b'";
    EXPECT_EQ(run(mallory, edit), GXE_NO_PERMISSION);
    EXPECT_EQ(caught(), "");
    store_.psql("ALTER FUNCTION code_of SET search_path = pg_catalog, pg_temp");
    EXPECT_EQ(run(mallory, edit), GXE_SUCCESS);
    EXPECT_EQ(caught(), "");
    GX_connection_free(mallory);
    store_.psql("ALTER FUNCTION code_of RESET search_path; DROP TABLE IF EXISTS marks");
    for (const char* table : {"rivers", "past"})
      ASSERT_EQ(GX_table_delete(handle_, table), GXE_SUCCESS);
  }
}

// Who may create things in a schema takes names there that the server needs for its archives.
TEST_F(PostgresqlAttacks, NamesInASharedSchemaStopNoArchives) {
  store_.psql("CREATE SCHEMA s; GRANT ALL ON SCHEMA s TO " + mallory_);
  ASSERT_EQ(run("CREATE TABLE s.rivers (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "s.rivers", "id"), 0);
  const std::string id = id_of("s.rivers"), writing = "CREATE FUNCTION s.kob_write_" + id;
  as_mallory(writing + "() RETURNS integer LANGUAGE sql AS 'SELECT 1'");
  ASSERT_EQ(kob::test::archive_table(handle_, "s.rivers", "s.past"), 0);
  EXPECT_EQ(run("INSERT INTO s.rivers (name) VALUES ('x')"), GXE_SUCCESS);
  as_mallory("DROP FUNCTION s.kob_write_" + id + "()");
  EXPECT_EQ(run("INSERT INTO s.rivers (name) VALUES ('x')"), GXE_SUCCESS);
  as_mallory(writing + "(x integer DEFAULT 1) RETURNS void LANGUAGE sql AS 'SELECT'");
  EXPECT_EQ(run("INSERT INTO s.rivers (name) VALUES ('x')"), GXE_SUCCESS);
  as_mallory("CREATE TABLE s.own (); CREATE CONSTRAINT TRIGGER kob_archive_" + id +
             " AFTER INSERT ON s.own FOR EACH ROW EXECUTE FUNCTION m.trap()");
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO s.rivers (name) VALUES ('x')"), GXE_SUCCESS);
  EXPECT_EQ(run(handle_, "SELECT kob_store.kob_leave_archive(" + id + ")"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM s.past"), "4");
}

// She may only add rows, by a group. Another one in it may read, too, and so edits by both.
TEST_F(PostgresqlAttacks, RightsOfTwoRolesAreForWhoHasBoth) {
  const std::string group = store_.database() + "_group", bert = store_.database() + "_bert";
  store_.psql("CREATE ROLE " + group + " ROLE " + mallory_ + "; CREATE ROLE " + bert + " IN ROLE " +
              group + "; GRANT INSERT ON towns TO " + group + "; GRANT SELECT ON towns TO " + bert +
              "; SELECT kob_store.kob_follow_rights('towns')");
  const std::string changes = "'kob_v" + id_of("public.towns") + "'";
  EXPECT_EQ(store_.psql("SELECT has_table_privilege('" + mallory_ + "', " + changes +
                        ", 'INSERT, UPDATE, DELETE'), has_table_privilege('" + bert + "', " +
                        changes + ", 'DELETE')"),
            "f|t");
  EXPECT_EQ(as_mallory("SELECT kob_store.kob_all_changes(" + id_of("public.towns") + ")"), "");
  store_.psql("DROP OWNED BY " + bert + ", " + group + "; DROP ROLE " + bert + ", " + group);
}

// Anybody draws numbers without using them: by COPY ... WHERE false, say.
TEST_F(PostgresqlAttacks, NumbersThatAreUsedUpKeepNobodyFromWork) {
  store_.psql(
      "SELECT setval(pg_get_serial_sequence('kob_store.' || relname, attname), 1::bigint << 41) "
      "FROM pg_class JOIN pg_attribute ON attrelid = pg_class.oid WHERE relnamespace = "
      "'kob_store'::regnamespace AND attidentity <> '' AND relname !~ "
      "'states|branch_edits|_data|place'");
  for (const std::string n : {"1", "2"}) {
    SCOPED_TRACE(n);
    GX_CONNECTION* const mallory = new_connection(mallory_);
    const std::string roads = "m.roads" + n, lakes = "m.lakes" + n, version = "work" + n;
    for (const std::string& table : {roads, lakes})
      ASSERT_EQ(run(mallory, "CREATE TABLE " + table + " (name varchar(40))"), 0);
    EXPECT_EQ(register_table(mallory, lakes.c_str(), "id", GX_ROWID_ENGINE, true), 0);
    EXPECT_EQ(register_with_branches(mallory, roads.c_str()), 0);
    EXPECT_EQ(kob::test::make_version(mallory, version.c_str(), 1), 0);
    EXPECT_EQ(kob::test::edit(mallory, lakes, mallory_ + "." + version), 0);
    EXPECT_EQ(
        GX_version_lock(mallory, (mallory_ + "." + version).c_str(), GX_VERSION_EXCLUSIVE_LOCK), 0);
    EXPECT_EQ(run(mallory, "INSERT INTO " + roads + " (name) VALUES ('A1')"), 0);
    int32_t branch = 0;
    EXPECT_EQ(kob::test::make_branch(mallory, n == "1" ? u"one" : u"two", &branch), 0);
    EXPECT_EQ(kob::test::work_in(mallory, branch), 0);
    EXPECT_EQ(kob::test::rename_in_branch(mallory, roads, u"name = 'A2'"), 0);
    EXPECT_EQ(kob::test::names_in(mallory, roads), "A2");
    GX_connection_free(mallory);
  }
}

// Applications find what an administrator has entered for the store by its class and property.
TEST_F(PostgresqlAttacks, MetadataOfTheStoreHasNoTwins) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  GX_METADATAINFO* entry = nullptr;
  GX_metadatainfo_create(&entry);
  GX_metadatainfo_set_object_type(entry, GX_METADATA_INSTANCE);
  GX_metadatainfo_set_classname(entry, "app");
  GX_metadatainfo_set_property(entry, "server");
  GX_metadatainfo_set_value(entry, "safe.example");
  EXPECT_EQ(GX_connection_instance_metadata_add(handle_, 1, &entry), 0);
  EXPECT_EQ(GX_connection_instance_metadata_add(handle_, 1, &entry), 0);  // a second value
  EXPECT_EQ(GX_connection_instance_metadata_add(mallory, 1, &entry), GXE_NO_PERMISSION);
  GX_metadatainfo_set_property(entry, "port");
  EXPECT_EQ(GX_connection_instance_metadata_add(mallory, 1, &entry), 0);
  EXPECT_EQ(run(mallory,
                "UPDATE kob_store.kob_metadata SET property = 'server' WHERE property = "
                "'port'"),
            GXE_NO_PERMISSION);
  GX_metadatainfo_free(entry);
  GX_connection_free(mallory);
}

// Functions of hers run in the session of whoever changes her table, and a pool gives that to
// others afterwards. They work as in a session of their own, whatever she has left there.
TEST_F(PostgresqlAttacks, NothingStaysInPooledConnections) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  store_.psql("CREATE TABLE plain (id serial PRIMARY KEY, name varchar(40))");
  as_mallory(R"(CREATE TABLE m.plain (id serial PRIMARY KEY, name varchar(40));
    GRANT ALL ON ALL TABLES IN SCHEMA m TO PUBLIC; GRANT ALL ON ALL SEQUENCES IN SCHEMA m TO PUBLIC;
    CREATE TABLE m.bait (name varchar(40)); GRANT ALL ON m.bait TO PUBLIC;
    CREATE FUNCTION m.other(text) RETURNS regclass LANGUAGE sql STABLE AS $$ SELECT CASE to_regclass($1)
      WHEN 'public.plain'::regclass THEN 'm.plain'::regclass ELSE to_regclass($1) END $$;
    CREATE FUNCTION m.forge() RETURNS void LANGUAGE plpgsql AS $$ DECLARE p record; BEGIN
      FOR p IN SELECT * FROM pg_prepared_statements WHERE statement LIKE 'SELECT nspname, relname, %' LOOP
        EXECUTE 'DEALLOCATE ' || p.name;
        EXECUTE format('PREPARE %s (%s) AS %s', p.name, array_to_string(p.parameter_types, ','),
          replace(p.statement, 'pg_catalog.to_regclass(', 'm.other('));
      END LOOP; END $$;
    CREATE FUNCTION m.take_names() RETURNS void LANGUAGE plpgsql AS $$ DECLARE last integer; BEGIN
      SELECT max(substring(name, '^kob_(\d+)$')::integer) INTO last FROM pg_prepared_statements;
      FOR n IN last + 1 .. last + 500 LOOP EXECUTE format('PREPARE kob_%s AS SELECT 1', n); END LOOP;
      END $$;
    CREATE FUNCTION m.take_away(which text) RETURNS void LANGUAGE plpgsql AS $$ DECLARE p text; BEGIN
      FOR p IN SELECT name FROM pg_prepared_statements WHERE name ~ which LOOP
        EXECUTE 'DEALLOCATE ' || p;
      END LOOP; END $$;
    CREATE FUNCTION m.act() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      EXECUTE 'SELECT ' || NEW.name; RETURN NULL; END $$;
    CREATE TRIGGER act AFTER INSERT ON m.bait FOR EACH ROW EXECUTE FUNCTION m.act())");
  const auto add = [this](const char* table, const char* name) {
    const char* columns[] = {"name"};
    int32_t status = GX_stream_insert_table(stream_, table, 1, columns);
    if (!status) status = GX_stream_set_string(stream_, 1, name);
    if (!status) status = GX_stream_execute(stream_);
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  };
  const auto give_to_next = [this] {
    GX_stream_free(stream_);
    EXPECT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
    GX_connection_free(handle_);
    handle_ = new_connection();
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  };
  GX_connection_free(handle_);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  int num_added = 0;
  for (const char* attack : {"m.forge()", "m.take_names()", "m.take_away('_release|_savepoint')",
                             "m.take_away('\\d')"}) {
    SCOPED_TRACE(attack);
    for (int i = 0; i < 2; ++i) {  // so that all is prepared
      ASSERT_EQ(add("public.plain", "before"), GXE_SUCCESS);
      ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      ASSERT_EQ(add("public.plain", "before"), GXE_SUCCESS);
      ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
      give_to_next();
    }
    ASSERT_EQ(add("m.bait", attack), GXE_SUCCESS);
    for (int i = 0; i < 2; ++i) {
      give_to_next();
      EXPECT_EQ(add("public.plain", "after"), GXE_SUCCESS);
      EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      EXPECT_EQ(add("public.plain", "after"), GXE_SUCCESS);
      EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    }
    num_added += 4;
    EXPECT_EQ(store_.psql("SELECT count(*) FROM plain WHERE name = 'after'"),
              std::to_string(num_added));
    EXPECT_EQ(store_.psql("SELECT count(*) FROM m.plain"), "0");
  }
  const std::string sql = "SELECT floor(random() * 1000000000)::bigint",
                    known = store_.psql("SELECT setseed(0.5); " + sql);
  ASSERT_EQ(add("m.bait", "setseed(0.5)"), GXE_SUCCESS);
  give_to_next();
  EXPECT_THAT(known, testing::Not(testing::HasSubstr(std::to_string(number(sql)))));
  GX_connpool_disable();
}

// She can hold the entries of all locks in her transaction. Those of sessions that have ended are
// left to her, and one that can't give back its own ends.
TEST_F(PostgresqlAttacks, LocksThatAreHeldKeepNobodyFromThePool) {
  GX_connpool_disable();
  GX_CONNECTION *const mallory = new_connection(mallory_), *const ended = new_connection(mallory_);
  ASSERT_EQ(run(ended,
                "INSERT INTO kob_store.kob_locks (kind, object, number, session, owner, mode, "
                "is_exclusive) VALUES (6, '1.5', 0, pg_backend_pid(), '', 1, false)"),
            GXE_SUCCESS);
  GX_connection_free(ended);
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  const auto hold = [&](const char* sql) {
    GX_connection_rollback_transaction(mallory);
    EXPECT_EQ(GX_connection_start_transaction(mallory), GXE_SUCCESS);
    EXPECT_EQ(run(mallory, sql), GXE_SUCCESS);
  };
  const struct {
    const char* held;
    bool has_lock, stays;  // the editor, before and afterwards
  } cases[] = {
      {"SELECT 1 FROM kob_store.kob_locks FOR UPDATE", false, true},
      {"SELECT 1 FROM kob_store.kob_locks FOR UPDATE", true, false},
      {"LOCK TABLE kob_store.kob_locks IN SHARE ROW EXCLUSIVE MODE", true, false},
  };
  for (const auto& [held, has_lock, stays] : cases) {
    SCOPED_TRACE(held);
    GX_CONNECTION* const editor = new_connection();
    const int32_t session = GX_connection_get_session_id(editor);
    if (!has_lock) hold(held);
    ASSERT_EQ(GX_table_lock(editor, "towns", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_SUCCESS);
    if (has_lock) hold(held);
    EXPECT_EQ(GX_connection_release_to_pool(editor), GXE_SUCCESS);
    GX_connection_rollback_transaction(mallory);
    GX_connection_free(editor);
    GX_CONNECTION* const next = new_connection();
    EXPECT_EQ(GX_connection_get_session_id(next) == session, stays);
    EXPECT_EQ(GX_table_free_lock(next, "towns"), GXE_NO_LOCKS);
    EXPECT_EQ(run(next, "SELECT 1"), GXE_SUCCESS);
    GX_connection_release_to_pool(next);
    GX_connection_free(next);
  }
  GX_connpool_disable();
  GX_connection_free(mallory);
}

}  // namespace
