// Sessions for which memory ends: at any of their allocations, once or for good. Every call gives a
// public status, no exception leaves one, the process goes on, and the store has what was
// committed. KOB_ALLOCATIONS says how many sessions are tried, some 40 if it is not set; with 0
// each allocation in both ways.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "tests/support/failing_memory.h"
#include "tests/support/long_session.h"
#include "tests/support/parcels.h"
#include "tests/support/raster_table.h"
#include "tests/support/temp_folder.h"

namespace {

namespace memory = kob::test::memory;

// Gives how many allocations there were.
long run_session(long failing, bool for_good) {
  SCOPED_TRACE((for_good ? "from allocation " : "allocation ") + std::to_string(failing));
  const kob::test::TempFolder folder;
  const std::string path = folder.file("city.db"), instance = "kob:sqlite:" + path;
  memory::allocations = 0;
  memory::fails_at = failing;
  memory::fails_for_good = for_good;
  const auto session = std::make_unique<kob::test::LongSession>(
      [](bool within) { memory::is_within_call = within; });
  session->run(instance.c_str(), nullptr);
  const long count = memory::allocations;
  session->check_store(path.c_str());
  if (!failing) EXPECT_EQ(session->failures(), "");
  return count;
}

TEST(Sessions, OutliveTheEndOfMemory) {
  memory::find_loader();
  GX_instance_set_failed_connection_cache_timeout(0);
  run_session(0, false);  // what is made once in a process
  const long count = run_session(0, false);
  ASSERT_GT(count, 1000);
  const char* set = getenv("KOB_ALLOCATIONS");
  const long wanted = set ? std::atol(set) : 41;
  const long step = wanted ? std::max(2 * count / wanted, 1L) | 1 : 1;
  std::map<pid_t, std::string> running;
  std::string failed;  // told at the end, or each later child would inherit the failure
  const auto end_one = [&] {
    int status = 0;
    const auto ended = running.find(wait(&status));
    if (status) failed += ended->second;
    running.erase(ended);
  };
  for (long place = 0; place < 2 * count; place += step) {
    if (running.size() == 3) end_one();
    const pid_t child = fork();
    if (!child) {
      run_session(1 + place / 2, place % 2);
      fflush(stdout);
      _exit(HasFailure());
    }
    running[child] = (place % 2 ? " from " : " only ") + std::to_string(1 + place / 2);
  }
  while (!running.empty()) end_one();
  EXPECT_EQ(failed, "");
}

// Gives the status at the end, and how many rows came before it.
std::pair<int32_t, int32_t> read_rows(const std::string& instance, const char* sql) {
  GX_CONNECTION* connection = nullptr;
  GX_STREAM* stream = nullptr;
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                                 &connection),
            0);
  EXPECT_EQ(GX_stream_create(connection, &stream), 0);
  memory::allocations = 0;
  memory::is_within_call = true;
  int32_t status = GX_stream_prepare_sql(stream, sql), num_rows = 0;
  if (!status) status = GX_stream_execute(stream);
  while (!status && !(status = GX_stream_fetch(stream))) ++num_rows;
  memory::is_within_call = false;
  GX_stream_free(stream);
  GX_connection_free(connection);
  return {status, num_rows};
}

// A row for which there was no memory must not be missing in silence.
TEST(Results, AreWholeOrEndWithAFailure) {
  memory::find_loader();
  const kob::test::TempFolder folder;
  const std::string instance = "kob:sqlite:" + folder.file("city.db");
  memory::fails_at = 0;
  memory::fails_for_good = false;
  read_rows(instance, "CREATE TABLE t (n integer, s varchar(20), b blob)");
  read_rows(instance, "INSERT INTO t VALUES (1, 'a', x'00'), (2, 'b', x'00'), (3, 'c', x'00')");
  for (const char* sql : {"SELECT n, s FROM t", "SELECT n, s, b FROM t"}) {
    int failures = 0;
    do {
      ++memory::fails_at;
      const auto [status, num_rows] = read_rows(instance, sql);
      failures += status != GXE_STREAM_FINISHED;
      if (status == GXE_STREAM_FINISHED)
        EXPECT_EQ(num_rows, 3) << sql << ", without allocation " << memory::fails_at;
    } while (memory::allocations >= memory::fails_at);
    EXPECT_GT(failures, 5);
    memory::fails_at = 0;
  }
}

