#include "base/protocol/release.h"

#include "base/system/codepage.h"

namespace kob {

int32_t set_up(TextCoder* text, uint32_t side, int32_t peer_release, void* object, void* converter,
               FromWide from_wide, ToWide to_wide) {
  const TextCoder::Rules rules{.zeros_inside = kScsuTexts.reached(side, peer_release),
                               .strict = side == kClientSide};
  if (side == kServerSide || rules.zeros_inside)
    return text->use(converter, from_wide, to_wide, rules);
  return text->use(
      object,
      [](void* block, char* to, int32_t capacity, const WChar* from, int32_t length,
         int32_t* count) {
        return GXS_cpgcnv_fromWChars(static_cast<GXS_cpgcnv*>(block), to, capacity, from, length,
                                     count);
      },
      [](void* block, WChar* to, int32_t capacity, const char* from, int32_t length,
         int32_t* count) {
        return GXS_cpgcnv_toWChars(static_cast<GXS_cpgcnv*>(block), to, capacity, from, length,
                                   count);
      },
      rules);
}

}  // namespace kob
