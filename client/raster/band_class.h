// Bands for server programs: as the functions of the flat interface, but they throw the status.
// Texts and objects that they give stay the record's.
#ifndef KOB_CLIENT_RASTER_BAND_CLASS_H_
#define KOB_CLIENT_RASTER_BAND_CLASS_H_

#include "base/raster/envelope.h"
#include "kob/raster_band.h"

class GX_CLASS clntRasterBand {
 public:
  using Band = GX_RASBANDINFO;

  static void handleInit(Band* band);
  static const WChar* getBandName(const Band* band);
  static void setBandName(Band* band, const WChar* name);
  static void getBandNumber(const Band* band, int32_t* number);
  static void getBandSize(const Band* band, int32_t* width, int32_t* height);
  static void getTileSize(const Band* band, int32_t* width, int32_t* height);
  static void getBlockOrigin(const Band* band, double* x, double* y);
  static void getExtent(const Band* band, GxEnvelope& extent);
  static int32_t getID(const Band* band);
  static void getID(const Band* band, int32_t* id);
  static int32_t getPixelType(const Band* band);
  static void getMaxLevel(const Band* band, int32_t* max_level, int32_t* skips_level1);
  static const char* getCompressionName(const Band* band);  // "NONE", "LZ77", "JPEG", "JP2"
  static bool isOriginSet(const Band* band);
  // Copies of bands that came with a row, in an array of their own with pointers to them. They
  // fetch the rest on the connection.
  static void duplicateList(int32_t count, const Band* bands, Band*** list, Band** copies,
                            int32_t column_id, GX_CONNECTION* connection);
  // Sends a band that was changed.
  static void alter(GX_CONNECTION* connection, const Band* band);

  // `check` has no meaning for setters; without it the others take any record for a live one.
  static RasterColormap* getColormap(Band* band);
  static void getColormap(Band* band, int32_t* type, int32_t* data_type, int32_t* count,
                          void** data);
  static void setColormap(Band* band, const RasterColormap* colormap, bool check);
  static void setColormap(Band* band, int32_t type, int32_t data_type, int32_t count,
                          const void* data, bool check);
  static bool hasColormap(const Band* band, bool check);

  static GxStatistics* getStatsAndHistogram(Band* band);
  static bool hasStats(const Band* band);
  static void setBinFunction(Band* band, int32_t function, int32_t num_bins,
                             const double* bin_table);
  static void setStatsMin(Band* band, double value);
  static void setStatsMax(Band* band, double value);
  static void setStatsMean(Band* band, double value);
  static void setStatsStddev(Band* band, double value);
  static void setStatsHistogram(Band* band, int32_t function, int32_t num_bins,
                                const double* bin_table, const double* histogram);
  static void setStatsCovariance(Band* band, int32_t count, const double* values);
  static void addIgnoreValue(Band* band, double value);
  static void setUpdateMask(Band* band);  // the statistics are new

  // Bits of what an alter is to send: statistics to be found, colormap, transformations.
  static void setStatsMask(Band* band, bool value);
  static void setStatsMask(int32_t& mask, bool value);
  static void setColormapMask(Band* band, bool value);
  static void setTransformMask(Band* band, bool value);

  static RasterXform* getTransformList(Band* band);
  static void setTransformList(Band* band, const GX_TRANSFORMINFO* const* list, int32_t pairs);
  static bool hasTransformList(const Band* band, bool check);
};

#endif  // KOB_CLIENT_RASTER_BAND_CLASS_H_
