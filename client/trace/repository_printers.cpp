// Printers of layers, versions, states, branches, locks, logs, locators and metadata.
#include <cstring>

#include "base/protocol/layer_record.h"
#include "base/protocol/metadata_record.h"
#include "base/system/spatial_index.h"
#include "client/trace/lineage.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

std::string privileges_of(int32_t privileges) {
  char text[32];
  GXS_decode_privileges(privileges, text);
  return text;
}

std::string storage_types(uint32_t eflags) {
  using enum layer_flag::Flag;
  std::string text;
  const auto add = [&](const char* name) { add_to(text, name); };
  if (eflags & kBinary) add("KOB_Binary");
  if (eflags & kLob) add("KOB_LOB");
  if (eflags & kWkb) add("WKB");
  if (eflags & kExternal) add("Spatial");
  if (eflags & kGeography) add("Geography");
  if (eflags & kSql) add(eflags & kExternal ? "SQL_External" : "SQL");
  return text.empty() ? "Unknown" : text;
}

std::string index_of(const GX_LAYERINFO& r) {
  int32_t type = GX_SPIDX_INVALID;
  double grids[3] = {};
  GXS_layerinfo_get_spatial_index(&r, &type, &grids[0], &grids[1], &grids[2], 0);
  char text[160];
  GXS_decode_spatial_index_parameters(type, grids[0], grids[1], grids[2],
                                      static_cast<uint8_t>(r.options), 1, text);
  return text;
}

void extent_of(const Printer& p, const char* title, const char* axis, double min, double max) {
  p(title);
  if (!(max < min)) p.nested().range(axis, min, max);
}

void layer(const Printer& p, const GX_LAYERINFO& r, bool check) {
  p("Layer ID:              ", r.layer_id);
  p("Description:           ", r.description);
  p("DB name:               ", r.database);
  p("Table Owner:           ", r.owner);
  p("Table Name:            ", r.table);
  p("Spatial Column Name:   ", r.spatial_column);
  p("Minimum Shape ID:      ", r.minimum_id);
  p("Optimal Array Size:    ", r.array_size);
  p("Spatial Index:         ", index_of(r));
  char letters[16];
  GXS_decode_eflags(r.eflags, letters);
  p("Entity Type:           ", letters);
  p("Storage Type:          ", storage_types(r.eflags));
  p("Creation Date:         ", Time{r.creation_date});
  p("I/O Mode:              ", r.eflags & layer_flag::kLoadMode ? "LOAD-ONLY" : "NORMAL");
  p("Layer Config. Keyword: ", r.config_keyword);
  p("Autolocking:           ", r.eflags & layer_flag::kNoAutolocking ? "Disabled" : "Enabled");
  p("Precision:             ", r.options & GX_LAYER_PRECISION_UNKNOWN ? "Default"
                               : r.options & GX_LAYER_HAS_SECONDARY   ? "Mixed"
                               : r.eflags & GX_HIGH_PRECISION_MASK    ? "High"
                                                                      : "Basic");
  p("User Privileges:       ", privileges_of(r.privileges));
  p("Create w/Allow Null?   ", r.options & GX_LAYER_NO_NULLS ? "No" : "Yes");
  if (r.stats_date > 0) p("Stats Date:            ", Time{r.stats_date});
  p("Layer Envelope:\n");
  p.nested().envelope(r.envelope, check);
  if (r.eflags & GX_3D_MASK) extent_of(p, "Z Extent:\n", "Z", r.min_z, r.max_z);
  if (r.eflags & GX_MEASURE_MASK) extent_of(p, "M Extent:\n", "M", r.min_m, r.max_m);
  p("CoordRef:\n");
  GX_list_coord_ref(p.file(), r.coordref, p.nested().indent());
  if (r.secondary_coordref && (r.options & GX_LAYER_HAS_SECONDARY)) {
    p("Secondary CoordRef:\n");
    GX_list_coord_ref(p.file(), r.secondary_coordref, p.nested().indent());
  } else {
    p("Secondary CoordRef:    <None>\n");
  }
}

void layer_lock(const Printer& p, const GX_LAYER_LOCKS& r, bool check) {
  p("User Name:  ", r.username);
  p("Lock Type:  ", r.lock_type);
  p("Lock Envelope:\n");
  p.nested().envelope(r.envelope, check);
}

void layer_stats(const Printer& p, const GX_LAYER_STATS& r, bool check) {
  const auto real = [&](const char* label, double value) { p(label, Real{value, 5, 15}); };
  p("Layer ID:           ", r.layer_id);
  p("# NILs:             ", r.NILs);
  p("# Points:           ", r.POINTs);
  p("# MultiPoints:      ", r.MultiPOINTs);
  p("# Lines:            ", r.LINEs);
  p("# MultiLines:       ", r.MultiLINEs);
  p("# SimpleLines:      ", r.SIMPLE_LINEs);
  p("# MultiSimpleLines: ", r.MultiSIMPLE_LINEs);
  p("# Areas:            ", r.AREAs);
  p("# MultiAreas:       ", r.MultiAREAs);
  p("# Total Features:   ", r.TotalFeatures);
  p("Last Modified:      ", Time{r.lastModified});
  p("Min FID:            ", r.minFid);
  p("Max FID:            ", r.maxFid);
  p("Min Points:         ", r.minPoints);
  p("Max Points:         ", r.maxPoints);
  real("Min Area:           ", r.minArea);
  real("Max Area:           ", r.maxArea);
  real("Min Length:         ", r.minLength);
  real("Max Length:         ", r.maxLength);
  real("Avg. Points:        ", r.averagePoints);
  real("Avg. Area:          ", r.averageArea);
  real("Avg. Length:        ", r.averageLength);
  p("Layer Envelope:\n");
  p.nested().envelope(r.bounds, check);
}

