// The history of a table: it reads at any moment as it was read then, however many changed it
// since, in versions or without, and whatever became of its columns.
#include <chrono>
#include <random>
#include <thread>

#include "kob/archive.h"
#include "kob/table_branches.h"
#include "kob/table_upkeep.h"
#include "tests/support/archive.h"
#include "tests/support/parcels.h"

namespace {

using kob::test::Parcel;
using kob::test::Rows;

// Checks an archived table against a model in memory: a test changes parcels, notes the moment and
// the rows it expects then, and later reads the table again at each noted moment. SetUp puts in
// five rows and starts the archive, so every test begins with a history that already has entries.
// moment() and read_at() belong together: the first gives the time of the last change, the second
// turns the stream to such a time, reads, and lets the next plain read show the present. The tests
// run on SQLite or PostgreSQL, and those that need one of them skip on the other. Handles, stream
// and registration are shared through the fixture, so a test that changes places with another
// person has to change back.
class Archives : public kob::test::Parcels {
 protected:
  void SetUp() override {
    Parcels::SetUp();
    // Row i gets n = i and x = 10 * i, so the five rows stand at 10, 20, 30, 40 and 50. Many
    // numbers further down rest on this, for instance that one row alone lies at 45 or beyond.
    for (int32_t i = 1; i <= 5; ++i) rows_[insert(0, {i, 10.0 * i})] = {i, 10.0 * i};
    begin_archive("parcels_past");
  }
  void begin_archive(const char* history) {
    ASSERT_EQ(kob::test::archive_table(handle_, "parcels", history, "oid"), 0);
    // The same call a second time must be refused, which shows that the first one has really
    // switched archiving on.
    EXPECT_EQ(kob::test::archive_table(handle_, "parcels", history, "oid"), GXE_ARCHIVING_ENABLED);
  }
  void give_versions() {
    // The registration is fetched once more because the archive has begun since it was last read.
    // The method then hands over to the one of the same name in the base class, which it hides.
    ASSERT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
    Parcels::give_versions();
  }
  // The last moment of a change, as streams take it.
  double moment() {
    const WChar* tables[] = {u"parcels"};
    double now = 0;
    // The result counts days, with the time of day as the fraction, on the scale where 1970-01-01
    // is 25569. It is the time of the last change and not the time of asking, so two calls with
    // nothing between them agree.
    EXPECT_EQ(GX_archive_differences_init(handle_, 1, tables, &now), 0);
    return now;
  }
  Rows read_at(double moment, double from = -1) {
    // The stream is closed before its moment is set, and keeps_moment_ is up just for this one
    // read. Were it left up, a later read(0) could show the past instead of the present.
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_set_branch_moment(stream_, 0, moment, 0, 0), 0);
    keeps_moment_ = true;
    const Rows rows = read(0, from);
    keeps_moment_ = false;
    return rows;
  }
  // So many buffered rows. The first failure.
  int32_t load(int32_t count) {
    const char* columns[] = {"n", "place"};
    // Each step runs only if those before it went well, so status holds the first failure. Row i
    // gets x = i / 30, so 3000 rows spread from 0 to just under 100.
    int32_t status = see(0);
    if (!status) status = GX_stream_insert_table(stream_, "parcels", 2, columns);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    for (int32_t i = 0; i < count && !status; ++i) status = set_values({i, i / 30.0});
    // Buffered rows may be written no sooner than here, so closing can fail although every row was
    // taken. Its result counts when nothing failed earlier, and the stream is closed in either
    // case.
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  // A trigger of somebody who knows nothing of the history.
  int32_t after(const std::string& event, const std::string& work) {
    // The trigger's name is fixed, so drop_trigger() has to come before the next call. In SQLite
    // the work stands in the trigger itself, while PostgreSQL needs a function, which is simply
    // replaced each time.
    const std::string trigger = "CREATE TRIGGER stamped AFTER " + event + " ON parcels ";
    if (kob::test::TestStore::is_sqlite())
      return run((trigger + "BEGIN " + work + "; END").c_str());
    const int32_t status =
        run(("CREATE OR REPLACE FUNCTION stamp() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN " +
             work + "; RETURN NULL; END $$")
                .c_str());
    // The condition on pg_trigger_depth() lets the trigger answer statements of the user but not
    // those that a trigger makes. Without it an UPDATE inside an UPDATE trigger would call itself
    // without end.
    return status ? status
                  : run((trigger +
                         "FOR EACH ROW WHEN (pg_trigger_depth() = 0) EXECUTE FUNCTION stamp()")
                            .c_str());
  }
  void drop_trigger() {
    const bool is_sqlite = kob::test::TestStore::is_sqlite();
    EXPECT_EQ(run(is_sqlite ? "DROP TRIGGER stamped" : "DROP TRIGGER stamped ON parcels"), 0);
  }
  int32_t ask(const char* sql) { return static_cast<int32_t>(number(sql)); }
  // Somebody who may change the parcels, which aren't his. He works when he has changed places.
  struct Person {
    std::string role;
    GX_CONNECTION* handle = nullptr;
    GX_STREAM* stream = nullptr;
  };
  // The role gets rights on parcels and none on the history table, so what works for a clerk works
  // without rights of his own there. Roles exist in PostgreSQL alone, and the tests that call this
  // skip SQLite first.
  Person new_clerk() {
    Person clerk{store_.database() + "_clerk"};
    store_.psql("CREATE ROLE " + clerk.role + " LOGIN; GRANT ALL ON parcels TO " + clerk.role);
    clerk.handle = new_connection(clerk.role);
    EXPECT_EQ(GX_stream_create(clerk.handle, &clerk.stream), 0);
    return clerk;
  }
  void change_places(Person& other) {
    // Swapping makes the helpers of the fixture, such as edit() and read(), work as the other
    // person. A second call restores both sides. In between, the Person holds the handles of the
    // test itself, so dismiss() must wait until they are back.
    std::swap(handle_, other.handle);
    std::swap(stream_, other.stream);
  }
  void dismiss(const Person& clerk) {
    // The stream goes before its connection, and the connection before its role. DROP OWNED takes
    // the grants away first, because PostgreSQL drops no role that still has privileges.
    GX_stream_free(clerk.stream);
    GX_connection_free(clerk.handle);
    store_.psql("DROP OWNED BY " + clerk.role + "; DROP ROLE " + clerk.role);
  }
  // The rows expected at present, by id. The random test keeps it in step with each edit; where a
  // test leaves it alone, it stays the five rows of the beginning.
  Rows rows_;
};

// Runs 60 random steps on the table and on rows_ side by side, notes the moment and the rows after
// each, and compares all of them at the end, when later changes have had their chance to spoil
// earlier moments. The seed is fixed, so a failure comes again in the same way.
TEST_F(Archives, ShowTheTableAsItWasAtAnyMoment) {
  std::mt19937 random(9);
  const auto below = [&](size_t n) { return static_cast<int32_t>(random() % n); };
  std::vector<std::pair<double, Rows>> past = {{moment(), rows_}};
  for (int step = 0; step < 60 && !HasFailure(); ++step) {
    const bool in_transaction = below(2);
    const Rows before = rows_;
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    // below(6) gives 0 to 5 and the loop counts down to 0, so a step makes one to six edits.
    for (int i = below(6); i >= 0; --i) {
      const Parcel parcel{below(100), static_cast<double>(below(100))};
      // This needs at least one row, which holds because a removal goes on into an insertion: the
      // table never has fewer than the five rows of the beginning.
      const int32_t id = std::next(rows_.begin(), below(rows_.size()))->first;
      switch (below(4)) {
        case 0:
          EXPECT_EQ(remove(0, id), 0);
          rows_.erase(id);
          [[fallthrough]];
        case 1:
          rows_[insert(0, parcel)] = parcel;
          break;
        case 2:
          EXPECT_EQ(update(0, id, parcel), 0);
          rows_[id] = parcel;
          break;
        // In SQLite, INSERT OR REPLACE removes the old row without calling delete triggers unless
        // recursive triggers are switched on. The history has to end the old entry all the same.
        // In PostgreSQL a plain UPDATE leads to the same rows.
        default:  // takes a row away of which no trigger hears
          ASSERT_EQ(
              run((std::string(kob::test::TestStore::is_sqlite()
                                   ? "INSERT OR REPLACE INTO parcels SELECT id, 7, place FROM "
                                     "parcels WHERE id = "
                                   : "UPDATE parcels SET n = 7 WHERE id = ") +
                   std::to_string(id))
                      .c_str()),
              0);
          rows_[id].n = 7;
      }
    }
    // A quarter of the transactions are undone. The model then goes back to the copy from before
    // the step, and the pair noted below holds the same rows as the pair before it.
    if (in_transaction && below(4) == 0) {
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
      rows_ = before;
    } else if (in_transaction) {
      ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    }
    past.push_back({moment(), rows_});
  }
  for (const auto& [at, rows] : past) {
    EXPECT_EQ(read_at(at), rows);
    Rows inside = rows;
    // The same restriction done by hand: read_at(at, 50) must leave out what stood at x below 50
    // at that moment, wherever the row stands today.
    std::erase_if(inside, [](const auto& row) { return row.second.x < 50; });
    EXPECT_EQ(read_at(at, 50), inside);
  }
  EXPECT_EQ(read(0), rows_);

  // What two moments tell apart.
  const auto& [from, old_rows] = past[10];
  const auto& [to, new_rows] = past[40];
  int64_t counts[3], *ids[3];
  ASSERT_EQ(
      GX_stream_query_archive_differences64(stream_, u"parcels", from, to, &counts[0], &ids[0],
                                            &counts[1], &ids[1], &counts[2], &ids[2]),
      0);
  // The three id lists come from the library and are given back at the end, so they are copied
  // into sets first.
  std::set<int64_t> inserted(ids[0], ids[0] + counts[0]), updated(ids[1], ids[1] + counts[1]),
      deleted(ids[2], ids[2] + counts[2]);
  // Insertions and deletions must match exactly in both directions. For updates one direction is
  // checked: a row that differs must be listed, but a listed row may look as before, since it can
  // have been changed and changed back.
  for (const auto& [id, row] : new_rows) {
    EXPECT_EQ(inserted.contains(id), !old_rows.contains(id)) << id;
    if (old_rows.contains(id) && old_rows.at(id) != row) EXPECT_TRUE(updated.contains(id)) << id;
  }
  for (const auto& [id, row] : old_rows)
    EXPECT_EQ(deleted.contains(id), !new_rows.contains(id)) << id;
  GX_archive_differences_free64(ids[0], ids[1], ids[2]);
}

TEST_F(Archives, ShowItByAViewToo) {
  const double before = moment();
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT * FROM parcels"), 0);
  ASSERT_EQ(run("DELETE FROM parcels WHERE n > 3"), 0);
  // Rows with n of 1, 2 and 3 survive the DELETE, so the view has five rows at the earlier moment
  // and three at the later one. The view itself was made after the earlier moment and still has to
  // follow the stream.
  for (const auto& [at, rows] : {std::pair{before, 5}, {moment(), 3}}) {
    ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, at, 0, 0), 0);
    const char *columns[] = {"CAST(count(*) AS int32)"}, *tables[] = {"shown"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    int32_t count = 0;
    ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    ASSERT_EQ(GX_stream_get_integer(stream_, 1, &count), 0);
    EXPECT_EQ(count, rows);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
}

// What was there is no row of the table any more.
TEST_F(Archives, LeaveAnEmptyTableEmpty) {
  // Starts at -1, which is neither answer, so a call that left it unwritten would be noticed.
  int32_t is_empty = -1;
  EXPECT_EQ(GX_table_is_empty(handle_, u"parcels", &is_empty), 0);
  EXPECT_EQ(is_empty, 0);
  ASSERT_EQ(run("DELETE FROM parcels"), 0);
  EXPECT_EQ(GX_table_is_empty(handle_, u"parcels", &is_empty), 0);
  EXPECT_EQ(is_empty, 1);
}

// No row ends before it began: neither when the start is told in another time zone, nor when a
// program gives its edits a time of their own.
TEST_F(Archives, BeginNotLaterThanNow) {
  ASSERT_EQ(GX_archive_delete(handle_, "parcels", 1), 0);
  GX_ARCHIVEINFO* archive = nullptr;
  ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
  ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, "parcels"), 0);
  ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "oid"), 0);
  // The start lies two hours ahead of the clock, as it would if told in another time zone. The
  // UPDATE below comes at once, so with that start taken as it is, the first entries would end
  // before they began.
  archive->start_time = std::time(nullptr) + 7200;
  ASSERT_EQ(GX_archive_create(handle_, archive), 0);
  GX_archiveinfo_free(archive);
  const double begin = moment();
  constexpr double kOleToJulian = 2415018.5;
  // Archive times are Julian days and moments are not, hence the constant between the two scales.
  // One day before the last change must be refused, or the next edit would end entries before
  // their start.
  EXPECT_EQ(GX_stream_set_archive_time(stream_, u"parcels", begin + kOleToJulian - 1),
            GXE_INVALID_DATE);
  EXPECT_EQ(run("UPDATE parcels SET n = n + 1"), 0);
  EXPECT_EQ(read_at(begin), rows_);
  EXPECT_EQ(read_at(moment()), read(0));
}

