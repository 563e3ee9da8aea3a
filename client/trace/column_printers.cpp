// Printers of columns, indexes, registrations and their like.
#include <algorithm>
#include <vector>

#include "base/protocol/column_record.h"
#include "base/protocol/layer_record.h"
#include "base/protocol/registration_record.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/traced.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

constexpr size_t kShortName = 32, kLongName = 50;

const char* yes(int32_t value) {
  return value ? "Yes " : "No ";
}
const char* io_mode(uint64_t flags, uint64_t load_only) {
  return flags & load_only ? "LOAD-ONLY" : "NORMAL";
}

bool any_longer(std::span<const GX_COLUMN_DEF> columns, size_t limit) {
  return std::any_of(columns.begin(), columns.end(), [&](const GX_COLUMN_DEF& column) {
    return view(column.column_name).size() > limit;
  });
}

void column_row(const Printer& p, const GX_COLUMN_DEF& r, const char* name, int width) {
  print(p.file(), "%s%-*s %-11s%6d%4d  %8s  %s %s\n", p.indent(), width, name,
        GXS_get_col_type_str(r.kob_type), r.size, r.decimal_digits,
        r.nulls_allowed ? "NULL" : "NOT NULL", GXS_get_rowid_type_str(r.row_id_type),
        GXS_get_date_kind_str(r.kob_type, r.size));
}

void input_row(const Printer& p, const GX_INPUT_DESC& r) {
  std::string type = GXS_get_col_type_str(r.kob_type);
  if (type.empty()) type = "UNKNOWN";
  if (r.kob_type == GX_DATE_TYPE && (r.flags & GX_DATE_ONLY_PARAMETER)) {
    type += " - date only";
  } else if (r.kob_type == GX_DATE_TYPE && (r.flags & GX_TIME_ONLY_PARAMETER)) {
    type += " - time only";
  }
  print(p.file(), "%s %-11s%6d  \n", p.indent(), type.c_str(), r.size);
}

void stat_row(const Printer& p, const GX_STAT_DESC& r) {
  print(p.file(), "%s%-32s %-17s\n", p.indent(), utf8(view(r.column_name)).c_str(),
        statistic_text(r.stat_type));
}

// A table: its head, a rule, the rows and the rule again.
template <class Record, class Row>
void table(FILE* file, const char* indent, const Record* records, int64_t count, const char* head,
           const char* rule, Row&& row) {
  if (items(records, count).empty()) return;
  const std::string line = std::string(rule) + '\n';
  print_record(file, indent, records, [&](const Printer& p, const Record&) {
    p(head);
    put(file, "\n");
    p(line.c_str());
  });
  print_records(file, indent, records, count, row);
  print_record(file, indent, records, [&](const Printer& p, const Record&) { p(line.c_str()); });
}

void index_def(const Printer& p, const GX_INDEX_DEF& r) {
  p("INDEX :", quoted(r.index_name));
  p(p.indent(), "Columns : ", "");
  p.quoted_list(r.column_names, r.num_columns, ",");
  put(p.file(), "\n");
  p(p.indent(), "Unique: ", "");
  put(p.file(), r.unique ? "TRUE\n" : "FALSE\n");
  p(p.indent(), "Ascending: ", "");
  std::vector<const char*> ascending;
  for (int32_t value : items(r.ascending, r.num_columns))
    ascending.push_back(value ? "TRUE" : "FALSE");
  p.list(ascending, ",");
  put(p.file(), "\n");
}

void column_metadata(const Printer& p, const GX_COLUMN_METADATA& r) {
  using enum column_modifier::Modifier;
  constexpr int32_t kIdentity = -997;  // what the DBMS itself counts
  constexpr int32_t kOracle = 3, kDb2 = 5;
  const bool is_date = r.kob_type == GX_DATE_TYPE || r.kob_type == GX_TIMESTAMP_TZ;
  p("ColumnName:        ", quoted(r.column_name));
  p("KobType:           ", GXS_get_col_type_str(r.kob_type),
    is_date && (r.shape_types & kTimeOnly)   ? " (TimeOnly)\n"
    : is_date && (r.shape_types & kDateOnly) ? " (DateOnly)\n"
                                             : "\n");
  if (r.original_kob_type && r.original_kob_type != r.kob_type)
    p("OriginalKobType:   ", GXS_get_col_type_str(r.original_kob_type));
  if (r.kob_type == GX_SHAPE_TYPE)
    p("NativeSpatType:    ", GXS_get_native_spatial_type_str(r.gx_spatial_type));
  if (r.gx_spatial_type == kOracle || r.gx_spatial_type == kDb2) {
    p("sidx grid1:        ", r.grid_sizes[0]);
    p("sidx grid2:        ", r.grid_sizes[1]);
    p("sidx grid3:        ", r.grid_sizes[2]);
  }
  p("AllowsNulls:       ", yes(r.nulls_allowed));
  p("Unique:            ", yes(r.unique));
  p("ReadOnly:          ", yes(r.is_read_only));
  p("FixedPrec:         ", yes(r.is_fixed_precision));
  p("Precsn:            ", r.precision);
  p("DecimalDigits:     ", r.decimal_digits);
  p("HasDefaultVal:     ", yes(r.default_value != nullptr));
  p("VirtualCol:        ", yes(r.is_virtual_column));
  p("AutoIncrement:     ", yes(r.auto_incrementing));
  if (r.auto_incrementing && r.shape_types == kIdentity) {
    p("Entity Type:       ", "");
    p("I/O Mode:          ", "NORMAL");
  } else if (r.kob_type == GX_SHAPE_TYPE) {
    char letters[16];
    GXS_decode_eflags(r.shape_types, letters);
    p("Entity Type:       ", letters);
    p("I/O Mode:          ", io_mode(r.shape_types, layer_flag::kLoadMode));
  }
}

