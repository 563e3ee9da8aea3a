/*
 * Brings the values of a stream's current row into the caller's memory. read_value() goes by the
 * column's type: numbers and dates are copied, texts checked for length, documents unpacked, large
 * objects gathered from file, driver, block or server, and shapes decoded, given their reference
 * and projected if the stream wants it. read_sent_shape() is a shortcut for simple shapes and
 * leaves the others to read_value(). The inflater and the shape used for projecting are made at
 * first need and stay with the stream for later rows.
 */
#include "client/stream/read_values.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/feature/feature.h"
#include "base/feature/varint.h"
#include "base/geometry/cells.h"
#include "base/geometry/tq.h"
#include "base/protocol/layer_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/row_values.h"
#include "base/system/wide_string.h"
#include "client/shape/shape.h"
#include "client/stream/define.h"
#include "client/stream/driver_rows.h"
#include "client/stream/values.h"
#include "kob/shape_relations.h"

namespace kob {
namespace {

// Units are counted up to the terminator. A column of size 10 gives at most 10 units, so the
// target needs room for 11 with the terminator; a text of 11 units is refused before anything is
// written.
int32_t read_text(const void* value, int32_t size, StreamColumn::Form form, void* target) {
  const auto* units = static_cast<const WChar*>(value);
  const TextView text(units, static_cast<size_t>(GXS_wstrlen(units)));
  // Databases need not keep to the size that a column was declared with.
  if (text.size() > static_cast<size_t>(size)) return GXE_BUFFER_TOO_SMALL;
  if (form == StreamColumn::kNarrow)
    return put_narrow({static_cast<char*>(target), static_cast<size_t>(size) + 1}, text);
  return put({static_cast<WChar*>(target), static_cast<size_t>(size) + 1}, text);
}

// The object from the block, and from the server what the block did not hold.
int32_t read_object(Stream& stream, Request& r, int16_t column, GX_BLOB_INFO* object) {
  if (!object->blob_buffer) object->blob_length = 0;
  if (stream.file) {
    const auto& whole = *static_cast<const GX_BLOB_INFO*>(stream.row.values[column]);
    object->blob_length = 0;  // that of the row before
    return append_object(whole.blob_buffer, whole.blob_length, object);
  }
  if (r.driver()) return read_driver_object(stream, *r.driver(), column, object);
  // Set at first so that a row of kFetchRow goes straight to the server. For other operations the
  // block is asked, and only if it gives this same answer is the request sent.
  int32_t status = SB_NOT_IN_BLOCK;
  if (stream.operation == kFetchRow) {
    object->blob_length = 0;
  } else {
    status = SB_get_blob(stream.block.get(), &stream.row, column, object);
  }
  if (status == SB_NOT_IN_BLOCK) {
    if (int32_t sent = r.send(Command::SendBlob, stream.id, column)) return sent;
    status = GXS_read_direct_blob(r.channel(), 0, 0, -1, object);
  }
  return for_client(status);
}

// A document as databases store it:
//
//   0   the length of the text (varint)
//   5   flags; 2: the text is not compressed
//   8   the text, or a zlib stream of it
constexpr int32_t kDocumentHeader = 8;

// Drivers don't count the header of a text that is not compressed.
int64_t size_of(const GX_XMLDOC& stored, bool is_drivers) {
  // A driver's plain text of 22 bytes has the length 22 and comes out as 30, so that
  // read_document() can take off the 8 bytes of header in either case.
  const bool is_plain = is_drivers && stored.text && stored.length > 0 && (stored.text[5] & 2);
  return int64_t{stored.length} + (is_plain ? kDocumentHeader : 0);
}

// Grows the caller's buffer only when the text is longer than its capacity, so that one record can
// serve many rows. The text gets no terminator; its end is known from the length alone.
int32_t read_document(Stream& stream, Request& r, int16_t column, GX_XMLDOC* document) {
  // Deflate can't shrink data by more than about 1032 to 1, so 10 packed bytes can't stand for
  // more than 10320 bytes of text.
  constexpr int32_t kBestCompression = 1032;
  const auto& stored = *static_cast<const GX_XMLDOC*>(stream.row.values[column]);
  const auto* bytes = reinterpret_cast<const uint8_t*>(stored.text);
  int64_t length = 0;
  // Tested before the length is read, because a value shorter than its header has none. That
  // reading stops before byte 5, where the flags are.
  const int64_t packed = size_of(stored, r.driver()) - kDocumentHeader;
  if (packed < 0 || !varint::read(bytes, bytes + 5, &length) || length < 0)
    return GXE_XML_DATA_CORRUPT;
  const bool is_plain = bytes[5] & 2;
  // A length that the bytes can't hold would only take memory.
  if (length > (is_plain ? packed : std::min<int64_t>(packed * kBestCompression, INT32_MAX)))
    return GXE_XML_DATA_CORRUPT;
  if (length > document->capacity) {
    // A text without capacity is not handed to realloc; a new buffer is made instead. If this
    // fails, the old buffer and its capacity still stand.
    void* text = std::realloc(document->capacity > 0 ? document->text : nullptr, length);
    if (!text) return GXE_OUT_OF_MEMORY;
    document->text = static_cast<char*>(text);
    document->capacity = static_cast<int32_t>(length);
  }
  document->length = static_cast<int32_t>(length);
  if (length == 0) return GXE_SUCCESS;
  if (is_plain) {
    memcpy(document->text, bytes + kDocumentHeader, length);
    return GXE_SUCCESS;
  }
  if (!stream.inflater) {
    ZIPC_STREAM* inflater = nullptr;
    if (int32_t status = GXS_inflate_init(&inflater))
      return status == kNoMemory ? GXE_OUT_OF_MEMORY : GXE_XML_DATA_CORRUPT;
    stream.inflater.reset(inflater);
  }
  // The room goes in and the unpacked size comes out. A stream that unpacks to less than the
  // header promised is as corrupt as one that fails, so both are checked.
  uint32_t size = static_cast<uint32_t>(length);
  const int32_t status = GXS_inflate(stream.inflater.get(), document->text, &size,
                                     bytes + kDocumentHeader, static_cast<uint32_t>(packed));
  if (status == GXE_SUCCESS && size == length) return GXE_SUCCESS;
  document->length = 0;
  return GXE_XML_DATA_CORRUPT;
}

// The arrays of the caller's shape are lent to the feature, so that a loop over many rows allocates
// once.
void swap_arrays(GX_SHAPE& a, GX_SHAPE& b) {
  std::swap(a.points, b.points);
  std::swap(a.z, b.z);
  std::swap(a.m, b.m);
  std::swap(a.allocated_points, b.allocated_points);
}

void drop(int64_t*& values) {
  std::free(values);
  values = nullptr;
}

// An annotation that an earlier row left in the shape is cleared by setting a null one. When
// neither side has any, the call is saved.
int32_t take_attachments(const GX_SHAPE& feature, GX_SHAPE* shape) {
  const bool has_anno = GXS_comp_feature_has_anno(&feature);
  if (has_anno || shape->anno)
    if (int32_t status = GX_shape_set_anno(shape, has_anno ? feature.anno : nullptr)) return status;
  if (GXS_comp_feature_has_cad(&feature)) return GX_shape_set_cad(shape, feature.cad);
  // An empty record would keep this shape, too, from being edited and projected.
  GX_cad_free(std::exchange(shape->cad, nullptr));
  return GXE_SUCCESS;
}

// Statements can't always tell the reference of a column before its first shape is there.
bool lacks_coordref(const Stream& stream, int16_t column) {
  constexpr int32_t kNotYetKnown = -1;
  const OwnCoordref& coordref = stream.columns[column].coordref;
  return stream.operation == kPreparedSql && coordref && coordref->srid == kNotYetKnown;
}
// Reads the server's answer into the column's own reference, which the later steps use. The call
// may succeed while its reply holds a reference that can't be used, hence two results, of which
// the call's goes first.
int32_t complete_coordref(Stream& stream, Request& r, int16_t column) {
  if (r.driver() || !lacks_coordref(stream, column)) return GXE_SUCCESS;
  OwnCoordref& coordref = stream.columns[column].coordref;
  int32_t problem = GXE_SUCCESS;
  const auto reference =
      received([&](CHANLSYS* channel) { return read_coordref(channel, &coordref, &problem); });
  const int32_t status = r.call(Command::StreamGetCoordref, stream.id, column, reference);
  return status ? status : problem;
}

FeatureReferences references_of(const StreamColumn& column) {
  return {column.coordref.get(), column.second_coordref.get(),
          (column.shape_flags & GX_LAYER_HAS_SECONDARY) != 0};
}

int32_t give_coordref(const StreamColumn& column, GX_SHAPE* shape) {
  if (TqCoordRefIsEqualEx(shape->coordref, column.coordref.get(), 0)) return GXE_SUCCESS;
  return GXS_map_shape_error_to_client(TqCoordRefDuplicate(column.coordref.get(), shape->coordref));
}

// If the stream converts dimensions, the row's own flags decide. Otherwise only missing heights
// are added, and the flags then name measures too just where the shape has them.
int32_t give_dimensions(const Stream& stream, int16_t column, GX_SHAPE* shape) {
  const uint32_t eflags = stream.row.entity_flags[column];
  if (stream.converts_dimensions) return for_client(GXS_feature_convert(shape, eflags));
  // In a column of shapes with heights all have them. Files hold what was put in.
  if (stream.file || !(eflags & GX_3D_MASK) || shape->z || shape->parametric) return GXE_SUCCESS;
  return for_client(
      GXS_feature_convert(shape, GX_3D_MASK | (shape->m ? uint32_t{GX_MEASURE_MASK} : 0)));
}

// Any feature, into a shape that take_points() refuses.
int32_t uncompress_into(const FeatureReferences& references, GX_SHAPE& feature, GX_SHAPE* shape) {
  // Heights and measures of the shape that the record held before are no part of this one.
  const uint32_t contents = GXS_comp_feature_get_eflags(&feature);
  // give_dimensions() tells by z and m what a shape has, so arrays left from an earlier row would
  // pass for values of the new shape.
  if (!(contents & GX_3D_MASK)) drop(shape->z);
  if (!(contents & GX_MEASURE_MASK)) drop(shape->m);
  swap_arrays(feature, *shape);
  const int32_t status = uncompress_feature(0, &feature, references);
  // The arrays go back before the status is looked at; otherwise a failure would leave the
  // caller's memory with the row.
  swap_arrays(feature, *shape);
  if (status) return for_client(status);
  shape->feature_id = feature.feature_id;
  shape->num_points = feature.num_points;
  shape->entity_type = feature.entity_type;
  std::swap(shape->parametric, feature.parametric);
  shape->parametric_flags = feature.parametric_flags;
  TqsShapeSetCalcFlags(shape, 0);
  TqsShapeSortStoreFree(shape);
  return GXE_SUCCESS;
}

// Takes the points first, by take_points() or else uncompress_into(), then the reference, then the
// attachments. Dimensions come last, since they are decided by the z, m and parametric parts that
// the shape has by then.
int32_t take_shape(const Stream& stream, int16_t column, GX_SHAPE* shape) {
  const StreamColumn& info = stream.columns[column];
  auto& feature = *static_cast<GX_SHAPE*>(stream.row.values[column]);
  const FeatureReferences references = references_of(info);
  const SentFeature sent{feature.feature_id, feature.num_points, feature.entity_type,
                         feature.compressed_size, feature.compressed};
  if (!take_points(sent, references, shape))
    if (int32_t status = uncompress_into(references, feature, shape)) return status;
  if (int32_t status = give_coordref(info, shape)) return status;
  // Once it has the reference, which shapes of an annotation must share.
  if (int32_t status = take_attachments(feature, shape)) return status;
  return give_dimensions(stream, column, shape);
}

int32_t read_stored_shape(const Stream& stream, int16_t column, GX_SHAPE* shape) {
  const int32_t status = take_shape(stream, column, shape);
  if (!status) return GXE_SUCCESS;
  // It may have the points of one shape, and the reference or the annotation of another.
  shape->parametric_flags = 0;
  std::free(std::exchange(shape->parametric, nullptr));
  TqShapeMakeNil(shape);
  clear_attachments(shape);
  return status;
}

// With an output reference the row is read into stream.stored_shape and projected from there into
// the caller's shape; without one it is read straight into the caller's. The column's reference
// must be complete before either, as both ways rely on it.
int32_t read_shape(Stream& stream, Request& r, int16_t column, GX_SHAPE* shape) {
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  if (TqShapeIsReadOnly(shape)) return GXE_SHAPE_IS_READ_ONLY;  // a shape table's own
  if (int32_t status = complete_coordref(stream, r, column)) return status;
  if (!stream.output_coordref) return read_stored_shape(stream, column, shape);
  if (!stream.stored_shape) {
    GX_SHAPE* made = nullptr;
    if (int32_t status = GX_shape_create(stream.columns[column].coordref.get(), &made))
      return status;
    stream.stored_shape.reset(made);
  }
  if (int32_t status = read_stored_shape(stream, column, stream.stored_shape.get())) return status;
  const GX_COORDREF* to = stream.output_coordref.get();
  const KU_GEOGTRAN* transformation = stream.output_transformation.get();
  if (stream.columns[column].shape_flags & layer_option::kEndsWithMap)
    return GXS_map_shape_error_to_client(
        shape::Grid::project(*stream.stored_shape, *to, transformation, shape));
  return GX_shape_change_coordref(stream.stored_shape.get(), to, transformation, shape);
}

}  // namespace

// The conditions leave out what this path can't do: it has no Request to ask for a missing
// reference, doesn't project, and doesn't clear an old annotation or CAD record. False may come
// after points were written, so the caller has to go on to read_value(), which reads the shape
// anew and tells the status.
bool read_sent_shape(const Stream& stream, int16_t column, const SentFeature& feature,
                     GX_SHAPE* shape) {
  const StreamColumn& info = stream.columns[column];
  const bool is_plain = TqsShapeIsActive(shape) && !TqShapeIsReadOnly(shape) && !shape->anno &&
                        !shape->cad && !stream.output_coordref && !lacks_coordref(stream, column);
  return is_plain && take_points(feature, references_of(info), shape) &&
         !give_coordref(info, shape) && !give_dimensions(stream, column, shape);
}

int32_t read_value(Stream& stream, Request& r, int16_t column, StreamColumn::Form form,
                   void* target) {
  const GX_COLUMN_DEF& definition = stream.definition(column);
  const void* value = stream.row.values[column];
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
      memcpy(target, value, 2);
      return GXE_SUCCESS;
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE: {
      int32_t number;
      memcpy(&number, value, sizeof number);
      // The column holds 32 bits where the caller wants 64, and the assignment keeps the sign, so
      // -1 stays -1.
      if (form == StreamColumn::k64BitId) {
        *static_cast<int64_t*>(target) = number;
      } else {
        memcpy(target, &number, sizeof number);
      }
      return GXE_SUCCESS;
    }
    case GX_FLOAT64_TYPE:
    case GX_DATE_TYPE:
    case GX_INT64_TYPE:
      memcpy(target, value, 8);
      return GXE_SUCCESS;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return read_text(value, definition.size, form_of_text(stream, definition.kob_type, form),
                       target);
    case GX_UUID_TYPE:
      // A GUID with hyphens and braces has 38 units, so the target needs room for 39.
      return read_text(value, 38, form, target);
    case GX_TIMESTAMP_TZ:
      memcpy(target, value, sizeof(GX_DBTIMESTAMPTZINFO));
      // Follows the copy, because the tag and its terminator take the first four bytes of the
      // record.
      memcpy(target, "TtZ", 4);
      return GXE_SUCCESS;
    case GX_SHAPE_TYPE:
      return read_shape(stream, r, column, static_cast<GX_SHAPE*>(target));
    case GX_XML_TYPE:
      return read_document(stream, r, column, static_cast<GX_XMLDOC*>(target));
    case GX_BLOB_TYPE:
    case GX_NCLOB_TYPE:
      return read_object(stream, r, column, static_cast<GX_BLOB_INFO*>(target));
    case GX_CLOB_TYPE: {
      auto* object = static_cast<GX_BLOB_INFO*>(target);
      const int32_t status = read_object(stream, r, column, object);
      return status || form != StreamColumn::kNarrow ? status : make_narrow(object);
    }
    default:
      return GXE_WRONG_COLUMN_TYPE;
  }
}

