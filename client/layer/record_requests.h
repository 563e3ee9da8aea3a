// Requests that are answered with a list of records.
#ifndef KOB_CLIENT_LAYER_RECORD_REQUESTS_H_
#define KOB_CLIENT_LAYER_RECORD_REQUESTS_H_

#include "base/system/record.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"

namespace kob {

// How a kind of record comes off the channel.
template <class Record, class Count = int32_t>
struct RecordReaders {
  int32_t (*list)(CHANLSYS*, Record*, Count*);
  int32_t (*one)(CHANLSYS*, Record*);
};

// The records behind a count that was read. Live ones, which are given back as a whole.
template <class Record, class Count>
int32_t receive_list(Request& r, int32_t count, const RecordReaders<Record, Count>& readers,
                     RecordList<Record>* list) {
  *list = make_record_list<Record>(count);
  for (int32_t i = 0; *list && i < count; ++i) record::set_tag(list->get()[i]);
  Record scratch{};
  const int32_t status =
      receive_records(r.channel(), list->get(), count, readers.list, readers.one, &scratch);
  return status == GXE_NETWORK_IO ? r.lose() : status;
}

// Null and 0 when there are none, and after a failure.
template <class Record, class Count, class... Parts>
int32_t get_list(Request& r, const RecordReaders<Record, Count>& readers, Record*** result,
                 int32_t* count, Command command, const Parts&... parts) {
  *result = nullptr;
  *count = 0;
  int32_t size = 0;
  if (int32_t status = r.call(command, parts..., out(&size))) return status;
  if (size < 1) return GXE_SUCCESS;
  RecordList<Record> list;
  if (int32_t status = receive_list(r, size, readers, &list)) return status;
  *result = list.release();
  *count = size;
  return GXE_SUCCESS;
}

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_RECORD_REQUESTS_H_
