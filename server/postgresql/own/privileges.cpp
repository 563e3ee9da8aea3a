#include "own/privileges.h"

#include "kob/layer.h"
#include "own/table_path.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

struct Right {
  int32_t bit;
  std::string name;
};
const Right kRights[] = {{GX_SELECT_PRIVILEGE, "SELECT"},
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

// "@" is its name. What lies beside a table: sequences that belong to its columns, the table with
// its changes in states, and its history, "#". Whoever may add rows may draw their numbers; whoever
// may change a table writes changes of each kind, and reads them; whoever may read it reads its
// history, which people write themselves where a table has versions.
constexpr char kFollow[] = R"(CREATE OR REPLACE FUNCTION @(shared regclass) RETURNS void
LANGUAGE plpgsql SECURITY DEFINER SET search_path = pg_catalog, pg_temp AS $follow$
DECLARE change text;
BEGIN
  FOR change IN
    WITH beside AS (
      SELECT c.oid, c.relkind, c.relacl, c.relowner FROM pg_depend JOIN pg_class c ON c.oid = objid
        WHERE classid = 'pg_class'::regclass AND refclassid = 'pg_class'::regclass
          AND refobjid = shared AND c.relkind = 'S'#),
    given AS (
      SELECT grantee, privilege_type AS may FROM pg_class, aclexplode(relacl)
        WHERE oid = shared AND grantee <> relowner),
    wanted AS (
      SELECT beside.oid, relkind, grantee, unnest(CASE
          WHEN relkind = 'S' AND may = 'INSERT' THEN '{USAGE,SELECT,UPDATE}'
          WHEN relkind IN ('T', 'H') AND may = 'SELECT' THEN '{SELECT}'
          WHEN relkind = 'T' AND may IN ('INSERT', 'UPDATE', 'DELETE') THEN '{SELECT,INSERT,UPDATE,DELETE}'
          ELSE '{}' END::text[]) AS may FROM beside, given),
    present AS (
      SELECT beside.oid, relkind, grantee, privilege_type FROM beside, aclexplode(relacl)
        WHERE grantee <> relowner)
    SELECT format('%s %s ON %s %s %s %s', verb, may, CASE relkind WHEN 'S' THEN 'SEQUENCE' ELSE 'TABLE' END,
        rights.oid::regclass, direction,
        CASE grantee WHEN 0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(grantee)) END)
      FROM (SELECT 'GRANT' AS verb, 'TO' AS direction, * FROM (TABLE wanted EXCEPT TABLE present) new
        UNION ALL SELECT 'REVOKE', 'FROM', * FROM (TABLE present EXCEPT TABLE wanted) old) rights
  LOOP
    EXECUTE change;
  END LOOP;
END $follow$)";

// What only a store has.
constexpr char kOfStore[] = R"(
      UNION ALL
      SELECT c.oid, 'T', c.relacl, c.relowner FROM kob_store.kob_registry
        JOIN pg_class t ON t.oid = table_id
        JOIN pg_class c ON c.relnamespace = t.relnamespace
          AND c.relname IN ('kob_v' || reg_id, 'kob_b' || reg_id)
        WHERE t.oid = shared
      UNION ALL
      SELECT c.oid, CASE WHEN changes_id IS NULL THEN 'H' ELSE 'T' END::"char", c.relacl, c.relowner FROM kob_store.kob_archives
        JOIN kob_store.kob_registry USING (reg_id) JOIN pg_class c ON c.oid = history_id
        WHERE table_id = shared)";

struct Follower {
  std::string function;  // of the table's owner, as SQL calls it
  std::string owner;
  bool is_there = false, may_make = false;
  bool is_old = false, has_store = false;  // it was made before there was a store
};
Follower find_follower(Session& s, std::u16string_view table) {
  // By its owner, not its name: a role and a table can get other ones.
  Statement row = s.database.prepare(
      "SELECT coalesce(p.oid::regproc::text, format('%I.%I', nspname, 'kob_follow_' || "
      "left(md5(rolname), 12))), quote_ident(rolname), p.oid IS NOT NULL, pg_has_role(relowner, "
      "'USAGE'), coalesce(prosrc NOT LIKE '%''kob_b''%', false), "
      "to_regclass('kob_store.kob_archives') IS NOT NULL FROM pg_catalog.pg_class c JOIN "
      "pg_catalog.pg_namespace n ON n.oid = relnamespace "
      "JOIN pg_catalog.pg_roles r ON r.oid = relowner LEFT JOIN pg_catalog.pg_proc p ON "
      "pronamespace "
      "= relnamespace AND proowner = relowner AND proname LIKE 'kob\\_follow\\_%' AND prosecdef "
      "WHERE c.oid = to_regclass(?) LIMIT 1");
  if (!row.bind(1, quoted_table(table)).step()) return {};
  const bool has_store = row.number(5) != 0;
  return {to_utf8(row.text(0)), to_utf8(row.text(1)),       row.number(2) != 0,
          row.number(3) != 0,   row.number(4) && has_store, has_store};
}