// Without memory to compare its shape nobody knows whether a row passes a filter.
class Filters : public kob::test::Parcels {
 protected:
  void SetUp() override {
    memory::find_loader();
    memory::fails_at = 0;
    memory::fails_for_good = false;
    ASSERT_NO_FATAL_FAILURE(Parcels::SetUp());
    for (const double x : {0.5, 2., 3., 4., 20.}) ASSERT_GT(insert(0, {1, x}), 0);
    ASSERT_EQ(GX_shape_create(plane_, &triangle_), 0);
    ASSERT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 8 0, 8 8, 0 0))", triangle_), 0);
  }
  void TearDown() override {
    GX_shape_free(triangle_);
    Parcels::TearDown();
  }

  // Within the triangle. Gives the status at the end, and how many rows or which number came.
  // `fails_twice`: the statement is new to the database then.
  std::pair<int32_t, int32_t> read(const char* column, bool fails_twice) {
    const char* tables[] = {"parcels"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    GX_FILTER_32_A filter{};
    std::copy_n("parcels", 8, filter.table);
    std::copy_n("place", 6, filter.column);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.shape = triangle_;
    filter.method = SM_AI;
    filter.truth = 1;
    int32_t status, num_rows, number;
    const auto prepare = [&] {
      const int32_t failed = GX_stream_query(stream_, 1, &column, &construct);
      return failed ? failed : GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &filter);
    };
    for (const bool fails : {fails_twice, true}) {  // the statement serves again, the filter is new
      GX_stream_close(stream_, 1);
      if (prepare()) {  // without memory the server has ended, or lost its database
        Store::TearDown();
        Store::SetUp();
        EXPECT_EQ(prepare(), 0);
      }
      memory::allocations = status = num_rows = number = 0;
      memory::is_within_call = fails;
      status = GX_stream_execute(stream_);
      for (; !status && !(status = GX_stream_fetch(stream_)); ++num_rows)
        GX_stream_get_integer(stream_, 1, &number);
      memory::is_within_call = false;
    }
    GX_stream_close(stream_, 1);
    return {status, *column == 'c' ? number : num_rows};
  }

  GX_SHAPE* triangle_ = nullptr;
};

TEST_F(Filters, FindTheRightRowsOrFail) {
  const struct {
    const char* column;
    bool fails_twice, for_good = false;
  } cases[] = {
      {"n", false}, {"count(*)", false}, {"n", true}, {"count(*)", true}, {"n", true, true}};
  for (const auto& [column, fails_twice, for_good] : cases) {
    memory::fails_for_good = for_good;
    int failures = 0;
    do {
      memory::fails_at += for_good ? 7 : 1;  // the server ends, which takes longer
      const auto [status, found] = read(column, fails_twice);
      failures += status != GXE_STREAM_FINISHED;
      if (status == GXE_STREAM_FINISHED)
        EXPECT_EQ(found, 3) << column << ", without allocation " << memory::fails_at;
    } while (memory::allocations >= memory::fails_at);
    EXPECT_GT(failures, 5);
    memory::fails_at = 0;
  }
}

// A deletion whose clause could not be read would take all rows.
TEST(Requests, AreServedWholeOrNotAtAll) {
  memory::find_loader();
  const kob::test::TempFolder folder;
  const std::string instance = "kob:sqlite:" + folder.file("city.db");
  memory::fails_at = 0;
  memory::fails_for_good = false;
  read_rows(instance, "CREATE TABLE t (n integer)");
  read_rows(instance, "INSERT INTO t VALUES (1), (2), (3)");
  for (long failing = 1, count = 1; failing <= count; ++failing) {
    GX_CONNECTION* connection = nullptr;
    GX_STREAM* stream = nullptr;
    GX_ERROR_A error{};
    ASSERT_EQ(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                                   &connection),
              0);
    ASSERT_EQ(GX_stream_create(connection, &stream), 0);
    memory::allocations = 0;
    memory::fails_at = failing;
    memory::is_within_call = true;
    GX_stream_delete_from_table(stream, "t", "n = 1");
    memory::is_within_call = false;
    memory::fails_at = 0;
    count = memory::allocations;
    GX_stream_free(stream);
    GX_connection_free(connection);
    ASSERT_GE(read_rows(instance, "SELECT n FROM t").second, 2) << "allocation " << failing;
  }
}

