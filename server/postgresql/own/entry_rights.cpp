#include "own/entry_rights.h"

#include "own/presence.h"
#include "own/table_path.h"

namespace kob::store {
namespace {

// PostgreSQL fills in who has taken a lock, and when.
constexpr char kLockMakers[] = R"(
ALTER TABLE kob_store.kob_locks
  ADD COLUMN made_by oid DEFAULT to_regrole(quote_ident(current_user))::oid,
  ADD COLUMN taken timestamptz DEFAULT now();)";

// Others may tidy up behind a lock: when its session has gone, also if another one has the same
// number by now, and when what was locked has gone, or has another name.
std::string check_lock_sql() {
  return R"(
CREATE FUNCTION kob_store.kob_check_lock() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE counts boolean := EXISTS (SELECT 1 FROM pg_stat_activity
    WHERE pid = OLD.session AND pg_has_role(usesysid, OLD.made_by, 'MEMBER')) AND )" +
         Presence::is_there_sql("OLD.session::oid") + R"(;
BEGIN
  IF counts THEN
    -- A claim has the kind of what it is on, and 100.
    CASE OLD.kind % 100
      WHEN 1, 2 THEN
        counts := EXISTS (SELECT 1 FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace
          WHERE c.oid = coalesce(nullif(OLD.table_id, 0), kob_store.kob_find_table(OLD.object))
            AND )" +
         kTableNameSql + R"( = OLD.object AND NOT pg_has_role(relowner, 'USAGE'));
      WHEN 3 THEN
        counts := EXISTS (SELECT 1 FROM kob_store.kob_layers WHERE layer_id = OLD.number);
      WHEN 4 THEN
        counts := EXISTS (SELECT 1 FROM kob_store.kob_versions WHERE version_id = OLD.number);
      WHEN 5 THEN
        counts := EXISTS (SELECT 1 FROM kob_store.kob_states WHERE state_id = OLD.number);
      ELSE
    END CASE;
  END IF;
  IF counts AND NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE') THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has taken a lock gives it back';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  RETURN NEW;
END $$;
CREATE TRIGGER kob_check BEFORE UPDATE OR DELETE ON kob_store.kob_locks FOR EACH ROW
  WHEN (NOT pg_has_role(OLD.made_by, 'USAGE')) EXECUTE FUNCTION kob_store.kob_check_lock();)";
}

// What a log lists comes by the hundred thousand, so that a statement is looked at once. One that
// goes has no entry any more when its list is emptied.
constexpr char kLogMakers[] = R"(
ALTER TABLE kob_store.kob_logfiles ADD COLUMN made_by oid;
CREATE TRIGGER kob_note_maker BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_logfiles
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_maker();

CREATE FUNCTION kob_store.kob_check_log() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF EXISTS (SELECT 1 FROM changed JOIN kob_store.kob_logfiles USING (logfile_id)
      WHERE NOT pg_has_role(made_by, 'USAGE'))
    AND NOT pg_has_role((SELECT relowner FROM pg_class WHERE oid = TG_RELID), 'USAGE')
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has made a log file changes it';
  END IF;
  RETURN NULL;
END $$;
CREATE TRIGGER kob_check_new AFTER INSERT ON kob_store.kob_logfile_data
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_log();
CREATE TRIGGER kob_check_old AFTER DELETE ON kob_store.kob_logfile_data
  REFERENCING OLD TABLE AS changed FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_log();)";

}  // namespace

std::string entry_rights_sql() {
  return kLockMakers + check_lock_sql() + kLogMakers;
}

std::string withheld_rights_sql() {
  const std::string columns =
      " (kind, object, number, session, owner, mode, is_exclusive, minx, miny, maxx, maxy, "
      "table_id)";
  return "REVOKE UPDATE ON kob_store.kob_logfile_data FROM PUBLIC;"
         "REVOKE INSERT, UPDATE ON kob_store.kob_locks FROM PUBLIC;"
         "GRANT INSERT" +
         columns + ", UPDATE" + columns + " ON kob_store.kob_locks TO PUBLIC;";
}

}  // namespace kob::store
