/*
 * Codes the records of an export file in XDR: the schema, made of layer, coordinate reference and
 * column definitions, and the rows. Each write function has a read function that takes the same
 * fields in the same order, so a change to one needs the same change in the other. Writer and
 * Reader keep the first failure, which lets long chains of fields run without a test after each. A
 * row is one indicator byte per column, then the values that aren't null; a ColumnMap tells where
 * each file column lies in the stream's row.
 */
#include "client/files/export_records.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <optional>
#include <string>

#include "base/feature/feature.h"
#include "base/feature/format.h"
#include "base/feature/varint.h"
#include "base/geometry/tq.h"
#include "base/system/codepage.h"
#include "base/system/date.h"
#include "base/system/text.h"
#include "base/system/verify.h"
#include "base/thread/kept_by_thread.h"
#include "client/files/external_file.h"
#include "kob/xml.h"

namespace kob {
namespace {

constexpr int32_t kDateSize = 36;  // of the date columns of a file
// Braces and hyphens included, without the closing zero. UUIDs stand in the file at this fixed
// length, with no count ahead of them.
constexpr size_t kUuidLength = 38;

// One converter for each thread, made at first use. Both callers copy what it returns at once,
// because the next conversion on the thread uses the same one.
GXW_strcnv* converter() {
  struct Converter {
    GXW_strcnv* own = nullptr;
    Converter() { GXW_strcnv_create(&own); }
    ~Converter() { GXW_strcnv_free(own); }
  };
  return kept_by_thread<Converter>().own;
}

// --- Texts --------------------------------------------------------------------------------------

std::optional<std::string> to_scsu(TextView text) {
  int32_t length = 0, status = 0;
  const char* bytes = GXW_wstrncompress(converter(), nullptr, &length, text.data(),
                                        static_cast<int32_t>(text.size()), &status);
  if (!bytes || status) return std::nullopt;
  return std::string(bytes, static_cast<size_t>(length));
}
std::optional<Text> from_scsu(const std::string& bytes) {
  int32_t length = 0, status = 0;
  const WChar* text = GXW_wstrndecompress(converter(), nullptr, &length, bytes.data(),
                                          static_cast<int32_t>(bytes.size()), &status);
  if (!text || status) return std::nullopt;
  return Text(text, static_cast<size_t>(length));
}

// The code page of the machines on which such files were mostly written.
std::optional<Text> from_old_code_page(const std::string& bytes) {
  UErrorCode error = U_ZERO_ERROR;
  // The pointer closes the converter on each return.
  const std::unique_ptr<UConverter, decltype(&ucnv_close)> page(ucnv_open("ibm-850", &error),
                                                                ucnv_close);
  if (U_FAILURE(error)) return std::nullopt;
  // In a single-byte code page a byte gives one unit, so this is room enough; the extra unit takes
  // the closing zero.
  Text text(bytes.size() + 1, u'\0');
  const int32_t length = ucnv_toUChars(page.get(), text.data(), static_cast<int32_t>(text.size()),
                                       bytes.data(), static_cast<int32_t>(bytes.size()), &error);
  if (U_FAILURE(error)) return std::nullopt;
  text.resize(static_cast<size_t>(length));
  return text;
}
std::optional<Text> from_file(const std::string& bytes) {
  // The old code page is a fallback, tried only for bytes that widen refuses.
  auto text = widen(bytes);
  return text ? text : from_old_code_page(bytes);
}

TextView wide_text(const GX_BLOB_INFO& object) {
  // The length counts bytes, the view counts units: 7 bytes give 3 units. A negative length gives
  // none.
  const size_t units = static_cast<size_t>(std::max(object.blob_length, 0)) / 2;
  return {reinterpret_cast<const WChar*>(object.blob_buffer), object.blob_buffer ? units : 0};
}

// --- Writing ------------------------------------------------------------------------------------

// The first failure stays, and nothing follows it.
class Writer {
 public:
  explicit Writer(KBXVOLINFO& volume) : xdr_(volume.xdr) {}
  int32_t status() const { return status_; }
  // A text that can't be converted followed by a failed write is still reported as
  // GXE_CODEPAGE_CONVERSION.
  void fail(int32_t status) { status_ = status_ ? status_ : status; }

