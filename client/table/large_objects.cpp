// Values of large objects, which the getters of streams allocate.
#include <cstdlib>
#include <utility>

#include "client/trace/traced.h"
#include "kob/stream.h"

namespace {

template <class Value, class Unit>
void release(Value* value, int32_t Value::*length, Unit* Value::*buffer) {
  if (!value) return;
  std::free(std::exchange(value->*buffer, nullptr));
  value->*length = 0;
}

}  // namespace

void GX_blob_free(GX_BLOB_INFO* blob) {
  TRACED(release(blob, &GX_BLOB_INFO::blob_length, &GX_BLOB_INFO::blob_buffer), ADR(blob));
}
void GX_clob_freeW(GX_CLOB_INFO* clob) {
  TRACED(release(clob, &GX_CLOB_INFO::clob_length, &GX_CLOB_INFO::clob_buffer), ADR(clob));
}
void GX_clob_free(GX_CLOB_INFO* clob) {
  GX_clob_freeW(clob);
}
void GX_nclob_free(GX_NCLOB_INFO* nclob) {
  TRACED(release(nclob, &GX_NCLOB_INFO::nclob_length, &GX_NCLOB_INFO::nclob_buffer), ADR(nclob));
}
