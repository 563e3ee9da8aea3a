// What the server knows of tables follows them to other names. Whoever has a login may have made
// entries, and renames his tables as he likes: that is no matter to others.
#include <gmock/gmock.h>

#include "kob/layer.h"
#include "kob/log_file.h"
#include "kob/table_lock.h"
#include "tests/support/store.h"

namespace {

class PostgresqlNamesOfOthers : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    mallory_ = store_.database() + "_mallory";
    store_.psql("DROP ROLE IF EXISTS " + mallory_ + "; CREATE ROLE " + mallory_ +
                " LOGIN; CREATE SCHEMA m AUTHORIZATION " + mallory_ +
                "; GRANT CREATE, USAGE ON SCHEMA public TO " + mallory_);
    ASSERT_EQ(run("CREATE TABLE lakes (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "lakes", "id", GX_ROWID_ENGINE, true), 0);
  }
  // What PostgreSQL says to it.
  std::string as_mallory(const std::string& sql) const {
    return store_.psql("\\set ON_ERROR_STOP 0\nSET SESSION AUTHORIZATION " + mallory_ + ";" + sql);
  }

  std::string mallory_;
};

std::string entry(const std::string& table, const std::string& columns, const std::string& values) {
  return "INSERT INTO kob_store." + table + " (table_name, " + columns + ") VALUES ('" + values +
         ");";
}
std::string comment(const std::string& table) {
  return entry("kob_comments", "comment", table + "', ''");
}
std::string images(const std::string& table) {
  return entry("kob_raster_columns",
               "column_name, description, config_keyword, minimum_id, column_mask, creation_date",
               table + "', 'image', '', '', 1, 0, 0");
}
std::string layer(const std::string& table, const std::string& column, int place) {
  return entry("kob_layers",
               "spatial_column, dumped_place, description, config_keyword, eflags, options, "
               "minimum_id, creation_date, grid1, grid2, grid3, falsex, falsey, xyunits, falsez, "
               "zunits, falsem, munits, xy_cluster_tol, z_cluster_tol, m_cluster_tol, coordsys_id, "
               "srid, srtext",
               table + "', '" + column + "', " + std::to_string(place) +
                   ", '', '', 0, 0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 1, 0, 0, 0, 0, 0, ''");
}

// Entries of his that can't all follow their tables. The others do.
TEST_F(PostgresqlNamesOfOthers, KeepNobodyOut) {
  const std::string attacks[] = {
      "CREATE TABLE m.a (); " + comment("m.a") + "ALTER TABLE m.a RENAME TO b; " + comment("m.b"),
      "CREATE TABLE m.c (image int); CREATE TABLE m.d (image int); " + images("m.c") +
          images("m.d") + "ALTER TABLE m.c RENAME TO \"Xx\"; ALTER TABLE m.d RENAME TO \"xX\"",
      "CREATE TABLE m.e (shape geometry); " + layer("m.e", "x", 1) + layer("m.e", "y", 1),
      // What lies beside his shapes can't be given another name.
      "CREATE TABLE m.parent (shape geometry, shape_kob bytea); CREATE TABLE m.f () INHERITS "
      "(m.parent); " +
          layer("m.f", "shape", 1) + "ALTER TABLE m.parent RENAME shape TO border",
  };
  int turn = 0;
  for (const std::string& sql : attacks) {
    const std::string name = "lakes_" + std::to_string(++turn);
    store_.psql("ALTER TABLE " + (turn == 1 ? "lakes" : "lakes_" + std::to_string(turn - 1)) +
                " RENAME TO " + name);
    EXPECT_EQ(as_mallory(sql), "");
    GX_connection_free(new_connection(mallory_));
    GX_connection_free(new_connection());
    EXPECT_EQ(store_.psql("SELECT table_name FROM kob_store.kob_registry"), "public." + name)
        << sql;
  }
}

// Who looks at names of before gives none of them to an entry for good.
TEST_F(PostgresqlNamesOfOthers, AreNotThoseOfBefore) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run(mallory, "SET default_transaction_isolation = 'repeatable read'"), GXE_SUCCESS);
  for (const char* then : {"", "CREATE TABLE waters ()"}) {
    store_.psql("ALTER TABLE lakes RENAME TO waters");
    ASSERT_EQ(GX_connection_start_transaction(mallory), GXE_SUCCESS);
    EXPECT_EQ(run(mallory, "SELECT count(*) FROM pg_class"), GXE_SUCCESS);
    store_.psql(std::string("ALTER TABLE waters RENAME TO lakes; ") + then);
    EXPECT_EQ(run(mallory, "SELECT kob_store.kob_follow_names()"), GXE_SUCCESS);
    EXPECT_EQ(GX_connection_commit_transaction(mallory), GXE_SUCCESS);
    GX_connection_free(new_connection());
    EXPECT_EQ(store_.psql("SELECT table_name, table_id, changes_id IS NOT NULL FROM "
                          "kob_store.kob_registry"),
              "public.lakes|lakes|t")
        << then;
  }
  GX_connection_free(mallory);
}

