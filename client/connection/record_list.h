// Lists of records as callers get them: pointers, then the records to which they lead, all in one
// allocation that one free() ends.
#ifndef KOB_CLIENT_CONNECTION_RECORD_LIST_H_
#define KOB_CLIENT_CONNECTION_RECORD_LIST_H_

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "base/protocol/primitives.h"

namespace kob {

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
template <class Record>
using RecordList = std::unique_ptr<Record*, FreeMemory>;

// All zero. Null when there is no memory.
template <class Record>
RecordList<Record> make_record_list(int64_t count) {
  // An even number, so that the records behind the pointers are aligned.
  const size_t entries = (static_cast<size_t>(count) + 1) / 2 * 2;
  RecordList<Record> list(
      static_cast<Record**>(std::calloc(entries, sizeof(Record*) + sizeof(Record))));
  if (!list) return list;
  auto* records = reinterpret_cast<Record*>(list.get() + entries);
  for (size_t i = 0; i < entries; ++i) list.get()[i] = records + i;
  return list;
}

// Reads the records of a list behind its count, which comes with them once more. A null list is one
// that there was no memory for: its records are taken off the channel all the same, so that the
// connection stays usable.
template <class Record, class Count>
int32_t receive_records(CHANLSYS* channel, Record** list, int32_t count,
                        int32_t (*read_list)(CHANLSYS*, Record*, Count*),
                        int32_t (*read_one)(CHANLSYS*, Record*), Record* scratch) {
  if (list) {
    Count got = count;
    return read_list(channel, *list, &got) || got != static_cast<Count>(count) ? GXE_NETWORK_IO
                                                                               : GXE_SUCCESS;
  }
  uint32_t left = 0;
  int32_t status = CH_read_ulong(channel, &left);
  if (!channel->end) left = 0;  // over a network they are one item with their count
  for (; left && !status; --left) status = read_one(channel, scratch);
  return status ? GXE_NETWORK_IO : GXE_OUT_OF_MEMORY;
}

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_RECORD_LIST_H_
