/*
 * Files outside the store: rows go into them and come back by the usual calls of streams.
 *
 * An export file holds one table with its shapes, for any store of any database to take in again.
 * Its dates have whole seconds: fractions are lost, and a day or a time alone comes back as a full
 * date. Columns of GX_TIMESTAMP_TZ and of rasters are refused (GXE_INVALID_COLUMN_TYPE).
 * Parquet files are read by everybody; they need the Parquet plug-in (see the README).
 *
 *   GX_fileinfo_create(&file);
 *   GX_fileinfo_set_name(file, "roads.kbx");
 *   GX_fileinfo_set_type(file, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT, "");
 *   GX_fileinfo_set_layerinfo(file, layer);             what the shapes of the file are
 *   GX_file_create(file, 3, columns);
 *   GX_stream_insert_into_file(stream, file, 3, names);  then set or bind values, and execute
 *   GX_stream_close(stream, 1);
 *   status = GX_file_close(file);                       only now everything is on the disk
 *
 * To read: name and type as above, GX_file_open, GX_stream_query_from_file, execute, fetch until
 * GXE_STREAM_FINISHED, GX_file_close. Record and file stay, for one thread at a time, as long as a
 * stream is defined on them. To make a table of the rows take the columns of GX_file_describe but
 * for the shapes; these come with GX_layer_create and what GX_fileinfo_get_layerinfo gives.
 * What is no file, as a pipe, is refused (GXE_FAILED); an export file "-" is standard input.
 * A new file gets its name when it is closed, and lies in a folder NAME_work until then. What a
 * killed process left there goes with the next file of that name. To close a Parquet file takes two
 * to three times the size of its rows as memory.
 *
 * What the columns of a Parquet file are:
 *
 *   in the file                            here
 *   BOOLEAN, integers of 8 and 16 bits     GX_INT16_TYPE, unsigned ones of 16 bits GX_INT32_TYPE
 *   integers of 32 bits                    GX_INT32_TYPE, unsigned ones GX_INT64_TYPE
 *   integers of 64 bits, whole decimals    GX_INT64_TYPE (1)
 *   FLOAT; DOUBLE, other decimals          GX_FLOAT32_TYPE; GX_FLOAT64_TYPE (1)
 *   DATE; TIMESTAMP                        GX_DATE_TYPE of GX_SIZE_DATE_ONLY; with microseconds (2)
 *   TIMESTAMP in UTC                       GX_TIMESTAMP_TZ
 *   UUID, bytes                            GX_UUID_TYPE, GX_BLOB_TYPE
 *   texts                                  GX_NSTRING_TYPE; GX_NCLOB_TYPE above 4,000 bytes
 *   lists, maps and structs                the same, as JSON
 *   GeoParquet, GEOMETRY, GEOGRAPHY        GX_SHAPE_TYPE
 *
 *   (1) The same texts when a value of the file has more digits than the type.
 *   (2) Also columns of GX_SIZE_TIME_ONLY are written so: as moments of 1899-12-30.
 */
#ifndef KOB_FILE_H
#define KOB_FILE_H

#include "kob/column.h"
#include "kob/layer.h"
#include "kob/stream.h"
#include "kob/types.h"

enum {
  GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT = 1,
  GX_FILEINFO_OBJECT_TYPE_QUILLFORM = 2, /* this and the next can't be read or written */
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
  void* extfile_handle;       /* while a file is open, or null */
  int32_t num_key_values;
  GX_FILE_KEY_VALUE* key_values; /* owned */
} GX_FILEINFO;
GX_RECORD_SIZE(GX_FILEINFO, 3184);

/* Free ignores null, and closes the file. Duplicate copies onto a live record, which never has the
 * open file. */
GX_API int32_t GX_fileinfo_create(GX_FILEINFO** fileinfo);
GX_API int32_t GX_fileinfo_duplicate(const GX_FILEINFO* src_fileinfo, GX_FILEINFO* tgt_fileinfo);
GX_API void GX_fileinfo_free(GX_FILEINFO* fileinfo);

/* What the shapes of the file are. For Parquet it names one kind of them: points, lines or areas.
 */
