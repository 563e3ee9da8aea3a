// What a server or driver library is told of the user and the place to connect to, from the
// application's texts and what the environment has for those that are empty.
#ifndef KOB_CLIENT_CONNECTION_LOGIN_H_
#define KOB_CLIENT_CONNECTION_LOGIN_H_

#include "base/system/connect_string.h"
#include "client/connection/connection.h"

namespace kob {

// Of the environment; empty without it.
Text variable(const char* name);

// Puts in front of the path of a SQLite file the folder in which the process is now.
void complete_path(const ConnectString& parts, ConnectionTexts* texts);
size_t longest_database_name(const std::string& dbms);
int32_t pack_password(const Text& password, std::string* packed);

// The connection keeps the server's name, the owner and the password, too.
int32_t fill_login(const ConnectionTexts& given, const ConnectString& parts, Connection* connection,
                   Login* login);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_LOGIN_H_
