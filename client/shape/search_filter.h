// What a set of search conditions comes to for a spatial index, and search rectangles as areas for
// databases that compute on the globe.
#ifndef KOB_CLIENT_SHAPE_SEARCH_FILTER_H_
#define KOB_CLIENT_SHAPE_SEARCH_FILTER_H_

#include "kob/stream.h"

// The envelope, in system units, outside of which nothing can pass the filters; `nothing` is set to
// 1 when nothing can at all. A grid size, in system units, lets the filter that touches the fewest
// cells decide; without one (0) it is that of the smallest width and height.
//
// GXE_INVALID_FILTERS when no filter must hold, GXE_INVALID_FILTER_TYPE for one that must
// but has no shape.
GX_API int32_t GXS_analyze_filters(int16_t num_filters, const GX_FILTER* filters, int64_t grid_size,
                                   int32_t* nothing, GX_SYSTEM_ENVELOPE* envelope);

// The spatial types whose databases take an edge for the shortest way on the globe.
enum {
  GXS_SQL_SERVER_GEOGRAPHY = 1,
  GXS_POSTGIS_GEOGRAPHY = 15,
  GXS_BIGQUERY_GEOGRAPHY = 16,
  GXS_SNOWFLAKE_GEOGRAPHY = 18
};
// Turns a rectangle in degrees into an area that means the same there: its edges along the
// parallels have a point every 25 km, it keeps away from the poles and the date line, and one that
// is wider than half the globe comes in two parts where that is needed.
//
// The reference has a geographic system, whose description stands in its transmission text. The
// envelope is changed to what the area covers. `max_points`, or null, limits the points; when the
// area comes in two parts it is halved. Gives -999 without memory.
GX_API int32_t GXS_geog_type_search_envp_to_densify_shape(int32_t spatial_type,
                                                          const GX_COORDREF* coordref,
                                                          GX_ENVELOPE* envelope,
                                                          int32_t* max_points, GX_SHAPE* shape);

// 1 for a rectangle in degrees that covers the globe.
GX_API int32_t GXS_geog_envp_is_whole_world(const GX_ENVELOPE* envelope);

#endif  // KOB_CLIENT_SHAPE_SEARCH_FILTER_H_