GX_API int32_t GX_fileinfo_get_layerinfo(const GX_FILEINFO* fileinfo, GX_LAYERINFO* layerInfo);
GX_API int32_t GX_fileinfo_set_layerinfo(GX_FILEINFO* fileinfo, const GX_LAYERINFO* layerInfo);

/* Buffers: names 512, feature classes 128. The feature class of an export file is the letters of
 * its shapes, such as "pa3", or empty: then the layer tells. The type can be set once, and is told
 * as it was set, also for Parquet. */
GX_API int32_t GX_fileinfo_get_nameW(const GX_FILEINFO* fileinfo, WChar* name);
GX_API int32_t GX_fileinfo_set_nameW(GX_FILEINFO* fileinfo, const WChar* name);
GX_API int32_t GX_fileinfo_get_typeW(const GX_FILEINFO* fileinfo, int32_t* file_type,
                                     WChar* feat_class);
GX_API int32_t GX_fileinfo_set_typeW(GX_FILEINFO* fileinfo, int32_t file_type,
                                     const WChar* feat_class);
GX_API int32_t GX_fileinfo_get_name(const GX_FILEINFO* fileinfo, char* name);
GX_API int32_t GX_fileinfo_set_name(GX_FILEINFO* fileinfo, const char* name);
GX_API int32_t GX_fileinfo_get_type(const GX_FILEINFO* fileinfo, int32_t* file_type,
                                    char* feat_class);
GX_API int32_t GX_fileinfo_set_type(GX_FILEINFO* fileinfo, int32_t file_type,
                                    const char* feat_class);

/* Free texts about the file, in the order in which they were added. Keys need not differ: the first
 * one is found. Each text that is handed out, and the list, is the caller's, for free(). */
GX_API int32_t GX_fileinfo_add_metadata_pair(GX_FILEINFO* fileinfo, const WChar* key,
                                             const WChar* value);
GX_API int32_t GX_fileinfo_get_metadata_list(const GX_FILEINFO* fileinfo, WChar*** keys,
                                             int32_t* num_keys);
GX_API int32_t GX_fileinfo_get_metadata_value(const GX_FILEINFO* fileinfo, const WChar* key,
                                              WChar** value);

/*
 * The file itself. Create refuses to write over one that is there. With 0 columns it takes those of
 * the record. Close tells whether everything has reached the disk. Exist gives 1 or 0; the status
 * says the same as GXE_EXTERNAL_FILE_EXISTS or _NOT_FOUND, or why nobody can know. The name "-" of
 * an export file stands for standard input and output.
 */
GX_API int32_t GX_file_createW(GX_FILEINFO* fileinfo, int16_t num_columns,
                               const GX_COLUMN_DEF* column_defs);
GX_API int32_t GX_file_create(GX_FILEINFO* fileinfo, int16_t num_columns,
                              const GX_COLUMN_DEF_A* column_defs);
GX_API int32_t GX_file_open(GX_FILEINFO* fileinfo);
GX_API int32_t GX_file_close(GX_FILEINFO* fileinfo);
GX_API int32_t GX_file_exist(const GX_FILEINFO* fileinfo, int32_t* status);
GX_API int32_t GX_file_describeW(const GX_FILEINFO* fileinfo, int16_t* num_columns,
                                 GX_COLUMN_DEF** column_defs);
GX_API void GX_file_free_descriptionsW(GX_COLUMN_DEF* column_defs);
GX_API int32_t GX_file_describe(const GX_FILEINFO* fileinfo, int16_t* num_columns,
                                GX_COLUMN_DEF_A** column_defs);
GX_API void GX_file_free_descriptions(GX_COLUMN_DEF_A* column_defs);
/* The number of rows of a Parquet file, and the bytes of its columns before they were compressed. A
 * text that many rows have counts once there, but in a store each row has its own: 1 KB can become
 * gigabytes. So who takes files from strangers first reads the rows by a stream, and counts. */
GX_API int32_t GX_file_get_row_count(const GX_FILEINFO* fileinfo, int64_t* row_count);
GX_API int32_t GX_file_get_data_size(const GX_FILEINFO* fileinfo, int64_t* uncompressed_size);

