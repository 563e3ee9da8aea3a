// Small helps for the geometry and the listings of rasters.
#ifndef KOB_BASE_RASTER_MISC_H_
#define KOB_BASE_RASTER_MISC_H_

#include "base/raster/envelope.h"
#include "base/system/kob_string.h"

class GX_CLASS RasterMisc {
 public:
  // -1, 0 or 1. Numbers that differ after their 13th digit are equal.
  static int32_t compare(double a, double b);
  // As exactly as coordinates of this magnitude can tell.
  static bool cellSizeEqual(double a, double b, double magnitude);

  // Moves an envelope of cell centres by less than half a cell onto the grid of an origin. The way
  // goes to `shift_x` and `shift_y`, where they are given and it is not 0.
  static void alignEnvelope(double origin_x, double origin_y, double cell_x, double cell_y,
                            GxEnvelope* envelope, int32_t columns, int32_t rows, double* shift_x,
                            double* shift_y);

  // What the last system call of the calling thread said.
  static void appendSystemError(KobString* text);
  // 14 digits behind the point without the zeros at the end, but for the first. `text` has 256
  // bytes; a number that is too long for it comes in its shortest form.
  static char* formatDouble(double value, char* text, bool padded);
  // Into a number behind blanks, which give the room; without enough it stays as it is. Gives the
  // text, or its first character that is no blank.
  static char* insertThousandsSeparators(char* text, bool skip_blanks);
};

#endif  // KOB_BASE_RASTER_MISC_H_
