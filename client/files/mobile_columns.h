// The columns of a mobile store, as they follow from those of a file.
#ifndef KOB_CLIENT_FILES_MOBILE_COLUMNS_H_
#define KOB_CLIENT_FILES_MOBILE_COLUMNS_H_

#include <span>
#include <vector>

#include "base/system/text.h"
#include "kob/file.h"

namespace kob {

// Names that the store takes: a reserved word gets a number, what is neither a letter nor a digit
// becomes "_", and no two differ in case alone. "OBJECTID" stays only with whole numbers.
int32_t GXS_mmvl_normalize_column_names(GX_CONNECTION* handle, int16_t count,
                                        GX_COLUMN_DEF* columns);

// "name", "name_1", "name_2" ...: the first that no column has.
Text free_column_name(TextView name, std::span<const GX_COLUMN_DEF> columns);

struct MobileColumns {
  static constexpr int kNone = -1;

  // From an open file. XML documents stay behind.
  int32_t take(GX_CONNECTION* handle, const GX_FILEINFO& file);
  // Behind those of the file. Gives its place.
  int append(TextView name, int32_t type, int32_t size, bool nulls_allowed, int16_t row_id_type);
  bool is_of_file(int place) const { return place < static_cast<int>(in_file.size()); }

  std::vector<GX_COLUMN_DEF> in_file, in_store;  // with other names, but in the same order
  // Places, or kNone.
  int shape = kNone;  // that which the file's layer describes
  int row_id = kNone;
  int uuid = kNone;  // that tells rows apart over several stores
};

bool is_row_id_type(int32_t type);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_COLUMNS_H_
