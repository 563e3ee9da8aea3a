// Descriptions of tables within the library.
#ifndef KOB_CLIENT_TABLE_TABLE_METADATA_H_
#define KOB_CLIENT_TABLE_TABLE_METADATA_H_

#include <memory>

#include "kob/table_metadata.h"

namespace kob {

struct FreeTable {
  void operator()(GX_TABLE_METADATA* table) const;
};
using OwnTable = std::unique_ptr<GX_TABLE_METADATA, FreeTable>;

// Copies of columns and key only what the mask of GX_table_metadata_get asks for. The target is a
// live record that has neither; after a failure it holds what was copied.
int32_t copy_table(const GX_TABLE_METADATA& from, int32_t mask, GX_TABLE_METADATA* to);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_TABLE_METADATA_H_
