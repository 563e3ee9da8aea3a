/* What a check of the shapes of a table found. */
#ifndef KOB_SHAPE_CHECK_H
#define KOB_SHAPE_CHECK_H

#include "kob/connection.h"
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

/*
 * Tests every shape of a table, and lists the rows whose shapes break a rule or have their points
 * in another order than expected. A repair stores what it could mend, and `shapesrepaired` counts
 * what was stored; in a SQLite store within one transaction, that of the caller when he has begun
 * one. The result is the first failure to store a
 * mended shape: GXE_NO_ROWS_UPDATED where others have corrected it. Each entry has its own status
 * (repairresult), also for what can't be read or mended. A check that breaks off gives no summary.
 *
 * Of a table with versions the rows of the base state are tested. While there are other states a
 * repair can't store anything (GXE_STREAM_HAS_NO_STATE).
 *
 * The table needs row ids, a key of one column or another column without equal values. When rows
 * can't be read all at once, that is told on standard output, and they are read one by one.
 */
GX_API int32_t GX_table_check_shapes(GX_CONNECTION* handle, const WChar* tablename,
                                     GX_SHAPESCHECKREPAIRSUMMARY** shapeschecksummary);
GX_API int32_t GX_table_repair_shapes(GX_CONNECTION* handle, const WChar* tablename,
                                      GX_SHAPESCHECKREPAIRSUMMARY** shapeschecksummary);

GX_API int32_t GX_shapecheckrepairinfo_create(GX_SHAPECHECKREPAIRINFO** shapecheckrepair);
GX_API int32_t
GX_shapecheckrepairinfo_duplicate(const GX_SHAPECHECKREPAIRINFO* src_shapecheckrepair,
                                  GX_SHAPECHECKREPAIRINFO* tgt_shapecheckrepair);
GX_API void GX_shapecheckrepairinfo_free(GX_SHAPECHECKREPAIRINFO* shapecheckrepair);
GX_API void GX_shapecheckrepairinfo_free_info_list(
    int64_t count, GX_SHAPECHECKREPAIRINFO** shapecheckrepairinfo_list);
/* Buffers: the column takes 129 units, the other texts 512. The shape is one to fill. */
GX_API int32_t GX_shapecheckrepairinfo_get_idcolumn(const GX_SHAPECHECKREPAIRINFO* shapecheckrepair,
                                                    WChar* idcolumn);
GX_API int32_t GX_shapecheckrepairinfo_get_text_id(const GX_SHAPECHECKREPAIRINFO* shapecheckrepair,
                                                   WChar* text_id);
GX_API int32_t GX_shapecheckrepairinfo_get_geominfo(const GX_SHAPECHECKREPAIRINFO* shapecheckrepair,
                                                    WChar* geominfo);
GX_API int32_t GX_shapecheckrepairinfo_get_row_id(const GX_SHAPECHECKREPAIRINFO* shapecheckrepair,
                                                  int64_t* row_id);
GX_API int32_t GX_shapecheckrepairinfo_get_checkresult(
    const GX_SHAPECHECKREPAIRINFO* shapecheckrepair, int32_t* checkresult);
GX_API int32_t GX_shapecheckrepairinfo_get_shapereordered(
    const GX_SHAPECHECKREPAIRINFO* shapecheckrepair, int32_t* shapereordered);
GX_API int32_t GX_shapecheckrepairinfo_get_nochange(const GX_SHAPECHECKREPAIRINFO* shapecheckrepair,
                                                    int32_t* nochange);
GX_API int32_t GX_shapecheckrepairinfo_get_repairresult(
    const GX_SHAPECHECKREPAIRINFO* shapecheckrepair, int32_t* repairresult);
GX_API int32_t GX_shapecheckrepairinfo_get_repairshape(
    const GX_SHAPECHECKREPAIRINFO* shapecheckrepair, GX_SHAPE* repairshape);

/* A summary owns its list. */
GX_API int32_t GX_shapecheckrepairsummary_create(GX_SHAPESCHECKREPAIRSUMMARY** shapecheckrepairsum);
GX_API void GX_shapecheckrepairsummary_free(GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum);
GX_API int32_t GX_shapecheckrepairsummary_get_info_list(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum,
    GX_SHAPECHECKREPAIRINFO*** shapecheckrepairinfo_list, int64_t* count);

GX_API int32_t GX_shapecheckrepairsummary_get_rowsfetched(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* rowsfetched);
GX_API int32_t GX_shapecheckrepairsummary_get_invalidcount(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* invalidcount);
GX_API int32_t GX_shapecheckrepairsummary_get_shapestested(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* shapestested);
GX_API int32_t GX_shapecheckrepairsummary_get_shapesreordered(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* shapesreordered);
GX_API int32_t GX_shapecheckrepairsummary_get_shapescorrupt(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* shapescorrupt);
GX_API int32_t GX_shapecheckrepairsummary_get_shapesrepaired(
    const GX_SHAPESCHECKREPAIRSUMMARY* shapecheckrepairsum, int64_t* shapesrepaired);

#endif
