// Layers on the server: made, changed, described, emptied and deleted.
#include <memory>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/dizova_record.h"
#include "base/protocol/layer_record.h"
#include "base/protocol/release_record.h"
#include "base/system/dbms.h"
#include "base/system/dizova_file.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "base/system/spatial_index.h"
#include "base/system/wide_string.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/request.h"
#include "client/layer/driver_layers.h"
#include "client/layer/layer_info.h"
#include "client/layer/name_checks.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/layer.h"

namespace kob {
namespace {

// --- What a layer may be ---

constexpr int32_t kHighPrecision = 90001;  // since then coordinates may have 64 bits

// The flag and the options decide where they can. The server is asked only when the layer leaves
// its precision open and the server is new enough to have a choice. If that request fails, the
// status tells it, and the caller must look at it whatever the result is.
bool is_32_bit(Request& r, const GX_LAYERINFO& layer, int32_t* status) {
  if (layer.eflags & GX_HIGH_PRECISION_MASK) return false;
  if (!(layer.options & GX_LAYER_PRECISION_UNKNOWN) || r.needs(kHighPrecision)) return true;
  // The server will choose.
  const auto server = std::make_unique<GX_SERVERINFO>();
  // 32 holds as long as the answer says nothing else.
  server->default_precision = 32;
  *status = r.call(Command::TableSvrConfigGetInfo, received([&](CHANLSYS* channel) {
                     return CH_read_serverInfo(channel, server.get());
                   }));
  return server->default_precision == 32;
}

int32_t check_grid(const GX_LAYERINFO& layer) {
  const double* sizes = layer.grid_sizes;
  return GXS_verify_grid_sizes(layer.coordref, sizes[0], sizes[1], sizes[2]);
}

// Can the DBMS have such an index? `has_grid` tells whether its cells must suit the coordinates.
int32_t check_index_type(Request& r, const GX_LAYERINFO& layer, bool* has_grid) {
  // The type and the three sizes come out of the same grid_sizes field, where a negative first
  // value stands for a type without cells. So {-2, 0, 0} on a DBMS not listed below has no grid
  // and ends as GXE_INVALID_INDEX_TYPE, while {0.1, 0, 0} there is checked as a grid.
  int32_t type = 0, dbms = 0;
  double first = 0, second = 0, third = 0;
  int32_t status = GXS_layerinfo_get_spatial_index(&layer, &type, &first, &second, &third, 0);
  if (!status) status = GXS_get_dbms_id(r.handle(), &dbms);
  if (status) return status;
  *has_grid = type == GX_SPIDX_GRID;
  switch (dbms) {
    case kOracle:
    case kSqlServer:
      return GXS_verify_spatial_index_parameters(type, first, second, third, layer.coordref);
    // These take whatever the layer says. A cell size of 0.1, which DB2 would refuse, passes here,
    // and the later check against 32 bits is skipped as well.
    case kInformix:
    case kPostgresql:
    case kSqlite:
      *has_grid = false;
      return GXE_SUCCESS;
    // Nothing is checked here, but the cells must still suit 32-bit coordinates, whatever the type
    // is.
    case kHana:
      *has_grid = true;
      return GXE_SUCCESS;
    case kDb2:
    case kDb2Zos:
      return *has_grid ? check_grid(layer) : GXE_SUCCESS;
    default:
      return *has_grid ? check_grid(layer) : GXE_INVALID_INDEX_TYPE;
  }
}

int32_t check_index(Request& r, const GX_LAYERINFO& layer) {
  constexpr int32_t kIndexTypes = 81000;  // older servers have grids alone
  // Stays true for servers before 81000, where check_index_type isn't asked.
  bool has_grid = true;
  int32_t status = r.needs(kIndexTypes) ? check_grid(layer) : check_index_type(r, layer, &has_grid);
  // The order matters: is_32_bit may cost a request to the server, so it comes after the cheap
  // reasons to stop. It also writes status, which is why status is looked at again behind it.
  if (status || !has_grid || !is_32_bit(r, layer, &status) || status) return status;
  const double* sizes = layer.grid_sizes;
  return GXS_verify_grid_sizes_nbits(layer.coordref, sizes[0], sizes[1], sizes[2], 32);
}

// GXE_NO_CLUSTER_TOLERANCES is a warning: the work goes on, and its end tells it.
int32_t check_layer(Request& r, const GX_LAYERINFO& layer) {
  // The checks run from names to reference, index, ids and shape types, and the first failure is
  // the one the caller hears of. A wrong index is thus told before a missing shape type.
  if (!layer.table[0]) {
    TqsSetReason(GXE_TABLE_NOT_FOUND, "the layer names no table");
    return GXE_TABLE_NOT_FOUND;
  }
  if (!layer.spatial_column[0]) return GXE_COLUMN_NOT_FOUND;
  if (int32_t status =
          GXS_verify_column_name_length(layer.spatial_column, r.connection().column_names.allowed))
    return status;
  GX_COORDREF* c = layer.coordref;
  if (!TqsCoordRefIsActive(c)) return GXE_BAD_COORDREF;
  // An older server has no place for cluster tolerances, so the reference is marked as going
  // without them. The layer is const but its reference is not: alter marks the caller's own,
  // create that of its copy.
  if (r.needs(kTolerances) &&
      (c->xy_cluster_tol != 0 || c->z_cluster_tol != 0 || c->m_cluster_tol != 0))
    c->flags |= GX_COORDREF_NO_CLUSTER_TOL;
  const int32_t checked = check_index(r, layer);
  if (checked && checked != GXE_NO_CLUSTER_TOLERANCES) return checked;
  if (r.needs(kHighPrecision) && (layer.eflags & GX_HIGH_PRECISION_MASK))
    return GXE_RELEASE_UNSUPPORTED;
  // Servers without wide ids take 32 unsigned bits: 4294967295 passes, 4294967296 does not.
  if (r.needs(kWideIds) && layer.minimum_id > UINT32_MAX) return GXE_OVERFLOW_32BIT;
  constexpr uint32_t kShapeTypes = 0x1f, kReserved = 0x80800000;
  // At least one of the five lowest bits must be set, and neither of the two reserved ones.
  // 0x40002 leaves 2 under the mask and passes; 0x40000 leaves 0 and fails.
  if ((layer.eflags & kReserved) || !(layer.eflags & kShapeTypes)) {
    TqsSetReason(GXE_INVALID_ENTITY_MASK, "GX_layerinfo_set_shape_types says what the layer takes");
    return GXE_INVALID_ENTITY_MASK;
  }
  // Zero or the warning. Callers must tell the warning from a failure before they go on.
  return checked;
}

int32_t check_minimum_id(Request& r, const GX_LAYERINFO& layer) {
  // Up to 2147483647 an id suits any DBMS, so its kind is looked up only beyond that. 2147483648
  // is then too much for PostgreSQL and SQL Server.
  if (layer.minimum_id <= INT32_MAX) return GXE_SUCCESS;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &dbms)) return status;
  return dbms == kPostgresql || dbms == kSqlServer ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

// --- Making and changing ---

struct FreeLayer {
  void operator()(GX_LAYERINFO* layer) const { GX_layerinfo_free(layer); }
};

// Does the keyword store shapes as the DBMS's own type? Empty when it does not say.
Text geometry_storage(Request& r, const WChar* keyword) {
  GX_DIZOVAKEYWORD** found = nullptr;
  int32_t count = 0;
  const int32_t status = r.call(Command::TableDIZovaGetInfo, keyword, u"GEOMETRY_STORAGE",
                                received([&](CHANLSYS* channel) {
                                  return CH_read_dizovaKeywordInfo_list(channel, &found, &count);
                                }));
  Text storage;
  // Just the first parameter of the first record counts. A failed request is taken as an answer
  // that says nothing, and does not stop the layer from being made.
  if (!status && count > 0 && found[0]->num_parameters > 0)
    storage = view(found[0]->parameters[0].config_string);
  // Freed whether or not the request worked; both variables start out empty for the case that
  // nothing was read.
  GXS_dizovakeywordinfo_free_list(found, count);
  return storage;
}

// Old releases of Oracle can't index that type.
void choose_oracle_index(Request& r, GX_LAYERINFO* layer) {
  // The layer's own keyword comes first. If it says nothing about storage, DEFAULTS is asked,
  // unless that was the keyword already.
  const WChar* keyword = layer->config_keyword[0] ? layer->config_keyword : u"DEFAULTS";
  Text storage = geometry_storage(r, keyword);
  if (storage.empty() && GXS_wstrcasecmp(keyword, u"DEFAULTS") != 0)
    storage = geometry_storage(r, u"DEFAULTS");
  const GX_RELEASE& instance = r.connection().instance_release;
  // Releases 9.x and 10.0 count as old, 10.1 and later do not.
  const bool is_old = instance.major == 9 || (instance.major == 10 && instance.minor == 0);
  // Zero means that the caller chose no index. A choice already made is left alone, even on an old
  // release.
  if (is_old && layer->grid_sizes[0] == 0 && GXS_wstrcasecmp(storage.c_str(), u"ST_GEOMETRY") == 0)
    layer->grid_sizes[0] = GX_SPIDX_NONE;
}

// A layer as it travels, with the systems of its references as text.
class SentLayer {
 public:
  // The record is copied field by field and its pointers then turned to the members below, so the
  // caller's layer is not touched. As layer_ points at its neighbours, the object must stay where
  // it was made.
  explicit SentLayer(const GX_LAYERINFO& layer)
      : layer_(layer), coordref_(layer.coordref), secondary_(layer.secondary_coordref) {
    layer_.coordref = coordref_.get();
    if (layer.secondary_coordref) layer_.secondary_coordref = secondary_.get();
  }
  // To be looked at before part() is sent. The second reference counts only if the layer has one.
  int32_t status() const {
    if (coordref_.status() || !layer_.secondary_coordref) return coordref_.status();
    return secondary_.status();
  }
  // The part holds a pointer to this object, which must therefore outlive the request.
  auto part() const {
    return sent([this](CHANLSYS* channel) { return CH_write_layer(channel, &layer_); });
  }

