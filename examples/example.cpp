// Loads a few cities into a database and asks which of the large ones lie in the Alps'
// surroundings.
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "kob.h"

namespace {

struct City {
  const char* name;
  int32_t inhabitants;
  double longitude, latitude;
};
// Around the year 2020.
constexpr City kCities[] = {
    {"Berlin", 3700000, 13.40, 52.52},   {"Bern", 134000, 7.45, 46.95},
    {"Bolzano", 108000, 11.35, 46.50},   {"Geneva", 203000, 6.14, 46.20},
    {"Grenoble", 158000, 5.72, 45.19},   {"Innsbruck", 131000, 11.40, 47.27},
    {"Ljubljana", 295000, 14.51, 46.05}, {"Madrid", 3300000, -3.70, 40.42},
    {"Milan", 1370000, 9.19, 45.46},     {"Paris", 2100000, 2.35, 48.86},
    {"Salzburg", 155000, 13.05, 47.80},  {"Vaduz", 5700, 9.52, 47.14},
    {"Warsaw", 1800000, 21.01, 52.23},   {"Zermatt", 5800, 7.75, 46.02},
};
const char kAlps[] = "POLYGON ((5 44, 8 44, 15 45.5, 15 48, 9 48, 5 46.5, 5 44))";

GX_CONNECTION* connection = nullptr;
GX_STREAM* stream = nullptr;
GX_COORDREF* degrees = nullptr;
GX_SHAPE* shape = nullptr;

// Every function answers with a status; 0 is success. The stream knows what the database said.
void check(int32_t status, const char* what) {
  if (status == GXE_SUCCESS) return;
  GX_ERROR error{};
  char text[3 * GX_ERROR_TEXT_SIZE] = "";
  GX_error_get_string(status, text);
  std::printf("%s: %s (%d)\n", what, text, status);
  if (stream && GX_stream_get_ext_errorW(stream, &error) == GXE_SUCCESS)
    for (const WChar* c = error.err_msg1; *c; ++c) std::putchar(*c < 128 ? *c : '?');
  std::puts("");
  std::exit(1);
}

void run(const char* sql) {
  check(GX_stream_prepare_sql(stream, sql), sql);
  check(GX_stream_execute(stream), sql);
  check(GX_stream_close(stream, 1), sql);
}

void create_table() {
  run("CREATE TABLE cities (id INTEGER PRIMARY KEY, name varchar(40), inhabitants integer)");
  GX_LAYERINFO layer{};
  std::memcpy(layer.tag, "LaY", 4);
  std::memcpy(layer.table, u"cities", sizeof u"cities");
  std::memcpy(layer.spatial_column, u"place", sizeof u"place");
  layer.eflags = GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  layer.coordref = degrees;
  check(GX_layer_create(connection, &layer, 0, 0), "create the layer");
}

void load() {
  const char* columns[] = {"name", "inhabitants", "place"};
  check(GX_stream_insert_table(stream, "cities", 3, columns), "insert");
  check(GX_stream_set_write_mode(stream, 1), "insert many at a time");
  for (const City& city : kCities) {
    const GX_POINT point{city.longitude, city.latitude};
    check(GX_shape_generate_point(1, &point, nullptr, nullptr, shape), "make a point");
    check(GX_stream_set_string(stream, 1, city.name), "name");
    check(GX_stream_set_integer(stream, 2, &city.inhabitants), "inhabitants");
    check(GX_stream_set_shape(stream, 3, shape), "place");
    check(GX_stream_execute(stream), "insert a row");
  }
  check(GX_stream_close(stream, 1), "insert");
}

void ask() {
  WChar table[] = u"cities", where[] = u"inhabitants > 100000";
  WChar* tables[] = {table};
  const GX_SQL_CONSTRUCT construct{1, tables, where};
  const WChar* columns[] = {u"name", u"inhabitants"};
  check(GX_stream_queryW(stream, 2, columns, &construct), "query");

  GX_FILTER alps{};
  std::memcpy(alps.table, u"cities", sizeof u"cities");
  std::memcpy(alps.column, u"place", sizeof u"place");
  alps.filter_type = GX_SHAPE_FILTER;
  alps.method = SM_SC;  // rows that lie in the filter
  alps.truth = 1;
  alps.shape = shape;
  check(GX_shape_generate_from_text(kAlps, shape), "make an area");
  check(GX_stream_set_spatial_constraints64W(stream, 1, 0, 1, &alps), "where");
  check(GX_stream_execute(stream), "query");

  char name[41];
  int32_t inhabitants = 0;
  std::puts("Cities around the Alps with more than 100,000 inhabitants:");
  while (GX_stream_fetch(stream) == GXE_SUCCESS) {
    check(GX_stream_get_string(stream, 1, name), "name");
    check(GX_stream_get_integer(stream, 2, &inhabitants), "inhabitants");
    std::printf("  %-12s %9d\n", name, inhabitants);
  }
  check(GX_stream_close(stream, 1), "query");
}

}  // namespace

int main() {
  const std::string path = std::filesystem::temp_directory_path() / "kob-example.db";
  std::filesystem::remove(path);
  GX_ERROR_A error{};
  const std::string instance = "kob:sqlite:" + path;
  check(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                             &connection),
        "open");
  check(GX_stream_create(connection, &stream), "create a stream");
  check(GX_coordref_create(&degrees), "make a coordinate reference");
  check(GX_coordref_set_xy(degrees, -400, -400, 1e7), "its origin and its units");
  check(GX_coordref_set_by_id(degrees, 4326), "its system");
  check(GX_shape_create(degrees, &shape), "make a shape");

  create_table();
  load();
  ask();

  GX_shape_free(shape);
  GX_coordref_free(degrees);
  GX_stream_free(stream);
  GX_connection_free(connection);
  std::filesystem::remove(path);
}
