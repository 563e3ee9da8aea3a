// Definitions: what a stream is to write or to read. The server answers each with its columns.
#include "client/stream/define.h"

#include <cstring>

#include "base/geometry/tq.h"
#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/table_record.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/connection/coordsys_text.h"
#include "kob/layer.h"

namespace kob {

// --- What the server tells of the columns ---

int32_t read_coordref(CHANLSYS* channel, OwnCoordref* coordref, int32_t* problem) {
  GX_COORDREF* made = nullptr;
  if (TqCoordRefCreate(&made)) return GXE_NETWORK_IO;  // no memory to go on with
  coordref->reset(made);
  if (CH_read_coordref(channel, made)) return GXE_NETWORK_IO;
  // Keeps the first problem and goes on, so a later reference can't hide the status of an earlier
  // one. The return value speaks of the channel alone.
  const int32_t status = for_client(GXS_rebuild_transmitted_coordsys(made));
  if (*problem == GXE_SUCCESS) *problem = status;
  return GXE_SUCCESS;
}

namespace {

// Takes the one reference off the channel and gives each shape column a copy, since columns own
// theirs separately. Nothing follows it in the description, so the loop may stop at the first
// problem.
int32_t read_common_coordref(Stream& stream, CHANLSYS* channel) {
  OwnCoordref common;
  int32_t problem = GXE_SUCCESS;
  if (read_coordref(channel, &common, &problem)) return GXE_NETWORK_IO;
  for (int16_t i = 0; i < stream.row.num_columns && !problem; ++i) {
    if (stream.definition(i).kob_type != GX_SHAPE_TYPE) continue;
    // Shapes that are given to an analysis keep their heights and measures.
    stream.row.entity_flags[i] = GX_3D_MASK | GX_MEASURE_MASK;
    GX_COORDREF* copy = nullptr;
    problem = GX_coordref_create(&copy);
    // Handed to the column before the status is looked at, so that it has an owner even if the
    // duplication fails.
    stream.columns[i].coordref.reset(copy);
    if (!problem) problem = GX_coordref_duplicate(common.get(), copy);
  }
  return problem;
}

// Other than 0 only when the channel is lost.
int32_t read_shape_column(Stream& stream, Request& r, DescriptionOf kind, int16_t i,
                          int32_t* problem) {
  CHANLSYS* channel = r.channel();
  StreamColumn& column = stream.columns[i];
  // The reads follow the order on the wire, and each must be made or left out exactly as the
  // server wrote it. One value too many or too few would shift all that follows.
  if (int32_t status = CH_read_ulong(channel, &stream.row.entity_flags[i])) return status;
  // Rows to write have no shape flags, and a statement has them at any release. For the other
  // kinds they come from servers of release 92007 on, as needs() gives an error for older ones.
  const bool has_flags =
      kind != DescriptionOf::kRowsToWrite && (kind == DescriptionOf::kStatement || !r.needs(92007));
  if (has_flags)
    if (int32_t status = CH_read_long(channel, &column.shape_flags)) return status;
  if (kind == DescriptionOf::kStatement)
    if (int32_t status = CH_read_long(channel, &column.spatial_type)) return status;
  if (int32_t status = read_coordref(channel, &column.coordref, problem)) return status;
  const bool has_second =
      (column.shape_flags & GX_LAYER_HAS_SECONDARY) && kind != DescriptionOf::kStatement;
  return has_second ? read_coordref(channel, &column.second_coordref, problem) : GXE_SUCCESS;
}

}  // namespace

int32_t read_columns(Stream& stream, Request& r, DescriptionOf kind) {
  CHANLSYS* channel = r.channel();
  stream.forget_row();
  if (int32_t status = CH_read_column_def(channel, &stream.row.num_columns, &stream.row.columns))
    return r.lose(status);
  const int16_t count = stream.row.num_columns;
  stream.columns.resize(count);
  // At least one element, because calloc may answer a size of 0 with null, which would look like a
  // lack of memory here.
  stream.row.entity_flags =
      static_cast<uint32_t*>(std::calloc(std::max<int16_t>(count, 1), sizeof(uint32_t)));
  if (!stream.row.entity_flags) return r.lose(GXE_OUT_OF_MEMORY);
  // True up to 89313 and from 90000 to 103007, false between these ranges and from 103008 on. So
  // 89313 gives true, 89500 false, 90000 true.
  stream.row.dates_in_parts =
      r.connection().release.release < 103008 &&
      (r.connection().release.release <= 89313 || r.connection().release.release >= 90000);

  if (kind == DescriptionOf::kColumnsAlone) return GXE_SUCCESS;
  if (kind == DescriptionOf::kAnalysis) return read_common_coordref(stream, channel);

  const auto read_raster_id = [&](int16_t i) {
    return CH_read_long(channel, &stream.columns[i].raster_column_id);
  };
  // For rows to write, the id of the first raster column comes before all shape columns, and no
  // other raster id follows. For a query each raster column has its id at its own place in the
  // loop below.
  if (kind == DescriptionOf::kRowsToWrite) {
    int16_t first = 0;
    while (first < count && stream.definition(first).kob_type != GX_RASTER_TYPE) ++first;
    if (first < count && read_raster_id(first)) return GXE_NETWORK_IO;
  }
  // Collects what is wrong with a reference while the loop reads on. It is returned after the last
  // column, when the channel stands behind the description.
  int32_t problem = GXE_SUCCESS;
  for (int16_t i = 0; i < count; ++i) {
    const int32_t type = stream.definition(i).kob_type;
    if (type == GX_RASTER_TYPE && kind == DescriptionOf::kQuery && read_raster_id(i))
      return GXE_NETWORK_IO;
    if (type == GX_SHAPE_TYPE && read_shape_column(stream, r, kind, i, &problem))
      return GXE_NETWORK_IO;
  }
  return problem;
}

namespace {

// Ends both ways of setting up. After a failure the columns are dropped and the operation and
// status of the stream stay as they were, so a half-read description is not taken for a
// definition.
int32_t finish_definition(Stream& stream, int32_t status, StreamOperation operation) {
  if (status != GXE_SUCCESS) {
    stream.forget_row();
    return status;
  }
  stream.operation = operation;
  stream.status = kInitialize;
  return GXE_SUCCESS;
}

}  // namespace

int32_t set_up_reading(Stream& stream, Request& r, DescriptionOf kind, StreamOperation operation) {
  const int32_t status = read_columns(stream, r, kind);
  stream.use_block_for(SB_RECEIVE);
  return finish_definition(stream, status, operation);
}

int32_t set_up_writing(Stream& stream, Request& r, StreamOperation operation, DescriptionOf kind) {
  int32_t status = read_columns(stream, r, kind);
  // Needs the columns, so it waits for a description without problems. If it fails,
  // finish_definition drops the columns again.
  if (status == GXE_SUCCESS) status = stream.allocate_row();
  stream.use_block_for(SB_SEND);
  return finish_definition(stream, status, operation);
}

// --- Checks ---

int32_t check_table(const WChar* table, size_t limit) {
  if (!table) return GXE_NULL_POINTER;
  const size_t length = GXS_wstrlen(table);
  // Callers choose the limit: check_rows_of allows 419 characters, while check_construct passes
  // SIZE_MAX and leaves the upper bound to the check of the name below.
  if (length < 1 || length > limit) return GXE_INVALID_PARAMETER;
  return GXS_verify_table_name_length(table);
}

int32_t check_columns(int16_t count, const WChar* const* columns, int32_t limit) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!columns) return GXE_NULL_POINTER;
  for (int16_t i = 0; i < count; ++i) {
    if (!columns[i]) return GXE_NULL_POINTER;
    // This bound is the same for all connections, whereas `limit` comes from the caller.
    if (!columns[i][0] || GXS_wstrlen(columns[i]) > 550) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_column_name_length(columns[i], limit)) return status;
  }
  return GXE_SUCCESS;
}