// Whoever has a history from before writes it down by SQL, and asks for full hours.
TEST_F(Archives, TakeEntriesThatBeginAtAnyHour) {
  // The last argument of 1 drops the history table as well, so its name is free for the archive
  // made below.
  ASSERT_EQ(GX_archive_delete(handle_, "parcels", 1), 0);
  GX_ARCHIVEINFO* archive = nullptr;
  ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
  ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, "parcels"), 0);
  ASSERT_EQ(GX_archiveinfo_set_history_table(archive, "parcels_past"), 0);
  ASSERT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), 0);
  ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "oid"), 0);
  // These are seconds since 1970: 1712008800 is 2024-04-01 22:00:00 in UTC, the very text that the
  // query below looks for in all five entries.
  archive->start_time = 1712008800;
  ASSERT_EQ(GX_archive_create(handle_, archive), 0);
  GX_archiveinfo_free(archive);
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past WHERE since = '2024-04-01 22:00:00'"), 5);

  ASSERT_EQ(run("DELETE FROM parcels_past"), 0);
  const auto time = [](int hour) {
    char text[30];
    // Hours past the first day run over into the next: 23 gives '2024-03-01 23:00:00' and 24 gives
    // '2024-03-02 00:00:00'.
    snprintf(text, sizeof text, "'2024-03-%02d %02d:00:00'", 1 + hour / 24, hour % 24);
    return std::string(text);
  };
  constexpr double kFirstOfMarch = 45352;
  // One row gets 24 entries of an hour each, with n telling the hour. Each ends at the same time
  // at which the next begins.
  for (int32_t hour = 0; hour < 24; ++hour)
    ASSERT_EQ(run(handle_, "INSERT INTO parcels_past (id, n, place, since, until) SELECT id, " +
                               std::to_string(hour) + ", place, " + time(hour) + ", " +
                               time(hour + 1) + " FROM parcels WHERE n = 1"),
              0);
  for (int32_t hour = 1; hour < 24; ++hour) {
    // At a full hour one entry ends and another begins, and exactly the new one must show. A sum
    // such as 45352 + 1 / 24.0 has no exact double, so the comparison has to bear a small rounding
    // error in either direction.
    const double now = kFirstOfMarch + hour / 24.0, before = kFirstOfMarch + (hour - 1) / 24.0;
    const Rows rows = read_at(now);
    ASSERT_EQ(rows.size(), 1u) << hour;
    EXPECT_EQ(rows.begin()->second.n, hour);
    int64_t counts[3] = {}, *ids[3];
    ASSERT_EQ(
        GX_stream_query_archive_differences64(stream_, u"parcels", before, now, &counts[0], &ids[0],
                                              &counts[1], &ids[1], &counts[2], &ids[2]),
        0);
    GX_archive_differences_free64(ids[0], ids[1], ids[2]);
    // From one full hour to the next the row passes from one entry to its successor, which counts
    // as one update.
    EXPECT_EQ(counts[1], 1) << hour;
  }
}

// Whoever keeps a copy of the table hears of every change, also of those in transactions that were
// open when he asked, and of those after a part of a transaction was undone.
TEST_F(Archives, TellOfEveryChangeBetweenTwoMoments) {
  GX_STREAM* stream = nullptr;
  GX_CONNECTION* copier = new_connection();
  ASSERT_EQ(GX_stream_create(copier, &stream), 0);
  const WChar* tables[] = {u"parcels"};
  double seen = moment(), now = 0;
  // Asks for the changes from the last moment asked for up to a new one, and std::exchange moves
  // seen forward in the same call. The intervals thus join without a gap, as they must for
  // somebody who keeps a copy.
  const auto num_updated = [&] {
    int64_t counts[3] = {}, *ids[3];
    EXPECT_EQ(GX_archive_differences_init(copier, 1, tables, &now), 0);
    EXPECT_EQ(GX_stream_query_archive_differences64(stream, tables[0], std::exchange(seen, now),
                                                    now, &counts[0], &ids[0], &counts[1], &ids[1],
                                                    &counts[2], &ids[2]),
              0);
    GX_archive_differences_free64(ids[0], ids[1], ids[2]);
    return counts[1];
  };
  // Both rounds ask while the transaction is open and must hear of nothing yet. After the commit
  // the first reports the rows that had n = 1 and n = 2, one of them changed before the question
  // and one after it. The second reports those with n of 3 and 4.
  for (const char* first : {"UPDATE parcels SET n = 7 WHERE n = 1", "SAVEPOINT a"}) {
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(run(first), 0);
    EXPECT_EQ(num_updated(), 0);
    EXPECT_EQ(run("UPDATE parcels SET n = 8 WHERE n = 2"), 0);
    if (first[0] == 'S') {
      EXPECT_EQ(run("ROLLBACK TO a"), 0);
      EXPECT_EQ(run("UPDATE parcels SET n = 9 WHERE n IN (3, 4)"), 0);
    }
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    EXPECT_EQ(num_updated(), 2);
  }
  GX_stream_free(stream);
  GX_connection_free(copier);
}

