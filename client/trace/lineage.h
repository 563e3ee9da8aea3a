// The states that a state grew from, its parent first. They are packed (varint.h) behind the number
// of their bytes.
#ifndef KOB_CLIENT_TRACE_LINEAGE_H_
#define KOB_CLIENT_TRACE_LINEAGE_H_

#include "base/feature/varint.h"
#include "kob/state.h"

namespace kob::trace {

// Calls `use` with at most so many ids. The count of the record is the server's word; the bytes are
// what there is.
template <class Use>
void each_ancestor(const GX_STATEINFO& state, int64_t most, Use&& use) {
  if (!state.lineage) return;
  int64_t size = 0, id = 0;
  const uint8_t* at = varint::read(state.lineage, state.lineage + varint::kLongest, &size);
  if (!at || size < 0) return;
  const uint8_t* end = at + size;
  for (int64_t i = 0; i < most && (at = varint::read(at, end, &id)); ++i) use(id);
}

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_LINEAGE_H_
