// What clients are told of the index by which the words of a table are searched.
#ifndef KOB_SERVER_STORE_TABLES_FULLTEXT_INDEX_H_
#define KOB_SERVER_STORE_TABLES_FULLTEXT_INDEX_H_

#include <string>
#include <vector>

#include "kob/column.h"

namespace kob::store {

// Without an index it has no columns.
struct FulltextIndex {
  std::u16string name;
  std::vector<std::u16string> columns;
};

// Can a column of this type be one of them?
inline bool has_words(int32_t type) {
  return type == GX_STRING_TYPE || type == GX_NSTRING_TYPE || type == GX_CLOB_TYPE ||
         type == GX_NCLOB_TYPE || type == GX_XML_TYPE;
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_FULLTEXT_INDEX_H_
