// What a process makes once, when it opens its first connection: libraries that are loaded, and
// lists that live as long as the process.
//
// A child that is forked meanwhile would find it half made, and wait for ever for the thread that
// was at it. So a fork waits for whoever is at his first steps, and he for a fork that has waited.
// They must be short: the connecting itself isn't, since the other side may not answer.
#ifndef KOB_CLIENT_CONNECTION_FIRST_STEPS_H_
#define KOB_CLIENT_CONNECTION_FIRST_STEPS_H_

namespace kob {

// While it lives, this thread is at them, and no other one.
class FirstSteps {
 public:
  FirstSteps();
  ~FirstSteps();
  FirstSteps(const FirstSteps&) = delete;
};

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_FIRST_STEPS_H_
