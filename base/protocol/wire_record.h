// How a record crosses a channel, from one description of it:
//
//   struct ExtentStats {
//     using Record = GX_EXTENT_STATS;
//     using Count = int32_t;                      // of a list, within a process
//     static constexpr Item kItem = Item::kExtentStats, kList = Item::kExtentStatsList;
//
//     enum Layout { kNow, k102 };                 // the newest first
//     static Layout layout(const CHANLSYS* channel) { ... }
//
//     template <class Fields>                     // over XDR: the fields in their order (fields.h)
//     static void fields(Fields& f, Record& r, Layout layout) { ... }
//
//     template <class Block>                      // within a process: blocks as they lie in memory
//     static void blocks(Block& block, Record& r, Layout layout) {
//       if (layout == k102) return block.template as<ExtentStats102>(r);
//       block.whole(r);
//     }
//   };
//
// A record whose texts or nested records travel behind it says so in rest(), which gets an
// XdrFields or the block mover. In a list the rest of all records follows behind all records.
//
// The block of an older layout is a plain struct, and convert() names the fields that belong
// together. Both directions follow: texts between wide and 8-bit, numbers to their low bits and
// back with their sign.
//
//   template <class Convert>
//   void convert(Convert& c, GX_EXTENT_STATS& r, ExtentStats102& b) {
//     c(r.envelope, b.envelope);
//     c(r.nFeatures, b.nFeatures);
//   }
//
// A record that fails in the middle closes the link, since the peer would wait for ever for the
// rest of its item, or for that to be taken. Only a request that holds its posts back survives it.
#ifndef KOB_BASE_PROTOCOL_WIRE_RECORD_H_
#define KOB_BASE_PROTOCOL_WIRE_RECORD_H_

#include <cstdlib>
#include <cstring>

#include "base/protocol/fields.h"
#include "base/protocol/primitives.h"

namespace kob::wire {

// --- Between a record and the block of an older layout ------------------------------------------

class ToBlock {
 public:
  static constexpr bool kReading = false;
  explicit ToBlock(TextCoder& text) : text_(text) {}
  int32_t status() const { return status_; }

  template <class A, class B>
  void operator()(const A& record, B& block) {
    block = static_cast<B>(record);
  }
  template <size_t N>
  void operator()(const double (&record)[N], double (&block)[N]) {
    std::copy(record, record + N, block);
  }
  template <size_t N, size_t M>
  void operator()(const WChar (&record)[N], WChar (&block)[M]) {
    // A text that fills its slot has no terminator there.
    view(record).copy(block, M);
  }
  template <size_t N, size_t M>
  void operator()(const WChar (&record)[N], char (&block)[M], size_t capacity = M) {
    if (status_ == GXE_SUCCESS) status_ = text_.encode(view(record), std::span(block, capacity));
  }
  // A text that is read before the ends know how they convert texts: the low byte of each unit.
  template <size_t N, size_t M>
  void plain(const WChar (&record)[N], char (&block)[M]) {
    const TextView text = view(record).substr(0, M - 1);
    std::copy(text.begin(), text.end(), block);
  }
  void tag(const char (&record)[4], char (&block)[4]) { memcpy(block, record, 3); }
  // What a reader does not take over.
  void out(const char (&record)[4], char (&block)[4]) { tag(record, block); }
  void out(const void* record, const void*& block) { block = record; }

 private:
  TextCoder& text_;
  int32_t status_ = GXE_SUCCESS;
};

class FromBlock {
 public:
  static constexpr bool kReading = true;
  explicit FromBlock(TextCoder& text) : text_(text) {}
  int32_t status() const { return status_; }

  template <class A, class B>
  void operator()(A& record, const B& block) {
    record = static_cast<A>(block);
  }
  template <size_t N>
  void operator()(double (&record)[N], const double (&block)[N]) {
    std::copy(block, block + N, record);
  }
  template <size_t N, size_t M>
  void operator()(WChar (&record)[N], const WChar (&block)[M]) {
    put(record, view(block).substr(0, N - 1));
  }
  template <size_t N, size_t M>
  void operator()(WChar (&record)[N], const char (&block)[M], size_t capacity = M) {
    if (status_ == GXE_SUCCESS) status_ = text_.decode_slot(std::span(block, capacity), record);
  }
  template <size_t N, size_t M>
  void plain(WChar (&record)[N], const char (&block)[M]) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(block);
    *std::copy(bytes, bytes + strnlen(block, std::min(M, N - 1)), record) = 0;
  }
  void tag(char (&record)[4], const char (&block)[4]) {
    memcpy(record, block, 3);
    record[3] = 0;
  }
  void out(const char (&)[4], const char (&)[4]) {}
  void out(const void*, const void*) {}

