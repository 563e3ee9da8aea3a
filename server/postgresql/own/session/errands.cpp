#include "own/session/errands.h"

#include "own/database/own_sql.h"
#include "own/session/catalogue.h"
#include "server/store/database/texts.h"
#include "server/store/session/names.h"
#include "server/store/versions/base_rows.h"

namespace kob::store {

// An errand is the making of an index, on a temporary table that belongs to the owner of the other
// one. While PostgreSQL computes what is in the index it has the rights of that owner alone. It
// then refuses to change roles, to put anything off until the commit, and to leave prepared
// statements or tables in the session; and takes back all settings. Functions in an index must
// always give the same, so kob_go() says that it does.
//
// It is a second wall behind kob_is_bare(), and not enough by itself: functions that ran there
// could open cursors, free advisory locks, or have other functions compiled with types of theirs.
//
// What comes back lies in a table of the user, where the owner may only add rows. Things in the
// temporary schema would stay, and names mean these before all others.
std::string errands_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_needs_errand(relation oid) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT rolsuper FROM pg_roles WHERE rolname = current_user)
    -- Nobody trusts the owner of one that has gone meanwhile.
    AND NOT kob_store.kob_trusts((SELECT relowner FROM pg_class WHERE oid = relation));
END $$;

-- With the search path of the session, in which operators are found: all else has its full name here.
-- Numbers of the first row, or how many rows the last statement has changed.
CREATE OR REPLACE FUNCTION kob_store.kob_work(what text, given double precision[], path text, asks boolean,
  put_off text) RETURNS void LANGUAGE plpgsql AS $$
DECLARE
  numbers bigint[];
  changed bigint;
BEGIN
  IF path <> '' THEN PERFORM pg_catalog.set_config('search_path', path, true); END IF;
  -- Entries of branches get their moment at the commit, or at once (branch_sql.cpp).
  IF put_off <> '' THEN EXECUTE pg_catalog.format('SET CONSTRAINTS %s IMMEDIATE', put_off); END IF;
  IF asks THEN
    EXECUTE what INTO numbers USING given[1], given[2];
  ELSE
    EXECUTE what USING given[1], given[2];
    GET DIAGNOSTICS changed = ROW_COUNT;
    numbers := ARRAY[changed];
  END IF;
  INSERT INTO pg_temp.kob_answer VALUES (numbers);
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_go(what text, given double precision[], path text, asks boolean,
  put_off text) RETURNS boolean LANGUAGE plpgsql IMMUTABLE AS $$
BEGIN
  PERFORM kob_store.kob_work(what, given, path, asks, put_off);
  RETURN true;
END $$;

-- Whoever looks for what holds up others finds the one who waits. So the error tells whose table it is.
CREATE OR REPLACE FUNCTION kob_store.kob_tell_slow(relation regclass) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RAISE query_canceled USING MESSAGE = format('it took too long in %s, which belongs to %s and may have '
    'conditions or indexes that are slow', relation,
    (SELECT pg_get_userbyid(relowner) FROM pg_class WHERE oid = relation));
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_run_errand(relation regclass, what text, given double precision[],
  path text, asks boolean)
RETURNS bigint[] LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp
SET client_min_messages = warning AS $$
DECLARE
  owner CONSTANT name := (SELECT pg_get_userbyid(relowner) FROM pg_class WHERE oid = relation);
  put_off CONSTANT text := (SELECT format('%I.%I', nspname, conname) FROM kob_store.kob_registry
    JOIN pg_constraint ON conname = 'kob_settle_' || reg_id
    JOIN pg_class c ON c.oid = conrelid AND c.relname = 'kob_unsettled_' || reg_id
    JOIN pg_class t ON t.oid = changes_id AND t.relnamespace = c.relnamespace
    JOIN pg_namespace n ON n.oid = connamespace WHERE table_id = relation LIMIT 1);
  temporary bigint;
  answer bigint[];
