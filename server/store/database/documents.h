// XML documents between their own character set, in which clients have them, and UTF-8, in which
// PostgreSQL keeps their text and words are looked for.
//
// Their first line stays as it is, <?xml version="1.0" encoding="ISO-8859-1"?>, and tells on the
// way back which set it was.
#ifndef KOB_SERVER_STORE_DATABASE_DOCUMENTS_H_
#define KOB_SERVER_STORE_DATABASE_DOCUMENTS_H_

#include <string>
#include <string_view>

namespace kob::store {

// A document in a set that nobody knows, or whose bytes are none of its set, stays as it is:
// PostgreSQL refuses what is no UTF-8 then.
std::string document_in_utf8(std::string_view document);
// Other programs may have stored characters that its set doesn't have. Then it is in UTF-8, and
// without the line that says otherwise.
std::string document_of(std::string_view stored);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_DOCUMENTS_H_
