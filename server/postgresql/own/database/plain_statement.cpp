#include "own/database/plain_statement.h"

#include <algorithm>
#include <charconv>

#include "own/database/statement.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// Takes a text apart, as far as it is as expected.
class Reader {
 public:
  Reader(std::string_view sql, std::string_view postgis) : token_(sql), postgis_(postgis) {}
  bool is_at_end() const { return !token_ && !token_.is_open(); }

  bool take(std::string_view expected) {
    const bool is_there = token_ && *token_ == expected;
    if (is_there) token_.next();
    return is_there;
  }
  // In quotes, so that it is no word of SQL.
  bool take_name(std::string* name) {
    if (!token_ || (*token_)[0] != '"') return false;
    *name = *token_;
    token_.next();
    return true;
  }
  bool take_marker(std::vector<int>* numbers) {
    if (!token_ || (*token_)[0] != '$') return false;
    const std::string_view digits = (*token_).substr(1);
    const auto end = digits.data() + digits.size();
    const bool is_one = std::from_chars(digits.data(), end, numbers->emplace_back()).ptr == end;
    token_.next();
    return is_one;
  }
  // Bare names: "town"."name" would also call a function `name` for the rows of `town`.
  bool take_names(std::vector<std::string>* names) {
    do {
      if (!take_name(&names->emplace_back())) return false;
      if (take("AS") && !take("id")) return false;
    } while (take(","));
    return true;
  }
  bool take_markers() {
    std::vector<int> markers;
    do {
      if (!take_marker(&markers)) return false;
    } while (take(","));
    return true;
  }
  // ::gis.geometry OPERATOR(gis.&&) gis.ST_MakeEnvelope($1::float8, $2::float8, $3::float8,
  // $4::float8, 0)
  bool take_window() {
    const auto take_all = [this](std::initializer_list<std::string_view> words) {
      return std::ranges::all_of(words, [this](std::string_view word) { return take(word); });
    };
    std::vector<int> sides;
    bool is_there = take_all({":", ":", postgis_, ".", "geometry", "OPERATOR", "(", postgis_, ".",
                              "&", "&", ")"}) &&
                    take_all({postgis_, ".", "ST_MakeEnvelope", "("});
    for (int i = 0; i < 4; ++i)
      is_there = is_there && take_marker(&sides) && take_all({":", ":", "float8", ","});
    return is_there && take_all({"0", ")"});
  }
  bool take_table(std::string* table) {
    std::string schema, name;
    if (!take_name(&schema) || !take(".") || !take_name(&name)) return false;
    *table = schema + "." + name;
    return true;
  }
  // "id" = $1
  // "id" >= $1 AND "id" <= $2 ORDER BY 1
  // "public"."towns"."shape", and take_window()
  bool take_condition(PlainStatement* statement) {
    std::string first, second;
    if (!take("WHERE") || !take_name(&first)) return false;
    statement->key = first;
    std::vector<int>* const keys = &statement->keys;
    if (take("=")) return take_marker(keys);
    if (take(">"))
      return take("=") && take_marker(keys) && take("AND") && take(first) && take("<") &&
             take("=") && take_marker(keys) && take("ORDER") && take("BY") && take("1");
    statement->kind = PlainStatement::Kind::kWindow;
    statement->key.clear();
    return take(".") && take_name(&second) && first + "." + second == statement->table &&
           take(".") && take_name(&first) && take_window();
  }

 private:
  Tokens token_;
  const std::string_view postgis_;
};

bool read_selection(Reader& sql, PlainStatement* statement) {
  std::vector<std::string> columns;
  return sql.take_names(&columns) && sql.take("FROM") && sql.take_table(&statement->table) &&
         sql.take_condition(statement);
}

bool read_update(Reader& sql, PlainStatement* statement) {
  if (!sql.take_table(&statement->table) || !sql.take("SET")) return false;
  std::vector<int> values;
  do {
    if (!sql.take_name(&statement->written.emplace_back()) || !sql.take("=") ||
        !sql.take_marker(&values))
      return false;
  } while (sql.take(","));
  return sql.take_condition(statement);
}

bool read_deletion(Reader& sql, PlainStatement* statement) {
  return sql.take("FROM") && sql.take_table(&statement->table) && sql.take_condition(statement);
}

bool read_insertion(Reader& sql, PlainStatement* statement) {
  statement->kind = PlainStatement::Kind::kInsert;
  return sql.take("INTO") && sql.take_table(&statement->table) && sql.take("(") &&
         sql.take_names(&statement->written) && sql.take(")") && sql.take("VALUES") &&
         sql.take("(") && sql.take_markers() && sql.take(")");
}

