// Images in a PostgreSQL database: who may see and change them, and several sessions at once.
#include <gmock/gmock.h>

#include <future>
#include <utility>

#include "tests/support/raster_table.h"
#include "tests/support/sleeper.h"
#include "tests/support/waits.h"

namespace {

using kob::test::Picture;
using kob::test::Source;

// Stores images in columns of PostgreSQL tables and checks who can see, change, copy and lose
// them, by way of the library and of plain SQL. SetUp puts first_ into row 1 of photos as image 1.
// Tests then work through handle_ and stream_, which an object of the class Another exchanges for
// those of a new session, and through store_.psql, which goes past the library. Results are
// compared as pixels with is_there or counted in the kob_raster tables. Where sessions meet, one
// keeps a transaction open while the other runs in a thread.
class PostgresqlImages : public kob::test::RasterTable {
 protected:
  void SetUp() override {
    // A fatal failure in the base class ends just its own function. Without this check the set-up
    // would go on with a store that isn't ready.
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    // The tests name images and bands by their numbers, which begin anywhere else.
    store_.psql(
        "SELECT setval(pg_get_serial_sequence('kob_store.kob_rasters', 'raster_id'), 1, false), "
        "setval(pg_get_serial_sequence('kob_store.kob_raster_bands', 'band_id'), 1, false)");
    first_.paint(1);
    second_.paint(2);
    ASSERT_EQ(write(Source(first_)), GXE_SUCCESS) << why_;
  }
  // The number is the id of the row and not that of the image, and the row is looked for in
  // whatever table table_ names.
  bool is_there(int64_t id, const Picture& picture) { return read(id).differences(picture) == 0; }
  // As a program does that comes by.
  int32_t num_columns() {
    // A session that is already open might answer from what it has seen before, so a new one is
    // asked. The count begins with -1, so that a list that fails isn't taken for an empty one.
    const Another session(*this);
    GX_RASCOLINFO** columns = nullptr;
    int32_t count = -1;
    EXPECT_EQ(GX_rastercolumn_get_info_list(handle_, &columns, &count), GXE_SUCCESS);
    GX_rastercolumn_free_info_list(count, columns);
    return count;
  }

  // A user with these rights on the table.
  std::string new_user(const std::string& name, const std::string& rights) {
    // Roles belong to the whole server and not to one database, hence the prefix. One that an
    // earlier run has left is dropped first. PostgreSQL refuses that while the role owns
    // something, so tests that give it a schema finish with DROP OWNED BY. Empty rights mean no
    // GRANT at all, as an empty list would be a syntax error.
    const std::string role = store_.database() + "_" + name;
    store_.psql("DROP ROLE IF EXISTS " + role + "; CREATE ROLE " + role + " LOGIN");
    if (!rights.empty()) store_.psql("GRANT " + rights + " ON photos TO " + role);
    return role;
  }

  // While it lives, the test works in a session of its own.
  class Another {
   public:
    // Both the connection and its stream must exist before the exchange, or the test would go on
    // with null handles. EXPECT is used because ASSERT returns from its function, which a
    // constructor doesn't allow. Without a user the session is opened with the default one.
    explicit Another(PostgresqlImages& test, const char* user = nullptr) : test_(test) {
      GX_ERROR_A error{};
      EXPECT_EQ(GX_connection_create(nullptr, test.store_.instance().c_str(), nullptr, user,
                                     nullptr, &error, &handle_),
                GXE_SUCCESS)
          << error.err_msg1;
      EXPECT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
      swap();
    }
    // The exchange comes first, so that the test gets its own handles back and those of this
    // session are freed. The stream goes before the connection it was created on.
    ~Another() {
      swap();
      GX_stream_free(stream_);
      GX_connection_free(handle_);
    }
    // A copy would exchange the handles a second time when it ends, and free them twice.
    Another(const Another&) = delete;
    // Doing it twice restores the former state, so the same function serves for entering and
    // leaving. Sessions can be nested as long as they end in reverse order, which scopes see to.
    void swap() {
      std::swap(test_.handle_, handle_);
      std::swap(test_.stream_, stream_);
    }

   private:
    PostgresqlImages& test_;
    GX_CONNECTION* handle_ = nullptr;
    GX_STREAM* stream_ = nullptr;
  };

