/* Columns of tables: definitions, metadata, indexes. */
#ifndef KOB_COLUMN_H
#define KOB_COLUMN_H

#include "kob/types.h"

/* Types of columns. */
enum {
  GX_INT16_TYPE = 1,
  GX_INT32_TYPE = 2,
  GX_FLOAT32_TYPE = 3,
  GX_FLOAT64_TYPE = 4,
  GX_STRING_TYPE = 5,
  GX_BLOB_TYPE = 6,
  GX_DATE_TYPE = 7,
  GX_SHAPE_TYPE = 8,
  GX_RASTER_TYPE = 9,
  GX_XML_TYPE = 10,
  GX_INT64_TYPE = 11,
  GX_UUID_TYPE = 12,
  GX_CLOB_TYPE = 13,
  GX_NSTRING_TYPE = 14,
  GX_NCLOB_TYPE = 15,
  GX_TIMESTAMP_TZ = 16, /* not for new columns in PostgreSQL (GXE_INVALID_COLUMN_TYPE) */
  GX_POINT_TYPE = 20,   /* this and the next: shape columns of tables that are created with one */
  GX_CURVE_TYPE = 21,
  GX_LINESTRING_TYPE = 22,
  GX_SURFACE_TYPE = 23,
  GX_POLYGON_TYPE = 24,
  GX_GEOMETRYCOLLECTION_TYPE = 25,
  GX_MULTISURFACE_TYPE = 26,
  GX_MULTICURVE_TYPE = 27,
  GX_MULTIPOINT_TYPE = 28,
  GX_MULTILINESTRING_TYPE = 29,
  GX_MULTIPOLYGON_TYPE = 30,
  GX_GEOMETRY_TYPE = 31
};

/* Who maintains a column as the row id of its table. */
enum {
  GX_ROWID_ENGINE = 1,
  GX_ROWID_USER = 2,
  GX_ROWID_NONE = 3,
  GX_ROWID_ENGINE_64 = 4,
  GX_ROWID_USER_64 = 5,
  GX_ROWID_GLOBAL = 6 /* no row id, but a UUID that no other row has anywhere; in files only */
};

/* Sizes of date columns that hold only a date or only a time. */
enum { GX_SIZE_DATE_ONLY = -2, GX_SIZE_TIME_ONLY = -4 };

/* A table is made with these, and describes its columns so. */
typedef struct GX_COLUMN_DEF {
  WChar column_name[130];
  int32_t kob_type;
  int32_t size; /* texts: units without terminator, 0 for 65,535, for which whoever reads them by
                   GX_stream_get_string needs room; numbers: digits in all, 0 for the usual; dates:
                   0 or one of the sizes above; all others: 0 */
  int16_t decimal_digits; /* of the digits, those behind the point */
  int32_t nulls_allowed;
  int16_t row_id_type;
} GX_COLUMN_DEF;
GX_RECORD_SIZE(GX_COLUMN_DEF, 280);
GX_FIELD_AT(GX_COLUMN_DEF, row_id_type, 276);

/* A column in UTF-8, as functions without W take it. */
typedef struct GX_COLUMN_DEF_A {
  char column_name[130];
  int32_t kob_type;
  int32_t size;
  int16_t decimal_digits;
  int32_t nulls_allowed;
  int16_t row_id_type;
} GX_COLUMN_DEF_A;

typedef struct GX_COLUMN_METADATA {
  char tag[4];
  WChar column_name[130];
  int32_t kob_type;
  int32_t gx_spatial_type; /* of the DBMS; 0 while it is not known */
  double grid_sizes[3];
  int32_t nulls_allowed, is_read_only, is_fixed_precision;
  int32_t precision, decimal_digits;
  int32_t is_virtual_column, auto_incrementing, unique;
  WChar* default_value; /* owned, or null */
  int32_t shape_types;
  int32_t original_kob_type; /* before a conversion, or 0 */
} GX_COLUMN_METADATA;
GX_RECORD_SIZE(GX_COLUMN_METADATA, 344);
GX_FIELD_AT(GX_COLUMN_METADATA, default_value, 328);

