// Users of a PostgreSQL database: how they log in, what each of them may do, and who gives it to
// them.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "base/system/names.h"
#include "kob/analysis.h"
#include "kob/analysis_info.h"
#include "kob/branch.h"
#include "kob/grantees.h"
#include "kob/layer.h"
#include "kob/lock.h"
#include "kob/log_file.h"
#include "kob/privileges.h"
#include "kob/roles.h"
#include "kob/row_ids.h"
#include "kob/setup.h"
#include "kob/state.h"
#include "kob/table_lock.h"
#include "kob/version.h"
#include "tests/support/store.h"

namespace {

using kob::test::ScopedVariable;
using kob::test::TempFolder;
using testing::HasSubstr;

// Tests make roles with new_user and log in with connect, which leaves its result in status_ and
// error_ until the next login. handle_ of the base class is the administrator, who owns the store,
// and store_.psql works beside the library, so it can check what the library says.
class PostgresqlUsers : public kob::test::Store {
 protected:
  // A role that can log in. All databases of a server have the same roles.
  std::string new_user(const std::string& name, const std::string& options = "") {
    // The name of the database in front keeps tests in different databases from taking each
    // other's roles, and DROP ROLE removes one that an earlier run has left behind.
    const std::string role = store_.database() + "_" + name;
    store_.psql("DROP ROLE IF EXISTS " + role + "; CREATE ROLE " + role + " LOGIN " + options);
    return role;
  }
  // The caller owns the connection, usually by handing it to a User. After a failure it is null,
  // and status_ and error_ tell why. Without a password none is passed on, which is enough for
  // roles that the server lets in without one.
  GX_CONNECTION* connect(const std::string& user, const char* password = nullptr) {
    GX_CONNECTION* made = nullptr;
    status_ = GX_connection_create(nullptr, store_.instance().c_str(), nullptr, user.c_str(),
                                   password, &error_, &made);
    return made;
  }
  // A table with a row and ids that the engine gives.
  void make_towns() {
    // A failed ASSERT leaves make_towns but not the test that called it, which then goes on
    // without a full table. The row is inserted after the registration and names no id, so the
    // table has to give it one.
    ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "towns", "id"), 0);
    ASSERT_EQ(run("INSERT INTO towns (name) VALUES ('Bern')"), 0);
  }

  int32_t status_ = 0;
  GX_ERROR_A error_{};
};

// Works as another user.
class User {
 public:
  // The User takes over the connection and frees it in the end, so nobody else may free the one
  // that is passed in. The block in which a User stands thus decides how long the session lasts,
  // and with it what ends with a session, such as its locks.
  explicit User(GX_CONNECTION* connection) : handle(connection) {
    GX_stream_create(handle, &stream_);
  }
  ~User() {
    // The stream belongs to the connection and therefore goes first.
    GX_stream_free(stream_);
    GX_connection_free(handle);
  }
  // If the command has result columns, one row is fetched, so that an error that comes with the
  // rows is noticed too. An empty result is a success: the end of the rows is turned into
  // GXE_SUCCESS. The stream is closed in any case and can take the next command.
  int32_t run(const char* sql) {
    int32_t status = GX_stream_prepare_sql(stream_, sql);
    if (!status) status = GX_stream_execute(stream_);
    int16_t columns = 0;
    GX_stream_num_result_columns(stream_, &columns);
    if (!status && columns) status = GX_stream_fetch(stream_);
    GX_stream_close(stream_, 1);
    return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
  }
  // The first step that fails gives the result, and those after it are skipped. Asking for the id
  // is one of them, so a failure does not prove that no row was stored. The status of closing
  // counts if all else went well.
  int32_t insert(const char* name, const char* table = "towns") {
    const char* columns[] = {"name"};
    int32_t status = GX_stream_insert_table(stream_, table, 1, columns);
    if (!status) status = GX_stream_set_string(stream_, 1, name);
    if (!status) status = GX_stream_execute(stream_);
    int32_t id = 0;
    if (!status) status = GX_stream_last_inserted_row_id(stream_, &id);
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }

  GX_CONNECTION* const handle;

 private:
  GX_STREAM* stream_ = nullptr;
};

// Whatever the library writes down, the password is not in it.
TEST_F(PostgresqlUsers, LogInWithTheirPassword) {
  const TempFolder files;
  // The role with_password has to exist on the server already. Members of it are asked for a
  // password, as the login without one shows below.
  const std::string anna = new_user("anna", "PASSWORD 'Straße?9' IN ROLE with_password");
  {
    // What the library writes while these variables are set lands in the folder of the test. The
    // files are searched after this block, when the connections in it have been freed.
    const ScopedVariable trace("KOBTRACELOC", files.path().c_str()),
        intercept("KOBINTERCEPTLOC", files.path().c_str()),
        keys("KOBKEYFILE", files.file("keys").c_str());
    // This session stays open until the end of the block, so that the processes and the activity
    // of the server are searched while somebody is logged in.
    GX_CONNECTION* const right = connect(anna, "Straße?9");
    ASSERT_EQ(status_, GXE_SUCCESS) << error_.err_msg1 << error_.err_msg2;
    EXPECT_EQ(connect(anna, "strasse"), nullptr);
    EXPECT_LT(status_, 0);
    EXPECT_THAT(std::string(error_.err_msg1) + error_.err_msg2,
                HasSubstr("password authentication failed"));
    EXPECT_EQ(connect(anna), nullptr);
    EXPECT_THAT(error_.err_msg1, HasSubstr("no password"));
    GX_CONNECTION* const again = connect(anna, "Straße?9");  // the server itself is there
    EXPECT_EQ(status_, GXE_SUCCESS);
    GX_connection_free(again);
    // In the instance string it is PostgreSQL's own setting.
    GX_CONNECTION* other = nullptr;
    // The password comes in the instance string and not as an argument. The check of getenv makes
    // sure that it did not stay in the environment of this process, where later connections would
    // take it from.
    EXPECT_EQ(GX_connection_create(nullptr, (store_.instance() + ";PGPASSWORD=Straße?9").c_str(),
                                   nullptr, anna.c_str(), nullptr, &error_, &other),
              0)
        << error_.err_msg1 << error_.err_msg2;
    EXPECT_EQ(getenv("PGPASSWORD"), nullptr);
    GX_connection_free(other);
    // Nor do other users of the machine see it, or of the database.
    for (const auto& process : std::filesystem::directory_iterator("/proc"))
      for (const char* file : {"/cmdline", "/environ"}) {
        // A process may have ended meanwhile, or its environment may be closed to this user. Then
        // the file can't be opened, the text is empty, and the search goes on.
        std::ifstream shown(process.path().string() + file);
        const std::string text(std::istreambuf_iterator<char>(shown), {});
        EXPECT_EQ(text.find("Straße?9"), text.npos) << process.path() << file;
      }
    // The pattern is put together from two pieces because this query is itself listed in
    // pg_stat_activity. Written in one piece, the password would be found in the very query that
    // looks for it.
    EXPECT_EQ(
        store_.psql("SELECT count(*) FROM pg_stat_activity WHERE query LIKE '%Stra' || 'ße?9%'"),
        "0");
    GX_connection_free(right);
  }
  for (const auto& file : std::filesystem::recursive_directory_iterator(files.path()))
    if (file.is_regular_file()) {
      const std::string written = files.read(std::filesystem::relative(file.path(), files.path()));
      // Just the end of the password is looked for. The ß may be written in more than one way, for
      // example as an escape, and a search for the whole would then miss it.
      EXPECT_EQ(written.find("e?9"), written.npos) << file.path();
    }
}

