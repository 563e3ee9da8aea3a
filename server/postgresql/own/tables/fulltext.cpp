#include "own/tables/fulltext.h"

#include <algorithm>

#include "own/database/columns.h"
#include "own/session/catalogue.h"
#include "own/tables/text_search.h"
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/search_text.h"

namespace kob::store {
namespace {

// In no language: its words would lose their endings.
constexpr char kAsWritten[] = "'simple'::regconfig", kPreparation[] = "kob_store.kob_plain_words";

struct Index {
  std::string index;  // as SQL calls it
  std::u16string name;
  std::vector<SearchedColumn> columns;
};

// What words() makes, as PostgreSQL writes it. Indexes of earlier releases have kob_words().
constexpr char kIndexes[] = R"(
SELECT i.oid::regclass::text, coalesce(obj_description(i.oid, 'pg_class'), relname), attname,
  part[1], coalesce(part[2], '')
FROM pg_catalog.pg_index JOIN pg_catalog.pg_class i ON i.oid = indexrelid
  JOIN pg_catalog.pg_am ON pg_am.oid = relam AND amname = 'gin'
  CROSS JOIN generate_series(1, indnkeyatts) place
  CROSS JOIN regexp_match(pg_get_indexdef(indexrelid, place, true),
    '^to_tsvector\((''[^'']+''::regconfig), (?:(kob_store\.kob_(?:plain_)?words)\()?("(?:[^"]|"")+"|[^"(): ]+)(?:::[a-z ]+)?\)+$') part
  JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND quote_ident(attname) = part[3]
WHERE indrelid = to_regclass(?) AND indpred IS NULL ORDER BY indexrelid, place)";

// The first one, if there are several. It has no columns when there is none.
Index index_of(Session& s, std::u16string_view table) {
  Index index;
  Statement row = s.database.prepare(kIndexes);
  row.bind(1, quoted_table(table));
  while (row.step()) {
    const std::string name = to_utf8(row.text(0));
    if (index.columns.empty()) {
      index.index = name;
      index.name = row.text(1);
    }
    if (name == index.index)
      index.columns.push_back({row.text(2), to_utf8(row.text(3)), to_utf8(row.text(4))});
  }
  return index;
}

// Names of indexes are there once in a schema, and shorter than those that clients give. So
// PostgreSQL finds one by itself, and what the client calls it is a comment.
int32_t make_index(Session& s, std::u16string_view table, std::u16string_view name,
                   const std::vector<SearchedColumn>& columns) {
  std::string words;
  for (const SearchedColumn& column : columns) add_to(words, column.words(""));
  if (int32_t status =
          s.run(("CREATE INDEX ON " + quoted_table(table) + " USING gin (" + words + ")").c_str()))
    return status;
  return s.run(("COMMENT ON INDEX " + index_of(s, table).index + " IS " + as_value(name)).c_str());
}

int32_t drop_index(Session& s, const std::string& index) {
  return s.run(("DROP INDEX " + index).c_str());
}

int32_t prepare_store(Session& s) {
  const int32_t status = s.alone([&] { return make_catalogue(s); });
  return status ? status : check_store(s);
}

int32_t create_fulltext_index(Session& s, const TableName& table,
                              const GX_FULLTEXTINDEXINFO& wanted) {
  if (wanted.num_columns < 1) return GXE_INVALID_PARAMETER;
  if (!exists(s, table)) return s.heed(GXE_TABLE_NOT_FOUND);
  if (!index_of(s, table).columns.empty()) return GXE_INDEX_EXISTS;
  std::vector<SearchedColumn> columns;
  for (int16_t i = 0; i < wanted.num_columns; ++i) {
    const std::u16string name = column_name(s, table, view(wanted.column_names[i]));
    const auto declaration = declaration_in(s, table, name);
    if (!declaration) return s.heed(GXE_COLUMN_NOT_FOUND);
    if (!has_words(type_of(to_utf8(*declaration)).kob_type)) return GXE_INVALID_COLUMN_TYPE;
    columns.push_back({name, kAsWritten, kPreparation});
  }
  if (int32_t status = prepare_store(s)) return status;
  return s.whole([&] { return make_index(s, table, view(wanted.index_name), columns); });
}

// By the name of the table, that of the index, or both.
int32_t delete_fulltext_index(Session& s, const TableName& table, const Text& name) {
  if (!table.empty()) {
    const Index index = index_of(s, table);
    const bool is_it = name.empty() || is_same_word(index.name, name);
    return index.columns.empty() || !is_it ? s.heed(GXE_INDEX_NOT_FOUND)
                                           : drop_index(s, index.index);
  }
  std::string index;
  Statement row = s.database.prepare(
      "SELECT i.oid::regclass::text, coalesce(obj_description(i.oid, 'pg_class'), relname) AS name "
      "FROM pg_catalog.pg_class i JOIN pg_catalog.pg_am ON pg_am.oid = relam AND amname = 'gin' "
      "WHERE pg_get_indexdef(i.oid) LIKE '%to_tsvector%' AND pg_has_role(relowner, 'USAGE')");
  while (row.step())
    if (row.text(1) == name || (index.empty() && is_same_word(row.text(1), name)))
      index = to_utf8(row.text(0));
  return index.empty() ? s.heed(GXE_INDEX_NOT_FOUND) : drop_index(s, index);
}

}  // namespace

FulltextIndex find_fulltext_index(Session& s, std::u16string_view table) {
  const Index index = index_of(s, table);
  FulltextIndex found{index.name, {}};
  for (const SearchedColumn& column : index.columns) found.columns.push_back(column.name);
  return found;
}

