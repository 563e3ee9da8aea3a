// The base of all that sends rasters or reads them, also in server programs. What fails is thrown
// as an integer: -10 for the channel, -1 for a record that can't be coded, and the status of a
// command.
#ifndef KOB_CLIENT_RASTER_CHANNEL_OBJECT_H_
#define KOB_CLIENT_RASTER_CHANNEL_OBJECT_H_

#include "base/protocol/raster_record.h"
#include "kob/coordref.h"

class GX_CLASS chObject {
 public:
  explicit chObject(CHANLSYS* channel = nullptr) : channel(channel) {}
  virtual ~chObject() = default;

  // Bands come with their objects, which the records own. `count` brings the room of the array and
  // receives how many came.
  virtual void readRasterBandList(GX_RASBANDINFO* bands, int32_t* count);
  virtual void readRasterBand(GX_RASBANDINFO* band);
  void writeRasterBandList(GX_RASBANDINFO* bands, int32_t count);
  void writeRasterBand(GX_RASBANDINFO* band);

  void sendCommand(int32_t command);
  void writeLong(int32_t value);
  int32_t readLong();
  int32_t readLong(int32_t& value) { return value = readLong(); }
  void writeBlock(const void* bytes, uint32_t count);
  void readBlock(void* bytes, uint32_t count);
  void writeLfloatArray(const double* values, int32_t count);
  void readLfloatArray(double* values, int32_t count);
  void writeString(const WChar* text);
  void readSafeString(WChar* text, int32_t limit);  // in units, without the terminator
  void flush();

  void writeRaster(const GX_RASTERINFO* raster);
  void readRaster(GX_RASTERINFO* raster);
  void writeRasterConstraint(const GX_RASCONSTRAINT* constraint);
  void readRasterConstraint(GX_RASCONSTRAINT** constraint);  // makes it
  void writeRasterColumn(const GX_RASCOLINFO* column);
  // The coordinate system comes as a text, from which it is made.
  void readRasterColumn(GX_RASCOLINFO* column, bool keep_text);
  void writeRasterColumnList(const GX_RASCOLINFO* columns, int32_t count);
  void readRasterColumnList(GX_RASCOLINFO* columns, int32_t* count);
  void writeRasterAttr(GX_RASTERATTR* raster);
  void writeRasterAttrPre101(const GX_RASTERATTR* raster);
  // Into a record that is set up. Says whether the sender has records of bands, which may follow.
  bool readRasterAttr(GX_RASTERATTR* raster);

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

#endif  // KOB_CLIENT_RASTER_CHANNEL_OBJECT_H_
