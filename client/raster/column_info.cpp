/*
 * Keeps the records of raster columns in the client's memory, without asking a server. The
 * functions of the unnamed namespace do the work and return a status; the flat functions wrap them
 * in a trace, and the static methods of clntRasterColumn call the same ones and throw the status
 * instead. A record owns its coordinate system, so every change of that pointer goes through
 * take_coordref or, in duplicate, follows a call of it. Two small types share column_mask, and
 * their setters leave each other's bits alone.
 */
#include "client/raster/column_info.h"

#include "base/system/narrow_output.h"
#include "client/raster/record_checks.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

namespace {

using Column = GX_RASCOLINFO;

// The storage type lies in bits 16 to 18 of column_mask, and bit 20 says that one was set. The mvl
// type lies in bits 8 to 14.
constexpr int32_t kStorageTypes = 7, kStorageShift = 16, kStorageIsSet = 16;
constexpr int32_t kMvlTypes = 0x7F, kMvlShift = 8, kHighestMvlType = 4;

// Sets the tag and the one default that isn't zero, as 0 is no valid minimum id. The other fields
// stay as they are, so the memory has to be zeroed before.
void initialize(Column* column) {
  record::set_tag(column);
  column->minimum_id = 1;
}
int32_t create(Column** column) {
  const int32_t status = record::create(column);
  if (!status) initialize(*column);
  return status;
}
// Puts the new system in first and hands the old one to a temporary owner, which ends with this
// statement and the old system with it. A null clears the field.
void take_coordref(Column* column, OwnCoordref coordref) {
  OwnCoordref(std::exchange(column->coordref, coordref.release()));
}
void free_column(Column* column) {
  // The system goes first, because its pointer can't be read once the record is released.
  if (column) take_coordref(column, nullptr);
  record::release(column);
}

// Makes the target a copy with a coordinate system of its own. The system is copied before the
// target is touched, so a failure there leaves the target as it was.
int32_t duplicate(const Column* source, Column* target) {
  if (int32_t status = check(source)) return status;
  if (int32_t status = check(target)) return status;
  if (source == target) return GXE_SUCCESS;
  OwnCoordref coordref;
  if (source->coordref)
    if (int32_t status = copy_coordref(source->coordref, coordref)) return status;
  // The assignment below overwrites the pointer, so the target's old system has to be freed while
  // it can still be reached.
  take_coordref(target, nullptr);
  *target = *source;
  // The assignment has brought the source's pointer, which two records would then free. The copy
  // replaces it, or null when the source has no system.
  target->coordref = coordref.release();
  return GXE_SUCCESS;
}

int32_t get_date(const Column* column, GX_TM* date) {
  const int32_t status = check(column, date);
  return status ? status : put_date(column->creation_date, date);
}

// Builds the table's name from database, owner and table. With database "db1", owner "sam" and
// table "tab" it is "db1:sam.tab" if the mark is a blank, and "db1.sam.tab" otherwise. An empty
// database is left out with its mark, and so is an owner that is empty or begins with a blank.
int32_t get_names(const Column* column, WChar* table, WChar* name) {
  if (int32_t status = check(column, table, name)) return status;
  // The last unit of the database field is no part of the name but the mark that chooses the
  // separator, so the name is cut before it.
  constexpr size_t kMark = std::size(Column{}.database) - 1;
  const TextView database = view(column->database).substr(0, kMark), owner = view(column->owner);
  Text qualified;
  if (!database.empty())
    qualified.append(database) += column->database[kMark] == u' ' ? u':' : u'.';
  if (!owner.empty() && owner[0] != u' ') qualified.append(owner) += u'.';
  qualified.append(view(column->table_name));
  put({table, 420}, qualified);
  return put({name, 129}, view(column->column_name));
}
// Both names are checked before either is stored, so a refused call changes nothing. Each must
// leave a unit for the terminator. Database and owner stay as they are.
int32_t set_names(Column* column, const WChar* table, const WChar* name) {
  if (int32_t status = check(column, table, name)) return status;
  const TextView t = view(table), n = view(name);
  if (t.empty() || t.size() >= std::size(column->table_name)) return GXE_INVALID_PARAMETER;
  if (n.empty() || n.size() >= std::size(column->column_name)) return GXE_INVALID_PARAMETER;
  put(column->table_name, t);
  return put(column->column_name, n);
}

// Refuses 0 and keeps the id that the record had, so a record that began with 1 can't get to 0
// this way.
int32_t set_minimum_id(Column* column, uint32_t id) {
  if (int32_t status = check(column)) return status;
  return id == 0 ? GXE_INVALID_PARAMETER : record::set(column, &Column::minimum_id, id);
}

// The mask drops the bit that says the type was set: 0x13 in the upper half gives 3. A record
// whose type was never set gives 0, as one set to 0 does.
int32_t get_storage(const Column* column, int32_t* type) {
  if (int32_t status = check(column, type)) return status;
  *type = column->column_mask >> kStorageShift & kStorageTypes;
  return GXE_SUCCESS;
}
int32_t set_storage(Column* column, int32_t type) {
  if (int32_t status = check(column)) return status;
  // More bits would reach those that only the server sets.
  if (type < 0 || type > kStorageTypes) return GXE_INVALID_PARAMETER;
  // Clears the old type before the new one goes in, or their bits would mix. From type 5 to 2,
  // 0x150000 is cleared to 0x100000 and becomes 0x120000; the bits of the mvl type stay.
  column->column_mask = (column->column_mask & ~(kStorageTypes << kStorageShift)) |
                        (type | kStorageIsSet) << kStorageShift;
  return GXE_SUCCESS;
}

// A record that isn't live has type 0 here and no error, on which the getter,
// GX_rascolinfo_has_mvltype and getMVLtype rely.
int32_t mvl_type(const Column* column) {
  return record::is_live(column) ? column->column_mask >> kMvlShift & kMvlTypes : 0;
}
// Succeeds in every case, unlike the other getters: a null output is skipped, and a record that
// isn't live gives 0.
int32_t get_mvl_type(const Column* column, uint8_t* type) {
  if (type) *type = static_cast<uint8_t>(mvl_type(column));
  return GXE_SUCCESS;
}
int32_t set_mvl_type(Column* column, uint8_t type) {
  if (int32_t status = check(column)) return status;
  // The field has room for 127, but only 0 to 4 are taken. Type 4 is stored as 0x400.
  if (type > kHighestMvlType) return GXE_INVALID_PARAMETER;
  column->column_mask = (column->column_mask & ~(kMvlTypes << kMvlShift)) | type << kMvlShift;
  return GXE_SUCCESS;
}

// Copies into a reference that the caller has made and keeps. That the column has no system is
// told before the output is looked at, so GXE_NO_COORDREF comes even with an unusable output.
int32_t get_coordref(const Column* column, GX_COORDREF* coordref) {
  if (int32_t status = check(column)) return status;
  if (!column->coordref) return GXE_NO_COORDREF;
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  return GXS_map_shape_error_to_client(TqCoordRefDuplicate(column->coordref, coordref));
}
// Null removes the system. Otherwise the copy is complete before the old system goes, so a failure
// keeps the old one, and the column's own system may be passed in.
int32_t set_coordref(Column* column, const GX_COORDREF* coordref) {
  if (int32_t status = check(column)) return status;
  OwnCoordref copy;
  if (coordref) {
    if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    if (int32_t status = copy_coordref(coordref, copy)) return status;
  }
  take_coordref(column, std::move(copy));
  return GXE_SUCCESS;
}

}  // namespace

