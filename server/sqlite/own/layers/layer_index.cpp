#include "own/layers/layer_index.h"

#include <bit>

#include "base/feature/sqlite_blob.h"
#include "base/protocol/layer_record.h"
#include "own/database/columns.h"
#include "own/layers/bulk_index.h"
#include "own/tables/others_catalogues.h"
#include "own/tables/row_id_column.h"
#include "own/tables/table_definition.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/column_changes.h"
#include "server/store/versions/locked_layer.h"

namespace kob::store {
namespace {

constexpr uint32_t kNoIndex = layer_flag::kNoSpatialIndex;

// The entry of a row of the table or of a trigger.
std::string entry_sql(const GX_LAYERINFO& info, const std::string& id, const std::string& row) {
  const auto side = [&](const char* which) {
    return "kob_extent(" + row + "." + quoted(view(info.spatial_column)) + ", " + which + ", " +
           id + ")";
  };
  return row + ".rowid, " + side("0") + ", " + side("2") + ", " + side("1") + ", " + side("3");
}

// What triggers do with the index when a row comes or goes. The table itself may say that a new row
// takes the place of another one with its id.
std::string enter_sql(const GX_LAYERINFO& info, const std::string& id) {
  const std::string column = "NEW." + quoted(view(info.spatial_column));
  return "INSERT OR REPLACE INTO kob_index_" + id + " SELECT " + entry_sql(info, id, "NEW") +
         " WHERE " + column + " IS NOT NULL AND kob_indexed(" + column + ", NEW.rowid, " + id +
         "); ";
}

std::string remove_sql(const std::string& id) {
  return "DELETE FROM kob_index_" + id + " WHERE id = OLD.rowid; ";
}

// Other programs can change rows as long as they let shapes and ids alone: they don't know the
// functions that this trigger calls. Ids can be written under each of these names.
std::string update_trigger_sql(Session& s, const GX_LAYERINFO& info, const std::string& id) {
  const std::string column = quoted(view(info.spatial_column));
  std::string columns = column + ", rowid, oid, _rowid_";
  Statement key = s.database.prepare("SELECT name FROM pragma_table_info(?) WHERE pk");
  key.bind(1, view(info.table));
  while (key.step()) columns += ", " + quoted(key.text(0));
  return "CREATE TRIGGER kob_update_" + id + " AFTER UPDATE OF " + columns + " ON " +
         quoted(view(info.table)) + " WHEN OLD.rowid <> NEW.rowid OR OLD." + column +
         " IS NOT NEW." + column + " BEGIN " + remove_sql(id) + enter_sql(info, id) + "END;";
}

std::string triggers_sql(Session& s, const GX_LAYERINFO& info, const std::string& id) {
  const std::string table = quoted(view(info.table)), column = quoted(view(info.spatial_column)),
                    trigger = "CREATE TRIGGER kob_";
  return update_trigger_sql(s, info, id) + trigger + "insert_" + id + " AFTER INSERT ON " + table +
         " BEGIN " + enter_sql(info, id) + "END;" + trigger + "delete_" + id + " AFTER DELETE ON " +
         table + " BEGIN " + remove_sql(id) + "END;" +
         // REPLACE takes rows away of which no trigger hears.
         trigger + "replace_" + id + " AFTER INSERT ON " + table + " WHEN NEW." + column +
         " IS NULL BEGIN DELETE FROM kob_index_" + id + " WHERE id = NEW.rowid; END;" +
         // VACUUM gives the rows of a table new ids, which the index would not know, unless an
         // index is on the table or a column holds the ids. This one is always empty.
         "CREATE INDEX kob_rows_" + id + " ON " + table + " (1) WHERE 0;";
}

// Enters all rows into an empty index.
int32_t fill_index(Session& s, const GX_LAYERINFO& info, int32_t id) {
  const std::string column = quoted(view(info.spatial_column));
  Statement row =
      s.database.prepare("SELECT rowid, " + column + " FROM " + quoted(view(info.table)) +
                         " WHERE " + column + " IS NOT NULL");
  GX_SHAPE reference{};
  reference.coordref = info.coordref;
  IndexLoad load{id, index_name(id), {}};
  while (row.step()) {
    double envelope[4];
    const std::string_view shape = row.bytes(1);
    if (GXS_sqliteblob_get_extent(shape.data(), static_cast<int32_t>(shape.size()), &reference,
                                  envelope))
      return s.error(GXE_DBMS_ERROR, SQLITE_ERROR, u"A value of the column is no shape");
    if (envelope[0] > envelope[2]) continue;
    load.entries.push_back(index_entry(row.number(0), envelope));
    if (!load.is_full()) continue;
    if (int32_t status = write_load(s, load)) return status;
    load.entries.clear();
  }
  return row.code() == SQLITE_DONE ? write_load(s, load) : s.dbms_error();
}

// Who copies many rows can make the tree meanwhile, in another file, and bring it along. It is
// taken when it has an entry for each shape, and none besides.
bool take_index(Session& s, const GX_LAYERINFO& info, const std::string& id) {
  std::u16string name = u"st_spindex__";
  (name += view(info.table)) += u'_';
  name += view(info.spatial_column);
  Statement tree = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE name = ?1 COLLATE NOCASE AND sql LIKE 'CREATE VIRTUAL "
      "TABLE % USING rtree(%' AND 'id,minx,maxx,miny,maxy' = (SELECT group_concat(lower(name)) "
      "FROM pragma_table_info(?1))");
  if (!tree.bind(1, name).step()) return false;
  const std::string rows = quoted(view(info.table)), entries = quoted(name + u"_rowid"),
                    shape = "t." + quoted(view(info.spatial_column));
  // One pass through the rows. SQLite would take the extent of each of them, were it not for CASE.
  Statement check =
      s.database.prepare("SELECT count(e.rowid) = (SELECT count(*) FROM " + entries +
                         ") AND NOT total(CASE WHEN e.rowid IS NULL THEN kob_extent(" + shape +
                         ", 0, " + id + ") IS NOT NULL END) FROM " + rows + " t LEFT JOIN " +
                         entries + " e ON e.rowid = t.rowid WHERE " + shape + " IS NOT NULL");
  tree.reset();
  if (!check.ok() || !check.step() || !check.number(0)) return false;
  check.reset();
  return s.database.run(("ALTER TABLE " + quoted(name) + " RENAME TO kob_index_" + id).c_str());
}

// The index over the changes of a table with versions, in which rows that are gone have no place.
std::string changes_index_sql(const std::string& changes, const GX_LAYERINFO& info,
                              const std::string& id) {
  const std::string column = quoted(view(info.spatial_column)), index = "kob_vindex_" + id;
  const std::string enter = "INSERT INTO " + index + " SELECT " + entry_sql(info, id, "NEW") +
                            " WHERE NEW.kob_gone = 0 AND NEW." + column +
                            " IS NOT NULL AND kob_indexed(NEW." + column + ", NEW.rowid, -" + id +
                            "); ",
                    remove = "DELETE FROM " + index + " WHERE id = OLD.rowid; ";
  return "CREATE VIRTUAL TABLE " + index + " USING rtree(id, minx, maxx, miny, maxy);" +
         "CREATE TRIGGER kob_vinsert_" + id + " AFTER INSERT ON " + changes + " BEGIN " + enter +
         "END; CREATE TRIGGER kob_vupdate_" + id + " AFTER UPDATE OF kob_gone, " + column + " ON " +
         changes + " WHEN OLD.kob_gone <> NEW.kob_gone OR OLD." + column + " IS NOT NEW." + column +
         " BEGIN " + remove + enter + "END; CREATE TRIGGER kob_vdelete_" + id +
         " AFTER DELETE ON " + changes + " BEGIN " + remove + "END;";
}

// The envelopes as an index would have them, from every row of a table or view.
std::string envelopes_sql(const Layer& layer, const std::string& row_id) {
  const std::string id = std::to_string(layer.id()),
                    column = quoted(view(layer.info.spatial_column));
  const auto side = [&](const char* which) {
    return "kob_extent(" + column + ", " + which + ", " + id + ")";
  };
  return "SELECT " + row_id + " AS id, " + side("0") + " AS minx, " + side("2") + " AS maxx, " +
         side("1") + " AS miny, " + side("3") + " AS maxy FROM " + quoted(view(layer.info.table)) +
         " WHERE " + column + " IS NOT NULL AND " + side("0") + " IS NOT NULL";
}
// What a layer without an index has in its place.
std::string view_sql(const Layer& layer, const std::string& temporary = "") {
  return "CREATE " + temporary + "VIEW kob_index_" + std::to_string(layer.id()) + " AS " +
         envelopes_sql(layer, "rowid") + ";";
}

}  // namespace

