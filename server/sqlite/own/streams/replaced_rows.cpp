#include "own/streams/replaced_rows.h"

#include <algorithm>
#include <new>

#include "own/sql/known_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/versions/archives.h"

namespace kob::store {

// A table beside which something is kept, and what is due there when one of its rows has gone.
struct ReplacedTable {
  FoundTable found;
  std::vector<std::string> due{};  // statements with the id of the row as ?1
  std::string told{};              // finds such a row in the history of branches, once that has it
  // The column that may hold the id of an image, in the order in which SQLite tells of them:
  std::vector<int> image_places{};
  std::string image_due{};  // with that id as ?1
};

namespace {

using TablePtr = std::shared_ptr<const ReplacedTable>;

// Columns that are computed when they are read lie behind all others in a row, and releases of
// SQLite differ in whether one asks for a column by its place there or in the table. So both are
// asked: a number that is no image of the column does no harm.
std::vector<int> places_of(Session& s, const FoundTable& table, const std::u16string& column) {
  Statement row = s.database.prepare(
      "SELECT cid, (SELECT count(*) FROM pragma_table_xinfo(?1, ?2) b WHERE b.cid < a.cid AND "
      "b.hidden <> 2) FROM pragma_table_xinfo(?1, ?2) a WHERE name = ?3 COLLATE NOCASE");
  row.bind(1, std::string_view(table.name)).bind(2, std::string_view(table.schema));
  if (!row.bind(3, column).step()) return {};
  const int in_table = static_cast<int>(row.number(0)), stored = static_cast<int>(row.number(1));
  return in_table == stored ? std::vector{stored} : std::vector{stored, in_table};
}

// What the server's triggers do for a row that is deleted is due for one that was replaced. Their
// texts are not run: whoever has made a file that somebody attaches may have written anything
// there, which as a statement by itself would reach all other files. They only tell which tables of
// `file` to look at; that is the schema, with a dot.

// "... BEGIN DELETE FROM kob_index_7 WHERE id = OLD.rowid; END"
std::string index_due(const std::string& file, std::string_view trigger) {
  Tokens token(trigger);
  while (token && !token.is("FROM")) token.next();
  token.next();
  return "DELETE FROM " + file + std::string(*token) + " WHERE rowid = ?1";
}

void add_history(Session& s, const std::string& file, std::string_view registration,
                 ReplacedTable* table) {
  Statement row = s.database.prepare(
      "SELECT history_table, from_column, to_column, r.rowid_column FROM " + file +
      "kob_archives a JOIN " + file + "kob_registry r ON r.reg_id = a.reg_id WHERE a.reg_id = ?");
  if (!row.bind(1, registration).step()) return;
  ArchivedTable archived;
  archived.history = row.text(0);
  archived.from = row.text(1);
  archived.to = row.text(2);
  archived.row_id = row.text(3);
  for (std::string& sql : end_of_rows_sql(archived, "= ?1", file))
    table->due.push_back(std::move(sql));
}

void add_branches(Session& s, const std::string& file, std::string_view registration,
                  ReplacedTable* table) {
  Statement row = s.database.prepare("SELECT reg_id, rowid_column FROM " + file +
                                     "kob_registry WHERE reg_id = ?");
  if (row.bind(1, registration).step())
    table->told = "SELECT 1 FROM " + file + "kob_b" + std::to_string(row.number(0)) + " WHERE " +
                  quoted(row.text(1)) + " = ?1 AND kob_state = kob_before()";
}

void add_images(Session& s, const std::string& file, std::string_view column,
                ReplacedTable* table) {
  Statement row = s.database.prepare("SELECT column_id, column_name FROM " + file +
                                     "kob_raster_columns WHERE column_id = ?");
  if (!row.bind(1, column).step()) return;
  table->image_places = places_of(s, table->found, row.text(1));
  table->image_due =
      end_of_image_sql({row.number(0), from_utf8(table->found.name), row.text(1)}, file);
}

// Null for a table beside which nothing is kept.
TablePtr read_table(Session& s, const FoundTable& found) {
  ReplacedTable table{found};
  const std::string file = quoted(from_utf8(found.schema)) + ".";
  Statement trigger = s.database.prepare(
      "SELECT name, sql FROM " + file +
      "sqlite_schema WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE AND name GLOB "
      "'kob_*delete*_*'");
  trigger.bind(1, std::string_view(found.name));
  while (trigger.step()) {
    const std::string name(trigger.bytes(0)), number = name.substr(name.rfind('_') + 1);
    if (name.starts_with("kob_delete_") || name.starts_with("kob_text_"))
      table.due.push_back(index_due(file, trigger.bytes(1)));
    else if (name.starts_with("kob_archive_"))
      add_history(s, file, number, &table);
    else if (name.starts_with("kob_branch_"))
      add_branches(s, file, number, &table);
    else if (name.starts_with("kob_raster_"))
      add_images(s, file, number, &table);
  }
  const bool has_any = !table.due.empty() || !table.told.empty() || !table.image_due.empty();
  return has_any ? std::make_shared<const ReplacedTable>(std::move(table)) : nullptr;
}

// Has a file a table or a trigger that replaces rows, whatever a statement says?
bool replaces_by_itself(Session& s, const std::string& schema) {
  Statement row = s.database.prepare("SELECT 1 FROM " + quoted(from_utf8(schema)) +
                                     ".sqlite_schema WHERE type IN ('table', 'trigger') AND name "
                                     "NOT GLOB 'kob_*' AND sql LIKE '%REPLACE%' LIMIT 1");
  return row.step() || row.code() != SQLITE_DONE;  // a failure doesn't say that there is none
}

// What is known holds for the tables as they were seen last.
ReplaceableTables& known_tables(Session& s, const Statement& statement) {
  ReplaceableTables& known = s.replaceable;
  if (std::exchange(known.schema, statement.results().schema) == statement.results().schema)
    return known;
  known.tables.clear();
  known.attached.clear();
  known.replace_by_themselves = replaces_by_itself(s, "main") || replaces_by_itself(s, "temp");
  return known;
}

// Other files than those that the statement names are left alone: whoever reads one keeps its
// writers waiting until the transaction ends, and can't write there himself once others have.
bool may_replace_attached(Session& s, const Statement& statement) {
  ReplaceableTables& known = known_tables(s, statement);
  return std::ranges::any_of(statement.prepared().tables, [&](const FoundTable& table) {
    if (table.schema == "main" || table.schema == "temp") return false;
    const auto [file, is_new] = known.attached.try_emplace(table.schema);
    if (is_new) file->second = replaces_by_itself(s, table.schema);
    return file->second;
  });
}

std::vector<TablePtr> tables_of(Session& s, const Statement& statement) {
  std::vector<TablePtr> tables;
  ReplaceableTables& known = known_tables(s, statement);
  const Prepared& prepared = statement.prepared();
  for (const FoundTable& found : prepared.tables) {
    if (is_servers(found.name) || !std::ranges::count(prepared.writes, found.name)) continue;
    const auto [table, is_new] = known.tables.try_emplace(found);
    if (is_new) table->second = read_table(s, found);
    if (table->second) tables.push_back(table->second);
  }
  if (s.database.has_failure()) known.schema = -1;  // and nobody knows them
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
      if (int32_t status = run_for_each(*table, table->image_due, images_[table.get()]))
        return status;
    }
    sqlite3_set_last_insert_rowid(s_.database.get(), last_id);
    return GXE_SUCCESS;
  }

