// The columns of a result, as PostgreSQL describes them.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_COLUMN_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_COLUMN_H_

#include <libpq-fe.h>

#include <string>
#include <vector>

#include "own/database/cell.h"

namespace kob::store {

struct ResultColumn {
  std::u16string name;
  std::string type;  // as columns.h knows it: "int4", "varchar(20)"
  Oid type_id = 0;
  int modifier = -1;  // of the type: what shapes it takes, and of which system
  Oid table = 0;      // from which it comes as it is, or 0
  int place = 0;      // ... and its column there, from 1
  int received = 0;   // its place in what PostgreSQL sends
  Form form = Form::kText;
  bool is_in_hex = false;  // it comes as a text, which is to be made bytes
  int extras = -1;         // the column with what a shape has besides (shape_extras.h)

  // Of the shapes of such a column, as PostGIS packs it into the modifier; 0 where it takes any.
  int32_t srid() const { return modifier < 0 ? 0 : modifier >> 8 & 0xfffff; }
};

struct ResultColumns {
  std::vector<ResultColumn> columns;
  int num_hidden = 0;  // the last ones: nobody sees them but who reads the shapes beside them
  bool are_binary = false;
};
// `geometry` and `geography` are the types that belong to PostGIS, whose numbers each database
// gives. By their names nobody knows them.
struct ShapeTypes {
  Oid geometry = 0, geography = 0;
  // Where all of PostGIS lies, as SQL takes it. Without it nobody can put anything there.
  std::string schema = "pg_catalog";
};
ResultColumns columns_of(const PGresult* description, const ShapeTypes& shapes);

// Numbers, dates and UUIDs have some bytes, too: a file that is bound for one would be read as if
// it were these. Types that aren't known here look at their bytes themselves.
bool takes_any_bytes(Oid type);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_COLUMN_H_
