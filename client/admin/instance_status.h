#ifndef KOB_CLIENT_ADMIN_INSTANCE_STATUS_H_
#define KOB_CLIENT_ADMIN_INSTANCE_STATUS_H_

#include "kob/instance.h"

namespace kob {

// The description keeps the low byte of each unit: servers write it in ASCII.
void narrow_status(const GX_INSTANCE_STATUS& wide, GX_INSTANCE_STATUS_A* status);

}  // namespace kob

#endif  // KOB_CLIENT_ADMIN_INSTANCE_STATUS_H_
