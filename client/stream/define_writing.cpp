// Definitions of rows that are written.
#include <cstring>

#include "base/protocol/row_transfer.h"
#include "base/system/names.h"
#include "client/stream/define.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

int32_t insert_table(GX_STREAM* handle, const WChar* table, int16_t count,
                     const WChar* const* columns) {
  return define(
      handle,
      [&](Request& r) {
        const int32_t status = check_table(table, 290);
        return status ? status : check_columns(count, columns, r.connection().column_names.allowed);
      },
      [&](Stream& stream, Request& r) {
        stream.ids_left = 0;
        stream.next_id = 0;
        if (int32_t status = r.call(Command::InsertTable, stream.id, dynamic(table),
                                    column_names(count, columns), out(&stream.registration_id)))
          return status;
        return set_up_writing(stream, r, kInsertRow);
      });
}

int32_t set_row(GX_STREAM* handle, const WChar* table, int64_t id, int16_t count,
                const WChar* const* columns) {
  return define(
      handle,
      [&](Request& r) {
        int32_t status = check_table(table, 419);
        if (!status) status = check_id(r, id);
        return status ? status : check_columns(count, columns, r.connection().column_names.allowed);
      },
      [&](Stream& stream, Request& r) {
        if (int32_t status = r.call(Command::SetRow, stream.id, table, sized(id, kWideIds),
                                    column_names(count, columns)))
          return status;
        stream.parameters.clear();  // there is no clause that could have markers
        return set_up_writing(stream, r, kSetRow);
      });
}

// Where the caller keeps the id of the row that is written next.
struct RowId {
  void* variable;
  StreamColumn::Form form;
};

// It is read when the stream executes, for the last column that the server describes.
int32_t set_up_updates(Stream& stream, Request& r, const RowId& id, int16_t named) {
  if (int32_t status = set_up_writing(stream, r, kUpdateRow)) return status;
  if (stream.row.num_columns != named + 1) return GXE_NETWORK_IO;  // the id's place is unknown
  static uint16_t present = GX_VALUE_PRESENT;
  StreamColumn& slot = stream.columns.back();
  slot.bind = StreamColumn::kBound;
  slot.form = id.form;
  slot.value = id.variable;
  slot.indicator = &present;
  return GXE_SUCCESS;
}

int32_t update_row(GX_STREAM* handle, const WChar* table, const RowId& id, int16_t count,
                   const WChar* const* columns) {
  return define(
      handle,
      [&](Request& r) {
        if (!id.variable) return GXE_NULL_POINTER;
        const int32_t status = check_table(table, 419);
        return status ? status : check_columns(count, columns, r.connection().column_names.dbms);
      },
      [&](Stream& stream, Request& r) {
        const int32_t status =
            r.call(Command::UpdateRow, stream.id, table, column_names(count, columns));
        return status ? status : set_up_updates(stream, r, id, count);
      });
}

// The rows that will be updated, in their order.
template <class Id>
int32_t update_ordered(GX_STREAM* handle, const WChar* table, const RowId& id, const Id* ids,
                       int64_t id_count, int16_t count, const WChar* const* columns) {
  return define(
      handle,
      [&](Request& r) {
        if (!id.variable || !ids) return GXE_NULL_POINTER;
        if (int32_t status = check_table(table, 420)) return status;
        if (id_count < 1) return GXE_INVALID_PARAMETER;
        const auto& limits = r.connection().column_names;
        const int32_t limit = id.form == StreamColumn::k64BitId ? limits.allowed : limits.dbms;
        if (int32_t status = check_columns(count, columns, limit)) return status;
        return check_ids(r, ids, id_count);
      },
      [&](Stream& stream, Request& r) {
        const int32_t status = r.call(Command::UpdateOrdered, stream.id, table,
                                      row_ids(ids, id_count), column_names(count, columns));
        return status ? status : set_up_updates(stream, r, id, count);
      });
}

int32_t update_table(GX_STREAM* handle, const WChar* table, int16_t count,
                     const WChar* const* columns, const WChar* where) {
  return define(
      handle,
      [&](Request& r) {
        const int32_t status = check_table(table, 290);
        return status ? status : check_columns(count, columns, r.connection().column_names.dbms);
      },
      [&](Stream& stream, Request& r) {
        if (int32_t status = r.call(Command::UpdateTable, stream.id, dynamic(table),
                                    column_names(count, columns), dynamic(where ? where : u"")))
          return status;
        return set_up_writing(stream, r, kUpdateTable);
      });
}

