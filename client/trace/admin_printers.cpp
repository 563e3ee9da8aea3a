// Printers of instances, servers, releases and rasters.
#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

void instance(const Printer& p, const GX_INSTANCEINFO& r) {
  p("Instance Id:   ", r.instance_id);
  p("Instance Name: ", r.name);
  p("Owner:         ", r.owner);
  p("Database:      ", r.database);
  p("Creation Date: ", Time{r.creation_date});
  p("Status:        ", r.status);
}

void release_number(const Printer& p, const GX_RELEASE& r) {
  print(p.file(), "%sRelease_Ver:  %d.%d.%d\t%d\n", p.indent(), r.major, r.minor, r.bug, r.release);
}
void release(const Printer& p, const GX_RELEASE& r) {
  release_number(p, r);
  p("Description:  ", quoted(r.desc));
}
void instance_status(const Printer& p, const GX_INSTANCE_STATUS& r) {
  release(p, r.version);
  p("Number of current connections: ", r.connections);
  p("System mode (Accepting connections or not): ", r.system_mode);
}

void instance_user(const Printer& p, const GX_INSTANCE_USER& r, bool blank_lines) {
  p("Server Task ID:   ", r.server_id);
  if (r.server_process_id != -1) {
    p("Server Task PID:  ", r.server_process_id);
    p("Connection Type:  ", r.direct_connect ? "Direct" : "AppSrvr");
  } else if (blank_lines) {
    p("Server Task PID:   \n");
    p("Connection Type:   \n");
  }
  p("Xdr Needed:       ", r.xdr_needed ? "TRUE" : "FALSE");
  p("User Name:        ", quoted(r.user_name));
  p("Client OS:        ", quoted(r.system_name));
  p("Client Host:      ", quoted(r.node_name));
  p("Start time:       ", Time{r.start_time});
}

void layer_lock(const Printer& p, const GX_INSTANCE_LOCK& r) {
  p("Process ID: ", r.server_process_id);
  p("Layer ID: ", r.layer_id);
  p("Lock Type: ", r.lock_type);
}
void state_lock(const Printer& p, const GX_INSTANCE_STATE_LOCK& r) {
  p("Vekta process id: ", r.server_process_id);
  p("State ID: ", r.state_id);
  p("Lock Type: ", r.lock_type);
}
void table_lock(const Printer& p, const GX_INSTANCE_TABLE_LOCK& r) {
  p("Vekta process id: ", r.server_process_id);
  p("Table registration ID: ", r.registration_id);
  p("Lock Type: ", r.lock_type);
}
void version_lock(const Printer& p, const GX_INSTANCE_VERSION_LOCK& r) {
  p("Vekta process id: ", r.server_process_id);
  p("Version ID: ", r.version_id);
  p("Lock Mode:  ", r.lock_type);
}
void statistics(const Printer& p, const GX_INSTANCE_STATS& r) {
  p("Process id: ", r.pid);
  p("Tot. num of reads by process: ", r.reads);
  p("Tot. num of writes by process: ", r.writes);
  p("Tot. num of operations by process: ", r.operations);
  p("Tot. num of locks held by process: ", r.locks);
  p("Tot. num of partial shapes shipped by process: ", r.partial_shapes);
  p("Tot. num of buffers loaded by process: ", r.buffers);
  p("Tot. num of shapes buffered by process: ", r.buffered_shapes);
  p("Tot. num of 1k bytes buffered data by process: ", r.buffered_kilobytes);
}

