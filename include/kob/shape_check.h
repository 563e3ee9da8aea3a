/* What a check of the shapes of a table found. */
#ifndef KOB_SHAPE_CHECK_H
#define KOB_SHAPE_CHECK_H

#include "kob/shape.h"
#include "kob/types.h"

typedef struct GX_SHAPECHECKREPAIRINFO {
  char tag[4]; /* "ScR" */
  WChar* idcolumn;
  int64_t row_id;
  WChar* text_id; /* the row's id as it was read */
  int32_t checkresult;
  int32_t shapereordered;
  WChar* geominfo;
  int32_t nochange; /* not 0: there is no repaired shape */
  int32_t repairresult;
  GX_SHAPE* repairshape;
} GX_SHAPECHECKREPAIRINFO;

typedef struct GX_SHAPESCHECKREPAIRSUMMARY {
  char tag[4]; /* "ScS" */
  int64_t rowsfetched, invalidcount, shapestested, shapesreordered, shapescorrupt,
      shapesrepaired; /* -1: not set */
  int64_t num_infos;
  GX_SHAPECHECKREPAIRINFO** infos;
} GX_SHAPESCHECKREPAIRSUMMARY;

#endif
