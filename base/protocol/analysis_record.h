// Requests that the server works on by itself. Only within a process, else GXE_RELEASE_UNSUPPORTED.
// What a reader allocated is the record's, also after a failure.
#ifndef KOB_BASE_PROTOCOL_ANALYSIS_RECORD_H_
#define KOB_BASE_PROTOCOL_ANALYSIS_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/analysis.h"

KOB_DECLARE_RECORD(aggregate_lod, GX_AGGREGATELODINFO);
KOB_DECLARE_RECORD(dbanalysis_info, GX_DBANALYSISINFO);
KOB_DECLARE_RECORD(dbcalculatefield_info, GX_DBCALCULATEFIELDINFO);
KOB_DECLARE_RECORD(dbspatialjoin_info, GX_DBSPATIALJOININFO);

#endif  // KOB_BASE_PROTOCOL_ANALYSIS_RECORD_H_
