#include "own/streams/log_tables.h"

#include <algorithm>

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/session/entry_rights.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"

namespace kob::store {

// The type of a domain is the one that it stands for.
ListedValue listed_value(Session& s, const LogFile& log) {
  const std::u16string column = listed_column(s, log);
  if (column.empty()) return {};
  Statement type = s.database.prepare(
      "SELECT base.oid IN ('20', '21', '23'), base.oid = "
      "'uuid'::regtype, format_type(base.oid, NULL), base.typnamespace = "
      "'pg_catalog'::regnamespace FROM pg_catalog.pg_attribute JOIN "
      "pg_catalog.pg_type own ON own.oid = atttypid JOIN pg_catalog.pg_type base ON base.oid = "
      "coalesce(nullif(own.typbasetype, '0'), own.oid) WHERE attrelid = to_regclass(?) AND attname "
      "= ?::text");
  type.bind(1, quoted_table(log.table)).bind(2, column);
  if (!type.step() || type.number(0)) return {};
  const bool is_uuid = type.number(1) != 0, may_cast = type.number(3) != 0;
  // Casts of other types, and what compares their values, may be functions of whoever has made
  // these, or comes before them in the path. They would run for all who read, and a text needs
  // none.
  if (!may_cast)
    return {"CAST(NULL AS bigint), \"pg_catalog\".concat(kob_logged)", "text",
            "\"pg_catalog\".concat"};
  return {
      std::string("CAST(NULL AS bigint), ") +
          (is_uuid ? "'{' || upper(CAST(kob_logged AS text)) || '}'" : "CAST(kob_logged AS text)"),
      "CAST(coalesce(text, CAST(number AS text)) AS " + to_utf8(type.text(2)) + ")"};
}

std::vector<std::string> in_lists(const std::vector<int64_t>& ids) {
  constexpr size_t kMost = 10'000;
  std::vector<std::string> lists;
  for (size_t at = 0; at < ids.size(); at += kMost) {
    const auto first = ids.begin() + static_cast<ptrdiff_t>(at);
    const Line part(first, first + static_cast<ptrdiff_t>(std::min(kMost, ids.size() - at)));
    lists.push_back(as_array(part));
  }
  return lists;
}

namespace {

// As with the server's other tables: beside the name of a log's table stands the number that
// PostgreSQL has for it. Whoever may read a table may have logs for it. A dump with the number of a
// temporary table could not be restored.
constexpr char kNoteLoggedTable[] = R"(
CREATE FUNCTION kob_store.kob_note_logged_table() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- When the table has got another name its number stays.
  IF TG_OP = 'UPDATE' AND NEW.table_name = kob_store.kob_name_of(OLD.table_id) THEN RETURN NEW; END IF;
  NEW.table_id := (SELECT oid FROM pg_class
    WHERE oid = kob_store.kob_find_table(NEW.table_name) AND relpersistence <> 't');
  RETURN NEW;
END $$;)";
constexpr char kNotesTable[] = R"(
ALTER TABLE kob_store.kob_logfiles ADD COLUMN table_id regclass;
CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OF table_name ON kob_store.kob_logfiles
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_logged_table();)";

// The same for temporary ones. One whose table has gone can't be found any more, and leaves its
// name to others.
constexpr char kNotesTableForSession[] = R"(
ALTER TABLE pg_temp.kob_temp_logfiles ADD COLUMN table_id oid;
CREATE FUNCTION pg_temp.kob_note_logged_table() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  DELETE FROM pg_temp.kob_temp_logfiles WHERE logfile_id <> NEW.logfile_id
    AND table_id IS NOT NULL AND (SELECT 1 FROM pg_class WHERE oid = table_id) IS NULL;
  NEW.table_id := to_regclass(nullif(NEW.table_name, ''));
  RETURN NEW;
END $$;
CREATE TRIGGER kob_note BEFORE INSERT OR UPDATE OF table_name ON pg_temp.kob_temp_logfiles
  FOR EACH ROW EXECUTE FUNCTION pg_temp.kob_note_logged_table();)";

}  // namespace

