// SQL that puts shapes of several layers together.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_SHAPES_IN_SQL_H_
#define KOB_SERVER_SQLITE_OWN_SQL_SHAPES_IN_SQL_H_

#include "own/database/statement.h"
#include "server/store/layers/layers.h"

namespace kob::store {

class WordedText;

// In the file shapes are whole numbers, and only their layer knows what these mean. In the column
// of a layer with another reference they would lie elsewhere, and so would those of a UNION, which
// has one reference for all of its rows. So that is refused; nothing where all fits together.
//
//   INSERT INTO trees SELECT id, shape FROM lamps
//   UPDATE trees SET shape = (SELECT shape FROM lamps WHERE lamps.id = trees.id)
//   SELECT shape FROM trees UNION ALL SELECT shape FROM lamps
Failure refuse_moved_shapes(Session& s, const Prepared& statement);
// The layer from which a column of a result comes, where that is one of an attached store; or null.
LayerPtr layer_of_attached(Session& s, const Statement& result, int column);

// Conditions name a layer by its number in the store, also one that somebody has made for a table
// of the store and puts on that of an attached one. Where there are any of these each gets the
// layer of its column, as one of the session's own: no file has its number. Else "".
std::string with_found_layers(Session& s, const Prepared& statement, const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_SHAPES_IN_SQL_H_
