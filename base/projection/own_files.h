#ifndef KOB_BASE_PROJECTION_OWN_FILES_H_
#define KOB_BASE_PROJECTION_OWN_FILES_H_

#include <proj.h>

namespace kob::projection {

// The files of PROJ's own folders, for reading. No other is there.
const PROJ_FILE_API* own_files();
// How many of them the calling thread could not open so far, for want of descriptors or memory.
int num_missed_files();

}  // namespace kob::projection

#endif  // KOB_BASE_PROJECTION_OWN_FILES_H_
