/*
 * Makes the script for the views in schema kob, which show the entries of kob_store with the
 * present owner and name of each table. The joins are inner ones, so an entry whose table has gone
 * from pg_class is not shown.
 */
#include "own/engine_schema.h"

namespace kob::store {
namespace {

// Owner and name as PostgreSQL has them now, whoever has renamed the table.
constexpr char kTable[] =
    " JOIN pg_catalog.pg_class ON pg_class.oid = table_id JOIN pg_catalog.pg_namespace ON "
    "pg_namespace.oid = relnamespace";
// Two views share these columns. CREATE OR REPLACE VIEW refuses to change the name, type or order
// of columns that a view already has; new ones can only go to its end.
constexpr char kNames[] =
    "current_database()::varchar(128) AS database_name, nspname::varchar(128) AS owner, "
    "relname::varchar(128) AS table_name";

}  // namespace

// Everybody sees what he could see in the tables themselves.
std::string engine_schema_sql() {
  const std::string names = kNames, table = kTable;
  // The grants come last, as ON ALL TABLES reaches only the views that exist by then.
  return "CREATE SCHEMA IF NOT EXISTS kob;"
         "CREATE OR REPLACE VIEW kob.kob_layers AS SELECT layer_id::integer, " +
         names + ", spatial_column::varchar(128) FROM kob_store.kob_layers" + table +
         ";CREATE OR REPLACE VIEW kob.kob_table_registry AS SELECT reg_id::integer AS "
         "registration_id, " +
         names +
         ", rowid_column::varchar(128), description::varchar(65), object_flags::integer, "
         "registration_date::integer, config_keyword::varchar(32), minimum_id::integer FROM "
         "kob_store.kob_registry" +
         table +
         ";CREATE OR REPLACE VIEW kob.kob_version_history AS SELECT release, description, "
         "last_upgraded FROM "
         "kob_store.kob_formats;"
         "GRANT USAGE ON SCHEMA kob TO PUBLIC;"
         "GRANT SELECT ON ALL TABLES IN SCHEMA kob TO PUBLIC;";
}

}  // namespace kob::store
