// Descriptions of XML indexes: which tags of documents matter, and what they hold. The store keeps
// them, some by names of their own, as templates, and one for a column. Searches go by words
// (fulltext_index.h), whatever is described here.
#ifndef KOB_SERVER_STORE_TABLES_XML_INDEXES_H_
#define KOB_SERVER_STORE_TABLES_XML_INDEXES_H_

#include <optional>
#include <vector>

#include "kob/xml.h"
#include "server/store/session/session.h"

namespace kob::store {

// As clients number them.
enum XmlIndexType : int32_t { kXmlTemplate = 1 };

struct XmlIndex {
  // Points to the tags, as long as these stay where they are.
  GX_XMLINDEXINFO* record();

  GX_XMLINDEXINFO info{};
  std::vector<GX_XMLTAGINFO> tags;
};

// That of a column, if it has one.
std::optional<XmlIndex> index_of_column(Session& s, std::u16string_view table,
                                        std::u16string_view column);
// Describes it anew, or no longer for null. Within alone(). One that names a template becomes that
// template, which nobody can change from then on.
int32_t set_index_of_column(Session& s, std::u16string_view table, std::u16string_view column,
                            const GX_XMLINDEXINFO* index);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_XML_INDEXES_H_
