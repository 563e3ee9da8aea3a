#include "own/tables/privileges.h"

#include "kob/layer.h"
#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

struct Right {
  int32_t bit;
  const char* name;
};
constexpr Right kRights[] = {{GX_SELECT_PRIVILEGE, "SELECT"},
                             {GX_UPDATE_PRIVILEGE, "UPDATE"},
                             {GX_INSERT_PRIVILEGE, "INSERT"},
                             {GX_DELETE_PRIVILEGE, "DELETE"}};

// Each right of the mask as `before` and `after` have it between them.
std::string list(int32_t mask, const std::string& before, const std::string& after,
                 const char* separator) {
  std::string all;
  for (const Right& right : kRights)
    if (mask & right.bit)
      all.append(all.empty() ? "" : separator).append(before + right.name + after);
  return all;
}

// --- Rights that follow ---

// Does who has the rights of this role read the table as well as change it?
std::string edits_sql(const std::string& role, const std::string& table) {
  const std::string may = "has_table_privilege(" + role + ", " + table;
  return "(" + may + ", 'INSERT, UPDATE, DELETE') AND " + may + ", 'SELECT'))";
}

// What lies beside the table `shared`, of the same owner: sequences that belong to its columns, the
// table with its changes in states, and its history, "#". Whoever may add rows may draw their
// numbers. Whoever may read a table reads its changes and its history. Who also changes it writes
// changes of each kind, "@": without the right to read, nobody edits at a state. Who reads by one
// role and changes by another gets that himself: neither role may do so much. The owner of the
// store may give all of that on, so that rights follow while the owner of the table is away. What
// notes open transactions, 'N', is written by triggers alone, so nobody else has rights on it.
//
// Row security of the table hides nothing there. While it has some, changes and history have kinds
// in small letters, and are only for those whom it doesn't concern: for each by himself, since no
// role passes that on.
//
// Sequences are the user's own: what he has given there by hand is not taken back, "?".
constexpr char kShare[] = R"( change record;
BEGIN
  FOR change IN
    WITH RECURSIVE administrator AS (SELECT r.oid FROM pg_namespace JOIN pg_roles r ON r.oid = nspowner
        WHERE nspname = 'kob_store' AND NOT rolsuper),
    beside AS (
      SELECT c.oid, c.relkind AS kind, c.relacl, c.relowner FROM pg_depend JOIN pg_class c ON c.oid = objid
        WHERE classid = 'pg_class'::regclass AND refclassid = 'pg_class'::regclass
          AND refobjid = shared AND c.relkind = 'S'#),
    given AS (
      SELECT grantee, privilege_type AS may FROM pg_class, aclexplode(relacl)
        WHERE oid = shared AND grantee <> relowner AND grantee NOT IN (TABLE administrator)
      UNION SELECT grantee, 'INSERT of columns' FROM pg_attribute, aclexplode(attacl)
        WHERE attrelid = shared AND attnum > 0 AND privilege_type = 'INSERT'
          AND grantee NOT IN (TABLE administrator)),
    roles AS (
      SELECT grantee FROM given
      UNION SELECT member FROM roles JOIN pg_auth_members ON roleid = grantee WHERE NOT @),
    editors AS (
      SELECT grantee FROM roles WHERE @ AND (grantee IN (SELECT grantee FROM given)
        OR NOT pg_has_role(grantee, (SELECT relowner FROM pg_class WHERE oid = shared), 'USAGE')
          AND grantee NOT IN (TABLE administrator))),
    wanted AS (
      SELECT beside.oid, kind, grantee, unnest(CASE
          WHEN kind = 'S' AND may = 'INSERT' THEN '{USAGE,SELECT,UPDATE}'
          WHEN kind = 'S' AND may = 'INSERT of columns' THEN '{USAGE,SELECT}'
          WHEN kind IN ('T', 'H') AND may = 'SELECT' THEN '{SELECT}'
          ELSE '{}' END::text[]) AS may, '' AS how FROM beside, given
      UNION SELECT beside.oid, kind, grantee, unnest('{INSERT,UPDATE,DELETE}'::text[]), ''
        FROM beside, editors WHERE kind = 'T'
      UNION SELECT beside.oid, kind, grantee, unnest(CASE WHEN kind = 't' AND @
          THEN '{SELECT,INSERT,UPDATE,DELETE}' ELSE '{SELECT}' END::text[]), ''
        FROM beside, (SELECT oid FROM pg_roles WHERE rolbypassrls AND NOT rolsuper) free (grantee)
        WHERE kind IN ('t', 'h') AND has_table_privilege(grantee, shared, 'SELECT')
          AND NOT pg_has_role(grantee, relowner, 'USAGE') AND grantee NOT IN (TABLE administrator)
      UNION SELECT beside.oid, kind, a.oid, unnest(CASE kind WHEN 'S' THEN '{USAGE,SELECT,UPDATE}'
          ELSE '{SELECT,INSERT,UPDATE,DELETE}' END::text[]), ' WITH GRANT OPTION'
        FROM beside, administrator a WHERE a.oid <> relowner AND kind <> 'N'),
    present AS (
      SELECT beside.oid, kind, grantee, privilege_type, CASE WHEN is_grantable
          AND grantee IN (TABLE administrator) THEN ' WITH GRANT OPTION' ELSE '' END
        FROM beside, aclexplode(relacl) WHERE grantee <> relowner)
    SELECT rights.*, format('%s %s ON %s ', verb, may, CASE kind WHEN 'S' THEN 'SEQUENCE' ELSE 'TABLE' END)
        AS act, format(' %s %s%s', direction,
        CASE grantee WHEN 0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(grantee)) END,
        CASE verb WHEN 'REVOKE' THEN ' CASCADE' ELSE how END) AS whom
      FROM (SELECT 'GRANT' AS verb, 'TO' AS direction, * FROM (TABLE wanted EXCEPT TABLE present) new
        UNION ALL SELECT 'REVOKE', 'FROM', * FROM (TABLE present EXCEPT TABLE wanted) old
          WHERE grantee NOT IN (TABLE administrator) AND (kind <> 'S' OR ?)) rights
  LOOP&
    EXECUTE change.act || change.oid::regclass::text || change.whom;!
  END LOOP;
