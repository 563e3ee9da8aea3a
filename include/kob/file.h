/* Files outside the store that rows are written to and read from. */
#ifndef KOB_FILE_H
#define KOB_FILE_H

#include "kob/column.h"
#include "kob/layer.h"
#include "kob/types.h"

enum {
  GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT = 1,
  GX_FILEINFO_OBJECT_TYPE_QUILLFORM = 2,
  GX_FILEINFO_OBJECT_TYPE_COVERAGE = 3,
  GX_FILEINFO_OBJECT_TYPE_PARQUET = 4
};

typedef struct GX_FILE_KEY_VALUE {
  WChar *key, *value;
} GX_FILE_KEY_VALUE;

typedef struct GX_FILEINFO {
  char tag[4]; /* "ExF" */
  WChar name[512];
  int32_t io_mode;
  int32_t file_type;    /* 0 until it is set, which can be done once */
  int32_t file_version; /* of the file format */
  char feat_class[128]; /* letters of the shape types */
  int32_t lyr_eflags;
  GX_LAYERINFO layer;
  int16_t num_columns;
  GX_COLUMN_DEF* column_defs; /* owned */
  void* extfile_handle;       /* while an export file is open, or null */
  int32_t num_key_values;
  GX_FILE_KEY_VALUE* key_values; /* owned */
} GX_FILEINFO;

#endif
