#include "server/sqlite/session/foreign_changes.h"

#include <algorithm>
#include <initializer_list>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "client/protocol/registration_record.h"
#include "server/sqlite/database/columns.h"
#include "server/sqlite/database/sql_tokens.h"
#include "server/sqlite/layers/layer_index.h"
#include "server/sqlite/rasters/raster_columns.h"
#include "server/sqlite/session/catalogue.h"
#include "server/sqlite/session/names.h"
#include "server/sqlite/tables/fulltext.h"
#include "server/sqlite/tables/tables.h"
#include "server/sqlite/versions/found_histories.h"
#include "server/sqlite/versions/versioned_tables.h"

namespace kob::sqlite {
namespace {

// --- Marks --------------------------------------------------------------------------------------

struct Mark {
  std::u16string table;
  std::string sql;
};

// The name that stands in a text of SQL behind some words.
std::u16string name_behind(std::string_view sql, std::initializer_list<std::string_view> words) {
  auto next = words.begin();
  for (Tokens token(sql); token; token.next()) {
    if (next == words.end()) return table_name(from_utf8(*token));
    next = token.is(*next) ? next + 1 : words.begin();
  }
  return u"";
}

// What the schema says of tables and marks, read once: each connection asks.
class Schema {
 public:
  explicit Schema(Session& s) {
    Statement row = s.database.prepare(
        "SELECT type, name, tbl_name, sql FROM sqlite_schema WHERE type IN ('table', 'view') OR "
        "name GLOB 'kob_insert_*' OR name GLOB 'kob_table_*' OR name GLOB 'kob_vbase_INSERT_*' OR "
        "name GLOB 'kob_archive_insert_*' OR name GLOB 'kob_raster_rows_*' OR name GLOB "
        "'kob_history_*' OR name GLOB 'kob_text_insert_*'");
    while (row.step()) {
      const std::u16string type = row.text(0);
      const std::string name = to_utf8(row.text(1));
      if (type == u"table") {
        tables_.insert(name);
      } else if (type == u"view") {
        views_.insert(name);
      }
      if (type != u"table" && name.starts_with("kob_"))
        marks_[name] = {row.text(2), to_utf8(row.text(3))};
    }
    is_complete_ = row.code() == SQLITE_DONE;
  }

  // Without all of them nobody may say that one is missing.
  bool is_complete() const { return is_complete_; }
  const Mark* mark(const char* kind, int64_t number) const {
    const auto found = marks_.find(kind + std::to_string(number));
    return found == marks_.end() ? nullptr : &found->second;
  }
  const std::map<std::string, Mark>& marks() const { return marks_; }
  bool has_table(std::u16string_view name) const { return tables_.contains(to_utf8(name)); }
  bool has(std::u16string_view name) const {
    return has_table(name) || views_.contains(to_utf8(name));
  }

 private:
  std::map<std::string, Mark> marks_;
  std::set<std::string, LessIgnoringCase> tables_, views_;
  bool is_complete_ = false;
};

// --- What has changed ---------------------------------------------------------------------------

// Where a catalogue names a column: in this field of the row with this number.
struct Field {
  const char *catalogue, *name, *key;
};
constexpr Field kShapes{"kob_layers", "spatial_column", "layer_id"},
    kRowIds{"kob_registry", "rowid_column", "reg_id"},
    kImages{"kob_raster_columns", "column_name", "column_id"},
    kTexts{"kob_fulltext", "column_name", "rowid"};
struct NamedColumn {
  Field field;
  int64_t number;
  std::u16string table, from, to;
};

struct Changes {
  std::map<std::string, std::u16string, LessIgnoringCase> tables;  // their present names by the old
  std::vector<NamedColumn> columns;
  // Without a mark, by their numbers. Full-text indexes have none but that of their table.
  std::vector<int64_t> layers, registrations, rasters, archives;
  std::vector<std::u16string> texts;
  bool have_other_columns = false;  // those of states and histories

