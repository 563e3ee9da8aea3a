// A text that is put together from pieces, 8-bit and wide ones mixed.
#ifndef KOB_BASE_SYSTEM_KOB_STRING_H_
#define KOB_BASE_SYSTEM_KOB_STRING_H_

#include <initializer_list>

#include "kob/types.h"

// A builder is narrow or wide. Narrow pieces go into both, byte for unit. Pieces that are written
// in one call with a wide one form a group with it: a narrow builder drops such a group whole.
// Memory grows in steps of 2,048 bytes; a piece for which there is none is dropped.
class GX_CLASS KobString {
 public:
  explicit KobString(bool wide = false, bool not_owned = false)
      : wide_flag(wide), not_owned(not_owned) {}
  virtual ~KobString();
  // A copy has a text of its own.
  KobString(const KobString& other);
  KobString& operator=(const KobString& other);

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

  // Null before the first piece.
  char* getString() const { return narrow_buffer; }
  WChar* getStringW() const { return wide_buffer; }
  operator char*() const { return narrow_buffer; }
  operator WChar*() const { return wide_buffer; }
  bool isUnicode() const { return wide_flag; }
  // Nothing is converted: a builder that changes its kind starts anew.
  void setUnicode(bool wide);

  // Wide strings without ICU, as their C library namesakes. Narrow text is taken byte for unit, and
  // only ASCII letters have a case.
  static int32_t wstrlen(const WChar* text);
  static WChar* wstrcpy(WChar* to, const WChar* from);
  static WChar* wstrncpy(WChar* to, const WChar* from, int32_t n);  // without padding
  static int32_t wstrcmp(const WChar* a, const WChar* b);
  static int32_t wstrcasecmp(const WChar* a, const WChar* b);
  static int32_t wastrcmp(const WChar* a, const char* b);
  static WChar* wstrchr(const WChar* text, WChar unit);
  static WChar* wstrrchr(const WChar* text, WChar unit);
  static WChar* wastrcpy(WChar* to, const char* from);
  static char* awstrcpy(char* to, const WChar* from);
  static WChar* wastrcat(WChar* to, const char* from);
  // Defined here, since ICU's headers replace these names by others where they are included.
  static WChar* u_strcat(WChar* to, const WChar* from) {
    wstrcpy(to + wstrlen(to), from);
    return to;
  }
  static void u_charsToUChars(const char* from, WChar* to, int32_t n) {
    for (int32_t i = 0; i < n; ++i) to[i] = static_cast<unsigned char>(from[i]);
  }
  static void u_UCharsToChars(const WChar* from, char* to, int32_t n) {
    for (int32_t i = 0; i < n; ++i) to[i] = static_cast<char>(from[i]);
  }

 private:
  struct Piece {
    Piece(const char* text) : narrow(text) {}
    Piece(const WChar* text) : wide(text) {}
    const char* narrow = nullptr;
    const WChar* wide = nullptr;
  };
  void add(std::initializer_list<Piece> group);
  bool make_room(int32_t bytes);
  void drop_buffers();

  char* narrow_buffer = nullptr;
  int32_t length = 0;    // in bytes, also of wide text
  int32_t capacity = 0;  // in bytes, of the buffer in use
  bool wide_flag;
  bool not_owned;  // somebody else frees the buffer
  WChar* wide_buffer = nullptr;
};

#endif  // KOB_BASE_SYSTEM_KOB_STRING_H_