/*
 * Defines a stream, of any connection, on an open file. Columns that an insert leaves out are null.
 * A row with a null in a column whose nulls_allowed is 0 is refused: GXE_INVALID_COLUMN_VALUE.
 * A row that is refused leaves nothing in the file, and the next ones can follow; after a failure
 * of the disk none can, and GX_file_close fails.
 *
 * Export files have no images, branches or history: a column of images has to be left out, or it is
 * refused (GXE_INVALID_COLUMN_TYPE). Images travel by reading their tiles and inserting them again.
 *
 * Parquet files have no annotation and no CAD data. For a layer that is marked to have them
 * GX_file_create gives GXE_SQL_STORAGE_NO_ANNO_CAD: who can do without takes the marks away, by
 * GX_layerinfo_set_anno and GX_layerinfo_set_cad. Export files have both.
 *
 * An export file doesn't tell how many rows it has. One that has lost its end on the way fails with
 * the row in which it breaks off, but where that is between two rows it reads as a whole one:
 * compare its size, or the number of rows, with what was written.
 *
 * In an export file texts of GX_NSTRING_TYPE lose the blanks at their end, and an empty one comes
 * back as null, or as a blank where null is not allowed.
 *
 * A value of a Parquet file that can't be had gives GXE_INVALID_COLUMN_VALUE, when it is asked for
 * or, if it is bound, with the fetch. The rest of the row is there all the same, and the next ones
 * follow. Such are texts with a NUL character, and infinity in place of a date. Lines and areas
 * that break a rule come as GX_shape_repair mends them. Shapes have the heights and measures of the
 * file, also where it tells something else of them in its list of types.
 */
GX_API int32_t GX_stream_insert_into_fileW(GX_STREAM* stream, GX_FILEINFO* fileinfo,
                                           int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_insert_into_file(GX_STREAM* stream, GX_FILEINFO* fileinfo,
                                          int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_query_from_fileW(GX_STREAM* stream, GX_FILEINFO* fileinfo,
                                          int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_query_from_file(GX_STREAM* stream, GX_FILEINFO* fileinfo,
                                         int16_t num_attributes, const char* const* columns);

/*
 * Makes a SQLite store out of a Parquet file: one table, registered, with its layer and its spatial
 * index. The record names a file that is not open, and has a metadata pair "USE_IN_MEMORY_CACHE",
 * without which GXE_OBJECT_NOT_FOUND comes back:
 *
 *   "false"  the store is a file, at exactly this path, where none may be. While it is made it lies
 *            in a folder PATH_work, which must be free, too: GXE_EXTERNAL_FILE_EXISTS. After a
 *            failure there is neither. What a killed process leaves there is cleared by the next
 *            copy.
 *   "true"   the store lies in memory, for the next connection of this process that opens
 *            "kob:sqlite:file:/NAME?vfs=memdb", and goes when all who have opened it are gone. The
 *            name is that of the path, with ".mapvault" behind it if it has not got that.
 *
 * Columns get names that SQL takes. Those of texts are as long as the longest text of the file;
 * GX_table_alter_column makes room for longer ones. Rows whose ids the file doesn't tell get a
 * column "ObjectID". A layer has shapes of one kind. Where the file tells none, or several, it is
 * the kind of the first shape that is not empty. Whether the layer has heights and measures that
 * shape always tells. Rows with shapes of another kind, or that differ in having heights or
 * measures, are left out. Of several columns of shapes this holds for the one that the file names
 * as its first. Each of the others has a layer for all kinds, and is null where it differs from its
 * first shape in having heights or measures; shapes in another coordinate system than the first are
 * copied as well-known binary.
 *
 * Values that can't be had are null, as are days beyond the year 9999. Standard error gets their
 * number and what is wrong with the first, the number of shapes that are left out, and the reason
 * when the copy fails.
 */
GX_API int32_t GX_fileinfo_copy_to_mmvl(GX_FILEINFO* fileinfo, const WChar* destination_path,
                                        const WChar* table_name);

#endif
