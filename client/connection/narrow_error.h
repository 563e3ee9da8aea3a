// An error record for functions without W.
#ifndef KOB_CLIENT_CONNECTION_NARROW_ERROR_H_
#define KOB_CLIENT_CONNECTION_NARROW_ERROR_H_

#include "kob/error.h"

namespace kob {

// With as much of the texts as has room. A message that is cut in the first one is whole in the
// second one.
void narrow_error(const GX_ERROR& wide, GX_ERROR_A* error);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_NARROW_ERROR_H_
