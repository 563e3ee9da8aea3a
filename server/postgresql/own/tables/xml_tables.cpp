#include "own/session/server_tables.h"
#include "own/tables/xml_sql.h"

namespace kob::store {

// A template belongs to who has made it (makers.h), and what a column has to the owner of its
// table.
std::string xml_tables_sql() {
  return "CREATE TABLE kob_xml_indexes (name TEXT PRIMARY KEY COLLATE NOCASE, "
         "description TEXT NOT NULL, tags TEXT NOT NULL);"
         "ALTER TABLE kob_store.kob_xml_indexes ADD COLUMN made_by regrole;"
         "CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_xml_indexes "
         "FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_maker();"
         "CREATE TABLE kob_xml_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL, "
         "index_type INTEGER NOT NULL, index_name TEXT NOT NULL COLLATE NOCASE, "
         "description TEXT NOT NULL, tags TEXT NOT NULL, UNIQUE (table_name, column_name));" +
         watch_sql("kob_xml_columns");
}

}  // namespace kob::store
