// Tables gathered into cells for small scales. No table has such cells here.
#include <cstdlib>

#include "client/base/system/arrays.h"
#include "client/protocol/analysis_record.h"
#include "client/protocol/table_record.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {

template <>
void skip<GX_AGGREGATELODINFO>(Session& s) {
  GX_AGGREGATELODINFO cells{};
  if (!s.is_lost()) s.check(CH_read_aggregate_lod(s.channel(), &cells));
  GXS_free_aggregate_lod_struct(&cells, 1);
}
// A list of them.
template <>
void skip<GX_STAT_DESC>(Session& s) {
  int16_t count = 0;
  GX_STAT_DESC* statistics = nullptr;
  if (!s.is_lost()) s.check(CH_read_stat_desc(s.channel(), &count, &statistics));
  std::free(statistics);
}

void has_cells(Session& s) {
  s.read_dynamic_text();
  s.answer(GXE_SUCCESS, int16_t{0}, int32_t{0});
}

const Commands kCommands = {
    {Command::AggregateIsEnabled, has_cells},
    {Command::AggregateEnableLod, refuse<GX_AGGREGATELODINFO, Text>},
    {Command::AggregateEnableLodExtended, refuse<GX_AGGREGATELODINFO, Text, Text>},
    {Command::AggregateGenerateLodQuery, refuse<Text, int32_t, int32_t, GX_STAT_DESC, Text, Text,
                                                Text, int16_t, int32_t, int32_t, int32_t>},
    {Command::AggregateQueryIsDynamic,
     refuse<Text, int32_t, int32_t, int32_t, int16_t, GX_STAT_DESC>},
    {Command::AggregateDisableLod, refuse<Text>},
    {Command::AggregateDescribe, refuse<Text, GX_AGGREGATELODINFO>},
    {Command::AggregateUpdateStats, refuse<Text, Text, GX_AGGREGATELODINFO>},
    {Command::AggregateGetFieldLodStats,
     refuse<Text, GX_STAT_DESC, int32_t, int32_t, int32_t, int32_t, Text, int32_t>},
};

}  // namespace kob::sqlite
