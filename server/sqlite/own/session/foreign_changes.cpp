#include "own/session/foreign_changes.h"

#include <algorithm>
#include <initializer_list>

#include "base/system/decimal.h"
#include "own/database/stored_sql.h"
#include "own/layers/layer_index.h"
#include "own/rasters/former_triggers.h"
#include "own/session/catalogue.h"
#include "own/session/changed_names.h"
#include "own/tables/column_marks.h"
#include "own/tables/fulltext.h"
#include "own/tables/renumbered_rows.h"
#include "own/tables/row_id_column.h"
#include "own/tables/trigger_order.h"
#include "own/versions/found_histories.h"
#include "own/versions/history_columns.h"
#include "own/versions/versioned_tables.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// Has another table, which had another name before, that of one that is gone?
bool is_taken(const Changes& changes, std::u16string_view table) {
  return std::ranges::any_of(changes.tables, [&](const auto& moved) {
    return is_same_name(moved.second, table) && !is_same_word(moved.first, to_utf8(table));
  });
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
    if (!s.alone([&] { return make_index(s, layer->info, layer->id()); })) return GXE_SUCCESS;
    s.has_failed = false;
    if (is_same) return leave_without_index(s, *layer);  // it has other values, too
  }
  s.layers.forget();
  return change_catalogue(s, "DELETE FROM kob_layers WHERE layer_id = ?", id);
}

// Somebody may have filled the table with images of others while no trigger copied them.
int32_t watch_again(Session& s, const RasterColumn& column) {
  if (int32_t status = watch_raster_column(s, column)) return status;
  const std::string name = quoted(column.name);
  return s.run(("UPDATE " + quoted(column.table) + " SET " + name + " = " + name + " WHERE " +
                name + " IN (SELECT raster_id FROM kob_rasters WHERE column_id <> " +
                std::to_string(column.id) + ")")
                   .c_str());
}

int32_t restore_rasters(Session& s, const Changes& changes, int64_t id) {
  const auto column = find_raster_column(s, id);
  if (!column) return why_not_found(s, GXE_SUCCESS);
  if (int32_t status = unwatch_raster_column(s, *column)) return status;
  const auto declared = declaration_in(s, column->table, column->name);
  if (!is_taken(changes, column->table) && declared && is_same_name(*declared, u"raster"))
    return watch_again(s, *column);
  // The pixels stay: they are all that is left of the images.
  return change_catalogue(s, "DELETE FROM kob_raster_columns WHERE column_id = ?", id);
}

// The rows get the ids that they have in their column: by these clients know them.
int32_t restore_row_ids(Session& s, int64_t registration) {
  const std::u16string table = registered_table(s, static_cast<int32_t>(registration));
  const RowIdColumn ids = row_id_column(s, table);
  return ids.type == GX_ROWID_NONE ? GXE_SUCCESS
                                   : make_row_id_column(s, table, ids.name, ids.is_maintained(), 1);
}

// A disk that is full, or somebody who writes: it may go well at the next login. What the values of
// a column don't allow will not.
bool may_succeed_later(const Session& s) {
  const int reason = s.has_failed ? s.error_number & 0xff : SQLITE_ERROR;
  return reason != SQLITE_ERROR && reason != SQLITE_CONSTRAINT && reason != SQLITE_MISMATCH;
}

// What can't be done for one thing must not keep the others from being found, nor anybody from the
// store.
template <class Work>
int32_t attempt(Session& s, Work&& work) {
  s.has_failed = false;
  const int32_t status = s.alone(work);
  return status && may_succeed_later(s) ? status : GXE_SUCCESS;
}

