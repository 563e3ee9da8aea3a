// Lists that callers get are empty after every failure, also that of a refused handle: whoever frees
// what he has then frees nothing.
#ifndef KOB_CLIENT_BASE_SYSTEM_EMPTY_LIST_H_
#define KOB_CLIENT_BASE_SYSTEM_EMPTY_LIST_H_

namespace kob {

// To be called before anything else is looked at. Either may be null.
template <class Count, class Item>
void empty_list(Count* count, Item** list) {
  if (count) *count = 0;
  if (list) *list = nullptr;
}

}  // namespace kob

#endif  // KOB_CLIENT_BASE_SYSTEM_EMPTY_LIST_H_
