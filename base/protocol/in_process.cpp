/*
 * Joins two ends of an in-process transport by giving each the other's outgoing slot, and offers
 * their posts and reads as plain functions. Reads need CMEM_link_ends first, and
 * CMEM_set_converter passes on the release stored so far, so CMEM_set_release has to come before
 * it. Closing an end shuts down both directions.
 */
#include "base/protocol/in_process.h"

#include <new>

#include "base/protocol/release.h"

// A server that sees its client gone breaks off its work and says so: that is no answer any more.
void CMEM_END::close() {
  // An end that was never linked has no `in`, and only its own slot is closed.
  if (in) in->abandon();
  out->close();
}

bool CMEM_END::lose_place() {
  if (in) close();
  return false;
}

CMEM_END* CMEM_create(GXS_ERRLOG* log) try {
  return new CMEM_END(log);
} catch (const std::bad_alloc&) {
  return nullptr;
}

void CMEM_destroy(CMEM_END* end) {
  delete end;
}

void CMEM_link_ends(CMEM_END* a, CMEM_END* b) {
  // The slots are shared, so one outlives the end that made it while the peer still holds it.
  a->in = b->out;
  b->in = a->out;
  kob::Slot::join(*a->out, *b->out);
}

void CMEM_set_release(CMEM_END* end, int32_t release) {
  end->release = release;
}

void CMEM_set_client_or_server(CMEM_END* end, uint32_t side) {
  end->side = side;
}

int32_t CMEM_set_converter(CMEM_END* end, uint32_t side, void* object, void* converter,
                           kob::FromWide from_wide, kob::ToWide to_wide) {
  return kob::set_up(&end->text, side, end->release, object, converter, from_wide, to_wide);
}

int32_t CMEM_data_waiting(const CMEM_END* end) {
  return end->in && end->in->has_data();
}

int32_t CMEM_write_bytes(CMEM_END* end, const void* bytes, int32_t count) {
  return count > 0 && end->post(bytes, count) ? count : 0;
}

int32_t CMEM_read_bytes(CMEM_END* end, void* bytes, int32_t count) {
  return count > 0 && end->take(bytes, count) ? count : 0;
}
