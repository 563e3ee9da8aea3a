/*
 * Settings of a stream for servers that do something otherwise because of them. They stay until the
 * stream is closed with a reset. A SQLite store takes them and needs none.
 */
#ifndef KOB_STREAM_SERVER_H
#define KOB_STREAM_SERVER_H

#include "kob/stream.h"

/* The type of the DBMS's cursor, 1 to 3. */
GX_API int32_t GX_stream_set_cursor_type(GX_STREAM* stream, int32_t cursor_type);

/* These two before a definition: whether rows describe tables that are being changed, and whether
 * deletes are those of a synchronisation. */
GX_API int32_t GX_stream_set_schema_edit_mode(GX_STREAM* stream, int32_t schema_edit_enabled);
GX_API int32_t GX_stream_set_sync_deletes(GX_STREAM* stream, int32_t has_deletes);

#endif