  bool empty() const {
    return tables.empty() && columns.empty() && layers.empty() && registrations.empty() &&
           rasters.empty() && archives.empty() && texts.empty() && !have_other_columns;
  }
  // The letters count, too: the counter of row ids goes by them.
  void compare_tables(std::u16string_view from, std::u16string_view to) {
    if (from != to) tables[to_utf8(from)] = to;
  }
  void compare_columns(const Field& field, int64_t number, std::u16string_view table,
                       std::u16string_view from, std::u16string_view to) {
    if (!to.empty() && !is_same_name(from, to))
      columns.push_back(
          {field, number, std::u16string(table), std::u16string(from), std::u16string(to)});
  }
};

void compare_layers(Session& s, const Schema& schema, Changes* changes) {
  Statement row = s.database.prepare(
      "SELECT layer_id, table_name, spatial_column FROM kob_layers ORDER BY layer_id");
  while (row.ok() && row.step()) {
    const int64_t id = row.number(0);
    std::u16string table, column;
    if (const Mark* trigger = schema.mark("kob_insert_", id)) {
      table = trigger->table;
      column = name_behind(trigger->sql, {"kob_extent", "(", "NEW", "."});
    } else if (const Mark* view = schema.mark("kob_index_", id)) {
      // It stays when its table goes.
      table = name_behind(view->sql, {"FROM"});
      column = name_behind(view->sql, {"kob_extent", "("});
    }
    if (!schema.has_table(table)) {
      changes->layers.push_back(id);
      continue;
    }
    // Clients may have named the table in other letters.
    if (!is_same_name(row.text(1), table)) changes->compare_tables(row.text(1), table);
    changes->compare_columns(kShapes, id, table, row.text(2), column);
  }
}

bool is_key(Session& s, std::u16string_view table, std::u16string_view column) {
  return s.database.key_column(table, column).is_key;
}
std::u16string key_of(Session& s, std::u16string_view table) {
  Statement key = s.database.prepare(
      "SELECT name FROM pragma_table_info(?) WHERE pk AND type = 'INTEGER' COLLATE NOCASE");
  return key.bind(1, table).step() ? key.text(0) : u"";
}

// Has the table all columns that the one of its states has, in the same places?
bool has_columns_of_states(Session& s, std::u16string_view table, int64_t registration) {
  constexpr char kNames[] =
      "SELECT group_concat(name, '\"') FROM pragma_table_xinfo(?) WHERE name NOT IN ('kob_vid', "
      "'kob_state', 'kob_gone')";
  Statement own = s.database.prepare(kNames), changed = s.database.prepare(kNames);
  own.bind(1, table);
  changed.bind(1, "kob_v" + std::to_string(registration));
  return own.step() && changed.step() && own.text(0) == changed.text(0);
}

void compare_registrations(Session& s, const Schema& schema, Changes* changes) {
  std::set<int64_t> archived;
  Statement archives = s.database.prepare("SELECT reg_id FROM kob_archives");
  while (archives.ok() && archives.step()) archived.insert(archives.number(0));
  Statement row = s.database.prepare(
      "SELECT reg_id, table_name, rowid_column, object_flags FROM kob_registry ORDER BY reg_id");
  while (row.ok() && row.step()) {
    const int64_t id = row.number(0);
    const bool has_versions = schema.has_table(u"kob_v" + from_utf8(std::to_string(id))),
               has_ids = row.number(3) & registration_flag::kRowId;
    const Mark* mark = schema.mark("kob_table_", id);
    for (const char* other : {"kob_vbase_INSERT_", "kob_archive_insert_"})
      if (!mark) mark = schema.mark(other, id);
    const std::u16string table = mark ? mark->table : row.text(1), ids = row.text(2);
    const bool is_known = mark || (!has_versions && !archived.contains(id) && schema.has(table));
    const bool lacks_ids =
        has_ids && schema.has_table(table) && !is_key(s, table, ids) && !find_column(s, table, ids);
    if (!is_known || (!mark && lacks_ids)) {
      changes->registrations.push_back(id);
      continue;
    }
    changes->compare_tables(row.text(1), table);
    if (lacks_ids) changes->compare_columns(kRowIds, id, table, ids, key_of(s, table));
    if (has_versions && !has_columns_of_states(s, table, id)) changes->have_other_columns = true;
  }
}

void compare_rasters(Session& s, const Schema& schema, Changes* changes) {
  Statement row = s.database.prepare(
      "SELECT column_id, table_name, column_name FROM kob_raster_columns ORDER BY column_id");
  while (row.ok() && row.step()) {
    const int64_t id = row.number(0);
    const Mark* index = schema.mark("kob_raster_rows_", id);
    if (!index) {
      changes->rasters.push_back(id);
      continue;
    }
    if (!is_same_name(row.text(1), index->table))
      changes->compare_tables(row.text(1), index->table);
    changes->compare_columns(kImages, id, index->table, row.text(2),
                             name_behind(index->sql, {"("}));
  }
}

// Does the history still have the columns of its table, and its own?
bool fits_history(Session& s, std::u16string_view table, std::u16string_view history,
                  const Statement& archive) {
  Statement row = s.database.prepare(
      "SELECT count(*) = 3 AND NOT EXISTS (SELECT 1 FROM pragma_table_xinfo(?1) WHERE name COLLATE "
      "NOCASE NOT IN (SELECT name FROM pragma_table_info(?2))) FROM pragma_table_info(?2) WHERE "
      "name COLLATE NOCASE IN (?3, ?4, ?5)");
  row.bind(1, table).bind(2, history);
  for (int i = 0; i < 3; ++i) row.bind(3 + i, archive.text(2 + i));
  return row.step() && row.number(0);
}

void compare_archives(Session& s, const Schema& schema, Changes* changes) {
  Statement row = s.database.prepare(
      "SELECT reg_id, history_table, from_column, to_column, a.rowid_column FROM kob_archives a "
      "JOIN kob_registry USING (reg_id) ORDER BY reg_id");
  while (row.ok() && row.step()) {
    const int64_t id = row.number(0);
    const Mark *index = schema.mark("kob_history_", id),
               *trigger = schema.mark("kob_archive_insert_", id);
    if (!trigger) continue;  // it goes with the registration
    if (!index) {
      changes->archives.push_back(id);
      continue;
    }
    changes->compare_tables(row.text(1), index->table);
    if (!fits_history(s, trigger->table, index->table, row)) changes->have_other_columns = true;
  }
}

// The trigger puts the new row into the index, whose columns keep the names that the table had:
// INSERT INTO "MVL_fts_t" (rowid, "a") VALUES (NEW.rowid, NEW."b"). So "a" is "b" now.
struct TextMark {
  std::u16string index, table;
  std::vector<std::u16string> old_columns, columns;
};
TextMark read_text_mark(const Mark& trigger) {
  TextMark mark{name_behind(trigger.sql, {"INSERT", "INTO"}), trigger.table, {}, {}};
  const auto read_names = [](Tokens& token, const char* end, std::vector<std::u16string>* names) {
    for (; token && !token.is(end); token.next())
      if ((*token).starts_with('"')) names->push_back(table_name(from_utf8(*token)));
  };
  Tokens token(trigger.sql);
  while (token && !token.is("INTO")) token.next();
  while (token && *token != "(") token.next();
  read_names(token, "VALUES", &mark.old_columns);
  read_names(token, "END", &mark.columns);
  mark.columns.resize(mark.old_columns.size());
  return mark;
}

void compare_texts(Session& s, const Schema& schema, Changes* changes) {
  std::vector<TextMark> marks;
  for (const auto& [name, trigger] : schema.marks())
    if (name.starts_with("kob_text_insert_")) marks.push_back(read_text_mark(trigger));
  Statement row = s.database.prepare("SELECT rowid, table_name, column_name FROM kob_fulltext");
  while (row.ok() && row.step()) {
    const std::u16string table = row.text(1), column = row.text(2), index = u"MVL_fts_" + table;
    const auto mark = std::ranges::find_if(
        marks, [&](const TextMark& known) { return is_same_name(known.index, index); });
    if (mark == marks.end()) {
      if (changes->texts.empty() || changes->texts.back() != table) changes->texts.push_back(table);
      continue;
    }
    if (!is_same_name(table, mark->table)) changes->compare_tables(table, mark->table);
    for (size_t i = 0; i < mark->columns.size(); ++i)
      if (is_same_name(mark->old_columns[i], column))
        changes->compare_columns(kTexts, row.number(0), mark->table, column, mark->columns[i]);
  }
}

// False when nobody can know.
bool find_changes(Session& s, Changes* changes) {
  const Schema schema(s);
  if (!schema.is_complete()) return false;
  compare_layers(s, schema, changes);
  compare_registrations(s, schema, changes);
  compare_rasters(s, schema, changes);
  compare_archives(s, schema, changes);
  compare_texts(s, schema, changes);
  return true;
}

// --- Following ----------------------------------------------------------------------------------

// Has another table, which had another name before, that of one that is gone?
bool is_taken(const Changes& changes, std::u16string_view table) {
  return std::ranges::any_of(changes.tables,
                             [&](const auto& moved) { return is_same_name(moved.second, table); });
}

bool has_values(Session& s, std::u16string_view table, std::u16string_view column) {
  return s.database
      .prepare("SELECT 1 FROM " + quoted(table) + " WHERE " + quoted(column) +
               " IS NOT NULL LIMIT 1")
      .step();
}

// Drops what is there of these, all with the same number. `is_same_table` is set when any was on
// the table itself: then somebody has dropped the mark alone, and the table is the one that it was.
int32_t drop_rest(Session& s, std::initializer_list<const char*> kinds, int64_t number,
                  bool* is_same_table) {
  std::string sql;
  Statement row = s.database.prepare(
      "SELECT type, tbl_name <> name FROM sqlite_schema WHERE type IN ('table', 'view', 'index', "
      "'trigger') AND name = ?");
  for (const char* kind : kinds) {
    const std::string name = kind + std::to_string(number);
    if (row.bind(1, std::string_view(name)).step()) {
      sql += "DROP " + to_utf8(row.text(0)) + " " + name + ";";
      *is_same_table |= row.number(1) != 0;
    }
    row.reset();
  }
  return s.run(sql.c_str());
}

// A column whose values are shapes of the layer is its column, and gets a new index. With any other
// the layer ends, or an application that makes one there would be told that it has one.
int32_t restore_layer(Session& s, const Changes& changes, int64_t id) {
  const LayerPtr layer = layer_by_id(s, id);
  if (!layer) return why_not_found(s, GXE_SUCCESS);
  const std::u16string_view table = view(layer->info.table),
                            column = view(layer->info.spatial_column);
  bool is_same = false;
  if (int32_t status =
          drop_rest(s, {"kob_update_", "kob_delete_", "kob_replace_", "kob_rows_", "kob_index_"},
                    id, &is_same))
    return status;
  if (!is_taken(changes, table) && declaration_in(s, table, column) &&
      (is_same || has_values(s, table, column))) {
    if (!s.whole([&] { return make_index(s, layer->info, layer->id()); })) return GXE_SUCCESS;
    s.has_failed = false;
    if (is_same) return leave_without_index(s, *layer);  // it has other values, too
  }
  s.layers.clear();
  return change_catalogue(s, "DELETE FROM kob_layers WHERE layer_id = ?", id);
}

int32_t restore_rasters(Session& s, const Changes& changes, int64_t id) {
  const auto column = find_raster_column(s, id);
  if (!column) return why_not_found(s, GXE_SUCCESS);
  bool is_same = false;
  if (int32_t status = drop_rest(s, {"kob_raster_deleted_", "kob_raster_changed_"}, id, &is_same))
    return status;
  const auto declared = declaration_in(s, column->table, column->name);
  if (!is_taken(changes, column->table) && declared && is_same_name(*declared, u"raster"))
    return watch_raster_column(s, *column);
  // The pixels stay: they are all that is left of the images.
  return change_catalogue(s, "DELETE FROM kob_raster_columns WHERE column_id = ?", id);
}

int32_t restore_unmarked(Session& s, const Changes& changes) {
  for (const int64_t id : changes.registrations)
    if (int32_t status = leave_changes(s, id)) return status;
  for (const int64_t id : changes.archives)
    if (int32_t status = restore_history(s, id)) return status;
  for (const int64_t id : changes.layers)
    if (int32_t status = restore_layer(s, changes, id)) return status;
  for (const int64_t id : changes.rasters)
    if (int32_t status = restore_rasters(s, changes, id)) return status;
  for (const std::u16string& table : changes.texts)
    if (int32_t status =
            is_taken(changes, table) ? drop_fulltext(s, table) : restore_fulltext(s, table))
      return status;
  return GXE_SUCCESS;
}

std::u16string between(size_t number) {
  return u"kob_renamed_" + from_utf8(std::to_string(number));
}

// Names may have been exchanged: so each table first gets one that no other has.
int32_t rename_tables(Session& s, const Changes& changes) {
  size_t i = 0;
  for (const auto& [from, to] : changes.tables)
    if (int32_t status = rename_entries(s, from_utf8(from), between(i++))) return status;
  i = 0;
  for (const auto& [from, to] : changes.tables) {
    // What is still known under the name belongs to a table that has gone.
    int32_t status = forget_entries(s, to);
    if (!status) status = rename_entries(s, between(i++), to);
    if (status) return status;
  }
  return GXE_SUCCESS;
}

int32_t rename_columns(Session& s, const Changes& changes) {
  const auto rename = [&](const NamedColumn& column, std::u16string_view name) {
    const auto& [catalogue, field, key] = column.field;
    return change_catalogue(
        s, std::string("UPDATE ") + catalogue + " SET " + field + " = ? WHERE " + key + " = ?",
        name, column.number);
  };
  size_t i = 0;
  for (const NamedColumn& column : changes.columns)
    if (int32_t status = rename(column, between(i++))) return status;
  for (const NamedColumn& column : changes.columns) {
    int32_t status = rename(column, column.to);
    if (!status)
      status = change_catalogue(
          s, "UPDATE kob_columns SET column_name = ? WHERE table_name = ? AND column_name = ?",
          column.to, column.table, column.from);
    if (status) return status;
  }
  return GXE_SUCCESS;
}

int32_t follow(Session& s) {
  Changes changes;
  if (!find_changes(s, &changes)) return s.dbms_error();
  int32_t status = restore_unmarked(s, changes);
  if (!status) status = rename_tables(s, changes);
  if (!status) status = rename_columns(s, changes);
  s.layers.clear();
  s.versioned_schema = -1;
  if (!status) status = drop_lost_columns(s);
  if (!status) status = follow_versioned_tables(s);
  if (!status) status = follow_histories(s);
  return status ? status : renew_fulltext(s);
}

// --- Stores that can't be written ---------------------------------------------------------------

// A field of a catalogue as it would be after follow().
std::string present_value(const Changes& changes, std::string_view catalogue,
                          const std::u16string& field) {
  const std::string name = quoted(field);
  std::string cases;
  if (field == u"table_name" || field == u"history_table")
    for (const auto& [from, to] : changes.tables)
      cases += " WHEN " + name + " = " + as_value(from_utf8(from)) + " COLLATE NOCASE THEN " +
               as_value(to);
  for (const NamedColumn& column : changes.columns)
    if (catalogue == column.field.catalogue && field == from_utf8(column.field.name))
      cases += std::string(" WHEN ") + column.field.key + " = " + std::to_string(column.number) +
               " THEN " + as_value(column.to);
  if (cases.empty()) return name;
  return "(CASE" + cases + " ELSE " + name + " END) COLLATE NOCASE AS " + name;
}

// SQLite looks for a name among the temporary tables first. There it finds the catalogues with the
// present names, and without registrations whose versions or history are those of another table.
// Full-text indexes go by the names of their tables: that of a renamed one is not found. And states
// of a table can't be read ("no such column") when one of its columns has another name.
int32_t show_present_names(Session& s, const Changes& changes) {
  std::string others = "0";
  for (const int64_t id : changes.registrations) others += ", " + std::to_string(id);
  std::string sql;
  for (const std::string catalogue : {"kob_layers", "kob_registry", "kob_comments", "kob_columns",
                                      "kob_metadata", "kob_raster_columns", "kob_archives"}) {
    std::string fields;
    for (const ColumnOfTable& field : columns_of(s, from_utf8(catalogue)))
      fields += (fields.empty() ? "" : ", ") + present_value(changes, catalogue, field.name);
    if (fields.empty()) continue;
    sql += "CREATE TEMP VIEW " + catalogue + " AS SELECT " + fields + " FROM main." + catalogue;
    if (catalogue == "kob_registry") sql += " WHERE reg_id NOT IN (" + others + ")";
    sql += ";";
  }
  return s.run(sql.c_str());
}

std::string mark_sql(int64_t registration, std::u16string_view table) {
  return "CREATE TRIGGER kob_table_" + std::to_string(registration) + " AFTER UPDATE OF rowid ON " +
         quoted(table) + " WHEN 0 BEGIN SELECT 0; END;";
}

// Of tables that can have a mark and have none.
std::string missing_marks_sql(Session& s) {
  std::string sql;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, t.name FROM kob_registry JOIN sqlite_schema t ON t.name = table_name COLLATE "
      "NOCASE WHERE type = 'table' AND sql NOT LIKE 'CREATE VIRTUAL %' AND 'kob_table_' || reg_id "
      "NOT IN (SELECT name FROM sqlite_schema WHERE type = 'trigger')");
  while (row.ok() && row.step()) sql += mark_sql(row.number(0), row.text(1));
  return sql;
}

}  // namespace

int32_t mark_table(Session& s, int64_t registration, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE AND sql NOT "
      "LIKE 'CREATE VIRTUAL %'");
  const bool can_have_one = row.bind(1, table).step();
  row.reset();
  return can_have_one ? s.run(mark_sql(registration, table).c_str()) : GXE_SUCCESS;
}

void mark_tables(Session& s) {
  if (missing_marks_sql(s).empty()) return;
  sqlite3_busy_timeout(s.database.get(), 0);
  s.whole([&] { return s.run(missing_marks_sql(s).c_str()); });
}

int32_t follow_foreign_changes(Session& s) {
  Changes changes;
  if (!find_changes(s, &changes)) return s.dbms_error();
  if (changes.empty()) return GXE_SUCCESS;
  const int32_t status = s.database.is_read_only() ? show_present_names(s, changes)
                                                   : s.whole([&] { return follow(s); });
  // What can't be followed must not keep anybody from all the rest of the store.
  const int reason = s.has_failed ? s.error_number & 0xff : SQLITE_ERROR;
  return reason == SQLITE_ERROR || reason == SQLITE_CONSTRAINT ? GXE_SUCCESS : status;
}

}  // namespace kob::sqlite
