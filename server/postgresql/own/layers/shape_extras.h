// What PostGIS can't hold of a shape: its annotation and its CAD data. They lie in a second column
// beside that of the shapes, `shape_kob` beside `shape`, where the layer's flags ask for them.
//
//   offset  size  little-endian
//   0       4     FNV-1a of the geometry's bytes, without an srid. When another program has changed
//                 the shape they are others, and what follows belongs to none
//   4       4     size of the annotation's text
//   8             the text, in UTF-8
//           1     which of the two there are: byte 5 of the compressed feature (feature.h)
//           1     parts of the annotation: byte 6
//                 both as they stand in the compressed feature
//
// The column is written with its shape. A result that has both shows the shape alone
// (result_column.h), and so does whoever lists the columns of a table.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_EXTRAS_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_EXTRAS_H_

#include <string>
#include <string_view>
#include <vector>

#include "base/feature/sqlite_blob.h"
#include "server/store/layers/layers.h"

namespace kob::store {

inline constexpr std::string_view kExtrasEnding = "_kob";

inline bool has_extras(const GX_LAYERINFO& layer) {
  return layer.eflags & (GX_ANNO_MASK | GX_CAD_MASK);
}
// The name of the column beside that of a layer, in SQL. Empty for a layer without one.
std::string column_of_extras(const Layer& layer);
// What shapes may have in a table or a view whose column for that belongs to no layer: annotation,
// CAD data, or both.
uint32_t extras_found_in(Session& s, std::u16string_view table);
// Makes it where a layer needs it and the table lacks it.
int32_t make_extras_column(Session& s, const GX_LAYERINFO& layer);
// Gives it the name that belongs to a column of shapes which has been renamed.
int32_t follow_extras(Session& s);
// Behind "ALTER TABLE ... DROP COLUMN", for a column that may have one beside it.
std::string drop_extras_sql(Session& s, std::u16string_view table, std::u16string_view column);

// A piece of SQL that tells whether a column of a table (`a`, a row of pg_attribute) is of this
// kind.
std::string is_of_extras_sql(const Session& s);

// Adds the extras to a query for shapes that have some, as hidden columns. A query that computes
// its rows, as one with GROUP BY does, goes without them.
void ask_for_extras(Session& s, Statement* statement);
// The query of a new view, so that the view has them, too. `names` are those of its columns, or
// none.
std::string query_with_extras(Session& s, const std::string& query,
                              std::vector<std::u16string>* names);

// Those of a feature that is compressed, beside the geometry that is written. Empty without any.
void pack_extras(const GX_SHAPE& shape, std::string_view ewkb, std::string* packed);
// Gives a feature that was read from a geometry what belongs to it. The bytes are the feature's
// then.
void add_extras(std::string_view packed, std::string_view ewkb, StoredFeature* feature,
                std::string* bytes);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_EXTRAS_H_