// Neither can the present rows be changed by what the stream shows of the past.
TEST_F(Archives, KeepThePresentFromStreamsInThePast) {
  const auto& [id, parcel] = *rows_.begin();
  const char* columns[] = {"n"};
  const double past = moment();
  // The present must differ from the past here, or a write that went through with past values
  // might pass unnoticed.
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1"), 0);
  const Rows present = read(0);
  // From here on the stream stands in the past, and each way to write through it must be refused:
  // by id, by list, by condition, by row and by insertion.
  ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, past, 0, 0), 0);
  EXPECT_EQ(GX_stream_delete_row(stream_, "parcels", id), GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(GX_stream_delete_by_id_list(stream_, "parcels", &id, 1), GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "parcels", "n = 1"), GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(GX_stream_update_table(stream_, "parcels", 1, columns, "n = 1"),
            GXE_INVALID_STREAM_OPERATION);
  // The call takes the id through a pointer to a value that isn't const, so it gets a copy.
  int32_t changed = id;
  EXPECT_EQ(GX_stream_update_row(stream_, "parcels", &changed, 1, columns),
            GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(GX_stream_set_row(stream_, "parcels", id, 1, columns), GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(GX_stream_insert_table(stream_, "parcels", 1, columns), GXE_INVALID_STREAM_OPERATION);
  EXPECT_EQ(read(0), present);
}

// The history goes by the registration.
TEST_F(Archives, EndOnlyByTheirOwnCommandAndCanBeginAgain) {
  // While the archive lasts, its table can't lose its registration. At the end of the test the
  // same call on the former history table succeeds, because archiving is over.
  EXPECT_EQ(GX_registration_delete(handle_, "parcels"), GXE_NOT_ON_ARCHIVING_TABLE);
  ASSERT_EQ(register_table(handle_, "parcels_past", "oid"), 0);
  ASSERT_EQ(GX_registration_get_info(handle_, "parcels_past", registration_), 0);
  EXPECT_TRUE(GX_reginfo_is_history(registration_));
  // A history can be registered like other tables but can't be given versions. The flag is taken
  // back before the second call, which shows that the flag was what the first one failed on.
  ASSERT_EQ(GX_reginfo_set_multiversion(registration_, 1), 0);
  EXPECT_EQ(GX_registration_alter(handle_, registration_), GXE_NOT_ON_ARCHIVING_TABLE);
  ASSERT_EQ(GX_reginfo_set_multiversion(registration_, 0), 0);
  EXPECT_EQ(GX_registration_alter(handle_, registration_), 0);
  const double before = moment();
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1"), 0);
  EXPECT_EQ(read_at(before), rows_);

  // With 0 the history table stays behind, as the SELECT shows, and the new archive therefore
  // needs another name for its own.
  ASSERT_EQ(GX_archive_delete(handle_, "parcels", 0), 0);
  EXPECT_EQ(run("SELECT 1 FROM parcels_past"), 0);
  begin_archive("parcels_past_2");
  EXPECT_EQ(GX_registration_delete(handle_, "parcels_past"), 0);
  EXPECT_EQ(read_at(moment()), read(0));
}

// PostgreSQL would cut the names, and nobody would find the archive again.
TEST_F(Archives, HaveColumnsWithNamesThatFit) {
  ASSERT_EQ(GX_archive_delete(handle_, "parcels", 1), 0);
  GX_ARCHIVEINFO* archive = nullptr;
  ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
  ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, "parcels"), 0);
  ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "entry"), 0);
  // PostgreSQL keeps 63 bytes of a name unless it is built otherwise, so 128 letters don't fit
  // there. SQLite takes them.
  const std::string until(128, 'u');
  ASSERT_EQ(GX_archiveinfo_set_date_columns(archive, "since", until.c_str()), 0);
  archive->start_time = 1;
  const int32_t status = GX_archive_create(handle_, archive);
  EXPECT_EQ(status, kob::test::TestStore::is_sqlite() ? 0 : GXE_INVALID_PARAMETER);
  // A refused archive must leave nothing half made: the table counts as not archived, and below an
  // archive can be begun in the usual way.
  EXPECT_EQ(GX_archive_get_info_by_archiving_table(handle_, "parcels", archive),
            status ? GXE_ARCHIVING_DISABLED : 0);
  GX_archiveinfo_free(archive);
  if (status) begin_archive("parcels_h");  // nothing is left of it
}