  Writer& operator()(int32_t value) { return take(XDRBUF_long(xdr_, &value)); }
  // Keeps the bit pattern, so values above INT32_MAX go out as negative numbers; the reading side
  // casts them back.
  Writer& operator()(uint32_t value) { return (*this)(static_cast<int32_t>(value)); }
  Writer& operator()(int16_t value) { return take(XDRBUF_short(xdr_, &value)); }
  Writer& operator()(int64_t value) { return take(XDRBUF_int64(xdr_, &value)); }
  Writer& operator()(float value) { return take(XDRBUF_float(xdr_, &value)); }
  Writer& operator()(double value) { return take(XDRBUF_double(xdr_, &value)); }
  // The count ahead of the text is that of its bytes after conversion, not of its units.
  Writer& operator()(TextView text) {
    const std::optional<std::string> bytes = narrow(text);
    if (!bytes) fail(GXE_CODEPAGE_CONVERSION);
    return bytes ? counted(bytes->data(), bytes->size()) : *this;
  }
  // XDR fills the bytes up to a multiple of four. 5 bytes therefore take 4 for the count and 8 for
  // themselves, 12 in all.
  Writer& counted(const void* bytes, size_t length) {
    if (length > INT32_MAX) fail(GXE_FAILED);
    return (*this)(static_cast<int32_t>(length)).opaque(bytes, length);
  }
  Writer& opaque(const void* bytes, size_t length) {
    // Nothing is written for a length of 0, so a null pointer is fine there. The cast is needed
    // because the same XDR function also reads.
    return length
               ? take(XDRBUF_opaque(xdr_, const_cast<void*>(bytes), static_cast<uint32_t>(length)))
               : *this;
  }

