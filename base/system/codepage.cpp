/*
 * Converts text between UTF-8, UTF-16 and SCSU through ICU, in three layers. The GXS_cpgcnv
 * functions use ICU's direct UTF-8 routines and ignore their handle; the GXS_ucnv functions wrap
 * an ICU converter; the GXW functions work on an object that holds an SCSU converter, work buffers
 * and the last status. In the first two, length -1 means a terminated source. An object has to be
 * created before use, and as conversions change its buffers and status, it can't serve two threads
 * at once.
 */
#include "base/system/codepage.h"

#include <unicode/ucnv.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/system/names.h"
#include "base/system/whole_characters.h"
#include "base/system/wide_string.h"

namespace {

constexpr int32_t kUtf8CodePage = 65001;

int32_t codepage_setting = 1;

// ICU counts without the terminator; here it counts when the source had one.
template <class Unit>
int32_t finish(Unit* to, int32_t capacity, int32_t produced, bool terminated, UErrorCode error,
               int32_t* count) {
  // Overflow isn't final yet: ICU still gives the full length, so the caller learns the size
  // needed along with GXE_BUFFER_TOO_SMALL. For "abc" with its terminator that is 4.
  if (U_FAILURE(error) && error != U_BUFFER_OVERFLOW_ERROR) return GXE_CODEPAGE_CONVERSION;
  const int32_t needed = produced + terminated;
  if (count) *count = needed;
  if (needed > capacity) return GXE_BUFFER_TOO_SMALL;
  if (terminated) to[produced] = 0;
  return GXE_SUCCESS;
}

// Nothing to convert. A destination without room holds that, too, unless it needs a terminator.
template <class Unit>
int32_t empty_result(Unit* to, int32_t capacity, bool terminated) {
  if (capacity < 1) return terminated ? GXE_BUFFER_TOO_SMALL : GXE_SUCCESS;
  to[0] = 0;
  return GXE_SUCCESS;
}

// ICU ends a text wherever it has room for that, and where no terminator was asked for, the unit
// behind the text may be another's. So the work gets no more room than the text takes.
template <class Unit, class Work>
int32_t convert_text(Unit* to, int32_t capacity, int32_t length, int32_t* count, Work&& work) {
  int32_t produced = 0, room = std::max(capacity, 0);
  UErrorCode error = U_ZERO_ERROR;
  // With a given length the result is measured first: "abc" with 10 units of room produces 3, so
  // room becomes 3 and ICU can't write a fourth unit. Measuring leaves an overflow error, and ICU
  // does nothing when called with a failure set, hence the reset.
  if (length >= 0) {
    work(nullptr, 0, &produced, &error);
    room = std::min(room, produced);
    error = U_ZERO_ERROR;
  }
  work(to, room, &produced, &error);
  return finish(to, capacity, produced, length == -1, error, count);
}

// Does the result of an ICU converter stand? Warnings count as failures, since they tell of a text
// that is not what it was; but for a missing terminator where none was asked for.
int32_t check_converted(UErrorCode error, int32_t length, const char* message) {
  if (error == U_ILLEGAL_ARGUMENT_ERROR) return GXE_CODEPAGE_CONVERSION;
  // Overflow passes here because finish_converted() finds it by comparing the length with the
  // capacity.
  if (error == U_ZERO_ERROR || error == U_BUFFER_OVERFLOW_ERROR) return GXE_SUCCESS;
  if (error == U_STRING_NOT_TERMINATED_WARNING && length != -1) return GXE_SUCCESS;
  std::fprintf(stderr, message, error, u_errorName(error));
  return GXE_CODEPAGE_CONVERSION;
}

// A result that just fills the capacity gets no terminator. That is accepted for a source of given
// length; with length -1 ICU has warned of it, and check_converted() has already made the status a
// failure. The count is stored even when the room was too small.
template <class Unit>
int32_t finish_converted(int32_t status, Unit* to, int32_t capacity, int32_t produced,
                         int32_t length, int32_t* count, const char* message) {
  if (produced > capacity) {
    std::fprintf(stderr, message, capacity, produced);
    status = GXE_BUFFER_TOO_SMALL;
  } else if (produced < capacity) {
    to[produced] = 0;
  }
  if (count) *count = produced + (length == -1);
  return status;
}

}  // namespace

