/*
 * Keeps the register of raster columns in kob_raster_columns and answers the commands that create,
 * alter, delete, find and list them. Creating one checks the table, adds the column unless it is
 * declared already, stores its record and then starts to watch it; dropping goes the other way
 * round. Records are bound and read by position, so kFields, bind_info() and read_info() have to
 * agree. Lookups by table name go through a list kept in the session, those by id ask the
 * database. Besides this, the tables for rasters, bands and tiles are defined here, and the SQL
 * that copies a raster with its bands and tiles.
 */
#include "server/store/rasters/raster_columns.h"

#include <ctime>

#include "base/geometry/tq.h"
#include "base/protocol/raster_record.h"
#include "own/database/columns.h"
#include "own/session/foreign_changes.h"
#include "own/versions/versioned_tables.h"
#include "server/store/layers/coordref_columns.h"
#include "server/store/rasters/raster_bands.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/drop_column.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/archives.h"

namespace kob::store {
// Tiles lie in an ordinary table: without row ids their pixels would lie in the inner pages, too,
// and windows be read 15 times slower.
const char kRasterTables[] =
    "CREATE TABLE IF NOT EXISTS kob_raster_columns ("
    "column_id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL COLLATE NOCASE, "
    "column_name TEXT NOT NULL COLLATE NOCASE, description TEXT NOT NULL, "
    "config_keyword TEXT NOT NULL, minimum_id INTEGER NOT NULL, "
    "column_mask INTEGER NOT NULL, creation_date INTEGER NOT NULL, "
    // The coordinate reference, or NULLs.
    "falsex REAL, falsey REAL, xyunits REAL, falsez REAL, zunits REAL, falsem REAL, munits REAL, "
    "xy_cluster_tol REAL, z_cluster_tol REAL, m_cluster_tol REAL, coordsys_id INTEGER, srtext "
    "TEXT, srid INTEGER, UNIQUE (table_name, column_name));"

    "CREATE TABLE IF NOT EXISTS kob_rasters (raster_id INTEGER PRIMARY KEY, column_id INTEGER NOT "
    "NULL, description TEXT NOT NULL DEFAULT '', \"blob\" BLOB, function_raster BLOB, pixel_block "
    "BLOB);"
    "CREATE INDEX IF NOT EXISTS kob_rasters_of_column ON kob_rasters (column_id);"

    // Objects are in their flat forms, without the length in front.
    "CREATE TABLE IF NOT EXISTS kob_raster_bands ("
    "band_id INTEGER PRIMARY KEY AUTOINCREMENT, column_id INTEGER NOT NULL, "
    "raster_id INTEGER NOT NULL, band_number INTEGER NOT NULL, name TEXT NOT NULL, "
    "created INTEGER NOT NULL, modified INTEGER NOT NULL, flags INTEGER NOT NULL, "
    "types INTEGER NOT NULL, width INTEGER NOT NULL, height INTEGER NOT NULL, "
    "tile_width INTEGER NOT NULL, tile_height INTEGER NOT NULL, origin_x REAL NOT NULL, "
    "origin_y REAL NOT NULL, minx REAL NOT NULL, miny REAL NOT NULL, maxx REAL NOT NULL, "
    "maxy REAL NOT NULL, statistics BLOB, colormap BLOB, transforms BLOB, metadata BLOB, "
    "geodata BLOB, function BLOB, key_properties BLOB, compression BLOB);"
    "CREATE INDEX IF NOT EXISTS kob_bands_of_raster ON kob_raster_bands "
    "(column_id, raster_id, band_number);"

