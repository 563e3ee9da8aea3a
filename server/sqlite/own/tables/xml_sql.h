// What SQLite says in its own way about XML documents and the descriptions of their indexes.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_XML_SQL_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_XML_SQL_H_

#include <string>

namespace kob::store {

// Who has made a description. A file has no users.
inline constexpr char kMakerOfIndex[] = "''";

// Is the column of an entry in kob_xml_columns there? Other programs may have dropped it.
inline constexpr char kHasXmlColumn[] =
    "EXISTS (SELECT 1 FROM pragma_table_info(table_name) WHERE name = column_name COLLATE NOCASE)";

// The condition that an XPath expression finds something in a document, both as SQL. SQLite knows
// no XPath.
inline std::string has_path(const std::string& /* document */, const std::string& /* path */) {
  return {};
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_XML_SQL_H_