// A transaction with a photo for which memory ends once, within its insert or its commit. What the
// program is told then lies in the store, and nothing else.
class Photos : public kob::test::RasterTable {
 protected:
  void SetUp() override {
    memory::find_loader();
    memory::fails_at = 0;
    memory::fails_for_good = false;
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    ASSERT_EQ(register_table(handle_, "photos", "id"), 0);
    picture_.paint(1);
    Store::TearDown();
  }
  void TearDown() override {}

  bool add(long failing, bool fails_in_commit) {
    Store::SetUp();
    EXPECT_EQ(GX_connection_start_transaction(handle_), 0);
    const kob::test::RasterPtr raster = kob::test::new_raster();
    kob::test::Source source(picture_);
    source.describe(raster.get());
    memory::allocations = 0;
    memory::fails_at = failing;
    memory::is_within_call = !fails_in_commit;
    int32_t status = write(raster.get());
    memory::is_within_call = fails_in_commit;
    if (!status) status = GX_connection_commit_transaction(handle_);
    memory::is_within_call = false;
    memory::fails_at = 0;
    if (status) GX_connection_rollback_transaction(handle_);
    Store::TearDown();
    return !status;
  }
  int count(const char* sql) {
    sqlite3* file = nullptr;
    sqlite3_stmt* row = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    EXPECT_EQ(sqlite3_prepare_v2(file, sql, -1, &row, nullptr), SQLITE_OK) << sql;
    EXPECT_EQ(sqlite3_step(row), SQLITE_ROW);
    const int found = sqlite3_column_int(row, 0);
    sqlite3_finalize(row);
    sqlite3_close(file);
    return found;
  }

  kob::test::Picture picture_{20, 20};
};

TEST_F(Photos, AreThereWhenTheirTransactionHasSucceeded) {
  if (!kob::test::TestStore::is_sqlite()) return;
  // Of the many with which tiles are packed, some will do.
  constexpr long kEach = 300, kStep = 7;
  int stored = 0;
  for (const bool in_commit : {true, false}) {
    long failing = 0;
    do {
      failing += failing < kEach ? 1 : kStep;
      SCOPED_TRACE((in_commit ? "commit, allocation " : "insert, allocation ") +
                   std::to_string(failing));
      stored += add(failing, in_commit);
      ASSERT_EQ(count("SELECT count(*) FROM photos"), stored);
      ASSERT_EQ(count("SELECT count(*) FROM photos p, kob_raster_bands b, kob_raster_tiles t WHERE "
                      "b.raster_id = p.image AND t.band_id = b.band_id"),
                stored);
    } while (memory::allocations >= failing);
    EXPECT_GT(failing, 10);
  }
}

// A large image, which threads help to read. All its tiles come, or the program is told of a
// failure.
TEST_F(Photos, AreReadWholeOrNot) {
  if (!kob::test::TestStore::is_sqlite()) return;
  Store::SetUp();
  kob::test::Picture large(1536, 1024);
  large.paint(1);
  ASSERT_EQ(write(kob::test::Source(large)), 0);
  GX_RASTILEINFO* made = nullptr;
  ASSERT_EQ(GX_rastileinfo_create(&made), 0);
  const std::unique_ptr<GX_RASTILEINFO, kob::test::Free> tile(made);
  int failures = 0;
  // The threads begin with one of these, now a little sooner and now later.
  for (long failing = 150; failing < 260; ++failing) {
    SCOPED_TRACE("allocation " + std::to_string(failing));
    fetch(1);
    memory::allocations = 0;
    memory::fails_at = failing;
    memory::is_within_call = true;
    int32_t status = GX_stream_query_raster_tile(stream_, nullptr), count = 0;
    while (!status && !(status = GX_stream_get_raster_tile(stream_, made))) ++count;
    memory::is_within_call = false;
    memory::fails_at = 0;
    if (status == GXE_STREAM_FINISHED) EXPECT_EQ(count, 24 * 16);
    failures += status != GXE_STREAM_FINISHED;
    if (status == GXE_NETWORK_IO) {
      Store::TearDown();
      Store::SetUp();
    }
  }
  EXPECT_GT(failures, 5);
  Store::TearDown();
}

