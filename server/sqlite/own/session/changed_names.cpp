/*
 * Finds out which tables and columns have been renamed, dropped or replaced since the catalogue
 * last noted them. When something is renamed, SQLite rewrites the names in triggers, indexes and
 * views, while the rows of the catalogue keep the old ones, so the two are held against each
 * other. find_changes() reads the schema once into Schema and passes it to one comparison after
 * another, and these collect renames, ids of gone entries and flags in one Changes. Most marks are
 * found by the id of their catalogue row, those of texts by the name of their index. Some
 * comparisons also set lacks_marks in the session, where a mark is absent or out of date.
 */
#include "own/session/changed_names.h"

#include <algorithm>
#include <initializer_list>
#include <set>
#include <unordered_map>
#include <utility>

#include "base/protocol/registration_record.h"
#include "base/system/decimal.h"
#include "own/database/stored_sql.h"
#include "own/rasters/former_triggers.h"
#include "own/tables/column_marks.h"
#include "own/tables/fulltext.h"
#include "own/tables/renumbered_rows.h"
#include "own/tables/row_id_column.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

// Each holds a catalogue table, its column with the name of a user's column, and the key that
// finds the row again. kob_fulltext is made without a key of its own, so its rowid serves.
constexpr Field kShapes{"kob_layers", "spatial_column", "layer_id"},
    kRowIds{"kob_registry", "rowid_column", "reg_id"},
    kImages{"kob_raster_columns", "column_name", "column_id"},
    kTexts{"kob_fulltext", "column_name", "rowid"};

// --- Marks --------------------------------------------------------------------------------------

struct Mark {
  // The table that a trigger or index belongs to, by its present name. For a view SQLite gives the
  // view's own name here, so its table has to be read from the SQL.
  std::u16string table;
  std::string sql;
};

// The name that stands in a text of SQL behind some words.
std::u16string name_behind(std::string_view sql, std::initializer_list<std::string_view> words) {
  // The words must stand directly one after the other, and the first such place counts. With
  // {"kob_extent", "(", "NEW", "."} the text kob_extent(NEW."shape") gives shape. The result is
  // empty when the words are not found or nothing follows them.
  auto next = words.begin();
  for (Tokens token(sql); token; token.next()) {
    if (next == words.end()) return table_name(from_utf8(*token));
    next = token.is(*next) ? next + 1 : words.begin();
  }
  return u"";
}

std::string utf8(const Statement& row, int column) {
  // SQLite returns a null pointer for NULL, and no std::string may be made from one.
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row.get(), column));
  return text ? text : "";
}

// SQLite keeps the text of a view together with the comments in it, so a comment can serve as a
// sign. It has to come along with a read from a quoted table of main.
bool is_former_view(std::string_view sql) {
  return sql.find("/* kob_") != sql.npos && sql.find(" FROM main.\"") != sql.npos;
}

// What the schema says of tables, triggers and marks, read once: each connection asks. Each R-tree
// has four tables, which nobody asks for.
class Schema {
 public:
  explicit Schema(Session& s) {
    // The text of a trigger comes only for the kinds that serve as marks, and is NULL for the
    // others, whose name and table are still wanted for the late triggers. GLOB takes an
    // underscore literally, where LIKE would let it stand for any character.
    Statement row = s.database.prepare(
        "SELECT type, name, tbl_name, CASE WHEN type <> 'trigger' OR name GLOB 'kob_insert_*' OR "
        "name GLOB 'kob_table_*' OR name GLOB 'kob_vbase_INSERT_*' OR name GLOB "
        "'kob_archive_insert_*' OR name GLOB 'kob_branch_insert_*' OR name GLOB "
        "'kob_raster_added_*' OR name GLOB 'kob_text_insert_*' THEN sql END FROM sqlite_schema "
        "WHERE CASE type WHEN 'table' THEN name NOT GLOB 'kob_*index_*' WHEN 'index' THEN name "
        "GLOB 'kob_raster_rows_*' OR name GLOB 'kob_history_*' ELSE 1 END ORDER BY rowid");
    while (row.step()) {
      const std::string type = utf8(row, 0);
      std::string name = utf8(row, 1);
      if (type == "trigger") late_triggers_.add(name, row.bytes(2));
      // A NULL text keeps the other triggers out of the marks. The name is copied here and moved
      // into a set further down, so this has to come first.
      const bool is_mark = type != "table" && name.starts_with("kob_") && !row.is_null(3);
      if (is_mark) marks_.emplace(name, Mark{row.text(2), utf8(row, 3)});
      if (type == "table")
        tables_.insert(std::move(name));
      else if (type == "view")
        views_.insert(std::move(name));
      // The name may have been moved away by now, so it is taken from the row again.
      if (type == "view" && is_former_view(row.bytes(3))) former_views_.push_back(row.text(1));
    }
    // step() also ends the loop when it fails; the code tells that from the end of the rows.
    is_complete_ = row.code() == SQLITE_DONE;
  }