TEST_F(Archives, BeginSoonForTablesWithManyColumns) {
  std::string sql = "CREATE TABLE census (n integer";
  for (int i = 0; i < 600; ++i) sql += ", c" + std::to_string(i) + " integer";
  ASSERT_EQ(run((sql + ")").c_str()), 0);
  ASSERT_EQ(register_table(handle_, "census", "id"), 0);
  // The clock starts after the table is made and registered, so the ten seconds are for the
  // archive alone. Work that grew with the square of the 601 columns would show here.
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(kob::test::archive_table(handle_, "census", "census_past"), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

// The clock of a machine can be put back: what comes later is later all the same. And nobody can
// put the edits of all others into a time to come.
TEST_F(Archives, KeepTheOrderOfTransactionsWhenTheClockGoesBack) {
  constexpr double kOleToJulian = 2415018.5;
  EXPECT_EQ(GX_stream_set_archive_time(stream_, u"parcels", moment() + kOleToJulian + 100),
            GXE_INVALID_DATE);
  // Moments count days, so adding 1 puts the last known moment a day ahead and the machine's clock
  // seems to run behind it. Each following change must still get a moment later than the one
  // before.
  ASSERT_EQ(run("UPDATE kob_clock SET last = last + 1"), 0);  // as if it had been a day ahead
  std::vector<std::pair<double, Rows>> past;
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(run("UPDATE parcels SET n = n + 1"), 0);
    past.push_back({moment(), read(0)});
  }
  // Had two of the three updates the same moment, or a later one an earlier moment, one of these
  // reads would give the rows of another.
  for (const auto& [at, rows] : past) EXPECT_EQ(read_at(at), rows);
}

// Its own moments run no faster than the clock, however many short transactions there are.
TEST_F(Archives, ShowNowWhatIsThereNow) {
  const std::vector<std::pair<const int32_t, Parcel>> rows(rows_.begin(), rows_.end());
  // Each update is a transaction of its own. If every one pushed the moment forward by a fixed
  // step, 200 of them in quick succession would run ahead of the real time.
  for (int32_t i = 0; i < 200; ++i) EXPECT_EQ(update(0, rows[0].first, {i, 1}), 0);
  constexpr double kUnixToOle = 25569, kSecondsPerDay = 86400;
  std::timespec now{};
  std::timespec_get(&now, TIME_UTC);
  // The allowance of 1e-9 days is about 86 microseconds, enough for the rounding of such large
  // doubles.
  EXPECT_LE(moment(), kUnixToOle + (now.tv_sec + now.tv_nsec / 1e9) / kSecondsPerDay + 1e-9);
}

// The history of a load is written at its end, for which there may be no room at first.
TEST_F(Archives, HaveALoadWithItsHistoryOrNotAtAll) {
  KOB_ONLY_SQLITE("its file can be made too small");
  int num_committed = 0;
  // The file may grow by 0, 2, 4 and so on up to 28 pages, so the room runs out at a different
  // point of the load in each round.
  for (int32_t more = 0; more < 30; more += 2) {
    SCOPED_TRACE(more);
    const int32_t pages = ask("PRAGMA page_count") + more;
    ASSERT_EQ(run(("PRAGMA max_page_count = " + std::to_string(pages)).c_str()), 0);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    // The result is left aside on purpose, since running out of room is expected here. What counts
    // is that the commit below gives rows and history together or can be rolled back.
    load(300);
    // The limit is lifted before the commit, so a commit that fails does so because of what went
    // wrong in the load and not for want of room now.
    run("PRAGMA max_page_count = 100000");
    if (GX_connection_commit_transaction(handle_) == 0)
      ++num_committed;
    else
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    EXPECT_EQ(read_at(moment()), read(0));
  }
  // Without this the test would also pass if every round had failed.
  EXPECT_GT(num_committed, 0);
}

TEST_F(Archives, TakeALoadAndNeedTheirHistory) {
  const double before = moment();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(3000), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  const double after = moment();
  EXPECT_EQ(read_at(before), rows_);
  const Rows all = read(0);
  EXPECT_EQ(all.size(), 3005u);
  EXPECT_EQ(read_at(after), all);
  // i / 30 reaches 99 at i = 2970, so 30 rows of the load lie there. The past must find as many by
  // place as the present does.
  EXPECT_EQ(read_at(after, 99).size(), read(0, 99).size());

  ASSERT_EQ(GX_registration_get_info(handle_, "parcels", registration_), 0);
  EXPECT_TRUE(GX_reginfo_is_archiving(registration_));
  // Nothing could be changed without the history.
  EXPECT_EQ(GX_table_delete(handle_, "parcels_past"), GXE_NOT_ON_ARCHIVING_TABLE);
  EXPECT_EQ(GX_table_truncate(handle_, "parcels_past"), GXE_NOT_ON_ARCHIVING_TABLE);
  EXPECT_EQ(GX_table_rename(handle_, "parcels_past", "past"), GXE_NOT_ON_ARCHIVING_TABLE);
  for (const char* sql :
       {"ALTER TABLE parcels_past RENAME TO past", "ALTER TABLE parcels_past RENAME COLUMN n TO m",
        "ALTER TABLE parcels_past RENAME COLUMN since TO born",
        "ALTER TABLE parcels_past DROP COLUMN n", "DROP TABLE parcels_past"})
    EXPECT_EQ(run(sql), GXE_NOT_ON_ARCHIVING_TABLE) << sql;
  // The shapes of the past are on the present grid.
  GX_LAYERINFO* layer = nullptr;
  GX_COORDREF* finer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(plane_, &layer), 0);
  ASSERT_EQ(GX_layer_get_info(handle_, "parcels", "place", layer), 0);
  ASSERT_EQ(GX_coordref_create(&finer), 0);
  // The grid is finer than that of the plane. The change must be refused while the archive lasts,
  // because the shapes in the history would no longer fit it.
  ASSERT_EQ(GX_coordref_set_xy(finer, 0, 0, 10000), 0);
  ASSERT_EQ(GX_layerinfo_set_coordref(layer, finer), 0);
  EXPECT_EQ(GX_layer_alter(handle_, layer), GXE_NOT_ON_ARCHIVING_TABLE);
  // Shapes of another kind are taken by the history, too.
  ASSERT_EQ(GX_layerinfo_set_coordref(layer, plane_), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK), 0);
  ASSERT_EQ(GX_layer_alter(handle_, layer), 0);
  GX_SHAPE* way = nullptr;
  const char* columns[] = {"place", "n"};
  // Marks the row with the line so that the DELETE below finds it alone. Both its insertion and
  // its deletion have to get through the history.
  const int32_t n = -7;
  ASSERT_EQ(GX_shape_create(plane_, &way), 0);
  ASSERT_EQ(GX_shape_generate_from_text("LINESTRING (1 1, 2 2)", way), 0);
  EXPECT_EQ(GX_stream_insert_table(stream_, "parcels", 2, columns), 0);
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, way), 0);
  EXPECT_EQ(GX_stream_set_integer(stream_, 2, &n), 0);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(run("DELETE FROM parcels WHERE n = -7"), 0);
  GX_shape_free(way);
  GX_coordref_free(finer);
  GX_layerinfo_free(layer);
  GX_RASCOLINFO* images = nullptr;
  // A second column of shapes and a column of images are both refused on a table with an archive,
  // and the rows at the earlier moment must be untouched by the attempts.
  ASSERT_EQ(GX_layerinfo_create(plane_, &layer), 0);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "parcels", "gate"), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), 0);
  EXPECT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_NOT_ON_ARCHIVING_TABLE);
  GX_layerinfo_free(layer);
  ASSERT_EQ(GX_rascolinfo_create(&images), 0);
  ASSERT_EQ(GX_rascolinfo_set_raster_column(images, "parcels", "image"), 0);
  EXPECT_NE(GX_rastercolumn_create(handle_, images), 0);
  GX_rascolinfo_free(images);
  EXPECT_EQ(read_at(after), all);
  // Ends the archive and drops the history with it. The present rows stay, and ending it twice is
  // an error.
  ASSERT_EQ(GX_archive_delete(handle_, "parcels", 1), 0);
  EXPECT_EQ(GX_archive_delete(handle_, "parcels", 1), GXE_ARCHIVING_DISABLED);
  EXPECT_EQ(run("SELECT 1 FROM parcels_past"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(read(0), all);
}

// --- Columns that change ---

TEST_F(Archives, LiveForYears) {
  // Takes a column through its whole life: added, renamed, given another type, dropped and added
  // again. After each stage all moments noted so far are read once more, the rows with read_at()
  // and the column with list().
  std::vector<std::pair<double, Rows>> past = {{moment(), rows_}};
  std::vector<std::pair<double, std::string>> heights;  // from the first column to come
  std::string name = "height";
  // All values of the column, in the order of the rows.
  const auto list = [&](double at) {
    // A moment of 0 means the present here, so none is set. Every value is compared as text with
    // '-' for NULL, which lets numbers noted early be compared after the column has become text.
    if (at) EXPECT_EQ(GX_stream_set_branch_moment(stream_, 0, at, 0, 0), 0);
    const std::string value = "coalesce(CAST(" + name + " AS varchar(99)), '-') || ''";
    const char *columns[] = {"id", value.c_str()}, *tables[] = {"parcels"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    EXPECT_EQ(GX_stream_query(stream_, 2, columns, &construct), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    // Values are gathered by id, so the joined text doesn't depend on the order in which the rows
    // arrive.
    std::map<int32_t, std::string> values;
    while (GX_stream_fetch(stream_) == 0) {
      int32_t id = 0;
      char text[1000] = "";
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), 0);
      EXPECT_EQ(GX_stream_get_string(stream_, 2, text), 0);
      values[id] = text;
    }
    GX_stream_close(stream_, 1);
    // Brings the stream back to the present for whatever follows.
    GX_stream_set_branch_moment(stream_, 0, 0, 0, 0);
    std::string all;
    for (const auto& [id, text] : values) all += (all.empty() ? "" : ",") + text;
    return all;
  };
  const auto check = [&] {
    for (const auto& [at, rows] : past) EXPECT_EQ(read_at(at), rows);
    for (const auto& [at, values] : heights) EXPECT_EQ(list(at), values);
    EXPECT_EQ(list(moment()), list(0));
  };
  // The new moment is noted before check() runs, so the change just made is already among those
  // compared.
  const auto change = [&](const std::string& sql) {
    SCOPED_TRACE(sql);
    EXPECT_EQ(run(sql.c_str()), 0);
    past.push_back({moment(), read(0)});
    heights.push_back({moment(), list(0)});
    check();
  };
  const double first = past[0].first;
  ASSERT_EQ(run("UPDATE parcels SET n = n + 10 WHERE n < 3"), 0);
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN height int32 NOT NULL DEFAULT 3"), 0);
  // The moment lies before the column was there, and its rows show the default as if they had
  // always had it.
  EXPECT_EQ(list(first), "3,3,3,3,3");  // as a new row has it
  // By now n is 11, 12, 3, 4 and 5, so the heights become 11, 12, 3, 4 and 5. The third keeps its
  // default of 3 because its n isn't above 3.
  change("UPDATE parcels SET height = n WHERE n > 3");
  ASSERT_EQ(GX_table_rename_column(handle_, "parcels", "height", "storeys"), 0);
  // list() takes the name by reference and has to use the new one for old moments as well, since
  // the history's column is renamed along with that of the table.
  name = "storeys";
  check();
  change("UPDATE parcels SET storeys = 7 WHERE n = 4");
  // Texts as they are now, with their shapes where they were.
  GX_COLUMNINFO** columns = nullptr;
  int16_t count = 0;
  ASSERT_EQ(GX_table_get_column_list(handle_, "parcels", &columns, &count), 0);
  // The column added last stands at the end of the list. It is copied before the list is freed.
  GX_COLUMNINFO storeys = *columns[count - 1];
  GX_table_free_column_list(count, columns);
  EXPECT_EQ(GX_columninfo_set_type(&storeys, GX_STRING_TYPE), 0);
  EXPECT_EQ(GX_columninfo_set_size(&storeys, 20), 0);
  EXPECT_EQ(GX_table_alter_column(handle_, "parcels", &storeys), 0);
  change("UPDATE parcels SET storeys = 'many' WHERE n = 5");
  ASSERT_EQ(
      run(kob::test::TestStore::is_sqlite()
              ? "ALTER TABLE parcels ADD COLUMN area double AS (n * 2)"
              : "ALTER TABLE parcels ADD COLUMN area float8 GENERATED ALWAYS AS (n * 2) STORED"),
      0);
  // IS DISTINCT FROM counts a NULL as a difference, so this also shows that entries from before
  // the column have been filled in.
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past WHERE area IS DISTINCT FROM n * 2"), 0);
  // It goes, and comes back.
  ASSERT_EQ(run("ALTER TABLE parcels DROP COLUMN storeys"), 0);
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past WHERE storeys = 'many'"), 1);
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1 WHERE n = 5"), 0);
  // The history still has the texts of the dropped column. An integer column can't take its place,
  // and another column can't be renamed to its name. The name of a date column of the history is
  // refused with an error of its own.
  EXPECT_EQ(run("ALTER TABLE parcels ADD COLUMN storeys int32"), GXE_NOT_ON_ARCHIVING_TABLE);
  EXPECT_EQ(run("ALTER TABLE parcels ADD COLUMN since int32"), GXE_COLUMN_EXISTS);
  EXPECT_EQ(run("ALTER TABLE parcels RENAME COLUMN area TO storeys"), GXE_NOT_ON_ARCHIVING_TABLE);
  // With its former type and size the column may come back. Present rows start with the new
  // default, while the check after the next change still finds 'many' and the other old values at
  // their moments.
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN storeys varchar(20) DEFAULT 'new'"), 0);
  EXPECT_EQ(list(0), "new,new,new,new,new");
  change("UPDATE parcels SET storeys = 'old' WHERE n = 4");
  // Each row has its own.
  ASSERT_EQ(GX_table_add_uuid_column(handle_, "parcels", "key"), 0);
  // Has to come before the DELETE below: each entry is compared with the row of the same id, and
  // an entry whose row is gone would find no partner.
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past h WHERE key IS DISTINCT FROM (SELECT key FROM "
                "parcels p "
                "WHERE p.id = h.id)"),
            0);
  change("DELETE FROM parcels WHERE n = 4");
}

