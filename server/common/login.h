// The login of a client: a record comes through one pipe, and the answer goes through another.
#ifndef KOB_SERVER_COMMON_LOGIN_H_
#define KOB_SERVER_COMMON_LOGIN_H_

#include <cstring>
#include <memory>
#include <string>

#include "base/protocol/channel.h"
#include "base/system/pipe.h"
#include "client/connection/server_thread.h"

namespace kob::server {

// The two pipes, which are this side's to close.
class Login {
 public:
  explicit Login(const GXS_SERVER_ARGUMENTS& arguments);
  ~Login();
  Login(const Login&) = delete;

  // While the login lasts, a client that doesn't wait any more has closed its pipes.
  bool has_client() const;
  // Takes the whole record. False when the client has gone.
  bool read();
  // In UTF-8, empty without one. It is overwritten when this object ends: whoever copies it
  // overwrites the copy.
  const char* password() const { return password_.get(); }
  // With the user's name in the database. The client reads from the channel as soon as it has this.
  bool accept(const char16_t* user);
  // `message` is the reason, and `state` what programs can tell it by, whatever the language of the
  // message.
  void refuse(int32_t status, int32_t number, const std::u16string& message,
              const std::u16string& state = u"");

 private:
  bool read_password();
  bool skip_number();
  bool skip_text();
  bool skip_wide_text();
  bool skip_database();

  static constexpr size_t kPasswordRoom = 1024;  // 256 characters are the most that clients send
  struct Wipe {
    void operator()(char* secret) const {
      explicit_bzero(secret, kPasswordRoom);
      delete[] secret;
    }
  };
  const std::unique_ptr<char[], Wipe> password_{new char[kPasswordRoom]()};
  const LO_HANDLE to_client_, from_client_;
  // "kob10:..." asks for the login of old releases: names in 8 bits, and no owner.
  bool is_narrow_ = false;
};

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};
using Channel = std::unique_ptr<CHANLSYS, DestroyChannel>;
// This side's end of a channel, to be joined with the client's. Null without memory.
Channel make_channel();

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_LOGIN_H_
