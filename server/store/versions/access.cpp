#include "server/store/versions/access.h"

#include "kob/state.h"

namespace kob::store {

// Everybody works on DEFAULT: it can be protected, but a record without any access, which says
// "private", takes it from nobody.
bool may_use(Session& s, const Shared& shared, Use use) {
  const bool is_public = shared.flags & GX_VERSION_PUBLIC,
             is_protected = !is_public && shared.flags & GX_VERSION_PROTECTED,
             is_open = is_public || (shared.is_default && !is_protected);
  if (use == Use::kFind) return true;
  if (use == Use::kSee && (is_open || is_protected)) return true;
  if (use == Use::kEdit && is_open) return true;
  return acts_for(s, shared.is_default ? std::u16string_view() : shared.owner);
}

int32_t check_use(Session& s, const Shared& shared, Use use) {
  if (may_use(s, shared, use)) return GXE_SUCCESS;
  return s.error(GXE_NO_PERMISSION, kMisuse,
                 shared.is_default ? u"only the owner of the store may do this"
                                   : u"only the owner may do this: " + shared.owner);
}

}  // namespace kob::store