TEST_F(PostgresqlUsers, WriteTheirNamesAsInSql) {
  make_towns();
  // In SQL a name in double quotes is taken as it stands, and a doubled quote in it means a single
  // one, so this role is called Carl "X" and the name of the database.
  const std::string plain = new_user("anna"), odd = "\"Carl \"\"X\"\" " + store_.database() + '"';
  store_.psql("CREATE ROLE " + odd + " LOGIN");
  std::string capitals = plain;
  // Without quotes PostgreSQL turns a name into small letters, so the capitals must lead to the
  // same role as the plain name, both when rights are given and at the login.
  for (char& c : capitals) c = static_cast<char>(toupper(c));
  for (const std::string& name : {capitals, odd}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE, 0, name.c_str()), 0);
    GX_CONNECTION* const user = connect(name);
    ASSERT_EQ(status_, GXE_SUCCESS) << error_.err_msg1 << error_.err_msg2;
    EXPECT_EQ(User(user).run("SELECT name FROM towns"), 0);
  }
  // A name with a space is no name in SQL unless it is quoted. The message has to say so, since
  // the role might well exist.
  EXPECT_EQ(connect("Carl X"), nullptr);
  EXPECT_EQ(status_, GXE_BAD_LOGIN_USER);
  EXPECT_THAT(error_.err_msg2, HasSubstr("double quotes"));
  // The role belongs to the whole server and would outlive the database of the test. PostgreSQL
  // drops no role that still has rights, so DROP OWNED takes back the one on towns first.
  store_.psql("DROP OWNED BY " + odd + "; DROP ROLE " + odd);
}

TEST_F(PostgresqlUsers, AreToldWhyThereIsNoServer) {
  for (int i = 0; i < 2; ++i) {  // the second time without another attempt
    GX_CONNECTION* made = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, "kob:postgresql:/nowhere:none", nullptr, "anna",
                                   nullptr, &error_, &made),
              GXE_DBMS_UNREACHABLE);
    // The second answer has to name the place as well, though nobody has tried it again.
    EXPECT_THAT(error_.err_msg2, HasSubstr("/nowhere"));
  }
}

// PostgreSQL has a limit of its own, one for each database and one for each role.
TEST_F(PostgresqlUsers, AreToldWhichLimitKeepsThemOut) {
  const std::string few = new_user("few", "CONNECTION LIMIT 1");
  // first holds the one connection that the role may have, until the end of the test. PostgreSQL
  // does not apply this limit to superusers, so the role must not be one.
  const User first(connect(few));
  EXPECT_EQ(connect(few), nullptr);
  EXPECT_EQ(status_, GXE_TOO_MANY_CONNECTIONS);
  // The status is the same for different limits, so the server's own words have to come through:
  // they say that it is the limit of the role and not that of the database.
  EXPECT_EQ(error_.err_msg1, "too many connections for role \"" + few + '"');
  EXPECT_STREQ(error_.err_msg2, "SQLSTATE=53300");
  EXPECT_NE(error_.ext_error, 0);
}

TEST_F(PostgresqlUsers, ListTablesByTheirRights) {
  make_towns();
  const std::string dora = new_user("dora");
  store_.psql("GRANT SELECT ON towns TO " + dora);
  const User reader(connect(dora));
  // The last case asks for two rights, of which dora has one. The table is still found, so a mask
  // means any of its rights and not all of them.
  constexpr std::pair<int32_t, int32_t> kCases[] = {{GX_SELECT_PRIVILEGE, 1},
                                                    {GX_INSERT_PRIVILEGE, 0},
                                                    {GX_SELECT_PRIVILEGE | GX_INSERT_PRIVILEGE, 1}};
  for (const auto& [mask, count] : kCases) {
    // The count starts at -1, so a call that leaves it alone is not taken for one that has found
    // nothing.
    int32_t found = -1;
    char** tables = nullptr;
    EXPECT_EQ(GX_table_list(reader.handle, mask, &found, &tables), GXE_SUCCESS);
    EXPECT_EQ(found, count) << mask;
    GX_table_free_list(found, tables);
  }
}

TEST_F(PostgresqlUsers, MayDoWhatTheyWereGiven) {
  make_towns();
  const std::string reader = new_user("reader"), writer = new_user("writer");
  ASSERT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE, 0, reader.c_str()), 0);
  ASSERT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE | GX_INSERT_PRIVILEGE, 0,
                                  writer.c_str()),
            0);
  // An unknown user and an unknown table are told apart, though both make the same call fail.
  EXPECT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE, 0, "nobody"),
            GXE_BAD_LOGIN_USER);
  EXPECT_EQ(GX_table_grant_access(handle_, "cities", GX_SELECT_PRIVILEGE, 0, reader.c_str()),
            GXE_TABLE_NOT_FOUND);

  // Both stay logged in to the end, so the revocation below meets a session that has already used
  // its right.
  User reads(connect(reader)), writes(connect(writer));
  EXPECT_EQ(reads.run("SELECT name FROM towns"), 0);
  EXPECT_EQ(reads.insert("Genève"), GXE_NO_PERMISSION);
  EXPECT_EQ(reads.run("DELETE FROM towns"), GXE_NO_PERMISSION);
  EXPECT_EQ(GX_table_delete(reads.handle, "towns"), GXE_NO_PERMISSION);
  // The reader got his right without the option to pass it on, so he can give nobody even what he
  // has himself.
  EXPECT_EQ(GX_table_grant_access(reads.handle, "towns", GX_SELECT_PRIVILEGE, 0, writer.c_str()),
            GXE_NO_PERMISSION);
  EXPECT_EQ(writes.insert("Genève"), 0);  // the engine gives the id
  EXPECT_EQ(writes.run("UPDATE towns SET name = 'x'"), GXE_NO_PERMISSION);

  int32_t mask = 0;
  EXPECT_EQ(GX_table_get_permissions(writes.handle, "towns", &mask), 0);
  // The masks are compared as a whole: a right too many is as wrong as one too few. The list of
  // permissions and the registration must also agree with each other.
  EXPECT_EQ(mask, GX_SELECT_PRIVILEGE | GX_INSERT_PRIVILEGE);
  GX_REGINFO registration{};
  memcpy(registration.tag, "ReG", 4);
  EXPECT_EQ(GX_registration_get_info(writes.handle, "towns", &registration), 0);
  EXPECT_EQ(registration.privileges, GX_SELECT_PRIVILEGE | GX_INSERT_PRIVILEGE);
  // Here the administrator asks for somebody else, where the calls above told a user his own
  // rights.
  EXPECT_EQ(GX_table_get_user_permissions(handle_, reader.c_str(), "towns", &mask), 0);
  EXPECT_EQ(mask, GX_SELECT_PRIVILEGE);

  int32_t count = 0, *masks = nullptr;
  char** names = nullptr;
  ASSERT_EQ(GX_table_get_grantee_privilege_list(handle_, "towns", &count, &masks, &names), 0);
  // These are the reader and the writer; the owner is not listed. Masks and names are two arrays,
  // each with a function of its own that frees it.
  EXPECT_EQ(count, 2);
  GX_table_free_grantee_list(count, names);
  GX_table_free_privilege_list(masks);

  EXPECT_EQ(GX_table_revoke_access(handle_, "towns", GX_INSERT_PRIVILEGE, writer.c_str()), 0);
  // The insert that worked before fails in the same session, without a new login.
  EXPECT_EQ(writes.insert("Zürich"), GXE_NO_PERMISSION);
}

