// What SQLite takes for one word is one to the server, which reads and changes what clients say.
#include "tests/support/tokens.h"

#include <sqlite3.h>

#include <map>

using kob::test::Rest;

TEST(Tokens, AreThoseOfSqlite) {
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(":memory:", &database), SQLITE_OK);
  std::string refused;  // the last text of which SQLite reads no more
  int count = 0;
  for (const Rest& rest : kob::test::random_rests(10'000)) {
    if (rest.place && rest.text == refused) continue;
    sqlite3_stmt* statement = nullptr;
    ASSERT_NE(sqlite3_prepare_v2(database, ("CREATE UNIQUE " + rest.sql).c_str(), -1, &statement,
                                 nullptr),
              SQLITE_OK);
    const auto word = kob::test::word_in(sqlite3_errmsg(database));
    refused = word ? "" : rest.text;
    if (word) kob::test::expect_word(rest, *word, "<>=!|-");
    count += word.has_value();
    if (HasFailure()) break;
  }
  EXPECT_GT(count, 10'000);
  sqlite3_close(database);
}