 private:
  using Ids = std::vector<int64_t>;

  void stop() { sqlite3_preupdate_hook(s_.database.get(), nullptr, nullptr); }

  static void note(void* self, sqlite3* database, int operation, const char* schema,
                   const char* name, sqlite3_int64 id, sqlite3_int64) {
    if (operation != SQLITE_DELETE) return;
    auto& rows = *static_cast<GoneRows*>(self);
    for (const TablePtr& table : rows.tables_) {
      if (table->found.name != name || table->found.schema != schema) continue;
      try {
        rows.note(database, *table, id);
      } catch (const std::bad_alloc&) {  // must not pass through SQLite
        rows.lacks_some_ = true;
      }
    }
  }
  void note(sqlite3* database, const ReplacedTable& table, int64_t id) {
    if (!table.due.empty() || !table.told.empty()) rows_[&table].push_back(id);
    for (const int place : table.image_places) {
      sqlite3_value* image = nullptr;
      if (!sqlite3_preupdate_old(database, place, &image) &&
          sqlite3_value_type(image) == SQLITE_INTEGER)
        images_[&table].push_back(sqlite3_value_int64(image));
    }
  }

  int32_t settle_rows(const ReplacedTable& table) {
    // The id may be that of the new row, whose triggers have seen to it.
    Ids gone, untold;
    int32_t status = find_missing(
        table, "SELECT 1 FROM " + quoted(table.found) + " WHERE rowid = ?", rows_[&table], &gone);
    // What the row was nobody knows any more.
    if (!status && !table.told.empty()) status = find_missing(table, table.told, gone, &untold);
    if (!status && !untold.empty())
      return s_.error(GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION, kMisuse,
                      u"REPLACE would take a row of " + from_utf8(table.found.name) +
                          u" from its history: a table with branches may have no unique index "
                          u"but that of its ids");
    for (const std::string& sql : table.due)
      if (!status) status = run_for_each(table, sql, gone);
    return status;
  }

  Statement prepare(const ReplacedTable& table, const std::string& sql) {
    Statement statement = s_.database.prepare(sql);
    if (table.found.schema != "main") statement.go_by(table.found.schema);
    return statement;
  }
  // Those of all ids for which a question finds no row.
  int32_t find_missing(const ReplacedTable& table, const std::string& question, const Ids& all,
                       Ids* missing) {
    if (all.empty()) return GXE_SUCCESS;
    Statement row = prepare(table, question);
    for (const int64_t id : all) {
      if (!row.bind(1, id).step()) {
        if (!row.is_done()) return s_.dbms_error();
        missing->push_back(id);
      }
      row.reset();
    }
    return GXE_SUCCESS;
  }
  int32_t run_for_each(const ReplacedTable& table, const std::string& sql, const Ids& all) {
    if (all.empty()) return GXE_SUCCESS;
    Statement statement = prepare(table, sql);
    for (const int64_t id : all) {
      if (!statement.ok() || !statement.bind(1, id).run()) return s_.dbms_error();
      statement.reset();
    }
    return GXE_SUCCESS;
  }

  Session& s_;
  const std::vector<TablePtr>& tables_;
  std::map<const ReplacedTable*, Ids> rows_, images_;
  bool lacks_some_ = false;
};

}  // namespace

bool can_replace(Session& s, const Statement& statement) {
  const Prepared& prepared = statement.prepared();
  return !prepared.writes.empty() &&
         (prepared.says_replace || known_tables(s, statement).replace_by_themselves ||
          (prepared.writes_attached && may_replace_attached(s, statement)));
}

int32_t run_and_settle(Session& s, const Statement& statement,
                       const std::function<int32_t()>& run) {
  const std::vector<TablePtr> tables = tables_of(s, statement);
  if (s.database.has_failure()) return s.heed(GXE_SUCCESS);
  if (tables.empty()) return run();
  return s.whole([&] {
    GoneRows rows(s, tables);
    const int32_t status = run();
    return status ? status : rows.settle();
  });
}

}  // namespace kob::store