 private:
  // The XDR functions return 0 for a failure.
  Writer& take(int32_t written) {
    if (!written) fail(GXE_FAILED);
    return *this;
  }
  XDRBUF* const xdr_;
  int32_t status_ = GXE_SUCCESS;
};

// Writes nine numbers in the order in which read_date takes them. The milliseconds have no place
// among them and are lost.
void write_date(Writer& w, double ole_date) {
  GX_TM date{};
  int32_t milliseconds = 0;
  GXS_TmFromOleDate(ole_date, &milliseconds, &date);
  for (const int32_t part : {date.tm_sec, date.tm_min, date.tm_hour, date.tm_mday, date.tm_mon,
                             date.tm_year, date.tm_wday, date.tm_yday, date.tm_isdst})
    w(part);
}

void write_shape(Writer& w, const GX_SHAPE& shape) {
  const int32_t size = std::max(GXS_get_compressed_buffer_size(&shape), 0);
  w(static_cast<int32_t>(shape.feature_id))(shape.num_points)(shape.entity_type);
  w.counted(shape.compressed, static_cast<size_t>(size));
  // The number 1 or 0 tells read_shape whether an annotation text follows.
  w(int32_t{shape.anno != nullptr});
  if (shape.anno) w(view(shape.anno->text));
}

// Blanks at the end are not stored; of a text of blanks one stays.
TextView without_blanks(TextView text, int32_t size) {
  const size_t end = text.find_last_not_of(u' ');
  // "ab  " becomes "ab" and three blanks become one, which keeps a text of blanks apart from an
  // empty one: read_value takes an empty text for null.
  if (!text.empty()) text = text.substr(0, end == text.npos ? 1 : end + 1);
  return text.substr(0, static_cast<size_t>(std::max(size, 0)));
}

void write_compressed(Writer& w, TextView text) {
  const auto bytes = to_scsu(text);
  if (!bytes) return w.fail(GXE_CODEPAGE_CONVERSION);
  // The count is of compressed bytes, so a reader can't tell the width of the text before
  // unpacking it.
  w.counted(bytes->data(), bytes->size());
}

template <class T>
T number(const void* value) {
  T result;
  // Copying bytes works whatever the alignment of the value.
  std::memcpy(&result, value, sizeof result);
  return result;
}

// Writes one value that isn't null; read_value must consume exactly the same bytes for the type,
// or all later columns would be read from the wrong place.
void write_value(Writer& w, const GX_COLUMN_DEF& column, const void* value) {
  // Filled only for large objects. The values of other types may be shorter than a GX_BLOB_INFO
  // and must not be read as one.
  const auto object =
      is_large_object(column.kob_type) ? number<GX_BLOB_INFO>(value) : GX_BLOB_INFO{};
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      w(number<int16_t>(value));
      break;
    case GX_INT32_TYPE:
      w(number<int32_t>(value));
      break;
    case GX_FLOAT32_TYPE:
      w(number<float>(value));
      break;
    case GX_FLOAT64_TYPE:
      w(number<double>(value));
      break;
    case GX_INT64_TYPE:
      w(number<int64_t>(value));
      break;
    case GX_DATE_TYPE:
      write_date(w, number<double>(value));
      break;
    case GX_STRING_TYPE:
      w(view(static_cast<const WChar*>(value)));
      break;
    case GX_NSTRING_TYPE:
      // Cut to the column's size after the blanks are gone, unlike GX_STRING_TYPE, which is
      // written as it stands.
      write_compressed(w, without_blanks(view(static_cast<const WChar*>(value)), column.size));
      break;
    case GX_BLOB_TYPE:
      w.counted(object.blob_buffer, static_cast<size_t>(std::max(object.blob_length, 0)));
      break;
    case GX_CLOB_TYPE:
      w(wide_text(object));
      break;
    case GX_NCLOB_TYPE:
      write_compressed(w, wide_text(object));
      break;
    case GX_UUID_TYPE: {
      // A shorter text is filled up with zeros, so that 38 bytes go out in any case.
      char text[kUuidLength + 2] = {};
      const TextView units = view(static_cast<const WChar*>(value)).substr(0, kUuidLength);
      std::ranges::copy(units, text);
      w.opaque(text, kUuidLength);
      break;
    }
    case GX_XML_TYPE: {
      const auto& document = *static_cast<const GX_XMLDOC*>(value);
      w(document.reserved4)
          .counted(document.text, static_cast<size_t>(std::max(document.length, 0)));
      break;
    }
    case GX_SHAPE_TYPE:
      write_shape(w, *static_cast<const GX_SHAPE*>(value));
      break;
    // Rasters have no bytes in the file, and read_value consumes none for them.
    case GX_RASTER_TYPE:
      break;
    default:
      w.fail(GXE_INVALID_COLUMN_TYPE);
  }
}

bool is_no_date(double ole_date) {
  GX_TM date{};
  int32_t milliseconds = 0;
  GXS_TmFromOleDate(ole_date, &milliseconds, &date);
  // Neither the flag for summer time nor the milliseconds are looked at. read_date tests the same
  // eight parts, so what is written as null here would also be read as null.
  return !date.tm_sec && !date.tm_min && !date.tm_hour && !date.tm_mday && !date.tm_mon &&
         !date.tm_year && !date.tm_wday && !date.tm_yday;
}

// --- Reading ------------------------------------------------------------------------------------

class Reader {
 public:
  explicit Reader(KBXVOLINFO& volume) : xdr_(volume.xdr), version_(volume.version.number()) {}
  int32_t status() const { return status_; }
  bool ok() const { return status_ == GXE_SUCCESS; }
  int32_t version() const { return version_; }
  void fail(int32_t status = GXE_FAILED) { status_ = status_ ? status_ : status; }

