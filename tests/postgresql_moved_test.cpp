// A store is written down by pg_dump and read in another cluster, where roles have other numbers.
// What belongs to nobody's table still belongs to who has made it.
#include "kob/log_file.h"
#include "tests/support/store.h"

namespace {

using kob::test::TempFolder;

// A PostgreSQL server of its own.
class Cluster {
 public:
  // Members get their values before this body runs, so path_ is ready. If the command fails, the
  // expectation fails but the test goes on.
  Cluster() { EXPECT_EQ(std::system((KOB_CLUSTER " start " + path_).c_str()), 0); }
  ~Cluster() { EXPECT_EQ(std::system((KOB_CLUSTER " stop " + path_).c_str()), 0); }
  Cluster(const Cluster&) = delete;
  // canonical throws when the path does not exist, so this relies on start having made it. The
  // absolute path later serves as PGHOST, where a leading slash means a directory of sockets.
  std::string host() const { return std::filesystem::canonical(path_); }

 private:
  // Must stay above path_, which is built from it. It is also destroyed after the destructor's
  // body, so the server stops before its folder goes.
  const TempFolder folder_;
  const std::string path_ = folder_.file("other");
};

class PostgresqlMoved : public kob::test::Store {
 protected:
  // The two assignments hold for this one command, so the same helper can reach either server.
  void shell(const std::string& host, const std::string& command) {
    const std::string in_place =
        "PATH=/usr/lib/postgresql/15/bin:$PATH PGHOST='" + host + "' " + command;
    EXPECT_EQ(std::system(in_place.c_str()), 0) << command;
  }
  // One of each kind.
  static void make_entries(GX_CONNECTION* handle, const std::string& name) {
    char table[420] = "towns";
    int32_t log = 0;
    ASSERT_EQ(
        GX_log_open(handle, name.c_str(), table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log),
        GXE_SUCCESS);
    ASSERT_EQ(GX_log_add_id64(handle, log, 7), GXE_SUCCESS);
    ASSERT_EQ(GX_log_close(handle, log), GXE_SUCCESS);
    for (const std::string& sql :
         {"kob_locators (name, category, type, description) VALUES ('" + name + "', '', 0, '')",
          "kob_metadata (table_name, object_type, class_name, property, value, description, date) "
          "VALUES ('" +
              name + "', 4, '', '', '', '', 0)",
          "kob_spatial_references (description, auth_name, auth_srid, falsex, falsey, xyunits, "
          "falsez, zunits, falsem, munits, xy_cluster_tol, z_cluster_tol, m_cluster_tol, "
          "coordsys_id, srtext) VALUES ('" +
              name + "', '', 0, 0, 0, 1, 0, 1, 0, 1, 0, 0, 0, 0, '')"})
      ASSERT_EQ(run(handle, "INSERT INTO kob_store." + sql), GXE_SUCCESS) << sql;
  }
  // Everything that would change the entries of that name.
  static void change_entries(GX_CONNECTION* handle, const std::string& name, int32_t wanted) {
    char table[420] = "";
    int32_t log = 0;
    // Opening is expected to succeed for strangers too; the refusal is to come with the first
    // change.
    ASSERT_EQ(
        GX_log_open(handle, name.c_str(), table, GX_LOGFILE_APPEND, GX_LOGFILE_PERSISTENT, &log),
        GXE_SUCCESS);
    EXPECT_EQ(GX_log_add_id64(handle, log, 8), wanted);
    EXPECT_EQ(GX_log_close(handle, log), GXE_SUCCESS);
    EXPECT_EQ(GX_log_delete(handle, name.c_str()), wanted);
    for (const std::string entries : {"kob_locators WHERE name", "kob_metadata WHERE table_name",
                                      "kob_spatial_references WHERE description"})
      EXPECT_EQ(run(handle, "DELETE FROM kob_store." + entries + " = '" + name + "'"), wanted)
          << entries;
  }
};

TEST_F(PostgresqlMoved, EntriesStayTheirMakers) {
  // Roles belong to the whole server and not to one database, so the name of the database keeps
  // them apart from others.
  const std::string anna = store_.database() + "_anna", gone = store_.database() + "_gone";
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "towns", "id"), GXE_SUCCESS);
  std::vector<std::string> numbers;
  for (const std::string& role : {anna, gone}) {
    // The new cluster is to come to these numbers, too, and it has made something already.
    store_.psql(R"(DO $$ BEGIN FOR i IN 1 .. 5000 LOOP
      PERFORM pg_nextoid('pg_authid', 'oid', 'pg_authid_oid_index'); END LOOP; END $$)");
    store_.psql("CREATE ROLE " + role + " LOGIN; GRANT SELECT ON towns TO " + role);
    numbers.push_back(store_.psql("SELECT '" + role + "'::regrole::oid"));
    GX_CONNECTION* const maker = connect(store_.instance(), role);
    make_entries(maker, role == anna ? "hers" : "nobodys");
    GX_connection_free(maker);
  }
  // DROP ROLE fails while grants remain, so DROP OWNED takes back the SELECT on towns first. The
  // rows called nobodys stay behind.
  store_.psql("DROP OWNED BY " + gone + "; DROP ROLE " + gone);
  GX_connection_free(new_connection());  // the owner of the store inherits his entries

  const Cluster other;
  const std::string file = folder_.file("dump.sql"), host = other.host(),
                    strangers[] = {"mallory", "eve"};
  const auto psql = [&](const std::string& sql) {
    shell(host, "psql -Xq -v ON_ERROR_STOP=1 postgres -f '" + folder_.write("sql", sql) + "'");
  };
  // The loop stops once it has drawn the number before the wanted one: for 21000 it ends at 20999,
  // and CREATE ROLE takes 21000. So mallory gets anna's old number and eve that of the dropped
  // role. If a number is missed, 1 / 0 is an error, which ON_ERROR_STOP turns into a failure.
  for (int i = 0; i < 2; ++i)
    psql("DO $$ BEGIN WHILE pg_nextoid('pg_authid', 'oid', 'pg_authid_oid_index')::bigint < " +
         numbers[i] + " - 1 LOOP END LOOP; END $$; CREATE ROLE " + strangers[i] +
         " LOGIN; SELECT 1 / (oid = " + numbers[i] + ")::integer FROM pg_roles WHERE rolname = '" +
         strangers[i] + "' \\g /dev/null");
  // She must exist before the dump is read, because it grants her SELECT and does not create
  // roles. Mallory holds her old number, so she gets another.
  psql("CREATE ROLE " + anna + " LOGIN");
  // "kob:postgresql:" has 15 characters, so this takes what stands between it and the last colon:
  // the host.
  const std::string store = store_.instance(), from = store.substr(15, store.rfind(':') - 15);
  shell(from, "pg_dump --file " + file + " " + store_.database());
  shell(host, "createdb --template template0 moved");
  shell(host, "psql -Xq -v ON_ERROR_STOP=1 --file " + file + " moved >/dev/null");

  psql("\\c moved\nGRANT SELECT ON towns TO mallory, eve");
  const std::string moved = "kob:postgresql:" + host + ":moved";
  GX_connection_free(
      connect(moved, store_.psql("SELECT current_user")));  // its owner looks after it
  for (const std::string& stranger : strangers) {
    SCOPED_TRACE(stranger);
    GX_CONNECTION* const handle = connect(moved, stranger);
    for (const char* name : {"hers", "nobodys"}) change_entries(handle, name, GXE_NO_PERMISSION);
    GX_connection_free(handle);
  }
  GX_CONNECTION* const maker = connect(moved, anna);
  // This comes after the strangers, because it deletes the entries they are to be refused.
  change_entries(maker, "hers", GXE_SUCCESS);
  GX_connection_free(maker);
  store_.psql("DROP OWNED BY " + anna + "; DROP ROLE " + anna);
}

}  // namespace