  // The sizes differ, 300 by 200 and 100 by 150, so one picture can't pass for the other. Both
  // have two bands, which gives image 1 the bands 1 and 2.
  Picture first_{300, 200, 2}, second_{100, 150, 2};
};

TEST_F(PostgresqlImages, HaveTheRightsOfTheirTable) {
  constexpr int32_t kNo = GXE_NO_PERMISSION;
  // The numbers are the statuses expected for reading, adding and changing, with 0 for success.
  struct Case {
    const char *name, *rights;
    int32_t reads, adds, changes;
  };
  GX_RASBANDINFO* band = nullptr;
  ASSERT_EQ(GX_rasbandinfo_create(&band), GXE_SUCCESS);
  // Fetched by the owner beforehand, so that each user tries to alter a real band. Somebody who
  // can't read it would otherwise fail for want of a description and not of a right.
  ASSERT_EQ(GX_rasterband_get_info_by_id(handle_, 1, 1, band), GXE_SUCCESS);
  // The editor has to come last. He replaces image 1 and deletes tiles of it, while those before
  // him must find it as SetUp left it.
  for (const Case& user : {Case{"nobody", "", kNo, kNo, kNo}, Case{"reader", "SELECT", 0, kNo, kNo},
                           Case{"adder", "SELECT, INSERT", 0, 0, kNo},
                           Case{"editor", "SELECT, INSERT, UPDATE", 0, 0, 0}}) {
    SCOPED_TRACE(user.name);
    const std::string role = new_user(user.name, user.rights);
    {
      // The block ends the user's session before the checks behind it, which are made with the
      // owner's handle again.
      const Another session(*this, role.c_str());
      GX_RASBANDINFO* found = nullptr;
      GX_rasbandinfo_create(&found);
      EXPECT_EQ(GX_rasterband_get_info_by_id(handle_, 1, 1, found), user.reads);
      GX_rasbandinfo_free(found);
      GX_RASCOLINFO* column = nullptr;
      GX_rascolinfo_create(&column);
      EXPECT_EQ(GX_rastercolumn_get_info_by_id(handle_, 1, column), 0);
      int32_t access = -1;
      GX_rascolinfo_get_access(column, &access);
      // Puts the expected rights together from the same three statuses, where 0 sets a bit. The
      // adder, with 0, 0 and kNo, should get the bits for SELECT and INSERT.
      EXPECT_EQ(access, (user.reads ? 0 : GX_SELECT_PRIVILEGE) |
                            (user.adds ? 0 : GX_INSERT_PRIVILEGE) |
                            (user.changes ? 0 : GX_UPDATE_PRIVILEGE));
      GX_rascolinfo_free(column);
      EXPECT_EQ(count("kob_raster_tiles WHERE band_id = 1") > 0, user.reads == 0);
      EXPECT_EQ(GX_rasterband_alter(handle_, band), user.changes);
      // Without a number a new row is written, which takes the right to INSERT; with 1 the image
      // of that row is replaced, which takes UPDATE.
      EXPECT_EQ(write(Source(second_)), user.adds) << why_;
      EXPECT_EQ(write(Source(second_), 1), user.changes) << why_;
      // By SQL as well.
      run("DELETE FROM kob_raster_tiles WHERE band_id = 2");
    }
    EXPECT_TRUE(user.changes == 0 || is_there(1, first_));
    EXPECT_EQ(count("kob_raster_tiles WHERE band_id = 2") > 0, user.changes != 0);
  }
  // None of these rights opens a schema.
  store_.psql("CREATE SCHEMA closed; ALTER TABLE photos SET SCHEMA closed");
  const int num_images = count("kob_rasters");
  {
    // The editor still has his rights on the table, but none to use the schema it has moved to. He
    // must see nothing, and his deletes must find nothing, which the owner's counts confirm when
    // this session is over.
    const Another session(*this, (store_.database() + "_editor").c_str());
    for (const char* table : {"kob_rasters", "kob_raster_bands", "kob_raster_tiles"}) {
      EXPECT_EQ(count(table), 0) << table;
      run(("DELETE FROM " + std::string(table)).c_str());
    }
  }
  EXPECT_EQ(count("kob_rasters"), num_images);
  EXPECT_GT(count("kob_raster_tiles"), 0);
  GX_rasbandinfo_free(band);
}

// Who stores an image sees it at once, and who may read a table its images. Whoever may only change
// the table makes them neither new nor those of his own.
TEST_F(PostgresqlImages, AreNotShownToWhoMayOnlyChangeTheTable) {
  const std::string role = new_user("painter", "UPDATE");
  store_.psql("CREATE SCHEMA p AUTHORIZATION " + role);
  const std::string as_painter = "SET SESSION AUTHORIZATION " + role + "; ";
  // The painter gets an entry for a table that is his own. Images moved to that column would come
  // under rights that he gives himself.
  store_.psql(as_painter +
              "CREATE TABLE p.own (image int); INSERT INTO kob_store.kob_raster_columns "
              "(table_name, column_name, description, config_keyword, minimum_id, column_mask, "
              "creation_date) VALUES ('p.own', 'image', '', '', 1, 0, 0)");
  // Each of these would make tiles visible in another way: by passing the image off as made in
  // this transaction, by moving its bands or the image itself to his own column, or by hanging
  // tiles on another band.
  for (const char* change :
       {"UPDATE kob_store.kob_rasters SET made = pg_current_xact_id(), begun = now()",
        "UPDATE kob_store.kob_raster_bands SET column_id = (SELECT max(column_id) FROM "
        "kob_store.kob_raster_columns), raster_id = 1",
        "UPDATE kob_store.kob_rasters SET column_id = (SELECT max(column_id) FROM "
        "kob_store.kob_raster_columns)",
        "UPDATE kob_store.kob_raster_tiles SET band_id = 2"}) {
    // Since ON_ERROR_STOP is off, psql goes on to the SELECT behind a failed change, and 'seen'
    // would be printed for any tile he can see. The change and the look share one transaction,
    // because some of the changes would help just there, and ROLLBACK keeps the cases apart.
    const std::string said =
        store_.psql("\\set ON_ERROR_STOP 0\n" + as_painter + "BEGIN; " + change +
                    "; SELECT 'seen' FROM kob_store.kob_raster_tiles; ROLLBACK");
    EXPECT_THAT(said, testing::HasSubstr("ERROR")) << change;
    EXPECT_THAT(said, testing::Not(testing::HasSubstr("seen"))) << change;
  }
  EXPECT_TRUE(is_there(1, first_));
  store_.psql("DROP OWNED BY " + role + " CASCADE");
}

// A name that means something to format() could say what is asked of the table, as the owner of the
// store. The second column is the one that "%1$s" would become.
TEST_F(PostgresqlImages, GoWhateverTheirColumnIsCalled) {
  const std::string role = new_user("author", "");
  store_.psql("CREATE SCHEMA a AUTHORIZATION " + role);
  // Two images are made, say 2 and 3. The lower goes into the column with the odd name, the higher
  // into "a.own", which is no column of images. Ending what is unused must take 3 and leave 2, and
  // 2 < 3 gives the one row "t". If the name were read as a format and became "a.own", 3 would
  // stay and the answer would be "f"; if nothing were ended there would be two rows.
  for (const std::string name : {"%1$s", "%", "%s $1", "%%2$s"})
    EXPECT_EQ(store_.psql("SET SESSION AUTHORIZATION " + role + "; CREATE TABLE a.own (\"" + name +
                          R"(" int, "a.own" int);
      GRANT ALL ON a.own TO PUBLIC;
      INSERT INTO kob_store.kob_raster_columns (table_name, column_name, description,
        config_keyword, minimum_id, column_mask, creation_date)
        VALUES ('a.own', ')" +
                          name + R"(', '', '', 1, 0, 0);
      INSERT INTO kob_store.kob_rasters (column_id) SELECT column_id
        FROM kob_store.kob_raster_columns, generate_series(1, 2) WHERE table_name = 'a.own';
      INSERT INTO a.own SELECT min(raster_id), max(raster_id) FROM kob_store.kob_rasters;
      DO $$ BEGIN
        UPDATE a.own SET "a.own" = "a.own";
        PERFORM kob_store.kob_end_unused(column_id, raster_id) FROM kob_store.kob_rasters;
      END $$;
      SELECT raster_id < "a.own" FROM kob_store.kob_rasters, a.own;
      DELETE FROM kob_store.kob_rasters;
      DELETE FROM kob_store.kob_raster_columns WHERE table_name = 'a.own';
      DROP TABLE a.own)"),
              "t")
        << name;
  store_.psql("DROP OWNED BY " + role + " CASCADE");
}

// Who deletes rows through a view may have no right to their table.
TEST_F(PostgresqlImages, GoWithRowsThatAreDeletedThroughAView) {
  ASSERT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  const std::string role = new_user("guest", "");
  // A view reads its table with the rights of the view's owner, so the guest can delete rows of
  // photos without having any right on it.
  store_.psql("CREATE VIEW shown AS SELECT * FROM photos; GRANT SELECT, DELETE ON shown TO " +
              role);
  {
    const Another session(*this, role.c_str());
    // Row 2 still has image 2, so asking to end it must do nothing. The call succeeds all the
    // same, and the checks below show that the image is there.
    EXPECT_EQ(run("SELECT kob_store.kob_end_unused(1, 2)"), GXE_SUCCESS);
    // The guest can't look into photos himself, and yet image 1 must go with its row. That leaves
    // one image, the one in row 2.
    EXPECT_EQ(run("DELETE FROM shown WHERE id = 1"), GXE_SUCCESS);
  }
  EXPECT_EQ(count("kob_rasters"), 1);
  EXPECT_TRUE(is_there(2, second_));
}

// While a table is restored, or a part of it is detached, images wait for their rows. And to an
// older transaction a table that was written anew since then looks empty.
TEST_F(PostgresqlImages, StayUntilTheirLastRowHasGone) {
  const std::string role = new_user("guest", ""),
                    as_guest = "SET SESSION AUTHORIZATION " + role + "; ",
                    end = "SELECT kob_store.kob_end_unused(1, 1)";
  store_.psql("CREATE VIEW shown AS SELECT id, image FROM photos; GRANT ALL ON shown TO " + role);
  // In the role of a replica a session fires no ordinary triggers. The number can so be taken out
  // of the row and put back without the image being told, much as when a table is being restored.
  const std::string quietly = "SET session_replication_role = replica; UPDATE photos SET image = ";
  store_.psql(quietly + "NULL");
  // At this moment no row has the number 1, and the guest asks for the image to be ended. It must
  // wait, since the next statement puts the number back.
  store_.psql(as_guest + end);
  store_.psql(quietly + "1");
  EXPECT_TRUE(is_there(1, first_));

  // The @ marks where the transaction begins. It can't stand at the front of the first text, where
  // the session has to become the guest's before.
  for (const std::string& change :
       {as_guest + "@ INSERT INTO shown (id) VALUES (9); DELETE FROM shown; " + end,
        std::string("@ INSERT INTO photos (image) VALUES (1); DELETE FROM photos")}) {
    SCOPED_TRACE(change);
    std::string sql = change + "; COMMIT";
    // A transaction with REPEATABLE READ takes its view of the data with its first query, here the
    // sleep. The table is rewritten during that second, so the statements behind it work with a
    // view that is older than the new table.
    sql.replace(sql.find('@'), 1, "BEGIN ISOLATION LEVEL REPEATABLE READ; SELECT pg_sleep(1);");
    {
      const kob::test::Sleeper older(store_, sql);
      // The default differs from row to row, so PostgreSQL has to write the whole table anew. A
      // constant default would be added without touching the rows, and the case would not arise.
      store_.psql(
          "ALTER TABLE photos ADD u uuid DEFAULT gen_random_uuid(); ALTER TABLE photos "
          "DROP u");
    }
    EXPECT_EQ(count("photos"), 1);
    EXPECT_TRUE(is_there(1, first_));
  }
}

// ... with the rights of who runs the statement.
TEST_F(PostgresqlImages, AreCopiedByWhoMayReadThem) {
  store_.psql("CREATE TABLE archive (id integer GENERATED BY DEFAULT AS IDENTITY)");
  ASSERT_EQ(make_images("archive"), GXE_SUCCESS);
  struct Case {
    const char *name, *on_photos, *on_archive;
    int32_t copies;
  };
  // The keeper may read here and insert there, so he gets a copy. The reader fails at the table he
  // inserts into. The blind one may do anything with archive, but to him image 1 doesn't exist,
  // and the status says so instead of speaking of rights.
  for (const Case& user : {Case{"keeper", "SELECT", "INSERT", GXE_SUCCESS},
                           Case{"reader", "SELECT", "SELECT", GXE_NO_PERMISSION},
                           Case{"blind", "INSERT, UPDATE", "ALL", GXE_RASTER_NOT_FOUND}}) {
    SCOPED_TRACE(user.name);
    const std::string role = new_user(user.name, user.on_photos);
    store_.psql(std::string("GRANT ") + user.on_archive + " ON archive TO " + role);
    {
      const Another session(*this, role.c_str());
      EXPECT_EQ(run("INSERT INTO archive (image) VALUES (1)"), user.copies);
      // By hand he gets no other ones.
      GX_connection_start_transaction(handle_);
      // For those who get no copy one of the two steps must fail, either making an image by hand
      // or putting it into a row. The second is tried just if the first has worked. For the keeper
      // the last term is true, so nothing is asked of him.
      EXPECT_TRUE(run("INSERT INTO kob_rasters (column_id, copy_of) VALUES (2, 1)") ||
                  run("INSERT INTO archive (image) SELECT max(raster_id) FROM kob_rasters") ||
                  !user.copies);
      GX_connection_rollback_transaction(handle_);
    }
    // Stays 1 in all three rounds: the keeper comes first and adds a row, the others add none.
    EXPECT_EQ(count("archive"), 1);
  }
  table_ = "archive";
  EXPECT_TRUE(is_there(1, first_));
}

// One statement may take rows from a table and put them into another one. Those that don't come
// take their images with them.
TEST_F(PostgresqlImages, MoveWithTheirRows) {
  ASSERT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  store_.psql("CREATE TABLE archive (id integer PRIMARY KEY)");
  ASSERT_EQ(make_images("archive"), GXE_SUCCESS);
  // Row 2 is in the way on purpose. The primary key makes the second of the moved rows a conflict,
  // which the statement below skips.
  ASSERT_EQ(run("INSERT INTO archive VALUES (2, NULL)"), GXE_SUCCESS);
  // Both rows leave photos, but just the first arrives in archive. Image 1 has to survive the
  // deletion of its old row within the statement, and image 2 must go, so one is left.
  ASSERT_EQ(run("WITH gone AS (DELETE FROM photos RETURNING id, image) INSERT INTO archive "
                "SELECT id, image FROM gone ON CONFLICT DO NOTHING"),
            GXE_SUCCESS);
  EXPECT_EQ(count("photos"), 0);
  EXPECT_EQ(count("kob_rasters"), 1);
  // The join with former gives back the number from before the update, since RETURNING
  // archive.image would be NULL by then. The series doubles the rows: two of the four have the
  // number, and each needs an image of its own, hence 2 below.
  EXPECT_EQ(run("WITH gone AS (UPDATE archive SET image = NULL FROM archive former WHERE former.id "
                "= archive.id RETURNING former.image) INSERT INTO photos (image) SELECT image FROM "
                "gone, generate_series(1, 2)"),
            GXE_SUCCESS);
  EXPECT_EQ(count("kob_rasters"), 2);
  EXPECT_TRUE(is_there(number("SELECT max(id) FROM photos WHERE image IS NOT NULL"), first_));
}

// ... or a trigger of the table does, behind a statement that names no images.
TEST_F(PostgresqlImages, AreCopiedWhateverPutsThemIntoRows) {
  store_.psql(R"(
    CREATE TABLE plain (id integer); INSERT INTO plain VALUES (1);
    CREATE TABLE parts (id integer) PARTITION BY RANGE (id);
    CREATE TABLE low PARTITION OF parts FOR VALUES FROM (0) TO (9);
    CREATE TABLE high PARTITION OF parts FOR VALUES FROM (9) TO (99);
    CREATE FUNCTION illustrate() RETURNS trigger LANGUAGE plpgsql AS
      'BEGIN NEW.image := (SELECT min(image) FROM photos); RETURN NEW; END';)");
  for (const char* table : {"plain", "parts"}) ASSERT_EQ(make_images(table), GXE_SUCCESS);
  // The update names only id, and the trigger puts image 1 into the row of plain, which must make
  // a copy. Changing id from 1 to 20 moves the row of parts from low to high, which the server
  // does by deleting and inserting it. Its image may not be lost on the way, nor those copies when
  // photos is emptied.
  store_.psql(
      "CREATE TRIGGER illustrate BEFORE UPDATE ON plain FOR EACH ROW EXECUTE FUNCTION "
      "illustrate(); UPDATE plain SET id = 2; INSERT INTO parts SELECT id, image FROM photos; "
      "DELETE FROM photos; UPDATE parts SET id = 20");
  EXPECT_EQ(count("kob_rasters"), 2);
  table_ = "plain";
  EXPECT_TRUE(is_there(2, first_));
  table_ = "parts";
  EXPECT_TRUE(is_there(20, first_));
  store_.psql("DELETE FROM plain; DELETE FROM parts");
  EXPECT_EQ(count("kob_rasters"), 0);
}

// The server itself writes with the rights of whoever works there.
TEST_F(PostgresqlImages, AreNotCopiedForStrangersByTheServer) {
  const std::string role = new_user("stranger", "");
  store_.psql("CREATE SCHEMA s AUTHORIZATION " + role);
  // Asked in the session of store_ and not in the stranger's, both before and after his table gets
  // a column for images. The answer has to change from t to f with that column.
  const auto is_bare = [&] {
    return store_.psql("SELECT kob_store.kob_is_bare('s.own'::regclass, true)");
  };
  {
    const Another session(*this, role.c_str());
    ASSERT_EQ(run("CREATE TABLE s.own (n integer)"), GXE_SUCCESS);
    EXPECT_EQ(is_bare(), "t");
    ASSERT_EQ(make_images("s.own"), GXE_SUCCESS);
  }
  EXPECT_EQ(is_bare(), "f");
  store_.psql("DROP OWNED BY " + role + " CASCADE");
}

// Who may only read an image can't keep others from changing it.
TEST_F(PostgresqlImages, AreCopiedWholeOrNotAtAll) {
  store_.psql("CREATE TABLE archive (id integer GENERATED BY DEFAULT AS IDENTITY)");
  ASSERT_EQ(make_images("archive"), GXE_SUCCESS);
  // The copy is disturbed in two ways, first by overwriting the image and then by deleting its
  // row. The order matters, as the second leaves photos empty.
  for (const bool is_deleted : {false, true}) {
    SCOPED_TRACE(is_deleted);
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    // The copy has its bands already, and waits for the tiles.
    ASSERT_EQ(run("LOCK TABLE kob_store.kob_raster_tiles IN SHARE ROW EXCLUSIVE MODE"), 0);
    auto copied = std::async(std::launch::async, [&] {
      return store_.psql(
          "\\set ON_ERROR_STOP 0\nINSERT INTO archive (image) SELECT image FROM photos");
    });
    // Ends when a session waits for the lock on the tiles, or when the copy has finished without
    // waiting. The second condition keeps the test from hanging if the copy fails early.
    while (copied.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout &&
           number("SELECT count(*) FROM pg_locks WHERE NOT granted AND relation = "
                  "'kob_store.kob_raster_tiles'::regclass") == 0) {
    }
    // Done while the copy is waiting halfway. It has to get through without waiting for the copy
    // in turn, or the two would block each other.
    EXPECT_EQ(is_deleted ? run("DELETE FROM photos") : write(Source(second_), 1), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    // The lock goes with the commit and the copy continues, with bands of the former image and
    // tiles that no longer match. It must fail with this message and leave no row in archive.
    EXPECT_THAT(copied.get(), testing::HasSubstr("while it was copied"));
    EXPECT_EQ(count("archive"), 0);
  }
  EXPECT_EQ(count("kob_rasters"), 0);
}

// Everybody who may read the table would see the images of rows that he doesn't see.
TEST_F(PostgresqlImages, AreNotForTablesWithRowSecurity) {
  store_.psql("CREATE TABLE secrets (id integer); ALTER TABLE secrets ENABLE ROW LEVEL SECURITY");
  GX_RASCOLINFO* column = nullptr;
  ASSERT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "secrets", "image"), GXE_SUCCESS);
  EXPECT_EQ(GX_rastercolumn_create(handle_, column), GXE_NOT_ALLOWED);
  GX_rascolinfo_free(column);
  // The refusal has to come before anything is changed or be undone: neither the column in the
  // table nor a second entry beside that of photos may be left.
  EXPECT_EQ(store_.psql("SELECT * FROM information_schema.columns WHERE column_name = 'image' AND "
                        "table_name = 'secrets'"),
            "");
  EXPECT_EQ(count("kob_raster_columns"), 1);
}

