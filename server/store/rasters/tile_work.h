// What work on many tiles has in common: the codec, and all processors.
#ifndef KOB_SERVER_STORE_RASTERS_TILE_WORK_H_
#define KOB_SERVER_STORE_RASTERS_TILE_WORK_H_

#include <algorithm>
#include <deque>
#include <future>
#include <memory>
#include <thread>

#include "base/raster/tile.h"
#include "server/store/rasters/raster_tiles.h"

namespace kob::store {

// What the codec does for a tile; a refusal names the tile.
template <class Work>
auto for_tile(const BadTile& tile, Work&& work) {
  try {
    return work();
  } catch (int code) {
    if (code == MemBuffer::kNoMemory) throw;
    throw BadTile(tile);
  }
}

// Works on pieces side by side. This thread reads each from the store and, in the same order,
// writes what others have made of it meanwhile.
template <class Piece, class Read, class Work, class Write>
int32_t work_through(size_t count, Read&& read, Work&& work, Write&& write) {
  struct Job {
    std::unique_ptr<Piece> piece;
    std::future<void> done;  // the first to go, and it waits for its thread
  };
  std::deque<Job> jobs;
  const auto finish_first = [&] {
    jobs.front().done.get();
    const int32_t status = write(*jobs.front().piece);
    jobs.pop_front();
    return status;
  };
  const size_t most = 2 * std::max(1u, std::thread::hardware_concurrency());
  for (size_t i = 0; i < count; ++i) {
    auto piece = std::make_unique<Piece>();
    if (int32_t status = read(i, *piece)) return status;
    // Without a policy the work is done by this thread when there are no others to be had.
    auto done = std::async([&work, &mine = *piece] { work(mine); });
    jobs.push_back({std::move(piece), std::move(done)});
    if (jobs.size() == most)
      if (int32_t status = finish_first()) return status;
  }
  while (!jobs.empty())
    if (int32_t status = finish_first()) return status;
  return GXE_SUCCESS;
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_TILE_WORK_H_
