// Since which release a server can do what several functions ask of it. What only one function wants
// to know stands there.
#ifndef KOB_BASE_PROTOCOL_RELEASES_H_
#define KOB_BASE_PROTOCOL_RELEASES_H_

#include <cstdint>

namespace kob {

enum Release : int32_t {
  kWideStates = 92004,    // ids of states have 64 bits
  kTolerances = 92007,    // coordinate references have cluster tolerances
  kWideIds = 103002,      // row ids have 64 bits, as have their counts
  kManyColumns = 106100,  // a table may have more than 500
  kLongNames = 106123,    // of columns and indexes
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_RELEASES_H_
