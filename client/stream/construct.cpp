// What callers allocate for a query, and arrays that they give back.
#include "client/stream/construct.h"

#include <utility>

#include "base/system/arrays.h"
#include "base/system/wide_string.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// The room for each table name. widen_into() relies on the arrays having been allocated with this
// same size.
constexpr int32_t kTableSize = 453;

// The two overloads let allocate() choose by the type of the names.
int32_t allocate_tables(int32_t count, WChar*** tables) {
  return GXS_allocate_wstring_array(tables, count, kTableSize);
}
int32_t allocate_tables(int32_t count, char*** tables) {
  return GXS_allocate_string_array(tables, count, kTableSize);
}

// Gives a zeroed construct, so where starts as null. With fewer than one table it succeeds and
// tables stays null.
template <class Construct>
int32_t allocate(int32_t num_tables, Construct** construct) {
  if (!construct) return GXE_NULL_POINTER;
  *construct = static_cast<Construct*>(std::calloc(1, sizeof(Construct)));
  if (!*construct) return GXE_OUT_OF_MEMORY;
  (*construct)->num_tables = num_tables;
  if (num_tables < 1 || !allocate_tables(num_tables, &(*construct)->tables)) return GXE_SUCCESS;
  // The caller gets null, not a construct without its names.
  std::free(std::exchange(*construct, nullptr));
  return GXE_OUT_OF_MEMORY;
}

// The names aren't freed one by one, so they must lie in one allocation with their pointers. where
// is left alone, as it may belong to the caller.
template <class Construct>
void release(Construct* construct) {
  if (construct) std::free(construct->tables);
  std::free(construct);
}

// Needs a target with room for as many names as the source has. A missing name, an empty one and
// one that is too long are errors, but a missing where is not. After an error the target is partly
// filled, and the caller must free it.
int32_t widen_into(const GX_SQL_CONSTRUCT_A& from, GX_SQL_CONSTRUCT* to) {
  for (int32_t i = 0; i < from.num_tables; ++i) {
    if (!from.tables || !from.tables[i]) return GXE_NULL_POINTER;
    if (!*from.tables[i]) return GXE_INVALID_PARAMETER;
    const auto name = widen(from.tables[i]);
    if (!name) return GXE_CODEPAGE_CONVERSION;
    if (int32_t status = put({to->tables[i], kTableSize}, *name, GXE_INVALID_PARAMETER))
      return status;
  }
  if (!from.where) return GXE_SUCCESS;
  const auto where = widen(from.where);
  if (!where) return GXE_CODEPAGE_CONVERSION;
  to->where = GXS_wstrdup(where->c_str());
  return to->where ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

// Here each text is an allocation of its own, unlike the names in a construct. A null array is
// allowed.
void release_array(int32_t count, void** texts) {
  for (int32_t i = 0; texts && i < count; ++i) std::free(texts[i]);
  std::free(texts);
}

// Clears the caller's pointer, so a second call frees only null.
void release_sql(WChar** text) {
  if (text) std::free(std::exchange(*text, nullptr));
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_sql_construct_allocW(int32_t num_tables, GX_SQL_CONSTRUCT** constructor) {
  return TRACED(allocate(num_tables, constructor), IN(num_tables), NEW(constructor));
}
int32_t GX_sql_construct_alloc(int32_t num_tables, GX_SQL_CONSTRUCT_A** constructor) {
  return TRACED(allocate(num_tables, constructor), IN(num_tables), NEW(constructor));
}
void GX_sql_construct_freeW(GX_SQL_CONSTRUCT* constructor) {
  TRACED(release(constructor), ADR(constructor));
}
void GX_sql_construct_free(GX_SQL_CONSTRUCT_A* constructor) {
  TRACED(release(constructor), ADR(constructor));
}

void GX_free_string_arrayW(int32_t array_size, WChar** str_array) {
  TRACED_AS("GX_free_string_arrayW", release_array(array_size, reinterpret_cast<void**>(str_array)),
            IN(array_size), OPAQUE("CHAR", str_array));
}
// Freeing doesn't depend on the type of the characters, so the wide function does the work, and
// the trace shows its name.
void GX_free_string_array(int32_t array_size, char** str_array) {
  GX_free_string_arrayW(array_size, reinterpret_cast<WChar**>(str_array));
}
void GX_free_simple_array(void* obj) {
  TRACED(std::free(obj), OPAQUE("void", obj));
}
void GX_spatial_analysis_free_sql(WChar** sql_stmt) {
  TRACED(release_sql(sql_stmt), OPAQUE("CHAR", sql_stmt));
}

int32_t GXS_sql_construct_alloc_wide(int32_t count, GX_SQL_CONSTRUCT** construct) {
  return allocate(count, construct);
}
int32_t GXS_sql_construct_narrow_to_wide(GXS_cpgcnv*, const GX_SQL_CONSTRUCT_A* construct,
                                         GX_SQL_CONSTRUCT** wide) {
  if (!construct || !wide) return GXE_NULL_POINTER;
  if (int32_t status = allocate(construct->num_tables, wide)) return status;
  const int32_t status = trace::detail::guarded([&] { return widen_into(*construct, *wide); });
  // Goes through the function that also frees where, and leaves the caller with null after any
  // error in the filling.
  if (status) GXS_sql_construct_free_wide(std::exchange(*wide, nullptr));
  return status;
}
void GXS_sql_construct_free_wide(GX_SQL_CONSTRUCT* construct) {
  // where must go first: it can't be reached once the construct is freed.
  if (construct) std::free(construct->where);
  release(construct);
}