// Whoever may read some of the rows would see the pixels of all, and who may write there could take
// any image for a row of his own.
TEST_F(PostgresqlImages, AreHiddenWhereRowSecurityCameLater) {
  const std::string role = new_user("editor", "SELECT, INSERT, UPDATE, DELETE");
  // The row that is his has no image, and row 1 with the image has no name, so the policy hides it
  // from the editor in spite of all his rights on the table.
  store_.psql(
      "INSERT INTO photos (name) VALUES ('his'); ALTER TABLE photos ENABLE ROW LEVEL SECURITY; "
      "CREATE POLICY his ON photos USING (name = 'his')");
  {
    const Another session(*this, role.c_str());
    for (const char* table : {"kob_rasters", "kob_raster_bands", "kob_raster_tiles"})
      EXPECT_EQ(count(table), 0) << table;
    // His own row would be a way to image 1, by taking its number or by storing another one there.
    // Both are refused, while the statements below, which bring no image in, still work on his
    // row.
    EXPECT_EQ(run("UPDATE photos SET image = 1"), GXE_NO_PERMISSION);
    EXPECT_EQ(write(Source(second_), 2), GXE_NO_PERMISSION);
    EXPECT_EQ(run("UPDATE photos SET name = 'his'"), GXE_SUCCESS);
    EXPECT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
  }
  // His DELETE without a condition reached the one row he sees. The other is left with its image.
  EXPECT_EQ(count("photos"), 1);
  EXPECT_TRUE(is_there(1, first_));
}