int32_t restore_unmarked(Session& s, const Changes& changes) {
  int32_t status = GXE_SUCCESS;
  for (const int64_t id : changes.registrations)
    if (!status) status = attempt(s, [&] { return leave_changes(s, id); });
  for (const int64_t id : changes.archives)
    if (!status) status = attempt(s, [&] { return restore_history(s, id); });
  for (const int64_t id : changes.layers)
    if (!status) status = attempt(s, [&] { return restore_layer(s, changes, id); });
  for (const int64_t id : changes.rasters)
    if (!status) status = attempt(s, [&] { return restore_rasters(s, changes, id); });
  for (const std::u16string& table : changes.texts)
    if (!status)
      status = attempt(s, [&] {
        return is_taken(changes, table) ? drop_fulltext(s, table) : restore_fulltext(s, table);
      });
  for (const std::u16string& table : changes.gone)
    if (!status) status = forget_entries(s, table);
  return status;
}

std::u16string between(size_t number) {
  return u"kob_renamed_" + decimal(number);
}

// Names may have been exchanged: so each table first gets one that no other has.
int32_t rename_tables(Session& s, const Changes& changes) {
  for (const auto& [from, to] : changes.tables)
    if (int32_t status = note_replaced(s, from_utf8(from), to)) return status;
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
    for (const auto& [catalogue, field] : {std::pair{"kob_columns", "column_name"},
                                           {"kob_cells", "spatial_column"},
                                           {"kob_cell_statistics", "column_name"},
                                           {"kob_xml_columns", "column_name"}})
      if (!status)
        status = change_catalogue(s,
                                  std::string("UPDATE ") + catalogue + " SET " + field +
                                      " = ? WHERE table_name = ? AND " + field + " = ?",
                                  column.to, column.table, column.from);
    if (status) return status;
  }
  return GXE_SUCCESS;
}

// Each keeps the rest of its text, and its triggers: people make views of their own of that text.
int32_t renew_view(Session& s, const std::u16string& view) {
  constexpr std::string_view kFormer = " FROM main.\"", kPresent = " FROM \"";
  std::vector<std::string> parts;
  Statement row = s.database.prepare(
      "SELECT sql FROM main.sqlite_schema WHERE tbl_name = ? COLLATE NOCASE ORDER BY type <> "
      "'view'");
  for (row.bind(1, view); row.step();) parts.emplace_back(row.bytes(0));
  row.reset();
  for (size_t at = 0; !parts.empty() && (at = parts[0].find(kFormer, at)) != std::string::npos;)
    parts[0].replace(at, kFormer.size(), kPresent);
  const int32_t status = s.run(("DROP VIEW main." + quoted(view)).c_str());
  return status ? status : run_stored(s, parts);
}

int32_t fill_all_indexes(Session& s, std::u16string_view table) {
  const int32_t status = fill_indexes(s, table);
  return status ? status : fill_fulltext(s, table);
}

// Earlier releases, and other programs, let triggers of clients run before those of the server.
int32_t hear_of_rows(Session& s, std::u16string_view table) {
  const int32_t status = fill_all_indexes(s, table);
  const bool has_history = archived_table(s, table) && !versioned_table(s, table);
  return status || !has_history ? status : catch_up(s, table);
}

std::string missing_marks_sql(Session& s);

