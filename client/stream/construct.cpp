// What callers allocate for a query, and arrays that they give back.
#include <utility>

#include "client/base/system/arrays.h"
#include "client/trace/traced.h"
#include "kob/query.h"

namespace kob {
namespace {

constexpr int32_t kTableSize = 453;

int32_t allocate_tables(int32_t count, WChar*** tables) {
  return GXS_allocate_wstring_array(tables, count, kTableSize);
}
int32_t allocate_tables(int32_t count, char*** tables) {
  return GXS_allocate_string_array(tables, count, kTableSize);
}

template <class Construct>
int32_t allocate(int32_t num_tables, Construct** construct) {
  if (!construct) return GXE_NULL_POINTER;
  *construct = static_cast<Construct*>(std::calloc(1, sizeof(Construct)));
  if (!*construct) return GXE_OUT_OF_MEMORY;
  (*construct)->num_tables = num_tables;
  if (num_tables < 1 || !allocate_tables(num_tables, &(*construct)->tables)) return GXE_SUCCESS;
  std::free(std::exchange(*construct, nullptr));
  return GXE_OUT_OF_MEMORY;
}

template <class Construct>
void release(Construct* construct) {
  if (construct) std::free(construct->tables);
  std::free(construct);
}

void release_array(int32_t count, void** texts) {
  for (int32_t i = 0; texts && i < count; ++i) std::free(texts[i]);
  std::free(texts);
}

void release_sql(WChar** text) {
  if (text) std::free(std::exchange(*text, nullptr));
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_sql_construct_allocW(int32_t num_tables, GX_SQL_CONSTRUCT** constructor) {
  return TRACED("GX_sql_construct_alloc", allocate(num_tables, constructor), IN(num_tables),
                NEW(constructor));
}
int32_t GX_sql_construct_alloc(int32_t num_tables, GX_SQL_CONSTRUCT_A** constructor) {
  return TRACED("GX_sql_construct_alloc", allocate(num_tables, constructor), IN(num_tables),
                NEW(constructor));
}
void GX_sql_construct_freeW(GX_SQL_CONSTRUCT* constructor) {
  TRACED("GX_sql_construct_free", release(constructor), ADR(constructor));
}
void GX_sql_construct_free(GX_SQL_CONSTRUCT_A* constructor) {
  TRACED("GX_sql_construct_free", release(constructor), ADR(constructor));
}

void GX_free_string_arrayW(int32_t array_size, WChar** str_array) {
  TRACED("GX_free_string_arrayW", release_array(array_size, reinterpret_cast<void**>(str_array)),
         IN(array_size), OPAQUE("CHAR", str_array));
}
void GX_free_string_array(int32_t array_size, char** str_array) {
  GX_free_string_arrayW(array_size, reinterpret_cast<WChar**>(str_array));
}
void GX_free_simple_array(void* obj) {
  TRACED("GX_free_simple_array", std::free(obj), OPAQUE("void", obj));
}
void GX_spatial_analysis_free_sql(WChar** sql_stmt) {
  TRACED("GX_spatial_analysis_free_sql", release_sql(sql_stmt), OPAQUE("CHAR", sql_stmt));
}
