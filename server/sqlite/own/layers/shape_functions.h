// SQL functions on the shapes of layers, for the statements that applications write with the pieces
// of sql_fragments.cpp and analyses.cpp. Views may call them, too.
//
//   kob_shape(shape, property, layer)            what GX_SHAPE_ATTRIBUTE_... names, or NULL
//   kob_meets(shape, other, layer, relation)     1 or 0; the relation is a pattern of nine
//                                                characters, or the number of an Operation. Where
//                                                the plane goes around the earth it has no end
//   kob_taken(shape, layer, to, distance, unit)  in the coordinates of another layer, with a buffer
//                                                around it when there is a distance
//   kob_variance(number), kob_deviation(number)  of a sample
//
// Shapes are in the layer's coordinates: as rows have them, or as text ("POINT (1 2)"), which may
// reach beyond what rows can hold. kob_taken gives a text for such a one.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_FUNCTIONS_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_FUNCTIONS_H_

#include "client/shape/shape.h"
#include "server/store/session/session.h"

namespace kob::store {

// As the records of analyses number them.
enum class Operation {
  kEnvelopes = 0,
  kBuffer = 1,
  kIntersects = 2,
  kTouches = 3,
  kOverlaps = 4,
  kCrosses = 5,
  kWithin = 6,
  kContains = 7,
  kNone = 8
};

// A shape that a statement has as text.
struct TextShape {
  OwnCoordref roomy;  // its reference, when that of the layer can't hold it
  OwnShape shape;

  int32_t read(const WChar* text, const GX_COORDREF& layer);
};

void add_shape_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_FUNCTIONS_H_
