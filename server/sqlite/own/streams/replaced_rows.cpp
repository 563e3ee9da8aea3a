#include "own/streams/replaced_rows.h"

#include <algorithm>
#include <new>

#include "own/layers/layer_index.h"
#include "own/sql/sql_edits.h"
#include "own/tables/fulltext.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/versions/archives.h"

namespace kob::store {

// A table beside which something is kept, and what is due there when one of its rows has gone.
struct ReplacedTable {
  std::string schema, name;
  std::vector<std::string> due;  // statements with the id of the row as ?1
  // For each column that may hold the id of an image, in the order in which SQLite tells of them:
  std::vector<int> image_columns;
  std::string image_due;  // with that id as ?1
};

namespace {

using TablePtr = std::shared_ptr<const ReplacedTable>;

// Columns that are computed when they are read lie behind all others in a row, and releases of
// SQLite differ in whether one asks for a column by its place there or in the table. So both are
// asked: a number that is no image of the column does no harm.
std::vector<int> places_of(Session& s, const RasterColumn& column) {
  Statement row = s.database.prepare(
      "SELECT cid, (SELECT count(*) FROM pragma_table_xinfo(?1) b WHERE b.cid < a.cid AND b.hidden "
      "<> 2) FROM pragma_table_xinfo(?1) a WHERE name = ?2 COLLATE NOCASE");
  if (!row.bind(1, column.table).bind(2, column.name).step()) return {};
  const int in_table = static_cast<int>(row.number(0)), stored = static_cast<int>(row.number(1));
  return in_table == stored ? std::vector{stored} : std::vector{stored, in_table};
}

TablePtr read_table(Session& s, const std::string& name) {
  ReplacedTable table{"main", name, {}, {}, {}};
  const std::u16string wide = from_utf8(name);
  for (const LayerPtr& layer : layers_of(s, wide))
    if (has_spatial_index(*layer))
      table.due.push_back("DELETE FROM kob_index_" + std::to_string(layer->id()) +
                          " WHERE id = ?1");
  if (const std::u16string index = fulltext_index(s, wide); !index.empty())
    table.due.push_back("DELETE FROM " + quoted(index) + " WHERE rowid = ?1");
  if (const ArchivedPtr archived = archived_table(s, wide))
    for (const std::string& sql : end_of_rows_sql(*archived, "= ?1")) table.due.push_back(sql);
  for (const RasterColumn& column : raster_columns_of(s, wide)) {
    table.image_columns = places_of(s, column);
    table.image_due = "DELETE FROM kob_rasters WHERE column_id = " + std::to_string(column.id) +
                      " AND raster_id = ?1 AND NOT EXISTS (SELECT 1 FROM " + quoted(wide) +
                      " WHERE " + quoted(column.name) + " = ?1)";
  }
  if (table.due.empty() && table.image_due.empty()) return nullptr;
  return std::make_shared<const ReplacedTable>(std::move(table));
}

// "DELETE FROM plots_past WHERE id = OLD.id" as a statement by itself.
std::string for_one_row(std::string_view work, const std::string& schema) {
  SqlEdits edits(work);
  for (Tokens token(work); token; token.next()) {
    if (token.is("FROM") || token.is("UPDATE")) {
      token.next();
      edits.surround(*token, quoted(from_utf8(schema)) + ".", "");
    } else if (token.is("OLD")) {
      const size_t begin = token.begin();
      token.next(), token.next();
      edits.replace(work.substr(begin, token.end() - begin), "?1");
    }
  }
  return edits.text();
}

// The catalogue of an attached store is not at hand, but its triggers say what they do.
TablePtr read_attached(Session& s, const FoundTable& found) {
  ReplacedTable table{found.schema, found.name, {}, {}, {}};
  Statement trigger = s.database.prepare(
      "SELECT sql FROM " + quoted(from_utf8(found.schema)) +
      ".sqlite_schema WHERE type = 'trigger' AND tbl_name = ? AND (name GLOB 'kob_delete_*' OR "
      "name GLOB 'kob_archive_delete_*' OR name GLOB 'kob_text_delete_*')");
  trigger.bind(1, std::string_view(found.name));
  while (trigger.step()) {
    const std::string_view sql = trigger.bytes(0);
    Tokens token(sql);
    while (token && !token.is("BEGIN")) token.next();
    for (size_t begin = token.end(); token && !token.is("END"); token.next()) {
      if (*token != ";") continue;
      table.due.push_back(for_one_row(sql.substr(begin, token.begin() - begin), found.schema));
      begin = token.end();
    }
  }
  return table.due.empty() ? nullptr : std::make_shared<const ReplacedTable>(std::move(table));
}

// What is known holds for the tables as they were seen last.
ReplaceableTables& known_tables(Session& s, const Statement& statement) {
  ReplaceableTables& known = s.replaceable;
  if (std::exchange(known.schema, statement.results().schema) == statement.results().schema)
    return known;
  known.tables.clear();
  known.attached.clear();
  std::string parts;
  for (int i = 0; const char* schema = sqlite3_db_name(s.database.get(), i); ++i)
    parts += (i ? " UNION ALL SELECT type, name, sql FROM " : "SELECT type, name, sql FROM ") +
             quoted(from_utf8(schema)) + ".sqlite_schema";
  // A failure doesn't say that there is none.
  Statement row = s.database.prepare("SELECT 1 FROM (" + parts +
                                     ") WHERE type IN ('table', 'trigger') AND name NOT GLOB "
                                     "'kob_*' AND sql LIKE '%REPLACE%' LIMIT 1");
  known.replace_by_themselves = row.step() || row.code() != SQLITE_DONE;
  return known;
}

std::vector<TablePtr> tables_of(Session& s, const Statement& statement) {
  std::vector<TablePtr> tables;
  ReplaceableTables& known = known_tables(s, statement);
  for (const std::string& name : statement.prepared().writes) {
    if (name.starts_with("kob_")) continue;
    const auto found = known.tables.find(name);
    const TablePtr table =
        found == known.tables.end() ? known.tables[name] = read_table(s, name) : found->second;
    if (table) tables.push_back(table);
  }
  for (const FoundTable& found : statement.prepared().tables) {
    const bool is_attached = found.schema != "main" && found.schema != "temp";
    if (!is_attached || !std::ranges::count(statement.prepared().writes, found.name)) continue;
    const auto [known_one, is_new] = known.attached.try_emplace({found.schema, found.name});
    if (is_new) known_one->second = read_attached(s, found);
    if (known_one->second) tables.push_back(known_one->second);
  }
  return tables;
}

// While it listens, rows that go are noted. Those that a DELETE takes away are among them: they
// have nothing left to settle.
class GoneRows {
 public:
  GoneRows(Session& s, const std::vector<TablePtr>& tables) : s_(s), tables_(tables) {
    sqlite3_preupdate_hook(s.database.get(), note, this);
  }
  ~GoneRows() { stop(); }
  GoneRows(const GoneRows&) = delete;

