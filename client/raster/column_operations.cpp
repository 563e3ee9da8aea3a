// Raster columns on the server: made, changed, described and deleted.
#include <memory>
#include <optional>

#include "base/geometry/tq.h"
#include "base/protocol/raster_record.h"
#include "base/system/empty_list.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/raster/column_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Column = GX_RASCOLINFO;

namespace {

// Tells a null name from one of a bad length. A table's name may have 1 to 419 units and a
// column's 1 to 128, which leaves room for the terminator in buffers of 420 and 129.
int32_t check_names(const WChar* table, const WChar* name) {
  if (!table || !name) return GXE_NULL_POINTER;
  const TextView t = view(table), n = view(name);
  return t.empty() || t.size() >= 420 || n.empty() || n.size() >= 129 ? GXE_INVALID_PARAMETER
                                                                      : GXE_SUCCESS;
}

// --- Made and changed ---------------------------------------------------------------------------

int32_t check_column(Request& r, const Column* column) {
  // Refuses what the server couldn't use before anything is sent. A missing table name is told
  // before a missing column name, and a column without a coordinate system is fine.
  if (int32_t status = check(column)) return status;
  if (!column->table_name[0]) return GXE_TABLE_NOT_FOUND;
  if (!column->column_name[0]) return GXE_COLUMN_NOT_FOUND;
  GX_COORDREF* c = column->coordref;
  if (!c) return GXE_SUCCESS;
  if (!TqsCoordRefIsActive(c)) return GXE_BAD_COORDREF;
  // needs gives a status other than zero when the peer is too old, so the flag is set only for
  // such a peer and only if one of the three tolerances isn't zero. It lands on the caller's own
  // system, because the const of the column doesn't reach through its pointer, and it stays there
  // after the call.
  if (r.needs(kTolerances) &&
      (c->xy_cluster_tol != 0 || c->z_cluster_tol != 0 || c->m_cluster_tol != 0))
    c->flags |= GX_COORDREF_NO_CLUSTER_TOL;
  return GXE_SUCCESS;
}

// Serves both creating and altering. The column is sent from a shallow copy, in which the
// reference can be exchanged for the one prepared for sending while the caller's record keeps its
// own pointer.
int32_t send_column(GX_CONNECTION* handle, Command command, const Column* column) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_column(r, column)) return status;
    // Old servers keep the coordinate system that a column was made with.
    const bool keeps_system = command == Command::RasterColumnAlter && r.needs(90000);
    Column given = *column;
    // Declared outside the condition, because the copy points into it until the call has been
    // made.
    std::optional<SentCoordref> text;
    if (column->coordref && !keeps_system) {
      text.emplace(column->coordref);
      if (text->status()) return text->status();
      given.coordref = text->get();
    }
    return r.call(command,
                  sent([&](CHANLSYS* channel) { return CH_write_rastercolumn(channel, &given); }));
  });
}

// Deleting and truncating are one command for the server; drops is 1 for the first and 0 for the
// second.
int32_t remove(GX_CONNECTION* handle, const WChar* table, const WChar* name, int32_t drops) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(table, name);
    return status ? status : r.call(Command::RasterColumnDelete, table, name, drops);
  });
}

int32_t migrate(GX_CONNECTION* handle, const WChar* table, const WChar* name,
                const WChar* keyword) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_names(table, name)) return status;
    if (!keyword) return GXE_NULL_POINTER;
    if (!*keyword || view(keyword).size() >= 32) return GXE_INVALID_PARAMETER;
    // Comes after the checks of the arguments, so a bad name or keyword gets the same status from
    // servers of any release.
    if (int32_t status = r.needs(93000)) return status;
    return r.call(Command::MigrateRasterStorage, table, name, keyword);
  });
}

// --- Described ----------------------------------------------------------------------------------

int32_t finish(Column& column) {
  // The reference has come in the form in which it travels and is made usable in place. A column
  // without one has nothing to rebuild.
  return column.coordref ? GXS_rebuild_transmitted_coordsys(column.coordref) : GXE_SUCCESS;
}

// Reads one column by any key: the id, or table and name, go out as the parameters of the command,
// and the reader takes the record from the answer. The system is rebuilt only after the call has
// succeeded.
template <class... Key>
int32_t get_column(Request& r, Command command, Column* column, const Key&... key) {
  const auto read = [&](CHANLSYS* channel) {
    // Belongs to the reader, directly before the record is filled, since the caller's record may
    // still have systems from an earlier use.
    forget_systems(column->coordref);
    return CH_read_rastercolumn(channel, column);
  };
  const int32_t status = r.call(command, key..., received(read));
  return status ? status : finish(*column);
}

