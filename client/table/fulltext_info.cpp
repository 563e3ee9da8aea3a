// Descriptions of full-text indexes.
#include <utility>

#include "base/system/record_tags.h"
#include "base/system/text_list.h"
#include "client/table/record_texts.h"
#include "client/trace/traced.h"
#include "kob/fulltext.h"

namespace kob {
namespace {

using FulltextIndex = GX_FULLTEXTINDEXINFO;

constexpr size_t kMaxIndexedColumn = 128, kMaxCatalog = 128, kMaxIndex = 302;

int32_t create(FulltextIndex** index) {
  const int32_t status = record::create(index);
  if (!status) (*index)->index_type = 1;
  return status;
}

void drop_columns(FulltextIndex* index) {
  free_texts(index->num_columns, std::exchange(index->column_names, nullptr));
  index->num_columns = 0;
}
void release(FulltextIndex* index) {
  if (!record::is_live(index)) return;
  drop_columns(index);
  record::release(index);
}

// An empty text is a text here.
template <size_t N>
int32_t set_text(FulltextIndex* index, WChar (FulltextIndex::*field)[N], const WChar* text,
                 size_t limit) {
  if (int32_t status = record::check(index)) return status;
  if (!text) return GXE_NULL_POINTER;
  return view(text).size() > limit ? GXE_INVALID_PARAMETER : put(index->*field, view(text));
}

int32_t give(int16_t count, const WChar* const* names, int16_t* given, WChar*** list) {
  const std::vector<Text> texts(names, names + count);
  int32_t size = 0;
  const int32_t status = give_texts(texts, &size, list);
  *given = static_cast<int16_t>(size);
  return status;
}

int32_t set_columns(FulltextIndex* index, int16_t count, const WChar* const* names) {
  if (int32_t status = record::check(index)) return status;
  drop_columns(index);
  if (count < 1) return GXE_SUCCESS;
  if (!names) return GXE_NULL_POINTER;
  for (int16_t i = 0; i < count; ++i) {
    if (!names[i]) return GXE_NULL_POINTER;
    if (!*names[i] || view(names[i]).size() > kMaxIndexedColumn) return GXE_INVALID_PARAMETER;
  }
  return give(count, names, &index->num_columns, &index->column_names);
}
int32_t get_columns(const FulltextIndex* index, int16_t* count, WChar*** names) {
  if (int32_t status = record::check(index)) return status;
  if (!count || !names) return GXE_NULL_POINTER;
  *names = nullptr;
  *count = index->num_columns;
  if (index->num_columns < 1 || !index->column_names) return GXE_SUCCESS;
  return give(index->num_columns, index->column_names, count, names);
}

int32_t set_type(FulltextIndex* index, int32_t type) {
  if (int32_t status = record::check(index)) return status;
  if (!type) return GXE_INVALID_PARAMETER;
  index->index_type = type;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_fulltextindexinfo_create(GX_FULLTEXTINDEXINFO** index_info) {
  return TRACED(create(index_info), NEW(index_info));
}
void GX_fulltextindexinfo_free(GX_FULLTEXTINDEXINFO* index_info) {
  TRACED(release(index_info), ADR(index_info));
}
int32_t GX_fulltextindexinfo_set_index_name(GX_FULLTEXTINDEXINFO* index_info,
                                            const WChar* index_name) {
  return TRACED(set_text(index_info, &FulltextIndex::index_name, index_name, kMaxIndex),
                ADR(index_info), IN(index_name));
}
int32_t GX_fulltextindexinfo_get_index_name(const GX_FULLTEXTINDEXINFO* index_info,
                                            WChar* index_name) {
  return TRACED(get_name(index_info, &FulltextIndex::index_name, index_name, kMaxIndex),
                ADR(index_info), OUT(index_name));
}
int32_t GX_fulltextindexinfo_set_catalog(GX_FULLTEXTINDEXINFO* index_info,
                                         const WChar* catalog_name) {
  return TRACED(set_text(index_info, &FulltextIndex::catalog_name, catalog_name, kMaxCatalog),
                ADR(index_info), IN(catalog_name));
}
int32_t GX_fulltextindexinfo_set_columns(GX_FULLTEXTINDEXINFO* index_info, int16_t num_columns,
                                         const WChar* const* columns) {
  return TRACED(set_columns(index_info, num_columns, columns), ADR(index_info), IN(num_columns),
                IN_EACH(columns, num_columns));
}
int32_t GX_fulltextindexinfo_get_columns(const GX_FULLTEXTINDEXINFO* fulltextindex_info,
                                         int16_t* num_columns, WChar*** columns) {
  return TRACED(get_columns(fulltextindex_info, num_columns, columns), ADR(fulltextindex_info),
                OUT(num_columns), OUT_EACH(*columns, *num_columns));
}
void GX_fulltextindexinfo_free_columns(int16_t num_columns, WChar** columns) {
  TRACED(free_texts(num_columns, columns), IN(num_columns), ADR(columns));
}
int32_t GX_fulltextindexinfo_set_index_type(GX_FULLTEXTINDEXINFO* index_info,
                                            int32_t single_column_index) {
  return TRACED(set_type(index_info, single_column_index), ADR(index_info),
                IN_AS(bool, single_column_index));
}
int32_t GX_fulltextindexinfo_set_sync_on_commit(GX_FULLTEXTINDEXINFO* index_info,
                                                int32_t sync_on_commit) {
  return TRACED(record::set(index_info, &FulltextIndex::sync_on_commit, sync_on_commit),
                ADR(index_info), IN_AS(bool, sync_on_commit));
}
int32_t GX_fulltextindexinfo_get_sync_on_commit(const GX_FULLTEXTINDEXINFO* index_info,
                                                int32_t* sync_on_commit) {
  return TRACED(record::get(index_info, &FulltextIndex::sync_on_commit, sync_on_commit),
                ADR(index_info), OUT_AS(bool, sync_on_commit));
}
