// A text that is put together from pieces, 8-bit and wide ones mixed.
#ifndef KOB_CLIENT_BASE_SYSTEM_KOB_STRING_H_
#define KOB_CLIENT_BASE_SYSTEM_KOB_STRING_H_

#include <initializer_list>

#include "kob/types.h"

// A builder is narrow or wide for its whole life. Narrow pieces go into both, byte for unit. Pieces
// that are written in one call with a wide one form a group with it: a narrow builder drops such a
// group whole. Memory grows in steps of 2,048 bytes; a piece for which there is none is dropped.
class GX_CLASS KobString {
 public:
  explicit KobString(bool wide = false, bool not_owned = false)
      : wide_flag(wide), not_owned(not_owned) {}
  virtual ~KobString();
  KobString(const KobString&) = delete;
  KobString& operator=(const KobString&) = delete;

  void concat(const char* a) { add({{a}}); }
  void concat(const char* a, const char* b) { concat(a), concat(b); }
  void concat(const char* a, const char* b, const char* c) { concat(a, b), concat(c); }
  void concat(const char* a, const char* b, const char* c, const char* d) {
    concat(a, b), concat(c, d);
  }
  void concat(const WChar* a) { add({{a}}); }
  void concat(const WChar* a, const WChar* b) { add({{a}, {b}}); }
  void concat(const WChar* a, const char* b) { add({{a}, {b}}); }
  void concat(const char* a, const WChar* b) { add({{a}, {b}}); }
  void concat(const char* a, const WChar* b, const char* c) { concat(a, b), concat(c); }
  void concat(const WChar* a, const WChar* b, const char* c) { add({{a}, {b}, {c}}); }
  void concat(const WChar* a, const char* b, const WChar* c, const char* d) {
    concat(a, b), concat(c, d);
  }
  void concat(const char* a, const WChar* b, const char* c, const WChar* d) {
    concat(a, b), concat(c), concat(d);
  }
  void concat(const char* a, const WChar* b, const char* c, const char* d) {
    concat(a, b), concat(c), concat(d);
  }
  void concat(const char* a, const WChar* b, const char* c, const WChar* d, const char* e) {
    concat(a, b), concat(c), concat(d), concat(e);
  }

  // One piece per letter of the pattern: " " a blank, "a" an 8-bit text, "d" a 32-bit integer, "w"
  // a wide text. Other letters add nothing.
  void format(const char* pattern, ...);
  void toupper();           // ASCII letters of a narrow builder
  int32_t getSize() const;  // in characters
  void reset();             // empties the text and keeps the memory

  const char* narrow() const { return narrow_buffer; }
  const WChar* wide() const { return wide_buffer; }

 private:
  struct Piece {
    Piece(const char* text) : narrow(text) {}
    Piece(const WChar* text) : wide(text) {}
    const char* narrow = nullptr;
    const WChar* wide = nullptr;
  };
  void add(std::initializer_list<Piece> group);
  bool make_room(int32_t bytes);

  char* narrow_buffer = nullptr;
  int32_t length = 0;    // in bytes, also of wide text
  int32_t capacity = 0;  // in bytes, of the buffer in use
  bool wide_flag;
  bool not_owned;  // somebody else frees the buffer
  WChar* wide_buffer = nullptr;
};

#endif  // KOB_CLIENT_BASE_SYSTEM_KOB_STRING_H_
