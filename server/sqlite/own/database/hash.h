#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_HASH_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_HASH_H_

#include <cstdint>
#include <string_view>

namespace kob::store {

// FNV-1a in 64 bits, of a text or of one behind another. Clients and files keep what it gives, so
// it must never become another.
inline uint64_t hash_of(std::string_view bytes, uint64_t before = 14695981039346656037u) {
  for (const char c : bytes) before = (before ^ static_cast<uint8_t>(c)) * 1099511628211u;
  return before;
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_HASH_H_