int32_t make_index(Session& s, const GX_LAYERINFO& info, int32_t number) {
  const std::string id = std::to_string(number);
  if (!take_index(s, info, id)) {
    const std::string make =
        "CREATE VIRTUAL TABLE kob_index_" + id + " USING rtree(id, minx, maxx, miny, maxy)";
    if (int32_t status = s.run(make.c_str())) return status;
    if (int32_t status = fill_index(s, info, number)) return status;
  }
  return s.run(triggers_sql(s, info, id).c_str());
}

// Another program may have dropped the table, and made it anew.
bool is_left_over(Session& s, const Layer& layer) {
  if (!has_spatial_index(layer))
    return !declaration_in(s, view(layer.info.table), view(layer.info.spatial_column));
  Statement trigger = s.database.prepare("SELECT 1 FROM sqlite_schema WHERE name = ?");
  return !trigger.bind(1, "kob_insert_" + std::to_string(layer.id())).step();
}

// What stands for the layer in the schema, without its entry.
std::string drop_index_sql(const Layer& layer) {
  const std::string id = std::to_string(layer.id());
  if (!has_spatial_index(layer)) return "DROP VIEW kob_index_" + id + ";";
  return "DROP TRIGGER kob_insert_" + id + "; DROP TRIGGER kob_update_" + id +
         "; DROP TRIGGER kob_delete_" + id + "; DROP TRIGGER kob_replace_" + id +
         "; DROP INDEX kob_rows_" + id + "; DROP TABLE kob_index_" + id + ";";
}