typedef struct GX_INDEX_DEF {
  int16_t num_columns;
  WChar** column_names; /* of 129 units each, in one block */
  WChar index_name[304];
  int32_t unique;
  int32_t* ascending; /* one per column */
} GX_INDEX_DEF;

/* An index in UTF-8. */
typedef struct GX_INDEX_DEF_A {
  int16_t num_columns;
  char** column_names; /* in one block */
  char index_name[304];
  int32_t unique;
  int32_t* ascending;
} GX_INDEX_DEF_A;

/* An index that is to be created. */
typedef struct GX_INDEXINFO {
  char tag[4]; /* "IxI" */
  WChar index_name[303];
  int32_t unique;
  int16_t num_columns;
  WChar** column_names; /* of 129 units each, in one block */
  int32_t* ascending;
  WChar* filter_expr; /* only rows that satisfy it are indexed; or null */
  int32_t index_flags;
} GX_INDEXINFO;

/* An index that texts are searched with. */
typedef struct GX_FULLTEXTINDEXINFO {
  char tag[4]; /* "FtI" */
  WChar index_name[304];
  int16_t num_columns;
  WChar** column_names; /* each allocated by itself */
  WChar catalog_name[130];
  int32_t index_type; /* 1 in a new record */
  int32_t sync_on_commit;
} GX_FULLTEXTINDEXINFO;

/* A column as it is registered. */
typedef struct GX_COLUMNINFO {
  char tag[4];
  WChar database[129];
  WChar owner[129];
  WChar table_name[160];
  WChar column_name[130];
  int32_t kob_type, size, decimal_digits;
  int64_t flags;
  int32_t object_id;
  WChar description[65];
} GX_COLUMNINFO;
GX_RECORD_SIZE(GX_COLUMNINFO, 1256);
GX_FIELD_AT(GX_COLUMNINFO, flags, 1112);

/* Dates without a time of day, and times without a date. The questions answer 1 or 0, no status. */
GX_API int32_t GX_column_def_set_date_only(GX_COLUMN_DEF* column_def, int32_t is_date_only);
GX_API int32_t GX_column_def_set_time_only(GX_COLUMN_DEF* column_def, int32_t is_time_only);
GX_API int32_t GX_column_def_is_date_only(const GX_COLUMN_DEF* column_def);
GX_API int32_t GX_column_def_is_time_only(const GX_COLUMN_DEF* column_def);

/* Records that came in a list are given back with the list, never one by one. */
GX_API int32_t GX_columninfo_create(GX_COLUMNINFO** column);
GX_API int32_t GX_columninfo_duplicate(const GX_COLUMNINFO* src_columninfo,
                                       GX_COLUMNINFO* tgt_columninfo);
GX_API void GX_columninfo_free(GX_COLUMNINFO* column);

/* Room for 129 units, 420 and 65. */
GX_API int32_t GX_columninfo_get_nameW(const GX_COLUMNINFO* column, WChar* name);
GX_API int32_t GX_columninfo_get_name(const GX_COLUMNINFO* column, char* name);
GX_API int32_t GX_columninfo_get_table_nameW(const GX_COLUMNINFO* column, WChar* table_name);
GX_API int32_t GX_columninfo_get_table_name(const GX_COLUMNINFO* column, char* table_name);
GX_API int32_t GX_columninfo_get_descriptionW(const GX_COLUMNINFO* column, WChar* description);
GX_API int32_t GX_columninfo_get_description(const GX_COLUMNINFO* column, char* description);

GX_API int32_t GX_columninfo_get_type(const GX_COLUMNINFO* column, int32_t* type);
GX_API int32_t GX_columninfo_get_size(const GX_COLUMNINFO* column, int32_t* size);
GX_API int32_t GX_columninfo_get_decimal_digits(const GX_COLUMNINFO* column,
                                                int32_t* decimal_digits);
