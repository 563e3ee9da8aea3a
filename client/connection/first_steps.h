// What a process makes once, when it opens its first connection: libraries that are loaded, and
// lists that live as long as the process.
//
// A child that is forked meanwhile would find it half made, and wait for ever for the thread that
// was at it. So all that is done under this lock, for which a fork waits. It must be short: the
// connecting itself isn't, since the other side may not answer.
#ifndef KOB_CLIENT_CONNECTION_FIRST_STEPS_H_
#define KOB_CLIENT_CONNECTION_FIRST_STEPS_H_

#include <mutex>

namespace kob {

std::mutex& first_steps();

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_FIRST_STEPS_H_