void server_config(const Printer& p, const GX_SERVERINFO& r) {
  p("Max_connections:     ", r.max_connections);
  p("Child_timeout:       ", r.child_timeout);
  p("Min_net_block_size:  ", r.min_net_block_size);
  p("Max_net_block_size:  ", r.max_net_block_size);
  p("Min_net_obj_count:   ", r.min_net_obj_count);
  p("Max_blob_size:       ", r.max_blob_size);
  p("Max_mem_blob:        ", r.max_mem_blob);
  p("Auto_commit_freq:    ", r.auto_commit_freq);
  p("Max_init_feats:      ", r.max_init_feats);
  p("Max_distinct:        ", r.max_distinct);
  p("Stream_pool_size:    ", r.stream_pool_size);
  p("ShPts_buf_size:      ", r.shape_points_buf_size);
  p("Attr_buf_size:       ", r.attr_buf_size);
  p("Raster_buf_size:     ", r.raster_buf_size);
  p("Max_array_size:      ", r.max_array_size);
  p("Max_array_bytes:     ", r.max_array_bytes);
  p("Max_time_diff:       ", r.max_time_diff);
  p("State_caching:       ", r.state_caching);
  p("State_autolocking:   ", r.state_autolocking);
  p("Layer_autolocking:   ", r.layer_autolocking);
  p("Status:              ", r.status);
  p("TCP_keepalive:       ", r.tcp_keepalive);
  p("Instance_read_only:  ", r.instance_read_only);
  p("Default_precision:   ", r.default_precision == 32   ? "Basic"
                             : r.default_precision == 64 ? "High"
                                                         : "UNKNOWN");
  p("log_path:            ", quoted(r.log_path));
  p("tmp_path:            ", quoted(r.tmp_path));
  p("home_path:           ", quoted(r.home_path));
  p("Tlm_interval:        ", r.tlm_interval);
  p("Logfile_pool_size:", r.logfile_pool_size);
  p("Max_standalone_logs: ", r.max_standalone_logs);
  p("Allow_session_logfile:", r.allow_session_logfile);
  p("Hold_log_pool_tables:", r.hold_log_pool_tables);
  p("dbms_id:             ", r.dbms_id);
  p("dbms_properties:     ", r.dbms_properties);
  p("dbms_version:        ", quoted(r.dbms_version));
  p("OS_name:             ", quoted(r.os_name));
  p("OS_version:          ", quoted(r.os_version));
  p("Int64_types:         ", r.int64_types);
  p("LargeIdBlock:        ", r.large_id_block);
  p("SmallIdBlock:        ", r.small_id_block);
  print(p.file(), "%sErrlogMode:          %x\n", p.indent(), r.errlog_mode);
  p("Procstats:           ", r.procstats);
  p("Precision10:         ", r.precision10);
  p("Detect8XNullShape:   ", r.detect_8x_null_shape);
  p("DisableAutoReg:      ", r.disable_auto_reg);
  p("DisableDC:           ", r.disable_dc);
  p("TrimLockingType:     ", r.trim_locking_type == GX_TRIM_LOCKING_NONE       ? "None"
                             : r.trim_locking_type == GX_TRIM_LOCKING_ALL      ? "All"
                             : r.trim_locking_type == GX_TRIM_LOCKING_COMPRESS ? "Compress"
                                                                               : "Unknown");
  p("MaxGridsPerFeat:     ", r.max_grids_per_feat);
}

void raster_record(const Printer& p, const GX_RASTERINFO& r) {
  p("Raster ID:        ", r.raster_id);
  p("RasterColumn ID:  ", r.column_id);
  p("Description:      ", quoted(r.description), "\n\n");
}

void constraint(const Printer& p, const GX_RASCONSTRAINT& r) {
  p("Level of Detail:  ", r.level);
  p("Number of Bands:  ", r.num_bands);
  const char* label = "Band Number:      ";
  for (int32_t band : items(r.bands, r.num_bands)) {
    p(label, band);
    label = "                  ";
  }
  p("Min Column:       ", r.minx);
  p("Min Row:          ", r.miny);
  p("Max Column:       ", r.maxx);
  p("Max Row:          ", r.maxy);
  p("Interleave:       ", r.interleave);
}

void raster_attributes(const Printer& p, const GX_RASTERATTR& r) {
  p("Raster Attribute Record:\n");
  p("Raster ID:        ", r.raster_id);
  p("Raster Column ID: ", r.column_id);
  p("Num Bands:        ", r.num_bands);
  p("BandWidth:        ", r.band_width);
  p("BandHeight:       ", r.band_height);
  p("tileOriginX:      ", Real{r.tile_origin_x, 3, 9});
  p("tileOriginY:      ", Real{r.tile_origin_y, 3, 9});
  p("pixelType:        ", GXS_get_pixel_type_str(r.pixel_type), " \n");
  p("Compression:      ", compression_text(r.compression));
  p("Max Level:        ", r.max_level);
  p("SkipLevelOne:     ", r.flags & raster::kSkipsLevel1 ? "Yes" : "No");
  p("Interpolation:    ", GXS_get_interpolation_type_str(r.interpolation));
  if (r.mosaic_mode) p("Mosaic Mode:      ", mosaic_mode_text(r.mosaic_mode));
  p("Raster Envelope:\n");
  p.envelope(r.extent, true);
}

void raster_band(const Printer& p, const GX_RASBANDINFO& r) {
  p("RasterBand ID:    ", r.band_id);
  p("SequenceNumber:   ", r.sequence_number);
  p("Raster ID:        ", r.raster_id);
  p("RasterColumn ID:  ", r.column_id);
  p("Update Mask:      ", r.update_mask);
  p("BandWidth:        ", r.band_width);
  p("BandHeight:       ", r.band_height);
  p("BlockWidth:       ", r.tile_width);
  p("BlockHeight:      ", r.tile_height);
  p("BlockOriginX:     ", Real{r.block_origin_x, 3, 9});
  p("BlockOriginY:     ", Real{r.block_origin_y, 3, 9});
  p("Creation Date:    ", Time{r.creation_date});
  p("Last Modified:    ", Time{r.modification_date});
  GX_list_raster_band_types(p.file(), r.band_types, nullptr, 1, p.indent());
  GX_list_raster_band_flags(p.file(), r.band_flags, 1, p.indent());
  p("Envelope:\n");
  p.nested().envelope(r.envelope, true);
}

