// What a stream asks the server to do with many rows at once: those of a list of ids, of a where
// clause or of a log file.
#include "base/protocol/commands.h"
#include "client/stream/define.h"
#include "client/stream/parameters.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// A deletion that is done at once leaves the stream as it was, but for what it did last.
int32_t mark_deletion(Stream& stream, int32_t status) {
  if (status == GXE_SUCCESS) stream.operation = kDeleteRow;
  return status;
}

struct IdListOperation {
  Command command;
  size_t table_limit;
  int64_t least_id;
  bool deletes;
  int32_t release = 0;
};
constexpr IdListOperation kCopy{Command::StreamCopyStateRows, 420, 1, false};
constexpr IdListOperation kRestore{Command::StreamRestoreRows, 419, 1, false};
constexpr IdListOperation kRestoreFromLineage{Command::StreamRestoreRowsFromLineageByRowid, 419, 1,
                                              false, 90000};
constexpr IdListOperation kDelete{Command::StreamDeleteByIds, 419, INT64_MIN, true};
constexpr IdListOperation kSyncDelete{Command::StreamSyncDeleteByIds, 419, INT64_MIN, true};

template <class Id>
int32_t with_ids(GX_STREAM* handle, const IdListOperation& operation, const WChar* table,
                 const Id* ids, int64_t count) {
  return define(
      handle,
      [&](Request& r) {
        if (!table || !ids) return GXE_NULL_POINTER;
        if (int32_t status = check_table(table, operation.table_limit)) return status;
        return count < 1 ? GXE_INVALID_PARAMETER : check_ids(r, ids, count, operation.least_id);
      },
      [&](Stream& stream, Request& r) {
        if (int32_t status = r.needs(operation.release)) return status;
        const int32_t status = r.call(operation.command, stream.id, table, row_ids(ids, count));
        return operation.deletes ? mark_deletion(stream, status) : status;
      });
}

int32_t delete_row(GX_STREAM* handle, const WChar* table, int64_t id) {
  return define(
      handle,
      [&](Request& r) {
        const int32_t status = check_table(table, 419);
        return status ? status : check_id(r, id);
      },
      [&](Stream& stream, Request& r) {
        return mark_deletion(stream,
                             r.call(Command::DeleteRow, stream.id, table, sized(id, kWideIds)));
      });
}

// A deletion with values is one that the stream executes, here at once. It may go on with others.
int32_t delete_with_values(Stream& stream, Request& r, const WChar* table, const WChar* where) {
  ParameterValues values;
  if (int32_t status = values.gather(stream)) return status;
  if (int32_t status = r.call(Command::StreamDeleteTable, stream.id, table, dynamic(where)))
    return status;
  stream.operation = kDeleteTable;
  const int32_t status = r.call(Command::ExecuteDeleteTable, stream.id, values.first_part(stream));
  return status == GXE_NO_ROWS_DELETED ? int32_t{GXE_SUCCESS} : status;
}

int32_t delete_where(GX_STREAM* handle, const WChar* table, const WChar* where) {
  return define(
      handle, [&](Request&) { return check_table(table, 419); },
      [&](Stream& stream, Request& r) {
        if (!stream.parameters.empty()) return delete_with_values(stream, r, table, where);
        return mark_deletion(stream,
                             r.call(Command::StreamDeleteWhere, stream.id, table, dynamic(where)));
      });
}

// Deletions that the stream executes. One that the server refuses is defined all the same; to
// execute it then tells why it fails.
template <class... Parts>
int32_t define_deletion(Stream& stream, Request& r, Command command, const Parts&... parts) {
  const int32_t status = r.call(command, stream.id, parts...);
  if (status == GXE_NETWORK_IO) return status;
  stream.operation = kDeleteTable;
  stream.status = kInitialize;
  return status;
}

int32_t delete_table(GX_STREAM* handle, const WChar* table, const WChar* where) {
  return define(
      handle,
      [&](Request& r) {
        const int32_t status = check_table(table, 419);
        return status ? status : r.needs(kMarkers);
      },
      [&](Stream& stream, Request& r) {
        return define_deletion(stream, r, Command::StreamDeleteTable, table, dynamic(where));
      });
}

int32_t delete_by_logfile(GX_STREAM* handle, GX_LOG log, const WChar* table, const WChar* where) {
  return define(
      handle,
      [&](Request& r) {
        if (log < 0) return GXE_INVALID_PARAMETER;
        const int32_t status = check_table(table, 290);
        return status ? status : r.needs(kMarkers);
      },
      [&](Stream& stream, Request& r) {
        return define_deletion(stream, r, Command::StreamDeleteTableByLogfile, log, dynamic(table),
                               dynamic(where ? where : u""));
      });
}

// The rows of a log file take the values that the stream is given.
template <class... Parts>
int32_t update_by_logfile(GX_STREAM* handle, Command command, GX_LOG log, const WChar* table,
                          int16_t count, const WChar* const* columns, const WChar* where,
                          int32_t moment_status, const Parts&... parts) {
  return define(
      handle,
      [&](Request& r) {
        if (log < 0) return GXE_INVALID_PARAMETER;
        if (!table || !columns) return GXE_NULL_POINTER;
        if (count < 1) return GXE_INVALID_PARAMETER;
        if (moment_status) return moment_status;
        const int32_t status = check_table(table, 290);
        return status ? status : check_columns(count, columns, r.connection().column_names.dbms);
      },
      [&](Stream& stream, Request& r) {
        const int32_t status =
            r.call(command, stream.id, log, dynamic(table), column_names(count, columns),
                   dynamic(where ? where : u""), parts...);
        return status ? status : set_up_writing(stream, r, kUpdateTable);
      });
}

}  // namespace
}  // namespace kob

