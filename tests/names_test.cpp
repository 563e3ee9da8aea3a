// Names that tables can have, through the functions that take one.
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "tests/support/any_call.h"
#include "tests/support/store.h"

namespace {

// Gives tables names that would change the meaning of SQL if they were pasted into it, and checks
// that a function touches the table it was given and no other. Some tables are made by plain SQL,
// with in_sql() for the quoting, others through create(). Further tests cover quoted and qualified
// spellings, broken characters and the names that the server keeps for itself. The last one calls
// all functions that take a text along with a connection or stream, in a child process, and
// compares a table beside them before and after each call.
std::string in_sql(const std::string& name) {
  // %w doubles the quotes inside the name: a"b becomes "a""b". The text belongs to SQLite, so it
  // is copied before sqlite3_free.
  char* text = sqlite3_mprintf("\"%w\"", name.c_str());
  const std::string result = text;
  sqlite3_free(text);
  return result;
}

class Names : public kob::test::Store {
 protected:
  // Returns the status unchecked, since some tests expect a refusal.
  int32_t create(const char* table) {
    GX_COLUMN_DEF_A column{};
    strcpy(column.column_name, "id");
    column.kob_type = GX_INT32_TYPE;
    return GX_table_create(handle_, table, 1, &column, nullptr);
  }
};

// Those that another program may have given.
constexpr const char* kNames[] = {"t",     "x.y",       "main.t", "\"t\"",    "\"t\" WHERE 1 --\"",
                                  "it's",  "two words", "(a)",    "a\"b.c\"", "[t]",
                                  "t; --", "select"};

}  // namespace

TEST_F(Names, OfListedTablesHitTheirOwnTable) {
  for (const char* name : kNames) {
    const std::string table = in_sql(name);
    ASSERT_EQ(run(("CREATE TABLE " + table + " (id int32, b int32)").c_str()), GXE_SUCCESS);
    ASSERT_EQ(run(("INSERT INTO " + table + " VALUES (1, 1), (2, 2)").c_str()), GXE_SUCCESS);
  }
  // The names are taken as the library lists them, because that is what a caller would pass back
  // to it.
  const std::vector<std::string> names = tables();
  ASSERT_EQ(names.size(), std::size(kNames));
  size_t left = names.size();
  for (const std::string& name : names) {
    SCOPED_TRACE(name);
    const char* table = name.c_str();
    int16_t count = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    EXPECT_EQ(GX_table_describe(handle_, table, &count, &columns), GXE_SUCCESS);
    EXPECT_EQ(count, 2);
    GX_table_free_descriptions(columns);
    EXPECT_EQ(GX_table_drop_column(handle_, table, "b"), GXE_SUCCESS);
    // Counts the columns of all tables together. With twelve tables of two columns, 23 are left
    // after the drop, then 21 in the next round, so a column lost anywhere else would be noticed.
    EXPECT_EQ(number("SELECT count(*) FROM pragma_table_list l, pragma_table_info(l.name) WHERE "
                     "l.name NOT GLOB 'sqlite_*' AND l.schema = 'main' AND l.type = 'table'"),
              static_cast<int32_t>(2 * left - 1));
    EXPECT_EQ(GX_table_truncate(handle_, table), GXE_SUCCESS);
    EXPECT_EQ(GX_table_rename(handle_, table, "renamed"), GXE_SUCCESS);
    // The table had two rows, so none here means that the truncate and the rename both met the
    // same table.
    EXPECT_EQ(number("SELECT count(*) FROM renamed"), 0);
    // Makes the name renamed free for the next round, and tries a schema and a table in quotes as
    // well.
    EXPECT_EQ(GX_table_delete(handle_, "\"main\".\"renamed\""), GXE_SUCCESS);
    EXPECT_EQ(tables().size(), --left);
  }
}

TEST_F(Names, InQuotesAndBehindTheSchemaAreTheSameTable) {
  ASSERT_EQ(create("main.plain"), GXE_SUCCESS);
  EXPECT_EQ(create("\"plain\""), GXE_TABLE_EXISTS);
  // Outer quotes are taken off and doubled ones inside become single, which leaves two "words" in
  // the list below.
  ASSERT_EQ(create("\"two \"\"words\"\"\""), GXE_SUCCESS);
  EXPECT_THAT(tables(), testing::ElementsAre("plain", "two \"words\""));
  // Neither quotes nor the case of letters make another table, in the schema or in the name.
  for (const WChar* name : {u"plain", u"MAIN.plain", u"\"Plain\"", u"main.\"plain\""})
    EXPECT_EQ(GX_table_set_comment(handle_, name, u"found"), GXE_SUCCESS);
}

TEST_F(Names, WithHalfACharacterAreRefused) {
  ASSERT_EQ(create("t"), GXE_SUCCESS);
  GX_COLUMN_DEF column{};
  // The record starts as zeros, so the four copied units are followed by a terminator.
  std::u16string_view(u"caf\xD83D").copy(column.column_name, 128);
  column.kob_type = GX_INT32_TYPE;
  // Allows nulls, so that adding the column has no other reason to fail than its name.
  column.nulls_allowed = 1;
  EXPECT_EQ(GX_table_createW(handle_, u"u", 1, &column, nullptr), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_table_add_columnW(handle_, u"t", &column), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_table_renameW(handle_, u"t", u"caf\xD83D"), GXE_CODEPAGE_CONVERSION);
}