END )";

// Without a store nobody knows whom the server has let draw numbers. He has all three rights.
constexpr char kHasAll[] =
    "3 = (SELECT count(*) FROM present p WHERE p.oid = old.oid AND p.grantee = old.grantee)";
constexpr char kIsNoted[] =
    "(oid, grantee, privilege_type) IN (SELECT sequence::oid, role::oid, may FROM "
    "kob_store.kob_given_rights)";
//
// Transactions that don't see a trigger of others are told by their right that there may be one
// (beside_tables.cpp). So it stays for as long as the trigger does.
//
// An older transaction reads rights that were taken back since, and the functions tell the present
// ones.
constexpr char kKeep[] = R"(
    CONTINUE WHEN change.verb = 'REVOKE' AND change.may IN ('TRIGGER', 'REFERENCES')
      AND (NOT kob_store.kob_sees_present() OR kob_store.kob_strange_trigger(change.oid) IS NOT NULL);
    PERFORM kob_store.kob_keep_name(change.oid);
    CONTINUE WHEN change.verb = 'GRANT' AND change.how = '' AND NOT CASE change.kind
      WHEN 'S' THEN has_any_column_privilege(change.grantee, shared, 'INSERT')
      ELSE has_table_privilege(change.grantee, shared, 'SELECT') AND (change.may = 'SELECT'
        OR has_table_privilege(change.grantee, shared, 'INSERT, UPDATE, DELETE')) END;)";
constexpr char kNote[] = R"(
    IF change.kind <> 'S' OR change.how <> '' THEN
      CONTINUE;
    ELSIF change.verb = 'GRANT' THEN
      INSERT INTO kob_store.kob_given_rights SELECT change.oid::regclass, change.grantee::regrole, change.may
        EXCEPT TABLE kob_store.kob_given_rights;
    ELSIF NOT EXISTS (SELECT 1 FROM pg_class, aclexplode(relacl) left_over WHERE pg_class.oid = change.oid
      AND left_over.grantee = change.grantee AND privilege_type = change.may)
    THEN  -- each role takes back only what it has given
      DELETE FROM kob_store.kob_given_rights
        WHERE sequence = change.oid AND role = change.grantee AND may = change.may;
    END IF;)";

