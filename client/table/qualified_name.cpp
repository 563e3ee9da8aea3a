// Names of tables and columns, as the DBMS of a connection puts them together.
#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "client/connection/request.h"
#include "client/connection/table_name.h"
#include "client/trace/traced.h"
#include "kob/table.h"

namespace kob {
namespace {

constexpr size_t kMaxColumnPart = 128;

// What the rules of a DBMS ask for.
enum Option : uint32_t {
  kDatabase = 0x2,
  kOwner = 0x4,
  kOwnerOfColumn = 0x10,
  kTableOfColumn = 0x20,
};

struct Parts {
  Text database, owner, table, column;
};

Text trimmed(const WChar* part) {
  Text text(view(part));
  GXS_RemoveSpaces(text.data());
  text.resize(std::char_traits<WChar>::length(text.c_str()));
  return text;
}

Text join(const NamingRules& rules, const Parts& p) {
  const bool has_owner = !p.owner.empty(), has_table = !p.table.empty();
  const bool before_owner = !rules.no_database && has_owner && (rules.options & kDatabase);
  const bool by_itself = (rules.options & (kDatabase | kOwner)) == kDatabase;
  const bool of_column = !p.column.empty();
  Text name;
  if (!p.database.empty() && has_table && (before_owner || by_itself))
    name = p.database + rules.database_separator;
  if (has_table && has_owner && (rules.options & (of_column ? kOwnerOfColumn : kOwner)))
    name += p.owner + rules.owner_separator;
  if (!of_column) return name + p.table;
  if (has_table && (rules.options & kTableOfColumn)) name += p.table + rules.table_separator;
  return name + p.column;
}

int32_t make(GX_CONNECTION* handle, const WChar* database, const WChar* owner, const WChar* table,
             const WChar* column, WChar* name) {
  return any_request(handle, [&](Request&) {
    if (!name) return GXE_NULL_POINTER;
    if (view(database).size() > kMaxOwnerPart || view(owner).size() > kMaxOwnerPart ||
        view(table).size() > kMaxTablePart || view(column).size() > kMaxColumnPart)
      return GXE_INVALID_PARAMETER;
    if (int32_t status = ask_naming_rules(handle)) return status;
    const Parts parts{trimmed(database), trimmed(owner), trimmed(table), trimmed(column)};
    // A column with all of its parts can be longer than callers have room for.
    return put({name, kMaxTableName + 1}, join(handle->state->naming_rules, parts),
               GXE_QUALIFIED_NAME_TOO_LONG);
  });
}

// Splits the column off the end of a name. A column may have two halves of its own, with two dots
// between them. False for a column without a table, which leaves no rest.
bool split_column(const NamingRules& rules, TextView name, TextView* rest, TextView* column) {
  const auto last = [&](TextView text) {
    return rules.table_separator == u' ' ? text.npos
                                         : find_last_unquoted(text, rules.table_separator);
  };
  size_t at = last(name);
  if (at != name.npos && at > 0 && name[at - 1] == u'.' && name.size() - at - 1 <= kMaxColumnPart)
    at = last(name.substr(0, at - 1));
  *column = at == name.npos ? name : name.substr(at + 1);
  if (at != name.npos) *rest = name.substr(0, at);
  return at != name.npos;
}

int32_t parse(GX_CONNECTION* handle, const WChar* qualified, WChar* database, WChar* owner,
              WChar* table, WChar* column, int32_t is_column) {
  return any_request(handle, [&](Request&) {
    TextView name = view(qualified);
    if (name.empty()) return GXE_SUCCESS;
    if (int32_t status = ask_naming_rules(handle)) return status;
    if (name.size() >= (is_column ? kMaxColumnName : kMaxTableName + 1))
      return GXE_QUALIFIED_NAME_TOO_LONG;
    if (!database || !owner || !table || (is_column && !column)) return GXE_NULL_POINTER;
    if (is_column) {
      TextView last;
      const bool has_table = split_column(handle->state->naming_rules, name, &name, &last);
      const int32_t status = put({column, kMaxColumnPart + 1}, last, GXE_INVALID_PARAMETER);
      if (status || !has_table) return status;
    }
    const int32_t status = GXS_parse_table_name(handle, Text(name).c_str(), database, owner, table);
    if (status) *database = *owner = *table = 0;
    if (status && column) *column = 0;
    return status;
  });
}

int32_t parse_narrow(GX_CONNECTION* handle, const char* qualified, char* database, char* owner,
                     char* table, char* column, int32_t is_column) {
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  if (!qualified || !*qualified) return GXE_SUCCESS;
  if (!database || !owner || !table || (is_column && !column)) return GXE_NULL_POINTER;
  WChar wide_database[kMaxOwnerPart + 1] = u"", wide_owner[kMaxOwnerPart + 1] = u"",
                                      wide_table[kMaxTablePart + 1] = u"",
                                      wide_column[kMaxColumnPart + 1] = u"";
  const NarrowText name{qualified, is_column ? kMaxColumnName - 1 : kMaxTableName,
                        GXE_QUALIFIED_NAME_TOO_LONG};
  const auto wide_twin = [&](const WChar* text) {
    return GX_table_parse_qualified_nameW(handle, text, wide_database, wide_owner, wide_table,
                                          wide_column, is_column);
  };
  int32_t status = call_wide(wide_twin, name);
  if (!status) status = put_narrow({database, kMaxOwnerPart + 1}, view(wide_database));
  if (!status) status = put_narrow({owner, kMaxOwnerPart + 1}, view(wide_owner));
  if (!status) status = put_narrow({table, kMaxTablePart + 1}, view(wide_table));
  if (!status && is_column) status = put_narrow({column, kMaxColumnPart + 1}, view(wide_column));
  return status;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_make_qualified_nameW(GX_CONNECTION* handle, const WChar* database,
                                      const WChar* owner, const WChar* table, const WChar* column,
                                      WChar* qualified_name) {
  return TRACED(make(handle, database, owner, table, column, qualified_name), ADR(handle),
                IN(database), IN(owner), IN(table), IN(column), OUT(qualified_name));
}
int32_t GX_table_make_qualified_name(GX_CONNECTION* handle, const char* database, const char* owner,
                                     const char* table, const char* column, char* qualified_name) {
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  if (!qualified_name) return told_by(handle, GXE_NULL_POINTER);
  return call_wide(
      [&](auto d, auto o, auto t, auto c) {
        return call_narrow<kMaxTableName + 1>(qualified_name, [&](WChar* wide) {
          return GX_table_make_qualified_nameW(handle, d, o, t, c, wide);
        });
      },
      NarrowText{database}, NarrowText{owner}, NarrowText{table}, NarrowText{column});
}

int32_t GX_table_parse_qualified_nameW(GX_CONNECTION* handle, const WChar* qualified_name,
                                       WChar* database, WChar* owner, WChar* table, WChar* column,
                                       int32_t iscolumn) {
  // Parts that the name has not are left as they were, and can't be shown.
  return TRACED(parse(handle, qualified_name, database, owner, table, column, iscolumn),
                ADR(handle), IN(qualified_name), OUT_ADR(database), OUT_ADR(owner), OUT_ADR(table),
                OUT_ADR(column), IN(iscolumn));
}
int32_t GX_table_parse_qualified_name(GX_CONNECTION* handle, const char* qualified_name,
                                      char* database, char* owner, char* table, char* column,
                                      int32_t iscolumn) {
  return parse_narrow(handle, qualified_name, database, owner, table, column, iscolumn);
}
