// Rows that an INSERT would take one by one, copied all at once (COPY ... FROM STDIN): that takes a
// fourteenth of the time.
//
// They come in blocks, each of which is stored whole or not at all. To begin and to end a copy
// takes PostgreSQL as long as a thousand rows, so that one copy holds many blocks where more
// follow. When it is refused they are stored again, one by one, and only those are missing that
// deserve it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_STREAMS_COPY_IN_H_
#define KOB_SERVER_POSTGRESQL_OWN_STREAMS_COPY_IN_H_

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/backend.h"
#include "own/database/values.h"

namespace kob::store {

class CopyIn final : public Tenant {
 public:
  // For an INSERT of values alone, whose types travel in binary. Others have to be run. What stands
  // before the markers is the same in all rows: it is asked for once, when a block begins, and must
  // be of the types of its columns.
  struct Sql {
    std::string copy, columns, first;  // `columns`: a query for them
  };
  static std::optional<Sql> sql_for(std::string_view insertion);
  static bool can_take(const std::vector<Oid>& types, Oid shapes);

  // `shapes`: the type that PostGIS has for them.
  CopyIn(Backend& backend, Sql sql, Oid shapes)
      : backend_(backend), sql_(std::move(sql)), shapes_(shapes) {}
  ~CopyIn();
  CopyIn(const CopyIn&) = delete;
  bool has_first() const { return !sql_.first.empty(); }

  // The ids that were reserved for rows, as the value at this place. Somebody else may have given
  // them away: `replace` puts others in the place of those, and is false when there are none.
  struct NewIds {
    int place = -1;
    std::function<bool(std::vector<int64_t>* ids)> replace;
  };

  // --- A block. `first_row` is the number of its first row; `changes` counts those of tables. ---
  void begin_block(int64_t first_row, int64_t changes, NewIds ids);
  bool is_in_block() const { return is_in_block_; }
  // 0, or the number of the failure. What the database finds wrong it tells at the end.
  int add(const std::vector<BoundValue>& row);
  const Failure& failure() const { return failure_; }
  void end_block();
  void drop_block();

  // --- The copy ---
  bool is_open() const { return is_open_; }
  // Has it grown so long that it should end, also where more blocks follow?
  bool is_long() const;
  void finish();
  // Somebody else wants the connection: what came until now is copied, and more may follow.
  void make_room() override { finish(); }

  // Blocks that were not stored.
  struct Refused {
    int64_t first = 0, last = 0, row = 0;  // the one to blame, or 0
    Failure failure;
  };
  const std::vector<Refused>& refused() const { return refused_; }
  std::vector<Refused> take_refused() { return std::exchange(refused_, {}); }

 private:
  static constexpr size_t kLong = 4 << 20;  // bytes, which are kept until the copy ends

  struct Block {
    size_t begin = 0, end = 0;  // of its bytes
    int64_t first_row = 0, num_rows = 0;
    bool has_new_ids = false;
  };

  bool learn_columns();
  bool ask_for_first();
  bool find_types();
  bool open();
  void send(size_t from, size_t to) const;
  bool send_new();
  bool close(const char* why_not = nullptr);
  void store(const Block& block);
  bool takes_other_ids(const Block& block, const Failure& failure);
  void refuse(const std::vector<Block>& blocks, const Failure& failure);
  bool put(const BoundValue& value, Oid type);

  Backend& backend_;
  const Sql sql_;
  const Oid shapes_;
  NewIds new_ids_;
  std::vector<Oid> types_;  // of the columns for which values come
  std::pair<int64_t, int64_t> known_as_of_;
  int16_t num_first_ = 0;
  std::string first_;
  std::string rows_;           // of all blocks since the copy was opened
  size_t sent_ = 0;            // of their bytes
  std::vector<Block> blocks_;  // that are complete
  Block block_;                // the one that comes
  bool is_in_block_ = false, is_open_ = false;
  std::chrono::steady_clock::time_point opened_;
  Failure failure_;
  std::vector<Refused> refused_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_STREAMS_COPY_IN_H_
