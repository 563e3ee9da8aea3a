/*
 * Archives. The rows that a table had are kept in a history table, or with the table itself when
 * there is none, with the dates from which and to which each was there.
 *
 * In SQLite and PostgreSQL the history is a table of its own. Beside the columns of the other it
 * has two dates and a row id for its entries. With the name of the history theirs are needed, too,
 * which no column of the archived table may have:
 *
 *   GX_archiveinfo_set_archiving_table(archive, "parcels");
 *   GX_archiveinfo_set_history_table(archive, "parcels_past");
 *   GX_archiveinfo_set_date_columns(archive, "since", "until");
 *   GX_archiveinfo_set_rowid_column(archive, "entry");
 *   GX_archive_create(store, archive);
 *
 * Edits by any SQL count. All changes of a transaction have one moment: that of the first,
 * in PostgreSQL that of the commit. To read the table as it was at a moment, an OLE date in UTC,
 * windows of the map included, set the stream to it before the query is defined:
 *
 *   GX_stream_set_branch_moment(stream, 0, moment, 0, 0);
 *
 * Tables without an archive are then read as they are now, but in PostgreSQL none that SQL has put
 * in the place of an archived one (GXE_TABLE_NOT_REGISTERED, with the reason). The others can't be
 * changed by this stream (GXE_INVALID_STREAM_OPERATION). New columns come into the history, too,
 * and those that go stay there: the table can have them again, but no others with their names. With
 * versions (state.h) it is the history of DEFAULT. The history can't be deleted, emptied or
 * renamed, nor the table's registration deleted (GXE_NOT_ON_ARCHIVING_TABLE). But entries that
 * ended long ago can be deleted from it by SQL. Those without an end ('9999-12-31') are the rows of
 * today: without them the table has none at any moment, until they change.
 *
 * In SQLite clients see moments in whole milliseconds. So of several values that a row has had
 * within one only the last is found there once its history is moved to another store.
 *
 * What is being committed now may be missing in one table and there in the next. Who reads several
 * of them as of one moment takes that of GX_archive_differences_init().
 */
#ifndef KOB_ARCHIVE_H
#define KOB_ARCHIVE_H

#include "kob/branch.h"
#include "kob/date.h"
#include "kob/stream.h"

/* Free ignores what is no live record. Buffers: tables 420, columns 129. */
GX_API int32_t GX_archiveinfo_create(GX_ARCHIVEINFO** archive);
GX_API void GX_archiveinfo_free(GX_ARCHIVEINFO* archive);
GX_API int32_t GX_archiveinfo_get_archiving_tableW(const GX_ARCHIVEINFO* archive,
                                                   WChar* archiving_table);
GX_API int32_t GX_archiveinfo_get_archiving_table(const GX_ARCHIVEINFO* archive,
                                                  char* archiving_table);
GX_API int32_t GX_archiveinfo_set_archiving_tableW(GX_ARCHIVEINFO* archive,
                                                   const WChar* archiving_table);
GX_API int32_t GX_archiveinfo_set_archiving_table(GX_ARCHIVEINFO* archive,
                                                  const char* archiving_table);
GX_API int32_t GX_archiveinfo_get_history_tableW(const GX_ARCHIVEINFO* archive,
                                                 WChar* history_table);
GX_API int32_t GX_archiveinfo_get_history_table(const GX_ARCHIVEINFO* archive, char* history_table);
GX_API int32_t GX_archiveinfo_set_history_tableW(GX_ARCHIVEINFO* archive,
                                                 const WChar* history_table);
GX_API int32_t GX_archiveinfo_set_history_table(GX_ARCHIVEINFO* archive, const char* history_table);
GX_API int32_t GX_archiveinfo_get_date_columnsW(const GX_ARCHIVEINFO* archive,
                                                WChar* from_date_name, WChar* to_date_name);
GX_API int32_t GX_archiveinfo_get_date_columns(const GX_ARCHIVEINFO* archive, char* from_date_name,
                                               char* to_date_name);
GX_API int32_t GX_archiveinfo_set_date_columnsW(GX_ARCHIVEINFO* archive,
                                                const WChar* from_date_name,
                                                const WChar* to_date_name);
GX_API int32_t GX_archiveinfo_set_date_columns(GX_ARCHIVEINFO* archive, const char* from_date_name,
                                               const char* to_date_name);
