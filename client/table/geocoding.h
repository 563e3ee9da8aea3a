// Rules of geocoding for the library's own use.
#ifndef KOB_CLIENT_TABLE_GEOCODING_H_
#define KOB_CLIENT_TABLE_GEOCODING_H_

#include "kob/types.h"

// As fwrite: gives the number of bytes that it wrote.
typedef int32_t (*GXS_RULE_WRITER)(const void* bytes, int32_t size, int32_t count, void* context);

// The qualified name of the table of rules, in 1024 units.
GX_API int32_t GXS_connection_get_gcdrule_table_name(GX_CONNECTION* connection, WChar* table_name);
// Writes the rule that a file name means. GXE_GEOCODING_RULE_NOT_FOUND without one.
GX_API int32_t GXS_connection_export_gcdrule_file_proc(GX_CONNECTION* connection,
                                                       const WChar* file_name,
                                                       GXS_RULE_WRITER writer, void* context);

#endif  // KOB_CLIENT_TABLE_GEOCODING_H_