 private:
  TextCoder& text_;
  int32_t status_ = GXE_SUCCESS;
};

// --- Blocks within a process --------------------------------------------------------------------

class WriteBlocks {
 public:
  explicit WriteBlocks(CMEM_END& end) : end_(end) {}
  static constexpr bool reading() { return false; }
  CMEM_END& end() { return end_; }
  int32_t status() const { return status_; }
  void fail(int32_t status) {
    if (status_ == GXE_SUCCESS) status_ = status;
  }

  template <class Record, class... Kept>
  void whole(const Record& record, Kept Record::*...) {
    if (status_ == GXE_SUCCESS && !end_.post(record)) fail(GXE_FAILED);
  }
  // Only the first `size` bytes, for a peer whose block ends there.
  template <class Block, class Record>
  void as(Record& record, size_t size = sizeof(Block)) {
    if (status_ != GXE_SUCCESS) return;
    Block block;
    memset(static_cast<void*>(&block), 0, sizeof block);
    ToBlock to(end_.text);
    convert(to, record, block);
    fail(to.status());
    if (status_ == GXE_SUCCESS && !end_.post(&block, size)) fail(GXE_FAILED);
  }
  // Fields that travel as posts of their own.
  template <class Fields>
  void posts(Fields&& fields) {
    if (status_ != GXE_SUCCESS) return;
    Posts f(end_, Posts::kWrite);
    fields(f);
    fail(f.status());
  }

 private:
  CMEM_END& end_;
  int32_t status_ = GXE_SUCCESS;
};

class ReadBlocks {
 public:
  explicit ReadBlocks(CMEM_END& end) : end_(end) {}
  static constexpr bool reading() { return true; }
  CMEM_END& end() { return end_; }
  int32_t status() const { return status_; }
  void fail(int32_t status) {
    if (status_ == GXE_SUCCESS) status_ = status;
  }

  // The pointers in the record are the peer's then: `keep` names fields that stay the reader's own.
  template <class Record, class... Kept>
  void whole(Record& record, Kept Record::*... keep) {
    if (status_ != GXE_SUCCESS) return;
    Record taken{};  // GCC does not see that take() fills it
    if (!end_.take(taken)) return fail(GXE_FAILED);
    ((memcpy(&(taken.*keep), &(record.*keep), sizeof(taken.*keep))), ...);
    record = taken;
  }
  template <class Block, class Record>
  void as(Record& record, size_t size = sizeof(Block)) {
    Block block;
    as(record, block, size);
  }
  // The block too, for who needs more of it than the record takes.
  template <class Block, class Record>
  void as(Record& record, Block& block, size_t size = sizeof(Block)) {
    memset(static_cast<void*>(&block), 0, sizeof block);
    if (status_ != GXE_SUCCESS) return;
    if (!end_.take(&block, size)) return fail(GXE_FAILED);
    FromBlock from(end_.text);
    convert(from, record, block);
    fail(from.status());
  }
  template <class Fields>
  void posts(Fields&& fields) {
    if (status_ != GXE_SUCCESS) return;
    Posts f(end_, Posts::kRead);
    fields(f);
    fail(f.status());
  }

 private:
  CMEM_END& end_;
  int32_t status_ = GXE_SUCCESS;
};

// --- Records and lists --------------------------------------------------------------------------

// A record whose fields are single posts within a process.
template <class Fields>
int32_t write_posts(CMEM_END& end, Fields&& fields) {
  Posts f(end, Posts::kWrite);
  fields(f);
  if (!f.ok()) end.break_off();
  return f.status();
}
template <class Fields>
int32_t read_posts(CMEM_END& end, Fields&& fields) {
  Posts f(end, Posts::kRead);
  fields(f);
  if (!f.ok()) end.close();
  return f.status();
}

// Arrays with a 16-bit count in front, which the reader allocates and the caller frees. Null for a
// count below 1. `mover` learns of a lack of memory.
template <class T, class Mover>
T* new_array(Mover& mover, int16_t count) {
  if (count < 1 || mover.status() != GXE_SUCCESS) return nullptr;
  T* array = static_cast<T*>(std::calloc(count, sizeof(T)));
  if (!array) mover.fail(kNoMemory);
  return array;
}