const char* access_of(uint32_t flags) {
  return flags & GX_VERSION_PUBLIC      ? "Public"
         : flags & GX_VERSION_PROTECTED ? "Protected"
                                        : "Private";
}

void branch(const Printer& p, const GX_BRANCHINFO& r) {
  p("Name:             ", r.name);
  p("Owner:            ", r.owner);
  p("Branch ID:        ", r.branch_id);
  p("Status:           ", access_of(r.flags));
  p("Description:      ", r.description);
  p("Creation Time:    ", OleDate{r.creation_time});
  p("Branch Moment:    ", OleDate{r.branch_moment});
  p("Ancestor Moment:  ", OleDate{r.ancestor_moment});
  p("Previous Ancestor Moment: ", OleDate{r.previous_ancestor_moment});
  p("Reconcile Moment: ", OleDate{r.reconcile_moment});
  p("Validation Moment: ", OleDate{r.validation_moment});
  p("Service Name:     ", r.service_name[0] ? view(r.service_name) : u"None");
  p("Branch GUID:      ", r.branch_guid);
}

void branch_session(const Printer& p, const GX_BRANCHSESSION& r) {
  p("Branch ID:       ", r.branch_id);
  p("Edit Moment:     ", OleDate{r.edit_moment});
  p("Ancestor Moment: ", OleDate{r.ancestor_moment});
  p("Editing          ", r.editing ? "true" : "false");
  p("User Name:       ", r.user_name);
  p("Realm:           ", r.realm);
}

void multibranch_table(const Printer& p, const GX_MULTIBRANCHTABLE& r) {
  p("Registration ID:  ", r.registration_id);
  p("Start Moment:    ", OleDate{r.start_moment});
  print(p.file(), "%sBehavior Map:    %16llx%16llx\n", p.indent(), r.behavior_map[0],
        r.behavior_map[1]);
}

void state(const Printer& p, const GX_STATEINFO& r) {
  p("State ID:       ", r.state_id);
  p("Owner:          ", r.owner);
  p("Status:         ", r.closing_time ? "Closed" : "Open");
  p("CreationTime:   ", Time{r.creation_time});
  if (r.closing_time) p("ClosingTime:    ", Time{r.closing_time});
  p("Lineage Name:   ", r.lineage_name);
  p("LineageLength:  ", r.lineage_length);
  if (!r.lineage) return p("Lineage:        <null>\n");
  p("Lineage:        ");
  const char* before = "";
  each_ancestor(r, r.lineage_length, [&](int64_t id) {
    put(p.file(), before);
    p.show(id);
    before = ", ";
  });
  put(p.file(), "\n");
}

void state_compression(const Printer& p, const GX_STATECOMPRESSINFO& r) {
  p("KOB_ID:         ", r.kob_id);
  p("SERVER_ID:      ", r.server_id);
  p("DirectConnect:  ", r.direct_connect ? "Yes" : "No", " \n");
  p("CompressStart:  ", Time{r.start_time});
  p("Start_StateCnt: ", r.start_count);
  p("CompressEnd:    ", Time{r.end_time});
  p("Start_StateCnt: ", r.end_count);  // readers know it under this name
  p("CompressStatus: ", r.status);
}

void version(const Printer& p, const GX_VERSIONINFO& r) {
  p("Name:           ", r.name);
  p("Owner:          ", r.owner);
  p("Version ID:     ", r.version_id);
  p("Status:         ", access_of(r.flags));
  p("State ID:       ", r.state_id);
  p("Description:    ", r.description);
  p("Parent Name:    ", r.parent_name);
  p("Parent Owner:   ", r.parent_owner);
  p("Parent Version ID:", r.parent_version_id);
  p("Creation Time:  ", Time{r.creation_time});
}

void object_lock(const Printer& p, const GX_OBJECTLOCKINFO& r) {
  const char* application = r.application_id == 1      ? "User"
                            : r.application_id == 999  ? "Gavrik Internal"
                            : r.application_id == 1001 ? "Mapvault"
                                                       : "Other";
  p("Server pid:    ", r.server_id);
  p("Owner:         ", r.owner);
  p("Object Id:     ", r.object_id);
  p("Object Type:   ", r.object_type);
  print(p.file(), "%sApplication:   %s (%d)\n", p.indent(), application, r.application_id);
  p("Lock Type:     ", r.lock_mode);
}
void table_lock(const Printer& p, const GX_TABLE_LOCK& r) {
  p("User Name:  ", r.username);
  p("Lock Type:  ", r.lock_type);
}
void version_lock(const Printer& p, const GX_VERSION_LOCK& r) {
  p("User Name:  ", r.username);
  p("Lock Mode:  ", r.lock_type);
}

