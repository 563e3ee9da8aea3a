// Who edits a branch, and whose edits in it count?
#include "own/guards/parts.h"
#include "own/session/entry_rights.h"

namespace kob::store {

// Whoever posts a branch writes into all tables that were edited there, and runs their triggers.
// What lies beside a table is its owner's, who could make it look as if a branch had edits of it.
// So only those count that were made by somebody who may edit the branch: he runs this trigger.
std::string note_edited_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_note_edited() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- Else "kob_new" would be something temporary of whoever works.
  IF NOT EXISTS (SELECT 1 FROM pg_trigger WHERE tgrelid = TG_RELID AND tgname = TG_NAME AND tgnewtable = 'kob_new')
  THEN
    RAISE insufficient_privilege USING MESSAGE = format('DROP TRIGGER %I ON %s: it isn''t the server''s', TG_NAME,
      TG_RELID::regclass);
  END IF;
  -- Mostly it is the default branch, and to ask no more than that is faster.
  IF NOT EXISTS (SELECT 1 FROM kob_new WHERE kob_state > 0) THEN RETURN NULL; END IF;
  INSERT INTO kob_store.kob_edited_tables SELECT branch, TG_ARGV[0]::bigint
    FROM (SELECT DISTINCT kob_state >> 40 AS branch FROM kob_new WHERE kob_state > 0) edited
    WHERE NOT EXISTS (SELECT 1 FROM kob_store.kob_edited_tables
        WHERE branch_id = branch AND reg_id = TG_ARGV[0]::bigint)
      -- Another table could have been given this trigger, with any number.
      AND EXISTS (SELECT 1 FROM kob_store.kob_registry
        WHERE reg_id = TG_ARGV[0]::bigint AND changes_id = TG_RELID)
      AND kob_store.kob_may_edit(branch)
    ON CONFLICT DO NOTHING;
  RETURN NULL;
END $$;
)";
}

std::string edited_tables_sql() {
  return note_edited_sql() + R"(
CREATE TABLE kob_store.kob_edited_tables (
  branch_id bigint REFERENCES kob_store.kob_branches ON DELETE CASCADE,
  reg_id bigint REFERENCES kob_store.kob_registry ON DELETE CASCADE, PRIMARY KEY (branch_id, reg_id));

CREATE FUNCTION kob_store.kob_may_edit(branch bigint) RETURNS boolean LANGUAGE plpgsql STABLE
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN EXISTS (SELECT 1 FROM kob_store.kob_branches WHERE branch_id = branch AND (flags & 1 <> 0 OR )" +
         acts_for_sql("owner") + R"());
END $$;
CREATE FUNCTION kob_store.kob_check_edited() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_may_edit(NEW.branch_id) THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may edit a branch does this';
  END IF;
  RETURN NEW;
END $$;
CREATE TRIGGER kob_check BEFORE INSERT OR UPDATE ON kob_store.kob_edited_tables
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_edited();

CREATE FUNCTION kob_store.kob_watch_edits(registration bigint) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  EXECUTE (SELECT format('CREATE OR REPLACE TRIGGER kob_note_edited AFTER INSERT ON %s REFERENCING '
      'NEW TABLE AS kob_new FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_note_edited(%s)',
      changes_id, registration)
    FROM kob_store.kob_registry WHERE reg_id = registration);
END $$;
)";
}

std::string branch_edits_sql() {
  return R"(
-- A moment to come, behind which nobody else could edit or publish a branch. Clocks differ a little.
CREATE OR REPLACE FUNCTION kob_store.kob_is_to_come(moment double precision) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN moment > (SELECT greatest(last, kob_store.kob_now()) FROM kob_store.kob_clock) + 1 / 86400::float8;
END $$;

-- What others have done in the default branch since the ancestor moment is no conflict any more when
-- that moves on: then it would be overwritten.
CREATE OR REPLACE FUNCTION kob_store.kob_check_moments() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NULL; END IF;
  IF NEW.trimmed_moment > NEW.branch_moment OR NEW.trimmed_ancestor > NEW.ancestor_moment
    OR kob_store.kob_is_to_come(greatest(NEW.branch_moment, NEW.ancestor_moment))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'the branch would have a moment that is yet to come';
  ELSIF TG_OP = 'UPDATE' AND (NEW.ancestor_moment, NEW.trimmed_moment, NEW.trimmed_ancestor)
      IS DISTINCT FROM (OLD.ancestor_moment, OLD.trimmed_moment, OLD.trimmed_ancestor)
    AND NOT kob_store.kob_may_change_all()
  THEN
    PERFORM kob_store.kob_check_edits(ARRAY[NEW.branch_id << 40, (NEW.branch_id + 1 << 40) - 1], true,
      'posted over those of others');
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_moments AFTER INSERT OR UPDATE OF branch_moment, ancestor_moment,
  trimmed_moment, trimmed_ancestor ON kob_store.kob_branches
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_moments();

-- With a branch goes what others have edited there. The library has taken that away before.
CREATE OR REPLACE FUNCTION kob_store.kob_check_end_of_branch() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_may_change_all() THEN
    PERFORM kob_store.kob_check_edits(ARRAY[OLD.branch_id << 40, (OLD.branch_id + 1 << 40) - 1], true, 'lost');
  END IF;
  RETURN OLD;
END $$;
CREATE OR REPLACE TRIGGER kob_check_end BEFORE DELETE ON kob_store.kob_branches
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_end_of_branch();

-- Edits of a branch are for those who may edit it. They don't change.
CREATE OR REPLACE FUNCTION kob_store.kob_check_branch_edits() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF kob_store.kob_owns_store() THEN RETURN NULL; END IF;
  IF TG_OP = 'UPDATE' THEN
    RAISE insufficient_privilege USING MESSAGE = 'edits of branches stay as they are';
  END IF;
  IF EXISTS (SELECT 1 FROM (SELECT DISTINCT branch_id FROM changed) c
      LEFT JOIN kob_store.kob_branches b USING (branch_id)
      -- One that the transaction doesn't see may be somebody's who has made it since.
      WHERE b.branch_id IS NULL AND TG_OP = 'INSERT' OR flags & 1 = 0 AND NOT )" +
         acts_for_sql("owner") + R"()
    OR TG_OP = 'INSERT' AND kob_store.kob_is_to_come((SELECT max(moment) FROM changed))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who may edit a branch does this';
  END IF;
  IF TG_OP = 'DELETE' AND EXISTS (SELECT 1 FROM changed) AND NOT kob_store.kob_may_change_all() THEN
    -- Whoever edits there and has not committed yet holds the branch (kob_keep_branch).
    PERFORM 1 FROM kob_store.kob_branches WHERE branch_id IN (SELECT branch_id FROM changed)
      ORDER BY branch_id FOR UPDATE;
    PERFORM kob_store.kob_check_edits((SELECT ARRAY[min(edit_id), max(edit_id)] FROM changed), true,
      'lost');
  END IF;
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_check_new AFTER INSERT ON kob_store.kob_branch_edits
  REFERENCING NEW TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_branch_edits();
CREATE OR REPLACE TRIGGER kob_check_old AFTER DELETE ON kob_store.kob_branch_edits
  REFERENCING OLD TABLE AS changed FOR EACH STATEMENT
  EXECUTE FUNCTION kob_store.kob_check_branch_edits();
CREATE OR REPLACE TRIGGER kob_check_change AFTER UPDATE ON kob_store.kob_branch_edits
  FOR EACH STATEMENT EXECUTE FUNCTION kob_store.kob_check_branch_edits();
)";
}

}  // namespace kob::store
