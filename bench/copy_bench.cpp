// A Parquet file of points into a store with its spatial index, beside a program written by hand
// with the same Parquet library, SQLite and its R-tree. Then ten times as many.
#include <duckdb.h>

#include "bench/store.h"

namespace {

using namespace kob::bench;

class Parquet {
 public:
  Parquet() {
    expect(duckdb_open(nullptr, &database_) == DuckDBSuccess, "duckdb_open");
    expect(duckdb_connect(database_, &connection_) == DuckDBSuccess, "duckdb_connect");
  }
  ~Parquet() {
    duckdb_disconnect(&connection_);
    duckdb_close(&database_);
  }
  void run(const std::string& sql, duckdb_result* result = nullptr) {
    expect(duckdb_query(connection_, sql.c_str(), result) == DuckDBSuccess, sql.c_str());
  }

  // GeoParquet with a point in each row, as a text of 21 bytes.
  void write(const std::string& path, int32_t count) {
    run("CREATE TABLE t (id INTEGER, name VARCHAR, number INTEGER, shape BLOB)");
    duckdb_appender rows = nullptr;
    expect(duckdb_appender_create(connection_, nullptr, "t", &rows) == DuckDBSuccess, "appender");
    for (int32_t id = 1; id <= count; ++id) {
      const Place p = place(id);
      char point[21] = {1, 1};
      std::memcpy(point + 5, &p, 16);
      duckdb_append_int32(rows, id);
      duckdb_append_varchar(rows, p.name);
      duckdb_append_int32(rows, p.number);
      duckdb_append_blob(rows, point, sizeof point);
      duckdb_appender_end_row(rows);
    }
    expect(duckdb_appender_destroy(&rows) == DuckDBSuccess, "appender");
    run("COPY t TO '" + path +
        "' (FORMAT parquet, KV_METADATA {geo: '{\"version\": \"1.1.0\", \"primary_column\": "
        "\"shape\", \"columns\": {\"shape\": {\"encoding\": \"WKB\", \"geometry_types\": "
        "[\"Point\"]}}}'})");
    run("DROP TABLE t");
  }

  void copy_by_hand(const std::string& from, const std::string& to) {
    sqlite3* store = nullptr;
    expect(!sqlite3_open(to.c_str(), &store), "open");
    const auto run = [&](const char* sql) { expect(!sqlite3_exec(store, sql, 0, 0, 0), sql); };
    const auto prepare = [&](const char* sql) {
      sqlite3_stmt* statement = nullptr;
      expect(!sqlite3_prepare_v2(store, sql, -1, &statement, nullptr), sql);
      return statement;
    };
    run("PRAGMA journal_mode=MEMORY; PRAGMA synchronous=OFF;"
        "CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, number INTEGER, shape BLOB);"
        "CREATE VIRTUAL TABLE i USING rtree(id, minx, maxx, miny, maxy); BEGIN");
    sqlite3_stmt* row = prepare("INSERT INTO t VALUES (?,?,?,?)");
    sqlite3_stmt* entry = prepare("INSERT INTO i VALUES (?,?,?,?,?)");
    duckdb_result result;
    this->run("SELECT id, name, number, ST_AsWKB(shape) FROM read_parquet('" + from + "')",
              &result);
    while (duckdb_data_chunk chunk = duckdb_fetch_chunk(result)) {
      const idx_t count = duckdb_data_chunk_get_size(chunk);
      void* columns[4];
      for (idx_t i = 0; i < 4; ++i)
        columns[i] = duckdb_vector_get_data(duckdb_data_chunk_get_vector(chunk, i));
      for (idx_t i = 0; i < count; ++i) {
        auto &name = static_cast<duckdb_string_t*>(columns[1])[i],
             &shape = static_cast<duckdb_string_t*>(columns[3])[i];
        const int32_t id = static_cast<int32_t*>(columns[0])[i];
        sqlite3_bind_int(row, 1, id);
        sqlite3_bind_text(row, 2, duckdb_string_t_data(&name),
                          static_cast<int>(duckdb_string_t_length(name)), SQLITE_STATIC);
        sqlite3_bind_int(row, 3, static_cast<int32_t*>(columns[2])[i]);
        sqlite3_bind_blob(row, 4, duckdb_string_t_data(&shape),
                          static_cast<int>(duckdb_string_t_length(shape)), SQLITE_STATIC);
        sqlite3_step(row);
        sqlite3_reset(row);
        double point[2];
        std::memcpy(point, duckdb_string_t_data(&shape) + 5, sizeof point);
        sqlite3_bind_int(entry, 1, id);
        for (int side = 0; side < 4; ++side) sqlite3_bind_double(entry, 2 + side, point[side / 2]);
        sqlite3_step(entry);
        sqlite3_reset(entry);
      }
      duckdb_destroy_data_chunk(&chunk);
    }
    duckdb_destroy_result(&result);
    sqlite3_finalize(row);
    sqlite3_finalize(entry);
    run("COMMIT");
    sqlite3_close(store);
  }

 private:
  duckdb_database database_ = nullptr;
  duckdb_connection connection_ = nullptr;
};

void copy(const std::string& from, const std::string& to) {
  GX_FILEINFO* file = nullptr;
  Library::check(GX_fileinfo_create(&file));
  Library::check(GX_fileinfo_set_name(file, from.c_str()));
  Library::check(GX_fileinfo_set_type(file, GX_FILEINFO_OBJECT_TYPE_PARQUET, ""));
  Library::check(GX_fileinfo_add_metadata_pair(file, u"USE_IN_MEMORY_CACHE", u"false"));
  const std::u16string path(to.begin(), to.end());
  Library::check(GX_fileinfo_copy_to_mmvl(file, path.c_str(), u"places"));
  GX_fileinfo_free(file);
}

}  // namespace

int main() {
  constexpr int32_t kRows = 1'000'000;
  const std::string few = store_path("few.parquet"), many = store_path("many.parquet");
  Parquet parquet;
  parquet.write(few, kRows);
  double one = 1e300;
  compare(
      "copy", "by hand",
      [&] { one = std::min(one, seconds([&] { copy(few, store_path("ours.mapvault")); })); },
      [&] { parquet.copy_by_hand(few, store_path("hand.db")); }, 2);
  parquet.write(many, 10 * kRows);
  const double ten = seconds([&] { copy(many, store_path("ours.mapvault")); });
  std::printf("ten times as many rows take %.1f times as long (%.3g s)\n", ten / one, ten);
}
