// What the server's own SQL calls in PostgreSQL gets its schema, and nothing else does.
#include "own/database/full_names.h"

#include <gmock/gmock.h>

using kob::store::with_full_names;

namespace {

// "@max(a)" and "a @=) b" have their schema.
std::string with_signs(std::string sql) {
  const auto replace = [&sql](std::string_view what, std::string_view with) {
    for (size_t at = 0; (at = sql.find(what, at)) != sql.npos;) sql.replace(at, what.size(), with);
  };
  replace("  ", " ");
  replace("OPERATOR(pg_catalog.", "@");
  replace("pg_catalog.", "@");
  return sql;
}

}  // namespace

TEST(FullNames, AreThoseOfFunctionsAndOperators) {
  const std::pair<const char*, const char*> cases[] = {
      {"SELECT max(a), -b FROM t WHERE a >= 1 + b", "SELECT @max(a), -b FROM t WHERE a @>=) 1 + b"},
      {"SELECT a->>'=' = coalesce(lower(b), 'x'), \"max\"(a), s.max(a) FROM unnest($1) t(a)",
       "SELECT a @->>)'=' @=) coalesce(@lower(b), 'x'), \"max\"(a), s.max(a) FROM @unnest($1) "
       "t(a)"},
      // Types and names of columns look like functions.
      {"SELECT a::numeric(9, 2), CAST(a AS varchar(9)), a::character varying(9) FROM f(1) AS r(id)",
       "SELECT a::numeric(9, 2), CAST(a AS varchar(9)), a::character varying(9) FROM @f(1) AS "
       "r(id)"},
      {"SELECT 1 WHERE a IN (SELECT b) OR a IN ('1', '2') OR a NOT IN (SELECT b)",
       "SELECT 1 WHERE a @=) ANY (SELECT b) OR a IN ('1', '2') OR a NOT IN (SELECT b)"},
      // Columns get values, which may compare.
      {"UPDATE t SET a = b = c, d = f(e, g = h) WHERE i = 1; SELECT a = 1",
       "UPDATE t SET a = b @=) c, d = @f(e, g @=) h) WHERE i @=) 1; SELECT a @=) 1"},
      {"INSERT INTO t (a) VALUES (f(1)) ON CONFLICT (a) DO UPDATE SET a = 1 WHERE t.a <> 2",
       "INSERT INTO t (a) VALUES (@f(1)) ON CONFLICT (a) DO UPDATE SET a = 1 WHERE t.a @<>) 2"},
      // Definitions declare things, but have queries, too.
      {"SET a = f(1); CREATE TABLE t (a varchar(9)) WITH (b = 1); CREATE VIEW v AS SELECT f(a = 1)",
       "SET a = f(1); CREATE TABLE t (a varchar(9)) WITH (b = 1); CREATE VIEW v AS SELECT @f(a @=) "
       "1)"},
      {"ALTER TABLE t ADD FOREIGN KEY (a) REFERENCES u ON DELETE CASCADE, ADD CHECK (f(a) = 1)",
       "ALTER TABLE t ADD FOREIGN KEY (a) REFERENCES u ON DELETE CASCADE, ADD CHECK (f(a) = 1)"},
      {"WITH gone AS (DELETE FROM t WHERE a = 1 RETURNING a) TABLE gone",
       "WITH gone AS (DELETE FROM t WHERE a @=) 1 RETURNING a) TABLE gone"},
      // What PostgreSQL writes for views.
      {"WITH a(b) AS (SELECT f(c => 1)), d(e) AS MATERIALIZED (TABLE a) SELECT 1 FROM f(1) WITH "
       "ORDINALITY h(i, j)",
       "WITH a(b) AS (SELECT @f(c => 1)), d(e) AS MATERIALIZED (TABLE a) SELECT 1 FROM @f(1) WITH "
       "ORDINALITY h(i, j)"},
      // Clients find functions and operators as they do by themselves.
      {"SELECT f(1) WHERE (/*client<*/f(a) = 1/*>client*/) AND f(a) = 1",
       "SELECT @f(1) WHERE (/*client<*/f(a) = 1/*>client*/) AND @f(a) @=) 1"},
      {"/*client<*//*+ SeqScan(t) *//*>client*/ SELECT f(1)",
       "/*+ SeqScan(t) *//*>client*/ SELECT @f(1)"},
      {"/*client<*//*+ SeqScan(t) */ SELECT f(1) = 2", "/*+ SeqScan(t) */ SELECT f(1) = 2"},
  };
  for (const auto& [sql, expected] : cases) EXPECT_EQ(with_signs(with_full_names(sql)), expected);
}
