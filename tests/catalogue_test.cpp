// What the server keeps in a store: also when other programs have changed it, and when a part of it
// is missing.
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include "kob/version_history.h"
#include "tests/support/other_user.h"
#include "tests/support/places.h"

namespace {

// The store as any other program sees it, which knows nothing of the engine's functions.
class Foreign {
 public:
  // gtest's ASSERT macros return from the function, which a constructor can't do, so a store that
  // won't open is noted and the test goes on.
  explicit Foreign(const std::string& path) {
    EXPECT_EQ(sqlite3_open(path.c_str(), &database_), SQLITE_OK);
  }
  // SQLite gives a handle even when opening fails, so it is closed in that case too. By then
  // list() has finalized its statements, without which the close would be refused.
  ~Foreign() { sqlite3_close(database_); }
  Foreign(const Foreign&) = delete;
  void run(const std::string& sql) {
    char* message = nullptr;
    EXPECT_EQ(sqlite3_exec(database_, sql.c_str(), nullptr, nullptr, &message), SQLITE_OK)
        << sql << ": " << message;
    sqlite3_free(message);
  }
  // Gives the first column of each row. SQLite's text holds only until the next step, so it is
  // copied at once. A query must not give NULL there, as no string can be made of a null pointer.
  std::vector<std::string> list(const std::string& sql) {
    std::vector<std::string> texts;
    sqlite3_stmt* row = nullptr;
    EXPECT_EQ(sqlite3_prepare_v2(database_, sql.c_str(), -1, &row, nullptr), SQLITE_OK) << sql;
    while (sqlite3_step(row) == SQLITE_ROW)
      texts.push_back(reinterpret_cast<const char*>(sqlite3_column_text(row, 0)));
    sqlite3_finalize(row);
    return texts;
  }

 private:
  sqlite3* database_ = nullptr;
};

// While it lives, the store is one that this program may only read.
class Reader {
 public:
  // The order counts: the modes are set while the owner still acts, and the libraries are seen to
  // before the user changes. The folder is opened so that the other user can get at the file. Root
  // passes over file modes, so 0444 alone would not hold it back.
  explicit Reader(const std::string& path) : path_(path) {
    chmod(path_.c_str(), 0444);
    chmod(path_.substr(0, path_.rfind('/')).c_str(), 0777);
    kob::test::keep_libraries();
    if (user_ == 0) EXPECT_EQ(seteuid(65534), 0);  // who may do everything
  }
  // The user comes back first, for only the owner or root may change the mode.
  ~Reader() {
    EXPECT_EQ(seteuid(user_), 0);
    chmod(path_.c_str(), 0644);
  }
  Reader(const Reader&) = delete;

 private:
  const std::string path_;
  const uid_t user_ = geteuid();
};

class Catalogue : public kob::test::Places {
 protected:
  int32_t connect_anew() { return connect_anew(path_); }
  // The stream goes before its connection. Both pointers are cleared, so that a connect that fails
  // leaves none to freed memory; then no stream is made and the status of the connect is returned.
  int32_t connect_anew(const std::string& path) {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    stream_ = nullptr;
    handle_ = nullptr;
    GX_ERROR_A error{};
    const int32_t status = GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr,
                                                nullptr, nullptr, &error, &handle_);
    return status ? status : GX_stream_create(handle_, &stream_);
  }
  int32_t layer_of(const char* table, const char* column) {
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    const int32_t status = GX_layer_get_info(handle_, table, column, &layer);
    GX_coordref_free(layer.coordref);
    return status;
  }
};

}  // namespace

TEST_F(Catalogue, TellsItsFormat) {
  insert(1, "POINT (1 1)");
  int32_t count = 0;
  GX_VERSIONHISTORYINFO** upgrades = nullptr;
  ASSERT_EQ(GX_connection_get_versionhistoryinfo_list(handle_, &upgrades, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  EXPECT_GT(upgrades[0]->date_upgraded, 40000);
  GX_versionhistoryinfo_free_list(count, upgrades);
  // Whoever lets shapes and ids alone needs no functions of ours.
  Foreign store(path_);
  store.run("UPDATE places SET name = 'Hof'");
  // The sql is NULL for indexes that SQLite makes by itself, and one NULL would make the whole
  // concatenation NULL, which list() can't take.
  const std::string all = "SELECT type || name || sql FROM sqlite_schema WHERE sql NOT NULL";
  const auto before = store.list(all);
  for (const auto& [change, why] :
       {std::pair{"UPDATE kob_formats SET release = 1000",
                  "the store was made or changed by a later release"},
        {"UPDATE kob_formats SET release = 1",
         "the store was made by a build before the first release: take its tables along into a new "
         "one, and register them there"}}) {
    store.run(change);
    GX_ERROR_A error{};
    GX_CONNECTION* none = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &none),
              GXE_RELEASE_UNSUPPORTED);
    EXPECT_STREQ(error.err_msg2, why);
    EXPECT_EQ(store.list(all), before);
  }
}

// Stores of earlier releases, by their format.
constexpr int32_t kKept[] = {2};