  // Without all of them nobody may say that one is missing.
  bool is_complete() const { return is_complete_; }
  // For "kob_insert_" and 7 this looks up kob_insert_7. The pointer leads into this Schema and
  // must not outlive it; it is null when there is no such mark.
  const Mark* mark(const char* kind, int64_t number) const {
    const auto found = marks_.find(kind + std::to_string(number));
    return found == marks_.end() ? nullptr : &found->second;
  }
  const std::unordered_map<std::string, Mark>& marks() const { return marks_; }
  bool has_table(std::u16string_view name) const { return tables_.contains(to_utf8(name)); }
  bool has(std::u16string_view name) const {
    return has_table(name) || views_.contains(to_utf8(name));
  }
  const std::vector<std::u16string>& former_views() const { return former_views_; }
  const TableNames& late_triggers() const { return late_triggers_.tables(); }

 private:
  std::unordered_map<std::string, Mark> marks_;
  std::set<std::string, LessIgnoringCase> tables_, views_;
  std::vector<std::u16string> former_views_;
  LateTriggers late_triggers_;
  bool is_complete_ = false;
};

// --- Comparing ----------------------------------------------------------------------------------

// The letters count, too: the counter of row ids goes by them.
void compare_tables(Changes* changes, std::u16string_view from, std::u16string_view to) {
  // Several catalogues may name the same table. The old name is the key, so they share one entry,
  // and find_gone() looks there for names that were only changed.
  if (from != to) changes->tables[to_utf8(from)] = to;
}
// An empty new name means that the mark told none, and then nothing is noted. Unlike with tables,
// a change from "Shape" to "SHAPE" does not count.
void compare_columns(Changes* changes, const Field& field, int64_t number,
                     std::u16string_view table, std::u16string_view from, std::u16string_view to) {
  if (!to.empty() && !is_same_name(from, to))
    changes->columns.push_back(
        {field, number, std::u16string(table), std::u16string(from), std::u16string(to)});
}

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
    // A trigger goes with its table, but a view may still name one that is gone. Without either
    // mark the name is empty and no table is found, so such a layer is given up too.
    if (!schema.has_table(table)) {
      changes->layers.push_back(id);
      continue;
    }
    // Clients may have named the table in other letters.
    if (!is_same_name(row.text(1), table)) compare_tables(changes, row.text(1), table);
    compare_columns(changes, kShapes, id, table, row.text(2), column);
  }
}

bool is_key(Session& s, std::u16string_view table, std::u16string_view column) {
  return s.database.key_column(table, column).is_key;
}
// The first INTEGER column of the primary key, which is where a renamed row id column is looked
// for. Empty when there is none, and compare_columns() then notes nothing.
std::u16string key_of(Session& s, std::u16string_view table) {
  Statement key = s.database.prepare(
      "SELECT name FROM pragma_table_info(?) WHERE pk AND type = 'INTEGER' COLLATE NOCASE");
  return key.bind(1, table).step() ? key.text(0) : u"";
}

// Have the changes of a table all its columns, by the names that they have now?
bool has_columns_of_states(Session& s, std::string_view mark, std::u16string_view table,
                           const VersionedTable& versions) {
  Names present;
  for (const ColumnOfTable& column : columns_of(s, table)) present.push_back(column.name);
  const Names old = names_in_changes(s, versions);
  if (!tells_columns(mark, old)) s.lacks_marks = true;
  // Equal lists are not enough, since a name may have passed to another column. Following the old
  // names through the mark has to lead to the same list.
  return old == present && follow_names(mark, old, present) == present;
}

// By which a registered table is known again, or null. Stores of earlier releases have no mark for
// the registration itself, and views never have one.
const Mark* mark_of_registration(Session& s, const Schema& schema, int64_t id,
                                 std::u16string_view table) {
  const Mark* mark = schema.mark("kob_table_", id);
  // Views are not among the tables here, so a registered view does not count as lacking its mark.
  if (!mark && schema.has_table(table)) s.lacks_marks = true;
  for (const char* other : {"kob_vbase_INSERT_", "kob_archive_insert_", "kob_branch_insert_"})
    if (!mark) mark = schema.mark(other, id);
  return mark;
}

