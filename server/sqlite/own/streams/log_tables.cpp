#include "own/streams/log_tables.h"

#include "own/tables/renumbered_rows.h"
#include "own/tables/row_id_column.h"
#include "server/store/session/catalogue.h"

namespace kob::store {

int32_t note_logged_table(Session& s, int64_t log, std::u16string_view table) {
  Statement update =
      s.database.prepare("UPDATE kob_temp_logfiles SET table_id = ? WHERE logfile_id = ?");
  update.bind(1, int64_t{row_id_column(s, table).registration_id}).bind(2, log);
  return update.run() ? GXE_SUCCESS : s.dbms_error();
}

// A table whose registration alone has gone keeps its logs. One that is gone may have left its name
// to another.
int32_t follow_logged_tables(Session& s) {
  if (!s.database.temporary_changes()) return GXE_SUCCESS;  // nor any log, as at each login
  const int32_t status = change_catalogue(
      s,
      "DELETE FROM kob_temp_logfiles WHERE table_id <> 0 AND table_id NOT IN (SELECT reg_id FROM "
      "kob_registry) AND (table_name IN (SELECT table_name FROM kob_registry) OR table_name NOT IN "
      "(SELECT name COLLATE NOCASE FROM sqlite_schema))");
  return status ? status
                : change_catalogue(s,
                                   "UPDATE kob_temp_logfiles SET table_name = r.table_name FROM "
                                   "kob_registry r WHERE reg_id = table_id");
}

int32_t make_log_tables(Session& s, bool is_temporary) {
  const std::string p = log_prefix(is_temporary), temp = is_temporary ? "TEMP " : "";
  std::string sql =
      "CREATE " + temp + "TABLE IF NOT EXISTS " + p +
      "logfiles (logfile_id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT UNIQUE COLLATE NOCASE, "
      "table_name TEXT NOT NULL COLLATE NOCASE, column_name TEXT NOT NULL, flags INTEGER NOT NULL" +
      (is_temporary ? ", table_id INTEGER NOT NULL DEFAULT 0" : "") +
      ");"
      // In the order in which they came. An id is listed once.
      "CREATE " +
      temp + "TABLE IF NOT EXISTS " + p +
      "logfile_data (place INTEGER PRIMARY KEY, logfile_id INTEGER NOT NULL, value, "
      "UNIQUE (logfile_id, value));"
      "CREATE " +
      temp + "TRIGGER IF NOT EXISTS " + p + "logfile_delete AFTER DELETE ON " + p +
      "logfiles BEGIN DELETE FROM " + p + "logfile_data WHERE logfile_id = OLD.logfile_id; END;";
  if (is_temporary) {
    const std::string first = std::to_string(kFirstTemporaryLog);
    sql +=
        "INSERT INTO kob_temp_logfiles VALUES (" + first +
        ", NULL, '', '', 0, 0) ON CONFLICT DO NOTHING; DELETE FROM kob_temp_logfiles WHERE name IS "
        "NULL;";
  } else {
    sql += kMakeRowNumbers;  // it lists rows by them
  }
  return s.run(sql.c_str());
}

}  // namespace kob::store