  template <class T>
  T get() {
    T value{};
    // After the first failure nothing more is read, and each further value comes out as zero.
    if (ok() && !read(&value)) fail();
    return ok() ? value : T{};
  }
  // Memory grows with the bytes that come: the length is only what a file says.
  std::string bytes(int64_t length) {
    // A length of two billion in a damaged file costs no more than one piece beyond what really
    // arrives. The piece has to stay a multiple of four: the writer wrote a single run with
    // padding at its very end, so an inner piece must not have any.
    constexpr int64_t kPiece = 65536;
    std::string result;
    if (length < 0) fail();
    for (int64_t left = length; ok() && left > 0;) {
      const int64_t piece = std::min(left, kPiece);
      const size_t at = result.size();
      // A last piece of 5 bytes gets room for 8 and is trimmed to 5 after the read.
      result.resize(at + static_cast<size_t>((piece + 3) & ~int64_t{3}));  // with the padding
      if (!XDRBUF_opaque(xdr_, result.data() + at, static_cast<uint32_t>(piece))) fail();
      result.resize(at + static_cast<size_t>(piece));
      left -= piece;
    }
    return ok() ? result : std::string();
  }
  std::string counted() { return bytes(get<int32_t>()); }
  // A text has at most `width` units; longer ones are cut, and what can't be a text of this width
  // is refused.
  Text text(int64_t width) {
    // Taken as unsigned, a negative length turns into a huge one and fails the next test.
    const int64_t length = static_cast<uint32_t>(get<int32_t>());
    // With a width of 128 units up to 1032 bytes are accepted. After a failure bytes() reads
    // nothing and take() returns an empty text.
    if (length > width * 8 + 8) fail();
    return take(from_file(bytes(length)), width);
  }
  // An earlier failure wins over a text that couldn't be converted, since bytes that were never
  // read say nothing about their code page.
  Text take(std::optional<Text> text, int64_t width) {
    if (!ok()) return {};
    if (!text) {
      fail(GXE_CODEPAGE_CONVERSION);
      return {};
    }
    if (static_cast<int64_t>(text->size()) > width) text->resize(static_cast<size_t>(width));
    return std::move(*text);
  }
  template <size_t N>
  void into(WChar (&field)[N]) {
    // One unit of the field is left for the closing zero. On failure the field keeps what it had.
    const Text value = text(N - 1);
    if (ok()) put(field, value);
  }

 private:
  int32_t read(int32_t* value) { return XDRBUF_long(xdr_, value); }
  int32_t read(int16_t* value) { return XDRBUF_short(xdr_, value); }
  int32_t read(int64_t* value) { return XDRBUF_int64(xdr_, value); }
  int32_t read(float* value) { return XDRBUF_float(xdr_, value); }
  int32_t read(double* value) { return XDRBUF_double(xdr_, value); }