// Empty also when the store has no kob_archives: the statement is not ok then, and the loop does
// not begin.
std::set<int64_t> archived_registrations(Session& s) {
  std::set<int64_t> archived;
  Statement row = s.database.prepare("SELECT reg_id FROM kob_archives");
  while (row.ok() && row.step()) archived.insert(row.number(0));
  return archived;
}

void compare_registrations(Session& s, const Schema& schema, Changes* changes) {
  const std::set<int64_t> archived = archived_registrations(s);
  Statement row = s.database.prepare(
      "SELECT reg_id, table_name, rowid_column, object_flags FROM kob_registry ORDER BY reg_id");
  while (row.ok() && row.step()) {
    const int64_t id = row.number(0);
    const bool has_branches = schema.has_table(u"kob_b" + decimal(id));
    const VersionedTable versions{static_cast<int32_t>(id), {}, {}, {}, has_branches};
    const bool has_versions = schema.has_table(from_utf8(versions.changes())),
               has_ids = row.number(3) & registration_flag::kRowId;
    const Mark* const mark = mark_of_registration(s, schema, id, row.text(1));
    const std::u16string table = mark ? mark->table : row.text(1), ids = row.text(2);
    // A table with versions or an archive should have left a trigger as its mark. When that is
    // missing, whatever has the name now is taken for another table, and the registration for
    // gone.
    const bool is_known = mark || (!has_versions && !archived.contains(id) && schema.has(table));
    const bool lacks_ids =
        has_ids && schema.has_table(table) && !is_key(s, table, ids) && !find_column(s, table, ids);
    // Without a mark only the name speaks for the table, so one that lacks the registered row id
    // column is not taken for the same. With a mark it is the same table, and the column must have
    // got another name.
    if (!is_known || (!mark && lacks_ids)) {
      changes->registrations.push_back(id);
      continue;
    }
    compare_tables(changes, row.text(1), table);
    if (!mark && has_ids && schema.has_table(table) && !is_row_id(s, table, ids))
      changes->row_ids.push_back(id);
    // If OBJECTID was registered and the key is now called id, this notes the change from OBJECTID
    // to id.
    if (lacks_ids) compare_columns(changes, kRowIds, id, table, ids, key_of(s, table));
    // The mark can't be null here: a registration with versions but no mark is not known and has
    // left the loop above.
    if (has_versions && !has_columns_of_states(s, mark->sql, table, versions))
      changes->have_other_columns = true;
  }
}