void fulltext_index(const Printer& p, const GX_FULLTEXTINDEXINFO& r) {
  p("index_name     ", quoted(r.index_name));
  p("Num Columns:   ", r.num_columns);
  p("Columns:       ");
  p.quoted_list(r.column_names, r.num_columns, ", ");
  put(p.file(), "\n");
  if (r.catalog_name[0]) p("catalog_name     ", quoted(r.catalog_name));
  p("single column_index:   ", r.index_type);
}

void registered_column(const Printer& p, const GX_COLUMNINFO& r) {
  p("DataBaseName:     ", quoted(r.database));
  p("Owner:            ", quoted(r.owner));
  p("TableName:        ", quoted(r.table_name));
  p("ColumnName:       ", quoted(r.column_name));
  p("KobType:          ", GXS_get_col_type_str(r.kob_type));
  p("Size:             ", r.size);
  p("DecimalDigits:    ", r.decimal_digits);
  using enum column_flag::Flag;
  if (r.flags & kRowId)
    p("RowIdType:        ", r.flags & kMaintained ? "KOB Maintained " : "User Maintained ");
  p("AllowsNulls:      ", yes((r.flags & kNulls) != 0));
  if (r.flags & kMvl) p("MVLFlags:         ", (r.flags & kMvl) >> column_flag::kMvlShift, " \n");
  p("IO mode:          ", io_mode(r.flags, kLoadMode));
  p("Description:      ", r.description);
}

// What hangs on a registered table.
std::vector<std::string> dependent_objects(const GX_REGINFO& r) {
  using enum registration_flag::Flag;
  constexpr int64_t kHybrid = kMultiversion | kInteriorEdits | kBaseSave;
  const int64_t flags = r.object_flags;
  const bool has_view = r.imv_view_name[0];
  std::vector<std::string> names;
  if (flags & kLayer) names.push_back("Layer");
  if ((flags & kHybrid) == kHybrid) {
    names.push_back("Hybrid Table");
    if (has_view) names.push_back("IMV View");
  } else if (flags & (kMultiversion | kInteriorEdits)) {
    std::string name = flags & kInteriorEdits ? "Interior Editable " : "";
    if (flags & kMultiversion) name += "Multiversion Table";
    names.push_back(name);
    if ((flags & kMultiversion) && has_view) names.push_back("MultiVersion View");
  } else if (flags & kArchiving) {
    names.push_back("Archiving Table");
  } else if (flags & kMultibranch) {
    names.push_back("Multibranch Table");
  }
  if (flags & kRaster) names.push_back("Image");
  if (flags & kView) names.push_back("View");
  if (flags & kLocator) names.push_back("Locator");
  if (flags & kXml) names.push_back("XML");
  if (names.empty()) names.push_back("None");
  return names;
}

void registration(const Printer& p, const GX_REGINFO& r) {
  using enum registration_flag::Flag;
  const int64_t flags = r.object_flags;
  p("DataBaseName:     ", quoted(r.database));
  p("Owner:            ", quoted(r.owner));
  p("TableName:        ", quoted(r.table_name));
  p("Registration ID:  ", r.reg_id);
  p("RowIdColumn:      ", quoted(r.rowid_column));
  if (flags & kRowId) {
    p("RowIdType:        ", flags & kMaintained ? "KOB Maintained " : "User Maintained ", "");
    put(p.file(), flags & kRowId64 ? "64BIT \n" : "32BIT \n");
    p("Row Lock:         ", flags & kRowLocks ? "Enable " : "Not Enable ");
    p("Minimum_ID:       ", r.minimum_id);
  }
  p("LastEditTime:     ", flags & kTrackLastEdit ? "Tracking ON " : "Tracking OFF");
  p("Dependent_Obj:    ");
  p.list(dependent_objects(r), ", ");
  put(p.file(), "\n");
  if ((flags & kMultiversion) && r.imv_view_name[0])
    p("IMVViewName:      ", quoted(r.imv_view_name));
  p("IO mode:          ", io_mode(flags, kLoadMode));
  p("RegistrationDate: ", Time{r.registration_date});
  char privileges[32];
  GXS_decode_privileges(r.privileges, privileges);
  p("Privileges:       ", privileges);
  p("ConfigKeyword:    ", quoted(r.config_keyword));
  p("Description:      ", r.description);
}

