#include "own/versions/replaced_tables.h"

#include "own/session/catalogue.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"

namespace kob::store {

std::string replaced_tables_sql() {
  return R"(
CREATE TABLE kob_store.kob_replaced_tables (table_name text COLLATE "C" PRIMARY KEY, has_edits boolean NOT NULL);
)";
}

std::string replaced_names_sql() {
  return R"(
ALTER TABLE kob_store.kob_replaced_tables ADD COLUMN given_up_by oid;

-- Before the entries of these tables follow them. Where a client has given one another name its entry says so
-- already, and the former name is free. One that comes back to the name that it has given up leaves none behind.
CREATE OR REPLACE FUNCTION kob_store.kob_note_replaced(changed oid[]) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  INSERT INTO kob_store.kob_replaced_tables SELECT k.table_name, changes_id IS NOT NULL, table_id::oid
    FROM kob_store.kob_known_tables k JOIN kob_store.kob_registry r USING (table_id)
    LEFT JOIN kob_store.kob_archives USING (reg_id)
    WHERE table_id = ANY (changed) AND (changes_id IS NOT NULL OR history_id IS NOT NULL)
      AND r.table_name COLLATE "C" = k.table_name AND k.table_name IS DISTINCT FROM kob_store.kob_name_of(table_id)
      AND NOT EXISTS (SELECT 1 FROM kob_store.kob_replaced_tables l WHERE l.table_name = kob_store.kob_name_of(table_id)
        AND coalesce(given_up_by, table_id::oid) = table_id::oid)
    ON CONFLICT (table_name) DO UPDATE SET given_up_by = excluded.given_up_by,
      has_edits = kob_replaced_tables.has_edits OR excluded.has_edits;
END $$;

-- The owner says what a table is when he registers it, alters its registration or begins an archive; and whatever has
-- versions, branches or a history itself is none that lacks them.
CREATE OR REPLACE FUNCTION kob_store.kob_forget_replaced() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  DELETE FROM kob_store.kob_replaced_tables l USING kob_store.kob_registry r
    WHERE r.reg_id = NEW.reg_id AND l.table_name = r.table_name COLLATE "C" AND (TG_NARGS = 0
      OR changes_id IS NOT NULL OR EXISTS (SELECT 1 FROM kob_store.kob_archives a WHERE a.reg_id = r.reg_id));
  RETURN NULL;
END $$;
CREATE OR REPLACE TRIGGER kob_forget_replaced AFTER INSERT OR UPDATE OF object_flags ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_forget_replaced();
CREATE OR REPLACE TRIGGER kob_forget_replaced AFTER INSERT ON kob_store.kob_archives
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_forget_replaced();
CREATE OR REPLACE TRIGGER kob_take_name AFTER UPDATE OF table_name ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_forget_replaced('unless it is a plain one');
DELETE FROM kob_store.kob_replaced_tables l USING kob_store.kob_registry r LEFT JOIN kob_store.kob_archives USING (reg_id)
  WHERE l.table_name = r.table_name COLLATE "C" AND (changes_id IS NOT NULL OR history_id IS NOT NULL);
)";
}

void refuse_replaced(Session& s, const Seen& seen, std::u16string_view table) {
  const std::optional<bool> had_edits =
      s.replaced_tables.get(s, table, [&]() -> std::optional<bool> {
        Statement row = ask_catalogue(
            s, "SELECT has_edits FROM kob_store.kob_replaced_tables WHERE table_name = ?");
        if (!row.ok() || !row.bind(1, table).step()) return {};
        return row.number(0) != 0;
      });
  if (!had_edits || !(*had_edits || seen.moment)) return;
  const std::optional<Relation> present = find_relation(s, table);
  // A view shows what lies behind it as the stream sees that.
  if (!present || present->is_view) return;
  s.database.note(
      {sqlstate("KB013"),
       told_name(table) +
           u" was made anew by SQL, without the versions, branches or history that were "
           u"there: its owner registers it as it shall be, by GX_registration_create or "
           u"GX_registration_alter, or gives the former one its name back"});
}

}  // namespace kob::store
