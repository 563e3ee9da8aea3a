// The file of an error log. Programs own a GXS_ERRLOG, open it here, and write lines with
// GXS_print_koberr (base/system/error_log.h).
//
//   byte order mark, in a new file     every opening writes a header
//   File:       /home/kob/etc/kob_setup.log
//   Mode:       Verbose, DB_TRACE_ERROR
//   GMT Time:   2026-12-19T08:23:30+00.00
//   Local Time: 2026-12-19T09:23:30+01:00
//   --------------------------------------------------------------------
#ifndef KOB_CLIENT_TRACE_ERROR_LOG_FILE_H_
#define KOB_CLIENT_TRACE_ERROR_LOG_FILE_H_

#include "base/system/error_log.h"

// Where the log lies:
//   with a home     HOME/etc/NAME
//   else            where KOBSVRLOGLOC says, under its name or the given one
//   else            only kob_setup.log and kob_repair.log, in the temporary folder: a new file, or
//                   one of one's own, but no link
// KOBLOG_FILEFMT (log_name.h) counts but for the first. `mode` is that of fopen. KOBVERBOSE and the
// letters of KOBSVRLOGMODE say what the log takes: V verbose lines; I, E, A the levels of database
// traces; g times in UTC.
//
// 0 also when there is nowhere to write: the file is null then. GXE_FILE_IO when it can't be
// opened.
GX_API int32_t GXS_errlog_open_io(GXS_ERRLOG* log, const char* home, const char* name,
                                  const char* mode);
GX_API int32_t GXS_errlog_close(GXS_ERRLOG* log);
// Switches what stands before each line.
GX_API void GXS_enable_koberr_timestamp(GXS_ERRLOG* log);
GX_API void GXS_disable_koberr_timestamp(GXS_ERRLOG* log);

#endif  // KOB_CLIENT_TRACE_ERROR_LOG_FILE_H_
