// A driver for tests, with one table and no DBMS. What it does goes by the database's name.
#include <cstdlib>
#include <string>

#include "base/feature/feature.h"
#include "client/connection/no_server.h"
#include "kob.h"
#include "kob/shape_constructors.h"

namespace {

using kob::put;
using kob::view;

struct Session {
  int32_t interval = 0;
  bool in_transaction = false;
  GX_ERROR error{};
};
Session* session(int64_t connection) {
  return reinterpret_cast<Session*>(connection);
}

int32_t fail(GX_ERROR* error, int32_t status, int32_t number, const WChar* message) {
  error->kob_error = status;
  error->ext_error = number;
  put(error->err_msg1, message);
  return status;
}

// What is lent lies behind a head, so that nobody can free it but this library.
constexpr size_t kHead = 16;
template <class T>
T* lend(std::initializer_list<T> values) {
  auto* memory = static_cast<char*>(std::malloc(kHead + sizeof(T) * values.size()));
  auto* first = reinterpret_cast<T*>(memory + kHead);
  std::copy(values.begin(), values.end(), first);
  return first;
}

GX_COLUMN_DEF column(const WChar* name, int32_t type, int32_t size = 0) {
  GX_COLUMN_DEF result{};
  put(result.column_name, name);
  result.kob_type = type;
  result.size = size;
  return result;
}

// The table "city", whose rows are made up.
struct City {
  City() {
    GX_coordref_create(&coordref);
    coordref->xyunits = 1000;
    GX_layerinfo_create(coordref, &layer);
    layer->eflags = GX_POINT_TYPE_MASK;
    GX_layerinfo_set_spatial_columnW(layer, u"city", u"shape");
    GX_shape_create(coordref, &shape);
    values[3] = shape;
  }
  ~City() {
    GX_shape_free(shape);
    GX_layerinfo_free(layer);
    GX_coordref_free(coordref);
  }
  City(const City&) = delete;

