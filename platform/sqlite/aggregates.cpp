// Tables gathered into cells for small scales. No table has such cells here.
#include "platform/server/records.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {

void has_cells(Session& s) {
  s.read_dynamic_text();
  s.answer(GXE_SUCCESS, int16_t{0}, int32_t{0});
}

const Commands kCommands = {
    {Command::AggregateIsEnabled, served<has_cells>},
    {Command::AggregateEnableLod, refuse<GX_AGGREGATELODINFO, Text>},
    {Command::AggregateEnableLodExtended, refuse<GX_AGGREGATELODINFO, Text, Text>},
    {Command::AggregateGenerateLodQuery, refuse<Text, int32_t, int32_t, StatisticsList, Text, Text,
                                                Text, int16_t, int32_t, int32_t, int32_t>},
    {Command::AggregateQueryIsDynamic,
     refuse<Text, int32_t, int32_t, int32_t, int16_t, StatisticsList>},
    {Command::AggregateDisableLod, refuse<Text>},
    {Command::AggregateDescribe, refuse<Text, GX_AGGREGATELODINFO>},
    {Command::AggregateUpdateStats, refuse<Text, Text, GX_AGGREGATELODINFO>},
    {Command::AggregateGetFieldLodStats,
     refuse<Text, StatisticsList, int32_t, int32_t, int32_t, int32_t, Text, int32_t>},
};

}  // namespace kob::sqlite
