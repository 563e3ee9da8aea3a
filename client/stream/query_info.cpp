#include "client/stream/query_info.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/protocol/release_query.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/record_tags.h"
#include "client/stream/query_parts.h"
#include "client/stream/stream.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Query = GX_QUERYINFO;

constexpr int32_t kColumnSize = 551, kTableSize = 454;  // of the buffers that callers get
constexpr int32_t kColumnPartLimit = 128;

int32_t create(Query** query) {
  if (int32_t status = record::create(query)) return status;
  return GXS_initialize_queryinfo(*query);
}

void free_query(Query* query) {
  if (!record::is_live(query)) return;  // may have been freed already
  release(query->select_info);
  release(query->where_info);
  release(*query);
  record::release(query);
}

// --- Arrays of names ---

// A copy for the caller, in one block.
int32_t give_texts(int32_t count, WChar* const* texts, int32_t size, WChar*** copy) {
  *copy = nullptr;
  if (count < 1 || !texts) return GXE_SUCCESS;
  if (int32_t status = GXS_allocate_wstring_array(copy, count, size)) return status;
  for (int32_t i = 0; i < count; ++i) put({(*copy)[i], static_cast<size_t>(size)}, view(texts[i]));
  return GXE_SUCCESS;
}

int32_t check_column_name(const WChar* name) {
  if (!name) return GXE_NULL_POINTER;
  const size_t length = view(name).size();
  return length < 1 || length > kMaxColumnName ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

int32_t set_columns(Query* query, int32_t count, const WChar* const* columns) {
  if (int32_t status = record::check(query)) return status;
  std::free(std::exchange(query->columns, nullptr));
  query->num_columns = 0;
  if (count < 1) return GXE_SUCCESS;
  if (!columns) return GXE_NULL_POINTER;
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = check_column_name(columns[i])) return status;
  if (int32_t status =
          give_texts(count, const_cast<WChar* const*>(columns), kColumnSize, &query->columns))
    return status;
  query->num_columns = count;
  return GXE_SUCCESS;
}

int32_t get_columns(const Query* query, int32_t* count, WChar*** columns) {
  if (int32_t status = record::check(query)) return status;
  if (!count || !columns) return GXE_NULL_POINTER;
  *count = query->num_columns;
  return give_texts(*count, query->columns, kColumnSize, columns);
}

int32_t table_text(const WChar* table, const WChar* alias, Text* text) {
  if (!table) return GXE_NULL_POINTER;
  *text = table;
  if (text->empty()) return GXE_INVALID_PARAMETER;
  const TextView short_name = view(alias);
  if (!short_name.empty()) text->append(u" ").append(short_name);
  if (text->size() > (short_name.empty() ? kMaxTableName : size_t{451}))
    return GXE_INVALID_PARAMETER;
  return GXS_verify_table_name_length(table);
}

int32_t set_tables(Query* query, int32_t count, const WChar* const* tables,
                   const WChar* const* aliases) {
  if (int32_t status = record::check(query)) return status;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!tables) return GXE_NULL_POINTER;
  // From here on a failure leaves neither tables nor where clause.
  std::unique_ptr<GX_SQL_CONSTRUCT, void (*)(GX_SQL_CONSTRUCT*)> old(
      std::exchange(query->construct, nullptr), [](GX_SQL_CONSTRUCT* construct) {
        std::free(construct->where);
        GX_sql_construct_freeW(construct);
      });
  std::vector<Text> texts(count);
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = table_text(tables[i], aliases ? aliases[i] : nullptr, &texts[i]))
      return status;
  if (int32_t status = GX_sql_construct_allocW(count, &query->construct)) return status;
  for (int32_t i = 0; i < count; ++i)
    texts[i].copy(query->construct->tables[i], texts[i].size());  // a new block is all zero
  if (old) query->construct->where = std::exchange(old->where, nullptr);
  return GXE_SUCCESS;
}

int32_t get_tables(const Query* query, int32_t* count, WChar*** tables) {
  if (int32_t status = record::check(query)) return status;
  if (!count || !tables) return GXE_NULL_POINTER;
  const GX_SQL_CONSTRUCT* construct = query->construct;
  *count = construct ? construct->num_tables : 0;
  return give_texts(*count, construct ? construct->tables : nullptr, kTableSize, tables);
}

