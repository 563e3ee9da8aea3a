#include "client/table/column_parts.h"

#include <gtest/gtest.h>

#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// Whoever gets GXE_OUT_OF_MEMORY knows of no transaction that he would have to end.
TEST(Transactions, OfTheLibraryEndWhereMemoryDoes) {
  ScriptedConnection connection({expects(Command::BeginTransaction), sends(0),
                                 expects(Command::RollbackTransaction), sends(0)});
  const auto work = []() -> int32_t { throw std::bad_alloc(); };
  EXPECT_EQ(request(connection.handle(), [&](Request& r) { return in_transaction(r, work); }),
            GXE_OUT_OF_MEMORY);
}

}  // namespace
}  // namespace kob
