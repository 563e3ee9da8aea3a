// The FROM part of a query: tables and how they are joined.
#include "base/protocol/release_query.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "client/stream/query_info.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

int32_t copy_table(const GX_QUERYTABLE* table, GX_QUERYTABLE** copy) {
  *copy = nullptr;
  if (!table) return GXE_SUCCESS;
  if (int32_t status = record::check(table)) return status;
  if (int32_t status = record::create(copy)) return status;
  (*copy)->table_constraint = table->table_constraint;
  put((*copy)->alias, view(table->alias));
  return replace((*copy)->name, table->name);
}

void free_table(GX_QUERYTABLE* table) {
  if (!record::is_live(table)) return;  // may have been freed already
  std::free(table->name);
  record::release(table);
}

int32_t set_name(GX_QUERYTABLE* table, int32_t constraint, const WChar* name) {
  if (int32_t status = record::check(table)) return status;
  if (!name) return GXE_NULL_POINTER;
  if (!*name || constraint < 0 || constraint > 1) return GXE_INVALID_PARAMETER;
  if (constraint == 0)
    if (int32_t status = GXS_verify_table_name_length(name)) return status;
  if (int32_t status = replace(table->name, name)) return status;
  table->table_constraint = constraint;
  return GXE_SUCCESS;
}

// --- Joins ---

void free_from(GX_QUERYFROM* from) {
  if (!record::is_live(from)) return;
  release(*from);
  record::release(from);
}

GX_QUERY_JOIN* last_join(GX_QUERYFROM* from) {
  return from->num_joins > 0 ? &from->joins[from->num_joins - 1] : nullptr;
}

int32_t begin_join(GX_QUERYFROM* from) {
  if (!append(from->joins, from->num_joins, {})) return GXE_OUT_OF_MEMORY;
  ++from->num_joins;
  return GXE_SUCCESS;
}

bool wants_right_table(const GX_QUERY_JOIN* join) {
  return join && join->join_type && !join->right;
}

int32_t add_table(GX_QUERYFROM* from, const GX_QUERYTABLE* table) {
  if (int32_t status = record::check(from)) return status;
  if (int32_t status = record::check(table)) return status;
  const bool is_right = wants_right_table(last_join(from));
  if (!is_right)
    if (int32_t status = begin_join(from)) return status;
  GX_QUERY_JOIN* join = last_join(from);
  return copy_table(table, is_right ? &join->right : &join->left);
}

int32_t add_join_type(GX_QUERYFROM* from, int32_t type, const WChar* hint) {
  if (int32_t status = record::check(from)) return status;
  if (type == 0) return GXE_SUCCESS;
  if (type < 0 || type > GX_JOIN_WITHOUT_CONSTRAINT) return GXE_INVALID_PARAMETER;
  constexpr size_t kLongestHint = 127;
  if (view(hint).size() > kLongestHint) return GXE_INVALID_PARAMETER;
  const GX_QUERY_JOIN* last = last_join(from);
  if (!last || (from->num_joins == 1 && !last->left) || wants_right_table(last))
    return GXE_JOIN_TABLE_MISSING;
  // A join that is complete goes on in the next entry, which has no left table.
  if (last->right)
    if (int32_t status = begin_join(from)) return status;
  GX_QUERY_JOIN* join = last_join(from);
  join->join_type = type;
  return put(join->join_hint, view(hint));
}

int32_t add_constraint(GX_QUERYFROM* from, const WChar* constraint) {
  if (int32_t status = record::check(from)) return status;
  if (!constraint) return GXE_NULL_POINTER;
  if (!*constraint) return GXE_INVALID_PARAMETER;
  GX_QUERY_JOIN* join = last_join(from);
  if (join && join->join_type == GX_JOIN_WITHOUT_CONSTRAINT) return GXE_INVALID_PARAMETER;
  if (!join || !join->right) return GXE_JOIN_TABLE_MISSING;
  return replace(join->constraint_spec, constraint);
}

int32_t set_from(GX_QUERYINFO* query, const GX_QUERYFROM* from) {
  if (int32_t status = record::check(query)) return status;
  if (query->construct && query->construct->num_tables > 0) return GXE_CONFLICTING_VALUE;
  if (from)
    if (int32_t status = record::check(from)) return status;
  return copy_from(from ? *from : GX_QUERYFROM{}, query->from_info);
}

}  // namespace

int32_t copy_from(const GX_QUERYFROM& from, GX_QUERYFROM& to) {
  release(to);
  for (int32_t i = 0; i < from.num_joins; ++i) {
    const GX_QUERY_JOIN& join = from.joins[i];
    if (int32_t status = begin_join(&to)) return status;
    GX_QUERY_JOIN& copy = to.joins[i];
    copy.join_type = join.join_type;
    put(copy.join_hint, view(join.join_hint));
    int32_t status = copy_table(join.left, &copy.left);
    if (!status) status = copy_table(join.right, &copy.right);
    if (!status) status = replace(copy.constraint_spec, join.constraint_spec);
    if (status) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob

using namespace kob;

int32_t GX_querytable_create(GX_QUERYTABLE** table) {
  return TRACED(record::create(table), NEW(table));
}
void GX_querytable_free(GX_QUERYTABLE* table) {
  TRACED(free_table(table), ADR(table));
}
int32_t GX_querytable_set_nameW(GX_QUERYTABLE* table, int32_t table_constraint, const WChar* name) {
  return TRACED(set_name(table, table_constraint, name), ADR(table), IN(table_constraint),
                IN(name));
}
int32_t GX_querytable_set_name(GX_QUERYTABLE* table, int32_t table_constraint, const char* name) {
  return call_wide(GX_querytable_set_nameW, table, table_constraint, NarrowText{name});
}

int32_t GX_queryfrom_create(GX_QUERYFROM** from) {
  return TRACED(record::create(from), NEW(from));
}
void GX_queryfrom_free(GX_QUERYFROM* from) {
  TRACED(free_from(from), ADR(from));
}
int32_t GX_queryfrom_add_table(GX_QUERYFROM* from, const GX_QUERYTABLE* table) {
  return TRACED(add_table(from, table), ADR(from), IN(table));
}
int32_t GX_queryfrom_add_join_typeW(GX_QUERYFROM* from, int32_t join_type, const WChar* join_hint) {
  return TRACED(add_join_type(from, join_type, join_hint), ADR(from), IN(join_type), IN(join_hint));
}
int32_t GX_queryfrom_add_join_type(GX_QUERYFROM* from, int32_t join_type, const char* join_hint) {
  return call_wide(GX_queryfrom_add_join_typeW, from, join_type, NarrowText{join_hint});
}
int32_t GX_queryfrom_add_attribute_join_constraintW(GX_QUERYFROM* from,
                                                    const WChar* constraint_spec) {
  return TRACED(add_constraint(from, constraint_spec), ADR(from), IN(constraint_spec));
}
int32_t GX_queryfrom_add_attribute_join_constraint(GX_QUERYFROM* from,
                                                   const char* constraint_spec) {
  return call_wide(GX_queryfrom_add_attribute_join_constraintW, from, NarrowText{constraint_spec});
}

int32_t GX_queryinfo_set_from(GX_QUERYINFO* query_info, const GX_QUERYFROM* from) {
  return TRACED(set_from(query_info, from), ADR(query_info), IN(from));
}
