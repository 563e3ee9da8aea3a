// Loads places and the outlines of countries into a database, and asks which places lie in which of
// the large countries. Without an argument it makes a file; "kob:postgresql:host:city" and its like
// name another database.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "kob.h"

GX_CONNECTION* connection = nullptr;
GX_COORDREF* degrees = nullptr;  // longitude and latitude

// Every function answers with a status; 0 is success. A stream knows what the database said.
void show(int32_t status, GX_STREAM* stream) {
  char text[GX_ERROR_TEXT_SIZE] = "";
  GX_error_get_string(status, text);
  GX_ERROR_A error{};
  if (stream) GX_stream_get_ext_error(stream, &error);
  std::printf("%s (%d): %s %s\n", text, status, error.err_msg1, error.err_msg2);
}
void check(int32_t status, GX_STREAM* stream = nullptr) {
  if (status == GXE_SUCCESS) return;
  show(status, stream);
  std::exit(1);
}

// The next row; false behind the last one.
bool fetch(GX_STREAM* stream) {
  const int32_t status = GX_stream_fetch(stream);
  if (status != GXE_STREAM_FINISHED) check(status, stream);
  return status == GXE_SUCCESS;
}

// A table with a name, a number and a column of shapes, which gets a spatial index.
void create_table(GX_STREAM* stream, const char* name, int32_t shape_types) {
  GX_table_delete(connection, name);  // of the last time, if there was one
  const std::string sql =
      "CREATE TABLE " + std::string(name) + " (name varchar(40), inhabitants integer)";
  check(GX_stream_prepare_sql(stream, sql.c_str()), stream);
  check(GX_stream_execute(stream), stream);
  check(GX_stream_close(stream, 1));
  GX_LAYERINFO* layer = nullptr;
  check(GX_layerinfo_create(degrees, &layer));
  check(GX_layerinfo_set_spatial_column(layer, name, "shape"));
  check(GX_layerinfo_set_shape_types(layer, shape_types));
  check(GX_layer_create(connection, layer, 0, 0));
  GX_layerinfo_free(layer);
}

// Lines of a file: name, inhabitants and shape, with tabs between them.
void load(GX_STREAM* stream, const char* table, GX_SHAPE* shape) {
  const char* columns[] = {"name", "inhabitants", "shape"};
  check(GX_stream_insert_table(stream, table, 3, columns));
  check(GX_stream_set_write_mode(stream, 1));  // many rows at a time
  const std::string path = DATA_FOLDER + std::string(table) + ".txt";
  std::ifstream file(path);
  if (!file) {
    std::printf("The example needs its data, but %s can't be opened.\n", path.c_str());
    std::exit(1);
  }
  for (std::string name, number, text; std::getline(file, name, '\t');) {
    std::getline(file, number, '\t');
    std::getline(file, text);
    const int32_t inhabitants = std::atoi(number.c_str());
    check(GX_shape_generate_from_text(text.c_str(), shape));
    check(GX_stream_set_string(stream, 1, name.c_str()));
    check(GX_stream_set_integer(stream, 2, inhabitants ? &inhabitants : nullptr));
    check(GX_stream_set_shape(stream, 3, shape));
    check(GX_stream_execute(stream), stream);
  }
  check(GX_stream_close(stream, 1));
}

// The names of the places that lie in an area. Databases give rows in any order.
std::string places_in(GX_STREAM* stream, GX_SHAPE* area) {
  char table[] = "places", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
  const char* columns[] = {"name"};
  check(GX_stream_query(stream, 1, columns, &from));

  GX_FILTER_A filter{"places", "shape", GX_SHAPE_FILTER, {area}, "", SM_SC, 1, nullptr, nullptr};
  check(GX_stream_set_spatial_constraints64(stream, 1, 0, 1, &filter));
  check(GX_stream_execute(stream));

  std::set<std::string> names;
  char name[41];
  while (fetch(stream)) {
    check(GX_stream_get_string(stream, 1, name));
    names.insert(name);
  }
  check(GX_stream_close(stream, 1));
  std::string list;
  for (const std::string& next : names) list += (list.empty() ? "" : ", ") + next;
  return list;
}

int main(int count, char** arguments) {
  const std::string path = std::filesystem::temp_directory_path() / "kob-example.db";
  const std::string store = count > 1 ? arguments[1] : "kob:sqlite:" + path;
  if (count < 2) std::filesystem::remove(path);
  GX_ERROR_A error{};
  if (GX_connection_create(nullptr, store.c_str(), nullptr, nullptr, nullptr, &error,
                           &connection)) {
    std::printf("%s %s\n", error.err_msg1, error.err_msg2);
    return 1;
  }
  GX_STREAM *countries = nullptr, *places = nullptr;
  GX_SHAPE* shape = nullptr;
  check(GX_stream_create(connection, &countries));
  check(GX_stream_create(connection, &places));
  check(GX_coordref_create(&degrees));
  check(GX_coordref_set_by_id(degrees, 4326));
  check(GX_shape_create(degrees, &shape));

  create_table(places, "places", GX_POINT_TYPE_MASK);
  create_table(countries, "countries", GX_AREA_TYPE_MASK | GX_MULTIPART_TYPE_MASK);
  load(places, "places", shape);
  load(countries, "countries", shape);

  std::puts("Country       Inhabitants  Places");
  check(GX_stream_prepare_sql(countries,
                              "SELECT name, inhabitants, shape FROM countries "
                              "WHERE inhabitants > 10000000 ORDER BY name"));
  check(GX_stream_execute(countries));
  char name[41];
  int32_t inhabitants = 0;
  while (fetch(countries)) {
    check(GX_stream_get_string(countries, 1, name));
    check(GX_stream_get_integer(countries, 2, &inhabitants));
    check(GX_stream_get_shape(countries, 3, shape));
    std::printf("%-12s %12d  %s\n", name, inhabitants, places_in(places, shape).c_str());
  }
  check(GX_stream_close(countries, 1));

  std::puts("\nAnd this is how a mistake looks:");
  show(GX_stream_prepare_sql(countries, "SELECT nme FROM countries"), countries);

  GX_shape_free(shape);
  GX_coordref_free(degrees);
  GX_stream_free(countries);
  GX_stream_free(places);
  GX_connection_free(connection);
}
