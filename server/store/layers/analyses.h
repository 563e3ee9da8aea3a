// What analyses of layers are made of in every database.
#ifndef KOB_SERVER_STORE_LAYERS_ANALYSES_H_
#define KOB_SERVER_STORE_LAYERS_ANALYSES_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// By which SQL computes a statistic (GX_SUM_STATS and its like) of a column, or null.
const char* function_of_statistic(int32_t type);
// " AND (...)", or nothing.
std::string also(const WChar* clause);
// The columns of shapes of a new table, which has those of a described query, are layers like their
// origin.
int32_t make_layers_like(Session& s, std::u16string_view table, const Cursor& result);
// Gives the client a statement, unless his clauses don't fit into it.
void answer_statement(Session& s, const std::string& sql);

// --- What each database does in its own way ---

// Makes a table with the columns and the rows of a query, which has been described.
int32_t copy_result(Session& s, std::u16string_view table, const Cursor& result);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_ANALYSES_H_