int32_t follow(Session& s) {
  // First of all: the layers of a history go by its columns, too.
  if (int32_t status = attempt(s, [&] { return rename_history_columns(s, ChangedBy::kOthers); }))
    return status;
  Changes changes;
  if (!find_changes(s, &changes)) return s.dbms_error();
  int32_t status = restore_unmarked(s, changes);
  if (!status) status = rename_tables(s, changes);
  if (!status) status = rename_columns(s, changes);
  for (const int64_t id : changes.row_ids)
    if (!status) status = attempt(s, [&] { return restore_row_ids(s, id); });
  s.layers.forget();
  s.versioned_schema = -1;
  if (!status)
    status = attempt(s, [&] {
      const int32_t failed = drop_lost_columns(s);
      return failed ? failed : follow_versioned_tables(s);
    });
  if (!status) status = attempt(s, [&] { return follow_histories(s); });
  for (const std::u16string& view : changes.former_views)
    if (!status) status = attempt(s, [&] { return renew_view(s, view); });
  if (!status) status = attempt(s, [&] { return renew_fulltext(s); });
  if (changes.are_rows_renumbered) {
    for (const std::u16string& table : renumbered_tables(s))
      if (!status) status = attempt(s, [&] { return fill_all_indexes(s, table); });
    if (!status) status = attempt(s, [&] { return settle_row_numbers(s); });
  }
  for (const std::u16string& table : changed_unheard(s, changes.late_triggers))
    if (!status) status = attempt(s, [&] { return hear_of_rows(s, table); });
  // Without one a table that was made anew would lose its registration with its next name.
  if (!status) status = attempt(s, [&] { return s.run(missing_marks_sql(s).c_str()); });
  return status ? status : attempt(s, [&] { return run_own_triggers_first(s); });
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

// The changes of a table with versions, as a SELECT with the columns that it has now. Empty where
// they have these themselves, or nobody can tell.
std::string present_columns(Session& s, const VersionedTable& table) {
  const Names old = names_in_changes(s, table);
  const std::optional<Names> names = present_names(s, table);
  if (!names) return "";
  Statement added = s.database.prepare(
      "SELECT ifnull(dflt_value, 'NULL') FROM pragma_table_info(?) WHERE name = ?");
  std::string columns;
  const std::vector<ColumnOfTable> all = columns_of(s, from_utf8(table.changes()));
  for (size_t i = 0; i < table.num_own_columns(); ++i) add_to(columns, quoted(all[i].name));
  bool is_other = false;
  for (const ColumnOfTable& column : table.columns) {
    const auto place = std::ranges::find(*names, column.name) - names->begin();
    const bool is_new = place == std::ssize(*names);
    std::string value = is_new ? "NULL" : quoted(old[place]);
    added.reset();
    if (is_new && added.bind(1, table.name).bind(2, column.name).step())
      value = "(" + std::string(added.bytes(0)) + "\n)";  // it may end with a comment
    is_other |= is_new || old[place] != column.name;
    add_to(columns, value + " AS " + quoted(column.name));
  }
  return is_other ? "SELECT " + columns + " FROM main." + table.changes() : "";
}

int32_t show_present_columns(Session& s) {
  std::vector<std::string> views;
  s.versioned_schema = -1;
  for (const VersionedPtr& table : versioned_tables(s))
    if (const std::string rows = present_columns(s, *table); !rows.empty())
      views.push_back("CREATE TEMP VIEW " + table->changes() + " AS " + rows);
  return run_stored(s, views, "temp");
}

// SQLite looks for a name among the temporary tables first. There it finds the catalogues with the
// present names, and without registrations whose versions or history are those of another table.
// Full-text indexes go by the names of their tables: that of a renamed one is not found.
int32_t show_present_names(Session& s, const Changes& changes) {
  std::string others = "0", given_up = "''";
  for (const int64_t id : changes.registrations) others += ", " + std::to_string(id);
  for (const auto& [from, _] : changes.tables) given_up += ", " + as_value(from_utf8(from));
  // What was noted before stays, or nobody has noted anything yet.
  std::string sql =
      "CREATE TEMP VIEW kob_replaced_tables AS " +
      replaced_tables_sql("reg_id IN (" + others + ") OR table_name IN (" + given_up + ")") +
      (exists(s, u"kob_replaced_tables")
           ? " UNION ALL SELECT table_name, has_edits FROM main.kob_replaced_tables;"
           : ";");
  for (const std::string catalogue : {"kob_layers", "kob_registry", "kob_comments", "kob_columns",
                                      "kob_cells", "kob_cell_statistics", "kob_metadata",
                                      "kob_raster_columns", "kob_archives", "kob_xml_columns"}) {
    std::string fields;
    for (const ColumnOfTable& field : columns_of(s, from_utf8(catalogue)))
      fields += (fields.empty() ? "" : ", ") + present_value(changes, catalogue, field.name);
    if (fields.empty()) continue;
    sql += "CREATE TEMP VIEW " + catalogue + " AS SELECT " + fields + " FROM main." + catalogue;
    if (catalogue == "kob_registry") sql += " WHERE reg_id NOT IN (" + others + ")";
    sql += ";";
  }
  int32_t status = s.run(sql.c_str());
  if (!status) status = show_present_columns(s);
  return status || !changes.are_rows_renumbered ? status : hide_former_numbers(s);
}

// Before the names are compared anew.
int32_t hide_present_names(Session& s) {
  std::string sql;
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_temp_schema WHERE type = 'view' AND name GLOB 'kob_*'");
  while (row.step()) sql += "DROP VIEW temp." + quoted(row.text(0)) + ";";
  row.reset();
  return s.run(sql.c_str());
}

// Of tables that can have a mark and have none, and what else earlier releases have left undone.
std::string missing_marks_sql(Session& s) {
  std::string sql = renewed_triggers_sql(s);
  if (!exists(s, kRowNumbers)) sql += kMakeRowNumbers;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, t.name FROM kob_registry JOIN sqlite_schema t ON t.name = table_name COLLATE "
      "NOCASE WHERE type = 'table' AND sql NOT LIKE 'CREATE VIRTUAL %' AND 'kob_table_' || reg_id "
      "NOT IN (SELECT name FROM sqlite_schema WHERE type = 'trigger')");
  while (row.ok() && row.step()) sql += mark_sql(row.number(0), row.text(1), {}) + ";";
  row.reset();
  for (const VersionedPtr& table : versioned_tables(s)) sql += renewed_mark_sql(s, *table);
  return sql;
}

}  // namespace

