// Codes, flag words and dates as words, for those who read a listing.
//
// Those that return a text return a constant one; a code that they don't know has a text, too.
// Those that write into a buffer name the room that it must have, terminator included.
#ifndef KOB_CLIENT_TRACE_VALUE_TEXTS_H_
#define KOB_CLIENT_TRACE_VALUE_TEXTS_H_

#include <string>

#include "kob.h"

GX_API const char* GXS_decode_entity(uint32_t type);
GX_API const char* GXS_get_col_type_str(int32_t type);
GX_API const char* GXS_get_rowid_type_str(int16_t type);
GX_API const char* GXS_get_interpolation_type_str(int32_t type);
GX_API const char* GXS_get_colormap_datatype_str(int32_t type);
GX_API const char* GXS_get_colormap_type_str(int32_t type);
GX_API const char* GXS_get_compression_type_str(int32_t type);
// The bit depth times 8, plus 1 for signed and 2 for floating point.
GX_API const char* GXS_get_pixel_type_str(int32_t code);
GX_API const char* GXS_get_bin_type_str(int32_t type);
GX_API const char* GXS_get_calcfield_type_str(int32_t type);
GX_API const char* GXS_get_spatialjoin_type_str(int32_t type);
GX_API const char* GXS_get_spatial_operation_str(int32_t operation);
GX_API const char* GXS_get_native_spatial_type_str(int32_t type);

// The shape types and features of a layer as letters, "npslaAc3+M", and back. GXE_INVALID_PARAMETER
// for another letter.
GX_API void GXS_decode_eflags(int32_t mask, char* text);  // 11
GX_API int32_t GXS_encode_eflags(const char* letters, uint32_t* mask);
GX_API void GXS_decode_privileges(int32_t privileges, char* text);                      // 31
GX_API void GXS_decode_layer_type(int32_t dbms_id, int32_t storage_flags, char* text);  // 64
// The spatial index as one writes it in a layer's definition: "SPIDX_GRID,100,FULL". The keyword
// form names the values: "SPIDX_GRID,GRID0=100,FULL".
GX_API void GXS_decode_spatial_index_parameters(int32_t type, double grid1, double grid2,
                                                double grid3, uint8_t flags, int32_t keyword_form,
                                                char* text);  // 160

// Dates by a pattern of strftime, in the "C" locale; `size` is the room of the text. Where they
// fit, the milliseconds stand behind the first two.
GX_API void GXS_juliandnstr(double day_number, char* text, int32_t size, const char* pattern);
GX_API void GXS_oledatestr(double ole_date, char* text, int32_t size, const char* pattern);
GX_API void GXS_timestr(int64_t seconds, char* text, int32_t size, const char* pattern);

namespace kob::trace {

// As strftime writes it, in the "C" locale.
std::string date_text(const GX_TM& date, const char* pattern);
// Whether all parts are as the C library has them, whose day of the year counts from 0.
bool is_c_date(const GX_TM& date);
// Null for a method that there is none of.
const char* search_method_text(int32_t method);
const char* statistic_text(int32_t type);

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_VALUE_TEXTS_H_
