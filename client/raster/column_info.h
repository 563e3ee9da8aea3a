// Records of raster columns for the library's own use, and for server programs.
#ifndef KOB_CLIENT_RASTER_COLUMN_INFO_H_
#define KOB_CLIENT_RASTER_COLUMN_INFO_H_

#include "kob/raster_column.h"

// Makes a live record of zeroed memory that the caller owns.
GX_API int32_t GXS_initialize_rascolinfo(GX_RASCOLINFO* rastercolumn);
GX_API int32_t GXS_rastercolumn_info_ok(const GX_RASCOLINFO* rastercolumn);
GX_API int32_t GXS_rascolinfo_duplicate(const GX_RASCOLINFO* source, GX_RASCOLINFO* target);

// As the functions of the flat interface, but they throw the status. An object has a record of its
// own for the column that it read last.
class GX_CLASS clntRasterColumn {
 public:
  explicit clntRasterColumn(GX_CONNECTION* connection) : connection(connection) {}
  clntRasterColumn(const clntRasterColumn&) = delete;
  clntRasterColumn& operator=(const clntRasterColumn&) = delete;
  virtual ~clntRasterColumn();

  void getByID(int32_t id);
  void getByName(const WChar* table, const WChar* name);
  void alter();
  GX_COORDREF* getCoordref() const { return own ? own->coordref : nullptr; }
  void setCoordref(const GX_COORDREF* coordref) { setCoordref(own, coordref); }
  int32_t getStorageType() const;

  static void handleCreate(GX_RASCOLINFO** column);
  static void handleFree(GX_RASCOLINFO* column);
  static void setColumn(GX_RASCOLINFO* column, const WChar* table, const WChar* name);
  static void setCoordref(GX_RASCOLINFO* column, const GX_COORDREF* coordref);
  static void setDescription(GX_RASCOLINFO* column, const WChar* description);
  static void setKeyword(GX_RASCOLINFO* column, const WChar* keyword);
  static void setMVLtype(GX_RASCOLINFO* column, uint8_t type);
  static void setStorageType(GX_RASCOLINFO* column, int32_t type);
  static int32_t getMVLtype(const GX_RASCOLINFO* column);

 private:
  void renew();

  GX_CONNECTION* connection;
  GX_RASCOLINFO* own = nullptr;
};

#endif  // KOB_CLIENT_RASTER_COLUMN_INFO_H_