int32_t GXS_initialize_rascolinfo(GX_RASCOLINFO* rastercolumn) {
  // Only null can be refused: the memory isn't a live record yet, so the usual check would fail.
  if (!rastercolumn) return GXE_NULL_POINTER;
  initialize(rastercolumn);
  return GXE_SUCCESS;
}
int32_t GXS_rastercolumn_info_ok(const GX_RASCOLINFO* rastercolumn) {
  return record::check(rastercolumn);
}
int32_t GXS_rascolinfo_duplicate(const GX_RASCOLINFO* source, GX_RASCOLINFO* target) {
  return duplicate(source, target);
}

int32_t GX_rascolinfo_create(GX_RASCOLINFO** rastercolumn) {
  return TRACED(create(rastercolumn), ADR(rastercolumn), NEW(rastercolumn));
}
void GX_rascolinfo_free(GX_RASCOLINFO* rastercolumn) {
  return TRACED(free_column(rastercolumn), ADR(rastercolumn));
}

// The result is an expression that is pasted into the function, so it has to use the names
// rastercolumn and that of the output or input given beside it.
#define GET(name, Type, output, result)                                                   \
  int32_t GX_rascolinfo_get_##name(const GX_RASCOLINFO* rastercolumn, Type* output) {     \
    return TRACED_AS("GX_rascolinfo_get_" #name, result, ADR(rastercolumn), OUT(output)); \
  }
