// Shapes as other programs take them.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/feature/feature.h"
#include "base/feature/sqlite_blob.h"
#include "base/system/wide_string.h"
#include "client/connection/coordsys_text.h"
#include "client/shape/search_filter.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_forms.h"

using namespace kob;

namespace {

// The shared path behind the WKB and the binary export: `write` is the library function that does
// the work, and both such functions have this signature. The shape is tested first, so a call with
// neither shape nor buffer gives GXE_BAD_SHAPE.
int32_t as_bytes(const GX_SHAPE* shape, int32_t room, int32_t* size, uint8_t* bytes,
                 int32_t (*write)(const GX_SHAPE*, int32_t, int32_t*, uint8_t*)) {
  if (!shape) return GXE_BAD_SHAPE;
  return bytes ? status_of(write(shape, room, size, bytes)) : GXE_NULL_POINTER;
}

// The library writes bytes, but callers want wide characters, so the text goes through a string of
// its own and is widened from there.
int32_t as_text(const GX_SHAPE* shape, int32_t room, WChar* text) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!text) return GXE_NULL_POINTER;
  // A negative room would turn into an enormous string length, so it makes an empty string here.
  // The library still gets `room` as it came.
  std::string bytes(std::max(room, 0), '\0');
  if (int32_t code = TqShapeToText(shape, 0, room, bytes.data())) return status_of(code);
  return GXS_WCharsFromAChars(text, bytes.c_str(), -1);
}

// --- Spatial types of databases ---

// How each takes a shape. A search window goes as a denser area up to this filter type.
struct Encoding {
  // Also handed as it stands to TqShapeToWkbEx.
  int32_t form;  // of well-known binary; 0: there is no such type
  // The default of -1 leaves no filter type that could match, so such a type gets the shape
  // itself.
  int32_t last_window = -1;
  bool flat = false;  // neither z nor measures
};
// The index is the spatial type, so the order of the entries matters. Types 0 and 9 are gaps.
// Types 1, 16 and 18 take windows for filter types 0 and 1, type 15 only for 0. Types 1 and 2 are
// the flat ones.
constexpr Encoding kEncodings[] = {
    {0}, {1, 1, true}, {2, -1, true}, {2}, {1}, {2},    {2},    {2}, {2},    {0},
    {2}, {2},          {2},           {2}, {2}, {2, 0}, {2, 1}, {2}, {2, 1}, {2},
};

// Null stands for a type out of range as well as for a gap in the table: -1, 0, 9 and 20 all end
// here, and the callers turn that into GXE_INVALID_PARAMETER.
const Encoding* encoding_of(int32_t type) {
  if (type < 0 || type >= std::ssize(kEncodings) || kEncodings[type].form == 0) return nullptr;
  return &kEncodings[type];
}

// A filter type of -1 means no search at all and is never a window, whatever the encoding. With
// `last_window` 0, filter type 0 is a window and 1 is not.
bool is_window(const Encoding& encoding, int32_t filter_type) {
  return filter_type >= 0 && filter_type <= encoding.last_window;
}

// An area for a search on the globe that covers the shape's envelope.
int32_t make_window(const GX_SHAPE& shape, int32_t spatial_type, LibraryShape* window) {
  // The new shape goes to `window` right after it is made, so that the early returns below don't
  // lose it.
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(shape.coordref, &made)) return status_of(code);
  window->reset(made);
  if (int32_t status = GXS_prepare_coordsys_for_transmission(made->coordref)) return status;
  GX_ENVELOPE envelope;
  // The extent comes from the caller's shape. The new one has no points until the last call fills
  // it from this envelope.
  if (int32_t code = TqShapeGetExtent(&shape, 0, &envelope)) return status_of(code);
  return for_client(GXS_geog_type_search_envp_to_densify_shape(spatial_type, made->coordref,
                                                               &envelope, nullptr, made));
}

// BigQuery reads GeoJSON, and has no way to tell the inside of the whole world from its outside
// but this order of the corners.
constexpr std::string_view kNilJson = R"({"type":"GeometryCollection","geometries":[]})";
// The ring runs counterclockwise: up at 180, west along the top, down at -180, then back to its
// first corner.
constexpr std::string_view kWorldJson =
    R"({"type":"Polygon","coordinates":[[[180,-90],[180,90],[-180,90],[-180,-90],[180,-90]]]})";

// Writes any shape as it is. The overload below decides which shape or fixed text is wanted and
// ends here for all but the fixed texts.
int32_t make_json(const GX_SHAPE& shape, int32_t spatial_type, std::string* text) {
  char* made = nullptr;
  if (int32_t code = TqShapeToGeoJSON(&shape, spatial_type, &made)) return status_of(code);
  // The library made this string and must free it too, even if the copy into `text` throws.
  const std::unique_ptr<char, void (*)(char*)> json(made, TqJSONStringFree);
  *text = made;
  return GXE_SUCCESS;
}

