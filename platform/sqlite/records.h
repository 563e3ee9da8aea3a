// The records that commands take as arguments, see commands.h.
#ifndef KOB_PLATFORM_SQLITE_RECORDS_H_
#define KOB_PLATFORM_SQLITE_RECORDS_H_

#include <cstdlib>

#include "client/protocol/column_record.h"
#include "client/protocol/construct_record.h"
#include "client/protocol/metadata_record.h"
#include "client/protocol/registration_record.h"
#include "client/protocol/table_record.h"
#include "client/table/narrow_forms.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {

template <>
struct Wire<GX_REGINFO> {
  static constexpr auto read = CH_read_registration;
};
template <>
struct Wire<GX_LOGINFO> {
  static constexpr auto read = CH_read_logfile;
};

template <>
struct Wire<GX_SQL_CONSTRUCT> {
  static constexpr auto read = CH_read_construct;
  static void release(GX_SQL_CONSTRUCT& from) {
    std::free(from.tables);
    std::free(from.where);
  }
};
template <>
struct Wire<GX_LOCATORINFO> {
  static constexpr auto read = CH_read_locator;
  static void release(GX_LOCATORINFO& locator) {
    std::free(locator.properties);
    std::free(locator.values);
  }
};
template <>
struct Wire<GX_FULLTEXTINDEXINFO> {
  static constexpr auto read = CH_read_fulltextindexinfo;
  static void release(GX_FULLTEXTINDEXINFO& index) {
    for (int16_t i = 0; i < index.num_columns; ++i) std::free(index.column_names[i]);
    std::free(index.column_names);
  }
};

// Definitions of indexes, with their number.
struct IndexList {
  int16_t count;
  GX_INDEX_DEF* indexes;
};
template <>
struct Wire<IndexList> {
  static int32_t read(CHANLSYS* channel, IndexList* list) {
    return CH_read_index_def(channel, &list->count, &list->indexes);
  }
  static void release(IndexList& list) { free_indexes(list.count, list.indexes); }
};

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_RECORDS_H_