// What only a store has.
constexpr char kOfStore[] = R"(
      UNION ALL
      SELECT c.oid, CASE WHEN t.relrowsecurity THEN 't' ELSE 'T' END::"char", c.relacl, c.relowner
        FROM kob_store.kob_registry
        JOIN pg_class t ON t.oid = table_id
        JOIN pg_class c ON (c.relnamespace = t.relnamespace OR c.oid = changes_id) AND c.relowner = t.relowner
          AND c.relname IN ('kob_v' || reg_id, 'kob_b' || reg_id)
        WHERE t.oid = shared
      UNION ALL
      SELECT c.oid, 'N', c.relacl, c.relowner FROM kob_store.kob_registry
        JOIN pg_class t ON t.oid = table_id LEFT JOIN kob_store.kob_archives USING (reg_id)
        JOIN pg_class c ON c.relowner = t.relowner AND (c.oid = notes_id OR c.relname = 'kob_unsettled_' || reg_id
          AND c.relnamespace = (SELECT relnamespace FROM pg_class WHERE oid = changes_id))
        WHERE t.oid = shared
      UNION ALL
      SELECT c.oid, CASE WHEN t.relrowsecurity THEN 'h' ELSE 'H' END::"char", c.relacl, c.relowner
        FROM kob_store.kob_archives JOIN kob_store.kob_registry USING (reg_id)
        JOIN pg_class t ON t.oid = table_id JOIN pg_class c ON c.oid = history_id
        WHERE table_id = shared AND c.relowner = t.relowner)";

std::string share_body(bool has_store, bool is_function = false) {
  std::string sql = kShare;
  sql.replace(sql.find('&'), 1, is_function ? kKeep : "");
  sql.replace(sql.find('!'), 1, is_function ? kNote : "");
  sql.replace(sql.find('?'), 1, is_function ? kIsNoted : kHasAll);
  for (size_t at; (at = sql.find('@')) != std::string::npos;)
    sql.replace(at, 1, edits_sql("grantee", "shared"));
  return sql.replace(sql.find('#'), 1, has_store ? kOfStore : "");
}