// An export file for whose rows memory ends once. It has those that the program was told of.
TEST(Files, HaveNothingOfARowWithoutMemory) {
  memory::find_loader();
  const kob::test::TempFolder folder;
  const char* const names[] = {"n", "s"};
  GX_COLUMN_DEF_A columns[2]{};
  for (int i = 0; i < 2; ++i) std::strcpy(columns[i].column_name, names[i]);
  columns[0].kob_type = GX_INT32_TYPE;
  columns[1].kob_type = GX_NSTRING_TYPE;
  columns[1].size = 200;
  GX_CONNECTION* connection = nullptr;
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + folder.file("s.db")).c_str(), nullptr,
                                 nullptr, nullptr, &error, &connection),
            0);
  int failures = 0;
  long failing = 0, count = 0;
  do {
    ++failing;
    SCOPED_TRACE("allocation " + std::to_string(failing));
    GX_STREAM* stream = nullptr;
    GX_FILEINFO* file = nullptr;
    ASSERT_EQ(GX_stream_create(connection, &stream), 0);
    ASSERT_EQ(GX_fileinfo_create(&file), 0);
    GX_fileinfo_set_name(file, folder.file(std::to_string(failing)).c_str());
    GX_fileinfo_set_type(file, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT, "");
    ASSERT_EQ(GX_file_create(file, 2, columns), 0);
    ASSERT_EQ(GX_stream_insert_into_file(stream, file, 2, names), 0);
    std::vector<int32_t> stored, found;
    for (int32_t n = 1; n <= 3; ++n) {
      GX_stream_set_integer(stream, 1, &n);
      GX_stream_set_nstring(stream, 2, std::u16string(100 * n, u'x').substr(0, 200).c_str());
      memory::allocations = 0;
      memory::fails_at = n == 2 ? failing : 0;
      memory::is_within_call = true;
      const int32_t status = GX_stream_execute(stream);
      memory::is_within_call = false;
      memory::fails_at = 0;
      if (n == 2) count = memory::allocations;
      status ? void(++failures) : stored.push_back(n);
    }
    EXPECT_EQ(GX_file_close(file), 0);
    ASSERT_EQ(GX_file_open(file), 0);
    ASSERT_EQ(GX_stream_close(stream, 1), 0);
    ASSERT_EQ(GX_stream_query_from_file(stream, file, 2, names), 0);
    ASSERT_EQ(GX_stream_execute(stream), 0);
    int32_t status = 0;
    while (!(status = GX_stream_fetch(stream))) {
      int32_t n = 0;
      EXPECT_EQ(GX_stream_get_integer(stream, 1, &n), 0);
      found.push_back(n);
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(found, stored);
    GX_stream_free(stream);
    GX_fileinfo_free(file);
  } while (count >= failing);
  EXPECT_GT(failures, 0);
  GX_connection_free(connection);
}

