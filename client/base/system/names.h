// Names of tables and columns as callers write them: up to three parts, "database.owner.table",
// joined by dots; a colon may stand in place of the first dot. A dot or colon inside double quotes
// belongs to the name.
#ifndef KOB_CLIENT_BASE_SYSTEM_NAMES_H_
#define KOB_CLIENT_BASE_SYSTEM_NAMES_H_

#include "client/base/system/text.h"

namespace kob {

// Longest parts and names, in units without the terminator.
constexpr size_t kMaxTablePart = 159;
constexpr size_t kMaxOwnerPart = 128;  // also of a database
constexpr size_t kMaxTableName = 419;
constexpr size_t kMaxColumnName = 550;

struct QualifiedName {
  TextView database, owner, name;
};
QualifiedName split_name(TextView name);
// The name of a table as records of the server hold its parts. A blank at the begin of the database
// stands for "database:owner.table", one at the begin of the owner for a table without owner.
Text join_name(TextView database, TextView owner, TextView table);

// The last occurrence outside of quotes, or npos. A quote that is never closed hides nothing.
size_t find_last_unquoted(TextView text, WChar unit);

// The name of a table, a column or an index as SQL of this kind of database takes it (Dbms,
// connect_string.h). Names of the usual kind stand as they are: in quotes some databases tell their
// letters' case. SQLite does not, nor has it qualified names.
Text as_identifiers(TextView name, int32_t dbms);
// A text in single quotes.
Text as_literal(TextView text);

}  // namespace kob

// GXE_INVALID_PARAMETER for a part that is too long, GXE_IRREGULAR_NAME for a column part beyond
// the limit of the DBMS.
GX_API int32_t GXS_verify_table_name_length(const WChar* name);
GX_API int32_t GXS_verify_column_name_length(const WChar* name, int32_t limit);

// First and last occurrence outside of parts in delimiters, or null. The last one is sought from
// the end, where only `delimiter` counts.
GX_API WChar* GXS_dstrchr(const WChar* text, WChar unit, WChar open, WChar close);
GX_API WChar* GXS_dstrrchr(const WChar* text, WChar unit, WChar open, WChar delimiter);
GX_API char* GXS_dstrchrA(const char* text, char c, char open, char close);
GX_API char* GXS_dstrrchrA(const char* text, char c, char open, char delimiter);

// In place: without the enclosing double quotes; without blanks at both ends; ASCII letters in one
// case.
GX_API void GXS_strip_delimiters(WChar* text);
GX_API void GXS_RemoveSpaces(WChar* text);
GX_API void GXS_RemoveSpacesA(char* text);
GX_API char* GXS_LowerCase(char* text);
GX_API char* GXS_UpperCase(char* text);
// Takes the first item that equals `item` out of a list with ";" between its items.
GX_API void GXS_wstr_remove_list_item(WChar* list, const WChar* item);

// "{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}"
GX_API int32_t GXS_is_uuid_string(const WChar* text);
// 0 for letters, digits, "_" and "-": 1 to 14, in mode 1 to 32, where bytes above 127 pass, too.
// Else -1.
GX_API int32_t GXS_name_check(const char* name, int32_t mode);

#endif  // KOB_CLIENT_BASE_SYSTEM_NAMES_H_