// An array within a process: a 2-byte count, and the elements as they lie in memory.
template <class T>
void array(WriteBlocks& blocks, int16_t& count, T*& elements) {
  blocks.whole(count);
  if (blocks.status() == GXE_SUCCESS && count > 0 &&
      !blocks.end().post(elements, count * sizeof(T)))
    blocks.fail(GXE_FAILED);
}
template <class T>
void array(ReadBlocks& blocks, int16_t& count, T*& elements) {
  elements = nullptr;
  blocks.whole(count);
  elements = new_array<T>(blocks, count);
  if (elements && !blocks.end().take(elements, count * sizeof(T))) blocks.fail(GXE_FAILED);
}

// Records that no server over a network knows: GXE_RELEASE_UNSUPPORTED there. `blocks` gets the
// mover.
template <class Blocks, class Move>
int32_t in_process_only(CHANLSYS* channel, Move&& move) {
  if (channel->transport == CH_XDR) return GXE_RELEASE_UNSUPPORTED;
  if (channel->transport != CH_IN_PROCESS) return GXE_FAILED;
  Blocks blocks(*channel->end);
  move(blocks);
  if (blocks.status() != GXE_SUCCESS) {
    if constexpr (Blocks::reading()) {
      channel->end->close();
    } else {
      channel->end->break_off();
    }
  }
  return blocks.status();
}

// Lists of such records: the count, and each as it lies in memory.
template <class Count, class T>
int32_t write_near_list(CHANLSYS* channel, Item item, const T* records, Count count) {
  show_write(channel, item, records, count);
  return in_process_only<WriteBlocks>(channel, [&](WriteBlocks& blocks) {
    blocks.whole(count);
    for (Count i = 0; i < count && blocks.status() == GXE_SUCCESS; ++i) blocks.whole(records[i]);
  });
}
template <class Count, class T>
int32_t read_near_list(CHANLSYS* channel, Item item, T* records, Count* count) {
  const Count room = *count;
  Count size = *count = 0;
  const int32_t status = in_process_only<ReadBlocks>(channel, [&](ReadBlocks& blocks) {
    blocks.whole(size);
    if (size < 0 || size > room) blocks.fail(GXE_FAILED);
    for (Count i = 0; i < size && blocks.status() == GXE_SUCCESS; ++i) blocks.whole(records[i]);
  });
  if (status == GXE_SUCCESS) *count = size;
  show_read(channel, status, item, records, size);
  return status;
}
template <class T>
int32_t write_near(CHANLSYS* channel, Item item, const T* record) {
  show_write(channel, item, record);
  return in_process_only<WriteBlocks>(channel, [&](WriteBlocks& blocks) { blocks.whole(*record); });
}
template <class T>
int32_t read_near(CHANLSYS* channel, Item item, T* record) {
  const int32_t status =
      in_process_only<ReadBlocks>(channel, [&](ReadBlocks& blocks) { blocks.whole(*record); });
  show_read(channel, status, item, record);
  return status;
}

// Within an XDR record a text that cannot be converted fails the record like anything else.
inline int32_t record_status(int32_t status) {
  return status == GXE_SUCCESS || status == kNoMemory ? status : GXE_FAILED;
}

// What the forms say beyond the fields that all have.
template <class Form, class Mover, class Layout>
void rest(Mover& mover, typename Form::Record& record, Layout layout) {
  if constexpr (requires { Form::rest(mover, record, layout); }) Form::rest(mover, record, layout);
}
// What a reader allocated for records that the caller then does not get.
template <class Form>
void abandon(typename Form::Record* records, int64_t count) {
  if constexpr (requires { Form::abandon(records[0]); })
    for (int64_t i = 0; i < count; ++i) Form::abandon(records[i]);
}
// Over XDR some records go as a list of one.
template <class Form, class Layout>
constexpr bool is_counted(Layout layout) {
  if constexpr (requires { Form::is_counted(layout); }) return Form::is_counted(layout);
  return false;
}

template <class Form>
int32_t write_xdr(XDR* xdr, const typename Form::Record* records, int64_t count, bool counted,
                  typename Form::Layout layout, bool old_strings = false) {
  using Record = typename Form::Record;
  if (count > INT32_MAX) return GXE_FAILED;
  const auto fields = [&](XdrFields& f) {
    uint32_t size = static_cast<uint32_t>(count);
    if (counted) f(size);
    // What is written stays as it is: XDR's coders are the same for both directions.
    auto* r = const_cast<Record*>(records);
    for (int64_t i = 0; i < count && f.ok(); ++i) Form::fields(f, r[i], layout);
    for (int64_t i = 0; i < count && f.ok(); ++i) rest<Form>(f, r[i], layout);
  };
  return record_status(kob::write_xdr(xdr, fields, old_strings));
}

