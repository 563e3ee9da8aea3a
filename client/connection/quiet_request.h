// Requests that applications make while they deal with a failure, before they read what it was.
#ifndef KOB_CLIENT_CONNECTION_QUIET_REQUEST_H_
#define KOB_CLIENT_CONNECTION_QUIET_REQUEST_H_

#include "client/connection/request.h"

namespace kob {

// A request that leaves the connection's error record as it was, unless it fails itself.
template <class Body>
int32_t quiet_request(GX_CONNECTION* handle, Body&& body, uint32_t kinds = kWithServer) {
  return request(handle, body, kinds, kOldRecord);
}

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_QUIET_REQUEST_H_