// `too_long` is the status when the text does not fit.
int32_t make_json(const GX_SHAPE& shape, int32_t filter_type, std::string* text,
                  int32_t* too_long) {
  *too_long = GXE_BINARY_BUFFER_TOO_SMALL;
  *text = kNilJson;
  // An empty shape is answered before its extent is needed. The two fixed texts report
  // GXE_BINARY_BUFFER_TOO_SMALL when they don't fit, a text made from a shape reports
  // GXE_SHAPE_TEXT_TOO_LONG.
  if (TqShapeIsNil(&shape)) return GXE_SUCCESS;
  const bool as_window = is_window(kEncodings[GXS_BIGQUERY_GEOGRAPHY], filter_type);
  if (as_window) {
    GX_ENVELOPE envelope;
    if (int32_t code = TqShapeGetExtent(&shape, 0, &envelope)) return status_of(code);
    *text = kWorldJson;
    // If the envelope is smaller than the world, the text set above is only provisional, and the
    // window's own text replaces it at the end.
    if (GXS_geog_envp_is_whole_world(&envelope)) return GXE_SUCCESS;
  }
  *too_long = GXE_SHAPE_TEXT_TOO_LONG;
  if (!as_window) return make_json(shape, GXS_BIGQUERY_GEOGRAPHY, text);
  LibraryShape window;
  if (int32_t status = make_window(shape, GXS_BIGQUERY_GEOGRAPHY, &window)) return status;
  return make_json(*window, GXS_BIGQUERY_GEOGRAPHY, text);
}

// Builds the whole text first and touches the caller's buffer only once it is known to fit.
int32_t as_json(const GX_SHAPE& shape, int32_t filter_type, int32_t room, int32_t* size,
                uint8_t* buffer) {
  std::string text;
  int32_t too_long = 0;
  if (int32_t status = make_json(shape, filter_type, &text, &too_long)) return status;
  // One more than the text for the terminating zero, which is copied as well.
  const auto needed = static_cast<int32_t>(text.size() + 1);
  // A text made from a shape tells its size even when it doesn't fit: 49 characters with room for
  // 10 give a size of 50 along with the error. A fixed text that doesn't fit leaves `size`
  // untouched.
  if (needed <= room || too_long == GXE_SHAPE_TEXT_TOO_LONG) *size = needed;
  if (needed > room) return too_long;
  std::memcpy(buffer, text.c_str(), needed);
  return GXE_SUCCESS;
}

// BigQuery branches off to JSON. For the other types the shape is replaced by a window, flattened
// in a copy, or written as it is.
int32_t as_dbms_form(const GX_SHAPE* shape, int32_t spatial_type, int32_t filter_type, int32_t room,
                     int32_t* size, uint8_t* buffer) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!buffer || !size) return GXE_NULL_POINTER;
  const Encoding* encoding = encoding_of(spatial_type);
  if (!encoding) return GXE_INVALID_PARAMETER;
  if (spatial_type == GXS_BIGQUERY_GEOGRAPHY) {
    return as_json(*shape, filter_type, room, size, buffer);
  }
  // Stays empty when the caller's shape can be written directly; the last statement picks between
  // the two.
  LibraryShape other;
  if (is_window(*encoding, filter_type)) {
    if (int32_t status = make_window(*shape, spatial_type, &other)) return status;
  } else if (encoding->flat && (TqShapeIs3D(shape) || TqShapeIsMeasured(shape))) {
    // Z and measures are taken away in place, so this works on a copy and the caller's shape keeps
    // them.
    if (int32_t code = copy_shape(shape, &other)) return status_of(code);
    // Curves become plain points before the conversion, since a curve may arrive without any
    // points that could be converted.
    if (int32_t code = TqsShapeMakeNonParametric(other.get())) return status_of(code);
    if (int32_t status = GXS_feature_convert(other.get(), 0)) return for_client(status);
  }
  return status_of(
      TqShapeToWkbEx(other ? other.get() : shape, room, -1, encoding->form, 0, size, buffer));
}

// Must choose between window and shape just as as_dbms_form does, or the size would belong to
// another form. A null `size` gives GXE_BAD_SHAPE here, not GXE_NULL_POINTER.
int32_t get_dbms_size(const GX_SHAPE* shape, int32_t spatial_type, int32_t filter_type,
                      int32_t* size) {
  if (!shape || !size) return GXE_BAD_SHAPE;
  const Encoding* encoding = encoding_of(spatial_type);
  if (!encoding) return GXE_INVALID_PARAMETER;
  if (spatial_type == GXS_BIGQUERY_GEOGRAPHY) {
    std::string text;
    int32_t ignored = 0;
    // The text is built in full only to be counted. Nothing is written, so the status for a lack
    // of room has no use.
    if (int32_t status = make_json(*shape, filter_type, &text, &ignored)) return status;
    *size = static_cast<int32_t>(text.size() + 1);
    return GXE_SUCCESS;
  }
  LibraryShape window;
  if (is_window(*encoding, filter_type)) {
    if (int32_t status = make_window(*shape, spatial_type, &window)) return status;
  }
  return status_of(TqShapeGetWkbSize(window ? window.get() : shape, size));
}

