#include "server/store/tables/column_details.h"

#include "own/layers/shape_extras.h"

namespace kob::store {

std::vector<ColumnDetails> declared_details(Session& s, std::u16string_view table) {
  std::vector<ColumnDetails> columns;
  Statement row = s.database.prepare(
      std::string("SELECT pg_get_expr(adbin, adrelid), attgenerated <> '', EXISTS (SELECT 1 FROM "
                  "pg_catalog.pg_index WHERE indrelid = attrelid AND indisunique AND indpred IS "
                  "NULL AND indkey::text = attnum::text) FROM pg_catalog.pg_attribute a LEFT "
                  "JOIN pg_catalog.pg_attrdef ON adrelid = attrelid AND adnum = attnum WHERE "
                  "attrelid = to_regclass(?) AND attnum > 0 AND NOT attisdropped ORDER BY ") +
      is_of_extras_sql(s) + ", attnum");
  row.bind(1, quoted_table(table));
  while (row.step()) {
    ColumnDetails& column = columns.emplace_back();
    std::u16string sql = row.text(0);
    // A text comes with its type: 'none'::character varying.
    const size_t cast = sql.rfind(u"'::");
    if (sql.starts_with(u'\'') && cast != sql.npos && cast > 0) sql.resize(cast + 1);
    // What all databases have by another name.
    for (const char16_t* clock : {u"now()", u"transaction_timestamp()", u"LOCALTIMESTAMP"})
      if (sql == clock && !row.number(1)) sql = u"CURRENT_TIMESTAMP";
    (row.number(1) ? column.expression : column.default_value) = std::move(sql);
    column.is_unique = row.number(2) != 0;
  }
  return columns;
}

// PostgreSQL looks at it when the column is made.
int32_t fit_default(Session&, std::string*) {
  return GXE_SUCCESS;
}

Key primary_key(Session& s, std::u16string_view table) {
  Key key;
  Statement row = s.database.prepare(
      "SELECT conname, attname FROM pg_catalog.pg_constraint CROSS JOIN unnest(conkey) WITH "
      "ORDINALITY AS part (number, place) JOIN pg_catalog.pg_attribute ON attrelid = conrelid AND "
      "attnum = part.number WHERE conrelid = to_regclass(?) AND contype = 'p' ORDER BY part.place");
  row.bind(1, quoted_table(table));
  while (row.step()) {
    key.name = row.text(0);
    key.columns.push_back(row.text(1));
  }
  return key;
}

}  // namespace kob::store