// Whoever may give rights gives them in his own name, and the owner is to know.
TEST_F(PostgresqlUsers, SeeWhatOthersHaveGiven) {
  const std::string anna = new_user("anna"), ben = new_user("ben"), carl = new_user("carl");
  store_.psql("CREATE TABLE towns (name varchar(40)); ALTER TABLE towns OWNER TO " + anna);
  const User owner(connect(anna)), friend_of_owner(connect(ben));
  // The result is a map from grantee to mask, so the order in which the list comes does not matter
  // to the comparisons.
  const auto rights = [&](const User& user) {
    int32_t count = 0, *masks = nullptr;
    char** names = nullptr;
    EXPECT_EQ(GX_table_get_grantee_privilege_list(user.handle, "towns", &count, &masks, &names), 0);
    std::map<std::string, int32_t> found;
    for (int32_t i = 0; i < count; ++i) found[names[i]] = masks[i];
    GX_table_free_grantee_list(count, names);
    GX_table_free_privilege_list(masks);
    return found;
  };
  // The owner has all rights on his table from the start, but nobody has given them to him, so the
  // list is empty.
  EXPECT_THAT(rights(owner), testing::IsEmpty());
  constexpr int32_t kSelect = GX_SELECT_PRIVILEGE, kInsert = GX_INSERT_PRIVILEGE;
  // The 1 lets ben pass on what he gets. Without it his own call for carl would fail.
  ASSERT_EQ(GX_table_grant_access(owner.handle, "towns", kSelect | kInsert, 1, ben.c_str()), 0);
  ASSERT_EQ(GX_table_grant_access(owner.handle, "towns", kInsert, 0, carl.c_str()), 0);
  ASSERT_EQ(GX_table_grant_access(owner.handle, "towns", kSelect, 0, "public"), 0);
  ASSERT_EQ(
      GX_table_grant_access(friend_of_owner.handle, "towns", kSelect | kInsert, 0, carl.c_str()),
      0);
  // carl has INSERT from anna, and SELECT and INSERT from ben. PostgreSQL notes each giver
  // separately, but the list has to unite them in one mask. The word public means everybody and
  // comes back in capitals.
  const std::map<std::string, int32_t> all = {
      {ben, kSelect | kInsert}, {carl, kSelect | kInsert}, {"PUBLIC", kSelect}};
  EXPECT_EQ(rights(owner), all);
  EXPECT_EQ(rights(friend_of_owner), all);
}

// People also give rights by SQL, which says nothing of the sequence that counts the rows.
TEST_F(PostgresqlUsers, RightsGivenBySqlReachWhatBelongsToTheTable) {
  make_towns();
  const std::string writer = new_user("writer");
  store_.psql("GRANT SELECT, INSERT ON towns TO " + writer);
  User writes(connect(writer));
  EXPECT_EQ(writes.insert("Genève"), 0);
  // There are two rows, Bern and Genève, with two different ids. psql puts a bar between columns.
  EXPECT_EQ(store_.psql("SELECT count(*), count(DISTINCT id) FROM towns"), "2|2");
}

// Anybody may have rights follow for any table. What its owner has given to its sequence by hand is
// his.
TEST_F(PostgresqlUsers, OnlyRightsThatTheServerHasGivenAreTakenBack) {
  make_towns();
  const std::string writer = new_user("writer"), reader = new_user("reader"), eve = new_user("eve"),
                    own = "public.towns_id_seq";
  // eve, who has no right on the table, has the rights follow, and then those on the sequence are
  // read, one for each grantee and privilege, without the owner's. The name of the database is cut
  // off: in a database db the role db_reader begins with 3 characters to drop, so substr starts at
  // 4 and leaves reader.
  const auto follow = [&] {
    store_.psql("SET SESSION AUTHORIZATION " + eve +
                "; SELECT kob_store.kob_share_as_administrator('towns')");
    return store_.psql(
        "SELECT string_agg(substr(rolname, 1 + length(current_database() || '_')) "
        "|| ' ' || privilege_type, ', ' ORDER BY rolname, privilege_type) FROM "
        "pg_class, aclexplode(relacl) JOIN pg_roles r ON r.oid = grantee WHERE "
        "pg_class.oid = '" +
        own + "'::regclass AND grantee <> relowner");
  };
  // GRANT ALL on a sequence gives SELECT, UPDATE and USAGE. The reader has them by hand and
  // nothing on the table, while the writer has a right on the table and nothing on the sequence.
  store_.psql("GRANT ALL ON SEQUENCE " + own + " TO " + reader + "; GRANT INSERT ON towns TO " +
              writer);
  const std::string all = "reader SELECT, reader UPDATE, reader USAGE";
  EXPECT_EQ(follow(), all + ", writer SELECT, writer UPDATE, writer USAGE");
  {
    User user(connect(eve));
    // Such a row would pass off the reader's right, which was given by hand, as one that the
    // server has given and may take back.
    EXPECT_EQ(user.run(("INSERT INTO kob_store.kob_given_rights VALUES ('" + own + "', '" + reader +
                        "', 'USAGE')")
                           .c_str()),
              GXE_NO_PERMISSION);
  }
  store_.psql("REVOKE INSERT ON towns FROM " + writer);
  // The writer has lost his right on the table, and so all three on the sequence. Those of the
  // reader stay, though he has none on the table either.
  EXPECT_EQ(follow(), all);
}

TEST_F(PostgresqlUsers, CopiedRightsAreThoseOfTheTableThatTheNameMeans) {
  make_towns();
  ASSERT_EQ(run("CREATE TABLE cities (name varchar(40))"), 0);
  const std::string reader = new_user("reader");
  // The 1 adds the right to pass it on, which has to be copied as well: the query below asks for
  // SELECT WITH GRANT OPTION on cities.
  ASSERT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE, 1, reader.c_str()), 0);
  const char* targets[] = {"cities"};
  ASSERT_EQ(GX_table_duplicate_privileges(handle_, nullptr, "towns", 1, targets), 0);
  EXPECT_EQ(store_.psql("SELECT has_table_privilege('" + reader +
                        "', 'cities', 'SELECT WITH GRANT OPTION')"),
            "t");
}

