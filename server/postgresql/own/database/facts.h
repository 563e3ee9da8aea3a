// What the server remembers of tables. Other programs change them, and PostgreSQL tells nobody: so
// whoever uses a fact has looked at its table before (changes_of, in names_of_session.h), and all
// facts are forgotten when that is no longer as it was.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_FACTS_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_FACTS_H_

#include <chrono>
#include <cstdint>
#include <map>
#include <utility>

#include "own/database/backend.h"

namespace kob::store {

// A look takes a trip. It is good for a command, and for those that follow without a pause in which
// a program could change a table and go on here. What a stream does with the columns that it has
// been told needs none for a while: PostgreSQL refuses a statement whose columns have changed.
class Looks {
 public:
  int64_t number() const { return number_; }  // of the present one
  void begin_command(bool goes_on);
  void end_command() { rests_since_ = Clock::now(); }
  // What the last one has seen is good for nobody else: names may mean other tables.
  void end() { began_ = {}; }
  void renew() { ++number_; }  // within a command

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point began_, rests_since_;
  int64_t number_ = 0;
};

template <class Key, class Fact>
class Facts {
 public:
  // They hold as long as `changes` is the same. `ask` gives the fact. What it gives after a failure
  // is none.
  template <class Ask>
  Fact get(const Backend& backend, const Key& key, int64_t changes, Ask&& ask) {
    constexpr size_t kMost = 1000;  // a client may ask for any name
    if (std::exchange(changes_, changes) != changes || facts_.size() >= kMost) facts_.clear();
    if (const auto known = facts_.find(key); known != facts_.end()) return known->second;
    Fact fact = ask();
    if (!backend.has_noted() && !backend.has_lost_transaction() && !backend.is_lost())
      facts_.insert_or_assign(key, fact);
    return fact;
  }

  // What is known, or null.
  const Fact* peek(const Key& key) const {
    const auto known = facts_.find(key);
    return known == facts_.end() ? nullptr : &known->second;
  }
  void forget(const Key& key) { facts_.erase(key); }

 private:
  std::map<Key, Fact> facts_;
  int64_t changes_ = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_FACTS_H_