int32_t set_index_flag(Session& s, const Layer& layer, bool has_index) {
  Statement update =
      s.database.prepare("UPDATE kob_layers SET eflags = (eflags & ~?1) | ?2 WHERE layer_id = ?3");
  update.bind(1, int64_t{kNoIndex}).bind(2, has_index ? 0 : int64_t{kNoIndex});
  s.layers.forget();
  return update.bind(3, int64_t{layer.id()}).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t leave_without_index(Session& s, const Layer& layer) {
  const int32_t status = s.run(view_sql(layer).c_str());
  return status ? status : set_index_flag(s, layer, false);
}

int32_t index_changes(Session& s, const VersionedTable& table, const Layer& layer) {
  return s.run(changes_index_sql(table.changes(), layer.info, std::to_string(layer.id())).c_str());
}

std::string rows_in_windows(Session& s, const Layer& layer, const std::string& table,
                            size_t count) {
  const std::string ids = "SELECT id FROM kob_index_" + std::to_string(layer.id()) +
                          " WHERE maxx >= ? AND maxy >= ? AND minx <= ? AND miny <= ?";
  std::string all;
  for (size_t i = 0; i < count; ++i) add_to(all, ids, " UNION ");
  return table + "." + row_id_of(s, view(layer.info.table)) + " IN (" + all + ")";
}

bool has_spatial_index(const Layer& layer) {
  return !(layer.info.eflags & kNoIndex);
}

std::u16string find_spatial_index(Session&, const Layer& layer) {
  return has_spatial_index(layer) ? from_utf8("kob_index_" + std::to_string(layer.id())) : u"";
}

int32_t drop_spatial_index(Session& s, const Layer& layer) {
  const int32_t status = s.run(drop_index_sql(layer).c_str());
  return status ? status : leave_without_index(s, layer);
}

int32_t restore_spatial_index(Session& s, const Layer& layer) {
  int32_t status = s.run(drop_index_sql(layer).c_str());
  if (!status) status = make_index(s, layer.info, layer.id());
  return status ? status : set_index_flag(s, layer, true);
}

int32_t make_update_triggers(Session& s, std::u16string_view table) {
  std::string sql;
  for (const LayerPtr& layer : layers_of(s, table)) {
    const std::string id = std::to_string(layer->id());
    if (has_spatial_index(*layer) && !is_left_over(s, *layer))
      sql += "DROP TRIGGER kob_update_" + id + ";" + update_trigger_sql(s, layer->info, id);
  }
  if (s.has_failed) return s.error_status;
  return sql.empty() ? GXE_SUCCESS : s.run(sql.c_str());
}

int32_t fill_indexes(Session& s, std::u16string_view table) {
  for (const LayerPtr& layer : layers_of(s, table)) {
    if (!has_spatial_index(*layer)) continue;
    if (!RTree(s.database, index_name(layer->id())).clear()) return s.dbms_error();
    if (int32_t status = fill_index(s, layer->info, layer->id())) return status;
  }
  return GXE_SUCCESS;
}

int32_t make_shape_column(Session& s, const GX_LAYERINFO& info) {
  const auto declared = declaration_in(s, view(info.table), view(info.spatial_column));
  if (!declared) return add_declared(s, view(info.table), view(info.spatial_column), "geometry");
  const std::string column = quoted(view(info.spatial_column));
  // The shapes that a column has are read, and refused, with the index.
  Statement value = s.database.prepare("SELECT 1 FROM " + quoted(view(info.table)) + " WHERE " +
                                       column + " IS NOT NULL LIMIT 1");
  if (!value.step() && has_foreign_geometries(s, view(info.table), view(info.spatial_column)))
    return s.error(GXE_INVALID_COLUMN_TYPE, SQLITE_MISMATCH,
                   u"column " + std::u16string(view(info.spatial_column)) +
                       u" is for geometries in the format of another program: name a new one");
  if (can_be_shapes(to_utf8(*declared))) return GXE_SUCCESS;
  return s.error(
      GXE_INVALID_COLUMN_TYPE, SQLITE_MISMATCH,
      u"column " + std::u16string(view(info.spatial_column)) + u" is declared as " + *declared);
}

int32_t check_column_type(Session&, int32_t) {
  return GXE_SUCCESS;
}

int64_t number_in_locks(Session&, const Layer& layer) {
  return layer.id();
}
// A blob doesn't tell that it is a shape.
std::map<std::u16string, FoundColumn> find_shape_columns(Session&) {
  return {};
}

// The index goes by the row ids of the file's own tables. A view shows the layers of its tables.
int32_t check_layer_table(Session& s, std::u16string_view table) {
  if (int32_t status = check_users_table(s, table)) return status;
  Statement row = s.database.prepare(
      "SELECT type = 'view' FROM main.sqlite_schema WHERE type IN ('table', 'view') AND name = ? "
      "COLLATE NOCASE");
  if (!row.bind(1, table).step()) return refuse_missing(s, table);
  if (row.number(0)) return GXE_NOT_ON_A_VIEW;
  return check_row_ids(s, table);
}

// The second one stands before the nodes.
std::string hide_index_sql(const Layer& layer) {
  return view_sql(layer, "TEMP ") + "CREATE TEMP VIEW kob_index_" + std::to_string(layer.id()) +
         "_node AS SELECT 0 AS hidden;";
}

// They see it by the schema.
int32_t tell_others_of_layers(Session& s) {
  return s.run("CREATE VIEW kob_changed AS SELECT 1; DROP VIEW kob_changed");
}

std::string forget_index_sql(const Layer& layer) {
  return (has_spatial_index(layer) ? "DROP TABLE kob_index_" : "DROP VIEW kob_index_") +
         std::to_string(layer.id()) + ";";
}

namespace {

float big_endian_float(const uint8_t* bytes) {
  uint32_t bits = 0;
  for (int i = 0; i < 4; ++i) bits = bits << 8 | bytes[i];
  return std::bit_cast<float>(bits);
}

// For a layer that has no index.
GX_ENVELOPE measured_envelope(Session& s, const Layer& layer) {
  Statement row =
      s.database.prepare("SELECT min(minx), min(miny), max(maxx), max(maxy) FROM " +
                         (layer.is_of_view ? "(" + envelopes_sql(layer, "0") + ")"
                                           : "kob_index_" + std::to_string(layer.id())));
  if (!row.ok() || !row.step() || row.is_null(0))
    return {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  return {row.real(0), row.real(1), row.real(2), row.real(3)};
}

// Extends an envelope by the root of an R-tree. False when there is none.
bool add_root(Session& s, const std::string& index, GX_ENVELOPE* envelope) {
  GX_ENVELOPE& all = *envelope;
  // A node of SQLite's R-tree: 2 bytes, the number of entries in 2, and for each entry an id of 8
  // bytes and least x, greatest x, least y, greatest y as floats, all big-endian. Node 1 is the
  // root.
  constexpr int kHead = 4, kEntry = 24, kId = 8;
  Statement node = s.database.prepare("SELECT data FROM " + index + "_node WHERE nodeno = 1");
  // One that rested may be from before the index was dropped, and fails only here.
  if (!node.ok() || !node.step()) return node.is_done();
  const std::string_view data = node.bytes(0);
  const auto* bytes = reinterpret_cast<const uint8_t*>(data.data());
  const auto size = static_cast<int>(data.size());
  const int count = size < kHead ? 0 : bytes[2] << 8 | bytes[3];
  for (int i = 0; i < count && kHead + (i + 1) * kEntry <= size; ++i) {
    const uint8_t* sides = bytes + kHead + i * kEntry + kId;
    all.minx = std::min<double>(all.minx, big_endian_float(sides));
    all.maxx = std::max<double>(all.maxx, big_endian_float(sides + 4));
    all.miny = std::min<double>(all.miny, big_endian_float(sides + 8));
    all.maxy = std::max<double>(all.maxy, big_endian_float(sides + 12));
  }
  return true;
}

}  // namespace

GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer) {
  if (layer.is_of_view) return measured_envelope(s, layer);
  GX_ENVELOPE all = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  const std::string id = std::to_string(layer.id());
  if (!add_root(s, "kob_index_" + id, &all)) all = measured_envelope(s, layer);
  // What is new at a state must not lie outside of the map.
  if (versioned_table(s, view(layer.info.table))) add_root(s, "kob_vindex_" + id, &all);
  return all;
}

}  // namespace kob::store