int32_t mark_table(Session& s, int64_t registration, std::u16string_view table) {
  if (int32_t status = forget_replaced(s, table)) return status;
  Statement row = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE AND sql NOT "
      "LIKE 'CREATE VIRTUAL %'");
  const bool can_have_one = row.bind(1, table).step();
  row.reset();
  return can_have_one ? s.run(mark_sql(registration, table, {}).c_str()) : GXE_SUCCESS;
}

int32_t unmark_table(Session& s, int64_t registration) {
  return s.run(("DROP TRIGGER IF EXISTS kob_table_" + std::to_string(registration)).c_str());
}

void mark_tables(Session& s) {
  if (!s.lacks_marks || s.database.is_read_only() || missing_marks_sql(s).empty()) return;
  sqlite3_busy_timeout(s.database.get(), 0);
  s.alone([&] { return s.run(missing_marks_sql(s).c_str()); });
}

int32_t follow_foreign_changes(Session& s) {
  Changes changes;
  if (s.database.is_read_only())
    if (int32_t status = hide_present_names(s)) return status;
  if (!find_changes(s, &changes)) return s.dbms_error();
  const bool lacks_marks =
      s.lacks_marks && !s.database.is_read_only() && !missing_marks_sql(s).empty();
  if (changes.empty() && !lacks_marks) return GXE_SUCCESS;
  if (s.database.is_read_only()) return show_present_names(s, changes);
  // While somebody else writes for long, triggers and views go on as they are, and the next login
  // mends what they miss, and marks. All else would give wrong answers.
  changes.leave_what_can_wait();
  const bool can_do_without = changes.empty();
  constexpr std::chrono::milliseconds kShort{500};
  const int32_t status = s.database.waiting_at_most(can_do_without ? kShort : Queue::kLongest, [&] {
    return attempt(s, [&] { return follow(s); });
  });
  if (status != GXE_LOCK_CONFLICT || !can_do_without) return status;
  s.has_failed = false;
  s.database.forget_failure();
  return GXE_SUCCESS;
}

}  // namespace kob::store
