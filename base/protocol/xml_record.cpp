/*
 * Moves XML documents, indexes, columns and schemas through a channel. Documents travel as blobs
 * in segments, tags as the fields of a record, and the other parts as single items in a fixed
 * order. Writer and Reader keep the first failed status and skip the items after it, so a sequence
 * can be listed without a check at each step. A column contains its index and an index its tags,
 * while a schema contains documents. The readers attach the memory they allocate to the caller's
 * record before they fill it.
 */
#include "base/protocol/xml_record.h"

#include "base/system/record_tags.h"

using namespace kob;

// --- Documents ----------------------------------------------------------------------------------

namespace {

constexpr int32_t kSegment = 60000;
// Bytes that may stand behind the text without being counted in its length.
constexpr int32_t kTrailer = 8;

// A text that fills its last segment is followed by an empty one.
int32_t write_text(CHANLSYS* channel, const char* text, int32_t length) {
  int32_t done = 0;
  for (bool last = false; !last;) {
    const int32_t size = std::min(length - done, kSegment);
    // 130,000 bytes go as 60,000, 60,000 and 10,000. A length of 0 goes as one empty segment that
    // is also the last.
    last = size < kSegment;
    if (CH_write_blob_seg(channel, text + done, size, last)) return GXE_NETWORK_IO;
    done += size;
  }
  return CH_write_blob_end(channel, length, 1) ? GXE_NETWORK_IO : GXE_SUCCESS;
}

bool has_trailer(const GX_XMLDOC& document) {
  // The length is checked before the sixth byte is looked at. The sum is formed in 64 bits, so a
  // length near the limit of int32_t cannot overflow. A text with a capacity of 0 has no trailer.
  return document.length >= 6 && (document.text[5] & 2) &&
         document.capacity >= int64_t{document.length} + kTrailer;
}

// The status of record::create is not passed on; callers test for null.
template <class Record>
Record* make() {
  Record* record = nullptr;
  record::create(&record);
  return record;
}

}  // namespace

int32_t CH_write_xmldoc(CHANLSYS* channel, const GX_XMLDOC* document, int32_t trailer) {
  if (!document) return GXE_BAD_XMLDOC;
  const bool with_trailer = trailer && has_trailer(*document);
  // A negative length counts as 0. A text of 100 bytes with its trailer goes out as 108.
  return write_text(channel, document->text,
                    std::max(document->length, 0) + (with_trailer ? kTrailer : 0));
}

int32_t CH_read_xmldoc(CHANLSYS* channel, GX_XMLDOC* document) {
  if (!document) return GXE_BAD_XMLDOC;
  // Without a capacity the text belongs to somebody else, to a row block for instance.
  if (document->capacity > 0) std::free(document->text);
  document->text = nullptr;
  document->length = document->capacity = 0;
  for (int32_t last = 0; !last;) {
    // Keeps the sum in the next line within int32_t.
    if (document->length > INT32_MAX - kSegment) return GXE_NETWORK_IO;
    // Each round makes room for one full segment behind what has come: after 60,000 bytes the
    // capacity becomes 120,000.
    const int32_t capacity = document->length + kSegment;
    auto* text = static_cast<char*>(std::realloc(document->text, capacity));
    // The document still holds the earlier text with its length and capacity, because they change
    // only after realloc succeeds.
    if (!text) return kNoMemory;
    document->text = text;
    document->capacity = capacity;
    int32_t size = 0;
    if (read_blob_segment(channel, {text + document->length, size_t{kSegment}}, &size, &last))
      return GXE_NETWORK_IO;
    document->length += size;
  }
  return CH_read_blob_end(channel, document->length, 1) ? GXE_NETWORK_IO : GXE_SUCCESS;
}

// --- Indexes ------------------------------------------------------------------------------------

namespace {

// One list of fields for both directions keeps writer and reader in the same order. It stops at
// the first tag that fails.
template <class Fields>
void code_tags(Fields& f, GX_XMLTAGINFO* tags, int32_t count) {
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    GX_XMLTAGINFO& tag = tags[i];
    f.string(tag.name);
    f.each(tag.data_type, tag.alias);
    f.string(tag.description);
    f.flag(tag.is_excluded);
  }
}

constexpr int32_t kMostEntries = 1 << 16;  // a peer that announces more is out of step

}  // namespace