// One session adds or deletes a row with an image in a transaction. Another one, which deletes the
// other row with it, waits to see who needs it still. Where it can only see an earlier moment, its
// rows stay.
TEST_F(PostgresqlImages, GoWithTheLastRowWhoeverDeletesIt) {
  struct Case {
    const char *first, *level;
    int32_t rows, images;
  };
  // The texts are arrays with a name, so c.first == kDelete further down compares addresses. It
  // works because the cases point to these very arrays; a literal with the same words might not be
  // equal.
  constexpr char kCopy[] = "INSERT INTO photos (name, image) SELECT 'copy', image FROM photos",
                 kDelete[] = "DELETE FROM photos WHERE name = 'copy'";
  // With READ COMMITTED the other session sees the commit it waited for: a fresh copy keeps the
  // image, 1 and 1, and a deleted copy lets it go, 0 and 0. With REPEATABLE READ it can't see
  // that, fails with a serialization error and keeps its row, which gives 2 and 1, or 1 and 1.
  for (const Case& c :
       {Case{kCopy, "READ COMMITTED", 1, 1}, Case{kCopy, "REPEATABLE READ", 2, 1},
        Case{kDelete, "READ COMMITTED", 0, 0}, Case{kDelete, "REPEATABLE READ", 1, 1}}) {
    SCOPED_TRACE(std::string(c.first) + " " + c.level);
    ASSERT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
    ASSERT_EQ(write(Source(first_)), GXE_SUCCESS) << why_;
    // When the copy is to be deleted it must have been there and committed before the transaction
    // begins. Otherwise the other session wouldn't know of it at all.
    if (c.first == kDelete) ASSERT_EQ(run(kCopy), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(run(c.first), GXE_SUCCESS);
    // Deletes the original, which has no name, while the copy is still undecided. The
    // serialization failure is caught within the block, so that psql itself succeeds and the test
    // can look at what is left.
    auto other = std::async(std::launch::async, [&] {
      store_.psql(std::string("BEGIN ISOLATION LEVEL ") + c.level +
                  "; DO $$ BEGIN DELETE FROM photos WHERE name IS NULL; EXCEPTION WHEN "
                  "serialization_failure THEN NULL; END $$; COMMIT");
    });
    // Has to be checked before the commit, since that is what lets the other one go on.
    EXPECT_TRUE(kob::test::waits(other, store_));
    ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    other.wait();
    EXPECT_EQ(count("photos"), c.rows);
    EXPECT_EQ(count("kob_rasters"), c.images);
    EXPECT_EQ(count("kob_raster_tiles") > 0, c.images > 0);
  }
}

TEST_F(PostgresqlImages, AreWrittenSideBySide) {
  // The transaction stays open while another session stores a picture. If the second had to wait
  // for the first, the test would hang, because the commit comes later in the same thread.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  {
    const Another session(*this);
    EXPECT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  }
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_TRUE(is_there(2, second_));
  EXPECT_TRUE(is_there(3, second_));
}