// --- With versions ---

// DEFAULT moves on and back by this release, aside without a word by an earlier one, and the tree
// is tidied.
TEST_F(Archives, FollowTheVersionDefault) {
  std::mt19937 random(5);
  const auto below = [&](size_t n) { return static_cast<int32_t>(random() % n); };
  std::vector<std::pair<double, Rows>> past = {{moment(), rows_}};
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1 WHERE n = 1"), 0);
  past.push_back({moment(), read(0)});
  give_versions();
  // Versions exist but DEFAULT is still at the base, so an edit by SQL goes into the table
  // directly and has to reach the history as before.
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1 WHERE n = 3"), 0);  // there is no state yet
  past.push_back({moment(), read(0)});
  for (int step = 0; step < 60 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const std::set<int64_t> all = states();
    int64_t state = *std::next(all.begin(), below(all.size()));
    // In two of three steps a new state with one to four edits is made below a random one.
    // Otherwise DEFAULT goes to a state that exists already, which may mean going back.
    if (below(3)) {
      state = edit(state);
      const Rows rows = read(state);
      for (int i = below(4); i >= 0; --i) {
        const Parcel parcel{below(100), static_cast<double>(below(100))};
        // An id of 0 stands for a state without rows, where an insertion is the only edit
        // possible.
        const int32_t id = rows.empty() ? 0 : std::next(rows.begin(), below(rows.size()))->first;
        if (!id || below(3) == 0)
          EXPECT_GT(insert(state, parcel), 0);
        else if (below(3) == 0)
          remove(state, id);
        else
          update(state, id, parcel);
      }
      EXPECT_EQ(GX_state_close64(handle_, state), 0);
    }
    // DEFAULT is moved by SQL, past the function that writes the history. Nothing is noted in
    // past, and the history has to catch up with the next move that goes through the function.
    if (below(6) == 0) {
      ASSERT_EQ(run(("UPDATE kob_versions SET state_id = " + std::to_string(state) +
                     " WHERE version_id = 1")
                        .c_str()),
                0);
      if (below(2)) ASSERT_EQ(GX_state_compress_tree(handle_), 0);
      continue;
    }
    // The version must be read anew for each move, because the change is refused with
    // GXE_VERSION_HAS_MOVED if it doesn't fit where DEFAULT is now.
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    const bool is_undone = below(5) == 0;
    if (is_undone) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    int32_t status = GX_version_change_state64(handle_, version_, state);
    if (status == GXE_VERSION_HAS_MOVED) {  // it goes there by way of the base
      // After the detour by state 0 the version is read once more, since it has just moved itself.
      // The detour is no moment of its own in past.
      ASSERT_EQ(GX_version_change_state64(handle_, version_, 0), 0);
      ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
      status = GX_version_change_state64(handle_, version_, state);
    }
    ASSERT_EQ(status, 0);
    // A move that is undone must leave no trace. Nothing is noted, and the final comparison would
    // find entries left over from it.
    if (is_undone) {
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
      continue;
    }
    past.push_back({moment(), read(state)});
    // Tidying can remove states that past moments were taken from, so the history must stand on
    // its own and can't lean on them.
    if (below(4) == 0) ASSERT_EQ(GX_state_compress_tree(handle_), 0);
    EXPECT_EQ(read_at(moment()), past.back().second);
  }
  for (const auto& [at, rows] : past) {
    EXPECT_EQ(read_at(at), rows);
    Rows inside = rows;
    std::erase_if(inside, [](const auto& row) { return row.second.x < 50; });
    EXPECT_EQ(read_at(at, 50), inside);
  }
  // It can begin with versions, too, and goes on without them.
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  const Rows present = read(version_->state_id);
  ASSERT_EQ(GX_archive_delete(handle_, "parcels", 0), 0);
  begin_archive("parcels_past_2");
  EXPECT_EQ(read_at(moment()), present);
  // A version beside DEFAULT, with a row of its own at x = 55. The history follows DEFAULT alone,
  // so the present it shows must not change.
  const int64_t other = edit(0);
  insert(other, {5, 55});
  EXPECT_EQ(GX_state_close64(handle_, other), 0);
  make_version("other", other);
  EXPECT_EQ(read_at(moment()), present);
  const Rows rows = read(other);
  const double before = moment();
  // The table now has what "other" shows, and this counts as one more change: the new moment has
  // the new rows, the one before still the old.
  ASSERT_EQ(GX_registration_make_single_version(handle_, "other", "parcels"), 0);
  EXPECT_EQ(read(0), rows);
  EXPECT_EQ(read_at(moment()), rows);
  EXPECT_EQ(read_at(before), present);
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1"), 0);
  EXPECT_EQ(read_at(moment()), read(0));
}

