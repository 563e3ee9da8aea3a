/*
 * Splits a qualified table name into database, owner and table by the separators of the connected
 * DBMS. The exported parser first makes sure that the naming rules are known, which are kept in
 * the connection's state once fetched, then splits the name and copies the parts into the caller's
 * buffers. Splitting itself touches no connection. It works from the right, since the table comes
 * last and the parts before it may be absent.
 */
#include "client/connection/table_name.h"

#include "base/system/dbms.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"

namespace kob {
namespace {

constexpr size_t kMaxName = 419, kMaxTable = 159, kMaxOwner = 128;
constexpr WChar kNone = u' ';

// The last separator outside double quotes.
size_t find_last(TextView text, WChar separator) {
  bool quoted = false;
  // In owner."a.b" the scan meets the closing quote first, passes over the dot at 8, leaves the
  // quotes at 6 and returns 5. Empty text ends the loop at once.
  for (size_t i = text.size(); i-- > 0;) {
    if (text[i] == u'"') quoted = !quoted;
    if (!quoted && text[i] == separator) return i;
  }
  return TextView::npos;
}
bool has(TextView text, WChar separator) {
  return find_last(text, separator) != TextView::npos;
}

int32_t split(const NamingRules& rules, TextView name, TableName* parts) {
  // Bits outside the mask 6 have no influence here. The form without owners needs exactly 2 under
  // the mask, so bit 4 rules it out.
  constexpr uint32_t kOptions = 6, kDatabaseOnly = 2;
  const WChar database = rules.database_separator, owner = rules.owner_separator;
  const uint32_t options = rules.options & kOptions;
  if (database == kNone && owner == kNone && !options && name.size() > kMaxTable)
    return GXE_QUALIFIED_NAME_TOO_LONG;

  const bool no_owner = database != kNone && owner == kNone && options == kDatabaseOnly;
  const size_t at = find_last(name, no_owner ? database : owner);
  parts->table = at == TextView::npos ? name : name.substr(at + 1);
  const TextView rest = at == TextView::npos ? TextView() : name.substr(0, at);
  if (no_owner) {
    parts->database = rest;
    if (has(rest, database)) return GXE_INVALID_PARAMETER;
  } else {
    // With dots for both, "db.owner.table" is cut at 8, and the rest "db.owner" at 2. Without a
    // second separator the whole rest is the owner.
    const size_t middle = database == kNone ? TextView::npos : find_last(rest, database);
    parts->owner = middle == TextView::npos ? rest : rest.substr(middle + 1);
    if (middle != TextView::npos) parts->database = rest.substr(0, middle);
    // Catches a part too many: "a.b.c.d" leaves "a.b" as the database, which still holds a
    // separator.
    if (has(parts->owner, owner) || has(parts->database, owner)) return GXE_INVALID_PARAMETER;
  }
  const bool fits = parts->table.size() <= kMaxTable && parts->owner.size() <= kMaxOwner &&
                    parts->database.size() <= kMaxOwner;
  return fits ? GXE_SUCCESS : GXE_QUALIFIED_NAME_TOO_LONG;
}

// Some databases of these kinds know only owners.
int32_t is_without_databases(Request& r, bool* without) {
  const int32_t known = r.connection().dbms_id;
  *without = false;
  if (known != kSqlServer && known != kDb2 && known != kDb2Zos) return GXE_SUCCESS;
  // Bits 31 and 32, either of which suffices. The shift needs 64 bits, as the result does not fit
  // into 32.
  constexpr int64_t kOnlyOwners = int64_t{3} << 31;
  int32_t dbms = 0;
  int64_t properties = 0;
  const int32_t status = r.driver() ? r.driver()->get_dbms_info(&dbms, &properties)
                                    : r.call(Command::GetDbmsInfo, out(&dbms), out(&properties));
  *without = properties & kOnlyOwners;
  return status;
}

int32_t ask_rules(Request& r, NamingRules* rules) {
  int32_t status = 0, options = 0;
  WChar separators[5] = u"";
  // All three come whatever the status is.
  if (int32_t failed = r.send(Command::DbmsQualifyRules)) return failed;
  // The server's status is read as a plain value next to the others, apart from a failure of the
  // channel itself.
  if (int32_t failed = r.receive(out(&status), out(&options), out(separators))) return failed;
  *rules = NamingRules::from(static_cast<uint32_t>(options), view(separators));
  return status;
}

}  // namespace

NamingRules NamingRules::from(uint32_t options, TextView separators) {
  NamingRules rules;
  rules.options = options;
  // Separators count by position: ":." sets the database's and the owner's, and the table's keeps
  // its default.
  if (separators.size() > 0) rules.database_separator = separators[0];
  if (separators.size() > 1) rules.owner_separator = separators[1];
  if (separators.size() > 2) rules.table_separator = separators[2];
  return rules;
}

int32_t split_table_name(const NamingRules& rules, TextView name, TableName* parts) {
  *parts = {};
  if (name.size() > kMaxName) return GXE_QUALIFIED_NAME_TOO_LONG;
  const int32_t status = split(rules, name, parts);
  if (status) *parts = {};
  return status;
}

int32_t ask_naming_rules(GX_CONNECTION* handle) {
  if (handle->state->naming_rules.known) return GXE_SUCCESS;
  Request r(handle);
  // Works on a copy, so a failure on the way leaves the state as it was and the next call asks
  // again.
  NamingRules rules = handle->state->naming_rules;  // a driver told most when it was opened
  if (!r.driver()) {
    if (int32_t status = ask_rules(r, &rules)) return status;
  }
  if (int32_t status = is_without_databases(r, &rules.no_database)) return status;
  rules.known = true;
  handle->state->naming_rules = rules;  // only when all of it is known
  return GXE_SUCCESS;
}

}  // namespace kob

// The caller's buffers must hold 129 units for database and owner and 160 for the table,
// terminators included.
int32_t GXS_parse_table_name(GX_CONNECTION* connection, const WChar* name, WChar* database,
                             WChar* owner, WChar* table) try {
  if (!connection || !name || !database || !owner || !table) return GXE_NULL_POINTER;
  *database = *owner = *table = 0;
  if (int32_t status = kob::ask_naming_rules(connection)) return status;
  kob::TableName parts;
  if (int32_t status =
          kob::split_table_name(connection->state->naming_rules, kob::view(name), &parts))
    return status;
  kob::put({database, kob::kMaxOwner + 1}, parts.database);
  kob::put({owner, kob::kMaxOwner + 1}, parts.owner);
  return kob::put({table, kob::kMaxTable + 1}, parts.table);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
