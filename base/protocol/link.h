// One direction of the link between two threads of a process: posts that one thread makes and the
// other takes, in their order.
//
// A short post is copied into a ring, and the writer goes on at once: it has written a whole
// request before its reader has woken up. A long one is lent: the reader copies straight out of the
// writer's memory, and the writer waits until it has.
//
// Whoever waits looks for some microseconds before it sleeps, since to be woken takes longer than
// most requests. How long, it learns from its last waits. A side that waits for long costs no
// processor time, and one that shares its processor with the other side sleeps at once: the other
// one can't work while this one looks.
//
// The reader may be a server that has left its stack (turn.h). Then the writer who waits for an
// answer carries it on.
//
// The two sides of a link take turns. When each waits for the other one, nobody will ever write
// again, so the second of them closes the link instead of going to sleep.
//
// Either side may close the slot at any moment. Whoever waits then wakes up, and all later posts
// fail. Short posts made before can still be taken, so that the last words of a side that goes away
// are heard; a lent one is given up, and only a copy that is under way is waited for.
#ifndef KOB_BASE_PROTOCOL_LINK_H_
#define KOB_BASE_PROTOCOL_LINK_H_

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/protocol/turn.h"

namespace kob {

class Slot {
 public:
  // --- For the writer ---

  // False when the slot is closed, or is closed before a lent post was taken.
  bool post(const void* bytes, size_t size) { return post(bytes, size, size > kLongestCopy); }
  // The writer waits until it was taken, however short it is: so the reader may use what the bytes
  // point to while he takes them.
  bool lend(const void* bytes, size_t size) { return post(bytes, size, true); }
  // Waits until everything has been taken. For what lies behind pointers in a post.
  bool settle();
  // Has the next post wait until it was taken: for a writer whose last one points to its memory.
  void settle_next() { settles_next_ = true; }
  // From here on short posts wait in the ring, until publish() shows them to the reader all at once
  // or take_back() forgets them. False when the slot is closed.
  bool hold();
  bool publish();
  // False when the reader has seen some of them: a lent post, or a full ring, shows what is there.
  bool take_back();
  bool is_holding() const { return is_holding_; }
  // Can posts wait now? Not while others wait already, nor when the next one has to be taken.
  bool can_hold() const { return !is_holding_ && !settles_next_; }
  // For who has his answer and turns to other work: what the reader still has to do doesn't wait
  // until somebody needs its next answer.
  void part();
  void close();

  // To be called before two threads use the slots: `a` and `b` are the two directions of one link.
  static void join(Slot& a, Slot& b) {
    a.opposite_ = &b;
    b.opposite_ = &a;
  }

  // --- For the reader ---

  // Waits for a post and hands `size` bytes of it to `use`, where they lie. One post may be taken
  // by several calls, but no call takes from two posts: when the post has less left it is dropped,
  // and the result is false.
  template <class Use>
  bool take_with(size_t size, Use&& use) {
    const char* bytes = begin_take(size);
    if (!bytes) return false;
    const struct End {  // also when `use` throws: the writer may wait for it
      ~End() { slot.end_take(size); }
      Slot& slot;
      size_t size;
    } end{*this, size};
    use(bytes);
    return true;
  }
  bool take(void* to, size_t size) {
    return take_with(size, [&](const char* bytes) { std::memcpy(to, bytes, size); });
  }
  bool is_closed() const { return written_.load(std::memory_order_acquire) & kClosed; }
  bool has_data() const {
    return position(written_.load(std::memory_order_acquire)) !=
           position(read_.load(std::memory_order_acquire));
  }
  Turn& turn() { return turn_; }
  bool has_news() const { return has_data() || is_closed() || is_writer_asleep(); }
  // Does the other side sleep until this one has read or written something?
  bool is_writer_asleep() const { return other_side_sleeps(written_); }
  // What is left of the post that a take with size 0 has waited for.
  size_t left() const { return left_; }
  // Closes the slot, and nothing more can be taken.
  void abandon();

