// The order in which a server lists its databases, and what it means.
#ifndef KOB_CLIENT_CONNECTION_DATABASES_H_
#define KOB_CLIENT_CONNECTION_DATABASES_H_

#include <vector>

#include "client/connection/connection.h"

namespace kob {

// What the places in a server's list say.
DatabaseNames names_from_list(const std::vector<Text>& list, int32_t dbms);
// The list as applications get it: without the names that only stand there for their place.
void tidy_databases(std::vector<Text>* list, int32_t dbms, int32_t release);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_DATABASES_H_
