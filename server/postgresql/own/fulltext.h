// Full-text indexes, which this server does not have yet.
#ifndef KOB_SERVER_POSTGRESQL_OWN_FULLTEXT_H_
#define KOB_SERVER_POSTGRESQL_OWN_FULLTEXT_H_

#include "server/store/session/session.h"

namespace kob::store {

// Success rather than an error, so that renaming a table or column doesn't fail for want of an
// index.
inline int32_t rename_fulltext(Session&, std::u16string_view, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t drop_fulltext(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t release_from_fulltext(Session&, std::u16string_view, std::u16string_view) {
  return GXE_SUCCESS;
}
// The failure is told by `status` alone. The empty text is no condition, so callers have to look
// at the status before they put it into SQL.
inline std::string fulltext_condition(Session&, std::u16string_view, const std::string&,
                                      std::u16string_view, int32_t* status) {
  *status = GXE_NO_FULLTEXT_INDEX;
  return {};
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_FULLTEXT_H_
