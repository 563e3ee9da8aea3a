// Wide text as the bytes of a channel, and back. A transport has one coder, which is set up once
// the two ends know each other's releases: SCSU among present ones, a code page with old ones.
#ifndef KOB_BASE_PROTOCOL_TEXT_CODER_H_
#define KOB_BASE_PROTOCOL_TEXT_CODER_H_

#include <span>
#include <string>

#include "base/system/out_of_memory.h"
#include "base/system/text.h"
#include "kob/types.h"

namespace kob {

// The forms of GXS_ucnv_fromWChars and GXS_ucnv_toWChars (codepage.h).
using FromWide = int32_t (*)(void* converter, char* to, int32_t capacity, const WChar* from,
                             int32_t length, int32_t* count);
using ToWide = int32_t (*)(void* converter, WChar* to, int32_t capacity, const char* from,
                           int32_t length, int32_t* count);

class TextCoder {
 public:
  struct Rules {
    bool zeros_inside;  // SCSU has bytes of 0 inside a text; in a code page they end it
    // Half a surrogate pair is GXE_CODEPAGE_CONVERSION, not a replacement character: a name or a
    // value must not change on its way into the database. Answers of a server can't stop half-way,
    // and replace it.
    bool strict;
  };
  // Before this is called no text crosses: every call fails.
  int32_t use(void* converter, FromWide from_wide, ToWide to_wide, Rules rules);

  // The text's bytes, a terminating 0 behind them. They lie here until the next call.
  int32_t encode(TextView text, std::span<const char>* bytes);
  // Into a slot of a block, which the caller has cleared. GXE_BUFFER_TOO_SMALL when there is no
  // room for the text with its terminator.
  int32_t encode(TextView text, std::span<char> slot);

  // From bytes without their terminator. The field gets one, or the call fails with
  // GXE_BUFFER_TOO_SMALL.
  int32_t decode(std::span<const char> bytes, std::span<WChar> field);
  // Into new memory, which the caller gives back with free().
  int32_t decode(std::span<const char> bytes, WChar** text);
  // From a slot of a block: the text ends at its terminator, or with the slot.
  int32_t decode_slot(std::span<const char> slot, std::span<WChar> field);

  // Room for bytes that are about to be read; null without memory.
  char* room(size_t size);

 private:
  void* converter_ = nullptr;
  FromWide from_wide_ = nullptr;
  ToWide to_wide_ = nullptr;
  Rules rules_{};
  bool ascii_is_plain_ = false;  // printable ASCII is its own encoding, as in SCSU and UTF-8
  std::string buffer_;
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_TEXT_CODER_H_
