/* Properties of shapes in SQL. */
#ifndef KOB_LAYER_ATTRIBUTES_H
#define KOB_LAYER_ATTRIBUTES_H

#include "kob/types.h"

/* Numbers the properties of a shape, so that a caller can pass one as attr_code with a table and a
   column and get in attr_name the text for its SQL. From 2 to 9 a minimum is even and its maximum
   is the next number, as 2 and 3 for x. The buffer is the caller's and no length is passed, so it
   must have the full size. */
enum {
  GX_SHAPE_ATTRIBUTE_NUM_POINTS = 0,
  GX_SHAPE_ATTRIBUTE_ENTITY = 1,
  GX_SHAPE_ATTRIBUTE_MINX = 2,
  GX_SHAPE_ATTRIBUTE_MAXX = 3,
  GX_SHAPE_ATTRIBUTE_MINY = 4,
  GX_SHAPE_ATTRIBUTE_MAXY = 5,
  GX_SHAPE_ATTRIBUTE_MINZ = 6,
  GX_SHAPE_ATTRIBUTE_MAXZ = 7,
  GX_SHAPE_ATTRIBUTE_MIN_MEASURE = 8,
  GX_SHAPE_ATTRIBUTE_MAX_MEASURE = 9,
  GX_SHAPE_ATTRIBUTE_AREA = 10,
  GX_SHAPE_ATTRIBUTE_LENGTH = 11,
  GX_SHAPE_ATTRIBUTE_ANNO_TEXT = 12,
  GX_SHAPE_ATTRIBUTE_FID = 13
};

/* What SQL calls a property of the shapes in a column. The name takes 160 units. */
GX_API int32_t GX_layer_shape_attribute_nameW(GX_CONNECTION* handle, const WChar* table_name,
                                              const WChar* column_name, int32_t attr_code,
                                              WChar* attr_name);
GX_API int32_t GX_layer_shape_attribute_name(GX_CONNECTION* handle, const char* table_name,
                                             const char* column_name, int32_t attr_code,
                                             char* attr_name);

#endif