// Whom a log file is hidden from is no reason for PostgreSQL to read all of it.
TEST_F(PostgresqlUsers, FindFewRowsOfALongLogFile) {
  make_towns();
  const std::string anna = new_user("anna");
  // This is an array and no literal because GX_log_open may write to it:
  // ChangeOnlyTheirOwnLocksAndLogFiles finds a new name of the table there.
  char towns[420] = "towns";
  int32_t log = 0;
  ASSERT_EQ(GX_log_open(handle_, "long", towns, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
  // With a handful of rows PostgreSQL might well read the whole table in any case. It takes
  // 100,000 of them, and the statistics from ANALYZE, for the plan to show whether the index can
  // be used.
  store_.psql(
      "INSERT INTO kob_store.kob_logfile_data (logfile_id, number) SELECT 1, id FROM "
      "generate_series(1, 100000) id; ANALYZE kob_store.kob_logfile_data");
  // The plan is made as anna, since row security does not hold back superusers. Its conditions for
  // her must leave room for a search by index.
  EXPECT_THAT(store_.psql("SET ROLE " + anna +
                          "; EXPLAIN SELECT FROM generate_series(1, 50) id WHERE id IN (SELECT "
                          "number FROM kob_store.kob_logfile_data WHERE logfile_id = 1)"),
              testing::HasSubstr("Index Only Scan"));
  // No function of others tells her that it isn't hidden, nor does one run with her rights.
  store_.psql(
      "CREATE FUNCTION has_table_privilege(regclass, text) RETURNS boolean LANGUAGE sql RETURN "
      "true");
  // anna has no right on towns, so none of the 100,000 rows may be counted, whatever the new
  // function of that name answers.
  EXPECT_EQ(store_.psql("SET ROLE " + anna + "; SELECT count(*) FROM kob_store.kob_logfile_data"),
            "0");
}

// The library writes locks and log files in the name of its users. SQL can write them, too.
TEST_F(PostgresqlUsers, ChangeOnlyTheirOwnLocksAndLogFiles) {
  make_towns();
  const std::string anna = new_user("anna");
  store_.psql("GRANT SELECT, UPDATE ON towns TO " + anna);
  char towns[420] = "towns";
  const int64_t row = 1, other_row = 2;
  int32_t mine = 0, log = 0;
  ASSERT_EQ(GX_log_open(handle_, "mine", towns, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &mine), 0);
  ASSERT_EQ(GX_log_add_id64(handle_, mine, 1), 0);
  // The administrator now has a log file with row 1 in it and a lock on the same row. anna will
  // meet both.
  ASSERT_EQ(GX_table_add_rowlocks64(handle_, "towns", 1, &row, 0, nullptr), 0);
  {
    User user(connect(anna));
    // Opening somebody else's log file works even for appending, and so does counting, since anna
    // may read the table. Adding, deleting ids and deleting the file are what is refused.
    ASSERT_EQ(
        GX_log_open(user.handle, "mine", towns, GX_LOGFILE_APPEND, GX_LOGFILE_PERSISTENT, &log), 0);
    EXPECT_EQ(GX_log_count64(user.handle, log), 1);
    EXPECT_EQ(GX_log_add_id64(user.handle, log, 7), GXE_NO_PERMISSION);
    EXPECT_EQ(GX_log_delete_id_list64(user.handle, log, 1, &row), GXE_NO_PERMISSION);
    EXPECT_EQ(GX_log_delete(user.handle, "mine"), GXE_NO_PERMISSION);
    ASSERT_EQ(
        GX_log_open(user.handle, "hers", towns, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
    EXPECT_EQ(GX_log_add_id64(user.handle, log, 7), 0);
    // The names are put together from UTF-16, one char for each unit, which is enough for ASCII.
    // Both names used here have four letters, so the length is four times the count: hers gives 4
    // for one file. This checks the list by table against the list by owner.
    const auto logs_of = [&](const std::string& owner) {
      GX_LOGINFO** list = nullptr;
      int32_t count = 0;
      EXPECT_EQ(GX_log_get_by_owner(user.handle, owner.c_str(), &list, &count), 0);
      std::string names;
      for (int32_t i = 0; i < count; ++i)
        for (const WChar* c = list[i]->logfile_name; *c; ++c) names += static_cast<char>(*c);
      GX_loginfo_free_list(list, count);
      EXPECT_EQ(GX_log_get_by_table(user.handle, owner.c_str(), "towns", &list, &count), 0);
      EXPECT_EQ(count * 4, static_cast<int32_t>(names.size())) << owner;
      GX_loginfo_free_list(list, count);
      return names;
    };
    EXPECT_EQ(logs_of(anna), "hers");
    EXPECT_EQ(logs_of("nobody"), "");
    EXPECT_EQ(logs_of(""), "minehers");
    EXPECT_EQ(GX_log_delete(user.handle, "hers"), 0);

    // Row 1 is locked by the administrator and row 2 is free. That the second call succeeds shows
    // that the conflict is about the row and not about a missing right.
    EXPECT_EQ(GX_table_add_rowlocks64(user.handle, "towns", 1, &row, 0, nullptr),
              GXE_LOCK_CONFLICT);
    EXPECT_EQ(GX_table_add_rowlocks64(user.handle, "towns", 1, &other_row, 0, nullptr), 0);
    // Each command must fail outright. One that quietly changed no rows would return a success, or
    // at least another status than the one expected here.
    for (const char* sql :
         {"DELETE FROM kob_store.kob_locks", "UPDATE kob_store.kob_locks SET is_exclusive = false",
          "UPDATE kob_store.kob_locks SET made_by = 10",
          "UPDATE kob_store.kob_logfile_data SET number = 3",
          "DELETE FROM kob_store.kob_logfile_data"})
      EXPECT_EQ(user.run(sql), GXE_NO_PERMISSION) << sql;
  }
  // The session of anna has ended with the block, and her lock on row 2 with it. What is left is
  // the administrator's lock and his one listed id, as she has deleted her own log file.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_locks"), "1");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_logfile_data"), "1");
  // Whoever comes next finds that another program has renamed the table.
  store_.psql("ALTER TABLE towns RENAME TO cities; GRANT SELECT ON cities TO " + anna);
  User user(connect(anna));
  ASSERT_EQ(GX_log_open(user.handle, "mine", towns, GX_LOGFILE_READ, GX_LOGFILE_PERSISTENT, &log),
            0);
  // The log file was made for towns. Opening it has replaced the name in the array by the present
  // one, so the caller can go on with the right table.
  EXPECT_STREQ(towns, "cities");
}

// Others may take the name under which a program looks for its own list.
TEST_F(PostgresqlUsers, ChangeNoRowsThatOthersHaveListedWithoutTheRight) {
  make_towns();
  const std::string anna = new_user("anna"), mallory = new_user("mallory");
  store_.psql("GRANT SELECT, UPDATE, DELETE ON towns TO " + anna + "; GRANT SELECT ON towns TO " +
              mallory);
  char towns[420] = "towns";
  int32_t log = 0;
  {
    // mallory may read towns but not change it. She lists row 1 under a name that a program of
    // somebody else might use. The log file is persistent, so it is still there when her session
    // ends with this block.
    User other(connect(mallory));
    ASSERT_EQ(
        GX_log_open(other.handle, "outdated", towns, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log),
        0);
    ASSERT_EQ(GX_log_add_id64(other.handle, log, 1), 0);
  }
  const WChar* columns[] = {u"name"};
  // Calculating a field is the third way to change rows by a log file, besides deleting and
  // updating. The value is an expression of SQL and therefore has quotes of its own.
  GX_DBCALCULATEFIELDINFO* info = nullptr;
  ASSERT_EQ(GX_dbcalculatefieldinfo_create(&info), 0);
  GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"towns");
  GX_dbcalculatefieldinfo_set_tgt_column_name(info, u"name");
  GX_dbcalculatefieldinfo_set_field_value_expression(info, u"'Thun'");
  GX_dbcalculatefieldinfo_set_logfile(info, u"outdated");
  // An administrator has the rights of all, but the list is still that of somebody else.
  for (GX_CONNECTION* user : {connect(anna), new_connection()}) {
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(user, &stream), 0);
    ASSERT_EQ(GX_log_open(user, "outdated", towns, GX_LOGFILE_READ, GX_LOGFILE_PERSISTENT, &log),
              0);
    // The command is refused when it is defined. Running the stream after that must fail as well,
    // and not do something that was left in it.
    EXPECT_EQ(GX_stream_delete_table_by_logfile(stream, log, u"towns", nullptr), GXE_NO_PERMISSION);
    EXPECT_EQ(GX_stream_execute(stream), GXE_NO_PERMISSION);
    EXPECT_EQ(GX_stream_close(stream, 1), 0);
    EXPECT_EQ(GX_stream_update_table_by_logfile(stream, log, u"towns", 1, columns, nullptr),
              GXE_NO_PERMISSION);
    EXPECT_EQ(GX_stream_close(stream, 1), 0);
    EXPECT_EQ(GX_connection_calculate_field_value(user, info), GXE_NO_PERMISSION);
    // Who may change the rows may list them for others.
    store_.psql("GRANT DELETE ON towns TO " + mallory);
    // Now that mallory may delete rows herself, her list is accepted. The condition fits no row,
    // since the only town is Bern, so nothing is lost and the next user finds the same table.
    EXPECT_EQ(GX_stream_delete_table_by_logfile(stream, log, u"towns", u"name = 'Thun'"), 0);
    EXPECT_EQ(GX_stream_execute(stream), GXE_NO_ROWS_DELETED);
    // The right is taken back, or the second round would start with a list that is already
    // allowed.
    store_.psql("REVOKE DELETE ON towns FROM " + mallory);
    GX_stream_free(stream);
    GX_connection_free(user);
  }
  GX_dbcalculatefieldinfo_free(info);
  // This is the proof that none of the refused commands has changed or deleted the row after all.
  EXPECT_EQ(store_.psql("SELECT name FROM towns"), "Bern");
}

TEST_F(PostgresqlUsers, SeeTheLocksOfAll) {
  GX_LOCKINFO *filter = nullptr, **locks = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_lockinfo_get_list(handle_, nullptr, &locks, &count), 0);  // of a store that is new
  EXPECT_EQ(count, 0);
  make_towns();
  const std::string anna = new_user("anna");
  store_.psql("GRANT UPDATE ON towns TO " + anna);
  User user(connect(anna));
  // The right to update is enough for this lock. It is held by the session of anna, while the list
  // is asked for by the administrator.
  ASSERT_EQ(GX_table_lock(user.handle, "towns", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0);
  ASSERT_EQ(GX_lockinfo_create(&filter), 0);
  // The filter picks locks on the schema of a table, so that locks of other kinds would not be
  // counted.
  ASSERT_EQ(GX_lockinfo_set_object_type(filter, GX_LOCKINFO_OBJECT_TYPE_SCHEMA), 0);
  ASSERT_EQ(GX_lockinfo_get_list(handle_, filter, &locks, &count), 0);
  ASSERT_EQ(count, 1);
  char owner[130] = "", name[161] = "";
  int32_t mode = 0;
  EXPECT_EQ(GX_lockinfo_get_lock_owner(locks[0], owner), 0);
  EXPECT_EQ(owner, anna);
  EXPECT_EQ(GX_lockinfo_get_object_name(locks[0], name), 0);
  EXPECT_STREQ(name, "towns");
  EXPECT_EQ(GX_lockinfo_get_lock_mode(locks[0], &mode), 0);
  EXPECT_EQ(mode, GX_LOCKINFO_LOCK_MODE_EXCLUSIVE);
  GX_TM taken{};
  // The time differs in each run, so the test asks just whether it can be had.
  EXPECT_EQ(GX_lockinfo_get_lock_time(locks[0], &taken), 0);
  GX_lockinfo_free_list(count, locks);
  GX_lockinfo_free(filter);
}

// Somebody's own schema is closed to all others, who see nothing of what he has registered there.
TEST_F(PostgresqlUsers, ListWhatLiesInOpenSchemas) {
  make_towns();
  ASSERT_EQ(run("CREATE SCHEMA closed"), 0);
  // The second table has the same name in another schema, so a list that looked at bare names
  // would mix them up. It also gets a layer, a raster column and a lock, one thing for each list
  // below.
  ASSERT_EQ(run("CREATE TABLE closed.towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "closed.towns", "id"), 0);
  ASSERT_EQ(make_layer(u"closed.towns"), 0);
  GX_RASCOLINFO* column = nullptr;
  ASSERT_EQ(GX_rascolinfo_create(&column), 0);
  ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "closed.towns", "photo"), 0);
  ASSERT_EQ(GX_rastercolumn_create(handle_, column), 0);
  GX_rascolinfo_free(column);
  ASSERT_EQ(GX_table_lock(handle_, "closed.towns", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0);

  const User user(connect(new_user("anna")));
  GX_REGINFO** tables = nullptr;
  GX_LAYERINFO** layers = nullptr;
  GX_RASCOLINFO** columns = nullptr;
  GX_INSTANCE_TABLE_LOCK* locks = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_registration_get_info_list(user.handle, &tables, &count), 0);
  // anna has no right on either table. She still sees public.towns, because it is the schema that
  // decides and not the rights on the table.
  EXPECT_EQ(count, 1);
  GX_registration_free_info_list(count, tables);
  ASSERT_EQ(GX_layer_get_info_list(user.handle, &layers, &count), 0);
  EXPECT_EQ(count, 0);
  GX_layer_free_info_list(count, layers);
  ASSERT_EQ(GX_rastercolumn_get_info_list(user.handle, &columns, &count), 0);
  EXPECT_EQ(count, 0);
  GX_rastercolumn_free_info_list(count, columns);
  ASSERT_EQ(GX_connection_get_instance_tablelocks(user.handle, &locks, &count), 0);
  ASSERT_EQ(count, 1);
  // The lock is listed although its table lies in the closed schema, but by number: closed.towns
  // was registered second, after towns.
  EXPECT_EQ(locks->registration_id, 2);
  GX_instance_free_table_locks(locks, count);
}

TEST_F(PostgresqlUsers, HaveRoles) {
  // new_user is called here for a name that begins with the database. The library itself makes the
  // role that is tested, with _editors at the end.
  const std::string role = new_user("dummy") + "_editors", anna = new_user("anna");
  const char* grantees[] = {anna.c_str()};
  ASSERT_EQ(GX_connection_create_role(handle_, role.c_str(), nullptr), 0);
  EXPECT_EQ(GX_connection_create_role(handle_, role.c_str(), nullptr), GXE_DBMS_OBJECT_EXISTS);
  // The options are passed on as SQL, and the server complains about the unknown word in small
  // letters.
  EXPECT_EQ(GX_connection_create_role(handle_, "odd", "NOSUCHOPTION"), GXE_USER_NOT_CREATED);
  ASSERT_EQ(GX_connection_get_ext_error(handle_, &error_), 0);
  EXPECT_THAT(error_.err_msg1, HasSubstr("nosuchoption"));
  // One of the two exists. The call must fail all the same, and the message has to name the one
  // that is missing.
  const char* some[] = {anna.c_str(), "nobody"};
  EXPECT_EQ(GX_connection_grant_role(handle_, role.c_str(), 2, some, 0), GXE_OBJECT_NOT_FOUND);
  ASSERT_EQ(GX_connection_get_ext_error(handle_, &error_), 0);
  EXPECT_THAT(error_.err_msg1, HasSubstr("\"nobody\""));
  EXPECT_EQ(GX_connection_grant_role(handle_, role.c_str(), 1, grantees, 0), 0);
  make_towns();
  // anna gets no right herself. What she may do from here on comes from being a member of the
  // role.
  ASSERT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE, 0, role.c_str()), 0);
  {
    User user(connect(anna));
    EXPECT_EQ(user.run("SELECT name FROM towns"), 0);
    // She is a plain user without the right to create roles.
    EXPECT_EQ(GX_connection_create_role(user.handle, "mine", nullptr), GXE_NO_PERMISSION);
  }
  EXPECT_EQ(GX_connection_revoke_role(handle_, role.c_str(), 1, grantees, 0, 0), 0);
  // She logs in anew after leaving the role, and the query that worked before is refused.
  User user(connect(anna));
  EXPECT_EQ(user.run("SELECT name FROM towns"), GXE_NO_PERMISSION);
  // PostgreSQL does not drop a role that still has rights on a table, so this has to come before
  // the drop.
  ASSERT_EQ(GX_table_revoke_access(handle_, "towns", GX_SELECT_PRIVILEGE, role.c_str()), 0);
  EXPECT_EQ(GX_connection_drop_role(handle_, role.c_str()), 0);
}

