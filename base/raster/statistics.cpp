/*
 * Gathers figures of values added one at a time, keeps arrays beside them, and reads or writes it
 * all as a flat form. Functions such as add() and setBins() call change() first, so a form that
 * came unread is taken in before the value alters. Added values are not kept, only their count,
 * extremes, mean and sum of squared differences; with a count of 0 the getters give a mean and
 * deviation that were set or read. fields() serves both directions, and size() must add up just
 * what it writes.
 */
#include "base/raster/statistics.h"

#include <algorithm>
#include <cmath>

#include "base/raster/body.h"

using namespace kob::raster;

// --- Values -------------------------------------------------------------------------------------

void GxStatistics::add(double value) {
  change();
  // NaN needs its own test, as it equals nothing, not even a NaN in the list.
  if (std::isnan(value) || std::find(ignored.begin(), ignored.end(), value) != ignored.end())
    return;
  minimum = count ? std::min(minimum, value) : value;
  maximum = count ? std::max(maximum, value) : value;
  ++count;
  // The first factor uses the old mean, the second the new one. After 2, adding 4 gives the
  // difference 2, the mean 3 and squares 2 * (4 - 3) = 2.
  const double difference = value - added_mean;
  added_mean += difference / static_cast<double>(count);
  squares += difference * (value - added_mean);
}

void GxStatistics::add(GxStatistics& other) {
  change();
  if (other.count == 0) return;
  minimum = count ? std::min(minimum, other.minimum) : other.minimum;
  maximum = count ? std::max(maximum, other.maximum) : other.maximum;
  // Both counts are taken before they are joined. For 123456789, joined by the same and 123456790,
  // the means differ by 0.5, so squares become 0.5 + 0.25 * 1 * 2 / 3 = 2 / 3.
  const auto own = static_cast<double>(count), added = static_cast<double>(other.count);
  const double difference = other.added_mean - added_mean;
  added_mean += difference * added / (own + added);
  squares += other.squares + difference * difference * own * added / (own + added);
  count += other.count;
}

void GxStatistics::clear() {
  change();
  count = 0;
  added_mean = squares = minimum = maximum = 0;
}

void GxStatistics::reset() {
  clear();
  setBins(0, 0);
  covariance.clear();
  ignored.clear();
}

double GxStatistics::getMean() const {
  return count ? added_mean : mean;
}

int32_t GxStatistics::getSerializedSize() const {
  return static_cast<int32_t>(size());
}

double GxStatistics::getStdDev() const {
  if (count == 0) return deviation;
  // A single value would divide by 0, and equal values need no root of what rounding left.
  if (count == 1 || minimum == maximum) return 0;
  return std::sqrt(squares / static_cast<double>(count - 1));
}

void GxStatistics::set(const GxStatistics* other) {
  if (other) *this = *other;
}

// --- Arrays -------------------------------------------------------------------------------------

namespace {

// Negative values and NaN fail the comparison with 0 and add nothing.
void add_positive(double* sums, const double* values, int32_t count) {
  if (!sums || !values) return;
  for (int32_t i = 0; i < count; ++i)
    if (values[i] > 0) sums[i] += values[i];
}

}  // namespace

double* GxStatistics::zeros(Values& values, int64_t count) {
  if (count < 1) throw static_cast<int>(MemBuffer::kNoSize);
  values.assign(count, 0);
  return values.data();
}

// Drops both arrays, as their sizes follow the number of bins, so it must come before they are
// set.
void GxStatistics::setBins(int32_t function, int32_t bins) {
  change();
  bin_function = function;
  num_bins = bins;
  histogram.clear();
  edges.clear();
}

double* GxStatistics::histogramAlloc(int32_t bins) {
  change();
  num_bins = bins;
  return zeros(histogram, bins);
}
// The new array is made before the old one goes: the values may lie there.
void GxStatistics::setHistogram(const double* values) {
  if (!values) return;
  change();
  // Tested after change(), which may have read another number of bins.
  if (num_bins < 1) throw static_cast<int>(MemBuffer::kNoSize);
  histogram = Values(values, values + num_bins);
}
void GxStatistics::addHistogram(const double* values) {
  add_positive(getHistogram(), values, static_cast<int32_t>(histogram.size()));
}

