#include "own/session/login_place.h"

#include "own/database/table_path.h"
#include "server/store/database/texts.h"

namespace kob::store {

LoginPlace::LoginPlace(std::string_view given) {
  const size_t end = given.rfind('^');
  database = given.substr(end == given.npos ? 0 : end + 1);
  std::string_view server = given.substr(0, end == given.npos ? 0 : end);
  if (const size_t comma = server.rfind(','); comma != server.npos) {
    port = server.substr(comma + 1);
    server = server.substr(0, comma);
  }
  if (server.starts_with('[') && server.ends_with(']'))
    server = server.substr(1, server.size() - 2);
  host = server;
}

std::string login_name(std::string_view user) {
  return to_utf8(letters_of_part(from_utf8(user), Capitals::kKept));
}

}  // namespace kob::store