// A question that was cancelled has no answer, and none may be remembered.
TEST_F(PostgresqlImages, AreWrittenWholeAfterStatementsThatTookTooLong) {
  // The limits go from 1 to 4 milliseconds and begin again with the fifth session, so that
  // statements are cut off at different points. Every round uses a new session, which has nothing
  // remembered yet.
  for (int i = 0; i < 15; ++i) {
    const Another session(*this);
    const std::string limit = "SET statement_timeout = " + std::to_string(1 + i % 4);
    for (int tries = 0; tries < 5; ++tries) {
      run(limit.c_str());
      // A write that gets through ends the tries, as there was no cancelled one behind it to
      // recover from.
      if (!write(Source(second_), 1)) break;
    }
    // With such a short limit even the statement that lifts it can be cancelled, so it is repeated
    // until it succeeds.
    while (run("SET statement_timeout = 0")) {
    }
    // The same session goes on after its cancelled statements. If it had kept a wrong answer from
    // one of them, this write would fail or store an image that isn't whole.
    ASSERT_EQ(write(Source(second_), 1), GXE_SUCCESS) << why_;
    ASSERT_EQ(store_.psql("SELECT count(image) FROM photos"), "1") << i;
  }
  EXPECT_TRUE(is_there(1, second_));
}

// Whoever copies the table would lose them.
TEST_F(PostgresqlImages, ThatCantBeLookedUpAreNotMissing) {
  ASSERT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  ASSERT_EQ(run("SET lock_timeout = 50"), GXE_SUCCESS);
  for (const char* table : {"kob_rasters", "kob_raster_bands"}) {
    SCOPED_TRACE(table);
    GX_CONNECTION* const other = new_connection();
    ASSERT_EQ(GX_connection_start_transaction(other), GXE_SUCCESS);
    // LOCK TABLE without a mode keeps readers out, too. The stream gives up after the 50
    // milliseconds set above instead of waiting for the other connection.
    ASSERT_EQ(run(other, std::string("LOCK TABLE kob_store.") + table), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, image FROM photos"), GXE_SUCCESS);
    // The query itself reads just photos, which nobody has locked, and so succeeds. The image is
    // looked up with the row, and there the conflict has to appear as an error and not as a NULL.
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_LOCK_CONFLICT);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The transaction was never committed, and closing its connection ends it and the lock. The
    // same stream can then read both images again.
    GX_connection_free(other);
    EXPECT_TRUE(is_there(1, first_));
    EXPECT_TRUE(is_there(2, second_));
  }
  // What is there and can't be read is no NULL either.
  store_.psql("SET session_replication_role = replica; DELETE FROM kob_store.kob_rasters");
  fetch(1);
  const auto raster = kob::test::new_raster();
  EXPECT_EQ(GX_stream_get_raster(stream_, 1, raster.get()), GXE_RASTER_NOT_FOUND);
  EXPECT_EQ(GX_stream_query_raster_tile(stream_, nullptr), GXE_RASTER_NOT_FOUND);
}

