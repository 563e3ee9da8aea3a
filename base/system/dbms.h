// The kinds of databases, by numbers that applications, servers and files know.
#ifndef KOB_BASE_SYSTEM_DBMS_H_
#define KOB_BASE_SYSTEM_DBMS_H_

#include <cstdint>

namespace kob {

enum Dbms : int32_t {
  kUnknownDbms = -1,
  kOracle = 1,
  kInformix = 2,
  kSybase = 3,
  kSqlServer = 5,
  kDravola = 6,
  kDb2 = 8,
  kPostgresql = 11,
  kDb2Zos = 12,
  kTeradata = 14,
  kSqlite = 15,
  kHana = 16,
  kAltibase = 17,
  kDameng = 18,
  kBigquery = 19,
  kRedshift = 20,
  kSnowflake = 21
};

// Those of which the servers are this system's own.
constexpr bool is_our_server(int32_t dbms) {
  return dbms == kSqlite || dbms == kPostgresql;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_DBMS_H_
