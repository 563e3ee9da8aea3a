/*
 * Asks a server or a driver without one which shapes a query or a spatial column yields, and in
 * what coordinate system. The wide functions run one of four internal getters, directly or through
 * another wide function; each getter opens a request, checks the release and then the arguments,
 * and only then sends anything. The narrow functions convert their text and go through the wide
 * ones. Query answers pass through QueryColumns, which owns the arrays until they are handed to
 * the caller, while the single values are written straight into the caller's variables. Column
 * properties are looked up in the metadata cache first and put there after an answer.
 */
#include "kob/shape_properties.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "base/system/empty_list.h"
#include "base/system/host.h"
#include "base/system/names.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/no_server.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/shape/shape.h"
#include "client/table/metadata_cache.h"
#include "client/table/narrow_forms.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// All four getters test this ahead of their arguments, so when the release and an argument are
// both unfit, the release is what gets reported.
constexpr int32_t kFirstPropertiesRelease = 101000;
// Counted in units of the wide name: 290 still pass check_column(), 291 give
// GXE_INVALID_PARAMETER.
constexpr size_t kMaxTable = 290;

// What is told of the shape column of a query.
struct ShapeAnswers {
  // These point to the caller's variables. The exported functions fill the struct by position, and
  // neighbours of the same type would swap without a word from the compiler, so the order of
  // members must stay in step with those lists.
  int32_t *shape_type, *spatial_type, *srid, *data_dims;
  GX_COORDREF* coordref;  // may be null
  int32_t *srid_type, *sidx_dims;

  // A missing reference is fine and means that the caller does not want it; one that is given has
  // to be active.
  int32_t check() const {
    if (!shape_type || !spatial_type || !srid || !data_dims || !srid_type || !sidx_dims)
      return GXE_NULL_POINTER;
    return coordref && !TqsCoordRefIsActive(coordref) ? GXE_BAD_COORDREF : GXE_SUCCESS;
  }
  // Writes through the pointers untested, so check() has to succeed first. A request that fails
  // before its answer is read leaves zeros in these five.
  void clear() const { *shape_type = *spatial_type = *srid = *srid_type = *sidx_dims = 0; }
};

// The text of the system stays with the reference: callers hand it on.
int32_t rebuild(GX_COORDREF* coordref) {
  // The copy is made before the rebuild and put back after it, so the description that was
  // received survives whatever the rebuild does to that field. If the rebuild fails, the copy is
  // freed here.
  std::unique_ptr<char, FreeMemory> text(coordref->description ? strdup(coordref->description)
                                                               : nullptr);
  if (int32_t status = GXS_rebuild_transmitted_coordsys(coordref)) return status;
  coordref->description = text.release();
  return GXE_SUCCESS;
}

// Into a reference of the caller's, or into none.
int32_t read_coordref(CHANLSYS* channel, GX_COORDREF* coordref, int32_t* problem) {
  // The reference is part of the reply whether or not the caller wants it. Without one of the
  // caller's it is read into a temporary, because bytes left in the channel would be taken for the
  // values that follow.
  GX_COORDREF* made = nullptr;
  if (!coordref && TqCoordRefCreate(&made)) return GXE_OUT_OF_MEMORY;
  const OwnCoordref unwanted(made);
  forget_systems(coordref);
  if (CH_read_coordref(channel, coordref ? coordref : made)) return GXE_NETWORK_IO;
  // A failed rebuild goes into `problem` and not into the result: the channel itself is in order,
  // and in the reply to a query srid_type and sidx_dims are still to be read after this.
  if (coordref) *problem = rebuild(coordref);  // told when all is read
  return GXE_SUCCESS;
}

// --- Queries ---

struct QueryColumns {
  // Two parallel arrays with `count` entries in use: entry i of `types` belongs to column i. They
  // are held as plain C memory, so that release() can hand them to the caller as they are.
  std::unique_ptr<GX_COLUMN_DEF, FreeMemory> columns;
  std::unique_ptr<int32_t, FreeMemory> types;
  int32_t count = 0;
};