std::string present_logs(bool is_temporary) {
  if (!is_temporary) return "kob_logfiles";
  return std::string("(SELECT logfile_id, name, coalesce(") + kTableNameSql +
         ", table_name) AS table_name, column_name, flags FROM kob_temp_logfiles LEFT JOIN "
         "pg_catalog.pg_class c ON c.oid = table_id LEFT JOIN pg_catalog.pg_namespace n ON n.oid = "
         "relnamespace WHERE table_id IS NULL OR c.oid IS NOT NULL) present";
}

std::string is_log_of_owner(Session&, bool is_temporary) {
  return std::string(is_temporary ? "(SELECT oid FROM pg_catalog.pg_roles WHERE rolname = "
                                    "current_user)"
                                  : "made_by::oid") +
         " = (SELECT oid FROM pg_catalog.pg_roles WHERE rolname IN (?2, lower(?2 COLLATE "
         "\"C\")) ORDER BY "
         "rolname <> ?2::text LIMIT 1)";
}

std::string seems_empty(bool is_temporary) {
  if (is_temporary) return "false";
  return "row_security_active('kob_store.kob_logfile_data'::text) AND " + hides_log_sql();
}

int32_t check_maker(Session& s, const LogFile& log, std::u16string_view table) {
  if (log.id >= kFirstTemporaryLog) return GXE_SUCCESS;
  Statement row = ask_catalogue(
      s,
      "SELECT made_by::text FROM kob_logfiles WHERE logfile_id = ?1 AND made_by::oid <> (SELECT "
      "oid FROM pg_catalog.pg_roles WHERE rolname = current_user) AND NOT " +
          may_use_sql("to_regclass(?2)::oid", {"'UPDATE, DELETE'"}, "made_by::oid"));
  if (!row.bind(1, log.id).bind(2, quoted_table(table)).step())
    return row.is_done() ? int32_t{GXE_SUCCESS} : s.dbms_error();
  return s.error(GXE_NO_PERMISSION, sqlstate("42501"),
                 u"the log file was made by " + row.text(0) + u", who may not change " +
                     std::u16string(table));
}

// A log that goes takes along what it lists. Of the temporary ones each session has its own.
std::string log_tables_sql(bool is_temporary) {
  const std::string schema = is_temporary ? "pg_temp" : "kob_store",
                    p = schema + "." + log_prefix(is_temporary),
                    first = is_temporary ? std::to_string(kFirstTemporaryLog) : "1";
  return (is_temporary ? "CREATE COLLATION pg_temp.nocase (provider = icu, locale = "
                         "'und-u-ks-level2', deterministic = false);"
                       : "") +
         ("CREATE TABLE " + p) +
         "logfiles (logfile_id bigint GENERATED BY DEFAULT AS IDENTITY (START WITH " + first +
         ") PRIMARY KEY, name text COLLATE " + schema +
         ".nocase UNIQUE, table_name text NOT NULL, column_name text NOT NULL, flags bigint NOT "
         "NULL);"
         // In the order in which they came. An id is listed once.
         "CREATE TABLE " +
         p +
         "logfile_data (place bigint GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, logfile_id "
         "bigint NOT NULL, number bigint, text text COLLATE \"C\", UNIQUE NULLS NOT DISTINCT "
         "(logfile_id, number, text));"
         "CREATE FUNCTION " +
         schema +
         ".kob_empty_log() RETURNS trigger LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp "
         "AS $$ BEGIN DELETE FROM " +
         p +
         "logfile_data WHERE logfile_id = OLD.logfile_id; RETURN NULL; END $$;"
         "CREATE TRIGGER kob_empty AFTER DELETE ON " +
         p + "logfiles FOR EACH ROW EXECUTE FUNCTION " + schema + ".kob_empty_log();" +
         (is_temporary ? kNotesTableForSession : std::string(kNoteLoggedTable) + kNotesTable);
}

int32_t make_log_tables(Session& s, bool is_temporary) {
  const char* question =
      is_temporary ? "SELECT 1 FROM kob_temp_logfiles" : "SELECT 1 FROM kob_logfiles";
  if (ask_catalogue(s, question).ok()) return GXE_SUCCESS;
  return is_temporary ? s.run(log_tables_sql(true).c_str())
                      : s.alone([&] { return make_catalogue(s); });
}

}  // namespace kob::store
