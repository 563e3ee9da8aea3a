// The data-source list: the file "dsconnections.lst", which keeps whole connections under short
// names.
//
//   prod = INSTANCE="kob:sqlserver:db1";DATABASE="gis";USER="editor";PASSWORD="..."  -- comment
//
// An instance string names one as "DSID=prod". The file lies in the folder that DATASOURCEDIR
// names, else in "DatabaseSupport" or "DatabaseSupport/dsconnectionslst" of the product's home.
#ifndef KOB_BASE_SYSTEM_DATA_SOURCE_H_
#define KOB_BASE_SYSTEM_DATA_SOURCE_H_

#include <optional>

#include "base/system/text.h"

namespace kob {

struct DataSource {
  ~DataSource();  // wipes the secrets

  std::optional<Text> instance, server, database, user;
  std::optional<Text> password, api_key;  // unpacked
  std::optional<Text> provider, url, cluster_name, machines, authentication_mode;
};

// Finds and reads the entry that an instance string names. GXE_INVALID_PARAMETER when it names
// none, GXE_EXTERNAL_FILE_NOT_FOUND without the list (`path` then tells where it was looked for),
// GXE_INVALID_CONNECTION_PROPERTY for an entry that is missing, empty or badly written, the codes
// of GXS_getevaC when no home is known.
int32_t read_data_source(TextView instance_string, DataSource* source, std::string* path);

}  // namespace kob

// Server programs ask here for the administrator's database, data source and user. The data source
// has at most 255 bytes.
GX_API int32_t GXS_GetAdmnDatabase(void* reserved, const void* settings, const char* dbms,
                                   WChar* database);
GX_API int32_t GXS_GetAdmnDatasource(void* reserved, const void* settings, const char* dbms,
                                     char* data_source);
GX_API int32_t GXS_GetAdmnUser(void* reserved, const void* settings, const char* dbms, WChar* user);

#endif  // KOB_BASE_SYSTEM_DATA_SOURCE_H_