TEST_F(PostgresqlNamesOfOthers, AreNoneForEntriesOfHis) {
  store_.psql("CREATE TABLE photos (image int); " + images("photos") +
              " CREATE TABLE towns (); DROP TABLE photos");
  char table[420] = "lakes";
  GX_LOG log = 0;
  ASSERT_EQ(GX_log_open(handle_, "suspects", table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log),
            0);
  ASSERT_EQ(GX_log_add_id64(handle_, log, 77), 0);
  ASSERT_EQ(GX_log_close(handle_, log), 0);
  as_mallory("CREATE TABLE m.his (image int); " + comment("m.his"));
  store_.psql("GRANT SELECT ON lakes TO " + mallory_);
  const std::string add_id =
      "INSERT INTO kob_store.kob_logfile_data (logfile_id, number) VALUES (1, ";
  const struct {
    std::string sql;
    const char* refused;
  } cases[] = {
      {"UPDATE kob_store.kob_raster_columns SET table_name = 'm.his'", "only the owner"},
      {"UPDATE kob_store.kob_comments SET table_name = 'public.towns'", "only the owner"},
      // A dump with such entries could not be restored.
      {"CREATE TEMP TABLE x (image int); " + comment("pg_temp.x"), "temporary"},
      {"CREATE TEMP TABLE x (image int); " + images("pg_temp.x"), "temporary"},
      {"CREATE TEMP SEQUENCE s; INSERT INTO kob_store.kob_given_rights VALUES ('s', 0, '')",
       "only who gives rights"},
      // Whether an id is there or not.
      {add_id + "77)", "row-level security"},
      {add_id + "78)", "row-level security"},
      {"UPDATE kob_store.kob_locks SET session = 1", "permission denied"},
      // With it, all locks on the table of others would follow his.
      {"SELECT pg_advisory_lock(7040866, pg_backend_pid()); INSERT INTO kob_store.kob_locks "
       "(object, "
       "kind, number, mode, is_exclusive, session, table_id) VALUES ('public.lakes', 1, 0, 1, "
       "false, "
       "pg_backend_pid(), 'm.his'::regclass)",
       "only who may use something"},
  };
  for (const auto& [sql, refused] : cases)
    EXPECT_THAT(as_mallory(sql), testing::HasSubstr(refused)) << sql;
}

// Clients ask the views, which could not show these.
TEST_F(PostgresqlNamesOfOthers, StandBesideNoValuesThatCantBeShown) {
  const std::string lock =
      "SELECT pg_advisory_lock(7040866, pg_backend_pid()); INSERT INTO kob_store.kob_locks "
      "(object, "
      "kind, number, mode, is_exclusive, session) VALUES (";
  const auto registration = [](const std::string& table, const std::string& flags) {
    return entry("kob_registry",
                 "rowid_column, description, registration_date, config_keyword, minimum_id, "
                 "object_flags",
                 table + "', 'id', '', 0, '', 1, " + flags);
  };
  ASSERT_EQ(as_mallory("CREATE TABLE m.own (id integer); CREATE TABLE m.his (id integer); " +
                       registration("m.own", "0")),
            "");
  for (const std::string& sql :
       {registration("m.his", "1::bigint << 40"), lock + "'odd', 6, 1, 1, true, pg_backend_pid())",
        lock + "'', 4, 1::bigint << 40, 1, true, pg_backend_pid())",
        "INSERT INTO kob_store.kob_branches (name, owner, flags, description, service_name, "
        "branch_guid, creation_time) VALUES ('b', '" +
            mallory_ + "', 1, '', '', '', 'Infinity')",
        "INSERT INTO kob_store.kob_versions (name, owner, flags, state_id, description, "
        "parent_version_id, creation_time) VALUES ('mine', '" +
            mallory_ + "', 1::bigint << 40, 0, '', 1, 0)"})
    EXPECT_THAT(as_mallory(sql), testing::ContainsRegex("out of range|invalid input|kob_shown"))
        << sql;
}

}  // namespace
