// Descriptions of rows, features, layers, rasters and XML for human readers, as the tools for
// export files print them.
//
// All write on a stream; for a null one on that of GXS_list_set_output, or else standard error.
// Wide texts go through the caller's converter, which may be null. What a printer is given no
// record for it leaves out.
#ifndef KOB_CLIENT_TRACE_DESCRIBE_H_
#define KOB_CLIENT_TRACE_DESCRIBE_H_

#include <stdio.h>

#include <string>

#include "base/system/codepage.h"
#include "base/system/text.h"
#include "kob.h"

GX_API int32_t GXS_list_set_output(FILE* stream);

// --- Rows and columns

// The value of a column as a stream holds it (GX_STREAM_ROW), and a line end.
GX_API void GXS_list_attr_value(FILE* stream, int32_t type, const void* value,
                                GXW_strcnv* converter);
// -1 without values.
GX_API int32_t GXS_list_attr_data_record(FILE* stream, int16_t count, const GX_COLUMN_DEF* columns,
                                         const void* const* values, const int16_t* indicators,
                                         GXW_strcnv* converter);
GX_API int32_t GXS_list_attr_data_recordA(FILE* stream, int16_t count,
                                          const GX_COLUMN_DEF_A* columns, const void* const* values,
                                          const int16_t* indicators);
GX_API int32_t GXS_list_attr_schema(FILE* stream, const GX_COLUMN_DEF* column,
                                    GXW_strcnv* converter);
GX_API int32_t GXS_list_attr_schemaA(FILE* stream, const GX_COLUMN_DEF_A* column);
// -1 without columns where some are announced.
GX_API int32_t GXS_list_attr_schema_list(FILE* stream, int16_t count, const GX_COLUMN_DEF* columns,
                                         GXW_strcnv* converter);
GX_API int32_t GXS_list_attr_schema_listA(FILE* stream, int16_t count,
                                          const GX_COLUMN_DEF_A* columns);
GX_API int32_t GXS_list_colnames(FILE* stream, int16_t count, const char* const* names);
GX_API int32_t GXS_list_colnamesW(FILE* stream, int16_t count, const WChar* const* names,
                                  GXW_strcnv* converter);
// A column on one line, valid until the thread's next call.
GX_API const char* GXS_column_def_str(const GX_COLUMN_DEF* column);

// --- Features and layers

// `eflags` tells whether z and measures matter, 0 that both do. Level 1 adds what is derived from
// the units, level 2 lines for what is missing.
GX_API int32_t GXS_list_coordref_sysunits(FILE* stream, const GX_COORDREF* coordref, int32_t eflags,
                                          int32_t level);
GX_API void GXS_list_feature(FILE* stream, const GX_SHAPE* shape, const GX_LAYERINFO* layer,
                             GXW_strcnv* converter);
GX_API int32_t GXS_list_layer_info(FILE* stream, const GX_LAYERINFO* layer, GXW_strcnv* converter);
GX_API int32_t GXS_list_layer_stats(FILE* stream, const GX_LAYER_STATS* stats, int32_t null_count);

// --- Rasters

typedef struct GXS_COMPRESSION_PROPERTY {
  int32_t kind; /* 1 quality, 2 bit rate */
  union {
    int32_t quality;
    double bit_rate;
  };
} GXS_COMPRESSION_PROPERTY;

typedef struct GXS_RASTER_TILE_STATS {
  int32_t num_tiles;
  int32_t min_size, max_size; /* bytes */
  double avg_size;
} GXS_RASTER_TILE_STATS;

typedef struct GXS_RASTERCOLUMN_STATS {
  int32_t num_nulls, num_images, num_bands, num_tiles;
  int32_t min_raster_id, max_raster_id;
  double avg_bands;                       /* of an image */
  double avg_band_width, avg_band_height; /* pixels */
  double avg_tiles;                       /* of a band */
  double avg_tile_width, avg_tile_height;
  double avg_tile_size;  /* bytes */
  double avg_pixel_size; /* bits */
  GX_ENVELOPE envelope;
} GXS_RASTERCOLUMN_STATS;

// Valid until the thread's next call.
GX_API const char* GXS_rasattr_compression_property_str(const GXS_COMPRESSION_PROPERTY* property);
// Takes dimensions and origins over from the first band. GXE_INVALID_PARAMETER without one.
GX_API int32_t GXS_rasterattr_set_from_bands(GX_RASTERATTR* raster, int32_t reserved);
// `properties` leads to an array with one entry per band, or is null.
GX_API void GXS_list_rasterbands(FILE* stream, const GX_RASTERATTR* raster,
                                 const GXS_COMPRESSION_PROPERTY* const* properties,
                                 const char* indent);
// All but the id only when asked for; the record then takes over what its first band says.
GX_API void GXS_list_rasattr_info(FILE* stream, GX_RASTERATTR* raster, int32_t full,
                                  const char* indent);
GX_API void GXS_list_rasband_info(FILE* stream, const GX_RASBANDINFO* bands,
                                  const GXS_COMPRESSION_PROPERTY* properties, int32_t count,
                                  const char* indent);
GX_API void GXS_list_raster_tile_stats(FILE* stream, const GXS_RASTER_TILE_STATS* stats,
                                       const char* indent);
GX_API void GXS_list_rastercolumn_info(FILE* stream, const GX_RASCOLINFO* column,
                                       const char* indent, GXW_strcnv* converter);
GX_API void GXS_list_rastercolumn_stats(FILE* stream, const GXS_RASTERCOLUMN_STATS* stats,
                                        const char* indent);

// --- XML

GX_API void GXS_list_xmlcolumn_info(FILE* stream, const GX_XMLCOLUMNINFO* column,
                                    const char* indent, GXW_strcnv* converter);
GX_API void GXS_list_xmlindex_info(FILE* stream, const GX_XMLINDEXINFO* index, const char* indent,
                                   GXW_strcnv* converter);
GX_API void GXS_list_xmltag_info(FILE* stream, const GX_XMLTAGINFO* tag, const char* indent,
                                 GXW_strcnv* converter);
GX_API void GXS_list_xmltag_list(FILE* stream, const GX_XMLTAGINFO* tags, int32_t count,
                                 int32_t verbose, const char* indent, GXW_strcnv* converter);
// One tag a line, each level `step` columns further in; 0 means 2.
GX_API void GXS_list_xml_document(FILE* stream, const GX_XMLDOC* document, int32_t step,
                                  const char* indent);

namespace kob::trace {

// The stream to write on.
FILE* output(FILE* given);
// A wide text through a caller's converter. A template takes fields with their real room.
std::string converted(GXW_strcnv* converter, TextView text);
template <size_t N>
std::string converted(GXW_strcnv* converter, const WChar (&field)[N]) {
  return converted(converter, view(field));
}

// What only the raster folder knows of a band. It sets these at start; until then their lines are
// missing. Status 0 when the answer is there.
struct RasterAnswers {
  int32_t (*tile_origin)(const GX_RASBANDINFO* band, double* x, double* y);
  int32_t (*colormap)(const GX_RASBANDINFO* band, int32_t* type, int32_t* data_type,
                      int32_t* count);
};
extern RasterAnswers raster_answers;

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_DESCRIBE_H_
