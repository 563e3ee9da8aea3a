#include "own/layers/bulk_index.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <utility>

#include "base/feature/sqlite_blob.h"
#include "own/database/sql_function.h"
#include "own/versions/history_table.h"
#include "server/store/layers/layers.h"
#include "server/store/session/noted_before.h"

namespace kob::store {
namespace {

bool is_whole_number(const GX_COLUMN_DEF& column) {
  return column.kob_type == GX_INT32_TYPE || column.kob_type == GX_INT64_TYPE;
}

// kob_gathered(load, place, part): the id of a gathered entry, min x, max x, min y, max y.
void gathered(sqlite3_context* context, int, sqlite3_value** arguments) {
  const auto* load =
      static_cast<const IndexLoad*>(sqlite3_value_pointer(arguments[0], "kob::store::IndexLoad"));
  const auto place = static_cast<size_t>(sqlite3_value_int64(arguments[1]));
  if (!load || place >= load->entries.size()) return;
  const IndexEntry& e = load->entries[place];
  const int part = sqlite3_value_int(arguments[2]);
  if (part == 0) return sqlite3_result_int64(context, e.id);
  const float sides[] = {e.min_x, e.max_x, e.min_y, e.max_y};
  sqlite3_result_double(context, sides[(part - 1) & 3]);
}

// SQLite keeps the pages that a statement changes, in case that it fails: so one statement, not one
// for each entry. In the order of tiles they change few pages.
bool add_few(Session& s, IndexLoad load) {
  constexpr size_t kTile = 40;  // about a node
  sort_into_tiles(load.entries, kTile);
  const std::string sql =
      "WITH RECURSIVE place(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM place WHERE i + 1 < ?2) "
      "INSERT INTO " +
      quoted(load.tree) +
      " SELECT kob_gathered(?1, i, 0), kob_gathered(?1, i, 1), kob_gathered(?1, i, 2), "
      "kob_gathered(?1, i, 3), kob_gathered(?1, i, 4) FROM place";
  Statement add = s.database.prepare(sql);
  if (!add.ok()) return false;
  add.has_bound(sqlite3_bind_pointer(add.get(), 1, &load, "kob::store::IndexLoad", nullptr));
  return add.bind(2, static_cast<int64_t>(load.entries.size())).run();
}

// A row that was moved more than once has its last place.
void keep_last(std::vector<IndexEntry>* entries) {
  if (std::ranges::adjacent_find(*entries, std::ranges::greater_equal{}, &IndexEntry::id) ==
      entries->end())
    return;
  std::ranges::stable_sort(*entries, {}, &IndexEntry::id);
  const auto is_same = [](const IndexEntry& a, const IndexEntry& b) { return a.id == b.id; };
  entries->erase(entries->begin(), std::unique(entries->rbegin(), entries->rend(), is_same).base());
}

// The rows that have an entry already, in order: those that are moved, and those whose id belonged
// to a row that REPLACE took away, of which no trigger hears.
bool find_present(Session& s, const std::u16string& tree, const std::vector<IndexEntry>& entries,
                  std::vector<int64_t>* present) {
  const std::string rows = quoted(tree + u"_rowid");
  Statement last = s.database.prepare("SELECT ifnull(max(rowid), ?) FROM " + rows);
  if (!last.bind(1, INT64_MIN).step()) return false;
  const int64_t greatest = last.number(0);
  last.reset();
  Statement find = s.database.prepare("SELECT 1 FROM " + rows + " WHERE rowid = ?");
  for (const IndexEntry& entry : entries) {
    if (entry.id > greatest) continue;
    if (find.bind(1, entry.id).step()) present->push_back(entry.id);
    find.reset();
  }
  std::ranges::sort(*present);
  return true;
}

bool remove(Session& s, const std::u16string& tree, const std::vector<int64_t>& rows) {
  Statement remove = s.database.prepare("DELETE FROM " + quoted(tree) + " WHERE id = ?");
  for (const int64_t row : rows) {
    if (!remove.bind(1, row).run()) return false;
    remove.reset();
  }
  return true;
}

bool store(Session& s, const IndexLoad& load) {
  constexpr int64_t kLarger = 20;  // to write an entry anew takes so much less than to enter one
  std::vector<IndexEntry> entries = load.entries;
  std::vector<int64_t> present;
  if (load.index) {
    keep_last(&entries);
    if (!find_present(s, load.tree, entries, &present)) return false;
    std::erase_if(entries, [](const IndexEntry& entry) { return entry.is_empty(); });
  }
  const auto size = static_cast<int64_t>(entries.size()),
             changes = size + static_cast<int64_t>(present.size());
  bool is_large = false;
  if (RTree tree(s.database, load.tree); tree.ok()) {
    is_large = changes * kLarger >= tree.size();
    const bool stays = load.is_history && present.empty() && tree.is_mostly_sorted();
    if (is_large && (stays || size + tree.size() <= 2 * static_cast<int64_t>(IndexLoad::kMost)))
      return tree.add(std::move(entries), stays ? RTree::Old::kStay : RTree::Old::kSorted, present);
  }
  if (!remove(s, load.tree, present)) return false;
  if (entries.empty()) return true;
  return is_large ? RTree(s.database, load.tree).add(std::move(entries), RTree::Old::kStay)
                  : add_few(s, {load.index, load.tree, std::move(entries)});
}

// With the transaction SQLite may give up what the session has gathered for it.
int32_t write_gathered(Session& s, size_t place) {
  IndexLoad& gathered = s.loads.indexes[place];
  IndexLoad load{gathered.index, gathered.tree, std::exchange(gathered.entries, {})};
  load.is_history = gathered.is_history;
  const int32_t status = write_load(s, load);
  if (status && place < s.loads.indexes.size())
    s.loads.indexes[place].entries = std::move(load.entries);
  return status;
}

}  // namespace

void add_bulk_functions(Session& s) {
  add_function<gathered>(s.database.get(), "kob_gathered", 3, SQLITE_UTF8 | SQLITE_DIRECTONLY);
}

std::u16string index_name(int32_t index) {
  return from_utf8((index < 0 ? "kob_vindex_" : "kob_index_") + std::to_string(std::abs(index)));
}

int32_t write_load(Session& s, const IndexLoad& load) {
  if (load.entries.empty()) return GXE_SUCCESS;
  return s.whole([&]() -> int32_t {
    if (store(s, load)) return GXE_SUCCESS;
    return s.database.has_failure()
               ? s.dbms_error()
               : s.error(GXE_DBMS_ERROR, SQLITE_CORRUPT_VTAB, load.tree + u" is damaged");
  });
}

IndexLoad* bulk_of(Session& s, int32_t index) {
  const auto found = std::ranges::find(s.loads.indexes, index, &IndexLoad::index);
  return found == s.loads.indexes.end() ? nullptr : &*found;
}

void begin_bulk(Session& s, int32_t index) {
  if (bulk_of(s, index)) return;
  if (std::optional<IndexLoad> load = new_load(s, index))
    s.loads.indexes.push_back(std::move(*load));
}

std::optional<IndexLoad> new_load(Session& s, int32_t index) {
  // Fails for a layer without a spatial index, which has a view in its place. Where a row can
  // replace another one, two entries could have the same id.
  const std::string id = std::to_string(std::abs(index));
  Statement others = s.database.prepare(
      "SELECT 1 FROM " + quoted(index_name(index) + u"_rowid") +
      " WHERE 0 UNION ALL SELECT 1 FROM sqlite_schema JOIN kob_layers ON layer_id = " + id +
      " WHERE tbl_name = table_name COLLATE NOCASE AND (type = 'trigger' AND name NOT LIKE "
      "'kob~_%' ESCAPE '~' OR type = 'table' AND sql LIKE '%CONFLICT%REPLACE%') LIMIT 1");
  if (!others.ok() || others.step() || others.code() != SQLITE_DONE) return std::nullopt;
  Statement triggers = s.database.prepare(
      "SELECT 1 FROM sqlite_schema JOIN kob_layers ON layer_id = " + id +
      " WHERE tbl_name = table_name COLLATE NOCASE AND (type = 'trigger' AND name NOT IN "
      "('kob_insert_" +
      id + "', 'kob_replace_" + id + "', 'kob_update_" + id + "', 'kob_delete_" + id +
      "') AND name NOT GLOB 'kob_table_*' AND name NOT GLOB 'kob_archive_*' AND name NOT GLOB "
      "'kob_branch_*' OR type = 'table' AND sql LIKE '%CONFLICT%') LIMIT 1");
  const bool is_alone = index > 0 && !triggers.step() && triggers.code() == SQLITE_DONE;
  return IndexLoad{index, index_name(index), {}, 0, is_alone};
}

void begin_own_bulk(Session& s, std::u16string_view target, const GX_STREAM_ROW& row) {
  constexpr int16_t kSides = 4;
  const auto is_side = [](const GX_COLUMN_DEF& c) { return c.kob_type == GX_FLOAT64_TYPE; };
  if (row.num_columns != 1 + kSides ||
      !std::all_of(row.columns + 1, row.columns + 1 + kSides, is_side) ||
      !is_whole_number(row.columns[0]) || own_bulk_of(s, target))
    return;
  Statement column = s.database.prepare(
      "SELECT c.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c WHERE t.name = ? "
      "COLLATE NOCASE AND t.sql LIKE 'CREATE VIRTUAL TABLE % USING rtree(%' ORDER BY c.cid");
  column.bind(1, target);
  int16_t count = 0;
  for (; column.step(); ++count)
    if (count == row.num_columns ||
        !is_same_name(column.text(0), view(row.columns[count].column_name)))
      return;
  const std::u16string tree(target);
  Statement last =
      s.database.prepare("SELECT ifnull(max(rowid), 0) FROM " + quoted(tree + u"_rowid"));
  if (count == row.num_columns && last.step())
    s.loads.indexes.push_back({0, tree, {}, last.number(0)});
}

IndexLoad* own_bulk_of(Session& s, std::u16string_view target) {
  const auto found = std::ranges::find_if(s.loads.indexes, [target](const IndexLoad& load) {
    return !load.index && load.tree == target;
  });
  return found == s.loads.indexes.end() ? nullptr : &*found;
}

// As SQLite enters a row: without an id it gets the next one, and a side that is missing is 0.
int32_t gather(Session& s, IndexLoad& load, const GX_STREAM_ROW& row) {
  const auto value = [&row]<class T>(int16_t column, T otherwise) {
    if (row.indicators[column] == GX_VALUE_PRESENT)
      memcpy(&otherwise, row.values[column], sizeof otherwise);  // at any address
    return otherwise;
  };
  const int64_t next = load.last_id + 1;
  const int64_t id = row.columns[0].kob_type == GX_INT64_TYPE
                         ? value(0, next)
                         : value(0, static_cast<int32_t>(next));
  double sides[4];
  for (int16_t i = 0; i < 4; ++i) {
    sides[i] = value(static_cast<int16_t>(i + 1), 0.0);
    if (std::isnan(sides[i])) sides[i] = 0;
  }
  if (sides[0] > sides[1] || sides[2] > sides[3])
    return s.error(GXE_DBMS_ERROR, SQLITE_CONSTRAINT,
                   u"rtree constraint failed: a least side is greater than its greatest");
  load.entries.push_back(index_entry(id, {sides[0], sides[2], sides[1], sides[3]}));
  load.last_id = std::max(load.last_id, id);
  return GXE_SUCCESS;
}

int32_t gather(Session& s, IndexLoad& load, int64_t id, const void* shape, int32_t length) {
  double envelope[4] = {1, 1, 0, 0};  // of nothing
  if (shape) {
    const LayerPtr layer = layer_by_id(s, load.index);
    GX_SHAPE reference{};
    if (layer) reference.coordref = layer->info.coordref;
    const int32_t status = layer ? GXS_sqliteblob_get_extent(shape, length, &reference, envelope)
                                 : GXE_LAYER_NOT_FOUND;
    if (status) return status;
  }
  load.entries.push_back(index_entry(id, envelope));
  return GXE_SUCCESS;
}

// Each block asks, so it is kept as long as the schema is the same. A failure is: there are others.
Listeners listeners_of(Session& s, std::u16string_view table) {
  s.database.notice_changed_tables();
  Statement row = s.database.prepare(
      "SELECT (SELECT substr(name, 1 + length('kob_archive_update_')) FROM sqlite_schema WHERE "
      "tbl_name = ?1 COLLATE NOCASE AND type = 'trigger' AND name GLOB 'kob_archive_update_*'), "
      "EXISTS (SELECT 1 FROM sqlite_schema WHERE tbl_name = ?1 COLLATE NOCASE AND (type = "
      "'trigger' AND name NOT GLOB 'kob_insert_*' AND name NOT GLOB 'kob_replace_*' AND name NOT "
      "GLOB 'kob_update_*' AND name NOT GLOB 'kob_delete_*' AND name NOT GLOB 'kob_table_*' AND "
      "name NOT GLOB 'kob_archive_*' AND name NOT GLOB 'kob_branch_*' OR type = 'table' AND sql "
      "LIKE '%CONFLICT%')), EXISTS "
      "(SELECT 1 FROM sqlite_schema t, pragma_foreign_key_list(t.name) f WHERE t.type = 'table' "
      "AND t.sql LIKE '%REFERENCES%' AND f.\"table\" = ?1 COLLATE NOCASE), (SELECT substr(name, 1 "
      "+ length('kob_branch_insert_')) FROM sqlite_schema WHERE tbl_name = ?1 COLLATE NOCASE AND "
      "type = 'trigger' AND name GLOB 'kob_branch_insert_*')");
  if (!row.ok()) return {};
  auto& known = s.listeners;
  if (std::exchange(known.schema, row.results().schema) != known.schema) known.tables.clear();
  if (const auto found = known.tables.find(table); found != known.tables.end())
    return found->second;
  if (!row.bind(1, table).step()) return {};
  return known.tables[std::u16string(table)] = {static_cast<int32_t>(row.number(0)),
                                                static_cast<int32_t>(row.number(3)),
                                                row.number(1) != 0, row.number(2) != 0};
}

SilentTriggers::SilentTriggers(Session& s, const Gathering& gathering, int32_t rows) : session_(s) {
  constexpr int32_t kWorthIt = 100;
  const auto& [layer, archive, branches] = gathering;
  if (!layer) {
    const bool has_history = archive || branches;
    if (has_history && (rows >= kWorthIt || s.loads.histories.contains(archive))) begin(gathering);
    return;
  }
  if (const IndexLoad* load = bulk_of(s, layer)) {
    if (load->is_alone && (rows >= kWorthIt || !load->entries.empty())) begin(gathering);
    return;
  }
  // The triggers of rows that are changed must not gather what one of them may take back.
  if (rows < kWorthIt || !s.database.in_transaction()) return;
  std::optional<IndexLoad> load = new_load(s, layer);
  if (!load || !load->is_alone) return;
  begin(gathering);
  if (are_silent_) s.loads.indexes.push_back(std::move(*load));
}

SilentTriggers::SilentTriggers(Session& s, const IndexLoad& load) : session_(s) {
  if (load.is_alone) begin({.layer = load.index});
}

void SilentTriggers::begin(const Gathering& gathering) {
  sqlite3* const database = session_.database.get();
  if (!session_.database.in_transaction()) return;
  // Temporary triggers go on, and those of the tables that they write would be silent.
  Statement temporary = session_.database.prepare(
      "SELECT 1 FROM temp.sqlite_schema WHERE type = 'trigger' AND name NOT GLOB 'kob_*'");
  if (temporary.step() || temporary.code() != SQLITE_DONE) return;
  // A result that is being read could not look into further tables. What the R-trees themselves
  // hold open has no text, and goes on.
  for (sqlite3_stmt* one = nullptr; (one = sqlite3_next_stmt(database, one));)
    if (sqlite3_sql(one) && sqlite3_stmt_busy(one)) return;
  are_silent_ = true;
  session_.loads.silent = gathering;
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);
}
SilentTriggers::~SilentTriggers() {
  if (!are_silent_) return;
  session_.loads.silent = {};
  sqlite3_db_config(session_.database.get(), SQLITE_DBCONFIG_ENABLE_TRIGGER, 1, nullptr);
}

