#include "own/guards/guards.h"

#include "own/database/table_path.h"
#include "own/guards/parts.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/entry_rights.h"
#include "own/session/errands.h"
#include "own/session/makers.h"
#include "own/tables/privileges.h"
#include "own/versions/branch_tables.h"
#include "own/versions/history_sql.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {

// --- What formats bring -------------------------------------------------------------------------

namespace {

// A text names what isn't in the path of who asks: here that is always the server's own.
constexpr char kTextOfView[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_text_of_view(shown oid) RETURNS text LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN pg_get_viewdef(shown);
END $$;
)";

}  // namespace

std::string store_guards_sql() {
  return called_functions_sql() + entries_sql() + kTextOfView + functions_beside_sql() +
         edited_tables_sql() + numbers_sql() + states_sql() + branch_edits_sql() +
         free_numbers_sql() + twins_sql();
}

// Superusers and members of a role do its work, too. But what one of them has made there the others
// could neither replace with the next format nor, in a new table, write.
std::string given_to_owner_sql() {
  return R"(
DO $$ DECLARE change text; BEGIN
  FOR change IN
    SELECT format('ALTER %s %s OWNER TO %I', kind, name, pg_get_userbyid(nspowner))
      FROM pg_catalog.pg_namespace n JOIN (
        SELECT relnamespace, 'TABLE', oid::regclass::text, relowner FROM pg_catalog.pg_class
          WHERE relkind IN ('r', 'v')
        UNION ALL SELECT pronamespace, 'FUNCTION', oid::regprocedure::text, proowner FROM pg_catalog.pg_proc)
        made (schema, kind, name, maker) ON schema = n.oid
      WHERE nspname IN ('kob_store', 'kob') AND maker <> nspowner AND pg_has_role(maker, 'USAGE')
  LOOP
    EXECUTE change;
  END LOOP;
END $$;
)";
}

// PostgreSQL asks for the right to a trigger's function only when the trigger is made. Of the
// store's, owners of tables make five. The others do for their own tables what a row tells them,
// and some with the rights of the owner of the store.
std::string withheld_triggers_sql() {
  return R"(
DO $$ BEGIN EXECUTE (SELECT format('REVOKE EXECUTE ON FUNCTION %s FROM PUBLIC',
      string_agg(oid::regprocedure::text, ', '))
    FROM pg_catalog.pg_proc WHERE pronamespace = 'kob_store'::regnamespace
      AND prorettype = 'trigger'::regtype
      AND proname NOT IN ('kob_check_base', 'kob_note_edited', 'kob_note_others', 'kob_follow_row',
        'kob_count_edit')); END $$;
)";
}

// In the texts of a session that wants it so, a backslash takes away the meaning of what follows.
std::string plain_backslashes_sql() {
  return R"(
DO $$
DECLARE function regprocedure;
BEGIN
  FOR function IN SELECT oid FROM pg_catalog.pg_proc
    WHERE pronamespace IN ('kob_store'::regnamespace, 'kob'::regnamespace) AND strpos(prosrc, chr(92)) > 0
  LOOP
    EXECUTE format('ALTER FUNCTION %s SET standard_conforming_strings = on', function);
  END LOOP;
END $$;
)";
}

// --- What the server asks ------------------------------------------------------------------------

namespace {

std::string safety_sql(Session& s, const std::string& relation, const std::string& call) {
  if (has_catalogue(s)) return "kob_store." + call;
  return "(SELECT o.rolsuper OR NOT me.rolsuper FROM pg_catalog.pg_class c JOIN "
         "pg_catalog.pg_roles "
         "o ON o.oid = c.relowner JOIN pg_catalog.pg_roles me ON me.rolname = current_user WHERE "
         "c.oid = " +
         relation + ")";
}

}  // namespace

std::string is_safe_sql(Session& s, const std::string& relation, bool is_written) {
  return safety_sql(s, relation, "kob_is_safe(" + relation + (is_written ? ", true)" : ", false)"));
}
std::string hold_safe_sql(Session& s, const std::string& relation, bool is_written) {
  return safety_sql(
      s, relation,
      "kob_hold_safe(" + relation + (is_written ? ", true, false)" : ", false, false)"));
}

std::string trusts_sql(Session& s, const std::string& relation) {
  if (!has_catalogue(s)) return is_safe_sql(s, relation, false);
  return "kob_store.kob_trusts((SELECT relowner FROM pg_catalog.pg_class WHERE oid = " + relation +
         "))";
}

void begin_list(Session& s) {
  s.lists_in = s.num_commands;
}

namespace {

// Does the present command only tell what a column of shapes takes, or what lies beside its table?
// Who asks for a condition is about to run it there.
bool describes_shapes(const Session& s) {
  using enum Command;
  return s.serves({GetFeatureTypeByName, GetFeatureType, LayerSiStatistics, GetLayerLocks,
                   TableDescribeSpatialIndex, TableGetShapeType, TableGetCoordref,
                   DbmsTableMetadataGet, DbmsViewGetBaseLyrName, RegistrationGetByName,
                   RegistrationGetById, RegistrationGetDependentTab, AggregateDescribe,
                   AggregateIsEnabled, AggregateQueryIsDynamic, IsSpatialOperationAllowed});
}

// Conditions, defaults and other columns of a plain table run for nobody who reads its shapes. What
// its indexes and statistics compute may do so whenever PostgreSQL plans.
std::string rows_run_nothing_sql(Session& s) {
  return std::string(
             "(relkind IN ('r', 'm') AND relispopulated AND NOT relhassubclass AND NOT "
             "row_security_active(looked.oid) AND current_setting('constraint_exclusion') "
             "<> 'on' AND NOT EXISTS (SELECT 1 FROM ") +
         (has_catalogue(s)
              ? "kob_store.kob_planned_parts(looked.oid)))"
              : "(SELECT indrelid FROM pg_catalog.pg_index WHERE concat(indexprs, indpred) <> '' "
                "UNION ALL SELECT stxrelid FROM pg_catalog.pg_statistic_ext) computed (relation) "
                "WHERE relation = looked.oid))");
}

}  // namespace

RowsReadBy rows_read_by(Session& s, std::u16string_view table) {
  using enum RowsReadBy;
  // The names and types of columns need no rows.
  const bool needs_none = s.lists_in == s.num_commands ||
                          s.serves({Command::TableDescribe, Command::TableGetColumnList});
  if (!needs_none && !describes_shapes(s)) return kUser;
  // To look for what runs there takes longer than all else, and who trusts the owner needn't.
  const std::string is_safe =
      rows_run_nothing_sql(s) + " OR " + is_safe_sql(s, "looked.oid", false);
  Statement row = s.database.prepare("SELECT CASE WHEN " + trusts_sql(s, "looked.oid") +
                                     " THEN 2 WHEN " + (needs_none ? "false" : is_safe) +
                                     " THEN 1 ELSE 0 END FROM pg_catalog.pg_class looked WHERE "
                                     "oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table)).step() || row.number(0) == 0) return kNobody;
  if (row.number(0) == 2) return kUser;
  // Until the rows are read its owner may give the table something that runs. Each errand leaves
  // locks to the transaction, so nobody goes where there are none. pg_relation_size() would wait
  // for whoever changes the table just now.
  if (!sends_errands(s)) return kUser;
  Statement size = s.database.prepare(
      "SELECT size > 0 FROM pg_stat_file(pg_relation_filepath(to_regclass(?)), true)");
  return size.bind(1, quoted_table(table)).step() && size.number(0) ? kOwner : kNobody;
}

}  // namespace kob::store
