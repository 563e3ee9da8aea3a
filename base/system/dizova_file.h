// The DIZOVA file: storage parameters for tables and indexes, grouped under configuration keywords.
//
//   ##DEFAULTS
//   B_STORAGE                  "PCTFREE 0"
//   END
//
// Everything from a "#" on is a comment, unless it stands in quotes. A value in quotes may go on
// over several lines; \" is a quote in it.
#ifndef KOB_BASE_SYSTEM_DIZOVA_FILE_H_
#define KOB_BASE_SYSTEM_DIZOVA_FILE_H_

#include <string>

#include "kob/dizova.h"
#include "kob/types.h"

namespace kob {

// A value as the file has it, in quotes where it needs them.
std::string dizova_value(const std::string& value);

}  // namespace kob

// The storage of the system tables, as server programs take it: the values of the parameters named
// B_STORAGE, B_INDEX_USER, B_INDEX_ROWID, STATES_TABLE, STATES_INDEX, STATE_LINEAGES_TABLE,
// STATE_LINEAGES_INDEX, VERSIONS_TABLE, VERSIONS_INDEX, MVTABLES_MODIFIED_TABLE,
// MVTABLES_MODIFIED_INDEX, XML_INDEX_TAGS_TABLE, XML_INDEX_TAGS_INDEX, in this order.
typedef struct GX_SYSTEM_STORAGE {
  int16_t found;  // 100 when the keyword had any parameters
  WChar values[13][8001];
} GX_SYSTEM_STORAGE;
GX_RECORD_SIZE(GX_SYSTEM_STORAGE, 208028);

// All keywords, or one; null and 0 when there are none. GXE_DIZOVA_FILE_UNREADABLE without the
// file, GXE_INVALID_DIZOVA_DATA for a name above 31 or a value above 8,001 characters, which is
// also told on standard error.
GX_API int32_t GXS_dizovainfo_read_file(GX_DIZOVAKEYWORD*** keywords, int32_t* count,
                                        const WChar* file_name, const WChar* keyword);
// Replaces the file as a whole, or leaves it as it was: GXE_INVALID_EXPORT_FILE, and
// GXE_INVALID_PARAMETER for a name that is no single word, which could not be read back.
GX_API int32_t GXS_dizovainfo_write_file(const GX_DIZOVAKEYWORD* keywords, int32_t count,
                                         const WChar* file_name);
// Takes the keyword "DEFAULTS" when the one that is asked for is not there. A value of 8,001
// characters has no room in the record: GXE_INVALID_DIZOVA_DATA.
GX_API int32_t GXS_dizovaFile_read_sysconfig(const WChar* keyword, const WChar* file_name,
                                             GX_SYSTEM_STORAGE* storage);

GX_API void GXS_dizovakeywordinfo_free_list(GX_DIZOVAKEYWORD** keywords, int32_t count);
// A list made like that of keywords, or with a count of 1 also the address of a single record's
// handle, which is then cleared.
GX_API void GXS_dizovaparameterinfo_free_list(GX_DIZOVAPARAM** parameters, int32_t count);
GX_API void GXS_dizova_free_keyword_list(WChar** names, int32_t count);
GX_API void GXS_dizova_free_parameter_list(WChar** names, int32_t count);

#endif  // KOB_BASE_SYSTEM_DIZOVA_FILE_H_
