// How threads that work with PROJ's objects get along with the end of the process, and with forks.
#ifndef KOB_BASE_PROJECTION_MAKING_H_
#define KOB_BASE_PROJECTION_MAKING_H_

namespace kob::projection {

// Whoever makes, reads or compares PROJ's objects has one of these meanwhile, and never two.
//
// PROJ looks into tables of the process for that, and locks them. exit() destroys them while other
// threads may still be at work, and a child that is forked has no thread that would let go of the
// locks. So both wait for those who are at work. Who comes later waits for the fork, but fails at
// once when the process ends: destructors of the program's static objects may wait for him, and
// come themselves. Points are moved without the tables.
class Making {
 public:
  Making();  // throws std::bad_alloc when the process ends
  ~Making();
  Making(const Making&) = delete;
};

}  // namespace kob::projection

#endif  // KOB_BASE_PROJECTION_MAKING_H_