int32_t SilentTriggers::enter_old_rows(RowRanges ids) const {
  const int32_t branches = session_.loads.silent.branches;
  if (!are_silent_ || !branches) return GXE_SUCCESS;
  sqlite3* const database = session_.database.get();
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_TRIGGER, 1, nullptr);  // those of the history
  const int32_t status = enter_changed_rows(session_, branches, std::move(ids));
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);
  return status;
}

GatheredBefore::GatheredBefore(Session& s) : session_(s) {
  for (const IndexLoad& load : s.loads.indexes) entries_.push_back(load.entries.size());
  for (const auto& [archive, ranges] : s.loads.histories)
    if (!ranges.empty()) rows_[archive] = {ranges.size(), ranges.back().second};
}

// With the transaction SQLite may have given up all of it.
void GatheredBefore::restore() const {
  for (size_t i = 0; i < session_.loads.indexes.size(); ++i)
    session_.loads.indexes[i].entries.resize(i < entries_.size() ? entries_[i] : 0);
  for (auto& [archive, ranges] : session_.loads.histories) {
    const auto before = rows_.find(archive);
    ranges.resize(before == rows_.end() ? 0 : before->second.first);
    if (!ranges.empty()) ranges.back().second = before->second.second;
  }
}

ManyChanges::ManyChanges(Session& s) : session_(s) {
  constexpr int kFew = 50;
  s.loads.num_few_left = kFew;
}
ManyChanges::~ManyChanges() {
  session_.loads.num_few_left = 0;
}

