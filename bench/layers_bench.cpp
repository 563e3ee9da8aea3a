// A new connection to a store with 200 layers, beside SQLite opened by hand on the same file.
#include "bench/store.h"

int main() {
  using namespace kob::bench;
  const int kLayers = amount(200), kConnects = amount(10);
  const std::string path = store_path("layers.db"), instance = "kob:sqlite:" + path;
  GX_ERROR_A error{};
  // Gives a new connection that the caller has to free. It serves both the setup and the timed
  // rounds.
  const auto connect = [&] {
    GX_CONNECTION* connection = nullptr;
    Library::check(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr,
                                        &error, &connection));
    return connection;
  };
  GX_CONNECTION* maker = connect();
  GX_STREAM* stream = nullptr;
  // One description serves all layers; just the table's name changes from one to the next.
  GX_LAYERINFO layer{};
  memcpy(layer.tag, "LaY", 4);
  memcpy(layer.spatial_column, u"shape", sizeof u"shape");
  layer.eflags = GX_POINT_TYPE_MASK;
  Library::check(GX_coordref_create(&layer.coordref));
  Library::check(GX_coordref_set_xy(layer.coordref, -400, -400, 1e6));
  Library::check(GX_stream_create(maker, &stream));
  // All tables and layers go into one transaction, which must be committed before the timed
  // connections can see them.
  Library::check(GX_connection_start_transaction(maker));
  for (int i = 0; i < kLayers; ++i) {
    const std::string name = "t" + std::to_string(i);
    // Widens the name letter by letter, which works as it is plain ASCII. The + 1 takes the
    // closing zero along.
    std::copy_n(name.c_str(), name.size() + 1, layer.table);
    const std::string sql =
        "CREATE TABLE " + name + " (id INTEGER PRIMARY KEY, name varchar(20), shape geometry)";
    Library::check(GX_stream_prepare_sql(stream, sql.c_str()));
    Library::check(GX_stream_execute(stream));
    Library::check(GX_stream_close(stream, 1));
    // Comes after the statement above, since the layer is made for a table that exists.
    Library::check(GX_layer_create(maker, &layer, 0, 0));
  }
  Library::check(GX_connection_commit_transaction(maker));
  GX_stream_free(stream);
  GX_connection_free(maker);
  GX_coordref_free(layer.coordref);
  compare(
      "many-layers", "sqlite3_open",
      [&] {
        for (int i = 0; i < kConnects; ++i) GX_connection_free(connect());
      },
      [&] {
        for (int i = 0; i < kConnects; ++i) {
          // SQLite reads nothing from the file when it opens it. The query makes it read the
          // schema, and so do the work of connecting.
          sqlite3* database = nullptr;
          expect(!sqlite3_open(path.c_str(), &database) &&
                     !sqlite3_exec(database, "SELECT count(*) FROM sqlite_master", 0, 0, 0),
                 "open");
          sqlite3_close(database);
        }
      });
}
