#include "base/protocol/link.h"

#include <sched.h>

#include <algorithm>
#include <chrono>
#include <utility>

namespace kob {
namespace {

constexpr int kLooksOnOneProcessor = 8;

}  // namespace

// If the wait ended just after we fell asleep, look longer next time.
void Slot::Patience::learn(int64_t microseconds) {
  constexpr int64_t kShort = 400;
  constexpr int kLeast = 250, kMost = 8000;  // some 10 to 300 microseconds
  looks = microseconds < kShort ? std::min(2 * looks, kMost) : std::max(looks / 2, kLeast);
}

// The other side of who waits for the counter may sleep in either direction of the link.
bool Slot::other_side_sleeps(const std::atomic<uint32_t>& counter) const {
  if (!opposite_) return false;
  const bool writes = &counter == &read_;
  const auto& here = writes ? written_ : read_;
  const auto& there = writes ? opposite_->read_ : opposite_->written_;
  return (here.load() | there.load()) & kSleeping;
}

// A process may be bound to one processor of many, and on a busy machine two threads often land on
// the same one. So each side notes where it is, beside the counter that it writes.
bool Slot::shares_processor(const std::atomic<uint32_t>& counter) {
  if (!opposite_) return false;
  const bool writes = &counter == &read_;
  auto& mine = (writes ? this : opposite_)->writers_processor_;
  const auto& others = (writes ? opposite_ : this)->writers_processor_;
  const int here = sched_getcpu();
  if (mine.load(std::memory_order_relaxed) != here) mine.store(here, std::memory_order_relaxed);
  return others.load(std::memory_order_relaxed) == here;
}

template <class Until>
bool Slot::take_turns(const std::atomic<uint32_t>& counter, const Until& until) {
  const bool reads = &counter == &written_;
  Turn& mine = reads ? turn_ : opposite_->turn_;
  Turn& others = reads ? opposite_->turn_ : turn_;
  const auto can_go_on = [&] { return until(counter.load(std::memory_order_acquire)); };
  while (mine.leave())
    if (can_go_on()) return true;
  if (!reads) {  // the reader may need more than is written yet
    others.call();
    return false;
  }
  if (others.carry_on() && !can_go_on()) {
    close();  // it waits, too
    opposite_->close();
  }
  return can_go_on();
}

template <class Until>
uint32_t Slot::wait(std::atomic<uint32_t>& counter, Patience& patience, Until&& until) {
  uint32_t now = counter.load(std::memory_order_acquire);
  if (until(now)) return now;
  if (opposite_ && take_turns(counter, until)) return counter.load(std::memory_order_acquire);
  const bool can_look = !shares_processor(counter);
  for (int look = can_look ? patience.looks : 0; look > 0; --look) {
    relax();
    now = counter.load(std::memory_order_acquire);
    if (until(now)) return now;
  }
  // On one processor the other side runs as soon as this one lets it, which takes less than to
  // sleep and be woken. And while both can run, the system may give them a processor each.
  for (int look = can_look ? 0 : kLooksOnOneProcessor; look > 0; --look) {
    sched_yield();
    now = counter.load(std::memory_order_acquire);
    if (until(now)) return now;
  }
  const auto start = std::chrono::steady_clock::now();  // most waits don't come so far
  while (!until(now = counter.load(std::memory_order_acquire))) {
    // Only who finds this mark spends a system call on waking.
    if (!(now & kSleeping) && !counter.compare_exchange_weak(now, now | kSleeping)) continue;
    // The mark comes before the look at the other side, so that of two who fall asleep at once one
    // sees the other. What that one wrote before it fell asleep is looked for once more.
    if (other_side_sleeps(counter) && !until(counter.load())) {
      close();
      opposite_->close();
      continue;
    }
    if (opposite_ && take_turns(counter, until))
      continue;  // the other side has just left its stack
    counter.wait(now | kSleeping, std::memory_order_acquire);
  }
  if (can_look) {
    patience.learn(std::chrono::duration_cast<std::chrono::microseconds>(
                       std::chrono::steady_clock::now() - start)
                       .count());
  }
  return now;
}

void Slot::wake(std::atomic<uint32_t>& counter, uint32_t before) {
  if (!(before & kSleeping)) [[likely]]
    return;
  counter.fetch_and(~uint32_t{kSleeping}, std::memory_order_acq_rel);
  counter.notify_all();
}

// The flags stay. Gives the counter as it was.
uint32_t Slot::add(std::atomic<uint32_t>& counter, uint32_t difference) {
  const uint32_t before = counter.fetch_add(difference, std::memory_order_acq_rel);
  wake(counter, before);
  return before;
}

// --- The writer ---------------------------------------------------------------------------------

// Room for `size` bytes in one piece; `total` is what is to be added to the counter for it. Null
// when the slot is closed.
char* Slot::reserve(uint32_t size, uint32_t* total) {
  const uint32_t at = next_ % kRing;
  const uint32_t skipped = at + size > kRing ? kRing - at : 0;
  *total = skipped + size;
  const auto fits = [&](uint32_t read) { return next_ + *total - position(read) <= kRing; };
  if (!fits(seen_read_)) seen_read_ = read_.load(std::memory_order_acquire);
  if (!fits(seen_read_)) {
    if (!show()) return nullptr;  // the reader can only make room when it sees what is there
    seen_read_ = wait(read_, writers_patience_,
                      [&](uint32_t read) { return fits(read) || (read & kClosed); });
    if (!fits(seen_read_)) return nullptr;
  }
  if (skipped) {
    const Head mark{kStartAnew, 0};
    std::memcpy(ring_ + at, &mark, sizeof mark);
  }
  next_ += *total;
  return ring_ + (skipped ? 0 : at);
}

bool Slot::post(const void* bytes, size_t size, bool is_lent) {
  if (size == 0) return true;
  if (!bytes) return false;
  const Head head{is_lent ? kLent : kCopied, is_lent ? 0 : static_cast<uint32_t>(size)};
  uint32_t total = 0;
  char* to = reserve(sizeof head + (is_lent ? sizeof(Loan) : padded(size)), &total);
  if (!to) return false;
  std::memcpy(to, &head, sizeof head);
  if (is_lent) {
    const Loan loan{static_cast<const char*>(bytes), size};
    std::memcpy(to + sizeof head, &loan, sizeof loan);
  } else {
    std::memcpy(to + sizeof head, bytes, size);
  }
  held_ += total;
  const bool waits = std::exchange(settles_next_, false) || is_lent;
  if (is_holding_ && !waits) return true;
  return show() && (!waits || settle());
}

// To be called before the reader is told of it by the counter.
void Slot::write_news() {
  const uint32_t from = next_ - held_, at = from % kRing;
  // The reader may still be copying the last ones. If it gets any of these, it also gets this mark,
  // or the new place behind it.
  news_from_.store(kNoNews, std::memory_order_relaxed);
  if (held_ > sizeof news_ || at + held_ > kRing) return;
  for (uint32_t i = 0; i < held_ / sizeof news_[0]; ++i) {
    uint64_t word;
    std::memcpy(&word, ring_ + at + i * sizeof word, sizeof word);
    news_[i].store(word, std::memory_order_release);
  }
  news_from_.store(from, std::memory_order_release);
}

bool Slot::show() {
  has_shown_ |= held_ > 0;
  if (held_ > 0) write_news();
  return !(add(written_, std::exchange(held_, 0)) & kClosed);
}

bool Slot::hold() {
  is_holding_ = true;
  has_shown_ = false;
  settles_next_ = false;  // whoever begins a request has the answer to the last one
  return !is_closed();
}

bool Slot::publish() {
  is_holding_ = false;
  return show();
}

bool Slot::take_back() {
  is_holding_ = false;
  next_ -= std::exchange(held_, 0);
  return !has_shown_;
}

bool Slot::settle() {
  if (held_ > 0 && !show()) return false;
  const uint32_t read = wait(read_, writers_patience_, [this](uint32_t r) {
    return position(r) == next_ || (r & (kClosed | kHeld)) == kClosed;
  });
  return position(read) == next_;
}

void Slot::part() {
  if (!turn_.is_left()) return;
  if (position(read_.load(std::memory_order_acquire)) != next_)
    turn_.call();
  else if (turn_.is_left_at_work())
    turn_.carry_on();
}

void Slot::close() {
  wake(read_, read_.fetch_or(kClosed, std::memory_order_acq_rel));
  wake(written_, written_.fetch_or(kClosed, std::memory_order_acq_rel));
  turn_.call();
}

// --- The reader ---------------------------------------------------------------------------------

void Slot::abandon() {
  written_.fetch_or(kAbandoned, std::memory_order_acq_rel);
  close();
}

// Where the reader finds what stands at a place of the ring: in the news if they begin there, or in
// its copy of them.
const char* Slot::find_bytes(uint32_t at, uint32_t written) {
  if (at - copied_from_ >= copied_) {
    copied_ = 0;
    const uint32_t from = news_from_.load(std::memory_order_acquire);
    const uint32_t size = position(written) - from;
    if (from != at || size > sizeof copy_) return ring_ + at % kRing;
    for (uint32_t i = 0; i < size / sizeof copy_[0]; ++i)
      copy_[i] = news_[i].load(std::memory_order_acquire);
    if (news_from_.load(std::memory_order_relaxed) != from) return ring_ + at % kRing;
    copied_from_ = from;
    copied_ = size;
  }
  return reinterpret_cast<const char*>(copy_) + (at - copied_from_);
}

// Waits for the next post and makes it the one to take from.
bool Slot::find_post() {
  for (;;) {
    const uint32_t at = position(read_.load(std::memory_order_relaxed));
    const uint32_t written = wait(written_, readers_patience_,
                                  [at](uint32_t w) { return position(w) != at || (w & kClosed); });
    if ((written & kAbandoned) || position(written) == at) return false;
    const char* from = find_bytes(at, written);
    Head head;
    std::memcpy(&head, from, sizeof head);
    if (head.kind == kStartAnew) {
      add(read_, kRing - at % kRing);
      continue;
    }
    is_lent_ = head.kind == kLent;
    Loan loan{from + sizeof head, head.size};
    if (is_lent_) std::memcpy(&loan, from + sizeof head, sizeof loan);
    bytes_ = loan.bytes;
    left_ = loan.size;
    room_ = sizeof head + (is_lent_ ? sizeof loan : padded(head.size));
    return true;
  }
}

const char* Slot::begin_take(size_t size) {
  if (left_ == 0 && !find_post()) return nullptr;
  // From here on the writer waits for us, also when the slot is closed. Unless it was before.
  if (is_lent_ && (read_.fetch_or(kHeld, std::memory_order_acq_rel) & kClosed)) {
    add(read_, 0 - kHeld);
    return nullptr;
  }
  if (size <= left_) return bytes_;
  end_take(left_);
  return nullptr;
}

void Slot::end_take(size_t size) {
  bytes_ += size;
  left_ -= size;
  const uint32_t passed = left_ == 0 ? room_ : 0, held = is_lent_ ? uint32_t{kHeld} : 0;
  if (passed || held) add(read_, passed - held);
}

}  // namespace kob