GX_API int32_t GX_archiveinfo_get_rowid_columnW(const GX_ARCHIVEINFO* archive, WChar* rowid_column);
GX_API int32_t GX_archiveinfo_get_rowid_column(const GX_ARCHIVEINFO* archive, char* rowid_column);
GX_API int32_t GX_archiveinfo_set_rowid_columnW(GX_ARCHIVEINFO* archive, const WChar* rowid_column);
GX_API int32_t GX_archiveinfo_set_rowid_column(GX_ARCHIVEINFO* archive, const char* rowid_column);
/*
 * From when on the rows count that are there when the archive is made. In local time; UTC for an
 * archive without a history table of its own. 1970-01-01 00:00:01 stands for the earliest moment.
 * An archive with a history table begins now when no time is set; others need one
 * (GXE_INVALID_DATE). With a history table a time to come is now.
 */
GX_API int32_t GX_archiveinfo_get_start_time(const GX_ARCHIVEINFO* archive, GX_TM* start_time);
GX_API int32_t GX_archiveinfo_set_start_time(GX_ARCHIVEINFO* archive, const GX_TM* start_time);
GX_API int32_t GX_archiveinfo_get_undo_redo(const GX_ARCHIVEINFO* archive, int32_t* undo_redo);

/*
 * In SQLite and PostgreSQL a table with rasters gets no archive, and one with an archive no new
 * layers or rasters: its history would not have them.
 */
GX_API int32_t GX_archive_create(GX_CONNECTION* handle, const GX_ARCHIVEINFO* archive);
GX_API int32_t GX_archive_alter(GX_CONNECTION* handle, const GX_ARCHIVEINFO* archive);
GX_API int32_t GX_archive_deleteW(GX_CONNECTION* handle, const WChar* archiving_table,
                                  int32_t delete_archive);
GX_API int32_t GX_archive_delete(GX_CONNECTION* handle, const char* archiving_table,
                                 int32_t delete_archive);
GX_API int32_t GX_archive_get_info_by_archiving_tableW(GX_CONNECTION* handle,
                                                       const WChar* archiving_table,
                                                       GX_ARCHIVEINFO* archive);
GX_API int32_t GX_archive_get_info_by_archiving_table(GX_CONNECTION* handle,
                                                      const char* archiving_table,
                                                      GX_ARCHIVEINFO* archive);
GX_API int32_t GX_archive_get_info_by_history_tableW(GX_CONNECTION* handle,
                                                     const WChar* history_table,
                                                     GX_ARCHIVEINFO* archive);
GX_API int32_t GX_archive_get_info_by_history_table(GX_CONNECTION* handle,
                                                    const char* history_table,
                                                    GX_ARCHIVEINFO* archive);
/*
 * For GX_stream_query_archive_differences: the moment up to which all changes of these archived
 * tables can be asked for, an OLE date. Who keeps a copy asks for what lies between two such
 * moments, and misses nothing.
 */
GX_API int32_t GX_archive_differences_init(GX_CONNECTION* handle, int32_t num_tables,
                                           const WChar* const* tables, double* utc_time);
/* For edits that DEFAULT has: the time at which archives show them. They are there already. */
GX_API int32_t GX_state_archive_tables64(GX_CONNECTION* handle, int64_t low_state_id,
                                         int64_t high_state_id, GX_TM* archive_time);
GX_API int32_t GX_state_archive_tables(GX_CONNECTION* handle, int32_t low_state_id,
                                       int32_t high_state_id, GX_TM* archive_time);

/*
 * For streams that write into archives. Errors that were recorded come back one by one, with a UUID
 * of up to 39 units and a message of up to 4095, both with their terminator.
 */
GX_API int32_t GX_stream_archive_import_edit(GX_STREAM* stream);
GX_API int32_t GX_stream_archive_import_error(GX_STREAM* stream);
GX_API int32_t GX_stream_archive_error_next64W(GX_STREAM* stream, int64_t* oid, WChar* uuid,
                                               WChar* errmsg);
GX_API int32_t GX_stream_archive_error_nextW(GX_STREAM* stream, int32_t* oid, WChar* uuid,
                                             WChar* errmsg);
GX_API int32_t GX_stream_archive_error_next64(GX_STREAM* stream, int64_t* oid, char* uuid,
                                              char* errmsg);
GX_API int32_t GX_stream_archive_error_next(GX_STREAM* stream, int32_t* oid, char* uuid,
                                            char* errmsg);
/*
 * Julian days in UTC. What is set lies behind the last edit of any archived table, or the making of
 * an archive, and not in time to come. To bring a former history along, take the new archive's
 * entries out of its history table and write the former ones there.
 */
GX_API int32_t GX_stream_set_archive_time(GX_STREAM* stream, const WChar* table,
                                          double archive_time);
GX_API int32_t GX_stream_get_archive_time(GX_STREAM* stream, const WChar* table,
                                          double* archive_utc_time, GX_TM* archive_local_time);

#endif