using namespace kob;

#define KOB_ID_LIST_WIDE(function, Id, traced, operation, ids, count)                     \
  int32_t function(GX_STREAM* stream, const WChar* table, const Id* ids, Id count) {      \
    return TRACED_AS(traced, with_ids(stream, operation, table, ids, count), ADR(stream), \
                     IN(table), IN_EACH(ids, count), IN(count));                          \
  }
#define KOB_ID_LIST(function, Id, traced, operation, ids, count)                       \
  KOB_ID_LIST_WIDE(function##W, Id, traced, operation, ids, count)                     \
  int32_t function(GX_STREAM* stream, const char* table, const Id* ids, Id count) {    \
    return call_wide([&](auto name) { return function##W(stream, name, ids, count); }, \
                     NarrowText{table, operation.table_limit});                        \
  }
#define KOB_ID_LISTS(function, operation, ids, count)              \
  KOB_ID_LIST(function, int32_t, #function, operation, ids, count) \
  KOB_ID_LIST(function##64, int64_t, #function, operation, ids, count)
KOB_ID_LISTS(GX_stream_copy_state_rows, kCopy, row_id_list, row_id_count)
KOB_ID_LISTS(GX_stream_restore_rows, kRestore, row_id_list, row_id_count)
KOB_ID_LISTS(GX_stream_restore_rows_from_lineage_by_rowid, kRestoreFromLineage, row_id_list,
             row_id_count)
KOB_ID_LISTS(GX_stream_delete_by_id_list, kDelete, id_list, id_count)
KOB_ID_LIST_WIDE(GX_stream_sync_delete_by_id_list, int32_t, "GX_stream_sync_delete_by_id_list",
                 kSyncDelete, id_list, id_count)
KOB_ID_LIST_WIDE(GX_stream_sync_delete_by_id_list64, int64_t, "GX_stream_sync_delete_by_id_list",
                 kSyncDelete, id_list, id_count)
#undef KOB_ID_LISTS
#undef KOB_ID_LIST
#undef KOB_ID_LIST_WIDE

int32_t GX_stream_delete_row64W(GX_STREAM* stream, const WChar* table, int64_t feature_id) {
  return TRACED(delete_row(stream, table, feature_id), ADR(stream), IN(table), IN(feature_id));
}
int32_t GX_stream_delete_rowW(GX_STREAM* stream, const WChar* table, int32_t feature_id) {
  return GX_stream_delete_row64W(stream, table, feature_id);
}
int32_t GX_stream_delete_row64(GX_STREAM* stream, const char* table, int64_t feature_id) {
  return call_wide(GX_stream_delete_row64W, stream, NarrowText{table, 419}, feature_id);
}
int32_t GX_stream_delete_row(GX_STREAM* stream, const char* table, int32_t feature_id) {
  return GX_stream_delete_row64(stream, table, feature_id);
}

int32_t GX_stream_delete_from_tableW(GX_STREAM* stream, const WChar* table,
                                     const WChar* where_clause) {
  return TRACED(delete_where(stream, table, where_clause), ADR(stream), IN(table),
                IN(where_clause));
}
int32_t GX_stream_delete_from_table(GX_STREAM* stream, const char* table,
                                    const char* where_clause) {
  return call_wide(GX_stream_delete_from_tableW, stream, NarrowText{table, 419},
                   NarrowText{where_clause});
}

int32_t GX_stream_delete_tableW(GX_STREAM* stream, const WChar* table, const WChar* where_clause) {
  return TRACED(delete_table(stream, table, where_clause), ADR(stream), IN(table),
                IN(where_clause));
}
int32_t GX_stream_delete_table(GX_STREAM* stream, const char* table, const char* where_clause) {
  return call_wide(GX_stream_delete_tableW, stream, NarrowText{table, 419},
                   NarrowText{where_clause});
}

int32_t GX_stream_delete_table_by_logfile(GX_STREAM* stream, GX_LOG fes, const WChar* table,
                                          const WChar* where) {
  return TRACED(delete_by_logfile(stream, fes, table, where), ADR(stream), IN_AS(log, fes),
                IN(table), IN(where));
}
int32_t GX_stream_update_table_by_logfile(GX_STREAM* stream, GX_LOG fes, const WChar* table,
                                          int16_t num_attributes, const WChar* const* columns,
                                          const WChar* where) {
  return TRACED(update_by_logfile(stream, Command::StreamUpdateTableByLogfile, fes, table,
                                  num_attributes, columns, where, GXE_SUCCESS),
                ADR(stream), IN_AS(log, fes), IN(table), IN(num_attributes),
                IN_EACH(columns, num_attributes), IN(where));
}
int32_t GX_stream_update_branch_by_logfile(GX_STREAM* stream, GX_LOG fes, const WChar* table,
                                           int16_t num_attributes, const WChar* const* columns,
                                           const WChar* where, double to_moment,
                                           int32_t exclude_logfile) {
  // Written so that what is no number is refused, too.
  const int32_t moment_status = to_moment >= 0 ? GXE_SUCCESS : GXE_INVALID_BRANCH_MOMENT;
  const auto moment = sent([&](CHANLSYS* channel) { return CH_write_oledate(channel, to_moment); });
  return TRACED(
      update_by_logfile(stream, Command::StreamUpdateBranchByLogfile, fes, table, num_attributes,
                        columns, where, moment_status, moment, exclude_logfile),
      ADR(stream), IN_AS(log, fes), IN(table), IN(num_attributes), IN_EACH(columns, num_attributes),
      IN(where), to_moment > -1 ? IN_AS(oledate, to_moment) : IN(to_moment),
      IN_AS(bool, exclude_logfile));
}
