// Where text in UTF-8 may be cut.
#ifndef KOB_BASE_SYSTEM_WHOLE_CHARACTERS_H_
#define KOB_BASE_SYSTEM_WHOLE_CHARACTERS_H_

#include <string_view>

namespace kob {

// The beginning of a text, in at most so many bytes: half a character would spoil all of it for a
// strict reader.
inline std::string_view whole_characters(std::string_view text, size_t most) {
  if (text.size() <= most) return text;
  // The bytes of a character behind its first begin with 10.
  while (most > 0 && (text[most] & 0xC0) == 0x80) --most;
  return text.substr(0, most);
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_WHOLE_CHARACTERS_H_