 private:
  GX_LAYERINFO layer_;
  SentCoordref coordref_, secondary_;
};

// Works on a copy of the caller's layer, because the choice of an index and the mark for
// tolerances change the record. The copy is checked, turned into text and sent, and it is freed on
// each way out.
int32_t create(GX_CONNECTION* handle, const GX_LAYERINFO* original, int32_t initial,
               int32_t points) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(original)) return status;
    if (!TqsCoordRefIsActive(original->coordref)) return GXE_BAD_COORDREF;
    GX_LAYERINFO* made = nullptr;
    if (int32_t status = GX_layerinfo_create(nullptr, &made)) return status;
    const std::unique_ptr<GX_LAYERINFO, FreeLayer> layer(made);
    if (int32_t status = GX_layerinfo_duplicate(original, made)) return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    // Comes before check_layer, so that the index chosen here is the one that gets checked.
    if (dbms == kOracle) choose_oracle_index(r, made);
    const int32_t warning = check_layer(r, *layer);
    if (warning && warning != GXE_NO_CLUSTER_TOLERANCES) return warning;
    // A new layer has one reference; a second is accepted by alter alone.
    if (layer->secondary_coordref) return GXE_PRECISION_NOT_SUFFICIENT;
    if (int32_t status = check_minimum_id(r, *layer)) return status;
    const SentLayer text(*made);
    if (text.status()) return text.status();
    const int32_t status = changes_tables(
        r, {made->table}, r.call(Command::LayerCreate, text.part(), initial, points));
    // The warning is told only after the server has done the work; a failure goes before it.
    return status ? status : warning;
  });
}

