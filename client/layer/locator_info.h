// Locator records for the library's own use.
#ifndef KOB_CLIENT_LAYER_LOCATOR_INFO_H_
#define KOB_CLIENT_LAYER_LOCATOR_INFO_H_

#include "kob/locator.h"

namespace kob {

void free_properties(GX_LOCATORINFO* locator);

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_LOCATOR_INFO_H_
