// Columns of shapes, as PostGIS declares them: geometry(MultiPolygonZ,4326).
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_TYPE_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_TYPE_H_

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "base/feature/ewkb.h"
#include "server/store/layers/layers.h"

namespace kob::store {

struct ShapeType {
  std::u16string column;
  int64_t place = 0;          // its attnum
  uint32_t type = 0;          // as in well-known binary: 1 to 6 or 9 to 12; 0 for all
  uint32_t dimensions = 0;    // that all its shapes have: GX_3D_MASK, GX_MEASURE_MASK
  uint32_t found = 0;         // the same of its first rows, where others may differ
  bool has_parts = false;     // its first rows are all of types for several, however many they have
  bool is_closed = false;     // to shapes of other dimensions
  int32_t srid = 0;           // of the column, or the one that most of its first rows have
  bool names_srid = false;    // the column takes no shapes of other systems
  bool has_one_srid = false;  // the first rows agree, too, where there are any
  bool is_geography = false;
  bool has_extras = false;  // in a column beside it (shape_extras.h)
  // So long its rows are taken for what the first ones were.
  std::chrono::steady_clock::time_point until = std::chrono::steady_clock::time_point::max();
  int64_t looked_in = 0;  // ... and in this command (Session::num_commands)
};
// Those of a table or a view, in the order of its columns.
std::vector<ShapeType> shape_types_of(Session& s, std::u16string_view table);
// Such a column is there now, which other programs may have made or renamed a moment ago.
void notice_shapes(Session& s, std::u16string_view table, std::u16string_view column,
                   int64_t place);
// What the first rows have told, when that was some time ago.
void forget_guesses(Session& s, std::u16string_view table);
// Before they are wanted of all layers: asks for them at once.
void ask_for_shape_types(Session& s);
// That of a layer's column; nothing for one that is none.
std::optional<ShapeType> shape_type_of(Session& s, const GX_LAYERINFO& layer);

// For the shapes that a layer takes: "MultiPolygonZ".
std::string type_of_shapes(uint32_t eflags);
// The reverse, for a column that other programs have made.
uint32_t eflags_of(const ShapeType& type);
// Those of a layer whose column has this type by now. It may take fewer shapes than the column, but
// none that this refuses.
uint32_t eflags_within(const ShapeType& type, uint32_t eflags);

// The number by which PostGIS and all that use it know the system of a reference; 0 for one that
// `spatial_ref_sys` has not.
int32_t srid_of(Session& s, const GX_COORDREF& coordref);
// The system with such a number as text, or an empty one.
std::u16string text_of_common_srid(Session& s, int32_t srid);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_TYPE_H_
