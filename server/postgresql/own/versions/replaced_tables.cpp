#include "own/versions/replaced_tables.h"

#include <algorithm>

#include "own/database/table_path.h"
#include "own/session/catalogue.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"

namespace kob::store {

std::string replaced_tables_sql() {
  return R"(
CREATE TABLE kob_store.kob_replaced_tables (table_name text COLLATE "C", beside regclass, PRIMARY KEY (table_name, beside));

-- Of these tables some have other names by now, or are gone. One that comes back to its former name leaves nothing
-- behind under the other. Where a client has renamed it, its entry says so already, and the former name is free.
CREATE FUNCTION kob_store.kob_note_replaced(changed oid[]) RETURNS void LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  WITH left_behind AS (
    SELECT k.table_name AS former, kob_store.kob_name_of(table_id) AS present, beside
      FROM kob_store.kob_known_tables k JOIN kob_store.kob_registry r USING (table_id)
      LEFT JOIN kob_store.kob_archives USING (reg_id), unnest(ARRAY[changes_id, history_id]) beside
      WHERE table_id = ANY (changed) AND r.table_name COLLATE "C" = k.table_name AND beside IN (SELECT oid FROM pg_class)),
  back AS (DELETE FROM kob_store.kob_replaced_tables r USING left_behind l
    WHERE r.beside = l.beside AND r.table_name = present RETURNING r.beside)
  INSERT INTO kob_store.kob_replaced_tables SELECT former, beside FROM left_behind
    WHERE former IS DISTINCT FROM present AND beside NOT IN (SELECT beside FROM back)
    ON CONFLICT DO NOTHING;
  DELETE FROM kob_store.kob_replaced_tables WHERE beside::oid NOT IN (SELECT oid FROM pg_class);
END $$;

-- The owner says what the table is that has the name now.
CREATE FUNCTION kob_store.kob_forget_replaced() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  DELETE FROM kob_store.kob_replaced_tables WHERE table_name = NEW.table_name COLLATE "C";
  RETURN NULL;
END $$;
CREATE TRIGGER kob_forget_replaced AFTER INSERT OR UPDATE OF object_flags ON kob_store.kob_registry
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_forget_replaced();
)";
}

// What a table has left behind that was called so once.
struct LeftBehind {
  std::u16string name;
  int kind;                             // in kKinds
  std::u16string beside, present_name;  // of the table, or nothing when it is gone
};

namespace {

constexpr struct {
  const char16_t* name;
  const char* refusal;  // status_of()
} kKinds[] = {{u"branches", "KB013"}, {u"versions", "KB014"}, {u"history", "KB015"}};

std::vector<LeftBehind> find_left_behind(Session& s) {
  std::vector<LeftBehind> found;
  Statement row = ask_catalogue(
      s,
      "SELECT r.table_name, CASE WHEN relname ~ '^kob_b[0-9]' THEN 0 WHEN relname ~ '^kob_v[0-9]' "
      "THEN 1 ELSE 2 END, format('%I.%I', nspname, relname), (SELECT table_name FROM kob_registry "
      "LEFT JOIN kob_archives USING (reg_id) WHERE r.beside::oid IN (changes_id::oid, "
      "history_id::oid)) FROM "
      "kob_store.kob_replaced_tables r JOIN pg_catalog.pg_class c ON c.oid = r.beside::oid JOIN "
      "pg_catalog.pg_namespace n ON n.oid = relnamespace");
  while (row.ok() && row.step())
    found.push_back({row.text(0), static_cast<int>(row.number(1)), row.text(2), row.text(3)});
  return found;
}

bool misses(const Seen& seen, const LeftBehind& left) {
  const bool needs[] = {seen.branch || seen.moment, seen.shows_state(), seen.moment != 0};
  return needs[left.kind];
}

}  // namespace

void refuse_replaced(Session& s, const Seen& seen, std::u16string_view table) {
  const auto all = s.left_behind.get(
      s, u"", [&] { return std::make_shared<const std::vector<LeftBehind>>(find_left_behind(s)); });
  const auto is_missed = [&](const LeftBehind& left) {
    return left.name == table && misses(seen, left);
  };
  if (std::ranges::none_of(*all, is_missed)) return;
  const std::vector<LeftBehind> now = find_left_behind(s);  // somebody may have dropped it
  const auto left = std::ranges::find_if(now, is_missed);
  if (left == now.end()) return;
  const std::optional<Relation> present = find_relation(s, table);
  // A view shows what lies behind it as the stream sees that.
  if (!present || present->is_view) return;
  const auto& [kind, refusal] = kKinds[left->kind];
  s.database.note(
      {sqlstate(refusal),
       told_name(table) + u" was made anew by SQL, without its " + kind +
           (left->present_name.empty()
                ? u", left in " + left->beside + u". Drop that, or register"
                : u" of the table that is called " + told_name(left->present_name) +
                      u" now. Exchange the names back, or register") +
           u" the new one as it shall be, by GX_registration_create or GX_registration_alter"});
}

}  // namespace kob::store
