// Lists for functions without W, made from those of their wide twins. A record whose text has no
// room in 8 bits gets a part of it, and an array of texts has room for the longest: one long name
// costs nobody the rest. After a failure the list is null and its count 0.
#ifndef KOB_BASE_SYSTEM_NARROW_LIST_H_
#define KOB_BASE_SYSTEM_NARROW_LIST_H_

#include "base/system/arrays.h"
#include "base/system/text_list.h"

namespace kob {

// Texts with memory of their own, as free_texts() frees them. Null is an empty text.
inline int32_t give_narrow(int32_t size, const WChar* const* wide, int32_t* count, char*** list,
                           size_t room = 0) try {
  *count = 0;
  *list = nullptr;
  std::vector<std::string> texts;
  const int32_t status = narrow_all(size, wide, &texts);
  return status ? status : give_texts(texts, count, list, room);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

// Texts in one block, which one free() ends.
inline int32_t give_narrow_block(int32_t size, const WChar* const* wide, int32_t* count,
                                 char*** list, size_t room) try {
  *count = 0;
  *list = nullptr;
  if (size < 1 || !wide) return GXE_SUCCESS;
  std::vector<std::string> texts;
  if (int32_t status = narrow_all(size, wide, &texts)) return status;
  for (const std::string& text : texts) room = std::max(room, text.size() + 1);
  if (room > INT32_MAX || GXS_allocate_string_array(list, size, static_cast<int32_t>(room)))
    return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < size; ++i) texts[i].copy((*list)[i], texts[i].size());
  *count = size;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

// Records in one block. `convert` fills each from its wide twin and gives a status.
template <class Wide, class Narrow, class Convert>
int32_t give_narrow_records(int32_t size, const Wide* wide, int32_t* count, Narrow** list,
                            Convert&& convert) {
  *count = 0;
  *list = nullptr;
  if (size < 1) return GXE_SUCCESS;
  Narrow* made = static_cast<Narrow*>(std::calloc(size, sizeof(Narrow)));
  if (!made) return GXE_OUT_OF_MEMORY;
  int32_t status = GXE_SUCCESS;
  for (int32_t i = 0; i < size && !status; ++i) status = convert(wide[i], &made[i]);
  if (status) {
    std::free(made);
    return status;
  }
  *list = made;
  *count = size;
  return GXE_SUCCESS;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_NARROW_LIST_H_