  XDRBUF* const xdr_;
  const int32_t version_;
  int32_t status_ = GXE_SUCCESS;
};

// A target may be null: then nobody wants the value, and it is read past.
template <class T>
void read_number(Reader& r, void* target) {
  // Read before the target is tested, so that an unwanted value is passed over too.
  const T value = r.get<T>();
  if (target && r.ok()) std::memcpy(target, &value, sizeof value);
}

// The buffer comes by reference because make_text_room may put another one in its place; the
// caller's row must see it.
void store_text(Reader& r, const Text& text, int32_t size, void*& buffer) {
  if (!r.ok() || !buffer) return;
  if (!make_text_room(buffer, size, static_cast<int64_t>(text.size())))
    return r.fail(GXE_OUT_OF_MEMORY);
  // Two bytes for each unit, with the closing zero.
  std::memcpy(buffer, text.c_str(), 2 * (text.size() + 1));
}

void store_bytes(Reader& r, const void* bytes, size_t length, void* target) {
  if (!r.ok() || !target) return;
  auto& object = *static_cast<GX_BLOB_INFO*>(target);
  // Asks for at least one byte, as realloc with a size of 0 may free the block and return null.
  void* grown = std::realloc(object.blob_buffer, std::max<size_t>(length, 1));
  if (!grown || length > INT32_MAX) return r.fail(GXE_OUT_OF_MEMORY);
  object.blob_buffer = static_cast<char*>(grown);
  object.blob_length = static_cast<int32_t>(length);
  std::memcpy(object.blob_buffer, bytes, length);
}
void store_text_object(Reader& r, const Text& text, void* target) {
  // The length is in bytes, and no closing zero is stored.
  store_bytes(r, text.data(), 2 * text.size(), target);
}

// In any year that a date in a row can have. Dates that are valid for a database begin with 1899.
bool is_date(GX_TM date) {
  constexpr int32_t kFarthest = 3'000'000;
  const bool is_near = date.tm_year > -kFarthest && date.tm_year < kFarthest;
  // The year is tested by its range alone and then set to 0, so the library's check judges the
  // other parts. The date is a copy, and the caller's year stays.
  date.tm_year = 0;
  return is_near && GXS_tm_is_valid(&date);
}

// False for one of zeros, which is none.
bool read_date(Reader& r, void* target) {
  constexpr int32_t kFirstWithDates = 302;
  if (r.version() < kFirstWithDates) r.fail();  // nobody knows how older ones had them
  int32_t parts[9];
  bool is_there = false;
  // All nine numbers are read before anything is decided, so the position is right for the next
  // column even when the date is none.
  for (int32_t& part : parts) part = r.get<int32_t>();
  for (int i = 0; i < 8; ++i) is_there |= parts[i] != 0;
  // False also after a failure; the status tells the two apart, and the row's reader tests it.
  if (!r.ok() || !is_there) return false;
  const GX_TM date = {parts[0], parts[1], parts[2], parts[3], parts[4],
                      parts[5], parts[6], parts[7], parts[8]};
  if (!is_date(date)) r.fail();
  double ole_date = 0;
  if (r.ok()) GXS_OleDateFromTm(&date, 0, &ole_date);
  if (r.ok() && target) std::memcpy(target, &ole_date, sizeof ole_date);
  return true;
}

// A stored document has a head of 8 bytes: the length of its text, and 2 for one that is not
// packed.
void read_document(Reader& r, void* target) {
  constexpr size_t kHead = 8, kFlags = 5;
  const auto reserved = r.get<int32_t>();
  const std::string text = r.counted();
  // The text has been read by now, so an unwanted document leaves the position behind it.
  if (!r.ok() || !target) return;
  auto& document = *static_cast<GX_XMLDOC*>(target);
  const size_t length = kHead + text.size();
  if (length > INT32_MAX) return r.fail();
  // Only a buffer with a capacity is grown. Otherwise the pointer isn't passed to realloc and a
  // new block is made.
  void* grown = std::realloc(document.capacity > 0 ? document.text : nullptr, length);
  if (!grown) return r.fail(GXE_OUT_OF_MEMORY);
  document.text = static_cast<char*>(grown);
  document.length = document.capacity = static_cast<int32_t>(length);
  document.reserved4 = reserved;
  // The head is cleared first, because the length fills only as many bytes as it needs. A text of
  // 100 bytes gives a document of 108: the length from byte 0 on, the 2 in byte 5, the text from
  // byte 8 on.
  std::memset(document.text, 0, kHead);
  uint8_t head[varint::kLongest];
  uint8_t* end = varint::write(head, static_cast<int64_t>(text.size()));
  std::copy(head, end, reinterpret_cast<uint8_t*>(document.text));
  document.text[kFlags] = 2;
  std::memcpy(document.text + kHead, text.data(), text.size());
}

void read_shape(Reader& r, const GX_STREAM_ROW* row, int16_t column) {
  constexpr int64_t kAnnoText = 254;
  // The two reads happen from left to right as declared, id first, just as write_shape wrote them.
  const auto id = r.get<int32_t>(), num_points = r.get<int32_t>();
  const auto type = r.get<int16_t>();
  const std::string feature = r.counted();
  const Text text = r.get<int32_t>() ? r.text(kAnnoText) : Text();
  if (!r.ok() || column == kNowhere) return;
  auto& shape = *static_cast<GX_SHAPE*>(row->buffers[column]);
  // The room is made to the number of bytes that came, before they are copied.
  if (int32_t status = GXS_comp_feature_alloc_by_size(&shape, row->entity_flags[column],
                                                      static_cast<int32_t>(feature.size())))
    return r.fail(status == kNoMemory ? GXE_OUT_OF_MEMORY : status);
  shape.feature_id = id;
  shape.num_points = num_points;
  shape.entity_type = type;
  std::memcpy(shape.compressed, feature.data(), feature.size());
  // The annotation is kept only when the shape has a place for it; its text has been read in
  // either case.
  if (shape.anno) put(shape.anno->text, text);
  // The feature states its own size. If that exceeds the bytes that were stored, later code would
  // read beyond them, so the file counts as damaged.
  if (GXS_get_compressed_buffer_size(&shape) > static_cast<int32_t>(feature.size())) r.fail();
}

// False when the value turns out to be none.
bool read_value(Reader& r, const GX_COLUMN_DEF& column, GX_STREAM_ROW* row, int16_t place) {
  void* nobody = nullptr;
  // A reference to the row's own pointer, so that a text that needs more room can replace the
  // buffer. Unmapped columns get a null pointer instead, which makes the readers skip the value.
  void*& target = place == kNowhere ? nobody : row->buffers[place];
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      read_number<int16_t>(r, target);
      break;
    case GX_INT32_TYPE:
      read_number<int32_t>(r, target);
      break;
    case GX_FLOAT32_TYPE:
      read_number<float>(r, target);
      break;
    case GX_FLOAT64_TYPE:
      read_number<double>(r, target);
      break;
    case GX_INT64_TYPE:
      read_number<int64_t>(r, target);
      break;
    case GX_DATE_TYPE:
      return read_date(r, target);
    case GX_STRING_TYPE:
      store_text(r, r.text(column.size), column.size, target);
      break;
    case GX_NSTRING_TYPE: {
      const Text text = r.take(from_scsu(r.counted()), column.size);
      store_text(r, text, column.size, target);
      // An empty text counts as null. For a column that allows no nulls the caller turns it into
      // one blank.
      return !text.empty();
    }
    case GX_BLOB_TYPE: {
      const std::string bytes = r.counted();
      store_bytes(r, bytes.data(), bytes.size(), target);
      break;
    }
    case GX_CLOB_TYPE:
      // INT32_MAX as width means that large texts aren't cut to the column's size.
      store_text_object(r, r.take(from_file(r.counted()), INT32_MAX), target);
      break;
    case GX_NCLOB_TYPE:
      store_text_object(r, r.take(from_scsu(r.counted()), INT32_MAX), target);
      break;
    case GX_UUID_TYPE: {
      const std::string bytes = r.bytes(kUuidLength);
      // Widens byte by byte, which is enough for digits, hyphens and braces.
      const Text text(bytes.begin(), bytes.end());
      if (r.ok() && target) std::memcpy(target, text.c_str(), 2 * (text.size() + 1));
      break;
    }
    case GX_XML_TYPE:
      read_document(r, target);
      break;
    case GX_SHAPE_TYPE:
      read_shape(r, row, place);
      break;
    case GX_RASTER_TYPE:
      return false;  // the file has no pixels
    default:
      std::fprintf(stdout, "Invalid KOB Data Type (%d)\n", column.kob_type);
      return false;
  }
  return true;
}