void table_rowid(const Printer& p, const GX_TABLE_ROWID& r) {
  p("Object ID:       ", r.object_id);
  p("Registration ID: ", r.registration_id);
}

void xml_tag(const Printer& p, const GX_XMLTAGINFO& r) {
  p("Data Type:      ", r.data_type);
  p("Name:           ", quoted(r.name));
  p("Alias:          ", r.alias);
  p("Description:    ", quoted(r.description));
  p("Is Excluded:    ", r.is_excluded);
}

}  // namespace

const char* GXS_get_date_kind_str(int32_t type, int32_t size) {
  if (type != GX_DATE_TYPE && type != GX_TIMESTAMP_TZ) return "";
  return size == GX_SIZE_DATE_ONLY ? "DateOnly" : size == GX_SIZE_TIME_ONLY ? "TimeOnly" : "";
}

void GX_list_column_defs(FILE* file, int16_t count, const GX_COLUMN_DEF* columns,
                         const char* indent) {
  kob::trace::detail::guarded([&] {
    if (any_longer(items(columns, count), kShortName))
      return GX_list_column_defs_wide(file, count, columns, indent);
    table(file, indent, columns, count,
          "Name                                 Type    Width nDec  NULL?   RowID",
          "-------------------------------- ----------- ----- ---- -------- -----",
          [](const Printer& p, const GX_COLUMN_DEF& r) {
            column_row(p, r, utf8(view(r.column_name)).c_str(), kShortName);
          });
  });
}

void GX_list_column_defs_wide(FILE* file, int16_t count, const GX_COLUMN_DEF* columns,
                              const char* indent) {
  kob::trace::detail::guarded([&] {
    const bool own_lines = any_longer(items(columns, count), kLongName);
    table(
        file, indent, columns, count,
        "Name                                                   Type    Width nDec  NULL?   RowID",
        "-------------------------------------------------- ----------- ----- ---- -------- -----",
        [&](const Printer& p, const GX_COLUMN_DEF& r) {
          if (own_lines) p("", r.column_name, " \n");
          column_row(p, r, own_lines ? " " : utf8(view(r.column_name)).c_str(), kLongName);
        });
  });
}

void GX_list_input_desc(FILE* file, int16_t count, const GX_INPUT_DESC* inputs,
                        const char* indent) {
  table(file, indent, inputs, count, "   Type    Width ", "----------- ----- ", input_row);
}
void GX_list_stat_descs(FILE* file, int16_t count, const GX_STAT_DESC* stats, const char* indent) {
  table(file, indent, stats, count, "Name                              Statistic Type",
        "-------------------------------- -----------------", stat_row);
}
void GX_list_index_defs(FILE* file, int16_t count, const GX_INDEX_DEF* indexes,
                        const char* indent) {
  print_records(file, indent, indexes, count, index_def);
}
void GX_list_column_metadata(FILE* file, const GX_COLUMN_METADATA* columns, int16_t count,
                             const char* indent) {
  print_records(file, indent, columns, count, column_metadata, true);
}
void GX_list_registered_column(FILE* file, const GX_COLUMNINFO* columns, int32_t count,
                               const char* indent) {
  print_records(file, indent, columns, count, registered_column, true);
}
void GX_list_registration(FILE* file, const GX_REGINFO* tables, int32_t count, const char* indent) {
  print_records(file, indent, tables, count, registration, true);
}
void GX_list_tablerowid(FILE* file, const GX_TABLE_ROWID* rows, int64_t count, const char* indent) {
  print_records(file, indent, rows, count, table_rowid);
}
void GX_list_xml_tags(FILE* file, const GX_XMLTAGINFO* tags, int32_t count, const char* indent) {
  print_records(file, indent, tags, count, xml_tag);
}
void GX_list_fulltextindexinfo(FILE* file, const GX_FULLTEXTINDEXINFO* index, const char* indent) {
  print_record(file, indent, index, fulltext_index);
}

void GX_list_column_def(FILE* file, const GX_COLUMN_DEF* column, const char* indent) {
  print_record(file, indent, column, [](const Printer& p, const GX_COLUMN_DEF& r) {
    column_row(p, r, utf8(view(r.column_name)).c_str(), kShortName);
  });
}
void GX_list_input_desc_entry(FILE* file, const GX_INPUT_DESC* input, const char* indent) {
  print_record(file, indent, input, input_row);
}
void GX_list_stat_desc(FILE* file, const GX_STAT_DESC* stat, const char* indent) {
  print_record(file, indent, stat, stat_row);
}
