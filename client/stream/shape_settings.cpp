// What a stream does with shapes that are no sound ones, filters in a database's own spatial types,
// and the errors of streams as 8-bit text.
#include "base/feature/feature.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/feature_record.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/narrow_error.h"
#include "client/stream/input_shape.h"
#include "client/stream/stream.h"
#include "client/trace/traced.h"
#include "kob/stream_shapes.h"

namespace kob {
namespace {

// Sets whether a stream delivers faulty shapes, sends a shape as a filter in a database's own
// spatial type, and hands out a stream's error in 8 bits. The two settings check the stream first
// and send a single command once nothing is left to refuse. The mode is also kept on the client's
// stream, which answers the getter and spares a call when nothing changes. A filter is packed
// completely into a SentShape before its command begins. The error function checks handle and
// connection itself, without stream_call.
int32_t get_narrow_error(GX_STREAM* handle, GX_ERROR_A* error) {
  if (!handle) return GXE_NULL_POINTER;
  const GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return GXE_STREAM_NOT_FOUND;
  {
    // The lock only shows whether the connection can be used. The block releases it before the
    // wide function is called.
    const ConnectionLock lock(const_cast<GX_CONNECTION*>(connection), kWithServer);
    if (lock.status()) return lock.status();
  }
  if (!error) return GXE_NULL_POINTER;
  // Zeroed first, so narrow_error has something defined to convert even if the wide call fails;
  // error is filled in either case.
  GX_ERROR wide{};
  const int32_t status = GX_stream_get_ext_errorW(handle, &wide);
  narrow_error(wide, error);
  return status;
}

// --- Faulty shapes ---

int32_t set_invalid_shapes(GX_STREAM* handle, int32_t mode) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    constexpr int32_t kFirstRelease = 90000;
    if (stream.status == kClosed || stream.status == kFinished) return GXE_OUT_OF_SEQUENCE;
    // Only streams that read, or have no operation yet, can have a mode for the shapes they fetch.
    switch (stream.operation) {
      case kFetchRow:
      case kLayerQuery:
      case kNoOperation:
      case kPredefinedQuery:
        break;
      default:
        return GXE_INVALID_STREAM_OPERATION;
    }
    // This comes before the check of the release, so asking for the mode already in force succeeds
    // on an older server too.
    if (mode == stream.invalid_shapes) return GXE_SUCCESS;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    const int32_t status = r.call(Command::SetInvalidShapeMode, stream.id, mode);
    if (status) return status;
    // Kept only after the server has agreed, so both sides hold the same mode.
    stream.invalid_shapes = mode;
    stream.is_stale = true;  // the server's stream keeps the mode
    return GXE_SUCCESS;
  });
}

// --- A filter that the database applies ---

int32_t check_filter_type(int32_t spatial_type) {
  // These constants number spatial types, not DBMSs. Types from 0 to 19 are known except 9, but
  // only three can be sent: 4 passes, 5 is not implemented, and 9 or 20 is invalid.
  constexpr int32_t kOracle = 3, kOracleSdo = 4, kHana = 12, kUnknown = 9, kLast = 19;
  if (spatial_type == kOracle || spatial_type == kOracleSdo || spatial_type == kHana)
    return GXE_SUCCESS;
  return spatial_type < 0 || spatial_type > kLast || spatial_type == kUnknown
             ? GXE_INVALID_PARAMETER
             : GXE_NOT_IMPLEMENTED;
}

// A shape as it travels, with its reference.
class SentShape {
 public:
  // This runs before the members are destroyed, so the feature goes while the reference it was
  // made with still exists.
  ~SentShape() { GXS_comp_feature_free(&feature_); }

  int32_t prepare(const GX_SHAPE& shape) {
    constexpr uint32_t kParts = GX_3D_MASK | GX_MEASURE_MASK | GX_CAD_MASK;
    // The shape belongs to the caller and is const. The next step prepares the reference for
    // sending, and does so on this copy.
    if (int32_t status = copy_coordref(shape.coordref, reference_)) return status;
    if (int32_t status = GXS_prepare_coordsys_for_transmission(reference_.get())) return status;
    if (int32_t code = TqsShapeInit(reference_.get(), &feature_))
      return GXS_map_shape_error_to_client(code);
    if (int32_t status = give_attachments(features_of(shape), &feature_)) return status;
    return pack_shape(shape, kParts, &feature_);
  }
  int32_t write(CHANLSYS* channel) const {
    // The reference goes first and the feature after it; the reader must take them in the same
    // order.
    const int32_t status = CH_write_coordref(channel, reference_.get());
    return status ? status : CH_write_compressed_feature(channel, &feature_);
  }