// The handle carries no state, so opening, closing and the mutex calls have nothing to do, and the
// callers in here can pass nullptr for it.
void GXS_cpgcnv_init(GXS_cpgcnv*) {}
int32_t GXS_cpgcnv_open(GXS_cpgcnv*) {
  return GXE_SUCCESS;
}
void GXS_cpgcnv_close(GXS_cpgcnv*) {}
void GXS_InitCpgMutex(void) {}
void GXS_FreeCpgMutex(void) {}

int32_t GXS_get_codepage(void) {
  return codepage_setting;
}
void GXS_set_codepage(int32_t setting) {
  codepage_setting = setting;
}
// Whatever old applications have set leads to the one code page there is.
int32_t GXS_get_codepage_id(const int32_t*) {
  return kUtf8CodePage;
}

int32_t GXS_cpgcnv_toWChars(GXS_cpgcnv*, WChar* to, int32_t capacity, const char* from,
                            int32_t length, int32_t* count) {
  if (count) *count = 0;
  // The length is tested first, so that a source of length 0 isn't read. One that starts with a
  // zero is empty whatever its length, and the count stays 0.
  if (length == 0 || !*from) return empty_result(to, capacity, length == -1);
  return convert_text(to, capacity, length, count,
                      [&](WChar* units, int32_t room, int32_t* produced, UErrorCode* error) {
                        u_strFromUTF8(units, room, produced, from, length, error);
                      });
}

int32_t GXS_cpgcnv_fromWChars(GXS_cpgcnv*, char* to, int32_t capacity, const WChar* from,
                              int32_t length, int32_t* count) {
  if (count) *count = 0;
  if (length == 0 || !*from) return empty_result(to, capacity, length == -1);
  return convert_text(to, capacity, length, count,
                      [&](char* bytes, int32_t room, int32_t* produced, UErrorCode* error) {
                        u_strToUTF8(bytes, room, produced, from, length, error);
                      });
}

