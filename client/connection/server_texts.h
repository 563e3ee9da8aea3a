// What a server library is told of the place to connect to. Each DBMS takes it in its own form, and
// Oracle together with the password.
//
//   kob:oracle11g:host:1521/orcl   host, port and service
//   kob:postgresql:host,5433       service and port
//   kob:oracle11g$alias$owner      service, and the schema of the engine's tables
#ifndef KOB_CLIENT_CONNECTION_SERVER_TEXTS_H_
#define KOB_CLIENT_CONNECTION_SERVER_TEXTS_H_

#include "base/system/connect_string.h"
#include "client/connection/connection.h"

namespace kob {

// The parts of an instance string behind its DBMS word. None for SQLite, where all of it is a path.
struct Place {
  Text host, port, service, owner;
  Text server;                          // how the connection calls it, if not by its host
  Text options;                         // of SQL Server, each behind "^ ^"
  bool has_connect_descriptor = false;  // of Oracle: "$//..."
};

// The database is for Snowflake and Redshift, whose place may lack it.
Place split_place(const ConnectString& parts, TextView database);

// What is sent as the database. `texts` have the defaults of the environment.
Text database_text(const ConnectString& parts, const Place& place, const ConnectionTexts& texts);
// What is sent as the password; to be wiped.
Text password_text(const ConnectString& parts, const Place& place, const ConnectionTexts& texts);

// Does the place lie in Azure? `at`, if not null, gets where its domain begins in the text.
bool is_in_azure(TextView place, size_t* at = nullptr);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_SERVER_TEXTS_H_