int32_t make_follower(Session& s, const Follower& follower) {
  std::string sql = kFollow;
  sql.replace(sql.find('@'), 1, follower.function);
  sql.replace(sql.find('#'), 1, follower.has_store ? kOfStore : "");
  return s.whole([&] {
    const int32_t status = s.run(sql.c_str());
    return status ? status
                  : s.run(("ALTER FUNCTION " + follower.function + "(regclass) OWNER TO " +
                           follower.owner)
                              .c_str());
  });
}

}  // namespace

bool let_rights_follow(Session& s, std::u16string_view table) {
  const Follower follower = find_follower(s, table);
  if (!follower.is_there && !follower.may_make) return false;
  const bool is_made_now = follower.may_make && (!follower.is_there || follower.is_old);
  if (is_made_now && make_follower(s, follower)) return false;
  Statement call = s.database.prepare("SELECT " + follower.function + "(to_regclass(?))");
  return call.bind(1, quoted_table(table)).run();
}

namespace {

// --- Commands ---

// Whom a client means, as SQL takes him. Empty for nobody that PostgreSQL knows.
std::string find_grantee(Session& s, std::u16string_view user) {
  const std::u16string name = letters_of_part(user);
  if (name == u"public") return "PUBLIC";  // no role can have this name
  Statement role = s.database.prepare("SELECT 1 FROM pg_catalog.pg_roles WHERE rolname = ?");
  return role.bind(1, name).step() ? quoted(name) : "";
}

// PostgreSQL only warns when somebody gives what is not his to give.
int32_t check_may_give(Session& s, std::u16string_view table, int32_t mask) {
  Statement row = s.database.prepare(
      "SELECT " + list(mask, "has_table_privilege(c.oid, '", " WITH GRANT OPTION')", " AND ") +
      " FROM pg_catalog.pg_class c WHERE c.oid = to_regclass(?)");
  if (!row.bind(1, quoted_table(table)).step()) return s.heed(GXE_TABLE_NOT_FOUND);
  return row.number(0) ? GXE_SUCCESS : GXE_NO_PERMISSION;
}

int32_t change_rights(Session& s, std::u16string_view table, int32_t mask, const std::string& sql) {
  if (int32_t status = check_may_give(s, table, mask)) return status;
  return s.whole([&] {
    const int32_t status = s.run(sql.c_str());
    if (!status) let_rights_follow(s, table);
    return status;
  });
}

int32_t grant(Session& s, std::u16string_view table, int32_t mask, bool may_give,
              const Text& user) {
  const std::string grantee = find_grantee(s, user), rights = list(mask, "", "", ", ");
  if (grantee.empty()) return s.heed(GXE_BAD_LOGIN_USER);
  if (rights.empty()) return GXE_INVALID_PARAMETER;
  return change_rights(s, table, mask,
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
      "REVOKE " + rights + " ON " + quoted_table(table) + " FROM " + grantee + " CASCADE");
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
  const std::u16string name = letters_of_part(user);
  if (find_grantee(s, user).empty()) return s.answer(GXE_BAD_LOGIN_USER);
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
      "SELECT format('GRANT %s ON %s TO %s%s', privilege_type, ?2::text, CASE grantee WHEN 0 THEN "
      "'PUBLIC' ELSE quote_ident(pg_get_userbyid(grantee)) END, CASE WHEN is_grantable THEN ' WITH "
      "GRANT OPTION' ELSE '' END) FROM pg_catalog.pg_class, aclexplode(relacl) WHERE oid = "
      "to_regclass(?1) AND grantee <> relowner AND privilege_type IN ('SELECT', 'UPDATE', "
      "'INSERT', "
      "'DELETE')");
  row.bind(1, quoted_table(source)).bind(2, quoted_table(target));
  std::string grants;
  while (row.step()) grants.append(grants.empty() ? "" : ";").append(to_utf8(row.text(0)));
  row.reset();
  if (grants.empty()) return GXE_SUCCESS;
  constexpr int32_t kAll =
      GX_SELECT_PRIVILEGE | GX_UPDATE_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  return change_rights(s, target, kAll, grants);
}

void duplicate_privileges(Session& s) {
  const Text owner = s.read_dynamic_text(), name = s.read_dynamic_text();
  std::vector<std::u16string> targets;
  for (int32_t left = s.read<int32_t>(); left > 0; --left)
    targets.push_back(table_name(s.read_dynamic_text()));
  const std::u16string source = TablePath{letters_of_part(owner), path_of(name).table}.name();
  if (!exists(s, source)) return s.answer(GXE_TABLE_NOT_FOUND);
  s.answer(s.whole([&] {
    for (const std::u16string& target : targets)
      if (int32_t status = copy_rights(s, source, target)) return status;
    return GXE_SUCCESS;
  }));
}

}  // namespace

const Commands kCommands = {
    {Command::TableGetUserPermissions, served<get_user_permissions>},
    {Command::TableGrantAccess, served<grant_access>},
    {Command::TableRevokeAccess, served<revoke_access>},
    {Command::TableDuplicatePrivileges, served<duplicate_privileges>},
    {Command::LayerGrantAccess, served<grant_layer_access>},
    {Command::LayerRevokeAccess, served<revoke_layer_access>},
};

}  // namespace kob::store