// One byte for each column. Only where nothing at all of a further row is there the file is at its
// end: the first four bytes, with their padding, are read apart.
int32_t read_indicators(KBXVOLINFO& volume, size_t count, std::string* indicators) {
  Reader first(volume);
  // For 10 columns 4 bytes are read, then 6 with 2 of padding: 12, the same as for the single run
  // that was written. For 3 columns the first read takes 3 and the padding, and the second reads
  // nothing.
  const size_t begin = std::min<size_t>(count, 4);
  *indicators = first.bytes(static_cast<int64_t>(begin));
  // A file that stops between rows has a byte count divisible by 4. Two stray bytes leave a
  // remainder of 2, which is a broken row and not the end.
  if (!first.ok())
    return volume.has_failed || volume.bytes_read % 4 ? GXE_FAILED : GXE_STREAM_FINISHED;
  Reader rest(volume);
  *indicators += rest.bytes(static_cast<int64_t>(count - begin));
  // Past the first four bytes a row has begun, so a missing rest is a failure and not the end of
  // the stream.
  return rest.status();
}

}  // namespace

// --- Schema -------------------------------------------------------------------------------------

int32_t GXS_kobxfile_XDR_write_layer(KBXVOLINFO& volume, const GX_LAYERINFO& layer) {
  // The file has 32 bits for this id. The test comes before the first write, so a refusal leaves
  // no part of a layer.
  if (layer.minimum_id > INT32_MAX) return GXE_OVERFLOW_32BIT;
  Writer w(volume);
  w(layer.layer_id)(view(layer.description));
  for (const double size : layer.grid_sizes) w(size);
  const GX_ENVELOPE& e = layer.envelope;
  w(e.minx)(e.miny)(e.maxx)(e.maxy)(layer.eflags);
  w(view(layer.database))(view(layer.table))(view(layer.owner))(view(layer.spatial_column));
  w(layer.creation_date)(layer.privileges)(view(layer.config_keyword))(layer.array_size);
  w(layer.stats_date)(static_cast<int32_t>(layer.minimum_id));
  return w.status();
}