// GRANT and REVOKE run nothing that others have written. So anybody may have this done for any
// registered table: it only repeats what the owner of the table has said. Sequences of others may
// have rights of their own.
constexpr char kFollow[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_share_as_administrator(shared regclass) RETURNS void
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  PERFORM kob_store.kob_share_rights(table_id) FROM kob_store.kob_registry WHERE table_id = shared;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_follow_rights(shared regclass) RETURNS boolean
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  owner CONSTANT oid := (SELECT relowner FROM pg_class WHERE oid = shared);
  administrator name;
  schema name;
BEGIN
  IF NOT pg_has_role(owner, 'USAGE') THEN
    PERFORM kob_store.kob_share_as_administrator(shared);
    RETURN true;
  END IF;
  PERFORM kob_store.kob_share_rights(shared);
  BEGIN  -- what the owner of the store has given he alone takes back
    PERFORM kob_store.kob_share_as_administrator(shared) FROM pg_namespace JOIN pg_roles r ON r.oid = nspowner
      WHERE nspname = 'kob_store' AND NOT rolsuper AND nspowner <> owner;
  EXCEPTION WHEN insufficient_privilege THEN
  END;
  -- What a superuser makes beside tables of others would be his.
  IF NOT kob_store.kob_trusts(owner) THEN RETURN true; END IF;
  PERFORM kob_store.kob_renew_table(reg_id) FROM kob_store.kob_registry WHERE table_id = shared;
  SELECT pg_get_userbyid(store.nspowner), n.nspname INTO administrator, schema
    FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace, pg_namespace store
    WHERE c.oid = shared AND store.nspname = 'kob_store'
      AND NOT has_schema_privilege(store.nspowner, n.oid, 'USAGE')
      AND has_schema_privilege(n.oid, 'USAGE WITH GRANT OPTION');
  IF FOUND THEN EXECUTE format('GRANT USAGE ON SCHEMA %I TO %I', schema, administrator); END IF;
  RETURN true;
EXCEPTION WHEN insufficient_privilege THEN
  RETURN false;
END $$;

-- When somebody comes by whose tables the owner of the store, who is no superuser, can't share yet.
-- What lies in the way of one is no matter to the others. Nobody waits for many, one by one.
CREATE OR REPLACE FUNCTION kob_store.kob_let_administrator_share() RETURNS void
LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $$
DECLARE shared regclass;
BEGIN
  FOR shared IN SELECT t.oid FROM pg_namespace, kob_store.kob_registry
      JOIN pg_class t ON t.oid = table_id LEFT JOIN kob_store.kob_archives USING (reg_id)
    WHERE nspname = 'kob_store' AND pg_has_role(t.relowner, 'USAGE') AND t.relowner <> nspowner
      AND (NOT has_table_privilege(nspowner, changes_id, 'INSERT WITH GRANT OPTION')
        OR NOT has_table_privilege(nspowner, history_id, 'INSERT WITH GRANT OPTION')
        -- PostgreSQL may ask in any order, and a TOAST table is no sequence.
        OR EXISTS (SELECT 1 FROM pg_depend JOIN pg_class s ON s.oid = objid
          WHERE classid = 'pg_class'::regclass AND refclassid = 'pg_class'::regclass
            AND refobjid = t.oid AND CASE s.relkind WHEN 'S' THEN
              NOT has_sequence_privilege(nspowner, s.oid, 'USAGE WITH GRANT OPTION') ELSE false END)
        -- Most tables have nothing that could be renewed, and to ask takes time.
        OR CASE WHEN changes_id <> 0 THEN EXISTS (SELECT 1 FROM kob_store.kob_renewals(reg_id)) ELSE false END)
  LOOP
    BEGIN
      PERFORM kob_store.kob_follow_rights(shared);
    EXCEPTION
      WHEN lock_not_available THEN PERFORM set_config('lock_timeout', '1', true);
      WHEN OTHERS THEN
    END;
  END LOOP;
END $$;
)";

}  // namespace

std::string check_given_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_check_given() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  IF NOT kob_store.kob_owns_store() AND EXISTS (SELECT 1 FROM pg_class
    WHERE oid IN (CASE TG_OP WHEN 'INSERT' THEN 0 ELSE OLD.sequence END,
        CASE TG_OP WHEN 'DELETE' THEN 0 ELSE NEW.sequence END)
      -- A dump could not be restored with one that is temporary, or with an index.
      AND (NOT pg_has_role(relowner, 'USAGE') OR (relkind <> 'S' OR relpersistence = 't') AND TG_OP <> 'DELETE'))
  THEN
    RAISE insufficient_privilege USING MESSAGE = 'only who gives rights notes them';
  END IF;
  IF TG_OP = 'DELETE' THEN RETURN OLD; END IF;
  RETURN NEW;
END $$;
)";
}

// Whom the server has let draw numbers for new rows.
std::string given_rights_sql() {
  return check_given_sql() + R"(
CREATE TABLE kob_store.kob_given_rights (sequence regclass, role regrole, may text,
  PRIMARY KEY (sequence, role, may));
CREATE OR REPLACE TRIGGER kob_check BEFORE INSERT OR UPDATE OR DELETE ON kob_store.kob_given_rights
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_check_given();
)";
}

std::string share_rights_sql() {
  return "CREATE OR REPLACE FUNCTION kob_store.kob_share_rights(shared regclass) RETURNS void "
         "LANGUAGE plpgsql SET search_path = pg_catalog, pg_temp AS $follow$ DECLARE" +
         share_body(true, true) + "$follow$;" + kFollow;
}