TEST_F(Names, OfTheServersOwnTablesAreNotForOthers) {
  ASSERT_EQ(create("t"), GXE_SUCCESS);
  // Something to lose: it is read again at the end, after all attempts on the server's own tables.
  ASSERT_EQ(GX_table_set_comment(handle_, u"t", u"kept"), GXE_SUCCESS);
  // To the caller these tables do not exist, whatever the case or the quoting.
  for (const char* own :
       {"kob_comments", "KOB_comments", "main.\"kob_comments\"", "sqlite_schema"}) {
    SCOPED_TRACE(own);
    EXPECT_EQ(GX_table_delete(handle_, own), GXE_TABLE_NOT_FOUND);
    EXPECT_EQ(GX_table_truncate(handle_, own), GXE_TABLE_NOT_FOUND);
    EXPECT_EQ(GX_table_rename(handle_, own, "mine"), GXE_TABLE_NOT_FOUND);
    EXPECT_EQ(GX_table_drop_column(handle_, own, "comment"), GXE_TABLE_NOT_FOUND);
  }
  // New names are refused by how they begin, even if no such table exists, both in a create and as
  // the target of a rename.
  for (const char* own : {"kob_layers", "Kob_mine", "\"sqlite_x\"", "main.MVL_fts_t"}) {
    SCOPED_TRACE(own);
    EXPECT_EQ(create(own), GXE_INVALID_PARAMETER);
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
    EXPECT_THAT(error.err_msg1, testing::HasSubstr("are the server's own"));
    EXPECT_EQ(GX_table_rename(handle_, "t", own), GXE_INVALID_PARAMETER);
  }
  WChar comment[5000];
  EXPECT_EQ(GX_table_get_comment(handle_, u"t", comment), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(comment), u"kept");
}

namespace {

// In a process of its own, which ends without giving back what the functions gave.
class EveryFunction : public Names {
 protected:
  // Empty, so that the parent opens no store: a SQLite connection must not be carried over a fork.
  // The child calls Store::SetUp itself.
  void SetUp() override {}
  void TearDown() override {}

  std::string ask(const char* sql) {
    std::string answer;
    // sqlite3_exec takes a plain function, so the lambda captures nothing and gets the string
    // through its pointer. It keeps the first column of a row only.
    const auto add = [](void* text, int, char** values, char**) {
      *static_cast<std::string*>(text) += std::string(values[0] ? values[0] : "null") + ";";
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(other_, sql, add, &answer, nullptr), SQLITE_OK) << sql;
    return answer;
  }
  // The rows and the definition of the table beside: untouched rows read 11;22; and a changed
  // column or an added index would show in the second part.
  std::string look() {
    return ask("SELECT id || n FROM towns") +
           ask("SELECT sql FROM sqlite_schema WHERE tbl_name = 'towns'");
  }
  // Tables of such a name are there, or not.
  void try_all(const std::vector<kob::test::Declaration>& functions, const char* name,
               bool is_there) {
    SCOPED_TRACE(std::string(name) + (is_there ? ", a table" : ""));
    const std::string before = look();
    for (const auto& function : functions) {
      // Made again for each function, as the one before may have deleted or renamed it.
      if (is_there)
        ask(("CREATE TABLE IF NOT EXISTS " + in_sql(name) + " (id int, n int)").c_str());
      kob::test::AnyCall call(handle_, stream_, name);
      // A call that returns zero may just have prepared something on the stream, so it is executed
      // too.
      if (!call(function)) GX_stream_execute(stream_);
      GX_stream_close(stream_, 1);
      // Without the commit, changes in an open transaction would be hidden from the other
      // connection, and look() would miss them.
      GX_connection_commit_transaction(handle_);
      ASSERT_EQ(look(), before) << function.name;
    }
  }
  void try_all(const std::vector<kob::test::Declaration>& functions) {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    // A second connection straight to the file, which reads without the library under test.
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other_), SQLITE_OK);
    ask("CREATE TABLE towns (id INTEGER PRIMARY KEY, n int)");
    ask("INSERT INTO towns VALUES (1, 1), (2, 2)");
    for (const char* name : {"\"towns\" WHERE 1 --\"", "towns; DELETE FROM towns", "towns\" --",
                             "towns'; DROP TABLE towns; --", "(SELECT * FROM towns)", "towns --"})
      for (const bool is_there : {false, true}) try_all(functions, name, is_there);
  }

  sqlite3* other_ = nullptr;
};

}  // namespace

// Whatever a function does with the name that it is given, the table beside stays as it is.
TEST_F(EveryFunction, LeavesOtherTablesAlone) {
  std::vector<kob::test::Declaration> functions = kob::test::declarations(KOB_HEADERS);
  std::erase_if(functions, [](const auto& f) {
    const bool asks = f.takes("GX_CONNECTION* ") || f.takes("GX_STREAM* ");
    return !asks || !(f.takes("char*") || f.takes("WChar*"));
  });
  // If the headers yielded no declarations, the loops would pass without calling anything.
  EXPECT_GT(functions.size(), 500u);
  const pid_t child = fork();
  if (child == 0) {
    try_all(functions);
    // Leaves at once, without the end of the test program that belongs to the parent. A failure
    // becomes exit code 1.
    _exit(HasFailure());
  }
  // Starts as a failure in case waitpid does not fill it. A child ended by a signal gives a status
  // other than 0 too.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}