// Reads the column definitions and then their types, in the order in which they arrive. A failure
// of the channel at either step becomes GXE_NETWORK_IO.
int32_t read_columns(CHANLSYS* channel, QueryColumns* result) {
  int16_t count = 0;
  GX_COLUMN_DEF* columns = nullptr;
  const int32_t status = CH_read_column_def(channel, &count, &columns);
  // Ownership is taken before the status is looked at, so columns from a read that broke off are
  // freed too.
  result->columns.reset(columns);
  if (status) return GXE_NETWORK_IO;
  result->count = std::max<int16_t>(count, 0);
  // One entry more than needed: calloc of zero entries may return null, which would look like a
  // lack of memory. Three columns get four entries, the last of them zero.
  result->types.reset(static_cast<int32_t*>(std::calloc(result->count + 1, sizeof(int32_t))));
  if (!result->types) return GXE_OUT_OF_MEMORY;
  // With no columns, no array of types is read from the channel.
  return result->count && CH_read_long_array(channel, result->types.get(), result->count)
             ? GXE_NETWORK_IO
             : GXE_SUCCESS;
}

// Answers that come with results all the same.
bool is_answer(int32_t status) {
  // Any other status ends the work before columns are read or copied, and get_query_properties()
  // then hands out no arrays.
  return status == GXE_SUCCESS || status == GXE_NO_SHAPES_SELECTED ||
         status == GXE_ONLY_ONE_SPATIAL_COLUMN;
}

// The hook is fetched anew for each request; without one the server is sent 0.
uint32_t active_request_id() {
  const auto hook = reinterpret_cast<uint32_t (*)()>(GXS_get_active_vyx_request_id_function());
  return hook ? hook() : 0;
}

// The reply comes in stages: first a status, then, if is_answer() accepts it, the columns, and
// last the facts about the shape column. The calls below follow that order and can't be
// rearranged.
int32_t ask_server(Request& r, const WChar* query, const ShapeAnswers& facts,
                   QueryColumns* result) {
  int32_t answer = 0, problem = GXE_SUCCESS;
  if (int32_t status = r.send(Command::QueryGetShapeType, dynamic(query), active_request_id()))
    return status;
  if (int32_t status = r.receive(out(&answer))) return status;
  if (!is_answer(answer)) return answer;
  if (int32_t status = read_columns(r.channel(), result)) return status;
  const auto read = [&](CHANLSYS* channel) {
    return read_coordref(channel, facts.coordref, &problem);
  };
  const int32_t status =
      r.receive(out(facts.shape_type), out(facts.spatial_type), out(facts.srid),
                out(facts.data_dims), received(read), out(facts.srid_type), out(facts.sidx_dims));
  // A failure to receive outranks a failed rebuild, which is told only once the whole reply has
  // been read.
  return status ? status : problem;
}

// The counterpart of ask_server() for a connection with a driver. What the driver allocates is
// only lent: it is copied into memory of this side and given back through the driver's link.
int32_t ask_driver(const NoServerDriver& driver, const WChar* query, const ShapeAnswers& facts,
                   QueryColumns* result) {
  GX_COLUMN_DEF* columns = nullptr;
  int32_t* types = nullptr;
  // The caller's old text is freed and its pointer cleared before the call. A description found
  // afterwards is therefore the driver's, and returning it to the driver below can't hit memory
  // that came from elsewhere.
  char* const text = facts.coordref ? std::exchange(facts.coordref->description, nullptr) : nullptr;
  std::free(text);
  const int32_t status = driver.query_get_shape_type(
      query, &result->count, &columns, &types, facts.shape_type, facts.spatial_type, facts.srid,
      facts.data_dims, facts.coordref, facts.srid_type, facts.sidx_dims);
  if (status == kNoMemory) return GXE_OUT_OF_SERVER_MEMORY;
  if (!is_answer(status)) return status;
  const Lent lent_columns(driver.link, columns);
  const Lent lent_types(driver.link, types);
  if (facts.coordref && facts.coordref->description) {
    // The guard holds the driver's text while the field is overwritten with a copy, then gives the
    // text back at the end of the block.
    const Lent lent_text(driver.link, facts.coordref->description);
    facts.coordref->description = strdup(lent_text.get());
  }
  if (!columns) result->count = 0;
  const size_t count = static_cast<size_t>(std::max(result->count, 0));
  // Again one entry more, so that a result without columns is not mistaken for a lack of memory.
  result->columns.reset(static_cast<GX_COLUMN_DEF*>(std::calloc(count + 1, sizeof(GX_COLUMN_DEF))));
  result->types.reset(static_cast<int32_t*>(std::calloc(count + 1, sizeof(int32_t))));
  if (!result->columns || !result->types) return GXE_OUT_OF_MEMORY;
  std::copy_n(columns, count, result->columns.get());
  // The driver may leave out the types; they then stay zero, as calloc made them.
  if (types) std::copy_n(types, count, result->types.get());
  return status;
}