// Where several come by behind a GRANT one is faster, and PostgreSQL refuses what the others change
// of the same entry: "tuple concurrently updated". Then they look again.
static bool follow_rights(Session& s, std::u16string_view table) {
  const bool had_failure = s.database.has_failure();
  for (int tries_left = 20;; --tries_left) {
    Statement follow = s.database.prepare("SELECT kob_store.kob_follow_rights(to_regclass(?))");
    if (follow.bind(1, quoted_table(table)).step()) return follow.number(0) != 0;
    if (had_failure || !s.database.has_failure()) return false;
    Failure why = s.database.take_failure();
    if (why.is("XX000") && tries_left) continue;
    s.database.note(std::move(why));
    return false;
  }
}

// Without a store the owner of the table does it.
bool let_rights_follow(Session& s, std::u16string_view table) {
  if (has_catalogue(s)) return follow_rights(s, table);
  Statement row = s.database.prepare(
      "SELECT pg_has_role(relowner, 'USAGE'), to_regclass('kob_store.kob_archives') IS NOT NULL "
      "FROM pg_catalog.pg_class WHERE oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table)).step() || !row.number(0)) return false;
  const bool has_store = row.number(1) != 0;
  row.reset();
  const std::string share = "DO $follow$ DECLARE shared CONSTANT regclass := " +
                            as_value(from_utf8(quoted_table(table))) + ";" + share_body(has_store) +
                            "$follow$";
  return !s.whole([&] { return s.run(in_own_path(share).c_str()); });
}

// By the rules of kShare. Somebody else may do the same at this moment, and then it is done.
//
// Where a table has got row security nobody waits for its owner: a superuser, whose store it is,
// can do it for whoever comes by.
void take_back_rights(Session& s) {
  std::vector<std::u16string> tables;
  Statement row = ask_catalogue(
      s,
      "SELECT DISTINCT table_name FROM kob_registry LEFT JOIN kob_archives USING (reg_id) JOIN "
      "pg_catalog.pg_class t ON t.oid = table_id JOIN pg_catalog.pg_class b ON b.oid IN "
      "(changes_id::oid, notes_id::oid, history_id::oid) AND b.relowner = t.relowner, "
      "aclexplode(b.relacl) r, pg_catalog.pg_namespace store JOIN pg_catalog.pg_roles a ON a.oid = "
      "store.nspowner WHERE store.nspname = 'kob_store' AND (pg_has_role(t.relowner, 'USAGE') OR "
      "(t.relrowsecurity AND rolsuper AND has_schema_privilege(t.relnamespace, 'USAGE'))) AND "
      "r.grantee <> b.relowner AND r.grantee <> a.oid AND NOT CASE WHEN "
      "b.oid = notes_id OR r.privilege_type NOT IN ('SELECT', 'INSERT', 'UPDATE', 'DELETE') THEN "
      "false WHEN t.relrowsecurity AND r.grantee NOT IN (SELECT oid FROM pg_catalog.pg_roles WHERE "
      "rolbypassrls) THEN false WHEN t.relrowsecurity AND r.privilege_type = 'SELECT' THEN "
      "has_table_privilege(r.grantee, t.oid, 'SELECT') WHEN r.privilege_type = 'SELECT' THEN "
      "EXISTS (SELECT 1 FROM aclexplode(t.relacl) g "
      "WHERE g.grantee = r.grantee AND g.privilege_type = 'SELECT') ELSE b.oid = "
      "changes_id AND " +
          edits_sql("r.grantee", "t.oid") + " END");
  while (row.ok() && row.step()) tables.push_back(row.text(0));
  row.reset();
  for (const std::u16string& table : tables) {
    if (let_rights_follow(s, table) || !s.database.has_failure()) continue;
    s.database.forget_failure();
    s.run("SET lock_timeout = 1");  // nobody waits for many, one by one
  }
  forget_failure(s);
}

namespace {

// --- Commands ---

// Whom a client means: the one with these very letters, by which he also logs in, or else the one
// in small letters. Empty for nobody that PostgreSQL knows.
std::u16string find_role(Session& s, std::u16string_view user) {
  Statement role = s.database.prepare("SELECT 1 FROM pg_catalog.pg_roles WHERE rolname = ?::text");
  for (const Capitals capitals : {Capitals::kKept, Capitals::kFolded}) {
    const std::u16string name = letters_of_part(user, capitals);
    if (name == u"public") return name;  // no role can have this name
    role.reset();
    if (role.bind(1, name).step()) return name;
  }
  return u"";
}
// As SQL takes him.
std::string find_grantee(Session& s, std::u16string_view user) {
  const std::u16string name = find_role(s, user);
  if (name == u"public") return "PUBLIC";
  return name.empty() ? "" : quoted(name);
}

// PostgreSQL only warns when somebody gives what is not his to give.
int32_t check_may_give(Session& s, std::u16string_view table, int32_t mask) {
  Statement row = s.database.prepare(
      "SELECT " + list(mask, "has_table_privilege(c.oid, '", " WITH GRANT OPTION')", " AND ") +
      " FROM pg_catalog.pg_class c WHERE c.oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table)).step()) return s.heed(GXE_TABLE_NOT_FOUND);
  return row.number(0) ? GXE_SUCCESS : GXE_NO_PERMISSION;
}

// `check` is asked when it is done.
template <class Check>
int32_t change_rights(Session& s, std::u16string_view table, int32_t mask, const std::string& sql,
                      Check&& check) {
  if (int32_t status = check_may_give(s, table, mask)) return status;
  return s.whole([&] {
    int32_t status = s.run(sql.c_str());
    if (!status) status = check();
    if (!status) let_rights_follow(s, table);
    return status;
  });
}
int32_t give_rights(Session& s, std::u16string_view table, int32_t mask, const std::string& sql) {
  return change_rights(s, table, mask, sql, [] { return GXE_SUCCESS; });
}

// PostgreSQL takes back only what the same role has given.
int32_t check_is_revoked(Session& s, std::u16string_view table, int32_t mask,
                         const std::string& grantee) {
  Statement row = s.database.prepare(
      "SELECT pg_get_userbyid(grantor) FROM pg_catalog.pg_class, aclexplode(relacl) WHERE oid = "
      "to_regclass(?1) AND grantee = coalesce(to_regrole(?2::text)::oid, 0) AND grantee <> "
      "relowner AND privilege_type IN (" +
      list(mask, "'", "'", ", ") + ") LIMIT 1");
  if (!row.bind(1, quoted_table(table)).bind(2, std::string_view(grantee)).step())
    return s.heed(GXE_SUCCESS);
  return s.error(GXE_NO_PERMISSION, kMisuse,
                 u"the right was also given by " + row.text(0) + u", who alone takes it back");
}

int32_t grant(Session& s, std::u16string_view table, int32_t mask, bool may_give,
              const Text& user) {
  const std::string grantee = find_grantee(s, user), rights = list(mask, "", "", ", ");
  if (grantee.empty()) return s.heed(GXE_BAD_LOGIN_USER);
  if (rights.empty()) return GXE_INVALID_PARAMETER;
  return give_rights(s, table, mask,
                     "GRANT " + rights + " ON " + quoted_table(table) + " TO " + grantee +
                         (may_give ? " WITH GRANT OPTION" : ""));
}
// Whoever has a right from him loses it, too.
int32_t revoke(Session& s, std::u16string_view table, int32_t mask, const Text& user) {
  const std::string grantee = find_grantee(s, user), rights = list(mask, "", "", ", ");
  if (grantee.empty()) return s.heed(GXE_BAD_LOGIN_USER);
  if (rights.empty()) return GXE_INVALID_PARAMETER;
  return change_rights(
      s, table, mask,
      "REVOKE " + rights + " ON " + quoted_table(table) + " FROM " + grantee + " CASCADE",
      [&] { return check_is_revoked(s, table, mask, grantee); });
}

int32_t grant_access(Session& s, const TableName& table, int32_t mask, int16_t may_give,
                     const Text& user) {
  return grant(s, table, mask, may_give != 0, user);
}
int32_t revoke_access(Session& s, const TableName& table, int32_t mask, const Text& user) {
  return revoke(s, table, mask, user);
}
// A layer has the rights of its table.
int32_t grant_layer_access(Session& s, const TableName& table, const Text&, int32_t mask,
                           int32_t may_give, const Text& user) {
  return grant(s, table, mask, may_give != 0, user);
}
int32_t revoke_layer_access(Session& s, const TableName& table, const Text&, int32_t mask,
                            const Text& user) {
  return revoke(s, table, mask, user);
}

void get_user_permissions(Session& s, const Text& user, const TableName& table) {
  const std::u16string name = find_role(s, user);
  if (name.empty()) return s.answer(s.heed(GXE_BAD_LOGIN_USER));
  Statement row = s.database.prepare(
      "SELECT has_table_privilege(?1, c.oid, 'SELECT'), has_table_privilege(?1, c.oid, 'UPDATE'), "
      "has_table_privilege(?1, c.oid, 'INSERT'), has_table_privilege(?1, c.oid, 'DELETE') FROM "
      "pg_catalog.pg_class c WHERE c.oid = to_regclass(?2)");
  const bool is_there = row.bind(1, name).bind(2, quoted_table(table)).step();
  int32_t mask = 0;
  for (int i = 0; i < 4; ++i) mask |= row.number(i) ? kRights[i].bit : 0;
  s.answer(is_there ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND, mask);
}

// Each right on the source that somebody was given, as a statement for another table.
int32_t copy_rights(Session& s, std::u16string_view source, std::u16string_view target) {
  Statement row = s.database.prepare(
      "SELECT format('GRANT %s ON %s TO %s%s', privilege_type, ?2::text, CASE grantee WHEN '0' "
      "THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(grantee)) END, CASE WHEN is_grantable THEN ' "
      "WITH GRANT OPTION' ELSE '' END) FROM pg_catalog.pg_class, aclexplode(relacl) WHERE oid = "
      "to_regclass(?1) AND grantee <> relowner AND privilege_type IN ('SELECT', 'UPDATE', "
      "'INSERT', 'DELETE')");
  row.bind(1, quoted_table(source)).bind(2, quoted_table(target));
  std::string grants;
  while (row.step()) grants.append(grants.empty() ? "" : ";").append(to_utf8(row.text(0)));
  row.reset();
  if (grants.empty()) return GXE_SUCCESS;
  constexpr int32_t kAll =
      GX_SELECT_PRIVILEGE | GX_UPDATE_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  return give_rights(s, target, kAll, grants);
}

void duplicate_privileges(Session& s) {
  const Text owner = s.read_dynamic_text(), name = s.read_dynamic_text();
  std::vector<std::u16string> targets;
  for (int32_t left = s.read<int32_t>(); left > 0; --left)
    targets.push_back(table_name(s.read_dynamic_text()));
  const std::u16string source = table_name(owner.empty() ? name : owner + u"." + name);
  for (const std::u16string& table : targets)
    if (!exists(s, table)) return s.answer(s.heed(GXE_TABLE_NOT_FOUND));
  if (!exists(s, source)) return s.answer(s.heed(GXE_TABLE_NOT_FOUND));
  s.answer(s.whole([&] {
    for (const std::u16string& target : targets)
      if (int32_t status = copy_rights(s, source, target)) return status;
    return GXE_SUCCESS;
  }));
}

// What a log file lists is in its table: so whoever may read that one reads it, and nobody else.
int32_t refuse_log_access(Session& s, const Text&, const Text&) {
  return s.error(GXE_DBMS_UNSUPPORTED, kUnsupported,
                 u"who may read a table may read its log files: GX_table_grant_access gives and "
                 u"GX_table_revoke_access takes that right");
}

}  // namespace

const Commands kCommands = {
    {Command::TableGetUserPermissions, served<get_user_permissions>},
    {Command::TableGrantAccess, served<grant_access>},
    {Command::TableRevokeAccess, served<revoke_access>},
    {Command::TableDuplicatePrivileges, served<duplicate_privileges>},
    {Command::LayerGrantAccess, served<grant_layer_access>},
    {Command::LayerRevokeAccess, served<revoke_layer_access>},
    {Command::LogGrantAccess, served<refuse_log_access>},
    {Command::LogRevokeAccess, served<refuse_log_access>},
};

}  // namespace kob::store
