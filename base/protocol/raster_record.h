// Rasters, their bands and columns, and what a query wants of them.
#ifndef KOB_BASE_PROTOCOL_RASTER_RECORD_H_
#define KOB_BASE_PROTOCOL_RASTER_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/raster.h"

KOB_DECLARE_RECORD(raster, GX_RASTERINFO);
KOB_DECLARE_RECORD(raster_91, GX_RASTERINFO);

// Within a process the pointers that arrive lead into the sender's memory. The reader may use them
// while the sender waits for its answer, and must never free them. Over XDR `bands` and `callback`
// only say whether the sender has them, and the reader keeps its own of the others.
KOB_DECLARE_RECORD(rasterattr, GX_RASTERATTR);
KOB_DECLARE_RECORD(rasterattr_82, GX_RASTERATTR);

// A band comes without its objects (statistics, colormap and so on).
KOB_DECLARE_RECORD(rasterband, GX_RASBANDINFO);
KOB_DECLARE_RECORD(rasterband_91, GX_RASBANDINFO);
KOB_DECLARE_LIST_91(rasterband, GX_RASBANDINFO, int32_t);
// Bands with their objects, which the reader's records own. The writer's lose their metadata.
GX_API int32_t CH_write_rasterband_list(CHANLSYS* channel, GX_RASBANDINFO* bands, int32_t count);
GX_API int32_t CH_read_rasterband_list(CHANLSYS* channel, GX_RASBANDINFO* bands, int32_t* count);
namespace kob {
// One band with its objects.
GX_CLASS int32_t write_band(CHANLSYS* channel, GX_RASBANDINFO& band);
GX_CLASS int32_t read_band(CHANLSYS* channel, GX_RASBANDINFO& band);

// A raster that is stored, with its objects where the peer takes them. Those that the reader gets
// are its own, in place of those that it had. Of callbacks and records of bands only comes along
// that the sender has some.
int32_t write_attributes(CHANLSYS* channel, GX_RASTERATTR& raster);
int32_t write_old_attributes(CHANLSYS* channel, const GX_RASTERATTR& raster);  // for before 10.1
GX_CLASS int32_t read_attributes(CHANLSYS* channel, GX_RASTERATTR& raster,
                                 bool* has_bands = nullptr);
// A raster of more bands comes from a peer that is out of step.
constexpr int32_t kMostBands = 1 << 16;
}  // namespace kob

// The reader makes the constraint, to be given back with GXS_rasconstraint_free.
GX_API int32_t CH_write_rasconstraint(CHANLSYS* channel, const GX_RASCONSTRAINT* constraint);
GX_API int32_t CH_read_rasconstraint(CHANLSYS* channel, GX_RASCONSTRAINT** constraint);

// A column has the coordinate reference that came, or none; the reader makes one or frees its own.
KOB_DECLARE_RECORD(rastercolumn, GX_RASCOLINFO);
KOB_DECLARE_LIST(rastercolumn, GX_RASCOLINFO, int32_t);
KOB_DECLARE_RECORD(rastercolumn_91, GX_RASCOLINFO);
KOB_DECLARE_LIST_91(rastercolumn, GX_RASCOLINFO, int32_t);

#endif  // KOB_BASE_PROTOCOL_RASTER_RECORD_H_
