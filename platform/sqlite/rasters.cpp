// Rasters: SQLite keeps none. Their records are taken off the channel all the same.
#include "client/protocol/raster_record.h"
#include "kob/raster_band.h"
#include "kob/raster_column.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
namespace {

void refuse_raster_column(Session& s) {
  GX_RASCOLINFO* column = nullptr;
  s.check(GX_rascolinfo_create(&column));
  if (!s.is_lost()) s.check(CH_read_rastercolumn(s.channel(), column));
  GX_rascolinfo_free(column);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void refuse_raster_band(Session& s) {
  GX_RASBANDINFO* band = nullptr;
  s.check(GX_rasbandinfo_create(&band));
  if (!s.is_lost()) s.check(read_band(s.channel(), *band));
  GX_rasbandinfo_free(band);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

}  // namespace

const Commands kCommands = {
    {Command::RasterColumnDelete, refuse<Text, Text, int32_t>},
    {Command::RasterColumnGetById, refuse<int32_t>},
    {Command::RasterColumnGetByName, refuse<Text, Text>},
    {Command::RasterColumnGetList, deny<>},
    {Command::RasterColumnCreate, refuse_raster_column},
    {Command::RasterColumnAlter, refuse_raster_column},
    {Command::MigrateRasterStorage, refuse<Text, Text, Text>},
    {Command::RasterBandCreate, refuse_raster_band},
    {Command::RasterBandAlter, refuse_raster_band},
    {Command::RasterBandDelete, refuse<int32_t, int32_t>},
    {Command::RasterBandGetById, refuse<int32_t, int32_t>},
    {Command::RasterGetById, refuse<int32_t, int32_t>},
    {Command::RasterBandGetList, refuse<int32_t, int32_t>},
    {Command::RasterBandGetObject, refuse<int32_t, int32_t, int32_t, int32_t>},
    {Command::RasterAddBand, refuse<int32_t, int32_t, int32_t>},
    {Command::RasterDropBand, refuse<int32_t, int32_t, int32_t>},
};

}  // namespace kob::sqlite