    "CREATE TABLE IF NOT EXISTS kob_raster_tiles (band_id INTEGER NOT NULL, "
    "level INTEGER NOT NULL, row INTEGER NOT NULL, col INTEGER NOT NULL, pixels INTEGER NOT NULL, "
    "data BLOB NOT NULL, PRIMARY KEY (band_id, level, row, col));";

namespace {

// read_column() takes these three by position, so both change together.
constexpr char kSelect[] = "SELECT column_id, table_name, column_name FROM kob_raster_columns ";

RasterColumn read_column(const Statement& row) {
  return {row.number(0), row.text(1), row.text(2)};
}

// --- Records ------------------------------------------------------------------------------------

struct FreeColumn {
  // The record comes from GX_rascolinfo_create() and has to go back through the matching function,
  // not through delete.
  void operator()(GX_RASCOLINFO* column) const { GX_rascolinfo_free(column); }
};
using ColumnInfo = std::unique_ptr<GX_RASCOLINFO, FreeColumn>;

ColumnInfo new_info() {
  GX_RASCOLINFO* info = nullptr;
  // Any status but 0 is treated as a lack of memory.
  if (GX_rascolinfo_create(&info)) throw std::bad_alloc();
  return ColumnInfo(info);
}

// What an application can set, from the marker `first` on.
constexpr char kFields[] =
    "description, config_keyword, minimum_id, column_mask, falsex, falsey, xyunits, falsez, "
    "zunits, falsem, munits, xy_cluster_tol, z_cluster_tol, m_cluster_tol, coordsys_id, srtext, "
    "srid";
// 4 plain fields, 12 of the coordinate reference and its srid. create() and alter() make one
// marker for each.
constexpr int kFieldCount = 17;

// The offsets follow kFields. create() starts at 4, so the coordinate reference takes markers 8 to
// 19 and the srid 20; alter() starts at 1, with 5 to 16 and 17.
void bind_info(Statement& statement, int first, const GX_RASCOLINFO& info) {
  statement.bind(first, view(info.description)).bind(first + 1, view(info.config_keyword));
  statement.bind(first + 2, int64_t{info.minimum_id}).bind(first + 3, int64_t{info.column_mask});
  // Markers that aren't bound are NULL in SQLite, and a NULL in the first of these columns is how
  // read_info() sees that there is no reference.
  if (!info.coordref) return;  // NULLs
  bind_coordref(statement, first + 4, *info.coordref);
  statement.bind(first + 16, int64_t{info.coordref->srid});
}

// Expects the columns of ask_infos(): 4 that an application can't set, then the 17 of kFields. So
// falsex is column 8 and srid column 20.
ColumnInfo read_info(Session& s, const Statement& row) {
  ColumnInfo info = new_info();
  info->column_id = static_cast<int32_t>(row.number(0));
  put(info->table_name, told_name(row.text(1)));
  put(info->column_name, row.text(2));
  info->creation_date = static_cast<int32_t>(row.number(3));
  put(info->description, row.text(4));
  put(info->config_keyword, row.text(5));
  info->minimum_id = static_cast<uint32_t>(row.number(6));
  info->column_mask = static_cast<int32_t>(row.number(7));
  // Not stored with the column, but worked out for each record that is read, from the table's
  // name.
  info->privileges = permissions_on(s, row.text(1));
  // Column 8 is falsex, the first of the coordinate reference. If it is NULL, the record goes out
  // without one.
  if (row.is_null(8)) return info;
  if (TqCoordRefCreate(&info->coordref)) throw std::bad_alloc();
  read_coordref(row, 8, info->coordref);
  info->coordref->srid = static_cast<int32_t>(row.number(20));
  return info;
}

// The condition is put into the statement as it is; values belong in markers that the caller
// binds.
Statement ask_infos(Session& s, const std::string& condition) {
  return ask_catalogue(
      s, std::string("SELECT column_id, table_name, column_name, creation_date, ") + kFields +
             " FROM kob_raster_columns " + condition);
}

// --- Made, changed and deleted ------------------------------------------------------------------

// CREATE TABLE can have declared it. What is in it then names no raster that is here.
int32_t check_declared(Session& s, const std::u16string& table, const std::u16string& name) {
  const auto declared = declaration_in(s, table, name);
  // A column of the same name is accepted only if it was declared with the type for raster ids.
  // Any other is just an ordinary column that is in the way.
  if (!declared || type_of(to_utf8(*declared)).kob_type != kTypeOfRasterIds)
    return GXE_COLUMN_EXISTS;
  // One value that isn't NULL is enough to refuse the column, so the search stops at the first.
  Statement value = s.database.prepare("SELECT 1 FROM " + quoted_table(table) + " WHERE " +
                                       quoted(name) + " IS NOT NULL LIMIT 1");
  if (value.ok() && value.step()) return GXE_COLUMN_EXISTS;
  // No row can mean that there is none or that the search failed, and is_done() tells the two
  // apart.
  return value.ok() && value.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// A row's pixels travel behind it, and nothing would say to which of two columns they belong.
int32_t check_new(Session& s, const std::u16string& table, const std::u16string& name) {
  // The first column that is found decides: a table with one raster column can't get another, and
  // the name merely chooses between the two errors.
  for (const RasterColumn& column : raster_columns_of(s, table))
    return is_same_name(column.name, name) ? GXE_RASTER_COLUMN_EXISTS : GXE_ONLY_ONE_RASTER_COLUMN;
  // A failed read also gives an empty list, which must not pass for a table without raster
  // columns.
  if (s.has_failed) return s.error_status;
  return find_column(s, table, name) ? check_declared(s, table, name) : GXE_SUCCESS;
}

int32_t create(Session& s, const GX_RASCOLINFO& info) {
  RasterColumn column{0, table_name(view(info.table_name)), {}};
  // The name is looked up within the table, so the table's name has to be settled first.
  column.name = column_name(s, column.table, view(info.column_name));
  // The catalogue and the raster tables are made before the checks, which then can ask them. The
  // order of the checks also decides which error a client sees when several apply.
  if (int32_t status = make_catalogue(s)) return status;
  if (int32_t status = make_raster_tables(s)) return status;
  if (int32_t status = check_users_table(s, column.table)) return status;
  if (int32_t status = check_new(s, column.table, column.name)) return status;
  // A raster goes with the last row of the table that names it. States and histories have others.
  if (versioned_table(s, column.table)) return GXE_NOT_ON_MULTIVERSION;
  if (int32_t status = check_no_archive(s, column.table)) return status;
  const std::string add = "ALTER TABLE " + quoted_table(column.table) + " ADD COLUMN " +
                          quoted(column.name) + " " + kRasterIds;
  // A column that is there already has passed check_declared(), is empty and has the right type,
  // so it is taken over. Only a new one needs the check of its name and the ALTER TABLE.
  if (!find_column(s, column.table, column.name)) {
    if (int32_t status = check_new_part(column.name)) return status;
    if (int32_t status = s.run(add.c_str())) return status;
  }

  std::string sql = std::string(
                        "INSERT INTO kob_raster_columns (table_name, column_name, "
                        "creation_date, ") +
                    kFields + ") VALUES (?, ?, ?";
  // 17 markers join the 3 that are written out, which makes 20.
  for (int i = 0; i < kFieldCount; ++i) sql += ", ?";
  Statement row = s.database.prepare(sql + ") RETURNING column_id");
  if (!row.ok()) return s.dbms_error();
  // The creation date is the server's own time; the one in the client's record isn't used.
  row.bind(1, column.table).bind(2, column.name).bind(3, int64_t{std::time(nullptr)});
  bind_info(row, 4, info);
  if (!row.step()) return s.dbms_error();
  column.id = row.number(0);
  // The statement is brought to its end before the column is watched, and watching needs the id
  // that the insert has just returned.
  return row.run() ? watch_raster_column(s, column) : s.dbms_error();
}

int32_t alter(Session& s, const GX_RASCOLINFO& info) {
  const std::u16string table = table_name(view(info.table_name));
  // An id above 0 wins, and the names in the record are then not used to find the column. They
  // aren't changed by an alter either, as kFields doesn't have them.
  const auto column =
      info.column_id > 0
          ? find_raster_column(s, info.column_id)
          : find_raster_column(s, table, column_name(s, table, view(info.column_name)));
  if (!column) return why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND);
  std::string markers = "?";
  for (int i = 1; i < kFieldCount; ++i) markers += ", ?";
  Statement row =
      s.database.prepare(std::string("UPDATE kob_raster_columns SET (") + kFields + ") = (" +
                         markers + ") WHERE column_id = " + std::to_string(column->id));
  if (!row.ok()) return s.dbms_error();
  // All 17 fields are replaced, not just those that differ. A record without a coordinate
  // reference therefore sets the stored one to NULL.
  bind_info(row, 1, info);
  return row.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t drop(Session& s, const RasterColumn& column) {
  // The register lets go of the column first, and its watch ends with that; only if this succeeds
  // is the column itself dropped from the table.
  const int32_t status = forget_raster_column(s, column);
  return status ? status : drop_bare_column(s, column.table, column.name);
}

// Rasters that no row names, since REPLACE took it away unheard, go as well.
int32_t truncate(Session& s, const RasterColumn& column) {
  // The column and its record stay, and just the contents go: first the ids in the user's table,
  // then the rasters by the id of the column. Bands are not named here, unlike in
  // forget_raster_column().
  const std::string sql =
      "UPDATE " + quoted_table(column.table) + " SET " + quoted(column.name) + " = NULL WHERE " +
      quoted(column.name) +
      " IS NOT NULL; DELETE FROM kob_rasters WHERE column_id = " + std::to_string(column.id);
  return s.run(sql.c_str());
}

// --- Commands -----------------------------------------------------------------------------------

template <int32_t (*work)(Session&, const GX_RASCOLINFO&)>
void take_info(Session& s) {
  const ColumnInfo info = new_info();
  // The whole record is taken from the request before anything is checked, so a refusal doesn't
  // leave half of it unread.
  s.pass(CH_read_rastercolumn, info.get());
  // No raster could have such an id.
  if (info->minimum_id > INT32_MAX) return s.answer(GXE_OVERFLOW_32BIT);
  s.answer(s.alone([&] { return work(s, *info); }));
}

void delete_column(Session& s) {
  const std::u16string table = read_table(s), name = read_column(s, table);
  // Any value but 0 drops the column as well; 0 empties it and leaves it in the table.
  const bool with_column = s.read<int32_t>() != 0;
  // These checks answer the common mistakes before s.alone() is entered. They don't settle the
  // matter, since things can change until then, so the column is looked up again inside.
  if (!exists(s, table)) return s.answer(GXE_TABLE_NOT_FOUND);
  if (!find_raster_column(s, table, name))
    return s.answer(why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND));
  s.answer(s.alone([&] {
    keep_table(s, table);
    const auto column = find_raster_column(s, table, name);  // the name may be another table's now
    if (!column) return why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND);
    return with_column ? drop(s, *column) : truncate(s, *column);
  }));
}

// A null record stands for a failed read as well as for a missing column, and why_not_found()
// chooses the status. The record follows only after a success.
void tell(Session& s, const ColumnInfo& info) {
  if (!info) return s.answer(why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND));
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_rastercolumn, info.get());
}
void get_by_id(Session& s) {
  const int64_t id = s.read<int32_t>();
  tell(s, with_present_names(s, [&] {
         Statement row = ask_infos(s, "WHERE column_id = ?");
         return row.ok() && row.bind(1, id).step() ? read_info(s, row) : nullptr;
       }));
}
void get_by_name(Session& s) {
  const std::u16string table = read_table(s), name = read_column(s, table);
  // Both columns are declared COLLATE NOCASE, so this finds names that differ in the case of ASCII
  // letters.
  Statement row = ask_infos(s, "WHERE table_name = ? AND column_name = ?");
  const bool is_there = row.ok() && row.bind(1, table).bind(2, name).step();
  tell(s, is_there ? read_info(s, row) : nullptr);
}

