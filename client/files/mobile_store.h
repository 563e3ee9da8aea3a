// A Parquet file becomes a store of its own, with one table.
//
// The copy is a client of the store like any other. What it makes has a work name until it is
// whole; when anything fails, nothing is left of it.
#ifndef KOB_CLIENT_FILES_MOBILE_STORE_H_
#define KOB_CLIENT_FILES_MOBILE_STORE_H_

#include "kob/file.h"

namespace kob {

int32_t GXS_fileinfo_copy_to_mmvl(GX_FILEINFO* file, const WChar* destination, const WChar* table);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_STORE_H_