int32_t refuse_low_id() {
  TqsSetReason(
      GXE_INVALID_PARAMETER,
      "row ids begin with 1: rows with lower ones, which other programs make, are found and "
      "changed by a where clause");
  return GXE_INVALID_PARAMETER;
}

// Ids of 0 and less are refused at any release. A server without wide ids takes 2147483647 at
// most, so 2147483648 gives GXE_OVERFLOW_32BIT.
int32_t check_id(Request& r, int64_t id) {
  if (id < 1) return refuse_low_id();
  return r.needs(kWideIds) && id > INT32_MAX ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

int32_t check_column_count(Request& r, int16_t count) {
  constexpr int16_t kMostForOldInstances = 500;
  if (count < 1) return GXE_INVALID_PARAMETER;
  // The release of the instance decides here, not that of the server: below kManyColumns 500
  // columns pass and 501 don't.
  const bool is_old = r.connection().instance_release.release < kManyColumns;
  return is_old && count > kMostForOldInstances ? GXE_TOO_MANY_COLUMNS : GXE_SUCCESS;
}

int32_t check_rows_of(Request& r, const WChar* table, int16_t count, const WChar* const* columns) {
  int32_t status = check_column_count(r, count);
  if (!status) status = check_table(table, 419);
  return status ? status : check_columns(count, columns, r.connection().column_names.allowed);
}

// The 64-bit kind counts only if the column itself is a 64-bit integer, the other kind whatever
// its type.
bool has_reserved_ids(const GX_COLUMN_DEF& column) {
  return column.row_id_type == GX_ROWID_ENGINE ||
         (column.row_id_type == GX_ROWID_ENGINE_64 && column.kob_type == GX_INT64_TYPE);
}

}  // namespace kob
