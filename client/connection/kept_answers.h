// Answers about tables that a folder above keeps (client/table/metadata_cache.h).
#ifndef KOB_CLIENT_CONNECTION_KEPT_ANSWERS_H_
#define KOB_CLIENT_CONNECTION_KEPT_ANSWERS_H_

#include <initializer_list>

#include "client/connection/request.h"

namespace kob {

struct KeptAnswerHooks {
  void (*after_create)(GX_CONNECTION* handle) = nullptr;
  void (*before_free)(GX_CONNECTION* handle) = nullptr;
  int32_t (*clear)(GX_CONNECTION* handle) = nullptr;
  void (*forget)(GX_CONNECTION* handle, const WChar* table) = nullptr;
  void (*after_begin)(GX_CONNECTION* handle) = nullptr;  // of a transaction
  void (*after_end)(GX_CONNECTION* handle) = nullptr;
};
extern KeptAnswerHooks kept_answer_hooks;

// Stands around every request that changes what is told of tables: that they are there, their
// columns, keys, rights and layers. Hands the status on.
//
//   return changes_tables(r, {from, to}, r.call(Command::TableRename, from, to));
//
// The answers go whatever the status is, since a link that breaks does not say what was done.
int32_t changes_tables(Request& r, std::initializer_list<const WChar*> tables, int32_t status);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_KEPT_ANSWERS_H_
