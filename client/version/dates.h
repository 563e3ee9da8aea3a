// Dates as parts of a request (request.h).
#ifndef KOB_CLIENT_VERSION_DATES_H_
#define KOB_CLIENT_VERSION_DATES_H_

#include "client/connection/request.h"

namespace kob {

// The argument chooses the direction: a value is copied and sent, a pointer is filled from the
// answer.
inline auto ole_date(double date) {
  return sent([date](CHANLSYS* channel) { return CH_write_oledate(channel, date); });
}
// The pointer is kept until the answer is read, so what it points at must live that long.
inline auto ole_date(double* date) {
  return received([date](CHANLSYS* channel) { return CH_read_oledate(channel, date); });
}
inline auto julian_day(double day) {
  return sent([day](CHANLSYS* channel) { return CH_write_juliandn(channel, day); });
}
inline auto julian_day(double* day) {
  return received([day](CHANLSYS* channel) { return CH_read_juliandn(channel, day); });
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_DATES_H_
