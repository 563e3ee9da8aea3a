/* Statistics of layers, indexes and columns. */
#ifndef KOB_STATISTICS_H
#define KOB_STATISTICS_H

#include "kob/date.h"
#include "kob/shape.h"
#include "kob/types.h"

/* Of a layer, or of the rows that a query selects. The server reads each of their shapes for it.
 * TotalFeatures counts the rows that have a shape, NILs those of them in which it is empty; minFid
 * and maxFid are the least and the greatest of their ids, lastModified is when the layer was made.
 */
typedef struct GX_LAYER_STATS {
  int32_t layer_id;
  int64_t NILs, POINTs, MultiPOINTs, LINEs, MultiLINEs, SIMPLE_LINEs, MultiSIMPLE_LINEs, AREAs,
      MultiAREAs;
  int64_t TotalFeatures;
  GX_ENVELOPE bounds;
  int64_t lastModified, minFid, maxFid, minPoints, maxPoints;
  double minArea, maxArea, minLength, maxLength, averagePoints, averageArea, averageLength;
} GX_LAYER_STATS;
GX_RECORD_SIZE(GX_LAYER_STATS, 216);

/* The forms with 32-bit counts are what functions without "64" in their name give. */
typedef struct GX_LAYER_STATS_32 {
  int32_t layer_id;
  int32_t NILs, POINTs, MultiPOINTs, LINEs, MultiLINEs, SIMPLE_LINEs, MultiSIMPLE_LINEs, AREAs,
      MultiAREAs;
  int32_t TotalFeatures;
  GX_ENVELOPE bounds;
  int32_t lastModified, minFid, maxFid, minPoints, maxPoints;
  double minArea, maxArea, minLength, maxLength, averagePoints, averageArea, averageLength;
} GX_LAYER_STATS_32;
GX_RECORD_SIZE(GX_LAYER_STATS_32, 160);

typedef struct GX_GRID_STATS {
  int64_t features, indexRecords;
  int64_t groupCounts[8];
  int64_t maxFPG; /* most features in one cell */
  int64_t gridCells, featuresInside1;
} GX_GRID_STATS;
GX_RECORD_SIZE(GX_GRID_STATS, 104);

typedef struct GX_SI_STATS {
  WChar table[420];
  WChar column[130];
  int32_t nGrids; /* at most 3 */
  GX_GRID_STATS grids[3];
} GX_SI_STATS;
GX_RECORD_SIZE(GX_SI_STATS, 1416);

typedef struct GX_GRID_STATS_32 {
  int32_t features, indexRecords;
  int32_t groupCounts[8];
  int32_t maxFPG, gridCells, featuresInside1;
} GX_GRID_STATS_32;

typedef struct GX_SI_STATS_32 {
  WChar table[420];
  WChar column[130];
  int32_t nGrids;
  GX_GRID_STATS_32 grids[3];
} GX_SI_STATS_32;
GX_RECORD_SIZE(GX_SI_STATS_32, 1260);

/* What lies in an extent. */
typedef struct GX_EXTENT_STATS {
  GX_ENVELOPE envelope;
  int64_t nFeatures, totalPoints;
} GX_EXTENT_STATS;
GX_RECORD_SIZE(GX_EXTENT_STATS, 48);

typedef struct GX_EXTENT_STATS_32 {
  GX_ENVELOPE envelope;
  int32_t nFeatures, totalPoints;
} GX_EXTENT_STATS_32;
GX_RECORD_SIZE(GX_EXTENT_STATS_32, 40);

/* An extent to be asked about, cut into cells. */
typedef struct GX_EXTENT_STATS_ENVP {
  GX_ENVELOPE envelope;
  int32_t nCellsX, nCellsY;
} GX_EXTENT_STATS_ENVP;
GX_RECORD_SIZE(GX_EXTENT_STATS_ENVP, 40);

/* What can be asked of a column. */
enum {
  GX_STATS_MIN = 1,
  GX_STATS_AVERAGE = 2,
  GX_STATS_MAX = 4,
  GX_STATS_STD_DEV = 8,
  GX_STATS_COUNT = 16,
  GX_STATS_FREQUENCIES = 32 /* of each value */
};
/* Statistics of a column over the rows that were selected. What was not asked for is 0. */
typedef struct GX_STATS_DISTINCT_VALUE {
  int32_t frequency;
  union {
    int32_t int32;
    int64_t int64;
    double float64;
    GX_TM date;
    void* text; /* WChar, or char in functions without W */
  } value;
} GX_STATS_DISTINCT_VALUE;
typedef struct GX_STATS_DISTINCT {
  int32_t num_values;
  int32_t type; /* of the values: GX_INT32_TYPE for int16_t, too, GX_FLOAT64_TYPE for float */
  GX_STATS_DISTINCT_VALUE* values;
} GX_STATS_DISTINCT;
typedef struct GX_STATS {
  int64_t count;
  double min, average, max, std_dev;
  GX_STATS_DISTINCT* distinct_values;
} GX_STATS;

/* A statistic of a column. */
enum {
  GX_VARIANCE_STATS = 38,
  GX_STDDEV_STATS = 39,
  GX_AVERAGE_STATS = 40,
  GX_COUNT_STATS = 41,
  GX_MAX_STATS = 42,
  GX_MIN_STATS = 43,
  GX_SUM_STATS = 44
};
typedef struct GX_STAT_DESC {
  WChar column_name[130];
  int32_t stat_type;
  WChar result_name[130]; /* of the column that holds it in the result */
} GX_STAT_DESC;
GX_RECORD_SIZE(GX_STAT_DESC, 524);

#endif
