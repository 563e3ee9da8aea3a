// How often the engine's own tables were changed: functions of include/kob/table_upkeep.h.
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/system/empty_list.h"
#include "base/system/narrow_list.h"
#include "client/connection/no_server.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/table_upkeep.h"

namespace kob {
namespace {

constexpr int32_t kFirstRelease = 90001;

// The checks run inside the request, and the name is checked before the server's release, so an
// empty name gives GXE_INVALID_PARAMETER with servers of any age.
int32_t get_count(GX_CONNECTION* handle, GX_MVLTABLE_TIMESTAMP* count) {
  return request(handle, [&](Request& r) {
    if (!count) return GXE_NULL_POINTER;
    const Text table(view(count->table_name));
    if (table.empty()) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::MVLTableGetTimestamp, table.c_str(), out(&count->last_modified_count));
  });
}

// Goes through the exported wide function, not the overload above, so that the call shows up in
// the trace.
int32_t get_count(GX_CONNECTION* handle, GX_MVLTABLE_TIMESTAMP_A* count) {
  if (!count) return GXE_NULL_POINTER;
  // A name that fills its field has no terminator.
  const std::string name(count->table_name, strnlen(count->table_name, sizeof count->table_name));
  return call_wide(
      [&](const WChar* table) {
        GX_MVLTABLE_TIMESTAMP wide{};
        if (int32_t status = put(wide.table_name, view(table), GXE_INVALID_PARAMETER))
          return status;
        const int32_t status = GX_mvltable_get_timestampW(handle, &wide);
        // After a failure the caller's record keeps the count it had.
        if (!status) count->last_modified_count = wide.last_modified_count;
        return status;
      },
      NarrowText{name.c_str()});
}

// Copies the records into one block from malloc, which the caller later hands to the matching free
// function. An empty vector allocates nothing and leaves both outputs as the caller of give() has
// set them. The size is written last, so a failed allocation never leaves a count without an
// array.
template <class Record>
int32_t give(const std::vector<Record>& counts, Record** list, int32_t* size) {
  if (counts.empty()) return GXE_SUCCESS;
  *list = static_cast<Record*>(std::malloc(counts.size() * sizeof(Record)));
  if (!*list) return GXE_OUT_OF_MEMORY;
  std::ranges::copy(counts, *list);
  *size = static_cast<int32_t>(counts.size());
  return GXE_SUCCESS;
}

// Reads the number of records and then each as a name and a count. A number of 0 or below reads
// none. The first failure ends the loop, and the record it broke off in stays in the vector, so
// the contents count only if the status is success.
int32_t read_counts(CHANLSYS* channel, std::vector<GX_MVLTABLE_TIMESTAMP>* counts) {
  int32_t left = 0;
  int32_t status = CH_read_long(channel, &left);
  for (; left > 0 && !status; --left) {
    GX_MVLTABLE_TIMESTAMP& count = counts->emplace_back();
    // One unit less than the field, which keeps room for the terminator.
    status = CH_read_safe_string(channel, count.table_name, std::size(count.table_name) - 1);
    if (!status) status = CH_read_ulong(channel, &count.last_modified_count);
  }
  return status;
}

// The outputs are emptied before anything can fail, so a caller who ignores the status finds no
// stale pointer to free.
int32_t get_counts(GX_CONNECTION* handle, GX_MVLTABLE_TIMESTAMP** list, int32_t* size) {
  empty_list(size, list);
  return any_request(handle, [&](Request& r) {
    if (!list || !size) return GXE_NULL_POINTER;
    // A connection with a driver is answered by it alone: neither the release check nor the
    // command below applies.
    if (r.driver()) return r.driver()->get_timestamps(size, list);
    if (int32_t status = r.needs(kFirstRelease)) return status;
    // All of them are read before there may be no memory for the caller's array.
    std::vector<GX_MVLTABLE_TIMESTAMP> counts;
    const int32_t status =
        r.call(Command::MVLTableGetTimestampList,
               received([&](CHANLSYS* channel) { return read_counts(channel, &counts); }));
    // The channel has been read to the end by now, so running out of memory in give() leaves no
    // unread part of the answer behind for the next request.
    return status ? status : give(counts, list, size);
  });
}

// Fetches the wide list and converts it record by record. Both lists exist for a while, and the
// wide one is only a means.
int32_t get_counts(GX_CONNECTION* handle, GX_MVLTABLE_TIMESTAMP_A** list, int32_t* size) {
  empty_list(size, list);
  if (!list || !size) return GXE_NULL_POINTER;
  GX_MVLTABLE_TIMESTAMP* wide = nullptr;
  int32_t count = 0;
  if (int32_t status = GX_mvltable_get_timestamp_listW(handle, &wide, &count)) return status;
  // Frees the wide list on each way out, also when the conversion fails.
  const std::unique_ptr<GX_MVLTABLE_TIMESTAMP, FreeMemory> owner(wide);
  return give_narrow_records(count, wide, size, list,
                             [](const GX_MVLTABLE_TIMESTAMP& from, GX_MVLTABLE_TIMESTAMP_A* to) {
                               to->last_modified_count = from.last_modified_count;
                               // The status of the name is the status of the record, so the count
                               // is set before it.
                               return put_narrow_part(to->table_name, view(from.table_name));
                             });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_mvltable_get_timestampW(GX_CONNECTION* connection, GX_MVLTABLE_TIMESTAMP* timestamp) {
  // The same record is shown twice: before the call for the name that goes in, afterwards for the
  // count that has come back.
  const auto show = [&](trace::Direction direction) {
    GXS_apitrace_mvltable_timestamp("timestamp", timestamp, 1, direction);
  };
  return TRACED(get_count(connection, timestamp), ADR(connection),
                trace::before([&] { show(trace::kInput); }),
                trace::after([&] { show(trace::kOutput); }));
}
int32_t GX_mvltable_get_timestamp(GX_CONNECTION* connection, GX_MVLTABLE_TIMESTAMP_A* timestamp) {
  // Not traced itself, since the wide function it ends in is. The guard encloses the conversion
  // too, which builds a std::string and so may throw.
  return told_by(connection,
                 trace::detail::guarded([&] { return get_count(connection, timestamp); }));
}

int32_t GX_mvltable_get_timestamp_listW(GX_CONNECTION* connection,
                                        GX_MVLTABLE_TIMESTAMP** timestamps,
                                        int32_t* num_timestamps) {
  return TRACED(get_counts(connection, timestamps, num_timestamps), ADR(connection),
                ADR(timestamps), ADR(num_timestamps), OUT(num_timestamps), trace::after([&] {
                  GXS_apitrace_mvltable_timestamp("timestamps", *timestamps, *num_timestamps,
                                                  trace::kOutput);
                }));
}
int32_t GX_mvltable_get_timestamp_list(GX_CONNECTION* connection,
                                       GX_MVLTABLE_TIMESTAMP_A** timestamps,
                                       int32_t* num_timestamps) {
  return told_by(connection, trace::detail::guarded([&] {
                   return get_counts(connection, timestamps, num_timestamps);
                 }));
}
// One free is enough, as the names lie inside the records and the list is a single block.
void GX_mvltable_free_timestamp_listW(GX_MVLTABLE_TIMESTAMP* timestamps) {
  TRACED(std::free(timestamps), ADR(timestamps));
}
void GX_mvltable_free_timestamp_list(GX_MVLTABLE_TIMESTAMP_A* timestamps) {
  std::free(timestamps);
}
