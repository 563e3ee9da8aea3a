// The spatial index of many new rows at once.
//
// An R-tree takes some 25 microseconds for each entry that comes by itself, most of the time of a
// load, and many times that while its nodes are full. So the entries of a transaction's new rows
// are gathered in memory, and then written as the tree has them (rtree.h).
//
// What is gathered is written before anything else than further rows is done, so that nobody sees
// the table without its index, and the commit fails when it can't be.
//
// The entries come from the triggers of the layer. But for the sake of a trigger, which may fail,
// SQLite saves the pages that each row changes, and that takes longer than the row. So the rows of
// a block come without triggers where only the layer's own would hear of them (SilentTriggers), and
// those of an archive, whose history is gathered as well (archives.h).
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_BULK_INDEX_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_BULK_INDEX_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kob/stream.h"
#include "own/layers/rtree.h"

namespace kob::store {

class Session;

// An R-tree that gets entries.
struct IndexLoad {
  // The id of its layer, below 0 for the changes of a table with versions. 0 for a tree that the
  // application has made.
  int32_t index = 0;
  std::u16string tree;
  std::vector<IndexEntry> entries;
  int64_t last_id = 0;    // for rows of the application that have none
  bool is_alone = false;  // nothing else hears of rows in the table, but its archive
  // Its table is a history, which is written far more often than it is read: new entries may lie
  // over the others for a while.
  bool is_history = false;

  static constexpr size_t kMost = 4'000'000;  // 100 MB, and several times that while it is written
  bool is_full() const { return entries.size() >= kMost; }
};
// The tree of a layer, or of the changes.
std::u16string index_name(int32_t index);

void add_bulk_functions(Session& s);

// What hears of a table's rows besides its layers.
struct Listeners {
  int32_t archive = 0;   // the registration of the table, when it has one
  int32_t branches = 0;  // the same for a table with branches
  bool others = true;    // triggers of others, or of further things that are kept beside it
  // Foreign keys may change rows of other tables along with its own, which have listeners, too.
  bool foreign_keys = true;
  // What gathers new rows for a history (Loads::histories).
  int32_t history() const { return archive ? archive : branches; }
};
Listeners listeners_of(Session& s, std::u16string_view table);

// What rows could be gathered for while triggers are silent. 0 is none.
struct Gathering {
  int32_t layer = 0, archive = 0;
  int32_t branches = 0;  // of changed rows, whose history needs them as they were
};

// All of it or nothing.
int32_t write_load(Session& s, const IndexLoad& load);

// For an index of which nothing but the engine's own triggers watches the table.
std::optional<IndexLoad> new_load(Session& s, int32_t index);
// Begins to gather the entries of such an index (Loads::indexes).
void begin_bulk(Session& s, int32_t index);
IndexLoad* bulk_of(Session& s, int32_t index);  // or null
// An R-tree that an application has made is filled in the same way, by buffered rows of an id and
// four sides. Others get theirs by SQL.
void begin_own_bulk(Session& s, std::u16string_view target, const GX_STREAM_ROW& row);
IndexLoad* own_bulk_of(Session& s, std::u16string_view target);  // or null
int32_t gather(Session& s, IndexLoad& load, const GX_STREAM_ROW& row);
// A row that has come or moved without triggers. Its shape is null, or as the store has it.
int32_t gather(Session& s, IndexLoad& load, int64_t id, const void* shape, int32_t length);

// While it lives, rows are written without triggers if they can be, and Loads::silent tells for
// what. Whoever writes them gathers the entries and their ids.
class SilentTriggers {
 public:
  // For a block of rows that are inserted or changed. Statements have to be prepared anew, so the
  // block must be worth that.
  SilentTriggers(Session& s, const Gathering& gathering, int32_t rows);
  SilentTriggers(Session& s, const IndexLoad& load);  // of a table without an archive
  ~SilentTriggers();
  SilentTriggers(const SilentTriggers&) = delete;
  bool are_silent() const { return are_silent_; }
  // Into the history of branches, which needs the rows as they are before these ids are changed.
  int32_t enter_old_rows(std::vector<std::pair<int64_t, int64_t>> ids) const;

 private:
  void begin(const Gathering& gathering);
  Session& session_;
  bool are_silent_ = false;
};

// What was gathered until now. Rows that are undone take back what came since.
class GatheredBefore {
 public:
  explicit GatheredBefore(Session& s);
  void restore() const;

 private:
  Session& session_;
  std::vector<size_t> entries_;
  std::unordered_map<int32_t, std::pair<size_t, int64_t>> rows_;  // number and end of the ranges
};

// While it lives, a statement runs that may change many rows of a state or a branch. The entries of
// their indexes are gathered, but for the first ones: to begin takes as long as these.
class ManyChanges {
 public:
  static constexpr bool kNeedTransaction = true;
  explicit ManyChanges(Session& s);
  ~ManyChanges();
  ManyChanges(const ManyChanges&) = delete;
  // Writes what was gathered, unless the rows have failed. Then, and when it fails itself, they are
  // to be undone.
  int32_t finish(int32_t status);

 private:
  Session& session_;
};
// Another entry has come from a trigger. Begins to gather when it is time.
void count_change(Session& s, int32_t index);

// Makes room for further rows: in memory, and in a file that may soon be as large as it is allowed
// to be. Whoever loads them then hears of that at once, and not from the commit. Without what was
// gathered the transaction can't go on: a failure ends it.
int32_t write_full_loads(Session& s);
// Writes what was gathered. A failure keeps it, for the next attempt, unless SQLite has rolled back
// with it.
int32_t end_bulk(Session& s);

// A stream that copies rows in bulk has a transaction for all of them when its client began none.
// It lasts until the stream is flushed or closed, or the client wants anything else.
void begin_copy(Session& s);
int32_t end_copy(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_BULK_INDEX_H_
