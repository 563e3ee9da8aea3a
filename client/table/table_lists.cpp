// Lists of the tables that a user may reach.
#include <algorithm>
#include <memory>
#include <utility>

#include "base/system/empty_list.h"
#include "base/system/narrow_list.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/table.h"

namespace kob {
namespace {

struct FreeText {
  void operator()(WChar* text) const { std::free(text); }
};

int32_t read_text(CHANLSYS* channel, Text* text) {
  WChar* read = nullptr;
  const int32_t status = CH_read_dynamic_string(channel, &read);
  const std::unique_ptr<WChar, FreeText> owner(read);
  if (!status) *text = view(read);
  return status;
}

int32_t list(GX_CONNECTION* handle, int32_t permissions, int32_t* count, WChar*** tables) {
  empty_list(count, tables);
  return request(handle, [&](Request& r) {
    constexpr int32_t kPrivileges = 0x1e;
    if (!count || !tables) return GXE_NULL_POINTER;
    if (!(permissions & kPrivileges)) return GXE_INVALID_PARAMETER;
    std::vector<Text> names;
    const auto read = [&](CHANLSYS* channel) {
      int32_t announced = 0;
      int32_t status = CH_read_long(channel, &announced);
      for (int32_t i = 0; i < announced && !status; ++i)
        status = read_text(channel, &names.emplace_back());
      return status;
    };
    const int32_t status = r.call(Command::TableList, permissions, received(read));
    return status ? status : give_texts(names, count, tables);
  });
}

int32_t list_narrow(GX_CONNECTION* handle, int32_t permissions, int32_t* count, char*** tables) {
  if (int32_t status = check_handle(handle)) return status;
  if (!count || !tables) return GXE_NULL_POINTER;
  *tables = nullptr;
  WChar** wide = nullptr;
  if (int32_t status = GX_table_listW(handle, permissions, count, &wide)) return status;
  const int32_t found = *count;
  const int32_t status = give_narrow(found, wide, count, tables);
  free_texts(found, wide);
  return status;
}

// --- With their shapes ---

struct TableList {
  std::vector<Text> tables, columns;
  std::vector<int32_t> types;
};

int32_t read_table(CHANLSYS* channel, TableList* all) {
  constexpr int32_t kWithShapes = 2;
  Text table, column;
  int32_t kind = 0, type = 0;
  int32_t status = read_text(channel, &table);
  if (!status) status = CH_read_long(channel, &kind);
  if (!status && kind == kWithShapes) status = read_text(channel, &column);
  if (!status && kind == kWithShapes) status = CH_read_long(channel, &type);
  all->tables.push_back(std::move(table));
  all->columns.push_back(std::move(column));
  all->types.push_back(type);
  return status;
}

// The columns of tables without shapes become null.
template <class Unit>
int32_t give_columns(const std::vector<std::basic_string<Unit>>& columns, Unit*** list) {
  if (!list || columns.empty()) return GXE_SUCCESS;
  if (!(*list = new_texts(columns))) return GXE_OUT_OF_MEMORY;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].empty()) std::free(std::exchange((*list)[i], nullptr));
  }
  return GXE_SUCCESS;
}

int32_t give_types(const std::vector<int32_t>& types, int32_t** list) {
  if (types.empty()) return GXE_SUCCESS;
  *list = static_cast<int32_t*>(std::calloc(types.size(), sizeof(int32_t)));
  if (!*list) return GXE_OUT_OF_MEMORY;
  std::ranges::copy(types, *list);
  return GXE_SUCCESS;
}

// Outputs that a list with shapes has, in either form of text.
template <class Unit>
struct Outputs {
  int32_t* count;
  Unit*** tables;
  Unit*** columns;  // may be null
  int32_t** types;

  int32_t check(int32_t mask) const {
    constexpr int32_t kKinds = 0x2e, kSpatial = 0x8;
    if (!count || !tables || (!columns && (mask & kSpatial)) || !types) return GXE_NULL_POINTER;
    return mask & kKinds ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
  }
  void clear() const {
    empty_list(count, tables);
    if (columns) *columns = nullptr;
    if (types) *types = nullptr;
  }
  // Nothing of the list stays after a failure.
  int32_t drop(int32_t status) const {
    free_texts(*count, *tables);
    if (columns) free_texts(*count, *columns);
    std::free(*types);
    clear();
    return status;
  }
};