void list(Session& s) {
  follow_before_list(s);
  std::vector<ColumnInfo> columns;
  std::vector<GX_RASCOLINFO> sent;
  // Only columns whose table is found in kOpenTables are told; a record that is left from another
  // table doesn't show up.
  Statement row =
      ask_infos(s, std::string("WHERE table_name COLLATE NOCASE IN (SELECT name FROM ") +
                       kOpenTables + ") ORDER BY column_id");
  while (row.ok() && row.step()) columns.push_back(read_info(s, row));
  // After an error the list may be incomplete, so the error is sent and no part of the list.
  if (s.has_failed) return s.answer(s.error_status);
  // Plain copies, as the writer wants the records in one row. `columns` still owns what they point
  // to and has to live until the answer is written.
  for (const ColumnInfo& column : columns) sent.push_back(*column);
  s.answer_list(CH_write_rastercolumn_list, sent);
}

const Commands kCommands = {
    {Command::RasterColumnCreate, served<take_info<create>>},
    {Command::RasterColumnAlter, served<take_info<alter>>},
    {Command::RasterColumnDelete, served<delete_column>},
    {Command::RasterColumnGetById, served<get_by_id>},
    {Command::RasterColumnGetByName, served<get_by_name>},
    {Command::RasterColumnGetList, served<list>},
    {Command::MigrateRasterStorage, refuse<Text, Text, Text>},
};

}  // namespace

