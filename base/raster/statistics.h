// The statistics of a band.
#ifndef KOB_BASE_RASTER_STATISTICS_H_
#define KOB_BASE_RASTER_STATISTICS_H_

#include "base/raster/array.h"
#include "base/raster/serialize.h"

// The flat form of statistics: minimum, maximum, mean, standard deviation; function and number of
// the bins (32 bits each); with BinFunction_EXPLICIT the edges between bins; the histogram. Then,
// when there are any: the number of values to ignore and these; the number of covariances and
// these. The first number is there, as 0, when only the second list is.
class GX_CLASS GxStatistics : public SerializedValue<GxStatistics> {
 public:
  static constexpr int32_t BinFunction_AUTO = 1, BinFunction_DIRECT = 2, BinFunction_LINEAR = 3,
                           BinFunction_LOGARITHM = 4, BinFunction_EXPLICIT = 5;

  GxStatistics() = default;
  GxStatistics(const GxStatistics& other) = default;
  GxStatistics& operator=(const GxStatistics& other) = default;
  void set(const GxStatistics* other);

  // Values to ignore are not added, nor is what is no number.
  void add(double value);
  void add(int32_t value) { add(static_cast<double>(value)); }
  void add(GxStatistics& other);
  // Elements above 0 are added to those that are here.
  void addHistogram(const double* values);
  void addCovariance(const double* values);
  void clear();  // what was added
  void reset();  // everything but the stored mean and deviation

  // As stored, or of the values that were added.
  double getMean() const;
  double getStdDev() const;  // of a sample
  double getMin() const { return minimum; }
  double getMax() const { return maximum; }
  void setMin(double value) { change(), minimum = value; }
  void setMax(double value) { change(), maximum = value; }
  void setMean(double value) { change(), mean = value; }
  void setStdDev(double value) { change(), deviation = value; }

  int32_t getBinType() const { return bin_function; }
  int32_t getNumBins() const { return num_bins; }
  void setBins(int32_t function, int32_t count);  // what was in other bins is gone

  // Arrays that are not there are null. The alloc functions give one of zeros.
  double* getHistogram() { return change(), at(histogram); }
  double* histogramAlloc(int32_t bins);
  void setHistogram(const double* values);  // as many as there are bins
  double* getBinTable() { return change(), at(edges); }
  double* allocBinTable();  // between the bins: one fewer
  // The size of the flat form, without the length in front.
  int32_t getSerializedSize() const;
  void setBinTable(const double* values);

  int32_t getNumCovElems() const { return static_cast<int32_t>(covariance.size()); }
  double* getCovariance() { return change(), at(covariance); }
  double* covarianceAlloc(int32_t count);
  void setCovariance(const double* values);

  int32_t getNumIgnoreValues() const { return static_cast<int32_t>(ignored.size()); }
  double* getIgnoreValues() { return change(), at(ignored); }
  void addIgnoreValue(double value) { change(), ignored.push_back(value); }
  void setIgnoreValues(int32_t count, const double* values);
  void setIgnoreValues(const GxStatistics* other);

 private:
  friend SerializedValue<GxStatistics>;
  using Values = kob::raster::Array<double>;
  static constexpr bool kMayBePadded = false;
  void fields(kob::raster::Body& body);
  int64_t size() const;
  static double* zeros(Values& values, int64_t count);
  static double* at(Values& values) { return values.empty() ? nullptr : values.data(); }

  // The values that were added. The squares are those of the differences from the mean: sums of the
  // values' own squares lose all digits of large numbers that lie close together.
  int64_t count = 0;
  double added_mean = 0, squares = 0;
  double minimum = 0, maximum = 0;
  double mean = 0, deviation = 0;  // as they were stored
  int32_t bin_function = 0, num_bins = 0;
  Values histogram, edges, covariance, ignored;
};

#endif  // KOB_BASE_RASTER_STATISTICS_H_
