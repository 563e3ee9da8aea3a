// Which tags an XML document has, and what their texts are: numbers, dates or words.
#ifndef KOB_SERVER_STORE_DATABASE_DOCUMENT_TAGS_H_
#define KOB_SERVER_STORE_DATABASE_DOCUMENT_TAGS_H_

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kob::store {

// What the texts of a tag are, by the numbers that clients have for it. A text that may be long,
// and one that is found as a whole, have the same letters: documents tell the first.
enum class TagType { kNone, kText = 1, kNumber = 2, kWholeText = 3, kDay = 4, kMoment = 5 };

struct DocumentTag {
  std::string name;  // with its prefix, as the document writes it
  TagType type;      // of all its texts; none when it has only other tags within
};

// Each tag once, in the order in which they begin. The document is in UTF-8. Nothing for what is no
// XML: tags that don't fit into each other, say, or two documents in one.
std::optional<std::vector<DocumentTag>> tags_of_document(std::string_view document);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_DOCUMENT_TAGS_H_