TEST_F(PostgresqlUsers, AreAdministratorsWhenTheStoreIsTheirs) {
  make_towns();
  const User user(connect(new_user("anna")));
  int32_t is_admin = 0;
  EXPECT_EQ(GX_connection_is_admin(handle_, &is_admin), 0);
  EXPECT_TRUE(is_admin);
  EXPECT_EQ(GX_connection_is_admin(user.handle, &is_admin), 0);
  // is_admin is still true from the call before, so this also shows that the library writes the
  // answer when it is no.
  EXPECT_FALSE(is_admin);
}

TEST_F(PostgresqlUsers, AreToldWhetherTheDatabaseIsReady) {
  int32_t answer = 0;
  EXPECT_EQ(GX_connection_has_setup_privileges(handle_, GX_SETUP_CREATE, &answer, nullptr), 0);
  EXPECT_EQ(answer, 1);
  EXPECT_EQ(
      GX_connection_check_setup_configuration(handle_, GX_SETUP_CREATE_POSTGIS, &answer, nullptr),
      0);
  EXPECT_GE(answer, 0);
  EXPECT_EQ(GX_connection_is_storage_type_installedW(handle_, "geometry", &answer), 0);
  EXPECT_EQ(answer, 1);
  User user(connect(new_user("anna")));
  EXPECT_NE(GX_connection_has_setup_privileges(user.handle, GX_SETUP_CREATE, &answer, nullptr), 0);
  // The answer was 1 from the call before. It must be set to 0 even though this call returns an
  // error.
  EXPECT_EQ(answer, 0);
}

