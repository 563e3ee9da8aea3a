// What PostgreSQL takes for one word is one to the server, which reads what clients say.
#include "tests/support/test_store.h"
#include "tests/support/tokens.h"

using kob::test::Rest;

TEST(PostgresqlTokens, AreThoseOfPostgresql) {
  const kob::test::TestStore store("");
  std::vector<Rest> rests = kob::test::random_rests(2'000);
  // No text there has a zero byte.
  std::erase_if(rests, [](const Rest& rest) { return rest.text.find('\0') != rest.text.npos; });
  // complaint runs a text as the rest of a CREATE UNIQUE command and returns the server's error
  // message, in which word_in looks for the word that was refused.
  std::string sql =
      "CREATE FUNCTION complaint(sql text) RETURNS text LANGUAGE plpgsql AS $$ BEGIN EXECUTE "
      "'CREATE UNIQUE ' || sql; RETURN ''; EXCEPTION WHEN OTHERS THEN RETURN SQLERRM; END $$;\n";
  constexpr char kDigits[] = "0123456789abcdef";
  for (const Rest& rest : rests) {
    std::string bytes;
    // The texts go out and come back as hexadecimal digits, two for each byte: 'a' is 61. So no
    // quote, backslash or line end in them can break the script, and each answer takes one line.
    for (const unsigned char c : rest.sql) bytes.append({kDigits[c >> 4], kDigits[c & 15]});
    sql += "SELECT encode(convert_to(complaint(convert_from('\\x" + bytes +
           "', 'UTF8')), 'UTF8'), 'hex');\n";
  }
  const std::string answers = store.psql(sql) + "\n";
  std::string refused;
  int count = 0;
  size_t begin = 0;
  for (const Rest& rest : rests) {
    const size_t end = answers.find('\n', begin);
    ASSERT_NE(end, answers.npos);
    std::string complaint;
    for (size_t i = begin; i < end; i += 2)
      complaint += static_cast<char>(std::stoi(answers.substr(i, 2), nullptr, 16));
    // This moves on before the next rest can be skipped, or the answers would no longer belong to
    // their rests.
    begin = end + 1;
    if (rest.place && rest.text == refused) continue;
    const auto word = kob::test::word_in(complaint);
    const bool is_read = word && *word != "\v";  // a blank to later releases
    refused = is_read ? "" : rest.text;
    if (is_read) kob::test::expect_word(rest, *word, "+-*/<>=~!@#%^&|`?:.0123456789xXbBuU'");
    count += is_read;
    if (HasFailure()) break;
  }
  // Without this the test would also pass if no message named a word.
  EXPECT_GT(count, 2'000);
}