// Common to both wide query functions. `types` may be null, and so may the reference in `facts`;
// the other pointers are required. The arrays are handed over only at the very end, so on an
// earlier return `found` frees them.
int32_t get_query_properties(GX_CONNECTION* handle, const WChar* query, int32_t* count,
                             GX_COLUMN_DEF** columns, int32_t** types, const ShapeAnswers& facts) {
  empty_list(count, columns, types);
  return any_request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstPropertiesRelease)) return status;
    if (!query || !count || !columns) return GXE_NULL_POINTER;
    if (!*query) return GXE_INVALID_PARAMETER;
    if (int32_t status = facts.check()) return status;
    facts.clear();
    QueryColumns found;
    const int32_t status = r.driver() ? ask_driver(*r.driver(), query, facts, &found)
                                      : ask_server(r, query, facts, &found);
    // An answer without columns ends here too: the facts may be filled in, but there are no arrays
    // to hand over.
    if (!is_answer(status) || !found.count) return status;
    if (r.connection().describes_text_as_one_type) {
      for (int32_t i = 0; i < found.count; ++i) {
        // Only the definitions are changed; the array of types keeps what was received, so a
        // caller who asks for it can still tell a CLOB from a string. The test is by number and
        // takes in both ends and whatever lies between them.
        int32_t& type = found.columns.get()[i].kob_type;
        if (type >= GX_CLOB_TYPE && type <= GX_NCLOB_TYPE) type = GX_STRING_TYPE;
      }
    }
    *count = found.count;
    *columns = found.columns.release();
    if (types) *types = found.types.release();
    return status;
  });
}

// Server only: it goes through request() and has no branch for a driver. The srid is the caller's
// and is sent along with the query.
int32_t get_sdo_properties(GX_CONNECTION* handle, const WChar* query, int32_t srid,
                           int32_t* srid_type, int32_t* sidx_dims) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstPropertiesRelease)) return status;
    if (!query || !srid_type || !sidx_dims) return GXE_NULL_POINTER;
    if (!*query) return GXE_INVALID_PARAMETER;
    return r.call(Command::SDOQueryGetShapeProps, dynamic(query), srid, out(srid_type),
                  out(sidx_dims));
  });
}

// --- Tables ---

int32_t check_column(const Request& r, const WChar* table, const WChar* column) {
  // Null, empty and overlong table names are sorted out before the library's own checks see them.
  // An empty column name is left to the check of the column, whose limit depends on the DBMS of
  // the connection.
  if (!table || !column) return GXE_NULL_POINTER;
  if (!*table || view(table).size() > kMaxTable) return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  return GXS_verify_column_name_length(column, r.connection().column_names.dbms);
}

// Looks in the cache, then asks the driver or the server, then stores the outcome. All the outputs
// are required, so callers who want fewer have to pass variables to spare.
int32_t get_table_properties(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                             int32_t* shape_type, int32_t* srid, int32_t* srid_type,
                             int32_t* data_dims, int32_t* sidx_dims, GX_ENVELOPE* e,
                             GX_ZM_RANGE* range) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstPropertiesRelease)) return status;
    if (!shape_type || !srid || !srid_type || !data_dims || !sidx_dims || !e || !range)
      return GXE_NULL_POINTER;
    if (int32_t status = check_column(r, table, column)) return status;
    int32_t is_known = 0;
    const int32_t kept =
        GXS_cdw_mdcache_get_shape_properties(handle, table, column, shape_type, srid, srid_type,
                                             data_dims, sidx_dims, e, range, &is_known);
    // is_known decides and not the status, since a remembered outcome can itself be a failure: a
    // table that was not found is kept as well.
    if (is_known) return kept;
    // The driver gets just the address of min_z for the ranges, whereas the reply of the server is
    // read into the four members one by one. The order of the out() arguments is the order of the
    // reply.
    const int32_t status =
        r.driver()
            ? r.driver()->table_get_shape_properties(table, column, shape_type, srid, srid_type,
                                                     data_dims, sidx_dims, e, &range->min_z)
            : r.call(Command::TableGetShapeType, table, column, out(shape_type), out(srid),
                     out(srid_type), out(data_dims), out(sidx_dims), out(&e->minx), out(&e->miny),
                     out(&e->maxx), out(&e->maxy), out(&range->min_z), out(&range->max_z),
                     out(&range->min_m), out(&range->max_m));
    // Success and a missing table are remembered, told apart by the last argument. Other failures,
    // such as a broken connection, may pass, so they are not kept and the next call asks again.
    if (!status || status == GXE_TABLE_NOT_FOUND)
      GXS_cdw_mdcache_put_shape_properties(handle, table, column, *shape_type, *srid, *srid_type,
                                           *data_dims, *sidx_dims, !status);
    return status;
  });
}

