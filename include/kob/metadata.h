/* Metadata entries, log files of row ids, locators. */
#ifndef KOB_METADATA_H
#define KOB_METADATA_H

#include "kob/registration.h"
#include "kob/types.h"

typedef struct GX_METADATAINFO {
  char tag[4];
  int32_t record_id;
  WChar object_name[160];
  WChar object_database[129];
  WChar object_owner[129];
  int32_t object_type;
  WChar class_name[32];
  WChar property[32];
  WChar value[255];
  WChar description[65];
  uint32_t date; /* of the last change, seconds since 1970 */
} GX_METADATAINFO;
GX_RECORD_SIZE(GX_METADATAINFO, 1620);

typedef struct GX_LOGINFO {
  char tag[4];
  WChar logfile_name[420];
  WChar table_name[420];
  WChar spatial_column[130];
  int32_t registration_id;
  int32_t logfile_id;
  int32_t server1952; /* this and the others of its name are the server's own */
  int32_t flags;
  uint32_t session_tag;
  int32_t server1964;
  GX_REGINFO registration;
  int32_t server3608;
  WChar server3612[129];
  WChar server3870[129];
  WChar server4128[420];
} GX_LOGINFO;
GX_RECORD_SIZE(GX_LOGINFO, 4968);
GX_FIELD_AT(GX_LOGINFO, registration, 1968);
GX_FIELD_AT(GX_LOGINFO, server4128, 4128);

typedef struct GX_LOCATORINFO {
  char tag[4];
  int32_t locator_id;
  WChar name[32];
  WChar owner[129];
  WChar category[32];
  int32_t type;
  WChar description[65];
  int32_t num_properties;
  WChar** properties; /* of 33 units each, in one block; null when there are none */
  WChar** values;     /* of 256 units each */
} GX_LOCATORINFO;
GX_RECORD_SIZE(GX_LOCATORINFO, 552);
GX_FIELD_AT(GX_LOCATORINFO, num_properties, 532);

#endif