// Oracle's metadata of the table's dimensions, as the table now is.
int32_t update_dimensions(GX_STREAM* handle, const WChar* table) {
  return define(
      handle,
      [&](Request&) {
        if (!table) return GXE_NULL_POINTER;
        return *table ? GXS_verify_table_name_length(table) : GXE_LAYER_NOT_FOUND;
      },
      [&](Stream& stream, Request& r) {
        return r.call(Command::UpdateSdoDimTable, stream.id, dynamic(table));
      });
}

int32_t last_inserted_id(GX_STREAM* handle, int64_t* id) {
  return stream_call(handle, [&](Stream& stream, Request& r) -> int32_t {
    if (!id) return GXE_NULL_POINTER;
    if (stream.status != kInitialize && stream.status != kExecute) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kInsertRow) return GXE_INVALID_STREAM_OPERATION;
    if (!stream.registration_id) return GXE_TABLE_NOT_REGISTERED;
    const std::span columns(stream.row.columns, stream.row.num_columns);
    if (std::ranges::none_of(columns, has_reserved_ids)) return GXE_NO_MANAGED_ROW_ID;
    if (!stream.next_id || stream.status != kExecute) return GXE_OUT_OF_SEQUENCE;  // no row yet
    // What is told must hold, also for a row that still waits in its block.
    if (stream.buffered_write && !stream.tells_ids) {
      const int32_t status = r.call(Command::SetWriteMode, stream.id, int32_t{kBlocksWithToldIds});
      if (status == GXE_NETWORK_IO || status == GXE_OUT_OF_SEQUENCE) return status;
      stream.tells_ids = true;
    }
    *id = static_cast<int64_t>(stream.next_id) - 1;
    return GXE_SUCCESS;
  });
}

