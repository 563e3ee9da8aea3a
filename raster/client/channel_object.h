// The base of all that sends rasters or reads them. What fails is thrown as an integer, -10 for the
// channel.
#ifndef KOB_RASTER_CLIENT_CHANNEL_OBJECT_H_
#define KOB_RASTER_CLIENT_CHANNEL_OBJECT_H_

#include "client/protocol/channel.h"
#include "kob/coordref.h"

class GX_CLASS chObject {
 public:
  explicit chObject(CHANLSYS* channel = nullptr) : channel(channel) {}
  virtual ~chObject() = default;

  void writeLong(int32_t value);
  int32_t readLong();
  void writeBlock(const void* bytes, uint32_t count);
  void readBlock(void* bytes, uint32_t count);
  void flush();

  int32_t getRelease() const { return channel->release; }
  bool isClient() const { return channel->side != kob::kServerSide; }
  bool isXdrChannel() const { return channel->transport == CH_XDR; }
  bool isMemoryChannel() const { return channel->transport == CH_IN_PROCESS; }

  // What the peer doesn't know yet.
  bool isPre89Release() const { return getRelease() < 89000; }
  bool isPre92RasterRelease() const { return channel->old_protocol || isBefore(92007, 89103); }
  bool isPre94RasterRelease() const { return isBefore(94000, 89300); }
  bool isPre1010RasterRelease() const { return isBefore(101000, 89304); }
  bool isPre101RasterRelease() const { return isBefore(101011, 89309); }
  bool isPre1012RasterRelease() const { return isBefore(101012, 89310); }
  bool isPre102RasterRelease() const { return isBefore(102001, 89311); }

  // Gives a reference the text in which it travels.
  void prepareCoordref(GX_COORDREF* coordref);

 protected:
  bool isBefore(int32_t server, int32_t client) const {
    return !kob::Since{server, client}.reached(channel->side, channel->release);
  }
  CHANLSYS* channel;
};

#endif  // KOB_RASTER_CLIENT_CHANNEL_OBJECT_H_