// "Nobody changes the past": a trigger of the user's that would let the history end where it is.
TEST_F(Archives, DefaultMovesNowhereWithoutItsHistory) {
  give_versions();
  const int64_t state = edit(0);
  EXPECT_EQ(update(state, 1, {7, 70}), 0);
  ASSERT_EQ(GX_state_close64(handle_, state), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  // A move ends old entries by UPDATE and writes new ones by INSERT. Either can be swallowed for
  // row 1, and both times the move must fail, name the trigger's table and leave history and
  // version as they were.
  for (const char* event : {"INSERT", "UPDATE"}) {
    SCOPED_TRACE(event);
    leave_out(event, "parcels_past", *event == 'I' ? "NEW.id = 1" : "OLD.id = 1");
    EXPECT_EQ(GX_version_change_state64(handle_, version_, state), GXE_NOT_ON_ARCHIVING_TABLE);
    EXPECT_NE(last_error().find("parcels_past has a trigger"), std::string::npos) << last_error();
    EXPECT_EQ(read_at(moment()), rows_);
    leave_in("parcels_past");
  }
  // The version read at the start still fits, since the refused moves left DEFAULT in place.
  // Without the triggers the very same call succeeds.
  EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  EXPECT_EQ(read_at(moment()), read(state));
}

// A trigger may change the row that has just come or changed, or delete it again.
TEST_F(Archives, HaveWhatTriggersMakeOfTheirRows) {
  const std::string stamp =
      "UPDATE parcels SET n = n + 100, place = (SELECT place FROM parcels WHERE id = 5) WHERE id = "
      "NEW.id";
  const auto expect_the_present = [&](size_t in_the_east) {
    const Rows rows = read(0);
    EXPECT_EQ(read_at(moment()), rows);
    EXPECT_EQ(read(0, 45).size(), in_the_east);
  };
  ASSERT_EQ(after("INSERT", stamp), 0);
  // The row goes in as n = 6 at x = 1, and the trigger makes it 106 at the place of row 5, which
  // is x = 50. With row 5 itself that gives two rows at 45 or beyond.
  const int32_t id = insert(0, {6, 1});
  EXPECT_EQ(read(0)[id], (Parcel{106, 50}));
  expect_the_present(2);
  // Insertion and stamp belong to one moment, so there must be one entry with the final value and
  // none for the 6 in between.
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past WHERE n IN (6, 106)"), 1);
  // Rows of a buffered load go through the trigger, too. All 200 end at x = 50, and 2 become 202.
  EXPECT_EQ(load(200), 0);
  expect_the_present(202);
  drop_trigger();

  // Also when the table has changed since, and SQLite's triggers were made anew.
  ASSERT_EQ(after("UPDATE", stamp), 0);
  EXPECT_EQ(run("ALTER TABLE parcels ADD COLUMN height int32"), 0);
  // Row 1 comes from x = 10 and is moved to 50 by the trigger, which makes 203.
  EXPECT_EQ(update(0, 1, {7, 1}), 0);
  EXPECT_EQ(read(0)[1], (Parcel{107, 50}));
  expect_the_present(203);
  drop_trigger();

  // The row is gone again before the statement ends, though insert() still returns its id. Neither
  // table nor history may have it, so the count stays at 203.
  ASSERT_EQ(after("INSERT", "DELETE FROM parcels WHERE id = NEW.id"), 0);
  EXPECT_GT(insert(0, {8, 60}), 0);
  expect_the_present(203);
  drop_trigger();
  if (!kob::test::TestStore::is_sqlite()) return;

  // RAISE(IGNORE) gives up the rest of the trigger and the triggers that would come after it, but
  // keeps the row. The history must have heard of the row by then, and the count goes up to 204.
  ASSERT_EQ(after("INSERT", "SELECT RAISE(IGNORE)"), 0);
  EXPECT_GT(insert(0, {9, 60}), 0);
  expect_the_present(204);
  drop_trigger();
}

// Another program makes a trigger, and earlier releases have let it run first.
TEST_F(Archives, HearOfRowsThatTriggersHaveChanged) {
  KOB_ONLY_SQLITE("the order of its triggers");
  by_another_program("CREATE TABLE seen (id int32)");
  const std::string stamp = "UPDATE parcels SET n = n + 100 WHERE id = NEW.id; END",
                    on_parcels = "CREATE TRIGGER stamped AFTER INSERT ON Parcels ";
  // Three triggers that stand in the way in different manners: one changes the new row itself, one
  // can break off the triggers after it, and one changes the row by way of another table and its
  // trigger.
  for (const std::string& made :
       {on_parcels + "BEGIN " + stamp,
        on_parcels + "WHEN NEW.n = 7 BEGIN SELECT RAISE(IGNORE); END",
        on_parcels +
            "BEGIN INSERT INTO seen VALUES (NEW.id); END; CREATE TRIGGER seeing AFTER "
            "INSERT ON seen BEGIN " +
            stamp}) {
    SCOPED_TRACE(made);
    const Rows rows = read(0);
    // The other program also empties kob_index_1 and sets n to 0 in all of the history. The reads
    // below must show the right rows again, so what the triggers may have spoilt has to be written
    // anew.
    by_another_program(made + "; DELETE FROM kob_index_1; UPDATE parcels_past SET n = 0");
    EXPECT_EQ(read(0, 0), rows);
    EXPECT_EQ(read_at(moment()), rows);
    EXPECT_GT(insert(0, {6, 60}), 0);
    EXPECT_EQ(read_at(moment()), read(0));
    EXPECT_EQ(check_indexes(false), 0);
    by_another_program("DROP TRIGGER stamped");
  }
}

// Whoever comes while another program writes for long can't mend that, nor a view of an earlier
// release, and hardly waits.
TEST_F(Archives, AreReadWhileTriggersAreLate) {
  KOB_ONLY_SQLITE("the order of its triggers");
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  // BEGIN IMMEDIATE takes the right to write and keeps it, so the new connection below finds a
  // late trigger and an old view and can replace neither. Trigger and view are committed before
  // that and can be seen by all.
  ASSERT_EQ(sqlite3_exec(other,
                         "CREATE TABLE seen (id int32); CREATE TRIGGER stamped AFTER INSERT ON "
                         "parcels BEGIN INSERT INTO seen VALUES (NEW.id); END; CREATE VIEW present "
                         "AS /* kob_v1 */ SELECT id FROM main.\"parcels\"; BEGIN IMMEDIATE",
                         nullptr, nullptr, nullptr),
            SQLITE_OK);
  const auto start = std::chrono::steady_clock::now();
  GX_connection_free(new_connection());
  EXPECT_EQ(read(0), rows_);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
  // Closing ends the open transaction of the other program by rolling it back.
  sqlite3_close(other);
}

// Who begins a transaction waits for another program, and follows what that does to the table.
TEST_F(Archives, TakeEditsAfterOthersHaveAddedAColumn) {
  KOB_ONLY_SQLITE("in PostgreSQL nobody waits for the right to write");
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  const auto do_there = [&](const char* sql) {
    EXPECT_EQ(sqlite3_exec(other, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sql;
  };
  // The column is added but not committed, so the connection of the test can't know of it until
  // the wait is over.
  do_there("BEGIN IMMEDIATE; ALTER TABLE parcels ADD COLUMN height int");
  // The thread must run before the transaction is started, since that call waits for the commit
  // made here. It is joined before the connection it uses is closed.
  std::thread end([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    do_there("COMMIT");
  });
  EXPECT_EQ(GX_connection_start_transaction(handle_), 0);
  end.join();
  sqlite3_close(other);
  // The load comes after the other program's commit and has to work with the table as it is now,
  // with one column more than the test's connection last saw.
  EXPECT_EQ(load(1000), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(read_at(moment()), read(0));
}

// What the history has from before stays there, under another name.
TEST_F(Archives, GoOnWhateverNamesOthersGiveToColumns) {
  KOB_ONLY_SQLITE("see postgresql_archives_test");
  ASSERT_EQ(run("CREATE TABLE roads (n integer)"), 0);
  // Leaves a text column "owner" in the history that the table no longer has. Every name clash
  // below comes from it or from the history's own date columns.
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN owner varchar(20)"), 0);
  ASSERT_EQ(run("UPDATE parcels SET owner = 'me'"), 0);
  ASSERT_EQ(run("ALTER TABLE parcels DROP COLUMN owner"), 0);
  // Through this library the clash is refused with a message. The other program below asks nobody,
  // and there the history has to give way.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "ALTER TABLE parcels ADD COLUMN owner integer"), 0);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_NOT_ON_ARCHIVING_TABLE);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
  EXPECT_STREQ(error.err_msg1, "the history has another column \"owner\", from before");
  const double then = moment();
  const Rows before = read(0);
  int32_t value = 0;
  for (const auto& [change, column] : {std::pair{"ADD COLUMN owner integer", "owner"},
                                       {"RENAME COLUMN owner TO since", "since"},
                                       {"ADD COLUMN owner real", "owner"}}) {
    SCOPED_TRACE(change);
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    const std::string sql = std::string("ALTER TABLE parcels ") + change;
    EXPECT_EQ(sqlite3_exec(other, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(other);
    // The rounds look for owner = 1, since = 2 and owner = 3. In the second the table's column has
    // taken the name of a date column of the history.
    const std::string is_new = std::string(column) + " = " + std::to_string(++value);
    EXPECT_EQ(run(("UPDATE parcels SET " + is_new).c_str()), 0) << last_error();
    // An entry that is still valid has an end far in the future, so the condition on until picks
    // the five present rows.
    EXPECT_EQ(
        ask(("SELECT count(*) FROM parcels_past WHERE until > '9000-01-01' AND " + is_new).c_str()),
        5);
    EXPECT_EQ(read_at(then), before);
    // Other tables can still be changed.
    EXPECT_EQ(run(("ALTER TABLE roads ADD COLUMN m" + std::to_string(value)).c_str()), 0);
  }
  // The old texts have kept their own column under a new name, one entry for each row.
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past WHERE owner_7 = 'me'"), 5);
}

// The history gets them with the next change of DEFAULT, which no trigger writes.
TEST_F(Archives, DefaultMovesWhateverColumnsOtherProgramsAdd) {
  give_versions();
  int64_t state = 0;
  // Edits a child of the state where DEFAULT is, closes it and moves DEFAULT there. The state is
  // kept outside so that the test can read it afterwards.
  const auto hand_over = [&](int32_t row, const Parcel& parcel) {
    ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    state = edit(version_->state_id);
    EXPECT_EQ(update(state, row, parcel), 0);
    ASSERT_EQ(GX_state_close64(handle_, state), 0);
    EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0) << last_error();
  };
  hand_over(1, {7, 70});
  const Rows before = read(state);
  const double then = moment();
  for (const char* change : {"ADD COLUMN height int DEFAULT 3", "RENAME COLUMN height TO depth"}) {
    SCOPED_TRACE(change);
    const std::string sql = std::string("ALTER TABLE parcels ") + change;
    if (kob::test::TestStore::is_sqlite()) {
      sqlite3* other = nullptr;
      ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
      EXPECT_EQ(sqlite3_exec(other, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
      sqlite3_close(other);
    } else {
      store_.psql(sql);
    }
    // The first letter of the change serves as n, 65 for ADD and 82 for RENAME, so each round
    // really changes row 2.
    hand_over(2, {*change, 20});
    EXPECT_EQ(read_at(moment()), read(state));
    EXPECT_EQ(read_at(then), before);
  }
  // None of the five present entries was given a value for the column, so 3 can come from its
  // default alone.
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past WHERE depth = 3 AND until > '9000-01-01'"), 5);
}

// The history gets it at once, with the rights of its owner. They have none to change it, also
// where earlier releases have given them some.
TEST_F(Archives, HaveWhatOthersPublishWhateverTheColumnsAre) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "a file has no users";
  give_versions();
  const std::string owner = store_.database() + "_owner", editor = store_.database() + "_editor";
  // The editor gets full rights on the history here, as an earlier release might have left them.
  // The end of each round checks that they are gone except for reading.
  store_.psql("CREATE ROLE " + owner + " LOGIN; CREATE ROLE " + editor +
              " LOGIN; GRANT CREATE ON SCHEMA public TO " + owner +
              "; GRANT SELECT, UPDATE ON parcels TO " + editor + "; GRANT ALL ON parcels_past TO " +
              editor);
  store_.psql("ALTER TABLE parcels ALTER n TYPE integer");  // its domain might run functions
  int32_t n = 10;
  // The first round leaves everything with the role that made it, the second gives tables, view
  // and functions to an ordinary role. Publishing must work without the rights of a superuser
  // behind it.
  for (const bool is_of_superuser : {true, false}) {
    if (!is_of_superuser) {
      for (const char* thing :
           {"TABLE parcels", "TABLE parcels_past", "TABLE kob_v1", "TABLE kob_changed_1",
            "FUNCTION kob_archive_1()", "FUNCTION kob_write_1()"})
        store_.psql(std::string("ALTER ") + thing + " OWNER TO " + owner);
    }
    GX_connection_free(new_connection(is_of_superuser ? "" : owner));
    GX_CONNECTION* const other = new_connection(editor);
    // SELECT 1 changes nothing and shows that publishing works at all. The last change drops both
    // added columns, so the second round starts from the same table.
    for (const std::string& change :
         {std::string("SELECT 1"),
          std::string("ALTER TABLE parcels ADD COLUMN height int NOT NULL DEFAULT 3"),
          std::string("ALTER TABLE parcels RENAME COLUMN height TO depth"),
          std::string("ALTER TABLE parcels ADD COLUMN seen date DEFAULT now()"),
          std::string("ALTER TABLE parcels ALTER COLUMN depth TYPE bigint"),
          std::string("ALTER TABLE parcels DROP COLUMN depth, DROP COLUMN seen")}) {
      SCOPED_TRACE(change);
      EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
      // The edit is made and closed before the columns change, and DEFAULT is moved afterwards by
      // the editor's connection. What is published thus comes from a state older than the columns.
      const int64_t state = edit(version_->state_id);
      EXPECT_EQ(update(state, rows_.begin()->first, {++n, 70}), 0);
      EXPECT_EQ(GX_state_close64(handle_, state), 0);
      store_.psql(change);
      const Rows before = read_at(moment());
      const double then = moment();
      EXPECT_EQ(GX_version_change_state64(other, version_, state), 0);
      EXPECT_GT(moment(), then);
      EXPECT_EQ(read_at(moment()), read(state));
      EXPECT_EQ(read_at(then), before);
    }
    // Given several privileges, has_table_privilege is true if the role has one of them, so "f"
    // means that it has none of the four.
    EXPECT_EQ(store_.psql("SELECT has_table_privilege('" + editor +
                          "', 'parcels_past', 'SELECT'), has_table_privilege('" + editor +
                          "', 'parcels_past', 'INSERT, UPDATE, DELETE, TRUNCATE')"),
              "t|f");
    GX_connection_free(other);
  }
  // The objects go back to the current user before DROP OWNED, which would otherwise drop the
  // tables themselves. The roles can go once nothing depends on them.
  store_.psql("REASSIGN OWNED BY " + owner + " TO CURRENT_USER; DROP OWNED BY " + owner + ", " +
              editor + "; DROP ROLE " + owner + ", " + editor);
}

// A table that is written anew forgets what a new column gave its rows, and some rows are in no
// table but in versions alone.
TEST_F(Archives, HaveNewColumnsOfRowsThatOnlyVersionsHave) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "SQLite writes no table anew";
  give_versions();
  const auto publish = [&](int32_t n) {
    EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
    const int64_t state = edit(version_->state_id);
    EXPECT_GT(insert(state, {n, 70}), 0);
    EXPECT_EQ(GX_state_close64(handle_, state), 0);
    EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0) << last_error();
    return state;
  };
  const int64_t state = publish(7);
  // The row published before is in a version and not yet in the table itself, so the table's own
  // rows can't tell what it should have in the new columns. The defaults include a quote and an
  // expression, 2 + 2, that has to be worked out.
  store_.psql(
      "ALTER TABLE parcels ADD height int NOT NULL DEFAULT 3, ADD name varchar(9) DEFAULT 'it''s', "
      "ADD depth int DEFAULT 2 + 2");
  store_.psql("VACUUM FULL parcels");
  Person clerk = new_clerk();
  change_places(clerk);
  // where_ restricts the reads until it is set back. All six rows, the five old ones and the
  // published one, must have the defaults, also for a clerk who can't change the history.
  where_ = "height = 3 AND name = 'it''s'";
  EXPECT_EQ(read(state).size(), 6u);
  EXPECT_EQ(read_at(moment()).size(), 6u);
  where_ = nullptr;
  change_places(clerk);
  publish(8);
  // The second publication brings a seventh entry. Both counts being 7 means that no entry is
  // without the defaults.
  EXPECT_EQ(
      store_.psql("SELECT count(*) FILTER (WHERE height = 3 AND name = 'it''s' AND depth = 4), "
                  "count(*) FROM parcels_past"),
      "7|7");
  dismiss(clerk);
}

// The history has the former types until somebody changes a row, or the owner reads it.
TEST_F(Archives, AreReadWhateverTypesOthersHaveGivenToColumns) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "SQLite changes no types";
  store_.psql("ALTER TABLE parcels ADD kind int");
  ASSERT_GT(insert(0, {7, 70}), 0);
  const double then = moment();
  const Rows before = read_at(then);
  Person clerk = new_clerk();
  // The integer becomes a date and the points get a height. The history still has the former
  // types, and a clerk without rights on it must read the same rows as before.
  for (const char* change : {"kind TYPE date USING date '2020-01-01' + kind",
                             "place TYPE geometry(PointZ, 25832) USING "
                             "ST_Force3D(ST_SetSRID(place, 25832))"}) {
    SCOPED_TRACE(change);
    store_.psql(std::string("ALTER TABLE parcels ALTER ") + change);
    change_places(clerk);
    EXPECT_EQ(read_at(then), before);
    change_places(clerk);
  }
  // Now the owner reads, who may bring the types of the history up to date. The rows must be the
  // same after that.
  EXPECT_EQ(read_at(then), before);
  dismiss(clerk);
}

// The history gets new columns when all else is done, so that nobody waits for the end of a long
// transaction to see what was there before it.
TEST_F(Archives, AreReadWhileSomebodyPublishesInATransaction) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "whoever writes is alone";
  give_versions();
  Person clerk = new_clerk();
  int32_t n = 10;
  // Each change is published twice, first undone and then kept. The column changes themselves are
  // committed apart from that, and each round ends by dropping the column, so the next can add it
  // again.
  for (const bool is_kept : {false, true})
    for (const char* change : {"ADD height int DEFAULT 3", "RENAME height TO depth",
                               "ALTER depth TYPE bigint", "DROP depth"}) {
      SCOPED_TRACE(testing::Message() << change << ", " << is_kept);
      const double then = moment();
      const Rows before = read_at(then);
      store_.psql(std::string("ALTER TABLE parcels ") + change);
      GX_connection_free(new_connection());  // gives edits their columns
      // The clerk's transaction is left open while the test's own connection comes back to read,
      // so two connections are at work at once.
      change_places(clerk);
      ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
      const int64_t state = edit(version_->state_id);
      EXPECT_EQ(update(state, rows_.begin()->first, {++n, 70}), 0);
      EXPECT_EQ(GX_state_close64(handle_, state), 0);
      EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0) << last_error();
      change_places(clerk);
      const auto begin = std::chrono::steady_clock::now();
      EXPECT_EQ(read_at(moment()), before);
      // Who has to wait does so for 10.
      EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8));
      // The places have been changed back, so clerk.handle is again the connection with the open
      // transaction.
      EXPECT_EQ(is_kept ? GX_connection_commit_transaction(clerk.handle)
                        : GX_connection_rollback_transaction(clerk.handle),
                0);
      EXPECT_EQ(read_at(then), before);
      // After a rollback the last moment must be the old one, and after a commit a later one. The
      // state made by the clerk can be read only if it was kept.
      EXPECT_EQ(moment() > then, is_kept);
      EXPECT_EQ(read_at(moment()), is_kept ? read(state) : before);
    }
  // Nothing is committed without its history.
  const Rows before = read_at(moment());
  store_.psql("ALTER TABLE parcels ADD height int");
  leave_out("INSERT", "parcels_past", "true");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  const int64_t state = edit(version_->state_id);
  EXPECT_EQ(update(state, rows_.begin()->first, {++n, 70}), 0);
  EXPECT_EQ(GX_state_close64(handle_, state), 0);
  // The move itself succeeds although the trigger swallows each entry, because with a new column
  // the history is written at the commit. That is where the error has to come, and the rollback
  // then leaves DEFAULT where it was.
  EXPECT_EQ(GX_version_change_state64(handle_, version_, state), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_NOT_ON_ARCHIVING_TABLE);
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
  leave_in("parcels_past");
  EXPECT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  EXPECT_EQ(read(version_->state_id), before);
  dismiss(clerk);
}