 private:
  // The counters count bytes in steps of 8, past the end of the ring and round their own end. The
  // low bits are flags.
  enum : uint32_t {
    kClosed = 1,
    kSleeping = 2,   // somebody sleeps until the counter changes
    kAbandoned = 4,  // of written_
    kHeld = 4,       // of read_: the reader is in lent memory
    kFlags = 7,
    kNoNews = 1  // no place of a post
  };
  static constexpr uint32_t kRing = 128 * 1024, kLongestCopy = 32 * 1024;
  // Before each post. One that would not fit in one piece starts the ring anew, behind a mark.
  struct Head {
    uint32_t kind;
    uint32_t size;  // of a copied post; a lent one has its size and address behind the head
  };
  enum Kind : uint32_t { kCopied, kLent, kStartAnew };
  struct Loan {
    const char* bytes;
    size_t size;
  };

  static uint32_t position(uint32_t counter) { return counter & ~uint32_t{kFlags}; }
  static uint32_t padded(size_t size) { return (static_cast<uint32_t>(size) + 7) & ~uint32_t{7}; }
  // How often a side looks before it sleeps.
  struct Patience {
    int looks = 1000;
    void learn(int64_t microseconds);  // how long it was when it slept
  };
  // Waits until the counter is one that the caller can go on from, and gives it. The writer waits
  // for read_, the reader for written_.
  template <class Until>
  uint32_t wait(std::atomic<uint32_t>& counter, Patience& patience, Until&& until);
  // Lets those go on who do so on this thread. False when there is still something to wait for.
  template <class Until>
  bool take_turns(const std::atomic<uint32_t>& counter, const Until& until);
  bool other_side_sleeps(const std::atomic<uint32_t>& counter) const;
  bool shares_processor(const std::atomic<uint32_t>& counter);
  static uint32_t add(std::atomic<uint32_t>& counter, uint32_t difference);
  static void wake(std::atomic<uint32_t>& counter, uint32_t before);

  bool post(const void* bytes, size_t size, bool is_lent);
  char* reserve(uint32_t size, uint32_t* total);
  bool show();
  void write_news();
  const char* find_bytes(uint32_t at, uint32_t written);
  bool find_post();
  const char* begin_take(size_t size);
  void end_take(size_t size);

  static constexpr uint32_t kMostNews = 6;

  // The line at which the reader looks while it waits. Whoever writes to it then waits for the line
  // itself, so it has only what the reader is to see.
  alignas(64) std::atomic<uint32_t> written_{0};
  std::atomic<int> writers_processor_{-1};  // where the writer was when it waited last
  // What was shown last, if it is short, and where it begins. A request or an answer so comes with
  // the counter: to fetch another line from another processor takes as long as a hundred
  // instructions or more.
  std::atomic<uint32_t> news_from_{kNoNews};
  std::atomic<uint64_t> news_[kMostNews];

  alignas(64) Slot* opposite_ = nullptr;  // lives as long: each side has a share in both directions

  alignas(64) Turn turn_{*this};  // of the reader

  alignas(64) uint32_t next_ = 0;  // the writer's place in the ring
  uint32_t seen_read_ = 0;         // how far the reader was when it mattered last
  uint32_t held_ = 0;              // bytes in the ring that the reader does not see yet
  bool is_holding_ = false, has_shown_ = false, settles_next_ = false;
  Patience writers_patience_;

  alignas(64) std::atomic<uint32_t> read_{0};
  // The post that is being taken:
  const char* bytes_ = nullptr;
  size_t left_ = 0;
  uint32_t room_ = 0;  // what it takes in the ring
  bool is_lent_ = false;
  Patience readers_patience_;
  // The reader's copy of the news: so many bytes from that place on.
  uint32_t copied_from_ = 0, copied_ = 0;
  uint64_t copy_[kMostNews];

  alignas(64) char ring_[kRing];
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_LINK_H_
