// The early end of a LoginEnvironment (login_variables.h).
//
// A DBMS may take long to answer, or never do it, and nobody else can log in with other variables
// meanwhile. So a server library says when it has taken those that it needs.
#ifndef KOB_CLIENT_CONNECTION_LOGIN_ENVIRONMENT_H_
#define KOB_CLIENT_CONNECTION_LOGIN_ENVIRONMENT_H_

#include <cstdint>

#include "kob/types.h"

namespace kob::login_environment {

// A number for that of the calling thread, which the thread of its server then has as well. 0:
// none.
int64_t present();
void share(int64_t present);

}  // namespace kob::login_environment

// For a server library, on the thread on which it was started.
GX_API void GXS_has_login_variables();

#endif  // KOB_CLIENT_CONNECTION_LOGIN_ENVIRONMENT_H_
