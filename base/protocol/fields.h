// The fields of items and records on the two transports. XdrFields codes them within an XDR record,
// Posts moves each as a post of its own between the threads of a process. Both go in either
// direction and have the same functions, so a record names its fields once:
//
//   template <class Fields>
//   void fields(Fields& f, GX_EXTENT_STATS_ENVP& r) {
//     f.each(r.envelope, r.nCellsX, r.nCellsY);
//   }
//
//   f(x)             a number as its type; a text with the room of its array
//   f(x, limit)      a text of at most `limit` units
//   f.each(x, y)     several of them
//   f.flag(x)        a boolean in 32 bits
//   f.low(x)         only the low 32 bits of a 64-bit value, for old peers. Read back, a signed
//                    value gets its sign from them
//   f.string(x, l)   a text in the form of CH_write_string
//   f.dynamic(x)     a text or null; the reader allocates it
//
// What is written stays as it is. After the first failure nothing moves any more, and status()
// tells why.
#ifndef KOB_BASE_PROTOCOL_FIELDS_H_
#define KOB_BASE_PROTOCOL_FIELDS_H_

#include <algorithm>
#include <span>

#include "base/protocol/in_process.h"
#include "base/protocol/xdr_stream.h"
#include "kob/shape.h"

namespace kob {

// What XdrFields and Posts have in common. Self brings number(), read_text() and so on.
template <class Self>
class FieldsBase {
 public:
  int32_t status() const { return status_; }
  bool ok() const { return status_ == GXE_SUCCESS; }
  void fail(int32_t status) {
    if (ok()) status_ = status;
  }

  template <class T>
  requires std::is_arithmetic_v<T>
  void operator()(T& x) {
    if (ok()) self().number(x);
  }
  void operator()(GX_ENVELOPE& x) { each(x.minx, x.miny, x.maxx, x.maxy); }
  void operator()(GX_SYSTEM_ENVELOPE& x) { each(x.minx, x.miny, x.maxx, x.maxy); }
  template <class T, size_t N>
  requires std::is_arithmetic_v<T>
  void operator()(T (&x)[N]) {
    for (T& element : x) (*this)(element);
  }
  template <size_t N>
  void operator()(WChar (&x)[N], size_t limit = N) {
    if (!ok()) return;
    if (self().reading()) {
      self().read_text({x, std::min(limit + 1, N)});
    } else {
      self().write_text(view(x));
    }
  }
  template <size_t N>
  void string(WChar (&x)[N], size_t limit = N) {
    if (!ok()) return;
    if (self().reading()) {
      self().read_string({x, std::min(limit + 1, N)});
    } else {
      self().write_string(view(x));
    }
  }
  template <class... X>
  void each(X&... x) {
    ((*this)(x), ...);
  }
  template <class T>
  void low(T& x) {
    static_assert(sizeof(T) == 8);
    std::conditional_t<std::is_signed_v<T>, int32_t, uint32_t> half =
        static_cast<decltype(half)>(x);
    (*this)(half);
    if (ok() && self().reading()) x = half;
  }

 private:
  Self& self() { return static_cast<Self&>(*this); }
  int32_t status_ = GXE_SUCCESS;
};

class XdrFields : public FieldsBase<XdrFields> {
 public:
  // `old_strings`: strings in the form for peers from before 92007.
  explicit XdrFields(XDR* xdr, bool old_strings = false) : xdr_(xdr), old_strings_(old_strings) {}

  bool reading() const { return xdr_->x_op == XDR_DECODE; }
  XDR* xdr() const { return xdr_; }
  // The stream stands somewhere inside the item, and nothing brings it back in step.
  bool is_lost() const { return lost_; }

  void number(int16_t& x) { check(xdr_int16_t(xdr_, &x)); }
  void number(uint16_t& x) { check(xdr_uint16_t(xdr_, &x)); }
  void number(int32_t& x) { check(xdr_int32_t(xdr_, &x)); }
  void number(uint32_t& x) { check(xdr_uint32_t(xdr_, &x)); }
  void number(int64_t& x) { check(xdr_int64_t(xdr_, &x)); }
  void number(uint64_t& x) { check(xdr_uint64_t(xdr_, &x)); }
  void number(float& x) { check(xdr_float(xdr_, &x)); }
  void number(double& x) { check(xdr_double(xdr_, &x)); }
  void flag(int32_t& x) {
    if (ok()) check(xdr_bool(xdr_, &x));
  }
  // To be asked before room is made for what a peer announces: a few bytes must not take all
  // memory. A size that no item has leaves the stream out of step.
  bool can_come(int64_t size) {
    if (ok()) check(size >= 0 && size <= int64_t{kLargestXdrItem});
    return ok();
  }
  // Padded to a multiple of 4, without a count.
  void bytes(void* x, size_t size) {
    if (ok()) check(size <= kLargestXdrItem && xdr_opaque(xdr_, static_cast<char*>(x), size));
  }
  // The room includes the terminator.
  void write_text(TextView text);
  void read_text(std::span<WChar> room);
  void write_string(TextView text);
  void read_string(std::span<WChar> room);
  void dynamic(WChar*& x);

  void check(bool coded) {
    if (coded) return;
    lost_ = true;
    fail(GXE_FAILED);
  }

 private:
  // With the terminator counted and sent, or as an XDR string, which has neither.
  void write_encoded(TextView text, bool counted, size_t limit);
  bool read_encoded(bool counted, uint32_t limit, std::span<const char>* bytes);
  void decode(std::span<const char> bytes, std::span<WChar> room);

  XDR* xdr_;
  bool old_strings_;
  bool lost_ = false;
};

class Posts : public FieldsBase<Posts> {
 public:
  enum Direction { kWrite, kRead };
  Posts(CMEM_END& end, Direction direction) : end_(end), reading_(direction == kRead) {}

  bool reading() const { return reading_; }
  CMEM_END& end() { return end_; }

  template <class T>
  void number(T& x) {
    bytes(&x, sizeof x);
  }
  void flag(int32_t& x) { (*this)(x); }
  // Within a process what is announced lies in memory already.
  bool can_come(int64_t size) {
    if (size < 0) fail(GXE_FAILED);
    return ok();
  }
  void bytes(void* x, size_t size) {
    if (!ok() || size == 0) return;
    if (!(reading_ ? end_.take(x, size) : end_.post(x, size))) fail(GXE_FAILED);
  }
  void write_text(TextView text) { write_string(text); }
  void read_text(std::span<WChar> room) { read_string(room); }
  void write_string(TextView text);
  void read_string(std::span<WChar> room);
  void dynamic(WChar*& x);

 private:
  CMEM_END& end_;
  const bool reading_;
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_FIELDS_H_