int32_t set_narrow_tables(Query* query, int32_t count, const char* const* tables,
                          const char* const* aliases) {
  if (int32_t status = record::check(query)) return status;
  if (query->from_info.num_joins > 0) return GXE_CONFLICTING_VALUE;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!tables) return GXE_NULL_POINTER;
  const WidenedArray names(count, tables), short_names(count, aliases);
  if (int32_t status = names.status() ? names.status() : short_names.status()) return status;
  for (int32_t i = 0; aliases && i < count; ++i)
    if (view(short_names.get()[i]).size() > 160) return GXE_INVALID_PARAMETER;
  return GX_queryinfo_set_tablesW(query, count, names.get(), short_names.get());
}

// --- Texts ---

using TextOf = const WChar* (*)(const Query&);

int32_t get_text(const Query* query, TextOf text_of, WChar* text) {
  if (int32_t status = record::check(query)) return status;
  if (!text) return GXE_NULL_POINTER;
  const TextView stored = view(text_of(*query));
  return put({text, stored.size() + 1}, stored);  // the caller's buffer holds the whole text
}

template <class WideTwin>
int32_t get_narrow(const Query* query, TextOf text_of, char* text, size_t room,
                   WideTwin&& wide_twin) try {
  if (!text) return GXE_NULL_POINTER;
  Text wide(record::is_live(query) ? view(text_of(*query)).size() + 1 : 1, u'\0');
  if (int32_t status = wide_twin(query, wide.data())) return status;
  return put_narrow({text, room}, view(wide.c_str()));
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

const WChar* where_clause_of(const Query& query) {
  return query.construct ? query.construct->where : nullptr;
}

int32_t set_where_clause(Query* query, const WChar* text) {
  if (int32_t status = record::check(query)) return status;
  if (!query->construct)
    if (int32_t status = GX_sql_construct_allocW(0, &query->construct)) return status;
  return replace(query->construct->where, text);
}

int32_t set_by_clause(Query* query, const WChar* text) {
  if (int32_t status = record::check(query)) return status;
  if (query->postfixclause) return GXE_CONFLICTING_VALUE;
  return replace(query->by_clause, text ? (u' ' + Text(text)).c_str() : nullptr);
}

int32_t set_postfixclause(Query* query, const WChar* text) {
  if (int32_t status = record::check(query)) return status;
  return query->by_clause ? GXE_CONFLICTING_VALUE : replace(query->postfixclause, text);
}

int32_t set_prefixclause(Query* query, const WChar* text) {
  const int32_t status = record::check(query);
  return status ? status : replace(query->prefixclause, text);
}

int32_t set_logfile(Query* query, const WChar* text) {
  if (int32_t status = record::check(query)) return status;
  const bool fits = view(text).size() <= kMaxTableName;
  const int32_t status = replace(query->logfile, fits ? text : nullptr);
  return fits ? status : GXE_INVALID_PARAMETER;
}

int32_t set_fulltext_query(Query* query, const WChar* text) {
  const int32_t status = record::check(query);
  return status || !text ? status : replace(query->fulltext_queries, text);
}

// --- Numbers ---

int32_t set_query_type(Query* query, int32_t type) {
  if (int32_t status = record::check(query)) return status;
  constexpr int32_t kLast = 9;  // those above are set by the filters of a traversal
  if (type < GX_QUERYTYPE_ATTRIBUTE_FIRST || type > kLast) return GXE_INVALID_QUERY_TYPE;
  query->query_type = type;
  return GXE_SUCCESS;
}

int32_t set_entity_type(Query* query, int32_t type) {
  if (int32_t status = record::check(query)) return status;
  constexpr int32_t kShapeTypes = 0x1F;
  if (type && !(type & kShapeTypes)) return GXE_INVALID_ENTITY_TYPE;
  query->entity_type = type;
  return GXE_SUCCESS;
}

int32_t set_pagination(Query* query, int64_t offset, int64_t limit) {
  if (int32_t status = record::check(query)) return status;
  if (limit < 1 || offset < 0) return GXE_INVALID_PARAMETER;
  query->offset = offset;
  query->limit = limit;
  query->has_pagination = 1;
  return GXE_SUCCESS;
}

int32_t check_keyset(int32_t id, const WChar* column, const WChar* target_table,
                     const WChar* target_column) {
  if (id < 1) return GXE_INVALID_PARAMETER;
  if (!column) return GXE_NULL_POINTER;
  if (view(column).size() > kColumnPartLimit) return GXE_INVALID_PARAMETER;
  if (!target_table) return GXE_NULL_POINTER;
  if (view(target_table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(target_table)) return status;
  if (!target_column) return GXE_NULL_POINTER;
  if (view(target_column).size() >= kMaxColumnName) return GXE_INVALID_PARAMETER;
  return GXS_verify_column_name_length(target_column, kColumnPartLimit);
}

int32_t set_keyset(Query* query, int32_t id, const WChar* column, const WChar* target_table,
                   const WChar* target_column) {
  if (int32_t status = record::check(query)) return status;
  if (int32_t status = check_keyset(id, column, target_table, target_column)) return status;
  if (!query->keyset)
    query->keyset = static_cast<GX_QUERY_KEYSET*>(std::calloc(1, sizeof(GX_QUERY_KEYSET)));
  if (!query->keyset) return GXE_OUT_OF_MEMORY;
  query->keyset->keyset_id = id;
  put(query->keyset->keyset_column, view(column));
  put(query->keyset->target_table, view(target_table));
  put(query->keyset->target_column, view(target_column));
  return GXE_SUCCESS;
}

int32_t forget_keyset(Query* query) {
  if (int32_t status = record::check(query)) return status;
  std::free(std::exchange(query->keyset, nullptr));
  return GXE_SUCCESS;
}

// --- Bound values ---

int32_t bind(Query* query, int16_t position, int32_t type, int32_t length, void* data,
             uint16_t* indicator) {
  if (int32_t status = record::check(query)) return status;
  if (position < 1) return GXE_INVALID_PARAMETER;
  if (!indicator) return GXE_NULL_POINTER;
  if (type == GX_BLOB_TYPE || !is_marker_type(type)) return GXE_INVALID_COLUMN_TYPE;
  return bind_value(query->num_markers, query->markers, query->bound_values, position,
                    {type, length, 0}, {data, nullptr, indicator, 0});
}

int32_t set_bind_info(GX_STREAM* handle, Query* query, int16_t column, int32_t info) {
  const auto set = [&](Stream&, Request& r) {
    if (int32_t status = record::check(query)) return status;
    if (int32_t status = r.needs(109153)) return status;
    if (column < 1 || column > query->num_markers) return GXE_INVALID_PARAMETER;
    if (info != GX_DATE_ONLY_PARAMETER && info != GX_TIME_ONLY_PARAMETER)
      return GXE_INVALID_PARAMETER;
    query->markers[column - 1].flags |= info;
    return GXE_SUCCESS;
  };
  return stream_call(handle, set, kAnyConnection);
}

// --- What is asked of XML columns: parallel lists with an entry for each table and column ---

int32_t check_xml_column(const WChar* table, const WChar* column) {
  if (!table || !column) return GXE_NULL_POINTER;
  const size_t length = view(table).size();
  // A reader has room for 420 units.
  if (length < 1 || length > 420) return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  if (int32_t status = check_column_name(column)) return status;
  return GXS_verify_column_name_length(column, kColumnPartLimit);
}

struct XmlColumns {
  int32_t& count;
  WChar**& tables;
  WChar**& columns;

  int32_t find(TextView table, TextView column) const {
    int32_t i = 0;
    while (i < count && (view(tables[i]) != table || view(columns[i]) != column)) ++i;
    return i;
  }
  // The caller puts the third part of the entry at the end of its list.
  int32_t add(const WChar* table, const WChar* column) {
    WChar *own_table = nullptr, *own_column = nullptr;
    int32_t status = replace(own_table, table);
    if (!status) status = replace(own_column, column);
    if (!status && append(tables, count, own_table) && append(columns, count, own_column)) {
      ++count;
      return GXE_SUCCESS;
    }
    std::free(own_table);
    std::free(own_column);
    return GXE_OUT_OF_MEMORY;
  }
  template <class T>
  void remove(int32_t at, T* values) {
    std::free(tables[at]);
    std::free(columns[at]);
    const auto close_gap = [&](auto* list) { std::copy(list + at + 1, list + count, list + at); };
    close_gap(tables);
    close_gap(columns);
    close_gap(values);
    --count;
  }
};

int32_t set_xpath(Query* query, const WChar* table, const WChar* column, const WChar* expression) {
  if (int32_t status = record::check(query)) return status;
  if (int32_t status = check_xml_column(table, column)) return status;
  XmlColumns list{query->num_xpath_exprs, query->xpath_tables, query->xpath_columns};
  const int32_t at = list.find(table, column);
  const bool is_known = at < list.count;
  if (view(expression).empty()) {
    if (!is_known) return GXE_SUCCESS;
    std::free(query->xpath_exprs[at]);
    list.remove(at, query->xpath_exprs);
    return GXE_SUCCESS;
  }
  if (is_known) return replace(query->xpath_exprs[at], expression);
  WChar* own = nullptr;
  int32_t status = replace(own, expression);
  if (!status && !append(query->xpath_exprs, at, own)) status = GXE_OUT_OF_MEMORY;
  if (!status) status = list.add(table, column);
  if (status) std::free(own);
  return status;
}

int32_t set_doc_property(Query* query, const WChar* table, const WChar* column, int32_t property) {
  if (int32_t status = record::check(query)) return status;
  if (int32_t status = check_xml_column(table, column)) return status;
  if (property != 0 && property != 1) return GXE_INVALID_PARAMETER;
  XmlColumns list{query->num_doc_properties, query->doc_property_tables,
                  query->doc_property_columns};
  const int32_t at = list.find(table, column);
  if (at < list.count) {
    if (!property) list.remove(at, query->doc_properties);
    return GXE_SUCCESS;  // 1 is all that there can be
  }
  if (!property) return GXE_SUCCESS;
  if (!append(query->doc_properties, at, property)) return GXE_OUT_OF_MEMORY;
  return list.add(table, column);
}

// --- The whole ---

int32_t copy_construct(const GX_SQL_CONSTRUCT* construct, Query* target) {
  if (!construct) return GXE_SUCCESS;
  // A query with a FROM part has only its where clause here.
  if (construct->num_tables > 0)
    if (int32_t status = set_tables(target, construct->num_tables, construct->tables, nullptr))
      return status;
  return construct->where ? set_where_clause(target, construct->where) : GXE_SUCCESS;
}

int32_t copy_texts(const Query& source, Query* target) {
  int32_t status = GXE_SUCCESS;
  if (source.by_clause) status = set_by_clause(target, source.by_clause);
  if (!status && source.prefixclause) status = set_prefixclause(target, source.prefixclause);
  if (!status && source.postfixclause) status = set_postfixclause(target, source.postfixclause);
  return status ? status : set_logfile(target, source.logfile);
}

int32_t copy_xml(const Query& source, Query* target) {
  release_xml(*target);
  for (int32_t i = 0; i < source.num_xpath_exprs; ++i)
    if (int32_t status = set_xpath(target, source.xpath_tables[i], source.xpath_columns[i],
                                   source.xpath_exprs[i]))
      return status;
  for (int32_t i = 0; i < source.num_doc_properties; ++i)
    if (int32_t status = set_doc_property(target, source.doc_property_tables[i],
                                          source.doc_property_columns[i], source.doc_properties[i]))
      return status;
  return GXE_SUCCESS;
}

int32_t duplicate(const Query* source, Query* target) {
  if (!record::is_live(source) || !record::is_live(target)) return GXE_BAD_QUERYINFO;
  if (source == target) return GXE_SUCCESS;
  if (int32_t status = set_columns(target, source->num_columns, source->columns)) return status;
  if (int32_t status = copy_construct(source->construct, target)) return status;
  if (source->from_info.num_joins > 0) {
    if (target->construct && target->construct->num_tables > 0) return GXE_CONFLICTING_VALUE;
    if (int32_t status = copy_from(source->from_info, target->from_info)) return status;
  }
  target->query_type = source->query_type;
  target->entity_type = source->entity_type;
  if (int32_t status = copy_texts(*source, target)) return status;
  return copy_xml(*source, target);
}

bool is_named(const GX_QUERYTABLE* table) {
  return table && table->name;
}

bool is_complete(const GX_QUERYFROM& from) {
  if (!is_named(from.joins[0].left)) return false;
  return std::all_of(from.joins, from.joins + from.num_joins, [](const GX_QUERY_JOIN& join) {
    if (join.join_type == 0) return is_named(join.left);
    return is_named(join.right) &&
           (join.join_type == GX_JOIN_WITHOUT_CONSTRAINT || join.constraint_spec);
  });
}

int32_t is_prepared(const Query& query) {
  const auto all_named = [](int32_t count, WChar* const* names) {
    return names && std::all_of(names, names + count, [](const WChar* name) { return *name; });
  };
  if (query.num_columns < 1 || !all_named(query.num_columns, query.columns)) return 0;
  const bool has_joins = query.from_info.num_joins > 0;
  const GX_SQL_CONSTRUCT* construct = query.construct;
  if (construct && construct->num_tables > 0 &&
      (has_joins || !all_named(construct->num_tables, construct->tables)))
    return 0;
  if (!construct && !has_joins) return 0;
  if (has_joins && !is_complete(query.from_info)) return 0;
  if (query.query_type == GX_QUERYTYPE_TELCO) return -1;
  if (query.query_type != GX_QUERYTYPE_RECURSIVE) return 1;
  for (const WChar* text :
       {query.root_guids, query.root_filter, query.traversal_field1, query.traversal_field2})
    if (view(text).empty()) return -1;
  return 1;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_query_info_ok(const GX_QUERYINFO* query) {
  return record::check(query);
}
int32_t GXS_query_info_is_prepared(const GX_QUERYINFO* query) {
  return record::is_live(query) ? is_prepared(*query) : 0;
}

int32_t GX_queryinfo_create(GX_QUERYINFO** query_info) {
  return TRACED(create(query_info), NEW(query_info));
}
void GX_queryinfo_free(GX_QUERYINFO* query_info) {
  TRACED(free_query(query_info), ADR(query_info));
}
int32_t GX_queryinfo_duplicate(const GX_QUERYINFO* src_queryinfo, GX_QUERYINFO* tgt_queryinfo) {
  return TRACED(duplicate(src_queryinfo, tgt_queryinfo), IN(src_queryinfo), ADR(tgt_queryinfo),
                OUT(tgt_queryinfo));
}

int32_t GX_queryinfo_set_columnsW(GX_QUERYINFO* query_info, int32_t num_columns,
                                  const WChar* const* columns) {
  return TRACED(set_columns(query_info, num_columns, columns), ADR(query_info), IN(num_columns),
                IN_EACH(columns, num_columns));
}
int32_t GX_queryinfo_set_columns(GX_QUERYINFO* query_info, int32_t num_columns,
                                 const char* const* columns) try {
  if (int32_t status = record::check(query_info)) return status;
  if (num_columns < 1) return GXE_SUCCESS;
  if (!columns) return GXE_NULL_POINTER;
  const WidenedArray wide(num_columns, columns);
  return wide.status() ? wide.status()
                       : GX_queryinfo_set_columnsW(query_info, num_columns, wide.get());
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GX_queryinfo_set_tablesW(GX_QUERYINFO* query_info, int32_t num_tables,
                                 const WChar* const* tables, const WChar* const* aliases) {
  return TRACED(set_tables(query_info, num_tables, tables, aliases), ADR(query_info),
                IN(num_tables), IN_EACH(tables, num_tables), IN_EACH(aliases, num_tables));
}
int32_t GX_queryinfo_set_tables(GX_QUERYINFO* query_info, int32_t num_tables,
                                const char* const* tables, const char* const* aliases) try {
  return set_narrow_tables(query_info, num_tables, tables, aliases);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

// Names that are given out, and given back.
#define NAMES(name, size)                                                                      \
  int32_t GX_queryinfo_get_##name##W(const GX_QUERYINFO* query_info, int32_t* num_##name,      \
                                     WChar*** name) {                                          \
    return TRACED_AS("GX_queryinfo_get_" #name, get_##name(query_info, num_##name, name),      \
                     ADR(query_info), OUT(num_##name), OUT_EACH(*name, *num_##name));          \
  }                                                                                            \
  int32_t GX_queryinfo_get_##name(const GX_QUERYINFO* query_info, int32_t* num_##name,         \
                                  char*** name) {                                              \
    WChar** wide = nullptr;                                                                    \
    if (int32_t status = GX_queryinfo_get_##name##W(query_info, num_##name, name ? &wide : 0)) \
      return status;                                                                           \
    const std::unique_ptr<WChar*, decltype(&std::free)> owned(wide, std::free);                \
    return give_narrow_block(*num_##name, wide, num_##name, name, size);                       \
  }                                                                                            \
  void GX_queryinfo_free_##name##W(WChar** name) {                                             \
    TRACED_AS("GX_queryinfo_free_" #name, std::free(name), OPAQUE("CHAR", name));              \
  }                                                                                            \
  void GX_queryinfo_free_##name(char** name) {                                                 \
    std::free(name);                                                                           \
  }
NAMES(columns, kColumnSize)
NAMES(tables, kTableSize)

// Texts. Nothing tells the size of a caller's buffer but that of a log file's name.
constexpr size_t kRoomForAll = PTRDIFF_MAX;
#define TEXT(name, text_of, room)                                                              \
  int32_t GX_queryinfo_get_##name##W(const GX_QUERYINFO* query_info, WChar* name) {            \
    return TRACED_AS("GX_queryinfo_get_" #name, get_text(query_info, text_of, name),           \
                     ADR(query_info), ADR(name), OUT(name));                                   \
  }                                                                                            \
  int32_t GX_queryinfo_get_##name(const GX_QUERYINFO* query_info, char* name) {                \
    return get_narrow(query_info, text_of, name, room, GX_queryinfo_get_##name##W);            \
  }                                                                                            \
  int32_t GX_queryinfo_set_##name##W(GX_QUERYINFO* query_info, const WChar* name) {            \
    return TRACED_AS("GX_queryinfo_set_" #name, set_##name(query_info, name), ADR(query_info), \
                     IN(name));                                                                \
  }
#define NARROW_SETTER(name, when_null)                                                        \
  int32_t GX_queryinfo_set_##name(GX_QUERYINFO* query_info, const char* name) {               \
    if (!name) return when_null;                                                              \
    return call_wide([&](auto wide) { return GX_queryinfo_set_##name##W(query_info, wide); }, \
                     NarrowText{name});                                                       \
  }
#define FIELD(name) [](const GX_QUERYINFO& r) -> const WChar* { return r.name; }
TEXT(where_clause, where_clause_of, kRoomForAll)
TEXT(by_clause, FIELD(by_clause), kRoomForAll)
TEXT(postfixclause, FIELD(postfixclause), kRoomForAll)
TEXT(prefixclause, FIELD(prefixclause), kRoomForAll)
TEXT(logfile, FIELD(logfile), 420)
NARROW_SETTER(where_clause, GX_queryinfo_set_where_clauseW(query_info, nullptr))
NARROW_SETTER(by_clause, GXE_SUCCESS)  // only the wide function takes the clause away
NARROW_SETTER(postfixclause, GX_queryinfo_set_postfixclauseW(query_info, nullptr))
NARROW_SETTER(prefixclause, GX_queryinfo_set_prefixclauseW(query_info, nullptr))
NARROW_SETTER(logfile, GX_queryinfo_set_logfileW(query_info, nullptr))

int32_t GX_queryinfo_set_fulltext_query(GX_QUERYINFO* query_info, const WChar* fulltext_queries) {
  return TRACED(set_fulltext_query(query_info, fulltext_queries), ADR(query_info),
                IN(fulltext_queries));
}

#define NUMBER(name)                                                                           \
  int32_t GX_queryinfo_set_##name(GX_QUERYINFO* query_info, int32_t name) {                    \
    return TRACED_AS("GX_queryinfo_set_" #name, set_##name(query_info, name), ADR(query_info), \
                     IN(name));                                                                \
  }                                                                                            \
  int32_t GX_queryinfo_get_##name(const GX_QUERYINFO* query_info, int32_t* name) {             \
    return TRACED_AS("GX_queryinfo_get_" #name,                                                \
                     record::get(query_info, &GX_QUERYINFO::name, name), ADR(query_info),      \
                     OUT(name));                                                               \
  }
NUMBER(query_type)
NUMBER(entity_type)

int32_t GX_queryinfo_set_pagination_clause64(GX_QUERYINFO* query_info, int64_t offset,
                                             int64_t limit) {
  return TRACED(set_pagination(query_info, offset, limit), ADR(query_info), IN(offset), IN(limit));
}
int32_t GX_queryinfo_set_pagination_clause(GX_QUERYINFO* query_info, int32_t offset,
                                           int32_t limit) {
  return TRACED(GX_queryinfo_set_pagination_clause64(query_info, offset, limit), ADR(query_info),
                IN(offset), IN(limit));
}

int32_t GX_queryinfo_set_keyset_parametersW(GX_QUERYINFO* query_info, int32_t keyset_id,
                                            const WChar* keyset_column, const WChar* target_table,
                                            const WChar* target_column) {
  return TRACED(set_keyset(query_info, keyset_id, keyset_column, target_table, target_column),
                ADR(query_info), IN(keyset_id), IN(keyset_column), IN(target_table),
                IN(target_column));
}
int32_t GX_queryinfo_set_keyset_parameters(GX_QUERYINFO* query_info, int32_t keyset_id,
                                           const char* keyset_column, const char* target_table,
                                           const char* target_column) {
  if (keyset_id == 0) return forget_keyset(query_info);
  return call_wide(
      [&](auto... texts) {
        return GX_queryinfo_set_keyset_parametersW(query_info, keyset_id, texts...);
      },
      NarrowText{keyset_column}, NarrowText{target_table}, NarrowText{target_column});
}

int32_t GX_queryinfo_set_dynamic_bindW(GX_QUERYINFO* query_info, int16_t position, int32_t kob_type,
                                       int32_t length, void* data, uint16_t* indicator) {
  return TRACED(bind(query_info, position, kob_type, length, data, indicator), ADR(query_info),
                IN(position), IN(kob_type), IN(length), OPAQUE("void", data),
                OPAQUE("SHORT", indicator));
}
int32_t GX_queryinfo_set_dynamic_bind(GX_QUERYINFO* query_info, int16_t position, int32_t kob_type,
                                      int32_t length, void* data, uint16_t* indicator) {
  if (int32_t status =
          GX_queryinfo_set_dynamic_bindW(query_info, position, kob_type, length, data, indicator))
    return status;
  query_info->bound_values[position - 1].use_alternative = 1;
  return GXE_SUCCESS;
}
int32_t GX_queryinfo_set_dynamic_bind_info(GX_STREAM* stream, GX_QUERYINFO* query_info,
                                           int16_t column, int32_t bind_info) {
  return TRACED(set_bind_info(stream, query_info, column, bind_info), ADR(stream), ADR(query_info),
                IN(column), IN(bind_info));
}

int32_t GX_queryinfo_set_xpath_constraintW(GX_QUERYINFO* query_info, const WChar* table,
                                           const WChar* column, const WChar* xpath_expr) {
  return TRACED(set_xpath(query_info, table, column, xpath_expr), ADR(query_info), IN(table),
                IN(column), IN(xpath_expr));
}
int32_t GX_queryinfo_set_xpath_constraint(GX_QUERYINFO* query_info, const char* table,
                                          const char* column, const char* xpath_expr) {
  return call_wide(
      [&](auto... texts) { return GX_queryinfo_set_xpath_constraintW(query_info, texts...); },
      NarrowText{table}, NarrowText{column}, NarrowText{xpath_expr});
}
int32_t GX_queryinfo_set_xml_doc_propertyW(GX_QUERYINFO* query_info, const WChar* table,
                                           const WChar* column, int32_t doc_property) {
  return TRACED(set_doc_property(query_info, table, column, doc_property), ADR(query_info),
                IN(table), IN(column), IN(doc_property));
}
int32_t GX_queryinfo_set_xml_doc_property(GX_QUERYINFO* query_info, const char* table,
                                          const char* column, int32_t doc_property) {
  return call_wide(
      [&](auto... texts) {
        return GX_queryinfo_set_xml_doc_propertyW(query_info, texts..., doc_property);
      },
      NarrowText{table}, NarrowText{column});
}