  int32_t settle() {
    stop();
    if (lacks_some_) throw std::bad_alloc();
    const int64_t last_id = s_.database.last_id();  // an R-tree writes tables, too
    for (const TablePtr& table : tables_) {
      if (int32_t status = settle_rows(*table)) return status;
      if (int32_t status = run_for_each(table->image_due, images_, table.get())) return status;
    }
    sqlite3_set_last_insert_rowid(s_.database.get(), last_id);
    return GXE_SUCCESS;
  }

 private:
  struct Gone {
    const ReplacedTable* table;
    int64_t id;
  };

  void stop() { sqlite3_preupdate_hook(s_.database.get(), nullptr, nullptr); }

  static void note(void* self, sqlite3* database, int operation, const char* schema,
                   const char* name, sqlite3_int64 id, sqlite3_int64) {
    if (operation != SQLITE_DELETE) return;
    auto& rows = *static_cast<GoneRows*>(self);
    for (const TablePtr& table : rows.tables_) {
      if (table->name != name || table->schema != schema) continue;
      try {
        rows.note(database, *table, id);
      } catch (const std::bad_alloc&) {  // must not pass through SQLite
        rows.lacks_some_ = true;
      }
    }
  }
  void note(sqlite3* database, const ReplacedTable& table, int64_t id) {
    if (!table.due.empty()) gone_.push_back({&table, id});
    for (const int column : table.image_columns) {
      sqlite3_value* image = nullptr;
      if (!sqlite3_preupdate_old(database, column, &image) &&
          sqlite3_value_type(image) == SQLITE_INTEGER)
        images_.push_back({&table, sqlite3_value_int64(image)});
    }
  }

  // The id may be that of the new row, whose triggers have seen to it.
  int32_t settle_rows(const ReplacedTable& table) {
    if (gone_.empty()) return GXE_SUCCESS;
    std::vector<Gone> missing;
    Statement row = s_.database.prepare("SELECT 1 FROM " + quoted(from_utf8(table.schema)) + "." +
                                        quoted(from_utf8(table.name)) + " WHERE rowid = ?");
    for (const Gone& gone : gone_) {
      if (gone.table != &table) continue;
      if (!row.bind(1, gone.id).step()) {
        if (row.code() != SQLITE_DONE) return s_.dbms_error();
        missing.push_back(gone);
      }
      row.reset();
    }
    for (const std::string& sql : table.due)
      if (int32_t status = run_for_each(sql, missing, &table)) return status;
    return GXE_SUCCESS;
  }

  int32_t run_for_each(const std::string& sql, const std::vector<Gone>& all,
                       const ReplacedTable* table) {
    if (sql.empty() || all.empty()) return GXE_SUCCESS;
    Statement statement = s_.database.prepare(sql);
    if (table->schema != "main") statement.go_by(table->schema);
    for (const Gone& gone : all) {
      if (gone.table != table) continue;
      if (!statement.ok() || !statement.bind(1, gone.id).run()) return s_.dbms_error();
      statement.reset();
    }
    return GXE_SUCCESS;
  }

  Session& s_;
  const std::vector<TablePtr>& tables_;
  std::vector<Gone> gone_, images_;
  bool lacks_some_ = false;
};

}  // namespace

bool can_replace(Session& s, const Statement& statement) {
  return !statement.prepared().writes.empty() &&
         (statement.prepared().says_replace || known_tables(s, statement).replace_by_themselves);
}

int32_t run_and_settle(Session& s, const Statement& statement,
                       const std::function<int32_t()>& run) {
  const std::vector<TablePtr> tables = tables_of(s, statement);
  if (s.has_failed) return s.error_status;
  if (tables.empty()) return run();
  return s.whole([&] {
    GoneRows rows(s, tables);
    const int32_t status = run();
    return status ? status : rows.settle();
  });
}

}  // namespace kob::store
