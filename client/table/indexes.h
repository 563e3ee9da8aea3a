// What indexes must have before they are asked for, in a command or by SQL.
#ifndef KOB_CLIENT_TABLE_INDEXES_H_
#define KOB_CLIENT_TABLE_INDEXES_H_

#include "client/connection/request.h"
#include "kob/column.h"

namespace kob {

int32_t check_index_name(const Request& r, const WChar* name);
int32_t check_index_columns(const Request& r, int16_t count, const WChar* const* columns,
                            const int32_t* ascending);

template <class Index>
int32_t check_index(const Request& r, const Index& index) {
  const int32_t status = check_index_name(r, index.index_name);
  return status ? status
                : check_index_columns(r, index.num_columns, index.column_names, index.ascending);
}

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_INDEXES_H_
