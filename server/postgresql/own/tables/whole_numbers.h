// How long the whole numbers of a column may be: their type tells it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_WHOLE_NUMBERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_WHOLE_NUMBERS_H_

#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

inline int32_t type_of_numbers(Session&, const Origin&, std::string_view, int32_t type) {
  return type;
}
inline void take_type_of_values(Session&, const Origin&, std::string_view, GX_COLUMN_DEF*) {}
inline bool declares_numbers(Session&, std::u16string_view, const GX_COLUMN_DEF&) {
  return true;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_WHOLE_NUMBERS_H_