#define SET(name, Type, input, result)                                                  \
  int32_t GX_rascolinfo_set_##name(GX_RASCOLINFO* rastercolumn, Type input) {           \
    return TRACED_AS("GX_rascolinfo_set_" #name, result, ADR(rastercolumn), IN(input)); \
  }
GET(id, int32_t, rastercolumn_id, record::get(rastercolumn, &Column::column_id, rastercolumn_id))
GET(access, int32_t, privileges, record::get(rastercolumn, &Column::privileges, privileges))
GET(creation_date, GX_TM, date, get_date(rastercolumn, date))
GET(minimum_id, uint32_t, minimum_id, record::get(rastercolumn, &Column::minimum_id, minimum_id))
SET(minimum_id, uint32_t, minimum_id, set_minimum_id(rastercolumn, minimum_id))
GET(storage_type, int32_t, type, get_storage(rastercolumn, type))
SET(storage_type, int32_t, type, set_storage(rastercolumn, type))
GET(coordref, GX_COORDREF, coordref, get_coordref(rastercolumn, coordref))
SET(coordref, const GX_COORDREF*, coordref, set_coordref(rastercolumn, coordref))

int32_t GX_rascolinfo_get_mvltype(const GX_RASCOLINFO* rastercolumn, uint8_t* mvltype) {
  return TRACED(get_mvl_type(rastercolumn, mvltype), ADR(rastercolumn), OPAQUE("UCHAR", mvltype));
}
int32_t GX_rascolinfo_set_mvltype(GX_RASCOLINFO* rastercolumn, uint8_t mvltype) {
  // The trace gets a 32-bit number in place of the byte, under the parameter's own name.
  const int32_t type = mvltype;
  return TRACED(set_mvl_type(rastercolumn, mvltype), ADR(rastercolumn), IN(type).as("mvltype"));
}
int32_t GX_rascolinfo_has_mvltype(const GX_RASCOLINFO* rastercolumn) {
  return TRACED(int32_t{mvl_type(rastercolumn) != 0}, ADR(rastercolumn));
}

