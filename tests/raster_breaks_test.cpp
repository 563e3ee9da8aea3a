// Something happens while the pixels of a raster are on their way: the process is killed, the disk
// is full, somebody else reads or deletes. A store has all of a raster or nothing of it.
#include <signal.h>
#include <sqlite3.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "tests/support/failing_memory.h"
#include "tests/support/raster_table.h"

namespace {

using kob::test::new_raster;
using kob::test::Picture;
using kob::test::RasterPtr;
using kob::test::Source;

// Every test starts with the old picture stored in row 1, replaces it through replace() and then
// compares what read(1) returns with old_ or new_.
class RasterBreaks : public kob::test::RasterTable {
 protected:
  // A picture that takes several blocks, and what happens in the middle of it.
  struct Lines {
    // Hands out one row of pixels per call and ends with length 0 once y reaches the height.
    // Before it delivers row height * 3 / 4, which is row 900 of the 1200 in new_, it runs the
    // interruption, so the write is then well under way but not finished.
    static int32_t next(void* context, void** data, int32_t* length, void** mask, int32_t*) {
      auto& lines = *static_cast<Lines*>(context);
      const Picture& from = lines.picture;
      *mask = nullptr;
      if (lines.y == from.height) return *length = 0;
      if (lines.y == from.height * 3 / 4) lines.happens();
      lines.line.clear();
      for (int32_t x = 0; x < from.width; ++x)
        lines.line.push_back(static_cast<uint8_t>(from.at(0, x, lines.y)));
      ++lines.y;
      *data = lines.line.data();
      *length = from.width;
      return 0;
    }
    const Picture& picture;
    std::function<void()> happens;
    int32_t y = 0;
    // Kept outside next() because the caller still reads the row through *data after the function
    // has returned.
    std::vector<uint8_t> line{};
  };

  void SetUp() override {
    // A fatal failure in the base only leaves the base's SetUp, so the macro is needed to stop
    // here as well.
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    old_.paint(1);
    new_.paint(2);
    ASSERT_EQ(write(Source(old_)), GXE_SUCCESS) << why_;
  }
  // Overwrites row 1 with new_ and returns the status of the write. The interruption runs
  // synchronously inside that write, on the same thread of control as the callback.
  int32_t replace(const std::function<void()>& happens) {
    Lines lines{new_, happens};
    const RasterPtr raster = new_raster();
    Source(new_).describe(raster.get());
    GX_rasterattr_set_pyramid_info(raster.get(), 3, 0, GX_INTERPOLATION_BILINEAR);
    // The Source above is a temporary that is already gone, while lines lives until write() has
    // returned.
    GX_rasterattr_set_callback(raster.get(), Lines::next, &lines);
    return write(raster.get(), 1);
  }
  // Overwrites handle_ and stream_ without freeing them, so call disconnect() first or keep the
  // old pointers elsewhere.
  void connect() {
    handle_ = new_connection();
    ASSERT_NE(handle_, nullptr);
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  }
  void disconnect() {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
  }
  // Uses a connection of its own. With SQLite no busy timeout is set, so a lock held by the tested
  // connection shows up at once as a failed expectation instead of a wait.
  void run_by_another_program(const char* sql) const {
    if (!kob::test::TestStore::is_sqlite()) {
      store_.psql(sql);
      return;
    }
    sqlite3* shell = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &shell), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(shell, sql, nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(shell);
  }
  int32_t tiles() { return count("kob_raster_tiles"); }

  Picture old_{300, 200}, new_{1600, 1200};
};

TEST_F(RasterBreaks, OthersReadWhatWasThere) {
  GX_CONNECTION* const writer = handle_;
  GX_STREAM* const of_writer = stream_;
  // Starts at a value that fails the test, in case the callback never runs.
  size_t differences = 1;
  const int32_t status = replace([&] {
    connect();
    differences = read(1).differences(old_);
    disconnect();
    // The writer's handles come back before the write goes on, because the rest of the test uses
    // these members.
    handle_ = writer;
    stream_ = of_writer;
  });
  EXPECT_EQ(status, GXE_SUCCESS) << why_;
  EXPECT_EQ(differences, 0u);
  EXPECT_EQ(read(1).differences(new_), 0u);
}

TEST_F(RasterBreaks, KilledProcessesLeaveNoPart) {
  const int32_t before = tiles();
  // An open database connection must not be carried across fork(), so parent and child each open
  // their own.
  disconnect();
  const pid_t child = fork();
  if (child == 0) {
    connect();
    // SIGKILL can't be caught, so no destructor or rollback runs in the child. If the write
    // returns all the same, _exit makes WIFSIGNALED false below.
    replace([] { kill(getpid(), SIGKILL); });
    _exit(1);
  }
  int ended = 0;
  waitpid(child, &ended, 0);
  EXPECT_TRUE(WIFSIGNALED(ended));
  connect();
  EXPECT_EQ(tiles(), before);
  EXPECT_EQ(read(1).differences(old_), 0u);
  // A second attempt shows that nothing left behind blocks later writes.
  EXPECT_EQ(replace([] {}), GXE_SUCCESS) << why_;
  EXPECT_EQ(read(1).differences(new_), 0u);
}

TEST_F(RasterBreaks, FullDisksLeaveNoPart) {
  KOB_ONLY_SQLITE("the limit is that of this process");
  const int32_t before = tiles();
  rlimit unlimited{};
  getrlimit(RLIMIT_FSIZE, &unlimited);
  // By default SIGXFSZ ends the process; when it is ignored, the write that exceeds the limit
  // fails with an error instead.
  const auto former = signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit drops, to 1048576 bytes. The hard limit stays, since an unprivileged
  // process could not raise it again.
  const rlimit limited{1 << 20, unlimited.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limited);
  const int32_t status = replace([] {});
  setrlimit(RLIMIT_FSIZE, &unlimited);
  signal(SIGXFSZ, former);
  EXPECT_NE(status, GXE_SUCCESS);
  EXPECT_EQ(tiles(), before);
  EXPECT_EQ(read(1).differences(old_), 0u);
  EXPECT_EQ(replace([] {}), GXE_SUCCESS) << why_;
  EXPECT_EQ(read(1).differences(new_), 0u);
}

TEST_F(RasterBreaks, RollbacksBringTheOldImageBack) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(replace([] {}), GXE_SUCCESS) << why_;
  EXPECT_EQ(read(1).differences(new_), 0u);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(read(1).differences(old_), 0u);
}