// Sends the caller's own record, without the copy and the choice of index that create makes. A
// second reference is allowed here if the server is at least 92007.
int32_t alter(GX_CONNECTION* handle, const GX_LAYERINFO* layer) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(layer)) return status;
    const int32_t warning = check_layer(r, *layer);
    if (warning && warning != GXE_NO_CLUSTER_TOLERANCES) return warning;
    constexpr int32_t kTwoReferences = 92007;
    if (layer->secondary_coordref && r.needs(kTwoReferences)) return GXE_RELEASE_UNSUPPORTED;
    if (int32_t status = check_minimum_id(r, *layer)) return status;
    const SentLayer text(*layer);
    if (text.status()) return text.status();
    const int32_t status =
        changes_tables(r, {layer->table}, r.call(Command::LayerAlter, text.part()));
    return status ? status : warning;
  });
}

// One command serves both deleting and emptying: whole is 1 when the layer itself goes and 0 when
// it is only emptied.
int32_t remove(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t whole) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(r, table, column);
    return status ? status
                  : changes_tables(r, {table}, r.call(Command::LayerDelete, table, column, whole));
  });
}

int32_t migrate(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                const WChar* keyword) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kServesIt = 93000;
    constexpr size_t kLongestKeyword = 31;
    if (int32_t status = check_names(r, table, column)) return status;
    if (!keyword) return GXE_NULL_POINTER;
    // A keyword of 31 characters passes, one of 32 or an empty one does not. The arguments come
    // before the release, so a bad keyword is reported on an old server too.
    if (!*keyword || view(keyword).size() > kLongestKeyword) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kServesIt)) return status;
    return r.call(Command::MigrateGeometryStorage, table, column, keyword);
  });
}