int32_t CH_write_xml_tag_array(CHANLSYS* channel, const GX_XMLTAGINFO* tags, int32_t count) {
  show_write(channel, Item::kXmlTagArray, tags, count);
  // The cast is needed because code_tags also serves the reader, which fills the tags.
  return wire::record_status(write_fields(
      channel, [&](auto& f) { code_tags(f, const_cast<GX_XMLTAGINFO*>(tags), count); }));
}

int32_t CH_read_xml_tag_array(CHANLSYS* channel, GX_XMLTAGINFO* tags, int32_t count) {
  const int32_t status =
      wire::record_status(read_fields(channel, [&](auto& f) { code_tags(f, tags, count); }));
  // Shown after a failure too, together with the status.
  show_read(channel, status, Item::kXmlTagArray, tags, count);
  return status;
}

namespace {

// Items one after the other, up to the first that fails.
struct Writer {
  explicit Writer(CHANLSYS* c) : channel(c) {}
  void operator()(int32_t x) {
    if (!status) status = CH_write_long(channel, x);
  }
  template <size_t N>
  void operator()(const WChar (&x)[N]) {
    if (!status) status = write_string(channel, view(x));
  }
  CHANLSYS* channel;
  int32_t status = GXE_SUCCESS;
};

// After a failure the variables keep their values, so callers give their counts and flags a value
// beforehand.
struct Reader {
  explicit Reader(CHANLSYS* c) : channel(c) {}
  void operator()(int32_t& x) {
    if (!status) status = CH_read_long(channel, &x);
  }
  template <size_t N>
  void operator()(WChar (&x)[N]) {
    // N - 1 leaves room for the terminator in the fixed array.
    if (!status) status = CH_read_safe_string(channel, x, N - 1);
  }
  CHANLSYS* channel;
  int32_t status = GXE_SUCCESS;
};

// Frees the tags before the index that points to them, and clears the caller's pointer. A null
// index is allowed.
void free_index(GX_XMLINDEXINFO*& index) {
  if (index) std::free(index->tags);
  std::free(index);
  index = nullptr;
}

}  // namespace

int32_t CH_write_xml_index(CHANLSYS* channel, const GX_XMLINDEXINFO* r) {
  Writer item(channel);
  item(r->index_type);
  item(r->owner);
  item(r->name);
  item(r->description);
  item(r->num_tags);
  // The count has gone out even if it is 0, and no tag array follows; the reader stops at the same
  // place.
  if (item.status || r->num_tags < 1) return item.status;
  return CH_write_xml_tag_array(channel, r->tags, r->num_tags);
}

int32_t CH_read_xml_index(CHANLSYS* channel, GX_XMLINDEXINFO* r) {
  Reader item(channel);
  int32_t count = 0;
  // Old tags are not freed here. A caller that reuses a record frees them first, as
  // CH_read_xml_column does.
  r->tags = nullptr;
  r->num_tags = 0;
  item(r->index_type);
  item(r->owner);
  item(r->name);
  item(r->description);
  item(count);
  if (item.status || count < 1) return item.status;
  // Checked before the count decides how much memory is taken.
  if (count > kMostEntries) return GXE_FAILED;
  r->tags = static_cast<GX_XMLTAGINFO*>(std::calloc(count, sizeof(GX_XMLTAGINFO)));
  if (!r->tags) return kNoMemory;
  // Set once the array exists, so the record does not announce tags it has no room for.
  r->num_tags = count;
  for (int32_t i = 0; i < count; ++i) record::set_tag(&r->tags[i]);
  return CH_read_xml_tag_array(channel, r->tags, count);
}

// --- Columns ------------------------------------------------------------------------------------

namespace {

constexpr Since kColumnFlags{91003, 89003}, kColumnSchema{94001, 89300};

bool knows(const CHANLSYS* channel, Since since) {
  return since.reached(channel->side, channel->release);
}

// Serves Writer and Reader alike, so both keep one order.
template <class Item, class Column>
void code_column(Item& item, Column& r) {
  item(r.id);
  item(r.table_name);
  item(r.column_name);
  item(r.config_keyword);
  item(r.minimum_id);
  // Flags and schema travel only if the channel's side and release have them. Otherwise a reader
  // leaves both members as they were, and the next item follows directly.
  if (knows(item.channel, kColumnFlags)) item(r.flags);
  if (knows(item.channel, kColumnSchema)) item(r.xml_schema);
}

}  // namespace