// Half of the tiles are read when the same connection does something else, and others write.
TEST_F(RasterBreaks, QueriesGoOnAndHoldBackNobody) {
  ASSERT_EQ(replace([] {}), GXE_SUCCESS) << why_;
  fetch(1);
  GX_STREAM* const reading = stream_;
  // The helpers get a fresh stream, so the one being read stays untouched and has to be freed by
  // the test itself.
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_query_raster_tile(reading, nullptr), GXE_SUCCESS);
  GX_RASTILEINFO* made = nullptr;
  ASSERT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
  const std::unique_ptr<GX_RASTILEINFO, kob::test::Free> tile(made);
  const auto is_right = [&] {
    // Compares just the first pixel of a tile: column 2, row 1 must begin with the pixel at x 128,
    // y 64.
    const double expected = new_.at(0, made->column * 64, made->row * 64);
    return made->length > 0 && *static_cast<uint8_t*>(made->pixel_data) == expected;
  };
  int32_t right = 0;
  for (int32_t i = 0; i < 100; ++i)
    right += !GX_stream_get_raster_tile(reading, made) && is_right();
  EXPECT_EQ(run("INSERT INTO photos (name) VALUES ('without')"), GXE_SUCCESS);
  run_by_another_program("UPDATE photos SET name = 'changed'");
  while (!GX_stream_get_raster_tile(reading, made)) right += is_right();
  // 1600 / 64 gives 25 columns and 1200 / 64 = 18.75 rounds up to 19 rows, so 475 tiles must be
  // right, including those read after the two writes.
  EXPECT_EQ(right, 25 * 19);

  // One tile is taken and the rest left pending, so the deletion happens in the middle of a read.
  ASSERT_EQ(GX_stream_query_raster_tile(reading, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_raster_tile(reading, made), GXE_SUCCESS);
  run_by_another_program("DELETE FROM photos");
  EXPECT_EQ(tiles(), 0);
  EXPECT_EQ(GX_stream_free(reading), GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete(handle_, "photos"), GXE_SUCCESS);
}

// A server for whose work there is no memory ends, or says so and understands the next call.
TEST_F(RasterBreaks, WithoutMemoryACallFailsAlone) {
  KOB_ONLY_SQLITE("each call has far more allocations there");
  namespace memory = kob::test::memory;
  memory::find_loader();
  Picture small(20, 20);
  small.paint(3);
  enum { kInsert, kUpdate, kAlter };
  for (const int call : {kInsert, kUpdate, kAlter}) {
    int32_t failures = 0;
    long count = 0;  // of the allocations of a call that succeeds
    // The pass with 0 lets nothing fail and sets count; the next ones fail allocation 7, 14 and so
    // on up to count.
    for (long failing = 0; failing <= count; failing += 7) {
      SCOPED_TRACE("call " + std::to_string(call) + ", allocation " + std::to_string(failing));
      Source source(small);
      const RasterPtr raster = call == kAlter ? fetched(1) : new_raster();
      GX_RASBANDINFO* band = nullptr;
      if (call == kAlter) {
        ASSERT_EQ(GX_rasterattr_get_rasterband_info(raster.get(), &band, 1), GXE_SUCCESS);
        GX_rasbandinfo_set_bin_function(band, GX_BIN_FUNCTION_AUTO, 0, nullptr);
        GX_stream_close(stream_, 1);
      } else {
        source.describe(raster.get());
      }
      memory::allocations = 0;
      memory::fails_at = failing;
      // Switched on last and off first, so that the test's own allocations are left out.
      memory::is_within_call = true;
      const int32_t status =
          call == kAlter ? GX_rasterband_alter(handle_, band) : write(raster.get(), call);
      memory::is_within_call = false;
      memory::fails_at = 0;
      failures += status != GXE_SUCCESS;
      if (!failing) count = memory::allocations;
      // Only a session that reports this error must still work; after other errors it may have
      // ended.
      if (status == GXE_OUT_OF_SERVER_MEMORY)
        ASSERT_EQ(run("UPDATE photos SET name = 'seen'"), GXE_SUCCESS);
      disconnect();  // what a session keeps it makes only once
      connect();
    }
    // With steps of 7, more than 50 failures need at least 357 allocations in the call.
    EXPECT_GT(failures, 50);
  }
}

}  // namespace
