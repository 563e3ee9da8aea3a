// Readers of small parameter texts, and the prompt for a password.
#ifndef KOB_BASE_SYSTEM_PARAMETER_TEXT_H_
#define KOB_BASE_SYSTEM_PARAMETER_TEXT_H_

#include "kob/types.h"

// The parts of a version text, a byte each: 5, 4 and 3 of them.
GX_API void GXS_parse_altibase_version(const WChar* version, uint8_t* parts);
GX_API void GXS_parse_hana_version(const WChar* version, uint8_t* parts);
GX_API void GXS_parse_teradata_version(const WChar* version, uint8_t* parts);

// "GRID,10,30", "1000,0,0", "AUTOMATIC", "NONE", "RTREE": the type of a spatial index
// (spatial_index.h) and its grid sizes. Flag 32 for "SPARSE".
GX_API int32_t GXS_parse_spatial_index_parameters(void* reserved, const char* text, int32_t* type,
                                                  double* g1, double* g2, double* g3,
                                                  int32_t* flags);
// "OBJECTID USER 5": the column, who maintains it, a number. 1 when the text ends with the number,
// else 0 or an error. The column needs 64 bytes.
GX_API int32_t GXS_parse_rowid_column_parameters(void* reserved, const char* text, char* column,
                                                 int32_t* maintainer, int64_t* number);
// Lists with any of the delimiters between their items, "," for none. The columns are the caller's,
// each to be freed, and the list; the numbers go into an array of the caller with `max` entries.
GX_API int32_t GXS_parse_column_list(void* reserved, const char* text, const char* delimiters,
                                     int32_t* count, char*** columns);
GX_API int32_t GXS_parse_float_list(void* reserved, char* text, const char* delimiters, int32_t min,
                                    int32_t max, int32_t* count, double* numbers);

// Reads a password without showing it. The number of characters typed, Enter included; from a file
// the length of its line. Ctrl-C ends the process.
GX_API int32_t GXS_get_password(char* password, int32_t size);

#endif  // KOB_BASE_SYSTEM_PARAMETER_TEXT_H_
