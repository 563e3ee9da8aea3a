// What this server does not have yet. Clients are told so; a command that nobody knows would cost
// them the connection.
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

void list_no_indexes(Session& s) {
  s.read_text();
  s.answer(GXE_SUCCESS, int16_t{0});
}

}  // namespace

const Commands kCommands = {
    {Command::TableCreateFulltextIndex, refuse<Text, GX_FULLTEXTINDEXINFO>},
    {Command::TableDeleteFulltextIndex, refuse_with<GXE_NO_FULLTEXT_INDEX, Text, Text>},
    {Command::TableDescribeFulltextIndexes, served<list_no_indexes>},
    {Command::TableDescribeFulltextIndexedColumns, refuse_with<GXE_NO_FULLTEXT_INDEX, Text>},
    {Command::TableGetFulltextSql, refuse_with<GXE_NO_FULLTEXT_INDEX, Text, Text>},
    {Command::FulltextCatalogCreate, allow<Text, Text>},
    {Command::FulltextCatalogList, deny<>},
};

}  // namespace kob::store