// --- SQLite ---

int32_t as_blob(GX_SHAPE* shape, int32_t sql_type, int32_t room, uint8_t** blob, int32_t* length) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!blob || !length) return GXE_NULL_POINTER;
  // The flags follow the arrays that the shape really has, so a flat shape is packed without z or
  // measures.
  const uint32_t eflags =
      GX_HIGH_PRECISION_MASK | (shape->z ? GX_3D_MASK : 0) | (shape->m ? GX_MEASURE_MASK : 0);
  int32_t status = GXS_comp_feature_alloc(shape, shape->num_points, eflags, 0);
  if (!status) status = compress_feature(shape, eflags);
  // A curve went without its points, but the caller's shape stays as it was.
  const int32_t code = TqsShapeGenerateParametricPts(shape);
  // The points have been restored by now whether or not packing worked; only then are the errors
  // looked at, the earlier one first.
  if (status) return for_client(status);
  if (code) return status_of(code);
  void* buffer = *blob;
  // Without a buffer nothing is allocated, whatever `room` says, and a negative room counts as 0.
  uint64_t allocated = buffer ? std::max(room, 0) : 0;
  // With a null `old` this is a plain allocation. A buffer that the caller passes in must
  // therefore come from malloc or from an earlier call, and GX_sqliteblob_free releases it.
  const GXS_GROW_BUFFER grow = [](void* old, int64_t size) -> void* {
    return std::realloc(old, size);
  };
  // Growing may move the buffer, so its address goes back to the caller even when the call fails;
  // the old one may be gone.
  status = GXS_comp_feature_to_sqliteblob(shape, sql_type, grow, &buffer, &allocated, length);
  *blob = static_cast<uint8_t*>(buffer);
  return status == GXE_OUT_OF_SERVER_MEMORY ? GXE_OUT_OF_MEMORY : status;
}

// Reads into a shape of its own and exchanges contents only after every step has worked, so a
// refused blob leaves the caller's shape as it was.
int32_t from_blob(const uint8_t* blob, int32_t length, GX_SHAPE* shape) {
  constexpr int32_t kHead = 10;
  if (!blob) return GXE_NULL_POINTER;
  if (length < kHead) return GXE_INVALID_PARAMETER;
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  if (TqShapeIsReadOnly(shape)) return GXE_SHAPE_IS_READ_ONLY;
  // Damaged bytes may tell of points that don't come, so they are read aside.
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(shape->coordref, &made)) return status_of(code);
  // Frees whatever it holds on each way out: a half-read shape after an error, the caller's old
  // contents after success.
  const OwnShape read(made);
  // The exchange would otherwise lose the caller's feature id.
  read->feature_id = shape->feature_id;
  int32_t status = GXS_sqliteblob_to_comp_feature(blob, length, made, 1, nullptr);
  if (!status) status = GXS_feature_uncompress(0, made, nullptr);
  // Cleared before the status is looked at, because `read` must not free memory inside the
  // caller's blob on any path.
  read->compressed = nullptr;  // it lies in the blob
  read->compressed_size = 0;
  if (!status) status = GXS_calc_notransmit_fields(made);
  if (status) return for_client(status);
  TqsShapeExchange(made, shape);
  // These four swaps complete the exchange. The caller's shape gets the new values, with
  // `compressed` null, and its old data, annotation and CAD go away with `read`.
  std::swap(read->compressed, shape->compressed);
  std::swap(read->compressed_size, shape->compressed_size);
  std::swap(read->anno, shape->anno);
  std::swap(read->cad, shape->cad);
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_shape_as_WKB(const GX_SHAPE* shape, int32_t alloc_size, int32_t* binary_size,
                        uint8_t* WKB_type) {
  return TRACED(as_bytes(shape, alloc_size, binary_size, WKB_type, TqShapeToWkb), IN(shape),
                IN(alloc_size), ADR(binary_size), OPAQUE("CHAR", WKB_type), OUT(binary_size),
                OPAQUE_OUT("CHAR", WKB_type));
}
int32_t GX_shape_get_WKB_size(const GX_SHAPE* shape, int32_t* size) {
  return TRACED(ask(shape, TqShapeGetWkbSize, size), IN(shape), ADR(size), OUT(size));
}
int32_t GX_shape_as_binary(const GX_SHAPE* shape, int32_t alloc_size, int32_t* binary_size,
                           uint8_t* binary_type) {
  return TRACED(as_bytes(shape, alloc_size, binary_size, binary_type, TqShapeToBinary), IN(shape),
                IN(alloc_size), ADR(binary_size), OPAQUE("CHAR", binary_type), OUT(binary_size),
                OPAQUE_OUT("CHAR", binary_type));
}
int32_t GX_shape_get_binary_size(const GX_SHAPE* shape, int32_t* size) {
  return TRACED(ask(shape, TqShapeGetBinarySize, size), IN(shape), ADR(size), OUT(size));
}

