/*
 * Carries the table names and the where clause of a statement, together with helpers for counted
 * texts and for the older form of a single text. The table names have the same form in every
 * layout; only the where clause differs on an XDR stream, and in-process peers have one form for
 * both. Each of the code functions serves both directions and asks f.reading() where they part.
 * Readers keep the record consistent at every step, because what was allocated belongs to it even
 * when the read fails.
 */
#include "base/protocol/construct_record.h"

#include "base/system/arrays.h"

using namespace kob;

namespace kob::wire {

namespace {

template <class Fields>
bool allocate(Fields& f, int32_t count, WChar*** texts, int32_t size, Texts kind) {
  if (kind == Texts::kOneBlock) {
    f.fail(GXS_allocate_wstring_array(texts, count, size));
    return f.ok();
  }
  *texts = static_cast<WChar**>(std::calloc(count, sizeof(WChar*)));
  // Goes on after a text that could not be allocated. Its entry stays null, so the array can still
  // be freed entry by entry.
  for (int32_t i = 0; *texts && i < count; ++i) {
    (*texts)[i] = static_cast<WChar*>(std::calloc(size, sizeof(WChar)));
    if (!(*texts)[i]) f.fail(kNoMemory);
  }
  if (!*texts) f.fail(kNoMemory);
  return f.ok();
}

}  // namespace

template <class Fields>
void texts(Fields& f, int32_t& count, WChar**& texts, int32_t size, size_t room, Texts kind) {
  if (!f.reading()) {
    f(count);
    for (int32_t i = 0; i < count && f.ok(); ++i) f.write_string(view(texts[i]));
    return;
  }
  // The record must never have a count without its texts.
  int32_t announced = 0;
  // The old pointer is overwritten and not freed, so a record must not own texts when it is read
  // into.
  count = 0;
  texts = nullptr;
  f(announced);
  // Checked before the allocation: 65536 texts are still accepted, 65537 or a negative count end
  // the read.
  if (announced < 0 || announced > kMostEntries) f.fail(GXE_FAILED);
  if (!f.ok() || announced == 0) return;
  const bool allocated = allocate(f, announced, &texts, size, kind);
  // Texts allocated singly may exist in part after a failure. The count is set all the same, so
  // that the owner knows how many entries to free.
  if (texts) count = announced;
  if (!allocated) return;
  // The buffers hold size characters, but only room is offered to the text.
  for (int32_t i = 0; i < count && f.ok(); ++i) f.read_string({texts[i], room});
}
// The template is defined here and not in the header, so other files can use it with these two
// kinds of fields only.
template void texts(XdrFields&, int32_t&, WChar**&, int32_t, size_t, Texts);
template void texts(Posts&, int32_t&, WChar**&, int32_t, size_t, Texts);

void old_dynamic(XdrFields& f, WChar*& text, int32_t surplus) {
  XdrStream* stream = stream_of(f.xdr());
  if (!stream) f.fail(GXE_FAILED);
  if (!f.ok()) return;
  int32_t size = 0;
  if (!f.reading()) {
    if (!text) return f(size);
    std::span<const char> bytes;
    if (int32_t status = stream->text.encode(view(text), &bytes)) return f.fail(status);
    // An empty text gets no surplus byte. Otherwise, with a surplus of 1, a text of three encoded
    // bytes is announced as 4 and ends in a zero.
    if (!*text) surplus = 0;
    std::string padded(bytes.begin(), bytes.end());
    padded.resize(padded.size() + surplus);
    size = static_cast<int32_t>(padded.size());
    f(size);
    return f.bytes(padded.data(), padded.size());
  }
  text = nullptr;
  f(size);
  if (!f.ok() || size == 0) return;
  char bytes[kXdrTextSize];
  // The size comes from the peer and must fit the buffer on the stack before any byte is read.
  if (size < 0 || static_cast<uint32_t>(size) > kXdrTextSize) return f.fail(GXE_FAILED);
  f.bytes(bytes, size);
  if (!f.ok()) return;
  // strnlen drops the surplus zero again: 4 bytes with a zero at the end decode as 3. It also
  // stops at size when no zero came.
  if (int32_t status = stream->text.decode(std::span(bytes, strnlen(bytes, size)), &text))
    f.fail(status);
}

}  // namespace kob::wire

