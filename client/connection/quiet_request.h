// Requests that applications make while they deal with a failure, before they read what it was.
#ifndef KOB_CLIENT_CONNECTION_QUIET_REQUEST_H_
#define KOB_CLIENT_CONNECTION_QUIET_REQUEST_H_

#include "client/connection/request.h"

namespace kob {

// A request that leaves the connection's error record as it was, unless it fails itself.
template <class Body>
int32_t quiet_request(GX_CONNECTION* handle, Body&& body, uint32_t kinds = kWithServer) {
  const ConnectionLock lock(handle, kinds);
  if (lock.status()) return lock.status();
  GX_ERROR& error = handle->state->error;
  if (error.kob_error == GXE_SUCCESS) return request(handle, body, kinds);
  const GX_ERROR known = error;
  const int32_t status = request(handle, body, kinds);
  if (status >= 0) error = known;
  return status;
}

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_QUIET_REQUEST_H_
