#include "server/common/login.h"

#include <poll.h>

#include <cstdlib>
#include <cstring>

#include "base/system/password.h"
#include "base/system/wide_string.h"

namespace kob::server {

Login::Login(const GXS_SERVER_ARGUMENTS& arguments)
    : to_client_(std::atoll(arguments.texts[7])), from_client_(std::atoll(arguments.texts[8])) {}
Login::~Login() {
  LO_close(to_client_);
  LO_close(from_client_);
}

bool Login::has_client() const {
  pollfd pipe{static_cast<int>(to_client_), POLLRDHUP, 0};
  return poll(&pipe, 1, 0) == 0;
}

bool Login::read() {
  return skip_number() && read_password() && skip_number() && skip_number() && skip_text() &&
         skip_number() && skip_number() && skip_database() && skip_number() && skip_text() &&
         skip_text() && (is_narrow_ || skip_wide_text()) && skip_number();
}

bool Login::accept(const char16_t* user) {
  // Behind the status are three numbers that clients read and don't use.
  pipe::Parcel answer;
  answer.add(GXE_SUCCESS).add(0).add(0).add(0);
  if (!is_narrow_) return answer.add(user).send(to_client_);
  char name[512] = "";
  int32_t length = 0;
  GXS_wstrtoUTF8(name, sizeof name, user, -1, &length);
  return answer.add(std::string_view(name)).send(to_client_);
}

void Login::refuse(int32_t status, int32_t number, const std::u16string& message,
                   const std::u16string& state) {
  // The first text is what the database says, the second one what others say of it.
  const bool is_told_by_others =
      status == GXE_DBMS_UNREACHABLE || status == GXE_RELEASE_UNSUPPORTED;
  const std::u16string reason = message.substr(0, 511);
  const auto sent = [](const std::u16string& text) {
    return text.empty() ? std::u16string_view(u" ") : text;  // none can be empty
  };
  // At once: clients read the reason of most refusals only when it has come with the status.
  pipe::Parcel answer;
  answer.add(status).add(number).add(sent(is_told_by_others ? u"" : reason));
  answer.add(sent(is_told_by_others ? reason : state)).send(to_client_);
}

bool Login::read_password() {
  const auto packed = std::make_unique_for_overwrite<char[]>(GXS_MAX_PIPE_TEXT + 1);
  if (LO_read_string(from_client_, packed.get())) return false;
  // Without a password something comes that no key unpacks.
  WChar text[kPasswordRoom / 4 + 1] = u"";
  uint32_t time = 0;
  int32_t length = 0;
  if (!GXS_string_unpackW(packed.get(), kPasswordRoom / 4 + 1, text, &time))
    GXS_wstrtoUTF8(password_.get(), kPasswordRoom, text, -1, &length);
  explicit_bzero(text, sizeof text);
  return true;
}
// The database is that of the arguments. Here it tells how the client writes names, and nothing
// else does: its length counts bytes or units, and a certain number stands behind it.
bool Login::skip_database() {
  constexpr int32_t kBehind = -302;
  int32_t length = 0, behind = 0;
  if (LO_read_long(from_client_, &length) || length < 1 || length > GXS_MAX_PIPE_TEXT) return false;
  std::string bytes(length + sizeof behind, '\0');
  if (!pipe::read_all(from_client_, bytes.data(), bytes.size())) return false;
  std::memcpy(&behind, &bytes[length], sizeof behind);
  is_narrow_ = behind == kBehind;  // no two units of a text are that
  return is_narrow_ || pipe::read_all(from_client_, bytes.data(), length);
}
bool Login::skip_number() {
  int32_t value;
  return !LO_read_long(from_client_, &value);
}
bool Login::skip_text() {
  const auto text = std::make_unique_for_overwrite<char[]>(GXS_MAX_PIPE_TEXT + 1);
  return !LO_read_string(from_client_, text.get());
}
bool Login::skip_wide_text() {
  const auto text = std::make_unique_for_overwrite<WChar[]>(GXS_MAX_PIPE_TEXT + 1);
  return !LO_read_nstring(from_client_, text.get());
}

Channel make_channel() {
  Channel channel(CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 0, nullptr, nullptr));
  if (channel) CH_set_client_or_server(channel.get(), 0);
  return channel;
}

}  // namespace kob::server
