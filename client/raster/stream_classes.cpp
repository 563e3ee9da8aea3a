/*
 * Carries out the methods of the objects by calling the flat functions on the handles they own,
 * and throws the status when a call fails. Names given one by one pass through a NameList, which
 * turns them into the array of pointers that those functions take. A stream makes its query
 * description, constraint, attributes and tile when they are first asked for and keeps them until
 * it is destroyed. Queries that need a description or a constraint fail with GXE_OUT_OF_SEQUENCE
 * if it was not asked for before. The end of the data is no failure: fetch() gives false and the
 * tile getters give null.
 */
#include "client/raster/stream_classes.h"

#include <utility>

#include "client/raster/attributes.h"
#include "client/raster/tile_query.h"
#include "kob/connection.h"

using kob::raster::throw_status;

// Texts keep their place while the list grows, since it has its room before.
void kob::raster::NameList::assign(int32_t count, const WChar* first, va_list others) {
  names_.clear();
  texts_.clear();
  // The flat function still gets the count itself and decides what to make of 0 or less.
  if (count < 1) return;
  texts_.reserve(count);
  for (int32_t i = 0; i < count; ++i) {
    // With a count of 3, entry 0 is `first`, and va_arg runs for entries 1 and 2. A count above
    // the number of names passed would read arguments that are not there.
    const WChar* name = i ? va_arg(others, const WChar*) : first;
    // A null name stays null in the list, since a string cannot be made from it.
    names_.push_back(name ? texts_.emplace_back(name).c_str() : nullptr);
  }
}

// --- Descriptions of queries --------------------------------------------------------------------

void clntQueryInfo::setColumns(int32_t count, const WChar* first, ...) {
  kob::raster::NameList list;
  va_list others;
  va_start(others, first);
  list.assign(count, first, others);
  va_end(others);
  // The pointers lead into the local list and end with this method.
  throw_status(GX_queryinfo_set_columnsW(query_info, count, list.names()));
}

void clntQueryInfo::setTables(int32_t count, const WChar* first, ...) {
  kob::raster::NameList list;
  va_list others;
  va_start(others, first);
  list.assign(count, first, others);
  va_end(others);
  throw_status(GX_queryinfo_set_tablesW(query_info, count, list.names(), nullptr));
}

void clntQueryInfo::setWhere(const WChar* text) {
  throw_status(GX_queryinfo_set_where_clauseW(query_info, text));
}
void clntQueryInfo::setOrderBy(const WChar* text) {
  throw_status(GX_queryinfo_set_by_clauseW(query_info, text));
}

namespace {

// What a bound value without an indicator is. Streams only read them.
uint16_t* presence_of(const void* value) {
  // Static because a binding keeps the address until the stream executes, when a local would be
  // gone.
  static uint16_t present = GX_VALUE_PRESENT, missing = GX_VALUE_NULL;
  return value ? &present : &missing;
}

}  // namespace

// Whether the value is missing is settled here by the pointer. The number behind it is read later,
// so it must stay in place until then.
void clntQueryInfo::setBind(int16_t index, int32_t* value) {
  throw_status(GX_queryinfo_set_dynamic_bindW(query_info, index, GX_INT32_TYPE, sizeof *value,
                                              value, presence_of(value)));
}

// --- Streams ------------------------------------------------------------------------------------

clntStream::~clntStream() {
  // The body runs before the members are destroyed, so the description, constraint, tile and
  // column names outlive the stream that was given them.
  GX_stream_free(stream);
  GX_rasterattr_free(raster_attr);
}

bool clntStream::fetch() {
  const int32_t status = GX_stream_fetch(stream);
  // The end of the rows must not throw, so this one status skips the check and becomes false.
  if (status != GXE_STREAM_FINISHED) check(status);
  return status == GXE_SUCCESS;
}

int32_t clntStream::getInteger(int16_t column) {
  int32_t value = 0;
  check(GX_stream_get_integer(stream, column, &value));
  return value;
}
double clntStream::getDouble(int16_t column) {
  double value = 0;
  check(GX_stream_get_double(stream, column, &value));
  return value;
}
char* clntStream::getString(char* text, int16_t column) {
  check(GX_stream_get_string(stream, column, text));
  return text;
}
WChar* clntStream::getNString(WChar* text, int16_t column) {
  check(GX_stream_get_nstring(stream, column, text));
  return text;
}

