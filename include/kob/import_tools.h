/*
 * For programs that move tables into databases and out of them: names of columns, flags of shapes,
 * storage parameters. Texts are in UTF-8 where nothing else is said.
 */
#ifndef KOB_IMPORT_TOOLS_H
#define KOB_IMPORT_TOOLS_H

#include "kob/column.h"
#include "kob/types.h"

/*
 * A name that SQL takes, into a buffer of 64 characters: "#" and "-" become "_", and a keyword gets
 * the prefix. Without one (null or empty) a keyword stays as it is, with GXE_SQL_KEYWORD.
 * GXE_INVALID_PARAMETER for what 64 characters don't hold.
 */
GX_API int32_t GXS_ColName_Generate(char* col_name, const char* name, const char* prefix);
/* 1 or 0, in any case of the letters. */
GX_API int32_t GXS_is_sql_keyword(const char* name);

/* An array of empty buffers for names of up to so many characters, for one free(). It replaces the
 * array that the pointer holds, which is null at first. */
GX_API int32_t GXS_alloc_colnames(int16_t count, int16_t name_length, char*** col_names);

/* The place of a column, from 0 on, in any case of the letters; -1 when there is none. */
GX_API int16_t GXS_get_coldefs_id(const char* column, int16_t num_columns,
                                  const GX_COLUMN_DEF_A* column_defs);
/* The first column of shapes, into a buffer of 130 characters; -1 when there is none. */
GX_API int32_t GXS_get_spatial_column(char* column, int16_t num_columns,
                                      const GX_COLUMN_DEF_A* column_defs);
/* The columns as GX_table_make_qualified_name has them, each into a buffer of 420 characters. */
GX_API int32_t GXS_make_qualified_colnames(GX_CONNECTION* handle, const char* database,
                                           const char* owner, const char* table,
                                           int16_t num_columns, const GX_COLUMN_DEF_A* column_defs,
                                           char** qualified_names);

/*
 * Letters of shape types to the flags of a layer; 0 when one of them is unknown: n nil, p points, s
 * simple lines, l lines, a areas, 3 with z, M with measures, + of several parts, A annotation, c
 * CAD. B, W, Q and S are the bits 24 to 27.
 */
GX_API uint32_t GXS_decode_entity_mask(const char* letters);
/* The type of a column for such shapes, from GX_POINT_TYPE to GX_GEOMETRY_TYPE. */
GX_API void GXS_eflags_to_geo_type(int32_t eflags, int32_t* geo_type);

/*
 * A storage parameter of a keyword, or an empty text; buffers have room for 8,002 units. With
 * `print` everything that was found goes to standard error, as a DIZOVA file has it.
 */
GX_API int32_t GXS_dizova_get_by_keyword_parameter(GX_CONNECTION* handle, const WChar* keyword,
                                                   const WChar* parameter, WChar* value,
                                                   int32_t print);
/*
 * How the keyword stores shapes, and 0 when that is a type of the DBMS's own, else 1. An empty
 * keyword becomes "DEFAULTS", in the caller's buffer.
 */
GX_API int32_t GXS_dizova_get_geometry_storage_info(GX_CONNECTION* handle, WChar* keyword,
                                                    WChar* storage, int32_t* is_kob_type);

/* The state at which a named version is. */
GX_API int32_t GXS_version_get_state_id(GX_CONNECTION* handle, const WChar* version,
                                        int64_t* state_id);

#endif