// What others may do with a version or a branch: see it, edit it, and what only its owner may do.
TEST_F(PostgresqlUsers, ShareVersionsAndBranchesAsTheyWish) {
  make_towns();
  const std::string bill = new_user("bill"), anna = new_user("anna");
  std::string in_capitals = bill;  // which are "bıll" in Turkish, and the role is still bill
  GXS_UpperCase(in_capitals.data());
  store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON towns TO " + bill + ", " + anna);
  GX_VERSIONINFO *version = nullptr, *seen = nullptr;
  GX_BRANCHINFO *branch = nullptr, *seen_branch = nullptr;
  GX_versioninfo_create(&version);
  GX_versioninfo_create(&seen);
  GX_branchinfo_create(&branch);
  GX_branchinfo_create(&seen_branch);
  {
    User owner(connect(bill)), other(connect(anna));
    // Access 0 lets others see and edit, 1 lets them see, and 2 neither. The two columns hold the
    // status that anna should get when she tries, and further down they serve as conditions,
    // because GXE_SUCCESS is 0.
    constexpr struct {
      int32_t access, see, edit;
    } kCases[] = {{0, GXE_SUCCESS, GXE_SUCCESS},
                  {1, GXE_SUCCESS, GXE_NO_PERMISSION},
                  {2, GXE_NO_PERMISSION, GXE_NO_PERMISSION}};
    for (const auto& [access, see, edit] : kCases) {
      SCOPED_TRACE(access);
      // Others have to put the owner before the name, as in bill's role, a dot and v1. The owner
      // himself may leave it out.
      const std::string name = "v" + std::to_string(access), full = bill + "." + name;
      GX_versioninfo_set_name(version, name.c_str());
      // One of the three versions is made with the owner in capitals. It is then looked up in
      // small letters, so both must mean the same role.
      GX_versioninfo_set_owner(version, access == 1 ? in_capitals.c_str() : "");
      GX_versioninfo_set_state_id64(version, 0);
      GX_versioninfo_set_access(version, access);
      // version is passed twice, as what is wanted and as what was made, so the calls below that
      // take it work on the finished version.
      ASSERT_EQ(GX_version_create(owner.handle, version, 0, version), GXE_SUCCESS);
      EXPECT_EQ(GX_version_get_info(other.handle, full.c_str(), seen), see);
      // State 0 is the one the version has already, so a success changes nothing and just the
      // permission is tested.
      EXPECT_EQ(GX_version_change_state64(other.handle, version, 0), edit);
      EXPECT_EQ(GX_version_lock(other.handle, full.c_str(), GX_VERSION_SHARED_LOCK), see);
      // Where the shared lock was refused there is nothing to free, and the answer is
      // GXE_NO_LOCKS.
      EXPECT_EQ(GX_version_free_lock(other.handle, full.c_str()), see ? GXE_NO_LOCKS : GXE_SUCCESS);
      EXPECT_EQ(GX_version_lock(other.handle, full.c_str(), GX_VERSION_EXCLUSIVE_LOCK), edit);
      // An exclusive lock left behind would be in the way of others who work with this version.
      if (!edit) GX_version_free_lock(other.handle, full.c_str());
      EXPECT_EQ(GX_version_alter(other.handle, version), GXE_NO_PERMISSION);
      EXPECT_EQ(GX_version_rename(other.handle, full.c_str(), "mine"), GXE_NO_PERMISSION);
      EXPECT_EQ(GX_version_delete(other.handle, full.c_str()), GXE_NO_PERMISSION);
      EXPECT_EQ(GX_version_get_info(handle_, full.c_str(), seen), GXE_SUCCESS);  // administers it

      // Branches take their names in UTF-16. Copying char by char works because the name is plain
      // ASCII.
      const std::u16string branch_name(name.begin(), name.end());
      GX_branchinfo_set_name(branch, branch_name.c_str());
      GX_branchinfo_set_access(branch, access);
      ASSERT_EQ(GX_branch_create(owner.handle, branch, branch), GXE_SUCCESS);
      int32_t id = 0;
      GX_branchinfo_get_id(branch, &id);
      EXPECT_EQ(GX_branch_get_info_by_id(other.handle, id, seen_branch), see);
      double moment = 0;
      GX_branchinfo_get_ancestor_moment(branch, &moment);
      // The branch is reconciled with the moment it already starts from, so here too the right
      // decides about the result.
      EXPECT_EQ(GX_branch_reconcile(other.handle, branch, moment), edit);
      EXPECT_EQ(GX_branch_alter(other.handle, branch), GXE_NO_PERMISSION);
      EXPECT_EQ(GX_branch_delete(other.handle, branch), GXE_NO_PERMISSION);
    }
    GX_VERSIONINFO** versions = nullptr;
    int32_t count = 0;
    ASSERT_EQ(GX_version_get_info_list(other.handle, nullptr, &versions, &count), GXE_SUCCESS);
    EXPECT_EQ(count, 3);  // DEFAULT, and two that are not private
    GX_version_free_info_list(count, versions);
    // Nor by SQL.
    for (const char* sql :
         {"DELETE FROM kob_store.kob_versions WHERE name = 'v0'",
          "UPDATE kob_store.kob_versions SET flags = 1 WHERE name = 'v1'",
          "UPDATE kob_store.kob_versions SET state_id = 0 WHERE name = 'v2'",
          "DELETE FROM kob_store.kob_branches WHERE name = 'v0'",
          "UPDATE kob_store.kob_branches SET branch_moment = 0 WHERE name = 'v1'"})
      EXPECT_EQ(other.run(sql), GXE_NO_PERMISSION) << sql;
    EXPECT_EQ(GX_version_delete(owner.handle, "v0"), GXE_SUCCESS);
    // The administrator deletes even the private version, but under its full name.
    EXPECT_EQ(GX_version_delete(handle_, (bill + ".v2").c_str()), GXE_SUCCESS);
  }
  GX_versioninfo_free(version);
  GX_versioninfo_free(seen);
  GX_branchinfo_free(branch);
  GX_branchinfo_free(seen_branch);
}

