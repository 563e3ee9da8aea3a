#include "own/session/catch_up.h"

#include "own/database/table_path.h"
#include "own/rasters/lost_images.h"
#include "own/session/catalogue.h"
#include "own/session/foreign_changes.h"
#include "own/tables/privileges.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {
namespace {

// Mostly there is nothing, and this is all that a login asks. It calls no functions in PL/pgSQL and
// none of PostGIS: to load either takes a new session longer than everything else here.
constexpr char kIsThereWork[] =
    // Versions, branches or archives, whose tables lie beside those that somebody has changed?
    "SELECT EXISTS (SELECT 1 FROM kob_registry WHERE changes_id IS NOT NULL) OR EXISTS (SELECT 1 "
    "FROM kob_archives), "
    // Shapes with something beside them that has their name?
    "EXISTS (SELECT 1 FROM kob_layers WHERE extras_place IS NOT NULL), "
    // Functions of tables that were dropped?
    "EXISTS (SELECT 1 FROM pg_catalog.pg_proc WHERE (proname BETWEEN 'kob_branch_0' AND "
    "'kob_branch_:' OR proname BETWEEN 'kob_archive_0' AND 'kob_archive_:') AND "
    "pg_has_role(proowner, 'USAGE') AND CASE WHEN proname ~ '_[0-9]{1,18}$' THEN NOT EXISTS "
    "(SELECT 1 FROM kob_registry JOIN pg_catalog.pg_class c ON c.oid = table_id WHERE reg_id = "
    "substring(proname, '[0-9]+$')::bigint) END)";

// For the owner of the store: entries of roles that have gone, which he inherits? Images that
// nobody may need? And entries of tables that were dropped by SQL? A dump has a number for such a
// role or table, which may be that of another one where it is restored.
constexpr char kHasOrphans[] =
    ", EXISTS (SELECT 1 FROM (SELECT made_by FROM kob_logfiles UNION ALL SELECT made_by FROM "
    "kob_locators UNION ALL SELECT made_by FROM kob_metadata UNION ALL SELECT made_by FROM "
    "kob_spatial_references UNION ALL SELECT made_by FROM kob_xml_indexes UNION ALL SELECT role "
    "FROM kob_store.kob_given_rights WHERE role::oid <> 0) "
    "makers WHERE made_by::oid NOT IN (SELECT oid FROM pg_catalog.pg_roles)), EXISTS (SELECT 1 "
    "FROM kob_store.kob_lost_images WHERE asked < now() - '10 days'::interval), EXISTS (SELECT 1 "
    "FROM kob_store.kob_known_tables WHERE unfit IS NULL AND (SELECT 1 FROM pg_catalog.pg_class "
    "WHERE oid = table_id) IS NULL)";

// Has a table beside which something lies, or a history, another name than the store has for it?
// And is one of this user's in another schema than what lies beside it?
std::string are_others_sql() {
  return std::string(
             "SELECT EXISTS (SELECT 1 FROM kob_registry r LEFT JOIN kob_archives USING (reg_id) "
             "JOIN kob_store.kob_known_tables k ON k.table_id = r.table_id OR k.table_id = "
             "history_id LEFT JOIN (pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid "
             "= relnamespace) ON c.oid = k.table_id WHERE (changes_id IS NOT NULL OR history_id IS "
             "NOT NULL) AND CASE WHEN k.table_name = (nspname || '.' || relname) THEN false ELSE "
             "k.table_name IS DISTINCT FROM ") +
         kTableNameSql +
         " END), EXISTS (SELECT 1 FROM kob_registry LEFT JOIN kob_archives USING (reg_id) JOIN "
         "pg_catalog.pg_class t ON t.oid = table_id JOIN pg_catalog.pg_class b ON b.oid = "
         "changes_id OR b.oid = notes_id WHERE (changes_id IS NOT NULL OR notes_id IS NOT NULL) "
         "AND b.relnamespace <> t.relnamespace AND b.relowner = t.relowner AND "
         "pg_has_role(t.relowner, "
         "'USAGE'))";
}

// Columns of shapes of this user that were renamed, while what lies beside them was not.
constexpr char kAreShapesRenamed[] =
    "SELECT EXISTS (SELECT 1 FROM kob_layers JOIN pg_catalog.pg_attribute shape ON shape.attrelid "
    "= table_id AND shape.attnum = column_place JOIN pg_catalog.pg_attribute extras ON "
    "extras.attrelid = table_id AND extras.attnum = extras_place JOIN pg_catalog.pg_class c ON "
    "c.oid = table_id WHERE extras_place IS NOT NULL AND NOT extras.attisdropped AND "
    "extras.attname <> (shape.attname || '_kob') AND pg_has_role(relowner, 'USAGE'))";

// The answers to questions that begin with EXISTS. Whoever keeps the entries from being read keeps
// nobody outside: then there is no work for now.
class Findings {
 public:
  Findings(Session& s, const std::string& sql)
      : answer_(s.database.ask_once(sql, "SET LOCAL lock_timeout = 1000;")) {
    forget_failure(s);
  }
  bool are_known() const { return answer_ != nullptr; }
  bool operator[](int column) const { return answer_ && value_in(answer_.get(), column) == "t"; }

 private:
  const Answer answer_;
};

}  // namespace

bool catch_up_with_others(Session& s, bool needs_rights, bool owns_store) {
  const Findings work(s, std::string(kIsThereWork) + (owns_store ? kHasOrphans : ""));
  const bool has_beside = work[0], has_extras = work[1], has_leftovers = work[2],
             has_orphans = owns_store && work[3], has_images = owns_store && work[4],
             has_dropped = owns_store && work[5];
  if (!has_beside && !has_extras && !has_leftovers && !has_orphans && !has_images && !has_dropped &&
      !needs_rights)
    return work.are_known();
  const auto attempt = [&s](int32_t status) {
    if (s.heed(status)) forget_failure(s);
  };
  attempt(s.run("SET lock_timeout = 1000"));
  bool are_renamed = has_dropped || (has_extras && Findings(s, kAreShapesRenamed)[0]),
       have_moved = false;
  if (has_beside) {
    const Findings others(s, are_others_sql());
    are_renamed |= others[0];
    have_moved = others[1];
  }
  if (are_renamed) attempt(follow_foreign_changes(s));
  if (needs_rights) attempt(s.run("SELECT kob_store.kob_let_administrator_share()"));
  if (has_beside) {
    if (have_moved) attempt(s.run("SELECT kob_store.kob_follow_schemas()"));
    attempt(follow_versioned_tables(s));  // nobody else can do it for the user's own
    attempt(follow_restored_archives(s));
    attempt(write_waiting_histories(s));
    take_back_rights(s);
  }
  if (has_orphans) attempt(s.run("SELECT kob_store.kob_inherit_entries()"));
  if (has_leftovers) attempt(s.run("SELECT kob_store.kob_clear_leftovers()"));
  if (has_images) attempt(clear_lost_images(s));
  attempt(s.run(("SET lock_timeout = " + std::to_string(Database::kPatience)).c_str()));
  return false;
}

}  // namespace kob::store