int32_t list_tables(GX_CONNECTION* handle, int32_t mask, const Outputs<WChar>& out) {
  out.clear();
  return any_request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 101000;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (int32_t status = out.check(mask)) return status;
    if (r.driver())
      return r.driver()->list_tables(mask, out.count, out.tables, out.columns, out.types);
    TableList all;
    const auto read = [&](CHANLSYS* channel) {
      int32_t announced = 0;
      int32_t status = CH_read_long(channel, &announced);
      for (int32_t i = 0; i < announced && !status; ++i) status = read_table(channel, &all);
      return status;
    };
    if (int32_t status = r.call(Command::TableListTables, mask, received(read))) return status;
    int32_t status = give_texts(all.tables, out.count, out.tables);
    if (!status) status = give_columns(all.columns, out.columns);
    if (!status) status = give_types(all.types, out.types);
    return status ? out.drop(status) : status;
  });
}

int32_t list_tables_narrow(GX_CONNECTION* handle, int32_t mask, const Outputs<char>& out) {
  constexpr int32_t kColumnsToo = 0x28;
  out.clear();
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  if (int32_t status = out.check(mask)) return status;
  WChar **tables = nullptr, **columns = nullptr;
  if (int32_t status = GX_table_list_tablesW(handle, mask, out.count, &tables, &columns, out.types))
    return status;
  const int32_t found = *out.count;
  int32_t status = trace::detail::guarded([&]() {
    std::vector<std::string> texts;
    int32_t failed = narrow_all(found, tables, &texts);
    if (!failed) failed = give_texts(texts, out.count, out.tables);
    if (failed) return failed;
    // The others have their places in the list, too: callers read one for each table.
    texts.assign(texts.size(), "");
    if (mask & kColumnsToo) failed = narrow_all(found, columns, &texts);
    return failed ? failed : give_columns(texts, out.columns);
  });
  free_texts(found, tables);
  free_texts(found, columns);
  return status ? out.drop(status) : status;
}

template <class Unit>
void free_table_list(int32_t count, Unit** tables, Unit** columns, int32_t* types) {
  if (count < 1) return;
  free_texts(count, tables);
  free_texts(count, columns);
  std::free(types);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_listW(GX_CONNECTION* handle, int32_t permissions, int32_t* num_tables,
                       WChar*** tables) {
  return TRACED(list(handle, permissions, num_tables, tables), ADR(handle), IN(permissions),
                OUT(num_tables), OUT_EACH(*tables, *num_tables));
}
int32_t GX_table_list(GX_CONNECTION* handle, int32_t permissions, int32_t* num_tables,
                      char*** tables) {
  empty_list(num_tables, tables);
  return told_by(handle, list_narrow(handle, permissions, num_tables, tables));
}
void GX_table_free_listW(int32_t num_tables, WChar** tables) {
  TRACED(free_texts(num_tables, tables), IN(num_tables), ADR(tables));
}
void GX_table_free_list(int32_t num_tables, char** tables) {
  free_texts(num_tables, tables);
}

int32_t GX_table_list_tablesW(GX_CONNECTION* handle, int32_t table_type_mask, int32_t* num_tables,
                              WChar*** tables, WChar*** spatial_columns, int32_t** spatial_types) {
  return TRACED(
      list_tables(handle, table_type_mask, {num_tables, tables, spatial_columns, spatial_types}),
      ADR(handle), IN(table_type_mask), OUT(num_tables), OUT_EACH(*tables, *num_tables),
      trace::after([&] {
        if (spatial_columns) {
          trace::write_each("*spatial_columns", *spatial_columns, *num_tables, trace::kOutput);
        }
      }),
      OUT_EACH(*spatial_types, *num_tables));
}
int32_t GX_table_list_tables(GX_CONNECTION* handle, int32_t table_type_mask, int32_t* num_tables,
                             char*** tables, char*** spatial_columns, int32_t** spatial_types) {
  return told_by(handle, list_tables_narrow(handle, table_type_mask,
                                            {num_tables, tables, spatial_columns, spatial_types}));
}
void GX_table_free_table_listW(int32_t num_tables, WChar** tables, WChar** spatial_columns,
                               int32_t* spatial_types) {
  TRACED(free_table_list(num_tables, tables, spatial_columns, spatial_types), IN(num_tables),
         ADR(tables), ADR(spatial_columns), ADR(spatial_types));
}
void GX_table_free_table_list(int32_t num_tables, char** tables, char** spatial_columns,
                              int32_t* spatial_types) {
  free_table_list(num_tables, tables, spatial_columns, spatial_types);
}