  static std::initializer_list<GX_COLUMN_DEF> columns() {
    static const std::initializer_list<GX_COLUMN_DEF> all = {
        column(u"id", GX_INT32_TYPE), column(u"name", GX_STRING_TYPE, 20),
        column(u"photo", GX_BLOB_TYPE), column(u"shape", GX_SHAPE_TYPE),
        column(u"deed", GX_XML_TYPE)};
    return all;
  }
  void go_to(int32_t number) {
    id = number;
    const GX_POINT point{double(number), 1};
    GX_shape_generate_point(1, &point, nullptr, nullptr, shape);
    shape->feature_id = number;
    GXS_feature_compress(shape, layer->eflags);
    photo = {60'000 - (number == 1), bytes.data()};
    indicators[1] = number == 1 ? GX_VALUE_PRESENT : GX_VALUE_NULL;
    segments = 0;
  }

  GX_COORDREF* coordref = nullptr;
  GX_LAYERINFO* layer = nullptr;
  GX_SHAPE* shape = nullptr;
  int32_t id = 0;
  WChar name[20] = u"Aachen";
  std::string bytes = std::string(60'000, 'x');
  GX_BLOB_INFO photo{};
  int segments = 0;
  char stored_deed[12] = {4, 0, 0, 0, 0, 2, 0, 0, '<', 'a', '/', '>'};
  GX_XMLDOC deed{"XdN", 0, 4, 0, stored_deed};  // the header in front of a plain text isn't counted
  uint16_t indicators[5] = {GX_VALUE_PRESENT, GX_VALUE_PRESENT, GX_VALUE_PRESENT, GX_VALUE_PRESENT,
                            GX_VALUE_PRESENT};
  void* values[5] = {&id, name, &photo, nullptr, &deed};
  const kob::DriverRow row{indicators, values, nullptr};
};
City& city() {
  static City the_city;
  return the_city;
}

}  // namespace

extern "C" {

GX_API int32_t noserver_create(const kob::DriverRequest* request, kob::DriverAnswer* answer) {
  const auto database = view(request->database);
  if (database == u"/refused") return fail(&answer->error, GXE_DBMS_ERROR, 14, u"no such database");
  answer->release.major = answer->instance_release.major = 11;
  answer->release.release = answer->instance_release.release = 109504;
  put(answer->release.desc, u"SQLite driver for tests");
  answer->has_engine_tables = 1;
  answer->naming_options = 0x21;
  put(answer->separators, u"...");
  answer->connection = reinterpret_cast<int64_t>(new Session);
  answer->days_to_expiry = 3;
  return database == u"/expires" ? GXE_PASSWORD_EXPIRES_SOON : GXE_SUCCESS;
}
GX_API void noserver_free(int64_t connection) {
  delete session(connection);
}
GX_API int32_t noserver_free_memory(void* memory) {
  std::free(static_cast<char*>(memory) - kHead);
  return GXE_SUCCESS;
}

GX_API int32_t noserver_get_dbms_info(int64_t, int32_t* id, int64_t* properties) {
  *id = 15;
  *properties = 0;
  return GXE_SUCCESS;
}
GX_API void noserver_get_ext_error(int64_t connection, GX_ERROR* error) {
  *error = session(connection)->error;
}

GX_API int32_t noserver_start_transaction(int64_t connection) {
  Session* s = session(connection);
  if (s->in_transaction) return fail(&s->error, GXE_DBMS_ERROR, 1, u"a transaction has begun");
  s->in_transaction = true;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_commit_transaction(int64_t connection) {
  session(connection)->in_transaction = false;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_set_autocommit(int64_t connection, int32_t interval) {
  session(connection)->interval = interval;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_get_autocommit(int64_t connection, int32_t* interval) {
  *interval = session(connection)->interval;
  return GXE_SUCCESS;
}

GX_API int32_t noserver_table_describe(int64_t, const WChar*, int16_t* count,
                                       GX_COLUMN_DEF** columns) {
  *columns = lend(City::columns());
  *count = 5;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_query_get_shape_type(int64_t, const WChar*, int32_t* count,
                                             GX_COLUMN_DEF** columns, int32_t** types,
                                             int32_t* shape_type, int32_t*, int32_t*, int32_t*,
                                             GX_COORDREF* coordref, int32_t*, int32_t*) {
  *columns = lend(City::columns());
  *types = lend({1, 2, 3, 4, 5});
  *count = 5;
  *shape_type = GX_POINT_TYPE_MASK;
  if (coordref) coordref->description = lend({'t', 'e', 'x', 't', '\0'});
  return GXE_ONLY_ONE_SPATIAL_COLUMN;
}
GX_API int32_t noserver_layer_get_info(int64_t, const WChar* table, const WChar*,
                                       GX_LAYERINFO** layer) {
  if (view(table) != u"city") return GXE_LAYER_NOT_FOUND;
  *layer = city().layer;
  return GXE_SUCCESS;
}

GX_API int32_t noserver_stream_create(int64_t, int32_t* id, int32_t*, int32_t*, int32_t*,
                                      int32_t*) {
  *id = 5;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_stream_free(int64_t, int32_t) {
  return GXE_SUCCESS;
}
GX_API int32_t noserver_stream_close(int64_t, int32_t, int32_t) {
  return GXE_SUCCESS;
}
GX_API int32_t noserver_stream_get_ext_error(int64_t, int32_t, GX_ERROR* error) {
  fail(error, GXE_TABLE_NOT_FOUND, 1, u"only cities");
  return GXE_SUCCESS;
}
GX_API int32_t noserver_stream_prepare_sql(int64_t, int32_t, const WChar* statement, int32_t,
                                           const GX_INPUT_DESC*, int32_t* count,
                                           GX_COLUMN_DEF** columns, GX_LAYERINFO*** layers,
                                           int32_t** spatial_types) {
  if (view(statement) != u"SELECT * FROM city") return GXE_TABLE_NOT_FOUND;
  *columns = lend(City::columns());
  *count = 5;
  *layers = lend<GX_LAYERINFO*>({nullptr, nullptr, nullptr, city().layer, nullptr});
  *spatial_types = lend({0, 0, 0, 11, 0});
  return GXE_SUCCESS;
}
GX_API int32_t noserver_stream_execute_sql(int64_t, int32_t, const GX_PARAMETER_SLOT*) {
  city().id = 0;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_stream_fetch_row(int64_t, int32_t, const kob::DriverRow** row) {
  if (city().id == 2) return GXE_STREAM_FINISHED;
  city().go_to(city().id + 1);
  *row = &city().row;
  return GXE_SUCCESS;
}
// One more full piece, and then an empty one.
GX_API int32_t noserver_stream_get_blob_segment(int64_t, int32_t, int16_t, int32_t size, int32_t,
                                                int32_t* length, char* bytes) {
  *length = city().segments++ ? 0 : size;
  city().bytes.copy(bytes, *length);
  return GXE_SUCCESS;
}

}  // extern "C"
