// Names of tables and columns as callers write them: up to three parts, "database.owner.table",
// joined by dots; a colon may stand in place of the first dot. A dot or colon inside double quotes
// belongs to the name.
#ifndef KOB_BASE_SYSTEM_NAMES_H_
#define KOB_BASE_SYSTEM_NAMES_H_

#include "base/system/text.h"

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

// Is a character beyond 16 bits cut in the middle? Such a name can't be sent.
bool has_half_character(TextView text);

// --- Names in SQL, by the kind of the database (Dbms, dbms.h) ---
//
// What a caller wrote is taken apart and written anew, so that a name is a name wherever it stands.
// SQLite has no qualified names: there a dot belongs to the name, but for that of "main.".

// One part of a name: a schema, a table, a column, a role. In quotes it is meant to the letter;
// else the database may know it in another case.
struct NamePart {
  NamePart() = default;
  explicit NamePart(TextView written);  // with its quotes, if it has any; dots belong to it
  // For catalogues. A name that SQL must have in quotes is one to the letter, though it had none.
  NamePart(TextView written, int32_t dbms);
  Text letters;
  bool is_exact = false;
};

// In the quotes of the database where it needs some. Names of the usual kind stand as they are,
// since in quotes some databases tell their letters' case.
Text as_identifier(const NamePart& part, int32_t dbms);
Text as_identifiers(TextView name, int32_t dbms);  // each part by itself
// GXE_IRREGULAR_NAME for Informix and a name that needs quotes: those of its SQL make texts. Also
// for PostgreSQL and a part of more than 63 bytes, which it would cut, and mean something else.
int32_t check_identifiers(TextView name, int32_t dbms);

// A text in single quotes. Without a kind of database a backslash is a letter like others.
Text as_literal(TextView text, int32_t dbms = 0);
// The text under which a catalogue has the part. `fold` is the SQL function, if it takes one, that
// gives a name without quotes the case in which the catalogue keeps it.
Text as_catalogue_text(const NamePart& part, int32_t dbms, TextView fold = {});

}  // namespace kob

// GXE_INVALID_PARAMETER for a part that is too long, GXE_IRREGULAR_NAME for a column part beyond
// the limit of the DBMS, GXE_CODEPAGE_CONVERSION for one with half a character.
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

#endif  // KOB_BASE_SYSTEM_NAMES_H_
