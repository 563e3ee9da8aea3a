/*
 * Turns the statuses of the channel calls into thrown integers, so that callers can send and read
 * records one after another without testing each result. Calls whose failure can only mean the
 * link go through check_link, which makes one number of every failure, while records coded field
 * by field go through check_record, which keeps GXE_FAILED apart. Columns need a second step after
 * the read, in which make_system builds the coordinate system from the text that came. Nothing
 * here marks what comes next, so the reader has to call the methods in the order of the writer.
 */
#include "client/raster/channel_object.h"

#include <cstring>
#include <string>

#include "base/protocol/primitives.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/request_frame.h"

namespace {

// The braces make the thrown value an int whatever the type of the constant, and a handler for int
// catches no other type.
void check_link(int32_t status) {
  if (status != GXE_SUCCESS) throw int{GXE_NETWORK_IO};
}
// Throws the status of a record that is coded field by field.
void check_record(int32_t status) {
  // Has to be looked at first, since check_link would turn GXE_FAILED into GXE_NETWORK_IO like any
  // other failure.
  if (status == GXE_FAILED) throw int{GXE_FAILED};
  check_link(status);
}

void make_system(GX_COORDREF* coordref, bool keep_text) {
  if (!coordref) return;
  // Copied before the rebuild, which works on the same record. An empty text is not put back
  // afterwards.
  const std::string text = keep_text && coordref->description ? coordref->description : "";
  if (int32_t status = GXS_rebuild_transmitted_coordsys(coordref)) throw int{status};
  if (!text.empty()) coordref->description = strdup(text.c_str());
}

}  // namespace

void chObject::writeLong(int32_t value) {
  check_link(CH_write_long(channel, value));
}
int32_t chObject::readLong() {
  int32_t value = 0;
  check_link(CH_read_long(channel, &value));
  return value;
}
void chObject::writeBlock(const void* bytes, uint32_t count) {
  check_link(CH_write_block(channel, bytes, count));
}
void chObject::readBlock(void* bytes, uint32_t count) {
  check_link(CH_read_block(channel, bytes, count));
}
void chObject::writeLfloatArray(const double* values, int32_t count) {
  // The count must not be negative, as the cast would make a huge one of it: -1 becomes
  // 4294967295.
  check_link(CH_write_lfloat_array(channel, values, static_cast<uint32_t>(count)));
}
void chObject::readLfloatArray(double* values, int32_t count) {
  check_link(CH_read_lfloat_array(channel, values, static_cast<uint32_t>(count)));
}
void chObject::writeString(const WChar* text) {
  check_link(CH_write_string(channel, text));
}
void chObject::readSafeString(WChar* text, int32_t limit) {
  check_link(CH_read_safe_string(channel, text, limit));
}
void chObject::sendCommand(int32_t command) {
  // The status is thrown as it came and not folded into GXE_NETWORK_IO, so the caller still sees
  // which one it was.
  if (int32_t status = GXS_srvr_command(channel, command)) throw int{status};
}
void chObject::flush() {
  check_link(CH_flush(channel));
}

// --- Records ------------------------------------------------------------------------------------

void chObject::readRasterBandList(GX_RASBANDINFO* bands, int32_t* count) {
  check_record(CH_read_rasterband_list(channel, bands, count));
}
void chObject::readRasterBand(GX_RASBANDINFO* band) {
  check_record(kob::read_band(channel, *band));
}
void chObject::writeRasterBandList(GX_RASBANDINFO* bands, int32_t count) {
  check_record(CH_write_rasterband_list(channel, bands, count));
}
void chObject::writeRasterBand(GX_RASBANDINFO* band) {
  check_record(kob::write_band(channel, *band));
}
void chObject::writeRaster(const GX_RASTERINFO* raster) {
  check_link(CH_write_raster(channel, raster));
}
void chObject::readRaster(GX_RASTERINFO* raster) {
  check_link(CH_read_raster(channel, raster));
}
void chObject::writeRasterConstraint(const GX_RASCONSTRAINT* constraint) {
  check_link(CH_write_rasconstraint(channel, constraint));
}
void chObject::readRasterConstraint(GX_RASCONSTRAINT** constraint) {
  check_link(CH_read_rasconstraint(channel, constraint));
}
void chObject::writeRasterColumn(const GX_RASCOLINFO* column) {
  check_link(CH_write_rastercolumn(channel, column));
}
void chObject::readRasterColumn(GX_RASCOLINFO* column, bool keep_text) {
  kob::forget_systems(column->coordref);
  check_link(CH_read_rastercolumn(channel, column));
  make_system(column->coordref, keep_text);
}
void chObject::writeRasterColumnList(const GX_RASCOLINFO* columns, int32_t count) {
  check_link(CH_write_rastercolumn_list(channel, columns, count));
}
void chObject::readRasterColumnList(GX_RASCOLINFO* columns, int32_t* count) {
  check_link(CH_read_rastercolumn_list(channel, columns, count));
  // Runs over the count that the read has stored, which may differ from the room that the caller
  // passed in.
  for (int32_t i = 0; i < *count; ++i) make_system(columns[i].coordref, false);
}
void chObject::writeRasterAttr(GX_RASTERATTR* raster) {
  check_record(kob::write_attributes(channel, *raster));
}
void chObject::writeRasterAttrPre101(const GX_RASTERATTR* raster) {
  check_record(kob::write_old_attributes(channel, *raster));
}
bool chObject::readRasterAttr(GX_RASTERATTR* raster) {
  bool has_bands = false;
  // Throws before the return, so the flag reaches the caller only with a record that was read.
  check_record(kob::read_attributes(channel, *raster, &has_bands));
  return has_bands;
}

void chObject::prepareCoordref(GX_COORDREF* coordref) {
  if (int32_t status = GXS_prepare_coordsys_for_transmission(coordref)) throw int{status};
}