// An empty result can also come from a failure, so callers turn to why_not_found() for the status.
std::optional<RasterColumn> find_raster_column(Session& s, int64_t id) {
  Statement row = ask_catalogue(s, std::string(kSelect) + "WHERE column_id = ?");
  if (!row.ok() || !row.bind(1, id).step()) return {};
  return read_column(row);
}
std::optional<RasterColumn> find_raster_column(Session& s, std::u16string_view table,
                                               std::u16string_view column) {
  // Compares with is_same_name() over the table's list, which has at most one column for a table
  // that create() has checked.
  for (const RasterColumn& known : raster_columns_of(s, table))
    if (is_same_name(known.name, column)) return known;
  return {};
}
std::vector<RasterColumn> raster_columns_of(Session& s, std::u16string_view table) {
  // The list is returned as a copy, so a caller can add to it, as shown_raster_columns() does,
  // without touching the one that the session holds.
  return *s.rasters.of_tables.get(s, table, [&] {
    auto columns = std::make_shared<std::vector<RasterColumn>>();
    Statement row = ask_catalogue(s, std::string(kSelect) + "WHERE table_name = ?");
    row.bind(1, table);
    while (row.step()) columns->push_back(read_column(row));
    return std::shared_ptr<const std::vector<RasterColumn>>(std::move(columns));
  });
}

