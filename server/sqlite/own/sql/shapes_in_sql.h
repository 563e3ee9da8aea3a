// SQL that puts shapes of several layers together.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_SHAPES_IN_SQL_H_
#define KOB_SERVER_SQLITE_OWN_SQL_SHAPES_IN_SQL_H_

#include <string>

#include "own/database/statement.h"

namespace kob::store {

class Session;

// In the file shapes are whole numbers, and only their layer knows what these mean. In the column
// of a layer with another reference they would lie elsewhere, and so would those of a UNION, which
// has one reference for all of its rows. Compared with others they are equal where the shapes are
// not. So that is refused, through whatever functions, views and triggers they come; nothing where
// all fits together.
//
//   INSERT INTO trees SELECT id, shape FROM lamps
//   UPDATE trees SET shape = (SELECT max(shape) FROM lamps WHERE lamps.id = trees.id)
//   SELECT shape FROM trees UNION ALL SELECT shape FROM lamps
//   DELETE FROM trees WHERE shape IN (SELECT shape FROM lamps)
//
// A column without a layer may have shapes from anywhere. Once the store has layers with several
// references it goes with none of them, until somebody makes it a layer.
Failure refuse_moved_shapes(Session& s, const Prepared& statement);

// Before a client's statement runs: an empty column without a layer that gets shapes of one becomes
// a layer like that, as behind CREATE TABLE AS. So a backup knows where its shapes lie.
//
//   CREATE TABLE backup (id integer, shape geometry);
//   INSERT INTO backup SELECT id, shape FROM trees
//
// Where it can't be one, it stays what it is.
void keep_references(Session& s, const Prepared& statement);
// The same for shapes that a new table has from an expression, by the INSERT that has filled it:
// "CREATE TABLE backup AS SELECT id, coalesce(shape, former) AS shape FROM trees".
void keep_references_of_new(Session& s, const std::string& filled_by);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_SHAPES_IN_SQL_H_
