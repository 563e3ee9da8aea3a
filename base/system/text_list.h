// Lists of texts that applications get and give back: an array of pointers, with memory of its own
// for each text.
#ifndef KOB_BASE_SYSTEM_TEXT_LIST_H_
#define KOB_BASE_SYSTEM_TEXT_LIST_H_

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "base/system/text.h"

namespace kob {

// Some may be null. Nothing happens when there is no array.
template <class Unit>
void free_texts(int32_t count, Unit** texts) {
  if (count < 1 || !texts) return;
  for (int32_t i = 0; i < count; ++i) std::free(texts[i]);
  std::free(texts);
}

// A new list, or null when memory ends. Callers may count on `room` units for each text.
template <class Unit>
Unit** new_texts(const std::vector<std::basic_string<Unit>>& texts, size_t room = 0) {
  Unit** list = static_cast<Unit**>(std::calloc(std::max<size_t>(texts.size(), 1), sizeof(Unit*)));
  if (!list) return nullptr;
  for (size_t i = 0; i < texts.size(); ++i) {
    list[i] = static_cast<Unit*>(std::calloc(std::max(texts[i].size() + 1, room), sizeof(Unit)));
    if (!list[i]) {
      free_texts(static_cast<int32_t>(i), list);
      return nullptr;
    }
    texts[i].copy(list[i], texts[i].size());
  }
  return list;
}

// The list with its count. Without any text, or after a failure, null and 0.
template <class Unit>
int32_t give_texts(const std::vector<std::basic_string<Unit>>& texts, int32_t* count, Unit*** list,
                   size_t room = 0) {
  *count = 0;
  *list = nullptr;
  if (texts.empty()) return GXE_SUCCESS;
  if (!(*list = new_texts(texts, room))) return GXE_OUT_OF_MEMORY;
  *count = static_cast<int32_t>(texts.size());
  return GXE_SUCCESS;
}

// The texts of a list in the process code page. Null is an empty text.
inline int32_t narrow_all(int32_t count, const WChar* const* texts, std::vector<std::string>* all) {
  all->clear();
  for (int32_t i = 0; i < count; ++i) {
    auto text = narrow(view(texts[i]));
    if (!text) return GXE_CODEPAGE_CONVERSION;
    all->push_back(std::move(*text));
  }
  return GXE_SUCCESS;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_TEXT_LIST_H_
