// What a statistic needs of the numbers that it has seen.
#ifndef KOB_SERVER_STORE_DATABASE_SUMMARY_H_
#define KOB_SERVER_STORE_DATABASE_SUMMARY_H_

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace kob::store {

// With a running mean, which stays exact where a sum of squares would lose its digits. Memory that
// is filled with zeros is one without numbers.
class Summary {
 public:
  void add(double value, int64_t times = 1) {
    min_ = count_ ? std::min(min_, value) : value;
    max_ = count_ ? std::max(max_, value) : value;
    count_ += times;
    const double difference = value - mean_, weight = static_cast<double>(times);
    mean_ += difference * weight / static_cast<double>(count_);
    squares_ += difference * weight * (value - mean_);
  }
  void add(const Summary& others) {
    if (!others.count_) return;
    const double spread = squares_ + others.squares_, before = static_cast<double>(count_),
                 difference = others.mean_ - mean_;
    min_ = count_ ? std::min(min_, others.min_) : others.min_;
    max_ = count_ ? std::max(max_, others.max_) : others.max_;
    count_ += others.count_;
    const double part = static_cast<double>(others.count_) / static_cast<double>(count_);
    mean_ += difference * part;
    squares_ = spread + difference * difference * part * before;
  }
  void add_rows(int64_t count) { count_ += count; }

  double min() const { return min_; }
  double max() const { return max_; }
  double mean() const { return mean_; }
  int64_t count() const { return count_; }
  // Of a sample: by n - 1.
  double variance() const { return count_ > 1 ? squares_ / static_cast<double>(count_ - 1) : 0; }
  double deviation() const { return std::sqrt(variance()); }

 private:
  int64_t count_ = 0;
  double min_ = 0, max_ = 0, mean_ = 0, squares_ = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_SUMMARY_H_
