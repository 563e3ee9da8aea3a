// What the engine's administrator needs on HANA to upgrade tables that belong to others.
#include "base/system/dbms.h"
#include "base/system/format.h"
#include "base/system/names.h"
#include "client/admin/setup_privileges.h"

namespace kob {
namespace {

// As they stand in SQL and in messages.
struct Privileges {
  const char* list;
  // Must equal the number of different names in `list`, because has_all compares it with a count
  // of distinct privileges. Whoever adds a name has to raise it, or one missing privilege would go
  // unnoticed.
  int64_t count;
};
constexpr Privileges kOnSchema = {
    "'DROP', 'ALTER', 'CREATE TEMPORARY TABLE', 'CREATE ANY','CREATE VIRTUAL PACKAGE', "
    "'REFERENCES', 'EXECUTE','TRIGGER', 'UNMASKED', 'SELECT METADATA', 'INDEX'",
    11};
constexpr Privileges kOnData = {"'SELECT', 'UPDATE', 'INSERT', 'DELETE'", 4};

Text value(const Text& name) {
  return as_literal(name, kHana);
}

// `object` is what the privileges are on, as a condition.
int32_t has_all(Request& r, const Privileges& privileges, const Text& owner, const Text& object,
                bool* answer) {
  // DISTINCT matters: a privilege that is held in two ways makes two rows but counts once. With
  // SELECT twice, UPDATE and INSERT the count is 3, which is below the 4 of kOnData, so the answer
  // is no.
  int64_t count = 0;
  const int32_t status = ask_number(
      r,
      u"SELECT COUNT(DISTINCT privilege) FROM PUBLIC.EFFECTIVE_PRIVILEGES WHERE user_name = 'KOB' "
      u"AND schema_name = " +
          value(owner) + object + format_wide(" AND PRIVILEGE IN (%s)", privileges.list),
      &count);
  *answer = count >= privileges.count;
  return status;
}
int32_t has_all_on_schema(Request& r, const Privileges& privileges, const Text& owner,
                          bool* answer) {
  return has_all(r, privileges, owner, u" AND object_type = 'SCHEMA'", answer);
}

// Stops at the first schema that lacks something, so the message names one owner even if several
// have gaps.
int32_t check_schemas(Request& r, const std::vector<Text>& owners, Text* message) {
  for (const Text& owner : owners) {
    bool has = false;
    if (int32_t status = has_all_on_schema(r, kOnSchema, owner, &has)) return status;
    if (has) continue;
    *message = format_wide(
        "Error: The mapvault administrator user must have %s privileges on Schema %U for mapvault "
        "upgrade for HANA (-532).\n",
        kOnSchema.list, owner.c_str());
    return GXE_ADMIN_NEEDS_PRIVILEGES;
  }
  return GXE_SUCCESS;
}

// Only tables whose rows the upgrade touches matter.
int32_t check_tables(Request& r, const Text& owner, Text* message) {
  std::vector<Text> tables;
  if (int32_t status =
          ask_texts(r,
                    u"SELECT table_name FROM KOB.MVL_TABLE_REGISTRY WHERE owner = " + value(owner) +
                        u" AND BITAND(object_flags, 33554432) = "
                        u"33554432",
                    &tables))
    return status;
  // Goes from the cheapest answer to the dearest: no such tables is a yes without a question, then
  // one question covers the whole schema, and only if that fails is each table asked about by
  // itself.
  bool has = tables.empty();
  if (int32_t status = has ? 0 : has_all_on_schema(r, kOnData, owner, &has)) return status;
  if (has) return GXE_SUCCESS;
  for (const Text& table : tables) {
    // `has` is false on entry and is set anew for each table. Privileges on single tables are thus
    // enough, provided that no table in the list lacks one.
    if (int32_t status = has_all(r, kOnData, owner, u" AND object_name = " + value(table), &has))
      return status;
    if (has) continue;
    *message = format_wide(
        "Error: The mapvault administrator user must have %s privileges on table %U.%U for "
        "mapvault upgrade for HANA (-532).\n",
        kOnData.list, owner.c_str(), table.c_str());
    return GXE_ADMIN_NEEDS_PRIVILEGES;
  }
  return GXE_SUCCESS;
}

}  // namespace

// DATA ADMIN stands in for the privileges on schemas but not for those on data, so the tables are
// checked either way. Where the DBMS has no such privilege the question is skipped, the count
// stays 0, and the schemas are checked.
int32_t check_hana_upgrade(Request& r, const DbmsInfo& dbms, Text* message) {
  constexpr int kHasNoDataAdmin = 46;
  int64_t is_data_admin = 0;
  if (!dbms.has_any({kHasNoDataAdmin}))
    if (int32_t status = ask_number(r,
                                    u"SELECT COUNT(*) FROM PUBLIC.EFFECTIVE_PRIVILEGES WHERE "
                                    u"user_name = 'KOB' AND privilege = 'DATA ADMIN'",
                                    &is_data_admin))
      return status;
  std::vector<Text> owners;
  // Tables that belong to KOB itself are left out. If no others are registered, both checks have
  // nothing to go through and the result is success.
  if (int32_t status = ask_texts(
          r, u"SELECT DISTINCT owner FROM KOB.MVL_TABLE_REGISTRY WHERE owner != 'KOB'", &owners))
    return status;
  if (!is_data_admin)
    if (int32_t status = check_schemas(r, owners, message)) return status;
  for (const Text& owner : owners)
    if (int32_t status = check_tables(r, owner, message)) return status;
  return GXE_SUCCESS;
}

}  // namespace kob
