// Measuring: ours beside what a user would pick instead, both in this run. A figure alone says
// nothing, since machines differ and are shared.
#ifndef KOB_BENCH_BENCH_H_
#define KOB_BENCH_BENCH_H_

#include <sched.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace kob::bench {

// The tests start each program once, to see that it still runs. Times say nothing then.
inline bool is_brief() {
  static const bool brief = std::getenv("KOB_BENCH_BRIEFLY");
  return brief;
}
// How much there is to do: so much, or a thousandth of it, but some.
template <class T>
T amount(T full) {
  constexpr T kSome = 5;
  return is_brief() ? std::max<T>(full / 1000, std::min(full, kSome)) : full;
}

// Keeps the compiler from dropping work whose result nobody reads.
template <class T>
void keep(const T& value) {
  asm volatile("" : : "r,m"(value) : "memory");
}

// A short request takes a quarter longer or less by where the threads of client and server have
// come to lie, which they keep for the whole run. On the same two processors both that are compared
// have the same luck.
inline void stay_on_two_processors() {
  cpu_set_t allowed, chosen;
  CPU_ZERO(&chosen);
  if (sched_getaffinity(0, sizeof allowed, &allowed)) return;
  for (int i = 0; i < CPU_SETSIZE && CPU_COUNT(&chosen) < 2; ++i)
    if (CPU_ISSET(i, &allowed)) CPU_SET(i, &chosen);
  sched_setaffinity(0, sizeof chosen, &chosen);
}

template <class Work>
double seconds(Work&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// "NAME ratio 0.18 (3.9 s, by hand 21.5 s)": "./run bench all" makes a row of its table of each.
inline void print_ratio(const char* name, double our_time, const char* their_name,
                        double their_time) {
  std::printf("%s ratio %.2f (%.3g s, %s %.3g s)\n", name, our_time / their_time, our_time,
              their_name, their_time);
}

// Runs both by turns, so that a change of the machine's pace meets both, takes the best time of
// each and prints their ratio.
template <class Ours, class Theirs>
void compare(const char* name, const char* their_name, Ours&& ours, Theirs&& theirs,
             int rounds = 5) {
  double our_time = 1e300, their_time = 1e300;
  if (is_brief()) rounds = 1;
  for (int round = 0; round < rounds; ++round) {
    our_time = std::min(our_time, seconds(ours));
    their_time = std::min(their_time, seconds(theirs));
  }
  print_ratio(name, our_time, their_name, their_time);
}

}  // namespace kob::bench

#endif  // KOB_BENCH_BENCH_H_