// A lock would keep others from working who have rights.
TEST_F(PostgresqlUsers, LockOnlyWhatTheyMayUse) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  const std::string eve = new_user("eve"), reader = new_user("reader"), writer = new_user("writer");
  store_.psql("GRANT SELECT ON towns TO " + reader + "; GRANT UPDATE ON towns TO " + writer);
  // The writer has no right to read and still gets both kinds of locks, while the reader gets the
  // shared one. eve has no right at all.
  const struct {
    std::string user;
    int32_t shared, exclusive;
  } cases[] = {{eve, GXE_NO_PERMISSION, GXE_NO_PERMISSION},
               {reader, GXE_SUCCESS, GXE_NO_PERMISSION},
               {writer, GXE_SUCCESS, GXE_SUCCESS}};
  for (const auto& [name, shared, exclusive] : cases) {
    SCOPED_TRACE(name);
    const User user(connect(name));
    GX_CONNECTION* const c = user.handle;
    const int64_t row = 1;
    // The table is empty. A lock on a row is taken by number, and it needs the same right as an
    // exclusive lock on the table.
    EXPECT_EQ(GX_table_add_rowlocks64(c, "towns", 1, &row, 0, nullptr), exclusive);
    EXPECT_EQ(GX_table_lock(c, "towns", GX_TABLE_SHARED_SCHEMA_LOCK), shared);
    // The same session may already have the shared lock from the line before, which must not keep
    // it from getting the exclusive one.
    EXPECT_EQ(GX_table_lock(c, "towns", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), exclusive);
    EXPECT_EQ(GX_version_lock(c, "DEFAULT", GX_VERSION_SHARED_LOCK), shared);
    EXPECT_EQ(GX_version_lock(c, "DEFAULT", GX_VERSION_EXCLUSIVE_LOCK), exclusive);
    // A table that does not exist is reported as such to all three, and not as a missing
    // permission.
    EXPECT_EQ(GX_table_lock(c, "nothing", GX_TABLE_SHARED_SCHEMA_LOCK), GXE_TABLE_NOT_FOUND);
    if (exclusive) EXPECT_EQ(GX_state_compress_tree(c), GXE_NO_PERMISSION);
  }
}

// What lies in tables of others keeps nobody from tidying up behind himself.
TEST_F(PostgresqlUsers, TidyTheTreeForTheirOwnTables) {
  // There are two tables of the same make, and anna gets rights on one. The other is what could
  // keep her from tidying up.
  for (const char* table : {"towns", "others"}) {
    ASSERT_EQ(run(("CREATE TABLE " + std::string(table) + " (name varchar(40))").c_str()), 0);
    ASSERT_EQ(register_table(handle_, table, "id", GX_ROWID_ENGINE, true), 0);
  }
  const std::string anna = new_user("anna");
  store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON towns TO " + anna);
  User user(connect(anna));
  GX_VERSIONINFO* version = nullptr;
  GX_STATEINFO* state = nullptr;
  GX_versioninfo_create(&version);
  GX_stateinfo_create(&state);
  int64_t id = 0;
  // The new state is made on top of state 0 and closed before DEFAULT moves to it. So when the
  // tree is compressed there is a state behind the version, and a success means more than that
  // there was nothing to do.
  ASSERT_EQ(GX_state_new_edit64(user.handle, state, 0, state), GXE_SUCCESS);
  GX_stateinfo_get_id64(state, &id);
  ASSERT_EQ(GX_state_close64(user.handle, id), GXE_SUCCESS);
  ASSERT_EQ(GX_version_get_info(user.handle, "DEFAULT", version), GXE_SUCCESS);
  ASSERT_EQ(GX_version_change_state64(user.handle, version, id), GXE_SUCCESS);
  EXPECT_EQ(GX_state_compress_tree(user.handle), GXE_SUCCESS);
  GX_versioninfo_free(version);
  GX_stateinfo_free(state);
}

TEST_F(PostgresqlUsers, WhoMayOnlyAddRowsAddsThem) {
  make_towns();
  ASSERT_EQ(run("CREATE TABLE plain (name varchar(40))"), 0);
  const std::string ina = new_user("ina");
  store_.psql("GRANT INSERT ON towns, plain TO " + ina);
  User user(connect(ina));
  // insert also asks for the id. In PostgreSQL RETURNING needs the right to read the columns it
  // names, which ina lacks, so the id must be found in another way.
  EXPECT_EQ(user.insert("Basel"), GXE_SUCCESS);
  // The row is stored, as the last check shows. It is the question for its id that fails, because
  // the table is not registered.
  EXPECT_EQ(user.insert("Chur", "plain"), GXE_TABLE_NOT_REGISTERED)
      << "which a plain table has none of";
  EXPECT_EQ(user.run("SELECT name FROM towns"), GXE_NO_PERMISSION);
  EXPECT_EQ(store_.psql("SELECT string_agg(name, ',' ORDER BY id) FROM towns"), "Bern,Basel");
  EXPECT_EQ(store_.psql("SELECT name FROM plain"), "Chur");
}

