// What an XML document says: the text between its tags, for those who look for words.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_XML_TEXT_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_XML_TEXT_H_

#include <string>
#include <string_view>

namespace kob::store {

// With a blank in the place of each tag, so that what stands in two elements is no single word.
// Characters that are written by reference (&amp;, &#228;) are themselves; references to entities
// of the document's own are left out. Nothing fails: what is no XML is taken as text.
std::string text_of_xml(std::string_view xml);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_XML_TEXT_H_
