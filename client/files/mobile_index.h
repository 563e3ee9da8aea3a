// The spatial index of a mobile store, made while its rows are copied.
//
// A thread reads the file a second time and writes an R-tree into a store of its own. The tables
// behind that tree are then copied as they are, and the server takes it for the layer's
// (server/sqlite/own/layers.cpp). All this only saves time: when it fails, the server makes the
// index from the rows.
#ifndef KOB_CLIENT_FILES_MOBILE_INDEX_H_
#define KOB_CLIENT_FILES_MOBILE_INDEX_H_

#include <atomic>
#include <string>
#include <thread>

#include "client/files/mobile_sql.h"
#include "client/files/mobile_table.h"

namespace kob {

class MobileIndex {
 public:
  // Begins at once. The table is not changed meanwhile. The store is the path of an empty file or
  // the URI of one in memory.
  MobileIndex(const MobileTable& table, const WChar* file, const std::string& store);
  ~MobileIndex();  // also before it is done
  MobileIndex(const MobileIndex&) = delete;

  // Waits for the thread, and brings the tree to where the rows are.
  int32_t move_to(GX_CONNECTION* store);
  // When the server did not take the tree, which then has no use.
  int32_t remove_left(GX_CONNECTION* store) const;

 private:
  int32_t GXS_mmvl_build_spatial_index();
  int32_t index_rows(GX_STREAM* query, GX_STREAM* insert, GX_SHAPE* shape);
  int32_t copy_tree(GX_CONNECTION* store) const;

  const MobileTable& table_;
  const Text file_, tree_;
  const std::string store_;
  OwnConnection connection_;
  std::atomic<bool> is_cancelled_ = false;
  int32_t status_ = GXE_FAILED;
  std::thread thread_;
};

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_INDEX_H_