// Some databases tell of a view's column only that it is one of the view. What that shows stands in
// its query, under the same name. Others may have given the view another one: so nothing is kept.
std::vector<RasterColumn> shown_raster_columns(Session& s, const Origin& column) {
  std::vector<RasterColumn> shown = raster_columns_of(s, column.table);
  const auto has_columns = [&] {
    return ask_catalogue(s, "SELECT 1 FROM kob_raster_columns LIMIT 1").step();
  };
  // Three ways out before the costly part: the table has raster columns of its own, the column is
  // a stored one and no view's, or there are no raster columns at all.
  if (!shown.empty() || column.is_stored || !s.rasters.has_columns.get(s, u"", has_columns))
    return shown;
  const auto query = query_of_relation(s, column.table);
  if (!query || s.database.has_failure()) return shown;
  // The query is prepared but not run: the origins of its columns are known without reading a row.
  const Statement row = s.database.prepare(*query);
  if (!row.ok()) s.database.forget_failure();  // who may read a view may not know its tables
  std::u16string table;
  std::vector<RasterColumn> of_table;
  for (int i = 0; row.ok() && i < row.num_columns(); ++i) {
    const Origin behind = row.origin(i);
    // Neighbouring columns often come from the same table, so its list is looked up again only
    // when the table changes. The call is recursive because the origin may be another view.
    if (behind && behind.table != table) {
      table = behind.table;
      of_table = shown_raster_columns(s, behind);
    }
    for (const RasterColumn& known : of_table)
      if (behind && is_same_name(known.name, behind.column))
        shown.push_back({known.id, known.table, row.column_name(i)});
  }
  return shown;
}