void compare_rasters(Session& s, const Schema& schema, Changes* changes) {
  Statement row = s.database.prepare(
      "SELECT column_id, table_name, column_name FROM kob_raster_columns ORDER BY column_id");
  while (row.ok() && row.step()) {
    const int64_t id = row.number(0);
    const Mark *index = schema.mark("kob_raster_rows_", id),
               *trigger = schema.mark("kob_raster_added_", id);
    // The column is still watched, but its trigger is of the kind that renewed_triggers_sql()
    // replaces.
    if (trigger && needs_new_sqlite(trigger->sql)) s.lacks_marks = true;
    // SQLite drops an index along with its table, so without the index the raster column counts as
    // gone.
    if (!index) {
      changes->rasters.push_back(id);
      continue;
    }
    if (!is_same_name(row.text(1), index->table))
      compare_tables(changes, row.text(1), index->table);
    // The index reads CREATE INDEX kob_raster_rows_5 ON "t" ("image"), so the first bracket is
    // followed by the column's present name.
    compare_columns(changes, kImages, id, index->table, row.text(2),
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
  // Columns 2 to 4 are from_column, to_column and rowid_column in the query of compare_archives(),
  // whose order must stay in step with this.
  for (int i = 0; i < 3; ++i) row.bind(3 + i, archive.text(2 + i));
  return row.step() && row.number(0);
}

// Two columns may have exchanged their names, or one may be new whose name the history has from
// before. Only the trigger tells, in which SQLite has changed what it reads of the table, and not
// where it writes that in the history.
bool writes_all(Session& s, const Mark& trigger) {
  // After "a" and "b" have exchanged names the trigger writes NEW."b" into "a", and the first pair
  // already differs.
  const TriggerInsert insert = insert_of(trigger.sql);
  // std::equal() is given no end for the values, so it must not run beyond the shorter list.
  const size_t count = std::min(insert.columns.size(), insert.values.size());
  return std::equal(insert.columns.begin(), insert.columns.begin() + count, insert.values.begin(),
                    [](const auto& a, const auto& b) { return is_same_name(a, b); }) &&
         std::ranges::all_of(columns_of(s, trigger.table), [&](const ColumnOfTable& column) {
           // A column that was added after the trigger was made is in none of its values.
           return std::ranges::any_of(insert.values, [&](const std::u16string& name) {
             return is_same_name(name, column.name);
           });
         });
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
    compare_tables(changes, row.text(1), index->table);
    // The trigger of a table with versions mentions kob_states. For registration 12 that must
    // agree with whether kob_v12 exists, or the trigger was made for the other case.
    const bool knows_states = trigger->sql.find("kob_states") != std::string::npos;
    if (knows_states != schema.has_table(u"kob_v" + decimal(id)) || !writes_all(s, *trigger) ||
        !fits_history(s, trigger->table, index->table, row))
      changes->have_other_columns = true;
  }
}

// The trigger puts the new row into the index, whose columns keep the names that the table had:
// INSERT INTO "MVL_fts_t" (rowid, "a") VALUES (NEW.rowid, NEW."b"). So "a" is "b" now.
struct TextMark {
  std::u16string index, table;
  std::vector<std::u16string> old_columns, columns;
  // Points into the text of the Mark, which the Schema owns, so it is valid only as long as that
  // is.
  std::string_view sql;
};
TextMark read_text_mark(const Mark& trigger) {
  const TriggerInsert insert = insert_of(trigger.sql);
  TextMark mark{insert.table, trigger.table, insert.columns, insert.values, trigger.sql};
  // compare_texts() walks both lists with one index, so they get the same length. Values that are
  // missing become empty names, which compare_columns() passes over.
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
    // The index keeps its name when the table is renamed. If t has become u, the catalogue still
    // says t, which leads to MVL_fts_t, and the trigger there belongs to u.
    const auto mark = std::ranges::find_if(
        marks, [&](const TextMark& known) { return is_same_name(known.index, index); });
    // Only where neither the table nor a column has a new name can the text of the trigger be
    // judged by the names in the catalogue.
    const bool is_outdated = mark != marks.end() && is_same_name(table, mark->table) &&
                             mark->old_columns == mark->columns &&
                             !takes_words(s, table, column, mark->sql);
    if (mark == marks.end() || is_outdated) {
      if (changes->texts.empty() || changes->texts.back() != table) changes->texts.push_back(table);
      continue;
    }
    if (!is_same_name(table, mark->table)) compare_tables(changes, table, mark->table);
    for (size_t i = 0; i < mark->columns.size(); ++i)
      if (is_same_name(mark->old_columns[i], column))
        compare_columns(changes, kTexts, row.number(0), mark->table, column, mark->columns[i]);
  }
}

// A new table with the name must not get the comment of the old one.
void find_gone(Session& s, const Schema& schema, Changes* changes) {
  // A name that stands in two of these catalogues is listed twice.
  for (const char* catalogue : {"kob_comments", "kob_columns", "kob_registry"}) {
    Statement row = s.database.prepare(std::string("SELECT DISTINCT table_name FROM ") + catalogue);
    while (row.ok() && row.step())
      if (const std::u16string table = row.text(0);
          !schema.has(table) && !changes->tables.contains(to_utf8(table)))
        changes->gone.push_back(table);
  }
}

}  // namespace

// False means that the schema could not be read to its end. Nothing has been noted in changes
// then, since what was not read would pass for gone.
bool find_changes(Session& s, Changes* changes) {
  const OneLook look(s.database);
  const Schema schema(s);
  if (!schema.is_complete()) return false;
  compare_layers(s, schema, changes);
  compare_registrations(s, schema, changes);
  compare_rasters(s, schema, changes);
  compare_archives(s, schema, changes);
  compare_texts(s, schema, changes);
  // Has to come after the comparisons, which note the renamed tables: before them a renamed table
  // would count as gone.
  find_gone(s, schema, changes);
  const bool tells_numbers = schema.has_table(kRowNumbers);
  if (!tells_numbers) s.lacks_marks = true;  // earlier releases had none
  changes->are_rows_renumbered = tells_numbers && are_rows_renumbered(s);
  // Former views and late triggers are passed on only where the store can be written; the
  // differences in names are of use to a reader too.
  if (s.database.is_read_only()) return true;
  changes->former_views = schema.former_views();
  changes->late_triggers = schema.late_triggers();
  return true;
}

}  // namespace kob::store
