// Who is trusted: a role that can do nothing by its functions that it could not do anyway. A
// superuser trusts superusers only. Members of a role trust each other in its tables, but each of
// them can write functions for it: in their own tables they don't count on these.
#include "own/guards/parts.h"

namespace kob::store {

std::string trust_sql() {
  return R"(
-- At "repeatable read" and "serializable" a transaction looks at what was there when it began: it
-- can't tell what others have done since.
CREATE OR REPLACE FUNCTION kob_store.kob_sees_present() RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN current_setting('transaction_isolation') LIKE 'read %';
END $$;
-- ... and a table that was written anew since then, as by ALTER TABLE, looks empty to it. So whoever goes by rows that
-- are missing asks this, too, when he has looked: from then on his lock keeps others from writing it anew.
CREATE OR REPLACE FUNCTION kob_store.kob_sees_rows(relation oid) RETURNS boolean LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_sees_present() THEN RETURN true; END IF;
  RETURN NOT EXISTS (
    -- The catalogue is read as it was, and the function tells what is so now.
    SELECT 1 FROM (SELECT relation UNION SELECT relid FROM pg_partition_tree(relation)) parts (id)
      LEFT JOIN pg_class c ON c.oid = id WHERE relfilenode IS DISTINCT FROM coalesce(pg_relation_filenode(id), 0));
END $$;

CREATE OR REPLACE FUNCTION kob_store.kob_trusts(role oid) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_roles r, pg_roles me WHERE r.oid = role
    AND me.rolname = current_user AND (r.rolsuper OR r.oid = me.oid
      OR r.oid = (SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store')
      OR (NOT me.rolsuper AND pg_has_role(r.oid, 'USAGE'))));
END $$;
-- ... also outside of its own tables, as no group is.
CREATE OR REPLACE FUNCTION kob_store.kob_trusts_alone(role oid) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM pg_roles WHERE oid = role AND (rolsuper OR rolname = current_user
    OR oid = (SELECT nspowner FROM pg_namespace WHERE nspname = 'kob_store')));
END $$;
)";
}

}  // namespace kob::store
