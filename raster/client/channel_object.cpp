#include "raster/client/channel_object.h"

#include "client/connection/coordsys_text.h"
#include "client/protocol/primitives.h"

namespace {

void check(int32_t status) {
  if (status != GXE_SUCCESS) throw int{GXE_NETWORK_IO};
}

}  // namespace

void chObject::writeLong(int32_t value) {
  check(CH_write_long(channel, value));
}
int32_t chObject::readLong() {
  int32_t value = 0;
  check(CH_read_long(channel, &value));
  return value;
}
void chObject::writeBlock(const void* bytes, uint32_t count) {
  check(CH_write_block(channel, bytes, count));
}
void chObject::readBlock(void* bytes, uint32_t count) {
  check(CH_read_block(channel, bytes, count));
}
void chObject::flush() {
  check(CH_flush(channel));
}

void chObject::prepareCoordref(GX_COORDREF* coordref) {
  if (int32_t status = GXS_prepare_coordsys_for_transmission(coordref)) throw int{status};
}
