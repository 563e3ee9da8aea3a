// The records of transformations for server programs.
#ifndef KOB_CLIENT_RASTER_TRANSFORM_H_
#define KOB_CLIENT_RASTER_TRANSFORM_H_

#include "kob/raster_transform.h"

// As the functions of the flat interface, but they throw the status. Texts stay the record's.
class GX_CLASS clntXform {
 public:
  static void handleCreate(GX_TRANSFORMINFO** transform);
  static void handleFree(GX_TRANSFORMINFO* transform);
  static int32_t getType(const GX_TRANSFORMINFO* transform);
  static const WChar* getName(const GX_TRANSFORMINFO* transform);
  static void setName(GX_TRANSFORMINFO* transform, const WChar* name);
  static void getCoordsys(const GX_TRANSFORMINFO* transform, KU_COORDSYS** coordsys);
  static void getCustom(const GX_TRANSFORMINFO* transform, int32_t* type, int32_t* length,
                        void** data);
  static void setCustom(GX_TRANSFORMINFO* transform, int32_t type, int32_t length,
                        const void* data);
};

#endif  // KOB_CLIENT_RASTER_TRANSFORM_H_
