// Direct instance strings, taken apart into the properties of a description:
//
//   kob:postgresql:host,5433:database;PGUSER=u     kob:db2$HostName=h;Port=50000
//   kob:sqlserver:host\instance;ENCRYPT=yes        kob:oracle11g:service:schema
//
// The type comes first; another one than before clears what the description held. Settings stay out
// of the process environment: a description must not change other connections.
#ifndef KOB_CLIENT_CONNECTION_INSTANCE_PARSER_H_
#define KOB_CLIENT_CONNECTION_INSTANCE_PARSER_H_

#include <span>
#include <string>

#include "base/system/text.h"
#include "kob/connection_info.h"

// What was set before an error stays.
int32_t GXS_connectioninfo_parse_instance(GX_CONNECTION_INFO* info, kob::TextView instance);
// `name` is the text in front of the port, or that of a "$" form.
int32_t GXS_connectioninfo_parse_oracle_instance(GX_CONNECTION_INFO* info, kob::TextView name,
                                                 kob::TextView port, kob::TextView schema,
                                                 std::span<const std::string> settings);
int32_t GXS_connectioninfo_parse_sqlserver_instance(GX_CONNECTION_INFO* info, kob::TextView name,
                                                    kob::TextView port, kob::TextView database,
                                                    std::span<const std::string> settings);

#endif  // KOB_CLIENT_CONNECTION_INSTANCE_PARSER_H_
