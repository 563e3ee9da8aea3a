// What SQL says of the shapes of a layer, in the functions of PostGIS. What PostGIS has no words
// for are functions in the server's schema, which views and other programs may call, too:
//
//   kob_entity_type(shape, lines)     GX_POINT and its like, with GX_MULTIPART for several parts.
//                                     `lines`: those that the layer takes, in its flags
//   kob_shape_type(shape, lines)      the bit of that type in a mask of types
//   kob_num_points(shape)             with the separators between its parts
//   kob_length(shape)                 of lines, or around areas
//   kob_height(shape, is_least)       the least height or the greatest; NULL without any
//   kob_measure(shape, is_least)      the same of measures
//   kob_boxes_meet(shape, other)      of their envelopes, to the last digit
//   kob_relates(shape, other, pattern)  as ST_Relate, by the index; without a pattern as
//                                     kob_boxes_meet
//   kob_relates_around(shape, other, pattern, turn, low, high)
//                                     the same where the plane goes around the earth
//   kob_in_plan(shape)                as relations take it: of lines that go straight down their
//                                     points, and NULL for the surface of a body
//   kob_turned(shape, turn, middle)   all that have the same places there, as an array
//   kob_in_frame(shape, other, turn)  both as they lie to each other on the earth: in one piece,
//                                     also when others keep them cut where the plane ends
//   kob_unrolled(shape, turn)         of short edges, whose degrees jump where they begin again
//   kob_anno_text(ewkb, extras)       of a shape without an srid, see shape_extras.h
//   kob_hash(kob_part(value) || ...)  the numbers that SQLite's server gives for whole numbers and
//                                     texts. Clients keep them, so they must never become others
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_SQL_H_

#include <string>
#include <vector>

#include "server/store/layers/layers.h"

namespace kob::store {

// Makes those that need no PostGIS, and lets the entries of layers follow their columns.
std::string shape_data_sql();
// Makes the others, or makes them anew, where PostGIS is there.
std::string shape_functions_sql();
// Refuses when they are not there: somebody who owns the store has to open it, with PostGIS.
int32_t need_shape_functions(Session& s);

// `shape` is the column as the statement calls it. Without a layer lines may be of both types.
std::string type_sql(const Layer* layer, const std::string& shape);
std::string type_mask_sql(const Layer& layer, const std::string& shape);
// A condition with a marker, which takes a shape as text. Without a pattern it compares envelopes.
std::string filter_sql(Session& s, const Layer& layer, const std::string& shape,
                       const std::u16string& pattern);
// `table` is what stands before the column of the shapes, with its dot, or nothing. Empty for a
// property that shapes don't have.
std::string property_sql(const Layer& layer, const std::string& table, const std::string& shape,
                         int32_t property);
// ST_Translate and ST_Scale of PostGIS are SQL that calls others with whole numbers, for which a
// function of somebody else may fit better. These call what is written in C.
std::string moved_sql(const std::string& shape, const std::string& x, const std::string& y);
std::string scaled_sql(const std::string& shape, double x, double y);
// With all arguments: where one is left out, a function without it makes the call ambiguous.
std::string lines_of_arcs_sql(const std::string& shape);
std::string with_heights_and_measures_sql(const std::string& shape);
std::string hash_sql(const std::vector<std::string>& columns);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_SQL_H_
