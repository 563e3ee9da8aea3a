#include "server/common/proxy_user.h"

#include <string.h>

#include "base/system/password.h"
#include "base/system/wide_string.h"

namespace kob::server {

ProxyUser::~ProxyUser() {
  explicit_bzero(password.data(), password.size());
}

static void unpack(const char* packed, std::string* password) {
  constexpr int32_t kRoom = 257;  // for 256 characters, and 4 bytes for each
  WChar text[kRoom] = u"";
  uint32_t time = 0;
  int32_t length = 0;
  password->resize(4 * kRoom);
  if (!GXS_string_unpackW(packed, kRoom, text, &time))
    GXS_wstrtoUTF8(password->data(), 4 * kRoom, text, -1, &length);
  explicit_bzero(text, sizeof text);
  password->resize(strlen(password->c_str()));
}

// 2 stands before what is there.
int32_t ProxyUser::read(Session& s) {
  constexpr int32_t kFollows = 2;
  int32_t status = GXE_SUCCESS;
  if (s.read<int32_t>() == kFollows) name = s.read_text();
  if (s.read<int32_t>() == kFollows) {
    char packed[1024];
    s.pass(CH_read_safe_astring, packed, static_cast<int32_t>(sizeof packed - 1));
    unpack(packed, &password);
    explicit_bzero(packed, sizeof packed);
    if (password.empty()) status = GXE_BAD_LOGIN_USER;
  }
  const auto num_roles = s.read<int32_t>();
  for (int32_t i = 0; i < num_roles; ++i) roles.push_back(s.read_text());
  if (s.read<int32_t>() == kFollows) {
    s.read<int32_t>();  // its length
    distinguished = s.read_text();
  }
  return status;
}

}  // namespace kob::server
