// What a column is besides its name, and how that changes. Each database has it in its own way.
#ifndef KOB_SERVER_STORE_TABLES_COLUMN_CHANGES_H_
#define KOB_SERVER_STORE_TABLES_COLUMN_CHANGES_H_

#include <span>

#include "kob/column.h"
#include "server/store/session/session.h"
#include "server/store/tables/declared_columns.h"

namespace kob::store {

// Gives the column at this place another type, size or nulls. GXE_INVALID_COLUMN_TYPE when its
// values would lose their meaning, GXE_INVALID_COLUMN_VALUE when one of them does not fit. Other
// programs declare more than clients are told: what is wanted as it is described stays as it is.
int32_t change_declaration(Session& s, std::u16string_view table, int place,
                           const GX_COLUMN_DEF& present, const GX_COLUMN_DEF& column);
// Notes how many digits clients have given to the numbers of new columns, where their declarations
// don't have them.
int32_t note_digits(Session& s, std::u16string_view table, std::span<const GX_COLUMN_DEF> columns);
// A new column. What it has as a default the rows that are there get, too.
int32_t add_declared(Session& s, std::u16string_view table, std::u16string_view column,
                     const std::string& declaration);
// A new column without nulls, in which each row, old or new, has its own UUID.
int32_t add_uuids(Session& s, std::u16string_view table, std::u16string_view column);
int32_t make_unique(Session& s, std::u16string_view table, std::u16string_view column);
// GXE_DEPENDENT_OBJECTS while other tables refer to its values.
int32_t end_unique(Session& s, std::u16string_view table, std::u16string_view column);
// The default of new rows, for a column that is there by its name. Those that are there stay.
int32_t change_default(Session& s, std::u16string_view table, const GX_COLUMN_METADATA& column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_COLUMN_CHANGES_H_