void raster_column(const Printer& p, const GX_RASCOLINFO& r) {
  char privileges[32];
  GXS_decode_privileges(r.privileges, privileges);
  p("RasterColumn ID:  ", r.column_id);
  p("Description:      ", quoted(r.description));
  p("DataBaseName:     ", quoted(r.database));
  p("Owner:            ", quoted(r.owner));
  p("TableName:        ", quoted(r.table_name));
  p("RasterColumnName: ", quoted(r.column_name));
  p("MinimumRasterID:  ", static_cast<int32_t>(r.minimum_id));
  p("BaseRasterColID:  ", r.base_column_id);
  print(p.file(), "%sRasterColumnMask: %8.8xx\n", p.indent(), r.column_mask);
  p("Creation Date:    ", Time{r.creation_date});
  p("Privileges:       ", privileges);
  p("ConfigKeyword:    ", quoted(r.config_keyword));
  p("CoordRef:\n");
  GX_list_coord_ref(p.file(), r.coordref, p.nested().indent());
}

}  // namespace

// The low half is the kind. The high half is a quality, or when it is negative a bit rate in
// thousandths.
std::string kob::trace::compression_text(int32_t compression) {
  const int quality = static_cast<int16_t>(compression >> 16);
  const std::string parameter = quality == 0  ? "0"
                                : quality > 0 ? "quality=" + std::to_string(quality)
                                              : "bitrate=" + trimmed(-quality * 0.001, 6);
  return GXS_get_compression_type_str(compression & 0xffff) + (", " + parameter);
}
const char* kob::trace::mosaic_mode_text(int32_t mode) {
  return mode == 1 ? "merge" : mode == 2 ? "delete" : "?";
}

KOB_DEFINE_FLAGGED_PRINTER(GX_list_instance_list, GX_INSTANCEINFO, instance)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_instance_layer_lock_list, GX_INSTANCE_LOCK, layer_lock)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_instance_state_lock_list, GX_INSTANCE_STATE_LOCK, state_lock)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_instance_statistics_lock_list, GX_INSTANCE_STATS, statistics)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_instance_table_lock_list, GX_INSTANCE_TABLE_LOCK, table_lock)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_instance_version_lock_list, GX_INSTANCE_VERSION_LOCK,
                           version_lock)
void GX_list_instance_user_list(FILE* file, const GX_INSTANCE_USER* users, int32_t count,
                                int32_t blank_lines, const char* indent) {
  print_records(file, indent, users, count, [&](const Printer& p, const GX_INSTANCE_USER& r) {
    instance_user(p, r, blank_lines != 0);
  });
}
void GX_list_instance_status(FILE* file, const GX_INSTANCE_STATUS* status, int32_t,
                             const char* indent) {
  print_record(file, indent, status, instance_status);
}
KOB_DEFINE_ARRAY_PRINTER(GX_list_server_config, GX_SERVERINFO, server_config, true)
KOB_DEFINE_RECORD_PRINTER(GX_list_release, GX_RELEASE, release)
KOB_DEFINE_RECORD_PRINTER(GX_list_rasinfo, GX_RASTERINFO, raster_record)
KOB_DEFINE_RECORD_PRINTER(GX_list_rasconstraint, GX_RASCONSTRAINT, constraint)
KOB_DEFINE_RECORD_PRINTER(GX_list_rasattr, GX_RASTERATTR, raster_attributes)
KOB_DEFINE_ARRAY_PRINTER(GX_list_rasband, GX_RASBANDINFO, raster_band, true)
KOB_DEFINE_ARRAY_PRINTER(GX_list_rascolumn, GX_RASCOLINFO, raster_column, true)

void GX_list_raster_band_flags(FILE* file, uint32_t flags, int32_t hex, const char* indent) {
  print_record(file, indent, &flags, [&](const Printer& p, uint32_t) {
    if (hex) {
      print(file, "%sBand Flags (Hex):     %8.8Xx\n", p.indent(), flags);
    } else {
      p("Band Flags:\n");
    }
    p(" Max Level:           ", raster::highest_level(static_cast<int32_t>(flags)));
    p(" Skip Level One:      ", flags & raster::kLacksLevel1 ? "Yes" : "No");
    p(" Interpolation:       ", GXS_get_interpolation_type_str(flags & raster::kInterpolationBits));
    if (flags & raster::kHasColormap) p(" Colormap:            Yes\n");
    p(" Origin Flag Set:     ", flags & raster::kOriginSet ? "Yes" : "No");
  });
}

void GX_list_raster_band_types(FILE* file, uint32_t types, const char* parameter, int32_t hex,
                               const char* indent) {
  print_record(file, indent, &types, [&](const Printer& p, uint32_t) {
    if (hex) {
      print(file, "%sBand Types (Hex):     %8.8Xx\n", p.indent(), types);
    } else {
      p("Band Types:\n");
    }
    p(" Pixel Type:          ", GXS_get_pixel_type_str(types >> 16), " \n");
    const std::string kind = GXS_get_compression_type_str((types >> 10) & 0x3f);
    p(" Compression Type:    ", parameter && *parameter ? kind + ", " + parameter : kind);
  });
}
