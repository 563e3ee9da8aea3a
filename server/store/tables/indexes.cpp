// The commands on the indexes of tables.
#include "server/store/tables/indexes.h"

#include <span>
#include <vector>

#include "base/system/arrays.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "own/layers/layer_index.h"
#include "own/versions/versioned_tables.h"
#include "server/common/records.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

int32_t create(Session& s, std::u16string_view table, std::u16string_view given, bool unique,
               const std::string& columns) {
  if (int32_t status = check_users_table(s, table)) return status;
  const std::u16string index = letters_of_name(given);
  if (int32_t status = check_new_part(index, GXE_INDEX_NAME_TOO_LONG)) return status;
  if (has_index(s, table, index)) return GXE_INDEX_EXISTS;
  const VersionedPtr versions = versioned_table(s, table);
  if (versions && unique) return GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION;
  const int32_t status = s.run((std::string("CREATE ") + (unique ? "UNIQUE " : "") + "INDEX " +
                                quoted(index) + " ON " + quoted_table(table) + " (" + columns + ")")
                                   .c_str());
  // What PostgreSQL doesn't find is an order for values such as documents.
  if (status == GXE_OBJECT_NOT_FOUND)
    return s.error(GXE_INVALID_COLUMN_TYPE, s.error_number, s.error_message);
  return status || !versions ? status : copy_indexes(s, *versions);
}

std::string ordered(Session& s, std::u16string_view table, std::u16string_view column,
                    bool ascending) {
  return quoted(column_name(s, table, column)) + (ascending ? " ASC" : " DESC");
}

// "a, b" as it comes from the caller. A comma in double quotes belongs to a name.
std::string ordered_list(Session& s, std::u16string_view table, std::u16string_view names,
                         bool ascending) {
  std::string list;
  while (!names.empty()) {
    bool is_quoted = false;
    size_t end = 0;
    for (; end < names.size() && (is_quoted || names[end] != u','); ++end)
      is_quoted ^= names[end] == u'"';
    std::u16string name(names.substr(0, end));
    GXS_RemoveSpaces(name.data());
    add_to(list, ordered(s, table, name.c_str(), ascending));
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return list;
}

// --- Descriptions ---

int32_t write(CHANLSYS* channel, std::vector<Index>& indexes) {
  constexpr size_t kMostTold = 128;  // of a column's name, as in results
  std::vector<GX_INDEX_DEF> records(indexes.size());
  std::vector<std::vector<WChar*>> names(indexes.size());
  for (size_t i = 0; i < indexes.size(); ++i) {
    for (std::u16string& column : indexes[i].columns) {
      column.resize(std::min(column.size(), kMostTold));
      names[i].push_back(column.data());
    }
    records[i].num_columns = static_cast<int16_t>(names[i].size());
    records[i].column_names = names[i].data();
    put(records[i].index_name, std::u16string_view(indexes[i].name).substr(0, 302));
    records[i].unique = indexes[i].unique;
    records[i].ascending = indexes[i].ascending.data();
  }
  return CH_write_index_def(channel, static_cast<int16_t>(records.size()), records.data());
}

}  // namespace

// There is only one place where indexes can lie.
int32_t create_index(Session& s, const TableName& table, const Text& columns, int32_t unique,
                     int32_t ascending, const Text& index, const Text& /* where it is to lie */) {
  return s.alone([&] {
    return create(s, table, index, unique != 0, ordered_list(s, table, columns, ascending != 0));
  });
}

int32_t create_indexes(Session& s, const TableName& table, int16_t, const IndexList& list,
                       const Text&) {
  return s.alone([&]() -> int32_t {
    for (const GX_INDEX_DEF& index : std::span(list.indexes, std::max<int16_t>(list.count, 0))) {
      std::string columns;
      for (int16_t i = 0; i < index.num_columns; ++i)
        add_to(columns, ordered(s, table, view(index.column_names[i]), index.ascending[i] != 0));
      if (int32_t status = create(s, table, view(index.index_name), index.unique != 0, columns))
        return status;
    }
    return GXE_SUCCESS;
  });
}

namespace {

// The table on which a statement makes an index.
std::u16string indexed_table(std::string_view sql) {
  Tokens token(sql);
  while (token && !token.is("ON")) token.next();
  token.next();
  if (token.is("ONLY")) token.next();
  std::string name;
  for (; token && *token != "(" && !token.is("USING"); token.next()) name += *token;
  // SQLite knows other quotes, too.
  if (name.size() > 2 && (name[0] == '[' || name[0] == '`' || name[0] == '\''))
    name = name.substr(1, name.size() - 2);
  return table_name(from_utf8(name));
}

}  // namespace

bool makes_index(std::string_view sql) {
  Tokens token(sql);
  if (!token.is("CREATE")) return false;
  token.next();
  if (token.is("UNIQUE")) token.next();
  return token.is("INDEX");
}

int32_t run_create_index(Session& s, std::string_view sql, const std::function<int32_t()>& run) {
  const VersionedPtr versions = versioned_table(s, indexed_table(sql));
  if (!versions) return run();
  bool is_unique = false, runs_alone = false;
  for (Tokens token(sql); token && !token.is("ON"); token.next()) {
    is_unique |= token.is("UNIQUE");
    runs_alone |= token.is("CONCURRENTLY");  // PostgreSQL refuses it within a transaction
  }
  if (is_unique) return GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION;
  const auto make_both = [&] {
    const int32_t status = run();
    return status ? status : copy_indexes(s, *versions);
  };
  return runs_alone ? make_both() : s.alone(make_both);
}

int32_t delete_index(Session& s, const TableName& table, const Text& index) {
  const auto found = find_index(s, table, index);
  if (!found) return s.heed(GXE_INDEX_NOT_FOUND);
  const VersionedPtr versions = versioned_table(s, found->table);
  const std::string copy =
      versions
          ? "DROP INDEX IF EXISTS " + quoted_table(index_of_changes(*versions, found->name)) + ";"
          : "";
  return s.run((copy + "DROP INDEX " + quoted_table(found->name)).c_str());
}

void describe_indexes(Session& s, const TableName& table) {
  s.database.notice_changed_tables();
  const Statement found = s.database.prepare("SELECT 1 FROM " + quoted_table(table));
  if (!found.ok()) return s.answer(s.dbms_error());
  std::vector<Index> indexes = indexes_of(s, table);
  s.answer(GXE_SUCCESS);
  s.check(write(s.channel(), indexes));
}

void rebuild_indexes(Session& s) {
  constexpr int32_t kSpatial = 2, kAll = 16;
  const std::u16string table = read_table(s);
  const int32_t mask = s.read<int32_t>();
  if (mask) skip<GX_REGINFO>(s);
  s.answer(run_remaking(s, [&] {
    const bool of_columns = !mask || (mask & kAll);
    const int32_t status = of_columns ? remake_indexes(s, table) : 0;
    return status || !(mask & kSpatial) ? status : fill_indexes(s, table);
  }));
}

const Commands kCommands = {
    {Command::TableCreateLongIndex, served<create_index>},
    {Command::TableCreateIndexes, served<create_indexes>},
    {Command::TableDeleteIndex, served<delete_index>},
    {Command::TableDescribeIndexes, served<describe_indexes>},
    {Command::TableRebuildIndex, served<rebuild_indexes>},  // also the spatial ones
    {Command::TableCreateRecursiveIndexes, refuse<Text, int16_t>},
    {Command::TableDeleteRecursiveIndexes, refuse<Text, int16_t>},
};

}  // namespace kob::store