GX_API int32_t GX_columninfo_get_object_id(const GX_COLUMNINFO* column, int32_t* object_id);
/* GX_ROWID_ENGINE, GX_ROWID_USER or GX_ROWID_NONE. */
GX_API int32_t GX_columninfo_get_rowid_type(const GX_COLUMNINFO* column, int32_t* rowid_type);
GX_API int32_t GX_columninfo_get_mvlflag(const GX_COLUMNINFO* column, uint8_t* mvlflag);

/* Not 0 for yes; 0 also for what is no record. */
GX_API int32_t GX_columninfo_allows_nulls(const GX_COLUMNINFO* column);
GX_API int32_t GX_columninfo_is_date_only(const GX_COLUMNINFO* column);
GX_API int32_t GX_columninfo_is_time_only(const GX_COLUMNINFO* column);
GX_API int32_t GX_columninfo_has_mvlflag(const GX_COLUMNINFO* column);

GX_API int32_t GX_columninfo_set_type(GX_COLUMNINFO* column, int32_t type);
GX_API int32_t GX_columninfo_set_size(GX_COLUMNINFO* column, int32_t size);
GX_API int32_t GX_columninfo_set_decimal_digits(GX_COLUMNINFO* column, int32_t decimal_digits);
GX_API int32_t GX_columninfo_set_descriptionW(GX_COLUMNINFO* column, const WChar* description);
GX_API int32_t GX_columninfo_set_description(GX_COLUMNINFO* column, const char* description);
GX_API int32_t GX_columninfo_set_allows_nulls(GX_COLUMNINFO* column, int32_t allows_nulls);
GX_API int32_t GX_columninfo_set_date_only(GX_COLUMNINFO* column, int32_t date_only);
GX_API int32_t GX_columninfo_set_time_only(GX_COLUMNINFO* column, int32_t time_only);
GX_API int32_t GX_columninfo_set_mvlflag(GX_COLUMNINFO* column, uint8_t mvlflag);

/*
 * Descriptions of columns that are to be made or changed. What depends on the type (shape types,
 * dates without a time of day) is set after it.
 */
GX_API int32_t GX_column_metadata_create(GX_COLUMN_METADATA** column_md);
/* The copy keeps its own original type. */
GX_API int32_t GX_column_metadata_duplicate(const GX_COLUMN_METADATA* src_column_md,
                                            GX_COLUMN_METADATA* tgt_column_md);
GX_API void GX_column_metadata_free(GX_COLUMN_METADATA* column_md);

/* Room for 129 units. */
GX_API int32_t GX_column_metadata_get_nameW(const GX_COLUMN_METADATA* column, WChar* column_name);
GX_API int32_t GX_column_metadata_get_name(const GX_COLUMN_METADATA* column, char* column_name);
GX_API int32_t GX_column_metadata_get_type(const GX_COLUMN_METADATA* column_md, int32_t* gx_type);
GX_API int32_t GX_column_metadata_get_original_type(const GX_COLUMN_METADATA* column_md,
                                                    int32_t* original_kob_type);
GX_API int32_t GX_column_metadata_get_spatial_type(const GX_COLUMN_METADATA* column_md,
                                                   int32_t* spatial_type);
GX_API int32_t GX_column_metadata_get_shape_types(const GX_COLUMN_METADATA* column_md,
                                                  int32_t* shape_types);
GX_API int32_t GX_column_metadata_get_precision(const GX_COLUMN_METADATA* column_md,
                                                int32_t* is_fixed_precision, int32_t* precision,
                                                int32_t* decimal_digits);
GX_API int32_t GX_column_metadata_get_size(const GX_COLUMN_METADATA* column_md,
                                           int32_t* is_fixed_precision, int32_t* byte_size,
                                           int32_t* precision, int32_t* decimal_digits);
GX_API int32_t GX_column_metadata_get_auto_increment(const GX_COLUMN_METADATA* column_md,
                                                     int32_t* is_auto_increment);
GX_API int32_t GX_column_metadata_get_ora12c_identity(const GX_COLUMN_METADATA* column_md,
                                                      int32_t* is_ora12c_identity);