int32_t CH_write_xml_column(CHANLSYS* channel, const GX_XMLCOLUMNINFO* r) {
  Writer item(channel);
  code_column(item, *r);
  // Goes as 1 or 0 and tells the reader whether an index follows.
  item(r->index != nullptr);
  if (item.status || !r->index) return item.status;
  return CH_write_xml_index(channel, r->index);
}

int32_t CH_read_xml_column(CHANLSYS* channel, GX_XMLCOLUMNINFO* r) {
  Reader item(channel);
  int32_t has_index = 0;
  code_column(item, *r);
  item(has_index);
  if (item.status) return item.status;
  if (!has_index) {
    // The record may come from an earlier read, whose index no longer applies.
    free_index(r->index);
    return GXE_SUCCESS;
  }
  if (r->index) {
    // The index record is used again, but CH_read_xml_index overwrites the pointer to its tags, so
    // they are freed now.
    std::free(r->index->tags);
  } else if (!(r->index = make<GX_XMLINDEXINFO>())) {
    return GXE_OUT_OF_SERVER_MEMORY;
  }
  return CH_read_xml_index(channel, r->index);
}

// --- Schemas ------------------------------------------------------------------------------------

namespace {

int32_t write_optional(Writer& item, const GX_XMLDOC* document) {
  // A document without text counts as absent: a 0 goes out and no blob.
  const bool present = document && document->text;
  item(present);
  if (!item.status && present) item.status = CH_write_xmldoc(item.channel, document, 0);
  return item.status;
}

// With always set, an absent document still becomes an empty record; without it the pointer stays
// as it is. A pointer that is replaced is not freed.
int32_t read_optional(Reader& item, GX_XMLDOC*& document, bool always) {
  int32_t present = 0;
  item(present);
  if (item.status || (!present && !always)) return item.status;
  document = make<GX_XMLDOC>();
  if (!document) return item.status = GXE_OUT_OF_SERVER_MEMORY;
  if (present) item.status = CH_read_xmldoc(item.channel, document);
  return item.status;
}

}  // namespace

int32_t CH_write_xml_schema(CHANLSYS* channel, const GX_XMLSCHEMAINFO* r) {
  if (!r) return GXE_INVALID_XMLSCHEMA;
  Writer item(channel);
  // A schema without a collection is sent with a count of 0.
  const int32_t count = r->documents ? r->documents->num_documents : 0;
  item(r->name);
  item(count);
  for (int32_t i = 0; i < count && !item.status; ++i) {
    const GX_XMLSCHEMADOC& document = r->documents->documents[i];
    item(document.location);
    write_optional(item, document.text);
    write_optional(item, document.properties);
  }
  // Needs no check after a failed loop, since the items inside do nothing once a status is set.
  write_optional(item, r->properties);
  item(r->is_registered);
  return item.status;
}

int32_t CH_read_xml_schema(CHANLSYS* channel, GX_XMLSCHEMAINFO* r) {
  if (!r) return GXE_INVALID_XMLSCHEMA;
  Reader item(channel);
  int32_t count = 0;
  item(r->name);
  // Cleared here because read_optional leaves the pointer alone when no properties come.
  r->properties = nullptr;
  r->documents = make<GX_XMLSCHEMACOL>();
  if (!r->documents) return GXE_OUT_OF_SERVER_MEMORY;
  item(count);
  // A count of 0 is valid and leaves the new collection without an array.
  if (!item.status && (count < 0 || count > kMostEntries)) item.status = GXE_FAILED;
  if (!item.status && count > 0) {
    // The zeroed memory gives each document null pointers until its texts are read.
    auto* documents = static_cast<GX_XMLSCHEMADOC*>(std::calloc(count, sizeof(GX_XMLSCHEMADOC)));
    if (!documents) return GXE_OUT_OF_SERVER_MEMORY;
    // Attached before the loop, so a read that fails halfway leaves the documents within reach of
    // the record's owner.
    r->documents->documents = documents;
    r->documents->num_documents = count;
    for (int32_t i = 0; i < count && !item.status; ++i) {
      record::set_tag(&documents[i]);
      item(documents[i].location);
      // After a successful read each document has both records, even where the peer sent neither.
      if (!item.status) read_optional(item, documents[i].text, true);
      if (!item.status) read_optional(item, documents[i].properties, true);
    }
  }
  if (!item.status) read_optional(item, r->properties, false);
  item(r->is_registered);
  return item.status;
}
