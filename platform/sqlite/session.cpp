#include "platform/sqlite/session.h"

#include <cstdlib>

namespace kob::sqlite {

std::u16string Session::read_text(size_t limit) {
  std::u16string text(limit + 1, u'\0');
  if (!lost_) check(CH_read_safe_string(channel_, text.data(), static_cast<int32_t>(limit)));
  text.resize(std::char_traits<char16_t>::length(text.c_str()));
  return text;
}

std::u16string Session::read_dynamic_text() {
  WChar* text = nullptr;
  if (!lost_) check(CH_read_dynamic_string(channel_, &text));
  const std::u16string result = text ? text : u"";
  std::free(text);
  return result;
}

int32_t Session::dbms_error() {
  error_number = database.number();
  error_message = database.message();
  return GXE_DBMS_ERROR;
}

}  // namespace kob::sqlite