int32_t GXS_kobxfile_XDR_read_layer(KBXVOLINFO& volume, GX_LAYERINFO* layer) {
  Reader r(volume);
  // The fields are taken in the writer's order. Texts longer than their field are cut by into(),
  // and the caller must look at the status before it uses the layer.
  layer->layer_id = r.get<int32_t>();
  r.into(layer->description);
  for (double& size : layer->grid_sizes) size = r.get<double>();
  GX_ENVELOPE& e = layer->envelope;
  for (double* side : {&e.minx, &e.miny, &e.maxx, &e.maxy}) *side = r.get<double>();
  layer->eflags = static_cast<uint32_t>(r.get<int32_t>());
  r.into(layer->database);
  r.into(layer->table);
  r.into(layer->owner);
  r.into(layer->spatial_column);
  layer->creation_date = r.get<int32_t>();
  layer->privileges = static_cast<uint32_t>(r.get<int32_t>());
  r.into(layer->config_keyword);
  layer->array_size = r.get<int32_t>();
  layer->stats_date = r.get<int32_t>();
  layer->minimum_id = static_cast<uint32_t>(r.get<int32_t>());
  return r.status();
}

namespace {

// The order of this table is the order in the file, for writing and reading alike. Another order
// would give old files wrong parameters without any error.
constexpr double GX_COORDREF::*kParameters[] = {
    &GX_COORDREF::falsex,   &GX_COORDREF::falsey,     &GX_COORDREF::falsez,
    &GX_COORDREF::falsem,   &GX_COORDREF::xyunits,    &GX_COORDREF::zunits,
    &GX_COORDREF::munits,   &GX_COORDREF::xy_round,   &GX_COORDREF::z_round,
    &GX_COORDREF::m_round,  &GX_COORDREF::xy_half_su, &GX_COORDREF::z_half_su,
    &GX_COORDREF::m_half_su};

}  // namespace

int32_t GXS_kobxfile_XDR_write_coordref(KBXVOLINFO& volume, const GX_COORDREF& coordref) {
  constexpr size_t kRoom = 4096;
  Writer w(volume);
  for (const auto parameter : kParameters) w(coordref.*parameter);
  std::string description(kRoom, '\0');
  // No coordinate system, or one that can't be described, is stored as an empty description.
  if (!coordref.coordsys || TqCoordRefGetDescription(&coordref, description.data(), kRoom))
    description.clear();
  description.resize(std::strlen(description.c_str()));
  // The length goes out twice for a description that isn't empty: 100 characters give 100, then
  // 100 again from counted(), then the text. The reader uses the first number only to learn
  // whether a text follows.
  w(static_cast<int32_t>(description.size()));
  if (!description.empty()) w.counted(description.data(), description.size());
  return w.status();
}

int32_t GXS_kobxfile_XDR_read_coordref(KBXVOLINFO& volume, GX_COORDREF* coordref) {
  Reader r(volume);
  for (const auto parameter : kParameters) {
    coordref->*parameter = r.get<double>();
    // Refuses infinities and NaN, which a damaged file can hold.
    if (!std::isfinite(coordref->*parameter)) r.fail();
  }
  // Zero or negative units make the whole reference invalid.
  for (const double units : {coordref->xyunits, coordref->zunits, coordref->munits})
    if (!(units > 0)) r.fail();
  const std::string description = r.get<int32_t>() > 0 ? r.counted() : std::string();
  if (!r.ok()) return GXE_INVALID_EXPORT_FILE;
  if (description.empty()) return GXE_SUCCESS;
  return TqCoordRefSetByDescription(coordref, description.c_str()) ? GXE_INVALID_EXPORT_FILE
                                                                   : GXE_SUCCESS;
}

int32_t GXS_kobxfile_XDR_write_column_defs(KBXVOLINFO& volume, int16_t count,
                                           const GX_COLUMN_DEF* columns) {
  Writer w(volume);
  w(count);
  for (const GX_COLUMN_DEF* column = columns; column != columns + count; ++column) {
    w(view(column->column_name))(column->kob_type);
    // The file states a constant size for dates whatever the column has; the reader sets it back
    // to 0.
    w(column->kob_type == GX_DATE_TYPE ? kDateSize : column->size);
    w(column->decimal_digits)(int32_t{column->nulls_allowed != 0});
  }
  return w.status();
}