void logfile(const Printer& p, const GX_LOGINFO& r) {
  using enum log_flag::Flag;
  p("Logfile name:          ", quoted(r.logfile_name));
  p("Logfile ID:            ", r.logfile_id);
  p("Target Object:         ", r.flags & kLayer        ? "LAYER"
                               : r.flags & kTable      ? "TABLE"
                               : r.flags & kUserColumn ? "USER_COLUMN"
                               : r.flags & kUuidColumn ? "USER_COLUMN_UUID"
                                                       : "UNKNOWN");
  p("Table Name:            ", quoted(r.table_name));
  p("Spatial Column:        ", quoted(r.spatial_column));
  p("Persistence:           ", r.flags & kPersistent ? "PERSISTENT" : "TEMPORARY");
  p("Delete Mode:           ", r.flags & kImmediate ? "IMMEDIATE" : "DEFER");
  p("Session ID:            ", static_cast<int32_t>(r.session_tag));
}

void locator(const Printer& p, const GX_LOCATORINFO& r) {
  constexpr const char* kTypes[] = {"GX_LOCATOR_TEMPLATE", "GX_LOCATOR_VALIDATED",
                                    "GX_LOCATOR_DEFINED"};
  p("Locator ID:        ", r.locator_id);
  p("Name:              ", quoted(r.name));
  p("Owner:             ", quoted(r.owner));
  p("Category           ", quoted(r.category));
  p("type:              ", r.type >= 0 && r.type < 3 ? kTypes[r.type] : "UNKNOWN");
  p("Description:       ", quoted(r.description));
  p("num_properties:    ", r.num_properties, "\n\n");
  for (int32_t i = 0; r.properties && r.values && i < r.num_properties; ++i) {
    print(p.file(), "%sProperties[%3d]:   ", p.indent(), i);
    p.show(quoted(r.properties[i]));
    put(p.file(), "\n");
    p("Values:            ", quoted(r.values[i]));
  }
}

void metadata(const Printer& p, const GX_METADATAINFO& r) {
  p("Record ID:        ", r.record_id);
  p("ObjectName:       ", quoted(r.object_name));
  p("ObjectOwner:      ", quoted(r.object_owner));
  p("ObjectType:       ", r.object_type);
  p("ClassName:        ", quoted(r.class_name));
  p("Property:         ", quoted(r.property));
  p("Value:            ", quoted(r.value));
  p("Description:      ", quoted(r.description));
  p("Date modified:    ", Time{r.date});
}

}  // namespace

void GXS_decode_storage_types(uint32_t eflags, char* text) try {
  if (text) std::strcpy(text, storage_types(eflags).c_str());
} catch (const std::bad_alloc&) {
  *text = 0;
}

void GX_list_layer(FILE* file, const GX_LAYERINFO* layers, int32_t count, int32_t check,
                   const char* indent) {
  print_records(file, indent, layers, count,
                [&](const Printer& p, const GX_LAYERINFO& r) { layer(p, r, check != 0); });
}
void GX_list_layer_locks(FILE* file, const GX_LAYER_LOCKS* locks, int32_t count, int32_t check,
                         const char* indent) {
  print_records(file, indent, locks, count,
                [&](const Printer& p, const GX_LAYER_LOCKS& r) { layer_lock(p, r, check != 0); });
}
void GX_list_layer_stats(FILE* file, const GX_LAYER_STATS* stats, int32_t check,
                         const char* indent) {
  print_record(file, indent, stats,
               [&](const Printer& p, const GX_LAYER_STATS& r) { layer_stats(p, r, check != 0); });
}
KOB_DEFINE_ARRAY_PRINTER(GX_list_branch, GX_BRANCHINFO, branch, false)
KOB_DEFINE_ARRAY_PRINTER(GX_list_state_list, GX_STATEINFO, state, false)
KOB_DEFINE_ARRAY_PRINTER(GX_list_version, GX_VERSIONINFO, version, false)
KOB_DEFINE_RECORD_PRINTER(GX_list_branch_session, GX_BRANCHSESSION, branch_session)
KOB_DEFINE_RECORD_PRINTER(GX_list_mbtable, GX_MULTIBRANCHTABLE, multibranch_table)
KOB_DEFINE_RECORD_PRINTER(GX_list_statecompressinfo, GX_STATECOMPRESSINFO, state_compression)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_object_lock, GX_OBJECTLOCKINFO, object_lock)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_table_locks, GX_TABLE_LOCK, table_lock)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_version_locks, GX_VERSION_LOCK, version_lock)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_logfile, GX_LOGINFO, logfile)
KOB_DEFINE_ARRAY_PRINTER(GX_list_locator, GX_LOCATORINFO, locator, true)
KOB_DEFINE_ARRAY_PRINTER(GX_list_metadata, GX_METADATAINFO, metadata, true)