int32_t release_from_fulltext(Session& s, std::u16string_view table, std::u16string_view column) {
  Index index = index_of(s, table);
  const size_t released = std::erase_if(
      index.columns, [&](const SearchedColumn& c) { return is_same_name(c.name, column); });
  if (!released || index.columns.empty()) return s.heed(GXE_SUCCESS);
  return s.whole([&] {
    const int32_t status = drop_index(s, index.index);
    return status ? status : make_index(s, table, index.name, index.columns);
  });
}

std::string fulltext_condition(Session& s, std::u16string_view table, const std::string& called,
                               std::u16string_view query, int32_t* status) {
  const std::vector<SearchedColumn> columns = index_of(s, table).columns;
  *status = columns.empty() ? s.heed(GXE_NO_FULLTEXT_INDEX) : check_text(query);
  if (*status) return "";
  const SearchCondition condition = search_condition(as_search(query), columns, called + ".");
  if (!condition.mistake.empty()) *status = s.error(GXE_DBMS_ERROR, kWrongSql, condition.mistake);
  return condition.sql;
}

// What becomes of a text before it is divided into words, so that these are the same as in every
// store. PostgreSQL takes "rivers/lakes" for a file, "lakes.ch" for an address and "<by>" for a
// tag, and finds no Zürich for who writes Zurich. And where the database has the language C it
// knows no letters beyond ASCII: then Москва is another word than москва, and „Haus“ has its quotes
// in it. Greek has a letter of its own for the end of words, which others are to find, too.
static std::string words_of(const std::string& text) {
  return R"(pg_catalog.regexp_replace(
    pg_catalog.regexp_replace(pg_catalog.normalize(pg_catalog.translate(
      pg_catalog.lower()" +
         text + R"( COLLATE pg_catalog."und-x-icu"), pg_catalog.chr(962),
      pg_catalog.chr(963)), 'NFD'), '[\u0300-\u036f]+', '', 'g'),
    '[[:punct:]!-/:-@[-`{-~\u0080-\u00a9\u00ab-\u00b1\u00b4\u00b6-\u00b8\u00bb\u00bf\u00d7\u00f7'
    '\u2000-\u206f\u20a0-\u20cf\u2190-\u245f\u2500-\u2bff\u3000-\u3004\u3008-\u3020]+', ' ', 'g'))";
}

// Of a document it is the texts between its tags, with blanks between them. xpath() writes them as
// XML: signs that mean something there by reference, and what stands as it is between marks.
constexpr char kTextsOfDocument[] = R"(pg_catalog.regexp_replace(pg_catalog.array_to_string(
    pg_catalog.xpath('//text()', CASE WHEN document IS DOCUMENT THEN document
      ELSE xmlelement(name content, document) END), ' '),
    '<!\[CDATA\[|&(amp|lt|gt|#13|#x0d);', ' ', 'gi'))";

// PostgreSQL writes functions in SQL into the statement, and takes their parts for cheap: it would
// make these words of all rows once more for a word that most of them have. These it calls, and
// knows what they cost. Open sessions remember indexes with the former text, and would search in
// none until they hear of a change.
//
// They name nothing of this schema. The owner of a table makes its index, also when a dump is
// restored, and that gives him the right to the schema only behind all indexes.
std::string fulltext_functions_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_words(words text) RETURNS text LANGUAGE plpgsql IMMUTABLE STRICT
PARALLEL SAFE COST 1000 AS $$
BEGIN
  RETURN )" +
         words_of("words") + R"(;
END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_words(document xml) RETURNS text LANGUAGE plpgsql IMMUTABLE STRICT
PARALLEL SAFE COST 2000 AS $$
BEGIN
  RETURN )" +
         words_of(kTextsOfDocument) + R"(;
END $$;
DO $$
DECLARE
  statement text;
BEGIN
  -- Only what an index computes has statistics of its own.
  FOR statement IN SELECT DISTINCT format('ALTER INDEX %s ALTER COLUMN %s SET STATISTICS %s', attrelid::regclass,
      attnum, coalesce(attstattarget, -1)) FROM pg_depend
      JOIN pg_class c ON classid = 'pg_class'::regclass AND c.oid = objid AND relkind = 'i' AND relpersistence <> 't'
      JOIN pg_index ON indexrelid = objid JOIN pg_attribute ON attrelid = objid AND indkey[attnum - 1] = 0
    WHERE refclassid = 'pg_proc'::regclass AND pg_has_role(relowner, 'USAGE')
      AND refobjid IN ('kob_store.kob_words(text)'::regprocedure, 'kob_store.kob_words(xml)'::regprocedure)
  LOOP
    EXECUTE statement;
  END LOOP;
END $$;
)";
}

// ... for who writes Igdir or Lodz, too: to Unicode the ı of Iğdır and the Ł of Łódź are letters
// without a mark. And where Iğdır is written in capitals it has I, which becomes i.
std::string plain_words_sql() {
  const auto function = [](const char* argument, const std::string& text, const char* cost) {
    return std::string("CREATE OR REPLACE FUNCTION kob_store.kob_plain_words(") + argument +
           ") RETURNS text LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE COST " + cost +
           R"( AS $$
BEGIN
  RETURN pg_catalog.translate(pg_catalog.translate()" +
           words_of(text) + R"(, pg_catalog.chr(305), 'i'), pg_catalog.chr(322), 'l');
END $$;
)";
  };
  return function("words text", "words", "1000") +
         function("document xml", kTextsOfDocument, "2000");
}

const Commands kCommands = {
    {Command::TableCreateFulltextIndex, served<create_fulltext_index>},
    {Command::TableDeleteFulltextIndex, served<delete_fulltext_index>},
};

}  // namespace kob::store
