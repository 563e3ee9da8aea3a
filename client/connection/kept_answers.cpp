#include "client/connection/kept_answers.h"

namespace kob {

KeptAnswerHooks kept_answer_hooks;

int32_t changes_tables(Request& r, std::initializer_list<const WChar*> tables, int32_t status) {
  if (kept_answer_hooks.forget)
    for (const WChar* table : tables) kept_answer_hooks.forget(r.handle(), table);
  return status;
}

}  // namespace kob