// --- Describing ---

// A record that a caller wants to have filled.
int32_t check_target(GX_LAYERINFO* layer) {
  // The second reference may be missing, but one that is there must be usable. A missing first one
  // is made here and belongs to the record from then on, even if the request fails later.
  if (int32_t status = record::check(layer)) return status;
  if (layer->secondary_coordref && !TqsCoordRefIsActive(layer->secondary_coordref))
    return GXE_BAD_COORDREF;
  if (layer->coordref) return TqsCoordRefIsActive(layer->coordref) ? GXE_SUCCESS : GXE_BAD_COORDREF;
  return GXS_map_shape_error_to_client(TqCoordRefCreate(&layer->coordref));
}

// Needs a record that check_target has passed, since the first reference is used without a look.
auto received_layer(GX_LAYERINFO* layer) {
  return received([layer](CHANLSYS* channel) {
    forget_systems(layer->coordref);
    // The reader fills a second reference only if one exists, so one is lent to it. Whether the
    // caller had its own must be remembered for the case of failure.
    const bool had_secondary = layer->secondary_coordref;
    if (had_secondary) {
      forget_systems(layer->secondary_coordref);
    } else if (TqCoordRefCreate(&layer->secondary_coordref)) {
      return GXE_OUT_OF_MEMORY;
    }
    const int32_t status = CH_read_layer(channel, layer);
    // Takes back just the reference made here. The field is emptied in the same step, so that the
    // caller's record doesn't point at freed memory.
    if (status && !had_secondary) OwnCoordref(std::exchange(layer->secondary_coordref, nullptr));
    return status;
  });
}

// What SQL Server's older tables leave out.
int32_t mend_index(GX_CONNECTION* handle, const Request& r, GX_LAYERINFO* layer) {
  // From 101000 on the record is taken as it came.
  if (r.connection().instance_release.release >= 101000) return GXE_SUCCESS;
  int32_t dbms = 0;
  int64_t properties = 0;
  if (int32_t status = GX_connection_get_dbms_info(handle, &dbms, &properties)) return status;
  // Three things must meet: SQL Server, shapes stored as binary or WKB, and the flag that there is
  // no index. Then the first grid size is made to say the same as the flag.
  if (dbms == kSqlServer && (layer->eflags & (layer_flag::kBinary | layer_flag::kWkb)) &&
      (layer->eflags & layer_flag::kNoSpatialIndex))
    layer->grid_sizes[0] = GX_SPIDX_NONE;
  return GXE_SUCCESS;
}