// The statement itself names only kob_rasters, and an id without a match is no error.
int32_t delete_raster(Session& s, int32_t id) {
  return s.run(("DELETE FROM kob_rasters WHERE raster_id = " + std::to_string(id)).c_str());
}

// The bands of the copy have other numbers, in the same order. In SQLite this stands in triggers,
// and a program whose SQLite doesn't know a word of them can't open the file: so there is no UPDATE
// ... FROM, which came in 2020, and no row_number().
std::string copy_sql(const std::string& from, const std::string& to, const std::string& schema) {
  // `schema` goes directly in front of the names, so it has to bring its own dot or be empty.
  // `from` and `to` are put in as SQL text and may be any expression that gives a raster id.
  const std::string rasters = schema + "kob_rasters", bands = schema + "kob_raster_bands";
  const auto numbered_bands = [&](const std::string& raster) {
    // Gives each band its place by counting the bands up to and including itself, ordered by
    // number and then by id. Bands (1, 7), (2, 9) and (2, 12) get the places 1, 2 and 3; the id
    // keeps two bands with the same number apart.
    return "(SELECT band.band_id, count(*) AS place FROM " + rasters + " JOIN " + bands +
           " band USING (column_id, raster_id) JOIN " + bands +
           " before USING (column_id, raster_id) WHERE raster_id = " + raster +
           " AND (before.band_number, before.band_id) <= (band.band_number, band.band_id) GROUP BY "
           "band.band_id)";
  };
  // The row of the copy has to exist, as it is updated and not inserted, and it must have no bands
  // yet, or the places of the two rasters wouldn't match. Bands go in before tiles, because the
  // tiles get the ids of the new bands. They are inserted by number and id, so that the new ids
  // rise in the same order and place 3 means the same band on both sides.
  return "UPDATE " + rasters +
         " SET (description, \"blob\", function_raster, pixel_block) = (SELECT description, "
         "\"blob\", function_raster, pixel_block FROM " +
         rasters + " original WHERE original.raster_id = " + from + ") WHERE raster_id = " + to +
         ";" +

         "INSERT INTO " + bands + " (column_id, raster_id, " + kBandValues +
         ") SELECT copy.column_id, copy.raster_id, " + kBandValues + " FROM " + rasters +
         " copy, " + rasters + " original JOIN " + bands +
         " band ON band.column_id = original.column_id AND band.raster_id = original.raster_id "
         "WHERE copy.raster_id = " +
         to + " AND original.raster_id = " + from + " ORDER BY band_number, band_id;" +

         "INSERT INTO " + schema +
         "kob_raster_tiles (band_id, level, row, col, pixels, data) SELECT copy.band_id, level, "
         "row, col, pixels, data FROM " +
         numbered_bands(to) + " copy JOIN " + numbered_bands(from) +
         " original ON original.place = copy.place JOIN " + schema +
         "kob_raster_tiles tile ON tile.band_id = original.band_id;";
}

int32_t forget_raster_column(Session& s, const RasterColumn& column) {
  // The watch ends first, and if that fails nothing is deleted.
  if (int32_t status = unwatch_raster_column(s, column)) return status;
  // The id is a number from the register, so it can stand in the text of all three statements. The
  // column in the user's table isn't touched here; drop() sees to that.
  const std::string id = std::to_string(column.id);
  // Bands may be in no raster.
  return s.run(("DELETE FROM kob_rasters WHERE column_id = " + id +
                "; DELETE FROM kob_raster_bands WHERE column_id = " + id +
                "; DELETE FROM kob_raster_columns WHERE column_id = " + id)
                   .c_str());
}

}  // namespace kob::store
