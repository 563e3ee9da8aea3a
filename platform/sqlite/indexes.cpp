#include "platform/sqlite/indexes.h"

#include <cstdlib>
#include <vector>

#include "client/base/system/arrays.h"
#include "client/base/system/names.h"
#include "client/base/system/wide_string.h"
#include "client/protocol/column_record.h"
#include "client/protocol/registration_record.h"
#include "client/table/narrow_forms.h"
#include "platform/sqlite/commands.h"
#include "platform/sqlite/layers.h"
#include "platform/sqlite/names.h"
#include "platform/sqlite/versioned_tables.h"

namespace kob::sqlite {
namespace {

int32_t create(Session& s, std::u16string_view table, std::u16string_view index, bool unique,
               const std::string& columns) {
  if (int32_t status = check_users_table(s, table)) return status;
  Statement found = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ? COLLATE NOCASE");
  if (found.bind(1, index).step()) return GXE_INDEX_EXISTS;
  found.reset();
  const VersionedPtr versions = versioned_table(s, table);
  if (versions && unique) return GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION;
  const int32_t status = s.run((std::string("CREATE ") + (unique ? "UNIQUE " : "") + "INDEX " +
                                quoted(index) + " ON " + quoted(table) + " (" + columns + ")")
                                   .c_str());
  return status || !versions ? status : copy_index(s, *versions, index);
}

std::string ordered(std::u16string_view column, bool ascending) {
  return quoted(column) + (ascending ? " ASC" : " DESC");
}

// "a, b" as it comes from the caller. A comma in double quotes belongs to a name.
std::string ordered_list(std::u16string_view names, bool ascending) {
  std::string list;
  while (!names.empty()) {
    bool is_quoted = false;
    size_t end = 0;
    for (; end < names.size() && (is_quoted || names[end] != u','); ++end)
      is_quoted ^= names[end] == u'"';
    std::u16string name(names.substr(0, end));
    GXS_RemoveSpaces(name.data());
    GXS_strip_delimiters(name.data());
    list += (list.empty() ? "" : ", ") + ordered(name.c_str(), ascending);
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return list;
}

// --- Descriptions ---

struct Index {
  std::u16string name;
  bool unique;
  std::vector<std::u16string> columns;
  std::vector<int32_t> ascending;
};

std::vector<Index> indexes_of(Session& s, std::u16string_view table) {
  std::vector<Index> indexes;
  Statement row = s.database.prepare(
      "SELECT name, \"unique\" FROM pragma_index_list(?) WHERE name NOT GLOB 'kob_*' AND name NOT "
      "GLOB 'sqlite_autoindex_*' AND NOT partial ORDER BY seq DESC");
  // A record has room for columns only. Without its expressions or its condition an index would be
  // another one, which could refuse rows that this one takes.
  Statement column = s.database.prepare(
      "SELECT name, \"desc\" FROM pragma_index_xinfo(?1) WHERE key AND NOT EXISTS (SELECT 1 FROM "
      "pragma_index_xinfo(?1) WHERE key AND name IS NULL)");
  row.bind(1, table);
  while (row.step()) {
    Index index{row.text(0), row.number(1) != 0, {}, {}};
    column.reset();
    column.bind(1, index.name);
    while (column.step()) {
      index.columns.push_back(column.text(0));
      index.ascending.push_back(column.number(1) == 0);
    }
    if (!index.columns.empty()) indexes.push_back(std::move(index));
  }
  return indexes;
}

int32_t write(CHANLSYS* channel, std::vector<Index>& indexes) {
  std::vector<GX_INDEX_DEF> records(indexes.size());
  std::vector<std::vector<WChar*>> names(indexes.size());
  for (size_t i = 0; i < indexes.size(); ++i) {
    for (std::u16string& column : indexes[i].columns) names[i].push_back(column.data());
    records[i].num_columns = static_cast<int16_t>(names[i].size());
    records[i].column_names = names[i].data();
    put(records[i].index_name, std::u16string_view(indexes[i].name).substr(0, 302));
    records[i].unique = indexes[i].unique;
    records[i].ascending = indexes[i].ascending.data();
  }
  return CH_write_index_def(channel, static_cast<int16_t>(records.size()), records.data());
}

int compare(void*, int a_bytes, const void* a, int b_bytes, const void* b) {
  return GXS_wstrfoldcasecmp(static_cast<const WChar*>(a), a_bytes / 2,
                             static_cast<const WChar*>(b), b_bytes / 2);
}

}  // namespace

void add_collation(Session& s) {
  sqlite3_create_collation(s.database.get(), "icufoldcase", SQLITE_UTF16_ALIGNED, nullptr, compare);
}

void create_index(Session& s) {
  const std::u16string table = read_table(s), columns = s.read_dynamic_text();
  const bool unique = s.read<int32_t>() != 0, ascending = s.read<int32_t>() != 0;
  const std::u16string index = s.read_dynamic_text();
  s.read_dynamic_text();  // where the index is to lie; there is only one place
  s.answer(create(s, table, index, unique, ordered_list(columns, ascending)));
}

void create_indexes(Session& s) {
  const std::u16string table = read_table(s);
  s.read<int16_t>();  // the list tells it again
  int16_t count = 0;
  GX_INDEX_DEF* indexes = nullptr;
  if (!s.is_lost()) s.check(CH_read_index_def(s.channel(), &count, &indexes));
  s.read_dynamic_text();
  const int32_t status = s.is_lost() ? 0 : s.whole([&] {
    int32_t failed = GXE_SUCCESS;
    for (int16_t i = 0; i < count && !failed; ++i) {
      std::string columns;
      for (int16_t c = 0; c < indexes[i].num_columns; ++c)
        columns += (c ? ", " : "") +
                   ordered(view(indexes[i].column_names[c]), indexes[i].ascending[c] != 0);
      failed = create(s, table, view(indexes[i].index_name), indexes[i].unique != 0, columns);
    }
    return failed;
  });
  free_indexes(count, indexes);
  s.answer(status);
}

void delete_index(Session& s) {
  const std::u16string table = read_table(s), index = s.read_dynamic_text();
  Statement found = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ?1 COLLATE NOCASE AND name NOT "
      "GLOB 'kob_*' AND (?2 = '' OR tbl_name = ?2 COLLATE NOCASE)");
  if (!found.bind(1, index).bind(2, table).step()) return s.answer(GXE_INDEX_NOT_FOUND);
  found.reset();
  const VersionedPtr versions = versioned_table(s, table);
  const std::string copy =
      versions ? "DROP INDEX IF EXISTS " + quoted(index_of_changes(*versions, index)) + ";" : "";
  s.answer(s.run((copy + "DROP INDEX " + quoted(index)).c_str()));
}

void describe_indexes(Session& s) {
  const std::u16string table = read_table(s);
  s.database.notice_changed_tables();
  const Statement found = s.database.prepare("SELECT 1 FROM " + quoted(table));
  if (!found.ok()) return s.answer(s.dbms_error());
  std::vector<Index> indexes = indexes_of(s, table);
  s.answer(GXE_SUCCESS);
  if (!s.is_lost()) s.check(write(s.channel(), indexes));
}

void rebuild_indexes(Session& s) {
  constexpr int32_t kSpatial = 2, kAll = 16;
  const std::u16string table = read_table(s);
  const int32_t mask = s.read<int32_t>();
  GX_REGINFO registration{};
  if (mask && !s.is_lost()) s.check(CH_read_registration(s.channel(), &registration));
  if (s.is_lost()) return;
  s.answer(s.whole([&] {
    const bool of_columns = !mask || (mask & kAll);
    const int32_t status = of_columns ? s.run(("REINDEX " + quoted(table)).c_str()) : 0;
    return status || !(mask & kSpatial) ? status : fill_indexes(s, table);
  }));
}

const Commands kCommands = {
    {Command::TableCreateLongIndex, create_index},
    {Command::TableCreateIndexes, create_indexes},
    {Command::TableDeleteIndex, delete_index},
    {Command::TableDescribeIndexes, describe_indexes},
    {Command::TableRebuildIndex, rebuild_indexes},  // also the spatial ones
    {Command::TableCreateRecursiveIndexes, refuse<Text, int16_t>},
    {Command::TableDeleteRecursiveIndexes, refuse<Text, int16_t>},
};

}  // namespace kob::sqlite
