#include "own/session/catalogue.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <optional>

#include "own/layers/layer_index.h"
#include "own/session/foreign_changes.h"
#include "own/session/strange_parts.h"
#include "own/streams/log_tables.h"
#include "own/tables/renumbered_rows.h"
#include "server/store/session/more_tables.h"

namespace kob::store {
namespace {

// The tables of the first format. Later ones have the columns below besides.
constexpr char kFirstTables[] =
    "CREATE TABLE kob_layers ("
    "layer_id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL COLLATE NOCASE, "
    "spatial_column TEXT NOT NULL COLLATE NOCASE, description TEXT NOT NULL, "
    "config_keyword TEXT NOT NULL, eflags INTEGER NOT NULL, options INTEGER NOT NULL, "
    "minimum_id INTEGER NOT NULL, creation_date INTEGER NOT NULL, grid1 REAL NOT NULL, "
    "grid2 REAL NOT NULL, grid3 REAL NOT NULL, falsex REAL NOT NULL, falsey REAL NOT NULL, "
    "xyunits REAL NOT NULL, falsez REAL NOT NULL, zunits REAL NOT NULL, falsem REAL NOT NULL, "
    "munits REAL NOT NULL, xy_cluster_tol REAL NOT NULL, z_cluster_tol REAL NOT NULL, "
    "m_cluster_tol REAL NOT NULL, coordsys_id INTEGER NOT NULL, srid INTEGER NOT NULL, "
    "srtext TEXT NOT NULL, "
    // An extent that an application has stored, or NULL.
    "minx REAL, miny REAL, maxx REAL, maxy REAL, minz REAL, maxz REAL, minm REAL, maxm REAL, "
    "index_name TEXT NOT NULL DEFAULT '', UNIQUE (table_name, spatial_column));"

    "CREATE TABLE kob_registry ("
    "reg_id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL UNIQUE COLLATE NOCASE, "
    "rowid_column TEXT NOT NULL, description TEXT NOT NULL, object_flags INTEGER NOT NULL, "
    "registration_date INTEGER NOT NULL, config_keyword TEXT NOT NULL, "
    "minimum_id INTEGER NOT NULL);"

    "CREATE TABLE kob_comments ("
    "table_name TEXT PRIMARY KEY COLLATE NOCASE, comment TEXT NOT NULL);"

    // What columns are described with, and the mark that clients give them. Few have either.
    "CREATE TABLE kob_columns (table_name TEXT NOT NULL COLLATE NOCASE, "
    "column_name TEXT NOT NULL COLLATE NOCASE, description TEXT NOT NULL, mark INTEGER NOT NULL, "
    "UNIQUE (table_name, column_name) ON CONFLICT REPLACE);"

    "CREATE TABLE kob_fulltext (table_name TEXT NOT NULL COLLATE NOCASE, "
    "column_name TEXT NOT NULL COLLATE NOCASE, index_name TEXT NOT NULL COLLATE NOCASE);"

    "CREATE TABLE kob_metadata (record_id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "table_name TEXT NOT NULL COLLATE NOCASE, object_type INTEGER NOT NULL, "
    "class_name TEXT NOT NULL, property TEXT NOT NULL, value TEXT NOT NULL, "
    "description TEXT NOT NULL, date INTEGER NOT NULL);"