int32_t get_by_id(GX_CONNECTION* handle, int32_t id, Column* column) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check(column)) return status;
    // Ids begin with 1, so a smaller one is refused without asking the server.
    if (id < 1) return GXE_RASTER_COLUMN_OUT_OF_RANGE;
    return get_column(r, Command::RasterColumnGetById, column, id);
  });
}
int32_t get_by_name(GX_CONNECTION* handle, const WChar* table, const WChar* name, Column* column) {
  return request(handle, [&](Request& r) {
    // Here the names are checked before the record, while get_by_id begins with the record; with
    // several bad arguments this decides which status comes back.
    if (int32_t status = check_names(table, name)) return status;
    if (int32_t status = check(column)) return status;
    return get_column(r, Command::RasterColumnGetByName, column, table, name);
  });
}

// The records lie in one block with the array of pointers, so one free ends them all, but each
// coordinate system has to go before. The count must be the one that came with the list: a smaller
// one would leave systems behind, and a larger one would read past the array.
void free_list(int32_t count, Column** list) {
  if (!list || count < 1) return;
  for (int32_t i = 0; i < count; ++i)
    if (list[i]->coordref) TqCoordRefFree(list[i]->coordref);
  std::free(list);
}

int32_t get_list(GX_CONNECTION* handle, Column*** list, int32_t* count) {
  // Done before the request, so that the caller has an empty list also when the request fails at
  // its start.
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    int32_t number = 0;
    if (int32_t status = r.call(Command::RasterColumnGetList, out(&number))) return status;
    // No columns is a success, with the outputs left empty.
    if (number < 1) return GXE_SUCCESS;
    // The deleter takes the systems along with the block, so each return below frees what has come
    // so far. It refers to number, which is declared earlier and so outlives the list.
    const auto free_columns = [&](Column** columns) { free_list(number, columns); };
    std::unique_ptr<Column*, decltype(free_columns)> columns(
        make_record_list<Column>(number).release(), free_columns);
    // Makes the zeroed records live before they are filled. If there was no memory for the list,
    // the loop is skipped and the reading below still runs, with a null list.
    for (int32_t i = 0; columns && i < number; ++i) GXS_initialize_rascolinfo(columns.get()[i]);
    Column scratch{};
    // The loop further down uses the list without a test, so it relies on a status other than zero
    // when the list is null.
    const int32_t status =
        receive_records(r.channel(), columns.get(), number, CH_read_rastercolumn_list,
                        CH_read_rastercolumn, &scratch);
    // The scratch record lies on the stack and has no deleter, so its system is freed by hand, and
    // before the status is looked at, as both ways out need it.
    if (scratch.coordref) TqCoordRefFree(scratch.coordref);
    if (status) return status;
    // The outputs are set only after every system is rebuilt. If one fails, the deleter frees the
    // whole list and the caller keeps an empty one.
    for (int32_t i = 0; i < number; ++i)
      if (int32_t failed = finish(*columns.get()[i])) return failed;
    *count = number;
    *list = columns.release();
    return GXE_SUCCESS;
  });
}

}  // namespace