// blob_length counts bytes: for abc it is 6, which makes 3 units, a buffer of 4 bytes and a new
// length of 3 without the terminator. The text is converted into memory of its own first, as
// realloc may cut the old buffer short. If either step fails, the object is unchanged.
int32_t make_narrow(GX_BLOB_INFO* object) {
  const auto text = narrow({reinterpret_cast<const WChar*>(object->blob_buffer),
                            static_cast<size_t>(object->blob_length / 2)});
  if (!text) return GXE_CODEPAGE_CONVERSION;
  void* buffer = std::realloc(object->blob_buffer, std::max<size_t>(text->size() + 1, 2));
  if (!buffer) return GXE_OUT_OF_MEMORY;
  object->blob_buffer = static_cast<char*>(buffer);
  memcpy(buffer, text->c_str(), text->size() + 1);
  object->blob_length = static_cast<int32_t>(text->size());
  return GXE_SUCCESS;
}

// The object is a temporary that is freed on both paths, and after a failure the caller's text is
// as before.
int32_t read_long_text(Stream& stream, Request& r, int16_t column, Text* text) {
  GX_BLOB_INFO object{};
  const int32_t status = read_object(stream, r, column, &object);
  if (status == GXE_SUCCESS)
    text->assign(reinterpret_cast<const WChar*>(object.blob_buffer), object.blob_length / 2);
  free_object(&object);
  return status;
}

}  // namespace kob
