// Parquet files, beside a program written by hand with the same Parquet library: a million points
// are written and read; so is 1 GB in few long rows; and the points go into a store with its
// spatial index, where by hand it is SQLite with an R-tree. Then ten times as many.
#include <vector>

#include "bench/store.h"
#include "client/parquet/duckdb.h"

namespace {

using namespace kob::bench;

// 1 GB in all, which can't be packed.
struct LongRow {
  // 2,500 rows of 400,000 bytes make the 1 GB.
  static inline const int32_t kCount = amount(2500);
  std::string bytes = [] {
    std::string random(400'000, '\0');
    // A xorshift generator, of which each step gives its lowest byte. It must not start at 0,
    // which it would never leave. The fixed start gives the same bytes in every run and on both
    // sides.
    uint64_t state = 1;
    for (char& c : random) {
      state ^= state << 13;
      state ^= state >> 7;
      state ^= state << 17;
      c = static_cast<char>(state);
    }
    return random;
  }();
  // Writes the id over the first four bytes, so no two rows are equal, yet a new row costs almost
  // nothing. The string keeps its size and its place in memory, on which Files::write_long_rows
  // relies.
  void change(int32_t id) { std::memcpy(bytes.data(), &id, sizeof id); }
};

// A DuckDB database in memory with one connection. The writers collect their rows in a table t,
// copy it to the file and drop it, so the name is free for the next call.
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
  // A caller that passes a result has to destroy it; without one the rows of the answer are
  // dropped.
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
      // A point as WKB: byte 0 is 1 for little-endian, bytes 1 to 4 are the type 1, and x and y
      // follow from byte 5. The initializer leaves the other bytes of the type at 0. The
      // coordinates are copied as they lie in memory, which fits a little-endian machine.
      char point[21] = {1, 1};
      std::memcpy(point + 5, &p, 16);
      duckdb_append_int32(rows, id);
      duckdb_append_varchar(rows, p.name);
      duckdb_append_int32(rows, p.number);
      duckdb_append_blob(rows, point, sizeof point);
      duckdb_appender_end_row(rows);
    }
    // Destroying the appender also flushes its last rows, so it has to come before the COPY.
    expect(duckdb_appender_destroy(&rows) == DuckDBSuccess, "appender");
    // The geo entry marks the blob as a geometry column, which is why the queries on this file ask
    // for ST_AsWKB(shape).
    run("COPY t TO '" + path +
        "' (FORMAT parquet, KV_METADATA {geo: '{\"version\": \"1.1.0\", \"primary_column\": "
        "\"shape\", \"columns\": {\"shape\": {\"encoding\": \"WKB\", \"geometry_types\": "
        "[\"Point\"]}}}'})");
    run("DROP TABLE t");
  }

  // Takes every value of the rows, of which the last is a text or bytes.
  void read(const std::string& path, const char* columns) {
    duckdb_result result;
    run(std::string("SELECT ") + columns + " FROM read_parquet('" + path + "')", &result);
    while (duckdb_data_chunk chunk = duckdb_fetch_chunk(result)) {
      // Only the last column is touched here, and it must be of text or bytes, because its vector
      // is read as duckdb_string_t.
      const idx_t last = duckdb_data_chunk_get_column_count(chunk) - 1;
      auto* bytes = static_cast<duckdb_string_t*>(
          duckdb_vector_get_data(duckdb_data_chunk_get_vector(chunk, last)));
      // Short strings lie inside the duckdb_string_t itself, so the function needs the address of
      // the element in the vector and not of a copy.
      for (idx_t i = 0; i < duckdb_data_chunk_get_size(chunk); ++i)
        keep(duckdb_string_t_data(&bytes[i])[0]);
      duckdb_destroy_data_chunk(&chunk);
    }
    duckdb_destroy_result(&result);
  }

  void write_long_rows(const std::string& path) {
    run("CREATE TABLE t (id INTEGER, bytes BLOB)");
    duckdb_appender rows = nullptr;
    expect(duckdb_appender_create(connection_, nullptr, "t", &rows) == DuckDBSuccess, "appender");
    LongRow row;
    for (int32_t id = 1; id <= LongRow::kCount; ++id) {
      row.change(id);
      duckdb_append_int32(rows, id);
      duckdb_append_blob(rows, row.bytes.data(), row.bytes.size());
      duckdb_appender_end_row(rows);
    }
    expect(duckdb_appender_destroy(&rows) == DuckDBSuccess, "appender");
    run("COPY t TO '" + path + "' (FORMAT parquet, COMPRESSION zstd)");
    run("DROP TABLE t");
  }

  // Reads the file with DuckDB and, chunk by chunk, puts each row into the table and its point
  // into the R-tree, all in one transaction.
  void copy_by_hand(const std::string& from, const std::string& to) {
    sqlite3* store = nullptr;
    expect(!sqlite3_open(to.c_str(), &store), "open");
    // This hides the member of the same name, hence this->run for the DuckDB query below.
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
        // DuckDB's strings have no terminator, so the length goes along. They belong to the chunk,
        // which outlives the step, so SQLite needs no copy.
        sqlite3_bind_text(row, 2, duckdb_string_t_data(&name),
                          static_cast<int>(duckdb_string_t_length(name)), SQLITE_STATIC);
        sqlite3_bind_int(row, 3, static_cast<int32_t*>(columns[2])[i]);
        sqlite3_bind_blob(row, 4, duckdb_string_t_data(&shape),
                          static_cast<int>(duckdb_string_t_length(shape)), SQLITE_STATIC);
        sqlite3_step(row);
        sqlite3_reset(row);
        double point[2];
        // Skips the byte order and the type. The doubles begin at the odd offset 5, so they are
        // copied out rather than read in place.
        std::memcpy(point, duckdb_string_t_data(&shape) + 5, sizeof point);
        sqlite3_bind_int(entry, 1, id);
        // side / 2 is 0, 0, 1, 1: x goes to parameters 2 and 3 as minx and maxx, y to 4 and 5 as
        // miny and maxy.
        for (int side = 0; side < 4; ++side) sqlite3_bind_double(entry, 2 + side, point[side / 2]);
        sqlite3_step(entry);
        sqlite3_reset(entry);
      }
      duckdb_destroy_data_chunk(&chunk);
    }
    duckdb_destroy_result(&result);
    // sqlite3_close refuses a connection that still has statements, so both are finalized first.
    sqlite3_finalize(row);
    sqlite3_finalize(entry);
    run("COMMIT");
    sqlite3_close(store);
  }

 private:
  duckdb_database database_ = nullptr;
  duckdb_connection connection_ = nullptr;
};