int32_t GX_rastercolumn_create(GX_CONNECTION* handle, const GX_RASCOLINFO* rastercolumn) {
  return TRACED(send_column(handle, Command::RasterColumnCreate, rastercolumn), ADR(handle),
                IN(rastercolumn));
}
int32_t GX_rastercolumn_alter(GX_CONNECTION* handle, const GX_RASCOLINFO* rastercolumn) {
  return TRACED(send_column(handle, Command::RasterColumnAlter, rastercolumn), ADR(handle),
                IN(rastercolumn));
}
int32_t GX_rastercolumn_deleteW(GX_CONNECTION* handle, const WChar* table_name,
                                const WChar* raster_column) {
  return TRACED(remove(handle, table_name, raster_column, 1), ADR(handle), IN(table_name),
                IN(raster_column));
}
int32_t GX_rastercolumn_delete(GX_CONNECTION* handle, const char* table_name,
                               const char* raster_column) {
  // The names are widened first and the wide function does the rest, so the trace is written
  // there. told_by gets the status of either step, also when the names could not be widened and
  // the wide function was not called.
  return told_by(handle,
                 call_with_names(table_name, 420, raster_column, [&](auto table, auto column) {
                   return GX_rastercolumn_deleteW(handle, table, column);
                 }));
}
int32_t GX_rastercolumn_truncateW(GX_CONNECTION* handle, const WChar* table_name,
                                  const WChar* raster_column) {
  return TRACED(remove(handle, table_name, raster_column, 0), ADR(handle), IN(table_name),
                IN(raster_column));
}
int32_t GX_rastercolumn_truncate(GX_CONNECTION* handle, const char* table_name,
                                 const char* raster_column) {
  return told_by(handle,
                 call_with_names(table_name, 420, raster_column, [&](auto table, auto column) {
                   return GX_rastercolumn_truncateW(handle, table, column);
                 }));
}
int32_t GX_rastercolumn_get_info_by_id(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                       GX_RASCOLINFO* rastercolumn) {
  return TRACED(get_by_id(handle, rastercolumn_id, rastercolumn), ADR(handle), IN(rastercolumn_id),
                OUT(rastercolumn));
}
int32_t GX_rastercolumn_get_info_by_nameW(GX_CONNECTION* handle, const WChar* table_name,
                                          const WChar* raster_column, GX_RASCOLINFO* rastercolumn) {
  return TRACED(get_by_name(handle, table_name, raster_column, rastercolumn), ADR(handle),
                IN(table_name), IN(raster_column), OUT(rastercolumn));
}
int32_t GX_rastercolumn_get_info_by_name(GX_CONNECTION* handle, const char* table_name,
                                         const char* raster_column, GX_RASCOLINFO* rastercolumn) {
  return told_by(handle,
                 call_with_names(table_name, 420, raster_column, [&](auto table, auto column) {
                   return GX_rastercolumn_get_info_by_nameW(handle, table, column, rastercolumn);
                 }));
}
int32_t GX_rastercolumn_get_info_list(GX_CONNECTION* handle, GX_RASCOLINFO*** list,
                                      int32_t* count_addr) {
  return TRACED(get_list(handle, list, count_addr), ADR(handle), OUT(count_addr));
}
void GX_rastercolumn_free_info_list(int32_t count, GX_RASCOLINFO** list) {
  return TRACED(free_list(count, list), IN(count));
}
int32_t GX_rastercolumn_migrate_storageW(GX_CONNECTION* handle, const WChar* table,
                                         const WChar* column, const WChar* config_keyword) {
  return TRACED(migrate(handle, table, column, config_keyword), ADR(handle), IN(table), IN(column),
                IN(config_keyword));
}
int32_t GX_rastercolumn_migrate_storage(GX_CONNECTION* handle, const char* table,
                                        const char* column, const char* config_keyword) {
  // Has to come before the keyword is widened, which starts from this pointer.
  if (!config_keyword) return told_by(handle, GXE_NULL_POINTER);
  // Limited to 31, one less than the 32 units at which migrate refuses a keyword. Its status is
  // looked at only inside the call with the names, so trouble with a name is told first.
  const Widened keyword({config_keyword, 31});
  return told_by(handle, call_with_names(table, 420, column, [&](auto t, auto c) {
                   return keyword.status()
                              ? keyword.status()
                              : GX_rastercolumn_migrate_storageW(handle, t, c, keyword.get());
                 }));
}

// Rights are those on the table.
int32_t GX_rastercolumn_grant_accessW(GX_CONNECTION*, const WChar*, const WChar*, int32_t, int32_t,
                                      const WChar*) {
  // Succeeds without sending anything or looking at the arguments, as do the three functions that
  // follow.
  return GXE_SUCCESS;
}
int32_t GX_rastercolumn_grant_access(GX_CONNECTION*, const char*, const char*, int32_t, int32_t,
                                     const char*) {
  return GXE_SUCCESS;
}
int32_t GX_rastercolumn_revoke_accessW(GX_CONNECTION*, const WChar*, const WChar*, int32_t,
                                       const WChar*) {
  return GXE_SUCCESS;
}
int32_t GX_rastercolumn_revoke_access(GX_CONNECTION*, const char*, const char*, int32_t,
                                      const char*) {
  return GXE_SUCCESS;
}

// --- The class ----------------------------------------------------------------------------------

clntRasterColumn::~clntRasterColumn() {
  // An object that has never read a column still has a null here, which free_column allows.
  handleFree(own);
}
void clntRasterColumn::renew() {
  // The pointer is cleared before the new record is made, so if that throws, the destructor
  // doesn't free the old record again.
  handleFree(std::exchange(own, nullptr));
  handleCreate(&own);
}
void clntRasterColumn::getByID(int32_t id) {
  // Each read begins with a new record, so pointers from an earlier getCoordref are no longer
  // valid. If the read then throws, the object has lost the former column as well.
  renew();
  throw_status(get_by_id(connection, id, own));
}
void clntRasterColumn::getByName(const WChar* table, const WChar* name) {
  renew();
  throw_status(get_by_name(connection, table, name, own));
}
void clntRasterColumn::alter() {
  // Sends the record that was read last, with the coordinate system that setCoordref may have put
  // there since. A column has to be read before.
  throw_status(send_column(connection, Command::RasterColumnAlter, own));
}
int32_t clntRasterColumn::getStorageType() const {
  // The number comes from the mask of the record, so the server isn't asked again.
  int32_t type = 0;
  throw_status(GX_rascolinfo_get_storage_type(own, &type));
  return type;
}
