// Whoever may read a table may have views and functions of his own on what lies beside it.
// PostgreSQL then neither drops a column that these name nor gives it another type, and the table's
// owner, who has changed his own columns, may not know whose they are. So such a column stays for
// them as it was, under another name, and one of the new type takes its place.
//
// Beside edits it is called kob_kept_... from then on: whoever compares the columns there with
// those of the table leaves these out.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_KEPT_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_KEPT_COLUMNS_H_

#include <string>

namespace kob::store {

std::string kept_columns_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_KEPT_COLUMNS_H_
