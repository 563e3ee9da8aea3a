// The values of a statement, as they were bound. They become texts, or bytes of their type, when
// they travel.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_VALUES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_VALUES_H_

#include <cstdint>
#include <string>
#include <string_view>

#include "own/database/cell.h"

namespace kob::store {

// How a marker is compared with what stands beside it. Of a whole number "x > 2.5" says the same as
// "x > 2", which an index knows.
enum class Compared : uint8_t {
  kNot,      // or nobody can tell
  kFromLow,  // "x > ?", "x <= ?": the whole number below tells the same
  kFromHigh,
  kAlike,  // "x = ?", "x <> ?": no whole number is one with a fraction
};

struct BoundValue {
  enum Kind : uint8_t { kNull, kWhole, kReal, kMoment, kText, kBytes };
  Kind kind = kNull;
  int64_t whole = 0;  // also of a moment: microseconds since 2000
  double real = 0;
  bool is_rounded = false;  // then a number is `whole`
  std::string own;          // a text, or bytes that were not lent
  std::string_view lent;    // bytes

  // With a zero behind it, for a marker of this type, if that is known. Bytes stay what they are.
  const char* as_text(uint32_t type = 0);
  // That of a marker which takes this value, where it usually has `type`.
  uint32_t type_for(uint32_t type) const;
  // For a marker that usually takes whole numbers of this type: finds one that tells the same.
  void round(Compared how, uint32_t type);
};

// As values travel: the highest byte comes first.
template <class T>
void append_number(std::string& bytes, T number) {
  const T turned = number_at<T>(reinterpret_cast<const char*>(&number));
  bytes.append(reinterpret_cast<const char*>(&turned), sizeof turned);
}

// "{a0eebc99-...}" as 16 bytes. False for a text that is none.
bool read_uuid(std::string_view text, std::string* bytes);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_VALUES_H_
