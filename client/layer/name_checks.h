// What callers must give to name a layer: its table and its column.
#ifndef KOB_CLIENT_LAYER_NAME_CHECKS_H_
#define KOB_CLIENT_LAYER_NAME_CHECKS_H_

#include <initializer_list>

#include "base/system/names.h"
#include "base/system/table_name_checks.h"
#include "client/connection/request.h"

namespace kob {

inline int32_t check_text(const WChar* text, size_t longest) {
  if (!text) return GXE_NULL_POINTER;
  const size_t length = view(text).size();
  return length < 1 || length > longest ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

inline int32_t check_names(const Request& r, const WChar* table, const WChar* column) {
  return check_table_and_column(table, column, r.connection().column_names.allowed);
}

// Empty texts are refused before they are converted, as null ones are.
inline int32_t check_narrow(GX_CONNECTION* handle, std::initializer_list<const char*> texts) {
  if (int32_t status = check_handle(handle)) return status;
  for (const char* text : texts) {
    if (!text) return told_by(handle, GXE_NULL_POINTER);
    if (!*text) return told_by(handle, GXE_INVALID_PARAMETER);
  }
  return GXE_SUCCESS;
}

// A function without W that takes a table and a column, and perhaps a user.
template <class Call, class... Texts>
int32_t call_with_names(GX_CONNECTION* handle, Call&& wide_twin, Texts... texts) {
  if (int32_t status = check_narrow(handle, {texts...})) return status;
  return call_wide(wide_twin, NarrowText{texts}...);
}

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_NAME_CHECKS_H_
