// The records that commands take as arguments, see commands.h.
#ifndef KOB_SERVER_COMMON_RECORDS_H_
#define KOB_SERVER_COMMON_RECORDS_H_

#include <cstdlib>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/analysis_record.h"
#include "base/protocol/column_record.h"
#include "base/protocol/construct_record.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/feature_record.h"
#include "base/protocol/lock_record.h"
#include "base/protocol/metadata_record.h"
#include "base/protocol/registration_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/state_record.h"
#include "base/protocol/table_record.h"
#include "base/protocol/xml_record.h"
#include "base/system/arrays.h"
#include "client/connection/server_programs.h"
#include "client/table/narrow_forms.h"
#include "server/common/commands.h"

namespace kob::server {

template <auto reader>
struct ReadBy {
  static constexpr auto read = reader;
};

template <>
struct Wire<GX_REGINFO> : ReadBy<CH_read_registration> {};
template <>
struct Wire<GX_LOGINFO> : ReadBy<CH_read_logfile> {};
template <>
struct Wire<GX_VERSIONINFO> : ReadBy<CH_read_version> {};
template <>
struct Wire<GX_ARCHIVEINFO> : ReadBy<CH_read_archive> {};
template <>
struct Wire<GX_OBJECTLOCKINFO> : ReadBy<CH_read_object_lock> {};
template <>
struct Wire<GX_STATEINFO> : ReadBy<CH_read_state> {
  static void release(GX_STATEINFO& state) { std::free(state.lineage); }
};

template <>
struct Wire<GX_SQL_CONSTRUCT> : ReadBy<CH_read_construct> {
  static void release(GX_SQL_CONSTRUCT& from) {
    std::free(from.tables);
    std::free(from.where);
  }
};
template <>
struct Wire<GX_LOCATORINFO> : ReadBy<CH_read_locator> {
  static void release(GX_LOCATORINFO& locator) {
    std::free(locator.properties);
    std::free(locator.values);
  }
};
template <>
struct Wire<GX_FULLTEXTINDEXINFO> : ReadBy<CH_read_fulltextindexinfo> {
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

template <>
struct Wire<GX_XMLINDEXINFO> : ReadBy<CH_read_xml_index> {
  static void release(GX_XMLINDEXINFO& index) { std::free(index.tags); }
};
template <>
struct Wire<GX_XMLCOLUMNINFO> : ReadBy<CH_read_xml_column> {
  static void release(GX_XMLCOLUMNINFO& column) {
    if (column.index) std::free(column.index->tags);
    std::free(column.index);
  }
};
template <>
struct Wire<GX_XMLDOC> : ReadBy<CH_read_xmldoc> {
  static void release(GX_XMLDOC& document) { std::free(document.text); }
};
template <>
struct Wire<GX_XMLSCHEMAINFO> : ReadBy<CH_read_xml_schema> {
  static void release(GX_XMLSCHEMAINFO& schema) {
    free_document(schema.properties);
    for (int32_t i = 0; schema.documents && i < schema.documents->num_documents; ++i) {
      free_document(schema.documents->documents[i].text);
      free_document(schema.documents->documents[i].properties);
    }
    if (schema.documents) std::free(schema.documents->documents);
    std::free(schema.documents);
  }
  static void free_document(GX_XMLDOC* document) {
    if (document) std::free(document->text);
    std::free(document);
  }
};

// A record on the heap, which one function frees with all that it owns.
template <class Info, auto reader, auto free_info>
struct OnHeap {
  static int32_t read(CHANLSYS* channel, Info** info) {
    *info = static_cast<Info*>(std::calloc(1, sizeof(Info)));
    return *info ? reader(channel, *info) : GXE_OUT_OF_MEMORY;
  }
  static void release(Info* info) { free_info(info); }
};

template <>
struct Wire<GX_DBANALYSISINFO*>
    : OnHeap<GX_DBANALYSISINFO, CH_read_dbanalysis_info, GXS_free_dbanalysisinfo_struct> {};
template <>
struct Wire<GX_DBSPATIALJOININFO*>
    : OnHeap<GX_DBSPATIALJOININFO, CH_read_dbspatialjoin_info, GXS_free_db_spatialjoininfo_struct> {
};
template <>
struct Wire<GX_DBCALCULATEFIELDINFO*>
    : OnHeap<GX_DBCALCULATEFIELDINFO, CH_read_dbcalculatefield_info,
             GXS_free_db_calculatefieldinfo_struct> {};

template <>
struct Wire<GX_BRANCHINFO> : ReadBy<CH_read_branch> {};
template <>
struct Wire<GX_MULTIBRANCHTABLE> : ReadBy<CH_read_mbtable> {};

template <>
struct Wire<GX_AGGREGATELODINFO> : ReadBy<CH_read_aggregate_lod> {
  static void release(GX_AGGREGATELODINFO& cells) { GXS_free_aggregate_lod_struct(&cells, 1); }
};
// Statistics that are wanted, with their number.
struct StatisticsList {
  int16_t count;
  GX_STAT_DESC* statistics;
};
template <>
struct Wire<StatisticsList> {
  static int32_t read(CHANLSYS* channel, StatisticsList* list) {
    return CH_read_stat_desc(channel, &list->count, &list->statistics);
  }
  static void release(StatisticsList& list) { std::free(list.statistics); }
};

template <>
struct Wire<GX_COORDREF*> {
  static int32_t read(CHANLSYS* channel, GX_COORDREF** reference) {
    return TqCoordRefCreate(reference) ? GXE_OUT_OF_MEMORY : CH_read_coordref(channel, *reference);
  }
  static void release(GX_COORDREF* reference) { TqCoordRefFree(reference); }
};
template <>
struct Wire<GX_SHAPE> : ReadBy<CH_read_compressed_feature> {
  static void release(GX_SHAPE& shape) { GXS_comp_feature_free(&shape); }
};

// A number that only follows when a flag says so.
struct OptionalNumber {
  int16_t is_given;
  double value;
};
template <>
struct Wire<OptionalNumber> {
  static int32_t read(CHANLSYS* channel, OptionalNumber* number) {
    const int32_t status = CH_read_short(channel, &number->is_given);
    return status || !number->is_given ? status : CH_read_lfloat(channel, &number->value);
  }
};

// A large object that nobody needs.
struct UnwantedObject {};
template <>
struct Wire<UnwantedObject> {
  static int32_t read(CHANLSYS* channel, UnwantedObject*) {
    int32_t length = 0;
    if (int32_t status = CH_read_long(channel, &length)) return status;
    GX_BLOB_INFO object{};
    return GXS_read_direct_blob(channel, 0, 1, -1, &object);
  }
};

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_RECORDS_H_
