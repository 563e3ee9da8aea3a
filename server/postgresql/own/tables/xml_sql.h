// What PostgreSQL says in its own way about XML documents and the descriptions of their indexes.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_XML_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_XML_SQL_H_

#include <string>

namespace kob::store {

// Who has made a description.
inline constexpr char kMakerOfIndex[] = "pg_get_userbyid(made_by::oid)";

// Is the column of an entry in kob_xml_columns there? Other programs may have dropped it.
inline constexpr char kHasXmlColumn[] =
    "EXISTS (SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = table_id AND attname = "
    "column_name AND NOT attisdropped)";

// The condition that an XPath expression finds something in a document, both as SQL. PostgreSQL
// takes a "false" for something: so it looks for a document for which the expression is true. A
// column may have pieces of documents, too, on which the whole query would fail.
inline std::string has_path(const std::string& document, const std::string& path) {
  return "CASE WHEN " + document +
         " IS DOCUMENT THEN pg_catalog.xpath_exists(pg_catalog.concat('/self::node()[boolean(', " +
         path + ", ')]'), " + document + ") ELSE false END";
}

// Tables of the store for descriptions of indexes, and whose these are.
std::string xml_tables_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_XML_SQL_H_