/* Three sizes, which are 0 where the DBMS has no grids. */
GX_API int32_t GX_column_metadata_get_grid_size(const GX_COLUMN_METADATA* column_md,
                                                double* grid_size);
/* A new text when there is a default: '' for an empty one, an expression if it is virtual. */
GX_API int32_t GX_column_metadata_get_default_valueW(const GX_COLUMN_METADATA* col_md,
                                                     int32_t* has_default, int32_t* is_virtual,
                                                     WChar** default_value);
GX_API int32_t GX_column_metadata_get_default_value(const GX_COLUMN_METADATA* col_md,
                                                    int32_t* has_default, int32_t* is_virtual,
                                                    char** default_value);
GX_API void GX_column_metadata_free_default_valueW(WChar* def_val);
GX_API void GX_column_metadata_free_default_value(char* def_val);

/* Not 0 for yes; 0 also for what is no record. The last four give its status instead. */
GX_API int32_t GX_column_metadata_get_allows_nulls(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_get_uniqueness(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_is_read_only(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_supports_grid_index(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_is_3D(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_is_measured(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_is_date_only(const GX_COLUMN_METADATA* column_md);
GX_API int32_t GX_column_metadata_is_time_only(const GX_COLUMN_METADATA* column_md);

GX_API int32_t GX_column_metadata_set_nameW(GX_COLUMN_METADATA* column_md,
                                            const WChar* column_name);
GX_API int32_t GX_column_metadata_set_name(GX_COLUMN_METADATA* column_md, const char* column_name);
GX_API int32_t GX_column_metadata_set_type(GX_COLUMN_METADATA* column_md, int32_t gx_type);
GX_API int32_t GX_column_metadata_set_spatial_type(GX_COLUMN_METADATA* column_md,
                                                   int32_t spatial_type);
/* GX_POINT_TYPE_MASK and its like, with GX_3D_MASK and GX_MEASURE_MASK where they hold. */
GX_API int32_t GX_column_metadata_set_shape_types(GX_COLUMN_METADATA* column_md,
                                                  int32_t shape_types);
GX_API int32_t GX_column_metadata_set_3D(GX_COLUMN_METADATA* column_md, int32_t is_3D);
GX_API int32_t GX_column_metadata_set_measured(GX_COLUMN_METADATA* column_md, int32_t is_measured);
GX_API int32_t GX_column_metadata_set_date_only(GX_COLUMN_METADATA* column_md,
                                                int32_t is_date_only);
GX_API int32_t GX_column_metadata_set_time_only(GX_COLUMN_METADATA* column_md,
                                                int32_t is_time_only);
GX_API int32_t GX_column_metadata_set_allows_nulls(GX_COLUMN_METADATA* column_md,
                                                   int32_t allows_nulls);
GX_API int32_t GX_column_metadata_set_uniqueness(GX_COLUMN_METADATA* column_md, int32_t unique);
/* Such a column is read-only, too. */
GX_API int32_t GX_column_metadata_set_auto_increment(GX_COLUMN_METADATA* column_md,
                                                     int32_t is_auto_increment);
GX_API int32_t GX_column_metadata_set_precision(GX_COLUMN_METADATA* column_md,
                                                int32_t is_fixed_precision, int32_t precision,
                                                int32_t decimal_digits);
GX_API int32_t GX_column_metadata_set_size(GX_COLUMN_METADATA* column_md,
                                           int32_t is_fixed_precision, int32_t byte_size,
                                           int32_t precision, int32_t decimal_digits);
GX_API int32_t GX_column_metadata_set_grid_size(GX_COLUMN_METADATA* column_md,
                                                const double* grid_size);
GX_API int32_t GX_column_metadata_set_default_valueW(GX_COLUMN_METADATA* col_md, int32_t is_virtual,
                                                     const WChar* default_val);
GX_API int32_t GX_column_metadata_set_default_value(GX_COLUMN_METADATA* col_md, int32_t is_virtual,
                                                    const char* default_val);

#endif