// Two people edit and merge. Who asks for the history gets the moment from which on it has all.
TEST_F(Archives, TellWhenEditsOfStatesAreInThem) {
  give_versions();
  const int32_t a = rows_.begin()->first, b = rows_.rbegin()->first;
  // Both states branch off the base and each changes another row, so the merge has no conflict.
  const int64_t mine = edit(0), theirs = edit(0);
  ASSERT_EQ(update(mine, a, {71, 71}), 0);
  ASSERT_EQ(update(theirs, b, {72, 72}), 0);
  ASSERT_EQ(GX_state_close64(handle_, mine), 0);
  ASSERT_EQ(GX_state_close64(handle_, theirs), 0);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, theirs), 0);
  ASSERT_EQ(GX_state_merge64(handle_, theirs, mine, state_), 0);
  const int64_t merged = state_->state_id;
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  ASSERT_EQ(GX_version_change_state64(handle_, version_, merged), 0);
  const int32_t entries = ask("SELECT count(*) FROM parcels_past");
  // Five entries from the beginning, one for the edit published first and one for that which came
  // by the merge. The first isn't written a second time.
  EXPECT_EQ(entries, 7);
  const double last = moment();
  GX_TM time{};
  // Asking twice must neither write entries nor make a new moment, since all of this state is in
  // the history already.
  for (int i = 0; i < 2; ++i) ASSERT_EQ(GX_state_archive_tables64(handle_, 0, merged, &time), 0);
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past"), entries);
  EXPECT_EQ(moment(), last);
  EXPECT_EQ(GX_state_archive_tables64(handle_, 0, merged + 100, &time), GXE_STATE_NOT_FOUND);
  // The library tells local time in its own structure, so the fields are copied over one by one,
  // and -1 leaves it to mktime to find out whether summer time was in force.
  std::tm local{};
  local.tm_sec = time.tm_sec;
  local.tm_min = time.tm_min;
  local.tm_hour = time.tm_hour;
  local.tm_mday = time.tm_mday;
  local.tm_mon = time.tm_mon;
  local.tm_year = time.tm_year;
  local.tm_isdst = -1;
  constexpr double kUnixToOle = 25569, kSecondsPerDay = 86400;
  const double told = kUnixToOle + static_cast<double>(std::mktime(&local)) / kSecondsPerDay;
  // The answer has whole seconds, so it has to be rounded up: with a last change at 12:00:00.4 the
  // answer 12:00:00 would leave that change out. Less than two seconds later is near enough.
  EXPECT_GE(told, last);
  EXPECT_LT(told, last + 2 / kSecondsPerDay);
  // Whatever is edited in the state where DEFAULT is everybody has seen.
  const int64_t open = edit(merged);
  ASSERT_EQ(GX_version_get_info(handle_, "DEFAULT", version_), 0);
  // DEFAULT stands on a state that is still open, so the deletion made there afterwards involves
  // no move. The history must have it all the same once the state is closed.
  ASSERT_EQ(GX_version_change_state64(handle_, version_, open), 0);
  ASSERT_EQ(remove(open, a), 0);
  ASSERT_EQ(GX_state_close64(handle_, open), 0);
  EXPECT_EQ(read_at(moment()), read(open));
  EXPECT_EQ(read_at(last), read(merged));
}

