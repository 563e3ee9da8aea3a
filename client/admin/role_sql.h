// The SQL of roles. Names and texts of the caller are written so that they stay names and texts.
#ifndef KOB_CLIENT_ADMIN_ROLE_SQL_H_
#define KOB_CLIENT_ADMIN_ROLE_SQL_H_

#include <vector>

#include "base/system/text.h"

namespace kob {

// The DBMS's kind, and for SQL Server the first number of its version.
struct RoleSql {
  int32_t dbms;
  int32_t version = 0;

  bool is_known() const;
  // Gives a row when there is such a role. SQL Server fails when there is none.
  Text exists(TextView role) const;
  Text create(TextView role, TextView options) const;
  Text drop(TextView role) const;
  // Statements to run one after the other.
  std::vector<Text> grant(TextView role, const std::vector<TextView>& grantees,
                          bool admin_option) const;
  std::vector<Text> revoke(TextView role, const std::vector<TextView>& grantees, bool admin_option,
                           bool cascade) const;

 private:
  Text name(TextView text) const;
  Text names(const std::vector<TextView>& texts) const;
  std::vector<Text> change_members(TextView role, const std::vector<TextView>& members,
                                   TextView procedure, TextView verb) const;
};

}  // namespace kob

#endif  // KOB_CLIENT_ADMIN_ROLE_SQL_H_
