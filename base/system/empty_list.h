// What a caller gets to free, a list with its count or a single record, is empty after every
// failure, also that of a refused handle: whoever frees what he has then frees nothing.
#ifndef KOB_BASE_SYSTEM_EMPTY_LIST_H_
#define KOB_BASE_SYSTEM_EMPTY_LIST_H_

namespace kob {

// To be called before anything else is looked at, with every count and list. Any may be null.
template <class... Answers>
void empty_list(Answers*... answers) {
  ((answers ? void(*answers = Answers{}) : void()), ...);
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_EMPTY_LIST_H_