// Describes a Parquet file without opening or creating it; the caller does that and frees the
// description.
GX_FILEINFO* file_named(const std::string& path) {
  GX_FILEINFO* file = nullptr;
  Library::check(GX_fileinfo_create(&file));
  Library::check(GX_fileinfo_set_name(file, path.c_str()));
  Library::check(GX_fileinfo_set_type(file, GX_FILEINFO_OBJECT_TYPE_PARQUET, ""));
  return file;
}

// The same through the library.
class Files {
 public:
  Files() {
    GX_ERROR_A error{};
    const std::string store = "kob:sqlite:" + store_path("files.db");
    Library::check(GX_connection_create(nullptr, store.c_str(), nullptr, nullptr, nullptr, &error,
                                        &connection_));
    Library::check(GX_stream_create(connection_, &stream_));
  }
  ~Files() {
    GX_stream_free(stream_);
    GX_connection_free(connection_);
  }

  // The columns are bound to p, shape and id_ once. For each row the lambda refills them in place,
  // from the id that the private write has just set.
  void write(const std::string& path, int32_t count) {
    Place p;
    GX_COORDREF* degrees = nullptr;
    GX_LAYERINFO* layer = nullptr;
    GX_SHAPE* shape = nullptr;
    Library::check(GX_coordref_create(&degrees));
    Library::check(GX_coordref_set_by_id(degrees, 4326));
    Library::check(GX_layerinfo_create(degrees, &layer));
    Library::check(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK));
    Library::check(GX_shape_create(degrees, &shape));
    write(path, layer,
          {{"id", GX_INT32_TYPE, 0, &id_},
           {"name", GX_STRING_TYPE, 20, p.name},
           {"number", GX_INT32_TYPE, 0, &p.number},
           {"shape", GX_SHAPE_TYPE, 0, shape}},
          count, [&] {
            p = place(id_);
            const GX_POINT point{p.x, p.y};
            Library::check(GX_shape_generate_point(1, &point, nullptr, nullptr, shape));
          });
    GX_shape_free(shape);
    GX_layerinfo_free(layer);
    GX_coordref_free(degrees);
  }
  void write_long_rows(const std::string& path) {
    LongRow row;
    // Points into the row's own string, so what change writes there is in the next row without a
    // new binding.
    GX_BLOB_INFO bytes = {static_cast<int32_t>(row.bytes.size()), row.bytes.data()};
    write(path, nullptr, {{"id", GX_INT32_TYPE, 0, &id_}, {"bytes", GX_BLOB_TYPE, 0, &bytes}},
          LongRow::kCount, [&] { row.change(id_); });
  }

  // Takes the number and types of the columns from the file itself, so it reads the points as well
  // as the long rows.
  void read(const std::string& path) {
    GX_SHAPE* shape = nullptr;
    GX_FILEINFO* file = file_named(path);
    Library::check(GX_file_open(file));
    Library::check(GX_shape_create(file->layer.coordref, &shape));
    std::vector<const WChar*> names;
    for (int16_t i = 0; i < file->num_columns; ++i)
      names.push_back(file->column_defs[i].column_name);
    Library::check(GX_stream_query_from_fileW(stream_, file, file->num_columns, names.data()));
    // Room for the two integers of the points, which are columns 0 and 2, so that i / 2 gives 0
    // and 1. An integer in column 4 or later would need a larger array.
    int32_t numbers[2];
    WChar text[4001];
    // The buffer starts as null and is released at the end with std::free, which does nothing if
    // no blob column has filled it.
    GX_BLOB_INFO bytes{};
    uint16_t indicator = 0;
    for (int16_t i = 0; i < file->num_columns; ++i) {
      const int32_t type = file->column_defs[i].kob_type;
      void* value = type == GX_SHAPE_TYPE   ? static_cast<void*>(shape)
                    : type == GX_BLOB_TYPE  ? static_cast<void*>(&bytes)
                    : type == GX_INT32_TYPE ? static_cast<void*>(&numbers[i / 2])
                                            : text;
      Library::check(GX_stream_bind_output_columnW(stream_, i + 1, value, &indicator));
    }
    Library::check(GX_stream_execute(stream_));
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) keep(indicator);
    Library::check(GX_stream_close(stream_, 1));
    GX_shape_free(shape);
    GX_fileinfo_free(file);
    std::free(bytes.blob_buffer);
  }

 private:
  struct Column {
    const char* name;
    int32_t type, size;
    void* value;
  };
  // The frame that both public writers share: create the file, bind each column once, then for
  // every id call change and execute. change has to update the bound variables in place, as their
  // addresses stay the same for all rows.
  template <class Change>
  void write(const std::string& path, const GX_LAYERINFO* layer, const std::vector<Column>& columns,
             int32_t count, Change&& change) {
    GX_FILEINFO* file = file_named(path);
    if (layer) Library::check(GX_fileinfo_set_layerinfo(file, layer));
    // The vector zeroes the definitions, so fields that aren't set below are 0.
    std::vector<GX_COLUMN_DEF_A> definitions(columns.size());
    std::vector<const char*> names;
    for (size_t i = 0; i < columns.size(); ++i) {
      std::strcpy(definitions[i].column_name, columns[i].name);
      definitions[i].kob_type = columns[i].type;
      definitions[i].size = columns[i].size;
      names.push_back(columns[i].name);
    }
    const auto number = static_cast<int16_t>(columns.size());
    uint16_t present = GX_VALUE_PRESENT;
    Library::check(GX_file_create(file, number, definitions.data()));
    Library::check(GX_stream_insert_into_file(stream_, file, number, names.data()));
    for (int16_t i = 0; i < number; ++i)
      Library::check(GX_stream_bind_input_column(stream_, i + 1, columns[i].value, &present));
    // The counter is a member because its address is bound as the id column and the callers'
    // lambdas read it too.
    for (id_ = 1; id_ <= count; ++id_) {
      change();
      Library::check(GX_stream_execute(stream_));
    }
    // The stream that writes into the file is closed first, then the file, and its description is
    // freed last.
    Library::check(GX_stream_close(stream_, 1));
    Library::check(GX_file_close(file));
    GX_fileinfo_free(file);
  }

  GX_CONNECTION* connection_ = nullptr;
  GX_STREAM* stream_ = nullptr;
  int32_t id_ = 0;
};

