// Streams, descriptions of queries and registrations as objects. Each owns its handle, and throws
// the status of a call that fails. Lists of names are given one by one behind their number.
#ifndef KOB_CLIENT_RASTER_STREAM_CLASSES_H_
#define KOB_CLIENT_RASTER_STREAM_CLASSES_H_

#include <cstdarg>
#include <memory>
#include <string>
#include <vector>

#include "client/raster/raster_query.h"
#include "kob/raster_stream.h"
#include "kob/registration.h"
#include "kob/stream.h"

namespace kob::raster {

class NameList {
 public:
  void assign(int32_t count, const WChar* first, va_list others);
  const WChar* const* names() const { return names_.data(); }

 private:
  std::vector<std::u16string> texts_;
  std::vector<const WChar*> names_;
};

}  // namespace kob::raster

class GX_CLASS clntQueryInfo {
 public:
  clntQueryInfo() { kob::raster::throw_status(GX_queryinfo_create(&query_info)); }
  clntQueryInfo(const clntQueryInfo&) = delete;
  clntQueryInfo& operator=(const clntQueryInfo&) = delete;
  ~clntQueryInfo() { GX_queryinfo_free(query_info); }

  void setColumns(int32_t count, const WChar* first, ...);
  void setColumn(const WChar* name) { setColumns(1, name); }
  void setTables(int32_t count, const WChar* first, ...);
  void setTable(const WChar* name) { setTables(1, name); }
  void setWhere(const WChar* text);
  void setOrderBy(const WChar* text);
  void setBind(int16_t index, int32_t* value);  // read when the stream executes
  GX_QUERYINFO* getHandle() const { return query_info; }

 private:
  GX_QUERYINFO* query_info = nullptr;
};

class GX_CLASS clntStream {
 public:
  explicit clntStream(GX_CONNECTION* connection) : connection(connection) {
    kob::raster::throw_status(GX_stream_create(connection, &stream));
  }
  clntStream(const clntStream&) = delete;
  clntStream& operator=(const clntStream&) = delete;
  ~clntStream();

  void prepare(const WChar* sql) { check(GX_stream_prepare_sqlW(stream, sql)); }
  void execute() { check(GX_stream_execute(stream)); }
  bool fetch();  // false behind the last row
  void close(int32_t reset) { check(GX_stream_close(stream, reset)); }

  int32_t getInteger(int16_t column);
  double getDouble(int16_t column);
  // Into room for all of the column.
  char* getString(char* text, int16_t column);
  WChar* getNString(WChar* text, int16_t column);

  // Value and indicator are read when the stream executes. Without an indicator a value is there.
  void bind(int16_t column, void* value, uint16_t* indicator = nullptr);
  void bindWhere(int16_t index, int32_t type, int32_t length, void* value);
  void bindWhere(int16_t index, int32_t* value) {
    bindWhere(index, GX_INT32_TYPE, sizeof *value, value);
  }

  clntQueryInfo* getQueryInfo();
  void query();                  // with what getQueryInfo() describes
  void setState(int64_t state);  // -1: the one that there is
  void update(const WChar* table, const WChar* where, int32_t count, const WChar* first, ...);
  int32_t getReleaseMajor();  // of the server

  GX_RASTERATTR* getRasterAttr();
  void getRaster(GX_RASTERATTR* raster, int16_t column) {
    check(GX_stream_get_raster(stream, column, raster));
  }
  clntRasterConstraint* getRasterConstraint();
  void queryRasterTile();              // with the constraint, which must have been asked for before
  clntRasterTile* getRasterTile();     // null behind the last one
  clntRasterTile* getRasterTileRaw();  // as it is stored

 private:
  static void check(int32_t status) { kob::raster::throw_status(status); }
  clntRasterTile* nextTile(int32_t (*next)(GX_STREAM*, GX_RASTILEINFO*));

  GX_CONNECTION* connection;
  GX_STREAM* stream = nullptr;
  std::unique_ptr<clntQueryInfo> query_info;
  std::unique_ptr<clntRasterConstraint> raster_constraint;
  std::unique_ptr<clntRasterTile> raster_tile;
  kob::raster::NameList update_columns;
  GX_RASTERATTR* raster_attr = nullptr;
};

class GX_CLASS clntRegistration {
 public:
  explicit clntRegistration(GX_CONNECTION* connection) : connection(connection) {}
  clntRegistration(const clntRegistration&) = delete;
  clntRegistration& operator=(const clntRegistration&) = delete;
  ~clntRegistration() { GX_reginfo_free(registration); }

  bool get(const WChar* table) { return lookUp(table) == GXE_SUCCESS; }
  void getByName(const WChar* table) { kob::raster::throw_status(lookUp(table)); }
  const WChar* getKeyword();  // null when there is none
  bool isView() const { return GX_reginfo_is_view(registration); }

 private:
  int32_t lookUp(const WChar* table);

  GX_CONNECTION* connection;
  GX_REGINFO* registration = nullptr;
  WChar keyword[32]{};
};

#endif  // KOB_CLIENT_RASTER_STREAM_CLASSES_H_