// What is made of good shapes while memory ends once is right, or the program is told of it and has
// the shape that was there.
TEST(Shapes, AreRightOrNotMade) {
  memory::find_loader();
  memory::fails_for_good = false;
  using Shape = std::unique_ptr<GX_SHAPE, decltype(&GX_shape_free)>;
  const auto make = [](const char* text) {
    GX_SHAPE* shape = nullptr;
    EXPECT_EQ(GX_shape_create(nullptr, &shape), 0);
    if (text) EXPECT_EQ(GX_shape_generate_from_text(text, shape), 0);
    return Shape(shape, &GX_shape_free);
  };
  const auto text = [](const GX_SHAPE* shape) {
    int32_t size = 0;
    EXPECT_EQ(GX_shape_get_text_size(shape, &size), 0);
    std::string text(size + 1, '\0');
    EXPECT_EQ(GX_shape_as_text(shape, size + 1, text.data()), 0);
    return text;
  };
  const auto facts = [&](const Shape& shape) {
    std::string facts = text(shape.get()) + std::to_string(shape->coordref->xyunits);
    if (shape->cad) facts += ", CAD data " + std::to_string(shape->cad->data_size);
    if (const GX_ANNO* anno = shape->anno) {
      facts += ", annotation of level " + std::to_string(anno->level);
      if (anno->leader_line) facts += text(anno->leader_line);
      if (anno->placement)
        facts += text(anno->placement) + std::to_string(anno->placement->coordref->xyunits);
    }
    return facts;
  };
  constexpr const char* kYard = "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (2 2, 2 4, 4 4, 4 2, 2 2))";
  const Shape yard = make(kYard), house = make("POLYGON ((5 5, 12 5, 12 12, 5 12, 5 5))");
  // On coarser units its waist closes.
  using Coordref = std::unique_ptr<GX_COORDREF, decltype(&GX_coordref_free)>;
  const auto grid = [](double units) {
    GX_COORDREF* coordref = nullptr;
    EXPECT_EQ(GX_coordref_create(&coordref), 0);
    EXPECT_EQ(GX_coordref_set_xy(coordref, -1000, -1000, units), 0);
    return Coordref(coordref, &GX_coordref_free);
  };
  const Coordref fine = grid(1000), coarse = grid(1);
  GX_SHAPE* waisted = nullptr;
  ASSERT_EQ(GX_shape_create(fine.get(), &waisted), 0);
  const Shape bow(waisted, &GX_shape_free);
  ASSERT_EQ(
      GX_shape_generate_from_text(
          "POLYGON ((0 0, 20 0, 20 10, 10 0.2, 0 10, 0 0), (1 2, 1 4, 3 4, 3 2, 1 2))", waisted),
      0);
  const auto annotate = [&](const Shape& shape, int32_t level) {
    GX_ANNO* anno = nullptr;
    EXPECT_EQ(GX_anno_create(&anno), 0);
    EXPECT_EQ(GX_anno_set_level(anno, level), 0);
    EXPECT_EQ(GX_shape_set_anno(shape.get(), anno), 0);
    GX_anno_free(anno);
    const Shape line = make("LINESTRING Z (1 1 1, 5 5 2)");
    EXPECT_EQ(GX_shape_set_coordref(line.get(), shape->coordref), 0);
    EXPECT_EQ(GX_anno_set_placement(shape->anno, line.get()), 0);
    EXPECT_EQ(GX_anno_set_leader(shape->anno, line.get()), 0);
  };
  const Shape named = make(kYard);
  EXPECT_EQ(GX_shape_set_coordref(named.get(), fine.get()), 0);
  annotate(named, 1);
  const auto make_former = [&] {
    Shape former = make("POLYGON ZM ((1 1 5 6, 8 1 5 6, 8 8 5 6, 1 1 5 6))");
    EXPECT_EQ(GX_shape_set_coordref(former.get(), fine.get()), 0);
    annotate(former, 2);
    return former;
  };
  uint8_t plan[] = "from CAD";
  const GX_CAD cad{"CaD", sizeof plan, sizeof plan, plan};
  const Shape drawn = make("LINESTRING M (1 1 9, 3 3 4)");
  ASSERT_EQ(GX_shape_set_cad(drawn.get(), &cad), 0);
  annotate(drawn, 3);
  uint8_t* stored = nullptr;
  int32_t stored_size = 0;
  ASSERT_EQ(GX_shape_as_sqliteblob(drawn.get(), 0, 0, &stored, &stored_size), 0);
  const std::unique_ptr<uint8_t, decltype(&GX_sqliteblob_free)> blob(stored, &GX_sqliteblob_free);
  const Shape rest = make(nullptr);
  const std::function<int32_t(GX_SHAPE*)> operations[] = {
      [&](GX_SHAPE* made) { return GX_shape_duplicate(drawn.get(), made); },
      [&](GX_SHAPE* made) { return GX_shape_set_anno(made, named->anno); },
      [&](GX_SHAPE* made) { return GX_shape_set_cad(made, &cad); },
      [&](GX_SHAPE* made) { return GX_shape_set_coordref(made, coarse.get()); },
      [&](GX_SHAPE* made) { return GX_shape_generate_from_sqliteblob(stored, stored_size, made); },
      [&](GX_SHAPE* made) { return GX_shape_as_line(named.get(), made); },
      [&](GX_SHAPE* made) {
        int32_t count = 0;
        GX_SHAPE** common = nullptr;
        const int32_t status =
            GX_shape_overlay(yard.get(), house.get(), &count, made, &common, rest.get());
        GX_shape_free_array(count, common);
        return status;
      },
      [&](GX_SHAPE* made) {
        const GX_POINT center{50, 50};
        return GX_shape_generate_circle(&center, 20, 9, made);
      },
      [&](GX_SHAPE* made) {
        return GX_shape_change_coordref(waisted, coarse.get(), nullptr, made);
      },
      [&](GX_SHAPE* made) { return GX_shape_difference(yard.get(), house.get(), made); },
      [&](GX_SHAPE* made) { return GX_shape_build(yard.get(), 2, 0, 0, made); },
      [&](GX_SHAPE* made) { return GX_shape_generate_from_text(kYard, made); },
      [&](GX_SHAPE* made) {
        GX_POINT label{};
        const int32_t status = GX_shape_generate_label_point(yard.get(), &label);
        return status ? status : GX_shape_generate_point(1, &label, nullptr, nullptr, made);
      },
      [&](GX_SHAPE* made) {
        int32_t was_good = 0;
        return GX_shape_repair(made, &was_good);
      },
  };
  for (const auto& operation : operations) {
    const Shape right = make_former();
    ASSERT_EQ(operation(right.get()), 0);
    int failures = 0;
    do {
      ++memory::fails_at;
      SCOPED_TRACE(std::to_string(&operation - operations) + ", allocation " +
                   std::to_string(memory::fails_at));
      const Shape made = make_former();
      const std::string former = facts(made);
#ifdef __SANITIZE_ADDRESS__
      const __lsan::ScopedDisabler no_leaks;  // GEOS forgets much when memory ends
#endif
      memory::allocations = 0;
      memory::is_within_call = true;
      const int32_t status = operation(made.get());
      memory::is_within_call = false;
      failures += status != 0;
      EXPECT_EQ(facts(made), status ? former : facts(right));
    } while (memory::allocations >= memory::fails_at);
    EXPECT_GT(failures, 0);
    memory::fails_at = 0;
  }
}