// Texts: the wide functions, and those without W over them.
#define TEXT(name, text, field, size)                                                              \
  int32_t GX_rascolinfo_get_##name##W(const GX_RASCOLINFO* rastercolumn, WChar* text) {            \
    return TRACED_AS("GX_rascolinfo_get_" #name, record::get(rastercolumn, &Column::field, text),  \
                     ADR(rastercolumn), OUT(text));                                                \
  }                                                                                                \
  int32_t GX_rascolinfo_get_##name(const GX_RASCOLINFO* rastercolumn, char* text) {                \
    return call_narrow<size>(                                                                      \
        text, [&](WChar* wide) { return GX_rascolinfo_get_##name##W(rastercolumn, wide); });       \
  }                                                                                                \
  int32_t GX_rascolinfo_set_##name##W(GX_RASCOLINFO* rastercolumn, const WChar* text) {            \
    return TRACED_AS("GX_rascolinfo_set_" #name, record::set(rastercolumn, &Column::field, text),  \
                     ADR(rastercolumn), IN(text));                                                 \
  }                                                                                                \
  int32_t GX_rascolinfo_set_##name(GX_RASCOLINFO* rastercolumn, const char* text) {                \
    return call_widened<size>(                                                                     \
        text, [&](const WChar* wide) { return GX_rascolinfo_set_##name##W(rastercolumn, wide); }); \
  }
// The size goes only to the narrow functions; the wide ones work on the field itself.
TEXT(description, description, description, 65)
TEXT(creation_keyword, config_keyword, config_keyword, 32)

int32_t GX_rascolinfo_get_raster_columnW(const GX_RASCOLINFO* rastercolumn, WChar* table,
                                         WChar* raster_column) {
  return TRACED(get_names(rastercolumn, table, raster_column), ADR(rastercolumn), OUT(table),
                OUT(raster_column));
}
int32_t GX_rascolinfo_get_raster_column(const GX_RASCOLINFO* rastercolumn, char* table,
                                        char* raster_column) {
  // Checked here because the wide function gets the local buffers and never sees the caller's
  // pointers.
  if (!table || !raster_column) return GXE_NULL_POINTER;
  WChar wide_table[420], wide_column[129];
  if (int32_t status = GX_rascolinfo_get_raster_columnW(rastercolumn, wide_table, wide_column))
    return status;
  // If the table's name can't be put, the column's name isn't tried and its buffer stays
  // untouched.
  const int32_t status = put_narrow({table, 420}, view(wide_table));
  return status ? status : put_narrow({raster_column, 128}, view(wide_column));
}
int32_t GX_rascolinfo_set_raster_columnW(GX_RASCOLINFO* rastercolumn, const WChar* table,
                                         const WChar* raster_column) {
  return TRACED(set_names(rastercolumn, table, raster_column), ADR(rastercolumn), IN(table),
                IN(raster_column));
}
int32_t GX_rascolinfo_set_raster_column(GX_RASCOLINFO* rastercolumn, const char* table,
                                        const char* raster_column) {
  return call_with_names(table, 160, raster_column, [&](auto t, auto c) {
    return GX_rascolinfo_set_raster_columnW(rastercolumn, t, c);
  });
}

// --- The class ----------------------------------------------------------------------------------

void clntRasterColumn::handleCreate(Column** column) {
  // The static methods go past the flat functions, so their calls don't show up in the trace.
  throw_status(create(column));
}
void clntRasterColumn::handleFree(Column* column) {
  free_column(column);
}
void clntRasterColumn::setColumn(Column* column, const WChar* table, const WChar* name) {
  throw_status(set_names(column, table, name));
}
void clntRasterColumn::setCoordref(Column* column, const GX_COORDREF* coordref) {
  throw_status(set_coordref(column, coordref));
}
void clntRasterColumn::setDescription(Column* column, const WChar* description) {
  throw_status(record::set(column, &Column::description, description));
}
void clntRasterColumn::setKeyword(Column* column, const WChar* keyword) {
  throw_status(record::set(column, &Column::config_keyword, keyword));
}
void clntRasterColumn::setMVLtype(Column* column, uint8_t type) {
  throw_status(set_mvl_type(column, type));
}
void clntRasterColumn::setStorageType(Column* column, int32_t type) {
  throw_status(set_storage(column, type));
}
int32_t clntRasterColumn::getMVLtype(const Column* column) {
  return mvl_type(column);
}