// The functions without W: the table, and the columns with the limit that theirs always had.
template <class Call>
int32_t define_narrow(NarrowText table, int16_t count, const char* const* columns,
                      size_t column_limit, Call&& wide_twin) {
  for (int16_t i = 0; columns && i < count; ++i)
    if (columns[i] && strnlen(columns[i], column_limit + 1) > column_limit)
      return GXE_INVALID_PARAMETER;
  return call_wide(
      [&](const WChar* name) {
        const WidenedArray wide(count, columns);
        return wide.status() ? wide.status() : wide_twin(name, wide.get());
      },
      table);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_insert_tableW(GX_STREAM* stream, const WChar* table, int16_t num_attributes,
                                const WChar* const* columns) {
  return TRACED(insert_table(stream, table, num_attributes, columns), ADR(stream), IN(table),
                IN(num_attributes), IN_EACH(columns, num_attributes));
}
int32_t GX_stream_insert_table(GX_STREAM* stream, const char* table, int16_t num_attributes,
                               const char* const* columns) {
  return define_narrow({table, 290}, num_attributes, columns, 550, [&](auto name, auto wide) {
    return GX_stream_insert_tableW(stream, name, num_attributes, wide);
  });
}

int32_t GX_stream_set_row64W(GX_STREAM* stream, const WChar* table, int64_t feature_id,
                             int16_t num_attributes, const WChar* const* columns) {
  return TRACED(set_row(stream, table, feature_id, num_attributes, columns), ADR(stream), IN(table),
                IN(feature_id), IN(num_attributes), IN_EACH(columns, num_attributes));
}
int32_t GX_stream_set_rowW(GX_STREAM* stream, const WChar* table, int32_t feature_id,
                           int16_t num_attributes, const WChar* const* columns) {
  return GX_stream_set_row64W(stream, table, feature_id, num_attributes, columns);
}
int32_t GX_stream_set_row64(GX_STREAM* stream, const char* table, int64_t feature_id,
                            int16_t num_attributes, const char* const* columns) {
  return define_narrow({table, 419}, num_attributes, columns, 129, [&](auto name, auto wide) {
    return GX_stream_set_row64W(stream, name, feature_id, num_attributes, wide);
  });
}
int32_t GX_stream_set_row(GX_STREAM* stream, const char* table, int32_t feature_id,
                          int16_t num_attributes, const char* const* columns) {
  return GX_stream_set_row64(stream, table, feature_id, num_attributes, columns);
}

// The id lies in the caller's variable, of 32 or of 64 bits.
#define KOB_UPDATE_ROW(narrow, wide_twin, Id, form)                                                \
  int32_t wide_twin(GX_STREAM* stream, const WChar* table, Id* feature_id, int16_t num_attributes, \
                    const WChar* const* columns) {                                                 \
    return TRACED_AS(                                                                              \
        "GX_stream_update_row",                                                                    \
        update_row(stream, table, {feature_id, StreamColumn::form}, num_attributes, columns),      \
        ADR(stream), IN(table), IN(feature_id), IN(num_attributes),                                \
        IN_EACH(columns, num_attributes));                                                         \
  }                                                                                                \
  int32_t narrow(GX_STREAM* stream, const char* table, Id* feature_id, int16_t num_attributes,     \
                 const char* const* columns) {                                                     \
    return define_narrow({table, 419}, num_attributes, columns, 129, [&](auto name, auto wide) {   \
      return wide_twin(stream, name, feature_id, num_attributes, wide);                            \
    });                                                                                            \
  }
KOB_UPDATE_ROW(GX_stream_update_row64, GX_stream_update_row64W, int64_t, k64BitId)
KOB_UPDATE_ROW(GX_stream_update_row, GX_stream_update_rowW, int32_t, k32BitId)
#undef KOB_UPDATE_ROW

#define KOB_UPDATE_ORDERED(narrow, wide_twin, Id, form)                                          \
  int32_t wide_twin(GX_STREAM* stream, const WChar* table, Id* feature_id, const Id* id_list,    \
                    Id id_count, int16_t num_attributes, const WChar* const* columns) {          \
    return TRACED_AS("GX_stream_update_ordered",                                                 \
                     update_ordered(stream, table, {feature_id, StreamColumn::form}, id_list,    \
                                    id_count, num_attributes, columns),                          \
                     ADR(stream), IN(table), IN(feature_id), IN_EACH(id_list, id_count),         \
                     IN(id_count), IN(num_attributes), IN_EACH(columns, num_attributes));        \
  }                                                                                              \
  int32_t narrow(GX_STREAM* stream, const char* table, Id* feature_id, const Id* id_list,        \
                 Id id_count, int16_t num_attributes, const char* const* columns) {              \
    return define_narrow({table, 420}, num_attributes, columns, 129, [&](auto name, auto wide) { \
      return wide_twin(stream, name, feature_id, id_list, id_count, num_attributes, wide);       \
    });                                                                                          \
  }
KOB_UPDATE_ORDERED(GX_stream_update_ordered64, GX_stream_update_ordered64W, int64_t, k64BitId)
KOB_UPDATE_ORDERED(GX_stream_update_ordered, GX_stream_update_orderedW, int32_t, k32BitId)
#undef KOB_UPDATE_ORDERED

int32_t GX_stream_update_tableW(GX_STREAM* stream, const WChar* table, int16_t num_attributes,
                                const WChar* const* columns, const WChar* where) {
  return TRACED(update_table(stream, table, num_attributes, columns, where), ADR(stream), IN(table),
                IN(num_attributes), IN_EACH(columns, num_attributes), IN(where));
}
int32_t GX_stream_update_table(GX_STREAM* stream, const char* table, int16_t num_attributes,
                               const char* const* columns, const char* where) {
  return call_wide(
      [&](const WChar* condition) {
        return define_narrow({table, 290}, num_attributes, columns, 129, [&](auto name, auto wide) {
          return GX_stream_update_tableW(stream, name, num_attributes, wide, condition);
        });
      },
      NarrowText{where});
}

int32_t GX_stream_update_sdodim_tableW(GX_STREAM* stream, const WChar* table_name) {
  return TRACED(update_dimensions(stream, table_name), ADR(stream), IN(table_name));
}
int32_t GX_stream_update_sdodim_table(GX_STREAM* stream, const char* table_name) {
  return call_wide(GX_stream_update_sdodim_tableW, stream, NarrowText{table_name, 419});
}

int32_t GX_stream_last_inserted_row_id64(GX_STREAM* stream, int64_t* last_row_id) {
  return TRACED(last_inserted_id(stream, last_row_id), ADR(stream), OUT(last_row_id));
}
int32_t GX_stream_last_inserted_row_id(GX_STREAM* stream, int32_t* last_row_id) {
  int64_t id = 0;
  if (int32_t status = GX_stream_last_inserted_row_id64(stream, last_row_id ? &id : nullptr))
    return status;
  if (id > INT32_MAX) return GXE_OVERFLOW_32BIT;
  *last_row_id = static_cast<int32_t>(id);
  return GXE_SUCCESS;
}
