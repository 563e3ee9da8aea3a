// Indexes that are made anew beside all who use their table.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_REMADE_INDEXES_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_REMADE_INDEXES_H_

#include <string>
#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

// Is an index, by its `relname`, one that such work has left? Nobody uses it.
inline constexpr char kIsLeft[] = "relname ~ '_ccnew[0-9]*$'";
// `indexes` is "INDEX name" or "TABLE name", of this table. In a transaction others wait.
int32_t remake(Session& s, const std::string& indexes, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_REMADE_INDEXES_H_