// The table may have changed since anybody has looked, while a client goes on with his statement.
// So all who could do that are such whom everybody trusts, and what they do for their own use is no
// attack: its owner, whoever could give it triggers, also by a foreign key, and whoever could put
// another one in its place. For whole numbers PostgreSQL has operators that none fits better, and
// functions for windows may only lie in a schema that nobody else can put any into, or has while he
// could.
constexpr char kRunsNothing[] = R"(
    WITH trusted AS MATERIALIZED (SELECT r.oid FROM pg_catalog.pg_roles r WHERE rolsuper
      OR rolname IN (session_user, 'pg_database_owner') OR r.oid = (SELECT datdba
        FROM pg_catalog.pg_database WHERE datname = current_database())),
    closed AS MATERIALIZED (SELECT n.oid FROM pg_catalog.pg_namespace n
      WHERE nspowner IN (TABLE trusted) AND NOT EXISTS (SELECT 1 FROM aclexplode(nspacl)
        WHERE privilege_type = 'CREATE' AND grantee NOT IN (TABLE trusted)))
    SELECT current_setting('search_path'), (SELECT attname FROM pg_catalog.pg_attribute
        WHERE attrelid = c.oid AND attidentity <> '' AND NOT attisdropped)
    FROM pg_catalog.pg_class c WHERE c.oid = to_regclass(?1) AND relkind = 'r'
      AND relowner IN (TABLE trusted) AND relnamespace IN (TABLE closed)
      AND NOT EXISTS (SELECT 1 FROM aclexplode(relacl)
        WHERE privilege_type IN ('TRIGGER', 'REFERENCES') AND grantee NOT IN (TABLE trusted))
      AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_attribute, aclexplode(attacl)
        WHERE attrelid = c.oid AND privilege_type = 'REFERENCES' AND grantee NOT IN (TABLE trusted))
      AND relchecks = 0 AND NOT (relrowsecurity OR relhasrules
        OR relhastriggers OR relhassubclass OR relispartition)
      AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_attribute JOIN pg_catalog.pg_type t
        ON t.oid = atttypid WHERE attrelid = c.oid AND attnum > 0 AND NOT attisdropped
          AND (typtype <> 'b' OR typcategory = 'A' OR (atthasdef AND ?2::boolean)))
      AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_index WHERE indrelid = c.oid
        AND (indexprs IS NOT NULL OR indpred IS NOT NULL))
      AND (?4::text = '' OR EXISTS (SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = c.oid
        AND '"' || replace(attname::text, '"', '""') || '"' = ?4::text
        AND atttypid IN ('20'::oid, '21'::oid, '23'::oid)))
      AND NOT (?3::boolean AND (EXISTS (SELECT 1 FROM pg_catalog.pg_extension
          WHERE extname = 'postgis' AND extnamespace NOT IN (TABLE closed))
        OR EXISTS (SELECT 1 FROM pg_catalog.pg_proc
          WHERE proname = 'st_makeenvelope' AND proowner NOT IN (TABLE trusted))
        OR EXISTS (SELECT 1 FROM pg_catalog.pg_operator
          WHERE oprname = '&&' AND oprowner NOT IN (TABLE trusted)))))";

}  // namespace

std::optional<PlainStatement> plain_statement(std::string_view sql, std::string_view postgis) {
  Reader reader(sql, postgis);
  PlainStatement statement;
  const bool is_plain = reader.take("SELECT")   ? read_selection(reader, &statement)
                        : reader.take("UPDATE") ? read_update(reader, &statement)
                        : reader.take("DELETE")
                            ? read_deletion(reader, &statement)
                            : reader.take("INSERT") && read_insertion(reader, &statement);
  if (!is_plain || !reader.is_at_end()) return std::nullopt;
  return statement;
}

bool runs_nothing_of_others(StatementCache& ask, const PlainStatement& statement) {
  using Kind = PlainStatement::Kind;
  Statement found(&ask, kRunsNothing, {});
  found.bind(1, statement.table).bind(2, int64_t{!statement.written.empty()});
  found.bind(3, int64_t{statement.kind == Kind::kWindow}).bind(4, statement.key);
  if (!found.step()) return false;
  // Else others might have an operator there that comes before PostgreSQL's own.
  if (found.bytes(0).find("pg_catalog") != std::string_view::npos) return false;
  // The session remembers the last number that a table has given.
  const std::string counted = found.is_null(1) ? "" : quoted(found.text(1));
  return statement.kind != Kind::kInsert || counted.empty() ||
         std::ranges::find(statement.written, counted) != statement.written.end();
}

}  // namespace kob::store