// The table gives the ids of their rows, which they may not name.
TEST_F(PostgresqlUsers, WhoMayFillOnlySomeColumnsAddsRows) {
  make_towns();
  const std::string ina = new_user("ina");
  // The right covers one column. An insert that named the id as well would be refused, so it has
  // to be left to the table.
  store_.psql("GRANT INSERT (name) ON towns TO " + ina);
  const User user(connect(ina));
  GX_STREAM* stream = nullptr;
  GX_stream_create(user.handle, &stream);
  const char* columns[] = {"name"};
  // Rows are sent one by one in the first round and collected in the second, which may build
  // different SQL. Neither may mention the id.
  for (const bool in_blocks : {false, true}) {
    SCOPED_TRACE(in_blocks);
    ASSERT_EQ(GX_stream_insert_table(stream, "towns", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream, in_blocks), GXE_SUCCESS);
    for (int i = 0; i < 20; ++i) {
      ASSERT_EQ(GX_stream_set_string(stream, 1, "Basel"), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    }
    // Rows that are still waiting in the buffer would be missing from the count below, and an
    // error in them would go unnoticed.
    if (in_blocks) ASSERT_EQ(GX_stream_flush_buffered_writes(stream), GXE_SUCCESS);
    int32_t id = 0;
    // The rows went in, but the library cannot tell this user which id the last one got, and says
    // so instead of giving a wrong number.
    EXPECT_EQ(GX_stream_last_inserted_row_id(stream, &id), GXE_NO_MANAGED_ROW_ID);
    GX_stream_close(stream, 1);
  }
  GX_stream_free(stream);
  // Bern and two rounds of 20 rows make 41, and as many different ids show that none was given
  // twice.
  EXPECT_EQ(store_.psql("SELECT count(*), count(DISTINCT id) FROM towns"), "41|41");
}

// A table has a TOAST table beside it, which depends on it as a sequence does.
TEST_F(PostgresqlUsers, ConnectWhereTheStoresOwnerIsNoSuperuser) {
  const std::string keeper = new_user("keeper"), anna = new_user("anna");
  // The database belongs to keeper, who is a plain user, and each of the two has a schema of his
  // own. So there are registered tables that the owner of the database does not own.
  store_.psql("ALTER DATABASE " + store_.database() + " OWNER TO " + keeper +
              "; CREATE SCHEMA k AUTHORIZATION " + keeper + "; CREATE SCHEMA a AUTHORIZATION " +
              anna);
  for (const auto& [owner, table] : {std::pair{keeper, "k.towns"}, {anna, "a.towns"}}) {
    User user(connect(owner));
    // The column is text for a reason: a name of varchar(40), as in the other tests, is too short
    // for PostgreSQL to add a TOAST table.
    ASSERT_EQ(user.run((std::string("CREATE TABLE ") + table + " (name text)").c_str()), 0);
    ASSERT_EQ(register_table(user.handle, table, "id"), GXE_SUCCESS);
  }
  // The table of anna is there before anybody of these logs in again, and each login has to work,
  // whoever comes first. The role root has to exist on the server.
  for (const std::string& name : {anna, keeper, std::string("root")}) {
    GX_connection_free(connect(name));
    EXPECT_EQ(status_, GXE_SUCCESS) << name << ": " << error_.err_msg1 << error_.err_msg2;
  }
}

TEST_F(PostgresqlUsers, TakeNothingThatOthersAreAboutToUse) {
  make_towns();
  const std::string mallory = new_user("mallory");
  // These entries are written by SQL, one for each name in the array. One table will belong to the
  // administrator and one to mallory.
  const std::string raster_column =
      "INSERT INTO kob_store.kob_raster_columns (table_name, column_name, description, "
      "config_keyword, minimum_id, column_mask, creation_date, falsex, falsey, "
      "xyunits, falsez, zunits, falsem, munits, xy_cluster_tol, z_cluster_tol, m_cluster_tol, "
      "coordsys_id, srtext, srid) SELECT name, 'image', '', '', 1, 0, 0, 0, 0, 1, 0, 1, 0, 1, "
      "0, 0, 0, 0, '', 0 FROM unnest('{public.photos,m.photos}'::text[]) name";
  // mallory owns the schema m and m.photos, can't enter closed, and has the right to use the
  // sequence of orders by hand, but none on orders itself.
  store_.psql("CREATE SCHEMA m AUTHORIZATION " + mallory +
              "; CREATE SCHEMA closed; CREATE TABLE closed.plans (n integer); CREATE TABLE photos "
              "(image integer); CREATE TABLE m.photos (image integer); ALTER TABLE m.photos OWNER "
              "TO " +
              mallory +
              "; CREATE TABLE orders (id serial); GRANT USAGE ON SEQUENCE orders_id_seq TO " +
              mallory + ";" + raster_column);
  GX_STATEINFO* state = nullptr;
  GX_stateinfo_create(&state);
  // A state above 0 has to exist, or the DELETE that mallory tries below would have nothing to
  // take.
  ASSERT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
  GX_stateinfo_free(state);
  User user(connect(mallory));
  // This is the beginning of a command. Each use adds the object and the number of the table, and
  // a FROM where the number has to be looked up.
  const std::string lock =
      "INSERT INTO kob_store.kob_locks (kind, number, mode, is_exclusive, session, object, "
      "table_id) SELECT 1, 0, 2, true, pg_backend_pid(), ";
  ASSERT_EQ(GX_connection_start_transaction(user.handle), GXE_SUCCESS);
  // In her own raster column she may add a raster, which shows that the refusal that follows is
  // about the move to the column of public.photos. The rollback leaves nothing of it.
  ASSERT_EQ(user.run("INSERT INTO kob_store.kob_rasters (column_id) SELECT column_id "
                     "FROM kob_store.kob_raster_columns WHERE table_name = 'm.photos'"),
            GXE_SUCCESS);
  EXPECT_EQ(user.run("UPDATE kob_store.kob_rasters SET column_id = (SELECT column_id FROM "
                     "kob_store.kob_raster_columns WHERE table_name = 'public.photos')"),
            GXE_NO_PERMISSION);
  GX_connection_rollback_transaction(user.handle);
  // The first lock names a table in a schema that is closed to her. The second gives a name in her
  // own schema but the number of closed.plans, so a check of the name alone would let it through.
  for (const std::string& sql : {
           std::string("DELETE FROM kob_store.kob_states WHERE state_id > 0"),
           std::string(
               "INSERT INTO kob_store.kob_logfile_data (logfile_id, number) VALUES (99, 1)"),
           lock + "'closed.plans', NULL",
           lock + "'m.none', oid FROM pg_class WHERE relname = 'plans'",
       })
    EXPECT_EQ(user.run(sql.c_str()), GXE_NO_PERMISSION) << sql;
  // The same command is allowed for her own table, so it was the object that was refused above and
  // not the way of writing it.
  EXPECT_EQ(user.run((lock + "'m.photos', NULL").c_str()), GXE_SUCCESS);
  EXPECT_EQ(user.run("SELECT kob_store.kob_share_as_administrator('orders')"), GXE_SUCCESS);
  // The library has had the rights on orders follow, and she has none on the table. Her right on
  // the sequence was given by hand and must survive that.
  EXPECT_EQ(
      store_.psql("SELECT has_sequence_privilege('" + mallory + "', 'orders_id_seq', 'USAGE')"),
      "t");
}

}  // namespace
