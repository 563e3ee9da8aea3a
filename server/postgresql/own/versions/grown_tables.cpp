#include "own/versions/grown_tables.h"

#include <utility>

#include "own/session/catalogue.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/session.h"
#include "server/store/versions/base_rows.h"

namespace kob::store {

// Only its owner may analyze a table, or that of the database, who mostly owns the store. Nobody
// waits for a lock, not even to see how large a table is.
std::string grown_tables_sql() {
  return R"(
-- Those that have grown by a tenth since, with their edits and their histories. Somebody waits: so it looks
-- at few rows, and only at columns by which tables are joined. Shapes alone would take longer than most
-- changes. PostgreSQL still does the rest by itself, since it takes a table for analyzed only when all of it was.
CREATE OR REPLACE FUNCTION kob_store.kob_analyze_grown(registrations bigint[]) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET lock_timeout = 50 SET client_min_messages = error
SET default_statistics_target = 10 AS $$
DECLARE
  relation regclass;
  known bigint;
BEGIN
  FOR relation, known IN SELECT c.oid, relpages FROM kob_store.kob_registry LEFT JOIN kob_store.kob_archives
      USING (reg_id) JOIN pg_class c ON c.oid IN (table_id, changes_id, history_id)
    WHERE reg_id = ANY (registrations) AND relkind = 'r' AND (pg_has_role(relowner, 'USAGE')
      OR pg_has_role((SELECT datdba FROM pg_database WHERE datname = current_database()), 'USAGE'))
  LOOP
    BEGIN
      IF pg_relation_size(relation) / current_setting('block_size')::bigint > known * 1.1 + 5
        AND kob_store.kob_is_safe(relation, false)
      THEN
        EXECUTE format('ANALYZE (SKIP_LOCKED) %s%s', relation, (
          SELECT ' (' || string_agg(DISTINCT quote_ident(attname), ', ') || ')' FROM pg_index
            JOIN pg_class i ON i.oid = indexrelid JOIN pg_am a ON a.oid = relam AND amname = 'btree'
            JOIN pg_attribute ON attrelid = indrelid AND attnum = ANY (indkey) WHERE indrelid = relation));
      END IF;
    EXCEPTION WHEN lock_not_available THEN  -- whoever has it changes the table
    END;
  END LOOP;
END $$;
-- For who may move DEFAULT: it keeps tables of others from being altered until his transaction ends.
CREATE OR REPLACE FUNCTION kob_store.kob_analyze_as_store(registrations bigint[]) RETURNS void LANGUAGE plpgsql
SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
DECLARE caller CONSTANT name := coalesce(nullif(current_setting('role'), 'none'), session_user);
BEGIN
  IF EXISTS (SELECT 1 FROM kob_store.kob_registry WHERE has_table_privilege(caller, table_id, 'INSERT, UPDATE, DELETE'))
  THEN
    PERFORM kob_store.kob_analyze_grown(registrations);
  END IF;
END $$;
)";
}

void forget_plan(Statement& question) {
  if (question.ok()) question.get()->is_for_once = true;
}

// Whoever has moved DEFAULT has written histories, also of tables that he has never named.
void analyze_grown(Session& s) {
  constexpr int64_t kMany = 1000;
  const bool publishes =
      s.command == Command::VersionChangeState || s.command == Command::VersionChangeStateInTrans;
  WrittenTables& written = s.written;
  const int64_t num_rows = s.database.num_changed_ever() + written.num_rows;
  if (publishes && !s.has_failed) written.may_have_histories = true;
  const bool has_many = !written.registrations.empty() && num_rows - written.num_analyzed >= kMany;
  if ((!has_many && !written.may_have_histories) || s.database.in_transaction() ||
      s.database.has_failure() || s.database.backend().is_lost() || s.database.is_read_only())
    return;
  std::string list;
  for (const int32_t registration : written.registrations)
    list += (list.empty() ? "" : ",") + std::to_string(registration);
  written.num_analyzed = num_rows;
  Statement analyze = ask_catalogue(
      s,
      "SELECT kob_store.kob_analyze_grown(given), kob_store.kob_analyze_as_store(given) FROM "
      "(SELECT ARRAY(SELECT reg_id FROM kob_registry WHERE reg_id = ANY (?1::bigint[]) OR (?2 <> 0 "
      "AND changes_id IS NOT NULL AND reg_id IN (SELECT reg_id FROM kob_archives))) AS given) "
      "tables WHERE given::text <> '{}'::text");
  analyze.leave_nothing();
  analyze.bind(1, std::string_view("{" + list + "}"));
  analyze.bind(2, int64_t{std::exchange(written.may_have_histories, false)});
  // It changes no row, and the client's work is done.
  if (!analyze.run()) s.database.forget_failure();
}

}  // namespace kob::store
