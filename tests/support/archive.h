// An archive for a table of a test.
#ifndef KOB_TESTS_SUPPORT_ARCHIVE_H_
#define KOB_TESTS_SUPPORT_ARCHIVE_H_

#include <gtest/gtest.h>

#include <string>

#include "kob/archive.h"

namespace kob::test {

// Its history has the dates `since` and `until`. Gives what GX_archive_create says.
inline int32_t archive_table(GX_CONNECTION* handle, const std::string& table,
                             const std::string& history, const char* ids = "entry") {
  GX_ARCHIVEINFO* archive = nullptr;
  EXPECT_EQ(GX_archiveinfo_create(&archive), 0);
  EXPECT_EQ(GX_archiveinfo_set_archiving_table(archive, table.c_str()), 0);
  EXPECT_EQ(GX_archiveinfo_set_history_table(archive, history.c_str()), 0);
  EXPECT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), 0);
  EXPECT_EQ(GX_archiveinfo_set_rowid_column(archive, ids), 0);
  const int32_t status = GX_archive_create(handle, archive);
  GX_archiveinfo_free(archive);
  return status;
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_ARCHIVE_H_
