/*
 * One small visitor goes over the fields of each record in wire order, and the direction set in
 * the XDR stream decides whether the same walk writes, reads or frees. The xdr_ functions run it
 * on whatever stream they get, while the XDR_write_ and XDR_read_ pairs hand it to write_item and
 * read_item for a record of the stream. A failure sticks in the visitor, so the order of the calls
 * here is the wire format and the result covers the whole walk.
 */
#include "base/protocol/open_messages.h"

#include <cstring>

namespace {

// The coders' common form: they stop at the first field that fails.
class Fields {
 public:
  explicit Fields(XDR* xdr) : xdr_(xdr) {}
  bool ok() const { return ok_; }

  void operator()(int32_t& number) { ok_ = ok_ && xdr_int32_t(xdr_, &number); }
  template <size_t N>
  void operator()(int32_t (&numbers)[N]) {
    for (int32_t& number : numbers) (*this)(number);
  }
  template <size_t N>
  void operator()(char (&text)[N]) {
    // The coder of strings looks for the terminator wherever it may be.
    if (xdr_->x_op == XDR_ENCODE && !memchr(text, 0, N)) ok_ = false;
    // The limit leaves the last byte for the terminator: an array of 513 takes at most 512
    // characters.
    into_buffer(text, N - 1);
  }
  void allocated(char*& text, uint32_t limit) {
    // Null is an error just for writing; when reading, it asks xdr_string to allocate.
    if (xdr_->x_op == XDR_ENCODE && !text) ok_ = false;
    ok_ = ok_ && xdr_string(xdr_, &text, limit);
  }
  // The coder of strings allocates for a null pointer, and nobody would get that memory.
  void into_buffer(char* text, uint32_t limit) {
    if (xdr_->x_op == XDR_FREE) return;  // the buffer is not the coder's
    ok_ = ok_ && text && xdr_string(xdr_, &text, limit);
  }
  void operator()(CLIENT_USER_INFO& user) {
    into_buffer(user.text1, 512);
    into_buffer(user.text2, 512);
  }
  template <class... Field>
  bool all(Field&... field) {
    ((*this)(field), ...);
    return ok_;
  }

 private:
  XDR* xdr_;
  bool ok_ = true;
};

bool code_message(XDR* xdr, XDR_MESSAGE& r) {
  return Fields(xdr).all(r.number1, r.text2);
}

bool code_request(XDR* xdr, XDR_REQUEST& r) {
  return Fields(xdr).all(r.number1, r.text2, r.texts[0], r.texts[1], r.texts[2], r.texts[3],
                         r.text7, r.numbers);
}

}  // namespace

bool_t xdr_req4io(XDR* xdr, REQ4IO* r) {
  Fields f(xdr);
  f(r->number1);
  f.allocated(r->text2, 256);
  f.allocated(r->text3, 256);
  f.into_buffer(r->text4, 512);
  return f.all(r->number5, r->user, r->number7);
}

bool_t xdr_req4io_old(XDR* xdr, REQ4IO_OLD* r) {
  Fields f(xdr);
  f(r->number1);
  f.allocated(r->text2, 256);
  f.allocated(r->text3, 256);
  f.into_buffer(r->text4, 256);
  f.allocated(r->text5, 256);
  f.allocated(r->text6, 65);
  // number8 goes before number7, against their order in the struct. Peers expect these bytes, so
  // the two must not be put back in line.
  return f.all(r->number8, r->number7, r->number9, r->user, r->number11);
}

bool_t xdr_client_user_info(XDR* xdr, CLIENT_USER_INFO* record) {
  return Fields(xdr).all(*record);
}

bool_t xdr_open_res(XDR* xdr, OPEN_RES* r) {
  return Fields(xdr).all(r->numbers, r->text12, r->text13);
}

bool_t xdr_open_res_old(XDR* xdr, OPEN_RES_OLD* record) {
  return Fields(xdr).all(record->numbers);
}

bool_t xdr_id_type(XDR* xdr, int32_t* id) {
  return xdr_int32_t(xdr, id);
}

bool_t xdr_const_char(XDR* xdr, char* character) {
  // Going through signed char gives the same number whether or not plain char has a sign: '\xE9'
  // becomes -23.
  int32_t number = static_cast<signed char>(*character);
  if (!xdr_int32_t(xdr, &number)) return FALSE;
  *character = static_cast<char>(number);
  return TRUE;
}

// Reading and writing share one coder, which needs a mutable record; encoding changes nothing in
// it, so the const_cast is sound.
int32_t XDR_write_message(XDR* xdr, const XDR_MESSAGE* record) {
  return kob::write_item(
      xdr, [&](XDR* x) { return code_message(x, const_cast<XDR_MESSAGE&>(*record)); });
}
int32_t XDR_read_message(XDR* xdr, XDR_MESSAGE* record) {
  return kob::read_item(xdr, [&](XDR* x) { return code_message(x, *record); });
}
int32_t XDR_write_request(XDR* xdr, const XDR_REQUEST* record) {
  return kob::write_item(
      xdr, [&](XDR* x) { return code_request(x, const_cast<XDR_REQUEST&>(*record)); });
}
int32_t XDR_read_request(XDR* xdr, XDR_REQUEST* record) {
  return kob::read_item(xdr, [&](XDR* x) { return code_request(x, *record); });
}
