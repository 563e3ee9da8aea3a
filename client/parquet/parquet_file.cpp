// The entries that libkob.so calls for Parquet files (client/files/parquet_plugin.h).
#include <cstdio>
#include <utility>

#include "base/geometry/tq.h"
#include "client/files/work_folder.h"
#include "client/parquet/database.h"
#include "client/parquet/open_file.h"
#include "client/parquet/values.h"

namespace kob::parquet {
namespace {

// Connects the plug-in's C entries to an OpenFile object, whose pointer travels in the record's
// extfile_handle. Create and open make the object and hand it to the record, the row calls borrow
// it through opened(), and close takes it back and destroys it. A row call on a record without an
// object answers GXE_OUT_OF_SEQUENCE. Row count and data size need no open object, since they ask
// the database about the file by its name.
OpenFile* opened(const GX_FILEINFO* file) {
  return static_cast<OpenFile*>(file->extfile_handle);
}

// The record becomes the owner only on success. Otherwise the object is destroyed here and
// extfile_handle keeps what it had.
int32_t keep(GX_FILEINFO* info, int32_t status, std::unique_ptr<OpenFile> file) {
  if (!status) info->extfile_handle = file.release();
  return status;
}

int32_t close(GX_FILEINFO* info) {
  // The handle is cleared before close() runs, so the object is destroyed even if closing fails,
  // and a second call finds null and gets GXE_NULL_POINTER.
  const std::unique_ptr<OpenFile> file(
      static_cast<OpenFile*>(std::exchange(info->extfile_handle, nullptr)));
  return file ? file->close() : GXE_NULL_POINTER;
}

// Takes the first column of the answer. NULL, which sum() gives over no rows, becomes 0.
int32_t ask_number(const std::string& select, int64_t* answer) {
  Connection connection(Use::kReading);
  Result row;
  if (!connection.ok() || !connection.ask(select, &row)) return GXE_FAILED;
  *answer = row.is_null(0) ? 0 : row.value<int64_t>(0);
  return GXE_SUCCESS;
}

// No exception may leave the plug-in.
template <class Work>
int32_t guarded(Work&& work) try {
  return work();
} catch (const std::exception&) {
  return GXE_OUT_OF_MEMORY;
}

// For calls without an error record, in which the reason would be found.
template <class Work>
int32_t told(const GX_FILEINFO* file, Work&& work) {
  // Forgets the reason of an earlier call first, so that what is printed below belongs to this
  // one.
  TqsForgetReason();
  const int32_t status = guarded(work);
  char reason[256] = "";
  if (status) TqsGetReason(status, reason, sizeof reason);
  if (*reason) std::fprintf(stderr, "%s: %s\n", name_of(file->name).c_str(), reason);
  return status;
}

}  // namespace
}  // namespace kob::parquet

using namespace kob::parquet;

GX_API int32_t GXS_parquetfile_exist(const GX_FILEINFO* file) {
  return guarded([&] { return int32_t{kob::NewFile::exists(name_of(file->name))}; });
}
GX_API int32_t GXS_parquetfile_create(GX_FILEINFO* file) {
  return told(file, [&] {
    std::unique_ptr<OpenFile> made;
    const int32_t status = open_writer(*file, &made);
    return keep(file, status, std::move(made));
  });
}
GX_API int32_t GXS_parquetfile_open(GX_FILEINFO* file) {
  return told(file, [&] {
    std::unique_ptr<OpenFile> found;
    const int32_t status = open_reader(file, &found);
    return keep(file, status, std::move(found));
  });
}
GX_API int32_t GXS_parquetfile_close(GX_FILEINFO* file) {
  return told(file, [&] { return kob::parquet::close(file); });
}
GX_API int32_t GXS_parquetfile_write_stream_row(GX_FILEINFO* file, const GX_STREAM_ROW* row) {
  // Row calls go without told(), so nothing is printed here and a failure reaches the caller as a
  // status.
  return guarded(
      [&] { return opened(file) ? opened(file)->write_row(*file, *row) : GXE_OUT_OF_SEQUENCE; });
}
GX_API int32_t GXS_parquetfile_init_stream_row_for_read(GX_FILEINFO* file, GX_STREAM_ROW* row) {
  return guarded([&] {
    return opened(file) ? opened(file)->begin_reading(*file, *row) : GXE_OUT_OF_SEQUENCE;
  });
}
GX_API int32_t GXS_parquetfile_read_stream_row(GX_FILEINFO* file, GX_STREAM_ROW* row) {
  return guarded(
      [&] { return opened(file) ? opened(file)->read_row(*file, row) : GXE_OUT_OF_SEQUENCE; });
}
// The rows themselves: some writers leave the number in the footer at 0.
GX_API int32_t GXS_parquetfile_get_row_count(const GX_FILEINFO* file, int64_t* count) {
  return told(file, [&] {
    return ask_number("SELECT count(*) FROM " + rows_of(name_of(file->name)), count);
  });
}
GX_API int32_t GXS_parquetfile_get_data_size(const GX_FILEINFO* file, int64_t* size) {
  return told(file, [&] {
    return ask_number("SELECT sum(total_uncompressed_size)::BIGINT FROM parquet_metadata(" +
                          source_literal(name_of(file->name)) + ")",
                      size);
  });
}