int32_t GX_shape_as_textW(const GX_SHAPE* shape, int32_t alloc_size, WChar* text_shape) {
  return TRACED(as_text(shape, alloc_size, text_shape), IN(shape), IN(alloc_size), ADR(text_shape),
                OUT(text_shape));
}
// Goes by way of the wide form, then into the process code page. That call does the tracing.
int32_t GX_shape_as_text(const GX_SHAPE* shape, int32_t alloc_size, char* text_shape) try {
  if (!shape) return GXE_BAD_SHAPE;
  // Needed here because the wide call sees only the temporary buffer and could not notice a null
  // `text_shape`.
  if (!text_shape) return GXE_NULL_POINTER;
  Text wide(std::max(alloc_size, 0), u'\0');
  if (int32_t status = GX_shape_as_textW(shape, alloc_size, wide.data())) return status;
  return GXS_ACharsFromWChars(text_shape, wide.c_str(), -1);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
int32_t GX_shape_get_text_size(const GX_SHAPE* shape, int32_t* size) {
  return TRACED(ask(shape, TqShapeGetTextSize, size), IN(shape), ADR(size), OUT(size));
}

// Passes filter type -1, so this entry never sends a window.
int32_t GX_shape_as_dbms_WKB(const GX_SHAPE* shape, int32_t spatial_type, int32_t alloc_size,
                             int32_t* binary_size, uint8_t* WKB_type) {
  return TRACED(as_dbms_form(shape, spatial_type, -1, alloc_size, binary_size, WKB_type), IN(shape),
                IN(spatial_type), IN(alloc_size), ADR(binary_size), OPAQUE("CHAR", WKB_type),
                OUT(binary_size), OPAQUE_OUT("CHAR", WKB_type));
}
int32_t GX_shape_as_dbms_WKB_extended(const GX_SHAPE* shape, int32_t spatial_type,
                                      int32_t filter_type, int32_t alloc_size, int32_t* binary_size,
                                      uint8_t* WKB_type) {
  return TRACED(as_dbms_form(shape, spatial_type, filter_type, alloc_size, binary_size, WKB_type),
                IN(shape), IN(spatial_type), IN(filter_type), IN(alloc_size), ADR(binary_size),
                OPAQUE("CHAR", WKB_type), OUT(binary_size), OPAQUE_OUT("CHAR", WKB_type));
}
// Ask with the filter type that the form will be written with: a window and the shape itself
// differ in size.
int32_t GX_shape_get_dbms_WKB_size(const GX_SHAPE* shape, int32_t spatial_type, int32_t filter_type,
                                   int32_t* size) {
  return TRACED(get_dbms_size(shape, spatial_type, filter_type, size), IN(shape), IN(spatial_type),
                IN(filter_type), ADR(size), OUT(size));
}

// The shape is not const because it is packed in place and its curve points are generated anew.
int32_t GX_shape_as_sqliteblob(GX_SHAPE* shape, int32_t shape_sql_type, int32_t blob_alloc_size,
                               uint8_t** sqlite_blob, int32_t* blob_len) {
  return TRACED(as_blob(shape, shape_sql_type, blob_alloc_size, sqlite_blob, blob_len),
                IN(shape).as("*shape"), IN(shape_sql_type), IN(blob_alloc_size),
                OPAQUE("const UCHAR", sqlite_blob).as("**sqlite_blob"),
                ADR(blob_len).as("*blob_len"), OUT(blob_len).as("*blob_len"));
}
int32_t GX_shape_generate_from_sqliteblob(const uint8_t* sqlite_blob, int32_t blob_len,
                                          GX_SHAPE* shape) {
  return TRACED(from_blob(sqlite_blob, blob_len, shape),
                OPAQUE("const UCHAR", sqlite_blob).as("*sqlite_blob"), IN(blob_len), ADR(shape),
                OUT(shape));
}
// Matches the realloc in as_blob. Null is allowed, as for std::free.
void GX_sqliteblob_free(uint8_t* sqlite_blob) {
  TRACED(std::free(sqlite_blob), OPAQUE("UCHAR", sqlite_blob).as("*sqlite_blob"));
}