void clntStream::bind(int16_t column, void* value, uint16_t* indicator) {
  // A null value counts as missing even if the caller's indicator says otherwise.
  check(GX_stream_bind_input_column(stream, column, value,
                                    value && indicator ? indicator : presence_of(value)));
}
void clntStream::bindWhere(int16_t index, int32_t type, int32_t length, void* value) {
  check(GX_stream_set_dynamic_bindW(stream, index, type, length, value, presence_of(value)));
}

clntQueryInfo* clntStream::getQueryInfo() {
  if (!query_info) query_info = std::make_unique<clntQueryInfo>();
  return query_info.get();
}
void clntStream::query() {
  check(query_info ? GX_stream_query_with_info(stream, query_info->getHandle())
                   : GXE_OUT_OF_SEQUENCE);
}
void clntStream::setState(int64_t state) {
  constexpr int64_t kNoDifferences = -1;
  // For -1 no call is made and the stream keeps its state.
  if (state != -1) check(GX_stream_set_state64(stream, state, kNoDifferences, 0));
}

void clntStream::update(const WChar* table, const WChar* where, int32_t count, const WChar* first,
                        ...) {
  va_list others;
  va_start(others, first);
  // Kept in a member, so these names last beyond the call, until the next update() replaces them.
  update_columns.assign(count, first, others);
  va_end(others);
  // Must come before the cast: 32768 would turn into -32768. It also comes after va_end, since it
  // may throw.
  if (count > INT16_MAX) check(GXE_INVALID_PARAMETER);
  check(GX_stream_update_tableW(stream, table, static_cast<int16_t>(count), update_columns.names(),
                                where));
}

int32_t clntStream::getReleaseMajor() {
  GX_RELEASE release{};
  check(GX_connection_get_releaseW(connection, &release));
  return release.major;
}

// --- Rasters of a stream ------------------------------------------------------------------------

GX_RASTERATTR* clntStream::getRasterAttr() {
  if (!raster_attr) clntRasterAttr::handleCreate(&raster_attr);
  return raster_attr;
}
clntRasterConstraint* clntStream::getRasterConstraint() {
  if (!raster_constraint) raster_constraint = std::make_unique<clntRasterConstraint>();
  return raster_constraint.get();
}
void clntStream::queryRasterTile() {
  check(raster_constraint ? GX_stream_query_raster_tile(stream, raster_constraint->getHandle())
                          : GXE_OUT_OF_SEQUENCE);
}

clntRasterTile* clntStream::nextTile(int32_t (*next)(GX_STREAM*, GX_RASTILEINFO*)) {
  // One tile serves both getters. Each call writes over the last result, so callers must copy what
  // they want to keep.
  if (!raster_tile) raster_tile = std::make_unique<clntRasterTile>();
  const int32_t status = next(stream, raster_tile->getHandle());
  if (status == GXE_STREAM_FINISHED) return nullptr;
  check(status);
  return raster_tile.get();
}
clntRasterTile* clntStream::getRasterTile() {
  return nextTile(GX_stream_get_raster_tile);
}
clntRasterTile* clntStream::getRasterTileRaw() {
  return nextTile(GXS_stream_get_raster_tile);
}

// --- Registrations ------------------------------------------------------------------------------

int32_t clntRegistration::lookUp(const WChar* table) {
  // The member is null before the new record is made. If creating it throws, the destructor does
  // not free the old one again.
  GX_reginfo_free(std::exchange(registration, nullptr));
  throw_status(GX_reginfo_create(&registration));
  // Returned, not thrown, so that get() can answer false where getByName() throws.
  return GX_registration_get_infoW(connection, table, registration);
}
const WChar* clntRegistration::getKeyword() {
  // Any failure gives null. The text lies in the object and is overwritten by the next call.
  return GX_reginfo_get_creation_keywordW(registration, keyword) ? nullptr : keyword;
}