double* GxStatistics::allocBinTable() {
  change();
  return num_bins < 2 ? nullptr : zeros(edges, num_bins - 1);
}
void GxStatistics::setBinTable(const double* values) {
  change();
  if (values && num_bins > 1) edges = Values(values, values + num_bins - 1);
}

double* GxStatistics::covarianceAlloc(int32_t count) {
  change();
  return zeros(covariance, count);
}
void GxStatistics::setCovariance(const double* values) {
  change();
  // Copies as many values as covarianceAlloc() made room for; before that call, none.
  if (values) std::copy_n(values, covariance.size(), covariance.data());
}
void GxStatistics::addCovariance(const double* values) {
  add_positive(getCovariance(), values, getNumCovElems());
}

void GxStatistics::setIgnoreValues(int32_t count, const double* values) {
  change();
  // An empty list given here leaves the old one; reset() clears it.
  if (count > 0 && values) ignored = Values(values, values + count);
}
void GxStatistics::setIgnoreValues(const GxStatistics* other) {
  change();
  if (other && !other->ignored.empty()) ignored = other->ignored;
}

// --- The flat form ------------------------------------------------------------------------------

int64_t GxStatistics::size() const {
  const int64_t bins = std::max(num_bins, 0);
  const bool has_edges = bin_function == BinFunction_EXPLICIT && bins > 1;
  const auto list = [](const Values& values) {
    return 4 + 8 * static_cast<int64_t>(values.size());
  };
  // 40 is four doubles and two int32_t. Four explicit bins, two covariances and nothing to ignore
  // make 40 + 32 + 24 + 4 + 20 = 120.
  return 40 + 8 * bins + (has_edges ? 8 * (bins - 1) : 0) +
         (ignored.empty() && covariance.empty() ? 0 : list(ignored)) +
         (covariance.empty() ? 0 : list(covariance));
}

void GxStatistics::fields(Body& b) {
  b.each(minimum, maximum);
  double stored_mean = getMean(), stored_deviation = getStdDev();
  b.each(stored_mean, stored_deviation, bin_function, num_bins);
  const bool has_edges = bin_function == BinFunction_EXPLICIT && num_bins > 1;
  if (b.reading()) {
    if (!b.ok()) return;
    // The form holds neither count nor squares, so what is read counts as set, and the next added
    // value starts afresh.
    count = 0;
    added_mean = squares = 0;
    mean = stored_mean;
    deviation = stored_deviation;
    edges.clear();
    covariance.clear();
    ignored.clear();
    // Compared before memory is taken, so a wrong number can't ask for gigabytes; in int64_t the
    // product can't overflow.
    if (num_bins < 1 || 8 * int64_t{num_bins} > b.left()) return b.fail();
    if (has_edges) allocBinTable();
    zeros(histogram, num_bins);
  } else if (histogram.empty() || (has_edges && edges.empty())) {
    return b.fail();
  }
  if (has_edges) b.array(edges.data(), num_bins - 1);
  b.array(histogram.data(), num_bins);

  // The lists at the end. A reader stops where the bytes do, and does without a list that does not
  // fit.
  for (Values* list : {&ignored, &covariance}) {
    // The lists are told apart by their order alone, so covariances need the other list before
    // them, if only as a 0.
    const bool is_needed = !list->empty() || (list == &ignored && !covariance.empty());
    if (b.reading() ? b.left() == 0 : !is_needed) continue;
    auto size = static_cast<int32_t>(list->size());
    b(size);
    // zeros() throws below 1, so a stored 0 must not reach it.
    if (b.reading() && size > 0 && 8 * int64_t{size} <= b.left()) zeros(*list, size);
    b.array(list->data(), static_cast<int64_t>(list->size()));
  }
}

template class SerializedValue<GxStatistics>;
