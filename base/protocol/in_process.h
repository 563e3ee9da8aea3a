// The transport between the application's thread and the server's thread of one process. Items
// cross as posts (link.h): native numbers and records as they lie in memory, texts encoded.
//
// The two ends are built apart, so what is posted, in which pieces, is an exchange format.
#ifndef KOB_BASE_PROTOCOL_IN_PROCESS_H_
#define KOB_BASE_PROTOCOL_IN_PROCESS_H_

#include <memory>

#include "base/protocol/link.h"
#include "base/protocol/text_coder.h"
#include "base/system/error_log.h"

struct CMEM_END {
  explicit CMEM_END(GXS_ERRLOG* error_log) : log(error_log) {}
  ~CMEM_END() { close(); }

  // Whole posts and reads. A post may still be on its way when the call returns. A read fails when
  // there is no peer, when its post is shorter, and like all others when the link is closed. Nobody
  // can say where the next item begins behind a read that failed, so it closes the link.
  bool post(const void* bytes, size_t size) { return out->post(bytes, size); }
  bool take(void* to, size_t size) {
    return size == 0 || (in && in->take(to, size)) || lose_place();
  }
  template <class Use>
  bool take_with(size_t size, Use&& use) {
    return (in && in->take_with(size, use)) || lose_place();
  }
  bool drop(size_t size) {
    return size == 0 || (in && in->take_with(size, [](const char*) {})) || lose_place();
  }
  template <class T>
  bool post(const T& value) {
    return post(&value, sizeof value);
  }
  template <class T>
  bool take(T& value) {
    return take(&value, sizeof value);
  }

  // Wakes and fails whoever waits at either end, now and from now on. For a side that goes away,
  // and for one that gives up in the middle of an item, since its peer would wait for the rest.
  void close();
  // For a writer that gives up in the middle of a record. Posts that are held back are left to the
  // request that holds them: it can take them back.
  void break_off() {
    if (!out->is_holding()) close();
  }

  // False for a server that the client's thread carries on (turn.h).
  bool has_thread_of_its_own() const { return !in || in->turn().is_at_home(); }

  const std::shared_ptr<kob::Slot> out = std::make_shared_for_overwrite<kob::Slot>();
  std::shared_ptr<kob::Slot> in;  // the peer's `out`, once the ends are linked
  GXS_ERRLOG* log;
  int32_t release = 0;
  uint32_t side = 1;
  kob::TextCoder text;

 private:
  bool lose_place();  // false
};

CMEM_END* CMEM_create(GXS_ERRLOG* log);
void CMEM_destroy(CMEM_END* end);
// To be called before the ends are used by two threads.
void CMEM_link_ends(CMEM_END* a, CMEM_END* b);
void CMEM_set_release(CMEM_END* end, int32_t release);
void CMEM_set_client_or_server(CMEM_END* end, uint32_t side);
int32_t CMEM_set_converter(CMEM_END* end, uint32_t side, void* object, void* converter,
                           kob::FromWide from_wide, kob::ToWide to_wide);
int32_t CMEM_data_waiting(const CMEM_END* end);
// The count, or 0 when it failed.
int32_t CMEM_write_bytes(CMEM_END* end, const void* bytes, int32_t count);
int32_t CMEM_read_bytes(CMEM_END* end, void* bytes, int32_t count);

#endif  // KOB_BASE_PROTOCOL_IN_PROCESS_H_
