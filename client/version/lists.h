// Lists of records that a server answers with.
#ifndef KOB_CLIENT_VERSION_LISTS_H_
#define KOB_CLIENT_VERSION_LISTS_H_

#include "base/system/record_tags.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"

namespace kob {

// Takes a list off the channel that there is no memory for, so that the connection stays usable.
template <class Record>
int32_t skip_records(CHANLSYS* channel) {
  uint32_t count = 0;
  if (!channel->end || CH_read_ulong(channel, &count)) return GXE_FAILED;
  for (; count; --count)
    if (!channel->end->drop(sizeof(Record))) return GXE_FAILED;
  return GXE_SUCCESS;
}

template <class Record>
struct RecordReader {
  int32_t (*read)(CHANLSYS*, Record*, int32_t*);
  void (*initialize)(Record*);
  int32_t (*skip)(CHANLSYS*) = skip_records<Record>;
  void (*free_contents)(Record*) = nullptr;  // what the reader gave each record
};

// Sends the command and reads the list behind its answer into what the caller has emptied.
template <class Record, class... Parts>
int32_t get_records(Request& r, const RecordReader<Record>& reader, Record*** result,
                    int32_t* count, Command command, const Parts&... parts) {
  int32_t size = 0;
  if (int32_t status = r.call(command, parts..., out(&size))) return status;
  if (size < 1) return GXE_SUCCESS;
  auto list = make_record_list<Record>(size);
  if (!list) return reader.skip(r.channel()) ? GXE_NETWORK_IO : GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < size; ++i) reader.initialize(list.get()[i]);
  int32_t got = size;
  const int32_t status = reader.read(r.channel(), *list.get(), &got);
  // Readers take the tag from the channel, too, where a server may have left it empty.
  for (int32_t i = 0; i < size; ++i) record::set_tag(list.get()[i]);
  if (status == kNoMemory) return GXE_OUT_OF_MEMORY;
  // The count comes twice, and the callers free by the first.
  if (status || got != size) {
    for (int32_t i = 0; reader.free_contents && i < got; ++i) reader.free_contents(list.get()[i]);
    return GXE_NETWORK_IO;
  }
  *result = list.release();
  *count = size;
  return GXE_SUCCESS;
}

template <class Record>
void free_records(int32_t count, Record** list) {
  if (count > 0) std::free(list);
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_LISTS_H_
