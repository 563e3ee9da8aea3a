#include "own/tables/row_key.h"

#include "own/session/names_of_session.h"
#include "server/store/session/names.h"
#include "server/store/tables/registered_ids.h"
#include "server/store/tables/relations.h"

namespace kob::store {

namespace {

// No column has this name, so that whoever needs ids is told that there are none.
constexpr char16_t kNone[] = u"kob_no_row_ids";

}  // namespace

std::u16string single_key(Session& s, std::u16string_view table) {
  const int64_t changes = changes_of(s, table);
  return s.database.keys.get(s.database.backend(), std::u16string(table), changes, [&] {
    Statement row =
        s.database.prepare(std::string(R"(
        SELECT attname FROM pg_catalog.pg_index
        JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND attnum = indkey[0]
        WHERE indrelid = to_regclass(?) AND indisunique AND indisvalid AND indnkeyatts = 1
        AND indpred IS NULL AND indexprs IS NULL AND attnotnull AND )") +
                           kHoldsWholeNumbers + " ORDER BY indisprimary DESC, indexrelid LIMIT 1");
    return row.bind(1, quoted_table(table)).step() ? row.text(0) : std::u16string(kNone);
  });
}

namespace {

std::u16string name_of_ids(Session& s, std::u16string_view table) {
  const RowIdColumn ids = row_id_column(s, table);
  return ids.type == GX_ROWID_NONE ? single_key(s, table) : ids.name;
}

bool is_of_kind(Session& s, std::u16string_view table, const char* condition) {
  Statement row = s.database.prepare(
      std::string("SELECT 1 FROM pg_catalog.pg_class WHERE oid = to_regclass(?) AND ") + condition);
  return row.bind(1, quoted_table(table)).step();
}

}  // namespace

std::string row_id_of(Session& s, std::u16string_view table) {
  return quoted(name_of_ids(s, table));
}
bool has_row_ids(Session& s, std::u16string_view table) {
  return name_of_ids(s, table) != kNone;
}

bool has_places(Session& s, std::u16string_view table) {
  return is_of_kind(s, table, "relkind IN ('r', 'm') AND NOT relhassubclass");
}

std::string place_of_rows(Session& s, std::u16string_view table, const std::string& name) {
  const std::string place = name + ".ctid";
  if (has_places(s, table)) return place;
  if (is_of_kind(s, table, "relkind IN ('r', 'p')"))
    return "(" + name + ".tableoid::text || " + place + "::text)";
  // Rows that are alike meet the same conditions. Of the table's own type somebody may have a cast.
  return "md5(ROW(" + name + ".*)::text)";
}

int32_t find_row_key(Session& s, std::u16string_view table, std::string* column) {
  *column = row_id_of(s, table);
  if (s.has_failed) return s.error_status;
  if (has_row_ids(s, table)) return GXE_SUCCESS;
  if (!exists(s, table)) return refuse_missing(s, table);
  return s.error(
      GXE_INVALID_ROW_ID_COLUMN, kMisuse,
      std::u16string(table) + u" has no registered row ids, and no key of whole numbers");
}

}  // namespace kob::store
