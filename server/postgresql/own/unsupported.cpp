// What this server does not have yet. Clients are told so; a command that nobody knows would cost
// them the connection.
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

void refuse_hash(Session& s) {
  for (int16_t left = s.read<int16_t>(); left > 0; --left) s.read_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}
void refuse_spatial_filter(Session& s) {
  constexpr int32_t kPattern = 8;
  s.read_text();
  s.read<int32_t>();
  if (s.read<int32_t>() == kPattern) s.read_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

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

    {Command::GenerateSpatialAnalysisSql, refuse<GX_DBANALYSISINFO*>},
    {Command::GenerateSpatialJoinSql, refuse<GX_DBSPATIALJOININFO*>},
    {Command::MaterializeSpatialAnalysisSql, refuse<Text, Text, int16_t>},
    {Command::CalculateFieldValue, refuse<GX_DBCALCULATEFIELDINFO*>},

    {Command::IsSpatialOperationAllowed, refuse<Text, Text, int32_t>},
    {Command::GetSpatialFunction, refuse<int32_t, int32_t, int32_t>},
    {Command::GetSpatialFilterSql, served<refuse_spatial_filter>},
    {Command::LayerShapeAttributeName, refuse<>},
    {Command::LayerShapeAttrNameResolve, refuse<Text, Text, int32_t>},
    {Command::GetEntityFilterSql, refuse<Text, int32_t, int32_t>},
    {Command::GetSRIDShapeTypeFilterSql, refuse<Text, int32_t, int32_t, int32_t>},
    {Command::GetOidHashSql, served<refuse_hash>},
};

}  // namespace kob::store