// `count` brings the room of the array and receives what the peer sent.
template <class Form>
int32_t read_xdr(XDR* xdr, typename Form::Record* records, int64_t* count, bool counted,
                 typename Form::Layout layout, bool old_strings = false) {
  const int64_t room = *count;
  const auto fields = [&](XdrFields& f) {
    int32_t size = 1;
    if (counted) f(size);
    if (!f.ok()) return;
    *count = 0;
    if (size < 0 || size > room) return f.fail(GXE_FAILED);
    int64_t begun = 0;
    while (begun < size && f.ok()) Form::fields(f, records[begun++], layout);
    for (int64_t i = 0; i < size && f.ok(); ++i) rest<Form>(f, records[i], layout);
    if (!f.ok()) return abandon<Form>(records, begun);
    if constexpr (requires { Form::finish(records[0], layout, counted); })
      for (int64_t i = 0; i < size; ++i) Form::finish(records[i], layout, counted);
    *count = size;
  };
  return record_status(kob::read_xdr(xdr, fields, old_strings));
}

template <class Form>
int32_t write_blocks(CMEM_END& end, const typename Form::Record* records, int64_t count,
                     bool counted, typename Form::Layout layout) {
  using Record = typename Form::Record;
  WriteBlocks blocks(end);
  if (counted) blocks.whole(static_cast<typename Form::Count>(count));
  auto* r = const_cast<Record*>(records);
  for (int64_t i = 0; i < count; ++i) Form::blocks(blocks, r[i], layout);
  for (int64_t i = 0; i < count; ++i) rest<Form>(blocks, r[i], layout);
  if (blocks.status() != GXE_SUCCESS) end.break_off();
  return blocks.status();
}

template <class Form>
int32_t read_blocks(CMEM_END& end, typename Form::Record* records, int64_t* count, bool counted,
                    typename Form::Layout layout) {
  const int64_t room = *count;
  ReadBlocks blocks(end);
  typename Form::Count size = 1;
  if (counted) blocks.whole(size);
  if (blocks.status() == GXE_SUCCESS && (size < 0 || size > room)) blocks.fail(GXE_FAILED);
  if (blocks.status() == GXE_SUCCESS) {
    for (int64_t i = 0; i < size; ++i) Form::blocks(blocks, records[i], layout);
    for (int64_t i = 0; i < size; ++i) rest<Form>(blocks, records[i], layout);
    if (blocks.status() != GXE_SUCCESS) abandon<Form>(records, size);
  }
  *count = blocks.status() == GXE_SUCCESS ? size : 0;
  if (blocks.status() != GXE_SUCCESS) end.close();
  return blocks.status();
}

template <class Form>
int32_t write(CHANLSYS* channel, const typename Form::Record* record,
              typename Form::Layout layout) {
  if (!record) return GXE_NULL_POINTER;
  show_write(channel, Form::kItem, record);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr<Form>(xdr, record, 1, is_counted<Form>(layout), layout,
                               has_old_strings(channel));
      },
      [&](CMEM_END& end) { return write_blocks<Form>(end, record, 1, false, layout); });
}

template <class Form>
int32_t read(CHANLSYS* channel, typename Form::Record* record, typename Form::Layout layout) {
  if (!record) return GXE_NULL_POINTER;
  int64_t count = 1;
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        return read_xdr<Form>(xdr, record, &count, is_counted<Form>(layout), layout,
                              has_old_strings(channel));
      },
      [&](CMEM_END& end) { return read_blocks<Form>(end, record, &count, false, layout); });
  show_read(channel, status, Form::kItem, record);
  return status;
}

template <class Form>
int32_t write_list(CHANLSYS* channel, const typename Form::Record* records, int64_t count,
                   typename Form::Layout layout) {
  show_write(channel, Form::kList, records, count);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr<Form>(xdr, records, count, true, layout, has_old_strings(channel));
      },
      [&](CMEM_END& end) { return write_blocks<Form>(end, records, count, true, layout); });
}

template <class Form, class Count>
int32_t read_list(CHANLSYS* channel, typename Form::Record* records, Count* count,
                  typename Form::Layout layout) {
  int64_t size = *count;
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        return read_xdr<Form>(xdr, records, &size, true, layout, has_old_strings(channel));
      },
      [&](CMEM_END& end) { return read_blocks<Form>(end, records, &size, true, layout); });
  *count = static_cast<Count>(size);
  show_read(channel, status, Form::kList, records, size);
  return status;
}

}  // namespace kob::wire