// --- The last edit ---

TEST_F(Archives, TellWhenAndWhereATableWasChanged) {
  double last = 0;
  GX_ENVELOPE* place = nullptr;
  GX_ZM_RANGE* range = nullptr;
  const auto changed_since = [&](double since) {
    // The extent comes as a null pointer when nothing has changed, which is told here as a pair of
    // zeros. The caller frees it, and the range stays null for these points.
    EXPECT_EQ(GX_table_get_last_edit_time_extent(handle_, u"parcels", since, &last, &place, &range),
              0);
    EXPECT_EQ(range, nullptr);
    const std::pair<double, double> sides =
        place ? std::pair(place->minx, place->maxx) : std::pair(0.0, 0.0);
    GX_free_simple_array(place);
    return sides;
  };
  const double begin = moment();
  EXPECT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels", &last), 0);
  EXPECT_DOUBLE_EQ(last, begin);
  const auto [id, parcel] = *rows_.begin();
  ASSERT_EQ(update(0, id, {1, 35}), 0);  // from 10
  const double moved = moment();
  // The row went from x = 10 to 35, and the extent must cover both, as a map has to be drawn anew
  // in either place.
  EXPECT_EQ(changed_since(begin), (std::pair{10.0, 35.0}));
  EXPECT_DOUBLE_EQ(last, moved);
  EXPECT_EQ(changed_since(moved), (std::pair{0.0, 0.0}));
  ASSERT_EQ(run("DELETE FROM parcels WHERE n = 5"), 0);
  // A deleted row counts with the place where it last stood, which for n = 5 is x = 50.
  EXPECT_EQ(changed_since(moved), (std::pair{50.0, 50.0}));
  EXPECT_DOUBLE_EQ(last, moment());
  EXPECT_EQ(GX_table_get_last_edit_moment(handle_, u"parcels_past", &last), GXE_DBMS_UNSUPPORTED);
}

TEST_F(Archives, CanBeEmptiedAtAMoment) {
  // All three are refused: about 86 seconds before the last change, the time of the last change
  // itself, and a day ahead.
  const double begin = moment(), too_early = begin - 1e-3, to_come = begin + 1;
  for (const double& at : {too_early, begin, to_come})
    EXPECT_EQ(GX_table_nva_truncate(handle_, u"parcels", &at), GXE_INVALID_DATE);
  EXPECT_EQ(read(0), rows_);
  const double then = begin + 1e-8;  // a millisecond later
  ASSERT_EQ(GX_table_nva_truncate(handle_, u"parcels", &then), 0);
  EXPECT_TRUE(read(0).empty());
  // The emptying must bear the wanted time to within about 86 microseconds, and not the time at
  // which the call was made.
  EXPECT_NEAR(moment(), then, 1e-9);
  EXPECT_EQ(read_at(begin), rows_);
  EXPECT_TRUE(read_at(moment()).empty());
  const Rows again = {{insert(0, {8, 80}), {8, 80}}};
  const double last = moment();
  EXPECT_EQ(read_at(last, 50), again);
  // The ordinary way to empty the table must keep its history, too: the row put in above is still
  // there at its moment.
  ASSERT_EQ(GX_table_truncate(handle_, "parcels"), 0);
  EXPECT_EQ(read_at(last), again);
  EXPECT_TRUE(read_at(moment()).empty());
  EXPECT_EQ(GX_table_nva_truncate(handle_, u"parcels_past", nullptr), GXE_DBMS_UNSUPPORTED);
}

// The time is for the next change. One that is undone was none.
TEST_F(Archives, GiveTheWantedMomentToTheChangeThatStays) {
  constexpr double kOleToJulian = 2415018.5, kSecond = 1 / 86400.0;
  // The wanted time is 20 milliseconds after the last change, and the pause of 100 lets it pass.
  // It is then later than the last change and yet not in the future, as a given time must be.
  const double last = moment(), wanted = last + 0.02 * kSecond;
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  ASSERT_EQ(GX_stream_set_archive_time(stream_, u"parcels", wanted + kOleToJulian), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("UPDATE parcels SET n = n + 1"), 0);
  // The undone change must not use up the wanted time, which is still meant for the next one.
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  ASSERT_EQ(run("UPDATE parcels SET n = n + 2"), 0);
  EXPECT_EQ(read_at(last), rows_);
  // This is 30 milliseconds after the last change. Had the second UPDATE taken its time from the
  // clock, at least 100 milliseconds after it, the old rows would still show here.
  EXPECT_EQ(read_at(wanted + 0.01 * kSecond), read(0));
}

// A commit that a foreign key refuses leaves a transaction of SQLite open. What is mended in it is
// still one change with what was done before.
TEST_F(Archives, KeepOneMomentWhenACommitIsTriedAgain) {
  if (!kob::test::TestStore::is_sqlite()) GTEST_SKIP();
  // SQLite ignores this setting inside a transaction, so it comes first. The key is deferred, and
  // a wrong reference is therefore noticed no sooner than at the commit.
  ASSERT_EQ(run("PRAGMA foreign_keys = ON"), 0);
  ASSERT_EQ(run("CREATE TABLE note (parcel integer REFERENCES parcels (id) DEFERRABLE INITIALLY "
                "DEFERRED)"),
            0);
  const int32_t entries = ask("SELECT count(*) FROM parcels_past");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("INSERT INTO parcels (n) VALUES (77)"), 0);
  // No parcel has the id 4711, so the commit below fails and leaves the transaction open for
  // another try.
  ASSERT_EQ(run("INSERT INTO note VALUES (4711)"), 0);
  EXPECT_NE(GX_connection_commit_transaction(handle_), 0);
  ASSERT_EQ(run("DELETE FROM note"), 0);
  ASSERT_EQ(run("DELETE FROM parcels WHERE n = 77"), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  // The row with 77 came before the failed commit and went after it. As both belong to one moment
  // it was never there for anybody, and the history must not have grown.
  EXPECT_EQ(ask("SELECT count(*) FROM parcels_past"), entries);
}

}  // namespace