int32_t GXS_kobxfile_XDR_read_column_defs(KBXVOLINFO& volume, std::vector<GX_COLUMN_DEF>* columns) {
  constexpr int32_t kAnySize = 38;  // of numbers that say nothing of themselves
  Reader r(volume);
  // A count of 0 or less gives no columns, and the loop stops at the first failure instead of
  // running through the count.
  for (int32_t left = r.get<int16_t>(); left > 0 && r.ok(); --left) {
    GX_COLUMN_DEF column{};
    r.into(column.column_name);
    column.kob_type = r.get<int32_t>();
    column.size = r.get<int32_t>();
    column.decimal_digits = r.get<int16_t>();
    column.nulls_allowed = r.get<int32_t>() != 0;
    column.row_id_type = GX_ROWID_NONE;
    if (column.kob_type == GX_DATE_TYPE || column.kob_type == GX_SHAPE_TYPE) column.size = 0;
    // Size and digits must both be 38 for this; such a column gets 9 decimal digits, while one of
    // 38 and 4 keeps its 4.
    if (column.kob_type == GX_FLOAT64_TYPE && column.size == kAnySize &&
        column.decimal_digits == kAnySize)
      column.decimal_digits = 9;
    const bool is_raster = column.kob_type == GX_RASTER_TYPE;
    // Raster columns skip the general check and need only a size that isn't negative, so a file
    // that has one can still be read.
    if (r.ok() && (column.size < 0 || (!is_raster && GXS_verify_column_def(1, &column)))) r.fail();
    columns->push_back(column);
  }
  return r.ok() ? GXE_SUCCESS : GXE_INVALID_EXPORT_FILE;
}

// --- Rows ---------------------------------------------------------------------------------------

int32_t GXS_kobxfile_XDR_write_row(KBXVOLINFO& volume, const std::vector<GX_COLUMN_DEF>& columns,
                                   const ColumnMap& map, const GX_STREAM_ROW& row) {
  // The indicators are gathered before the first write, so a null that isn't allowed is refused
  // while nothing of the row has gone out.
  std::string indicators;
  for (size_t i = 0; i < columns.size(); ++i) {
    // A column that the stream doesn't have counts as null.
    const bool is_there = map[i] != kNowhere && row.indicators[map[i]] != GX_VALUE_NULL;
    const bool is_empty_date = is_there && columns[i].kob_type == GX_DATE_TYPE &&
                               is_no_date(number<double>(row.values[map[i]]));
    const bool is_null = !is_there || is_empty_date;
    if (is_null && !columns[i].nulls_allowed)
      return refuse_null(narrow(view(columns[i].column_name)).value_or(""));
    indicators += static_cast<char>(is_null ? GX_VALUE_NULL : GX_VALUE_PRESENT);
  }
  Writer w(volume);
  w.opaque(indicators.data(), indicators.size());
  // Null columns take no bytes beyond their indicator.
  for (size_t i = 0; i < columns.size(); ++i)
    if (indicators[i] != GX_VALUE_NULL) write_value(w, columns[i], row.values[map[i]]);
  return w.status();
}

int32_t GXS_kobxfile_XDR_read_row(KBXVOLINFO& volume, const std::vector<GX_COLUMN_DEF>& columns,
                                  const ColumnMap& map, GX_STREAM_ROW* row) {
  std::string indicators;
  if (int32_t status = read_indicators(volume, columns.size(), &indicators)) return status;
  Reader r(volume);
  for (size_t i = 0; i < columns.size() && r.ok(); ++i) {
    const GX_COLUMN_DEF& column = columns[i];
    const int16_t place = map[i];
    // Called for unmapped columns too, as their values lie in the file and have to be read past.
    bool is_there = indicators[i] != GX_VALUE_NULL && read_value(r, column, row, place);
    if (place == kNowhere || !r.ok()) continue;
    // Such a text was stored as nothing where nothing is not allowed.
    const bool is_text = column.kob_type == GX_STRING_TYPE || column.kob_type == GX_NSTRING_TYPE;
    if (!is_there && is_text && !column.nulls_allowed) {
      store_text(r, u" ", column.size, row->buffers[place]);
      is_there = true;
    }
    row->indicators[place] = is_there ? GX_VALUE_PRESENT : GX_VALUE_NULL;
    // Set after the value was read, because reading may have replaced the buffer.
    row->values[place] = row->buffers[place];
  }
  return r.status();
}

}  // namespace kob