// KOB_SAVED_STORE=FILE writes down a store of this release, for those to come.
TEST_F(Catalogue, OfAnEarlierReleaseGetsTheColumnsOfThisOne) {
  insert(1, "POINT (1 1)");
  ASSERT_EQ(register_table(handle_, "places", "id"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE paths (id INTEGER PRIMARY KEY, name varchar(30))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "paths", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  const auto shell = [](const std::string& command) {
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
  };
  // With the variable set the test ends here, before any comparison. VACUUM INTO writes one whole
  // file while the fixture's connection is still open, and gzip -n leaves out name and time, so
  // the same copy packs to the same bytes.
  if (const char* file = getenv("KOB_SAVED_STORE")) {
    const std::string copy = folder_.file("copy.db");
    Foreign(path_).run("VACUUM INTO '" + copy + "'");
    return shell("gzip -n9 <" + copy + " >" + file);
  }
  // One text per column, as "table.column type". They are sorted by the text and not by their
  // place in the table, since a column that was added later may stand elsewhere than in a new
  // store.
  const std::string columns =
      "SELECT t.name || '.' || c.name || ' ' || c.type FROM sqlite_schema t, "
      "pragma_table_info(t.name) c WHERE t.name LIKE 'kob%' ORDER BY 1";
  const std::vector<std::string> wanted = Foreign(path_).list(columns);
  for (const int32_t format : kKept) {
    SCOPED_TRACE(format);
    const std::string old = folder_.file("old.db");
    shell("zcat " KOB_TESTDATA "/store_" + std::to_string(format) + ".db.gz >" + old);
    {
      const Reader reader(old);  // who leaves them as they are
      // Without the right to write nothing can be upgraded, so the old format has to be read as it
      // is.
      ASSERT_EQ(connect_anew(old), GXE_SUCCESS);
      EXPECT_EQ(layer_of("places", "shape"), GXE_SUCCESS);
    }
    ASSERT_EQ(connect_anew(old), GXE_SUCCESS);
    EXPECT_EQ(layer_of("places", "shape"), GXE_SUCCESS);
    ASSERT_EQ(connect_anew(old), GXE_SUCCESS);  // some of it comes with the end of a session
    EXPECT_EQ(Foreign(old).list(columns), wanted);
    insert(2, "POINT (2 2)");
  }
}

TEST_F(Catalogue, FollowsWhatOthersRename) {
  insert(1, "POINT (1 1)");
  ASSERT_EQ(GX_table_set_comment(handle_, u"places", u"Orte"), GXE_SUCCESS);
  Foreign store(path_);
  // In SQL the quotes within a name are doubled: the new name is my "places", and the client calls
  // below get it plainly. The second statement must already use it.
  store.run("ALTER TABLE places RENAME TO \"my \"\"places\"\"\"");
  store.run("ALTER TABLE \"my \"\"places\"\"\" RENAME COLUMN shape TO \"the shape\"");
  ASSERT_EQ(connect_anew(), GXE_SUCCESS);
  EXPECT_EQ(layer_of("my \"places\"", "the shape"), GXE_SUCCESS);
  WChar comment[5000];
  EXPECT_EQ(GX_table_get_comment(handle_, u"my \"places\"", comment), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(comment), u"Orte");
}

TEST_F(Catalogue, ThatIsDamagedGivesStatuses) {
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "places"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);
  insert(1, "POINT (1 1)");
  Foreign store(path_);
  const std::string columns = "SELECT name FROM pragma_table_info('";
  for (const std::string table :
       {"kob_layers", "kob_registry", "kob_comments", "kob_columns", "kob_fulltext"}) {
    // The list is complete before the first rename, so the loop isn't disturbed by its own
    // changes. One column at a time is missing, under the name gone, and the end of the round puts
    // it back.
    for (const std::string& column : store.list(columns + table + "')")) {
      SCOPED_TRACE(table + "." + column);
      store.run("ALTER TABLE " + table + " RENAME COLUMN " + column + " TO gone");
      ASSERT_EQ(connect_anew(), GXE_SUCCESS);
      int32_t count = 0;
      GX_LAYERINFO** layers = nullptr;
      const int32_t listed = GX_layer_get_info_list(handle_, &layers, &count);
      if (!listed) GX_layer_free_info_list(count, layers);
      // Extents that were stored and names of indexes are asked for by themselves.
      const bool is_described = table != "kob_layers" || column.starts_with("min") ||
                                column.starts_with("max") || column == "index_name";
      // The column minimum_id begins like an extent, but the listing needs it, so it is checked
      // with the described ones. For the other columns that are asked for by themselves the result
      // is left open.
      if (!is_described || column == "minimum_id") EXPECT_EQ(listed != 0, table == "kob_layers");
      // Reading a registration has to fail for any column of kob_registry and, in kob_layers, for
      // index_name and those that begin with min or max. With layer_id gone it still succeeds.
      EXPECT_EQ(GX_registration_get_info(handle_, "places", registration) != 0,
                table == "kob_registry" || !is_described || column == "minimum_id");
      const WChar *names[] = {u"id", u"shape"}, *of = u"places";
      WChar* tables[] = {const_cast<WChar*>(of)};
      const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
      if (!GX_stream_queryW(stream_, 2, names, &construct)) GX_stream_execute(stream_);
      GX_stream_close(stream_, 1);
      WChar comment[5000];
      EXPECT_EQ(GX_table_get_comment(handle_, u"places", comment) != 0, table == "kob_comments");
      store.run("ALTER TABLE " + table + " RENAME COLUMN gone TO " + column);
    }
  }
  // This is beyond 32 bits. Cut off, it would become 705032704 and pass for an id, so an error is
  // wanted and not a wrong layer.
  store.run("UPDATE kob_layers SET layer_id = 5000000000");
  ASSERT_EQ(connect_anew(), GXE_SUCCESS);
  EXPECT_EQ(layer_of("places", "shape"), GXE_DBMS_ERROR);
  GX_reginfo_free(registration);
}
