#include "own/streams/log_tables.h"

namespace kob::store {

int32_t make_log_tables(Session& s, bool is_temporary) {
  const std::string p = log_prefix(is_temporary), temp = is_temporary ? "TEMP " : "";
  std::string sql =
      "CREATE " + temp + "TABLE IF NOT EXISTS " + p +
      "logfiles (logfile_id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT UNIQUE COLLATE NOCASE, "
      "table_name TEXT NOT NULL COLLATE NOCASE, column_name TEXT NOT NULL, flags INTEGER NOT NULL);"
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
    sql += "INSERT INTO kob_temp_logfiles VALUES (" + first +
           ", NULL, '', '', 0) ON CONFLICT DO NOTHING; DELETE FROM kob_temp_logfiles WHERE name IS "
           "NULL;";
  }
  return s.run(sql.c_str());
}

}  // namespace kob::store
