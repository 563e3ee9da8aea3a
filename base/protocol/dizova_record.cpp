/*
 * Sends and receives a list of keywords, each with its parameters, as a run of single items
 * without a block layout. The order is the number of keywords, then for each its name, its number
 * of parameters and the name and configuration text of each parameter. The reader must take the
 * items in just this order. It hands the list to the caller before filling it, so that a list read
 * halfway can still be freed.
 */
#include "base/protocol/dizova_record.h"

#include <cstdlib>

#include "base/protocol/primitives.h"

using namespace kob;

int32_t CH_write_dizovaKeywordInfo_list(CHANLSYS* channel, const GX_DIZOVAKEYWORD* keywords,
                                        int32_t count) {
  if (CH_write_long(channel, count)) return GXE_NETWORK_IO;
  for (int32_t i = 0; i < count; ++i) {
    const GX_DIZOVAKEYWORD& keyword = keywords[i];
    if (write_string(channel, view(keyword.keyword)) ||
        CH_write_long(channel, keyword.num_parameters))
      return GXE_NETWORK_IO;
    for (int32_t p = 0; p < keyword.num_parameters; ++p) {
      const GX_DIZOVAPARAM& parameter = keyword.parameters[p];
      if (write_string(channel, view(parameter.parameter_name)) ||
          CH_write_dynamic_string(channel, parameter.config_string))
        return GXE_FAILED;
    }
  }
  return GXE_SUCCESS;
}

namespace {

constexpr int32_t kMostEntries = 1 << 20;  // a peer that announces more is out of step

// One block: the pointers, an even number of them, then the records.
GX_DIZOVAKEYWORD** allocate(int32_t count) {
  // Rounds up to even: 3 keywords get 4 pointers. With 8-byte pointers the records then start at a
  // multiple of 16 from the front of the block.
  const size_t pointers = (static_cast<size_t>(count) + 1) / 2 * 2;
  GX_DIZOVAKEYWORD** list = static_cast<GX_DIZOVAKEYWORD**>(
      std::calloc(1, pointers * sizeof *list + count * sizeof(GX_DIZOVAKEYWORD)));
  if (!list) return nullptr;
  auto* records = reinterpret_cast<GX_DIZOVAKEYWORD*>(list + pointers);
  for (int32_t i = 0; i < count; ++i) list[i] = records + i;
  return list;
}

int32_t read_parameters(CHANLSYS* channel, GX_DIZOVAKEYWORD* keyword, int32_t count) {
  // A keyword without parameters keeps the null array and zero count from calloc.
  if (count < 1) return GXE_SUCCESS;
  if (count > kMostEntries) return GXE_NETWORK_IO;
  keyword->parameters = static_cast<GX_DIZOVAPARAM*>(std::calloc(count, sizeof(GX_DIZOVAPARAM)));
  if (!keyword->parameters) return kNoMemory;
  // Set as soon as the zeroed array exists, so after a failure the count covers the entries not
  // yet read, whose texts are null.
  keyword->num_parameters = count;
  for (int32_t i = 0; i < count; ++i) {
    GX_DIZOVAPARAM& parameter = keyword->parameters[i];
    // The length passed leaves out the last character of the array, the place of the terminator.
    if (CH_read_safe_string(channel, parameter.parameter_name,
                            std::size(parameter.parameter_name) - 1) ||
        CH_read_dynamic_string(channel, &parameter.config_string))
      return GXE_FAILED;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t CH_read_dizovaKeywordInfo_list(CHANLSYS* channel, GX_DIZOVAKEYWORD*** keywords,
                                       int32_t* count) {
  *count = 0;
  int32_t size = 0;
  // Checked before anything is allocated; the count comes from the peer.
  if (CH_read_long(channel, &size) || size < 0 || size > kMostEntries) return GXE_NETWORK_IO;
  if (size == 0) return GXE_SUCCESS;
  GX_DIZOVAKEYWORD** list = allocate(size);
  if (!list) return GXE_OUT_OF_MEMORY;
  *keywords = list;
  *count = size;
  for (int32_t i = 0; i < size; ++i) {
    int32_t num_parameters = 0;
    if (CH_read_safe_string(channel, list[i]->keyword, std::size(list[i]->keyword) - 1) ||
        CH_read_long(channel, &num_parameters))
      return GXE_NETWORK_IO;
    if (int32_t status = read_parameters(channel, list[i], num_parameters)) return status;
  }
  return GXE_SUCCESS;
}
