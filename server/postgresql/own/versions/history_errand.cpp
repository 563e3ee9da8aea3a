// How the owner of a table writes its history when somebody else has moved DEFAULT, and the store
// belongs to no superuser, who could send him on an errand of the other kind (errands.h).
//
// Beside the table lies a function of his, `kob_errand_7`, that runs with his rights (SECURITY
// DEFINER). The owner of the store calls it, for whoever has moved DEFAULT. But the owner of the
// table may give it another text at any time, or let it run with the rights of who calls it. So it
// is held before it is looked at: who may call a function can take back from himself what he has
// never given, by which PostgreSQL writes its entry anew, and nobody else does so until the
// transaction ends. The same holds the names of schemas (kob_hold_schema).
//
// Nor does anything run that he has added to his tables, though it would have his own rights alone:
// by what is put off until the commit it could get those of whoever publishes.
#include "own/versions/history_sql.h"

namespace kob::store {

std::string history_errands_sql() {
  return R"(
-- NULL when there is none, or it is not as the server has made it.
CREATE OR REPLACE FUNCTION kob_store.kob_errand_of(registration bigint) RETURNS regprocedure
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT p.oid FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
      JOIN pg_class t ON t.oid = table_id JOIN pg_class n ON n.oid = notes_id
      JOIN pg_proc p ON pronamespace = n.relnamespace AND proname = 'kob_errand_' || reg_id AND pronargs = 0
      JOIN pg_language l ON l.oid = prolang
    WHERE reg_id = registration AND proowner = t.relowner AND prosecdef AND prorettype = 'void'::regtype
      AND lanname = 'plpgsql' AND proconfig = ARRAY['search_path=pg_catalog, pg_temp']
      AND prosrc = kob_store.kob_errand_text(reg_id));
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_errand_text(registration bigint) RETURNS text
LANGUAGE plpgsql IMMUTABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN format('BEGIN PERFORM kob_store.kob_write_for_others(%s); END', registration);
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_make_errand(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  errand text;
  owner name;
  administrator name;
BEGIN
  SELECT format('%I.kob_errand_%s()', n.nspname, reg_id), pg_get_userbyid(t.relowner), pg_get_userbyid(store.nspowner)
    INTO errand, owner, administrator FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
    JOIN pg_class t ON t.oid = table_id JOIN pg_class c ON c.oid = notes_id
    JOIN pg_namespace n ON n.oid = c.relnamespace, pg_namespace store
    WHERE reg_id = registration AND store.nspname = 'kob_store';
  EXECUTE format('CREATE OR REPLACE FUNCTION %s RETURNS void LANGUAGE plpgsql SECURITY DEFINER '
    'SET search_path = pg_catalog, pg_temp AS %L', errand, kob_store.kob_errand_text(registration));
  PERFORM kob_store.kob_check_function(registration, errand);
  EXECUTE format('REVOKE ALL ON FUNCTION %s FROM PUBLIC', errand);
  EXECUTE format('ALTER FUNCTION %s OWNER TO %I', errand, owner);
  EXECUTE format('GRANT EXECUTE ON FUNCTION %s TO %I', errand, administrator);
END $$;

-- The errand itself, as the owner of the table.
CREATE OR REPLACE FUNCTION kob_store.kob_write_for_others(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_may_archive(registration) IS NOT TRUE THEN
    RAISE insufficient_privilege USING MESSAGE = format('functions of %s could run for others', current_user);
  END IF;
  PERFORM kob_store.kob_keep_written(reg_id, history_id), kob_store.kob_write_default(reg_id)
    FROM kob_store.kob_archives WHERE reg_id = registration;
END $$;

-- As the owner of the store. False when the history has to wait for the owner of the table.
CREATE OR REPLACE FUNCTION kob_store.kob_send_owner(registration bigint) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp SET client_min_messages = error AS $$
DECLARE
  errand CONSTANT regprocedure := kob_store.kob_errand_of(registration);
  schema CONSTANT oid := (SELECT pronamespace FROM pg_proc WHERE oid = errand);
  known text;
BEGIN
  IF schema IS NULL OR NOT kob_store.kob_sees_present() THEN RETURN false; END IF;
  PERFORM kob_store.kob_hold_schema(schema);
  known := format('%s.kob_errand_%s()', schema::regnamespace, registration);
  EXECUTE format('REVOKE GRANT OPTION FOR EXECUTE ON FUNCTION %s FROM %I', known, current_user);
  -- Asked in a statement of its own, which sees what others have done until it was held.
  IF to_regprocedure(known) IS DISTINCT FROM kob_store.kob_errand_of(registration) THEN RETURN false; END IF;
  EXECUTE 'SELECT ' || known;
  RETURN true;
END $$;
)";
}

}  // namespace kob::store
