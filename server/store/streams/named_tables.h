// Where a text of SQL names tables.
#ifndef KOB_SERVER_STORE_STREAMS_NAMED_TABLES_H_
#define KOB_SERVER_STORE_STREAMS_NAMED_TABLES_H_

#include <cstddef>
#include <string_view>
#include <vector>

namespace kob::store {

struct NamedTable {
  // Whose rows the text asks for ("FROM schema.table"), or that of a column
  // ("schema.table.column").
  enum Use { kRows, kColumn } use = kRows;
  std::string_view schema, table;  // as they are written. The schema may be missing
  size_t begin = 0, end = 0;       // of both in the text
  bool wants_alias = false;        // the text calls it by its name, and may give it another there
};

// In their order. Names of one part are there only where rows are asked for.
std::vector<NamedTable> tables_in(std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_NAMED_TABLES_H_