// The shape of a row that memory ends for has neither the points nor the reference of another one.
TEST(Shapes, OfARowAreWholeOrNone) {
  memory::find_loader();
  memory::fails_for_good = false;
  const kob::test::TempFolder folder;
  GX_CONNECTION* connection = nullptr;
  GX_STREAM* stream = nullptr;
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + folder.file("s.db")).c_str(), nullptr,
                                 nullptr, nullptr, &error, &connection),
            0);
  ASSERT_EQ(GX_stream_create(connection, &stream), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream, "CREATE TABLE yards (n integer)"), 0);
  ASSERT_EQ(GX_stream_execute(stream), 0);
  ASSERT_EQ(GX_stream_close(stream, 1), 0);
  GX_COORDREF *degrees = nullptr, *metres = nullptr;
  GX_LAYERINFO* layer = nullptr;
  GX_SHAPE* shape = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), 0);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), 0);
  ASSERT_EQ(GX_coordref_create(&metres), 0);
  ASSERT_EQ(GX_coordref_set_by_id(metres, 25833), 0);
  ASSERT_EQ(GX_layerinfo_create(degrees, &layer), 0);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "yards", "shape"), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_AREA_TYPE_MASK), 0);
  ASSERT_EQ(GX_layer_create(connection, layer, 0, 0), 0);
  const char* column = "shape";
  ASSERT_EQ(GX_shape_create(degrees, &shape), 0);
  ASSERT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))", shape), 0);
  ASSERT_EQ(GX_stream_insert_table(stream, "yards", 1, &column), 0);
  ASSERT_EQ(GX_stream_set_shape(stream, 1, shape), 0);
  ASSERT_EQ(GX_stream_execute(stream), 0);
  ASSERT_EQ(GX_stream_close(stream, 1), 0);
  GX_shape_free(shape);
  int failures = 0;
  do {
    ++memory::fails_at;
    SCOPED_TRACE("allocation " + std::to_string(memory::fails_at));
    ASSERT_EQ(GX_shape_create(metres, &shape), 0);
    ASSERT_EQ(GX_shape_generate_from_text("LINESTRING Z (1 1 1, 2 2 2)", shape), 0);
    ASSERT_EQ(GX_stream_prepare_sql(stream, "SELECT shape FROM yards"), 0);
    ASSERT_EQ(GX_stream_execute(stream), 0);
    ASSERT_EQ(GX_stream_fetch(stream), 0);
    memory::allocations = 0;
    memory::is_within_call = true;
    const int32_t status = GX_stream_get_shape(stream, 1, shape);
    memory::is_within_call = false;
    failures += status != 0;
    double area = 0;
    EXPECT_EQ(GX_shape_get_area(shape, 0, &area), 0);
    EXPECT_EQ(area, status ? 0 : 81);
    EXPECT_TRUE(status || GX_shape_is_polygon(shape));
    EXPECT_TRUE(!status || GX_shape_is_nil(shape) || GX_shape_is_3D(shape));
    GX_shape_free(shape);
    ASSERT_EQ(GX_stream_close(stream, 1), 0);
  } while (memory::allocations >= memory::fails_at);
  EXPECT_GT(failures, 0);
  memory::fails_at = 0;
  GX_layerinfo_free(layer);
  GX_coordref_free(degrees);
  GX_coordref_free(metres);
  GX_stream_free(stream);
  GX_connection_free(connection);
}

}  // namespace