int32_t ManyChanges::finish(int32_t status) {
  if (!status) status = end_bulk(session_);
  if (status) session_.loads.indexes.clear();
  return status;
}

// Rows of the table itself may get other ids, and what was gathered for them would not follow.
void count_change(Session& s, int32_t index) {
  if (index > 0 || !s.loads.num_few_left || --s.loads.num_few_left) return;
  const LayerPtr changed = layer_by_id(s, -index);
  if (!changed) return;
  for (const LayerPtr& layer : layers_of(s, view(changed->info.table))) begin_bulk(s, -layer->id());
}

void begin_copy(Session& s) {
  // Where none can begin, each block fails or succeeds by itself.
  if (s.database.in_transaction()) return;
  const NotedBefore noted(s.database);
  s.loads.have_transaction = s.database.run("BEGIN IMMEDIATE");
  s.database.forget_failure();
}

int32_t end_copy(Session& s) {
  if (!std::exchange(s.loads.have_transaction, false)) return std::exchange(s.loads.failure, 0);
  int32_t status = std::exchange(s.lost_transaction, 0);
  if (!status) status = end_bulk(s);
  if (!status) status = s.run("COMMIT");
  if (status) s.database.roll_back();
  return status;
}

// What is gathered comes of rows that the file has, and takes hardly more room than they do.
static bool may_soon_be_full(Session& s) {
  Statement row = s.database.prepare(
      "SELECT max_page_count < 3 * page_count FROM pragma_max_page_count, pragma_page_count");
  return row.step() && row.number(0);
}

static int32_t write_what_is_full(Session& s) {
  if (may_soon_be_full(s)) return end_bulk(s);
  for (const auto& [archive, ranges] : s.loads.histories)
    if (ranges.size() >= IndexLoad::kMost) return end_bulk(s);
  for (size_t i = 0; i < s.loads.indexes.size(); ++i)
    if (s.loads.indexes[i].is_full())
      if (int32_t status = write_gathered(s, i)) return status;
  return GXE_SUCCESS;
}

int32_t write_full_loads(Session& s) {
  if (s.loads.indexes.empty() && s.loads.histories.empty()) return GXE_SUCCESS;
  const int32_t status = write_what_is_full(s);
  if (status) s.database.lose_transaction();
  return status;
}

int32_t end_bulk(Session& s) {
  int32_t status = end_archive_loads(s);  // whose indexes are then written with the others
  for (size_t i = 0; i < s.loads.indexes.size() && !status; ++i) status = write_gathered(s, i);
  if (!status) s.loads.indexes.clear();
  return status;
}

}  // namespace kob::store
