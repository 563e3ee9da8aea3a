// The handles that applications hold.
#ifndef KOB_CLIENT_CONNECTION_HANDLES_H_
#define KOB_CLIENT_CONNECTION_HANDLES_H_

#include "client/connection/connection.h"

namespace kob {

void add_handle(const GX_CONNECTION* handle);
// Also for one that holds no connection.
bool is_handle(const GX_CONNECTION* handle);
// False for one that was not there: somebody else has freed it.
bool remove_handle(const GX_CONNECTION* handle);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_HANDLES_H_