// The functions of a record. A list reader's `count` brings the room of the array and receives the
// number read; a peer that announces more is refused. After a failure it is 0.
#define KOB_DECLARE_RECORD(name, Record)                                   \
  GX_API int32_t CH_write_##name(CHANLSYS* channel, const Record* record); \
  GX_API int32_t CH_read_##name(CHANLSYS* channel, Record* record)
#define KOB_DECLARE_LIST(name, Record, Count) KOB_DECLARE_LIST_AS(name##_list, Record, Count)
#define KOB_DECLARE_LIST_91(name, Record, Count) KOB_DECLARE_LIST_AS(name##_list_91, Record, Count)
#define KOB_DECLARE_LIST_AS(name, Record, Count)                                         \
  GX_API int32_t CH_write_##name(CHANLSYS* channel, const Record* records, Count count); \
  GX_API int32_t CH_read_##name(CHANLSYS* channel, Record* records, Count* count)
#define KOB_DECLARE_XDR_RECORD(name, Record)                       \
  GX_API int32_t XDR_write_##name(XDR* xdr, const Record* record); \
  GX_API int32_t XDR_read_##name(XDR* xdr, Record* record)
#define KOB_DECLARE_XDR_LIST(name, Record, Count)                                       \
  GX_API int32_t XDR_write_##name##_list(XDR* xdr, const Record* records, Count count); \
  GX_API int32_t XDR_read_##name##_list(XDR* xdr, Record* records, Count* count)

// `layout` may name the channel.
#define KOB_DEFINE_RECORD(name, Form, layout)                              \
  int32_t CH_write_##name(CHANLSYS* channel, const Form::Record* record) { \
    return kob::wire::write<Form>(channel, record, layout);                \
  }                                                                        \
  int32_t CH_read_##name(CHANLSYS* channel, Form::Record* record) {        \
    return kob::wire::read<Form>(channel, record, layout);                 \
  }
#define KOB_DEFINE_LIST(name, Form, Count, layout) \
  KOB_DEFINE_LIST_AS(name##_list, Form, Count, layout)
#define KOB_DEFINE_LIST_91(name, Form, Count, layout) \
  KOB_DEFINE_LIST_AS(name##_list_91, Form, Count, layout)
#define KOB_DEFINE_LIST_AS(name, Form, Count, layout)                                    \
  int32_t CH_write_##name(CHANLSYS* channel, const Form::Record* records, Count count) { \
    return kob::wire::write_list<Form>(channel, records, count, layout);                 \
  }                                                                                      \
  int32_t CH_read_##name(CHANLSYS* channel, Form::Record* records, Count* count) {       \
    return kob::wire::read_list<Form>(channel, records, count, layout);                  \
  }
#define KOB_DEFINE_XDR_RECORD(name, Form, layout)                                              \
  int32_t XDR_write_##name(XDR* xdr, const Form::Record* record) {                             \
    return kob::wire::write_xdr<Form>(xdr, record, 1, kob::wire::is_counted<Form>(layout),     \
                                      layout);                                                 \
  }                                                                                            \
  int32_t XDR_read_##name(XDR* xdr, Form::Record* record) {                                    \
    int64_t count = 1;                                                                         \
    return kob::wire::read_xdr<Form>(xdr, record, &count, kob::wire::is_counted<Form>(layout), \
                                     layout);                                                  \
  }
#define KOB_DEFINE_XDR_LIST(name, Form, Count, layout)                                   \
  int32_t XDR_write_##name##_list(XDR* xdr, const Form::Record* records, Count count) {  \
    return kob::wire::write_xdr<Form>(xdr, records, count, true, layout);                \
  }                                                                                      \
  int32_t XDR_read_##name##_list(XDR* xdr, Form::Record* records, Count* count) {        \
    int64_t size = *count;                                                               \
    const int32_t status = kob::wire::read_xdr<Form>(xdr, records, &size, true, layout); \
    *count = static_cast<Count>(size);                                                   \
    return status;                                                                       \
  }

// The fields alone, for records within records: non-zero when they were coded.
#define KOB_DEFINE_CODER(name, Form, layout)    \
  bool_t name(XDR* xdr, Form::Record* record) { \
    kob::XdrFields f(xdr);                      \
    Form::fields(f, *record, layout);           \
    return f.ok();                              \
  }

#endif  // KOB_BASE_PROTOCOL_WIRE_RECORD_H_
