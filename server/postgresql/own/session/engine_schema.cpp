#include "own/session/engine_schema.h"

#include <utility>

#include "own/session/presence.h"

namespace kob::store {
namespace {

// Owner and name as PostgreSQL has them now, whoever has renamed the table.
constexpr char kTable[] =
    " JOIN pg_catalog.pg_class ON pg_class.oid = table_id JOIN pg_catalog.pg_namespace ON "
    "pg_namespace.oid = relnamespace";
constexpr char kNames[] =
    "current_database()::varchar(128) AS database_name, nspname::varchar(128) AS owner, "
    "relname::varchar(128) AS table_name";

// The same of a column that stands with its place, whoever has renamed that.
std::string present_column(const std::string& column, const std::string& place) {
  return "coalesce((SELECT attname::text FROM pg_catalog.pg_attribute WHERE attrelid = table_id "
         "AND "
         "attnum = " +
         place + " AND NOT attisdropped), " + column + ")::varchar(128) AS " + column;
}

// The locks of one kind (LockKind) whose sessions are there, each with its own columns.
std::string locks_view(const std::string& name, const char* kinds, const std::string& columns) {
  return "CREATE OR REPLACE VIEW kob." + name +
         " AS SELECT session::integer AS kob_id, taken AT TIME ZONE 'UTC' AS lock_time, " +
         columns + " FROM kob_store.kob_locks l WHERE kind IN (" + kinds + ") AND " +
         Presence::is_there_sql("session::oid") + ";";
}

// In the letters of those who read them: 'E' for what nobody else may have, 'S' for what is shared,
// and 'Y' for what a session has without asking.
std::string lock_views_sql() {
  const std::string type = "CASE WHEN is_exclusive THEN 'E' ELSE 'S' END AS lock_type";
  return
      // Of layers they take it the other way: 'E' is a lock that only keeps others from writing.
      locks_view("kob_layer_locks", "3",
                 "number::integer AS layer_id, CASE WHEN is_exclusive THEN 'S' ELSE 'E' END AS "
                 "lock_type, 'Y'::text AS autolock, CASE WHEN minx <= maxx THEN minx END AS minx, "
                 "CASE WHEN minx <= maxx THEN miny END AS miny, CASE WHEN minx <= maxx THEN maxx "
                 "END AS maxx, CASE WHEN minx <= maxx THEN maxy END AS maxy") +
      locks_view("kob_table_locks", "1",
                 "(SELECT min(reg_id)::integer FROM kob_store.kob_registry r WHERE r.table_id = "
                 "l.table_id) AS registration_id, " +
                     type) +
      locks_view(
          "kob_state_locks", "5",
          "number AS state_id, CASE object WHEN 'automatic' THEN 'Y' ELSE 'N' END AS autolock, " +
              type) +
      // Versions are objects of type 1; those of applications have "application.type".
      locks_view(
          "kob_object_locks", "4, 6",
          "number::integer AS object_id, CASE kind WHEN 4 THEN 1 ELSE split_part(object, "
          "'.', 2)::integer END AS object_type, CASE kind WHEN 4 THEN 0 ELSE "
          "split_part(object, '.', 1)::integer END AS application_id, 'N'::text AS autolock, " +
              type) +
      "CREATE OR REPLACE VIEW kob.kob_process_information AS SELECT pid AS kob_id, "
      "usename::varchar(128) AS owner FROM pg_catalog.pg_stat_activity WHERE " +
      Presence::is_there_sql("pg_stat_activity.pid::oid") + ";";
}

}  // namespace

// Everybody sees what he could see in the tables themselves. Who brings a store to a new format may
// have lost the right to make schemas, which IF NOT EXISTS would want all the same.
std::string engine_schema_sql() {
  const std::string names = kNames, table = kTable;
  return "DO $$ BEGIN IF to_regnamespace('kob') IS NULL THEN CREATE SCHEMA kob; END IF; END $$;"
         // Its owner could put others in the place of these views.
         "DO $$ BEGIN IF NOT EXISTS (SELECT 1 FROM pg_catalog.pg_namespace kob JOIN "
         "pg_catalog.pg_namespace store USING (nspowner) WHERE kob.nspname = 'kob' AND "
         "store.nspname = 'kob_store') THEN RAISE 'the schema \"kob\" belongs to somebody else "
         "than \"kob_store\"'; END IF; END $$;"
         "CREATE OR REPLACE VIEW kob.kob_layers AS SELECT layer_id::integer, " +
         names + ", " + present_column("spatial_column", "column_place") +
         " FROM kob_store.kob_layers" + table +
         ";CREATE OR REPLACE VIEW kob.kob_table_registry AS SELECT reg_id::integer AS "
         "registration_id, " +
         names + ", " + present_column("rowid_column", "rowid_place") +
         ", description::varchar(65), object_flags::integer, "
         "registration_date::integer, config_keyword::varchar(32), minimum_id::integer FROM "
         "kob_store.kob_registry" +
         table +
         ";CREATE OR REPLACE VIEW kob.kob_version_history AS SELECT release, description, "
         "last_upgraded FROM "
         "kob_store.kob_formats;" +
         lock_views_sql();
}

// An entry that the views can't show would keep everybody from all others.
std::string shown_values_sql() {
  std::string sql;
  for (const auto& [table, condition] : {
           std::pair("kob_registry",
                     "(object_flags::integer, registration_date::integer, minimum_id::integer) IS "
                     "NOT NULL"),
           std::pair("kob_versions", "(flags::integer, parent_version_id::integer) IS NOT NULL"),
           std::pair("kob_branches",
                     "flags::integer IS NOT NULL AND least(creation_time, branch_moment, "
                     "ancestor_moment, previous_ancestor_moment, reconcile_moment, "
                     "validation_moment) >= 0 AND greatest(creation_time, branch_moment, "
                     "ancestor_moment, previous_ancestor_moment, reconcile_moment, "
                     "validation_moment) < 1e8"),
           std::pair("kob_branch_edits", "moment >= 0 AND moment < 1e8"),
           std::pair("kob_locks",
                     "CASE WHEN kind IN (3, 4) THEN number::integer IS NOT NULL WHEN kind = 6 THEN "
                     "(number::integer, split_part(object, '.', 1)::integer, split_part(object, "
                     "'.', 2)::integer) IS NOT NULL ELSE true END"),
       })
    sql += std::string("ALTER TABLE kob_store.") + table + " ADD CONSTRAINT kob_shown CHECK (" +
           condition + ");";
  return sql;
}

}  // namespace kob::store