// Here the reference is required, so read_coordref() fills the caller's own and needs no
// temporary. As with queries, a failed rebuild is reported only if the call itself succeeded.
int32_t get_coordref(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t srid,
                     GX_COORDREF* coordref) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstPropertiesRelease)) return status;
    if (!table || !column || !coordref) return GXE_NULL_POINTER;
    if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    if (int32_t status = check_column(r, table, column)) return status;
    int32_t problem = GXE_SUCCESS;
    const auto read = [&](CHANLSYS* channel) { return read_coordref(channel, coordref, &problem); };
    const int32_t status = r.call(Command::TableGetCoordref, table, column, srid, received(read));
    return status ? status : problem;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_query_get_properties_ex(GX_CONNECTION* handle, const WChar* query, int32_t* num_cols,
                                   GX_COLUMN_DEF** column_defs, int32_t** original_kob_types,
                                   int32_t* shape_type, int32_t* spatial_type, int32_t* srid,
                                   int32_t* data_dims, GX_COORDREF* coordref, int32_t* srid_type,
                                   int32_t* sidx_dims) {
  return TRACED(get_query_properties(
                    handle, query, num_cols, column_defs, original_kob_types,
                    {shape_type, spatial_type, srid, data_dims, coordref, srid_type, sidx_dims}),
                ADR(handle), IN(query), OUT(num_cols), OUT_EACH(*column_defs, *num_cols),
                OUT(shape_type), OUT(spatial_type), OUT(srid), OUT(data_dims), OUT(coordref),
                OUT(srid_type), OUT(sidx_dims));
}
// The same as the extended form, but without the types as they were before CLOBs were described as
// strings.
int32_t GX_query_get_propertiesW(GX_CONNECTION* handle, const WChar* query, int32_t* num_cols,
                                 GX_COLUMN_DEF** column_defs, int32_t* shape_type,
                                 int32_t* spatial_type, int32_t* srid, int32_t* data_dims,
                                 GX_COORDREF* coordref, int32_t* srid_type, int32_t* sidx_dims) {
  return TRACED(get_query_properties(
                    handle, query, num_cols, column_defs, nullptr,
                    {shape_type, spatial_type, srid, data_dims, coordref, srid_type, sidx_dims}),
                ADR(handle), IN(query), OUT(num_cols), OUT_EACH(*column_defs, *num_cols),
                OUT(shape_type), OUT(spatial_type), OUT(srid), OUT(data_dims), OUT(coordref),
                OUT(srid_type), OUT(sidx_dims));
}
int32_t GX_query_get_properties(GX_CONNECTION* handle, const char* query, int32_t* num_cols,
                                GX_COLUMN_DEF_A** column_defs, int32_t* shape_type,
                                int32_t* spatial_type, int32_t* srid, int32_t* data_dims,
                                GX_COORDREF* coordref, int32_t* srid_type, int32_t* sidx_dims) {
  // Checked here already, because the code below writes through both pointers before and after the
  // wide call.
  if (!num_cols || !column_defs) return told_by(handle, GXE_NULL_POINTER);
  *column_defs = nullptr;
  return call_wide(
      [&](const WChar* text) {
        GX_COLUMN_DEF* wide = nullptr;
        int32_t status =
            GX_query_get_propertiesW(handle, text, num_cols, &wide, shape_type, spatial_type, srid,
                                     data_dims, coordref, srid_type, sidx_dims);
        const std::unique_ptr<GX_COLUMN_DEF, FreeMemory> owner(wide);
        // Only plain success is converted. With any other status, and when the conversion fails,
        // the count becomes 0, so a caller doesn't walk an array that was not delivered. The wide
        // array is freed in either case.
        if (!status && *num_cols > 0)
          status = for_client(
              GXS_column_def_array_wide_to_narrow(nullptr, *num_cols, wide, column_defs));
        if (status) *num_cols = 0;
        return status;
      },
      NarrowText{query});
}

