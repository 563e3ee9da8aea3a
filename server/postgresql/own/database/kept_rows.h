// Rows that were put aside, to be read later. The first ones lie in memory, all others in a file
// that has no name: it goes with whoever has it open.
//
// Each row is the length of what follows, 64 bits, and for each value its length, 32 bits, and its
// bytes. The length of NULL is -1. Nobody but this process reads them.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_KEPT_ROWS_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_KEPT_ROWS_H_

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "own/database/cell.h"

namespace kob::store {

class KeptRows {
 public:
  static constexpr size_t kMostInMemory = 64 << 20;

  // False when there is no room for the row.
  bool add(const std::vector<Cell>& row);
  // The next row, whose cells have their forms already. They last until the next call.
  enum Found { kRow, kEnd, kLost };
  Found next(std::vector<Cell>& row);

 private:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  std::string memory_, row_;
  size_t read_ = 0;  // of the memory
  std::unique_ptr<std::FILE, Close> file_;
  bool reads_file_ = false;
  int64_t num_in_file_ = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_KEPT_ROWS_H_