// The process code page is UTF-8 as well: a text stays as it is, if it is one.
static int32_t copy_utf8(char* to, int32_t* count, int32_t capacity, const char* from,
                         int32_t length) try {
  const bool has_end = length == -1;
  // UTF-16 never takes more units than UTF-8 takes bytes: 1 to 3 bytes make one unit, 4 make two.
  // The minimum of 1 gives the empty text a place for its zero.
  kob::Text wide(has_end ? strlen(from) + 1 : std::max(length, 1), u'\0');
  int32_t units = 0;
  int32_t status = GXS_cpgcnv_toWChars(nullptr, wide.data(), static_cast<int32_t>(wide.size()),
                                       from, length, &units);
  if (status == GXE_SUCCESS)
    status = GXS_cpgcnv_fromWChars(nullptr, to, capacity, wide.data(), has_end ? -1 : units, count);
  // For a source of given length a terminator is added where room is left, and isn't counted. The
  // count must not be null then.
  if (status == GXE_SUCCESS && !has_end && *count < capacity) to[*count] = 0;
  return status;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
int32_t GXS_cpgcnv_fromUTF8(char* to, int32_t* count, int32_t capacity, const char* from,
                            int32_t length, GXS_cpgcnv*) {
  return copy_utf8(to, count, capacity, from, length);
}
int32_t GXS_cpgcnv_toUTF8(char* to, int32_t* count, int32_t capacity, const char* from,
                          int32_t length, GXS_cpgcnv*) {
  return copy_utf8(to, count, capacity, from, length);
}

void* GXS_ucnv_open(const char* name, int32_t* status) {
  UErrorCode error = U_ZERO_ERROR;
  UConverter* converter = ucnv_open(name, &error);
  // A warning from ICU counts as a failure too, yet the converter is still returned and has to be
  // closed.
  if (error != U_ZERO_ERROR) {
    std::fprintf(stderr, " GXS_conv_open():ucnv_open() uErrorCode(%d) = %s\n", error,
                 u_errorName(error));
  }
  *status = error == U_ZERO_ERROR ? 0 : -1;
  return converter;
}

void GXS_ucnv_close(void* converter) {
  if (converter) ucnv_close(static_cast<UConverter*>(converter));
}

int32_t GXS_ucnv_fromWChars(void* converter, char* to, int32_t capacity, const WChar* from,
                            int32_t length, int32_t* count) {
  // ICU resets the converter for a whole text, so no shift state carries over from the one before.
  UErrorCode error = U_ZERO_ERROR;
  const int32_t produced =
      ucnv_fromUChars(static_cast<UConverter*>(converter), to, capacity, from, length, &error);
  const int32_t status = check_converted(
      error, length, " GXS_ucnv_fromWChars().ucnv_fromUChars() uErrorCode(%d) = %s\n");
  if (error == U_ILLEGAL_ARGUMENT_ERROR) return status;
  return finish_converted(status, to, capacity, produced, length, count,
                          " GXS_ucnv_fromWChars(): dstStrCapacity %d too small, need %d\n");
}

int32_t GXS_ucnv_toWChars(void* converter, WChar* to, int32_t capacity, const char* from,
                          int32_t length, int32_t* count) {
  UErrorCode error = U_ZERO_ERROR;
  const int32_t produced =
      ucnv_toUChars(static_cast<UConverter*>(converter), to, capacity, from, length, &error);
  const int32_t status =
      check_converted(error, length, " GXS_ucnv_toWChars().ucnv_toUChars() uErrorCode(%d) = %s\n");
  if (error == U_ILLEGAL_ARGUMENT_ERROR) return status;
  return finish_converted(status, to, capacity, produced, length, count,
                          " GXS_ucnv_toWChars(): wDstStrCapacity %d too small, need %d\n");
}

int32_t GXS_toWChars(WChar* to, const char* from, GXS_cpgcnv* reserved, int32_t capacity,
                     int32_t* count) {
  const int32_t status = GXS_cpgcnv_toWChars(reserved, to, capacity, from, -1, count);
  if (status != GXE_SUCCESS && capacity > 0) to[0] = 0;
  return status;
}

int32_t GXS_fromWChars(char* to, const WChar* from, GXS_cpgcnv* reserved, int32_t capacity,
                       int32_t* count) {
  const int32_t status = GXS_cpgcnv_fromWChars(reserved, to, capacity, from, -1, count);
  if (status == GXE_SUCCESS || capacity < 1) return status;
  if (status != GXE_BUFFER_TOO_SMALL) {
    to[0] = 0;
    return status;
  }
  // ICU leaves a result that does not fit undefined, so what fits is made anew.
  int32_t units = 0, bytes = 0;
  // Takes whole characters and keeps a byte for the terminator. With capacity 5, the text "aé€"
  // has characters of 1, 2 and 3 bytes: the first two make 3, then 3 + 3 >= 5 ends the loop with
  // units 2 and bytes 3. U16_NEXT can't pass the end, as the terminator is no second half of a
  // pair.
  for (int32_t next = 0; from[next]; units = next) {
    UChar32 point;
    U16_NEXT(from, next, INT32_MAX, point);
    if (bytes + U8_LENGTH(point) >= capacity) break;
    bytes += U8_LENGTH(point);
  }
  // No count is passed, so the full size that the first call stored stays with the caller.
  GXS_cpgcnv_fromWChars(reserved, to, capacity, from, units, nullptr);
  to[bytes] = 0;
  return status;
}

int32_t GXS_wastrcpy(WChar* to, const char* from, GXS_cpgcnv* reserved) {
  // The destination must have room for the result, at most strlen(from) + 1 units; the larger
  // capacity passed on is never reached.
  return GXS_toWChars(to, from, reserved, static_cast<int32_t>(2 * strlen(from) + 1), nullptr);
}

int32_t GXS_wastrncpy(WChar* to, const char* from, int32_t n, GXS_cpgcnv* reserved) {
  // The source must be terminated, even for a small n. With "abc", n 2 copies two characters and
  // no terminator, while n 10 is cut to 4 bytes, the zero included. An n that splits a character
  // fails and leaves an empty text. Even n 0 writes to[0].
  const int32_t count = std::min<int32_t>(std::max(n, 0), static_cast<int32_t>(strlen(from)) + 1);
  const int32_t status =
      GXS_cpgcnv_toWChars(reserved, to, std::max(2 * count, 1), from, count, nullptr);
  if (status != GXE_SUCCESS) to[0] = 0;
  return status;
}

int32_t GXS_awstrcpy(char* to, const WChar* from, GXS_cpgcnv* reserved) {
  // One unit takes at most 3 bytes in UTF-8, and a pair of units takes 4, so 3 for each unit are
  // enough.
  const int32_t status =
      GXS_cpgcnv_fromWChars(reserved, to, 3 * GXS_wstrlen(from) + 1, from, -1, nullptr);
  if (status != GXE_SUCCESS) to[0] = 0;
  return status;
}

int32_t GXS_awstrncpy(char* to, const WChar* from, int32_t n, GXS_cpgcnv* reserved) {
  const int32_t count = std::min(std::max(n, 0), GXS_wstrlen(from) + 1);
  const int32_t status = GXS_cpgcnv_fromWChars(reserved, to, 3 * count + 1, from, count, nullptr);
  if (status != GXE_SUCCESS) to[0] = 0;
  return status;
}

namespace {

constexpr size_t kWorkUnits = 256;

// A buffer that only grows, until it is reset.
template <class Unit>
class WorkBuffer {
 public:
  ~WorkBuffer() { std::free(units_); }

  bool grow(size_t units) {
    if (units <= capacity_) return true;
    auto* larger = static_cast<Unit*>(std::realloc(units_, units * sizeof(Unit)));
    if (!larger) return false;
    units_ = larger;
    capacity_ = units;
    return true;
  }
  bool reset() {
    // A buffer of up to 256 units is kept as it is, even one without memory yet. A larger one is
    // freed before the new one is made, which saves copying its contents.
    if (capacity_ <= kWorkUnits) return true;
    std::free(units_);
    units_ = nullptr;
    capacity_ = 0;
    return grow(kWorkUnits);
  }
  Unit* get() const { return units_; }

 private:
  Unit* units_ = nullptr;
  size_t capacity_ = 0;
};

}  // namespace

// Each kind of conversion has its own buffer, so a text returned from one lasts until the next
// conversion of that kind into the buffer, or a reset.
struct GXW_strcnv {
  GXS_cpgcnv block{};
  uint32_t wa_mode = 2;  // 0 to 2; kept for callers who ask, there is one code page
  uint32_t aw_mode = 2;
  int32_t utf8_listing = 0;
  int32_t status = GXE_SUCCESS;
  WorkBuffer<WChar> wide, decompressed;
  WorkBuffer<char> narrow, compressed;
  void* scsu = nullptr;

  ~GXW_strcnv() { GXS_ucnv_close(scsu); }

  // Every conversion overwrites the status, so a success hides an earlier failure.
  int32_t tell(int32_t result, int32_t* result_too) {
    status = result;
    if (result_too) *result_too = result;
    return result;
  }
};

namespace {

// What all copies of the object do: take the caller's destination or grow the work buffer, convert,
// store the length and the status.
template <class Unit, class Convert>
Unit* convert(GXW_strcnv* converter, WorkBuffer<Unit> GXW_strcnv::*buffer, Unit* to, size_t room,
              int32_t* length, int32_t* status, Convert&& work) {
  if (!converter) {
    if (status) *status = GXE_NULL_POINTER;
    return nullptr;
  }
  if (!to) {
    if (!(converter->*buffer).grow(room)) {
      converter->tell(GXE_OUT_OF_MEMORY, status);
      return nullptr;
    }
    to = (converter->*buffer).get();
  }
  int32_t count = 0;
  // The work must leave count below room, since the terminator goes to to[count]. After a failed
  // conversion the text is empty, the length untouched and the pointer still not null, so callers
  // have to look at the status.
  if (converter->tell(work(to, static_cast<int32_t>(room), &count), status) == GXE_SUCCESS) {
    to[count] = 0;
    if (length) *length = count;
  } else {
    to[0] = 0;
  }
  return to;
}

}  // namespace

int32_t GXW_strcnv_create(GXW_strcnv** converter) {
  if (!converter) return GXE_NULL_POINTER;
  *converter = nullptr;
  std::unique_ptr<GXW_strcnv> made(new (std::nothrow) GXW_strcnv);
  if (!made || GXW_strcnv_reset_buffers(made.get()) != GXE_SUCCESS) return GXE_OUT_OF_MEMORY;
  int32_t status = GXE_SUCCESS;
  // Stored before the status is tested, so that the destructor closes a converter that came with a
  // warning.
  made->scsu = GXS_ucnv_open("SCSU", &status);
  if (status != GXE_SUCCESS) return status;
  *converter = made.release();
  return GXE_SUCCESS;
}

void GXW_strcnv_free(GXW_strcnv* converter) {
  delete converter;
}

WChar* GXW_wastrncpy(GXW_strcnv* converter, WChar* to, int32_t* length, const char* from, int32_t n,
                     int32_t* status) {
  // This stops at the terminator or after n bytes, which lets GXW_wastrcpy() pass INT32_MAX for a
  // whole text.
  const int32_t count = static_cast<int32_t>(strnlen(from, std::max(n, 0)));
  return convert(converter, &GXW_strcnv::wide, to, 2 * static_cast<size_t>(count) + 1, length,
                 status, [&](WChar* out, int32_t room, int32_t* made) {
                   return GXS_cpgcnv_toWChars(nullptr, out, room - 1, from, count, made);
                 });
}

WChar* GXW_wastrcpy(GXW_strcnv* converter, WChar* to, int32_t* length, const char* from,
                    int32_t* status) {
  return GXW_wastrncpy(converter, to, length, from, INT32_MAX, status);
}

char* GXW_awstrncpy(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from, int32_t n,
                    int32_t* status) {
  const int32_t count = std::min(std::max(n, 0), GXS_wstrlen(from));
  return convert(converter, &GXW_strcnv::narrow, to, 3 * static_cast<size_t>(count) + 1, length,
                 status, [&](char* out, int32_t room, int32_t* made) {
                   return GXS_cpgcnv_fromWChars(nullptr, out, room, from, count, made);
                 });
}

char* GXW_awstrcpy(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                   int32_t* status) {
  return GXW_awstrncpy(converter, to, length, from, INT32_MAX, status);
}

char* GXW_wstrncompress(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                        int32_t n, int32_t* status) {
  const size_t count = std::max(n, 0);
  // A caller's destination is taken to be as large as the terminated original: 22 bytes for 10
  // units, against 61 in the work buffer. A result too long for it gives GXE_BUFFER_TOO_SMALL and
  // an empty text. ICU gets one byte less, which is kept for the terminator.
  return convert(converter, &GXW_strcnv::compressed, to, to ? 2 * count + 2 : 6 * count + 1, length,
                 status, [&](char* out, int32_t room, int32_t* made) {
                   // Half a character would come back as another one.
                   if (kob::has_half_character({from, count})) return GXE_CODEPAGE_CONVERSION;
                   return GXS_ucnv_fromWChars(converter->scsu, out, room - 1, from,
                                              static_cast<int32_t>(count), made);
                 });
}

char* GXW_wstrcompress(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                       int32_t* status) {
  return GXW_wstrncompress(converter, to, length, from, GXS_wstrlen(from), status);
}

WChar* GXW_wstrndecompress(GXW_strcnv* converter, WChar* to, int32_t* length, const char* from,
                           int32_t n, int32_t* status) {
  const size_t count = std::max(n, 0);
  // One SCSU byte can stand for a character that takes two units, hence twice the count. The
  // source ends after n bytes, not at a zero.
  return convert(converter, &GXW_strcnv::decompressed, to, 2 * count + 2, length, status,
                 [&](WChar* out, int32_t room, int32_t* made) {
                   return GXS_ucnv_toWChars(converter->scsu, out, room - 1, from,
                                            static_cast<int32_t>(count), made);
                 });
}

WChar* GXW_wstrdecompress(GXW_strcnv* converter, WChar* to, int32_t* length, const char* from,
                          int32_t n, int32_t* status) {
  return GXW_wstrndecompress(converter, to, length, from, n, status);
}

int32_t GXW_strcnv_set_wa_mode(GXW_strcnv* converter, uint32_t mode) {
  if (!converter) return GXE_NULL_POINTER;
  if (mode > 2) return GXE_INVALID_PARAMETER;
  converter->wa_mode = mode;
  return GXE_SUCCESS;
}

int32_t GXW_strcnv_set_aw_mode(GXW_strcnv* converter, uint32_t mode) {
  if (!converter) return GXE_NULL_POINTER;
  if (mode > 2) return GXE_INVALID_PARAMETER;
  converter->aw_mode = mode;
  return GXE_SUCCESS;
}

int32_t GXW_strcnv_get_status(const GXW_strcnv* converter) {
  return converter ? converter->status : GXE_NULL_POINTER;
}

void GXW_strcnv_clear_status(GXW_strcnv* converter) {
  if (converter) converter->status = GXE_SUCCESS;
}

int32_t GXW_strcnv_reset_buffers(GXW_strcnv* converter) {
  if (!converter) return GXE_NULL_POINTER;
  // In a new object reset() finds no memory and leaves it so; grow() then brings each buffer up to
  // 256 units. Texts returned earlier from a larger buffer are gone after this.
  const bool done = converter->wide.reset() && converter->decompressed.reset() &&
                    converter->narrow.reset() && converter->compressed.reset() &&
                    converter->wide.grow(kWorkUnits) && converter->decompressed.grow(kWorkUnits) &&
                    converter->narrow.grow(kWorkUnits) && converter->compressed.grow(kWorkUnits);
  return done ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

const char* GXW_sstr(GXW_strcnv* converter, const WChar* text) {
  constexpr int32_t kArea = 1040, kShown = 1024;
  // One area for each thread: the next call that uses it overwrites the text, so two such results
  // can't go into one message.
  thread_local char area[kArea];
  if (!text) return "<null>";

  int32_t status = GXE_SUCCESS;
  const char* codepage = "ANSI";
  if (converter && !converter->utf8_listing) {
    // This text lies in the converter's narrow buffer and lasts until that is used again. The call
    // also overwrites the converter's status.
    const char* result = GXW_awstrcpy(converter, nullptr, nullptr, text, &status);
    if (result && status == GXE_SUCCESS) return result;
  } else {
    if (converter) codepage = "UTF8";
    status = GXS_cpgcnv_fromWChars(nullptr, area, kArea, text, -1, nullptr);
    if (status == GXE_SUCCESS) {
      // 1,024 bytes, three dots and the terminator make 1,028, which fit into the 1,040 of the
      // area.
      if (strlen(area) > kShown)
        std::strcpy(area + kob::whole_characters(area, kShown).size(), "...");
      return area;
    }
  }
  std::snprintf(area, kArea, "Error %d converting UTF16 to %s", status, codepage);
  return area;
}
