// Types of numbers, and those of a row that is written.
#ifndef KOB_SERVER_STORE_DATABASE_NUMBERS_H_
#define KOB_SERVER_STORE_DATABASE_NUMBERS_H_

#include <cstdint>
#include <cstring>

#include "kob/column.h"
#include "own/database/statement.h"

namespace kob::store {

inline bool holds_whole_numbers(int32_t type) {
  return type == GX_INT16_TYPE || type == GX_INT32_TYPE || type == GX_INT64_TYPE;
}
inline bool holds_numbers(int32_t type) {
  return holds_whole_numbers(type) || type == GX_FLOAT32_TYPE || type == GX_FLOAT64_TYPE;
}
// Values of a row lie in its block at any address.
template <class T>
T value_at(const void* place) {
  T value;
  memcpy(&value, place, sizeof value);
  return value;
}

// False for a value of another type.
inline bool bind_number(Statement& statement, int place, int32_t type, const void* value) {
  switch (type) {
    case GX_INT16_TYPE:
      statement.bind(place, int64_t{value_at<int16_t>(value)});
      return true;
    case GX_INT32_TYPE:
      statement.bind(place, int64_t{value_at<int32_t>(value)});
      return true;
    case GX_INT64_TYPE:
      statement.bind(place, value_at<int64_t>(value));
      return true;
    case GX_FLOAT32_TYPE:
      statement.bind(place, double{value_at<float>(value)});
      return true;
    case GX_FLOAT64_TYPE:
      statement.bind(place, value_at<double>(value));
      return true;
    default:
      return false;
  }
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_NUMBERS_H_