namespace {

// These differ in the where clause alone: kNow writes it with dynamic, k91 with old_dynamic and
// one surplus byte, k30 with an integer for each byte.
enum class Construct { kNow, k91, k30 };

Construct construct_layout(const CHANLSYS* channel) {
  if (channel->old_protocol) return Construct::k30;
  return speaks(channel, kScsuTexts) ? Construct::kNow : Construct::k91;
}

// In 3.0 every byte of the where clause takes four.
void code_where_30(XdrFields& f, WChar*& where) {
  XdrStream* stream = stream_of(f.xdr());
  int32_t size = 0;
  std::string bytes;
  if (!f.reading() && where) {
    std::span<const char> encoded;
    if (int32_t status = stream->text.encode(view(where), &encoded)) return f.fail(status);
    bytes.assign(encoded.begin(), encoded.end());
    size = static_cast<int32_t>(bytes.size());
  }
  f(size);
  if (f.reading()) {
    where = nullptr;
    if (size < 0 || static_cast<uint32_t>(size) > kXdrTextSize) f.fail(GXE_FAILED);
    if (f.ok()) bytes.resize(size);
  }
  // Writes and reads alike. Ten bytes take 44 on the wire with their size, and 0xFC crosses as -4.
  // If the size was refused, bytes is still empty and nothing is moved.
  for (char& byte : bytes) {
    int32_t character = static_cast<signed char>(byte);
    f(character);
    byte = static_cast<char>(character);
  }
  if (!f.reading() || !f.ok() || size == 0) return;
  if (int32_t status =
          stream->text.decode(std::span(bytes.data(), strnlen(bytes.data(), size)), &where))
    f.fail(status);
}

constexpr int32_t kNameSize = 453;    // of a table's name and alias with the terminator
constexpr size_t kXdrNameRoom = 162;  // what network peers send of it

// A name has a buffer of 453 characters in the reader, of which the network form uses 162 at most;
// between processes' own ends, below, all 453 are offered.
void code(XdrFields& f, GX_SQL_CONSTRUCT& r, Construct layout) {
  wire::texts(f, r.num_tables, r.tables, kNameSize, kXdrNameRoom, wire::Texts::kOneBlock);
  switch (layout) {
    case Construct::kNow:
      return f.dynamic(r.where);
    case Construct::k91:
      return wire::old_dynamic(f, r.where, 1);
    case Construct::k30:
      return code_where_30(f, r.where);
  }
}

int32_t write_construct(XDR* xdr, const GX_SQL_CONSTRUCT* record, Construct layout) {
  // A shallow copy, since code() wants a record it may change. The texts remain the caller's.
  GX_SQL_CONSTRUCT r = record ? *record : GX_SQL_CONSTRUCT{};
  return wire::record_status(write_xdr(
      xdr, [&](XdrFields& f) { code(f, r, layout); }, layout != Construct::kNow));
}
int32_t read_construct(XDR* xdr, GX_SQL_CONSTRUCT* record, Construct layout) {
  // The tables are read first. If they fail, the clause is never reached, and the record must not
  // keep an old pointer there.
  record->where = nullptr;
  return wire::record_status(read_xdr(
      xdr, [&](XdrFields& f) { code(f, *record, layout); }, layout != Construct::kNow));
}

void code(Posts& f, GX_SQL_CONSTRUCT& r) {
  wire::texts(f, r.num_tables, r.tables, kNameSize, kNameSize, wire::Texts::kOneBlock);
  f.dynamic(r.where);
}

}  // namespace

int32_t kob::check_length_of_tables(const GX_SQL_CONSTRUCT& construct) {
  // A name of 452 characters still fits with its terminator, one of 453 does not.
  for (int32_t i = 0; i < construct.num_tables; ++i)
    if (view(construct.tables[i]).size() >= kNameSize) return GXE_INVALID_PARAMETER;
  return GXE_SUCCESS;
}

int32_t XDR_write_construct(XDR* xdr, const GX_SQL_CONSTRUCT* record) {
  return write_construct(xdr, record, Construct::kNow);
}
int32_t XDR_read_construct(XDR* xdr, GX_SQL_CONSTRUCT* record) {
  return read_construct(xdr, record, Construct::kNow);
}

// The clause forms for older peers build strings, which can throw, so bad_alloc becomes a status
// here.
int32_t CH_write_construct(CHANLSYS* channel, const GX_SQL_CONSTRUCT* record) try {
  // A reader takes no more, and would end the session.
  if (record && record->num_tables > wire::kMostEntries) return GXE_INVALID_PARAMETER;
  show_write(channel, Item::kConstruct, record);
  return on_transport(
      channel, [&](XDR* xdr) { return write_construct(xdr, record, construct_layout(channel)); },
      [&](CMEM_END& end) {
        GX_SQL_CONSTRUCT r = record ? *record : GX_SQL_CONSTRUCT{};
        return wire::record_status(wire::write_posts(end, [&](Posts& f) { code(f, r); }));
      });
} catch (const std::bad_alloc&) {
  return kNoMemory;
}
int32_t CH_read_construct(CHANLSYS* channel, GX_SQL_CONSTRUCT* record) try {
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return read_construct(xdr, record, construct_layout(channel)); },
      [&](CMEM_END& end) {
        // As in the XDR reader, the clause is null from the start in case the tables fail.
        record->where = nullptr;
        return wire::record_status(wire::read_posts(end, [&](Posts& f) { code(f, *record); }));
      });
  show_read(channel, status, Item::kConstruct, record);
  return status;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}