int32_t GX_query_get_SDO_shape_propertiesW(GX_CONNECTION* handle, const WChar* query, int32_t srid,
                                           int32_t* srid_type, int32_t* sidx_dims) {
  return TRACED(get_sdo_properties(handle, query, srid, srid_type, sidx_dims), ADR(handle),
                IN(query), IN(srid), OUT(srid_type), OUT(sidx_dims));
}
int32_t GX_query_get_SDO_shape_properties(GX_CONNECTION* handle, const char* query, int32_t srid,
                                          int32_t* srid_type, int32_t* sidx_dims) {
  return call_wide(GX_query_get_SDO_shape_propertiesW, handle, NarrowText{query}, srid, srid_type,
                   sidx_dims);
}

int32_t GX_table_get_shape_propertiesW(GX_CONNECTION* handle, const WChar* table,
                                       const WChar* spatial_col, int32_t* shape_type, int32_t* srid,
                                       int32_t* srid_type, int32_t* data_dims, int32_t* sidx_dims,
                                       GX_ENVELOPE* e, GX_ZM_RANGE* range) {
  const auto show_range = [&] {
    GXS_apitrace_zrange("Zrange", &range->min_z, trace::kOutput);
    GXS_apitrace_mrange("Mrange", &range->min_z, trace::kOutput);
  };
  return TRACED(get_table_properties(handle, table, spatial_col, shape_type, srid, srid_type,
                                     data_dims, sidx_dims, e, range),
                ADR(handle), IN(table), IN(spatial_col), OUT(shape_type), OUT(srid), OUT(srid_type),
                OUT(data_dims), OUT(sidx_dims), OUT(e), trace::after(show_range));
}
int32_t GX_table_get_shape_properties(GX_CONNECTION* handle, const char* table,
                                      const char* spatial_col, int32_t* shape_type, int32_t* srid,
                                      int32_t* srid_type, int32_t* data_dims, int32_t* sidx_dims,
                                      GX_ENVELOPE* e, GX_ZM_RANGE* range) {
  return call_wide(GX_table_get_shape_propertiesW, handle, NarrowText{table},
                   NarrowText{spatial_col}, shape_type, srid, srid_type, data_dims, sidx_dims, e,
                   range);
}

int32_t GX_table_get_shape_typeW(GX_CONNECTION* handle, const WChar* table,
                                 const WChar* spatial_col, int32_t* shape_type, int32_t* srid) {
  // get_table_properties() refuses null outputs, so the values that nobody asked for need
  // somewhere to go: srid_type, data_dims and sidx_dims here, the extent and ranges below. The
  // call shares the cache with the full form and is traced under that one's name.
  int32_t unwanted[3];
  GX_ENVELOPE e{};
  GX_ZM_RANGE range{};
  return GX_table_get_shape_propertiesW(handle, table, spatial_col, shape_type, srid, &unwanted[0],
                                        &unwanted[1], &unwanted[2], &e, &range);
}
int32_t GX_table_get_shape_type(GX_CONNECTION* handle, const char* table, const char* spatial_col,
                                int32_t* shape_type, int32_t* srid) {
  return call_wide(GX_table_get_shape_typeW, handle, NarrowText{table}, NarrowText{spatial_col},
                   shape_type, srid);
}

int32_t GX_table_get_coordrefW(GX_CONNECTION* handle, const WChar* table, const WChar* spatial_col,
                               int32_t srid, GX_COORDREF* coordref) {
  return TRACED(get_coordref(handle, table, spatial_col, srid, coordref), ADR(handle), IN(table),
                IN(spatial_col), IN(srid), OUT(coordref));
}
int32_t GX_table_get_coordref(GX_CONNECTION* handle, const char* table, const char* spatial_col,
                              int32_t srid, GX_COORDREF* coordref) {
  return call_wide(GX_table_get_coordrefW, handle, NarrowText{table}, NarrowText{spatial_col}, srid,
                   coordref);
}
