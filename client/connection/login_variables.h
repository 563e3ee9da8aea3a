// Variables of the environment with which a connection logs in.
//
// PostgreSQL's own library takes from there what nobody tells it: PGHOST, PGDATABASE, PGPASSWORD
// and more of these names, and kob has a few of its own. An instance string can have settings of
// PostgreSQL's names ("kob:postgresql:h;PGDATABASE=a"). These are for one connection: other threads
// must not log in with them, and no program that is started later gets them.
#ifndef KOB_CLIENT_CONNECTION_LOGIN_VARIABLES_H_
#define KOB_CLIENT_CONNECTION_LOGIN_VARIABLES_H_

#include <string>

#include "base/system/connect_string.h"

namespace kob {

// "NAME=value", each with a null behind it, in the order of their names. There may be a password
// among them: wipe it.
using LoginVariables = std::string;

// What the process has now, and in their place what the instance string sets. What the caller of a
// setuid program has set counts for none.
LoginVariables login_variables(const ConnectString& parts);

// The environment has these variables, and no others of such names, while an object of this kind
// lives. Who needs different ones waits for its end. Afterwards the environment is as it was.
class LoginEnvironment {
 public:
  explicit LoginEnvironment(const LoginVariables& variables);
  ~LoginEnvironment();
  LoginEnvironment(const LoginEnvironment&) = delete;
};

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_LOGIN_VARIABLES_H_
