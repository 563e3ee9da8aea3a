#include "own/session/makers.h"

namespace kob::store {

std::string makers_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_note_maker() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF TG_OP = 'INSERT' THEN
    NEW.made_by := (SELECT oid FROM pg_roles WHERE rolname = current_user);
    RETURN NEW;
  END IF;
  IF NOT coalesce(pg_has_role(OLD.made_by::oid, 'USAGE'), false) AND NOT kob_store.kob_owns_store()
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who has made an entry changes it';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  NEW.made_by := CASE WHEN OLD.made_by::oid NOT IN (SELECT oid FROM pg_roles)
    THEN (SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store') ELSE OLD.made_by END;
  RETURN NEW;
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_inherit_entries() RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
DECLARE entries text;
BEGIN
  IF NOT kob_store.kob_owns_store() THEN RETURN; END IF;
  FOREACH entries IN ARRAY
    '{kob_locators,kob_logfiles,kob_metadata,kob_spatial_references,kob_xml_indexes}'::text[]
  LOOP
    EXECUTE format('UPDATE kob_store.%I SET made_by = made_by WHERE made_by::oid NOT IN (SELECT oid '
      'FROM pg_roles)', entries);
  END LOOP;
  DELETE FROM kob_store.kob_given_rights WHERE sequence::oid NOT IN (SELECT oid FROM pg_class)
    OR role::oid NOT IN (SELECT oid FROM pg_roles UNION ALL SELECT 0);
END $$;
)";
}

}  // namespace kob::store