    "CREATE TABLE kob_spatial_references ("
    "srid INTEGER PRIMARY KEY AUTOINCREMENT, description TEXT NOT NULL, auth_name TEXT NOT NULL, "
    "auth_srid INTEGER NOT NULL, falsex REAL NOT NULL, falsey REAL NOT NULL, "
    "xyunits REAL NOT NULL, falsez REAL NOT NULL, zunits REAL NOT NULL, falsem REAL NOT NULL, "
    "munits REAL NOT NULL, xy_cluster_tol REAL NOT NULL, z_cluster_tol REAL NOT NULL, "
    "m_cluster_tol REAL NOT NULL, coordsys_id INTEGER NOT NULL, srtext TEXT NOT NULL);";

// One row for each format that the store has had.
constexpr char kFormats[] =
    "CREATE TABLE kob_formats ("
    "release int32 PRIMARY KEY, description varchar(256) NOT NULL, last_upgraded realdate)";

// A column that a format adds.
struct NewColumn {
  int32_t format;
  const char *table, *name, *type, *value;
};
constexpr std::initializer_list<NewColumn> kNewColumns = {};

// That of the first release. Builds before it had others.
constexpr int32_t kFirstFormat = 2;
constexpr int32_t kFormat = kNewColumns.size() ? std::rbegin(kNewColumns)->format : kFirstFormat;

bool has_table(Session& s, std::string_view name) {
  Statement row = s.database.prepare("SELECT 1 FROM sqlite_schema WHERE name = ?");
  return row.bind(1, name).step();
}

bool has_any_catalogue(Session& s) {
  std::string names;
  for (const char* table : kCatalogues) add_to(names, "'" + std::string(table) + "'");
  return s.database.prepare("SELECT 1 FROM sqlite_schema WHERE name IN (" + names + ")").step();
}

// 0 without the server's tables.
int32_t format_of(Session& s) {
  Statement row = ask_catalogue(s, "SELECT max(release) FROM kob_formats");
  return row.ok() && row.step() ? static_cast<int32_t>(row.number(0)) : 0;
}

int32_t add_columns(Session& s, int32_t present) {
  for (const NewColumn& column : kNewColumns) {
    if (column.format <= present) continue;
    const std::string sql = std::string("ALTER TABLE ") + column.table + " ADD COLUMN " +
                            column.name + " " + column.type + " DEFAULT " + column.value;
    if (int32_t status = s.run(sql.c_str())) return status;
  }
  return GXE_SUCCESS;
}

// Clients read the upgrades under this name. What a user has called so stays.
int32_t make_history(Session& s) {
  if (has_table(s, "version_history")) return GXE_SUCCESS;
  return s.run(
      "CREATE VIEW version_history AS SELECT release, description, last_upgraded FROM kob_formats");
}

int32_t enter_format(Session& s) {
  Statement row = s.database.prepare(
      "INSERT INTO kob_formats VALUES (?1, 'Format ' || ?1 || ' of the store', julianday('now'))");
  return row.bind(1, int64_t{kFormat}).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t upgrade(Session& s) {
  const int32_t present = format_of(s);  // now that nobody else can upgrade it
  if (present >= kFormat) return GXE_SUCCESS;
  int32_t status = present ? GXE_SUCCESS : s.run(kFirstTables);
  if (!status && !present) status = s.run(kFormats);
  if (!status && !present) status = s.run(kMakeRowNumbers);
  if (!status) status = add_columns(s, present);
  if (!status) status = make_history(s);
  return status ? status : enter_format(s);
}

// A store that can't be written keeps its format. SQLite looks for a name among the temporary
// tables first: there it finds one that has the new columns, too.
int32_t stand_in(Session& s, int32_t present) {
  for (const NewColumn& column : kNewColumns) {
    const std::string table = column.table;
    if (column.format <= present || !has_table(s, table)) continue;
    std::string sql = "CREATE TEMP VIEW IF NOT EXISTS " + table + " AS SELECT *";
    for (const NewColumn& other : kNewColumns)
      if (other.table == table && other.format > present)
        sql += std::string(", ") + other.value + " AS " + other.name;
    if (int32_t status = s.run((sql + " FROM main." + table).c_str())) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace

static int32_t open(Session& s) {
  std::optional<OneLook> look(std::in_place, s.database);
  if (int32_t status = refuse_strange_parts(s)) return status;
  const int32_t present = format_of(s);
  if (present > kFormat)
    return s.error(GXE_RELEASE_UNSUPPORTED, SQLITE_ERROR,
                   u"the store was made or changed by a later release");
  if (present < kFirstFormat && (present || has_table(s, "kob_layers")))
    return s.error(GXE_RELEASE_UNSUPPORTED, SQLITE_ERROR,
                   u"the store was made by a build before the first release: take its tables along "
                   u"into a new one, and register them there");
  // Log files and others make their tables with the first entry, also where nothing is registered.
  if (!present && !has_any_catalogue(s)) return GXE_SUCCESS;
  look.reset();  // what follows may write
  if (s.database.is_read_only() && present < kFormat) return stand_in(s, present);
  if (present < kFormat) {
    const int32_t status = s.alone([&] { return upgrade(s); });
    if (status == GXE_LOCK_CONFLICT) return status;
    // A full disk or a damaged table. Whatever can be read without it shall be.
    if (status) return stand_in(s, present);
  }
  const int32_t status = follow_foreign_changes(s);
  return status ? status : follow_logged_tables(s);
}

// As of one moment: else a change of tables could pass for this session's own. To who may not write
// beside the store SQLite tells of a commit at each look, and there is no such moment.
static Kept::SeenFile look_at_file(Session& s) {
  constexpr int kMostLooks = 5;
  Kept::SeenFile now;
  for (int i = 0; i < kMostLooks; ++i) {
    now = {s.database.num_commits(), s.database.commits_of_others(),
           s.database.version_of_tables()};
    if (now.by_others == s.database.commits_of_others()) break;
  }
  return now;
}

static bool are_others_tables(const Session& s, const Kept::SeenFile& now) {
  return now.by_others != s.compared.by_others && now.tables != s.compared.tables;
}

int32_t open_catalogue(Session& s) {
  const Kept::SeenFile now = look_at_file(s);
  s.is_following = true;
  const int32_t status = open(s);
  s.is_following = false;
  // What is found in a transaction may be undone with it.
  if (!status && !s.database.in_transaction()) s.compared = now;
  s.Kept::forget_tables();
  s.forget_names();
  s.lock_changes.settle(s);
  follow_locked_tables(s);
  return status;
}

static bool follow(Session& s) {
  const int32_t status = open_catalogue(s);
  // What could not be done for one thing is no failure of the command.
  s.has_failed = false;
  s.database.forget_failure();
  if (status) s.database.note({s.error_number ? s.error_number : kWrongSql, s.error_message});
  return !status;
}

bool follow_others(Session& s) {
  if (s.database.in_transaction()) return true;  // which has one look at all
  const uint32_t commits = s.database.num_commits();
  if (commits && commits == s.compared.commits) return true;
  const Kept::SeenFile now = look_at_file(s);
  if (are_others_tables(s, now)) return follow(s);
  s.compared = now;  // another schema is this session's own work
  return true;
}

bool have_others_changed_tables(Session& s) {
  const uint32_t commits = s.database.num_commits();
  if (s.is_following || (commits && commits == s.compared.commits)) return false;
  const bool have_changed = are_others_tables(s, look_at_file(s));
  if (have_changed && s.database.is_writing()) follow(s);
  return have_changed;
}

// Part of the work may have followed them already, and then they have changed once more.
bool have_names_changed(Session& s, int64_t since) {
  if (s.database.in_transaction()) return false;
  return s.names_stamp != since || are_others_tables(s, look_at_file(s));
}

int32_t begin_whole(Session& s, const char* sql) {
  if (int32_t status = s.run(sql)) return status;
  // Whoever had the right to write until now may have changed tables, and nobody else can now.
  const bool may_be_behind =
      !s.is_following && (s.database.is_writing() || s.database.is_read_only());
  if (!may_be_behind || !are_others_tables(s, look_at_file(s))) return GXE_SUCCESS;
  if (!s.database.refuse_as_seen() && follow(s)) return GXE_SUCCESS;
  const int32_t status = s.dbms_error();
  s.database.roll_back();
  return status;
}

void look_anew(Session& s) {
  follow_others(s);
}

int32_t make_catalogue(Session& s) {
  return format_of(s) >= kFormat ? GXE_SUCCESS : upgrade(s);
}

int32_t make_more_tables(Session& s, const char* sql) {
  return s.run(sql);
}

Statement ask_catalogue(Session& s, std::string_view sql) {
  Statement statement = s.database.prepare(sql);
  const auto lacks = [&](std::u16string_view table) {
    return s.database.message().starts_with(u"no such table: " + std::u16string(table));
  };
  const bool is_missing =
      !statement.ok() && (lacks(u"kob_") || lacks(u"main.kob_") || lacks(u"temp.kob_"));
  if (!statement.ok() && !is_missing) s.note_dbms_error();
  return statement;
}

int32_t why_not_found(const Session& s, int32_t status) {
  return s.has_failed ? s.error_status : status;
}

}  // namespace kob::store
