// Connections for programs on the server's side of the product, which call the library by these
// names. Inside the library see handles.h and request.h.
#ifndef KOB_CLIENT_CONNECTION_SERVER_PROGRAMS_H_
#define KOB_CLIENT_CONNECTION_SERVER_PROGRAMS_H_

#include "base/protocol/channel.h"
#include "kob/analysis.h"
#include "kob/error.h"
#include "kob/release.h"

// GXE_SUCCESS for a live connection with a server; GXE_BAD_CONNECTION, GXE_NOT_WITHOUT_SERVER. The
// first also takes the lock, by the connection's policy, and GXS_concurrency_unlock gives it back.
GX_API int32_t GXS_connection_ok(GX_CONNECTION* connection);
GX_API int32_t GXS_connection_ok_nolock(GX_CONNECTION* connection);
GX_API int32_t GXS_concurrency_lock(GX_CONNECTION* connection);
GX_API int32_t GXS_concurrency_unlock(GX_CONNECTION* connection);

GX_API int32_t GXS_any_connections();  // always 0
GX_API int32_t GXS_connections_num();
// For the end of a process: no other thread may use a connection any more.
GX_API void GXS_connections_free_all();
GX_API int32_t GXS_connection_get_chanlsys(GX_CONNECTION* connection, CHANLSYS** channel);

// A connection whose server the program itself joins to the channel.
GX_API int32_t GXS_ssa_connection_create(GX_CONNECTION** connection, GX_ERROR* error,
                                         const GX_RELEASE* release, int32_t max_blob_size);

// 0 or -1.
GX_API int32_t GXS_executable_exist(const char* path);

// Has the server store the shapes of a layer, or the objects of a table, in another binary form: 1
// or 2.
GX_API int32_t GXS_convert_binary_layer(GX_CONNECTION* connection, const WChar* table,
                                        const WChar* column, int32_t kind);
GX_API int32_t GXS_convert_binary_table(GX_CONNECTION* connection, const WChar* table,
                                        int32_t kind);

// Where the values of a stream's column are bound.
typedef struct GXS_COLUMN_BIND {
  int32_t kind;
  void* value;
  void* indicator;
} GXS_COLUMN_BIND;
GX_API void GXS_init_column_bind_info(int32_t count, GXS_COLUMN_BIND* binds);

// Records of analysis requests: a new one, and its end with all that it owns.
GX_API int32_t GXS_initialize_dbanalysisinfo(GX_DBANALYSISINFO* info);
GX_API int32_t GXS_initialize_db_calcfieldinfo(GX_DBCALCULATEFIELDINFO* info);
GX_API int32_t GXS_initialize_db_spatialjoininfo(GX_DBSPATIALJOININFO* info);
GX_API void GXS_free_dbanalysisinfo_struct(GX_DBANALYSISINFO* info);
GX_API void GXS_free_db_calculatefieldinfo_struct(GX_DBCALCULATEFIELDINFO* info);
GX_API void GXS_free_db_spatialjoininfo_struct(GX_DBSPATIALJOININFO* info);

#endif  // KOB_CLIENT_CONNECTION_SERVER_PROGRAMS_H_