TEST_F(PostgresqlImages, GoWithTablesThatSqlDrops) {
  store_.psql("CREATE TABLE plain (id integer)");
  ASSERT_EQ(run("CREATE VIEW seen AS SELECT id FROM photos"), GXE_SUCCESS);
  // Without CASCADE the server refuses because of the view. The images must go after the table has
  // gone and not before, or a refused drop would have lost them.
  EXPECT_NE(run("DROP TABLE photos"), GXE_SUCCESS);  // the view needs it
  EXPECT_TRUE(is_there(1, first_));
  ASSERT_EQ(run("DROP TABLE IF EXISTS plain, \"photos\" CASCADE"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_rasters"), "0");
}

// What another program has dropped it may need still. The owner of the store frees its room.
TEST_F(PostgresqlImages, GoWithWhateverTakesTheirTableOrColumn) {
  // One text for all three counts, so that a single comparison shows whether tiles or bands were
  // left behind as well as images.
  const auto images = [&] {
    return store_.psql(
        "SELECT (SELECT count(*) FROM kob_store.kob_rasters), (SELECT count(*) FROM "
        "kob_store.kob_raster_bands), (SELECT count(*) FROM kob_store.kob_raster_tiles)");
  };
  const std::string before = images(), drop_column = "ALTER TABLE a.pages DROP COLUMN image ";
  struct Case {
    std::string change;
    bool is_ours;
  };
  // A change made through the library takes the images along at once. By psql they stay and are
  // noted in kob_lost_images. The last case gives the table a new column with the old name, which
  // must not be taken for the one that had the images.
  for (const auto& [change, is_ours] :
       {Case{"DROP SCHEMA a CASCADE", true}, Case{"DROP SCHEMA a CASCADE", false},
        Case{drop_column + "CASCADE", true},
        Case{drop_column + "CASCADE; ALTER TABLE a.pages ADD COLUMN image integer", false}}) {
    SCOPED_TRACE(change + (is_ours ? "" : " by another program"));
    store_.psql("DROP SCHEMA IF EXISTS a CASCADE; CREATE SCHEMA a; CREATE TABLE a.pages (n int)");
    ASSERT_EQ(make_images("a.pages"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO a.pages (image) SELECT image FROM photos"), GXE_SUCCESS);
    const std::string with_pages = images();
    // Makes sure that the table has brought images of its own. Otherwise the counts would equal
    // the former ones at the end without anything being removed.
    ASSERT_NE(with_pages, before);
    if (is_ours) {
      EXPECT_EQ(run(change.c_str()), GXE_SUCCESS);
    } else {
      store_.psql(change);
      // A client's own work on the table takes nothing of that along.
      if (change.starts_with("ALTER")) EXPECT_EQ(run("ALTER TABLE a.pages DROP n"), GXE_SUCCESS);
      // The new session counts just the column of photos, though the images of the dropped one are
      // all still stored.
      EXPECT_EQ(num_columns(), 1);
      EXPECT_EQ(images(), with_pages);
      // Deleting the entry is what frees the room, so the counts below are the former ones in this
      // case, too.
      store_.psql("DELETE FROM kob_store.kob_lost_images WHERE table_name = 'a.pages'");
    }
    EXPECT_EQ(images(), before);
  }
  EXPECT_TRUE(is_there(1, first_));
}

// A common way to change a table: its rows keep the numbers of their images.
TEST_F(PostgresqlImages, ComeBackToATableThatWasMadeAnew) {
  const std::string user = new_user("owner", "");
  // CREATE TABLE AS copies the numbers as plain integers. The column is renamed because
  // make_images below adds a new one called image, and former keeps the numbers until they can be
  // put back.
  store_.psql(
      "CREATE TABLE anew AS SELECT * FROM photos; DROP TABLE photos; ALTER TABLE anew "
      "RENAME TO photos; ALTER TABLE photos RENAME image TO former; ALTER TABLE photos "
      "OWNER TO " +
      user);
  EXPECT_EQ(num_columns(), 0);
  ASSERT_EQ(make_images("photos"), GXE_SUCCESS);
  const std::string as_user = "\\set ON_ERROR_STOP 0\nSET SESSION AUTHORIZATION " + user +
                              "; UPDATE photos SET image = former";
  // By the numbers alone nobody gets them.
  EXPECT_THAT(store_.psql(as_user), testing::HasSubstr("which this user may not read"));
  // Images and bands both carry the number of their column, so both are moved from the dropped
  // column 1 to the new column 2. After that the owner of the table may take them by the same
  // statement that failed before.
  store_.psql(
      "WITH images AS (UPDATE kob_store.kob_rasters SET column_id = 2 WHERE column_id = 1) "
      "UPDATE kob_store.kob_raster_bands SET column_id = 2 WHERE column_id = 1");
  EXPECT_EQ(store_.psql(as_user), "");
  EXPECT_TRUE(is_there(1, first_));
  // Still one: the row got its old image back and no copy of it.
  EXPECT_EQ(count("kob_rasters"), 1);
}

// While a column has their numbers somebody may need them, and where nobody can look, too. The
// owner of the store looks when he connects.
TEST_F(PostgresqlImages, OfADroppedTableGoWhenNobodyNeedsThem) {
  const std::string user = new_user("stranger", "");
  // Hardly anything else has such a number.
  store_.psql("SELECT setval('kob_store.kob_rasters_raster_id_seq', 987654321)");
  ASSERT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  ASSERT_EQ(run("DELETE FROM photos WHERE id = 1"), GXE_SUCCESS);
  // The table copy keeps the number in a domain over another domain over bigint, in a column whose
  // name has a percent sign. Whoever searches for the number has to look through both domains and
  // quote the name correctly.
  store_.psql(
      "CREATE DOMAIN number AS bigint; CREATE DOMAIN great_number AS number; CREATE TABLE copy AS "
      "SELECT image::great_number AS \"100%s\" FROM photos; DROP TABLE photos");
  EXPECT_EQ(num_columns(), 0);
  // Lets days pass by moving the stored times back, and then connects, which is when the store
  // looks after such images. Calls add up, as the times are moved further each time.
  const auto num_after = [&](int days) {
    const std::string ago = " - interval '" + std::to_string(days) + " days'";
    store_.psql("UPDATE kob_store.kob_lost_images SET since = since" + ago + ", asked = asked" +
                ago);
    const Another session(*this);
    return count("kob_rasters");
  };
  // Forty days would be enough, as the end of the test shows with fewer, but copy still has the
  // number.
  EXPECT_EQ(num_after(40), 1);
  // Now copy is gone, but the stranger's table has an integer column, and a function of his in its
  // check. While it is there the image has to stay, however long ago it was lost.
  store_.psql("DROP TABLE copy; CREATE SCHEMA s AUTHORIZATION " + user +
              "; SET SESSION AUTHORIZATION " + user +
              "; CREATE FUNCTION s.f(integer) RETURNS boolean IMMUTABLE LANGUAGE plpgsql AS "
              "'BEGIN RETURN true; END'; CREATE TABLE s.own (n integer CHECK (s.f(n)))");
  EXPECT_EQ(num_after(40), 1);
  store_.psql("DROP TABLE s.own");
  EXPECT_EQ(num_after(9), 1);  // nobody has looked
  // Nine days more, and nothing is in the way any longer. The image and its tiles go together.
  EXPECT_EQ(num_after(9), 0);
  EXPECT_EQ(count("kob_raster_tiles"), 0);
  store_.psql("DROP OWNED BY " + user + " CASCADE");
}

TEST_F(PostgresqlImages, OfADroppedTableAreNobodys) {
  const std::string user = new_user("thief", "SELECT");
  store_.psql("DROP TABLE photos; GRANT CREATE ON SCHEMA public TO " + user);
  const Another session(*this, user.c_str());
  ASSERT_EQ(run("CREATE TABLE mine (image integer)"), GXE_SUCCESS);
  // Tries to enter a table of his own under number 1, which the images of the dropped photos still
  // carry. If that worked, his rights on mine would open them; his former SELECT on photos doesn't
  // either.
  EXPECT_EQ(run("INSERT INTO kob_raster_columns (column_id, table_name, column_name, description, "
                "config_keyword, minimum_id, column_mask, creation_date) VALUES (1, "
                "'public.mine', 'image', '', '', 1, 0, 0)"),
            GXE_NO_PERMISSION);
  EXPECT_EQ(count("kob_raster_tiles"), 0);
}

TEST_F(PostgresqlImages, AreStoredWhoeverHasDrawnAllNumbers) {
  // 2147483647 is the greatest number an integer column can hold, so the next one from the
  // sequence is of no use. Writing must find a free number in another way.
  store_.psql("SELECT setval('kob_store.kob_rasters_raster_id_seq', 2147483647)");
  ASSERT_EQ(write(Source(second_)), GXE_SUCCESS) << why_;
  EXPECT_TRUE(is_there(1, first_));
  EXPECT_TRUE(is_there(2, second_));
}

// The second one waits, and adds its part to what the first has made.
TEST_F(PostgresqlImages, GrowByWhatSeveralAddAtOnce) {
  // Adds second_ to row 1 at the given distance from the left. MERGE keeps what the image has
  // already, where a plain write would replace it. The first error is kept and skips the remaining
  // steps, but the stream is closed in any case so that it can be used again.
  const auto add = [&](GX_STREAM* stream, int32_t left) {
    const kob::test::RasterPtr raster = kob::test::new_raster();
    Source source(second_);
    source.describe(raster.get(), left, 0);
    GX_rasterattr_set_mosaic_mode(raster.get(), GX_MOSAIC_MERGE);
    const char* columns[] = {"image"};
    uint16_t there = GX_VALUE_PRESENT;
    int32_t status = GX_stream_set_row64(stream, "photos", 1, 1, columns);
    if (!status) status = GX_stream_bind_input_column(stream, 1, raster.get(), &there);
    if (!status) status = GX_stream_execute(stream);
    GX_stream_close(stream, 1);
    return status;
  };
  GX_CONNECTION* other = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(other, &stream), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // The first part widens the image from 300 to 400 columns and isn't committed yet. The second
  // begins at 400, so it has to build on the widened image and not on the one from before.
  ASSERT_EQ(add(stream_, 300), GXE_SUCCESS);
  auto added = std::async(std::launch::async, [&] { return add(stream, 400); });
  EXPECT_TRUE(kob::test::waits(added, store_));
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // Waiting for the result comes before the stream and its connection are freed, as the thread
  // works with both until then.
  EXPECT_EQ(added.get(), GXE_SUCCESS);
  GX_stream_free(stream);
  GX_connection_free(other);

  // Five hundred columns come from 300 of first_ and twice 100 of second_. The parts are just 150
  // high, so the rows from 150 on right of column 300 stay as a new Picture has them.
  Picture all(500, 200, 2);
  const auto put = [&](const Picture& part, int32_t left) {
    for (int32_t band = 0; band < part.bands; ++band)
      for (int32_t y = 0; y < part.height; ++y)
        for (int32_t x = 0; x < part.width; ++x) all.at(band, x + left, y) = part.at(band, x, y);
  };
  put(first_, 0);
  put(second_, 300);
  put(second_, 400);
  EXPECT_TRUE(is_there(1, all));
}

TEST_F(PostgresqlImages, FollowWhatOtherProgramsDo) {
  // Both new names need quotes, the column's for its capital letter and the schema's also for its
  // space.
  store_.psql(
      "ALTER TABLE photos RENAME image TO \"The image\"; CREATE SCHEMA \"Old ones\"; "
      "ALTER TABLE photos SET SCHEMA \"Old ones\"");
  // Even before anybody of ours has looked.
  store_.psql(
      "INSERT INTO \"Old ones\".photos (\"The image\") VALUES (1); DELETE FROM \"Old "
      "ones\".photos WHERE id = 1");
  // Row 2 got the same number before row 1 was deleted. The image must stay for it, although the
  // entry of the column may still have the former names.
  EXPECT_EQ(count("kob_rasters"), 1);
  {
    const Another session(*this);
    GX_RASCOLINFO** columns = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_rastercolumn_get_info_list(handle_, &columns, &count), 0);
    GX_rastercolumn_free_info_list(count, columns);
    // Asking for the list in a new session has brought the entry up to date, with the schema in
    // quotes as SQL needs it.
    EXPECT_EQ(store_.psql("SELECT table_name, column_name FROM kob_store.kob_raster_columns"),
              "\"Old ones\".photos|The image");
  }
  store_.psql(
      "ALTER TABLE \"Old ones\".photos SET SCHEMA public; ALTER TABLE photos RENAME \"The "
      "image\" TO image");
  const Another session(*this);
  EXPECT_TRUE(is_there(2, first_));
  // TRUNCATE fires no triggers for single rows, so the images have to go by another way than with
  // DELETE.
  store_.psql("TRUNCATE photos");
  EXPECT_EQ(count("kob_raster_tiles"), 0);
}

// Two columns may exchange their names. An entry that can't follow is left alone until something
// has changed.
TEST_F(PostgresqlImages, FollowColumnsThatExchangeTheirNames) {
  // Has a new session ask for the columns, which lets the entries follow the table, and then reads
  // their names in the order of the numbers. The names come from the store itself and not from the
  // list, so what was really written is compared.
  const auto list = [&] {
    GX_RASCOLINFO** columns = nullptr;
    int32_t count = 0;
    const Another session(*this);
    EXPECT_EQ(GX_rastercolumn_get_info_list(handle_, &columns, &count), 0);
    GX_rastercolumn_free_info_list(count, columns);
    return store_.psql(
        "SELECT string_agg(column_name, ' ' ORDER BY column_id) FROM kob_store.kob_raster_columns");
  };
  const auto rename = [&](const std::string& from, const std::string& to) {
    store_.psql("ALTER TABLE photos RENAME " + from + " TO " + to);
  };
  // Programs of others enter a second one.
  const std::string columns = "description, config_keyword, minimum_id, column_mask, creation_date";
  store_.psql(
      "ALTER TABLE photos ADD other integer; INSERT INTO kob_store.kob_raster_columns "
      "(table_name, column_name, " +
      columns + ") SELECT table_name, 'other', " + columns +
      " FROM kob_store.kob_raster_columns; CREATE INDEX kob_raster_rows_2 ON photos (other)");
  // Two columns can't have the same name even for a moment, so the exchange goes by way of a
  // third. The entries end as "other image", where they began as "image other": the numbers must
  // stay with the columns and not with the names.
  rename("image", "third");
  rename("other", "image");
  rename("third", "other");
  EXPECT_EQ(list(), "other image");

  // Counts and refuses each attempt to change an entry. A sequence is used because its numbers
  // aren't given back when a statement fails, while a row in a table would disappear with the
  // error.
  store_.psql(
      "CREATE SEQUENCE tries; CREATE FUNCTION refuse() RETURNS trigger LANGUAGE plpgsql AS $$ "
      "BEGIN "
      "PERFORM nextval('public.tries'); RAISE 'no'; END $$; CREATE TRIGGER refuse BEFORE UPDATE ON "
      "kob_store.kob_raster_columns FOR EACH ROW EXECUTE FUNCTION refuse()");
  const auto num_tries = [&] { return store_.psql("SELECT pg_sequence_last_value('tries')"); };
  rename("image", "third");
  list();
  const std::string tries = num_tries();
  // An unused sequence has no last value and would give an empty text, so this shows that the
  // change was tried at least once.
  EXPECT_NE(tries, "");
  // Nothing has been renamed since, so this look must not try again. The same number afterwards
  // proves it.
  list();
  EXPECT_EQ(num_tries(), tries);
  store_.psql("DROP TRIGGER refuse ON kob_store.kob_raster_columns");
  // With the trigger gone a new change is needed for another attempt. The second entry then goes
  // straight from image to fourth and never had the name third.
  rename("third", "fourth");
  EXPECT_EQ(list(), "other fourth");
}

}  // namespace
