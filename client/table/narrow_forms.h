// Texts and definitions between the wide form and that of the process code page. Each result is new
// memory, for free(). After a failure there is none, and the pointer is null.
#ifndef KOB_CLIENT_TABLE_NARROW_FORMS_H_
#define KOB_CLIENT_TABLE_NARROW_FORMS_H_

#include <cstdlib>

#include "base/system/codepage.h"
#include "kob/column.h"

// Where the pointer already holds a buffer the text goes there. One for narrow text must have room
// for 3 bytes per unit.
GX_API int32_t GXS_string_wide_to_narrow(GXS_cpgcnv* reserved, const WChar* text, char** narrow);
GX_API int32_t GXS_string_narrow_to_wide(GXS_cpgcnv* reserved, const char* text, WChar** wide);

// All texts in one block. Each must have 1 to `limit` characters.
GX_API int32_t GXS_string_array_wide_to_narrow(GXS_cpgcnv* reserved, int32_t count,
                                               const WChar* const* texts, int32_t limit,
                                               char*** narrow);
GX_API int32_t GXS_string_array_narrow_to_wide(GXS_cpgcnv* reserved, int32_t count,
                                               const char* const* texts, int32_t limit,
                                               WChar*** wide);

// GXE_INVALID_COLUMN_DEFINITION for a name that is empty or too long.
GX_API int32_t GXS_column_def_array_wide_to_narrow(GXS_cpgcnv* reserved, int32_t count,
                                                   const GX_COLUMN_DEF* columns,
                                                   GX_COLUMN_DEF_A** narrow);
GX_API int32_t GXS_column_def_array_narrow_to_wide(GXS_cpgcnv* reserved, int32_t count,
                                                   const GX_COLUMN_DEF_A* columns,
                                                   GX_COLUMN_DEF** wide);

// Given back with free_indexes().
GX_API int32_t GXS_index_def_array_wide_to_narrow(GXS_cpgcnv* reserved, int32_t count,
                                                  const GX_INDEX_DEF* indexes,
                                                  GX_INDEX_DEF_A** narrow);
GX_API int32_t GXS_index_def_array_narrow_to_wide(GXS_cpgcnv* reserved, int32_t count,
                                                  const GX_INDEX_DEF_A* indexes,
                                                  GX_INDEX_DEF** wide);

namespace kob {

// Indexes of either form, with their names and directions.
template <class Index>
void free_indexes(int32_t count, Index* indexes) {
  for (int32_t i = 0; indexes && i < count; ++i) {
    std::free(indexes[i].column_names);
    std::free(indexes[i].ascending);
  }
  std::free(indexes);
}

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_NARROW_FORMS_H_