int32_t get_info(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                 GX_LAYERINFO* layer) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = record::check(layer)) return status;
    if (!table) return GXE_NULL_POINTER;
    if (!*table) return GXE_LAYER_NOT_FOUND;
    // The column may still be null at this point; whether that is allowed is decided below.
    if (view(table).size() > kMaxTableName || view(column).size() > kMaxColumnName)
      return GXE_INVALID_PARAMETER;
    constexpr int32_t kFindsColumn = 94000;
    // A driver can do without a column name, and so can a server from 94000 on. Older servers must
    // be told which column is meant.
    if (!column && !r.driver() && r.needs(kFindsColumn)) return GXE_NULL_POINTER;
    if (int32_t status = check_target(layer)) return status;
    int32_t status = GXE_SUCCESS;
    if (r.driver()) {
      status = get_layer(*r.driver(), table, column, layer);
    } else {
      // A blank asks for whichever column the table has.
      status = r.call(Command::GetFeatureTypeByName, table, column ? column : u" ",
                      received_layer(layer));
      // Only for what came over the channel: a driver's layer goes straight on to mend_index.
      if (!status) status = finish_coordrefs(layer);
    }
    return status ? status : mend_index(handle, r, layer);
  });
}

int32_t get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_LAYERINFO* layer) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(layer)) return status;
    // Ids start at 1, so anything less is answered without asking the server, and before the
    // record is touched.
    if (id < 1) return GXE_LAYER_NOT_FOUND;
    if (int32_t status = check_target(layer)) return status;
    const int32_t status = r.call(Command::GetFeatureType, id, received_layer(layer));
    return status ? status : finish_coordrefs(layer);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

// The public functions trace their arguments and results around the function that does the work.
int32_t GX_layer_create(GX_CONNECTION* handle, const GX_LAYERINFO* layer_ptr, int32_t initialf,
                        int32_t avg_points) {
  return TRACED(create(handle, layer_ptr, initialf, avg_points), ADR(handle), IN(layer_ptr),
                IN(initialf), IN(avg_points));
}

int32_t GX_layer_alter(GX_CONNECTION* handle, const GX_LAYERINFO* layer) {
  return TRACED(alter(handle, layer), ADR(handle), IN(layer));
}

int32_t GX_layer_deleteW(GX_CONNECTION* handle, const WChar* table_name, const WChar* column_name) {
  return TRACED(remove(handle, table_name, column_name, 1), ADR(handle), IN(table_name),
                IN(column_name));
}
// The narrow forms turn their names into wide text and call the wide form, which also does the
// tracing.
int32_t GX_layer_delete(GX_CONNECTION* handle, const char* table_name, const char* column_name) {
  return call_wide(GX_layer_deleteW, handle, NarrowText{table_name}, NarrowText{column_name});
}

// The same request as for deleting, with 0 in its last place to keep the layer.
int32_t GX_layer_truncateW(GX_CONNECTION* handle, const WChar* table_name,
                           const WChar* column_name) {
  return TRACED(remove(handle, table_name, column_name, 0), ADR(handle), IN(table_name),
                IN(column_name));
}
int32_t GX_layer_truncate(GX_CONNECTION* handle, const char* table_name, const char* column_name) {
  return call_wide(GX_layer_truncateW, handle, NarrowText{table_name}, NarrowText{column_name});
}

int32_t GX_layer_get_infoW(GX_CONNECTION* handle, const WChar* table_name, const WChar* column_name,
                           GX_LAYERINFO* layer_ptr) {
  return TRACED(get_info(handle, table_name, column_name, layer_ptr), ADR(handle), IN(table_name),
                IN(column_name), OUT(layer_ptr));
}
int32_t GX_layer_get_info(GX_CONNECTION* handle, const char* table_name, const char* column_name,
                          GX_LAYERINFO* layer_ptr) {
  return call_wide(GX_layer_get_infoW, handle, NarrowText{table_name}, NarrowText{column_name},
                   layer_ptr);
}

int32_t GX_layer_get_info_by_id(GX_CONNECTION* handle, int32_t layer_id, GX_LAYERINFO* layer_ptr) {
  return TRACED(get_info_by_id(handle, layer_id, layer_ptr), ADR(handle), IN(layer_id),
                OUT(layer_ptr));
}

int32_t GX_layer_migrate_storageW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                  const WChar* config_keyword) {
  return TRACED(migrate(handle, table, column, config_keyword), ADR(handle), IN(table), IN(column),
                IN(config_keyword));
}
int32_t GX_layer_migrate_storage(GX_CONNECTION* handle, const char* table, const char* column,
                                 const char* config_keyword) {
  return call_wide(GX_layer_migrate_storageW, handle, NarrowText{table}, NarrowText{column},
                   NarrowText{config_keyword});
}
