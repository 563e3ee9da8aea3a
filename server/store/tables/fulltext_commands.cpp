// Questions about full-text indexes. Each database makes and searches them in its own way
// (own/tables/fulltext.h).
#include "own/tables/fulltext.h"
#include "server/common/records.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

void list_fulltext_columns(Session& s, const TableName& table) {
  const FulltextIndex index = find_fulltext_index(s, table);
  s.answer(index.columns.empty() ? why_not_found(s, GXE_NO_FULLTEXT_INDEX) : GXE_SUCCESS,
           static_cast<int16_t>(index.columns.size()));
  for (const std::u16string& column : index.columns) s.write(column.c_str());
}

void describe_fulltext_indexes(Session& s, const TableName& table) {
  FulltextIndex index = find_fulltext_index(s, table);
  const bool is_there = !index.columns.empty();
  s.answer(why_not_found(s, GXE_SUCCESS), int16_t{is_there});
  if (!is_there) return;
  std::vector<WChar*> names;
  for (std::u16string& column : index.columns) names.push_back(column.data());
  GX_FULLTEXTINDEXINFO record{};
  put(record.index_name, index.name);
  record.num_columns = static_cast<int16_t>(names.size());
  record.column_names = names.data();
  record.index_type = 1;
  record.sync_on_commit = 1;
  s.pass(CH_write_fulltextindexinfo, &record);
}

void get_fulltext_sql(Session& s, const TableName& table, const Text& query) {
  int32_t status = GXE_SUCCESS;
  const std::string sql = fulltext_condition(s, table, quoted_table(table), query, &status);
  s.answer(status, from_utf8(sql).c_str());
}

}  // namespace

const Commands kCommands = {
    {Command::TableDescribeFulltextIndexedColumns, served<list_fulltext_columns>},
    {Command::TableDescribeFulltextIndexes, served<describe_fulltext_indexes>},
    {Command::TableGetFulltextSql, served<get_fulltext_sql>},
    {Command::FulltextCatalogCreate, allow<Text, Text>},
    {Command::FulltextCatalogList, deny<>},
};

}  // namespace kob::store