 private:
  OwnCoordref reference_;
  // Zeroed, because the destructor frees it even when prepare stopped before TqsShapeInit.
  GX_SHAPE feature_{};
};

// Filled by position in GX_stream_set_spatial_filter_shape. All six have the same type, so a
// changed order would compile and send the wrong numbers.
struct Filter {
  int32_t spatial_type, filter_type, srid, srid_type, shape_dimensions, index_dimensions;
};

int32_t set_filter(GX_STREAM* handle, const Filter& f, const GX_ENVELOPE* envelope,
                   const GX_ZM_RANGE* range, const GX_SHAPE* shape) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    constexpr int32_t kFirstRelease = 101000;
    constexpr GX_ENVELOPE kNoEnvelope = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
    // Goes out when the caller gives no range, as the command has no way to leave one out. Both
    // minima come first here, while the command takes them as min_z, max_z, min_m, max_m.
    constexpr GX_ZM_RANGE kNoRange = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
    if (stream.status == kInitialize && stream.operation != kPreparedSql)
      return GXE_INVALID_STREAM_OPERATION;
    if (stream.status == kExecute || stream.status == kFetch) return GXE_STREAM_IN_PROGRESS;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (!shape || !TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
    // needs gives an error for a server older than kWideIds. Such a server gets no shape with more
    // than 2147483647 points.
    if (r.needs(kWideIds) && shape->num_points > INT32_MAX) return GXE_OVERFLOW_32BIT;
    if (int32_t status = check_filter_type(f.spatial_type)) return status;
    // The server must not wait for a shape that can't be made.
    SentShape sent_shape;
    if (int32_t status = sent_shape.prepare(*shape)) return status;
    const GX_ENVELOPE& e = envelope ? *envelope : kNoEnvelope;
    const GX_ZM_RANGE& zm = range ? *range : kNoRange;
    // The callback writes the shape as the last argument, while the command is being sent, so
    // sent_shape must live until the call returns.
    return r.call(Command::SetSpatialFilterShp, stream.id, f.spatial_type, f.filter_type, f.srid,
                  f.srid_type, f.shape_dimensions, f.index_dimensions, e.minx, e.miny, e.maxx,
                  e.maxy, zm.min_z, zm.max_z, zm.min_m, zm.max_m,
                  sent([&](CHANLSYS* channel) { return sent_shape.write(channel); }));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_get_ext_error(GX_STREAM* stream, GX_ERROR_A* error) {
  return get_narrow_error(stream, error);
}

int32_t GX_stream_get_invalidshape_mode(GX_STREAM* stream, int32_t* fetchinvalid) {
  const auto get = [&](const Stream& found, Request&) {
    if (!fetchinvalid) return GXE_NULL_POINTER;
    *fetchinvalid = found.invalid_shapes == 1;
    return GXE_SUCCESS;
  };
  return TRACED(stream_call(stream, get), ADR(stream), OUT_AS(bool, fetchinvalid));
}
int32_t GX_stream_set_invalidshape_mode(GX_STREAM* stream, int32_t fetchinvalid) {
  return TRACED(set_invalid_shapes(stream, fetchinvalid), ADR(stream), IN_AS(bool, fetchinvalid));
}

int32_t GX_stream_set_spatial_filter_shape(GX_STREAM* handle, int32_t native_spatial_type,
                                           int32_t filter_type, int32_t srid, int32_t srid_type,
                                           int32_t shape_dims, int32_t sidx_dims,
                                           const GX_ENVELOPE* XYExtent,
                                           const GX_ZM_RANGE* zm_extent, const GX_SHAPE* in_shape) {
  const Filter filter{native_spatial_type, filter_type, srid, srid_type, shape_dims, sidx_dims};
  return TRACED(set_filter(handle, filter, XYExtent, zm_extent, in_shape), ADR(handle),
                IN(native_spatial_type), IN(filter_type), IN(srid), IN(srid_type), IN(shape_dims),
                IN(sidx_dims), IN(XYExtent), IN_AS(mrange, zm_extent).as("Mrange"),
                IN_AS(zrange, zm_extent).as("Zrange"), IN(in_shape));
}