BEGIN
  CREATE TEMPORARY TABLE kob_answer (numbers bigint[]);
  CREATE TEMPORARY TABLE kob_errand (what text, given double precision[], path text, asks boolean,
    put_off text);
  -- On the errand "$user" would be the owner, with functions that may fit better.
  INSERT INTO kob_errand VALUES (what, given, replace(path, '"$user"', quote_ident(current_user)), asks, put_off);
  EXECUTE format('GRANT INSERT ON kob_answer TO %1$I; ALTER TABLE kob_errand OWNER TO %1$I', owner);
  temporary := (SELECT count(*) FROM pg_depend WHERE refclassid = 'pg_namespace'::regclass
    AND refobjid = pg_my_temp_schema());
  BEGIN
    CREATE INDEX ON kob_errand (kob_store.kob_go(what, given, path, asks, put_off));
  EXCEPTION WHEN query_canceled THEN
    PERFORM kob_store.kob_tell_slow(relation);
  END;
  IF temporary <> (SELECT count(*) FROM pg_depend WHERE refclassid = 'pg_namespace'::regclass
    AND refobjid = pg_my_temp_schema())
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('%s has functions that leave temporary things',
      relation);
  END IF;
  IF put_off <> '' THEN EXECUTE format('SET CONSTRAINTS %s DEFERRED', put_off); END IF;
  SELECT numbers INTO answer FROM kob_answer;
  DROP TABLE kob_errand, kob_answer;
  RETURN answer;
END $$;
)";
}

bool sends_errands(Session& s) {
  return s.database.is_superuser() && has_catalogue(s);
}

namespace {

// Where SQL finds the `table_id` of the one to whose owner somebody may go.
std::string registered(int32_t registration) {
  return "kob_registry WHERE reg_id = " + std::to_string(registration);
}
std::string named(std::u16string_view table) {
  return "(SELECT to_regclass(" + as_value(from_utf8(quoted_table(table))) +
         ") AS table_id) named WHERE table_id IS NOT NULL";
}

bool needs_errand(Session& s, const std::string& to) {
  if (!sends_errands(s)) return false;
  Statement row = ask_catalogue(s, "SELECT kob_store.kob_needs_errand(table_id) FROM " + to);
  return !row.ok() || !row.step() || row.number(0);
}

// Conditions of the owner may take days, while others wait for whoever is on the errand.
constexpr char kLimit[] =
    "SELECT set_config('kob.limit', current_setting('statement_timeout'), true), "
    "set_config('statement_timeout', CASE WHEN current_setting('statement_timeout')::interval "
    "BETWEEN '1ms' AND '2min' THEN current_setting('statement_timeout') ELSE '2min' END, true)";
constexpr char kFormerLimit[] =
    "SELECT set_config('statement_timeout', current_setting('kob.limit'), true)";

// The numbers that it brings, if there are any; or nothing when it fails, which is
// noted. Operators are found by the search path that the session has.
std::vector<int64_t> send(Session& s, const std::string& to, const std::string& what,
                          const std::vector<double>& moments, bool asks) {
  std::string given;
  for (const double moment : moments) add_to(given, digits_of(moment), ",");
  const bool has_limit = s.database.in_transaction() && s.database.run(kLimit);
  std::vector<int64_t> numbers;
  Statement answer = ask_catalogue(
      s, std::string("SELECT \"pg_catalog\".unnest(kob_store.kob_run_errand(table_id, ?1::text, "
                     "?2::double precision[], current_setting('search_path'), ") +
             (asks ? "true" : "false") + ")) FROM " + to);
  answer.bind(1, std::string_view(s.database.own_sql(what).sql))
      .bind(2, std::string_view("{" + given + "}"));
  while (answer.step()) numbers.push_back(answer.number(0));
  const bool is_done = answer.is_done();
  answer.reset();
  if (is_done && has_limit) s.database.run(kFormerLimit);
  return numbers;
}

std::vector<int64_t> ask(Session& s, const std::string& to, const std::string& query) {
  if (!needs_errand(s, to)) return numbers_as_user(s, query);
  return send(s, to,
              "SELECT ARRAY(SELECT value::bigint FROM json_each_text((SELECT row_to_json(kob_row) "
              "FROM (" +
                  query + ") kob_row)))",
              {}, true);
}

}  // namespace

int32_t run_in_table(Session& s, int32_t registration, const std::string& sql,
                     const std::vector<double>& moments, int64_t* count) {
  s.written.registrations.insert(registration);
  const std::string to = registered(registration);
  if (!needs_errand(s, to)) return run_as_user(s, sql, moments, count);
  const std::vector<int64_t> answer = send(s, to, sql, moments, false);
  if (answer.empty()) return s.heed(GXE_TABLE_NOT_FOUND);
  if (count) *count = answer[0];
  s.written.num_rows += answer[0];  // PostgreSQL has told no other number
  return GXE_SUCCESS;
}

std::vector<int64_t> numbers_in_table(Session& s, int32_t registration, const std::string& query) {
  return ask(s, registered(registration), query);
}
std::vector<int64_t> numbers_in_table(Session& s, std::u16string_view table,
                                      const std::string& query) {
  return ask(s, named(table), query);
}

}  // namespace kob::store