void copy(const std::string& from, const std::string& to) {
  GX_FILEINFO* file = file_named(from);
  Library::check(GX_fileinfo_add_metadata_pair(file, u"USE_IN_MEMORY_CACHE", u"false"));
  // Widens char by char, which is right for a path in ASCII.
  const std::u16string path(to.begin(), to.end());
  Library::check(GX_fileinfo_copy_to_mmvl(file, path.c_str(), u"places"));
  GX_fileinfo_free(file);
}

}  // namespace

// The order matters: the side made by hand writes few and large, which the later comparisons read
// on both sides, and few is also the source of the copies.
int main() {
  const int32_t kRows = amount(1'000'000);
  const std::string few = store_path("few.parquet"), many = store_path("many.parquet");
  Parquet parquet;
  Files files;
  const auto ours = [] { return store_path("ours.parquet"); };
  compare(
      "write points", "by hand", [&] { files.write(ours(), kRows); },
      [&] { parquet.write(few, kRows); }, 2);
  // By hand all processors unpack the file, into memory. Here it is two, since each holds a whole
  // group of rows, and one thread takes row after row.
  compare(
      "read points", "by hand", [&] { files.read(few); },
      [&] { parquet.read(few, "id, name, number, ST_AsWKB(shape)"); }, 2);
  const std::string large = store_path("large.parquet");
  compare(
      "write 1 GB", "by hand", [&] { files.write_long_rows(ours()); },
      [&] { parquet.write_long_rows(large); }, 1);
  compare(
      "read 1 GB", "by hand", [&] { files.read(large); }, [&] { parquet.read(large, "*"); }, 1);
  // Nothing below reads this 1 GB again.
  std::filesystem::remove(large);
  // Keeps our fastest copy of a million, starting from a number that the first round is sure to
  // beat. It is the measure for the ten million below: if one is 2 seconds, a copy that takes 25
  // is set against 20.
  double one = 1e300;
  compare(
      "copy", "by hand",
      [&] { one = std::min(one, seconds([&] { copy(few, store_path("ours.mapvault")); })); },
      [&] { parquet.copy_by_hand(few, store_path("hand.db")); }, 2);
  parquet.write(many, 10 * kRows);
  const double ten = seconds([&] { copy(many, store_path("ours.mapvault")); });
  print_ratio("copy of ten million", ten, "ten times a million", 10 * one);
}
