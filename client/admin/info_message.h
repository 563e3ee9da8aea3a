// Messages for people that functions give beside their status: new texts, which applications give
// back. They belong to failures, too.
#ifndef KOB_CLIENT_ADMIN_INFO_MESSAGE_H_
#define KOB_CLIENT_ADMIN_INFO_MESSAGE_H_

#include <cstdlib>
#include <memory>

#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"

namespace kob {

// 0, and nothing is given, for an empty message and for a caller who wants none.
template <class Unit>
int32_t give_message(const std::basic_string<Unit>& message, Unit** place) {
  if (message.empty() || !place) return GXE_SUCCESS;
  const size_t size = (message.size() + 1) * sizeof(Unit);
  *place = static_cast<Unit*>(std::malloc(size));
  if (!*place) return GXE_OUT_OF_MEMORY;
  std::memcpy(*place, message.c_str(), size);
  return GXE_SUCCESS;
}

// A request whose body also fills a text, which goes to the caller whatever the status is.
template <class Body>
int32_t request_with_message(GX_CONNECTION* handle, WChar** place, Body&& body) {
  if (place) *place = nullptr;
  return request(handle, [&](Request& r) {
    Text message;
    const int32_t status = body(r, &message);
    const int32_t failed = give_message(message, place);
    return status ? status : failed;
  });
}

// The 8-bit form of a function: `wide_twin` gets a place for its message.
template <class WideTwin>
int32_t narrow_message(char** place, WideTwin&& wide_twin) {
  return trace::detail::guarded([&]() {
    if (place) *place = nullptr;
    WChar* wide = nullptr;
    const int32_t status = wide_twin(place ? &wide : nullptr);
    const std::unique_ptr<WChar, FreeMemory> owner(wide);
    const auto message = narrow(view(wide));
    if (!message) return GXE_CODEPAGE_CONVERSION;
    const int32_t failed = give_message(*message, place);
    return failed ? failed : status;
  });
}

}  // namespace kob

// The message after the call, also after one that failed.
#define OUT_MESSAGE(x)                                                   \
  ::kob::trace::by_hand(                                                 \
      [&] {                                                              \
        if (x && *x) GXS_apitrace_string(#x, *x, ::kob::trace::kOutput); \
      },                                                                 \
      ::kob::trace::kOutput)

#endif  // KOB_CLIENT_ADMIN_INFO_MESSAGE_H_
